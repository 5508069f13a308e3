// The display that nobody sees, as dense as tests want it: it keeps the windows' pictures, and composes them
// when it is asked to. It has no lock of its own; the layer's guards it.
#pragma once

#include "ws/screen/ws_display.h"

class WsMemoryScreen final : public WsDisplay {
public:
    void set_scale(WsScale scale) { scale_ = scale; }
    void turn() { std::swap(size_.width, size_.height); }
    void set_bar(int32_t height) { bar_ = height; }
    void set_monitors(std::vector<WsRect> monitors) { monitors_ = std::move(monitors); }

    WsSurface compose(const WsRect& part) const;
    uint32_t beeps() const { return beeps_; }
    std::optional<WsRect> composing_place() const { return typing_ ? std::optional(caret_) : std::nullopt; }

    WsScale scale() override { return scale_; }
    WsSize screen_size() override { return scale_.to_dots(size_); }
    std::vector<WsRect> work_areas() override;
    bool can_minimize() override { return true; }
    bool arranges_windows() override { return false; }

    void show(WsWindow window, const WsDisplayWindow& state) override { shown_.push_back({window, state}); }
    void change(WsWindow window, const WsDisplayWindow& before, const WsDisplayWindow& state) override;
    void hide(WsWindow window) override;
    void raise(WsWindow window) override;
    void present(WsWindow window, const WsSurface& picture, const WsRect& part) override;

    std::u16string clipboard_text() override;
    std::string clipboard_rtf() override;
    std::string clipboard_picture() override;
    void set_clipboard_text(std::u16string_view text, std::string rtf) override;
    void set_clipboard_picture(std::string png) override;
    void beep() override { beeps_++; }
    void set_caret(const WsRect& caret) override { caret_ = caret; }
    void set_typing(WsWindow, bool typing) override { typing_ = typing; }

    void activate(WsWindow) override {}
    void set_icon(WsWindow, const WsSurface&) override {}
    void set_cursor(const WsCursorShape&) override {}
    std::optional<WsPoint> pointer_position() override { return std::nullopt; }
    void move_pointer(WsPoint) override {}
    void hold_pointer(bool) override {}
    bool begin_drag(WsWindow, WsHit, WsPoint) override { return false; }
    void finish_composing(WsWindow, uint32_t) override {}

private:
    struct Shown {
        WsWindow window;
        WsDisplayWindow state;
        WsSurface picture = {};
    };

    bool is_put_away(WsWindow window) const;

    WsScale scale_;
    WsSize size_ = {1280, 1024};   // in pixels
    int32_t bar_ = 0;              // the height of the desktop's own one at the upper edge
    std::vector<WsRect> monitors_; // in pixels; without any, one shows the whole screen
    std::vector<Shown> shown_;     // from the bottom up
    uint32_t beeps_ = 0;
    WsRect caret_;
    bool typing_ = false;
    std::mutex clipboard_lock_; // The clipboard alone is read without the layer's lock.
    std::u16string clipboard_;
    std::string clipboard_rtf_;
    std::string clipboard_picture_;
};
