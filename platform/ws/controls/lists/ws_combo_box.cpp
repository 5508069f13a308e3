/*
 * Implements a combo box out of two child controls: a field, which is an edit or is painted here,
 * and a list that holds the items and the selection. Item messages are translated and sent on to
 * the list. What the user does in the edit, in the list or with the keys comes back to ComboBox,
 * which brings field and selection into line and tells the parent with CBN_ codes. A dropped list
 * takes the mouse capture and reports a pick through accept() or a dismissal through close().
 * Notifications run the parent's code, so state is settled before they are sent.
 */
#include "ws/controls/lists/ws_combo_box.h"

#include "ws/controls/common/ws_drop_down.h"
#include "ws/controls/lists/ws_list_control.h"
#include "ws/controls/text/ws_text_field.h"
#include "ws/ws_screen.h"

namespace {

constexpr uint16_t LIST_ID = 1000;
constexpr uint16_t EDIT_ID = 1001;
constexpr int32_t FIELD_INSET = 3; // from the outline to the text's row
constexpr int32_t COMBO_BUTTON_WIDTH = 18;
constexpr int32_t USUAL_ROWS = 8; // of a dropped list for which the combo box's height has left no room

// The combo box draws its outline itself, and the scroll bars are the list's.
constexpr uint32_t FOREIGN_STYLES = WS_BORDER | WS_HSCROLL | WS_VSCROLL;
constexpr uint32_t FOREIGN_EX_STYLES = WS_EX_CLIENTEDGE | WS_EX_DLGMODALFRAME;
constexpr uint32_t READING_STYLES = WS_EX_RIGHT | WS_EX_RTLREADING | WS_EX_LEFTSCROLLBAR;

// The messages that the list answers for the combo box.
constexpr std::pair<uint32_t, uint32_t> LIST_MESSAGES[] = {
    {CB_ADDSTRING, LB_ADDSTRING},       {CB_INSERTSTRING, LB_INSERTSTRING},
    {CB_DELETESTRING, LB_DELETESTRING}, {CB_GETCOUNT, LB_GETCOUNT},
    {CB_GETCURSEL, LB_GETCURSEL},       {CB_GETLBTEXT, LB_GETTEXT},
    {CB_GETLBTEXTLEN, LB_GETTEXTLEN},   {CB_FINDSTRING, LB_FINDSTRING},
    {CB_GETITEMDATA, LB_GETITEMDATA},   {CB_FINDSTRINGEXACT, LB_FINDSTRINGEXACT},
    {CB_SETITEMDATA, LB_SETITEMDATA},
};

class ComboList;

// The selection is kept in the list alone, and the edit holds a copy of its text or what the user
// has typed. After changing the selection, call show_selection(), or the field goes on showing the
// old item.
class ComboBox : public WsControl {
public:
    WsComboParts parts() const;
    bool has_focus() const { return has_focus_; }

    void accept(int32_t item); // The user has picked it in the dropped list.
    void close(int32_t outcome);

private:
    // A style without type bits counts as simple: max(0, 1) is CBS_SIMPLE, while 2 and 3 stay as
    // they are.
    uint32_t kind() const { return std::max(style() & CBS_TYPEMASK, CBS_SIMPLE); }
    // With a text row of 16 the field is 16 + 2 * 3 = 22 high.
    int32_t field_height() const { return row_height_ + 2 * FIELD_INSET; }
    WsRect outline() const { return {0, 0, client_rect().right, field_height()}; }

    bool on_create(const WsCreation& creation) override;
    void on_destroy() override;
    bool create_parts(const WsCreation& creation);
    void shed_frame();
    void fit_height();
    void on_resize(WsSize) override;
    void on_style_changed(uint32_t) override { shed_frame(); }
    void on_font_changed() override;
    void on_enable(bool enabled) override;

    std::optional<intptr_t> on_message(const WsMessage& message) override;
    std::optional<intptr_t> on_text_message(const WsMessage& message);
    void on_position_changing(WsWindowPos& position);
    void on_part_command(WsWindow part, uint32_t code);

    std::u16string selected_text() const;
    void set_edit_text(std::u16string_view text);
    void show_selection();
    int32_t find_typed(uint32_t message) const; // by one of the messages that find; -1 without an item
    std::optional<int32_t> item_for_key(uint32_t key) const;
    void step_to(int32_t item);
    WsSize dropped_size() const;
    void open();

    static intptr_t edit_procedure(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam);
    void set_has_focus(bool has_focus, WsWindow other);
    void on_focus(bool gained, WsWindow other) override;
    uint32_t wanted_keys() const override;
    bool on_key(const WsKeyEvent& event) override;
    bool on_char(char16_t unit) override;
    bool on_wheel(int32_t notches, const WsMouseEvent&) override;
    void on_mouse_down(const WsMouseEvent& event) override;
    void on_hover(bool) override { invalidate(); }
    void paint(WsPainter& painter) override;

    std::shared_ptr<ComboList> list_; // It is null only while the combo box is being created.
    WsWindow edit_ = 0;
    int32_t row_height_ = 0;  // of the field's text
    int32_t list_height_ = 0; // that the dropped list may have
    int32_t list_width_ = 0;  // that it has at least
    bool dropped_ = false;
    bool has_focus_ = false;  // It or its edit has.
    WsWindow focus_from_ = 0; // It had the focus before the combo box, which has passed it on to its edit.
    bool has_left_with_window_ = false;
    bool setting_text_ = false; // The edit's change is not the user's.
};

// --- The list ----------------------------------------------------------------------------------------------
// While it is dropped it has the capture, and marks the item under the pointer without selecting it.

class ComboList : public WsListControl {
public:
    WsWindow speaker() const override { return combo_; }
    int32_t marked() const { return hot_item() >= 0 ? hot_item() : selected(); }

private:
    bool drops() const { return has_style(WS_POPUP); }
    std::shared_ptr<ComboBox> combo() const { return of<ComboBox>(combo_); }

    // The parameter points to the combo box's handle. It is copied before the base class runs,
    // because speaker() and background() depend on it, and a list created without it is refused.
    bool on_create(const WsCreation& creation) override {
        if (!creation.parameter)
            return false;
        combo_ = *static_cast<const WsWindow*>(creation.parameter);
        return WsListControl::on_create(creation);
    }

    // The combo box gets the colour message as if it were the list's parent, and asks its own
    // parent in turn.
    WsBrush background(WsDc dc) const override {
        return static_cast<WsBrush>(ws_send(combo_, WM_CTLCOLORLISTBOX, dc, window()));
    }

    // A dropped list doesn't have the keyboard focus, yet it is drawn as if it had. The highlight
    // follows the marked item there, while the real selection stays put until the user accepts.
    WsLook item_look(int32_t item) const override {
        WsLook shown = WsListControl::item_look(item);
        const auto box = combo();
        shown.focused = drops() || (box && box->has_focus());
        if (drops())
            shown.selected = item == marked();
        return shown;
    }

    // With the capture, a dropped list also gets the presses outside its window, and these dismiss
    // it. A press on an item does nothing yet, as the choice is made on release.
    void on_mouse_down(const WsMouseEvent& event) override {
        if (!drops())
            return WsListControl::on_mouse_down(event);
        // The point is relative to the client area, while the window's rectangle and the hit test
        // are in screen coordinates.
        const WsPoint point = event.point + ws_client_screen_rect(window()).origin();
        if (!ws_window_rect(window()).contains(point))
            return cancel();
        const intptr_t hit = send(WM_NCHITTEST, 0, ws_pack(point));
        if (event.button != WsButton::Left || (hit != HTVSCROLL && hit != HTHSCROLL))
            return;
        // Under capture a press on a scroll bar arrives as an ordinary client press, so it is
        // handed on as a non-client one. The flag keeps on_capture_lost() from closing the list
        // when the bar takes the capture for itself. If the list doesn't hold the capture
        // afterwards, it could no longer notice a press outside, and so it closes.
        bar_has_capture_ = true;
        send(WM_NCLBUTTONDOWN, hit, ws_pack(point));
        bar_has_capture_ = false;
        if (!captured())
            cancel();
    }

    // A release where there is no item, or of another button, leaves the list open.
    void on_mouse_up(const WsMouseEvent& event) override {
        if (!drops())
            return WsListControl::on_mouse_up(event);
        const std::optional<int32_t> item = item_at(event.point);
        if (const auto box = combo(); box && item && event.button == WsButton::Left)
            box->accept(*item);
    }

    // close() releases the capture too and so leads back here. It has cleared dropped_ by then,
    // which makes this second call to close() return at once.
    void on_capture_lost() override {
        WsListControl::on_capture_lost();
        if (drops() && !bar_has_capture_)
            cancel();
    }

    void cancel() const {
        if (const auto box = combo())
            box->close(CBN_SELENDCANCEL);
    }

    WsWindow combo_ = 0;
    bool bar_has_capture_ = false;
};

// --- The parts ---------------------------------------------------------------------------------------------

bool ComboBox::create_parts(const WsCreation& creation) {
    // The list's counterparts of the combo box's own styles. They are looked up with has_style(),
    // as shed_frame() leaves them in place.
    constexpr std::pair<uint32_t, uint32_t> LIST_STYLES[] = {{CBS_SORT, LBS_SORT},
                                                             {CBS_OWNERDRAWFIXED, LBS_OWNERDRAWFIXED},
                                                             {CBS_HASSTRINGS, LBS_HASSTRINGS},
                                                             {CBS_DISABLENOSCROLL, LBS_DISABLENOSCROLL}};
    const bool simple = kind() == CBS_SIMPLE;
    const uint32_t reading = creation.ex_style & READING_STYLES;
    // The scroll bar styles must come from the creation data, since shed_frame() has already taken
    // them off the window. LBS_NOTIFY makes the list report the clicks that on_part_command()
    // handles.
    uint32_t list_style = LBS_NOTIFY | LBS_NOINTEGRALHEIGHT | (creation.style & (WS_HSCROLL | WS_VSCROLL));
    list_style |= simple ? WS_CHILD | WS_VISIBLE | WS_BORDER : WS_DROP_DOWN_STYLE;
    for (const auto& [own, of_list] : LIST_STYLES)
        list_style |= has_style(own) ? of_list : 0;

    if (kind() != CBS_DROPDOWNLIST) {
        const uint32_t edit_style = WS_CHILD | WS_VISIBLE | (has_style(CBS_AUTOHSCROLL) ? ES_AUTOHSCROLL : 0);
        edit_ = ws_create_window(
            {WS_EDIT_CLASS, creation.title, nullptr, edit_style, reading, {}, window(), EDIT_ID});
        // From here on edit_procedure() sees the edit's messages first, and can take keys and
        // focus changes from it.
        ws_set_window_proc(edit_, edit_procedure);
    }
    // A local variable is enough, because ComboList::on_create() copies the handle before the
    // creation call returns.
    WsWindow self = window();
    list_ = of<ComboList>(ws_create_window({WS_COMBO_LIST_CLASS,
                                            {},
                                            &self,
                                            list_style,
                                            reading | (simple ? 0 : WS_DROP_DOWN_EX_STYLE),
                                            {},
                                            window(),
                                            LIST_ID}));
    return list_ != nullptr;
}

// The order matters: on_enable() uses list_ without a check, and fit_height() needs the row height
// that comes from the list. The window still has the full height it was given, which fit_height()
// divides into field and dropped list.
bool ComboBox::on_create(const WsCreation& creation) {
    shed_frame();
    if (!create_parts(creation))
        return false;
    row_height_ = list_->item_height();
    on_enable(enabled());
    fit_height();
    return true;
}

// Clearing dropped_ first keeps the loss of the capture from sending closing notifications out of
// a window that is being destroyed. The list is destroyed by hand because a pop-up belongs to the
// top-level window and would outlive the combo box.
void ComboBox::on_destroy() {
    dropped_ = false;
    if (list_)
        ws_destroy_window(list_->window());
}

// A change of style leads here as well, so the check at the top is what ends the matter once no
// foreign style is left. The frame has to be recalculated afterwards for the client area to grow
// into the space.
void ComboBox::shed_frame() {
    if (!has_style(FOREIGN_STYLES) && !has_ex_style(FOREIGN_EX_STYLES))
        return;
    if (has_style(FOREIGN_STYLES))
        ws_set_style(window(), style() & ~FOREIGN_STYLES);
    else
        ws_set_ex_style(window(), ws_ex_style(window()) & ~FOREIGN_EX_STYLES);
    ws_frame_changed(window());
}

// In a box 100 wide and 22 high the field starts as {1, 3, 99, 19} and the button as {2, 2, 98,
// 20}. The button then keeps its right 18 units, from 80 to 98, and the field ends at 80. With
// WS_EX_LEFTSCROLLBAR the button takes 2 to 20 and the field begins at 20.
WsComboParts ComboBox::parts() const {
    WsComboParts all = {outline().inset(1, FIELD_INSET), {}, edit_, list_ ? list_->window() : 0};
    if (kind() == CBS_SIMPLE)
        return all;
    all.button = outline().inset(2);
    if (has_ex_style(WS_EX_LEFTSCROLLBAR))
        all.field.left = all.button.right = all.button.left + COMBO_BUTTON_WIDTH;
    else
        all.field.right = all.button.left = all.button.right - COMBO_BUTTON_WIDTH;
    return all;
}

// Divides the height that is asked for. With a field of 22 and items of 16, a height of 150 leaves
// 128 for the dropped list and makes the window 22 high. A height below 22 + 16 has no room for a
// list and leaves the earlier list_height_ alone, so a caller can pass the window's present height
// back without losing it.
void ComboBox::on_position_changing(WsWindowPos& position) {
    if (kind() == CBS_SIMPLE || position.flags & SWP_NOSIZE)
        return;
    if (position.rect.height() >= field_height() + list_->item_height())
        list_height_ = position.rect.height() - field_height();
    position.rect.bottom = position.rect.top + field_height();
}

// Moving the window to where it already is sends it through on_position_changing(), which sets the
// height anew. The parts are laid out explicitly, as the size may come out unchanged although the
// row height is different.
void ComboBox::fit_height() {
    ws_move_window(window(), ws_rect_in_parent(window()));
    on_resize(client_rect().size());
}

void ComboBox::on_resize(WsSize size) {
    if (!list_)
        return;
    ws_move_window(edit_, parts().field);
    // A simple combo box keeps its full height, and its list fills what is below the field with a
    // gap of 2.
    if (kind() == CBS_SIMPLE)
        ws_move_window(list_->window(), {0, field_height() + 2, size.width, size.height});
    invalidate();
}

// The list must have the font before its item height is read. This replaces a field height that
// was set with CB_SETITEMHEIGHT.
void ComboBox::on_font_changed() {
    ws_send(edit_, WM_SETFONT, font(), true);
    list_->send(WM_SETFONT, font(), true);
    row_height_ = list_->item_height();
    fit_height();
}

// The list is closed first, so that it doesn't stay dropped over a disabled combo box.
void ComboBox::on_enable(bool enabled) {
    close(CBN_SELENDCANCEL);
    ws_enable_window(edit_, enabled);
    ws_enable_window(list_->window(), enabled);
}

// --- The choice --------------------------------------------------------------------------------------------

std::u16string ComboBox::selected_text() const {
    return list_->selected() >= 0 ? list_->items()[list_->selected()].text : u"";
}

// While setting_text_ is true, on_part_command() ignores the edit's notifications. Otherwise
// EN_UPDATE would clear the selection whose text is just being shown. The earlier value is put
// back rather than false, so that nested calls don't end the outer one's protection.
void ComboBox::set_edit_text(std::u16string_view text) {
    const bool outer = std::exchange(setting_text_, true);
    ws_set_window_text(edit_, text);
    setting_text_ = outer;
}

// Without a selection this empties the edit, so callers that want to keep the typed text must not
// call it then.
void ComboBox::show_selection() {
    set_edit_text(selected_text());
    if (has_focus_)
        ws_send(edit_, EM_SETSEL, 0, -1);
    invalidate();
}

// The search starts from -1, that is, at the first item. An empty field finds nothing.
int32_t ComboBox::find_typed(uint32_t message) const {
    const std::u16string typed = ws_window_text(edit_);
    return typed.empty() ? -1 : static_cast<int32_t>(list_->send(message, -1, ws_address(typed.c_str())));
}

// The user may have typed only the beginning of a word. The arrow keys then lead to the first item that
// begins so, and to the one above it.
std::optional<int32_t> ComboBox::item_for_key(uint32_t key) const {
    if (list_->selected() < 0 && (key == VK_UP || key == VK_DOWN)) {
        // If "ch" is typed and the items are apple, banana and cherry, the search gives 2: Down
        // goes to cherry and Up to banana. If the first item is the one found, Up stays on it.
        if (const int32_t begun = find_typed(LB_FINDSTRING); begun >= 0)
            return std::max(begun - (key == VK_UP), 0);
    }
    return list_->item_for_key(key);
}

// A step made with the list closed is a finished choice, so CBN_SELENDOK comes before
// CBN_SELCHANGE. In a dropped or simple list the user may still be moving about, and only
// CBN_SELCHANGE is sent. Stepping onto the selected item, as at the end of the list, tells the
// parent nothing.
void ComboBox::step_to(int32_t item) {
    const bool changes = item != list_->selected();
    list_->send(LB_SETCURSEL, item);
    if (!changes)
        return;
    show_selection();
    if (dropped_ || kind() == CBS_SIMPLE || command(CBN_SELENDOK))
        command(CBN_SELCHANGE);
}

// The selection and the field are settled before close(), whose notifications let the parent read
// them. The parent may also destroy the combo box there, hence the check before the last one.
void ComboBox::accept(int32_t item) {
    list_->send(LB_SETCURSEL, item);
    show_selection();
    close(CBN_SELENDOK);
    if (alive())
        command(CBN_SELCHANGE);
}

// Fits the list to whole rows. If list_height_ is 128, the border 1 and an item 16 high, the room
// is 126 and holds 7 rows: 20 items get 7 rows and a height of 114, while 3 items get 3. Half the
// work area is the upper limit for the room. An empty list still gets one row, and so does a room
// smaller than an item.
WsSize ComboBox::dropped_size() const {
    const int32_t row = list_->item_height();
    const int32_t room = std::min(list_height_, ws_work_area(window()).height() / 2) - 2 * WS_BORDER_WIDTH;
    const int32_t rows =
        std::clamp(list_->items().count(), 1, list_height_ > 0 ? std::max(room / row, 1) : USUAL_ROWS);
    // The width that was asked for is that of the texts, and a scroll bar must not cover their ends.
    const int32_t extra =
        2 * WsListControl::TEXT_INDENT + (rows < list_->items().count() ? WS_SCROLL_BAR_WIDTH : 0);
    return {std::max(list_width_ + extra, client_rect().width()), rows * row + 2 * WS_BORDER_WIDTH};
}

// The parent may fill the list when it gets CBN_DROPDOWN, so the size is worked out after that. It
// may also open the list itself with CB_SHOWDROPDOWN, which is why dropped_ is checked again.
void ComboBox::open() {
    if (dropped_ || kind() == CBS_SIMPLE || !command(CBN_DROPDOWN) || dropped_)
        return;
    dropped_ = true;
    ws_drop_down(list_->window(), ws_window_rect(window()), dropped_size(), has_ex_style(WS_EX_RIGHT));
    // Without a selection, an item that equals the typed text is selected. Failing that, the first
    // item that begins with the text is only scrolled to the top, and the edit keeps what was
    // typed.
    const int32_t item = list_->selected() >= 0 ? list_->selected() : find_typed(LB_FINDSTRINGEXACT);
    list_->send(LB_SETCURSEL, item);
    list_->send(LB_SETTOPINDEX, std::max(item >= 0 ? item : find_typed(LB_FINDSTRING), 0));
    // The capture brings the presses outside the list to it, so that they can close it.
    ws_set_capture(list_->window());
    invalidate();
}

// Does nothing unless the list is dropped, so it can be called freely, and each opening gets one
// outcome. dropped_ is cleared before the capture is released, as that calls back into this
// method. The selection isn't touched or restored, whatever the outcome.
void ComboBox::close(int32_t outcome) {
    if (!std::exchange(dropped_, false))
        return;
    if (list_->captured())
        ws_release_capture();
    ws_show_window(list_->window(), SW_HIDE);
    invalidate();
    if (command(outcome))
        command(CBN_CLOSEUP);
}

// --- Messages ----------------------------------------------------------------------------------------------

void ComboBox::on_part_command(WsWindow part, uint32_t code) {
    if (part == list_->window() && code == LBN_SELCHANGE) {
        show_selection();
        command(CBN_SELCHANGE);
    } else if (part == list_->window() && code == LBN_DBLCLK) {
        command(CBN_DBLCLK);
    } else if (part == edit_ && code == EN_UPDATE && !setting_text_) {
        // The text is now the user's own and no longer that of an item, so the selection goes
        // before the parent hears of the change.
        list_->send(LB_SETCURSEL, -1);
        command(CBN_EDITUPDATE);
    } else if (part == edit_ && code == EN_CHANGE && !setting_text_) {
        command(CBN_EDITCHANGE);
    }
}

std::optional<intptr_t> ComboBox::on_text_message(const WsMessage& message) {
    const auto to_edit = [&](uint32_t number, uintptr_t wparam, intptr_t lparam) {
        return edit_ ? ws_send(edit_, number, wparam, lparam) : CB_ERR;
    };
    // Without an edit, the window's text is that of the selected item.
    const auto text = [&] {
        return edit_ ? ws_window_text(edit_) : selected_text();
    };
    switch (message.number) {
    case WM_GETTEXT: return ws_answer_text(text(), message.wparam, message.lparam);
    case WM_GETTEXTLENGTH: return text().size();
    case WM_SETTEXT:
        if (!edit_)
            return CB_ERR;
        set_edit_text(ws_text(message.lparam));
        // Setting the very text of the selected item keeps the selection. Any other text drops it,
        // as typing does, but without a notification.
        if (text() != selected_text())
            list_->send(LB_SETCURSEL, -1);
        return true;
    case WM_CUT:
    case WM_COPY:
    case WM_PASTE:
    case WM_CLEAR:
    case WM_UNDO: return to_edit(message.number, 0, 0);
    case CB_GETEDITSEL: return to_edit(EM_GETSEL, message.wparam, message.lparam);
    case CB_LIMITTEXT: return to_edit(EM_LIMITTEXT, message.wparam, 0) == CB_ERR ? CB_ERR : 1;
    case CB_SETEDITSEL: {
        // Each half has 16 bits, so -1 arrives as 0xFFFF and must be widened by hand. An lparam of
        // 0xFFFF0000 has start 0 and end -1 and selects the whole text.
        const auto position = [](uint16_t half) {
            return half == UINT16_MAX ? -1 : half;
        };
        return to_edit(EM_SETSEL, position(ws_low(message.lparam)), position(ws_high(message.lparam)));
    }
    default: return std::nullopt;
    }
}

std::optional<intptr_t> ComboBox::on_message(const WsMessage& message) {
    // Messages arrive before the list exists. These two are answered here because their handlers
    // use list_ unchecked; on_create() catches up on the enabled state.
    if (!list_)
        return message.number == WM_SETFONT || message.number == WM_ENABLE ? std::optional<intptr_t>(0)
                                                                           : std::nullopt;
    for (const auto& [own, of_list] : LIST_MESSAGES) {
        if (message.number != own)
            continue;
        // The field may show the item concerned. It is enough to invalidate before the list has
        // acted, since painting comes later.
        if (own == CB_DELETESTRING || own == CB_SETITEMDATA)
            invalidate();
        return list_->send(of_list, message.wparam, message.lparam);
    }
    const auto index = static_cast<int32_t>(message.wparam);
    switch (message.number) {
    case CB_RESETCONTENT:
        list_->send(LB_RESETCONTENT);
        show_selection();
        return true;
    case CB_SETCURSEL:
        // With 3 items, index 5 becomes -1, which clears the selection, empties the field and is
        // the answer too.
        list_->send(LB_SETCURSEL, list_->items().has(index) ? index : -1);
        show_selection();
        return list_->selected();
    case CB_SELECTSTRING:
        // When nothing is found, the field stays as it is.
        if (list_->send(LB_SELECTSTRING, message.wparam, message.lparam) == LB_ERR)
            return CB_ERR;
        show_selection();
        return list_->selected();

    case CB_SHOWDROPDOWN:
        if (message.wparam)
            open();
        else
            close(CBN_SELENDCANCEL);
        return true;
    case CB_GETDROPPEDSTATE: return dropped_;
    case CB_GETDROPPEDCONTROLRECT:
        if (auto* rect = ws_record<WsRect>(message.lparam)) {
            *rect = ws_window_rect(window());
            rect->bottom += list_height_;
            return true;
        }
        return CB_ERR;
    // Falls through to answer with the width in force, which is never below that of the combo box.
    case CB_SETDROPPEDWIDTH: list_width_ = std::clamp(index, 0, INT16_MAX); [[fallthrough]];
    case CB_GETDROPPEDWIDTH: return std::max(list_width_, client_rect().width());
    case CB_GETITEMHEIGHT: return index == -1 ? row_height_ : list_->item_height();
    case CB_SETITEMHEIGHT:
        if (index != -1)
            return list_->send(LB_SETITEMHEIGHT, 0, message.lparam);
        if (message.lparam < 1 || message.lparam > UINT8_MAX)
            return CB_ERR;
        // The window's height follows from the row height, so it has to be fitted again.
        row_height_ = static_cast<int32_t>(message.lparam);
        fit_height();
        return CB_OKAY;

    case WM_CTLCOLOREDIT:
    case WM_CTLCOLORSTATIC:
    case WM_CTLCOLORLISTBOX: {
        // The usual handling comes first, so that the parent has the last word on the device
        // context. Its brush counts unless it is 0.
        const intptr_t usual = handle(message);
        const intptr_t brush = ws_send(parent(), message.number, message.wparam, message.lparam);
        return brush ? brush : usual;
    }
    case WM_COMMAND:
        on_part_command(static_cast<WsWindow>(message.lparam), ws_high(message.wparam));
        return 0;
    case WM_WINDOWPOSCHANGING:
        // The position is changed in place, and the message then goes on to the usual handling,
        // which uses it.
        if (auto* pos = ws_record<WsWindowPos>(message.lparam))
            on_position_changing(*pos);
        return std::nullopt;
    case WM_WINDOWPOSCHANGED:
        // A pop-up list wouldn't vanish along with a combo box that is hidden.
        if (!ws_is_visible(window()))
            close(CBN_SELENDCANCEL);
        return std::nullopt;
    default: return on_text_message(message);
    }
}

// --- Input -------------------------------------------------------------------------------------------------

// The edit leaves the list's keys to the combo box, and has the focus in its name.
intptr_t ComboBox::edit_procedure(WsWindow edit, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto combo = of<ComboBox>(ws_parent(edit));
    // Keys that on_key() doesn't use, such as Left or Home, go on to the edit and move its caret.
    if (combo && (number == WM_KEYDOWN || number == WM_SYSKEYDOWN) &&
        combo->on_key({.key = static_cast<uint32_t>(wparam), .alt = number == WM_SYSKEYDOWN}))
        return 0;
    if (combo && number == WM_GETDLGCODE)
        return combo->wanted_keys();
    const intptr_t answer = ws_control_proc<WsTextField>(edit, number, wparam, lparam);
    // The combo box passes the focus it gets on to the edit. Seen from outside that is one change,
    // so the edit names the window that had the focus before both, and a loss to the combo box
    // isn't reported, since on_focus() sends the focus straight back.
    const bool is_between_parts = combo && wparam == combo->window();
    if (combo && number == WM_SETFOCUS)
        combo->set_has_focus(true, is_between_parts ? combo->focus_from_ : wparam);
    else if (combo && number == WM_KILLFOCUS && !is_between_parts)
        combo->set_has_focus(false, wparam);
    return answer;
}

// The text is selected when the user comes to the field, but stays as it was when only its window comes back.
void ComboBox::set_has_focus(bool has_focus, WsWindow other) {
    if (std::exchange(has_focus_, has_focus) == has_focus || !list_)
        return;
    invalidate();
    list_->invalidate();
    const bool is_outside = ws_top_level(other) != ws_top_level(window());
    // The flag is set when the focus goes to another top-level window and used up at the next
    // gain. Switching to another window and back thus keeps the edit's selection, while coming
    // from a neighbouring control selects all.
    const bool comes_back = std::exchange(has_left_with_window_, !has_focus && is_outside) && is_outside;
    if (!has_focus)
        close(CBN_SELENDCANCEL);
    else if (!comes_back)
        ws_send(edit_, EM_SETSEL, 0, -1);
    command(has_focus ? CBN_SETFOCUS : CBN_KILLFOCUS);
}

void ComboBox::on_focus(bool gained, WsWindow other) {
    if (edit_ && gained) {
        // This must be stored before the call, during which edit_procedure() reads it.
        focus_from_ = other;
        ws_set_focus(edit_);
    } else if (!edit_ || other != edit_) {
        set_has_focus(gained, other);
    }
}

// While the list is dropped, Enter and Escape must reach it and not the dialog's default and
// cancel buttons.
uint32_t ComboBox::wanted_keys() const {
    return DLGC_WANTARROWS | DLGC_WANTCHARS | (dropped_ ? DLGC_WANTALLKEYS : 0);
}

// F4 without Alt, or Alt with Up or Down, opens and closes the list. The result tells
// edit_procedure() whether the key is used up.
bool ComboBox::on_key(const WsKeyEvent& event) {
    if (!list_)
        return false;
    const bool upright = event.key == VK_UP || event.key == VK_DOWN;
    const bool toggles = event.alt ? upright : event.key == VK_F4;
    if (toggles && !dropped_) {
        open();
    } else if (dropped_ && event.key == VK_ESCAPE) {
        close(CBN_SELENDCANCEL);
    } else if (dropped_ && (toggles || event.key == VK_RETURN)) {
        // The marked item is the one under the pointer, or else the selected one. CBN_SELCHANGE is
        // sent only if that changes the selection. Without any selection the typed text stays in
        // the field.
        if (list_->marked() != list_->selected()) {
            accept(list_->marked());
        } else {
            if (list_->selected() >= 0)
                show_selection();
            close(CBN_SELENDOK);
        }
    } else {
        // With an edit, only Up, Down, Page Up and Page Down are the list's. Without one, other
        // keys may move the selection too.
        const bool for_list =
            !event.alt && (!edit_ || upright || event.key == VK_PRIOR || event.key == VK_NEXT);
        const std::optional<int32_t> item = for_list ? item_for_key(event.key) : std::nullopt;
        if (item)
            step_to(*item);
        return item.has_value();
    }
    return true;
}

bool ComboBox::on_char(char16_t unit) {
    if (edit_)
        ws_send(edit_, WM_CHAR, unit);
    else if (const std::optional<int32_t> item = list_ ? list_->item_for_char(unit) : std::nullopt)
        step_to(*item);
    return true;
}

// A dropped list scrolls by the number of notches, and its selection stays. A closed one moves by
// a single item for each event, however many notches it has, and only with the focus, so that a
// wheel passing over it changes nothing.
bool ComboBox::on_wheel(int32_t notches, const WsMouseEvent&) {
    if (dropped_)
        list_->scroll_to(list_->scroll_origin() -
                         WsPoint{0, notches * WS_WHEEL_LINES * list_->item_height()});
    else if (has_focus_)
        on_key({.key = notches > 0 ? VK_UP : VK_DOWN});
    return dropped_ || has_focus_;
}

void ComboBox::on_mouse_down(const WsMouseEvent& event) {
    if (event.button != WsButton::Left)
        return;
    if (!has_focus_)
        ws_set_focus(window());
    // The focus is checked again because the call above may not have brought it. With an edit only
    // the button opens the list, and otherwise the whole field does. A press while the list is
    // dropped goes to the list, which closes itself.
    if (has_focus_ && (!edit_ || parts().button.contains(event.point)))
        open();
}

// --- Painting ----------------------------------------------------------------------------------------------

void ComboBox::paint(WsPainter& painter) {
    if (!list_)
        return;
    const WsComboParts all = parts();
    // A disabled field asks for its colours as a static text does.
    const uint32_t colors = enabled() ? WM_CTLCOLOREDIT : WM_CTLCOLORSTATIC;
    const WsLook shown = {.disabled = !enabled(), .hot = hovered(), .focused = has_focus_};
    painter.fill_brush(client_rect(), ask_colors(painter.dc(), colors));
    painter.field_outline(outline(), shown);
    if (!all.button.empty())
        painter.glyph_button(WsGlyph::ArrowDown, all.button,
                             {.disabled = shown.disabled, .hot = shown.hot, .pressed = dropped_});
    if (edit_ || !paints_text())
        return;

    if (list_->owner_drawn()) {
        const auto clip = painter.clip_to(all.field);
        // While the list is dropped, the highlight is shown there and not in the field.
        const uint32_t state =
            (has_focus_ && !dropped_ ? ODS_SELECTED | ODS_FOCUS : 0) | (enabled() ? 0 : ODS_DISABLED);
        list_->ask_owner_to_draw(painter.dc(), list_->selected(), all.field.inset(FIELD_INSET - 1, 0),
                                 state | ODS_COMBOBOXEDIT);
        return;
    }
    uint32_t format = DT_CELL;
    if (has_ex_style(WS_EX_RIGHT | WS_EX_LAYOUTRTL))
        format |= DT_RIGHT;
    if (has_ex_style(WS_EX_RTLREADING))
        format |= DT_RTLREADING;
    painter.text(selected_text(), all.field.inset(WsListControl::TEXT_INDENT, 0),
                 ws_label_color(shown, painter.text_color()), format);
}

const WsBuiltinClass combo_registration(WS_COMBO_BOX_CLASS, ws_control_proc<ComboBox>, CS_DBLCLKS);
const WsBuiltinClass list_registration(WS_COMBO_LIST_CLASS, ws_control_proc<ComboList>,
                                       CS_DBLCLKS | CS_HREDRAW | CS_SAVEBITS);

} // namespace

// A handle of another class gives no parts, and in the next function 0.
std::optional<WsComboParts> ws_combo_parts(WsWindow combo) {
    const auto control = WsControl::of<ComboBox>(combo);
    return control ? std::optional(control->parts()) : std::nullopt;
}

WsWindow ws_combo_of_list(WsWindow list) {
    const auto control = WsControl::of<ComboList>(list);
    return control ? control->speaker() : 0;
}
