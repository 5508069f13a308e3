/*
 * Opens, saves and closes OLE storages and their streams, and turns COM results into roi codes. A
 * storage is a file, a temporary file or a member of a parent; become records it with the mode,
 * name and parent that later serve to save, compare or reopen it. Saving goes from the controls
 * through the child storages to the commit. Saving under another name copies the content, moves
 * what is open to the copy, and moves it back on failure. Since scripts of controls can run
 * meanwhile, storage_ is looked at again after such steps.
 */
#include "ole/storages/kxolestorage.h"

#include "ole/floor/kxoledata.h"
#include "shr/text/shr_text.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"

static std::optional<uint32_t> mode_of(KXROI_ACCESS access) {
    switch (access) {
    case KXROI_ACCESS::Default:
    case KXROI_ACCESS::ReadWrite: return STGM_READWRITE;
    case KXROI_ACCESS::ReadOnly: return STGM_READ;
    case KXROI_ACCESS::WriteOnly: return STGM_WRITE;
    }
    return std::nullopt;
}

static std::optional<uint32_t> mode_of(KXROI_SHARING sharing) {
    switch (sharing) {
    case KXROI_SHARING::Default:
    case KXROI_SHARING::Exclusive: return STGM_SHARE_EXCLUSIVE;
    case KXROI_SHARING::DenyNone: return STGM_SHARE_DENY_NONE;
    case KXROI_SHARING::DenyRead: return STGM_SHARE_DENY_READ;
    case KXROI_SHARING::DenyWrite: return STGM_SHARE_DENY_WRITE;
    }
    return std::nullopt;
}

// STGM_READ is 0 and has no bit to test, so reading shows as the absence of both others.
static bool writes(uint32_t mode) {
    return mode & (STGM_WRITE | STGM_READWRITE);
}

// --- Opening and closing -----------------------------------------------------------------------------------

static int32_t open_file(const KXROI_STORAGE_OPEN& request, uint32_t mode, Counted<IStorage>* out) {
    // A missing file is made if the mode writes; when it is only to be read, the code is
    // not_a_storage. A file that is there but is no storage passes only with STGM_CREATE or
    // STGM_CONVERT.
    const int32_t kind = com_is_storage(request.name.c_str());
    if (kind == STG_E_FILENOTFOUND && writes(mode))
        mode |= STGM_FAILIFTHERE;
    else if (kind != S_OK && !(kind == S_FALSE && mode & (STGM_CREATE | STGM_CONVERT)))
        return roi::not_a_storage;
    return com_storage_open(request.name.c_str(), mode, out) < 0 ? roi::storage_open_failed : 0;
}

static int32_t open_member(const KXROI_STORAGE_OPEN& request, uint32_t mode, Counted<IStorage>* out) {
    IStorage* parent = request.parent->GetStorage();
    if (!parent)
        return roi::parent_not_open;
    int32_t result = parent->OpenStorage(request.name.c_str(), mode, out->receive());
    // A missing member is made when the mode writes and the sharing is exclusive, since COM
    // creates a nested storage in no other sharing mode.
    if (result == STG_E_FILENOTFOUND && writes(mode) && mode_of(request.sharing) == STGM_SHARE_EXCLUSIVE)
        result = parent->CreateStorage(request.name.c_str(), mode, out->receive());
    return result < 0 ? roi::storage_open_failed : 0;
}

int32_t KXOLESTORAGE::Open(const KXROI_STORAGE_OPEN& request) {
    // Clear runs before the request is checked, so also for one that is then refused.
    Clear();
    if (request.kind != KXROI_STORAGE_OPEN::ByName)
        return request.kind == KXROI_STORAGE_OPEN::Temporary ? CreateTemporary() : roi::bad_open_kind;
    const std::optional<uint32_t> access = mode_of(request.access), sharing = mode_of(request.sharing);
    if (!access || !sharing)
        return access ? roi::bad_storage_sharing : roi::bad_storage_access;
    if (request.name.size() > KXROI_LONGEST_NAME)
        return roi::storage_open_failed;

    // With default access and sharing and with create set, the mode is STGM_READWRITE,
    // STGM_SHARE_EXCLUSIVE and STGM_CREATE, or 0x2 + 0x10 + 0x1000 = 0x1012.
    const uint32_t mode = *access | *sharing | (request.create ? STGM_CREATE : 0) |
                          (request.transacted ? STGM_TRANSACTED : 0) | (request.convert ? STGM_CONVERT : 0);
    Counted<IStorage> opened;
    const int32_t code =
        request.parent ? open_member(request, mode, &opened) : open_file(request, mode, &opened);
    if (!code)
        become(opened, mode, request.parent, request.name);
    return code;
}

int32_t KXOLESTORAGE::CreateTemporary() {
    // The file is deleted when the storage is released, so its content lasts only while it is
    // open.
    constexpr uint32_t MODE = COM_NEW_STORAGE | STGM_DELETEONRELEASE;
    Clear();
    Counted<IStorage> made;
    if (com_storage_open(nullptr, MODE, &made) < 0)
        return roi::storage_not_created;
    become(made, MODE, nullptr, u"");
    return 0;
}

void KXOLESTORAGE::become(Counted<IStorage> storage, uint32_t mode, KXROISTORAGE* parent,
                          const std::u16string& name) {
    // The count goes up only from closed to open. SaveAs comes here with storage_ set, and the
    // object stays counted once.
    if (!storage_)
        KXOLE_AddActiveObject();
    storage_ = std::move(storage);
    mode_ = mode;
    name_ = name;
    has_changed = false;
    set_parent(parent);
}

void KXOLESTORAGE::ReleaseStorage() {
    if (std::exchange(storage_, nullptr))
        KXOLE_RemoveActiveObject();
}

// --- Saving ------------------------------------------------------------------------------------------------

int32_t KXOLESTORAGE::Save() {
    // A script that runs during the save could drop the last reference to this object.
    const Counted hold(this);
    if (!storage_)
        return roi::storage_not_open;
    if (const int32_t code = save_controls(true))
        return code;
    // The children come before the commit below, because what a nested storage commits into a
    // transacted parent is final only when the parent commits.
    if (const int32_t code = save_children())
        return code;
    close_streams();
    // A control's script may have closed it.
    if (!storage_ || (writes(mode_) && storage_->Commit() < 0))
        return roi::commit_failed;
    has_changed = false;
    return 0;
}

static int32_t code_of_creation(int32_t result) {
    switch (result) {
    case STG_E_TOOMANYOPENFILES: return roi::target_too_many_files;
    case STG_E_ACCESSDENIED: return roi::target_denied;
    case STG_E_INSUFFICIENTMEMORY: return roi::target_out_of_memory;
    case STG_E_FILEALREADYEXISTS: return roi::target_exists;
    case STG_E_INVALIDNAME: return roi::bad_target_name;
    default: return roi::storage_not_created;
    }
}

bool KXOLESTORAGE::is_named_by(const KXROI_STORAGE_SAVE_AS& request) const {
    // Names within a parent are compared without regard to case, so "Data" and "DATA" are one
    // target.
    if (request.parent)
        return request.parent == parent_ && shr_compare_lowered(request.name.c_str(), name_.c_str()) == 0;
    return com_is_of_file(storage_.get(), request.name);
}

int32_t KXOLESTORAGE::move_members() {
    move_controls(storage_.get());
    return move_children();
}

// The objects of controls are saved when all have come along, so that the old file stays as it was saved.
int32_t KXOLESTORAGE::fill(const Counted<IStorage>& target) {
    close_streams();
    if (storage_->CopyTo(target.get()) < 0)
        return roi::copy_failed;
    // From here on storage_ is the copy, because moving and saving work on that field. The old
    // storage is kept alive in former for the way back.
    const Counted<IStorage> former = std::exchange(storage_, target);
    int32_t code = move_members();
    code = code ? code : save_controls(false);
    code = code ? code : save_children();
    if (storage_ != target) // A control's script has closed it, and may have opened another.
        return roi::copy_failed;
    if (!code && target->Commit() < 0)
        code = roi::target_commit_failed;
    if (code) {
        // Controls and children return to the old storage; the streams closed above stay closed.
        storage_ = former;
        move_members();
    }
    return code;
}

int32_t KXOLESTORAGE::SaveAs(const KXROI_STORAGE_SAVE_AS& request) {
    const Counted hold(this);
    if (!storage_)
        return roi::storage_not_open;
    if (request.name.empty() || request.name.size() > KXROI_LONGEST_NAME)
        return roi::bad_target_name;
    if (request.parent && !request.parent->GetStorage())
        return roi::target_parent_not_open;
    // When the target is this storage itself, creating it anew would replace what is to be copied.
    if (is_named_by(request))
        return Save();
    if (contains(request.parent))
        return roi::target_denied;

    Counted<IStorage> target;
    const char16_t* name = request.name.c_str();
    const int32_t made =
        request.parent ? request.parent->GetStorage()->CreateStorage(name, COM_NEW_STORAGE, target.receive())
                       : com_storage_open(name, COM_NEW_STORAGE, &target);
    if (made < 0)
        return code_of_creation(made);
    if (const int32_t code = fill(target)) {
        target->Revert(); // Else its release would write it over the file that was there.
        return code;
    }
    become(target, COM_NEW_STORAGE, request.parent, request.name);
    return 0;
}

int32_t KXOLESTORAGE::FollowParent() {
    // The parent now has another storage, so this one is opened again in it, under the name and
    // mode that become recorded.
    if (parent_->GetStorage()->OpenStorage(name_.c_str(), mode_, storage_.receive()) < 0) {
        // ReleaseStorage lowers the count only while storage_ is set, and the failed opening has
        // left it empty, so the count is lowered here.
        KXOLE_RemoveActiveObject();
        return Clear(); // A control's script may have deleted it meanwhile.
    }
    return move_members();
}

// --- Members -----------------------------------------------------------------------------------------------

static bool for_each_member(IStorage& storage, const auto& visit) {
    Counted<IEnumSTATSTG> members;
    if (storage.EnumElements(members.receive()) < 0)
        return false;
    // Storages and streams are both visited, one at a time. An empty storage gives no visit, and
    // the answer is still true.
    for (ComStat member; members->Next(1, &member, nullptr) == S_OK;)
        visit(member);
    return true;
}

static int32_t code_of_change(int32_t result) {
    switch (result) {
    case S_OK: return 0;
    case STG_E_FILENOTFOUND: return roi::member_not_found;
    case STG_E_FILEALREADYEXISTS: return roi::member_exists;
    case STG_E_TOOMANYOPENFILES:
    case STG_E_INSUFFICIENTMEMORY: return roi::storage_resources;
    case STG_E_ACCESSDENIED: return roi::storage_denied;
    case STG_E_REVERTED: return roi::storage_reverted;
    case STG_E_INVALIDPOINTER:
    case STG_E_INVALIDPARAMETER:
    case STG_E_INVALIDNAME: return roi::bad_member_name;
    default: return roi::member_failed;
    }
}

int32_t KXOLESTORAGE::MemberExists(const char16_t* name, bool* exists) {
    if (!storage_)
        return roi::storage_not_open;
    if (!name || !exists)
        return name ? roi::no_member_flag : roi::no_member_name;
    *exists = false;
    const auto compare = [=](const ComStat& member) {
        *exists |= shr_compare_lowered(member.name.get(), name) == 0;
    };
    return for_each_member(*storage_, compare) ? 0 : roi::enumeration_failed;
}

// What is open in the member mustn't keep this storage from being saved.
int32_t KXOLESTORAGE::MemberDelete(const char16_t* name) {
    const Counted hold(this);
    if (storage_ && name)
        have_controls_leave(name);
    // The storage is tested again, because a script may have closed it while the controls left.
    const int32_t code = storage_ ? code_of_change(storage_->DestroyElement(name)) : roi::storage_not_open;
    if (!code)
        clear_child(name);
    return code;
}

int32_t KXOLESTORAGE::MemberRename(const char16_t* name, const char16_t* new_name) {
    return storage_ ? code_of_change(storage_->RenameElement(name, new_name)) : roi::storage_not_open;
}

int32_t KXOLESTORAGE::MemberListBox(const KXROI_MEMBER_LIST& request) {
    if (!storage_)
        return roi::storage_not_open;
    // The names are gathered before the list is touched, so a failed listing leaves the box as it
    // was.
    std::vector<std::u16string> names;
    const ComElementKind wanted =
        request.filter == KXROI_MEMBER_LIST::Storages ? STGTY_STORAGE : STGTY_STREAM;
    const auto choose = [&](const ComStat& member) {
        if (request.filter == KXROI_MEMBER_LIST::All || member.kind == wanted)
            names.emplace_back(member.name.get());
    };
    if (!for_each_member(*storage_, choose))
        return roi::listing_failed;
    // The plus turns both constants into plain integers, so that the two choices have one type.
    ws_send(request.list, request.is_combo_box ? +CB_RESETCONTENT : +LB_RESETCONTENT);
    for (const std::u16string& name : names)
        ws_send(request.list, request.is_combo_box ? +CB_ADDSTRING : +LB_ADDSTRING, 0,
                ws_address(name.c_str()));
    return 0;
}

// --- Streams -----------------------------------------------------------------------------------------------

int32_t KXOLESTREAM::Open(const KXROI_STREAM_OPEN& request) {
    if (IsOpen())
        return roi::stream_already_open;
    IStorage* storage = request.storage ? request.storage->GetStorage() : nullptr;
    if (!storage)
        return request.storage ? roi::stream_parent_not_open : roi::no_storage;
    const std::optional<uint32_t> access = mode_of(request.access);
    // COM opens a stream in a storage only with exclusive sharing, so the other values are refused
    // beforehand.
    if (!access || mode_of(request.sharing) != STGM_SHARE_EXCLUSIVE)
        return access ? roi::bad_stream_sharing : roi::bad_stream_access;

    const uint32_t mode = *access | STGM_SHARE_EXCLUSIVE;
    const auto open = request.create ? &IStorage::CreateStream : &IStorage::OpenStream;
    switch ((storage->*open)(request.name.c_str(), mode, stream_.receive())) {
    case S_OK: break;
    case STG_E_FILENOTFOUND:
        // A missing stream is made if the access can write, but one that is only to be read is
        // reported as not found.
        if (writes(mode) && storage->CreateStream(request.name.c_str(), mode, stream_.receive()) >= 0)
            break;
        return roi::stream_not_found;
    case STG_E_ACCESSDENIED: return roi::stream_denied;
    case STG_E_FILEALREADYEXISTS: return roi::stream_exists;
    case STG_E_INVALIDNAME: return roi::bad_stream_name;
    default: return roi::stream_open_failed;
    }
    name_ = request.name;
    storage_ = request.storage;
    // The storage has to know its open streams, since it closes them before a commit or a copy.
    // Close undoes this step and the count.
    storage_->AddStream(this);
    KXOLE_AddActiveObject();
    return 0;
}

int32_t KXOLESTREAM::Close() {
    if (!IsOpen())
        return roi::stream_closed;
    stream_ = nullptr;
    KXOLE_RemoveActiveObject();
    // The field is empty before RemoveStream runs, so the stream no longer points to a storage
    // that has dropped it.
    std::exchange(storage_, nullptr)->RemoveStream(this);
    return 0;
}

int32_t KXOLESTREAM::Read(KXROI_TRANSFER* transfer) {
    // Fewer bytes than asked for, or none at the end, is still a success, and done tells how many
    // came. As with Write, Seek and Length, the stream must be open.
    return stream_->Read(transfer->bytes, transfer->size, &transfer->done) < 0 ? roi::read_failed : 0;
}

int32_t KXOLESTREAM::Write(KXROI_TRANSFER* transfer) {
    return stream_->Write(transfer->bytes, transfer->size, &transfer->done) < 0 ? roi::write_failed : 0;
}

int32_t KXOLESTREAM::Seek(int32_t offset, KXROI_ORIGIN origin) {
    if (origin == KXROI_ORIGIN::Default)
        origin = KXROI_ORIGIN::Start;
    if (origin > KXROI_ORIGIN::End)
        return roi::bad_origin;
    // The offset has a sign: -2 from the end stands before the last two bytes. The cast needs both
    // enumerations to use the same numbers.
    return stream_->Seek(offset, static_cast<ComSeekOrigin>(origin), nullptr) < 0 ? roi::seek_failed : 0;
}

int32_t KXOLESTREAM::Length(uint32_t* length) {
    ComStat stat;
    if (stream_->Stat(&stat) < 0)
        return roi::stream_info_failed;
    *length = static_cast<uint32_t>(stat.size);
    return 0;
}
