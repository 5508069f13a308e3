/*
 * Exercises the pool that keeps constants as bytes in one growing block and names them by their
 * offset. A new pool starts with a filler text of seven spaces, so the first constant added lands
 * at 16; a pool read from storage starts with the stored text instead. The tests cover growth, the
 * sharing of equal texts, the checking of offsets and the reading of stored pools.
 */
#include "support/bare_session.h"
#include "support/library_file.h"

#include <cstring>

namespace {

uint32_t add(COB_THIS* ctx, OB_CONPOOL* pool, OB_CONST_KIND kind, const Bytes& bytes) {
    return ob_add_const_data(ctx, pool, bytes.data(), kind, 1, static_cast<uint32_t>(bytes.size()));
}

} // namespace

TEST(Constants, GrowByWholeSteps) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    // A pool of 24 bytes, filled to the last one, and what a constant of `size` bytes makes of it.
    struct {
        uint32_t size;
        uint32_t capacity;
    } const cases[] = {{4, 32}, {7, 32}, {8, 40}, {15, 40}, {16, 48}, {100, 128}};
    for (const auto& c : cases) {
        OB_CONPOOL* const pool = ob_init_conpool(ctx, 8, SHR_BASE_POOL);
        // Seven spaces and the closing zero are eight characters of two bytes.
        EXPECT_EQ(pool->used, 16u);
        EXPECT_EQ(pool->capacity, 24u);
        EXPECT_EQ(ob_add_const_text(ctx, pool, u"       "), 0u);
        EXPECT_EQ(add(ctx, pool, OB_CONST_U16, Bytes(7)), 16u);
        EXPECT_EQ(pool->capacity, 24u);
        // The constant of 7 bytes ended at 23; this fills the last byte by hand, so that the next
        // constant has to make the pool grow.
        pool->used = 24;
        // The capacity becomes the next multiple of 8 above the need, even when the need is a
        // multiple itself: 24 + 7 = 31 gives 32, but 24 + 8 = 32 gives 40.
        EXPECT_EQ(add(ctx, pool, OB_CONST_U16, Bytes(c.size)), 24u);
        EXPECT_EQ(pool->capacity, c.capacity) << c.size;
        ob_del_conpool(ctx, pool);
    }
}

TEST(Constants, StayReadableWhileThePoolGrows) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_CONPOOL* const pool = ob_init_conpool(ctx, 0, SHR_BASE_POOL);
    const uint32_t name = ob_add_const_text(ctx, pool, u"name");
    const char16_t* const held = ob_pool_text(pool, name);
    const char16_t* const filler = ob_pool_text(pool, 0);
    for (uint32_t i = 0; i < 10'000; ++i)
        EXPECT_NE(ob_add_const_data(ctx, pool, &i, OB_CONST_U32, 1, sizeof i), OB_NO_CONST);
    // The pool has moved to a larger block by now, yet pointers handed out earlier must still be
    // readable.
    EXPECT_EQ(std::u16string(held), u"name");
    EXPECT_EQ(std::u16string(filler), u"       ");
    EXPECT_NE(held, ob_pool_text(pool, name));
    EXPECT_EQ(ob_add_const_text(ctx, pool, held), name);
    EXPECT_LT(session.live_blocks(), 30u);

    // One that can't be had leaves the pool as it is.
    const uint32_t used = pool->used;
    EXPECT_EQ(ob_add_const_data(ctx, pool, held, OB_CONST_WORDS, 1, 0x7FFFFFFF), OB_NO_CONST);
    EXPECT_EQ(ob_add_const_data(ctx, pool, held, OB_CONST_WORDS, 0x10000, 4), OB_NO_CONST);
    EXPECT_EQ(pool->used, used);
    ob_del_conpool(ctx, pool);
}

TEST(Constants, AreSharedOnlyWhenEqualByteForByte) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_CONPOOL* const pool = ob_init_conpool(ctx, 50, SHR_BASE_POOL);
    const uint32_t text = ob_add_const_text(ctx, pool, u"a");
    const uint32_t empty = ob_add_const_text(ctx, pool, u"");
    const uint32_t blob = add(ctx, pool, OB_CONST_TEXT, {2, 0, 0, 0, 'a', 'b'});
    EXPECT_NE(add(ctx, pool, OB_CONST_TEXT, {2, 0, 0, 0, 'a', 'c'}), blob);
    // The empty text begins with the same zero bytes but is shorter, so the length has to be
    // compared too.
    EXPECT_NE(add(ctx, pool, OB_CONST_TEXT, {0, 0, 0, 0}), empty); // an empty blob
    EXPECT_EQ(add(ctx, pool, OB_CONST_TEXT, {2, 0, 0, 0, 'a', 'b'}), blob);
    EXPECT_EQ(add(ctx, pool, OB_CONST_TEXT, {'a', 0, 0, 0}), text);

    const uint32_t number = add(ctx, pool, OB_CONST_U16, {1, 0});
    // Equal numbers get separate places, unlike equal texts.
    EXPECT_NE(add(ctx, pool, OB_CONST_U16, {1, 0}), number);
    ob_del_conpool(ctx, pool);
}

TEST(Constants, ReferencesAreChecked) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_CONPOOL* const pool = ob_init_conpool(ctx, 50, SHR_BASE_POOL);
    const uint32_t number = add(ctx, pool, OB_CONST_DOUBLE, Bytes(8, 0xFF)); // 16 to 24
    EXPECT_EQ(ob_checked_const(pool, number | OB_GROUP_CONST, 8), ob_pool_data(pool, 16));
    EXPECT_EQ(ob_checked_const(pool, number, 9), nullptr);
    EXPECT_EQ(ob_checked_const(pool, 25, 0), nullptr);
    // In 32 bits 20 + 0xFFFFFFFF wraps round to 19, which would seem to lie inside the pool.
    EXPECT_EQ(ob_checked_const(pool, 20, 0xFFFFFFFF), nullptr);
    EXPECT_EQ(ob_checked_text(pool, 14), ob_pool_text(pool, 14));
    // 13 is odd, 16 and 22 meet no closing zero before the end at 24, and the last two begin at
    // the end or far beyond it. Offset 14 above is valid: it's the filler's own zero, an empty
    // text.
    for (const uint32_t reference : {13u, 16u, 22u, 24u, 0x7FFFFFFEu})
        EXPECT_EQ(ob_checked_text(pool, reference), nullptr) << reference;
    EXPECT_EQ(ob_texts_end(pool), 16u);
    ob_del_conpool(ctx, pool);
}

TEST(Constants, OlderStoredFormsAreRead) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    using Reader = OB_CONPOOL* (*)(COB_THIS * ctx, uint32_t growth, ShrSubpool subpool);
    // The first two forms give the byte lengths of text and mapping, then both parts. They differ
    // in the mapping's order: offset, kind, count in the first, and kind, offset, count in the
    // second. The third has text only.
    struct {
        Reader read;
        std::string_view bytes;
        uint32_t mapping_used;
    } const cases[] = {
        {ob_const_read, "0400000008000000410000000201000003000500", 8},
        {ob_const_read_chg, "0400000008000000410000000300020100000500", 8},
        {ob_old_const_read, "0400000041000000", 0},
    };
    for (const auto& c : cases) {
        const Bytes bytes = from_hex(c.bytes);
        // Every shorter piece of the entry must be refused, wherever it breaks off.
        for (size_t size = 0; size < bytes.size(); ++size) {
            const OpenEntry entry(ctx, std::span(bytes).first(size));
            EXPECT_EQ(c.read(ctx, 0, SHR_BASE_POOL), nullptr);
        }
        const OpenEntry entry(ctx, bytes);
        OB_CONPOOL* const pool = c.read(ctx, 0, SHR_BASE_POOL);
        ASSERT_NE(pool, nullptr);
        EXPECT_TRUE(entry.is_read());
        EXPECT_EQ(std::u16string(ob_pool_text(pool, 0)), u"A");
        ASSERT_EQ(pool->mapping_used, c.mapping_used);
        if (pool->mapping_used) {
            EXPECT_EQ(pool->mapping[0].offset, 0x102u);
            EXPECT_EQ(pool->mapping[0].kind, 3);
            EXPECT_EQ(pool->mapping[0].count, 5);
        }
        // What was read is never looked through for equal text.
        EXPECT_EQ(ob_add_const_text(ctx, pool, u"A"), 4u);
        ob_del_conpool(ctx, pool);
    }
}
