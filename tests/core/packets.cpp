/*
 * Stores values through packets that stand for a variable, a field of an instance or an item of an
 * array field, and reads the target back as text. A packet for a field or an item can carry a
 * callback, which is told of a store and whose answer the store returns. Such a packet also keeps
 * its instance, so it has to be freed before the fixture ends, which checks that no instance is
 * left. The remaining tests cover conversion, refusal, an instance destroyed under its packet, and
 * the end of packets among the arguments of a call.
 */
#include "api/kxmodules.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "engine/errors/rterror.h"
#include "support/bare_session.h"
#include "support/plain_instance.h"
#include "support/typed_values.h"

namespace {

int updates;
// The answer names the place that was told: field 0 gives 100, and item 4 of field 1 gives 100 +
// 10 + 4 = 114.
int32_t count_update(COB_THIS*, OB_OBJECT*, uint32_t field, uint32_t item) {
    ++updates;
    return static_cast<int32_t>(100 + field * 10 + item);
}

// The cast holds only for packets of a field or an item, so the test below skips the packet of a
// variable.
OB_UPDATE_CALLBACK& tells(OB_REFPAK* packet) {
    return static_cast<OB_MEMBER_REFPAK*>(packet)->update;
}

class Packets : public ::testing::Test {
protected:
    BareSession session;
    COB_THIS* ctx = session.ctx;

    // The body runs before `session` is destroyed, so a test has to let go of its instances itself
    // and can't leave them to the end of the session.
    ~Packets() override { EXPECT_EQ(PlainInstance::alive, 0); }

    OB_NARRAY* array_of(uint16_t type) {
        return ot_array_create_unbounded(ctx, ob_class_key(OB_NO_GROUP, type), 0);
    }
};

// Each store of the family, into a variable, a field and an item of an array field.
TEST_F(Packets, EveryStoreReachesEveryKindOfTargetAndTellsItOnce) {
    const auto day = [this] {
        return date(ctx, OB_DATE, 2024, 2, 29).datetime;
    };
    const ShrDecimal third = shr_dec_from_double(0.333);
    // Some values are wider than their target: an integer keeps the low 16 bits of 0xFFFF1234,
    // which are 0x1234 or 4660, and a byte keeps 255 of 0x1FF. For OB_ANY the expected text shows
    // the type that the value brought along.
    const struct {
        uint16_t type;
        std::function<int32_t(OB_REFPAK*, uint32_t null)> assign;
        const char* expected;
    } stores[] = {
        {OB_INT, [&](auto* to, auto null) { return ot_assign_ref_int(ctx, to, 0xFFFF1234, null); },
         "integer 4660"},
        {OB_UINT, [&](auto* to, auto null) { return ot_assign_ref_uint(ctx, to, 65535, null); },
         "unsignedinteger 65535"},
        {OB_BYTE, [&](auto* to, auto null) { return ot_assign_ref_byte(ctx, to, 0x1FF, null); }, "byte 255"},
        {OB_BOOL, [&](auto* to, auto null) { return ot_assign_ref_bool(ctx, to, 1, null); }, "boolean 1"},
        {OB_CHAR, [&](auto* to, auto null) { return ot_assign_ref_char(ctx, to, 'x', null); }, "character x"},
        {OB_LONG, [&](auto* to, auto null) { return ot_assign_ref_long(ctx, to, -5u, null); }, "long -5"},
        {OB_ULONG, [&](auto* to, auto null) { return ot_assign_ref_ulong(ctx, to, -5u, null); },
         "unsignedlong 4294967291"},
        {OB_HANDLE, [&](auto* to, auto null) { return ot_assign_ref_longptr(ctx, to, 0x123456789, null); },
         "longptr 4886718345"},
        {OB_FLOAT, [&](auto* to, auto null) { return ot_assign_ref_float(ctx, to, 0.5f, null); },
         "real 0.500000"},
        {OB_DOUBLE, [&](auto* to, auto null) { return ot_assign_ref_double(ctx, to, 0.5, null); },
         "double 0.500000"},
        {OB_LONGLONG, [&](auto* to, auto null) { return ot_assign_ref_longlong(ctx, to, -5, null); },
         "longlong -5"},
        {OB_DEC, [&](auto* to, auto null) { return ot_assign_ref_dec(ctx, to, &third, null); },
         "decimal 0.333"},
        {OB_STRING,
         [&](auto* to, auto null) { return ot_assign_ref_string(ctx, to, text(ctx, u"abc").text, null); },
         "string abc"},
        {OB_DATE, [&](auto* to, auto null) { return ot_assign_ref_date(ctx, to, day(), null); },
         "date 2024-2-29"},
        {OB_TIME, [&](auto* to, auto null) { return ot_assign_ref_time(ctx, to, day(), null); },
         "time 2024-2-29"},
        {OB_DATETIME, [&](auto* to, auto null) { return ot_assign_ref_datetime(ctx, to, day(), null); },
         "datetime 2024-2-29"},
        {OB_BINARY,
         [&](auto* to, auto null) { return ot_assign_ref_blob(ctx, to, blob(ctx, "abc").blob, null); },
         "blob abc"},
        {OB_ANY, [&](auto* to, auto null) { return ot_assign_ref_enum(ctx, to, 3, null, OB_BOOL); },
         "boolean 3"},
        {OB_ANY,
         [&](auto* to, auto null) { return ot_assign_ref_array(ctx, to, array_of(OB_LONG), null, 0); },
         "long []"},
        {OB_ANY,
         [&](auto* to, auto null) {
             // This store has no null flag, so the value has to be null itself.
             OBDATA value = null ? null_value(OB_STRING) : text(ctx, u"abc");
             return ot_assign_ref_any(ctx, to, &value);
         },
         "string abc"},
    };
    for (const auto& [type, assign, expected] : stores) {
        auto* instance = new PlainInstance(ctx, {type, OB_VOID});
        // Field 1 becomes an array of the type under test, still empty when item 4 is written.
        instance->fields[1] = ob_node(array_of(type), OB_NEW_ARRAY, type);
        OBDATA variable = instance->fields[0];

        OB_REFPAK* packets[] = {ot_build_simple_refpak(ctx, &variable, 7),
                                ot_build_field_refpak(ctx, 7, instance, 0, true),
                                ot_build_field_item_refpak(ctx, 7, instance, 1, 4)};
        const int32_t results[] = {1, 100, 114};
        for (uint32_t kind = 0; kind < 3; ++kind) {
            // The packet of a variable has no callback, hence its result of 1 and the count of 0;
            // the others are told twice, once for the value and once for null.
            if (kind)
                tells(packets[kind]) = count_update;
            updates = 0;
            EXPECT_EQ(assign(packets[kind], 0), results[kind]) << expected;
            EXPECT_EQ(tell(*ot_packet_cell(ctx, packets[kind])), expected);
            EXPECT_EQ(assign(packets[kind], 1), results[kind]) << expected;
            EXPECT_TRUE(ot_packet_cell(ctx, packets[kind])->is_null()) << expected;
            EXPECT_EQ(updates, kind ? 2 : 0) << expected;
            EXPECT_EQ(packets[kind]->group, OB_NO_GROUP);
        }
        ot_free_out_node(ctx, &variable);
        for (OB_REFPAK* packet : packets)
            ot_free_refpak(ctx, packet); // the last one lets the instance go
    }
    EXPECT_EQ(rt_pending_error(ctx), 0u);
}

TEST_F(Packets, ConvertToTheTargetsType) {
    auto* instance = new PlainInstance(ctx, {OB_DEC});
    // Two places after the point, as in dec{2}: 1.005 is stored as 1.01, and the integer 7 as
    // 7.00.
    instance->fields[0].flags = ob_with_subkind(instance->fields[0].flags, 2);
    OB_REFPAK* packet = ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, false);
    EXPECT_EQ(tells(packet), nullptr);
    const ShrDecimal value = shr_dec_from_double(1.005);
    EXPECT_EQ(ot_assign_ref_dec(ctx, packet, &value, 0), 1);
    EXPECT_EQ(tell(instance->fields[0]), "decimal 1.01");
    EXPECT_EQ(shr_dec_compare(value, shr_dec_from_double(1.005)), 0) << "rounded is the copy";
    EXPECT_EQ(ot_assign_ref_int(ctx, packet, 7, 0), 1);
    EXPECT_EQ(tell(instance->fields[0]), "decimal 7.00");

    ot_free_refpak(ctx, packet);
}

// Nothing is told, the target is as it was, and what was handed over isn't lost.
TEST_F(Packets, RefuseWhatTheTargetCannotHold) {
    auto* instance = new PlainInstance(ctx, {OB_DATE});
    OB_REFPAK* day = ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, true);
    tells(day) = count_update;
    updates = 0;
    // `abc` is no date, so the store fails with the field still empty and the callback not run.
    EXPECT_EQ(ot_assign_ref_string(ctx, day, text(ctx, u"abc").text, 0), 0);
    EXPECT_NE(rt_pending_error(ctx), 0u);
    EXPECT_EQ(instance->fields[0].data, nullptr);
    EXPECT_EQ(updates, 0);
    ot_free_refpak(ctx, day);
}

TEST_F(Packets, OutliveTheirInstance) {
    auto* instance = new PlainInstance(ctx, {OB_LONG});
    OB_REFPAK* packet = ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, true);
    EXPECT_EQ(instance->rootCount(), 1u);
    // Destroyed although the packet is a root. The packet then gives an error and no cell instead
    // of an old address, and freeing it lets the instance go.
    instance->destroy(false, false);
    EXPECT_EQ(ot_assign_ref_long(ctx, packet, 5, 0), 0);
    EXPECT_EQ(rt_pending_error(ctx), 20502u);
    EXPECT_EQ(ot_packet_cell(ctx, packet), nullptr);
    ot_free_refpak(ctx, packet);

    EXPECT_EQ(ot_build_field_refpak(ctx, OB_NO_GROUP, nullptr, 0, true), nullptr);
    EXPECT_EQ(ot_get_field_item_lv(ctx, nullptr, 0, 0), nullptr);
}

TEST_F(Packets, AreEndedWithTheArgumentsOfAnInvocation) {
    auto* instance = new PlainInstance(ctx, {OB_LONG});
    OB_NARRAY* arguments = array_of(OB_ANY);
    const OBDATA values[] = {
        ob_node(ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, true), OB_REF_PACKET, OB_LONG),
        text(ctx, u"owned"),
        text(ctx, u"someone else's"),
    };
    for (uint32_t i = 0; i < 3; ++i)
        *ot_array_index(ctx, arguments, i) = values[i];
    // One mode for each argument: 2 and 3 have it freed, 1 leaves it to its owner, which is why
    // the last text is freed by hand below.
    const uint16_t modes[] = {2, 3, 1};
    EXPECT_EQ(ot_free_inv_meth_args(ctx, &arguments, modes), 1u);
    EXPECT_EQ(arguments, nullptr);
    // The packet was all that kept the instance, so a count of 0 shows that it was ended with the
    // arguments.
    EXPECT_EQ(PlainInstance::alive, 0);
    ob_free_memory(ctx, values[2].data);

    EXPECT_EQ(ot_free_inv_meth_args(ctx, &arguments, nullptr), 0u);
    EXPECT_EQ(rt_pending_error(ctx), 20502u);
}

} // namespace
