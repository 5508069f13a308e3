// The set-up of month calendars and date pickers.
#include "controls/dates/fncalendar.h"
#include "host/creation/fncontrol.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/ws_border.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

// Windows uses the font's handle without copying it, so it is kept in the control's state for as
// long as the calendar may draw with it.
struct CalendarFont {
    WsOwned font;
};

// Compares whole days. A value inside the limits comes back with its time of day, while one
// outside is replaced by the limit itself.
ShrDateTime within(const ShrDateTime& value, const ShrDateTime& first, const ShrDateTime& last) {
    return shr_date_days_between(value, first) < 0  ? first
           : shr_date_days_between(value, last) > 0 ? last
                                                    : value;
}

} // namespace

void FN_MonthCalInit(FN_CTLDATA& ctl) {
    const auto& month = ctl.data<FN_MONTH_CALENDAR_DATA>();
    FN_CtlApplyCalendarColors(ctl);
    ctl.send(MCM_SETFIRSTDAYOFWEEK, 0, static_cast<intptr_t>(ctl.data<FN_CALENDAR_DATA>().first_day));
    ctl.send(MCM_SETMAXSELCOUNT, month.max_select_count);
    ctl.send(MCM_SETMONTHDELTA, month.scroll_rate);
    // Only a calendar that allows several days to be selected answers MCM_GETSELRANGE. For others
    // the recorded selection stays as it was.
    if (WsTimeRange selection; ctl.send(MCM_GETSELRANGE, 0, &selection))
        ctl.state<FN_CALENDAR_SELECTION>() = {ws_date_time(selection.first), ws_date_time(selection.last)};
    FN_MonthCalAutoSize(ctl);
    FN_MonthCalApplyDayState(ctl);
}

// A day of 0 marks a date that was never set, and only then is today's filled in. The format,
// range, font and colours are sent anew each time.
void FN_DatePickerInit(FN_CTLDATA& ctl) {
    // A new window keeps the day that a script has set.
    if (ShrDateTime& today = ctl.state<FN_PICKER_TODAY>().date; !today.day)
        today = FN_DateCopyDatePart(shr_datetime_now());
    FN_DatePickerApplyFormat(ctl);
    FN_DatePickerApplyRange(ctl);
    FN_DatePickerCalendarFont(ctl);
    FN_CtlApplyCalendarColors(ctl);
    shr_ctl_op_630(ctl.hwnd, static_cast<uint32_t>(ctl.borderKind));
}

// Serves both controls: a date picker passes the colours on to its drop-down calendar by
// DTM_SETMCCOLOR, a month calendar takes them by MCM_SETCOLOR. The text colour comes from the
// calendar data for a picker, and from the control itself otherwise.
void FN_CtlApplyCalendarColors(FN_CTLDATA& ctl) {
    const auto& calendar = ctl.data<FN_CALENDAR_DATA>();
    const bool picker = ctl.is(classes::datepicker);
    const auto set = [&](WsCalendarColor which, FN_COLOR color) {
        ctl.send(picker ? uint32_t{DTM_SETMCCOLOR} : MCM_SETCOLOR, which, FN_ResMapColor(color));
    };
    if (!picker)
        set(MCSC_BACKGROUND, ctl.backColor);
    set(MCSC_TEXT, picker ? calendar.text_color : ctl.textColor);
    set(MCSC_MONTHBK, calendar.month_back_color);
    set(MCSC_TITLEBK, calendar.title_back_color);
    set(MCSC_TITLETEXT, calendar.title_text_color);
    set(MCSC_TRAILINGTEXT, calendar.trailing_text_color);
}

void FN_DatePickerApplyFormat(FN_CTLDATA& ctl) {
    using enum enums::datetimeformat;
    const auto& picker = ctl.data<FN_DATE_PICKER_DATA>();
    // A custom format without text counts as none, and the picker then falls through to the long
    // date below.
    const bool is_custom = picker.format == dtfcustom && !picker.custom_format.empty();
    if (!is_custom) {
        const uint32_t bits = picker.format == dtfshortdate ? DTS_SHORTDATEFORMAT
                              : picker.format == dtftime    ? DTS_TIMEFORMAT
                                                            : DTS_LONGDATEFORMAT;
        // The old format bits are cleared first, since the formats are values of one field and
        // would mix. DTS_TIMEFORMAT contains the DTS_UPDOWN bit, so a time picker has arrows
        // whatever up_down says.
        ws_set_style(ctl.hwnd,
                     (ws_style(ctl.hwnd) & ~DTS_FORMATMASK) | bits | (picker.up_down ? DTS_UPDOWN : 0));
    }
    // A null format makes the control go back to the one that its style names.
    ctl.send(DTM_SETFORMAT, 0, is_custom ? picker.custom_format.c_str() : nullptr);
}

// The limits are first brought into the years 1800 to 2999, then the value between the limits. A
// maximum in the year 9999 becomes 31 December 2999, and a value beyond that moves to the same
// day.
void FN_DatePickerApplyRange(FN_CTLDATA& ctl) {
    constexpr ShrDateTime EARLIEST = shr_datetime_set(1800, 1, 1, 0, 0, 0, 0);
    constexpr ShrDateTime LATEST = shr_datetime_set(2999, 12, 31, 0, 0, 0, 0);
    const FN_DATE_PICKER_DATA picker = ctl.data<FN_DATE_PICKER_DATA>();
    const ShrDateTime first = within(picker.minimum, EARLIEST, LATEST);
    const ShrDateTime last = within(picker.maximum, EARLIEST, LATEST);
    const WsTimeRange range = {ws_system_time(first), ws_system_time(last)};
    ctl.send(DTM_SETRANGE, GDTR_MIN | GDTR_MAX, &range);
    const ShrDateTime kept = within(picker.value, first, last);
    // The field is written, and its readers refreshed, only when the value had to move to another
    // day.
    if (shr_date_days_between(kept, picker.value)) {
        ctl.fields().set_moment(fields::datepicker::value, kept);
        FN_FieldGetRefresh(ctl);
    }
    const WsSystemTime value = ws_system_time(kept);
    // The range must have been sent before, because the control refuses a time outside the range
    // that it has at that moment.
    ctl.send(DTM_SETSYSTEMTIME, GDT_VALID, &value);
}

void FN_MonthCalAutoSize(FN_CTLDATA& ctl) {
    WsRect least;
    // Nothing is resized when the calendar can't tell its least size or gives an empty one.
    if (!ctl.data<FN_MONTH_CALENDAR_DATA>().auto_size || !ctl.send(MCM_GETMINREQRECT, 0, &least) ||
        least.empty())
        return;
    const bool has_edge = ctl.borderKind == enums::border::lowered || ctl.borderKind == enums::border::raised;
    const int32_t edges = has_edge ? 2 * WS_EDGE_WIDTH : 0;
    // The least size covers only the inside, so the frame is added. With a border 1 wide and an
    // edge 2 wide, a least size of 200 by 150 becomes 206 by 154 with an edge, and 202 by 150
    // without.
    const WsSize size = {least.width() + 2 * WS_BORDER_WIDTH + edges, least.height() + edges};
    ws_set_window_pos(ctl.hwnd, 0, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    ws_invalidate(ctl.hwnd);
    FN_CtlRedrawNotify(ctl.hwnd);
}

static void install_calendar_font(FN_CTLDATA& ctl, WsLogFont description) {
    // The field may hold points with either sign. A negative height asks Windows for the height of
    // the characters without the leading: at 96 dots per inch, 9 points become -12.
    description.height = -ws_points_to_pixels(std::abs(description.height));
    WsOwned font(ws_create_font(description));
    if (!font)
        return; // The calendar keeps the font that it has.
    ctl.send(DTM_SETMCFONT, font);
    // The old font is given up only here, after the calendar has been handed the new one, so it
    // never draws with a deleted font.
    ctl.state<CalendarFont>().font = std::move(font);
}

void FN_DatePickerCalendarFont(FN_CTLDATA& ctl) {
    install_calendar_font(ctl, ctl.data<FN_DATE_PICKER_DATA>().calendar_font);
}

// Unlike FN_DatePickerCalendarFont, this checks that the face has the character set and otherwise
// falls back to the default one. Only the local copy changes, not the control's data.
void FN_DatePickerCalendarFace(FN_CTLDATA& ctl) {
    WsLogFont font = ctl.data<FN_DATE_PICKER_DATA>().calendar_font;
    if (!ws_face_has_charset(font.face(), font.charset))
        font.charset = DEFAULT_CHARSET;
    install_calendar_font(ctl, font);
}
