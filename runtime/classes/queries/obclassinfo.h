// Which class an instance is of. Names belong to the class's group.
#pragma once

#include "classes/types/obenum.h"

KX_API OB_CLASS_KEY ob_get_obinst_class_hndl(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_get_obinst_group_hndl(COB_THIS* ctx, OB_OBJECT* instance);
KX_API const char16_t* ob_get_obinst_class_name(COB_THIS* ctx, OB_OBJECT* instance);
// The system class that it descends from; a value type stays as it is.
KX_API uint16_t ob_get_obinst_system_class(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint16_t ob_get_system_class(COB_THIS* ctx, uint32_t group, uint16_t type);

// Of the prototype in a slot; null without one.
KX_API const char16_t* ob_get_method_signature(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
