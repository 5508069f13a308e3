/*
 * Stores values in script variables and checks the conversion to the declared type, the refusals,
 * who owns the data afterwards and when instances die. A typical test builds a target and a source
 * node, assigns one to the other with ot_set_lvalue and compares the text that tell makes of them.
 * A successful assignment may empty the source, so its text is noted beforehand where it's needed
 * later. Nodes are plain structs: copying one copies the pointer in it, not the data, and only one
 * of the copies may be freed.
 */
#include "classes/instances/obrtclass.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/values/otconstants.h"
#include "engine/errors/rterror.h"
#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/plain_instance.h"
#include "support/type_library.h"
#include "support/typed_values.h"

namespace {

class Assignment : public ::testing::Test {
protected:
    BareSession session;
    COB_THIS* ctx = session.ctx;

    // A variable of that type; of class types no table tells anything.
    OBDATA variable(uint16_t type, uint32_t subkind = 0, uint16_t flags = OB_DEFINED) {
        const OB_STORAGE_KIND storage = ob_names_class(type) ? OB_KIND_POINTER : ob_type_info(type).storage;
        OBDATA node;
        ot_init_data_node(ctx, &node, type, ob_with_subkind(ob_with_storage(flags, storage), subkind));
        return node;
    }
    // Writing at rising indexes from 0 makes the empty array grow. The values are stored without
    // the type check and handed over to the array, so a caller frees the array and not the values
    // it passed in.
    OBDATA array(uint16_t type, std::initializer_list<OBDATA> values) {
        OBDATA node =
            ob_node(ot_array_create_unbounded(ctx, ob_class_key(OB_NO_GROUP, type), 0), OB_NEW_ARRAY, type);
        uint32_t index = 0;
        for (OBDATA value : values)
            EXPECT_TRUE(
                ot_set_lvalue(ctx, OB_NO_GROUP, ot_array_index(ctx, node.array, index++), &value, false));
        return node;
    }
    uint32_t assign(OBDATA* target, OBDATA* source) {
        return ot_set_lvalue(ctx, OB_NO_GROUP, target, source, true);
    }
    void free(std::initializer_list<OBDATA*> nodes) {
        for (OBDATA* node : nodes)
            ot_free_out_node(ctx, node);
    }
};

TEST_F(Assignment, ConvertsToTheDeclaredType) {
    constexpr uint32_t OPEN = OB_DEC_NO_SCALE;
    // Whole numbers keep their low bits: 70000 - 65536 is 4464 in an integer, 258 - 256 is 2 in a
    // byte, and 0x280000000 leaves 0x80000000, which is -2147483648 as a long. An unsignedlong
    // 0xFFFFFFFE becomes longptr -2, so its upper bit is taken as a sign. Fractions are cut on the
    // way to whole numbers, -3.9 to -3, but rounded to the scale of a decimal, 1.005 to 1.01. None
    // of this loss counts as an error.
    const struct {
        OBDATA target;
        OBDATA source;
        const char* expected;
    } cases[] = {
        {variable(OB_DEC, 2), word(OB_INT, 5), "decimal 5.00"},
        {variable(OB_DEC, 2), decimal(ctx, u"1.005"), "decimal 1.01"},
        {variable(OB_DEC, OPEN), decimal(ctx, u"1.005"), "decimal 1.005"},
        {variable(OB_DEC, OPEN), number(ctx, 0.25), "decimal 0.25"},
        {variable(OB_INT), word(OB_LONG, 70000), "integer 4464"},
        {variable(OB_INT), decimal(ctx, u"-3.9"), "integer -3"},
        {variable(OB_LONG), word(OB_INT, -1), "long -1"},
        {variable(OB_LONG), word(OB_UINT, 65535), "long 65535"},
        {variable(OB_ULONG), word(OB_INT, -1), "unsignedlong 4294967295"},
        {variable(OB_BYTE), word(OB_INT, 258), "byte 2"},
        {variable(OB_FLOAT), number(ctx, 2.5), "real 2.500000"},
        {variable(OB_DOUBLE), word(OB_ULONG, 4294967295), "double 4294967295.000000"},
        {variable(OB_DOUBLE), number(ctx, 2.5), "double 2.500000"},
        {variable(OB_LONGLONG), real(-2.9f), "longlong -2"},
        {variable(OB_CHAR), text(ctx, u"xyz"), "character x"},
        {variable(OB_STRING), word(OB_CHAR, 'x'), "string x"},
        {variable(OB_STRING), text(ctx, u"xyz"), "string xyz"},
        {variable(OB_STRING), array(OB_CHAR, {word(OB_CHAR, 'a'), word(OB_CHAR, 'b')}), "string ab"},
        {array(OB_CHAR, {}), text(ctx, u"ab"), "character [character a, character b]"},
        {variable(OB_DATETIME), date(ctx, OB_DATE, 2024, 2, 29), "datetime 2024-2-29"},
        {variable(OB_HANDLE), word(OB_HANDLE, 0x123456789ABC), "longptr 20015998343868"},
        {variable(OB_LONG), word(OB_HANDLE, -2), "long -2"},
        {variable(OB_HANDLE), word(OB_ULONG, 0xFFFFFFFE), "longptr -2"},
        {variable(OB_ULONG), word(OB_HANDLE, -2), "unsignedlong 4294967294"},
        {variable(OB_ULONG), word(OB_HANDLE, 0xFFFFFFFE), "unsignedlong 4294967294"},
        {variable(OB_BYTE), word(OB_HANDLE, 258), "byte 2"},
        {variable(OB_LONG), word(OB_HANDLE, 0x280000000), "long -2147483648"},
        {variable(OB_ULONG), word(OB_HANDLE, 0x100000005), "unsignedlong 5"},
        {variable(OB_INT), word(OB_HANDLE, 0x100000005), "integer 5"},
        {variable(OB_LONGLONG), word(OB_HANDLE, 0x123456789ABC), "longlong 20015998343868"},
        {variable(OB_ANY), word(OB_HANDLE, 0x123456789ABC), "longptr 20015998343868"},
        {variable(OB_ANY), decimal(ctx, u"1.005"), "decimal 1.005"},
        {variable(OB_LONG), null_value(OB_INT), "long null"},
        {variable(OB_STRING), null_value(OB_INT), "string null"},
        {variable(OB_ANY), null_value(OB_DOUBLE), "double null"},
    };
    for (auto [target, source, expected] : cases) {
        // An ANY variable takes over the kind of its value, but a declared one must keep its own
        // scale, or the next assignment would round differently.
        const uint16_t subkind = target.flags & OB_SUBKIND;
        EXPECT_TRUE(assign(&target, &source)) << expected;
        EXPECT_EQ(tell(target), expected);
        EXPECT_TRUE(ot_is_any(&target) || (target.flags & OB_SUBKIND) == subkind) << expected;
        free({&source, &target});
    }
    EXPECT_EQ(rt_pending_error(ctx), 0u);
}

// What can't stand in the variable raises an error and leaves both sides as they were.
TEST_F(Assignment, RefusesWhatTheVariableCannotHold) {
    // Where text is null the message isn't compared, because every string starts with the empty
    // one.
    const struct {
        OBDATA target;
        OBDATA source;
        uint32_t error;
        const char16_t* text;
    } cases[] = {
        {text(ctx, u"old"), word(OB_LONG, 5), 20523,
         u"long 型のオブジェクトを string 型の変数に代入できません"},
        {text(ctx, u"old"), date(ctx, OB_DATE, 2024, 2, 29), 20523, nullptr},
        {date(ctx, OB_DATE, 2024, 2, 29), text(ctx, u"new"), 20523, nullptr},
        {array(OB_LONG, {word(OB_LONG, 1)}), word(OB_LONG, 5), 20547, nullptr},
    };
    for (auto [target, source, error, text] : cases) {
        const std::string before = tell(target) + tell(source);
        // Takes away the error of the row before, as rt_pending_error below only looks at the
        // error.
        rt_take_error(ctx);
        EXPECT_FALSE(assign(&target, &source)) << before;
        EXPECT_EQ(rt_pending_error(ctx), error) << before;
        EXPECT_TRUE(rt_pending_error_text(ctx).starts_with(text ? text : u""));
        EXPECT_EQ(tell(target) + tell(source), before);
        free({&target, &source});
    }
}

TEST_F(Assignment, RoundsAndCutsACopyOfAConstant) {
    // Needed before the first constant is made: ot_node_to_const is given no group, only the
    // context.
    ctx->curr_group = session.make_group(u"g");
    const auto constant = [&](OBDATA value) {
        uint32_t ok;
        ot_node_to_const(ctx, &value, &ok);
        return value;
    };
    // Used by two rows on purpose. If the first one rounded the constant itself, the second would
    // find 1.01 instead of 1.005. The first row also frees its node, so freeing a node that refers
    // to a constant must leave the constant alone.
    const OBDATA digits = constant(decimal(ctx, u"1.005"));
    OBDATA fixed = variable(OB_BINARY, OB_BINARY_FIXED);
    fixed.declared = 2;
    const struct {
        OBDATA target;
        OBDATA source;
        const char* expected;
    } cases[] = {
        {variable(OB_DEC, 2), digits, "decimal 1.01"},
        {variable(OB_ANY), digits, "decimal 1.005"},
        {variable(OB_DOUBLE), constant(number(ctx, 2.5)), "double 2.500000"},
        {fixed, constant(blob(ctx, "abc")), "blob ab"},
    };
    for (auto [target, source, expected] : cases) {
        EXPECT_TRUE(assign(&target, &source));
        EXPECT_EQ(tell(target), expected);
        free({&target, &source});
    }
}

// The assigned data has one owner: changing the target and freeing both sides disturbs neither.
TEST_F(Assignment, HandsOutOfLineDataOver) {
    for (OBDATA source :
         {text(ctx, u"abc"), blob(ctx, "abc"), decimal(ctx, u"1.5"), number(ctx, 1.5), longlong(ctx, 5),
          date(ctx, OB_DATE, 2024, 1, 2), date(ctx, OB_TIME, 0, 0, 0), date(ctx, OB_DATETIME, 2024, 1, 2),
          array(OB_STRING, {text(ctx, u"a"), text(ctx, u"b")})}) {
        OBDATA target = source.is_array() ? array(source.type, {})
                                          : variable(source.type, source.type == OB_DEC ? 31 : 0);
        const std::string value = tell(source);
        EXPECT_TRUE(assign(&target, &source));
        EXPECT_EQ(tell(target), value);
        EXPECT_EQ(source.value, 0u) << value;
        // Here the old value and the new one are the same data, so releasing the old one first
        // would destroy what is to be stored.
        EXPECT_TRUE(assign(&target, &target)) << value; // to itself
        EXPECT_EQ(tell(target), value);
        free({&source, &target});
    }
}

// A slot's room passes away with the slot.
TEST_F(Assignment, CopiesWhatLiesInASlot) {
    const ShrDecimal digits = shr_dec_from_longlong(7);
    const ShrDateTime day = shr_datetime_set(2024, 1, 2, 0, 0, 0, 0);
    const double real = 7;
    const struct {
        uint16_t type;
        const void* bytes;
        size_t size;
    } cases[] = {
        {OB_DOUBLE, &real, sizeof real}, {OB_DEC, &digits, sizeof digits}, {OB_DATE, &day, sizeof day}};
    // Zero stands for the type of the source itself; the second pass stores the same values in an
    // ANY variable.
    for (const uint16_t declared : {uint16_t{0}, uint16_t{OB_ANY}}) {
        for (const auto& [type, bytes, size] : cases) {
            OB_VALUE_SLOT slot;
            slot.node = data(type, std::memcpy(slot.room, bytes, size));
            OBDATA target = variable(declared ? declared : type, type == OB_DEC ? 31 : 0);
            const std::string value = tell(slot.node);
            EXPECT_TRUE(assign(&target, &slot.node));
            // A target that still pointed into the slot would now show zeros instead of its value.
            std::memset(slot.room, 0, sizeof slot.room);
            EXPECT_EQ(tell(target), value);
            free({&slot.node, &target});
        }
    }
}

TEST_F(Assignment, AReadOnlyArgumentStaysTheCallers) {
    for (OBDATA lender : {text(ctx, u"abc"), blob(ctx, "abc"), array(OB_LONG, {word(OB_LONG, 1)})}) {
        const std::string value = tell(lender);
        // Shares the data of lender, as does the parameter after lending. Neither owns it, so
        // lender alone is freed.
        OBDATA argument = lender;
        argument.flags |= OB_REF_READONLY;
        OBDATA parameter = variable(lender.type);
        parameter.flags |= lender.flags & OB_IS_ARRAY;
        EXPECT_TRUE(ot_lend_value(ctx, &parameter, &argument));
        EXPECT_EQ(parameter.data, lender.data);

        OBDATA kept = variable(OB_ANY); // outlives the call
        EXPECT_TRUE(assign(&kept, &parameter));
        // Done before kept is read: assigning from a lent parameter has to copy, unlike other
        // assignments, which may take the data over.
        free({&lender});
        EXPECT_EQ(tell(kept), value);
        free({&kept});
    }

    OBDATA number = decimal(ctx, u"1.25"); // to be rounded
    OBDATA argument = number;
    argument.flags |= OB_REF_READONLY;
    OBDATA parameter = variable(OB_DEC, 1);
    // Lending passes the data on unchanged, so it's refused when the scale of the parameter calls
    // for rounding. The assignment then makes a rounded copy, 1.3, and the caller's number stays
    // 1.25.
    EXPECT_FALSE(ot_lend_value(ctx, &parameter, &argument));
    EXPECT_TRUE(assign(&parameter, &argument));
    EXPECT_EQ(tell(parameter) + " " + tell(number), "decimal 1.3 decimal 1.25");
    free({&parameter, &number});
}

TEST_F(Assignment, AFixedBlobKeepsItsLengthThroughNull) {
    OBDATA target = blob(ctx, "1234");
    target.flags = ob_with_subkind(target.flags, OB_BINARY_FIXED);
    target.declared = 4;
    // One target goes through all the steps in order. With a length of 4, "abcdef" is cut and "ab"
    // filled up. The step after null matters most: "xyzxyz" is still cut to four bytes, so null
    // must not wipe out the declared length.
    const auto assigned = [&](OBDATA source) {
        EXPECT_TRUE(assign(&target, &source));
        free({&source});
        return tell(target);
    };
    EXPECT_EQ(assigned(blob(ctx, "abcdef")), "blob abcd");
    EXPECT_EQ(assigned(blob(ctx, "ab")), "blob ab..");
    EXPECT_EQ(assigned(null_value(OB_BINARY)), "blob null");
    EXPECT_EQ(assigned(blob(ctx, "xyzxyz")), "blob xyzx");
    free({&target});
}

TEST_F(Assignment, AnAnyVariableStaysOneWhateverItHolds) {
    // The same variable takes each value in turn, so every step also replaces one of another type.
    // Both flags belong to the variable and must not be overwritten by those of the value.
    OBDATA target = variable(OB_ANY, 0, OB_DEFINED | OB_SHARED_KIND);
    const auto assigned = [&](OBDATA source) {
        EXPECT_TRUE(assign(&target, &source));
        EXPECT_EQ(target.flags & (OB_DEFINED | OB_SHARED_KIND), OB_DEFINED | OB_SHARED_KIND);
        free({&source});
        return tell(target);
    };
    EXPECT_EQ(assigned(text(ctx, u"abc")), "string abc");
    EXPECT_EQ(assigned(word(OB_INT, -5)), "integer -5");
    EXPECT_EQ(assigned(array(OB_ANY, {word(OB_INT, 1), text(ctx, u"x")})), "any [integer 1, string x]");
    EXPECT_EQ(assigned(decimal(ctx, u"1.25")), "decimal 1.25");
    EXPECT_EQ(assigned(number(ctx, 0.5)), "double 0.500000");
    EXPECT_EQ(assigned(null_value(OB_STRING)), "string null");
    EXPECT_EQ(assigned(word(OB_LONG, 5)), "long 5");
}

TEST_F(Assignment, AnArrayIsRoundedToTheDeclaredScaleAndEmptiedByNull) {
    OBDATA target = array(OB_DEC, {decimal(ctx, u"9")});
    // One decimal place for the whole array: 1.25 becomes 1.3 and 2 becomes 2.0, while a null
    // element stays null.
    target.flags = ob_with_subkind(target.flags, 1);
    OBDATA source = array(OB_DEC, {decimal(ctx, u"1.25"), null_value(OB_DEC), decimal(ctx, u"2")});
    EXPECT_TRUE(assign(&target, &source));
    EXPECT_EQ(tell(target), "decimal [decimal 1.3, decimal null, decimal 2.0]");
    // Index 4 lies beyond the three elements that were assigned, and what is found there must
    // carry the scale as well.
    EXPECT_EQ(ob_subkind(ob_array_index(ctx, target.array, 4, nullptr)->flags), 1);

    OBDATA null = null_value(OB_DEC);
    EXPECT_TRUE(assign(&target, &null));
    EXPECT_EQ(tell(target), "decimal [] null");
    free({&target});
}

// x = x.next: the old instance is the only one that holds the new one.
TEST_F(Assignment, TheNewInstanceIsHeldBeforeTheOldOneGoes) {
    OBDATA x = variable(classes::korvobject);
    auto* first = new PlainInstance(ctx, {classes::korvobject});
    auto* next = new PlainInstance(ctx, {classes::korvobject});
    ot_assign_lvalue_obinst(ctx, &x, first, 0);
    // Now x holds first, and the field of first holds next. During x = x.next the holders of next
    // go from 1 to 2 when x takes it, and back to 1 when first is destroyed with its fields. In
    // the other order they would reach 0 and next would be gone before x could hold it.
    ot_assign_lvalue_obinst(ctx, &first->fields[0], next, 0);
    EXPECT_EQ(first->rootCount(), 0u) << "script data saves no cycle from the collector";

    bool seen = false;
    first->on_destroy = [&] {
        seen = x.instance == next;
    };
    // A bare copy of the field that adds no holder, so it isn't freed.
    OBDATA value = first->fields[0];
    EXPECT_TRUE(ot_set_lvalue(ctx, OB_NO_GROUP, &x, &value, false));
    EXPECT_EQ(PlainInstance::alive, 1);
    EXPECT_TRUE(seen) << "the destructor finds the variable assigned";
    EXPECT_EQ(next->holderCount(), 1u);

    // Runs while x is being emptied and assigns to x once more. The inner assignment must not
    // release the instance a second time.
    next->on_destroy = [&] { // assigns to the variable that is letting go of it
        OBDATA text = ob_node(nullptr, OB_NEW_POINTER | OB_NULL, classes::korvobject);
        ot_set_lvalue(ctx, OB_NO_GROUP, &x, &text, false);
    };
    ot_assign_lvalue_obinst(ctx, &x, nullptr, 1);
    EXPECT_EQ(PlainInstance::alive, 0);
    EXPECT_EQ(tell(x), "object null");
}

TEST(ClassAssignment, TakesDescendantsAndRefusesOtherClasses) {
    TypeLibrary library(TypeLibrary::TYPES);
    COB_THIS* ctx = library.ctx;
    OB_GROUP* group = library.make_group(u"n_base");
    const uint16_t base = library.declare_class(group, u"n_base", system_types::NONVISUALOBJECT);
    const uint16_t child = library.declare_class(group, u"n_child", base);
    const uint16_t other = library.declare_class(group, u"n_other", system_types::NONVISUALOBJECT);
    const auto make = [&](uint16_t handle) {
        auto* instance = new PlainInstance(ctx, {});
        // ot_assign_lvalue_class_value is passed no class for the new instance, so the instance
        // itself has to carry it.
        instance->type = ob_get_runtime_class(ctx, group, handle);
        return instance;
    };

    OBDATA variable = ob_node(nullptr, OB_NEW_POINTER, base);
    PlainInstance* held = make(child);
    EXPECT_EQ(ot_assign_lvalue_class_value(ctx, &variable, held, 0, group->id), 1u);

    PlainInstance* unfit = make(other);
    OBDATA value = ob_node(unfit, OB_NEW_POINTER, other);
    OB_REFPAK* packet = ot_build_simple_refpak(ctx, &variable, group->id);
    // A refusal must return 0, leave the old instance with its one holder and the new one with
    // none, and raise 20523. The error is taken in the process, so its text has to be read before
    // this is called.
    const auto refused = [&](uint32_t result) {
        const bool unchanged = variable.instance == held && held->holderCount() == 1 && !unfit->holderCount();
        return !result && unchanged && rt_take_error(ctx) == 20523;
    };
    const uint32_t assigned = ot_assign_lvalue_class_value(ctx, &variable, unfit, 0, group->id);
    EXPECT_TRUE(rt_pending_error_text(ctx).starts_with(
        u"n_other 型のオブジェクトを n_base 型の変数に代入できません"));
    EXPECT_TRUE(refused(assigned));
    EXPECT_TRUE(refused(ot_set_lvalue(ctx, group->id, &variable, &value, true)));
    EXPECT_TRUE(refused(static_cast<uint32_t>(ot_assign_ref_obinst(ctx, packet, unfit, 0, other))));
    ot_free_refpak(ctx, packet);

    // Replacing held drops its only holder, so it is destroyed and unfit is the one instance left.
    EXPECT_EQ(ot_set_lvalue(ctx, group->id, &variable, &value, false), 1u) << "without a check it is stored";
    EXPECT_EQ(PlainInstance::alive, 1);
    ot_free_out_node(ctx, &variable);
}

} // namespace
