#include "ws/controls/text/ws_edit_mask.h"

#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"
#include "ws/controls/common/ws_interruption.h"
#include "ws/controls/common/ws_selection.h"
#include "ws/controls/dates/ws_day_chooser.h"
#include "ws/controls/text/ws_mask.h"
#include "ws/controls/text/ws_text_field.h"
#include "ws/ws_screen.h"

#include <ranges>

namespace {

constexpr int32_t BUTTON_WIDTH = 18;
constexpr uint32_t FIRST_SPIN_MS = 400;
constexpr uint32_t SPIN_MS = 60;

std::u16string_view or_empty(const char16_t* text) {
    return text ? text : u"";
}

struct Code {
    std::u16string shown;
    std::u16string value;
};

std::vector<Code> read_code_table(std::u16string_view table) {
    std::vector<Code> codes;
    for (const auto part : std::views::split(table, u'/')) {
        const std::u16string row(part.begin(), part.end());
        const size_t tab = row.find(u'\t');
        if (!row.empty())
            codes.push_back({row.substr(0, tab), tab == row.npos ? row : row.substr(tab + 1)});
    }
    return codes;
}

WsMaskRange read_range(std::u16string_view range) {
    const size_t first = range.find(u'~');
    return {std::u16string(range.substr(0, first)),
            std::u16string(first == range.npos ? u"" : range.substr(range.rfind(u'~') + 1))};
}

// Without a mask it is a plain edit. With a code table its text is always one of the table's.
class EditMask : public WsTextField {
public:
    WsMaskKind kind() const { return kind_; }

    bool set_mask(std::u16string_view text, uint32_t kind) {
        std::unique_ptr<WsMask> mask;
        switch (kind) {
        case WS_MASK_TEXT: mask = text.empty() ? nullptr : ws_text_mask(text); break;
        case WS_MASK_NUMBER:
        case WS_MASK_DECIMAL: mask = ws_number_mask(text); break;
        case WS_MASK_DATE:
        case WS_MASK_TIME:
        case WS_MASK_DATETIME: mask = ws_date_mask(text, WsMaskKind{kind}); break;
        }
        if (!mask && !(kind == WS_MASK_TEXT && text.empty()))
            return false;
        const std::u16string kept = value_text();
        mask_ = std::move(mask);
        kind_ = WsMaskKind{kind};
        set_text(kept);
        on_resize(client_rect().size());
        return true;
    }

    std::optional<WsMaskValue> value() const {
        if (codes_.empty())
            return mask_ ? mask_->value(entry()) : document().text();
        const std::u16string code = value_text();
        return mask_ && kind_ != WS_MASK_TEXT ? mask_->value(mask_->entry_for(code)) : code;
    }

    void set_text(std::u16string_view text) override {
        rested_entry_.reset();
        typed_.reset();
        if (!codes_.empty()) {
            auto code = std::ranges::find(codes_, text, &Code::value);
            if (code == codes_.end())
                code = std::ranges::find(codes_, text, &Code::shown);
            return WsTextField::set_text(code == codes_.end() ? u"" : code->shown);
        }
        std::u16string entry = mask_ ? mask_->entry_for(plain(text)) : std::u16string(text);
        if (mask_ && entry.empty())
            entry = mask_->entry_for(text); // The mask may have wide signs itself.
        WsTextField::set_text(entry);
        rest();
    }

    void set_flag(uint32_t flag, bool on) {
        flags_ = on ? flags_ | flag : flags_ & ~flag;
        on_resize(client_rect().size());
    }

    void set_spinning(double increment, std::u16string_view range, std::u16string_view code_table) {
        increment_ = increment;
        range_ = read_range(range);
        const std::u16string kept = value_text();
        if (!std::exchange(codes_, read_code_table(code_table)).empty() || !codes_.empty())
            set_text(kept);
    }

    WsColor back_color = WS_NO_COLOR;
    WsDayChooser chooser;

private:
    enum class Button { None, Up, Down, Calendar };
    static constexpr uint32_t SPIN_TIMER = CARET_TIMER + 1;

    bool on_create(const WsCreation& creation) override {
        WsTextField::on_create(creation);
        const auto* given = static_cast<const WsEditMaskCreation*>(creation.parameter);
        if (!given)
            return true;
        flags_ = given->flags;
        if (flags_ & WS_MASK_DISPLAY_ONLY)
            ws_set_style(window(), style() | ES_READONLY);
        set_mask(or_empty(given->mask), given->kind);
        set_spinning(given->increment, or_empty(given->range),
                     flags_ & WS_MASK_CODE_TABLE ? or_empty(given->code_table) : u"");
        set_text(creation.title);
        return true;
    }

    bool multiline() const override { return false; }
    bool masked() const { return mask_ && codes_.empty(); }
    bool composes() const override {
        return WsTextField::composes() && (!masked() || mask_->takes_letters());
    }

    // As the masks of numbers and dates read it. That of a text tells where it wants a digit.
    std::u16string plain(std::u16string_view text) const {
        return kind_ == WS_MASK_TEXT ? std::u16string(text) : shr_plain_figures(text);
    }

    // --- The entry -----------------------------------------------------------------------------------------

    // It counts while the text is as it has left it.
    struct Typed {
        WsTyping typing;
        WsMaskEntry entry;
    };
    // What the focus has left, with the entry as it was told then.
    struct Left {
        std::u16string entry;
        std::optional<Typed> typed;
        size_t anchor;
        size_t caret;
    };
    bool was_typed() const { return typed_ && typed_->entry.text == document().text(); }
    bool is_typing() const { return was_typed() && typed_->entry.caret == caret() && selection().empty(); }

    std::u16string entry() const {
        if (rested_entry_)
            return *rested_entry_;
        return masked() && was_typed() ? mask_->finished(typed_->entry, typed_->typing) : document().text();
    }

    int32_t code_index() const {
        const auto code = std::ranges::find(codes_, document().text(), &Code::shown);
        return code == codes_.end() ? -1 : static_cast<int32_t>(code - codes_.begin());
    }

    std::u16string value_text() const {
        if (!codes_.empty())
            return code_index() < 0 ? u"" : codes_[code_index()].value;
        const std::optional<WsMaskValue> now = document().length() > 0 ? value() : std::nullopt;
        return now ? ws_mask_value_text(*now, kind_) : u"";
    }

    void rest() {
        if (focused() || !masked() || rested_entry_)
            return;
        const std::u16string edited = document().text();
        if (const std::u16string shown = mask_->at_rest(edited); shown != edited) {
            rested_entry_ = edited;
            restate(shown);
        }
    }

    void wake() {
        if (rested_entry_)
            restate(*std::exchange(rested_entry_, std::nullopt));
    }

    // Only what differs is replaced, since undoing selects all that it brings back.
    void change_to(const WsMaskEntry& changed, Source source = Source::Command) {
        const std::u16string before = document().text();
        const std::u16string& after = changed.text;
        if (after == before) {
            select(changed.caret, changed.caret);
            return rest();
        }
        const size_t shorter = std::min(before.size(), after.size());
        size_t same = 0; // units at the start
        while (same < shorter && before[same] == after[same])
            same++;
        size_t behind = 0; // units at the end that are the same
        while (behind < shorter - same &&
               before[before.size() - behind - 1] == after[after.size() - behind - 1])
            behind++;
        replace({same, before.size() - behind}, after.substr(same, after.size() - behind - same),
                changed.caret, source);
        rest();
    }

    void show_code(int32_t index) { change_to({codes_[index].shown}); }

    void enter(std::u16string_view text, Source source) override {
        if (!codes_.empty()) {
            const auto shown = [&](int32_t index) {
                return codes_[index].shown;
            };
            if (const auto index = ws_find_item(text, WsMatch::Beginning, code_index(),
                                                static_cast<int32_t>(codes_.size()), shown))
                show_code(*index);
            return;
        }
        if (!mask_)
            return WsTextField::enter(text, source);

        wake();
        const bool goes_on = is_typing();
        WsMaskEntry changed = mask_->clear(goes_on ? document().text() : entry(), selection());
        std::optional<Typed> typed;
        if (source == Source::Typing) {
            typed = goes_on && changed.caret > 0 ? *typed_ : Typed{{{}, selection()}, {}};
            typed->typing.keys += plain(text);
        }
        bool taken = text.empty();
        if (source == Source::Typing) {
            for (const char16_t unit : plain(in_case(text)))
                taken |= mask_->type(changed, unit);
        } else if (!taken) {
            std::optional<WsMaskEntry> pasted = mask_->paste(changed, plain(in_case(text)));
            if (!pasted)
                pasted = mask_->paste(changed, in_case(text));
            taken = pasted.has_value();
            changed = pasted.value_or(changed);
        }
        if (!taken) {
            if (goes_on && typed)
                typed_->typing = typed->typing;
            ws_beep();
            return rest();
        }
        if (typed)
            typed->entry = changed;
        typed_ = std::move(typed);
        const bool skips =
            source == Source::Typing && flags_ & WS_MASK_AUTO_SKIP && mask_->is_complete(changed);
        change_to(changed, source);
        if (skips) {
            ws_set_key_down(VK_SHIFT, false); // A capital in the last place must not lead backwards.
            ws_post(window(), WM_KEYDOWN, VK_TAB, 1);
            ws_post(window(), WM_KEYUP, VK_TAB, WS_KEY_RELEASED | WS_KEY_WAS_DOWN | 1);
        }
    }

    void erase(bool backwards, bool by_word) override {
        if (!codes_.empty())
            return change_to({});
        if (!mask_)
            return WsTextField::erase(backwards, by_word);

        wake();
        const bool goes_on = backwards && is_typing();
        const std::u16string text = goes_on ? document().text() : entry();
        auto [from, to] = selection();
        if (from == to && backwards) {
            while (from > 0 && mask_->is_literal(text, from - 1))
                from--;
            to = from;
            from -= from > 0;
        } else if (from == to) {
            while (to < text.size() && mask_->is_literal(text, to))
                to++;
            from = to;
            to += to < text.size();
        }
        const WsMaskEntry changed = mask_->clear(text, {from, to});
        const WsTextRange replaced = goes_on ? typed_->typing.replaced : WsTextRange{};
        typed_.reset();
        if (goes_on && changed.caret > replaced.from)
            typed_ = {{changed.text.substr(replaced.from, changed.caret - replaced.from), replaced}, changed};
        change_to(changed);
    }

    // Another window or program may take the focus from who is typing. He then goes on where he was, but
    // begins anew after a complaint about what he has entered.
    void on_focus(bool gained, WsWindow other) override {
        const bool is_interruption = ws_is_interruption(window(), other);
        if (gained) {
            wake();
            if (left_ && is_interruption && left_->entry == document().text())
                resume();
            else if (masked() && (kind_ == WS_MASK_NUMBER || kind_ == WS_MASK_DECIMAL))
                select(0, document().length()); // Typing replaces the number, and puts no digits before it.
        } else {
            const Left left = {entry(), was_typed() ? typed_ : std::nullopt, anchor(), caret()};
            const bool is_shown = rested_entry_ || left.entry == document().text();
            const bool is_told = left_ && left_->entry == left.entry;
            typed_.reset();
            left_ = is_interruption && (modified() || is_told) ? std::optional(left) : std::nullopt;
            if (is_shown)
                rest();
            else if (is_told)
                restate(left.entry);
            else
                change_to({left.entry, left.caret});
            if (!alive())
                return;
            // Behind the places that are filled, a mask would drop what is typed when people come back to it.
            if (masked() && !is_interruption)
                select(0, 0);
        }
        WsTextField::on_focus(gained, other);
    }

    void resume() {
        typed_ = left_->typed;
        if (typed_)
            restate(typed_->entry.text);
        select(left_->anchor, left_->caret);
    }

    // --- Spinning and the calendar -------------------------------------------------------------------------

    bool spins() const { return flags_ & WS_MASK_SPIN; }
    bool has_calendar() const {
        return flags_ & WS_MASK_CALENDAR && !spins() && masked() &&
               (kind_ == WS_MASK_DATE || kind_ == WS_MASK_DATETIME);
    }

    void spin(Button button) {
        const bool up = button == Button::Up;
        if (const auto count = static_cast<int32_t>(codes_.size())) {
            show_code(up ? (code_index() + 1) % count : (std::max(code_index(), 0) + count - 1) % count);
        } else if (mask_) {
            wake();
            const std::u16string before = entry();
            typed_.reset();
            change_to(mask_->spin({before, caret()}, up ? increment_ : -increment_, range_));
        }
    }

    void drop_calendar() {
        const std::optional<WsMaskValue> before = value();
        const ShrDateTime was =
            before ? std::get<ShrDateTime>(*before) : shr_datetime_set(0, 0, 0, 0, 0, 0, 0);
        const ShrDateTime shown = before ? was : shr_datetime_now();
        chooser.day = {.year = static_cast<uint16_t>(shown.year()),
                       .month = static_cast<uint16_t>(shown.month()),
                       .day = shown.day};
        const std::optional<WsSystemTime> day = ws_choose_day(window(), chooser);
        if (!day || !alive() || !has_calendar())
            return;
        const ShrDateTime chosen = shr_datetime_set(day->year, day->month, day->day, was.hour, was.minute,
                                                    was.second, was.microsecond);
        wake();
        typed_.reset();
        change_to({mask_->entry_for(ws_mask_value_text(chosen, kind_))});
    }

    // --- Input ---------------------------------------------------------------------------------------------

    WsRect text_area() const override {
        WsRect area = client_rect();
        if (spins() || has_calendar())
            area.right = std::max(area.right - BUTTON_WIDTH, 0);
        return area;
    }

    WsRect rect_of(Button button) const {
        WsRect rect = client_rect();
        rect.left = text_area().right;
        if (button == Button::Calendar)
            return has_calendar() ? rect : WsRect{};
        (button == Button::Up ? rect.bottom : rect.top) = rect.center().y;
        return spins() ? rect : WsRect{};
    }

    Button button_at(WsPoint point) const {
        for (const Button button : {Button::Up, Button::Down, Button::Calendar}) {
            if (rect_of(button).contains(point))
                return button;
        }
        return Button::None;
    }

    void set_button(Button& role, Button button) {
        if (std::exchange(role, button) != button)
            invalidate();
    }

    bool on_key(const WsKeyEvent& event) override {
        if (!read_only() && spins() && !event.alt && (event.key == VK_UP || event.key == VK_DOWN))
            spin(event.key == VK_UP ? Button::Up : Button::Down);
        else if (!read_only() && has_calendar() && event.key == (event.alt ? VK_DOWN : VK_F4))
            drop_calendar();
        else
            return WsTextField::on_key(event);
        return true;
    }

    // A click behind the places that are filled. There may be none left, and the mask would refuse all keys.
    void go_to_free_place() {
        const std::u16string text = document().text();
        const std::u16string empty = mask_->entry_for(u"");
        size_t end = text.size();
        if (kind_ == WS_MASK_TEXT)
            while (end > 0 && end <= empty.size() && text[end - 1] == empty[end - 1])
                end--;
        else if (text == empty && caret() == end)
            end = 0;
        if (caret() > end)
            select(end, end);
    }

    void on_mouse_down(const WsMouseEvent& event) override {
        const Button button = button_at(event.point);
        if (button == Button::None) {
            WsTextField::on_mouse_down(event);
            if (alive() && masked() && event.button == WsButton::Left && selection().empty())
                go_to_free_place();
            return;
        }
        ws_set_focus(window());
        if (event.button != WsButton::Left || read_only() || !focused())
            return;
        if (button == Button::Calendar)
            return drop_calendar();
        ws_set_capture(window());
        set_button(held_, button);
        ws_timer_set(window(), SPIN_TIMER, FIRST_SPIN_MS);
        spin(button);
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        set_button(hot_, button_at(event.point));
        WsTextField::on_mouse_move(event);
    }

    void on_hover(bool inside) override {
        if (!inside)
            set_button(hot_, Button::None);
    }

    void on_mouse_up(const WsMouseEvent& event) override {
        if (held_ != Button::None)
            ws_release_capture();
        WsTextField::on_mouse_up(event);
    }

    void on_capture_lost() override {
        set_button(held_, Button::None);
        ws_timer_kill(window(), SPIN_TIMER);
        WsTextField::on_capture_lost();
    }

    void on_timer(uint32_t id) override {
        if (id != SPIN_TIMER)
            return WsTextField::on_timer(id);
        ws_timer_set(window(), SPIN_TIMER, SPIN_MS);
        if (held_ != Button::None && hot_ == held_)
            spin(held_);
    }

    // --- Painting ------------------------------------------------------------------------------------------

    WsBrush background(WsDc dc) const override {
        const WsBrush brush = WsTextField::background(dc);
        const bool is_usual =
            brush == ws_system_brush(COLOR_WINDOW) || brush == ws_system_brush(COLOR_BTNFACE);
        if (!is_usual || back_color == WS_NO_COLOR || !enabled())
            return brush;
        return solid_brush(back_color);
    }

    void paint(WsPainter& painter) override {
        WsTextField::paint(painter);
        for (const auto& [button, glyph] : {std::pair{Button::Up, WsGlyph::ArrowUp},
                                            {Button::Down, WsGlyph::ArrowDown},
                                            {Button::Calendar, WsGlyph::Calendar}}) {
            if (!rect_of(button).empty())
                painter.glyph_button(glyph, rect_of(button),
                                     {.disabled = !enabled() || read_only(),
                                      .hot = hot_ == button,
                                      .pressed = held_ == button});
        }
    }

    std::unique_ptr<WsMask> mask_;
    WsMaskKind kind_ = WS_MASK_TEXT;
    std::optional<std::u16string> rested_entry_; // while the field shows another text for it
    std::optional<Typed> typed_;
    std::optional<Left> left_; // by an interruption, until the focus goes again
    uint32_t flags_ = 0;

    double increment_ = 1;
    WsMaskRange range_;
    std::vector<Code> codes_;

    Button hot_ = Button::None;
    Button held_ = Button::None;
};

const WsBuiltinClass edit_mask_registration(WS_EDIT_MASK_CLASS, ws_control_proc<EditMask>, CS_DBLCLKS);

bool with_field(WsWindow window, const std::function<void(EditMask&)>& action) {
    const auto field = WsControl::of<EditMask>(window);
    if (field)
        action(*field);
    return field != nullptr;
}

bool set_flag(WsWindow window, uint32_t flag, bool on) {
    return with_field(window, [&](EditMask& field) { field.set_flag(flag, on); });
}

} // namespace

bool shr_editmask_set_mask(WsWindow window, const char16_t* mask, uint32_t kind) {
    const auto field = WsControl::of<EditMask>(window);
    return field && field->set_mask(or_empty(mask), kind);
}

uint32_t shr_editmask_kind(WsWindow window) {
    const auto field = WsControl::of<EditMask>(window);
    return field ? field->kind() : WS_MASK_NONE;
}

std::optional<WsMaskValue> shr_editmask_value(WsWindow window) {
    const auto field = WsControl::of<EditMask>(window);
    return field ? field->value() : std::nullopt;
}

bool shr_editmask_set_value(WsWindow window, const char16_t* text) {
    return with_field(window, [&](EditMask& field) { field.set_text(or_empty(text)); });
}

bool shr_editmask_set_auto_skip(WsWindow window, bool auto_skip) {
    return set_flag(window, WS_MASK_AUTO_SKIP, auto_skip);
}

// It is called while the field paints, and so makes nothing invalid.
bool shr_ctl_set_back_color(WsWindow window, WsColor back) {
    return with_field(window, [&](EditMask& field) { field.back_color = back; });
}

bool shr_editmask_add_spin(WsWindow window) {
    return set_flag(window, WS_MASK_SPIN, true);
}

bool shr_editmask_remove_spin(WsWindow window) {
    return set_flag(window, WS_MASK_SPIN, false);
}

bool shr_editmask_set_spin_range(WsWindow window, double increment, const char16_t* range,
                                 const char16_t* code_table, uint32_t flags) {
    return with_field(window, [&](EditMask& field) {
        field.set_spinning(increment, or_empty(range),
                           flags & WS_SPIN_BY_CODE_TABLE ? or_empty(code_table) : u"");
    });
}

bool shr_editmask_add_calendar(WsWindow window) {
    return set_flag(window, WS_MASK_CALENDAR, true);
}

bool shr_editmask_remove_calendar(WsWindow window) {
    return set_flag(window, WS_MASK_CALENDAR, false);
}

bool shr_editmask_align_calendar(WsWindow window, bool align_right) {
    return with_field(window, [&](EditMask& field) { field.chooser.align_right = align_right; });
}

bool shr_editmask_set_calendar_color(WsWindow window, WsColor color, uint32_t index) {
    static constexpr WsCalendarColor OF_CALENDAR[WS_MASK_CALENDAR_COLORS] = {
        MCSC_TEXT, MCSC_TITLETEXT, MCSC_TRAILINGTEXT, MCSC_MONTHBK, MCSC_TITLEBK};
    return index < WS_MASK_CALENDAR_COLORS &&
           with_field(window, [&](EditMask& field) { field.chooser.colors[OF_CALENDAR[index]] = color; });
}
