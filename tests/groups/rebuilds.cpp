// What a build has to compile after a change, told from groups that the compiler has made.
#include "core/context/obentryname.h"
#include "groups/building/obcmplist.h"
#include "numbers/classes.h"
#include "support/source_library.h"

namespace {

// The subroutine is named after the class, so object("n_b", "n_c") declares n_b_work. A descendant
// can thus call an inherited one by a name of its own, as n_uses does with n_c_work through n_b.
std::string object(const std::string& name, const std::string& ancestor, const std::string& script = "") {
    return "global type " + name + " from " + ancestor + "\nend type\npublic subroutine " + name +
           "_work ();" + script + "\nend subroutine\n";
}

// Descendants sort before their ancestors.
class Rebuilds : public SourceLibrary {
protected:
    // The tests pick changes by position: 0 is shop, 1 is f_one, 2 is n_c.
    const Sources sources = {{u"shop.apl", "global variables\nlong visits\nend variables\n"
                                           "global type shop from application\nend type\n"},
                             {u"f_one.fun", "global type f_one from function_object\nend type\n"
                                            "global function long f_one ();return 1\nend function\n"},
                             {u"n_c.udo", object("n_c", "nonvisualobject")},
                             {u"n_b.udo", object("n_b", "n_c")},
                             {u"n_a.udo", object("n_a", "n_b")},
                             {u"n_calls.udo", object("n_calls", "nonvisualobject", "f_one()")},
                             {u"n_counts.udo", object("n_counts", "nonvisualobject", "visits++")},
                             {u"n_uses.udo", object("n_uses", "nonvisualobject", "n_b b\nb.n_c_work()")}};

    void SetUp() override {
        ob_set_default_appl(ctx, library(), u"shop");
        compile(sources);
        for (const auto& [entry, text] : sources) { // time stamps count whole seconds
            OB_GROUP* compiled = ob_group_load_by_name(ctx, library(), entry.c_str(), OB_LOCK_NONE, false);
            // The stored groups all get the same old time, so one that is compiled after a change
            // is newer even if the test runs within a second.
            compiled->modified_time = compiled->ancestor_time = 1000;
            ASSERT_EQ(ob_group_write_entry(ctx, library(), compiled->id, false, nullptr), 0u);
        }
        // Drops the loaded groups, so that the tests start from the entries as written.
        ob_clear_unlocked_groups(ctx);
    }

    // Compiles what the list names, and gives that.
    std::string build(uint32_t kind = OB_BUILD_INCREMENTAL) {
        uint32_t count, inconsistencies;
        OB_CMPLIST_ITEM* items = ob_build_ordered_compile_list(ctx, kind, &count, &inconsistencies);
        std::u16string names;
        for (const OB_CMPLIST_ITEM& item : std::span(items, count)) {
            // The list names source entries while the compiler is given the names in sources, so
            // each item is matched through ob_source_entry_of. The result is used without a check,
            // so every listed item must come from sources.
            const auto source = std::ranges::find(sources, std::u16string(item.entry), [](const auto& one) {
                return ob_source_entry_of(one.first);
            });
            EXPECT_EQ(ob_compile_lib_entry_3_pass(ctx, item.library, source->first.c_str()), OB_COMPILE_DONE)
                << errors();
            // Keeps the order of the list, so comparing the string checks the order of compiling
            // too.
            names.append(names.empty() ? u"" : u" ").append(ob_object_name_of(item.entry));
        }
        ob_free_ordered_compile_list(ctx, items, count);
        return shr_to_utf8(names);
    }
};

TEST_F(Rebuilds, ReachWhatDependsOnAChangeOnce) {
    EXPECT_EQ(build(), "");
    // The changed object is missing from the names because compile() has already dealt with it. A
    // change of n_c reaches n_b and n_a by descent, and n_uses because it calls n_c_work through
    // n_b.
    const std::pair<size_t, std::string> changes[] = {{2, "n_b n_a n_uses"}, {1, "n_calls"}, {0, "n_counts"}};
    for (const auto& [changed, dependent] : changes) {
        compile({sources[changed]});
        EXPECT_EQ(build(), dependent);
        // The second build must find nothing, or the same objects would be compiled over and over.
        EXPECT_EQ(build(), "");
    }
    // The build above did compile n_b, yet its time is still the one from SetUp. A new time would
    // make whatever depends on n_b look stale in turn.
    EXPECT_EQ(group(u"n_b")->modified_time, 1000) << "compiling alone is no change";
}

TEST_F(Rebuilds, FullOnesLeaveNothingToDo) {
    // All entries are named, changed or not, and each ancestor stands before its descendants: n_c,
    // n_b, n_a.
    EXPECT_EQ(build(OB_BUILD_FULL), "shop f_one n_c n_b n_a n_calls n_counts n_uses");
    EXPECT_EQ(build(), "");
}

TEST_F(Rebuilds, HierarchiesTellAncestorsFromClassesInUse) {
    uint32_t count;
    OB_HIERLIST_ITEM* items = ob_build_hierarchy_list(ctx, &count, classes::userobject);
    std::u16string tree;
    // A parent is an index into the same array. An item with one is written as n_b<n_c, an item
    // without one as its bare name.
    for (const OB_HIERLIST_ITEM& item : std::span(items, count))
        tree += item.name +
                (item.parent == OB_NO_PARENT ? u" " : u'<' + std::u16string(items[item.parent].name) + u' ');
    ob_free_hierarchy_list(ctx, items, count);
    // Cuts up to the blank before the first name with n_, which is why the expected text starts
    // with a blank.
    tree.erase(0, tree.find(u" n_")); // those of the engine's own library
    // n_uses has a variable of type n_b but stands without a parent, since use is not descent.
    EXPECT_EQ(shr_to_utf8(tree), " n_c n_b<n_c n_a<n_b n_calls n_counts n_uses ");
}

} // namespace
