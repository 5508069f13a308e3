/*
 * Declares types in a group and checks what happens to their handles, names and fields when they
 * are declared again, renamed, deleted or looked up. Each test gets its own session with a group
 * w_main, and mostly works through the fixture's helpers: one declares and returns a handle, the
 * others go from a handle to its descriptor or from a name to its handle. A handle means something
 * only together with its group, so many calls take a key that joins both. Several tests rely on
 * names being compared without regard to case.
 */
#include "api/kxtools.h"
#include "classes/instances/obrtclass.h"
#include "core/context/obmemory.h"
#include "numbers/classes.h"
#include "support/type_library.h"

namespace {

class Types : public ::testing::Test {
protected:
    // The order of these three matters, since the context and the group are taken from the
    // session.
    TypeLibrary session{TypeLibrary::TYPES};
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"w_main");

    uint16_t declare(const char16_t* name, uint16_t ancestor, uint16_t enclosing = OB_NO_CLASS) {
        return session.declare_class(group, name, ancestor, enclosing);
    }
    OB_TYPE_DESCRIPT* descriptor(uint16_t handle) {
        // The call gets the address of this copy, so the fixture's own group pointer stays as it
        // is.
        OB_GROUP* owner = group;
        return ob_get_class_entry(ctx, &owner, handle);
    }
    uint16_t find(const char16_t* name) { return ob_type_reference(ctx, group, name); }

    // Takes over a text that the caller must free, and copies it first. A null becomes a readable
    // word, so a failed comparison shows it instead of crashing.
    std::u16string take(char16_t* text) {
        const std::u16string copy = text ? text : u"(null)";
        ob_free_memory(ctx, text);
        return copy;
    }
};

// The second declaration, with other capitals and another ancestor, must find the first type.
// Handle, descriptor and field x stay, while the ancestor and the automatic flag that follows from
// it are replaced.
TEST_F(Types, DeclaredAgainKeepTheirParts) {
    const uint16_t handle = declare(u"Str_Point", classes::structure);
    OB_TYPE_DESCRIPT* type = descriptor(handle);
    ASSERT_NE(type, nullptr);
    EXPECT_TRUE(type->decl->flags & OB_DECL_AUTOMATIC); // as its ancestor
    EXPECT_NE(ob_type_field_add(ctx, group, handle, u"x", OB_INT), OB_NO_ID);

    EXPECT_EQ(declare(u"str_point", classes::window), handle);
    EXPECT_EQ(descriptor(handle), type);
    EXPECT_EQ(type->class_decl->ancestor, classes::window);
    EXPECT_FALSE(type->decl->flags & OB_DECL_AUTOMATIC);
    uint16_t field_type = 0;
    uint32_t index;
    ob_type_field_search(ctx, group, handle, u"x", &field_type, &index);
    EXPECT_EQ(field_type, OB_INT);
    EXPECT_EQ(group->types->types->used, 1u);
}

// Deleted types leave a hole: neither their handle nor their slot is ever another's.
TEST_F(Types, DeletedLeaveTheOthersWhereTheyAre) {
    std::vector<uint16_t> handles;
    std::vector<OB_TYPE_DESCRIPT*> types;
    for (uint32_t i = 0; i < 100; ++i) {
        handles.push_back(declare(shr_format(u"c%u", i).c_str(), classes::korvobject));
        types.push_back(descriptor(handles[i]));
    }
    ob_class_delete(ctx, ob_class_key(group->id, handles[50]));
    EXPECT_EQ(descriptor(handles[50]), nullptr);
    EXPECT_EQ(ob_get_runtime_class(ctx, group, handles[50]), nullptr);
    EXPECT_EQ(find(u"c50"), OB_NO_CLASS);
    // The descriptor can still be read through the old pointer: deletion marks it as not in use
    // and doesn't free it.
    EXPECT_FALSE(types[50]->decl->in_use());
    // The name is free again, but the new type gets a handle of its own, so an old handle can't
    // come to mean another class.
    EXPECT_NE(declare(u"c50", classes::korvobject), handles[50]);
    ob_class_delete(ctx, ob_class_key(group->id, handles[50])); // isn't there

    // The position is the walk's own cursor; it starts at 0 and is moved by the call, which
    // returns null at the end.
    uint32_t position = 0;
    uint32_t count = 0;
    uint16_t handle;
    OB_TYPE_KIND kind;
    while (const char16_t* name = ob_get_next_type(ctx, group, &position, &handle, &kind)) {
        EXPECT_EQ(find(name), handle);
        ++count;
    }
    // 100 declared, less the one deleted, plus the new c50.
    EXPECT_EQ(count, 100u);
    for (uint32_t i = 0; i < 100; ++i) {
        // The pointers were kept while the table was still growing, so this also shows that growth
        // doesn't move a descriptor.
        EXPECT_EQ(descriptor(handles[i]), i == 50 ? nullptr : types[i]);
    }
}

TEST_F(Types, AreRenamedWithTheFieldThatNamesThem) {
    const uint16_t window = declare(u"w_main", classes::window);
    // Declared within the window, the button is also a field of it under the same name. Renaming
    // and deleting have to change type and field together.
    const OB_CLASS_KEY button =
        ob_class_declare(ctx, group->id, u"CB_Ok", system_types::GRAPHICOBJECT, window);
    ASSERT_NE(ob_key_type(button), OB_NO_CLASS);
    EXPECT_EQ(ob_get_within_class(ctx, button), ob_class_key(group->id, window));
    EXPECT_EQ(ob_get_parent_class(ctx, group->id, ob_key_type(button)),
              ob_class_key(ctx->sys_group_id, system_types::GRAPHICOBJECT));

    EXPECT_EQ(ob_class_rename(ctx, button, u"cb_Yes"), 1u);
    EXPECT_EQ(find(u"cb_ok"), OB_NO_CLASS);
    EXPECT_EQ(find(u"CB_YES"), ob_key_type(button));
    uint16_t type = 0;
    uint32_t index;
    EXPECT_EQ(ob_type_field_search(ctx, group, window, u"cb_ok", &type, &index), OB_NO_ID);
    EXPECT_NE(ob_type_field_search(ctx, group, window, u"cb_yes", &type, &index), OB_NO_ID);
    EXPECT_EQ(type, ob_key_type(button));

    declare(u"str_size", classes::structure);
    ob_type_field_add(ctx, group, window, u"height", OB_LONG);
    // Taken in three ways: by another type, by a field of the enclosing window, and by the window
    // itself.
    for (const char16_t* taken : {u"Str_Size", u"Height", u"w_main"})
        EXPECT_EQ(ob_class_rename(ctx, button, taken), 0u) << shr_to_utf8(taken);
    // Only the capitals change, so the name that is found as taken is the button's own and must
    // not stand in the way.
    EXPECT_EQ(ob_class_rename(ctx, button, u"CB_yes"), 1u);
    EXPECT_EQ(find(u"cb_yes"), ob_key_type(button));

    ob_class_delete(ctx, button);
    EXPECT_EQ(ob_type_field_search(ctx, group, window, u"cb_yes", &type, &index), OB_NO_ID);
    EXPECT_EQ(ob_class_rename(ctx, button, u"cb_no"), 0u);
}

TEST_F(Types, DeclaredAtRunTimeNeedAnAncestorThatTheGroupSees) {
    OB_GROUP* other = session.make_group(u"w_base");
    const uint16_t base = session.declare_class(other, u"w_base", classes::window);
    // Called twice with the same arguments, so that the reference made in between is the only
    // difference.
    const auto declare_heir = [&] {
        return ob_key_type(ob_class_declare_inh(ctx, group->id, u"w_main", other->id, base, OB_NO_CLASS));
    };
    EXPECT_EQ(declare_heir(), OB_NO_CLASS); // no library has it
    session.refer_to(group, other, base);
    const uint16_t heir = declare_heir();
    EXPECT_TRUE(ob_is_an_ancestor(ctx, group, heir, other, base, nullptr));

    // The first declaration gives the window its field m_file, and that field is why the same
    // declaration fails the second time.
    const uint16_t nested = ob_key_type(ob_class_declare(ctx, group->id, u"m_file", classes::menu, heir));
    EXPECT_EQ(find(u"m_file"), nested);
    EXPECT_EQ(ob_key_type(ob_class_declare(ctx, group->id, u"m_file", classes::menu, heir)), OB_NO_CLASS)
        << "the window has a field of that name";
}

TEST_F(Types, HaveNames) {
    const uint16_t main = declare(u"w_main", classes::window);
    const uint16_t part = declare(u"cb_ok", system_types::GRAPHICOBJECT, main);
    group->entry_name = u"shop::w_main.win";
    EXPECT_EQ(std::u16string_view(ob_class_name(ctx, group->id, part)), u"cb_ok");
    EXPECT_EQ(std::u16string_view(ob_class_name(ctx, group->id, classes::window)), u"window");
    EXPECT_EQ(std::u16string_view(ob_class_name(ctx, group->id, OB_STRING)), u"string");
    EXPECT_EQ(ob_class_name(ctx, group->id, 0x8099), nullptr);
    // The class that bears the group's name gets the entry name without its ending, shop::w_main.
    // The part inside it has just its own name.
    EXPECT_EQ(take(ob_get_full_qualified_typename(ctx, group->id, main)), u"shop::w_main");
    EXPECT_EQ(take(ob_get_full_qualified_typename(ctx, group->id, part)), u"cb_ok");
    EXPECT_EQ(take(ob_get_pure_type_name(ctx, u"shop::w_main")), u"w_main");
    EXPECT_EQ(ob_class_reference(ctx, group->id, u"shop::W_Main"), ob_class_key(group->id, main));
    EXPECT_EQ(ob_class_reference(ctx, OB_NO_GROUP, u"w_main"), OB_NO_CLASS_KEY);
    // A built-in type belongs to no particular group, so its key comes back with group 0.
    EXPECT_EQ(ob_classhndl_indirect(ctx, ob_class_key(group->id, OB_LONG)), ob_class_key(0, OB_LONG));
}

TEST_F(Types, FindTheIndirectFunctionsOfTheirNearestAncestor) {
    const uint16_t base = declare(u"n_base", system_types::NONVISUALOBJECT);
    const uint16_t heir = declare(u"n_heir", base);
    const OB_INDIRECT_FUNCTION records[2] = {{10, 0, {}}, {20, 0, {}}};
    ob_type_decl_indattr_funcs(ctx, group, base, records, 2);
    OB_GROUP* owner = group;
    uint16_t handle = heir;
    uint32_t count = 0;
    // Owner and handle go in as the class to start from and come out as the one that has the
    // records, here the base.
    const OB_INDIRECT_FUNCTION* found = ob_type_indattr_search(ctx, &owner, &handle, &count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(found[1].name, 20u);
    EXPECT_EQ(handle, base);

    ob_type_decl_indattr_funcs(ctx, group, base, nullptr, 0);
    // The search before left the base in here, so the start has to be set again.
    handle = heir;
    EXPECT_EQ(ob_type_indattr_search(ctx, &owner, &handle, &count), nullptr);
    EXPECT_EQ(count, 0u);
}

// The name w_a is also the beginning of w_ab and stands after within in the other declaration.
// Taking out w_a must touch neither, so whole names have to match, and only where a type is
// declared.
TEST_F(Types, LeaveTheForwardDeclarationsOneByOne) {
    const std::u16string begin = u"forward\r\nglobal ";
    const std::u16string main = u"type w_a from window\r\nend type\r\n";
    const std::u16string longer = u"type w_ab from window within w_a\r\nend type\r\n";
    const std::u16string source = begin + main + longer + u"end forward\r\n";
    const auto without = [&](const char16_t* name) {
        uint32_t length;
        const std::u16string rest = take(ob_remove_forward_type(ctx, group, source.c_str(), name, &length));
        // The length counts the terminating zero as well.
        EXPECT_EQ(length, rest.size() + 1);
        return rest;
    };
    EXPECT_EQ(without(u"w_a"), begin + longer + u"end forward");
    EXPECT_EQ(without(u"W_AB"), begin + main + u"end forward");
    // An unknown name takes out no declaration, but the line break at the very end is dropped here
    // too.
    EXPECT_EQ(without(u"w_b"), begin + main + longer + u"end forward");
}

} // namespace
