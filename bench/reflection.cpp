// A walk over the definitions of a class's members, half of them variables and half functions, from cold
// caches.
#include "compiled_class.h"
#include "h/kxreflect.h"
#include "native/values/kxiobject.h"

#include <benchmark/benchmark.h>

namespace {

// The variables must stand together in one block before the functions, so the two halves grow in
// separate strings. A count of 100 gives v0 to v49 and f0 to f49.
std::string members(int64_t count) {
    std::string variables;
    std::string functions;
    for (int64_t index = 0; index < count / 2; ++index) {
        const std::string number = std::to_string(index);
        variables += "long v" + number + "\n";
        functions += "public function long f" + number + " (long n); return n\nend function\n";
    }
    return "type variables\n" + variables + "end variables\n" + functions;
}

// The pointer to a member function lets one loop serve variables and functions alike. Nobody asks
// for their number: the first index past the end fails and stops the loop.
template <class Member>
void read_names(KXIClassDef* type, KXRESULT (KXIClassDef::*at)(uint32_t, Member**)) {
    Counted<Member> member;
    Counted<KXIString> name;
    for (uint32_t index = 0; (type->*at)(index, member.receive()) >= 0; ++index)
        member->GetName(name.receive());
}

void walk(benchmark::State& state) {
    const CompiledClass bench(members(state.range()));
    for (auto _ : state) {
        // Without this, only the first pass would start cold, and the later ones would find what
        // it had built.
        ob_drop_reflection(bench.ctx, ob_key_group(bench.key));
        KXIClassDef* found;
        OBFindClassDefinition(bench.ctx, nullptr, u"n_bench", &found);
        const Counted type(found);
        read_names(type.get(), &KXIClassDef::GetVariableAt);
        read_names(type.get(), &KXIClassDef::GetScriptAt);
    }
    // The report then shows members per second, which can be compared between the sizes.
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(walk)->Arg(100)->Arg(1000)->Arg(4000)->Unit(benchmark::kMicrosecond);

} // namespace
