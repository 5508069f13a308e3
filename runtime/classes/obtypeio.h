// The type table's section in a compiled group.
#pragma once

#include "kx_group.h"

uint32_t ob_typedef_write(COB_THIS* ctx, OB_TYPEDEF_TABLE* table); // 0 or an OB_LAST_ERROR
// The table, attached to the group, or null when the entry is damaged.
OB_TYPEDEF_TABLE* ob_typedef_read(COB_THIS* ctx, uint32_t growth, OB_GROUP* group, ShrSubpool subpool);
uint32_t ob_build_typedef_tables(COB_THIS* ctx, OB_GROUP* group); // after an ancestor changed
