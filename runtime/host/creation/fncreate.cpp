#include "classes/queries/obclassinfo.h"
#include "controls/menus/fnmenu.h"
#include "controls/richtext/fnrichtext.h"
#include "controls/userobjects/fnuserobject.h"
#include "core/values/otnumber.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnfillers.h"
#include "host/run/fnsession.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnwindow.h"
#include "kx_trace.h"
#include "native/extensions/kxvisual.h"
#include "rowboard/fnrowboard.h"
#include "uis/uis_dock.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/ws_mdi.h"
#include "ws/ws_screen.h"

#include <algorithm>

namespace {

// What one of each decoration takes, in pixels.
struct Decorations {
    int32_t sizing_frame;
    int32_t border;
    int32_t caption_frame; // It is added to the border of a captioned window that can't be sized.
    int32_t caption;
    int32_t tool_caption;
    int32_t scroll_bar;
    int32_t menu;
    int32_t edge;

    WsSize total(uint32_t style, uint32_t ex_style, bool has_menu) const {
        const bool captioned = (style & WS_CAPTION) == WS_CAPTION;
        int32_t side = style & WS_THICKFRAME ? sizing_frame : style & WS_BORDER ? border : 0;
        side += captioned && !(style & WS_THICKFRAME) ? caption_frame : 0;
        side += ex_style & WS_EX_CLIENTEDGE ? edge : 0;
        const int32_t title = !captioned ? 0 : ex_style & WS_EX_TOOLWINDOW ? tool_caption : caption;
        return {2 * side + (style & WS_VSCROLL ? scroll_bar : 0),
                2 * side + (style & WS_HSCROLL ? scroll_bar : 0) + title + (has_menu ? menu : 0)};
    }
};

constexpr Decorations RECKONED = {4, 1, 0, 18, 15, 16, 19, 2};
constexpr Decorations REAL = {WS_SIZING_FRAME,    WS_BORDER_WIDTH,        WS_FIXED_FRAME - WS_BORDER_WIDTH,
                              WS_CAPTION_HEIGHT,  WS_TOOL_CAPTION_HEIGHT, WS_SCROLL_BAR_WIDTH,
                              WS_MENU_BAR_HEIGHT, WS_EDGE_WIDTH};

bool docks(enums::windowtype type) {
    return FN_WindowKindOf(type) == FN_WNDKIND::DockingFrame;
}

UisAppearance docking_appearance(const FN_FIELDS& window) {
    UisAppearance appearance;
    for (uint32_t index = 0; index < appearance.size(); ++index)
        appearance[index] = FN_DockingValue(window, UIS_FIRST_APPEARANCE_FIELD + index);
    return appearance;
}

WsWindow create_window_object(FN_CTLDATA& ctl, WsCreation creation) {
    FN_WINDOW_CREATION record = {ctl.shared_from_this()};
    OB_OBJECT* menu =
        FN_RtActive(ctl.context) ? FN_ResetUnnamedObject(ctl.context, ctl.instance.get()) : nullptr;
    if (menu)
        FN_MenuAttach(ctl.context, menu, record);
    if (!ctl.instance)
        return 0;

    creation.parameter = &record;
    creation.ex_style = ctl.exStyle;
    creation.style &= ~WS_VISIBLE;
    const auto& window = ctl.data<FN_WINDOW_DATA>();
    FN_FitStylesToType(window.type, &creation.style, &creation.ex_style);
    creation.rect =
        WsRect::at({ctl.x, ctl.y}, FN_RealWindowSize({ctl.width, ctl.height}, creation.style,
                                                     creation.ex_style, !window.menu_name.empty()));
    return docks(window.type) ? uis_dock_op_1(creation, docking_appearance(ctl.fields()))
                              : ws_create_window(creation);
}

WsWindow create_mdi_client(FN_CTLDATA& ctl, WsCreation creation) {
    WsMdiClientCreation record = {.first_id = FN_FIRST_SHEET_ID};
    const FN_CTLREF frame = FN_RtActive(ctl.context) ? FN_ActObjFromHwnd(creation.parent) : nullptr;
    if (frame && frame->is(classes::window)) {
        if (docks(frame->data<FN_WINDOW_DATA>().type))
            return uis_dock_op_3(creation.parent);
        record.window_menu = FN_WindowInfo(*frame)->window_list_menu;
        creation.style |= frame->style & (WS_HSCROLL | WS_VSCROLL);
        if (creation.style & WS_VSCROLL && frame->fields().flag(fields::window::righttoleft))
            creation.ex_style |= WS_EX_LEFTSCROLLBAR;
    }
    creation.ex_style |= WS_EX_CLIENTEDGE;
    creation.parameter = &record;
    return ws_create_window(creation);
}

WsWindow create_edit_mask(FN_CTLDATA& ctl, WsCreation creation) {
    const auto& mask = ctl.data<FN_EDIT_MASK_DATA>();
    WsEditMaskCreation record = {.mask = mask.mask.c_str(), .kind = static_cast<uint32_t>(mask.type)};
    record.flags |= mask.auto_skip ? WS_MASK_AUTO_SKIP : 0;
    record.flags |= ctl.data<FN_EDIT_DATA>().display_only ? WS_MASK_DISPLAY_ONLY : 0;
    if (mask.spin) {
        record.code_table = mask.display_data.c_str();
        record.range = mask.min_max.c_str();
        record.increment = mask.increment;
        record.flags |= WS_MASK_SPIN | (mask.use_code_table ? WS_MASK_CODE_TABLE : 0);
    } else if (mask.drop_down_calendar) {
        record.flags |= WS_MASK_CALENDAR;
    }
    creation.title.clear();
    creation.parameter = &record;
    return ws_create_window(creation);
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

// The control of an engine that isn't installed is an empty window.
WsWindow create_engine_control(const WsCreation& creation) {
    if (!ws_find_class(creation.class_name))
        ws_register_class({.name = creation.class_name,
                           .procedure = ws_default_proc,
                           .brush = ws_system_brush(COLOR_WINDOW)});
    return ws_create_window(creation);
}

WsWindow create_rich_text(FN_CTLDATA& ctl, WsCreation creation) {
    FN_RICH_TEXT_DATA settings = ctl.data<FN_RICH_TEXT_DATA>();
    FN_RtcLoad();
    creation.parameter = &settings;
    return create_engine_control(creation);
}

WsWindow create_control(FN_CTLDATA& ctl, WsCreation creation) {
    switch (ctl.classId) {
    case classes::mdiclient: return create_mdi_client(ctl, creation);
    case classes::editmask: return create_edit_mask(ctl, creation);
    case classes::userobject: return create_user_object(ctl, creation);
    case classes::rowboard:
    case classes::datastore: return create_engine_control(creation);
    case classes::richtextedit: return create_rich_text(ctl, creation);
    case classes::tab:
        creation.parameter = reinterpret_cast<void*>(uintptr_t{ctl.data<FN_TABINFO>().tab_style});
        break;
    case classes::singlelineedit: creation.style &= ~WS_DISABLED; break;
    case classes::datepicker: creation.style &= ~WS_BORDER; break;
    case classes::olecontrol:
    case classes::olecustomcontrol: creation.style &= FN_RtActive(ctl.context) ? ~WS_VISIBLE : ~0u; break;
    }
    return ws_create_window(creation);
}

bool create_listed(FN_CTLDATA& ctl, WsWindow parent) {
    if (!parent) {
        std::optional<FN_CTLLIST> children = FN_CtlCreateAll(ctl.context, ctl.instance.get(), 0);
        ctl.children = children.value_or(FN_CTLLIST{});
        return children.has_value();
    }
    if (!FN_CtlCreate(ctl, parent))
        return false;
    if (ctl.is(classes::hprogressbar, classes::vprogressbar, classes::monthcalendar, classes::datepicker))
        ws_set_class_style(ctl.hwnd, ws_window_class(ctl.hwnd)->style | CS_DBLCLKS);
    return true;
}

} // namespace

WsCreation FN_CtlCreation(const FN_CTLDATA& ctl, WsWindow parent) {
    return {
        .class_name = ctl.className,
        .title = ctl.text,
        .style = ctl.style,
        .ex_style = ctl.exStyle & ~WS_EX_LAYOUTRTL, // The set-up adds it, when the control has its parts.
        .rect = ctl.rect(),
        .parent = parent,
        .instance = reinterpret_cast<uintptr_t>(FN_GetExeInstance(ctl.context)),
    };
}

bool FN_CtlCreate(FN_CTLDATA& ctl, WsWindow parent) {
    ctl.parentWnd = parent;
    if (ctl.is(classes::line, classes::oval, classes::rectangle, classes::roundrectangle))
        return true;
    const WsCreation creation = FN_CtlCreation(ctl, parent);
    if (ctl.is(classes::window))
        return create_window_object(ctl, creation);

    ctl.hwnd = 0;
    if (!ctl.is(classes::rowboard, classes::datastore) || !FN_RowboardCreateControl(ctl, creation))
        ctl.hwnd = create_control(ctl, creation);
    if (!ctl.hwnd)
        return ctl.is(classes::datastore);
    FN_CtlInit(ctl);
    return true;
}

std::optional<uint32_t> FN_ControlArrayField(uint16_t class_id) {
    switch (class_id) {
    case classes::window: return fields::window::control;
    case classes::userobject: return fields::userobject::control;
    case classes::tab: return fields::tab::control;
    default: return std::nullopt;
    }
}

std::optional<FN_CTLLIST> FN_CtlCreateAll(COB_THIS* ctx, OB_OBJECT* container, WsWindow parent) {
    FN_CTLLIST controls;
    const uint16_t class_id = container ? ob_get_obinst_system_class(ctx, container) : 0;
    const std::optional<uint32_t> array = FN_ControlArrayField(class_id);
    if (!array)
        return controls;
    for (const WeakHolder& object : FN_FIELDS{ctx, container}.objects(*array)) {
        if (!object)
            continue;
        const FN_CTLREF ctl = FN_FieldGetCtl(ctx, object.get());
        if (ctl)
            controls.push_back(ctl);
        if (!ctl || !create_listed(*ctl, parent)) {
            kx_trace(ctx, OB_TRACE_ERRORS, u"A control of the window class \"%s\" can't be created",
                     ctl ? ctl->className.c_str() : u"");
            FN_CtlFreeAll(std::move(controls));
            return std::nullopt;
        }
    }
    // Later controls lie beneath earlier ones, but a group box mustn't hide those that it frames.
    for (auto box = controls.rbegin(); box != controls.rend(); ++box) {
        if ((*box)->is(classes::groupbox) && !(*box)->bringToTop)
            ws_set_window_pos((*box)->hwnd, WS_TO_BOTTOM, {}, SWP_NOSIZE | SWP_NOMOVE | SWP_NOACTIVATE);
    }
    if (parent && class_id != classes::tab && !FN_RtActive(ctx))
        FN_WindowShow(ctx, parent);
    return controls;
}

void FN_FitStylesToType(enums::windowtype type, uint32_t* style, uint32_t* ex_style) {
    if (type == enums::windowtype::response) {
        *style &= ~(WS_MAXIMIZEBOX | WS_MINIMIZEBOX | WS_THICKFRAME);
        *ex_style |= WS_EX_DLGMODALFRAME;
    }
    if (type >= enums::windowtype::response)
        *style &= ~(WS_HSCROLL | WS_VSCROLL);
}

uint32_t FN_DockingValue(const FN_FIELDS& window, uint32_t field) {
    const bool is_color = ob_get_field_type(window.ctx, window.instance, field) == OB_LONG;
    return is_color ? FN_ResMapColor(window.color(field)) : window.integer(field);
}

WsSize FN_NormalizeWindowSize(uint32_t style, uint32_t ex_style, bool has_menu) {
    return RECKONED.total(style, ex_style, has_menu);
}

WsSize FN_AdjustWindowSize(uint32_t style, uint32_t ex_style, bool has_menu) {
    return REAL.total(style, ex_style, has_menu);
}

WsSize FN_RealWindowSize(WsSize stored, uint32_t style, uint32_t ex_style, bool has_menu) {
    const WsSize reckoned = FN_NormalizeWindowSize(style, ex_style, has_menu);
    const WsSize real = FN_AdjustWindowSize(style, ex_style, has_menu);
    return {stored.width - reckoned.width + real.width, stored.height - reckoned.height + real.height};
}
