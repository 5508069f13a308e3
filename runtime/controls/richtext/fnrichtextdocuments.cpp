// Files, printing and preview of the rich text control.
#include "controls/richtext/fnrichtextcall.h"
#include "shr/text/shr_text.h"

using enums::encoding;
using enums::filetype;

// --- Files -------------------------------------------------------------------------------------------------

static filetype type_by_extension(FnText file) {
    constexpr std::pair<FnText, filetype> TYPES[] = {{u".txt", filetype::filetypetext},
                                                     {u".htm", filetype::filetypehtml},
                                                     {u".html", filetype::filetypehtml},
                                                     {u".doc", filetype::filetypedoc},
                                                     {u".pdf", filetype::filetypepdf}};
    // Without a dot rfind gives npos, which the min turns into the size, so substr gives an empty
    // extension instead of throwing. "notes.txt" gives ".txt"; "readme" gives nothing, matches no
    // row and counts as rich text.
    const FnText extension = file.substr(std::min(file.rfind(u'.'), file.size()));
    for (const auto& [known, type] : TYPES) {
        if (shr_names_equal(extension, known))
            return type;
    }
    return filetype::filetyperichtext;
}

// A type given by the script wins over the extension. Plain text is read as Ansi here, as the
// encoding argument exists only for saving.
static RtcFormat format_to_read(FnText file, std::optional<filetype> given) {
    switch (given.value_or(type_by_extension(file))) {
    case filetype::filetyperichtext: return RtcFormat::Rtf;
    case filetype::filetypehtml: return RtcFormat::Html;
    case filetype::filetypedoc: return RtcFormat::Doc;
    // The two ways to arrive here differ: a file that merely ends in .pdf is read as Rtf, while
    // filetypepdf named by the script is read as Ansi.
    case filetype::filetypepdf: return given ? RtcFormat::Ansi : RtcFormat::Rtf;
    default: return RtcFormat::Ansi;
    }
}

// An encoding that isn't listed, like encodingansi itself, ends as Ansi.
static RtcFormat text_format(encoding wanted) {
    switch (wanted) {
    case encoding::encodingutf16le: return RtcFormat::Utf16Le;
    case encoding::encodingutf8: return RtcFormat::Utf8;
    case encoding::encodingutf16be: return RtcFormat::Utf16Be;
    default: return RtcFormat::Ansi;
    }
}

// The encoding counts for plain text only; the other types ignore it. Rich text and unlisted types
// are written as Rtf.
static RtcFormat format_to_write(filetype type, encoding wanted) {
    switch (type) {
    case filetype::filetypetext: return text_format(wanted);
    case filetype::filetypehtml: return RtcFormat::Html;
    case filetype::filetypedoc: return RtcFormat::Doc;
    case filetype::filetypepdf: return RtcFormat::Pdf;
    default: return RtcFormat::Rtf;
    }
}

static int16_t insert_document(FN_RICH_TEXT text, FnText file, bool clears, std::optional<filetype> type) {
    return text.ask(&RtcEntries::InsertDocument, file.data(), clears, format_to_read(file, type));
}

// A type left out is taken from the extension and an encoding left out is ANSI. So "a.txt" alone
// is written as Ansi, and "a.pdf" as Pdf, which is a format of its own for writing though not for
// reading.
static int16_t save_document(FN_RICH_TEXT text, FnText file, std::optional<filetype> type,
                             std::optional<encoding> wanted) {
    return text.ask(
        &RtcEntries::SaveDocument, file.data(),
        format_to_write(type.value_or(type_by_extension(file)), wanted.value_or(encoding::encodingansi)));
}

// Since number is an FnNullable, a null one doesn't stop the call; its value is passed on without
// a test.
static int16_t insert_picture(FN_RICH_TEXT text, const char16_t* file, FnNullable<int16_t> number) {
    return text.ask(&RtcEntries::InsertPicture, file, number.value);
}

// The check for a forbidden function comes before the target is looked up, so the engine is not
// touched in that case. Of the three functions here, this one alone may go on to the row engine's
// window.
uint32_t rtcInsertDocument(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"InsertDocument")
               ? 1
               : fn_call_rich_text(ctx, insert_document, FN_FALLBACK::Rowboard);
}

uint32_t rtcSaveDocument(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SaveDocument") ? 1 : fn_call_rich_text(ctx, save_document);
}

uint32_t rtcInsertPicture(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"InsertPicture") ? 1 : fn_call_rich_text(ctx, insert_picture);
}

// --- Printing ----------------------------------------------------------------------------------------------

// The engine is first told to take up the current printer.
static uint32_t call_printing(COB_THIS* ctx, const auto& body) {
    // This has to be sent before the call below, because the body prints right inside it.
    ws_send(FN_RichTextWindow(ctx), WM_SETTINGCHANGE, 0, ws_address(u"windows"));
    return fn_call_rich_text(ctx, body);
}

// The request travels by address and the callers build it as a temporary. That works because the
// message is sent, not posted: the engine is done with it when ws_send returns.
static int16_t print(FN_RICH_TEXT text, const RichTextPrintRequest& request) {
    return static_cast<int16_t>(ws_send(text.window, RTC_PRINT, 0, ws_address(&request)));
}

uint32_t rtcPrint(COB_THIS* ctx, uint32_t) {
    return call_printing(ctx, [](FN_RICH_TEXT text, int16_t copies, FnNullable<const char16_t*> range,
                                 FnNullable<bool> collate, FnNullable<bool> cancel_dialog) {
        // Nulls get their defaults here: a null range becomes nullptr, a null collate means
        // collating, and a null cancel_dialog keeps the dialog. Only an explicit false sets
        // no_cancel_dialog.
        return print(text, {.page_range = range.null ? nullptr : range.value,
                            .copies = copies,
                            .collate = collate.null || collate.value,
                            .no_cancel_dialog = !cancel_dialog.null && !cancel_dialog.value});
    });
}

uint32_t rtcPrintEx(COB_THIS* ctx, uint32_t) {
    return call_printing(ctx, [](FN_RICH_TEXT text, bool cancel_dialog) {
        // The script says whether it wants the cancel dialog, the request whether to leave it out,
        // hence the negation. Range, copies and collation keep the defaults of the request.
        return print(text, {.no_cancel_dialog = !cancel_dialog, .print_dialog = true});
    });
}

// The macro takes the script's arguments from the signature of the entry and narrows the answer to
// int16_t.
FN_RICH_TEXT_FORWARD(rtcPageCount, int16_t, PageCount)

uint32_t rtcPreview(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text, bool wanted) -> int16_t {
        return text.ask(&RtcEntries::Preview, wanted);
    });
}

uint32_t rtcIsPreview(COB_THIS* ctx, uint32_t) {
    // ask_whether tests for the entry first, so an engine without it gives false and RTC_FAILED
    // isn't mistaken for a yes.
    return fn_call_rich_text(ctx, [](FN_RICH_TEXT text) { return text.ask_whether(&RtcEntries::IsPreview); });
}

uint32_t rtcShowHeadFoot(COB_THIS* ctx, uint32_t) {
    return fn_call_rich_text(
        ctx, [](FN_RICH_TEXT text, bool show, std::optional<FnNullable<bool>> header) -> int16_t {
            // A header argument that is left out counts as true.
            return text.ask(&RtcEntries::ShowHeadFoot, show, !header || header->value);
        });
}
