// Editing and formatting in the rich text control.
#include "controls/richtext/fnrichtextcall.h"
#include "rowboard/fnrowboard.h"

using enums::band;

// --- Editing -----------------------------------------------------------------------------------------------

FN_RICH_TEXT_FORWARD(rtcClearAll, int32_t, ClearAll)
FN_RICH_TEXT_FORWARD(rtcCopy, int32_t, Copy)
FN_RICH_TEXT_FORWARD(rtcCut, int32_t, Cut)
FN_RICH_TEXT_FORWARD(rtcPaste, int16_t, Paste)
FN_RICH_TEXT_FORWARD(rtcFind, int16_t, Find)
FN_RICH_TEXT_FORWARD(rtcFindNext, int16_t, FindNext)
FN_RICH_TEXT_FORWARD(rtcReplaceText, int16_t, ReplaceText)

uint32_t rtcCanUndo(COB_THIS* ctx, uint32_t) {
    // An engine without this entry gives false, as nothing can then be undone through it.
    return fn_call_rich_text(ctx,
                             [](FN_RICH_TEXT text) { return text.ask_whether(&RtcEntries::UNDOCanUndo); });
}

uint32_t rtcUndo(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx,
                             [](FN_RICH_TEXT text) -> int16_t { return text.ask(&RtcEntries::UNDOUndo, 0); });
}

uint32_t rtcClear(COB_THIS* ctx, uint32_t) {
    // The flag may be null without stopping the call; its value is passed on as it stands.
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, FnNullable<bool> flag) {
        return text.ask(&RtcEntries::Clear, flag.value);
    });
}

// While the selection of a header or footer is copied, the control keeps its scroll position.
static void select_band_for_copy(WsWindow window, band which, bool selected) {
    // Copying the whole text, or anything from the detail band, just switches the band and leaves
    // the scroll position to the engine.
    if (!selected || which == band::detail)
        return FN_RichTextSelectBand(window, which);
    // Both positions have to be read before the band is switched, because the switch may scroll
    // the control; they are put back afterwards.
    const intptr_t x = ws_send(window, RTC_GET_SCROLL_X, 0, 0);
    const intptr_t y = ws_send(window, RTC_GET_SCROLL_Y, 0, 0);
    FN_RichTextSelectBand(window, which);
    ws_send(window, RTC_SET_SCROLL_X, x, 0);
    ws_send(window, RTC_SET_SCROLL_Y, y, 0);
}

// Copies either the selection, through the engine's entries, or the whole text, through messages
// to the window. A null in either argument gives an empty text before the band is touched.
static std::u16string copy_rtf(FN_RICH_TEXT text, std::optional<FnNullable<bool>> selected,
                               std::optional<FnNullable<band>> which) {
    if ((selected && selected->null) || (which && which->null))
        return {};
    // The band follows selected in the argument list, so a script that gives a band has given
    // selected too, and reading it without a test is allowed.
    if (which)
        select_band_for_copy(text.window, which->value, selected->value);
    // Without the argument the selection is copied. Its length is asked for with the same true as
    // the text itself, so that both speak of the same content.
    if (!selected || selected->value)
        return FN_RICH_TEXT::filled(
            text.ask(&RtcEntries::CopyRTFLength, true),
            [&](char16_t* block, uint32_t) { text.ask(&RtcEntries::CopyRTF, block, true); });
    // The length excludes the terminator, which filled adds: 100 units give a capacity of 101. For
    // a length of 0 or less RTC_GET_RTF isn't sent at all.
    return FN_RICH_TEXT::filled(static_cast<int32_t>(ws_send(text.window, RTC_RTF_LENGTH, 0, 0)),
                                [&](char16_t* block, uint32_t capacity) {
                                    ws_send(text.window, RTC_GET_RTF, capacity,
                                            ws_address(std::span(block, capacity)));
                                });
}

uint32_t rtcCopyRTF(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, copy_rtf, FN_FALLBACK::Rowboard);
}

static int32_t paste_rtf(FN_RICH_TEXT text, const char16_t* rtf, std::optional<band> which) {
    // An optional without a value compares less than any band, so a band left out passes this test
    // and becomes detail below. A band beyond footer and an engine without the entry both give 0
    // here, not RTC_FAILED as ask would.
    if (which > band::footer || !text.has(&RtcEntries::PasteRTF))
        return 0;
    return text.ask(&RtcEntries::PasteRTF, rtf, static_cast<RtcBand>(which.value_or(band::detail)), true);
}

uint32_t rtcPasteRTF(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, paste_rtf, FN_FALLBACK::Rowboard);
}

uint32_t rtcrbShareData(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, FnNullable<OB_OBJECT*> source) -> int16_t {
        // A null source still gets here because it is an FnNullable. It gives no rows, just like
        // an object without an engine object, and the call then ends with RTC_FAILED without
        // asking the engine.
        const OsHandle rows = source.value ? FN_RowboardEngineObject(text.ctx, source.value) : 0;
        return rows ? text.ask(&RtcEntries::RBShareData, rows) : RTC_FAILED;
    });
}

// --- Formatting --------------------------------------------------------------------------------------------

FN_RICH_TEXT_FORWARD(rtcGetTextColor, int32_t, GetTextColor)
FN_RICH_TEXT_FORWARD(rtcSetTextColor, int16_t, SetTextColor)
FN_RICH_TEXT_FORWARD(rtcSetTextStyle, int16_t, SetTextStyle)

// Scripts and the engine have the numbers of centre and right the other way round.
static int32_t other_alignment(int32_t number) {
    // The swap undoes itself, so one function serves both reading and setting. Numbers other than
    // these two pass through unchanged.
    constexpr auto RIGHT = static_cast<int32_t>(RtcAlignment::Right),
                   CENTER = static_cast<int32_t>(RtcAlignment::Center);
    return number == RIGHT ? CENTER : number == CENTER ? RIGHT : number;
}

uint32_t rtcGetAlignment(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text) {
        return static_cast<enums::alignment>(other_alignment(text.ask(&RtcEntries::GetAlignment)));
    });
}

uint32_t rtcSetAlignment(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, enums::alignment alignment) -> int16_t {
        // Scripts can pass a number beyond the last alignment. It is refused here, before the swap
        // and before the engine sees it.
        return alignment > enums::alignment::justify
                   ? RTC_FAILED
                   : text.ask(&RtcEntries::SetAlignment, other_alignment(static_cast<int32_t>(alignment)));
    });
}

uint32_t rtcGetSpacing(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text) {
        // Unlike alignments, spacings need no translation: the engine's number is cast as it is,
        // and rtcSetSpacing passes it back the same way.
        return static_cast<enums::spacing>(text.ask(&RtcEntries::GetSpacing));
    });
}

uint32_t rtcSetSpacing(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, enums::spacing spacing) -> int16_t {
        // The last spacing the engine is asked to set is spacing2; higher numbers fail here.
        return spacing > enums::spacing::spacing2
                   ? RTC_FAILED
                   : text.ask(&RtcEntries::SetSpacing, static_cast<int32_t>(spacing));
    });
}

// The switch has no default, so a number outside the enumeration leaves it and ends as None.
// Neither caller tests for that; the engine gets None and its answer is the result.
static RtcParagraphSetting setting_of(enums::paragraphsetting which) {
    switch (which) {
    case enums::paragraphsetting::indent: return RtcParagraphSetting::Indent;
    case enums::paragraphsetting::leftmargin: return RtcParagraphSetting::LeftMargin;
    case enums::paragraphsetting::rightmargin: return RtcParagraphSetting::RightMargin;
    }
    return RtcParagraphSetting::None;
}

uint32_t rtcGetParagraphSetting(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, enums::paragraphsetting which) {
        return text.ask(&RtcEntries::GetParagraphSetting, static_cast<int32_t>(setting_of(which)));
    });
}

uint32_t rtcSetParagraphSetting(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx,
                             [](FN_RICH_TEXT text, enums::paragraphsetting which, int32_t value) -> int16_t {
                                 return text.ask(&RtcEntries::SetParagraphSetting, setting_of(which), value);
                             });
}

uint32_t rtcGetText(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, FnNullable<enums::textstyle> style) {
        // The position in this array is the number of the text style: 0 asks GetTextBold, 5 asks
        // GetTextUnderline. The order therefore has to follow enums::textstyle, and a new style
        // belongs at its own number.
        static constexpr std::array ENTRIES = {
            &RtcEntries::GetTextBold,      &RtcEntries::GetTextItalic,      &RtcEntries::GetTextStrikeOut,
            &RtcEntries::GetTextSubscript, &RtcEntries::GetTextSuperscript, &RtcEntries::GetTextUnderline};
        const auto index = static_cast<size_t>(style.value);
        // The tests run from left to right, so the array is read only with an index from 0 to 5. A
        // null style, a number from 6 up and a missing entry all give false.
        return !style.null && index < ENTRIES.size() && text.ask_whether(ENTRIES[index]);
    });
}
