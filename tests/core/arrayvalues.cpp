/*
 * Converts script arrays between element types and between bounded and unbounded shapes, copies
 * and resets them, and compares the outcome with expected text. Arrays are mostly built from a
 * notation such as {1 -2 3} and printed back in it, so one string can be both input and
 * expectation. Typed conversions leave the source to the caller, while conversions from an ANY
 * value take the array out of its node, so the typed one comes first where both use one array.
 */
#include "api/kxmodules.h"
#include "core/values/ottext.h"
#include "engine/errors/rterror.h"
#include "support/bare_session.h"
#include "support/script_values.h"

namespace {

class ArrayValues : public testing::Test {
protected:
    BareSession session;
    COB_THIS* const ctx = session.ctx;

    uint32_t take_error() { return rt_take_error(ctx); }
};

constexpr uint32_t UNBOUNDED = 0;

// One row, run for a bounded and an unbounded source. The text in values makes the source and is
// also what the source must still show after the typed conversion.
struct Conversion {
    uint16_t from;
    const char* values;
    uint16_t to;
    uint32_t bound;     // of the target, or UNBOUNDED
    const char* result; // "none" after an error
    uint32_t error = 0;
};

// A longer bound pads with initial values and a shorter one cuts: three integers in five places
// give {1 2 3 0 0}, five in three places {1 2 3}. A null element stays null and isn't mistaken for
// a missing one, hence {"a" null ""}. Fractions are cut toward zero, -2.5 to -2, and a character
// takes the first letter of a string. One element that can't become an integer fails the whole
// conversion.
const Conversion CONVERSIONS[] = {
    {OB_INT, "{1 -2 3}", OB_LONG, 5, "{1 -2 3 0 0}"},
    {OB_LONG, "{1 2 3 4 5}", OB_LONG, 3, "{1 2 3}"},
    {OB_LONG, "{}", OB_STRING, 2, "{\"\" \"\"}"},
    {OB_LONG, "{7 null}", OB_DEC, UNBOUNDED, "{7 null}"},
    {OB_LONG, "{70000}", OB_HANDLE, UNBOUNDED, "{70000}"},
    {OB_DOUBLE, "{1.5 -2.5}", OB_LONG, 2, "{1 -2}"},
    {OB_CHAR, "{'a' null}", OB_STRING, UNBOUNDED, "{\"a\" null}"},
    {OB_STRING, "{\"xy\" \"z\"}", OB_CHAR, 2, "{'x' 'z'}"},
    {OB_STRING, "{\"a\" null}", OB_STRING, 3, "{\"a\" null \"\"}"},
    {OB_STRING, "{\"a\" \"b\"}", OB_ANY, UNBOUNDED, "{\"a\" \"b\"}"},
    {OB_ANY, "{1 2.25 \"x\" {3 4}}", OB_ANY, 4, "{1 2.25 \"x\" {3 4}}"},
    {OB_ANY, "{1 2.25}", OB_DOUBLE, UNBOUNDED, "{1 2.25}"},
    {OB_ANY, "{1 \"x\"}", OB_INT, UNBOUNDED, "none", 20540},
    {OB_ANY, "{1 {2}}", OB_INT, 2, "none", 20540},
};

TEST_F(ArrayValues, ConvertToOtherTypesAndShapes) {
    for (const Conversion& c : CONVERSIONS) {
        for (const bool bounded : {true, false}) {
            SCOPED_TRACE(c.values);
            const OB_BOUNDS bounds = {1, static_cast<int32_t>(c.bound)};
            const OT_SHAPE shape = {c.bound, 1, &bounds};
            OBDATA any = ob_node(make_array(ctx, c.from, c.values, bounded), OB_NEW_ARRAY, c.from);
            if (!any.array) {
                EXPECT_STREQ(c.values, "{}") << "no bounds make an empty array";
                continue;
            }

            OB_NARRAY* made;
            if (c.bound == UNBOUNDED)
                made = (bounded ? ot_convert_bounded_to_unbounded
                                : ot_convert_unbounded_to_unbounded)(ctx, any.array, built_in(c.to));
            else
                made = (bounded ? ot_convert_bounded_to_bounded
                                : ot_convert_unbounded_to_bounded)(ctx, any.array, built_in(c.to), shape);
            EXPECT_EQ(show(ctx, made), c.result);
            EXPECT_EQ(take_error(), c.error);
            EXPECT_EQ(show(ctx, any), c.values) << "the source stays";

            // Has to run after the check of the source, since it takes the array out of the node.
            // That holds for the rows that fail too, so no source is left to free here.
            OB_NARRAY* made_from_any = c.bound == UNBOUNDED
                                           ? ot_convert_any_to_unbounded(ctx, &any, built_in(c.to))
                                           : ot_convert_any_to_bounded(ctx, &any, built_in(c.to), shape);
            EXPECT_EQ(show(ctx, made_from_any), c.result);
            EXPECT_EQ(take_error(), c.error);
            EXPECT_EQ(any.value, 0u) << "an ANY value gives its array away";

            for (OB_NARRAY* array : {made, made_from_any}) {
                if (!array)
                    continue;
                // The printed text can't tell an integer from a long, so the element type is
                // checked on the array itself.
                EXPECT_EQ(ot_array_class_hndl(ctx, array), built_in(c.to));
                EXPECT_EQ(ot_is_array_unbounded(ctx, array), c.bound == UNBOUNDED);
                ob_free_array_nodes(ctx, array);
            }
        }
    }
}

TEST_F(ArrayValues, MismatchesNameTheTypes) {
    OB_NARRAY* array = make_array(ctx, OB_ANY, "{1 \"x\"}");
    EXPECT_EQ(ot_convert_unbounded_to_unbounded(ctx, array, built_in(OB_INT)), nullptr);
    EXPECT_NE(rt_pending_error_text(ctx).find(u"integer"), std::u16string::npos);
    EXPECT_NE(rt_pending_error_text(ctx).find(u"string"), std::u16string::npos);
    ob_free_array_nodes(ctx, array);
}

TEST_F(ArrayValues, UnassignedAnyElementsBecomeInitialValues) {
    OBDATA any = ob_node(make_array(ctx, OB_ANY, "{}"), OB_NEW_ARRAY, OB_ANY);
    OBDATA last = make_value(ctx, "\"x\"");
    // The index counts from 0, so this writes the third element of an empty array and leaves two
    // before it that were never assigned. They have to come out as empty strings, not as nulls.
    ot_set_lvalue(ctx, OB_NO_GROUP, ot_array_index(ctx, any.array, 2), &last, false);
    OB_NARRAY* texts = ot_convert_any_to_unbounded(ctx, &any, built_in(OB_STRING));
    ASSERT_EQ(show(ctx, texts), "{\"\" \"\" \"x\"}");
    ob_free_array_nodes(ctx, texts);
}

TEST_F(ArrayValues, ALongptrThatIsTooLargeKeepsItsLowBits) {
    OBDATA addresses = ob_node(make_array(ctx, OB_HANDLE, "{1 2}"), OB_NEW_ARRAY, OB_HANDLE);
    // The number is 2 to the 32nd plus 5, so its low 32 bits hold 5.
    ob_narray_cell(addresses.array, 1)->value = 0x100000005;
    OB_NARRAY* numbers = ot_convert_any_to_unbounded(ctx, &addresses, built_in(OB_LONG));
    EXPECT_EQ(show(ctx, numbers), "{1 5}");
    ob_free_array_nodes(ctx, numbers);
}

TEST_F(ArrayValues, CharArraysInAnArrayBecomeStrings) {
    OB_NARRAY* array = make_array(ctx, OB_ANY, "{\"one\" \"two\"}");
    OBDATA* element = ot_array_index(ctx, array, 1);
    // The element is rebuilt in place, so its old string has to be released before the character
    // array overwrites the node.
    ot_free_out_node(ctx, element);
    ot_create_chararray_from_string(ctx, u"two", element);
    OB_NARRAY* texts = ot_convert_unbounded_to_unbounded(ctx, array, built_in(OB_STRING));
    EXPECT_EQ(show(ctx, texts), "{\"one\" \"two\"}");
    ob_free_array_nodes(ctx, texts);
    ob_free_array_nodes(ctx, array);
}

TEST_F(ArrayValues, AnyValuesWithoutAnArray) {
    const OB_BOUNDS bounds = {1, 4};
    const OT_SHAPE shape = {4, 1, &bounds};
    // Without a shape the unbounded conversion is called. A null value fills the bounded target
    // with four nulls but gives an unbounded one no elements; a string is split into characters,
    // and the bound cuts "abcde" to four.
    const struct {
        const char* value;
        uint16_t to;
        const OT_SHAPE* shape;
        const char* result;
        uint32_t error;
    } cases[] = {
        {"null", OB_STRING, &shape, "{null null null null}", 0},
        {"null", OB_LONG, nullptr, "{}", 0},
        {"\"abcde\"", OB_CHAR, &shape, "{'a' 'b' 'c' 'd'}", 0},
        {"\"abcde\"", OB_CHAR, nullptr, "{'a' 'b' 'c' 'd' 'e'}", 0},
        {"\"abc\"", OB_STRING, &shape, "none", 20547},
        {"5", OB_LONG, nullptr, "none", 20547},
    };
    for (const auto& [text, to, target, result, error] : cases) {
        OBDATA value = make_value(ctx, text);
        OB_NARRAY* array = target ? ot_convert_any_to_bounded(ctx, &value, built_in(to), *target)
                                  : ot_convert_any_to_unbounded(ctx, &value, built_in(to));
        EXPECT_EQ(show(ctx, array), result) << text;
        EXPECT_EQ(take_error(), error) << text;
        if (array)
            ob_free_array_nodes(ctx, array);
        ot_free_out_node(ctx, &value);
    }
}

// A blob that claims more bytes than can be had makes the copying fail at its place.
TEST_F(ArrayValues, CopiesThatFailHalfwayLeaveNothingBehind) {
    constexpr uint32_t COUNT = 4;
    const OB_BOUNDS bounds = {1, COUNT};
    const OT_SHAPE shape = {COUNT, 1, &bounds};
    for (const bool bounded : {true, false}) {
        OB_NARRAY* array = ot_array_create_cells(ctx, built_in(OB_BINARY), OB_NEW_POINTER,
                                                 bounded ? &shape : nullptr, COUNT);
        for (uint32_t i = 0; i < COUNT; i++)
            *ot_array_index(ctx, array, i) = ob_node(ob_alloc_blob(ctx, 8), OB_NEW_POINTER, OB_BINARY);

        const uint32_t blocks = session.live_blocks();
        // Moves the failure through the array. With i at 2, blobs 0 and 1 may already be copied,
        // and they must be freed along with the unfinished array.
        for (uint32_t i = 0; i < COUNT; i++) {
            OB_BLOB* blob = ot_array_index(ctx, array, i)->blob;
            blob->size = UINT32_MAX;
            EXPECT_EQ(ot_copy_array(ctx, array), nullptr);
            EXPECT_EQ(take_error(), 20608u);
            EXPECT_EQ(ot_convert_unbounded_to_bounded(ctx, array, built_in(OB_BINARY), shape), nullptr);
            EXPECT_EQ(take_error(), 20608u);
            // Only the size field was changed, the block still has its 8 bytes. Left as it was,
            // the blob would make later rounds fail at the same early place.
            blob->size = 8;
            EXPECT_EQ(session.live_blocks(), blocks) << "failed at " << i;
        }

        OB_NARRAY* copy = ot_copy_array(ctx, array);
        // Freed before the copy is looked at, so the copy must have blobs of its own.
        ob_free_array_nodes(ctx, array);
        ASSERT_EQ(copy->used(), COUNT);
        EXPECT_EQ(ot_array_index(ctx, copy, COUNT - 1)->blob->size, 8u);
        ob_free_array_nodes(ctx, copy);
    }
}

TEST_F(ArrayValues, ResetReplacesTheArray) {
    OBDATA node = ob_node(make_array(ctx, OB_STRING, "{\"a\" \"b\"}", true), OB_NEW_ARRAY, OB_STRING);
    EXPECT_EQ(ot_reset_array(ctx, &node, 3), 1u);
    EXPECT_EQ(show(ctx, node), "{\"\" \"\" \"\"}");
    EXPECT_TRUE(ot_is_array_unbounded(ctx, node.array));
    ot_free_array(ctx, &node);

    node = make_value(ctx, "5");
    // The result is 1 here just as for a real array, so only the pending error tells that nothing
    // was reset.
    EXPECT_EQ(ot_reset_array(ctx, &node, 3), 1u);
    EXPECT_EQ(take_error(), 20609u);
    EXPECT_EQ(show(ctx, node), "5");
    EXPECT_EQ(ot_copy_array(ctx, nullptr), nullptr);
    EXPECT_EQ(take_error(), 20609u);
}

} // namespace
