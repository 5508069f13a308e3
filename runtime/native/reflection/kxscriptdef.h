// The definitions of functions and events.
//
// New definitions have no reference yet. The session must not have ended.
#pragma once

#include "kx_class.h"
#include "native/reflection/kxtypeinfo.h"

// The functions come first, then the events, each beginning with the most remote ancestor's. A routine that
// overrides another one takes its place.
std::vector<KXIScriptDef*> kx_new_class_scripts(const KXSessionRef& session, const OB_CLASS_REF& type);

// The result is null when there is no global function of that name.
KXIScriptDef* ob_find_script_definition(const KXSessionRef& session, const char16_t* name);
