/*
 * Plays the frames of a picture in a child window, driven by the ACM messages and one timer. open
 * loads the clip, play sets the range and the number of rounds, and show displays a frame and sets
 * the timer for the next step. on_timer then advances, starts another round or stops. The parent
 * hears of the start and the stop through ACN codes.
 */
#include "ws/controls/animation/ws_animate.h"

#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/draw/ws_picture.h"

namespace {

constexpr uint32_t FRAME_TIMER = WS_FIRST_CONTROL_TIMER;
constexpr uint32_t USUAL_DELAY_MS = 100;
constexpr int32_t FOR_EVER = -1;

class Animate : public WsControl {
    std::optional<intptr_t> on_message(const WsMessage& message) override {
        switch (message.number) {
        case WM_NCHITTEST: return HTTRANSPARENT;
        case ACM_OPEN: return open(ws_text(message.lparam));
        case ACM_PLAY:
            return play(static_cast<int32_t>(message.wparam), ws_low(message.lparam),
                        ws_high(message.lparam));
        // The answer tells whether there is a clip, not whether it was playing.
        case ACM_STOP: stop(); return clip_.has_value();
        case ACM_ISPLAYING: return rounds_ != 0;
        }
        return std::nullopt;
    }

    bool open(std::u16string_view name) {
        stop();
        invalidate();
        // The old clip is gone even when the new one can't be read. A null name just closes it,
        // which counts as success.
        clip_ = name.data() ? WsPicture::from_file(name) : std::nullopt;
        if (!clip_)
            return !name.data();
        // A clip with transparency of its own needs no key colour.
        key_color_ = clip_->has_transparency() ? WS_NO_COLOR : clip_->image().color_at({});
        if (!has_style(ACS_CENTER))
            ws_set_window_pos(window(), WS_TO_TOP,
                              ws_frame_round(WsRect::of(clip_->size()), style(), ws_ex_style(window())),
                              SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
        if (has_style(ACS_AUTOPLAY))
            play(FOR_EVER, 0, SIZE_MAX);
        return true;
    }

    bool play(int32_t rounds, size_t first, size_t last) {
        // A last frame of -1 arrives here as a large number and is cut to the clip's end.
        if (!clip_ || first > std::min(last, clip_->frame_count() - 1))
            return false;
        first_ = first;
        last_ = std::min(last, clip_->frame_count() - 1);
        // A range of one frame has nothing to play: the frame is shown, rounds_ becomes 0, and
        // ACN_STOP goes out only if something was playing before.
        const bool was_playing = std::exchange(rounds_, first_ == last_ ? 0 : rounds) != 0;
        show(first_);
        if (rounds_)
            command(ACN_START);
        else if (was_playing)
            command(ACN_STOP);
        return true;
    }

    void stop() {
        ws_timer_kill(window(), FRAME_TIMER);
        // The exchange makes sure that one playing is reported as stopped only once.
        if (std::exchange(rounds_, 0))
            command(ACN_STOP);
    }

    void show(size_t frame) {
        clip_->set_frame(frame);
        invalidate();
        // Frames may have different delays, so the timer is set again for each one.
        ws_timer_set(window(), FRAME_TIMER, clip_->delay_ms() ? clip_->delay_ms() : USUAL_DELAY_MS);
    }

    void on_timer(uint32_t id) override {
        if (id != FRAME_TIMER)
            return;
        // The last frame keeps its full delay before the stop. With 2 rounds of frames 0 to 2, the
        // timer shows 1, 2, 0, 1, 2 after the initial 0 and stops on its next tick.
        if (!clip_ || rounds_ == 0 || (rounds_ == 1 && clip_->frame() == last_))
            return stop();
        if (clip_->frame() < last_)
            return show(clip_->frame() + 1);
        // A negative count is left alone, and so it never runs out.
        rounds_ -= rounds_ > 0;
        show(first_);
    }

    WsBrush background(WsDc dc) const override { return ask_colors(dc, WM_CTLCOLORSTATIC); }

    void paint(WsPainter& painter) override {
        paint_background(painter);
        if (clip_)
            clip_->draw(painter.dc(),
                        has_style(ACS_CENTER) ? client_rect().centered(clip_->size()).origin() : WsPoint{},
                        {.transparent = has_style(ACS_TRANSPARENT) ? key_color_ : WS_NO_COLOR});
    }

    std::optional<WsPicture> clip_;
    WsColor key_color_ = WS_NO_COLOR;
    size_t first_ = 0;
    size_t last_ = 0;
    int32_t rounds_ = 0; // still to play, this one included; below 0 without end
};

// A centred clip moves whenever the size changes, so the class asks for a full repaint then.
const WsBuiltinClass registration(WS_ANIMATE_CLASS, ws_control_proc<Animate>, CS_HREDRAW | CS_VREDRAW);

} // namespace
