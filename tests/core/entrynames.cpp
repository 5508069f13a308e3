#include "api/kxtools.h"
#include "core/context/obentryname.h"

#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/library_file.h"

namespace {

using Names = std::vector<std::u16string>;

struct EntryNames : testing::Test {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    LibraryFile first;
    LibraryFile second;
    OB_LIBRARY records[3] = {};

    // A list of the engine's own module, which has no file here, and two libraries.
    EntryNames() {
        first.add(
            {u"app.apl", u"app.sra", u"s_a.str", u"W_a.win", u"w_a.srw", u"w_a.prp", u"d_a.rbo", u"readme"});
        second.add({u"w_b.win", u"w_a.win", u"f_b.fun", u"x.xxy", u"m.men"});
        ctx->lib_list = shr_list_create(ctx->heap, SHR_BASE_POOL);
        const char16_t* const paths[] = {u"kxvm126.dll", first.path(), second.path()};
        for (size_t i = 0; i < std::size(records); ++i) {
            records[i].kind = i == 0;
            records[i].name = const_cast<char16_t*>(paths[i]);
            EXPECT_TRUE(shr_list_add(ctx->lib_list, &records[i]));
        }
    }
    ~EntryNames() override {
        for (const OB_LIBRARY& record : records) {
            if (record.directory)
                ob_free_block_list(ctx, record.directory);
        }
        shr_list_destroy(ctx->lib_list);
    }

    std::u16string taken(char16_t* text) {
        const std::u16string copy = text;
        shr_subpool_free(ctx->heap, text);
        return copy;
    }
    Names taken(char16_t** names, uint32_t count) {
        const Names copy(names, names + count);
        shr_subpool_free(ctx->heap, names);
        return copy;
    }
};

} // namespace

TEST_F(EntryNames, HaveAnExtensionByClass) {
    const std::pair<uint32_t, const char16_t*> classes[] = {
        {0x407D, u"a.fun"}, {0x407E, u"a.str"}, {0x4085, u"a.udo"}, {0x4086, u"a.apl"}, {0x408A, u"a.win"},
        {0x408F, u"a.rbo"}, {0x40B4, u"a.men"}, {0x40DA, u"a.xxy"}, {0x4090, u"a.grp"},
    };
    for (const auto& [id, name] : classes)
        EXPECT_EQ(taken(ob_get_qualified_name(ctx, u"a", id)), name);

    const std::pair<const char16_t*, const char16_t*> sources[] = {
        {u"w_main.win", u"w_main.srw"}, {u"a.b.udo", u"a.b.sru"}, {u"d.rbo", u"d.srd"},
        {u"readme", u"readme"},         {u"x.ab", u"x.ab"},       {u"", u""},
    };
    for (const auto& [entry, source] : sources)
        EXPECT_EQ(taken(ob_get_source_entry_name(ctx, entry)), source);
}

TEST_F(EntryNames, AreListedByType) {
    const auto list = [&](bool applications, bool rowboards) {
        ShrList* const entries = ob_list_lib_entries_by_type(ctx, first.path(), applications, rowboards);
        Names names;
        for (const ShrListNode* node = entries->first; node; node = node->next)
            names.emplace_back(static_cast<char16_t*>(node->element));
        ob_free_block_list(ctx, entries);
        return names;
    };
    EXPECT_EQ(list(false, false), (Names{u"s_a.str", u"W_a.win"}));
    EXPECT_EQ(list(true, true), (Names{u"app.apl", u"d_a.rbo", u"s_a.str", u"W_a.win"}));
    EXPECT_EQ(ob_list_lib_entries_by_type(ctx, u"/nowhere/none.kxl", 1, 1), nullptr);
}

TEST_F(EntryNames, LeadToDeclarations) {
    ShrList* const tables = ob_build_globdecl_hash_list(ctx, SHR_BASE_POOL);
    ASSERT_EQ(shr_list_count(tables), 3u);
    const OB_GLOBDECL_ENTRY* const found = ob_search_globdecl_hash_list(tables, u"w_A");
    ASSERT_NE(found, nullptr);
    EXPECT_EQ(std::u16string(found->entry), u"W_a.win");
    EXPECT_EQ(std::u16string(found->library), first.path());
    EXPECT_EQ(std::u16string(ob_search_globdecl_hash_list(tables, u"w_b")->library), second.path());
    EXPECT_EQ(ob_search_globdecl_hash_list(tables, u"d_a"), nullptr); // rowboards declare nothing
    ob_free_globdecl_hash_list(ctx, tables);
}

TEST_F(EntryNames, OfAClassAreCollectedOverTheList) {
    uint32_t count = 0;
    char16_t** names = ob_get_objnames_of_class(ctx, classes::window, &count);
    EXPECT_EQ(taken(names, count), (Names{u"W_a", u"w_a", u"w_b"}));
    names = ob_get_objnames_of_class_in_lib(ctx, classes::application, &count, first.path());
    EXPECT_EQ(taken(names, count), (Names{u"app"}));
    EXPECT_EQ(ob_get_objnames_of_class_in_lib(ctx, classes::application, &count, second.path()), nullptr);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(ob_has_object_of_class(ctx, classes::remoteobject), 1u);
    EXPECT_EQ(ob_has_object_of_class(ctx, classes::userobject), 0u);
}

// The names are read once, but a runtime that only borrows the library list leaves nothing in it.
TEST_F(EntryNames, AreKeptInTheLibraryRecord) {
    const auto count = [](COB_THIS*, const char16_t*, const char16_t*, void* data) {
        return ++*static_cast<uint32_t*>(data) != 4;
    };
    uint32_t seen = 0;
    ctx->borrowed_tables = true;
    EXPECT_FALSE(ob_for_each_lib_entry(ctx, &records[1], count, &seen));
    EXPECT_EQ(records[1].directory, nullptr);
    ctx->borrowed_tables = false;
    seen = 4;
    EXPECT_TRUE(ob_for_each_lib_entry(ctx, &records[1], count, &seen));
    EXPECT_EQ(seen, 8u);
    first.add({u"new.win"});
    EXPECT_TRUE(ob_for_each_lib_entry(ctx, &records[1], count, &seen));
    EXPECT_EQ(seen, 12u);
}
