/*
 * Thin entry points for drivers: two pass a call on to the session's request queue and fail
 * without one, and two hand out the addresses of objects that belong to the process.
 */
#include "api/kxdrivers.h"

#include "host/requests/obqueue.h"

int32_t ob_expect_reply(COB_THIS* ctx, uint32_t sequence_number) {
    if (!ctx->request_queue)
        return KX_FAIL;
    ctx->request_queue->expectReply(sequence_number);
    return KX_OK;
}

int32_t ob_reset_reply_stack(COB_THIS* ctx) {
    if (!ctx->request_queue)
        return KX_FAIL;
    ctx->request_queue->abortReplyWaits();
    return KX_OK;
}

int32_t ob_get_process_mgr(OB_PROCESS** out) {
    *out = &ob_process_mgr();
    return KX_OK;
}

int32_t smi_get_service_manager(SMI_ISERVICE_MANAGER** out) {
    *out = &smi_service_manager();
    return KX_OK;
}
