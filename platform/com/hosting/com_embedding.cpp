#include "com/com_embedding.h"

#include "com/com_classes.h"
#include "com/hosting/com_cached_objects.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

// --- Streams -----------------------------------------------------------------------------------------------

std::optional<std::string> com_read_stream(IStorage* storage, const char16_t* name) {
    // The stream is opened exclusively, so reading fails while someone else has it open. The
    // handle is closed on return.
    Counted<IStream> stream;
    ComStat stat;
    if (!storage || storage->OpenStream(name, STGM_READ | STGM_SHARE_EXCLUSIVE, stream.receive()) < 0 ||
        stream->Stat(&stat) < 0 || stat.size > UINT32_MAX)
        return std::nullopt;
    std::string bytes(stat.size, '\0');
    uint32_t count = 0;
    // A short read is a failure. An empty stream gives an empty string, which differs from
    // nullopt.
    if (stream->Read(bytes.data(), bytes.size(), &count) < 0 || count != bytes.size())
        return std::nullopt;
    return bytes;
}

int32_t com_write_stream(IStorage* storage, const char16_t* name, std::string_view bytes) {
    // The size given to Write has 32 bits, and a larger one would be cut.
    if (bytes.size() > UINT32_MAX)
        return STG_E_MEDIUMFULL;
    Counted<IStream> stream;
    const int32_t result = storage->CreateStream(name, COM_NEW_STORAGE, stream.receive());
    return result < 0 ? result : stream->Write(bytes.data(), bytes.size(), nullptr);
}

// --- Classes -----------------------------------------------------------------------------------------------

KX_GUID com_converted_class(const KX_GUID& class_id) {
    // One step is followed, not a chain. A missing or unreadable entry leaves the class as it is.
    const auto target = com_registry_text(com_class_key(class_id) + u"\\AutoConvertTo");
    return com_guid_from_text(target.value_or(u"")).value_or(class_id);
}

bool com_is_ole1_class(const KX_GUID& class_id) {
    return class_id == COM_PACKAGE_CLASS || com_registry_text(com_class_key(class_id) + u"\\Ole1Class");
}

std::u16string com_user_type_of_class(const KX_GUID& class_id) {
    if (class_id == COM_PACKAGE_CLASS)
        return COM_PACKAGE_STREAM;
    std::u16string name = com_registry_text(com_class_key(class_id)).value_or(u"");
    // The name under the program's id is tried only if the class has none and is an OLE 1 class.
    if (const auto prog_id = com_prog_id_of_class(class_id);
        name.empty() && prog_id && com_is_ole1_class(class_id))
        name = com_registry_text(*prog_id).value_or(u"");
    return name.empty() ? u"Unknown Type" : name;
}

std::optional<std::u16string> com_user_type(const Counted<IOleObject>& object, uint32_t form) {
    char16_t* given = nullptr;
    if (com_invoke(object, &IOleObject::GetUserType, form, &given) < 0 || !given)
        return std::nullopt;
    // The owner frees the given name after it has been copied into the result.
    return ComOwnedName(given).get();
}

int32_t com_run(const Counted<IOleObject>& object) {
    return com_is_running(object) ? S_OK : com_invoke(object, &IRunnableObject::Run);
}

bool com_is_running(const Counted<IOleObject>& object) {
    const int32_t answer = com_invoke(object, &IRunnableObject::IsRunning);
    // An object without IRunnableObject has no separate running state, so it counts as running. No
    // object at all does not.
    return object && (answer == S_OK || answer == E_NOINTERFACE);
}

// --- Making, loading and saving ----------------------------------------------------------------------------

static int32_t create(const KX_GUID& class_id, Counted<IOleObject>* out) {
    return com_create(com_converted_class(class_id), nullptr, CLSCTX_INPROC_SERVER, IOleObject::IID,
                      com_receive(*out));
}

// Spares the callers of a failed call an object that is only half set up.
static int32_t keep_if_made(int32_t result, Counted<IOleObject>* object) {
    if (result < 0)
        *object = nullptr;
    return result;
}

int32_t com_create_embedded(const KX_GUID& class_id, IStorage* storage, Counted<IOleObject>* out) {
    int32_t result = create(class_id, out);
    // The storage gets the class that was really made, after conversion, so that loading it later
    // finds the same one.
    if (result >= 0)
        result = storage->SetClass(com_converted_class(class_id));
    if (result >= 0)
        result = com_invoke(*out, &IPersistStorage::InitNew, storage);
    return keep_if_made(result, out);
}

int32_t com_load_embedded(IStorage* storage, Counted<IOleObject>* out) {
    KX_GUID class_id;
    if (com_read_class(storage, &class_id) < 0 || class_id == IID_NULL)
        return keep_if_made(REGDB_E_CLASSNOTREG, out);
    if (class_id == COM_LINK_CLASS)
        *out = com_new_link();
    else if (create(class_id, out) < 0)
        return com_create_stand_in(class_id, storage, out);
    return keep_if_made(com_invoke(*out, &IPersistStorage::Load, storage), out);
}

static int32_t create_package(const std::u16string& path, IStorage* storage, Counted<IOleObject>* out) {
    OsFile file;
    std::string bytes;
    if (file.open(os_native_path(shr_to_utf8(path)), OS_READ) != OsError::None || file.is_stream() ||
        !file.read(bytes))
        return STG_E_READFAULT;
    int32_t result = com_write_stream(storage, COM_PACKAGE_STREAM, bytes);
    if (result >= 0)
        result = com_cache_picture(storage, DVASPECT_CONTENT, com_labelled_icon(shr_file_name_of(path)));
    if (result >= 0)
        result = storage->SetClass(COM_PACKAGE_CLASS);
    return result < 0 ? result : com_create_stand_in(COM_PACKAGE_CLASS, storage, out);
}

// Tries in this order: no class gives a package, a storage file is copied and loaded, another file
// goes to its class through IPersistFile, and what is left becomes a package.
int32_t com_create_from_file(const std::u16string& file, IStorage* storage, Counted<IOleObject>* out) {
    *out = nullptr;
    const int32_t kind = com_is_storage(file.c_str());
    if (kind < 0)
        return kind;
    KX_GUID class_id;
    if (com_class_of_file(file, &class_id) < 0)
        return create_package(file, storage, out);
    if (kind == S_OK) {
        Counted<IStorage> source;
        int32_t result = com_storage_open(file.c_str(), STGM_READ | STGM_SHARE_DENY_NONE, &source);
        if (result >= 0)
            result = source->CopyTo(storage);
        // CopyTo has brought the class of the source's root along, so the class found for the file
        // must be set after it.
        if (result >= 0)
            result = storage->SetClass(class_id);
        return result < 0 ? result : com_load_embedded(storage, out);
    }
    // The object is let go before the package is made, whose class then replaces the one already
    // set in the storage.
    if (com_create_embedded(class_id, storage, out) < 0 || !com_query<IPersistFile>(out->get())) {
        *out = nullptr;
        return create_package(file, storage, out);
    }
    return keep_if_made(com_invoke(*out, &IPersistFile::Load, file.c_str(), STGM_READ), out);
}

int32_t com_create_link(const ComMoniker& source, IStorage* storage, Counted<IOleObject>* out) {
    *out = com_new_link();
    // IID_NULL lets the link take whatever class its source has.
    com_invoke(*out, &IOleLink::SetSourceMoniker, source, IID_NULL);
    // Updating binds the source and takes its picture, so a source that can't be reached fails
    // here. Only the class goes into the storage now; the link's stream is written when it is
    // saved.
    const int32_t result = (*out)->Update();
    return keep_if_made(result < 0 ? result : storage->SetClass(COM_LINK_CLASS), out);
}

int32_t com_save_embedded(const Counted<IOleObject>& object, IStorage* storage) {
    const auto persistent = com_query<IPersistStorage>(object.get());
    KX_GUID class_id;
    int32_t result = com_invoke(persistent, &IPersist::GetClassID, &class_id);
    if (result >= 0)
        result = storage->SetClass(class_id);
    if (result >= 0)
        result = com_invoke(persistent, &IPersistStorage::Save, storage, false);
    // Told even after a failure, so that the object can leave its saving state.
    com_invoke(persistent, &IPersistStorage::SaveCompleted, nullptr);
    if (result >= 0 && !com_is_stand_in(object.get()))
        result = com_cache_picture(storage, DVASPECT_CONTENT, com_take_picture(object, DVASPECT_CONTENT));
    return result;
}

// --- What data objects offer -------------------------------------------------------------------------------

static std::optional<ComFormat> embedding_format(IDataObject* data) {
    // The order is the preference: an object that is already embedded comes before a source that
    // can be.
    for (const char16_t* name : {u"Embedded Object", u"Embed Source"}) {
        const ComFormat format = {.number = com_format_number(name), .medium = TYMED_ISTORAGE};
        if (com_invoke(Counted(data), &IDataObject::QueryGetData, format) == S_OK)
            return format;
    }
    return std::nullopt;
}

bool com_offers_embedding(IDataObject* data) {
    // A file counts as an offer too, but com_copy_embedding doesn't take it; such data needs
    // com_create_from_file.
    return embedding_format(data) || com_offered_file(data);
}

int32_t com_copy_embedding(IDataObject* data, IStorage* storage) {
    const std::optional<ComFormat> format = embedding_format(data);
    ComMedium medium;
    int32_t result =
        format ? com_invoke(Counted(data), &IDataObject::GetData, *format, &medium) : DV_E_FORMATETC;
    if (result < 0)
        return result;
    // The giver may answer with another kind of medium than was asked for. The storage belongs to
    // the medium, so it is copied before the release.
    result = medium.kind == TYMED_ISTORAGE ? medium.storage->CopyTo(storage) : DV_E_FORMATETC;
    com_medium_release(&medium);
    return result;
}

std::optional<std::string> com_offered_bytes(IDataObject* data, const ComFormat& format) {
    ComMedium medium;
    if (com_invoke(Counted(data), &IDataObject::GetData, format, &medium) < 0)
        return std::nullopt;
    std::optional<std::string> bytes;
    // These kinds hold their data in a block. Others give nullopt, and the medium is released in
    // both cases.
    if (medium.kind & (TYMED_HGLOBAL | TYMED_GDI | TYMED_MFPICT))
        bytes = com_block_bytes(medium.block);
    com_medium_release(&medium);
    return bytes;
}

static std::u16string text_of(const std::string& bytes) {
    return ShrEncoding(ShrEncoding::UTF16LE).decode(bytes);
}

std::optional<std::u16string> com_offered_file(IDataObject* data) {
    const auto bytes = com_offered_bytes(data, {com_format_number(u"FileName")});
    // Going through c_str ends the name at its first zero, as the block may be longer than the
    // text.
    return bytes ? std::optional(text_of(*bytes).c_str()) : std::nullopt;
}

// The data object writes the link's name into a stream that is provided here, in a scratch storage
// in memory.
std::optional<ComMoniker> com_offered_link(IDataObject* data) {
    const ComFormat format = {.number = com_format_number(COM_LINK_SOURCE_FORMAT), .medium = TYMED_ISTREAM};
    Counted<IStorage> scratch;
    Counted<IStream> stream;
    if (com_storage_open(nullptr, COM_NEW_STORAGE, &scratch) < 0 ||
        scratch->CreateStream(COM_LINK_SOURCE_FORMAT, COM_NEW_STORAGE, stream.receive()) < 0)
        return std::nullopt;
    ComMedium medium = {.kind = TYMED_ISTREAM, .stream = stream.get()};
    const bool is_given = com_invoke(Counted(data), &IDataObject::GetDataHere, format, &medium) >= 0;
    // The stream must be closed first, because com_read_stream opens it again and an element can't
    // be open twice.
    stream = nullptr;
    // Without a link of its own, data that offers a file gives a link to that file.
    const std::u16string name =
        is_given ? text_of(com_read_stream(scratch.get(), COM_LINK_SOURCE_FORMAT).value_or(""))
                 : com_offered_file(data).value_or(u"");
    ComMoniker source;
    return ComMoniker::parse_link_name(name, &source) < 0 ? std::nullopt : std::optional(source);
}
