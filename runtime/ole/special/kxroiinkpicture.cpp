/*
 * Lets one OLE control serve many cells with Ink pictures. Two pictures share the work: the active
 * one sits in the control and takes the pen, and the unseen one draws the cells that aren't
 * active. Both hang on the control's fallback, where each call finds them again, so an insertion
 * must come first. An activation loads a cell and records its identity, by which painting skips
 * that cell and saving labels the ink. Events of the active picture go through a sink to the
 * document window and the site.
 */
#include "ole/special/kxroispecial.h"

#include "com/com_classes.h"
#include "ink/ink_picture.h"
#include "ole/hosting/kxolecontrol.h"
#include "ws/draw/ws_icon.h"

namespace {

constexpr int32_t ACTIVE_IN_PLACE = 2, INK_NOT_CREATED = -6205;

// What can't be loaded is cleared, because the picture may still hold the content of the cell
// before.
void load(CKXInkPicture& picture, const KXROI_INKCELL& cell) {
    if (cell.picture.empty() || !picture.LoadPicture(cell.picture))
        picture.ClearPicture();
    if (!picture.LoadInk(cell.ink))
        picture.ClearInk();
}

// The id lets com_query tell an InkPicture from whatever else a control may have as its fallback;
// for the others InkPicture::of gives null.
struct InkPictureMark : KX_UNKNOWN {
    static constexpr KX_GUID IID = {0x4B58494E, 0x4B50, 0x4943, {}};
};

// What a control keeps for its Ink picture. It is the control's fallback, and so goes with the object.
class InkPicture final : public ComObject<InkPictureMark> {
public:
    InkPicture(KXOLECONTROL& control, Counted<CKXInkPicture> shown, Counted<CKXInkPicture> unseen)
        : active(std::move(shown)), painter(std::move(unseen)), control_(control) {
        active->FindConnectionPoint(CKXInkPicture::EVENTS.interface, point_.receive());
        point_->Advise(new KXInkPicEventSink(control), &cookie_);
    }
    ~InkPicture() override { point_->Unadvise(cookie_); }

    static Counted<InkPicture> of(KXOLECONTROL* control) {
        return control ? com_query<InkPicture>(control->fallback.get()) : nullptr;
    }

    // Nothing happens while the picture is disabled or a button is down in it, so a stroke that is
    // being drawn isn't replaced by a load.
    int32_t activate(const KXROI_INKCELL& cell, const KXROI_ACTIVATION& request) {
        if (!is_enabled || is_pen_down)
            return 0;
        if (request.kind == enums::oleverbkind::oledeactivate)
            return control_.InPlaceDeactivate(false);
        std::optional<int32_t> verb = KXROI_VerbOf(request);
        if (!verb && request.kind != KXROI_RELOAD_INK)
            return roi::bad_activation_kind;
        // A second part of 0 in the identity means that no cell is active. The first show then
        // becomes an in-place activation and the caller gets 2; a show that moves on from another
        // cell gives 0.
        if (verb == OLEIVERB_SHOW && !identity.second)
            verb = OLEIVERB_INPLACEACTIVATE;
        // The cell is loaded before the verb, so the picture doesn't appear with the ink of the
        // former cell.
        load(*active, cell);
        if (!verb)
            return 0;

        control_.DoVerb(*verb);
        if (verb == OLEIVERB_HIDE) {
            // This makes the next show an in-place activation again.
            identity.second = 0;
            return 0;
        }
        // The result of DoVerb isn't looked at; a picture without a window tells that the verb
        // failed.
        if (!active->get_hWnd())
            return roi::verb_failed;
        if (const WsRect place = KXROI_PixelsOf(request.place); place.width())
            control_.InPlaceSetObjectRects(place, place);
        identity = cell.identity;
        return verb == OLEIVERB_INPLACEACTIVATE ? ACTIVE_IN_PLACE : 0;
    }

    // A printer gets the strokes themselves.
    void paint(KXROI_INKPAINT& request) const {
        const KXROI_SHOW& target = request.target;
        const WsRect all = WsRect::of(target.rect.size());
        // The active cell is shown by the control itself, so it isn't drawn a second time.
        if (request.cell.identity == identity || !WsSurface::possible(all.size()))
            return;
        // A picture is taken anew when the size differs: a cache of 100 by 40 serves a target of
        // 100 by 40, but not one of 120 by 40. An emptied cache is filled again in the same way.
        if (target.is_printing || request.cache.size() != all.size()) {
            load(*painter, request.cell);
            painter->SetObjectRects(all, all);
            if (target.is_printing)
                return void(painter->Draw(DVASPECT_CONTENT, target.dc, target.rect));
            request.cache = com_take_picture(painter.get(), DVASPECT_CONTENT);
        }
        ws_draw_surface(target.dc, target.rect, request.cache);
    }

    // Back color and sizing also change how the other cells look, so they go to both pictures. The
    // rest goes to the active one alone.
    void update(KXROI_INKPROPERTY property, int32_t value) {
        using enum KXROI_INKPROPERTY;
        switch (property) {
        case BackColor: painter->put_BackColor(value); return active->put_BackColor(value);
        case SizeMode:
            painter->put_SizeMode(CKXInkPicture::Sizing{value});
            return active->put_SizeMode(CKXInkPicture::Sizing{value});
        case Enabled: is_enabled = value; return active->put_Enabled(value);
        case CollectionMode: return active->put_CollectionMode(CKXInkPicture::Collection{value});
        case DynamicRendering: return active->put_DynamicRendering(value);
        case EditingMode: return active->put_EditingMode(CKXInkPicture::Editing{value});
        case EraserMode: return active->put_EraserMode(CKXInkPicture::Eraser{value});
        case EraserWidth: return active->put_EraserWidth(value);
        case SupportHighContrastInk: return active->put_SupportHighContrastInk(value);
        case InkEnabled: return active->put_InkEnabled(value);
        case MarginX: return active->put_MarginX(value);
        case MarginY: return active->put_MarginY(value);
        case MousePointer: return active->put_MousePointer(value ? ws_stock_cursor(value) : 0);
        case InkAntiAliased: return active->put_InkAntiAliased(value);
        case IgnorePressure: return active->put_IgnorePressure(value);
        case InkColor: return active->put_InkColor(value);
        case InkHeight: return active->put_InkHeight(value);
        case InkWidth: return active->put_InkWidth(value);
        case PenTip: return active->put_PenTip(value ? InkTip::Rectangle : InkTip::Ball);
        case InkTransparency: return active->put_InkTransparency(value);
        }
    }

    const Counted<CKXInkPicture> active;
    const Counted<CKXInkPicture> painter; // It never has a window.
    KXROI_INKIDENTITY identity;           // of the cell in which the first is active
    bool is_enabled = true;
    // Set when a button goes down, and cleared when it goes up or a stroke is finished.
    bool is_pen_down = false;

private:
    // It passes the buttons on to the document window, and the ink to the site.
    class KXInkPicEventSink final : public ComDispatchObject<KXInkPicEventSink> {
    public:
        explicit KXInkPicEventSink(KXOLECONTROL& control)
            : ComDispatchObject(handlers()), control_(control) {}

    private:
        enum MouseArgument { BUTTON, KEYS, X, Y };

        static ComMembers handlers() {
            constexpr ComParameter ANY = {u"", VT_VARIANT}, NUMBER = {u"", VT_I4};
            constexpr InkEventIds IDS = CKXInkPicture::EVENTS;
            static const std::initializer_list<ComParameter> MOUSE = {NUMBER, NUMBER, NUMBER, NUMBER, ANY},
                                                             STROKE = {ANY, ANY, ANY};
            static const ComMember ALL[] = {
                {IDS.mouse_down, u"MouseDown", DISPATCH_METHOD, VT_VOID, MOUSE,
                 on_button<true, WM_LBUTTONDOWN, WM_RBUTTONDOWN>},
                {IDS.mouse_up, u"MouseUp", DISPATCH_METHOD, VT_VOID, MOUSE,
                 on_button<false, WM_LBUTTONUP, WM_RBUTTONUP>},
                {IDS.stroke, u"Stroke", DISPATCH_METHOD, VT_VOID, STROKE, on_stroke},
            };
            return ALL;
        }

        // One template serves both events: IS_DOWN is the new state of the pen, and LEFT and RIGHT
        // are the messages to post for the two buttons.
        template <bool IS_DOWN, uint32_t LEFT, uint32_t RIGHT>
        static int32_t on_button(void* self, ComVariant* mouse, ComVariant*) {
            KXOLECONTROL& control = of(self).control_;
            const Counted<InkPicture> ink = InkPicture::of(&control);
            if (!ink)
                return S_OK;
            ink->is_pen_down = IS_DOWN;
            const WsWindow document = control.Site()->GetDocumentWindow();
            // The event tells the position in the picture's window, but the message needs it in
            // the document's.
            const WsPoint point = ws_map_point(ink->active->get_hWnd(), document, {mouse[X].i4, mouse[Y].i4});
            // The message is posted, not sent, so the document window doesn't handle it within the
            // event.
            if (document && (mouse[BUTTON].i4 == INK_LEFT_BUTTON || mouse[BUTTON].i4 == INK_RIGHT_BUTTON))
                ws_post(document, mouse[BUTTON].i4 == INK_LEFT_BUTTON ? LEFT : RIGHT, 0, ws_pack(point));
            return S_OK;
        }

        static int32_t on_stroke(void* self, ComVariant*, ComVariant*) {
            KXOLECONTROL& control = of(self).control_;
            if (const Counted<InkPicture> ink = InkPicture::of(&control))
                ink->is_pen_down = false;
            // The flag is cleared before the site hears of the ink, so an activation that the site
            // starts from there isn't turned away.
            KXROI_ControlSaveData_InkPic(&control);
            return S_OK;
        }

        KXOLECONTROL& control_;
    };

    // A plain reference, since the control owns this object through its fallback; a counted one
    // would keep both alive for ever.
    KXOLECONTROL& control_;
    Counted<IConnectionPoint> point_;
    uint32_t cookie_ = 0;
};

int32_t insert(KXOLECONTROL& control) {
    // The painter is created first, so a failure there leaves the control as it was. InsertChoice
    // then makes the active picture as the control's content, and the new fallback ties the two
    // together.
    Counted<CKXInkPicture> painter;
    if (com_create(CKXInkPicture::CLASS, nullptr, CLSCTX_INPROC_SERVER, CKXInkPicture::IID,
                   com_receive(painter)) < 0)
        return INK_NOT_CREATED;
    if (const int32_t code =
            control.InsertChoice({.kind = KXROI_INSERTCHOICE::Control, .class_id = CKXInkPicture::CLASS}, {}))
        return code;
    const Counted<CKXInkPicture> active = com_query<CKXInkPicture>(control.Object().get());
    if (!active)
        return INK_NOT_CREATED;
    control.fallback = new InkPicture(control, active, painter);
    active->InPlaceDeactivate(); // It has no cell yet.
    return 0;
}

// Does the work for a control that has an Ink picture, and holds both meanwhile.
int32_t with_ink(KXOLECONTROL* control, const std::function<int32_t(InkPicture&)>& work) {
    const Counted hold(control);
    const Counted<InkPicture> ink = InkPicture::of(control);
    // A control without an Ink picture isn't an error: the work is left out and the code is 0.
    return KXROI_Result(!control ? roi::no_control : ink ? work(*ink) : 0);
}

} // namespace

int32_t KXROI_ControlInsert_InkPic(KXROICONTROL* control) {
    const Counted hold(control);
    return KXROI_Result(control ? insert(*control) : roi::no_control);
}

int32_t KXROI_ControlActivate_InkPic(KXROICONTROL* control, const KXROI_INKCELL& cell,
                                     const KXROI_ACTIVATION& request) {
    return with_ink(control, [&](InkPicture& ink) { return ink.activate(cell, request); });
}

int32_t KXROI_ControlUpdate_InkPic(KXROICONTROL* control, KXROI_INKPROPERTY property, int32_t value) {
    return with_ink(control, [&](InkPicture& ink) {
        ink.update(property, value);
        return 0;
    });
}

int32_t KXROI_ControlShow_InkPic(KXROICONTROL* control, KXROI_INKPAINT& request) {
    return with_ink(control, [&](InkPicture& ink) {
        ink.paint(request);
        return 0;
    });
}

int32_t KXROI_ControlSaveData_InkPic(KXROICONTROL* control) {
    return with_ink(control, [&](InkPicture& ink) {
        // The ink goes out under the identity that the last activation recorded, not under one
        // that the caller names.
        control->Site()->OnInkData(ink.identity,
                                   ink.active->SaveInk(InkFormat::Serialized, InkCompression::Default));
        return 0;
    });
}

bool KXROI_ControlSaveInk_InkPic(KXROICONTROL* control, std::u16string_view file, InkFormat format,
                                 InkCompression compression) {
    // The answer is a plain bool, and it is false for a null control and for one without an Ink
    // picture.
    const Counted<InkPicture> ink = InkPicture::of(control);
    return ink && ink->active->SaveInk(file, format, compression);
}

bool KXROI_ControlSavePicture_InkPic(KXROICONTROL* control, std::u16string_view file, int32_t format,
                                     bool with_ink) {
    const Counted<InkPicture> ink = InkPicture::of(control);
    return ink && ink->painter->SavePicture(file, with_ink, format);
}
