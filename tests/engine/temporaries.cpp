// A loop that never returns to the host gives the collector no turn: its temporaries must end by themselves.
#include "support/script_caller.h"

namespace {

// Checks that temporary structures, objects and errors are released while a loop still runs. For
// each entry of STATEMENTS the test makes a function that repeats it 40 times, runs it through
// blocks_after() and compares the memory blocks then in use with those after a function that does
// nothing. What counts is the growth with the number of passes, not a fixed remainder.
constexpr char POINT[] = "global type s_point from structure\nlong x\nstring label\nend type\n";
constexpr char AUTOMATIC[] = "global type n_auto from nonvisualobject autoinstantiate\nlong x\nend type\n";
// own and met take their argument by value, lent, seen and anything take it as readonly, and fill
// takes it by reference, so the statements can cover these ways of passing.
constexpr char MAKER[] = R"(global type n_maker from nonvisualobject
s_point place
n_maker other
string name = "name"
long numbers[] = {1, 2}
double rate
event type long asked ()
end type
event asked; return 1
end event
public function n_maker made (); return create n_maker
end function
public function n_maker same (); return this
end function
public function s_point point (); s_point p
p.label = name
return p
end function
public function n_auto automatic (); n_auto one
return one
end function
public function any open (); return point()
end function
public function long own (s_point p); return p.x
end function
public function long lent (readonly s_point p); return p.x
end function
public function long met (n_maker one); return 1
end function
public function long seen (readonly n_maker one); return 1
end function
public function long anything (readonly any one); return 1
end function
public subroutine fill (ref s_point p); p = point()
end subroutine
public subroutine complain () throws exception; throw create exception
end subroutine
)";

// Each entry becomes the body of a loop and can use the variables that the test declares: m, auto,
// p, points, a, s, i, n and zero. zero is never set, so 1 / zero raises an error.
const char* const STATEMENTS[] = {
    "p = m.point()",
    "m.place = m.point()",
    "points[2] = m.point()",
    "m.fill(p)",
    "p = {1, 'label'}",
    "p = m.open()",
    "a = m.point()",
    "a = p; p = a",
    "points = {m.point(), p}",
    "auto = m.automatic()",
    "m.point()",
    "n = m.point().x",
    "s = m.point().label",
    "p = m.made().place",
    "n = m.made().numbers[2] + m.made().rate",
    "m.made().name = s",
    "m.made().numbers[1]++",
    "n = m.own(m.point())",
    "n = m.lent(m.point())",
    "n = m.lent({1, 'label'})",
    "n = m.met(m.made()) + m.met(create n_maker)",
    "n = m.seen(m.made())",
    "n = m.anything(m.made()) + m.anything(m.point())",
    "m.other = m.made().same().same()",
    "p = m.made().point()",
    "n = m.made().event asked()",
    "m.made().dynamic same()",
    "m.dynamic met(m.made()); m.dynamic own(p); m.dynamic lent(m.point())",
    "a = m.made(); s = a.ClassName()",
    "s = m.made().ClassName()",
    "m.TriggerEvent(m.made().ClassName())",
    "if IsValid(m.made()) then n++",
    "if IsNull(m.made()) then n++",
    "if m.made() = m.made() or m <> m.made() then n++",
    "if m.point() = p or m.point() <> m.point() then n++",
    "destroy m.made()",
    "try; m.complain(); catch (exception e); end try",
    "try; m.made().complain(); catch (exception e); finally; n++; end try",
    "try; n = 1 / zero; catch (runtimeerror e); s = e.GetMessage(); end try",
    "try; try; m.complain(); finally; throw create runtimeerror; end try; catch (throwable e); end try",
};

class Temporaries : public ScriptCaller {
protected:
    // The blocks in use when the script has returned, and before any collection.
    uint32_t blocks_after(size_t script) {
        // The interval is made as long as it can be, so that blocks which wait for the collector
        // stay in the count.
        ctx->gc_interval = UINT32_MAX;
        const std::u16string name = shr_from_utf8("f" + std::to_string(script));
        // This run checks the result and gets the work of a first use done; the count comes after
        // a second run.
        EXPECT_EQ(call(script), "0");
        const OB_CLASS_KEY type = key(name.c_str());
        ob_get_runtime_class(ctx, group(name.c_str()), ob_key_type(type))
            ->invokeDynamic(ctx, nullptr, 0, name.c_str(), 0, nullptr, nullptr);
        const uint32_t blocks = shr_get_memory_stats(heap).blocks;
        // Comes after the count is taken, so that the next function doesn't start with the
        // leftovers of this one.
        ob_run_garbage_collection(ctx, 1);
        return blocks;
    }
};

} // namespace

TEST_F(Temporaries, EndWithoutTheCollector) {
    constexpr uint32_t ROUNDS = 40;
    std::vector<std::string> scripts = {"return 0"};
    for (const std::string statement : STATEMENTS) {
        scripts.push_back("n_maker m; n_auto auto; s_point p, points[]; any a; string s; long i, n, zero\n"
                          "m = create n_maker\nfor i = 1 to " +
                          std::to_string(ROUNDS) + "\n" + statement + "\nnext");
    }
    compile_scripts(scripts, {{u"s_point.str", POINT}, {u"n_auto.udo", AUTOMATIC}, {u"n_maker.udo", MAKER}});
    ASSERT_FALSE(HasFailure());
    for (size_t i = 1; i < scripts.size(); ++i) {
        // Measured anew for each statement, as blocks that earlier functions keep in use raise the
        // level too.
        const uint32_t at_rest = blocks_after(0);
        // One block left behind by each of the 40 passes adds 40, twice the 20 at which the test
        // fails; a few blocks kept once get through.
        EXPECT_LT(blocks_after(i), at_rest + ROUNDS / 2) << STATEMENTS[i - 1];
    }
}
