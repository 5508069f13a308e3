#include "host/events/fnfire.h"

#include "classes/queries/obclassinfo.h"
#include "classes/routines/obprotoquery.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "engine/calls/rtroutine.h"
#include "host/events/fnevent.h"
#include "host/run/fnsession.h"
#include "host/run/fntask.h"
#include "kx_trace.h"
#include "numbers/events.h"
#include "numbers/fields.h"

static bool takes_parameters_as_they_are(uint32_t event) {
    return (event >= events::kxm_custom01 && event <= events::kxm_custom75) || event == events::kxm_notify ||
           event == events::kxm_other || event == events::kxm_parentnotify;
}

static uint32_t argument_count(uint32_t event) {
    uint32_t count = 0, by_reference;
    uint16_t type;
    const char16_t* name;
    FN_LookupEventDecl(event, &count, &type, &name, &by_reference, FN_EVENT_ITSELF);
    return count;
}

uint32_t FN_FireEvent(COB_THIS* ctx, OB_OBJECT* instance, uintptr_t wparam, uintptr_t lparam, uint32_t event,
                      uint32_t vtable_id) {
    if (!instance)
        return RT_FAILED;
    const uint32_t count = argument_count(event);
    if (count && !takes_parameters_as_they_are(event))
        return KX_NOT_BUILT(ctx, "the arguments of window events", RT_FAILED);
    OBDATA arguments[] = {ob_node(uint64_t{wparam}, OB_NEW_HANDLE, OB_HANDLE),
                          ob_node(uint64_t{lparam}, OB_NEW_HANDLE, OB_HANDLE)};
    const RT_CALL target = {0, instance};
    return rtRoutineExec(ctx, &target, arguments, count, vtable_id, 1, 0);
}

uint32_t FN_TriggerEventByVtableId(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id) {
    if (!instance || FN_RtSuspended(ctx))
        return RT_FAILED;
    const uint32_t routine =
        ob_get_routid_from_vtable_id(ctx, ob_get_obinst_class_hndl(ctx, instance), vtable_id);
    if (static_cast<uint16_t>(routine) == OB_NO_ID)
        return 1;
    return FN_FireEvent(ctx, instance, 0, 0, FN_STANDARD_EVENT, vtable_id);
}

void FN_SetMessageParameters(COB_THIS* ctx, uintptr_t wparam, uintptr_t lparam) {
    const OBDATA* message = ob_get_global_var_data(ctx, u"message");
    if (!message || !message->is_object() || !message->instance)
        return;
    ob_set_longptr_field(ctx, message->instance, fields::message::wordparm, wparam);
    ob_set_longptr_field(ctx, message->instance, fields::message::longparm, lparam);
    if (ctx->taskinfo)
        ctx->taskinfo->event_longparm = lparam;
}
