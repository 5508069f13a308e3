/*
 * Opens a window object as an MDI sheet in a host's frame. FN_RunForm creates the object,
 * describes its window in a creation record, lends the host's connection to a script variable and
 * then has the MDI client create the sheet. The record and its lambda live on the stack, so
 * WM_MDICREATE must be sent, not posted.
 */
#include "api/kxhosts.h"

#include "classes/instances/obcreate.h"
#include "core/context/obcurent.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenu.h"
#include "rowboard/sql/rtdb_transaction.h"
#include "ws/ws_position.h"

// A maximized or minimized sheet is restored first, since its rectangle wouldn't be its normal
// place. The result is in the client's coordinates, as WM_MDICREATE expects.
static WsRect place_of_replaced(const FN_FORM& form) {
    if (ws_is_maximized(form.replaced) || ws_is_minimized(form.replaced))
        ws_send(form.mdi_client, WM_MDIRESTORE, form.replaced);
    return ws_map_rect(0, form.mdi_client, ws_window_rect(form.replaced));
}

static void lend_connection(COB_THIS* ctx, const FN_FORM& form) {
    const OBDATA* variable = ob_get_global_var_data(ctx, u"sqlca");
    if (variable && variable->is_object() && variable->instance)
        rtdb_set_transaction(ctx, variable->instance, form.connection, form.autocommit);
}

uint32_t FN_RunForm(COB_THIS* ctx, const FN_FORM* form) {
    FN_TASKINFO& task = *ctx->taskinfo;
    task.active_window = form->active_window;
    task.mdi_client = form->mdi_client;
    RootHolder instance(ob_create_obinst(ctx, form->window_class));
    const FN_CTLREF ctl = instance ? FN_FieldGetWN(ctx, instance.get()) : nullptr;
    if (!ctl) {
        instance.release(ctx);
        return 0;
    }

    FN_WINDOW_CREATION record = {.ctl = ctl, .frame = ws_parent(form->mdi_client)};
    record.ask_host = [&](WsWindow window) {
        FN_WindowInfo(*ctl)->menu = form->menu;
        return form->callback ? form->callback(window, FN_FORM_IS_CREATED, form->replaced, 0) : 0;
    };
    const WsCreation creation = {
        .class_name = FN_WINDOW_CLASS,
        .title = ctl->text,
        .parameter = &record,
        .style = (ctl->style & (WS_HSCROLL | WS_VSCROLL)) | WS_CLIPCHILDREN,
        .rect = place_of_replaced(*form),
        .instance = reinterpret_cast<uintptr_t>(task.executable),
    };
    if (OB_OBJECT* menu = FN_ResetUnnamedObject(ctx, instance.get()))
        FN_MenuAttach(ctx, menu, record);
    lend_connection(ctx, *form);
    // The holder is tested a second time, so no sheet is asked for if the calls in between have
    // left it empty.
    const bool created = instance && ws_send(form->mdi_client, WM_MDICREATE, 0, ws_address(&creation));
    instance.release(ctx);
    return created;
}
