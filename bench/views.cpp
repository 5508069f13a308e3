// The time to a process's first picture, and long list views and trees, on the screen in memory. Filling must
// grow with the number of items, and scrolling must not.
#include "form.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char16_t ITEM_TEXT[] = u"Customer 顧客 12345";

// The process that `process_start_to_first_picture` starts runs only this.
void first_picture(benchmark::State& state) {
    for (auto _ : state) {
        Form form;
        form.add(WS_BUTTON_CLASS, 0, {10, 10, 90, 36}, u"OK 確定");
        settle();
    }
}
// Only the first picture of a process has the cost that is wanted here. More rounds would mix it
// with later, cheaper ones.
BENCHMARK(first_picture)->Iterations(1)->Unit(benchmark::kMillisecond);

void process_start_to_first_picture(benchmark::State& state) {
    // The program starts itself again. The ^ is essential: without it the filter would also match
    // this benchmark, whose name contains "first_picture", and each process would start another.
    const char* arguments[] = {"/proc/self/exe", "--benchmark_filter=^first_picture", nullptr};
    posix_spawn_file_actions_t silent;
    posix_spawn_file_actions_init(&silent);
    posix_spawn_file_actions_addopen(&silent, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    // Has to follow the opening of /dev/null, because it sends the error output to wherever the
    // standard output goes by then.
    posix_spawn_file_actions_adddup2(&silent, STDOUT_FILENO, STDERR_FILENO);
    for (auto _ : state) {
        pid_t child = 0;
        int status = 0;
        // waitpid is reached only if the process was started. A status other than 0 covers both a
        // failed exit and a death by signal.
        if (posix_spawn(&child, arguments[0], &silent, nullptr, const_cast<char**>(arguments), environ) !=
                0 ||
            waitpid(child, &status, 0) != child || status != 0)
            state.SkipWithError("the process failed");
    }
    posix_spawn_file_actions_destroy(&silent);
}
// The work is done in the child while this process waits, so its own CPU time would say almost
// nothing.
BENCHMARK(process_start_to_first_picture)->UseRealTime()->Unit(benchmark::kMillisecond);

using Filler = WsWindow (*)(Form& form, int64_t items);

WsWindow list_view(Form& form, int64_t items) {
    const WsWindow list = form.add(WS_LIST_VIEW_CLASS, LVS_REPORT);
    const WsListColumn column = {.mask = LVCF_WIDTH, .width = 300};
    // An index beyond the end appends the item, so the same record serves for all of them.
    const WsListItem record = {.mask = LVIF_TEXT, .item = INT32_MAX, .text = WsTextBuffer::to_set(ITEM_TEXT)};
    // The report style shows items in columns, so there must be one before the items come.
    ws_send(list, LVM_INSERTCOLUMN, 0, ws_address(&column));
    for (int64_t item = 0; item < items; ++item)
        ws_send(list, LVM_INSERTITEM, 0, ws_address(&record));
    return list;
}

WsWindow tree_view(Form& form, int64_t items) {
    const WsWindow tree = form.add(WS_TREE_VIEW_CLASS, TVS_HASLINES | TVS_HASBUTTONS | TVS_LINESATROOT);
    // No parent is named, so all items are roots and the tree is flat.
    const WsTreeInsert record = {.item = {.mask = TVIF_TEXT, .text = WsTextBuffer::to_set(ITEM_TEXT)}};
    for (int64_t item = 0; item < items; ++item)
        ws_send(tree, TVM_INSERTITEM, 0, ws_address(&record));
    return tree;
}

void fill_and_destroy(benchmark::State& state, Filler fill) {
    Form form;
    for (auto _ : state) {
        const WsWindow control = fill(form, state.range());
        settle();
        // The control goes in the round that made it, so the next starts with an empty form. The
        // time covers filling, settling and destroying, but not the form.
        ws_destroy_window(control);
    }
}

// Each round goes from one end to the other, and so paints the whole control once.
void scroll(benchmark::State& state, Filler fill) {
    Form form;
    // The keys that the rounds press are meant for the control, so it gets the focus. Filling it
    // happens before the loop and isn't timed.
    ws_set_focus(fill(form, state.range()));
    settle();
    bool down = false;
    for (auto _ : state) {
        // The first round presses End, because a new list stands at its top and Home would move
        // nothing. The rounds then alternate.
        down = !down;
        form.press(down ? VK_END : VK_HOME);
    }
}

// The sizes lie a factor of 100 apart: filling may take about a hundred times as long, while
// scrolling should take the same.
void few_and_many(benchmark::internal::Benchmark* run) {
    run->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(fill_and_destroy, list_view, list_view)->Apply(few_and_many);
BENCHMARK_CAPTURE(fill_and_destroy, tree_view, tree_view)->Apply(few_and_many);
BENCHMARK_CAPTURE(scroll, list_view, list_view)->Apply(few_and_many);
BENCHMARK_CAPTURE(scroll, tree_view, tree_view)->Apply(few_and_many);

} // namespace
