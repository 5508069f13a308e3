// The built-in functions that are one instruction, or with constant arguments none.
#include "compiler/checking/cm_checker.h"

#include <cmath>

namespace cm {
namespace {

// A row serves calls with a single argument: intrinsic() converts it to parameter, and the node it
// makes with opcode has the type result.
struct Intrinsic {
    TextView name;
    uint16_t parameter;
    uint16_t result;
    RT_OPCODE opcode;
};

// Of two with one name the first serves all types but that of the second. Int isn't here: its instruction
// gives 0 for what no integer holds.
constexpr Intrinsic INTRINSICS[] = {
    {u"asc", OB_STRING, OB_INT, SM_ASC},
    {u"cos", OB_DOUBLE, OB_DOUBLE, SM_COS},
    {u"exp", OB_DOUBLE, OB_DOUBLE, SM_EXP},
    {u"fact", OB_INT, OB_DOUBLE, SM_FACT},
    {u"inthigh", OB_LONG, OB_INT, SM_INTHIGH},
    {u"intlow", OB_LONG, OB_INT, SM_INTLOW},
    {u"isdate", OB_STRING, OB_BOOL, SM_ISDATE},
    {u"isnull", OB_ANY, OB_BOOL, SM_ISNULL},
    {u"isnumber", OB_STRING, OB_BOOL, SM_ISNUMBER},
    {u"istime", OB_STRING, OB_BOOL, SM_ISTIME},
    {u"len", OB_STRING, OB_LONG, SM_LEN_STRING},
    {u"len", OB_BINARY, OB_LONG, SM_LEN_BINARY},
    {u"log", OB_DOUBLE, OB_DOUBLE, SM_LOG},
    {u"logten", OB_DOUBLE, OB_DOUBLE, SM_LOGTEN},
    {u"lower", OB_STRING, OB_STRING, SM_LOWER},
    {u"pi", OB_DOUBLE, OB_DOUBLE, SM_PI},
    {u"rand", OB_LONG, OB_LONG, SM_RAND_LONG},
    {u"sin", OB_DOUBLE, OB_DOUBLE, SM_SIN},
    {u"sqrt", OB_DOUBLE, OB_DOUBLE, SM_SQRT},
    {u"tan", OB_DOUBLE, OB_DOUBLE, SM_TAN},
    {u"upper", OB_STRING, OB_STRING, SM_UPPER},
};

// Those with an opcode for each of several types, which the result has too.
constexpr struct {
    TextView name;
    // Part of the match: Max with three arguments finds no row, so numeric_intrinsic() gives
    // nothing for it.
    size_t arguments;
    // Looked up together with the common type of the arguments, which gives the opcode.
    std::string_view stem;
    OT_OPERATOR op;
} NUMERIC[] = {{u"abs", 1, "ABS", OT_ABS},
               {u"ceiling", 1, "CEILING", OT_CEILING},
               {u"mod", 2, "MOD", OT_MOD},
               {u"min", 2, "MIN", OT_MIN},
               {u"max", 2, "MAX", OT_MAX}};

Node make_intrinsic(RT_OPCODE opcode, uint16_t result, Position at, std::vector<Node> arguments) {
    Node node = make_node(Node::Intrinsic, {result}, at);
    node.opcode = opcode;
    for (Node& argument : arguments)
        node.add(std::move(argument));
    return node;
}

// A null literal is refused, so after a true result the value can be read without another test.
bool is_literal(const Node& node, uint16_t type) {
    return node.kind == Node::Literal && node.type.is(type) && !node.is_null();
}

// Date("2004-2-1"), Time("12:30:00") and DateTime of the two are how such constants are exported.
std::optional<Constant> moment_constant(TextView name, const std::vector<Node>& arguments) {
    const size_t count = arguments.size();
    // Folded from a literal text alone; with a variable the call falls through to nullopt and is
    // compiled as a call.
    if (count == 1 && is_literal(arguments[0], OB_STRING) && (name == u"date" || name == u"time"))
        return (name == u"date" ? read_date : read_time)(arguments[0].value.text());
    // The count is tested before an operand is touched. An inner Date("2004-2-1") has already
    // become a literal through intrinsic(), so DateTime(Date(...), Time(...)) arrives with two
    // literals and is folded once more.
    if (name != u"datetime" || count == 0 || count > 2 || !is_literal(arguments[0], OB_DATE) ||
        (count == 2 && !is_literal(arguments[1], OB_TIME)))
        return std::nullopt;
    const ShrDateTime& date = arguments[0].value.moment();
    const ShrDateTime time = count == 2 ? arguments[1].value.moment() : ShrDateTime{};
    return Constant{OB_DATETIME, shr_datetime_set(date.year(), date.month(), date.day, time.hour, time.minute,
                                                  time.second, time.microsecond)};
}

// What the function Blob makes bytes of.
bool has_bytes(const Type& type) {
    // Decides no more than whether new_blob() warns. An ANY passes, since what it holds shows only
    // when the program runs.
    return type.is_text() || type.is(OB_BINARY) || type.is(OB_ANY) || type.is_array_of(OB_BYTE) ||
           type.is_array_of(OB_CHAR);
}

// Looks through one conversion: in n / 2 with an integer n the first operand is n converted to a
// real, and this gives the integer type. The reference points into the operand, which must outlive
// it.
const Type& type_before_conversion(const Node& operand) {
    return operand.kind == Node::Conversion ? operand.operands[0].type : operand.type;
}

// A literal among the operands of a real quotient has become a real.
bool is_whole_literal(const Node& operand, double lowest, double highest) {
    // Both limits are included. A fraction fails, as 2.5 differs from its truncated value 2, while
    // 2.0 doesn't.
    return is_literal(operand, OB_DOUBLE) && operand.value.real() >= lowest &&
           operand.value.real() <= highest && operand.value.real() == std::trunc(operand.value.real());
}

// The quotient of whole numbers, which is a real, as a decimal.
Node decimal_quotient(const Node& quotient) {
    // Goes back to the operands as they were before they became reals, because a real would lose
    // digits: 9007199254740993 would turn into 9007199254740992. An operand that is no literal
    // must be a Conversion, as the source below it is what gets converted.
    Node decimal = make_node(Node::Operation, {OB_DEC}, quotient.at);
    decimal.opcode = SM_DIV_DEC;
    for (const Node& operand : quotient.operands)
        decimal.add(operand.kind == Node::Literal
                        ? make_literal(*fold_conversion(operand.value, OB_DEC), operand.at)
                        : make_node(Node::Conversion, {OB_DEC}, operand.at, operand.operands[0]));
    return decimal;
}

// Truncate(a / b, 0) of whole numbers, which is a decimal. The real quotient of numbers of up to 32 bits has
// the same whole part as the decimal one, and is of the number's type if the divisor is no less than 1. That
// of longer ones has too few digits, so they are divided as decimals, and the function takes the result.
std::optional<Node> whole_quotient(std::vector<Node>& arguments, Position at) {
    // In the quotient both operands are reals already, so the type before the conversion has to
    // tell the width.
    const auto is_small = [](const Node& operand) {
        const Type& type = type_before_conversion(operand);
        return type.is_integer() && ot_number_rank(type.code) <= ot_number_rank(OB_ULONG);
    };
    // From 0 to 32767. With a 32-bit n, n / 40000 fails here, and as neither side counts as long
    // either, the real quotient stays and Truncate is called with it.
    const auto is_small_literal = [](const Node& operand) {
        return is_whole_literal(operand, 0, INT16_MAX);
    };
    const auto is_whole = [=](const Node& operand) {
        return type_before_conversion(operand).is_integer() ||
               is_whole_literal(operand, -MOST_EXACT_REAL, MOST_EXACT_REAL);
    };
    // A literal 0 is needed; Truncate(a / b, 2) and a variable number of places are left alone.
    // This also proves that arguments[0] exists, so it must stay the first condition of the test
    // below.
    const bool without_places = arguments.size() == 2 && arguments[1].kind == Node::Literal &&
                                arguments[1].type.is_integer() && !arguments[1].is_null() &&
                                arguments[1].value.integer() == 0;
    if (!without_places || arguments[0].kind != Node::Operation || arguments[0].opcode != SM_DIV_DOUBLE)
        return std::nullopt;
    const Node &number = arguments[0].operands[0], &divisor = arguments[0].operands[1];
    const bool by_literal = is_small_literal(divisor);
    if ((is_small(number) || is_small_literal(number)) && (by_literal || is_small(divisor))) {
        // The type must hold the largest quotient. A literal divisor from 1 up can't make the
        // number larger, so its own width is enough. A variable divisor may be -1: -2147483648 /
        // -1 is 2147483648, too much for an OB_LONG, and an unsigned number may turn negative,
        // hence OB_LONGLONG.
        const Type whole = {!by_literal                                   ? OB_LONGLONG
                            : type_before_conversion(number).is(OB_ULONG) ? OB_ULONG
                                                                          : OB_LONG};
        // The inner conversion leaves the whole part and the outer one gives the decimal that
        // Truncate returns: 7 / 2 goes from 3.5 through 3 to the decimal 3.
        return make_node(Node::Conversion, {OB_DEC}, at,
                         make_node(Node::Conversion, whole, at, arguments[0]));
    }
    const auto is_long = [=](const Node& operand) {
        return type_before_conversion(operand).is_integer() && !is_small(operand);
    };
    // One operand longer than 32 bits is needed, or the real quotient is kept. The assignment
    // replaces the node that number and divisor refer into, so neither may be used after it.
    if (is_whole(number) && is_whole(divisor) && (is_long(number) || is_long(divisor)))
        arguments[0] = decimal_quotient(arguments[0]);
    // Empty even if the quotient has been exchanged: arguments is the request's own vector, so the
    // call made from it later finds the decimal quotient there.
    return std::nullopt;
}

} // namespace

// The type an argument is converted to, or OB_ANY if the function gets it in its own type.
// intrinsic() compares the result with the parameter in its table and gives up the instruction
// when they differ.
Type taken_type(TextView built_in, const Type& parameter, const Type& argument) {
    const auto as_it_is = [&](bool condition) {
        return condition ? Type{OB_ANY} : parameter;
    };
    if (built_in == u"len" || built_in == u"lena" || built_in == u"lenw")
        return as_it_is(argument.is(OB_ANY)); // a text or a blob
    if (built_in == u"isvalid")
        return as_it_is(argument.is(OB_ANY)); // what is no object isn't a valid one
    if (built_in.ends_with(u"withparm") || built_in == u"closewithreturn" || built_in == u"printrowboard")
        return as_it_is(argument.is(OB_ANY)); // a text, a number or an object
    // The table has Rand for OB_LONG, so this answer keeps an ANY away from the instruction.
    if (built_in == u"rand" && argument.is(OB_ANY))
        return {OB_DOUBLE};
    // A type whose sum with itself is an OB_LONG suits the instruction. Other numbers, such as
    // reals, keep their type and go to the function.
    if (built_in == u"rand")
        return as_it_is(argument.is_number() && !number_type(OT_ADD, argument, argument).is(OB_LONG));
    if (built_in == u"relativedate" && parameter.is_number() && argument.is(OB_ANY))
        return {OB_LONG};
    return as_it_is((built_in == u"int" || built_in == u"relativedate") && argument.is_number());
}

std::optional<Node> Checker::array_bound(Request& request) {
    std::vector<Node>& arguments = request.arguments;
    if (arguments.empty() || arguments.size() > 2 || request.style.event ||
        !(arguments[0].type.array || arguments[0].type.is(OB_ANY)))
        return std::nullopt;
    const bool upper = request.name == u"upperbound";
    if (arguments.size() == 2)
        arguments[1] = convert(read(std::move(arguments[1])), {OB_INT});
    // The array of a property isn't fetched; an accessor is asked for the bound. This must come
    // before read(), which would turn the property into a call of its getter. With one argument
    // the list handed on is empty.
    if (arguments[0].kind == Node::Property && arguments[0].type.array)
        return accessor_call(arguments[0], upper ? UPPER_BOUND : LOWER_BOUND,
                             {arguments.begin() + 1, arguments.end()});
    // A copy, because the next statement moves arguments[0] away and still needs its type.
    const Type type = arguments[0].type;
    arguments[0] = convert(read(std::move(arguments[0])), type);
    return make_intrinsic(upper ? SM_UPPERBOUND : SM_LOWERBOUND, OB_LONG, request.at, std::move(arguments));
}

std::optional<Node> Checker::numeric_intrinsic(Request& request) {
    std::vector<Node>& arguments = request.arguments;
    const auto function = std::ranges::find_if(NUMERIC, [&](const auto& row) {
        return row.name == request.name && row.arguments == arguments.size();
    });
    if (function == std::end(NUMERIC))
        return std::nullopt;
    for (Node& argument : arguments) {
        if (!argument.type.is_number() && !argument.type.is(OB_ANY))
            mismatch(argument, u"a number");
        // A bare null becomes an OB_LONG, so that number_type() below has a number on both sides.
        if (argument.is_null())
            argument = convert(std::move(argument), {OB_LONG});
    }
    // Decimals that are whole are computed as whole numbers, and the result becomes a decimal
    // again. The inner call finds the same row, as name and count haven't changed, so its result
    // isn't empty. It relies on as_whole_number() leaving no OB_DEC, or the recursion wouldn't
    // end.
    if (std::ranges::all_of(arguments, is_whole_number) &&
        std::ranges::any_of(arguments, [](const Node& argument) { return argument.type.is(OB_DEC); })) {
        std::ranges::transform(arguments, arguments.begin(), as_whole_number);
        return convert(*numeric_intrinsic(request), {OB_DEC});
    }
    // With one argument, first and last are the same. A single ANY makes the whole operation ANY,
    // as its number type isn't known yet.
    const Type first = arguments.front().type, last = arguments.back().type;
    const Type type =
        first.is(OB_ANY) || last.is(OB_ANY) ? Type{OB_ANY} : number_type(function->op, first, last);
    for (Node& argument : arguments)
        argument = convert(std::move(argument), type);
    // A whole number is its own ceiling, so the converted argument is the result and no
    // instruction is made.
    if (function->op == OT_CEILING && type.is_integer())
        return std::move(arguments[0]);
    return make_intrinsic(find_opcode(function->stem, type).value_or(SM_CEILING), type.code, request.at,
                          std::move(arguments));
}

// What is no text and no bytes goes to the function, as an ANY may hold either.
std::optional<Node> Checker::new_blob(Request& request) {
    std::vector<Node>& arguments = request.arguments;
    if (arguments.empty())
        return std::nullopt;
    // The list in Blob({72, 105}) becomes a byte array here, which lets the test below choose the
    // instruction.
    if (arguments[0].kind == Node::List && arguments[0].type.element().is_number())
        arguments[0] = convert(std::move(arguments[0]), Type{OB_BYTE}.unbounded());

    const Type& first = arguments[0].type;
    if (!has_bytes(first))
        unit_.errors.warn(arguments[0].at,
                          u"only texts and bytes give a blob that isn't empty: is BlobEdit meant?");
    // If the unit knows no such type, the comparison with the empty optional is false.
    const bool with_encoding = arguments.size() == 2 && arguments[1].type == unit_.find_type(u"encoding");
    if ((arguments.size() == 1 && first.is_array_of(OB_BYTE)) ||
        (first.is(OB_STRING) && (arguments.size() == 1 || with_encoding)))
        return make_intrinsic(SM_BLOB, OB_BINARY, request.at, std::move(arguments));
    return std::nullopt;
}

// Folding comes first, as a literal needs no instruction. Numeric functions and Truncate come
// before the test for one argument, since theirs may be two. An empty result means that the call
// stays a call.
std::optional<Node> Checker::intrinsic(Request& request) {
    std::vector<Node>& arguments = request.arguments;
    if (std::optional<Constant> moment = moment_constant(request.name, arguments))
        return make_literal(std::move(*moment), request.at);
    if (std::optional<Node> numeric = numeric_intrinsic(request))
        return numeric;
    if (std::optional<Node> whole =
            request.name == u"truncate" ? whole_quotient(arguments, request.at) : std::nullopt)
        return whole;
    if (request.name == u"blob")
        return new_blob(request);
    if (arguments.size() != 1 || arguments[0].kind == Node::List)
        return std::nullopt;

    const Type first = arguments[0].type;
    if (request.name == u"isvalid" && first.is_object())
        return make_intrinsic(SM_ISVALID, OB_BOOL, request.at, std::move(arguments));

    const Intrinsic* chosen = nullptr;
    // The first row of the name is taken at once, and a later one replaces it if it has the
    // argument's very type. Len of a blob begins with SM_LEN_STRING and ends with SM_LEN_BINARY;
    // Len of a number stays with the string row.
    for (const Intrinsic& candidate : INTRINSICS) {
        if (candidate.name == request.name && (!chosen || first.is(candidate.parameter)))
            chosen = &candidate;
    }
    // For Len of an ANY the string row is chosen, but taken_type() gives OB_ANY. The two differ,
    // so the function gets the value and finds out what it is.
    if (!chosen || taken_type(request.name, {chosen->parameter}, first) != Type{chosen->parameter})
        return std::nullopt;
    arguments[0] = convert(std::move(arguments[0]), {chosen->parameter});
    return make_intrinsic(chosen->opcode, chosen->result, request.at, std::move(arguments));
}

} // namespace cm
