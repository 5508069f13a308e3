/*
 * Turns checked expressions and statements into the instructions of a routine. `perform` takes a
 * statement, puts the address of its target on the stack, then the value, then the store; values
 * go through `push`, which calls itself for their operands. Much of the work is to know who frees
 * the data of a slot: `push` may leave a borrowed value, `push_owned` copies such data, and
 * `push_lent` copies only when it must and tells its caller. What could change while it waits on
 * the stack is copied, or computed early into a hidden variable from `locals_`, which is given
 * back afterwards.
 */
#include "compiler/code/cm_generator.h"

#include "engine/calls/rtcall.h"
#include "engine/instructions/rtrecords.h"
#include "numbers/classes.h"

namespace cm {
namespace {

constexpr uint16_t WITH_UPDATE = 2; // SM_DOT_LV: a control hears of the store

// Keeps the low 32 bits, so -1 becomes 0xFFFFFFFF.
Wide wide(int64_t value) {
    return {static_cast<uint32_t>(value)};
}

// The opcode for the types that travel in the slot's own room or are open, else the plain one.
RT_OPCODE variant(std::string_view stem, RT_OPCODE plain, const Type& type) {
    // The result of the lookup is used unchecked: a stem given here needs an opcode for each of
    // these four types.
    const bool special = type.is(OB_DOUBLE) || type.is(OB_DEC) || type.is(OB_LONGLONG) || type.is(OB_ANY);
    return special ? *find_opcode(stem, type) : plain;
}

// Gives the node without the conversions that need no code.
const Node& plain(const Unit& unit, const Node& node) {
    if (node.kind != Node::Conversion)
        return node;
    // An object seen as its ancestor, or a value as ANY, is the same slot. The call repeats for
    // what is inside, so an object made an ancestor and then ANY gives the object itself.
    const Type& from = node.operands[0].type;
    const bool widens = node.type.is(OB_ANY) || (from.is_object() && unit.descends(from, node.type));
    return widens ? plain(unit, node.operands[0]) : node;
}

// Whether the pushed slot already has data of its own. An ANY counts even when it comes from a
// variable, so it gets no second copy. Of the literals only a datetime does, because
// `push_literal` copies it at once.
bool is_temporary(const Node& value) {
    if (value.kind == Node::Literal)
        return value.type.is(OB_DATETIME) && !value.is_null();
    return value.type.is(OB_ANY) || (!value.is_place() && value.kind != Node::Self);
}

// Whether the effects can alter a value that waits on the stack. A local changes only through a
// reference to it, other places through calls too, and a literal not at all.
bool may_change(const Node& place, Effects effects) {
    return place.kind == Node::Local ? effects.references : effects.calls && place.kind != Node::Literal;
}

// Whether writing to the variable may change the value.
bool may_reach(const Node& variable, const Node& value) {
    // Two locals are the same variable or have nothing in common.
    if (variable.kind == Node::Local && value.kind == Node::Local)
        return variable.number == value.number;
    const auto is_whole = [](const Type& type) {
        return !type.array && !type.is_automatic() && !type.is(OB_ANY);
    };
    // Otherwise the types decide. A string and a long can't overlap, but an array, a structure or
    // an ANY may contain the other, so these count as reachable.
    return variable.type.code == value.type.code || !is_whole(variable.type) || !is_whole(value.type);
}

Effects effects_of(std::span<const Node> nodes) {
    Effects all;
    for (const Node& node : nodes)
        all |= node.effects;
    return all;
}

// What a call may do to a value that it is lent: to this routine's variables nothing but by the references
// that it gets, and a built-in one runs no script that could change others.
Effects effects_on(const Node& value, const Callee& callee, std::span<const Node> arguments) {
    // A write by reference sets both flags, because `may_change` looks at one of them for locals
    // and at the other for the rest.
    bool writes = false;
    for (size_t i = 0; i < arguments.size(); ++i)
        writes |= callee.arguments[i] == Callee::Reference && may_reach(arguments[i], value);
    return {!callee.built_in || writes, writes};
}

// Unlike `plain`, this also passes the conversions that need code.
const Node& without_conversions(const Node& node) {
    return node.kind == Node::Conversion ? without_conversions(node.operands[0]) : node;
}

// An instance that only the stack may have: it would wait for the collector if its slot were just dropped.
bool may_be_unheld(const Node& converted) {
    const Node& value = without_conversions(converted);
    return (converted.type.is_object() || value.type.is_object()) && !value.is_place() &&
           value.kind != Node::Self && value.kind != Node::Literal;
}

bool is_join(const Node& node) {
    return node.kind == Node::Operation && node.opcode == SM_CAT_STRING;
}

// Follows the left operands down: for (s + a) + b it compares s with the place. The answer decides
// only how the joins are grouped, not what text comes out.
bool begins_with(const Node& join, const Node& place) {
    const Node& left = join.operands[0];
    return is_join(left) ? begins_with(left, place) : left.kind == place.kind && left.number == place.number;
}

// (s + a) + b as s + (a + b), which the interpreter appends to s where it lies.
Node joined_from_second(Node join) {
    // ((s + a) + b) + c first has its left side turned into s + (a + b), then a + b is joined with
    // c, which gives s + ((a + b) + c). The order of the operands stays.
    if (!is_join(join.operands[0]))
        return join;
    Node outer = joined_from_second(std::move(join.operands[0]));
    // The outer join now covers all that the whole one did. The inner one has lost its first
    // operand, so its effects are computed anew.
    outer.effects = join.effects;
    join.operands[0] = std::move(outer.operands[1]);
    join.effects = effects_of(join.operands);
    outer.operands[1] = std::move(join);
    return outer;
}

// Types that share a store are named here; the lookup by name serves the rest and has to succeed.
RT_OPCODE assign_opcode(const Type& type) {
    if (type.is(OB_BOOL) || type.is(OB_CHAR))
        return SM_ASSIGN_ENUM;
    if (type.is(OB_DATE) || type.is(OB_DATETIME))
        return SM_ASSIGN_TIME;
    if (type.is(OB_BINARY))
        return SM_ASSIGN_BLOB;
    return type.is_automatic() ? SM_ASSIGN_ANCESTOR : *find_opcode("ASSIGN", type);
}

} // namespace

// --- Values ------------------------------------------------------------------------------------------------

void Generator::push(const Node& converted) {
    // Adds one slot, which may be borrowed: a caller that wants to free it or keep it uses
    // `push_owned` or `push_lent`.
    const Node& value = plain(unit_, converted);
    switch (value.kind) {
    case Node::Literal: return push_literal(value);
    case Node::Self:
        // The number counts the steps outward: 0 is the object itself, 1 its parent, and from 2 on
        // the instruction takes the number.
        if (value.number > 1)
            return code_.emit(SM_PUSH_NTH_PARENT, value.number);
        return code_.emit(value.number ? SM_PUSH_PARENT : SM_PUSH_THIS);
    case Node::Conversion: return push_conversion(value);
    case Node::Operation: return push_operation(value);
    case Node::Intrinsic: return push_intrinsic(value);
    case Node::Call: return push_call(value);
    case Node::List: return push_list(value);
    case Node::Create:
    case Node::CreateUsing: return push_creation(value);
    default: return push_place(value, false);
    }
}

// Gives the slot at this depth a copy of the data that it borrows; 1 is the top. A type without
// data needs no instruction.
void Generator::copy(const Type& type, uint16_t depth) {
    if (type.array)
        code_.emit(SM_COPY_ARRAY_INSTANCE, depth);
    else if (type.is_automatic())
        code_.emit(SM_COPY_STRUCTURE_INSTANCE, depth);
    else if (type.has_data())
        code_.emit(*find_opcode("COPY_LVALUE", type), depth);
}

void Generator::push_owned(const Node& converted) {
    const Node& value = plain(unit_, converted);
    push(value);
    // No copy is needed for what is temporary already, for a null, or for a reference to an object
    // that is not a structure.
    if (is_temporary(value) || value.is_null() ||
        (converted.type.is_object() && !converted.type.is_automatic()))
        return;
    // The data of a literal lies in the routine's pool, which must not be freed, so it has an
    // opcode of its own for the copy.
    if (value.kind == Node::Literal && value.type.has_data())
        code_.emit(*find_opcode("COPY_CONST", value.type), 1);
    else
        copy(value.type, 1);
}

// Pushes a value that its user only reads. `later` is what may happen while it waits there. True
// means that the caller has to free the slot: a local string is borrowed, but when a later
// argument may write to it by reference, it is copied and true comes back.
bool Generator::push_lent(const Node& converted, Effects later) {
    const Node& value = plain(unit_, converted);
    const bool owned = value.type.has_data() && (is_temporary(value) || may_change(value, later));
    if (owned)
        push_owned(value);
    else
        push(value);
    return owned;
}

void Generator::push_literal(const Node& literal) {
    const Type& type = literal.type;
    const Constant& value = literal.value;
    // A null still carries its type, so this comes before the cases that read the value.
    if (value.is_null())
        return code_.emit(SM_PUSH_NULL, unit_.code_of(type));
    if (type.is_enumeration())
        return code_.emit(SM_PUSH_CONST_ENUM, value.integer(), unit_.code_of(type));
    switch (type.code) {
    case OB_BYTE:
    case OB_INT:
    case OB_UINT:
    case OB_BOOL: return code_.emit(*find_opcode("PUSH_CONST", type), value.integer());
    case OB_LONG:
    case OB_ULONG: return code_.emit(*find_opcode("PUSH_CONST", type), wide(value.integer()));
    // The bits of the float travel as two words; the number is not converted to an integer.
    case OB_FLOAT:
        return code_.emit(SM_PUSH_CONST_FLOAT, std::bit_cast<Wide>(static_cast<float>(value.real())));
    case OB_CURSOR:
    case OB_PROC: return code_.emit(SM_PUSH_CONST_REF, wide(value.integer()));
    // Goes as a whole number that is then converted, and the type that `whole_number` picks for
    // the value chooses both opcodes.
    case OB_HANDLE:
        push_literal(make_literal(whole_number(value.integer()), {}));
        return convert({whole_number(value.integer()).type}, type, 1, false);
    // Goes as a string of the pool, so the conversion is told that its operand is not temporary
    // and leaves the string alone.
    case OB_CHAR:
        push_literal(make_literal(*fold_conversion(value, OB_STRING), {}));
        return convert({OB_STRING}, type, 1, false);
    // The copy follows at once, which is why `is_temporary` counts this literal and `push_owned`
    // adds no other.
    case OB_DATETIME:
        code_.emit(SM_PUSH_CONST_DATE, code_.constant(value));
        return code_.emit(SM_COPY_CONST_DATETIME, 1);
    default: return code_.emit(*find_opcode("PUSH_CONST", type), code_.constant(value));
    }
}

// --- Places ------------------------------------------------------------------------------------------------

void Generator::push_variable(const Node& variable, Use use) {
    // One row for each kind of variable. Only reading has opcodes by type; an address or a
    // reference is pushed alike for all types.
    constexpr struct {
        std::string_view stem;
        RT_OPCODE value, target, reference;
    } PUSHES[] = {
        {"PUSH_LOCAL_VAR", SM_PUSH_LOCAL_VAR, SM_PUSH_LOCAL_VAR_LV, SM_PUSH_LOCAL_VAR_RP},
        {"PUSH_LOCAL_ARGREF", SM_PUSH_LOCAL_ARGREF, SM_PUSH_LOCAL_ARGREF_LV, SM_PUSH_LOCAL_ARGREF_RP},
        {"PUSH_SHARED_VAR", SM_PUSH_SHARED_VAR, SM_PUSH_SHARED_VAR_LV, SM_PUSH_SHARED_VAR_RP},
        {"PUSH_SHARED_GLOBREF", SM_PUSH_SHARED_GLOBREF, SM_PUSH_SHARED_GLOBREF_LV, SM_PUSH_SHARED_GLOBREF_RP},
    };
    // The rows have to stand in the order of the node kinds that begin with `Node::Local`.
    const auto& push = PUSHES[variable.kind - Node::Local];
    code_.emit(use == Use::Value    ? variant(push.stem, push.value, variable.type)
               : use == Use::Target ? push.target
                                    : push.reference,
               variable.number);
}

// The object and the field's record.
void Generator::push_field_name(const Node& field, bool grow) {
    // Growth is passed on only through a structure, which lies within its holder. Behind a
    // reference to an object the array on the way is merely read.
    const Node& object = field.operands[0];
    if (object.is_place())
        push_place(object, grow && object.type.is_automatic());
    else
        push(object);
    const Type& type = field.type;
    // The digest covers the field's type with its class and bounds, so fields that differ there
    // get records of their own.
    const RT_FIELD_RECORD record = {
        code_.text(field.name), static_cast<uint16_t>(field.number),
        ob_field_digest(unit_.ctx, type.group, type.code, type.array, type.bounds)};
    code_.emit(SM_PUSH_CONST_REF, code_.record(record));
}

// With `grow` it is on the way to something that is written, so that unbounded arrays may grow.
void Generator::push_place(const Node& place, bool grow) {
    // Pushes the value found at the place. Each kind of place pushes what holds it first, so
    // a.b[i].c is worked off from a outward.
    if (place.kind == Node::Field) {
        push_field_name(place, grow);
        code_.emit(variant("DOT", SM_DOT, place.type), 0);
    } else if (place.kind != Node::Item) {
        push_variable(place, Use::Value);
    } else if (grow || !place.operands[0].type.bounds.empty()) {
        // An array with bounds, or one that may grow, takes the plain fetch; reading an item of an
        // unbounded array takes the opcodes below.
        push_item(place, grow, variant("INDEX", SM_INDEX, place.type));
    } else {
        // The opcode for doubles ends in DBL, so the lookup by type, which would ask for DOUBLE,
        // can't find it.
        push_item(place, grow,
                  place.type.is(OB_DOUBLE) ? SM_INDEX_ERR_CHK_DBL
                                           : variant("INDEX_ERR_CHK", SM_INDEX_ERR_CHK, place.type));
    }
}

// Turns the subscripts into one position on top of the stack. An unbounded array, or one dimension
// that starts at 1, needs one instruction for it.
void Generator::push_position(const Type& array, std::span<const Node> subscripts) {
    if (array.bounds.empty() || (array.bounds.size() == 1 && array.bounds[0].lower == 1)) {
        push(subscripts[0]);
        if (array.bounds.empty())
            return code_.emit(SM_CALC_UNBOUNDED_ARRAY_BOUND);
        return code_.emit(SM_CALC_SIMPLE_ARRAY_BOUND, wide(array.bounds[0].upper));
    }
    // The first subscript moves fastest. With bounds 0 to 4 and 1 to 3 the strides are 1 and 5,
    // since the first dimension has 4 - 0 + 1 = 5 items.
    int64_t stride = 1;
    for (size_t i = 0; i < subscripts.size(); ++i) {
        const auto [lower, upper] = array.bounds[i];
        push(subscripts[i]);
        code_.emit(SM_ARRAY_BOUND_INFO, wide(upper), wide(lower));
        // Takes the subscript and its two bounds. From the second dimension on it also takes the
        // position so far, hence -3 and the flag.
        code_.emit_varying(i ? -3 : -2, SM_CALC_COMPLEX_ARRAY_BOUND, wide(stride), i > 0);
        stride *= int64_t{upper} - lower + 1;
    }
}

// Subscripts that could replace the array are computed before it is pushed.
void Generator::push_item(const Node& item, bool grow, RT_OPCODE fetch) {
    const Node& array = item.operands[0];
    std::span subscripts = std::span(item.operands).subspan(1);
    std::vector<Node> held;
    // The excepted opcode gets the object and the field's name instead of the array, so no array
    // waits on the stack that a subscript could replace.
    if (fetch != SM_DOT_FLD_UPDATE_INDEX_RP && may_change(array, effects_of(subscripts))) {
        for (const Node& subscript : subscripts)
            held.push_back(hold(subscript));
        // The span now points into `held`, which must not grow or be released until the position
        // is computed.
        subscripts = held;
    }
    if (fetch == SM_DOT_FLD_UPDATE_INDEX_RP)
        push_field_name(array, grow);
    else
        push_place(array, grow);
    push_position(array.type, subscripts);
    code_.emit(fetch);
    for (Node& variable : held)
        release(std::move(variable));
}

// Pushes a reference packet for an argument. True means that the packet was made here and the
// caller frees it after the call; a variable that came by reference passes on the packet it holds,
// which belongs to the caller of this routine.
bool Generator::push_reference(const Node& place) {
    if (place.kind == Node::Field) {
        push_field_name(place, true);
        code_.emit(SM_DOT_LV, WITH_UPDATE);
    } else if (place.kind == Node::Item) {
        push_item(place, true,
                  place.operands[0].kind == Node::Field ? SM_DOT_FLD_UPDATE_INDEX_RP : SM_INDEX_RP);
    } else {
        push_variable(place, Use::Reference);
    }
    return place.kind != Node::ByReference;
}

// Pushes the address for a store and gives the mode that the store must be told. The two belong
// together: fields and items of fields go through a packet made here, a by-reference variable
// through the one it got, and the rest directly.
Generator::Mode Generator::push_target(const Node& place) {
    if (place.kind == Node::Field || (place.kind == Node::Item && place.operands[0].kind == Node::Field)) {
        push_reference(place);
        return THROUGH_OWN_PACKET;
    }
    if (place.kind == Node::Item)
        push_item(place, true, SM_INDEX_LV);
    else
        push_variable(place, Use::Target);
    return place.kind == Node::ByReference ? THROUGH_PACKET : DIRECT;
}

// --- Conversions -------------------------------------------------------------------------------------------

void Generator::push_conversion(const Node& conversion) {
    const Node& operand = conversion.operands[0];
    const Type& from = operand.type;
    const Type& to = conversion.type;
    // Asked of the node that really gets pushed, after the conversions without code, since that
    // one decides who frees the data.
    const bool temporary = is_temporary(plain(unit_, operand));
    // The opcodes that convert an ANY take no flag that tells a borrowed operand from a temporary
    // one. A string variable seen as ANY would be pushed without a copy, so it gets one here.
    if (from.is(OB_ANY))
        push_owned(operand);
    else
        push(operand);
    // From array to array the shape has to fit. Between a string and an array of characters
    // `convert` does the work.
    if (to.array && (from.array || from.is(OB_ANY)))
        reshape(temporary ? Type{OB_ANY} : from, to);
    else
        convert(from, to, 1, temporary);
}

// Converts the slot at this depth where it lies. `temporary` tells whether its data is its own,
// and matters only for strings and arrays.
void Generator::convert(const Type& from, const Type& to, uint16_t depth, bool temporary) {
    if (to.is_object())
        return code_.emit(SM_CNV_ANY_TO_OBJECT, depth, unit_.code_of(to)); // checks the class of any object
    if (to.is_enumeration())
        return code_.emit(SM_CNV_ANY_TO_ENUM, depth, unit_.code_of(to));
    // A temporary array is handed over as an ANY, as in `reshape`.
    if (from.array)
        return code_.emit(temporary ? SM_CNV_ANY_TO_STRING : SM_CNV_CHARARRAY_TO_STRING, depth);
    if (from.is(OB_STRING) && to.bounds.empty())
        return code_.emit(to.array ? SM_CNV_STRING_TO_CHARARRAY : SM_CNV_STRING_TO_CHAR, depth, temporary);
    // From INT to LONG this finds "CNV_INT_TO_LONG".
    if (!from.is(OB_STRING))
        return code_.emit(*find_opcode(std::string("CNV_").append(opcode_suffix(from)).append("_TO"), to),
                          depth);
    // The two bounds land on top of the string, so a string at depth 1 is then at depth 3.
    push_bounds(to);
    code_.emit(SM_CNV_STRING_TO_BOUNDED_CHARARRAY, depth + 2, temporary);
}

// The lower bound of the first dimension ends on top.
void Generator::push_bounds(const Type& array) {
    // Two slots for each dimension, the last dimension first. The operands stand in the other
    // order than in `push_position`: the opcodes that follow read the slots differently.
    for (size_t i = array.bounds.size(); i--;)
        code_.emit(SM_ARRAY_BOUND_INFO, wide(array.bounds[i].lower), wide(array.bounds[i].upper));
}

// The array is a borrowed one, or a temporary one that is given as ANY and freed.
void Generator::reshape(const Type& from, const Type& to) {
    const uint16_t element = unit_.code_of(to);
    // An array given as ANY has no bounds here, so the tests below ask for `from.array` as well.
    const bool bounded = !from.bounds.empty();
    if (to.bounds.empty())
        return code_.emit(!from.array ? SM_TRANSFORM_ANY_TO_UNBOUNDED
                          : bounded   ? SM_TRANSFORM_BOUNDED_TO_UNBOUNDED
                                      : SM_TRANSFORM_UNBOUNDED_TO_UNBOUNDED,
                          element);
    // The instruction takes all the bounds and leaves the new array in the old one's slot, so two
    // dimensions lower the stack by 4.
    const auto dimensions = static_cast<int32_t>(to.bounds.size());
    push_bounds(to);
    if (bounded)
        code_.emit_varying(-2 * dimensions, SM_TRANSFORM_BOUNDED_TO_BOUNDED, element, dimensions,
                           wide(to.element_count()), 0);
    else
        code_.emit_varying(-2 * dimensions,
                           from.array ? SM_TRANSFORM_UNBOUNDED_TO_BOUNDED : SM_TRANSFORM_ANY_TO_BOUNDED,
                           element, dimensions, wide(to.element_count()));
}

// --- Operators ---------------------------------------------------------------------------------------------

// Puts the value of an update's target under the right operand; true when it is a temporary there.
bool Generator::insert_target_value(const Node& left) {
    // The type of the target itself; `left` may have it converted to the type that the operator
    // works in.
    const Type& type = without_conversions(left).type;
    // The address lies below the right operand, and the value is put between them, at depth 2. For
    // ANY operators it is copied there, because they free it. An int target in a long addition is
    // converted there.
    code_.emit(SM_DUP_STACKED_LVALUE, 0);
    if (left.type.is(OB_ANY))
        copy(type, 2);
    else if (left.type != type)
        convert(type, left.type, 2, false);
    return left.type != type;
}

// The opcodes that compare arrays free nothing, so both have to be variables.
void Generator::compare_arrays(const Node& comparison) {
    std::vector<Node> held;
    for (const Node& array : comparison.operands) {
        // A variable may be pushed as it is unless computing the operands could change it.
        // Anything else goes into a hidden variable, which is released after the comparison.
        const bool stays = array.is_place() && !may_change(array, comparison.effects);
        push(stays ? array : held.emplace_back(hold(array)));
    }
    code_.emit(comparison.opcode);
    for (Node& variable : held)
        release(std::move(variable));
}

void Generator::push_operation(const Node& operation) {
    // With a single operand, front and back are the same node; it is then pushed once, as the
    // right one.
    const Node& left = operation.operands.front();
    const Node& right = operation.operands.back();
    if (left.type.array)
        return compare_arrays(operation);
    const bool open = left.type.is(OB_ANY); // those operators free their operands
    const auto push_operand = [&](const Node& operand, Effects later) {
        // An operand with data is copied for them even if it is a variable, or the variable would
        // lose its data. Without data there is nothing to free, so it may be lent.
        if (!open || !plain(unit_, operand).type.has_data())
            return push_lent(operand, later);
        push_owned(operand);
        return true;
    };
    // In an update the target's address is already on the stack, pushed by `assign`. Its value is
    // read only after the right operand is computed.
    const bool updates = without_conversions(left).kind == Node::Target;
    bool frees_left = !updates && operation.operands.size() == 2 && push_operand(left, right.effects);
    // Nothing is computed after the right operand, so it can't change while it waits.
    const bool frees_right = push_operand(right, {});
    if (updates)
        frees_left = insert_target_value(left);

    if (operation.opcode == SM_CAT_STRING || operation.opcode == SM_CAT_BINARY) {
        // A join leaves both operands to a second instruction. The first index is the left
        // operand, but the names begin with the top of the stack, which is the right one.
        constexpr RT_OPCODE DROPS[2][2] = {{SM_POP_POP, SM_FREE_POP}, {SM_POP_FREE, SM_FREE_FREE}};
        code_.emit(operation.opcode);
        code_.emit(DROPS[frees_left][frees_right]);
    } else if (Code::operand_count(operation.opcode) == 2) {
        // The right operand's flag goes first.
        code_.emit(operation.opcode, frees_right, frees_left);
    } else {
        code_.emit(operation.opcode);
    }
}

void Generator::push_intrinsic(const Node& intrinsic) {
    const std::vector<Node>& arguments = intrinsic.operands;
    const auto count = static_cast<int32_t>(arguments.size());
    // Needs at least one argument. The first one waits while the second is computed, and is the
    // only one that is reported as to be freed.
    const bool frees = push_lent(arguments[0], count > 1 ? arguments[1].effects : Effects{});
    if (count > 1)
        push(arguments[1]);
    // The result replaces the arguments, so two of them lower the stack by 1. The two branches
    // give the count and the flag in opposite order.
    if (intrinsic.opcode == SM_BLOB)
        code_.emit_varying(1 - count, SM_BLOB, frees, count);
    else if (intrinsic.opcode == SM_LOWERBOUND || intrinsic.opcode == SM_UPPERBOUND)
        code_.emit_varying(1 - count, intrinsic.opcode, count, frees);
    else if (Code::operand_count(intrinsic.opcode))
        code_.emit(intrinsic.opcode, frees);
    else
        code_.emit(intrinsic.opcode);
}

// --- Arrays and objects made -------------------------------------------------------------------------------

void Generator::push_list(const Node& list) {
    const Type& type = list.type;
    // The array takes the slots over, so each value needs data of its own.
    for (const Node& value : list.operands)
        push_owned(value);
    const auto count = static_cast<int32_t>(list.operands.size());
    // The code and the flags are those of an element, not of the array.
    const uint16_t element = unit_.code_of(type);
    const uint16_t flags = unit_.flags_of(type.element());
    if (type.bounds.size() == 1 && type.bounds[0].lower == 1)
        return code_.emit_varying(1 - count, SM_BUILD_BOUNDED_ARRAYLIST, element, flags, count,
                                  wide(type.bounds[0].upper));
    // Other bounds take two steps: three values for 0 to 2 become an unbounded array, which is
    // then reshaped and freed. An empty list adds a slot.
    code_.emit_varying(1 - count, SM_BUILD_UNBOUNDED_ARRAYLIST, element, flags, count);
    if (!type.bounds.empty())
        reshape({OB_ANY}, type);
}

// A nested class goes by its name, since a descendant of the class around it has its own version.
void Generator::push_creation(const Node& creation) {
    // The class name is pushed while the arguments of `emit` are evaluated, so its code comes
    // before this instruction.
    if (creation.kind == Node::CreateUsing)
        return code_.emit(SM_CREATE_USING, push_lent(creation.operands[0], {}));
    // Only a class nested in this very group counts; all others are created by their record as
    // external ones.
    const bool nested = creation.type.group == unit_.group && unit_.enclosing_of(creation.type);
    const RT_CLASS_RECORD record = {code_.text(unit_.name_of(creation.type)), unit_.code_of(creation.type),
                                    0};
    code_.emit(nested ? SM_CREATE : SM_CREATE_EXT_OBJ, code_.record(record));
}

// --- Calls -------------------------------------------------------------------------------------------------

void Generator::emit_call(const Callee& callee, const Type& result) {
    // Expects the object, if any, and the arguments on the stack, in that order. It frees nothing;
    // `push_call` does so afterwards.
    const size_t count = callee.arguments.size();
    const uint16_t as = callee.as ? unit_.code_of(*callee.as) : OB_NO_CLASS;
    // Shifted up so that the flags below can share its word; bits beyond 16 are dropped.
    const auto digest = static_cast<uint16_t>(callee.digest << RT_CALL_DIGEST);
    switch (callee.route) {
    case Callee::Object: {
        // An event is told from a function of the same name by a plus sign before its name.
        const RT_CALL_RECORD record = {callee.slot, as,
                                       code_.text(callee.event ? u'+' + callee.name : callee.name)};
        // A dynamic call puts its marks where the others put the digest, so the two are never
        // combined.
        return code_.emit(variant("DOTFUNCCALL", SM_DOTFUNCCALL, result), code_.record(record), count,
                          callee.posted * RT_CALL_POSTED | callee.dynamic * RT_CALL_DYNAMIC |
                              callee.event * RT_CALL_OPTIONAL | (callee.dynamic ? callee.marks : digest));
    }
    case Callee::Ancestor: {
        const RT_FIELD_RECORD record = {code_.text(callee.event ? u'+' + callee.name : callee.name),
                                        callee.slot, callee.digest};
        return code_.emit(SM_EVENTCALL, callee.slot, count, as, code_.record(record));
    }
    // Functions and system functions push their class first and then share the call below; the
    // other two routes have returned.
    case Callee::Function: code_.emit(SM_PUSH_FUNC_CLASS, callee.reference, 0); break;
    case Callee::System:
        code_.emit(SM_PUSH_FUNC_CLASS, classes::systemfunctions, classes::systemfunctions);
        break;
    }
    code_.emit(variant("CLASS_CALL", SM_CLASS_CALL, result), callee.slot, count,
               callee.posted * RT_CALL_POSTED | digest);
}

// Gives the list that tells what is to be freed of each element.
Wide Generator::push_bundle(const Node& list) {
    // One mode for each element, in the order of the array. A value followed by a by-reference
    // variable that is passed on gives RT_FREE_VALUE, RT_FREE_NOTHING.
    std::vector<uint16_t> modes;
    for (const Node& element : list.operands) {
        if (element.kind == Node::Reference) {
            modes.push_back(push_reference(element.operands[0]) ? RT_FREE_PACKET : RT_FREE_NOTHING);
        } else {
            push_owned(element);
            modes.push_back(RT_FREE_VALUE);
        }
    }
    code_.emit_varying(1 - static_cast<int32_t>(modes.size()), SM_BUILD_UNBOUNDED_ARRAYLIST, OB_ANY,
                       unit_.flags_of({OB_ANY}), modes.size());
    return {store_in_group(unit_, modes)};
}

void Generator::push_call(const Node& call) {
    const Callee& callee = *call.callee;
    // The operands before these are the object that is called, if there is one.
    const std::span arguments = std::span(call.operands).last(callee.arguments.size());
    // What is to be freed after the call, with depths from the top. The slots stay in place until
    // all is freed, so the depths hold whatever the order.
    std::vector<std::pair<RT_OPCODE, size_t>> frees;
    if (callee.route == Callee::Object) {
        push(call.operands[0]);
        if (may_be_unheld(call.operands[0]))
            frees.emplace_back(SM_FREE_NODE_N, arguments.size() + 1);
    }

    std::optional<Wide> bundle; // the last argument
    for (size_t i = 0; i < arguments.size(); ++i) {
        const Node& argument = arguments[i];
        const Callee::Argument passing = callee.arguments[i];
        // Of three arguments the first is at depth 3 and the last at 1; the object is then at 4.
        const size_t depth = arguments.size() - i;
        if (passing == Callee::Reference) {
            if (push_reference(argument))
                frees.emplace_back(SM_FREE_REF_PAK_N, depth);
        } else if (passing == Callee::Bundle) {
            bundle = push_bundle(argument);
        } else if (passing == Callee::Owned && !(callee.built_in && argument.kind == Node::Literal)) {
            // A script takes over the data of an owned argument, so it is not freed here. A
            // built-in function does not, so its copy is freed after the call.
            const bool has_data = plain(unit_, argument).type.has_data();
            if (callee.built_in && !has_data)
                push(argument);
            else
                push_owned(argument);
            // A call by name works on copies of its slots, which so keep their instances to its end.
            const bool outlasts = (callee.built_in || callee.dynamic) &&
                                  (may_be_unheld(argument) || plain(unit_, argument).type.is_automatic());
            if ((callee.built_in && has_data) || outlasts)
                frees.emplace_back(SM_FREE_NODE_N, depth);
        } else {
            // The slot waits through the later arguments and through the call itself, and a change
            // in either makes a copy necessary.
            Effects later = effects_of(arguments.subspan(i + 1));
            later |= effects_on(plain(unit_, argument), callee, arguments);
            // A script can keep an any as it is, so a structure in one must be nobody else's.
            const bool is_kept =
                !callee.built_in && argument.type.is(OB_ANY) && plain(unit_, argument).type.is_automatic();
            if (is_kept)
                push_owned(argument);
            // The order of the tests matters: a kept argument is on the stack already, and only
            // the first test stops `push_lent` from pushing it again.
            if (is_kept || push_lent(argument, later) || may_be_unheld(argument))
                frees.emplace_back(SM_FREE_NODE_N, depth);
        }
    }
    emit_call(callee, call.type);
    // The bundle is the last argument, hence depth 1. It goes by its list of modes, as it mixes
    // values and packets.
    if (bundle)
        code_.emit(SM_FREE_INV_METH_ARGS, 1, *bundle);
    for (const auto& [opcode, depth] : frees)
        code_.emit(opcode, depth);
    // Counts the object too. An object with two arguments makes 3 slots, which shrink to the one
    // of the result. Without operands there is no slot to reuse, so one is added.
    const auto slots = static_cast<int32_t>(call.operands.size());
    if (slots)
        code_.emit_varying(1 - slots, SM_POP_N_TIMES, slots);
    else
        code_.emit(SM_PUSH_RESULT);
}

// --- Statements --------------------------------------------------------------------------------------------

void Generator::assign(const Node& place, const Node& value) {
    // An object conversion that `plain` can't drop, so one that goes to a class that isn't an
    // ancestor.
    const bool narrows = value.kind == Node::Conversion && value.operands[0].type.is_object() &&
                         value.type.is_object() && &plain(unit_, value) == &value;
    // The caller's array may be one of a descendant.
    const bool may_narrow =
        place.kind == Node::Item && place.operands[0].kind == Node::ByReference && place.type.is_object();
    // The address has to be on the stack first: the store expects it below the value, and an
    // update reads its target through it.
    const Mode mode = push_target(place);
    // Such a value is pushed without a copy or a conversion of its own. A join that begins with
    // the target is regrouped below, so s = s + a + b appends a + b to s.
    if (narrows || place.type.is_automatic()) // the store checks the class, and copies a structure
        push(narrows ? value.operands[0] : value);
    else if (is_join(value) && begins_with(value, place))
        push_owned(joined_from_second(value));
    else
        push_owned(value);
    if (place.type.is(OB_ANY))
        code_.emit(SM_ASSIGN_ANY, mode, OB_ANY);
    else
        code_.emit(narrows || may_narrow ? SM_ASSIGN_ANCESTOR : assign_opcode(place.type), mode);
}

// The address of an item waits on the stack while the value is computed: what could replace the array goes
// first.
bool Generator::perform_with_held_operand(const Node& statement) {
    // False means that nothing was written and the statement can go the usual way.
    const Node& place = statement.operands[0];
    // Items of fields are left out since their address names the field and not the array.
    if (place.kind != Node::Item || place.operands[0].kind == Node::Field || statement.operands.size() == 1 ||
        !may_change(place.operands[0], statement.operands[1].effects))
        return false;
    Node safe = statement;
    Node* operand = &safe.operands[1];
    // The value of an update is an operation on its target, perhaps inside conversions. Only its
    // right operand may go ahead: in a[i] += f() that is f(), while the target has to stay in
    // place.
    if (statement.kind == Node::Update) {
        while (operand->kind == Node::Conversion)
            operand = &operand->operands[0];
        operand = &operand->operands[1];
    }
    *operand = hold(*operand);
    // Without effects the nested `perform` takes the usual way; otherwise it would come back here
    // without end.
    safe.operands[1].effects = {};
    perform(safe);
    release(*operand);
    return true;
}

void Generator::perform(const Node& statement) {
    // The kinds before `Assignment` are expressions. Their result is not used, so it is pushed as
    // its own and given up by the next instruction.
    if (statement.kind < Node::Assignment) {
        push_owned(statement);
        return code_.emit(SM_LVALUE_EXPR);
    }
    if (perform_with_held_operand(statement))
        return;
    // An update is stored like an assignment, as its value contains the operator and refers to the
    // target.
    if (statement.kind != Node::InPlace)
        return assign(statement.operands[0], statement.operands[1]);
    // The opcode works on the address itself, with one operand at most.
    const Mode mode = push_target(statement.operands[0]);
    if (statement.operands.size() > 1)
        push(statement.operands[1]);
    code_.emit(statement.opcode, mode, 0);
}

// Computes the value now and keeps it in a hidden variable that can be pushed later as a local.
// Each one has to go to `release` once its last use is written.
Node Generator::hold(const Node& value) {
    Node variable = locals_.borrow(value.type, value.at);
    assign(variable, value);
    return variable;
}

// A hidden variable must not keep an object alive.
void Generator::release(Node variable) {
    // A reference into the variable, so it must not be used after the move at the end.
    const Type& type = variable.type;
    // Structures and plain values are left as they are; only object references and ANY are
    // overwritten with a null.
    if ((type.is_object() && !type.is_automatic()) || type.is(OB_ANY))
        assign(variable, make_literal({type.code, {}}, type, {}));
    locals_.give_back(std::move(variable));
}

} // namespace cm
