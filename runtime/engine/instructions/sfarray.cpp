// The opcodes on arrays: subscripts, elements, bounds, lists of values, and conversions between declarations.
#include "engine/instructions/sfarray.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obenum.h"
#include "core/arrays/obarray.h"
#include "core/values/otassign.h"
#include "engine/debugger/rtdbging.h"
#include "engine/instructions/sfvalue.h"
#include "groups/loading/obcollect.h"
#include "numbers/errors.h"

#include <functional>
#include <span>
#include <vector>

namespace {

// Bounds can be negative, but the operand words are read as an unsigned number, so they are turned
// back here.
int32_t signed_operand(const uint16_t* words) {
    return static_cast<int32_t>(sf_long_operand(words));
}

// --- Subscripts --------------------------------------------------------------------------------------------

// Puts into `slot` the position that lies `stride` elements behind `first` for each step of the subscript.
uint32_t locate(COB_THIS* ctx, OB_VALUE_SLOT* slot, const OB_VALUE_SLOT* subscript, OB_BOUNDS bounds,
                uint32_t stride = 1, uint32_t first = 0) {
    // Null flag and value are both read before anything is written, because callers may pass the
    // same slot as subscript and as result.
    const bool null = subscript->node.is_null();
    const int32_t value = sf_number<OB_LONG>(subscript);
    if (null || value < bounds.lower || value > bounds.upper) {
        // The refused position is stored before the error is raised. If the script ignores the
        // error, the instructions that follow see SF_NO_POSITION and leave the elements alone.
        sf_set_number<OB_ULONG>(slot, SF_NO_POSITION, null);
        return rt_error(ctx, null ? errors::null_subscript : errors::array_bounds);
    }
    // Unsigned, so that the distance between far apart bounds can't overflow. With bounds -2 to 7,
    // subscript 3 is 5 steps; a stride of 10 behind position 4 then gives 4 + 10 * 5 = 54.
    const uint32_t steps = static_cast<uint32_t>(value) - static_cast<uint32_t>(bounds.lower);
    sf_set_number<OB_ULONG>(slot, first + stride * steps, false);
    return 1;
}

uint32_t locate_in_unbounded(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    return locate(ctx, sf_slot(ctx), sf_slot(ctx), {1, INT32_MAX});
}

uint32_t locate_in_simple(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return locate(ctx, sf_slot(ctx), sf_slot(ctx), {1, signed_operand(operands)});
}

// Handles one dimension, with the upper bound on top of the stack, then the lower bound, then the
// subscript. From the second dimension on, the position reached so far lies below them and is
// added to. For an array of 1 to 3 by 0 to 4, the element [2, 4] gets position 1 from the first
// dimension, and with stride 3 the second makes it 1 + 3 * 4 = 13.
uint32_t locate_in_dimension(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const int32_t upper = sf_number<OB_LONG>(sf_pop(ctx));
    const int32_t lower = sf_number<OB_LONG>(sf_pop(ctx));
    const bool follows_another = operands[2];
    const OB_VALUE_SLOT* subscript = follows_another ? sf_pop(ctx) : sf_slot(ctx);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const uint32_t first = follows_another ? sf_position(slot) : 0;
    if (first != SF_NO_POSITION)
        return locate(ctx, slot, subscript, {lower, upper}, sf_long_operand(operands), first);
    // An earlier dimension was refused and has raised its error already. Its mark and null flag
    // are kept, and this subscript isn't checked.
    sf_set_number<OB_ULONG>(slot, sf_number<OB_ULONG>(slot), slot->node.is_null());
    return 1;
}

// The number from the later words goes below the one from the first two. The reader decides which
// bound is which: locate_in_dimension takes the top one as the upper bound, transform_to_bounded
// as the lower one.
uint32_t push_bounds(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    sf_set_number<OB_LONG>(sf_push(ctx), signed_operand(operands + 2), false);
    sf_set_number<OB_LONG>(sf_push(ctx), signed_operand(operands), false);
    return 1;
}

// --- Elements ----------------------------------------------------------------------------------------------

enum class Beyond { Grows, Fails }; // what an unbounded array does about a position beyond its end

struct Element {
    OBDATA* cell;    // null when there is none
    uint32_t status; // what raising an error answered, else 1
};

// Pops the position; the array's slot stays for the result. `null_error` is for a null array, 0 for none.
template <Beyond BEYOND>
Element find_element(COB_THIS* ctx, uint32_t null_error) {
    // Popping makes the array's slot the top one, which is why sf_slot finds the array in the next
    // line and the callers find it again afterwards.
    const uint32_t position = sf_position(sf_pop(ctx));
    const OBDATA& node = sf_slot(ctx)->node;
    if (node.is_null())
        return {nullptr, null_error ? rt_error(ctx, null_error) : 1};
    // No array, or a refused position, gives no cell but status 1: no error is raised here, and
    // the caller puts a missing value in place of the element.
    OB_NARRAY* array = sf_array(node);
    if (!array || position == SF_NO_POSITION)
        return {nullptr, 1};
    if (position < array->used()) [[likely]]
        return {ob_narray_cell(array, position), 1};
    if (BEYOND == Beyond::Fails)
        return {nullptr, rt_error(ctx, errors::array_bounds)};
    // Position used() is the first one beyond the end. What ot_array_index can't provide is
    // reported as lack of memory for an unbounded array, and as a bounds error for the others.
    OBDATA* cell = ot_array_index(ctx, array, position);
    return {cell, cell ? 1 : rt_error(ctx, sf_no_element_error(array))};
}

// An array that another entry has made knows its elements' class by that entry's handle.
uint16_t element_group(const OB_VALUE_SLOT* array) {
    return ob_key_group(sf_array(array->node)->element_type);
}

template <OB_VALUE_TYPE AS, Beyond BEYOND>
uint32_t read_element(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    // Only the plain read that may grow the array turns a null array into a missing value without
    // an error; the other variants raise null_object.
    constexpr bool passes_null_on = AS == OB_VOID && BEYOND == Beyond::Grows;
    const auto [cell, status] = find_element<BEYOND>(ctx, passes_null_on ? 0 : errors::null_object);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    // The slot gets a value even after an error, so that a script that ignores it finds a result
    // on the stack. The group is taken from the array before the slot is overwritten.
    if (cell)
        sf_set_value<AS>(ctx, slot, *cell, element_group(slot));
    else
        sf_set_missing<AS>(ctx, slot, slot->node.slot.group);
    return status;
}

// Without an element the assignment that follows lands in the slot itself.
uint32_t element_as_target(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const auto [cell, status] = find_element<Beyond::Grows>(ctx, errors::null_reference_not_allowed);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const OBDATA& array = slot->node;
    // The array's flags settle the subkind of a decimal element, so the cell gets it before sf_set
    // copies the cell's flags into the slot.
    if (cell && cell->type == OB_DEC && array.type == OB_DEC)
        cell->flags = ob_with_subkind(cell->flags, ob_subkind(array.flags));
    if (cell)
        sf_set(slot, cell, cell->flags, cell->type, element_group(slot));
    else
        sf_set(slot, slot, OB_NULL, array.type, array.slot.group);
    // Marks the slot as leading to a cell, not to a packet. An assignment checks this mark with
    // sf_leads_to_cell, even if its mode speaks of a packet.
    slot->node.slot.flags = OB_SLOT_LVALUE;
    return status;
}

uint32_t element_as_packet(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const auto [cell, status] = find_element<Beyond::Grows>(ctx, errors::null_object);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    if (cell) {
        sf_refer(slot, ot_packet_to(cell, element_group(slot)));
        return 1;
    }
    // A status other than 0 means that the error was ignored, or that the position had been
    // refused earlier. Without an element there is no packet to pass on, so the instruction fails
    // in any case, with bad_subscript if nothing else is pending.
    if (status && !ctx->pending_exception)
        rt_error(ctx, errors::bad_subscript);
    return 0;
}

// --- Bounds ------------------------------------------------------------------------------------------------

OB_BOUNDS bounds_of(const OBDATA& node, int32_t dimension) {
    const OB_NARRAY* array = sf_array(node);
    // An array cell that has no array yet counts as empty. With the bounds 1 and 0, a loop from
    // the lower to the upper one doesn't run.
    if (node.is_array() && !array)
        return {1, 0};
    // A value that isn't an array and a dimension that doesn't exist answer -1 for both bounds,
    // without an error.
    if (!array || dimension < 1 || dimension > array->dimensions)
        return {-1, -1};
    // An unbounded array has no declared upper bound, so the elements in use count: with three of
    // them the bounds are 1 and 3.
    if (array->kind == OB_NARRAY_DYNAMIC)
        return {1, static_cast<int32_t>(array->used())};
    return array->bounds()[dimension - 1];
}

template <int32_t OB_BOUNDS::*BOUND>
uint32_t push_bound(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // The first operand counts the arguments. Without a second one the first dimension is meant.
    const OB_VALUE_SLOT* dimension = operands[0] == 2 ? sf_pop(ctx) : nullptr;
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    OBDATA& node = slot->node;
    const bool null = node.is_null() || (dimension && dimension->node.is_null());
    // Taken before the release below, which may end the array that the bounds are read from.
    const int32_t bound = bounds_of(node, dimension ? sf_number<OB_INT>(dimension) : 1).*BOUND;
    const bool is_temporary = operands[1] || (node.type == OB_BINARY && !node.is_array());
    if (is_temporary)
        sf_release_value(ctx, &node);
    sf_set_number<OB_LONG>(slot, bound, null);
    return 1;
}

// --- Arrays from lists of values ---------------------------------------------------------------------------

OB_CLASS_KEY element_type(const COB_THIS* ctx, uint16_t type) {
    return ob_class_key(ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP, type);
}

// Only the arguments of an open member are listed so. The array ends the packets that the slots owned, and
// gets another for one that lies in its slot.
void take_packet(COB_THIS* ctx, OBDATA* element, OB_VALUE_SLOT* slot) {
    const OBDATA& node = slot->node;
    // A packet in the slot's own room would be lost with the slot, so the element gets a separate
    // one for the same cell.
    element->packet = ot_in_own_room(&node)
                          ? ot_build_simple_refpak(ctx, node.packet->cell, node.packet->group)
                          : node.packet;
    element->type = node.type;
    element->flags =
        node.slot.flags & OB_SLOT_OWNS_PACKET ? node.flags & ~OB_BORROWED : node.flags | OB_BORROWED;
    // The loop at the end of build releases what is left in the slots, and mustn't find the packet
    // here again.
    sf_clear(slot);
}

// Gives the element a text, or a number that lies in its cell, without asking what else either could be.
bool take_plain_value(COB_THIS* ctx, OBDATA* element, OBDATA* value) {
    constexpr uint16_t SHAPE = OB_STORAGE | OB_IS_ARRAY | OB_NULL;
    // Type, storage, array and null bits must all agree, because only the value word is copied
    // below and the element keeps its own flags. Everything else goes through ot_set_lvalue.
    if (value->type != element->type || (value->flags & SHAPE) != (element->flags & SHAPE) ||
        value->is_packet())
        return false;
    if (element->type == OB_LONG || element->type == OB_INT || element->type == OB_BOOL)
        element->value = value->value;
    else if (element->type != OB_STRING || !value->text)
        return false;
    else if (uint64_t text; ot_take_value(ctx, value, &text))
        element->value = text;
    else // An error is pending.
        element->flags |= OB_NULL;
    // Also true after the failure above: the element is null then, and build mustn't try the same
    // value a second time.
    return true;
}

// The values stay on the stack meanwhile: that keeps their instances.
uint32_t build(COB_THIS* ctx, const uint16_t* operands, const OT_SHAPE* shape) {
    const uint16_t type = operands[0], flags = operands[1], count = operands[2];
    const OB_CLASS_KEY key = element_type(ctx, type);
    OB_VALUE_SLOT* values = sf_slot(ctx, count);

    // Until the array is put into its slot at the end, only a local variable refers to it, while
    // the calls in between work on its elements.
    const CollectorPause pause(ctx);
    OB_NARRAY* array = ot_array_create_cells(ctx, key, flags, shape, count);
    bool complete = array;
    for (uint32_t i = 0; complete && i < array->used(); i++) {
        OBDATA* element = ob_narray_cell(array, i);
        ot_init_data_node(ctx, element, type, flags);
        if (i < count && type == OB_ANY) // an heir's object means a field's type in the heir's group
            ob_name_enum_class(&values[i].node, values[i].node.slot.group);
        if (i < count && values[i].node.is_packet())
            take_packet(ctx, element, &values[i]);
        else if (i < count && !take_plain_value(ctx, element, &values[i].node))
            ot_set_lvalue(ctx, ob_key_group(key), element, &values[i].node, false);
        else if (i >= count)
            complete = ob_array_item_init_callback(ctx, array, element);
    }
    // Runs after a failure too, since the slots are dropped next and nothing else would release
    // their values.
    for (uint32_t i = 0; i < count; i++)
        sf_release_value(ctx, &values[i].node); // what no element took

    // The first value's slot becomes the result's. With no values at all this pushes a new slot.
    ctx->stack_top = values + 1;
    sf_set(values, array, ob_with_storage(flags, OB_KIND_POINTER) | OB_IS_ARRAY, type, ob_key_group(key));
    if (complete)
        return 1;
    // The unfinished array already lies in the slot, so it is freed from there with the elements
    // it has got. The answer is 0 whether or not the error is ignored.
    ot_free_array(ctx, &values->node);
    rt_error(ctx, errors::out_of_memory);
    return 0;
}

uint32_t build_unbounded(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return build(ctx, operands, nullptr);
}

uint32_t build_bounded(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OB_BOUNDS bounds = {1, signed_operand(operands + 3)};
    // One dimension from 1, so the upper bound is also the number of elements. The shape only
    // points to `bounds`, which has to live until build returns.
    const OT_SHAPE shape = {sf_long_operand(operands + 3), 1, &bounds};
    return build(ctx, operands, &shape);
}

// --- Conversions to another declaration --------------------------------------------------------------------

enum class From { Bounded, Unbounded, Any };

template <From FROM>
OB_NARRAY* converted(COB_THIS* ctx, OBDATA* node, OB_CLASS_KEY type, const OT_SHAPE* shape) {
    // What an ANY holds is known only at run time, so its conversions get the whole node, while
    // the others get the array itself.
    if (FROM == From::Any)
        return shape ? ot_convert_any_to_bounded(ctx, node, type, *shape)
                     : ot_convert_any_to_unbounded(ctx, node, type);
    constexpr auto to_bounded =
        FROM == From::Bounded ? ot_convert_bounded_to_bounded : ot_convert_unbounded_to_bounded;
    constexpr auto to_unbounded =
        FROM == From::Bounded ? ot_convert_bounded_to_unbounded : ot_convert_unbounded_to_unbounded;
    OB_NARRAY* array =
        shape ? to_bounded(ctx, sf_array(*node), type, *shape) : to_unbounded(ctx, sf_array(*node), type);
    // A null source still yields an array, but without the elements; transform carries the null
    // flag over to the result.
    if (array && node->is_null())
        ob_remove_array_data(ctx, array, 1);
    return array;
}

// The source is freed when it is a temporary, as an ANY value always is.
template <From FROM>
uint32_t transform(COB_THIS* ctx, uint16_t type, const OT_SHAPE* shape, bool is_temporary) {
    const CollectorPause pause(ctx);
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const OB_CLASS_KEY key = element_type(ctx, type);
    // Remembered now, because the release below may change the node before the flag is needed for
    // the result.
    const bool null = slot->node.is_null();
    OB_NARRAY* array = converted<FROM>(ctx, &slot->node, key, shape);
    if (is_temporary || FROM == From::Any)
        sf_release_value(ctx, &slot->node);
    // Without a result the slot isn't given a new value, and the 0 returned below reports the
    // failure.
    if (array)
        sf_set(slot, array, OB_NEW_ARRAY | (array->flags & OB_SUBKIND) | null, type, ob_key_group(key));
    return array != nullptr;
}

template <From FROM>
uint32_t transform_to_unbounded(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return transform<FROM>(ctx, operands[0], nullptr, false);
}

// The bounds lie above the source, those of the first dimension on top, each lower one above its upper one.
template <From FROM>
uint32_t transform_to_bounded(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    // The second operand tells how many dimensions have their bounds on the stack. They are popped
    // first, since transform expects the source on top.
    std::vector<OB_BOUNDS> bounds(operands[1]);
    for (OB_BOUNDS& dimension : bounds) {
        dimension.lower = sf_number<OB_LONG>(sf_pop(ctx));
        dimension.upper = sf_number<OB_LONG>(sf_pop(ctx));
    }
    // No bounds on the stack means a single dimension from 1 to the number of elements in the
    // operand.
    if (bounds.empty())
        bounds.push_back({1, signed_operand(operands + 2)});
    const OT_SHAPE shape = {sf_long_operand(operands + 2), static_cast<uint32_t>(bounds.size()),
                            bounds.data()};
    // Only the conversion between two bounded arrays has a fifth operand, so the test of FROM
    // keeps the others from reading beyond their own words.
    return transform<FROM>(ctx, operands[0], &shape, FROM == From::Bounded && operands[4]);
}

// --- Copies ------------------------------------------------------------------------------------------------

// A list that is returned needs no copy: its variable ends with the routine, and gives it to the slot. Only a
// debugger could still look at that.
bool take_from_variable(const OB_ROUTINE_ENTRY* routine, OBDATA* node) {
    for (OB_LOOKUP_ENTRY& entry :
         std::span(routine->variables.lookup->entries, routine->variables.lookup->used)) {
        OBDATA& variable = entry.node;
        constexpr uint16_t OF_OTHERS = OB_REFERENCE | OB_BORROWED;
        // A variable that refers to or borrows the array doesn't own it and can't give it away; if
        // no other variable has it, the caller makes a copy.
        if (!variable.is_array() || variable.flags & OF_OTHERS || variable.array != node->array)
            continue;
        if (ot_has_automatic_instances(variable.array))
            return false;
        // From here on the slot is the only owner. If the variable kept the pointer, the end of
        // the routine would free the returned array.
        variable.array = nullptr;
        node->flags &= ~OF_OTHERS;
        return true;
    }
    return false;
}

// Tells whether `code` stands at a store of the return value with the return right behind it, two
// words further on.
bool returns_at(const OB_ROUTINE_ENTRY* routine, const uint16_t* code) {
    const uint16_t* const end = routine->pcode->code + routine->pcode->code_size / sizeof(uint16_t);
    constexpr std::ptrdiff_t STORED = 2;
    // std::less orders even pointers into different arrays, which a plain < doesn't promise. The
    // subtraction comes after both tests, and makes sure that the word at STORED still lies within
    // the code.
    return std::less()(routine->pcode->code, code) && std::less()(code, end) && end - code > STORED &&
           code[0] == SM_STORE_RETURN_VAL && code[STORED] == SM_RETURN;
}

// The operand tells how deep the array lies, 1 being the top slot, and only that one can be the
// value returned. The tests run from cheap to costly: a value that isn't an array needs nothing, a
// returned one may be taken from its variable, and the rest is duplicated.
uint32_t copy_array(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OBDATA* node = &sf_slot(ctx, operands[0])->node;
    const OB_ROUTINE_ENTRY* routine = ctx->curr_routine;
    const bool is_returned = operands[0] == 1 && routine && returns_at(routine, operands + 1);
    // The test for an array that exists is needed before the search: a null pointer would match
    // any variable whose array is null as well.
    return !node->is_array() ||
           (is_returned && node->array && !rt_is_debugged(ctx) && take_from_variable(routine, node)) ||
           ot_duplicate_any(ctx, node);
}

uint32_t copy_structure(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OBDATA& node = sf_slot(ctx, operands[0])->node;
    if (!node.is_object() || !node.instance)
        return 1;
    // The slot now refers to the copy, so later changes through it don't reach the instance it had
    // before. Without memory it is left with no instance.
    node.instance = ob_copy_rtinst(ctx, node.instance);
    return node.instance ? 1 : rt_error(ctx, errors::out_of_memory);
}

} // namespace

void sf_enter_array_handlers(RT_HANDLERS& table) {
    table[SM_CALC_UNBOUNDED_ARRAY_BOUND] = locate_in_unbounded;
    table[SM_CALC_SIMPLE_ARRAY_BOUND] = locate_in_simple;
    table[SM_CALC_COMPLEX_ARRAY_BOUND] = locate_in_dimension;
    table[SM_ARRAY_BOUND_INFO] = push_bounds;
    table[SM_LOWERBOUND] = push_bound<&OB_BOUNDS::lower>;
    table[SM_UPPERBOUND] = push_bound<&OB_BOUNDS::upper>;

    // The plain opcodes let ot_array_index provide an element beyond the end, while the ERR_CHK
    // ones raise a bounds error there. The variants differ otherwise only in the type they read
    // the element as.
    table[SM_INDEX] = read_element<OB_VOID, Beyond::Grows>;
    table[SM_INDEX_DOUBLE] = read_element<OB_DOUBLE, Beyond::Grows>;
    table[SM_INDEX_LONGLONG] = read_element<OB_LONGLONG, Beyond::Grows>;
    table[SM_INDEX_DEC] = read_element<OB_DEC, Beyond::Grows>;
    table[SM_INDEX_ANY] = read_element<OB_ANY, Beyond::Grows>;
    table[SM_INDEX_ERR_CHK] = read_element<OB_VOID, Beyond::Fails>;
    table[SM_INDEX_ERR_CHK_DBL] = read_element<OB_DOUBLE, Beyond::Fails>;
    table[SM_INDEX_ERR_CHK_LONGLONG] = read_element<OB_LONGLONG, Beyond::Fails>;
    table[SM_INDEX_ERR_CHK_DEC] = read_element<OB_DEC, Beyond::Fails>;
    table[SM_INDEX_ERR_CHK_ANY] = read_element<OB_ANY, Beyond::Fails>;
    // An element that is to be stored to or referred to may lie beyond the end, so both of these
    // grow the array too.
    table[SM_INDEX_LV] = element_as_target;
    table[SM_INDEX_RP] = element_as_packet;

    table[SM_BUILD_UNBOUNDED_ARRAYLIST] = build_unbounded;
    table[SM_BUILD_BOUNDED_ARRAYLIST] = build_bounded;
    table[SM_TRANSFORM_BOUNDED_TO_BOUNDED] = transform_to_bounded<From::Bounded>;
    table[SM_TRANSFORM_UNBOUNDED_TO_BOUNDED] = transform_to_bounded<From::Unbounded>;
    table[SM_TRANSFORM_ANY_TO_BOUNDED] = transform_to_bounded<From::Any>;
    table[SM_TRANSFORM_BOUNDED_TO_UNBOUNDED] = transform_to_unbounded<From::Bounded>;
    table[SM_TRANSFORM_UNBOUNDED_TO_UNBOUNDED] = transform_to_unbounded<From::Unbounded>;
    table[SM_TRANSFORM_ANY_TO_UNBOUNDED] = transform_to_unbounded<From::Any>;
    table[SM_COPY_ARRAY_INSTANCE] = copy_array;
    table[SM_COPY_STRUCTURE_INSTANCE] = copy_structure;
}
