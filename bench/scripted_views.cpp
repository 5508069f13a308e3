// A script fills a list view or a tree with labels in no order, sorts it, and closes its window.
#include "scripted_window.h"

namespace {

constexpr char16_t WINDOW[] = uR"(
global type w_bench from window
end type
type lv from listview within w_bench
listviewview view = listviewreport!
end type
type tv from treeview within w_bench
end type
)";

// The three statements see the window as `w`, and the second a `label`.
void fill(benchmark::State& state, const char16_t* before, const char16_t* each, const char16_t* after) {
    time_script(state, WINDOW,
                std::u16string(u"w_bench w\nstring label\nlong item\nOpen(w)\n") + before +
                    u"\nfor item = 1 to count\nlabel = String(Mod(item * 7919, 100003))\n" + each +
                    u"\nnext\n" + after + u"\nreturn Close(w)");
}

#define FILL(name, ...)                                                                                      \
    BENCHMARK_CAPTURE(fill, name, __VA_ARGS__)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond)

FILL(list_view_sorted_last, u"", u"w.lv.AddItem(label, 0)", u"w.lv.Sort(ascending!)");
FILL(list_view_kept_sorted, u"w.lv.sorttype = ascending!", u"w.lv.AddItem(label, 0)", u"");
FILL(tree_sorted_last, u"", u"w.tv.InsertItemLast(0, label, 0)", u"w.tv.Sort(0, ascending!)");
FILL(tree_kept_sorted, u"w.tv.sorttype = ascending!", u"w.tv.InsertItemLast(0, label, 0)", u"");

} // namespace
