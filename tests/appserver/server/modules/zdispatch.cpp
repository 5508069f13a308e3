// This is "libzdispatch.dll", which tells a component who has called it.
#include "appserver/server/modules/entries.h"

KX_API int32_t ZepGetUserName(char* buffer, uint32_t size, uint32_t* length) {
    return zepd_tell_caller(false, buffer, size, length);
}

KX_API int32_t ZepGetPassword(char* buffer, uint32_t size, uint32_t* length) {
    return zepd_tell_caller(true, buffer, size, length);
}
