/*
 * Checks how values change their type: by the matrix of conversions, by the getters that read a
 * cell as some number, and by the rules for which types go together in arithmetic and
 * declarations. Tables give values as text; make() turns such a text into a cell and show() turns
 * a cell back, so an expected result can be compared as a string. Cells with data outside
 * themselves own that data, so the tests free sources and results separately.
 */
#include "api/kxmodules.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"
#include "support/type_library.h"

#include <cmath>
#include <limits>

namespace {

std::string number_text(double value, int digits) {
    char text[40];
    // The shortest form within the given digits, without trailing zeros: the float nearest to
    // 4294967295 is 4294967296, which nine digits show as 4.2949673e+09.
    std::snprintf(text, sizeof text, "%.*g", digits, value);
    return text;
}

// A cell with a value of its own, and the value in a cell, both as text.
OBDATA make(COB_THIS* ctx, uint16_t type, const std::string& text) {
    // Reads up to the first character that isn't part of a whole number. The narrower types below
    // take its low bits: -2 becomes 65534 in 16 bits.
    const auto word = static_cast<uint64_t>(std::strtoll(text.c_str(), nullptr, 10));
    const int64_t longlong = static_cast<int64_t>(word);
    const double real = std::strtod(text.c_str(), nullptr);
    const std::u16string wide = shr_from_utf8(text);
    ShrDecimal decimal{};
    // The result is ignored because texts such as "x" aren't numbers; the decimal is used only for
    // OB_DEC.
    std::ignore = shr_dec_from_text(&decimal, wide.c_str());
    switch (type) {
    case OB_LONG:
    case OB_ULONG: return ob_node(static_cast<uint32_t>(word), OB_NEW_LONG, type);
    case OB_HANDLE: return ob_node(word, OB_NEW_HANDLE, type);
    case OB_FLOAT: return ob_node(std::bit_cast<uint32_t>(static_cast<float>(real)), OB_NEW_REAL, type);
    // From here on, types whose value lies outside the cell get a copy of their own, which
    // ot_free_out_node has to free later.
    case OB_DOUBLE: return ob_node(ob_dup_double(ctx, &real), OB_NEW_POINTER, type);
    case OB_LONGLONG: return ob_node(ob_dup_longlong(ctx, &longlong), OB_NEW_POINTER, type);
    case OB_DEC: return ob_node(ob_dup_dec(ctx, &decimal), OB_NEW_POINTER, type);
    case OB_STRING: return ob_node(ob_dup_string(ctx, wide.c_str()), OB_NEW_POINTER, type);
    case OB_CHAR: return ob_node(wide[0], OB_NEW_WORD, type);
    case OB_BYTE: return ob_node(static_cast<uint8_t>(word), OB_NEW_WORD, type);
    default: return ob_node(static_cast<uint16_t>(word), OB_NEW_WORD, type);
    }
}

std::string show(const OBDATA& node) {
    // A pointer cell without data has to be caught before the cases below, which would follow the
    // pointer.
    if (node.storage() == OB_KIND_POINTER && !node.value)
        return "none";
    switch (node.type) {
    // Bits above the type's own must be zero. -2 has to be stored as 0xFFFE; if its sign were
    // extended to 32 bits, this would show it as too wide.
    case OB_INT: return node.value >> 16 ? "too wide" : std::to_string(static_cast<int16_t>(node.value));
    case OB_LONG: return node.value >> 32 ? "too wide" : std::to_string(static_cast<int32_t>(node.value));
    // Nine digits tell any two floats apart, and 17 do the same for doubles below.
    case OB_FLOAT: return number_text(node.real(), 9);
    case OB_DOUBLE: return number_text(*node.number, 17);
    case OB_LONGLONG: return std::to_string(*node.longlong);
    case OB_DEC: return shr_to_utf8(shr_dec_to_text(*node.decimal));
    case OB_STRING: return shr_to_utf8(node.text);
    case OB_CHAR: return node.value ? std::string(1, static_cast<char>(node.value)) : "0";
    default: return std::to_string(node.value);
    }
}

uint16_t flags_of(uint16_t type) {
    // The flags a cell must have once it is converted to this type. They are written as numbers,
    // so a change in the flag constants shows up as a failure.
    switch (type) {
    case OB_LONG:
    case OB_ULONG: return 0x1D00;
    case OB_FLOAT: return 0x0900;
    case OB_DOUBLE:
    case OB_DEC:
    case OB_LONGLONG:
    case OB_STRING: return 0x0D00;
    default: return 0x0500;
    }
}

// The order here is the order of the columns in the rows below, so both have to change together.
constexpr uint16_t NUMBERS[] = {OB_INT,  OB_LONG,  OB_FLOAT,    OB_DOUBLE, OB_DEC,
                                OB_UINT, OB_ULONG, OB_LONGLONG, OB_BYTE};

// What a value becomes as each of those numbers, and what the same value becomes with its null bit set.
constexpr struct {
    uint16_t from;
    const char* value;
    // Integers keep their low bits. -70000 becomes -4464 as INT, which is -70000 + 65536, then
    // 61072 as UINT and 144 as BYTE. Fractions are cut off first: 70000.75 gives 70000 as LONG and
    // 4464 as INT. The column of the row's own type is empty.
    const char* results[std::size(NUMBERS)];
    // With the null bit set, a result that needs data outside the cell has none. Results held in
    // the cell still get a value: 0 from DOUBLE and LONGLONG, but the usual number from the other
    // types, DEC included.
    const char* nulls[std::size(NUMBERS)];
} NUMBER_ROWS[] = {
    {OB_INT,
     "-2",
     {"", "-2", "-2", "-2", "-2", "65534", "4294967294", "-2", "254"},
     {"", "-2", "-2", "none", "none", "65534", "4294967294", "none", "254"}},
    {OB_LONG,
     "-70000",
     {"-4464", "", "-70000", "-70000", "-70000", "61072", "4294897296", "-70000", "144"},
     {"-4464", "", "-70000", "none", "none", "61072", "4294897296", "none", "144"}},
    {OB_FLOAT,
     "-2.75",
     {"-2", "-2", "", "-2.75", "-2.75", "65534", "4294967294", "-2", "254"},
     {"-2", "-2", "", "none", "none", "65534", "4294967294", "none", "254"}},
    {OB_DOUBLE,
     "70000.75",
     {"4464", "70000", "70000.75", "", "70000.75", "4464", "70000", "70000", "112"},
     {"0", "0", "0", "", "none", "0", "0", "none", "0"}},
    {OB_DEC,
     "-70000.75",
     {"-4464", "-70000", "-70000.75", "-70000.75", "", "61072", "4294897296", "-70000", "144"},
     {"-4464", "-70000", "-70000.75", "none", "", "61072", "4294897296", "none", "144"}},
    {OB_UINT,
     "65535",
     {"-1", "65535", "65535", "65535", "65535", "", "65535", "65535", "255"},
     {"-1", "65535", "65535", "none", "none", "", "65535", "none", "255"}},
    {OB_ULONG,
     "4294967295",
     {"-1", "-1", "4.2949673e+09", "4294967295", "4294967295", "65535", "", "4294967295", "255"},
     {"-1", "-1", "4.2949673e+09", "none", "none", "65535", "", "none", "255"}},
    {OB_LONGLONG,
     "-4294967298",
     {"-2", "-2", "-4.2949673e+09", "-4294967298", "-4294967298", "65534", "4294967294", "", "254"},
     {"0", "0", "0", "none", "none", "0", "0", "", "0"}},
    {OB_BYTE,
     "200",
     {"200", "200", "200", "200", "200", "200", "200", "200", ""},
     {"200", "200", "200", "none", "none", "200", "200", "none", ""}},
};

struct Expected {
    uint16_t from;
    uint16_t to;
    const char* value;
    const char* result;
    // What show() gives when the source has its null bit set.
    const char* null;
};

// All cells of the matrix that aren't empty.
std::vector<Expected> expected_cells() {
    // Besides the numbers, STRING and CHAR convert into each other, and eight types have a cell
    // that leads to themselves.
    std::vector<Expected> cells = {
        {OB_STRING, OB_CHAR, "text", "t", "0"}, {OB_CHAR, OB_STRING, "x", "x", "none"},
        {OB_BINARY, OB_BINARY, "5", "5", "5"},  {OB_DATE, OB_DATE, "5", "5", "5"},
        {OB_TIME, OB_TIME, "5", "5", "5"},      {OB_DATETIME, OB_DATETIME, "5", "5", "5"},
        {OB_CURSOR, OB_CURSOR, "5", "5", "5"},  {OB_PROC, OB_PROC, "5", "5", "5"},
        {OB_BASIC, OB_BASIC, "5", "5", "5"},    {OB_HANDLE, OB_HANDLE, "5", "5", "5"},
    };
    for (const auto& row : NUMBER_ROWS) {
        for (size_t i = 0; i < std::size(NUMBERS); ++i) {
            // Skips the empty column: the numbers have no conversion to their own type, and the
            // matrix must hold null there.
            if (NUMBERS[i] != row.from)
                cells.push_back({row.from, NUMBERS[i], row.value, row.results[i], row.nulls[i]});
        }
    }
    return cells;
}

TEST(Conversion, MatrixHasItsCellsAndNoOthers) {
    // Indexed by the type numbers themselves, as the matrix is. Comparing all pairs finds a
    // missing conversion as well as one too many.
    bool expected[OB_VALUE_TYPES][OB_VALUE_TYPES] = {};
    for (const Expected& cell : expected_cells())
        expected[cell.from][cell.to] = true;
    for (int from = 0; from < OB_VALUE_TYPES; ++from) {
        for (int to = 0; to < OB_VALUE_TYPES; ++to)
            EXPECT_EQ(ot_conversions[from][to] != nullptr, expected[from][to]) << from << " to " << to;
    }
}

TEST(Conversion, MatrixConvertsValueFlagsAndType) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    for (const Expected& cell : expected_cells()) {
        for (const uint16_t null : {uint16_t{0}, OB_NULL}) {
            SCOPED_TRACE(testing::Message() << cell.from << " to " << cell.to << (null ? ", null" : ""));
            OBDATA source = make(ctx, cell.from, cell.value);
            // A conversion to the same type has to leave the flags alone; any other sets those of
            // the new type. The null bit is kept in both cases.
            const uint16_t flags = cell.from == cell.to ? source.flags : flags_of(cell.to);
            // Copies the cell but not its data, so the source can still be freed once the
            // conversion has overwritten the copy.
            OBDATA node = source;
            node.flags |= null;
            // An arbitrary mark: the conversion must not touch this field.
            node.declared = 0x12345678;

            ASSERT_EQ(ot_conversions[cell.from][cell.to](ctx, &node), 1u);
            EXPECT_EQ(show(node), null ? cell.null : cell.result);
            EXPECT_EQ(node.flags, flags | null);
            EXPECT_EQ(node.type, cell.to);
            EXPECT_EQ(node.declared, 0x12345678u);

            // After a conversion to another type the node has data of its own. For the same type
            // it still holds the source's value, which must not be freed twice.
            if (cell.from != cell.to)
                ot_free_out_node(ctx, &node);
            ot_free_out_node(ctx, &source);
        }
    }
}

TEST(Conversion, CharactersAndTheEmptyString) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    OBDATA empty = make(ctx, OB_STRING, "");
    OBDATA node = empty;
    ot_conversions[OB_STRING][OB_CHAR](ctx, &node);
    // An empty string has no first character and gives 0. Back again, 0 becomes an empty string
    // and not a null pointer.
    EXPECT_EQ(node.value, 0u);
    ot_conversions[OB_CHAR][OB_STRING](ctx, &node);
    EXPECT_EQ(node.text[0], 0);

    // To an array of its characters and back.
    ot_free_out_node(ctx, &node);
    OBDATA text = make(ctx, OB_STRING, "text");
    node = text;
    // An array of characters has the type CHAR; only its flags tell it from a single character.
    ASSERT_EQ(ot_chararray_node_from_string(ctx, &node), 1u);
    EXPECT_EQ(node.flags, OB_NEW_ARRAY);
    EXPECT_EQ(node.type, OB_CHAR);
    // Keeps hold of the array, since the next conversion overwrites the node and doesn't free what
    // was there.
    OBDATA array = node;
    ASSERT_EQ(ot_string_node_from_chararray(ctx, &node), 1u);
    EXPECT_EQ(node.flags, OB_NEW_POINTER);
    EXPECT_EQ(show(node), "text");
    // Four cells with data of their own: the new string, the array and the two strings they began
    // with.
    for (OBDATA* used : {&node, &array, &text, &empty})
        ot_free_out_node(ctx, used);

    // A null array becomes a null string without data, not an empty one.
    OBDATA null = ob_node(nullptr, OB_NEW_ARRAY | OB_NULL, OB_CHAR);
    ASSERT_EQ(ot_string_node_from_chararray(ctx, &null), 1u);
    EXPECT_EQ(null.flags, OB_NEW_POINTER | OB_NULL);
    EXPECT_EQ(null.value, 0u);
}

TEST(Conversion, GettersReadEveryType) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    const struct {
        uint16_t type;
        const char* value;
        // The columns give what each getter returns for the row's value. Narrow getters keep the
        // low bits, so the LONGLONG 4294967298, which is 2^32 + 2, reads as 2. Reals lose their
        // fraction towards zero, as -1.5 gives -1. BOOL is read only by the int getter, and STRING
        // and ANY give 0 throughout, even for the text 12.
        int32_t as_int;
        uint32_t as_uint;
        uint32_t as_byte;
        int32_t as_long;
        uint32_t as_ulong;
        int64_t as_longlong;
        double as_double;
        const char* as_dec;
    } rows[] = {
        {OB_INT, "-2", -2, 65534, 254, -2, 4294967294, -2, -2, "-2"},
        {OB_BOOL, "1", 1, 0, 0, 0, 0, 0, 0, "0"},
        {OB_UINT, "65535", -1, 65535, 255, 65535, 65535, 65535, 65535, "65535"},
        {OB_BYTE, "200", 200, 200, 200, 200, 200, 200, 200, "200"},
        {OB_LONG, "-70000", -4464, 61072, 144, -70000, 4294897296, -70000, -70000, "-70000"},
        {OB_ULONG, "4294967295", -1, 65535, 255, -1, 4294967295, 4294967295, 4294967295, "4294967295"},
        {OB_HANDLE, "-4294967298", -2, 65534, 254, -2, 4294967294, -4294967298, -4294967298, "-4294967298"},
        {OB_LONGLONG, "4294967298", 2, 2, 2, 2, 2, 4294967298, 4294967298, "4294967298"},
        {OB_FLOAT, "-1.5", -1, 65535, 255, -1, 4294967295, -1, -1.5, "-1.5"},
        {OB_DOUBLE, "70000.75", 4464, 4464, 112, 70000, 70000, 70000, 70000.75, "70000.75"},
        {OB_DEC, "70000.75", 4464, 4464, 112, 70000, 70000, 70000, 70000.75, "70000.75"},
        {OB_STRING, "12", 0, 0, 0, 0, 0, 0, 0, "0"},
        {OB_ANY, "12", 0, 0, 0, 0, 0, 0, 0, "0"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.type);
        OBDATA node = make(ctx, row.type, row.value);
        EXPECT_EQ(ot_get_int_value(ctx, &node), row.as_int);
        EXPECT_EQ(ot_get_uint_value(ctx, &node), row.as_uint);
        EXPECT_EQ(ot_get_byte_value(ctx, &node), row.as_byte);
        EXPECT_EQ(ot_get_long_value(ctx, &node), row.as_long);
        EXPECT_EQ(ot_get_ulong_value(ctx, &node), row.as_ulong);
        EXPECT_EQ(ot_get_longlong_value(ctx, &node), row.as_longlong);
        // Differs from the longlong getter only for ULONG, whose 32 bits are taken as signed:
        // 4294967295 gives -1.
        EXPECT_EQ(ot_get_longptr_value(ctx, &node), row.type == OB_ULONG ? row.as_long : row.as_longlong);
        EXPECT_EQ(ot_get_double_value(ctx, &node), row.as_double);
        EXPECT_EQ(ot_get_float_value(ctx, &node), static_cast<float>(row.as_double));
        // The decimal is allocated for the caller, who has to free it.
        ShrDecimal* decimal = ot_get_dec_value(ctx, &node);
        EXPECT_EQ(shr_to_utf8(shr_dec_to_text(*decimal)), row.as_dec);
        ob_free_memory(ctx, decimal);

        // Of null values only those in the cell itself are read.
        node.flags |= OB_NULL;
        // The null bit alone doesn't hide a value in the cell, which is still read as before. A
        // value outside the cell gives 0, and the decimal getter gives null for both kinds.
        const bool out_of_line = ob_type_info(row.type).is_out_of_line();
        EXPECT_EQ(ot_get_long_value(ctx, &node), out_of_line ? 0 : row.as_long);
        EXPECT_EQ(ot_get_dec_value(ctx, &node), nullptr);
        // The bit has to go again, since the conversion below is expected to give the full value.
        node.flags &= ~OB_NULL;

        // Must come last: it frees the cell's data as it reads it, which is why the loop never
        // calls ot_free_out_node.
        EXPECT_EQ(ot_convert_to_long(ctx, &node), row.as_long);
        EXPECT_EQ(node.value, 0u); // and its data is gone
    }
}

TEST(Conversion, RealsBeyondIntegersGiveTheLowestOne) {
    // The first value is just one more than the largest integer of 64 bits. Too large, too small,
    // infinite and not a number all give the same result.
    for (const double value : {0x1p63, -0x1p64, 1e300, double{INFINITY}, double{NAN}})
        EXPECT_EQ(ot_truncate(value), INT64_MIN) << value;
    // -2^63 is the lowest integer itself, so here the result is exact and not a sign of overflow.
    EXPECT_EQ(ot_truncate(-0x1p63), INT64_MIN);
    // The largest double below 2^63 is 2^63 - 1024, which still converts exactly.
    EXPECT_EQ(ot_truncate(std::nextafter(0x1p63, 0)), 0x7FFFFFFFFFFFFC00);
    EXPECT_EQ(ot_truncate(-1.9), -1);

    BareSession session;
    OBDATA huge = make(session.ctx, OB_DOUBLE, "1e300");
    // 1e300 first becomes the lowest 64-bit integer, whose low 32 bits are all zero, hence 0.
    EXPECT_EQ(ot_get_long_value(session.ctx, &huge), 0);
    ot_free_out_node(session.ctx, &huge);
}

TEST(Conversion, ArithmeticHasACommonType) {
    const struct {
        // Integers up to LONG meet in LONG, even two BYTEs, while two ULONGs stay ULONG. FLOAT
        // wins over DEC, and DOUBLE over DEC and HANDLE; DEC wins over LONGLONG. STRING, ANY and
        // OB_NO_CLASS give way to the other type. The key 0x407C gives way to INT but wins over
        // DOUBLE and ANY.
        uint16_t a, b, result;
    } pairs[] = {
        {OB_INT, OB_INT, OB_LONG},
        {OB_INT, OB_LONG, OB_LONG},
        {OB_LONG, OB_INT, OB_LONG},
        {OB_LONG, OB_BYTE, OB_LONG},
        {OB_BYTE, OB_BYTE, OB_LONG},
        {OB_UINT, OB_LONG, OB_LONG},
        {OB_ULONG, OB_ULONG, OB_ULONG},
        {OB_FLOAT, OB_DEC, OB_FLOAT},
        {OB_DEC, OB_FLOAT, OB_FLOAT},
        {OB_FLOAT, OB_HANDLE, OB_FLOAT},
        {OB_DEC, OB_DOUBLE, OB_DOUBLE},
        {OB_DOUBLE, OB_STRING, OB_DOUBLE},
        {OB_DEC, OB_LONGLONG, OB_DEC},
        {OB_LONGLONG, OB_DEC, OB_DEC},
        {OB_LONGLONG, OB_UINT, OB_LONGLONG},
        {OB_HANDLE, OB_DOUBLE, OB_DOUBLE},
        {OB_HANDLE, OB_INT, OB_HANDLE},
        {OB_STRING, OB_INT, OB_INT},
        {OB_ANY, OB_DATE, OB_DATE},
        {OB_DATE, OB_ANY, OB_DATE},
        {0x407C, OB_INT, OB_INT},
        {OB_DOUBLE, 0x407C, 0x407C},
        {0x407C, OB_ANY, 0x407C},
        {OB_NO_CLASS, OB_INT, OB_INT},
    };
    for (const auto& pair : pairs)
        EXPECT_EQ(ot_math_type_convert(pair.a, pair.b), pair.result) << pair.a << " and " << pair.b;
}

TEST(Conversion, DeclarationsAcceptWhatFits) {
    const struct {
        uint16_t target;
        bool target_array;
        uint16_t source;
        bool source_array;
        // Numbers fit one another, and ANY fits on both sides, even with an array as its source. A
        // STRING and an array of CHAR fit both ways, but an array of STRING doesn't take a single
        // CHAR. Two arrays are compared by their elements. OB_NO_CLASS is found before the arrays
        // are compared: the last row gives OT_NO_CLASS and not OT_ONE_IS_ARRAY.
        OT_VERDICT verdict;
    } cases[] = {
        {OB_INT, false, OB_DEC, false, OT_FITS},
        {OB_INT, false, OB_ANY, false, OT_FITS},
        {OB_INT, false, OB_STRING, false, OT_TYPES_DIFFER},
        {OB_INT, false, OB_BOOL, false, OT_TYPES_DIFFER},
        {OB_ANY, false, OB_BINARY, false, OT_FITS},
        {OB_BOOL, false, OB_BOOL, false, OT_FITS},
        {OB_BOOL, false, OB_INT, false, OT_TYPES_DIFFER},
        {OB_BINARY, false, 0x407C, false, OT_TYPES_DIFFER},
        {0x407C, false, OB_LONG, false, OT_TYPES_DIFFER},
        {OB_STRING, false, OB_CHAR, false, OT_FITS},
        {OB_CHAR, false, OB_STRING, false, OT_FITS},
        {OB_DATE, false, OB_DATETIME, false, OT_TYPES_DIFFER},
        {OB_DATE, false, OB_STRING, false, OT_TYPES_DIFFER},
        {OB_CHAR, true, OB_STRING, false, OT_FITS},
        {OB_STRING, false, OB_CHAR, true, OT_FITS},
        {OB_STRING, true, OB_CHAR, false, OT_ONE_IS_ARRAY},
        {OB_ANY, false, OB_INT, true, OT_FITS},
        {OB_INT, true, OB_INT, false, OT_ONE_IS_ARRAY},
        {OB_STRING, true, OB_CHAR, true, OT_FITS},
        {OB_LONG, true, OB_INT, true, OT_FITS},
        {OB_LONG, true, OB_STRING, true, OT_ELEMENTS_DIFFER},
        {OB_NO_CLASS, false, OB_INT, false, OT_NO_CLASS},
        {OB_INT, true, OB_NO_CLASS, false, OT_NO_CLASS},
    };
    BareSession session;
    for (const auto& c : cases) {
        // Starts with a value that isn't a valid answer, so the 0 checked below must have been
        // written by the call.
        uint32_t conversion = 99;
        EXPECT_EQ(ot_check_types(session.ctx, nullptr, c.target, c.target_array, nullptr, c.source,
                                 c.source_array, &conversion),
                  c.verdict)
            << c.target << " from " << c.source;
        EXPECT_EQ(conversion, 0u);
    }
}

TEST(Conversion, ClassesFitTheirAncestors) {
    TypeLibrary session(TypeLibrary::TYPES);
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"main");
    OB_GROUP* other = session.make_group(u"other");
    const uint16_t main = session.declare_class(group, u"main", classes::window);
    // The other group has its own key for the same class, so keys from different groups can't be
    // compared as numbers.
    const uint16_t seen_from_other = session.refer_to(other, group, main);
    const struct {
        uint16_t target;
        uint16_t source;
        OT_VERDICT verdict;
        // 1 when the source descends from the target, so a main goes into a window, and 2 for the
        // opposite direction, which fits as well. It is 0 for classes that aren't related and for
        // ANY.
        uint32_t conversion;
    } cases[] = {
        {classes::window, main, OT_FITS, 1},
        {main, classes::window, OT_FITS, 2},
        {classes::menu, main, OT_TYPES_DIFFER, 0},
        {main, OB_ANY, OT_FITS, 0},
    };
    for (const auto& c : cases) {
        uint32_t conversion = 99;
        EXPECT_EQ(ot_check_types(ctx, group, c.target, false, group, c.source, false, &conversion), c.verdict)
            << c.target << " from " << c.source;
        EXPECT_EQ(conversion, c.conversion);
    }

    // Equal means the same class, whatever key each group has for it. An ancestor isn't equal, nor
    // is a value type, but a value type equals itself across groups.
    EXPECT_EQ(ot_class_ref_eq(ctx, group, main, other, seen_from_other), 1u);
    EXPECT_EQ(ot_class_ref_eq(ctx, group, main, group, classes::window), 0u);
    EXPECT_EQ(ot_class_ref_eq(ctx, group, main, group, OB_LONG), 0u);
    EXPECT_EQ(ot_class_ref_eq(ctx, group, OB_LONG, other, OB_LONG), 1u);
}

} // namespace
