// The functions on numbers that have a short road, those that amounts and counts go through most, and
// ClassName.
#include "builtins/values/fnshort.h"

#include "classes/instances/obobjloc.h"
#include "engine/calls/rtargs.h"
#include "shr/values/shr_scan.h"
#include "shr/values/shr_small_decimal.h"

namespace {

// True for a slot with a plain value of just this type. The flags outside SHAPE are ignored, so
// they can't keep a value off the short road.
template <OB_VALUE_TYPE TYPE>
bool holds(const OB_VALUE_SLOT& slot) {
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    constexpr uint16_t FLAGS = TYPE == OB_INT ? OB_NEW_WORD : TYPE == OB_LONG ? OB_NEW_LONG : OB_NEW_POINTER;
    const bool is_of_type = slot.node.type == TYPE && (slot.node.flags & SHAPE) == (FLAGS & SHAPE);
    // Types that sf_is_in_room names must also lie in this very slot, because cut_places reads the
    // bytes straight from its room.
    return is_of_type && (!sf_is_in_room(TYPE) || ot_in_own_room(&slot.node));
}

template <bool ROUNDS>
bool cut_places(COB_THIS*, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    if (count != 2 || !holds<OB_DEC>(arguments[0]) || !holds<OB_INT>(arguments[1]))
        return false;
    const auto places = static_cast<int16_t>(arguments[1].node.value);
    // Left to the other road, where with_places answers a negative count with no value.
    if (places < 0)
        return false;
    ShrSmallDecimal number;
    // The small form is tried first, and either step may fail: the number may not load, or the cut
    // may not work out.
    if (number.load(arguments[0].room) && (ROUNDS ? number.round(places) : number.truncate(places))) {
        number.store(result->room);
    } else {
        // Starts again from the argument, which is still untouched, with the same functions that
        // fnRound and fnTruncate use.
        ShrDecimal large;
        std::memcpy(&large, arguments[0].room, sizeof large);
        (ROUNDS ? shr_dec_round : shr_dec_truncate)(&large, static_cast<uint32_t>(places));
        std::memcpy(result->room, &large, sizeof large);
    }
    sf_set(result, result->room, OB_NEW_POINTER, OB_DEC);
    return true;
}

template <OB_VALUE_TYPE TO>
bool convert(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    const OBDATA& first = arguments->node;
    // Text is taken only if shr_small_whole finds a whole number in it: "42" becomes 42, then
    // 42.0, then the target type. A double holds every int32_t exactly, so nothing is lost on the
    // way. Other text takes the long road.
    if (count == 1 && rt_holds_text(&first)) {
        const std::optional<int32_t> whole = shr_small_whole({first.text, ot_text_length(ctx, first.text)});
        if (whole)
            sf_set_number<TO>(result, ot_convert_number<OT_NUMBER<TO>>(static_cast<double>(*whole)), false);
        return whole.has_value();
    }
    const auto convert_from = [&]<OB_VALUE_TYPE FROM>() {
        if (!holds<FROM>(*arguments))
            return false;
        const auto number = sf_number<FROM>(arguments);
        // From double to double there is no narrowing that could catch an overflow, so it is
        // tested here and such a value refused.
        if constexpr (FROM == OB_DOUBLE && TO == OB_DOUBLE) {
            if (ot_overflows<double>(number))
                return false;
        }
        sf_set_number<TO>(result, ot_convert_number<OT_NUMBER<TO>>(number), false);
        return true;
    };
    // A slot has one type, so at most one of these matches; their order affects only the speed.
    return count == 1 &&
           (convert_from.template operator()<OB_DOUBLE>() || convert_from.template operator()<OB_LONG>() ||
            convert_from.template operator()<OB_DEC>() || convert_from.template operator()<OB_INT>());
}

// The names of the built-in types are always there, and only lent; that of a class is while it has instances.
template <bool MAY_BORROW>
bool name_class(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    const OBDATA& value = arguments->node;
    if (count != 1 || value.is_array() || value.is_packet() || value.is_null())
        return false;
    if (ob_is_class_type(value.type)) {
        const OB_OBJECT_LOCAL* instance = value.is_object() ? ob_as_local(value.instance) : nullptr;
        // Without a living instance there is no class to ask, so the call is refused.
        if (!instance || !instance->holderCount())
            return false;
        const char16_t* name = instance->runtimeClass()->name;
        // The instance may be gone before the name is read, and the name with it, so a result that
        // is kept needs its own copy.
        if (!MAY_BORROW)
            return fn_give(ctx, result, FnText(name));
        sf_set(result, name, OB_NEW_POINTER | OB_BORROWED, OB_STRING);
        return true;
    }
    const uint16_t type =
        value.type == OB_CHAR ? uint16_t{OB_STRING} : value.type; // as functions get characters
    const char16_t* name = ot_get_class_name(ctx, ctx->sys_group, type);
    sf_set(result, name, OB_NEW_POINTER | OB_BORROWED, OB_STRING);
    // A null name turns into false, and the call then counts as not taken although the slot has
    // been written.
    return name;
}

} // namespace

// Picks the short road for a function, or null if it has none. The flag says that the result is
// used before its source can go away; only ClassName and the functions on texts make use of it, to
// lend text instead of copying.
KX_SHORT_FUNCTION kx_short_builtin(KX_BUILTIN_FUNCTION function, bool is_used_at_once) {
    if (const KX_SHORT_FUNCTION on_blobs = fn_short_on_blobs(function))
        return on_blobs;
    if (function == fnClassName)
        return is_used_at_once ? name_class<true> : name_class<false>;
    const KX_SHORT_FUNCTION on_texts = fn_short_on_texts(function, is_used_at_once);
    const KX_SHORT_FUNCTION to_moments = fn_short_to_moments(function);
    return function == fnRound      ? cut_places<true>
           : function == fnTruncate ? cut_places<false>
           : function == fnInteger  ? convert<OB_INT>
           : function == fnLong     ? convert<OB_LONG>
           : function == fnDouble   ? convert<OB_DOUBLE>
           : function == fnDec      ? convert<OB_DEC>
           : on_texts               ? on_texts
           : to_moments             ? to_moments
                                    : fn_short_on_moments(function);
}
