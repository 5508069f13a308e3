#include "core/context/objapi.h"

#include "classes/calls/obframe.h"
#include "classes/calls/obstackindex.h"
#include "classes/instances/obdataend.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "classes/types/obvalidate.h"
#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

#include <forward_list>

// --- Fields ------------------------------------------------------------------------------------------------

OBDATA* ob_get_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, OBDATA* out) {
    instance->getProperty(field, out);
    return out;
}

int32_t ob_set_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, OBDATA* value) {
    return instance->setProperty(field, value);
}

OBDATA* ob_get_field_data(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    OBDATA* cell = nullptr;
    return instance->getFieldAddress(field, &cell) < 0 ? nullptr : cell;
}

uint32_t ob_get_no_fields(COB_THIS*, OB_OBJECT* instance) {
    uint32_t count = 0;
    instance->getFieldCount(&count);
    return count;
}

uint32_t ob_get_first_user_field(COB_THIS*, OB_OBJECT* instance) {
    uint32_t count = 0;
    instance->getBaseFieldCount(&count);
    return count;
}

OB_OBJECT* ob_get_parent_obinst(COB_THIS*, OB_OBJECT* instance) {
    OB_OBJECT* parent = nullptr;
    return instance && instance->getParent(&parent) >= 0 ? parent : nullptr;
}

static OBDATA read_field(OB_OBJECT* instance, uint32_t field) {
    OBDATA node;
    instance->getProperty(field, &node);
    return node;
}

uint32_t ob_get_field_type(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return read_field(instance, field).type;
}

void* ob_get_underlying_object(COB_THIS*, OB_OBJECT* instance) {
    return instance->underlying_object;
}

void ob_set_underlying_object(COB_THIS*, OB_OBJECT* instance, void* object) {
    instance->underlying_object = object;
}

static OB_GROUP* group_of(OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    return type ? type->group : nullptr;
}

void ob_set_obinst_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OB_OBJECT* object) {
    OBDATA* cell = nullptr;
    if (instance->getFieldLvalue(field, &cell) != 1)
        return;
    ot_assign_lvalue_obinst(ctx, cell, object, !object);
    // A running application changes no class: a newer time would make the class's heirs look outdated.
    if (OB_GROUP* group = group_of(instance); group && !ctx->runtime_on)
        ob_touch_group(ctx, group);
}

// Out-of-line data and instances; a null field has none, whatever its word says.
static void* read_pointer(OB_OBJECT* instance, uint32_t field) {
    const OBDATA node = read_field(instance, field);
    return node.is_null() ? nullptr : node.data;
}

int32_t ob_get_int_field(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return static_cast<int16_t>(read_field(instance, field).value);
}
int32_t ob_get_long_field(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return static_cast<int32_t>(read_field(instance, field).value);
}
uintptr_t ob_get_longptr_field(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return read_field(instance, field).value;
}
void* ob_get_ptr_field(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return read_pointer(instance, field);
}
OB_OBJECT* ob_get_inst_field(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    return static_cast<OB_OBJECT*>(read_pointer(instance, field));
}

static int32_t write_field(OB_OBJECT* instance, uint32_t field, OBDATA node) {
    return instance->setProperty(field, &node);
}

int32_t ob_set_int_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, int32_t value) {
    return write_field(instance, field, ob_node(static_cast<uint16_t>(value), OB_NEW_WORD, OB_INT));
}
int32_t ob_set_uint_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, uint32_t value) {
    return write_field(instance, field, ob_node(static_cast<uint16_t>(value), OB_NEW_WORD, OB_UINT));
}
int32_t ob_set_long_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, int32_t value) {
    return write_field(instance, field, ob_node(static_cast<uint32_t>(value), OB_NEW_LONG, OB_LONG));
}
int32_t ob_set_ulong_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, uint32_t value) {
    return write_field(instance, field, ob_node(value, OB_NEW_LONG, OB_ULONG));
}
int32_t ob_set_longptr_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, uintptr_t value) {
    return write_field(instance, field, ob_node(value, OB_NEW_HANDLE, OB_HANDLE));
}
int32_t ob_set_ptr_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, void* value) {
    const uint16_t flags = ob_with_storage(value ? 0 : OB_NULL, OB_KIND_POINTER);
    return write_field(instance, field, ob_node(value, flags, OB_VOID));
}
int32_t ob_set_array_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, OB_NARRAY* array) {
    return write_field(instance, field, ob_node(array, OB_NEW_ARRAY, OB_VOID));
}

// --- Arrays in fields --------------------------------------------------------------------------------------

OB_NARRAY* ob_get_array_field(COB_THIS*, OB_OBJECT* instance, uint32_t field, uint32_t* count) {
    const OBDATA node = read_field(instance, field);
    OB_NARRAY* array = node.is_array() ? node.array : nullptr;
    *count = array ? array->used() : 0;
    return array;
}

OBDATA* ob_array_index(COB_THIS* ctx, OB_NARRAY* array, uint32_t item, uint32_t* type) {
    void* element = nullptr;
    if (array && item) {
        const uint32_t index = item - 1;
        if (array->kind == OB_NARRAY_DYNAMIC)
            element = ob_dynarray_index(ctx, array->dynamic, index, true);
        else if (index < array->count)
            element = array->elements + size_t{index} * array->element_size;
    }
    auto* cell = static_cast<OBDATA*>(element);
    if (type)
        *type = cell ? cell->type : 0u;
    return cell;
}

OBDATA* ob_array_item(COB_THIS* ctx, OB_NARRAY* array, uint32_t item) {
    return ob_array_index(ctx, array, item, nullptr);
}

// --- Holders -----------------------------------------------------------------------------------------------

void ob_insert_instance_ref(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_insert_instance_ref");
    instance->insertReference(holder, OB_HOLDER_ROOT);
}

void ob_insert_inst_ref_dbg(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder, const char*, uint32_t) {
    ob_insert_instance_ref(ctx, instance, holder);
}

void ob_insert_local_inst_ref_dbg(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** holder, const char*,
                                  uint32_t) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_insert_local_inst_ref_dbg");
    instance->insertReference(holder, OB_HOLDER_TRACED);
}

void ob_insert_weak_ref(COB_THIS*, OB_OBJECT* instance, OB_OBJECT** holder) {
    instance->insertReference(holder, OB_HOLDER_WEAK);
}

void ob_update_back_reference(COB_THIS* ctx, OB_OBJECT* instance, OB_OBJECT** from, OB_OBJECT** to) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_update_back_reference");
    instance->replaceReference(from, to);
}

// An instance that goes lets go of the instances in its fields, and so on down a list of any length. Beyond
// some depth the next one waits until the outermost has gone, or long lists would exhaust the thread's stack.
struct OB_RELEASE {
    static constexpr uint32_t MAX_DEPTH = 100;
    uint32_t depth = 0;
    std::forward_list<OB_OBJECT*> waiting; // root holders
};

static void destroy_unheld(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_RELEASE* release = ctx->release;
    if (release && release->depth == OB_RELEASE::MAX_DEPTH) {
        release->waiting.push_front(instance);
        instance->insertReference(&release->waiting.front(), OB_HOLDER_ROOT);
        return;
    }

    OB_RELEASE outermost;
    if (!release)
        ctx->release = release = &outermost;
    ++release->depth;
    kx_log(ctx, OB_LOG_COLLECTED, u"Collecting instance after removal of last reference: %#08lX\n", instance);
    instance->destroy(true, true);
    --release->depth;
    if (release != &outermost)
        return;

    while (!outermost.waiting.empty()) {
        std::forward_list<OB_OBJECT*> next;
        next.splice_after(next.before_begin(), outermost.waiting, outermost.waiting.before_begin());
        ob_clear_instance_ref(ctx, &next.front());
    }
    ctx->release = nullptr;
}

void ob_clear_instance_ref(COB_THIS* ctx, OB_OBJECT** holder) {
    OB_OBJECT* instance = *holder;
    if (!instance)
        return;
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_clear_instance_ref");
    instance->removeReference(holder);
    if (ob_end_data(ctx, instance)) {
        *holder = nullptr;
        return;
    }
    const bool held = instance->holderCount() || ob_is_inst_held_by_runtime(ctx, instance);
    *holder = nullptr;
    if (!held)
        destroy_unheld(ctx, instance);
}

void ob_clear_instance_ref_no_del(COB_THIS* ctx, OB_OBJECT** holder) {
    if (!*holder)
        return;
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_clear_instance_ref_no_del");
    (*holder)->removeReference(holder);
    *holder = nullptr;
}

uint32_t ob_is_inst_held_by_runtime(COB_THIS* ctx, OB_OBJECT* instance) {
    if (instance == ctx->pending_exception || instance == ctx->saved_exception)
        return 1;
    if (ctx->return_value && ctx->return_value->node.instance == instance)
        return 1;
    if (ctx->stack_base) {
        const OB_VALUE_SLOT* end = ctx->stack_top - ctx->release_skip;
        for (const OB_VALUE_SLOT* slot = ob_search_stacks(ctx, instance).slot; slot < end; ++slot) {
            if (slot->node.instance == instance)
                return 1;
        }
    }
    return ctx->rtinst_stack && ob_is_rtinst_in_stack(ctx, instance);
}

// --- Questions about classes -------------------------------------------------------------------------------

uint32_t obIsClassAutoinstantiate(COB_THIS* ctx, OB_CLASS_KEY key) {
    ctx->last_error = OB_ERROR_NONE;
    if (!ob_names_class(ob_key_type(key)))
        return 0;
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    const OB_TYPE_DESCRIPT* descriptor = ob_get_class_entry(ctx, &group, ob_key_type(key));
    return descriptor && descriptor->decl->kind() != OB_TYPE_ENUM &&
           descriptor->decl->flags & OB_DECL_AUTOMATIC;
}

uint32_t ob_is_class_enum(COB_THIS* ctx, OB_CLASS_KEY key) {
    ctx->last_error = OB_ERROR_NONE;
    return ob_names_class(ob_key_type(key)) &&
           ob_is_type_enum(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
}

uint32_t ob_check_ancestor_classes(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_GROUP_SLOT* slot = group ? ob_group_slot(ctx, group->id) : nullptr;
    if (slot && slot->validated)
        return 1;
    uint32_t count = 0;
    OB_VALIDATION* misfit = ob_collect_modified_ancestors(ctx, group, handle, &count);
    if (!misfit)
        return 1;

    const auto [kind, in_group, ancestor, name] = *misfit;
    if (kind != OB_ANCESTOR_MISSING) {
        ctx->last_error = OB_ERROR_ANCESTOR;
        _rt_formatted_error(ctx, errors::ancestor_does_not_fit, name, in_group, ancestor);
    } else {
        ctx->last_error = OB_ERROR_NO_ANCESTOR;
        if (shr_names_equal(ancestor, name))
            _rt_formatted_error(ctx, errors::no_ancestor, name);
        else
            _rt_formatted_error(ctx, errors::no_ancestor_in, name, ancestor);
    }
    ob_free_memory(ctx, misfit);
    return 0;
}
