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
    if (holds_instances && ob_subkind(declared.flags) & OB_CLASS_AUTOMATIC) {
        OB_RUNTIME_CLASS* type = rt_known_class(ctx, group, declared.type);
        if (!rt_is_quiet_structure(ctx, type) || !ob_can_be_spared(ctx, type))
            return std::nullopt;
        Variable described = {Variable::Late};
        if (!declared.is_array() && ob_class_traits(ctx, type).is_data)
            described.structure = type;
        return described;
    }
    const bool is_in_cell = !declared.is_array() && declared.storage() != OB_KIND_POINTER &&
                            declared.storage() != OB_KIND_CONSTANT;
    if (is_in_cell && declared.type != OB_BINARY && declared.type != OB_ANY)
        return Variable{Variable::Word};
    if (declared.is_array() || declared.storage() != OB_KIND_POINTER || declared.value)
        return Variable{Variable::Late};
    if (holds_instances && !declared.is_null())
        return Variable{.kind = Variable::Object, .type = rt_known_class(ctx, group, declared.type)};
    return Variable{declared.type == OB_DOUBLE     ? Variable::Double
                    : declared.type == OB_STRING   ? Variable::Text
                    : rt_needs_room(declared.type) ? Variable::WideValue
                                                   : Variable::Late};
}

bool is_unbounded(const LookSymTable& variables, uint32_t id) {
    const uint32_t definition = variables.lookup->entries[id].extra;
    return definition == OB_NO_CONST ||
           !reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(variables.pool, definition))->is_bounded();
}

std::optional<Variable> describe_parameter(COB_THIS* ctx, const RT_CALLEE& callee, uint32_t id,
                                           OB_PASSING passing) {
    const OBDATA& declared = callee.declared[id].node;
    const bool is_read_only = passing == OB_READ_ONLY;
    if (passing == OB_BY_REFERENCE)
        return id < RT_FOLLOWED_REFERENCES ? std::optional(Variable{Variable::Reference}) : std::nullopt;
    if (passing == OB_VARIABLE_LIST)
        return std::nullopt;
    if (declared.type == OB_ANY && !declared.is_array())
        return is_read_only ? std::nullopt : std::optional(Variable{Variable::Any});
    const bool is_only_read = is_read_only || (id < RT_MARKED_ARGUMENTS &&
                                               rt_only_reads(*callee.entry->pcode, *callee.program, id));
    if (declared.is_array()) {
        const bool is_marked = id < RT_MARKED_ARGUMENTS;
        const bool is_bounded = !is_unbounded(callee.entry->variables, id);
        const bool can_be_own = !is_bounded && is_marked;
        const bool has_instances = ob_is_class_type(declared.type);
        OB_RUNTIME_CLASS* type =
            has_instances ? ob_get_runtime_class(ctx, callee.routine.group, declared.type) : nullptr;
        const bool is_spared = type && (!type->is_automatic || ob_can_be_spared(ctx, type));
        const bool can_be_passed = has_instances ? is_spared && is_only_read && can_be_own
                                   : declared.type == OB_ANY
                                       ? is_only_read && can_be_own
                                       : is_read_only || can_be_own || (is_only_read && is_marked);
        if (!can_be_passed)
            return std::nullopt;
        Variable described = {Variable::Array, is_read_only, is_only_read, type};
        described.is_bounded = is_bounded;
        return described;
    }
    OB_GROUP* group = callee.routine.group;
    std::optional<Variable> described = describe_local(ctx, group, declared);
    if (!described || !declared.is_object()) {
        if (described)
            described->is_read_only = is_read_only;
        return described;
    }
    described->structure = nullptr;
    described->type = rt_known_class(ctx, group, declared.type);
    described->is_only_read = is_only_read;
    const bool is_structure = described->kind == Variable::Late;
    const bool can_be_own =
        is_structure && !is_read_only && described->type && ob_class_traits(ctx, described->type).is_data;
    if (is_structure && is_only_read)
        described->kind = Variable::Structure;
    else if (can_be_own)
        described->kind = Variable::OwnStructure;
    described->takes_unheld = (can_be_own && is_only_read) ||
                              (described->kind == Variable::Object && callee.parameters <= RT_HELD_INSTANCES);
    const bool can_be_passed = described->kind == Variable::Object ? !is_read_only : id < RT_MARKED_ARGUMENTS;
    return described->type && can_be_passed ? described : std::nullopt;
}

// A local array that is filled with literals, and then only read.
std::optional<Variable> describe_table(const RT_CALLEE& callee, uint32_t id) {
    const auto table = std::ranges::find(callee.program->tables, id, &RT_TABLE::variable);
    const OBDATA& declared = callee.declared[id].node;
    if (table == callee.program->tables.end() ||
        is_unbounded(callee.entry->variables, id) != (table->array->kind == OB_NARRAY_DYNAMIC) ||
        declared.type != ob_key_type(table->array->element_type) ||
        (declared.type == OB_DEC && ob_subkind(declared.flags) != OB_DEC_NO_SCALE) ||
        !rt_only_reads(*callee.entry->pcode, *callee.program, id, table->pc))
        return std::nullopt;
    Variable described = {Variable::Table};
    described.table = table->array;
    return described;
}

// The arguments that the script might change through its references. One to a number changes no text.
uint32_t changed_through_references(const RT_CALLEE& callee) {
    bool reaches_texts = false;
    uint32_t texts = 0;
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        const OBDATA& declared = callee.declared[id].node;
        if (callee.variables[id].kind == Variable::Reference)
            reaches_texts |= declared.is_array() || declared.type == OB_STRING || declared.type == OB_ANY ||
                             ob_is_class_type(declared.type);
        else if (callee.variables[id].kind == Variable::Text && id < RT_MARKED_ARGUMENTS)
            texts |= 1u << id;
    }
    return !callee.has_references ? 0 : reaches_texts ? ~0u : ~texts;
}

bool can_be_lent(const Variable& parameter) {
    return parameter.kind == Variable::Structure ||
           (parameter.kind == Variable::Array && parameter.is_only_read);
}

// A text that the script might change through a reference has to lie in a slot, where its steps look for it.
uint64_t signature_of(const RT_CALLEE& callee) {
    if (!callee.has_only_texts || callee.parameters > RT_MARKED_ARGUMENTS)
        return 0;
    uint64_t signature = 0;
    for (uint32_t id = 0; id < callee.parameters; ++id) {
        const Variable::Kind kind = callee.variables[id].kind;
        const uint16_t type = callee.declared[id].node.type;
        const bool is_safe = kind != Variable::Text || !(callee.unsure_arguments >> id & 1);
        if (kind == Variable::Reference)
            signature = rt_with_argument(signature, id, RT_BY_REFERENCE);
        else if (kind <= Variable::Text && !ob_is_class_type(type) && is_safe)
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
    const uint32_t count = prototype.argument_count();
    const std::span variables = rt_variables_of(callee->entry);
    if (variables.size() < count || (prototype.is_event() && (shr_names_equal(routine.name(), u"close") ||
                                                              shr_names_equal(routine.name(), u"destroy"))))
        return false;
    callee->parameters = count;
    for (uint32_t id = 0; id < variables.size(); ++id) {
        const OB_LOOKUP_ENTRY& variable = variables[id];
        constexpr uint16_t OF_OTHERS = OB_REFERENCE | OB_BORROWED;
        const bool is_parameter = id < count;
        std::optional<Variable> described =
            !(variable.node.flags & OB_DEFINED) || (!is_parameter && variable.node.flags & OF_OTHERS)
                ? std::nullopt
            : is_parameter ? describe_parameter(ctx, *callee, id,
                                                ob_proto_arguments(routine.group, &prototype)[id].passing())
                           : describe_local(ctx, routine.group, variable.node);
        if (!described)
            return false;
        if (!is_parameter && variable.node.is_array())
            described = describe_table(*callee, id).value_or(*described);
        callee->has_only_numbers &=
            described->kind <= Variable::Double || (described->kind == Variable::Object && !is_parameter);
        callee->has_only_texts &= described->kind <= Variable::Object ||
                                  described->kind == Variable::Reference || described->kind == Variable::Any;
        const bool is_reference = described->kind == Variable::Reference;
        described->form = (variable.node.flags & ~(is_reference ? RT_OF_THE_VALUE : OB_NULL)) |
                          (described->is_read_only ? OB_REF_READONLY : 0) |
                          uint32_t{variable.node.type} << 16;
        callee->has_late_variables |= described->kind == Variable::Late;
        callee->has_local_structures |= described->structure != nullptr;
        callee->has_references |= described->kind == Variable::Reference;
        callee->may_own_data |= described->kind == Variable::Text || described->kind == Variable::Array ||
                                described->kind == Variable::OwnStructure ||
                                described->kind == Variable::Any || described->kind == Variable::Late ||
                                (described->kind == Variable::Structure && described->takes_unheld);
        const bool is_late_structure = described->kind == Variable::Late && described->type;
        callee->has_late_structures |= is_late_structure;
        if (is_late_structure || described->kind == Variable::OwnStructure ||
            (described->kind == Variable::Array && !described->is_only_read))
            callee->own_arguments |= 1u << id;
        const bool can_be_text = described->kind == Variable::Text || described->kind == Variable::Any;
        callee->stores_texts |= can_be_text && rt_stores_into(*callee->entry->pcode, *callee->program, id);
        callee->variables.push_back(*described);
    }
    callee->unsure_arguments = callee->own_arguments | changed_through_references(*callee);
    callee->signature = signature_of(*callee);
    const bool takes_lent = std::ranges::any_of(std::span(callee->variables).first(count), can_be_lent);
    const RT_LEFT_ALONE left = takes_lent || callee->has_references
                                   ? rt_left_alone(ctx, *callee->entry->pcode, *callee->program)
                                   : RT_LEFT_ALONE::Nothing;
    const uint32_t marked = left == RT_LEFT_ALONE::Nothing ? 0 : std::min(count, RT_FOLLOWED_REFERENCES);
    for (uint32_t id = 0; id < marked; ++id) {
        Variable& variable = callee->variables[id];
        variable.takes_items = variable.kind == Variable::Reference;
        if (!callee->has_references && can_be_lent(variable) &&
            (variable.kind == Variable::Array || left == RT_LEFT_ALONE::Everything))
            callee->safe_arguments |= 1u << id;
    }
    return true;
}
