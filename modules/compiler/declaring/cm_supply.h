// The create and destroy scripts that a source leaves out, and the variables that go with them.
//
// The engine runs only these two events of a new or ending object. All that else happens then, from an
// application's standard variables to a constructor, is their work. A script that the class has written stays
// the only one, and in a nonvisual class so does an ancestor's. A supplied script has code but no text, so an
// exported source doesn't show it.
#pragma once

#include "compiler/declaring/cm_declare.h"

namespace cm {

// This comes before the group's variables are declared.
void supply_variables(Unit& unit, Source& source, std::span<const DeclaredClass> declared);

// This comes before the class's members are declared, and after those of its ancestors.
void supply_scripts(Unit& unit, Source& source, const DeclaredClass& declared);

} // namespace cm
