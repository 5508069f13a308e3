/*
 * Shows how far a position has come within a range, as a smooth bar or a row of blocks. Messages
 * change range, position and step; each new position passes through set_position, which keeps it
 * in the range and repaints, and paint turns it into a length.
 */
#include "ws/controls/ranges/ws_progress_bar.h"

#include "ws/ws_control.h"

namespace {

constexpr int32_t BLOCK_INSET = 2;
constexpr int32_t BLOCK_GAP = 2;
constexpr int32_t MIN_BLOCK = 4;

class ProgressBar : public WsControl {
    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto value = static_cast<int32_t>(message.wparam);
        switch (message.number) {
        case PBM_SETRANGE: return set_range(ws_low(message.lparam), ws_high(message.lparam));
        case PBM_SETRANGE32: return set_range(value, static_cast<int32_t>(message.lparam));
        // A wparam other than 0 asks for the lower end.
        case PBM_GETRANGE: return value ? min_ : max_;
        case PBM_GETPOS: return position_;
        case PBM_SETPOS: return set_position(value);
        // The sum is made in 64 bits, so it is clamped and can't overflow.
        case PBM_DELTAPOS: return set_position(int64_t{position_} + value);
        case PBM_SETSTEP: return std::exchange(step_, value);
        case PBM_STEPIT: {
            const int64_t next = int64_t{position_} + step_;
            // A step past the end goes on from the beginning: in 0 to 100, 95 plus 10 gives 5. A
            // whole number of spans lands on the end, so 200 gives 100 and not 0.
            if (span() > 0 && next > max_)
                return set_position(min_ + (next - min_ - 1) % span() + 1);
            // The mirror image for negative steps: 5 minus 10 gives 95.
            if (span() > 0 && next < min_)
                return set_position(max_ - (max_ - next - 1) % span() - 1);
            return set_position(next);
        }
        }
        return std::nullopt;
    }

    int64_t span() const { return int64_t{max_} - min_; }

    uint32_t set_range(int32_t min, int32_t max) {
        const uint32_t before = ws_pack(std::exchange(min_, min), std::exchange(max_, max));
        // This pulls the old position into the new range. The repaint below is needed even if it
        // stays, as its share of the bar changes.
        set_position(position_);
        invalidate();
        return before;
    }

    // It is painted at once, since a script that shows its progress seldom takes messages meanwhile.
    int32_t set_position(int64_t position) {
        // A clamp needs ordered limits, so with max_ below min_ the position becomes min_.
        const int32_t before =
            std::exchange(position_, std::clamp<int64_t>(position, min_, std::max(min_, max_)));
        if (before != position_) {
            invalidate();
            ws_update_window(window());
        }
        return before;
    }

    void paint(WsPainter& painter) override {
        const WsRect all = client_rect();
        const bool upright = has_style(PBS_VERTICAL);
        const bool smooth = has_style(PBS_SMOOTH);
        const WsRect track = smooth ? all : all.inset(BLOCK_INSET);
        const int32_t length = upright ? track.height() : track.width();
        // The product is 64 bits wide, and an empty or reversed range shows no progress.
        const int32_t done = span() > 0 ? (int64_t{position_} - min_) * length / span() : 0;
        const WsColor color = ws_color(enabled() ? COLOR_ACCENT : COLOR_GRAYTEXT);
        const auto stretch = [&](int32_t from, int32_t to) {
            if (upright)
                return WsRect{track.left, track.bottom - to, track.right, track.bottom - from};
            return has_ex_style(WS_EX_LAYOUTRTL)
                       ? WsRect{track.right - to, track.top, track.right - from, track.bottom}
                       : WsRect{track.left + from, track.top, track.left + to, track.bottom};
        };

        painter.fill_brush(all, ask_colors(painter.dc(), WM_CTLCOLORSTATIC));
        painter.rounded_box(all, ws_mix(ws_color(COLOR_BTNFACE), ws_color(COLOR_LINE), 55));
        if (smooth) {
            // The full box is drawn through a clip, so its rounded ends stay those of the whole
            // bar.
            const auto clip = painter.clip_to(stretch(0, done));
            painter.rounded_box(all, color);
            return;
        }
        // A track 18 pixels thick gets blocks of 12, which begin at 0, 14, 28 and so on.
        const int32_t block = std::max(MIN_BLOCK, (upright ? track.width() : track.height()) * 2 / 3);
        // A block is drawn whole once progress passes its start: 15 pixels done show two of them.
        // Only the track's end cuts one short.
        for (int32_t from = 0; from < done; from += block + BLOCK_GAP)
            painter.rounded_box(stretch(from, std::min(from + block, length)), color, WS_NO_COLOR, 1);
    }

    int32_t min_ = 0;
    int32_t max_ = 100;
    int32_t position_ = 0;
    int32_t step_ = 10;
};

const WsBuiltinClass progress_bar_registration(WS_PROGRESS_BAR_CLASS, ws_control_proc<ProgressBar>,
                                               CS_HREDRAW | CS_VREDRAW);

} // namespace
