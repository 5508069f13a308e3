// For hosts that embed a runtime and reach into it with the values of components. All of these are called on
// the runtime's own thread.
#pragma once

#include "com/com_dispatch.h"
#include "kx_context.h"
#include "kx_export.h"

class OB_ICONTEXTINFO;

// The arguments are an array of variants. All are passed by reference, and come back changed. A routine that
// fails gives DISP_E_EXCEPTION, and an event without a script S_OK.
KX_API int32_t KXOLE_InvokeKXFunction(COB_THIS* ctx, OB_OBJECT* instance, void* unused, uint32_t is_event,
                                      ComText name, uint32_t count, ComVariant arguments, ComVariant* result);
// The interval is in seconds. The result is 1, or -1 for a failure.
KX_API int32_t KXOLE_InvokeKXTimer(COB_THIS* ctx, OB_OBJECT* window, void* unused, int32_t interval);

// Whether one of the names is that of an application in the library.
KX_API int32_t KXOLE_ObGlobalRefInLib(COB_THIS* ctx, const char16_t* library, const char16_t* const* names,
                                      int32_t count);

// The ContextInformation takes a reference of its own. The other two services can't be prepared: E_FAIL.
KX_API int32_t KXOLE_InitContextInfo(COB_THIS* ctx, void* unused, OB_OBJECT** instance, int16_t is_secure,
                                     OB_ICONTEXTINFO* information);
KX_API int32_t KXOLE_InitContextKeyword(COB_THIS*, void*, OB_OBJECT**, void*);
KX_API int32_t KXOLE_InitContextInet(COB_THIS*, void*, OB_OBJECT**, void*);

// With `set` it installs the callback and gives null; without, it gives the one that is installed.
using KXOLE_ERROR_CALLBACK = decltype(COB_THIS::error_callback);
KX_API KXOLE_ERROR_CALLBACK KXOLE_AccessErrCallBack(COB_THIS* ctx, KXOLE_ERROR_CALLBACK callback,
                                                    uint32_t set);

// It gives the new `service_flags`. A session that is protected this way may still use automation.
KX_API int32_t KXOLE_SetSecureMode(COB_THIS* ctx, uint32_t is_secure);

// An OLEObject connected to the host's object, which nobody holds yet. The server is never unloaded after it.
KX_API int32_t KXOLE_CreateHostObject(COB_THIS* ctx, OB_OBJECT** out, IDispatch* host);
