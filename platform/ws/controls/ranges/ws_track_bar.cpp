/*
 * Handles a slider that the user moves by key, wheel or mouse and that reports each such move to
 * its parent as a scroll message. Input ends up in move(), which changes position_ through
 * set_position() and then calls tell(), while TBM_SETPOS and TBM_SETRANGE change it without
 * telling the parent. Painting and hit testing share the same geometry, band(), travel() and
 * x_of(), so the thumb is drawn where it can be gripped. A press captures the mouse and sets
 * held_; the loss of that capture, for whatever reason, is what ends the drag or the paging.
 */
#include "ws/controls/ranges/ws_track_bar.h"

#include "ws/controls/common/ws_scrolled_control.h"

namespace {

constexpr int32_t MARGIN = 3;
constexpr int32_t CHANNEL = 4;
constexpr int32_t TICK = 3;
constexpr int32_t TICK_ROOM = TICK + 2;
constexpr int32_t MIN_TICK_DISTANCE = 3;
constexpr int32_t MIN_THUMB = 8;
constexpr int32_t USUAL_THUMB = 18;
constexpr int32_t PAGES_IN_RANGE = 5;
constexpr uint32_t PAGE_TIMER = WS_FIRST_CONTROL_TIMER;
constexpr uint32_t FIRST_PAGE_MS = 400;
constexpr uint32_t PAGE_MS = 100;

// It is worked out as a horizontal bar; `turned` maps between that and the window.
class TrackBar : public WsControl {
    enum class Held { Nothing, Thumb, PageUp, PageDown };

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto lparam = static_cast<int32_t>(message.lparam);
        switch (message.number) {
        case TBM_GETPOS: return position_;
        case TBM_GETRANGEMIN: return min_;
        case TBM_GETRANGEMAX: return max_;
        case TBM_GETPAGESIZE: return page();
        case TBM_GETLINESIZE: return line_;
        case TBM_SETPAGESIZE: return std::exchange(page_, lparam);
        case TBM_SETLINESIZE: return std::exchange(line_, lparam);
        case TBM_SETPOS: set_position(lparam); return 0;
        // The position is cut again, since it may lie outside the new range.
        case TBM_SETRANGE:
            min_ = ws_unpack_point(lparam).x;
            max_ = ws_unpack_point(lparam).y;
            set_position(position_);
            return 0;
        case TBM_SETSEL:
            marked_ = ws_unpack_point(lparam);
            invalidate();
            return 0;
        case TBM_SETTICFREQ:
            tick_frequency_ = std::min<uintptr_t>(message.wparam, UINT16_MAX);
            invalidate();
            return 0;
        case TBM_SETTHUMBLENGTH:
            thumb_length_ = std::min<uintptr_t>(message.wparam, INT16_MAX);
            invalidate();
            return 0;
        case TBM_GETTHUMBRECT:
            if (auto* rect = ws_record<WsRect>(message.lparam))
                *rect = turned(thumb());
            return 0;
        }
        return std::nullopt;
    }

    // A maximum below the minimum counts as an empty range at the minimum, so the clamp in
    // set_position() gets ordered bounds.
    int32_t span() const { return std::max(max_ - min_, 0); }
    // It is at least 1, so that paging still moves in a range shorter than five.
    int32_t page() const { return page_ > 0 ? page_ : std::max(span() / PAGES_IN_RANGE, 1); }

    void set_position(int64_t position) {
        // The 64-bit parameter lets callers add a large step to the position without overflow
        // before it is cut here.
        position_ = std::clamp<int64_t>(position, min_, min_ + span());
        invalidate();
    }

    // --- Places and painting -------------------------------------------------------------------------------

    WsPoint turned(WsPoint point) const { return has_style(TBS_VERT) ? WsPoint{point.y, point.x} : point; }
    // Swapping the axes twice gives the first value back, so the same function turns pointer
    // positions inwards and painted boxes outwards.
    WsRect turned(const WsRect& rect) const {
        return has_style(TBS_VERT) ? WsRect{rect.top, rect.left, rect.bottom, rect.right} : rect;
    }
    bool ticks_above() const { return !has_style(TBS_NOTICKS) && has_style(TBS_TOP | TBS_BOTH); }
    bool ticks_below() const {
        return !has_style(TBS_NOTICKS) && (has_style(TBS_BOTH) || !has_style(TBS_TOP));
    }

    // The band in which the thumb moves.
    WsRect band() const {
        WsRect room = turned(client_rect()).inset(MARGIN, 1);
        room.top += ticks_above() * TICK_ROOM;
        room.bottom -= ticks_below() * TICK_ROOM;
        const int32_t length = has_style(TBS_FIXEDLENGTH) && thumb_length_
                                   ? thumb_length_
                                   : std::min(room.height(), USUAL_THUMB);
        return room.centered({room.width(), std::max(length, MIN_THUMB)});
    }
    // The result is odd, which gives the thumb a true middle pixel: a band 16 or 18 high yields 9
    // either way.
    int32_t thumb_width() const { return band().height() / 2 | 1; }
    // This is how far the thumb's middle can go. It is at least 1 because on_mouse_move() divides
    // by it.
    int32_t travel() const { return std::max(band().width() - thumb_width(), 1); }
    // It gives the middle of the thumb for a position, not its left edge. With a band from 3 that
    // is 194 wide and 18 high, the thumb is 9 wide and the travel 185, so position 50 of 0 to 100
    // lies at 3 + 4 + 92 = 99. The product is taken in 64 bits.
    int32_t x_of(int32_t position) const {
        return band().left + thumb_width() / 2 + int64_t{position - min_} * travel() / std::max(span(), 1);
    }
    WsRect thumb() const {
        return WsRect::at({x_of(position_) - thumb_width() / 2, band().top},
                          {thumb_width(), band().height()});
    }

    WsBrush background(WsDc dc) const override { return ask_colors(dc, WM_CTLCOLORSTATIC); }

    void paint(WsPainter& painter) override {
        paint_background(painter);
        const WsRect room = band();
        const WsRect channel = room.centered({room.width(), CHANNEL});
        const WsColor accent = ws_color(enabled() ? COLOR_ACCENT : COLOR_GRAYTEXT);
        // The marked part is cut to the range only here, so it survives a later change of range.
        // It is painted first, taller than the channel that then covers its middle.
        if (const int32_t first = std::max(marked_.x, min_), last = std::min(marked_.y, max_); first < last)
            painter.rounded_box(
                turned(WsRect{x_of(first), channel.top, x_of(last), channel.bottom}.inset(0, -CHANNEL)),
                ws_mix(accent, ws_color(COLOR_WINDOW), 70));
        painter.rounded_box(turned(channel), ws_color(COLOR_LINE), WS_NO_COLOR, CHANNEL / 2);
        painter.rounded_box(turned(WsRect{channel.left, channel.top, x_of(position_), channel.bottom}),
                            accent, WS_NO_COLOR, CHANNEL / 2);

        // Ticks closer than three pixels are dropped in favour of the two at the ends. With a span
        // of 100 and a travel of 185, a frequency of 1 fails (185 < 300) and 2 passes (370 >=
        // 300).
        const bool legible = int64_t{tick_frequency_} * travel() >= int64_t{MIN_TICK_DISTANCE} * span();
        // The step must not be 0, or the loop below would not end.
        const int32_t step = std::max(has_style(TBS_AUTOTICKS) && legible ? tick_frequency_ : span(), 1);
        // The loop runs one step beyond the span and cuts the offset, so the maximum gets a tick
        // even off the grid: span 10 and step 4 give 0, 4, 8 and 10.
        for (int32_t offset = 0; offset < span() + step; offset += step) {
            const int32_t x = x_of(min_ + std::min(offset, span()));
            if (ticks_above())
                painter.fill(turned(WsRect::at({x, room.top - TICK_ROOM}, {1, TICK})),
                             ws_color(COLOR_GRAYTEXT));
            if (ticks_below())
                painter.fill(turned(WsRect::at({x, room.bottom + TICK_ROOM - TICK}, {1, TICK})),
                             ws_color(COLOR_GRAYTEXT));
        }

        const int32_t shade = held_ == Held::Thumb ? 30 : hovered() ? 15 : 0;
        if (!has_style(TBS_NOTHUMB))
            painter.rounded_box(turned(thumb()), ws_mix(accent, ws_color(COLOR_WINDOWTEXT), shade));
        if (focused())
            painter.focus_ring(client_rect());
    }

    // --- Input ---------------------------------------------------------------------------------------------

    void tell(uint32_t code) const {
        // Just these two codes carry the position. For the others the parent can ask with
        // TBM_GETPOS.
        const bool has_position = code == SB_THUMBTRACK || code == SB_THUMBPOSITION;
        ws_send(parent(), has_style(TBS_VERT) ? WM_VSCROLL : WM_HSCROLL,
                ws_pack(code, has_position ? position_ : 0), window());
    }

    void move(uint32_t code, int64_t by) {
        // The position changes before the parent is told, so that a parent asking from its handler
        // gets the new one. It is told even when the bar was already at its end.
        set_position(position_ + by);
        tell(code);
    }

    uint32_t wanted_keys() const override { return DLGC_WANTARROWS; }
    void on_hover(bool) override { invalidate(); }

    bool on_key(const WsKeyEvent& event) override {
        if (event.alt)
            return false;
        switch (event.key) {
        case VK_LEFT:
        // The line size is widened before the sign changes, as the smallest 32-bit number has no
        // positive counterpart.
        case VK_UP: move(SB_LINEUP, -int64_t{line_}); return true;
        case VK_RIGHT:
        case VK_DOWN: move(SB_LINEDOWN, line_); return true;
        case VK_PRIOR: move(SB_PAGEUP, -page()); return true;
        case VK_NEXT: move(SB_PAGEDOWN, page()); return true;
        // A whole span reaches the end from anywhere, because set_position() cuts the rest.
        case VK_HOME: move(SB_TOP, -span()); return true;
        case VK_END: move(SB_BOTTOM, span()); return true;
        }
        return false;
    }

    bool on_key_up(const WsKeyEvent& event) override {
        // The codes from VK_PRIOR to VK_DOWN are contiguous and are exactly the eight keys that
        // on_key() moves by.
        const bool has_moved = event.key >= VK_PRIOR && event.key <= VK_DOWN && !event.alt;
        if (has_moved)
            tell(SB_ENDSCROLL);
        return has_moved;
    }

    bool on_wheel(int32_t notches, const WsMouseEvent&) override {
        move(SB_THUMBPOSITION, -int64_t{notches} * line_);
        return true;
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left)
            return;
        ws_set_focus(window());
        if (has_style(TBS_NOTHUMB))
            return;
        ws_set_capture(window());
        pointer_ = turned(event.point).x;
        // Keeping this distance stops the thumb from jumping to centre itself under the pointer
        // when a drag begins.
        grip_ = pointer_ - x_of(position_);
        // The side is settled once at the press. Paging therefore goes one way only and does not
        // swing back when a page carries the thumb past the pointer.
        held_ = pointer_ < thumb().left     ? Held::PageUp
                : pointer_ >= thumb().right ? Held::PageDown
                                            : Held::Thumb;
        invalidate();
        page_to_pointer(FIRST_PAGE_MS);
    }

    void page_to_pointer(uint32_t next_ms) {
        // The timer is set before the parent is told, so that a capture lost during that message
        // can still stop it. It also keeps running once the thumb has arrived, and paging resumes
        // if the pointer moves further on.
        ws_timer_set(window(), PAGE_TIMER, next_ms);
        if (held_ == Held::PageUp && pointer_ < thumb().left)
            move(SB_PAGEUP, -page());
        else if (held_ == Held::PageDown && pointer_ >= thumb().right)
            move(SB_PAGEDOWN, page());
    }

    void on_timer(uint32_t id) override {
        if (id == PAGE_TIMER)
            page_to_pointer(PAGE_MS);
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        pointer_ = turned(event.point).x;
        if (held_ != Held::Thumb)
            return;
        // This is the distance of the thumb's middle from its place at the minimum, in pixels.
        const int64_t along = std::clamp(pointer_ - grip_ - x_of(min_), 0, travel());
        // Half the travel is added to round to the nearest position, reversing x_of(): with travel
        // 185 and span 100, 92 pixels give 9292 / 185 = 50. A movement too small to change the
        // position sends nothing.
        if (const int64_t by = min_ + (along * span() + travel() / 2) / travel() - position_)
            move(SB_THUMBTRACK, by);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        // The end of the drag is handled in on_capture_lost(), so that it runs the same way when
        // the capture is taken by something else.
        if (event.button == WsButton::Left && captured())
            ws_release_capture();
    }

    void on_capture_lost() override {
        // The state is cleared before the parent is told, so a message that comes back in
        // meanwhile finds no drag in progress.
        const Held was = std::exchange(held_, Held::Nothing);
        ws_timer_kill(window(), PAGE_TIMER);
        invalidate();
        if (was == Held::Thumb)
            tell(SB_THUMBPOSITION);
        if (was != Held::Nothing)
            tell(SB_ENDSCROLL);
    }

    int32_t min_ = 0;
    int32_t max_ = 100;
    // It stays between min_ and min_ + span().
    int32_t position_ = 0;
    WsPoint marked_; // from x to y
    // 0 or less means that page() derives it from the range.
    int32_t page_ = 0;
    int32_t line_ = 1;
    int32_t tick_frequency_ = 1;
    int32_t thumb_length_ = 0;
    Held held_ = Held::Nothing;
    // Along the bar, after turning. It is kept because the timer brings no pointer position.
    int32_t pointer_ = 0;
    int32_t grip_ = 0; // from the thumb's middle to the pointer
};

// The two styles have the whole window repainted when its size changes, which the geometry needs
// as it is derived from the client area.
const WsBuiltinClass track_bar_registration(WS_TRACK_BAR_CLASS, ws_control_proc<TrackBar>,
                                            CS_HREDRAW | CS_VREDRAW);

} // namespace
