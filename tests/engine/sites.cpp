// What call instructions remember, when the code that they found goes away.
#include "support/script_caller.h"

namespace {

// Runs one static and one dynamic call whose target changes between n_0 and n_1 from round to
// round, first with the groups collected in between, then with n_1 compiled again between two
// calls of the script. The totals show whether each call reached the code that was in force at
// that moment.
std::string kind(const std::string& name, const std::string& ancestor, const std::string& script) {
    return "global type " + name + " from " + ancestor +
           "\nend type\npublic function long value (long n);\n" + script + "\nend function\n";
}

// Each round meets a class that has just been loaded, and lets it go.
constexpr const char* ROUNDS = R"(
n_base one
long round, i, total
for round = 1 to 4
    one = create using "n_" + String(Mod(round, 2))
    for i = 1 to 3
        total += one.value(i) + one.dynamic value(i)
    next
    destroy one
    GarbageCollect()
next
return total)";

class Sites : public ScriptCaller {
protected:
    void SetUp() override {
        compile_scripts({ROUNDS}, {{u"n_base.udo", kind("n_base", "nonvisualobject", "return 0")},
                                   {u"n_0.udo", kind("n_0", "n_base", "return n")},
                                   {u"n_1.udo", kind("n_1", "n_base", "long by = 100\nreturn n * by")}});
    }
};

TEST_F(Sites, AGroupIsCollectedAndLoadedAgainBetweenCalls) {
    const uint32_t id = group(u"n_0")->id;
    // n_0 adds 2 * (1 + 2 + 3) = 12 and n_1 adds 1200, and each is met in two rounds: 2424.
    EXPECT_EQ(call(0), "2424");
    EXPECT_EQ(ob_group_slot(ctx, id)->reference, nullptr);
}

TEST_F(Sites, AClassIsCompiledAnewBetweenCalls) {
    const CollectorPause pause(ctx);
    EXPECT_EQ(call(0), "2424");
    compile({{u"n_1.udo", kind("n_1", "n_base", "double a, b\nb = n\nreturn a + b * 1000")}});
    // The new n_1 multiplies by 1000: 2 * 12000 + 24.
    EXPECT_EQ(call(0), "24024");
}

} // namespace
