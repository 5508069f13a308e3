// What becomes of a run-time error that no script catches, once the calls have returned to level 0.
//
// That depends on who has called the script. A session begins with the policy for its own events; who calls
// scripts for others sets theirs for the length of the call, with an ErrorPolicyScope. Nothing else is asked:
// runtime/engine/errors/rterror.cpp raises errors, and rtuncaught.cpp ends them, as `error_policy` of the
// context says.
//
//  caller                                    policy                    who hears of it      the run     box
//  ----------------------------------------  ------------------------  -------------------  ----------  ---
//  a window, menu or timer, a posted call,   RT_ERRORS_TO_APPLICATION  the SystemError      goes on     no
//  the application's own events,                                       event
//  an expression of a Rowboard
//    where there is no such event, and                                 `error_callback`     ends        yes
//    for an error in that event
//  a host program (RT_CALL::host_call)       RT_ERRORS_TO_HOST         `error_callback`;    loses its   yes
//                                                                      nobody without a     windows
//                                                                      run (design mode)
//  a client of an automation object          RT_ERRORS_TO_HOST         the client, by       goes on     no
//                                                                      `error_callback`
//  another session or process, a client of   RT_ERRORS_TO_CALLER       the caller, who      goes on     no
//  an application server, native code that                             takes the exception
//  holds a session or its objects, tests                               (rt_take_error)
//  nobody: a build links its groups          RT_ERRORS_TO_NOBODY       nobody               goes on     no
//
// The callback's answer can spare the run and the box (RT_ERROR_ACTION). A minimum runtime ends with the
// first error, whoever calls.
#pragma once

#include <cstdint>
#include <utility>

enum class RT_HEARER : uint8_t {
    Application,
    Host,
    Caller,
    Nobody,      // Errors aren't even raised.
    Trial,       // Neither are they here: the work is done again the ordinary way (engine/errors/rttrial.h).
    FailedTrial, // An error has occurred in the trial.
};

struct RT_ERROR_POLICY {
    RT_HEARER hearer = RT_HEARER::Application;
    bool ends_run = true;  // when it isn't the SystemError event that hears of the error
    bool shows_box = true; // likewise
    bool is_in_system_error = false;

    // This policy for a call that begins under the outer one. Who waits for errors gets those of all calls
    // inside his own.
    constexpr RT_ERROR_POLICY within(RT_ERROR_POLICY outer) const {
        if (outer.hearer >= RT_HEARER::Caller && outer.hearer > hearer)
            return outer;
        return {hearer, ends_run, shows_box && outer.shows_box,
                is_in_system_error || outer.is_in_system_error};
    }
    constexpr bool concerns_debugger() const { return hearer != RT_HEARER::Nobody && !is_in_system_error; }
};

constexpr RT_ERROR_POLICY RT_ERRORS_TO_APPLICATION = {};
constexpr RT_ERROR_POLICY RT_ERRORS_TO_HOST = {RT_HEARER::Host, false, true};
constexpr RT_ERROR_POLICY RT_ERRORS_TO_CALLER = {RT_HEARER::Caller, false, false};
constexpr RT_ERROR_POLICY RT_ERRORS_TO_NOBODY = {RT_HEARER::Nobody, false, false};

// The policy for the length of a call: `const ErrorPolicyScope errors(ctx->error_policy,
// RT_ERRORS_TO_CALLER);`
class ErrorPolicyScope {
public:
    ErrorPolicyScope(RT_ERROR_POLICY& current, RT_ERROR_POLICY policy)
        : current_(current), outer_(std::exchange(current, policy.within(current))) {}
    ~ErrorPolicyScope() { current_ = outer_; }
    ErrorPolicyScope(const ErrorPolicyScope&) = delete;
    ErrorPolicyScope& operator=(const ErrorPolicyScope&) = delete;

private:
    RT_ERROR_POLICY& current_;
    const RT_ERROR_POLICY outer_;
};
