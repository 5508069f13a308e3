// What scripts do with the text of edits, edit masks and the fields of drop-down lists. Positions and lines
// count from 1 in scripts.
#include "controls/edits/fnedit.h"

#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "host/events/fnstore.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/values/shr_scan.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/text/ws_edit_mask.h"

namespace {

constexpr int32_t EDIT_FAILED = -1;
// This wraps to the largest value, which EM_LINEFROMCHAR takes as a question about the line where
// the selection starts.
constexpr uintptr_t AT_CARET = -1;

// --- The selection -----------------------------------------------------------------------------------------

struct Selection {
    uint32_t start = 0;
    uint32_t end = 0;

    int32_t length() const { return static_cast<int32_t>(end - start); }
};

// It is 0 for a drop-down list in which the user can't type. Such lists and Rowboards pass messages on to it.
WsWindow edit_of(const FN_CTLDATA& ctl) {
    return FN_IsDropDown(ctl) || ctl.is(classes::rowboard) ? FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS)
                                                           : ctl.hwnd;
}

// Both messages fill in the two 32-bit positions through pointers. Their direct answer is ignored,
// since it packs the positions into 16 bits each and can't tell those beyond 65535.
Selection selection_of(const FN_CTLDATA& ctl) {
    Selection selection;
    const uint32_t question = FN_IsDropDown(ctl) ? uint32_t{CB_GETEDITSEL} : EM_GETSEL;
    ctl.send(question, ws_address(&selection.start), &selection.end);
    return selection;
}

// Edits answer with a long, and drop-down lists with an integer.
template <class Count>
Count selected_start(FN_CTLDATA& ctl) {
    // A caret before the first character gives 1. The failure passes through an unsigned type
    // here, as 4294967295, and the cast brings it back to -1 for both kinds of Count.
    return static_cast<Count>(edit_of(ctl) ? selection_of(ctl).start + 1 : EDIT_FAILED);
}

template <class Count>
Count selected_length(FN_CTLDATA& ctl) {
    return static_cast<Count>(edit_of(ctl) ? selection_of(ctl).length() : EDIT_FAILED);
}

// The selection is cut from the whole text. A start at or behind the end gives an empty string,
// and a length that reaches too far is shortened by substr.
std::u16string selected_text(FN_CTLDATA& ctl) {
    const std::u16string text = ws_window_text(edit_of(ctl));
    const Selection selection = selection_of(ctl);
    return selection.start < text.size() ? text.substr(selection.start, selection.length()) : u"";
}

// It gives the length that the selection had.
template <class Count, uint32_t MESSAGE>
Count act_on_selection(FN_CTLDATA& ctl) {
    // The length is read before the message goes out, because clearing or cutting leaves no
    // selection to measure. Without an edit it is -1, and nothing is sent.
    const auto length = selected_length<Count>(ctl);
    if (edit_of(ctl))
        ctl.send(MESSAGE);
    return length;
}

template <class Count>
Count paste(FN_CTLDATA& ctl) {
    if (!edit_of(ctl))
        return EDIT_FAILED;
    // After pasting, the caret stands behind the new text, so the distance from the old start is
    // the number of characters pasted: from 4 to 7 makes 3. Selected text that was replaced
    // doesn't count.
    const uint32_t before = selection_of(ctl).start;
    ctl.send(WM_PASTE);
    // Pasting raises events, and one of them can destroy the control, so it is asked again only
    // while it is alive.
    return static_cast<Count>(ctl.alive() ? selection_of(ctl).start - before : EDIT_FAILED);
}

// The text is copied, since an event can change the variable that lends it.
template <class Count>
Count replace_text(FN_CTLDATA& ctl, FnText lent) {
    const WsWindow edit = edit_of(ctl);
    if (!edit)
        return EDIT_FAILED;
    const std::u16string text(lent);
    // The false means that the replacement can't be undone. From here on only the window handle
    // and the copied text are used, not the control's data, which an event may have taken away.
    ws_send(edit, EM_REPLACESEL, false, ws_address(text.c_str()));
    ws_send(edit, EM_SETMODIFY, true);
    return static_cast<Count>(text.size());
}

// Start 3 and length 4 select from 2 to 6. The answer is read back from the edit: in a text of 5
// characters, start 3 and length 10 give 3.
int32_t select_in_edit(FN_CTLDATA& edit, uint32_t start, uint32_t length) {
    // The sum is made in 64 bits, so a start of 0 becomes -1, which removes the selection, and
    // large values are cut to INT32_MAX instead of wrapping.
    const int64_t first = int64_t{start} - 1;
    edit.send(EM_SETSEL, std::min<int64_t>(first, INT32_MAX), std::min<int64_t>(first + length, INT32_MAX));
    edit.send(EM_SCROLLCARET);
    return selection_of(edit).length();
}

// Both positions travel in one parameter, 16 bits for each: start 3 and length 4 are packed as 2
// and 6. Unlike select_in_edit, this answers with the length asked for, not with the one selected.
// The message fails for a list without an edit field.
int16_t select_in_drop_down(FN_CTLDATA& list, int16_t start, int16_t length) {
    return list.send(CB_SETEDITSEL, 0, ws_pack(start - 1, start - 1 + length)) == CB_ERR ? EDIT_FAILED
                                                                                         : length;
}

// --- Lines -------------------------------------------------------------------------------------------------

// It is the line in which the selection begins.
std::u16string caret_line(FN_CTLDATA& edit) {
    // The line's number is turned into the position of its first character, which is also what
    // EM_LINELENGTH expects instead of a line number.
    const intptr_t first = edit.send(EM_LINEINDEX, edit.send(EM_LINEFROMCHAR, AT_CARET));
    const intptr_t length = edit.send(EM_LINELENGTH, first);
    edit.send(EM_SCROLLCARET);
    const std::u16string text = ws_window_text(edit_of(edit));
    // A failed EM_LINEINDEX gives -1, which becomes a huge size_t and so ends in an empty string.
    return static_cast<size_t>(first) < text.size() ? text.substr(first, length) : u"";
}

int32_t scroll(FN_CTLDATA& edit, int32_t lines) {
    if (!(ws_style(edit.hwnd) & ES_MULTILINE))
        return EDIT_FAILED;
    edit.send(EM_LINESCROLL, 0, lines);
    // The edit stops at the ends of its text, so the line that is now on top is asked for rather
    // than calculated.
    return static_cast<int32_t>(edit.send(EM_GETFIRSTVISIBLELINE) + 1);
}

// --- Masks -------------------------------------------------------------------------------------------------

// The fields take the mask even when the control refuses it.
int16_t set_mask(FN_CTLDATA& edit, enums::maskdatatype type, FnText lent) {
    const std::u16string mask(lent);
    const bool accepted = shr_editmask_set_mask(edit.hwnd, mask.c_str(), static_cast<uint32_t>(type));
    edit.fields().set_choice(fields::editmask::maskdatatype, type);
    edit.fields().set_text(fields::editmask::mask, mask);
    FN_FieldGetRefresh(edit);
    // An accepted mask can put the text into another form, so the stored text follows the window.
    // After a refusal the text field stays as it was.
    if (accepted)
        FN_CtlStoreTextField(edit, fields::editmask::text, ws_window_text(edit.hwnd));
    return fn_status(accepted);
}

// The variable's type must match the mask's kind exactly. Numeric masks take decimals and doubles
// but no integer types, and an unknown kind fits nothing.
bool fits_mask(uint32_t kind, uint16_t type) {
    switch (kind) {
    case WS_MASK_TEXT: return type == OB_STRING;
    case WS_MASK_NUMBER:
    case WS_MASK_DECIMAL: return type == OB_DEC || type == OB_DOUBLE;
    case WS_MASK_DATE: return type == OB_DATE;
    case WS_MASK_TIME: return type == OB_TIME;
    case WS_MASK_DATETIME: return type == OB_DATETIME;
    default: return false;
    }
}

// The last branch is for decimals, as get_data lets only three types through for text. An empty
// text counts as 0 there, and one that can't be read as a number gives false and leaves the
// variable alone.
bool store_text(const FnRef& variable, uint16_t type, const std::u16string& text) {
    if (type == OB_STRING)
        return variable.set(text);
    if (type == OB_DOUBLE)
        return variable.set(shr_text_to_double(text));
    ShrDecimal number;
    return shr_dec_from_text(&number, text.empty() ? u"0" : text.c_str()) && variable.set(number);
}

bool store_moment(const FnRef& variable, uint16_t type, const ShrDateTime& moment) {
    return type == OB_DATE   ? variable.set(FnDate{moment})
           : type == OB_TIME ? variable.set(FnTime{moment})
                             : variable.set(FnDateTime{moment});
}

// Kind and type are compared before anything is stored, so a mismatch leaves the variable
// untouched. A value that isn't text is taken for a moment.
int16_t get_data(FN_CTLDATA& edit, FnRef variable) {
    const uint16_t type = variable.value().type();
    const std::optional<WsMaskValue> value = shr_editmask_value(edit.hwnd);
    if (!value || !fits_mask(shr_editmask_kind(edit.hwnd), type))
        return EDIT_FAILED;
    if (const auto* text = std::get_if<std::u16string>(&*value))
        return fn_status(store_text(variable, type, *text));
    return fn_status(store_moment(variable, type, std::get<ShrDateTime>(*value)));
}

} // namespace

// --- Edits -------------------------------------------------------------------------------------------------

uint32_t fnEDITClear(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int32_t, WM_CLEAR>);
}

uint32_t fnEDITCopy(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int32_t, WM_COPY>);
}

uint32_t fnEDITCut(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int32_t, WM_CUT>);
}

uint32_t fnEDITPaste(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, paste<int32_t>);
}

uint32_t fnEDITReplaceText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, replace_text<int32_t>);
}

// This is the start of the selection, the same as in fnEDITSelectedStart, even when the caret is
// at its end.
uint32_t fnEDITPosition(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_start<int32_t>);
}

uint32_t fnEDITSelectedStart(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_start<int32_t>);
}

uint32_t fnEDITSelectedLength(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_length<int32_t>);
}

uint32_t fnEDITSelectedText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_text);
}

uint32_t fnEDITSelectText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, select_in_edit);
}

uint32_t fnEDITSelectedLine(COB_THIS* ctx, uint32_t) {
    return fn_call_control(
        ctx, [](FN_CTLDATA& edit) { return static_cast<int32_t>(edit.send(EM_LINEFROMCHAR, AT_CARET) + 1); });
}

uint32_t fnEDITLineCount(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& edit) {
        // An edit without text still reports one line to EM_GETLINECOUNT, so the length is asked
        // first and an empty edit gives 0.
        return static_cast<int32_t>(ws_send(edit_of(edit), WM_GETTEXTLENGTH) ? edit.send(EM_GETLINECOUNT)
                                                                             : 0);
    });
}

// Asking for the length also scrolls the caret into view, because caret_line does.
uint32_t fnEDITLineLength(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx,
                           [](FN_CTLDATA& edit) { return static_cast<int32_t>(caret_line(edit).size()); });
}

uint32_t fnEDITTextLine(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, caret_line);
}

uint32_t fnEDITScroll(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, scroll);
}

uint32_t fnEDITUndo(COB_THIS* ctx, uint32_t) {
    // EM_CANUNDO is asked first because an edit of one line answers EM_UNDO with true even if
    // there was nothing to undo.
    return fn_call_control(
        ctx, [](FN_CTLDATA& edit) { return fn_status(edit.send(EM_CANUNDO) && edit.send(EM_UNDO)); });
}

uint32_t fnEDITCanUndo(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& edit) { return edit.send(EM_CANUNDO) != 0; });
}

uint32_t fnEDITSetMask(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_mask);
}

uint32_t fnEDITGetData(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_data);
}

// --- Drop-down lists ---------------------------------------------------------------------------------------

uint32_t fnCOMBOClear(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int16_t, WM_CLEAR>);
}

uint32_t fnCOMBOCopy(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int16_t, WM_COPY>);
}

uint32_t fnCOMBOCut(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, act_on_selection<int16_t, WM_CUT>);
}

uint32_t fnCOMBOPaste(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, paste<int16_t>);
}

uint32_t fnCOMBOReplaceText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, replace_text<int16_t>);
}

uint32_t fnCOMBOPosition(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_start<int16_t>);
}

uint32_t fnCOMBOSelectedStart(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_start<int16_t>);
}

uint32_t fnCOMBOSelectedLength(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_length<int16_t>);
}

uint32_t fnCOMBOSelectedText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, selected_text);
}

uint32_t fnCOMBOSelectText(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, select_in_drop_down);
}
