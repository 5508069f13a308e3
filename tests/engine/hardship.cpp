// A compiled class with calls, objects and exceptions, run under hardship: for many rounds, with the
// collector between all its instructions, and damaged.
#include "classes/instances/obrtclass.h"
#include "classes/routines/obgeneration.h"
#include "core/context/objapi.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/rtopcodes.h"
#include "groups/loading/obcollect.h"
#include "support/source_library.h"

#include <random>
#include <thread>

namespace {

// The function all joins the results of the five that exercise texts, values, objects, errors and
// calls, and RESULT holds that text, so a change here usually needs one there. The function many
// repeats texts and troubles, whose results don't depend on earlier rounds.
constexpr const char* SAMPLE = R"(
type s_line from structure
string item
dec amount
long parts[]
end type

shared variables
string title = "title"
double rate = 1.5
any anything
string words[]
end variables

global type n_sample from nonvisualobject
string name = "name"
string names[]
long count
dec{2} total
date day = 2004-02-01
blob bytes
s_line line
n_sample other
event type string said (string what)
end type

event said;
return what + name
end event

public function n_sample made (string called);
n_sample one
one = create using "n_sample"
one.name = called
return one
end function

public function string mixed (string own, readonly string lent, ref string changed, ref any open, long numbers[]);
changed = own + lent
open = changed
open = open + lent
numbers[2] += 1
return changed + String(numbers[2])
end function

public function s_line priced (s_line given, readonly string items[], ref dec sum);
given.item += items[1]
given.parts[2] = UpperBound(items)
sum += given.amount * 2
return given
end function

public function string failing (string own, n_sample one);
long zero
return own + one.name + String(1 / zero)
end function

public function string texts ();
string a = "constant", b
char letters[], first
long numbers[] = {1, 2, 3}, grid[2, 0 to 1]
b = a
b = a + title + name
letters = b
first = b
names[2] = letters
grid[2, 1] = Len(b)
bytes = Blob(a) + Blob(first)
words = {a, Upper(b)}
if day < 2005-01-01 and bytes <> Blob(b) and words <> names then count++
return mixed(b, a + b, names[1], anything, numbers) + words[2] + String(grid[2, 1] * rate)
end function

public function string values ();
s_line one, several[]
dec sum = 0.5
longlong big = 5000000000
any open = 2, whole
one = {"item", 1.25, {4, 5}}
several[2] = priced(one, {"a", "b"}, sum)
line = several[2]
total = sum + big / open
whole = line.parts
one.parts = whole
open++
if one = line or Mod(open, 2) = 1 then total *= 2
SetNull(words)
return line.item + String(total) + String(one.parts[2])
end function

public function string objects ();
korvobject some
string text
other = made("a")
other.other = this
some = other
other = some
text = made("b").name + other.other.name + some.dynamic event said("c") + other.event said(title)
destroy other
return text
end function

public function string troubles ();
string text
runtimeerror thrown
try
    try
        text = Upper(title) + failing(title + name, made("d"))
    finally
        text += made("e").name
    end try
catch (dividebyzeroerror e)
    text += String(e.number)
end try
try
    thrown = create runtimeerror
    throw thrown
catch (throwable t)
    return text + t.ClassName()
end try
end function

public function double scaled (long times, double by);
double sum
n_sample none
count += times
if times > 0 then sum = scaled(times - 1, by) + by
if times = 2 and IsValid(none) then return 0
return sum
end function

public function long shifted (long n, boolean up);
integer by = 2
if up then return n + by
return n - by
end function

public function string calls ();
long i, found[]
any open
for i = 1 to 4
    open = this.dynamic shifted(i, true)
    found[UpperBound(found) + 1] = shifted(open, i > 2) + scaled(i, 0.5e0) * 2
    name += "+"
next
return String(found[1]) + String(found[4]) + name
end function

public function string all ();
return texts() + values() + objects() + troubles() + calls()
end function

public function string many ();
long round
string text
for round = 1 to 1000
    text = texts() + troubles()
next
return text
end function
)";

// Worked out by hand from SAMPLE. In values, sum is 0.5 + 1.25 * 2 = 3, total is 3 + 5000000000 /
// 2 = 2500000003, and since open has become 3, which is odd, it doubles to 5000000006.00. In
// calls, the first round gives shifted(3, false) = 1 plus 0.5 * 2, so 2; the fourth gives
// shifted(6, true) = 8 plus 2 * 2, so 12. Together they read "212".
constexpr const char* RESULT = "constanttitlenameconstantconstanttitlename3CONSTANTTITLENAME25.5"
                               "itema5000000006.002bnamecatitleae1runtimeerror212name++++";

class Hardship : public SourceLibrary {
protected:
    void SetUp() override {
        compile({{u"n_sample.udo", SAMPLE}});
        start_application();
        // Outlives the instances that call() makes and drops, so one of the class exists
        // throughout the test.
        hold_new(&keeper);
    }
    void TearDown() override { ob_clear_instance_ref(ctx, &keeper); }

    void hold_new(OB_OBJECT** holder) {
        *holder = ob_create_obinst(ctx, key(u"n_sample"));
        // Registers the holder by its address, which is what ob_clear_instance_ref is later given
        // to let go of it.
        ob_insert_instance_ref(ctx, *holder, holder);
    }

    // On a new instance; the result, or the number of the error.
    std::string call(const char16_t* function = u"all") {
        OB_OBJECT* instance;
        hold_new(&instance);
        const int32_t status = instance->invokeDynamic(nullptr, 0, function, 0, nullptr, nullptr);
        const OB_VALUE_SLOT* result = status >= 0 ? rtReturnValGet(ctx) : nullptr;
        // Damaged code can return something of another type, an array or null, so the node is
        // checked before its text is read.
        const bool is_text = result && result->node.type == OB_STRING && !result->node.is_array() &&
                             !result->node.is_null() && result->node.text;
        // The text is copied here because the return value is freed next. Without a text the
        // outcome is the error number in digits.
        const std::string outcome =
            is_text ? shr_to_utf8(result->node.text) : std::to_string(rt_take_error(ctx));
        rtReturnValFree(ctx);
        ob_clear_instance_ref(ctx, &instance);
        return outcome;
    }

    // Which only the slow copy of the loop reports.
    void before_each_instruction(void (*action)(uint32_t, const char16_t*, void* ctx)) {
        constexpr uint32_t INSTRUCTIONS = 34;
        // The writer receives ctx back as its last argument, so a lambda without captures can
        // reach the engine.
        shr_log_open_writer(log, action, ctx);
        shr_log_set_category(log, INSTRUCTIONS, true);
    }

    // Needed after every change to a block's code, the damage as well as the repair; otherwise the
    // translation made from the earlier code could still run. The pointer is nulled as the memory
    // is freed, so nothing finds the old one.
    void forget_translation(OB_PCODE_BLOCK* block) {
        shr_subpool_free(heap, std::exchange(block->prepared, nullptr));
        ob_next_code_generation();
    }

    OB_OBJECT* keeper = nullptr; // of the class
};

TEST_F(Hardship, RoundsLeaveNothingBehindWithoutTheCollector) {
    // With the collector paused, memory has to be released by the instructions themselves, and a
    // leak can't be tidied away unnoticed.
    const CollectorPause pause(ctx);
    // Runs the same two functions once, so that what they set up for good is already counted.
    // Their joined result is also what the last round of many must return.
    const std::string once = call(u"texts") + call(u"troubles");
    const uint32_t blocks = shr_get_memory_stats(heap).blocks;
    EXPECT_EQ(call(u"many"), once);
    // A thousand rounds that lost one block each would add 1000, far beyond this allowance.
    EXPECT_LE(shr_get_memory_stats(heap).blocks, blocks + 20);
}

// A value that the collector can't see from its roots would be freed while still in use, and the
// result would change or the run crash.
TEST_F(Hardship, TheCollectorFindsEveryRootBetweenAnyTwoInstructions) {
    static uint32_t collections;
    // Static because the lambda can't capture, so it is reset in case the test runs more than once
    // in a process.
    collections = 0;
    ASSERT_TRUE(ctx->runtime_on); // or it would do nothing
    before_each_instruction([](uint32_t, const char16_t*, void* ctx) {
        ob_run_garbage_collection(static_cast<COB_THIS*>(ctx), 1);
        ++collections;
    });
    EXPECT_EQ(call(), RESULT);
    // Proves that the hook fired; without it the right result would say nothing about the
    // collector.
    EXPECT_GT(collections, 500u);
}

// --- Damage ------------------------------------------------------------------------------------------------

using Code = std::span<uint16_t>;

// Changes one instruction so that the block has a chance to pass the verifier. Which built-in functions are
// called stays as it is: some would do harm, with any arguments.
class Vandal {
public:
    // The seed alone decides the damage, so a failing round can be repeated.
    explicit Vandal(uint32_t seed) : random_(seed) {}

    void damage(Code code) {
        std::vector<Code> instructions;
        // An instruction is one word of opcode followed by as many operand words as the opcode
        // takes, so the boundaries are found by walking from the start.
        for (size_t at = 0; at < code.size(); at += instructions.back().size())
            instructions.push_back(code.subspan(at, 1 + rt_semfun_args_index(code[at])));
        const Code victim = instructions[below(instructions.size())];
        if (is_spared(victim[0]))
            return;
        // Way 0 changes an operand, way 1 copies another instruction of the block, and the other
        // two put in a random opcode over the old operands. An instruction without operands that
        // draws way 0 gets a random opcode too.
        const uint32_t way = below(4);
        if (way == 0 && victim.size() > 1) {
            uint16_t& operand = victim[1 + below(victim.size() - 1)];
            // Either a small number from 0 to 7 or the old value with one of its four lowest bits
            // flipped: 5 may become 4, 7, 1 or 13.
            operand = static_cast<uint16_t>(below(2) ? below(8) : operand ^ 1 << below(4));
            return;
        }
        // If no fitting replacement turns up in a hundred attempts, the instruction stays as it
        // was.
        for (uint32_t attempt = 0; attempt < 100; ++attempt) {
            const Code model = instructions[below(instructions.size())];
            std::vector other(victim.begin(), victim.end());
            other[0] = way == 1 ? model[0] : static_cast<uint16_t>(below(RT_OPCODES));
            // Only an instruction of the same length will do, or those that follow would be split
            // in the wrong places.
            if (is_spared(other[0]) || 1 + rt_semfun_args_index(other[0]) != victim.size())
                continue;
            if (way == 1)
                other.assign(model.begin(), model.end());
            // Compared after the operands are in, since the effect is worked out from the whole
            // instruction. An unequal one would unbalance the stack and mostly get the block
            // refused at once.
            if (rt_true_stack_effect(other.data()) == rt_true_stack_effect(victim.data()))
                return void(std::ranges::copy(other, victim.begin()));
        }
    }

private:
    // Asked about the victim and about its replacement, so such instructions are neither removed
    // nor brought in.
    static bool is_spared(uint16_t opcode) {
        return opcode == SM_HALT || opcode == SM_RAND_DOUBLE || opcode == SM_RAND_LONGLONG || // only noise

               std::u16string_view(rt_pcode_name_index(opcode)).starts_with(u"SM_CLASS_CALL");
    }
    // The limit must not be 0. The generator's sequence is fixed by the C++ standard, so a seed
    // picks the same numbers with other libraries too.
    uint32_t below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }

    std::mt19937 random_;
};

// Stops a run that has gone on for long, as a host would.
class Watchdog {
public:
    explicit Watchdog(COB_THIS* ctx)
        : thread_([this, ctx](std::stop_token end) {
              for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
                  // More than ten ticks of 10 ms without feed() is a little over a tenth of a
                  // second. The flag is set again on later ticks until it is fed.
                  if (++ticks_ > 10)
                      ctx->stop = 1;
              }
          }) {}
    void feed() { ticks_ = 0; }

private:
    std::atomic<uint32_t> ticks_ = 0;
    // Declared after the counter, so the thread starts once that exists and is stopped and joined
    // before it goes away.
    std::jthread thread_;
};

uint32_t setting(const char* name, uint32_t otherwise) {
    const char* value = std::getenv(name);
    // A value that isn't a number reads as 0.
    return value ? static_cast<uint32_t>(std::atoi(value)) : otherwise;
}

// KX_FUZZ_ROUNDS asks for more, KX_FUZZ_SEED for others.
TEST_F(Hardship, DamagedCodeNeverCrashes) {
    // The assertions print the seed, which can be given as KX_FUZZ_SEED to begin with the failing
    // round.
    const uint32_t first = setting("KX_FUZZ_SEED", 0), rounds = setting("KX_FUZZ_ROUNDS", 1000);
    const OB_ROUTINE_LIST* routines =
        ob_declared_descriptor(group(u"n_sample"), ob_key_type(key(u"n_sample")))->routines;
    uint32_t refused = 0, unharmed = 0;
    {
        // Lives in a scope of its own, so its thread has ended before the context is taken down at
        // the end of the test.
        Watchdog watchdog(ctx);
        for (uint32_t seed = first; seed < first + rounds; ++seed) {
            OB_PCODE_BLOCK* block = routines->entries[seed % routines->used].pcode;
            // code_size counts bytes, the span 16-bit words.
            const Code code = {block->code, block->code_size / 2};
            const std::vector whole(code.begin(), code.end());
            Vandal vandal(seed);
            // One to three blows, for example three for seed 2. A later one may hit the same
            // instruction again.
            for (uint32_t blow = 0; blow <= seed % 3; ++blow)
                vandal.damage(code);
            // Now and then the block is also cut short, possibly within an instruction; seed 0
            // leaves it empty.
            if (seed % 23 == 0)
                block->code_size = seed % block->code_size;
            forget_translation(block);
            // Fed before the flag is cleared. The other way round, the watchdog could set the flag
            // again in between and stop the new run at once.
            watchdog.feed();
            ctx->stop = 0;
            ctx->error_policy = seed % 4 == 0 ? RT_ERRORS_TO_NOBODY : RT_ERRORS_TO_CALLER;
            const std::string outcome = call();
            // 25010 counts as the refusal of a damaged block. Outcomes that are neither this nor
            // RESULT come from code that was accepted and behaved differently.
            refused += outcome == "25010";
            unharmed += outcome == RESULT;
            // However the run ended, the stack must be back at its base, with no call, try or
            // gosub left open.
            ASSERT_EQ(ctx->stack_top, ctx->stack_base) << seed;
            ASSERT_FALSE(ctx->call_depth || ctx->try_stack || ctx->gosub_stack) << seed;
            std::ranges::copy(whole, code.begin());
            // The span still has the full length, even if the block was cut.
            block->code_size = static_cast<uint32_t>(code.size_bytes());
            forget_translation(block);
        }
    }
    // Of 1000 rounds, more than 50 must be refused and more than 100 must run with another
    // outcome. Otherwise the damage would be too mild, or too crude to get past the verifier.
    EXPECT_GT(refused, rounds / 20);
    EXPECT_GT(rounds - refused - unharmed, rounds / 10);

    // Such code may leak, so the session's end isn't checked.
    ctx->stop = 0;
    // The keeper must go while the context still exists. It is then null when TearDown clears it
    // again, and ctx is nulled as it is handed over to be terminated.
    ob_clear_instance_ref(ctx, &keeper);
    rt_stop_run(ctx);
    ob_mgr_terminate(std::exchange(ctx, nullptr));
}

} // namespace
