// The class of user objects. What the controls in one report goes up to the window, which fires the events.
#include "controls/tabs/fntab.h"
#include "controls/userobjects/fnuserobject.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnmaps.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnroad.h"
#include "host/run/fnsession.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "native/extensions/kxvisual.h"
#include "ole/fninplace.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_text.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_records.h"

using namespace events;

namespace {

void FN_FieldGetUserObject(FN_CTLDATA& ctl) {
    using Class = fields::userobject;
    const FN_FILLER in(ctl, FN_USER_OBJECT_CLASS, 0);
    auto& object = FN_ClassData(ctl).get<FN_USER_OBJECT_DATA>();
    object.type = in.choice<enums::userobjects>(Class::objecttype);
    if (object.type == enums::userobjects::customvisual) {
        ctl.style |= FN_CONTAINER_STYLE;
        FN_ClassData(ctl).get<FN_SCROLL_DATA>() = FN_ScrollSteps<Class>(in);
    } else {
        ctl.style |= in.long_value(Class::style);
        ctl.style |= object.type == enums::userobjects::vbxvisual ? FN_CONTROL_STYLE | WS_TABSTOP : 0;
        object.class_name = in.text(Class::classname);
        if (shr_names_equal(object.class_name, FN_USER_OBJECT_CLASS)) // Its procedure would go on to itself.
            object.class_name.clear();
        ctl.className = object.class_name;
        object.library_name = in.text(Class::libraryname);
    }
    in.read_common<Class>();
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.read_border<Class>();
    object.tab_text_color = in.color(Class::tabtextcolor);
    object.tab_back_color = in.color(Class::tabbackcolor);
    object.picture_name = in.text(Class::picturename);
    object.picture_mask = in.color(Class::picturemaskcolor);
    object.tip = in.text(Class::korvtiptext);
}

WsWindow create_user_object(FN_CTLDATA& ctl, WsCreation creation) {
    const enums::userobjects type = ctl.data<FN_USER_OBJECT_DATA>().type;
    if (type == enums::userobjects::externalvisual) {
        creation.style = FN_ExternalObjectClass(ctl);
        creation.class_name = ctl.className;
    }
    if (!FN_IsNativeUserObject(ctl))
        return ws_create_window(creation);
    auto* native = static_cast<IKX_NativeObject*>(ob_get_underlying_object(ctl.context, ctl.instance.get()));
    ctl.className = ObVexaWindowClassName(native);
    return ObVexaCreateControl(native, ctl.exStyle, ctl.text.c_str(), ctl.style, ctl.x, ctl.y, ctl.width,
                               ctl.height, creation.parent, creation.instance);
}

void FN_UserObjectInit(FN_CTLDATA& ctl) {
    if (ctl.data<FN_USER_OBJECT_DATA>().type != enums::userobjects::customvisual)
        return;
    auto& state = ctl.state<FN_USER_OBJECT_STATE>();
    state.is_tab_page = ws_is_of_class(ctl.parentWnd, WS_TAB_CLASS);
    if (state.is_tab_page)
        FN_TabInsertPage(ctl);
    if (ws_property(ctl.parentWnd, FN_ON_DEMAND_PROPERTY) || !FN_RtActive(ctl.context))
        return;
    FN_CtlCreateChildren(ctl);
    state.has_controls = true;
}

void FN_FieldUpdateUserObject(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::userobject;
    static constexpr FN_UPDATE_ROW PAGE_ROWS[] = {
        {{Class::visible, Class::text, Class::tabtextcolor, Class::tabbackcolor, Class::picturename,
          Class::korvtiptext},
         {FN_TabUpdatePage}},
        {Class::enabled, {FN_TabUpdatePage, FN_FieldUpdateEnabled}},
    };
    static constexpr FN_UPDATE_ROW CUSTOM_ROWS[] = {
        {FN_FIELD_SET::run(Class::unitsperline, Class::columnsperpage), {[](FN_CTLDATA& object) {
             FN_SetScrollRanges(object.hwnd);
         }}},
        {Class::text},
    };
    static constexpr FN_UPDATE_ROW EXTERNAL_ROWS[] = {
        {{Class::classname, Class::libraryname, Class::style}, {FN_CtlRecreateControl}},
    };
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::hscrollbar, Class::vscrollbar}, {FN_FieldUpdateStyles}},
        {Class::korvtiptext},
    };
    using enum enums::userobjects;
    const enums::userobjects type = ctl.data<FN_USER_OBJECT_DATA>().type;
    const bool done =
        (ctl.state<FN_USER_OBJECT_STATE>().is_tab_page && FN_UpdateByRows(ctl, field, PAGE_ROWS)) ||
        (type == customvisual && FN_UpdateByRows(ctl, field, CUSTOM_ROWS)) ||
        (type == externalvisual && FN_UpdateByRows(ctl, field, EXTERNAL_ROWS));
    if (!done)
        FN_UpdateControl<Class>(ctl, field, ROWS);
}

// --- Messages ----------------------------------------------------------------------------------------------

intptr_t click_on_background(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (FN_CtlCommonMessage(message))
        return 0;
    if (message.number == WM_LBUTTONUP) {
        FN_RowboardOleDeactivate(ctl.context, ctl.hwnd);
        FN_OleDeactivateInPlace(ctl.context, ctl.hwnd);
        FN_CtlTriggerEvent(ctl, events::kxm_lbuttonclk, message.wparam, message.lparam);
    } else {
        FN_CloseDropDowns(ctl.hwnd);
    }
    return FN_CtlDefaultPath(message);
}

void paint_drawing_objects(const FN_CTLMESSAGE& message) {
    std::optional<WsPaint> painting;
    FN_PaintDrawObjects(message.window, message.dc() ? message.dc() : painting.emplace(message.window).dc());
}

FN_ANSWER custom_user_object(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (message.asks_for_colors())
        return FN_UnlessZero(FN_CtlColorMessage(0, message.lparam, message.dc()));
    switch (message.number) {
    case WM_SYSKEYDOWN:
    case WM_COMMAND:
    case WM_NOTIFY: return message.send_to_parent();
    case WM_DRAWITEM: return FN_UnlessZero(message.send_to_parent() != 0);
    case WM_KEYDOWN: return FN_CtlKeyDown(ctl, message) ? 1 : FN_CtlDefaultPath(message);
    case WM_HSCROLL:
    case WM_VSCROLL:
        if (message.lparam)
            return message.send_to_parent();
        FN_WindowScroll(ctl.hwnd, message.number == WM_HSCROLL ? WsBar::Horizontal : WsBar::Vertical,
                        message.wparam);
        break;
    case WM_MOUSEWHEEL:
        if (FN_WindowWheel(ctl.hwnd, message.wparam))
            return 0;
        break;
    case WM_SIZE: FN_SetScrollRanges(ctl.hwnd); break;
    case WM_SHOWWINDOW:
        if (!message.wparam)
            FN_OleWindowHidden(ctl.context, ctl.hwnd);
        if (!ctl.alive())
            return 0;
        // A page's `visible` is that of its tab, and not whether it is the one in front.
        return ctl.state<FN_USER_OBJECT_STATE>().is_tab_page ? FN_ANSWER(FN_CtlDefaultPath(message))
                                                             : std::nullopt;
    case WM_PAINT:
        if (ctl.transparency < 1)
            paint_drawing_objects(message);
        break;
    case WM_PRINTCLIENT: FN_PaintDrawObjects(ctl.hwnd, message.dc()); break;
    case WM_LBUTTONDOWN:
    case WM_NCLBUTTONDOWN:
    case WM_LBUTTONUP: return click_on_background(message);
    case FN_WM_PAINT_BACKGROUND: FN_PaintBehindControl(ctl.hwnd, message.lparam, message.dc()); break;
    case FN_WM_REDRAWN: FN_RefreshControlsAbove(ctl.hwnd, message.wparam); break;
    }
    return std::nullopt;
}

// The window that is reporting something to its parent, or 0. A key that it doesn't use is reported too.
WsWindow reporter(const FN_CTLMESSAGE& message) {
    if (message.asks_for_colors())
        return message.lparam;
    switch (message.number) {
    case WM_COMMAND:
    case WM_HSCROLL:
    case WM_VSCROLL: return message.lparam;
    case WM_NOTIFY: return ws_take<WsNotify>(message.lparam, [](auto& head) { return head.from; });
    case WM_DRAWITEM: return ws_take<WsDrawItem>(message.lparam, [](auto& item) { return item.source; });
    case WM_KEYDOWN:
    case WM_SYSCHAR:
    case WM_SYSKEYDOWN: return ws_is_descendant(ws_focus(), message.window) ? ws_focus() : message.window;
    default: return 0;
    }
}

// The window is that of a module or library, which hears nothing of the engine's controls on it.
FN_ANSWER external_user_object(const FN_CTLMESSAGE& message) {
    if (message.number == WM_SHOWWINDOW)
        return custom_user_object(message);
    const FN_CTLREF control = FN_NearestControl(reporter(message));
    if (!control)
        return std::nullopt;
    if (control.get() == &message.ctl)
        return FN_KeyOut(message.ctl, message) ? FN_ANSWER(0) : std::nullopt;
    return message.asks_for_colors() ? custom_user_object(message) : FN_ANSWER(message.send_to_parent());
}

FN_CONTROL_PROCEDURE(FN_UserExternalWnd, .own_way = external_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .takes_shared_step = false)

FN_CONTROL_PROCEDURE(FN_UserVBXWnd, .own_way = external_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .erasing = FN_ERASING::ByEngine, .takes_shared_step = false)

WsWindowProc user_object_procedure(FN_CTLDATA& ctl) {
    switch (ctl.data<FN_USER_OBJECT_DATA>().type) {
    case enums::userobjects::customvisual: return FN_IsNativeUserObject(ctl) ? FN_UserExternalWnd : nullptr;
    case enums::userobjects::externalvisual: return FN_UserExternalWnd;
    case enums::userobjects::vbxvisual: return FN_UserVBXWnd;
    }
    return nullptr;
}

bool draw_native(FN_CTLDATA& ctl, const WsDrawItem& item) {
    if (!FN_IsNativeUserObject(ctl))
        return false;
    ctl.send(WM_DRAWITEM, 0, &item);
    return true;
}

// A visual class of an extension module maps its notifications itself, as far as it knows them.
uint32_t native_event(FN_CTLDATA& ctl, const WsMessage& message) {
    if (!FN_IsNativeUserObject(ctl))
        return FN_UNMAPPED;
    auto* object = static_cast<IKX_NativeObject*>(ob_get_underlying_object(ctl.context, ctl.instance.get()));
    return ObVexaGetEventID(object, message.window, message.number, message.wparam, message.lparam);
}

constexpr FN_EVENT_ROW USER_OBJECT_CODES[] = {
    {0, kxm_uonexternal01, kxm_uonexternal25 - kxm_uonexternal01 + 1},
    {25, kxm_uondragdrop, FN_DRAG_EVENTS},
};

const FN_CONTROL_CLASS user_object_class({
    .ids = {classes::userobject},
    .kind = FN_CTLKIND::UserObject,
    .fill = FN_FieldGetUserObject,
    .create = create_user_object,
    .set_up = FN_UserObjectInit,
    .update = FN_FieldUpdateUserObject,
    .draw = draw_native,
    .choose_procedure = user_object_procedure,
    .commands = {USER_OBJECT_CODES},
    .map_event = native_event,
    .coloring = FN_COLORING::Background,
});

} // namespace

FN_CONTROL_PROCEDURE(FN_UserCustomWnd, .own_way = custom_user_object, .map = FN_MESSAGE_MAP::Custom,
                     .fading = FN_FADING::WithChildren, .erasing = FN_ERASING::ByEngine)
