#include "distrib/obmarshal.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "distrib/obproxy.h"
#include "engine/calls/rtargs.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <cstring>

// --- Out ---------------------------------------------------------------------------------------------------

namespace {

size_t data_size(uint16_t type, const void* data) {
    if (type == OB_STRING)
        return (shr_str_length(static_cast<const char16_t*>(data)) + 1) * sizeof(char16_t);
    if (type == OB_BINARY)
        return sizeof(OB_BLOB) + static_cast<const OB_BLOB*>(data)->size;
    return ob_type_info(type).data_size;
}

bool marshal_data(COB_THIS* ctx, const OBDATA& value, OB_MARSHALED* out) {
    out->form = OB_MARSHALED::DATA;
    out->flags = ob_with_storage(out->flags, OB_KIND_POINTER);
    if (const void* data = value.is_null() ? nullptr : ot_node_data(ctx, &value))
        out->data.assign(static_cast<const char*>(data), data_size(value.type, data));
    return value.type != OB_CURSOR && value.type != OB_PROC;
}

bool marshal_array(COB_THIS* ctx, const OB_NARRAY& array, OB_MARSHALED* out) {
    out->form = OB_MARSHALED::ARRAY;
    out->type = ob_key_type(array.element_type);
    out->class_of = {ctx, array.element_type};
    out->word = array.flags;
    if (array.kind != OB_NARRAY_DYNAMIC)
        out->bounds.assign(array.bounds(), array.bounds() + array.dimensions);
    out->items.resize(array.used());
    for (uint32_t i = 0; i < array.used(); ++i) {
        if (!ob_marshal(ctx, *ob_narray_cell(&array, i), ob_key_group(array.element_type), &out->items[i]))
            return false;
    }
    return true;
}

bool marshal_structure(COB_THIS* ctx, OB_OBJECT* structure, OB_MARSHALED* out) {
    out->form = OB_MARSHALED::STRUCTURE;
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx, structure);
    out->class_of = {ctx, type};
    out->items.resize(ob_get_no_fields(ctx, structure));
    for (uint32_t i = 0; i < out->items.size(); ++i) {
        OBDATA field;
        if (structure->getProperty(i, &field) < 0 ||
            !ob_marshal(ctx, field, ob_key_group(type), &out->items[i]))
            return false;
    }
    return true;
}

bool marshal_object(COB_THIS* ctx, OB_OBJECT* object, OB_MARSHALED* out) {
    const auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
    if (object && !proxy && ob_is_rtinst_autoinstantiate(ctx, object))
        return marshal_structure(ctx, object, out);
    out->form = OB_MARSHALED::OBJECT;
    if (proxy)
        out->reference = proxy->reference;
    else if (OB_LOCAL_SESSION* session = object ? ob_get_local_session(ctx) : nullptr)
        out->reference = session->referenceObject(object);
    return !object || out->reference;
}

} // namespace

bool ob_marshal(COB_THIS* ctx, const OBDATA& value, uint16_t group, OB_MARSHALED* out) {
    *out = {};
    out->flags = value.flags & ~(OB_REFERENCE | OB_BORROWED);
    out->type = value.type;
    if (value.is_array())
        return value.storage() == OB_KIND_POINTER && value.array && marshal_array(ctx, *value.array, out);
    if (value.is_object())
        return marshal_object(ctx, value.is_null() ? nullptr : value.instance, out);
    if (value.storage() == OB_KIND_POINTER || value.storage() == OB_KIND_CONSTANT)
        return marshal_data(ctx, value, out);
    out->word = value.value;
    if (ob_names_class(value.type))
        out->class_of = {ctx, ob_class_key(group, value.type)};
    return true;
}

bool ob_marshal_copy(COB_THIS* ctx, OB_OBJECT* object, OB_MARSHALED* out) {
    *out = {};
    out->flags = OB_NEW_POINTER;
    return marshal_structure(ctx, object, out);
}

bool ob_marshal_variable(COB_THIS* ctx, const OB_REFPAK& packet, OB_MARSHALED* out) {
    const OBDATA* variable = ot_packet_cell(ctx, &packet);
    if (!variable || !ob_marshal(ctx, *variable, packet.group, out))
        return false;
    out->declared = variable->declared;
    if (out->form == OB_MARSHALED::OBJECT)
        out->class_of = {ctx, ob_class_key(packet.group, packet.type)};
    return true;
}

// --- In ----------------------------------------------------------------------------------------------------

namespace {

bool set_class(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group) {
    const OB_CLASS_KEY type = value.class_of.find(ctx);
    if (ob_key_type(type) == OB_NO_CLASS)
        return false;
    cell->type = ob_key_type(type);
    *group = ob_key_group(type);
    return true;
}

bool unmarshal_data(COB_THIS* ctx, const std::string& data, OBDATA* cell) {
    if (data.empty())
        return true;
    cell->data = obReallocDebug(ctx, nullptr, data.size(), ctx->lvalue_subpool);
    if (cell->data)
        std::memcpy(cell->data, data.data(), data.size());
    return cell->data;
}

bool unmarshal_array(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group) {
    const OB_CLASS_KEY type = value.class_of.find(ctx);
    if (ob_key_type(type) == OB_NO_CLASS)
        return false;
    const auto count = static_cast<uint32_t>(value.items.size());
    const OT_SHAPE shape = {count, static_cast<uint32_t>(value.bounds.size()), value.bounds.data()};
    cell->array = ot_array_create_cells(ctx, type, static_cast<uint16_t>(value.word),
                                        shape.dimensions ? &shape : nullptr, count);
    cell->type = ob_key_type(type);
    *group = ob_key_group(type);
    for (uint32_t i = 0; cell->array && i < count; ++i) {
        OBDATA* element = ob_narray_cell(cell->array, i);
        uint16_t element_group;
        if (!ob_unmarshal(ctx, value.items[i], element, &element_group, OB_HOLDER_TRACED))
            return false;
        if (cell->type == OB_ANY)
            element->declared = OB_DECLARED_ANY;
        else
            element->type = cell->type;
    }
    return cell->array;
}

void hold(COB_THIS* ctx, OB_OBJECT* object, OBDATA* cell, uint16_t* group, OB_HOLDER_KIND holder) {
    const OB_CLASS_KEY type =
        object ? ob_get_obinst_class_hndl(ctx, object) : ob_class_key(ctx->sys_group_id, classes::korvobject);
    cell->instance = object;
    cell->type = ob_key_type(type);
    *group = ob_key_group(type);
    if (object)
        object->insertReference(&cell->instance, holder);
}

bool fill_structure(COB_THIS* ctx, const OB_MARSHALED& value, OB_OBJECT* const& structure) {
    if (!structure || ob_get_no_fields(ctx, structure) != value.items.size())
        return false;
    for (uint32_t i = 0; i < value.items.size(); ++i) {
        ArrivedValue field(ctx);
        if (!field.receive(value.items[i]) || !structure || structure->setProperty(i, &field.cell) < 0)
            return false;
    }
    return true;
}

bool unmarshal_structure(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group,
                         OB_HOLDER_KIND holder) {
    const OB_CLASS_KEY type = value.class_of.find(ctx);
    hold(ctx, ob_key_type(type) == OB_NO_CLASS ? nullptr : ob_create_obinst(ctx, type), cell, group, holder);
    return fill_structure(ctx, value, cell->instance);
}

bool unmarshal_object(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group,
                      OB_HOLDER_KIND holder) {
    OB_OBJECT* object = nullptr;
    if (const Counted<OB_REMOTE_REFERENCE>& reference = value.reference) {
        if (reference->session.get() == ob_find_local_session(ctx))
            object = reference->session->findObject(reference->id);
        else if (OB_OBJECT_REMOTE::create(ctx, reference, &object) < 0)
            return false;
    }
    hold(ctx, object, cell, group, holder);
    return !value.class_of || set_class(ctx, value, cell, group);
}

} // namespace

bool ob_unmarshal(COB_THIS* ctx, const OB_MARSHALED& value, OBDATA* cell, uint16_t* group,
                  OB_HOLDER_KIND holder) {
    *cell = ob_node(uint64_t{0}, value.flags, value.type);
    cell->declared = value.declared;
    *group = OB_NO_GROUP;
    switch (value.form) {
    case OB_MARSHALED::DATA: return unmarshal_data(ctx, value.data, cell);
    case OB_MARSHALED::OBJECT: return unmarshal_object(ctx, value, cell, group, holder);
    case OB_MARSHALED::STRUCTURE: return unmarshal_structure(ctx, value, cell, group, holder);
    case OB_MARSHALED::ARRAY: return unmarshal_array(ctx, value, cell, group);
    default: cell->value = value.word; return !value.class_of || set_class(ctx, value, cell, group);
    }
}

bool ArrivedValue::receive(const OB_MARSHALED& value) {
    return ob_unmarshal(ctx_, value, &cell, &group, OB_HOLDER_ROOT);
}

ArrivedValue::~ArrivedValue() {
    rtDataFree(ctx_, &cell);
}
