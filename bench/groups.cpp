// What it costs to load the groups of a library, in the first session and in the next, and to collect
// garbage.
#include "api/kxtools.h"
#include "classes/instances/obcreate.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otcells.h"
#include "groups/building/obcmplist.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <optional>
#include <unistd.h>
#include <vector>

namespace {

// Measures loading a thousand groups, ordering them for a build and collecting garbage, all on a
// library written for the purpose to the temporary directory. A Session pairs a heap with a
// context whose library list holds one path. Library fills its file through a Session of its own
// when it is first needed, and the benchmarks then open further sessions on the same path.
class Session {
public:
    ShrHeap* const heap = shr_heap_create(0x10000);
    // Must stay below heap, since members are initialised in the order of declaration and this one
    // uses it.
    COB_THIS* const ctx = ob_mgr_init(nullptr, heap);

    explicit Session(const char16_t* library) {
        ob_set_liblist(ctx, &library, 1, false);
        ob_open_typedef_group(ctx, u"kxvm126.dll", u"_typedef.grp", 0);
    }
    ~Session() {
        // The context was set up on the heap, so it has to end first.
        ob_mgr_terminate(ctx);
        shr_heap_destroy(heap);
    }
};

// User objects with a field that holds an instance. Nine in ten inherit from the one before them.
class Library {
public:
    static constexpr uint32_t GROUPS = 1000;

    Library() {
        std::ignore = shr_lib_create(path(), nullptr);
        const Session session(path());
        for (uint32_t i = 0; i < GROUPS; ++i) {
            // save_object takes its entry name from the back of this list, so the name goes in
            // before the call.
            entries_.push_back(shr_format(u"u_%u.udo", i));
            // u_0, u_10 and so on start from nonvisualobject, while u_13 inherits from u_12 and so
            // on back to u_10. Going upwards saves an ancestor before the class that names it.
            save_object(session.ctx, i % 10 ? shr_format(u"u_%u", i - 1) : u"nonvisualobject", i);
        }
    }
    ~Library() { std::ignore = shr_lib_delete_file(path()); }

    const char16_t* path() const { return path_.c_str(); }

    OB_GROUP* load(const Session& session, uint32_t index) const {
        return ob_group_load_by_name(session.ctx, path(), entries_[index].c_str(), OB_LOCK_NONE, false);
    }
    void load_all(const Session& session, benchmark::State& state) const {
        for (uint32_t i = 0; i < GROUPS; ++i) {
            if (!load(session, i))
                return state.SkipWithError("a group failed to load");
        }
    }

private:
    void save_object(COB_THIS* ctx, const std::u16string& ancestor, uint32_t number) {
        OB_GROUP* group = ob_new_group(ctx, path(), entries_.back().c_str(), OB_LOCK_NONE, OB_LOAD_FULL);
        group->system_class = classes::userobject;
        group->set_build_state(OB_BUILD_COMPLETE);
        group->ancestor_time = group->modified_time;
        uint32_t status;
        const std::u16string name = group->name_text();
        const OB_TYPE_DECLARATION type = {name.c_str(), OB_HANDLE_GROUP, OB_TYPE_CLASS,
                                          ob_get_local_class(ctx, group, ancestor.c_str(), 0, &status)};
        const uint16_t handle = ob_type_declare(ctx, group, &type, &status);
        ob_add_glbsym_class(ctx, group, type.name, OB_GLBSYM_DECLARATION, 0, group->id, handle,
                            classes::userobject);

        // The number keeps the name apart from those of inherited fields: u_13 adds next_13 to
        // next_10, next_11 and next_12.
        const std::u16string field_name = shr_format(u"next_%u", number);
        const uint16_t flags =
            OB_DEFINED | ot_type_node_flags(ctx, ob_class_key(group->id, classes::korvobject));
        const OB_FIELD_DECLARATION field = {field_name.c_str(), flags, 0, classes::korvobject};
        uint32_t has_value;
        ob_type_field_decl(ctx, group, handle, &field, &has_value, &status);
        ob_build_instance_image(ctx, group, handle);
        ob_group_save(ctx, group->id, path(), nullptr);
        ob_liblist_clear_dirs(ctx);
    }

    // The process number keeps two runs at the same time from writing to one file.
    const std::u16string path_ =
        (std::filesystem::temp_directory_path() / ("kxbench" + std::to_string(getpid()) + ".kxl"))
            .u16string();
    std::vector<std::u16string> entries_;
};

const Library& library() {
    // Made on the first call, shared by the later ones, and destroyed with its file at a normal
    // exit.
    static const Library made;
    return made;
}

void load_1000_groups(benchmark::State& state, bool second_session) {
    std::optional<Session> first;
    // Makes the library now if need be, so that writing it is not timed.
    library();
    // The first session stays open in the optional until the function returns, with its groups
    // loaded, while the timed sessions come and go.
    if (second_session)
        library().load_all(first.emplace(library().path()), state);
    // Each round has a new Session, so opening and closing it count as well as the loads.
    for (auto _ : state)
        library().load_all(Session(library().path()), state);
}
BENCHMARK_CAPTURE(load_1000_groups, first_session, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(load_1000_groups, second_session, true)->Unit(benchmark::kMillisecond);

void order_1000_groups(benchmark::State& state) {
    const Session session(library().path());
    for (auto _ : state) {
        uint32_t count;
        uint32_t inconsistencies;
        OB_CMPLIST_ITEM* items =
            ob_build_ordered_compile_list(session.ctx, OB_BUILD_FULL, &count, &inconsistencies);
        ob_free_ordered_compile_list(session.ctx, items, count);
    }
}
BENCHMARK(order_1000_groups)->Unit(benchmark::kMillisecond);

// A ring of instances, and in `root` a holder of it.
void make_ring(const Session& session, uint32_t length, OB_OBJECT** root) {
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* group = library().load(session, 0);
    const OB_CLASS_KEY type = ob_class_key(group->id, ob_type_reference(ctx, group, group->name_text()));
    OB_OBJECT* last = *root = ob_create_obinst(ctx, type);
    // root is recorded as a holder apart from the fields, so clearing it leaves the ring held only
    // by itself.
    ob_insert_instance_ref(ctx, last, root);
    // The last pass closes the ring instead of creating an instance. With length 3 the first
    // instance is made above, passes 1 and 2 add two more, and pass 3 points back to the first.
    for (uint32_t i = 1; i <= length; ++i) {
        OBDATA* field = ob_get_field_data(ctx, last, ob_get_no_fields(ctx, last) - 1);
        last = field->instance = i < length ? ob_create_obinst(ctx, type) : *root;
        ob_insert_local_inst_ref_dbg(ctx, last, &field->instance, "", 0);
    }
}

void collect_100000_instances(benchmark::State& state, bool garbage) {
    const Session session(library().path());
    session.ctx->gc_interval = UINT32_MAX;
    ob_prepare_run(session.ctx);
    OB_OBJECT* root = nullptr;
    for (auto _ : state) {
        state.PauseTiming();
        // A ring in use is made once and serves all the rounds. For garbage, ob_clear_instance_ref
        // has to leave root null, or no new ring would be made for the next round.
        if (!root)
            make_ring(session, 100'000, &root);
        if (garbage)
            ob_clear_instance_ref(session.ctx, &root);
        state.ResumeTiming();
        ob_run_garbage_collection(session.ctx, 1);
    }
    ob_clear_instance_ref(session.ctx, &root);
}
BENCHMARK_CAPTURE(collect_100000_instances, in_use, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(collect_100000_instances, garbage, true)->Unit(benchmark::kMillisecond);

} // namespace
