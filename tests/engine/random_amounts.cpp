// Scripts made at random of decimals, whole numbers of 64 bits, doubles, and instances that methods make.
// Both copies of the loop must agree on every digit, scales and errors included.
#include "random_code.h"

namespace {

// DRIVER calls r5, r4 and r2 by name, so with fewer than six routines its script would not
// compile.
constexpr int ROUTINES = 6;

class Author : RandomAuthor {
public:
    explicit Author(uint32_t seed) : RandomAuthor(seed) {}

    // Each routine calls only those before it.
    std::string class_source() {
        // The helpers differ in who still holds the instance they make. entry replaces its first
        // instance when n is 2, shares it through first when n is 3, and returns the shared one
        // when n is 4. After keep(4) and keep(5), first holds the 5 and reaches the 4 through
        // following, while nothing holds the instance of keep(2) once that routine ends.
        std::string source = "global type n_ledger from nonvisualobject\nend type\ntype variables\n"
                             "dec{2} cents\ndecimal free\ndec{1} rates[]\nlonglong wide, wides[3]\n"
                             "double real\nlong count\nn_ledger next_one\nn_entry first\nend variables\n"
                             "public function n_ledger made (decimal amount);\nn_ledger result\n"
                             "result = create n_ledger\nresult.cents = amount\nresult.next_one = next_one\n"
                             "return result\nend function\n"
                             "public function n_entry entry (decimal amount, long n);\nn_entry result\n"
                             "result = create n_entry\nresult.amount = amount\n"
                             "if n = 2 then result = create n_entry\n"
                             "if n = 3 then first = result\nif n = 4 then return first\n"
                             "return result\nend function\n"
                             "public subroutine keep (decimal amount);\nn_entry made\n"
                             "made = create n_entry\nmade.amount = amount\nmade.following = first\n"
                             "if amount > 3 then first = made\nend subroutine\n";
        // The loop counts with the member because amount() reads it to know which routines may be
        // called. As calls only go backwards and no statement loops, each script comes to an end.
        for (callable_ = 0; callable_ < ROUTINES; ++callable_) {
            // near and held start without an instance, so the statements that write through them
            // test IsValid first. The driver passes 2.345 for b, which keeps one decimal place, so
            // passing the argument already changes its scale.
            source += "public function decimal r" + std::to_string(callable_) +
                      " (decimal a, dec{1} b, longlong c, ref dec{3} d);\ndec{2} own\ndecimal any_scale\n"
                      "longlong big\ndouble x = 1.5\nlong n = 3\nn_ledger near\nn_entry held\n";
            for (size_t count = below(7) + 1; count--;)
                source += statement() + "\n";
            source += "return " + amount(2) + "\nend function\n";
        }
        return source;
    }

private:
    // In the pattern $A, $L and $C become an amount, a whole number and a condition; $V and $W variables.
    std::string fill(std::string_view pattern, int depth) {
        std::string filled;
        for (size_t at = 0; at < pattern.size(); ++at) {
            // The inner ++at steps from the $ to its letter, so a pattern must not end in $. A
            // letter without a case loses its $ and is copied as it stands. What amount() and the
            // others return is appended without being scanned again.
            switch (pattern[at] == '$' ? pattern[++at] : 0) {
            case 'A': filled += amount(depth); break;
            case 'L': filled += whole(depth); break;
            case 'C':
                filled += "(" + amount(depth) + one_of({" < ", " >= ", " = ", " <> "}) + amount(0) + ")";
                break;
            case 'V':
                // Patterns such as "$V = $A" and "$V++" write to these, so each must be
                // assignable. The parameters a and b are left to amount(), which only reads them.
                filled += one_of(
                    {"own", "any_scale", "cents", "free", "d", "rates[n]", "rates[count + 1]", "x", "real"});
                break;
            case 'W': filled += one_of({"big", "wide", "wides[n]", "n", "count"}); break;
            default: filled += pattern[at];
            }
        }
        return filled;
    }

    std::string amount(int depth) {
        // Patterns at depth 0 hold no $A, $L or $C, which ends the recursion. 0.005 lies midway
        // between two values of a dec{2}, and 12345678901.234567 has more places than a dec{3}
        // keeps.
        if (depth == 0)
            return fill(one_of({"$V", "$V", "a", "b", "1.19", "0.005", "-2.5", "1000000",
                                "12345678901.234567", "$W"}),
                        0);
        // r0 has nothing to call, and below(0) would divide by zero. cents goes by reference to d,
        // so the routine called can write the same field under two names.
        const std::string call =
            callable_ ? "r" + std::to_string(below(callable_)) + "($A, $A, $L, cents)" : "a";
        // Each level lowers the depth by one: amount(2) may pick "Abs($A)", then amount(1) "($A -
        // $A)", then amount(0) twice, which gives "Abs((a - 1.19))".
        return fill(one_of({"($A + $A)", "($A - $A)", "$A * $A", "($A / $A)", "Round($A, n)", "Round($A, 2)",
                            "Truncate($A, 1)", "-$A", "$A ^ 2", "Abs($A)", "Max($A, $A)", "Dec($L)", call,
                            "made($A).cents", "entry($A, n).amount"}),
                    depth - 1);
    }

    // 5000000000 does not fit in 32 bits, and multiplied by itself it gives 25000000000000000000,
    // past the 64-bit limit of 9223372036854775807, so overflow is among the cases tried.
    std::string whole(int depth) {
        if (depth == 0)
            return fill(one_of({"$W", "c", "7", "5000000000"}), 0);
        return fill(one_of({"($L + $L)", "($L - $L)", "$L * $L", "Mod($L, 97)", "Long($A)", "LongLong($A)"}),
                    depth - 1);
    }

    std::string statement() {
        // Mod(Abs(...), 3) + 1 keeps n from 1 to 3, the bounds of wides. Only "$W++" can take it
        // to 4, where wides[n] is out of bounds and entry returns first.
        return fill(one_of({"$V = $A",
                            "$V = $A",
                            "$V = $A",
                            "$V += $A",
                            "$V -= $A",
                            "$V *= 1.5",
                            "$V++",
                            "$V = $V",
                            "big = $L",
                            "wide = $L",
                            "wides[2] += $L",
                            "big++",
                            "count = Mod(Long($A), 4)",
                            "n = Mod(Abs(Long($A)), 3) + 1",
                            "if $C then $V = $A",
                            "if $C then return $A",
                            "if $L > $L then $W++",
                            "near = made($A)",
                            "near = create n_ledger",
                            "near = this",
                            "next_one = near",
                            "if IsValid(near) then near.cents = $A",
                            "held = entry($A, n)",
                            "held = create n_entry",
                            "held = held",
                            "first = held",
                            "if IsValid(held) then held.amount += $A",
                            "if IsValid(first) then own = first.amount",
                            "keep($A)",
                            "if n = 3 and count = 2 then SetNull(own)"}),
                    2);
    }

    int callable_ = 0;
};

// A call is unseen only from its second time on, so each is made several times.
constexpr const char* DRIVER = R"(
n_ledger ledger
string told
dec{3} third = 1.125
long round
ledger = create n_ledger
for round = 1 to 4
    try
        told += "|" + String(ledger.r5(round * 1.25, 2.345, round, third), "0.0###############;-0.0###############;0.00;null")
        told += "|" + String(ledger.r4(ledger.cents, third, round * 5000000000, third), "0.0###############;-0.0###############;0.00;null")
        told += "|" + String(ledger.r2(ledger.free, 7, round, ledger.cents), "0.0###############;-0.0###############;0.00;null")
    catch (runtimeerror failure)
        told += "|" + String(failure.number)
    end try
next
return {told, third, ledger.cents, ledger.free, ledger.wide, ledger.wides[2], ledger.real, ledger.count, UpperBound(ledger.rates), IsValid(ledger.first), IsValid(ledger.next_one)})";

class RandomAmounts : public RandomCode {};

TEST_P(RandomAmounts, BothCopiesOfTheLoopAgree) {
    const std::string ledger = Author(GetParam()).class_source();
    // A class that fails to compile ends the test here, before anything runs, and its source is
    // printed with the failure.
    ASSERT_NO_FATAL_FAILURE(compile_scripts(
        {DRIVER}, {{u"n_ledger.udo", ledger},
                   {u"n_entry.udo", "global type n_entry from nonvisualobject\nend type\ntype variables\n"
                                    "decimal amount\nn_entry following\nend variables\n"}}))
        << ledger;
    // This runs the driver twice, without watchpoints and then with an empty list of them. The
    // driver creates its own ledger, so the second run does not start from what the first one
    // left.
    expect_both_copies_agree(ledger);
}

// The seeds are 0 to 31; the u suffix gives them the unsigned type of the test's parameter.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomAmounts, testing::Range(0u, 32u));

} // namespace
