// Expressions, from the operators that bind least to single operands.
#include "compiler/syntax/cm_parser.h"

#include <algorithm>
#include <span>

namespace cm {
namespace {

using enum Operator;

// Bounds the height of the tree, not the number of operands. A chain such as 'a + b + c' grows in
// the loop of parse_operators without deeper recursion, so the Nesting there doesn't bound it,
// while a call with a thousand plain arguments is just one higher than its highest argument.
constexpr uint32_t MAX_HEIGHT = 500;

// The height has to be read before the operand is moved away. A parent of height 1 that adopts an
// operand of height 3 gets height 4; a lower operand leaves it as it is. A height of 500 passes
// and 501 fails, at the parent's position.
void adopt(Expression& parent, Expression operand) {
    parent.height = std::max(parent.height, operand.height + 1);
    if (parent.height > MAX_HEIGHT)
        fail(Fault::Limit, parent.at, u"expected an expression of at most ", MAX_HEIGHT,
             u" operators in a row");
    parent.operands.push_back(std::move(operand));
}

// The operand becomes operand 0 of the new node, so a binary operator has its left side there and
// adopts the right side as operand 1. It is taken by value, which lets a caller move a variable in
// and assign the result to the same variable.
Expression around(Expression::Kind kind, Position at, Expression operand, Operator op = {}) {
    Expression parent{.kind = kind, .at = at, .op = op};
    adopt(parent, std::move(operand));
    return parent;
}

// The opening bracket has been taken.
void parse_list(Cursor& in, Expression& parent, TextView close) {
    // '()' and '{}' may be empty, but an index needs at least one subscript. parse_operand takes
    // '[]' itself before it comes here.
    if (close != u"]" && in.accept(close))
        return;
    do {
        const Position at = in.position();
        // 'ref' has a meaning just between round brackets. The position was taken before the word,
        // so the Reference node begins at 'ref' and not at its operand.
        const bool reference = close == u")" && in.accept(u"ref");
        adopt(parent,
              reference ? around(Expression::Reference, at, parse_expression(in)) : parse_expression(in));
    } while (in.accept(u","));
    // For 'f(a b)' the message asks for ',' or ')', as the list could have gone on or ended there.
    if (!in.accept(close))
        in.expected(join(u"',' or '", close, u"'"));
}

// --- Names and calls ---------------------------------------------------------------------------------------

// The words of the language that can follow an operand.
bool goes_on(const Token& word) {
    return word.is_any({u"and", u"or", u"then", u"to", u"step", u"else"});
}

// Each of these words may also be the name of a variable or member.
bool at_call_style(const Cursor& in) {
    // Two words in a row are needed: in 'post + 1' or 'event(x)' the first word is itself the
    // name.
    if (!in.peek().is_any({u"event", u"function", u"post", u"trigger", u"dynamic", u"static"}) ||
        in.peek(1).kind != Token::Word)
        return false;
    // In 'dynamic and x' the second word is an operator, so 'dynamic' is read as an operand. It
    // still counts as a call style if it can't be a name here and a bracket follows the second
    // word.
    return !goes_on(in.peek(1)) || (!in.is_name() && in.peek(2).is(u"("));
}

// Scripts can't give a variable such a name, but some messages bring an argument that has it.
bool at_message_argument(const Cursor& in) {
    // 'f(end)' has such an argument, while 'end if' keeps its meaning, because 'if' is a word that
    // can't follow an operand.
    return in.peek().is_any({u"end", u"readonly", u"type"}) &&
           (in.peek(1).kind != Token::Word || goes_on(in.peek(1)));
}

// The name, and when it is called the words before it and the arguments after it.
void parse_name_or_call(Cursor& in, Expression& expression, Expression::Kind call) {
    // Has to be known before the loop takes the words: after them a bracket is required, and
    // without them a bare name is enough.
    const bool styled = at_call_style(in);
    // Tested anew for each word, so the last one stays as the name: 'post event foo(x)' takes two
    // words and calls 'foo', and 'event event(x)' takes one and calls 'event'.
    while (at_call_style(in)) {
        const Token& word = in.take();
        expression.style.event |= word.is(u"event");
        expression.style.posted |= word.is(u"post");
        expression.style.dynamic |= word.is(u"dynamic");
    }
    // For a member this replaces the position of the dot, so errors point at the name.
    expression.at = in.position();
    expression.spelling = in.peek().spelling;
    expression.name = in.word(u"a name");
    if (!styled && !in.peek().is(u"("))
        return;
    // A Call has its arguments from operand 0 on. A MemberCall already holds its object as operand
    // 0, so its arguments begin at 1.
    expression.kind = call;
    in.expect(u"(");
    parse_list(in, expression, u")");
}

Expression parse_name(Cursor& in) {
    Expression name{.kind = Expression::Name};
    // An empty scope differs from none: '::x' sets it to an empty text, a plain 'x' leaves it
    // unset.
    if (in.accept(u"::"))
        name.scope = u"";
    else if (in.accept(u"super", u"::"))
        name.scope = u"super";
    else if (!in.is_name() && !at_call_style(in) && !at_message_argument(in))
        in.expected(u"an expression");
    // Takes a name as long as a '::' or a nested class follows, and leaves the last name for
    // parse_name_or_call. 'a::b::c' gives the scope 'a::b' and the name 'c'.
    while (in.is_name() && in.peek(1).is_any({u"::", u"`"})) {
        // An unset and an empty scope both start without a separator, so '::a::b' ends with the
        // scope 'a', and 'super::a::b' with 'super::a'.
        Text scope = std::move(name.scope).value_or(u"");
        if (!scope.empty())
            scope += u"::";
        scope += in.take().text;
        if (in.accept(u"`"))
            scope += u'`' + in.name(u"the name of a nested class");
        in.expect(u"::");
        name.scope = std::move(scope);
    }
    parse_name_or_call(in, name, Expression::Call);
    return name;
}

// --- Operands ----------------------------------------------------------------------------------------------

Constant parse_number(Cursor& in, TextView sign = {}) {
    const std::optional<Constant> value = read_number(Text(sign) + in.peek().text);
    if (!value)
        in.expected(u"a number within the range of a double");
    in.take();
    return *value;
}

// Without a literal nothing is taken, and parse_primary goes on at the same token. A literal with
// an impossible value fails instead of giving nullopt, which would let it be tried as something
// else.
std::optional<Constant> parse_literal(Cursor& in) {
    const Token& token = in.peek();
    // The token is taken after the check, so that the error is raised while the cursor still
    // stands at the literal.
    const auto valid = [&](std::optional<Constant> value, TextView what) {
        if (!value)
            in.expected(what);
        in.take();
        return value;
    };
    switch (token.kind) {
    case Token::Number: return parse_number(in);
    case Token::Date: return valid(read_date(token.text), u"a date of the calendar");
    case Token::Time: return valid(read_time(token.text), u"a time of the day");
    // Going through c_str ends the constant at the first null character of the text.
    case Token::String: return Constant{OB_STRING, Text(in.take().text.c_str())};
    default: break;
    }
    if (token.is_any({u"true", u"false"}))
        return truth(in.take().is(u"true"));
    return in.accept(u"null") ? std::optional(Constant{}) : std::nullopt;
}

Expression parse_primary(Cursor& in) {
    const Position at = in.position();
    if (std::optional<Constant> value = parse_literal(in))
        return {.kind = Expression::Literal, .at = at, .value = std::move(*value)};
    if (in.peek().kind == Token::EnumValue)
        return {Expression::EnumValue, at, in.take().text};
    if (in.accept(u"this"))
        return {Expression::This, at};
    if (in.accept(u"parent"))
        return {Expression::Parent, at};
    // Has to come before the plain 'create', which would take the first word and then look for a
    // class named 'using'.
    if (in.accept(u"create", u"using"))
        return around(Expression::CreateUsing, at, parse_expression(in));
    if (in.accept(u"create"))
        return {Expression::Create, at, in.qualified_name(u"the name of a class")};
    // Brackets leave no node: '(a)' gives the same kind of tree as 'a'. Their effect is in the
    // shape, as the inner expression starts again at the lowest level.
    if (in.accept(u"(")) {
        Expression inner = parse_expression(in);
        in.expect(u")");
        return inner;
    }
    // Whatever is left must be a name, and parse_name reports a token that can't begin an
    // expression.
    if (!in.accept(u"{"))
        return parse_name(in);
    Expression list{Expression::List, at};
    parse_list(in, list, u"}");
    return list;
}

// --- Operators ---------------------------------------------------------------------------------------------

constexpr uint32_t NOT_LEVEL = 3;
// Higher than any level in BINARY, so a sign takes no binary operator into its operand: '-a ^ b'
// is '(-a) ^ b'. NOT_LEVEL lies between 'and' and the comparisons: 'not a = b and c' is '(not (a =
// b)) and c'.
constexpr uint32_t SIGN_LEVEL = 8;

// A higher level binds tighter. Operators with the same level group from the left.
struct Binding {
    Operator op;
    uint32_t level;
};
constexpr Binding BINARY[] = {
    {Or, 1},          {And, 2}, {Equal, 4},    {Unequal, 4},  {Greater, 4}, {Less, 4},  {GreaterOrEqual, 4},
    {LessOrEqual, 4}, {Add, 5}, {Subtract, 5}, {Multiply, 6}, {Divide, 6},  {Power, 7},
};

// In other languages `++n` and `n++` also count within an expression. Here the second sign is a number's.
void warn_of_counting(Cursor& in) {
    // The signs must touch: 'a --1' warns and 'a - -1' doesn't, though both are parsed as 'a'
    // minus '-1'.
    const Token &first = in.peek(), &second = in.peek(1);
    if (first.is_any({u"+", u"-"}) && second.is(first.text) && second.at.line == first.at.line &&
        second.at.column == first.at.column + 1)
        in.errors.warn(first.at, u"'", first.text, first.text, u"' counts only as a statement of its own");
}

Expression parse_operators(Cursor& in, uint32_t level);

// What follows a '-'. The lowest number of a type has no opposite, so a number is read together with its
// sign.
Expression parse_negative(Cursor& in, Position at) {
    // The number and its sign become one Literal at the position of the '-', so '-2 ^ 2' raises -2
    // to a power.
    if (in.peek().kind == Token::Number)
        return {.kind = Expression::Literal, .at = at, .value = parse_number(in, u"-")};
    return around(Expression::Unary, at, parse_operators(in, SIGN_LEVEL), Negate);
}

// An expression whose operators bind at least as tightly as `level`.
Expression parse_operators(Cursor& in, uint32_t level) {
    const Cursor::Nesting nesting(in);
    const Position at = in.position();
    warn_of_counting(in);
    // A leading '+' leaves no node. 'not' parses its operand at its own low level even to the
    // right of a tighter operator: 'a * not b = c' is 'a * (not (b = c))'.
    Expression left = in.accept(u"not") ? around(Expression::Unary, at, parse_operators(in, NOT_LEVEL), Not)
                      : in.accept(u"-") ? parse_negative(in, at)
                      : in.accept(u"+") ? parse_operators(in, SIGN_LEVEL)
                                        : parse_operand(in);
    while (!in.peek().ends_statement()) {
        const auto binding = std::ranges::find_if(
            BINARY, [&](Binding binding) { return in.peek().is(names_of(binding.op).symbol); });
        if (binding == std::end(BINARY) || binding->level < level)
            break;
        warn_of_counting(in);
        left = around(Expression::Binary, in.take().at, std::move(left), binding->op);
        // One level more keeps an operator of the same level out of the right side. In 'a - b - c'
        // the right side is parsed at level 6 and stops at the second '-', so the loop builds '(a
        // - b) - c'.
        adopt(left, parse_operators(in, binding->level + 1));
    }
    return left;
}

} // namespace

// Each suffix wraps what was read so far, so the outermost node of 'a.b[1]' is the Index. No
// binary operator is taken, which lets callers read the target of an assignment and find the '='
// still there.
Expression parse_operand(Cursor& in) {
    Expression operand = parse_primary(in);
    for (;;) {
        const Position at = in.position();
        if (in.accept(u".")) {
            operand = around(Expression::Member, at, std::move(operand));
            parse_name_or_call(in, operand, Expression::MemberCall);
        } else if (in.accept(u"[", u"]")) {
            continue; // the whole array
        } else if (in.accept(u"[")) {
            operand = around(Expression::Index, at, std::move(operand));
            parse_list(in, operand, u"]");
        } else {
            return operand;
        }
    }
}

// Level 0 lies below 'or', the loosest operator, so every operator in BINARY is accepted.
Expression parse_expression(Cursor& in) {
    return parse_operators(in, 0);
}

} // namespace cm
