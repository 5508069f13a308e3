// Sources into libraries and out again, and the scripts that are stored in between.
#include "api/kxmodules.h"
#include "api/kxtools.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obproto.h"
#include "classes/sources/obscript.h"
#include "core/context/obcurent.h"
#include "core/context/obowned.h"
#include "core/context/obroutine.h"
#include "core/values/otquery.h"
#include "groups/building/obcmplist.h"
#include "groups/building/obscan.h"
#include "groups/loading/obversion2.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "numbers/slots.h"
#include "support/script_values.h"
#include "support/source_library.h"
#include "support/typed_values.h"

namespace {

// A block of each kind, as saving writes them.
const std::string FORWARD = "forward\nglobal type n_all from nonvisualobject\nend type\n"
                            "type n_inner from nonvisualobject within n_all\nend type\nend forward\n\n";
const std::string SHARED = "shared variables\nlong counter = 4\nend variables\n\n";
// Makes three blocks when cut: the type together with its global variable, the prototypes, and the
// type variables. The last must stay last, because a test cuts the text off at "type variables".
const std::string CLASS = "global type n_all from nonvisualobject\nevent silent ( )\nevent ping ( )\n"
                          "n_inner n_inner\nend type\nglobal n_all n_all\n\n"
                          "type prototypes\nfunction long getpid () library \"libc.so.6\"\nend prototypes\n\n"
                          "type variables\nstring name = \"all\"\nend variables\n\n";
const std::string FIRST = "public function long first (long a)";
const std::string LAST = "public function long last (long a)";
// Counts in the shared variable of SHARED, as does the constructor of n_inner below.
const std::string PING = "event ping;counter++\nend event\n\n";
// The event belongs to n_inner because it follows that type's block, so n_all itself has no
// constructor script.
const std::string INNER = "type n_inner from nonvisualobject within n_all\nend type\n\n"
                          "event constructor;counter = 0\nend event\n\n";

std::string section(const std::string& lines) {
    return "forward prototypes\n" + lines + "end prototypes\n\n";
}
// The comment line in front belongs to the function's block, and comes back with it when the
// function's source is read.
std::string body(const std::string& declaration) {
    return "// (a comment)\n" + declaration + ";return a + 1\nend function\n\n";
}
// The order matters as much as the text: it is the one in which saving writes the blocks, so an
// unchanged group must export exactly this string.
const std::string ALL =
    FORWARD + SHARED + CLASS + section(FIRST + "\n" + LAST + "\n") + PING + body(FIRST) + body(LAST) + INNER;

// Gives the tests short ways to store a text, to read one back, and to compare or replace the
// bytes of an entry. Texts in the tests have plain line feeds, and crlf() turns them into what the
// library holds.
class SourceEntries : public SourceLibrary {
protected:
    // As the stores take a text.
    template <class Store, class... Place>
    auto store(Store function, const std::string& text, Place... place) {
        // The length that goes along counts the closing null, so an empty text is passed with
        // length 1. The arguments in place go between the context and the text, for example a
        // class key and a slot.
        const std::u16string wide = crlf(text);
        return function(ctx, place..., ob_dup_string(ctx, wide.c_str()),
                        static_cast<uint32_t>(wide.size() + 1));
    }

    // Null stands for a missing source. The word keeps a failed comparison readable, where a
    // string built from null would be undefined.
    static std::u16string text(const char16_t* source) { return source ? source : u"none"; }
    // Drops the last line feed, as the empty line between two blocks is part of neither: a block
    // saved as "end event\n\n" is read back as "end event\r\n".
    static std::u16string block(const std::string& saved) { return crlf(saved.substr(0, saved.size() - 1)); }

    // Blanks 16 bytes from modified_time on, in the header behind the preamble, so that entries
    // compiled at different times can be compared byte by byte.
    Bytes timeless(const char16_t* entry) const {
        Bytes bytes = read(entry);
        std::fill_n(bytes.begin() + sizeof(OB_STORED_PREAMBLE) + offsetof(OB_STORED_HEADER, modified_time),
                    16, 0);
        return bytes;
    }

    // Writes the bytes as they are, which lets a test make an entry that the compiler would not.
    void put(const char16_t* entry, const Bytes& bytes) {
        write(ctx, entry, [&] { ob_write(ctx, bytes.data(), static_cast<uint32_t>(bytes.size())); });
    }
};

TEST_F(SourceEntries, ComeOutAsTheyWentIn) {
    compile({{u"n_all.udo", ALL}});
    EXPECT_EQ(exported(u"n_all.udo"), ALL);
    const Bytes compiled = timeless(u"n_all.udo");
    const int64_t modified = group(u"n_all")->modified_time;

    // A second compile of an unchanged source must give the same bytes and keep the modified time,
    // or all that depends on the class would count as stale.
    EXPECT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"n_all.udo"), OB_COMPILE_DONE) << errors();
    EXPECT_EQ(timeless(u"n_all.udo"), compiled);
    EXPECT_EQ(group(u"n_all")->modified_time, modified);
    save_and_unload(u"n_all");
    // The source entry is the bare text in 16-bit units, with neither a header nor a closing null.
    EXPECT_EQ(read(u"n_all.sru").size(), crlf(ALL).size() * sizeof(char16_t));
    EXPECT_EQ(exported(u"n_all.udo"), ALL);
}

// Others call them by their slots, and aren't compiled again for a class that has only been compiled.
TEST_F(SourceEntries, GiveTheSameSlotsEachTime) {
    compile({{u"n_late.udo", "global type n_late from nonvisualobject\nend type\n"
                             "event early ( );return\nend event\n"
                             "public function long late ();return 1\nend function\n"}});
    // The slot is taken before the second compile and compared after it, because compiled callers
    // hold such numbers.
    const uint32_t late = slot(key(u"n_late"), u"late");
    EXPECT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"n_late.udo"), OB_COMPILE_DONE) << errors();
    EXPECT_EQ(slot(key(u"n_late"), u"late"), late);
}

TEST_F(SourceEntries, GoWithTheValuesThatTheVariablesHave) {
    compile({{u"n_kept.udo", R"(shared variables
string label = "first"
long items[]
any thing
nonvisualobject held
end variables
global type n_kept from nonvisualobject
end type
)"}});
    // Looks the group and the variable up anew at each call, so it can still be used after the
    // group has been restored.
    const auto value = [&](const char16_t* name) {
        OB_VARIABLE variable;
        const uint32_t id = ob_shared_var_reference(ctx, group(u"n_kept"), name, &variable);
        return ot_get_shared_var(ctx, group(u"n_kept")->id, id);
    };
    // How the variable of type any looks before a value is given, kept for the comparison after
    // the restore.
    const std::string fresh = show(ctx, *value(u"thing"));
    const auto assign = [&](const char16_t* name, OBDATA given) {
        EXPECT_EQ(ot_set_lvalue(ctx, OB_NO_GROUP, value(name), &given, false), 1u);
    };
    assign(u"label", make_value(ctx, R"("second")"));
    assign(u"items", ob_node(make_array(ctx, OB_LONG, "{1 2 3}"), OB_NEW_ARRAY, OB_LONG));
    assign(u"thing", make_value(ctx, "5"));
    // The holder keeps the instance for the whole test, so the pointer can still be compared after
    // the save.
    const RootHolder held = ob_create_obinst(ctx, key(u"n_kept"));
    assign(u"held", ob_node(held.get(), OB_NEW_POINTER, ob_key_type(key(u"n_kept"))));
    const auto told = [&] {
        return show(ctx, *value(u"label")) + ' ' + show(ctx, *value(u"items")) + ' ' +
               show(ctx, *value(u"thing"));
    };
    const std::string before = told();
    EXPECT_EQ(before, R"("second" {1 2 3} 5)");
    // Saving writes the current values of the string and the array into the entry, but must not
    // disturb the ones that the session goes on using.
    ASSERT_EQ(ob_group_save(ctx, group(u"n_kept")->id, library(), nullptr), 1u);
    EXPECT_EQ(told(), before) << "the session goes on with its own";
    EXPECT_EQ(value(u"held")->instance, held.get());

    // Emptied before the restore, so an instance found there afterwards could only come from the
    // stored group.
    assign(u"held", null_value(classes::nonvisualobject));
    EXPECT_EQ(ob_restore_group(ctx, group(u"n_kept")->id), 1u);
    // The label is "second" and no longer the "first" of the source, and the array is back as
    // well. The variable of type any starts afresh: its 5 was not kept.
    EXPECT_EQ(told(), R"("second" {1 2 3} )" + fresh);
    EXPECT_EQ(value(u"held")->instance, nullptr);
}

TEST_F(SourceEntries, FindTheirHoldersAgain) {
    compile({{u"n_all.udo", ALL}});
    const OB_CLASS_KEY all = key(u"n_all");
    const OB_CLASS_KEY inner = ob_class_reference(ctx, ob_key_group(all), u"n_inner");
    uint32_t length;
    EXPECT_EQ(text(ob_get_shared_src(ctx, ob_key_group(all), &length)), block(SHARED));
    // The length counts the closing null, just as the storing functions take it.
    EXPECT_EQ(length, block(SHARED).size() + 1);
    // ALL has no block of global variables, and the answer to that is null, not an empty text.
    EXPECT_EQ(ob_get_global_src(ctx, ob_key_group(all), &length), nullptr);
    EXPECT_TRUE(text(ob_get_prototype_source(ctx, all, &length)).starts_with(u"type prototypes"));
    EXPECT_TRUE(text(ob_get_instvar_source(ctx, all, &length)).starts_with(u"type variables"));
    EXPECT_EQ(text(ob_get_function_src(ctx, all, slot(all, u"last"))), block(body(LAST)));
    // Declared in the type but without a script, so there is a slot and no source.
    EXPECT_EQ(ob_get_routine_src(ctx, all, slot(all, u"+silent")), nullptr);
    // The only constructor script in ALL stands after n_inner, so the outer class must not be
    // given it.
    EXPECT_EQ(ob_get_routine_src(ctx, all, slot(all, u"+constructor")), nullptr);
    EXPECT_NE(ob_get_routine_src(ctx, inner, slot(inner, u"+constructor")), nullptr);
    EXPECT_EQ(text(ob_get_routine_src(ctx, all, slot(all, u"+ping"))), block(PING));
    EXPECT_EQ(ob_get_curr_routine(ctx, all), slot(all, u"+ping"));

    OB_BLOCK_KIND* kinds;
    OB_EDITED_ROUTINE* edited;
    uint32_t count, edited_count;
    // The pool is handed to the call below and destroyed last, after the kinds, texts and edited
    // routines have been read.
    const ShrSubpool pool = shr_subpool_create(heap);
    char16_t** texts =
        ob_get_source_from_group(ctx, group(u"n_all"), &kinds, &count, pool, &edited, &edited_count);
    // One number for each block of ALL in order: forward, shared variables, type, type prototypes,
    // type variables, forward prototypes, the event, the two functions, then n_inner's type and
    // its event. Equal kinds share a number, as the two 3s for types and the two 4s for events
    // show.
    EXPECT_EQ(std::vector<uint32_t>(kinds, kinds + count),
              (std::vector<uint32_t>{0, 1, 3, 7, 8, 9, 4, 5, 5, 3, 4}));
    EXPECT_EQ(texts[0], block(FORWARD));
    ASSERT_EQ(edited_count, 2u);
    // The first record is the one for n_all: once it is handed back with 7, ob_get_curr_routine
    // gives 7 for that class.
    edited[0].vtable_id = 7;
    obUpdateSrcLastEdit(ctx, group(u"n_all"), edited, edited_count);
    EXPECT_EQ(ob_get_curr_routine(ctx, all), 7u);
    shr_subpool_destroy(heap, pool);
}

// Blocks are told by their position alone, so each change must reach the compiled entry as well.
TEST_F(SourceEntries, StayInStepWithTheirChanges) {
    compile({{u"n_all.udo", ALL}});
    const std::string destructor = "event destructor;counter--\nend event\n";
    OB_CLASS_KEY all = key(u"n_all");
    // Takes the function's line out of the prototypes too, so the expected text has a section with
    // LAST alone.
    EXPECT_EQ(ob_delete_function(ctx, all, slot(all, u"first")), 1u);
    ob_delete_routine(ctx, all, slot(all, u"+ping"));
    store(ob_store_routine_src, destructor, all, slot(all, u"+destructor"));
    // An empty text removes the block altogether: neither the type variables nor the shared ones
    // are in the expected text.
    store(ob_store_instvar_source, "", all);
    store(ob_store_shared_src, "", ob_key_group(all));
    store(ob_store_global_src, "global variables\nend variables\n", ob_key_group(all));
    save_and_unload(u"n_all");

    // The new blocks go to their places by kind. The global variables stand between the forward
    // block and the type, and the destructor follows the functions but comes before n_inner, whose
    // event it would otherwise become.
    const std::string changed = FORWARD + "global variables\nend variables\n\n" +
                                CLASS.substr(0, CLASS.find("type variables")) + section(LAST + "\n") +
                                body(LAST) + destructor + "\n" + INNER;
    EXPECT_EQ(exported(u"n_all.udo"), changed);
    // Saves once more from the reloaded group, which shows that the positions stored with the
    // first save fit the text.
    save_and_unload(u"n_all");
    EXPECT_EQ(exported(u"n_all.udo"), changed);
    // The group has been unloaded, so the key is looked up again before it is used.
    all = key(u"n_all");
    uint32_t length;
    EXPECT_EQ(ob_get_shared_src(ctx, ob_key_group(all), &length), nullptr);
    EXPECT_EQ(text(ob_get_function_src(ctx, all, slot(all, u"last"))), block(body(LAST)));
    EXPECT_EQ(text(ob_get_routine_src(ctx, all, slot(all, u"+destructor"))), crlf(destructor));

    ob_clear_unlocked_groups(ctx);
    all = key(u"n_all");
    // Removes n_inner from the forward block as well as its own type block, so the word "within"
    // is gone from the whole text. The function last must still find its own block afterwards.
    ob_class_delete_and_withinclass(ctx, ob_class_reference(ctx, ob_key_group(all), u"n_inner"), 0);
    save_and_unload(u"n_all");
    EXPECT_EQ(exported(u"n_all.udo").find("within"), std::string::npos);
    EXPECT_EQ(text(ob_get_function_src(ctx, key(u"n_all"), slot(key(u"n_all"), u"last"))), block(body(LAST)));
}

TEST_F(SourceEntries, OfInheritedEventsComeAndGo) {
    // The heir comes before its ancestor in the list, so the compile has to sort out the order.
    compile({{u"n_heir.udo", "global type n_heir from n_all\nend type\n"}, {u"n_all.udo", ALL}});
    const OB_CLASS_KEY heir = key(u"n_heir");
    const uint32_t ping = slot(heir, u"+ping");
    // Tells whose script a call of ping would reach: the slot table of the heir names the group
    // that supplies it.
    const auto owner = [&] {
        return ob_class_slots(ctx, ob_resolve_class(ctx, heir))[ping].group;
    };
    // Only a script of the class itself counts here. The one inherited from n_all is not given.
    EXPECT_EQ(ob_get_routine_src(ctx, heir, ping), nullptr);
    store(ob_store_routine_src, "event ping;\nend event\n", heir, ping);
    EXPECT_EQ(owner(), ob_key_group(heir));
    // Deleting the heir's own script lets the slot point to the ancestor's again.
    ob_delete_routine(ctx, heir, ping);
    EXPECT_EQ(owner(), group(u"n_all")->id);
    // An inherited function can't be deleted through the heir, which gives 0. A slot that doesn't
    // exist, here 900, comes back as the result, so a caller has to compare with 1 and not just
    // with zero.
    EXPECT_EQ(ob_delete_function(ctx, heir, slot(heir, u"last")), 0u);
    EXPECT_EQ(ob_delete_function(ctx, heir, 900), 900u);

    const OB_ARGUMENT_NAMES amount = {u"long", u"amount", OB_BY_VALUE, false};
    const std::string paid = "event paid(long amount);\nend event\n";
    // Declares a new event and stores its script in one step. The name is given as Paid here and
    // as paid in the script and below, and all of them mean the same event.
    EXPECT_EQ(store(ob_decl_and_store_routine_src, paid, heir, u"Paid", nullptr, 1, &amount), 1u);
    EXPECT_EQ(store(ob_store_create_src, "on n_heir.create\nend on\n", heir), 1u);
    EXPECT_EQ(store(ob_init_source, "", ob_key_group(heir)), 1u);
    EXPECT_EQ(owner(), group(u"n_all")->id) << "the deleted script hides the ancestor's";
    save_and_unload(u"n_heir");
    // The script for create is found in the fixed slot of on_create, though it was stored without
    // naming a slot.
    EXPECT_EQ(text(ob_get_routine_src(ctx, key(u"n_heir"), slots::korvobject::on_create)),
              u"on n_heir.create\r\nend on\r\n");
    // No text and length 0 remove the event: the export below shows neither its declaration nor
    // its script.
    EXPECT_EQ(ob_decl_and_store_routine_src(ctx, key(u"n_heir"), u"paid", nullptr, 0, nullptr, nullptr, 0),
              1u);
    save_and_unload(u"n_heir");
    EXPECT_EQ(
        exported(u"n_heir.udo"),
        "forward\nend forward\n\nglobal type n_heir from n_all\nend type\n\non n_heir.create\nend on\n\n");
}

TEST_F(SourceEntries, OfFunctionsGiveTheirPrototypes) {
    const std::string head = "global type n_f from nonvisualobject\nend type\n\n";
    compile({{u"n_f.udo", head + body(FIRST)}});
    // The text that was compiled has no prototypes. Saving adds the section, made from the
    // function's own declaration.
    EXPECT_EQ(exported(u"n_f.udo"), head + section(FIRST + "\n") + body(FIRST));
    // The uneven blanks and the backquotes are there on purpose, as the prototype has to repeat
    // the declaration up to the semicolon exactly as written.
    const std::string throws = FIRST + " THROWS a`b , c,d`e ";
    store(ob_store_function_src, throws + ";return 0\nend function\n", key(u"n_f"),
          slot(key(u"n_f"), u"first"));
    save_and_unload(u"n_f");
    EXPECT_TRUE(exported(u"n_f.udo").starts_with(head + section(throws + "\n")));
    EXPECT_EQ(ob_delete_function(ctx, key(u"n_f"), slot(key(u"n_f"), u"first")), 1u);
    save_and_unload(u"n_f");
    // With the last function gone the section goes too, rather than staying behind empty.
    EXPECT_EQ(exported(u"n_f.udo"), head);
}

TEST_F(SourceEntries, ThatDontFitAreNeverOverwritten) {
    compile({{u"n_all.udo", ALL}});
    // Texts that no longer match the compiled group: one that lacks blocks, one with a block too
    // many, one with two blocks swapped, and one with text behind a null. The last needs its
    // length given, because a plain literal would end at the null.
    for (const std::string& other :
         {FORWARD + SHARED + CLASS, ALL + PING, SHARED + FORWARD + CLASS, ALL + std::string("\0lost", 5)}) {
        // Importing gives 0 on success and saving gives 1, so the 0 in the next check is a
        // refusal. The imported text must then still be in the library unchanged.
        ASSERT_EQ(ob_import_source(ctx, library(), u"n_all.udo", crlf(other)), 0u);
        EXPECT_EQ(ob_group_save(ctx, group(u"n_all")->id, library(), nullptr), 0u);
        EXPECT_EQ(ctx->last_error, OB_WRONG_SOURCES);
        EXPECT_EQ(exported(u"n_all.udo"), other);
    }
}

TEST_F(SourceEntries, GoWithACopyOfTheirGroup) {
    compile({{u"n_all.udo", ALL}});
    LibraryFile other;
    ASSERT_EQ(ob_copy_group(ctx, group(u"n_all")->id, u"n_all", other.path()), 1u);
    // The copy is found in memory under the path of the other library. Saving it there has to
    // bring the source along, byte for byte.
    ASSERT_EQ(
        ob_group_save(ctx, ob_is_group_in_memory(ctx, other.path(), u"n_all.udo"), other.path(), nullptr),
        1u);
    EXPECT_EQ(other.read(u"n_all.sru"), read(u"n_all.sru"));
}

// --- Drivers -----------------------------------------------------------------------------------------------

TEST_F(SourceEntries, MayReferToEachOtherInAnyOrder) {
    // The three classes form a circle: n_c descends from n_b and that from n_a, while n_a has a
    // variable of type n_c and calls own on it. No order of the entries lets each class see
    // finished ones only.
    const auto sources = [](const std::string& added) {
        return Sources{{u"n_c.udo", "global type n_c from n_b\nend type\npublic function n_a own (n_c "
                                    "c);return c.a\nend function\n"},
                       {u"n_b.udo", "global type n_b from n_a\nn_a a\nend type\n"},
                       {u"n_a.udo", "global type n_a from nonvisualobject\n" + added +
                                        "n_c c\nend type\n"
                                        "public function n_a ask ();return c.own(c)\nend function\n"}};
    };
    // The second round puts another variable and an event into the lowest ancestor, so the
    // descendants have to be laid out anew over it.
    for (const std::string added : {"", "long more\nevent other ( )\n"}) {
        compile(sources(added));
        uint32_t count, inconsistencies;
        OB_CMPLIST_ITEM* stale =
            ob_build_ordered_compile_list(ctx, OB_BUILD_INCREMENTAL, &count, &inconsistencies);
        EXPECT_EQ(count, 0u);
        ob_free_ordered_compile_list(ctx, stale, count);
        // n_b adds no functions, so own has to follow directly after ask. A descendant still laid
        // out over the old n_a would miss this.
        EXPECT_EQ(slot(key(u"n_c"), u"own"), slot(key(u"n_a"), u"ask") + 1);
    }
}

TEST_F(SourceEntries, TellWhatKeepsThemFromCompiling) {
    // One class with an unknown ancestor, one source without a block, and one good class that must
    // be compiled in spite of the others.
    EXPECT_FALSE(try_compile({{u"n_lost.udo", "\n\nglobal type n_lost from n_nowhere\nend type\n"},
                              {u"n_empty.udo", " \n"},
                              {u"n_good.udo", "global type n_good from nonvisualobject\nend type\n"}}));
    EXPECT_EQ(ob_compile_lib_entry(ctx, library(), u"n_absent.udo", true), OB_COMPILE_FAILED);
    EXPECT_EQ(ob_compile_lib_scripts(ctx, u"/nowhere/none.kxl", u"n_good.udo"), OB_COMPILE_FAILED);
    // An absent entry is no error in a library of this kind: the same call on the test's own
    // library fails.
    EXPECT_EQ(ob_compile_lib_entry(ctx, u"shipped.kxd", u"n_absent.udo", true), OB_COMPILE_DONE);
    std::vector found(ob_cm_errors(ctx).begin(), ob_cm_errors(ctx).end());
    ASSERT_EQ(found.size(), 4u) << errors();
    // Sorted by entry, the four errors are those of n_absent, n_empty, n_good and n_lost. The one
    // for n_good comes from the library that can't be found, not from its source.
    std::ranges::sort(found, {}, &OB_COMPILE_ERROR::entry);
    EXPECT_EQ(found[0].number, OB_CM_SOURCE_UNUSABLE);
    EXPECT_EQ(found[1].number, OB_CM_NO_BLOCKS);
    EXPECT_NE(found[2].text.find(u"none.kxl"), std::u16string::npos);
    EXPECT_NE(errors().find("n_lost.udo(3,"), std::string::npos) << errors();
    // The mode must be back to this even after compiles that failed.
    EXPECT_EQ(ob_get_mode(ctx), OB_MODE_DEPLOYED);
    EXPECT_NE(group(u"n_good"), nullptr);
}

TEST_F(SourceEntries, ThatTheCompilerEditsAreSavedAndCompiledAgain) {
    const auto source = [](const std::string& field) {
        return "global type n_e from nonvisualobject\nlong " + field + "\nend type\n\n";
    };
    const auto rename = [&](const char16_t* from, const char16_t* to) {
        // Finds the place of the name by putting a mark there. It has to be measured in the text
        // with two characters to a line end, which gives 43 here and not 42.
        const auto offset = static_cast<uint32_t>(crlf(source("@")).find(u'@'));
        ob_compiler(ctx)->edits = {{0, offset, from, to}};
    };
    compile({{u"n_e.udo", source("old")}});
    const Bytes compiled = read(u"n_e.udo");
    rename(u"old", u"newer");
    // The edit goes into the source, and the compiled entry stays as it was until the caller
    // compiles again.
    EXPECT_EQ(ob_compile_lib_entry(ctx, library(), u"n_e.udo", true), OB_COMPILE_AGAIN);
    EXPECT_EQ(exported(u"n_e.udo"), source("newer"));
    EXPECT_EQ(read(u"n_e.udo"), compiled);

    rename(u"newer", u"newest");
    // Unlike the call above, this one repeats the compile by itself after the edit, so both the
    // source and the compiled entry have the new name.
    EXPECT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"n_e.udo"), OB_COMPILE_DONE) << errors();
    EXPECT_EQ(exported(u"n_e.udo"), source("newest"));
    EXPECT_NE(read(u"n_e.udo").size(), compiled.size());
}

TEST_F(SourceEntries, TakeTheirEntriesAlongToANewName) {
    compile({{u"n_all.udo", ALL}});
    // An entry of the same name that the compiler didn't make. It has to move along with the
    // source and the compiled one.
    put(u"n_all.bin", {1, 2, 3});
    const uint32_t id = group(u"n_all")->id;
    ASSERT_EQ(ob_load_group_source(ctx, id), 1u);
    ASSERT_EQ(ob_group_write_renamed(ctx, library(), id, u"space::n_all.udo"), 0u);
    // The complete list of entries, so nothing may be left under the old name.
    EXPECT_EQ(entries(),
              (std::vector<std::u16string>{u"space::n_all.bin", u"space::n_all.sru", u"space::n_all.udo"}));
    EXPECT_EQ(read(u"space::n_all.bin"), (Bytes{1, 2, 3}));
    EXPECT_EQ(exported(u"space::n_all.udo"), ALL);
}

TEST(SourceBlocks, AreCutAndEditedWhereTheyStand) {
    const std::u16string text = u"one\n\ntwo two\r\nthree";
    std::vector<OB_SOURCE_BLOCK> blocks = {{OB_BLOCK_CLASS, 1, 1, 9}, {OB_BLOCK_EVENT, 3, 4, 9}};
    EXPECT_EQ(ob_split_source_blocks(blocks, text),
              (std::vector<std::u16string>{u"one\n", u"two two\r\nthree"}));
    // An edit gives the block, the offset in it, the old text and the new one. Offsets refer to
    // the text before any edit: the "two" at 4 is still found although the one at 0 becomes
    // longer. An empty old text inserts, and the edits needn't be sorted.
    EXPECT_EQ(ob_apply_source_edits(text, blocks,
                                    {{1, 4, u"two", u"2"}, {0, 0, u"", u"zero "}, {1, 0, u"two", u"twice"}}),
              u"zero one\n\ntwice 2\r\nthree");
    // In the second block "three" starts at 9, so at 12 the old text doesn't match and nothing is
    // applied.
    EXPECT_FALSE(ob_apply_source_edits(text, blocks, {{1, 12, u"three", u""}}));
    // Both edits match by themselves, but "on" covers 0 and 1, and "n" is at 1. Edits that overlap
    // are refused as a whole.
    EXPECT_FALSE(ob_apply_source_edits(text, blocks, {{0, 0, u"on", u""}, {0, 1, u"n", u""}}));
    for (const uint32_t line : {4u, 5u}) { // one that is taken, one that isn't there
        blocks.resize(3);
        blocks[2] = {OB_BLOCK_EVENT, line, line, 0};
        EXPECT_TRUE(ob_split_source_blocks(blocks, text).empty());
    }
}

// --- Menus and old objects ---------------------------------------------------------------------------------

TEST_F(SourceEntries, LoseTheOrphansOfAMenu) {
    // Items of a menu with an ancestor descend from the ancestor's item of the same name: m_kept
    // in m_heir comes from m_base`m_kept. Such an item is an orphan once the ancestor no longer
    // has its counterpart.
    const auto menu = [](const std::string& name, const std::string& ancestor,
                         const std::vector<std::string>& items) {
        std::string types;
        for (const std::string& item : items)
            types += "type " + item + " from " + (ancestor == "menu" ? "menu" : ancestor + "`" + item) +
                     " within " + name + "\nend type\n";
        const std::string own = "global type " + name + " from " + ancestor + "\nend type\n";
        return "forward\n" + own + types + "end forward\n" + own + types;
    };
    compile({{u"m_base.men", menu("m_base", "menu", {"m_kept", "m_gone"})},
             {u"m_heir.men", menu("m_heir", "m_base", {"m_kept", "m_gone"})},
             {u"m_last.men", menu("m_last", "m_heir", {"m_kept", "m_gone"})}});
    ob_set_mode(ctx, OB_MODE_DESIGN);
    ob_set_runtime(ctx, 0); // a run loads no group with orphans
    EXPECT_EQ(ob_find_orphan_class(ctx, library(), u"m_heir.men", true), OB_NO_ORPHANS);
    compile({{u"m_base.men", menu("m_base", "menu", {"m_kept"})}});
    // Puts the time clearly ahead, so that the change shows even if both compiles ran at the same
    // time.
    group(u"m_base")->modified_time += 10;
    save_and_unload(u"m_base");
    EXPECT_EQ(ob_find_orphan_class(ctx, library(), u"m_heir.men", true), OB_ORPHANS_HERE);
    // The orphan of m_last descends from m_heir`m_gone, which is an orphan itself. The result
    // tells this apart from m_heir, where only its own item has lost its ancestor.
    EXPECT_EQ(ob_find_orphan_class(ctx, library(), u"m_last.men", true), OB_ORPHANS_IN_ANCESTOR_TOO);
    EXPECT_EQ(ob_find_orphan_class(ctx, library(), u"m_heir.win", true), OB_NO_ORPHANS);
    // Takes the orphan out of the source too, so the compile at the end no longer meets a type
    // whose ancestor is gone.
    ob_nuke_orphan_class(ctx, library(), u"m_heir.men");
    EXPECT_EQ(ob_find_orphan_class(ctx, library(), u"m_heir.men", false), OB_NO_ORPHANS);
    EXPECT_EQ(exported(u"m_heir.men").find("m_gone"), std::string::npos);
    EXPECT_EQ(ob_compile_lib_entry_3_pass(ctx, library(), u"m_heir.men"), OB_COMPILE_DONE) << errors();
}

TEST_F(SourceEntries, OfOldFunctionsGetTheirPrototype) {
    const std::string head = "global type f_old from function_object\nend type\n";
    const std::string declaration = "global function long f_old (long a)";
    const std::string rest = "\n" + declaration + ";return a\nend function\n";
    compile({{u"f_old.fun", head + rest}});
    uint32_t usable;
    EXPECT_EQ(ob_is_vers2_obj(ctx, library(), u"f_old.fun", &usable) + usable, 2u);
    // Compiles the type definitions alone. The entry that this leaves is no longer accepted, and
    // last_error tells that it is partial.
    ob_compile_lib_typedefs(ctx, library(), u"f_old.fun", false);
    EXPECT_EQ(ob_is_vers2_obj(ctx, library(), u"f_old.fun", &usable), 0u);
    EXPECT_EQ(ctx->last_error, OB_ERROR_PARTIAL);

    // The section goes between the type and the function, and the rest of the text stays as it
    // was.
    const std::string converted = head + "forward prototypes\n" + declaration + "\nend prototypes\n" + rest;
    ob_import_source(ctx, library(), u"f_old.fun", crlf(head + rest));
    // Version 6 leaves the source alone and 5 adds the prototypes. The second 5 meets a source
    // that already has them and must not add them twice.
    for (const uint8_t version : {6, 5, 5}) {
        put(u"f_old.fun", {version, 0, 0, 0, 0, 0, 0, 0});
        EXPECT_EQ(ob_convert_to_ver2_source(ctx, library(), u"f_old.fun"), 1u);
        EXPECT_EQ(exported(u"f_old.fun"), version == 6 ? head + rest : converted);
    }
    // Without a function there is no declaration to make a prototype from, so the conversion gives
    // 0.
    ob_import_source(ctx, library(), u"f_old.fun", crlf(head));
    EXPECT_EQ(ob_convert_to_ver2_source(ctx, library(), u"f_old.fun"), 0u);
}

} // namespace
