// Properties of classes and their members, and the entry that keeps them.
#include "api/kxtools.h"
#include "classes/sources/obproperty.h"
#include "classes/types/obfield.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obloader.h"
#include "kx_errors.h"
#include "support/source_library.h"

namespace {

// Writes each property down as "name=value " in the order of arrival. One collector can go through
// several queries, and its text then shows their order too.
struct Collected final : OB_PROPERTY_COLLECTOR {
    std::u16string pairs;

    int32_t add(ShrString* name, ShrString* value) override {
        const char16_t* texts[2];
        name->getText(&texts[0]);
        value->getText(&texts[1]);
        pairs += texts[0] + std::u16string(u"=") + texts[1] + u' ';
        return 0;
    }
};

// n_heir only gives the inherited size another starting value, while own is a new field. That
// makes it possible to tell properties of an inherited field from those of a field declared in the
// heir.
class Properties : public SourceLibrary {
protected:
    void SetUp() override {
        compile({{u"n_base.udo", "global type n_base from nonvisualobject\n"
                                 "long first\nlong size\nend type\n"},
                 {u"n_heir.udo", "global type n_heir from n_base\n"
                                 "long size = 3\nlong own\nend type\n"}});
    }

    uint16_t handle(const char16_t* name) const { return ob_key_type(key(name)); }
    // The id belongs to the symbol table of this one class. The same number can mean another field
    // in an ancestor or heir.
    uint32_t field(const char16_t* type, const char16_t* name) const {
        return ob_looksym_reference(ctx, ob_get_field_symtab(ctx, group(type), handle(type)), name);
    }

    // Puts one property with the same value in each of four places: the class, its field size,
    // routine 4 and argument 1 of that routine. The sources declare no routine, so 4 and 1 serve
    // just as keys. Nothing reaches the library before the group is saved.
    void describe(const char16_t* name, const char16_t* value) {
        OB_GROUP* in = group(name);
        ob_create_class_properties(ctx, in, handle(name))->properties.add(u"class", value);
        ob_create_field_properties(ctx, in, handle(name), field(name, u"size"))
            ->properties.add(u"field", value);
        ob_create_routine_properties(ctx, in, handle(name), 4)->properties.add(u"routine", value);
        ob_create_routine_arg_properties(ctx, in, handle(name), 4, 1)->properties.add(u"argument", value);
    }

    // A missing property counts as "none", so passing that value checks that all four are gone.
    void expect_described(OB_CLASS_KEY type, uint32_t size, std::u16string_view value) {
        for (const char16_t* found :
             {ob_get_class_property(ctx, type, u"class"), ob_get_field_property(ctx, type, size, u"field"),
              ob_get_routine_property(ctx, type, 4, u"routine"),
              ob_get_routine_arg_property(ctx, type, 4, 1, u"argument")})
            EXPECT_EQ(found ? found : u"none", value);
    }

    // Replaces the stored entry behind the engine's back. With no bytes it writes an entry of
    // length zero.
    void put(const Bytes& bytes) {
        write(ctx, u"n_base.prp", [&] {
            if (!bytes.empty())
                ob_write(ctx, bytes.data(), static_cast<uint32_t>(bytes.size()));
        });
    }
};

TEST_F(Properties, OutliveSavesThatDontTouchThem) {
    const uint32_t size = field(u"n_base", u"size");
    describe(u"n_base", u"b");
    save_and_unload(u"n_base");
    const Bytes stored = read(u"n_base.prp");
    // Saved again before anybody has asked for a property. What was never loaded must not be lost.
    save_and_unload(u"n_base");
    expect_described(key(u"n_base"), size, u"b");
    // The case of a property name counts, unlike that of class names and variables.
    EXPECT_EQ(ob_get_class_property(ctx, key(u"n_base"), u"CLASS"), nullptr);
    EXPECT_EQ(ob_get_routine_arg_property(ctx, key(u"n_base"), 4, 0, u"argument"), nullptr);
    save_and_unload(u"n_base");
    EXPECT_EQ(read(u"n_base.prp"), stored);

    // The first thing done with them is to add one.
    ob_create_class_properties(ctx, group(u"n_base"), handle(u"n_base"))->properties.add(u"class", u"second");
    // The add came before any read, so it had to bring in the stored properties first. Otherwise
    // this save would leave only "second".
    save_and_unload(u"n_base");
    expect_described(key(u"n_base"), size, u"b");
    Collected all;
    // Adding under a name already in use keeps both. A single lookup gives the first, hence "b"
    // above, and the set gives both in order.
    EXPECT_EQ(ob_get_class_property_set(ctx, key(u"n_base"), &all), 0);
    EXPECT_EQ(all.pairs, u"class=b class=second ");

    // Compiling the class from its source drops its properties, and their entry leaves the library
    // with them.
    EXPECT_EQ(ob_compile_lib_entry(ctx, library(), u"n_base.udo", true), OB_COMPILE_DONE);
    expect_described(key(u"n_base"), size, u"none");
    EXPECT_EQ(std::ranges::count(entries(), u"n_base.prp"), 0);
}

TEST_F(Properties, FollowTheirGroupWithItsSources) {
    describe(u"n_base", u"b");
    save_and_unload(u"n_base");
    LibraryFile other;
    ASSERT_EQ(ob_group_save(ctx, group(u"n_base")->id, other.path(), nullptr), 1u);
    EXPECT_EQ(other.read(u"n_base.prp"), read(u"n_base.prp"));
    // Unloads what nobody has locked, so the part below works on a group freshly read from the
    // library.
    ob_clear_unlocked_groups(ctx);

    const uint32_t id = group(u"n_base")->id;
    ASSERT_EQ(ob_rename_group(ctx, id, u"n_new"), 1u);
    // Saves under the new name into the same library. The entries of the old name are still there
    // to compare with.
    ASSERT_EQ(ob_group_save(ctx, id, library(), nullptr), 1u);
    EXPECT_EQ(read(u"n_new.prp"), read(u"n_base.prp"));
    EXPECT_EQ(read(u"n_new.sru"), read(u"n_base.sru"));
}

TEST_F(Properties, ClassesOfOneNameInTwoNamespacesHaveTheirOwn) {
    for (const char* space : {"a", "b"}) {
        const std::string head = std::string("namespace ") + space + "\nend namespace\n";
        compile({{shr_from_utf8(space) + u"::n_x.udo",
                  head + "global type n_x from nonvisualobject\nend type\n"}});
    }
    OB_GROUP* described = group(u"a::n_x");
    ob_create_class_properties(ctx, described, handle(u"a::n_x"))->properties.add(u"class", u"a");
    // Only a::n_x gets a stored entry. Were it found by the short name alone, b::n_x would read
    // "a" as well.
    save_and_unload(u"a::n_x");
    const auto property = [this](const char16_t* name) {
        const char16_t* found = ob_get_class_property(ctx, key(name), u"class");
        return std::u16string(found ? found : u"none");
    };
    EXPECT_EQ(property(u"a::n_x"), u"a");
    EXPECT_EQ(property(u"b::n_x"), u"none");
}

TEST_F(Properties, AreCollectedFromTheAncestorDown) {
    describe(u"n_base", u"b");
    describe(u"n_heir", u"h");
    const OB_CLASS_KEY heir = key(u"n_heir");
    // If the ancestor were asked with the heir's id, the query for own would bring the property of
    // size. The expected text has field=b and field=h just once, from the query for size.
    ASSERT_EQ(field(u"n_heir", u"own"), field(u"n_base", u"size")); // one id, two fields
    Collected all;
    EXPECT_EQ(ob_get_class_property_set(ctx, heir, &all), 0);
    EXPECT_EQ(ob_get_field_property_set(ctx, heir, field(u"n_heir", u"size"), &all), 0);
    EXPECT_EQ(ob_get_field_property_set(ctx, heir, field(u"n_heir", u"own"), &all), 0);
    EXPECT_EQ(ob_get_routine_property_set(ctx, heir, 4, &all), 0);
    EXPECT_EQ(ob_get_routine_arg_property_set(ctx, heir, 4, 1, &all), 0);
    EXPECT_EQ(all.pairs, u"class=b class=h field=b field=h routine=b routine=h argument=b argument=h ");
    // Without a collector, or with a key that names no class, the query fails and doesn't merely
    // give an empty set.
    EXPECT_EQ(ob_get_class_property_set(ctx, heir, nullptr), KX_FAIL);
    EXPECT_EQ(ob_get_class_property_set(ctx, ob_class_key(ob_key_group(heir), OB_NO_CLASS), &all), KX_FAIL);
}

TEST_F(Properties, HaveTheirStoredForm) {
    ob_create_routine_arg_properties(ctx, group(u"n_base"), 0x8007, 5, 2)->properties.add(u"a", u"b");
    // Field 9 gets no property, yet a record for it is expected in the stored entry.
    ob_create_field_properties(ctx, group(u"n_base"), 0x8007, 9);
    save_and_unload(u"n_base");
    const std::string pool = "1800000000000000200020002000200020002000200000006100000062000000";
    const std::string type = "01000000078000000000";
    const std::string routine = "01000000050000000000";
    const std::string argument = "0100000002000000010000001000000014000000";
    const std::string member = "010000000900000000000000";
    // The whole entry is compared, so a change in its layout fails here even if it could still be
    // read back.
    EXPECT_EQ(read(u"n_base.prp"), from_hex(pool + type + routine + argument + member));
}

TEST_F(Properties, DamagedEntriesAreRefusedAndKept) {
    describe(u"n_base", u"b");
    save_and_unload(u"n_base");
    const Bytes sound = read(u"n_base.prp");
    // Loaded before the blocks are counted; otherwise the group's own memory would look like a
    // leak.
    OB_GROUP* base = group(u"n_base");
    const uint16_t type = handle(u"n_base");
    const uint32_t blocks = shr_get_memory_stats(ob_group_heap()).blocks;
    std::vector<Bytes> damaged;
    // Makes each shortened form of the entry, from no bytes at all to all but the last one.
    for (auto end = sound.begin(); end != sound.end(); ++end)
        damaged.emplace_back(sound.begin(), end);
    damaged.push_back(sound);
    damaged.back().end()[-2] = 1; // the last value lies outside the pool
    for (const Bytes& bytes : damaged) {
        put(bytes);
        ASSERT_EQ(ob_create_class_properties(ctx, base, type), nullptr) << bytes.size();
        // A refused entry must give back whatever had been allocated before the damage was
        // noticed.
        ASSERT_EQ(shr_get_memory_stats(ob_group_heap()).blocks, blocks);
    }
    // Saving after a refusal must leave the stored bytes alone and not put an empty set in their
    // place.
    save_and_unload(u"n_base");
    EXPECT_EQ(read(u"n_base.prp"), damaged.back());
    // With the sound bytes back the properties are found again, so an earlier refusal isn't
    // remembered.
    put(sound);
    expect_described(key(u"n_base"), field(u"n_base", u"size"), u"b");
}

} // namespace
