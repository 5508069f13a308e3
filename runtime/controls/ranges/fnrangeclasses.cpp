// The classes of scroll bars, track bars and progress bars. The horizontal and the vertical class of each
// have fields with the same numbers.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fnunits.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/ws_numbers.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"
#include "ws/ws_scroll.h"

using namespace events;

namespace {

// The horizontal class is passed as `Class` for the vertical one too, which works only while their
// field numbers agree. The range is merely stored here, because there is no window yet; the set-up
// functions send it to the control. The filler is handed back so that the caller can read its own
// fields with it.
template <class Class>
FN_FILLER fill_range(FN_CTLDATA& ctl, const char16_t* class_name, uint32_t style) {
    const FN_FILLER in(ctl, class_name, FN_CONTROL_STYLE | style);
    in.read_common<Class>();
    FN_ClassData(ctl).get<FN_RANGE_DATA>() = {in.integer(Class::minposition), in.integer(Class::maxposition),
                                              in.integer(Class::position)};
    return in;
}

// The range as the fields have last set it.
struct GivenRange {
    // As long as both are 0, a live range that has other ends doesn't match them, so the first
    // assignment starts from what the control really has.
    int32_t minimum = 0;
    int32_t maximum = 0;
};

// Scripts can set a range without the fields, so an assigned end leaves the other one where it is. A range
// that moves down has its ends the wrong way round until both are assigned, and a scroll bar then tells its
// minimum for both. The position is kept within the range, in the field too.
template <class Class, class Get, class SetRange, class SetPosition>
void follow_range(FN_CTLDATA& ctl, uint32_t field, Get live, SetRange set_range, SetPosition set_position) {
    // The field already holds the new value when this runs.
    const int32_t value = ctl.fields().integer(field);
    if (field == Class::position) {
        set_position(value);
    } else {
        const FN_RANGE_DATA range = live();
        auto& given = ctl.state<GivenRange>();
        // When the live range isn't the one last given, a script has set it by other means, and it
        // is taken over. The maximum is compared as a scroll bar would tell it. Say 50 to 100
        // shall become 0 to 10: the maximum 10 comes first, the bar then tells 50 for both ends,
        // and max(50, 10) is 50 too. So the 10 is still remembered when the minimum 0 arrives, and
        // 0 to 10 is set.
        if (range.minimum != given.minimum || range.maximum != std::max(given.minimum, given.maximum))
            given = {range.minimum, range.maximum};
        (field == Class::minposition ? given.minimum : given.maximum) = value;
        set_range(given.minimum, given.maximum);
    }
    // Setting a range can move the position: at 80, a new maximum of 50 brings it to 50, and the
    // field must tell that. The control may also have been destroyed by a script meanwhile.
    if (ctl.alive())
        ctl.fields().set_integer(Class::position, live().position);
}

// Scroll bars and track bars share this procedure and the codes below. Both report with WM_HSCROLL
// or WM_VSCROLL, and their codes 0 to 8 have the same meaning.
FN_CONTROL_PROCEDURE(FN_SliderWnd, .focus_code = FN_SBN_SETFOCUS, .fading = FN_FADING::OverParent)

constexpr FN_EVENT_ROW SLIDER_CODES[] = {
    {0, kxm_sbnlineup},    {1, kxm_sbnlinedown},      {2, kxm_sbnpageup},
    {3, kxm_sbnpagedown},  {4, kxm_sbnthumbposition}, {5, kxm_sbnthumbtrack},
    {6, kxm_sbntop},       {7, kxm_sbnbottom},        {8, kxm_sbnendscroll},
    {19, kxm_sbnsetfocus}, {20, kxm_sbnkillfocus},    {21, kxm_sbndragdrop, FN_DRAG_EVENTS},
};

// --- Scroll bars -------------------------------------------------------------------------------------------

void FN_FieldGetScrollBar(FN_CTLDATA& ctl) {
    using Class = fields::hscrollbar;
    // The class name and the direction are settled here once. What depends on the window's real
    // size waits for FN_ScrollBarInit.
    const FN_FILLER in =
        fill_range<Class>(ctl, WS_SCROLL_BAR_CLASS, ctl.is(classes::vscrollbar) ? SBS_VERT : SBS_HORZ);
    FN_ClassData(ctl).get<FN_SCROLL_BAR_DATA>().standard_size = in.flag(Class::stdheight);
    // A bar with any transparency is made disabled. That is why a change of transparency also
    // updates the enabled state in the table of FN_FieldUpdateScrollBar.
    ctl.style |= ctl.transparency > 0 ? WS_DISABLED : 0;
}

void FN_ScrollBarInit(FN_CTLDATA& ctl) {
    // Only the thickness is replaced, which is the height of a lying bar and the width of a
    // standing one. The length stays as the fields give it.
    if (ctl.data<FN_SCROLL_BAR_DATA>().standard_size) {
        (ctl.is(classes::hscrollbar) ? ctl.height : ctl.width) = WS_SCROLL_BAR_WIDTH;
        ws_move_window(ctl.hwnd, ctl.rect(), false);
    }
    const auto& range = ctl.data<FN_RANGE_DATA>();
    // The range must come before the position, since the control cuts a position to the range that
    // it has at that moment.
    ws_set_scroll_range(ctl.hwnd, WsBar::Control, range.minimum, range.maximum, false);
    ws_set_scroll_position(ctl.hwnd, WsBar::Control, range.position, false);
}

// One call tells the whole state of the bar, from which follow_range sees whether a script has
// changed the range behind the fields.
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

// A bar of standard size isn't as thick as its field says, and mustn't become so by being moved.
void keep_thickness(FN_CTLDATA& ctl, uint32_t field) {
    // When a bar of standard size is moved or made longer, its real thickness is written to the
    // field first. If the height field says 50 but the bar is 17 pixels high, the field gets the
    // units of 17 pixels, and the move that follows keeps them. An assignment to the thickness
    // itself is let through.
    const bool lies = ctl.is(classes::hscrollbar);
    const uint32_t thickness = lies ? fields::hscrollbar::height : fields::vscrollbar::width;
    if (ctl.data<FN_SCROLL_BAR_DATA>().standard_size && field != thickness) {
        const WsRect rect = ws_rect_in_parent(ctl.hwnd);
        ctl.fields().set_integer(thickness,
                                 lies ? fn_units_down(rect.height()) : fn_units_across(rect.width()));
    }
}

void FN_FieldUpdateScrollBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::hscrollbar;
    // The steps of a row depend on their order: keep_thickness must correct the field before
    // FN_FieldUpdatePosition reads it. The run takes in all field numbers from `x` to `height`.
    // The standard size is applied only at set-up, so a change of it needs a new control.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height), {keep_thickness, FN_FieldUpdatePosition}},
        {Class::transparency, {FN_FieldUpdateTransparency, FN_FieldUpdateEnabled}},
        {Class::stdheight, {FN_CtlRecreateControl}},
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateScrollBarRange}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void store_scroll_position(FN_CTLDATA& ctl, const WsMessage& message, uint16_t code) {
    // Only the two thumb codes carry a position in the high word. For the others that word says
    // nothing, and storing it would spoil the field.
    if (message.number == WM_COMMAND || (code != SB_THUMBPOSITION && code != SB_THUMBTRACK))
        return;
    // The message has 16 bits for the position. The signed type keeps a negative one: 0xFFFF is
    // read as -1, not as 65535.
    const auto position = static_cast<int16_t>(ws_high(message.wparam));
    ctl.fields().set_integer(fields::hscrollbar::position, position);
    // A scroll bar doesn't move its thumb for good by itself. Without this it would jump back when
    // the mouse button is let go.
    if (code == SB_THUMBTRACK)
        ws_set_scroll_position(ctl.hwnd, WsBar::Control, position);
}

// As store_scroll_position is entered to run before the command, the script of the event finds the
// new position in the field.
const FN_CONTROL_CLASS scroll_bar_class({
    .ids = {classes::hscrollbar, classes::vscrollbar},
    .kind = FN_CTLKIND::Slider,
    .fill = FN_FieldGetScrollBar,
    .set_up = FN_ScrollBarInit,
    .update = FN_FieldUpdateScrollBar,
    .procedure = FN_SliderWnd,
    .commands = {SLIDER_CODES},
    .before_command = store_scroll_position,
});

// --- Track bars --------------------------------------------------------------------------------------------

void FN_FieldGetTrackBar(FN_CTLDATA& ctl) {
    using Class = fields::htrackbar;
    // The entries stand in the order of the enumeration, whose value is the index. 0 is the style
    // for ticks at the bottom or the right, and TBS_TOP has the same value as TBS_LEFT, so the
    // table serves both directions.
    constexpr uint32_t TICK_STYLES[] = {0, TBS_TOP, TBS_BOTH, TBS_NOTICKS};
    // TBS_ENABLESELRANGE is needed by fnTRSetSelectionRange, and TBS_AUTOTICKS by the tick
    // frequency; without them those messages have no effect.
    const FN_FILLER in =
        fill_range<Class>(ctl, WS_TRACK_BAR_CLASS,
                          TBS_AUTOTICKS | TBS_ENABLESELRANGE | (ctl.is(classes::vtrackbar) ? TBS_VERT : 0));
    // The upper limit keeps the index inside the table, so a new enumeration value needs a new
    // entry there.
    const auto ticks = in.choice_up_to(Class::tickmarks, enums::htickmarks::hticksonneither);
    ctl.style |= TICK_STYLES[static_cast<size_t>(ticks)];
    // A size other than 0 needs this style, or the control doesn't follow TBM_SETTHUMBLENGTH.
    in.style_if(Class::slidersize, TBS_FIXEDLENGTH);
    in.style_unless(Class::slider, TBS_NOTHUMB);
    FN_ClassData(ctl).get<FN_TRACK_BAR_DATA>() = {
        .tick_frequency = in.integer(Class::tickfrequency),
        .page_size = in.integer(Class::pagesize),
        .line_size = in.integer(Class::linesize),
        .slider_size = in.integer(Class::slidersize),
    };
}

// In this and the progress bar a setting that is 0 leaves the control its own. Scripts reckon with the range,
// so the field tells that.
void FN_TrackBarInit(FN_CTLDATA& ctl) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    const auto& bar = ctl.data<FN_TRACK_BAR_DATA>();
    // The message packs both ends into one number, with 16 bits for each. When both are 0 the
    // control keeps its own range, which ends at 100, and that goes into the field.
    if (range.minimum || range.maximum)
        ctl.send(TBM_SETRANGE, true, ws_pack(range.minimum, range.maximum));
    else
        ctl.fields().set_integer(fields::htrackbar::maxposition, ctl.send(TBM_GETRANGEMAX));
    if (bar.line_size)
        ctl.send(TBM_SETLINESIZE, 0, bar.line_size);
    if (bar.tick_frequency)
        ctl.send(TBM_SETTICFREQ, bar.tick_frequency);
    if (bar.page_size)
        ctl.send(TBM_SETPAGESIZE, 0, bar.page_size);
    if (bar.slider_size)
        ctl.send(TBM_SETTHUMBLENGTH, bar.slider_size);
    // The position comes last, since it would be cut to the old range if it were sent before the
    // new one.
    if (range.position)
        ctl.send(TBM_SETPOS, true, range.position);
}

// A track bar tells its state in three separate messages, each of them sent anew whenever
// follow_range asks.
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

void FN_FieldUpdateTrackBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::htrackbar;
    // For the slider's size the styles come first, because a size that was 0 until now has left
    // the control without TBS_FIXEDLENGTH, and the length sent next would be lost.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateTrackBarRange}},
        {Class::tickfrequency, {FN_SendAsWparam<TBM_SETTICFREQ>}},
        {Class::pagesize, {FN_SendAsLparam<TBM_SETPAGESIZE>}},
        {Class::linesize, {FN_SendAsLparam<TBM_SETLINESIZE>}},
        {Class::slidersize, {FN_FieldUpdateStyles, FN_SendAsWparam<TBM_SETTHUMBLENGTH>}},
        {{Class::slider, Class::tickmarks}, {FN_FieldUpdateStyles}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void store_track_position(FN_CTLDATA& ctl, const WsMessage& message, uint16_t code) {
    // The end of a scroll brings no new position; the messages before it have already stored the
    // last one.
    if (message.number == WM_COMMAND || code == SB_ENDSCROLL)
        return;
    // Only the thumb codes carry the position. After a key or a click beside the thumb the control
    // has moved already and is asked. It moves its own thumb, so nothing is sent back to it as for
    // a scroll bar.
    const bool by_thumb = code == SB_THUMBPOSITION || code == SB_THUMBTRACK;
    const intptr_t reached = by_thumb ? static_cast<int16_t>(ws_high(message.wparam)) : ctl.send(TBM_GETPOS);
    ctl.fields().set_integer(fields::htrackbar::position, reached);
}

const FN_CONTROL_CLASS track_bar_class({
    .ids = {classes::htrackbar, classes::vtrackbar},
    .kind = FN_CTLKIND::Slider,
    .fill = FN_FieldGetTrackBar,
    .set_up = FN_TrackBarInit,
    .update = FN_FieldUpdateTrackBar,
    .procedure = FN_SliderWnd,
    .commands = {SLIDER_CODES},
    .before_command = store_track_position,
});

// --- Progress bars -----------------------------------------------------------------------------------------

void FN_FieldGetProgressBar(FN_CTLDATA& ctl) {
    using Class = fields::hprogressbar;
    // As with the other classes, only the style and the stored numbers are settled before the
    // window exists.
    const FN_FILLER in =
        fill_range<Class>(ctl, WS_PROGRESS_BAR_CLASS, ctl.is(classes::vprogressbar) ? PBS_VERTICAL : 0);
    in.style_if(Class::smoothscroll, PBS_SMOOTH);
    FN_ClassData(ctl).get<FN_PROGRESS_DATA>().step = in.integer(Class::setstep);
}

void FN_ProgressBarInit(FN_CTLDATA& ctl) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    // This message takes both ends in full 32 bits, unlike that of the track bar. When both are 0,
    // the control's own upper end goes into the field.
    if (range.minimum || range.maximum)
        ctl.send(PBM_SETRANGE32, range.minimum, range.maximum);
    else
        ctl.fields().set_integer(fields::hprogressbar::maxposition, ctl.send(PBM_GETRANGE, false));
    // Without a step the control keeps its own, which is 10.
    if (const int32_t step = ctl.data<FN_PROGRESS_DATA>().step)
        ctl.send(PBM_SETSTEP, step);
    if (range.position)
        ctl.send(PBM_SETPOS, range.position);
}

void FN_FieldUpdateProgressBarRange(FN_CTLDATA& ctl, uint32_t field) {
    follow_range<fields::hprogressbar>(
        ctl, field,
        [&]() -> FN_RANGE_DATA {
            // With true the control tells the lower end of its range, with false the upper one.
            return {static_cast<int32_t>(ctl.send(PBM_GETRANGE, true)),
                    static_cast<int32_t>(ctl.send(PBM_GETRANGE, false)),
                    static_cast<int32_t>(ctl.send(PBM_GETPOS))};
        },
        [&](int32_t minimum, int32_t maximum) { ctl.send(PBM_SETRANGE32, minimum, maximum); },
        [&](int32_t position) { ctl.send(PBM_SETPOS, position); });
}

void FN_FieldUpdateProgressBar(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::hprogressbar;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::minposition, Class::maxposition, Class::position}, {FN_FieldUpdateProgressBarRange}},
        {Class::setstep, {FN_SendAsWparam<PBM_SETSTEP>}},
        {Class::smoothscroll, {FN_FollowStyle<PBS_SMOOTH>}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// No focus code is given here, which goes with `worked_by_keys` being false in the class below.
FN_CONTROL_PROCEDURE(FN_ProgressBarWnd, .fading = FN_FADING::OverParent)

const FN_CONTROL_CLASS progress_bar_class({
    .ids = {classes::hprogressbar, classes::vprogressbar},
    .fill = FN_FieldGetProgressBar,
    .set_up = FN_ProgressBarInit,
    .update = FN_FieldUpdateProgressBar,
    .procedure = FN_ProgressBarWnd,
    .commands = {FN_PLAIN_DRAG_CODES},
    .worked_by_keys = false,
    .adds_double_clicks = true,
});

} // namespace
