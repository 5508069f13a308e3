// What the kernel needs of distributed objects.
#pragma once

#include "kx_context.h"
#include "kx_object.h"

COB_THIS* ob_session_context(OB_ISESSION* session); // null once its run has ended

// The cell behind a packet on a proxy is only a copy, so whoever changes it must send the new value.
// That doesn't hold for the proxies of extension modules, which have their fields here.
bool ob_is_remote_instance(OB_OBJECT* instance);
inline bool ob_is_remote(OB_OBJECT* instance) {
    return instance && !instance->is_local && ob_is_remote_instance(instance);
}
inline bool ob_is_remote(const OB_REFPAK& packet) {
    return packet.kind != OB_REFPAK_CELL && ob_is_remote(packet.instance);
}

// Each time that an object arrives it gets a proxy, so two of them can stand for one object.
bool ob_stand_for_one_object(OB_OBJECT* a, OB_OBJECT* b);
inline bool ob_is_same_object(OB_OBJECT* a, OB_OBJECT* b) {
    return a == b || (a && b && !a->is_local && !b->is_local && ob_stand_for_one_object(a, b));
}

// Sets one item, counted from 0, of a proxy's array field. The value stays the caller's; false after a
// run-time error.
bool ob_store_remote_item(OB_OBJECT* proxy, uint32_t field, uint32_t item, OBDATA* value);

// A cell that tells the field's declared type. It has the field's value too, unless the instance is a proxy:
// that would take a request. False when there is no such field.
bool ob_get_remote_declaration(OB_OBJECT* instance, uint32_t field, OBDATA* out);
inline bool ob_get_declaration(OB_OBJECT* instance, uint32_t field, OBDATA* out) {
    return instance->is_local ? instance->getProperty(field, out) >= 0
                              : ob_get_remote_declaration(instance, field, out);
}
