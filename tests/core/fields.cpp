#include "api/kxmodules.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "numbers/classes.h"
#include "support/bare_session.h"
#include "support/plain_instance.h"
#include "support/typed_values.h"

namespace {

// Shows what a setter hands to the instance.
class RecordingInstance : public OB_OBJECT {
public:
    OBDATA last = {};
    int32_t setProperty(uint32_t, OBDATA* value) override {
        last = *value;
        return KX_OK;
    }
};

TEST(Fields, AreSetWithTheFlagsOfTheirKind) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    RecordingInstance instance;
    int object;
    OB_NARRAY array;
    const struct {
        int32_t result;
        OBDATA handed; // read before the next row's setter runs
        uint64_t value;
        uint16_t flags;
        uint16_t type;
    } rows[] = {
        {ob_set_int_field(ctx, &instance, 0, -1), instance.last, 0xFFFF, 0x0500, OB_INT},
        {ob_set_uint_field(ctx, &instance, 0, 0x12345), instance.last, 0x2345, 0x0500, OB_UINT},
        {ob_set_long_field(ctx, &instance, 0, -1), instance.last, 0xFFFFFFFF, 0x1D00, OB_LONG},
        {ob_set_ulong_field(ctx, &instance, 0, 7), instance.last, 7, 0x1D00, OB_ULONG},
        {ob_set_float_field(ctx, &instance, 0, 1.0f), instance.last, 0x3F800000, 0x0900, OB_FLOAT},
        {ob_set_longptr_field(ctx, &instance, 0, UINTPTR_MAX), instance.last, UINT64_MAX, 0x1900, OB_HANDLE},
        {ob_set_ptr_field(ctx, &instance, 0, &object), instance.last, reinterpret_cast<uint64_t>(&object),
         0x0C00, OB_VOID},
        {ob_set_ptr_field(ctx, &instance, 0, nullptr), instance.last, 0, 0x0C01, OB_VOID},
        {ob_set_array_field(ctx, &instance, 0, &array), instance.last, reinterpret_cast<uint64_t>(&array),
         0x2D00, OB_VOID},
    };
    for (const auto& [result, handed, value, flags, type] : rows) {
        EXPECT_EQ(result, KX_OK);
        EXPECT_EQ(handed.value, value);
        EXPECT_EQ(handed.flags, flags);
        EXPECT_EQ(handed.type, type);
    }
}

TEST(Fields, AreReadInTheWidthOfTheGetter) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    auto* instance =
        new PlainInstance(ctx, {OB_INT, OB_LONG, OB_HANDLE, OB_FLOAT, OB_STRING, classes::korvobject});
    ob_set_int_field(ctx, instance, 0, -1);
    EXPECT_EQ(ob_get_int_field(ctx, instance, 0), -1);
    EXPECT_EQ(ob_get_uint_field(ctx, instance, 0), 65535u);
    EXPECT_EQ(ob_get_byte_field(ctx, instance, 0), 255u);
    ob_set_long_field(ctx, instance, 1, -2);
    EXPECT_EQ(ob_get_long_field(ctx, instance, 1), -2);
    EXPECT_EQ(ob_get_ulong_field(ctx, instance, 1), 0xFFFFFFFEu);
    ob_set_longptr_field(ctx, instance, 2, 0x123456789ABC);
    EXPECT_EQ(ob_get_longptr_field(ctx, instance, 2), 0x123456789ABCu);
    ob_set_float_field(ctx, instance, 3, 0.5f);
    float real = 0;
    ob_get_float_field(ctx, instance, 3, &real);
    EXPECT_EQ(real, 0.5f);

    ob_set_ptr_field(ctx, instance, 4, ob_dup_string(ctx, u"abc"));
    EXPECT_EQ(tell(instance->fields[4]), "string abc");
    EXPECT_EQ(ob_get_ptr_field(ctx, instance, 4), ob_get_field_data(ctx, instance, 4)->data);
    ob_set_ptr_field(ctx, instance, 4, nullptr);
    EXPECT_EQ(ob_get_ptr_field(ctx, instance, 4), nullptr);
    EXPECT_EQ(instance->fields[4].value, 0u) << "else the old data would be met again";

    ob_set_obinst_field(ctx, instance, 5, instance);
    EXPECT_EQ(ob_get_inst_field(ctx, instance, 5), instance);
    EXPECT_EQ(instance->holderCount(), 1u);
    ob_set_obinst_field(ctx, instance, 99, instance); // no such field
    EXPECT_EQ(ob_get_ptr_field(ctx, instance, 99), nullptr);
    EXPECT_EQ(ob_get_no_fields(ctx, instance), 6u);
    EXPECT_EQ(ob_get_parent_obinst(ctx, instance), nullptr);
    EXPECT_EQ(ob_get_parent_obinst(ctx, nullptr), nullptr);
    instance->destroy(false, false);
    EXPECT_EQ(PlainInstance::alive, 0);
}

TEST(Fields, HoldArraysWhoseItemsCountFromOne) {
    BareSession session;
    COB_THIS* ctx = session.ctx;
    const OB_BOUNDS bounds[] = {{1, 3}, {1, 2}};
    const OB_CLASS_KEY longs = ob_class_key(OB_NO_GROUP, OB_LONG);
    auto* instance = new PlainInstance(ctx, {OB_LONG, OB_LONG});
    instance->fields[0] =
        ob_node(ot_array_create_bounded(ctx, 6, longs, 0, 2, bounds), OB_NEW_ARRAY, OB_LONG);
    instance->fields[1] = ob_node(ot_array_create_unbounded(ctx, longs, 0), OB_NEW_ARRAY, OB_LONG);

    uint32_t count = 0;
    uint32_t type = 0;
    OB_NARRAY* fixed = ob_get_array_field(ctx, instance, 0, &count);
    EXPECT_EQ(count, 6u);
    EXPECT_EQ(static_cast<void*>(ob_array_index(ctx, fixed, 1, &type)), fixed->bounds() + 2);
    EXPECT_EQ(type, OB_LONG);
    EXPECT_NE(ob_array_item(ctx, fixed, 6), nullptr);
    EXPECT_EQ(ob_array_item(ctx, fixed, 7), nullptr);
    EXPECT_EQ(ob_array_item(ctx, fixed, 0), nullptr);

    OB_NARRAY* growing = ob_get_array_field(ctx, instance, 1, &count);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(ob_array_item(ctx, growing, 0), nullptr);
    EXPECT_EQ(tell(*ob_array_item(ctx, growing, 12)), "long 0");
    ob_get_array_field(ctx, instance, 1, &count);
    EXPECT_EQ(count, 12u);
    instance->destroy(false, false);
}

TEST(Fields, AnIndirectValueWithoutRoutineIsEmpty) {
    BareSession session;
    OB_INDIRECT_DATA descriptor = {};
    descriptor.type = OB_DOUBLE;
    OBDATA* node = ob_get_indirect_obdata(session.ctx, nullptr, &descriptor);
    EXPECT_EQ(node->type, OB_DOUBLE);
    EXPECT_EQ(node->value, 0u);
}

} // namespace
