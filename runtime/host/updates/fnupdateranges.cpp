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

// Scripts can set a range without the fields, so an assigned end leaves the other one where it is. The
// position is kept within the range, in the field too.
template <class Class, class Get, class SetRange, class SetPosition>
void follow_range(FN_CTLDATA& ctl, uint32_t field, Get live, SetRange set_range, SetPosition set_position) {
    const FN_RANGE_DATA range = live();
    const int32_t value = ctl.fields().integer(field);
    if (field == Class::position)
        set_position(value);
    else
        set_range(field == Class::minposition ? value : range.minimum,
                  field == Class::maxposition ? value : range.maximum);
    if (ctl.alive())
        ctl.fields().set_integer(Class::position, live().position);
}

void FN_FieldUpdateScrollBarRange(FN_CTLDATA& ctl, uint32_t field) {
    follow_range<fields::hscrollbar>(
        ctl, field,
        [&]() -> FN_RANGE_DATA {
            const WsScrollState state = ws_scroll_state(ctl.hwnd, WsBar::Control);
            return {state.min, state.max, state.position};
        },
        [&](int32_t minimum, int32_t maximum) {
            ws_set_scroll_range(ctl.hwnd, WsBar::Control, minimum, maximum);
        },
        [&](int32_t position) { ws_set_scroll_position(ctl.hwnd, WsBar::Control, position); });
}

void FN_FieldUpdateTrackBarRange(FN_CTLDATA& ctl, uint32_t field) {
    follow_range<fields::htrackbar>(
        ctl, field,
        [&]() -> FN_RANGE_DATA {
            return {static_cast<int32_t>(ctl.send(TBM_GETRANGEMIN)),
                    static_cast<int32_t>(ctl.send(TBM_GETRANGEMAX)),
                    static_cast<int32_t>(ctl.send(TBM_GETPOS))};
        },
        [&](int32_t minimum, int32_t maximum) { ctl.send(TBM_SETRANGE, true, ws_pack(minimum, maximum)); },
        [&](int32_t position) { ctl.send(TBM_SETPOS, true, position); });
}

void FN_FieldUpdateProgressBarRange(FN_CTLDATA& ctl, uint32_t field) {
    follow_range<fields::hprogressbar>(
        ctl, field,
        [&]() -> FN_RANGE_DATA {
            return {static_cast<int32_t>(ctl.send(PBM_GETRANGE, true)),
                    static_cast<int32_t>(ctl.send(PBM_GETRANGE, false)),
                    static_cast<int32_t>(ctl.send(PBM_GETPOS))};
        },
        [&](int32_t minimum, int32_t maximum) { ctl.send(PBM_SETRANGE32, minimum, maximum); },
        [&](int32_t position) { ctl.send(PBM_SETPOS, position); });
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
    const auto& picker = ctl.data<FN_DATE_PICKER_DATA>();
    if (shr_date_days_between(picker.minimum, picker.maximum) < 0)
        return;
    const bool is_last = field == fields::datepicker::maxdate;
    const ShrDateTime& other = is_last ? picker.minimum : picker.maximum;
    ctl.fields().set_moment(field, in_year(other, is_last ? other.year() + CENTURY
                                                          : std::max(other.year() - CENTURY, FIRST_YEAR)));
    FN_FieldGetRefresh(ctl);
}

} // namespace

void FN_FieldUpdateScrollBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::hscrollbar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {keep_thickness, FN_FieldUpdatePosition}},
        {Class::transparency, {FN_FieldUpdateTransparency, FN_FieldUpdateEnabled}},
        {Class::stdheight, {FN_CtlRecreateControl}},
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateScrollBarRange}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateTrackBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::htrackbar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateTrackBarRange}},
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
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateProgressBarRange}},
        {Class::setstep, {send_as_wparam<PBM_SETSTEP>}},
        {Class::smoothscroll, {FN_FollowStyle<PBS_SMOOTH>}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateMonthCalendar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::monthcalendar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {FN_FieldUpdatePosition, FN_MonthCalAutoSize}},
        {{Class::border, Class::borderstyle}, {FN_FieldUpdateBorder, FN_MonthCalAutoSize}},
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_MonthCalAutoSize}},
        {FN_FIELD_SET::run(Class::textcolor, Class::titlebackcolor), {FN_CtlApplyCalendarColors}},
        {Class::firstdayofweek, {send_as_lparam<MCM_SETFIRSTDAYOFWEEK>}},
        {Class::maxselectcount, {apply_most_selected}},
        {Class::scrollrate, {send_as_wparam<MCM_SETMONTHDELTA>}},
        {{Class::todaysection, Class::todaycircle, Class::weeknumbers, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::accelerator},
        {Class::autosize, {FN_MonthCalAutoSize}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateDatePicker(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::datepicker;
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
