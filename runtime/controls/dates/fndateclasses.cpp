// The classes of the month calendar and the date picker.
#include "controls/dates/fncalendar.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "ws/ws_border.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

using namespace events;

namespace {

// Reads the fields that both classes share and returns the filler, with which the caller goes on
// to read its own. The field numbers come from `Class`, so one body serves two different field
// lists.
template <class Class>
FN_FILLER fill_dated(FN_CTLDATA& ctl, const char16_t* class_name, uint32_t style) {
    const FN_FILLER in(ctl, class_name, FN_CONTROL_STYLE | style);
    in.read_common<Class>();
    in.read_border<Class>();
    in.ex_style_if(Class::righttoleft, WS_EX_LAYOUTRTL);
    auto& calendar = FN_ClassData(ctl).get<FN_CALENDAR_DATA>();
    calendar.first_day = in.choice<enums::weekday>(Class::firstdayofweek);
    calendar.today_section = in.flag(Class::todaysection);
    calendar.today_circle = in.flag(Class::todaycircle);
    calendar.week_numbers = in.flag(Class::weeknumbers);
    return in;
}

// Both classes keep their calendar colors in the same data, but a picker's calendar is reached
// through the picker itself with DTM_SETMCCOLOR. The picker has a text color of its own for the
// calendar, while the month calendar uses the control's ordinary text color. Only the month
// calendar sets the background between the months.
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

// Takes the focus on the press itself, for a double click as well as a single one.
void focus_on_click(const FN_CTLMESSAGE& message) {
    if (message.number == WM_LBUTTONDOWN || message.number == WM_LBUTTONDBLCLK)
        ws_set_focus(message.window);
}

// --- The month calendar ------------------------------------------------------------------------------------

void FN_FieldGetMonthCalendar(FN_CTLDATA& ctl) {
    using Class = fields::monthcalendar;
    // MCS_DAYSTATE makes the control ask for its bold days, which prepare_calendar answers, and
    // accept them through MCM_SETDAYSTATE. MCS_MULTISELECT is what lets it hold a range of days.
    const FN_FILLER in = fill_dated<Class>(ctl, WS_CALENDAR_CLASS, MCS_DAYSTATE | MCS_MULTISELECT);
    in.style_unless(Class::todaysection, MCS_NOTODAY);
    in.style_unless(Class::todaycircle, MCS_NOTODAYCIRCLE);
    in.style_if(Class::weeknumbers, MCS_WEEKNUMBERS);
    auto& calendar = FN_ClassData(ctl).get<FN_CALENDAR_DATA>();
    calendar.title_text_color = in.color(Class::titletextcolor);
    calendar.trailing_text_color = in.color(Class::trailingtextcolor);
    calendar.month_back_color = in.color(Class::monthbackcolor);
    calendar.title_back_color = in.color(Class::titlebackcolor);
    FN_ClassData(ctl).get<FN_MONTH_CALENDAR_DATA>() = {
        .max_select_count =
            std::min(in.integer(Class::maxselectcount), FN_MONTH_CALENDAR_DATA::MOST_SELECTED),
        .scroll_rate = in.integer(Class::scrollrate),
        .auto_size = in.flag(Class::autosize),
    };
}

// Sizes the window to the least rectangle that shows a whole month. Nothing happens when the field
// is off, or when the control gives no size or an empty one.
void FN_MonthCalAutoSize(FN_CTLDATA& ctl) {
    WsRect least;
    if (!ctl.data<FN_MONTH_CALENDAR_DATA>().auto_size || !ctl.send(MCM_GETMINREQRECT, 0, &least) ||
        least.empty())
        return;
    const bool has_edge = ctl.borderKind == enums::border::lowered || ctl.borderKind == enums::border::raised;
    // An edge lies on both sides, hence twice its width. With a border of 1 and an edge of 2, a
    // month of 225 by 160 gets a window of 231 by 164; without the edge it is 227 by 160.
    const int32_t edges = has_edge ? 2 * WS_EDGE_WIDTH : 0;
    const WsSize size = {least.width() + 2 * WS_BORDER_WIDTH + edges, least.height() + edges};
    // SWP_NOMOVE makes the position in the rectangle irrelevant, so only the size changes.
    ws_set_window_pos(ctl.hwnd, 0, WsRect::of(size), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    ws_invalidate(ctl.hwnd);
    FN_CtlRedrawNotify(ctl.hwnd);
}

// Brings a new window in line with the data. The bold days come last, because the sizing before
// them can change which months are shown, and the states must match those months.
void FN_MonthCalInit(FN_CTLDATA& ctl) {
    const auto& month = ctl.data<FN_MONTH_CALENDAR_DATA>();
    FN_CtlApplyCalendarColors(ctl);
    ctl.send(MCM_SETFIRSTDAYOFWEEK, 0, static_cast<intptr_t>(ctl.data<FN_CALENDAR_DATA>().first_day));
    ctl.send(MCM_SETMAXSELCOUNT, month.max_select_count);
    ctl.send(MCM_SETMONTHDELTA, month.scroll_rate);
    // The selection that the control starts with is the basis for FN_MonthCalSelChange, which
    // reports a change only against stored days.
    if (WsTimeRange selection; ctl.send(MCM_GETSELRANGE, 0, &selection))
        ctl.state<FN_CALENDAR_SELECTION>() = {ws_date_time(selection.first), ws_date_time(selection.last)};
    FN_MonthCalAutoSize(ctl);
    FN_MonthCalApplyDayState(ctl);
}

// Sends the count from the data and not the raw field, so that the cap from the fill holds here
// too.
void apply_most_selected(FN_CTLDATA& ctl) {
    ctl.send(MCM_SETMAXSELCOUNT, ctl.data<FN_MONTH_CALENDAR_DATA>().max_select_count);
}

void FN_FieldUpdateMonthCalendar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::monthcalendar;
    // Each row ties fields to the steps that a change of them needs. Position, border and font end
    // with the automatic sizing, since each of them can upset the size that it has set. The fields
    // that the fill turns into window styles have the control made anew.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {FN_FieldUpdatePosition, FN_MonthCalAutoSize}},
        {{Class::border, Class::borderstyle}, {FN_FieldUpdateBorder, FN_MonthCalAutoSize}},
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_MonthCalAutoSize}},
        {FN_FIELD_SET::run(Class::textcolor, Class::titlebackcolor), {FN_CtlApplyCalendarColors}},
        {Class::firstdayofweek, {FN_SendAsLparam<MCM_SETFIRSTDAYOFWEEK>}},
        {Class::maxselectcount, {apply_most_selected}},
        {Class::scrollrate, {FN_SendAsWparam<MCM_SETMONTHDELTA>}},
        {{Class::todaysection, Class::todaycircle, Class::weeknumbers, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::accelerator},
        {Class::autosize, {FN_MonthCalAutoSize}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

FN_ANSWER month_calendar(const FN_CTLMESSAGE& message) {
    focus_on_click(message);
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_MonthCalendarWnd, .own_way = month_calendar, .fading = FN_FADING::ErasedOverParent,
                     .erasing = FN_ERASING::ByEngine)

constexpr FN_EVENT_ROW CALENDAR_NOTICES[] = {
    {NM_CLICK, kxm_lbuttondown}, {NM_DBLCLK, kxm_lbuttondblclk},     {NM_RCLICK, kxm_rbuttondown},
    {MCN_SELECT, kxm_mcdatesel}, {MCN_SELCHANGE, kxm_mcdatechanged},
};

// Runs before the event of a notice. FN_UNMAPPED as the answer means that the notice has no event.
// The request for bold days has no row in the table of notices, so it is recognized by the code in
// its record.
uint32_t prepare_calendar(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    if (ws_record<WsNotify>(record)->code == MCN_GETDAYSTATE)
        FN_MonthCalGetDayState(ctl, *ws_record<WsDayStateNotify>(record));
    if (event != kxm_mcdatechanged)
        return event;
    // This comes before the test of the flag because it also stores the selection: a change made
    // while the event is running has no event of its own, but the stored days must still follow
    // it.
    const bool changed = FN_MonthCalSelChange(ctl, ws_record<WsCalendarNotify>(record)->selection);
    auto& events = ctl.state<FN_CALENDAR_EVENTS>();
    if (!changed || events.in_users_change)
        return FN_UNMAPPED;
    // Set only if the event can fire. Until finish_calendar clears it, tell_scripts_change also
    // keeps quiet, so a script that selects other days in its handler doesn't start the event
    // again.
    events.in_users_change = FN_CanFire(ctl);
    return event;
}

// The counterpart of prepare_calendar: it ends the time in which further changes have no event.
intptr_t finish_calendar(FN_CTLDATA& ctl, intptr_t, uint32_t event, intptr_t result) {
    if (event == kxm_mcdatechanged)
        ctl.state<FN_CALENDAR_EVENTS>().in_users_change = false;
    return result;
}

// No field tells what was selected, between which limits, or which day the script has made today.
void copy_calendar(WsWindow from, FN_CTLDATA& to) {
    WsTimeRange limits, selection;
    // MCM_GETRANGE answers with the flags of the limits that are set, and these go on as the flags
    // of MCM_SETRANGE. A calendar with only a last day thus passes on only that one.
    to.send(MCM_SETRANGE, ws_send(from, MCM_GETRANGE, 0, ws_address(&limits)), &limits);
    WsSystemTime today, clocks_today;
    ws_send(from, MCM_GETTODAY, 0, ws_address(&today));
    to.send(MCM_GETTODAY, 0, &clocks_today);
    // Today is copied only if it differs from the day that the new control has by itself. A
    // control that has been given another day no longer follows the clock past midnight, so one
    // that shows the clock's day is left alone.
    if (shr_date_days_between(ws_date_time(today), ws_date_time(clocks_today)))
        to.send(MCM_SETTODAY, 0, &today);
    // The new days are stored as well, and the answer is ignored: the selection is the same as
    // before for the script, so no event is due.
    if (ws_send(from, MCM_GETSELRANGE, 0, ws_address(&selection)) && to.send(MCM_SETSELRANGE, 0, &selection))
        FN_MonthCalSelChange(to, selection);
    FN_MonthCalApplyDayState(to); // Other months may have come up.
}

const FN_CONTROL_CLASS month_calendar_class({
    .ids = {classes::monthcalendar},
    .fill = FN_FieldGetMonthCalendar,
    .set_up = FN_MonthCalInit,
    .take_over = copy_calendar,
    .update = FN_FieldUpdateMonthCalendar,
    .procedure = FN_MonthCalendarWnd,
    .commands = {FN_PLAIN_DRAG_CODES},
    .notices = CALENDAR_NOTICES,
    .before_notice = prepare_calendar,
    .after_notice = finish_calendar,
    .coloring = FN_COLORING::Text,
    .adds_double_clicks = true,
});

// --- The date picker ---------------------------------------------------------------------------------------

struct CalendarFont {
    // The calendar uses this font without owning it, so it is kept here for as long as it is in
    // use.
    WsOwned font;
};

// Writes the day back to the field as well, so that the field and the data agree: a limit of 5
// March 14:30 reads as 5 March 0:00 afterwards.
ShrDateTime cut_to_midnight(const FN_FIELDS& in, uint32_t field) {
    const ShrDateTime moment = in.moment(field);
    const ShrDateTime day = shr_datetime_set(moment.year(), moment.month(), moment.day, 0, 0, 0, 0);
    in.set_moment(field, day);
    return day;
}

void FN_FieldGetDatePicker(FN_CTLDATA& ctl) {
    using Class = fields::datepicker;
    // Asked before fill_dated, which hands the control its class name; after that, a first fill
    // can't be told from a later one.
    const bool first_fill = ctl.className.empty();
    const FN_FILLER in = fill_dated<Class>(ctl, WS_DATE_PICKER_CLASS, 0);
    in.style_if(Class::allowedit, DTS_APPCANPARSE);
    in.style_if(Class::dropdownright, DTS_RIGHTALIGN);
    in.style_if(Class::showupdown, DTS_UPDOWN);
    auto& calendar = FN_ClassData(ctl).get<FN_CALENDAR_DATA>();
    calendar.text_color = in.color(Class::calendartextcolor);
    calendar.title_text_color = in.color(Class::calendartitletextcolor);
    calendar.trailing_text_color = in.color(Class::calendartrailingtextcolor);
    calendar.month_back_color = in.color(Class::calendarbackcolor);
    calendar.title_back_color = in.color(Class::calendartitlebackcolor);

    // A picker whose value was never set starts with the present moment. Later fills leave the
    // field alone, or each refresh would replace the user's choice. The moment is written to the
    // field first, and the data below read it from there.
    if (first_fill && !in.flag(Class::valueset)) {
        ShrDateTime now = shr_datetime_now();
        now.microsecond = 0;
        in.set_moment(Class::value, now);
    }
    FN_ClassData(ctl).get<FN_DATE_PICKER_DATA>() = {
        .value = in.moment(Class::value),
        .minimum = cut_to_midnight(in, Class::mindate),
        .maximum = cut_to_midnight(in, Class::maxdate),
        .up_down = in.flag(Class::showupdown),
        .format = in.choice<enums::datetimeformat>(Class::format),
        .custom_format = in.text(Class::customformat),
        .calendar_font = FN_FieldGetCalendarFont(in, Class::calendartextsize),
    };
}

// A custom format is sent as text; the others are bits of the window style. A custom format
// without text is shown as a long date.
void FN_DatePickerApplyFormat(FN_CTLDATA& ctl) {
    using enum enums::datetimeformat;
    const auto& picker = ctl.data<FN_DATE_PICKER_DATA>();
    const bool is_custom = picker.format == dtfcustom && !picker.custom_format.empty();
    if (!is_custom) {
        const uint32_t bits = picker.format == dtfshortdate ? DTS_SHORTDATEFORMAT
                              : picker.format == dtftime    ? DTS_TIMEFORMAT
                                                            : DTS_LONGDATEFORMAT;
        // The bits of the time format include DTS_UPDOWN, so the old format is cleared by its mask
        // and the up-down style is put back from the field where it is wanted.
        ws_set_style(ctl.hwnd,
                     (ws_style(ctl.hwnd) & ~DTS_FORMATMASK) | bits | (picker.up_down ? DTS_UPDOWN : 0));
    }
    // Null drops an earlier custom format and returns the control to the one of its style.
    ctl.send(DTM_SETFORMAT, 0, is_custom ? picker.custom_format.c_str() : nullptr);
}

// Compares whole days, so a value on the last day keeps its time. With a last day of 10 May, 10
// May 15:00 stays as it is, while 11 May 15:00 becomes 10 May 0:00.
ShrDateTime within(const ShrDateTime& value, const ShrDateTime& first, const ShrDateTime& last) {
    return shr_date_days_between(value, first) < 0  ? first
           : shr_date_days_between(value, last) > 0 ? last
                                                    : value;
}

void FN_DatePickerApplyRange(FN_CTLDATA& ctl) {
    constexpr ShrDateTime EARLIEST = shr_datetime_set(1800, 1, 1, 0, 0, 0, 0);
    constexpr ShrDateTime LATEST = shr_datetime_set(2999, 12, 31, 0, 0, 0, 0);
    // A copy, because the refresh below fills the control's data again while these values are
    // still needed.
    const FN_DATE_PICKER_DATA picker = ctl.data<FN_DATE_PICKER_DATA>();
    const ShrDateTime first = within(picker.minimum, EARLIEST, LATEST);
    const ShrDateTime last = within(picker.maximum, EARLIEST, LATEST);
    const WsTimeRange range = {ws_system_time(first), ws_system_time(last)};
    ctl.send(DTM_SETRANGE, GDTR_MIN | GDTR_MAX, &range);
    const ShrDateTime kept = within(picker.value, first, last);
    // A value outside the limits is moved to the nearer one and written back, so that scripts read
    // what the control shows. With a maximum of 31 December 2024, a value of 3 February 2025
    // becomes 31 December 2024.
    if (shr_date_days_between(kept, picker.value)) {
        ctl.fields().set_moment(fields::datepicker::value, kept);
        FN_FieldGetRefresh(ctl);
    }
    const WsSystemTime value = ws_system_time(kept);
    // The value is sent after the range, so that the control judges it by the new limits and not
    // by the old ones.
    ctl.send(DTM_SETSYSTEMTIME, GDT_VALID, &value);
}

void install_calendar_font(FN_CTLDATA& ctl, WsLogFont description) {
    // Takes the height as points of either sign. A negative height asks for the size of the
    // characters without the internal leading: 9 points become -12 at 96 pixels to the inch.
    description.height = -ws_points_to_pixels(std::abs(description.height));
    WsOwned font(ws_create_font(description));
    if (!font)
        return; // The calendar keeps the font that it has.
    // The control gets the new font before the assignment below releases the old one, so it
    // doesn't hold a deleted font in between.
    ctl.send(DTM_SETMCFONT, font);
    ctl.state<CalendarFont>().font = std::move(font);
}

void FN_DatePickerCalendarFont(FN_CTLDATA& ctl) {
    install_calendar_font(ctl, ctl.data<FN_DATE_PICKER_DATA>().calendar_font);
}

void FN_DatePickerCalendarFace(FN_CTLDATA& ctl) {
    WsLogFont font = ctl.data<FN_DATE_PICKER_DATA>().calendar_font;
    // A charset that the new face lacks would make the font mapper pick another face. The default
    // charset lets the chosen one through. The stored description keeps its charset, since only
    // the copy is changed.
    if (!ws_face_has_charset(font.face(), font.charset))
        font.charset = DEFAULT_CHARSET;
    install_calendar_font(ctl, font);
}

// Applies to a new window what its creation style can't express. A stored day of 0 means that no
// day has been set as today yet, and then the clock's is taken.
void FN_DatePickerInit(FN_CTLDATA& ctl) {
    // A new window keeps the day that a script has set.
    if (ShrDateTime& today = ctl.state<FN_PICKER_TODAY>().date; !today.day)
        today = FN_DateCopyDatePart(shr_datetime_now());
    FN_DatePickerApplyFormat(ctl);
    FN_DatePickerApplyRange(ctl);
    FN_DatePickerCalendarFont(ctl);
    FN_CtlApplyCalendarColors(ctl);
    shr_ctl_set_border(ctl.hwnd, static_cast<uint32_t>(ctl.borderKind));
}

WsWindow create_picker(FN_CTLDATA&, WsCreation creation) {
    // The border comes from shr_ctl_set_border at the end of FN_DatePickerInit, so the window must
    // not bring a plain one of its own.
    creation.style &= ~WS_BORDER;
    return ws_create_window(creation);
}

// 29 February becomes the 28th in a year that doesn't have it.
ShrDateTime in_year(const ShrDateTime& date, int32_t year) {
    // The date was valid in its own year, so only 29 February can fail here, and one day less is
    // enough: 29 February 2000 moved to 2100 gives 28 February 2100.
    const uint32_t day = shr_date_is_valid(year, date.month(), date.day) ? date.day : date.day - 1;
    return shr_datetime_set(year, date.month(), day, 0, 0, 0, 0);
}

// A bound that would leave no room is put a century from the other one.
void keep_bounds_apart(FN_CTLDATA& ctl, uint32_t field) {
    constexpr int32_t CENTURY = 100;
    constexpr int32_t FIRST_YEAR = 1800;
    const auto& picker = ctl.data<FN_DATE_PICKER_DATA>();
    // The minimum must lie at least a day before the maximum; equal bounds are moved apart too.
    if (shr_date_days_between(picker.minimum, picker.maximum) < 0)
        return;
    // The bound that was just changed gives way and the other one stays. With a minimum of 15 June
    // 2024, a maximum of 1 June 2024 becomes 15 June 2124. With a maximum in 1850, a minimum after
    // it goes to 1800 and not to 1750.
    const bool is_last = field == fields::datepicker::maxdate;
    const ShrDateTime& other = is_last ? picker.minimum : picker.maximum;
    ctl.fields().set_moment(field, in_year(other, is_last ? other.year() + CENTURY
                                                          : std::max(other.year() - CENTURY, FIRST_YEAR)));
    // FN_DatePickerApplyRange runs next and reads the data, so the corrected bound must have
    // arrived there.
    FN_FieldGetRefresh(ctl);
}

void FN_FieldUpdateDatePicker(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::datepicker;
    // The order within the row of the limits matters: the bounds are first put apart, and only
    // then sent. A new value takes the same way as new limits, so it is also kept between them.
    // Only the face name goes through the check of the charset.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::allowedit, Class::dropdownright}, {FN_FollowStyle<DTS_APPCANPARSE | DTS_RIGHTALIGN>}},
        {{Class::format, Class::customformat}, {FN_DatePickerApplyFormat}},
        {{Class::maxdate, Class::mindate}, {keep_bounds_apart, FN_DatePickerApplyRange}},
        {Class::value, {FN_DatePickerApplyRange}},
        {Class::calendarfontname, {FN_DatePickerCalendarFace}},
        {FN_FIELD_SET::run(Class::calendartextsize, Class::calendarunderline), {FN_DatePickerCalendarFont}},
        {FN_FIELD_SET::run(Class::calendartextcolor, Class::calendartitlebackcolor),
         {FN_CtlApplyCalendarColors}},
        {Class::righttoleft, {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// Alt with an arrow opens and closes its calendar. While that is down, Enter and Escape are for it and not
// for the window's buttons; only Tab goes on to the next control.
bool is_calendar_key(const FN_CTLMESSAGE& message) {
    const uintptr_t key = message.wparam;
    // DTM_GETMONTHCAL answers with null while the calendar is closed, so ordinary keys then take
    // their usual way.
    return message.number == WM_SYSKEYDOWN
               ? key == VK_DOWN || key == VK_UP
               : message.number == WM_KEYDOWN && key != VK_TAB && message.ctl.send(DTM_GETMONTHCAL);
}

FN_ANSWER date_picker(const FN_CTLMESSAGE& message) {
    focus_on_click(message);
    // A key for the calendar goes straight to the default path, which ends its handling here; for
    // other messages the empty answer leaves it to the shared procedure.
    return is_calendar_key(message) ? FN_ANSWER(FN_CtlDefaultPath(message)) : std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_DatePickerWnd, .own_way = date_picker, .focus_code = FN_BN_SETFOCUS,
                     .fading = FN_FADING::OverParent)

constexpr FN_EVENT_ROW DATE_PICKER_NOTICES[] = {
    {NM_CLICK, kxm_lbuttondown},
    {NM_DBLCLK, kxm_lbuttondblclk},
    {NM_RCLICK, kxm_rbuttondown},
    {DTN_USERSTRING, kxm_dtpuserstring},
    {DTN_CLOSEUP, kxm_dtpcloseup},
    {DTN_DROPDOWN, kxm_dtpdropdown},
    {DTN_DATETIMECHANGE, kxm_dtpvaluechanged},
};

// The control can send its change notice more than once for one choice. FN_DatePickerDateChanged
// stores the value the first time and finds nothing new the second time, so the script has one
// event.
uint32_t prepare_date_picker(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    if (event == kxm_dtpvaluechanged && !FN_DatePickerDateChanged(ctl, *ws_record<WsDateNotify>(record)))
        return FN_UNMAPPED;
    if (event == kxm_dtpdropdown && ws_ex_style(ctl.hwnd) & WS_EX_LAYOUTRTL) {
        // The calendar is a window of its own and is laid out from right to left only if it is
        // told so. It can be reached once it has dropped down.
        const WsWindow calendar = ctl.send(DTM_GETMONTHCAL);
        ws_set_ex_style(calendar, ws_ex_style(calendar) | WS_EX_LAYOUTRTL);
    }
    return event;
}

intptr_t finish_date_picker(FN_CTLDATA& ctl, intptr_t, uint32_t event, intptr_t result) {
    // The settings go to the calendar after the event, so what the script has changed in its
    // handler, such as the day shown as today, already counts for this opening.
    if (event == kxm_dtpdropdown)
        FN_DatePickerDropDown(ctl);
    // The control expects 0 for these two notices, whatever the script's handler has returned.
    return event == kxm_dtpvaluechanged || event == kxm_dtpuserstring ? 0 : result;
}

// Nothing has to be taken over from an old window, unlike for the month calendar: value and limits
// are fields, and FN_DatePickerInit sends them again.
const FN_CONTROL_CLASS date_picker_class({
    .ids = {classes::datepicker},
    .fill = FN_FieldGetDatePicker,
    .create = create_picker,
    .set_up = FN_DatePickerInit,
    .update = FN_FieldUpdateDatePicker,
    .procedure = FN_DatePickerWnd,
    .commands = {FN_BUTTON_CODES, FN_PLAIN_DRAG_CODES},
    .notices = DATE_PICKER_NOTICES,
    .before_notice = prepare_date_picker,
    .after_notice = finish_date_picker,
    .coloring = FN_COLORING::Field,
    .adds_double_clicks = true,
});

} // namespace
