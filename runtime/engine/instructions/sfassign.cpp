// Assignments, compound assignments, increments and decrements.
//
// The lower slot names the target, and the first operand says how. Texts, blobs, dates and arrays change
// their owner; numbers are copied.
#include "classes/instances/obobjloc.h"
#include "classes/types/obenum.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "engine/calls/rtargs.h"
#include "engine/instructions/sfappend.h"
#include "engine/loop/rtengine.h"
#include "engine/operators/otany.h"
#include "engine/operators/otanynumber.h"
#include "groups/loading/obgrptab.h"
#include "h/obremote.h"
#include "numbers/errors.h"

namespace {

// --- The two kinds of target -------------------------------------------------------------------------------

// Calls `store` with the cell or the packet, and pops the instruction's slots only then: a store can run
// scripts and the collector. No target is what an error leaves that was ignored, or a script that destroyed
// the instance.
template <uint32_t SLOTS, class Store>
uint32_t with_target(COB_THIS* ctx, uint16_t mode, Store store) {
    const OBDATA target = sf_slot(ctx, SLOTS)->node;
    if (!target.value) [[unlikely]] {
        const uint32_t result = rt_error(ctx, errors::null_object);
        rt_cut_eval_stack(ctx, rt_stack_depth(ctx) - SLOTS);
        return result;
    }
    const uint32_t result =
        mode == SF_DIRECT || sf_leads_to_cell(target) ? store(target.cell) : store(target.packet);
    if (target.cell == &sf_slot(ctx, SLOTS)->node) [[unlikely]] // in place of an element that isn't there
        ot_free_out_node(ctx, target.cell);
    ctx->stack_top -= SLOTS; // What ends with the target's instance may be the value.
    sf_let_go(ctx, ctx->stack_top);
    if (mode == SF_ENDING_PACKET && target.slot.flags & OB_SLOT_OWNS_PACKET)
        ot_free_refpak(ctx, target.packet);
    return result;
}

template <class Target>
constexpr bool is_packet = std::is_same_v<Target, OB_REFPAK>;

// The cell to read. A value that it still shares with its group's constants becomes its own.
OBDATA* cell_of(COB_THIS* ctx, OBDATA* cell, uint16_t group) {
    if (cell && cell->storage() == OB_KIND_CONSTANT) [[unlikely]]
        ot_resolve_const_node(ctx, group == OB_NO_GROUP ? ctx->curr_group : ob_group_data(ctx, group), cell);
    return cell;
}
OBDATA* cell_of(COB_THIS* ctx, OB_REFPAK* packet, uint16_t group) {
    return cell_of(ctx, ot_packet_cell(ctx, packet), group);
}

// --- Numbers -----------------------------------------------------------------------------------------------

// Only damaged code takes a cell for a number that keeps its value otherwise.
template <OB_VALUE_TYPE TYPE>
bool suits(COB_THIS* ctx, const OBDATA* cell) {
    const bool is_suited = sf_is_in_room(TYPE)
                               ? cell->type == TYPE
                               : cell->storage() != OB_KIND_POINTER && cell->type != OB_BINARY;
    return (is_suited && !cell->is_array() && !cell->is_packet()) || sf_refuse(ctx, nullptr, nullptr);
}

template <OB_VALUE_TYPE TYPE>
void put(COB_THIS* ctx, OBDATA* cell, const OT_NUMBER<TYPE>& number, bool null) {
    if (!suits<TYPE>(ctx, cell)) [[unlikely]]
        return;
    if constexpr (TYPE == OB_DOUBLE) {
        ot_assign_lvalue_double(ctx, cell, number, null);
    } else if constexpr (TYPE == OB_LONGLONG) {
        ot_assign_lvalue_longlong(ctx, cell, number, null);
    } else if constexpr (TYPE == OB_DEC) {
        ot_assign_lvalue_dec(ctx, cell, &number, null);
    } else {
        cell->value = sf_value_word(number);
        cell->flags = static_cast<uint16_t>((cell->flags & ~OB_NULL) | null);
    }
}

template <OB_VALUE_TYPE TYPE>
void put(COB_THIS* ctx, OB_REFPAK* packet, const OT_NUMBER<TYPE>& number, bool null) {
    OB_VALUE_SLOT value;
    sf_set_number<TYPE>(&value, number, null);
    ot_assign_ref_any(ctx, packet, &value.node);
}

template <OB_VALUE_TYPE TYPE>
uint32_t assign_number(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OBDATA* value = &sf_slot(ctx)->node;
    return with_target<2>(ctx, operands[0], [=](auto* target) {
        put<TYPE>(ctx, target,
                  sf_is_in_room(TYPE) ? ot_any_number<TYPE>(ctx, value) : ot_read_number<TYPE>(ctx, value),
                  value->is_null());
        return 1u;
    });
}

// Also for truth values and characters: a packet is told the value's type.
uint32_t assign_enum(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OB_VALUE_SLOT* value = sf_slot(ctx);
    if (value->node.storage() == OB_KIND_POINTER && !value->node.is_null()) [[unlikely]]
        return sf_refuse(ctx, nullptr, nullptr);
    return with_target<2>(ctx, operands[0], [=]<class Target>(Target* target) {
        if constexpr (is_packet<Target>)
            ot_assign_ref_enum(ctx, target, sf_number<OB_UINT>(value), value->node.is_null(),
                               value->node.type);
        else
            put<OB_UINT>(ctx, target, sf_number<OB_UINT>(value), value->node.is_null());
        return 1u;
    });
}

// Unlike the operators', these results have overflowed only beyond the largest value: for a double, when
// finite operands give an infinite one.
template <OT_OPERATOR OP, class Number>
OT_RESULT<Number> combined(const Number& a, const Number& b) {
    if constexpr (std::is_floating_point_v<Number>) {
        const double value = ot_unchecked<OP, double>(a, b);
        const bool is_new = std::is_same_v<Number, float> || (std::isfinite(a) && std::isfinite(b));
        const bool overflows = std::fabs(value) > std::numeric_limits<Number>::max() && is_new;
        return {static_cast<Number>(value), overflows ? errors::real_overflow : 0};
    } else {
        return ot_compute<OP>(a, b);
    }
}

template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t combine(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    using Number = OT_NUMBER<TYPE>;
    const OB_VALUE_SLOT* operand = sf_slot(ctx);
    return with_target<2>(ctx, operands[0], [=](auto* target) {
        const OBDATA* cell = cell_of(ctx, target, sf_slot(ctx, 2)->node.slot.group);
        if (!cell || !suits<TYPE>(ctx, cell))
            return 0u;
        const bool null = cell->is_null() || operand->node.is_null();
        OT_RESULT<Number> result = {};
        if (!null || (std::is_integral_v<Number> && !sf_is_in_room(TYPE)))
            result = combined<OP>(ot_read_number<TYPE>(ctx, cell), sf_number<TYPE>(operand));
        if (result.error && !rt_error(ctx, result.error))
            return 0u;
        if (!result.error || TYPE != OB_DEC) // a decimal that overflows has no value to store
            put<TYPE>(ctx, target, result.value, null);
        return 1u;
    });
}

// A null target stays null; the bits of one that lies in its cell count on all the same.
template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t step(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return with_target<1>(ctx, operands[0], [=](auto* target) {
        const OBDATA* cell = cell_of(ctx, target, sf_slot(ctx)->node.slot.group);
        if (!cell || !suits<TYPE>(ctx, cell))
            return 0u;
        if (sf_is_in_room(TYPE) && cell->is_null())
            return 1u;
        const auto [value, error] = combined<OP>(ot_read_number<TYPE>(ctx, cell), ot_cast<TYPE, OB_INT>(1));
        if (TYPE == OB_DEC && error)
            return rt_error(ctx, error);
        put<TYPE>(ctx, target, value, cell->is_null());
        return 1u;
    });
}

// Behind a packet a copy is changed and stored, so that the instance learns of it.
template <uint32_t (*STEP)(COB_THIS*, OBDATA*)>
uint32_t step_any(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return with_target<1>(ctx, operands[0], [=]<class Target>(Target* target) {
        OBDATA* cell = cell_of(ctx, target, sf_slot(ctx)->node.slot.group);
        if (!cell)
            return 0u;
        if constexpr (is_packet<Target>) {
            if (ot_type_attr(cell->type) == OT_ATTR_NUMBER && !cell->is_array()) {
                OB_VALUE_SLOT copy;
                copy.node = *cell;
                if (const void* data = ot_node_data(ctx, cell))
                    copy.node.data = std::memcpy(copy.room, data, ob_type_info(cell->type).data_size);
                const uint32_t result = STEP(ctx, &copy.node);
                if (result == 1)
                    ot_assign_ref_any(ctx, target, &copy.node);
                return result;
            }
        }
        return STEP(ctx, cell);
    });
}

// --- Values that change their owner ------------------------------------------------------------------------

// `store` is given the target and the value, which no longer refers to a constant. What it doesn't take is
// freed.
template <class Store>
uint32_t hand_over(COB_THIS* ctx, uint16_t mode, Store store) {
    OBDATA* value = &sf_slot(ctx)->node;
    if (value->storage() == OB_KIND_CONSTANT && !value->is_null())
        ot_resolve_const_node(ctx, ctx->curr_group, value);
    return with_target<2>(ctx, mode, [=](auto* target) {
        store(target, value);
        if (value->value && !value->is_object())
            ot_free_out_node(ctx, value);
        return 1u;
    });
}

// An instance is handed all three kinds of date and time as a TIME.
template <OB_VALUE_TYPE TYPE>
uint32_t assign_data(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return hand_over(ctx, operands[0], [=]<class Target>(Target* target, OBDATA* value) {
        if constexpr (is_packet<Target>) {
            if (target->type != OB_ANY && (value->is_null() || sf_holds<SF_DATA<TYPE>>(sf_slot(ctx))))
                value->type = TYPE;
            ot_assign_ref_any(ctx, target, value);
        } else {
            ot_set_lvalue(ctx, OB_NO_GROUP, target, value, false);
        }
    });
}

// No update callback is called, and only an instance whose fields lie elsewhere is asked to store it.
uint32_t assign_array(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return hand_over(ctx, operands[0], [=]<class Target>(Target* target, OBDATA* value) {
        if constexpr (!is_packet<Target>)
            ot_set_lvalue(ctx, OB_NO_GROUP, target, value, false);
        else if (ob_is_remote(*target))
            ot_assign_ref_any(ctx, target, value);
        else if (OBDATA* cell = ot_packet_cell(ctx, target))
            ot_set_lvalue(ctx, OB_NO_GROUP, cell, value, false);
    });
}

// The second operand is the type that the target is declared with, which its cell knows better.
uint32_t assign_any(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OBDATA& source = sf_slot(ctx)->node;
    ob_name_enum_class(&source, source.slot.group);
    return hand_over(ctx, operands[0], [=]<class Target>(Target* target, OBDATA* value) {
        if constexpr (is_packet<Target>)
            ot_assign_ref_any(ctx, target, value);
        else
            ot_set_lvalue(ctx, OB_NO_GROUP, target, value, false);
    });
}

// --- Instances ---------------------------------------------------------------------------------------------

// A structure that is assigned to itself is replaced by its copy, and couldn't end while the slot still had
// it. False without memory.
template <class Target>
bool copy_own_value(COB_THIS* ctx, Target* target) {
    OBDATA& value = sf_slot(ctx)->node;
    if (!value.instance || !value.is_object() || !ob_is_rtinst_autoinstantiate(ctx, value.instance))
        return true;
    const OBDATA* cell = nullptr;
    if constexpr (!is_packet<Target>)
        cell = target;
    else if (!ob_is_remote(*target))
        cell = ot_packet_cell(ctx, target);
    if (cell && cell->is_object() && cell->instance == value.instance)
        value.instance = ob_copy_rtinst(ctx, value.instance);
    return value.instance;
}

// A packet checks the class in any case; only the checked assignment fails with its store.
template <bool CHECKED>
uint32_t assign_instance(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OBDATA& value = sf_slot(ctx)->node;
    if (value.value && !value.is_null() && !value.is_object()) [[unlikely]]
        return sf_refuse(ctx, nullptr, nullptr);
    const auto outcome = [ctx](uint32_t is_stored) -> uint32_t {
        if (!is_stored) [[unlikely]]
            rt_discard_if_unheld(ctx, sf_slot(ctx));
        return is_stored || !CHECKED;
    };
    return with_target<2>(ctx, operands[0], [&]<class Target>(Target* target) -> uint32_t {
        if (!copy_own_value(ctx, target)) [[unlikely]]
            return rt_error(ctx, errors::out_of_memory);
        if constexpr (is_packet<Target>)
            return outcome(ot_assign_ref_obinst(ctx, target, value.instance, value.is_null(), value.type));
        else if (!target->is_object() && !ot_is_any(target) && target != &sf_slot(ctx, 2)->node) [[unlikely]]
            return sf_refuse(ctx, nullptr, nullptr);
        else if (CHECKED || operands[0] != SF_DIRECT) // the cell may stand for a packet
            return outcome(ot_assign_lvalue_class_value(ctx, target, value.instance, value.is_null(),
                                                        sf_slot(ctx, 2)->node.slot.group));
        else
            return ot_assign_lvalue_obinst(ctx, target, value.instance, value.is_null());
    });
}

} // namespace

void sf_enter_assign_handlers(RT_HANDLERS& table) {
#define SUMS(NAME, TYPE)                                                                                     \
    table[SM_ASSIGN_##NAME] = assign_number<TYPE>;                                                           \
    table[SM_ADDASSIGN_##NAME] = combine<OT_ADD, TYPE>;                                                      \
    table[SM_SUBASSIGN_##NAME] = combine<OT_SUB, TYPE>;                                                      \
    table[SM_INCR_##NAME] = step<OT_ADD, TYPE>;                                                              \
    table[SM_DECR_##NAME] = step<OT_SUB, TYPE>;
#define PRODUCT(NAME, TYPE) table[SM_MULTASSIGN_##NAME] = combine<OT_MULT, TYPE>;
    SF_NUMBER_TYPES(SUMS)
    SF_INTEGER_TYPES(PRODUCT)
    SF_FRACTION_TYPES(PRODUCT)

    table[SM_ASSIGN_ENUM] = assign_enum;
    table[SM_ASSIGN_STRING] = assign_data<OB_STRING>;
    table[SM_ASSIGN_TIME] = assign_data<OB_TIME>;
    table[SM_ASSIGN_BLOB] = assign_data<OB_BINARY>;
    table[SM_ASSIGN_ARRAY] = assign_array;
    table[SM_ASSIGN_ANY] = assign_any;
    table[SM_ASSIGN_OBINST] = assign_instance<false>;
    table[SM_ASSIGN_ANCESTOR] = assign_instance<true>;
    table[SM_INCR_ANY] = step_any<ot_incr_any>;
    table[SM_DECR_ANY] = step_any<ot_decr_any>;
}
