/*
 * Implements the library functions on top of ShrLibFile: each call turns a name into a file, and a
 * ShrLibrary carries one open library with at most one open entry. Reading takes the bytes from a
 * copy, or directly from a lasting file; writing gathers them in memory until the entry is closed.
 * The engine's library and the running program's are opened once and shared by all readers. Other
 * names may be held, and then lead readers to the same file even after it has been renamed or
 * replaced, until something writes under that name.
 */
#include "shr/files/shr_library.h"

#include "os/os_application.h"
#include "os/os_locks.h"
#include "os/os_module.h"
#include "os/os_path.h"
#include "shr/files/shr_library_file.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <exception>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

struct ShrLibrary {
    // Idle is the only state in which an entry can be opened; closing or abandoning one leads back
    // to it.
    enum class State { Idle, Reading, Writing };

    std::shared_ptr<ShrLibFile> file;
    State state = State::Idle;
    ShrLibEntry entry = {};           // the open one
    const char* bytes = nullptr;      // of the entry being read
    std::unique_ptr<char[]> own_copy; // where they lie, unless the library is a lasting one
    uint64_t position = 0;            // in them
    // Collects what all writes to the open entry bring, as the file gets the entry in one piece.
    std::string written;
    // Remembers a failed write until closing, so that an entry with a gap isn't stored.
    bool write_failed = false;
};

namespace {

// Empty for a name that leads to none of the application's files.
std::string present_path(const char16_t* path) {
    const std::string name = shr_to_utf8(path);
    return os_is_rooted(name) ? os_native_path(name) : os_application_code(name, OsFileUse::Once);
}

// A library that isn't there yet is made in the working folder.
std::string native_path(const char16_t* path) {
    const std::string present = present_path(path);
    return present.empty() ? os_native_path(shr_to_utf8(path)) : present;
}

// The files of held libraries, by name.
class HeldFiles {
public:
    // Only the first holder opens the file; later ones just raise the count. If opening fails, the
    // descriptor stays negative and path_of gives nothing, but each hold still needs its release.
    void hold(const char16_t* path) {
        const std::lock_guard lock(mutex_);
        Held& held = files_[path];
        if (++held.holders == 1)
            held.descriptor =
                os_open_beside_locks(present_path(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    }

    // The file is closed with its last holder: after two holds, the first release only lowers the
    // count to 1. A name that isn't held is ignored. Names are compared as they are spelled, so
    // the release must use the spelling of the hold.
    void release(const char16_t* path) {
        const std::lock_guard lock(mutex_);
        const auto found = files_.find(path);
        if (found == files_.end() || --found->second.holders > 0)
            return;
        if (found->second.descriptor >= 0)
            os_close_beside_locks(found->second.descriptor);
        files_.erase(found);
    }

    // From now on the name means the present file. The held one stays open, since another thread may just be
    // on its way there.
    void forget(const char16_t* path) {
        const std::lock_guard lock(mutex_);
        // The mark stays until the last holder has gone and the record is erased. Another hold
        // before that doesn't open the present file, and readers go by the name itself.
        if (const auto found = files_.find(path); found != files_.end())
            found->second.is_meant = false;
    }

    // A path that leads to the held file, whatever has become of its name; empty when there is none.
    std::string path_of(const char16_t* path) {
        const std::lock_guard lock(mutex_);
        const auto found = files_.find(path);
        const bool is_held = found != files_.end() && found->second.is_meant && found->second.descriptor >= 0;
        // This path opens the file behind the descriptor, even when its name has been deleted or
        // given to another file.
        return is_held ? "/proc/self/fd/" + std::to_string(found->second.descriptor) : "";
    }

private:
    struct Held {
        size_t holders = 0;
        int descriptor = -1;
        bool is_meant = true; // by the name
    };

    std::mutex mutex_;
    // The transparent comparison lets find() take a plain pointer without making a string of it.
    std::map<std::u16string, Held, std::less<>> files_;
};
HeldFiles& held_files = *new HeldFiles; // Other threads may be at work when the process ends.

// The engine's own library goes by the engine's name, and only for reading. The running program reads its own
// file whatever its folder is called, and also when a newer one has taken the place.
std::string readable_path(const char16_t* path) {
    if (os_is_engine_module(path))
        return os_engine_library();
    if (os_program_path() == path)
        return OS_RUNNING_PROGRAM;
    const std::string held = held_files.path_of(path);
    return held.empty() ? present_path(path) : held;
}

// The engine's library and the program's own are what they were when the process began, whatever becomes of
// their files. So each is opened once, and then stays open.
class LastingFile {
public:
    int32_t open(const std::string& path, std::shared_ptr<ShrLibFile>& file) {
        // Held while the file is opened, so that threads that come at the same time share one
        // opening. Once `file_` is set, the path isn't looked at any more.
        const std::lock_guard lock(mutex_);
        const int32_t error = file_ ? 0 : ShrLibFile::open_lasting(path, file_);
        file = file_;
        return error;
    }

private:
    std::mutex mutex_;
    std::shared_ptr<ShrLibFile> file_;
};
LastingFile& engines_file = *new LastingFile; // Other threads may be at work when the process ends.
LastingFile& programs_file = *new LastingFile;

// Only reading goes to the two lasting files; writing under the same names opens the file anew.
// Every other call gets a ShrLibFile of its own.
int32_t open_file(const char16_t* path, bool for_writing, std::shared_ptr<ShrLibFile>& file) {
    if (!for_writing && os_is_engine_module(path)) {
        return engines_file.open(os_engine_library(), file);
    }
    if (!for_writing && os_program_path() == path) {
        return programs_file.open(OS_RUNNING_PROGRAM, file);
    }
    // Done before the opening, so that readers who come by this name from now on find the file
    // that is being written, not the held one.
    if (for_writing)
        held_files.forget(path);
    std::unique_ptr<ShrLibFile> opened;
    const int32_t error =
        ShrLibFile::open(for_writing ? native_path(path) : readable_path(path), for_writing, opened);
    file = std::move(opened);
    return error;
}

std::u16string text_or_none(const char16_t* text) {
    return text ? text : u"";
}

int32_t transfer_entry(const char16_t* name, const char16_t* from, const char16_t* to, bool move) {
    // The source is opened for writing only when its entry is to be moved, so copying works from a
    // library that can just be read.
    std::shared_ptr<ShrLibFile> source, target;
    if (const int32_t error = open_file(from, move, source)) {
        return error;
    }
    if (const int32_t error = open_file(to, true, target)) {
        return error;
    }
    ShrLibEntry entry;
    std::unique_ptr<char[]> bytes;
    // Read before the files are compared, so a missing entry is reported even if both names mean
    // the same library.
    if (const int32_t error = source->read_entry(name, entry, bytes)) {
        return error;
    }
    // Without this, moving an entry within one library would write it and then delete it.
    if (source->is_same_file(*target)) {
        return 0; // it is there already
    }
    if (const int32_t error = target->write_entry(entry, {bytes.get(), entry.size})) {
        return error;
    }
    // Deleted last, so that a failure on the way leaves the entry in its source. If the deletion
    // itself fails, both libraries have it.
    return move ? source->delete_entry(name) : 0;
}

} // namespace

int32_t shr_lib_create(const char16_t* path, const char16_t* comment) {
    held_files.forget(path);
    const std::string file = native_path(path);
    std::error_code error;
    // If the test itself fails it counts as absent, and the attempt to create decides the result.
    return fs::exists(file, error) ? SHR_LIB_EXISTS : ShrLibFile::create(file, text_or_none(comment));
}

int32_t shr_lib_delete_file(const char16_t* path) {
    held_files.forget(path);
    const std::string name = native_path(path);
    std::unique_ptr<ShrLibFile> file;
    // Opened just to see that it is a library, so that other files aren't deleted by mistake. Any
    // other error than this one doesn't prevent the deletion.
    if (ShrLibFile::open(name, false, file) == SHR_LIB_NO_LIBRARY) {
        return SHR_LIB_NO_LIBRARY;
    }
    if (unlink(name.c_str()) == 0) {
        return 0;
    }
    // The file may have gone since it was opened above; that is reported like a library that was
    // never there.
    return errno == ENOENT ? SHR_LIB_NO_LIBRARY : SHR_LIB_FAILED;
}

bool shr_lib_exists(const char16_t* path) {
    std::shared_ptr<ShrLibFile> file;
    return open_file(path, false, file) == 0;
}

// Gives device, inode, size and time of change, so that a caller can compare two states. The time
// is in nanoseconds: 5 seconds and 20 nanoseconds become 5,000,000,020. A file that can't be
// examined gives the default state.
ShrLibState shr_lib_state(const char16_t* path) {
    constexpr int64_t NANOSECONDS = 1'000'000'000;
    struct stat status;
    if (stat(readable_path(path).c_str(), &status) != 0)
        return {};
    return {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size),
            status.st_mtim.tv_sec * NANOSECONDS + status.st_mtim.tv_nsec};
}

void shr_lib_hold(const char16_t* path) {
    // Found out once, at the first call: only a program that has a library in its own file holds
    // others. Elsewhere holding does nothing, and the matching release finds no record.
    static const bool is_application = [] {
        std::shared_ptr<ShrLibFile> own;
        return programs_file.open(OS_RUNNING_PROGRAM, own) == 0;
    }();
    if (is_application)
        held_files.hold(path);
}

void shr_lib_release(const char16_t* path) {
    held_files.release(path);
}

ShrLibForm shr_lib_form(const char16_t* path) {
    std::shared_ptr<ShrLibFile> file;
    if (open_file(path, false, file) != 0)
        return ShrLibForm::None;
    return file->stands_alone() ? ShrLibForm::Unicode : ShrLibForm::InProgram;
}

int32_t shr_lib_append(const char16_t* path, const char16_t* comment) {
    return ShrLibFile::append(native_path(path), text_or_none(comment));
}

// Gives null for every failure, without the reason. The caller owns the result and hands it to
// shr_lib_close.
ShrLibrary* shr_lib_open(const char16_t* path, ShrLibMode mode) {
    std::shared_ptr<ShrLibFile> file;
    if (open_file(path, mode != ShrLibMode::Read, file) != 0) {
        return nullptr;
    }
    ShrLibrary* library = new ShrLibrary;
    library->file = std::move(file);
    return library;
}

void shr_lib_close(ShrLibrary* library) {
    // Null is allowed. An entry that is still being written is dropped, since its bytes are only
    // in memory.
    delete library;
}

std::u16string shr_lib_comment(ShrLibrary* library) {
    std::shared_ptr<const ShrLibDirectory> directory;
    return library->file->read_directory(directory) == 0 ? directory->comment : std::u16string();
}

int32_t shr_lib_entry_info(ShrLibrary* library, const char16_t* name, ShrLibEntry* out) {
    // The entry being read answers for itself, so its size fits the bytes in hand even if the
    // library has changed meanwhile.
    if (library->state == ShrLibrary::State::Reading && shr_names_equal(library->entry.name, name)) {
        *out = library->entry;
        return 0;
    }
    std::shared_ptr<const ShrLibDirectory> directory;
    if (const int32_t error = library->file->read_directory(directory)) {
        return error;
    }
    const ShrLibStoredEntry* entry = directory->find(name);
    if (!entry) {
        return SHR_LIB_NO_ENTRY;
    }
    *out = *entry;
    return 0;
}

int32_t shr_lib_open_entry(ShrLibrary* library, const char16_t* name, ShrLibMode mode,
                           const char16_t* comment) {
    if (library->state != ShrLibrary::State::Idle) {
        return SHR_LIB_FAILED;
    }
    if (mode == ShrLibMode::Read) {
        const bool is_lasting = library->file->is_lasting();
        // A lasting file stays open, so its bytes can be used where they lie; from any other the
        // entry is copied and belongs to this library. After an error the state is still Idle.
        const int32_t error = is_lasting ? library->file->view_entry(name, library->entry, library->bytes)
                                         : library->file->read_entry(name, library->entry, library->own_copy);
        if (error) {
            return error;
        }
        if (!is_lasting) {
            library->bytes = library->own_copy.get();
        }
        library->position = 0;
        library->state = ShrLibrary::State::Reading;
        return 0;
    }
    if (!library->file->writable() || *name == 0) {
        return SHR_LIB_FAILED;
    }
    // Nothing reaches the file yet, so an entry can be abandoned without a trace. The time is
    // filled in at closing.
    library->entry = {name, 0, 0, text_or_none(comment)};
    library->write_failed = false;
    library->state = ShrLibrary::State::Writing;
    return 0;
}

uint64_t shr_lib_read(ShrLibrary* library, void* buffer, uint64_t bytes) {
    if (library->state != ShrLibrary::State::Reading) {
        return 0;
    }
    // Limits the request to what is left: with 10 bytes and position 8, asking for 5 gives 2, and
    // the next call gives 0.
    const uint64_t given = std::min(bytes, library->entry.size - library->position);
    std::copy_n(library->bytes + library->position, given, static_cast<char*>(buffer));
    library->position += given;
    return given;
}

std::span<const uint8_t> shr_lib_entry_bytes(const ShrLibrary* library) {
    // Empty unless an entry is being read. Bytes from a copy are gone once the entry is closed;
    // shr_lib_entry_stays tells whether they outlast it.
    return {reinterpret_cast<const uint8_t*>(library->bytes), library->bytes ? library->entry.size : 0};
}

bool shr_lib_entry_stays(const ShrLibrary* library) {
    return library->file->is_lasting();
}

uint64_t shr_lib_write(ShrLibrary* library, const void* buffer, uint64_t bytes) {
    if (library->state != ShrLibrary::State::Writing) {
        return 0;
    }
    try {
        library->written.append(static_cast<const char*>(buffer), bytes);
    } catch (const std::exception&) { // no memory
        // Later writes may succeed again, but closing then still fails, because this piece would
        // be missing.
        library->write_failed = true;
        return 0;
    }
    return bytes;
}

int32_t shr_lib_close_entry(ShrLibrary* library) {
    // Closing without an open entry is an error; closing one that was read has nothing to store
    // and gives 0.
    int32_t result = library->state == ShrLibrary::State::Idle || library->write_failed ? SHR_LIB_FAILED : 0;
    if (library->state == ShrLibrary::State::Writing && result == 0) {
        library->entry.time = std::time(nullptr);
        result = library->file->write_entry(library->entry, library->written);
    }
    // Runs after failures too, so the library is Idle again and can open another entry.
    shr_lib_abandon_entry(library);
    return result;
}

// Also frees the copy of an entry that was read, so pointers into it end here.
void shr_lib_abandon_entry(ShrLibrary* library) {
    library->state = ShrLibrary::State::Idle;
    library->bytes = nullptr;
    library->own_copy = nullptr;
    library->written.clear();
    library->write_failed = false;
}

int32_t shr_lib_delete_entry(ShrLibrary* library, const char16_t* name) {
    return library->file->writable() ? library->file->delete_entry(name) : SHR_LIB_FAILED;
}

int32_t shr_lib_enumerate(ShrLibrary* library, const char16_t* pattern, ShrLibVisit visit, void* data) {
    // The shared pointer keeps this directory alive during the visits, whatever the visitor does
    // with the library.
    std::shared_ptr<const ShrLibDirectory> directory;
    if (const int32_t error = library->file->read_directory(directory)) {
        return error;
    }
    for (const ShrLibStoredEntry& entry : directory->entries) {
        // A visitor that returns false ends the enumeration early, which still counts as success.
        if (shr_pattern_found(pattern, entry.name.c_str()) && !visit(entry, data)) {
            break;
        }
    }
    return 0;
}

int32_t shr_lib_find_names(ShrLibrary* library, std::u16string_view beginning,
                           std::vector<std::u16string>* out) {
    return library->file->find_names(beginning, *out);
}

int32_t shr_lib_copy_entry(const char16_t* name, const char16_t* from, const char16_t* to) {
    return transfer_entry(name, from, to, false);
}

int32_t shr_lib_move_entry(const char16_t* name, const char16_t* from, const char16_t* to) {
    return transfer_entry(name, from, to, true);
}
