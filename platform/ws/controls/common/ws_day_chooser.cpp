/*
 * Shows a calendar in a pop-up and runs a message loop of its own until the user has decided. The
 * focus stays with the field, so the pop-up sees each message of that loop first and hands the
 * keys on to the calendar. The choice arrives either as Enter or as the calendar's notification,
 * and both only set `outcome`, which the loop watches.
 */
#include "ws/controls/common/ws_day_chooser.h"

#include "ws/controls/common/ws_drop_down.h"
#include "ws/ws_control.h"

namespace {

constexpr char16_t POPUP_CLASS[] = u"KXDayChooser";

// The pop-up round the calendar, which is there to hear of the choice.
class Popup : public WsControl {
public:
    enum class Outcome { Open, Chosen, Cancelled };
    Outcome outcome = Outcome::Open;

    // It sees the thread's messages first, and tells whether it has taken one.
    bool takes(const WsMessage& message) {
        const WsWindow calendar = ws_first_child(window());
        switch (message.number) {
        case WM_KEYDOWN:
            if (message.wparam == VK_RETURN)
                outcome = Outcome::Chosen;
            else if (message.wparam == VK_ESCAPE || message.wparam == VK_F4 || message.wparam == VK_TAB)
                outcome = Outcome::Cancelled;
            else
                ws_send(calendar, WM_KEYDOWN, message.wparam, message.lparam);
            // Keys that were passed on count as taken too, or the field would act on them as well.
            return true;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
        case WM_RBUTTONDOWN:
        case WM_NCLBUTTONDOWN:
            // A press on the calendar goes its normal way. One elsewhere closes the pop-up and is
            // used up by that, so a press on the field doesn't also act there.
            if (message.window == calendar)
                return false;
            outcome = Outcome::Cancelled;
            return true;
        default: return false;
        }
    }

private:
    std::optional<intptr_t> on_message(const WsMessage& message) override {
        if (message.number == WM_NOTIFY && ws_record<WsNotify>(message.lparam)->code == MCN_SELECT)
            outcome = Outcome::Chosen;
        return std::nullopt;
    }

    void paint(WsPainter& painter) override { painter.fill(client_rect(), ws_color(COLOR_WINDOW)); }
};

const WsBuiltinClass registration(POPUP_CLASS, ws_control_proc<Popup>);

} // namespace

std::optional<WsSystemTime> ws_choose_day(WsWindow field, const WsDayChooser& chooser) {
    // Holding the object, not just the window, lets `outcome` be read after the loop even if the
    // window has gone by then.
    const auto popup = WsControl::of<Popup>(ws_create_window(
        {POPUP_CLASS, {}, nullptr, WS_DROP_DOWN_STYLE | WS_CLIPCHILDREN, WS_DROP_DOWN_EX_STYLE, {}, field}));
    if (!popup)
        return std::nullopt;
    const WsWindow calendar =
        ws_create_window({WS_CALENDAR_CLASS, {}, nullptr, WS_CHILD | WS_VISIBLE, 0, {}, popup->window()});
    for (size_t index = 0; index < chooser.colors.size(); index++) {
        if (chooser.colors[index])
            ws_send(calendar, MCM_SETCOLOR, index, *chooser.colors[index]);
    }
    WsSystemTime day = chooser.day;
    WsRect month;
    ws_send(calendar, MCM_SETCURSEL, 0, ws_address(&day));
    // The calendar was created without a size. Its least size is known only now, and the pop-up is
    // made to fit that plus its frame.
    ws_send(calendar, MCM_GETMINREQRECT, 0, ws_address(&month));
    ws_move_window(calendar, month);
    ws_drop_down(popup->window(), ws_window_rect(field), ws_frame_round(month, WS_DROP_DOWN_STYLE, 0).size(),
                 chooser.align_right);

    // Besides a decision, the loop has to end when the calendar is destroyed or the focus leaves
    // the field, since no further key would come.
    const auto done = [&] {
        return popup->outcome != Popup::Outcome::Open || !ws_is_window(calendar) || ws_focus() != field;
    };
    ws_run_until(done, [&](const WsMessage& message) { return popup->takes(message); });
    // The day has to be fetched before the pop-up is destroyed, as its child goes with it. Until
    // here `day` held the initial selection.
    const bool chosen =
        popup->outcome == Popup::Outcome::Chosen && ws_send(calendar, MCM_GETCURSEL, 0, ws_address(&day));
    ws_destroy_window(popup->window());
    return chosen ? std::optional(day) : std::nullopt;
}
