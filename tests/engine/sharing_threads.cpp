// Sessions on several threads are the first to run the same groups, all at once: whatever is built on first
// use is built while the others want it too.
#include "classes/instances/obrtclass.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obcollect.h"
#include "numbers/classes.h"
#include "support/script_values.h"
#include "support/source_library.h"

#include <barrier>
#include <thread>

namespace {

// Compiles a small application into one library file, then has four threads load and run it at the
// same moment, in eight rounds, and compares the result of each thread with one fixed text. A
// barrier releases the threads together before they load and again before they run. Sharer opens a
// session on the common file, finds a group in it and calls a method of one of its classes. The
// second test has the threads walk the system classes together and checks that the parts of each
// class are there.
constexpr int THREADS = 4, ROUNDS = 8, KINDS = 12;

// run gives the same text whichever kind it starts with, because its twelve steps meet each of the
// twelve kinds once. The sum is 66 for number(), 66 for the dynamic call, 66 for place.x and 12 +
// 1278 for asked(1), as made goes from 101 to 112: 1488 in all. The last step, i = 11, leaves b7,
// Xbase and p11 in told. ended is 11 because one still holds the twelfth object.
const std::pair<const char16_t*, const char*> SOURCES[] = {
    {u"app.apl", R"(global variables
transaction sqlca
dynamicdescriptionarea sqlda
dynamicstagingarea sqlsa
error error
message message
long ended
end variables
global type app from application
end type
global app app
)"},
    {u"s_point.str", R"(global type s_point from structure
long x
string label
dec weights[2]
end type
)"},
    {u"f_point.fun", R"(global type f_point from function_object
end type
global function s_point f_point (long x); s_point p
p.x = x; p.label = "p" + String(x); p.weights[2] = 1.5
return p
end function
)"},
    {u"n_base.udo", R"(shared variables
long made = 100
string words[] = {"a", "b"}
end variables
global type n_base from nonvisualobject
event type long asked (long n)
end type
type prototypes
function long magnitude (long n) library "libc.so.6" alias for "abs"
end prototypes
type variables
string name = "base"
s_point place
end variables
on n_base.create
made++
end on
on n_base.destroy
ended++
end on
event asked; return n + made
end event
public function long number (); return 0
end function
public function string mixed (long n); return words[2] + String(magnitude(n))
end function
public function string mixed (string s); return Upper(s) + name
end function
)"},
    {u"n_work.udo", R"(global type n_work from nonvisualobject
end type
public function string run (long first); n_base one
korvobject some
string told
long i, sum, zero
for i = 0 to 11
    one = create using "n_kind" + String(Mod(first + i, 12))
    some = one
    one.place = f_point(i)
    sum += one.number() + some.dynamic number() + one.place.x + one.event asked(1)
    one.TriggerEvent("asked")
    told = one.mixed(-7) + some.dynamic mixed("x") + one.place.label
    if Mod(i, 5) = Mod(first, 5) then GarbageCollect()
next
try
    sum /= zero
catch (dividebyzeroerror e)
    told += " " + e.routinename
end try
some = create using "runtimeerror"
GarbageCollect()
return told + " " + String(sum) + " " + String(ended)
end function
)"}};

// n_kind0 to n_kind11 each add their own number to the 0 of n_base, so n_kind7 answers 7. The
// script in n_work has 11 and 12 written out, so KINDS can't change without that script and the
// expected text.
std::vector<OB_ENTRY_SOURCE> sources() {
    std::vector<OB_ENTRY_SOURCE> all;
    for (const auto& [entry, text] : SOURCES)
        all.push_back({entry, crlf(text)});
    for (int kind = 0; kind < KINDS; ++kind) {
        const std::string number = std::to_string(kind), name = "n_kind" + number;
        all.push_back(
            {shr_from_utf8(name + ".udo"), crlf("global type " + name + " from n_base\nend type\n" +
                                                "public function long number (); return super::number() + " +
                                                number + "\nend function\n")});
    }
    return all;
}

// With the same list of libraries as the others, and so with their loader.
struct Sharer : RunningSession {
    explicit Sharer(const char16_t* shared) {
        EXPECT_EQ(ob_set_liblist(ctx, &shared, 1, false), 1u);
        ob_set_default_appl(ctx, shared, u"app");
    }

    OB_GROUP* group(const char16_t* name) const {
        return ob_group_data(ctx, ob_group_reference(ctx, nullptr, name, classes::userobject));
    }

    std::string run(const OB_GROUP* work, uint32_t first) {
        OB_OBJECT* worker = ob_create_obinst(ctx, ob_class_reference(ctx, work->id, u"n_work"));
        OBDATA argument = ob_node(uint64_t{first}, OB_NEW_WORD, OB_LONG);
        worker->invokeDynamic(nullptr, 0, u"run", 1, &argument, nullptr);
        // The result or the text of the pending error is copied before both are released, so a
        // script that fails shows its message in the comparison.
        const std::string outcome = ctx->pending_exception ? shr_to_utf8(rt_pending_error_text(ctx))
                                                           : show(ctx, rtReturnValGet(ctx)->node);
        rt_take_error(ctx);
        rtReturnValFree(ctx);
        return outcome;
    }
};

} // namespace

TEST(SharedGroups, AreFirstRunByAllSessionsAtOnce) {
    const LibraryFile file;
    {
        // The author's session ends with this block, before the first round starts.
        const Sharer author(file.path());
        ASSERT_TRUE(ob_compile_sources(author.ctx, file.path(), sources()))
            << shr_to_utf8(ob_cm_error_report(author.ctx));
    }
    // In even rounds all four threads start with n_kind0. In odd rounds they start with 0, 3, 6
    // and 9, which also shifts the steps at which run collects garbage.
    for (int round = 0; round < ROUNDS; ++round) {
        std::barrier together(THREADS);
        const OB_GROUP* seen[THREADS];
        const auto session = [&](uint32_t number) {
            Sharer sharer(file.path());
            together.arrive_and_wait();
            sharer.start_application(u"app");
            // Each thread writes its own place before the second wait and reads seen[0] after it,
            // so the pointer is there when it is compared.
            const OB_GROUP* work = seen[number] = sharer.group(u"n_work");
            const KeptGroup kept(sharer.ctx, work);
            together.arrive_and_wait();
            EXPECT_EQ(work, seen[0]);
            // Threads 1 and 3 also load the source of both groups, while 0 and 2 may already be
            // running them.
            if (number % 2) {
                for (const char16_t* name : {u"n_base", u"n_work"})
                    EXPECT_TRUE(ob_load_group_source(sharer.ctx, sharer.group(name)->id));
            }
            // In step in one round, each with another class in the next.
            EXPECT_EQ(sharer.run(work, round % 2 * 3 * number), "\"b7Xbasep11 run 1488 11\"");
        };
        // Declared last, so the threads are joined at the end of the round before seen and
        // together, which they use by reference, go away.
        std::vector<std::jthread> threads;
        for (uint32_t number = 0; number < THREADS; ++number)
            threads.emplace_back(session, number);
    }
}

// The parts of a system class are read when somebody first asks for it.
TEST(SharedGroups, SystemClassesAreWholeForWhoeverAsksFirst) {
    std::barrier together(THREADS);
    const auto run = [&] {
        RunningSession session;
        const OB_GROUP* types = session.ctx->sys_group;
        together.arrive_and_wait();
        uint32_t classes = 0;
        for (uint32_t index = 0; index < types->types->classes.lookup->used; ++index) {
            const OB_TYPE_DESCRIPT* type =
                ob_declared_descriptor(types, ob_make_handle(OB_HANDLE_SYSTEM, index));
            if (!type || !type->class_decl)
                continue;
            ++classes;
            EXPECT_TRUE(type->routines && type->fields.lookup && type->vtable);
            EXPECT_TRUE(type->proto_entries || !type->class_decl->prototypes);
        }
        EXPECT_GT(classes, 100u);
        // No session ends until all threads have finished their walk.
        together.arrive_and_wait();
    };
    std::vector<std::thread> threads;
    for (int number = 0; number < THREADS; ++number)
        threads.emplace_back(run);
    for (std::thread& thread : threads)
        thread.join();
}
