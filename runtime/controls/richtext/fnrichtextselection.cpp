// Selection, lines, scrolling and input fields of the rich text control.
#include "controls/richtext/fnrichtextcall.h"

using enums::band;

// --- Selection and lines -----------------------------------------------------------------------------------

FN_RICH_TEXT_FORWARD(rtcSelectTextLine, int16_t, SelectTextLine)
FN_RICH_TEXT_FORWARD(rtcSelectTextWord, int16_t, SelectTextWord)
FN_RICH_TEXT_FORWARD(rtcSelectedColumn, int32_t, SelectedColumn)
FN_RICH_TEXT_FORWARD(rtcSelectedLength, int32_t, SelectedLength)
FN_RICH_TEXT_FORWARD(rtcSelectedLine, int32_t, SelectedLine)
FN_RICH_TEXT_FORWARD(rtcSelectedPage, int32_t, SelectedPage)
FN_RICH_TEXT_FORWARD(rtcSelectedStart, int16_t, SelectedStart)
FN_RICH_TEXT_FORWARD(rtcLineCount, int32_t, LineCount)
FN_RICH_TEXT_FORWARD(rtcLineLength, int16_t, LineLength)

uint32_t rtcSelectedText(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text) {
        // SelectedLength sizes the block that SelectedText then fills. With a length of 0 or less
        // the text is empty and the second entry isn't asked.
        return text.ask_text(&RtcEntries::SelectedLength, &RtcEntries::SelectedText);
    });
}

uint32_t rtcTextLine(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(
        ctx, [](FN_RICH_TEXT text) { return text.ask_text(&RtcEntries::LineLength, &RtcEntries::TextLine); });
}

// Both ends belong to the selection, and either may come first. With the end 0, 0 it only places the caret.
static int32_t select_text(FN_RICH_TEXT text, int32_t from_line, int32_t from_column, int32_t to_line,
                           int32_t to_column, std::optional<band> which) {
    // The band has to be switched first, because the line count and the caret positions below are
    // asked of the window as it then stands.
    if (which)
        FN_RichTextSelectBand(text.window, *which);
    if (text.has(&RtcEntries::LineCount)) {
        const int32_t lines = text.ask(&RtcEntries::LineCount);
        from_line = std::min(from_line, lines);
        to_line = std::min(to_line, lines);
    }
    // Lines and columns count from 1. The end is either 0, 0 or has both parts from 1 up, so an
    // end of 3, 0 or 0, 5 is refused.
    if (from_line < 1 || from_column < 1 || to_line < 0 || to_column < 0 ||
        (to_line == 0) != (to_column == 0))
        return RTC_FAILED;
    // SetCursorPosition takes the column before the line, the reverse of the script's order.
    if (to_line == 0)
        return text.ask(&RtcEntries::SetCursorPosition, from_column, from_line);

    // Pairs compare by line first and by column only within the same line. From 5, 2 to 3, 8 is
    // thus turned into from 3, 8 to 5, 2, which the distances below rely on.
    if (std::pair(to_line, to_column) < std::pair(from_line, from_column)) {
        std::swap(from_line, to_line);
        std::swap(from_column, to_column);
    }
    // The caret marks the start from which SelectText extends, so it has to be placed first. If
    // that fails, or the engine can't select, the answer of this step is the result.
    const int32_t placed = text.ask(&RtcEntries::SetCursorPosition, from_column, from_line);
    if (placed == RTC_FAILED || !text.has(&RtcEntries::SelectText))
        return placed;
    // Within one line the first number is a count that includes both ends: columns 3 to 7 give 5,
    // with 0 lines. Across lines it is the end column itself: from 2, 4 to 5, 6 gives 6 and 3
    // lines.
    return text.ask(&RtcEntries::SelectText, from_line == to_line ? to_column - from_column + 1 : to_column,
                    to_line - from_line);
}

uint32_t rtcSelectText(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, select_text);
}

uint32_t rtcSelectTextAll(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, std::optional<band> which) {
        // Without a band the selection is made in the one that is current.
        if (which)
            FN_RichTextSelectBand(text.window, *which);
        return text.ask(&RtcEntries::SelectTextAll);
    });
}

// Without a window the variables get 0; with a foreign one they stay as they are.
uint32_t rtcPosition(COB_THIS* ctx, uint32_t count) {
    // The script may pass up to four variables to be written, so this function looks up its target
    // and reads its arguments itself instead of going through fn_call_rich_text.
    const auto [text, is_foreign] = FN_RichTextTarget(ctx);
    if (is_foreign)
        return fn_return(ctx, band::detail);
    // The zeros are what the variables get when there is no window, or when the engine lacks the
    // entry and ask writes nothing.
    int32_t cells[4] = {};
    if (text.window)
        text.ask(&RtcEntries::Position, &cells[0], &cells[1], &cells[2], &cells[3], count);
    FnArguments arguments(ctx);
    std::vector<FnRef> variables;
    // Only variables that were passed are set: two of them get the first two cells. The size of
    // cells is the limit, so the loop below can't read past it.
    while (arguments.has_more() && variables.size() < std::size(cells))
        variables.push_back(arguments.next<FnRef>());
    for (size_t index = 0; index < variables.size(); index++)
        variables[index].set(cells[index]);
    // As an unsigned number a negative answer becomes a huge one, so this single comparison sends
    // everything outside the bands to UINT16_MAX. The result is null when there is no current
    // object.
    const auto shown = static_cast<uintptr_t>(ws_send(text.window, RTC_CURRENT_BAND, 0, 0));
    return fn_return(ctx,
                     static_cast<band>(shown <= static_cast<uintptr_t>(band::footer) ? shown : UINT16_MAX),
                     !ctx->curr_instance);
}

// --- Scrolling ---------------------------------------------------------------------------------------------

FN_RICH_TEXT_FORWARD(rtcScroll, int16_t, Scroll)
FN_RICH_TEXT_FORWARD(rtcScrollNextPage, int32_t, ScrollNextPage)
FN_RICH_TEXT_FORWARD(rtcScrollPriorPage, int32_t, ScrollPriorPage)
FN_RICH_TEXT_FORWARD(rtcScrollNextRow, int32_t, ScrollNextRow)
FN_RICH_TEXT_FORWARD(rtcScrollPriorRow, int32_t, ScrollPriorRow)
FN_RICH_TEXT_FORWARD(rtcScrollToRow, int16_t, ScrollToRow)

// --- Input fields ------------------------------------------------------------------------------------------

FN_RICH_TEXT_FORWARD(rtcInputFieldChangeData, int16_t, IFChangeData)
FN_RICH_TEXT_FORWARD(rtcInputFieldDeleteCurrent, int16_t, IFDeleteCurrent)

uint32_t rtcInputFieldInsert(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, const char16_t* name) -> int16_t {
        return text.ask(&RtcEntries::IFInsert, RTC_TEXT_FIELD, name);
    });
}

uint32_t rtcInputFieldGetData(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, const char16_t* name) {
        // The name goes to both entries, in front of the block, since the length and the data have
        // to come from the same field.
        return text.ask_text(&RtcEntries::IFGetDataLength, &RtcEntries::IFGetData, name);
    });
}

static std::u16string current_field_name(FN_RICH_TEXT text) {
    return text.ask_text(&RtcEntries::IFGetCurrentNameLength, &RtcEntries::IFGetCurrentName);
}

uint32_t rtcInputFieldCurrentName(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, current_field_name);
}

uint32_t rtcInputFieldLocate(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, enums::location location,
                                     std::optional<const char16_t*> name) {
        // The order follows the numbers of enums::location: 0 is First, 1 Last, 2 Next and 3
        // Prior. Moving an entry would send scripts to a different field.
        constexpr RtcLocation LOCATIONS[] = {RtcLocation::First, RtcLocation::Last, RtcLocation::Next,
                                             RtcLocation::Prior};
        const auto index = static_cast<size_t>(location);
        // The index is tested before the array is read, so a location from 4 up gives an empty
        // text without asking the engine. A name left out goes on as nullptr.
        const bool found = index < std::size(LOCATIONS) && text.ask(&RtcEntries::IFLocate, LOCATIONS[index],
                                                                    name.value_or(nullptr)) != RTC_FAILED;
        // The name is read after the search, as it is that of the field which is current by then.
        return found ? current_field_name(text) : u"";
    });
}
