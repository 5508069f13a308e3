// What a call with three arguments costs from a script to a server and from a client to a script, and what
// arrays cost on their way there and back.
#include "com/com_dispatch.h"
#include "compiled_class.h"
#include "core/context/obowned.h"
#include "ole/server/kxoleserver.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int CALLS = 1000; // in each run of the script
constexpr KX_GUID SERVER_CLASS = {0xBE7C0001, 0, 0, {}};

const ComMember MEMBERS[] = {
    {1,
     u"Add",
     DISPATCH_METHOD,
     VT_I4,
     {{u"a", VT_I4}, {u"b", VT_I4}, {u"c", VT_I4}},
     [](void*, ComVariant* in, ComVariant* result) {
         return com_variant_copy(result, com_variant(in[0].i4 + in[1].i4 + in[2].i4));
     }},
    {2,
     u"Echo",
     DISPATCH_METHOD,
     VT_VARIANT,
     {{u"value", VT_VARIANT}},
     [](void*, ComVariant* in, ComVariant* result) {
         return com_variant_copy(result, in[0]);
     }},
};

struct Server final : ComDispatchObject<Server> {
    Server() : ComDispatchObject(MEMBERS) {}
};

// The function `go` runs the statements, each time with the same `server` and `numbers`.
void run(benchmark::State& state, const std::string& statements, int64_t length, int64_t batch) {
    const CompiledClass compiled(
        "type variables\noleobject server\nlong numbers[]\nend variables\n"
        "event constructor;\nserver = create oleobject\nserver.ConnectToNewObject('" +
        shr_to_utf8(com_guid_text(SERVER_CLASS)) + "')\nnumbers[" + std::to_string(length) +
        "] = 1\nend event\n" + "public subroutine go ();\nlong i, n, back[]\n" + statements +
        "\nend subroutine\n");
    const uint32_t cookie = com_register_factory(SERVER_CLASS, ComFactory<Server>::make().get());
    const RootHolder script(ob_create_obinst(compiled.ctx, compiled.key));
    com_revoke_factory(cookie);
    while (state.KeepRunningBatch(batch)) {
        if (script->invokeDynamic(nullptr, 0, u"go", 0, nullptr, nullptr) < 0)
            return state.SkipWithError("the script has failed");
    }
}

void script_calls_server(benchmark::State& state) {
    run(state, "for i = 1 to " + std::to_string(CALLS) + "\nn = server.Add(i, i, i)\nnext", 1, CALLS);
}
BENCHMARK(script_calls_server);

void array_there_and_back(benchmark::State& state) {
    run(state, "back = server.Echo(numbers)", state.range(), 1);
    state.SetComplexityN(state.range());
}
BENCHMARK(array_there_and_back)
    ->RangeMultiplier(10)
    ->Range(10'000, 1'000'000)
    ->Complexity(benchmark::oN)
    ->Unit(benchmark::kMillisecond);

void client_calls_script(benchmark::State& state) {
    const CompiledClass compiled(
        "public function long add (long a, long b, long c);\nreturn a + b + c\nend function\n");
    Counted<IClassFactory> factory;
    Counted<IDispatch> session;
    ComValue object;
    DllGetClassObject(KXOLE_SESSION_CLASS, IClassFactory::IID, com_receive(factory));
    factory->CreateInstance(nullptr, IDispatch::IID, com_receive(session));
    const ComValue libraries(com_variant(ob_library_names(compiled.ctx).back())),
        name(com_variant(u"n_bench"));
    if (com_call(session.get(), u"LibraryList", DISPATCH_PROPERTYPUT, {libraries}) < 0 ||
        com_call(session.get(), u"CreateObject", DISPATCH_METHOD, {name}, &object) < 0 || !object.dispatch)
        return state.SkipWithError("the object wasn't made");

    const char16_t* function = u"add";
    int32_t id;
    object.dispatch->GetIDsOfNames(IID_NULL, &function, 1, 0, &id);
    ComVariant arguments[] = {com_variant(1), com_variant(2), com_variant(3)}, result;
    ComCall call = {arguments, nullptr, std::size(arguments)};
    while (state.KeepRunning()) {
        if (object.dispatch->Invoke(id, IID_NULL, 0, DISPATCH_METHOD, &call, &result, nullptr, nullptr) < 0)
            return state.SkipWithError("the call has failed");
    }
}
BENCHMARK(client_calls_script);

} // namespace
