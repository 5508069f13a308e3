// From an assigned field to the updater of its object's class.
#include "h/obhost.h"

#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/menus/fnmenu.h"
#include "host/run/fnsession.h"
#include "host/updates/fnupdaters.h"
#include "rowboard/fnsettings.h"
#include "rowboard/sql/rtdb_transaction.h"
#include "ws/ws_stored_state.h"

namespace {

using Control = fields::dragobject;

// In these classes the numbers of the accessible name and description belong to other fields.
bool lacks_accessible_texts(const FN_CTLDATA& ctl) {
    return ctl.is(classes::mdiclient, classes::datastore) || FN_IsDrawObject(ctl);
}

// A drawing object has no window that could tell how it looked before, so its updater refreshes it.
void follow_fields(FN_CTLDATA& ctl, uint32_t field) {
    if (!FN_IsDrawObject(ctl))
        FN_FieldGetRefresh(ctl);
    FN_ClassOf(ctl).update(ctl, field);
}

void update_control(COB_THIS* ctx, OB_OBJECT* instance, uint16_t class_id, uint32_t field) {
    // A class without an updater is dropped before its control is even looked up, so it sends no
    // accessibility events either.
    const FN_CTLREF ctl = FN_ClassOf(class_id).update ? FN_ActObjFromInstance(ctx, instance) : nullptr;
    if (!ctl)
        return;
    follow_fields(*ctl, field);
    if (lacks_accessible_texts(*ctl))
        return;
    // Sent after the updater has run, so a listener that asks for the text on this event does not
    // come too early.
    if (field == Control::accessiblename)
        FN_NotifyCtlWinEvent(*ctl, EVENT_OBJECT_NAMECHANGE);
    else if (field == Control::accessibledescription)
        FN_NotifyCtlWinEvent(*ctl, EVENT_OBJECT_DESCRIPTIONCHANGE);
}

// The instance is a part of a graph and has no descriptor of its own here. The lookup yields the
// graph that owns it and writes the number of the part, which the updater needs to tell for
// instance one axis from another. A part that belongs to no graph is skipped.
void update_graph_part(COB_THIS* ctx, OB_OBJECT* instance, void (*updater)(FN_CTLDATA&, uint32_t part)) {
    uint32_t part = 0;
    if (const FN_CTLREF graph = FN_ActObjFindGraphOwner(ctx, instance, &part)) {
        FN_FieldGetRefresh(*graph);
        updater(*graph, part);
    }
}

void FN_FieldUpdatePipeline(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    if (field == fields::pipeline::dataobject)
        FN_PipelineLoadSyntax(ctx, instance);
}

// Axes and display attributes are passed on to their graph, and both menu classes share one
// updater. Whatever is not listed is taken for a control, and `update_control` ignores it if it
// finds no updater or descriptor.
void update(COB_THIS* ctx, OB_OBJECT* instance, uint16_t class_id, uint32_t field) {
    switch (class_id) {
    case classes::application: return FN_FieldUpdateApplication(ctx, instance, field);
    case classes::pipeline: return FN_FieldUpdatePipeline(ctx, instance, field);
    case classes::menu:
    case classes::menucascade: return FN_FieldUpdateMenu(ctx, instance, field);
    case classes::graxis: return update_graph_part(ctx, instance, FN_FieldUpdateGraphAxis);
    case classes::grdispattr: return update_graph_part(ctx, instance, FN_FieldUpdateGraphDispAttr);
    default: return update_control(ctx, instance, class_id, field);
    }
}

} // namespace

int32_t FN_FieldUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t) {
    const uint16_t class_id = ob_get_obinst_system_class(ctx, instance);
    if (class_id == classes::transaction) // It can be connected in a session that runs no application.
        return FN_FieldUpdateTransaction(ctx, instance, field);
    // Without a running application the assignment has no effect on the screen but still counts as
    // a success. Only a pending exception makes the result 0.
    if (FN_RtActive(ctx))
        update(ctx, instance, class_id, field);
    return !ctx->pending_exception;
}

int32_t FN_FieldItemUpdate(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    // Only these three classes react to a change of an item. For other classes, and for an
    // instance without a descriptor, the call does nothing and reports success unless an exception
    // is pending.
    if (ctl && ctl->is(classes::listbox, classes::picturelistbox, classes::multilineedit))
        follow_fields(*ctl, field);
    return !ctx->pending_exception;
}

// The first row that has the field wins, and later rows are not tried. The result tells whether
// there was such a row, not whether its steps did anything.
bool FN_UpdateByRows(FN_CTLDATA& ctl, uint32_t field, FN_UPDATE_ROWS rows) {
    for (const FN_UPDATE_ROW& row : rows) {
        if (!row.fields.has(field))
            continue;
        for (const FN_UPDATE_STEP& step : row.steps) {
            // A step may end the object. The test is made again before each step, so the remaining
            // ones are skipped and the field still counts as handled.
            if (ctl.instance)
                step(ctl, field);
        }
        return true;
    }
    return false;
}

// Handles the fields that controls have in common. For example, `taborder` matches the third row
// and gives true, while a field in no row gives false, so the caller can tell that it was not
// handled. The run relies on the numbers from `x` to `height` being adjacent.
bool FN_UpdateInherited(FN_CTLDATA& ctl, uint32_t field) {
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Control::visible, {FN_FieldUpdateVisible}},
        {FN_FIELD_SET::run(Control::x, Control::height), {FN_FieldUpdatePosition}},
        {Control::taborder, {FN_FieldUpdateTabOrder}},
        {Control::dragicon, {FN_FieldUpdateDragIcon}},
        {Control::bringtotop, {FN_FieldUpdateBringToTop}},
        {Control::transparency, {FN_FieldUpdateTransparency}},
    };
    return FN_UpdateByRows(ctl, field, ROWS);
}
