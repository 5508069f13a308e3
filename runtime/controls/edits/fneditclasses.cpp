// The classes of single-line and multi-line edits and of edit masks.
#include "controls/edits/fnedit.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/events/fntrig.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnroad.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/ws_input.h"

using namespace events;

namespace {

// Reads what edits of one and of many lines have in common. Class supplies the field numbers, and
// the caller the extended style for right-to-left text, which differs between the two. The filler
// is returned so that the caller can go on with fields of its own.
template <class Class>
FN_FILLER fill_edit(FN_CTLDATA& ctl, uint32_t style, uint32_t right_to_left) {
    const FN_FILLER in(ctl, WS_EDIT_CLASS, FN_CONTROL_STYLE | style);
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::autohscroll, ES_AUTOHSCROLL);
    in.style_unless(Class::hideselection, ES_NOHIDESEL);
    in.style_if(Class::displayonly, ES_READONLY);
    in.style_if(Class::righttoleft, ES_RIGHT);
    in.ex_style_if(Class::righttoleft, right_to_left);
    const auto letters = in.choice<enums::textcase>(Class::textcase);
    ctl.style |= letters == enums::textcase::upper   ? ES_UPPERCASE
                 : letters == enums::textcase::lower ? ES_LOWERCASE
                                                     : 0;

    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.limit = in.integer(Class::limit);
    // The flag is kept besides the style, because any_edit asks for it when keys arrive and
    // apply_display_only sends it to a live window.
    edit.display_only = in.flag(Class::displayonly);
    return in;
}

// An edit for capitals has put its text into them.
void store_letters(FN_CTLDATA& ctl) {
    if (ctl.style & (ES_UPPERCASE | ES_LOWERCASE))
        FN_CtlStoreTextField(ctl, fields::singlelineedit::text, ws_window_text(ctl.hwnd));
}

void apply_display_only(FN_CTLDATA& ctl) {
    ctl.send(EM_SETREADONLY, ctl.data<FN_EDIT_DATA>().display_only);
}

// The window sees every key first, also those that would change a text which is only for display.
FN_ANSWER any_edit(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    // Enter reports a modified text before anything else happens to the key, so a default button
    // pressed by it comes after the event.
    if (message.is_key(VK_RETURN))
        FN_NotifyModified(ctl, ctl.hwnd, FN_EN_MODIFIED);
    if ((message.number != WM_KEYDOWN && message.number != WM_CHAR) || !ctl.data<FN_EDIT_DATA>().display_only)
        return std::nullopt;

    const bool with_control = ws_key_is_down(VK_CONTROL);
    // These keys would delete or paste, so they get only the common handling and never reach the
    // edit. Ctrl+Insert copies and may pass.
    if (message.is_key(VK_BACK) || message.is_key(VK_DELETE) ||
        (message.is_key(VK_INSERT) && !with_control)) {
        FN_CtlCommonMessage(message);
        return 0;
    }
    // Other keys, such as the arrows, go on to the edit. What they type arrives as WM_CHAR and is
    // stopped below.
    if (message.number == WM_KEYDOWN)
        return std::nullopt;
    // Characters are swallowed with or without Ctrl, but a combination with Ctrl makes no sound.
    if (!with_control)
        ws_beep();
    return 0;
}

// The three classes below share this table, so a row added here also takes effect for edit masks.
constexpr FN_EVENT_ROW EDIT_CODES[] = {
    {EN_SETFOCUS, kxm_ensetfocus},    {EN_KILLFOCUS, kxm_enkillfocus},
    {EN_CHANGE, kxm_enchange},        {EN_UPDATE, kxm_enupdate},
    {EN_ERRSPACE, kxm_enerrspace},    {EN_MAXTEXT, kxm_enmaxtext},
    {EN_HSCROLL, kxm_enhscroll},      {EN_VSCROLL, kxm_envscroll},
    {FN_EN_MODIFIED, kxm_enmodified}, {1549, kxm_endragdrop, FN_DRAG_EVENTS},
};

// Keeps ctl.text and the text field in step with the window at EN_UPDATE, which an edit sends
// before it shows the changed text. Other codes change nothing here.
void store_edit(FN_CTLDATA& ctl, const WsMessage&, uint16_t code) {
    if (code != EN_UPDATE)
        return;
    if (!ctl.is(classes::editmask))
        FN_RepaintIfTransparent(ctl);
    // Text that was only added at the end of a long text is appended to both copies, so the whole
    // isn't fetched again: "abc" that grows to "abcd" costs one character. Without such an answer,
    // the full text is read below.
    if (const auto added = ctl.is(classes::multilineedit) ? ws_take_added_text(ctl.hwnd) : std::nullopt) {
        ctl.text += *added;
        return ctl.fields().append_text(fields::multilineedit::text, *added);
    }
    ctl.text = ws_window_text(ctl.hwnd);
    FN_CtlStoreText(ctl, ctl.text);
}

// Leaving the edit is one occasion to report a modified text, and Enter in any_edit is the other.
void report_change(FN_CTLDATA& ctl, uint16_t code) {
    if (code == EN_KILLFOCUS)
        FN_NotifyModified(ctl, ctl.hwnd, FN_EN_MODIFIED);
}

// --- Edits of one line -------------------------------------------------------------------------------------

void FN_FieldGetSingleLineEdit(FN_CTLDATA& ctl) {
    using Class = fields::singlelineedit;
    fill_edit<Class>(ctl, 0, FN_EX_READS_RIGHT).style_if(Class::password, ES_PASSWORD);
}

// Its set-up disables it.
WsWindow create_single_line_edit(FN_CTLDATA&, WsCreation creation) {
    // Only this copy of the creation data loses the style. It stays in ctl.style, where
    // FN_SingleLineEditInit finds it.
    creation.style &= ~WS_DISABLED;
    return ws_create_window(creation);
}

void FN_SingleLineEditInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    store_letters(ctl);
    // This makes up for the style that create_single_line_edit took out, so it must stay as long
    // as that does.
    if (ctl.style & WS_DISABLED)
        ws_enable_window(ctl.hwnd, false);
}

void FN_FieldUpdateSingleLineEdit(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::singlelineedit;
    // The fields in the first row become styles when the window is created, so changing one makes
    // a new window. The display-only state can be changed by a message to the live one.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::border, Class::borderstyle, Class::autohscroll, Class::password, Class::textcase,
          Class::hideselection, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::displayonly, {apply_display_only}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// Tab, Enter and Escape end here as characters, since an edit of one line has no use for them and
// would beep.
FN_ANSWER single_line_edit(const FN_CTLMESSAGE& message) {
    if (message.types(VK_TAB) || message.types(VK_RETURN) || message.types(VK_ESCAPE))
        return 0;
    return any_edit(message);
}

FN_CONTROL_PROCEDURE(FN_SingleLineEditWnd, .own_way = single_line_edit, .map = FN_MESSAGE_MAP::Edit,
                     .fading = FN_FADING::Text, .erasing = FN_ERASING::WithBackdrop,
                     .applies_input_mode = true)

const FN_CONTROL_CLASS single_line_edit_class({
    .ids = {classes::singlelineedit},
    .kind = FN_CTLKIND::Edit,
    .fill = FN_FieldGetSingleLineEdit,
    .create = create_single_line_edit,
    .set_up = FN_SingleLineEditInit,
    .update = FN_FieldUpdateSingleLineEdit,
    .procedure = FN_SingleLineEditWnd,
    .commands = {EDIT_CODES},
    .serve_command = report_change,
    .before_command = store_edit,
    .input_mode_field = fields::singlelineedit::init_imemode,
    .coloring = FN_COLORING::Field,
});

// --- Edits of many lines -----------------------------------------------------------------------------------

constexpr FN_FIELD_SET SCROLLING =
    FN_FIELD_SET::run(fields::multilineedit::hscrollbar, fields::multilineedit::autovscroll);

// Edit masks are filled through this method too, so what is added here also applies to them.
void FN_FieldGetMultiLineEdit(FN_CTLDATA& ctl) {
    using Class = fields::multilineedit;
    const FN_FILLER in = fill_edit<Class>(ctl, ES_MULTILINE, FN_EX_RIGHT_TO_LEFT);
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.style_if(Class::autovscroll, ES_AUTOVSCROLL);
    // ES_LEFT is 0, so left alignment adds nothing to the styles.
    ctl.style |= FN_EditAlignment(in.alignment(Class::alignment));
    auto& edit = FN_ClassData(ctl).get<FN_EDIT_DATA>();
    edit.tab_stops = in.tab_stops(Class::tabstop);
    edit.ignore_default_button = in.flag(Class::ignoredefaultbutton);
}

// The limit and the tab stops are applied here because the window must exist first. The letters
// are read back from the window for the same reason.
void FN_MultiLineEditInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    store_letters(ctl);
    FN_CtlApplyTabStops(ctl);
}

// FN_FieldUpdateEditMask passes on the fields for which it has no row, so these rows serve edit
// masks as well.
void FN_FieldUpdateMultiLineEdit(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::multilineedit;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::border, Class::borderstyle, Class::alignment, Class::textcase, Class::tabstop,
          Class::hideselection, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {SCROLLING, {FN_CtlRecreateControl}},
        {Class::displayonly, {apply_display_only}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

FN_ANSWER multi_line_edit(const FN_CTLMESSAGE& message) {
    // With ignore_default_button set, Enter belongs to the text even if the window has a default
    // button.
    const bool keeps_enter =
        message.is_stroke_of(VK_RETURN) && message.ctl.data<FN_EDIT_DATA>().ignore_default_button;
    // Characters are tried here before any_edit, so that a Tab or an Enter meant for the default
    // button is swallowed without the beep of a display-only text. Key presses go to any_edit
    // first, so that the modified text is reported before the button acts.
    if (const FN_ANSWER answer =
            message.number == WM_CHAR && !keeps_enter ? FN_KeysOfManyLines(message) : std::nullopt)
        return answer;
    if (const FN_ANSWER answer = any_edit(message))
        return answer;
    // Enter that stays in the text goes straight to the default path, past the check for a default
    // button in FN_KeysOfManyLines.
    return keeps_enter ? FN_CtlDefaultPath(message) : FN_KeysOfManyLines(message);
}

FN_CONTROL_PROCEDURE(FN_MultiLineEditWnd, .own_way = multi_line_edit, .map = FN_MESSAGE_MAP::Edit,
                     .fading = FN_FADING::OverBrush, .erasing = FN_ERASING::WithBackdrop,
                     .applies_input_mode = true)

const FN_CONTROL_CLASS multi_line_edit_class({
    .ids = {classes::multilineedit},
    .kind = FN_CTLKIND::Edit,
    .fill = FN_FieldGetMultiLineEdit,
    .set_up = FN_MultiLineEditInit,
    .update = FN_FieldUpdateMultiLineEdit,
    .procedure = FN_MultiLineEditWnd,
    .commands = {EDIT_CODES},
    .serve_command = report_change,
    .before_command = store_edit,
    .input_mode_field = fields::multilineedit::init_imemode,
    .coloring = FN_COLORING::Field,
});

// --- Edit masks --------------------------------------------------------------------------------------------

using Mask = fields::editmask;

void FN_FieldGetEditMask(FN_CTLDATA& ctl) {
    using Class = fields::editmask;
    FN_FieldGetMultiLineEdit(ctl);
    // The class name and the extra styles must follow the call above, which sets the control up as
    // a plain edit with styles of its own.
    ctl.className = WS_EDIT_MASK_CLASS;
    ctl.style |= ES_AUTOVSCROLL | ES_AUTOHSCROLL;

    const FN_FIELDS in = ctl.fields();
    // If both flags are set before the window exists, the spin buttons win and the calendar's flag
    // is cleared in the fields too.
    if (!ctl.hwnd && in.flag(Class::spin)) // Of a live control the updater knows which was assigned last.
        in.set_flag(Class::dropdowncalendar, false);
    auto& mask = FN_ClassData(ctl).get<FN_EDIT_MASK_DATA>();
    mask.type = in.choice<enums::maskdatatype>(Class::maskdatatype);
    mask.mask = in.text(Class::mask);
    mask.auto_skip = in.flag(Class::autoskip);
    mask.spin = in.flag(Class::spin);
    mask.display_data = in.text(Class::displaydata);
    mask.increment = in.real(Class::increment);
    mask.min_max = in.text(Class::minmax);
    mask.use_code_table = in.flag(Class::usecodetable);
    mask.drop_down_calendar = in.flag(Class::dropdowncalendar);
    mask.drop_down_right = in.flag(Class::dropdownright);
    // The colors are consecutive fields beginning with calendartextcolor. The index is also what
    // the control gets, so apply_calendar_color relies on the same order.
    for (uint32_t index = 0; index < FN_CALENDAR_COLORS; ++index)
        mask.calendar_colors[index] = FN_ResMapColor(in.color(Class::calendartextcolor + index));
}

WsWindow create_edit_mask(FN_CTLDATA& ctl, WsCreation creation) {
    const auto& mask = ctl.data<FN_EDIT_MASK_DATA>();
    // The record only borrows the strings from the control's data, and it lives on the stack
    // itself. It is therefore valid just for the call that creates the window.
    WsEditMaskCreation record = {.mask = mask.mask.c_str(), .kind = static_cast<uint32_t>(mask.type)};
    record.flags |= mask.auto_skip ? WS_MASK_AUTO_SKIP : 0;
    record.flags |= ctl.data<FN_EDIT_DATA>().display_only ? WS_MASK_DISPLAY_ONLY : 0;
    // The code table, range and increment are passed on only with spin buttons. The calendar is
    // considered only without them, so the two flags never go out together.
    if (mask.spin) {
        record.code_table = mask.display_data.c_str();
        record.range = mask.min_max.c_str();
        record.increment = mask.increment;
        record.flags |= WS_MASK_SPIN | (mask.use_code_table ? WS_MASK_CODE_TABLE : 0);
    } else if (mask.drop_down_calendar) {
        record.flags |= WS_MASK_CALENDAR;
    }
    // The window starts without a text. FN_EditMaskInit sets it as a value once the mask is in
    // place.
    creation.title.clear();
    creation.parameter = &record;
    return ws_create_window(creation);
}

void FN_EditMaskInit(FN_CTLDATA& ctl) {
    const auto& mask = ctl.data<FN_EDIT_MASK_DATA>();
    shr_editmask_set_value(ctl.hwnd, ctl.text.c_str());
    shr_editmask_align_calendar(ctl.hwnd, mask.drop_down_right);
    for (uint32_t index = 0; index < FN_CALENDAR_COLORS; ++index)
        shr_editmask_set_calendar_color(ctl.hwnd, mask.calendar_colors[index], index);
}

// Spin buttons and the calendar exclude each other, and the one that was assigned last wins.
void update_mask_button(FN_CTLDATA& ctl, uint32_t field) {
    // Only switching one of them on clears the other; switching one off leaves the other as it is.
    // Fields that lie between the two, such as the increment, skip this step and just renew the
    // button below.
    if ((field == Mask::spin || field == Mask::dropdowncalendar) && ctl.fields().flag(field)) {
        ctl.fields().set_flag(field == Mask::spin ? Mask::dropdowncalendar : Mask::spin, false);
        // The data must be read again from the changed fields before it is copied below, or both
        // buttons would still seem to be wanted.
        FN_FieldGetRefresh(ctl);
    }
    const FN_EDIT_MASK_DATA mask = ctl.data<FN_EDIT_MASK_DATA>();
    // What is no longer wanted goes before the spin buttons come. If spin is assigned while a
    // calendar is shown, its flag has been cleared above, so the calendar is removed and then the
    // spin buttons are added with their range.
    if (!mask.spin)
        shr_editmask_remove_spin(ctl.hwnd);
    if (mask.drop_down_calendar)
        shr_editmask_add_calendar(ctl.hwnd);
    else
        shr_editmask_remove_calendar(ctl.hwnd);
    if (mask.spin) {
        shr_editmask_add_spin(ctl.hwnd);
        shr_editmask_set_spin_range(ctl.hwnd, mask.increment, mask.min_max.c_str(), mask.display_data.c_str(),
                                    mask.use_code_table ? WS_SPIN_BY_CODE_TABLE : 0);
    }
}

void apply_auto_skip(FN_CTLDATA& ctl) {
    shr_editmask_set_auto_skip(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().auto_skip);
}

void apply_calendar_side(FN_CTLDATA& ctl) {
    shr_editmask_align_calendar(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().drop_down_right);
}

void apply_calendar_color(FN_CTLDATA& ctl, uint32_t field) {
    // The row for this updater covers only the run of calendar colors, which keeps the index from
    // falling below 0: calendartextcolor itself gives 0.
    const uint32_t index = field - Mask::calendartextcolor;
    shr_editmask_set_calendar_color(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().calendar_colors[index], index);
}

// The rows for masks are tried first, so SCROLLING is refused here although edits of many lines
// would create the control anew for it.
void FN_FieldUpdateEditMask(FN_CTLDATA& ctl, uint32_t field) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {SCROLLING, {FN_FieldNotAssignable}},
        {Mask::autoskip, {apply_auto_skip}},
        {FN_FIELD_SET::run(Mask::spin, Mask::dropdowncalendar), {update_mask_button}},
        {Mask::dropdownright, {apply_calendar_side}},
        {FN_FIELD_SET::run(Mask::calendartextcolor, Mask::calendartitlebackcolor), {apply_calendar_color}},
    };
    if (!FN_UpdateByRows(ctl, field, ROWS))
        FN_FieldUpdateMultiLineEdit(ctl, field);
}

FN_ANSWER edit_mask(const FN_CTLMESSAGE& message) {
    // Alt+Down arrives as WM_SYSKEYDOWN. It goes directly to the control, which can then open its
    // calendar.
    const bool drops_calendar = message.number == WM_SYSKEYDOWN && message.wparam == VK_DOWN &&
                                message.ctl.data<FN_EDIT_MASK_DATA>().drop_down_calendar;
    if (drops_calendar)
        return FN_CtlDefaultPath(message);
    // Although a mask is created with ES_MULTILINE, its keys are treated like those of an edit of
    // one line.
    if (message.number != WM_SETTEXT)
        return single_line_edit(message);
    // The new text is copied and stored before the control gets it.
    FN_CtlStoreText(message.ctl, std::u16string(ws_text(message.lparam)));
    const intptr_t answer = FN_CtlDefaultPath(message);
    // The edit is marked as modified only after the default path, since setting a text clears that
    // mark. The answer is kept from before this extra message.
    message.ctl.send(EM_SETMODIFY, true);
    return answer;
}

FN_CONTROL_PROCEDURE(FN_EditMaskWnd, .own_way = edit_mask, .map = FN_MESSAGE_MAP::Edit,
                     .fading = FN_FADING::OverBrush, .erasing = FN_ERASING::WithBackdrop,
                     .applies_input_mode = true)

void serve_mask(FN_CTLDATA& ctl, uint16_t code) {
    constexpr uint16_t MASK_IS_FULL = 0x0903;
    report_change(ctl, code);
    if (code != MASK_IS_FULL)
        return;
    // Shift may still be held from typing a capital as the last character, and would turn the Tab
    // below into a step backwards.
    ws_set_key_down(VK_SHIFT, false);
    // The key is posted rather than sent, so the notification that is being served ends before the
    // focus moves.
    FN_PostToWindowThread(ctl.hwnd, WM_KEYDOWN, VK_TAB);
}

const FN_CONTROL_CLASS edit_mask_class({
    .ids = {classes::editmask},
    .kind = FN_CTLKIND::Edit,
    .fill = FN_FieldGetEditMask,
    .create = create_edit_mask,
    .set_up = FN_EditMaskInit,
    .update = FN_FieldUpdateEditMask,
    .procedure = FN_EditMaskWnd,
    .commands = {EDIT_CODES},
    .serve_command = serve_mask,
    .before_command = store_edit,
    .input_mode_field = fields::editmask::init_imemode,
    .coloring = FN_COLORING::Field,
});

} // namespace

FN_ANSWER FN_KeysOfManyLines(const FN_CTLMESSAGE& message) {
    // With Ctrl held both keys are left to the edit, so Ctrl+Tab can put a tab into the text.
    if (ws_key_is_down(VK_CONTROL))
        return std::nullopt;
    if (message.types(VK_TAB))
        return 0;
    // Without a default button Enter isn't answered here, and the edit breaks the line.
    if (!message.is_stroke_of(VK_RETURN) || !FN_WindowHasDefaultButton(message.window))
        return std::nullopt;
    // Only the key press is passed on, so the button acts once for a stroke. The character that
    // follows is swallowed, or it would break the line as well.
    if (message.number == WM_KEYDOWN)
        FN_CtlCommonMessage(message);
    return 0;
}
