// The debugger's expressions.
#include "compiler/checking/cm_checker.h"
#include "compiler/code/cm_generator.h"
#include "compiler/syntax/cm_parser.h"
#include "core/symbols/obsymtab.h"
#include "engine/debugger/rtevaluate.h"

namespace cm {
namespace {

// Compiles the text as the body of the target's routine. Installing the code comes last, so a
// mistake thrown on the way skips it.
void compile_expression(Unit& unit, const ExpressionRoutine& target, TextView text) {
    Cursor in(text, {1, 1}, unit.errors);
    const Expression expression = parse_expression(in);
    in.expect_statement_end();
    if (in.next_statement())
        in.expected(u"the end of the expression");

    Locals locals(unit, target.routine);
    const LookSymTable& variables = *target.variables;
    for (uint32_t id = 0; id < variables.lookup->used; ++id) {
        // A variable without a known type still takes a cell, nameless and of type any, so the
        // cells keep the order of the ids; no expression can find it.
        const std::optional<Type> type = unit.type_of_local(variables, id);
        const Text name = type ? ob_looksym_name(&variables, ob_looksym_entry(&variables, id)) : u"";
        locals.declare(name, {}, type.value_or(Type{OB_ANY}), OB_BY_REFERENCE);
    }
    Checker checker(unit, unit.type_of(target.owner.group, target.owner.handle), &locals);
    Code code(unit, target.routine);
    Generator(unit, code, locals).push_owned(checker.value(expression));
    code.install(expression.at);
}

} // namespace
} // namespace cm

uint32_t cm_evaluate_expression(OB_COMPILER* compiler, const char16_t* expression, OBDATA* out) {
    ExpressionRoutine target(compiler->session);
    cm::Errors errors;
    if (target.routine) {
        cm::Unit unit(compiler->session, target.owner.group, errors, false);
        errors.attempt([&] { cm::compile_expression(unit, target, expression); });
    } else {
        errors.report(cm::Fault::Unsupported, {}, u"no script is running");
    }
    // Without a routine errors.any() is true, so the null pointer isn't followed. The size test
    // catches mistakes with an empty text, which report drops: the answer is then 0 without a
    // message.
    if (errors.any() || !target.routine->pcode->code_size) {
        errors.hand_over(compiler);
        return 0;
    }
    // Restored to its former value rather than to false, so that an evaluation inside another
    // doesn't end the outer one's mark.
    const bool was_evaluating = std::exchange(compiler->evaluating, true);
    const bool has_value = target.run(out);
    compiler->evaluating = was_evaluating;
    return has_value;
}
