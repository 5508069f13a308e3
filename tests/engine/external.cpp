/*
 * Calls native functions from script code and checks what comes back: numbers, texts, arrays,
 * variables by reference and structures. A test writes the script declaration of a function;
 * caller() turns it into a class with a run() routine in pcode, and call() runs that routine twice
 * and checks the second run for leftover blocks. Which module is asked comes from the member
 * library at the moment of declaration, so a test changes it before calling. The structure tests
 * go round the pcode and hand one argument straight to the engine's call routine, then look at the
 * fields of a variable that the fixture owns.
 */
#include "engine/external/rtexternal.h"

#include "classes/types/obfield.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "numbers/classes.h"
#include "support/pcode.h"

namespace {

// The fixture adds a new class for each declared function. They sit in a deque because it leaves
// its elements in place when it grows, and a Routine keeps pointing to its owner.
class External : public testing::Test {
protected:
    PcodeSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.group;
    // Read by caller() when it declares the function. Assigning it later has no effect on routines
    // that already exist.
    const char16_t* library = u"engine_module.dll";
    std::deque<ScriptClass> classes;

    // The expected bytes and texts below depend on this code page: in 932, あ is the two bytes 82
    // a0, and é has no code at all.
    External() { EXPECT_TRUE(shr_set_code_page(932)); }
    // Runs before the members are destroyed, so the session's context still exists while the
    // modules are unloaded.
    ~External() override { rt_free_dll_modules(ctx); }

    // A script that declares "name(types) type", calls it with what `pushes` leaves and returns the result.
    PcodeSession::Routine caller(const std::string& head, const char16_t* alias, const std::string& locals,
                                 const std::string& pushes, uint32_t more = 0) {
        // The name comes from the count before the new class is added: c0, then c1 and so on.
        ScriptClass& owner = classes.emplace_back(
            session, group, shr_format(u"c%u", uint32_t(classes.size())).c_str(), classes::korvobject);
        const DeclaredRoutine declared(ctx, group, head);
        const std::vector<OB_ARGUMENT> types = parameters(ctx, group, declared);
        OB_ROUTINE_ENTRY* entry;
        const uint32_t id = owner.declare({.name = declared.name.c_str(),
                                           .return_type = declared.return_type,
                                           .arguments = types.data(),
                                           .argument_count = uint32_t(types.size()),
                                           .kind = OB_ROUTINE_DLL,
                                           .library = library,
                                           .alias = alias},
                                          &entry);
        // A body that only holds the place. The real code needs the slot of the declared function,
        // which is asked for after complete(), so it is assembled over this one below.
        const PcodeSession::Routine routine = session.define(owner, "run() any", locals, "RETURN");
        owner.complete();

        // The stack must hold exactly this many arguments when the call is made; more stands for
        // those of a variable list that the declaration doesn't name.
        const size_t count = types.size() + more;
        std::string code = pushes + "; PUSH_FUNC_CLASS " + std::to_string(id) + " 0; CLASS_CALL_ANY " +
                           std::to_string(session.slot(owner, id)) + " " + std::to_string(count) + " 0;";
        // Packets of reference arguments are freed while the arguments are still on the stack. The
        // operand counts from the top: with three arguments the first is 3 and the last is 1.
        for (size_t i = 0; i < types.size(); ++i) {
            if (types[i].passing() == OB_BY_REFERENCE)
                code += "FREE_REF_PAK_N " + std::to_string(count - i) + ";";
        }
        // Either way the result must end up on top, for STORE_RETURN_VAL comes next. Without
        // arguments there is nothing to pop, hence the other instruction.
        code += count ? "POP_N_TIMES " + std::to_string(count) : "PUSH_RESULT";
        session.assemble(routine, code + "; STORE_RETURN_VAL 1; RETURN");
        return routine;
    }

    // The first run loads the module, which then stays loaded, so the blocks are checked on the
    // second. A native function that keeps state therefore sees two calls, and the outcome is that
    // of the later one.
    Outcome call(const std::string& head, const char16_t* alias, const std::string& pushes,
                 const std::string& locals = "", uint32_t more = 0) {
        const PcodeSession::Routine routine = caller(head, alias, locals, pushes, more);
        session.run(routine);
        const Outcome outcome = session.run(routine);
        EXPECT_EQ(outcome.blocks, 0) << head;
        return outcome;
    }

    static std::string text(const std::string& literal) { return "PUSH_CONST_STRING \"" + literal + "\";"; }
    // Needs "string s" among the locals. The literal is assigned first, so that the function finds
    // a text in s and, if it writes, room of that length.
    static std::string text_variable(const std::string& literal) {
        return "PUSH_LOCAL_VAR_LV s;" + text(literal) + "ASSIGN_STRING 0; PUSH_LOCAL_VAR_RP s;";
    }
};

// Nine whole numbers and ten floating ones, mixed. The usual 64-bit calling conventions on Linux
// pass at most eight of a kind in registers, so both kinds spill onto the stack and have to keep
// their order there. The last argument, 0x3042, is あ; as an ANSI char it is cut to its first byte,
// 0x82, which is -126 when signed.
TEST_F(External, NumbersOfBothKindsBeyondTheRegisters) {
    const Outcome outcome = call("mixed(int, double, uint, double, long, dec, ulong, real, byte, double, "
                                 "longlong, double, double, double, "
                                 "boolean, double, longptr, real, char) string",
                                 u"mixed;ansi", R"(
        PUSH_CONST_INT -1; PUSH_CONST_DOUBLE 1.5; PUSH_CONST_UINT 65535; PUSH_CONST_DOUBLE 2.5
        PUSH_CONST_LONG -70000; PUSH_CONST_DEC 3.25; PUSH_CONST_ULONG 4000000000; PUSH_CONST_FLOAT 4.5
        PUSH_CONST_INT 200; PUSH_CONST_DOUBLE 5.5; PUSH_CONST_LONGLONG -5000000000; PUSH_CONST_DOUBLE 6.5
        PUSH_CONST_DOUBLE 7.5; PUSH_CONST_DOUBLE 8.5; PUSH_CONST_BOOL 1; PUSH_CONST_DOUBLE 9.5
        PUSH_CONST_LONG -8; PUSH_CONST_FLOAT 10.5; PUSH_CONST_INT 0x3042)");
    EXPECT_EQ(outcome.result, "\"-1 65535 -70000 4000000000 200 -5000000000 1 -8 -126 | 1.5 2.5 3.25 4.5 5.5 "
                              "6.5 7.5 8.5 9.5 10.5\"");
}

TEST_F(External, ResultsAndErrors) {
    // This is 8589934590, whose upper half isn't zero. The return type decides how many low bits
    // count: FFFE as a 16-bit int is -2, FE as a byte is 254, FFFFFFFE as a ulong is 4294967294,
    // and the 64-bit types keep everything.
    const std::string word = "PUSH_CONST_LONGLONG 0x1FFFFFFFE";
    // A null alias means that the function is looked up by its declared name. Rows with "freed"
    // push a copied string that must be released even though the call fails; the block check in
    // call() notices if it isn't.
    const struct {
        std::string head;
        const char16_t* alias;
        std::string pushes;
        std::string result;
        // Zero for the rows that succeed. Types that can't be passed or returned give 20510, while
        // a missing function, a fault, a breakpoint or a thrown C++ error gives 20515. A returned
        // address of 0 is an empty string, but 16 isn't mapped, so reading a text or date from
        // there faults.
        uint32_t error = 0;
    } cases[] = {
        {"same(longlong) int", nullptr, word, "-2"},
        {"same(longlong) byte", nullptr, word, "254"},
        {"same(longlong) ulong", nullptr, word, "4294967294"},
        {"same(longlong) longlong", nullptr, word, "8589934590"},
        {"same(longlong) longptr", nullptr, word, "8589934590"},
        {"half(real) real", nullptr, "PUSH_CONST_FLOAT 3", "1.5"},
        {"f(dec) dec", u"twice", "PUSH_CONST_DEC 1.25", "2.5"},
        {"same(string) string", nullptr, text("é") + "COPY_CONST_STRING 1", "\"é\""},
        {"same(long) string", nullptr, "PUSH_CONST_LONG 0", "\"\""},
        {"f(string) string", u"to_hex;cdecl;ANSI", text("aあ"), "\"6182a0\""},
        {"SQLConfigDataSource(long, long, long, string) long", u"count_settings",
         "PUSH_CONST_LONG 0; PUSH_CONST_LONG 0; PUSH_CONST_LONG 0;" + text("a=1;b=2;"), "2"},

        {"same(long) blob", nullptr, "PUSH_CONST_LONG 0", "", 20510},
        {"same(long) any", nullptr, "PUSH_CONST_LONG 0", "", 20510},
        {"same(any, string) long", nullptr, "PUSH_CONST_LONG 0;" + text("freed") + "COPY_CONST_STRING 1", "",
         20510},
        {"missing(string)", nullptr, text("freed") + "COPY_CONST_STRING 1", "", 20515},
        {"same(long) string", nullptr, "PUSH_CONST_LONG 16", "", 20515},
        {"same(long) date", nullptr, "PUSH_CONST_LONG 16", "", 20515},
        {"write_to(long)", nullptr, "PUSH_CONST_LONG 16", "", 20515},
        {"trap()", nullptr, "", "", 20515},
        {"stop_at_breakpoint()", nullptr, "", "", 20515},
        {"throw_error()", nullptr, "", "", 20515},
    };
    for (const auto& one : cases) {
        const Outcome outcome = call(one.head, one.alias, one.pushes);
        EXPECT_EQ(outcome.result, one.result) << one.head;
        EXPECT_EQ(outcome.error, one.error) << one.head;
    }
    // Set after the loop, since the rows above need the real module. One that can't be loaded has
    // its own number, distinct from that of a missing function.
    library = u"no_such_module.dll";
    EXPECT_EQ(call("f()", nullptr, "").error, 20514u);
}

// The routine runs twice and the error looked at is the second, so the overflow must be survived
// once and then caught again.
TEST_F(External, AStackOverflowIsAnError) {
    EXPECT_EQ(call("recurse(long) long", nullptr, "PUSH_CONST_LONG 0").error, 20515u);
}

// The engine may turn faults into errors only while it is making a call. The same functions,
// called through a plain pointer, must still kill the process.
TEST_F(External, AFaultOutsideTheGuardStillEndsTheProcess) {
    uint32_t status = 1;
    // One guarded fault first, so that whatever the engine sets up for catching it is in place
    // when the unguarded calls follow.
    call("trap()", nullptr, "");
    ASSERT_TRUE(ot_get_dll_module(ctx, library, &status));
    // This style forks without starting the program anew, so the child has the module loaded and
    // the pointer remains valid there.
    GTEST_FLAG_SET(death_test_style, "fast");
    for (const char16_t* name : {u"trap", u"stop_at_breakpoint"})
        EXPECT_DEATH(reinterpret_cast<void (*)()>(ot_get_dll_funcptr_by_name(ctx, library, name))(), "");
}

// The function counts in the module's own memory, which makes reloading visible. The routines are
// run directly because call() would run them twice and upset the count. A name in other letter
// case must reach the same module, so the count goes on to 2; after unloading it begins at 1
// again.
TEST_F(External, ModulesAreLoadedOnceAndAnewAfterTheRun) {
    const auto first = caller("count_calls() long", nullptr, "", "");
    library = u"ENGINE_MODULE.DLL";
    const auto second = caller("count_calls() long", nullptr, "", "");
    EXPECT_EQ(session.run(first).result, "1");
    EXPECT_EQ(session.run(second).result, "2");
    rt_free_dll_modules(ctx);
    EXPECT_EQ(session.run(first).result, "1");
}

// The pushes leave six values: four for the declared parameters, with "..." as one of them, and
// two more. The sixteen dots give the function room to write, matching the size it is told. C
// passes a variable real as a double, which "%.1f" relies on.
TEST_F(External, VariableListsOfTheCLibrary) {
    library = u"libc.so.6";
    const Outcome outcome =
        call("snprintf(ref string, long, string, ...) long", u"snprintf;ansi",
             text_variable("................") + "PUSH_CONST_LONG 16;" + text("%d %.1f %s") +
                 "PUSH_CONST_INT -3; PUSH_CONST_FLOAT 2.5;" + text("x"),
             "string s", 2);
    EXPECT_EQ(outcome["s"], "\"-3 2.5 x\"");
}

TEST_F(External, VariablesByReference) {
    const Outcome numbers =
        call("set_numbers(ref int, ref long, ref double)", nullptr,
             "PUSH_LOCAL_VAR_RP i; PUSH_LOCAL_VAR_RP n; PUSH_LOCAL_VAR_RP d", "int i, long n, double d");
    EXPECT_EQ(numbers["i"] + " " + numbers["n"] + " " + numbers["d"], "-1 1 0.5");
    EXPECT_EQ(call("capitalise(ref string)", nullptr, text_variable("word"), "string s")["s"], "\"Word\"");

    // The length of the text beforehand is the room, counted in characters: three dots take the
    // six bytes of あいう, while two dots keep only "ab" of "abcd".
    const auto filled = [&](const std::string& before, const std::string& hex) {
        return call("f(ref string, string)", u"fill_bytes;ansi", text_variable(before) + text(hex),
                    "string s")["s"];
    };
    EXPECT_EQ(filled("...", "82a082a282a4"), "\"あいう\"");
    EXPECT_EQ(filled("..", "61626364"), "\"ab\"");
    // The byte ff is no character in this code page, so the text ends before it unless the setting
    // below asks for a question mark.
    EXPECT_EQ(filled("....", "61ff62"), "\"a\"");
    setenv("KX_REPLACE_ERRCHAR", "True", 1);
    EXPECT_EQ(filled("....", "61ff62"), "\"a?b\"");
    // The environment belongs to the whole process, so the setting would otherwise reach the calls
    // that follow.
    unsetenv("KX_REPLACE_ERRCHAR");
    // Neither character exists in code page 932. Reading back the converted bytes would lose them,
    // so a text that the function left alone must keep its old value.
    EXPECT_EQ(call("f(ref string) string", u"to_hex;ansi", text_variable("é한"), "string s")["s"], "\"é한\"");
    // A single char needs room for two bytes here, as あ has.
    EXPECT_EQ(
        call("f(ref char, string)", u"fill_bytes;ansi", "PUSH_LOCAL_VAR_RP c;" + text("82a0"), "char c")["c"],
        "'あ'");
}

// The function changes the text it gets, yet s, assigned from an equal constant, must still read
// "word" after both runs. If the constant itself were changed, the second run could pick up
// "Word".
TEST_F(External, ConstantsAreNeverWrittenTo) {
    for (const char16_t* alias : {u"capitalise", u"capitalise;ansi"}) {
        const std::string word = text("word");
        const Outcome outcome = call("f(readonly string)", alias,
                                     "PUSH_LOCAL_VAR_LV s;" + word + "ASSIGN_STRING 0;" + word, "string s");
        EXPECT_EQ(outcome["s"], "\"word\"");
    }
}

// An entry may come back holding the text that another one had. Both come back exchanged, and the
// block check in call() would show a text that was lost on the way.
TEST_F(External, TextsMayChangePlacesInAnArray) {
    for (const char16_t* alias : {u"swap_texts", u"swap_texts;ansi"}) {
        const Outcome outcome = call("f(ref string[])", alias, R"(
            PUSH_LOCAL_VAR a; PUSH_CONST_LONG 0; INDEX_LV; PUSH_CONST_STRING "one"; ASSIGN_STRING 0
            PUSH_LOCAL_VAR a; PUSH_CONST_LONG 1; INDEX_LV; PUSH_CONST_STRING "two"; ASSIGN_STRING 0
            PUSH_LOCAL_VAR_RP a)",
                                     "string a[]");
        EXPECT_EQ(outcome["a"], R"({"two" "one"})");
    }
}

// --- Structures --------------------------------------------------------------------------------------------

class Structures : public External {
protected:
    // Positions in the order in which the constructor declares the fields; the two must change
    // together.
    enum { KIND, ORIGIN, AREA, CORNERS, NAME, CODE, SERIAL };
    ScriptClass point{session, group, u"point", classes::structure};
    ScriptClass shape{session, group, u"shape", classes::structure};
    // The structure variable that is passed by reference. Its fields live in the instance it
    // points to.
    OBDATA variable = {};
    // Static because the callback that fills it is a plain function pointer and can't capture the
    // fixture.
    static inline std::vector<uint32_t> updated;

    // The image of point is built before shape, which embeds it once as a field and twice in an
    // array.
    Structures() {
        point.complete();
        declare_field(ctx, point, u"x", OB_INT);
        declare_field(ctx, point, u"y", OB_LONG);
        EXPECT_EQ(ob_build_instance_image(ctx, group, point.handle), 0u);
        shape.complete();
        declare_field(ctx, shape, u"kind", OB_BYTE);
        declare_field(ctx, shape, u"origin", point.handle);
        declare_field(ctx, shape, u"area", OB_DEC);
        declare_array(u"corners", point.handle, 2);
        declare_field(ctx, shape, u"name", OB_STRING);
        declare_array(u"code", OB_CHAR, 3);
        declare_field(ctx, shape, u"serial", OB_LONGLONG);
        EXPECT_EQ(ob_build_instance_image(ctx, group, shape.handle), 0u);
        ot_init_data_node(ctx, &variable, shape.handle,
                          ot_type_node_flags(ctx, ob_class_key(group->id, shape.handle)));
        ot_init_var_node(ctx, group, &variable);
        // A second holder, registered by its own address, so it is released separately in the
        // destructor.
        held_ = variable.instance;
        ob_insert_instance_ref(ctx, held_, &held_);
    }
    ~Structures() override {
        ot_free_out_node(ctx, &variable);
        ob_clear_instance_ref(ctx, &held_);
    }

    void declare_array(const char16_t* name, uint16_t type, int32_t count) {
        uint32_t record[3];
        auto* definition = reinterpret_cast<OB_ARRAYDEF*>(record);
        // Script indexes run from 1 to count, whereas ot_array_index in the tests counts from 0:
        // index 1 there is the second corner.
        const OB_BOUNDS bounds = {1, count};
        ob_set_arraydef(ctx, definition, 1, 1, &bounds);
        definition->flags = ot_type_node_flags(ctx, ob_class_key(group->id, type));
        declare_field(ctx, shape, name, type, definition);
    }

    // Fields that don't come from the declaration precede the user's, so the index is added to the
    // number of the first user field.
    static OBDATA* field(COB_THIS* ctx, const OBDATA* structure, uint32_t index) {
        return ob_get_field_data(ctx, structure->instance,
                                 ob_get_first_user_field(ctx, structure->instance) + index);
    }
    OBDATA* field(uint32_t index) { return field(ctx, &variable, index); }
    std::string shown(const OBDATA* structure) {
        return show(ctx, *field(ctx, structure, 0)) + "/" + show(ctx, *field(ctx, structure, 1));
    }

    // The error, or 0.
    uint32_t call_with(const std::string& head, const char16_t* alias, OBDATA argument) {
        // Only the declaration is used, so nothing is pushed and run() isn't executed. The head
        // must name the function f, as that name is passed below.
        const PcodeSession::Routine routine = caller(head, alias, "", "");
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        ot_run_dllfunccall(ctx, group, routine.owner->handle, u"f", &argument, 1,
                           routine.owner->type->proto_entries);
        ob_unset_curr_rtinst_and_return(ctx);
        // A reference packet is used up by this call, so each one must be built anew. Other
        // arguments remain the caller's.
        if (argument.is_packet())
            ot_free_refpak(ctx, argument.packet);
        return rt_take_error(ctx);
    }
    static OBDATA by_reference(OB_REFPAK* packet) {
        return ob_node(packet, OB_NEW_POINTER | OB_REF_PACKET, packet->type);
    }
    uint32_t grow() {
        return call_with("f(ref shape)", u"grow;ansi",
                         by_reference(ot_build_simple_refpak(ctx, &variable, group->id)));
    }

private:
    OB_OBJECT* held_ = nullptr;
};

// The second call starts from what the first one left: the corner's y goes from 4 to 8 and the
// serial from 2^40 to 2^41. That shows values travelling in both directions.
TEST_F(Structures, NestedOnesGoThereAndBack) {
    ASSERT_EQ(grow(), 0u);
    ASSERT_EQ(grow(), 0u);
    EXPECT_EQ(show(ctx, *field(KIND)), "2");
    EXPECT_EQ(shown(field(ORIGIN)), "-4/6");
    EXPECT_EQ(ot_get_double_value(ctx, field(AREA)), 1.0);
    EXPECT_EQ(shown(ot_array_index(ctx, field(CORNERS)->array, 1)), "0/8");
    EXPECT_EQ(show(ctx, *field(NAME)), "\"quare\"");
    const auto code = [&](uint32_t index) {
        return ot_array_index(ctx, field(CODE)->array, index)->value;
    };
    // あ takes two bytes and z one, so three bytes yield two characters and the last element is 0.
    EXPECT_EQ((std::array{code(0), code(1), code(2)}), (std::array<uint64_t, 3>{u'あ', u'z', 0}));
    EXPECT_EQ(*field(SERIAL)->longlong, int64_t{1} << 41);
}

// A null structure inside another must still take up its space, or the members after it would
// shift. The second corner and the serial, both behind a null one, show that they didn't. A null
// structure passed on its own is refused with 20568.
TEST_F(Structures, ANullOneKeepsItsRoomOrIsRefused) {
    ot_free_out_node(ctx, field(ORIGIN));
    ot_free_out_node(ctx, ot_array_index(ctx, field(CORNERS)->array, 0));
    ASSERT_EQ(grow(), 0u);
    EXPECT_EQ(field(ORIGIN)->instance, nullptr);
    EXPECT_EQ(shown(ot_array_index(ctx, field(CORNERS)->array, 1)), "0/4");
    EXPECT_EQ(*field(SERIAL)->longlong, int64_t{1} << 40);
    EXPECT_EQ(call_with("f(point)", u"same", *field(ORIGIN)), 20568u);
}

TEST_F(Structures, TheOwnerOfAFieldIsTold) {
    // The number within the whole instance, including fields before the user's. The callback is
    // given the same one.
    const uint32_t number = ob_get_first_user_field(ctx, variable.instance) + KIND;
    auto* packet = static_cast<OB_MEMBER_REFPAK*>(
        ot_build_field_refpak(ctx, group->id, variable.instance, number, true));
    // Replaces the packet's own callback after it has been built. Writing through the reference
    // must both change the field and report it exactly once.
    packet->update = [](COB_THIS*, OB_OBJECT*, uint32_t field, uint32_t) {
        return updated.push_back(field), 1;
    };
    EXPECT_EQ(call_with("f(ref byte)", u"write_to", by_reference(packet)), 0u);
    EXPECT_EQ(show(ctx, *field(KIND)), "1");
    EXPECT_EQ(updated, std::vector{number});
}

} // namespace
