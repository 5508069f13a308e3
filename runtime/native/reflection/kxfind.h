// Definitions of classes and types found by name. "outer`inner" names a class in the group of a global one.
//
// The result is a new definition without a reference, or null. The session must not have ended.
#pragma once

#include "native/reflection/kxtypeinfo.h"

KXIClassDef* ob_find_class_definition(const KXSessionRef& session, const char16_t* name);
KXITypeDef* ob_find_type_definition(const KXSessionRef& session, const char16_t* name);
