/*
 * Declares enumerations by hand in the group w_paint and checks how their values are numbered,
 * listed, looked up and told from other types. A test passes names and optional explicit values to
 * declare, which takes them through the engine's declaration steps and returns the type's handle.
 * That handle then goes to list or straight to the engine's queries. The context and group are
 * shared within a test, so a name declared earlier in it affects later lookups. Stored values have
 * 16 bits and come back sign-extended to 32.
 */
#include "core/context/obmemory.h"
#include "numbers/classes.h"
#include "support/type_library.h"

#include <map>

namespace {

class Enums : public ::testing::Test {
protected:
    TypeLibrary session{TypeLibrary::ENUM_VALUES};
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = session.make_group(u"w_paint");

    // With is_explicit false, the number comes from the position among the entries and value stays
    // 0.
    struct Value {
        const char16_t* name;
        bool is_explicit = false;
        uint16_t value = 0;
    };
    // The steps have a fixed order: the name gets a handle, the type is opened under it, the
    // entries are added one by one, and the last call closes the declaration. Entry order matters,
    // since it gives the numbers.
    uint16_t declare(const char16_t* name, std::initializer_list<Value> values) {
        const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_ENUM};
        uint32_t status;
        const uint16_t handle = ob_type_declare(ctx, group, &declaration, &status);
        ob_type_init_process(ctx, group, handle, true);
        for (const Value& value : values)
            EXPECT_EQ(ob_enum_entry_decl(ctx, group, handle, value.name, value.is_explicit, value.value), 1u);
        ob_enum_decl_process(ctx, group, handle);
        return handle;
    }

    std::vector<std::pair<std::u16string, int32_t>> list(uint16_t handle) {
        // Not initialized here, so the query has to write it for a type without values too; the
        // loop below relies on that.
        uint32_t count;
        OB_ENUM_INFO* info = ob_get_type_enum_info(ctx, group, handle, &count);
        std::vector<std::pair<std::u16string, int32_t>> values;
        for (uint32_t i = 0; i < count; ++i)
            values.emplace_back(info[i].name, info[i].value);
        // The array belongs to the caller. The names are copied into strings before it goes.
        ob_free_memory(ctx, info);
        return values;
    }
    using List = std::vector<std::pair<std::u16string, int32_t>>;
};

TEST_F(Enums, AreNumberedByPositionAndListedByName) {
    EXPECT_EQ(list(declare(u"border", {{u"thick"}, {u"None"}, {u"raised"}})),
              (List{{u"None", 1}, {u"raised", 2}, {u"thick", 0}}));
    // An explicit value doesn't change what the next one counts from.
    const uint16_t handle = declare(u"shade", {{u"grey", true, 5}, {u"black"}, {u"clear", true, 0xFFFF}});
    // Black is 1 from its position, not 6 from following grey = 5. The 16 bits 0xFFFF given for
    // clear are listed as -1, while the lookup by value below takes them unsigned.
    EXPECT_EQ(list(handle), (List{{u"black", 1}, {u"clear", -1}, {u"grey", 5}}));
    EXPECT_EQ(std::u16string_view(ob_get_enum_value_name(ctx, group, handle, 0xFFFF)), u"clear");
    EXPECT_EQ(ob_get_enum_value_name(ctx, group, handle, 6), nullptr);

    // A second declaration replaces the values: black and clear are gone, and grey falls from 5 to
    // its position, 0. An empty one leaves none.
    EXPECT_EQ(list(declare(u"shade", {{u"grey"}})), (List{{u"grey", 0}})); // declared again
    EXPECT_EQ(list(declare(u"shade", {})), List());
}

TEST_F(Enums, ValuesAreFoundByNameInTheGroupThenAmongTheSystemTypes) {
    const uint16_t mood = declare(u"mood", {{u"calm", true, 0xFFFE}, {u"clicked"}});
    struct Found {
        uint32_t known = 0;
        int32_t value = 0;
        uint16_t handle = 0;
        uint16_t group = 0;
        bool operator==(const Found&) const = default;
    };
    // Gathers all that one lookup reports, so that a single comparison covers value, type and
    // group. For calm, 0xFFFE arrives as -2.
    const auto find = [&](const char16_t* name) {
        Found found;
        found.known = ob_enum_reference(ctx, group, name, &found.value, &found.handle, &found.group);
        return found;
    };
    EXPECT_EQ(find(u"calm"), (Found{1, -2, mood, group->id}));
    EXPECT_EQ(find(u"clicked"), (Found{1, 1, mood, group->id}));
    EXPECT_EQ(find(u"datastore"), (Found{1, 17, system_types::OBJECT, ctx->sys_group_id}));
    EXPECT_EQ(find(u"angry").known, 0u);

    // The name of two enumerations leads to the later one; each keeps its own value.
    const uint16_t sea = declare(u"sea", {{u"rough"}, {u"calm"}});
    EXPECT_EQ(find(u"calm"), (Found{1, 1, sea, group->id}));
    EXPECT_EQ(std::u16string_view(ob_get_enum_value_name(ctx, group, mood, 0xFFFE)), u"calm");
}

TEST_F(Enums, AreToldFromOtherTypes) {
    const uint16_t mood = declare(u"mood", {{u"calm"}});
    const uint16_t window = session.declare_class(group, u"w_paint", classes::window);
    EXPECT_TRUE(ob_is_type_enum(ctx, group, mood));
    EXPECT_TRUE(ob_is_type_enum(ctx, group, system_types::TRIGEVENT));
    // A class of the group, a system class, a plain type and no class at all: each has to give an
    // empty list as well as a plain no.
    for (const uint16_t type : {window, uint16_t{classes::window}, uint16_t{OB_INT}, OB_NO_CLASS}) {
        EXPECT_FALSE(ob_is_type_enum(ctx, group, type)) << type;
        EXPECT_EQ(list(type), List()) << type;
    }
    // Neither can take the other's name.
    uint32_t status = 0;
    OB_TYPE_DECLARATION declaration = {u"mood", OB_HANDLE_GROUP, OB_TYPE_CLASS, classes::window};
    EXPECT_EQ(ob_type_declare(ctx, group, &declaration, &status), OB_NO_CLASS);
    EXPECT_EQ(status, 1u);
    declaration = {u"w_paint", OB_HANDLE_GROUP, OB_TYPE_ENUM};
    EXPECT_EQ(ob_type_declare(ctx, group, &declaration, &status), OB_NO_CLASS);
    // The refused class declaration has not touched the values of mood.
    EXPECT_EQ(list(mood), (List{{u"calm", 0}}));
}

} // namespace
