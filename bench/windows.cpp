// A script opens a window of many controls, lets it paint, and closes it.
#include "scripted_window.h"

namespace {

// A class's create script has room for some 800 controls, so most of a large window's lie in user objects.
constexpr int64_t PER_CLASS = 500;

std::u16string window_of(int64_t controls) {
    constexpr const char* CLASSES[] = {"statictext", "singlelineedit", "checkbox", "commandbutton"};
    std::string source =
        "global type w_bench from window\ninteger width = 4000\ninteger height = 2600\nend type\n";
    std::string container = "w_bench";
    for (int64_t i = 0; i < controls; ++i) {
        if (i && i % PER_CLASS == 0) {
            container = "uo_" + std::to_string(i);
            source +=
                "type " + container +
                " from userobject within w_bench\ninteger width = 4000\ninteger height = 30000\nend type\n";
        }
        source += "type c_" + std::to_string(i) + " from " + CLASSES[i % std::size(CLASSES)] + " within " +
                  container + "\ninteger x = " + std::to_string(i % 8 * 480) +
                  "\ninteger y = " + std::to_string(i / 8 * 96) +
                  "\ninteger width = 460\ninteger height = 88\ninteger taborder = " + std::to_string(i + 1) +
                  "\nstring text = \"Field " + std::to_string(i) + "\"\nend type\n";
    }
    return shr_from_utf8(source);
}

void open_and_close(benchmark::State& state) {
    time_script(state, window_of(state.range()),
                u"w_bench w\nOpen(w)\ndo while Yield()\nloop\nreturn Close(w)");
}
BENCHMARK(open_and_close)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);
BENCHMARK(open_and_close)->Arg(20)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(open_and_close)->Arg(20)->Iterations(1000)->Unit(benchmark::kMillisecond);

} // namespace
