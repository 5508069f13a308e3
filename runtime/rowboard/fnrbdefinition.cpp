// The script functions that tell and change an object's definition.
#include "numbers/enums.h"
#include "rowboard/fnrbcall.h"

namespace {

// The engine's answer is only lent, so it is joined into a new text before free_answer is sent for
// the same object. Swapping the two steps would read a text that the engine has already given up.
template <class Position>
uint32_t ask(COB_THIS* ctx, Position position) {
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object, const char16_t* text) {
        const FnNewText answer = fn_join(ctx, {fn_rb_lent(fn_rb(position, object, text))});
        fn_rb(rbpos::free_answer, object);
        return answer;
    });
}

// Measure and fetch must be about the same text of the column, because the length from the first
// decides how much room the second gets.
template <class Measure, class Fetch>
uint32_t column_text(COB_THIS* ctx, Measure measure, Fetch fetch) {
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object, RbColumn column) {
        return fn_rb_text(ctx, measure, fetch, object, column);
    });
}

} // namespace

// clang-format off
FN_RB_FORWARD(fnClearValues,        int16_t, clear_values,   sign,  -1)
FN_RB_FORWARD(fnSetBorderStyle,     int16_t, set_border,     sign,   1)
FN_RB_FORWARD(fnSetFormat,          int16_t, set_format,     sign,  -1)
FN_RB_FORWARD(fnSetTabOrder,        int16_t, set_tab_order,  neg,   -1)
FN_RB_FORWARD(fnSetValidate,        int16_t, set_rule,       sign,  -1)
FN_RB_FORWARD(fnSetValue,           int16_t, set_code_value, sign,  -1)
FN_RB_FORWARD(fnrbSetCultureFormat, int16_t, set_culture,    as_is,  0)
// clang-format on

uint32_t fnrbDescribe(COB_THIS* ctx, uint32_t) {
    return ask(ctx, rbpos::describe);
}

uint32_t fnrbModify(COB_THIS* ctx, uint32_t) {
    return ask(ctx, rbpos::modify);
}

uint32_t fnrbGetMessageText(COB_THIS* ctx, uint32_t) {
    // Unlike the answers in ask, this lent text isn't handed back with free_answer.
    return fn_rb_call(ctx, u"",
                      [](RbHandle object) { return fn_rb_lent(fn_rb(rbpos::message_text, object)); });
}

uint32_t fnrbSetPosition(COB_THIS* ctx, uint32_t) {
    // A status of 0 becomes 1 for the script, and every other status passes unchanged, so -1 stays
    // -1.
    return fn_rb_forward<int16_t>(ctx, rbpos::set_position,
                                  [](RbStatus status) { return status ? status : 1; });
}

uint32_t fnGetBorderStyle(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, enums::border{}, [](RbHandle object, RbColumn column) {
        const int32_t style = fn_rb(rbpos::border, object, column);
        // A negative style isn't a border, so the script gets null for it and the cast sees only
        // values from 0 up.
        return style < 0 ? std::nullopt : std::optional(static_cast<enums::border>(style));
    });
}

uint32_t fnGetFormat(COB_THIS* ctx, uint32_t) {
    return column_text(ctx, rbpos::format_length, rbpos::format);
}

uint32_t fnGetValidate(COB_THIS* ctx, uint32_t) {
    return column_text(ctx, rbpos::rule_length, rbpos::rule);
}

uint32_t fnGetValue(COB_THIS* ctx, uint32_t) {
    // A code value is found by column and index together, so both go to the measuring call and the
    // fetching call alike.
    return fn_rb_call(ctx, FnNewText{}, [&](RbHandle object, RbColumn column, int32_t index) {
        return fn_rb_text(ctx, rbpos::code_value_length, rbpos::code_value, object, column, index);
    });
}
