// The updaters of scroll bars, track bars, progress bars, the month calendar and the date picker.
#include "builtins/values/fnunits.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/ws_numbers.h"
#include "ws/ws_position.h"
#include "ws/ws_scroll.h"

namespace {

// These two hand the field's value to the window, in the one parameter or the other.
template <uint32_t MESSAGE>
void send_as_wparam(FN_CTLDATA& ctl, uint32_t field) {
    ctl.send(MESSAGE, ctl.fields().integer(field));
}

template <uint32_t MESSAGE>
void send_as_lparam(FN_CTLDATA& ctl, uint32_t field) {
    ctl.send(MESSAGE, 0, ctl.fields().integer(field));
}

// --- Bars --------------------------------------------------------------------------------------------------

void FN_FieldUpdateScrollBarRange(FN_CTLDATA& ctl, uint32_t field) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    if (field == fields::hscrollbar::position)
        ws_set_scroll_position(ctl.hwnd, WsBar::Control, range.position);
    else
        ws_set_scroll_range(ctl.hwnd, WsBar::Control, range.minimum, range.maximum);
}

void FN_FieldUpdateTrackBarRange(FN_CTLDATA& ctl, uint32_t field) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    if (field == fields::htrackbar::position)
        ctl.send(TBM_SETPOS, true, range.position);
    else
        ctl.send(TBM_SETRANGE, true, ws_pack(range.minimum, range.maximum));
}

void FN_FieldUpdateProgressBarRange(FN_CTLDATA& ctl, uint32_t field) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    if (field == fields::hprogressbar::position)
        ctl.send(PBM_SETPOS, range.position);
    else
        ctl.send(PBM_SETRANGE32, range.minimum, range.maximum);
}

// A bar of standard size isn't as thick as its field says, and mustn't become so by being moved.
void keep_thickness(FN_CTLDATA& ctl, uint32_t field) {
    const bool lies = ctl.is(classes::hscrollbar);
    const uint32_t thickness = lies ? fields::hscrollbar::height : fields::vscrollbar::width;
    if (ctl.data<FN_SCROLL_BAR_DATA>().standard_size && field != thickness) {
        const WsRect rect = ws_rect_in_parent(ctl.hwnd);
        ctl.fields().set_integer(thickness, lies ? FN_ConvertUnits(rect.height(), FN_Y_PIXELS_TO_UNITS)
                                                 : FN_ConvertUnits(rect.width(), FN_X_PIXELS_TO_UNITS));
    }
}

void disable_while_translucent(FN_CTLDATA& ctl) {
    ws_enable_window(ctl.hwnd, ctl.transparency < 1);
}

// --- Dates -------------------------------------------------------------------------------------------------

void apply_most_selected(FN_CTLDATA& ctl) {
    ctl.send(MCM_SETMAXSELCOUNT, ctl.data<FN_MONTH_CALENDAR_DATA>().max_select_count);
}

// 29 February becomes the 28th in a year that doesn't have it.
ShrDateTime in_year(const ShrDateTime& date, int32_t year) {
    const uint32_t day = shr_date_is_valid(year, date.month(), date.day) ? date.day : date.day - 1;
    return shr_datetime_set(year, date.month(), day, 0, 0, 0, 0);
}

// A bound that would leave no room is put a century from the other one.
void keep_bounds_apart(FN_CTLDATA& ctl, uint32_t field) {
    constexpr int32_t CENTURY = 100;
    constexpr int32_t FIRST_YEAR = 1800;
    auto& picker = ctl.data<FN_DATE_PICKER_DATA>();
    if (shr_date_days_between(picker.minimum, picker.maximum) < 0)
        return;
    if (field == fields::datepicker::maxdate) {
        picker.maximum = in_year(picker.minimum, picker.minimum.year() + CENTURY);
        ctl.fields().set_moment(field, picker.maximum);
    } else {
        picker.minimum = in_year(picker.maximum, std::max(picker.maximum.year() - CENTURY, FIRST_YEAR));
        ctl.fields().set_moment(field, picker.minimum);
    }
}

} // namespace

void FN_FieldUpdateScrollBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::hscrollbar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {keep_thickness, FN_FieldUpdatePosition}},
        {Class::transparency, {FN_FieldUpdateTransparency, disable_while_translucent}},
        {Class::stdheight, {FN_CtlRecreateControl}},
        {{Class::minposition, Class::maxposition, Class::position},
         {FN_Refill, FN_FieldUpdateScrollBarRange}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateTrackBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::htrackbar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::minposition, Class::maxposition, Class::position}, {FN_Refill, FN_FieldUpdateTrackBarRange}},
        {Class::tickfrequency, {send_as_wparam<TBM_SETTICFREQ>}},
        {Class::pagesize, {send_as_lparam<TBM_SETPAGESIZE>}},
        {Class::linesize, {send_as_lparam<TBM_SETLINESIZE>}},
        {Class::slidersize, {FN_FieldUpdateStyles, send_as_wparam<TBM_SETTHUMBLENGTH>}},
        {{Class::slider, Class::tickmarks}, {FN_FieldUpdateStyles}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateProgressBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::hprogressbar;
    static constexpr FN_FIELD_SET RANGE = {Class::minposition, Class::maxposition, Class::position};
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {RANGE, {FN_Refill, FN_FieldUpdateProgressBarRange}},
        {Class::setstep, {send_as_wparam<PBM_SETSTEP>}},
        {Class::smoothscroll, {FN_FollowStyle<PBS_SMOOTH>}},
    };
    // Scripts can move the bar and its range without the fields, so only these fields renew them.
    const FN_RANGE_DATA live = ctl.data<FN_RANGE_DATA>();
    FN_UpdateControl<Class>(ctl, field, ROWS);
    if (ctl.alive() && !RANGE.has(field))
        ctl.data<FN_RANGE_DATA>() = live;
}

void FN_FieldUpdateMonthCalendar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::monthcalendar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {FN_FieldUpdatePosition, FN_MonthCalAutoSize}},
        {{Class::border, Class::borderstyle},
         {[](FN_CTLDATA& month) { FN_FieldUpdateBorder(month, Class::border, 0, Class::borderstyle); },
          FN_MonthCalAutoSize}},
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_MonthCalAutoSize}},
        {FN_FIELD_SET::run(Class::textcolor, Class::titlebackcolor), {FN_Refill, FN_CtlApplyCalendarColors}},
        {Class::firstdayofweek, {FN_Refill, send_as_lparam<MCM_SETFIRSTDAYOFWEEK>}},
        {Class::maxselectcount, {FN_Refill, apply_most_selected}},
        {Class::scrollrate, {FN_Refill, send_as_wparam<MCM_SETMONTHDELTA>}},
        {{Class::todaysection, Class::todaycircle, Class::weeknumbers, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::accelerator, {FN_Refill}},
        {Class::autosize, {FN_Refill}}, // The filler sizes it.
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateDatePicker(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::datepicker;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::allowedit, Class::dropdownright}, {FN_FollowStyle<DTS_APPCANPARSE | DTS_RIGHTALIGN>}},
        {{Class::format, Class::customformat}, {FN_Refill, FN_DatePickerApplyFormat}},
        {{Class::maxdate, Class::mindate}, {FN_Refill, keep_bounds_apart, FN_DatePickerApplyRange}},
        {Class::value, {FN_Refill, FN_DatePickerApplyRange}},
        {Class::calendarfontname, {FN_Refill, FN_DatePickerCalendarFace}},
        {FN_FIELD_SET::run(Class::calendartextsize, Class::calendarunderline),
         {FN_Refill, FN_DatePickerCalendarFont}},
        {FN_FIELD_SET::run(Class::calendartextcolor, Class::calendartitlebackcolor),
         {FN_Refill, FN_CtlApplyCalendarColors}},
        {{Class::showupdown, Class::firstdayofweek, Class::todaysection, Class::todaycircle,
          Class::weeknumbers},
         {FN_Refill}},
        {Class::righttoleft, {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}
