#include "ole/storages/kxroistg.h"

#include "ole/storages/kxolestorage.h"
#include "shr/text/shr_text.h"

#include <algorithm>

// --- Bookkeeping -------------------------------------------------------------------------------------------

// What is done to one member may take others out of the list.
template <class Member>
static int32_t for_each(const std::vector<Member*>& list, const auto& operation) {
    int32_t first_failure = 0;
    for (Member* member : std::vector(list)) {
        const int32_t code = std::ranges::count(list, member) ? operation(*member) : 0;
        first_failure = first_failure ? first_failure : std::min(code, 0);
    }
    return first_failure;
}

int32_t KXROISTORAGE::Release() {
    if (references_ > 1)
        return --references_;
    AddRef(); // The holds that Clear takes mustn't look like the last one.
    Clear();
    delete this;
    return 0;
}

int32_t KXROISTORAGE::Clear() {
    const Counted hold(this);
    while (!controls_.empty()) {
        KXROISTORAGECLIENT* control = controls_.front();
        control->CloseObject();
        RemoveControl(control);
    }
    close_streams();
    while (!children_.empty())
        children_.front()->Clear();
    ReleaseStorage();
    set_parent(nullptr);
    name_.clear();
    has_changed = false;
    return 0;
}

int32_t KXROISTORAGE::SaveAndClear() {
    const Counted hold(this);
    const int32_t code = Save();
    return code < 0 ? code : Clear();
}

bool KXROISTORAGE::contains(const KXROISTORAGE* other) const {
    return other && (other == this || contains(other->parent_));
}

void KXROISTORAGE::set_parent(KXROISTORAGE* parent) {
    if (parent == parent_)
        return;
    if (parent)
        parent->AddChildStorage(this);
    if (KXROISTORAGE* former = std::exchange(parent_, parent))
        former->RemoveChildStorage(this);
}

void KXROISTORAGE::close_streams() {
    while (!streams_.empty())
        streams_.front()->Close();
}

int32_t KXROISTORAGE::save_controls(bool same_storage) {
    return for_each(controls_, [=](KXROISTORAGECLIENT& control) { return control.SaveObject(same_storage); });
}

int32_t KXROISTORAGE::save_children() {
    return for_each(children_, [](KXROISTORAGE& child) { return child.Save(); });
}

void KXROISTORAGE::move_controls(IStorage* storage) {
    for_each(controls_, [=](KXROISTORAGECLIENT& control) {
        control.MoveToStorage(storage);
        return 0;
    });
}

void KXROISTORAGE::have_controls_leave(const char16_t* member) {
    for_each(controls_, [=](KXROISTORAGECLIENT& control) {
        control.LeaveMember(member);
        return 0;
    });
}

void KXROISTORAGE::clear_child(const char16_t* name) {
    for_each(children_, [=](KXROISTORAGE& child) {
        return shr_compare_lowered(child.name_.c_str(), name) == 0 ? child.Clear() : 0;
    });
}

int32_t KXROISTORAGE::move_children() {
    return for_each(children_, [](KXROISTORAGE& child) { return child.FollowParent(); });
}

void KXROISTREAM::Detach() {
    if (IsOpen())
        Close();
}

// --- Storages ----------------------------------------------------------------------------------------------

template <class Made, class Base>
static int32_t create(Base** out) {
    const int32_t result = KXROI_EnsureApplication();
    *out = result ? nullptr : new Made;
    return result;
}

int32_t KXROI_StorageCreate(KXROISTORAGE** out) {
    return create<KXOLESTORAGE>(out);
}

int32_t KXROI_StorageOpen(KXROISTORAGE* storage, const KXROI_STORAGE_OPEN& request) {
    return KXROI_Result(storage ? storage->Open(request) : roi::no_storage,
                        {roi::not_a_storage, roi::parent_not_open, roi::storage_open_failed});
}

int32_t KXROI_StorageSave(KXROISTORAGE* storage) {
    return KXROI_Result(storage ? storage->Save() : roi::no_storage, {roi::storage_not_open});
}

int32_t KXROI_StorageSaveAs(KXROISTORAGE* storage, const KXROI_STORAGE_SAVE_AS& request) {
    return KXROI_Result(storage ? storage->SaveAs(request) : roi::no_storage,
                        {roi::storage_not_open, roi::bad_target_name, roi::target_parent_not_open,
                         roi::target_exists, roi::target_out_of_memory, roi::target_too_many_files,
                         roi::target_denied});
}

int32_t KXROI_StorageClose(KXROISTORAGE* storage) {
    return KXROI_Result(storage ? storage->SaveAndClear() : roi::no_storage, {roi::storage_not_open});
}

int32_t KXROI_StorageClear(KXROISTORAGE* storage) {
    return KXROI_Result(storage ? storage->Clear() : roi::no_storage);
}

int32_t KXROI_StorageDestroy(KXROISTORAGE* storage) {
    return KXROI_Result(storage ? storage->Release() : roi::no_storage);
}

int32_t KXROI_StorageMemberExists(KXROISTORAGE* storage, const char16_t* name, bool* exists) {
    return KXROI_Result(storage ? storage->MemberExists(name, exists) : roi::no_storage,
                        {roi::storage_not_open});
}

static int32_t member_result(int32_t code) {
    return KXROI_Result(code, {roi::storage_not_open, roi::member_not_found, roi::storage_resources,
                               roi::storage_denied, roi::storage_reverted, roi::member_exists});
}

int32_t KXROI_StorageMemberDelete(KXROISTORAGE* storage, const char16_t* name) {
    return member_result(storage ? storage->MemberDelete(name) : roi::no_storage);
}

int32_t KXROI_StorageMemberRename(KXROISTORAGE* storage, const char16_t* name, const char16_t* new_name) {
    return member_result(storage ? storage->MemberRename(name, new_name) : roi::no_storage);
}

// --- Streams -----------------------------------------------------------------------------------------------

// `own_failure` has the second category.
static int32_t while_open(KXROISTREAM* stream, const auto& operation,
                          std::optional<int32_t> own_failure = {}) {
    const int32_t code = !stream ? roi::no_stream : stream->IsOpen() ? operation() : roi::stream_not_open;
    return KXROI_Result(code, {roi::stream_not_open, own_failure.value_or(roi::stream_not_open)});
}

int32_t KXROI_StreamCreate(KXROISTREAM** out) {
    return create<KXOLESTREAM>(out);
}

int32_t KXROI_StreamOpen(KXROISTREAM* stream, const KXROI_STREAM_OPEN& request) {
    return KXROI_Result(stream ? stream->Open(request) : roi::no_stream,
                        {roi::stream_not_found, roi::stream_exists, roi::stream_already_open,
                         roi::stream_parent_not_open, roi::stream_denied, roi::bad_stream_name});
}

int32_t KXROI_StreamClose(KXROISTREAM* stream) {
    return while_open(stream, [=] { return stream->Close(); });
}

int32_t KXROI_StreamRead(KXROISTREAM* stream, KXROI_TRANSFER* transfer) {
    return while_open(
        stream, [=] { return stream->Read(transfer); }, roi::read_failed);
}

int32_t KXROI_StreamWrite(KXROISTREAM* stream, KXROI_TRANSFER* transfer) {
    return while_open(
        stream, [=] { return stream->Write(transfer); }, roi::write_failed);
}

int32_t KXROI_StreamSeek(KXROISTREAM* stream, int32_t offset, KXROI_ORIGIN origin) {
    return while_open(stream, [=] { return stream->Seek(offset, origin); });
}

int32_t KXROI_StreamLength(KXROISTREAM* stream, uint32_t* length) {
    return while_open(stream, [=] { return stream->Length(length); });
}

int32_t KXROI_StreamDestroy(KXROISTREAM* stream) {
    if (!stream)
        return KXROI_Result(roi::no_stream);
    delete stream;
    return 0;
}
