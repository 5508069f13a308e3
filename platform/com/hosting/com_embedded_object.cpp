/*
 * Gives embedded objects their common behaviour: class, name, size, client site, notices and a
 * picture as data. A change marks the object dirty and tells the data sinks and then the view
 * sink; a completed save clears the mark. Closing may first ask the site to save. The mark
 * therefore links changed, SaveCompleted and Close.
 */
#include "com/com_embedded_object.h"

#include "com/com_classes.h"

int32_t ComEmbeddedObject::SetClientSite(IOleClientSite* site) {
    site_ = site;
    return S_OK;
}

// Only OLECLOSE_SAVEIFDIRTY saves; with another option the changes are not saved. The sinks hear
// of the end after the saving.
int32_t ComEmbeddedObject::Close(ComCloseOption option) {
    if (option == OLECLOSE_SAVEIFDIRTY && is_dirty_)
        com_invoke(site_, &IOleClientSite::SaveObject);
    tell(&IAdviseSink::OnClose);
    return S_OK;
}

int32_t ComEmbeddedObject::GetUserClassID(KX_GUID* out) {
    *out = class_id_;
    return S_OK;
}

int32_t ComEmbeddedObject::GetUserType(uint32_t form, char16_t** out) {
    // The short name is looked up only when asked for; without an entry the full name of the class
    // is given.
    const auto short_name = form == USERCLASSTYPE_SHORT
                                ? com_registry_text(com_class_key(class_id_) + u"\\AuxUserType\\2")
                                : std::nullopt;
    *out = com_alloc_name(short_name.value_or(com_user_type_of_class(class_id_)));
    return *out ? S_OK : E_OUTOFMEMORY;
}

int32_t ComEmbeddedObject::SetExtent(uint32_t, WsSize extent) {
    extent_ = extent;
    return S_OK;
}

int32_t ComEmbeddedObject::GetExtent(uint32_t aspect, WsSize* out) {
    *out = aspect == DVASPECT_CONTENT ? extent_ : WsSize{};
    return aspect == DVASPECT_CONTENT ? S_OK : OLE_E_BLANK;
}

int32_t ComEmbeddedObject::GetMiscStatus(uint32_t, uint32_t* out) {
    *out = status_;
    return S_OK;
}

int32_t ComEmbeddedObject::SetAdvise(uint32_t, IAdviseSink* sink) {
    view_sink_ = sink;
    return S_OK;
}

int32_t ComEmbeddedObject::SaveCompleted(IStorage* storage) {
    // A null storage leaves the object dirty. com_save_embedded passes null, so writing a copy
    // that way doesn't count as saving the object.
    if (storage && std::exchange(is_dirty_, false))
        tell(&IAdviseSink::OnSave);
    return S_OK;
}

void ComEmbeddedObject::changed() {
    // A sink may let go of the last reference to this object while it is being told, so one is
    // held until the end.
    const Counted<IOleObject> hold(this);
    is_dirty_ = true;
    for (const Counted<IAdviseSink>& sink : data_sinks_.all())
        com_invoke(sink, &IAdviseSink::OnDataChange);
    com_invoke(view_sink_, &IAdviseSink::OnViewChange);
}

void ComEmbeddedObject::tell(int32_t (IAdviseSink::*news)()) {
    for (const Counted<IAdviseSink>& sink : sinks_.all())
        com_invoke(sink, news);
}

// --- Its picture as data -----------------------------------------------------------------------------------

static constexpr ComFormat PICTURE[] = {{.number = CF_METAFILEPICT, .medium = TYMED_MFPICT}};

int32_t ComEmbeddedObject::QueryGetData(const ComFormat& format) {
    return format == PICTURE[0] ? S_OK : DV_E_FORMATETC;
}

int32_t ComEmbeddedObject::GetData(const ComFormat& format, ComMedium* out) {
    *out = {};
    if (format != PICTURE[0])
        return DV_E_FORMATETC;
    const WsSurface picture = com_take_picture(static_cast<IOleObject*>(this), format.aspect);
    // Without a picture, or without a block for it, the medium stays empty and the answer is
    // OLE_E_BLANK.
    if (ComBlock* block = picture.empty() ? nullptr : com_block_copy(ws_encode_png(picture)))
        *out = {.kind = TYMED_MFPICT, .block = block};
    return out->block ? S_OK : OLE_E_BLANK;
}

int32_t ComEmbeddedObject::EnumFormatEtc(uint32_t direction, IEnumFORMATETC** out) {
    IOleObject* const self = this;
    com_give(direction == DATADIR_GET ? new KXENUMFORMATETC(self, PICTURE) : nullptr, out);
    return *out ? S_OK : E_NOTIMPL;
}
