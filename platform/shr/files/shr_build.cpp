/*
 * Builds libraries and programs with a library at their end, and fills them with resources. A
 * ShrDraft supplies a temporary name beside the real one; the caller makes the file there and then
 * calls complete(), which renames it into place. Programs begin as a copy of a launcher into which
 * the engine's folder is written before the library is appended. Resources are given as lines of
 * text, each stored as a file or copied as an entry from another library.
 */
#include "shr/files/shr_build.h"

#include "os/os_launcher.h"
#include "os/os_module.h"
#include "shr/files/shr_cut.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_library_file.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <atomic>
#include <csignal>
#include <cstddef>
#include <fcntl.h>
#include <filesystem>
#include <ranges>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::optional<std::string> read_file(const std::string& path) {
    OsFile file;
    std::string bytes;
    if (file.open(path, OS_READ) != OsError::None || !file.read(bytes))
        return std::nullopt;
    return bytes;
}

// Looks for the bytes of a default OsEngineHome in the program and overwrites its folder field.
// The replacement is as long as what it replaces, so nothing behind it moves. Without such a
// record, or with a folder that doesn't fit, the program stays as it is.
void enter_engine_home(std::string& program, const std::string& folder) {
    const OsEngineHome empty;
    const size_t at = program.find(std::string_view(reinterpret_cast<const char*>(&empty), sizeof empty));
    if (at != program.npos && folder.size() < sizeof empty.folder)
        program.replace(at + offsetof(OsEngineHome, folder), folder.size(), folder);
}

bool write_program(const std::string& path, std::string_view bytes) {
    // O_EXCL makes this fail when the name exists already, and the mode makes the copy executable
    // as far as the umask lets it.
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0777);
    if (file < 0)
        return false;
    // One write may take only part of the bytes, so the rest is offered again until none is left
    // or a write fails.
    for (ssize_t written; !bytes.empty() && (written = write(file, bytes.data(), bytes.size())) > 0;)
        bytes.remove_prefix(static_cast<size_t>(written));
    // Closing comes first in the condition, so the descriptor is released even when bytes remain.
    return close(file) == 0 && bytes.empty();
}

// The source is read before the library is opened. Writing only gathers the bytes in memory; the
// entry goes into the library when it is closed, so a failure before that leaves an older entry
// alone.
bool store_file(const char16_t* path, const std::u16string& entry, const std::u16string& file) {
    const std::optional<std::string> bytes = read_file(shr_native_path(file.c_str()));
    ShrLibrary* library = bytes ? shr_lib_open(path, ShrLibMode::Update) : nullptr;
    const bool stored = library &&
                        shr_lib_open_entry(library, entry.c_str(), ShrLibMode::Update, nullptr) == 0 &&
                        shr_lib_write(library, bytes->data(), bytes->size()) == bytes->size() &&
                        shr_lib_close_entry(library) == 0;
    shr_lib_close(library);
    return stored;
}

// A file whose name is the whole line goes first, even if it ends in brackets. Otherwise
// "x.lib(main)" has its bracket at 5 and a size of 11, so the entry's name takes 11 - 5 - 2 = 4
// units: "main", with ".rbo" added.
bool store_resource(const char16_t* library, const std::u16string& line, std::u16string_view folder) {
    if (const auto file = shr_find_resource(line, folder))
        return store_file(library, line, *file);
    const size_t bracket = line.rfind(u'(');
    if (bracket == line.npos || !line.ends_with(u')'))
        return false;
    const auto source = shr_find_resource(line.substr(0, bracket), folder);
    const std::u16string entry = line.substr(bracket + 1, line.size() - bracket - 2) + u".rbo";
    return source && shr_lib_copy_entry(entry.c_str(), source->c_str(), library) == 0;
}

// A draft is named "REAL.PROCESS-NUMBER.new". One whose process is gone was left by a build that was killed.
void remove_abandoned_drafts(const fs::path& real) {
    const std::string stem = real.filename().native() + ".";
    std::error_code ignored;
    for (const fs::path& file : fs::directory_iterator(fs::absolute(real, ignored).parent_path(), ignored)) {
        const std::string name = file.filename();
        int process = 0;
        // Stays 0 unless the whole pattern has matched, since %n comes last. For "app.123-1.new"
        // the stem has 4 characters and the match 9, together the 13 of the name, so nothing may
        // follow ".new".
        int length = 0;
        if (name.starts_with(stem))
            std::sscanf(name.c_str() + stem.size(), "%9d-%*u.new%n", &process, &length);
        // Signal 0 only asks whether the process exists. Another error than ESRCH, such as a
        // missing permission, means that it is there, and its draft is kept.
        if (stem.size() + length == name.size() && process > 0 && kill(process, 0) != 0 && errno == ESRCH)
            unlink(file.c_str());
    }
}

} // namespace

ShrDraft::ShrDraft(const char16_t* path) : real_(shr_native_path(path)) {
    // Tells apart the drafts of one process, as the process number does those of several.
    static std::atomic<uint32_t> drafts = 0;
    remove_abandoned_drafts(real_);
    const std::string name = real_ + "." + std::to_string(getpid()) + "-" + std::to_string(++drafts) + ".new";
    unlink(name.c_str()); // In a container a killed build had the same number.
    draft_ = shr_from_utf8(name);
    library_ = ShrLibDraft::announce(name);
}

ShrDraft::~ShrDraft() {
    // After a successful complete() the draft has lost this name, so the real file isn't touched.
    unlink(shr_to_utf8(draft_).c_str());
}

bool ShrDraft::complete() {
    // The library must be finished before the rename shows it under the real name. Both names lie
    // in the same folder, so the rename replaces the old file in one step.
    return !os_is_stream(real_) && library_->finish() &&
           rename(shr_to_utf8(draft_).c_str(), real_.c_str()) == 0;
}

int32_t shr_lib_create_program(const char16_t* path, const char16_t* launcher) {
    const fs::path engine = fs::path(os_engine_library()).parent_path();
    std::optional<std::string> program =
        read_file(launcher ? shr_native_path(launcher) : (engine / OS_LAUNCHER_FILE).native());
    if (!program)
        return SHR_LIB_FAILED;
    enter_engine_home(*program, engine);
    return write_program(shr_native_path(path), *program) ? shr_lib_append(path, nullptr) : SHR_LIB_FAILED;
}

std::optional<std::u16string> shr_find_resource(std::u16string_view name, std::u16string_view folder) {
    // The folder and the name are joined without a separator, so the folder has to end with one. A
    // name that starts with a slash or backslash is tried only as it stands.
    for (const std::u16string& path : {std::u16string(name), std::u16string(folder).append(name)}) {
        std::error_code error;
        if (fs::is_regular_file(shr_native_path(path.c_str()), error))
            return path;
        if (name.starts_with(u'/') || name.starts_with(u'\\'))
            break;
    }
    return std::nullopt;
}

// Blank lines are skipped, and trimming also takes the carriage return off lines that end in two
// characters. Work stops at the first failure; what earlier lines have stored stays in the
// library.
std::optional<std::u16string> shr_lib_store_resources(const char16_t* library, std::u16string_view lines,
                                                      std::u16string_view folder) {
    for (const auto units : std::views::split(lines, u'\n')) {
        const std::u16string line(shr_str_trim({units.begin(), units.end()}, true));
        if (!line.empty() && !store_resource(library, line, folder))
            return line;
    }
    return std::nullopt;
}

std::optional<std::u16string> shr_read_text_file(const char16_t* path) {
    const std::optional<std::string> bytes = read_file(shr_native_path(path));
    if (!bytes)
        return std::nullopt;
    const ShrEncoding encoding = ShrEncoding::marked_in(*bytes);
    return encoding.decode(encoding.without_mark(*bytes));
}

bool shr_is_same_file(const char16_t* a, const char16_t* b) {
    std::error_code error;
    // Compares the files themselves, so two links to one file are equal. An error, as when neither
    // exists, gives false.
    return fs::equivalent(shr_native_path(a), shr_native_path(b), error);
}
