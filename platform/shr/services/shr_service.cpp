/*
 * Keeps a table of service pointers for each thread, indexed by kind; a slot is null until set.
 */
#include "shr/services/shr_service.h"

static thread_local ShrComponentService* services[SHR_SERVICE_KINDS];

ShrComponentService* shr_get_component_service(ShrServiceKind kind) {
    return services[kind];
}

void shr_set_component_service(ShrServiceKind kind, ShrComponentService* service) {
    services[kind] = service;
}
