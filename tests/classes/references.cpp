/*
 * Follows class handles, 16-bit numbers that count within one group, to the classes they stand
 * for, across groups and into the system group. The fixture holds a type library session; a test
 * first makes groups and declares classes in them, then adds references from one group to another
 * and compares the pairs that resolve returns. Later tests cover how references come into being,
 * how an heir takes over its ancestor's types, access levels, and the class told for a value. Some
 * tests change table entries by hand to break a chain, so their statements build on each other and
 * can't be reordered.
 */
#include "api/kxtools.h"
#include "core/values/otassign.h"
#include "numbers/classes.h"
#include "support/plain_instance.h"
#include "support/type_library.h"

namespace {

class References : public ::testing::Test {
protected:
    // Members are initialised in the order in which they stand, so session has to come before ctx,
    // which is read from it.
    TypeLibrary session{TypeLibrary::TYPES};
    COB_THIS* ctx = session.ctx;

    // The class that a handle leads to; the result of the resolution is checked to agree.
    OB_CLASS_REF resolve(OB_GROUP* group, uint16_t handle) {
        // The library call takes group and handle by pointer and overwrites them with the target,
        // so this copy is both its input and its output.
        OB_CLASS_REF found = {group, handle};
        const uint32_t result = ob_class_indirect(ctx, &found.group, &found.handle);
        // Success must go together with a usable pair: a result of 1 with a null group or with
        // OB_NO_CLASS fails, and so does a complete pair with another result.
        EXPECT_EQ(result == 1, found.group != nullptr && found.handle != OB_NO_CLASS);
        return found;
    }
    // Gives writable access to a slot of the group's class table, so that a test can put values
    // there that a proper declaration wouldn't leave.
    static OB_LOOKUP_ENTRY* entry(OB_GROUP* group, uint16_t handle) {
        return ob_class_table_entry(group, handle);
    }
};

// str_c of group c inherits from str_b of group b, and that from str_a of group a, a structure. Inside str_b
// stands str_part, which group c knows as "b`str_part".
TEST_F(References, LeadThroughThreeGroups) {
    OB_GROUP* a = session.make_group(u"a");
    OB_GROUP* b = session.make_group(u"b");
    OB_GROUP* c = session.make_group(u"c");
    const uint16_t in_a = session.declare_class(a, u"a", classes::structure);
    // refer_to runs first and returns a handle of group b for the class in a. An ancestor is named
    // by a handle of the heir's own group, so passing in_a directly would mean some slot of b.
    const uint16_t in_b = session.declare_class(b, u"b", session.refer_to(b, a, in_a));
    const uint16_t part = session.declare_class(b, u"str_part", classes::structure, in_b);
    const uint16_t b_from_c = session.refer_to(c, b, in_b);
    const uint16_t in_c = session.declare_class(c, u"c", b_from_c);
    uint32_t status;
    const uint16_t part_from_c = ob_decl_indirect_sec_class(ctx, c, u"B", u"str_part", &status);

    // A class declared in the group itself resolves to itself. The two references below leave c
    // and end at the handles that b uses.
    EXPECT_EQ(resolve(c, in_c), (OB_CLASS_REF{c, in_c}));
    EXPECT_EQ(resolve(c, b_from_c), (OB_CLASS_REF{b, in_b}));
    EXPECT_EQ(resolve(c, part_from_c), (OB_CLASS_REF{b, part}));
    EXPECT_EQ(std::u16string_view(ob_class_name_not_indirect(ctx, ob_class_key(c->id, part_from_c))),
              u"b`str_part");
    // This call looks through the reference and gives the bare name of the target, while the one
    // above gives the name under which c keeps the reference.
    EXPECT_EQ(std::u16string_view(ob_class_name(ctx, c->id, part_from_c)), u"str_part");
    // The chain runs from in_c over b_from_c to in_b, and from there over b's own reference to
    // in_a. It has one direction only, so the question turned round is denied.
    EXPECT_TRUE(ob_is_an_ancestor(ctx, c, in_c, a, in_a, &status));
    EXPECT_FALSE(ob_is_an_ancestor(ctx, a, in_a, c, in_c, &status));
    EXPECT_TRUE(ob_is_an_ancestor(ctx, c, in_c, a, classes::structure, &status));
    EXPECT_TRUE(ob_is_an_ancestor(ctx, c, part_from_c, b, classes::structure, &status));

    // Takes out the middle of the chain. The nested str_part goes with its outer class, and c can
    // no longer reach a or the system's structure, since both lie behind in_b.
    ob_class_delete(ctx, ob_class_key(b->id, in_b));
    EXPECT_EQ(resolve(c, b_from_c), OB_NO_CLASS_REF);
    EXPECT_EQ(resolve(c, part_from_c), OB_NO_CLASS_REF);
    // The call takes the group by pointer, so it gets a copy and c stays as it is for the checks
    // that follow.
    OB_GROUP* group = c;
    EXPECT_EQ(ob_get_class_entry(ctx, &group, b_from_c), nullptr);
    EXPECT_FALSE(ob_is_an_ancestor(ctx, c, in_c, a, in_a, &status));
    EXPECT_FALSE(ob_is_an_ancestor(ctx, c, in_c, a, classes::structure, &status));
    EXPECT_TRUE(ob_is_ancestor_newer(ctx, c, in_c)); // the chain is broken
}

TEST_F(References, SystemClassesAreTheSameEverywhere) {
    OB_GROUP* group = session.make_group(u"w_main");
    // A system handle needs no group to be understood: an ordinary group, a null one and the
    // system group itself give the same pair.
    const OB_CLASS_REF window = {ctx->sys_group, classes::window};
    EXPECT_EQ(resolve(group, classes::window), window);
    EXPECT_EQ(resolve(nullptr, classes::window), window);
    EXPECT_EQ(resolve(window.group, window.handle), window);
    EXPECT_EQ(resolve(group, 0x7FFF), OB_NO_CLASS_REF);
    // System classes are looked up through the context, so without its system group the handle
    // that resolved above leads nowhere.
    ctx->sys_group = nullptr;
    EXPECT_EQ(resolve(group, classes::window), OB_NO_CLASS_REF);
}

TEST_F(References, ThatLeadNowhereAreNone) {
    OB_GROUP* group = session.make_group(u"w_main");
    OB_GROUP* other = session.make_group(u"w_other");
    const uint16_t main = session.declare_class(group, u"w_main", classes::window);
    const uint16_t outside = session.refer_to(group, other, session.declare_class(other, u"w_other", main));
    // Checks a simple type, a slot far beyond the few classes declared here, and the two highest
    // special cases, none of which is a class to follow.
    for (const uint16_t handle : {uint16_t{OB_INT}, uint16_t{0x8099}, OB_NO_CLASS, uint16_t{0xFFFF}})
        EXPECT_EQ(resolve(group, handle), OB_NO_CLASS_REF) << handle;
    // Unlike a system class, a class of a group can't be found without that group.
    EXPECT_EQ(resolve(nullptr, main), OB_NO_CLASS_REF);

    // As damaged groups have them: a symbol beyond the table, a group that isn't there, nested classes that
    // lead to each other.
    entry(group, outside)->node.value = 99;
    EXPECT_EQ(resolve(group, outside), OB_NO_CLASS_REF);
    // Index 0 is a symbol that exists, so this time the lookup gets as far as the group number.
    // The symbol is marked as resolved and names group 77, which the session doesn't have.
    entry(group, outside)->node.value = 0;
    group->globals->entries[0].flags |= OB_GLBSYM_RESOLVED;
    group->globals->entries[0].group = 77;
    EXPECT_EQ(resolve(group, outside), OB_NO_CLASS_REF);

    uint32_t status;
    // Declares a name within the same group that leads to main. The next one leads to this one, so
    // resolving second takes two steps, b`x to a`x to w_main.
    const uint16_t first =
        ob_inherited_type_declare(ctx, group, u"a`x", OB_HANDLE_GROUP, main, main, &status);
    const uint16_t second =
        ob_inherited_type_declare(ctx, group, u"b`x", OB_HANDLE_GROUP, first, first, &status);
    EXPECT_EQ(resolve(group, second), (OB_CLASS_REF{group, main}));
    // Declaring a`x again changes the existing entry, and now first leads to second and second to
    // first. The resolution has to notice the circle and end with none instead of running on.
    ob_inherited_type_declare(ctx, group, u"a`x", OB_HANDLE_GROUP, second, second, &status);
    EXPECT_EQ(resolve(group, second), OB_NO_CLASS_REF);
    ob_inherited_type_declare(ctx, group, u"a`x", OB_HANDLE_GROUP, OB_NO_CLASS, main, &status);
    EXPECT_EQ(resolve(group, first), OB_NO_CLASS_REF);
    entry(group, first)->node.value = 0x7000; // no such slot
    EXPECT_EQ(resolve(group, first), OB_NO_CLASS_REF);
    // Here the handle itself is still within the table, but the entry's value points to no slot,
    // so even a class declared in the group has no entry to return.
    entry(group, main)->node.value = 0x7000;
    EXPECT_EQ(ob_get_class_entry(ctx, &group, main), nullptr);
}

TEST_F(References, AreMadeWhenAGroupFirstNamesAClass) {
    OB_GROUP* group = session.make_group(u"w_main");
    OB_GROUP* other = session.make_group(u"w_other");
    // The status starts at a value that no check expects, so the 2 below must have been written by
    // a call.
    uint32_t status = 9;
    const uint16_t window = ob_get_local_class(ctx, group, u"Window", 1, &status);
    EXPECT_TRUE(ob_is_class_indirect(ctx, group, window));
    // Names are compared without regard to case, and naming the class a second time gives the same
    // handle instead of a further reference.
    EXPECT_EQ(ob_get_local_class(ctx, group, u"window", 1, &status), window);
    // The group w_other exists, but its class is declared only further down, so the name can't be
    // found yet.
    EXPECT_EQ(ob_get_local_class(ctx, group, u"w_other", 1, &status), OB_NO_CLASS);
    EXPECT_EQ(status, 2u);

    OB_GLBSYM_ENTRY* symbol = ob_update_glob_class_instflag(ctx, group, window, 1);
    ASSERT_NE(symbol, nullptr);
    EXPECT_EQ(symbol->type, classes::window); // the system class that it descends from
    EXPECT_EQ(symbol->access(), 1);
    EXPECT_TRUE(symbol->flags & OB_GLBSYM_AUTOMATIC);
    // Points the reference at another class while its handle stays the same: window led to the
    // system's window, and from here on leads to its menu.
    ob_update_class_ref(ctx, group, window, ctx->sys_group_id, classes::menu);
    symbol->flags |= OB_GLBSYM_RESOLVED;
    EXPECT_EQ(resolve(group, window), (OB_CLASS_REF{ctx->sys_group, classes::menu}));

    // A main class is referred to as such, a nested one through it.
    const uint16_t main = session.declare_class(other, u"w_other", classes::window);
    const uint16_t part = session.declare_class(other, u"cb_ok", system_types::GRAPHICOBJECT, main);
    OB_GROUP* owner = other;
    EXPECT_EQ(ob_get_primary_class(ctx, &owner, part), main);
    // A nested class is reached through its main class, so this fails as long as group has no
    // reference to w_other. After refer_to the same call succeeds.
    EXPECT_EQ(ob_declare_class_ref_in_group(ctx, other->id, part, group, &status), OB_NO_CLASS);
    session.refer_to(group, other, main);
    EXPECT_EQ(resolve(group, ob_declare_class_ref_in_group(ctx, other->id, part, group, &status)),
              (OB_CLASS_REF{other, part}));
    EXPECT_EQ(resolve(group, ob_declare_class_ref_in_group(ctx, other->id, main, group, &status)),
              (OB_CLASS_REF{other, main}));
}

// An heir has classes of its own for those nested in its ancestor, and sees the ancestor's structures.
TEST_F(References, BringAnAncestorsTypesToItsHeirs) {
    OB_GROUP* base = session.make_group(u"w_base");
    OB_GROUP* heir = session.make_group(u"w_heir");
    const uint16_t in_base = session.declare_class(base, u"w_base", classes::window);
    const uint16_t button = session.declare_class(base, u"cb_ok", system_types::GRAPHICOBJECT, in_base);
    const uint16_t structure = session.declare_class(base, u"str_size", classes::structure);
    // The heir learns of the types through the fields that use them. The three fields stand for
    // the three cases: a class nested in the ancestor, a structure beside it, and a system class.
    ob_type_field_add(ctx, base, in_base, u"cb_ok", button);
    ob_type_field_add(ctx, base, in_base, u"size", structure);
    ob_type_field_add(ctx, base, in_base, u"mine", classes::menu);

    const uint16_t ancestor = session.refer_to(heir, base, in_base);
    const uint16_t in_heir = session.declare_class(heir, u"w_heir", ancestor);
    ASSERT_EQ(ob_set_inherited_types(ctx, heir, in_heir, ancestor), 0u);

    // For the nested class the heir gets one of its own, nested in w_heir and descending from the
    // button in base. The structure and the menu are only referred to, the structure under a name
    // that begins with its group.
    const uint16_t own_button = ob_type_reference(ctx, heir, u"cb_ok");
    EXPECT_EQ(ob_get_nested_class(ctx, heir, own_button), in_heir);
    EXPECT_TRUE(ob_is_an_ancestor_excl(ctx, heir, own_button, base, button, nullptr));
    EXPECT_TRUE(ob_is_class_inherited(ctx, heir->id, own_button));
    EXPECT_EQ(resolve(heir, ob_type_reference(ctx, heir, u"w_base`str_size")),
              (OB_CLASS_REF{base, structure}));
    EXPECT_TRUE(ob_is_class_indirect(ctx, heir, ob_type_reference(ctx, heir, u"menu")));
}

// An image that is built again after the base has got new fields.
TEST_F(References, BringTheTypesOfNewFieldsToHeirsThatAreBuiltAgain) {
    OB_GROUP* base = session.make_group(u"w_base");
    OB_GROUP* heir = session.make_group(u"w_heir");
    const uint16_t in_base = session.declare_class(base, u"w_base", classes::window);
    const uint16_t in_heir = session.declare_class(heir, u"w_heir", session.refer_to(heir, base, in_base));
    // The heir already uses this name for a class of its own, which descends from menu and has
    // nothing to do with the base's cb_taken.
    const uint16_t own = session.declare_class(heir, u"cb_taken", classes::menu, in_heir);
    const auto nest = [&](const char16_t* name) {
        return session.declare_class(base, name, system_types::GRAPHICOBJECT, in_base);
    };
    const uint16_t button = nest(u"cb_new");
    const uint16_t namesake = nest(u"cb_taken");

    const OB_OUTER_NAME outer = {u"w_base", nullptr};
    // Promotes the type twice: the second call has to return the handle of the first and not make
    // another class. A status of 2 must come with OB_NO_CLASS and 0 with a handle.
    const auto promoted = [&](uint16_t type) {
        uint32_t status;
        const uint16_t handle = ob_promote_class(ctx, base, type, heir, &outer, &status);
        EXPECT_EQ(status, handle == OB_NO_CLASS ? 2u : 0u);
        EXPECT_EQ(ob_promote_class(ctx, base, type, heir, &outer, &status), handle) << "known by now";
        return handle;
    };
    const uint16_t own_button = promoted(button);
    EXPECT_EQ(ob_get_nested_class(ctx, heir, own_button), in_heir);
    EXPECT_TRUE(ob_is_an_ancestor_excl(ctx, heir, own_button, base, button, nullptr));
    // As the name is taken, no class of the heir's own can be made for it. The result is a
    // reference to the base's class, and the name still leads to the class declared before.
    EXPECT_EQ(resolve(heir, promoted(namesake)), (OB_CLASS_REF{base, namesake}));
    EXPECT_EQ(ob_type_reference(ctx, heir, u"cb_taken"), own);
    EXPECT_EQ(resolve(heir, promoted(classes::menu)), (OB_CLASS_REF{ctx->sys_group, classes::menu}));
    // A type of this kind is returned under its own number, while the menu above got a reference
    // in the heir. A handle unknown in base gives none.
    EXPECT_EQ(promoted(system_types::ACCESSIBLEROLE), system_types::ACCESSIBLEROLE);
    EXPECT_EQ(promoted(0x8099), OB_NO_CLASS);
}

TEST_F(References, MembersAreReachedByAccessLevel) {
    enum { PUBLIC, PRIVATE, PROTECTED, OWN };
    struct Case {
        uint32_t relation;
        bool a, b;
        // One digit for each level in the order of the enum, so "1010" means that public and
        // protected members are reached, but neither private nor own ones.
        const char* reached; // by level
    };
    // In the rows for OB_SAME_CLASS the first flag takes away the private and own levels, from
    // 1111 to 1010, and the second brings the own level back, to 1011. An outsider stays at 1000
    // even with both set.
    for (const Case& c : {Case{OB_UNRESTRICTED, false, false, "1111"},
                          Case{OB_SAME_CLASS, false, false, "1111"}, Case{OB_SAME_CLASS, true, false, "1010"},
                          Case{OB_SAME_CLASS, true, true, "1011"}, Case{OB_DESCENDANT, false, false, "1010"},
                          Case{OB_DESCENDANT, false, true, "1011"}, Case{OB_OUTSIDE, true, true, "1000"}}) {
        std::string reached;
        // The enum values are passed as levels, so their order must match both the numbering of
        // the library and the digits in the table.
        for (uint32_t level = PUBLIC; level <= OWN; ++level)
            reached += ob_is_class_member_accessable(ctx, level, c.relation, c.a, c.b) ? '1' : '0';
        EXPECT_EQ(reached, c.reached) << c.relation << c.a << c.b;
    }
}

TEST_F(References, ValuesTellTheirClass) {
    OB_GROUP* group = session.make_group(u"w_main");
    ctx->curr_group = group;
    const auto told = [&](const OBDATA& node) {
        const OB_VALUE_CLASS found = ob_get_value_class_info(ctx, &node, group->id);
        return std::tuple(found.group, found.type, found.array);
    };
    using Told = std::tuple<uint16_t, uint16_t, bool>;
    EXPECT_EQ(told(ob_node(uint64_t{1}, OB_NEW_LONG, OB_LONG)), Told(OB_NO_GROUP, OB_LONG, false));
    // The pointer is null, so the class can only come from the node's type. A system class is told
    // with the system group, a handle such as 0x8001 with the group passed in.
    EXPECT_EQ(told(ob_node(nullptr, OB_NEW_POINTER | OB_NULL, classes::menu)),
              Told(ctx->sys_group_id, classes::menu, false));
    EXPECT_EQ(told(ob_node(nullptr, OB_NEW_POINTER | OB_NULL, 0x8001)), Told(group->id, 0x8001, false));

    OB_NARRAY array = {};
    // The array's own element type counts, not the 0x8001 of the node. Group 33 isn't made here,
    // so the key is evidently passed on without being resolved.
    array.element_type = ob_class_key(33, 0x8002);
    EXPECT_EQ(told(ob_node(&array, OB_NEW_ARRAY, 0x8001)), Told(33, 0x8002, true));

    // By reference: of the cell as it is now.
    OBDATA cell = ob_node(uint64_t{7}, OB_NEW_WORD, OB_INT);
    OB_REFPAK* packet = ot_build_simple_refpak(ctx, &cell, group->id);
    // Node and packet were made while the cell was an OB_INT. Only the cell says OB_BYTE now,
    // which shows that the answer is read through the packet.
    cell.type = OB_BYTE;
    EXPECT_EQ(told(ob_node(packet, OB_NEW_POINTER | OB_REF_PACKET, OB_INT)),
              Told(OB_NO_GROUP, OB_BYTE, false));
    ot_free_refpak(ctx, packet);
}

} // namespace
