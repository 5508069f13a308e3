// The one table through which the engine reaches the application server's client library. The library is
// loaded when the table is first asked for, so an application without a server never maps it.
#pragma once

#include "orb/zpclient.h"

struct OsModule;

// No entry is ever null. One that the module lacks gives nothing, and sets its code to INITIALIZE.
struct ZepClientLibrary {
    explicit ZepClientLibrary(OsModule* from); // The module may be null.

    OsModule* const module;
#define X(Result, name, parameters) Result(*name) parameters;
    ZEP_ENTRIES(X)
#undef X

    // Gives function(a, b), or what the error routine gives when that throws.
    static int32_t guarded_call(int32_t (*function)(void*, void*), void* a, void* b, int32_t (*on_error)());
};

const ZepClientLibrary& zep_library();

// Gives the same table, and KX_FAIL when the library can't be loaded.
int32_t obZepGetClientLibrary(const ZepClientLibrary** out);
