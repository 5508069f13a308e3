/*
 * Checks how a native function takes arguments from the context and leaves its result there. The
 * tests fill slots through pass(), which makes them the context's argument list, and then read
 * them one by one. The reads share a position in ctx->args, so their order matters, and most
 * report through null whether the value was null or absent. A read takes over or frees data that
 * the slot owns, but leaves alone what is marked read-only. Results go the other way, into the one
 * slot at which ctx->return_value points.
 */
#include "api/kxmodules.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "support/bare_session.h"

namespace {

// A session with arguments in slots, as calls from the evaluation stack have them, and a place for the
// result.
class Arguments : public testing::Test {
protected:
    BareSession session;
    COB_THIS* ctx = session.ctx;
    OB_VALUE_SLOT slots[3];
    OB_VALUE_SLOT result;
    // Starts as neither 0 nor 1, so a check of it shows that the call has written it.
    uint32_t null = 99;

    Arguments() {
        ctx->return_value = ctx->call_return = &result;
        result.node = ob_node(uint64_t{0}, OB_NULL, OB_ANY);
    }

    // Takes at most as many values as there are slots, and overwrites what they held without
    // freeing it.
    void pass(std::initializer_list<OBDATA> values) {
        uint32_t count = 0;
        for (const OBDATA& value : values)
            slots[count++].node = value;
        // The step from one argument to the next is a whole slot, since each node lies inside a
        // larger OB_VALUE_SLOT.
        ot_set_arglist(ctx, {&slots[0].node, sizeof(OB_VALUE_SLOT), count, nullptr, 7});
    }
    // The node owns this copy, so whoever ends up with the text has to free it.
    OBDATA string(const char16_t* text) {
        return ob_node(ob_dup_string(ctx, text), OB_NEW_POINTER, OB_STRING);
    }
};

TEST_F(Arguments, AreReadInOrder) {
    const double number = 70000.75;
    // 0xFFFFFFFE is -2 as a signed 32-bit number, and 70000.75 loses its fraction instead of
    // becoming 70001. The last argument is null but still carries its 5, so the value alone does
    // not tell a null.
    pass({ob_node(0xFFFFFFFE, OB_NEW_LONG, OB_LONG),
          ob_node(ob_dup_double(ctx, &number), OB_NEW_POINTER, OB_DOUBLE),
          ob_node(5, OB_NEW_WORD | OB_NULL, OB_INT)});
    EXPECT_EQ(ot_get_simple_longarg(ctx, &null), -2);
    EXPECT_EQ(null, 0u);
    EXPECT_EQ(ot_get_longarg(ctx, &null), 70000);
    EXPECT_EQ(null, 0u);
    EXPECT_EQ(slots[1].node.value, 0u); // freed
    EXPECT_EQ(ot_get_longarg(ctx, &null), 5);
    EXPECT_EQ(null, 1u);

    // There are no more, nor any without a list.
    for (int round = 0; round < 2; ++round) {
        // Round 0 reads past the three arguments, round 1 from an empty list; the flag is cleared
        // so that each must set it anew.
        null = 0;
        EXPECT_EQ(ot_get_longarg(ctx, &null), 0);
        EXPECT_EQ(null, 1u);
        EXPECT_EQ(ot_get_valptr_arg(ctx, &null), nullptr);
        EXPECT_EQ(ot_get_next_lvalue_arg(ctx), nullptr);
        ot_set_arglist(ctx, {});
    }
}

TEST_F(Arguments, TextIsHandedOver) {
    OBDATA characters;
    ot_create_chararray_from_string(ctx, u"array", &characters);
    pass({string(u"text"), ob_node(u'x', OB_NEW_WORD, OB_CHAR), characters});
    // Kept for comparison, as the slot gives up its pointer when the text is taken.
    const char16_t* const first = slots[0].node.text;
    for (const char16_t* expected : {u"text", u"x", u"array"}) {
        char16_t* text = ot_get_valptr_arg(ctx, &null);
        ASSERT_EQ(null, 0u);
        EXPECT_EQ(std::u16string(text), expected);
        // Just the first text begins with t, so it alone must keep its address; the character and
        // the array have to become new strings.
        EXPECT_TRUE(text == first || text[0] != u't') << "taken, not copied";
        ob_free_memory(ctx, text);
    }
    for (OB_VALUE_SLOT& slot : slots)
        rtDataFree(ctx, &slot.node); // as the call does with what nobody took

    // Numbers are no text.
    pass({ob_node(0x1234, OB_NEW_LONG, OB_LONG)});
    EXPECT_EQ(ot_get_valptr_arg(ctx, &null), nullptr);
    EXPECT_EQ(null, 1u);
}

TEST_F(Arguments, NumbersAreConverted) {
    const ShrDecimal price = shr_dec_from_double(2.5);
    // Each call allocates a decimal of its own, because each argument is consumed separately.
    const auto decimal = [&] {
        return ob_node(ob_dup_dec(ctx, &price), OB_NEW_POINTER, OB_DEC);
    };
    pass({decimal(), decimal(), ob_node(0x1FFFF, OB_NEW_LONG, OB_LONG)});
    double real;
    ot_get_doublearg(ctx, &real, &null);
    EXPECT_EQ(real, 2.5);
    ShrDecimal* copy = ot_get_decarg(ctx, &null);
    EXPECT_EQ(shr_dec_compare(*copy, price), 0);
    ob_free_memory(ctx, copy);
    // The low 16 bits of 0x1FFFF are 0xFFFF, which is -1 as a signed integer.
    EXPECT_EQ(ot_get_simple_intarg(ctx, &null), -1);

    pass({ob_node(7, OB_NEW_LONG | OB_NULL, OB_LONG), ob_node(7, OB_NEW_LONG | OB_NULL, OB_LONG)});
    ot_get_doublearg(ctx, &real, &null);
    // A null reads as 0 even though 7 is stored beside the flag; as a decimal it gives no copy at
    // all.
    EXPECT_TRUE(real == 0 && null && slots[0].node.value == 7);
    EXPECT_EQ(ot_get_decarg(ctx, &null), nullptr);
}

TEST_F(Arguments, OfANestedFunctionEndWithIt) {
    pass({ob_node(1, OB_NEW_LONG, OB_LONG), ob_node(2, OB_NEW_LONG, OB_LONG)});
    EXPECT_EQ(ot_get_longarg(ctx, &null), 1);
    {
        OBDATA character = ob_node(u'A', OB_NEW_WORD, OB_CHAR);
        const ArgumentScope scope(ctx, {&character, sizeof character, 1});
        const OBDATA* text = ot_get_next_evaled_arg(ctx); // nobody frees it here
        EXPECT_EQ(text->type, OB_STRING);
        EXPECT_EQ(std::u16string(text->text), u"A");
        EXPECT_EQ(ot_get_next_evaled_arg(ctx), nullptr);
    }
    // The end of the scope brings back the outer list at the position it had reached, so reading
    // goes on with its second argument.
    EXPECT_EQ(ot_get_longarg(ctx, &null), 2);
}

TEST_F(Arguments, ReadOnlyAndReferencedOnesStayTheCallers) {
    const double number = 3;
    OBDATA variable = string(u"text");
    // Shares its text with variable; the flag is what makes the reader copy it instead of taking
    // it.
    OBDATA read_only = variable;
    read_only.flags |= OB_REF_READONLY;
    const OBDATA real = ob_node(ob_dup_double(ctx, &number), OB_NEW_POINTER | OB_REF_READONLY, OB_DOUBLE);
    OB_REFPAK packet{};
    packet.cell = &variable;
    pass({read_only, real, ob_node(&packet, OB_NEW_POINTER | OB_REF_PACKET, OB_STRING)});

    char16_t* text = ot_get_valptr_arg(ctx, &null);
    EXPECT_NE(text, variable.text);
    ob_free_memory(ctx, text);
    EXPECT_EQ(ot_get_longarg(ctx, &null), 3);
    EXPECT_EQ(*real.number, 3.0);
    // A reference is not read through as text, although its cell holds a string.
    EXPECT_EQ(ot_get_valptr_arg(ctx, &null), nullptr);
    EXPECT_EQ(null, 1u);

    // Steps back to the third argument, counted from 0, to read it again as a reference.
    ctx->args.next = 2;
    EXPECT_EQ(ot_arg_packet(ot_get_next_lvalue_arg(ctx)), &packet);
    EXPECT_EQ(ot_arg_packet(&variable), nullptr);
    EXPECT_EQ(std::u16string(variable.text), u"text");
    // Both were lent to the reads above, so they are still the test's to free.
    ob_free_memory(ctx, variable.text);
    ob_free_memory(ctx, real.data);
}

TEST_F(Arguments, ResultsLiveInTheReturnSlot) {
    OB_GROUP* group = session.make_group(u"code");
    // Needs another id than the first group, or the last checks could not tell the two apart.
    ctx->sys_group = session.make_group(u"system");

    // Wide numbers are copied into the slot, wherever they come from.
    ShrDecimal price;
    std::ignore = shr_dec_from_text(&price, u"12.50");
    OBDATA decimal = ob_node(ob_dup_dec(ctx, &price), OB_NEW_POINTER, OB_DEC);
    ot_set_return_val(ctx, &decimal);
    EXPECT_EQ(result.node.slot.flags, RT_SLOT_RETURNED);
    EXPECT_EQ(decimal.value, 0u);
    // Stays bound to the return slot, so the checks below see each later result through it.
    const OBDATA& node = rtReturnValGet(ctx)->node;
    EXPECT_EQ(node.data, result.room);
    EXPECT_EQ(shr_dec_to_text(*node.decimal), u"12.50");
    EXPECT_EQ(node.flags, OB_NEW_POINTER);
    EXPECT_EQ(node.slot.group, OB_NO_GROUP);

    // Has no data behind it, yet the result must point to a zero that can be read.
    OBDATA null_double = ob_node(nullptr, OB_NEW_POINTER | OB_NULL, OB_DOUBLE);
    ot_set_return_val(ctx, &null_double);
    EXPECT_TRUE(node.is_null());
    EXPECT_EQ(*node.number, 0.0);

    // Text is handed over.
    OBDATA text = string(u"text");
    ot_set_return_val(ctx, &text);
    EXPECT_EQ(text.text, nullptr);
    EXPECT_EQ(std::u16string(node.text), u"text");
    // The slot owns the text now, and the next result would overwrite the pointer.
    rtDataFree(ctx, &result.node);

    // Or copied, when the function returns what it may only read.
    text = string(u"lent");
    text.flags |= OB_REF_READONLY;
    ot_set_return_val(ctx, &text);
    EXPECT_NE(node.text, text.text);
    EXPECT_EQ(std::u16string(node.text), u"lent");
    EXPECT_EQ(node.flags, OB_NEW_POINTER);
    rtDataFree(ctx, &result.node);
    ob_free_memory(ctx, text.text);

    // Classes are read in the current group, enumerated values in that of the system types.
    OBDATA instance = ob_node(nullptr, OB_NEW_POINTER | OB_NULL, 0x8001);
    ot_set_return_val(ctx, &instance);
    EXPECT_EQ(node.slot.group, group->id);
    OBDATA alignment = ob_node(2, OB_NEW_ENUM, 0x4005);
    ot_set_return_val(ctx, &alignment);
    EXPECT_EQ(node.slot.group, ctx->sys_group->id);
    EXPECT_EQ(node.value, 2u);

    ot_set_return_null(ctx, OB_STRING);
    EXPECT_TRUE(node.is_null());
    EXPECT_EQ(node.type, OB_STRING);
    EXPECT_EQ(result.node.slot.flags, RT_SLOT_RETURNED);
    // Clearing the flag is what distinguishes a function without a result from one that returned
    // null.
    ot_no_return_val(ctx);
    EXPECT_EQ(result.node.slot.flags, 0);
    EXPECT_EQ(node.type, OB_VOID);
}

} // namespace
