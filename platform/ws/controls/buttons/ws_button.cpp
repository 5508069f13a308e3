/*
 * Implements push buttons, check boxes, radio buttons, group boxes and owner-drawn buttons in one
 * class that branches on the type bits of the window's style. Mouse and space bar set holder_,
 * which says what keeps the button down, and push shows the pressed state by way of BM_SETSTATE.
 * let_go ends the hold and, if it counts as a click, calls click, which advances automatic boxes
 * and sends BN_CLICKED. Painting reads check_, pushed_ and the focus, while an owner-drawn button
 * passes them to its parent, except for the check.
 */
#include "ws/controls/buttons/ws_button.h"

#include "ws/ws_control.h"

namespace {

constexpr int32_t BOX_GAP = 6;      // between a box and its text
constexpr int32_t TITLE_INDENT = 9; // of a group box's text
constexpr int32_t TITLE_GAP = 3;    // between that text and the frame's line

class Button : public WsControl {
    uint32_t type() const { return style() & BS_TYPEMASK; }
    // The range from BS_CHECKBOX to BS_AUTO3STATE also takes in BS_RADIOBUTTON and BS_3STATE.
    bool has_box() const { return type() >= BS_CHECKBOX && type() <= BS_AUTO3STATE; }

    // The highest check value that the type allows: 2 with three states, 1 for other boxes and 0
    // for the rest. BM_SETCHECK uses it as a limit, and click uses it to wrap around.
    uint32_t last_check() const {
        if (type() == BS_3STATE || type() == BS_AUTO3STATE)
            return BST_INDETERMINATE;
        return has_box() ? BST_CHECKED : BST_UNCHECKED;
    }

    // --- State ---------------------------------------------------------------------------------------------

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        switch (message.number) {
        case BM_GETCHECK: return check_;
        case BM_GETSTATE: return check_ | (pushed_ ? BST_PUSHED : 0) | (focused() ? BST_FOCUS : 0);
        case BM_SETCHECK:
            // The limit is applied before the cast, so a large wparam can't lose its upper bits
            // and pass as a small value. A 2 becomes 1 on a two-state box and 0 on a push button.
            check_ = static_cast<uint32_t>(std::min<uintptr_t>(message.wparam, last_check()));
            invalidate();
            return 0;
        case BM_SETSTATE:
            // Only a real change is shown, so an owner isn't asked to draw the same state twice.
            if (std::exchange(pushed_, message.wparam != 0) != (message.wparam != 0))
                show_change(ODA_SELECT);
            return 0;
        case BM_SETSTYLE:
            // Only the type bits are taken from wparam; the rest of the style stays.
            ws_set_style(window(), (style() & ~BS_TYPEMASK) | (message.wparam & BS_TYPEMASK));
            return 0;
        case BM_CLICK:
            // This click involves neither holder_ nor the focus, and the button is not shown as
            // pressed.
            if (enabled() && type() != BS_GROUPBOX)
                click();
            return 0;
        case WM_NCHITTEST:
            // The mouse goes through a group box to the windows that it surrounds.
            if (type() == BS_GROUPBOX)
                return HTTRANSPARENT;
            break;
        case WM_MOVE:
        case WM_SIZE:
        case WM_ENABLE:
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
        case WM_SETFONT:
        case WM_SETTEXT:
        case WM_STYLECHANGED:
            // After the redraw the message still gets its usual handling, since the function goes
            // on to return nullopt.
            if (type() == BS_GROUPBOX)
                redraw_with_parent();
            break;
        }
        return std::nullopt;
    }

    // A group box has no background with which it could cover what it has shown before.
    void redraw_with_parent() const {
        // The parent wants the place in its own client coordinates. With the parent's client at
        // (100, 50) on the screen, a box at (120, 80) lies at (20, 30).
        const WsRect place = ws_window_rect(window()).moved(-ws_client_screen_rect(parent()).origin());
        ws_redraw_window(parent(), place, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
    }

    // The dialog manager uses these codes to move the default button along with the focus and to
    // tell radio buttons from others.
    uint32_t wanted_keys() const override {
        switch (type()) {
        case BS_PUSHBUTTON: return DLGC_BUTTON | DLGC_UNDEFPUSHBUTTON;
        case BS_DEFPUSHBUTTON: return DLGC_BUTTON | DLGC_DEFPUSHBUTTON;
        case BS_RADIOBUTTON: return DLGC_BUTTON | DLGC_RADIOBUTTON;
        case BS_GROUPBOX: return DLGC_STATIC;
        default: return DLGC_BUTTON;
        }
    }

    void click() {
        // Two states go 0, 1, 0 and three go 0, 1, 2, 0. The types without AUTO keep their check,
        // and their parent sets it on BN_CLICKED.
        if (type() == BS_AUTOCHECKBOX || type() == BS_AUTO3STATE)
            send(BM_SETCHECK, (check_ + 1) % (last_check() + 1));
        // The window may have been destroyed while BM_SETCHECK was handled.
        if (alive())
            command(BN_CLICKED);
    }

    // --- Input ---------------------------------------------------------------------------------------------

    void push(bool pushed) {
        // Moving the mouse within the button calls this again and again, so only changes are sent.
        if (pushed != pushed_)
            send(BM_SETSTATE, pushed);
    }

    void let_go(bool clicks) {
        // The holder is cleared first, because releasing the capture can lead to on_capture_lost,
        // which would otherwise come back here and end the hold a second time.
        const Holder holder = std::exchange(holder_, Holder::None);
        if (holder == Holder::None)
            return;
        if (holder == Holder::Mouse && captured())
            ws_release_capture();
        // The button is up again before the parent hears of the click. Handling that message may
        // destroy the window, hence the check that follows.
        push(false);
        if (clicks && alive())
            click();
    }

    bool on_key(const WsKeyEvent& event) override {
        if (event.key != VK_SPACE || event.alt || type() == BS_GROUPBOX)
            return false;
        // A held key repeats, and the repeats find a holder and change nothing. They still count
        // as handled, as does the space bar on a disabled button.
        if (holder_ == Holder::None && enabled()) {
            holder_ = Holder::Key;
            push(true);
        }
        return true;
    }

    bool on_key_up(const WsKeyEvent& event) override {
        // A space bar that was pressed elsewhere and is released here is no click.
        if (event.key != VK_SPACE || holder_ != Holder::Key)
            return false;
        let_go(true);
        return true;
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left || type() == BS_GROUPBOX)
            return;
        // For the other types a double click is simply a second press, so that quick clicks on a
        // check box all count.
        if (event.double_click && (type() == BS_RADIOBUTTON || type() == BS_OWNERDRAW)) {
            command(BN_DOUBLECLICKED);
            return;
        }
        // The holder is set before the focus moves, because on_focus looks at it: a radio button
        // would otherwise report one click for the focus and another for the release.
        holder_ = Holder::Mouse;
        ws_set_capture(window());
        ws_set_focus(window());
        if (holder_ == Holder::Mouse) // Whoever has heard of the focus may have taken it away again.
            push(true);
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        // Dragging off the button shows it released but keeps the hold, and coming back presses it
        // again.
        if (holder_ == Holder::Mouse)
            push(client_rect().contains(event.point));
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        // Letting go outside the button abandons the click.
        if (holder_ == Holder::Mouse && event.button == WsButton::Left)
            let_go(client_rect().contains(event.point));
    }

    void on_capture_lost() override {
        if (holder_ == Holder::Mouse)
            let_go(false);
    }

    // A button that is disabled while it is held down must not click on release. Without a holder
    // this does nothing.
    void on_enable(bool) override { let_go(false); }

    void on_hover(bool) override {
        // Hovering has no part in what an owner is told, and a group box doesn't show it.
        if (type() != BS_OWNERDRAW && type() != BS_GROUPBOX)
            invalidate();
    }

    void on_focus(bool gained, WsWindow) override {
        if (type() == BS_OWNERDRAW)
            show_change(ODA_FOCUS);
        // Losing the focus ends a hold by key or mouse without a click. An unchecked radio button
        // that gains the focus by other means than the mouse reports a click, which lets the
        // parent select it as the keyboard moves through the choices.
        if (!gained)
            let_go(false);
        else if (type() == BS_RADIOBUTTON && check_ == BST_UNCHECKED && holder_ != Holder::Mouse &&
                 !ws_focus_is_passed())
            command(BN_CLICKED);
    }

    // --- Painting ------------------------------------------------------------------------------------------

    // An owner is told at once, and of that change alone.
    void show_change(uint32_t action) {
        // A hidden window, or one with redrawing switched off, must not be drawn on directly, so
        // the change waits for the next paint.
        if (type() != BS_OWNERDRAW || !ws_is_visible(window()) || !ws_redraw_is_on(window()))
            return invalidate();
        const WsOwned dc = ws_client_dc(window());
        // This drawing happens outside of paint, so the font and the parent's colours are put into
        // the device context here.
        ws_select_font(dc, font());
        ask_colors(dc, WM_CTLCOLORBTN);
        ask_owner_to_draw(dc, action);
    }

    void ask_owner_to_draw(WsDc dc, uint32_t action) const {
        const uint32_t state =
            (pushed_ ? ODS_SELECTED : 0) | (enabled() ? 0 : ODS_DISABLED) | (focused() ? ODS_FOCUS : 0);
        // The item can live on the stack because the send returns only after the parent has
        // handled it.
        WsDrawItem item = {ODT_BUTTON, id(), 0, action, state, window(), dc, client_rect()};
        ws_send(parent(), WM_DRAWITEM, id(), ws_address(&item));
    }

    WsLook button_look() const {
        WsLook shown = look();
        // The pressed look follows pushed_, so BM_SETSTATE alone can make a button look held down.
        shown.pressed = pushed_;
        shown.is_default = type() == BS_DEFPUSHBUTTON;
        return shown;
    }

    bool mirrored() const { return has_ex_style(WS_EX_RIGHT | WS_EX_LAYOUTRTL); }

    uint32_t format(uint32_t usual_alignment) const {
        // Mirroring affects only the usual left alignment. BS_LEFT or BS_RIGHT in the style
        // overrides it below, and BS_CENTER, which is both bits together, serves as the mask.
        uint32_t bits = mirrored() && usual_alignment == DT_LEFT ? uint32_t{DT_RIGHT} : usual_alignment;
        switch (style() & BS_CENTER) {
        case BS_LEFT: bits = DT_LEFT; break;
        case BS_RIGHT: bits = DT_RIGHT; break;
        case BS_CENTER: bits = DT_CENTER; break;
        }
        if (has_ex_style(WS_EX_RTLREADING))
            bits |= DT_RTLREADING;
        return bits | DT_VCENTER | (has_style(BS_MULTILINE) ? DT_WORDBREAK : DT_SINGLELINE);
    }

    // What the text covers when it is drawn into that rectangle.
    WsRect text_rect(const WsRect& room, uint32_t bits) const {
        const WsSize size = ws_measure_text(font(), text(), bits, room.width());
        const WsRect middle = room.centered(size);
        // DT_LEFT is 0 and can't be tested for, so it is what remains. In a room from 20 to 120, a
        // text 40 wide starts at 50 when centred, at 80 on the right and at 20 on the left.
        const int32_t left = bits & DT_CENTER  ? middle.left
                             : bits & DT_RIGHT ? room.right - size.width
                                               : room.left;
        return WsRect::at({left, middle.top}, size);
    }

    void paint_text(const WsPainter& painter, const WsRect& room, uint32_t bits) const {
        if (paints_text())
            painter.text(text(), room, ws_label_color(look(), painter.text_color()), bits);
    }

    void paint_push_button(const WsPainter& painter) const {
        const WsRect all = client_rect();
        painter.button(all, button_look());
        if (focused())
            painter.focus_ring(all.inset(1));
        paint_text(painter, all.inset(WS_CORNER_RADIUS, 1), format(DT_CENTER));
    }

    void paint_box(const WsPainter& painter) const {
        WsRect box = client_rect();
        WsRect label = box;
        // The box takes a column of WS_CHECK_SIZE at one end, and the label gets what is left
        // beyond the gap.
        if (has_style(BS_LEFTTEXT) || mirrored()) {
            box.left = box.right - WS_CHECK_SIZE;
            label.right = box.left - BOX_GAP;
        } else {
            box.right = box.left + WS_CHECK_SIZE;
            label.left = box.right + BOX_GAP;
        }
        if (type() == BS_RADIOBUTTON)
            painter.radio_button(box, check_ != BST_UNCHECKED, button_look());
        else
            painter.check_box(box, static_cast<WsCheck>(check_), button_look());
        paint_text(painter, label, format(DT_LEFT));
        // The ring surrounds the text alone, 3 wider and 1 higher at either side, and is cut where
        // it would leave the window. Without text there is no ring.
        if (focused() && paints_text() && !text().empty())
            painter.focus_ring(text_rect(label, format(DT_LEFT)).inset(-3, -1).intersected(client_rect()));
    }

    void paint_group(const WsPainter& painter) const {
        // Asking for the brush also gives the parent its chance to set the text colour, so it
        // comes before the text is drawn.
        const WsBrush behind_title = background(painter.dc());
        const WsRect all = client_rect();
        const WsRect room = {TITLE_INDENT, 0, all.right - TITLE_INDENT, ws_font_metrics(font()).height};
        const uint32_t bits = format(DT_LEFT) | DT_SINGLELINE;
        // The title is cut to its room and then widened by the gap. Without text it stays empty,
        // and the frame's line has no break.
        const WsRect title =
            text().empty() ? WsRect{} : text_rect(room, bits).intersected(room).inset(-TITLE_GAP, 0);
        if (paints_text())
            painter.fill_brush(title, behind_title);
        paint_text(painter, room, bits);
        // The title is excluded only after its text is drawn, or the text would be clipped as
        // well. The exclusion keeps the line from running through it.
        ws_exclude_clip(painter.dc(), title);
        // The line runs through the middle of the title: with a font 16 high, the frame starts at
        // 8.
        painter.rounded_box({0, room.center().y, all.right, all.bottom}, WS_NO_COLOR, ws_color(COLOR_LINE));
    }

    WsBrush background(WsDc dc) const override {
        const bool is_label = has_box() || type() == BS_GROUPBOX;
        // Boxes and group boxes ask for colours as static controls do, because their text stands
        // directly on the parent's background.
        return ask_colors(dc, is_label ? WM_CTLCOLORSTATIC : WM_CTLCOLORBTN);
    }

    void paint(WsPainter& painter) override {
        // A group box leaves out the background, so the windows inside it are not painted over.
        if (type() == BS_GROUPBOX)
            return paint_group(painter);
        paint_background(painter);
        if (type() == BS_OWNERDRAW)
            ask_owner_to_draw(painter.dc(), ODA_DRAWENTIRE);
        else if (has_box())
            paint_box(painter);
        else
            paint_push_button(painter);
    }

    enum class Holder { None, Key, Mouse };

    Holder holder_ = Holder::None; // what keeps the button down
    // BM_SETCHECK is the one place that changes it, so a value never exceeds BST_INDETERMINATE.
    uint32_t check_ = BST_UNCHECKED;
    // What is shown, which can differ from the hold: it is false while a held mouse is outside the
    // button.
    bool pushed_ = false;
};

// Without CS_DBLCLKS the window would get no double clicks, and BN_DOUBLECLICKED would never be
// sent.
const WsBuiltinClass button_registration(WS_BUTTON_CLASS, ws_control_proc<Button>,
                                         CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW);

} // namespace
