// Stored procedures that scripts declare on transaction objects.
#pragma once

#include "kx_group.h"

// Runs the procedure on the transaction: 1, or 0 after a run-time error.
uint32_t ot_run_rpcfunccall(COB_THIS* ctx, OB_OBJECT* transaction, OB_GROUP* group, uint16_t handle,
                            const char16_t* name, OBDATA* arguments, uint32_t count,
                            OB_PROTO_ENTRY* prototype, const char16_t* alias);
