// Files and folders by name. The working folder is the process's, and so that of all sessions.
#include "engine/calls/fncall.h"
#include "os/os_application.h"
#include "shr/files/shr_file.h"
#include "shr/text/shr_text.h"

#include <filesystem>

namespace fs = std::filesystem;

namespace {

bool exists(FnText name) {
    return bool(shr_open_file(name, SHR_OPEN_EXISTS));
}

int16_t transfer(FnText source, const auto& operation) {
    return !exists(source) ? -1 : operation(shr_native_path(source)) == OsError::None ? 1 : -2;
}

// A target that is the source but for case gives it that spelling.
std::string move_target(const std::string& source, FnText target) {
    const fs::path path = shr_native_path(target);
    const std::string spelled = shr_to_utf8(target.substr(target.find_last_of(u"/\\:") + 1));
    return path == source ? path.parent_path() / spelled : path;
}

template <class Length>
Length length_of(FnText name) {
    // To open a pipe waits for the program at its other end, and it has no length.
    if (std::error_code error; fs::is_fifo(shr_native_path(name), error))
        return -1;
    const int64_t size = shr_open_file(name, SHR_OPEN_READ).file.size();
    return std::in_range<Length>(size) ? static_cast<Length>(size) : -1;
}

uint32_t change_folder(COB_THIS* ctx, const char16_t* display_name,
                       bool (*change)(const fs::path&, std::error_code&)) {
    return fn_call_outside(ctx, display_name, [&](FnText name) -> int16_t {
        std::error_code error;
        return change(shr_native_path(name), error) ? 1 : -1;
    });
}

} // namespace

// --- Files -------------------------------------------------------------------------------------------------

uint32_t fnFileExists(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileExists", exists);
}

uint32_t fnFileDelete(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileDelete",
                           [](FnText name) { return bool(shr_open_file(name, SHR_OPEN_DELETE)); });
}

uint32_t fnFileCopy(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileCopy", [](FnText source, FnText target, std::optional<bool> replace) {
        return transfer(source, [&](const std::string& from) {
            return os_copy_file(from, shr_native_path(target), replace.value_or(false));
        });
    });
}

uint32_t fnFileMove(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileMove", [](FnText source, FnText target) {
        return transfer(
            source, [&](const std::string& from) { return os_move_file(from, move_target(from, target)); });
    });
}

uint32_t fnFileLength(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileLength", length_of<int32_t>);
}

uint32_t fnFileLength64(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"FileLength", length_of<int64_t>);
}

// --- Folders -----------------------------------------------------------------------------------------------

// Empty when it can't be told.
uint32_t fnGetCurrentDirectory(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetCurrentDirectory", [] {
        std::error_code error;
        return shr_from_utf8(fs::current_path(error).native());
    });
}

uint32_t fnDirectoryExists(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"DirectoryExists", [](FnText name) {
        std::error_code error;
        return fs::is_directory(shr_native_path(name), error);
    });
}

uint32_t fnChangeDirectory(COB_THIS* ctx, uint32_t) {
    return change_folder(ctx, u"ChangeDirectory", [](const fs::path& path, std::error_code&) {
        return os_change_working_folder(path);
    });
}

uint32_t fnCreateDirectory(COB_THIS* ctx, uint32_t) {
    return change_folder(ctx, u"CreateDirectory", [](const fs::path& path, std::error_code& error) {
        return fs::create_directory(path, error);
    });
}

uint32_t fnRemoveDirectory(COB_THIS* ctx, uint32_t) {
    return change_folder(ctx, u"RemoveDirectory", [](const fs::path& path, std::error_code& error) {
        return fs::is_directory(path, error) && fs::remove(path, error);
    });
}
