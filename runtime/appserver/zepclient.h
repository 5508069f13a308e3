// The one table through which the engine reaches the application server's client library. The library is
// loaded when the table is first asked for, so an application without a server never maps it.
#pragma once

#include "orb/zpclient.h"

#include <functional>

struct OsModule;

// No entry is ever null. One that the module lacks gives nothing, and sets its code to INITIALIZE.
struct ZepClientLibrary {
    explicit ZepClientLibrary(OsModule* from); // The module may be null.

    OsModule* const module;
#define X(Result, name, parameters) Result(*name) parameters;
    ZEP_ENTRIES(X)
#undef X

    // It is false when the work has thrown, which is reported under the name of the place.
    [[nodiscard]] static bool guarded_call(const char* place, const std::function<void()>& work);
};

const ZepClientLibrary& zep_library();

// Gives the same table, and KX_FAIL when the library can't be loaded.
int32_t obZepGetClientLibrary(const ZepClientLibrary** out);
