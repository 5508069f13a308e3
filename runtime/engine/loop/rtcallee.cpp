/*
 * Sorts a script's variables into the kinds of RT_CALLEE::Variable and turns down a script that
 * has one which fits none. The work starts in rt_prepare_callee, which goes through the variables
 * by id, parameters first: each gets a kind from the describe functions, and then a first value
 * that depends on that kind. The sets of arguments and the signature come last, because they are
 * computed from the finished list. The routine, entry, program, declarations and variable count
 * must be set beforehand, and the list must still be empty, since a variable is found by its
 * position in it.
 */
#include "engine/loop/rtcallee.h"

#include "classes/instances/obtraits.h"
#include "classes/routines/obproto.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtreads.h"
#include "engine/loop/rtsites.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <optional>

namespace {

using Variable = RT_CALLEE::Variable;

// Nothing for a variable that can't be made, or would have to be ended, without a script.
std::optional<Variable> describe_local(COB_THIS* ctx, OB_GROUP* group, const OBDATA& declared) {
    const bool holds_instances =
        ob_names_class(declared.type) && (declared.is_array() || declared.is_object());
    OB_RUNTIME_CLASS* type = holds_instances ? rt_known_class(ctx, group, declared.type) : nullptr;
    // A structure that comes into being with its variable can't be a plain cell. It is either mere
    // data, which an unseen call can make, or late; an array of such structures is late even if
    // their class is mere data.
    if (holds_instances && ob_subkind(declared.flags) & OB_CLASS_AUTOMATIC) {
        if (!rt_is_quiet_structure(ctx, type) || !ob_can_spare_copies(ctx, type))
            return std::nullopt;
        const bool is_data = !declared.is_array() && ob_class_traits(ctx, type).is_data;
        return Variable{.kind = is_data ? Variable::DataStructure : Variable::Late, .type = type};
    }
    // The value lies in the cell itself, so copying the cell is enough to make the variable. A
    // BINARY or ANY is held back from this and becomes late at the next test.
    const bool is_in_cell = !declared.is_array() && declared.storage() != OB_KIND_POINTER &&
                            declared.storage() != OB_KIND_CONSTANT;
    if (is_in_cell && declared.type != OB_BINARY && declared.type != OB_ANY)
        return Variable{Variable::Word};
    // What is left points to its value. A pointer that is already set is an initial value that
    // would need a copy of its own, so such a variable waits until the call is entered.
    if (declared.is_array() || declared.storage() != OB_KIND_POINTER || declared.value)
        return Variable{Variable::Late};
    if (holds_instances && !declared.is_null())
        return Variable{.kind = Variable::Object, .type = type};
    return Variable{declared.type == OB_DOUBLE     ? Variable::Double
                    : declared.type == OB_STRING   ? Variable::Text
                    : rt_needs_room(declared.type) ? Variable::WideValue
                                                   : Variable::Late};
}

bool is_unbounded(const LookSymTable& variables, uint32_t id) {
    // Without a definition there are no bounds, so OB_NO_CONST must be ruled out before the pool
    // is read.
    const uint32_t definition = variables.lookup->entries[id].extra;
    return definition == OB_NO_CONST ||
           !reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(variables.pool, definition))->is_bounded();
}

// An array that may have instances is passed only to a script that leaves it as it is.
std::optional<Variable> describe_array(COB_THIS* ctx, const RT_CALLEE& callee, uint32_t id, bool is_read_only,
                                       bool is_only_read) {
    const uint16_t type = callee.declared[id].node.type;
    Variable described = {is_only_read ? Variable::Array : Variable::OwnArray, is_read_only};
    described.is_bounded = !is_unbounded(callee.entry->variables, id);
    const bool is_marked = id < RT_MARKED_ARGUMENTS;
    // Items that are instances or ANY demand an array that is unbounded, only read and marked. For
    // other items a read-only parameter will always do; one by value must be marked, and either
    // only read or unbounded. So a bounded array of numbers that is passed by value and written to
    // makes the whole script unfit.
    const bool can_be_passed = ob_is_class_type(type) || type == OB_ANY
                                   ? is_only_read && is_marked && !described.is_bounded
                                   : is_read_only || (is_marked && (is_only_read || !described.is_bounded));
    if (!can_be_passed)
        return std::nullopt;
    if (ob_is_class_type(type)) {
        described.type = ob_get_runtime_class(ctx, callee.routine.group, type);
        if (!described.type || (described.type->is_automatic && !ob_can_spare_copies(ctx, described.type)))
            return std::nullopt;
    }
    return described;
}

std::optional<Variable> describe_parameter(COB_THIS* ctx, const RT_CALLEE& callee, uint32_t id,
                                           OB_PASSING passing) {
    const OBDATA& declared = callee.declared[id].node;
    const bool is_read_only = passing == OB_READ_ONLY, is_marked = id < RT_MARKED_ARGUMENTS;
    // A reference is followed through the base at RT_REFERRED plus its id, so a parameter with a
    // higher id than those bases allow for can't be served.
    if (passing == OB_BY_REFERENCE)
        return id < RT_FOLLOWED_REFERENCES ? std::optional(Variable{Variable::Reference}) : std::nullopt;
    if (passing == OB_VARIABLE_LIST)
        return std::nullopt;
    if (declared.type == OB_ANY && !declared.is_array())
        return is_read_only ? std::nullopt : std::optional(Variable{Variable::Any});
    // A parameter by value counts as only read if the script's code proves it. Beyond the marked
    // arguments that isn't looked into, and the parameter is taken for one that may change.
    const bool is_only_read =
        is_read_only || (is_marked && rt_only_reads(*callee.entry->pcode, *callee.program, id));
    if (declared.is_array())
        return describe_array(ctx, callee, id, is_read_only, is_only_read);
    std::optional<Variable> described = describe_local(ctx, callee.routine.group, declared);
    if (!described)
        return std::nullopt;
    described->is_read_only = is_read_only;
    if (!declared.is_object())
        return described;
    // Looked up again because describe_local leaves the class out for some kinds, while a
    // parameter that is an object can't do without it.
    described->type = rt_known_class(ctx, callee.routine.group, declared.type);
    const bool is_object = described->kind == Variable::Object;
    if (!described->type || (is_object ? is_read_only : !is_marked))
        return std::nullopt;
    if (is_object) {
        // Each parameter may need one of the places in `held`. With 4 parameters there is room
        // even if all are instances that nobody else holds; with 5 there might not be.
        described->takes_unheld = callee.parameters <= RT_HELD_INSTANCES;
    } else {
        // A structure that is read-only never counts as data here, so it becomes a Structure that
        // doesn't take an unheld one. Passed by value and only read, it takes one if it is mere
        // data. If the script may write to it, it takes one in either case, as OwnStructure when
        // it is data and as LateStructure when not.
        const bool is_data = !is_read_only && ob_class_traits(ctx, described->type).is_data;
        described->takes_unheld = is_data || !is_only_read;
        described->kind = is_only_read ? Variable::Structure
                          : is_data    ? Variable::OwnStructure
                                       : Variable::LateStructure;
    }
    return described;
}

// What a local array is filled with, if it is then only read. Else null.
OB_NARRAY* find_literals(const RT_CALLEE& callee, uint32_t id) {
    const auto table = std::ranges::find(callee.program->tables, id, &RT_TABLE::variable);
    const OBDATA& declared = callee.declared[id].node;
    // The test against the end must come first, as the others read the table. The literals can
    // stand in for the variable only if they have its very shape: dynamic just when the variable
    // is unbounded, with the same element type, and for DEC no scale in the declaration.
    const bool is_found =
        table != callee.program->tables.end() &&
        is_unbounded(callee.entry->variables, id) == (table->array->kind == OB_NARRAY_DYNAMIC) &&
        declared.type == ob_key_type(table->array->element_type) &&
        (declared.type != OB_DEC || ob_subkind(declared.flags) == OB_DEC_NO_SCALE) &&
        rt_only_reads(*callee.entry->pcode, *callee.program, id, table->pc);
    return is_found ? table->array : nullptr;
}

// What the variable has when a call begins. Steps take a late one for a constant, on which they give up. A
// parameter gets its argument's value besides, and what the argument's flags say of that.
OBDATA first_value(const Variable& variable, const OBDATA& declared, bool is_parameter, OB_NARRAY* literals) {
    // One buffer serves all calls, so a local text that starts with it is marked as borrowed: it
    // isn't the variable's to free.
    static char16_t empty[] = u"";
    OBDATA first = declared;
    if (variable.kind & (Variable::MADE_LATE | Variable::Any)) {
        first.value = 0;
        first.flags = ob_with_storage(declared.flags, OB_KIND_CONSTANT) | OB_NULL;
        first.declared = declared.type == OB_ANY ? OB_DECLARED_ANY : 0;
    } else if (variable.kind & (Variable::Reference | Variable::ARRAYS)) {
        // The bits that come from the argument are cleared here, so that they can be added without
        // leftovers of the declaration.
        first.flags &= ~RT_OF_THE_VALUE;
    } else if (variable.kind == Variable::Table) {
        first.array = literals;
        first.flags |= OB_REF_READONLY | OB_BORROWED;
    } else if (variable.kind == Variable::Text) {
        first.text = empty;
        first.flags |= !is_parameter ? OB_BORROWED : variable.is_read_only ? OB_REF_READONLY : 0;
    }
    return first;
}

// A bit for each parameter of these kinds, as in the sets of a call site.
uint32_t parameters_of(const RT_CALLEE& callee, uint16_t kinds) {
    uint32_t set = 0;
    // Parameters beyond the marked ones have no bit. For the kinds Word, OwnArray, Text and
    // OwnStructure, asking for CHANGED gives bits 1 and 3, which is 10.
    for (uint32_t id = 0; id < std::min(callee.parameters, RT_MARKED_ARGUMENTS); ++id)
        set |= callee.variables[id].kind & kinds ? 1u << id : 0;
    return set;
}

// The arguments that the script might change through its references. One to a number changes no text.
uint32_t changed_through_references(const RT_CALLEE& callee) {
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        const OBDATA& declared = callee.declared[id].node;
        // One reference to an array, text, ANY or class type is enough to make every argument
        // unsure.
        if (callee.variables[id].kind == Variable::Reference &&
            (declared.is_array() || declared.type == OB_STRING || declared.type == OB_ANY ||
             ob_is_class_type(declared.type)))
            return ~0u;
    }
    // Here the references, if there are any, lead to numbers. With a number by reference as
    // parameter 0 and a text as parameter 1, the text's set is 2 and the result is 0xFFFFFFFD: all
    // but the text.
    return callee.has(Variable::Reference) ? ~parameters_of(callee, Variable::Text) : 0;
}

// A text that the script might change through a reference has to lie in a slot, where its steps look for it.
uint64_t signature_of(const RT_CALLEE& callee) {
    // The kinds include those of locals, so a single late local or table already rules out a
    // signature. A script without parameters gives 0 as well.
    if (!callee.has_only(Variable::SIMPLE) || callee.parameters > RT_MARKED_ARGUMENTS)
        return 0;
    uint64_t signature = 0;
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        const Variable::Kind kind = callee.variables[id].kind;
        const uint16_t type = callee.declared[id].node.type;
        const bool is_safe = kind == Variable::Text && !(callee.unsure_arguments >> id & 1);
        if (kind == Variable::Reference)
            signature = rt_with_argument(signature, id, RT_BY_REFERENCE);
        else if (is_safe || (kind & Variable::NUMBERS && !ob_is_class_type(type)))
            signature = rt_with_argument(signature, id, static_cast<uint8_t>(type));
        else
            return 0;
    }
    return signature;
}

} // namespace

// The application's events of these names have rules of their own.
bool rt_prepare_callee(COB_THIS* ctx, RT_CALLEE* callee) {
    const RT_ROUTINE& routine = callee->routine;
    const OB_PROTOTYPE& prototype = routine.prototype();
    const OB_PCODE_BLOCK& code = *callee->entry->pcode;
    const uint32_t count = prototype.argument_count();
    if (callee->variable_count < count ||
        (prototype.is_event() &&
         (shr_names_equal(routine.name(), u"close") || shr_names_equal(routine.name(), u"destroy"))))
        return false;
    // Set before the loop, because describe_parameter compares it with the number of instances
    // that a call can hold.
    callee->parameters = count;
    for (uint32_t id = 0; id < callee->variable_count; ++id) {
        const OBDATA& declared = callee->declared[id].node;
        const bool is_parameter = id < count;
        constexpr uint16_t OF_OTHERS = OB_REFERENCE | OB_BORROWED;
        // A local whose declaration refers to or borrows something would start with a value that
        // isn't its own.
        if (!(declared.flags & OB_DEFINED) || (!is_parameter && declared.flags & OF_OTHERS))
            return false;
        std::optional<Variable> described =
            is_parameter ? describe_parameter(ctx, *callee, id,
                                              ob_proto_arguments(routine.group, &prototype)[id].passing())
                         : describe_local(ctx, routine.group, declared);
        if (!described)
            return false;
        OB_NARRAY* literals = is_parameter ? nullptr : find_literals(*callee, id);
        // This replaces Late, so that steps can read the array while the call is unseen. It has to
        // happen before first_value, which goes by the kind.
        if (literals)
            described->kind = Variable::Table;
        described->first = first_value(*described, declared, is_parameter, literals);
        if (is_parameter || described->kind != Variable::Object)
            callee->kinds |= described->kind;
        // Texts and ANYs count only if the code stores into them; otherwise they end with what
        // they were lent, and there is nothing to free on their account.
        callee->has_data |=
            !(described->kind & Variable::SIMPLE) || (described->kind & (Variable::Text | Variable::Any) &&
                                                      rt_stores_into(code, *callee->program, id));
        callee->variables.push_back(*described);
    }
    // The order matters: the unsure arguments include the script's own, and the signature reads
    // the unsure ones.
    callee->own_arguments = parameters_of(*callee, Variable::CHANGED);
    callee->unsure_arguments = callee->own_arguments | changed_through_references(*callee);
    callee->signature = signature_of(*callee);
    const bool has_references = callee->has(Variable::Reference);
    const RT_LEFT_ALONE left = has_references || callee->has(Variable::LENT)
                                   ? rt_left_alone(ctx, code, *callee->program)
                                   : RT_LEFT_ALONE::Nothing;
    callee->leaves_arrays = left != RT_LEFT_ALONE::Nothing;
    // With references no argument is taken as safe. Otherwise, for an Array as parameter 0 and a
    // Structure as parameter 1, the set is 3 if everything is left alone, but 1 if the answer is
    // weaker, as that vouches for arrays alone.
    if (callee->leaves_arrays && !has_references)
        callee->safe_arguments = parameters_of(
            *callee, left == RT_LEFT_ALONE::Everything ? Variable::LENT : uint16_t{Variable::Array});
    return true;
}
