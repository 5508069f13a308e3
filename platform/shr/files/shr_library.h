// Library files: containers of named entries. The file's layout is told in docs/library-format.md.
//
// Entry names compare without ASCII case, and so does a path whose exact spelling names no file. A path that
// isn't a full one names a file of the application (os/os_application.h). A library may stand alone or at the
// end of a program file. An entry is read and written whole: what is written replaces the old entry when it
// is closed, all at once, so neither a failure nor a power cut leaves half an entry. Several handles may be
// open on one file, in one process or in many; each sees what was complete when it opened an entry. Handles
// belong to no session, and one thread at a time uses each.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct ShrLibrary;

// Results of the calls below: 0 or one of these, always negative.
constexpr int32_t SHR_LIB_FAILED = -1;
constexpr int32_t SHR_LIB_DAMAGED = -2;
constexpr int32_t SHR_LIB_EXISTS = -3;
constexpr int32_t SHR_LIB_NO_LIBRARY = -11;
constexpr int32_t SHR_LIB_NO_ENTRY = -12;

enum class ShrLibMode : uint32_t { Read = 1, ReadWrite = 2, Update = 3 };

struct ShrLibEntry {
    std::u16string name;
    uint64_t size; // bytes
    int64_t time;  // seconds since 1970, of the last write
    std::u16string comment;
};

// The two parts of a path; the first one is empty, or ends with its separator.
constexpr std::u16string_view shr_folder_of(std::u16string_view path) {
    return path.substr(0, path.find_last_of(u"/\\") + 1);
}
constexpr std::u16string_view shr_file_name_of(std::u16string_view path) {
    return path.substr(shr_folder_of(path).size());
}

[[nodiscard]] int32_t shr_lib_create(const char16_t* path,
                                     const char16_t* comment); // the comment may be null
// Files that are no libraries stay.
[[nodiscard]] int32_t shr_lib_delete_file(const char16_t* path);
bool shr_lib_exists(const char16_t* path); // and can be read

// Tells whether a library is still what it was: another state means that it was written or replaced. All of
// it is 0 for a file that isn't there. The running program's own library never changes.
struct ShrLibState {
    uint64_t device, file, size;
    int64_t time;

    bool operator==(const ShrLibState&) const = default;
};
ShrLibState shr_lib_state(const char16_t* path);

// The libraries on the list of a running application stay what they were when they came there, also when
// other files take their places: else one run would mix the classes of two versions. That holds for the name
// as it is given here, until as many releases, or until the application itself writes to the library.
// Programs that are no applications, such as builders, always read what is there.
void shr_lib_hold(const char16_t* path);
void shr_lib_release(const char16_t* path);

// No library of ours has the ANSI form.
enum class ShrLibForm : int16_t { None, Ansi, Unicode, InProgram };
ShrLibForm shr_lib_form(const char16_t* path);
// Puts an empty library at the end of an existing file that has none.
[[nodiscard]] int32_t shr_lib_append(const char16_t* path, const char16_t* comment);

ShrLibrary* shr_lib_open(const char16_t* path, ShrLibMode mode); // null on failure
void shr_lib_close(ShrLibrary* library);                         // gives up an entry being written
std::u16string shr_lib_comment(ShrLibrary* library);

// Of an entry that is open for reading it tells what is being read. Asked before that, the answer may be out
// of date when the entry opens: another process can have saved it in between.
[[nodiscard]] int32_t shr_lib_entry_info(ShrLibrary* library, const char16_t* name, ShrLibEntry* out);

// One entry is open at a time. Mode Read takes it into memory, so that nobody waits for a slow reader; the
// other two write a new one, with the comment or none.
[[nodiscard]] int32_t shr_lib_open_entry(ShrLibrary* library, const char16_t* name, ShrLibMode mode,
                                         const char16_t* comment);
uint64_t shr_lib_read(ShrLibrary* library, void* buffer, uint64_t bytes);        // the number of bytes read
uint64_t shr_lib_write(ShrLibrary* library, const void* buffer, uint64_t bytes); // fewer than asked: failure
// The whole of the entry being read, where it lies until the entry is closed.
std::span<const uint8_t> shr_lib_entry_bytes(const ShrLibrary* library);
// Whether it lies there as long as the process lives. That is so in the engine's library and in the running
// program's own, which nobody writes to.
bool shr_lib_entry_stays(const ShrLibrary* library);
// For an entry being written this is the moment at which it takes effect; a failed write fails here at last.
[[nodiscard]] int32_t shr_lib_close_entry(ShrLibrary* library);
void shr_lib_abandon_entry(ShrLibrary* library); // forgets what was written

[[nodiscard]] int32_t shr_lib_delete_entry(ShrLibrary* library, const char16_t* name);

// Calls `visit` for each entry whose name holds the pattern (shr_pattern_found), in name order, until it
// returns false.
using ShrLibVisit = bool (*)(const ShrLibEntry& entry, void* data);
[[nodiscard]] int32_t shr_lib_enumerate(ShrLibrary* library, const char16_t* pattern, ShrLibVisit visit,
                                        void* data);

// The names that begin so, whatever the case of their ASCII letters, in order.
[[nodiscard]] int32_t shr_lib_find_names(ShrLibrary* library, std::u16string_view beginning,
                                         std::vector<std::u16string>* out);

// One entry with its time and comment, between two closed libraries, replacing one of that name.
[[nodiscard]] int32_t shr_lib_copy_entry(const char16_t* name, const char16_t* from, const char16_t* to);
[[nodiscard]] int32_t shr_lib_move_entry(const char16_t* name, const char16_t* from, const char16_t* to);
