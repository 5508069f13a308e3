// The pipeline engine's border: six entries, and the records that they share with the bridge. A pipe copies
// the rows of a query into a table, on the calling thread, and tells what it does by notifications.
#pragma once

#include "db/dbi.h"
#include "kx_export.h"
#include "rbe/rbe.h"

constexpr char16_t DP_MODULE[] = u"kxdpl126.dll";

enum DP_RESULT : int32_t {
    DP_DONE = 0,
    DP_FAILED = -1, // The pipe is busy or has nothing to repair, or a script has taken away what it needs.
    DP_BAD_DEFINITION = -2,
    DP_TOO_MANY_ERRORS = -3,
    DP_CANCELLED = -4,
    DP_BAD_ARGUMENTS = -5,
    DP_MIXED_ARRAY = -6, // The bridge alone gives it.
    DP_SOURCE_FAILED = -16,
    DP_DESTINATION_FAILED = -17,
};

struct DP_COUNTS {
    int32_t read = 0, written = 0, in_error = 0;

    bool operator==(const DP_COUNTS&) const = default;
};

struct DP_NOTIFICATION {
    enum Kind { Progress, Start, End, ErrorObject, Closed, DatabaseError, Question };

    Kind kind;
    DP_COUNTS counts = {};
    RbHandle error_object = 0; // It is the bridge's from now on, and is to get the bad rows.
    DP_RESULT side = DP_DONE;  // of a database error: DP_SOURCE_FAILED or DP_DESTINATION_FAILED
    DBI_STATUS status = {};
};

struct DP_CONTEXT; // It is the bridge's own, and comes back with each notification.

// Scripts may run, and may close the pipe; none follows `Closed`. The answer is whether the run can go on,
// and a `Question` asks only that.
using DP_NOTIFY = bool (*)(const DP_NOTIFICATION& notification, DP_CONTEXT* context);

struct DP_END {
    // The bridge clears it when a script has disconnected, and the engine then leaves that database alone.
    DBI_CONNECTION* connection = nullptr;
    bool autocommit = false;
};

// What the bridge writes of a pipe. The ends and the arguments are lent for a run.
struct DP_PIPE {
    DP_CONTEXT* context = nullptr;
    DP_END source, destination;
    const RbArguments* arguments = nullptr;
};

KX_API void DP_RTRBRegister(uintptr_t unused); // Gets the row engine ready for the bad rows.
KX_API DP_PIPE* DP_RTCreatePipe(COB_THIS* ctx, DP_NOTIFY notify);
KX_API int32_t DP_RTRunPipe(DP_PIPE* pipe, const char16_t* definition);
KX_API int32_t DP_RTRepairPipe(DP_PIPE* pipe, DBI_CONNECTION* destination, bool autocommit);
KX_API int32_t DP_RTCancelPipe(DP_PIPE* pipe);
KX_API int32_t DP_RTClosePipe(DP_PIPE* pipe); // A pipe that is running stays in memory until it has stopped.
