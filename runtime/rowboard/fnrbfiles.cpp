// The script functions that import rows, save them as files and print them.
#include "numbers/enums.h"
#include "ole/kxroi.h"
#include "rowboard/fnrbcall.h"

namespace {

// --- Importing ---------------------------------------------------------------------------------------------

// The class references of a compiled group begin with these bits, and one of them may stand for the type.
bool is_file_type(FnValue argument) {
    // Only the top two bits are compared: 0x8005 gives 0x8000 and matches, while 0xC005 gives
    // 0xC000 and doesn't.
    constexpr uint16_t KIND_BITS = 0xC000, GROUP_REFERENCE = 0x8000;
    return argument.type() == type_id(enums::saveastype{}) ||
           (argument.type() & KIND_BITS) == GROUP_REFERENCE;
}

// Without a type, a file is judged by its name and the other sources are read as text. With one, a
// file becomes a TypedFile, so File with csv gives TypedFile and Csv, while Clipboard with
// saveastype7 is Refused.
RbImport import_of(RbImportSource from, std::optional<enums::saveastype> type) {
    using enum enums::saveastype;
    // Worked out first, because `from` is overwritten below and the last test still has to know a
    // file.
    const bool is_file = from == RbImportSource::File;
    if (!type)
        return {.from = from, .type = is_file ? RbImportType::ByName : RbImportType::Text};
    from = is_file ? RbImportSource::TypedFile : from;
    switch (*type) {
    case text: return {.from = from, .type = RbImportType::Text};
    case csv: return {.from = from, .type = RbImportType::Csv};
    case xml: return {.from = from, .type = RbImportType::Xml};
    default: break;
    }
    if (is_file && (type == saveastype7 || type == saveastype8))
        return {.from = from, .type = RbImportType::Other};
    // A refusal is no error here. import_rows goes on reading arguments and hands it to the engine
    // like other options.
    return {.from = RbImportSource::Refused};
}

// The arguments are read strictly from left to right, and each read moves on to the next, so the
// order of these statements is the order of the script's parameters.
uint32_t import_rows(COB_THIS* ctx, RbImportSource from) {
    constexpr int32_t NULL_TYPE = -3;
    FnRbArguments in(ctx);
    std::optional<enums::saveastype> type;
    // The type is optional and comes first, so it is only peeked at until it proves to be one.
    // Otherwise the argument stays for the reads that follow.
    if (in.has_more() && is_file_type(in.peek())) {
        // A null type ends the call at once with its own code, before the source or the range is
        // read.
        if (in.peek().is_null())
            return fn_return(ctx, NULL_TYPE);
        type = in.next<enums::saveastype>();
    }
    // import_of changes its own copy of `from`, so the tests for File below also hold for a file
    // with a type.
    RbImport options = import_of(from, type);
    if (from == RbImportSource::String)
        options.source = in.next<const char16_t*>();
    else if (from == RbImportSource::File)
        options.source = in.next<FnNullable<const char16_t*>>().value;

    // The default is used only when the arguments have run out.
    const auto next_column = [&](RbColumn absent) {
        return in.has_more() ? static_cast<RbColumn>(in.next<int32_t>()) : absent;
    };
    // A row left out keeps the default that RbImport came with.
    options.first_row = in.next<std::optional<int32_t>>().value_or(options.first_row);
    options.last_row = in.next<std::optional<int32_t>>().value_or(options.last_row);
    // The first column is read as an RbColumn, which needs the engine object to look up a name.
    // The other two are plain numbers.
    if (in.has_more() && in.object)
        options.first_column = in.next<RbColumn>();
    options.last_column = next_column(options.last_column);
    options.first_destination = next_column(options.first_destination);
    // Tested only after the last argument is read, so that a null anywhere in the list counts.
    if (!in.object || in.met_null())
        return fn_return(ctx, RB_FAILED, in.met_null());

    // An empty file name sends null in place of all the options, so the type and the range given
    // with it don't reach the engine.
    const bool asks = from == RbImportSource::File && !*options.source;
    return fn_return(ctx, fn_rb(rbpos::import_rows, in.object, asks ? nullptr : &options));
}

// --- Saving ------------------------------------------------------------------------------------------------

int32_t engine_type(enums::saveastype type, bool titles) {
    // The script's numbers run differently from the engine's. 3 becomes 4, 16 becomes 18 and 24
    // becomes 22, while 20 to 23 and those above 25 stay.
    constexpr int32_t LAST_OF_FIRST_RUN = 14, LAST_OF_SECOND_RUN = 19, FIRST_OF_THIRD_RUN = 24, LAST = 25;
    const auto value = static_cast<int32_t>(type);
    const int32_t code = value <= LAST_OF_FIRST_RUN                     ? value + 1
                         : value <= LAST_OF_SECOND_RUN                  ? value + 2
                         : value >= FIRST_OF_THIRD_RUN && value <= LAST ? value - 2
                                                                        : value;
    // The sign carries the titles: type 3 with titles is -4. This works for type 0 too, because it
    // has become 1 by then.
    return titles ? -code : code;
}

// A null one takes its default.
using Sign = FnNullable<const char16_t*>;

// Only a null takes the usual sign. An empty text is kept, so a script can ask for no quote at
// all.
const char16_t* or_else(const Sign& given, const char16_t* usual) {
    return given.null ? usual : given.value;
}

constexpr char16_t SEPARATOR[] = u"\t", QUOTE[] = u"\"", LINE_END[] = u"\r\n";

// With every argument left out, this saves as text with titles and gives the engine a null file
// name.
int16_t save_as(RbHandle object, std::optional<const char16_t*> file, std::optional<enums::saveastype> type,
                std::optional<bool> titles, std::optional<enums::encoding> encoding) {
    return fn_rb_sign(fn_rb(rbpos::save_as, object,
                            engine_type(type.value_or(enums::saveastype::text), titles.value_or(true)),
                            file.value_or(nullptr), fn_rb_encoding(encoding)));
}

int16_t save_as_ascii(RbHandle object, const char16_t* file, Sign separator, Sign quote, Sign line_end,
                      FnNullable<bool> flag) {
    return fn_rb_sign(fn_rb(rbpos::save_as_ascii, object, file, or_else(separator, SEPARATOR),
                            or_else(quote, QUOTE), or_else(line_end, LINE_END), flag.value));
}

// The encoding stands right after the file, ahead of the signs, in the script's call and the
// engine's alike.
int16_t save_as_formatted(RbHandle object, const char16_t* file, std::optional<enums::encoding> encoding,
                          Sign separator, Sign quote, Sign line_end, FnNullable<bool> flag) {
    return fn_rb_sign(fn_rb(rbpos::save_as_formatted, object, file, fn_rb_encoding(encoding),
                            or_else(separator, SEPARATOR), or_else(quote, QUOTE), or_else(line_end, LINE_END),
                            flag.value));
}

// --- Printing ----------------------------------------------------------------------------------------------

int16_t print(RbHandle object, std::optional<bool> cancel_box, std::optional<bool> dialog) {
    // On a server nobody could answer, so neither the box nor the dialog appears, whatever the
    // script asks for. Elsewhere the box is shown unless refused, and the dialog only on request.
    const bool has_user = !KXROI_IsServerHosted();
    const bool with_box = has_user && cancel_box.value_or(true);
    const int32_t answer = has_user && dialog.value_or(false)
                               ? fn_rb(rbpos::print_with_dialog, object, with_box)
                               : fn_rb(rbpos::print, object, with_box);
    // Only RB_FAILED is a failure; other answers, whatever their value, become 1.
    return answer == RB_FAILED ? -1 : 1;
}

} // namespace

uint32_t fnImportClipboard(COB_THIS* ctx, uint32_t) {
    return import_rows(ctx, RbImportSource::Clipboard);
}

uint32_t fnImportString(COB_THIS* ctx, uint32_t) {
    return import_rows(ctx, RbImportSource::String);
}

uint32_t fnImportFile(COB_THIS* ctx, uint32_t) {
    // The check comes before any argument is read. A forbidden call ends with 0 and never reaches
    // the engine.
    return fn_is_forbidden(ctx, u"ImportFile") ? 0 : import_rows(ctx, RbImportSource::File);
}

uint32_t fnSaveAs(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SaveAs") ? 0 : fn_rb_call(ctx, -1, save_as);
}

uint32_t fnSaveAsAscii(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SaveAsAscii") ? 0 : fn_rb_call(ctx, -1, save_as_ascii);
}

uint32_t fnSaveAsFormattedText(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SaveAsFormattedText") ? 0 : fn_rb_call(ctx, -1, save_as_formatted);
}

uint32_t fnrbPrint(COB_THIS* ctx, uint32_t) {
    return fn_rb_is_forbidden(ctx, FN_RB_NO_OUTPUT, u"Print") ? 0 : fn_rb_call(ctx, -1, print);
}

uint32_t fnrbPrintCancel(COB_THIS* ctx, uint32_t) {
    // Cancelling has a restriction of its own, apart from the one that fnrbPrint asks about.
    return fn_rb_is_forbidden(ctx, FN_RB_NO_PRINT_CANCEL, u"PrintCancel")
               ? 0
               : fn_rb_forward<int16_t>(ctx, rbpos::cancel_print, fn_rb_sign);
}
