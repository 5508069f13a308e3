// Built-in functions to which no script name leads. Whoever calls them names their exports, and puts the
// arguments on the stack as for any other (engine/calls/fncall.h).
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API uint32_t fnSizeOf(COB_THIS* ctx, uint32_t count);          // gives 0
KX_API uint32_t fnEDITSetDropDown(COB_THIS* ctx, uint32_t count); // switches the calendar of an edit mask

// A library's path comes first. The listing takes a libdirtype too.
KX_API uint32_t fnListAnsiLibraryEntries(COB_THIS* ctx, uint32_t count);
KX_API uint32_t fnGetKXLBinaryType(COB_THIS* ctx, uint32_t count);

// These change nothing, and fail.
KX_API uint32_t fnLVDataSource(COB_THIS* ctx, uint32_t count);
KX_API uint32_t fnTVDataSource1(COB_THIS* ctx, uint32_t count);
KX_API uint32_t fnTVDataSource2(COB_THIS* ctx, uint32_t count);
KX_API uint32_t fnTVReexpandItem(COB_THIS* ctx, uint32_t count);
KX_API uint32_t fn_txnservice_get_local_connection(COB_THIS* ctx, uint32_t count);
