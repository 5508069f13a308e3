// The dispatcher behind an OLE object, as the rest of the OLE layer calls it.
#pragma once

#include "com/com_dispatch.h"
#include "kx_context.h"
#include "kx_export.h"

class KXROIDISPATCHER;

// The object to which an OLEObject is connected. It is null for one that isn't, and for any other instance.
IDispatch* KXROI_ConnectedObject(COB_THIS* ctx, OB_OBJECT* instance);

// Connects it to that object. The result is 0, whatever comes of it.
KX_API int32_t KXROI_DispatcherAssign(KXROIDISPATCHER* dispatcher, IDispatch* object);
