/*
 * Runs sessions on several threads over the same two library files and checks what they share and
 * what stays their own. The classes are built so that loading an heir from one file needs its
 * ancestor from the other. The tests read a group's variables through the session, so each session
 * counts for itself while the group may be one object for several of them. One test lets threads
 * load in opposite orders, one counts how often groups are read, and one changes library lists
 * while another thread goes on using a group.
 */
#include "api/kxtools.h"
#include "groups/loading/obloader.h"

#include "classes/types/obancest.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "support/group_library.h"

#include <atomic>
#include <barrier>
#include <thread>

namespace {

void list(COB_THIS* ctx, std::initializer_list<const char16_t*> libraries) {
    EXPECT_EQ(ob_set_liblist(ctx, std::data(libraries), static_cast<uint32_t>(libraries.size()), false), 1u);
}

// Two libraries with classes that inherit from each other's: u_a2 from u_a1, u_b2 from u_b1.
class Libraries {
public:
    LibraryFile one; // u_a1 and u_b2
    LibraryFile two; // u_b1 and u_a2

    // The ancestors are saved first, since each heir names one that lies in the other file.
    Libraries() {
        Session session(*this);
        COB_THIS* const ctx = session.ctx;
        make(ctx, one, u"u_a1", nullptr);
        make(ctx, two, u"u_b1", nullptr);
        make(ctx, one, u"u_b2", u"u_b1");
        make(ctx, two, u"u_a2", u"u_a1");
    }

    class Session : public GroupSession {
    public:
        explicit Session(const Libraries& libraries)
            : GroupSession({libraries.one.path(), libraries.two.path()}) {}
    };

private:
    static void make(COB_THIS* ctx, const LibraryFile& library, const char16_t* name,
                     const char16_t* ancestor) {
        const std::u16string entry = std::u16string(name) + u".udo";
        GroupBuilder type(ctx, library.path(), entry.c_str(), classes::userobject);
        if (ancestor)
            type.inherit(ancestor);
        uint32_t error;
        // The one variable that a group here declares, which is why counter() can take entry 0
        // without a search.
        ob_global_var_declare(ctx, type.group, u"counter", 0x1D00, 0, OB_LONG, &error);
        type.save();
    }
};

uint64_t& counter(COB_THIS* ctx, const OB_GROUP* group) {
    return ob_group_variables(ctx, group)->lookup->entries[0].node.value;
}

// Works once per session and group: the counter must go from 0 to 1, so a second call in the same
// session would find 2. A failed ASSERT_NE leaves this function only, and the caller runs on.
void expect_heir(COB_THIS* ctx, const LibraryFile& library, const char16_t* name, const char16_t* ancestor) {
    const std::u16string entry = std::u16string(name) + u".udo";
    OB_GROUP* const group = ob_group_load_by_name(ctx, library.path(), entry.c_str(), OB_LOCK_NONE, false);
    ASSERT_NE(group, nullptr);
    EXPECT_EQ(++counter(ctx, group), 1u); // the session's own
    // The ancestor is searched by its name alone, without a library, after the heir has been
    // loaded from the other file.
    const OB_CLASS_KEY base = ob_global_class_search(ctx, ancestor);
    EXPECT_EQ(ob_is_an_ancestor(ctx, group, ob_type_reference(ctx, group, name),
                                ob_group_data(ctx, ob_key_group(base)), ob_key_type(base), nullptr),
              1u);
}

} // namespace

TEST(LoaderThreads, SessionsNeedEachOthersLibraries) {
    constexpr int ROUNDS = 20;
    const Libraries libraries;
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number) {
        threads.emplace_back([&libraries, number] {
            for (int round = 0; round < ROUNDS; ++round) {
                const Libraries::Session session(libraries);
                // Odd threads ask for u_b2 first and even ones for u_a2, so threads go for the two
                // files in opposite orders.
                if (number % 2)
                    expect_heir(session.ctx, libraries.one, u"u_b2", u"u_b1");
                expect_heir(session.ctx, libraries.two, u"u_a2", u"u_a1");
                if (number % 2 == 0)
                    expect_heir(session.ctx, libraries.one, u"u_b2", u"u_b1");
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

TEST(LoaderThreads, SessionsReadAGroupOnceAndCountApart) {
    constexpr uint64_t COUNT = 1000;
    const Libraries libraries;
    std::atomic<uint32_t> readings = 0;
    // Both runs pass it twice. The first time, both sessions exist before either loads; the
    // second, both have counted before either checks, so additions to a common counter would show
    // as more than COUNT.
    std::barrier together(2);
    const auto run = [&] {
        Libraries::Session session(libraries);
        together.arrive_and_wait();
        OB_GROUP* group = nullptr;
        for (const std::u16string& line :
             session.logged({OB_LOG_LISTS}, [&] { group = session.load(libraries.two, u"u_a2.udo"); }))
            readings += line.find(u"Loading Group") != line.npos;
        for (uint64_t i = 0; i < COUNT; ++i)
            ++counter(session.ctx, group);
        ob_destroy_obinst(session.ctx, session.create(group));
        together.arrive_and_wait();
        EXPECT_EQ(counter(session.ctx, group), COUNT);
    };
    std::thread other(run);
    run();
    other.join();
    // Two and not four: u_a2 and u_a1 are read for one session, and the other gets them without
    // reading.
    EXPECT_EQ(readings, 2u); // the heir and its ancestor
}

// While some sessions use the groups, others change their library lists, and so leave the common loader.
TEST(LoaderThreads, ListsChangeWhileOthersUseTheGroups) {
    constexpr int ROUNDS = 50;
    const Libraries libraries;
    std::atomic<bool> done = false;
    std::thread reader([&] {
        const Libraries::Session session(libraries);
        // Loads the group, so that the search by name below finds it.
        expect_heir(session.ctx, libraries.two, u"u_a2", u"u_a1");
        const OB_GROUP* const group = ob_find_loaded_group_by_name(session.ctx, u"u_a2.udo");
        // The address must stay the same for as long as the other thread makes sessions and
        // changes their lists.
        while (!done)
            EXPECT_EQ(ob_group_data(session.ctx, group->id), group);
    });
    for (int round = 0; round < ROUNDS; ++round) {
        Libraries::Session session(libraries);
        expect_heir(session.ctx, libraries.two, u"u_a2", u"u_a1");
        OB_OBJECT* const instance = session.create(session.load(libraries.two, u"u_a2.udo"));
        // The same two files in the opposite order. The instance was made under the old list and
        // has to be destroyed under the new one.
        list(session.ctx, {libraries.two.path(), libraries.one.path()});
        EXPECT_EQ(ob_destroy_obinst(session.ctx, instance), 1u);
        const OB_GROUP* const group = ob_find_loaded_group_by_name(session.ctx, u"u_a2.udo");
        ASSERT_NE(group, nullptr);
        // The 1 that expect_heir counted has outlived the change of the list.
        EXPECT_EQ(counter(session.ctx, group), 1u);
    }
    // Must come before the join, as the reader loops until it sees this.
    done = true;
    reader.join();
}
