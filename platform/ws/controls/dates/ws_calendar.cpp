/*
 * Runs and draws a month calendar as a window control. Messages, keys, the wheel and the mouse all
 * change the same state, an anchor day, a caret day and the first month shown, and select() keeps
 * the caret's month in view. No geometry is stored: painting, hit tests and messages compute
 * layout() anew from the client area, font and styles. Painting and hit tests share
 * for_each_day(), so a click finds the day that is drawn there. User input passes through go_to(),
 * which notifies a changed selection, while messages call select() without that notification.
 */
#include "ws/controls/dates/ws_calendar.h"

#include "shr/text/shr_texts.h"
#include "ws/controls/common/ws_scrolled_control.h"
#include "ws/controls/dates/ws_days.h"
#include "ws/ws_control.h"

#include <array>

using std::chrono::days;
using std::chrono::months;
using std::chrono::weekday;

namespace {

constexpr int32_t WEEK = 7;
// Up to 7 days of the month before and 31 of its own make 38, so 6 rows of 7 days hold the longest
// case and leave at least 4 cells for the month after.
constexpr int32_t WEEKS = 6; // the rows of a month
constexpr int32_t YEAR = 12;
constexpr int32_t MARGIN = 4;
constexpr WsSize CELL_PADDING = {12, 5};
constexpr int32_t TITLE_PADDING = 12;
constexpr int32_t DEFAULT_MAX_SELECTION = 7;
constexpr uint32_t DAY_TIMER = WS_FIRST_CONTROL_TIMER;
constexpr uint32_t DAY_CHECK_MS = 60'000; // The clock can be set, so the time until midnight tells nothing.
// Indexed by WsCalendarColor, so the order must stay the same as in that enum.
constexpr std::array<WsColorIndex, WS_CALENDAR_COLORS> THEME = {
    COLOR_WINDOW, COLOR_WINDOWTEXT, COLOR_WINDOW, COLOR_WINDOWTEXT, COLOR_WINDOW, COLOR_GRAYTEXT};

std::u16string digits(int32_t number) {
    const std::string text = std::to_string(number);
    return {text.begin(), text.end()};
}

// The text must hold seven names of equal length without separators, starting with Sunday, which
// c_encoding() counts as 0. With 14 characters, Tuesday is the 2 characters from position 4.
std::u16string_view name_of(weekday day) {
    const std::u16string_view names = shr_text(ShrText::Weekdays);
    const size_t length = names.size() / WEEK;
    return names.substr(day.c_encoding() * length, length);
}

// A row has the number of the week to which its Thursday belongs.
int32_t week_number(WsDay row_start) {
    // The difference of two weekdays is 0 to 6 days, so this Thursday lies within the row whatever
    // day the row starts on. A row from Monday 30 December 2024 has Thursday 2 January 2025, one
    // day into its year, and 1 / 7 + 1 makes it week 1.
    const WsDay thursday = row_start + (std::chrono::Thursday - weekday(row_start));
    return (thursday - WsDay(ws_month(thursday).year() / 1 / 1)).count() / WEEK + 1;
}

class Calendar : public WsControl {
    // measures() fills in the sizes, and layout() adds the number of months and the rectangles.
    // Until then the rectangles are empty.
    struct Layout {
        WsSize cell;
        WsSize month;
        int32_t title_height;
        int32_t columns = 1;
        int32_t count = 1; // of months
        WsRect all = {};   // the months together
        WsRect back = {};
        WsRect forward = {};
        WsRect today = {};

        // Months run row by row: with 3 columns, index 4 is the second month of the second row.
        WsRect month_rect(int32_t index) const {
            return WsRect::at(
                all.origin() + WsPoint{index % columns * month.width, index / columns * month.height}, month);
        }

        // Column -1 is that of the week numbers, and row -1 that of the days' names.
        WsRect cell_rect(int32_t index, int32_t column, int32_t row) const {
            // Columns are counted back from the right edge, so the days keep their place there and
            // a column of week numbers takes its room on the left.
            const WsRect rect = month_rect(index);
            return WsRect::at({rect.right - MARGIN - (WEEK - column) * cell.width,
                               rect.top + title_height + (row + 1) * cell.height},
                              cell);
        }
    };

    // --- Messages ------------------------------------------------------------------------------------------

    bool on_create(const WsCreation&) override {
        ws_timer_set(window(), DAY_TIMER, DAY_CHECK_MS);
        return true;
    }

    // Compares with the day last painted, so the ticks in between cost no repainting. paint()
    // brings painted_today_ up to date.
    void on_timer(uint32_t id) override {
        if (id == DAY_TIMER && painted_today_ != today())
            invalidate();
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        const auto number = static_cast<int32_t>(message.wparam);
        const intptr_t lparam = message.lparam;
        WsSystemTime* time = ws_record<WsSystemTime>(lparam);
        WsTimeRange* range = ws_record<WsTimeRange>(lparam);
        switch (message.number) {
        case MCM_GETCURSEL: return answer(time, ws_on_day(first()));
        case MCM_GETSELRANGE: return answer(range, selection());
        case MCM_GETTODAY: return answer(time, ws_on_day(today()));
        case MCM_GETMINREQRECT: return answer(ws_record<WsRect>(lparam), WsRect::of(least_size()));
        case MCM_GETMAXTODAYWIDTH: return ws_text_extent(font(), today_text()).width + 2 * MARGIN;
        // A single day is a range with equal ends, so it passes the test of length even without
        // MCS_MULTISELECT.
        case MCM_SETCURSEL: return time && set_selection({*time, *time});
        case MCM_SETSELRANGE: return range && set_selection(*range);
        case MCM_GETMAXSELCOUNT: return max_selection_;
        case MCM_SETMAXSELCOUNT: max_selection_ = number > 0 ? number : max_selection_; return number > 0;
        case MCM_GETMONTHDELTA: return month_step();
        // Answers the stored step, which is 0 for the default, where MCM_GETMONTHDELTA answers the
        // number of months that the default stands for.
        case MCM_SETMONTHDELTA: return std::exchange(month_step_, std::clamp<int32_t>(number, 0, INT16_MAX));
        case MCM_GETRANGE: return limits_.get(range);
        case MCM_SETRANGE:
            if (!limits_.set(number, range))
                return false;
            // Both ends are brought within the new limits, and the parent gets no MCN_SELCHANGE
            // for it.
            select(limits_.nearest(anchor_), limits_.nearest(caret_));
            return true;
        case MCM_GETMONTHRANGE: return month_range(number == GMR_DAYSTATE, range);
        case MCM_SETDAYSTATE: {
            const std::span months = ws_records<WsDayState>(lparam);
            // The array must cover the shown months and one on either side: 2 shown months need 4
            // states. The states are also refused if the memory at lparam holds fewer than wparam
            // claims.
            if (number != layout().count + 2 || std::ssize(months) < number)
                return false;
            bold_days_.assign(months.begin(), months.begin() + number);
            invalidate();
            return true;
        }
        // The whole wparam is compared, since a large 64-bit value cut to its lower 32 bits could
        // pass for a valid index.
        case MCM_GETCOLOR: return message.wparam < WS_CALENDAR_COLORS ? intptr_t{color(number)} : -1;
        case MCM_SETCOLOR: {
            if (message.wparam >= WS_CALENDAR_COLORS)
                return -1;
            // Read before the change, because the answer is the colour in effect, which is the
            // theme's if none was set.
            const WsColor before = color(number);
            colors_[number] = static_cast<WsColor>(lparam);
            invalidate();
            return before;
        }
        case MCM_SETTODAY:
            // Only a record with an invalid date is refused. Null passes on to clear today_, and
            // the clock counts again.
            if (time && !ws_date_is_valid(*time))
                return false;
            today_ = time ? std::optional(ws_day(*time)) : std::nullopt;
            invalidate();
            return true;
        // iso_encoding() runs from 1 for Monday to 7 for Sunday, the message from 0 to 6.
        case MCM_GETFIRSTDAYOFWEEK: return first_weekday_.iso_encoding() - 1;
        case MCM_SETFIRSTDAYOFWEEK:
            if (lparam < 0 || lparam >= WEEK)
                return false;
            first_weekday_ = std::chrono::Monday + days(lparam);
            invalidate();
            return true;
        }
        return std::nullopt;
    }

    // Without a record to fill, the answer is false and nothing is written.
    template <typename Record>
    static bool answer(Record* into, const Record& value) {
        if (into)
            *into = value;
        return into != nullptr;
    }

    // A colour set to WS_NO_COLOR counts as not set, so MCM_SETCOLOR with that value brings the
    // theme's colour back.
    WsColor color(uint32_t index) const {
        const WsColor own = colors_[index].value_or(WS_NO_COLOR);
        return own == WS_NO_COLOR ? ws_color(THEME[index]) : own;
    }
    WsDay today() const { return today_ ? *today_ : ws_day(ws_system_time(shr_datetime_now())); }
    std::u16string today_text() const {
        return ws_show_time(shr_text(ShrText::CalendarToday), ws_on_day(today()));
    }
    WsDay first() const { return std::min(anchor_, caret_); }
    WsDay last() const { return std::max(anchor_, caret_); }
    WsTimeRange selection() const { return {ws_on_day(first()), ws_on_day(last())}; }
    // The distance between the two ends, which is one less than the number of days: a maximum of 7
    // lets the caret go 6 days from the anchor. Without MCS_MULTISELECT the ends must coincide.
    days longest_reach() const { return days(has_style(MCS_MULTISELECT) ? max_selection_ - 1 : 0); }
    int32_t month_step() const { return month_step_ ? month_step_ : layout().count; }

    // Checks everything before it changes anything. The two ends may come in either order.
    bool set_selection(const WsTimeRange& range) {
        if (!ws_date_is_valid(range.first) || !ws_date_is_valid(range.last))
            return false;
        const WsDay one = ws_day(range.first);
        const WsDay other = ws_day(range.last);
        if (!limits_.contains(one) || !limits_.contains(other) ||
            std::chrono::abs(other - one) > longest_reach())
            return false;
        // The earlier day becomes the caret, so select() brings the start of the range into view,
        // and Shift with an arrow key moves that end.
        select(std::max(one, other), std::min(one, other));
        return true;
    }

    int32_t month_range(bool with_parts, WsTimeRange* range) const {
        const int32_t count = layout().count;
        const WsMonth final = shown_ + months(count - 1);
        // The result of answer() is ignored on purpose, as the number of months is also wanted
        // without a record. With parts, the range goes from the first cell of the first grid to
        // the 42nd cell of the last.
        answer(range, with_parts ? WsTimeRange{ws_on_day(grid_start(shown_)),
                                               ws_on_day(grid_start(final) + days(WEEKS * WEEK - 1))}
                                 : WsTimeRange{ws_on_day(shown_ / 1), ws_on_day(final / std::chrono::last)});
        return with_parts ? count + 2 : count;
    }

    // --- What is selected and shown ------------------------------------------------------------------------

    void select(WsDay anchor, WsDay caret) {
        anchor_ = anchor;
        caret_ = caret;
        invalidate();
        // Moves the months no further than needed. With 3 months shown from March, a caret in June
        // gives a clamp between April and June, so April comes first; a caret in February makes
        // February first.
        show_from(std::clamp(shown_, ws_month(caret) - months(layout().count - 1), ws_month(caret)));
    }

    // The parent is asked for bold days only when the first month really changes, not on each move
    // of the caret.
    void show_from(WsMonth month) {
        if (std::exchange(shown_, month) != month)
            ask_bold_days();
    }

    void ask_bold_days() {
        // The states are counted from shown_, so after a move the old ones would make days of the
        // wrong months bold. Without MCS_DAYSTATE the list stays empty and is_bold() is false for
        // each day.
        bold_days_.clear();
        invalidate();
        if (!has_style(MCS_DAYSTATE))
            return;
        // Starts with zeros, so a month that the receiver leaves alone has no bold days. The
        // receiver writes into this local list, so an MCM_SETDAYSTATE that it sends meanwhile
        // can't move the array under it.
        std::vector<WsDayState> states(layout().count + 2);
        WsDayStateNotify record = {
            {}, ws_on_day((shown_ - months(1)) / 1), static_cast<int32_t>(states.size()), states.data()};
        notify(MCN_GETDAYSTATE, record);
        bold_days_ = std::move(states);
    }

    bool is_bold(WsDay day) const {
        // Index 0 is the month before the first. With March shown first, 5 April has index 2 and
        // bit 4. Days beyond the list are not bold.
        const int32_t index = (ws_month(day) - shown_).count() + 1;
        return index >= 0 && index < std::ssize(bold_days_) &&
               bold_days_[index] >> (ws_day_of_month(day) - 1) & 1;
    }

    void on_resize(WsSize) override {
        // The list is as long as the shown months plus two, so another length means that the
        // number of months has changed. An empty list has nothing to bring up to date.
        if (!bold_days_.empty() && std::ssize(bold_days_) != layout().count + 2)
            ask_bold_days();
    }

    // --- Layout --------------------------------------------------------------------------------------------

    Layout measures() const {
        // Two digits stand for the widest content of a day's cell. The padding grows with the
        // font: a text 14 wide gets the fixed 12, since 14 * 3 / 4 is only 10, but one 20 wide
        // gets 15.
        const WsSize text = ws_text_extent(font(), u"00");
        const WsSize cell = {text.width + std::max(CELL_PADDING.width, text.width * 3 / 4),
                             text.height + CELL_PADDING.height};
        const int32_t title = text.height + TITLE_PADDING;
        // The style counts as 0 or 1 and so adds one column for the week numbers. The row beyond
        // WEEKS is for the names of the days.
        return {cell,
                {(WEEK + has_style(MCS_WEEKNUMBERS)) * cell.width + 2 * MARGIN,
                 title + (WEEKS + 1) * cell.height + MARGIN},
                title};
    }

    // One month and the line for today below it, which takes no room with MCS_NOTODAY. layout()
    // derives the height of that line from here.
    WsSize least_size() const {
        const Layout sizes = measures();
        return {sizes.month.width,
                sizes.month.height + (has_style(MCS_NOTODAY) ? 0 : sizes.cell.height + MARGIN)};
    }

    Layout layout() const {
        Layout made = measures();
        const WsRect room = client_rect();
        const int32_t foot = least_size().height - made.month.height;
        // At least one month is laid out, even if the window is too small for it.
        made.columns = std::clamp(room.width() / made.month.width, 1, YEAR);
        // The upper bound keeps the total within 12 months: 5 columns allow 12 / 5 = 2 rows, so 10
        // months.
        const int32_t rows = std::clamp((room.height() - foot) / made.month.height, 1, YEAR / made.columns);
        made.count = made.columns * rows;
        // The line for today is centred together with the months, and then taken off the height of
        // all.
        const WsRect used = room.centered({made.columns * made.month.width, rows * made.month.height + foot});
        // In a window smaller than one month, centring would give a negative origin. Starting at 0
        // keeps the title and the back arrow in sight, and the right and lower edges are cut off
        // instead.
        made.all =
            WsRect::at({std::max(used.left, 0), std::max(used.top, 0)}, {used.width(), used.height() - foot});
        // The arrows lie in the title of the top row, back at its left end and forward at its
        // right, however many months there are.
        const WsRect arrow =
            WsRect::at(made.all.origin(), {made.title_height, made.title_height}).inset(MARGIN - 1);
        made.back = arrow;
        made.forward = arrow.moved({made.all.width() - made.title_height, 0});
        made.today = WsRect::at({made.all.left, made.all.bottom}, {made.all.width(), foot});
        return made;
    }

    // At least one day of the month before is shown, so that the months with bold days are always two more.
    WsDay grid_start(WsMonth month) const {
        // Going back from the last day of the month before makes 1 to 7 of its days show. For
        // September 2025, which starts on a Monday, the eve is Sunday 31 August, and with weeks
        // from Monday the grid starts 6 days earlier, on 25 August.
        const WsDay eve = WsDay(month / 1) - days(1);
        return eve - (weekday(eve) - first_weekday_);
    }

    // Days of other months show only before the first month and after the last.
    bool shows(WsDay day, int32_t index, int32_t count) const {
        // With this rule a day is shown once at most. With March and April shown, 31 March is left
        // blank in April's grid, and 1 April in March's.
        const WsMonth month = shown_ + months(index);
        const WsMonth own = ws_month(day);
        return own == month || (own < month && index == 0) || (own > month && index == count - 1);
    }

    // Calls visit with the day, its cell and whether it belongs to another month than the one
    // whose grid it is in. Cells that stay blank are skipped.
    template <typename Visit>
    void for_each_day(const Layout& places, Visit visit) const {
        for (int32_t index = 0; index < places.count; ++index) {
            const WsMonth month = shown_ + months(index);
            for (int32_t cell = 0; cell < WEEKS * WEEK; ++cell) {
                const WsDay day = grid_start(month) + days(cell);
                if (shows(day, index, places.count))
                    visit(day, places.cell_rect(index, cell % WEEK, cell / WEEK), ws_month(day) != month);
            }
        }
    }

    // Days outside the limits are not found, so they can be neither clicked nor reached by
    // dragging.
    std::optional<WsDay> day_at(WsPoint point) const {
        std::optional<WsDay> found;
        for_each_day(layout(), [&](WsDay day, const WsRect& rect, bool) {
            if (rect.contains(point) && limits_.contains(day))
                found = day;
        });
        return found;
    }

    // --- Painting ------------------------------------------------------------------------------------------

    WsBrush background(WsDc) const override { return solid_brush(color(MCSC_BACKGROUND)); }

    void paint(WsPainter& painter) override {
        const Layout places = layout();
        WsLogFont description = ws_font_description(font());
        description.weight = FW_BOLD;
        const WsOwned bold(ws_create_font(description));
        paint_background(painter);
        // The months come before the days, because paint_month() fills its whole rectangle and
        // would cover them.
        for (int32_t index = 0; index < places.count; ++index)
            paint_month(painter, places, index, bold);
        // The day is taken once for the whole painting, so midnight can't fall between two cells,
        // and on_timer() later compares with this very value.
        const WsDay now = painted_today_ = today();
        for_each_day(places, [&](WsDay day, const WsRect& rect, bool trailing) {
            painter.set_font(is_bold(day) ? bold.get() : font());
            paint_day(painter, day, rect.inset(1, 0), trailing, day == now);
        });
        // The last day may have left the bold font set, and the line for today is drawn in the
        // plain one.
        painter.set_font(font());

        for (const auto& [rect, glyph] :
             {std::pair{places.back, WsGlyph::ArrowLeft}, {places.forward, WsGlyph::ArrowRight}}) {
            if (points_at(rect))
                painter.rounded_box(rect, ws_mix(color(MCSC_TITLEBK), color(MCSC_TITLETEXT), 10));
            painter.glyph(glyph, rect, ws_label_color(look(), color(MCSC_TITLETEXT)));
        }
        // The rectangle has no height with MCS_NOTODAY.
        if (places.today.empty())
            return;
        painter.fill(places.today, color(MCSC_MONTHBK));
        painter.frame(places.today.inset(MARGIN, 0), faint_line(), BF_TOP);
        painter.text(
            today_text(), places.today,
            ws_label_color(look(), points_at(places.today) ? ws_color(COLOR_HOTLIGHT) : color(MCSC_TEXT)),
            DT_CELL | DT_CENTER);
    }

    bool points_at(const WsRect& rect) const { return pointer_ && rect.contains(*pointer_); }
    WsColor faint_line() const { return ws_mix(color(MCSC_MONTHBK), color(MCSC_TEXT), 12); }

    void paint_month(WsPainter& painter, const Layout& places, int32_t index, WsFont bold) const {
        const WsMonth month = shown_ + months(index);
        const WsRect rect = places.month_rect(index);
        const WsRect title = {rect.left, rect.top, rect.right, rect.top + places.title_height};
        const WsColor quiet = ws_label_color(look(), ws_mix(color(MCSC_TEXT), color(MCSC_MONTHBK), 35));
        painter.fill(rect, color(MCSC_MONTHBK));
        painter.fill(title, color(MCSC_TITLEBK));
        painter.set_font(bold);
        painter.text(ws_show_time(shr_text(ShrText::CalendarMonth), ws_on_day(month / 1)), title,
                     ws_label_color(look(), color(MCSC_TITLETEXT)), DT_CELL | DT_CENTER);
        painter.set_font(font());
        for (int32_t column = 0; column < WEEK; ++column)
            painter.text(name_of(first_weekday_ + days(column)), places.cell_rect(index, column, -1), quiet,
                         DT_CELL | DT_CENTER);
        // The style is part of the loop's condition, so without it no row is visited; column -1
        // would then lie outside the month.
        for (int32_t row = 0; has_style(MCS_WEEKNUMBERS) && row < WEEKS; ++row) {
            const WsRect cell = places.cell_rect(index, -1, row);
            const WsDay start = grid_start(month) + days(row * WEEK);
            // Testing both ends of the row is enough, since a month is longer than a week and
            // can't lie strictly inside a row. If September 2025 is the second month shown, its
            // first row, 25 to 31 August, is blank and gets no number.
            if (shows(start, index, places.count) || shows(start + days(WEEK - 1), index, places.count))
                painter.text(digits(week_number(start)), cell, quiet, DT_CELL | DT_CENTER);
            // Drawn for blank rows too, so that the line beside the week numbers is unbroken.
            painter.frame(cell, faint_line(), BF_RIGHT);
        }
    }

    void paint_day(WsPainter& painter, WsDay day, const WsRect& rect, bool trailing, bool is_today) const {
        const bool allowed = limits_.contains(day);
        WsColor text = ws_label_color(look(), color(trailing ? MCSC_TRAILINGTEXT : MCSC_TEXT));
        // The order decides which look wins: a day outside the limits shows neither as selected
        // nor as pointed at, and a selected day doesn't change under the pointer.
        if (!allowed) {
            text = ws_mix(color(MCSC_TRAILINGTEXT), color(MCSC_MONTHBK), 50);
        } else if (day >= first() && day <= last()) {
            painter.rounded_box(rect, ws_color(enabled() ? COLOR_HIGHLIGHT : COLOR_GRAYTEXT));
            text = ws_color(COLOR_HIGHLIGHTTEXT);
            if (day == caret_ && focused())
                painter.rounded_box(rect.inset(1), WS_NO_COLOR, text, WS_CORNER_RADIUS - 1);
        } else if (points_at(rect)) {
            painter.rounded_box(rect, ws_mix(color(MCSC_MONTHBK), ws_color(COLOR_ACCENT), 12));
        }
        // Comes after the selection's box, which would otherwise cover the ring.
        if (is_today && !has_style(MCS_NOTODAYCIRCLE))
            painter.rounded_box(rect, WS_NO_COLOR, ws_label_color(look(), ws_color(COLOR_ACCENT)));
        painter.text(digits(ws_day_of_month(day)), rect, text, DT_CELL | DT_CENTER);
    }

    // --- Input ---------------------------------------------------------------------------------------------

    void tell(int32_t code) const {
        WsCalendarNotify record = {.selection = selection()};
        notify(code, record);
    }

    void go_to(WsDay day, bool extend) {
        // Kept so that a move that ends where it began, such as an arrow key at the edge of the
        // limits, notifies nothing.
        const WsTimeRange before = selection();
        day = limits_.nearest(day);
        // The anchor stays and the caret goes as far as allowed: with a maximum of 7 and the
        // anchor on 10 March, a click on 20 March selects up to 16 March. Without MCS_MULTISELECT,
        // extending is the same as choosing the day.
        if (extend && has_style(MCS_MULTISELECT))
            select(anchor_, anchor_ + std::clamp<days>(day - anchor_, -longest_reach(), longest_reach()));
        else
            select(day, day);
        if (before.first != selection().first || before.last != selection().last)
            tell(MCN_SELCHANGE);
    }

    // The selection goes along to the months that come up, or grows into them.
    void turn(int32_t by, bool extend) {
        // The caret keeps its day of the month where the limits and the new month's length allow
        // it.
        const WsDay target =
            limits_.nearest(ws_day_in(ws_month(caret_) + months(by), ws_day_of_month(caret_)));
        // The months move as far as the caret does, so it keeps its place among them, and at the
        // limits neither moves on. This must come before go_to(), whose select() would only move
        // the months as far as needed to show the caret.
        show_from(shown_ + (ws_month(target) - ws_month(caret_)));
        go_to(target, extend);
    }

    // Without this, a dialog would use the arrow keys to move the focus between its controls.
    uint32_t wanted_keys() const override { return DLGC_WANTARROWS; }

    bool on_key(const WsKeyEvent& event) override {
        if (event.alt)
            return false;
        switch (event.key) {
        case VK_LEFT: go_to(caret_ - days(1), event.shift); return true;
        case VK_RIGHT: go_to(caret_ + days(1), event.shift); return true;
        case VK_UP: go_to(caret_ - days(WEEK), event.shift); return true;
        case VK_DOWN: go_to(caret_ + days(WEEK), event.shift); return true;
        case VK_HOME: go_to(ws_month(caret_) / 1, event.shift); return true;
        case VK_END: go_to(ws_month(caret_) / std::chrono::last, event.shift); return true;
        case VK_PRIOR: turn(event.control ? -YEAR : -1, event.shift); return true;
        case VK_NEXT: turn(event.control ? YEAR : 1, event.shift); return true;
        case VK_RETURN:
        case VK_SPACE: tell(MCN_SELECT); return true;
        }
        return false;
    }

    bool on_wheel(int32_t notches, const WsMouseEvent& event) override {
        // Turning the wheel away from the user gives positive notches and goes back in time, one
        // month for each notch whatever month_step() is.
        turn(-notches, event.shift);
        return true;
    }

    // A calendar that has dropped down leaves the focus with its owner.
    void on_mouse_down(const WsMouseEvent& event) override {
        if (event.button != WsButton::Left)
            return;
        if (!(ws_ex_style(ws_top_level(window())) & WS_EX_NOACTIVATE))
            ws_set_focus(window());
        const Layout places = layout();
        // An arrow turns the months without starting a choice, so releasing the button sends no
        // MCN_SELECT.
        if (places.back.contains(event.point) || places.forward.contains(event.point))
            return turn(places.back.contains(event.point) ? -month_step() : month_step(), event.shift);
        // A click on the line for today counts as one on the day itself, but only within the
        // limits, which day_at() checks for the other days.
        const bool on_today = places.today.contains(event.point) && limits_.contains(today());
        const std::optional<WsDay> day = on_today ? today() : day_at(event.point);
        if (!day)
            return;
        // With the capture, the moves and the release arrive even when the pointer is outside the
        // window.
        ws_set_capture(window());
        choosing_ = true;
        const WsMonth before = shown_;
        go_to(*day, event.shift);
        follows_pointer_ = shown_ == before; // Otherwise another day has come under the pointer.
    }

    void on_mouse_move(const WsMouseEvent& event) override {
        pointer_ = event.point;
        invalidate();
        if (const std::optional<WsDay> day =
                choosing_ && follows_pointer_ ? day_at(event.point) : std::nullopt) {
            const WsMonth before = shown_;
            // Dragging extends from the day that was pressed. Without MCS_MULTISELECT, go_to()
            // makes the selection follow the pointer instead.
            go_to(*day, true);
            // Once the months have moved, dragging has no effect until the next press, or each
            // small move of the mouse could turn them further.
            follows_pointer_ = shown_ == before;
        }
    }

    // The choice is complete only here. If the capture is lost first, choosing_ is already false
    // and no MCN_SELECT is sent.
    void on_mouse_up(const WsMouseEvent& event) override {
        if (!choosing_ || event.button != WsButton::Left)
            return;
        ws_release_capture();
        tell(MCN_SELECT);
    }

    void on_capture_lost() override { choosing_ = false; }
    void on_hover(bool inside) override {
        if (!inside && has_left())
            pointer_.reset();
        invalidate();
    }

    // While its pop-up has the capture and passes the moves on, the calendar never counts as hovered.
    bool has_left() const { return !ws_client_screen_rect(window()).contains(ws_pointer_position()); }

    std::optional<WsDay> today_; // that of a script; else the clock's
    // Members are initialised in the order of declaration, so today_ must stand before this one,
    // and anchor_ before caret_ and shown_.
    WsDay painted_today_ = today();
    WsDay anchor_ = today(); // The selection lies between this and the next.
    WsDay caret_ = anchor_;
    WsMonth shown_ = ws_month(anchor_); // the first month
    WsDayLimits limits_;
    weekday first_weekday_ = std::chrono::Monday;
    int32_t max_selection_ = DEFAULT_MAX_SELECTION;
    // 0 means as many months as are shown, which month_step() works out at the time of use.
    int32_t month_step_ = 0;
    // Either empty or, once filled, two longer than the number of months at that time.
    std::vector<WsDayState> bold_days_; // from the month before the first on
    std::array<std::optional<WsColor>, WS_CALENDAR_COLORS> colors_;
    // Empty while the pointer is elsewhere, so that nothing is drawn as pointed at.
    std::optional<WsPoint> pointer_;
    bool choosing_ = false;
    bool follows_pointer_ = false;
};

// A new size must repaint everything, as layout() centres the months anew and may change their
// number.
const WsBuiltinClass calendar_registration(WS_CALENDAR_CLASS, ws_control_proc<Calendar>,
                                           CS_HREDRAW | CS_VREDRAW);

} // namespace
