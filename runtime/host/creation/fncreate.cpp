/*
 * Turns control descriptors into live windows and works out how much room their decorations take.
 * FN_CtlCreateAll walks a container's control array and passes its descriptors to create_listed,
 * which goes on to FN_CtlCreate or, without a parent window, descends into the children and builds
 * descriptors alone. FN_CtlCreate fills a WsCreation and hands it to the window object path, the
 * class's own create function or ws_create_window. Stored sizes count fixed, reckoned decorations,
 * so a window object's size is converted to the screen's before its window is made.
 */
#include "classes/queries/obclassinfo.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/menus/fnmenu.h"
#include "host/run/fnsession.h"
#include "host/windows/fnwindow.h"
#include "kx_log.h"
#include "numbers/fields.h"
#include "uis/uis_dock.h"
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
        // WS_CAPTION is two bits, one of them WS_BORDER, so a mere non-zero test would take a
        // bordered window for a captioned one.
        const bool captioned = (style & WS_CAPTION) == WS_CAPTION;
        int32_t side = style & WS_THICKFRAME ? sizing_frame : style & WS_BORDER ? border : 0;
        // Such a window has already got `border` above. With REAL the two add up to
        // WS_BORDER_WIDTH + (WS_FIXED_FRAME - WS_BORDER_WIDTH) = WS_FIXED_FRAME.
        side += captioned && !(style & WS_THICKFRAME) ? caption_frame : 0;
        side += ex_style & WS_EX_CLIENTEDGE ? edge : 0;
        const int32_t title = !captioned ? 0 : ex_style & WS_EX_TOOLWINDOW ? tool_caption : caption;
        // A vertical scroll bar takes width and a horizontal one height. With RECKONED, a sizable
        // captioned window with a menu, but no scroll bars or client edge, has a side of 4: 2 * 4
        // = 8 wide and 8 + 18 + 19 = 45 high.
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
    // This relies on the appearance fields having consecutive numbers, in the order of the entries
    // of UisAppearance.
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
    // Tested after the menu steps, so that an instance that is gone by then gets no window.
    // FN_CtlCreate's caller sees the 0 as false.
    if (!ctl.instance)
        return 0;

    // The record lives on this stack frame, so the pointer is good only while the window is being
    // created.
    creation.parameter = &record;
    // Brings back WS_EX_LAYOUTRTL, which FN_CtlCreation has taken out.
    creation.ex_style = ctl.exStyle;
    creation.style &= ~WS_VISIBLE;
    const auto& window = ctl.data<FN_WINDOW_DATA>();
    // Must come before the size is worked out: a response window loses WS_THICKFRAME here, and
    // with it the wider frame.
    FN_FitStylesToType(window.type, &creation.style, &creation.ex_style);
    creation.rect =
        WsRect::at({ctl.x, ctl.y}, FN_RealWindowSize({ctl.width, ctl.height}, creation.style,
                                                     creation.ex_style, !window.menu_name.empty()));
    return docks(window.type) ? uis_dock_create_frame(creation, docking_appearance(ctl.fields()))
                              : ws_create_window(creation);
}

bool create_listed(FN_CTLDATA& ctl, WsWindow parent) {
    if (!parent) {
        // The recursion ends at classes without a control array, which give an empty list and not
        // a failure.
        std::optional<FN_CTLLIST> children = FN_CtlCreateAll(ctl.context, ctl.instance.get(), 0);
        ctl.children = children.value_or(FN_CTLLIST{});
        return children.has_value();
    }
    if (!FN_CtlCreate(ctl, parent))
        return false;
    if (FN_ClassOf(ctl).adds_double_clicks)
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

WsWindow FN_CreateEngineControl(const WsCreation& creation) {
    if (!ws_find_class(creation.class_name))
        ws_register_class({.name = creation.class_name,
                           .procedure = ws_default_proc,
                           .brush = ws_system_brush(COLOR_WINDOW)});
    return ws_create_window(creation);
}

bool FN_CtlCreate(FN_CTLDATA& ctl, WsWindow parent) {
    ctl.parentWnd = parent;
    // These shapes get no window: the parent is noted, and that counts as success.
    if (ctl.is(classes::line, classes::oval, classes::rectangle, classes::roundrectangle))
        return true;
    const WsCreation creation = FN_CtlCreation(ctl, parent);
    if (ctl.is(classes::window))
        return create_window_object(ctl, creation);

    const auto create = FN_ClassOf(ctl).create;
    ctl.hwnd = 0;
    ctl.hwnd = create ? create(ctl, creation) : ws_create_window(creation);
    // A datastore may do without a window, but then it isn't set up either.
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
        // Listed before its window is tried, so that a failure frees this descriptor along with
        // the earlier ones.
        if (ctl)
            controls.push_back(ctl);
        if (!ctl || !create_listed(*ctl, parent)) {
            kx_log(ctx, OB_LOG_ERRORS, u"A control of the window class \"%s\" can't be created",
                   ctl ? ctl->className.c_str() : u"");
            FN_CtlFreeAll(std::move(controls));
            return std::nullopt;
        }
    }
    // Later controls lie beneath earlier ones.
    for (const FN_CTLREF& box : controls) {
        // A separate pass, because a box sent to the bottom during the first loop would end up
        // above the controls created after it.
        if (box->is(classes::groupbox) && !box->bringToTop)
            FN_CtlRank(*box, WS_TO_BOTTOM);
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
    // The comparison depends on the order of the enumeration: response and whatever follows it
    // lose their scroll bars.
    if (type >= enums::windowtype::response)
        *style &= ~(WS_HSCROLL | WS_VSCROLL);
}

uint32_t FN_DockingValue(const FN_FIELDS& window, uint32_t field) {
    // The declared type tells colours from other settings: a field of type OB_LONG is taken for a
    // colour and mapped.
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
    // Taking off the reckoned part leaves the client area. A stored 800 by 600 with decorations of
    // 8 by 45 leaves 792 by 555, to which the real decorations are added.
    return {stored.width - reckoned.width + real.width, stored.height - reckoned.height + real.height};
}
