#include "groups/building/obinterface.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "engine/calls/rtargs.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obentry.h"
#include "h/kxreflect.h"
#include "kxi.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <charconv>
#include <cmath>
#include <ranges>
#include <tuple>
#include <utility>

namespace {

using Text = std::u16string;

// --- Values ------------------------------------------------------------------------------------------------

Text quoted(std::u16string_view text) {
    constexpr std::u16string_view SPECIAL = u"\b\t\n\v\f\r\"~";
    constexpr std::u16string_view WRITTEN = u"btnvfr\"~";
    Text literal = u"\"";
    for (const char16_t unit : text) {
        const size_t special = SPECIAL.find(unit);
        literal += special == SPECIAL.npos ? Text{unit} : Text{u'~', WRITTEN[special]};
    }
    return literal + u'"';
}

// The fewest digits that read back as the same number.
template <class Real>
Text real_literal(Real number) {
    char digits[32];
    return std::isfinite(number) ? Text(digits, std::to_chars(digits, std::end(digits), number).ptr) : u"0";
}

Text date_literal(const ShrDateTime& date) {
    return shr_format(u"Date(\"%d-%d-%d\")", date.year(), date.month(), date.day);
}

Text time_literal(const ShrDateTime& time) {
    return shr_format(u"Time(\"%d:%d:%d.%06d\")", time.hour, time.minute, time.second, time.microsecond);
}

// What the cell points to; a constant may lie at any address, and a null has none.
template <class T>
T data_of(const OBDATA& value, T none = {}) {
    if (value.data && !value.is_null())
        __builtin_memcpy(&none, value.data, sizeof none);
    return none;
}

Text literal(const OBDATA& value) {
    const auto moment = [&] {
        return data_of(value, shr_datetime_set(1900, 1, 1, 0, 0, 0, 0));
    };
    switch (value.type) {
    case OB_INT: return shr_format(u"%d", static_cast<int16_t>(value.value));
    case OB_LONG: return shr_format(u"%ld", static_cast<int32_t>(value.value));
    case OB_UINT: return shr_format(u"%u", static_cast<uint16_t>(value.value));
    case OB_ULONG: return shr_format(u"%lu", static_cast<uint32_t>(value.value));
    case OB_BYTE: return shr_format(u"%u", static_cast<uint8_t>(value.value));
    case OB_LONGLONG: return shr_format(u"%I64d", data_of<int64_t>(value));
    case OB_FLOAT: return real_literal(value.real());
    case OB_DOUBLE: return real_literal(data_of<double>(value));
    case OB_DEC: return shr_dec_to_text(data_of<ShrDecimal>(value));
    case OB_STRING: return quoted(value.text ? value.text : u"");
    case OB_CHAR: return quoted(Text{static_cast<char16_t>(value.value)}.c_str());
    case OB_BOOL: return static_cast<uint16_t>(value.value) ? u"TRUE" : u"FALSE";
    case OB_DATE: return date_literal(moment());
    case OB_TIME: return time_literal(moment());
    case OB_DATETIME: return u"DateTime(" + date_literal(moment()) + u"," + time_literal(moment()) + u")";
    default: return {};
    }
}

// --- Declarations ------------------------------------------------------------------------------------------

// What a class shows to others, beyond what it has from `base`, one of its ancestors.
class PublicFace {
public:
    PublicFace(COB_THIS* ctx, const OB_CLASS_REF& type, const OB_CLASS_REF& base)
        : ctx_(ctx), type_(type), base_(base) {}

    // This part reaches from "public:" to the head of the forward prototypes.
    Text declarations() const {
        return u"public:\r\n// public instance variables\r\n" + variables() + u"// events\r\n" +
               routines(true) + u"end type\r\n\r\nforward prototypes\r\npublic:\r\n";
    }

    // The prototypes that follow that head.
    Text prototypes(const Text& origin) const {
        return u"   // public scripts from " + origin + u"\r\n" + routines(false) + u"end prototypes\r\n\r\n";
    }

private:
    Text variables() const {
        const std::vector<OB_FIELD_INFO> fields = ob_collect_fields(ctx_, type_, false);
        const size_t inherited = ob_collect_fields(ctx_, base_, false).size();
        Text lines;
        for (const OB_FIELD_INFO& field : fields | std::views::drop(inherited)) {
            if (field.access == 0)
                lines += u"   " + variable(field) + u"\r\n";
        }
        return lines;
    }

    Text variable(const OB_FIELD_INFO& field) const {
        constexpr const char16_t* READING[] = {u"", u"PrivateRead ", u"ProtectedRead ", u"SystemRead "};
        constexpr const char16_t* WRITING[] = {u"", u"PrivateWrite ", u"ProtectedWrite ", u"SystemWrite "};
        const bool constant = field.flags & OB_FIELD_IS_CONSTANT;
        const Text declaration = shr_format(
            u"%s%s%s%s %s", constant ? u"Constant " : u"", READING[field.read_access],
            WRITING[field.write_access],
            ot_get_class_name(ctx_, ob_group_data(ctx_, field.type_group), field.value.type), field.name);
        const bool has_value = constant && (!ob_is_class_type(field.value.type) || is_enumerated(field));
        return declaration + (field.value.is_array() ? bounds(field.array) : u"") +
               (has_value ? u" = " + initial_value(field) : u"");
    }

    bool is_enumerated(const OB_FIELD_INFO& field) const {
        return ob_is_type_enum(ctx_, ob_group_data(ctx_, field.type_group), field.value.type);
    }

    Text value_literal(const OB_FIELD_INFO& field, const OBDATA& value) const {
        if (!is_enumerated(field))
            return literal(value);
        const char16_t* name = ob_get_enum_value_name(ctx_, ob_group_data(ctx_, field.type_group),
                                                      field.value.type, static_cast<uint16_t>(value.value));
        return name ? name + Text(u"!") : u"";
    }

    Text initial_value(const OB_FIELD_INFO& field) const {
        OBDATA value = field.value;
        if (!value.is_array()) {
            ot_deref_const_node(ctx_, ob_group_data(ctx_, field.group), &value);
            return value_literal(field, value);
        }
        Text items;
        if (value.storage() == OB_KIND_CONSTANT && ob_array_from_const(ctx_, &value, field.group, true)) {
            for (uint32_t i = 0; i < value.array->used(); ++i)
                items += (i ? u", " : u"") + value_literal(field, *ob_narray_cell(value.array, i));
            ob_free_array_nodes(ctx_, value.array);
        }
        return u'{' + items + u'}';
    }

    Text bounds(const OB_ARRAYDEF* array) const {
        if (!array)
            return u"[]";
        char16_t* formatted =
            ob_format_array_bounds(ctx_, array->dimensions(), array->bounds(), !array->is_bounded());
        const Text text = formatted ? formatted : u"";
        ob_free_memory(ctx_, formatted);
        return text;
    }

    Text routines(bool events) const {
        const size_t inherited = ob_class_slots(ctx_, base_).size();
        Text lines;
        for (const OB_VTABLE_SLOT& slot : ob_class_slots(ctx_, type_) | std::views::drop(inherited)) {
            OB_GROUP* owner = slot.group == ctx_->sys_group_id ? nullptr : ob_group_data(ctx_, slot.group);
            const OB_PROTO_ENTRY* entry =
                ob_class_prototype(ob_declared_descriptor(owner, slot.handle), slot.prototype);
            if (entry && entry->prototype->is_event() == events &&
                (events || entry->prototype->access() == 0))
                lines += u"   " + routine(owner, *entry->prototype) + u"\r\n";
        }
        return lines;
    }

    Text routine(OB_GROUP* owner, const OB_PROTOTYPE& prototype) const {
        const bool event = prototype.is_event();
        Text text = event ? u"event " : u"subroutine ";
        if (prototype.return_type != OB_VOID)
            text = shr_format(u"%s %s ", event ? u"event type" : u"function",
                              ot_get_class_name(ctx_, owner, prototype.return_type));
        text += Text(ob_proto_name(owner, &prototype) + event) + u" (";
        const char16_t* separator = u"";
        for (const OB_ARGUMENT& each :
             std::span(ob_proto_arguments(owner, &prototype), prototype.argument_count()))
            text += std::exchange(separator, u", ") + argument(owner, each);
        return text + u")";
    }

    Text argument(OB_GROUP* owner, const OB_ARGUMENT& argument) const {
        const OB_PASSING passing = argument.passing();
        if (passing == OB_VARIABLE_LIST)
            return u"...";
        const char16_t* name = ob_checked_text(owner->types->pool, argument.name);
        const Text text = shr_format(u"%s%s %s",
                                     passing == OB_BY_REFERENCE ? u"Ref "
                                     : passing == OB_READ_ONLY  ? u"ReadOnly "
                                                                : u"",
                                     ot_get_class_name(ctx_, owner, argument.type), name ? name : u"");
        return argument.is_array() ? text + bounds(ob_argument_array(owner, &argument)) : text;
    }

    COB_THIS* const ctx_;
    const OB_CLASS_REF type_;
    const OB_CLASS_REF base_;
};

// --- Classes -----------------------------------------------------------------------------------------------

// OB_NO_CLASS_REF also for an enumeration.
OB_CLASS_REF find_class(COB_THIS* ctx, OB_CLASS_KEY key) {
    ctx->last_error = OB_ERROR_NONE;
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(type.group, type.handle);
    return descriptor && descriptor->class_decl ? type : OB_NO_CLASS_REF;
}

Text interface_source(COB_THIS* ctx, const OB_CLASS_REF& type) {
    const uint16_t ancestor = ob_declared_descriptor(type.group, type.handle)->class_decl->ancestor;
    const Text name = ob_declared_name(type.group, type.handle);
    const PublicFace face(ctx, type, ob_resolve_class(ctx, type.group, ancestor));
    return u"\r\nglobal type " + name + u" from " + ot_get_class_name(ctx, type.group, ancestor) + u"\r\n" +
           face.declarations() + face.prototypes(name);
}

Text proxy_source(COB_THIS* ctx, const OB_CLASS_REF& type, const Text& name, const Text& proxy_name) {
    const Text set_connect = u"function long SetConnect (connection theConnection)\r\n";
    const Text literal = quoted(proxy_name);
    OB_CLASS_REF base = type;
    base.handle = ob_get_ancestor_system_class(ctx, &base.group, type.handle);
    const PublicFace face(ctx, type, ob_resolve_class(ctx, base.group, base.handle));
    return u"\r\nglobal type " + name + u" from NonVisualObject\r\n   private string ProxyName = " + literal +
           u"\r\n" + face.declarations() + u"   " + set_connect + u"\r\n" +
           face.prototypes(literal.substr(1, literal.size() - 2)) + u"public " + set_connect +
           u"   return theConnection.CreateInstanceFromProxy(this)\r\nend function\r\n";
}

// The entry ends with the text's terminator.
bool write_source(COB_THIS* ctx, const char16_t* library, const Text& entry, const Text& source,
                  const char16_t* comment) {
    const LibraryAside aside(ctx);
    if (ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return false;
    uint32_t error = ob_open_entry_for_write(ctx, entry.c_str(), comment);
    if (!error) {
        ob_write(ctx, source.c_str(), static_cast<uint32_t>((source.size() + 1) * sizeof(char16_t)));
        error = ob_close_entry(ctx);
    }
    ob_close_lib(ctx);
    return !error;
}

bool generate(COB_THIS* ctx, const char16_t* library, const Text& name, const Text& source,
              const char16_t* comment) {
    return write_source(ctx, library, name + u".srx", source, comment) &&
           ob_compile_lib_entry(ctx, library, (name + u".xxy").c_str(), true) == OB_COMPILE_DONE;
}

// --- Libraries of interface classes ------------------------------------------------------------------------

Text name_of(KXIClassDef* definition) {
    KXIString* name;
    if (definition->GetName(&name) < 0)
        return {};
    const char16_t* units;
    const Text text = name->GetText(&units) >= 0 ? units : u"";
    name->Release();
    return text;
}

// Leaves a library without these classes.
bool make_room(const char16_t* path, const char16_t* comment, bool replace, std::span<const Text> names) {
    if (replace)
        std::ignore = shr_lib_delete_file(path);
    const int32_t created = shr_lib_create(path, comment);
    ShrLibrary* library =
        created == SHR_LIB_EXISTS && !replace ? shr_lib_open(path, ShrLibMode::Update) : nullptr;
    if (!library)
        return created == 0;
    for (const Text& name : names) {
        std::ignore = shr_lib_delete_entry(library, (name + u".xxy").c_str());
        std::ignore = shr_lib_delete_entry(library, (name + u".srx").c_str());
    }
    shr_lib_close(library);
    return true;
}

} // namespace

int32_t ob_create_interface_class(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                  const char16_t* library, const char16_t* comment,
                                  const char16_t* proxy_name) {
    const OB_CLASS_REF type = name && library ? find_class(ctx, key) : OB_NO_CLASS_REF;
    if (!type.group)
        return KX_FAIL;
    const Text source =
        proxy_source(ctx, type, name, proxy_name ? proxy_name : ob_declared_name(type.group, type.handle));
    return generate(ctx, library, name, source, comment) ? KX_OK : KX_FAIL;
}

void ob_create_interface_in_library(KXIClassDef* const* definitions, uint32_t count, const char16_t* library,
                                    const char16_t* comment, bool replace) {
    std::vector<Text> names;
    for (KXIClassDef* definition : std::span(definitions, count))
        names.push_back(name_of(definition));
    COB_THIS* ctx = count ? kx_runtime_of(definitions[0]) : nullptr;
    if (!ctx || !library || !make_room(library, comment, replace, names))
        return;

    uint32_t old_count;
    char16_t** old_list = ob_get_liblist(ctx, &old_count);
    std::vector<const char16_t*> list = {library};
    list.insert(list.end(), old_list, old_list + old_count);
    if (ob_set_liblist(ctx, list.data(), old_count + 1, false)) {
        for (const Text& name : names) {
            uint16_t group;
            const OB_CLASS_REF type = find_class(ctx, ob_global_reference(ctx, name.c_str(), &group));
            if (type.group)
                generate(ctx, library, name, interface_source(ctx, type), nullptr);
        }
        ob_set_liblist(ctx, old_list, old_count, false);
    }
    ob_free_memory(ctx, old_list);
}
