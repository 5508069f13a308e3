/*
 * Checks how an instance knows the words that hold it and ends when the last holder that counts
 * lets go. A test stores a pointer with hold, which also registers the word's address, and lets go
 * with ob_clear_instance_ref; between the two, the word may move only if the instance is told.
 * Root and traced holders count, weak ones don't, and the runtime's own references keep an
 * instance without being registered. The number of living PlainInstance objects shows when one has
 * ended.
 */
#include "core/context/objapi.h"
#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/plain_instance.h"

#include <algorithm>
#include <random>

namespace {

class Holders : public ::testing::Test {
protected:
    BareSession session;
    COB_THIS* ctx = session.ctx;

    // Each test has to end all that it made, since the count is shared by all instances.
    ~Holders() override { EXPECT_EQ(PlainInstance::alive, 0); }

    // A new instance has no holder yet. It ends when a later one is cleared, or by an explicit
    // destroy.
    PlainInstance* make(std::initializer_list<uint16_t> fields = {}) {
        return new PlainInstance(ctx, fields);
    }

    // The instance keeps the address of the word, not just a count, so the word has to stay in
    // place until it is cleared or reported as moved.
    OB_OBJECT* hold(OB_OBJECT** word, OB_OBJECT* instance, OB_HOLDER_KIND kind = OB_HOLDER_ROOT) {
        *word = instance;
        EXPECT_EQ(instance->insertReference(word, kind), KX_OK);
        return instance;
    }
};

TEST_F(Holders, KeepAnInstanceUntilTheLastIsCleared) {
    OB_OBJECT* root;
    OB_OBJECT* traced;
    OB_OBJECT* weak;
    PlainInstance* instance = make();
    hold(&root, instance);
    hold(&traced, instance, OB_HOLDER_TRACED);
    hold(&weak, instance, OB_HOLDER_WEAK);
    // Root and traced make two; the weak one is not counted.
    EXPECT_EQ(instance->holderCount(), 2u);
    EXPECT_EQ(instance->rootCount(), 1u);

    ob_clear_instance_ref(ctx, &root);
    EXPECT_EQ(root, nullptr);
    ob_clear_instance_ref(ctx, &root); // an empty word holds nothing
    EXPECT_EQ(instance->holderCount(), 1u);
    EXPECT_EQ(instance->removeReference(&root), KX_FAIL);

    // The last counted holder goes and the instance with it. The weak word could not prevent that,
    // but is set to null so that it doesn't dangle.
    ob_clear_instance_ref(ctx, &traced);
    EXPECT_EQ(PlainInstance::alive, 0);
    EXPECT_EQ(weak, nullptr);
}

TEST_F(Holders, AreFollowedWhenTheyMoveOrPassToAnotherInstance) {
    OB_OBJECT* words[3];
    PlainInstance* first = make();
    PlainInstance* second = make();
    hold(&words[0], first);
    words[1] = words[0];
    // The word is copied first and the new address reported after. From then on words[0] is no
    // holder, and asking to replace it fails.
    ob_update_back_reference(ctx, first, &words[0], &words[1]);
    words[0] = nullptr;
    EXPECT_EQ(first->replaceReference(&words[0], &words[1]), KX_FAIL);
    hold(&words[2], first, OB_HOLDER_TRACED);

    // Writes the new instance into the registered words and keeps their kinds: words[1] stays a
    // root and words[2] traced, hence two holders and one root.
    first->moveHolders(second);
    EXPECT_EQ(first->holderCount(), 0u);
    EXPECT_EQ(second->holderCount(), 2u);
    EXPECT_EQ(second->rootCount(), 1u);
    EXPECT_EQ(words[1], second);
    EXPECT_EQ(words[2], second);

    words[2] = first; // a word used for something else is left alone
    second->removeReference(&words[2]);
    EXPECT_EQ(words[2], first);
    // It lost its holders to the other instance, so no clearing would end it; words[2] points to
    // it without being registered.
    first->destroy(false, false);
    ob_clear_instance_ref(ctx, &words[1]);
}

TEST_F(Holders, OfTheRuntimeKeepAnInstanceThatNoWordHolds) {
    OB_VALUE_SLOT slots[3];
    OB_VALUE_SLOT result;
    for (OB_VALUE_SLOT* slot : {&slots[0], &slots[1], &slots[2], &result})
        slot->node = ob_node(uint64_t{0}, 0, OB_VOID);
    ctx->stack_base = slots;
    ctx->stack_top = slots + 3;
    ctx->stack_capacity = 3;
    ctx->return_value = &result;

    PlainInstance* instance = make();
    OB_OBJECT* word;
    // Gives the instance one holder and takes it away again, which ends it unless the runtime
    // refers to it from somewhere else.
    const auto survives = [&] {
        hold(&word, instance);
        ob_clear_instance_ref(ctx, &word);
        return PlainInstance::alive == 1;
    };
    ctx->pending_exception = instance;
    EXPECT_TRUE(survives());
    ctx->saved_exception = std::exchange(ctx->pending_exception, nullptr);
    EXPECT_TRUE(survives());
    ctx->saved_exception = nullptr;
    result.node.instance = instance;
    EXPECT_TRUE(survives());
    result.node.value = 0;
    slots[2].node.instance = instance;
    EXPECT_TRUE(survives());
    // Leaves the topmost slot out of the search. That is slots[2], the one place that still refers
    // to the instance, so it ends now.
    ctx->release_skip = 1; // the slot is an argument of a call that is over
    EXPECT_FALSE(survives());
    ctx->stack_base = ctx->stack_top = nullptr;
}

// Letting go in any order, from an instance that very many hold, costs the same for each.
TEST_F(Holders, MayBeManyAndGoInAnyOrder) {
    std::vector<OB_OBJECT*> words(100'000);
    std::vector<uint32_t> order(words.size());
    std::iota(order.begin(), order.end(), 0);
    // Registers 100,000 words with one instance and clears them in the current order: first as
    // they were added, then backwards, then shuffled with a fixed seed, which keeps runs
    // repeatable.
    const auto fill_and_clear = [&] {
        PlainInstance* instance = make();
        for (OB_OBJECT*& word : words)
            hold(&word, instance, OB_HOLDER_TRACED);
        for (const uint32_t i : order)
            ob_clear_instance_ref(ctx, &words[i]);
        EXPECT_EQ(PlainInstance::alive, 0);
    };
    fill_and_clear();
    std::reverse(order.begin(), order.end());
    fill_and_clear();
    std::shuffle(order.begin(), order.end(), std::mt19937(1));
    fill_and_clear();
}

TEST_F(Holders, ALongListEndsWithItsHead) {
    constexpr int LENGTH = 100'000;
    OB_OBJECT* head = nullptr;
    for (int i = 0; i < LENGTH; ++i) {
        PlainInstance* instance = make({classes::korvobject});
        if (head) {
            // The new instance has to hold the old head before the word lets go of it, or the list
            // so far would end here.
            ot_assign_lvalue_obinst(ctx, &instance->fields[0], head, 0);
            ob_clear_instance_ref(ctx, &head);
        }
        hold(&head, instance);
    }
    EXPECT_EQ(PlainInstance::alive, LENGTH);
    // Each instance is held by the one before it alone, so this one release ends all 100,000.
    // Nesting one call in another for each would need a very deep stack.
    ob_clear_instance_ref(ctx, &head);
    EXPECT_EQ(PlainInstance::alive, 0);
}

TEST_F(Holders, ABareInstanceCanDoNothing) {
    class Bare : public OB_OBJECT {
    } bare;
    // Starts out non-null, so the null below shows that getParent writes its result even when it
    // is not supported. The node is left unset for the same reason.
    OB_OBJECT* object = &bare;
    OBDATA* cell = nullptr;
    OBDATA node;
    EXPECT_EQ(bare.getParent(&object), OB_NOT_SUPPORTED);
    EXPECT_EQ(object, nullptr);
    EXPECT_EQ(bare.getProperty(0, &node), OB_NOT_SUPPORTED);
    EXPECT_TRUE(node.is_null());
    EXPECT_EQ(bare.getFieldLvalue(0, &cell), 0);
    EXPECT_EQ(bare.setProperty(0, &node), OB_NOT_SUPPORTED);
    EXPECT_EQ(bare.destroy(true, true), OB_NOT_SUPPORTED);
}

} // namespace
