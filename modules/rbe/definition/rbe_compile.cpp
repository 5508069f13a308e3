// From the text of an expression to its tree.
#include "rbe/definition/rbe_expression.h"
#include "shr/text/shr_names.h"

#include <algorithm>

namespace rbe {
namespace {

// Reads the text of an expression by recursive descent and builds a tree of nodes. compile and
// compile_order set a Parser on the text; its methods stand for levels of binding, from either,
// the loosest, down to factor, which returns to either inside brackets. All of them eat from the
// front of the same rest_, and names are looked up in the definition on the way. This limit holds
// for the parser's recursion as well as for the tree's height, since walk also goes one call
// deeper per level.
constexpr uint32_t HIGHEST_TREE = 200;

struct Special {
    TextView name;
    Node::Kind kind;
    size_t operands;
};

// Functions that need more than the values of their arguments:
constexpr Special SPECIALS[] = {
    {u"if", Node::If, 3},       {u"getrow", Node::RowNumber, 0}, {u"sum", Node::Sum, 1},
    {u"count", Node::Count, 1}, {u"min", Node::Min, 1},          {u"max", Node::Max, 1},
    {u"avg", Node::Average, 1},
};

// A row of signs such as 1 + 2 + 3 grows by a level with each sign while the parser's own depth
// stays the same, so only this check stops a very long one.
void add_operand(Node& node, Node operand) {
    node.height = std::max(node.height, operand.height + 1);
    if (node.height > HIGHEST_TREE)
        throw Mistake{u"the expression is too deep"};
    node.operands.push_back(std::move(operand));
}

// Signs are looked up by name like functions: a <= b becomes a call of "<=" with the operands a
// and b, in that order.
template <class... Operands>
Node call(TextView name, Operands... operands) {
    Node node = {.kind = Node::Call, .function = find_function(name)};
    (add_operand(node, std::move(operands)), ...);
    return node;
}

// Keeps a reference to the definition and a view of the text, so both must outlive it.
class Parser {
public:
    Parser(const Definition& definition, TextView text) : definition_(definition), rest_(text) {}

    bool at_end() { return peek().empty(); }

    bool skip(TextView wanted) {
        const bool found = shr_names_equal(peek(), wanted);
        rest_.remove_prefix(found ? wanted.size() : 0);
        return found;
    }

    void expect_end() {
        if (!at_end())
            throw Mistake{u"unexpected '" + Text(peek()) + u"' in an expression"};
    }

    Expression expression() {
        const TextView start = rest_;
        auto tree = std::make_shared<const Node>(either());
        // What has been read is the stretch from start to the present rest_: of "a + 1, b" it is
        // "a + 1".
        return {Text(trimmed(start.substr(0, rest_.data() - start.data()))), std::move(tree)};
    }

private:
    // A word, a number or a sign.
    TextView peek() {
        rest_ = trimmed(rest_);
        // These come first, or "<=" would be taken for "<" and "=".
        for (const TextView sign : {u"<=", u">=", u"<>"}) {
            if (rest_.starts_with(sign))
                return sign;
        }
        // A point belongs to a number only: "1.5" is one piece, while "a.b" gives "a" first.
        const bool is_number = !rest_.empty() && (shr_is_digit(rest_[0]) || rest_[0] == u'.');
        size_t length = 0;
        while (length < rest_.size() &&
               (shr_is_name_unit(rest_[length]) || (is_number && rest_[length] == u'.')))
            ++length;
        // A lone sign has length 1; at the end of the text the result is empty, which at_end
        // relies on.
        return rest_.substr(0, std::max<size_t>(length, 1));
    }

    void expect(TextView wanted) {
        if (!skip(wanted))
            throw Mistake{u"expected '" + Text(wanted) + u"' in an expression"};
    }

    std::optional<TextView> skip_any(std::initializer_list<TextView> signs) {
        const auto* found = std::ranges::find_if(signs, [&](TextView sign) { return skip(sign); });
        return found == signs.end() ? std::nullopt : std::optional(*found);
    }

    // Brackets leave no node behind, so the tree's height can't limit them. Each pair costs two
    // levels here, one from either and one from both: around a plain value 99 pairs pass and the
    // 100th is refused. After a throw depth_ isn't set back, as the parser is given up.
    Node deeper(Node (Parser::*read)()) {
        if (++depth_ > HIGHEST_TREE)
            throw Mistake{u"the expression is too deep"};
        Node node = (this->*read)();
        --depth_;
        return node;
    }

    // The result is flat: "a or b or c" is one node with three operands, and a lone operand comes
    // back unwrapped.
    Node series(Node::Kind kind, TextView word, Node (Parser::*read)()) {
        Node first = deeper(read);
        if (!skip(word))
            return first;
        Node all = {kind};
        add_operand(all, std::move(first));
        do
            add_operand(all, deeper(read));
        while (skip(word));
        return all;
    }

    // Groups from the left, so 10 - 4 - 3 is (10 - 4) - 3, which is 3 and not 9.
    Node chain(std::initializer_list<TextView> signs, Node (Parser::*read)()) {
        Node left = (this->*read)();
        while (const std::optional<TextView> sign = skip_any(signs))
            left = call(*sign, std::move(left), (this->*read)());
        return left;
    }

    Node either() { return series(Node::Or, u"or", &Parser::both); }
    Node both() { return series(Node::And, u"and", &Parser::negation); }
    // Binds looser than a comparison: "not a = b" denies the whole of "a = b".
    Node negation() { return skip(u"not") ? call(u"not", deeper(&Parser::negation)) : comparison(); }
    Node sum() { return chain({u"+", u"-"}, &Parser::product); }
    Node product() { return chain({u"*", u"/"}, &Parser::signed_factor); }

    Node signed_factor() {
        const std::optional<TextView> sign = skip_any({u"+", u"-"});
        // A sign before a value becomes a sum with zero: -x is read as 0 - x.
        return sign ? call(*sign, Node{Node::Literal, int64_t{0}}, deeper(&Parser::signed_factor)) : factor();
    }

    Node comparison() {
        Node left = sum();
        // Takes one comparison at most; in "a < b < c" the second "<" is left over and refused by
        // whoever reads on.
        if (const std::optional<TextView> sign = skip_any({u"=", u"<>", u"<", u"<=", u">", u">="}))
            return call(*sign, std::move(left), sum());
        if (skip(u"is")) {
            const bool negated = skip(u"not");
            expect(u"null");
            Node test = call(u"isnull", std::move(left));
            return negated ? call(u"not", std::move(test)) : test;
        }
        const bool negated = skip(u"not");
        if (skip(u"like"))
            return call(negated ? u"not like" : u"like", std::move(left), sum());
        // After "not" only "like" or "in" may follow, so anything else fails at the expect below.
        if (!negated && !shr_names_equal(peek(), u"in"))
            return left;
        expect(u"in");
        expect(u"(");
        // The tested value is the first operand: "a in (1, 2)" has the operands a, 1 and 2.
        return with_arguments(call(negated ? u"not in" : u"in", std::move(left)));
    }

    // The opening bracket must have been read already. An empty list is accepted, but after a
    // comma a value has to follow.
    Node with_arguments(Node node) {
        if (skip(u")"))
            return node;
        do
            add_operand(node, either());
        while (skip(u","));
        expect(u")");
        return node;
    }

    Node factor() {
        if (skip(u"(")) {
            Node inner = either();
            expect(u")");
            return inner;
        }
        if (const std::optional<TextView> quote = skip_any({u"'", u"\""}))
            return {Node::Literal, text_until(quote->front())};
        const bool is_parameter = skip(u":");
        const Text word = lowered(peek());
        if (word.empty() || (!shr_is_name_unit(word[0]) && word[0] != u'.'))
            throw Mistake{u"expected a value in an expression"};
        rest_.remove_prefix(word.size());
        if (shr_is_digit(word[0]) || word[0] == u'.')
            return {Node::Literal, number(word)};
        return skip(u"(") ? function(word) : named(word, is_parameter);
    }

    Text text_until(char16_t quote) {
        Text text;
        for (;; rest_.remove_prefix(1)) {
            if (rest_.empty())
                throw Mistake{u"a text in an expression has no end"};
            if (rest_[0] == quote) {
                // Of two quotes in a row the first is dropped and the second kept: 'it''s' gives
                // it's.
                rest_.remove_prefix(1);
                if (!rest_.starts_with(quote))
                    return text;
            }
            text += rest_[0];
        }
    }

    static Value number(const Text& digits) {
        Value value = digits;
        const bool is_whole = std::ranges::all_of(digits, shr_is_digit);
        // Whole digits that don't fit DBI_LONGLONG are tried as DBI_DECIMAL, like those with a
        // point.
        if (!(is_whole && db_convert(value, DBI_LONGLONG)) && !db_convert(value, DBI_DECIMAL))
            throw Mistake{u"'" + digits + u"' is no number"};
        return value;
    }

    Node named(const Text& name, bool is_parameter) const {
        // Items go before parameters, and both before true, false and null. A colon passes over
        // the items, so a parameter that shares its name with one can still be reached.
        const RbColumn item = is_parameter ? 0 : definition_.number_of(name);
        if (item && definition_.item(item).has_value())
            return {.kind = Node::Item, .number = item};
        const std::vector<Parameter>& parameters = definition_.parameters;
        // Unlike items, parameters are numbered from 0.
        if (const auto found = std::ranges::find(parameters, name, &Parameter::name);
            found != parameters.end())
            return {.kind = Node::Parameter, .number = static_cast<RbColumn>(found - parameters.begin())};
        if (name == u"true" || name == u"false")
            return {Node::Literal, int64_t{name == u"true"}};
        if (name != u"null")
            throw Mistake{u"unknown name '" + name + u"' in an expression"};
        return {Node::Literal};
    }

    Node function(const Text& name) {
        Node node = with_arguments({.kind = Node::Call, .function = find_function(name)});
        const size_t count = node.operands.size();
        const Special* special = std::ranges::find(SPECIALS, name, &Special::name);
        bool fits = true;
        if (special != std::end(SPECIALS)) {
            node.kind = special->kind;
            fits = count == special->operands;
        } else if (node.function) {
            fits = count >= node.function->least && count <= node.function->most;
        } else {
            // An unknown function is no mistake here: its name is kept in the node, and its
            // arguments aren't counted.
            node.kind = Node::Global;
            node.value = name;
        }
        if (!fits)
            throw Mistake{u"wrong number of arguments for '" + name + u"'"};
        return node;
    }

    const Definition& definition_;
    TextView rest_;
    uint32_t depth_ = 0;
};

} // namespace

Expression compile(const Definition& definition, TextView text) {
    Parser parser(definition, text);
    // Blank text gives an expression without a tree.
    if (parser.at_end())
        return {};
    Expression expression = parser.expression();
    parser.expect_end();
    return expression;
}

std::vector<SortKey> compile_order(const Definition& definition, TextView text) {
    std::vector<SortKey> keys;
    Parser parser(definition, text);
    if (parser.at_end())
        return keys;
    do {
        // Braces are evaluated from left to right, so the expression is read before "desc" is
        // looked for.
        keys.push_back({parser.expression(), parser.skip(u"desc")});
        if (!keys.back().descending)
            parser.skip(u"asc");
    } while (parser.skip(u","));
    parser.expect_end();
    return keys;
}

// Visits a node before its operands.
void walk(const Node& tree, const std::function<void(const Node&)>& visit) {
    visit(tree);
    for (const Node& operand : tree.operands)
        walk(operand, visit);
}

} // namespace rbe
