// A script fills a list view or a tree with labels in no order, sorts it, and closes its window.
#include "classes/instances/obrtclass.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obcollect.h"
#include "support/running_session.h"
#include "ws/ws_test_door.h"

#include <benchmark/benchmark.h>

namespace {

constexpr char16_t WINDOW[] = uR"(
global type w_views from window
end type
type lv from listview within w_views
listviewview view = listviewreport!
end type
type tv from treeview within w_views
end type
)";

// The three statements see the window as `w`, and the second a `label`.
void fill(benchmark::State& state, const char16_t* before, const char16_t* each, const char16_t* after) {
    const std::u16string function =
        std::u16string(
            u"global type f_fill from function_object\nend type\n"
            u"global function long f_fill (long count);\nw_views w\nstring label\nlong item\nOpen(w)\n") +
        before + u"\nfor item = 1 to count\nlabel = String(Mod(item * 7919, 100003))\n" + each + u"\nnext\n" +
        after + u"\nreturn Close(w)\nend function\n";
    const WsTestDoor door;
    RunningSession session;
    COB_THIS* ctx = session.ctx;
    const std::vector<OB_ENTRY_SOURCE> entries = {{u"w_views.win", WINDOW}, {u"f_fill.fun", function}};
    if (!ob_compile_sources(ctx, session.library(), entries))
        return state.SkipWithError(shr_to_utf8(ob_cm_error_report(ctx)).c_str());
    session.start_application();
    const uint32_t group = ob_group_reference(ctx, nullptr, u"f_fill", classes::function_object);
    const OB_CLASS_KEY key = ob_class_reference(ctx, group, u"f_fill");
    const KeptGroup kept(ctx, ob_group_data(ctx, group));
    OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key));
    for (auto _ : state) {
        OBDATA count = ob_node(static_cast<uint32_t>(state.range()), OB_NEW_LONG, OB_LONG);
        OBDATA result;
        if (type->invokeDynamic(ctx, nullptr, 0, u"f_fill", 1, &count, &result) < 0)
            return state.SkipWithError(shr_to_utf8(rt_pending_error_text(ctx)).c_str());
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}

#define FILL(name, ...)                                                                                      \
    BENCHMARK_CAPTURE(fill, name, __VA_ARGS__)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond)

FILL(list_view_sorted_last, u"", u"w.lv.AddItem(label, 0)", u"w.lv.Sort(ascending!)");
FILL(list_view_kept_sorted, u"w.lv.sorttype = ascending!", u"w.lv.AddItem(label, 0)", u"");
FILL(tree_sorted_last, u"", u"w.tv.InsertItemLast(0, label, 0)", u"w.tv.Sort(0, ascending!)");
FILL(tree_kept_sorted, u"w.tv.sorttype = ascending!", u"w.tv.InsertItemLast(0, label, 0)", u"");

} // namespace
