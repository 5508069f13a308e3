// A script made into the code and the variables of its routine.
#pragma once

#include "compiler/declaring/cm_unit.h"
#include "compiler/syntax/cm_syntax.h"

namespace cm {

// The prototype has the parameters as the script names them. Mistakes go to the unit's errors.
void compile_routine(Unit& unit, const Prototype& prototype, const Script& script, OB_ROUTINE_ENTRY* routine);
// All that a native routine has.
void declare_parameters(Unit& unit, const Prototype& prototype, Position at, OB_ROUTINE_ENTRY* routine);

} // namespace cm
