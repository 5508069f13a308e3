// The opcodes on arrays, instances and their fields.
#include "api/kxmodules.h"
#include "classes/instances/obobjloc.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "engine/loop/rtsites.h"
#include "engine/operators/otany.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "support/pcode.h"

namespace {

// The result is compared as text, such as "null" or {"a" "b"}, and stays empty where an error is
// expected.
struct Case {
    std::string code; // leaves one value
    const char* result;
    uint32_t error = 0;
};

// Every case is a run of its own with new locals, so `before` is repeated each time and no case
// sees what another stored. It must end with no blocks left over, even after an error.
void check(PcodeSession& session, const std::string& locals, const std::string& before,
           std::initializer_list<Case> cases, OB_OBJECT* self = nullptr) {
    for (const Case& c : cases) {
        const Outcome outcome =
            session.run(locals, before + ";" + c.code + "; STORE_RETURN_VAL 1; RETURN", self);
        EXPECT_EQ(outcome.result, c.result) << c.code;
        EXPECT_EQ(outcome.error, c.error) << c.code;
        EXPECT_EQ(outcome.blocks, 0) << c.code;
    }
}

// --- Arrays ------------------------------------------------------------------------------------------------

TEST(Arrays, SubscriptsBecomePositions) {
    PcodeSession session;
    // The first subscript varies fastest, so the factors are 1, 2 and 2 * 3 = 6, and each
    // subscript counts from its lower bound. For [1, 0, 7] that is 1 * 1 + 1 * 2 + 2 * 6 = 15.
    const auto in_cube = [](int x, int y, int z) { // [0 to 1, -1 to 1, 5 to 8]
        return "PUSH_CONST_LONG " + std::to_string(x) +
               "; ARRAY_BOUND_INFO 1L 0L; CALC_COMPLEX_ARRAY_BOUND 1L 0;" + "PUSH_CONST_LONG " +
               std::to_string(y) + "; ARRAY_BOUND_INFO 1L -1L; CALC_COMPLEX_ARRAY_BOUND 2L 1;" +
               "PUSH_CONST_LONG " + std::to_string(z) +
               "; ARRAY_BOUND_INFO 8L 5L; CALC_COMPLEX_ARRAY_BOUND 6L 1";
    };
    // Positions count from 0, so subscript 10 of 10 gives 9. Subscripts 11 and 0 lie outside, a
    // null one has an error of its own, and in the cube a y of 2 exceeds the bound 1 even though
    // the sum might still fall inside the array.
    check(session, "", "",
          {
              {"PUSH_CONST_LONG 10; CALC_SIMPLE_ARRAY_BOUND 10L", "9"},
              {"PUSH_CONST_LONG 11; CALC_SIMPLE_ARRAY_BOUND 10L", "", 20503},
              {"PUSH_CONST_LONG 0; CALC_UNBOUNDED_ARRAY_BOUND", "", 20503},
              {"PUSH_NULL long; CALC_SIMPLE_ARRAY_BOUND 10L", "", 20508},
              {in_cube(1, 0, 7), "15"},
              {in_cube(1, 2, 7), "", 20503},
          });
    // If nobody is told of errors, the code runs on with the highest unsigned number, which is no
    // valid position.
    session.ctx->error_policy = RT_ERRORS_TO_NOBODY;
    check(session, "", "", {{in_cube(1, 2, 7), "4294967295"}});
}

TEST(Arrays, ElementsAndBounds) {
    PcodeSession session;
    // Gives list the values 1, 2.5 and 3; the int and the long become doubles as the list is
    // built.
    const std::string fill = R"(PUSH_LOCAL_VAR_LV list
        PUSH_CONST_INT 1; PUSH_CONST_DOUBLE 2.5; PUSH_CONST_LONG 3; BUILD_UNBOUNDED_ARRAYLIST double 0x0C00 3
        ASSIGN_ARRAY 0)";
    // Here the array as a whole is null, which is different from an empty one.
    const std::string null_list =
        "PUSH_LOCAL_VAR_LV list; PUSH_NULL double; ASSIGN_ARRAY 0; PUSH_LOCAL_VAR list;";
    // The subscripts here are positions already, so 1 is the second element. Position 3 of the
    // list is an error for the checking opcodes, while INDEX_DOUBLE extends the list, whose upper
    // bound becomes 4. The grid has 2 * 3 = 6 elements and can't grow, so 6 fails. A null position
    // reads as null but can't be stored to. Asking for a dimension the array lacks gives -1.
    check(session, "double list[], long grid[0 to 1, 3 to 5], string names[1 to 2]", fill,
          {
              {"PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 1; INDEX_ERR_CHK_DBL", "2.5"},
              {"PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 2; INDEX_ANY", "3"},
              {"PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 3; INDEX_ERR_CHK_DBL", "", 20503},
              {"PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 3; INDEX_DOUBLE; POP; PUSH_LOCAL_VAR list; UPPERBOUND "
               "1 0",
               "4"},
              {"PUSH_LOCAL_VAR list; PUSH_CONST_ULONG 0xFFFFFFF0; INDEX_DOUBLE", "", 20608},
              {"PUSH_LOCAL_VAR list; PUSH_NULL ulong; INDEX_DOUBLE", "null"},
              {"PUSH_LOCAL_VAR grid; PUSH_CONST_ULONG 6; INDEX", "", 20503},
              {"PUSH_LOCAL_VAR grid; PUSH_CONST_ULONG 6; INDEX_LV; POP; PUSH_NULL any", "", 20503},
              {"PUSH_LOCAL_VAR grid; PUSH_CONST_ULONG 6; INDEX_RP; POP; PUSH_NULL any", "", 20503},
              {"PUSH_LOCAL_VAR grid; PUSH_NULL ulong; INDEX_RP; POP; PUSH_NULL any", "", 20566},
              {R"(PUSH_LOCAL_VAR names; PUSH_CONST_ULONG 1; INDEX_RP; PUSH_CONST_STRING "b"; ASSIGN_STRING 2
                  PUSH_LOCAL_VAR names; COPY_ARRAY_INSTANCE 1)",
               R"({"" "b"})"},
              {null_list + "PUSH_CONST_ULONG 0; INDEX; CONV_DBL_RVALUE_TO_PTR 1", "null"},
              {null_list + "PUSH_CONST_ULONG 0; INDEX_ERR_CHK; CONV_DBL_RVALUE_TO_PTR 1", "", 20502},
              {null_list + "PUSH_CONST_ULONG 0; INDEX_LV; POP; PUSH_NULL any", "", 20546},
              {null_list + "UPPERBOUND 1 0", "null"},
              {"PUSH_LOCAL_VAR grid; PUSH_CONST_INT 2; LOWERBOUND 2 0", "3"},
              {"PUSH_LOCAL_VAR grid; PUSH_CONST_INT 2; UPPERBOUND 2 0", "5"},
              {"PUSH_LOCAL_VAR list; PUSH_CONST_INT 2; UPPERBOUND 2 0", "-1"},
              {"PUSH_LOCAL_VAR list; PUSH_NULL int; LOWERBOUND 2 0", "null"},
              {"PUSH_LOCAL_VAR names; COPY_ARRAY_INSTANCE 1; UPPERBOUND 1 1", "2"},
              {"PUSH_CONST_LONG 5; UPPERBOUND 1 0", "-1"},
          });
}

TEST(Arrays, AreBuiltAndConverted) {
    PcodeSession session;
    // The first and last texts are copies that the stack owns, the middle one is still the
    // constant, so building the array has to deal with both kinds.
    const std::string texts = R"(PUSH_CONST_STRING "a"; COPY_CONST_STRING 1; PUSH_CONST_STRING "b"
        PUSH_CONST_STRING "c"; COPY_CONST_STRING 1;)";
    const std::string pair = "PUSH_CONST_INT 1; PUSH_CONST_INT 2; BUILD_BOUNDED_ARRAYLIST long 0x1C00 2 2L;";
    // The bounds go on the stack from the last dimension to the first, the upper one before the
    // lower: [0 to 1, 3 to 4].
    const std::string grid = "PUSH_CONST_LONG 4; PUSH_CONST_LONG 3; PUSH_CONST_LONG 1; PUSH_CONST_LONG 0;";
    // A fixed size wins over the number of values: 2 drops "c", and 4 fills up with an empty text.
    // Converting the pair to three decimals adds 0.00 in the same way. Decimals are rounded to the
    // digits declared, so 1.255 becomes 1.26 while null stays null. A single text can't become an
    // array of longs.
    check(
        session, "long three[1 to 3]", "",
        {
            {texts + "BUILD_BOUNDED_ARRAYLIST string 0x0C00 3 2L", R"({"a" "b"})"},
            {texts + "BUILD_BOUNDED_ARRAYLIST string 0x0C00 3 4L", R"({"a" "b" "c" ""})"},
            {"BUILD_UNBOUNDED_ARRAYLIST long 0x1C00 0", "{}"},
            {R"(PUSH_CONST_DEC 1.255; PUSH_NULL dec; BUILD_UNBOUNDED_ARRAYLIST dec 0x0C04 2)", "{1.26 null}"},
            {pair + "TRANSFORM_BOUNDED_TO_BOUNDED dec 0 3L 1", "{1 2 0.00}"},
            {pair + grid + "TRANSFORM_BOUNDED_TO_BOUNDED int 2 4L 1; PUSH_CONST_INT 2; LOWERBOUND 2 1", "3"},
            {pair + "TRANSFORM_ANY_TO_UNBOUNDED double; PUSH_CONST_INT 1; UPPERBOUND 2 1", "2"},
            {"PUSH_LOCAL_VAR three; TRANSFORM_BOUNDED_TO_UNBOUNDED int", "{0 0 0}"},
            {R"(PUSH_CONST_STRING "x"; COPY_CONST_STRING 1; TRANSFORM_ANY_TO_UNBOUNDED long)", "", 20547},
        });
}

// --- Instances ---------------------------------------------------------------------------------------------

class Objects : public testing::Test {
protected:
    // Must stay the first member, since those after it are initialised from it.
    PcodeSession session;
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.group;
    ScriptClass point{session, group, u"point", classes::structure};
    // The class most tests use. It holds a plain value, a text, a decimal, a reference to its own
    // class and an unbounded array, so releasing an instance covers each kind.
    ScriptClass type{session, group, u"code", classes::korvobject};
    uint32_t number = 0, names = 0, stale = 0; // references of field records

    // Sets up both classes and the records that the code refers to by symbol. A class needs its
    // fields declared before its image is built, and the run at the end needs the symbols.
    Objects() {
        point.complete();
        declare_field(ctx, point, u"x", OB_LONG);
        declare_field(ctx, point, u"y", OB_LONG);
        EXPECT_EQ(ob_build_instance_image(ctx, group, point.handle), 0u);

        type.complete();
        const OB_ARRAYDEF unbounded = {0, 0};
        number = field("number", OB_LONG);
        field("text", OB_STRING);
        field("price", OB_DEC);
        field("other", type.handle);
        names = field("names", OB_STRING, &unbounded);
        EXPECT_EQ(ob_build_instance_image(ctx, group, type.handle), 0u);

        // Names text but gives position 0, which belongs to number. Which of the two is read tells
        // whether the field was found by name or by position.
        stale = record("stale", RT_FIELD_RECORD{name(u"text"), 0, 0});
        // There is no such field in the class, so a search by name has to fail.
        record("gone", RT_FIELD_RECORD{name(u"gone"), 0, 0});
        record("code", RT_CLASS_RECORD{name(u"code"), type.handle, 0});
        record("point", RT_CLASS_RECORD{name(u"point"), point.handle, 0});
        // Conversions take the bare handle in one word, unlike creation, which takes a reference
        // to a class record in two.
        session.symbols["code_class"] = {type.handle};
        session.symbols["point_class"] = {point.handle};
        ctx->clear_new_data = 0;
        session.run("code o, point p", make_o + "; RETURN"); // what the first instances make stays
    }

    uint32_t name(const char16_t* text) { return ob_add_const_text(ctx, group->pool, text) | OB_GROUP_CONST; }
    // The reference goes two ways: to the caller for tests that call handlers themselves, and as
    // two words into the symbols for assembled code.
    template <class Record>
    uint32_t record(const std::string& symbol, const Record& record) {
        const uint32_t reference = ob_set_const(ctx, group, &record, Record::KIND, 1, sizeof record);
        session.symbols[symbol] = two_words(reference);
        return reference;
    }
    // fields_ must count in step with the declarations, because the record finds its field by that
    // position: number is 0, text 1, and so on to names at 4.
    uint32_t field(const std::string& symbol, uint16_t field_type, const OB_ARRAYDEF* array = nullptr) {
        const std::u16string wide = shr_from_utf8(symbol);
        declare_field(ctx, type, wide.c_str(), field_type, array);
        return record(symbol, RT_FIELD_RECORD{name(wide.c_str()), fields_++, 0});
    }
    // Counts the instances of this group still alive, which is how the tests see whether one was
    // released.
    uint32_t living() { return ob_group_slot(ctx, group->id)->instances.live; }

    const std::string make_o = "PUSH_LOCAL_VAR_LV o; CREATE_EXT_OBJ code; ASSIGN_OBINST 0";
    static std::string of_o(const std::string& field) {
        return "PUSH_LOCAL_VAR o; PUSH_CONST_REF " + field + ";";
    }

private:
    uint16_t fields_ = 0;
};

TEST_F(Objects, FieldsAreReadAndAssigned) {
    // This variable is never assigned, so each access goes through a null reference.
    const std::string of_none = "PUSH_LOCAL_VAR none; PUSH_CONST_REF number;";
    // Storing at position 1 of the empty names makes it two long, {"" "b"}. A field can't be read
    // or assigned through null, and destroying an instance twice is no error, while reading it
    // afterwards is.
    check(
        session, "code o, code none", make_o,
        {
            {of_o("number") + "DOT_LV 2; PUSH_CONST_LONG 7; ASSIGN_LONG 2;" + of_o("number") + "DOT 0", "7"},
            {of_o("price") + "DOT_LV 1; PUSH_CONST_DEC 1.5; ASSIGN_DEC 2;" + of_o("price") + "DOT_DEC 0",
             "1.5"},
            {of_o("text") + R"(DOT_LV 2; PUSH_CONST_STRING "t"; ASSIGN_STRING 2;)" + of_o("text") +
                 "DOT_ANY 0",
             "\"t\""},
            {of_o("names") + R"(PUSH_CONST_ULONG 1; DOT_FLD_UPDATE_INDEX_RP; PUSH_CONST_STRING "b"
                   ASSIGN_STRING 2;)" +
                 of_o("names") + "DOT_ANY 0",
             R"({"" "b"})"},
            {of_o("names") + "PUSH_NULL ulong; DOT_FLD_UPDATE_INDEX_RP; POP; PUSH_NULL any", "", 20503},
            {of_o("number") + "DOT_LV 0; PUSH_CONST_INT 1", "1"},
            {of_none + "DOT 0", "", 20502},
            {of_none + "DOT_LV 2; POP; PUSH_NULL any", "", 20502},
            {of_o("0x80FFFFF0L") + "DOT 0", "", 25010},
            {"PUSH_LOCAL_VAR o; DESTROY; PUSH_LOCAL_VAR o; DESTROY;" + of_o("number") + "DOT 0", "", 20502},
        });
    EXPECT_EQ(living(), 0u);

    // With errors going to nobody, reading through null gives null and a store is dropped, and the
    // code goes on.
    ctx->error_policy = RT_ERRORS_TO_NOBODY;
    check(session, "code none", "",
          {
              {of_none + "DOT_DOUBLE 0", "null"},
              {of_none + "DOT_LV 2; PUSH_CONST_LONG 7; ASSIGN_LONG 2; PUSH_CONST_INT 1", "1"},
          });
}

TEST_F(Objects, AreCreatedByName) {
    // The variable to assign to is already on the stack, so the two failing cases pop it first.
    // The name in capitals still finds the class, and a null name is a different error from an
    // unknown one. The last argument gives the code an instance to run in.
    check(session, "code o", "PUSH_LOCAL_VAR_LV o",
          {
              {"CREATE code; ASSIGN_OBINST 0; PUSH_LOCAL_VAR o; PUSH_CONST_REF number; DOT 0", "0"},
              {R"(PUSH_CONST_STRING "CODE"; COPY_CONST_STRING 1; CREATE_USING 1; ASSIGN_OBINST 0
                  PUSH_LOCAL_VAR o; PUSH_CONST_REF number; DOT 0)",
               "0"},
              {R"(POP; PUSH_CONST_STRING "nobody"; COPY_CONST_STRING 1; CREATE_USING 1)", "", 20530},
              {"POP; PUSH_NULL string; CREATE_USING 1", "", 20502},
          },
          session.create(type));
}

TEST_F(Objects, AnInstanceThatOnlyTheStackHadLivesAsLongAsItsDataIsRead) {
    // A number is copied out of the instance, which can go as soon as it has been read.
    session.run("", "CREATE_EXT_OBJ code; PUSH_CONST_REF number; DOT 0; POP; RETURN");
    EXPECT_EQ(living(), 0u);

    // A text stays inside the instance, so the instance must outlive the read. It is still alive
    // after this run, and the next run releases it.
    const std::string text_of_new = "CREATE_EXT_OBJ code; PUSH_CONST_REF text; DOT 0;";
    EXPECT_EQ(session.run("", text_of_new + "COPY_LVALUE_STRING 1; STORE_RETURN_VAL 1; RETURN").result,
              "\"\"");
    EXPECT_EQ(living(), 1u);
    session.run("code o", make_o + ";" + of_o("number") + "DOT 0; POP; RETURN");
    EXPECT_EQ(living(), 0u);
}

TEST_F(Objects, InDevelopmentTheFieldsOfANewerClassAreFoundByName) {
    const auto read = [&](const std::string& field) {
        return session.run("code o", make_o + ";" + of_o(field) + "DOT_ANY 0; STORE_RETURN_VAL 1; RETURN");
    };
    // The code is as new as the class, so the position counts: it is the 0 of number, not the
    // empty text.
    EXPECT_EQ(read("stale").result, "0");

    OB_GROUP* user = session.make_group(u"user");
    ScriptClass reader(session, user, u"user", classes::korvobject);
    reader.complete();
    // The class now looks newer than what the code in user was built against, so the positions in
    // that code's records are no longer relied on.
    group->modified_time = user->ancestor_time + 1;
    OB_OBJECT* instance = session.create(type);
    // This reference keeps the instance alive while the handlers are called on it; it is cleared
    // at the end.
    ob_insert_instance_ref(ctx, instance, &instance);
    ctx->clear_new_data = 1;

    // The handlers are called directly, outside the loop, so the test itself must make room on the
    // stack and push what they expect.
    RT_HANDLERS handlers{};
    sf_enter_object_handlers(handlers);
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 2));
    // Pushes the instance and the field reference; DOT puts one value in their place. Its type
    // tells the field: long for number, string for text.
    const auto type_read = [&](uint32_t reference) {
        sf_set(sf_push(ctx), instance, OB_NEW_POINTER, type.handle, group->id);
        sf_set(sf_push(ctx), reference, 0, OB_VOID);
        EXPECT_EQ(handlers[SM_DOT](ctx, nullptr, nullptr), 1u);
        return sf_pop(ctx)->node.type;
    };
    // Position 0 is deliberately wrong for text, so a right answer can only come from the name.
    const auto add = [&](const char16_t* text) {
        const RT_FIELD_RECORD record = {ob_add_const_text(ctx, user->pool, text) | OB_GROUP_CONST, 0, 0};
        return ob_set_const(ctx, user, &record, record.KIND, 1, sizeof record);
    };
    // Looks whether the position found was remembered for this record and this class.
    const auto is_known = [&](uint32_t reference) {
        const OB_RUNTIME_CLASS* receiver = ob_get_obinst_class_ref(ctx, instance);
        const auto* record = rt_find_record<RT_FIELD_RECORD>(ctx, reference);
        return rt_call_sites(ctx).fields.find(record, receiver) != OB_NO_ID;
    };
    // References are resolved in the current group, so it has to be the one that owns the records.
    ctx->curr_group = user;
    const uint32_t gone = add(u"gone"), moved = add(u"text");
    // The field is found by name both times, but remembered only while runtime_on is set.
    for (const uint32_t caching : {0, 1}) {
        ctx->runtime_on = caching;
        EXPECT_EQ(type_read(moved), OB_STRING);
        EXPECT_EQ(is_known(moved), caching);
    }
    // Now the answer can come from what was remembered, and must be the same.
    EXPECT_EQ(type_read(moved), OB_STRING);
    type_read(gone);
    EXPECT_EQ(rt_take_error(ctx), 20513u);

    ctx->curr_group = group; // whose own code is as new as the class
    // Position 0 is taken at its word again, though the name in the record says text.
    EXPECT_EQ(type_read(stale), OB_LONG);
    EXPECT_TRUE(is_known(stale));
    ob_clear_instance_ref(ctx, &instance);
}

TEST_F(Objects, StoresIntoAnInstanceMadeByNameTellItsCallback) {
    // Static because the recorder becomes a plain function pointer and can't capture anything.
    static std::string told;
    told.clear();
    RT_HANDLERS handlers{};
    sf_enter_object_handlers(handlers);
    sf_enter_assign_handlers(handlers);
    ASSERT_TRUE(rt_grow_eval_stack(ctx, 3));
    const auto run = [&](RT_OPCODE opcode, uint16_t operand) {
        const uint16_t operands[] = {operand, 0};
        ASSERT_EQ(handlers[opcode](ctx, operands, nullptr), 1u);
    };
    // First checks that the instruction chose the right callback, then puts the recorder in its
    // place. It must run between the instruction that makes the reference and the one that stores
    // through it. The recorder notes the field as it is when called, so the texts also show that
    // the store comes first.
    const auto record_instead_of = [&](OB_UPDATE_CALLBACK callback) {
        auto* packet = static_cast<OB_MEMBER_REFPAK*>(sf_slot(ctx)->node.packet);
        EXPECT_EQ(packet->update, callback);
        packet->update = [](COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item) {
            told += std::to_string(item) + " of " + show(ctx, *ob_instance_lv(ctx, instance, field)) + "; ";
            return 1;
        };
    };

    ctx->curr_instance = session.create(point); // names are looked up as its class sees them
    sf_set(sf_push(ctx), u"code", OB_NEW_POINTER | OB_BORROWED, OB_STRING);
    run(SM_CREATE_USING, 0);
    OB_OBJECT* instance = sf_pop(ctx)->node.instance;
    ctx->curr_instance = nullptr;
    // The popped instance has no other holder, so it needs this reference before it is used
    // further.
    ob_insert_instance_ref(ctx, instance, &instance);
    const auto push_field = [&](uint32_t reference) {
        sf_set(sf_push(ctx), instance, OB_NEW_POINTER, type.handle, group->id);
        sf_set(sf_push(ctx), reference, 0, OB_VOID);
    };
    // The higher position comes first, so the list grows to two with an empty text in front, and
    // the second store fills that gap.
    for (const auto& [position, text] : {std::pair{1u, u"b"}, {0u, u"a"}}) {
        push_field(names);
        sf_set(sf_push(ctx), position, OB_NEW_LONG, OB_ULONG);
        run(SM_DOT_FLD_UPDATE_INDEX_RP, 0);
        record_instead_of(FN_FieldItemUpdate);
        sf_set(sf_push(ctx), ob_dup_string(ctx, text), OB_NEW_POINTER, OB_STRING);
        run(SM_ASSIGN_STRING, 2);
    }
    push_field(number);
    run(SM_DOT_LV, 2);
    // A plain field has a callback of its own, without a list item, so the item is told as 0.
    record_instead_of(FN_FieldUpdate);
    run(SM_INCR_LONG, 2);

    EXPECT_EQ(told, R"(1 of {"" "b"}; 0 of {"a" "b"}; 0 of 1; )");
    // The one holder left is this test: the references pushed for the stores have given up theirs.
    EXPECT_EQ(instance->holderCount(), 1u);
    ob_clear_instance_ref(ctx, &instance);
}

TEST_F(Objects, AnyValuesBecomeInstancesOfTheDeclaredClass) {
    // Has no name at all, so it can be found by its position only, which is 1 in a point.
    record("y", RT_FIELD_RECORD{OB_NO_CONST, 1, 0});
    const std::string y = "; PUSH_CONST_REF y; DOT 0";
    // An instance passes as itself if the class fits, and a null passes for any class. A structure
    // is copied, so y of p is still 0 after the converted one was incremented. A list fills the
    // fields in order: {3, 4} gives y = 4. An array of two dimensions is refused.
    check(session, "code o, code none, point p, long grid[1 to 1, 1 to 2]", make_o,
          {
              {"PUSH_LOCAL_VAR o; CNV_ANY_TO_OBJECT 1 " + std::to_string(classes::korvobject) +
                   "; PUSH_LOCAL_VAR o; EQ_ANY",
               "1"},
              {"PUSH_LOCAL_VAR o; PUSH_LOCAL_VAR none; EQ_ANY", "0"},
              {"PUSH_LOCAL_VAR o; CNV_ANY_TO_OBJECT 1 point_class", "", 20519},
              {"PUSH_LOCAL_VAR none; CNV_ANY_TO_OBJECT 1 point_class; POP; PUSH_CONST_INT 1", "1"},
              {"PUSH_LOCAL_VAR p; CNV_ANY_TO_OBJECT 1 point_class; PUSH_CONST_REF y; DOT_LV 1; INCR_LONG 2 0;"
               "PUSH_LOCAL_VAR p" +
                   y,
               "0"},
              {"PUSH_CONST_INT 3; PUSH_CONST_INT 4; BUILD_UNBOUNDED_ARRAYLIST any 0x0400 2;"
               "CNV_ANY_TO_OBJECT 1 point_class" +
                   y,
               "4"},
              {"PUSH_LOCAL_VAR grid; COPY_ARRAY_INSTANCE 1; CNV_ANY_TO_OBJECT 1 point_class", "", 20561},
          });
}

TEST_F(Objects, TheCheckOfCompiledCodePassesAncestorsToo) {
    ScriptClass child(session, group, u"child", type.handle);
    child.complete();
    // The check itself reports through the context, so its verdict is the error taken afterwards,
    // with 0 for a pass.
    const auto error = [&](const OBDATA& value, uint16_t wanted) {
        ot_check_any_object_type(ctx, &value, group, wanted);
        return rt_take_error(ctx);
    };
    const OBDATA instance = ob_node(session.create(type), OB_NEW_POINTER, type.handle);
    EXPECT_EQ(error(instance, classes::korvobject), 0u);
    // The instance is of the ancestor where the heir is wanted, and it still passes.
    EXPECT_EQ(error(instance, child.handle), 0u);
    // The two classes are unrelated, which is what the check does refuse. A null instance passes
    // even here.
    EXPECT_EQ(error(instance, point.handle), 20519u);
    EXPECT_EQ(error(ob_node(nullptr, OB_NEW_POINTER, type.handle), point.handle), 0u);

    OBDATA list = make_value(ctx, "{1 2}");
    // A list is accepted where a structure is wanted, whose fields it can fill, but not for a
    // class.
    EXPECT_EQ(error(list, point.handle), 0u);
    EXPECT_EQ(error(list, type.handle), 20529u);
    // The check leaves the list to its owner, so it is freed here.
    ot_free_out_node(ctx, &list);
}

} // namespace
