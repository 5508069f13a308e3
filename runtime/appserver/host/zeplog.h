// What the component host tells its server: lines for the error log, and what is to come of failures.
#pragma once

#include "kx_export.h"
#include "shr/text/shr_format.h"

// Outside a server the line is lost.
void zep_write_log(const std::u16string& line);
void zep_log(const char16_t* format, auto... values) {
    zep_write_log(shr_format(format, values...));
}
// The same for a server's modules. The template's texts are UTF-16 (shr/text/shr_format.h).
KX_API void KXZepLog(const char16_t* format, ...);

// Details are written only when the variable ZEP_LOGFILE exists.
bool zep_logs_details();
void zep_log_detail(const char16_t* format, auto... values) {
    if (zep_logs_details())
        zep_log(format, values...);
}

// Rolls the transaction back, unless the variable KXRollbackOnRTError says no.
void zep_roll_back_after_error();
// Rolls it back, and ends the process unless the variable KXOnFatalError is "continue".
void zepFatalError();
