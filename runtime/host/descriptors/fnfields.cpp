/*
 * Reads and writes an object's fields by number, turning raw cells into C++ values and back.
 * Numbers and objects go straight through typed field calls; doubles, text and date-times lie
 * behind a pointer and are copied out, and arrays are copied cell by cell into a vector. Going the
 * other way, text and date-times are duplicated in the context before the field gets them, so the
 * caller's own value may end right after the call.
 */
#include "host/descriptors/fnfields.h"

#include "classes/instances/obobjloc.h"
#include "core/arrays/otarray.h"
#include "core/values/otcells.h"
#include "core/values/otdeferred.h"
#include "core/values/ottext.h"

namespace {

// The cast is unchecked, so Value has to be the type that the field really holds.
template <class Value>
const Value* pointer_in(const FN_FIELDS& fields, uint32_t field) {
    return fields.instance ? static_cast<const Value*>(ob_get_ptr_field(fields.ctx, fields.instance, field))
                           : nullptr;
}

// Array items are numbered from 1 and the vector from 0, so item 3 ends up at index 2.
template <class Item, class Read>
std::vector<Item> items_in(const FN_FIELDS& fields, uint32_t field, Read read) {
    // Stays 0 without an instance, so that the null array is not touched below.
    uint32_t count = 0;
    OB_NARRAY* array =
        fields.instance ? ob_get_array_field(fields.ctx, fields.instance, field, &count) : nullptr;
    std::vector<Item> items;
    items.reserve(count);
    for (uint32_t item = 1; item <= count; ++item) {
        const OBDATA* cell = ob_array_item(fields.ctx, array, item);
        // A null cell still takes a place, which keeps the numbering: "a", null, "c" gives "a",
        // "", "c".
        items.push_back(cell && !cell->is_null() ? read(*cell) : Item{});
    }
    return items;
}

} // namespace

int32_t FN_FIELDS::integer(uint32_t field) const {
    return instance ? ob_get_int_field(ctx, instance, field) : 0;
}

int32_t FN_FIELDS::long_value(uint32_t field) const {
    return instance ? ob_get_long_field(ctx, instance, field) : 0;
}

double FN_FIELDS::real(uint32_t field) const {
    const auto* value = pointer_in<double>(*this, field);
    return value ? *value : 0;
}

std::u16string FN_FIELDS::text(uint32_t field) const {
    const auto* value = pointer_in<char16_t>(*this, field);
    return value ? value : u"";
}

ShrDateTime FN_FIELDS::moment(uint32_t field) const {
    const auto* value = pointer_in<ShrDateTime>(*this, field);
    // Null has no date of its own, so midnight of 1 January 1900 stands for it.
    return value ? *value : shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);
}

OB_OBJECT* FN_FIELDS::object(uint32_t field) const {
    return instance ? ob_get_inst_field(ctx, instance, field) : nullptr;
}

std::vector<int32_t> FN_FIELDS::integers(uint32_t field) const {
    // Just the low 16 bits count, with their sign: 0xFFFF gives -1, and 40000 gives -25536.
    return items_in<int32_t>(*this, field,
                             [](const OBDATA& cell) { return static_cast<int16_t>(cell.value); });
}

std::vector<std::u16string> FN_FIELDS::texts(uint32_t field) const {
    return items_in<std::u16string>(*this, field, [](const OBDATA& cell) {
        // A cell may have no data without being flagged null, and a string must not be built from
        // a null pointer.
        return std::u16string(cell.data ? static_cast<const char16_t*>(cell.data) : u"");
    });
}

std::vector<WeakHolder> FN_FIELDS::objects(uint32_t field) const {
    return items_in<WeakHolder>(*this, field, [](const OBDATA& cell) { return WeakHolder(cell.instance); });
}

void FN_FIELDS::set_integer(uint32_t field, int32_t value) const {
    if (instance)
        ob_set_int_field(ctx, instance, field, value);
}

void FN_FIELDS::set_long(uint32_t field, int32_t value) const {
    if (instance)
        ob_set_long_field(ctx, instance, field, value);
}

void FN_FIELDS::set_text(uint32_t field, const std::u16string& value) const {
    // The copy is made from a bare pointer, so text after an embedded zero character is lost. If
    // no copy comes back, the field keeps its old value.
    if (char16_t* copy = instance ? ob_dup_string(ctx, value.c_str()) : nullptr)
        ob_set_ptr_field(ctx, instance, field, copy);
}

// The text grows where it lies, unless it is read from there just now.
void FN_FIELDS::append_text(uint32_t field, const std::u16string& suffix) const {
    constexpr uint16_t NOT_ITS_OWN = OB_NULL | OB_REFERENCE | OB_BORROWED;
    OB_OBJECT_LOCAL* local = instance ? ob_as_local(instance) : nullptr;
    OBDATA* cell = local ? local->field(field) : nullptr;
    // The append comes last, once the cell is known to have text of its own. If a check or the
    // append fails, the whole text is read, joined and stored as a new copy; a null field then
    // counts as empty.
    if (!cell || cell->flags & NOT_ITS_OWN || !cell->data || ot_is_borrowed(ctx, cell) ||
        !ot_append_text(ctx, &cell->text, suffix.c_str()))
        set_text(field, text(field) + suffix);
}

void FN_FIELDS::set_moment(uint32_t field, const ShrDateTime& value) const {
    if (ShrDateTime* copy = instance ? ob_dup_time(ctx, &value) : nullptr)
        ob_set_ptr_field(ctx, instance, field, copy);
}
