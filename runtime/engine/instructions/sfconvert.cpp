// Conversions and copies. Each changes one slot in place; its first operand says how far below the top it is.
#include "core/values/ottext.h"
#include "engine/instructions/sfarray.h"
#include "engine/instructions/sfnumber.h"
#include "engine/loop/rttextcells.h"
#include "engine/operators/otany.h"
#include "numbers/errors.h"

#include <utility>

namespace {

// --- Numbers -----------------------------------------------------------------------------------------------

template <OB_VALUE_TYPE FROM, OB_VALUE_TYPE TO>
uint32_t convert_number(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const bool null = slot->node.is_null();
    // With a decimal on either side a null becomes a clean zero, and its leftover number is not
    // cast. Between other types the leftover is cast along: a null holding 7 stays null and holds
    // 7 in the new type.
    const bool is_cleared = null && (FROM == OB_DEC || TO == OB_DEC);
    // Copied out first, because sf_set_number writes to the same slot.
    const OT_NUMBER<FROM> number = sf_number<FROM>(slot);
    sf_set_number<TO>(slot, is_cleared ? OT_ZERO<OT_NUMBER<TO>> : ot_cast<TO, FROM>(number), null);
    // Only a floating-point source is checked after becoming a decimal, and the check gets the
    // original number as well. A null skips it and succeeds.
    if constexpr (TO == OB_DEC && std::is_floating_point_v<OT_NUMBER<FROM>>)
        return null || sf_check_decimal(ctx, slot, number);
    return 1;
}

// A conversion's types are read from its name in the list of opcodes.
constexpr std::string_view OPCODE_NAMES[] = {
#define RT_OPCODE(number, name, ...) #name,
#include "engine/instructions/rtopcodes.inc"
#undef RT_OPCODE
};

// OB_VOID for what is no number.
constexpr OB_VALUE_TYPE number_type(std::string_view name) {
// Unfolds to a chain of conditionals, one for each number type, that ends in OB_VOID when no name
// matches.
#define MATCH(NAME, TYPE) name == #NAME ? TYPE:
    return SF_NUMBER_TYPES(MATCH) OB_VOID;
}

// SM_CNV_STRING_TO_CHAR loses its prefix and becomes STRING_TO_CHAR; the infix lies at 6, so the
// parts are STRING, from 0, and CHAR, from 6 + 4 = 10. A name without the prefix gives a pair of
// zeros, which has to mean OB_VOID for the test in enter_if_number_conversion.
constexpr std::pair<OB_VALUE_TYPE, OB_VALUE_TYPE> converted_types(std::string_view name) {
    constexpr std::string_view PREFIX = "SM_CNV_", INFIX = "_TO_";
    if (!name.starts_with(PREFIX))
        return {};
    name.remove_prefix(PREFIX.size());
    const size_t infix = name.find(INFIX);
    return {number_type(name.substr(0, infix)), number_type(name.substr(infix + INFIX.size()))};
}

// The index serves both as the place in the list of names and as the opcode, so the list must be
// in the order of the opcode numbers, without gaps. For other names the branch is discarded at
// compile time, and no convert_number is made for OB_VOID.
template <size_t OPCODE>
void enter_if_number_conversion(RT_HANDLERS& table) {
    constexpr auto types = converted_types(OPCODE_NAMES[OPCODE]);
    if constexpr (types.first != OB_VOID && types.second != OB_VOID)
        table[OPCODE] = convert_number<types.first, types.second>;
}

// --- Strings, characters and arrays of them ----------------------------------------------------------------
// The second operand of a conversion from a string says whether to free it.

uint32_t string_to_character(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    // Copied before the string may be freed. An empty string yields its terminator, so the
    // character is 0.
    const char16_t first = *sf_text(ctx, slot);
    if (operands[1])
        ot_free_val_ptr(ctx, &slot->node);
    // The null mark is or'ed in as 0 or 1, which relies on its flag being the lowest bit.
    sf_set(slot, uint64_t{first}, OB_NEW_WORD | slot->node.is_null(), OB_CHAR);
    return 1;
}

uint32_t character_to_string(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const bool null = slot->node.is_null();
    const char16_t unit = sf_number<OB_UINT>(slot);
    // If rt_single_unit has a text for this unit, the slot only borrows it: nothing is allocated,
    // and freeing the slot later leaves that text alone. Other units get a new string below.
    if (const char16_t* single = null ? nullptr : rt_single_unit({&unit, 1})) {
        sf_set(slot, single, OB_NEW_POINTER | OB_BORROWED, OB_STRING);
        return 1;
    }
    const char16_t* text = null ? nullptr : ot_get_string_from_char(ctx, unit);
    return sf_set_new_data(ctx, slot, text, null, OB_STRING);
}

// A null string gives an array that isn't null. The bounded one pops its lower bound and then the upper one.
template <bool BOUNDED>
uint32_t string_to_array(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // Found before the bounds are popped, so the depth counts them: a string right under its two
    // bounds is at depth 3.
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    OBDATA characters;
    if constexpr (BOUNDED) {
        OB_BOUNDS bounds;
        bounds.lower = sf_number<OB_LONG>(sf_pop(ctx));
        bounds.upper = sf_number<OB_LONG>(sf_pop(ctx));
        ot_create_bounded_chararray_from_string(ctx, sf_text(ctx, slot), &bounds, &characters);
    } else {
        ot_create_chararray_from_string(ctx, sf_text(ctx, slot), &characters);
    }
    // Freed only now, since the array was built from its text.
    if (operands[1])
        ot_free_val_ptr(ctx, &slot->node);
    // Set even when no array came back, so the slot no longer points to a string that may just
    // have been freed.
    sf_set(slot, characters.array, characters.flags, OB_CHAR);
    return characters.array ? 1 : rt_error(ctx, errors::out_of_memory);
}

uint32_t array_to_string(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    const bool null = slot->node.is_null();
    // A null array makes no string. The null mark is handed on separately, so that a missing text
    // can be told from a null.
    const char16_t* text = null ? nullptr : ot_get_string_from_chararray(ctx, sf_array(slot->node));
    return sf_set_new_data(ctx, slot, text, null, OB_STRING);
}

// --- Copies ------------------------------------------------------------------------------------------------
// The slot gets a block of its own, wherever its data was. One that is null or has no data stays as it is.

template <OB_VALUE_TYPE TYPE>
uint32_t copy(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx, operands[0]);
    // Numbers that live in the slot are copied from its room, other data from where the slot
    // points. That is why constants, l-values and expressions can share this handler.
    const void* data =
        sf_is_in_room(TYPE) ? slot->room : static_cast<const void*>(sf_data<SF_DATA<TYPE>>(ctx, slot));
    if (slot->node.is_null() || !data)
        return 1;
    // First points the slot at the source and drops any borrowed mark; ot_dup_node_data then works
    // from the node's type and value, so this must come before it.
    sf_set(slot, data, OB_NEW_POINTER, TYPE);
    return ot_dup_node_data(ctx, &slot->node) ? 1 : rt_error(ctx, errors::out_of_memory);
}

uint32_t copy_any(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OBDATA* node = &sf_slot(ctx, operands[0])->node;
    if (!node->is_null())
        ot_duplicate_any(ctx, node);
    return 1;
}

} // namespace

void sf_enter_convert_handlers(RT_HANDLERS& table) {
    // Goes through all opcodes at compile time and enters those whose names spell a conversion
    // between two number types. A new one needs only its name in the list.
    [&]<size_t... OPCODES>(std::index_sequence<OPCODES...>) {
        (enter_if_number_conversion<OPCODES>(table), ...);
    }
    (std::make_index_sequence<RT_OPCODES>());

    // To its own type: the slot points to its room afterwards.
    table[SM_CONV_DBL_RVALUE_TO_PTR] = convert_number<OB_DOUBLE, OB_DOUBLE>;
    // These names begin with SM_CONV_, not SM_CNV_, so the search by name passes over them and
    // they are entered by hand.
    table[SM_CONV_LONGLONG_RVALUE_TO_PTR] = convert_number<OB_LONGLONG, OB_LONGLONG>;
    table[SM_CONV_DEC_RVALUE_TO_PTR] = convert_number<OB_DEC, OB_DEC>;

    // These have the prefix, but a string or an array is no number type, so the search leaves them
    // out as well.
    table[SM_CNV_STRING_TO_CHAR] = string_to_character;
    table[SM_CNV_CHAR_TO_STRING] = character_to_string;
    table[SM_CNV_STRING_TO_CHARARRAY] = string_to_array<false>;
    table[SM_CNV_STRING_TO_BOUNDED_CHARARRAY] = string_to_array<true>;
    table[SM_CNV_CHARARRAY_TO_STRING] = array_to_string;

    table[SM_COPY_CONST_DOUBLE] = table[SM_COPY_LVALUE_DOUBLE] = table[SM_COPY_EXPR_DOUBLE] = copy<OB_DOUBLE>;
    table[SM_COPY_CONST_DEC] = table[SM_COPY_LVALUE_DEC] = table[SM_COPY_EXPR_DEC] = copy<OB_DEC>;
    table[SM_COPY_CONST_LONGLONG] = table[SM_COPY_LVALUE_LONGLONG] = table[SM_COPY_EXPR_LONGLONG] =
        copy<OB_LONGLONG>;
    table[SM_COPY_CONST_DATE] = table[SM_COPY_LVALUE_DATE] = copy<OB_DATE>;
    table[SM_COPY_CONST_TIME] = table[SM_COPY_LVALUE_TIME] = copy<OB_TIME>;
    table[SM_COPY_CONST_DATETIME] = table[SM_COPY_LVALUE_DATETIME] = copy<OB_DATETIME>;
    table[SM_COPY_CONST_STRING] = table[SM_COPY_LVALUE_STRING] = copy<OB_STRING>;
    table[SM_COPY_LVALUE_BINARY] = copy<OB_BINARY>;
    // An ANY carries its type in the slot, so no template argument can choose the copy.
    table[SM_COPY_LVALUE_ANY] = copy_any;
}
