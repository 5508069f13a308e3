/*
 * Tests arrays directly through the engine's functions, without compiling a script: sizes and
 * bounds, subscripts, growth, refused items, emptying, and the form that arrays take in a constant
 * pool. Each test opens a bare session and frees the arrays it makes in it. Two ways of counting
 * meet here: ot_array_index starts at 0, while ob_array_index takes items from 1.
 */
#include "api/kxmodules.h"
#include "core/context/objapi.h"
#include "support/bare_session.h"
#include "support/script_values.h"

#include <algorithm>

namespace {

// Puts a space after every four bytes but none at the end, so the bytes 1, 0, 0, 0, 2 give
// "01000000 02".
std::string hex(const uint8_t* bytes, uint32_t size) {
    std::string text;
    for (uint32_t i = 0; i < size; i++) {
        constexpr char DIGITS[] = "0123456789ABCDEF";
        text += i % 4 == 0 && i > 0 ? " " : "";
        text += {DIGITS[bytes[i] >> 4], DIGITS[bytes[i] & 15]};
    }
    return text;
}

TEST(Arrays, DeclarationsTellTheirSizeAndBounds) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    // Kind 0 is an array without bounds, which has length 0 but can still be made. With kind 1,
    // length 0 means bounds that can't be used: an upper bound below the lower one, or a number of
    // items that 32 bits can't hold. Both the full range of a long and 65536 times 65536 come to
    // 2^32. In the text a lower bound of 1 is left out.
    const struct {
        uint32_t kind;
        std::vector<OB_BOUNDS> bounds;
        uint32_t length;
        const char16_t* text;
    } cases[] = {
        {0, {}, 0, u"[]"},
        {1, {}, 1, u"[]"},
        {1, {{1, 5}}, 5, u"[5]"},
        {1, {{1, 3}, {1, 2}}, 6, u"[3, 2]"},
        {1, {{0, 4}, {1, 3}}, 15, u"[0 TO 4, 3]"},
        {1, {{-3, -1}}, 3, u"[-3 TO -1]"},
        {1, {{2, 1}}, 0, u"[2 TO 1]"},
        {1, {{INT32_MIN, INT32_MAX}}, 0, u"[-2147483648 TO 2147483647]"},
        {1, {{1, 65536}, {1, 65536}}, 0, u"[65536, 65536]"},
    };
    for (const auto& [kind, bounds, length, text] : cases) {
        SCOPED_TRACE(shr_to_utf8(text));
        const auto dimensions = static_cast<uint32_t>(bounds.size());
        // The bounds lie behind the definition in the same memory, so there is room for two, the
        // most that a case has. The array of bytes needs the alignment of the structure that is
        // put into it.
        alignas(OB_ARRAYDEF) uint8_t room[sizeof(OB_ARRAYDEF) + 2 * sizeof(OB_BOUNDS)] = {};
        auto* definition = reinterpret_cast<OB_ARRAYDEF*>(room);
        definition->flags = ot_type_node_flags(ctx, built_in(OB_LONG));
        ob_set_arraydef(ctx, definition, dimensions, kind, bounds.data());
        EXPECT_EQ(ob_get_array_len(ctx, definition), length);

        // The caller owns the text and has to free it through the session.
        char16_t* shown = ob_format_array_bounds(ctx, dimensions, bounds.data(), kind == 0);
        EXPECT_EQ(std::u16string(shown), text);
        ob_free_memory(ctx, shown);

        // This copy is made without a session, which is why shr_mem_delete frees it and not
        // ob_free_memory.
        OB_ARRAYDEF* copy = nullptr;
        ASSERT_EQ(ob_dup_arraydef_global(definition, &copy), KX_OK);
        EXPECT_EQ(ot_get_arraydef_varinfo(ctx, copy), 0u);
        // The copy comes without type information, as the line before checks, so the flags are put
        // back before an array is made from it.
        copy->flags = definition->flags;
        OB_NARRAY* array = ob_init_array(ctx, copy, nullptr, OB_LONG, true);
        shr_mem_delete(copy);
        // Bounds of length 0 have to be refused with null, except for the array without bounds.
        EXPECT_EQ(array != nullptr, kind == 0 || length > 0) << "bounds that make no array";
        if (array) {
            // The definition is already deleted here, so the array must not depend on it.
            EXPECT_EQ(ot_array_num_items(ctx, array), length);
            ob_free_array_nodes(ctx, array);
        }
    }
}

// For bounds 1 to 3 and 0 to 1 the index is (first - 1) + 3 * second, counted from 0. Subscripts
// {3, 1} thus give 2 + 3 = 5, the last of six items.
TEST(Arrays, TheFirstSubscriptVariesFastest) {
    BareSession session;
    const OB_BOUNDS bounds[] = {{1, 3}, {0, 1}};
    const struct {
        int32_t subscripts[2];
        uint32_t index;
    } cases[] = {{{1, 0}, 0}, {{2, 0}, 1}, {{1, 1}, 3}, {{3, 1}, 5}};
    OB_NARRAY* array = ot_array_create_bounded(session.ctx, 6, built_in(OB_INT), 0, 2, bounds);
    for (const auto& [subscripts, index] : cases)
        EXPECT_EQ(ob_array_get_index_from_subs(session.ctx, array, subscripts), index);
    ob_free_array_nodes(session.ctx, array);

    array = make_array(session.ctx, OB_INT, "{1 2 3}");
    const int32_t third = 3;
    // One subscript is passed by its address, as a list of length one. Item 3 has index 2.
    EXPECT_EQ(ob_array_get_index_from_subs(session.ctx, array, &third), 2u);
    ob_free_array_nodes(session.ctx, array);
}

// Callers may hold a pointer to an element while others are added, so growth must not move what is
// already there.
TEST(Arrays, ElementsStayWhereTheyAreWhileTheArrayGrows) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_NARRAY* array = ot_array_create_unbounded(ctx, built_in(OB_STRING), 0);
    // Index 25 counts from 0, so asking for it makes 26 elements at once.
    const OBDATA* element = ot_array_index(ctx, array, 25);
    EXPECT_EQ(array->used(), 26u);
    EXPECT_EQ(array->dynamic->numBlocks, 3u);
    // The elements that were skipped have to be empty strings, not null or unset.
    for (uint32_t i = 0; i < 26; i++)
        EXPECT_EQ(show(ctx, *ot_array_index(ctx, array, i)), "\"\"");

    for (uint32_t i = 26; i < 5000; i++)
        ASSERT_NE(ot_array_index(ctx, array, i), nullptr);
    // Compares addresses, not values: the array has grown to 5000 elements and the old one still
    // lies in its place.
    EXPECT_EQ(ot_array_index(ctx, array, 25), element);

    // Its elements have 4 bytes, a size other than that of the string array. The copy has to
    // return 0 and leave the target empty.
    OB_DYNARRAY* other = ob_dynarray_create(ctx, ctx->lvalue_subpool, sizeof(uint32_t), nullptr, nullptr);
    EXPECT_EQ(ob_dynarray_copy(ctx, other, array->dynamic), 0u) << "elements of another size";
    EXPECT_EQ(other->usedSize, 0u);
    ob_dynarray_free(ctx, other);
    ob_free_array_nodes(ctx, array);
}

TEST(Arrays, ItemsThatNoArrayHasAreRefused) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    for (const bool bounded : {true, false}) {
        OB_NARRAY* array = make_array(ctx, OB_LONG, "{1 2 3}", bounded);
        // 0 lies below the first item, and the two others are far beyond any array. Each has to
        // give null, for arrays with and without bounds.
        for (const uint32_t item : {0u, 0x80000000u, UINT32_MAX})
            EXPECT_EQ(ob_array_index(ctx, array, item, nullptr), nullptr) << item;
        // Item 4 is just past the end. It is only refused with bounds, because an array without
        // them may grow.
        if (bounded) {
            EXPECT_EQ(ob_array_index(ctx, array, 4, nullptr), nullptr);
        }
        // A refused item must not have changed or enlarged the array.
        EXPECT_EQ(show(ctx, array), "{1 2 3}");
        ob_free_array_nodes(ctx, array);
    }
}

TEST(Arrays, EmptiedArraysFreeTheirData) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const struct {
        uint16_t type;
        const char* values;
        const char* fresh;
    } cases[] = {
        {OB_STRING, "{\"a\" null \"b\"}", "{\"\" \"\" \"\"}"},
        {OB_DEC, "{1.5 2.5}", "{0.00 0.00}"},
        {OB_LONG, "{1 null}", "{0 0}"},
    };
    // Resetting gives each element the initial value of its type, also where it was null, and
    // keeps their number. Removing the data keeps the number only with bounds; an array without
    // them ends up with no elements.
    for (const auto& [type, values, fresh] : cases) {
        for (const bool bounded : {true, false}) {
            OB_NARRAY* array = make_array(ctx, type, values, bounded);
            ot_reset_array_items(ctx, array);
            EXPECT_EQ(show(ctx, array), fresh);
            ob_remove_array_data(ctx, array, 1);
            EXPECT_EQ(show(ctx, array), bounded ? fresh : "{}");
            EXPECT_EQ(ob_array_varinfo_nullval(ctx, array), 1u);
            ob_free_array_nodes(ctx, array);
        }
    }
}

// Arrays in a constant pool: the bytes that libraries hold, and what comes back from them.
class StoredArrays : public testing::Test {
protected:
    struct Case {
        uint16_t type;
        const char* values;
        bool bounded;
        const char* bytes;
    };
    // The bytes are written the way hex() shows them, with capitals and in groups of four. They
    // are a stored format, so a difference means that existing libraries would be read
    // differently.
    static constexpr Case CASES[] = {
        {OB_LONG, "{1 -2}", true,
         "FFFF0200 0000001C 02000000 08000100 00000000 00000000 00000000 01000000 " // header
         "01000000 02000000 "                                                       // bounds
         "01000000 001C0200 FEFFFFFF 001C0200"},
        {OB_STRING, "{\"a\" \"\" null}", false,
         "FFFF0600 0100000C 03000000 08000100 00000000 00000000 00000000 01000000 "
         "01000000 03000000 "
         "14000080 00100600 18000080 00100600 00000000 010C0600"},
        {OB_DOUBLE, "{}", false,
         "FFFF0400 0100000C 00000000 08000100 00000000 00000000 00000000 01000000 "
         "01000000 00000000"},
    };

    // The node of a new array's constant, the last one in the pool of a new group.
    OBDATA store(BareSession& session, const Case& c) {
        // A new group has a pool of its own, so nothing follows the constant and its size is all
        // that lies from its start to the end of the pool.
        group = session.make_group(u"g");
        OBDATA node = ob_node(make_array(session.ctx, c.type, c.values, c.bounded), OB_NEW_ARRAY, c.type);
        EXPECT_EQ(ob_convert_array_to_const(session.ctx, group, &node), 1u);
        EXPECT_EQ(node.storage(), OB_KIND_CONSTANT);
        // Points straight into the pool, so the tests can damage the stored bytes in place. It
        // holds only as long as the session of this call and its pool stay as they are.
        record = ob_pool_data(group->pool, static_cast<uint32_t>(node.value));
        // The reference carries the group bit, which has to go before it can serve as an offset.
        size = group->pool->used - (node.value & ~OB_GROUP_CONST);
        return node;
    }

    OB_GROUP* group = nullptr;
    uint8_t* record = nullptr;
    uint32_t size = 0;
};

TEST_F(StoredArrays, ComeBackFromTheirBytes) {
    for (const Case& c : CASES) {
        // The session lives for one case only; store() sets group, record and size anew for the
        // next.
        BareSession session;
        OBDATA node = store(session, c);
        EXPECT_EQ(hex(record, size), c.bytes);

        ASSERT_EQ(ob_array_from_const(session.ctx, &node, group->id, true), 1u);
        EXPECT_EQ(node.flags, OB_NEW_ARRAY);
        EXPECT_EQ(ot_is_array_unbounded(session.ctx, node.array), !c.bounded);
        EXPECT_EQ(show(session.ctx, node.array), c.values);
        ot_free_array(session.ctx, &node);
    }
}

// No damage may crash the reader. Changed bytes may still give a readable array, but a constant
// that is cut short has to be refused.
TEST_F(StoredArrays, AreRefusedOrHarmlessWhenDamaged) {
    for (const Case& c : CASES) {
        BareSession session;
        const OBDATA stored = store(session, c);
        // Works on a copy of the node, so each attempt starts from the same reference. An array
        // that was read is freed at once, and a refusal must leave the node as it was.
        const auto read = [&] {
            OBDATA node = stored;
            const uint32_t read = ob_array_from_const(session.ctx, &node, group->id, true);
            if (read)
                ot_free_array(session.ctx, &node);
            else
                EXPECT_EQ(node.value, stored.value);
            return read;
        };
        for (uint32_t i = 0; i < size; i++) {
            // The patterns change single low and high bits as well as the whole byte. Applying the
            // same one again restores the byte, so only one is wrong at a time.
            for (const uint8_t flip : {0x01, 0x02, 0x10, 0x80, 0xFF}) {
                record[i] ^= flip;
                read();
                record[i] ^= flip;
            }
        }
        // Takes one byte from the end of the pool at a time until nothing of the constant is left.
        // The bytes aren't put back, so this has to come after the flips.
        for (; size > 0; size--) {
            group->pool->used--;
            EXPECT_EQ(read(), 0u) << "cut to " << size - 1;
        }
    }
}

// An array inside an any can't be stored. The conversion returns 0 and the node keeps its array,
// which the test then still has to free.
TEST_F(StoredArrays, StayAliveWhenTheyHaveNoConstantForm) {
    BareSession session;
    group = session.make_group(u"g");
    OBDATA node = ob_node(make_array(session.ctx, OB_ANY, "{\"a\" {1 2}}"), OB_NEW_ARRAY, OB_ANY);
    EXPECT_EQ(ob_convert_array_to_const(session.ctx, group, &node), 0u);
    EXPECT_EQ(show(session.ctx, node), "{\"a\" {1 2}}");
    ot_free_array(session.ctx, &node);
}

// The array has bounds 0 to 2 but is stored without any elements. Reading it back has to supply
// three empty strings from the bounds alone.
TEST_F(StoredArrays, WithoutElementsStartWithInitialValues) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    group = session.make_group(u"g");
    const OB_BOUNDS bounds = {0, 2};
    OB_NARRAY* declared =
        ob_narray_create_static(ctx, ctx->lvalue_subpool, 0, built_in(OB_STRING), sizeof(OBDATA), 1, &bounds,
                                OB_NEW_POINTER, false, true, nullptr);
    OBDATA node = ob_node(declared, OB_NEW_ARRAY, OB_STRING);
    ASSERT_EQ(ob_convert_array_to_const(ctx, group, &node), 1u);
    ASSERT_EQ(ob_array_from_const(ctx, &node, group->id, true), 1u);
    EXPECT_EQ(show(ctx, node), "{\"\" \"\" \"\"}");
    ot_free_array(ctx, &node);
}

} // namespace
