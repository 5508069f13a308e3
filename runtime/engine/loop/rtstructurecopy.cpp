/*
 * Assigns or appends a structure without building a new instance where it can. An assignment
 * checks both cells first; a value that has no holder is moved into the target, and one that is
 * held is copied field by field into the instance that the target keeps, down into nested
 * structures and arrays. Runs of plain fields go through a quick loop that stops at the first
 * field it can't do, and the careful code takes that field and goes on. False at some depth ends
 * the whole copy.
 */
#include "engine/loop/rtstructurecopy.h"

#include "classes/instances/obdataend.h"
#include "classes/instances/obtraits.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtinstancecells.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace {

// The type, and the flags that tell how the value is kept.
uint32_t form_of(const OBDATA& cell) {
    // Four bytes are read from `flags` on, so `type` has to lie directly behind it and ends up in
    // the upper half, which the mask keeps whole. OB_NULL isn't in SHAPE, so a null has the same
    // form as a value of its type.
    constexpr uint32_t SHAPE = OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;
    uint32_t flags_and_type;
    std::memcpy(&flags_and_type, &cell.flags, sizeof flags_and_type);
    return flags_and_type & (0xFFFF0000 | SHAPE);
}

// One object serves one assignment. Whether the stack may hold something of the target is found
// out once, for the outermost instance, and the answer is used for everything nested in it.
class StructureCopy {
public:
    StructureCopy(COB_THIS* ctx, OB_OBJECT_LOCAL* kept, const RT_BORROWERS& borrowers)
        : ctx_(ctx), borrowers_(borrowers), is_watched_(may_be_borrowed(kept)) {}

    // Not while an assignment to one of its fields is under way, or the call of a script that refers to one:
    // these have to miss what takes its place. That holds for a structure that is assigned to itself, too,
    // and for those in it, which are left to the handlers.
    bool overwrite(OB_OBJECT_LOCAL* kept, OB_OBJECT_LOCAL* value) {
        OB_RUNTIME_CLASS* const type = value->runtimeClass();
        if (kept->runtimeClass() != type || ob_has_destructor(ctx_, type) || kept->holderCount() != 1 ||
            kept->parent() != value->parent() || kept->underlying_object || is_borrowed(kept))
            return false;
        if (kept == value)
            return std::ranges::none_of(kept->allFields(), [](const OBDATA& field) {
                return field.is_array() || (ob_names_class(field.type) && field.data);
            });
        const std::span<OBDATA> to = kept->allFields(), from = value->allFields();
        // Unequal field counts fail the loop's condition at once, so nothing is written. With five
        // fields of which the one at index 2 is a structure, the quick copy returns 2, that field
        // is done singly, `++i` makes 3, and the next quick copy returns 5, which ends it. A
        // watched target goes field by field, since the quick copy doesn't ask whether something
        // is borrowed.
        for (uint32_t i = 0; to.size() == from.size(); ++i) {
            if (!is_watched_)
                i = rt_copy_plain_fields(ctx_, to.data(), from.data(), i, static_cast<uint32_t>(to.size()));
            if (i == to.size())
                return true;
            if (!overwrite(&to[i], &from[i]))
                return false;
        }
        return false;
    }

private:
    // Among many slots it isn't looked for.
    bool may_be_borrowed(OB_OBJECT_LOCAL* kept) const {
        // With 200 slots the search isn't begun, `slot` stays at the first one, and the result is
        // true. That is the cautious answer: it costs the quick copy, but no borrower is missed.
        constexpr ptrdiff_t FEW_SLOTS = 128;
        const OB_VALUE_SLOT* slot = borrowers_.first;
        const bool are_few = borrowers_.end - slot <= FEW_SLOTS;
        while (are_few && slot < borrowers_.end &&
               !(rt_may_be_lent(slot->node) && ob_may_have(kept, slot->node)))
            ++slot;
        return slot < borrowers_.end;
    }

    // Something may be about to be assigned to.
    bool has_targets() const {
        // More than 128 slots count as a yes. Then the array is replaced instead of being
        // overwritten in place, which is slower but keeps a possible target out of it.
        constexpr ptrdiff_t FEW_SLOTS = 128;
        const OB_VALUE_SLOT* first = borrowers_.is_local ? borrowers_.first : ctx_->stack_base;
        return borrowers_.end - first > FEW_SLOTS ||
               std::any_of(first, static_cast<const OB_VALUE_SLOT*>(borrowers_.end),
                           [](const OB_VALUE_SLOT& slot) { return slot.node.slot.flags; });
    }

    bool is_borrowed(const void* data) const {
        return is_watched_ && rt_may_be_borrowed(ctx_, data, borrowers_);
    }

    bool overwrite(OBDATA* field, const OBDATA* value) {
        if (field->type != value->type || field->type == OB_BINARY || field->storage() != value->storage() ||
            field->storage() == OB_KIND_CONSTANT)
            return false;
        if (field->is_array() || value->is_array())
            return overwrite_array(field, value);
        if (field->storage() != OB_KIND_POINTER) {
            *field = *value;
            return true;
        }
        if (field->type == OB_STRING)
            return rt_holds_text(value) && can_replace_text(field) && rt_copy_text(ctx_, field, value->text);
        return ob_names_class(field->type) ? overwrite_instance(field, value) : overwrite_block(field, value);
    }

    bool can_replace_text(const OBDATA* field) const {
        return !is_watched_ ? !(field->flags & OB_REFERENCE) : rt_can_replace_text(ctx_, field, borrowers_);
    }

    // The flags have to be equal, so a change between null and a value is left to the handlers.
    // Dates and times are looked for on the stack before they are overwritten, numbers aren't.
    bool overwrite_block(OBDATA* field, const OBDATA* value) {
        const bool is_number =
            field->type == OB_DOUBLE || field->type == OB_LONGLONG || field->type == OB_DEC;
        const bool is_moment = field->type == OB_DATE || field->type == OB_TIME || field->type == OB_DATETIME;
        if (!field->data || !value->data || field->flags != value->flags || field->flags & OB_BORROWED ||
            !(is_number || (is_moment && !is_borrowed(field->data))))
            return false;
        std::memcpy(field->data, value->data, ob_type_info(field->type).data_size);
        return true;
    }

    // Only a structure is the field's own. Another instance stays what others know, and is the handlers' to
    // assign.
    bool overwrite_instance(OBDATA* field, const OBDATA* value) {
        // For an instance that isn't a mere value, true means that both fields refer to the same
        // one already, so there is nothing to do.
        if (!rt_holds_reference(field) || !rt_holds_reference(value) || !field->instance ||
            !value->instance || field->flags & OB_REFERENCE)
            return false;
        OB_OBJECT_LOCAL* kept = ob_as_local(field->instance);
        return ob_is_mere_value(kept->runtimeClass()) ? overwrite(kept, ob_as_local(value->instance))
                                                      : field->instance == value->instance;
    }

    bool overwrite_elements(const OB_NARRAY* array, const OB_NARRAY* value) {
        for (uint32_t i = 0; i < value->used(); ++i) {
            if (!overwrite(ob_narray_cell(array, i), ob_narray_cell(value, i)))
                return false;
        }
        return true;
    }

    // One whose elements may be targets is replaced, as the handlers do.
    bool overwrite_array(OBDATA* field, const OBDATA* value) {
        constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;
        if ((field->flags & SHAPE) != (OB_NEW_ARRAY & SHAPE) || field->flags != value->flags ||
            !field->array || !value->array || !ends_silently(*field->array))
            return false;
        if (field->array->used() == value->array->used() && field->array->kind == value->array->kind &&
            !is_watched_ && !has_targets())
            return overwrite_elements(field->array, value->array);
        const Trial trial(ctx_);
        // The copy is made before the field is touched, so a failure leaves the old array in
        // place.
        OB_NARRAY* copy = ot_copy_array(ctx_, value->array);
        if (!copy)
            return false;
        OBDATA old = *field;
        field->array = copy;
        // While the old array is freed, the stack's top stands behind the borrowers' slots, so
        // that nothing pushed meanwhile can land on them.
        OB_VALUE_SLOT* const top = std::exchange(ctx_->stack_top, borrowers_.end);
        ot_free_array(ctx_, &old);
        ctx_->stack_top = top;
        return true;
    }

    bool ends_silently(const OB_NARRAY& array) const {
        const uint16_t type = ob_key_type(array.element_type);
        if (!ob_names_class(type))
            return type != OB_ANY;
        OB_RUNTIME_CLASS* known =
            rt_known_class(ctx_, ob_group_data(ctx_, ob_key_group(array.element_type)), type);
        return known && known->is_automatic && ob_class_traits(ctx_, known).is_data;
    }

    COB_THIS* const ctx_;
    const RT_BORROWERS borrowers_;
    const bool is_watched_; // Something of the target may be on the stack.
};

// A block that the target has is used again, and one is allocated only where there is none. The
// source must have data, which the caller checks.
template <class Number>
bool copy_number(COB_THIS* ctx, OBDATA* to, const OBDATA& from) {
    if (!to->data && !(to->data = shr_subpool_alloc(ctx->heap, sizeof(Number), ctx->lvalue_subpool)))
        return false;
    std::memcpy(to->data, from.data, sizeof(Number));
    return true;
}

bool copy_data(COB_THIS* ctx, OBDATA* to, const OBDATA& from) {
    switch (from.type) {
    case OB_STRING: return rt_copy_text(ctx, to, from.text);
    case OB_DOUBLE:
    case OB_LONGLONG: return copy_number<int64_t>(ctx, to, from);
    case OB_DEC: return copy_number<ShrDecimal>(ctx, to, from);
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return copy_number<ShrDateTime>(ctx, to, from);
    default: return false;
    }
}

} // namespace

uint32_t rt_copy_plain_fields(COB_THIS* ctx, OBDATA* to, const OBDATA* from, uint32_t first, uint32_t count) {
    constexpr uint32_t HOW = OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    constexpr uint32_t IN_CELL =
        1u << OB_KIND_WORD | 1u << OB_KIND_REAL | 1u << OB_KIND_HANDLE | 1u << OB_KIND_LONG;
    to += first;
    from += first;
    for (; first < count; ++first, ++to, ++from) {
        if (form_of(*to) != form_of(*from)) {
            if (form_of(*to)) // It isn't new.
                break;
            *to = *from;
            // The cell has just taken over the source's pointer as well. Without this reset both
            // fields would share one block, and the copy below would find it and allocate none.
            to->value = 0;
        }
        const uint32_t how = form_of(*from) & HOW;
        // Pointers without data on both sides are copied as whole cells, since there is no block
        // to share or to lose. If only the target has data, the loop stops, as overwriting the
        // cell would drop its block.
        const bool is_pointer = how == (OB_NEW_POINTER & HOW);
        if (is_pointer && from->data && !from->is_null()) {
            if (from->flags & OB_BORROWED || !copy_data(ctx, to, *from))
                break;
            rt_set_flags(to, from->flags);
        } else if (is_pointer
                       ? !from->data && !to->data
                       : !(how & ~OB_STORAGE) && IN_CELL >> from->storage() & 1 && from->type != OB_BINARY) {
            *to = *from;
        } else {
            break;
        }
    }
    return first;
}

// Null when the cell has none.
static OB_OBJECT_LOCAL* assigned_instance(const OBDATA* cell) {
    constexpr uint16_t HOW = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    // The mask leaves OB_REFERENCE out, so a reference to an instance passes here; the assignment
    // checks its target for that itself.
    const bool is_object =
        (cell->flags & HOW) == (OB_NEW_POINTER & HOW) && !cell->is_packet() && ob_names_class(cell->type);
    return is_object ? ob_as_local(cell->instance) : nullptr;
}
static OB_OBJECT_LOCAL* structure_in(const OBDATA* cell) {
    OB_OBJECT_LOCAL* instance = assigned_instance(cell);
    return instance && ob_is_mere_value(instance->runtimeClass()) ? instance : nullptr;
}

// Moves an instance that nobody holds into the target. Removing the old reference is the last
// condition because it is the one that changes something: when an earlier one fails, the target is
// as before. The old structure is ended only after the target has the new one.
static bool take_structure(COB_THIS* ctx, OBDATA* target, OB_OBJECT_LOCAL* value,
                           const RT_BORROWERS& borrowers) {
    OB_OBJECT_LOCAL* old = ob_as_local(target->instance);
    if (old->runtimeClass() != value->runtimeClass() || old->holderCount() != 1 ||
        !ob_class_traits(ctx, value->runtimeClass()).is_data || rt_may_be_borrowed(ctx, old, borrowers) ||
        old->removeReference(&target->instance) != KX_OK)
        return false;
    target->instance = value;
    value->insertReference(&target->instance, OB_HOLDER_TRACED);
    rt_end_structure(ctx, old, borrowers.end);
    return true;
}

bool rt_assign_structure(COB_THIS* ctx, OBDATA* target, const OBDATA* value, const RT_BORROWERS& borrowers) {
    OB_OBJECT_LOCAL* from = structure_in(value);
    OB_OBJECT_LOCAL* kept = assigned_instance(target); // It has to be of the same class.
    if (!from || !kept || target->flags & OB_REFERENCE || ob_in_development(ctx))
        return false;
    if (!from->holderCount())
        return take_structure(ctx, target, from, borrowers);
    return StructureCopy(ctx, kept, borrowers).overwrite(kept, from);
}

bool rt_append_structure(COB_THIS* ctx, const OB_NARRAY* array, OBDATA* variable, bool is_last_use) {
    OB_OBJECT_LOCAL* structure = structure_in(variable);
    const uint16_t type = ob_key_type(array->element_type);
    if (!structure || ob_in_development(ctx) || structure->parent() ||
        !(ob_subkind(array->flags) & OB_CLASS_AUTOMATIC) ||
        !ob_class_traits(ctx, structure->runtimeClass()).is_data ||
        structure->runtimeClass() !=
            rt_known_class(ctx, ob_group_data(ctx, ob_key_group(array->element_type)), type))
        return false;
    const Trial trial(ctx);
    OB_DYNARRAY* elements = array->dynamic;
    // Growing may fail, so it comes before the variable gives up its reference. With three
    // elements `usedSize` becomes 4 and the new cell has index 3; if the structure can't be
    // copied, the count goes back to 3.
    if (!ob_dynarray_grow(ctx, elements, elements->usedSize + 1, false))
        return false;
    // Even at the last use a copy is made if something else holds the structure too, or if the
    // reference can't be removed.
    const bool is_moved = is_last_use && structure->holderCount() == 1 &&
                          structure->removeReference(&variable->instance) == KX_OK;
    OB_OBJECT* taken = is_moved ? structure : ob_copy_rtinst(ctx, structure);
    if (!taken) {
        --elements->usedSize;
        return false;
    }
    OBDATA* cell = ob_unbounded_cell(array, elements->usedSize - 1);
    ot_init_data_node(ctx, cell, type, array->flags & ~(OB_NULL | OB_DEFINED | OB_BORROWED));
    cell->instance = taken;
    taken->insertReference(&cell->instance, OB_HOLDER_TRACED);
    return true;
}
