// How a control gets its object, and where it saves it.
#include "com/com_classes.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxoleconversion.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_text.h"

constexpr uint32_t TO_CHANGE = STGM_READWRITE | STGM_SHARE_EXCLUSIVE;

// --- The place ---------------------------------------------------------------------------------------------

void KXOLECONTROL::attach(const KXROI_PLACE& place) {
    KXROISTORAGE* former = std::exchange(place_, place).storage;
    if (former == place.storage)
        return;
    if (place.storage)
        place.storage->AddControl(this);
    if (former)
        former->RemoveControl(this);
}

bool KXOLECONTROL::is_at(const KXROI_PLACE& place) const {
    if (!content_.storage || place.storage != place_.storage || place_.name.empty())
        return false;
    if (place.storage)
        return shr_compare_lowered(place.name.c_str(), place_.name.c_str()) == 0;
    return com_is_of_file(content_.storage.get(), place.name);
}

bool KXOLECONTROL::is_changed() const {
    return held_.is_unsaved || com_invoke(content_.object, &IPersistStorage::IsDirty) != S_FALSE;
}

// An object that gives way, or ends with its control, takes its changes home. One without a place lives in
// memory alone.
int32_t KXOLECONTROL::save_changes() {
    const Counted<IOleObject> object = content_.object;
    const bool has_home = object && !place_.name.empty();
    return has_home && is_changed() ? Save() : 0;
}

// The storage takes the control off its list.
int32_t KXOLECONTROL::CloseObject() {
    const Counted hold(this);
    place_.storage = nullptr;
    return Close();
}

void KXOLECONTROL::MoveToStorage(IStorage* storage) {
    const Counted hold(this);
    held_.is_unsaved = is_changed() || std::exchange(held_.was_unsaved, false);
    com_invoke(content_.object, &IPersistStorage::HandsOffStorage);
    Counted<IStorage> member;
    if (storage->OpenStorage(place_.name.c_str(), TO_CHANGE, member.receive()) >= 0)
        content_.MoveTo(member);
    else
        content_.MoveTo(content_.storage);
}

// The object goes on in memory.
void KXOLECONTROL::LeaveMember(const char16_t* name) {
    const Counted hold(this);
    const Counted<IStorage> copy = shr_compare_lowered(place_.name.c_str(), name) == 0
                                       ? KXOLE_CopyOfStorage(*content_.storage)
                                       : nullptr;
    if (!copy)
        return;
    content_.MoveTo(copy);
    attach({});
    Site()->OnObjectClosed();
}

// --- Getting an object -------------------------------------------------------------------------------------

// The code is what came of making the content. With a home, the content is copied there from its own storage.
int32_t KXOLECONTROL::replace(int32_t code, KXOLECONTENT& fresh, const KXROI_PLACE& place,
                              const Counted<IStorage>& home) {
    const Counted parent(place.storage);
    if (!code && !is_closing_)
        Close();
    if (!code && (is_closing_ || is_destroyed_))
        code = roi::control_destroyed;
    if (!code && home && !fresh.Settle(*Counted(fresh.storage), home))
        code = roi::member_not_made;
    if (code) {
        fresh.Discard();
        return code;
    }
    content_ = std::move(fresh);
    attach(place);
    set_up();
    return 0;
}

int32_t KXOLECONTROL::Adopt(int32_t code, KXOLECONTENT& fresh, const KXROI_PLACE& place) {
    if (!code && !is_at(place))
        code = save_changes();
    if (code || !place.storage)
        return replace(code, fresh, {}, nullptr);
    // The member is whole from the start, whether it is saved or not.
    Counted<IStorage> image, home = is_at(place) ? content_.storage : nullptr;
    IStorage* parent = place.storage->GetStorage();
    code = fresh.MakeImage(&image);
    if (!code && !home &&
        (!parent || parent->CreateStorage(place.name.c_str(), COM_NEW_STORAGE, home.receive()) < 0))
        code = roi::member_not_made;
    if (!code) {
        fresh.MoveTo(image);
        place.storage->has_changed = true;
    }
    return replace(code, fresh, place, home);
}

int32_t KXOLECONTROL::InsertClass(std::u16string_view prog_id, const KXROI_PLACE& place) {
    const auto class_id = com_class_of_prog_id(prog_id);
    KXOLECONTENT fresh;
    return class_id ? Adopt(fresh.Create(*class_id), fresh, place) : roi::unknown_class_name;
}

int32_t KXOLECONTROL::Insert(const KXROI_INSERT& request) {
    if (!request.file) {
        KXROI_INSERTCHOICE choice = {.as_icon = is_icon()};
        const int32_t code = KXOLE_InsertObjectDialog(request.owner, &choice);
        return code ? code : InsertChoice(choice, request.place);
    }
    if (request.file->empty())
        return roi::source_not_found;
    const ComMoniker file = {*request.file};
    KXOLECONTENT fresh;
    return Adopt(request.as_link ? fresh.CreateLink(request.item.empty() ? file : file.compose(request.item))
                                 : fresh.CreateFromFile(file.file),
                 fresh, request.place);
}

int32_t KXOLECONTROL::InsertChoice(const KXROI_INSERTCHOICE& choice, const KXROI_PLACE& place) {
    KXOLECONTENT fresh;
    int32_t code = 0;
    switch (choice.kind) {
    case KXROI_INSERTCHOICE::NewObject: code = fresh.Create(choice.class_id); break;
    case KXROI_INSERTCHOICE::Control: code = fresh.CreateControl(choice.class_id, sites_.client); break;
    case KXROI_INSERTCHOICE::File: code = fresh.CreateFromFile(choice.file); break;
    case KXROI_INSERTCHOICE::Link: code = fresh.CreateLink({choice.file}); break;
    }
    if (!code && com_cache_picture(fresh.storage.get(), DVASPECT_ICON, choice.icon) < 0)
        code = roi::object_not_created;
    const enums::omdisplaytype before =
        std::exchange(display_type_, choice.as_icon ? enums::omdisplaytype::displayasicon
                                                    : enums::omdisplaytype::displayascontent);
    code = Adopt(code, fresh, place);
    if (code)
        display_type_ = before;
    return code;
}

static int32_t open_place(const KXROI_OPEN& request, Counted<IStorage>* out) {
    const char16_t* name = request.place.name.c_str();
    if (request.place.storage) {
        IStorage* parent = request.place.storage->GetStorage();
        if (!parent)
            return roi::no_parent_storage;
        return parent->OpenStorage(name, TO_CHANGE, out->receive()) < 0 ? roi::member_not_opened : 0;
    }
    if (com_is_storage(name) != S_OK) {
        if (const int32_t code =
                request.may_convert ? KXOLE_ConvertOle1FileToOle2(name) : roi::not_a_compound_file)
            return code;
    }
    return com_storage_open(name, TO_CHANGE, out) < 0 ? roi::file_not_opened : 0;
}

// A storage can be open only once, so the control's own is loaded from a copy. That goes back to what was
// saved.
int32_t KXOLECONTROL::Open(const KXROI_OPEN& request) {
    const Counted<IStorage> own = is_at(request.place) ? content_.storage : nullptr;
    Counted<IStorage> source = own ? KXOLE_CopyOfStorage(*own) : nullptr;
    if (const int32_t code = source ? 0 : open_place(request, &source))
        return code;
    KXOLECONTENT fresh;
    int32_t code = fresh.Load(source, sites_.client);
    if (!code && !own)
        code = save_changes();
    return replace(code, fresh, request.place, own);
}

int32_t KXOLECONTROL::SetBinary(std::string_view bytes) {
    if (bytes.empty())
        return Close();
    Counted<IStorage> source;
    const std::u16string class_name = class_name_.empty() ? ClassName(USERCLASSTYPE_FULL) : class_name_;
    if (const int32_t code = KXOLE_StorageOfObjectData(bytes, class_name, &source))
        return code;
    KXOLECONTENT fresh;
    return Adopt(fresh.Load(source, sites_.client), fresh);
}

// --- Saving ------------------------------------------------------------------------------------------------

Counted<IStream> KXOLECONTROL::open_view_state(IStorage& storage, uint32_t mode) {
    constexpr char16_t NAME[] = u"\3KXActiveXDocStream";
    Counted<IStream> state;
    if (mode & STGM_CREATE)
        storage.CreateStream(NAME, mode, state.receive());
    else
        storage.OpenStream(NAME, mode, state.receive());
    return state;
}

int32_t KXOLECONTROL::make_image(Counted<IStorage>* image) {
    const KXOLE_RAISED saving(is_saving_);
    const Counted<IOleObject> object = content_.object;
    if (const int32_t code = content_.MakeImage(image))
        return code;
    if (held_.view && in_user_mode())
        com_invoke(held_.view, &IOleDocumentView::SaveViewState,
                   open_view_state(**image, COM_NEW_STORAGE).get());
    return content_.object == object ? 0 : roi::no_object;
}

int32_t KXOLECONTROL::Save() {
    const Counted hold(this);
    Counted<IStorage> image;
    if (const int32_t code = make_image(&image))
        return code;
    if (place_.storage)
        place_.storage->has_changed = true;
    if (!content_.Settle(*image, Counted(content_.storage)))
        return roi::object_not_saved;
    held_.was_unsaved |= std::exchange(held_.is_unsaved, false);
    return 0;
}

int32_t KXOLECONTROL::SaveAs(const KXROI_PLACE& place) {
    if (is_at(place))
        return Save();
    const Counted parent(place.storage);
    Counted<IStorage> image, home;
    if (const int32_t code = make_image(&image))
        return code;
    if (place.name.empty())
        return roi::bad_target_name;
    if (parent && !parent->GetStorage())
        return roi::storage_not_open;
    const int32_t made =
        parent ? parent->GetStorage()->CreateStorage(place.name.c_str(), COM_NEW_STORAGE, home.receive())
               : com_storage_open(place.name.c_str(), COM_NEW_STORAGE, &home);
    if (made == STG_E_INVALIDNAME)
        return roi::bad_target_name;
    if (made < 0)
        return parent ? roi::target_member_not_made : roi::target_file_not_made;

    const bool is_written = content_.Settle(*image, home);
    if (content_.storage == home)
        attach(place);
    if (parent)
        parent->has_changed = true;
    held_.is_unsaved &= !is_written;
    if (!is_written)
        return parent ? roi::target_member_not_filled : roi::target_file_not_written;
    return 0;
}

// The name is that of a file, also with a storage.
int32_t KXOLECONTROL::SaveAsDirect(const KXROI_PLACE& place) {
    if (!content_.object)
        return roi::no_object;
    const auto bytes = com_read_stream(content_.storage.get(), COM_PACKAGE_STREAM);
    if (!bytes)
        return roi::no_package;
    const OsError error = os_save_file(os_native_path(shr_to_utf8(place.name)), *bytes);
    return error == OsError::None ? 0 : roi::package_not_written;
}

int32_t KXOLECONTROL::GetBinary(std::string* bytes) {
    bytes->clear();
    Counted<IStorage> image;
    if (const int32_t code = make_image(&image))
        return code == roi::no_object ? 0 : code;
    return com_storage_to_bytes(image.get(), bytes) < 0 ? roi::data_not_made : 0;
}
