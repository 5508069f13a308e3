/*
 * Writes the registry file that registers a Korvex class as an OLE server, and builds the type
 * library that describes its members. KXOLE_GenerateRegFile fills a template and saves it as a new
 * file. KXOLE_GenerateTypeLib makes an instance of the class, turns its members into type
 * descriptions, saves the library, and appends the library's keys to a registry file. Those keys
 * come without the heading that such a file begins with, so the class file is to be written first.
 * Both return 0 or a negative code.
 */
#include "ole/server/kxolegenerate.h"

#include "numbers/texts.h"
#include "ole/server/kxoleinbound.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

#include <map>

namespace {

constexpr int32_t BAD_TEXT = -1, FILE_NOT_CREATED = -3, WRITE_FAILED = -4, BAD_LIBRARY_ID = -6,
                  TYPE_NOT_MADE = -12, LIBRARY_NOT_SAVED = -13, NO_INSTANCE = -14, BAD_TYPE_ID = -18,
                  FILE_NOT_OPENED = -36, BAD_METHOD_NAME = -206;

// --- Registration files ------------------------------------------------------------------------------------

constexpr std::u16string_view CLASS_LINES = uR"(Windows Registry Editor Version 5.00
;;;;;;;;;;;;;;;;
;
; Registry entries for %PROGID%
;
; CLSID = %CLSID%
;
; Korvex Generated Registry File
;;;;;;;;;;;;;;;;

; Version independent entries:
[HKEY_CLASSES_ROOT\%PROGID%]
@="%DESC%"
[HKEY_CLASSES_ROOT\%PROGID%\CLSID]
@="%CLSID%"
[HKEY_CLASSES_ROOT\%PROGID%\CurVer]
@="%PROGID%.%V%"
[HKEY_CLASSES_ROOT\%PROGID%\NotInsertable]
@=""

; Version specific entries:
[HKEY_CLASSES_ROOT\AppID\%CLSID%]
@="%DESC%"
[HKEY_CLASSES_ROOT\%PROGID%.%V%]
@="%DESC%"
[HKEY_CLASSES_ROOT\%PROGID%.%V%\CLSID]
@="%CLSID%"
[HKEY_CLASSES_ROOT\%PROGID%.%V%\NotInsertable]
@=""

; CLSID entries:
[HKEY_CLASSES_ROOT\CLSID\%CLSID%]
@="%DESC%"
"AppID"="%CLSID%"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\ProgID]
@="%PROGID%.%V%"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\VersionIndependentProgID]
@="%PROGID%"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\InProcServer32]
@="kxvm126.dll"
"ThreadingModel"="Apartment"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\NotInsertable]
@=""
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\Programmable]
@=""
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\Korvex\ClassName]
@="%CLASS%"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\Korvex\LibraryList]
@="%LIBS%"
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\Korvex\BinaryType]
@="%BIN%"
)";

// Appended to a file that exists, so it starts with an empty line and has no heading. The locale
// in the key is hexadecimal.
constexpr std::u16string_view LIBRARY_LINES = uR"(
; Type Library Registration entries:
[HKEY_CLASSES_ROOT\CLSID\%CLSID%\TypeLib]
@="%LIBID%"
[HKEY_CLASSES_ROOT\TypeLib\%LIBID%\%V%]
@="Type Library for %DESC%"
[HKEY_CLASSES_ROOT\TypeLib\%LIBID%\%V%\%LCID%\Win32]
@="%TLB%"
)";

// The texts for the words between "%" signs.
class Words {
public:
    // It stands in the name of a key, where nothing can be escaped.
    Words& name(std::u16string_view word, const std::u16string& text) {
        // A backslash here would start a subkey and a bracket would end the key. As none of these
        // characters gets through, the escaping below changes nothing, and one text serves both in
        // key names and between quotes. A refusal is remembered until fill().
        is_safe_ &= !text.empty() && text.find_first_of(u"\\\"[]") == text.npos;
        return value(word, text);
    }

    Words& value(std::u16string_view word, std::u16string_view text) {
        // Text is appended to what the word already holds, so a word is to be set once.
        std::u16string& escaped = texts_[word];
        for (const char16_t unit : text) {
            // Control characters are refused, since a line break would begin a new line of the
            // registry file.
            is_safe_ &= unit >= u' ' && unit != u'\x7F';
            // A path such as C:\a.tlb becomes C:\\a.tlb, the form that registry files need between
            // quotes.
            if (unit == u'\\' || unit == u'"')
                escaped += u'\\';
            escaped += unit;
        }
        return *this;
    }

    // In UTF-16, with CR LF. There is nothing when a text isn't safe.
    std::optional<std::string> fill(std::u16string_view lines) const {
        if (!is_safe_)
            return std::nullopt;
        std::u16string text;
        for (size_t at = 0; at < lines.size(); ++at) {
            if (lines[at] == u'%') {
                // For "%V%" the word is "V", and adding its size plus 1 puts `at` on the closing
                // sign, which the loop then passes. Texts that are put in aren't searched again,
                // so a "%" in a description stays as it is. at() throws for a word that was never
                // set: a new word in a template needs its text in the caller.
                const std::u16string_view word = lines.substr(at + 1, lines.find(u'%', at + 1) - at - 1);
                text += texts_.at(word);
                at += word.size() + 1;
            } else {
                text += lines[at] == u'\n' ? u"\r\n" : lines.substr(at, 1);
            }
        }
        // The bytes are copied in the machine's own order. This has to be little-endian to agree
        // with the FF FE mark that begins the class file.
        return std::string(reinterpret_cast<const char*>(text.data()), text.size() * sizeof text[0]);
    }

private:
    // The keys are views, so words must be literals or otherwise outlive this object.
    std::map<std::u16string_view, std::u16string> texts_;
    bool is_safe_ = true;
};

std::string native_path(const std::u16string& file) {
    return os_native_path(shr_to_utf8(file));
}

// --- Type libraries ----------------------------------------------------------------------------------------

uint16_t variant_type(COB_THIS* ctx, const KXOLE_MEMBER& member, uint16_t type) {
    return KXOLE_DeclaredVarType(ctx, member.group, type);
}

// The bounds come from the array in the live instance, since they aren't part of the member's
// description. An empty answer means that the member is described as a single value.
std::vector<ComBounds> bounds_of(COB_THIS* ctx, OB_OBJECT* instance, const KXOLE_MEMBER& member) {
    const OBDATA* cell =
        member.kind == KXOLE_MEMBER::Kind::Field ? ob_get_field_data(ctx, instance, member.number) : nullptr;
    if (!cell || !cell->is_array() || !cell->array || member.type != cell->type)
        return {};
    // A dynamic array is described by the elements it has at this moment, counted from 1.
    if (cell->array->kind == OB_NARRAY_DYNAMIC)
        return {{cell->array->used(), 1}};
    std::vector<ComBounds> bounds;
    // Both ends belong to the array: -2 to 3 gives 6 elements. The 64-bit subtraction can't
    // overflow where a 32-bit one could.
    for (const OB_BOUNDS& each : std::span(cell->array->bounds(), cell->array->dimensions))
        bounds.push_back({static_cast<uint32_t>(int64_t{each.upper} - each.lower + 1), each.lower});
    return bounds;
}

void add_property(COB_THIS* ctx, OB_OBJECT* instance, const KXOLE_MEMBER& member, int32_t id,
                  ComTypeInfo& to) {
    // `type` points to `element`, so both have to live until add_function has run.
    const ComType element = {variant_type(ctx, member, member.type)};
    const std::vector<ComBounds> bounds = bounds_of(ctx, instance, member);
    const ComType type = bounds.empty() ? element : ComType{VT_CARRAY, &element, nullptr, bounds};
    const ComParam value[] = {{type, PARAMFLAG_FIN}};
    ComFunction function = {id, member.invoke};
    // A getter carries the type as its result, and a setter takes it as its one parameter.
    if (member.invoke == DISPATCH_PROPERTYGET)
        function.result = {type};
    else
        function.params = value;
    std::ignore = to.add_function(function, {member.name}); // A variable may hide one of an ancestor.
}

// An overload is named "name@id".
bool add_method(COB_THIS* ctx, const KXOLE_MEMBER& member, int32_t id, ComTypeInfo& to) {
    // The parameters keep pointers to these types. A deque leaves its elements in place as it
    // grows, while a vector could move them.
    std::deque<ComType> types;
    std::vector<ComParam> params;
    // The method's own name comes first, followed by those of the parameters in their order.
    std::vector<std::u16string> names = {member.name};
    for (const KXOLE_MEMBER::Parameter& parameter : member.parameters) {
        const ComType& type = types.emplace_back(ComType{variant_type(ctx, member, parameter.declared.type)});
        // A packet goes through a pointer and in both directions, so that the method can change
        // the caller's variable.
        params.push_back(parameter.declared.is_packet()
                             ? ComParam{{VT_PTR, &type}, PARAMFLAG_FIN | PARAMFLAG_FOUT}
                             : ComParam{type, PARAMFLAG_FIN});
        names.push_back(parameter.name);
    }
    const ComFunction function = {
        id, DISPATCH_METHOD, 0, params, {{variant_type(ctx, member, member.type)}, PARAMFLAG_FRETVAL}};
    // The plain name is tried first. If it is refused, a method "of_get" with id 7 is tried again
    // as "of_get@7", and a second refusal ends the generation.
    if (to.add_function(function, names) >= 0)
        return true;
    names[0] += shr_format(u"@%d", id);
    return to.add_function(function, names) >= 0;
}

int32_t add_types(COB_THIS* ctx, KXOLEINBOUNDAUTOMATIONOBJECT& object, const KXOLE_REGISTRATION& request,
                  ComTypeLibrary& library) {
    // A class n_calc gives the types In_calc, Dn_calc and n_calc.
    ComTypeInfo* interface = library.add_type(TKIND_INTERFACE, u'I' + request.class_name);
    ComTypeInfo* dispatch = library.add_type(TKIND_DISPATCH, u'D' + request.class_name);
    ComTypeInfo* whole = library.add_type(TKIND_COCLASS, request.class_name);
    if (!interface || !dispatch || !whole)
        return TYPE_NOT_MADE;
    // The coclass must carry the id under which the class is registered. The two interfaces get
    // new ids each time a library is generated.
    for (ComTypeInfo* type : {interface, dispatch, whole}) {
        const std::optional<KX_GUID> id =
            type == whole ? com_guid_from_text(request.class_id) : com_new_guid();
        if (!id)
            return BAD_TYPE_ID;
        type->guid = *id;
    }
    // The functions are added to the hidden interface alone. The dispatch interface refers to it,
    // and the coclass offers the dispatch interface as its default.
    interface->flags = TYPEFLAG_FHIDDEN;
    interface->implement(ComTypeLibrary::unknown_type());
    dispatch->documentation.text = whole->documentation.text = request.description;
    dispatch->implement(ComTypeLibrary::dispatch_type());
    dispatch->implement(*interface);
    whole->implement(*dispatch, IMPLTYPEFLAG_FDEFAULT);
    whole->implement(*interface);

    // Ids follow the order of GetMembers from 0, and a property that isn't accepted still uses up
    // its number.
    int32_t id = 0;
    for (const KXOLE_MEMBER& member : object.GetMembers()) {
        if (member.invoke != DISPATCH_METHOD)
            add_property(ctx, object.GetInstance(), member, id, *interface);
        else if (!add_method(ctx, member, id, *interface))
            return BAD_METHOD_NAME;
        ++id;
    }
    return 0;
}

} // namespace

int32_t KXOLE_GenerateRegFile(const KXOLEKORVEXSESSION& session, const KXOLE_REGISTRATION& request) {
    // The whole text is made and checked before the file is touched. A minor version of 0 is left
    // out: 3 and 0 give "3", while 3 and 2 give "3.2", which also ends the versioned ProgID.
    const std::optional<std::string> bytes =
        Words()
            .name(u"CLSID", request.class_id)
            .name(u"PROGID", request.prog_id)
            .value(u"CLASS", request.class_name)
            .value(u"DESC", request.description)
            .value(u"V", shr_format(request.minor > 0 ? u"%d.%d" : u"%d", request.major, request.minor))
            .value(u"LIBS", session.library_list)
            .value(u"BIN", kx_message(session.is_machine_code ? texts::ole_machine_code : texts::ole_p_code))
            .fill(CLASS_LINES);
    if (!bytes)
        return BAD_TEXT;
    if (request.file.empty())
        return FILE_NOT_CREATED;
    // The two bytes in front mark the file as little-endian UTF-16.
    const OsError error = os_save_file(native_path(request.file), "\xFF\xFE" + *bytes);
    return error == OsError::None ? 0 : error == OsError::DiskFull ? WRITE_FAILED : FILE_NOT_CREATED;
}

int32_t KXOLE_GenerateTypeLib(KXOLEKORVEXSESSION& session, const KXOLE_TYPE_REGISTRATION& request) {
    // The instance is made just so that its members and the bounds of its arrays can be read.
    Counted<KXOLEINBOUNDAUTOMATIONOBJECT> object;
    session.AddObjectForClass(request.class_name, IID_NULL, &object);
    if (!object || !object->GetInstance())
        return NO_INSTANCE;
    const std::optional<KX_GUID> library_id = com_guid_from_text(request.library_id);
    if (!library_id)
        return BAD_LIBRARY_ID;
    // A type library holds its version in two 16-bit numbers. The registry key below uses the same
    // cut values, so that the two agree.
    const auto major = static_cast<uint16_t>(request.major), minor = static_cast<uint16_t>(request.minor);
    const Counted library(new ComTypeLibrary);
    library->attributes = {*library_id, request.locale, major, minor};
    library->documentation = {request.class_name, request.description, request.help_context,
                              request.help_file};
    if (const int32_t status = add_types(session.GetContext(), *object, request, *library))
        return status;

    // Filled before anything is saved, so a refused text leaves neither a library nor new keys
    // behind. Here the minor version is always written, as in "1.0", and locale 1033 becomes
    // "409".
    const std::optional<std::string> bytes = Words()
                                                 .name(u"CLSID", request.class_id)
                                                 .name(u"LIBID", request.library_id)
                                                 .value(u"DESC", request.description)
                                                 .value(u"V", shr_format(u"%d.%d", major, minor))
                                                 .value(u"LCID", shr_format(u"%X", request.locale))
                                                 .value(u"TLB", request.library_file)
                                                 .fill(LIBRARY_LINES);
    if (!bytes)
        return BAD_TEXT;
    // The library is saved before its keys are appended, so a failed save adds no keys that name
    // it.
    if (library->save(request.library_file.c_str()) < 0)
        return LIBRARY_NOT_SAVED;
    const bool is_appended = os_edit_file(native_path(request.file), [&](std::string& content) {
        content += *bytes;
        return true;
    });
    return is_appended ? 0 : FILE_NOT_OPENED;
}
