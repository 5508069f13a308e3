// The engine through its entries, for what takes too many steps for a script.
#include "controls/richtext/fnrichtext.h"
#include "host/descriptors/fnclassdata.h"
#include "support/window_test.h"
#include "support/working_folder.h"

#include <fstream>
#include <random>

namespace {

class RichText : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        FN_RtcLoad();
        rtc = FN_RichTextEntries();
        FN_RICH_TEXT_DATA data = {};
        data.word_wrap = true;
        data.undo_depth = 1000;
        edit = ws_create_window({.class_name = FN_RICH_TEXT_CLASS,
                                 .parameter = &data,
                                 .style = WS_POPUP | WS_VISIBLE,
                                 .rect = {0, 0, 120, 100}});
        ASSERT_TRUE(FN_RichTextGetEngine(edit));
    }
    void TearDown() override {
        ws_destroy_window(edit);
        FN_RtcUnload();
        WindowTest::TearDown();
    }

    std::u16string text() {
        rtc->SelectTextAll(edit);
        std::u16string all(rtc->SelectedLength(edit) + 1, 0);
        all.resize(rtc->SelectedText(edit, all.data(), all.size()));
        return all;
    }

    std::shared_ptr<const RtcEntries> rtc;
    WsWindow edit = 0;
};

constexpr std::u16string_view SAMPLE =
    uR"({\rtf1\ansicpg932{\fonttbl{\f0\fcharset128 Gothic;}}{\colortbl;\red9;}\paperw9000{\header\qc h\par})"
    uR"(\fi-99\li400\sl480\f0\cf1\fs30 a\tab\'93\'fa\u-10174?\u-8265?{\field{\*\fldinst MERGEFIELD "n"}{\fldrslt d}})"
    uR"({\pict\picwgoal20\picscalex50\bin2 ab}\par\qj\sub z z})";

TEST_F(RichText, HasEveryEntry) {
#define EXPECT_ENTRY(name, ...) EXPECT_TRUE(rtc->name) << #name;
    RTC_ENTRIES(EXPECT_ENTRY)
}

TEST_F(RichText, RefusesEveryTruncationOfRtf) {
    for (size_t length = 0; length < SAMPLE.size(); length++)
        EXPECT_EQ(
            rtc->PasteRTF(edit, std::u16string(SAMPLE.substr(0, length)).c_str(), RtcBand::Detail, true),
            RTC_FAILED)
            << length;
    EXPECT_EQ(rtc->PasteRTF(edit, SAMPLE.data(), RtcBand::Detail, true), RTC_DONE);
    EXPECT_EQ(text(), u"a\t日𠮷\uFFFC\r\nz z");
}

TEST_F(RichText, OutlivesWildNumbersAndSignsInRtf) {
    for (size_t at = 0; at < SAMPLE.size(); at++) {
        for (const char16_t* damage : {u"2147483647 ", u"-2147483648 ", u"}{", u"\\"}) {
            rtc->ClearAll(edit);
            rtc->PasteRTF(edit, std::u16string(SAMPLE).replace(at, 1, damage).c_str(), RtcBand::Detail, true);
            EXPECT_GE(rtc->PageCount(edit), 1);
        }
    }
}

TEST_F(RichText, EditsAsAPlainTextDoesAndUndoesItAll) {
    constexpr const char16_t* PIECES[] = {u"", u"a", u"some longer words that wrap", u"\r\n",
                                          u"x\r\n\r\n日本語\t"};
    std::mt19937 random(1);
    std::u16string expected;
    const auto place = [&] {
        const size_t at = random() % (expected.size() + 1);
        return static_cast<int32_t>(at - (expected[at] == u'\n'));
    };
    for (int step = 0; step < 400; step++) {
        const int32_t first = place();
        const int32_t second = step % 5 == 0 ? place() : first;
        int32_t start = std::min(first, second) + 1, length = std::abs(first - second);
        rtc->Attr_SelectStart(edit, &start, RtcAccess::Write);
        rtc->Attr_SelectLength(edit, &length, RtcAccess::Write);
        rtc->SetTextColor(edit, step % 3);
        const char16_t* piece = PIECES[random() % std::size(PIECES)];
        rtc->ReplaceText(edit, piece);
        expected.replace(start - 1, length, piece);
        ASSERT_EQ(text(), expected) << step;
    }
    while (rtc->UNDOUndo(edit, 0) == RTC_DONE) {
    }
    EXPECT_EQ(text(), u"");
    EXPECT_EQ(rtc->LineCount(edit), 1);
}

TEST_F(RichText, MakesALargePictureFitThePage) {
    const WorkingFolder folder;
    std::ofstream("wide.png") << ws_encode_png(WsSurface({2000, 100}));
    EXPECT_EQ(rtc->InsertPicture(edit, u"wide.png", 0), RTC_DONE);
    rtc->SelectTextAll(edit);
    std::u16string rtf(rtc->CopyRTFLength(edit, true) + 1, 0);
    rtc->CopyRTF(edit, true, rtf.data(), rtf.size());
    EXPECT_NE(rtf.find(u"\\picwgoal11906\\pichgoal596"), rtf.npos); // A4 without margins
}

TEST_F(RichText, AnswersTheMessagesOfTestTools) {
    rtc->PasteRTF(edit, uR"({\rtf1 one\par\b\fs30 three})", RtcBand::Detail, true);
    EXPECT_EQ(ws_send(edit, RTC_LINE_COUNT, 0, 0), 2);
    EXPECT_EQ(ws_send(edit, RTC_LINE_LENGTH, 0, 2), 5);
    EXPECT_EQ(ws_send(edit, RTC_MOVE_CARET, 1, 3), RTC_FAILED);
    ws_send(edit, RTC_MOVE_CARET, 2, 2);
    ws_send(edit, RTC_EXTEND_SELECTION, 3, 0);

    std::array<int32_t, 4> cells = {};
    const RtcSelectionCells selection = {&cells[0], &cells[1], &cells[2], &cells[3], 4};
    ws_send(edit, RTC_GET_SELECTION, 0, ws_address(&selection));
    EXPECT_EQ(cells, (std::array{2, 2, 2, 4}));
    char16_t line[4];
    ws_send(edit, RTC_COPY_LINE, std::size(line), ws_address(line));
    EXPECT_EQ(std::u16string(line), u"thr");
    RtcCharacterFormat format;
    ws_send(edit, RTC_GET_CHARACTER_FORMAT, 0, ws_address(&format));
    EXPECT_EQ(std::pair(format.half_points, format.effects), std::pair(30, 1u));
}

} // namespace
