/*
 * Turns a name and a word of style bits into a full path and, unless only the path is wanted, an
 * opened or deleted file. The low four bits give the access, the next four what is denied to
 * others, and the higher ones the action.
 */
#include "shr/files/shr_file.h"

#include "os/os_path.h"
#include "shr/text/shr_text.h"

static OsAccess access_of(uint32_t style) {
    const uint32_t bits = style & 0xF;
    if (bits == SHR_OPEN_WRITE)
        return OS_WRITE;
    // Creating with the read style still gives write access, and so does any unknown value of the
    // bits.
    return bits == SHR_OPEN_READ && !(style & SHR_OPEN_CREATE) ? OS_READ : OS_READ_WRITE;
}

static OsAccess denied_by(uint32_t style) {
    switch (style & 0xF0) {
    case SHR_DENY_ALL: return OS_READ_WRITE;
    case SHR_DENY_WRITE: return OS_WRITE;
    case SHR_DENY_READ: return OS_READ;
    default: return OS_NO_ACCESS;
    }
}

ShrOpened shr_open_file(std::u16string_view name, uint32_t style) {
    // Measured in UTF-16 units, not in the bytes of the native path.
    constexpr size_t LONGEST_PATH = 259;
    const bool searches = !(style & (SHR_OPEN_RESOLVE | SHR_OPEN_DELETE | SHR_OPEN_CREATE));
    const OsCreation creation = style & SHR_OPEN_CREATE ? OsCreation::Anew : OsCreation::Never;
    ShrOpened opened;
    opened.path = (searches ? os_search_path : os_full_path)(shr_to_utf8(name));
    if (opened.path.empty())
        opened.error = searches ? OsError::NoFile : OsError::NoPath;
    else if (shr_from_utf8(opened.path).size() > LONGEST_PATH)
        opened.error = OsError::NameTooLong;
    else if (style & (SHR_OPEN_RESOLVE | SHR_OPEN_EXISTS))
        return opened;
    else if (style & SHR_OPEN_DELETE)
        opened.error = os_delete_file(opened.path);
    else
        opened.error = opened.file.open(opened.path, access_of(style), denied_by(style), creation);
    return opened;
}

std::string shr_native_path(std::u16string_view name) {
    return os_native_path(shr_to_utf8(name));
}
