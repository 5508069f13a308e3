// Declarations: what a source says of its classes, variables and routines, entered into the group's tables.
// Mistakes go to the unit's errors, and what has one is left out.
#pragma once

#include "compiler/declaring/cm_unit.h"
#include "compiler/syntax/cm_syntax.h"

namespace cm {

struct DeclaredScript {
    const Script* script; // null: a native routine, which has parameters but no code
    Prototype prototype;  // with the parameters as the script names them
    uint16_t routine;     // in its class's list
};

struct DeclaredClass {
    const ClassSource* source;
    Type type;
    std::vector<DeclaredScript> scripts;
};

// The types with their ancestors and enumerated values, but no members yet; ancestors come first. None when
// one of them can't be declared.
std::vector<DeclaredClass> declare_types(Unit& unit, const Source& source);

void declare_group_variables(Unit& unit, const Source& source);
void declare_fields(Unit& unit, const DeclaredClass& owner, std::span<const DeclaredClass> all);
void declare_routines(Unit& unit, DeclaredClass& owner);

} // namespace cm
