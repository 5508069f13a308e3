// A calendar that drops down from a field, and stays until the user has chosen a day or turned elsewhere. It
// has the mouse meanwhile; the focus stays with the field, which passes the keys on.
#pragma once

#include "ws/controls/dates/ws_calendar.h"
#include "ws/ws_control.h"

#include <array>
#include <functional>

struct WsDayChooser {
    WsSystemTime day = {}; // that is selected at first
    bool align_right = false;
    std::array<std::optional<WsColor>, WS_CALENDAR_COLORS> colors = {};
};

class WsCalendarPopup : public WsControl {
public:
    enum class News { Moved, Chosen, Dismissed };
    using Listener = std::function<void(News)>;

    // It isn't shown yet, so that its calendar can be set up. The field closes it when the news says so.
    static std::shared_ptr<WsCalendarPopup> make(WsWindow field, const WsDayChooser& chooser,
                                                 Listener listener);

    WsWindow calendar() const { return calendar_; }
    WsSystemTime day() const;

    [[nodiscard]] bool show(); // False when it has been destroyed meanwhile.
    void close();              // No news follows.

private:
    std::optional<intptr_t> on_message(const WsMessage& message) override;
    void paint(WsPainter&) override {}
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_mouse_move(const WsMouseEvent& event) override { relay(WM_MOUSEMOVE, event.point); }
    void on_capture_lost() override;

    bool relay(uint32_t number, WsPoint point) const;
    void tell(News news) const;

    WsWindow field_ = 0;
    WsWindow calendar_ = 0;
    bool align_right_ = false;
    Listener listener_;
};

// Drops one and waits for the outcome. A day that keys have marked counts too, unless Escape or a change of
// the focus ends the choice. The field may be gone when the call returns.
std::optional<WsSystemTime> ws_choose_day(WsWindow field, const WsDayChooser& chooser);
