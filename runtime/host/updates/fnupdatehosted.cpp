// The updaters of the controls that host a component: OLE controls and the two for ink.
#include "host/updates/fnupdaters.h"
#include "ole/fnink.h"
#include "ole/fnolesettings.h"

namespace {

// --- OLE ---------------------------------------------------------------------------------------------------

void update_ole_visible(FN_CTLDATA& ctl, uint32_t field) {
    const bool custom = ctl.is(classes::olecustomcontrol);
    if (custom && KXROI_ControlGetInvisibleAtRuntime(ctl))
        return ctl.fields().set_flag(field, false);
    FN_FieldUpdateVisible(ctl);
    if (custom)
        KXROI_ControlDoVerb(ctl, ctl.style & WS_VISIBLE ? KXROI_VERB_SHOW : KXROI_VERB_HIDE);
}

void apply_ole_setting(FN_CTLDATA& ctl, uint32_t field) {
    if (field == fields::omcontrol::displayname)
        KXROI_ControlSetDisplayName(ctl, ctl.data<FN_OLE_DATA>().display_name);
    else
        FN_OleControlApplySetting(ctl, field);
}

// --- Ink ---------------------------------------------------------------------------------------------------

// The component gets all of the class's own fields but border and tip. Neither class is in the tab ring.
template <class Class, uint32_t LAST>
void update_ink(FN_CTLDATA& ctl, uint32_t field) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::taborder},
        {Class::transparency, {FN_FieldUpdateTransparency, FN_InkApplyField}},
        {Class::enabled, {FN_FieldUpdateEnabled, FN_InkApplyField}},
        {FN_FIELD_SET::run(Class::transparency + 1, Class::backcolor), {FN_InkApplyField}},
        {FN_FIELD_SET::run(Class::borderstyle + 1, LAST), {FN_InkApplyField}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

} // namespace

void FN_FieldUpdateOleControl(FN_CTLDATA& ctl, uint32_t field) {
    using Both = fields::omcontrol;
    using Document = fields::olecontrol;
    using Custom = fields::olecustomcontrol;
    static constexpr FN_UPDATE_ROW DOCUMENT_ROWS[] = {
        {FN_FIELD_SET::run(Document::activation, Document::sizemode), {apply_ole_setting}},
    };
    static constexpr FN_UPDATE_ROW CUSTOM_ROWS[] = {
        {Custom::default_, {FN_FieldUpdateDefault, KXROI_ControlAttributeChanged}},
        {Custom::cancel, {FN_FieldUpdateCancel, KXROI_ControlAttributeChanged}},
        {FN_FONT_FIELDS<Custom>, {FN_FieldUpdateFont, KXROI_ControlAttributeChanged}},
        {Custom::textcolor, {FN_FieldUpdateTextColor, KXROI_ControlAttributeChanged}},
        {Custom::backcolor, {FN_FieldUpdateBackColor, KXROI_ControlAttributeChanged}},
        {Custom::alignment, {KXROI_ControlAttributeChanged}},
    };
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Both::visible, {update_ole_visible}},
        {Both::focusrectangle, {FN_Repaint}},
        {{Both::isdragtarget, Both::displayname}, {apply_ole_setting}},
    };
    if (!FN_UpdateByRows(ctl, field,
                         ctl.is(classes::olecontrol) ? FN_UPDATE_ROWS(DOCUMENT_ROWS) : CUSTOM_ROWS))
        FN_UpdateControl<Both>(ctl, field, ROWS);
}

void FN_FieldUpdateInkEdit(FN_CTLDATA& ctl, uint32_t field) {
    update_ink<fields::inkedit, fields::inkedit::vscrollbar>(ctl, field);
}

void FN_FieldUpdateInkPicture(FN_CTLDATA& ctl, uint32_t field) {
    update_ink<fields::inkpicture, fields::inkpicture::picturesizemode>(ctl, field);
}
