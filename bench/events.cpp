// A message to a control's script and back, beside one that finds no script.
#include "compiled_class.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"

#include <benchmark/benchmark.h>

namespace {

// Sends one message to a user object again and again and times the way there and back. The class
// is compiled first, then the context gets a message object, and after that the control is created
// in its parent window and registered. The last lines take these down again.
void send_to_user_object(benchmark::State& state, uint32_t number, intptr_t expected) {
    const CompiledClass bench("event custom;\nreturn wparam + lparam\nend event\n",
                              "userobject\nevent custom kxm_custom01");
    COB_THIS* ctx = bench.ctx;
    const RootHolder message(ob_create_obinst(ctx, ob_class_key(ctx->sys_group_id, classes::message)));
    ctx->taskinfo->message = message.get();
    const WsWindow parent = ws_create_window({.class_name = FN_USER_OBJECT_CLASS});
    const FN_CTLREF control = FN_FieldGetCtl(ctx, ob_create_obinst(ctx, bench.key));
    FN_CtlCreate(*control, parent);
    FN_ActObjRegister(control, parent);

    // One send before the timing proves the route: the script adds 1 and 2 to give 3, and the
    // number without a script gives 0.
    if (control->send(number, 1, 2) != expected)
        state.SkipWithError("the message went astray");
    for (auto _ : state)
        benchmark::DoNotOptimize(control->send(number, 1, 2));

    ws_destroy_window(parent);
    FN_CtlRelease(control);
    ctx->taskinfo->message = nullptr;
}
BENCHMARK_CAPTURE(send_to_user_object, with_script, WM_USER, 3);
BENCHMARK_CAPTURE(send_to_user_object, without_script, WM_USER + 1, 0);

} // namespace
