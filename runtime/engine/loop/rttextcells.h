// What the steps do with the cells and slots that hold texts. None of it raises an error: a result of false
// means that nothing was changed, and that the handlers have to do it.
#pragma once

#include "core/values/otcells.h"
#include "kx_context.h"

#include <string_view>

// A text that isn't null, whoever owns it.
inline bool rt_holds_text(const OBDATA* cell) {
    constexpr uint16_t SHAPE = OB_NULL | OB_STORAGE | OB_IS_ARRAY | OB_REFERENCE;
    constexpr uint32_t PLAIN = uint32_t{OB_STRING} << 16 | (OB_NEW_POINTER & SHAPE);
    uint32_t flags_and_type; // are read at once
    __builtin_memcpy(&flags_and_type, &cell->flags, sizeof flags_and_type);
    const uint32_t form = flags_and_type & (0xFFFF0000 | SHAPE);
    return __builtin_expect((form == PLAIN || form == (PLAIN | OB_REF_READONLY)) && cell->text, true);
}

inline bool rt_is_null_text(const OBDATA* cell) {
    return cell->is_null() && cell->type == OB_STRING && !cell->text &&
           !(cell->flags & (OB_IS_ARRAY | OB_REFERENCE | OB_BORROWED));
}

// A date or time of any kind that isn't null, likewise.
inline bool rt_holds_moment(const OBDATA* cell) {
    constexpr uint16_t SHAPE = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    return cell->type >= OB_DATE && cell->type <= OB_DATETIME &&
           (cell->flags & SHAPE) == (OB_NEW_POINTER & SHAPE) && !cell->is_packet() && cell->data;
}

// What the flags of a variable say of its entry, whatever value it has.
constexpr uint16_t RT_OF_THE_ENTRY = OB_DEFINED | OB_SHARED_KIND;

// Stores the type again, since the steps read both at once.
inline void rt_set_flags(OBDATA* cell, uint32_t flags) {
    const uint32_t flags_and_type = (flags & 0xFFFF) | uint32_t{cell->type} << 16;
    __builtin_memcpy(&cell->flags, &flags_and_type, sizeof flags_and_type);
}

inline bool rt_owns_data(const OBDATA* cell) {
    return !(cell->flags & (OB_BORROWED | OB_REFERENCE));
}

// Scripts look at texts unit by unit. So a text of one Latin unit, and the empty one, is always there and
// only lent. Null for any other.
const char16_t* rt_single_unit(std::u16string_view text);

// An operand, and whether the instruction uses it up. Only a slot's own text can be used up.
struct RT_TEXT_OPERAND {
    OBDATA* cell;
    bool is_consumed;
};

// The sign of a - b, which are compared as dates or times of the type says, unless one of them holds none.
constexpr int32_t RT_NO_MOMENTS = INT32_MIN;
int32_t rt_compare_moments(uint16_t type, const OBDATA* a, const OBDATA* b);

// The slots that may have borrowed a target's text.
struct RT_BORROWERS {
    OB_VALUE_SLOT* first;
    OB_VALUE_SLOT* end;
    bool is_local; // The target is one of the running routine's own variables.
};

// Whether the slot may have data of a variable, or a structure. Other instances, such as the receivers of the
// calls in progress, are never overwritten.
bool rt_may_be_structure(const OBDATA& instance);
inline bool rt_may_be_lent(const OBDATA& node) {
    constexpr uint16_t LENT = OB_BORROWED | (OB_REF_READONLY & ~OB_REF_PACKET);
    return node.flags & LENT || (node.is_object() && rt_may_be_structure(node));
}
bool rt_may_be_borrowed(COB_THIS* ctx, const void* data, const RT_BORROWERS& borrowers);
bool rt_can_replace_text(COB_THIS* ctx, const OBDATA* target, const RT_BORROWERS& borrowers);
bool rt_copy_text(COB_THIS* ctx, OBDATA* target, const char16_t* text); // into one that can be replaced

// A variable of an unseen call only borrows a text that outlives the call.
bool rt_lend_text(COB_THIS* ctx, OBDATA* target, const OBDATA* value, const RT_BORROWERS& borrowers);
bool rt_assign_text(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value, const RT_BORROWERS& borrowers);
// The target was declared ANY, and holds a text, a number in its cell or nothing yet.
bool rt_assign_text_to_any(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value,
                           const RT_BORROWERS& borrowers);
// For one that goes over to texts, and has let go of what it held, or leaves them.
bool rt_begin_text_in_any(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value);
bool rt_end_text_in_any(COB_THIS* ctx, OBDATA* target, const RT_BORROWERS& borrowers);
// A date or time of any kind, into a variable that has one.
bool rt_assign_moment(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value, const RT_BORROWERS& borrowers);
// As an OB_INT or an OB_CHAR.
bool rt_take_first_unit(COB_THIS* ctx, OB_VALUE_SLOT* result, RT_TEXT_OPERAND text, uint16_t type);
// The result gets room to grow where it is the left text of another join.
bool rt_join_texts(COB_THIS* ctx, OB_VALUE_SLOT* result, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right,
                   bool is_joined_again);

// Where the left text is the target's own, it grows in its place.
bool rt_assign_joined(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right,
                      const RT_BORROWERS& borrowers);

// Whether a packet has to be ended with its argument.
inline bool rt_owns_packet(const OBDATA* argument) {
    return argument->slot.flags & OB_SLOT_OWNS_PACKET && !ot_in_own_room(argument);
}

// Frees what the arguments of a call still own, for each bit of the set. An instance among them has a holder,
// and a packet leads to a cell.
void rt_free_temporary(COB_THIS* ctx, OB_VALUE_SLOT* argument);
void rt_free_temporaries(COB_THIS* ctx, OB_VALUE_SLOT* arguments, uint32_t set);
