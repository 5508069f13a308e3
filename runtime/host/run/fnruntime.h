// Runtimes for other hosts than an executable: a session with the system types and an application, whose
// open event isn't run. The host decides when scripts run, and whether a message loop does.
//
// Creation binds the calling thread to the new session; destruction binds it to the session's parent while
// that one's run lasts, or to none.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

struct OsModule;

// Null, with `ok` 0 and nothing left behind, when it can't be made. The heap stays the caller's. Without an
// application the default one is taken. `sharing` may be null; it lends its system types and its trace, and
// is the parent of the new session. Either may end first.
KX_API COB_THIS* FN_RuntimeCreate(OsModule* instance, const char16_t* application,
                                  const char16_t* const* libraries, uint32_t count, ShrHeap* heap,
                                  uint32_t machine_code, COB_THIS* sharing, uint32_t* ok);
// The same without window state and application object, and always with a trace of its own.
KX_API COB_THIS* FN_RuntimeCreateMinimum(OsModule* instance, const char16_t* application,
                                         const char16_t* const* libraries, uint32_t count, ShrHeap* heap,
                                         uint32_t machine_code, COB_THIS* sharing, uint32_t* ok);
// One with the parent's application and libraries, and a heap that ends with it. Several threads may call it
// at once, as long as the parent keeps its library list.
KX_API int32_t FN_RuntimeCreateFromParent(COB_THIS* parent, COB_THIS** out);

// The close event isn't run. The result is 1.
KX_API uint32_t FN_RuntimeDestroy(COB_THIS* ctx);
KX_API uint32_t FN_RuntimeDestroyMinimum(COB_THIS* ctx);

// Without the extension of its entry; the default application's when the session has none.
std::u16string FN_ApplicationName(const COB_THIS* ctx);
