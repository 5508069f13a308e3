// Storages and streams on the compound files of the component layer.
#pragma once

#include "ole/storages/kxroistg.h"

class KXOLESTORAGE final : public KXROISTORAGE {
public:
    int32_t Open(const KXROI_STORAGE_OPEN& request) override;
    int32_t CreateTemporary() override;
    int32_t Save() override;
    int32_t SaveAs(const KXROI_STORAGE_SAVE_AS& request) override;
    IStorage* GetStorage() override { return storage_.get(); }
    int32_t MemberExists(const char16_t* name, bool* exists) override;
    int32_t MemberDelete(const char16_t* name) override;
    int32_t MemberRename(const char16_t* name, const char16_t* new_name) override;
    int32_t MemberListBox(const KXROI_MEMBER_LIST& request) override;

private:
    void ReleaseStorage() override;
    int32_t FollowParent() override;

    void become(Counted<IStorage> storage, uint32_t mode, KXROISTORAGE* parent, const std::u16string& name);
    bool is_named_by(const KXROI_STORAGE_SAVE_AS& request) const;
    int32_t move_members();
    int32_t fill(const Counted<IStorage>& target);

    Counted<IStorage> storage_;
    uint32_t mode_ = 0;
};

class KXOLESTREAM final : public KXROISTREAM {
public:
    ~KXOLESTREAM() override { Detach(); }

    int32_t Open(const KXROI_STREAM_OPEN& request) override;
    int32_t Close() override;
    int32_t Read(KXROI_TRANSFER* transfer) override;
    int32_t Write(KXROI_TRANSFER* transfer) override;
    int32_t Seek(int32_t offset, KXROI_ORIGIN origin) override;
    int32_t Length(uint32_t* length) override;

private:
    Counted<IStream> stream_;
};
