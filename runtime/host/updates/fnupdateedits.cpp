// The updaters of edits, edit masks and rich text.
#include "controls/richtext/fnrichtext.h"
#include "core/values/otnumber.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/text/ws_edit_mask.h"

namespace {

using Mask = fields::editmask;

constexpr FN_FIELD_SET SCROLLING = FN_FIELD_SET::run(Mask::hscrollbar, Mask::autovscroll);

void apply_display_only(FN_CTLDATA& ctl) {
    ctl.send(EM_SETREADONLY, ctl.data<FN_EDIT_DATA>().display_only);
}

// Spin buttons and the calendar exclude each other, and the one that was assigned last wins.
void update_mask_button(FN_CTLDATA& ctl, uint32_t field) {
    if ((field == Mask::spin || field == Mask::dropdowncalendar) && ctl.fields().flag(field)) {
        ctl.fields().set_flag(field == Mask::spin ? Mask::dropdowncalendar : Mask::spin, false);
        FN_FieldGetRefresh(ctl);
    }
    const FN_EDIT_MASK_DATA mask = ctl.data<FN_EDIT_MASK_DATA>();
    if (!mask.spin)
        shr_editmask_op_643(ctl.hwnd);
    if (mask.drop_down_calendar)
        shr_editmask_op_1029(ctl.hwnd);
    else
        shr_editmask_op_1030(ctl.hwnd);
    if (mask.spin) {
        shr_editmask_op_641(ctl.hwnd);
        shr_editmask_op_642(ctl.hwnd, mask.increment, mask.min_max.c_str(), mask.display_data.c_str(),
                            mask.use_code_table ? WS_SPIN_BY_CODE_TABLE : 0);
    }
}

void apply_auto_skip(FN_CTLDATA& ctl) {
    shr_editmask_op_656(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().auto_skip);
}

void apply_calendar_side(FN_CTLDATA& ctl) {
    shr_editmask_op_1049(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().drop_down_right);
}

void apply_calendar_color(FN_CTLDATA& ctl, uint32_t field) {
    const uint32_t index = field - Mask::calendartextcolor;
    shr_editmask_op_1050(ctl.hwnd, ctl.data<FN_EDIT_MASK_DATA>().calendar_colors[index], index);
}

} // namespace

void FN_FieldUpdateSingleLineEdit(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::singlelineedit;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::border, Class::borderstyle, Class::autohscroll, Class::password, Class::textcase,
          Class::hideselection, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::displayonly, {apply_display_only}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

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

void FN_FieldUpdateRichText(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::richtextedit;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FIELD_SET::run(Class::x, Class::height),
         {FN_FieldUpdatePosition,
          [](FN_CTLDATA& edit) {
              edit.send(RTC_MOVED);
          }}},
        {Class::transparency, {[](FN_CTLDATA& edit) {
             FN_RichTextSetState(edit.hwnd, edit.transparency);
         }}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}
