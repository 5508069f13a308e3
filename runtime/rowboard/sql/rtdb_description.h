// The description area, through which scripts and dynamic statements exchange values whose number and types
// are known only when they run. A value lies in the array of its type, at its position; a further array has
// the types. All of it is script data, so nothing in it is trusted.
#pragma once

#include "rowboard/sql/rtdb_values.h"

// Gives nothing when an element is missing, or a type is none.
std::optional<DBI_PARAMS> rtdb_inputs_from_description(COB_THIS* ctx, OB_OBJECT* area);

// DESCRIBE empties the arrays, and gives them the size for so many values.
void rtdb_describe_inputs(COB_THIS* ctx, OB_OBJECT* area, uint32_t count);
void rtdb_describe_outputs(COB_THIS* ctx, OB_OBJECT* area, const DBI_DESCRIPTIONS& columns);

// Readies the area for a row of columns that are described as `types`, and sets the type of each item.
void rtdb_outputs_from_description(COB_THIS* ctx, OB_OBJECT* area, std::span<const DBI_TYPE> types,
                                   std::span<DBI_COLUMN> items);
void rtdb_store_in_description(COB_THIS* ctx, OB_OBJECT* area, std::span<const DBI_TYPE> types,
                               std::span<const DBI_COLUMN> row);
