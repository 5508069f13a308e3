// The blocks of a source entry and the declarations in them.
#include "classes/sources/obscript.h"
#include "compiler/syntax/cm_parser.h"

#include <algorithm>

namespace cm {

// --- Variables ---------------------------------------------------------------------------------------------

TypeName parse_type(Cursor& in) {
    // The size is an expression and isn't evaluated: "decimal{2}" gives the name "decimal" and the
    // expression 2. Whether the type may have a size isn't asked here.
    TypeName type = {{}, in.position()};
    type.name = in.qualified_name(u"a type");
    if (in.accept(u"{")) {
        type.size = parse_expression(in);
        in.expect(u"}");
    }
    return type;
}

void parse_bounds(Cursor& in, Variable& variable) {
    variable.array = in.accept(u"[");
    // "[]" leaves array true and dimensions empty, which tells it from a variable without
    // brackets.
    if (!variable.array || in.accept(u"]"))
        return;
    do {
        // A single bound is the upper one. For "[2 to 5]" the 2 is first put in upper; when "to"
        // follows, the 5 takes its place and the 2 moves to lower.
        Dimension dimension = {{}, parse_expression(in)};
        if (in.accept(u"to"))
            dimension.lower = std::exchange(dimension.upper, parse_expression(in));
        variable.dimensions.push_back(std::move(dimension));
    } while (in.accept(u","));
    in.expect(u"]");
}

// "{setter, getter}", either of which may be left out.
static void parse_accessors(Cursor& in, Variable& variable) {
    in.expect(u"{");
    if (in.is_name())
        variable.setter = in.take().text;
    if (in.accept(u","))
        variable.getter = in.name(u"the name of the function that gets the value");
    in.expect(u"}");
}

static Variable parse_cursor(Cursor& in, Variable variable) {
    const Token& statement = in.take();
    const Sql sql = parse_sql(statement.spelling, statement.at);
    // sql.cursor is used below, so statements other than these two declarations have to be turned
    // away first.
    if (sql.verb != Sql::DeclareCursor && sql.verb != Sql::DeclareProcedure)
        fail(Fault::Syntax, sql.at, u"expected a declaration, found an SQL statement that needs a routine");
    variable.at = sql.cursor->at;
    variable.name = cursor_variable_name(sql.cursor->name);
    variable.cursor = std::make_shared<const Sql>(sql);
    return variable;
}

// Other languages write "long[] list".
static Text parse_declared_name(Cursor& in, TextView what) {
    if (in.peek().is(u"["))
        in.expected(join(what, u" before the '[ ]'"));
    return in.name(what);
}

static void parse_declarators(Cursor& in, Variable& model, std::vector<Variable>& variables) {
    do {
        // model belongs to parse_variables, which goes on with it after a failure; each variable
        // is a copy of it with the type, the access and the flags.
        model.at = in.position();
        model.name = parse_declared_name(in, u"the name of a variable");
        Variable& variable = variables.emplace_back(model);
        parse_bounds(in, variable);
        // Up to here the copy is invalid, as the model is. "long a = (" leaves a valid variable
        // behind, "constant long a" without a value an invalid one.
        variable.invalid = variable.constant; // any other is of use without its value
        if (variable.indirect)
            parse_accessors(in, variable);
        else if (in.accept(u"="))
            variable.value = parse_expression(in);
        else if (variable.constant)
            in.expected(u"'=' and the constant's value");
        variable.invalid = false;
    } while (in.accept(u","));
    if (!in.peek().is(u"else"))
        in.expect_statement_end();
}

void parse_variables(Cursor& in, Variable model, std::vector<Variable>& variables) {
    if (in.peek().kind == Token::Sql)
        return variables.push_back(parse_cursor(in, std::move(model)));
    model.type = parse_type(in);
    model.invalid = true;
    try {
        parse_declarators(in, model, variables);
    } catch (const Mistake&) { // The names behind it would be reported as unknown.
        // From the place of the mistake to the end of the statement, each name outside brackets
        // becomes an invalid variable. In "long a = 1 +, b, c[n]" these are b and c, but not n. If
        // the mistake was itself within brackets, depth falls below 0 at the closing one, and
        // names still count.
        for (int32_t depth = 0; !in.peek().ends_statement(); in.take()) {
            depth += in.peek().is_any({u"(", u"[", u"{"}) - in.peek().is_any({u")", u"]", u"}"});
            if (depth > 0 || !in.is_name())
                continue;
            model.name = in.peek().text;
            variables.push_back(model);
        }
        throw;
    }
}

namespace {

// "private", or with the suffix "read" "privateread".
std::optional<Access> accept_access(Cursor& in, TextView suffix = {}) {
    constexpr TextView LEVELS[] = {u"public", u"private", u"protected", u"system"};
    for (const Access level : {PUBLIC, PRIVATE, PROTECTED, SYSTEM}) {
        // LEVELS is indexed by Access, so its order must be that of the enumeration. A bare
        // "system" is no level here and is left where it is.
        if ((level != SYSTEM || !suffix.empty()) && in.accept(join(LEVELS[level], suffix)))
            return level;
    }
    return std::nullopt;
}

// --- Signatures --------------------------------------------------------------------------------------------

void parse_parameters(Cursor& in, Signature& signature) {
    in.expect(u"(");
    // An empty list and none at all are different: "()" sets parameters to an empty vector, while
    // an event without brackets leaves the optional unset.
    signature.parameters.emplace();
    if (in.accept(u")"))
        return;
    do {
        // "..." has to be last: after it only the closing bracket is accepted.
        if ((signature.variadic = in.accept(u"...")))
            break;
        Variable& parameter = signature.parameters->emplace_back();
        parameter.passing = in.accept(u"ref")        ? OB_BY_REFERENCE
                            : in.accept(u"readonly") ? OB_READ_ONLY
                                                     : OB_BY_VALUE;
        parameter.type = parse_type(in);
        parameter.at = in.position();
        parameter.name = parse_declared_name(in, u"the name of a parameter");
        parse_bounds(in, parameter);
    } while (in.accept(u","));
    if (!in.accept(u")"))
        in.expected(signature.variadic ? u"')'" : u"',' or ')'");
}

void parse_throws(Cursor& in, Signature& signature) {
    if (!in.accept(u"throws"))
        return;
    do {
        signature.throws.push_back(parse_type(in));
    } while (in.accept(u","));
}

// With an owner it may be "event class::name", as exported sources have it for the controls of an ancestor.
void parse_event(Cursor& in, Signature& signature, Text* owner) {
    signature.event = true;
    in.expect(u"event");
    // "type" is the keyword only if a name follows; "event type" alone declares an event of that
    // name.
    if (in.is_name(1) && in.accept(u"type"))
        signature.result = parse_type(in);
    signature.at = in.position();
    if (owner && in.peek(1).is(u"::")) {
        *owner = in.name(u"the name of a class");
        in.take();
    }
    signature.name = in.word(u"the name of an event");
    // With a result the brackets are required. Without either, a name may follow instead, which is
    // kept as system_event.
    if (signature.result || in.peek().is(u"("))
        parse_parameters(in, signature);
    else if (in.is_name())
        signature.system_event = in.take().text;
    // "event long calc(...)" was read as an event "long" with the system event "calc"; the bracket
    // shows that "type" is missing. The name is put right before the failure, as the invalid
    // signature stays in its list.
    if (!signature.system_event.empty() && in.peek().is(u"(")) {
        signature.name = signature.system_event;
        fail(Fault::Syntax, signature.at, u"expected 'type' before the result of an event");
    }
    parse_throws(in, signature);
}

// Gives the form that prototype() takes as a pointer to a function.
void parse_event(Cursor& in, Signature& signature) {
    parse_event(in, signature, nullptr);
}

void parse_function(Cursor& in, Signature& signature) {
    signature.global = in.accept(u"global");
    // Without a word of its own the function keeps the access that prototype() set from the last
    // label.
    signature.access = accept_access(in).value_or(signature.access);
    const bool gives_value = in.accept(u"function");
    if (!gives_value && !in.accept(u"subroutine"))
        in.expected(u"'function' or 'subroutine'");
    // In "function f(" the bracket comes where the name should be, so f was meant as the name and
    // the type is missing.
    if (gives_value && in.peek(1).is(u"("))
        fail(Fault::Syntax, in.position(), u"expected the type of the function's value, or 'subroutine'");
    if (gives_value)
        signature.result = parse_type(in);
    signature.at = in.position();
    if (in.peek().is(u"["))
        in.expected(u"'any' for the type of a function that gives an array");
    signature.spelling = in.peek().spelling;
    signature.name = in.word(u"the name of a function");
    parse_parameters(in, signature);
    parse_throws(in, signature);
}

void parse_external_function(Cursor& in, Signature& signature) {
    parse_function(in, signature);
    if (in.accept(u"rpcfunc")) {
        signature.kind = OB_ROUTINE_REMOTE_PROCEDURE;
    } else {
        signature.kind = in.accept(u"system") ? OB_ROUTINE_SYSTEM_DLL : OB_ROUTINE_DLL;
        in.expect(u"library");
        signature.library = in.string(u"the name of a library in quotes");
    }
    if (in.accept(u"alias")) {
        in.expect(u"for");
        signature.alias = in.string(u"the function's own name in quotes");
    } else if (signature.kind == OB_ROUTINE_DLL && signature.spelling != signature.name) {
        signature.alias = signature.spelling; // a shared library tells capitals from small letters
    }
    // parse_function has already read a "throws" that stands before the library; one behind it
    // adds to the same list.
    parse_throws(in, signature);
}

// --- Blocks ------------------------------------------------------------------------------------------------

bool is_plain_data(const ClassSource& type) {
    return type.enumerated || type.ancestor.name == u"structure";
}

// One object serves one block. What earlier blocks have read reaches it only through source_, and
// access_ starts as PUBLIC each time.
class BlockParser {
public:
    // first_line makes positions count in the whole source entry. The text must outlive the
    // object, which holds only a view of it.
    BlockParser(Source& source, TextView text, uint32_t first_line, Errors& errors)
        : source_(source), text_(text), in_(text, {first_line, 1}, errors) {
        in_.next_statement();
        start_ = in_.position();
    }

    void parse(OB_BLOCK_KIND kind) {
        switch (kind) {
        case OB_BLOCK_NAMESPACE: namespace_block(); break;
        case OB_BLOCK_FORWARD: forward_block(); break;
        case OB_BLOCK_VARIABLES: variables_block(); break;
        case OB_BLOCK_CLASS: class_block(); break;
        case OB_BLOCK_CONTINUATION: continuation(); break;
        case OB_BLOCK_INSTANCE_VARIABLES: instance_variables_block(); break;
        case OB_BLOCK_PROTOTYPES: prototypes_block(OB_CLASS_TEXT::Prototypes, parse_external_function); break;
        case OB_BLOCK_FORWARD_PROTOTYPES:
            prototypes_block(OB_CLASS_TEXT::ForwardPrototypes, parse_function);
            break;
        case OB_BLOCK_EVENT:
        case OB_BLOCK_FUNCTION: script_block(); break;
        }
        if (in_.next_statement())
            in_.expected(u"the end of the line");
    }

private:
    void keep(OB_GROUP_TEXT which) { source_.texts[static_cast<size_t>(which)] += text_; }
    // Adds rather than replaces, so several blocks of a kind are kept one after the other. It
    // needs a class, as current_class() fails without one.
    void keep(OB_CLASS_TEXT which) { current_class().texts[static_cast<size_t>(which)] += text_; }

    // A structure or an enumeration between a class and its scripts is passed over.
    ClassSource& current_class() {
        if (source_.classes.empty() && in_.errors.any())
            fail_silently(); // a mistake has hidden the class
        if (source_.classes.empty())
            fail(Fault::Syntax, start_, u"expected a class before this block");
        // Searched from the end: after a window and then a structure, a script belongs to the
        // window. If there is only plain data, the last of it is taken.
        const auto above = std::find_if_not(source_.classes.rbegin(), source_.classes.rend(), is_plain_data);
        return above == source_.classes.rend() ? source_.classes.back() : *above;
    }

    void skip_opening_words() {
        in_.take();
        in_.take();
    }

    // The lines up to "end" and the word. Behind another word the block is over all the same.
    template <class Parse>
    void lines(TextView word, Parse parse) {
        const Position opened = in_.position();
        while (in_.next_statement()) {
            // Both words are tried first; once "end" alone has been taken, a wrong word behind it
            // is a failure that leaves the whole block.
            if (in_.accept(u"end", word))
                return;
            if (in_.accept(u"end"))
                in_.expected(join(u"'", word, u"'"));
            in_.statement(parse);
        }
        // Reported and not thrown, so that the caller still finishes with the lines it has.
        in_.errors.report(Fault::Syntax, opened, u"expected 'end ", word, u"' for this block");
    }

    void namespace_block() {
        keep(OB_GROUP_TEXT::Namespace);
        in_.statement([&] {
            in_.take();
            if (in_.is_name())
                source_.own_namespace = in_.qualified_name(u"a namespace");
        });
        lines(u"namespace", [&] {
            in_.expect(u"using");
            source_.used_namespaces.push_back(in_.qualified_name(u"a namespace"));
        });
    }

    void forward_block() {
        keep(OB_GROUP_TEXT::Forward);
        in_.take();
        lines(u"forward", [&] {
            if (!in_.peek(1).is(u"type") && in_.accept(u"global"))
                return parse_variables(in_, {}, source_.globals);
            ClassSource announced;
            if (in_.statement([&] { class_line(announced); }))
                source_.announced.push_back({announced.name, announced.at});
            skip_announced_fields();
            // Without a name the class line itself had a mistake, so a second report is spared.
            if (!in_.accept(u"end", u"type") && !announced.name.empty())
                in_.errors.report(Fault::Syntax, announced.at, u"expected 'end type' for this class");
        });
    }

    // An exported source names the parts of a class here too. They count where the class itself stands.
    void skip_announced_fields() {
        std::vector<Variable> skipped;
        while (in_.next_statement() && !in_.peek().is_any({u"end", u"type", u"global"}))
            in_.statement([&] { parse_variables(in_, {}, skipped); });
    }

    void variables_block() {
        const bool global = in_.peek().is(u"global");
        keep(global ? OB_GROUP_TEXT::GlobalVariables : OB_GROUP_TEXT::SharedVariables);
        skip_opening_words();
        lines(u"variables", [&] {
            Variable model;
            model.constant = in_.accept(u"constant");
            parse_variables(in_, model, global ? source_.globals : source_.shared);
        });
    }

    void class_line(ClassSource& type) {
        // Fills the class as it reads, so that after a failure the name, if it was reached, is
        // still known.
        type.global = in_.accept(u"global");
        in_.expect(u"type");
        type.at = in_.position();
        type.name = in_.name(u"the name of a class");
        if ((type.enumerated = in_.accept(u"enumerated")))
            return;
        in_.expect(u"from");
        type.ancestor = parse_type(in_);
        if (in_.accept(u"within"))
            type.enclosing = parse_type(in_);
        type.automatic = in_.accept(u"autoinstantiate");
        if (in_.accept(u"native"))
            type.native_library = in_.string(u"the name of a library in quotes");
    }

    // True when the line was no more than "private:" or the like, which then holds for those that follow.
    bool access_label() {
        if (!in_.peek(1).is(u":"))
            return false;
        const std::optional<Access> level = accept_access(in_);
        if (!level)
            in_.expected(u"'public', 'protected' or 'private'");
        // "private:" alone sets access_ and returns true. "private: long n" sets it too but
        // returns false with the cursor on "long", and the caller reads the field.
        access_ = *level;
        in_.take();
        return in_.peek().ends_statement();
    }

    void fields(std::vector<Variable>& variables) {
        Variable model;
        // The words are accepted in just this order, and none is required. The first falls back on
        // the label's access; read and write access fall back on PUBLIC.
        model.access = accept_access(in_).value_or(access_);
        model.constant = in_.accept(u"constant");
        model.read_access = accept_access(in_, u"read").value_or(PUBLIC);
        model.write_access = accept_access(in_, u"write").value_or(PUBLIC);
        model.indirect = !model.constant && in_.accept(u"indirect");
        parse_variables(in_, model, variables);
    }

    void prototype(void (*parse)(Cursor&, Signature&)) {
        Signature& signature = current_class().prototypes.emplace_back();
        signature.access = access_;
        // It is in the list before it is parsed: a prototype with a mistake stays there as
        // invalid, with its name if that was read.
        signature.invalid = true;
        parse(in_, signature);
        signature.invalid = false;
    }

    void enum_values(ClassSource& type) {
        // A comma at the end of the line ends the loop too, so that the list can go on in the next
        // line, which lines() hands over anew.
        do {
            if (in_.peek().kind != Token::EnumValue)
                in_.expected(u"an enumerated value, such as 'red!'");
            const Token& name = in_.take();
            EnumValue& value = type.values.emplace_back(name.text, name.at, std::nullopt);
            if (in_.accept(u"="))
                value.number = parse_expression(in_);
        } while (in_.accept(u",") && !in_.peek().ends_statement());
    }

    void class_block() {
        ClassSource& type = source_.classes.emplace_back();
        // Must precede class_line: the new class has no ancestor yet, so current_class() picks it.
        // Once known as a structure or an enumeration it would be passed over, and the text would
        // go to a class above it.
        keep(OB_CLASS_TEXT::Source);
        type.invalid = !in_.statement([&] { class_line(type); });
        lines(u"type", [&] {
            if (type.enumerated)
                return enum_values(type);
            if (access_label())
                return;
            if (in_.peek().is(u"event"))
                prototype(parse_event);
            else if (in_.peek().is_any({u"function", u"subroutine"}) ||
                     in_.peek(1).is_any({u"function", u"subroutine"}))
                prototype(parse_function);
            else
                fields(type.properties);
        });
    }

    void continuation() {
        while (in_.next_statement()) {
            if (!in_.accept(u"global"))
                in_.expected(u"a class, a routine or a block of declarations");
            in_.statement([&] { parse_variables(in_, {}, source_.globals); });
        }
        // Comes last because it needs a class: put first, it could fail for want of one before the
        // text itself has been looked at.
        keep(OB_CLASS_TEXT::Source);
    }

    void instance_variables_block() {
        keep(OB_CLASS_TEXT::InstanceVariables);
        skip_opening_words();
        lines(u"variables", [&] {
            if (!access_label())
                fields(current_class().variables);
        });
    }

    void prototypes_block(OB_CLASS_TEXT which, void (*parse)(Cursor&, Signature&)) {
        keep(which);
        // find_blocks also makes such a block from bare prototypes with "end prototypes" below
        // them. Their first line is then no heading and must be parsed, not skipped.
        if (in_.peek(1).is(u"prototypes"))
            skip_opening_words();
        else
            in_.errors.report(Fault::Syntax, start_, u"expected 'forward prototypes' above this line");
        lines(u"prototypes", [&] {
            if (!access_label())
                prototype(parse);
        });
    }

    ClassSource& class_above(TextView name, Position at) {
        const auto found = std::ranges::find(source_.classes, name, &ClassSource::name);
        // If the class line above had a mistake, its name may be what is missing; the script then
        // goes to that class without a second report.
        if (found == source_.classes.end() && !current_class().invalid)
            fail(Fault::UnknownName, at, u"expected a class declared above, found '", name, u"'");
        return found == source_.classes.end() ? current_class() : *found;
    }

    // "on class.event" or "event class::name"; without a class the event is that of the class above.
    ClassSource& event_line(Signature& signature) {
        Text owner;
        if (in_.accept(u"on")) {
            signature.event = true;
            signature.at = in_.position();
            owner = in_.name(u"the name of a class");
            in_.expect(u".");
            signature.name = in_.word(u"the name of an event");
        } else {
            parse_event(in_, signature, &owner);
        }
        return owner.empty() ? current_class() : class_above(owner, signature.at);
    }

    void script_block() {
        // Stays valid through the block, as nothing in it adds a class.
        ClassSource* owner = &current_class();
        Script script = {.signature = {}, .body = {}, .end = {}, .text = text_};
        Signature& signature = script.signature;
        // Worked out before the line is parsed, as it needs the first two words: "private
        // subroutine f()" gives "subroutine".
        const Text opener = in_.peek().is_any({u"on", u"event", u"subroutine"}) ? in_.peek().text
                            : in_.peek(1).is(u"subroutine")                     ? u"subroutine"
                                                                                : u"function";
        // A mistake in this line only marks the signature; the body is parsed all the same.
        signature.invalid = !in_.statement([&] {
            if (opener == u"on" || opener == u"event")
                owner = &event_line(signature);
            else
                parse_function(in_, signature);
        });
        script.body = parse_script(in_);
        script.end = in_.position();
        // Stored before the end is checked, so that a script without it isn't lost. find_blocks
        // lets any of the script words close the block; the wrong one fails at the last line here.
        owner->scripts.push_back(std::move(script));
        if (!in_.accept(u"end"))
            fail(Fault::Syntax, start_, u"expected 'end ", opener, u"' for this routine");
        in_.expect(opener);
    }

    Source& source_;
    const TextView text_;
    Cursor in_;
    Position start_;
    Access access_ = PUBLIC;
};

} // namespace

// The source is filled step by step, so a block that fails half-way leaves in it what was read up
// to then.
void parse_block(Source& source, OB_BLOCK_KIND kind, TextView text, uint32_t first_line, Errors& errors) {
    errors.attempt([&] { BlockParser(source, text, first_line, errors).parse(kind); });
}

} // namespace cm
