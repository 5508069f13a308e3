#include "api/kxtools.h"
#include "groups/loading/obloader.h"

#include "classes/types/obancest.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obprepare.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/slots.h"
#include "support/group_library.h"
#include "support/memory_groups.h"

namespace {

constexpr char16_t BASE[] = u"u_base.udo";
constexpr char16_t HEIR[] = u"u_heir.udo";

void list(COB_THIS* ctx, std::initializer_list<const char16_t*> libraries) {
    EXPECT_EQ(ob_set_liblist(ctx, std::data(libraries), static_cast<uint32_t>(libraries.size()), false), 1u);
}

// u_base in one library, with a shared text, and its descendant u_heir in another.
struct Family {
    LibraryFile base;
    LibraryFile heirs;

    Family() {
        GroupSession session({heirs.path(), base.path()});
        GroupBuilder ancestor(session.ctx, base.path(), BASE, classes::userobject);
        ancestor.add_shared_text(u"ss_greeting", u"Hello");
        ancestor.save();
        GroupBuilder(session.ctx, heirs.path(), HEIR, classes::userobject).inherit(u"u_base").save();
    }
};

struct FamilySession : GroupSession {
    explicit FamilySession(const Family& family) : GroupSession({family.heirs.path(), family.base.path()}) {}
};

// The session's value of the shared text.
std::u16string greeting(COB_THIS* ctx, const OB_GROUP* group) {
    return ob_group_variables(ctx, group)->lookup->entries[0].node.text;
}

} // namespace

TEST(Loader, ReadsAGroupOnceForAllSessions) {
    const Family family;
    FamilySession first(family);
    FamilySession second(family);
    OB_GROUP* const heir = first.load(family.heirs, u"U_Heir.udo");
    ASSERT_NE(heir, nullptr);
    OB_GROUP* const base = ob_find_loaded_group_by_name(first.ctx, BASE); // brought along by its heir
    ASSERT_NE(base, nullptr);
    EXPECT_EQ(ob_is_an_ancestor(first.ctx, heir, ob_type_reference(first.ctx, heir, u"u_heir"), base,
                                ob_type_reference(first.ctx, base, u"u_base"), nullptr),
              1u);

    const auto lines = second.logged({OB_LOG_LISTS}, [&] {
        EXPECT_EQ(ob_group_data(second.ctx, heir->id), heir);
        EXPECT_EQ(second.load(family.base, BASE), base);
    });
    EXPECT_FALSE(lines.empty());
    for (const std::u16string& line : lines)
        EXPECT_EQ(line.find(u"Loading"), line.npos);

    // What a session has of its own are the variables' values.
    EXPECT_EQ(greeting(first.ctx, base), u"Hello");
    OBDATA& cell = ob_group_variables(first.ctx, base)->lookup->entries[0].node;
    ob_free_memory(first.ctx, cell.text);
    cell.text = ob_dup_string(first.ctx, u"Good morning");
    EXPECT_EQ(greeting(second.ctx, base), u"Hello");
    EXPECT_EQ(greeting(first.ctx, base), u"Good morning");
}

// One session has only looked at the names in a group when another one loads it.
TEST(Loader, GivesAWholeGroupWithItsVariablesToWhoHadItsNames) {
    const Family family;
    FamilySession first(family);
    FamilySession second(family);
    const OB_GROUP* const names = ob_group_open_by_name(first.ctx, family.base.path(), BASE);
    ASSERT_NE(names, nullptr);
    OB_GROUP* const base = second.load(family.base, BASE);
    ASSERT_NE(base, nullptr);
    ASSERT_EQ(ob_group_data(first.ctx, base->id), base);
    EXPECT_EQ(greeting(first.ctx, base), u"Hello");
    EXPECT_EQ(std::u16string(names->name_text()), u"u_base"); // whoever has it may go on reading
}

TEST(Loader, FreesTheSystemTypesWithTheLastSession) {
    for (int round = 0; round < 2; ++round) {
        {
            const Family family;
            FamilySession session(family);
            EXPECT_NE(session.load(family.heirs, HEIR), nullptr);
        }
        EXPECT_EQ(shr_get_memory_stats(ob_group_heap()).blocks, 0u);
    }
}

TEST(Loader, SharesALoaderAmongEqualLists) {
    const auto loader_of = [](std::initializer_list<const char16_t*> libraries, uint32_t code_kind = 0) {
        Session session;
        session.ctx->code_kind = code_kind;
        list(session.ctx, libraries);
        return session.ctx->group_loader;
    };
    Session session;
    list(session.ctx, {u"a.kxl", u"b.kxl"});
    const OB_GroupLoader* const loader = session.ctx->group_loader;
    EXPECT_EQ(loader_of({u"A.KXL", u"b.kxl"}), loader);
    EXPECT_NE(loader_of({u"b.kxl", u"a.kxl"}), loader);
    EXPECT_NE(loader_of({u"a.kxl"}), loader);
    EXPECT_NE(loader_of({u"a.kxl", u"b.kxl"}, 1), loader);
}

TEST(Loader, MakesMissingGroupsOnRequest) {
    LibraryFile library;
    GroupSession session(library.path());
    COB_THIS* const ctx = session.ctx;
    EXPECT_EQ(session.load(library, u"w_none.win"), nullptr);
    EXPECT_EQ(ctx->last_error, OB_ERROR_NO_ENTRY);
    EXPECT_EQ(ob_group_load_by_name(ctx, u"/no/such.kxl", u"w_none.win", OB_LOCK_NONE, false), nullptr);
    EXPECT_EQ(ctx->last_error, OB_ERROR_OPEN);

    OB_GROUP* const made = ob_group_load_by_name(ctx, library.path(), u"w_new.win", OB_LOCK_NONE, true);
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(made->id, 1); // the id that the missing one had
    EXPECT_EQ(std::u16string(made->name_text()), u"w_new");
    EXPECT_NE(made->modified_time, 0);
    EXPECT_EQ(ob_group_slot(ctx, made->id)->sources_loaded, 1u);
    EXPECT_EQ(session.load(library, u"w_new.win"), made);
}

// An entry without the format flag leaves a slot without a group.
TEST(Loader, LeavesASlotForObjectsWithoutCode) {
    LibraryFile library;
    GroupSession session(library.path());
    library.write(session.ctx, u"w_source.win", [&] {
        const OB_STORED_PREAMBLE preamble = {OB_GROUP_VERSION, classes::window, 0};
        ob_write(session.ctx, &preamble, sizeof preamble);
    });
    EXPECT_EQ(session.load(library, u"w_source.win"), nullptr);
    EXPECT_EQ(session.ctx->last_error, OB_ERROR_FORMAT);
    const uint32_t id = ob_is_group_in_memory(session.ctx, library.path(), u"w_source.win");
    ASSERT_NE(id, OB_NO_GROUP);
    EXPECT_EQ(ob_group_slot(session.ctx, id)->reference, nullptr);
    EXPECT_EQ(ob_group_slot(session.ctx, id)->shared, nullptr);
}

TEST(Loader, DiscardsWhatHasNoAncestor) {
    const Family family;
    ShrLibrary* const library = shr_lib_open(family.base.path(), ShrLibMode::Update);
    EXPECT_EQ(shr_lib_delete_entry(library, BASE), 0);
    shr_lib_close(library);
    FamilySession session(family);
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(session.load(family.heirs, HEIR), nullptr);
        EXPECT_NE(session.ctx->last_error, OB_ERROR_NONE);
    }
    const uint32_t id = ob_is_group_in_memory(session.ctx, family.heirs.path(), HEIR);
    ASSERT_NE(id, OB_NO_GROUP); // still registered
    EXPECT_EQ(ob_group_data(session.ctx, id), nullptr);
    EXPECT_NE(add_group(session.ctx, family.base.path(), u"w_next.win")->id, id);
}

TEST(Loader, GivesNoHalfGroupForAWholeOne) {
    LibraryFile library;
    GroupSession session(library.path());
    GroupBuilder unfinished(session.ctx, library.path(), BASE, classes::userobject);
    unfinished.group->set_build_state(OB_BUILD_PARTIAL);
    const uint32_t id = unfinished.save();
    ob_clear_unlocked_groups(session.ctx);
    ASSERT_NE(ob_group_open_by_name(session.ctx, library.path(), BASE), nullptr);
    EXPECT_EQ(ob_group_data(session.ctx, id), nullptr);
    EXPECT_EQ(session.ctx->last_error, OB_ERROR_PARTIAL);
    EXPECT_EQ(ob_group_data_srch(session.ctx, 5000), nullptr); // beyond the table
    EXPECT_EQ(ob_group_data_srch(session.ctx, OB_NO_GROUP), nullptr);

    // While one session compiles against it, others don't get it to run.
    GroupSession compiling(library.path());
    ob_set_mode(compiling.ctx, OB_MODE_MINIMUM);
    ASSERT_NE(compiling.load(library, BASE), nullptr);
    EXPECT_EQ(ob_group_data(session.ctx, id), nullptr);
    EXPECT_EQ(session.ctx->last_error, OB_ERROR_PARTIAL);
}

TEST(Loader, LeavesABuildersOutputOpen) {
    const Family family;
    LibraryFile output;
    FamilySession session(family);
    const uint32_t error = output.write(session.ctx, u"built", [&] {
        EXPECT_NE(session.load(family.heirs, HEIR), nullptr); // its ancestor is looked for in the list
        EXPECT_EQ(ob_entryInheritsFromClass(session.ctx, family.heirs.path(), u"korvobject", HEIR), 0u);
        ASSERT_NE(session.ctx->open_lib, nullptr);
        ob_write(session.ctx, "ab", 2);
    });
    EXPECT_EQ(error, 0u);
    EXPECT_EQ(output.read(u"built"), (Bytes{'a', 'b'}));
}

TEST(Loader, KeepsAWindowWorkingWhileTheListChanges) {
    LibraryFile library;
    LibraryFile added;
    GroupSession session(library.path());
    COB_THIS* const ctx = session.ctx;
    ASSERT_EQ(ob_group_save(ctx, make_window(ctx, library.path())->id, library.path(), nullptr), 1u);
    ob_clear_unlocked_groups(ctx);
    GroupSession other(library.path());
    ASSERT_NE(other.load(library, u"w_main.win"), nullptr);
    OB_GROUP* const group = session.load(library, u"w_main.win");
    OB_OBJECT* window = session.create(group);
    ob_insert_instance_ref(ctx, window, &window);

    list(ctx, {added.path(), library.path()});
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(session.load(library, u"w_main.win"), group);
    OBDATA result = {};
    EXPECT_GE(window->invokeDynamic(nullptr, 1, u"ue_ready", 0, nullptr, &result), 0);
    EXPECT_EQ(result.value, 7u);
    ob_clear_instance_ref(ctx, &window);
}

// As the generated code of the group w_native has it; the test's program is its library.
KX_API void getVtableInfo_w_native(COB_THIS*, uint32_t, const OB_VTABLE_INFO** out) {
    static constexpr OB_VTABLE_FUNC FUNCTIONS[] = {
        {slots::korvobject::on_destroy, [](COB_THIS* ctx, uint32_t) {
             return ++ctx->exit_code;
         }}};
    static constexpr OB_VTABLE_CLASS CLASSES[] = {{0x8000, 1, 0}};
    static constexpr OB_VTABLE_INFO INFO = {FUNCTIONS, 1, CLASSES, 1};
    *out = &INFO;
}

TEST(Loader, BindsMachineCode) {
    const Family family;
    FamilySession session(family);
    COB_THIS* const ctx = session.ctx;
    GroupBuilder(ctx, family.base.path(), u"w_native.win", classes::window).save();
    ob_clear_unlocked_groups(ctx);
    ctx->code_kind = 1;
    ctx->error_policy = RT_ERRORS_TO_CALLER;
    ctx->module_path = ob_dup_string_in_subpool(ctx, family.base.path(), SHR_BASE_POOL);
    ob_destroy_obinst(ctx, session.create(session.load(family.base, u"w_native.win")));
    EXPECT_EQ(ctx->exit_code, 1u);
    EXPECT_NE(session.load(family.base, BASE), nullptr); // stays, though it has no functions
    EXPECT_EQ(rt_take_error(ctx), 20515u);
    EXPECT_EQ(ob_entry_point_of(u"U-1#.udo"), "getVtableInfo_uD1N");
}

// The ancestor was compiled again, with another routine, after its heir.
TEST(Loader, RebuildsHeirsOfNewerAncestors) {
    const Family family;
    uint16_t slots;
    {
        FamilySession session(family);
        OB_GROUP* heir = session.load(family.heirs, HEIR);
        ASSERT_NE(heir, nullptr);
        slots =
            ob_declared_descriptor(heir, ob_type_reference(session.ctx, heir, u"u_heir"))->class_decl->slots;
    }
    {
        FamilySession session(family);
        GroupBuilder ancestor(session.ctx, family.base.path(), BASE, classes::userobject);
        ob_type_init_process(session.ctx, ancestor.group, ancestor.main_class, false);
        ancestor.add_routine(u"of_new", false, {}, {0});
        ancestor.finish_routines();
        ancestor.save(3000, 3000);
    }
    FamilySession session(family);
    OB_GROUP* heir = session.load(family.heirs, HEIR);
    ASSERT_NE(heir, nullptr);
    const OB_TYPE_DESCRIPT* type =
        ob_declared_descriptor(heir, ob_type_reference(session.ctx, heir, u"u_heir"));
    EXPECT_EQ(type->class_decl->slots, slots + 1);
}

// One session has a new version of a group; the other goes on with the one that its instances are of, while
// there are any.
TEST(Loader, ReplacesAGroupInOneSession) {
    Session first;
    Session second;
    for (const Session* session : {&first, &second})
        list(session->ctx, {u"a.kxl"});
    OB_GROUP* const old = add_group(first.ctx, u"a.kxl", u"w_main.win");
    const uint32_t id = old->id;
    ASSERT_EQ(ob_group_data(second.ctx, id), old);
    ListedInstance* const kept = new ListedInstance(second.ctx, old);
    new ListedInstance(first.ctx, old);

    OB_GROUP* const fresh = add_group(first.ctx, u"a.kxl", u"w_main.win");
    EXPECT_EQ(fresh->id, id);
    EXPECT_EQ(ListedInstance::alive, 1);
    EXPECT_EQ(ob_group_data(first.ctx, id), fresh);
    EXPECT_EQ(ob_group_data(second.ctx, id), old);
    kept->destroy(true, true);
    ob_clear_unlocked_groups(second.ctx);
    EXPECT_EQ(ob_group_data(second.ctx, id), fresh);
    ob_clear_unlocked_groups(second.ctx);

    EXPECT_EQ(ob_loader_take_group(first.ctx, id), fresh);
    EXPECT_EQ(ob_group_slot(first.ctx, id)->reference, nullptr);
    ob_del_group_structure(first.ctx, fresh);
}

TEST(Loader, NumbersGroupsAsTheExecutableHasThem) {
    const Family family;
    FamilySession session(family);
    COB_THIS* const ctx = session.ctx;
    const char16_t* const entries[] = {u"_typedef.grp", u"w_none.win", HEIR, BASE};
    ob_loader_init_session_table(ctx, entries, 4);
    EXPECT_EQ(std::u16string(ob_group_slot(ctx, 2)->entry_name), HEIR);
    EXPECT_EQ(ob_group_data(ctx, 1), nullptr);
    ASSERT_NE(ob_group_data(ctx, 2), nullptr);
    EXPECT_EQ(session.load(family.base, BASE), ob_group_data(ctx, 3));

    // The next build starts with the first free number again.
    ob_loader_release_slots(ctx, 2, false);
    EXPECT_NE(ob_group_slot(ctx, 2)->reference, nullptr);
    EXPECT_EQ(ob_group_slot(ctx, 3)->entry_name, nullptr);
    EXPECT_EQ(add_group(ctx, family.base.path(), u"w_next.win")->id, 3);
}
