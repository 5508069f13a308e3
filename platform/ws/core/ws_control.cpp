#include "ws/ws_control.h"

#include "ws/core/ws_core.h"

namespace {

struct Slot {
    std::shared_ptr<WsControl> control;
};

WsMouseEvent mouse_event(WsPoint point, uintptr_t keys) {
    return {.point = point,
            .left_held = (keys & MK_LBUTTON) != 0,
            .shift = (keys & MK_SHIFT) != 0,
            .control = (keys & MK_CONTROL) != 0};
}

} // namespace

// --- The generic procedure ---------------------------------------------------------------------------------

std::shared_ptr<WsControl> WsControl::behind(WsWindow window) {
    const auto slot = ws_is_own(window) ? ws_attached_if_any<Slot>(window) : nullptr;
    return slot ? slot->control : nullptr;
}

intptr_t WsControl::procedure(const WsMessage& message, std::shared_ptr<WsControl> (*make)()) {
    std::shared_ptr<WsControl> control = behind(message.window);
    if (!control) {
        if (!ws_is_own(message.window))
            return 0;
        control = ws_attached<Slot>(message.window)->control = make();
        control->window_ = message.window;
    }
    if (const std::optional<intptr_t> answer = control->on_message(message))
        return *answer;
    return control->handle(message);
}

intptr_t WsControl::handle(const WsMessage& message) {
    if (const std::optional<intptr_t> answer = handle_change(message))
        return *answer;
    const auto dc = static_cast<WsDc>(message.wparam);
    switch (message.number) {
    case WM_CREATE: {
        const auto* creation = ws_record<const WsCreation>(message.lparam);
        return creation && on_create(*creation) ? 0 : -1;
    }
    case WM_DESTROY: on_destroy(); return 0;
    case WM_GETFONT: return font_;
    case WM_GETDLGCODE: return wanted_keys();
    case WM_TIMER: on_timer(static_cast<uint32_t>(message.wparam)); return 0;
    case WM_HSCROLL: on_scroll(WsBar::Horizontal, message.wparam); return 0;
    case WM_VSCROLL: on_scroll(WsBar::Vertical, message.wparam); return 0;

    case WM_ERASEBKGND: return true;
    case WM_PRINTCLIENT: print(dc, static_cast<uint32_t>(message.lparam)); return 0;
    case WM_PAINT:
        if (dc)
            paint_into(dc);
        else if (const WsPaint painting(window_); !painting.rect().empty())
            paint_into(painting.dc());
        return 0;

    case WM_MOUSELEAVE: set_hovered(false); return 0;
    case WM_CAPTURECHANGED: on_capture_lost(); return 0;
    case WM_SETCURSOR:
        if (choose_cursor(message))
            return true;
        break;
    case WM_MOUSEWHEEL:
        if (handle_wheel(message))
            return 0;
        break;
    default:
        if (message.number >= WM_MOUSEMOVE && message.number <= WM_MBUTTONDBLCLK)
            handle_mouse(message);
        else if (handle_key(message))
            return 0;
    }
    return ws_default_proc(window_, message.number, message.wparam, message.lparam);
}

// The messages after which the control looks different.
std::optional<intptr_t> WsControl::handle_change(const WsMessage& message) {
    intptr_t answer = 0;
    switch (message.number) {
    case WM_SIZE: on_resize(client_rect().size()); break;
    case WM_ENABLE: on_enable(message.wparam); break;
    case WM_SETFOCUS:
    case WM_KILLFOCUS: on_focus(message.number == WM_SETFOCUS, static_cast<WsWindow>(message.wparam)); break;
    case WM_SETFONT:
        font_ = static_cast<WsFont>(message.wparam);
        on_font_changed();
        break;
    case WM_SETTEXT:
        answer = ws_default_proc(window_, WM_SETTEXT, message.wparam, message.lparam);
        on_text_changed();
        break;
    case WM_STYLECHANGED: {
        const auto* change = ws_record<const WsStyleChange>(message.lparam);
        on_style_changed(change && static_cast<int32_t>(message.wparam) == WS_WORD_STYLE ? change->before
                                                                                         : style());
        break;
    }
    default: return std::nullopt;
    }
    invalidate();
    return answer;
}

// --- Painting ----------------------------------------------------------------------------------------------

void WsControl::paint_into(WsDc dc) {
    const WsSavedDc saved(dc);
    ws_intersect_clip(dc, client_rect());
    ws_select_font(dc, font_);
    WsPainter painter(dc);
    paint(painter);
}

void WsControl::print(WsDc dc, uint32_t flags) {
    const bool before = std::exchange(without_text_, (flags & PRF_WITHOUT_TEXT) != 0);
    ws_print_parts(window_, dc, (flags | PRF_CLIENT) & ~PRF_ERASEBKGND, [=, this] { paint_into(dc); });
    without_text_ = before;
}

WsBrush WsControl::ask_colors(WsDc dc, uint32_t message) const {
    const auto usual = static_cast<WsBrush>(ws_default_proc(window_, message, dc, window_));
    const auto chosen = static_cast<WsBrush>(ws_send(parent(), message, dc, window_));
    return chosen ? chosen : usual ? usual : ws_system_brush(COLOR_BTNFACE);
}

WsBrush WsControl::background(WsDc) const {
    return ws_system_brush(enabled() ? COLOR_WINDOW : COLOR_BTNFACE);
}

void WsControl::paint_background(const WsPainter& painter) {
    const WsBrush brush = background(painter.dc());
    painter.fill_brush(client_rect(), brush);
    if (has_ex_style(WS_EX_CLIENTEDGE) && brush != border_background_)
        ws_invalidate_frame(window_);
}

WsBrush WsControl::background_of(WsWindow window, WsDc dc) {
    if (const auto control = behind(window))
        return control->border_background_ = control->background(dc);
    const WsBrush own = ws_with(window, [](const WsWindowRecord& record) { return record.type->brush; });
    return own ? own : ws_system_brush(COLOR_WINDOW);
}

WsBrush WsControl::solid_brush(WsColor color) const {
    if (ws_brush_color(solid_brush_) != color)
        solid_brush_.reset(ws_create_solid_brush(color));
    return solid_brush_;
}

// --- Input -------------------------------------------------------------------------------------------------

bool WsControl::handle_key(const WsMessage& message) {
    if (message.number < WM_KEYFIRST || message.number > WM_KEYLAST)
        return false;
    const WsModifiers held = ws_modifiers();
    const WsKeyEvent event = {static_cast<uint32_t>(message.wparam), held.shift, held.control,
                              (message.lparam & WS_KEY_WITH_ALT) != 0,
                              (message.lparam & WS_KEY_WAS_DOWN) != 0};
    switch (message.number) {
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN: return on_key(event);
    case WM_KEYUP:
    case WM_SYSKEYUP: return on_key_up(event);
    case WM_CHAR: return on_char(static_cast<char16_t>(message.wparam));
    default: return false;
    }
}

void WsControl::handle_mouse(const WsMessage& message) {
    WsMouseEvent event = mouse_event(as_painted(ws_unpack_point(message.lparam)), message.wparam);
    if (message.number == WM_MOUSEMOVE) {
        for (const WsPoint point : ws_own_queue().passed)
            event.way.push_back(as_painted(ws_screen_to_client(window_, point)));
        event.way.push_back(event.point);
        set_hovered(client_rect().contains(event.point));
        if (alive())
            on_mouse_move(event);
        return;
    }
    // Each button has three messages in a row: down, up and double click.
    constexpr uint32_t PER_BUTTON = WM_RBUTTONDOWN - WM_LBUTTONDOWN;
    const uint32_t index = message.number - WM_LBUTTONDOWN;
    const uint32_t as_left = WM_LBUTTONDOWN + index % PER_BUTTON;
    event.button = static_cast<WsButton>(index / PER_BUTTON);
    event.double_click = as_left == WM_LBUTTONDBLCLK;
    if (as_left == WM_LBUTTONUP)
        on_mouse_up(event);
    else
        on_mouse_down(event);
}

bool WsControl::handle_wheel(const WsMessage& message) {
    wheel_rest_ += static_cast<int16_t>(ws_high(message.wparam));
    const int32_t notches = wheel_rest_ / WS_WHEEL_NOTCH;
    wheel_rest_ %= WS_WHEEL_NOTCH;
    const WsPoint point = ws_unpack_point(message.lparam) - ws_client_screen_rect(window_).origin();
    return notches == 0 || on_wheel(notches, mouse_event(point, message.wparam));
}

// As in default processing, the ancestors have the first word.
bool WsControl::choose_cursor(const WsMessage& message) {
    if (message.wparam != window_ || ws_low(message.lparam) != HTCLIENT)
        return false;
    const WsCursor own = cursor_at(ws_message_position() - ws_client_screen_rect(window_).origin());
    if (own && !(has_style(WS_CHILD) && ws_send(parent(), WM_SETCURSOR, message.wparam, message.lparam)))
        ws_set_cursor(own);
    return own;
}

WsPoint WsControl::as_painted(WsPoint told) const {
    return has_ex_style(WS_EX_LAYOUTRTL) ? WsPoint{client_rect().right - told.x, told.y} : told;
}

WsRect WsControl::as_painted(const WsRect& told) const {
    const int32_t width = client_rect().right;
    return has_ex_style(WS_EX_LAYOUTRTL)
               ? WsRect{width - told.right, told.top, width - told.left, told.bottom}
               : told;
}

void WsControl::set_hovered(bool hovered) {
    if (std::exchange(hovered_, hovered) == hovered)
        return;
    if (hovered)
        ws_track_mouse_leave(window_);
    on_hover(hovered);
}

// --- Telling the parent ------------------------------------------------------------------------------------

bool WsControl::command(uint32_t code) const {
    ws_send(parent(), WM_COMMAND, ws_pack(id(), code), window_);
    return alive();
}

intptr_t WsControl::notify(int32_t code) const {
    const WsNotify head = {window_, id(), code};
    return ws_send(parent(), WM_NOTIFY, head.id, ws_address(&head));
}
