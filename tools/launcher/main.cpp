// The program at the head of every executable: it finds the engine and has it run the library at its own end.
#include "host/run/fnrun.h"
#include "os/os_launcher.h"
#include "os/os_process.h"
#include "os/os_trust.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"

#include <cstdio>
#include <dlfcn.h>
#include <filesystem>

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
constexpr char ENGINE_LIBRARY[] = "kxvm126.kxl"; // beside it
constexpr char PACKAGED_ENGINE[] = "/usr/lib/kxvm126";
constexpr int NO_ENGINE = 127; // as shells tell a program that isn't there
constexpr int32_t SHOW_NORMAL = 1;
constexpr char NOT_TAKEN[] = "not taken, since others can write there";

// --- The engine --------------------------------------------------------------------------------------------

// Looks beside the executable, where the engine that built it is, and where engines are installed.
class EngineSearch {
public:
    // Modules that the engine loads call its functions, hence RTLD_GLOBAL. Null after a message.
    void* find_entry_point(const char* program_name) {
        std::error_code error;
        const fs::path program = fs::read_symlink("/proc/self/exe", error);
        if (error) { // as in a changed root folder
            std::fprintf(stderr, "%s: /proc has to be mounted, since the engine reads the program by it\n",
                         program_name);
            return nullptr;
        }
        if (looks_in(program.parent_path()) || looks_at_builder(program) || looks_in(KX_INSTALLED_ENGINE) ||
            looks_in(PACKAGED_ENGINE))
            return load(program_name);
        std::fprintf(stderr, "%s: the engine %s %s. Install it, or put it beside the program. Looked in:%s\n",
                     program_name, ENGINE, is_kept_away_ ? "can't be read" : "is missing", searched_.c_str());
        return nullptr;
    }

private:
    bool looks_in(const fs::path& folder) {
        std::error_code error;
        file_ = folder / ENGINE;
        const bool exists = fs::exists(file_, error);
        is_kept_away_ |= error == std::errc::permission_denied;
        if (exists && is_others(file_)) {
            note(folder, NOT_TAKEN);
            return false;
        }
        note(folder, error ? error.message() : "");
        return exists;
    }

    // Whether somebody else can have put it there, or the library beside it.
    static bool is_others(const fs::path& engine) {
        const fs::path library = library_of(engine);
        std::error_code error;
        return !os_is_trusted(engine) || (fs::exists(library, error) && !os_is_trusted(library));
    }

    // Who can write in a folder around the program could as well have replaced that.
    bool looks_at_builder(const fs::path& program) {
        std::error_code error;
        const fs::path folder = fs::canonical(engine_home.folder, error);
        if (!error && (program.native().starts_with((folder / "").native()) || os_is_trusted_home(folder)))
            return looks_in(folder);
        if (*engine_home.folder)
            note(engine_home.folder, error ? error.message() : NOT_TAKEN);
        return false;
    }

    static fs::path library_of(fs::path engine) { return engine.replace_filename(ENGINE_LIBRARY); }

    void note(const fs::path& folder, const std::string& remark) {
        searched_ += "\n    " + folder.native() + (remark.empty() ? "" : " (" + remark + ")");
    }

    void* load(const char* program_name) const {
        const fs::path library = library_of(file_);
        if (std::error_code error; !fs::exists(library, error)) {
            std::fprintf(stderr, "%s: the engine lacks its library %s\n", program_name, library.c_str());
            return nullptr;
        }
        void* engine = dlopen(file_.c_str(), RTLD_LAZY | RTLD_GLOBAL);
        void* entry_point = engine ? dlsym(engine, "FN_RunExecutable") : nullptr;
        if (!entry_point)
            std::fprintf(stderr, "%s: the engine can't be loaded: %s\n", program_name, dlerror());
        return entry_point;
    }

    fs::path file_;
    std::string searched_;
    bool is_kept_away_ = false;
};

} // namespace

int main(int count, char** arguments) {
    os_open_standard_descriptors();
    const auto run =
        reinterpret_cast<decltype(&FN_RunExecutable)>(EngineSearch().find_entry_point(arguments[0]));
    if (!run)
        return NO_ENGINE;
    const std::u16string command_line = shr_from_utf8(os_command_line({arguments + 1, arguments + count}));
    return os_exit_status(run(nullptr, nullptr, command_line.c_str(), SHOW_NORMAL, SHR_APPLICATION_ICON, 0));
}
