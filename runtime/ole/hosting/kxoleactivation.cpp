// Verbs, and the object that is active in place: its window, its tools and its menus.
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxolecontroldialogs.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_position.h"

// --- Where it is active ------------------------------------------------------------------------------------

// The object's window lies in the control's, so that it moves with that, and is hidden and covered with it.

WsWindow KXOLECONTROL::InPlaceWindow() const {
    WsWindow window = 0;
    return com_invoke(in_place_.object, &IOleWindow::GetWindow, &window) < 0 ? 0 : window;
}

// A point that the object can't be asked about counts as its own.
bool KXOLECONTROL::PointInIPWindow(WsPoint in_document) const {
    const WsWindow window = InPlaceWindow();
    return !window || !Site()->GetClipRect().contains(in_document) ||
           ws_window_rect(window).contains(ws_client_to_screen(Site()->GetDocumentWindow(), in_document));
}

// --- The sites ---------------------------------------------------------------------------------------------

template <class Interface, KXROI_BORDER WHICH>
class KXOLECONTROL::BorderSite : public SiteObject<Interface> {
public:
    using SiteObject<Interface>::SiteObject;

    int32_t GetWindow(WsWindow* out) override {
        *out = WHICH == KXROI_BORDER::Frame ? site()->GetFrameWindow() : site()->GetDocumentWindow();
        return *out ? S_OK : E_FAIL;
    }
    int32_t ContextSensitiveHelp(bool) override { return WHICH == KXROI_BORDER::Frame ? S_OK : E_NOTIMPL; }
    int32_t GetBorder(WsRect* out) override {
        *out = site()->GetBorder(WHICH);
        return site()->GetControlWindow() ? S_OK : E_FAIL;
    }
    int32_t RequestBorderSpace(const WsRect* widths) override {
        return !widths || site()->RequestBorderSpace(WHICH, *widths) ? S_OK : INPLACE_E_NOTOOLBARSPACE;
    }
    int32_t SetBorderSpace(const WsRect* widths) override {
        const int32_t result = RequestBorderSpace(widths);
        if (widths && result == S_OK)
            site()->SetBorderSpace(WHICH, *widths);
        return result;
    }
    int32_t SetActiveObject(IOleInPlaceActiveObject* object, const char16_t*) override {
        const auto control = this->hold();
        control->in_place_.active_object = control->content_.object ? object : nullptr;
        WsWindow window = 0;
        if (!control->IsOCX() &&
            com_invoke(control->in_place_.active_object, &IOleWindow::GetWindow, &window) >= 0)
            ws_set_window_pos(window, WS_TO_TOP, {}, SWP_NOSIZE | SWP_NOMOVE);
        return S_OK;
    }

protected:
    Counted<IROIControlSite> site() const { return this->control_.Site(); }
};

class KXOLECONTROL::KXIOLEINPLACEFRAME final : public BorderSite<IOleInPlaceFrame, KXROI_BORDER::Frame> {
public:
    using BorderSite::BorderSite;

    int32_t InsertMenus(WsMenu shared, ComMenuWidths* widths) override {
        using enum enums::mergeoption;
        const auto& entries = control_.in_place_.merged.emplace(site()->GetMenuEntries());
        uint32_t position = 0;
        const auto insert = [&](enums::mergeoption group, uint32_t most) {
            const uint32_t first = position;
            for (const KXROI_MENUENTRY& entry : entries) {
                if (entry.group == group && position - first < most)
                    position += ws_insert_menu_item(shared, ws_by_position(position), entry.item);
            }
            return position - first;
        };
        (*widths)[COM_FILE_GROUP] = insert(mergefilegroup, 1);
        (*widths)[COM_CONTAINER_GROUP] = insert(mergecontainergroup, UINT32_MAX);
        (*widths)[COM_WINDOW_GROUP] = 0;
        (*widths)[site()->IsMDIFrame() ? COM_WINDOW_GROUP : COM_CONTAINER_GROUP] +=
            insert(mergewindowgroup, 1);
        return S_OK;
    }
    int32_t SetMenu(WsMenu shared, const ComMenuWidths* widths, WsWindow object) override {
        return hold()->set_menu(shared, widths, object);
    }
    int32_t RemoveMenus(WsMenu shared) override {
        if (!shared)
            return S_OK;
        const auto entries = std::exchange(control_.in_place_.merged, std::nullopt);
        for (int32_t position = ws_menu_count(shared); entries && position-- > 0;) {
            const WsMenu popup = ws_submenu(shared, position);
            if (std::ranges::any_of(*entries, [=](const auto& entry) { return entry.item.submenu == popup; }))
                ws_remove_menu_item(shared, ws_by_position(position));
        }
        return entries ? S_OK : E_FAIL;
    }
    int32_t SetStatusText(const char16_t*) override { return S_OK; }
    int32_t EnableModeless(bool) override { return S_OK; }
    int32_t TranslateAccelerator(const WsMessage&, uint16_t) override { return E_FAIL; }
};

class KXOLECONTROL::KXIOLEINPLACESITE final : public SiteObject<IOleInPlaceSite> {
public:
    using SiteObject::SiteObject;

    int32_t GetWindow(WsWindow* out) override {
        *out = control_.Site()->GetControlWindow();
        return *out ? S_OK : E_FAIL;
    }
    int32_t ContextSensitiveHelp(bool) override { return control_.is_document() ? S_OK : E_NOTIMPL; }
    int32_t CanInPlaceActivate() override {
        if (!control_.content_.object)
            return E_FAIL;
        return control_.is_document() || (!control_.content_.IsLink() && !control_.is_icon()) ? S_OK
                                                                                              : S_FALSE;
    }
    int32_t OnInPlaceActivate() override {
        control_.in_place_.object = com_query<IOleInPlaceObject>(control_.content_.object.get());
        control_.held_.rect = control_.Site()->GetPosRect();
        return control_.IsInPlace() ? S_OK : E_FAIL;
    }
    int32_t OnUIActivate() override {
        const auto control = hold();
        if (control->IsOCX())
            return S_OK;
        if (!control->content_.object)
            return E_FAIL;
        control->in_place_.is_ui_active = true;
        control->Site()->OnUIActivate();
        return S_OK;
    }
    int32_t GetWindowContext(ComWindowContext* out) override {
        const Counted<IROIControlSite> site = control_.Site();
        const WsRect place = site->GetPosRect();
        *out = {};
        if (!site->GetControlWindow())
            return E_FAIL;
        *out = {control_.sites_.frame, control_.sites_.document_window, place, place,
                site->IsMDIFrame(),    site->GetFrameWindow()};
        return S_OK;
    }
    int32_t Scroll(WsSize) override { return control_.is_document() ? E_NOTIMPL : S_OK; }
    int32_t OnUIDeactivate() override {
        hold()->end_ui_activation();
        return S_OK;
    }
    int32_t OnInPlaceDeactivate() override {
        hold()->end_in_place();
        return S_OK;
    }
    int32_t DiscardUndoState() override { return S_OK; }
    int32_t DeactivateAndUndo() override { return S_OK; }

    // A wish that comes while the object is being told of its place is dropped, so that the two settle.
    int32_t OnPosRectChange(const WsRect& position) override {
        const auto control = hold();
        if (control->is_document() || control->is_placing_ || control->is_moving_)
            return S_OK;
        const KXOLE_RAISED moving(control->is_moving_);
        control->Site()->OnPosRectChange(position);
        control->place_object();
        return S_OK;
    }
};

class KXOLECONTROL::KXIOLEDOCUMENTSITE final : public SiteObject<IOleDocumentSite> {
public:
    using SiteObject::SiteObject;

    int32_t ActivateMe(IOleDocumentView* given) override {
        const auto control = hold();
        if (!control->content_.object)
            return E_FAIL;
        const Counted<IStream> state =
            control->open_view_state(*control->content_.storage, STGM_READ | STGM_SHARE_EXCLUSIVE);
        Counted<IOleDocumentView> view = given;
        const int32_t result =
            view ? com_invoke(view, &IOleDocumentView::SetInPlaceSite, control->sites_.in_place)
                 : com_invoke(control->content_.object, &IOleDocument::CreateView, control->sites_.in_place,
                              state.get(), view.receive());
        if (result < 0)
            return result;
        if (given && state)
            com_invoke(view, &IOleDocumentView::ApplyViewState, state.get());
        control->held_.view = view;
        com_invoke(view, &IOleDocumentView::UIActivate, true);
        com_invoke(view, &IOleDocumentView::SetRect, control->Site()->GetPosRect());
        return com_invoke(view, &IOleDocumentView::Show, true);
    }
};

void KXOLECONTROL::add_in_place_sites() {
    sites_.frame = add_site<KXIOLEINPLACEFRAME>();
    sites_.document_window = add_site<BorderSite<IOleInPlaceUIWindow, KXROI_BORDER::Document>>();
    sites_.in_place = add_site<KXIOLEINPLACESITE>();
    sites_.document = add_site<KXIOLEDOCUMENTSITE>();
}

int32_t KXOLECONTROL::set_menu(WsMenu shared, const ComMenuWidths* widths, WsWindow object) {
    if (!shared && !in_place_.shared_menu)
        return S_OK;
    const WsMenu before = std::exchange(in_place_.shared_menu, shared);
    if (!show_menu()) {
        in_place_.shared_menu = before;
        return E_FAIL;
    }
    com_route_menus(Site()->GetFrameWindow(), shared, shared ? widths : nullptr, object);
    return S_OK;
}

// The frame's own bar is asked for only when it comes back, since a script may replace it meanwhile.
bool KXOLECONTROL::show_menu() {
    const Counted<IROIControlSite> site = Site();
    const WsWindow frame = site->GetFrameWindow();
    const std::vector<WsWindow> children = ws_children(frame);
    const auto client = std::ranges::find_if(
        children, [](WsWindow child) { return ws_is_of_class(child, WS_MDI_CLIENT_CLASS); });
    const bool has_sheets = site->IsMDIFrame();
    if (!frame || (has_sheets && client == children.end()))
        return false;

    // The bar of a sheet that has just become active is still on its way, and would replace this one.
    for (WsMessage late;
         has_sheets && ws_peek(&late, WsPeek::Remove, {*client, WM_MDISETMENU, WM_MDISETMENU});)
        ws_dispatch(late);
    const WsMenu bar = in_place_.shared_menu ? in_place_.shared_menu : site->GetOwnMenu();
    if (has_sheets && bar)
        ws_send(*client, WM_MDISETMENU, bar);
    else
        ws_set_window_menu(frame, bar);
    ws_draw_menu_bar(frame);
    return true;
}

// --- The window in the control's ---------------------------------------------------------------------------

namespace {

constexpr char16_t SUBCLASS_PROPERTY[] = u"KXOLEIP";

// It stays with its window to the end, since others may have replaced the procedure after it.
struct Subclass {
    WsWindowProc previous;
    Counted<IROIControlSite> site = {};
};

Subclass* subclass_of(WsWindow window) {
    return reinterpret_cast<Subclass*>(ws_property(window, SUBCLASS_PROPERTY));
}

} // namespace

intptr_t KXOLECONTROL::KXROI_OLEIPSubClass(WsWindow window, uint32_t number, uintptr_t wparam,
                                           intptr_t lparam) {
    if (!subclass_of(window))
        return 0;
    const Subclass subclass = *subclass_of(window);
    if (number == WM_NCDESTROY)
        delete reinterpret_cast<Subclass*>(ws_remove_property(window, SUBCLASS_PROPERTY));
    if (subclass.site && (number == WM_SETFOCUS || number == WM_KILLFOCUS)) {
        const WsWindow control = subclass.site->GetControlWindow(), other = wparam;
        if (number == WM_SETFOCUS || (other != control && !ws_is_descendant(other, control)))
            subclass.site->OnInPlaceWindowFocus(number == WM_SETFOCUS);
    }
    return ws_is_window(window) ? subclass.previous(window, number, wparam, lparam) : 0;
}

void KXOLECONTROL::SubClassIPWindow() {
    const WsWindow window = !in_place_.subclassed ? InPlaceWindow() : 0;
    if (!ws_is_descendant(window, Site()->GetControlWindow()))
        return;
    if (!subclass_of(window))
        ws_set_property(
            window, SUBCLASS_PROPERTY,
            reinterpret_cast<uintptr_t>(new Subclass{ws_set_window_proc(window, KXROI_OLEIPSubClass)}));
    subclass_of(window)->site = site_;
    in_place_.subclassed = window;
}

void KXOLECONTROL::remove_subclass() {
    if (Subclass* subclass = subclass_of(std::exchange(in_place_.subclassed, 0)))
        subclass->site = nullptr;
}

std::optional<intptr_t> KXOLECONTROL::ReflectMessage(const WsMessage& message) {
    const uint32_t number = message.number;
    const bool asks_for_colors = number >= WM_CTLCOLORMSGBOX && number <= WM_CTLCOLORSTATIC;
    constexpr uint32_t OTHERS[] = {WM_COMMAND,    WM_NOTIFY,      WM_PARENTNOTIFY, WM_HSCROLL,
                                   WM_VSCROLL,    WM_DRAWITEM,    WM_MEASUREITEM,  WM_DELETEITEM,
                                   WM_VKEYTOITEM, WM_COMPAREITEM, WM_CHARTOITEM};
    const WsWindow window = asks_for_colors || std::ranges::count(OTHERS, number) ? InPlaceWindow() : 0;
    const intptr_t answer = ws_send(window, OCM__BASE + number, message.wparam, message.lparam);
    return window && (answer || !asks_for_colors) ? std::optional(answer) : std::nullopt;
}

// --- Verbs -------------------------------------------------------------------------------------------------

int32_t KXOLECONTROL::do_verb(int32_t verb, const WsMessage* message, WsWindow parent, const WsRect& place) {
    if (is_deactivating_) // The focus that the object's window gives back mustn't wake it again.
        return S_OK;
    const int32_t result =
        com_invoke(content_.object, &IOleObject::DoVerb, verb, message, sites_.client, parent, place);
    SubClassIPWindow();
    if (result >= 0 && verb == OLEIVERB_INPLACEACTIVATE && !std::exchange(in_place_.is_locked_running, true))
        com_invoke(content_.object, &IRunnableObject::LockRunning, true);
    return result;
}

int32_t KXOLECONTROL::DoVerb(int32_t verb) {
    do_verb(verb, nullptr, Site()->GetControlWindow(), Site()->GetPosRect());
    return 0;
}

std::optional<int32_t> KXROI_VerbOf(const KXROI_ACTIVATION& request) {
    using enum enums::oleverbkind;
    switch (request.kind) {
    case oleopen: return OLEIVERB_OPEN;
    case oleshow: return OLEIVERB_SHOW;
    case olehide: return OLEIVERB_HIDE;
    case oleuiactivate: return OLEIVERB_UIACTIVATE;
    case oleprimary:
    case oledefaultverb: return OLEIVERB_PRIMARY;
    case olediscardundo: return OLEIVERB_DISCARDUNDOSTATE;
    case olenumberedverb: return request.verb;
    default: return std::nullopt;
    }
}

WsRect KXROI_PixelsOf(const WsRect& tenths) {
    const auto corner = [](int32_t x, int32_t y) {
        constexpr int32_t MOST = INT32_MAX / 10;
        return com_extent_to_pixels({std::clamp(x, 0, MOST) * 10, std::clamp(y, 0, MOST) * 10});
    };
    const WsSize first = corner(tenths.left, tenths.top), last = corner(tenths.right, tenths.bottom);
    return {first.width, first.height, last.width, last.height};
}

int32_t KXOLECONTROL::Activate(const KXROI_ACTIVATION& request) {
    if (!content_.object)
        return roi::no_control;
    if (request.kind == enums::oleverbkind::oledeactivate)
        return InPlaceDeactivate(false);
    if (!KXROI_VerbOf(request))
        return roi::bad_activation_kind;
    const int32_t verb = IsOCX() ? OLEIVERB_PROPERTIES : *KXROI_VerbOf(request);
    const auto attempt = [&] {
        return request.window
                   ? do_verb(verb, request.message, request.window, KXROI_PixelsOf(request.place))
                   : do_verb(verb, request.message, Site()->GetControlWindow(), Site()->GetPosRect());
    };
    UpdateObjectRect();
    int32_t result = attempt();
    if (result == OLE_E_CLASSDIFF && content_.IsLink()) {
        if (com_invoke(content_.object, &IOleLink::BindToSource, true) < 0)
            return roi::cannot_bind;
        result = attempt();
    }
    if (result >= 0 && verb == OLEIVERB_PROPERTIES)
        notify(KXROI_NOTICE::Save);
    if (result >= 0 || (IsOCX() && show_property_frame() >= 0))
        return 0;
    switch (result) {
    case DV_E_LINDEX: return roi::invalid_verb;
    case E_NOTIMPL: return roi::verb_not_implemented;
    case OLEOBJ_E_NOVERBS: return roi::no_verbs;
    default: return roi::verb_failed;
    }
}

int32_t KXOLECONTROL::show_property_frame() {
    const Counted<IOleObject> object = content_.object;
    std::vector<KX_GUID> pages;
    if (com_invoke(object, &ISpecifyPropertyPages::GetPages, &pages) < 0)
        return E_FAIL;
    const WsWindow owner = Site()->GetDocumentWindow();
    return KXOLE_PropertyPagesDialog(owner ? owner : ws_active_window(), object, pages,
                                     dispatcher_ ? dispatcher_->GetLocaleId() : COM_USER_LOCALE);
}

int32_t KXOLECONTROL::AddVerbsToMenu(const KXROI_VERBMENU& request) {
    com_add_verb_menu(request.is_selected ? content_.object : nullptr, request.menu, request.position,
                      request.first_command, request.last_command);
    return 0;
}

// Being selected shows only in the menu.
int32_t KXOLECONTROL::Select(const KXROI_VERBMENU& request) {
    return request.adds_verbs ? AddVerbsToMenu(request) : 0;
}

// --- Deactivation ------------------------------------------------------------------------------------------

int32_t KXOLECONTROL::UIDeactivate() {
    com_invoke(in_place_.object, &IOleInPlaceObject::UIDeactivate);
    return 0;
}

int32_t KXOLECONTROL::InPlaceDeactivate(bool force) {
    if (!IsInPlace() || is_deactivating_)
        return 0;
    if (in_place_.locks && !force && !IsOCX()) {
        in_place_.is_deactivation_due = true;
        return roi::cannot_deactivate;
    }
    UIDeactivate();
    if (!IsInPlace() || (IsOCX() && !force))
        return 0;
    const KXOLE_RAISED deactivating(is_deactivating_);
    if (com_invoke(in_place_.object, &IOleInPlaceObject::InPlaceDeactivate) < 0)
        return roi::cannot_deactivate;
    end_in_place();
    if (held_.view && !is_closing_)
        com_invoke(content_.object, &IOleObject::Close, OLECLOSE_SAVEIFDIRTY);
    return 0;
}

void KXOLECONTROL::end_ui_activation() {
    if (std::exchange(in_place_.is_ui_active, false))
        Site()->OnUIDeactivate();
    set_menu(0, nullptr, 0);
}

void KXOLECONTROL::end_in_place() {
    const Counted<IOleInPlaceObject> object = std::exchange(in_place_.object, nullptr);
    remove_subclass();
    end_ui_activation();
    in_place_.active_object = nullptr;
    if (!object)
        return;
    com_invoke(held_.view, &IOleDocumentView::Show, false);
    com_invoke(held_.view, &IOleDocumentView::UIActivate, false);
    if (std::exchange(in_place_.is_locked_running, false))
        com_invoke(object, &IRunnableObject::LockRunning, false);
    Invalidate();
    Site()->InvalidateControl();
}

// --- What the windows tell it ------------------------------------------------------------------------------

int32_t KXOLECONTROL::InPlaceWindowActivated(KXROI_BORDER window, bool active) {
    com_invoke(in_place_.active_object,
               window == KXROI_BORDER::Frame ? &IOleInPlaceActiveObject::OnFrameWindowActivate
                                             : &IOleInPlaceActiveObject::OnDocWindowActivate,
               active);
    if (window == KXROI_BORDER::Document && active && in_place_.shared_menu)
        show_menu(); // The object needn't have taken it away.
    return 0;
}

int32_t KXOLECONTROL::InPlaceResizeBorder(KXROI_BORDER window, const WsRect& border) {
    if (!in_place_.active_object)
        return 0;
    const bool of_frame = window == KXROI_BORDER::Frame || !Site()->IsMDIFrame();
    com_invoke(in_place_.active_object, &IOleInPlaceActiveObject::ResizeBorder, border,
               of_frame ? sites_.frame : sites_.document_window, of_frame);
    return place_object();
}

int32_t KXOLECONTROL::place_object() {
    const WsRect place = Site()->GetPosRect();
    return InPlaceSetObjectRects(place, place);
}

int32_t KXOLECONTROL::InPlaceSetObjectRects(const WsRect& position, const WsRect& clip) {
    const KXOLE_RAISED placing(is_placing_);
    com_invoke(in_place_.object, &IOleInPlaceObject::SetObjectRects, position, clip);
    return 0;
}

bool KXOLECONTROL::InPlaceTranslateAccel(const WsMessage& message) {
    return com_invoke(in_place_.active_object, &IOleInPlaceActiveObject::TranslateAccelerator, message) ==
           S_OK;
}

static bool is_accelerator(const WsAccelerator& entry, const WsMessage& message) {
    const auto agrees = [&](uint8_t flag, uint32_t key) {
        return !(entry.flags & flag) == !ws_key_is_down(key);
    };
    if (entry.key != message.wparam || !agrees(FALT, VK_MENU))
        return false;
    if (!(entry.flags & FVIRTKEY))
        return message.number == WM_CHAR || message.number == WM_SYSCHAR;
    return (message.number == WM_KEYDOWN || message.number == WM_SYSKEYDOWN) && agrees(FSHIFT, VK_SHIFT) &&
           agrees(FCONTROL, VK_CONTROL);
}

bool KXOLECONTROL::TranslateAccelerator(const WsMessage& message) {
    const bool is_mnemonic =
        std::ranges::any_of(ws_accelerator_entries(held_.control_info.mnemonics),
                            [&](const auto& entry) { return is_accelerator(entry, message); });
    if (is_mnemonic)
        com_invoke(content_.object, &IOleControl::OnMnemonic, message);
    return is_mnemonic;
}
