/*
 * Runs calls from one routine to another in a light form: a call and its variables share one heap
 * block, and the runtime has no record of the call until something needs it. rt_set_variables
 * binds the arguments, borrowing where it can and refusing what doesn't suit a parameter's kind;
 * rt_free_variables ends what such a call owned. When the runtime must see the calls,
 * rt_enter_calls turns them into recorded ones, from the outermost inwards, and rt_leave_call or
 * rt_return_from_call takes them down again. The held list, has_data and refers_to_fields are
 * shared by these paths and tell what has to be checked or released at the end.
 */
#include "engine/loop/rtactivation.h"

#include "classes/instances/obobjloc.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/kxthread.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/values/otcells.h"
#include "engine/calls/rtcall.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtdecimals.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "groups/loading/obgrptab.h"
#include "h/obactivity.h"
#include "numbers/errors.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

namespace {

using Variable = RT_CALLEE::Variable;

// Of a variable whose number, date or time doesn't fit its cell.
struct Room {
    // The same bytes serve a decimal, a 64-bit integer or a date, whichever pointer of the cell
    // reads them; hence the size of the one and the alignment of a double.
    alignas(double) uint8_t bytes[sizeof(ShrDecimal)];
};

// Those that the variable begins with, and these. As rt_set_flags.
void set_form(OBDATA* variable, const OBDATA& first, uint32_t flags) {
    // The flags lie in the low 16 bits and the type in the high 16, as free_texts assumes, too, so
    // that one 32-bit store sets both. What is passed in flags must stay within the low half, or
    // it would alter the type.
    uint32_t flags_and_type;
    std::memcpy(&flags_and_type, &first.flags, sizeof flags_and_type);
    flags_and_type |= flags;
    std::memcpy(&variable->flags, &flags_and_type, sizeof flags_and_type);
}

// Lays out the block behind the call: first the copy of the routine's entry with its variables,
// then the rooms, handed out in turn to variables marked IN_ROOM. It is also run again on a block
// that handlers have used, since they may have put blocks of their own where the pointers to the
// rooms were.
void make_variables(COB_THIS* ctx, RT_INNER_CALL* call, const OB_ROUTINE_ENTRY* routine) {
    auto* place = reinterpret_cast<uint8_t*>(call + 1);
    call->record.frame.routine = ob_copy_routine_entry(routine, place, ctx->lvalue_subpool);
    auto* room = reinterpret_cast<Room*>(place + ob_routine_copy_size(routine));
    const Variable* described = call->callee->variables.data();
    for (OB_LOOKUP_ENTRY& variable : rt_variables_of(call->record.frame.routine)) {
        variable.node = described->first;
        // The step to the next description stands in the condition, so that it is taken for
        // variables without a room, too.
        if (described++->kind & Variable::IN_ROOM)
            variable.node.data = room++;
    }
    call->refers_to_fields = false;
    call->has_nulls = false;
    call->has_data = false;
}

// Constant storage is the mark of a variable that hasn't been made yet. Whoever makes or ends such
// a variable asks for it first.
bool is_late(const OBDATA& variable) { // An ANY isn't any more when a number has been assigned to it.
    return variable.storage() == OB_KIND_CONSTANT;
}

// The arguments end right below the slot that precedes the call's own: three of them lie at
// slots() - 4 to slots() - 2.
OB_VALUE_SLOT* arguments_of(const RT_INNER_CALL* call) {
    return call->slots() - 1 - call->step->call_site.count;
}

// Of a parameter. A structure that is lent stays in its argument's slot, too.
bool owns_structure(const RT_INNER_CALL* call, uint32_t id) {
    // take_over_arguments zeroes the slot of whatever a parameter takes over, so an empty slot
    // means that the call has to end the structure.
    return call->callee->variables[id].kind & Variable::STRUCTURES && !arguments_of(call)[id].node.instance;
}

// To an instance, or to nothing.
bool refers(const Variable& variable, const OBDATA& cell) {
    return variable.kind == Variable::Object || (variable.kind == Variable::Any && cell.is_object());
}

// As ob_leave_to_parameter, but the parameter may have got something else while the call was unseen.
void leave_to_parameter(OBDATA* argument) {
    // The parameter counts a reference of its own by now, so the slot gives up the instance
    // instead of being a second way to it.
    if (argument->is_object() && !(argument->flags & OB_REFERENCE))
        argument->instance = nullptr;
}

// Handlers take a variable's data for a block of its own. Without memory it is null.
void give_variables_their_own(COB_THIS* ctx, const RT_INNER_CALL* call) {
    // While a call is unseen, its variables may point into argument slots or at the caller's data,
    // and its references to instances aren't counted. Handlers would free or overwrite such data
    // as if it were the variable's, so each variable gets a duplicate or a counted reference
    // before they run.
    const RT_CALLEE& callee = *call->callee;
    for (uint32_t id = 0; id < callee.variables.size(); ++id) {
        const Variable& variable = callee.variables[id];
        OBDATA& cell = call->variables()[id].node;
        // OB_BORROWED without OB_REFERENCE is how set_form and set_any mark a text that stays with
        // its owner. An ANY with a wide number still points at the argument's value, because
        // set_any copies the pointer alone.
        const bool is_lent = (variable.kind & (Variable::Text | Variable::Any) &&
                              (cell.flags & (OB_BORROWED | OB_REFERENCE)) == OB_BORROWED) ||
                             (variable.kind == Variable::Any && rt_needs_room(cell.type)); // by the argument
        // Data is duplicated, whereas for an instance a reference is counted. A structure that the
        // call owns is passed over, because take_over_arguments has already counted its reference.
        if (variable.kind & Variable::IN_ROOM || is_lent)
            ot_dup_node_data(ctx, &cell);
        else if ((refers(variable, cell) || variable.kind == Variable::Structure) && cell.instance &&
                 !owns_structure(call, id))
            cell.instance->insertReference(&cell.instance, OB_HOLDER_TRACED);
        if (id < callee.parameters && variable.kind & (Variable::Object | Variable::Any))
            leave_to_parameter(&arguments_of(call)[id].node);
    }
}

// While the call is in progress, as those of every call.
void make_late_variables(COB_THIS* ctx, const RT_INNER_CALL* call) {
    // A local is initialised in place from its declaration, while a parameter takes the argument
    // that has waited in its slot since set_other_parameter accepted it.
    const RT_CALLEE& callee = *call->callee;
    LookSymTable* table = &call->record.frame.routine->variables;
    for (uint32_t id = 0; id < callee.variables.size(); ++id) {
        OBDATA* cell = &call->variables()[id].node;
        // A variable that has got a value meanwhile must not be overwritten by its declaration.
        if (!(callee.variables[id].kind & Variable::MADE_LATE) || !is_late(*cell))
            continue;
        *cell = callee.declared[id].node;
        if (id >= callee.parameters) {
            ob_init_variable(ctx, call->group, table, id);
            continue;
        }
        OBDATA* argument = &arguments_of(call)[id].node;
        // The mark is set first, since ob_take_argument is handed the argument with its flags.
        if (callee.variables[id].is_read_only)
            argument->flags |= OB_REF_READONLY;
        ob_take_argument(ctx, call->group, table, id, argument);
        ob_leave_to_parameter(argument, *cell);
    }
}

bool accepts_object(const Variable& parameter, const OBDATA& argument) {
    if (!argument.is_object() || argument.is_null() || argument.is_packet() ||
        ob_subkind(argument.flags) & OB_CLASS_AUTOMATIC)
        return false;
    // A reference to nothing suits a parameter of whatever class, so there is no class to compare.
    if (!argument.instance)
        return true;
    const OB_OBJECT_LOCAL* instance = ob_as_local(argument.instance);
    // An instance without holders depends on its argument's slot alone, so it is accepted just
    // where the parameter can take it over. Its class may be a descendant of the wanted one.
    return instance && (instance->holderCount() || parameter.takes_unheld) &&
           rt_descends(instance->runtimeClass(), parameter.type);
}

// One that is lent is held by the caller's variable for as long as the call lasts; a copy is held by nobody.
bool accepts_structure(const Variable& parameter, const OBDATA& argument) {
    const OB_OBJECT_LOCAL* instance =
        argument.is_object() && !argument.is_null() ? ob_as_local(argument.instance) : nullptr;
    // The class has to be the very same here, not a descendant. A holder count above zero means
    // that the structure is lent, which suits Variable::Structure; a count of zero means a copy,
    // which the parameter has to be able to take over.
    return instance && instance->runtimeClass() == parameter.type &&
           (instance->holderCount() ? parameter.kind == Variable::Structure : parameter.takes_unheld);
}

// An array of instances is only lent: it would have to be ended by handlers.
bool accepts_instances(const OB_RUNTIME_CLASS* wanted, const OBDATA& argument) {
    if (argument.array->kind != OB_NARRAY_DYNAMIC || rt_owns_data(&argument))
        return false;
    const OB_CLASS_KEY type = argument.array->element_type;
    COB_THIS* ctx = argument.array->dynamic->alloc_obthis;
    // The element type is a key made of a group and a type. It is resolved to a class in the
    // context kept with the array, and the classes are compared, not the keys.
    return rt_known_class(ctx, ob_group_data(ctx, ob_key_group(type)), ob_key_type(type)) == wanted;
}

bool accepts_array(const Variable& parameter, const OBDATA& argument) {
    constexpr uint16_t SHAPE = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    if (argument.is_packet() || (argument.flags & SHAPE) != (OB_NEW_ARRAY & SHAPE) || !argument.array)
        return false;
    if (parameter.type)
        return accepts_instances(parameter.type, argument);
    // An array of ANY may contain instances, and ending it could end these as well. It is
    // therefore refused when the call would come to own it, but may be lent.
    const bool may_end_instances = argument.type == OB_ANY && rt_owns_data(&argument);
    if (argument.type != parameter.first.type || ob_is_class_type(argument.type) || may_end_instances)
        return false;
    const bool is_own = rt_owns_data(&argument), is_bounded = argument.array->kind != OB_NARRAY_DYNAMIC;
    // A read-only parameter takes fixed and dynamic arrays, own or lent. For the others the bounds
    // must agree, an own array has to be dynamic, and a lent one needs Variable::Array. So an own
    // array with fixed bounds is refused even by a parameter with fixed bounds.
    return parameter.is_read_only ||
           (is_bounded == parameter.is_bounded && (is_own ? !is_bounded : parameter.kind == Variable::Array));
}

bool accepts_late(const Variable& parameter, const OBDATA& argument) {
    return argument.type == parameter.first.type && !argument.is_null() && !argument.is_packet() &&
           !argument.is_array() && argument.storage() != OB_KIND_CONSTANT;
}

// A text, a number that lies in its cell or slot, or an instance that somebody holds. An enumerated value
// would have to name its class first.
bool accepts_any(const OBDATA& argument) {
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_IS_ARRAY;
    const OB_STORAGE_KIND storage = argument.storage();
    if (rt_holds_reference(&argument))
        return !(argument.flags & OB_REFERENCE) && rt_holds_object(&argument);
    // For a wide number set_any copies the pointer and not the value, so the value has to lie in
    // the argument's own room, where it stays for as long as the argument does.
    return rt_holds_text(&argument) ||
           (!(argument.flags & SHAPE) && !ob_is_class_type(argument.type) && argument.type != OB_BINARY &&
            (storage == OB_KIND_WORD || storage == OB_KIND_LONG ||
             (rt_needs_room(argument.type) && ot_in_own_room(&argument))));
}

// A field of which nobody has to hear, or its item, as long as nobody ends the instance or the array.
OBDATA* quiet_member(const OB_MEMBER_REFPAK& packet, bool takes_items) {
    OB_OBJECT_LOCAL* instance = ob_as_local(packet.instance);
    OBDATA* field = instance ? instance->quietField(packet.field) : nullptr;
    if (!field || packet.kind == OB_REFPAK_FIELD)
        return field;
    constexpr uint16_t KIND = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    // The item is compared with the number in use: in an array with three used items, 0 to 2 are
    // found and 3 gives null. With null the caller of this function treats the reference as one
    // that can't be followed.
    if (!takes_items || (field->flags & KIND) != (OB_NEW_ARRAY & KIND) || !field->array ||
        packet.item >= field->array->used())
        return nullptr;
    OBDATA* item = ob_narray_cell(field->array, packet.item);
    if (item->type == OB_DEC) // Its array has the scale.
        item->flags = ob_with_subkind(item->flags, ob_subkind(field->flags));
    return item;
}

// What steps find behind the reference, or null.
OBDATA* referred_cell(const OBDATA& argument, bool takes_items) {
    // Whatever isn't the packet of a cell is cast to that of a member, so a new kind of packet
    // would have to be told apart here first.
    const OB_REFPAK* packet = argument.is_packet() ? argument.packet : nullptr;
    return !packet ? nullptr
           : packet->kind == OB_REFPAK_CELL
               ? packet->cell
               : quiet_member(static_cast<const OB_MEMBER_REFPAK&>(*packet), takes_items);
}

bool enter(COB_THIS* ctx, RT_INNER_CALL* call) {
    // The call is announced as if it began now. The runtime is therefore put back to that moment
    // in the caller: the pc of the calling step, and a stack top right above the arguments.
    ctx->pc = call->step->pc;
    ctx->stack_top = call->slots() - 1;
    call->called = call->callee->routine.called_key();
    call->vtable_id = call->callee->routine.vtable_id;
    // rt_leave_call reports the exit after rt_end_call has had the instance, so the number is kept
    // in the call instead of being read from the instance then.
    call->serial = call->instance ? call->instance->serial : 0;
    // Failure is reported before a variable has got anything of its own or a held reference has
    // gone, so rt_enter_calls finds the block as an unseen call leaves it.
    if (!rt_begin_call(ctx, &call->instance))
        return false;
    OB_ROUTINE_ENTRY* copy = call->record.frame.routine;
    give_variables_their_own(ctx, call);
    // The variables have counted their own references by now. In the opposite order, an instance
    // held by this call alone would be without a holder in between.
    while (call->held_count) {
        OB_OBJECT*& held = call->held[--call->held_count];
        held->removeReference(&held);
    }
    ob_push_call_record(ctx, &call->record);
    ctx->curr_routine = copy;
    if (call->callee->has(Variable::MADE_LATE))
        make_late_variables(ctx, call);
    ob_push_current_group(ctx, call->group);
    // It can't fail: the block has its translation and its slots.
    rt_begin_run(ctx, &call->own_run, call->callee->routine.type, copy->pcode);
    // From here on, walks from the innermost call outwards, such as the one in rt_enter_calls,
    // stop at this call.
    call->is_entered = true;
    return true;
}

} // namespace

bool rt_find_references(RT_BASE_TABLE* bases, const RT_PROGRAM& program) {
    // One cell stands in for whatever reference can't be followed, in all scripts at once, so
    // nothing may be written to it.
    static OBDATA unknown = ob_node(uint64_t{0}, ob_with_storage(OB_NULL, OB_KIND_CONSTANT), OB_VOID);
    const auto* variables = reinterpret_cast<const OB_LOOKUP_ENTRY*>(bases->address[RT_LOCALS]);
    bool has_fields = false;
    for (uint32_t id = 0; id < program.references; ++id) {
        const OBDATA& variable = variables[id].node;
        // Items aren't asked for here, so a reference to an array's item counts as unknown even if
        // its field could be reached.
        if (OBDATA* cell = referred_cell(variable, false)) {
            rt_set_reference(bases, id, cell, variable.packet->group);
            has_fields |= variable.packet->kind != OB_REFPAK_CELL;
        } else { // Every step gives up on this one.
            rt_set_reference(bases, id, &unknown, OB_NO_GROUP);
        }
    }
    return has_fields;
}

static bool set_reference(RT_INNER_CALL* call, uint32_t id, const Variable& parameter, OBDATA* variable,
                          const OBDATA& argument) {
    // The item's address is kept for the length of the call, so a reference into an array is
    // admitted just where the callee's leaves_arrays allows it.
    OBDATA* cell = referred_cell(argument, call->callee->leaves_arrays);
    if (!cell) [[unlikely]]
        return false;
    variable->packet = argument.packet;
    // OB_NULL is left out, because whether the value is null is for the cell behind the reference
    // to tell.
    set_form(variable, parameter.first, argument.flags & RT_OF_THE_VALUE & ~OB_NULL);
    rt_set_reference(&call->bases, id, cell, argument.packet->group);
    // Both flags gather over the parameters. They have to be false when the binding starts, which
    // make_variables and rt_free_variables see to.
    call->refers_to_fields |= argument.packet->kind != OB_REFPAK_CELL;
    call->has_data |= rt_owns_packet(&argument);
    return true;
}

static void set_any(OBDATA* variable, const OBDATA& first, const OBDATA& argument) {
    *variable = first;
    variable->type = argument.type;
    variable->value = argument.value;
    const bool is_lent = argument.type == OB_STRING && !rt_owns_data(&argument);
    // The flags have three sources: those of the entry come from the declaration, those of the
    // value from the argument, and OB_BORROWED is worked out anew from who owns the text. Without
    // that last one, rt_free_variables would free the caller's text along with the variable.
    rt_set_flags(variable, (first.flags & RT_OF_THE_ENTRY) |
                               (argument.flags & ~(RT_OF_THE_ENTRY | OB_REFERENCE | OB_BORROWED)) |
                               (is_lent ? OB_BORROWED : 0));
}

// Copies the value into the room that the variable already points to; the variable's pointer stays
// as it is. Nothing is converted: an argument of another type, a null, a reference or an array is
// refused.
static bool set_wide_value(OBDATA* variable, const OBDATA& argument) {
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    if (argument.type != variable->type || (argument.flags & SHAPE) != (OB_NEW_POINTER & SHAPE) ||
        !argument.data)
        return false;
    if (variable->type == OB_DEC)
        return rt_move_decimal(variable, &argument);
    if (!rt_is_moment(variable->type))
        *variable->longlong = *argument.longlong;
    else if (rt_owns_data(&argument)) // The variable can't take over a block.
        return false;
    else
        *variable->datetime = *argument.datetime;
    return true;
}

// Whether the parameter has got something that only its argument's slot has had, and so has to own it.
static bool takes_over(const Variable& parameter, const OBDATA& variable) {
    // For instances the holder count decides, for texts and arrays the flags that the binding has
    // put in the variable. The variable must therefore be set before this is asked.
    if (parameter.kind & (Variable::Object | Variable::STRUCTURES))
        return variable.instance && !variable.instance->holderCount();
    return parameter.kind & (Variable::Text | Variable::Any | Variable::ARRAYS) &&
           (variable.is_array() || variable.type == OB_STRING) && rt_owns_data(&variable);
}

// Of the rarer kinds.
[[gnu::noinline]] static bool set_other_parameter(const Variable& parameter, OBDATA* variable,
                                                  const OBDATA& argument) {
    switch (parameter.kind) {
    case Variable::WideValue: return set_wide_value(variable, argument);
    case Variable::Any: set_any(variable, parameter.first, argument); return accepts_any(argument);
    case Variable::Structure:
    case Variable::OwnStructure:
        variable->instance = argument.instance;
        return accepts_structure(parameter, argument);
    case Variable::Array:
    case Variable::OwnArray: {
        // A read-only parameter marks its array as lent even when the argument is a copy with its
        // own data. The variable then doesn't free it, and the argument's slot remains its owner.
        const bool is_lent = parameter.is_read_only || !rt_owns_data(&argument);
        variable->array = argument.array;
        set_form(variable, parameter.first,
                 (argument.flags & RT_OF_THE_VALUE) | (is_lent ? OB_REF_READONLY : 0));
        return accepts_array(parameter, argument);
    }
    // The variable gets its first form, by which is_late can tell that make_late_variables still
    // has to move the argument in.
    default: // The argument waits in its slot.
        *variable = parameter.first;
        return parameter.kind == Variable::LateStructure ? accepts_structure(parameter, argument)
                                                         : accepts_late(parameter, argument);
    }
}

// A time becomes all zero, while other moments start at midnight on 1 January 1900. OB_TIME is
// tested first, or it would get that date wherever rt_is_moment counts it in.
static void clear_wide_value(OBDATA* variable) {
    if (variable->type == OB_DEC)
        rt_clear_decimal(variable);
    else if (variable->type == OB_TIME)
        *variable->datetime = {};
    else if (rt_is_moment(variable->type))
        *variable->datetime = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);
    else
        *variable->longlong = 0;
}

// Cells are overwritten here without anything being freed, so what the last call left in them must
// have been ended before. With two parameters and five variables, ids 2 to 4 are reset.
void rt_clear_locals(const RT_INNER_CALL* call) {
    const RT_CALLEE& callee = *call->callee;
    const Variable* described = callee.variables.data() + callee.parameters;
    OB_LOOKUP_ENTRY* variable = call->variables() + callee.parameters;
    for (const OB_LOOKUP_ENTRY* end = call->variables() + callee.variable_count; variable != end;
         ++described, ++variable) {
        // A double or wide value is cleared through its pointer: copying the first form over the
        // cell would lose the address of its room.
        if (described->kind == Variable::Double)
            *variable->node.number = 0;
        else if (described->kind == Variable::WideValue)
            clear_wide_value(&variable->node);
        else
            variable->node = described->first;
    }
}

[[gnu::noinline]] static void take_over_arguments(RT_INNER_CALL* call, OB_VALUE_SLOT* arguments) {
    for (uint32_t id = 0; id < call->callee->parameters; ++id) {
        const Variable& parameter = call->callee->variables[id];
        OBDATA* variable = &call->variables()[id].node;
        if (!takes_over(parameter, *variable))
            continue;
        // Zeroing the slot is what moves the ownership. Otherwise the data would be ended once
        // with the argument and once with the variable, and owns_structure would take the
        // structure for a lent one.
        arguments[id].node.value = 0;
        // A variable for an object counts no reference while the call is unseen, so the call's
        // held list keeps the instance. A structure is counted through its own variable, and
        // end_own_structure removes that reference.
        if (parameter.kind == Variable::Object)
            rt_hold_in_call(call, variable->instance);
        else if (parameter.kind & Variable::STRUCTURES)
            variable->instance->insertReference(&variable->instance, OB_HOLDER_TRACED);
    }
}

// No argument loses anything before all have been accepted. What a parameter has after it refused one doesn't
// matter. Texts and numbers come first, since they are the commonest.
bool rt_set_variables(RT_INNER_CALL* call, OB_VALUE_SLOT* arguments) {
    const RT_CALLEE& callee = *call->callee;
    const Variable* const described = callee.variables.data();
    OB_LOOKUP_ENTRY* const variables = call->variables();
    bool takes_data = false;
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        const Variable& parameter = described[id];
        const OBDATA& argument = arguments[id].node;
        OBDATA* variable = &variables[id].node;
        bool is_accepted;
        if (parameter.kind == Variable::Text) {
            // The pointer is taken without a copy in either case. A text that the argument owns
            // passes to the variable, which needs its slot emptied later; another one is marked as
            // borrowed, so that the call doesn't free it.
            const bool is_own = rt_owns_data(&argument);
            is_accepted = rt_holds_text(&argument);
            variable->text = argument.text;
            set_form(variable, parameter.first, is_own ? 0 : OB_BORROWED);
            takes_data |= is_own;
        } else if (parameter.kind & Variable::NUMBERS) {
            is_accepted = rt_take_number(variable, argument);
        } else if (parameter.kind == Variable::Reference) {
            is_accepted = set_reference(call, id, parameter, variable, argument);
        } else if (parameter.kind == Variable::Object) {
            is_accepted = accepts_object(parameter, argument);
            variable->instance = argument.instance;
            takes_data |= is_accepted && takes_over(parameter, *variable);
        } else {
            is_accepted = set_other_parameter(parameter, variable, argument);
            takes_data |= is_accepted && takes_over(parameter, *variable);
        }
        if (!is_accepted) [[unlikely]] {
            // An earlier parameter may have raised these flags in set_reference. With them lowered
            // and the slots untouched, the refused call leaves nothing to release.
            call->has_data = call->refers_to_fields = false;
            return false;
        }
    }
    rt_clear_locals(call);
    if (takes_data)
        take_over_arguments(call, arguments);
    // Gathers whatever makes the end of the call more than dropping its cells: data taken from
    // arguments, variables of the callee that may own something, references to fields, and what
    // set_reference or rt_hold_in_call has noted.
    call->has_data |= takes_data || callee.has_data || call->refers_to_fields;
    return true;
}

// Whether the callee might change, through one of its references, what is lent to it by the arguments in the
// set. A single value has nothing of another variable, unless it is an element or field of one. References to
// the caller's other variables can't do that.
static bool may_change_lent(const RT_CALLEE& callee, const OB_VALUE_SLOT* arguments, uint32_t lent,
                            std::span<const OB_LOOKUP_ENTRY> locals) {
    const auto* first = reinterpret_cast<const uint8_t*>(locals.data());
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        if (callee.variables[id].kind != Variable::Reference || !arguments[id].node.is_packet())
            continue;
        const OB_REFPAK* packet = arguments[id].node.packet;
        // A reference to a field or an item may lead to whatever an instance or array has, so the
        // answer is yes without a look at the arguments. A missing packet is treated alike.
        if (!packet || packet->kind != OB_REFPAK_CELL)
            return true;
        const OBDATA& cell = *packet->cell;
        const auto* place = reinterpret_cast<const uint8_t*>(&cell);
        const bool is_local = place >= first && place < first + locals.size_bytes();
        const bool is_single = !cell.is_array() && !ob_is_class_type(cell.type) && cell.type != OB_ANY;
        // Each round handles the lowest bit and clears it: the set 0b101 gives argument 0, then
        // argument 2.
        for (uint32_t set = lent; set; set &= set - 1) {
            const OBDATA& argument = arguments[std::countr_zero(set)].node;
            // Equal data is always a risk. Otherwise a reference to one of the caller's own
            // variables is harmless, and so is one to a single value elsewhere when the argument
            // is a text. A reference to a cell elsewhere still counts as a risk for a lent array.
            if (argument.data == cell.data || !(is_local || (is_single && rt_holds_text(&argument))))
                return true;
        }
    }
    return false;
}

bool rt_copy_unlent(COB_THIS* ctx, const RT_CALLEE& callee, const RT_ACTIVATION* caller,
                    const RT_STEP* step) {
    auto* const end = reinterpret_cast<OB_VALUE_SLOT*>(caller->bases.address[RT_SLOTS] + step->b.offset);
    OB_VALUE_SLOT* const arguments = end - step->call_site.count;
    uint32_t unlent = step->call_site.uncopied;
    // For an entered caller the current routine has the variables; an unseen one has them in the
    // copy in its own block.
    const OB_ROUTINE_ENTRY* routine = caller->is_entered
                                          ? ctx->curr_routine
                                          : static_cast<const RT_INNER_CALL*>(caller)->record.frame.routine;
    // If no reference can do harm, the set shrinks to arguments that the callee wants as its own
    // and to exposed ones that it doesn't list in safe_arguments. With uncopied 0b111,
    // own_arguments 0b001, exposed 0b110 and safe_arguments 0b100, what is left is 0b011.
    if (!callee.has(Variable::Reference) ||
        !may_change_lent(callee, arguments, unlent, rt_variables_of(routine)))
        unlent &= callee.own_arguments | (step->call_site.exposed & ~callee.safe_arguments);
    if (!unlent)
        return true;
    // The stack top stands right above the arguments while they are copied, and is put back
    // whether or not that succeeded.
    OB_VALUE_SLOT* const top = std::exchange(ctx->stack_top, end);
    const Trial trial(ctx);
    const bool is_done = rt_copy_arguments(ctx, arguments, unlent);
    ctx->stack_top = top;
    return is_done;
}

// The slots of the callers are older than the structure.
static void end_own_structure(COB_THIS* ctx, const RT_INNER_CALL* call, OBDATA* variable) {
    OB_OBJECT* structure = variable->instance;
    if (!structure) // It has been returned.
        return;
    structure->removeReference(&variable->instance);
    // Something else may have taken a reference during the call; then the structure lives on
    // without the variable.
    if (!structure->holderCount())
        rt_end_structure(ctx, structure, call->slots(), true);
}

OB_VALUE_SLOT* rt_find_first_borrower(const COB_THIS* ctx, RT_ACTIVATION* block) {
    // The search needn't begin at the stack's base if a caller already knows its first borrower,
    // since the slots below that one have been looked at before. When nothing lent is found, the
    // result is the block's own first slot.
    const RT_ACTIVATION* known = block;
    while (!known->first_borrower && known->caller)
        known = known->caller;
    OB_VALUE_SLOT* first = known->first_borrower ? known->first_borrower : ctx->stack_base;
    first = std::find_if(first, block->slots(),
                         [](const OB_VALUE_SLOT& slot) { return rt_may_be_lent(slot.node); });
    // What a call remembers must not lie beyond its own first slot. With a borrower at slot 14, a
    // block whose slots begin at 20 keeps 14, but its caller, whose slots begin at 10, keeps 10.
    for (RT_ACTIVATION* at = block; at && !at->first_borrower; at = at->caller)
        at->first_borrower = std::min(first, at->slots());
    return first;
}

// Whether perhaps only the call's references to its fields still hold some instance.
static bool may_end_referred(const RT_INNER_CALL* call) {
    const std::span arguments(arguments_of(call), call->callee->parameters);
    const auto leads_to_field = [](const OB_VALUE_SLOT& argument) {
        const OB_REFPAK* packet = argument.node.is_packet() ? argument.node.packet : nullptr;
        return packet && packet->kind != OB_REFPAK_CELL && packet->instance;
    };
    const auto references = std::ranges::count_if(arguments, leads_to_field);
    return std::ranges::any_of(arguments, [&](const OB_VALUE_SLOT& argument) {
        // The references are counted together, not for each instance, so the answer may be yes
        // without need. With two such references, an instance with two holders may have no others,
        // while one with three has at least one more.
        return leads_to_field(argument) && argument.node.packet->instance->holderCount() <= references;
    });
}

// There must be room on the list; it isn't checked here, so callers that can't be sure ask
// can_hold_another first. The entry's address identifies the holder, which is why the entry must
// stay in place until the reference is removed through it.
void rt_hold_in_call(RT_INNER_CALL* call, OB_OBJECT* instance) {
    OB_OBJECT*& held = call->held[call->held_count++];
    held = instance;
    instance->insertReference(&held, OB_HOLDER_ROOT);
    call->has_data = true;
}

bool rt_keep_for_variables(RT_ACTIVATION* innermost, OB_OBJECT* instance) {
    // The walk takes longer with each nested call, so it gives up at the ninth unseen one. On a
    // false result, calls that were already passed keep the hold they got, and it goes with the
    // rest of their held list.
    constexpr uint32_t FEW_CALLS = 8;
    uint32_t calls = 0;
    RT_ACTIVATION* at = innermost;
    for (; !at->is_entered; at = at->caller) {
        auto* call = static_cast<RT_INNER_CALL*>(at);
        const RT_CALLEE& callee = *call->callee;
        if (++calls > FEW_CALLS || call->instance == instance || call->refers_to_fields)
            return false;
        bool is_needed = false;
        for (uint32_t id = 0; id < callee.variable_count; ++id) {
            const OBDATA& variable = call->variables()[id].node;
            if (!refers(callee.variables[id], variable) || variable.instance != instance)
                continue;
            // A parameter that refers to the instance can't be helped by a hold here, nor can a
            // local once the list is full.
            if (id < callee.parameters || !call->can_hold_another())
                return false;
            // Several locals of a call may refer to the same instance; a single entry on the list
            // covers them.
            is_needed = true;
        }
        if (is_needed)
            rt_hold_in_call(call, instance);
    }
    // The walk has reached an entered activation, whose variables count references of their own.
    // Its references to fields are the one thing left to object to.
    return !at->refers_to_fields;
}

static bool constructs(const RT_INNER_CALL* call, const OB_OBJECT* instance) {
    // What a CONSTRUCT step makes is that step's result, so it has to outlive the call even when
    // its last holder goes.
    return instance == call->instance && call->step->action == RT_ACTION::CONSTRUCT;
}

// Whether a slot of the callers has the instance, too: it was read from a variable that has let go of it
// since. The slots of the arguments, and of a receiver that the call frees, end with the call.
static bool is_in_callers_slot(COB_THIS* ctx, const RT_INNER_CALL* call, OB_OBJECT* instance) {
    // frees_receiver adds 0 or 1, which moves the limit below the receiver's slot when the call
    // frees that one as well.
    OB_VALUE_SLOT* const first = arguments_of(call) - call->step->call_site.frees_receiver;
    OB_VALUE_SLOT* const top = std::exchange(ctx->stack_top, first);
    const bool is_found = ob_is_inst_held_by_runtime(ctx, instance);
    ctx->stack_top = top;
    return is_found;
}

// Where there are several, one that ends must refer to none, or another might end with it.
static bool can_end_held(COB_THIS* ctx, const RT_INNER_CALL* call, const OB_OBJECT* result) {
    const auto refers = [](const OBDATA& field) {
        return field.is_object() && field.instance;
    };
    return std::all_of(call->held, call->held + call->held_count, [&](OB_OBJECT* held) {
        // The list itself is one of the holders, so a count above 1 means that somebody else keeps
        // the instance. Failing that, and unless it is the result or under construction, it must
        // be able to end quietly and be in none of the callers' slots.
        return held == result || constructs(call, held) || held->holderCount() > 1 ||
               (rt_ends_quietly(ctx, held) && !is_in_callers_slot(ctx, call, held) &&
                (call->held_count == 1 || std::ranges::none_of(ob_as_local(held)->allFields(), refers)));
    });
}

bool rt_can_end_unseen(COB_THIS* ctx, const RT_INNER_CALL* call, const OB_OBJECT* result) {
    // A late structure rules out an unseen end from the start; the searches through holders and
    // slots come after this cheap test.
    return !call->callee->has(Variable::LateStructure) && can_end_held(ctx, call, result) &&
           !(call->refers_to_fields && may_end_referred(call));
}

static bool ends_structure(const RT_INNER_CALL* call, uint32_t id) {
    // A DataStructure that is still late was never made, so there is nothing to end.
    return owns_structure(call, id) || (call->callee->variables[id].kind == Variable::DataStructure &&
                                        !is_late(call->variables()[id].node));
}

// The argument of a read-only parameter can be a copy that its caller frees.
static bool ends_array(const RT_INNER_CALL* call, uint32_t id) {
    const RT_CALLEE& callee = *call->callee;
    return callee.variables[id].kind & Variable::ARRAYS &&
           (rt_owns_data(&call->variables()[id].node) ||
            (id < callee.parameters && rt_owns_data(&arguments_of(call)[id].node)));
}

bool rt_ends_text(const RT_INNER_CALL* call, const char16_t* text, bool is_part) {
    const auto is_own = [text](const OBDATA& cell) {
        // The addresses are compared, not the characters: what matters is whether this very block
        // goes away with the call.
        return rt_holds_text(&cell) && cell.text == text && rt_owns_data(&cell);
    };
    for (uint32_t id = 0; id < call->callee->variables.size(); ++id) {
        // A part of something can lie in whatever structure or array the call ends. It isn't
        // searched for there, so one such variable is enough for a yes.
        if ((is_part && (ends_structure(call, id) || ends_array(call, id))) ||
            is_own(call->variables()[id].node) ||
            (id < call->callee->parameters && is_own(arguments_of(call)[id].node)))
            return true;
    }
    // A held instance may have the text in one of its fields, so it counts as well.
    return is_part && call->held_count;
}

static void let_go_of_held(COB_THIS* ctx, RT_INNER_CALL* call, const OB_OBJECT* result) {
    while (call->held_count) {
        OB_OBJECT*& word = call->held[--call->held_count];
        OB_OBJECT* const held = word;
        held->removeReference(&word);
        // The result and an instance under construction stay alive even without a holder, since
        // the calling step still has to get them.
        if (held != result && !constructs(call, held) && !held->holderCount())
            rt_end_structure(ctx, held, call->slots());
    }
}

// Of a call whose variables are simple.
static void free_texts(COB_THIS* ctx, const RT_INNER_CALL* call) {
    constexpr uint32_t KIND = 0xFFFF0000 | OB_BORROWED | OB_REFERENCE;
    constexpr uint32_t OWN_TEXT = uint32_t{OB_STRING} << 16;
    const OB_LOOKUP_ENTRY* const variables = call->variables();
    for (uint32_t id = call->callee->variable_count; id-- > 0;) {
        uint32_t flags_and_type;
        std::memcpy(&flags_and_type, &variables[id].node.flags, sizeof flags_and_type);
        // One comparison checks that the type is a string and that neither OB_BORROWED nor
        // OB_REFERENCE is set. A lent text differs in one bit and is left to its owner.
        if ((flags_and_type & KIND) == OWN_TEXT)
            shr_subpool_free(ctx->heap, variables[id].node.text);
    }
    if (const uint32_t temporaries = call->step->call_site.temporaries) {
        // What a packet has of its own may take a script to end, which needs the slots above.
        OB_VALUE_SLOT* const top = std::exchange(ctx->stack_top, call->slots());
        rt_free_temporaries(ctx, arguments_of(call), temporaries);
        ctx->stack_top = top;
    }
}

[[gnu::noinline]] static void free_any_variables(COB_THIS* ctx, RT_INNER_CALL* call,
                                                 const OB_OBJECT* result) {
    const RT_CALLEE& callee = *call->callee;
    if (call->held_count)
        let_go_of_held(ctx, call, result);
    // Who frees an array looks for slots that still read it.
    OB_VALUE_SLOT* const top = std::exchange(ctx->stack_top, call->slots());
    for (uint32_t id = 0; callee.has(Variable::FREED) && id < callee.variables.size(); ++id) {
        OBDATA* cell = &call->variables()[id].node;
        const Variable& variable = callee.variables[id];
        // An ANY or a late variable may have got a text during the call, so its present content
        // decides, not its declaration.
        const bool is_text = variable.kind == Variable::Text ||
                             (variable.kind & (Variable::Any | Variable::Late) && rt_holds_text(cell));
        // At most one branch applies to a variable. The last is for a late parameter, whose
        // argument has stayed in its slot and is freed there, unless the parameter is read-only.
        if (is_text && rt_owns_data(cell))
            shr_subpool_free(ctx->heap, cell->text);
        else if (variable.kind & Variable::ARRAYS && rt_owns_data(cell))
            ot_free_array(ctx, cell);
        else if (ends_structure(call, id))
            end_own_structure(ctx, call, cell);
        else if (variable.kind & Variable::MADE_LATE && id < callee.parameters && !variable.is_read_only)
            rt_free_temporary(ctx, &arguments_of(call)[id]);
    }
    // Temporaries go after the variables, which may have borrowed from them until now.
    rt_free_temporaries(ctx, arguments_of(call), call->step->call_site.temporaries);
    ctx->stack_top = top;
}

static void forget_nulls(RT_INNER_CALL* call) {
    // The block can serve another call without make_variables being run in between, so a null mark
    // would outlast the call that set it.
    for (uint32_t id = 0; id < call->callee->variable_count; ++id) {
        if (call->callee->variables[id].kind == Variable::Word)
            call->variables()[id].node.flags &= ~OB_NULL;
    }
    call->has_nulls = false;
}

void rt_free_variables(COB_THIS* ctx, RT_INNER_CALL* call, const OB_OBJECT* result) {
    if (call->has_nulls)
        forget_nulls(call);
    // Simple variables can own nothing but texts, so the short loop will do as long as no instance
    // is held.
    if (call->callee->has_only(Variable::SIMPLE) && !call->held_count)
        free_texts(ctx, call);
    else
        free_any_variables(ctx, call, result);
    // rt_set_variables just adds to these flags, so they are lowered here for the next call.
    call->has_data = call->refers_to_fields = false;
}

static OB_VALUE_SLOT* slot_of_constructed(const RT_INNER_CALL* call) {
    return call->slots() - 2;
}

bool rt_construct_in(COB_THIS* ctx, RT_INNER_CALL* call, OB_RUNTIME_CLASS* type) {
    const Trial trial(ctx);
    OB_OBJECT* instance = OB_OBJECT_LOCAL::make(ctx, type, nullptr);
    if (!instance)
        return false;
    // The instance is in three places from here on: the slot where the step's result is expected,
    // the receiver, and the held list that keeps it alive. constructs() later saves it from being
    // ended with that list.
    sf_set(slot_of_constructed(call), instance, OB_NEW_POINTER, type->handle, type->group->id);
    call->instance = instance;
    rt_hold_in_call(call, instance);
    return true;
}

bool rt_make_local_structures(COB_THIS* ctx, const RT_INNER_CALL* call) {
    const RT_CALLEE& callee = *call->callee;
    bool has_made = false;
    for (uint32_t id = callee.parameters; callee.has(Variable::DataStructure) && id < callee.variable_count;
         ++id) {
        OBDATA* variable = &call->variables()[id].node;
        if (callee.variables[id].kind != Variable::DataStructure || !is_late(*variable))
            continue;
        const Trial trial(ctx);
        OB_OBJECT* structure = nullptr;
        // A structure that can't be created stays late, and the next ones are tried all the same.
        // The result tells whether at least one was made.
        if (OB_OBJECT_LOCAL::create(ctx, callee.variables[id].type, nullptr, &structure) < 0)
            continue;
        variable->instance = structure;
        // The declared flags replace the mark of a late variable, so that ends_structure now
        // counts the structure among those that the call ends.
        rt_set_flags(variable, callee.declared[id].node.flags & ~OB_NULL);
        // end_own_structure removes this reference when the call ends.
        structure->insertReference(&variable->instance, OB_HOLDER_TRACED);
        has_made = true;
    }
    return has_made;
}

RT_INNER_CALL* rt_new_inner_call(COB_THIS* ctx, RT_CALLEE* callee) {
    // There is a room for each variable, though make_variables hands them out just to those marked
    // IN_ROOM: with five variables, two of them wide, three rooms stay unused.
    void* block = shr_mem_new(sizeof(RT_INNER_CALL) + ob_routine_copy_size(callee->entry) +
                              callee->variable_count * sizeof(Room));
    if (!block)
        return nullptr;
    auto* call = new (block) RT_INNER_CALL{};
    const RT_ROUTINE& routine = callee->routine;
    const OB_PROTOTYPE& prototype = routine.prototype();
    call->callee = callee;
    call->group = routine.group;
    // The pointer leads into the same block, as do those to the rooms, so a call can't be moved or
    // copied once it is made.
    call->run = &call->own_run;
    call->record.frame.group = routine.group->id;
    call->record.frame.handle = routine.type->decl->handle;
    call->record.frame.module = prototype.module;
    call->record.frame.kind = prototype.is_event() ? RT_EVENT_CALL : RT_FUNCTION_CALL;
    call->record.frame.argument_count = prototype.argument_count();
    make_variables(ctx, call, callee->entry);
    // The bases are addresses in the copied routine, so the copy has to exist first.
    rt_set_bases(&call->bases, call->record.frame.routine, routine.group->id, callee->program);
    return call;
}

RT_ACTIVATION* rt_enter_calls(COB_THIS* ctx, RT_ACTIVATION* innermost) {
    RT_INNER_CALL* call = nullptr;
    // The calls are linked from the inside outwards but have to be entered the other way round,
    // each on top of its caller. If A is entered and has called B, which has called C, the walk
    // ends with B as the first and C as its next.
    for (RT_ACTIVATION* at = innermost; !at->is_entered; at = at->caller) {
        static_cast<RT_INNER_CALL*>(at)->next = call;
        call = static_cast<RT_INNER_CALL*>(at);
    }
    while (call && enter(ctx, call))
        call = call->next;
    if (!call) [[likely]] {
        rt_set_current_task_info(RT_RUN_TASK_SLOT, ctx->run);
        return innermost;
    }
    // The calls before this one have been entered, so its caller is the innermost that the runtime
    // knows, and the error is raised there.
    RT_ACTIVATION* caller = call->caller;
    while (call) {
        // This call and those inside it are dropped without having been entered. Their held
        // references go first, then the variables get their first form back for the next use of
        // the block.
        while (call->held_count)
            ob_clear_instance_ref(ctx, &call->held[--call->held_count]);
        make_variables(ctx, call, call->callee->entry);
        // The exchange moves on to the next call before the block is given back, after which its
        // next could no longer be relied on.
        rt_give_back(std::exchange(call, call->next));
    }
    rt_error(ctx, errors::out_of_memory);
    return caller;
}

bool rt_compute_unseen(COB_THIS* ctx, const RT_STEP* step, OB_VALUE_SLOT* top) {
    // Here the offset counts slots down from the top: with 2, the slot at top - 2 is kept. It is
    // copied before the handler runs, so that after a failure it has what it had before the step.
    OB_VALUE_SLOT* const changed = top - step->b.offset;
    OB_VALUE_SLOT kept;
    ot_slot_copy(&kept, changed);
    ctx->stack_top = top;
    const Trial trial(ctx);
    // The handler's own answer isn't enough, because it may report success although an error has
    // come up during the trial.
    if (step->call.handler(ctx, step->call.operands, nullptr) && !trial.has_failed()) [[likely]]
        return true;
    ot_slot_copy(changed, &kept);
    return false;
}

uint32_t rt_leave_call(COB_THIS* ctx, RT_INNER_CALL* call, RT_FLOW flow) {
    const RT_STEP* step = call->step;
    // The depth is worked out before rt_end_run gets the run that it is read from.
    const auto depth = static_cast<uint32_t>(call->own_run.scratch - ctx->stack_base);
    rt_set_current_task_info(RT_RUN_TASK_SLOT, nullptr);
    const OBDATA* constructed =
        step->action == RT_ACTION::CONSTRUCT ? &slot_of_constructed(call)->node : nullptr;
    const int32_t status = rt_end_run(ctx, &call->own_run, flow);
    rt_close_script(ctx, depth, step->call_site.count);
    rt_end_call(ctx, &call->instance);
    const bool has_failed = status < 0 || ctx->stop;
    // A construction fails with the call or with an exception that is still pending. The argument
    // is true in the second case alone, when the call itself went through.
    if (constructed && constructed->instance && (has_failed || ctx->pending_exception))
        ob_as_local(constructed->instance)->failConstruction(!has_failed);
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CALL)) // the script has begun the recording
        ob_activity_call(ctx, OB_ACTIVITY_EXIT, call->called, call->vtable_id, call->serial);
    if (constructed && ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
        ob_activity_create(ctx, OB_ACTIVITY_EXIT, call->called, call->serial);
    // Handlers have used the variables, so they are laid out anew before the block can serve as an
    // unseen call again. The call must not be touched after it is given back, which is why the
    // last line works with the stored status.
    if (ctx->call_sites->takes_back(call)) {
        call->is_entered = false;
        make_variables(ctx, call, call->callee->entry);
        rt_give_back(call);
    }
    return rt_conclude_call(ctx, status);
}

bool rt_return_from_call(COB_THIS* ctx, RT_INNER_CALL* call, OB_OBJECT* result) {
    // These are read before rt_leave_call, which may give the block back. The site belongs to the
    // step and so remains usable afterwards.
    const RT_STEP::CallSite& site = call->step->call_site;
    OB_VALUE_SLOT* const arguments = arguments_of(call);
    const bool refers_to_fields = call->refers_to_fields;
    if (result) // It may be in a variable of the call alone.
        ctx->return_value->node =
            ob_node(result, OB_NEW_POINTER, ob_as_local(result)->runtimeClass()->handle);
    // After a failure the arguments aren't freed here.
    if (!rt_leave_call(ctx, call, RT_FLOW::Ended))
        return false;
    {
        // The call may have taken the last other holder of its receiver, or of an instance that it got a
        // field of.
        std::optional<KeptResult> kept;
        // The result is kept while the arguments and the receiver are freed, which may end an
        // instance. This is needed in the rarer cases alone, hence the optional; it goes at the
        // end of the inner scope.
        if (site.frees_receiver || refers_to_fields)
            kept.emplace(ctx);
        rt_free_temporaries(ctx, arguments, site.temporaries);
        if (site.frees_receiver)
            rt_discard_if_unheld(ctx, arguments - 1);
    }
    if (result && ctx->call_return)
        ctx->call_return->node.value = 0;
    // A call that ended normally still gives false if freeing the arguments or the receiver has
    // left an exception pending.
    return !ctx->pending_exception;
}
