/*
 * Turns each call into messages to a rich text control, sent through ask, and mostly hands back
 * the control's answer. Nothing is kept here: the caret, the selection and the current band live
 * in the control, so some functions must move the caret before they can do their work. Where a
 * position is sent, the line goes in the last parameter and the column in the one before it.
 */
#include "rowboard/automation/fnx.h"
#include "rtc/rtc.h"

namespace {

enum Band { HEADER = 1, FOOTER, DETAIL };

int32_t ask(WsWindow window, RtcMessage message, uintptr_t wparam = 0, intptr_t lparam = 0) {
    return static_cast<int32_t>(ws_send(window, message, wparam, lparam));
}

} // namespace

int32_t FNX_RteLineCount(WsWindow window) {
    return ask(window, RTC_LINE_COUNT);
}

int32_t FNX_RteLineLength(WsWindow window, int32_t line) {
    return ask(window, RTC_LINE_LENGTH, 0, line);
}

int32_t FNX_RteGetLine(WsWindow window, int32_t line, char16_t* buffer, int32_t length) {
    // RTC_COPY_LINE is given no line number, so the caret has to be on the wanted line first.
    ask(window, RTC_MOVE_CARET, 0, line);
    // A negative length would turn into a huge size, so it becomes 0.
    const auto capacity = static_cast<size_t>(std::max(length, 0));
    return ask(window, RTC_COPY_LINE, capacity, ws_address(std::span(buffer, capacity)));
}

int32_t FNX_RteGetSelection(WsWindow window, int32_t* start_line, int32_t* start_column, int32_t* end_line,
                            int32_t* end_column) {
    constexpr uint32_t ALL_FOUR = 4;
    const RtcSelectionCells cells = {start_line, start_column, end_line, end_column, ALL_FOUR};
    ask(window, RTC_GET_SELECTION, 0, ws_address(&cells));
    return 1;
}

int32_t FNX_RteGetCharFormat(WsWindow window, RtcCharacterFormat* format) {
    return ask(window, RTC_GET_CHARACTER_FORMAT, 0, ws_address(format));
}

int32_t FNX_RteGetCurrentBand(WsWindow window) {
    const int32_t band = ask(window, RTC_CURRENT_BAND);
    // The control's 0 is the detail band, given out as 3. Its 1 and 2 pass unchanged, and anything
    // else gives -1.
    return band == 0 ? DETAIL : band == HEADER || band == FOOTER ? band : -1;
}

int32_t FNX_RteSetCurrentBand(WsWindow window, int32_t band) {
    if (band < HEADER || band > DETAIL)
        return -1;
    ask(window, band == HEADER ? RTC_SELECT_HEADER : band == FOOTER ? RTC_SELECT_FOOTER : RTC_SELECT_DETAIL);
    return 1;
}

int32_t FNX_RteSetSelection(WsWindow window, int32_t start_line, int32_t start_column, int32_t end_line,
                            int32_t end_column) {
    // The end's line and column must be both 0 or both set, so 5, 0 is refused.
    if (start_line < 1 || start_column < 1 || end_line < 0 || end_column < 0 || !end_line != !end_column)
        return -1;
    if (!end_line)
        return ask(window, RTC_MOVE_CARET, start_column, start_line);
    // Pairs compare by line first, then by column. A selection given backwards is turned round,
    // since the extension below counts forward from the start.
    if (std::pair(end_line, end_column) < std::pair(start_line, start_column)) {
        std::swap(start_line, end_line);
        std::swap(start_column, end_column);
    }
    if (ask(window, RTC_MOVE_CARET, start_column, start_line) == -1)
        return -1;
    // Both ends are included: columns 3 to 7 of one line make 5 characters. Across lines the count
    // is that of the last line, so from 2, 3 to 4, 5 it sends 5 characters and 2 lines.
    const int32_t characters = start_line == end_line ? end_column - start_column + 1 : end_column;
    return ask(window, RTC_EXTEND_SELECTION, characters, end_line - start_line);
}
