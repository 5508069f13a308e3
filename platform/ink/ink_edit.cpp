/*
 * Makes a text field that can be written on with the mouse as a pen. The control keeps text,
 * colors and font, and its window draws the ink over the text and turns mouse events into strokes.
 * When the pen is lifted, a tap places the caret, a quick gesture that the sinks accept becomes a
 * key, and other lines stay as ink. Sinks may close the control during an event, so handlers ask
 * alive() before they go on with the text.
 */
#include "ink/ink_edit.h"

#include "shr/text/shr_text.h"
#include "ws/controls/text/ws_text_field.h"
#include "ws/draw/ws_icon.h"

namespace {

constexpr char16_t EDIT_WINDOW_CLASS[] = u"KXInkEdit";
constexpr char16_t TEXT_STREAM[] = u"Text";
constexpr WsSize TEXT_MARGIN = {4, 2};
// A stroke of exactly 400 ms can still be a gesture; one of 401 ms is ink.
constexpr uint32_t LONGEST_GESTURE_MS = 400;

// Gestures without a case of their own act as Return.
char16_t key_of(InkGesture gesture) {
    switch (gesture) {
    case InkGesture::Left: return u'\b';
    case InkGesture::Right: return u' ';
    case InkGesture::UpRight:
    case InkGesture::UpRightLong: return u'\t';
    default: return u'\r';
    }
}

} // namespace

// --- The window --------------------------------------------------------------------------------------------

class CKXInkEdit::Window final : public WsTextField {
public:
    using WsTextField::set_bars;
    static const WsBuiltinClass registration;

private:
    bool takes_ink() const { return ink_->mode_ != Mode::Disabled && ink_->uses_mouse_ && !read_only(); }

    bool on_create(const WsCreation& creation) override {
        ink_ = static_cast<CKXInkEdit*>(creation.parameter);
        // Without its control the window must not come up, as painting and mouse handling use ink_
        // unchecked.
        return ink_ && WsTextField::on_create(creation);
    }
    void on_destroy() override {
        // The text lives in the window while there is one. This hands it back to the control, and
        // make_window passes it on to the next window.
        if (ink_)
            ink_->text_ = ws_window_text(window());
    }

    WsBrush background(WsDc dc) const override {
        ws_set_text_color(dc, ink_->text_color_);
        // Made anew on each call to follow back_color_, and kept in brush_ because the handle is
        // used after the return.
        brush_ = WsOwned(ws_create_solid_brush(ink_->back_color_));
        return brush_;
    }

    void paint(WsPainter& painter) override {
        WsTextField::paint(painter);
        const WsSavedDc saved(painter.dc());
        // Strokes are kept in the coordinates of the scrolled text: with the text scrolled down by
        // 40, a point at height 50 appears at 10.
        ws_offset_viewport_origin(painter.dc(), -scroll_origin());
        ink_draw(painter.dc(), ink_->strokes_);
        if (ink_->drawn_)
            ink_->drawn_->draw(painter.dc());
    }

    WsCursor cursor_at(WsPoint point) const override {
        return ink_->cursor_ ? ink_->cursor_
               : takes_ink() ? ws_stock_cursor(IDC_CROSS)
                             : WsTextField::cursor_at(point);
    }

    bool report_change() override {
        ink_->changed();
        ink_->raise(CHANGE);
        return alive();
    }

    void on_focus(bool, WsWindow) override { restart_caret(); }

    bool on_char(char16_t unit) override {
        ink_->raise(KEY_PRESS, {com_variant(int32_t{unit})});
        // If a sink has closed the control, the character must not reach the text field.
        return !alive() || WsTextField::on_char(unit);
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        ink_->raise_mouse(EVENTS.mouse_down, event, false);
        if (!alive())
            return;
        if (event.button != WsButton::Left || !takes_ink())
            return WsTextField::on_mouse_down(event);
        // The text field isn't told of this press, so the focus is taken here. lift_pen passes the
        // press on if it turns out to be a tap.
        ws_set_focus(window());
        pen_down_ms_ = ws_tick_ms();
        ink_->begin_stroke(event.point + scroll_origin());
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        if (!ink_->drawn_)
            WsTextField::on_mouse_move(event);
        for (size_t index = 0; ink_->drawn_ && index < event.way.size(); ++index)
            ink_->extend_stroke(event.way[index] + scroll_origin());
        ink_->raise_mouse(EVENTS.mouse_move, event, false);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        if (event.button == WsButton::Left && ink_->drawn_)
            lift_pen(*ink_->end_stroke(), event);
        // After a tap, lift_pen has just given the text field the press, and this release
        // completes the click.
        WsTextField::on_mouse_up(event);
        ink_->raise_mouse(EVENTS.mouse_up, event, false);
    }

    void on_capture_lost() override {
        if (ink_->drawn_ && ink_->drawn_->is_tap()) // It was to place the caret.
            ink_->end_stroke();
        ink_->interrupt_stroke();
        WsTextField::on_capture_lost();
    }

    void lift_pen(InkStroke stroke, const WsMouseEvent& event) {
        if (stroke.is_tap())
            return WsTextField::on_mouse_down(event);
        const bool is_quick = ws_tick_ms() - pen_down_ms_ <= LONGEST_GESTURE_MS;
        const InkGesture gesture = ink_gesture_of(stroke);
        // The order matters: offer_gesture raises an event, so it is asked only about a quick
        // stroke in the mode with gestures. An unwanted or cancelled gesture becomes a stroke. An
        // accepted one edits the text if the window has survived the event: Left erases, Right
        // enters a space, and Return goes in as the two-character line break of a multiline field.
        if (ink_->mode_ != Mode::InkAndGestures || !is_quick || !ink_->offer_gesture(gesture))
            ink_->offer_stroke(std::move(stroke));
        else if (const char16_t key = key_of(gesture); alive() && key == u'\b')
            erase(true, false);
        else if (alive())
            enter(key == u'\r' ? u"\r\n" : std::u16string(1, key), Source::Typing);
    }

    // Keeps the control alive for handlers that go on after an event in which its container let go
    // of it.
    Counted<CKXInkEdit> ink_;
    mutable WsOwned brush_;
    uint32_t pen_down_ms_ = 0;
};

const WsBuiltinClass CKXInkEdit::Window::registration(EDIT_WINDOW_CLASS, ws_control_proc<Window>, CS_DBLCLKS);

WsWindow CKXInkEdit::make_window(WsCreation creation) {
    creation.class_name = EDIT_WINDOW_CLASS;
    creation.parameter = this;
    creation.title = text_;
    creation.style |= ES_MULTILINE | ES_AUTOVSCROLL;
    return ws_create_window(creation);
}

WsPoint CKXInkEdit::ink_origin() const {
    const auto field = WsControl::of<Window>(window_);
    return field ? field->scroll_origin() : WsPoint{};
}

// --- The control -------------------------------------------------------------------------------------------

int32_t CKXInkEdit::QueryInterface(const KX_GUID& interface, void** out) {
    return interface == IID ? com_give(this, reinterpret_cast<CKXInkEdit**>(out))
                            : CKXInkBase::QueryInterface(interface, out);
}

int32_t CKXInkEdit::Draw(uint32_t, WsDc dc, const WsRect& bounds) {
    const WsSavedDc saved(dc);
    ws_intersect_clip(dc, bounds);
    ws_fill_color(dc, bounds, back_color_);
    ws_offset_viewport_origin(dc, bounds.origin());
    // An active control prints its window, which brings its own scrolling and ink. Otherwise text
    // and strokes are drawn below, unscrolled.
    if (ws_is_window(window_)) {
        ws_print_window(window_, dc, PRF_NONCLIENT | PRF_CLIENT);
        return S_OK;
    }
    ws_select_font(dc, font_);
    ws_set_text_color(dc, text_color_);
    ws_set_back_mode(dc, WsBackMode::Transparent);
    ws_draw_text(dc, text_, WsRect::of(bounds.size()).inset(TEXT_MARGIN.width, TEXT_MARGIN.height),
                 DT_WORDBREAK | DT_NOPREFIX);
    ink_draw(dc, strokes_);
    return S_OK;
}

int32_t CKXInkEdit::Load(IStorage* storage) {
    const int32_t result = CKXInkBase::Load(storage);
    // If the strokes can't be read, the text stays as it was too. A missing text stream gives an
    // empty text.
    if (result >= 0) {
        text_ = shr_from_utf8(com_read_stream(storage, TEXT_STREAM).value_or(""));
        ws_set_window_text(window_, text_);
    }
    return result;
}

int32_t CKXInkEdit::Save(IStorage* storage, bool same_as_load) {
    const int32_t result = CKXInkBase::Save(storage, same_as_load);
    return result < 0 ? result : com_write_stream(storage, TEXT_STREAM, shr_to_utf8(get_Text()));
}

void CKXInkEdit::put_Text(const std::u16string& text) {
    strokes_.clear();
    text_ = text;
    is_dirty_ = true;
    ws_set_window_text(window_, text);
    redraw();
}

void CKXInkEdit::put_Modify(bool on) {
    ws_send(window_, EM_SETMODIFY, on);
}

uint32_t CKXInkEdit::get_SelStart() const {
    const auto field = WsControl::of<Window>(window_);
    return field ? field->selection().from : 0;
}

uint32_t CKXInkEdit::get_SelLength() const {
    const auto field = WsControl::of<Window>(window_);
    return field ? field->selection().length() : 0;
}

void CKXInkEdit::put_SelStart(uint32_t start) {
    // Equal ends make an empty selection, so a caller has to set SelStart before SelLength.
    ws_send(window_, EM_SETSEL, start, start);
}

void CKXInkEdit::put_SelLength(uint32_t length) {
    // With a start of 3, a length of 4 selects from 3 up to but not including 7.
    ws_send(window_, EM_SETSEL, get_SelStart(), get_SelStart() + length);
}

void CKXInkEdit::put_SelText(const std::u16string& text) {
    ws_send(window_, EM_REPLACESEL, true, ws_address(text.c_str()));
}

void CKXInkEdit::Clear() {
    // With a selection only the selected text goes and the ink stays; without one the strokes go
    // and the text stays.
    if (get_SelLength()) {
        ws_send(window_, WM_CLEAR);
    } else {
        strokes_.clear();
        content_changed();
    }
}

void CKXInkEdit::put_TextAlignment(Alignment alignment) {
    const uint32_t bits = alignment == Alignment::Center  ? ES_CENTER
                          : alignment == Alignment::Right ? ES_RIGHT
                                                          : 0;
    // Left alignment has no bit of its own, so both other bits are cleared before the new one is
    // set.
    ws_set_style(window_, (ws_style(window_) & ~(ES_CENTER | ES_RIGHT)) | bits);
    redraw();
}

void CKXInkEdit::put_TextColor(WsColor color) {
    text_color_ = color;
    redraw();
}

void CKXInkEdit::put_Font(const WsLogFont& font) {
    // The old font is held until the method ends, because the window uses it until WM_SETFONT has
    // given it the new one.
    const WsOwned before = std::exchange(font_, WsOwned(ws_create_font(font)));
    ws_send(window_, WM_SETFONT, font_, true);
    redraw();
}

void CKXInkEdit::put_Locked(bool on) {
    ws_send(window_, EM_SETREADONLY, on);
}

void CKXInkEdit::put_MaxLength(int32_t length) {
    // A negative length becomes 0, which EM_LIMITTEXT takes as the largest limit.
    ws_send(window_, EM_LIMITTEXT, std::max(length, 0));
}

void CKXInkEdit::put_ScrollBars(uint32_t bars) {
    if (const auto field = WsControl::of<Window>(window_))
        field->set_bars((bars & BAR_ACROSS ? WS_HSCROLL : 0) | (bars & BAR_DOWN ? WS_VSCROLL : 0));
}

void CKXInkEdit::put_RTL(bool on) {
    // Only the bit for the reading order changes; the other extended styles are kept.
    ws_set_ex_style(window_, (ws_ex_style(window_) & ~WS_EX_RTLREADING) | (on ? WS_EX_RTLREADING : 0));
    redraw();
}
