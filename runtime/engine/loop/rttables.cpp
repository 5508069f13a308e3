/*
 * Finds assignments of literal lists to local arrays in the code, and builds those arrays ahead of
 * time in memory that the caller provides. The search walks the instructions from the start and
 * matches the whole sequence from the push of the variable to the assignment. For each list the
 * caller asks for the size first, reserves that much, and then has the array placed there. Size
 * and placement share one layout, head, items, rooms, and have to be changed together.
 */
#include "engine/loop/rttables.h"

#include "core/arrays/obarray.h"
#include "core/values/otcells.h"
#include "engine/instructions/sfhandler.h"
#include "engine/instructions/sfpush.h"

#include <algorithm>
#include <memory>
#include <optional>

namespace {

// --- Lists in the code -------------------------------------------------------------------------------------

class ListReader {
public:
    ListReader(const COB_THIS* ctx, const OB_PCODE_BLOCK& block, const RT_VERIFIED& verified)
        : ctx_(ctx), block_(block), verified_(verified) {}

    // Whether something else than the next instruction can follow.
    bool branches_at(uint32_t pc) const {
        switch (opcode(pc)) {
        case SM_RETURN:
        case SM_JUMPTRUE:
        case SM_JUMPFALSE:
        case SM_JUMP:
        case SM_HALT:
        case SM_PUSH_TRY:
        case SM_THROW_EXCEPTION:
        case SM_GOSUB:
        case SM_RETURN_SUB: return true;
        default: return false;
        }
    }
    bool is_joined(uint32_t pc) const { return pc < block_.code_size && !verified_.places[pc / 2].is_target; }
    // `pc` counts bytes, while opcode and operands are words of two bytes. An instruction at 10
    // with three operands ends before 10 + 2 + 6 = 18, which is word 9.
    uint32_t behind(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(opcode(pc)); }

    // The sequence is the variable's push, one or more literals, the building of the list and its
    // assignment. No jump may lead behind the push, since code entered there would miss what the
    // list replaces.
    std::optional<RT_LITERAL_LIST> list_at(uint32_t pc) const {
        if (opcode(pc) != SM_PUSH_LOCAL_VAR_LV)
            return std::nullopt;
        RT_LITERAL_LIST list = {operand(pc, 0), pc, 0, {}};
        uint32_t at = behind(pc);
        while (std::optional<OBDATA> item = take_item(&at))
            list.items.push_back(*item);
        if (list.items.empty() || !is_joined(at))
            return std::nullopt;
        list.is_bounded = opcode(at) == SM_BUILD_BOUNDED_ARRAYLIST &&
                          sf_long_operand(block_.code + at / 2 + 4) == list.items.size();
        if (!list.is_bounded && opcode(at) != SM_BUILD_UNBOUNDED_ARRAYLIST)
            return std::nullopt;
        const uint16_t type = operand(at, 0), flags = operand(at, 1), count = operand(at, 2);
        // The count also catches a literal whose constant wasn't found, because `at` has moved
        // past it by then. If the last of three is such a one, two items are collected, the
        // operand says 3, and the list is refused.
        const bool fits =
            count == list.items.size() && (type != OB_DEC || ob_subkind(flags) == OB_DEC_NO_SCALE) &&
            std::ranges::all_of(list.items, [=](const OBDATA& item) { return item.type == type; });
        at = behind(at);
        if (!fits || !is_joined(at) || opcode(at) != SM_ASSIGN_ARRAY || operand(at, 0))
            return std::nullopt;
        list.end = behind(at);
        return list;
    }

private:
    uint16_t opcode(uint32_t pc) const { return block_.code[pc / 2]; }
    uint16_t operand(uint32_t pc, uint32_t index) const { return block_.code[pc / 2 + 1 + index]; }

    static OBDATA long_item(uint64_t number) { return ob_node(number, OB_NEW_LONG & OB_STORAGE, OB_LONG); }

    // The constant in the code's own pool; null where that may be another one.
    const void* constant(const uint16_t* operands, uint16_t type) const {
        const uint32_t reference = sf_long_operand(operands);
        return verified_.changes_group && reference & OB_GROUP_CONST ? nullptr
                                                                     : sf_find_literal(ctx_, reference, type);
    }
    static std::optional<OBDATA> item_behind(const void* data, uint16_t flags, uint16_t type) {
        return data ? std::optional(ob_node(data, (OB_NEW_POINTER & OB_STORAGE) | flags, type))
                    : std::nullopt;
    }

    // With the copy or the conversion that the code makes of the literal.
    std::optional<OBDATA> take_item(uint32_t* at) const {
        if (!is_joined(*at))
            return std::nullopt;
        const uint16_t* operands = block_.code + *at / 2 + 1;
        const uint32_t next = behind(*at);
        const auto is_followed_by = [&](uint16_t wanted) {
            return is_joined(next) && opcode(next) == wanted && operand(next, 0) == 1;
        };
        const auto copied = [&](uint16_t copy, uint16_t type) -> std::optional<OBDATA> {
            if (!is_followed_by(copy))
                return std::nullopt;
            *at = behind(next);
            return item_behind(constant(operands, type), OB_BORROWED, type);
        };
        switch (opcode(*at)) {
        case SM_PUSH_CONST_STRING: return copied(SM_COPY_CONST_STRING, OB_STRING);
        case SM_PUSH_CONST_DATE: return copied(SM_COPY_CONST_DATE, OB_DATE);
        case SM_PUSH_CONST_TIME: return copied(SM_COPY_CONST_TIME, OB_TIME);
        case SM_PUSH_CONST_DOUBLE:
            *at = next;
            return item_behind(constant(operands, OB_DOUBLE), 0, OB_DOUBLE);
        case SM_PUSH_CONST_DEC:
            *at = next;
            return item_behind(constant(operands, OB_DEC), ob_with_subkind(0, OB_DEC_NO_SCALE), OB_DEC);
        case SM_PUSH_CONST_LONG: *at = next; return long_item(sf_long_operand(operands));
        case SM_PUSH_CONST_INT:
            if (is_followed_by(SM_CNV_INT_TO_LONG)) {
                *at = behind(next);
                // The sign is extended to 32 bits, and the upper half of the cell's number stays
                // zero: an operand of 0xFFFB is -5 and becomes 0xFFFFFFFB. Without the conversion
                // the 16 bits are kept as they are.
                return long_item(static_cast<uint32_t>(static_cast<int16_t>(operands[0])));
            }
            *at = next;
            return ob_node(uint64_t{operands[0]}, OB_NEW_WORD & OB_STORAGE, OB_INT);
        default: return std::nullopt;
        }
    }

    const COB_THIS* ctx_;
    const OB_PCODE_BLOCK& block_;
    const RT_VERIFIED& verified_;
};

// --- Arrays of the translation's own -----------------------------------------------------------------------

constexpr uint32_t MAX_BLOCKS = 6;

// Constants lie at any address, but only texts may stay there.
struct alignas(16) Room {
    uint8_t bytes[sizeof(ShrDecimal)];
};
// One room per item, or none for texts and for values that lie in the cell. The first item can
// speak for the others because a list has a single type.
size_t rooms_of(const RT_LITERAL_LIST& list) {
    const OBDATA& first = list.items.front();
    return ob_storage(first.flags) == OB_KIND_POINTER && first.type != OB_STRING ? list.items.size() : 0;
}

// Arrays all in one piece. Their items lie behind them, and their rooms behind those.
struct alignas(16) Table {
    OB_NARRAY array;
    OB_BOUNDS bounds;
    OB_DYNARRAY elements;
    uint8_t* blocks[MAX_BLOCKS];
};
struct alignas(16) BoundedTable {
    uint64_t unused; // so that the bounds end where the items can begin
    OB_NARRAY array;
    OB_BOUNDS bounds;
};
// Padding behind `bounds` would make the structure larger than this sum, and the items would no
// longer begin directly behind the bounds.
static_assert(sizeof(BoundedTable) == sizeof(uint64_t) + sizeof(OB_NARRAY) + sizeof(OB_BOUNDS));

size_t head_size(const RT_LITERAL_LIST& list) {
    return list.is_bounded ? sizeof(BoundedTable) : sizeof(Table);
}

} // namespace

// The walk covers just the straight run at the code's beginning and ends at the first branch or
// jump target. A list with more items than MAX_BLOCKS blocks can take is passed over but not kept,
// even if it is bounded and needs no blocks.
std::vector<RT_LITERAL_LIST> rt_find_literal_lists(const COB_THIS* ctx, const OB_PCODE_BLOCK& block,
                                                   const RT_VERIFIED& verified) {
    const ListReader reader(ctx, block, verified);
    std::vector<RT_LITERAL_LIST> lists;
    for (uint32_t pc = 0;
         (pc == 0 || reader.is_joined(pc)) && pc < block.code_size && !reader.branches_at(pc);) {
        std::optional<RT_LITERAL_LIST> list = reader.list_at(pc);
        pc = list ? list->end : reader.behind(pc);
        if (list && list->items.size() <= ob_block_start(MAX_BLOCKS))
            lists.push_back(std::move(*list));
    }
    return lists;
}

size_t rt_table_size(const RT_LITERAL_LIST& list) {
    return head_size(list) + list.items.size() * sizeof(OBDATA) + rooms_of(list) * sizeof(Room);
}

static void make_unbounded(Table* table, OBDATA* items, uint32_t count) {
    OB_DYNARRAY& elements = table->elements;
    elements.elementSize = sizeof(OBDATA);
    elements.usedSize = count;
    elements.owner = &table->array;
    elements.blocks = table->blocks;
    // The items lie in one piece, and each block points to its part of them. `numBlocks` starts at
    // zero, and the limit on a list's length ends the loop before `blocks` is full.
    while (ob_block_start(elements.numBlocks) < count) {
        table->blocks[elements.numBlocks] =
            reinterpret_cast<uint8_t*>(items + ob_block_start(elements.numBlocks));
        ++elements.numBlocks;
    }
    table->array.kind = OB_NARRAY_DYNAMIC;
    table->array.init = ob_array_item_init_callback;
    table->array.dynamic = &elements;
}

// The list must not be empty, as its first item gives type and flags. The array points into its
// own piece of memory, so it can't be moved once it is placed.
OB_NARRAY* rt_place_table(const RT_LITERAL_LIST& list, void* place) {
    const auto count = static_cast<uint32_t>(list.items.size());
    const OBDATA& first = list.items.front();
    auto* items = reinterpret_cast<OBDATA*>(static_cast<uint8_t*>(place) + head_size(list));
    std::ranges::uninitialized_copy(list.items, std::span(items, count));
    auto* rooms = reinterpret_cast<Room*>(items + count);
    // Each item is turned from the constant in the code to its copy in the room, as memcpy returns
    // where it has written.
    for (size_t i = 0; i < rooms_of(list); ++i)
        items[i].data = std::memcpy(&rooms[i], items[i].data, ob_type_info(first.type).data_size);
    OB_NARRAY* array;
    if (list.is_bounded) {
        auto* table = new (place) BoundedTable{};
        table->bounds = {1, static_cast<int32_t>(count)};
        array = &table->array;
        array->kind = OB_NARRAY_STATIC;
        array->count = count;
        array->elements = reinterpret_cast<uint8_t*>(items);
    } else {
        auto* table = new (place) Table{};
        make_unbounded(table, items, count);
        array = &table->array;
    }
    array->element_type = ob_class_key(OB_NO_GROUP, first.type);
    // Only storage and subkind describe all elements alike; a flag such as OB_BORROWED stays with
    // the single items.
    array->flags = first.flags & (OB_STORAGE | OB_SUBKIND);
    array->element_size = sizeof(OBDATA);
    array->dimensions = 1;
    return array;
}
