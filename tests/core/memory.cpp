#include "api/kxmodules.h"
#include "core/context/obmemory.h"
#include "core/values/ottext.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"
#include "support/bare_session.h"

#include <cstring>

TEST(Memory, CopiesBelongToTheirCaller) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const ShrDecimal decimal = shr_dec_from_longlong(12345);
    const ShrDateTime moment = shr_datetime_set(2024, 2, 29, 23, 59, 58, 999999);
    const double number = -0.5;
    const int64_t longlong = INT64_MIN;

    char16_t* const text = ob_dup_string(ctx, u"日本 and more");
    ShrDecimal* const decimal_copy = ob_dup_dec(ctx, &decimal);
    ShrDateTime* const moment_copy = ob_dup_time(ctx, &moment);
    double* const number_copy = ob_dup_double(ctx, &number);
    int64_t* const longlong_copy = ob_dup_longlong(ctx, &longlong);
    EXPECT_EQ(std::u16string(text), u"日本 and more");
    EXPECT_EQ(shr_dec_compare(*decimal_copy, decimal), 0);
    EXPECT_EQ(std::memcmp(moment_copy, &moment, sizeof moment), 0);
    EXPECT_EQ(*number_copy, number);
    EXPECT_EQ(*longlong_copy, longlong);

    OB_BLOB* blob = ob_alloc_blob(ctx, 3);
    std::memcpy(blob->bytes(), "\0ab", 3);
    OB_BLOB* const blob_copy = ob_dup_blob(ctx, blob);
    blob = ob_realloc_blob(ctx, blob, 100'000);
    EXPECT_EQ(blob->size, 100'000u);
    EXPECT_EQ(blob_copy->size, 3u);
    EXPECT_EQ(std::memcmp(blob->bytes(), "\0ab", 3), 0);
    EXPECT_EQ(std::memcmp(blob_copy->bytes(), "\0ab", 3), 0);

    for (void* block : std::initializer_list<void*>{text, decimal_copy, moment_copy, number_copy,
                                                    longlong_copy, blob, blob_copy, nullptr})
        ob_free_memory(ctx, block);
}

TEST(Memory, SizesDontWrap) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(ob_alloc_blob(ctx, UINT32_MAX), nullptr);
    EXPECT_EQ(ob_alloc_blob(ctx, UINT32_MAX - 4), nullptr);
    EXPECT_EQ(ob_alloc_string(ctx, 0x80000001), nullptr);

    OB_BLOB* const blob = ob_alloc_blob(ctx, 1);
    char16_t* const text = ob_dup_string(ctx, u"kept");
    EXPECT_EQ(ob_realloc_blob(ctx, blob, UINT32_MAX), nullptr);
    EXPECT_EQ(ob_realloc_string(ctx, text, 0x80000001), nullptr);
    EXPECT_EQ(blob->size, 1u);
    EXPECT_EQ(std::u16string(text), u"kept");
    ob_free_memory(ctx, blob);
    ob_free_memory(ctx, text);
}

TEST(Memory, LogsBlocksAndCountsLvalues) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const ShrSubpool lvalues = shr_subpool_create(ctx->heap);
    obFreeSubpoolDebug(ctx, std::exchange(ctx->lvalue_subpool, lvalues));
    const int32_t before = ob_lvalue_allocations();

    session.keep_log(OB_LOG_MEMORY);
    session.keep_log(OB_LOG_LVALUES);
    OB_BLOB* const empty = ob_alloc_blob(ctx, 0);
    char16_t* const name = ob_dup_string_in_subpool(ctx, u"name", ctx->session_subpool);
    ob_free_memory(ctx, name);
    ASSERT_EQ(session.log_lines.size(), 4u);
    EXPECT_TRUE(session.log_lines[0].starts_with(u"Allocation  : SP = "));
    EXPECT_TRUE(session.log_lines[0].ends_with(u", Len =      5"));
    EXPECT_EQ(session.log_lines[1], shr_format(u"Lvalue subpool count = %ld", before + 1));
    EXPECT_TRUE(session.log_lines[2].starts_with(u"Allocation  : SP =    0, Addr = 0"));
    EXPECT_TRUE(session.log_lines[3].starts_with(u"Free        :            Addr = 0"));
    EXPECT_EQ(empty->size, 0u);

    obAllocDebug(ctx, name, 10, lvalues); // recorded only
    EXPECT_EQ(ob_lvalue_allocations(), before + 2);
    obFreeSubpoolDebug(ctx, lvalues);
    EXPECT_EQ(ob_lvalue_allocations(), 0);
    ctx->lvalue_subpool = shr_subpool_create(ctx->heap);
}

TEST(Memory, MapsOnlyAsciiLetters) {
    struct {
        char16_t* (*map)(char16_t*);
        const char16_t* text;
        const char16_t* expected;
    } const cases[] = {
        {rt_wcs_upper, u"abcXyz[`{\u00E9ａ", u"ABCXYZ[`{\u00E9ａ"},
        {rt_wcs_lower, u"ABCxYZ[@{\u00C9Ａ", u"abcxyz[@{\u00C9Ａ"},
        {[](char16_t* text) { return rt_wcs_lower_n(text, 2), text; }, u"ABC", u"abC"},
        {[](char16_t* text) { return rt_wcs_upper_n(text, 9), text; }, u"abc", u"ABC"},
        {rt_wcs_upper, u"", u""},
    };
    for (const auto& row : cases) {
        std::u16string text = row.text;
        EXPECT_EQ(std::u16string(row.map(text.data())), row.expected);
    }
}

TEST(Memory, KnowsDoubleByteCharacters) {
    struct {
        const char16_t* text;
        uint32_t lead;
        uint32_t katakana;
    } const cases[] = {
        {u"A", 0, 0},      {u"", 0, 0},       {u"日", 1, 0},     {u"\uFF60", 0, 0},
        {u"\uFF61", 0, 1}, {u"\uFF9F", 0, 1}, {u"\uFFA0", 0, 0}, {u"\u00E9", 0, 0},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(rt_is_dbcs_lead_char(row.text), row.lead) << shr_to_utf8(row.text);
        EXPECT_EQ(rt_is_halfwidth_katakana(row.text), row.katakana) << shr_to_utf8(row.text);
    }
    EXPECT_EQ(rt_is_halfwidth_katakana(nullptr), 0u);
}

TEST(Memory, TurnsCharArraysIntoStrings) {
    BareSession session;
    OBDATA node;
    ot_create_chararray_from_string(session.ctx, u"text", &node);
    EXPECT_EQ(ob_convert_chararray_to_string(session.ctx, &node), 1u);
    EXPECT_EQ(std::u16string(node.text), u"text");
    EXPECT_EQ(node.flags, 0x0D00);
    EXPECT_EQ(node.type, OB_STRING);
    EXPECT_EQ(ob_convert_chararray_to_string(session.ctx, &node), 0u);
    ob_free_memory(session.ctx, node.text);
}
