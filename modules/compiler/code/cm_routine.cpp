/*
 * Turns the body of one script into the code of a routine. Each statement goes to the overload of
 * compile() for its kind, which has the checker type its expressions and hands the resulting nodes
 * to the generator; jumps, try blocks and returns are emitted here directly. All of these parts
 * work on the same locals and the same code. A stack of enclosures tells what a jump has to leave,
 * and gotos are checked once the whole body is known. Failures are collected statement by
 * statement, and the code is installed only when the unit has no errors.
 */
#include "compiler/code/cm_routine.h"

#include "classes/instances/obcreate.h"
#include "compiler/checking/cm_checker.h"
#include "compiler/code/cm_generator.h"
#include "compiler/code/cm_sql.h"
#include "numbers/classes.h"

#include <ranges>

namespace cm {
namespace {

using Place = Code::Label;

// Serves a single routine and a single call of compile(): parameters, labels, regions and the seen
// returns pile up in its members and are not reset.
class RoutineCompiler {
public:
    RoutineCompiler(Unit& unit, const Prototype& prototype, const Script& script, OB_ROUTINE_ENTRY* routine)
        : unit_(unit), prototype_(prototype), script_(script), locals_(unit, routine), code_(unit, routine),
          checker_(unit, prototype.owner, &locals_), generator_(unit, code_, locals_),
          sql_(unit, prototype.owner, script.text, locals_, generator_, code_) {}

    // The order matters: parameters come before the body that names them, and gotos are checked
    // last because a label may follow its jumps. The return at the end is emitted even after a
    // final 'return', so that control can't run past the code.
    void compile() {
        const Position start = script_.signature.at;
        for (const Parameter& parameter : prototype_.parameters)
            parameters_.push_back(locals_.declare(parameter.name, start, parameter.type, parameter.passing));
        compile(script_.body);
        mark(script_.end);
        return_at_end();
        check_gotos();
        // With an error inside the script's own lines, a complaint about a missing 'return' would
        // only be a consequence, so it is left out.
        if (unit_.errors.any_between(start.line, script_.end.line))
            return;
        // No analysis of paths: one 'return' or 'throw' anywhere is enough, even in a branch that
        // isn't taken. A path that still reaches the end gets what push_missing_result() gives.
        if (!returns_ && !prototype_.event && !prototype_.result.is(OB_VOID))
            fail(Fault::Flow, start, u"expected a 'return' with a value in '", prototype_.name, u"'");
        // Asks for errors in the whole unit, so an error in another routine also keeps this one
        // from being installed.
        if (!unit_.errors.any())
            code_.install(start);
    }

private:
    // What a jump may have to leave.
    struct Enclosure {
        // Try stands for the guarded body and for each catch clause alike, since both are left in
        // the same way.
        enum Kind { Loop, Try, Finally } kind;
        Place exit = {};
        Place again = {};
        // The label of the 'finally' code, called with SM_GOSUB by each way out; empty without
        // such a clause.
        std::optional<Place> finally = {};
        // Loops take the number of what surrounds them, and 0 means outside of any try statement.
        uint32_t region = 0; // each part of a try statement is one
    };
    struct Jump {
        Position at;
        uint32_t region;
    };
    // Made by whichever comes first, the label or a goto to it, so that a forward jump already has
    // a place to name.
    struct Target {
        Place place;
        std::optional<uint32_t> region = {}; // once its label was met
        std::vector<Jump> jumps = {};
    };

    // The routine's first line is that of its declaration.
    void mark(Position at) { code_.mark_line(at.line - script_.signature.at.line + 1); }

    template <class Work>
    bool attempt(Work work) {
        // False means that the work failed and the rest of it was skipped. Code after the call
        // must cope with what wasn't done.
        return unit_.errors.attempt(work);
    }

    void compile(const Body& body) {
        for (const Statement& statement : body) {
            mark(statement.at);
            // An attempt for each statement lets the following ones be checked, and their errors
            // reported, after one has failed.
            attempt(
                [&] { std::visit([&](const auto& what) { compile(what, statement.at); }, statement.what); });
        }
    }

    void compile(const Body& body, Enclosure enclosure) {
        // A try with one catch and a 'finally', and no other try in them, numbers its parts 1, 2
        // and 3. A loop in the first part has region 1 too, so a goto may leave that loop but not
        // the part.
        enclosure.region = enclosure.kind == Enclosure::Loop ? region() : ++regions_;
        enclosures_.push_back(enclosure);
        compile(body);
        enclosures_.pop_back();
    }

    uint32_t region() const { return enclosures_.empty() ? 0 : enclosures_.back().region; }

    // --- Simple statements ---

    void declare(const Variable& variable) {
        const Type type = checker_.type(variable);
        if (variable.constant) {
            if (type.array)
                fail(Fault::Declaration, variable.at, u"an array can't be a constant");
            Node value = checker_.constant(*variable.value, type);
            // A constant gets no variable: its name is defined as the value node itself, marked as
            // unwritable.
            value.name = variable.name;
            value.unwritable = u"is a constant";
            return locals_.define(variable.name, variable.at, std::move(value));
        }
        Node place = locals_.declare(variable.name, variable.at, type);
        // An ordinary assignment, made each time control comes by, so in a loop the variable
        // starts anew each round. Without an initial value no code is emitted here.
        if (variable.value)
            generator_.perform(checker_.assignment(std::move(place), checker_.operand(*variable.value)));
    }

    void compile(const Declaration& declaration, Position) {
        for (const Variable& variable : declaration.variables) {
            // An attempt for each variable, so one bad name doesn't hide the others in the same
            // declaration.
            if (!attempt([&] { declare(variable); }))
                locals_.doubt(variable.name);
        }
    }

    // A parameter named like a field hides it, so "name = name" leaves the field as it was.
    void warn_of_hidden_field(const Assignment& assignment) {
        const Expression& target = assignment.target;
        // Both sides must be the same bare name, known as a local and as a field of the owner. The
        // assignment is compiled all the same.
        if (!assignment.op && assignment.value && target.kind == Expression::Name && !target.scope &&
            assignment.value->kind == Expression::Name && assignment.value->name == target.name &&
            !assignment.value->scope && locals_.find(target.name) &&
            unit_.find_field(prototype_.owner, target.name, OB_UNRESTRICTED))
            unit_.errors.warn(target.at, u"'", target.name, u"' gets its own value: is 'this.", target.name,
                              u"' meant?");
    }

    void compile(const Assignment& assignment, Position) {
        warn_of_hidden_field(assignment);
        Node target = checker_.target(assignment.target);
        std::optional<Node> value =
            assignment.value ? std::optional(checker_.operand(*assignment.value)) : std::nullopt;
        // An operator may come without a value, which update() then gets as empty. A plain
        // assignment must have one, as it is dereferenced unchecked.
        generator_.perform(assignment.op
                               ? checker_.update(std::move(target), *assignment.op, std::move(value))
                               : checker_.assignment(std::move(target), std::move(*value)));
    }

    void compile(const Evaluation& evaluation, Position) {
        generator_.perform(checker_.call_statement(evaluation.call));
    }

    // What the ancestor's script returns is kept in a variable that the statement declares.
    void compile(const AncestorScript& call, Position at) {
        const Text RESULT = u"ancestorreturnvalue";
        Node node = checker_.ancestor_script(call.ancestor, call.event, parameters_, at);
        if (!node.type.is(OB_VOID)) {
            // A second ancestor call reuses the variable of the first, and one that the script
            // declared under this name is taken as well. The assignment then has to fit the type
            // that the variable already has.
            const Node* known = locals_.find(RESULT);
            Node result = known ? *known : locals_.declare(RESULT, at, node.type);
            node = checker_.assignment(std::move(result), std::move(node));
        }
        generator_.perform(node);
    }

    void compile(const Destroy& destroy, Position at) {
        const Node object = checker_.instance_of(destroy.object, unit_.system_class(classes::korvobject));
        if (object.type.is_automatic())
            fail(Fault::Type, at, u"'", unit_.name_of(object.type),
                 u"' ends with its variable and can't be destroyed");
        generator_.push(object);
        code_.emit(SM_DESTROY);
    }

    // The operand is the reverse of the flag: 1 for a plain halt, 0 for one that closes.
    void compile(const Halt& halt, Position) { code_.emit(SM_HALT, !halt.close); }
    void compile(const Sql& statement, Position) { sql_.compile(statement); }

    // --- Branches ---

    void jump_unless(const Node& condition, Place place) {
        // A condition known to be true needs no code, so control just falls through. Null is
        // excluded before the value is read; null and false literals take the general way below.
        if (condition.kind == Node::Literal && !condition.is_null() && condition.value.integer())
            return;
        generator_.push(condition);
        code_.emit(SM_JUMPFALSE, place);
    }

    void jump_unless(const Expression& condition, Place place) {
        // An attempt of its own, so that a bad condition doesn't keep the body behind it from
        // being checked.
        attempt([&] { jump_unless(checker_.value(condition, {OB_BOOL}), place); });
    }

    void compile(const If& statement, Position) {
        const Place end = code_.new_label();
        for (const If::Branch& branch : statement.branches) {
            const Place next = code_.new_label();
            mark(branch.at);
            if (branch.condition)
                jump_unless(*branch.condition, next);
            compile(branch.body);
            // The last branch falls through to the end. Branches are told apart by address, so the
            // loop must go by reference and not over copies.
            if (&branch != &statement.branches.back())
                code_.emit(SM_JUMP, end);
            code_.place(next);
        }
        code_.place(end);
    }

    void jump_unless(const Node& subject, const Choose::Test& test, Place place) {
        const auto holds = [&](Operator op, const Expression& bound) {
            jump_unless(checker_.binary(op, subject, checker_.operand(bound), bound.at), place);
        };
        // For a range both comparisons must hold, and the first that doesn't jumps away. With an
        // upper bound of 7, a subject of 8 is turned away by the second at the latest.
        holds(test.op, test.value);
        if (test.upper)
            holds(Operator::LessOrEqual, *test.upper);
    }

    // One test that holds is enough. For "1, 5" a failed 1 goes on to the test for 5, a matching 1
    // jumps to the chosen label, and only a failed 5 goes to the given place. Without tests
    // nothing jumps, so the case is taken unconditionally.
    void jump_unless(const Node& subject, const std::vector<Choose::Test>& tests, Place place) {
        const Place chosen = code_.new_label();
        for (const Choose::Test& test : tests) {
            const Place next = &test == &tests.back() ? place : code_.new_label();
            jump_unless(subject, test, next);
            if (next != place) {
                code_.emit(SM_JUMP, chosen);
                code_.place(next);
            }
        }
        code_.place(chosen);
    }

    void compile(const Choose& statement, Position) {
        std::optional<Node> subject;
        bool held = false;
        attempt([&] {
            Node value = checker_.operand(statement.subject);
            if (value.type.array)
                fail(Fault::Type, value.at, u"expected a single value to choose by");
            // The subject is pushed again for each comparison, so anything but a local or a
            // literal is computed once into a hidden variable. Otherwise a call would run once per
            // test.
            held = value.kind != Node::Local && value.kind != Node::Literal;
            subject = held ? generator_.hold(value) : std::move(value);
        });
        const Place end = code_.new_label();
        for (const Choose::Case& branch : statement.cases) {
            const Place next = code_.new_label();
            mark(branch.at);
            // Without a usable subject the tests are skipped, but the bodies are still compiled
            // for their own errors.
            if (subject)
                attempt([&] { jump_unless(*subject, branch.tests, next); });
            compile(branch.body);
            if (&branch != &statement.cases.back())
                code_.emit(SM_JUMP, end);
            code_.place(next);
        }
        code_.place(end);
        // Comes after the end label, where the cases meet, because each test before it may still
        // read the hidden variable.
        if (subject && held)
            generator_.release(std::move(*subject));
    }

    // --- Loops ---

    Enclosure new_loop() { return {Enclosure::Loop, code_.new_label(), code_.new_label()}; }

    // A null condition ends "while", and goes on with "until".
    void leave_loop_by(const Expression& condition, bool until, Place exit) {
        if (!until)
            return jump_unless(condition, exit);
        // SM_JUMPFALSE is the only conditional jump used here, so "until" has to jump around a
        // jump. For a condition that is literally true the first one vanishes and a plain jump out
        // remains.
        const Place on = code_.new_label();
        jump_unless(condition, on);
        code_.emit(SM_JUMP, exit);
        code_.place(on);
    }

    void compile(const Loop& statement, Position) {
        const Enclosure loop = new_loop();
        const Place top = code_.new_label();
        code_.place(top);
        if (statement.before)
            leave_loop_by(*statement.before, statement.until, loop.exit);
        compile(statement.body, loop);
        mark(statement.end);
        // Placed ahead of the closing condition, so 'continue' still tests it rather than starting
        // another round unasked.
        code_.place(loop.again);
        if (statement.after)
            leave_loop_by(*statement.after, statement.until, loop.exit);
        code_.emit(SM_JUMP, top);
        code_.place(loop.exit);
    }

    Node number(Node value) {
        if (!value.type.is_number() && !value.type.is(OB_ANY))
            fail(Fault::Type, value.at, u"expected a number, found ", unit_.name_of(value.type));
        return value;
    }

    // The limit is computed for each round. Which way a variable step goes is known only then.
    void leave_loop_at(const Node& counter, const Node& last, const std::optional<Node>& step, Place exit) {
        const auto within = [&](Operator op) {
            jump_unless(checker_.binary(op, counter, last, last.at), exit);
        };
        const Node zero = make_literal(whole_number(0), last.at);
        // A step of 0 counts as rising, and so does a missing one. For a literal -2 the comparison
        // is false, and the loop goes on while the counter is at least the limit.
        const Node rises = step ? checker_.binary(Operator::GreaterOrEqual, *step, zero, last.at)
                                : make_literal(truth(true), {});
        if (rises.kind == Node::Literal)
            return within(rises.value.integer() ? Operator::LessOrEqual : Operator::GreaterOrEqual);
        // With a direction known only at run time, both comparisons are emitted and the sign of
        // the step picks one in each round.
        const Place falls = code_.new_label();
        const Place on = code_.new_label();
        jump_unless(rises, falls);
        within(Operator::LessOrEqual);
        code_.emit(SM_JUMP, on);
        code_.place(falls);
        within(Operator::GreaterOrEqual);
        code_.place(on);
    }

    // A counter that ends where its type does can't get beyond it, but wraps.
    void warn_of_endless_loop(const Node& counter, const Node& last, const std::optional<Node>& step) {
        const auto is_whole = [](const Node& node) {
            return node.kind == Node::Literal && node.type.is_integer() && !node.is_null();
        };
        // Only literals can be judged here; a null literal, or a limit or step computed at run
        // time, brings no warning.
        if (!counter.type.is_integer() || !is_whole(last) || (step && !is_whole(*step)))
            return;
        const bool falls = step && step->value.integer() < 0;
        // Sends a number through the counter's type and back, which shows whether it survives
        // there.
        const auto held = [&](int64_t value) {
            return fold_conversion({OB_LONGLONG, value}, counter.type.code)->integer();
        };
        const int64_t end = last.value.integer();
        // At these two ends the neighbour computed below would overflow int64_t itself.
        if (end == INT64_MAX || end == INT64_MIN)
            return;
        // For a signed 16-bit counter and a limit of 32767, 32768 comes back as -32768, which is
        // less than the limit, so the loop would go on. Falling to 0 with an unsigned one, -1
        // comes back as 65535. Of the step only the sign counts.
        const bool wraps = falls ? held(end - 1) > end : held(end + 1) < end;
        if (held(end) == end && wraps)
            unit_.errors.warn(last.at, u"a counter of type ", unit_.name_of(counter.type),
                              u" never gets beyond ", end, u", so the loop doesn't end by itself");
    }

    // From 1 to 3 the test at the top sees 1, 2, 3 and 4, so the body runs three times and the
    // counter is left at 4, unless the body changes it. If the header fails, 'advance' stays empty
    // and the body is compiled nevertheless.
    void compile(const For& statement, Position) {
        const Enclosure loop = new_loop();
        const Place top = code_.new_label();
        std::optional<Node> step;
        std::optional<Node> advance;
        attempt([&] {
            const Node counter = number(checker_.target(statement.counter));
            generator_.perform(checker_.assignment(counter, checker_.value(statement.first)));
            const Node last = number(checker_.value(statement.last));
            if (last.kind == Node::Literal)
                checker_.convert(last, counter.type); // tells of a bound that the counter never gets beyond
            if (statement.step)
                step = number(checker_.value(*statement.step));
            warn_of_endless_loop(counter, last, step);
            // Unlike the limit, a step that isn't literal is computed once, ahead of the top
            // label, so changing its variables in the body has no effect on the loop.
            if (step && step->kind != Node::Literal)
                step = generator_.hold(*step);
            code_.place(top);
            leave_loop_at(checker_.read(counter), last, step, loop.exit);
            // Checked here with the rest of the header, but emitted only after the body.
            advance = checker_.update(counter, Operator::Add, step);
        });
        compile(statement.body, loop);
        mark(statement.end);
        // 'continue' lands before the step is added; at the top label it would repeat the round
        // with the same counter.
        code_.place(loop.again);
        if (advance)
            generator_.perform(*advance);
        code_.emit(SM_JUMP, top);
        code_.place(loop.exit);
        // Behind the exit label, as both the test and the advance read the held step. A literal
        // one has no hidden variable to release.
        if (advance && step && step->kind != Node::Literal)
            generator_.release(std::move(*step));
    }

    // --- Jumps ---

    // Ends the try statements on the way out, up to the innermost loop or else out of all; gives that loop.
    const Enclosure* leave(bool to_loop, TextView statement, Position at) {
        // Goes from the innermost enclosure outwards and emits the clean-up in that order: for
        // each try first its 'finally', then SM_POP_TRY. A 'return' passes loops without emitting
        // anything. A loop inside a 'finally' can be left, since it is met before the 'finally'
        // is.
        for (const Enclosure& enclosure : std::views::reverse(enclosures_)) {
            if (enclosure.kind == Enclosure::Finally)
                fail(Fault::Flow, at, u"'", statement, u"' can't leave a 'finally'");
            if (enclosure.kind == Enclosure::Loop && to_loop)
                return &enclosure;
            if (enclosure.finally)
                code_.emit(SM_GOSUB, *enclosure.finally);
            if (enclosure.kind == Enclosure::Try)
                code_.emit(SM_POP_TRY);
        }
        if (to_loop)
            fail(Fault::Flow, at, u"expected a loop around this '", statement, u"'");
        return nullptr;
    }

    // The argument is evaluated first, so the clean-up code stands before the jump. The pointer
    // can't be null here, because leave() fails when it finds no loop.
    void compile(const Exit&, Position at) { code_.emit(SM_JUMP, leave(true, u"exit", at)->exit); }
    void compile(const Continue&, Position at) { code_.emit(SM_JUMP, leave(true, u"continue", at)->again); }

    Target& target(const Text& label) {
        const auto known = targets_.find(label);
        // The reference stays valid when further labels are added, as std::map doesn't move its
        // elements.
        return known != targets_.end() ? known->second : targets_[label] = {code_.new_label()};
    }

    void compile(const Goto& jump, Position at) {
        target(jump.label).jumps.push_back({at, region()});
        code_.emit(SM_JUMP, target(jump.label).place);
    }

    void compile(const Label& label, Position at) {
        // A former region means that the label was met before. Region 0 is a valid one, so it is
        // the optional being set that counts, not the number.
        if (std::exchange(target(label.name).region, region()))
            fail(Fault::Declaration, at, u"the label '", label.name, u"' is declared already");
        code_.place(target(label.name).place);
    }

    // A goto emits a bare jump, without the clean-up of leave(), so it must stay within one
    // region. From a try body with region 1 to a label in region 0, for instance, is refused;
    // leaving a loop is no matter.
    void check_gotos() {
        for (const auto& [label, target] : targets_) {
            for (const Jump& jump : target.jumps) {
                if (!target.region)
                    unit_.errors.report(Fault::UnknownName, jump.at, u"there is no label '", label, u"'");
                else if (target.region != jump.region)
                    unit_.errors.report(Fault::Flow, jump.at,
                                        u"'goto' can't enter or leave a part of a 'try'");
            }
        }
    }

    void emit_return(bool with_value) {
        // The stack gets lower by one when a value is taken from it and stays as it is otherwise;
        // the operand tells the instruction which case it is.
        code_.emit_varying(-with_value, SM_STORE_RETURN_VAL, with_value);
        code_.emit(SM_RETURN);
    }

    // Only a variable rounds to its places, or cuts to its length.
    Node sized(Node value, const Type& type) {
        if (!type.size)
            return value;
        // One hidden variable serves all returns of the routine, as they share its result type.
        if (!result_)
            result_ = locals_.declare({}, value.at, type);
        generator_.perform(checker_.assignment(*result_, std::move(value)));
        return *result_;
    }

    void compile(const Return& statement, Position at) {
        returns_ = true;
        const Type& result = prototype_.result;
        if (statement.value && result.is(OB_VOID))
            fail(Fault::Type, statement.value->at, u"expected no value: '", prototype_.name,
                 u"' returns none");
        if (!statement.value && !result.is(OB_VOID) && !has_optional_result())
            fail(Fault::Type, at, u"expected a value of type ", unit_.name_of(result), u" after 'return'");
        // The value is computed before leave() runs any 'finally', and waits on the stack
        // meanwhile. It needs data of its own, or a 'finally' that assigns to the returned
        // variable could still change it.
        if (statement.value)
            generator_.push_owned(sized(checker_.value(*statement.value, result), result));
        const bool has_value = statement.value || push_missing_result();
        leave(false, u"return", at);
        emit_return(has_value);
    }

    // Only events with a long result may say 'return' without a value.
    bool has_optional_result() const { return prototype_.event && prototype_.result.is(OB_LONG); }

    // Whoever raises a system event can tell that its script returned nothing.
    bool is_system_event() {
        Type type = prototype_.owner;
        uint32_t slot;
        if (ob_get_event_token_id(unit_.ctx, ob_class_key(unit_.group->id, type.code),
                                  prototype_.name.c_str(), &slot) != OB_NO_ID)
            return true;
        // Climbs to the nearest ancestor from the system group, which the owner must have, and
        // looks for the event by name there.
        while (type.group != unit_.ctx->sys_group)
            type = *unit_.ancestor_of(type);
        return unit_.find_event(type, prototype_.name).has_value();
    }

    // For a script that returns without one. Of the events that only scripts call it is 0, also for a caller
    // who doesn't know the type.
    bool push_missing_result() {
        const Type& result = prototype_.result;
        // True means that a value was pushed, which emit_return() must be told. Nothing is pushed
        // for a void result or a system event with a long one; other long events get 0, and the
        // rest a null of the result type.
        if (result.is(OB_VOID) || (has_optional_result() && is_system_event()))
            return false;
        generator_.push(has_optional_result() ? make_literal(whole_number(0), {})
                                              : make_literal({result.code, {}}, result, {}));
        return true;
    }

    void return_at_end() { emit_return(push_missing_result()); }

    // --- Exceptions ---

    void compile(const Throw& statement, Position) {
        // A script that can only throw needs no 'return' either.
        returns_ = true;
        generator_.push(checker_.instance_of(statement.exception, unit_.throwable()));
        code_.emit(SM_THROW_EXCEPTION);
    }

    Node catch_variable(const Variable& variable) {
        const Type type = checker_.type(variable);
        if (!unit_.descends(type, unit_.throwable()))
            fail(Fault::Type, variable.type.at, u"expected a descendant of throwable, found ",
                 unit_.name_of(type));
        return locals_.declare(variable.name, variable.at, type);
    }

    // The guarded body comes first, then the catch clauses, then the 'finally' as a subroutine,
    // and last the end label. SM_PUSH_TRY gets the places of the first clause and of the way for
    // what no clause takes.
    void compile(const Try& statement, Position) {
        const Place end = code_.new_label();
        Enclosure inside = {Enclosure::Try};
        if (statement.finally)
            inside.finally = code_.new_label();
        // Ends the body and each clause: runs the 'finally', if there is one, and goes past the
        // remaining clauses.
        const auto finish = [&] {
            if (inside.finally)
                code_.emit(SM_GOSUB, *inside.finally);
            code_.emit(SM_JUMP, end);
        };

        Place next = code_.new_label();
        const Place uncaught = code_.new_label();
        code_.emit(SM_PUSH_TRY, next, uncaught);
        compile(statement.body, inside);
        finish();
        for (const Try::Catch& clause : statement.catches) {
            // Places the label to which the previous test jumps, and makes a new one for a failure
            // of this test. After the last clause that new label falls together with 'uncaught'.
            code_.place(std::exchange(next, code_.new_label()));
            if (!clause.variable.invalid)
                mark(clause.variable.at);
            const bool declared =
                attempt([&] { generator_.push_reference(catch_variable(clause.variable)); });
            if (!declared)
                locals_.doubt(clause.variable.name);
            // Works on the reference to the catch variable pushed above, and leaves the truth
            // value that the next jump tests.
            code_.emit(SM_CATCH_EXCEPTION);
            code_.emit(SM_JUMPFALSE, next);
            compile(clause.body, inside);
            finish();
            // The name ends with its clause, so the next one can declare it again with another
            // type.
            if (declared)
                locals_.forget(clause.variable.name);
        }
        code_.place(next);
        code_.place(uncaught);
        if (statement.finally) {
            finish();
            code_.place(*inside.finally);
            code_.change_depth(1); // a value on its way out of the routine may be waiting
            // The kind makes leave() refuse jumps out of here, which would skip the SM_RETURN_SUB
            // below.
            compile(*statement.finally, {Enclosure::Finally});
            code_.change_depth(-1);
            code_.emit(SM_RETURN_SUB);
        }
        mark(statement.end);
        code_.place(end);
        // The counterpart of SM_PUSH_TRY for the ways that reach the end label. A jump out of the
        // statement doesn't come by here and gets its own from leave().
        code_.emit(SM_POP_TRY);
    }

    Unit& unit_;
    const Prototype& prototype_;
    const Script& script_;
    // Members are constructed in the order of their declaration, and the later ones are given the
    // earlier: the generator takes the code and locals, the SQL compiler the generator too. Keep
    // this order.
    Locals locals_;
    Code code_;
    Checker checker_;
    Generator generator_;
    SqlCompiler sql_;
    std::vector<Node> parameters_;
    std::optional<Node> result_;
    std::vector<Enclosure> enclosures_;
    // The last number given to a part of a try statement. It is raised before use, so 0 stays free
    // for code outside of them.
    uint32_t regions_ = 0;
    std::map<Text, Target> targets_;
    bool returns_ = false;
};

} // namespace

void compile_routine(Unit& unit, const Prototype& prototype, const Script& script,
                     OB_ROUTINE_ENTRY* routine) {
    // Catches what fails outside of a statement's own attempt, such as declaring a parameter.
    unit.errors.attempt([&] { RoutineCompiler(unit, prototype, script, routine).compile(); });
}

// Declares the parameters without compiling a body. The Locals object ends with the call, so it
// serves only for what it does to the routine entry and the errors it brings up. Each parameter
// has its own attempt, so a bad one doesn't hide the next.
void declare_parameters(Unit& unit, const Prototype& prototype, Position at, OB_ROUTINE_ENTRY* routine) {
    Locals locals(unit, routine);
    for (const Parameter& parameter : prototype.parameters)
        unit.errors.attempt([&] { locals.declare(parameter.name, at, parameter.type, parameter.passing); });
}

} // namespace cm
