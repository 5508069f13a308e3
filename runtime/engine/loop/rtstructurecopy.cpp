#include "engine/loop/rtstructurecopy.h"

#include "classes/instances/obtraits.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtinstancecells.h"
#include "groups/loading/obgrptab.h"

#include <cstddef>
#include <cstring>
#include <utility>

namespace {

// Such as the receivers of the calls in progress. No slot gets at a structure through them.
bool is_no_structure(const OBDATA& node) {
    const bool is_target = node.slot.flags & OB_SLOT_LVALUE;
    const OB_OBJECT_LOCAL* instance = node.is_object() && !is_target ? ob_as_local(node.instance) : nullptr;
    return instance && !instance->runtimeClass()->is_automatic;
}

// What a look at all slots tells. It has a branch for none but instances, since a recursion leaves many.
struct SlotSurvey {
    static constexpr uint64_t CLASS_BITS = uint64_t{0xC000} << 16;

    uint64_t all = 0;    // the flags, types and marks
    uint64_t values = 0; // those of no packets

    void add(const OBDATA& node) {
        uint64_t form;
        std::memcpy(&form, &node.flags, sizeof form);
        all |= form;
        const bool has_instance = form & CLASS_BITS && !(form & OB_REF_PACKET);
        values |= form & OB_REF_PACKET || (has_instance && is_no_structure(node)) ? 0 : form;
    }

    // Perhaps a slot has borrowed a value or has an instance. OB_REF_READONLY has the bit of packets too.
    bool may_refer_to_data() const {
        constexpr uint64_t LENT = OB_BORROWED | (OB_REF_READONLY & ~OB_REF_PACKET);
        return all & LENT || values & CLASS_BITS;
    }
    bool has_marks() const { return all >> 48 & 0xFF; }
};
static_assert(offsetof(OBDATA, type) == offsetof(OBDATA, flags) + 2 &&
              offsetof(OBDATA, slot.flags) == offsetof(OBDATA, flags) + 6);

OB_OBJECT* parent_of(OB_OBJECT_LOCAL* instance) {
    OB_OBJECT* parent = nullptr;
    instance->getParent(&parent);
    return parent;
}

class StructureCopy {
public:
    StructureCopy(COB_THIS* ctx, RT_BORROWERS borrowers) : ctx_(ctx), borrowers_(borrowers) {
        OB_VALUE_SLOT* first = borrowers.first ? borrowers.first : ctx->stack_base;
        constexpr ptrdiff_t FEW_SLOTS = 128;
        const bool are_many = borrowers.end - first > FEW_SLOTS;
        SlotSurvey survey;
        for (; first < borrowers.end && !are_many; ++first)
            survey.add(first->node);
        is_watched_ = are_many || survey.may_refer_to_data();
        has_targets_ = is_watched_ || survey.has_marks();
    }

    bool overwrite(OB_OBJECT_LOCAL* kept, OB_OBJECT_LOCAL* value) {
        const OB_RUNTIME_CLASS* type = value->runtimeClass();
        if (kept == value || kept->runtimeClass() != type || kept->holderCount() != 1 ||
            parent_of(kept) != parent_of(value) || !ob_is_mere_value(type) || kept->underlying_object ||
            is_borrowed(kept))
            return false;
        OBDATA* field = kept->field(0);
        const OBDATA* from = value->field(0);
        for (uint32_t i = 0; kept->field(i); ++i) {
            if (!value->field(i) || !overwrite(field + i, from + i))
                return false;
        }
        return true;
    }

private:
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

    // A structure of the field's own. Any other instance is the handlers' to assign.
    bool overwrite_instance(OBDATA* field, const OBDATA* value) {
        return rt_holds_reference(field) && rt_holds_reference(value) && field->instance && value->instance &&
               !(field->flags & OB_REFERENCE) &&
               overwrite(ob_as_local(field->instance), ob_as_local(value->instance));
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
            !is_watched_ && !has_targets_)
            return overwrite_elements(field->array, value->array);
        const Trial trial(ctx_);
        OB_NARRAY* copy = ot_copy_array(ctx_, value->array);
        if (!copy)
            return false;
        OBDATA old = *field;
        field->array = copy;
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
    bool is_watched_;  // Something of the target may be on the stack,
    bool has_targets_; // and be assigned to.
};

} // namespace

bool rt_overwrite_structure(COB_THIS* ctx, OB_OBJECT_LOCAL* kept, OB_OBJECT_LOCAL* value,
                            RT_BORROWERS borrowers) {
    return StructureCopy(ctx, borrowers).overwrite(kept, value);
}
