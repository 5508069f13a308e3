// The script functions that carry an object's changes or whole state in a blob or a text, and that share
// rows.
#include "rowboard/fnrbcall.h"

namespace {

// Its length of 6 is even, and the length check in FN_RowboardTextToState relies on that.
constexpr FnText STATE_TAG = u"KXBLOB";
constexpr FnText HEX_DIGITS = u"0123456789ABCDEF";

// Writes the tag and then two capital digits for each byte, the high half first. The bytes 1F and
// A0 become "KXBLOB1FA0", which has 6 + 2 * 2 = 10 characters.
FnNewText FN_RowboardStateToText(COB_THIS* ctx, FnBytes bytes) {
    // Counted in 64 bits, so that doubling the size of a large block can't wrap round to a small
    // number.
    const FnNewText made = fn_new_text(ctx, STATE_TAG.size() + 2 * uint64_t{bytes.size()});
    if (!made.text)
        return made;
    char16_t* end = std::ranges::copy(STATE_TAG, made.text).out;
    for (const uint8_t byte : bytes) {
        *end++ = HEX_DIGITS[byte >> 4];
        *end++ = HEX_DIGITS[byte & 0xF];
    }
    return made;
}

size_t FN_HexDigitValue(char16_t digit) {
    // A digit's place in HEX_DIGITS is its value. Small letters are raised first: "b" becomes "B"
    // and gives 11, while "g" isn't found and gives npos.
    return HEX_DIGITS.find(digit >= u'a' && digit <= u'f' ? digit - u'a' + u'A' : digit);
}

std::optional<std::string> FN_RowboardTextToState(FnText text) {
    // The tag alone is refused, so an empty state can't come from a text. As the tag is even, an
    // odd total means half a byte at the end: "KXBLOB1" has 7 characters.
    if (!text.starts_with(STATE_TAG) || text.size() == STATE_TAG.size() || text.size() % 2)
        return std::nullopt;
    std::string bytes;
    for (size_t index = STATE_TAG.size(); index < text.size(); index += 2) {
        const size_t high = FN_HexDigitValue(text[index]), low = FN_HexDigitValue(text[index + 1]);
        if (high == FnText::npos || low == FnText::npos)
            return std::nullopt;
        bytes += static_cast<char>(high << 4 | low);
    }
    return bytes;
}

// The variable gets the bytes that `get` has of the engine, in the form of its type.
RbStatus get_state(COB_THIS* ctx, FnRef variable, auto get) {
    char* block = nullptr;
    uint32_t size = 0;
    const RbStatus status = get(&block, &size);
    // Owned at once, so that the block is freed on each way out, after a failed status too. It has
    // to live until the variable is set from it.
    const PoolPtr<char> owned = ob_own(ctx, block);
    // The type that the variable holds already chooses the form. With another type or a size of 0
    // the variable stays unchanged, and the script still gets the engine's status.
    if (size && variable.value().type() == OB_BINARY)
        variable.set(FnBytes(block, size));
    else if (size && variable.value().type() == OB_STRING)
        variable.set(FN_RowboardStateToText(ctx, {block, size}));
    return status;
}

// A blob goes to `set` as it is, and a text is decoded first. A value of another type gives
// RB_FAILED, and a text that can't be decoded gives RB_DAMAGED without a call to `set`.
int16_t set_state(FnValue given, auto set) {
    if (given.type() != OB_STRING)
        return given.type() == OB_BINARY ? set(given.as<FnBytes>()) : RB_FAILED;
    const std::optional<std::string> bytes = FN_RowboardTextToState(given.as<FnText>());
    return bytes ? set(*bytes) : RB_DAMAGED;
}

} // namespace

uint32_t fnrbGetChanges(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, FnRef variable, const char16_t* cookie) {
        return get_state(ctx, variable, [&](char** bytes, uint32_t* size) {
            return fn_rb(rbpos::changes, object, bytes, size, cookie);
        });
    });
}

uint32_t fnrbGetFullState(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, FnRef variable) {
        return get_state(ctx, variable, [&](char** bytes, uint32_t* size) {
            return fn_rb(rbpos::full_state, object, bytes, size);
        });
    });
}

uint32_t fnSetChanges(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, FnValue given, std::optional<int16_t> resolution) {
        return set_state(given, [&](FnBytes bytes) {
            const RbStatus status =
                fn_rb(rbpos::set_changes, FN_RowboardEngineObject(ctx, self.instance), bytes.data(),
                      static_cast<uint32_t>(bytes.size()), resolution.value_or(0));
            // A success becomes 1 for the script and damaged data -1. The engine's other statuses
            // pass unchanged.
            return status == RB_DONE ? 1 : status == RB_DAMAGED ? -1 : status;
        });
    });
}

uint32_t fnSetFullState(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, FnValue given) {
        return set_state(given, [&](FnBytes bytes) {
            RbHandle made = 0;
            const RbStatus status = fn_rb(rbpos::set_full_state, FN_RowboardEngineObject(ctx, self.instance),
                                          bytes.data(), static_cast<uint32_t>(bytes.size()), ctx, &made);
            // When the engine makes a new object, the control must change over to it, and
            // FN_RowboardReplaceObject owns it from then on, even on a failure. With `made` at 0
            // there is nothing to replace, and the engine's status is the answer.
            return !made || FN_RowboardReplaceObject(ctx, self.instance, made) ? status : RB_FAILED;
        });
    });
}

uint32_t fnrbShareData(COB_THIS* ctx, uint32_t) {
    FnRbArguments in(ctx);
    OB_OBJECT* secondary = in.next<OB_OBJECT*>();
    // Tested before the secondary's engine object is looked up, so a null one is a script error
    // instead of a failed status.
    if (!secondary)
        rt_error(ctx, errors::null_object);
    const RbStatus status = fn_rb(rbpos::share, in.object, FN_RowboardEngineObject(ctx, secondary));
    return fn_return(ctx, static_cast<int16_t>(fn_rb_done(status)), in.met_null());
}

FN_RB_FORWARD(fnrbShareDataOff, int16_t, share_off, done, -1)
