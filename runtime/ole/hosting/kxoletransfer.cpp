// Data in and out of a control's object, and the object itself on the clipboard and in a drag.
#include "numbers/texts.h"
#include "ole/floor/kxoleclipboard.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxolecontroldialogs.h"
#include "ole/hosting/kxoledescriptor.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

// --- Data --------------------------------------------------------------------------------------------------

// An object that has to be run for the work is closed again.
static int32_t while_running(const Counted<IOleObject>& object, const auto& work) {
    const bool was_running = com_is_running(object);
    com_run(object);
    const int32_t code = work();
    if (!was_running)
        com_invoke(object, &IOleObject::Close, OLECLOSE_SAVEIFDIRTY);
    return code;
}

int32_t KXOLECONTROL::GetData(uint16_t format, std::string* bytes) {
    const auto data = com_query<IDataObject>(content_.object.get());
    if (!data)
        return roi::gives_no_data;
    return while_running(Object(), [&] {
        auto given = com_offered_bytes(data.get(), {format});
        if (given)
            *bytes = std::move(*given);
        return given ? 0 : roi::data_not_given;
    });
}

int32_t KXOLECONTROL::SetData(uint16_t format, std::string_view bytes) {
    const auto data = com_query<IDataObject>(content_.object.get());
    if (!data)
        return roi::takes_no_data;
    return while_running(Object(), [&] {
        const ComOwnedBlock block(com_block_copy(bytes));
        ComMedium medium = {.kind = TYMED_HGLOBAL, .block = block.get()};
        if (!block || com_invoke(data, &IDataObject::SetData, {format}, &medium, false) < 0)
            return roi::data_not_set;
        com_invoke(data, &IOleObject::Update);
        return 0;
    });
}

// --- The clipboard -----------------------------------------------------------------------------------------

bool KXOLECONTROL::CanPaste() const {
    return contents_allowed != enums::omcontentsallowed::containslinkedonly &&
           com_offers_embedding(com_clipboard_get().get());
}

bool KXOLECONTROL::CanPasteLink() const {
    return contents_allowed != enums::omcontentsallowed::containsembeddedonly &&
           com_offered_link(com_clipboard_get().get());
}

// The clipboard gets an object of its own, which later changes don't reach.
int32_t KXOLECONTROL::ClipboardCopy() {
    Counted<IStorage> image;
    if (const int32_t code = make_image(&image))
        return code;
    const std::string descriptor = KXOLE_BuildObjectDescriptor(KXOLE_GetObjectDescriptorFromObject(
        Object(), application_name_, is_icon() ? DVASPECT_ICON : DVASPECT_CONTENT));
    KXOLECONTENT snapshot;
    const Counted<IStorage> copy = KXOLE_CopyOfStorage(*image);
    const auto data =
        copy && !snapshot.Load(copy, nullptr) ? com_query<IDataObject>(snapshot.object.get()) : nullptr;
    if (!data)
        return roi::no_snapshot;
    const int32_t result = KXOLECLIPBOARDDATAOBJECT::SetClipboard(
        data, image, ComOwnedBlock(com_block_copy(descriptor)), snapshot.IsLink());
    return result < 0 ? roi::clipboard_not_set : 0;
}

int32_t KXOLECONTROL::ClipboardCut() {
    const int32_t code = ClipboardCopy();
    return code ? code : Close();
}

int32_t KXOLECONTROL::take(IDataObject* data, bool as_link) {
    KXOLECONTENT fresh;
    return Adopt(fresh.CreateFromData(data, as_link, sites_.client), fresh);
}

int32_t KXOLECONTROL::ClipboardPaste(bool as_link) {
    const Counted<IDataObject> data = com_clipboard_get();
    const bool is_offered =
        as_link ? com_offered_link(data.get()).has_value() : com_offers_embedding(data.get());
    return is_offered ? take(data.get(), as_link) : roi::nothing_to_paste;
}

int32_t KXOLECONTROL::ClipboardPasteSpecial(WsWindow owner) {
    const Counted<IDataObject> data = com_clipboard_get();
    KXOLE_PASTECHOICE choice = {com_offers_embedding(data.get()), com_offered_link(data.get()).has_value()};
    if (!choice.can_embed && !choice.can_link)
        return roi::nothing_to_paste;
    const auto descriptor = KXOLE_GetObjectDescriptorFromData(data.get()).value_or(KXOLE_OBJECTDESCRIPTOR{});
    if (!KXOLE_PasteSpecialDialog(owner ? owner : Site()->GetFrameWindow(), descriptor, &choice))
        return roi::cancelled;
    const int32_t code = take(data.get(), choice.as_link);
    return code || !choice.as_icon ? code : SetDisplayType(enums::omdisplaytype::displayasicon);
}

// --- Dragging ----------------------------------------------------------------------------------------------

namespace {

// An object as it was when its drag began.
class KXOLEXFEROBJ final : public ComDataSource {
public:
    KXOLEXFEROBJ(Counted<IStorage> image, const Counted<IOleObject>& object, const WsSurface& icon)
        : image_(std::move(image)), blocks_{
                                        KXOLE_BuildObjectDescriptor(KXOLE_GetObjectDescriptorFromObject(
                                            object, kx_message(texts::ole_default_source), DVASPECT_CONTENT)),
                                        ws_encode_png(com_take_picture(object, DVASPECT_CONTENT)),
                                        ws_encode_png(icon)} {
        formats_ = {{.number = KXOLE_Formats().embedded_object, .medium = TYMED_ISTORAGE},
                    {.number = KXOLE_Formats().object_descriptor},
                    {.number = CF_METAFILEPICT, .medium = TYMED_MFPICT},
                    {.number = CF_METAFILEPICT, .aspect = DVASPECT_ICON, .medium = TYMED_MFPICT}};
    }

    int32_t GetData(const ComFormat& format, ComMedium* out) override {
        *out = {};
        const std::optional<size_t> position = position_of(format);
        if (!position)
            return DV_E_FORMATETC;
        if (ComBlock* block = *position ? com_block_copy(blocks_[*position - 1]) : nullptr)
            *out = {.kind = formats_[*position].medium, .block = block};
        else if (Counted<IStorage> copy = *position ? nullptr : KXOLE_CopyOfStorage(*image_))
            *out = {.kind = TYMED_ISTORAGE, .storage = copy.detach()};
        return out->kind == TYMED_NULL ? E_OUTOFMEMORY : S_OK;
    }

private:
    const Counted<IStorage> image_;
    const std::array<std::string, 3> blocks_; // of the formats after the first
};

// A source that can't be moved is copied.
uint32_t effect_of(uint32_t keys, uint32_t allowed) {
    if (keys & MK_CONTROL)
        return allowed & (keys & MK_SHIFT ? DROPEFFECT_LINK : DROPEFFECT_COPY);
    return allowed & (allowed & DROPEFFECT_MOVE ? DROPEFFECT_MOVE : DROPEFFECT_COPY);
}

} // namespace

class KXOLECONTROL::KXIOLEDROPTARGET final : public SiteObject<IDropTarget> {
public:
    using SiteObject::SiteObject;

    int32_t DragEnter(IDataObject*, uint32_t keys, WsPoint, uint32_t* effect) override {
        const auto control = hold();
        has_entered_ = !control->is_dragging_ && control->notify(KXROI_NOTICE::DragEnter);
        *effect = has_entered_ ? effect_of(keys, *effect) : DROPEFFECT_NONE;
        if (const WsWindow window = has_entered_ ? control->Site()->GetControlWindow() : 0) {
            ws_bring_to_top(window);
            ws_update_window(window);
        }
        return S_OK;
    }
    int32_t DragOver(uint32_t keys, WsPoint, uint32_t* effect) override {
        *effect = has_entered_ && hold()->notify(KXROI_NOTICE::DragWithin) ? effect_of(keys, *effect)
                                                                           : DROPEFFECT_NONE;
        return S_OK;
    }
    int32_t DragLeave() override {
        if (std::exchange(has_entered_, false))
            hold()->notify(KXROI_NOTICE::DragLeave);
        return S_OK;
    }
    int32_t Drop(IDataObject* data, uint32_t keys, WsPoint, uint32_t* effect) override {
        const auto control = hold();
        const uint32_t chosen = effect_of(keys, std::exchange(*effect, DROPEFFECT_NONE));
        control->Site()->EndDragCursor();
        if (!std::exchange(has_entered_, false) || !chosen || control->take(data, chosen == DROPEFFECT_LINK))
            return E_FAIL;
        *effect = chosen;
        return S_OK;
    }

private:
    bool has_entered_ = false;
};

class KXOLECONTROL::KXIOLEDROPSOURCE final : public SiteObject<IDropSource> {
public:
    using SiteObject::SiteObject;

    int32_t QueryContinueDrag(bool escape, uint32_t keys) override {
        if (escape)
            return DRAGDROP_S_CANCEL;
        return keys & MK_LBUTTON ? S_OK : DRAGDROP_S_DROP;
    }
    int32_t GiveFeedback(uint32_t effect) override {
        return effect && control_.Site()->SetDragCursor() ? S_OK : DRAGDROP_S_USEDEFAULTCURSORS;
    }
};

void KXOLECONTROL::add_drag_sites() {
    sites_.drop_target = add_site<KXIOLEDROPTARGET>();
    sites_.drop_source = add_site<KXIOLEDROPSOURCE>();
}

int32_t KXOLECONTROL::SetIsDropTarget(bool is_target) {
    is_drop_target_ = is_target;
    const WsWindow window = Site()->GetControlWindow();
    com_set_drop_target(window, is_target ? sites_.drop_target : nullptr);
    return window || !is_target ? 0 : roi::no_drop_window;
}

int32_t KXOLECONTROL::DoDragDrop() {
    Counted<IStorage> image;
    if (const int32_t code = make_image(&image))
        return code;
    const KXOLE_RAISED dragging(is_dragging_);
    const Counted<IOleObject> object = Object();
    const Counted<IDataObject> data = new KXOLEXFEROBJ(image, object, icon());
    uint32_t effect = DROPEFFECT_NONE;
    com_drag(Site()->GetControlWindow(), data.get(), sites_.drop_source, DROPEFFECT_COPY | DROPEFFECT_MOVE,
             &effect);
    Site()->EndDragCursor();
    if (effect != DROPEFFECT_MOVE)
        return effect ? 0 : roi::drag_cancelled;
    if (Object() == object)
        Close();
    return roi::dropped_as_move;
}
