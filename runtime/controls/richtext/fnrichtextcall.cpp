/*
 * Works out which window a rich text call acts on and fetches texts whose length was measured
 * beforehand. A target holds a window only when the engine knows it; with the fallback, the row
 * engine's window is tried before the object counts as foreign.
 */
#include "controls/richtext/fnrichtextcall.h"

#include "classes/queries/obclassinfo.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "rowboard/fnrowboard.h"

std::u16string FN_RICH_TEXT::filled(int32_t length, const std::function<void(char16_t*, uint32_t)>& fill) {
    if (length <= 0)
        return {};
    std::u16string text(length + size_t{1}, 0);
    fill(text.data(), static_cast<uint32_t>(text.size()));
    // If fill left no terminator, find gives npos and the text keeps length units. With a length
    // of 5 and "abc" written, it shrinks to 3.
    text.resize(std::min<size_t>(text.find(u'\0'), length));
    return text;
}

WsWindow FN_RichTextWindow(COB_THIS* ctx) {
    return FN_FIELDS{ctx, ctx->curr_instance}.long_value(fields::graphicobject::hwnd);
}

// A DataStore has no window in a field; it counts as having one once it has a data object.
FN_RICH_TEXT_TARGET FN_RichTextTarget(COB_THIS* ctx, FN_FALLBACK fallback) {
    OB_OBJECT* self = ctx->curr_instance;
    const bool is_store = self && ob_get_obinst_system_class(ctx, self) == classes::datastore;
    WsWindow window = is_store ? 0 : FN_RichTextWindow(ctx);
    if (is_store ? FN_FIELDS{ctx, self}.text(fields::datastore::dataobject).empty() : !window)
        return {{ctx, 0}};
    if (fallback == FN_FALLBACK::Rowboard && !FN_RichTextGetEngine(window))
        window = FN_RBGetHandle(ctx, self);
    const bool is_foreign = !FN_RichTextGetEngine(window);
    return {{ctx, is_foreign ? 0 : window}, is_foreign};
}
