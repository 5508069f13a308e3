#include "api/kxtools.h"
#include "groups/loading/obgrptab.h"

#include "classes/calls/obframe.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "support/group_library.h"
#include "support/memory_groups.h"

#include <string>
#include <vector>

static constexpr char16_t LIBRARY[] = u"one.kxl";

TEST(GroupTable, LocksFollowTheTable) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    const uint32_t id = add_group(ctx, LIBRARY, u"w_main.win")->id;

    const auto read = [&] {
        return ob_lock_group(ctx, id, false);
    };
    const auto write = [&] {
        return ob_lock_group(ctx, id, true);
    };
    const auto read_write = [&] {
        return ob_lock_group_readwrite(ctx, id);
    };
    const auto unlock = [&] {
        return ob_unlock_group(ctx, id);
    };
    const auto unlock_read = [&] {
        return ob_unlock_group_readlock(ctx, id);
    };
    struct State {
        OB_LOCK_STATE lock;
        uint32_t count;
    };
    constexpr State UNLOCKED = {OB_LOCK_NONE, 0};
    constexpr State SYSTEM = {OB_LOCK_SYSTEM, 0};
    struct {
        const char* name;
        std::function<uint32_t()> operation;
        State before;
        uint32_t result;
        State after;
    } const cases[] = {
        {"read", read, UNLOCKED, 1, {OB_LOCK_READ, 1}},
        {"read", read, {OB_LOCK_READ, 1}, 1, {OB_LOCK_READ, 2}},
        {"read", read, {OB_LOCK_WRITE, 0}, 0, {OB_LOCK_WRITE, 0}},
        {"read", read, SYSTEM, 0, SYSTEM},
        {"write", write, UNLOCKED, 1, {OB_LOCK_WRITE, 0}},
        {"write", write, {OB_LOCK_READ, 1}, 0, {OB_LOCK_READ, 1}},
        {"write", write, {OB_LOCK_WRITE, 0}, 0, {OB_LOCK_WRITE, 0}},
        {"write", write, SYSTEM, 0, SYSTEM},
        {"read-write", read_write, UNLOCKED, 1, {OB_LOCK_READ, 1}},
        {"read-write", read_write, {OB_LOCK_READ, 1}, 1, {OB_LOCK_READ, 2}},
        {"read-write", read_write, {OB_LOCK_WRITE, 0}, 1, {OB_LOCK_WRITE, 1}},
        {"read-write", read_write, SYSTEM, 0, SYSTEM},
        {"unlock", unlock, UNLOCKED, 0, UNLOCKED},
        {"unlock", unlock, {OB_LOCK_READ, 2}, 1, {OB_LOCK_READ, 1}},
        {"unlock", unlock, {OB_LOCK_READ, 1}, 1, UNLOCKED},
        {"unlock", unlock, {OB_LOCK_WRITE, 0}, 1, UNLOCKED},
        {"unlock", unlock, {OB_LOCK_WRITE, 2}, 0, {OB_LOCK_READ, 2}},
        {"unlock", unlock, SYSTEM, 0, SYSTEM},
        {"unlock read", unlock_read, UNLOCKED, 0, UNLOCKED},
        {"unlock read", unlock_read, {OB_LOCK_READ, 1}, 1, UNLOCKED},
        {"unlock read", unlock_read, {OB_LOCK_WRITE, 1}, 1, {OB_LOCK_WRITE, 0}},
        {"unlock read", unlock_read, {OB_LOCK_WRITE, 0}, 0, {OB_LOCK_WRITE, 0}},
        {"unlock read", unlock_read, SYSTEM, 0, SYSTEM},
    };
    OB_GROUP_SLOT* const slot = ob_group_slot(ctx, id);
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message()
                     << row.name << " in state " << row.before.lock << " with " << row.before.count);
        slot->lock_state = row.before.lock;
        slot->lock_count = row.before.count;
        EXPECT_EQ(row.operation(), row.result);
        EXPECT_EQ(slot->lock_state, row.after.lock);
        EXPECT_EQ(slot->lock_count, row.after.count);
    }
    slot->lock_state = OB_LOCK_NONE;
    EXPECT_EQ(ob_lock_group(ctx, OB_NO_GROUP, false), 0u);
}

TEST(GroupTable, UnlockedGroupsAreCleared) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    const uint32_t read = add_group(ctx, LIBRARY, u"w_read.win")->id;
    const uint32_t written = add_group(ctx, LIBRARY, u"w_written.win")->id;
    const uint32_t kept = add_group(ctx, LIBRARY, u"w_kept.win")->id;
    const uint32_t other = add_group(ctx, LIBRARY, u"w_other.win")->id;
    const auto loaded = [ctx](uint32_t id) {
        return ob_group_slot(ctx, id)->reference != nullptr;
    };
    ob_lock_group(ctx, read, false);
    ob_lock_group(ctx, written, true);
    EXPECT_EQ(ob_get_group_lock_count(ctx), 2u);

    ob_clear_all_other_unlocked_groups(ctx, kept);
    EXPECT_TRUE(loaded(read) && loaded(written) && loaded(kept));
    EXPECT_FALSE(loaded(other));
    EXPECT_TRUE(ob_is_group_unlocked(ctx, kept));
    ob_clear_unlocked_groups(ctx);
    EXPECT_FALSE(loaded(kept));
    EXPECT_EQ(std::u16string(ob_group_slot(ctx, kept)->entry_name), u"w_kept.win"); // still registered
    EXPECT_EQ(ob_is_group_in_memory(ctx, u"ONE.KXL", u"W_KEPT.WIN"), kept);
}

// The system type group's instances too, and those that destructors make in groups already done.
TEST(GroupTable, EveryInstanceEndsWithTheRun) {
    GroupSession session(LIBRARY);
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const system = ctx->sys_group;
    OB_GROUP* const locked = add_group(ctx, LIBRARY, u"w_locked.win");
    OB_GROUP* const unlocked = add_group(ctx, LIBRARY, u"w_unlocked.win");
    ob_lock_group(ctx, locked->id, false);
    const uint32_t unlocked_id = unlocked->id;
    ASSERT_EQ(system->id, 0);

    int events = 0;
    const auto destructor = [&] {
        ++events;
        EXPECT_EQ(ctx->runtime_on, 1u);
        EXPECT_EQ(ob_group_data(ctx, unlocked_id), unlocked);
        EXPECT_EQ(ob_group_data(ctx, system->id), system);
    };
    ob_set_runtime(ctx, 1);
    for (OB_GROUP* group : {system, locked, unlocked})
        new ListedInstance(ctx, group, destructor);
    new ListedInstance(ctx, system, [&] {
        destructor();
        new ListedInstance(ctx, unlocked, destructor);
    });
    OB_OBJECT* weak = new ListedInstance(ctx, locked, destructor);
    ob_insert_weak_ref(ctx, weak, &weak);

    ob_end_run(ctx);
    EXPECT_EQ(events, 6);
    EXPECT_EQ(ListedInstance::alive, 0);
    EXPECT_EQ(weak, nullptr);
    EXPECT_EQ(ob_group_slot(ctx, unlocked_id)->reference, nullptr);
}

// A destructor that always makes another instance doesn't keep the session from ending.
TEST(GroupTable, EndlessDestructorsAreGivenUp) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = add_group(ctx, LIBRARY, u"w_main.win");
    int events = 0;
    std::function<void()> again = [&] {
        if (++events < 100'000)
            new ListedInstance(ctx, group, again);
    };
    new ListedInstance(ctx, group, again);
    ob_end_run(ctx);
    EXPECT_LT(events, 100'000);
    EXPECT_EQ(ob_group_data(ctx, group->id), group); // its instance still needs it
    events = 100'000;
    ob_destroy_instances(ctx);
    EXPECT_EQ(ListedInstance::alive, 0);
}

TEST(GroupTable, GroupsStayWhileTheirCodeRuns) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = add_group(ctx, LIBRARY, u"f_main.fun");
    OB_ROUTINE_ENTRY routine = {};
    ob_init_looksym(ctx, &routine.variables, 8, 16, 50, ctx->session_subpool);
    ob_push_routine(ctx, &routine, ctx->session_subpool, group->id, OB_NO_CLASS, 0, 0, 0);
    ob_remove_group(ctx, group);
    EXPECT_EQ(ob_group_data(ctx, group->id), group);
    EXPECT_FALSE(ob_free_group_slot(ctx, group->id));
    EXPECT_EQ(ob_set_liblist(ctx, nullptr, 0, false), 1u); // its library leaves the list
    EXPECT_EQ(ob_group_data(ctx, group->id), group);
    ob_pop_routine(ctx);
    ob_del_looksym(ctx, &routine.variables);
    EXPECT_TRUE(ob_free_group_slot(ctx, group->id));
}

TEST(GroupTable, AnswersQuestions) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = add_group(ctx, LIBRARY, u"w_main.win");
    ListedInstance* const instance = new ListedInstance(ctx, group);
    EXPECT_EQ(std::u16string(ob_get_group_name(ctx, group->id)), u"w_main");
    EXPECT_EQ(std::u16string(ob_get_group_lib(ctx, group->id)), u"one.kxl");
    char16_t* const name = ob_get_group_full_name(ctx, group->id);
    EXPECT_EQ(std::u16string(name), u"w_main.win");
    ob_free_memory(ctx, name);

    ShrList* groups = ob_get_groups_shlist(ctx);
    EXPECT_EQ(shr_list_first(groups), reinterpret_cast<void*>(uintptr_t{group->id} + 1));
    ob_delete_groups_shlist(ctx, groups);
    ShrList* instances = ob_get_group_instlist_as_shlist(ctx, group->id);
    EXPECT_EQ(shr_list_first(instances), static_cast<OB_OBJECT*>(instance));
    ob_delete_instlist_shlist(ctx, instances);
    instance->destroy(true, true);

    EXPECT_EQ(ob_get_group_name(ctx, OB_NO_GROUP), nullptr);
    EXPECT_EQ(ob_get_group_full_name(ctx, OB_NO_GROUP), nullptr);
    EXPECT_EQ(ob_get_group_instlist_as_shlist(ctx, group->id), nullptr);
    EXPECT_EQ(ob_get_group_instlist_as_shlist(ctx, OB_NO_GROUP), nullptr);
    EXPECT_EQ(ob_find_loaded_group_by_name(ctx, u"w_main.win"), group);
    EXPECT_EQ(ob_find_loaded_group_by_name(ctx, u"w_none.win"), nullptr);
}
