// Compound files: storages, which hold streams of bytes and other storages.
//
// A file is read whole when it is opened. It is written whole, beside the old one and then in its place, when
// its root is committed, or is released with changes that aren't transacted. Revert of a root forgets what
// hasn't been written.
//
// A name has 1 to 31 units, and none of / \ : !; names are compared without case. An element can be open only
// once. What is open in a storage answers STG_E_REVERTED once that is released or reverted.
#pragma once

#include "com/com_base.h"

// clang-format off
constexpr uint32_t
    STGM_READ = 0, STGM_WRITE = 1, STGM_READWRITE = 2,
    STGM_SHARE_EXCLUSIVE = 0x10, STGM_SHARE_DENY_WRITE = 0x20, STGM_SHARE_DENY_READ = 0x30,
    STGM_SHARE_DENY_NONE = 0x40,
    STGM_CREATE = 0x1000,        // It replaces what is there.
    STGM_TRANSACTED = 0x10000,   // Changes count from Commit on.
    STGM_CONVERT = 0x20000,      // It creates too, and the old content becomes the stream "Contents".
    STGM_DELETEONRELEASE = 0x4000000,
    STGM_FAILIFTHERE = 0x8000000; // It creates a file that isn't there yet.
// clang-format on
constexpr uint32_t COM_NEW_STORAGE = STGM_CREATE | STGM_SHARE_EXCLUSIVE | STGM_READWRITE;

enum ComElementKind : uint32_t { STGTY_STORAGE = 1, STGTY_STREAM };
enum ComSeekOrigin : uint32_t { STREAM_SEEK_SET, STREAM_SEEK_CUR, STREAM_SEEK_END };

struct ComStat {
    ComOwnedName name; // of a root, its path
    ComElementKind kind = STGTY_STORAGE;
    uint64_t size = 0;
    uint32_t mode = 0;
    KX_GUID class_id = {};
};

// The counts and the position may be null.
class IStream : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0xC);
    virtual int32_t Read(void* bytes, uint32_t most, uint32_t* count) = 0;
    virtual int32_t Write(const void* bytes, uint32_t size, uint32_t* count) = 0;
    virtual int32_t Seek(int64_t offset, ComSeekOrigin origin, uint64_t* position) = 0;
    virtual int32_t SetSize(uint64_t size) = 0;
    virtual int32_t Stat(ComStat* out) = 0;
};

// It has the elements as they were when it was made.
class IEnumSTATSTG : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0xD);
    virtual int32_t Next(uint32_t wanted, ComStat* out, uint32_t* fetched) = 0; // S_FALSE for fewer
};

class IStorage : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0xB);
    virtual int32_t CreateStream(const char16_t* name, uint32_t mode, IStream** out) = 0;
    virtual int32_t OpenStream(const char16_t* name, uint32_t mode, IStream** out) = 0;
    virtual int32_t CreateStorage(const char16_t* name, uint32_t mode, IStorage** out) = 0;
    virtual int32_t OpenStorage(const char16_t* name, uint32_t mode, IStorage** out) = 0;
    // Storages of the same name are merged, all else is replaced. The class id is copied too.
    virtual int32_t CopyTo(IStorage* target) = 0;
    virtual int32_t Commit() = 0;
    virtual int32_t Revert() = 0;
    virtual int32_t EnumElements(IEnumSTATSTG** out) = 0;
    virtual int32_t DestroyElement(const char16_t* name) = 0;
    virtual int32_t RenameElement(const char16_t* name, const char16_t* new_name) = 0;
    virtual int32_t SetClass(const KX_GUID& class_id) = 0;
    virtual int32_t Stat(ComStat* out) = 0;
};

// Without a path it is a new storage in memory. A damaged file gives STG_E_DOCFILECORRUPT, and a file of
// another kind STG_E_FILEALREADYEXISTS.
[[nodiscard]] int32_t com_storage_open(const char16_t* path, uint32_t mode, Counted<IStorage>* out);
// S_OK when it is one, S_FALSE for another kind of file, else STG_E_FILENOTFOUND.
[[nodiscard]] int32_t com_is_storage(const char16_t* path);
// Whether the storage is the root of the file to which the path leads now. The working folder may have
// changed since it was opened.
bool com_is_of_file(IStorage* storage, const std::u16string& path);

// A storage in memory from the bytes of a compound file, and those bytes for any storage.
[[nodiscard]] int32_t com_storage_from_bytes(std::string_view bytes, Counted<IStorage>* out);
[[nodiscard]] int32_t com_storage_to_bytes(IStorage* storage, std::string* out);

// That of a stream is the 16 bytes at its position.
[[nodiscard]] int32_t com_read_class(IStorage* storage, KX_GUID* out);
[[nodiscard]] int32_t com_read_class(IStream* stream, KX_GUID* out);
[[nodiscard]] int32_t com_write_class(IStream* stream, const KX_GUID& class_id);
