/*
 * Checks the conversions between text, character arrays and blobs, and the joining of texts and of
 * blobs. The functions return new memory in most cases, which take() copies into a standard string
 * and frees, so a result can be compared in one expression. Arrays are read cell by cell through
 * characters() and freed with ot_free_array. Failure shows as a null result in some functions and
 * as an empty text or a single zero byte in others, and the tests keep these apart.
 */
#include "api/kxmodules.h"
#include "core/values/ottext.h"

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "shr/text/shr_text.h"
#include "support/bare_session.h"

namespace {

class Text : public testing::Test {
protected:
    BareSession session;
    COB_THIS* ctx = session.ctx;

    // The contents of a new text or blob, which is freed.
    std::u16string take(char16_t* text) {
        EXPECT_NE(text, nullptr);
        std::u16string contents = text ? text : u"";
        ob_free_memory(ctx, text);
        return contents;
    }
    std::string take(OB_BLOB* blob) {
        EXPECT_NE(blob, nullptr);
        if (!blob)
            return "";
        // The length comes from the blob, so zero bytes inside it are kept.
        std::string contents(blob->bytes(), blob->bytes() + blob->size);
        ob_free_memory(ctx, blob);
        return contents;
    }
    // The caller owns the blob and frees it, directly or through take().
    OB_BLOB* blob(std::string_view bytes) {
        OB_BLOB* blob = ob_alloc_blob(ctx, static_cast<uint32_t>(bytes.size()));
        std::copy(bytes.begin(), bytes.end(), blob->bytes());
        return blob;
    }
    // Reads the cells in order and checks that each is a character stored as a word. Zero cells
    // are kept in the result, so padding can be compared too.
    std::u16string characters(const OB_NARRAY* array) {
        std::u16string text;
        for (uint32_t i = 0; i < array->used(); ++i) {
            const OBDATA& cell = *ob_narray_cell(array, i);
            EXPECT_EQ(cell.type, OB_CHAR);
            EXPECT_EQ(cell.storage(), OB_KIND_WORD);
            text += static_cast<char16_t>(cell.value);
        }
        return text;
    }
};

TEST_F(Text, CharactersBecomeArraysAndTextAgain) {
    for (const char16_t* text : {u"", u"a", u"more than ten characters"}) {
        OBDATA array;
        ot_create_chararray_from_string(ctx, text, &array);
        EXPECT_EQ(array.flags, OB_NEW_ARRAY);
        EXPECT_EQ(array.type, OB_CHAR);
        // The array has no cell for the terminator: an empty text gives no cells, u"a" gives one.
        EXPECT_EQ(characters(array.array), text);
        EXPECT_EQ(take(ot_get_string_from_chararray(ctx, array.array)), text);
        ot_free_array(ctx, &array);
    }
    OBDATA array;
    // Null text gives an empty array, not a null one, so it has to be freed as well.
    ot_create_chararray_from_string(ctx, nullptr, &array);
    EXPECT_EQ(array.array->used(), 0u);
    ot_free_array(ctx, &array);

    // The text ends where the characters do.
    ot_create_chararray_from_string(ctx, u"ab c", &array);
    // Cell 2 is the space. With 0 in its place the text is ab, and the c behind it is dropped.
    ob_narray_cell(array.array, 2)->value = 0;
    EXPECT_EQ(take(ot_get_string_from_chararray(ctx, array.array)), u"ab");
    ot_free_array(ctx, &array);

    EXPECT_EQ(take(ot_get_string_from_chararray(ctx, nullptr)), u"");
    EXPECT_EQ(take(ot_get_string_from_char(ctx, u'x')), u"x");
    EXPECT_EQ(take(ot_get_string_from_char(ctx, 0)), u"");
}

TEST_F(Text, BoundedArraysAreFilledUp) {
    // Bounds are inclusive: 1 to 5 makes five cells. abc is followed by two zeros, abcdefg is cut
    // after e, and null text gives only zeros.
    const struct {
        const char16_t* text;
        OB_BOUNDS bounds;
        std::u16string characters;
    } cases[] = {
        {u"abc", {1, 5}, {u'a', u'b', u'c', 0, 0}},
        {u"abcdefg", {1, 5}, u"abcde"},
        {u"ab", {-1, 0}, u"ab"},
        {nullptr, {1, 2}, {0, 0}},
    };
    for (const auto& c : cases) {
        OBDATA array;
        ot_create_bounded_chararray_from_string(ctx, c.text, &c.bounds, &array);
        ASSERT_NE(array.array, nullptr);
        EXPECT_EQ(characters(array.array), c.characters);
        ot_free_array(ctx, &array);
    }

    // The first pair ends before it starts. The second spans 2^32 cells, a count that becomes 0 in
    // 32 bits. Both leave a null cell with no array to free.
    for (const OB_BOUNDS impossible : {OB_BOUNDS{2, 1}, OB_BOUNDS{INT32_MIN, INT32_MAX}}) {
        OBDATA array;
        ot_create_bounded_chararray_from_string(ctx, u"abc", &impossible, &array);
        EXPECT_EQ(array.array, nullptr);
        EXPECT_TRUE(array.is_null());
    }
}

TEST_F(Text, Joins) {
    EXPECT_EQ(take(ot_string_cat(ctx, u"ab", u"cde")), u"abcde");
    EXPECT_EQ(take(ot_string_cat(ctx, u"", u"")), u"");
    EXPECT_EQ(take(ot_string_cat(ctx, nullptr, u"abc")), u"abc");
    EXPECT_EQ(take(ot_string_cat(ctx, u"abc", nullptr)), u"abc");
    // One null side counts as empty text, but two give null rather than an empty text.
    EXPECT_EQ(ot_string_cat(ctx, nullptr, nullptr), nullptr);

    // The length is given because a view made from the literal alone would end before the zero
    // byte.
    OB_BLOB* a = blob({"a\0", 2});
    OB_BLOB* b = blob("bc");
    EXPECT_EQ(take(ot_binary_cat(ctx, a, b)), std::string("a\0bc", 4));
    // Joining copies the bytes, so both sources still belong to the test.
    ob_free_memory(ctx, a);
    ob_free_memory(ctx, b);

    // Together they are too long, whatever 32 bits make of the sum.
    const OB_BLOB half = {0x7FFFFFFF};
    const OB_BLOB whole = {0xFFFFFFFF};
    const OB_BLOB one = {1};
    // These blobs are only a size with no bytes behind it, so they must be refused before anything
    // is copied. 0xFFFFFFFF + 1 would be 0 in 32 bits.
    EXPECT_EQ(ot_binary_cat(ctx, &half, &one), nullptr);
    EXPECT_EQ(ot_binary_cat(ctx, &whole, &one), nullptr);
}

TEST_F(Text, EncodesTextAsBytes) {
    using namespace std::string_literals;
    // The bytes for ANSI are the Shift-JIS form of the character. A byte order mark at the start
    // isn't swapped for OT_UTF16BE, though the letters after it are. Text without a form in the
    // encoding, and an unknown encoding, give one zero byte.
    const struct {
        const char16_t* text;
        uint32_t encoding;
        std::string bytes;
        std::string terminator;
    } cases[] = {
        {u"a日", OT_ANSI, "a\x93\xFA", "\0"s},
        {u"a日", OT_UTF16LE, "a\0\xE5\x65"s, "\0\0"s},
        {u"a日", OT_UTF8, "a\xE6\x97\xA5", "\0"s},
        {u"a日", OT_UTF16BE, "\0a\x65\xE5"s, "\0\0"s},
        {u"\xFEFF"
         u"a",
         OT_UTF16BE, "\xFF\xFE\0a"s, "\0\0"s},
        {u"", OT_UTF16BE, "", "\0\0"s},
        {u"😀", OT_ANSI, "\0"s, ""}, // has no form there
        {u"abc", 9, "\0"s, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(shr_to_utf8(c.text) + " in " + std::to_string(c.encoding));
        EXPECT_EQ(take(ot_string_to_binary(ctx, c.text, c.encoding, 0)), c.bytes);
        // The last argument asks for a terminator, which is as wide as the encoding's unit: two
        // bytes for UTF-16, otherwise one. A failed conversion gets none.
        EXPECT_EQ(take(ot_string_to_binary(ctx, c.text, c.encoding, 1)), c.bytes + c.terminator);
    }

    char16_t marked[] = u"\xFEFF"
                        u"ab";
    // Works in place: 0x0061 becomes 0x6100, while the mark at the start stays as it is.
    EXPECT_EQ(ot_swap_utf16_bytes(marked), 0);
    EXPECT_EQ(std::u16string(marked), u"\xFEFF\x6100\x6200");
    EXPECT_EQ(ot_swap_utf16_bytes(nullptr), -1);
}

TEST_F(Text, AnyValueAsBytes) {
    OBDATA bytes = ob_node(nullptr, OB_NEW_ARRAY, OB_BYTE);
    bytes.array = ot_array_create_unbounded(ctx, ob_class_key(OB_NO_GROUP, OB_BYTE), 0);
    // Only the low byte of each cell counts: 0x141, 0x142 and 0x143 give 0x41, 0x42 and 0x43,
    // which is ABC.
    for (uint32_t i = 0; i < 3; ++i)
        ot_array_index(ctx, bytes.array, i)->value = 0x141 + i;
    EXPECT_EQ(take(ot_any_to_binary(ctx, &bytes)), "ABC");
    // The same array is refused once its cell says that it holds characters.
    bytes.type = OB_CHAR;
    EXPECT_EQ(ot_any_to_binary(ctx, &bytes), nullptr);
    ot_free_array(ctx, &bytes);

    char16_t text[] = u"ab";
    OBDATA string = ob_node(text, OB_NEW_POINTER, OB_STRING);
    // Text gives its UTF-16 bytes without the terminator, so two characters make four bytes.
    EXPECT_EQ(take(ot_any_to_binary(ctx, &string)), std::string("a\0b\0", 4));
    string.flags |= OB_NULL;
    EXPECT_EQ(ot_any_to_binary(ctx, &string), nullptr);

    OBDATA binary = ob_node(blob("abc"), OB_NEW_POINTER, OB_BINARY);
    // A blob comes back itself, not as a copy, so it is freed only once.
    EXPECT_EQ(ot_any_to_binary(ctx, &binary), binary.blob);
    EXPECT_EQ(take(binary.blob), "abc");
    OBDATA number = ob_node(5, OB_NEW_LONG, OB_LONG);
    EXPECT_EQ(ot_any_to_binary(ctx, &number), nullptr);
    EXPECT_EQ(ot_bytearray_to_binary(ctx, nullptr), nullptr);
}

} // namespace
