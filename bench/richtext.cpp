// The rich text control, on the screen in memory. A key must cost as much in 200 pages as in one.
#include "controls/richtext/fnrichtext.h"
#include "form.h"
#include "host/descriptors/fnclassdata.h"

#include <benchmark/benchmark.h>

namespace {

// An estimate that sets the amount of text. The pages that really result are counted after the run
// and reported.
constexpr int64_t PARAGRAPHS_PER_PAGE = 20;

WsWindow add_rich_text(Form& form, int64_t pages) {
    // The control must be loaded before a window of its class can be created.
    FN_RtcLoad();
    FN_RICH_TEXT_DATA data = {};
    data.back_color = ws_rgb(255, 255, 255);
    data.word_wrap = data.vertical_bar = true;
    data.undo_depth = 32;
    const WsWindow edit = ws_create_window(
        {FN_RICH_TEXT_CLASS, u"", &data, WS_CHILD | WS_VISIBLE, 0, {0, 0, 600, 400}, form.window()});
    std::u16string rtf = u"{\\rtf1";
    for (int64_t index = 0; index < pages * PARAGRAPHS_PER_PAGE; index++) {
        rtf += u" The quick {\\b brown fox} jumps over the lazy dog, and then it does so once more, until "
               u"the line is "
               u"full. {\\i いろはにほへと ちりぬるを わかよたれそ つねならむ} That is all that there is to "
               u"tell of "
               u"the fox and the dog, and of the rest.\\par";
    }
    // The closing brace completes the RTF group only here, after the last paragraph.
    FN_RichTextEntries()->PasteRTF(edit, (rtf + u"}").c_str(), RtcBand::Detail, true);
    return edit;
}

void rich_text_two_keys(benchmark::State& state) {
    Form form;
    const WsWindow edit = add_rich_text(form, state.range());
    // The caret goes to the middle line, so that the long text has many pages both before and
    // after the place where the keys change it.
    ws_send(edit, RTC_MOVE_CARET, 1, ws_send(edit, RTC_LINE_COUNT, 0, 0) / 2);
    ws_set_focus(edit);
    for (auto _ : state) {
        // The second key erases what the first one typed, so every pass finds a text of the same
        // length.
        form.press('A');
        form.press(VK_BACK);
    }
    state.counters["pages"] = FN_RichTextEntries()->PageCount(edit);
}
BENCHMARK(rich_text_two_keys)->Arg(1)->Arg(200)->Unit(benchmark::kMillisecond);

// Each pass needs an empty control, so the time includes the form, the window and the making of
// the RTF. settle() runs while the form still exists.
void rich_text_paste(benchmark::State& state) {
    for (auto _ : state) {
        Form form;
        add_rich_text(form, state.range());
        settle();
    }
}
BENCHMARK(rich_text_paste)->Arg(1)->Arg(200)->Unit(benchmark::kMillisecond);

} // namespace
