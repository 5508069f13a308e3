#include "groups/loading/obliblist.h"

#include "core/context/kxthread.h"
#include "core/context/obmemory.h"
#include "core/symbols/obsymtab.h"
#include "shr/text/shr_text.h"
#include "support/memory_groups.h"

#include <string>
#include <vector>

namespace {

using Names = std::vector<const char16_t*>;

uint32_t set(COB_THIS* ctx, const Names& names) {
    return ob_set_liblist(ctx, names.data(), static_cast<uint32_t>(names.size()), false);
}

int32_t validate(COB_THIS* ctx, const Names& names) {
    return ob_validate_liblist(ctx, names.data(), static_cast<uint32_t>(names.size()));
}

std::u16string listed(COB_THIS* ctx) {
    uint32_t count;
    char16_t** const names = ob_get_liblist(ctx, &count);
    std::u16string all;
    for (uint32_t i = 0; i < count; ++i)
        all += std::u16string(i ? u"," : u"") + names[i];
    ob_free_memory(ctx, names);
    return all;
}

// Every record, the engine's own and those outside the list too.
std::u16string records(COB_THIS* ctx) {
    std::u16string all;
    for (const ShrListNode* node = ctx->lib_list->first; node; node = node->next) {
        const auto* library = static_cast<const OB_LIBRARY*>(node->element);
        const bool engine = shr_names_equal(library->name, ob_engine_library(ctx)); // whatever file it is
        all += static_cast<char16_t>(u'0' + library->kind) +
               std::u16string(engine ? u"kxvm126.dll" : library->name) + u" ";
    }
    return all;
}

// A group with a shared variable, declared as the group's own before the group is registered.
OB_GROUP* add_group_with_variable(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    OB_GROUP* group = ob_create_group_structure(ctx, u"w_main");
    uint32_t error;
    ob_var_declare(ctx, &group->shared, u"counter", ob_with_storage(0, OB_KIND_LONG), 0, OB_LONG, &error);
    ob_loader_register(ctx, group, {library, entry});
    return group;
}

uint64_t& counter(COB_THIS* ctx, uint32_t id) {
    return ob_group_slot(ctx, id)->shared->lookup->entries[0].node.value;
}

} // namespace

TEST(LibraryList, KeepsTheGivenOrder) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(records(ctx), u"1kxvm126.dll ");
    EXPECT_EQ(listed(ctx), u"");
    EXPECT_EQ(set(ctx, {u"b.kxl", u"a.kxl", u"B.KXL"}), 1u);
    EXPECT_EQ(listed(ctx), u"b.kxl,a.kxl");
    set(ctx, {u"a.kxl", u"c.kxl", u"b.kxl"});
    EXPECT_EQ(records(ctx), u"1kxvm126.dll 0a.kxl 0c.kxl 0b.kxl ");

    const char16_t* const more[] = {u"C.kxl", u"d.kxl"};
    EXPECT_EQ(ob_add_liblist(ctx, more, 2), 1);
    EXPECT_EQ(listed(ctx), u"a.kxl,c.kxl,b.kxl,d.kxl");
    EXPECT_EQ(ob_add_liblist(ctx, nullptr, 2), -2);
    EXPECT_EQ(ob_add_liblist(ctx, more, 0), -2);
    set(ctx, {});
    EXPECT_EQ(records(ctx), u"1kxvm126.dll ");
}

TEST(LibraryList, TakesTheGroupsOfLeavingLibrariesAlong) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    set(ctx, {u"a.kxl", u"b.kxl"});
    const uint32_t stays = add_group(ctx, u"a.kxl", u"w_a.win")->id;
    OB_GROUP* const leaves = add_group(ctx, u"b.kxl", u"w_b.win");
    const uint32_t outside = add_group(ctx, u"x.kxl", u"w_x.win")->id;
    const uint32_t locked = add_group(ctx, u"y.kxl", u"w_y.win")->id;
    ob_lock_group(ctx, locked, false);
    EXPECT_EQ(records(ctx), u"1kxvm126.dll 0a.kxl 0b.kxl 2x.kxl 2y.kxl ");

    EXPECT_EQ(validate(ctx, {u"a.kxl"}), 1);
    bool destroyed = false;
    new ListedInstance(ctx, leaves, [&] {
        destroyed = true;
        EXPECT_EQ(listed(ctx), u"a.kxl,b.kxl");
        EXPECT_EQ(set(ctx, {u"c.kxl"}), 0u); // not from within
    });
    EXPECT_EQ(validate(ctx, {u"a.kxl"}), -2);
    EXPECT_EQ(validate(ctx, {u"B.KXL"}), 1);

    const uint32_t left = leaves->id;
    EXPECT_EQ(set(ctx, {u"c.kxl", u"a.kxl"}), 1u);
    EXPECT_TRUE(destroyed);
    EXPECT_EQ(records(ctx), u"1kxvm126.dll 0c.kxl 0a.kxl 2y.kxl ");
    for (const uint32_t id : {left, outside})
        EXPECT_EQ(ob_group_slot(ctx, id)->entry_name, nullptr);
    for (const uint32_t id : {stays, locked})
        EXPECT_NE(ob_group_slot(ctx, id)->reference, nullptr);
}

// A library is added while an instance lives, and the session goes on with its groups; also when other
// sessions use them.
TEST(LibraryList, KeepsWhatIsInUse) {
    for (const bool shared : {false, true}) {
        SCOPED_TRACE(shared);
        Session other;
        set(other.ctx, {u"a.kxl", u"b.kxl"});
        Session session;
        COB_THIS* const ctx = session.ctx;
        set(ctx, {u"a.kxl", u"b.kxl"});
        ASSERT_EQ(ctx->group_loader, other.ctx->group_loader);

        OB_GROUP* const group = add_group_with_variable(ctx, u"a.kxl", u"w_main.win");
        const uint32_t id = group->id;
        const uint32_t idle = add_group(ctx, u"b.kxl", u"w_idle.win")->id;
        if (shared) {
            EXPECT_EQ(ob_group_data(other.ctx, id), group);
            EXPECT_NE(ob_group_data(other.ctx, idle), nullptr);
        }
        ListedInstance* const window = new ListedInstance(ctx, group);
        counter(ctx, id) = 7;

        set(ctx, {u"new.kxl", u"a.kxl", u"b.kxl"});
        EXPECT_NE(ctx->group_loader, other.ctx->group_loader);
        EXPECT_EQ(ob_group_data(ctx, id), group);
        EXPECT_EQ(ob_loader_find_or_load(ctx, {u"A.kxl", u"W_MAIN.win"}, false), group);
        EXPECT_EQ(counter(ctx, id), 7u);
        EXPECT_EQ(ob_group_slot(ctx, idle)->reference == nullptr, shared); // to be read anew

        // Ids go on meaning the same in both sessions, whoever makes new groups.
        const uint32_t later = add_group(other.ctx, u"b.kxl", u"w_later.win")->id;
        EXPECT_NE(add_group(ctx, u"b.kxl", u"w_another.win")->id, later);
        other.end();
        EXPECT_EQ(ob_group_data(ctx, id), group);
        window->destroy(true, true);
    }
}

TEST(LibraryList, StaysWhileAChildRuntimeUsesIt) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    set(ctx, {u"a.kxl"});
    OB_GROUP* const group = add_group(ctx, u"a.kxl", u"w_main.win");
    COB_THIS* child = nullptr;
    ASSERT_EQ(ob_create_child_runtime(ctx, &child), KX_OK);
    EXPECT_EQ(set(ctx, {u"b.kxl"}), 0u);
    EXPECT_EQ(set(child, {u"b.kxl"}), 0u);
    EXPECT_EQ(listed(ctx), u"a.kxl");

    // A group that the child brings in lives on in its parent's table; its instances don't.
    OB_GROUP* const added = add_group(child, u"x.kxl", u"w_child.win");
    new ListedInstance(child, group);
    ListedInstance* const own = new ListedInstance(ctx, group);
    ob_clear_unlocked_groups(ctx); // leaves all as it is
    ob_end_run(child);
    EXPECT_EQ(ListedInstance::alive, 1);
    new ListedInstance(child, added);
    ob_mgr_terminate(child);
    EXPECT_EQ(ListedInstance::alive, 1);
    EXPECT_EQ(ob_group_data(ctx, added->id), added);
    EXPECT_EQ(ob_group_data(ctx, group->id), group);
    own->destroy(true, true);
    rt_add_task(ctx);
    EXPECT_EQ(set(ctx, {u"b.kxl"}), 1u);
}

TEST(LibraryList, NamesTheApplication) {
    Session session;
    COB_THIS* const ctx = session.ctx;
    ob_set_default_appl(ctx, u"a.kxl", u"first");
    ob_set_default_appl(ctx, ctx->appl_lib, u"second");
    EXPECT_EQ(std::u16string(ctx->appl_lib), u"a.kxl");
    EXPECT_EQ(std::u16string(ctx->appl_name), u"second.apl");
}
