// For drivers, which carry calls between sessions: what they reach of a session's requests and of the
// managers of the process.
#pragma once

#include "distrib/manager/smi.h"
#include "host/run/obprocess.h"

// These are for the session's own thread, and fail when it has no queue.
KX_API int32_t ob_expect_reply(COB_THIS* ctx, uint32_t sequence_number); // ob_wait_for_reply must follow
KX_API int32_t ob_reset_reply_stack(COB_THIS* ctx);                      // all its waits end without a reply

// Those of the process, which are made on first use. No reference comes with them.
KX_API int32_t ob_get_process_mgr(OB_PROCESS** out);
KX_API int32_t smi_get_service_manager(SMI_ISERVICE_MANAGER** out);
