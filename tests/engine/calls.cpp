/*
 * Runs small scripts, written as instruction text, and checks how calls between scripts, to
 * functions in C++ and from a host hand over arguments, results and memory. A test registers
 * scripts with script() and C++ functions with built_in(), usually followed by start(), and then
 * runs one by name through call(), which gives the result as text. Symbols such as length.id and
 * length.slot link the instruction text to what was registered. Block counts taken around a
 * repeated call show whether it leaves memory behind.
 */
#include "api/kxmodules.h"
#include "kx_log.h"
#include "support/calling_session.h"

namespace {

OBDATA number(uint32_t value) {
    return ob_node(value, OB_NEW_LONG, OB_LONG);
}

// Counts the UTF-16 units of its one argument. The fetched text is this function's to free, which
// it does only after the count has been taken, and the number goes back through the return slot.
uint32_t length(COB_THIS* ctx, uint32_t) {
    uint32_t null;
    char16_t* text = ot_get_valptr_arg(ctx, &null);
    OBDATA result = number(static_cast<uint32_t>(std::u16string_view(text).size()));
    ob_free_memory(ctx, text);
    ot_set_return_val(ctx, &result);
    return 1;
}

// Calls a script between two of its arguments.
uint32_t sum_around(COB_THIS* ctx, uint32_t) {
    uint32_t null;
    // The second argument is fetched only after the nested script has run, so the engine must keep
    // this call's place among its arguments while between, and the length call inside it, fetch
    // theirs.
    const int32_t first = ot_get_longarg(ctx, &null);
    const RT_CALL self = {0, ctx->appl_instance};
    rtRoutineExecByName(ctx, u"between", &self, nullptr, 0, 0, 0);
    // between has left a 3 as its own result by now. Setting the sum after it makes this
    // function's value the one that the caller gets.
    OBDATA result = number(static_cast<uint32_t>(first + ot_get_longarg(ctx, &null)));
    ot_set_return_val(ctx, &result);
    return 1;
}

class Calls : public testing::Test, public CallingSession {
protected:
    // The value owns a fresh copy of the string, so a call that takes its arguments over can free
    // it.
    OBDATA text(const char16_t* value) {
        return ob_node(ob_dup_string(ctx, value), OB_NEW_POINTER, OB_STRING);
    }

    // The function's result, after a second call has left as many blocks as the first.
    std::string balanced(const char16_t* name) {
        // The first call may make blocks that stay, so the count after it is the measure and its
        // result is dropped.
        call(name);
        const uint32_t blocks = live_blocks();
        const std::string result = call(name);
        EXPECT_EQ(live_blocks(), blocks) << shr_to_utf8(name);
        return result;
    }
};

// In place, and by the road that logged calls take.
TEST_F(Calls, ConsumeValuesAndBorrowTheRest) {
    share("string kept");
    built_in(*app, "length(string) long", length);
    script(
        *app, "join(string a, readonly string b, ref string out)", "",
        "PUSH_LOCAL_ARGREF_LV out; PUSH_LOCAL_VAR a; PUSH_LOCAL_VAR b; CAT_STRING; POP_POP; ASSIGN_STRING 1");
    // join writes kept + kept into s, which makes "keptkept". length(s) gives 8, length(s + kept)
    // gives 12, and their sum is the 20 expected below. The argument by value is copied with
    // COPY_LVALUE_STRING, the readonly one is pushed as it is, and the joined temporary is freed
    // by FREE_NODE_N after its call.
    script(*app, "main() long", "string s", R"(
        PUSH_SHARED_VAR_LV kept; PUSH_CONST_STRING "kept"; COPY_CONST_STRING 1; ASSIGN_STRING 0
        PUSH_THIS; PUSH_SHARED_VAR kept; COPY_LVALUE_STRING 1; PUSH_SHARED_VAR kept; PUSH_LOCAL_VAR_RP s
        DOTFUNCCALL join 3 0; FREE_REF_PAK_N 1; POP_N_TIMES 4; LVALUE_EXPR
        PUSH_LOCAL_VAR s; PUSH_FUNC_CLASS length.id 0; CLASS_CALL length.slot 1 0; POP_N_TIMES 1
        PUSH_LOCAL_VAR s; PUSH_SHARED_VAR kept; CAT_STRING; POP_POP
        PUSH_FUNC_CLASS length.id 0; CLASS_CALL length.slot 1 0; FREE_NODE_N 1; POP_N_TIMES 1
        ADD_LONG; STORE_RETURN_VAL 1)");
    start();
    EXPECT_EQ(balanced(u"main"), "20");
    // From here on calls are logged. Result and block count must not differ from the run without a
    // log, as this road has to hand over and free the same values.
    keep_log(OB_LOG_CALLS);
    EXPECT_EQ(balanced(u"main"), "20");
    // main encloses the calls it makes, so its lines are the first and the last, with the names in
    // capitals.
    EXPECT_EQ(log_lines.front(), u"Executing function MAIN for class CODE, lib entry CODE");
    EXPECT_EQ(log_lines.back(), u"End function MAIN for class CODE, lib entry CODE");
}

TEST_F(Calls, BringResultsOfEveryKind) {
    // Each row gives f its result type and code, and g the variant of DOTFUNCCALL that fetches it.
    // A null must arrive as null, and a decimal must keep its scale, as in 12.50. The last two
    // rows return the largest finite double and float, for which failure 20525 is expected instead
    // of a number.
    const struct {
        std::string type, push, suffix, expected;
    } cases[] = {
        {"double", "PUSH_CONST_DOUBLE 2.5", "_DOUBLE", "2.5"},
        {"dec", "PUSH_CONST_DEC 12.50", "_DEC", "12.50"},
        {"longlong", "PUSH_CONST_LONGLONG 5000000000", "_LONGLONG", "5000000000"},
        {"any", "PUSH_CONST_DEC 0.25", "_ANY", "0.25"},
        {"any", "PUSH_CONST_STRING \"text\"; COPY_CONST_STRING 1", "_ANY", "text"},
        {"dec", "PUSH_NULL dec", "_DEC", "null"},
        {"double", "PUSH_CONST_DOUBLE 1.7976931348623157e308", "_DOUBLE", "failed 2 20525"},
        {"real", "PUSH_CONST_FLOAT 3.4028234663852886e38", "", "failed 2 20525"},
    };
    for (const auto& row : cases) {
        const std::string n = std::to_string(&row - cases);
        script(*app, "f" + n + "() " + row.type, "", row.push + "; STORE_RETURN_VAL 1");
        // g declares any, so the value passes through a second return, with a change of type,
        // before it is compared.
        script(*app, "g" + n + "() any", "",
               "PUSH_THIS; DOTFUNCCALL" + row.suffix + " f" + n + " 0 0; POP_N_TIMES 1; STORE_RETURN_VAL 1");
    }
    start();
    for (const auto& row : cases) {
        const std::string result = call(shr_format(u"g%d", &row - cases).c_str());
        EXPECT_NE(result.find(row.expected), result.npos) << row.push << ": " << result;
    }
}

TEST_F(Calls, ForgetAScriptThatIsReplaced) {
    script(*app, "value() long", "", "PUSH_CONST_LONG 1; STORE_RETURN_VAL 1; RETURN");
    script(*app, "main() long", "", "PUSH_THIS; DOTFUNCCALL value 0 0; POP_N_TIMES 1; STORE_RETURN_VAL 1");
    start();
    // main has called value several times before the replacement, so anything remembered at the
    // call would show as a 1 further down.
    for (int round = 0; round < 3; ++round)
        EXPECT_EQ(call(u"main"), "1");
    const uint32_t id = symbols["value.id"][0];
    // The entry is found through the class's prototype of the routine and filled again in place.
    // main isn't assembled anew, so its old call has to reach the new code.
    OB_ROUTINE_ENTRY* entry =
        ob_fetch_routine(app->type, ob_routine_prototype(app->type, id)->routine, nullptr);
    assemble({app, id, entry}, "PUSH_CONST_LONG 2; STORE_RETURN_VAL 1; RETURN");
    EXPECT_EQ(call(u"main"), "2");
}

TEST_F(Calls, GoToTheInstancesVersionUnlessAClassIsNamed) {
    ScriptClass& base = new_class(u"base", system_types::NONVISUALOBJECT);
    script(base, "which() long", "", "PUSH_CONST_LONG 1; STORE_RETURN_VAL 1");
    complete(base);
    // This call carries the handle of base, which ties it to that class even when the instance is
    // an heir.
    add_call("base_which", u"which", symbols["which.slot"][0], base.handle);
    symbols["base"] = {base.handle};
    ScriptClass& heir = new_class(u"heir", base.handle);
    // The heir's version calls the one in base and adds 10, so 11 means that the heir's ran and 1
    // that only the base's did.
    script(heir, "which() long", "",
           "EVENTCALL which.slot 0 base 0 0; PUSH_RESULT; PUSH_CONST_LONG 10; ADD_LONG; STORE_RETURN_VAL 1");
    complete(heir);
    // Neither name has a script. Calling the first fails with 20565, while the one registered with
    // a plus sign is skipped without an error.
    add_call("missing", u"missing");
    add_call("ue_missing", u"+ue_missing");

    const auto outcome = [&](const std::string& code) {
        const Routine routine = define("", code + "; STORE_RETURN_VAL 1");
        run(routine, create(heir)); // what a class makes on first use stays
        const Outcome outcome = run(routine, create(heir));
        // Blocks are checked only for a run without an error. A failed one is judged by its number
        // alone.
        EXPECT_EQ(outcome.error ? 0 : outcome.blocks, 0) << code;
        return outcome.error ? std::to_string(outcome.error) : outcome.result;
    };
    // The string argument owns a copy, which a skipped call has to free although no script
    // receives it.
    const std::string owned = "PUSH_THIS; PUSH_CONST_STRING \"x\"; COPY_CONST_STRING 1; ";
    EXPECT_EQ(outcome("PUSH_THIS; DOTFUNCCALL which 0 0; POP_N_TIMES 1"), "11");
    EXPECT_EQ(outcome("PUSH_THIS; DOTFUNCCALL base_which 0 0; POP_N_TIMES 1"), "1");
    EXPECT_EQ(outcome("PUSH_THIS; DOTFUNCCALL_ANY which 0 2; POP_N_TIMES 1"), "11");
    // which is declared without arguments, so the one given here doesn't fit.
    EXPECT_EQ(outcome(owned + "DOTFUNCCALL_ANY which 1 2; POP_N_TIMES 2"), "20584");
    EXPECT_EQ(outcome(owned + "DOTFUNCCALL_ANY missing 1 2; POP_N_TIMES 2"), "20565");
    // A call that is skipped doesn't show the result of the one before.
    EXPECT_EQ(outcome("PUSH_THIS; DOTFUNCCALL which 0 0; POP_N_TIMES 1; POP; " + owned +
                      "DOTFUNCCALL_ANY ue_missing 1 6; POP_N_TIMES 2; ISNULL 0"),
              "1");
    // nobody is never assigned, so the call meets a null reference.
    EXPECT_EQ(run("base nobody", "PUSH_LOCAL_VAR nobody; DOTFUNCCALL which 0 0; POP_N_TIMES 1; POP").error,
              20502u);
}

// main calls sum_around(30, 12), which runs between, which calls length("abc"). With all of them
// open at once, 42 comes out only if each finds its own arguments and the inner 3 doesn't reach
// main.
TEST_F(Calls, NestWithoutDisturbingEachOther) {
    built_in(*app, "length(string) long", length);
    built_in(*app, "sum_around(long, long) long", sum_around);
    const std::string measure =
        "PUSH_CONST_STRING \"abc\"; PUSH_FUNC_CLASS length.id 0; CLASS_CALL length.slot 1 0; POP_N_TIMES 1; ";
    script(*app, "between() long", "", measure + "STORE_RETURN_VAL 1");
    script(*app, "main() long", "",
           "PUSH_THIS; PUSH_CONST_LONG 30; PUSH_CONST_LONG 12; DOTFUNCCALL sum_around 2 0; POP_N_TIMES 3; "
           "STORE_RETURN_VAL 1");
    start();
    EXPECT_EQ(call(u"main"), "42");
}

// The destructor runs after the result was stored, and calls without one.
TEST_F(Calls, ReturnThroughDestructors) {
    share("long ended");
    ScriptClass& noisy = new_class(u"noisy", system_types::NONVISUALOBJECT);
    script(noisy, "count()", "", "PUSH_SHARED_VAR_LV ended; INCR_LONG 0 0; STORE_RETURN_VAL 0");
    // The destructor makes two calls of its own, neither with a result, while the string returned
    // by the routine that held the instance is still waiting to be fetched.
    script(noisy, "event destroy()", "", "PUSH_THIS; DOTFUNCCALL count 0 0; DOTFUNCCALL count 0 0; POP");
    complete(noisy);
    script(*app, "inner(noisy held) string", "",
           "PUSH_CONST_STRING \"text\"; COPY_CONST_STRING 1; STORE_RETURN_VAL 1");
    // held is pushed as the argument and then set to null, so outer's variable no longer holds the
    // instance when inner starts.
    script(*app, "outer(noisy held) string", "", R"(
        PUSH_THIS; PUSH_LOCAL_VAR held; PUSH_LOCAL_VAR_LV held; PUSH_NULL noisy; ASSIGN_OBINST 0
        DOTFUNCCALL inner 1 0; POP_N_TIMES 2; STORE_RETURN_VAL 1)");
    symbols["noisy"] = {noisy.handle};
    start();
    for (const char16_t* name : {u"inner", u"outer"})
        EXPECT_NE(call(name, {ob_node(create(noisy), OB_NEW_POINTER, noisy.handle)}).find("text"),
                  std::string::npos);
    // Two instances, each destroyed once with two counts, make 4. A destructor that was left out
    // or ran twice would change the sum.
    EXPECT_EQ(shared(u"ended"), "4");
}

// main sets s to "ab" and posts later with s by value and by reference. When execute_request runs
// it, main and its s are gone, so both arguments must be copies owned by the request. seen then
// becomes "abab". later also overwrites b and returns a string that nobody fetches, and both have
// to be freed.
TEST_F(Calls, PostedOnesRunLaterWithArgumentsOfTheirOwn) {
    share("string seen");
    script(*app, "later(readonly string a, ref string b) string", "", R"(
        PUSH_SHARED_VAR_LV seen; PUSH_LOCAL_VAR a; PUSH_LOCAL_ARGREF b; CAT_STRING; POP_POP; ASSIGN_STRING 0
        PUSH_LOCAL_ARGREF_LV b; PUSH_CONST_STRING "changed"; COPY_CONST_STRING 1; ASSIGN_STRING 1
        PUSH_LOCAL_VAR a; COPY_LVALUE_STRING 1; STORE_RETURN_VAL 1)");
    script(*app, "main() long", "string s", R"(
        PUSH_LOCAL_VAR_LV s; PUSH_CONST_STRING "ab"; COPY_CONST_STRING 1; ASSIGN_STRING 0
        PUSH_THIS; PUSH_LOCAL_VAR s; PUSH_LOCAL_VAR_RP s; DOTFUNCCALL later 2 1; FREE_REF_PAK_N 1; POP_N_TIMES 3; POP
        PUSH_CONST_LONG 1; STORE_RETURN_VAL 1)");
    start();
    call(u"main");
    EXPECT_EQ(shared(u"seen").find("abab"), std::string::npos);
    EXPECT_TRUE(execute_request(ctx));
    EXPECT_NE(shared(u"seen").find("abab"), std::string::npos);

    // Counted after one full round, so that what seen keeps is already included.
    const uint32_t blocks = live_blocks();
    call(u"main");
    call(u"main");
    execute_request(ctx);
    // What execute_request has left in the queue is dropped here. Arguments must be freed whether
    // a posted call runs or is cancelled.
    ctx->request_queue->cancelAll();
    EXPECT_EQ(live_blocks(), blocks);
}

// --- Hosts -------------------------------------------------------------------------------------------------

TEST_F(Calls, OfHostsAreFittedToTheRoutine) {
    script(*app, "add(double n, ref long total) double", "",
           "PUSH_LOCAL_ARGREF_LV total; PUSH_CONST_LONG 7; ASSIGN_LONG 1; PUSH_LOCAL_VAR_DOUBLE n; "
           "STORE_RETURN_VAL 1");
    built_in(*app, "many(string, long[], ...) long", length);
    start();
    const uint32_t add = symbols["add.slot"][0];

    OBDATA total = number(0);
    OBDATA arguments[2] = {number(3)};
    // The second argument refers to total instead of holding a value, so the 7 that add assigns
    // arrives in this local variable.
    ASSERT_TRUE(rtReferenceArgCreate(ctx, &arguments[1], &total));
    OBDATA copy;
    rtDataCopy(ctx, &copy, &arguments[1], true);
    // Freeing a copy of the reference must leave the first one usable, as the call below still
    // writes through it.
    rtReferenceArgFree(ctx, &copy);
    uint16_t found;
    // The search ignores case and accepts a long for the double parameter n. The call then
    // converts it, so 3 comes back as 3.0.
    EXPECT_TRUE(rtRoutineSearch(ctx, &self, u"ADD", arguments, 2, 0, &found));
    EXPECT_EQ(found, add);
    // A stop that was requested earlier neither keeps the host's call from running nor gets lost
    // through it.
    ctx->stop = 1;
    EXPECT_EQ(rtRoutineExec(ctx, &self, arguments, 2, add, 0, 1), RT_RAN);
    EXPECT_EQ(ctx->stop.exchange(0), 1u);
    EXPECT_EQ(*rtReturnValGet(ctx)->node.number, 3.0);
    EXPECT_EQ(total.value, 7u);
    rtReferenceArgFree(ctx, &arguments[1]);

    // A string by value can't stand in for a ref long, so the routine is refused before it runs.
    arguments[1] = text(u"by value");
    EXPECT_EQ(rtRoutineExec(ctx, &self, arguments, 2, add, 0, 1), RT_UNFIT_ARGUMENTS);
    EXPECT_EQ(rt_take_error(ctx), 20551u);
    EXPECT_EQ(call(u"unknown", {text(u"taken")}), "failed 4 20551");

    constexpr uint32_t IDLE = 20;
    // This slot has no script. The return slot must then hold a null of type any, not the value of
    // an earlier call.
    EXPECT_EQ(rtRoutineExec(ctx, &self, nullptr, 0, IDLE, 1, 0), RT_NOT_OPENED);
    EXPECT_TRUE(rtReturnValGet(ctx)->node.is_null() && ot_get_return_type(ctx) == OB_ANY);

    RT_ROUTINE_INFO info;
    EXPECT_FALSE(rtRoutineInfo(ctx, &self, 999, &info));
    ASSERT_TRUE(rtRoutineInfo(ctx, &self, symbols["many.slot"][0], &info));
    // The open end of the list isn't counted as an argument: string and long[] make 2, and the
    // dots set has_variable_list.
    EXPECT_TRUE(info.argument_count == 2 && info.has_variable_list && info.arguments[1].is_array());
    rtRoutineInfoFree(ctx, &info);
    ASSERT_TRUE(rtRoutineInfo(ctx, &self, add, &info));
    // Prepares arguments from the description alone. n starts as null, so add returns null, while
    // its 7 lands in the cell made for total. The cleanup comes before the info itself is freed.
    rtInitializeInfoForCall(ctx, &info);
    EXPECT_EQ(rtRoutineExec(ctx, &self, info.arguments, 2, add, 0, 0), RT_RAN);
    EXPECT_TRUE(rtReturnValGet(ctx)->node.is_null());
    EXPECT_EQ(info.arguments[1].packet->cell->value, 7u);
    rtCleanupInfoAfterCall(ctx, &info);
    rtRoutineInfoFree(ctx, &info);
}

TEST_F(Calls, OfTheRowboardEngineTakeNativeValues) {
    script(*app, "pick(string s, int i, dec d) dec", "", "PUSH_LOCAL_VAR_DEC d; STORE_RETURN_VAL 1");
    start();
    const uint16_t types[] = {OB_STRING, OB_INT, OB_DOUBLE};
    const int16_t small = -2;
    const double real = 1.25;
    const void* addresses[] = {u"text", &small, &real};
    // The values are passed by address with their types beside them. The third is a double where
    // pick declares a dec, so 1.25 has to be converted on the way in.
    const OT_FUNC_DESCRIPTOR function = {group->id, app->handle, symbols["pick.slot"][0], 3, types};
    OB_VALUE_SLOT* result = ot_func_call(ctx, &function, addresses);
    ASSERT_TRUE(result);
    EXPECT_EQ(shr_dec_to_double(*result->node.decimal), 1.25);
    // The decimal is taken out of the return slot before it is freed, so that the slot doesn't
    // keep a pointer to freed memory.
    ob_free_memory(ctx, std::exchange(result->node.data, nullptr));
}

TEST_F(Calls, ExpressionsHandTheirValueOver) {
    const Routine expression = define("", "PUSH_CONST_DEC 2.50");
    ctx->curr_routine = expression.entry;
    ctx->stop = 1;
    OBDATA value;
    ASSERT_TRUE(ot_eval_expr(ctx, group, expression.owner->type, expression.entry->pcode, &value));
    EXPECT_EQ(ctx->stop.exchange(0), 1u);
    EXPECT_EQ(shr_dec_to_text(*value.decimal), u"2.50");
    ob_free_memory(ctx, value.data);

    // The same entry now divides by zero. The evaluation must report that, and clear its operands
    // off the stack.
    assemble(expression, "PUSH_CONST_DEC 1; PUSH_CONST_DEC 0; DIV_DEC");
    EXPECT_FALSE(ot_eval_expr(ctx, group, expression.owner->type, expression.entry->pcode, &value));
    EXPECT_EQ(rt_take_error(ctx), 20501u);
    EXPECT_EQ(ctx->stack_top, ctx->stack_base);
    ctx->curr_routine = nullptr;
}

TEST_F(Calls, HaltLetsTheCloseEventRun) {
    share("long closed");
    // close counts twice, so 2 shows that it ran to its end although the script was halted. main's
    // own increment after the call would make it 3.
    script(*app, "event close()", "",
           "PUSH_SHARED_VAR_LV closed; INCR_LONG 0 0; PUSH_SHARED_VAR_LV closed; INCR_LONG 0 0");
    script(*app, "inner()", "", "HALT 0");
    script(*app, "main() long", "",
           "PUSH_THIS; DOTFUNCCALL inner 0 0; POP; PUSH_SHARED_VAR_LV closed; INCR_LONG 0 0");
    start();
    EXPECT_EQ(call(u"main"), "failed 2 0");
    EXPECT_EQ(shared(u"closed"), "2");
    EXPECT_TRUE(ctx->stop);
}

TEST_F(Calls, MachineCodeJoinsIntoTheReturnSlot) {
    // The reference stays on the return slot's node, so what each join leaves there can be read
    // directly. Unsetting the instance and freeing the value at the end undo this step.
    OBDATA& result = ob_set_curr_rtinst_and_return(ctx, nullptr)->node;
    EXPECT_EQ(otcg_string_cat(ctx, nullptr, 1, u"b", 0), 1u);
    EXPECT_EQ(result.flags, 0x0C01);
    EXPECT_EQ(otcg_string_cat(ctx, u"a", 0, u"b", 0), 1u);
    EXPECT_EQ(std::u16string(result.text), u"ab");
    ob_unset_curr_rtinst_and_return(ctx);
    rtReturnValFree(ctx);
}

} // namespace
