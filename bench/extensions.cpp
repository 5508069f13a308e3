// What a script's call into a module costs, and a module's call of a script, beside calls of a built-in
// function that only computes and of a built-in method, which like a module's belongs to an object.
#include "classes/instances/obobjloc.h"
#include "compiled_class.h"
#include "core/context/obowned.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int CALLS = 1000; // in each run of the script

void run(benchmark::State& state, const std::string& statements) {
    const CompiledClass compiled("public function long same (long n);\nreturn n\nend function\n");
    const std::u16string library = ob_library_names(compiled.ctx).back();
    const OB_ENTRY_SOURCE sources[] = {
        {u"n_echo.udo", u"global type n_echo from nonvisualobject native \"bench_echo.dll\"\nend type\n"
                        u"forward prototypes\npublic function long echo(long n)\n"
                        u"public subroutine call_back(n_bench target, long times)\nend prototypes\n"},
        {u"n_loop.udo", shr_from_utf8("global type n_loop from n_bench\nend type\npublic subroutine go ();\n"
                                      "long i, n, calls = " +
                                      std::to_string(CALLS) + "\nn_echo e\ne = create n_echo\n" + statements +
                                      "\nend subroutine\n")}};
    if (!ob_compile_sources(compiled.ctx, library.c_str(), sources))
        return state.SkipWithError(shr_to_utf8(ob_cm_error_report(compiled.ctx)).c_str());
    const RootHolder loop(ob_create_obinst(compiled.ctx, ob_class_by_name(compiled.ctx, u"n_loop")));
    while (state.KeepRunningBatch(CALLS)) {
        if (loop->invokeDynamic(nullptr, 0, u"go", 0, nullptr, nullptr) < 0)
            return state.SkipWithError("the script has failed");
    }
}

BENCHMARK_CAPTURE(run, built_in, "for i = 1 to calls\nn = Sign(i)\nnext");
BENCHMARK_CAPTURE(run, built_in_method, "object kind\nfor i = 1 to calls\nkind = e.TypeOf()\nnext");
BENCHMARK_CAPTURE(run, into_module, "for i = 1 to calls\nn = e.echo(i)\nnext");
BENCHMARK_CAPTURE(run, call_back, "e.call_back(this, calls)");

} // namespace
