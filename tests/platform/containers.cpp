/*
 * Tests lists, sorting, hash tables and growing arrays, all built on a heap that each test gets
 * for itself. Lists and hash tables hold only the addresses of elements, so the tests keep the
 * elements alive and compare addresses, while arrays hold copies. Expected results are literals, a
 * standard algorithm's output or a model of standard containers that goes through the same steps.
 * Structures must be destroyed before the heap, because the heap is then checked for blocks still
 * in use.
 */
#include "shr/memory/shr_containers.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

// The destructors of derived fixtures run before this one, so their list or table is already gone
// when the blocks are counted. A test that creates a structure of its own has to destroy it before
// it returns.
class Containers : public testing::Test {
protected:
    // Base members are initialised first, so derived fixtures can use the heap in their own
    // initialisers.
    ShrHeap* heap = shr_heap_create(0);

    ~Containers() override {
        EXPECT_EQ(shr_get_memory_stats(heap).blocks, 0u) << "blocks that nobody freed";
        shr_heap_destroy(heap);
    }
};

// --- Lists -------------------------------------------------------------------------------------------------

// Elements are letters of this text, so that a list reads as a word.
char letters[] = "abcdefghijklmnopqrstuvwxyz";

// The same letter gives the same address each time, so elements can be compared as pointers. Takes
// 'a' to 'z' only.
void* letter(char which) {
    return &letters[which - 'a'];
}

class Lists : public Containers {
protected:
    ShrList* list = shr_list_create(heap, SHR_BASE_POOL);

    ~Lists() override { shr_list_destroy(list); }

    // A failing ASSERT leaves only this helper, not the test that called it.
    void fill(const char* word) {
        for (; *word; ++word)
            ASSERT_TRUE(shr_list_add(list, letter(*word)));
    }

    // The elements from first to last; the links back must say the same.
    std::string word() const {
        // Follows the links of the nodes instead of calling the cursor functions, so a test can
        // look at the list in the middle of a walk without moving the cursor.
        std::string forward, backward;
        for (const ShrListNode* node = list->first; node; node = node->next)
            forward += *static_cast<char*>(node->element);
        for (const ShrListNode* node = list->last; node; node = node->previous)
            backward.insert(0, 1, *static_cast<char*>(node->element));
        EXPECT_EQ(forward, backward);
        EXPECT_EQ(forward.size(), shr_list_count(list));
        return forward;
    }
};

// A cursor that stands on nothing moves to the first element with the next step. Passing the last
// element gives null once and leaves the cursor on nothing, so one more step gives 'a' again.
TEST_F(Lists, TheCursorStartsOverAtTheEnd) {
    EXPECT_EQ(shr_list_first(list), nullptr);
    EXPECT_EQ(shr_list_next(list), nullptr);
    fill("abc");
    for (const char* expected = "abc"; *expected; ++expected)
        EXPECT_EQ(shr_list_next(list), letter(*expected));
    EXPECT_EQ(shr_list_next(list), nullptr);
    EXPECT_EQ(shr_list_current(list), nullptr);
    EXPECT_EQ(shr_list_next(list), letter('a'));
}

// Removes a, b, e and f, which covers both ends of the list and neighbours. After a removal the
// next step must give the element that followed the removed one.
TEST_F(Lists, RemovingInAWalkSkipsNothing) {
    fill("abcdef");
    std::string visited;
    for (void* element = shr_list_first(list); element; element = shr_list_next(list)) {
        visited += *static_cast<char*>(element);
        if (element != letter('c') && element != letter('d')) {
            EXPECT_EQ(shr_list_remove_current(list), element);
        }
    }
    EXPECT_EQ(visited, "abcdef");
    EXPECT_EQ(word(), "cd");
    // The walk ended because the last step gave null, so there is no current element to remove.
    EXPECT_EQ(shr_list_remove_current(list), nullptr) << "the cursor stands on nothing";
}

TEST_F(Lists, InsertingLeavesTheCursor) {
    fill("bd");
    EXPECT_EQ(shr_list_find(list, letter('d')), letter('d'));
    // Saved while the cursor is on d; it must still lead there after three insertions and a search
    // that fails.
    const ShrListCursor on_d = shr_list_save_cursor(list);
    EXPECT_TRUE(shr_list_insert(list, letter('c')));
    EXPECT_EQ(shr_list_current(list), letter('d'));
    // A search without a find leaves the cursor on nothing, and inserting then appends. That is
    // why e lands behind d, while c, inserted with the cursor on d, went in front of it.
    EXPECT_EQ(shr_list_find(list, letter('z')), nullptr);
    EXPECT_TRUE(shr_list_insert(list, letter('e')));
    EXPECT_TRUE(shr_list_add_first(list, letter('a')));
    EXPECT_EQ(word(), "abcde");
    shr_list_restore_cursor(list, on_d);
    EXPECT_EQ(shr_list_replace_current(list, letter('x')), letter('d'));
    EXPECT_EQ(word(), "abcxe");
}

// --- Sorting -----------------------------------------------------------------------------------------------

struct Card {
    uint16_t value;
    // The place before sorting. Comparisons ignore it, so it tells whether cards of equal value
    // kept their order.
    uint16_t arrival;
};

// Both values become int before the subtraction, so it can't overflow: the extremes are -65535 and
// 65535.
int compare_cards(const void* a, const void* b, void*) {
    return static_cast<const Card*>(a)->value - static_cast<const Card*>(b)->value;
}

// Answers -1, 0 or 1 at random, so no order satisfies it. The cast comes before the subtraction,
// as an unsigned 0 less 1 would wrap.
int contradict(const void*, const void*, void* data) {
    return static_cast<int>((*static_cast<std::mt19937*>(data))() % 3) - 1;
}

TEST_F(Lists, SortingIsStableAndAlwaysEnds) {
    std::mt19937 random(1);
    // With at most 50 different values, 1000 cards hold about 20 of each, which gives stability
    // something to prove.
    for (const uint16_t count : {0, 1, 2, 3, 7, 1000}) {
        std::vector<Card> cards;
        for (uint16_t i = 0; i < count; ++i)
            cards.push_back({static_cast<uint16_t>(random() % 50), i});
        // Copied before anything is sorted. Comparing arrivals is enough, since an arrival belongs
        // to exactly one card.
        std::vector<Card> expected = cards;
        std::ranges::stable_sort(expected, {}, &Card::value);
        const auto same = [](const Card& a, const Card& b) {
            return a.arrival == b.arrival;
        };

        for (Card& card : cards)
            EXPECT_TRUE(shr_list_add(list, &card));
        // The loop that follows begins with shr_list_next, so it relies on the cursor standing on
        // nothing after a sort.
        shr_list_sort(list, compare_cards, nullptr);
        std::vector<Card> sorted;
        while (void* element = shr_list_next(list))
            sorted.push_back(*static_cast<Card*>(element));
        EXPECT_TRUE(std::ranges::equal(sorted, expected, same)) << count;

        shr_list_sort(list, contradict, &random);
        std::vector<const void*> elements;
        // Also empties the list for the next count.
        while (shr_list_first(list))
            elements.push_back(shr_list_remove_current(list));
        // Cards lie next to each other in the vector, so ascending addresses are the cards in
        // their original order, and a lost or doubled element breaks the match.
        std::ranges::sort(elements);
        EXPECT_TRUE(std::ranges::equal(elements, cards, {}, {}, [](const Card& card) { return &card; }))
            << "each element once";

        // This sort moves the cards themselves. They are still in order of arrival here, as
        // sorting the list only rearranged pointers.
        ASSERT_TRUE(shr_sort(cards.data(), count, sizeof(Card), compare_cards, nullptr));
        EXPECT_TRUE(std::ranges::equal(cards, expected, same)) << count;
        ASSERT_TRUE(shr_sort(cards.data(), count, sizeof(Card), contradict, &random));
        std::ranges::sort(cards, {}, &Card::arrival);
        std::ranges::sort(expected, {}, &Card::arrival);
        EXPECT_TRUE(std::ranges::equal(cards, expected, same)) << "each element once";
    }
}

// --- Hash tables -------------------------------------------------------------------------------------------

struct Name {
    std::u16string text;
    int id;
};

// Counts its calls through the owner pointer given at creation. Casting const away is allowed
// because key_calls itself is not const.
ShrKey name_key(const void* entry, const void* owner) {
    ++*const_cast<int*>(static_cast<const int*>(owner));
    return shr_text_key(static_cast<const Name*>(entry)->text.c_str());
}

class Hashes : public Containers {
protected:
    // Declared before the table, so the count is already zero when the table can first ask for a
    // key.
    int key_calls = 0;
    ShrHash* hash = shr_hash_create(heap, SHR_BASE_POOL, 3, name_key, &key_calls);

    ~Hashes() override { shr_hash_destroy(hash); }
};

TEST_F(Hashes, RefuseAKeyThatIsThere) {
    Name first{u"name", 1}, second{u"name", 2}, other{u"nam", 3};
    EXPECT_EQ(shr_hash_insert(hash, &first), SHR_HASH_ADDED);
    EXPECT_EQ(shr_hash_insert(hash, &second), SHR_HASH_PRESENT);
    EXPECT_EQ(shr_hash_insert(hash, &other), SHR_HASH_ADDED);
    EXPECT_EQ(shr_hash_count(hash), 2u);
    EXPECT_EQ(shr_hash_lookup(hash, shr_text_key(u"name")), &first);
    EXPECT_EQ(shr_hash_lookup(hash, shr_text_key(u"")), nullptr);
    // Removing goes by the entry and not just by its key: second has the key of first but was
    // never added.
    EXPECT_FALSE(shr_hash_remove(hash, &second));
}

// A few keys with many entries each, against a model. Whatever happens to the table between two steps of a
// search, the search goes on in order of arrival.
TEST_F(Hashes, KeepEqualKeysInOrderOfArrival) {
    std::mt19937 random(7);
    std::map<std::u16string, std::vector<Name*>> model;
    std::vector<std::unique_ptr<Name>> names;
    const auto key_of = [](uint32_t number) {
        return u"key" + std::u16string(1, static_cast<char16_t>(u'a' + number));
    };
    const auto add = [&](const std::u16string& text) {
        // Each name has its own allocation, so its address in the table and the model survives
        // growth of the vector.
        names.push_back(std::make_unique<Name>(Name{text, static_cast<int>(names.size())}));
        ASSERT_EQ(shr_hash_insert_dup(hash, names.back().get()), SHR_HASH_ADDED);
        model[text].push_back(names.back().get());
    };
    for (int round = 0; round < 400; ++round) {
        const std::u16string text = key_of(random() % 20);
        // Creates an empty list for a key that was never added; the search must then find nothing.
        std::vector<Name*>& expected = model[text];
        size_t at = 0;
        for (void* found = shr_hash_find(hash, shr_text_key(text.c_str())); found;
             found = shr_hash_find_next(hash)) {
            ASSERT_LT(at, expected.size());
            ASSERT_EQ(found, expected[at]);
            const uint32_t action = random() % 8;
            if (action == 0) {
                ASSERT_EQ(shr_hash_remove_found(hash), found);
                // One find allows one removal. The search still goes on behind the removed entry,
                // and since erasing moves the next one into its place, `at` stays.
                ASSERT_EQ(shr_hash_remove_found(hash), nullptr);
                expected.erase(expected.begin() + static_cast<ptrdiff_t>(at));
            } else if (action == 1 && at + 1 < expected.size()) {
                // Removes the entry that the search would reach next. With `at` 2 of five, entry 3
                // goes and the next find must be the former entry 4, now at index 3.
                ASSERT_TRUE(shr_hash_remove(hash, expected[at + 1]));
                expected.erase(expected.begin() + static_cast<ptrdiff_t>(at + 1));
                ++at;
            } else {
                ++at;
            }
        }
        ASSERT_EQ(at, expected.size());
        for (uint32_t i = random() % 6; i > 0; --i)
            add(key_of(random() % 20));
    }
    size_t count = 0;
    for (const auto& [text, entries] : model)
        count += entries.size();
    EXPECT_EQ(shr_hash_count(hash), count);
}

TEST_F(Hashes, AskForKeysOnlyOfLikelyFinds) {
    std::vector<Name> names;
    // The texts differ only in their last character. It runs up to 0x6187, below the surrogates,
    // so it is a single UTF-16 unit.
    for (int i = 0; i < 5000; ++i)
        names.push_back({u"entry" + std::u16string(1, static_cast<char16_t>(0x4E00 + i)), i});
    // Inserted only once the vector is complete, as its growth would move the names away from the
    // addresses in the table.
    for (Name& name : names)
        ASSERT_EQ(shr_hash_insert(hash, &name), SHR_HASH_ADDED);
    EXPECT_LT(key_calls, 5010) << "one for each entry, none for growing";
    key_calls = 0;
    for (Name& name : names)
        ASSERT_EQ(shr_hash_lookup(hash, shr_text_key(name.text.c_str())), &name);
    // A lookup brings its own key, so one call confirms each hit and at most nine may go to
    // entries that don't match.
    EXPECT_LT(key_calls, 5010);
}

TEST_F(Hashes, EntriesCanBeRemovedWhileAllAreVisited) {
    std::vector<Name> names;
    for (int i = 0; i < 100; ++i)
        names.push_back({std::u16string(static_cast<size_t>(i), u'x'), i});
    for (Name& name : names)
        shr_hash_insert(hash, &name);
    const auto keep_short = [](void* entry, void* data) {
        auto* table = static_cast<ShrHash*>(data);
        // Lengths 0 to 9 stay, which makes ten. A removal that failed would return false and end
        // the visit early, leaving more than ten.
        return static_cast<Name*>(entry)->text.size() < 10 || shr_hash_remove(table, entry);
    };
    shr_hash_for_each(hash, keep_short, hash);
    EXPECT_EQ(shr_hash_count(hash), 10u);

    // Until the visitor has enough.
    int left = 3;
    shr_hash_for_each(
        hash, [](void*, void* data) { return --*static_cast<int*>(data) > 0; }, &left);
    // The third call returns false. A fourth would make this -1, and ten entries were there to
    // visit.
    EXPECT_EQ(left, 0);
}

// --- Arrays ------------------------------------------------------------------------------------------------

TEST_F(Containers, ArraysGrowWithZeroedElements) {
    ShrArray* array = shr_array_create(heap, SHR_BASE_POOL, 2, sizeof(uint32_t));
    const uint32_t seven = 7;
    EXPECT_EQ(shr_array_append(array, &seven), 0u);
    // Storing past the end extends the array to 101 elements; those from 1 to 99 must read as
    // zero.
    EXPECT_TRUE(shr_array_store(array, 100, &seven));
    EXPECT_EQ(array->count, 101u);
    EXPECT_EQ(*static_cast<uint32_t*>(shr_array_at(array, 99)), 0u);
    EXPECT_EQ(shr_array_at(array, 101), nullptr);

    // An array's own element may be added to it, also when the array moves for it.
    while (array->count < 10'000)
        ASSERT_NE(shr_array_append(array, shr_array_at(array, 100)), SHR_ARRAY_FULL);
    EXPECT_EQ(*static_cast<uint32_t*>(shr_array_at(array, 9'999)), 7u);

    // The elements behind move down, so the seven from index 100 is then at 99. The second call
    // names an index past the end and changes nothing.
    shr_array_remove(array, 0);
    shr_array_remove(array, 10'000);
    EXPECT_EQ(array->count, 9'999u);
    EXPECT_EQ(*static_cast<uint32_t*>(shr_array_at(array, 99)), 7u);

    EXPECT_FALSE(shr_array_store(array, 0x7FFFFFFF, &seven)) << "more than there can be";
    // Appending returns this value when it fails, so it can't be an index.
    EXPECT_FALSE(shr_array_store(array, SHR_ARRAY_FULL, &seven));
    EXPECT_EQ(array->count, 9'999u);

    // Taking hands the storage to the caller, who must free it. The array is left empty but
    // usable, and its next element gets index 0.
    shr_subpool_free(heap, shr_array_take(array));
    EXPECT_EQ(shr_array_at(array, 0), nullptr);
    EXPECT_EQ(shr_array_append(array, &seven), 0u);
    shr_array_destroy(array);
}

} // namespace
