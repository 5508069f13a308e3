// Groups copied, renamed, saved elsewhere, kept aside, shared and linked.
#include "api/kxtools.h"
#include "engine/errors/rterror.h"
#include "groups/loading/oblink.h"
#include "groups/loading/obproject.h"
#include "numbers/classes.h"
#include "support/group_library.h"

namespace {

class GroupOps : public ::testing::Test {
protected:
    // Both libraries are declared before the session, which is given their paths, and so they are
    // destroyed after it.
    LibraryFile library;
    LibraryFile other;
    GroupSession session{{library.path(), other.path()}};
    COB_THIS* const ctx = session.ctx;

    GroupBuilder window(const char16_t* entry) { return {ctx, library.path(), entry, classes::window}; }
    // Only for slots with an entry name: a slot whose group gave way to another has null there,
    // which can't become a string.
    std::u16string entry_of(uint32_t id) { return ob_group_slot(ctx, id)->entry_name; }
};

TEST_F(GroupOps, CopiesClassesAndCode) {
    const uint32_t id = make_window(ctx, library.path())->id;
    // Names are compared without regard to case, so this would copy the group onto itself.
    EXPECT_EQ(ob_copy_group(ctx, id, u"W_MAIN", library.path()), 0u);
    ASSERT_EQ(ob_copy_group(ctx, id, u"w_copy", other.path()), 1u);
    // The original goes before the copy is looked at, so the copy has to stand on its own.
    ob_free_group_slot(ctx, id);
    OB_GROUP* copy = ob_find_group_in_lib(ctx, other.path(), u"w_copy.win");
    ASSERT_NE(copy, nullptr);
    EXPECT_NE(ob_type_reference(ctx, copy, u"str_point"), OB_NO_CLASS);
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(copy, ob_type_reference(ctx, copy, u"w_main"));
    ASSERT_EQ(type->class_decl->prototypes, 2u);
    const OB_PCODE_BLOCK* code = ob_fetch_routine(type, type->prototypes[1].routine, nullptr)->pcode;
    EXPECT_EQ(std::vector(code->code, code->code + code->code_size / 2),
              (std::vector<uint16_t>{SM_PUSH_CONST_LONG, 7, 0, SM_STORE_RETURN_VAL, 1, SM_RETURN}));
}

TEST_F(GroupOps, RenamingSparesAnEntryThatFailsToLoad) {
    const uint32_t id = window(u"w_one.win").save();
    const uint32_t sound = window(u"w_sound.win").save();
    window(u"w_damaged.win").save();
    // Unloads the groups, so that the rename meets the damaged entry in the library and not a
    // sound group in memory.
    ob_clear_unlocked_groups(ctx);
    library.add({u"w_damaged.win"});
    EXPECT_EQ(ob_rename_group(ctx, id, u"w_damaged"), 0u);
    EXPECT_EQ(entry_of(id), u"w_one.win");
    EXPECT_FALSE(library.read(u"w_damaged.win").empty());

    // A group of that name that does load gives way: its slot loses the entry name, and the name
    // now leads to the renamed group.
    EXPECT_EQ(ob_rename_group(ctx, id, u"w_sound"), 1u);
    EXPECT_EQ(std::u16string(ob_get_group_name(ctx, id)), u"w_sound");
    EXPECT_EQ(ob_group_reference(ctx, nullptr, u"w_sound", classes::window), id);
    EXPECT_EQ(ob_group_slot(ctx, sound)->entry_name, nullptr);
}

TEST_F(GroupOps, SavesElsewhereOrSaysThatItFailed) {
    const uint32_t id = window(u"w_one.win").save();
    EXPECT_EQ(ob_group_save_win(ctx, id, u"/no/such.kxl", nullptr, 1), 0u);
    EXPECT_EQ(std::u16string(ob_get_group_lib(ctx, id)), library.path());
    EXPECT_EQ(ob_group_save_win(ctx, id, other.path(), nullptr, 1), 1u);
    EXPECT_EQ(ob_restore_group(ctx, id), 1u);
    EXPECT_TRUE(ob_group_data(ctx, id)->flags & OB_GROUP_IS_WINDOW);

    EXPECT_EQ(ob_delete_group_with_name(ctx, other.path(), u"w_one", classes::window), 1u);
    EXPECT_TRUE(other.entries().empty());
    // After deletion by name the group is no longer loaded, unlike after ob_delete_group in the
    // next test.
    EXPECT_EQ(ob_group_data(ctx, id), nullptr);
}

TEST_F(GroupOps, MovesGroupsAndDeletesTheirEntries) {
    const uint32_t id = window(u"w_one.win").save();
    EXPECT_EQ(ob_group_declare(ctx, library.path(), u"w_one", classes::window), id);
    EXPECT_EQ(ob_move_group(ctx, id, u"/no/such.kxl"), 0u);
    EXPECT_EQ(ob_move_group(ctx, id, library.path()), 1u);
    // A move changes only where the group belongs. The entry in library is left alone, which is
    // why it can be copied from there further down.
    ASSERT_EQ(ob_move_group(ctx, id, other.path()), 1u);
    EXPECT_EQ(std::u16string(ob_get_group_lib(ctx, id)), other.path());
    EXPECT_TRUE(other.entries().empty()) << "until it is saved";
    EXPECT_EQ(ob_group_save(ctx, id, other.path(), nullptr), 1u);
    const std::vector<std::u16string> saved = other.entries();
    EXPECT_FALSE(saved.empty());

    OB_GROUP* const group = ob_group_data(ctx, id);
    EXPECT_EQ(ob_delete_group(ctx, id), 1u);
    EXPECT_TRUE(other.entries().empty());
    EXPECT_EQ(ob_group_data(ctx, id), group) << "it stays loaded";
    EXPECT_EQ(ob_delete_group(ctx, OB_NO_GROUP), 0u);

    // The calls with names work on stored entries. The copy gives the same entries as the save
    // did, and the move goes onto the entry that library still has.
    EXPECT_EQ(ob_copy_group_with_name(ctx, u"w_one.win", library.path(), other.path()), 1u);
    EXPECT_EQ(other.entries(), saved);
    EXPECT_FALSE(library.entries().empty());
    EXPECT_EQ(ob_move_group_with_name(ctx, u"w_one.win", other.path(), library.path()), 1u);
    EXPECT_TRUE(other.entries().empty());
}

TEST_F(GroupOps, KnowWhetherARelativeIsLocked) {
    const uint32_t base = window(u"w_base.win").save();
    const uint32_t heir = window(u"w_heir.win").inherit(u"w_base").save();
    const uint32_t stranger = window(u"w_stranger.win").save();
    const auto locked = [&](uint32_t id, char16_t mode) {
        // The pair is ancestor first, then descendant. The mode must match the lock: one taken
        // with true is found as W, one taken with false as R.
        return std::pair(ob_is_ancestor_locked(ctx, id, mode), ob_is_descendent_locked(ctx, id, mode));
    };
    EXPECT_EQ(ob_is_any_group_locked(ctx), 0u);
    ob_lock_group(ctx, base, false);
    ob_lock_group(ctx, heir, true);
    EXPECT_EQ(ob_is_any_group_locked(ctx), 1u);
    EXPECT_EQ(locked(heir, u'R'), std::pair(1u, 0u));
    EXPECT_EQ(locked(heir, u'W'), std::pair(0u, 0u)) << "itself doesn't count";
    EXPECT_EQ(locked(base, u'W'), std::pair(0u, 1u));
    EXPECT_EQ(locked(base, u'R'), std::pair(0u, 0u));
    EXPECT_EQ(locked(stranger, u'R'), std::pair(0u, 0u));
}

TEST_F(GroupOps, SourcesThatDoNotLoadAreNotOverwritten) {
    const uint32_t id = window(u"w_one.win").save();
    ob_clear_unlocked_groups(ctx);
    const std::u16string_view text = u"global type w_one from window\r\n"; // never ended
    library.write(ctx, u"w_one.srw",
                  [&] { ob_write(ctx, text.data(), static_cast<uint32_t>(2 * text.size())); });
    const Bytes source = library.read(u"w_one.srw");
    // The group was unloaded above, so these calls can't fall back on a copy in memory. All three
    // must report 0 and leave the source as it was.
    EXPECT_EQ(ob_group_save(ctx, id, library.path(), nullptr), 0u);
    EXPECT_EQ(ob_copy_group(ctx, id, u"w_two", library.path()), 0u);
    EXPECT_EQ(ob_save_working_group(ctx, id), 0u);
    EXPECT_EQ(library.read(u"w_one.srw"), source);
}

TEST_F(GroupOps, WorkingCopiesComeBack) {
    OB_GROUP* const original = make_window(ctx, library.path());
    const uint32_t id = original->id;
    // Sets the group aside, and the attempt takes its slot. Restoring brings back the very same
    // object, not a reloaded one, hence the comparison of pointers.
    ASSERT_EQ(ob_save_working_group(ctx, id), 1u);
    const OB_GROUP* const attempt = window(u"w_main.win").group;
    EXPECT_EQ(ob_group_data(ctx, id), attempt);
    EXPECT_EQ(ob_restore_working_group(ctx), 1u);
    EXPECT_EQ(ob_group_data(ctx, id), original);

    OB_GROUP* const next = ob_create_group_structure(ctx, u"w_main");
    // Replacing doesn't free the old group; it belongs to the caller, who deletes it below.
    EXPECT_EQ(ob_replace_group(ctx, id, next), 1u);
    EXPECT_EQ(ob_group_data(ctx, id), next);
    ob_del_group_structure(ctx, original);

    // The group heap outlives sessions. One that ends while a working copy is set aside must free
    // that copy too.
    const uint32_t blocks = shr_get_memory_stats(ob_group_heap()).blocks;
    {
        GroupSession ending(other.path());
        EXPECT_EQ(ob_save_working_group(ending.ctx, make_window(ending.ctx, other.path())->id), 1u);
    }
    EXPECT_EQ(shr_get_memory_stats(ob_group_heap()).blocks, blocks);
}

TEST_F(GroupOps, SystemTypesAreShared) {
    COB_THIS* const child = ob_mgr_init(session.log, session.heap);
    // The first argument receives and the second gives. The new child has no system types yet, so
    // it can't give any.
    EXPECT_EQ(ob_share_typedef_group(ctx, child), 0u);
    EXPECT_EQ(ob_share_typedef_group(child, ctx), 1u);
    EXPECT_EQ(ob_group_data(child, child->sys_group_id), ctx->sys_group);
    // The child lets go of the borrowed group before it ends, because ctx still uses it.
    EXPECT_EQ(ob_unshare_typedef_group(child), 1u);
    ob_mgr_terminate(child);
    EXPECT_NE(ob_type_reference(ctx, ctx->sys_group, u"window"), OB_NO_CLASS);
}

// --- Links -------------------------------------------------------------------------------------------------

// w_main uses w_near, which uses w_main again, w_far in the other library, and a class that nobody has.
class Link : public GroupOps {
protected:
    // The members are initialized in this order, after the fixture's session. w_near and w_far
    // don't exist yet when the first references to them are saved: until linking, a reference is
    // just a name.
    const uint32_t main = window(u"w_main.win").refer_to(u"w_near", OB_GLBSYM_CLASS).save();
    const uint32_t near = window(u"w_near.win")
                              .refer_to(u"w_main", OB_GLBSYM_CLASS)
                              .refer_to(u"w_far", OB_GLBSYM_CLASS)
                              .refer_to(u"w_none", OB_GLBSYM_CLASS)
                              .save();
    const uint32_t far = GroupBuilder(ctx, other.path(), u"w_far.win", classes::window).save();

    // The group must refer to the name, as nothing else ends the search. The pointer is good only
    // while the group stays loaded.
    OB_GLBSYM_ENTRY* reference(uint32_t id, const char16_t* name) {
        const OB_GROUP* group = ob_group_data(ctx, id);
        OB_GLBSYM_ENTRY* entry = group->globals->entries;
        while (!shr_names_equal(ob_glbsym_name(group, entry), name))
            ++entry;
        return entry;
    }
    // Joins the texts without a separator; without a list the result is empty.
    std::u16string messages() const {
        std::u16string all;
        for (const ShrListNode* node = ctx->link_errors ? ctx->link_errors->first : nullptr; node;
             node = node->next)
            all += static_cast<const char16_t*>(node->element);
        return all;
    }
    const std::u16string missing =
        u"外部変数 w_none が参照できませんオブジェクト 'w_near.win' から参照されている";
};

TEST_F(Link, BeforeARunResolvesOneGroup) {
    EXPECT_EQ(ob_link_project(ctx, OB_NO_GROUP), 0u);
    // Linking succeeds although w_none can't be found, and no message is left. References of other
    // groups aren't touched, so the one in main stays open.
    EXPECT_EQ(ob_link_project(ctx, near), 1u);
    EXPECT_EQ(ctx->mode, OB_MODE_DESIGN);
    EXPECT_TRUE(reference(near, u"w_far")->is_resolved());
    EXPECT_EQ(reference(near, u"w_far")->group, far);
    EXPECT_FALSE(reference(near, u"w_none")->is_resolved() || reference(main, u"w_near")->is_resolved());
    EXPECT_EQ(messages(), u"");
}

TEST_F(Link, InABuildFollowsAllReferences) {
    // A class from a library in this list stays unresolved, yet isn't reported as missing. The
    // list holds the address of shipped, so both have to last through the builds.
    OB_BUILD_LIBRARY shipped = {1, other.path()};
    ShrList* libraries = shr_list_create(ctx->heap, ctx->session_subpool);
    EXPECT_TRUE(shr_list_add(libraries, &shipped));
    ctx->build_libraries = libraries;
    ob_set_mode(ctx, OB_MODE_BUILD);
    // The build unloads the group and keeps its linked symbols in resolved_copy, in the same
    // order, so an index from the reloaded group fits the copy.
    const auto as_linked = [&](const char16_t* name) {
        const auto* copy = static_cast<OB_GLBSYM_ENTRY*>(ob_group_slot(ctx, near)->resolved_copy);
        return copy[reference(near, name) - ob_group_data(ctx, near)->globals->entries];
    };
    for (int build = 0; build < 2; ++build) { // the first one leaves marks on groups that it unloads
        ob_clear_unlocked_groups(ctx);
        ob_free_link_error_list(ctx);
        EXPECT_EQ(ob_link_project(ctx, main), 1u);
        // This check comes first, because as_linked loads the group again.
        EXPECT_FALSE(session.has_loaded(near));
        EXPECT_TRUE(as_linked(u"w_main").is_resolved());
        EXPECT_FALSE(as_linked(u"w_far").is_resolved());
        EXPECT_EQ(messages(), missing);
        EXPECT_EQ(ctx->link_error_flag, 0u);
    }
    shr_list_destroy(libraries);
}

TEST_F(Link, FailuresOutsideAreListedOrRaised) {
    // Outside a build the missing symbol is listed and sets the flag, with a result of 1. At run
    // time the same call gives 0 and raises an error, which the policy leaves for rt_take_error.
    EXPECT_EQ(ob_resolve_external_reference(ctx, ob_group_data(ctx, near), reference(near, u"w_none")), 1u);
    EXPECT_EQ(messages(), missing);
    EXPECT_EQ(ctx->link_error_flag, 1u);
    ob_set_runtime(ctx, 1);
    ctx->error_policy = RT_ERRORS_TO_CALLER;
    EXPECT_EQ(ob_resolve_external_reference(ctx, ob_group_data(ctx, near), reference(near, u"w_none")), 0u);
    EXPECT_EQ(rt_take_error(ctx), 20507u);
}

} // namespace
