// What the steps do with decimals. None of it raises an error: where the plain case doesn't hold, a result of
// false means that nothing was changed, and that the handlers have to do it.
//
// A step's operand may also be a whole number or a double that the code converts: the conversion is part of
// reading it.
#pragma once

#include "engine/instructions/sfnumber.h"

// Neither null nor behind a packet; otherwise whoever owns the data.
bool rt_read_decimal(const OBDATA* cell, ShrDecimal* number);

// What the number becomes as another type; no such number when the plain case doesn't hold.
constexpr int64_t RT_NO_LONG = INT64_MIN;
int64_t rt_decimal_as_long(const OBDATA* cell);
double rt_decimal_as_double(const OBDATA* cell); // NaN

// What goes into a variable is rounded to the places that its declaration names.
bool rt_move_decimal(OBDATA* cell, const OBDATA* from);
void rt_clear_decimal(OBDATA* cell); // to the value of a new variable
bool rt_push_decimal(OB_VALUE_SLOT* slot, const OBDATA* from);

// The operator's result, for OT_ADD up to OT_DIV, into a slot's room or a variable.
template <OT_OPERATOR OP>
bool rt_compute_decimal(OB_VALUE_SLOT* slot, const OBDATA* a, const OBDATA* b);
template <OT_OPERATOR OP>
bool rt_assign_computed_decimal(OBDATA* cell, const OBDATA* a, const OBDATA* b);

bool rt_square_decimal(OB_VALUE_SLOT* slot, const OBDATA* from); // as a power: without needless zeros
bool rt_round_decimal(OB_VALUE_SLOT* slot, const OBDATA* from, int16_t places);
bool rt_round_quotient(OB_VALUE_SLOT* slot, const OBDATA* a, const OBDATA* b, uint32_t places);

// The sign of a - b, or this.
constexpr int RT_NOT_COMPARED = 2;
int rt_compare_decimals(const OBDATA* a, const OBDATA* b);
