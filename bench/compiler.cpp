// What it costs to compile 100,000 lines, in both passes and into a library.
#include "core/context/obcontext.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "shr/text/shr_text.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <unistd.h>

namespace {

constexpr int LINES = 100000;
constexpr int ROUTINE_LINES = 100;

constexpr char TEN_LINES[] = R"(for i = 1 to UpperBound(prices)
    if prices[i] > limit and Len(name) < 20 then
        total += prices[i] * (1 + rate) - Mod(i, 3)
    elseif IsNull(other) then
        name = Upper(name) + Left(name, i) + "x"
    else
        other.total = other.f0(limit + 1, name)
    end if
next
total = Max(total, 0.5)
)";

std::vector<OB_ENTRY_SOURCE> make_sources(int classes) {
    std::vector<OB_ENTRY_SOURCE> sources;
    for (int c = 0; c < classes; ++c) {
        const std::string name = "n_" + std::to_string(c);
        std::string text =
            "global type " + name + " from nonvisualobject\ndec total, rate, prices[]\nn_0 other\nend type\n";
        for (int f = 0; f < LINES / ROUTINE_LINES / classes; ++f) {
            text += "function dec f" + std::to_string(f) + " (long limit, string name);\nlong i\n";
            for (int line = 0; line < ROUTINE_LINES; line += 10)
                text += TEN_LINES;
            text += "return total\nend function\n";
        }
        sources.push_back({shr_from_utf8(name + ".udo"), shr_from_utf8(text)});
    }
    return sources;
}

void compile_classes(benchmark::State& state) {
    const std::vector<OB_ENTRY_SOURCE> sources = make_sources(static_cast<int>(state.range(0)));
    const std::filesystem::path file =
        std::filesystem::temp_directory_path() / ("compiler" + std::to_string(getpid()) + ".kxl");
    const std::u16string path = file.u16string();
    const char16_t* library = path.c_str();
    ShrHeap* heap = shr_heap_create(0x10000);
    COB_THIS* ctx = ob_mgr_init(nullptr, heap);
    ob_set_liblist(ctx, &library, 1, false);
    ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0);
    for (auto _ : state) {
        if (!ob_compile_sources(ctx, library, sources))
            state.SkipWithError(shr_to_utf8(ob_cm_error_report(ctx)).c_str());
    }
    state.SetItemsProcessed(state.iterations() * LINES);
    ob_mgr_terminate(ctx);
    shr_heap_destroy(heap);
    std::filesystem::remove(file);
}
BENCHMARK(compile_classes)->Arg(1)->Arg(100)->Unit(benchmark::kMillisecond);

} // namespace
