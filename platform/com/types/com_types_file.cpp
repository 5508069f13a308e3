// The file of a type library, and how a registered one is found.
//
// It is text: words with blanks or line ends between them. A word is a number, an id in braces, or a quote
// followed by percent-encoded UTF-8. All types are named before any is described, so that each can refer to
// any.
//
//     KXTLB 1
//     library ID LOCALE MAJOR MINOR DOCUMENTATION
//     type KIND ID FLAGS DOCUMENTATION                  for each type
//     members                                           for each type, followed by any of:
//     alias TYPE
//     implements REFERENCE FLAGS
//     function ID INVOKE FLAGS PARAM COUNT PARAM... COUNT NAME...
//     variable ID FLAGS PARAM NAME VALUE-TYPE VALUE
//     end
#include "com/com_classes.h"
#include "com/com_types.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <charconv>
#include <cstdio>
#include <map>

namespace {

constexpr std::string_view MARK = "KXTLB 1\n";

bool has_inner_type(uint16_t type) {
    return type == VT_PTR || type == VT_SAFEARRAY || type == VT_CARRAY;
}

class Writer {
public:
    explicit Writer(const ComTypeLibrary& library) : library_(library) {}

    std::optional<std::string> run() {
        const ComLibraryAttributes& about = library_.attributes;
        line("library", about.guid, about.locale, about.major, about.minor, library_.documentation);
        for (const ComTypeInfo& type : library_.types())
            line("type", type.kind, type.guid, type.flags, type.documentation);
        for (const ComTypeInfo& type : library_.types())
            members(type);
        line("end");
        return failed_ ? std::nullopt : std::optional(text_);
    }

private:
    void members(const ComTypeInfo& type) {
        line("members");
        if (type.kind == TKIND_ALIAS)
            line("alias", type.alias());
        for (const auto& [other, flags] : type.implemented())
            line("implements", other, flags);
        for (const ComTypeInfo::Function& each : type.functions())
            line("function", each.id, each.invoke, each.flags, each.result, each.params,
                 std::span(each.names));
        for (const ComTypeInfo::Variable& each : type.variables())
            line("variable", each.id, each.flags, each.type, each.name, each.value);
    }

    void line(std::string_view keyword, const auto&... values) {
        text_ += keyword;
        (put(values), ...);
        text_ += '\n';
    }
    void put(int64_t number) { text_ += ' ' + std::to_string(number); }
    void put(const KX_GUID& id) { text_ += ' ' + shr_to_utf8(com_guid_text(id)); }
    void put(std::u16string_view text) {
        text_ += " \"" + shr_percent_encode(shr_to_utf8(text), [](uint8_t byte) { return byte <= ' '; });
    }
    template <class T>
    void put(std::span<const T> list) {
        put(std::ssize(list));
        for (const T& each : list)
            put(each);
    }
    void put(const ComDocumentation& documentation) {
        put(documentation.name);
        put(documentation.text);
        put(documentation.help_context);
        put(documentation.help_file);
    }
    // The types of the standard library count down from -1.
    void put(const ComTypeInfo* type) {
        put(&type->library == &library_ ? type->index : -1 - int64_t{type->index});
    }
    void put(const ComBounds& bounds) {
        put(bounds.count);
        put(bounds.low);
    }
    void put(const ComType& type) {
        put(type.type);
        if (has_inner_type(type.type) ? !type.to : type.type == VT_USERDEFINED && !type.ref)
            failed_ = true;
        else if (has_inner_type(type.type))
            put(*type.to);
        else if (type.type == VT_USERDEFINED)
            put(type.ref);
        if (type.type == VT_CARRAY)
            put(type.array);
    }
    void put(const ComParam& param) {
        put(param.type);
        put(param.flags);
    }
    void put(const ComVariant& value) {
        ComValue text;
        failed_ |= com_variant_change(&text, value, VT_BSTR) < 0;
        put(value.type);
        put(com_text_view(text.text));
    }

    const ComTypeLibrary& library_;
    std::string text_{MARK};
    bool failed_ = false;
};

// Once it has met what doesn't belong, it has failed for good and finds nothing more.
class Reader {
public:
    Reader(std::string_view text, ComTypeLibrary& library) : rest_(text), library_(library) {}

    bool run() {
        check(take("library"));
        library_.attributes = {guid(), number<uint32_t>(), number<uint16_t>(), number<uint16_t>()};
        library_.documentation = documentation();
        std::vector<ComTypeInfo*> types;
        while (take("type"))
            types.push_back(head());
        for (ComTypeInfo* type : types) {
            if (check(take("members")))
                members(*type);
        }
        return take("end") && rest_.empty();
    }

private:
    static constexpr int MOST_NESTING = 32;

    ComTypeInfo* head() {
        const uint16_t kind = number<uint16_t>();
        const KX_GUID id = guid();
        const uint16_t flags = number<uint16_t>();
        const ComDocumentation about = documentation();
        ComTypeInfo* type = kind <= TKIND_UNION ? library_.add_type(ComTypeKind(kind), about.name) : nullptr;
        if (check(type))
            std::tie(type->guid, type->flags, type->documentation) = std::tie(id, flags, about);
        return type;
    }

    void members(ComTypeInfo& owner) {
        if (take("alias"))
            owner.set_alias(type());
        while (take("implements")) {
            const ComTypeInfo& other = reference();
            owner.implement(other, number<uint16_t>());
        }
        while (take("function")) {
            ComFunction function = {number<int32_t>(), number<uint16_t>(), number<uint16_t>(), {}, param()};
            const std::vector<ComParam> params = list([this] { return param(); });
            function.params = params;
            check(owner.add_function(function, list([this] { return text(); })) >= 0);
        }
        while (take("variable")) {
            ComVariable variable = {number<int32_t>(), number<uint16_t>(), param()};
            const std::u16string name = text();
            const uint16_t value_type = number<uint16_t>();
            ComValue value(com_variant(text()));
            check(com_variant_change(&value, value, value_type) >= 0);
            variable.value = value;
            check(owner.add_variable(variable, name) >= 0);
        }
    }

    bool check(bool sound) {
        if (!sound)
            rest_ = {};
        return sound;
    }
    std::string_view peek() const {
        const size_t end = rest_.find_first_of(" \n");
        return rest_.substr(0, end == rest_.npos ? 0 : end);
    }
    std::string_view word() {
        const std::string_view found = peek();
        if (check(!found.empty()))
            rest_.remove_prefix(found.size() + 1);
        return found;
    }
    bool take(std::string_view keyword) { return peek() == keyword && !word().empty(); }

    template <class T>
    T number() {
        const std::string_view digits = word();
        T value = 0;
        const auto [stop, error] = std::from_chars(digits.begin(), digits.end(), value);
        check(error == std::errc() && stop == digits.end());
        return value;
    }
    std::u16string text() {
        const std::string_view quoted = word();
        return check(quoted.starts_with('"')) ? shr_from_utf8(shr_percent_decode(quoted.substr(1))) : u"";
    }
    KX_GUID guid() {
        const std::optional<KX_GUID> id = com_guid_from_text(shr_from_utf8(word()));
        return check(id.has_value()) ? *id : IID_NULL;
    }
    template <class Read>
    std::vector<std::invoke_result_t<Read>> list(Read read) {
        std::vector<std::invoke_result_t<Read>> all;
        for (uint32_t left = number<uint32_t>(); left && !rest_.empty(); --left)
            all.push_back(read());
        return all;
    }
    ComDocumentation documentation() { return {text(), text(), number<uint32_t>(), text()}; }
    const ComTypeInfo& reference() {
        const int32_t index = number<int32_t>();
        const std::deque<ComTypeInfo>& types = (index < 0 ? ComTypeLibrary::standard() : library_).types();
        const size_t position = index < 0 ? -1 - index : index;
        return check(position < types.size()) ? types[position] : ComTypeLibrary::unknown_type();
    }
    ComType type(int depth = 0) {
        ComType read = {number<uint16_t>()};
        if (has_inner_type(read.type) && check(depth < MOST_NESTING))
            read.to = &types_.emplace_back(type(depth + 1));
        if (read.type == VT_USERDEFINED)
            read.ref = &reference();
        if (read.type == VT_CARRAY)
            read.array = bounds_.emplace_back(list([this] {
                return ComBounds{number<uint32_t>(), number<int32_t>()};
            }));
        return read;
    }
    ComParam param() { return {type(), number<uint16_t>()}; }

    std::string_view rest_;
    ComTypeLibrary& library_;
    std::deque<ComType> types_;
    std::deque<std::vector<ComBounds>> bounds_;
};

// --- Registered libraries ----------------------------------------------------------------------------------

using Version = std::pair<uint32_t, uint32_t>;

// The keys of a library's versions, from the lowest.
std::map<Version, std::u16string> registered_versions(const KX_GUID& library) {
    const std::u16string key = u"TypeLib\\" + com_guid_text(library);
    std::map<Version, std::u16string> versions;
    for (const std::u16string& name : com_registry_keys(key)) {
        if (Version version;
            std::sscanf(shr_to_utf8(name).c_str(), "%5u.%5u", &version.first, &version.second) == 2)
            versions[version] = key + u'\\' + name;
    }
    return versions;
}

// Who asks for the user's or the system's language takes any other rather than nothing.
std::optional<std::u16string> path_of_version(const std::u16string& key, uint32_t locale) {
    constexpr uint32_t PRIMARY_LANGUAGE = 0x3FF, JAPANESE = 0x411, ENGLISH = 0x409;
    const auto path_for = [&](const std::u16string& language) {
        return com_registry_text(key + u'\\' + language + u"\\Win32");
    };
    const bool is_default = locale == COM_USER_LOCALE || locale == COM_SYSTEM_LOCALE;
    if (is_default)
        locale = shr_user_reads_japanese() ? JAPANESE : ENGLISH;
    for (const uint32_t tried : {locale, locale & PRIMARY_LANGUAGE, 0u}) {
        if (auto path = path_for(shr_format(u"%X", tried)))
            return path;
    }
    for (const std::u16string& language :
         is_default ? com_registry_keys(key) : std::vector<std::u16string>()) {
        if (auto path = path_for(language))
            return path;
    }
    return std::nullopt;
}

int32_t load_if_registered(const std::optional<std::u16string>& path, Counted<ITypeLib>* out) {
    *out = nullptr;
    return path ? com_types_load(path->c_str(), out) : TYPE_E_LIBNOTREGISTERED;
}

} // namespace

int32_t ComTypeLibrary::save(const char16_t* path) const {
    const std::optional<std::string> text = Writer(*this).run();
    if (!text)
        return E_INVALIDARG;
    const OsError error = os_save_file(os_native_path(shr_to_utf8(path)), *text);
    return error == OsError::None ? S_OK : TYPE_E_IOERROR;
}

int32_t com_types_load(const char16_t* path, Counted<ITypeLib>* out) {
    *out = shr_names_equal(path, u"stdole32.tlb") ? &ComTypeLibrary::standard() : nullptr;
    if (*out)
        return S_OK;
    OsFile file;
    std::string text;
    const std::string found = os_search_path(shr_to_utf8(path));
    if (os_is_stream(found) || file.open(found, OS_READ) != OsError::None || !file.read(text))
        return TYPE_E_CANTLOADLIBRARY;
    if (!text.starts_with(MARK))
        return TYPE_E_UNSUPFORMAT;
    const Counted<ComTypeLibrary> library = new ComTypeLibrary;
    if (!Reader(std::string_view(text).substr(MARK.size()), *library).run())
        return TYPE_E_INVDATAREAD;
    *out = library.get();
    return S_OK;
}

std::optional<std::u16string> com_registered_types(const ComLibraryAttributes& wanted) {
    std::u16string best;
    for (const auto& [version, key] : registered_versions(wanted.guid)) {
        if (version == Version(wanted.major, wanted.minor))
            return path_of_version(key, wanted.locale);
        if (version.first == wanted.major && version.second > wanted.minor)
            best = key;
    }
    return best.empty() ? std::nullopt : path_of_version(best, wanted.locale);
}

int32_t com_types_load_registered(const ComLibraryAttributes& wanted, Counted<ITypeLib>* out) {
    return load_if_registered(com_registered_types(wanted), out);
}

int32_t com_types_of_class(const KX_GUID& class_id, uint32_t locale, Counted<ITypeLib>* out) {
    const auto library =
        com_guid_from_text(com_registry_text(com_class_key(class_id) + u"\\TypeLib").value_or(u""));
    const auto versions = registered_versions(library.value_or(IID_NULL));
    return load_if_registered(
        versions.empty() ? std::nullopt : path_of_version(versions.rbegin()->second, locale), out);
}
