// The statements of a routine.
#include "compiler/syntax/cm_parser.h"

#include <algorithm>

namespace cm {
namespace {

// None is an ordinary statement and Unknown an 'end' with a word that closes nothing here. Neither
// is ever put on open_, so neither can stop a body.
enum class Construct { None, Routine, If, Choose, For, Loop, Try, Unknown };

// Parses one script by recursion between body and the methods for compound statements. A method
// reads its opening line, has body collect the statements inside, and then looks at the line where
// body stopped, which is still untaken, to go on with a further branch or to close. Errors are
// caught statement by statement, so one bad line doesn't end the script.
class ScriptParser {
public:
    explicit ScriptParser(Cursor& in) : in_(in) {}

    // Up to a line that goes on with, or ends, this construct or one around it.
    Body body(Construct construct) {
        open_.push_back(construct);
        Body statements;
        while (in_.next_statement()) {
            const Construct continued = continued_construct();
            // Constructs further out count too. If 'end if' comes while a 'for' inside the 'if' is
            // open, the body of the 'for' stops, for_statement reports the missing 'next', and the
            // 'if' then closes as usual. One forgotten closer costs one message.
            if (std::ranges::find(open_, continued) != open_.end())
                break;
            if (continued == Construct::None)
                add_statement(statements);
            else
                skip_stray_line();
        }
        open_.pop_back();
        return statements;
    }

private:
    // --- Lines that belong together ---

    Construct continued_construct() const {
        // This looks without taking anything, as the method that owns the construct has yet to
        // read the line.
        const Token& first = in_.peek();
        // One side of the choice is a temporary, so the result is a temporary too, and the
        // reference keeps it alive to the end of the method.
        const Token& closed = first.is(u"end") ? in_.peek(1) : Token();
        if (first.is_any({u"else", u"elseif"}) || closed.is(u"if"))
            return Construct::If;
        if (first.is(u"case") || closed.is(u"choose"))
            return Construct::Choose;
        if (first.is(u"next") || closed.is(u"for"))
            return Construct::For;
        // 'end do', 'end loop' and 'end while' don't close a loop, but they are meant to, so body
        // stops at them and loop_statement can ask for 'loop'.
        if (first.is(u"loop") || closed.is_any({u"do", u"loop", u"while"}))
            return Construct::Loop;
        if (first.is_any({u"catch", u"finally"}) || closed.is(u"try"))
            return Construct::Try;
        if (closed.is_any({u"function", u"subroutine", u"event", u"on"}))
            return Construct::Routine;
        return first.is(u"end") ? Construct::Unknown : Construct::None;
    }

    // Tells of the first stray line and stays silent about later ones, as out_of_step_ is never
    // set back within a script. The line is skipped in either case, so that body moves on.
    void skip_stray_line() {
        if (!std::exchange(out_of_step_, true))
            in_.errors.attempt([&] { in_.expected(u"a statement"); });
        in_.skip_statement();
    }

    // The message points at the opener, since the place where the closer belongs isn't known. It
    // doesn't set out_of_step_: a second construct left open is reported as well.
    void report_unclosed(Position opened, TextView opener, TextView closer) {
        if (!out_of_step_)
            in_.errors.report(Fault::Syntax, opened, u"expected '", closer, u"' for this '", opener, u"'");
    }

    // When the closer is missing nothing is taken, so the line stays for the construct around this
    // one. The position returned is then that of the line where the body stopped.
    Position close(Position opened, TextView opener, TextView word) {
        const Position at = in_.position();
        if (in_.accept(u"end", word))
            in_.statement([] {});
        else
            report_unclosed(opened, opener, join(u"end ", word));
        return at;
    }

    // How far ahead the statement has one of the words; 0 when it has none.
    size_t find_ahead(std::initializer_list<TextView> words) const {
        // Starts at the second token, which leaves 0 free to mean that no word was found. In 'if a
        // then b' the 'then' is found at 2.
        for (size_t ahead = 1; !in_.peek(ahead).ends_statement(); ++ahead) {
            if (in_.peek(ahead).is_any(words))
                return ahead;
        }
        return 0;
    }

    void add_statement(Body& statements) {
        const Position at = in_.position();
        // A label is complete with its colon, so this returns without asking for the end of the
        // statement.
        if (in_.is_name() && in_.peek(1).is(u":")) {
            statements.push_back({at, Label{in_.take().text}});
            in_.take();
            return;
        }
        // Should it fail, it may have been meant to open a construct.
        const bool like_opener =
            in_.peek().is(u"while") ||
            (find_ahead({u"then", u"to", u"case", u"while", u"until"}) && !is_one_line_if());
        // Compound statements deal with the ends of their own lines and return early. A simple
        // statement must reach the end of its line, or it fails here.
        const bool parsed = in_.errors.attempt([&] {
            if (std::optional<Statement::What> compound = compound_statement()) {
                statements.push_back({at, std::move(*compound)});
                return;
            }
            add_simple_statement(statements);
            in_.expect_statement_end();
        });
        if (!parsed) {
            // The closer of an opener that failed will look stray. After a failed 'while x < 3',
            // for instance, its 'end while' belongs to no open loop, and with the flag set it is
            // skipped without a second message.
            out_of_step_ |= like_opener;
            in_.skip_statement();
        }
    }

    // --- Statements with statements inside ---

    std::optional<Statement::What> compound_statement() {
        // Blocks within blocks come through here again by way of body, so this covers their
        // recursion.
        const Cursor::Nesting nesting(in_);
        const Position at = in_.position();
        // An 'if' without any 'then' also counts as one of several lines, and if_statement reports
        // the missing word.
        if (in_.peek().is(u"if") && !is_one_line_if())
            return if_statement(at);
        // 'choose(' is left alone, as it may be a call of a routine with that name.
        if (in_.peek().is(u"choose") && !in_.peek(1).is(u"(")) {
            in_.take();
            return choose_statement(at);
        }
        if (in_.accept(u"for"))
            return for_statement(at);
        if (in_.accept(u"do"))
            return loop_statement(at);
        if (in_.accept(u"try"))
            return try_statement(at);
        // Nothing has been taken on this path, so add_simple_statement starts at the first token
        // of the statement.
        return std::nullopt;
    }

    bool is_one_line_if() const {
        // 'if a then exit' has a token behind 'then' and is of one line. 'if a then' has the end
        // of the statement there and opens a block.
        const size_t then = in_.peek().is(u"if") ? find_ahead({u"then"}) : 0;
        return then && !in_.peek(then + 1).ends_statement();
    }

    // One loop reads the 'if', each 'elseif' and the 'else'. A branch without a condition is the
    // 'else'.
    If if_statement(Position at) {
        If statement;
        do {
            If::Branch branch = {in_.position(), {}, {}};
            in_.statement([&] {
                // The branch before was the 'else', so no further branch may follow it.
                if (!statement.branches.empty() && !statement.branches.back().condition)
                    in_.expected(u"'end if'");
                if (in_.peek().is(u"else") && in_.peek(1).is(u"if")) {
                    // With an empty condition this branch doesn't pass for the final 'else', which
                    // would bring a second error at the next branch.
                    branch.condition.emplace();
                    fail(Fault::Syntax, in_.position(), u"expected 'elseif' in one word");
                }
                if (in_.take().is(u"else"))
                    return;
                // Set before anything can fail, for the same reason: a branch with a broken
                // condition is still a conditional one.
                branch.condition.emplace();
                Expression condition = parse_expression(in_);
                in_.expect(u"then");
                branch.condition = std::move(condition);
            });
            // Read even if the line above failed, so the statements inside are checked and the
            // closer finds its opener.
            branch.body = body(Construct::If);
            statement.branches.push_back(std::move(branch));
        } while (in_.peek().is_any({u"elseif", u"else"}));
        close(at, u"if", u"if");
        return statement;
    }

    // The third part is set for a range alone: '1 to 5' gives GreaterOrEqual, 1 and 5, while 'is >
    // 5' gives Greater, 5 and nothing. 'to' is no binary operator, so the first expression stops
    // in front of it.
    Choose::Test case_test() {
        if (in_.accept(u"is")) {
            // Steps through the enumerators from Equal on, so the comparisons must stay next to
            // each other there with Equal first.
            for (auto op = Operator::Equal; is_comparison(op); op = Operator(static_cast<int>(op) + 1)) {
                if (in_.accept(names_of(op).symbol))
                    return {op, parse_expression(in_), {}};
            }
            in_.expected(u"a comparison");
        }
        Expression value = parse_expression(in_);
        if (in_.accept(u"to"))
            return {Operator::GreaterOrEqual, std::move(value), parse_expression(in_)};
        return {Operator::Equal, std::move(value), {}};
    }

    Choose choose_statement(Position at) {
        Choose statement;
        in_.statement([&] {
            in_.expect(u"case");
            statement.subject = parse_expression(in_);
        });
        // Statements ahead of the first 'case' are parsed and dropped, with one report at the
        // first of them.
        if (const Body before = body(Construct::Choose); !before.empty())
            in_.errors.report(Fault::Syntax, before[0].at, u"expected 'case'");
        bool after_else = false;
        while (in_.peek().is(u"case")) {
            Choose::Case branch = {in_.position(), {}, {}};
            in_.statement([&] {
                // Asks whether the case before was 'case else' and notes whether this one is.
                // 'case else' followed by 'case 3' therefore fails at the second.
                if (std::exchange(after_else, in_.peek(1).is(u"else")))
                    in_.expected(u"'end choose'");
                in_.take();
                // A 'case else' is kept as a case without tests.
                if (in_.accept(u"else"))
                    return;
                do {
                    branch.tests.push_back(case_test());
                } while (in_.accept(u","));
            });
            branch.body = body(Construct::Choose);
            statement.cases.push_back(std::move(branch));
        }
        close(at, u"choose case", u"choose");
        return statement;
    }

    For for_statement(Position at) {
        For statement;
        const bool parsed = in_.statement([&] {
            // An operand and not an expression, which would take 'i = 1' for a comparison.
            statement.counter = parse_operand(in_);
            if (in_.peek().is(u"in"))
                in_.expected(u"numbers to count through, as '= 1 to UpperBound(list)'");
            in_.expect(u"=");
            statement.first = parse_expression(in_);
            in_.expect(u"to");
            statement.last = parse_expression(in_);
            if (in_.accept(u"step"))
                statement.step = parse_expression(in_);
        });
        // The counter may have been read before the failure, so it is cleared: a broken header
        // leaves no counter behind, though the body is still parsed.
        if (!parsed)
            statement.counter = {};
        statement.body = body(Construct::For);
        statement.end = in_.position();
        if (in_.accept(u"next") || in_.accept(u"end", u"for"))
            in_.statement([] {});
        else
            report_unclosed(at, u"for", u"next");
        return statement;
    }

    // Serves both ends of the loop, with 'condition' being either loop.before or loop.after. When
    // 'do' had a condition, one behind 'loop' is not read. Both may stay empty.
    void loop_condition(Loop& loop, std::optional<Expression>& condition) {
        in_.statement([&] {
            if (loop.before || !in_.peek().is_any({u"while", u"until"}))
                return;
            loop.until = in_.take().is(u"until");
            condition = parse_expression(in_);
        });
    }

    Loop loop_statement(Position at) {
        Loop statement;
        loop_condition(statement, statement.before);
        statement.body = body(Construct::Loop);
        statement.end = in_.position();
        if (in_.accept(u"loop"))
            loop_condition(statement, statement.after);
        else if (in_.peek().is(u"end") && in_.peek(1).is_any({u"do", u"loop", u"while"}))
            in_.statement([&] { in_.expected(u"'loop'"); });
        else
            report_unclosed(at, u"do", u"loop");
        return statement;
    }

    Try::Catch catch_clause() {
        Try::Catch clause;
        // A clause with a broken header is kept and marked, and its body is parsed all the same.
        clause.variable.invalid = !in_.statement([&] {
            in_.expect(u"catch");
            in_.expect(u"(");
            clause.variable.type = parse_type(in_);
            clause.variable.at = in_.position();
            clause.variable.name = in_.name(u"a name for the exception");
            in_.expect(u")");
        });
        clause.body = body(Construct::Try);
        return clause;
    }

    Try try_statement(Position at) {
        Try statement;
        in_.statement([] {});
        statement.body = body(Construct::Try);
        while (in_.peek().is_any({u"catch", u"finally"})) {
            // Just a report: the clause after 'finally' is parsed anyway, so its lines don't turn
            // up as stray ones. A second 'finally' replaces the first.
            if (statement.finally)
                in_.errors.attempt([&] { in_.expected(u"'end try'"); });
            if (in_.accept(u"finally"))
                statement.finally = body(Construct::Try);
            else
                statement.catches.push_back(catch_clause());
        }
        statement.end = close(at, u"try", u"try");
        return statement;
    }

    // --- Statements of one line ---

    bool at_declaration() const {
        // The length of the type's name in tokens, 0 if there is none. 'long count' is a
        // declaration as a name follows the type; 'list[1] = 2' isn't, since its bracket isn't
        // empty. 'post' and 'trigger' are ruled out because 'post refresh()' also has two names in
        // a row.
        const size_t type = in_.length_of_name();
        return type && !in_.peek().is_any({u"post", u"trigger"}) &&
               (in_.peek(type).is(u"{") || in_.is_name(type) ||
                (in_.peek(type).is(u"[") && in_.peek(type + 1).is(u"]") && in_.is_name(type + 2)) ||
                (in_.peek(type).kind == Token::Word &&
                 (in_.peek(type + 1).is(u"=") || in_.peek(type + 1).ends_statement())));
    }

    // A class may be named like a word of another language, so that a declaration can begin with it.
    bool at_foreign_statement() const {
        // Two names in a row are also how a declaration begins, so forms such as 'x y', 'x y = 1',
        // 'x y, z' and 'x y[3]' are let through, even if the first name has a hint.
        return in_.is_name() && in_.is_name(1) && !foreign_word_hint(in_.peek().text).empty() &&
               !in_.peek(2).ends_statement() && !in_.peek(2).is_any({u"=", u",", u"[", u"else"});
    }

    void add_simple_statement(Body& statements) {
        const Position at = in_.position();
        // Has to come before at_declaration, which would accept any two names in a row.
        if (at_foreign_statement())
            in_.expected(u"a statement");
        if (!in_.peek().is(u"constant") && !at_declaration()) {
            statements.push_back({at, simple_statement()});
            return;
        }
        Variable model;
        model.constant = in_.accept(u"constant");
        // Added before its variables are parsed, so if parse_variables fails, the Declaration
        // stays in the body with whatever was put into it. Other statements are added after they
        // have been parsed in full.
        statements.push_back({at, Declaration{}});
        parse_variables(in_, model, std::get<Declaration>(statements.back().what).variables);
    }

    Statement::What simple_statement() {
        // Blocks were handled by compound_statement, but an 'if' behind the 'then' or 'else' of a
        // one-line 'if' comes here directly.
        if (in_.peek().is(u"if"))
            return one_line_if();
        if (in_.peek().kind == Token::Sql) {
            const Token& statement = in_.take();
            return parse_sql(statement.spelling, statement.at);
        }
        if (in_.accept(u"exit"))
            return Exit{};
        if (in_.accept(u"continue"))
            return Continue{};
        if (in_.accept(u"goto"))
            return Goto{in_.name(u"a label")};
        // In 'if a then return else b()' the 'else' ends the 'return', which then has no value.
        if (in_.accept(u"return"))
            return in_.peek().ends_statement() || in_.peek().is(u"else") ? Return{}
                                                                         : Return{parse_expression(in_)};
        if (in_.accept(u"throw"))
            return Throw{parse_expression(in_)};
        if (in_.accept(u"destroy"))
            return Destroy{parse_expression(in_)};
        if (in_.accept(u"halt"))
            return Halt{in_.accept(u"close")};
        if (in_.accept(u"call"))
            return ancestor_script();
        return assignment_or_call();
    }

    If one_line_if() {
        const Cursor::Nesting nesting(in_);
        If statement;
        // Braces are evaluated from left to right, so the 'if' is taken before its condition is
        // parsed.
        statement.branches.push_back({in_.take().at, parse_expression(in_), {}});
        in_.expect(u"then");
        // Noted now, as the statement takes the token.
        const bool is_sql = in_.peek().kind == Token::Sql;
        add_simple_statement(statement.branches.back().body);
        // The token that ends the SQL statement stands between it and the 'else', and is taken
        // when the 'else' goes on in the same line. An 'else' with nothing behind it belongs to a
        // block around this line and is left alone.
        if (is_sql && in_.peek(1).is(u"else") && !in_.peek(2).ends_statement())
            in_.take();
        // In 'if a then if b then c() else d()' the inner call gets here first, so the 'else' goes
        // with the inner 'if'.
        if (in_.peek().is(u"else")) {
            statement.branches.push_back({in_.take().at, {}, {}});
            add_simple_statement(statement.branches.back().body);
        }
        return statement;
    }

    AncestorScript ancestor_script() {
        Text ancestor =
            in_.peek().is(u"super") ? in_.take().text : in_.name(u"'super' or the name of an ancestor");
        // A '::' belongs to the ancestor if another separator comes two tokens on, so the last one
        // is left to stand before the event: 'a::b::c' has the ancestor 'a::b' and the event 'c'.
        while (in_.peek().is(u"`") || (in_.peek().is(u"::") && in_.peek(2).is_any({u"::", u"`"}))) {
            ancestor += in_.take().text;
            ancestor += in_.name(u"the name of a class");
        }
        in_.expect(u"::");
        return {std::move(ancestor), in_.word(u"the name of an event")};
    }

    Statement::What assignment_or_call() {
        const bool begins_operand =
            in_.is_name() || in_.peek().is_any({u"::", u"(", u"this", u"parent", u"super", u"create",
                                                u"event", u"function", u"dynamic", u"static"});
        if (!begins_operand && in_.peek(1).is(u"(")) { // a routine that is named like a word of the language
            in_.name(u"a statement");
            // The name has been dealt with by the line above, so the statement is given up without
            // another message.
            fail_silently();
        }
        if (!begins_operand || in_.peek(1).ends_statement())
            in_.expected(u"a statement");
        // An expression would take the '=' as a comparison and leave no assignment to find.
        Expression target = parse_operand(in_);
        if (in_.accept(u"="))
            return Assignment{std::move(target), {}, parse_expression(in_)};
        // Relies on the arithmetic operators being next to each other from Add on. 'n += 2' gives
        // Add with a value, 'n++' gives Add without one, and the doubled form exists for Add and
        // Subtract alone.
        for (auto op = Operator::Add; is_arithmetic(op); op = Operator(static_cast<int>(op) + 1)) {
            const TextView symbol = names_of(op).symbol;
            if (in_.accept(join(symbol, u"=")))
                return Assignment{std::move(target), op, parse_expression(in_)};
            if (op <= Operator::Subtract && in_.accept(symbol, symbol))
                return Assignment{std::move(target), op, {}};
        }
        // A name, member or index on its own does nothing, so one of the two ways to make a
        // statement of it must follow.
        if (target.kind != Expression::Call && target.kind != Expression::MemberCall)
            in_.expected(u"'=' or '('");
        return Evaluation{std::move(target)};
    }

    Cursor& in_;
    // The constructs being read, outermost first. The same one may be there several times, and
    // body removes the entry it added.
    std::vector<Construct> open_;
    bool out_of_step_ = false; // openers and closers don't pair up any more, and that was told
};

} // namespace

// Stops in front of the line that ends the routine and leaves it to the caller. A new parser for
// every script means that a mismatch in one doesn't silence reports in the next.
Body parse_script(Cursor& in) {
    return ScriptParser(in).body(Construct::Routine);
}

} // namespace cm
