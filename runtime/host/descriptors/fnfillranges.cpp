// The fillers of progress bars, scroll bars, track bars, the month calendar and the date picker.
#include "host/descriptors/fnfillers.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/ws_scroll.h"

namespace {

// The start that progress bars, scroll bars and track bars share: the common fields, then the
// limits and position. The limits are stored as they are read, with no check of their order. No
// border is read here.
template <class Class>
FN_FILLER fill_range(FN_CTLDATA& ctl, const char16_t* class_name, uint32_t style) {
    const FN_FILLER in(ctl, class_name, FN_CONTROL_STYLE | style);
    in.read_common<Class>();
    FN_ClassData(ctl).get<FN_RANGE_DATA>() = {in.integer(Class::minposition), in.integer(Class::maxposition),
                                              in.integer(Class::position)};
    return in;
}

// `direction` is a style bit; a horizontal bar passes 0, as it is the control's default.
template <class Class>
void fill_progress_bar(FN_CTLDATA& ctl, uint32_t direction) {
    const FN_FILLER in = fill_range<Class>(ctl, WS_PROGRESS_BAR_CLASS, direction);
    in.style_if(Class::smoothscroll, PBS_SMOOTH);
    FN_ClassData(ctl).get<FN_PROGRESS_DATA>().step = in.integer(Class::setstep);
}

// `standard_size` is a field number and not a size. The field is stdheight for a horizontal bar
// and stdwidth for a vertical one, hence the parameter.
template <class Class>
void fill_scroll_bar(FN_CTLDATA& ctl, uint32_t direction, uint32_t standard_size) {
    const FN_FILLER in = fill_range<Class>(ctl, WS_SCROLL_BAR_CLASS, direction);
    FN_ClassData(ctl).get<FN_SCROLL_BAR_DATA>().standard_size = in.flag(standard_size);
    // The transparency was read when the filler was constructed, so this has to come after
    // fill_range. Any value above 0 disables the bar, on top of what its enabled field asks for.
    ctl.style |= ctl.transparency > 0 ? WS_DISABLED : 0;
}

template <class Class>
void fill_track_bar(FN_CTLDATA& ctl, uint32_t direction) {
    // Indexed by the tick mark choice, so the order must follow that enumeration. Vertical bars
    // use the table too, since TBS_LEFT has the same value as TBS_TOP.
    constexpr uint32_t TICK_STYLES[] = {0, TBS_TOP, TBS_BOTH, TBS_NOTICKS};
    const FN_FILLER in =
        fill_range<Class>(ctl, WS_TRACK_BAR_CLASS, TBS_AUTOTICKS | TBS_ENABLESELRANGE | direction);
    // The upper bound keeps the index inside the four entries of the table; raising it calls for a
    // longer table.
    const auto ticks = in.choice_up_to(Class::tickmarks, enums::htickmarks::hticksonneither);
    ctl.style |= TICK_STYLES[static_cast<size_t>(ticks)];
    // The field is used twice, here as a flag that fixes the slider's length and below as the
    // length itself.
    in.style_if(Class::slidersize, TBS_FIXEDLENGTH);
    in.style_unless(Class::slider, TBS_NOTHUMB);
    FN_ClassData(ctl).get<FN_TRACK_BAR_DATA>() = {
        .tick_frequency = in.integer(Class::tickfrequency),
        .page_size = in.integer(Class::pagesize),
        .line_size = in.integer(Class::linesize),
        .slider_size = in.integer(Class::slidersize),
    };
}

// The start that the month calendar and the date picker share. It sets single members of
// FN_CALENDAR_DATA, and the callers then add the colours to the same record, whose field names
// differ between the two classes.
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

// Cuts the time off a date and also writes the result back into the control's field, so a fill
// changes what a script reads there. A limit of 17:45 becomes 0:00 of the same day; a second fill
// finds it already cut and changes nothing.
ShrDateTime cut_to_midnight(const FN_FIELDS& in, uint32_t field) {
    const ShrDateTime moment = in.moment(field);
    const ShrDateTime day = shr_datetime_set(moment.year(), moment.month(), moment.day, 0, 0, 0, 0);
    in.set_moment(field, day);
    return day;
}

} // namespace

void FN_FieldGetHProgressBar(FN_CTLDATA& ctl) {
    fill_progress_bar<fields::hprogressbar>(ctl, 0);
}

void FN_FieldGetVProgressBar(FN_CTLDATA& ctl) {
    fill_progress_bar<fields::vprogressbar>(ctl, PBS_VERTICAL);
}

void FN_FieldGetHScrollBar(FN_CTLDATA& ctl) {
    fill_scroll_bar<fields::hscrollbar>(ctl, SBS_HORZ, fields::hscrollbar::stdheight);
}

void FN_FieldGetVScrollBar(FN_CTLDATA& ctl) {
    fill_scroll_bar<fields::vscrollbar>(ctl, SBS_VERT, fields::vscrollbar::stdwidth);
}

void FN_FieldGetHTrackBar(FN_CTLDATA& ctl) {
    fill_track_bar<fields::htrackbar>(ctl, 0);
}

void FN_FieldGetVTrackBar(FN_CTLDATA& ctl) {
    fill_track_bar<fields::vtrackbar>(ctl, TBS_VERT);
}

void FN_FieldGetMonthCalendar(FN_CTLDATA& ctl) {
    using Class = fields::monthcalendar;
    const FN_FILLER in = fill_dated<Class>(ctl, WS_CALENDAR_CLASS, MCS_DAYSTATE | MCS_MULTISELECT);
    // Both styles hide something, so they are set when the field is false. The fields themselves
    // are already in the calendar record from fill_dated.
    in.style_unless(Class::todaysection, MCS_NOTODAY);
    in.style_unless(Class::todaycircle, MCS_NOTODAYCIRCLE);
    in.style_if(Class::weeknumbers, MCS_WEEKNUMBERS);
    auto& calendar = FN_ClassData(ctl).get<FN_CALENDAR_DATA>();
    calendar.title_text_color = in.color(Class::titletextcolor);
    calendar.trailing_text_color = in.color(Class::trailingtextcolor);
    calendar.month_back_color = in.color(Class::monthbackcolor);
    calendar.title_back_color = in.color(Class::titlebackcolor);
    // The selection is capped at MOST_SELECTED, and smaller counts pass unchanged.
    FN_ClassData(ctl).get<FN_MONTH_CALENDAR_DATA>() = {
        .max_select_count =
            std::min(in.integer(Class::maxselectcount), FN_MONTH_CALENDAR_DATA::MOST_SELECTED),
        .scroll_rate = in.integer(Class::scrollrate),
        .auto_size = in.flag(Class::autosize),
    };
}

// Fills the descriptor and, unlike the other fillers here, also writes to the control's fields:
// the value on a first fill, and both limits each time.
void FN_FieldGetDatePicker(FN_CTLDATA& ctl) {
    using Class = fields::datepicker;
    // An empty class name marks a descriptor that has not been filled yet. This must be looked at
    // before fill_dated, which hands the name to the filler.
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

    // A picker whose value was not set starts at the current time in whole seconds. It is stored
    // in the field first, so the read below finds it. Later fills leave the value alone.
    if (first_fill && !in.flag(Class::valueset)) {
        ShrDateTime now = shr_datetime_now();
        now.microsecond = 0;
        in.set_moment(Class::value, now);
    }
    // Only the limits are cut to midnight; the value keeps its time of day.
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
