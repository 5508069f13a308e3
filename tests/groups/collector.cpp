/*
 * Builds instances that refer to one another in rings, runs the garbage collection and counts what
 * is left and how many destroy scripts ran. The fixture makes one class whose last field can hold
 * another instance, and link() both fills that field and registers the reference. A ring has no
 * reference from outside unless a test adds one, so the collector alone can end it. The last test
 * works with stored groups and also checks which of them are unloaded with their instances.
 */
#include "groups/loading/obcollect.h"

#include "numbers/classes.h"
#include "os/os_thread.h"
#include "support/group_library.h"
#include "support/script_session.h"

namespace {

// The last field of an instance holds another one.
void link(COB_THIS* ctx, OB_OBJECT* from, OB_OBJECT* to) {
    // Works for classes whose last field is an instance, so "next" has to be declared after any
    // other field.
    OBDATA* field = ob_get_field_data(ctx, from, ob_get_no_fields(ctx, from) - 1);
    field->instance = to;
    ob_insert_local_inst_ref_dbg(ctx, to, &field->instance);
}

class Collector : public ::testing::Test {
protected:
    ScriptSession session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"n_node");
    ScriptClass node{session, group, u"n_node", system_types::NONVISUALOBJECT};
    uint32_t destroy_event = node.declare(u"destroy", {}, {}, true);
    uint32_t destroyed = 0;

    // The class must be complete before the field is added, and the instance image is built after
    // that, so that it has room for "next".
    Collector() {
        node.complete();
        declare_field(ctx, node, u"next", node.handle);
        EXPECT_EQ(ob_build_instance_image(ctx, group, node.handle), 0u);
        session.set_script(node, destroy_event, [this] { ++destroyed; });
    }

    // Each new instance is linked from the one before, and the last one back to the first. A
    // length of 1 gives an instance that refers to itself.
    OB_OBJECT* make_ring(uint32_t length) {
        OB_OBJECT* const first = session.create(node);
        OB_OBJECT* last = first;
        for (uint32_t i = 1; i < length; ++i) {
            OB_OBJECT* next = session.create(node);
            link(ctx, std::exchange(last, next), next);
        }
        link(ctx, last, first);
        return first;
    }
    uint32_t alive() const { return ob_group_slot(ctx, group->id)->instances.live; }
};

TEST_F(Collector, FollowsAndEndsLongChains) {
    // Long enough to exhaust the stack if the references were followed, or the instances ended, by
    // recursion.
    constexpr uint32_t LENGTH = 100'000;
    OB_OBJECT* root = make_ring(LENGTH);
    ob_insert_instance_ref(ctx, root, &root);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(alive(), LENGTH);
    ob_clear_instance_ref(ctx, &root);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(alive(), 0u);
    EXPECT_EQ(destroyed, LENGTH);
}

TEST_F(Collector, DestroyScriptsMakeAndEndInstances) {
    OB_OBJECT* kept = nullptr;
    make_ring(2);
    OB_OBJECT* victim = make_ring(1);
    // A weak reference doesn't keep the victim alive; it lets the script below reach it.
    ob_insert_weak_ref(ctx, victim, &victim);
    session.set_script(node, destroy_event, [&] {
        // Just the first script does the work. The count reaches 4: that ring member, the victim,
        // the instance made and destroyed at once, and the other ring member. The 50 of the new
        // ring and kept remain, which makes 51.
        if (++destroyed > 1)
            return;
        ob_destroy_obinst(ctx, victim);
        ob_destroy_obinst(ctx, session.create(node));
        make_ring(50); // the list grows under the sweep
        kept = session.create(node);
        ob_insert_instance_ref(ctx, kept, &kept);
        ob_run_garbage_collection(ctx, 1); // does nothing
    });
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(destroyed, 4u);
    EXPECT_EQ(alive(), 51u);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(alive(), 1u);
    ASSERT_NE(kept, nullptr);
    ob_clear_instance_ref(ctx, &kept);
}

// As at the end of a run. The tool lies first in the list.
TEST_F(Collector, EndsWhoUsesAnInstanceBeforeIt) {
    OB_OBJECT* tool = session.create(node);
    OB_OBJECT* user = session.create(node);
    link(ctx, user, tool);
    ob_insert_weak_ref(ctx, tool, &tool);
    ob_insert_weak_ref(ctx, user, &user);
    session.set_script(node, destroy_event, [&] {
        ++destroyed;
        // The user's script runs first, with its weak reference still set. That reference is null
        // by the time the tool's script runs, while the tool's own lasts through its script.
        EXPECT_EQ(destroyed == 1, user != nullptr);
        EXPECT_NE(tool, nullptr);
    });
    ob_destroy_instances(ctx);
    EXPECT_EQ(destroyed, 2u);
}

TEST_F(Collector, KeepsItsInterval) {
    make_ring(2);
    ctx->gc_interval = 60'000;
    ctx->gc_last_tick = os_tick_ms();
    ob_run_garbage_collection(ctx, 0);
    EXPECT_EQ(alive(), 2u);
    // Puts the last collection just over the interval of 60,000 ms back. With the runtime off even
    // a forced call does nothing; once it is on, an unforced one collects.
    ctx->gc_last_tick -= 60'001;
    ctx->runtime_on = 0;
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(alive(), 2u);
    ctx->runtime_on = 1;
    ob_run_garbage_collection(ctx, 0);
    EXPECT_EQ(alive(), 0u);
}

TEST(GroupCollector, ACycleTakesItsGroupsAlong) {
    LibraryFile library;
    GroupSession session(library.path());
    COB_THIS* const ctx = session.ctx;
    const auto object = [&](const char16_t* entry) {
        return GroupBuilder(ctx, library.path(), entry, classes::window);
    };
    const uint32_t base = object(u"w_base.win").save();
    GroupBuilder heir = object(u"w_node.win").inherit(u"w_base");
    heir.add_field(u"next", classes::korvobject);
    heir.finish_fields();
    const uint32_t node = heir.save();
    const uint32_t locked = object(u"w_locked.win").save();
    GroupBuilder counting = object(u"w_shared.win");
    counting.add_shared_text(u"ss_text", u"kept");
    const uint32_t shared = counting.save();
    // A lock and a shared variable are the two reasons tested here for a group to stay loaded
    // without instances.
    ob_lock_group(ctx, locked, false);
    ob_prepare_run(ctx);
    ASSERT_NE(ob_group_data(ctx, shared), nullptr);

    OB_OBJECT* first = session.create(ob_group_data(ctx, node));
    ob_insert_instance_ref(ctx, first, &first);
    OB_OBJECT* second = session.create(ob_group_data(ctx, node));
    link(ctx, first, second);
    link(ctx, second, first);
    // Second is held through first alone, and the weak reference shows when it has gone.
    ob_insert_weak_ref(ctx, second, &second);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_TRUE(second && session.has_loaded(node) && session.has_loaded(base));

    ob_clear_instance_ref(ctx, &first);
    ob_run_garbage_collection(ctx, 1);
    EXPECT_EQ(second, nullptr);
    // The ancestor goes with its heir, since nothing else uses it.
    EXPECT_FALSE(session.has_loaded(node) || session.has_loaded(base));
    EXPECT_TRUE(session.has_loaded(locked) && session.has_loaded(shared));
    EXPECT_NE(session.create(ob_group_data(ctx, node)), nullptr); // and it comes back
}

} // namespace
