// Conversions, operators and assignments.
#include "compiler/checking/cm_checker.h"

namespace cm {
namespace {

using enum Operator;

// Whether the node is a whole number that the type holds exactly.
bool is_literal_within(const Node& node, const Type& type) {
    // Converts the literal and looks whether it came through unchanged: 300 as OB_BYTE becomes 44,
    // so it isn't within. Nulls are sorted out first, as they have no integer to compare.
    return node.kind == Node::Literal && !node.is_null() && node.type.is_integer() && type.is_integer() &&
           fold_conversion(node.value, type.code)->integer() == node.value.integer();
}

// Such a literal isn't converted yet: Truncate(a / b, 0) divides by all of its digits.
bool has_more_digits_than_real(const Node& node) {
    // Above 2^53 a double skips whole numbers: 9007199254740993 would become 9007199254740992.
    return node.kind == Node::Literal && node.type.is_integer() && !node.is_null() &&
           (node.value.integer() > MOST_EXACT_REAL || node.value.integer() < -MOST_EXACT_REAL);
}

// An empty text stands for the character 0.
bool is_one_character(const Node& node) {
    return node.kind == Node::Literal && node.type.is(OB_STRING) && !node.is_null() &&
           node.value.text().size() <= 1;
}

Type arithmetic_type(Operator op, const Type& left, const Type& right) {
    // Indexed by the operator, so the order must be that of the first five operators, and the
    // caller must pass an arithmetic one.
    constexpr OT_OPERATOR OPERATORS[] = {OT_ADD, OT_SUB, OT_MULT, OT_DIV, OT_POWER};
    return number_type(OPERATORS[static_cast<size_t>(op)], left, right);
}

// A literal needs no widening, nor does what it is compared with, when that type holds it.
Type comparison_type(const Node& left, const Node& right) {
    // An OB_INT compared with the literal 5 is compared as OB_INT. With 70000, which would wrap to
    // 4464, number_type chooses instead.
    if (left.type == right.type || is_literal_within(right, left.type))
        return left.type;
    if (is_literal_within(left, right.type))
        return right.type;
    return number_type(OT_COMPARE, left.type, right.type);
}

// How many whole numbers of 32 bits are multiplied with each other, of which one of 64 counts as two. With
// few, a decimal holds each sum and product.
uint32_t count_factors(const Node& node) {
    // A leaf is one factor, or two when it was converted from OB_LONGLONG.
    if (node.kind != Node::Operation)
        return 1 + (node.kind == Node::Conversion && node.operands[0].type.is(OB_LONGLONG));
    uint32_t sum = 0, most = 0;
    for (const Node& operand : node.operands) {
        const uint32_t factors = count_factors(operand);
        sum += factors;
        most = std::max(most, factors);
    }
    // A product in decimals adds up the factors of its operands, while a sum takes the larger
    // count: `a * b + c` has 2. Products in OB_LONG don't add up, as they wrap and their low bits
    // stay right.
    return node.opcode == SM_MULT_DEC ? sum : most;
}

// Sums and products wrap, so one of whole numbers that ends in a narrow type needs no widening.
std::optional<Node> computed_narrow(const Node& node, const Type& narrow) {
    // An integer literal may wrap here like the sum around it. A decimal must come back unchanged:
    // 2.5 would become 2, so the computation stays wide.
    if (node.kind == Node::Literal) {
        Constant narrowed = *fold_conversion(node.value, narrow.code);
        const bool is_exact =
            !node.type.is(OB_DEC) || node.is_null() ||
            shr_dec_compare(fold_conversion(narrowed, OB_DEC)->decimal(), node.value.decimal()) == 0;
        return is_exact ? std::optional(make_literal(std::move(narrowed), node.at)) : std::nullopt;
    }
    // The operand was widened just for this computation, so the widening is dropped.
    if (node.kind == Node::Conversion && node.operands[0].type == narrow)
        return node.operands[0];
    // The decimal was made from an integer, which is converted directly to the narrow type.
    if (node.type.is(OB_DEC) && is_whole_number(node))
        return make_node(Node::Conversion, narrow, node.at, node.operands[0]);
    // The low bits of these four results depend on nothing but the low bits of the operands. That
    // isn't so for a quotient: the upper bits of `a + b` matter in `(a + b) / 2`.
    for (const Operator op : {Add, Subtract, Multiply, Negate}) {
        if (node.kind != Node::Operation || node.opcode != find_opcode(names_of(op).opcode, node.type))
            continue;
        Node narrowed = make_node(Node::Operation, narrow, node.at);
        narrowed.opcode = *find_opcode(names_of(op).opcode, narrow);
        for (const Node& operand : node.operands) {
            // One operand that can't be narrowed, such as a plain variable of a wider type, makes
            // the whole computation stay wide.
            std::optional<Node> part = computed_narrow(operand, narrow);
            if (!part)
                return std::nullopt;
            narrowed.add(std::move(*part));
        }
        return narrowed;
    }
    return std::nullopt;
}

} // namespace

Type number_type(OT_OPERATOR op, const Type& left, const Type& right) {
    return {ot_operand_type(op, left.code, right.code)};
}

bool is_whole_number(const Node& node) {
    return node.type.is_integer() ||
           (node.type.is(OB_DEC) && node.kind == Node::Conversion && node.operands[0].type.is_integer());
}

Node as_whole_number(Node number) {
    return number.type.is(OB_DEC) && is_whole_number(number) ? Node(std::move(number.operands[0])) : number;
}

// --- Conversions -------------------------------------------------------------------------------------------

bool Checker::converts(const Type& from, const Type& to) const {
    // OB_ANY goes both ways with all types, arrays included, so it is settled before the shapes
    // are compared.
    if (from.is(OB_ANY) || to.is(OB_ANY))
        return true;
    // Between an array and a single value there is just one bridge: a string and an array of
    // characters with at most one dimension.
    if (from.array != to.array)
        return (from.is(OB_STRING) && to.is_array_of(OB_CHAR) && to.bounds.size() <= 1) ||
               (from.is_array_of(OB_CHAR) && to.is(OB_STRING));
    // Arrays convert when their elements would: the same, both numbers, both texts, or one class
    // descending from the other. An array of OB_ANY goes with each of them.
    if (from.array)
        return from.code == OB_ANY || to.code == OB_ANY || from.element() == to.element() ||
               (is_number_type(from.code) && is_number_type(to.code)) ||
               (from.element().is_text() && to.element().is_text()) || unit_.descends(from, to) ||
               unit_.descends(to, from);
    // Classes convert in both directions, so a variable of the ancestor can be given where the
    // descendant is wanted.
    return from == to || (from.is_number() && to.is_number()) || (from.is_text() && to.is_text()) ||
           unit_.descends(from, to) || unit_.descends(to, from);
}

TextView conversion_hint(const Node& value, const Type& to) {
    const Type& from = value.type;
    const bool has_text =
        from.is_number() || from.is(OB_BOOL) || from.is(OB_DATE) || from.is(OB_TIME) || from.is(OB_DATETIME);
    if (has_text && to.is_text())
        return u"; 'String(...)' makes a text of it";
    // Texts never turn into numbers by themselves, so the hint depends on whether quotes were
    // written or a function is needed.
    if (!from.is_text() || !to.is_number())
        return u"";
    return value.kind == Node::Literal ? u"; numbers stand without quotes"
                                       : u"; functions as 'Long(...)' read numbers from texts";
}

Node Checker::convert_list(Node list, const Type& to) {
    // A list can become an array, an OB_ANY or a structure, nothing else.
    if (!to.array && !to.is(OB_ANY) && !to.is_automatic())
        mismatch(list, unit_.name_of(to));
    // Fewer values than the bounds allow are accepted: an array of 3 takes 2 values but not 4.
    if (!to.bounds.empty() && list.operands.size() > to.element_count())
        fail(Fault::Type, list.at, u"expected at most ", to.element_count(), u" values, found ",
             list.operands.size());
    // A structure wants exactly one value for each field, in the order of the fields. Each is
    // converted to its field's type now, because the list built below no longer knows these types.
    if (const auto fields = to.is_automatic() ? unit_.field_types(to) : std::nullopt) {
        if (fields->size() != list.operands.size())
            fail(Fault::Type, list.at, u"expected a value for each of the ", fields->size(), u" fields of '",
                 unit_.name_of(to), u"', found ", list.operands.size());
        for (size_t i = 0; i < fields->size(); ++i)
            list.operands[i] = convert(std::move(list.operands[i]), (*fields)[i]);
    }
    // The fields of a structure may differ in type, so their list is one of OB_ANY. For OB_ANY
    // itself the list keeps the type that its elements gave it.
    Node typed = make_node(Node::List,
                           to.array        ? to
                           : to.is(OB_ANY) ? list.type
                                           : Type{OB_ANY}.unbounded(),
                           list.at);
    for (Node& element : list.operands) {
        const Type wanted = typed.type.element();
        const bool fills_structure = element.kind == Node::List && wanted.is_automatic();
        // An array can't be an element, unless the element type is OB_ANY, the array is one of
        // characters, which may become a string, or it is a list that fills a structure.
        if (element.type.array && !wanted.is(OB_ANY) && !element.type.is_array_of(OB_CHAR) &&
            !fills_structure)
            mismatch(element, u"a single value");
        typed.add(convert(std::move(element), wanted));
    }
    if (to.array)
        return typed;
    // The typed list is wrapped as OB_ANY first. Since it is no longer a list node, convert
    // doesn't return here: it hands the node back for OB_ANY and adds one more conversion for a
    // structure.
    Node open = make_node(Node::Conversion, {OB_ANY}, list.at, std::move(typed));
    return convert(std::move(open), to);
}

// Who writes a number below 0 for an unsigned type wants it to wrap.
void Checker::warn_of_wrapping(const Node& written, const Constant& stored) {
    // Only a stored value below the written one is reported. 40000 as OB_INT is stored as -25536
    // and warned of; -1 as OB_UINT is stored as 65535 and passes.
    if (unit_.declarations_only || written.is_null() || !written.type.is_integer() ||
        !is_integer_type(stored.type) || written.value.integer() <= stored.integer())
        return;
    unit_.errors.warn(written.at, written.value.integer(), u" is too large for ",
                      unit_.name_of({stored.type}));
}

// Tries the cheapest form first: the value unchanged, a folded literal, a computation redone in
// the narrow type, and a conversion node last.
Node Checker::convert(Node from, const Type& to) {
    const Position at = from.at;
    // Undecided values must get their type before any type is compared, and a list goes its own
    // way before the equality test because its elements may still need conversion.
    decide(from, to);
    if (from.kind == Node::List)
        return convert_list(std::move(from), to);
    if (from.type == to)
        return from;
    // A null has no elements or fields, so it is refused for arrays and structures even where the
    // types would convert.
    if (!converts(from.type, to) || (from.is_null() && (to.array || to.is_automatic())))
        mismatch(from, unit_.name_of(to), conversion_hint(from, to));
    if (from.kind == Node::Literal && !to.array && !to.is(OB_ANY)) {
        // When the value can't be folded, as with a real beyond the range of the target, it stays
        // a conversion for the running program.
        if (std::optional<Constant> folded = fold_conversion(from.value, to.code)) {
            warn_of_wrapping(from, *folded);
            return make_literal(std::move(*folded), to, at);
        }
    }
    // A computation in decimals may shrink to types that rank below OB_ULONG, one in OB_LONG to
    // those below OB_LONG.
    const size_t limit = ot_number_rank(from.type.is(OB_DEC) ? OB_ULONG : OB_LONG);
    // Three factors of 32 bits make a product of at most 96 bits. With more, the decimal might
    // fail where narrow numbers would wrap, and the result would change.
    constexpr uint32_t MOST_FACTORS = 3;
    if (from.kind == Node::Operation && (from.type.is(OB_LONG) || from.type.is(OB_DEC)) && to.is_integer() &&
        ot_number_rank(to.code) < limit && count_factors(from) <= MOST_FACTORS) {
        if (std::optional<Node> narrow = computed_narrow(from, to))
            return std::move(*narrow);
    }
    // Goes back to the integer from before the decimal and converts that, so no detour through a
    // decimal is left in the program.
    if (from.type.is(OB_DEC) && to.is_integer() && is_whole_number(from))
        return convert(as_whole_number(std::move(from)), to);
    return make_node(Node::Conversion, to, at, std::move(from));
}

// --- Operators ---------------------------------------------------------------------------------------------

Node Checker::unary(Operator op, Node operand, Position at) {
    // OB_BOOL is what `not` works on. A number to be negated takes the type that number_type
    // gives, and OB_ANY stays open until the program runs.
    Type type = {OB_BOOL};
    if (operand.type.is(OB_ANY))
        type = operand.type;
    else if (op == Negate && operand.type.is_number())
        type = number_type(OT_NEGATE, operand.type, operand.type);
    else if (op == Negate)
        mismatch(operand, u"a number");
    operand = convert(std::move(operand), type);
    // The operand is folded after its conversion, so the literal already has the type that is
    // computed in. A null isn't folded and becomes an operation.
    if (operand.kind == Node::Literal) {
        if (std::optional<Constant> folded = fold(op, operand.value))
            return make_literal(std::move(*folded), at);
    }
    // `not` gives a boolean even when its operand is an OB_ANY.
    Node node = make_node(Node::Operation, op == Not ? Type{OB_BOOL} : type, at, std::move(operand));
    node.opcode = type.is(OB_BOOL) ? SM_NOT : *find_opcode(names_of(op).opcode, type);
    return node;
}

// The type in which both operands meet.
std::optional<Type> Checker::operand_type(Operator op, const Node& left, const Node& right) const {
    // A null without a type takes that of the other side. Two such nulls meet in OB_ANY.
    const Type& a = left.is_null() && left.type.is(OB_ANY) ? right.type : left.type;
    const Type& b = right.is_null() && right.type.is(OB_ANY) ? left.type : right.type;
    if (a.is(OB_ANY) || b.is(OB_ANY))
        return Type{OB_ANY};
    if (op == And || op == Or)
        return a.is(OB_BOOL) && b.is(OB_BOOL) ? std::optional(a) : std::nullopt;
    // comparison_type reads the types of the nodes themselves, where an untyped null is still
    // OB_ANY. So with a null on either side the adopted types are used.
    if (a.is_number() && b.is_number())
        return is_arithmetic(op)                   ? arithmetic_type(op, a, b)
               : left.is_null() || right.is_null() ? number_type(OT_COMPARE, a, b)
                                                   : comparison_type(left, right);
    // Two characters are compared as such, but added they make a string, which the rule for texts
    // below decides.
    if (a.is(OB_CHAR) && b.is(OB_CHAR) && op != Add)
        return a;
    // Must come before the rule for texts, which would widen the character to a string for a
    // literal such as 'a'.
    if ((op == Equal || op == Unequal) &&
        ((a.is(OB_CHAR) && is_one_character(right)) || (b.is(OB_CHAR) && is_one_character(left))))
        return Type{OB_CHAR};
    if ((a.is_text() || b.is_text()) && converts(a, {OB_STRING}) && converts(b, {OB_STRING}))
        return Type{OB_STRING};
    // The left type wins for arrays. A list on the right may also have other elements, as long as
    // it converts to that type.
    if (a.array && b.array)
        return a.element() == b.element() || (right.kind == Node::List && converts(b, a)) ? std::optional(a)
                                                                                          : std::nullopt;
    if (a.array != b.array)
        return std::nullopt;
    // Objects meet in the ancestor of the two; classes of which neither descends from the other
    // can't be compared.
    if (a == b || unit_.descends(b, a))
        return a;
    return unit_.descends(a, b) ? std::optional(b) : std::nullopt;
}

// Joining has an opcode name of its own, so `+` on strings and blobs is looked up as CAT. Empty
// when the operator has no opcode for the type, which binary reports.
static std::optional<RT_OPCODE> opcode_of(Operator op, const Type& operands) {
    if (op == Add && (operands.is(OB_STRING) || operands.is(OB_BINARY)))
        return find_opcode("CAT", operands);
    if ((op == And || op == Or) && operands.is(OB_BOOL))
        return op == And ? SM_AND : SM_OR;
    return find_opcode(names_of(op).opcode, operands);
}

// Brings both operands to one type, picks the opcode for it and folds the operation when two
// literals are left.
Node Checker::binary(Operator op, Node left, Node right, Position at) {
    // Each side may settle what the other leaves open. The right one sees the left one's type
    // after it was decided.
    decide(left, right.type);
    decide(right, left.type);
    if (is_comparison(op) && (left.is_null() || right.is_null()) && !unit_.declarations_only)
        unit_.errors.warn(at, u"a comparison with null is never true: is IsNull meant?");
    // Must precede operand_type, so that numbers that were whole are compared as integers and not
    // as the decimals they were turned into.
    if (!is_arithmetic(op) && left.type.is_number() && right.type.is_number()) {
        left = as_whole_number(std::move(left));
        right = as_whole_number(std::move(right));
    }
    const std::optional<Type> type = operand_type(op, left, right);
    const std::optional<RT_OPCODE> opcode = type ? opcode_of(op, *type) : std::nullopt;
    // An empty type leaves the opcode empty as well, so this one test covers both, and the type
    // can be used below.
    if (!opcode)
        fail(Fault::Type, at, u"'", names_of(op).symbol, u"' is not defined for ", unit_.name_of(left.type),
             u" and ", unit_.name_of(right.type),
             op != Add             ? u""
             : left.type.is_text() ? conversion_hint(right, left.type)
                                   : conversion_hint(left, right.type));
    Node node = make_node(Node::Operation, {is_arithmetic(op) ? type->code : uint16_t{OB_BOOL}}, left.at);
    node.opcode = *opcode;
    // Noted before the loop, which moves the operands away.
    const bool is_constant = left.kind == Node::Literal && right.kind == Node::Literal;
    for (Node* operand : {&left, &right}) {
        // An array keeps its own type, bounds included. Lists and nulls have no shape to keep and
        // take the common type.
        const bool keeps_shape = type->array && operand->kind != Node::List && !operand->is_null();
        // convert would fold the literal and round it, so the conversion node is made by hand.
        // Between two literals folding is wanted, and convert does it.
        if (!is_constant && type->is(OB_DOUBLE) && has_more_digits_than_real(*operand))
            node.add(make_node(Node::Conversion, *type, operand->at, std::move(*operand)));
        else
            node.add(keeps_shape ? std::move(*operand) : convert(std::move(*operand), *type));
    }
    if (node.operands[0].kind == Node::Literal && node.operands[1].kind == Node::Literal) {
        const Constant &a = node.operands[0].value, &b = node.operands[1].value;
        if (std::optional<Constant> folded = fold(op, a, b)) {
            // The warning doesn't stop the folding: the wrapped value becomes the literal.
            if (has_overflown(op, a, b, *folded) && !unit_.declarations_only)
                unit_.errors.warn(at, u"the result is too large for ", unit_.name_of({folded->type}));
            return make_literal(std::move(*folded), node.at);
        }
    }
    return node;
}

// --- Assignments -------------------------------------------------------------------------------------------

Node Checker::assignment(Node target, Node value) {
    // The conversion comes first, so a setter gets a value of the property's type too.
    value = convert(std::move(value), target.type);
    if (target.kind == Node::Property && !target.accessors.empty())
        return accessor_call(std::move(target), SETTER, {std::move(value)});
    // A property without accessors is written directly, as a field.
    if (target.kind == Node::Property)
        target.kind = Node::Field;
    // Taken before the target is moved from in the next line.
    const Position at = target.at;
    return make_node(Node::Assignment, {}, at, std::move(target), std::move(value));
}

// Chooses among three forms: reading and assigning a property, one opcode that works in place, or
// a separate computation whose result is stored.
Node Checker::update(Node target, Operator op, std::optional<Node> operand) {
    const Position at = target.at;
    const Type type = target.type;
    if (!operand && !type.is_number() && !type.is(OB_ANY))
        mismatch(target, u"a number");
    Node right = operand ? std::move(*operand) : make_literal(whole_number(1), at);
    if (target.kind == Node::Property) {
        // The object appears twice in the result, once for the getter or read and once for the
        // write, so a call in it would run twice.
        if (target.effects.calls)
            fail(Fault::Type, at, u"'", target.name,
                 u"' is read and written here, so its object can't come from a call");
        Node result = binary(op, read(target), std::move(right), at);
        return assignment(std::move(target), std::move(result));
    }
    if (type.array)
        mismatch(target, u"a single value");

    const std::string stem = operand     ? std::string(names_of(op).opcode) + "ASSIGN"
                             : op == Add ? "INCR"
                                         : "DECR";
    // In place, the operand is converted to the target's type first. Adding 0.5 to an OB_LONG that
    // way would lose the fraction, so it counts as inexact and is computed in the wider type
    // below.
    const bool exact =
        !operand || (type.is_integer() && right.type.is_integer()) ||
        (type.is_number() && right.type.is_number() && number_type(OT_ADD, type, right.type) == type);
    if (const std::optional<RT_OPCODE> opcode = exact ? find_opcode(stem, type) : std::nullopt) {
        Node node = make_node(Node::InPlace, {}, at, std::move(target));
        node.opcode = *opcode;
        if (operand)
            node.add(convert(std::move(right), type));
        return node;
    }
    // The Target node stands for the target's present value, so the target itself is in the tree
    // just once. The result is converted back to its type before it is stored.
    Node result = convert(binary(op, make_node(Node::Target, type, at), std::move(right), at), type);
    return make_node(Node::Update, {}, at, std::move(target), std::move(result));
}

} // namespace cm
