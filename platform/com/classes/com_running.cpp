#include "com/com_running.h"

#include "com/com_classes.h"
#include "com/com_storage.h"
#include "com/com_thread.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

#include <filesystem>

static std::string full_path(std::u16string_view file) {
    return os_full_path(shr_to_utf8(file));
}

static bool is_file(std::u16string_view file) {
    std::error_code error;
    return std::filesystem::is_regular_file(full_path(file), error);
}

static Counted<KX_UNKNOWN> running_for(std::u16string_view file) {
    return com_thread().running.find(IID_NULL, full_path(file));
}

static bool is_there(std::u16string_view file) {
    return is_file(file) || running_for(file);
}

void com_register_running(const KX_GUID& class_id, KX_UNKNOWN* object) {
    com_thread().running.add(class_id, {}, object);
}

void com_register_running(std::u16string_view file, KX_UNKNOWN* object) {
    com_thread().running.add(IID_NULL, full_path(file), object);
}

int32_t com_running_object(const KX_GUID& class_id, Counted<KX_UNKNOWN>* out) {
    *out = com_thread().running.find(class_id);
    return *out ? S_OK : MK_E_UNAVAILABLE;
}

int32_t com_class_of_file(std::u16string_view file, KX_GUID* out) {
    *out = IID_NULL;
    if (!is_file(file))
        return MK_E_CANTOPENFILE;
    if (const std::u16string path(file); com_is_storage(path.c_str()) == S_OK) {
        Counted<IStorage> storage;
        if (com_storage_open(path.c_str(), STGM_READ | STGM_SHARE_DENY_NONE, &storage) < 0)
            return MK_E_CANTOPENFILE;
        if (com_read_class(storage.get(), out) >= 0 && *out != IID_NULL)
            return S_OK;
    }
    const std::u16string extension =
        shr_from_utf8(std::filesystem::path(full_path(file)).extension().native());
    const auto prog_id = extension.empty() ? std::nullopt : com_registry_text(extension);
    *out = com_class_of_prog_id(prog_id.value_or(u"")).value_or(IID_NULL);
    return *out != IID_NULL ? S_OK : MK_E_INVALIDEXTENSION;
}

// --- Monikers ----------------------------------------------------------------------------------------------

int32_t ComMoniker::parse(std::u16string_view name, ComMoniker* out) {
    *out = {};
    // A file's name may have a "!" too, so the longest one that is there counts.
    const size_t shortest = std::min(name.find(u'!'), name.size());
    size_t end = name.size();
    while (end > shortest && !is_there(name.substr(0, end)))
        end = name.rfind(u'!', end - 1);
    if (!end)
        return MK_E_SYNTAX;

    ComMoniker read = {std::u16string(name.substr(0, end))};
    for (size_t at = end; at < name.size();) {
        const size_t next = std::min(name.find_first_of(u"!\\", at + 1), name.size());
        if (read.items.emplace_back(name.substr(at + 1, next - at - 1)).empty())
            return MK_E_SYNTAX;
        at = next;
    }
    *out = std::move(read);
    return is_there(name.substr(0, end)) ? S_OK : MK_E_CANTOPENFILE;
}

void ComMoniker::locate() {
    if (path.empty() && !file.empty() && !os_is_rooted(shr_to_utf8(file)))
        path = shr_from_utf8(full_path(file));
}

std::u16string ComMoniker::link_name() const {
    const std::u16string name = display_name();
    return path.empty() ? name : name + u'\0' + ComMoniker{path, items}.display_name();
}

// Both names end with the items.
int32_t ComMoniker::parse_link_name(std::u16string_view name, ComMoniker* out) {
    const size_t end = std::min(name.find(u'\0'), name.size());
    const std::u16string_view told = name.substr(0, end), full = name.substr(std::min(end + 1, name.size()));
    const bool is_found = parse(full, out) >= 0;
    const size_t rest = full.size() - out->file.size();
    if (out->file.empty() || rest >= told.size() || !told.ends_with(full.substr(out->file.size())))
        return parse(told, out);
    out->path = std::exchange(out->file, told.substr(0, told.size() - rest));
    return is_found || is_there(out->file) ? S_OK : MK_E_CANTOPENFILE;
}

ComMoniker ComMoniker::compose(std::u16string item) const {
    ComMoniker longer = *this;
    longer.items.push_back(std::move(item));
    return longer;
}

std::u16string ComMoniker::display_name() const {
    std::u16string name = file;
    for (const std::u16string& item : items)
        name += u'!' + item;
    return name;
}

static int32_t load_file(const std::u16string& file, Counted<KX_UNKNOWN>& object) {
    KX_GUID class_id;
    Counted<IPersistFile> loader;
    int32_t result = com_class_of_file(file, &class_id);
    if (result >= 0)
        result = com_create(class_id, nullptr, CLSCTX_INPROC_SERVER, IPersistFile::IID, com_receive(loader));
    if (result >= 0)
        result = com_guarded([&] { return loader->Load(file.c_str(), STGM_READ); });
    object = loader.get();
    return result;
}

int32_t ComMoniker::bind(const KX_GUID& interface, void** out) const {
    *out = nullptr;
    const std::u16string& source = !path.empty() && is_there(path) ? path : file;
    Counted<KX_UNKNOWN> object = running_for(source);
    if (const int32_t result = object ? S_OK : load_file(source, object); result < 0)
        return result;
    for (const std::u16string& item : items) {
        const auto container = com_query<IOleItemContainer>(object.get());
        if (!container)
            return E_NOINTERFACE;
        void** inner = com_receive(object);
        const int32_t result =
            com_guarded([&] { return container->GetObject(item.c_str(), IID_IUnknown, inner); });
        if (result < 0)
            return result;
    }
    return object ? com_guarded([&] { return object->QueryInterface(interface, out); }) : E_NOINTERFACE;
}
