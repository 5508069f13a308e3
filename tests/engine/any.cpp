// Operators, conversions and checks for values of any type.
#include "api/kxmodules.h"
#include "engine/operators/otany.h"
#include "support/pcode.h"
#include "support/typed_values.h"

namespace {

using Binary = uint32_t (*)(COB_THIS*, OBDATA*, OBDATA*, OBDATA*);
using Unary = uint32_t (*)(COB_THIS*, OBDATA*, OBDATA*);

// Operands and expected results are written as short texts, turned into engine values, run through
// the operators for values of any type, and read back as text with the error number behind it.
// Most tests are tables of such cases that run in one session, so each case has to take its error
// and free its values before the next one starts. The later tests run short programs of opcodes
// instead and also check that no memory blocks are left. The tables pin down result types, nulls,
// overflow and the error numbers as much as the values.
class Any : public testing::Test {
protected:
    PcodeSession session;
    COB_THIS* ctx = session.ctx;

    // "long 5", "string null", "char {'a' 'b'}".
    OBDATA value(const std::string& written) {
        // The first word names the type and the rest is the value. The word null and a leading
        // brace are looked at before the type, so no case can have the text "null" or a text that
        // begins with a brace.
        const size_t blank = written.find(' ');
        const uint16_t type = ot_type_srch(shr_from_utf8(written.substr(0, blank)).c_str());
        const std::string rest = written.substr(blank + 1);
        if (rest == "null")
            return null_value(type);
        if (rest[0] == '{')
            return ob_node(make_array(ctx, type, rest), OB_NEW_ARRAY, type);
        switch (type) {
        case OB_FLOAT: return real(std::stof(rest));
        case OB_DOUBLE: return number(ctx, std::stod(rest));
        case OB_LONGLONG: return longlong(ctx, std::stoll(rest));
        case OB_DEC: return decimal(ctx, shr_from_utf8(rest).c_str());
        case OB_STRING: return text(ctx, shr_from_utf8(rest).c_str());
        case OB_BINARY: return blob(ctx, rest);
        case OB_CHAR: return word(type, rest[0]);
        case OB_DATE:
        case OB_TIME:
        // The three types share one notation and keep what they need of it. The year, month,
        // minute and second are fixed, so "datetime 1 10 500000" is half a second after ten on the
        // first.
        case OB_DATETIME: { // day of a month, hour, microsecond
            uint32_t day, hour, microsecond;
            std::istringstream(rest) >> day >> hour >> microsecond;
            const ShrDateTime moment = shr_datetime_set(2000, 1, day, hour, 0, 0, microsecond);
            // The node gets a copy on the engine's heap, since the local moment is gone when this
            // returns.
            return data(type, ob_dup_time(ctx, &moment));
        }
        default: return word(type, std::stoll(rest));
        }
    }

    // The result, which is freed, and behind it the error if there was one.
    std::string outcome(OBDATA& result) {
        // The text is made before the node is freed. Taking the error also clears it, so that it
        // can't be charged to the next case.
        std::string told = result.type == OB_VOID ? "nothing" : tell(result);
        ot_free_out_node(ctx, &result);
        const uint32_t error = rt_take_error(ctx);
        return error ? told + " " + std::to_string(error) : told;
    }

    struct Case {
        Binary operation;
        const char* left;
        const char* right;
        const char* expected;
    };
    void check(std::initializer_list<Case> cases) {
        for (const Case& c : cases) {
            // The result starts out as void, so an operator that fails without giving a value is
            // told as "nothing".
            OBDATA left = value(c.left), right = value(c.right), result = ob_node(nullptr, 0, OB_VOID);
            EXPECT_EQ(c.operation(ctx, &result, &left, &right), 1u);
            const std::string told = outcome(result);
            EXPECT_EQ(told, c.expected) << c.left << ", " << c.right;
            // An operator that gives a result has used up operands such as strings and blobs. One
            // that gives nothing, or refuses an array with 20529, has left them to the caller.
            const bool was_used = !told.starts_with("nothing") && !told.ends_with("20529");
            for (OBDATA* operand : {&left, &right}) {
                // Arrays and numbers are left to the caller even after success, so they are freed
                // here in either case. Freeing a string that was used up would free it twice.
                const bool stays = operand->is_array() || ot_type_attr(operand->type) == OT_ATTR_NUMBER;
                if (stays || !was_used) // anything else that is left counts as a leak
                    ot_free_out_node(ctx, operand);
            }
        }
    }

    // The text is copied before the error is taken, because taking it clears what is pending. The
    // second name is searched for behind the first, so the order of the operands in the message
    // counts.
    bool error_names(std::u16string_view first, std::u16string_view second) {
        const std::u16string message(rt_pending_error_text(ctx));
        rt_take_error(ctx);
        const size_t at = message.find(first);
        return at != message.npos && message.find(second, at + first.size()) != message.npos;
    }
};

// Whole numbers wrap within their result type without an error, as 2147483647 plus 1 does, while a
// real that overflows gives inf with 20525. A division of whole numbers gives a double, so 7 / 2
// is 3.5. A null operand wins over a zero divisor: null / 0 is null and no error. The remainder
// takes the sign of the dividend, and the smallest number modulo -1 has to give 0, where a plain
// C++ division would overflow.
TEST_F(Any, TwoNumbersAreComputedInTheirCommonType) {
    // Minimum and maximum show the common type too: long -1 and ulong 1 meet as longlong, so -1
    // stays the smaller. With equal decimals the second is returned, which the scale of 2.00
    // reveals. Between a character and a string, the winner keeps its own type.
    check({
        {ot_add_any, "int 2", "int 3", "long 5"},
        {ot_add_any, "int -1", "byte 3", "long 2"},
        {ot_add_any, "long 2147483647", "long 1", "long -2147483648"},
        {ot_add_any, "real 1.5", "longptr 2", "real 3.500000"},
        {ot_add_any, "longptr 1", "real 1.5", "real 2.500000"},
        {ot_add_any, "longptr 0", "ulong 4294967295", "longptr -1"},
        {ot_add_any, "dec 1.25", "longlong 10000000000", "decimal 10000000001.25"},
        {ot_add_any, "dec null", "int 1", "decimal null"},
        {ot_sub_any, "int 1", "double 0.5", "double 0.500000"},
        {ot_mul_any, "longlong 4294967296", "int -2", "longlong -8589934592"},
        {ot_mul_any, "longptr 2", "int -2", "longlong -4"},
        {ot_mul_any, "real 3e38", "real 2", "real inf 20525"},
        {ot_div_any, "int 7", "int 2", "double 3.500000"},
        {ot_div_any, "long 7", "int 0", "double 0.000000 20501"},
        {ot_div_any, "dec 1", "dec 0", "decimal 0.00 20501"},
        {ot_div_any, "long null", "int 0", "double null"},
        {ot_pow_any, "long 7", "long 2", "double 49.000000"},
        {ot_pow_any, "int 2", "int -1", "double 0.500000"},
        {ot_pow_any, "longlong 2", "long 40", "longlong 1099511627776"},
        {ot_pow_any, "double -8", "double 0.5", "double 0.000000 20527"},
        {ot_pow_any, "double -8", "double 3", "double -512.000000"},
        {ot_pow_any, "real 1e30", "int 2", "real inf 20525"},
        {ot_mod_any, "long -7", "long 2", "long -1"},
        {ot_mod_any, "long 7", "long 0", "long null 20501"},
        {ot_mod_any, "long -2147483648", "int -1", "long 0"},
        {ot_mod_any, "longlong -9223372036854775808", "int -1", "longlong 0"},
        {ot_mod_any, "dec 7", "dec 0", "decimal null 20501"},
        {ot_min_any, "long -1", "ulong 1", "longlong -1"},
        {ot_max_any, "dec 2.0", "dec 2.00", "decimal 2.00"},
        {ot_max_any, "string a", "string b", "string b"},
        {ot_min_any, "char a", "string b", "character a"},
        {ot_max_any, "string null", "string b", "string null"},
        {ot_min_any, "string a", "int 1", "nothing 20540"},
        {ot_max_any, "blob a", "blob b", "nothing 20540"},
        {ot_sub_any, "string a", "string b", "nothing 20540"},
        {ot_add_any, "long {1}", "long 1", "nothing 20529"},
    });

    // The largest double is finite, yet as a result it is reported as an overflow. Just the error
    // is compared, as the digits would be long.
    OBDATA largest = value("double 1.7976931348623157e308"), zero = value("int 0"), result;
    ot_add_any(ctx, &result, &largest, &zero);
    EXPECT_TRUE(outcome(result).ends_with(" 20525"));
    ot_free_out_node(ctx, &largest);
}

// A null operand makes a join null. In logic, false and null is null, but true or null is true. A
// true value may come in as -1 and leaves as 1.
TEST_F(Any, JoinsAndLogic) {
    check({
        {ot_add_any, "string ab", "string cd", "string abcd"},
        {ot_add_any, "string ab", "string null", "string null"},
        {ot_add_any, "blob abc", "blob de", "blob abcde"},
        {ot_add_any, "string ab", "char c", "string abc"},
        {ot_and_any, "boolean -1", "boolean 1", "boolean 1"},
        {ot_and_any, "boolean 0", "boolean null", "boolean null"},
        {ot_and_any, "boolean 1", "int 1", "nothing 20540"},
        {ot_or_any, "boolean 0", "boolean 1", "boolean 1"},
        {ot_or_any, "boolean 1", "boolean null", "boolean 1"},
        {ot_or_any, "boolean 1", "int 1", "nothing 20541"},
    });

    // Here the result is the same node as the left operand. When the types don't fit, the operand
    // must still be whole, since the operator can't have written a result over it before it
    // checked. The message names both types in the order of the operands.
    OBDATA left = value("string a"), right = value("int 1");
    ot_add_any(ctx, &left, &left, &right);
    EXPECT_TRUE(error_names(u"string", u"integer"));
    EXPECT_EQ(outcome(left), "string a");
}

// Negation and absolute value move to a wider type where the result needs it: the absolute value
// of int -32768 is long 32768, and that of the smallest longlong becomes a decimal. Increment
// keeps the operand's type instead, so int 32767 wraps to -32768.
TEST_F(Any, OneOperandIsComputedWhereItsResultFits) {
    // The increment works in place, unlike the other operators here. The operand is moved into the
    // result and a plain 0 is left behind, so that the loop can free both nodes without freeing a
    // value twice.
    constexpr Unary increment = [](COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
        *result = std::exchange(*operand, word(OB_INT, 0));
        return ot_incr_any(ctx, result);
    };
    const struct {
        Unary operation;
        const char* operand;
        const char* expected;
    } cases[] = {
        {ot_neg_any, "uint 1", "long -1"},
        {ot_neg_any, "longptr 5", "longlong -5"},
        {ot_neg_any, "dec null", "decimal null"},
        {ot_neg_any, "string a", "nothing 20541"},
        {ot_abs_any, "int -32768", "long 32768"},
        {ot_abs_any, "longlong -9223372036854775808", "decimal 9223372036854775808"},
        {ot_abs_any, "long {1}", "nothing 20529"},
        {ot_ceiling_any, "dec 12345678901234567890.2", "decimal 12345678901234567891"},
        {ot_ceiling_any, "double -1.5", "double -1.000000"},
        {ot_not_any, "boolean -1", "boolean 0"},
        {ot_not_any, "int 0", "nothing 20541"},
        {increment, "int 32767", "integer -32768"},
        {increment, "dec 1.5", "decimal 2.5"},
        {increment, "double null", "double null"},
        {increment, "string null", "string null"},
        {increment, "string a", "string a 20541"},
    };
    for (const auto& c : cases) {
        OBDATA operand = value(c.operand), result = ob_node(nullptr, 0, OB_VOID);
        EXPECT_EQ(c.operation(ctx, &result, &operand), 1u);
        EXPECT_EQ(outcome(result), c.expected) << c.operand;
        // These operators don't use up their operand, so it is freed here, also after an error.
        ot_free_out_node(ctx, &operand);
    }
}

// Numbers compare by value across signs and sizes, so ulong 1 is greater than long -1. Texts are
// ordered without regard to case, so apple comes before Banana, but they are equal only if the
// case matches. Dates ignore the hour and times ignore the day: 11 o'clock on the first is later
// than 10 o'clock on the second. Booleans and blobs can be equal or not but have no order. An
// array of characters compares as the string it spells, and other arrays can be tested for
// equality alone.
TEST_F(Any, Comparisons) {
    check({
        {ot_eq_any, "int 3", "double 3", "boolean 1"},
        {ot_gt_any, "ulong 1", "long -1", "boolean 1"},
        {ot_lt_any, "longptr -4294967296", "long 1", "boolean 1"},
        {ot_ge_any, "dec 2.50", "int 2", "boolean 1"},
        {ot_ne_any, "double nan", "double nan", "boolean 1"},
        {ot_le_any, "double nan", "int 1", "boolean 0"},
        {ot_lt_any, "string apple", "string Banana", "boolean 1"},
        {ot_eq_any, "string a", "string A", "boolean 0"},
        {ot_eq_any, "string null", "string a", "boolean null"},
        {ot_eq_any, "string abc", "char a", "boolean 0"},
        {ot_gt_any, "char b", "string az", "boolean 1"},
        {ot_eq_any, "blob ab", "blob abc", "boolean 0"},
        {ot_ne_any, "blob ab", "blob ab", "boolean 0"},
        {ot_eq_any, "date 1 10 0", "date 1 11 0", "boolean 1"},
        {ot_gt_any, "time 1 11 0", "time 2 10 0", "boolean 1"},
        {ot_lt_any, "datetime 1 10 0", "datetime 1 11 0", "boolean 1"},
        {ot_gt_any, "datetime 2 10 0", "datetime 1 11 0", "boolean 1"},
        {ot_lt_any, "datetime 1 10 0", "datetime 1 10 500000", "boolean 1"},
        {ot_eq_any, "date 1 0 0", "datetime 1 0 0", "nothing 20540"},
        {ot_ne_any, "boolean 1", "boolean 0", "boolean 1"},
        {ot_gt_any, "boolean 1", "boolean 0", "nothing 20541"},
        {ot_le_any, "blob a", "blob b", "nothing 20541"},
        {ot_eq_any, "string 1", "int 1", "nothing 20540"},
        {ot_eq_any, "char {'a' 'b'}", "string ab", "boolean 1"},
        {ot_gt_any, "string b", "char {'a' 'b'}", "boolean 1"},
        {ot_eq_any, "char {'a'}", "int 1", "boolean 0 20529"},
        {ot_eq_any, "long {1 2}", "long {1 2}", "boolean 1"},
        {ot_ne_any, "long {1 2}", "long {1 3}", "boolean 1"},
        {ot_gt_any, "long {1 2}", "long {1 2}", "boolean 0 20529"},
        {ot_eq_any, "long {1}", "long null", "boolean null"},
    });
}

// What the opcodes use up is freed, whatever becomes of them.
TEST_F(Any, OpcodesLeaveNothingBehind) {
    // Each program begins with this: a holds the string "ab", d the double 2.9, and list an array
    // of the characters x and y. The fourth variable, never, is left unset, so that converting it
    // can be tested.
    const std::string set = R"(PUSH_LOCAL_VAR_LV a; PUSH_CONST_STRING "ab"; ASSIGN_ANY 0 any
        PUSH_LOCAL_VAR_LV d; PUSH_CONST_DOUBLE 2.9; ASSIGN_ANY 0 any
        PUSH_LOCAL_VAR_LV list; PUSH_CONST_STRING "xy"; CNV_STRING_TO_CHARARRAY 1 0; ASSIGN_ANY 0 any
        )";
    // Conversions to int cut off: 70000 keeps its low 16 bits, 70000 - 65536 = 4464, and 2.9
    // becomes 2. Adding the decimal 0.10 to 2.9 gives 3.00. A null of a known type converts to
    // null, while an unset variable and a null without a type fail, each with its own error. An
    // enum converts to its own type and to no other, and an array of characters becomes a string
    // but not a blob.
    const struct {
        const char* code;
        const char* result;
        uint32_t error = 0;
    } cases[] = {
        {"PUSH_LOCAL_VAR_LV a; PUSH_LOCAL_VAR_ANY a; PUSH_LOCAL_VAR_ANY a; ADD_ANY; ASSIGN_ANY 0 any;"
         "PUSH_LOCAL_VAR_ANY a",
         "\"abab\""},
        {"PUSH_LOCAL_VAR_ANY a; PUSH_LOCAL_VAR_ANY a; EQ_ANY", "1"},
        {"PUSH_LOCAL_VAR_ANY list; PUSH_LOCAL_VAR_ANY list; EQ_ANY", "1"},
        {"PUSH_LOCAL_VAR_ANY d; PUSH_LOCAL_VAR_ANY d; ADD_ANY; NEGATE_ANY", "-5.8"},
        {"PUSH_LOCAL_VAR_LV d; INCR_ANY 0 0; PUSH_LOCAL_VAR_ANY d", "3.9"},
        {"PUSH_LOCAL_VAR_ANY a; PUSH_LOCAL_VAR_ANY a; MAX_ANY", "\"ab\""},
        {"PUSH_LOCAL_VAR_ANY a; PUSH_LOCAL_VAR_ANY d; ADD_ANY", "", 20540},
        {"PUSH_LOCAL_VAR_ANY d; PUSH_LOCAL_VAR_ANY list; LT_ANY", "", 20529},
        {"PUSH_CONST_LONG 70000; CNV_ANY_TO_INT 1", "4464"},
        {"PUSH_LOCAL_VAR_ANY d; CNV_ANY_TO_INT 1", "2"},
        {"PUSH_LOCAL_VAR_ANY d; PUSH_CONST_DEC 0.10; CNV_ANY_TO_DEC 2; ADD_DEC", "3.00"},
        {"PUSH_NULL dec; CNV_ANY_TO_LONG 1", "null"},
        {"PUSH_LOCAL_VAR_ANY a; CNV_ANY_TO_CHAR 1", "'a'"},
        {"PUSH_LOCAL_VAR_ANY a; CNV_ANY_TO_CHAR 1; CNV_ANY_TO_STRING 1", "\"a\""},
        {"PUSH_LOCAL_VAR_ANY list; CNV_ANY_TO_STRING 1", "\"xy\""},
        {"PUSH_LOCAL_VAR_ANY a; CNV_ANY_TO_BINARY 1", "blob"},
        {"PUSH_LOCAL_VAR_ANY a; CNV_ANY_TO_INT 1", "", 20519},
        {"PUSH_LOCAL_VAR_ANY d; CNV_ANY_TO_BOOL 1", "", 20519},
        {"PUSH_LOCAL_VAR_ANY never; CNV_ANY_TO_DATE 1", "", 20591},
        {"PUSH_NULL 0; CNV_ANY_TO_LONG 1", "", 20563},
        {"PUSH_LOCAL_VAR_ANY list; CNV_ANY_TO_LONG 1", "", 20529},
        {"PUSH_LOCAL_VAR_ANY list; CNV_ANY_TO_BINARY 1", "", 20529},
        {"PUSH_CONST_ENUM 5 0x4068; CNV_ANY_TO_ENUM 1 0x4068", "5"},
        {"PUSH_CONST_ENUM 5 0x4068; CNV_ANY_TO_ENUM 1 0x404A", "", 20519},
        {"PUSH_LOCAL_VAR_ANY a; CNV_ANY_TO_OBJECT 1 0x407F", "", 20519},
    };
    for (const auto& c : cases) {
        const Outcome outcome =
            session.run("any a, any d, any list, any never", set + c.code + "; STORE_RETURN_VAL 1; RETURN");
        EXPECT_EQ(outcome.result, c.result) << c.code;
        EXPECT_EQ(outcome.error, c.error) << c.code;
        // The count of blocks has to be 0 after the failing programs as well, where operands are
        // still on the stack when the error occurs.
        EXPECT_EQ(outcome.blocks, 0) << c.code;
    }
}

TEST_F(Any, AnIgnoredConversionErrorLeavesANullOfTheDeclaredType) {
    // With errors reported to nobody the program goes on after the failed conversion.
    // ASSIGN_STRING then takes what the conversion left, so that has to be a proper null string
    // and not the long 77.
    ctx->error_policy = RT_ERRORS_TO_NOBODY;
    const Outcome outcome = session.run(
        "string s", "PUSH_LOCAL_VAR_LV s; PUSH_CONST_LONG 77; CNV_ANY_TO_STRING 1; ASSIGN_STRING 0; RETURN");
    EXPECT_EQ(outcome["s"], "null");
}

// The program is an insertion sort over values whose types differ, so GT_ANY has to find a common
// type for each pair, for example longlong with decimal or int with double.
TEST_F(Any, ArraysOfNumbersAndOfTextsAreSorted) {
    const std::string item = "; CALC_UNBOUNDED_ARRAY_BOUND; ";
    // These two pieces push the places a[j] and a[j - 1]. What follows them decides between
    // reading the element and getting it as the target of an assignment.
    const std::string at_j = "PUSH_LOCAL_VAR a; PUSH_LOCAL_VAR j" + item;
    const std::string before_j = "PUSH_LOCAL_VAR a; PUSH_LOCAL_VAR j; PUSH_CONST_LONG 1; SUB_LONG" + item;
    // The outer loop moves i up to the array's upper bound, and j starts from i. While j is above
    // 1 and a[j - 1] is greater than a[j], the two are swapped through t and j goes down by one.
    // When a pair is in order the program goes on to the next i, since everything before it is
    // sorted already. With 9000000000, 2.50, -3 and 2.25, the -3 sinks two places to the front,
    // and then 2.25 passes two larger values and stops behind it.
    const std::string sort = R"(; BUILD_UNBOUNDED_ARRAYLIST any 0x0400 4; ASSIGN_ARRAY 0
        next: PUSH_LOCAL_VAR_LV i; INCR_LONG 0 0
              PUSH_LOCAL_VAR i; PUSH_LOCAL_VAR a; UPPERBOUND 1 0; LE_LONG; JUMPFALSE end
              PUSH_LOCAL_VAR_LV j; PUSH_LOCAL_VAR i; ASSIGN_LONG 0
        sink: PUSH_LOCAL_VAR j; PUSH_CONST_LONG 1; GT_LONG; JUMPFALSE next;)" +
                             before_j + "INDEX_ERR_CHK_ANY;" + at_j +
                             "INDEX_ERR_CHK_ANY; GT_ANY; JUMPFALSE next;" + "PUSH_LOCAL_VAR_LV t;" + at_j +
                             "INDEX_ANY; ASSIGN_ANY 0 any;" +                                 //
                             at_j + "INDEX_LV;" + before_j + "INDEX_ANY; ASSIGN_ANY 0 any;" + //
                             before_j + R"(INDEX_LV; PUSH_LOCAL_VAR_ANY t; ASSIGN_ANY 0 any
              PUSH_LOCAL_VAR_LV j; DECR_LONG 0 0; JUMP sink
        end:  RETURN)";
    // The sorted values keep their own types and scales, as 2.50 shows. The texts come out in an
    // order that ignores case, with Fig between apple and pear.
    const std::pair<const char*, const char*> cases[] = {
        {"PUSH_CONST_LONGLONG 9000000000; PUSH_CONST_DEC 2.50; PUSH_CONST_INT -3; PUSH_CONST_DOUBLE 2.25",
         "{-3 2.25 2.50 9000000000}"},
        {R"(PUSH_CONST_STRING "pear"; PUSH_CONST_STRING "Fig"; PUSH_CONST_STRING "plum"; PUSH_CONST_STRING "apple")",
         R"({"apple" "Fig" "pear" "plum"})"},
    };
    for (const auto& [values, sorted] : cases) {
        const Outcome outcome = session.run("any a[], any t, long i, long j",
                                            std::string("PUSH_LOCAL_VAR_LV a;") + values + sort);
        EXPECT_EQ(outcome["a"], sorted) << outcome;
        EXPECT_EQ(outcome.blocks, 0);
    }
}

TEST_F(Any, ChecksOfBuiltInTypes) {
    // The checks are called in the same way, with string as the expected type, though the table
    // varies just the value. A string passes as binary, and so does an array of bytes, but a
    // single byte doesn't. An array of characters isn't taken for a string here, although a
    // conversion would accept it. A boolean isn't a number to compute with.
    const struct {
        decltype(&ot_check_any_exact_type) check;
        const char* value;
        uint32_t error;
    } cases[] = {
        {ot_check_any_exact_type, "string a", 0},        {ot_check_any_string_type, "char a", 0},
        {ot_check_any_string_type, "char {'a'}", 20529}, {ot_check_any_binary_type, "string a", 0},
        {ot_check_any_binary_type, "byte {1}", 0},       {ot_check_any_binary_type, "int {1}", 20529},
        {ot_check_any_binary_type, "byte 1", 20519},     {ot_check_any_math_type, "longptr 1", 0},
        {ot_check_any_math_type, "boolean 1", 20519},
    };
    for (const auto& c : cases) {
        OBDATA node = value(c.value);
        c.check(ctx, &node, OB_STRING);
        EXPECT_EQ(rt_take_error(ctx), c.error) << c.value;
        ot_free_out_node(ctx, &node);
    }
    // A character passes the check for strings above but not the exact one, whose message names
    // the type found first and then the type wanted.
    const OBDATA character = value("char a");
    ot_check_any_exact_type(ctx, &character, OB_STRING);
    EXPECT_TRUE(error_names(u"character", u"string"));

    // An enum passes for its own type and fails for another system type. The first check has to
    // leave no error pending, so that the message read at the end belongs to the second.
    const OBDATA event = ob_node(5, OB_NEW_ENUM, system_types::TRIGEVENT);
    ot_check_any_enum_type(ctx, &event, session.group, system_types::TRIGEVENT);
    EXPECT_EQ(rt_take_error(ctx), 0u);
    ot_check_any_enum_type(ctx, &event, session.group, system_types::OBJECT);
    EXPECT_TRUE(error_names(u"trigevent", u"object"));
}

} // namespace
