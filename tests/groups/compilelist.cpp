/*
 * Saves small windows with chosen change and compile times, references and build states, and
 * checks which sources have to be compiled again and in what order. The fixture makes an
 * application and a line of windows in which w_c is the ancestor of w_b and w_b that of w_a. Tests
 * save an entry again to change its state, then compare the list as one string. The last two tests
 * cover the plain compile list, which deletes compiled entries, and the hierarchy list.
 */
#include "api/kxtools.h"
#include "groups/building/obcmplist.h"

#include "numbers/classes.h"
#include "support/group_library.h"

#include <algorithm>

namespace {

// An application, and three generations of windows whose names sort the other way round.
class CompileList : public ::testing::Test {
protected:
    LibraryFile library;
    GroupSession session{library.path()};
    COB_THIS* const ctx = session.ctx;
    uint32_t inconsistencies = 0;

    // Ancestors are saved before their heirs. An alphabetical list would begin with w_a, so the
    // expected orders can come only from the inheritance.
    CompileList() {
        ob_set_default_appl(ctx, library.path(), u"shop");
        object(u"shop.apl", classes::application).save();
        object(u"w_c.win").save();
        object(u"w_b.win").inherit(u"w_c").save();
        object(u"w_a.win").inherit(u"w_b").save();
    }

    GroupBuilder object(const char16_t* entry, uint16_t system_class = classes::window) {
        return {ctx, library.path(), entry, system_class};
    }

    // Frees the items after joining their names, so a list can be passed here once and not used
    // afterwards.
    std::string names(OB_CMPLIST_ITEM* items, uint32_t count) {
        std::string all;
        for (const OB_CMPLIST_ITEM& item : std::span(items, count)) {
            EXPECT_EQ(std::u16string(item.library), library.path());
            all += (all.empty() ? "" : " ") + shr_to_utf8(item.entry);
        }
        ob_free_ordered_compile_list(ctx, items, count);
        return all;
    }

    // Also checks that the analysis puts the session back into design mode and leaves no group
    // locked. The count of inconsistencies is kept in the fixture for the test to look at.
    std::string order(uint32_t build_kind = OB_BUILD_INCREMENTAL) {
        uint32_t count;
        OB_CMPLIST_ITEM* items = ob_build_ordered_compile_list(ctx, build_kind, &count, &inconsistencies);
        EXPECT_EQ(ctx->mode, OB_MODE_DESIGN);
        EXPECT_EQ(ob_get_group_lock_count(ctx), 0u);
        return names(items, count);
    }
};

TEST_F(CompileList, HeirsFollowAChangedAncestorOnce) {
    EXPECT_EQ(order(), "");
    // Changed and compiled at 3000, w_c itself is up to date, but its heirs were compiled against
    // an older state.
    object(u"w_c.win").save(3000, 3000);
    EXPECT_EQ(order(), "w_b.srw w_a.srw");
    EXPECT_EQ(inconsistencies, 0u);

    // Compiled again, they keep the time of their last change.
    object(u"w_b.win").inherit(u"w_c").save(1000, 4000);
    object(u"w_aa.win").inherit(u"w_b").save(); // meets a parent that was judged before
    // w_b was compiled at 4000, after the change at 3000, and is done. The other two still count
    // as older than w_c, although their direct ancestor needs nothing.
    EXPECT_EQ(order(), "w_a.srw w_aa.srw");
    object(u"w_a.win").inherit(u"w_b").save(1000, 4000);
    object(u"w_aa.win").inherit(u"w_b").save(1000, 4000);
    EXPECT_EQ(order(), "");
}

TEST_F(CompileList, AnAncestorToCompileComesFirst) {
    GroupBuilder unfinished = object(u"w_c.win");
    // A partial build makes w_c itself a candidate, and its heirs follow it even though no time
    // has changed.
    unfinished.group->set_build_state(OB_BUILD_PARTIAL);
    unfinished.save();
    std::string names;
    const auto lines = session.logged({52}, [&] { names = order(); });
    EXPECT_EQ(names, "w_c.srw w_b.srw w_a.srw");
    EXPECT_EQ(inconsistencies, OB_INCONSISTENT_BUILD);
    const std::u16string heir = shr_format(u"Compile: w_b.srw in %s type OB_CMP_INHERITED", library.path());
    EXPECT_TRUE(std::ranges::any_of(lines, [&](const auto& line) { return line.find(heir) != line.npos; }));

    // The entry has a header, but no group behind it.
    const Bytes bytes = library.read(u"w_c.win");
    library.write(ctx, u"w_c.win", [&] { ob_write(ctx, bytes.data(), 33); });
    EXPECT_EQ(order(), "w_c.srw w_b.srw w_a.srw");
    EXPECT_EQ(inconsistencies, OB_INCONSISTENT_VERSION);
}

TEST_F(CompileList, ReferencesCountByTheirKind) {
    // The changed function brings in w_caller, and the changed application brings in w_global
    // through its global variable. Built-in names don't count, nor does the distant reference to
    // w_gone, while the direct one in w_lost does. w_heir stays out, because its ancestor has not
    // changed itself.
    object(u"f_new.fun", classes::function_object).save(3000, 3000);
    object(u"shop.apl", classes::application).save(3000, 3000);
    object(u"w_built_in.win").refer_to(u"SQLCA", OB_GLBSYM_VAR).refer_to(u"menu", OB_GLBSYM_CLASS).save();
    object(u"w_caller.win").refer_to(u"f_new", OB_GLBSYM_FUNC).save();
    object(u"w_distant.win").refer_to(u"w_gone", OB_GLBSYM_CLASS, 3).save();
    object(u"w_global.win").refer_to(u"gs_user", OB_GLBSYM_VAR).save();
    object(u"w_heir.win").inherit(u"w_caller").save();
    object(u"w_lost.win").refer_to(u"w_gone", OB_GLBSYM_CLASS).save();
    EXPECT_EQ(order(), "w_caller.srw w_global.srw w_lost.srw");
    EXPECT_EQ(inconsistencies, 0u);
}

TEST_F(CompileList, CyclesEnd) {
    object(u"w_0.win").refer_to(u"w_1", OB_GLBSYM_CLASS).save(); // its own heir
    object(u"w_1.win").inherit(u"w_0").save();
    EXPECT_EQ(order(), "");
    // Closes the circle from w_a over w_b and w_c back to w_a. No order can satisfy it, so all
    // three are listed and the build is marked inconsistent.
    object(u"w_c.win").refer_to(u"w_a", OB_GLBSYM_CLASS, 0).save();
    EXPECT_EQ(order(), "w_c.srw w_b.srw w_a.srw");
    EXPECT_EQ(inconsistencies, OB_INCONSISTENT_BUILD);
}

TEST_F(CompileList, FullBuildsBeginWithRowboards) {
    library.add({u"d_list.srd"});
    const std::u16string delivered = std::u16string(library.path()) + u".KXD"; // has nothing to compile
    const char16_t* const added = delivered.c_str();
    ASSERT_EQ(shr_lib_create(added, nullptr), 0);
    // A window in the added library would show up in a full build if that library were searched;
    // names() also checks that the items come from the first one.
    ASSERT_EQ(shr_lib_copy_entry(u"w_c.win", library.path(), added), 0);
    ASSERT_EQ(ob_add_liblist(ctx, &added, 1), 1);
    // Rowboards come on top of an incremental build, and as the windows are up to date, the
    // rowboard stands alone.
    EXPECT_EQ(order(OB_BUILD_WITH_ROWBOARDS), "d_list.srd");
    EXPECT_EQ(order(OB_BUILD_FULL), "d_list.srd shop.sra w_c.srw w_b.srw w_a.srw");
    EXPECT_EQ(inconsistencies, OB_INCONSISTENT_VERSION);
}

TEST_F(CompileList, RebuildsDeleteOnlyWhatHasASource) {
    library.add({u"d_list.srd", u"d_list.rbo", u"p_project.srj", u"u_bought.udo"});
    uint32_t count;
    // This list is alphabetical and not by ancestry. Making it deletes the compiled entries,
    // d_list.rbo among them, but u_bought.udo has no source to make it from again and stays.
    OB_CMPLIST_ITEM* items = ob_build_compile_list(ctx, &count);
    EXPECT_EQ(names(items, count), "d_list.srd shop.sra w_a.srw w_b.srw w_c.srw");
    EXPECT_EQ(library.entries(),
              (std::vector<std::u16string>{u"d_list.srd", u"p_project.srj", u"shop.sra", u"u_bought.udo",
                                           u"w_a.srw", u"w_b.srw", u"w_c.srw"}));
}

TEST_F(CompileList, HierarchiesHaveAncestorsFirst) {
    object(u"w_d.win").refer_to(u"w_a", OB_GLBSYM_CLASS, 0).save(); // the ancestor of one of its controls
    uint32_t count;
    OB_HIERLIST_ITEM* items = ob_build_hierarchy_list(ctx, &count, classes::window);
    std::u16string all;
    for (const OB_HIERLIST_ITEM& item : std::span(items, count)) {
        // The parent is an index into this same list, and 65535 stands for none: w_b:0 points to
        // w_c. w_d has no parent here but still comes after w_a, which it needs.
        all += shr_format(u"%s:%d ", item.name, item.parent);
        EXPECT_EQ(std::u16string(ob_declared_name(ob_group_data(ctx, item.group), item.handle)), item.name);
    }
    EXPECT_EQ(shr_to_utf8(all), "w_c:65535 w_b:0 w_a:1 w_d:65535 ");
    ob_free_hierarchy_list(ctx, items, count);
}

} // namespace
