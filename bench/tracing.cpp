// What a record of the recording costs, and what it costs to build the two models of a recording.
#include "activity/analysis/obactivitytree.h"
#include "activity/analysis/obprofile.h"
#include "activity/file/obrecorder.h"
#include "compiled_class.h"

#include <benchmark/benchmark.h>

namespace {

class Recorder : public CompiledClass {
public:
    // The process's number keeps two benchmarks that run at once from writing to the same file.
    const std::u16string name =
        (std::filesystem::temp_directory_path() / ("kxtrace" + std::to_string(getpid()))).u16string();

    explicit Recorder(enums::timerkind timer) : CompiledClass("") {
        ob_open_trace(ctx, name.c_str(), static_cast<uint32_t>(timer));
        ob_begin_trace(ctx, u"");
    }
    // Runs before the base class's destructor. record() doesn't close its trace, but on Linux an
    // open file can be removed, too.
    ~Recorder() { std::filesystem::remove(name); }
};

void record(benchmark::State& state, enums::timerkind timer) {
    const Recorder recorder(timer);
    // One call writes one record, so the time of a round is the cost of a record.
    for (auto _ : state)
        ob_activity_call(recorder.ctx, OB_ACTIVITY_ENTRY, recorder.key, 1, 1);
}
// The fixed counts also limit the file, which grows by a record in each round.
BENCHMARK_CAPTURE(record, no_timer, enums::timerkind::timernone)->Iterations(2'000'000);
BENCHMARK_CAPTURE(record, clock, enums::timerkind::clock)->Iterations(2'000'000);
BENCHMARK_CAPTURE(record, thread, enums::timerkind::thread)->Iterations(200'000);

// Each round has five records: a hundred routines call each other from ten lines.
template <class Model>
void build(benchmark::State& state) {
    const Recorder recorder(enums::timerkind::clock);
    COB_THIS* ctx = recorder.ctx;
    // The argument counts records, so 100,000 gives 20,000 rounds of five.
    for (uint32_t round = 0; round < state.range() / 5; ++round) {
        ob_activity_call(ctx, OB_ACTIVITY_ENTRY, recorder.key, round % 100, 1);
        ob_activity_line(ctx, round / 100 % 10);
        ob_activity_call(ctx, OB_ACTIVITY_ENTRY, recorder.key, round % 7, 1);
        ob_activity_call(ctx, OB_ACTIVITY_EXIT, recorder.key, round % 7, 1);
        ob_activity_call(ctx, OB_ACTIVITY_EXIT, recorder.key, round % 100, 1);
    }
    // The recording has to be complete before the models read it from the file by its name.
    ob_close_trace(ctx);
    for (auto _ : state) {
        // A new model for each round, so that none finds the results of the last. Its destruction
        // is timed as well.
        const auto model = std::make_shared<Model>();
        ProgressTracker nobody;
        model->setFileName(recorder.name);
        if (model->buildModel(ctx, nobody) != ActivityResult::success)
            state.SkipWithError("the model wasn't built");
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(build<ActivityTree>)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(build<Profiling>)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

} // namespace
