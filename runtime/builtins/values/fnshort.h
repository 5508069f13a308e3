// The short road to the commonest functions on texts, dates and times: it reads the slots that a step of the
// loop has filled, and leaves the result in a slot. It takes the plain case only, where all arguments are of
// just the declared types and none is null; any other call goes by way of engine/calls/fncall.h. Both roads
// share the function's body, a lambda without captures.
#pragma once

#include "core/context/obmemory.h"
#include "core/values/ottext.h"
#include "engine/calls/fncall.h"
#include "engine/instructions/sfnumber.h"
#include "engine/instructions/sfpush.h"
#include "engine/loop/rttextcells.h"
#include "h/kxpure.h"

class FnShortArguments {
public:
    FnShortArguments(COB_THIS* ctx, const OB_VALUE_SLOT* slots, uint32_t count)
        : ctx_(ctx), next_(slots), end_(slots + count) {}

    template <class T>
    T next() {
        return read(std::type_identity<T>());
    }
    bool were_plain() const { return are_plain_ && next_ == end_; }

private:
    // Null when there is none of just that form.
    const OBDATA* take(bool (*is_plain)(const OBDATA*)) {
        const OBDATA* cell = next_ != end_ ? &(next_++)->node : nullptr;
        if (cell && is_plain(cell)) [[likely]]
            return cell;
        are_plain_ = false;
        return nullptr;
    }

    const char16_t* read(std::type_identity<const char16_t*>) {
        const OBDATA* cell = take(rt_holds_text);
        return cell ? cell->text : u"";
    }
    FnText read(std::type_identity<FnText>) {
        const char16_t* text = next<const char16_t*>();
        return {text, ot_text_length(ctx_, text)};
    }
    template <uint16_t TYPE, uint16_t FLAGS>
    static bool holds_word(const OBDATA* value) {
        constexpr uint16_t SHAPE = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
        return value->type == TYPE && (value->flags & SHAPE) == (FLAGS & SHAPE) && !value->is_packet();
    }
    int32_t read(std::type_identity<int32_t>) {
        const OBDATA* cell = take(holds_word<OB_LONG, OB_NEW_LONG>);
        return cell ? static_cast<int32_t>(cell->value) : 0;
    }
    int16_t read(std::type_identity<int16_t>) {
        const OBDATA* cell = take(holds_word<OB_INT, OB_NEW_WORD>);
        return cell ? static_cast<int16_t>(cell->value) : int16_t{0};
    }
    ShrDateTime read(std::type_identity<ShrDateTime>) {
        const OBDATA* cell = take(rt_holds_moment);
        ShrDateTime moment = {};
        if (cell)
            std::memcpy(&moment, cell->data, sizeof moment); // constants lie at any address
        return moment;
    }
    // A text, date or time.
    FnValue read(std::type_identity<FnValue>) {
        return {ctx_,
                take([](const OBDATA* value) { return rt_holds_text(value) || rt_holds_moment(value); })};
    }
    FnNullable<ShrDateTime> read(std::type_identity<FnNullable<ShrDateTime>>) {
        return {next<ShrDateTime>(), false};
    }
    FnNullable<int16_t> read(std::type_identity<FnNullable<int16_t>>) { return {next<int16_t>(), false}; }
    FnNullable<int32_t> read(std::type_identity<FnNullable<int32_t>>) { return {next<int32_t>(), false}; }
    template <class T>
    std::optional<T> read(std::type_identity<std::optional<T>>) {
        return next_ != end_ ? std::optional(next<T>()) : std::nullopt;
    }
    // Taken for lacking: one that is given stays unread, and then the arguments aren't plain.
    FnNullable<bool> read(std::type_identity<FnNullable<bool>>) { return {false, true}; }

    COB_THIS* ctx_;
    const OB_VALUE_SLOT* next_;
    const OB_VALUE_SLOT* end_;
    bool are_plain_ = true;
};

template <FnNumber Number>
bool fn_give(COB_THIS*, OB_VALUE_SLOT* result, Number number) {
    sf_set_number<FN_NUMBER_TYPE<Number>>(result, number, false);
    return true;
}
template <class Number>
bool fn_give(COB_THIS* ctx, OB_VALUE_SLOT* result, FnNullable<Number> number) {
    return !number.null && fn_give(ctx, result, number.value);
}
template <OB_VALUE_TYPE TYPE>
bool fn_give(COB_THIS*, OB_VALUE_SLOT* result, const FnMoment<TYPE>& moment) {
    sf_lend_room<ShrDateTime>(result, moment, TYPE);
    return true;
}
template <class T>
bool fn_give(COB_THIS* ctx, OB_VALUE_SLOT* result, const std::optional<T>& value) {
    return value && fn_give(ctx, result, *value);
}
inline bool fn_give(COB_THIS* ctx, OB_VALUE_SLOT* result, FnText text) {
    if (const char16_t* single = rt_single_unit(text)) {
        sf_set(result, single, OB_NEW_POINTER | OB_BORROWED, OB_STRING);
        return true;
    }
    const FnNewText copy = fn_new_text(ctx, text.size());
    if (!copy.text)
        return false;
    text.copy(copy.text, text.size());
    sf_set(result, copy.text, OB_NEW_POINTER, OB_STRING);
    return true;
}

template <class ConstBody>
bool fn_short(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    using Body = std::remove_const_t<ConstBody>;
    return [&]<class Result, class... Parameters>(Result (Body::*)(Parameters...) const) {
        FnShortArguments given(ctx, arguments, count);
        const std::tuple<Parameters...> values{given.next<Parameters>()...}; // braces keep the order
        return given.were_plain() && fn_give(ctx, result, std::apply(Body(), values));
    }(&Body::operator());
}

// Null for the others.
KX_SHORT_FUNCTION fn_short_on_texts(KX_BUILTIN_FUNCTION function, bool is_used_at_once);
KX_SHORT_FUNCTION fn_short_on_moments(KX_BUILTIN_FUNCTION function);
KX_SHORT_FUNCTION fn_short_on_blobs(KX_BUILTIN_FUNCTION function);
KX_SHORT_FUNCTION fn_short_to_moments(KX_BUILTIN_FUNCTION function);
