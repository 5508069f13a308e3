// The interpreter beside Lua on the same programs: the fast copy of the loop, the slow one, and Lua, each
// with its time for one pass of the innermost loop. The label is the program's result, which must be the same
// for all three.
#include "support/pcode.h"

#include <benchmark/benchmark.h>
#include <lua5.4/lua.hpp>

namespace {

// Writes each program both as instructions for the interpreter and as Lua source, and times them.
// postfix turns an expression into pushes and operators, set adds the target and the assignment,
// whole and real fix the type, and loop puts a counted loop round a body; calls nested in each
// other give the entries of PROGRAMS their code. REGISTERED enters three benchmarks for each
// program: ours runs the instructions, theirs the Lua text, and both end in report.
struct Program {
    const char* name;
    double passes;
    std::string locals;
    std::string code; // leaves the result
    const char* lua;
};

// An expression in postfix order, of variables, numbers and + - * /, all of one type; @ indexes an array.
std::string postfix(const std::string& type, const std::string& text) {
    const bool is_double = type == "DOUBLE";
    const std::map<std::string, std::string> operators = {{"+", "ADD_"}, {"-", "SUB_"}, {"*", "MULT_"},
                                                          {"/", "DIV_"}, {"%", "MOD_"}, {"<=", "LE_"},
                                                          {">", "GT_"}};
    std::string code;
    std::istringstream words(text);
    // Each word gives its instructions with a semicolon at the end, so pieces can be joined as
    // they are. As LONG, "t 31 *" gives PUSH_LOCAL_VAR t;PUSH_CONST_LONG 31;MULT_LONG;
    for (std::string word; words >> word; code += ';') {
        const size_t at = word.find('@');
        // Operators are tested first and as whole words, so "-" subtracts while "-1" falls through
        // to the constants.
        if (operators.contains(word))
            code += operators.at(word) + type;
        else if (at != std::string::npos)
            code += "PUSH_LOCAL_VAR " + word.substr(0, at) + "; PUSH_LOCAL_VAR " + word.substr(at + 1) +
                    "; CALC_UNBOUNDED_ARRAY_BOUND; INDEX_ERR_CHK" + (is_double ? "_DBL" : "");
        else if (std::isalpha(word[0]))
            code += (is_double ? "PUSH_LOCAL_VAR_DOUBLE " : "PUSH_LOCAL_VAR ") + word;
        else
            code += "PUSH_CONST_" + type + " " + word;
    }
    return code;
}

std::string set(const std::string& type, const std::string& variable, const std::string& value) {
    const size_t at = variable.find('@');
    const std::string target = at == std::string::npos
                                   ? "PUSH_LOCAL_VAR_LV " + variable
                                   : "PUSH_LOCAL_VAR " + variable.substr(0, at) + "; PUSH_LOCAL_VAR " +
                                         variable.substr(at + 1) + "; CALC_UNBOUNDED_ARRAY_BOUND; INDEX_LV";
    // The target is pushed before the value, and the assignment comes last: "i" and "1" as LONG
    // give PUSH_LOCAL_VAR_LV i;PUSH_CONST_LONG 1;ASSIGN_LONG 0;
    return target + ";" + postfix(type, value) + "ASSIGN_" + type + " 0;";
}
std::string whole(const std::string& variable, const std::string& value) {
    return set("LONG", variable, value);
}
std::string real(const std::string& variable, const std::string& value) {
    return set("DOUBLE", variable, value);
}

// Its labels are named after the counter.
std::string loop(const std::string& counter, const std::string& first, const std::string& last,
                 const std::string& body, const std::string& by = "1") {
    // The test stands at the top, so a first value past the last skips the body altogether. The
    // bounds and the step are postfix expressions themselves: the sieve starts j at "i i +" and
    // steps by "i". Two loops in one program need different counters, or their labels would clash.
    // A body can leave early by a jump to the end label, as mandelbrot does with end_n.
    return whole(counter, first) + "top_" + counter + ":" + postfix("LONG", counter + " " + last + " <=") +
           "JUMPFALSE end_" + counter + ";" + body + "PUSH_LOCAL_VAR_LV " + counter + ";" +
           postfix("LONG", by) + "ADDASSIGN_LONG 0 0; JUMP top_" + counter + "; end_" + counter + ":";
}

// The passes follow from the loops. bodies makes 100 * 100 * 100, or 1e6. The sieve's 4.8e6 adds
// up 1e6 passes of k, nearly as many of i and about 2.8e6 of j. mandelbrot could make 200 * 200 *
// 50, or 2e6, but many points leave early. A new bound has to go into the instructions, the Lua
// text and the passes alike, or results and times no longer compare.
const Program PROGRAMS[] = {
    {"empty_loop", 1e7, "long i", loop("i", "1", "10000000", "") + "PUSH_CONST_LONG 0",
     "for i = 1, 10000000 do end return 0"},
    {"long_arithmetic", 1e6, "long i, long t",
     loop("i", "1", "1000000", whole("t", "t 31 * i + 1000003 %")) + "PUSH_LOCAL_VAR t",
     "local t = 0 for i = 1, 1000000 do t = (t * 31 + i) % 1000003 end return t"},
    {"sieve", 4.8e6, "long i, long j, long k, long n, long primes, long flags[]",
     whole("n", "1000000") + loop("k", "1", "n", whole("flags@k", "1")) +
         loop("i", "2", "n",
              "PUSH_LOCAL_VAR flags; PUSH_LOCAL_VAR i; CALC_UNBOUNDED_ARRAY_BOUND; INDEX_ERR_CHK;" +
                  postfix("LONG", "0 >") + "JUMPFALSE next;" + whole("primes", "primes 1 +") +
                  loop("j", "i i +", "n", whole("flags@j", "0"), "i") + "next:") +
         "PUSH_LOCAL_VAR primes",
     R"(local n, flags, primes = 1000000, {}, 0
        for k = 1, n do flags[k] = 1 end
        for i = 2, n do
            if flags[i] > 0 then primes = primes + 1 for j = i + i, n, i do flags[j] = 0 end end
        end
        return primes)"},
    {"mandelbrot", 1.03e6,
     "long x, long y, long n, long total, double cr, double ci, double r, double i, double rr, double ii",
     real("ci", "-1") +
         loop("y", "1", "200",
              real("cr", "-1.5") +
                  loop("x", "1", "200",
                       real("r", "0") + real("i", "0") +
                           loop("n", "1", "50",
                                real("rr", "r r *") + real("ii", "i i *") + postfix("DOUBLE", "rr ii + 4 >") +
                                    "JUMPTRUE end_n;" + real("i", "2 r * i * ci +") +
                                    real("r", "rr ii - cr +") + whole("total", "total 1 +")) +
                           real("cr", "cr 0.01 +")) +
                  real("ci", "ci 0.01 +")) +
         "PUSH_LOCAL_VAR total",
     R"(local total, ci = 0, -1.0
        for y = 1, 200 do
            local cr = -1.5
            for x = 1, 200 do
                local r, i = 0.0, 0.0
                for n = 1, 50 do
                    local rr, ii = r * r, i * i
                    if rr + ii > 4.0 then break end
                    i = 2.0 * r * i + ci r = rr - ii + cr total = total + 1
                end
                cr = cr + 0.01
            end
            ci = ci + 0.01
        end
        return total)"},
    {"bodies", 1e6, "long k, long n, long i, long j, double d, double x[], double v[]",
     loop("k", "1", "100", real("d", "d 1 +") + real("x@k", "d d *") + real("v@k", "0")) +
         loop("n", "1", "100",
              loop("i", "1", "100",
                   loop("j", "1", "100", real("d", "x@j x@i -") + real("v@i", "v@i d d d * 1 + / +")))) +
         whole("i", "1") + postfix("DOUBLE", "v@i 1000 *") + "CNV_DOUBLE_TO_LONG 1",
     R"(local x, v = {}, {}
        for k = 1, 100 do x[k] = k * k + 0.0 v[k] = 0.0 end
        for n = 1, 100 do for i = 1, 100 do for j = 1, 100 do
            local d = x[j] - x[i] v[i] = v[i] + d / (d * d + 1.0)
        end end end
        return math.floor(v[1] * 1000))"},
};

void report(benchmark::State& state, const Program& program, const std::string& result) {
    state.SetLabel(result);
    // The two flags together turn the number of passes into time for one pass: a run of 0.05
    // seconds with 1e7 passes shows 5 nanoseconds.
    state.counters["pass"] = {program.passes,
                              benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}

void ours(benchmark::State& state, const Program& program, bool slowly) {
    PcodeSession session;
    session.notes_variables = false;
    // Defined once before the loop, so that only running is timed.
    const auto routine = session.define(program.locals, program.code + "; STORE_RETURN_VAL 1");
    std::string result;
    for (auto _ : state)
        result = slowly ? session.run_slowly(routine).result : session.run(routine).result;
    report(state, program, result);
}

void theirs(benchmark::State& state, const Program& program) {
    std::string result;
    // A new state, its libraries and the parsing are part of each round here, unlike in ours,
    // where the routine is ready beforehand.
    for (auto _ : state) {
        lua_State* lua = luaL_newstate();
        luaL_openlibs(lua);
        (void)luaL_dostring(lua, program.lua);
        // Copied before the state closes, since the text belongs to Lua. If the program fails, the
        // error message is on top of the stack and becomes the label.
        result = lua_tostring(lua, -1);
        lua_close(lua);
    }
    report(state, program, result);
}

// PROGRAMS must stay above this, because objects in one source file are initialised in the order
// of their definitions and the loop reads it at start-up.
const bool REGISTERED = [] {
    for (const Program& program : PROGRAMS) {
        const std::string name = program.name;
        benchmark::RegisterBenchmark((name + "/fast").c_str(), ours, program, false);
        benchmark::RegisterBenchmark((name + "/slow").c_str(), ours, program, true);
        benchmark::RegisterBenchmark((name + "/lua").c_str(), theirs, program);
    }
    return true;
}();

} // namespace
