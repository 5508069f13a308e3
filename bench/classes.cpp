// What it costs to get from a handle to a class, up to its ancestors, from a name to a class, and from a
// class to an instance.
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "compiled_class.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>
#include <string>
#include <vector>

namespace {

// Groups with ids, as much of them as classes need. The first one has the system types.
class Session {
public:
    COB_THIS context;
    COB_THIS* const ctx = &context;

    Session() {
        context.heap = shr_heap_create(0);
        table_.blocks[0] = slots_;
        context.group_slots = &table_;
        context.sys_group = make_group();
    }
    ~Session() { shr_heap_destroy(context.heap); }

    OB_GROUP* make_group() {
        const uint32_t id = table_.count++;
        OB_GROUP* group = &groups_[id];
        group->id = static_cast<uint16_t>(id);
        group->subpool = shr_subpool_create(context.heap);
        group->pool = ob_init_conpool(ctx, 200, group->subpool);
        group->globals = ob_init_glbsym(ctx, 10, group->subpool);
        group->types = ob_init_typedef(ctx, 10, 10, group->subpool);
        references_[id].group = group;
        references_[id].load_state = OB_LOAD_FULL;
        slots_[id].reference = &references_[id];
        return group;
    }

    uint16_t declare(OB_GROUP* group, const char16_t* name, uint16_t ancestor) {
        const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor};
        uint32_t status;
        return ob_type_declare_class(ctx, group, &declaration, &status);
    }

    uint16_t refer(OB_GROUP* group, OB_GROUP* other, uint16_t handle) {
        uint32_t status;
        const uint16_t reference =
            ob_add_external_class_ref(ctx, u"other", group, other->id, handle, 2, &status);
        for (uint32_t i = 0; i < group->globals->used; ++i)
            group->globals->entries[i].flags |= OB_GLBSYM_RESOLVED;
        return reference;
    }

private:
    static constexpr uint32_t GROUPS = 8;
    OB_GROUP groups_[GROUPS] = {};
    OB_GroupReference references_[GROUPS];
    OB_GROUP_SLOT slots_[OB_SLOTS_PER_BLOCK] = {};
    OB_GROUP_TABLE table_ = {};
};

void resolve_reference(benchmark::State& state) {
    Session session;
    OB_GROUP* from = session.make_group();
    OB_GROUP* to = session.make_group();
    const uint16_t reference = session.refer(from, to, session.declare(to, u"w_main", OB_NO_CLASS));
    for (auto _ : state) {
        OB_GROUP* group = from;
        uint16_t handle = reference;
        benchmark::DoNotOptimize(ob_class_indirect(session.ctx, &group, &handle));
        benchmark::DoNotOptimize(group);
    }
}
BENCHMARK(resolve_reference);

// Each of five ancestors in a group of its own.
void find_remote_ancestor(benchmark::State& state) {
    Session session;
    OB_GROUP* group = session.make_group();
    const OB_CLASS_REF top = {group, session.declare(group, u"w_main", OB_NO_CLASS)};
    uint16_t handle = top.handle;
    for (int level = 0; level < 5; ++level) {
        OB_GROUP* heir = session.make_group();
        handle = session.declare(heir, u"w_main", session.refer(heir, group, handle));
        group = heir;
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(
            ob_is_an_ancestor(session.ctx, group, handle, top.group, top.handle, nullptr));
}
BENCHMARK(find_remote_ancestor);

void find_class_by_name(benchmark::State& state) {
    Session session;
    OB_GROUP* group = session.make_group();
    std::vector<std::u16string> names(static_cast<size_t>(state.range()));
    for (size_t i = 0; i < names.size(); ++i) {
        const std::string number = std::to_string(i * 7919);
        names[i] = u"str_" + std::u16string(number.begin(), number.end());
        session.declare(group, names[i].c_str(), OB_NO_CLASS);
    }
    std::shuffle(names.begin(), names.end(), std::mt19937());
    size_t next = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(ob_type_reference(session.ctx, group, names[next++ % names.size()].c_str()));
}
BENCHMARK(find_class_by_name)->Arg(10)->Arg(1000);

void create_and_drop(benchmark::State& state, const char* fields) {
    const CompiledClass type(std::string("type variables\n") + fields + "\nend variables");
    for (auto _ : state) {
        OB_OBJECT* instance = ob_create_obinst(type.ctx, type.key);
        ob_insert_instance_ref(type.ctx, instance, &instance);
        ob_clear_instance_ref(type.ctx, &instance);
    }
}
BENCHMARK_CAPTURE(create_and_drop, ten_numbers, "long a, b, c, d, e, f, g, h, i, j");
BENCHMARK_CAPTURE(
    create_and_drop, ten_mixed,
    "long a, b = 2; boolean c; string d, e = 'text'; dec f; double g; date h; long i[]; n_bench j");

} // namespace
