// The interpreter beside Lua on the same programs (*.cases, programs.lua): the processor time of one
// pass in the fast copy of the loop, the slow one and Lua, each the best of some runs that take turns. It
// fails when their results differ.
//
//     bench.programs [--no-slow] [--no-lua] [NAME...]
#include "classes/instances/obrtclass.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompile.h"
#include "numbers/classes.h"
#include "scripts/runner/table.h"
#include "support/running_session.h"

#include <lua5.4/lua.hpp>

#include <cmath>
#include <cstdio>
#include <ctime>
#include <optional>
#include <set>

namespace {

// The name ties three things together: the script function f_NAME, the Lua global NAME and the
// argument on the command line. A new program needs a row here as well as its scripts.
struct Program {
    const char* name;
    int32_t size; // its argument
    // How often one run does what `pass` names. It belongs to the size and must change with it:
    // the argument 18 of hanoi makes 2^18 - 1 = 262'143 moves.
    double passes;
    const char* pass;
    // False leaves out the measurement in the slow loop, and its column then shows a dash.
    bool is_linear_when_slow = true;
};

constexpr Program PROGRAMS[] = {
    {"empty_loop", 100'000'000, 1e8, "round"},
    {"long_arithmetic", 5'000'000, 5e6, "round"},
    {"sieve", 10'000'000, 49'465'738, "access"},
    {"fib_function", 32, 7'049'155, "call"},
    {"fib_method", 32, 7'049'155, "call"},
    {"fib_event", 32, 7'049'155, "call"},
    {"bodies", 50'000, 5e5, "pair"},
    {"mandelbrot", 400, 3'958'000, "round"},
    {"counter", 5'000'000, 5e6, "read and store"},
    {"getter", 2'000'000, 4e6, "call"},
    {"interest", 5'000, 6e5, "month"},
    {"append", 200'000, 4e5, "statement", false},
    {"mid_and_pos", 200'000, 2e5, "item"},
    {"any_sum", 2'000, 4e6, "sum"},
    {"any_sort", 100'000, 1e5, "element"},
    {"dynamic_call", 2'000'000, 2e6, "call"},
    {"throw", 1'000'000, 1e6, "throw"},
    {"states", 2'000'000, 2e6, "step"},
    {"letters", 500'000, 5e5, "letter"},
    {"split", 200'000, 12e5, "field"},
    {"sort_records", 50'000, 5e4, "record"},
    {"hash_map", 200'000, 2e5, "update"},
    {"trees", 200, 2e5, "node"},
    {"formats", 300'000, 3e5, "line"},
    {"matrices", 40, 864e4, "product"},
    {"append_blob", 80'000, 8e4, "statement", false},
    {"deep_calls", 200'000, 2e5, "round"},
    {"csv", 20'000, 2e4, "line"},
    {"queue", 40, 4e4, "task"},
    {"shapes", 3'000, 15e4, "shape"},
    {"statistics", 20'000, 1e6, "value"},
    {"points", 300'000, 3e5, "move"},
    {"builder", 200'000, 2e5, "row"},
    {"invoice", 500'000, 5e5, "item"},
    {"loan", 20'000, 498'920, "month"},
    {"orders", 10'000, 2e5, "order"},
    {"accounts", 500'000, 5e5, "round"},
    {"vectors", 1'000'000, 1e6, "sum"},
    {"list", 10'000, 5e5, "node"},
    {"longs", 2'000'000, 2e6, "step"},
    {"by_reference", 2'000'000, 4e6, "call"},
    {"permutations", 9, 623'530, "call"},
    {"heap", 50'000, 5e4, "task"},
    {"triggers", 1'000'000, 2e6, "event"},
    {"stack", 500'000, 1e6, "item"},
    {"queens", 8, 2'057, "place"},
    {"hanoi", 18, 262'143, "move"},
    {"memo", 10'000, 97e4, "call"},
    {"digits", 200'000, 1'088'895, "digit"},
    {"hashes", 50'000, 5e4, "text"},
    {"deliveries", 100'000, 1e5, "delivery"},
    {"wages", 500'000, 5e5, "employee"},
    {"imports", 400'000, 4e5, "field"},
    {"staff", 2'000, 2e5, "employee"},
    {"tools", 200'000, 6e5, "call"},
    {"labels", 500'000, 5e5, "label"},
    {"evaluate", 100'000, 1e5, "formula"},
    {"routes", 300, 12e3, "town"},
    {"life", 50, 8e4, "cell"},
    {"ledger", 3'000, 15e4, "posting"},
    {"words", 10'000, 22e4, "word"},
    {"counters", 500'000, 5e5, "tick"},
    {"machine", 200'000, 18e5, "code"},
    {"calendar", 300'000, 3e5, "day"},
    {"workdays", 300'000, 3e5, "day"},
    {"mistakes", 300'000, 3e5, "division"},
    {"sheet", 1'000, 6e5, "cell"},
    {"listeners", 50'000, 3e5, "listener"},
    {"tickets", 300'000, 3e5, "ticket"},
    {"opening_hours", 500'000, 5e5, "moment"},
    {"shifts", 5'000, 15e4, "day"},
    {"undo", 10'000, 25e4, "edit"},
    {"patterns", 500'000, 5e5, "code"},
    {"cleanup", 200'000, 2e5, "file"},
    {"complex", 200'000, 2e5, "product"},
    {"small_numbers", 1'000'000, 1e6, "row"},
    {"mixed", 300'000, 3e5, "value"},
    {"scan", 30'000, 132e4, "letter"},
    {"bookings", 100'000, 1e5, "booking"},
    {"optional_prices", 1'000'000, 1e6, "price"},
    {"income_taxes", 300'000, 3e5, "income"},
    {"project_plan", 5'000, 5e3, "plan"},
    {"recent", 200'000, 2e5, "find"},
    {"rentals", 500'000, 5e5, "rental"},
    {"same_sound", 50'000, 1e5, "name"},
    {"packets", 100'000, 1e5, "packet"},
    {"refusals", 400'000, 4e5, "order"},
    {"insertion", 5'000, 1e5, "line"},
};

using Result = std::optional<int64_t>;

// All programs are compiled once, when the engine is built, so a run measures no compilation. The
// runs share one session.
class Engine : public RunningSession {
public:
    Engine() {
        std::vector<OB_ENTRY_SOURCE> entries;
        for (const char* table : {KX_BENCH_FOLDER "/programs.cases", KX_BENCH_FOLDER "/business.cases",
                                  KX_BENCH_FOLDER "/amounts.cases", KX_BENCH_FOLDER "/company.cases",
                                  KX_BENCH_FOLDER "/projects.cases", KX_BENCH_FOLDER "/office.cases",
                                  KX_BENCH_FOLDER "/links.cases"}) {
            // The entries of all tables are gathered before anything is compiled, so that they go
            // to the compiler in one call.
            for (const Source& source : Table(table).sources)
                entries.push_back({shr_from_utf8(source.entry), shr_from_utf8(source.text)});
        }
        // The report is turned into the text of the exception at once, and main() prints it. The
        // application starts only after everything has compiled.
        if (!ob_compile_sources(ctx, library(), entries))
            throw std::runtime_error(shr_to_utf8(ob_cm_error_report(ctx)));
        ctx->clear_new_data = 0; // as while an executable runs
        start_application();
    }

    // One name serves three times: for the group, for its class and for the function that is
    // called. The lookup is part of each run and so of its time, but it happens once in a run,
    // beside many thousands of passes.
    Result run(const Program& program, bool slowly) {
        const std::u16string name = u"f_" + shr_from_utf8(program.name);
        const uint32_t group = ob_group_reference(ctx, nullptr, name.c_str(), classes::function_object);
        const OB_CLASS_KEY key = ob_class_reference(ctx, group, name.c_str());
        OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, ob_group_data(ctx, group), ob_key_type(key));
        OBDATA size = ob_node(static_cast<uint32_t>(program.size), OB_NEW_LONG, OB_LONG);
        OBDATA result;
        ShrList no_watchpoints = {};
        // A list of watchpoints selects the slow copy of the loop even when it is empty, and null
        // selects the fast one. The list is a local variable, so the pointer has to be cleared
        // before this function returns or throws.
        ctx->watchpoints = slowly ? &no_watchpoints : nullptr;
        const int32_t status = type->invokeDynamic(ctx, nullptr, 0, name.c_str(), 1, &size, &result);
        ctx->watchpoints = nullptr;
        if (status < 0)
            throw std::runtime_error(program.name + (": " + shr_to_utf8(rt_pending_error_text(ctx))));
        // The lower 32 bits are read as a signed number, so that 0xFFFFFFFF becomes -1. Lua counts
        // in 64 bits, so a program's result must fit into 32 for the two to agree.
        return static_cast<int32_t>(result.value);
    }
};

// Nothing for a program that Lua can't express.
Result run_lua(const Program& program) {
    // Every run gets a fresh state, and no run sees the globals of the one before. Opening it and
    // loading the files count towards the time. The pointer closes the state on every way out, the
    // exceptions included.
    const std::unique_ptr<lua_State, decltype(&lua_close)> state(luaL_newstate(), lua_close);
    lua_State* lua = state.get();
    luaL_openlibs(lua);
    for (const char* file :
         {KX_BENCH_FOLDER "/programs.lua", KX_BENCH_FOLDER "/amounts.lua", KX_BENCH_FOLDER "/company.lua",
          KX_BENCH_FOLDER "/projects.lua", KX_BENCH_FOLDER "/office.lua", KX_BENCH_FOLDER "/links.lua"}) {
        // The message belongs to the Lua state, but the exception keeps a copy, which outlives the
        // closing of the state.
        if (luaL_dofile(lua, file))
            throw std::runtime_error(lua_tostring(lua, -1));
    }
    // A global that no file has set is nil. The empty result shows as a dash and can't disagree
    // with the engine.
    if (lua_getglobal(lua, program.name) == LUA_TNIL)
        return std::nullopt;
    lua_pushinteger(lua, program.size);
    // The function and its argument are on the Lua stack, and the call replaces them with exactly
    // one result, which is then at index -1.
    lua_call(lua, 1, 1);
    return lua_tointeger(lua, -1);
}

struct Measurement {
    Result result;
    // Infinity loses against the first time taken. Without a run the result stays empty, and the
    // seconds are never printed.
    double seconds = HUGE_VAL;

    void take(auto run) {
        // This clock counts the processor time of the process, so waiting for other processes
        // doesn't spoil a figure.
        const std::clock_t start = std::clock();
        result = run();
        seconds = std::min(seconds, static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    }
    // The unit is the number of seconds that prints as 1.00. An empty result prints a dash of the
    // same width, which keeps the columns in line.
    void print(double unit) const {
        result ? std::printf("%10.2f", seconds / unit) : std::printf("%10s", "-");
    }
};

// False when the results differ.
bool measure(Engine& engine, const Program& program, bool with_slow, bool with_lua) {
    constexpr int RUNS = 3;
    Measurement fast, slow, lua;
    // The fast loop and Lua take turns, so that a change in the machine's speed meets both. The
    // slow loop runs once, after them.
    for (int run = 0; run < RUNS; ++run) {
        fast.take([&] { return engine.run(program, false); });
        if (with_lua)
            lua.take([&] { return run_lua(program); });
    }
    if (with_slow && program.is_linear_when_slow)
        slow.take([&] { return engine.run(program, true); });

    std::printf("%-16s%-16s", program.name, program.pass);
    // The order is that of the headings in main(). With 1e8 passes the unit is 0.1 s, so a run of
    // 0.5 s prints as 5.00 ns.
    for (const Measurement& each : {fast, slow, lua})
        each.print(program.passes * 1e-9);
    // The ratio borrows print(): the time of Lua is the unit, and the result of Lua decides
    // whether there is a dash. With 0.2 s against 0.8 s it prints 0.25.
    Measurement{lua.result, fast.seconds}.print(lua.seconds);
    // The fast run has either given a value or thrown, so there is one to read. A missing result
    // of the others is replaced by this one and counts as equal.
    const int64_t checksum = *fast.result;
    const bool agree =
        slow.result.value_or(checksum) == checksum && lua.result.value_or(checksum) == checksum;
    std::printf("%12ld%s\n", checksum, agree ? "" : "  DIFFERS");
    return agree;
}

} // namespace

int main(int count, char** arguments) try {
    std::set<std::string> names(arguments + 1, arguments + count);
    // erase() returns how many names it removed, so a flag that is there gives false. It also
    // leaves only programs in the set: "--no-lua sieve" measures sieve alone, without Lua.
    const bool with_slow = !names.erase("--no-slow");
    const bool with_lua = !names.erase("--no-lua");
    Engine engine;
    std::printf("%-16s%-16s%10s%10s%10s%10s%12s\n", "program", "ns for each", "fast", "slow", "Lua",
                "fast/Lua", "checksum");
    bool agree = true;
    for (const Program& program : PROGRAMS) {
        // With &= the remaining programs are still measured after one has differed. A name that
        // isn't in the table selects nothing.
        if (names.empty() || names.contains(program.name))
            agree &= measure(engine, program, with_slow, with_lua);
    }
    // The exit code is 0 when all measured programs agree and 1 otherwise, as after an exception.
    return !agree;
} catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
