/*
 * Keeps the routines of a type in a list in which an index, once given out, goes on meaning the
 * same entry, and writes that list to a library entry and back. The fixture owns one list on which
 * all its helpers work; read deletes it and puts the list just read in its place, or null when the
 * bytes can't be read. The tests add, delete and reuse routines by index and compare the stored
 * form byte by byte.
 */
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "core/context/obcurent.h"
#include "support/bare_session.h"
#include "support/library_file.h"

namespace {

class RoutineLists : public ::testing::Test {
protected:
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_ROUTINE_LIST* list = ob_init_routlist(ctx, 8, SHR_BASE_POOL);

    // Runs before session is destroyed, so the context that the list was made with is still there.
    ~RoutineLists() override { ob_del_routlist(ctx, list); }

    uint32_t add(uint32_t prototype, bool mark = false) {
        return ob_add_routine(ctx, list, mark, prototype, SHR_BASE_POOL);
    }
    OB_ROUTINE_ENTRY* fetch(uint32_t routine, bool* mark = nullptr) {
        // The library fetches from a type, so an otherwise empty one is put around the list. The
        // entry returned is used after this local type is gone; it belongs to the list.
        OB_TYPE_DESCRIPT type{};
        type.routines = list;
        return ob_fetch_routine(&type, routine, mark);
    }
    void set_code(OB_ROUTINE_ENTRY* routine, std::initializer_list<uint16_t> code) {
        routine->pcode->code = shr_alloc_array<uint16_t>(ctx->heap, code.size(), SHR_BASE_POOL);
        std::copy(code.begin(), code.end(), routine->pcode->code);
        // The size counts bytes, not words: two words of code give 4.
        routine->pcode->code_size = static_cast<uint32_t>(code.size() * sizeof(uint16_t));
    }
    Bytes store() {
        LibraryFile library;
        EXPECT_EQ(library.write(ctx, u"list", [&] { EXPECT_EQ(ob_routlist_write(ctx, list), 0u); }), 0u);
        return library.read(u"list");
    }
    void read(std::span<const uint8_t> bytes) {
        ob_del_routlist(ctx, list);
        const OpenEntry entry(ctx, bytes);
        list = ob_routlist_read(ctx, 8, SHR_BASE_POOL);
        // A list that was read must have left the entry in the state that is_read reports, while
        // for bytes that end too early only the null list is expected.
        EXPECT_TRUE(!list || entry.is_read());
    }
};

} // namespace

TEST_F(RoutineLists, IndexesStayWhateverIsAddedAndDeleted) {
    const uint32_t first = add(5);
    ctx->curr_routine = fetch(first); // open for declarations while others are added
    const uint32_t marked = add(6, true);
    EXPECT_EQ(first, 0u);
    // The mark is the top bit of the number: index 1 with 0x8000 gives 0x8001. The unmarked
    // numbers below simply count on.
    EXPECT_EQ(marked, 0x8001u);
    for (uint32_t i = 2; i < 40; ++i)
        ASSERT_EQ(add(i), i);
    // With 40 entries the list has grown well past its start. The pointer to the open routine must
    // still be the one that a fetch gives, or declarations would go to the wrong place.
    EXPECT_EQ(ctx->curr_routine, fetch(first));
    ctx->curr_routine = nullptr;

    bool mark = false;
    // Fetching strips the mark from the index and tells it through the flag, so both numbers lead
    // to the same entry.
    EXPECT_EQ(fetch(marked, &mark), fetch(1));
    EXPECT_TRUE(mark);
    EXPECT_EQ(fetch(1, &mark)->record->prototype, 6);
    EXPECT_FALSE(mark);
    // Deleting only clears in_use. The slot stays and isn't given to the next routine, which gets
    // 40, the first index after 0 to 39.
    ob_del_routine(ctx, fetch(1));
    EXPECT_EQ(fetch(marked)->record->in_use, 0);
    EXPECT_EQ(add(7), 40u);
    EXPECT_EQ(fetch(41), nullptr);
    EXPECT_EQ(fetch(0x7FFF), nullptr);
    // The 41 entries and 0x7FFF more would run past 0x7FFF, into the bit that serves as the mark,
    // so the request is refused.
    EXPECT_EQ(ob_reserve_routines(ctx, list, 0x7FFF, SHR_BASE_POOL), OB_NO_ID);
}

TEST_F(RoutineLists, RoutinesDeclaredAgainKeepWhatIsAskedFor) {
    const uint32_t routine = add(5);
    set_code(fetch(routine), {1, 2});
    ob_var_declare(ctx, &fetch(routine)->variables, u"x", 0x1C00, 0, OB_LONG, nullptr);
    // Reuse puts in the new prototype and empties the variables. The last argument decides on the
    // code: false keeps its 4 bytes, true drops them.
    ASSERT_TRUE(ob_reuse_routine(ctx, list, routine, 9, SHR_BASE_POOL, false));
    EXPECT_EQ(fetch(routine)->record->prototype, 9);
    EXPECT_EQ(fetch(routine)->variables.lookup->used, 0u);
    EXPECT_EQ(fetch(routine)->pcode->code_size, 4u);
    ASSERT_TRUE(ob_reuse_routine(ctx, list, routine, 9, SHR_BASE_POOL, true));
    EXPECT_EQ(fetch(routine)->pcode->code_size, 0u);

    ob_del_routine(ctx, fetch(routine));
    // A deleted routine can be taken up again under its old index; it is in use again and has a
    // code block.
    ASSERT_TRUE(ob_reuse_routine(ctx, list, routine, 3, SHR_BASE_POOL, false));
    EXPECT_EQ(fetch(routine)->record->in_use, 1);
    EXPECT_NE(fetch(routine)->pcode, nullptr);
}

TEST_F(RoutineLists, HaveAStoredForm) {
    // An empty list is stored as its 16-bit count alone, and reads back as a list without an array
    // of entries.
    const Bytes none = from_hex("0000");
    EXPECT_EQ(store(), none);
    read(none);
    ASSERT_TRUE(list);
    EXPECT_EQ(list->entries, nullptr);

    const uint32_t routine = add(5);
    // Added and deleted at once, so that the stored form also has a slot out of use.
    ob_del_routine(ctx, fetch(add(6)));
    set_code(fetch(routine), {0x0102, 0x0304});
    OB_PCODE_BLOCK* code = fetch(routine)->pcode;
    code->max_stack = 2;
    code->lines = shr_alloc_array<OB_PCODE_LINE>(ctx->heap, 1, SHR_BASE_POOL);
    code->lines[0] = {7, 2};
    code->line_count = 1;
    // Local variables and constants are declared for the current routine, so it is set for the two
    // calls and cleared after them.
    ctx->curr_routine = fetch(routine);
    ob_local_var_declare(ctx, nullptr, u"n", 0x1C00, 9, OB_LONG, nullptr);
    const uint32_t number = 0x12345678;
    ob_set_const(ctx, nullptr, &number, OB_CONST_U32, 1, sizeof number);
    ctx->curr_routine = nullptr;

    constexpr char FILLER[] = "20002000200020002000200020000000";
    const std::string filler = FILLER;
    // Numbers are stored with the low byte first, so 0200 is the count of two routines and the
    // code word 0x0102 appears as 0201. The deleted routine takes up its four bytes and no more;
    // everything after them belongs to the first.
    const Bytes stored = from_hex("0200"
                                  "01000500"     // in use, with its prototype
                                  "00000600"     // deleted
                                  "040001000200" // sizes of code and lines, stack
                                  "02010403"
                                  "07000200"
                                  "100064000800" // the variables' table
                                  "1400000000000000" +
                                  filler +
                                  "6e000000"
                                  "1400"
                                  "09000000ffff00001000000000000000001d0200"
                                  "1400000008000000" + // the constants
                                  filler +
                                  "78563412"
                                  "1000000002000100");
    EXPECT_EQ(store(), stored);
    read(stored);
    ASSERT_TRUE(list);
    EXPECT_EQ(fetch(1)->record->in_use, 0);
    EXPECT_EQ(fetch(0)->pcode->lines[0].line, 7);
    EXPECT_EQ(ob_looksym_reference(ctx, &fetch(0)->variables, u"n"), 0u);
    // Writing what was just read gives the same bytes, so reading loses nothing that is stored.
    EXPECT_EQ(store(), stored);

    // Cuts the form off at every length short of the whole, from no bytes at all. Each must give
    // null and never a list that is half filled.
    for (size_t size = 0; size < stored.size(); ++size) {
        read(std::span(stored).first(size));
        EXPECT_EQ(list, nullptr) << size;
    }
}
