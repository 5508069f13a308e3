// What the component host tells its server: lines for the error log, and what is to come of failures.
#pragma once

#include "kx_export.h"
#include "shr/text/shr_format.h"

#include <array>

// Outside a server the line is lost.
KX_API void KXZepLog(const char16_t* format, std::span<const ShrValue> values);

void zep_log(const char16_t* format, auto... values) {
    KXZepLog(format, std::array<ShrValue, sizeof...(values)>{values...});
}

// These lines are written only when the variable ZEP_LOGFILE exists.
bool zep_logs_details();
void zep_log_detail(const char16_t* format, auto... values) {
    if (zep_logs_details())
        zep_log(format, values...);
}

// Rolls the transaction back, unless the variable KXRollbackOnRTError says no.
void zep_roll_back_after_error();
// Rolls it back, and ends the process unless the variable KXOnFatalError is "continue".
void zepFatalError();
