// The engine through its entries, for what takes too many steps for a script.
#include "controls/richtext/fnrichtext.h"
#include "host/descriptors/fnclassdata.h"
#include "richtext/doc_file_builder.h"
#include "support/jpeg_file.h"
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
        all.resize(rtc->SelectedText(edit, all.data()));
        return all;
    }

    std::u16string rtf() {
        rtc->SelectTextAll(edit);
        std::u16string all(rtc->CopyRTFLength(edit, true) + 1, 0);
        rtc->CopyRTF(edit, all.data(), true);
        return all;
    }

    // Nothing is expected of the results: the sanitizers look on.
    void read_damaged(const std::string& whole) {
        std::mt19937 random(1);
        for (int round = 0; round < 200; round++) {
            std::string damaged = whole;
            for (int count = 0; count < 3; count++)
                damaged[random() % damaged.size()] = static_cast<char>(random());
            std::ofstream("a.doc") << damaged;
            rtc->InsertDocument(edit, u"a.doc", true, RtcFormat::Doc);
            std::ofstream("a.doc") << whole.substr(0, random() % whole.size());
            rtc->InsertDocument(edit, u"a.doc", true, RtcFormat::Doc);
        }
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
    EXPECT_EQ(text(), u"a\t日𠮷d\r\nz z");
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
    EXPECT_NE(rtf().find(u"\\picwgoal11906\\pichgoal596"), std::u16string::npos); // A4 without margins
}

TEST_F(RichText, ShowsPhotographsAsAllReadersOfTheDocumentDo) {
    const WorkingFolder folder;
    std::ofstream("photo.jpg") << jpeg_file(2, CAMERA_STOOD);
    EXPECT_EQ(rtc->InsertPicture(edit, u"photo.jpg", 0), RTC_DONE);
    EXPECT_NE(rtf().find(u"\\picw2\\pich1\\"), std::u16string::npos);
    EXPECT_EQ(rtf().find(u"457869660000"), std::u16string::npos); // the mark of the camera's notes
}

TEST_F(RichText, HoldsAnyNumberOfLargePhotographs) {
    const WorkingFolder folder;
    std::ofstream("photo.jpg") << large_jpeg_file(8000, 6000);
    for (int count = 0; count < 4; count++)
        EXPECT_EQ(rtc->InsertPicture(edit, u"photo.jpg", 0), RTC_DONE);
    for (const RtcFormat format : {RtcFormat::Rtf, RtcFormat::Html}) {
        EXPECT_EQ(rtc->SaveDocument(edit, u"a", format), RTC_DONE);
        rtc->ClearAll(edit);
        EXPECT_EQ(rtc->InsertDocument(edit, u"a", true, format), RTC_DONE);
        EXPECT_EQ(text(), u"\uFFFC\uFFFC\uFFFC\uFFFC");
    }
    rtc->Cut(edit);
    rtc->Paste(edit);
    EXPECT_EQ(text(), u"\uFFFC\uFFFC\uFFFC\uFFFC");
}

TEST_F(RichText, ShowsASqueezedPictureAsFineAsItIsInTheOtherDirection) {
    const WorkingFolder folder;
    WsSurface lines({80, 60});
    for (int32_t y = 0; y < 60; y += 2)
        lines.fill({0, y, 80, y + 1}, ws_pixel(ws_rgb(255, 255, 255)));
    std::ofstream("lines.png") << ws_encode_png(lines);
    std::ofstream("a.html") << R"(<img src="lines.png" style="width:40px;height:60px">)";
    EXPECT_EQ(rtc->InsertDocument(edit, u"a.html", true, RtcFormat::Html), RTC_DONE);
    const WsSurface seen = shown(edit);
    EXPECT_NE(seen.color_at({20, 30}), seen.color_at({20, 31}));
}

// A painting of the screen makes only so many pixels, and leaves frames for the next one.
TEST_F(RichText, PaintsLargePhotographsStepByStep) {
    const auto write = [&](uint16_t height) { // four photographs, 20 pixels wide
        std::u16string text = u"{\\rtf1";
        for (int count = 0; count < 4; count++) {
            text += u"{\\pict\\jpegblip\\picwgoal300\\pichgoal300 ";
            for (const uint8_t byte : large_jpeg_file(8000, height))
                text.append({u"0123456789abcdef"[byte >> 4], u"0123456789abcdef"[byte & 15]});
            text += u'}';
        }
        rtc->ClearAll(edit);
        rtc->PasteRTF(edit, (text + u'}').c_str(), RtcBand::Detail, true);
    };
    const auto shown_in = [](const WsSurface& surface) {
        return std::ranges::count_if(std::array{15, 35, 55, 75}, [&](int32_t x) {
            return surface.color_at({x, 15}) == ws_rgb(128, 128, 128);
        });
    };
    write(6000);
    EXPECT_EQ(shown_in(shown(edit)), 2);
    wait(10);
    EXPECT_EQ(shown_in(shown(edit)), 4);
    write(6001);
    EXPECT_EQ(shown_in(printed(edit)), 4);
}

// At 96 pixels to the inch, half an inch lies above `a`, nothing between `a` and `b`, and an inch before `c`.
TEST_F(RichText, KeepsTheSpaceRoundParagraphs) {
    const WorkingFolder folder;
    ws_move_window(edit, {0, 0, 300, 300});
    rtc->PasteRTF(edit, uR"({\rtf1\sb720\sa720 a\line b\par c\par\pard d})", RtcBand::Detail, true);
    std::vector<int32_t> lines;
    for (int32_t y = 24; y < 300; y += 48) {
        click(edit, {5, y});
        lines.push_back(rtc->SelectedLine(edit));
    }
    EXPECT_EQ(lines, (std::vector{1, 2, 2, 3, 3, 4}));

    const std::u16string before = rtf();
    for (const RtcFormat format : {RtcFormat::Rtf, RtcFormat::Html}) {
        rtc->SaveDocument(edit, u"a", format);
        rtc->ClearAll(edit);
        rtc->InsertDocument(edit, u"a", true, format);
        EXPECT_EQ(rtf(), before);
    }
}

TEST_F(RichText, LeavesTheSpaceAboveAPagesFirstLineOut) {
    const auto pages = [&](const char16_t* text) {
        rtc->ClearAll(edit);
        rtc->PasteRTF(edit, text, RtcBand::Detail, true);
        return rtc->PageCount(edit);
    };
    EXPECT_EQ(pages(uR"({\rtf1 a\par b\par c})"), 1);
    EXPECT_EQ(pages(uR"({\rtf1\sb9000 a\par b\par c})"), 2);
    EXPECT_EQ(pages(uR"({\rtf1\sb30000 a\par b})"), 2);
}

// A heading by its style, direct formatting in both kinds of characters, a field, a table row and a header.
std::string doc_file() {
    const auto sized = [](std::string_view bytes) {
        return ws_little_endian(bytes.size(), 2).append(bytes);
    };
    const auto style = [&](uint16_t kind_and_base, std::string_view lists) {
        return sized(ws_little_endian(kind_and_base << 16, 10) + ws_little_endian(1, 2) + "N" +
                     std::string(3, 0) + std::string(lists));
    };
    const auto font = [](std::u16string_view name) {
        std::string bytes(39, 0);
        for (const char16_t unit : name)
            bytes += ws_little_endian(unit, 2);
        return std::string(1, bytes.size() + 2) + bytes + std::string(2, 0);
    };
    using namespace std::string_literals;
    DocFileBuilder file;
    file.add(u"Title\r");
    file.end_paragraph(1);
    file.add(u"caf\xE9 ");
    file.add(u"日本 ", "\x35\x08\x01\x42\x2A\x06"s, true); // bold and red
    file.add_picture(ws_encode_png(WsSurface({4, 1})), 1440, 720);
    file.add(u"\x01", "\x03\x6A\0\0\0\0"s);
    file.add(u"gone", "\x3C\x08\x01"s);
    file.add(u"(", "\x09\x6A\2\0\x6D\xF0"s);    // a sign of the third font
    file.add(u"\xF061", "\x4F\x4A\2\0"s, true); // and another as a letter
    file.add(u"\x13 MERGEFIELD \"n\" \\* X\x14\x64\x15\x13 PAGE \x14\x37\x15"
             u"\x13 EQ \\o\\ad(\\s\\up 9(reading),word)\x15\r");
    file.end_paragraph(0, "\x5E\x84\xD0\x02\x13\xA4\x78\0\x14\xA4\xF0\0"s); // from the left, above and below
    file.add(u"c\r"); // a cell of a table within the other, and the end of its row
    file.end_paragraph(0, "\x4B\x24\x01"s);
    file.add(u"\r");
    file.end_paragraph(0, "\x4B\x24\x01\x4C\x24\x01"s);
    file.add(u"a\x07\x62\x07");
    file.end_paragraph();
    file.add(u"\x07");
    file.end_paragraph(0, "\x17\x24\x01"s);
    file.add(u"top\r\r");
    file.end_paragraph();
    file.add_part(0xA2, sized(ws_little_endian(2, 2) + ws_little_endian(10, 2) + std::string(14, 0)) +
                            style(0xFFF1, sized("\0\0"s) + sized("\x43\x4A\x18\0\x4F\x4A\x01\0"s)) +
                            style(0x0001, sized("\1\0\x61\x24\x01"s) + "\0"s + sized("\x35\x08\x01"s)));
    file.add_part(0x112, ws_little_endian(3, 4) + font(u"Arial") + font(u"Courier New") + font(u"Symbol"));
    std::string headers;
    for (const uint32_t bound : {0, 0, 0, 0, 0, 0, 0, 0, 5, 5, 5})
        headers += ws_little_endian(bound, 4);
    file.add_part(0xF2, headers);
    return file.bytes(file.length() - 5, 5);
}

TEST_F(RichText, ReadsTheBinaryFormatOfWordProcessors) {
    const WorkingFolder folder;
    const std::string whole = doc_file();
    std::ofstream("a.doc") << whole;
    EXPECT_EQ(rtc->InsertDocument(edit, u"a.doc", true, RtcFormat::Doc), RTC_DONE);
    EXPECT_EQ(text(), u"Title\r\ncafé 日本 \uFFFCμαd7word\r\nc\t\r\na\tb\t");
    rtc->SaveDocument(edit, u"b.doc", RtcFormat::Doc);
    std::stringstream rtf;
    rtf << std::ifstream("b.doc").rdbuf();
    for (const char* part : {"{\\header\\pard", " top\\par", "\\qc\\fi0\\li0", "\\fs24\\cf1\\b Title",
                             "Courier New", "\\li720", "\\sb120\\sa240", "\\red255\\green0", "\\b \\u26085?",
                             "MERGEFIELD \"n\"}", "\\margl1800", "\\picw4\\pich1\\picwgoal2880\\pichgoal720"})
        EXPECT_NE(rtf.str().find(part), std::string::npos) << part << rtf.str();
    EXPECT_EQ(rtc->InsertDocument(edit, u"b.doc", true, RtcFormat::Doc), RTC_DONE);

    read_damaged(whole);
}

// A box, a group of an image and a box, and one that stands in a line, though it tells that it lies behind
// the text. The texts of the boxes lie behind the others.
TEST_F(RichText, PutsWhatLiesBesideTheTextIntoIt) {
    using namespace std::string_literals;
    const WorkingFolder folder;
    const auto numbers = [](std::initializer_list<uint32_t> values) {
        std::string bytes;
        for (const uint32_t value : values)
            bytes += ws_little_endian(value, 4);
        return bytes;
    };
    constexpr auto record = DocFileBuilder::record;
    const auto shape = [&](uint32_t number, const std::string& properties = "") {
        return record(0, 0xF004, record(0, 0xF00A, numbers({number, 0})) + properties);
    };
    const auto anchor = [&](uint32_t number, uint16_t flags) {
        return numbers({number, 0, 0, 1440, 1440}) + ws_little_endian(flags, 2) + numbers({0});
    };
    const auto box = [&](uint32_t number) {
        return std::string(14, 0) + numbers({number, 0});
    };

    DocFileBuilder file;
    file.add(u"a\x08-b\x08 c\x08 \x13 SHAPE \x14\x08\x01\x15-d\r");
    file.end_paragraph(0, "\x5E\x84\xD0\x02"s);
    const size_t length = file.length();
    file.add(u"Box\r\rMember\r\rno\r\rline\r\r");
    file.end_paragraph();
    const std::string image = record(0x6E0, 0xF01E, std::string(17, 0) + ws_encode_png(WsSurface({2, 1})));
    const std::string images = record(1, 0xF001, record(0, 0xF007, std::string(36, 0) + image));
    const std::string group =
        record(0, 0xF003, shape(20) + shape(21, record(1, 0xF00B, "\x04\x41"s + numbers({1}))) + shape(22));
    const std::string drawing =
        record(0, 0xF002, record(0, 0xF003, shape(1) + shape(10) + group + shape(30) + shape(40)));
    file.add_part(0x22A, record(0, 0xF000, images) + "\0"s + drawing);
    constexpr uint16_t BESIDE = 0x4040, BEHIND = 0x4060;
    file.add_part(0x1DA, numbers({1, 4, 7, 18, 19}) + anchor(10, BESIDE) + anchor(20, BESIDE) +
                             anchor(30, BEHIND) + anchor(40, BEHIND));
    file.add_part(0x25A, numbers({0, 5, 13, 17, 23}) + box(10) + box(22) + box(30) + box(40));
    const std::string whole = file.bytes(length, 0);
    std::ofstream("a.doc") << whole;
    EXPECT_EQ(rtc->InsertDocument(edit, u"a.doc", true, RtcFormat::Doc), RTC_DONE);
    EXPECT_EQ(text(), u"a\r\nBox\r\n-b\uFFFC\r\nMember\r\n c \r\nline\r\n-d");
    read_damaged(whole);
}

// The second section goes on with the page of the first.
TEST_F(RichText, KeepsThePagesOfTheBinaryFormat) {
    using namespace std::string_literals;
    const WorkingFolder folder;
    DocFileBuilder file;
    file.add(u"a\fb\f");
    file.end_paragraph();
    const size_t second_section = file.length();
    file.add(u"c\r");
    file.end_paragraph();
    file.add(u"d\r");
    file.end_paragraph(0, "\x07\x24\x01"s);
    const size_t length = file.length();
    file.add(std::u16string_view(u"\3\0\x09\x30\0", 5)); // the section's properties
    file.end_paragraph();
    std::string sections;
    for (const size_t bound : {size_t{0}, second_section, length})
        sections += ws_little_endian(bound, 4);
    sections +=
        std::string(14, 0) + ws_little_endian(DocFileBuilder::TEXT_BEGIN + length, 4) + std::string(6, 0);
    file.add_part(0xCA, sections);
    std::ofstream("a.doc") << file.bytes(length, 0);
    EXPECT_EQ(rtc->InsertDocument(edit, u"a.doc", true, RtcFormat::Doc), RTC_DONE);
    EXPECT_EQ(text(), u"a\r\nb\r\nc\r\nd");
    std::vector<int32_t> pages;
    for (const int32_t line : {1, 2, 3, 4}) {
        rtc->SetCursorPosition(edit, 1, line);
        pages.push_back(rtc->SelectedPage(edit));
    }
    EXPECT_EQ(pages, (std::vector{1, 2, 2, 3}));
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
    ws_send(edit, RTC_COPY_LINE, std::size(line), ws_address(std::span(line)));
    EXPECT_EQ(std::u16string(line), u"thr");
    RtcCharacterFormat format;
    ws_send(edit, RTC_GET_CHARACTER_FORMAT, 0, ws_address(&format));
    EXPECT_EQ(std::pair(format.half_points, format.effects), std::pair(30, 1u));
}

} // namespace
