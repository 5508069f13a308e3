// Every type with every operator, and in every kind of place. The scripts are too regular for a table; each
// gives the conditions that didn't hold.
#include "support/script_caller.h"

namespace {

using Words = std::vector<std::string>;
using EveryType = ScriptCaller;

// Generates scripts by replacing marks in templates, compiles them together and calls each one.
// with() and for_each() fill in types, operators and places, and checked() turns lines that start
// with '?' into tests. Each script returns the conditions that failed, so the expected result is
// an empty string. The marks are <T> for the type under test, <U> for the other type, @ for an
// operator or a place and # for a result.
const Words NUMBERS = {"byte",     "integer", "uint", "long",   "ulong", "longptr",
                       "longlong", "dec",     "real", "double", "any"};

// The search goes on behind the inserted word, so a word that contains the mark itself doesn't
// make the loop endless.
std::string with(std::string text, std::string_view mark, const std::string& word) {
    for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += word.size())
        text.replace(at, mark.size(), word);
    return text;
}

// The copies follow in the order of the words, each in full before the next.
std::string for_each(const Words& words, std::string_view mark, const std::string& text) {
    std::string all;
    for (const std::string& word : words)
        all += with(text, mark, word);
    return all;
}

// A line that begins with '?' is a condition.
std::string checked(const std::string& lines) {
    // "? a = 3" becomes an if with an empty then and an else that appends the line to failed. A
    // condition that is null therefore counts as failed as well. The line ends up between single
    // quotes, so a condition must not contain one.
    std::istringstream in(lines);
    std::string script = "string failed\n";
    for (std::string line; std::getline(in, line);)
        script += line.starts_with('?')
                      ? "if " + line.substr(1) + " then\nelse\nfailed += '" + line + "'\nend if\n"
                      : line + "\n";
    return script + "return failed\n";
}

TEST_F(EveryType, MeetsEveryOtherNumber) {
    // Each pass declares its own variable, such as b_long, since all the other types share one
    // script. a is set to 3 through a conversion from that type and then to 6 for the comparisons.
    std::string pair = R"(<U> b_<U> = 3
a = b_<U>
? a = 3
a = 6
? a > b_<U> and a >= b_<U> and b_<U> < a and b_<U> <= a and a <> b_<U> and not a = b_<U>
? Mod(a, b_<U>) = 0 and Min(a, b_<U>) = 3 and Max(a, b_<U>) = 6
)";
    // The results are those of 6 and 3. The largest, 216, still fits a byte, so every type can
    // hold all of them. a goes back to 6 after each operator, because the assigning form has
    // changed it.
    for (const auto& [op, result] : {std::pair("+", "9"), {"-", "3"}, {"*", "18"}, {"/", "2"}, {"^", "216"}})
        pair += with(with("c = a @ b_<U>; a @= b_<U>\n? a = # and c = #\na = 6\n? a @ b_<U> = #\n", "@", op),
                     "#", result);
    // Negating twice has to give 6 again, for unsigned types too.
    const std::string script = "<T> a, c\n" + for_each(NUMBERS, "<U>", pair) +
                               "c = -a; c = -c\n? c = 6 and Abs(a) = 6 and Ceiling(a) = 6 and Int(a) = 6\n";
    Words scripts;
    for (const std::string& type : NUMBERS)
        scripts.push_back(checked(with(script, "<T>", type)));
    ASSERT_NO_FATAL_FAILURE(compile_scripts(scripts));
    // Scripts were added in the order of NUMBERS, so the index also names the type.
    for (size_t i = 0; i < scripts.size(); ++i)
        EXPECT_EQ(call(i), "\"\"") << NUMBERS[i];
}

// --- Places ------------------------------------------------------------------------------------------------

const Words PLACES = {"own",       "common",     "global_<T>", "given",
                      "field",     "pair[2]",    "grid[1, 0]", "list[2]",
                      "fields[2]", "commons[2]", "givens[2]",  "records[2].items[2]"};

// <GLOBALS> takes one variable for each type, which is where the place global_<T> comes from.
constexpr char APPLICATION[] = R"(global variables
transaction sqlca
dynamicdescriptionarea sqlda
dynamicstagingarea sqlsa
error error
message message
<GLOBALS>
end variables
global type app from application
end type
global app app
)";

// Declares everything that PLACES names: locals, parameters, fields, shared and global variables,
// and elements of arrays and structures.
constexpr char HOLDER[] = R"(type s_record from structure
<T> items[]
end type
shared variables
<T> common, commons[]
end variables
global type n_<T> from nonvisualobject
<T> field, fields[]
end type
subroutine put (ref <T> target, <T> value);
target = value
end subroutine
function <T> same (readonly <T> value);
return value
end function
function string test (ref <T> given, ref <T> givens[], <T> high, <T> low);
<T> own, pair[2], grid[2, 0 to 1], list[]
s_record records[]
any open, opens[]
<BODY>
end function
)";

// Leaves the place at low after it was null. The blocks that may follow start from that value.
constexpr char OF_ALL[] = R"(@ = high
? @ = high and not @ <> high
put(@, low); open = @; @ = open
? @ = low and same(@) = low and this.dynamic same(@) = low
SetNull(@)
? IsNull(@)
@ = low
)";
// Needs a high that is really greater than low, so it is only added to types that have an order.
constexpr char OF_ORDERED[] = "? @ < high and @ <= high and high > @ and high >= @\n";
// From 3 with a high of 6 the steps give 9, 10, 20, 19, 18 and 6, so nothing leaves the range of a
// byte.
constexpr char OF_NUMBERS[] = "@ += high; @++; @ *= 2; @ -= 1; @--; @ /= 3\n? @ = 6\n";
// The place holds low and high after the first step, and the joined result has to keep the order
// of its parts.
constexpr char OF_JOINED[] = "@ += high; @ = (low + low) + (@ + low)\n? @ = low + low + low + high + low\n";
// Contains no place mark, so it is added once for each type and not for each place.
constexpr char OF_ARRAYS[] = R"(pair = {high, low}; list = pair; pair = list; grid = list; fields = grid
open = list; pair = open; list = open; opens = list; list = opens
? list = pair and not list <> pair and fields[2] = low
)";

TEST_F(EveryType, GoesThroughEveryPlace) {
    struct Row {
        std::string type, high_and_low, more;
    };
    // high and low are the arguments of test(); the last column adds what the type can do beyond
    // assignment and equality. The two exceptions are separate objects, so they differ although
    // both are new.
    std::vector<Row> rows = {
        {"string", "'high', 'aside'", std::string(OF_ORDERED) + OF_JOINED},
        {"blob", "Blob('high'), Blob('low')", OF_JOINED},
        {"char", "'b', 'a'", OF_ORDERED},
        {"date", "2004-02-02, 2004-02-01", OF_ORDERED},
        {"time", "13:00:00, 12:00:00", OF_ORDERED},
        {"datetime", "DateTime(2004-02-02), DateTime(2004-02-01)", OF_ORDERED},
        {"boolean", "true, false", ""},
        {"encoding", "EncodingUTF8!, EncodingANSI!", ""},
        {"exception", "create exception, create exception", ""},
    };
    // Numbers have to be 6 and 3, since OF_NUMBERS expects exactly 6 at its end.
    for (const std::string& type : NUMBERS)
        rows.push_back({type, "6, 3", std::string(OF_ORDERED) + OF_NUMBERS});
    Words scripts;
    Sources sources;
    std::string globals;
    for (const Row& row : rows) {
        globals += with("<T> global_<T>\n", "<T>", row.type);
        const std::string body = checked(for_each(PLACES, "@", OF_ALL + row.more) + OF_ARRAYS);
        // The body goes in before the type, because it contains <T> itself in global_<T>.
        sources.emplace_back(shr_from_utf8("n_" + row.type + ".udo"),
                             with(with(HOLDER, "<BODY>", body), "<T>", row.type));
        scripts.push_back(
            with("<T> one, many[]; n_<T> holder = create n_<T>\nreturn holder.test(one, many, " +
                     row.high_and_low + ")",
                 "<T>", row.type));
    }
    sources.emplace_back(u"app.apl", with(APPLICATION, "<GLOBALS>", globals));
    ASSERT_NO_FATAL_FAILURE(compile_scripts(scripts, sources, u"app"));
    // rows and scripts run in parallel, so a failure names its type and shows the conditions that
    // didn't hold.
    for (size_t i = 0; i < scripts.size(); ++i)
        EXPECT_EQ(call(i), "\"\"") << rows[i].type;
}

} // namespace
