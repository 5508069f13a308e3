// The modules that the engine asks pass its questions on to these functions of the test server.
#pragma once

#include "appserver/host/zepserv.h"

KX_API int32_t zepd_tell_caller(bool password, char* buffer, uint32_t size, uint32_t* length);
KX_API int32_t zepd_tell_properties(ZepRepositoryProperty** properties, uint32_t* count);
KX_API void zepd_note_debugging(const char* what);
