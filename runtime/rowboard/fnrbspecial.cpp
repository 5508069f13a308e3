// The script functions for OLE, rich-text and ink columns, and for HTML. Our row engine has none of these,
// and leaves each of them its failure.
#include "numbers/enums.h"
#include "rowboard/fnrbcall.h"

namespace {

// The variable is written only after a success.
template <class Value, class Script = Value, class Position, class... Arguments>
int32_t fetch(FnRef variable, Position position, RbHandle object, Arguments... arguments) {
    // The engine writes its result through a pointer that comes after all other arguments, so a
    // position can be used here only if it takes its result last. `Value` must be the very type
    // that the engine writes.
    Value value = {};
    const RbStatus status = fn_rb(position, object, arguments..., &value);
    // The cast is where the engine's type becomes the script's. A size is written by the engine as
    // 32 bits and stored in the variable as 16.
    if (status >= 0)
        variable.set(static_cast<Script>(value));
    return status;
}

// For settings that need nothing but the object. The style also needs its kind, and therefore
// calls `fetch` itself.
template <class Value, class Script = Value, class Position>
uint32_t rich_text_setting(COB_THIS* ctx, Position position) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, FnRef variable) {
        return fetch<Value, Script>(variable, position, object);
    });
}

// Values past `last` become 0. The cast to an unsigned type catches negative ones with the same
// comparison: with a last value of 3, 2 stays 2, 4 gives 0, and -1 turns into 65535 and gives 0
// too.
int32_t up_to(uint16_t last, auto value) {
    return static_cast<uint16_t>(value) <= last ? static_cast<uint16_t>(value) : 0;
}

// The four ink functions answer through this, so that their results are treated and narrowed to 16
// bits in the same way.
int16_t ink_result(int32_t answer) {
    return static_cast<int16_t>(fn_rb_neg(answer));
}

} // namespace

// clang-format off
FN_RB_FORWARD(fnrbOleActivate,         int16_t, ole_activate,        sign,  -1)
FN_RB_FORWARD(fnrbSetHTMLAction,       int16_t, set_html_action,     as_is, -1)
FN_RB_FORWARD(fnrbSetRichTextColor,    int32_t, set_rich_text_color, as_is, -1)
FN_RB_FORWARD(fnrbSetRichTextSize,     int32_t, set_rich_text_size,  as_is, -1)
FN_RB_FORWARD(fnrbSetRichTextFaceName, int32_t, set_rich_text_face,  as_is, -1)
// clang-format on

// --- Rich text ---------------------------------------------------------------------------------------------

uint32_t fnrbGetRichTextStyle(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [](RbHandle object, enums::textstyle kind, FnRef variable) {
        // The kind goes before the result pointer that `fetch` appends. The engine writes a bool
        // here, so the variable gets a bool as well.
        return fetch<bool>(variable, rbpos::rich_text_style, object, static_cast<int32_t>(kind));
    });
}

uint32_t fnrbSetRichTextStyle(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1,
                      [](RbHandle object, int32_t first, int32_t second, int32_t third, int32_t fourth) {
                          // The engine takes six flags and the script gives four. The script's
                          // third and fourth become the engine's fifth and sixth, and the two
                          // between stay false: 1, 0, 1, 0 arrives as true, false, false, false,
                          // true, false. Any number other than 0 counts as true.
                          return fn_rb(rbpos::set_rich_text_style, object, first != 0, second != 0, false,
                                       false, third != 0, fourth != 0);
                      });
}

uint32_t fnrbGetRichTextColor(COB_THIS* ctx, uint32_t) {
    return rich_text_setting<int32_t>(ctx, rbpos::rich_text_color);
}

uint32_t fnrbGetRichTextSize(COB_THIS* ctx, uint32_t) {
    return rich_text_setting<int32_t, int16_t>(ctx, rbpos::rich_text_size);
}

uint32_t fnrbGetRichTextAlign(COB_THIS* ctx, uint32_t) {
    return rich_text_setting<int32_t, enums::alignment>(ctx, rbpos::rich_text_align);
}

uint32_t fnrbSetRichTextAlign(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [](RbHandle object, enums::alignment alignment) {
        return fn_rb(rbpos::set_rich_text_align, object, static_cast<int32_t>(alignment));
    });
}

uint32_t fnrbGetRichTextFaceName(COB_THIS* ctx, uint32_t) {
    return rich_text_setting<const char16_t*>(ctx, rbpos::rich_text_face);
}

// --- Ink ---------------------------------------------------------------------------------------------------

uint32_t fnResetInk(COB_THIS* ctx, uint32_t count) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, const char16_t* column, int32_t row) {
        // With a count of 0 the engine gets -1 for the row, whatever `row` holds.
        return ink_result(fn_rb(rbpos::reset_ink, object, column, count ? row : -1));
    });
}

uint32_t fnSaveInk(COB_THIS* ctx, uint32_t) {
    // The highest numbers that are passed on. A format of 4 or a mode of 3 reaches the engine as
    // 0.
    constexpr uint16_t LAST_FORMAT = 3, LAST_MODE = 2;
    return fn_rb_call(ctx, -1,
                      [](RbHandle object, const char16_t* column, int32_t row, const char16_t* file,
                         enums::inkpersistenceformat format, enums::inkcompressionmode mode) {
                          return ink_result(fn_rb(rbpos::save_ink, object, column, row, file,
                                                  up_to(LAST_FORMAT, format), up_to(LAST_MODE, mode)));
                      });
}

uint32_t fnSaveInkBlob(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [](RbHandle object, const char16_t* column, int32_t row, FnRef variable) {
        OB_BLOB* ink = nullptr;
        // The variable must already hold a blob. Its type is checked before the engine is called,
        // so that no blob is made that couldn't be stored; another type answers as a failure.
        const RbStatus status = variable.value().type() == OB_BINARY
                                    ? fn_rb(rbpos::save_ink_blob, object, column, row, &ink)
                                    : RB_FAILED;
        // The pointer decides whether the variable is written, not the status. Without a blob the
        // variable keeps its old value.
        if (ink)
            variable.set(FnNewBlob{ink});
        return ink_result(status);
    });
}

uint32_t fnSaveInkPicture(COB_THIS* ctx, uint32_t count) {
    // A full call has five arguments: column, row, file, format and mode.
    constexpr uint32_t WITH_MODE = 5;
    return fn_rb_call(ctx, -1,
                      [&](RbHandle object, const char16_t* column, int32_t row, const char16_t* file,
                          int32_t format, bool mode) {
                          // A call without the mode counts as one with true: four arguments give
                          // 1, since 4 < 5. With five the mode itself decides, and false gives 0.
                          return ink_result(fn_rb(rbpos::save_ink_picture, object, column, row, file, format,
                                                  int32_t{mode || count < WITH_MODE}));
                      });
}
