/*
 * Ties a tree of elements to an open compound file on disk. Opening turns the mode into access,
 * sharing and creation, and then reads the stored tree, writes the given one to an empty file, or
 * takes the file's old bytes in as a stream. Later reads and saves share the open handle, which a
 * save exchanges when it replaces the file, and a flag that tells whether the stored content
 * counts yet. Opening has to succeed before either is used.
 */
#include "com/files/com_document.h"

#include "com/com_storage.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

#include <filesystem>

static int32_t result_of(OsError error) {
    switch (error) {
    case OsError::None: return S_OK;
    case OsError::NoFile: return STG_E_FILENOTFOUND;
    case OsError::NoPath: return STG_E_PATHNOTFOUND;
    case OsError::TooManyOpen: return STG_E_TOOMANYOPENFILES;
    case OsError::Denied: return STG_E_ACCESSDENIED;
    case OsError::Sharing: return STG_E_SHAREVIOLATION;
    case OsError::Exists: return STG_E_FILEALREADYEXISTS;
    case OsError::NameTooLong: return STG_E_INVALIDNAME;
    case OsError::DiskFull: return STG_E_MEDIUMFULL;
    default: return STG_E_WRITEFAULT;
    }
}

// The two values in the mask cover the whole sharing field: 0x30 | 0x40 is 0x70. A mode without
// sharing bits denies nothing.
static OsAccess denied_by(uint32_t mode) {
    switch (mode & (STGM_SHARE_DENY_READ | STGM_SHARE_DENY_NONE)) {
    case STGM_SHARE_EXCLUSIVE: return OS_READ_WRITE;
    case STGM_SHARE_DENY_WRITE: return OS_WRITE;
    case STGM_SHARE_DENY_READ: return OS_READ;
    default: return OS_NO_ACCESS;
    }
}

ComDocument::~ComDocument() {
    file_.reset();
    if (is_temporary_)
        std::ignore = os_delete_file(path_);
}

int32_t ComDocument::open(const char16_t* path, uint32_t mode, ComElement* root) {
    const bool writes = mode & (STGM_WRITE | STGM_READWRITE);
    const OsCreation creation = mode & STGM_FAILIFTHERE               ? OsCreation::OnlyIfMissing
                                : mode & (STGM_CREATE | STGM_CONVERT) ? OsCreation::IfMissing
                                                                      : OsCreation::Never;
    path_ = os_full_path(shr_to_utf8(path));
    denied_ = denied_by(mode);
    if (!*path || os_is_stream(path_))
        return STG_E_INVALIDNAME;
    if (creation != OsCreation::Never && !writes)
        return STG_E_ACCESSDENIED;

    // Another's save may put a new file in its place while this one is being opened.
    file_ = std::make_unique<OsFile>();
    do {
        if (const OsError error = file_->open(path_, writes ? OS_READ_WRITE : OS_READ, denied_, creation);
            error != OsError::None)
            return result_of(error);
    } while (!file_->is_at(path_));

    // STGM_CREATE alone, on a file that has content, takes no branch below: the old bytes stay on
    // disk until the first successful write(), and read() gives an empty tree until then.
    int32_t result = S_OK;
    if (creation == OsCreation::Never) {
        // This is set before the call because read() would otherwise give an empty tree without
        // looking at the file.
        is_written_ = true;
        result = read(root);
    } else if (!file_->size()) {
        result = write(*root);
        is_temporary_ = result < 0; // An empty file would be taken for one of another kind.
    } else if (mode & STGM_CONVERT) {
        auto& contents = root->members[u"Contents"] =
            std::make_shared<ComElement>(ComElement{.is_stream = true});
        result = file_->read(contents->bytes) ? S_OK : STG_E_READFAULT;
    }
    // Only a successful open honours STGM_DELETEONRELEASE, so a file that couldn't be read is not
    // deleted for it.
    is_temporary_ |= result >= 0 && mode & STGM_DELETEONRELEASE;
    return result;
}

bool ComDocument::is_at(const std::u16string& path) const {
    std::error_code error;
    return std::filesystem::equivalent(path_, os_full_path(shr_to_utf8(path)), error);
}

int32_t ComDocument::read(ComElement* root) {
    std::string bytes;
    if (!is_written_) {
        *root = {};
        return S_OK;
    }
    if (file_->seek(0, OsOrigin::Beginning) != 0 || !file_->read_whole(bytes))
        return STG_E_READFAULT;
    return com_compound_read(bytes, root);
}

int32_t ComDocument::write(const ComElement& root) {
    std::string bytes;
    auto next = std::make_unique<OsFile>();
    if (const int32_t result = com_compound_write(root, &bytes); result < 0)
        return result;
    OsError error = os_replace_file(path_, bytes, next.get(), denied_);
    // The old handle still belongs to the file that was replaced, so next takes over. When
    // replacing is denied, the bytes go over the open file, provided that it still lies at the
    // path.
    if (error == OsError::None)
        file_ = std::move(next);
    else if (error == OsError::Denied && file_->is_at(path_))
        error = os_write_over(*file_, bytes);
    is_written_ |= error == OsError::None;
    return result_of(error);
}

// S_FALSE is a success code, so a caller has to compare with S_OK. A file shorter than the mark
// gives S_FALSE too.
int32_t com_is_storage(const char16_t* path) {
    const std::string file = os_native_path(shr_to_utf8(path));
    if (std::error_code error; !std::filesystem::exists(file, error))
        return STG_E_FILENOTFOUND;
    return os_file_head(file, COM_COMPOUND_MARK.size()) == COM_COMPOUND_MARK ? S_OK : S_FALSE;
}
