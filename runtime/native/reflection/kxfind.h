// Definitions of classes and types found by name. "outer`inner" names a class in the group of a global one.
#pragma once

#include "native/reflection/kxtypeinfo.h"

// The result is that of the defining group, and has OB_NO_CLASS when there is no such class or enumeration.
OB_CLASS_KEY kx_find_named_type(COB_THIS* ctx, const std::u16string& name);

// The result is a new definition without a reference, or null. The session must not have ended.
KXIClassDef* ob_find_class_definition(const KXSessionRef& session, const char16_t* name);
KXITypeDef* ob_find_type_definition(const KXSessionRef& session, const char16_t* name);
