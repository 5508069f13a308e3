/*
 * Builds the table of the client library's functions by looking up each name in the module. A name
 * that isn't found gets a function that only refuses, so callers need no null checks.
 */
#include "appserver/zepclient.h"

#include "kx_errors.h"
#include "os/os_module.h"
#include "shr/services/shr_process.h"

#include <type_traits>

namespace {

template <class Result, class... Parameters>
Result unbound(Parameters... arguments) {
    // Only a parameter of the exact type int32_t* takes the code. The count for new_ZepORB is a
    // const int32_t* and stays as it is.
    [[maybe_unused]] const auto refuse = [](auto argument) {
        if constexpr (std::is_same_v<decltype(argument), int32_t*>)
            *argument = ZEP_INITIALIZE;
    };
    (refuse(arguments), ...);
    return Result();
}

template <class Result, class... Parameters>
void bind_entry(Result (*&entry)(Parameters...), OsModule* module, const char* name) {
    void* found = module ? os_module_symbol(module, name) : nullptr;
    entry = found ? reinterpret_cast<Result (*)(Parameters...)>(found) : unbound<Result, Parameters...>;
}

} // namespace

ZepClientLibrary::ZepClientLibrary(OsModule* from) : module(from) {
#define X(Result, name, parameters) bind_entry(name, module, #name);
    ZEP_ENTRIES(X)
#undef X
}

bool ZepClientLibrary::guarded_call(const char* place, const std::function<void()>& work) try {
    work();
    return true;
} catch (...) {
    shr_report_exception(place);
    return false;
}

const ZepClientLibrary& zep_library() {
    // It is initialized once, even with several threads, so a failed load isn't tried again.
    static const ZepClientLibrary table(os_module_load_placed(u"libzcc.dll"));
    return table;
}

int32_t obZepGetClientLibrary(const ZepClientLibrary** out) {
    *out = &zep_library();
    return (*out)->module ? 0 : KX_FAIL;
}
