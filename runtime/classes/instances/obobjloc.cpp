#include "classes/instances/obobjloc.h"

#include "classes/calls/obframe.h"
#include "classes/calls/obstackindex.h"
#include "classes/instances/obrtclass.h"
#include "classes/instances/obspares.h"
#include "classes/instances/obtraits.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/arrays/otarray.h"
#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "core/values/otdeferred.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtstructurecopy.h"
#include "groups/loading/obgrptab.h"
#include "h/kxmethod.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "numbers/slots.h"

#include <algorithm>
#include <span>
#include <utility>

// --- Memory ------------------------------------------------------------------------------------------------

OB_OBJECT_LOCAL::OB_OBJECT_LOCAL(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t field_count)
    : OB_OBJECT_SYSTEM(ctx), class_(type), field_count_(field_count) {
    is_local = true;
    heard_field_count_ = ob_class_traits(ctx, type).heard_fields;
}

OB_OBJECT_LOCAL* OB_OBJECT_LOCAL::allocate(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t field_count) {
    void* spare = field_count == type->field_count ? ob_take_spare(ctx, type) : nullptr;
    if (spare)
        return new (spare) OB_OBJECT_LOCAL(ctx, type, field_count);
    void* block = shr_mem_new(sizeof(OB_OBJECT_LOCAL) + size_t{field_count} * sizeof(OBDATA));
    if (!block)
        return nullptr;
    auto* instance = new (block) OB_OBJECT_LOCAL(ctx, type, field_count);
    std::ranges::fill(instance->allFields(), ob_node(uint64_t{0}, 0, OB_VOID));
    return instance;
}

void OB_OBJECT_LOCAL::recycle() {
    COB_THIS* ctx = session;
    const OB_RUNTIME_CLASS* type = class_;
    const std::span<OBDATA> kept = allFields();
    this->~OB_OBJECT_LOCAL();
    ob_keep_spare(ctx, type, this, kept);
}

void OB_OBJECT_LOCAL::placeIn(OB_OBJECT* parent) {
    if (parent_ || !parent)
        return;
    parent_ = parent;
    ob_insert_local_inst_ref_dbg(session, parent, &parent_);
}

bool OB_OBJECT_LOCAL::link(OB_OBJECT* parent) {
    placeIn(parent);
    return ob_add_to_instance_list(session, class_->group, this);
}

void OB_OBJECT_LOCAL::unlink() {
    ob_clear_instance_ref_no_del(session, &parent_);
    ob_remove_from_instance_list(session, class_->group, this);
}

// Values of the built-in types lie in blocks of their own.
static bool has_own_block(const OBDATA& field) {
    constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;
    return (field.flags & SHAPE) == (OB_NEW_POINTER & SHAPE) && !ob_is_class_type(field.type) && field.data;
}

void OB_OBJECT_LOCAL::freeFields() {
    const bool is_simple = !shr_log_wanted(session->log) && !ot_may_be_borrowed(session);
    for (OBDATA& field : std::span(fields(), std::exchange(field_count_, 0))) {
        if (is_simple && has_own_block(field))
            shr_subpool_free(session->heap, field.data);
        else
            ot_free_out_node(session, &field);
    }
}

void OB_OBJECT_LOCAL::discard() {
    releaseHolders();
    unlink();
    freeFields();
    delete this;
}

int32_t OB_OBJECT_LOCAL::clone(OB_OBJECT** out) {
    const LogScope log(session, OB_LOG_INSTANCES, "OB_OBJECT_LOCAL copy constructor");
    *out = nullptr;
    OB_OBJECT_LOCAL* copy = allocate(session, class_, field_count_);
    if (!copy)
        return KX_OUT_OF_MEMORY;
    copy->skip_destructor_ = skip_destructor_;
    bool complete = copy->link(parent_);
    for (uint32_t i = 0; complete; ++i) {
        i = rt_copy_plain_fields(session, copy->fields(), fields(), i, field_count_);
        if (i == field_count_)
            break;
        OBDATA* field = &copy->fields()[i];
        ob_free_block(session, field);
        *field = fields()[i];
        complete = ot_dup_node_value(session, class_->group->id, field, true, OT_TRACED_HOLDER);
    }
    if (complete && underlying_object && class_->extension_class)
        complete = ob_create_native_object(session, class_, copy) >= 0;
    if (!complete) {
        copy->discard();
        return KX_FAIL;
    }
    kx_log(session, OB_LOG_CLASSES,
           u"In OB_OBJECT_LOCAL::copy constructor, Class:     %s\n%I                 From Obinst id: "
           u"%#08lX\n%I                   To Obinst id: %#08lX class id: %d\n",
           class_->name, this, copy, class_->handle);
    *out = copy;
    return KX_OK;
}

// --- The end -----------------------------------------------------------------------------------------------

void ob_forget_in_eval_stack(COB_THIS* ctx, const OB_OBJECT* instance, std::span<const OBDATA> fields) {
    OB_VALUE_SLOT* const first = std::min(ob_search_stacks(ctx, instance).slot,
                                          ob_search_stacks(ctx, fields.data(), fields.size_bytes()).slot);
    for (OB_VALUE_SLOT* slot = first; slot < ctx->stack_top; ++slot) {
        OBDATA& node = slot->node;
        const bool leads_to_it = node.slot.flags & OB_SLOT_LVALUE
                                     ? node.cell >= fields.data() && node.cell < fields.data() + fields.size()
                                     : node.is_object() && node.instance == instance;
        if (leads_to_it)
            node.value = 0;
    }
}

static void forget_arguments(COB_THIS* ctx, const OB_OBJECT* instance, uint32_t count) {
    for (OB_VALUE_SLOT* slot = ctx->stack_top - count; slot < ctx->stack_top; ++slot) {
        if (slot->node.is_object() && slot->node.instance == instance)
            slot->node.value = 0;
    }
}

static void forget_targets(COB_THIS* ctx, std::span<const OBDATA> fields) {
    OB_VALUE_SLOT* slot = ob_search_stacks(ctx, fields.data(), fields.size_bytes()).slot;
    for (; slot < ctx->stack_top; ++slot) {
        OBDATA& node = slot->node;
        if (node.slot.flags & OB_SLOT_LVALUE && node.cell >= fields.data() &&
            node.cell < fields.data() + fields.size())
            node.value = 0;
    }
}

int32_t OB_OBJECT_LOCAL::runDestructor() {
    if (skip_destructor_)
        return KX_OK;
    if (class_->ignoresEvent(session, slots::korvobject::on_destroy))
        return OB_NO_SCRIPT;
    const UnstoppedScope scope(session);
    return invokeStatic(nullptr, slots::korvobject::on_destroy, 0, nullptr, nullptr);
}

int32_t OB_OBJECT_LOCAL::deinitialize() {
    const LogScope log(session, OB_LOG_INSTANCES, "OB_OBJECT_LOCAL::deinitialize");
    const OB_CLASS_KEY key = ob_class_key(class_->group->id, class_->handle);
    if (ob_activity_wanted(session, OB_ACTIVITY_DESTROY))
        ob_activity_destroy(session, OB_ACTIVITY_ENTRY, key, serial);

    const int32_t result = runDestructor();
    releaseHolders();
    kx_log(session, OB_LOG_CLASSES,
           u"In OB_OBJECT_LOCAL::deinitialize, Class:     %s\n%I                      Obinst id: %#08lX\n",
           class_->name, this);
    ob_forget_rtinst_in_stack(session, this);
    ob_forget_in_eval_stack(session, this, {fields(), field_count_});
    unlink();
    freeFields();

    if (ob_activity_wanted(session, OB_ACTIVITY_DESTROY))
        ob_activity_destroy(session, OB_ACTIVITY_EXIT, key, serial);
    return result;
}

int32_t OB_OBJECT_LOCAL::destroy(bool release, bool force) {
    if (std::exchange(ending_, true))
        return KX_OK;
    COB_THIS* ctx = session;
    ++ctx->call_depth;
    // The slots that hold nothing any more are those on top now, not those of the scripts that run here.
    const uint32_t release_skip = std::exchange(ctx->release_skip, 0);
    int32_t result = KX_OK;
    if (release && !holderCount() && class_->ignoresEvent(ctx, slots::korvobject::on_destroy)) {
        // Whoever let the last holder go has searched the stacks for the instance, but for those slots.
        forget_arguments(ctx, this, release_skip);
        forget_targets(ctx, {fields(), field_count_});
        releaseHolders();
        unlink();
        freeFields();
    } else {
        FN_ObjectEnds(ctx, this);
        result = deinitialize();
    }
    ctx->release_skip = release_skip;
    // At a session's end this may be the exception that another instance's destructor has left.
    if (ctx->pending_exception == this)
        ctx->pending_exception = nullptr;

    const auto end = [](COB_THIS*, void* instance) {
        delete static_cast<OB_OBJECT_LOCAL*>(instance);
    };
    if (force || result >= 0)
        end(ctx, this);
    else
        ob_at_context_end(ctx, end, this);

    rt_leave_level(ctx);
    return result;
}

// --- Its class and containers ------------------------------------------------------------------------------

int32_t OB_OBJECT_LOCAL::getClassRef(OB_RUNTIME_CLASS** out) {
    *out = class_;
    return KX_OK;
}

int32_t OB_OBJECT_LOCAL::getClassName(const char16_t** out) {
    *out = class_->name;
    return class_->name ? KX_OK : KX_FAIL;
}

int32_t OB_OBJECT_LOCAL::getParent(OB_OBJECT** out) {
    *out = parent_;
    return KX_OK;
}

static OB_GROUP* group_of(OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    return type ? type->group : nullptr;
}

OB_OBJECT* OB_OBJECT_LOCAL::outerContainer(OB_OBJECT* instance) {
    const OB_GROUP* group = group_of(instance);
    OB_OBJECT* parent = nullptr;
    while (instance->getParent(&parent) >= 0 && parent && group_of(parent) == group)
        instance = parent;
    return instance;
}

OB_OBJECT* OB_OBJECT_LOCAL::ownerWindow(OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    if (!type || !type->is_menu)
        return outerContainer(instance);
    OBDATA owner;
    return instance->getProperty(fields::menu::parentwindow, &owner) >= 0 && owner.is_object()
               ? owner.instance
               : nullptr;
}

// --- Fields ------------------------------------------------------------------------------------------------

int32_t OB_OBJECT_LOCAL::getFieldCount(uint32_t* out) {
    *out = field_count_;
    return KX_OK;
}

int32_t OB_OBJECT_LOCAL::getBaseFieldCount(uint32_t* out) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(class_->group, class_->handle);
    *out = type && type->class_decl ? type->class_decl->base_image_fields : 0u;
    return KX_OK;
}

int32_t OB_OBJECT_LOCAL::getProperty(uint32_t index, OBDATA* out) {
    if (index >= field_count_) {
        *out = ob_node(uint64_t{0}, 0x0007, OB_LONG);
        return KX_FAIL;
    }
    *out = fields()[index];
    return KX_OK;
}

int32_t OB_OBJECT_LOCAL::getPropertyItem(uint32_t, OBDATA* out) {
    return getProperty(0, out);
}

int32_t OB_OBJECT_LOCAL::getFieldAddress(uint32_t index, OBDATA** out) {
    return getFieldLvalue(index, out) == 1 ? KX_OK : KX_FAIL;
}

int32_t OB_OBJECT_LOCAL::getFieldLvalue(uint32_t index, OBDATA** out) {
    *out = index < field_count_ ? &fields()[index] : nullptr;
    return *out != nullptr;
}

int32_t OB_OBJECT_LOCAL::setProperty(uint32_t index, OBDATA* value) {
    if (index >= field_count_)
        return KX_FAIL;
    OBDATA* field = &fields()[index];
    if (field->is_array() && !ot_is_any(field) && !value->is_array() && !value->is_null())
        return KX_FAIL;
    return ot_set_lvalue(session, class_->group->id, field, value, false) ? KX_OK : KX_FAIL;
}

void OB_OBJECT_LOCAL::markReferences() {
    if (parent_)
        parent_->markUsed();
    for (const OBDATA& field : std::span(fields(), field_count_))
        ob_mark_value_references(session, &field);
}

// --- Calls -------------------------------------------------------------------------------------------------

int32_t OB_OBJECT_LOCAL::invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                      OBDATA* arguments, OBDATA* result) {
    COB_THIS* ctx = session; // the call can end the instance
    const int32_t status = (as ? as : class_)->invokeStatic(ctx, this, vtable_id, count, arguments, result);
    if (status == OB_ENDED_BY_ERROR || status == OB_ENDED_BY_STOP)
        return status;
    return rt_report_call_failure(ctx, status, errors::no_such_function);
}

int32_t OB_OBJECT_LOCAL::invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name,
                                       uint32_t count, OBDATA* arguments, OBDATA* result) {
    COB_THIS* ctx = session;
    const int32_t status =
        (as ? as : class_)->invokeDynamic(ctx, this, event, name, count, arguments, result);
    return rt_report_call_failure(ctx, status, errors::no_dynamic_function);
}

int32_t OB_OBJECT_LOCAL::invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                           OBDATA* arguments) {
    return rt_report_call_failure(
        session, (as ? as : class_)->invokeStaticAsync(session, this, vtable_id, count, arguments),
        errors::no_such_function);
}

int32_t OB_OBJECT_LOCAL::invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name,
                                            uint32_t count, OBDATA* arguments) {
    return rt_report_call_failure(
        session, (as ? as : class_)->invokeDynamicAsync(session, this, event, name, count, arguments),
        errors::no_dynamic_function);
}

// --- Operations on any instance ----------------------------------------------------------------------------

int32_t ob_invoke_static(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                         OBDATA* arguments, OBDATA* result) {
    return instance->invokeStatic(as, vtable_id, count, arguments, result);
}

OB_RUNTIME_CLASS* ob_get_obinst_class_ref(COB_THIS*, OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    return type;
}

uint16_t ob_get_obinst_class(COB_THIS* ctx, OB_OBJECT* instance, OB_GROUP** group) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    if (group)
        *group = type ? type->group : nullptr;
    return type ? type->handle : OB_NO_CLASS;
}

OB_OBJECT* ob_get_primary_rtinst(COB_THIS* ctx, OB_OBJECT* instance) {
    while (OB_OBJECT* parent = ob_get_parent_obinst(ctx, instance))
        instance = parent;
    return instance;
}

uint32_t ob_destroy_rtinst(COB_THIS*, OB_OBJECT* instance) {
    return instance->destroy(false, false) >= 0;
}

uint32_t ob_is_rtinst_autoinstantiate(COB_THIS* ctx, OB_OBJECT* instance) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    const OB_TYPE_DESCRIPT* descriptor = type ? ob_declared_descriptor(type->group, type->handle) : nullptr;
    return descriptor && descriptor->decl->flags & OB_DECL_AUTOMATIC;
}

OB_OBJECT* ob_copy_rtinst(COB_THIS* ctx, OB_OBJECT* instance) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_copy_rtinst");
    if (!instance || !instance->holderCount())
        return instance;
    OB_OBJECT* copy = nullptr;
    instance->clone(&copy);
    if (shr_log_wanted(ctx->log)) [[unlikely]] {
        const char16_t* name = nullptr;
        instance->getClassName(&name);
        kx_log(ctx, OB_LOG_CLASSES,
               u"In ob_copy_rtinst, Class:     %s\n%I                 From Obinst id: %#08lX\n%I"
               u"                   To Obinst id: %#08lX\n",
               name, instance, copy);
    }
    return copy;
}

OBDATA* ob_instance_lv(COB_THIS*, OB_OBJECT* instance, uint32_t field) {
    OBDATA* cell = nullptr;
    return instance->getFieldLvalue(field, &cell) == 1 ? cell : nullptr;
}

static uint16_t class_group(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_GROUP* group;
    ob_get_obinst_class(ctx, instance, &group);
    return group ? group->id : OB_NO_GROUP;
}

static OBDATA packet_node(OB_REFPAK* packet, uint16_t value_flags) {
    constexpr uint16_t EMPTY = OB_REF_PACKET | OB_NULL;
    return packet ? ob_node(packet, (value_flags & ~OB_REFERENCE) | OB_REF_PACKET, packet->type)
                  : ob_node(uint64_t{0}, EMPTY, OB_VOID);
}

void ob_instance_fldupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field) {
    OB_REFPAK* packet = ot_build_field_refpak(ctx, class_group(ctx, instance), instance, field, true);
    *out = packet_node(packet, packet ? packet->flags : uint16_t{0});
}

int32_t ob_set_field_checked(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* value) {
    const OBDATA* cell = ob_instance_lv(ctx, instance, field);
    if (cell && !ot_is_any(cell) && !value->is_null()) {
        OB_GROUP* group;
        ob_get_obinst_class(ctx, instance, &group);
        const OB_VALUE_CLASS source = ob_get_value_class_info(ctx, value);
        uint32_t relation;
        const OT_VERDICT verdict =
            ot_check_types(ctx, group, cell->type, cell->is_array(), ob_group_data(ctx, source.group),
                           source.type, source.array, &relation);
        constexpr uint32_t FIELD_CLASS_IS_NARROWER = 2;
        if (verdict != OT_FITS || relation == FIELD_CLASS_IS_NARROWER ||
            !ot_convert_for_cell(ctx, cell, group, value))
            return KX_FAIL;
    }
    return instance->setProperty(field, value);
}
