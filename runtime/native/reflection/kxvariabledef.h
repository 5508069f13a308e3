// The definitions of variables and arguments, listed in the order in which their classes and scripts show
// them.
//
// The lists hold new definitions, which have no reference yet. The session must not have ended.
#pragma once

#include "kx_class.h"
#include "native/reflection/kxtypeinfo.h"

using KXNewVariables = std::vector<KXIVariableDef*>;

// The instance variables come first, beginning with the most remote ancestor's; one that is declared again
// keeps its place, and the private ones of ancestors are left out. The shared variables of a global class
// follow, for an application together with the global ones.
KXNewVariables kx_new_class_variables(const KXSessionRef& session, const OB_CLASS_REF& type);

// `type` is the class that has the prototype, and `lock_group` the group of the class that lists the script.
KXNewVariables kx_new_arguments(const KXSessionRef& session, const OB_CLASS_REF& type,
                                const OB_PROTOTYPE& prototype, uint16_t lock_group);
KXNewVariables kx_new_local_variables(const KXSessionRef& session, const OB_CLASS_REF& type,
                                      const OB_PROTOTYPE& prototype, uint16_t lock_group);

// Tells an access level as declarations and prototypes store it.
KXIAccess kx_access(uint32_t stored);
// The result is null for a routine without a script.
const OB_ROUTINE_ENTRY* kx_script_of(const OB_CLASS_REF& type, const OB_PROTOTYPE& prototype);
// A control is a field of a visual class that isn't an instance variable, but stands for a nested class.
KXRESULT kx_is_control(KXIVariableDef* variable, KXBOOL* out);
