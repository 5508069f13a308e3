#include "ole/floor/kxoleclipboard.h"

#include "com/com_embedding.h"
#include "shr/text/shr_encoding.h"

const KXOLE_FORMATS& KXOLE_Formats() {
    static const KXOLE_FORMATS formats;
    return formats;
}

static bool is_descriptor(const ComFormat& format) {
    return format.number == KXOLE_Formats().object_descriptor && format.medium == TYMED_HGLOBAL;
}

static bool is_object(const ComFormat& format) {
    return format.number == KXOLE_Formats().embedded_object && format.medium == TYMED_ISTORAGE;
}

static bool is_text(const ComFormat& format) {
    return format.number == CF_UNICODETEXT && format.medium == TYMED_HGLOBAL;
}

static std::span<const ComFormat> offered_formats(bool with_link) {
    constexpr size_t LINK_FORMATS = 2;
    const KXOLE_FORMATS& known = KXOLE_Formats();
    static const ComFormat formats[] = {{.number = known.object_descriptor},
                                        {.number = known.embedded_object, .medium = TYMED_ISTORAGE},
                                        {.number = CF_METAFILEPICT, .medium = TYMED_MFPICT},
                                        {.number = CF_BITMAP, .medium = TYMED_GDI},
                                        {.number = CF_UNICODETEXT},
                                        {.number = known.link_source, .medium = TYMED_ISTORAGE},
                                        {.number = known.link_source_descriptor}};
    return {formats, std::size(formats) - (with_link ? 0 : LINK_FORMATS)};
}

static int32_t give_block(std::string_view bytes, ComMedium* out) {
    ComBlock* block = com_block_copy(bytes);
    if (block)
        *out = {.kind = TYMED_HGLOBAL, .block = block};
    return block ? S_OK : E_FAIL;
}

int32_t KXOLECLIPBOARDDATAOBJECT::SetClipboard(Counted<IDataObject> data, Counted<IStorage> storage,
                                               ComOwnedBlock descriptor, bool offers_link) {
    if (!data || !storage)
        return E_FAIL;
    const Counted object(new KXOLECLIPBOARDDATAOBJECT);
    object->data_ = std::move(data);
    object->storage_ = std::move(storage);
    object->descriptor_ = std::move(descriptor);
    object->offers_link_ = offers_link;
    return com_clipboard_set(object.get());
}

bool KXOLECLIPBOARDDATAOBJECT::IsSet() {
    return dynamic_cast<KXOLECLIPBOARDDATAOBJECT*>(com_clipboard_get().get());
}

// In UTF-16, with its terminator.
int32_t KXOLECLIPBOARDDATAOBJECT::type_name(std::string* bytes) const {
    const auto object = com_query<IOleObject>(data_.get());
    if (!object)
        return E_NOINTERFACE;
    char16_t* given = nullptr;
    const int32_t result = com_guarded([&] { return object->GetUserType(USERCLASSTYPE_FULL, &given); });
    const ComOwnedName name(given);
    *bytes = ShrEncoding(ShrEncoding::UTF16LE).encode(std::u16string(name ? name.get() : u"") + u'\0');
    return result;
}

int32_t KXOLECLIPBOARDDATAOBJECT::QueryInterface(const KX_GUID& interface, void** out) {
    if (ComObject::QueryInterface(interface, out) >= 0)
        return S_OK;
    return com_guarded([&] { return data_->QueryInterface(interface, out); });
}

int32_t KXOLECLIPBOARDDATAOBJECT::QueryGetData(const ComFormat& format) {
    if (is_descriptor(format) || is_object(format) || is_text(format))
        return S_OK;
    return com_guarded([&] { return data_->QueryGetData(format); });
}

int32_t KXOLECLIPBOARDDATAOBJECT::GetData(const ComFormat& format, ComMedium* out) {
    *out = {};
    if (QueryGetData(format) != S_OK)
        return DV_E_FORMATETC;
    if (is_descriptor(format))
        return give_block(com_block_bytes(descriptor_.get()), out);
    if (is_text(format)) {
        std::string name;
        const int32_t result = type_name(&name);
        return result < 0 ? result : give_block(name, out);
    }
    if (is_object(format)) {
        Counted<IStorage> copy;
        int32_t result = com_storage_open(nullptr, COM_NEW_STORAGE | STGM_DELETEONRELEASE, &copy);
        if (result >= 0)
            result = storage_->CopyTo(copy.get());
        if (result >= 0)
            *out = {.kind = TYMED_ISTORAGE, .storage = copy.detach()};
        return result;
    }
    if (format.number == CF_METAFILEPICT || format.number == CF_BITMAP)
        return com_guarded([&] { return data_->GetData(format, out); });
    return E_FAIL;
}

int32_t KXOLECLIPBOARDDATAOBJECT::GetDataHere(const ComFormat& format, ComMedium* medium) {
    if (!is_object(format) && !is_descriptor(format) && !is_text(format))
        return com_guarded([&] { return data_->GetDataHere(format, medium); });
    if (medium->kind != format.medium || !medium->block)
        return E_FAIL;
    if (is_object(format))
        return storage_->CopyTo(medium->storage);

    std::string bytes(com_block_bytes(descriptor_.get()));
    if (is_text(format)) {
        if (const int32_t result = type_name(&bytes); result < 0)
            return result;
        if (!com_block_resize(medium->block, bytes.size()))
            return E_FAIL;
    }
    const std::span<char> room = com_block_lock(medium->block);
    bytes.copy(room.data(), room.size());
    return S_OK;
}

int32_t KXOLECLIPBOARDDATAOBJECT::EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) {
    com_give(direction == DATADIR_GET ? new KXENUMFORMATETC(this, offered_formats(offers_link_)) : nullptr,
             out);
    return *out ? S_OK : E_FAIL;
}

int32_t KXOLECLIPBOARDDATAOBJECT::GetCanonicalFormatEtc(const ComFormat& format, ComFormat* out) {
    return com_guarded([&] { return data_->GetCanonicalFormatEtc(format, out); });
}

int32_t KXOLECLIPBOARDDATAOBJECT::DAdvise(const ComFormat& format, uint32_t flags, KX_UNKNOWN* sink,
                                          uint32_t* cookie) {
    return com_guarded([&] { return data_->DAdvise(format, flags, sink, cookie); });
}

int32_t KXOLECLIPBOARDDATAOBJECT::DUnadvise(uint32_t cookie) {
    return com_guarded([&] { return data_->DUnadvise(cookie); });
}

int32_t KXOLECLIPBOARDDATAOBJECT::EnumDAdvise(KX_UNKNOWN** out) {
    return com_guarded([&] { return data_->EnumDAdvise(out); });
}
