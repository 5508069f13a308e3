// The short scripts of system classes, assembled from the forms that slots.tsv gives them. They are what no
// source can say: they call hidden functions and reach hidden fields by number.
#pragma once

#include "kx_group.h"
#include "table.h"

// The routine's arguments are declared already.
void assemble_body(COB_THIS* ctx, OB_GROUP* group, const ClassRow& owner, const SlotRow& slot,
                   OB_ROUTINE_ENTRY* routine);
