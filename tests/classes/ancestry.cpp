/*
 * Declares small class trees in groups held in memory and asks the ancestry functions how the
 * classes are related. The fixture opens a session with one group, w_main, and declare() adds
 * classes to it; tests that need inheritance across groups make more groups and link them by
 * references. A handle has meaning only together with its group, so many calls take an owner that
 * goes in as the group of the class asked about and comes out as the group of the class found. It
 * therefore has to be set again before most further queries. The later tests cover circular
 * ancestry, modification times and lookup by name through the library list.
 */
#include "api/kxtools.h"
#include "numbers/classes.h"
#include "support/type_library.h"

namespace {

class Ancestry : public ::testing::Test {
protected:
    TypeLibrary session{TypeLibrary::TYPES};
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"w_main");

    // An ancestor may be a system class, a class of this group or a reference to another group's
    // class. With an enclosing class the new one is nested in it.
    uint16_t declare(const char16_t* name, uint16_t ancestor, uint16_t enclosing = OB_NO_CLASS) {
        return session.declare_class(group, name, ancestor, enclosing);
    }
};

TEST_F(Ancestry, IsToldBothWays) {
    const uint16_t base = declare(u"w_base", classes::window);
    const uint16_t heir = declare(u"w_heir", base);
    const uint16_t other = declare(u"w_other", classes::window);
    const uint16_t point = declare(u"str_point", classes::structure);
    const uint16_t space = declare(u"str_space", point);
    struct Case {
        uint16_t a, b;
        int32_t relation;
    };
    // The relation is 1 if a is b or stands above it, 2 if a stands below b, and 0 if neither
    // holds. Between str_point and its heir str_space the same numbers are negative. A structure
    // compared with itself, or with korvobject above it, gives a plain 1. 0x8099 is a handle that
    // no class here has.
    for (const Case& c : {Case{base, heir, 1}, Case{heir, base, 2}, Case{base, base, 1}, Case{base, other, 0},
                          Case{classes::korvobject, heir, 1}, Case{point, space, -1}, Case{space, point, -2},
                          Case{point, point, 1}, Case{classes::korvobject, space, 1}, Case{base, 0x8099, 0},
                          Case{system_types::TRIGEVENT, classes::window, 0}}) {
        EXPECT_EQ(ob_find_type_ancestor(ctx, group, c.a, group, c.b), c.relation) << c.a << ' ' << c.b;
        EXPECT_EQ(ob_classes_match(ctx, group, c.a, group, c.b), c.relation) << c.a << ' ' << c.b;
        uint32_t status;
        // The sign doesn't matter to the yes-or-no functions. The first two take the lower class
        // first, so b comes before a, while ob_is_class_descendant takes the upper one first. The
        // exclusive form differs only where both are the same class.
        const bool above = c.relation == 1 || c.relation == -1;
        EXPECT_EQ(ob_is_an_ancestor(ctx, group, c.b, group, c.a, &status), above);
        EXPECT_EQ(ob_is_an_ancestor_excl(ctx, group, c.b, group, c.a, &status), above && c.a != c.b);
        EXPECT_EQ(
            ob_is_class_descendant(ctx, ob_class_key(group->id, c.a), ob_class_key(group->id, c.b), &status),
            above);
        // The status tells an unrelated class from a missing one: the answer is false for both
        // w_other and 0x8099, but only the missing one leaves a status other than 1.
        EXPECT_EQ(status == 1, c.b != 0x8099);
    }
    OB_GROUP* owner = group;
    // The owner goes in as the group of w_other. The common ancestor is a system class, so it
    // comes out as the system group, which is also the group of korvobject in the next query.
    // There the result is no class, although korvobject stands above w_heir.
    EXPECT_EQ(ob_find_common_ancestor(ctx, group, heir, &owner, other), classes::window);
    EXPECT_EQ(owner, ctx->sys_group);
    EXPECT_EQ(ob_find_common_ancestor(ctx, group, heir, &owner, classes::korvobject), OB_NO_CLASS);
}

// Handles count within their group, so that two main classes mostly have the same one.
TEST_F(Ancestry, EqualHandlesOfTwoGroupsAreTwoClasses) {
    OB_GROUP* other = session.make_group(u"w_other");
    const uint16_t main = declare(u"w_main", classes::window);
    // The rest of the test depends on equal handles, so it stops here if they differ.
    ASSERT_EQ(session.declare_class(other, u"w_other", classes::window), main);
    EXPECT_EQ(ob_classes_match(ctx, group, main, other, main), 0);

    OB_GROUP* again = session.make_group(u"w_main"); // the same group, loaded once more
    session.declare_class(again, u"w_main", classes::window);
    // With equal ids the two groups count as one for ob_classes_match. ob_find_type_ancestor still
    // gives 0, so the two functions can't replace each other here.
    again->id = group->id;
    EXPECT_EQ(ob_classes_match(ctx, group, main, again, main), 1);
    EXPECT_EQ(ob_find_type_ancestor(ctx, group, main, again, main), 0);
}

TEST_F(Ancestry, EndsWhenAncestorsGoRound) {
    const uint16_t first = declare(u"w_first", classes::window);
    const uint16_t second = declare(u"w_second", first);
    // Declaring w_first again, now below w_second, closes the circle. Each query below has to end
    // nevertheless, and reports no ancestor, no class or a null pointer.
    declare(u"w_first", second);
    uint32_t status;
    OB_GROUP* owner = group;
    EXPECT_FALSE(ob_is_an_ancestor(ctx, group, first, group, classes::window, &status));
    EXPECT_EQ(ob_get_ancestor_system_class(ctx, &owner, first), OB_NO_CLASS);
    // For a circle the answer is the cautious one: the ancestor counts as newer.
    EXPECT_TRUE(ob_is_ancestor_newer(ctx, group, first));
    EXPECT_EQ(ob_find_common_ancestor(ctx, group, first, &owner, classes::window), OB_NO_CLASS);
    EXPECT_EQ(ob_get_runtime_class(ctx, group, first), nullptr);
}

TEST_F(Ancestry, LeadsToTheSystemClass) {
    const uint16_t heir = declare(u"m_heir", declare(u"m_base", classes::menu));
    // A system class leads to itself, even when the query starts from the group of the script
    // classes.
    for (const uint16_t handle : {heir, uint16_t{classes::menu}}) {
        OB_GROUP* owner = group;
        EXPECT_EQ(ob_get_ancestor_system_class(ctx, &owner, handle), classes::menu);
        EXPECT_EQ(owner, ctx->sys_group);
    }
    OB_GROUP* owner = group;
    EXPECT_EQ(ob_get_ancestor_system_class(ctx, &owner, declare(u"n_none", OB_NO_CLASS)), OB_NO_CLASS);
    // Only the direct ancestor decides. m_heir comes from m_base, a declared class, while m_base
    // comes straight from menu and so gives false.
    EXPECT_TRUE(ob_is_inh_from_user_class(ctx, group->id, heir));
    EXPECT_TRUE(ob_is_class_inherited(ctx, group->id, heir));
    EXPECT_FALSE(ob_is_inh_from_user_class(ctx, group->id, ob_type_reference(ctx, group, u"m_base")));
    EXPECT_FALSE(ob_is_class_inherited(ctx, group->id, ob_type_reference(ctx, group, u"m_base")));
}

// w_main and its nested cb_1 inherit from w_base and the cb_1 in it, and that from u_button.
TEST_F(Ancestry, OfNestedClassesAndGroups) {
    OB_GROUP* base = session.make_group(u"w_base");
    OB_GROUP* button = session.make_group(u"u_button");
    const uint16_t in_button = session.declare_class(button, u"u_button", system_types::GRAPHICOBJECT);
    const uint16_t in_base = session.declare_class(base, u"w_base", classes::window);
    // The ancestor lives in another group, so a reference to it is made in the group of the heir
    // first. The handle in_button would mean a different class, or none, within w_base.
    const uint16_t base_part =
        session.declare_class(base, u"cb_1", session.refer_to(base, button, in_button), in_base);
    session.declare_class(base, u"str_size", classes::structure);
    const uint16_t main = declare(u"w_main", session.refer_to(group, base, in_base));
    uint32_t status;
    // The reference names a nested class by its enclosing group and its own name. w_main has to
    // exist already, because its handle is the enclosing class.
    const uint16_t part =
        declare(u"cb_1", ob_decl_indirect_sec_class(ctx, group, u"w_base", u"cb_1", &status), main);
    EXPECT_TRUE(ob_is_an_ancestor(ctx, group, part, base, base_part, &status));

    // Up both chains until they part.
    OB_GROUP* owner = group;
    // cb_1 and w_main go up together: both have ancestors in w_base, and then the part goes on to
    // u_button alone. That is the class returned. cb_2 comes directly from a system class, so
    // there is nothing to return for it.
    EXPECT_EQ(ob_walk_sec_class_chain(ctx, &owner, part, group, main), in_button);
    EXPECT_EQ(owner, button);
    const uint16_t plain = declare(u"cb_2", system_types::GRAPHICOBJECT, main);
    owner = group;
    EXPECT_EQ(ob_walk_sec_class_chain(ctx, &owner, plain, group, main), OB_NO_CLASS);

    owner = group;
    // The name is found in the ancestor's group whatever its case, and the handle returned counts
    // within that group. A system class such as window isn't found this way.
    EXPECT_EQ(ob_find_inherited_type(ctx, &owner, main, u"Str_Size"),
              ob_type_reference(ctx, base, u"str_size"));
    EXPECT_EQ(owner, base);
    owner = group;
    EXPECT_EQ(ob_find_inherited_type(ctx, &owner, main, u"window"), OB_NO_CLASS);

    // Equal times mean that the ancestor is not newer; 101 against 100 means that it is. cb_2
    // stays false although it is in the same group, since w_base isn't among its ancestors.
    group->ancestor_time = 100;
    base->modified_time = 100;
    EXPECT_FALSE(ob_is_ancestor_newer(ctx, group, main));
    base->modified_time = 101;
    EXPECT_TRUE(ob_is_ancestor_newer(ctx, group, main));
    EXPECT_FALSE(ob_is_ancestor_newer(ctx, group, plain));
}

TEST_F(Ancestry, GlobalClassesAreFoundInTheLibraryList) {
    // The starting value is arbitrary. It shows that the owner is set on success and replaced by
    // OB_NO_GROUP on failure.
    uint16_t owner = 7;
    EXPECT_EQ(ob_global_reference(ctx, u"Window", &owner), ob_class_key(ctx->sys_group_id, classes::window));
    EXPECT_EQ(owner, ctx->sys_group_id);
    EXPECT_EQ(ob_key_type(ob_global_reference_of_class(ctx, u"menu", &owner, system_types::GRAPHICOBJECT)),
              classes::menu);
    EXPECT_EQ(ob_key_type(ob_global_reference_of_class(ctx, u"menu", &owner, classes::window)), OB_NO_CLASS);
    // The group w_main exists in the session, but no library in the list has it, so the name isn't
    // found.
    EXPECT_EQ(ob_key_type(ob_global_reference(ctx, u"w_main", &owner)), OB_NO_CLASS);
    EXPECT_EQ(owner, OB_NO_GROUP);
    EXPECT_TRUE(ob_is_a_system_class(ctx, u"MENU"));
    EXPECT_FALSE(ob_is_a_system_class(ctx, u"w_main"));
    EXPECT_EQ(ob_global_decl_search(ctx, u"menu", &owner), classes::menu);
    EXPECT_EQ(ob_global_decl_search(ctx, u"sqlca", &owner), OB_NO_ID);

    char16_t name[] = u"shop.kxl";
    char16_t entry[] = u"w_main.win";
    OB_LIBRARY library = {0, name, nullptr, shr_list_create(ctx->heap, SHR_BASE_POOL), false};
    EXPECT_TRUE(shr_list_add(library.directory, entry));
    EXPECT_TRUE(shr_list_add(ctx->lib_list, &library));
    // The result is a position counted from 1, and the new library is second. 0 means not found,
    // as for a name without its extension.
    EXPECT_EQ(ob_grp_srch_in_appl(ctx, u"W_Main.win"), 2u);
    EXPECT_EQ(ob_grp_srch_in_appl(ctx, u"w_main"), 0u);
    shr_list_destroy(library.directory);

    // Without a list even system classes aren't found by name. The list is put back at the end for
    // the session.
    ShrList* list = std::exchange(ctx->lib_list, nullptr);
    EXPECT_EQ(ob_key_type(ob_global_reference(ctx, u"window", &owner)), OB_NO_CLASS);
    EXPECT_EQ(ob_grp_srch_in_appl(ctx, u"w_main.win"), 0u);
    uint16_t handle;
    EXPECT_EQ(ob_get_appl_info(ctx, &handle), nullptr);
    ctx->lib_list = list;
}

} // namespace
