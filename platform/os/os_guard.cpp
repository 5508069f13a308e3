#include "os/os_guard.h"

#include <csetjmp>
#include <csignal>
#include <cstddef>
#include <cxxabi.h>
#include <exception>
#include <memory>

namespace {

struct Guard;
thread_local Guard* innermost = nullptr;

struct Guard {
    Guard() { innermost = this; }
    ~Guard() { innermost = outer; }

    Guard* const outer = innermost;
    sigjmp_buf way_out;
    volatile int signal = 0;
    const void* volatile address = nullptr;
};

constexpr int FAULTS[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP}; // the last for traps on ARM
struct sigaction earlier_actions[NSIG];

void pass_on(int signal, siginfo_t* info, void* context) {
    const struct sigaction& earlier = earlier_actions[signal];
    if (earlier.sa_handler == SIG_DFL || earlier.sa_handler == SIG_IGN) {
        sigaction(signal, &earlier, nullptr);
        if (info->si_code <= 0 || signal == SIGTRAP) // Other real faults come again by themselves.
            raise(signal);
    } else if (earlier.sa_flags & SA_SIGINFO) {
        earlier.sa_sigaction(signal, info, context);
    } else {
        earlier.sa_handler(signal);
    }
}

void on_fault(int signal, siginfo_t* info, void* context) {
    Guard* guard = innermost;
    if (!guard || info->si_code <= 0) // sent by somebody
        return pass_on(signal, info, context);
    guard->signal = signal;
    guard->address = info->si_addr;
    siglongjmp(guard->way_out, 1);
}

// From the first guard until the engine is unloaded. The handler blocks no signal, so that a guard needn't
// ask the system for the mask in order to restore it.
struct Handlers {
    Handlers() {
        struct sigaction action = {};
        action.sa_sigaction = on_fault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        for (const int signal : FAULTS)
            sigaction(signal, &action, &earlier_actions[signal]);
    }
    ~Handlers() {
        for (const int signal : FAULTS)
            sigaction(signal, &earlier_actions[signal], nullptr);
    }
};

// Where the handler runs when the thread's own stack is used up. A thread that has such a place keeps it.
class SignalStack {
public:
    SignalStack() {
        constexpr size_t SIZE = 64 * 1024;
        stack_t stack;
        if (sigaltstack(nullptr, &stack) != 0 || !(stack.ss_flags & SS_DISABLE))
            return;
        room_ = std::make_unique_for_overwrite<std::byte[]>(SIZE);
        stack = {room_.get(), 0, SIZE};
        sigaltstack(&stack, nullptr);
    }
    ~SignalStack() {
        const stack_t none = {nullptr, SS_DISABLE, 0};
        if (room_)
            sigaltstack(&none, nullptr);
    }

private:
    std::unique_ptr<std::byte[]> room_;
};

} // namespace

std::optional<OsFault> os_run_guarded(void (*body)(void* data), void* data) {
    static const Handlers handlers;
    thread_local const SignalStack signal_stack;
    Guard guard;
    if (sigsetjmp(guard.way_out, 0))
        return OsFault{guard.signal, guard.address};
    try {
        body(data);
    } catch (abi::__forced_unwind&) { // the thread is ending
        throw;
    } catch (const std::exception& exception) {
        return OsFault{0, nullptr, exception.what()};
    } catch (...) {
        return OsFault{0, nullptr};
    }
    return std::nullopt;
}
