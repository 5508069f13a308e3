#include "os/os_module.h"

#include "os/os_application.h"
#include "os/os_path.h"
#include "os/os_trust.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdio>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <link.h>
#include <map>
#include <new>
#include <string_view>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr std::string_view ENGINE = "libkxvm126.so";
constexpr std::string_view ENGINE_LIBRARY = "kxvm126.kxl";
constexpr std::string_view BROKER = "libzcc.so"; // the one module of the engine's without its version

// Modules whose file doesn't follow from their name. Any other "x.dll" is libx.so or x.so.
constexpr struct {
    std::string_view name;
    std::string_view file;
} MODULE_FILES[] = {
    {"kxvm126.dll", ENGINE},
    {"HVDLL(vm)", ENGINE},
    {"libzcc.dll", BROKER},
};

// Text that isn't well formed names no file, and is empty here.
std::string to_native(const char16_t* name) try {
    return fs::path(name).native();
} catch (const fs::filesystem_error&) {
    return {};
}

std::u16string from_native(const fs::path& path) try {
    return path.u16string();
} catch (const fs::filesystem_error&) {
    return {};
}

bool same_name(std::string_view a, std::string_view b) {
    const auto lower = [](char c) {
        return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::vector<std::string> files_of(const std::string& name) {
    for (const auto& row : MODULE_FILES) {
        if (same_name(name, row.name))
            return {std::string(row.file)};
    }
    if (!same_name(fs::path(name).extension().native(), ".dll"))
        return {name};
    const std::string stem = fs::path(name).stem();
    return {"lib" + stem + ".so", stem + ".so"};
}

const link_map* map_of(OsModule* module) {
    const link_map* map = nullptr;
    dlinfo(module, RTLD_DI_LINKMAP, &map);
    return map;
}

// The module in which an address lies, or null.
const link_map* map_around(const void* address) {
    dl_find_object found; // dladdr would look through the module's symbols too
    return _dl_find_object(const_cast<void*>(address), &found) ? nullptr : found.dlfo_link_map;
}

const fs::path& program_path() {
    static const fs::path path = [] {
        std::error_code error;
        return fs::read_symlink(OS_RUNNING_PROGRAM, error);
    }();
    return path;
}

fs::path path_of(OsModule* module) {
    const fs::path file = map_of(module)->l_name;
    if (file.empty())
        return program_path();
    char folder[PATH_MAX]; // where it was when it was loaded, also by a relative path
    dlinfo(module, RTLD_DI_ORIGIN, folder);
    return folder / file.filename();
}

fs::path engine_folder() {
    OsModule* engine = os_module_self();
    const fs::path folder = path_of(engine).parent_path();
    os_module_release(engine);
    return folder;
}

// Some of the engine's modules are loaded long after it has started. They must be its own, also when a newer
// engine has been installed over it meanwhile. So their files are held open from the start.
class OwnModules {
public:
    OwnModules() {
        std::error_code error;
        for (const fs::directory_entry& entry : fs::directory_iterator(engine_folder(), error)) {
            const std::string name = entry.path().filename();
            const bool is_own = (name.starts_with("lib") && name.ends_with("126.so")) || name == BROKER;
            if (!is_own || !os_is_trusted(entry.path()))
                continue;
            const int file = ::open(entry.path().c_str(), O_RDONLY | O_CLOEXEC);
            files_[entry.path()] =
                fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1); // A standard one may be free.
            close(file);
        }
    }

    // The path itself, unless it leads to another file by now.
    fs::path present(const fs::path& path) const {
        const auto held = files_.find(path);
        struct stat own, there;
        if (held == files_.end() || fstat(held->second, &own) != 0 ||
            (stat(path.c_str(), &there) == 0 && own.st_dev == there.st_dev && own.st_ino == there.st_ino))
            return path;
        return "/proc/self/fd/" + std::to_string(held->second);
    }

private:
    std::map<fs::path, int> files_;
};
const OwnModules& own_modules = *new OwnModules; // Other threads may be at work when the process ends.

std::vector<fs::path> system_folders() {
    OsModule* program = os_module_program();
    Dl_serinfo size;
    dlinfo(program, RTLD_DI_SERINFOSIZE, &size);
    std::vector<std::byte> room(size.dls_size);
    auto* info = new (room.data()) Dl_serinfo(size);
    dlinfo(program, RTLD_DI_SERINFO, info);
    os_module_release(program);

    const Dl_serpath* folders = info->dls_serpath;
    std::vector<fs::path> result;
    for (unsigned i = 0; i < info->dls_cnt; ++i)
        result.emplace_back(folders[i].dls_name);
    return result;
}

OsModule* open_file(const fs::path& file, int flags) {
    return static_cast<OsModule*>(dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | flags));
}

// The system's own search, unless its path has an empty or relative entry, as a stray colon in
// LD_LIBRARY_PATH makes one: that would mean the working directory.
OsModule* open_system_file(const std::string& name, int flags) {
    const std::vector<fs::path> folders = system_folders();
    if (std::ranges::all_of(folders, &fs::path::is_absolute))
        return open_file(name, flags);
    for (const fs::path& folder : folders) {
        std::error_code error;
        if (folder.is_absolute() && fs::exists(folder / name, error))
            return open_file(folder / name, flags);
    }
    return nullptr;
}

// A file that is there and can't be loaded is a fault of the installation or of the module, such as a symbol
// that nobody has. Its callers would only tell that something is missing.
OsModule* open_placed_file(const fs::path& file, int flags) {
    OsModule* module = open_file(file, flags);
    if (const char* reason = module || flags & RTLD_NOLOAD ? nullptr : dlerror())
        std::fprintf(stderr, "A module can't be loaded: %s\n", reason);
    return module;
}

enum class Search { Everywhere, PlacedOnly };

OsModule* open(const char16_t* wide_name, int flags, Search search = Search::Everywhere) {
    const std::string name = to_native(wide_name);
    if (name.empty())
        return nullptr;
    if (name.find_first_of("/\\") != std::string::npos) {
        if (search == Search::PlacedOnly && !os_native_path(name).starts_with('/'))
            return nullptr;
        if (const std::string found = os_application_code(name); !found.empty())
            return open_placed_file(found, flags);
        // What is there all the same has been put there by others.
        const std::string path = os_full_path(name);
        std::error_code error;
        return path.empty() || fs::exists(path, error) ? nullptr : open_file(path, flags);
    }

    const std::vector<std::string> files = files_of(name);
    if (files.front() == ENGINE)
        return os_module_self();
    for (const std::string& file : search == Search::Everywhere ? files : std::vector<std::string>()) {
        if (const std::string found = os_module_beside_program(file); !found.empty())
            return open_placed_file(own_modules.present(found), flags);
    }
    const fs::path folder = engine_folder();
    for (const std::string& file : files) {
        const fs::path place = os_path_in(folder, file);
        const fs::path found = own_modules.present(place);
        if (std::error_code error; fs::exists(found, error) && (found != place || os_is_trusted(place)))
            return open_placed_file(found, flags);
    }
    if (search == Search::PlacedOnly)
        return nullptr;
    for (const std::string& file : files) {
        if (OsModule* module = open_system_file(file, flags))
            return module;
    }
    return nullptr;
}

} // namespace

OsModule* os_module_load(const char16_t* name) {
    return open(name, 0);
}

OsModule* os_module_load_placed(const char16_t* name) {
    return open(name, 0, Search::PlacedOnly);
}

bool os_module_is_beside_engine(const char16_t* name) {
    return std::ranges::any_of(files_of(to_native(name)), [](const std::string& file) {
        std::error_code error;
        return fs::is_regular_file(os_path_in(engine_folder(), file), error);
    });
}

OsModule* os_module_find_loaded(const char16_t* name) {
    return open(name, RTLD_NOLOAD);
}

OsModule* os_module_self() {
    const char* file = map_around(reinterpret_cast<const void*>(&os_module_self))->l_name;
    return *file ? open_file(file, RTLD_NOLOAD) : os_module_program();
}

OsModule* os_module_program() {
    return static_cast<OsModule*>(dlopen(nullptr, RTLD_NOW));
}

void os_module_release(OsModule* module) {
    if (module)
        dlclose(module);
}

void* os_module_symbol(OsModule* module, const char* name) {
    void* address = dlsym(module, name);
    const link_map* owner = map_around(address);
    // For a few functions, such as time, the C library hands out the kernel's own.
    if (owner && owner == map_around(reinterpret_cast<const void*>(getauxval(AT_SYSINFO_EHDR))))
        owner = map_around(reinterpret_cast<const void*>(&getauxval));
    return owner == map_of(module) ? address : nullptr;
}

bool os_module_contains(OsModule* module, const void* address) {
    return map_around(address) == map_of(module);
}

void os_module_pin(const void* address) {
    if (const link_map* map = map_around(address); map && *map->l_name)
        os_module_release(open_file(map->l_name, RTLD_NOLOAD | RTLD_NODELETE));
}

bool os_is_engine_module(const char16_t* name) {
    return files_of(to_native(name)).front() == ENGINE;
}

std::string os_engine_library() {
    return engine_folder() / ENGINE_LIBRARY;
}

std::u16string os_module_path(OsModule* module) {
    return module ? from_native(path_of(module)) : os_program_path();
}

std::u16string os_program_path() {
    return from_native(program_path());
}

std::string os_program_file() {
    return program_path();
}
