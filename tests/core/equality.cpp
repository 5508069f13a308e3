#include "api/kxmodules.h"
#include "core/context/obcurent.h"
#include "core/values/otquery.h"
#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/script_values.h"

namespace {

enum Verdict { Unequal, Equal, Null };

Verdict verdict(uint32_t equal, uint32_t null) {
    return null ? Null : equal ? Equal : Unequal;
}

// A cell declared with a type, holding the value.
OBDATA declared(COB_THIS* ctx, uint16_t type, const char* text) {
    OBDATA cell;
    ot_init_data_node(ctx, &cell, type, ot_type_node_flags(ctx, built_in(type)));
    OBDATA value = make_value(ctx, text);
    EXPECT_TRUE(ot_set_lvalue(ctx, OB_NO_GROUP, &cell, &value, false));
    return cell;
}

TEST(Equality, OfValues) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const struct {
        uint16_t type;
        const char* a;
        const char* b;
        Verdict expected;
    } cases[] = {
        {OB_INT, "5", "5", Equal},
        {OB_INT, "5", "6", Unequal},
        {OB_INT, "null", "5", Null},
        {OB_BYTE, "1", "257", Equal},
        {OB_ULONG, "65536", "0", Unequal},
        {OB_HANDLE, "65536", "65536", Equal},
        {OB_FLOAT, "0.5", "0.25", Unequal},
        {OB_DOUBLE, "0.5", "0.50", Equal},
        {OB_LONGLONG, "-1", "-1", Equal},
        {OB_DEC, "1.5", "1.500", Equal},
        {OB_DEC, "1.5", "-1.5", Unequal},
        {OB_CHAR, "'a'", "'A'", Unequal},
        {OB_STRING, "\"abc\"", "\"abc\"", Equal},
        {OB_STRING, "\"abc\"", "\"ABC\"", Unequal},
        {OB_STRING, "null", "null", Null},
    };
    for (const auto& [type, a, b, expected] : cases) {
        OBDATA x = declared(ctx, type, a);
        OBDATA y = declared(ctx, type, b);
        uint32_t null = 7;
        const uint32_t equal = ot_is_value_eq(ctx, &x, &y, &null);
        EXPECT_EQ(verdict(equal, null), expected) << a << " and " << b;
        ot_free_out_node(ctx, &x);
        ot_free_out_node(ctx, &y);
    }
}

TEST(Equality, OfDatesAndTimesIgnoresWhatTheTypeDoesNotTell) {
    BareSession session;
    ShrDateTime a = shr_datetime_set(2024, 2, 29, 12, 30, 15, 900000);
    const struct {
        uint16_t type;
        ShrDateTime b;
        bool equal;
    } cases[] = {
        {OB_DATE, shr_datetime_set(2024, 2, 29, 1, 0, 0, 0), true},
        {OB_DATE, shr_datetime_set(2024, 3, 1, 12, 30, 15, 900000), false},
        {OB_TIME, shr_datetime_set(1900, 1, 1, 12, 30, 15, 900000), true},
        {OB_TIME, shr_datetime_set(2024, 2, 29, 12, 30, 15, 1), false},
        {OB_TIME, shr_datetime_set(2024, 2, 29, 12, 30, 16, 900000), false},
        {OB_DATETIME, a, true},
        {OB_DATETIME, shr_datetime_set(2024, 2, 29, 12, 30, 15, 0), false},
        {OB_DATETIME, shr_datetime_set(2024, 2, 28, 12, 30, 15, 900000), false},
    };
    for (const auto& [type, b, equal] : cases) {
        const OBDATA x = ob_node(&a, OB_NEW_POINTER, type);
        const OBDATA y = ob_node(&b, OB_NEW_POINTER, type);
        const OBDATA none = ob_node(uint64_t{0}, OB_NEW_POINTER, type);
        EXPECT_EQ(ot_is_node_value_eq(session.ctx, &x, &y), equal);
        EXPECT_FALSE(ot_is_node_value_eq(session.ctx, &x, &none));
        EXPECT_TRUE(ot_is_node_value_eq(session.ctx, &none, &none));
    }
}

TEST(Equality, OfArraysGoesPairByPair) {
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    const struct {
        uint16_t type;
        const char* a;
        const char* b;
        Verdict expected;
    } cases[] = {
        {OB_ANY, "{}", "{}", Equal},
        {OB_ANY, "{\"a\" 5}", "{\"a\" 5}", Equal},
        {OB_ANY, "{\"a\" 5}", "{\"a\" \"a\"}", Unequal},
        {OB_ANY, "{5 \"a\"}", "{\"a\" 5}", Unequal},
        {OB_ANY, "{{1 2} 3}", "{{1 2} 3}", Equal},
        {OB_ANY, "{{1 2} 3}", "{{1 4} 3}", Unequal},
        {OB_ANY, "{{1}}", "{1}", Unequal},
        {OB_LONG, "{1 2}", "{1 2 3}", Unequal},
        {OB_LONG, "{1 null}", "{1 2}", Null},
        {OB_LONG, "{1 null}", "{2 2}", Unequal},
        {OB_STRING, "{\"a\" \"b\"}", "{\"a\" \"b\"}", Equal},
    };
    for (const auto& [type, a, b, expected] : cases) {
        OB_NARRAY* x = make_array(ctx, type, a);
        OB_NARRAY* y = make_array(ctx, type, b);
        uint32_t null = 7;
        const uint32_t equal = ot_is_array_eq(ctx, x, y, &null);
        EXPECT_EQ(verdict(equal, null), expected) << a << " and " << b;
        EXPECT_EQ(show(ctx, x), a);
        EXPECT_FALSE(ot_is_array_eq(ctx, x, nullptr, &null));
        ob_free_array_nodes(ctx, x);
        ob_free_array_nodes(ctx, y);
    }
}

// An instance that has fields and nothing else.
struct Record final : OB_OBJECT {
    std::vector<OBDATA> fields;

    explicit Record(std::vector<OBDATA> values) : fields(std::move(values)) {}
    int32_t getFieldCount(uint32_t* out) override {
        *out = static_cast<uint32_t>(fields.size());
        return KX_OK;
    }
    int32_t getProperty(uint32_t index, OBDATA* out) override {
        *out = fields[index];
        return KX_OK;
    }
};

TEST(Equality, OfInstancesIsByIdentityUnlessTheyAreStructures) {
    BareSession session;
    const OBDATA five = ob_node(5, OB_NEW_LONG, OB_LONG);
    const OBDATA word = ob_node(5, OB_NEW_WORD, OB_INT);
    const OBDATA nothing = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_LONG);
    Record a({five, five});
    Record same({five, five});
    Record other_type({five, word});
    Record longer({five, five, five});
    Record with_null({five, nothing});
    const struct {
        Record* b;
        Verdict as_structure;
    } cases[] = {{&a, Equal},        {&same, Equal},     {&other_type, Unequal},
                 {&longer, Unequal}, {&with_null, Null}, {nullptr, Unequal}};
    for (const auto& [b, as_structure] : cases) {
        constexpr uint16_t STRUCTURE = ob_with_subkind(OB_NEW_POINTER, OB_CLASS_AUTOMATIC);
        const auto compare = [&](uint16_t flags) {
            const OBDATA x = ob_node(static_cast<OB_OBJECT*>(&a), flags, classes::structure);
            const OBDATA y = ob_node(static_cast<OB_OBJECT*>(b), flags, classes::structure);
            uint32_t null = 7;
            const uint32_t equal = ot_is_value_eq(session.ctx, &x, &y, &null);
            return verdict(equal, null);
        };
        EXPECT_EQ(compare(OB_NEW_POINTER), b == &a ? Equal : Unequal);
        EXPECT_EQ(compare(STRUCTURE), as_structure);
    }
}

class VariableAccess : public testing::Test {
protected:
    BareSession session;
    COB_THIS* const ctx = session.ctx;
    OB_GROUP* const group = session.make_group(u"g");

    uint32_t declare(LookSymTable* table, const char16_t* name, uint16_t type) {
        uint32_t error;
        const uint32_t id =
            ob_var_declare(ctx, table, name, ot_type_node_flags(ctx, built_in(type)), 0, type, &error);
        EXPECT_NE(id, OB_NO_ID);
        return id;
    }
    void put_array(OBDATA* cell, const char* values) {
        OBDATA array = ob_node(make_array(ctx, OB_LONG, values, true), OB_NEW_ARRAY, OB_LONG);
        cell->flags = OB_NEW_ARRAY;
        EXPECT_TRUE(ot_set_lvalue(ctx, group->id, cell, &array, false));
    }
};

TEST_F(VariableAccess, OfGroupsAreReadAndWrittenByIndex) {
    const uint32_t text = declare(&group->shared, u"text", OB_STRING);
    const uint32_t list = declare(&group->shared, u"list", OB_LONG);
    OBDATA value = make_value(ctx, "\"new\"");
    EXPECT_EQ(ot_set_shared_var(ctx, group->id, text, &value), 1u);
    EXPECT_EQ(show(ctx, *ot_get_shared_var(ctx, group->id, text)), "\"new\"");

    put_array(ot_get_shared_var(ctx, group->id, list), "{1 2 3}");
    value = make_value(ctx, "7");
    EXPECT_EQ(ot_set_shared_array_item(ctx, group->id, list, 1, &value), 1u);
    EXPECT_EQ(ot_set_shared_array_item(ctx, group->id, list, 0, &value), 0u);
    EXPECT_EQ(ot_set_shared_array_item(ctx, group->id, list, 4, &value), 0u);
    EXPECT_EQ(ot_set_shared_array_item(ctx, group->id, text, 1, &value), 0u) << "no array";
    EXPECT_EQ(show(ctx, *ot_get_shared_var(ctx, group->id, list)), "{7 2 3}");

    EXPECT_EQ(ot_set_shared_var(ctx, OB_NO_GROUP, text, &value), 0u);
    EXPECT_EQ(ot_set_shared_var(ctx, group->id, 99, &value), 0u);
    EXPECT_EQ(ot_set_local_var(ctx, 0, &value), 0u) << "no routine is open";
    ob_looksym_free_var_data(ctx, &group->shared);
}

TEST_F(VariableAccess, PassedByReferenceAreWrittenThrough) {
    const uint32_t callers = declare(&group->shared, u"callers", OB_LONG);
    OB_ROUTINE_ENTRY routine{};
    ob_init_looksym(ctx, &routine.variables, 8, 16, 50, group->subpool);
    const uint32_t argument = declare(&routine.variables, u"argument", OB_LONG);
    OB_REFPAK* packet = ot_build_simple_refpak(ctx, ot_get_shared_var(ctx, group->id, callers), group->id);
    OBDATA* cell = &ob_looksym_entry(&routine.variables, argument)->node;
    cell->packet = packet;
    cell->flags = OB_NEW_POINTER | OB_REF_PACKET;

    ctx->curr_routine = &routine;
    OBDATA value = make_value(ctx, "7");
    EXPECT_EQ(ot_set_local_var(ctx, argument, &value), 1u);
    EXPECT_EQ(show(ctx, *ot_get_shared_var(ctx, group->id, callers)), "7");
    EXPECT_EQ(cell->packet, packet);
    ctx->curr_routine = nullptr;
    ot_free_refpak(ctx, packet);
}

} // namespace
