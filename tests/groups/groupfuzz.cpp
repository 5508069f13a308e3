// Compiled groups that were cut short or changed: reading one gives an error, or a group that can be used and
// freed.
#include "api/kxtools.h"
#include "classes/instances/obcreate.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obprepare.h"
#include "h/kxreflect.h"
#include "kx_counted.h"
#include "kxi.h"
#include "support/group_library.h"

#include <cstdlib>
#include <random>

namespace {

constexpr char16_t ENTRY[] = u"w_main.win";

class GroupFuzz : public ::testing::Test {
protected:
    // The session needs the library's path and ctx needs the session, so the order of these
    // members matters.
    LibraryFile library;
    GroupSession session{library.path()};
    COB_THIS* const ctx = session.ctx;
    Bytes sound;

    // Makes the sound entry and checks that reading it creates instances and shows values;
    // otherwise the tests could pass without using a group. The times are fixed so that they don't
    // change the bytes from run to run. The read also unloads the group made here, and the blocks
    // are counted after it, when things built on first use are there.
    void SetUp() override {
        ctx->error_policy = RT_ERRORS_TO_CALLER;
        OB_GROUP* group = make_window(ctx, library.path());
        id = group->id;
        group->modified_time = group->ancestor_time = 1000;
        ASSERT_EQ(ob_group_save(ctx, id, library.path(), nullptr), 1u);
        sound = library.read(ENTRY);
        EXPECT_EQ(read(sound), OB_ERROR_NONE);
        EXPECT_GT(instances, 0u);
        EXPECT_GT(values, 0u);
        blocks = live_blocks();
    }

    // Groups live in a heap that sessions share, so a leak can be in either heap.
    uint32_t live_blocks() const {
        return shr_get_memory_stats(session.heap).blocks + shr_get_memory_stats(ob_group_heap()).blocks;
    }

    // Reads the bytes as the group's entry and does with it what a session does.
    uint32_t read(const Bytes& bytes) {
        // Empties the slot first, so that the registration below can give the same id.
        ob_free_group_slot(ctx, id);
        uint32_t error;
        OB_GROUP* group;
        {
            const OpenEntry entry(ctx, bytes);
            group = ob_group_read(ctx, ENTRY, library.path(), id, &error);
        }
        EXPECT_EQ(group == nullptr, error != OB_ERROR_NONE);
        if (!group)
            return error;
        EXPECT_EQ(ob_loader_register(ctx, group, {library.path(), ENTRY}), id);
        if (++groups % 50 == 0)
            session.dump(group);
        // A group that can't be prepared isn't used, but it is still freed.
        if (ob_prepare_loaded_group(ctx, group, ENTRY, library.path(), false) == 1)
            use(group);
        ob_free_group_slot(ctx, id);
        return error;
    }

    void read_changed(size_t at, uint8_t byte) {
        SCOPED_TRACE(testing::Message() << "byte " << at << " is " << +byte);
        Bytes changed = sound;
        changed[at] = byte;
        read(changed);
        // If the count goes from 100 to 101, then 101 becomes the new base; a second read that
        // ends at 101 had built something once, one that ends at 102 leaks.
        if (live_blocks() != blocks) { // the system types build things on first use; a leak comes again
            blocks = live_blocks();
            read(changed);
        }
        ASSERT_EQ(live_blocks(), blocks);
    }

    // Reads the initial values of all variables, as reflection shows them.
    template <class List>
    void read_values(const Counted<List>& variables) {
        // A negative result ends the walk. The values aren't compared, as damage may change them;
        // those that could be read are counted.
        Counted<KXIVariableDef> variable;
        for (bool found = variables && variables->First(variable.receive()) >= 0; found;
             found = variables->Next(variable.receive()) >= 0) {
            Counted<KXIValue> value;
            values += variable->GetInitialValue(value.receive()) >= 0;
        }
    }

    void describe(OB_GROUP* group) {
        KXIClassDef* found;
        if (OBFindClassDefinition(ctx, nullptr, group->name_text(), &found) < 0)
            return;
        const Counted<KXIClassDef> type = found; // It comes without a reference.
        Counted<KXIVariableDefList> variables;
        type->GetVariableList(variables.receive());
        read_values(variables);
        Counted<KXIScriptDefList> scripts;
        type->GetScriptList(scripts.receive());
        Counted<KXIScriptDef> script;
        for (bool more = scripts && scripts->First(script.receive()) >= 0; more;
             more = scripts->Next(script.receive()) >= 0) {
            Counted<KXIVariableDefList> locals;
            script->GetLocalVariableList(locals.receive());
            read_values(locals);
        }
    }

    // The reflection objects held by describe are let go before the sessions behind them are
    // freed. Creating an instance may fail in a damaged group; its error is taken at the end, so
    // that it doesn't reach the next round.
    void use(OB_GROUP* group) {
        describe(group);
        ob_free_typeinfo_sessions(ctx);
        const uint16_t main_class = ob_type_reference(ctx, group, group->name_text());
        OB_OBJECT* instance = ob_create_obinst(ctx, ob_class_key(group->id, main_class));
        if (instance) {
            ++instances;
            ob_destroy_obinst(ctx, instance);
        }
        rt_take_error(ctx);
    }

    uint32_t id = OB_NO_GROUP;
    uint32_t blocks = 0;
    uint32_t groups = 0;
    uint32_t instances = 0;
    uint32_t values = 0;
};

TEST_F(GroupFuzz, EveryTruncationIsRefused) {
    for (size_t size = 0; size < sound.size(); ++size) {
        ASSERT_EQ(read({sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(size)}), OB_ERROR_SECTION)
            << "cut off at " << size;
        ASSERT_EQ(live_blocks(), blocks) << "cut off at " << size;
    }
}

TEST_F(GroupFuzz, FlippedBitsDoNoHarm) {
    constexpr uint32_t BITS = 8;
    // Bit 19, for example, is bit 3 of byte 2, which is combined with 1 << 3: % binds before <<,
    // and << before ^.
    for (uint32_t bit = 0; bit < sound.size() * BITS; ++bit)
        read_changed(bit / BITS, sound[bit / BITS] ^ 1 << bit % BITS);
}

// KX_FUZZ_ROUNDS asks for a longer run.
TEST_F(GroupFuzz, ChangedBytesDoNoHarm) {
    const char* asked = std::getenv("KX_FUZZ_ROUNDS");
    const unsigned long rounds = asked ? std::strtoul(asked, nullptr, 10) : 10'000;
    // The fixed seed gives the same numbers everywhere, so a failing round can be repeated.
    std::mt19937 random(1);
    for (unsigned long round = 0; round < rounds; ++round) {
        const size_t at = random() % sound.size();
        read_changed(at, static_cast<uint8_t>(random()));
    }
}

} // namespace
