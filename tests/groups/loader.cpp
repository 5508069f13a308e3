#include "groups/obloader.h"

#include "classes/obancest.h"
#include "core/obmemory.h"
#include "kx_trace.h"
#include "support/group_library.h"
#include "support/memory_groups.h"

namespace {

constexpr char16_t BASE[] = u"u_base.udo";
constexpr char16_t HEIR[] = u"u_heir.udo";

void list(COB_THIS* ctx, std::initializer_list<const char16_t*> libraries) {
    EXPECT_EQ(ob_set_liblist(ctx, std::data(libraries), static_cast<uint32_t>(libraries.size()), false), 1u);
}

OB_GROUP* load(COB_THIS* ctx, const LibraryFile& library, const char16_t* entry) {
    return ob_group_load_by_name(ctx, library.path(), entry, OB_LOCK_NONE, false);
}

void save(COB_THIS* ctx, OB_GROUP* group, const LibraryFile& library, int64_t time) {
    group->modified_time = time;
    group->ancestor_time = time;
    EXPECT_EQ(ob_group_save(ctx, group->id, library.path(), nullptr), 1u);
}

// u_base in one library, with a shared text, and its descendant u_heir in another.
struct Family {
    LibraryFile base;
    LibraryFile heirs;

    Family() {
        GroupSession session(base.path());
        COB_THIS* const ctx = session.ctx;
        list(ctx, {heirs.path(), base.path()});
        GroupBuilder ancestor(ctx, base.path(), BASE, OB_CLASS_NONVISUAL);
        ancestor.add_shared_text(u"ss_greeting", u"Hello");
        save(ctx, ancestor.group, base, 1000);

        GroupBuilder heir(ctx, heirs.path(), HEIR, OB_CLASS_NONVISUAL);
        uint32_t status;
        heir.declare_class(u"u_heir", ob_get_local_class(ctx, heir.group, u"u_base", 2, &status));
        save(ctx, heir.group, heirs, 2000);
    }
};

class FamilySession : public GroupSession {
public:
    explicit FamilySession(const Family& family) : GroupSession(family.base.path()) {
        list(ctx, {}); // with nothing to keep, the next list is shared
        list(ctx, {family.heirs.path(), family.base.path()});
    }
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
    OB_GROUP* const heir = load(first.ctx, family.heirs, u"U_Heir.udo");
    ASSERT_NE(heir, nullptr);
    OB_GROUP* const base = ob_find_loaded_group_by_name(first.ctx, BASE); // brought along by its heir
    ASSERT_NE(base, nullptr);
    EXPECT_EQ(ob_is_an_ancestor(first.ctx, heir, ob_type_reference(first.ctx, heir, u"u_heir"), base,
                                ob_type_reference(first.ctx, base, u"u_base"), nullptr),
              1u);

    const auto lines = second.traced({OB_TRACE_LISTS}, [&] {
        EXPECT_EQ(ob_group_data(second.ctx, heir->id), heir);
        EXPECT_EQ(load(second.ctx, family.base, BASE), base);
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
    EXPECT_EQ(load(ctx, library, u"w_none.win"), nullptr);
    EXPECT_EQ(ctx->last_error, OB_ERROR_NO_ENTRY);
    EXPECT_EQ(ob_group_load_by_name(ctx, u"/no/such.kxl", u"w_none.win", OB_LOCK_NONE, false), nullptr);
    EXPECT_EQ(ctx->last_error, OB_ERROR_OPEN);

    OB_GROUP* const made = ob_group_load_by_name(ctx, library.path(), u"w_new.win", OB_LOCK_NONE, true);
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(made->id, 1); // the id that the missing one had
    EXPECT_EQ(std::u16string(made->name_text()), u"w_new");
    EXPECT_TRUE(made->modified);
    EXPECT_NE(made->modified_time, 0);
    EXPECT_EQ(ob_group_slot(ctx, made->id)->sources_loaded, 1u);
    EXPECT_EQ(load(ctx, library, u"w_new.win"), made);
}

// An entry without the format flag leaves a slot without a group.
TEST(Loader, LeavesASlotForObjectsWithoutCode) {
    LibraryFile library;
    GroupSession session(library.path());
    library.write(session.ctx, u"w_source.win", [&] {
        const OB_STORED_PREAMBLE preamble = {OB_GROUP_VERSION, OB_CLASS_WINDOW, 0};
        ob_write(session.ctx, &preamble, sizeof preamble);
    });
    EXPECT_EQ(load(session.ctx, library, u"w_source.win"), nullptr);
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
        EXPECT_EQ(load(session.ctx, family.heirs, HEIR), nullptr);
        EXPECT_NE(session.ctx->last_error, OB_ERROR_NONE);
    }
    const uint32_t id = ob_is_group_in_memory(session.ctx, family.heirs.path(), HEIR);
    ASSERT_NE(id, OB_NO_GROUP); // still registered
    EXPECT_EQ(ob_group_data(session.ctx, id), nullptr);
}

// The ancestor was compiled again, with another routine, after its heir.
TEST(Loader, RebuildsHeirsOfNewerAncestors) {
    const Family family;
    uint16_t slots;
    {
        FamilySession session(family);
        OB_GROUP* heir = load(session.ctx, family.heirs, HEIR);
        ASSERT_NE(heir, nullptr);
        slots =
            ob_declared_descriptor(heir, ob_type_reference(session.ctx, heir, u"u_heir"))->class_decl->slots;
    }
    {
        FamilySession session(family);
        GroupBuilder ancestor(session.ctx, family.base.path(), BASE, OB_CLASS_NONVISUAL);
        ob_type_init_process(session.ctx, ancestor.group, ancestor.main_class, false);
        ancestor.add_routine(u"of_new", false, {}, {0});
        ancestor.finish_routines();
        save(session.ctx, ancestor.group, family.base, 3000);
    }
    FamilySession session(family);
    OB_GROUP* heir = load(session.ctx, family.heirs, HEIR);
    ASSERT_NE(heir, nullptr);
    const OB_TYPE_DESCRIPT* type =
        ob_declared_descriptor(heir, ob_type_reference(session.ctx, heir, u"u_heir"));
    EXPECT_EQ(type->class_decl->slots, slots + 1);
}

// One session has a new version of a group; the other goes on with the one that its instances are of.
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
    EXPECT_EQ(ob_loader_take_group(first.ctx, id), fresh);
    EXPECT_EQ(ob_group_slot(first.ctx, id)->reference, nullptr);
    ob_del_group_structure(first.ctx, fresh);
    kept->destroy(true, true);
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
    EXPECT_EQ(load(ctx, family.base, BASE), ob_group_data(ctx, 3));

    // The next build starts with the first free number again.
    ob_loader_release_slots(ctx, 2, false);
    EXPECT_NE(ob_group_slot(ctx, 2)->reference, nullptr);
    EXPECT_EQ(ob_group_slot(ctx, 3)->entry_name, nullptr);
    EXPECT_EQ(add_group(ctx, family.base.path(), u"w_next.win")->id, 3);
}
