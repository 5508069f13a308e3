/*
 * Puts a month calendar into a pop-up window below a field and reports to a listener when the day
 * moves, is chosen, or the user turns elsewhere. make() builds the hidden window, show() sizes it
 * and takes the mouse, and close() destroys it without further news. Because the pop-up holds the
 * capture, it passes mouse events on to the calendar itself. ws_choose_day() wraps this in a
 * message loop for callers that want to wait for an answer.
 */
#include "ws/controls/dates/ws_day_chooser.h"

#include "ws/controls/common/ws_drop_down.h"

namespace {

constexpr char16_t POPUP_CLASS[] = u"DropDown";

const WsBuiltinClass popup_registration(POPUP_CLASS, ws_control_proc<WsCalendarPopup>);

} // namespace

std::shared_ptr<WsCalendarPopup> WsCalendarPopup::make(WsWindow field, const WsDayChooser& chooser,
                                                       Listener listener) {
    const auto popup = of<WsCalendarPopup>(ws_create_window({.class_name = POPUP_CLASS,
                                                             .style = WS_DROP_DOWN_STYLE,
                                                             .ex_style = WS_DROP_DOWN_EX_STYLE,
                                                             .parent = field}));
    if (!popup)
        return nullptr;
    popup->field_ = field;
    popup->align_right_ = chooser.align_right;
    popup->listener_ = std::move(listener);
    popup->calendar_ = ws_create_window(
        {.class_name = WS_CALENDAR_CLASS, .style = WS_CHILD | WS_VISIBLE, .parent = popup->window()});
    // Colours that nobody has set are skipped, so the calendar keeps its own for them.
    for (size_t index = 0; index < chooser.colors.size(); ++index) {
        if (chooser.colors[index])
            ws_send(popup->calendar_, MCM_SETCOLOR, index, *chooser.colors[index]);
    }
    ws_send(popup->calendar_, MCM_SETCURSEL, 0, ws_address(&chooser.day));
    return popup;
}

WsSystemTime WsCalendarPopup::day() const {
    WsSystemTime selected;
    ws_send(calendar_, MCM_GETCURSEL, 0, ws_address(&selected));
    return selected;
}

bool WsCalendarPopup::show() {
    WsRect month;
    // This also fails when the calendar is already gone, for instance because a parent destroyed
    // it before it was shown.
    if (!ws_send(calendar_, MCM_GETMINREQRECT, 0, ws_address(&month)))
        return false;
    ws_move_window(calendar_, month);
    ws_drop_down(window(), ws_window_rect(field_), ws_frame_round(month, WS_DROP_DOWN_STYLE, 0).size(),
                 align_right_);
    // With the capture here, a click outside the pop-up reaches on_mouse_down() and can dismiss
    // it.
    ws_set_capture(window());
    return true;
}

void WsCalendarPopup::close() {
    // Destroying the window can take the capture away, and on_capture_lost() would then report a
    // dismissal to a field that is already closing it.
    listener_ = nullptr;
    ws_destroy_window(window());
}

std::optional<intptr_t> WsCalendarPopup::on_message(const WsMessage& message) {
    // A click on the calendar must not activate the pop-up, or the field would lose the focus.
    if (message.number == WM_MOUSEACTIVATE)
        return MA_NOACTIVATE;
    const int32_t code = ws_notice_code(message);
    if (code == MCN_SELCHANGE || code == MCN_SELECT)
        tell(code == MCN_SELECT ? News::Chosen : News::Moved);
    return std::nullopt;
}

void WsCalendarPopup::on_mouse_down(const WsMouseEvent& event) {
    // Buttons other than the left dismiss the pop-up even over the calendar; the left does so only
    // outside it.
    if (event.button != WsButton::Left || !relay(WM_LBUTTONDOWN, event.point))
        tell(News::Dismissed);
}

// The calendar takes the mouse while the user drags over its days.
void WsCalendarPopup::on_capture_lost() {
    if (ws_capture() != calendar_)
        tell(News::Dismissed);
}

// Answers false when the point lies outside the calendar. The point goes through screen
// coordinates: with the pop-up's client area at (100, 200), (5, 7) becomes (105, 207) and is then
// converted for the calendar.
bool WsCalendarPopup::relay(uint32_t number, WsPoint point) const {
    const WsPoint on_screen = point + ws_client_screen_rect(window()).origin();
    if (!ws_client_screen_rect(calendar_).contains(on_screen))
        return false;
    ws_send(calendar_, number, 0, ws_pack(ws_screen_to_client(calendar_, on_screen)));
    return true;
}

// The listener may close the pop-up, which ends the original.
void WsCalendarPopup::tell(News news) const {
    if (const Listener listener = listener_)
        listener(news);
}

std::optional<WsSystemTime> ws_choose_day(WsWindow field, const WsDayChooser& chooser) {
    using enum WsCalendarPopup::News;
    WsCalendarPopup::News latest = Moved;
    std::optional<WsSystemTime> marked; // by keys
    // The listener refers to a local variable, so close() must run before this function returns.
    const auto popup = WsCalendarPopup::make(field, chooser, [&](auto news) { latest = news; });
    if (!popup)
        return std::nullopt;
    const auto is_over = [&] {
        return latest != Moved || !popup->alive() || ws_focus() != field;
    };
    const auto takes_key = [&](const WsMessage& message) {
        if (message.number != WM_KEYDOWN)
            return false;
        if (message.wparam == VK_ESCAPE || message.wparam == VK_F4 || message.wparam == VK_TAB) {
            // Escape throws away a day marked by keys, while F4 and Tab end the choice and keep
            // it.
            latest = Dismissed;
            if (message.wparam == VK_ESCAPE)
                marked.reset();
            return true;
        }
        const WsSystemTime before = popup->day();
        ws_send(popup->calendar(), WM_KEYDOWN, message.wparam, message.lparam);
        // Only a key that really alters the day marks one, so dropping the calendar and leaving
        // with Tab gives no day. The pop-up may have been destroyed while the key was handled.
        if (popup->alive() && popup->day() != before)
            marked = popup->day();
        return true;
    };
    if (popup->show())
        ws_run_until(is_over, takes_key);
    // A chosen day replaces what the keys marked. It has to be read before close() destroys the
    // calendar.
    if (latest == Chosen && popup->alive())
        marked = popup->day();
    else if (ws_focus() != field)
        marked.reset(); // Scripts may have read the field since.
    popup->close();
    return marked;
}
