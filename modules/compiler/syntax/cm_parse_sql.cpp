// Embedded SQL. Statements about transactions, cursors and staging areas have a grammar; of the others only
// the host variables and the clauses INTO, USING and CURRENT OF are understood, and the rest is the
// database's.
#include "compiler/syntax/cm_parser.h"

#include "shr/text/shr_names.h"

#include <algorithm>
#include <span>

namespace cm {
namespace {

// Measured in UTF-16 units on the text built for the database, where comments are gone and blanks
// are reduced, not on the source.
constexpr size_t MAX_TEXT = 0xFFFF;
// Inputs and outputs count together; an output with its indicator counts once.
constexpr size_t MAX_HOST_VARIABLES = 2000;

// --- The pieces of a text ----------------------------------------------------------------------------------

struct Piece {
    // A view into the text that was cut, so pieces are valid no longer than that text.
    // Neighbouring pieces lie in one buffer, which lets a cursor be set on a whole run of them.
    TextView text;
    Position at;
    bool after_blank; // or a line end or comment
    bool in_brackets;

    // The word must be given in lower case, as the piece alone is converted. Pieces in brackets
    // never match, which keeps the words of a subquery from being taken for clauses of the
    // statement.
    bool is(TextView word) const {
        return !in_brackets && text.size() == word.size() && lower_case(text) == word;
    }
    bool is_host_variable() const { return text.size() > 1 && text[0] == u':' && text[1] != u':'; }
};
using Pieces = std::span<const Piece>;

// ":name", with its fields and subscripts.
size_t host_variable_length(TextView text) {
    // 0 tells the caller that no variable begins here, as for a lone ':' or a '::'.
    if (text.size() < 2 || text[0] != u':' || !shr_begins_script_name(text[1]))
        return 0;
    size_t at = 1 + word_length(text.substr(1));
    // Inside square brackets everything is taken, blanks and commas too, until they are closed. In
    // ':a[b[1]] + 2' 'open' goes to 1, 2, 1 and 0, and the length is 8.
    for (size_t open = 0; at < text.size();) {
        if (text[at] == u'.' && at + 1 < text.size() && shr_begins_script_name(text[at + 1])) {
            at += 1 + word_length(text.substr(at + 1));
        } else if (open || text[at] == u'[') {
            // A ']' gets here only while 'open' is above 0, so the unsigned count can't fall below
            // zero.
            open += (text[at] == u'[') - (text[at] == u']');
            ++at;
        } else {
            break;
        }
    }
    return at;
}

// The '&' joins lines only if nothing but blanks stands between it and the line end; elsewhere it
// is a piece of its own. The text must not be empty.
bool joins_lines(TextView text) {
    // When only blanks follow, the search gives npos, and std::min turns it into the size, as
    // substr would throw beyond that.
    return text[0] == u'&' &&
           text.substr(std::min(text.find_first_not_of(u" \t\r", 1), text.size())).starts_with(u'\n');
}

// The pieces of a statement, without its comments.
std::vector<Piece> cut(TextView text, Position at) {
    std::vector<Piece> pieces;
    bool after_blank = false;
    int32_t depth = 0;
    while (!text.empty()) {
        // Blanks are taken one unit at a time, a comment at once. A joining '&' is one blank, and
        // the line end behind it is another.
        const size_t blank =
            shr_is_blank(text[0]) || text[0] == u'\n' || joins_lines(text) ? 1 : sql_comment_length(text);
        // The longest reading wins, and it is at least 1, so the loop moves on with any character.
        // '::' stays whole, or the ':b' of 'a::b' would look like a host variable.
        const size_t length = blank
                                  ? blank
                                  : std::max({sql_quote_length(text), host_variable_length(text),
                                              word_length(text), size_t{text.starts_with(u"::") ? 2u : 1u}});
        // Just the first character counts, so brackets within quotes change nothing. The '('
        // itself counts as in brackets, the ')' that closes the outermost pair doesn't.
        depth += (text[0] == u'(') - (text[0] == u')');
        if (!blank)
            pieces.push_back({text.substr(0, length), at, after_blank, depth > 0});
        after_blank = blank;
        // Quotes and comments can run over several lines, so every unit is looked at to keep line
        // and column right.
        for (const char16_t unit : text.substr(0, length))
            at = unit == u'\n' ? Position{at.line + 1, 1} : Position{at.line, at.column + 1};
        text.remove_prefix(length);
    }
    return pieces;
}

// --- Statements --------------------------------------------------------------------------------------------

class SqlParser {
public:
    SqlParser(TextView statement, Position at) : in_(cursor(statement, at)) {
        sql_.at = at;
        sql_.source = statement;
    }

    // The verb is taken through in_, and the method from the table reads on from there. Statements
    // with a text for the database are cut again from sql_.source instead, verb included. To be
    // called once, as the result is moved out.
    Sql parse() {
        constexpr struct {
            TextView word;
            Sql::Verb verb;
            void (SqlParser::*rest)();
        } FORMS[] = {
            {u"connect", Sql::Connect, &SqlParser::transaction},
            {u"disconnect", Sql::Disconnect, &SqlParser::transaction},
            {u"commit", Sql::Commit, &SqlParser::transaction},
            {u"rollback", Sql::Rollback, &SqlParser::transaction},
            {u"insert", Sql::Insert, &SqlParser::change},
            {u"update", Sql::Update, &SqlParser::change},
            {u"delete", Sql::Delete, &SqlParser::change},
            {u"select", Sql::Select, &SqlParser::select},
            {u"selectblob", Sql::SelectBlob, &SqlParser::select},
            {u"updateblob", Sql::UpdateBlob, &SqlParser::update_blob},
            {u"declare", Sql::DeclareCursor, &SqlParser::declaration},
            {u"open", Sql::Open, &SqlParser::open},
            {u"execute", Sql::Execute, &SqlParser::execute},
            {u"fetch", Sql::Fetch, &SqlParser::fetch},
            {u"close", Sql::Close, &SqlParser::close},
            {u"prepare", Sql::Prepare, &SqlParser::prepare},
            {u"describe", Sql::Describe, &SqlParser::describe},
        };
        const auto form = std::ranges::find_if(FORMS, [&](const auto& one) { return in_.accept(one.word); });
        if (form == std::end(FORMS))
            in_.expected(u"an SQL statement");
        // Set before the method runs, since change, select and declaration look at the verb, and
        // others replace it with a more exact one.
        sql_.verb = form->verb;
        (this->*form->rest)();
        if (sql_.text.size() > MAX_TEXT)
            fail(Fault::Limit, sql_.at, u"expected an SQL text of at most ", MAX_TEXT, u" characters");
        if (sql_.inputs.size() + sql_.outputs.size() > MAX_HOST_VARIABLES)
            fail(Fault::Limit, sql_.at, u"expected at most ", MAX_HOST_VARIABLES, u" host variables");
        return std::move(sql_);
    }

private:
    Cursor cursor(TextView text, Position at) { return {text, at, errors_, Scanner::InsideSql}; }
    // Runs from the first piece to the end of the last, with the blanks and comments between them.
    // There must be at least one piece.
    Cursor cursor(Pieces pieces) {
        return cursor({pieces.front().text.begin(), pieces.back().text.end()}, pieces.front().at);
    }

    static void finish(const Cursor& in) {
        if (in.peek().kind != Token::End)
            in.expected(u"';'");
    }

    // --- With a grammar ---

    static Expression host_variable(Cursor& in) {
        if (!in.accept(u":"))
            in.expected(u"':' and a variable");
        return parse_operand(in);
    }

    void outputs(Cursor& in) {
        do {
            // The reference is used before the next emplace_back, which may move the elements.
            Sql::Output& output = sql_.outputs.emplace_back(host_variable(in), std::nullopt);
            // The word is optional: ':a indicator :b' and ':a :b' both make ':b' the indicator of
            // ':a'.
            if (in.accept(u"indicator") || in.peek().is(u":"))
                output.indicator = host_variable(in);
        } while (in.accept(u","));
    }

    void name() {
        const Position at = in_.position();
        sql_.cursor = {Expression::Name, at, in_.name(u"the name of a cursor or procedure")};
    }

    void transaction() {
        if (in_.accept(u"using"))
            sql_.transaction = parse_operand(in_);
        finish(in_);
    }

    void arguments() {
        // Has to be tried before the plain 'using', which would take the word and leave
        // 'descriptor' behind.
        if (in_.accept(u"using", u"descriptor")) {
            sql_.description = parse_operand(in_);
        } else if (in_.accept(u"using")) {
            do {
                sql_.inputs.push_back({host_variable(in_)});
            } while (in_.accept(u","));
        }
        finish(in_);
    }

    void statement_text() {
        // The statement to run is itself the first input. It may be an expression as long as it
        // begins with a string; otherwise it is one host variable.
        sql_.inputs.push_back(
            {in_.peek().kind == Token::String ? parse_expression(in_) : host_variable(in_)});
        transaction();
    }

    void open() {
        sql_.dynamic = in_.accept(u"dynamic");
        name();
        // Arguments can be given just to a dynamic cursor; for the others they are part of the
        // declaration.
        sql_.dynamic ? arguments() : finish(in_);
    }

    // Whether a name is a procedure's or a staging area's, only its declaration tells.
    void execute() {
        if (in_.accept(u"immediate")) {
            sql_.verb = Sql::ExecuteImmediate;
            return statement_text();
        }
        // Looks without taking, as open reads the 'dynamic' itself. The verb stays Execute.
        if (in_.peek().is(u"dynamic"))
            return open();
        sql_.staging = parse_operand(in_);
        arguments();
    }

    void fetch() {
        constexpr std::pair<TextView, RT_FETCH_DIRECTION> DIRECTIONS[] = {{u"next", RT_FETCH_NEXT},
                                                                          {u"first", RT_FETCH_FIRST},
                                                                          {u"last", RT_FETCH_LAST},
                                                                          {u"prior", RT_FETCH_PRIOR}};
        for (const auto& [word, direction] : DIRECTIONS) {
            // A direction may also be the cursor's name: in 'fetch next into :a' the cursor is
            // 'next', while in 'fetch next c into :a' it is 'c'.
            if (!in_.peek(1).is_any({u"into", u"using"}) && in_.accept(word))
                sql_.direction = direction;
        }
        name();
        if (in_.accept(u"into"))
            outputs(in_);
        else if (in_.accept(u"using", u"descriptor"))
            sql_.description = parse_operand(in_);
        else
            in_.expected(u"'into' or 'using descriptor'");
        finish(in_);
    }

    void close() {
        name();
        finish(in_);
    }

    void prepare() {
        // The order is fixed: the staging area, 'from', then the text with an optional
        // transaction, which statement_text reads to the end.
        sql_.staging = parse_operand(in_);
        in_.expect(u"from");
        statement_text();
    }

    void describe() {
        sql_.staging = parse_operand(in_);
        in_.expect(u"into");
        sql_.description = parse_operand(in_);
        finish(in_);
    }

    // --- With a text for the database ---

    static size_t find(Pieces pieces, TextView word) {
        // Gives the number of pieces when the word isn't there, so callers compare the result with
        // the size.
        return std::ranges::find_if(pieces, [&](const Piece& piece) { return piece.is(word); }) -
               pieces.begin();
    }

    // A last "using" is the statement's when no more than an object follows: joins have the word too.
    Pieces without_transaction() {
        // Kept in a member because the result is a span over it: a second call would leave earlier
        // spans without their pieces.
        pieces_ = cut(sql_.source, sql_.at);
        // Searched from the back, so base() is the piece after 'using' and base() - 1 is 'using'
        // itself.
        const auto last = std::find_if(pieces_.rbegin(), pieces_.rend(),
                                       [](const Piece& piece) { return piece.is(u"using"); });
        // There is no object to read if 'using' is missing or is the last piece, and 'using ('
        // begins the column list of a join.
        if (last == pieces_.rend() || last == pieces_.rbegin() || last.base()->text == u"(")
            return pieces_;
        Cursor in = cursor({last.base(), pieces_.end()});
        // On trial: with 'using u where a = 1' the end isn't reached after 'u', the attempt fails,
        // and all pieces stay in the text. With 'using sqlca' the object is kept and the clause is
        // cut off. The transaction is set last, so a failed attempt leaves none.
        const bool is_object = errors_.attempt([&] {
            Expression object = parse_operand(in);
            finish(in);
            sql_.transaction = std::move(object);
        });
        return is_object ? Pieces(pieces_.begin(), last.base() - 1) : pieces_;
    }

    // Notes where the variable stands in the text: if 10 units are there already, ':id' gets the
    // range 10 to 13. 'written' may differ from the variable's own spelling, as in update_blob.
    void add_input(const Piece& piece, TextView written) {
        Cursor in = cursor({&piece, 1});
        const size_t begin = sql_.text.size();
        sql_.text += written;
        sql_.inputs.push_back({host_variable(in), begin, sql_.text.size()});
        finish(in);
    }

    // Rebuilds the text with one blank wherever the source had blanks, line ends or comments, and
    // none where pieces touched. The first piece of a call is set off by a blank in any case, so
    // parts can be left out between two calls without words running together.
    void add_text(Pieces pieces) {
        for (const Piece& piece : pieces) {
            if (!sql_.text.empty() && (piece.after_blank || &piece == &pieces.front()))
                sql_.text += u' ';
            // A bracket directly behind a host variable would make it a call. The piece before may
            // be looked at because this isn't the first one.
            if (piece.text == u"(" && !piece.after_blank && &piece != &pieces.front() &&
                (&piece - 1)->is_host_variable())
                fail(Fault::Syntax, piece.at, u"expected a variable after ':', found a call");
            if (piece.is_host_variable())
                add_input(piece, piece.text);
            else
                sql_.text += piece.text;
        }
    }

    void change() {
        const Pieces all = without_transaction();
        add_text(all);
        // At most three pieces, so a short statement is no problem. 'where current of c' ends with
        // exactly the three that are looked for.
        const Pieces end = all.last(std::min<size_t>(all.size(), 3));
        if (sql_.verb == Sql::Insert || end.size() < 3 || !end[0].is(u"current") || !end[1].is(u"of"))
            return;
        // The clause stays in the text as well, which was added above.
        sql_.cursor = {Expression::Name, end[2].at, lower_case(end[2].text)};
        if (sql_.transaction)
            fail(Fault::Syntax, sql_.transaction->at, u"expected no 'using': the cursor has its transaction");
    }

    void select() {
        const Pieces all = without_transaction();
        const size_t into = find(all, u"into");
        // Covers both cases: no 'into', where the index is the number of pieces, and an 'into'
        // with nothing behind it.
        if (into + 1 >= all.size())
            fail(Fault::Syntax, sql_.at, u"expected 'into' and variables in this 'select'");
        const Pieces rest = all.subspan(into + 1);
        // The first piece is always part of the list, so the cursor has something to read, and a
        // piece that isn't a variable is reported by outputs.
        const auto end = std::find_if(rest.begin() + 1, rest.end(), [](const Piece& piece) {
            return !piece.is_host_variable() && piece.text != u"," && !piece.is(u"indicator");
        });
        Cursor list = cursor({rest.begin(), end});
        outputs(list);
        finish(list);
        if (sql_.verb == Sql::SelectBlob && sql_.outputs.size() > 1)
            fail(Fault::Syntax, sql_.outputs[1].variable.at, u"expected just one variable for the blob");
        // Leaves out 'into' and its variables: 'select a into :x from t' becomes 'select a from
        // t'.
        add_text(all.first(1));
        add_text(all.subspan(1, into - 1));
        add_text({end, rest.end()});
    }

    // The run time takes this text apart by its blanks, and counts on three characters behind the '='.
    void update_blob() {
        const Pieces all = without_transaction();
        const size_t set = find(all, u"set");
        const size_t equals = find(all, u"=");
        // A missing 'set' gives an index beyond any '=', and a missing '=' fails the second test.
        if (set > equals || equals + 1 >= all.size() || !all[equals + 1].is_host_variable())
            fail(Fault::Syntax, sql_.at, u"expected 'updateblob table set column = :variable'");
        // Added part by part, as each call puts a blank in front, even where the source has none.
        add_text(all.first(1));
        add_text(all.subspan(1, set - 1));
        add_text(all.subspan(set, 1));
        add_text(all.subspan(set + 1, equals - set - 1));
        sql_.text += u" = ";
        // The variable always appears as ':b', whatever its name: with the blank before it that
        // makes the three characters. 'updateblob t set c=:pic where id = 1' becomes 'updateblob t
        // set c = :b where id = 1', and the variable itself goes to the inputs.
        add_input(all[equals + 1], u":b");
        add_text(all.subspan(equals + 2));
    }

    void declaration() {
        name();
        sql_.dynamic = in_.accept(u"dynamic");
        if (in_.accept(u"procedure"))
            sql_.verb = Sql::DeclareProcedure;
        else if (!in_.accept(u"cursor"))
            in_.expected(u"'cursor' or 'procedure'");
        in_.expect(u"for");
        // A dynamic declaration names a staging area and has no text of its own.
        if (sql_.dynamic) {
            sql_.staging = parse_operand(in_);
            return finish(in_);
        }
        const Pieces all = without_transaction();
        // Found again among the pieces, since in_ and the pieces don't share a place. Without a
        // further piece there is nothing to declare.
        const size_t start = find(all, u"for") + 1;
        if (start >= all.size())
            in_.expected(sql_.verb == Sql::DeclareCursor ? u"a query" : u"a stored procedure");
        // 'declare p procedure for q' gets the text 'execute q', with the blank put in by
        // add_text.
        if (sql_.verb == Sql::DeclareProcedure)
            sql_.text = u"execute";
        add_text(all.subspan(start));
    }

    Errors errors_; // of what was only tried
    // Made by cursor(), which hands on errors_, so it has to be declared after errors_: members
    // are initialised in the order of their declaration.
    Cursor in_;
    Sql sql_;
    std::vector<Piece> pieces_;
};

} // namespace

// The position is that of the statement in the script, so errors inside the SQL point at the right
// line and column there.
Sql parse_sql(TextView statement, Position at) {
    return SqlParser(statement, at).parse();
}

} // namespace cm
