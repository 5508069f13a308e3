#include "shr/files/shr_resource.h"

#include "os/os_module.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <memory>

namespace {

using Library = std::unique_ptr<ShrLibrary, decltype(&shr_lib_close)>;

std::u16string entry_name(ShrResourceKind kind, uint32_t number) {
    return shr_from_utf8(shr_resource_kind_name(kind) + ("/" + std::to_string(number)));
}

std::u16string library_of(OsModule* module) {
    OsModule* engine = os_module_self();
    os_module_release(engine);
    return module == engine ? shr_from_utf8(os_engine_library()) : os_module_path(module);
}

} // namespace

const char* shr_resource_kind_name(ShrResourceKind kind) {
    constexpr const char* NAMES[] = {"text", "bitmap", "icon", "cursor", "menu"};
    static_assert(std::size(NAMES) == std::size(SHR_RESOURCE_KINDS));
    return NAMES[static_cast<size_t>(kind)];
}

std::optional<std::string> shr_resource_find(OsModule* module, ShrResourceKind kind, uint32_t number) {
    return shr_resource_read(library_of(module).c_str(), kind, number);
}

std::optional<std::string> shr_resource_read(const char16_t* path, ShrResourceKind kind, uint32_t number) {
    const Library library(shr_lib_open(path, ShrLibMode::Read), shr_lib_close);
    const std::u16string name = entry_name(kind, number);
    ShrLibEntry entry;
    if (!library || shr_lib_open_entry(library.get(), name.c_str(), ShrLibMode::Read, nullptr) != 0 ||
        shr_lib_entry_info(library.get(), name.c_str(), &entry) != 0)
        return std::nullopt;
    std::string bytes(entry.size, '\0');
    bytes.resize(shr_lib_read(library.get(), bytes.data(), bytes.size()));
    return bytes;
}

bool shr_resource_store(const char16_t* path, ShrResourceKind kind, uint32_t number, std::string_view bytes) {
    const Library library(shr_lib_open(path, ShrLibMode::Update), shr_lib_close);
    if (!library ||
        shr_lib_open_entry(library.get(), entry_name(kind, number).c_str(), ShrLibMode::Update, nullptr) != 0)
        return false;
    shr_lib_write(library.get(), bytes.data(), bytes.size());
    return shr_lib_close_entry(library.get()) == 0; // tells of a failed write too
}
