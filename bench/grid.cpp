// One step of scrolling in a Rowboard of ten columns, painting included, on the screen in memory. It must not
// grow with the number of rows.
#include "form.h"
#include "host/descriptors/fnclassdata.h"
#include "rowboard/fnrbcall.h"
#include "support/running_session.h"
#include "support/working_folder.h"

#include <benchmark/benchmark.h>

namespace {

// Measures scrolling line by line through a Rowboard, flat or grouped by id. FIELDS is the common
// description, to which scroll_step adds the lines of its variant before it creates the object,
// fills it, gives it a window and goes to the middle. Each timed step sends one scroll message and
// settles the queue.
constexpr char16_t FIELDS[] = uR"text(rowboard 1
field id long
field a long, starts "12345"
field b long, starts "7"
field x number, starts "0.25"
field y number, starts "1024.5"
field price decimal 2, shown "#,##0.00", starts "1999.5"
field day date, starts "2024-01-31"
field name string, starts "Customer 顧客"
field town string, starts "Somewhere"
field state string, choice "Open" "o", choice "Paid" "p", starts "p"
formula total decimal 2, is "sum(price)", in foot
)text";

void scroll_step(benchmark::State& state, const char16_t* more_lines) {
    constexpr int32_t ROWS_IN_GROUP = 10, STEPS_EACH_WAY = 100;
    const WorkingFolder folder;
    const RunningSession session;
    Form form;
    FN_RowboardEngineLoad();
    const RbHandle object =
        fn_rb(rbpos::create, (std::u16string(FIELDS) + more_lines).c_str(), nullptr, session.ctx);
    const auto rows = static_cast<int32_t>(state.range());
    for (int32_t row = 1; row <= rows; ++row) {
        // Rows 1 to 9 get id 0 and rows 10 to 19 get id 1, so the first group is one row short.
        const int32_t id = row / ROWS_IN_GROUP;
        fn_rb(rbpos::set_item, object, RbType::Long, fn_rb(rbpos::insert_row, object, 0), RbColumn{1}, &id);
    }
    const WsCreation creation = {.class_name = FN_ROWBOARD_CLASS,
                                 .style = WS_CHILD | WS_VISIBLE | WS_VSCROLL,
                                 .rect = {0, 0, 1000, 700},
                                 .parent = form.window()};
    const WsWindow grid = fn_rb(rbpos::make_window, &creation, object);
    // The middle leaves rows on both sides, and a scroll that ends elsewhere marks the run as
    // failed.
    if (fn_rb(rbpos::scroll, object, RbScroll::ToRow, rows / 2) != rows / 2)
        state.SkipWithError("the grid has failed");
    settle();
    for (int32_t step = 0; [[maybe_unused]] auto turn : state) {
        // Steps 0 to 99 go down and 100 to 199 go up, so the position stays near the middle
        // however many rounds are run.
        ws_send(grid, WM_VSCROLL, step++ / STEPS_EACH_WAY % 2 ? SB_LINEUP : SB_LINEDOWN);
        settle();
    }
}
// The fixed count keeps Google Benchmark from repeating the set-up of all the rows while it
// searches for a number of iterations.
BENCHMARK_CAPTURE(scroll_step, plain, u"")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Iterations(1000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scroll_step, grouped, u"group id")
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Iterations(1000)
    ->Unit(benchmark::kMillisecond);

} // namespace
