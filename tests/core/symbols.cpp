/*
 * Checks a table that gives out numbered ids for names: declaring, repeating, deleting and
 * renaming them, storing the table, growing it, and keeping a value cell with each id. The fixture
 * makes the table before a test and deletes it afterwards; where a test deletes it early, a new
 * one is read into the same struct. Ids follow the order of declaration, so the tests can state
 * them as plain numbers. Cells are reached through table.lookup->entries, and growth may move
 * them, so an address of a cell holds only until the next declaration.
 */
#include "api/kxtools.h"
#include "support/bare_session.h"
#include "support/library_file.h"

namespace {

struct Symbols : testing::Test {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    LookSymTable table;

    Symbols() { EXPECT_TRUE(ob_init_looksym(ctx, &table, 8, 4, 50, SHR_BASE_POOL)); }
    ~Symbols() override { ob_del_looksym(ctx, &table); }

    uint32_t declare(const char16_t* name) { return ob_looksym_declare(ctx, &table, name, &error); }
    uint32_t declare_again(const char16_t* name) { return ob_dup_looksym_declare(ctx, &table, name, &error); }

    // All ids of a name, in the order in which they are found.
    std::vector<uint32_t> ids(const char16_t* name) {
        std::vector<uint32_t> found;
        // The name leads to the first id and each id to the next, until OB_NO_ID ends the walk. A
        // name without ids gives an empty list.
        for (uint32_t id = ob_looksym_reference(ctx, &table, name); id != OB_NO_ID;
             id = ob_looksym_next_reference(ctx, &table, id))
            found.push_back(id);
        return found;
    }

    // A failed assertion leaves only this function, not the test that called it. The table is
    // deleted between writing and reading, so what is found later comes from the library.
    void store_and_read() {
        LibraryFile library;
        ASSERT_EQ(library.write(ctx, u"table", [&] { EXPECT_EQ(ob_looksym_write(ctx, &table), 0u); }), 0u);
        ob_del_looksym(ctx, &table);
        const OpenEntry entry(ctx, library.read(u"table"));
        ASSERT_EQ(ob_looksym_read(ctx, &table, SHR_BASE_POOL), 0u);
    }

    uint32_t error = 0;
};

using Ids = std::vector<uint32_t>;

} // namespace

TEST_F(Symbols, NamesLeadToIdsThatAreNeverUsedAgain) {
    for (const OB_MODE mode : {OB_MODE_RUN, OB_MODE_MINIMUM}) {
        ctx->mode = mode;
        // The reset starts the ids at 0 again, so both modes can expect the same numbers.
        ASSERT_TRUE(ob_looksym_reset(ctx, &table));
        EXPECT_EQ(declare(u"x"), 0u);
        EXPECT_EQ(declare(u"y"), 1u);
        EXPECT_EQ(declare(u"x"), 0u);
        // A plain declaration returns the id the name has, while this one makes a new id each
        // time. Case counts, so X is a name of its own and takes 3.
        EXPECT_EQ(declare_again(u"x"), 2u);
        EXPECT_EQ(declare(u"X"), 3u);
        EXPECT_EQ(declare_again(u"x"), 4u);
        EXPECT_EQ(ids(u"x"), (Ids{0, 2, 4}));
        EXPECT_EQ(ids(u"y"), (Ids{1}));
        EXPECT_EQ(ids(u"z"), (Ids{}));
        EXPECT_EQ(std::u16string(ob_looksym_name(&table, ob_looksym_entry(&table, 4))), u"x");

        ob_looksym_delete(ctx, &table, 2);
        ob_looksym_delete(ctx, &table, 1);
        // Id 77 was never given out, and deleting it must leave the others alone.
        ob_looksym_delete(ctx, &table, 77);
        EXPECT_EQ(ids(u"x"), (Ids{0, 4}));
        EXPECT_EQ(ids(u"y"), (Ids{}));
        EXPECT_EQ(ob_looksym_entry(&table, 1), nullptr);
        // y had id 1, but 0 to 4 have been given out, so it comes back as 5 and entry 1 stays
        // empty.
        EXPECT_EQ(declare(u"y"), 5u);
        EXPECT_EQ(ob_looksym_entry(&table, 1), nullptr);
    }
}

TEST_F(Symbols, RefusedNamesChangeNothing) {
    declare(u"x");
    declare(u"y");
    // With this set, declaring a known name is an error instead of a way to get its id.
    ctx->dup_sym_error = 1;
    EXPECT_EQ(declare(u"x"), OB_NO_ID);
    EXPECT_EQ(error, OB_SYMBOL_EXISTS);
    EXPECT_EQ(ob_looksym_rename(ctx, &table, u"x", u"y"), OB_SYMBOL_EXISTS);
    EXPECT_EQ(ob_looksym_rename(ctx, &table, u"none", u"z"), OB_SYMBOL_MISSING);
    // Only the name changes: z is found under id 0, which x had.
    EXPECT_EQ(ob_looksym_rename(ctx, &table, u"x", u"z"), OB_SYMBOL_OK);
    EXPECT_EQ(ids(u"x"), (Ids{}));
    EXPECT_EQ(ids(u"z"), (Ids{0}));
    EXPECT_EQ(std::u16string(ob_looksym_name(&table, ob_looksym_entry(&table, 0))), u"z");

    // A table that was never initialised has to refuse names and find none.
    LookSymTable none{};
    EXPECT_EQ(ob_looksym_declare(ctx, &none, u"x", &error), OB_NO_ID);
    EXPECT_EQ(error, OB_SYMBOL_MISSING);
    EXPECT_EQ(ob_looksym_reference(ctx, &none, u"x"), OB_NO_ID);
}

// Outside minimum runtimes a deleted name is found again after reading, with an entry that isn't defined.
TEST_F(Symbols, AreFoundAgainAfterReading) {
    for (const OB_MODE mode : {OB_MODE_RUN, OB_MODE_MINIMUM}) {
        ctx->mode = mode;
        ASSERT_TRUE(ob_looksym_reset(ctx, &table));
        declare(u"x");
        declare(u"y");
        declare_again(u"x");
        ob_looksym_delete(ctx, &table, 0);
        store_and_read();
        // Three ids were given out, and the lookup has one entry more than that.
        EXPECT_EQ(table.lookup->allocated, 4u);
        // Reading brings no symtab, so the search in ids() has to work without one made
        // beforehand.
        EXPECT_EQ(table.symtab, nullptr);
        EXPECT_EQ(ids(u"x"), mode == OB_MODE_RUN ? (Ids{0, 2}) : (Ids{2}));
        EXPECT_EQ(ob_looksym_entry(&table, 0), nullptr);
        // Id 0 was deleted before storing, yet the numbering goes on after the highest id, 2.
        EXPECT_EQ(declare(u"z"), 3u);
    }
}

TEST_F(Symbols, SizesOfZeroFromAFileStillGrow) {
    ob_del_looksym(ctx, &table);
    const Bytes empty = from_hex("000000000000"
                                 "0000000000000000"
                                 "0000");
    {
        const OpenEntry entry(ctx, empty);
        ASSERT_EQ(ob_looksym_read(ctx, &table, SHR_BASE_POOL), 0u);
    }
    // The growth sizes read are 0, so growing has to find a step of its own. Repeated declarations
    // force a new entry each time, giving ids 0 to 99.
    for (uint32_t i = 0; i < 100; ++i)
        EXPECT_EQ(declare_again(u"x"), i);
    ASSERT_TRUE(ob_looksym_reset(ctx, &table));
    EXPECT_EQ(table.lookup_growth, 0);
    EXPECT_EQ(table.pool_growth, 0);
    EXPECT_EQ(table.buckets, 0u);
}

TEST_F(Symbols, TableEndsWithTheLastId) {
    char16_t name[] = {u'n', 0, 0};
    for (uint32_t i = 0; i < OB_NO_ID; ++i) {
        // Adding 1 keeps this character from being 0, which would end the name early and make it
        // equal to a later lookup of plain n. Each i needs a different character, or an old id
        // would come back.
        name[1] = static_cast<char16_t>(i + 1);
        ASSERT_EQ(declare(name), i);
    }
    EXPECT_EQ(declare(u"one more"), OB_NO_ID);
    EXPECT_EQ(error, OB_SYMBOL_REFUSED);
    // The full table still finds a known name, as that needs no new entry, and the error goes back
    // to OB_SYMBOL_OK.
    EXPECT_EQ(declare(name), OB_NO_ID - 1u);
    EXPECT_EQ(error, OB_SYMBOL_OK);
}

TEST_F(Symbols, CellsKeepTheirInstancesWhenTheTableGrows) {
    OB_OBJECT object;
    // Looks the cell up anew at each call, because growth may have moved the entries.
    const auto cell = [&](uint32_t id) -> OBDATA& {
        return table.lookup->entries[id].node;
    };
    const uint32_t held = ob_var_declare(ctx, &table, u"held", 0x0C00, 0, 0x8001, nullptr);
    const uint32_t array = ob_var_declare(ctx, &table, u"array", 0x2C00, 0, 0x8001, nullptr);
    const uint32_t global =
        ob_var_declare(ctx, &table, u"global", 0x0C00 | OB_REF_GLOBAL, 0, 0x8001, nullptr);
    cell(global).value = 3; // the index of a symbol
    cell(held).instance = &object;
    cell(array).data = &table; // not an instance, whatever its type says
    // The object remembers the address of this pointer, not the id, so growth has to tell it the
    // new address.
    object.insertReference(&cell(held).instance, OB_HOLDER_TRACED);

    const OBDATA* const before = &cell(held);
    for (uint32_t i = 0; i < 1000; ++i)
        declare_again(u"more");
    // Without a move the checks below would prove nothing.
    ASSERT_NE(&cell(held), before);
    // The object clears the pointers it knows of. Had it kept the old address, the moved cell
    // would still point to it.
    object.releaseHolders();
    EXPECT_EQ(cell(held).instance, nullptr);
    EXPECT_EQ(cell(array).data, &table);
}

TEST_F(Symbols, VariablesAreDeclaredWithTheirCells) {
    uint16_t type = 0, flags = 0;
    EXPECT_EQ(ob_var_declare(ctx, &table, u"any", 0x0400, 7, OB_ANY, &error), 0u);
    EXPECT_EQ(ob_var_reference(ctx, &table, u"any", &type, &flags), 0u);
    EXPECT_EQ(type, OB_ANY);
    // The flags given were 0x0400; they come back with 0x0100 added.
    EXPECT_EQ(flags, 0x0500);
    EXPECT_EQ(table.lookup->entries[0].node.declared, OB_DECLARED_ANY);
    EXPECT_EQ(table.lookup->entries[0].declaration, 7);
    EXPECT_EQ(ob_var_reference(ctx, &table, u"none", &type, &flags), OB_NO_ID);

    const OB_ARRAYDEF unbounded = {0, 0xFFFF};
    EXPECT_EQ(ob_array_declare(ctx, &table, u"list", 0x3C00, 9, OB_LONG, &unbounded, &error), 1u);
    const OB_LOOKUP_ENTRY& list = table.lookup->entries[1];
    // The 0x3C00 given is split: the cell has 0x2D00, while the array definition in the pool keeps
    // 0x1C00, the flags of a long element.
    EXPECT_EQ(list.node.flags, 0x2D00);
    EXPECT_EQ(list.node.value, 0u);
    EXPECT_EQ(reinterpret_cast<OB_ARRAYDEF*>(ob_pool_data(table.pool, list.extra))->flags, 0x1C00);

    // A copy has cells of its own, and may grow alone.
    OB_LOOKUP* const copy = ob_lookup_copy(ctx, table.lookup, SHR_BASE_POOL);
    EXPECT_EQ(copy->allocated, 3u);
    // Only the copy grows, so the reference to the original's entry stays valid.
    EXPECT_TRUE(ob_lookup_reserve(ctx, copy, 500));
    EXPECT_EQ(copy->entries[1].extra, list.extra);
    EXPECT_FALSE(copy->entries[501].is_defined());
    ob_del_lookup(ctx, copy);
}

TEST_F(Symbols, FreeWhatTheirVariablesOwn) {
    // Globals and packets don't own their data. For read-only variables it depends on the type: a
    // string isn't owned, a double or decimal is.
    struct {
        uint16_t reference;
        uint16_t type;
        bool owned;
    } const cases[] = {
        {OB_REF_PLAIN, OB_STRING, true},     {OB_REF_GLOBAL, OB_STRING, false},
        {OB_REF_READONLY, OB_STRING, false}, {OB_REF_READONLY, OB_DOUBLE, true},
        {OB_REF_READONLY, OB_DEC, true},     {OB_REF_PACKET, OB_STRING, false},
    };
    void* blocks[std::size(cases)];
    for (size_t i = 0; i < std::size(cases); ++i) {
        // Six variables share one name and still get ids 0 to 5, so an id is also the index of its
        // case.
        const uint32_t id = ob_dup_looksym_declare(ctx, &table, u"v", nullptr);
        blocks[i] = shr_subpool_alloc(ctx->heap, 16, ctx->lvalue_subpool);
        table.lookup->entries[id].node =
            ob_node(blocks[i], OB_NEW_POINTER | cases[i].reference, cases[i].type);
    }
    ob_looksym_free_var_data(ctx, &table);
    for (size_t i = 0; i < std::size(cases); ++i) {
        // A cleared pointer shows that the block was freed. Blocks that the table left alone are
        // freed here by the test.
        EXPECT_EQ(table.lookup->entries[i].node.data == nullptr, cases[i].owned) << i;
        if (!cases[i].owned)
            shr_subpool_free(ctx->heap, blocks[i]);
    }
}
