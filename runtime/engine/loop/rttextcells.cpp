#include "engine/loop/rttextcells.h"

#include "classes/calls/obstackindex.h"
#include "classes/instances/obobjloc.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/ottext.h"
#include "engine/instructions/sfvalue.h"
#include "engine/operators/otoperator.h"
#include "shr/text/shr_short_text.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace {

bool is_temporary(RT_TEXT_OPERAND operand) {
    return operand.is_consumed && rt_owns_data(operand.cell);
}

void use_up(COB_THIS* ctx, RT_TEXT_OPERAND operand) {
    if (is_temporary(operand))
        shr_subpool_free(ctx->heap, operand.cell->text);
}

size_t length_of(const char16_t* text) {
    const size_t length = shr_short_length(text);
    return length != SIZE_MAX ? length : shr_str_length(text);
}

struct Lengths {
    size_t left, right;

    Lengths(const RT_TEXT_OPERAND& left, const RT_TEXT_OPERAND& right)
        : left(length_of(left.cell->text)), right(length_of(right.cell->text)) {}

    // In units, for write_joined.
    size_t room() const {
        constexpr size_t AT_ONCE = 8; // by shr_copy_units
        return left + std::max(right + 1, AT_ONCE);
    }
    bool fit(void* block) const { return room() * sizeof(char16_t) <= shr_block_size(block); }
};

void write_joined(char16_t* to, const char16_t* left, const char16_t* right, Lengths lengths) {
    if (to != left)
        shr_copy_units(to, left, lengths.left);
    shr_copy_units(to + lengths.left, right, lengths.right + 1);
}

// Long blocks note the length of their text, which these don't know.
constexpr size_t SHORT_BLOCK = 256;
bool is_short_block(void* block) {
    return shr_block_size(block) <= SHORT_BLOCK;
}

// A temporary on the left grows where it lies, if there is room for the right one. `spare` units are for the
// next one. The operands are used up, unless there is no memory.
char16_t* joined(COB_THIS* ctx, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right, size_t spare) {
    const Lengths lengths(left, right);
    char16_t* text = left.cell->text;
    const bool grows = is_temporary(left) && is_short_block(text) && lengths.fit(text);
    if (!grows)
        text = shr_alloc_array<char16_t>(ctx->heap, lengths.room() + spare, ctx->lvalue_subpool);
    if (!text)
        return nullptr;
    write_joined(text, left.cell->text, right.cell->text, lengths);
    if (!grows)
        use_up(ctx, left);
    use_up(ctx, right);
    return text;
}

// Into the block that the target has. Neither operand may lie there.
bool overwrite_with_joined(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right) {
    if (!target->text || !rt_owns_data(target) || !is_short_block(target->text) ||
        left.cell->text == target->text || right.cell->text == target->text)
        return false;
    const Lengths lengths(left, right);
    if (!lengths.fit(target->text))
        return false;
    write_joined(target->text, left.cell->text, right.cell->text, lengths);
    rt_set_flags(target, target->flags & ~OB_NULL);
    use_up(ctx, left);
    use_up(ctx, right);
    return true;
}

void replace(COB_THIS* ctx, OBDATA* target, char16_t* text) {
    if (target->text && rt_owns_data(target))
        shr_subpool_free(ctx->heap, target->text);
    target->text = text;
    rt_set_flags(target, target->flags & ~(OB_BORROWED | OB_NULL));
}

} // namespace

const char16_t* rt_single_unit(std::u16string_view text) {
    // Each has its terminator behind it. The first is empty.
    static constexpr auto TEXTS = [] {
        std::array<std::array<char16_t, 2>, 256> texts{};
        for (uint32_t unit = 0; unit < texts.size(); ++unit)
            texts[unit][0] = static_cast<char16_t>(unit);
        return texts;
    }();
    const char16_t unit = text.size() == 1 ? text[0] : u'\0';
    return text.size() <= 1 && unit < TEXTS.size() ? TEXTS[unit].data() : nullptr;
}

bool rt_may_be_structure(const OBDATA& node) {
    const OB_OBJECT_LOCAL* instance = node.slot.flags & OB_SLOT_LVALUE ? nullptr : ob_as_local(node.instance);
    return !instance || instance->runtimeClass()->is_automatic;
}

// Among too many slots it isn't looked for: the handlers enter the calls in progress, and those get indexed.
bool rt_may_be_borrowed(COB_THIS* ctx, const void* data, const RT_BORROWERS& borrowers) {
    constexpr ptrdiff_t MOST_SLOTS = 256;
    OB_VALUE_SLOT* first = borrowers.first;
    if (borrowers.end - first > MOST_SLOTS)
        first = std::max(first, ob_search_stacks(ctx, data).slot);
    return borrowers.end - first > MOST_SLOTS ||
           std::any_of(first, borrowers.end,
                       [=](const OB_VALUE_SLOT& slot) { return slot.node.data == data; });
}

bool rt_can_replace_text(COB_THIS* ctx, const OBDATA* target, const RT_BORROWERS& borrowers) {
    return target->type == OB_STRING && target->storage() == OB_KIND_POINTER &&
           !(target->flags & (OB_REFERENCE | OB_IS_ARRAY)) &&
           (!target->text || target->flags & OB_BORROWED || borrowers.first == borrowers.end ||
            !rt_may_be_borrowed(ctx, target->text, borrowers));
}

// A short block is used again. A long one would keep too much.
[[gnu::noinline]] static bool copy_long_text(COB_THIS* ctx, OBDATA* target, const char16_t* text,
                                             size_t room) {
    const size_t size = (shr_str_length(text) + 1) * sizeof *text;
    if (size > room || room > SHORT_BLOCK) {
        constexpr size_t STEP = 16; // The blocks have no other sizes, and the next text may be a bit longer.
        void* block = shr_subpool_alloc(ctx->heap, (size + STEP - 1) / STEP * STEP, ctx->lvalue_subpool);
        if (!block)
            return false;
        replace(ctx, target, static_cast<char16_t*>(block));
    }
    std::memcpy(target->text, text, size);
    rt_set_flags(target, target->flags & ~OB_NULL);
    return true;
}

bool rt_copy_text(COB_THIS* ctx, OBDATA* target, const char16_t* text) {
    const size_t room = target->text && rt_owns_data(target) ? shr_block_size(target->text) : 0;
    if (room > SHORT_BLOCK || !shr_copy_short_text(target->text, room, text))
        return copy_long_text(ctx, target, text, room);
    rt_set_flags(target, target->flags & ~OB_NULL);
    return true;
}

static bool assign_null(COB_THIS* ctx, OBDATA* target, const OBDATA* value, const RT_BORROWERS& borrowers) {
    if (!rt_is_null_text(value) || !rt_can_replace_text(ctx, target, borrowers))
        return false;
    replace(ctx, target, nullptr);
    rt_set_flags(target, target->flags | OB_NULL);
    return true;
}

bool rt_lend_text(COB_THIS* ctx, OBDATA* target, const OBDATA* value, const RT_BORROWERS& borrowers) {
    if (!rt_holds_text(value))
        return assign_null(ctx, target, value, borrowers);
    if (!rt_can_replace_text(ctx, target, borrowers))
        return false;
    replace(ctx, target, value->text);
    rt_set_flags(target, target->flags | OB_BORROWED);
    return true;
}

bool rt_assign_text(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value, const RT_BORROWERS& borrowers) {
    if (!rt_holds_text(value.cell))
        return assign_null(ctx, target, value.cell, borrowers);
    if (value.cell->text == target->text)
        return rt_holds_text(target);
    if (!rt_can_replace_text(ctx, target, borrowers))
        return false;
    if (!is_temporary(value))
        return rt_copy_text(ctx, target, value.cell->text);
    replace(ctx, target, value.cell->text);
    return true;
}

bool rt_assign_text_to_any(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value,
                           const RT_BORROWERS& borrowers) {
    if (target->declared != OB_DECLARED_ANY || target->flags & (OB_REFERENCE | OB_IS_ARRAY))
        return false;
    if (rt_holds_text(target))
        return rt_assign_text(ctx, target, value, borrowers);
    if (target->storage() == OB_KIND_POINTER)
        return false;
    return rt_begin_text_in_any(ctx, target, value);
}

bool rt_begin_text_in_any(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value) {
    char16_t* text = is_temporary(value) ? value.cell->text : ob_dup_string(ctx, value.cell->text);
    if (!text)
        return false;
    target->text = text;
    target->type = OB_STRING;
    rt_set_flags(target, (target->flags & RT_OF_THE_ENTRY) | OB_NEW_POINTER);
    return true;
}

bool rt_end_text_in_any(COB_THIS* ctx, OBDATA* target, const RT_BORROWERS& borrowers) {
    if (!rt_can_replace_text(ctx, target, borrowers))
        return false;
    replace(ctx, target, nullptr);
    return true;
}

int32_t rt_compare_moments(uint16_t type, const OBDATA* a, const OBDATA* b) {
    if (!rt_holds_moment(a) || !rt_holds_moment(b))
        return RT_NO_MOMENTS;
    ShrDateTime left, right; // constants lie at any address
    std::memcpy(&left, a->data, sizeof left);
    std::memcpy(&right, b->data, sizeof right);
    return ot_compare_moments(type, left, right);
}

bool rt_assign_moment(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND value, const RT_BORROWERS& borrowers) {
    constexpr uint16_t SHAPE = OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    const bool has_room = target->data && (target->flags & SHAPE) == (OB_NEW_POINTER & SHAPE);
    if (!rt_holds_moment(value.cell) || target->type != value.cell->type || !has_room ||
        target->flags & OB_BORROWED || rt_may_be_borrowed(ctx, target->data, borrowers))
        return false;
    std::memcpy(target->data, value.cell->data, sizeof(ShrDateTime));
    rt_set_flags(target, target->flags & ~OB_NULL);
    if (is_temporary(value))
        shr_subpool_free(ctx->heap, value.cell->data);
    return true;
}

bool rt_take_first_unit(COB_THIS* ctx, OB_VALUE_SLOT* result, RT_TEXT_OPERAND text, uint16_t type) {
    if (!rt_holds_text(text.cell))
        return false;
    const char16_t unit = *text.cell->text;
    use_up(ctx, text);
    sf_set(result, type == OB_CHAR ? uint64_t{unit} : sf_value_word(static_cast<int16_t>(unit)), OB_NEW_WORD,
           type);
    return true;
}

bool rt_join_texts(COB_THIS* ctx, OB_VALUE_SLOT* result, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right,
                   bool is_joined_again) {
    constexpr size_t SPARE = 32;
    char16_t* text = rt_holds_text(left.cell) && rt_holds_text(right.cell)
                         ? joined(ctx, left, right, is_joined_again ? SPARE : 0)
                         : nullptr;
    if (!text)
        return false;
    sf_set(result, text, OB_NEW_POINTER, OB_STRING);
    return true;
}

bool rt_assign_joined(COB_THIS* ctx, OBDATA* target, RT_TEXT_OPERAND left, RT_TEXT_OPERAND right,
                      const RT_BORROWERS& borrowers) {
    if (!rt_holds_text(left.cell) || !rt_holds_text(right.cell) ||
        !rt_can_replace_text(ctx, target, borrowers))
        return false;
    if (left.cell->text == target->text && right.cell->text != target->text && rt_owns_data(target)) {
        if (!ot_append_text(ctx, &target->text, right.cell->text))
            return false;
        use_up(ctx, right);
    } else if (!overwrite_with_joined(ctx, target, left, right)) {
        char16_t* text = joined(ctx, left, right, 0);
        if (!text)
            return false;
        replace(ctx, target, text);
    }
    return true;
}

void rt_free_temporary(COB_THIS* ctx, OB_VALUE_SLOT* argument) {
    const OBDATA& node = argument->node;
    if (node.is_packet()) {
        if (rt_owns_packet(&node)) {
            OB_REFPAK* packet = node.packet;
            sf_clear(argument); // The instance that ends with a packet looks at the slots.
            ot_free_refpak(ctx, packet);
        }
    } else if (node.is_array()) {
        if (rt_owns_data(&node))
            ot_free_array(ctx, &argument->node);
    } else if (node.storage() == OB_KIND_POINTER && !node.is_null() && !node.is_object() &&
               ot_owns_data(ctx, &node)) {
        shr_subpool_free(ctx->heap, node.data);
    }
}

void rt_free_temporaries(COB_THIS* ctx, OB_VALUE_SLOT* arguments, uint32_t set) {
    for (; set; set &= set - 1)
        rt_free_temporary(ctx, &arguments[std::countr_zero(set)]);
}
