// The standard controls, on the screen in memory. A key must cost as much in a long text as in a page, and
// painting a long list as much as a short one.
#include "form.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"

#include <benchmark/benchmark.h>

namespace {

// Times the controls from the message to the finished painting. Each benchmark sends messages or
// presses keys to controls in a Form and then empties the message queue through settle, so that
// work left in the queue is counted too. Text, focus and list items that serve only as a starting
// point are set up before the timed loop. The first benchmark instead makes and destroys a whole
// Form in each round.
void form_of_200_controls(benchmark::State& state) {
    constexpr std::pair<const char16_t*, uint32_t> KINDS[] = {{WS_STATIC_CLASS, 0},
                                                              {WS_EDIT_CLASS, WS_BORDER},
                                                              {WS_BUTTON_CLASS, BS_PUSHBUTTON},
                                                              {WS_BUTTON_CLASS, BS_AUTOCHECKBOX},
                                                              {WS_COMBO_BOX_CLASS, CBS_DROPDOWN}};
    for (auto _ : state) {
        Form form;
        for (int32_t index = 0; index < 200; index++) {
            const auto [name, style] = KINDS[index % std::size(KINDS)];
            // Index 37 gives kind 2, a push button, at x 700 and y 90.
            form.add(name, style, WsRect::at({index % 10 * 100, index / 10 * 30}, {96, 24}), u"Name 名前");
        }
        settle();
    }
}
BENCHMARK(form_of_200_controls)->Unit(benchmark::kMillisecond);

std::u16string text_of_length(size_t length) {
    std::u16string text;
    // Adds whole lines of 54 UTF-16 units, so the text may pass the length asked for: 2048 gives
    // 38 lines, or 2052 units.
    while (text.size() < length)
        text += u"The quick brown fox jumps over the lazy dog. いろはにほへと\r\n";
    return text;
}

void edit_set_text(benchmark::State& state) {
    Form form;
    const WsWindow edit = form.add(WS_EDIT_CLASS, ES_MULTILINE | WS_VSCROLL);
    const std::u16string text = text_of_length(state.range());
    for (auto _ : state) {
        ws_set_window_text(edit, text);
        settle();
    }
}
BENCHMARK(edit_set_text)->Arg(1 << 20)->Unit(benchmark::kMillisecond);

// Each round is two keys, from the input to the pixels.
void edit_two_keys(benchmark::State& state) {
    Form form;
    const WsWindow edit = form.add(WS_EDIT_CLASS, ES_MULTILINE | WS_VSCROLL);
    ws_set_window_text(edit, text_of_length(state.range()));
    // Equal ends make a caret without a selection, so the first key inserts in the middle and
    // replaces nothing.
    ws_send(edit, EM_SETSEL, state.range() / 2, state.range() / 2);
    ws_set_focus(edit);
    for (auto _ : state) {
        form.press('A');
        // Takes out the letter just typed, so that each round starts from the same text.
        form.press(VK_BACK);
    }
}
BENCHMARK(edit_two_keys)->Arg(1 << 11)->Arg(1 << 20)->Unit(benchmark::kMillisecond);

void fill(WsWindow list, int64_t count) {
    for (int64_t index = 0; index < count; index++) {
        // 7919 is prime and shares no factor with the counts used here, so each number below count
        // comes once, out of order: for 1000 they start 0, 919, 838.
        const std::string number = std::to_string(index * 7919 % count);
        ws_send(list, LB_ADDSTRING, 0, ws_address(std::u16string(number.begin(), number.end()).c_str()));
    }
    settle();
}

void list_box_fill(benchmark::State& state) {
    Form form;
    const WsWindow list = form.add(WS_LIST_BOX_CLASS, WS_VSCROLL | (state.range(1) ? LBS_SORT : 0));
    for (auto _ : state) {
        // Without this the list would grow from round to round.
        ws_send(list, LB_RESETCONTENT);
        fill(list, state.range(0));
    }
}
BENCHMARK(list_box_fill)
    ->ArgsProduct({{1000, 100000}, {false, true}})
    ->ArgNames({"items", "sorted"})
    ->Unit(benchmark::kMillisecond);

void list_box_two_pages(benchmark::State& state) {
    Form form;
    const WsWindow list = form.add(WS_LIST_BOX_CLASS, WS_VSCROLL);
    fill(list, state.range());
    ws_set_focus(list);
    for (auto _ : state) {
        form.press(VK_END);
        form.press(VK_HOME);
    }
}
BENCHMARK(list_box_two_pages)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

} // namespace
