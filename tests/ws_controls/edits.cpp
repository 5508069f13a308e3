/*
 * Drives plain edit windows, mask windows and the text document behind them with simulated keys,
 * clicks, clipboard text and messages, then compares text, selection, values and notifications.
 * The fixture keeps the window under test in one field, which its two creating methods replace and
 * its reading helpers use, so a creating method has to come first. Reading the notifications
 * empties their record, which is why a bare call often stands before the step to be measured. The
 * mask tests mostly run tables: a row makes a new window, types or pastes, moves the focus away
 * and compares what is left.
 */
#include "shr/text/shr_text.h"
#include "support/window_test.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/text/ws_text_document.h"
#include "ws/ws_clipboard.h"

#include <random>

namespace {

class Edits : public WindowTest {
public:
    // Leaves an earlier edit window standing and only points the field at the new one. The last
    // call drops whatever creation and focusing have reported, so a test starts with an empty
    // record.
    WsWindow focused_edit(uint32_t style, std::u16string_view text = {}, WsSize size = {200, 60}) {
        edit = add(WS_EDIT_CLASS, WsRect::at({10, 10}, size), style, text);
        ws_set_focus(edit);
        notifications();
        return edit;
    }

    // Destroys the window before it, so the rows of a table don't pile up; on a first call that
    // handle is still 0. The creation record is this call's own copy and its address is handed to
    // the new window. Notifications are not emptied here, unlike in focused_edit.
    void focused_mask(WsEditMaskCreation creation, std::u16string_view text = {}) {
        ws_destroy_window(edit);
        edit = add(WS_EDIT_MASK_CLASS, {10, 10, 210, 32}, ES_MULTILINE | ES_AUTOHSCROLL, text, 0, &creation);
        ws_set_focus(edit);
    }

    // Positions count UTF-16 units and the end is exclusive, so a caret without a selection gives
    // two equal numbers.
    WsTextRange selection() const {
        uint32_t from = 0;
        uint32_t to = 0;
        ws_send(edit, EM_GETSEL, ws_address(&from), ws_address(&to));
        return {from, to};
    }
    std::u16string text() const { return ws_window_text(edit); }
    // The message returns both coordinates packed in one number. They are relative to the edit
    // window, so they can be passed on to click and drag.
    WsPoint point_of(size_t position) const {
        return ws_unpack_point(ws_send(edit, EM_POSFROMCHAR, position));
    }

    WsWindow edit = 0;
};

TEST_F(Edits, TypingReportsAndIsUndoneAsOne) {
    focused_edit(ES_AUTOHSCROLL | ES_UPPERCASE, u"x");
    EXPECT_FALSE(ws_send(edit, EM_GETMODIFY));
    // The caret stands before the x, so the letters go in front of it. Each letter sends its own
    // EN_UPDATE and EN_CHANGE, yet both are undone together.
    type(u"ab");
    EXPECT_EQ(text(), u"ABX");
    EXPECT_EQ(notifications(), (Codes{EN_UPDATE, EN_CHANGE, EN_UPDATE, EN_CHANGE}));
    EXPECT_TRUE(ws_send(edit, EM_GETMODIFY));
    press('Z', CTRL);
    EXPECT_EQ(text(), u"X");
    // A second undo takes back the first one: ABX, X, ABX.
    press('Z', CTRL);
    EXPECT_EQ(text(), u"ABX");

    press(VK_END);
    press(VK_BACK);
    press(VK_BACK);
    press('Z', CTRL);
    EXPECT_EQ(text(), u"ABX");
    // Two deletions leave X and the letter makes it CX. One undo must bring back all of ABX, so
    // deleting and the typing after it count as one step.
    press(VK_HOME);
    press(VK_DELETE);
    press(VK_DELETE);
    type(u"c");
    press('Z', CTRL);
    EXPECT_EQ(text(), u"ABX");

    notifications();
    // Text set by the program is still reported, but it clears the modified flag and leaves
    // nothing to undo.
    ws_set_window_text(edit, u"new");
    EXPECT_EQ(notifications(), (Codes{EN_UPDATE, EN_CHANGE}));
    EXPECT_FALSE(ws_send(edit, EM_GETMODIFY));
    EXPECT_FALSE(ws_send(edit, EM_CANUNDO));
}

TEST_F(Edits, BackspaceErasesOnceAsKeyAndAsCharacter) {
    focused_edit(ES_AUTOHSCROLL, u"abcdefgh ij");
    press(VK_END);
    // A key press can arrive both as a key and as a character. Only the j may go; handling both
    // would take the i as well.
    press(VK_BACK);
    EXPECT_EQ(text(), u"abcdefgh i");
    press(VK_BACK, CTRL); // It types no character.
    EXPECT_EQ(text(), u"abcdefgh ");
    // Without a key press before it, the character alone must erase: two of them take the space
    // and the h.
    ws_send(edit, WM_CHAR, VK_BACK);
    ws_send(edit, WM_CHAR, VK_BACK);
    EXPECT_EQ(text(), u"abcdefg");
    // Ctrl+H commonly yields the same character code as Backspace, but here it must leave the text
    // alone.
    press('H', CTRL);
    EXPECT_EQ(text(), u"abcdefg");
    ws_send(edit, EM_SETREADONLY, true);
    ws_send(edit, WM_CHAR, VK_BACK);
    EXPECT_EQ(text(), u"abcdefg");
}

TEST_F(Edits, NoPairIsSplit) {
    focused_edit(ES_AUTOHSCROLL);
    // The emoji takes two units: a is 0, 漢 is 1, the emoji is 2 and 3, b is 4. From the end at 5,
    // one step left gives 4 and the next, with Shift, must jump to 2.
    type(u"a漢😀b");
    press(VK_LEFT);
    press(VK_LEFT, SHIFT);
    EXPECT_EQ(selection(), (WsTextRange{2, 4}));
    // Position 3 lies inside the pair, so the caret moves back to 2.
    ws_send(edit, EM_SETSEL, 3, 3);
    EXPECT_EQ(selection(), (WsTextRange{2, 2}));
    click(edit, point_of(4) + WsPoint{-1, 4});
    EXPECT_EQ(selection(), (WsTextRange{4, 4}));
    press(VK_BACK);
    EXPECT_EQ(text(), u"a漢b");

    // Three units are there, which leaves room for two. The c takes one, and the emoji needs two
    // where one is left, so it is dropped whole and EN_MAXTEXT comes last.
    ws_send(edit, EM_LIMITTEXT, 5);
    ws_set_clipboard_text(u"c😀");
    notifications();
    press('V', CTRL);
    EXPECT_EQ(text(), u"a漢cb");
    EXPECT_EQ(notifications().back(), EN_MAXTEXT);
}

TEST_F(Edits, WordsAndClipboard) {
    focused_edit(ES_AUTOHSCROLL, u"one two 漢字です");
    // A double click takes the word without the space after it. Cutting it therefore leaves two
    // spaces side by side in the text.
    double_click(edit, point_of(5) + WsPoint{0, 4});
    EXPECT_EQ(selection(), (WsTextRange{4, 7}));
    press('X', CTRL);
    EXPECT_EQ(ws_clipboard_text(), u"two");
    press(VK_END);
    // The step back stops where kanji turn into hiragana, so only です is selected and then replaced
    // by the pasted word.
    press(VK_LEFT, CTRL_SHIFT);
    press(VK_INSERT, SHIFT);
    EXPECT_EQ(text(), u"one  漢字two");
    // Dragged backwards, the selection is still reported with the smaller position first. It stays
    // for the read-only check below, where Delete would otherwise have something to erase.
    drag(edit, point_of(3), point_of(0));
    EXPECT_EQ(selection(), (WsTextRange{0, 3}));

    ws_send(edit, EM_SETREADONLY, true);
    press(VK_DELETE);
    type(u"x");
    EXPECT_EQ(text(), u"one  漢字two");

    focused_edit(ES_PASSWORD, u"secret");
    // Cutting from a password field must change neither the text nor the clipboard, which still
    // holds the word from before.
    press('A', CTRL);
    press('X', CTRL);
    EXPECT_EQ(text(), u"secret");
    EXPECT_EQ(ws_clipboard_text(), u"two");
}

TEST_F(Edits, TallAccentsAreSeenAboveTheirLine) {
    focused_edit(ES_AUTOHSCROLL, u"", {100, 40});
    // One line of text is centred in the 40 pixel high window, so this is the row where its font's
    // height begins. The scan covers the rows from 4 to just above it and takes the pixel at its
    // right edge as background.
    const int32_t line_top = (40 - ws_font_metrics(0).height) / 2;
    const auto has_ink_above = [&] {
        const WsSurface picture = shown(edit);
        for (int32_t y = 4; y < line_top; ++y) {
            for (int32_t x = 10; x < 90; ++x) {
                if (picture.color_at({x, y}) != picture.color_at({90, line_top}))
                    return true;
            }
        }
        return false;
    };
    type(u"  AA");
    EXPECT_FALSE(has_ink_above());
    // Combining marks all join the last A and stack upwards, so their ink leaves the line's own
    // height. It must not be clipped there.
    type(u"\u0302\u0302\u0303");
    EXPECT_TRUE(has_ink_above());
}

TEST_F(Edits, SignsOfAllLanguagesEndAWord) {
    // Every word begins and ends with a sign. Ctrl+Right from 0 has to stop after the first sign,
    // and the selection before the last: the first word has 8 units, so it runs from 1 to 7.
    for (const std::u16string word : {u"„źdźbło”", u"–дом…", u"\u2018don\u2019", u"।सभा॥", u"؟שלום؛"}) {
        focused_edit(ES_AUTOHSCROLL, word + u" x");
        press(VK_HOME);
        press(VK_RIGHT, CTRL);
        press(VK_RIGHT, CTRL_SHIFT);
        EXPECT_EQ(selection(), (WsTextRange{1, word.size() - 1}));
    }
}

TEST_F(Edits, WithoutScrollingOnlyWhatFitsIsTyped) {
    // Without ES_AUTOHSCROLL the width of the window limits the text, so most of the thirty
    // letters are refused and the refusal is reported.
    focused_edit(0, u"", {50, 20});
    type(std::u16string(30, u'm'));
    EXPECT_LT(text().size(), 6u);
    EXPECT_EQ(notifications().back(), EN_MAXTEXT);
}

TEST_F(Edits, LinesWrapAndScroll) {
    focused_edit(ES_MULTILINE | WS_VSCROLL,
                 u"first\r\nthese words are too many for one line of it\r\n\r\n4\r\n5\r\n6\r\nlast");
    EXPECT_EQ(ws_send(edit, EM_GETLINECOUNT), 8);
    EXPECT_EQ(ws_send(edit, EM_LINEINDEX, 1), 7);
    EXPECT_EQ(ws_send(edit, EM_LINEINDEX, 8), -1);
    press(VK_END);
    // From position 5 one step right crosses the whole line break to 7, never stopping between its
    // two units.
    press(VK_RIGHT);
    EXPECT_EQ(selection().from, 7u);
    press(VK_END);
    EXPECT_EQ(ws_send(edit, EM_LINEFROMCHAR, -1), 1);

    press(VK_END, CTRL);
    EXPECT_EQ(ws_send(edit, EM_GETFIRSTVISIBLELINE), 4);
    EXPECT_EQ(ws_send(edit, EM_LINELENGTH, -1), 4);
    // EM_GETLINE reads the room in the buffer from its first element, here 8. The returned length
    // is used to build the string, so no terminator is needed.
    char16_t line[8] = {8};
    EXPECT_EQ(std::u16string(line, ws_send(edit, EM_GETLINE, 7, ws_address(std::span(line)))), u"last");
    press(VK_RETURN);
    EXPECT_TRUE(text().ends_with(u"last\r\n"));
    ws_send(edit, EM_LINESCROLL, 0, INT32_MIN);
    EXPECT_EQ(ws_send(edit, EM_GETFIRSTVISIBLELINE), 0);
}

// Makes the same replacements in the document and in a plain string and compares them after each
// round. The fixed seed repeats the same sequence on every run.
TEST_F(Edits, TheDocumentFollowsRandomEdits) {
    const std::u16string pieces[] = {
        u"", u"a", u"\r\n", u"\n", u"some more words ", std::u16string(1500, u'x')};
    const WsTextShape shape = {.multiline = true, .options = {.wrap_width = 300}};
    WsTextDocument document;
    document.set_shape(shape);
    std::u16string model;
    std::mt19937 random(1);
    for (int round = 0; round < 60; round++) {
        // Both ends go through snap first, so the string is cut at the very positions the document
        // uses. Most rounds replace up to 4 units; every tenth may reach 5999 further, often past
        // the end of the text.
        const size_t from = document.snap(random() % (model.size() + 1));
        const size_t to = document.snap(from + random() % (round % 10 ? 5 : 6000));
        const std::u16string& piece = pieces[random() % std::size(pieces)];
        document.replace({from, to}, piece);
        model.replace(from, to - from, piece);
        ASSERT_EQ(document.text(), model);
        // The line found for a position must contain it, its end included, and the last line must
        // end where the text ends, also when the text is empty.
        const WsTextRange line = document.line(document.line_of(from)).range;
        ASSERT_TRUE(line.from <= from && from <= line.to) << round;
        ASSERT_EQ(document.line(document.line_count() - 1).range.to, model.size());
    }
}

TEST_F(Edits, MasksShapeWhatIsTyped) {
    const struct {
        // Text masks skip what fits no place: 1x2345 in ##/## loses the x and, once full, the 5.
        // Number masks refuse surplus digits instead of rounding: 12345.678 in ¥#,##0.00 becomes
        // 1,234.67, and the ¥ appears only at rest.
        WsMaskKind kind;
        // The entry is the text while the mask has the focus, at_rest the text after it has lost
        // it. The latter is read from the keys as typed, not from the entry: 29.2.2024 in
        // yyyy/mm/dd shows 2922/02/40 but rests as 2024/02/29. Likewise 9:5 shows 09:50 and rests
        // as 09:05.
        const char16_t *mask, *typed, *entry, *at_rest;
    } cases[] = {
        {WS_MASK_TEXT, u"##/##", u"1x2345", u"12/34", u"12/34"},
        {WS_MASK_TEXT, u"aaa-xx", u"abc-de", u"abc-de", u"abc-de"},
        {WS_MASK_TEXT, u"No xxx", u"Nan", u"No Nan", u"No Nan"},
        {WS_MASK_TEXT, u"(###) !a\\#", u"(1)b2c", u"(1  ) Bc#", u"(1  ) Bc#"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"2024/2/29", u"2024/02/29", u"2024/02/29"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"84/11/5", u"1984/11/50", u"1984/11/05"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"5.11.84", u"05.11.8400", u"05.11.1984"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"051104", u"05.11.0400", u"05.11.2004"},
        {WS_MASK_DATE, u"dd.mm.yy", u"5.11.1984", u"05.11.19", u"05.11.84"},
        {WS_MASK_DATE, u"d mmm yy", u"050124", u"05 01 24", u"5 Jan 24"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"24/2/29", u"2024/02/29", u"2024/02/29"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"1.5.20", u"01.05.2000", u"01.05.2020"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"2024-2-9", u"2024/02/90", u"2024/02/09"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"2/3/2024", u"02.03.2024", u"02.03.2024"},
        {WS_MASK_DATE, u"mm/dd/yy", u"3/4/2026", u"03/04/20", u"03/04/26"},
        {WS_MASK_DATE, u"mm/dd/yy", u"5/8/1945", u"05/08/19", u"00/00/00"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"01.03.20245x", u"01.03.2024", u"01.03.2024"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"29.2.2024", u"2922/02/40", u"2024/02/29"},
        {WS_MASK_TIME, u"hh:mm", u"9:5", u"09:50", u"09:05"},
        {WS_MASK_TIME, u"hh:mm", u"9.30", u"09:30", u"09:30"},
        {WS_MASK_TIME, u"hh:mm", u"1:05 pm", u"13:05", u"13:05"},
        {WS_MASK_TIME, u"hh:mm", u"9:30", u"09:30", u"09:30"},
        {WS_MASK_TIME, u"hh:mm", u"9:5", u"09:50", u"09:05"},
        {WS_MASK_TIME, u"hh:mm", u"105", u"10:50", u"10:50"},
        {WS_MASK_TIME, u"hh:mm AM/PM", u"1:05 pm", u"13:05 ", u"01:05 PM"},
        {WS_MASK_TIME, u"h:mm a/p", u"12:05a", u"00:05 ", u"12:05 a"},
        {WS_MASK_NUMBER, u"¥#,##0.00", u"12345.678", u"1,234.67", u"¥1,234.67"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"7,5", u"7,5", u"7.50"},
        {WS_MASK_DECIMAL, u"#,##0.000", u"0,125", u"0.125", u"0.125"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1234,5", u"1,234.5", u"1,234.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1,234.5", u"1,234.5", u"1,234.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"7,.5", u"7.5", u"7.50"},
        {WS_MASK_DECIMAL, u"#0.000", u"7,125", u"7.125", u"7.125"},
        {WS_MASK_DECIMAL, u"######0.00", u"12,500", u"12500", u"12500.00"},
        {WS_MASK_DECIMAL, u"######0.00", u"1,234,567.5", u"1234567.5", u"1234567.50"},
        {WS_MASK_DECIMAL, u"######0.00", u"12,50", u"12,50", u"12.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u",5", u".5", u"0.50"},
        {WS_MASK_NUMBER, u"#,##0", u"7,5", u"7,5", u"7"},
        {WS_MASK_NUMBER, u"#,##0", u"12.50", u"12,50", u"12"},
        {WS_MASK_NUMBER, u"#,##0", u"1.500", u"1,500", u"1,500"},
        {WS_MASK_NUMBER, u"#,##0", u"0,001", u"0,00", u"0"},
        {WS_MASK_DECIMAL, u"###0.0;(###0.0)", u"12-", u"-12", u"(12.0)"},
        // As Japanese input methods write figures.
        {WS_MASK_TEXT, u"###-####", u"６０４ー８００１", u"604-8001", u"604-8001"},
        {WS_MASK_TEXT, u"#x", u"１２", u"1２", u"1２"},
        {WS_MASK_TEXT, u"+81-###", u"１８２", u"+81-182", u"+81-182"},
        {WS_MASK_DATE, u"yyyy/mm/dd", u"２０２６・１２・０５", u"2026/12/05", u"2026/12/05"},
        {WS_MASK_DATE, u"d.m.yyyy", u"５．８．２６", u"05.08.2600", u"5.8.2026"},
        {WS_MASK_TIME, u"hh:mm", u"９：０５", u"09:05", u"09:05"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"\u2212１、２３４。５", u"-1,234.5", u"-1,234.50"},
    };
    for (const auto& row : cases) {
        focused_mask({row.mask, row.kind});
        type(row.typed);
        EXPECT_EQ(text(), row.entry);
        // Losing the focus settles the entry, and the modified flag must survive that. Setting the
        // resting text as a value then has to give the same text again, so each mask can read its
        // own output.
        ws_set_focus(form());
        EXPECT_EQ(text(), row.at_rest);
        EXPECT_TRUE(ws_send(edit, EM_GETMODIFY));
        shr_editmask_set_value(edit, row.at_rest);
        EXPECT_EQ(text(), row.at_rest);
    }
}

// An alarm's window opens while somebody types, and gives the focus back.
TEST_F(Edits, AMaskIsFilledOnAfterAnInterruption) {
    const struct {
        WsMaskKind kind;
        // The text in left is what shows while the alarm has the focus. It may look finished, but
        // typing goes on from the old entry: 3.4.2 shows 03.04.0000, and a 5 still completes the
        // year to 2025. In the same way 12 shows 12.00 and a 5 makes 125.00.
        const char16_t *mask, *typed, *left, *typed_on, *at_rest;
    } rows[] = {
        {WS_MASK_DATE, u"dd.mm.yyyy", u"3.4.", u"03.04.0000", u"25", u"03.04.2025"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"3.4.2", u"03.04.0000", u"5", u"03.04.2025"},
        {WS_MASK_TIME, u"hh:mm", u"9:5", u"09:05", u"", u"09:05"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"12", u"12.00", u"5", u"125.00"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"7,", u"7.00", u"5", u"7.50"},
        {WS_MASK_TEXT, u"##/##", u"12", u"12/  ", u"34", u"12/34"},
    };
    const WsWindow alarm = open_window({100, 100});
    ws_set_active_window(form());
    // Names the mask when the form is asked where the focus should go on activation. The field is
    // read at the time of the message, so each row's new window is the one returned.
    handler = [&](const WsMessage& message) {
        return message.number == WM_CHOOSEFOCUS ? std::optional<intptr_t>(edit) : std::nullopt;
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(shr_to_utf8(row.typed));
        focused_mask({row.mask, row.kind});
        type(row.typed);
        ws_set_active_window(alarm);
        EXPECT_EQ(shr_to_utf8(text()), shr_to_utf8(row.left));
        ws_send(edit, EM_SETMODIFY, false); // That change has been told.
        ws_set_active_window(form());
        type(row.typed_on);
        ws_set_focus(form());
        EXPECT_EQ(shr_to_utf8(text()), shr_to_utf8(row.at_rest));
        // Coming back and leaving again without typing must not set the flag a second time.
        EXPECT_EQ(ws_send(edit, EM_GETMODIFY), *row.typed_on != 0);
    }

    focused_mask({u"#,##0.00", WS_MASK_DECIMAL});
    type(u"12");
    // Here the flag is cleared before the focus goes, so the entry counts as finished and the 5
    // replaces the 12 instead of making 125.
    ws_send(edit, EM_SETMODIFY, false); // Enter has told it, and a message box complains.
    ws_set_active_window(alarm);
    ws_set_active_window(form());
    type(u"5");
    EXPECT_EQ(text(), u"5");
}

TEST_F(Edits, MasksGiveTheirValues) {
    focused_mask({u"+81-##-####"}, u"＋８１ー１８ー２３４５");
    EXPECT_EQ(text(), u"+81-18-2345");
    focused_mask({u"###-####"}, u"1234567");
    EXPECT_EQ(text(), u"123-4567");
    // The caret stands just after the hyphen, so Backspace passes over it and empties the place of
    // the 3. The value leaves out the hyphen but keeps the blank: 12, a space, 4567.
    ws_send(edit, EM_SETSEL, 4, 4);
    press(VK_BACK);
    EXPECT_EQ(std::get<std::u16string>(*shr_editmask_value(edit)), u"12 4567");
    EXPECT_FALSE(door.composing_place()); // An input method would write wide digits.
    // One place for letters is enough to allow an input method again; a mask of digits alone turns
    // it off.
    EXPECT_TRUE(shr_editmask_set_mask(edit, u"#xx-####", WS_MASK_TEXT));
    EXPECT_TRUE(door.composing_place());
    EXPECT_TRUE(shr_editmask_set_mask(edit, u"###-####", WS_MASK_TEXT));
    ws_set_style(edit, WS_CHILD | WS_VISIBLE | WS_BORDER); // A script has changed the border.
    EXPECT_FALSE(door.composing_place());
    // The quote is never closed, so the mask is refused and the kind stays as it was.
    EXPECT_FALSE(shr_editmask_set_mask(edit, u"'open", WS_MASK_NUMBER));
    EXPECT_EQ(shr_editmask_kind(edit), WS_MASK_TEXT);

    focused_mask({u"dd/mm/yyyy", WS_MASK_DATE}, u"2024-03-01");
    EXPECT_EQ(text(), u"01/03/2024");
    EXPECT_TRUE(shr_editmask_set_mask(edit, u"mm/dd/yyyy", WS_MASK_DATE));
    EXPECT_EQ(text(), u"03/01/2024");
    EXPECT_EQ(std::get<ShrDateTime>(*shr_editmask_value(edit)).month(), 3u);
    // Month and day become 02/31, which is no date, so there is no value until the month is typed
    // again as 03.
    type(u"0231");
    EXPECT_FALSE(shr_editmask_value(edit));

    type(u"/24");
    ws_send(edit, EM_SETSEL, 0, 0);
    type(u"03");
    EXPECT_EQ(std::get<ShrDateTime>(*shr_editmask_value(edit)).year(), 2024);
    // With the caret placed in the year, digits overwrite one by one: 2024 becomes 1924. Typed on
    // from the day, as in the 24 above, two digits are a short year.
    ws_send(edit, EM_SETSEL, 6, 6);
    type(u"19");
    EXPECT_EQ(std::get<ShrDateTime>(*shr_editmask_value(edit)).year(), 1924);
}

TEST_F(Edits, MasksReadWhatPeopleWriteOrRefuseIt) {
    const struct {
        WsMaskKind kind;
        // Pasting is stricter than setting. 12345.5 has too many digits to be pasted into #,##0.00
        // but is set as 12,345.50; 12.50 cannot be pasted into #,##0 but is set as 13. Dates are
        // understood in other orders too: 2/29/2024 can only have 29 as its day.
        const char16_t *mask, *written, *pasted, *set;
    } cases[] = {
        {WS_MASK_TEXT, u"###-####", u"12-34", u"12 -34  ", u"12 -34  "},
        {WS_MASK_TEXT, u"+81-##-###", u"+81-12-345", u"+81-12-345", u"+81-12-345"},
        {WS_MASK_TEXT, u"##-##-##", u"１２ー３", u"12-3 -  ", u"12-3 -  "},
        {WS_MASK_TEXT, u"xx-xx", u"カナー", u"カナ-ー ", u"カナ-ー "},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1,234.50", u"1,234.50", u"1,234.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"¥1,234", u"1,234", u"1,234.00"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"7,5", u"7.5", u"7.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1 234,5 €", u"1,234.5", u"1,234.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"Fr.12", u"12", u"12.00"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"\u22125", u"-5", u"-5.00"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"2.675", u"2.68", u"2.68"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1.234.567", u"", u""},
        {WS_MASK_DECIMAL, u"#,##0.00", u"1/2", u"", u""},
        {WS_MASK_DECIMAL, u"#,##0.00", u"12345.5", u"", u"12,345.50"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"12.5%", u"", u""},
        {WS_MASK_DECIMAL, u"0.0%", u"12.5%", u"0.125", u"0.125"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"ー１２．５", u"-12.5", u"-12.50"},
        {WS_MASK_NUMBER, u"#,##0％", u"12％", u"12", u"12"}, // That sign is the mask's.
        {WS_MASK_NUMBER, u"#,##0", u"12.50", u"", u"13"},
        {WS_MASK_NUMBER, u"#,##0", u"1e3", u"1,000", u"1,000"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"2024-02-29", u"29.02.2024", u"29.02.2024"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"2.3.04", u"02.03.2004", u"02.03.2004"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"2/29/2024", u"29.02.2024", u"29.02.2024"},
        {WS_MASK_DATE, u"dd.mm.yyyy", u"1.1.10000", u"00.00.0000", u"00.00.0000"},
        {WS_MASK_DATE, u"mm/dd/yy", u"1945-05-08", u"00/00/00", u"00/00/00"},
    };
    for (const auto& row : cases) {
        focused_mask({row.mask, row.kind});
        ws_set_clipboard_text(row.written);
        press('V', CTRL);
        // The row's index is printed on failure. The value is set in the same window, on top of
        // what the paste has left.
        EXPECT_EQ(text(), row.pasted) << &row - cases;
        shr_editmask_set_value(edit, row.written);
        EXPECT_EQ(text(), row.set) << &row - cases;
    }

    focused_mask({u"##-##"});
    ws_set_clipboard_text(u"1 -2 "); // from such a field
    press('V', CTRL);
    // The pasted blanks keep their places, and typing goes on after the 2, not in the gap after
    // the 1.
    type(u"3");
    EXPECT_EQ(text(), u"1 -23");
}

TEST_F(Edits, ADateTypedOverAnotherTakesAShortYear) {
    focused_mask({u"dd.mm.yyyy", WS_MASK_DATE}, u"29.02.2023");
    // Overwriting digit by digit would turn 2023 into 2423. Two digits typed after day and month
    // are a short year instead, even if one of them is corrected, as below.
    type(u"1.3.24");
    EXPECT_EQ(std::get<ShrDateTime>(*shr_editmask_value(edit)).year(), 2024);
    ws_set_focus(form());
    EXPECT_EQ(text(), u"01.03.2024");

    focused_mask({u"dd.mm.yyyy", WS_MASK_DATE}, u"29.02.2023");
    type(u"1.3.25");
    press(VK_BACK);
    type(u"4");
    ws_set_focus(form());
    EXPECT_EQ(text(), u"01.03.2024");

    ws_set_focus(edit);
    // Position 8 is the third digit of the year, so a single digit there changes 2024 to 2014.
    ws_send(edit, EM_SETSEL, 8, 8);
    type(u"1");
    EXPECT_EQ(std::get<ShrDateTime>(*shr_editmask_value(edit)).year(), 2014);
}

TEST_F(Edits, WhoComesBackToAMaskTypesItAnew) {
    const struct {
        WsMaskKind kind;
        const char16_t *mask, *typed, *typed_later, *at_rest;
    } rows[] = {
        {WS_MASK_DATE, u"dd.mm.yyyy", u"1/5/24", u"28.02.2006", u"28.02.2006"},
        {WS_MASK_TIME, u"hh:mm", u"9:05", u"1230", u"12:30"},
        {WS_MASK_TEXT, u"##-####", u"120001", u"12-0002", u"12-0002"},
        {WS_MASK_DECIMAL, u"#,##0.00", u"12.5", u"7", u"7.00"},
    };
    for (const auto& row : rows) {
        focused_mask({row.mask, row.kind});
        type(row.typed);
        ws_set_focus(form());
        // Focus that moved within the form starts a new entry, unlike the interruption by another
        // window: 12.5 and then 7 gives 7.00.
        ws_set_focus(edit);
        type(row.typed_later);
        ws_set_focus(form());
        EXPECT_EQ(shr_to_utf8(text()), shr_to_utf8(row.at_rest));
    }
}

TEST_F(Edits, APartOfADateMaskIsTypedByItself) {
    const struct {
        // A selected year takes 25 as 2025, while a bare caret before it overwrites two digits, so
        // 19 makes 1924. The 0 typed at 3 turns month 12 into 02, and 31.02.2024 stays on show
        // although it is no date.
        WsTextRange selected;
        const char16_t *typed, *shown;
    } cases[] = {
        {{6, 10}, u"25", u"31.12.2025"}, {{6, 6}, u"19", u"31.12.1924"},      {{3, 5}, u"3", u"31.03.2024"},
        {{3, 3}, u"0", u"31.02.2024"},   {{0, 10}, u"5.6.25", u"05.06.2025"},
    };
    for (const auto& row : cases) {
        focused_mask({u"dd.mm.yyyy", WS_MASK_DATE}, u"31.12.2024");
        ws_send(edit, EM_SETSEL, row.selected.from, row.selected.to);
        type(row.typed);
        press(VK_HOME);
        ws_set_focus(form());
        EXPECT_EQ(text(), row.shown) << &row - cases;
    }
}

TEST_F(Edits, UndoingInAMaskSelectsOnlyWhatItBringsBack) {
    focused_mask({u"##/##/##"});
    type(u"1234");
    // Unlike in a plain edit, one undo takes back one digit. If it selected more than that place,
    // the 5 would replace the rest too.
    press('Z', CTRL);
    EXPECT_EQ(text(), u"12/3 /  ");
    type(u"5");
    EXPECT_EQ(text(), u"12/35/  ");
}

TEST_F(Edits, ADateMaskDropsACalendar) {
    focused_mask({.mask = u"yyyy/mm/dd hh:mm", .kind = WS_MASK_DATETIME, .flags = WS_MASK_CALENDAR},
                 u"2024-02-29 13:05");
    // These steps are queued first because they have to run while the calendar is open, before the
    // click returns. One day on from 29 February 2024 is 1 March, and the time of day is kept.
    meanwhile([&] { press(VK_RIGHT); });
    meanwhile([&] { press(VK_RETURN); });
    click(edit, {192, 10});
    EXPECT_EQ(text(), u"2024/03/01 13:05");

    meanwhile([&] { click(edit, {100, 100}); });
    press(VK_F4);
    EXPECT_NE(text(), u"2024/03/01 13:05");
    EXPECT_EQ(ws_focus(), edit);

    // The edit window goes away while its calendar is open. Only one window may remain, so the
    // calendar must go too.
    meanwhile([&] { ws_destroy_window(edit); });
    press(VK_DOWN, ALT);
    EXPECT_EQ(ws_thread_windows(os_thread_id()).size(), 1u);
}

TEST_F(Edits, MasksSpinAndSkip) {
    // The step is 5 and the range 0 to 12: 4 becomes 9, and the next step stops at 12 instead of
    // 14.
    focused_mask({u"##0", WS_MASK_NUMBER, nullptr, u"0~12", 5, WS_MASK_SPIN}, u"4");
    press(VK_UP);
    EXPECT_EQ(text(), u"9");
    click(edit, {195, 3});
    EXPECT_EQ(text(), u"12");

    focused_mask({u"#0.00", WS_MASK_DECIMAL, nullptr, nullptr, 0.25, WS_MASK_SPIN}, u"1");
    press(VK_UP);
    EXPECT_EQ(text(), u"1.25");

    focused_mask({u"yyyy/mm/dd", WS_MASK_DATE, nullptr, nullptr, 0.25, WS_MASK_SPIN}, u"2023/01/31");
    // The caret is in the month, so Up adds a whole month whatever the step of 0.25 says, and the
    // day is cut to 28 to fit February.
    ws_send(edit, EM_SETSEL, 6, 6);
    press(VK_UP);
    EXPECT_EQ(text(), u"2023/02/28");
    focused_mask({u"yyyy/mm/dd", WS_MASK_DATE, nullptr, nullptr, 0, WS_MASK_SPIN}, u"2023/02/31");
    press(VK_UP);
    EXPECT_EQ(text(), u"2023/02/28");
    focused_mask({u"yyyy/mm/dd", WS_MASK_DATE, nullptr, nullptr, 0, WS_MASK_SPIN});
    // Only the year is there. Up must keep it and fill in the rest to make a real date.
    type(u"1987");
    press(VK_UP);
    EXPECT_EQ(text().substr(0, 5), u"1987/");
    EXPECT_TRUE(shr_editmask_value(edit));

    focused_mask({u"dd.mm.yyyy", WS_MASK_DATE, nullptr, nullptr, 0, WS_MASK_SPIN});
    // The short year has to be read as 2024 before the step makes it 2025.
    type(u"1.3.24");
    press(VK_UP);
    ws_set_focus(form());
    EXPECT_EQ(text(), u"01.03.2025");

    // Each entry pairs a shown text with a code, divided by a tab and ended by a slash. The window
    // shows the text, while the value is the code.
    focused_mask({u"##", WS_MASK_TEXT, u"東京\t13/大阪\t27/", nullptr, 0, WS_MASK_SPIN | WS_MASK_CODE_TABLE},
                 u"27");
    EXPECT_EQ(text(), u"大阪");
    EXPECT_TRUE(door.composing_place());
    press(VK_UP);
    EXPECT_EQ(std::get<std::u16string>(*shr_editmask_value(edit)), u"13");

    focused_mask({.mask = u"##", .flags = WS_MASK_AUTO_SKIP});
    int tabs = 0;
    door.watch_messages(
        [&](const WsMessage& message) { tabs += message.number == WM_KEYDOWN && message.wparam == VK_TAB; });
    type(u"1");
    EXPECT_EQ(tabs, 0);
    type(u"2");
    EXPECT_EQ(tabs, 1);
    // The watcher counts into a local variable, so it has to be removed before the test ends.
    door.watch_messages(nullptr);
}

} // namespace
