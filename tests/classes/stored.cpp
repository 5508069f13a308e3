// Virtual tables, event maps and images: as declared, as stored, and after classes changed.
#include "api/kxtools.h"
#include "classes/instances/obcreate.h"
#include "classes/routines/obvtable.h"
#include "classes/sources/obscript.h"
#include "classes/types/obtypeio.h"
#include "classes/types/obvalidate.h"
#include "host/events/fnevent.h"
#include "numbers/classes.h"
#include "support/declared_class.h"
#include "support/library_file.h"
#include "support/script_session.h"

namespace {

// Deleted types keep their descriptor in this span, so a caller that wants live classes has to ask
// is_class() for each. The span points into the group's present table and must not outlive it;
// read() replaces that table.
std::span<OB_TYPE_DESCRIPT*> types_of(const OB_GROUP* group) {
    return {group->types->types->descriptors, group->types->types->used};
}
// The first test drops deleted types, the second those without a class part, such as enumerations.
bool is_class(const OB_TYPE_DESCRIPT* type) {
    return type->decl->in_use() && type->class_decl;
}

// Empty when the table has no stored form.
Bytes store(COB_THIS* ctx, OB_GROUP* group) {
    // The stored form lists the overrides of each class, so they are collected before the table is
    // written.
    for (OB_TYPE_DESCRIPT* type : types_of(group)) {
        if (is_class(type))
            ob_collect_class_vtable_overrides(ctx, group, type);
    }
    LibraryFile library;
    library.write(ctx, u"types", [&] { ob_typedef_write(ctx, group->types); });
    return library.read(u"types");
}

// In place of the table that the group has.
bool read(COB_THIS* ctx, OB_GROUP* group, std::span<const uint8_t> bytes) {
    // The group's pointer is cleared in the same step, so the group doesn't point at the deleted
    // table while the new one is read, nor after a read that fails.
    ob_del_typedef(ctx, std::exchange(group->types, nullptr));
    const OpenEntry entry(ctx, bytes);
    return ob_typedef_read(ctx, 10, group, group->subpool) && entry.is_read();
}

// Tries each proper prefix of the bytes, from none up to all but the last one. A refused read has
// to return null and also give back what it had allocated by then, which the count of live blocks
// shows.
void expect_truncations_refused(TypeLibrary& session, const Bytes& bytes) {
    OB_GROUP* group = session.make_group(u"cut");
    ob_del_typedef(session.ctx, std::exchange(group->types, nullptr));
    // Counted after the group's own table is gone, so that the number stands for a group without
    // types, which is the state that each refused read must leave.
    const uint32_t blocks = session.live_blocks();
    for (size_t size = 0; size < bytes.size(); ++size) {
        const OpenEntry entry(session.ctx, std::span(bytes).first(size));
        ASSERT_EQ(ob_typedef_read(session.ctx, 10, group, group->subpool), nullptr) << size;
        // The entry is still open here, so the count also holds it to adding no live blocks of its
        // own.
        ASSERT_EQ(session.live_blocks(), blocks) << size;
    }
}

// --- Byte by byte ------------------------------------------------------------------------------------------

// A pool of texts alone: their size, no mapping, and the seven spaces that every pool begins with.
std::string pool(const std::string& size, const std::string& texts = "") {
    // The size covers the spaces and the texts: seven spaces and their end take 16 bytes, 0x10, so
    // a pool with 6 bytes of texts has size 16 in hexadecimal, and an empty one has 10. The first
    // text therefore begins at 0x10.
    return size + "000000 00000000 20002000200020002000200020000000" + texts;
}
// Of a lookup table, without extra data.
std::string entry(const std::string& name, const std::string& cell) {
    // The name is the low byte of the text's offset in the pool before it. With three texts of 4
    // bytes each, the entries are named 10, 14 and 18.
    return "0000 0000 ffff0000" + name + "000000" + cell;
}

// An enumeration e {b, a}, a deleted class d, and a class c with a field n and a script for its event k.
Bytes small_table() {
    // Written out by hand because a round trip alone would not notice when writer and reader
    // change together. An edit of a text also changes the size of its pool and the offsets of the
    // texts behind it.
    const std::string zeros = "00000000 00000000";
    // clang-format off
    std::string hex =
        "0300 0200" + pool("16", "2b006b000000") + pool("14", "51000000") +
        // the names of the types, and of the values
        "0a00 7800 1100" + pool("1c", "65000000 64000000 63000000") + "3c00" +
        entry("10", "00000000 0015 0000") + entry("14", "01000000 0014 0000") + entry("18", "02000000 0015 0000") +
        "0a00 7800 1100" + pool("18", "62000000 61000000") + "2800" +
        entry("10", "00000000 0001 0080") + entry("14", "01000000 0001 0080") +
        // three types, two of them classes
        "0300 0080 0200 0000" + zeros + "0000 0180 0000 0000" + zeros + "0100 0280 0000 0000" + zeros +
        "00c0 00c0 0000 0000 0000 0000 0000 ffff 0000 0000 0000 0000 0000 0000 0000 0000"
        "00c0 00c0 0100 0000 0100 0100 0000 ffff 0100 0000 0100 0100 0100 0000 0100 0100"
        // e's values by name
        "14000000 0100 0000" "10000000 0000 0000"
        // c's routine: code, variables, constants
        "0100" "0100 0000" "0000 0000 0000" "1000 6400 0800" + pool("10") + "0000" + pool("10") +
        // its override and event map
        "0000 0000 0280" "0500 0000"
        // its routine names, fields and image
        "1000 3200 0b00" + pool("16", "2b006b000000") + "1400" + entry("10", "00000000 0015 00c0") +
        "1000 3200 0b00" + pool("14", "6e000000") + "1400" + entry("10", "00000000 001d 0200") +
        "00000000 001d 0200"
        // its prototype
        "10000000 10000000 ffff0000 ffff0000 00000000 0000 0000 0080 0000 0000 0001 0500 0200" + zeros + "ffff0000";
    // clang-format on
    std::erase(hex, ' ');
    // The spaces only group the digits for the reader of the source, and go before the conversion.
    return from_hex(hex);
}

// Declares the types through the interface and compares what is stored with the bytes above, then
// reads those bytes in a fresh session and stores them again. Together the two halves tie both
// writer and reader to one form.
TEST(StoredTypes, HaveTheirBytes) {
    TypeLibrary session(TypeLibrary::TYPES);
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"small");
    uint32_t status;
    const OB_TYPE_DECLARATION e = {u"e", OB_HANDLE_GROUP, OB_TYPE_ENUM};
    const uint16_t enumeration = ob_type_declare(ctx, group, &e, &status);
    // Declared as b and then a, so that the order of values differs from the order of names: the
    // table has a with value 1 first, then b with value 0.
    ob_enum_entry_decl(ctx, group, enumeration, u"b", false, 0);
    ob_enum_entry_decl(ctx, group, enumeration, u"a", false, 0);
    ob_enum_decl_process(ctx, group, enumeration);
    const uint16_t deleted = session.declare_class(group, u"d", OB_NO_CLASS);
    ScriptClass c(session, group, u"c", OB_NO_CLASS);
    OB_ROUTINE_ENTRY* routine;
    // The routine is kept because its code size is changed at the end of the test.
    c.declare({.name = u"k", .event = true, .event_id = 5}, &routine);
    c.complete();
    declare_field(ctx, c, u"n", OB_LONG);
    // Built after the field is declared, since the stored image has a cell for n.
    ob_build_instance_image(ctx, group, c.handle);
    // Deleted after c was declared, so the hole lies between two types in use. The stored table
    // still counts three types, and c keeps its handle.
    ob_type_delete(ctx, group, deleted);
    EXPECT_EQ(store(ctx, group), small_table());

    TypeLibrary fresh(TypeLibrary::TYPES);
    OB_GROUP* again = fresh.make_group(u"small");
    ASSERT_TRUE(read(fresh.ctx, again, small_table()));
    // The deleted type comes back as a hole and not as a name that can be found.
    EXPECT_EQ(ob_type_reference(fresh.ctx, again, u"d"), OB_NO_CLASS);
    EXPECT_EQ(ob_declared_descriptor(again, c.handle)->class_decl->event_slots, 1);
    EXPECT_EQ(store(fresh.ctx, again), small_table());
    expect_truncations_refused(fresh, small_table());

    // One more than 0xffff, the largest size that 16 bits hold; cut to 16 bits it would be stored
    // as 0. The writer has to refuse, which store() reports as no bytes.
    routine->pcode->code_size = 0x10000;
    EXPECT_EQ(store(ctx, group), Bytes()) << "sizes have 16 bits";
}

// Each case changes one byte of a table that is otherwise good, so a refusal can only come from
// that one number.
TEST(StoredTypes, ThatLeadOutsideTheirTablesAreRefused) {
    struct Case {
        const char* what;
        const char* bytes; // that stand around it
        // Counted from the start of the pattern, and may lie behind its end: the slot of the
        // prototype is at 20, while its pattern has 10 bytes.
        int at;
    };
    const Case cases[] = {
        {"number of classes", "0300020016", 2},        {"slot of an override", "0000000002800500", 0},
        {"its prototype", "0000000002800500", 2},      {"slot of an event", "0000000002800500", 8},
        {"name of a value", "1400000001000000", 0},    {"name of a prototype", "1000000010000000ffff", 0},
        {"its signature", "1000000010000000ffff", 4},  {"its slot", "1000000010000000ffff", 20},
        {"its module", "1000000010000000ffff", 22},    {"its routine", "1000000010000000ffff", 24},
        {"its arguments", "1000000010000000ffff", 30},
    };
    TypeLibrary session(TypeLibrary::TYPES);
    OB_GROUP* group = session.make_group(u"small");
    for (const Case& c : cases) {
        Bytes bytes = small_table();
        const Bytes around = from_hex(c.bytes);
        // The last match is meant, because a pattern can also occur earlier. 1400000001000000
        // first turns up in the lookup entries of the type names and the value names, and only
        // then in the list of e's values by name.
        const auto found = std::find_end(bytes.begin(), bytes.end(), around.begin(), around.end());
        ASSERT_NE(found, bytes.end()) << c.what;
        // The low byte of a number becomes 0x40, so the number is at least 64, more than these
        // small tables hold. The number of classes, for one, goes from 2 to 64 beside three types.
        found[c.at] = 0x40;
        EXPECT_FALSE(read(session.ctx, group, bytes)) << c.what;
    }
}

// --- A family ----------------------------------------------------------------------------------------------

constexpr uint32_t FIRST_SLOT = 21; // behind those of the system classes
// Shows up in tell() as 300:23, since the event is the third function of the base and so has slot
// FIRST_SLOT + 2.
constexpr uint16_t KEY_EVENT = 300;

// A base class in one group; in another its heir, and the heir's heir in the slot before it.
class Family : public ScriptSession {
public:
    OB_GROUP* const bases = make_group(u"n_base");
    OB_GROUP* const heirs = make_group(u"n_heir");
    // Set by the declare methods. A family that is read instead needs its base set by the test
    // before read_heirs(), which then finds the other two by name.
    uint16_t base = OB_NO_CLASS, heir = OB_NO_CLASS, leaf = OB_NO_CLASS;

    // The newer form puts a function and a field in front of the old ones, so all that follows
    // moves by one: f goes from slot 21 to 22, and key from 23 to 24.
    void declare_base(bool newer = false) {
        ScriptClass type(*this, bases, u"n_base", system_types::NONVISUALOBJECT);
        base = type.handle;
        if (newer)
            type.declare(u"added", {});
        type.declare(u"f", {{u"n", OB_LONG}});
        type.declare(u"g", {});
        OB_ROUTINE_ENTRY* routine;
        type.declare({.name = u"key", .event = true, .event_id = KEY_EVENT}, &routine);
        type.complete();
        if (newer)
            add_field(type, u"added", 9);
        add_field(type, u"count", 1);
        const OB_ARRAYDEF unbounded = {0, 0};
        ::declare_field(ctx, type, u"names", OB_STRING, &unbounded);
        // A failed ASSERT leaves this method alone, not the test that called it.
        ASSERT_EQ(ob_build_instance_image(ctx, bases, base), 0u);
    }

    // The leaf is first declared without an ancestor, just to take the slot before n_heir, and
    // gets its real ancestor when it is declared again below. Whatever goes through the table in
    // order thus meets the leaf before the class it descends from.
    void declare_heirs() {
        declare_class(heirs, u"n_leaf", OB_NO_CLASS);
        ScriptClass middle(*this, heirs, u"n_heir", refer_to(heirs, bases, base));
        heir = middle.handle;
        // The base's f takes a long, so this one with a string is another function and gets a new
        // slot, 24. The g below has the base's signature and takes over slot 22.
        middle.declare(u"f", {{u"s", OB_STRING}});
        middle.declare(u"g", {});
        middle.complete();
        add_field(middle, u"own", 3);
        // The base has a field of this name, so the value 2 replaces the inherited one in its
        // place, while own gets a new cell at the end: =2[]=3, although own was declared first.
        add_field(middle, u"count", 2);
        ASSERT_EQ(ob_build_instance_image(ctx, heirs, heir), 0u);

        ScriptClass last(*this, heirs, u"n_leaf", heir);
        leaf = last.handle;
        last.declare(u"h", {});
        // Has the signature of n_heir's f and overrides slot 24, while h is new and gets slot 25.
        last.declare(u"f", {{u"s", OB_STRING}});
        last.declare(u"key", {}, {}, true);
        last.complete();
        ASSERT_EQ(ob_build_instance_image(ctx, heirs, leaf), 0u);
    }

    // The group's own tables are made as they were; its types come from the bytes.
    void read_heirs(const Bytes& bytes) {
        refer_to(heirs, bases, base);
        ob_add_glbsym_class(ctx, heirs, u"n_heir", OB_GLBSYM_DECLARATION, 0, heirs->id, heir, 0);
        // When the read fails, the method ends here and heir and leaf keep their former values.
        ASSERT_TRUE(read(ctx, heirs, bytes));
        heir = ob_type_reference(ctx, heirs, u"n_heir");
        leaf = ob_type_reference(ctx, heirs, u"n_leaf");
    }

    // Pairs the handle with the group of the heirs, so it doesn't suit a handle that belongs to
    // the group of the base.
    OB_CLASS_KEY key(uint16_t handle) const { return ob_class_key(heirs->id, handle); }

    // Who defines each slot, the slots of system events, and the initial values behind the inherited one.
    std::string tell(uint16_t handle) {
        // Gives one line that a test can compare as a whole. The class comes from the slot, and so
        // is the one that defines the function, while the name is asked of the class being told
        // about.
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(heirs, handle);
        std::u16string told;
        for (uint32_t id = FIRST_SLOT; id < type->class_decl->slots; ++id) {
            const OB_VTABLE_SLOT& slot = type->vtable[id];
            told += shr_format(u"%s.%s ", ob_class_name(ctx, slot.group, slot.handle),
                               ob_get_function_name(ctx, key(handle), id));
        }
        for (const OB_EVENT_SLOT& event : std::span(type->event_map, type->class_decl->event_map_entries))
            told += shr_format(u"%d:%d ", event.event_id, event.slot);
        // Skipping the first cell needs an image with at least one, so the image must have been
        // built or read before.
        for (const OBDATA& cell : std::span(type->image, type->class_decl->image_fields).subspan(1))
            told += cell.is_array() ? u"[]" : shr_format(u"=%d", static_cast<int32_t>(cell.value));
        return shr_to_utf8(told);
    }

private:
    void add_field(const ScriptClass& type, const char16_t* name, uint32_t value) {
        ::declare_field(ctx, type, name, OB_LONG);
        // Writes to the last field in the lookup table, which is the one just declared; nothing
        // may be declared in between.
        ob_get_field_init_value(ctx, type.group, type.handle, type.type->fields.lookup->used - 1)->value =
            value;
    }
};

class Generations : public testing::Test {
protected:
    // Slots 21 to 24 in order, then event 300 in slot 23, then the cells of count, names and own.
    // The leaf differs in its own key and f, and in h behind them.
    static constexpr char HEIR[] = "n_base.f n_heir.g n_base.+key n_heir.f 300:23 =2[]=3";
    static constexpr char LEAF[] = "n_base.f n_heir.g n_leaf.+key n_leaf.f n_leaf.h 300:23 =2[]=3";

    Family family;
    // Taken from the family, which therefore has to be declared before it.
    COB_THIS* const ctx = family.ctx;

    Generations() {
        // The base comes first, because the heirs refer to its handle.
        family.declare_base();
        family.declare_heirs();
    }
};

TEST_F(Generations, AreReadAsTheyWereDeclared) {
    EXPECT_EQ(family.tell(family.heir), HEIR);
    EXPECT_EQ(family.tell(family.leaf), LEAF);
    const Bytes bases = store(ctx, family.bases);
    const Bytes heirs = store(ctx, family.heirs);

    Family fresh;
    ASSERT_TRUE(read(fresh.ctx, fresh.bases, bases));
    // The stored heirs were made with this handle for their base, and read_heirs() refers to it.
    fresh.base = family.base;
    fresh.read_heirs(heirs);
    ASSERT_TRUE(ob_build_class_vtables(fresh.ctx, fresh.heirs, true)); // the base's on demand
    EXPECT_EQ(fresh.tell(fresh.heir), HEIR);
    EXPECT_EQ(fresh.tell(fresh.leaf), LEAF);
    // Still the same bytes after the virtual tables were built, so building them changes nothing
    // that is stored.
    EXPECT_EQ(store(fresh.ctx, fresh.bases), bases);
    EXPECT_EQ(store(fresh.ctx, fresh.heirs), heirs);
    expect_truncations_refused(fresh, heirs);
}

// The heirs are stored against the old base and read beside one with a further function and field.
// Their slots and images are then out of step until the tables are built again.
TEST_F(Generations, AreRebuiltAfterANewerBase) {
    Family fresh;
    fresh.declare_base(true);
    fresh.read_heirs(store(ctx, family.heirs));
    // The answer goes by times and not by contents: the base does differ already, but its time
    // isn't yet later than the one the heirs noted.
    EXPECT_FALSE(ob_is_ancestor_class_modified(fresh.ctx, fresh.key(fresh.leaf)));
    fresh.bases->modified_time = fresh.heirs->ancestor_time + 1;
    EXPECT_TRUE(ob_is_ancestor_class_modified(fresh.ctx, fresh.key(fresh.leaf)));
    ASSERT_TRUE(ob_build_typedef_tables(fresh.ctx, fresh.heirs));
    // The added function takes slot 21 and pushes key to 24, which the event map has to follow. In
    // the image the new cell =9 stands in front, and the heirs' own values 2 and 3 are kept.
    EXPECT_EQ(fresh.tell(fresh.leaf),
              "n_base.added n_base.f n_heir.g n_leaf.+key n_leaf.f n_leaf.h 300:24 =9=2[]=3");
}

TEST_F(Generations, AreValidated) {
    // Gives the list as one text and frees it, since the list belongs to the caller.
    const auto misfits = [&] {
        uint32_t count;
        OB_VALIDATION* list = ob_validate_class(ctx, family.key(family.leaf), &count);
        std::u16string told;
        for (const OB_VALIDATION& misfit : std::span(list, count))
            told +=
                shr_format(u"%d %s %s %s; ", misfit.kind, misfit.group, misfit.ancestor_group, misfit.name);
        ob_free_memory(ctx, list);
        return shr_to_utf8(told);
    };
    // The group of the base now has a class with the same name as the leaf. The later time on the
    // next line marks the base as changed since the heirs were built.
    family.declare_class(family.bases, u"n_leaf", classes::korvobject);
    family.bases->modified_time = family.heirs->ancestor_time + 1;
    EXPECT_EQ(misfits(), "9 n_heir n_base n_leaf; ");
    // With equal times the base no longer counts as changed, and the validation finds nothing.
    family.heirs->ancestor_time = family.bases->modified_time;
    EXPECT_EQ(misfits(), "");
    ob_type_delete(ctx, family.bases, family.base);
    EXPECT_EQ(misfits(), "") << "what has passed isn't looked at again";
    // Clearing the mark makes the validation look again. Both heirs are listed now, the leaf too,
    // as it descends from the deleted base through n_heir.
    ob_group_slot(ctx, family.heirs->id)->validated = 0;
    EXPECT_EQ(misfits(), "8 n_heir n_base n_leaf; 8 n_heir n_base n_heir; ");
}

TEST_F(Generations, InstancesKeepTheirFieldsWhenTheImageChanges) {
    // Created before the field is deleted, so it has the old image with 4 fields: the inherited
    // one, count, names and own.
    OB_OBJECT* before = ob_create_obinst(ctx, family.key(family.heir));
    ob_type_field_delete(ctx, family.bases, family.base, u"names");
    ASSERT_EQ(ob_build_instance_image(ctx, family.heirs, family.heir), 0u);
    OB_OBJECT* after = ob_create_obinst(ctx, family.key(family.heir));
    uint16_t type;
    uint32_t index;
    // The index is looked up by name after the rebuild, because own moved forward when names went
    // away.
    ASSERT_NE(ob_type_field_search(ctx, family.heirs, family.heir, u"own", &type, &index), OB_NO_ID);
    EXPECT_EQ(ob_get_long_field(ctx, after, index), 3);
    EXPECT_EQ(ob_get_no_fields(ctx, after), 3u);
    EXPECT_EQ(ob_get_no_fields(ctx, before), 4u);
}

TEST_F(Generations, PrototypesComeAndGo) {
    const OB_CLASS_KEY heir = family.key(family.heir);
    // Slot 23, that of the base's event key.
    constexpr uint32_t KEY_SLOT = FIRST_SLOT + 2;
    uint32_t status;
    ASSERT_NE(
        ob_type_proto_clone(ctx, family.bases, family.base, KEY_SLOT, family.heirs, family.heir, &status),
        OB_NO_ID);
    EXPECT_EQ(family.tell(family.heir), "n_base.f n_heir.g n_heir.+key n_heir.f 300:23 =2[]=3");
    // Deleting an override returns the slot to the ancestor's event instead of removing it. The
    // name is found whatever its case.
    EXPECT_EQ(ob_delete_event(ctx, heir, u"KEY"), 1u);
    EXPECT_EQ(family.tell(family.heir), HEIR);

    // Without the function before it, the last one still has its routine.
    const uint32_t routine = ob_get_routid_from_vtable_id(ctx, heir, FIRST_SLOT + 1);
    // Slot 24 is the heir's own f, with no ancestor's function behind it, so the slot itself goes.
    EXPECT_EQ(ob_delete_function(ctx, heir, FIRST_SLOT + 3), 1u);
    EXPECT_EQ(family.tell(family.heir), "n_base.f n_heir.g n_base.+key 300:23 =2[]=3");
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(family.heirs, family.heir);
    EXPECT_EQ(type->vtable[FIRST_SLOT + 1].routine, routine);
    // The heir declared f before g, so g had the second prototype. With f gone it has the first,
    // and its routine record must say 0.
    EXPECT_EQ(ob_fetch_routine(type, routine, nullptr)->record->prototype, 0);
    EXPECT_EQ(ob_routine_prototype(type, type->prototypes[0].module), &type->prototypes[0]);

    // A function is found by its prototype, whatever the table of routine names has.
    const OB_PROTO_DECLARATION added = {u"GetSize"};
    ASSERT_NE(ob_type_proto_add(ctx, family.heirs, family.heir, &added, &status), OB_NO_ID);
    OB_CLASS_REF found = {family.heirs, family.heir};
    OB_METHOD method;
    // Declared as GetSize and asked for in small letters, so the search ignores case.
    EXPECT_EQ(ob_find_method_by_name(ctx, &found.group, &found.handle, u"getsize", u"Q", true, &method),
              KX_OK);
}

TEST_F(Generations, EventsAreDeclaredByTheirTokens) {
    const OB_CLASS_KEY leaf = family.key(family.leaf);
    OB_EVENT_DECLARATION event = {};
    event.name = u"Pressed";
    event.token = u"kxm_nothing";
    // A token that isn't known is refused, and no slot is used up, as the number of the next event
    // shows.
    EXPECT_EQ(ob_new_event(ctx, leaf, &event), OB_NO_ID);
    event.token = u"kxm_mousemove";
    const uint32_t token = FN_SysEvtSrch(event.token);
    const uint32_t slot = ob_new_event(ctx, leaf, &event);
    // The leaf already has five slots behind the system ones, 21 to 25, so the new event gets 26.
    ASSERT_EQ(slot, FIRST_SLOT + 5);
    OB_CLASS_REF owner = {family.heirs, family.leaf};
    // No arguments were given in the declaration; the three come with the token.
    EXPECT_EQ(ob_get_prototype(ctx, &owner.group, &owner.handle, slot)->prototype->argument_count(), 3u);
    EXPECT_EQ(ob_get_event_id_from_token(ctx, leaf, token), OB_NO_ID) << "it has no script";

    event.name = u"moved";
    uint32_t found;
    // The event is renamed in place: the old name is gone, and the new one leads to the same slot.
    EXPECT_EQ(ob_update_event(ctx, leaf, u"pressed", &event), 1u);
    EXPECT_EQ(ob_get_event_token_id(ctx, leaf, u"pressed", &found), OB_NO_ID);
    EXPECT_EQ(ob_get_event_token_id(ctx, leaf, u"moved", &found), token);
    EXPECT_EQ(found, slot);
    event.name = u"closed";
    ASSERT_NE(ob_new_event(ctx, leaf, &event), OB_NO_ID);
    EXPECT_EQ(ob_update_event(ctx, leaf, u"moved", &event), 0u) << "there is one of that name";
    // Changes the token and leaves the name; here the name has the plus sign that marks events.
    EXPECT_EQ(ob_modify_event(ctx, leaf, u"+moved", u"kxm_keydown"), 1u);
    EXPECT_EQ(ob_get_event_token_id(ctx, leaf, u"moved", &found), FN_SysEvtSrch(u"kxm_keydown"));

    const OB_CLASS_KEY heir = family.key(family.heir); // whose ancestor has the script
    // The token is the result and the slot comes back through the last argument. The next line
    // goes the opposite way, from the token to that slot.
    EXPECT_EQ(ob_get_event_token_id(ctx, heir, u"key", &found), KEY_EVENT);
    EXPECT_EQ(ob_get_event_id_from_token(ctx, heir, KEY_EVENT), found);
    EXPECT_EQ(found, FIRST_SLOT + 2);
}

} // namespace
