#include "ole/hosting/window/fnolesite.h"

#include "h/obhost.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnunits.h"
#include "host/menus/fnmenuitem.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnolewindow.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

// --- Finding -----------------------------------------------------------------------------------------------

Counted<KXROICONTROL> FN_OleControlOf(const FN_CTLDATA& ctl) {
    const FN_OLE_STATE* state = ctl.classExt.find<FN_OLE_STATE>();
    return state ? state->control : nullptr;
}

Counted<KXROICONTROL> FN_OleControlOfInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl ? FN_OleControlOf(*ctl) : nullptr;
}

WsWindow FN_OleFrameWindow(WsWindow window) {
    return ws_top_level(window);
}

WsWindow FN_OleDocumentWindow(WsWindow window) {
    const WsWindow frame = FN_OleFrameWindow(window), client = FN_FrameClient(frame);
    while (client && window && window != frame && ws_parent(window) != client)
        window = ws_parent(window);
    return client ? window : frame;
}

void FN_OleSetStorageField(COB_THIS* ctx, OB_OBJECT* control, OB_OBJECT* storage) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, control);
    if (ctl && ctl->is(classes::olecontrol))
        ob_set_obinst_field(ctx, control, fields::olecontrol::parentstorage, storage);
}

// --- The site ----------------------------------------------------------------------------------------------

namespace {

constexpr WsRect without(const WsRect& rect, const WsRect& widths) {
    return {rect.left + widths.left, rect.top + widths.top, rect.right - widths.right,
            rect.bottom - widths.bottom};
}

// A descriptor that has been freed has no window and no instance, so all that is asked of it fails quietly.
class KXROIControlSite_RT final : public IROIControlSite {
public:
    explicit KXROIControlSite_RT(FN_CTLDATA& ctl) : ctl_(ctl.shared_from_this()) {}

    bool IsDesignMode() override { return ctl_->data<FN_OLE_DATA>().design_mode; }
    WsWindow GetControlWindow() override { return ctl_->hwnd; }
    WsWindow GetDocumentWindow() override { return FN_OleDocumentWindow(ctl_->hwnd); }
    WsWindow GetFrameWindow() override { return FN_OleFrameWindow(ctl_->hwnd); }
    bool IsMDIFrame() override {
        const FN_WNDINFO* frame = FN_ActObjWindowInfo(GetFrameWindow());
        return frame && frame->kind == FN_WNDKIND::Frame;
    }

    WsRect GetPosRect() override { return ws_client_rect(ctl_->hwnd); }
    WsRect GetClipRect() override {
        return without(ws_client_rect(GetDocumentWindow()), state().document_border);
    }

    WsColor GetForeColor() override { return FN_ResMapColor(ctl_->textColor); }
    WsColor GetBackColor() override { return FN_ResMapColor(ctl_->backColor); }
    std::optional<enums::alignment> GetTextAlign() override { return ctl_->data<FN_OLE_DATA>().alignment; }

    void InvalidateControl() override { ws_invalidate(ctl_->hwnd); }
    bool Notify(KXROI_NOTICE notice) override {
        return FN_OleControlNotify(*ctl_, static_cast<uint16_t>(notice)) >= 0;
    }
    void PostNotice(KXROI_NOTICE notice) override {
        if (ctl_->hwnd)
            ws_post(ctl_->hwnd, FN_WM_OLE_NOTICE, 0, static_cast<intptr_t>(notice));
    }
    void OnObjectClosed() override { FN_OleSetStorageField(ctl_->context, ctl_->instance.get(), nullptr); }

    bool SetDragCursor() override {
        if (const std::u16string name = ctl_->fields().text(fields::omcontrol::dragicon);
            !drag_cursor_ && !name.empty())
            drag_cursor_ = FN_ResCopyIcon(FN_ResLoadIcon(ctl_->context, ctl_->hwnd, name));
        if (drag_cursor_)
            ws_set_cursor(drag_cursor_);
        return drag_cursor_;
    }
    void EndDragCursor() override { drag_cursor_ = {}; }

    void OnUIActivate() override { FN_OleSetInPlaceActive(*ctl_, true); }
    void OnUIDeactivate() override { FN_OleSetInPlaceActive(*ctl_, false); }
    void OnInPlaceWindowFocus(bool has_focus) override { FN_OleControlNoteFocus(*ctl_, has_focus); }

    // An object that only wants another size leaves its corner at 0, 0. Else it names a place in the document
    // window.
    void OnPosRectChange(const WsRect& position) override {
        using Class = fields::omcontrol;
        const WsRect outer = ws_rect_in_parent(ctl_->hwnd), inner = GetPosRect();
        const WsPoint from = ws_map_rect(ctl_->hwnd, GetDocumentWindow(), inner).origin();
        const WsPoint corner =
            position.origin() == WsPoint{} ? outer.origin() : outer.origin() + position.origin() - from;
        store(Class::x, corner.x, corner.y);
        store(Class::width, position.width() + outer.width() - inner.width(),
              position.height() + outer.height() - inner.height());
    }

    WsRect GetBorder(KXROI_BORDER which) override {
        const FN_CTLREF frame = client_for(which) ? FN_ActObjFromHwnd(GetFrameWindow()) : nullptr;
        return frame ? without(ws_client_rect(frame->hwnd), {0, 0, 0, FN_MicroHelpHeight(*frame)})
                     : ws_client_rect(GetDocumentWindow());
    }
    // The strips mustn't cover the control, nor push it out of the frame.
    bool RequestBorderSpace(KXROI_BORDER which, const WsRect& widths) override {
        const WsWindow client = client_for(which), area = client ? client : GetDocumentWindow();
        const WsRect control = ws_map_rect(0, area, ws_window_rect(ctl_->hwnd));
        if (!client)
            return area && without(ws_client_rect(area), widths).contains(control);
        const WsRect taken = state().frame_border;
        const WsSize room = ws_client_rect(client).size();
        return room.width + taken.left + taken.right - control.right >= widths.left + widths.right &&
               room.height + taken.top + taken.bottom - control.bottom >= widths.top + widths.bottom;
    }
    void SetBorderSpace(KXROI_BORDER which, const WsRect& widths) override {
        const WsWindow client = client_for(which);
        (client ? state().frame_border : state().document_border) = widths;
        ws_set_window_pos(client, 0, without(GetBorder(which), widths), SWP_NOZORDER | SWP_NOACTIVATE);
    }

    std::vector<KXROI_MENUENTRY> GetMenuEntries() override {
        std::vector<KXROI_MENUENTRY> entries;
        const FN_WNDINFO* document = FN_ActObjWindowInfo(GetDocumentWindow());
        for (const FN_MENUREF& item :
             document && document->menu ? FN_MenuItemsOfMenu(ctl_->context, document->menu) : FN_MENULIST()) {
            if (item->in_bar && item->visible && item->popup)
                entries.push_back({{.id = item->popup,
                                    .text = item->text,
                                    .submenu = item->popup,
                                    .state = item->flags & MF_GRAYED},
                                   item->fields().choice<enums::mergeoption>(fields::menu::mergeoption)});
        }
        return entries;
    }
    WsMenu GetOwnMenu() override {
        const FN_WNDINFO* sheet = FN_ActObjWindowInfo(FN_ActiveSheet(GetFrameWindow()));
        const FN_WNDINFO* shown = sheet && sheet->menu ? sheet : FN_ActObjWindowInfo(GetFrameWindow());
        return shown ? shown->menu : 0;
    }

private:
    FN_OLE_STATE& state() const { return ctl_->state<FN_OLE_STATE>(); }

    // The MDI client, if it is that which gives up the space.
    WsWindow client_for(KXROI_BORDER which) {
        return which == KXROI_BORDER::Frame && GetDocumentWindow() != GetFrameWindow()
                   ? FN_FrameClient(GetFrameWindow())
                   : 0;
    }

    void store(uint32_t first_field, int32_t across, int32_t down) const {
        ctl_->fields().set_integer(first_field, fn_units_across(across));
        ctl_->fields().set_integer(first_field + 1, fn_units_down(down));
        if (ctl_->instance)
            FN_FieldUpdate(ctl_->context, ctl_->instance.get(), first_field + 1, 0);
    }

    const FN_CTLREF ctl_; // The control lets go of its site when the descriptor is freed.
    WsOwned drag_cursor_;
};

} // namespace

Counted<IROIControlSite> FN_OleCreateSite(FN_CTLDATA& ctl) {
    return new KXROIControlSite_RT(ctl);
}
