#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/library_file.h"

namespace {

struct Globals : testing::Test {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"g");

    const OB_GLBSYM_ENTRY& entry(uint32_t index) { return group->globals->entries[index]; }
    uint32_t add_class(const char16_t* name, uint32_t access, uint16_t handle) {
        return ob_add_glbsym_class(ctx, group, name, OB_GLBSYM_DECLARATION, access, 0, handle,
                                   classes::window);
    }
};

} // namespace

TEST_F(Globals, DeclaringAgainChangesTheEntry) {
    const auto var = [&](const char16_t* name, OB_GLBSYM_SCOPE scope, uint16_t type, uint16_t id) {
        return ob_add_glbsym_var(ctx, group, name, scope, type, id);
    };
    EXPECT_EQ(var(u"count", OB_GLBSYM_DECLARATION, OB_INT, 1), 0u);
    EXPECT_EQ(var(u"Count", OB_GLBSYM_DECLARATION, OB_LONG, 2), 0u);
    EXPECT_EQ(entry(0).type, OB_LONG);
    EXPECT_EQ(entry(0).id, 2);
    EXPECT_EQ(var(u"count", OB_GLBSYM_REFERENCE, OB_INT, 3), 1u);
    EXPECT_EQ(ob_add_glbsym_func(ctx, group, u"count", OB_GLBSYM_REFERENCE, 0x8001, 4), 2u);

    // What a reference was resolved to doesn't outlive a new declaration.
    group->globals->entries[1].flags |= OB_GLBSYM_RESOLVED;
    var(u"count", OB_GLBSYM_REFERENCE, OB_INT, 5);
    EXPECT_FALSE(entry(1).is_resolved());

    EXPECT_EQ(ob_glbsym_decl_search(ctx, group, u"space::outer:COUNT", OB_GLBSYM_VAR), &entry(0));
    EXPECT_EQ(ob_glbsym_decl_search(ctx, group, u"count", OB_GLBSYM_FUNC), nullptr);
    uint32_t cursor = 0;
    EXPECT_EQ(ob_next_glbsym_ref(ctx, group->globals, &cursor), &entry(1));
    EXPECT_EQ(ob_next_glbsym_ref(ctx, group->globals, &cursor), &entry(2));
    EXPECT_EQ(ob_next_glbsym_ref(ctx, group->globals, &cursor), nullptr);
}

TEST_F(Globals, AccessIsOnlyLowered) {
    for (const auto& [given, kept] : {std::pair(3, 3), {1, 1}, {2, 1}}) {
        EXPECT_EQ(add_class(u"w_main", given, 0x8000), 0u);
        EXPECT_EQ(entry(0).access(), kept);
    }
    ob_glbsym_update_access(ctx, group->globals, 0, 2, true);
    EXPECT_EQ(entry(0).flags, 0x0089);
    ob_glbsym_update_access(ctx, group->globals, 0, 0, true);
    EXPECT_EQ(entry(0).flags, 0x0409);
    ob_glbsym_update_access(ctx, group->globals, 1, 0, true); // there is none
}

TEST_F(Globals, OldestFormIsWidened) {
    const Bytes stored = from_hex("0200"
                                  "1000010002000300"
                                  "0800"
                                  "1400040005000600"
                                  "0100");
    for (size_t size = 0; size < stored.size(); ++size) {
        const OpenEntry open(ctx, std::span(stored).first(size));
        EXPECT_EQ(ob_old_glbsym_read(ctx, 10, group->subpool), nullptr);
    }
    const OpenEntry open(ctx, stored);
    const OB_GLBSYM_TABLE* const table = ob_old_glbsym_read(ctx, 10, group->subpool);
    ASSERT_EQ(table->used, 2u);
    EXPECT_EQ(std::u16string(ob_glbsym_name(group, &table->entries[0])), u"g");
    EXPECT_EQ(std::u16string(ob_glbsym_name(group, &table->entries[1])), u""); // beyond the pool
    EXPECT_EQ(table->entries[0].scope(), OB_GLBSYM_DECLARATION);
    EXPECT_EQ(table->entries[1].kind(), OB_GLBSYM_CLASS);
    EXPECT_EQ(table->entries[1].id, 6);
}

TEST_F(Globals, TablesGrowBeyondTheirFirstEntries) {
    for (char16_t c = u'a'; c <= u'z'; ++c) {
        const char16_t name[] = {c, 0};
        EXPECT_EQ(add_class(name, 0, c), c - u'a');
    }
    OB_GLBSYM_ENTRY* const copy = ob_glbsym_dup_entries(ctx, group->globals, group->subpool);
    EXPECT_EQ(copy[25].id, u'z');
    EXPECT_EQ(copy[26].name, OB_NO_CONST);
    EXPECT_EQ(ob_glbsym_decl_search(ctx, group, u"Q", OB_GLBSYM_CLASS)->id, u'q');
}
