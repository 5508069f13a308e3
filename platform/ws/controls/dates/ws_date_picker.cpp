/*
 * Keeps one date and time and lets the user change it field by field, with digits, arrow keys, the
 * wheel, a spinner or a calendar that drops down. Messages from the program end in store(), which
 * notifies nobody, while user input goes through change() or change_by_typing(), which check the
 * value and notify the parent once it is stored. Digits wait in typed_ until take_typed() turns
 * them into an entry of numbers_, so input code calls that before it moves current_. popup_ is set
 * while the calendar is down, and keys, wheel and painting behave differently then.
 */
#include "ws/controls/dates/ws_date_picker.h"

#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "shr/values/shr_scan.h"
#include "ws/controls/common/ws_inline_editor.h"
#include "ws/controls/common/ws_interruption.h"
#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/dates/ws_date_fields.h"
#include "ws/controls/dates/ws_day_chooser.h"
#include "ws/ws_input.h"

namespace {

constexpr int32_t BUTTON_WIDTH = 20;
constexpr int32_t TEXT_MARGIN = 3;
// One before the first index, so that step_field(1) starts its search at field 0.
constexpr int32_t NO_FIELD = -1;
constexpr uint32_t REPEAT_TIMER = WS_FIRST_CONTROL_TIMER;
constexpr uint32_t FIRST_REPEAT_MS = 400;
constexpr uint32_t REPEAT_MS = 80;

// The time format shares its lowest bit with DTS_UPDOWN, so the whole pattern is compared: 0x1 &
// 0x9 gives 0x1, which is not 0x9, and a date picker with a spinner still gets a date format.
std::u16string_view standard_format(uint32_t style) {
    if ((style & DTS_TIMEFORMAT) == DTS_TIMEFORMAT)
        return u"HH:mm:ss";
    return shr_text(style & DTS_LONGDATEFORMAT ? ShrText::PickerLongDate : ShrText::PickerDate);
}

class DatePicker : public WsControl {
    // --- Messages ------------------------------------------------------------------------------------------

    bool on_create(const WsCreation&) override {
        set_format({});
        return true;
    }
    // Closes the pop-up directly and not through close_up(), so no DTN_CLOSEUP is sent from a
    // picker that is going away.
    void on_destroy() override {
        if (popup_)
            popup_->close();
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const uintptr_t wparam = message.wparam;
        const intptr_t lparam = message.lparam;
        WsSystemTime* time = ws_record<WsSystemTime>(lparam);
        switch (message.number) {
        case WM_GETTEXT: return ws_answer_text(shown_text(), wparam, lparam);
        case WM_GETTEXTLENGTH: return shown_text().size();
        case DTM_GETSYSTEMTIME:
            // The record is written only when there is a value. Without one the caller's record
            // stays as it was and the answer is GDT_NONE.
            if (time && has_value_)
                *time = value_;
            return !time ? GDT_ERROR : has_value_ ? GDT_VALID : GDT_NONE;
        case DTM_SETSYSTEMTIME:
            // Numbers the user has typed must not be combined with a date that the program sets
            // later, so they go even if the new time is then refused.
            numbers_.clear();
            if (wparam == GDT_NONE)
                return store(value_, false);
            return wparam == GDT_VALID && time && allowed(*time) && store(*time, true);
        case DTM_GETRANGE: return limits_.get(ws_record<WsTimeRange>(lparam));
        // Once the range is accepted, the value is moved to the nearest allowed day and keeps its
        // time of day. With a first day of 10 May, 3 May 14:30 becomes 10 May 14:30. The parent
        // gets no notice of it.
        case DTM_SETRANGE:
            return limits_.set(wparam, ws_record<WsTimeRange>(lparam)) &&
                   store(ws_on_day(limits_.nearest(ws_day(value_)), value_), has_value_);
        case DTM_GETMCCOLOR: return calendar_color(wparam);
        case DTM_SETMCCOLOR: return set_calendar_color(wparam, lparam);
        case DTM_GETMONTHCAL: return calendar();
        case DTM_GETMCFONT: return calendar_font_;
        case DTM_SETMCFONT: calendar_font_ = wparam; return ws_send(calendar(), WM_SETFONT, wparam, true);
        case DTM_SETFORMAT: set_format(ws_text(lparam)); return true;
        }
        return std::nullopt;
    }

    // The bit of the spinner is one of the four that name a format, and whoever sets those clears it. So a
    // picker that was made with a spinner keeps it.
    void set_format(std::u16string_view format) {
        // No fields yet means that this is the call from on_create(), the one time the creation
        // style is read. The masked bits must equal DTS_UPDOWN exactly: 0x1 counts, while 0x9 for
        // a time does not.
        if (fields_.empty())
            made_with_spinner_ = (style() & DTS_FORMATMASK) == DTS_UPDOWN;
        const bool standard = format.empty();
        // A format of the program's own leaves has_spinner_ as it is; only a return to the
        // standard format decides it anew.
        if (standard)
            has_spinner_ = made_with_spinner_ || has_style(DTS_UPDOWN);
        fields_ = ws_date_fields(standard ? standard_format(style()) : format);
        typed_.clear();
        numbers_.clear();
        // What was saved for an interruption holds an index into the old fields, so it can't
        // outlive them. The same goes for current_, which starts over at the first editable field.
        left_.reset();
        current_ = NO_FIELD;
        step_field(1);
    }

    using Numbers = std::vector<std::pair<WsDateField, int32_t>>;
    // The state of unfinished typing when the focus left. The result is the value after those
    // digits were taken, by which on_focus() can tell whether anything has changed since.
    struct Typing {
        int32_t field;
        std::string digits;
        Numbers numbers;
        WsSystemTime result = {};
    };

    // --- The value -----------------------------------------------------------------------------------------

    bool allowed(const WsSystemTime& time) const {
        return ws_time_is_valid(time) && limits_.contains(ws_day(time));
    }

    // Doesn't check the time against the limits; the callers do that. The day of the week is
    // worked out again from the date, so that a wrong one from a caller neither stays nor upsets
    // later comparisons. Digits not yet taken are dropped. It answers true so that message cases
    // can return it directly.
    bool store(const WsSystemTime& time, bool has_value) {
        value_ = ws_on_day(ws_day(time), time);
        has_value_ = has_value;
        typed_.clear();
        invalidate();
        return true;
    }

    // It is for what the user does.
    void change(const WsSystemTime& time, bool has_value = true) {
        numbers_.clear();
        change_by_typing(time, has_value);
    }

    void change_by_typing(const WsSystemTime& time, bool has_value) {
        // The comparison uses the same corrected day of the week that store() would write. A time
        // that differs in nothing else counts as unchanged and sends no notice.
        if (!allowed(time) || (ws_on_day(ws_day(time), time) == value_ && has_value == has_value_))
            return;
        store(time, has_value);
        WsDateNotify record = {{}, has_value ? GDT_VALID : GDT_NONE, value_};
        notify(DTN_DATETIMECHANGE, record);
    }

    // Without a value even the fixed text between the fields is left out, so the window text is
    // empty then.
    std::u16string shown_text() const {
        std::u16string text;
        for (const WsDateField& field : fields_)
            text += has_value_ ? field.show(value_) : u"";
        return text;
    }

    // --- The fields ----------------------------------------------------------------------------------------

    void step_field(int32_t step) {
        const auto count = static_cast<int32_t>(fields_.size());
        // Tries each field once, going round at the ends, and stays put when none is editable.
        // Adding 2 * count keeps the sum from going negative: with 5 fields, a step of -1 from
        // field 0 gives (0 - 1 + 10) % 5 = 4. With no fields the loop never runs, so nothing is
        // divided by zero.
        for (int32_t tried = 1; tried <= count; ++tried) {
            if (const int32_t index = (current_ + step * tried + 2 * count) % count;
                fields_[index].editable()) {
                current_ = index;
                break;
            }
        }
        invalidate();
    }

    // Past either end of its range, a field begins again at the other.
    void spin(int32_t by) {
        if (current_ == NO_FIELD)
            return;
        const WsDateField& field = fields_[current_];
        const auto [least, most] = field.range(value_);
        const int32_t span = most - least + 1;
        // The remainder in C++ keeps the sign of its left side, hence the second span. For a range
        // of 0 to 23, one down from 0 gives (-1 % 24 + 24) % 24 = 23, and one up from 23 gives 0.
        change(field.with_number(value_, least + ((field.number(value_) - least + by) % span + span) % span));
    }

    // Needs a current field, which the callers check. A number out of range is ignored, not moved
    // to the nearest end.
    void set_field(int32_t number) {
        const auto [least, most] = fields_[current_].range(value_);
        if (number >= least && number <= most)
            change(fields_[current_].with_number(value_, number));
    }

    // Digits are collected until no further one could follow, or the user leaves the field.
    void type_digit(char digit) {
        typed_ += digit;
        invalidate();
        const WsDateField& field = fields_[current_];
        // With a most_typed() of 12 and two digits, a 3 is taken at once, because 30 is more than
        // 12, while a 1 waits, because 10 is not. The length is tested as well, so that leading
        // zeros come to an end.
        if (std::ssize(typed_) >= field.digits() || std::stoi(typed_) * 10 > field.most_typed())
            take_typed();
    }

    // All numbers typed so far count together, since day 31 may have to wait for its month.
    void take_typed() {
        invalidate();
        if (typed_.empty())
            return;
        // typed_ is emptied before anything can be notified, and also when the field refuses the
        // digits. Digits exist only with a current field, so the index is valid here.
        const std::optional<std::pair<WsDateField, int32_t>> read =
            fields_[current_].read(std::exchange(typed_, {}));
        if (!read)
            return;
        // A field typed twice counts with its latest number, so numbers_ has at most one entry of
        // a kind.
        std::erase_if(numbers_, [&](const auto& number) { return number.first.kind == read->first.kind; });
        numbers_.push_back(*read);
        std::ranges::sort(numbers_, {}, [](const auto& number) { return number.first.kind; });
        // Starts from the stored value each time and applies the numbers in order of kind. If the
        // result isn't allowed, the value stays but numbers_ is kept: 31 typed over a day in April
        // may be refused, and typing month 5 next then tries both together.
        WsSystemTime time = value_;
        for (const auto& [field, number] : numbers_)
            time = field.with_number(time, number);
        // Using change() here would clear numbers_ and with it the numbers that later fields still
        // need.
        change_by_typing(time, true);
    }

    // --- Places and painting -------------------------------------------------------------------------------

    WsRect button() const {
        // In a control narrower than the button, the left edge stops at 0 instead of going
        // negative.
        const WsRect all = client_rect();
        return {std::max(all.right - BUTTON_WIDTH, 0), all.top, all.right, all.bottom};
    }

    WsRect spinner_half(bool upper) const {
        WsRect half = button();
        (upper ? half.bottom : half.top) = half.center().y;
        return half;
    }

    std::u16string text_of(int32_t index) const {
        return index == current_ && !typed_.empty() ? std::u16string(typed_.begin(), typed_.end())
                                                    : fields_[index].show(value_);
    }

    // Gives one rectangle for each field, fixed text included, in the order of fields_; painting
    // and clicks both depend on that match.
    std::vector<WsRect> field_rects() const {
        const WsRect line = client_rect().centered({0, ws_font_metrics(font()).height + 2});
        std::vector<WsRect> rects;
        for (int32_t x = TEXT_MARGIN; const WsDateField& field : fields_) {
            // The wider of the stored and the half-typed text counts, so the fields to the right
            // don't jump left when a single digit replaces a longer number. The number of
            // rectangles so far is the index of the field being measured.
            const int32_t width = std::max(ws_text_extent(font(), field.show(value_)).width,
                                           ws_text_extent(font(), text_of(rects.size())).width) +
                                  2 * field.editable();
            rects.push_back({x, line.top, x + width, line.bottom});
            x += width;
        }
        return rects;
    }

    void paint(WsPainter& painter) override {
        painter.fill(client_rect(), ws_color(enabled() ? COLOR_WINDOW : COLOR_BTNFACE));
        const auto paint_button = [&](WsGlyph glyph, const WsRect& rect) {
            painter.glyph_button(glyph, rect,
                                 {.disabled = !enabled(),
                                  .hot = hovered() && rect.contains(pointer_),
                                  .pressed = popup_ != nullptr});
        };
        if (has_spinner_) {
            paint_button(WsGlyph::ArrowUp, spinner_half(true));
            paint_button(WsGlyph::ArrowDown, spinner_half(false));
        } else {
            paint_button(WsGlyph::Calendar, button());
        }
        // Text is drawn without a clip of its own, so this region is what keeps long formats from
        // running into the button.
        const auto clip = painter.clip_to({0, 0, button().left, client_rect().bottom});
        for (int32_t index = 0; const WsRect& rect : field_rects()) {
            const WsLook state = {.disabled = !enabled(),
                                  .focused = true,
                                  .selected = index == current_ && focused() && !popup_};
            const WsColor color = painter.item(rect, state, ws_color(COLOR_WINDOWTEXT));
            // A picker without a value shows no text except the digits being typed.
            if (has_value_ || (index == current_ && !typed_.empty()))
                painter.text(text_of(index), rect, color,
                             DT_SINGLELINE | DT_VCENTER | DT_CENTER | DT_NOPREFIX | DT_NOCLIP);
            ++index;
        }
    }

    // --- The calendar --------------------------------------------------------------------------------------

    WsWindow calendar() const { return popup_ ? popup_->calendar() : 0; }

    intptr_t calendar_color(uintptr_t index) const {
        return index < WS_CALENDAR_COLORS ? intptr_t{chooser_.colors[index].value_or(WS_NO_COLOR)} : -1;
    }

    // The colour is kept in chooser_ for calendars made later, and also sent to the one that may
    // be down now. The old colour is read first, because it is the answer.
    intptr_t set_calendar_color(uintptr_t index, WsColor color) {
        const intptr_t before = calendar_color(index);
        if (index < WS_CALENDAR_COLORS)
            chooser_.colors[index] = color;
        ws_send(calendar(), MCM_SETCOLOR, index, color);
        return before;
    }

    // The calendar is made and given its font and range while still hidden, and the parent is told
    // before it is shown, so that the parent can reach it through DTM_GETMONTHCAL and adjust it.
    void drop_down() {
        chooser_.day = value_;
        chooser_.align_right = has_style(DTS_RIGHTALIGN);
        popup_ = WsCalendarPopup::make(window(), chooser_, [this](auto news) { on_calendar(news); });
        WsTimeRange range;
        ws_send(calendar(), WM_SETFONT, calendar_font_ ? calendar_font_ : font());
        // get() fills the range and answers which ends are given. The other argument is just its
        // address, so it doesn't matter which of the two is evaluated first.
        ws_send(calendar(), MCM_SETRANGE, limits_.get(&range), ws_address(&range));
        before_drop_ = {value_, has_value_};
        invalidate();
        notify(DTN_DROPDOWN);
        // The parent may have closed the calendar while it handled the notice, which resets
        // popup_. The local pointer keeps the object until show() has answered.
        if (const auto popup = popup_; popup && !popup->show())
            close_up();
    }

    void close_up() {
        if (!popup_)
            return;
        // popup_ is emptied before the window is destroyed, so a call that comes back here
        // meanwhile finds nothing to do and DTN_CLOSEUP is sent once.
        std::exchange(popup_, nullptr)->close();
        invalidate();
        notify(DTN_CLOSEUP);
    }

    // This is no handler of the picker's own window, so nothing else keeps the picker while its parent hears.
    void on_calendar(WsCalendarPopup::News news) {
        using enum WsCalendarPopup::News;
        const auto kept = of<DatePicker>(window());
        // The calendar supplies the day and the value keeps its time: choosing 9 May at 3 May
        // 14:30 gives 9 May 14:30. The parent hears of this and may close the calendar itself,
        // after which close_up() does nothing.
        if (news != Dismissed)
            change(ws_on_day(ws_day(popup_->day()), value_));
        if (news != Moved)
            close_up();
    }

    // --- Input ---------------------------------------------------------------------------------------------

    uint32_t wanted_keys() const override {
        // While the calendar is down, Escape, Tab and Enter must come here too, instead of being
        // used by a dialog for its own buttons and tab order.
        return DLGC_WANTARROWS | DLGC_WANTCHARS | (popup_ ? DLGC_WANTALLKEYS : 0);
    }
    void on_enable(bool) override { close_up(); }
    void on_hover(bool) override { invalidate(); }

    // Who was interrupted goes on typing where he was.
    void on_focus(bool gained, WsWindow other) override {
        const bool is_interruption = ws_is_interruption(window(), other);
        // Copied before take_typed() uses up the digits. If a 1 was typed for the month, January
        // is stored on leaving; on return from an interruption the 1 is put back, and a 2 can
        // still make it December. If the value has changed meanwhile, the saved digits are not
        // used.
        Typing typing = {current_, typed_, numbers_};
        take_typed();
        numbers_.clear();
        if (!gained) {
            typing.result = value_;
            left_ = is_interruption ? std::optional(typing) : std::nullopt;
        } else if (left_ && is_interruption && left_->result == value_) {
            current_ = left_->field;
            typed_ = left_->digits;
            numbers_ = left_->numbers;
        } else {
            current_ = NO_FIELD;
            step_field(1); // A click then chooses another.
        }
        if (gained)
            ws_set_caret_rect(window(), {}); // Nobody needs an input method for digits.
        close_up();
        notify(gained ? NM_SETFOCUS : NM_KILLFOCUS);
    }

    bool on_key(const WsKeyEvent& event) override {
        const bool toggles = event.alt ? event.key == VK_DOWN || event.key == VK_UP : event.key == VK_F4;
        if (toggles && !has_spinner_) {
            popup_ ? close_up() : drop_down();
            return true;
        }
        if (event.alt)
            return false;
        if (popup_) {
            // Goes through change(), so the parent is notified again if moving about in the
            // calendar had altered the value.
            if (event.key == VK_ESCAPE)
                change(before_drop_.first, before_drop_.second);
            if (event.key == VK_ESCAPE || event.key == VK_TAB)
                close_up();
            ws_send(calendar(), WM_KEYDOWN, event.key);
            return true;
        }
        if (event.key == VK_F2 && has_style(DTS_APPCANPARSE)) {
            edit_freely();
            return true;
        }
        if (event.key == VK_BACK && !typed_.empty()) {
            typed_.pop_back();
            invalidate();
            return true;
        }
        // The virtual keys from VK_END to VK_DOWN are consecutive: End, Home and the four arrows.
        // Enter passes too, but does no more than take the typed digits.
        if ((event.key < VK_END || event.key > VK_DOWN) && event.key != VK_RETURN)
            return false;
        // Must come before the field or the value changes, since the digits belong to the current
        // field and the next steps start from the value they give.
        take_typed();
        if (event.key == VK_LEFT || event.key == VK_RIGHT)
            step_field(event.key == VK_RIGHT ? 1 : -1);
        else if (event.key == VK_UP || event.key == VK_DOWN)
            spin(event.key == VK_UP ? 1 : -1);
        else if (current_ != NO_FIELD && event.key != VK_RETURN)
            set_field(event.key == VK_HOME ? fields_[current_].range(value_).first
                                           : fields_[current_].range(value_).second);
        return true;
    }

    bool on_char(char16_t typed) override {
        if (popup_ || current_ == NO_FIELD)
            return false;
        typed = shr_plain_figure(typed);
        const char16_t letter = shr_lower_ascii(typed);
        if (fields_[current_].kind == WsDateField::Kind::HalfOfDay && (letter == u'a' || letter == u'p')) {
            // The comparison gives the number of the half: 0 for a, 1 for p.
            set_field(letter == u'p');
        } else if (typed >= u'0' && typed <= u'9') {
            type_digit(static_cast<char>(typed));
        } else if (std::u16string_view(u"/-.,: ").find(typed) != std::u16string_view::npos) {
            // A separator finishes the field early, so 1 and then a slash gives 1 without waiting
            // for a second digit.
            take_typed();
            step_field(1);
        }
        return true;
    }

    void edit_freely() {
        editor_.open(*this, {0, 0, button().left, client_rect().bottom}, shown_text(), 0,
                     [this](const char16_t* text) {
                         // The record starts with the present value and GDT_VALID, so if a value
                         // is shown, a parent that leaves the record alone changes nothing. Flags
                         // other than GDT_VALID and GDT_NONE are ignored, and without a text the
                         // parent isn't asked.
                         WsDateTextNotify record = {{}, text, value_};
                         if (text)
                             notify(DTN_USERSTRING, record);
                         if (text && (record.flags == GDT_VALID || record.flags == GDT_NONE))
                             change(record.flags == GDT_VALID ? record.time : value_,
                                    record.flags == GDT_VALID);
                     });
    }

    bool on_wheel(int32_t notches, const WsMouseEvent&) override {
        if (popup_)
            ws_send(calendar(), WM_KEYDOWN, notches > 0 ? VK_PRIOR : VK_NEXT);
        else if (focused())
            spin(notches);
        return focused();
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left || popup_)
            return;
        ws_set_focus(window());
        // Comes after the focus is set, which may have chosen the first field, and before the
        // click picks another. It also marks the window for repainting, so the new choice gets
        // drawn.
        take_typed();
        if (button().contains(event.point))
            return has_spinner_ ? hold_spinner(spinner_half(true).contains(event.point) ? 1 : -1)
                                : drop_down();
        if (event.double_click && has_style(DTS_APPCANPARSE))
            return edit_freely();
        for (int32_t index = 0; const WsRect& rect : field_rects()) {
            // The last editable field that begins at or before the pointer wins. With editable
            // fields at 3 and 25 and a separator at 21, a click at 23 chooses the first and one at
            // 200 the second.
            if (fields_[index].editable() && event.point.x >= rect.left)
                current_ = index;
            ++index;
        }
    }

    // The timer is set before the first step because spin() notifies the parent. Should the
    // capture be lost during that, on_capture_lost() finds the timer and stops it.
    void hold_spinner(int32_t by) {
        ws_set_capture(window());
        held_spin_ = by;
        ws_timer_set(window(), REPEAT_TIMER, FIRST_REPEAT_MS);
        spin(by);
    }

    void on_timer(uint32_t id) override {
        if (id != REPEAT_TIMER)
            return;
        // Setting the same timer again replaces the longer first delay with the shorter one.
        ws_timer_set(window(), REPEAT_TIMER, REPEAT_MS);
        spin(held_spin_);
    }

    void on_mouse_up(const WsMouseEvent&) override {
        // Giving up the capture leads to on_capture_lost(), where the timer is stopped, so a
        // release and a capture taken by another window end the repeat alike.
        if (captured())
            ws_release_capture();
    }

    void on_capture_lost() override { ws_timer_kill(window(), REPEAT_TIMER); }

    void on_mouse_move(const WsMouseEvent& event) override {
        pointer_ = event.point;
        invalidate(button());
    }

    // Stays meaningful while has_value_ is false: typing and spinning start from it.
    WsSystemTime value_ = ws_system_time(shr_datetime_now());
    bool has_value_ = true;
    WsDayLimits limits_;
    std::vector<WsDateField> fields_;
    int32_t current_ = NO_FIELD;
    std::string typed_;          // the digits that the current field hasn't taken yet
    Numbers numbers_;            // typed since the focus came; years first
    std::optional<Typing> left_; // by an interruption
    int32_t held_spin_ = 0;
    bool has_spinner_ = false;
    bool made_with_spinner_ = false;
    WsPoint pointer_;
    WsInlineEditor editor_;

    std::shared_ptr<WsCalendarPopup> popup_; // while the calendar is down
    // The picker's own font is used while this is 0.
    WsFont calendar_font_ = 0;
    // The colours last from one calendar to the next; the day and the alignment are set again at
    // each drop.
    WsDayChooser chooser_;
    std::pair<WsSystemTime, bool> before_drop_; // Escape brings it back.
};

// A new size repaints the whole window, since the button's place and the centred line depend on
// it.
const WsBuiltinClass date_picker_registration(WS_DATE_PICKER_CLASS, ws_control_proc<DatePicker>,
                                              CS_HREDRAW | CS_VREDRAW);

} // namespace
