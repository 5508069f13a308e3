/*
 * Checks how the sections of a group's entry are written and read, and how library entries are
 * opened, copied, moved and deleted. A group built by make_golden_group is written section by
 * section and compared with GOLDEN byte for byte; read_sections then takes the bytes back in the
 * order of writing: shared variables, constant pool, global symbols. Cut, damaged and counted
 * reads feed bytes through OpenEntry instead of a library. Where memory matters, the session's
 * count of live blocks has to return to its starting value.
 */
#include "api/kxtools.h"
#include "groups/storage/obentry.h"

#include "kx_log.h"
#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/library_file.h"

namespace {

// The shared variables, constants and global symbols of the group below.
constexpr std::string_view GOLDEN =
    "100032000800"     // shared variables: growth of the table and its pool, buckets
    "2c00000008000000" // their pool: 44 bytes and one mapping entry
    "20002000200020002000200020000000"
    "78000000730000006e00000061000000" // names
    "0140001c0100000003000000"         // the array's definition: [3]
    "2000000008000100"
    "5000"                                     // four entries
    "05000000ffff0000100000000000000000050100" // x
    "06000000ffff00001400000000000000000d0600" // s: its text is no part of the entry
    "07000000ffff00001800000078563412001d0200" // n
    "08000000200000001c00000000000000002d0200" // a
    "48010000b8000000"                         // the group's pool: 328 bytes and 23 mapping entries
    "20002000200020002000200020000000"
    "67000000730071006c0063006100000077005f006100000066005f0062000000" // the names of the group and its
                                                                       // globals
    "a0a0a0a0"                                                         // kind 0
    "a1a1"                                                             // kind 1
    "0000a2a2a2a2"                                                     // kind 2, behind 2 bytes of padding
    "a3a3a3a3"                                                         // kind 3
    "a4a4a4a4a4a4a4a4"                                                 // kind 4
    "a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5"                                 // kind 5
    "a6a6a6a6a6a6a6a6a6a6a6a6"                                         // kind 6
    "a7a7a7a7a7a7a7a7a7a7a7a7"                                         // kind 7
    "a8a8a8a8a8a8a8a8a8a8a8a8"                                         // kind 8
    "a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9"
    "a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9a9" // kind 9
    "aaaa"                                                             // kind 10
    "abababababab"                                                     // kind 11
    "acacacacacacacac"                                                 // kind 12
    "adadadadadadadad"                                                 // kind 13
    "aeaeaeae"                                                         // kind 14
    "afafafafafafafaf"                                                 // kind 15
    "b0b0b0b0b0b0b0b0"                                                 // kind 16
    "b1b1b1b1b1b1b1b1b1b1b1b1b1b1b1b1"                                 // kind 17
    "b2b2b2b2b2b2b2b2"                                                 // kind 18
    "b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3"
    "b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3b3" // kind 19
    "b4b4b4b4"                         // kind 20
    "b5b5b5b5b5b5b5b5"                 // kind 21
    "b6b6"                             // kind 22
    "0000b7b7b7b7b7b7b7b7"             // kind 23, behind 2 bytes of padding
    "3400000001000100"
    "3800000002000100"
    "3c00000003000100"
    "4000000004000100"
    "4800000005000100"
    "5800000006000100"
    "6400000007000100"
    "7000000008000100"
    "7c00000009000100"
    "bc0000000a000100"
    "be0000000b000100"
    "c40000000c000100"
    "cc0000000d000100"
    "d40000000e000100"
    "d80000000f000100"
    "e000000010000100"
    "e800000011000100"
    "f800000012000100"
    "0001000013000100"
    "3001000014000100"
    "3401000015000100"
    "3c01000016000100"
    "4001000017000100"
    "0300"                      // three global symbols
    "140000000000814000000800"  // sqlca, a variable declared here
    "2000000000008a4001800901"  // w_a, a class declared here
    "2800000000000380ffff0200"; // f_b, a function referred to
// Builds the group that GOLDEN describes. The order of the calls decides the stored offsets,
// because each new name or constant goes to the end of its pool: g is at 16, sqlca at 20, and the
// first constant follows the names at 48.
OB_GROUP* make_golden_group(BareSession& session) {
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"g");

    LookSymTable* const shared = &group->shared;
    ob_var_declare(ctx, shared, u"x", 0x0400, 5, OB_INT, nullptr);
    const uint32_t s = ob_var_declare(ctx, shared, u"s", 0x0C00, 6, OB_STRING, nullptr);
    const uint32_t n = ob_var_declare(ctx, shared, u"n", 0x1C00, 7, OB_LONG, nullptr);
    shared->lookup->entries[n].node.value = 0x12345678;
    // The bounds must stand right behind the head, as ob_array_declare is given only the head's
    // address. The head's 0xFFFF doesn't reach the entry: the expected bytes have 0x1C00 in its
    // place.
    struct {
        OB_ARRAYDEF head;
        OB_BOUNDS bounds;
    } const definition = {{0x4001, 0xFFFF}, {1, 3}};
    ob_array_declare(ctx, shared, u"a", 0x3C00, 8, OB_LONG, &definition.head, nullptr);
    // This puts a pointer into the entry. GOLDEN has zeros there, since an address would differ
    // from run to run.
    shared->lookup->entries[s].node.text = shr_str_dup(ctx->heap, u"a value", group->subpool);

    ob_add_glbsym_var(ctx, group, u"sqlca", OB_GLBSYM_DECLARATION, 0x4081, 0);
    ob_add_glbsym_class(ctx, group, u"w_a", OB_GLBSYM_DECLARATION, 2, 0, 0x8001, classes::window);
    ob_add_glbsym_func(ctx, group, u"f_b", OB_GLBSYM_REFERENCE, 0x8003, 0xFFFF);

    // Bytes of one constant of each kind. Padding depends on the kind: kind 1 ends at 54 and kind
    // 2 starts at 56, but kind 11 starts at 190, straight behind kind 10.
    constexpr uint8_t SIZES[OB_CONST_KINDS] = {4, 2, 4, 4, 8, 16, 12, 12, 12, 64, 2, 6,
                                               8, 8, 4, 8, 8, 16, 8,  48, 4,  8,  2, 8};
    // Each constant is filled with 0xA0 plus its kind, so a misplaced one can be recognized. Kind
    // 0 gets no mapping entry, which is why 24 constants leave 23 of them.
    for (uint32_t kind = 0; kind < OB_CONST_KINDS; ++kind) {
        const Bytes constant(SIZES[kind], static_cast<uint8_t>(0xA0 + kind));
        ob_add_const_data(ctx, group->pool, constant.data(), static_cast<OB_CONST_KIND>(kind), 1,
                          SIZES[kind]);
    }
    return group;
}

// Frees what it read.
bool read_sections(COB_THIS* ctx, ShrSubpool subpool) {
    // The result is true only if all three sections could be read. Nothing in the bytes marks
    // where a section begins, so the calls have to keep the order of writing.
    LookSymTable shared;
    if (ob_looksym_read(ctx, &shared, subpool) != 0)
        return false;
    OB_CONPOOL* const pool = ob_const_read(ctx, 200, subpool);
    // Symbols aren't read without a pool, as their names are offsets into it. A cut behind the
    // pool leaves a pool without symbols, which is still freed below.
    OB_GLBSYM_TABLE* const globals = pool ? ob_glbsym_read(ctx, 10, subpool) : nullptr;
    if (globals) {
        EXPECT_EQ(ob_looksym_reference(ctx, &shared, u"n"), 2u);
        EXPECT_EQ(ob_looksym_entry(&shared, 2)->node.value, 0x12345678u);
        EXPECT_EQ(ob_looksym_entry(&shared, 1)->node.value, 0u);
        EXPECT_EQ(shared.lookup->allocated, 5u);
        EXPECT_EQ(globals->used, 3u);
        EXPECT_STREQ(shr_to_utf8(ob_pool_text(pool, globals->entries[1].name)).c_str(), "w_a");
        shr_subpool_free(ctx->heap, globals->entries);
        shr_subpool_free(ctx->heap, globals);
    }
    ob_del_conpool(ctx, pool);
    ob_del_looksym(ctx, &shared);
    return globals;
}

} // namespace

TEST(Entries, SectionsHaveTheirStoredForm) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    LibraryFile library;
    const OB_GROUP* const group = make_golden_group(session);
    // A change of order here needs the same change in read_sections and GOLDEN.
    const auto write = [&] {
        EXPECT_EQ(ob_looksym_write(ctx, &group->shared), 0u);
        EXPECT_EQ(ob_const_write(ctx, group->pool), 0u);
        EXPECT_EQ(ob_glbsym_write(ctx, group->globals), 0u);
    };
    ASSERT_EQ(library.write(ctx, u"g.grp", write), 0u);
    const Bytes golden = from_hex(GOLDEN);
    ASSERT_EQ(library.read(u"g.grp"), golden);

    ASSERT_EQ(ob_open_lib_for_read(ctx, library.path()), 0u);
    ASSERT_EQ(ob_open_entry_for_read(ctx, u"g.grp"), 0u);
    EXPECT_TRUE(read_sections(ctx, SHR_BASE_POOL));
    // All 706 bytes are used up, so readers and writers agree about the length of the sections.
    EXPECT_EQ(ctx->io_offset, golden.size());
    EXPECT_EQ(ob_close_entry(ctx), 0u);
    ob_close_lib(ctx);

    // The group is still alive and belongs to this count. Each cut-off read must come back to it,
    // even while its entry is open.
    const uint32_t blocks = session.live_blocks();
    for (size_t size = 0; size < golden.size(); ++size) {
        const OpenEntry entry(ctx, std::span(golden).first(size));
        ASSERT_FALSE(read_sections(ctx, SHR_BASE_POOL)) << "cut off at " << size;
        ASSERT_EQ(session.live_blocks(), blocks) << "cut off at " << size;
    }
}

// Whatever a byte becomes, the entry is read or refused, and names and definitions can be followed.
TEST(Entries, DamagedSectionsDoNoHarm) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const Bytes golden = from_hex(GOLDEN);
    const uint32_t blocks = session.live_blocks();
    for (size_t at = 0; at < golden.size(); ++at) {
        for (const uint8_t value : {0x00, 0x01, 0x7F, 0x80, 0xFF}) {
            Bytes damaged = golden;
            damaged[at] = value;
            const OpenEntry entry(ctx, damaged);
            LookSymTable shared;
            // Refusal is a good result too. A leak in a refused read shows at the next accepted
            // one, since the expected count stays fixed.
            if (ob_looksym_read(ctx, &shared, SHR_BASE_POOL) != 0)
                continue;
            // Adding up lengths and bounds makes sure that names and definitions are really
            // followed.
            size_t read = 0;
            for (uint32_t id = 0; id < shared.lookup->used; ++id) {
                const OB_LOOKUP_ENTRY& variable = shared.lookup->entries[id];
                read += shr_str_length(ob_looksym_name(&shared, &variable));
                // Damage to the flags can make an array of a variable that has no definition; then
                // there is nothing to follow.
                if (variable.node.is_array() && variable.extra != OB_NO_CONST) {
                    const auto* definition =
                        reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(shared.pool, variable.extra));
                    // The number of dimensions comes from the damaged bytes as well, and the loop
                    // relies on it, so the reader has to refuse a number that the pool can't hold.
                    for (uint32_t i = 0; i < definition->dimensions(); ++i)
                        read += definition->bounds()[i].upper != 0;
                }
            }
            // One changed byte can't empty all four names, so some length remains unless the table
            // is empty. The stored size is in bytes: 0x50 is four entries of 20, and 0 means none.
            EXPECT_GE(read, shared.lookup->used ? 1u : 0u);
            ob_looksym_reference(ctx, &shared, u"a");
            ob_del_looksym(ctx, &shared);
            ASSERT_EQ(session.live_blocks(), blocks);
        }
    }
}

TEST(Entries, AreReadWholeOrNotAtAll) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    LibraryFile library;
    session.keep_log(OB_LOG_ERRORS);
    // A failed opening leaves no library in the context and logs one line. It stays the only line:
    // the failures further down are told by their results alone.
    EXPECT_EQ(ob_open_lib_for_read(ctx, u"/nowhere/none.kxl"), OB_ERROR_OPEN);
    EXPECT_EQ(ctx->open_lib, nullptr);
    EXPECT_EQ(session.log_lines.size(), 1u);

    const auto write_numbers = [&] {
        for (uint64_t i = 0; i < 1000; ++i)
            EXPECT_EQ(ob_write(ctx, &i, sizeof i), 0u);
    };
    ASSERT_EQ(library.write(ctx, u"numbers.grp", write_numbers), 0u);
    ASSERT_EQ(library.write(ctx, u"empty.grp", [] {}), 0u);

    ASSERT_EQ(ob_open_lib_for_read(ctx, library.path()), 0u);
    EXPECT_EQ(ob_open_entry_for_read(ctx, u"none.grp"), OB_ERROR_NO_ENTRY);
    uint8_t header[8];
    // The header is read at opening, so an entry with fewer than 8 bytes fails with OB_ERROR_OPEN
    // although it exists. Only the successful opening needs ob_close_entry.
    EXPECT_EQ(ob_open_entry_header_for_read(ctx, u"none.grp", header), OB_ERROR_NO_ENTRY);
    EXPECT_EQ(ob_open_entry_header_for_read(ctx, u"empty.grp", header), OB_ERROR_OPEN);
    EXPECT_EQ(ob_open_entry_header_for_read(ctx, u"numbers.grp", header), 0u);
    EXPECT_EQ(ob_close_entry(ctx), 0u);

    // The entry was written as numbers.grp: the search ignores case.
    ASSERT_EQ(ob_open_entry_for_read(ctx, u"Numbers.grp"), 0u);
    // Leaves exactly the last 8 of 8000 bytes. Asking for 9 is refused, and so is UINT64_MAX,
    // where a plain sum with the offset 7992 would wrap to 7991. A refused take doesn't move the
    // offset, so the read below still gets the last number.
    EXPECT_NE(ob_entry_take(ctx, 7992, OB_SECTION_NONE), nullptr);
    EXPECT_EQ(ob_entry_take(ctx, 9, OB_SECTION_NONE), nullptr);
    EXPECT_EQ(ob_entry_take(ctx, UINT64_MAX, OB_SECTION_NONE), nullptr);
    uint64_t last = 0;
    EXPECT_TRUE(ob_entry_read(ctx, &last, OB_SECTION_NONE));
    EXPECT_EQ(last, 999u);
    EXPECT_EQ(ob_close_entry(ctx), 0u);

    ASSERT_EQ(ob_open_entry_for_read(ctx, u"empty.grp"), 0u);
    EXPECT_EQ(ob_entry_take(ctx, 1, OB_SECTION_NONE), nullptr);
    EXPECT_EQ(ob_close_entry(ctx), 0u);
    ob_close_lib(ctx);
    EXPECT_EQ(session.log_lines.size(), 1u);
}

TEST(Entries, RefusedSectionKeepsTheOldEntry) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    LibraryFile library;
    const auto write_old = [&] {
        EXPECT_EQ(ob_write(ctx, "old", 3), 0u);
    };
    ASSERT_EQ(library.write(ctx, u"g.grp", write_old), 0u);

    LookSymTable table;
    ASSERT_TRUE(ob_init_looksym(ctx, &table, 8, 16, 50, SHR_BASE_POOL));
    const auto write = [&] {
        return ob_looksym_write(ctx, &table);
    };
    // The pool keeps the repeated name once: its 20 bytes below are 16 at the start and 4 for x
    // with its end.
    for (uint32_t i = 0; i < OB_LOOKUP_MAX_STORED; ++i)
        ob_dup_looksym_declare(ctx, &table, u"x", nullptr);
    EXPECT_EQ(library.write(ctx, u"full.grp", write), 0u);
    // After the 6 bytes of the header come 8 for the pool's sizes, 20 of pool data, 2 for the size
    // of the entries, and 3276 entries of 20 bytes. That size has 16 bits, which sets the limit.
    EXPECT_EQ(library.read(u"full.grp").size(), 6u + 8 + 20 + 2 + 65520);

    // One more entry would need 65540 bytes, more than 16 bits can tell. The write fails, and what
    // g.grp held before stays.
    ob_dup_looksym_declare(ctx, &table, u"x", nullptr);
    EXPECT_EQ(library.write(ctx, u"g.grp", write), OB_ERROR_WRITE);
    EXPECT_EQ(library.read(u"g.grp"), (Bytes{'o', 'l', 'd'}));
    ob_del_looksym(ctx, &table);
}

TEST(Entries, ObjectsGoWithTheirCompanions) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const auto names = [](std::initializer_list<const char16_t*> list) {
        return std::vector<std::u16string>(list.begin(), list.end());
    };
    LibraryFile from;
    LibraryFile to;
    from.add({u"app.apl", u"app.sra", u"app.pra", u"app.prp", u"w.win", u"w.srw", u"u.udo", u"u.sru",
              u"u.bin", u"f.fun", u"f.prp", u"other.srw"});

    // The result is 1 if a source went along. Other companions aren't copied: f.prp stays behind
    // although f.fun is copied.
    EXPECT_EQ(ob_lib_entry_copy(ctx, u"w.win", from.path(), to.path()), 1u);
    EXPECT_EQ(ob_lib_entry_copy(ctx, u"f.fun", from.path(), to.path()), 0u); // it has no source
    EXPECT_EQ(ob_lib_entry_copy(ctx, u"none.win", from.path(), to.path()), 0u);
    EXPECT_EQ(to.entries(), names({u"f.fun", u"w.srw", u"w.win"}));

    // Moving also takes companions such as app.prp and u.bin, and replaces the f.fun that was
    // copied before. A result of 0 doesn't mean that nothing happened: f.fun has moved, and
    // deleting it below gives 0 as well.
    EXPECT_EQ(ob_lib_entry_move(ctx, u"app.apl", from.path(), to.path()), 1u);
    EXPECT_EQ(ob_lib_entry_move(ctx, u"u.udo", from.path(), to.path()), 1u);
    EXPECT_EQ(ob_lib_entry_move(ctx, u"f.fun", from.path(), to.path()), 0u);
    EXPECT_EQ(from.entries(), names({u"other.srw", u"w.srw", u"w.win"}));
    EXPECT_EQ(to.entries(), names({u"app.apl", u"app.pra", u"app.prp", u"app.sra", u"f.fun", u"f.prp",
                                   u"u.bin", u"u.sru", u"u.udo", u"w.srw", u"w.win"}));

    EXPECT_EQ(ob_lib_entry_delete_all(ctx, to.path(), u"none.win"), 0u);
    EXPECT_EQ(ob_lib_entry_delete_all(ctx, to.path(), u"f.fun"), 0u);
    EXPECT_EQ(ob_lib_entry_delete_all(ctx, to.path(), u"app.apl"), 1u);
    EXPECT_EQ(ob_lib_entry_delete_all(ctx, to.path(), u"u.udo"), 1u);
    EXPECT_EQ(to.entries(), names({u"w.srw", u"w.win"}));
    EXPECT_EQ(ctx->open_lib, nullptr);
}

TEST(Entries, ReadsAreCountedBySection) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    // The counters belong to the process, not to the session, so earlier tests may have left
    // numbers in them.
    ob_io_stat_reset();
    const Bytes golden = from_hex(GOLDEN);
    {
        const OpenEntry entry(ctx, golden);
        EXPECT_TRUE(read_sections(ctx, SHR_BASE_POOL)); // not counted: the log is off
    }
    session.keep_log(OB_LOG_ENTRY_BYTES);
    {
        const OpenEntry entry(ctx, golden);
        EXPECT_TRUE(read_sections(ctx, SHR_BASE_POOL));
    }
    // Bytes without a section are left out of the report: the total stays at 706.
    ob_io_stat_add(OB_SECTION_NONE, 1000);
    ob_io_stat_dump(ctx);
    ASSERT_EQ(session.log_lines.size(), 17u);
    // The 38 bytes are 2 for the count and three symbols of 12; 38 of 706 is 5 percent. The next
    // line sums both pools, 60 and 520 bytes, each read in three steps. The remaining 88 bytes and
    // 3 reads are the shared variables' table.
    EXPECT_EQ(session.log_lines[3], u"Global Symtab            2            38   5%");
    EXPECT_EQ(session.log_lines[4], u"Conpool\t\t\t\t     6           580  82%");
    EXPECT_EQ(session.log_lines[12], u"Event Lookup             0             0   0%");
    EXPECT_EQ(session.log_lines[14], u"Total                   11           706");
}
