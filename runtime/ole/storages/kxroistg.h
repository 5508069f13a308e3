// The storages and streams behind OLEStorage and OLEStream, in which OLE controls keep their objects too.
//
// A storage is counted by its script object and by each sub-storage, stream and control in it; the last of
// them closes and deletes it. A stream belongs to its script object alone. Operations answer 0 or a code, the
// KXROI_ functions a packed result.
#pragma once

#include "com/com_storage.h"
#include "ole/kxroi.h"

class KXROISTORAGE;
class KXROISTREAM;

// --- Requests ----------------------------------------------------------------------------------------------

constexpr size_t KXROI_LONGEST_NAME = 256;

// In each of the three, 77 means the same as 0.
enum class KXROI_ACCESS : uint32_t { ReadWrite, ReadOnly, WriteOnly, Default = 77 };
enum class KXROI_SHARING : uint32_t { Exclusive, DenyNone, DenyRead, DenyWrite, Default = 77 };
enum class KXROI_ORIGIN : uint32_t { Start, Current, End, Default = 77 };

struct KXROI_STORAGE_OPEN {
    enum Kind : uint32_t { ByName = 0, Temporary = 2 };
    std::u16string name;
    KXROI_ACCESS access = {};
    KXROI_SHARING sharing = {};
    KXROISTORAGE* parent = nullptr; // Without one the name is that of a file.
    Kind kind = ByName;
    bool create = false; // What isn't there is created anyway, unless it is only to be read.
    bool transacted = false;
    bool convert = false;
};
struct KXROI_STORAGE_SAVE_AS {
    std::u16string name;
    KXROISTORAGE* parent = nullptr;
};
struct KXROI_MEMBER_LIST {
    enum Filter : uint32_t { Streams, Storages, All }; // Any other counts as the first.
    WsWindow list;
    bool is_combo_box;
    Filter filter;
};
struct KXROI_STREAM_OPEN {
    KXROISTORAGE* storage;
    std::u16string name;
    KXROI_ACCESS access = {};
    KXROI_SHARING sharing = {};
    bool create = false;
};
struct KXROI_TRANSFER {
    uint32_t size;
    void* bytes;
    uint32_t done = 0;
};

// --- The objects -------------------------------------------------------------------------------------------

// What a storage asks of a control that keeps its object there.
class KXROISTORAGECLIENT {
public:
    virtual int32_t CloseObject() = 0;
    virtual int32_t SaveObject(bool same_storage) = 0;
    virtual void MoveToStorage(IStorage* storage) = 0;
    virtual void LeaveMember(const char16_t* /*name*/) {} // The member is about to be deleted.

protected:
    ~KXROISTORAGECLIENT() = default;
};

class KXROISTORAGE : public HVCPPMEM {
public:
    virtual int32_t Open(const KXROI_STORAGE_OPEN& request) = 0;
    virtual int32_t CreateTemporary() = 0;
    // Both close the streams that are open in it. After SaveAs it is the new one, with its sub-storages.
    virtual int32_t Save() = 0;
    virtual int32_t SaveAs(const KXROI_STORAGE_SAVE_AS& request) = 0;
    virtual IStorage* GetStorage() = 0; // It is null while this is closed.
    virtual int32_t MemberExists(const char16_t* name, bool* exists) = 0;
    virtual int32_t MemberDelete(const char16_t* name) = 0;
    virtual int32_t MemberRename(const char16_t* name, const char16_t* new_name) = 0;
    virtual int32_t MemberListBox(const KXROI_MEMBER_LIST& request) = 0;

    // Closes its controls, streams and sub-storages, and then itself.
    int32_t Clear();
    int32_t SaveAndClear();

    // They give the count afterwards.
    int32_t AddRef() { return ++references_; }
    int32_t Release();

    // Each that is added counts, so removing one can delete the storage.
    void AddChildStorage(KXROISTORAGE* child) { link(children_, child); }
    void RemoveChildStorage(KXROISTORAGE* child) { unlink(children_, child); }
    void AddStream(KXROISTREAM* stream) { link(streams_, stream); }
    void RemoveStream(KXROISTREAM* stream) { unlink(streams_, stream); }
    void AddControl(KXROISTORAGECLIENT* control) { link(controls_, control); }
    void RemoveControl(KXROISTORAGECLIENT* control) { unlink(controls_, control); }

    const std::u16string& GetName() const { return name_; } // It is empty while this is closed.
    bool has_changed = false;                               // Controls set it; saving and closing reset it.

protected:
    virtual void ReleaseStorage() = 0;
    virtual int32_t FollowParent() = 0; // The parent has become a copy of itself.
    void abandon() override { Clear(); }

    bool contains(const KXROISTORAGE* other) const; // at any depth, or as itself
    void set_parent(KXROISTORAGE* parent);
    void close_streams();
    // They go through all, and give the first failure.
    int32_t save_controls(bool same_storage);
    int32_t save_children();
    void move_controls(IStorage* storage);
    void have_controls_leave(const char16_t* member);
    void clear_child(const char16_t* name);
    int32_t move_children();

    KXROISTORAGE* parent_ = nullptr;
    std::u16string name_;

private:
    template <class Member>
    void link(std::vector<Member*>& list, Member* member) {
        list.insert(list.begin(), member);
        AddRef();
    }
    template <class Member>
    void unlink(std::vector<Member*>& list, Member* member) {
        if (std::erase(list, member))
            Release();
    }

    int32_t references_ = 1;
    std::vector<KXROISTORAGE*> children_;
    std::vector<KXROISTREAM*> streams_;
    std::vector<KXROISTORAGECLIENT*> controls_;
};

class KXROISTREAM : public HVCPPMEM {
public:
    ~KXROISTREAM() override = default;

    virtual int32_t Open(const KXROI_STREAM_OPEN& request) = 0;
    // All that follows needs an open stream.
    virtual int32_t Close() = 0;
    virtual int32_t Read(KXROI_TRANSFER* transfer) = 0;
    virtual int32_t Write(KXROI_TRANSFER* transfer) = 0;
    virtual int32_t Seek(int32_t offset, KXROI_ORIGIN origin) = 0;
    virtual int32_t Length(uint32_t* length) = 0;

    bool IsOpen() const { return storage_; }
    void Detach();                                          // It closes the stream if it is open.
    const std::u16string& GetName() const { return name_; } // the one that was opened last

protected:
    void abandon() override { Detach(); }

    KXROISTORAGE* storage_ = nullptr;
    std::u16string name_;
};

// Those of an OLEStorage and an OLEStream; null for a null instance.
KXROISTORAGE* FN_OleStorageOfInstance(COB_THIS* ctx, OB_OBJECT* instance);
KXROISTREAM* FN_OleStreamOfInstance(COB_THIS* ctx, OB_OBJECT* instance);

// --- For scripts and modules -------------------------------------------------------------------------------

KX_API int32_t KXROI_StorageCreate(KXROISTORAGE** out);
KX_API int32_t KXROI_StorageOpen(KXROISTORAGE* storage, const KXROI_STORAGE_OPEN& request);
KX_API int32_t KXROI_StorageSave(KXROISTORAGE* storage);
KX_API int32_t KXROI_StorageSaveAs(KXROISTORAGE* storage, const KXROI_STORAGE_SAVE_AS& request);
KX_API int32_t KXROI_StorageClose(KXROISTORAGE* storage); // It stays open when it can't be saved.
KX_API int32_t KXROI_StorageClear(KXROISTORAGE* storage);
KX_API int32_t KXROI_StorageDestroy(KXROISTORAGE* storage); // The code is the count that remains.
KX_API int32_t KXROI_StorageMemberExists(KXROISTORAGE* storage, const char16_t* name, bool* exists);
KX_API int32_t KXROI_StorageMemberDelete(KXROISTORAGE* storage, const char16_t* name);
KX_API int32_t KXROI_StorageMemberRename(KXROISTORAGE* storage, const char16_t* name,
                                         const char16_t* new_name);

KX_API int32_t KXROI_StreamCreate(KXROISTREAM** out);
KX_API int32_t KXROI_StreamOpen(KXROISTREAM* stream, const KXROI_STREAM_OPEN& request);
KX_API int32_t KXROI_StreamClose(KXROISTREAM* stream);
KX_API int32_t KXROI_StreamRead(KXROISTREAM* stream, KXROI_TRANSFER* transfer);
KX_API int32_t KXROI_StreamWrite(KXROISTREAM* stream, KXROI_TRANSFER* transfer);
KX_API int32_t KXROI_StreamSeek(KXROISTREAM* stream, int32_t offset, KXROI_ORIGIN origin);
KX_API int32_t KXROI_StreamLength(KXROISTREAM* stream, uint32_t* length);
KX_API int32_t KXROI_StreamDestroy(KXROISTREAM* stream);
