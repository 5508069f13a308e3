// The program at the head of every executable: it finds the engine and has it run the library at its own end.
#include "host/run/fnrun.h"
#include "os/os_launcher.h"
#include "os/os_process.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"

#include <cstdio>
#include <dlfcn.h>
#include <filesystem>
#include <vector>

namespace fs = std::filesystem;

OsEngineHome engine_home; // the builder writes into it: neither constant nor local, or it would be folded

#ifdef __SANITIZE_ADDRESS__
// fontconfig keeps offsets in place of pointers, so what it holds until the end looks lost.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libfontconfig.so";
}
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_options() {
    return "intercept_tls_get_addr=0:print_suppressions=0"; // the first as in tests/support/environment
}
#endif

namespace {

constexpr char ENGINE[] = "libkxvm126.so";
constexpr int NO_ENGINE = 127; // as shells tell a program that isn't there
constexpr int32_t SHOW_NORMAL = 1;

// Beside the executable, where the engine that built it is, and where engines are installed.
std::vector<fs::path> engine_folders() {
    std::error_code error;
    std::vector<fs::path> folders = {fs::read_symlink("/proc/self/exe", error).parent_path(),
                                     engine_home.folder, KX_INSTALLED_ENGINE};
    std::erase_if(folders, [](const fs::path& folder) { return !folder.is_absolute(); });
    return folders;
}

// Modules that the engine loads call its functions, hence RTLD_GLOBAL. Null after a message.
void* find_entry_point(const char* program) {
    std::string searched;
    for (const fs::path& folder : engine_folders()) {
        searched += "\n    " + folder.string();
        if (std::error_code error; !fs::exists(folder / ENGINE, error))
            continue;
        void* engine = dlopen((folder / ENGINE).c_str(), RTLD_LAZY | RTLD_GLOBAL);
        void* entry_point = engine ? dlsym(engine, "FN_RunExecutable") : nullptr;
        if (!entry_point)
            std::fprintf(stderr, "%s: the engine can't be loaded: %s\n", program, dlerror());
        return entry_point;
    }
    std::fprintf(stderr,
                 "%s: the engine %s is missing. Install it, or put it beside the program. Looked in:%s\n",
                 program, ENGINE, searched.c_str());
    return nullptr;
}

} // namespace

int main(int count, char** arguments) {
    const auto run = reinterpret_cast<decltype(&FN_RunExecutable)>(find_entry_point(arguments[0]));
    if (!run)
        return NO_ENGINE;
    const std::u16string command_line = shr_from_utf8(os_command_line({arguments + 1, arguments + count}));
    return os_exit_status(run(nullptr, nullptr, command_line.c_str(), SHOW_NORMAL, SHR_APPLICATION_ICON, 0));
}
