// The compiler as a whole: what it keeps of a source, and sources that are hostile or huge. What the language
// means is tested in tests/scripts.
#include "classes/routines/obroutlist.h"
#include "core/symbols/obglbsym.h"
#include "engine/instructions/rtopcodes.h"
#include "support/source_library.h"

#include <random>

namespace {

// Compiles sources held in string literals and checks what the compiler leaves behind: the
// exported text, the bytes of the stored group, symbol marks, p-code and the exact wording of
// errors and warnings. ORDER is the shared sample: the tests of export, of repeated compilation,
// of loop code and of scrambled words all use it. It is full of traps on purpose, such as "end
// type;" inside SQL, "end event" in a string and "end subroutine" in a comment, so a search for
// closing words alone would split it wrongly. Changing its function total also changes the p-code
// expected further down.
constexpr char ORDER[] = R"(// An order.
forward
global type n_order from nonvisualobject
end type
type part from nonvisualobject within n_order
end type
end forward

shared variables
long made = 1
end variables

global type n_order from nonvisualobject
event type long paid (dec amount)
end type
global n_order n_order

type prototypes
function long getpid () library "libc.so.6"
end prototypes

type variables
private string items[] = {"a", "b"}
end variables

forward prototypes
public function long total (long n)
public subroutine clear (ref any value) throws exception
end prototypes

/* Not in the order (of the prototypes).
end subroutine */
public subroutine clear (ref any value) throws exception;
try
    choose case items[made]
        case "a" to "c", is > "x"; value = {1, 2.5, 2004-02-01}
    end choose
catch (runtimeerror e)
    do while not IsNull(value); throw e; loop
finally
    declare rows cursor for select 'end type;', a from t join u
        on t.a = u.a where b = :items[made] using sqlca;
    open rows; fetch rows into :made, :value;
    if made > 0 then this.post event paid(made ^ 2) else goto done
    done:
end try
end subroutine

public function long total (long n);
long i, t
for i = 1 to n; t += i; next
return t
end function

on n_order.create
call super::create
part = create part
end on

type part from nonvisualobject within n_order
end type

event constructor;
return parent.total(Len(items[1] + "end event"))
end event

)";

// The count is tested before it is lowered, so 0 gives an empty string.
std::string repeated(std::string_view text, size_t count) {
    std::string all;
    while (count--)
        all += text;
    return all;
}

// Each test gets a fixture of its own, so neither libraries nor errors carry over from one test to
// the next.
class Compiler : public SourceLibrary {
protected:
    // The default application is set before a test body runs, so tests can compile classes without
    // bringing an application object along.
    Compiler() { ob_set_default_appl(ctx, u"kxvm126.dll", DEFAULT_APPLICATION); }

    static std::string class_with(const std::string& rest) {
        return "global type n from nonvisualobject\nend type\n" + rest;
    }
    // Puts the body into a subroutine that already has a long array a and a long i, the names that
    // the bodies below use. The result only tells whether it compiled; the messages stay in the
    // context for the caller to look at.
    bool try_script(const std::string& body) {
        return try_compile(
            {{u"n.udo", class_with("subroutine f ();\nlong a[], i\n" + body + "\nend subroutine\n")}});
    }
};

// The comparison is with the whole text, so comments, blank lines and spacing have to survive as
// well as the code. It is made once after the first compilation and once more after the entry was
// compiled again, saved and unloaded.
TEST_F(Compiler, ExportsTheSourceThatItWasGiven) {
    compile({{u"n_order.udo", ORDER}});
    EXPECT_EQ(exported(u"n_order.udo"), ORDER);
    // Asserted rather than expected: after a failed compilation, saving and exporting would say
    // nothing about the second pass.
    ASSERT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"n_order.udo"), OB_COMPILE_DONE) << errors();
    save_and_unload(u"n_order");
    EXPECT_EQ(exported(u"n_order.udo"), ORDER);
}

// Two compilations of one source have to give the same bytes. Only the times stored in the group
// may differ, so these are blanked before the comparison.
TEST_F(Compiler, MakesTheSameGroupAgainButForItsTimes) {
    const int64_t start = std::time(nullptr);
    // Returns the stored bytes with every 8-byte value that equals a second between the start of
    // the test and now set to zero.
    const auto timeless = [&] {
        Bytes bytes = read(u"n_order.udo");
        // The clock is read again in each round, so a second that passes during the search is
        // covered too.
        for (int64_t time = start; time <= std::time(nullptr); ++time) {
            const auto stamp = std::bit_cast<std::array<uint8_t, 8>>(time);
            // A time may be stored more than once, so the search is repeated until it finds
            // nothing. It ends because a blanked place is all zeros and can't match a current time
            // again.
            while (const auto found = std::ranges::search(bytes, stamp))
                std::ranges::fill(found, 0);
        }
        return bytes;
    };
    compile({{u"n_order.udo", ORDER}});
    const Bytes first = timeless();
    // Without this, two failed reads would both be empty and would pass as equal.
    ASSERT_FALSE(first.empty());
    ASSERT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"n_order.udo"), OB_COMPILE_DONE) << errors();
    EXPECT_EQ(timeless(), first);
}

// The four classes differ in how heir uses them: base is the ancestor of types at its top level,
// other is the ancestor of a part within heir, and used is only the type of a variable. The marks
// have to tell these cases apart.
TEST_F(Compiler, MarksAncestorsForThoseWhoOrderTheGroups) {
    const auto from = [](const std::string& name, const std::string& ancestor) {
        return "type " + name + " from " + ancestor + "\nend type\n";
    };
    // heir comes first in the list although it needs the three others, so the compiler can't rely
    // on the order in which sources are given.
    compile({{u"heir.udo", from("helper", "base") + "global " + from("heir", "base") +
                               "type variables\nused u\nend variables\n" + from("part", "other within heir")},
             {u"base.udo", "global " + from("base", "nonvisualobject")},
             {u"other.udo", "global " + from("other", "nonvisualobject")},
             {u"used.udo", "global " + from("used", "nonvisualobject")}});
    const OB_GROUP* heir = group(u"heir");
    std::map<std::string, std::pair<uint32_t, bool>> marks;
    // Collects access and the lowered flag for each global symbol of heir by name, so that the
    // checks don't depend on the order of the symbol table.
    for (const OB_GLBSYM_ENTRY& symbol : std::span(heir->globals->entries, heir->globals->used))
        marks[shr_to_utf8(ob_glbsym_name(heir, &symbol))] = {symbol.access(),
                                                             symbol.flags & OB_GLBSYM_ACCESS_LOWERED};
    // Only base has the lowered flag. other has the same access 0 without it, and used keeps
    // access 2.
    EXPECT_EQ(marks["base"], std::pair(0u, true));
    EXPECT_EQ(marks["other"], std::pair(0u, false));
    EXPECT_EQ(marks["used"], std::pair(2u, false));
}

// The odd spelling of ElseIf shows that case doesn't matter. The word open starts an SQL
// statement, yet stays free for use as a name.
TEST_F(Compiler, TellsWhichWordsAreReserved) {
    EXPECT_TRUE(ob_cm_is_word_reserved(ctx, u"ElseIf"));
    EXPECT_FALSE(ob_cm_is_word_reserved(ctx, u"open"));
}

// Pins the opcodes of total in ORDER word by word, since the interpreter depends on this exact
// shape of a for loop.
TEST_F(Compiler, WritesTheLoopThatTheInterpreterKnows) {
    compile({{u"n_order.udo", ORDER}});
    const OB_CLASS_KEY type = key(u"n_order");
    const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(group(u"n_order"), ob_key_type(type));
    // The routine is reached as a call would reach it: name to slot, slot to vtable entry, entry
    // to p-code.
    const uint32_t total = slot(type, u"total");
    // Local 0 is the argument n, 1 is i and 2 is t. Jump targets are byte offsets while the list
    // holds 16-bit words: the setup takes 7 words, so the condition starts at 0x0E, and the code
    // behind the loop starts at word 28, which is 0x38. Adding or removing a word in the list
    // moves both targets.
    const OB_PCODE_BLOCK* block =
        ob_fetch_routine(descriptor, descriptor->vtable[total].routine, nullptr)->pcode;
    // clang-format off
    const std::vector<uint16_t> expected = {
        SM_PUSH_LOCAL_VAR_LV, 1, SM_PUSH_CONST_LONG, 1, 0, SM_ASSIGN_LONG, 0,
        SM_PUSH_LOCAL_VAR, 1, SM_PUSH_LOCAL_VAR, 0, SM_LE_LONG, SM_JUMPFALSE, 0x38,
        SM_PUSH_LOCAL_VAR_LV, 2, SM_PUSH_LOCAL_VAR, 1, SM_ADDASSIGN_LONG, 0, 0,
        SM_PUSH_LOCAL_VAR_LV, 1, SM_INCR_LONG, 0, 0, SM_JUMP, 0x0E,
        SM_PUSH_LOCAL_VAR, 2, SM_STORE_RETURN_VAL, 1, SM_RETURN};
    // clang-format on
    ASSERT_GE(block->code_size / 2, expected.size());
    // Only the beginning is compared, as the block may be longer than the list; the size check
    // before it keeps the copy within the code.
    EXPECT_EQ(std::vector(block->code, block->code + expected.size()), expected);
    // The depth counts operands, not words: a target and a value, or the two sides of a
    // comparison, are the most that lie there at once.
    EXPECT_EQ(block->max_stack, 2u);
}

// A loop over a blob's bytes would else take longer with each of them.
TEST_F(Compiler, CopiesABlobOnlyForACallThatMayChangeIt) {
    // The second number is how many copies of a blob the call may cost. A readonly parameter and a
    // source other than the target need none. BlobEdit(b, 1, b) needs one, because the value read
    // is also the one being changed. Two elements of the same array count as possibly the same,
    // even with different constant subscripts.
    const std::pair<const char*, int> cases[] = {{"GetByte(b, 1, v)", 0},
                                                 {"read(b, v)", 0},
                                                 {"BlobEdit(b, 1, c)", 0},
                                                 {"BlobEdit(b, 1, b)", 1},
                                                 {"BlobEdit(all[1], 1, all[2])", 1}};
    for (const auto& [call, copies] : cases) {
        compile({{u"n.udo", class_with(std::string("subroutine f ();\nblob b, c, all[]\nbyte v\n") + call +
                                       "\nend subroutine\n"
                                       "subroutine read (readonly blob b, ref byte v);\nend subroutine\n")}});
        const OB_CLASS_KEY type = key(u"n");
        const OB_TYPE_DESCRIPT* descriptor = ob_declared_descriptor(group(u"n"), ob_key_type(type));
        const OB_PCODE_BLOCK* block =
            ob_fetch_routine(descriptor, descriptor->vtable[slot(type, u"f")].routine, nullptr)->pcode;
        // code_size is in bytes and the code in 16-bit words, hence the half.
        EXPECT_EQ(std::count(block->code, block->code + block->code_size / 2, SM_COPY_LVALUE_BINARY), copies)
            << call;
    }
}

// Each body nests or grows far beyond what is reasonable. The compiler has to refuse it with a
// message instead of using up its own stack or memory.
TEST_F(Compiler, RefusesWhatIsTooDeepOrTooLong) {
    constexpr size_t DEEP = 10000;
    // The bodies reach different parts of the compiler: nested brackets, signs, operators, call
    // chains, blocks, a name of a million characters, a huge number, an unclosed string and
    // comment, sheer length of script, and SQL with its own scanner for comments, host variables
    // and literals.
    for (const std::string& body : {
             "i = " + repeated("(", DEEP) + "1" + repeated(")", DEEP),
             "a = " + repeated("{", DEEP),
             "i = " + repeated("a[", DEEP) + "1" + repeated("]", DEEP),
             "i = " + repeated("- ", DEEP) + "i",
             "i = i" + repeated(" + i", DEEP),
             "this" + repeated(".f()", DEEP),
             repeated("if true then ", DEEP) + "i++",
             repeated("do\n", DEEP) + repeated("loop\n", DEEP),
             repeated("x", 1 << 20),
             "i = " + repeated("9", DEEP),
             "i = \"" + repeated("~", DEEP + 1),
             repeated("i += a[i]\n", 5000),
             std::string("/* never ends"),
             "select " + repeated("/* ", DEEP),
             "select a into :a" + repeated("[a", DEEP) + ";",
             "delete from t where a in (" + repeated(":i,", DEEP) + "1);",
             "delete " + repeated("'x' ", 2 * DEEP) + ";",
         }) {
        // Some bodies are very long, so only their first 40 characters go into the failure text.
        EXPECT_FALSE(try_script(body)) << body.substr(0, 40);
        // A refusal without a message would leave the user with nothing to go by, so it counts as
        // a failure too.
        EXPECT_FALSE(ob_cm_errors(ctx).empty()) << body.substr(0, 40);
    }
    // Shows that the limit isn't too tight: 490 additions still compile, where 10000 of the same
    // form are refused above.
    EXPECT_TRUE(try_script("i = i" + repeated(" + i", 490))) << errors();
}

// Words of a sound source dropped, doubled and exchanged: that gets further into the compiler than noise
// does.
TEST_F(Compiler, SurvivesScrambledSources) {
    // Starts with one empty word, so that back() is valid from the first character on. Each
    // character outside a name becomes a word of its own, followed by an empty one that collects
    // the next name.
    std::vector<std::string> words(1);
    for (const char c : std::string_view(ORDER)) {
        if (!std::isalnum(c) && c != '_')
            words.insert(words.end(), {std::string(1, c), ""});
        else
            words.back() += c;
    }
    // The empty collectors go away here; the words that remain still give ORDER exactly when
    // joined.
    std::erase(words, "");
    // The seed is fixed, so each run makes the same sources and a failure can be repeated.
    std::mt19937 random(6);
    // The environment variable sets the number of rounds for longer runs; without it there are
    // 100. A value that isn't a number counts as 0 and runs none.
    const char* rounds = std::getenv("KX_FUZZ_ROUNDS");
    for (int round = 0; round < (rounds ? std::atoi(rounds) : 100); ++round) {
        std::vector<std::string> scrambled = words;
        // Every tenth round, the first included, makes 300 changes and the others one to four.
        // Three changes in four put in a word from the sound source, and the fourth empties the
        // place.
        for (uint32_t changes = round % 10 ? 1 + random() % 4 : 300; changes--;)
            scrambled[random() % words.size()] = random() % 4 ? words[random() % words.size()] : "";
        std::string text;
        for (const std::string& word : scrambled)
            text += word;
        // A scrambled source may still be valid, so both outcomes are fine, but a refusal must
        // come with a message. The whole text is shown on failure, so that it can be compiled
        // alone.
        ASSERT_TRUE(try_compile({{u"n_order.udo", text}}) || !ob_cm_errors(ctx).empty()) << text;
    }
}

// Both tables take 3276 entries. The error has to point at the first entry that doesn't fit, not
// at the end of the list.
TEST_F(Compiler, TellsWhereATableIsFull) {
    const auto lines = [](const std::string& before, const std::string& behind) {
        std::string text;
        // Counts from 0 to 3280, which makes 3281 lines, five more than fit.
        for (int i = 0; i <= 3280; ++i)
            text += before + std::to_string(i) + behind + "\n";
        return text;
    };
    const std::string type = "global type n_full from nonvisualobject\nend type\n";
    const std::pair<std::string, std::string> cases[] = {
        {"shared variables\n" + lines("long f", "") + "end variables\n" + type +
             "public function long f (); return f0\nend function\n",
         "n_full.udo(3278,6): error 7: expected at most 3276 variables\n"},
        {"type e_full enumerated\n" + lines("v", "!,") + "last!\nend type\n" + type,
         "n_full.udo(3278,1): error 7: expected at most 3276 enumerated values\n"},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_FALSE(try_compile({{u"n_full.udo", text}}));
        // The whole text is compared, so the surplus entries that follow must not add messages of
        // their own.
        EXPECT_EQ(errors(), expected);
    }
}

// Each doubtful line stands near a similar one that is fine, so the test also catches warnings
// that come too often.
TEST_F(Compiler, WarnsOfWhatIsHardlyMeant) {
    // The three windows form a chain, w to w_heir to w_last, because some warnings depend on what
    // an ancestor did. Among the neighbours without a warning are -32768 for an integer, a byte
    // loop to 254, an unsigned loop down to 1, size = size where tag = tag is warned of, and
    // ST_made, which the create event names in another case.
    compile({{u"w.win", R"(global type w from window
string titel = "misspelt"
string tilte[]
string text = "short"
integer width = 40000
end type

event open;
integer i = -32768
unsignedinteger all = -1
for i = 1 to 32768
next
i = Rgb(1, 2, 3) + 70000
end event

type cb_1 from commandbutton within w
boolean enabeld = false
end type

type cb_2 from commandbutton
end type

type u_part from userobject
end type

type tab_1 from tab within w
end type

type cb_3 from commandbutton within tab_1
end type

type page_1 from userobject within tab_1
end type
)"},
             {u"w_heir.win", R"(global type w_heir from w
end type
private function long rank ();
byte b
uint u
for b = 0 to 254
next
for b = 1 to 255
next
for u = 3 to 1 step -1
next
for u = 3 to 0 step -1
next
if u <> null then b = 1
b = ++u
u = b-- - 1
b = u - -1
u = Len(Blob(b) + Blob("b") + Blob('c') + Blob("b", encodingansi!))
return 86400 * 365 * 100
end function
public subroutine set_tag (string tag, long size); size = size; tag = tag; end subroutine
type cb_1 from w`cb_1 within w_heir
string text = "changed"
end type
)"},
             {u"w_last.win", R"(global type w_last from w_heir
end type
private function long rank (); return 2; end function
type cb_1 from w`cb_1 within w_last
end type
forward prototypes
public function long sum (long a)
public function long average (long a)
end prototypes
public function long sum (long a, long b); return a + b; end function
type st_made from statictext within w_last
end type
type st_late from statictext within w_last
end type
on w_last.create
call super::create
this.ST_made = create ST_made // not st_late
end on
)"}});
    EXPECT_EQ(errors(),
              "w.win(2,8): warning 2: 'titel' is a new variable: is 'title' meant?\n"
              "w.win(5,17): warning 2: 40000 is too large for integer\n"
              "w.win(11,14): warning 2: 32768 is too large for integer\n"
              "w.win(17,9): warning 2: 'enabeld' is a new variable: is 'enabled' meant?\n"
              "w.win(20,6): warning 2: 'cb_2' lies in nothing: is 'within' missing?\n"
              "w.win(29,6): warning 2: 'cb_3' lies in 'tab_1', which doesn't show it\n"
              "w_heir.win(8,14): warning 2: a counter of type byte never gets beyond 255, so the loop "
              "doesn't end by itself\n"
              "w_heir.win(12,14): warning 2: a counter of type unsignedinteger never gets beyond 0, so the "
              "loop doesn't end by itself\n"
              "w_heir.win(14,6): warning 2: a comparison with null is never true: is IsNull meant?\n"
              "w_heir.win(15,5): warning 2: '++' counts only as a statement of its own\n"
              "w_heir.win(16,6): warning 2: '--' counts only as a statement of its own\n"
              "w_heir.win(18,14): warning 2: only texts and bytes give a blob that isn't empty: is BlobEdit "
              "meant?\n"
              "w_heir.win(19,20): warning 2: the result is too large for long\n"
              "w_heir.win(21,65): warning 2: 'tag' gets its own value: is 'this.tag' meant?\n"
              "w_last.win(3,23): warning 2: 'rank' takes the place of the private function of 'w_heir', "
              "also in the calls there\n"
              "w_last.win(4,16): warning 2: 'cb_1' passes over what 'w_heir' has changed: "
              "is 'from w_heir`cb_1' meant?\n"
              "w_last.win(10,22): warning 2: 'sum' has other parameters than its prototype, which is "
              "left without a script\n"
              "w_last.win(13,6): warning 2: 'st_late' is never made: the create event of 'w_last' "
              "doesn't name it\n");
}

// When two scripted events of a window have the same message, only one of them can get it.
TEST_F(Compiler, WarnsOfEventsWhoseMessageAnotherOneHas) {
    compile({{u"w.win", R"(global type w from window
event sized kxm_size
event pressed kxm_keydown
event typed kxm_char
end type
event sized; end event
event key; end event
event typed; end event
event open; end event
)"},
             {u"w_heir.win", R"(global type w_heir from w
event typed_too kxm_char
event left kxm_mousemove
end type
event sized; end event
event resize; end event
event key; end event
event typed_too; end event
event left; end event
)"},
             {u"n.udo", R"(global type n from nonvisualobject
event made kxm_constructor
end type
event made; end event
event constructor; end event
)"}});
    // sized is scripted in both windows under one name, which is plain overriding and gives no
    // warning. pressed is declared without a script, and no warning names it as taking the message
    // from key. The class n gives none either, though made is declared with kxm_constructor beside
    // a constructor event.
    EXPECT_EQ(errors(), "w_heir.win(6,7): warning 2: 'resize' never comes: 'sized' has its message kxm_size\n"
                        "w_heir.win(8,7): warning 2: 'typed_too' never comes: 'typed' has its message "
                        "kxm_char\n");
}

// Failure is the expected result here: the call has to return 0 and also leave a text that gives
// the reason.
TEST_F(Compiler, FailsToMakeMachineCodeAndSaysSo) {
    ASSERT_TRUE(ob_cm_bind_compiler_error(ctx));
    EXPECT_EQ(ob_cm_gen_exe_setup(ctx, nullptr), 0u);
    EXPECT_NE(errors().find("no machine code"), std::string::npos);
}

} // namespace
