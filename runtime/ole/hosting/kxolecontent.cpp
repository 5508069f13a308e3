/*
 * Makes, loads, images and ends an embedded object, link or control along with the storage under
 * it. The Create functions put a temporary storage under a new object, while Load takes a given
 * one and knows a control by its stream. Saving has two steps: MakeImage writes the present state
 * into a separate storage, and Settle then replaces the content of the home with that image.
 * Between HandsOffStorage and SaveCompleted the object has no storage to use, so both functions
 * that exchange it keep to that order.
 */
#include "ole/hosting/kxolecontent.h"

#include "com/com_classes.h"
#include "numbers/texts.h"
#include "ole/kxroi.h"
#include "shr/services/shr_log.h"
#include "ws/dialogs/ws_message_box.h"
#include "ws/ws_input.h"

namespace {

constexpr char16_t STREAM_INIT_STREAM[] = u"KXSUPPORTISTREAMINIT";
constexpr uint32_t TO_READ = STGM_READ | STGM_SHARE_EXCLUSIVE;

const char16_t* control_stream_name() {
    return kx_message(texts::ole_control_stream);
}

const char16_t* control_storage_name() {
    return kx_message(texts::ole_control_storage);
}

// Hands the code back, so that a caller can report and return in one expression. Under a server
// the text goes to the log, where a message box would wait for an answer.
int32_t complain(uint32_t text, int32_t code) {
    if (KXROI_IsServerHosted())
        shr_log_printf(0, u"%s", kx_message(text));
    else
        ws_message_box(ws_active_window(), kx_message(text), kx_message(texts::ole_insert_control_caption),
                       MB_OK);
    return code;
}

// The formats in which a control's data may pass through a stream, the best first.
std::vector<ComFormat> stream_formats(const Counted<IOleObject>& object, uint32_t direction) {
    // The bound keeps an enumerator that has no end from holding the loop. The loop also stops at
    // the first stream format found, so the result has one or two entries.
    constexpr uint32_t MOST_ASKED = 256;
    std::vector<ComFormat> formats = {
        {.number = com_format_number(u"{FB8F0821-0164-101B-84ED-08002B2EC713}"), .medium = TYMED_ISTREAM}};
    Counted<IEnumFORMATETC> listed;
    com_invoke(object, &IDataObject::EnumFormatEtc, direction, listed.receive());
    ComFormat format;
    for (uint32_t asked = 0; asked < MOST_ASKED && formats.size() == 1; ++asked) {
        if (com_invoke(listed, &IEnumFORMATETC::Next, 1, &format, nullptr) != S_OK)
            break;
        // The medium is a set of bits. An offer of global memory or stream is 1 | 4 = 5; it passes
        // the test for 4, and the format is kept with the medium 4 alone, since a stream is all
        // that is handed over.
        if (std::exchange(format.medium, TYMED_ISTREAM) & TYMED_ISTREAM)
            formats.push_back(format);
    }
    return formats;
}

// Each attempt begins with an empty stream.
bool write_control_data(const Counted<IOleObject>& object, IStream& stream) {
    const auto rewind = [&] {
        return stream.Seek(0, STREAM_SEEK_SET, nullptr) >= 0 && stream.SetSize(0) >= 0;
    };
    for (const ComFormat& format : stream_formats(object, DATADIR_GET)) {
        ComMedium medium = {.kind = TYMED_ISTREAM, .stream = &stream};
        // A format that failed may have left bytes behind, hence the rewind and the cut to zero
        // before each try.
        if (rewind() && com_invoke(object, &IDataObject::GetDataHere, format, &medium) >= 0)
            return true;
    }
    const int32_t result = rewind() ? com_invoke(object, &IPersistStream::Save, &stream, false) : E_FAIL;
    // An object that can save itself only to a storage counts as written here, though the stream
    // stays empty: save_control puts its data into the inner storage, and the mere presence of the
    // stream still tells Load that this is a control.
    return result >= 0 || (result == E_NOINTERFACE && com_query<IPersistStorage>(object.get()));
}

// Rewinds without cutting, as the bytes are needed by the next attempt. After the stream formats
// the inner storage is tried, and the plain stream comes last; the first success ends the search.
bool read_control_data(const Counted<IOleObject>& object, IStream& stream, IStorage* own) {
    const auto rewind = [&] {
        return stream.Seek(0, STREAM_SEEK_SET, nullptr) >= 0;
    };
    for (const ComFormat& format : stream_formats(object, DATADIR_SET)) {
        ComMedium medium = {.kind = TYMED_ISTREAM, .stream = &stream};
        if (rewind() && com_invoke(object, &IDataObject::SetData, format, &medium, false) >= 0)
            return true;
    }
    return com_invoke(object, &IPersistStorage::Load, own) >= 0 ||
           (rewind() && com_invoke(object, &IPersistStream::Load, &stream) >= 0);
}

int32_t create_object(const KX_GUID& class_id, Counted<IOleObject>* out) {
    return com_create(com_converted_class(class_id), nullptr, CLSCTX_INPROC_SERVER, IOleObject::IID,
                      com_receive(*out));
}

// CopyTo merges into its target and leaves elements there that the source lacks, so the old ones
// are destroyed first. After false, the target may have lost some of them, and its old content
// can't be counted on.
bool refill(IStorage& target, IStorage& source) {
    Counted<IEnumSTATSTG> elements;
    if (target.EnumElements(elements.receive()) < 0)
        return false;
    for (ComStat element; elements->Next(1, &element, nullptr) == S_OK;) {
        if (target.DestroyElement(element.name.get()) < 0)
            return false;
    }
    return source.CopyTo(&target) >= 0;
}

} // namespace

Counted<IStorage> KXOLE_NewStorage() {
    Counted<IStorage> made;
    return com_storage_open(nullptr, COM_NEW_STORAGE | STGM_DELETEONRELEASE, &made) < 0 ? nullptr : made;
}

Counted<IStorage> KXOLE_CopyOfStorage(IStorage& source) {
    const Counted<IStorage> copy = KXOLE_NewStorage();
    return copy && source.CopyTo(copy.get()) >= 0 ? copy : nullptr;
}

KX_GUID KXOLECONTENT::ClassId() const {
    KX_GUID class_id;
    return com_invoke(object, &IOleObject::GetUserClassID, &class_id) < 0 ? IID_NULL : class_id;
}

uint32_t KXOLECONTENT::Status() const {
    uint32_t status = 0;
    return com_invoke(object, &IOleObject::GetMiscStatus, DVASPECT_CONTENT, &status) < 0 ? 0 : status;
}

// --- New objects -------------------------------------------------------------------------------------------

int32_t KXOLECONTENT::Create(const KX_GUID& class_id) {
    if (!(storage = KXOLE_NewStorage()))
        return roi::temporary_not_made;
    return com_create_embedded(class_id, storage.get(), &object) < 0 ? roi::object_not_created : 0;
}

int32_t KXOLECONTENT::CreateControl(const KX_GUID& class_id, IOleClientSite* site) {
    Counted<IOleObject> made;
    return create_object(class_id, &made) < 0 ? roi::control_not_created : TakeControl(made, site);
}

int32_t KXOLECONTENT::TakeControl(Counted<IOleObject> made, IOleClientSite* site) {
    is_control = true;
    if (!(storage = KXOLE_NewStorage()))
        return roi::temporary_not_made;
    if (storage->CreateStorage(control_storage_name(), COM_NEW_STORAGE, control_storage.receive()) < 0)
        return roi::no_inner_storage;
    if (!(object = std::move(made)))
        return roi::control_not_created;

    uint32_t status = 0;
    // Only DISP_E_EXCEPTION is taken for a crash. Other failures are passed over: without a status
    // the bits stay 0, and the site is then given after the initialization.
    const bool has_crashed =
        com_invoke(object, &IOleObject::GetMiscStatus, DVASPECT_CONTENT, &status) == DISP_E_EXCEPTION ||
        (status & OLEMISC_SETCLIENTSITEFIRST &&
         com_invoke(object, &IOleObject::SetClientSite, site) == DISP_E_EXCEPTION);
    if (has_crashed)
        return complain(texts::ole_crashed, roi::control_not_created);
    // load_control reads the class from the inner storage to know what to create.
    control_storage->SetClass(ClassId());
    // The stream initialization is for objects without IPersistStorage. Any other failure of
    // InitNew doesn't lead to a second attempt.
    if (com_invoke(object, &IPersistStorage::InitNew, control_storage.get()) == E_NOINTERFACE)
        com_invoke(object, &IPersistStreamInit::InitNew);
    if (!(status & OLEMISC_SETCLIENTSITEFIRST))
        com_invoke(object, &IOleObject::SetClientSite, site);
    return com_run(object) < 0 ? complain(texts::ole_control_not_running, roi::control_not_running) : 0;
}

int32_t KXOLECONTENT::CreateFromFile(const std::u16string& file) {
    if (!(storage = KXOLE_NewStorage()))
        return roi::temporary_not_made;
    const int32_t result = com_create_from_file(file, storage.get(), &object);
    if (result >= 0)
        return 0;
    return result == STG_E_FILENOTFOUND ? roi::source_not_found : roi::object_not_created;
}

int32_t KXOLECONTENT::CreateLink(const ComMoniker& source) {
    if (!(storage = KXOLE_NewStorage()))
        return roi::temporary_not_made;
    if (com_create_link(source, storage.get(), &object) >= 0)
        return 0;
    // Only a link to a whole file falls back to embedding. With an item named, the whole file
    // would not be what was asked for.
    if (KX_GUID class_id; source.items.empty() && com_class_of_file(source.file, &class_id) < 0)
        return CreateFromFile(source.file);
    // When an item was named and the file could be examined, the item is what is missing;
    // otherwise it is the source.
    return source.items.empty() || com_is_storage(source.file.c_str()) < 0 ? roi::source_not_found
                                                                           : roi::item_not_found;
}

int32_t KXOLECONTENT::CreateFromData(IDataObject* data, bool as_link, IOleClientSite* site) {
    const Counted<IStorage> copy = KXOLE_NewStorage();
    int32_t code = roi::not_created_from_data;
    // The first kind of data that is offered decides: if an embedding was copied but doesn't load,
    // the file isn't tried. With as_link and no link on offer, none of the branches runs and the
    // code keeps its first value. Whatever went wrong, the caller gets the one code.
    if (const auto source = as_link ? com_offered_link(data) : std::nullopt)
        code = CreateLink(*source);
    else if (!as_link && copy && com_copy_embedding(data, copy.get()) >= 0)
        code = Load(copy, site);
    else if (const auto file = as_link ? std::nullopt : com_offered_file(data))
        code = CreateFromFile(*file);
    return code ? roi::not_created_from_data : 0;
}

// --- Loading -----------------------------------------------------------------------------------------------

int32_t KXOLECONTENT::Load(Counted<IStorage> source, IOleClientSite* site) {
    storage = std::move(source);
    Counted<IStream> mark;
    is_control = storage->OpenStream(control_stream_name(), TO_READ, mark.receive()) >= 0;
    // The stream was opened for exclusive use, and load_control opens it again, so it has to be
    // released first.
    mark = nullptr;
    if (is_control)
        return load_control(site);
    return com_load_embedded(storage.get(), &object) < 0 ? roi::object_not_loaded : 0;
}

bool KXOLECONTENT::open_control_storage() {
    return storage->OpenStorage(control_storage_name(), STGM_READWRITE | STGM_SHARE_EXCLUSIVE,
                                control_storage.receive()) >= 0;
}

int32_t KXOLECONTENT::load_control(IOleClientSite* site) {
    KX_GUID class_id;
    if (!open_control_storage() || com_read_class(control_storage.get(), &class_id) < 0)
        return roi::control_not_loaded;
    Counted<IStream> stream;
    // The class can stand in two places: on the inner storage, and at the head of the stream that
    // save_control writes for objects without IPersistStorage. The second is read only when the
    // first can't be created.
    if (create_object(class_id, &object) < 0 &&
        control_storage->OpenStream(STREAM_INIT_STREAM, TO_READ, stream.receive()) >= 0 &&
        com_read_class(stream.get(), &class_id) >= 0)
        create_object(class_id, &object);
    stream = nullptr;
    if (!object)
        return com_create_stand_in(class_id, control_storage.get(), &object) < 0 ? roi::control_not_loaded
                                                                                 : 0;

    // The site comes before the data, so that a control can ask it for ambient properties while it
    // loads.
    com_invoke(object, &IOleObject::SetClientSite, site);
    const bool is_loaded = storage->OpenStream(control_stream_name(), TO_READ, stream.receive()) >= 0 &&
                           read_control_data(object, *stream, control_storage.get());
    return is_loaded ? 0 : roi::control_not_loaded;
}

// --- Saving ------------------------------------------------------------------------------------------------

int32_t KXOLECONTENT::save_control(IStorage& image) const {
    Counted<IStream> stream;
    Counted<IStorage> inner;
    if (image.CreateStream(control_stream_name(), COM_NEW_STORAGE, stream.receive()) < 0 ||
        image.CreateStorage(control_storage_name(), COM_NEW_STORAGE, inner.receive()) < 0 ||
        !write_control_data(object, *stream))
        return E_FAIL;
    // An object with IPersistStorage fills the inner storage itself. For others, the class and
    // then the data go into a stream there, along with a picture of the content.
    if (com_query<IPersistStorage>(object.get()))
        return com_save_embedded(object, inner.get());

    int32_t result = inner->CreateStream(STREAM_INIT_STREAM, COM_NEW_STORAGE, stream.receive());
    if (result >= 0)
        result = com_write_class(stream.get(), ClassId());
    if (result >= 0 && com_query<IPersistStream>(object.get()))
        result = com_invoke(object, &IPersistStream::Save, stream.get(), false);
    return result < 0
               ? result
               : com_cache_picture(inner.get(), DVASPECT_CONTENT, com_take_picture(object, DVASPECT_CONTENT));
}

int32_t KXOLECONTENT::MakeImage(Counted<IStorage>* image) const {
    if (!object)
        return roi::no_object;
    // Saving calls out to the object, and calls back may change this content meanwhile. The copy
    // keeps the object and its storages alive until the save is over.
    const KXOLECONTENT held = *this;
    if (!(*image = KXOLE_CopyOfStorage(*storage)))
        return roi::temporary_not_made;
    if (com_is_stand_in(object.get()))
        return 0;
    const int32_t result =
        is_control ? held.save_control(**image) : com_save_embedded(held.object, image->get());
    return result < 0 ? roi::object_not_saved : 0;
}

bool KXOLECONTENT::Settle(IStorage& image, const Counted<IStorage>& home) {
    // The object must let go of its storage, and the inner one be closed, before refill destroys
    // the elements, for home may be the very storage in use. If writing fails, MoveTo gives the
    // object its former storage back.
    com_invoke(object, &IPersistStorage::HandsOffStorage);
    control_storage = nullptr;
    const bool is_written = refill(*home, image) && home->Commit() >= 0;
    if (!is_written && home != storage)
        home->Revert(); // Else its release would write it.
    MoveTo(is_written ? home : storage);
    return is_written;
}

void KXOLECONTENT::MoveTo(Counted<IStorage> home) {
    com_invoke(object, &IPersistStorage::HandsOffStorage);
    control_storage = nullptr;
    storage = std::move(home);
    // The inner storage is opened before SaveCompleted, because OwnStorage hands a control that
    // one and not the outer. With a null home, the object is told of no storage.
    if (is_control && storage)
        open_control_storage();
    com_invoke(object, &IPersistStorage::SaveCompleted, OwnStorage());
}

void KXOLECONTENT::Discard() {
    // Emptied before the object is called, so that calls back during Close find nothing to work
    // on. The members of the old content go in reverse order, the object before its storages.
    const KXOLECONTENT old = std::exchange(*this, {});
    if (!old.is_control && com_is_running(old.object))
        com_invoke(old.object, &IOleObject::Close, OLECLOSE_NOSAVE);
    com_invoke(old.object, &IOleObject::SetClientSite, nullptr);
    com_invoke(old.object, &IPersistStorage::HandsOffStorage);
}
