#include "classes/queries/obclassinfo.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenu.h"
#include "numbers/classes.h"
#include "rowboard/fnrowboard.h"

static intptr_t handle_of(COB_THIS* ctx, OB_OBJECT* object, bool previous) {
    const FN_TASKINFO* task = ctx->taskinfo;
    if (!object || !task)
        return 0;
    switch (ob_get_obinst_system_class(ctx, object)) {
    case classes::application:
        return reinterpret_cast<uintptr_t>(previous ? task->previous_instance : task->start_instance);
    case classes::menu: return FN_MenuBarOf(ctx, object);
    case classes::rowboardchild: return FN_RBGetHandle(ctx, object);
    case classes::datastore: return 0;
    }
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, object);
    return ctl ? ctl->hwnd : 0;
}

uint32_t fnHandle(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [ctx](OB_OBJECT* object, std::optional<bool> previous) {
        return FnLongPtr{handle_of(ctx, object, previous.value_or(false))};
    });
}
