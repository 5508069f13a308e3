/*
 * Turns the component host's messages into lines of the server's error log, and decides what a
 * failure does to the transaction and to the process. The choices come from environment variables,
 * each of which is read once and then kept, so a later change has no effect. The log and the
 * transaction service are asked for anew at each use, and where there is none the step is skipped.
 */
#include "appserver/host/zeplog.h"

#include "kx_settings.h"
#include "os/os_process.h"
#include "shr/services/shr_service.h"
#include "shr/text/shr_format_arguments.h"
#include "shr/text/shr_text.h"

#include <cstdio>
#include <cstdlib>

namespace {

constexpr size_t LONGEST_LINE = 511;
constexpr int EXIT_SHUT_DOWN = 0, EXIT_TO_RESTART = 2;

const bool logs_details = os_environment(settings::component_log).has_value();

std::u16string setting(const char* name) {
    return shr_from_utf8(os_environment(name).value_or(""));
}

void roll_back() {
    if (auto* transaction = shr_get_component_service<ShrTransactionService>())
        transaction->roll_back();
}

} // namespace

void zep_write_log(const std::u16string& line) {
    // The text is cut to 511 units, so that with its newline it has at most 512.
    if (auto* log = shr_get_component_service<ShrErrorLog>())
        log->write((line.substr(0, LONGEST_LINE) + u'\n').c_str());
}

void KXZepLog(const char16_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    zep_write_log(shr_format_arguments(format, arguments));
    va_end(arguments);
}

bool zep_logs_details() {
    return logs_details;
}

void zep_roll_back_after_error() {
    static const bool is_wanted = [value = setting(settings::component_rollback)] {
        return !shr_names_equal(value, u"false") && !shr_names_equal(value, u"no") &&
               !shr_names_equal(value, u"n");
    }();
    if (is_wanted)
        roll_back();
}

// The server's other threads are still at work, so no destructors run at the exit. One of them may be
// reading, and would keep a flush of all streams waiting.
void zepFatalError() {
    static const std::u16string policy = setting(settings::component_failure);
    roll_back();
    // Here the call returns, with the transaction already rolled back. Under another policy it
    // never comes back.
    if (shr_names_equal(policy, u"continue"))
        return zep_log(u"Fatal Error Occurs in KX Component, Transaction Rollbacked.");
    const bool restarts = shr_names_equal(policy, u"restart");
    zep_log(restarts ? u"Fatal Error Occurs in KX Component, Zephra Restarted."
                     : u"Fatal Error Occurs in KX Component, Zephra Terminated.");
    // _Exit flushes no streams, so what waits in stdout is written first.
    std::fflush(stdout);
    std::_Exit(restarts ? EXIT_TO_RESTART : EXIT_SHUT_DOWN);
}
