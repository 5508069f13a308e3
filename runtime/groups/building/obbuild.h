// What all builds have in common: the record that tells what is wanted, and the steps that the builders of
// executables (groups/building/obexecutable.h) and of libraries (groups/building/obdeliver.h) share.
//
// A build runs on the session's thread, outside a run. It leaves its messages in the session's link errors
// (ob_get_link_error_list); those of a build that succeeds are warnings.
#pragma once

#include "groups/loading/obproject.h"
#include "kx_export.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What is wrong with a file or a Rowboard object that the application names, for people who have its sources.
struct OB_RESOURCE_PROBLEM {
    std::u16string entry = {}; // that names it, or inherits the name; empty when the caller did
    std::u16string field = {}; // of the class there; empty when it stands elsewhere
    std::u16string name = {};  // as it stands there
    // Not 0 for a run-time error: then the field is the class and the name the routine whose line this is.
    uint32_t script_line = 0;
    std::u16string text; // an English sentence
    bool is_warning = false;
};

enum OB_PROGRESS : uint32_t { OB_PROGRESS_START = 0, OB_PROGRESS_ENTRY = 1 };

struct OB_BUILD_RECORD {
    uint32_t machine_code = 0;
    const char16_t* output_file = nullptr;
    const char16_t* source_library = nullptr; // of a dynamic library

    // Only executables have these.
    const ShrList* libraries = nullptr; // of OB_BUILD_LIBRARY; those not listed are built in
    const char16_t* launcher = nullptr; // null: the one beside the engine
    // What is needed although no reference leads to it: groups, Rowboard objects and pipelines.
    std::span<const char16_t* const> more_entries = {};
    std::span<const char16_t* const> more_files = {};     // pictures that only scripts name
    std::string_view icon = {};                           // of the application's windows; empty: none
    std::vector<OB_RESOURCE_PROBLEM>* problems = nullptr; // null: they are among the link errors

    // Hears of the start and of each entry; 0 cancels the build.
    uint32_t (*progress)(OB_BUILD_RECORD* build) = nullptr;
    OB_PROGRESS progress_kind = OB_PROGRESS_START;
    const char16_t* progress_entry = nullptr;
    const char16_t* progress_library = nullptr;

    // With machine code the compiler makes this file, and leaves it open as the context's build_output (a
    // ShrLibrary). When it fails it leaves a message, here or in its error list.
    const char16_t* compiler_output = nullptr;
    uint32_t compiler_message = 0;
    const char16_t* compiler_argument = nullptr;
};

// A session for programs that compile and build, with a heap of its own and the system types open; null when
// these can't be read.
KX_API COB_THIS* ob_open_build_session();
KX_API void ob_close_build_session(COB_THIS* ctx);

// --- For the builders --------------------------------------------------------------------------------------

// In place of a message, this number says that the argument is the whole text.
constexpr uint32_t OB_BUILD_OWN_TEXT = 0;

// Records the message; always false.
bool ob_fail_build(COB_THIS* ctx, uint32_t message, const char16_t* argument = nullptr,
                   const OB_GROUP* from = nullptr);
// Whether a call of the compiler has succeeded; else its message is recorded.
bool ob_check_compiler(COB_THIS* ctx, const OB_BUILD_RECORD* build, uint32_t result);
// Whether the machine code of these groups gets an entry point each; else the clash is recorded.
bool ob_check_entry_points(COB_THIS* ctx, std::span<const std::u16string> entries);

// False when the build is cancelled.
bool ob_tell_progress(OB_BUILD_RECORD* build, OB_PROGRESS kind, const char16_t* entry = nullptr,
                      const char16_t* library = nullptr);
void ob_log_build_step(const COB_THIS* ctx, const char16_t* step);

// Loads the application, makes its class the context's and links it; OB_NO_GROUP when that fails.
uint32_t ob_link_application(COB_THIS* ctx);
void ob_close_build_output(COB_THIS* ctx);

// The session in a mode of building or reporting. Afterwards it has neither unlocked groups nor the cached
// directories of its libraries.
class BuildMode {
public:
    BuildMode(COB_THIS* ctx, OB_MODE mode, const ShrList* libraries = nullptr);
    ~BuildMode();
    BuildMode(const BuildMode&) = delete;
    BuildMode& operator=(const BuildMode&) = delete;

private:
    COB_THIS* ctx_;
    OB_MODE outer_mode_;
    const ShrList* outer_libraries_;
};

// Tells the log which blocks were made and not freed meanwhile, when it asks for that.
class LeakReport {
public:
    explicit LeakReport(const COB_THIS* ctx);
    ~LeakReport();
    LeakReport(const LeakReport&) = delete;
    LeakReport& operator=(const LeakReport&) = delete;

private:
    ShrLog* log_ = nullptr;
    uint32_t generation_ = 0;
};
