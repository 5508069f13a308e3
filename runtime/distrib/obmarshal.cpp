/*
 * Turns a session's values into OB_MARSHALED, which refers to nothing that the receiver couldn't
 * use. ob_marshal empties the output and picks a form: arrays and structures are copied by
 * recursion through ob_marshal, other objects are exported by reference or lent, what lies out of
 * line is copied as bytes, and the rest fits into a word. The other three entrances use the same
 * helpers for passed blobs, exceptions and variables. The border decides what is written about
 * classes and whether proxies keep their reference. A refusal anywhere ends the whole recursion
 * with false and leaves the output half filled.
 */
#include "distrib/obmarshal.h"

#include "classes/queries/obclassinfo.h"
#include "classes/types/obdigest.h"
#include "core/arrays/obarray.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otnesting.h"
#include "distrib/obproxy.h"
#include "groups/loading/obversions.h"
#include "shr/text/shr_text.h"

namespace {

// The text "abc" takes (3 + 1) * 2 = 8 bytes with its final zero. A blob counts with its header,
// since marshal_data copies both in one piece.
size_t data_size(uint16_t type, const void* data) {
    if (type == OB_STRING)
        return (shr_str_length(static_cast<const char16_t*>(data)) + 1) * sizeof(char16_t);
    if (type == OB_BINARY)
        return sizeof(OB_BLOB) + static_cast<const OB_BLOB*>(data)->size;
    return ob_type_info(type).data_size;
}

bool marshal_data(COB_THIS* ctx, const OBDATA& value, OB_MARSHALED* out) {
    out->form = OB_MARSHALED::DATA;
    // The copy is stored behind a pointer even if the value was a constant. A null value leaves
    // `data` empty, and the flags tell the rest.
    out->flags = ob_with_storage(out->flags, OB_KIND_POINTER);
    if (const void* data = value.is_null() ? nullptr : ot_node_data(ctx, &value))
        out->data.assign(static_cast<const char*>(data), data_size(value.type, data));
    // Cursors and procs can't travel, so what has been filled in for them is to be dropped.
    return value.type != OB_CURSOR && value.type != OB_PROC;
}

// An inline value travels in its cell. For a value out of line the address is replaced by the
// size, and the data goes into the 16 bytes beside the cell, so canPack must have accepted the
// type. A size of 0 remains for null.
OB_MARSHALED::Packed packed_element(COB_THIS* ctx, const OBDATA& value, uint32_t data_size) {
    OB_MARSHALED::Packed element = {value, {}};
    if (value.storage() != OB_KIND_POINTER && value.storage() != OB_KIND_CONSTANT)
        return element;
    element.cell.flags = ob_with_storage(value.flags, OB_KIND_POINTER);
    element.cell.value = 0;
    if (const void* data = value.is_null() ? nullptr : ot_node_data(ctx, &value)) {
        element.cell.value = data_size;
        std::memcpy(element.data.data(), data, data_size);
    }
    return element;
}

bool marshal_array(OB_BORDER border, const OB_NARRAY& array, OB_MARSHALED* out) {
    // Elements and fields can be arrays and structures themselves, so the recursion passes here at
    // every level. The level lasts until this call returns.
    const NestingLevel level;
    if (ot_refuses(border.ctx, level))
        return false;
    out->form = OB_MARSHALED::ARRAY;
    out->type = ob_key_type(array.element_type);
    out->class_of = {border.ctx, array.element_type};
    out->word = array.flags;
    if (border.isOutside() && out->class_of) // a peer learns from these flags what kind of class it is
        out->word = ot_type_node_flags(border.ctx, array.element_type);
    if (array.kind != OB_NARRAY_DYNAMIC)
        out->bounds.assign(array.bounds(), array.bounds() + array.dimensions);
    // The transport to which objects are lent looks at the items itself.
    if (!border.lends_objects && OB_MARSHALED::canPack(out->type)) {
        const uint32_t data_size = ob_type_info(out->type).data_size;
        // Packed elements leave `items` empty; the receiver gets their number from the length of
        // `data`, through packedCount.
        out->data.reserve(array.used() * sizeof(OB_MARSHALED::Packed));
        for (uint32_t i = 0; i < array.used(); ++i)
            out->pack(packed_element(border.ctx, *ob_narray_cell(&array, i), data_size));
        return true;
    }
    out->items.resize(array.used());
    for (uint32_t i = 0; i < array.used(); ++i) {
        if (!ob_marshal(border, *ob_narray_cell(&array, i), ob_key_group(array.element_type), &out->items[i]))
            return false;
    }
    return true;
}

bool marshal_structure(OB_BORDER border, OB_OBJECT* structure, OB_MARSHALED* out) {
    COB_THIS* ctx = border.ctx;
    const NestingLevel level;
    if (ot_refuses(ctx, level))
        return false;
    out->form = OB_MARSHALED::STRUCTURE;
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx, structure);
    out->class_of = {ctx, type};
    // Word i belongs to field i, so a receiver with another version of the class can find its own
    // field for each item.
    if (!border.isOutside() && ctx->clear_new_data == OB_SEVERAL_FILES) {
        const std::vector<uint32_t> fields = ob_named_fields(ctx, type);
        out->data.assign(reinterpret_cast<const char*>(fields.data()), fields.size() * sizeof fields[0]);
    }
    out->items.resize(ob_get_no_fields(ctx, structure));
    for (uint32_t i = 0; i < out->items.size(); ++i) {
        OBDATA field;
        if (structure->getProperty(i, &field) < 0 ||
            !ob_marshal(border, field, ob_key_group(type), &out->items[i]))
            return false;
        // This has to follow ob_marshal, which empties the item first. The declared class is added
        // for a peer that lacks the class of the instance.
        if (border.isOutside() && ob_names_class(field.type) && !ot_is_any(&field))
            out->items[i].as_class = {ctx, ob_class_key(ob_key_group(type), field.type)};
    }
    return true;
}

bool marshal_object(OB_BORDER border, OB_OBJECT* object, OB_MARSHALED* out) {
    auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
    // A proxy is never copied as a structure, whatever its class: the fields are elsewhere.
    if (object && !proxy && ob_is_rtinst_autoinstantiate(border.ctx, object))
        return marshal_structure(border, object, out);
    out->form = OB_MARSHALED::OBJECT;
    if (border.lends_objects)
        out->lent = object;
    if (!object || border.lends_objects)
        return true;
    // Within the process a proxy hands on the reference that it has, so the receiver reaches the
    // object's own session without a detour. If it has none, the proxy itself is exported below.
    if (proxy && !border.isOutside())
        out->reference = proxy->getReference();
    if (OB_LOCAL_SESSION* session = out->reference ? nullptr : ob_get_local_session(border.ctx))
        out->reference = session->referenceObject(object);
    // A proxy that knows its class by name passes that on; if it can't tell, the class of the
    // instance is taken.
    if (const char16_t* name; border.isOutside() && proxy && proxy->getClassName(&name) >= 0)
        out->class_of = OB_FOREIGN_CLASS(name);
    else if (border.isOutside())
        out->class_of = {border.ctx, ob_get_obinst_class_hndl(border.ctx, object)};
    return bool(out->reference);
}

} // namespace

// Packing needs one fixed size of at most 16 bytes. An out-of-line type with size 0 in the table
// has values of varying length, so its elements become items.
bool OB_MARSHALED::canPack(uint16_t type) {
    const OB_TYPE_INFO& info = ob_type_info(type);
    return info.attribute != OT_ATTR_OPEN && (!info.is_out_of_line() || info.data_size != 0) &&
           info.data_size <= sizeof(Packed::data);
}

// After marshal_data a blob of 100 bytes lies in `data` behind its header. After ob_marshal_passed
// `data` has the header alone, and the 100 bytes are in `bytes`.
std::span<const uint8_t> OB_MARSHALED::blobBytes() const {
    if (data.size() <= sizeof(OB_BLOB))
        return bytes;
    return std::span(reinterpret_cast<const uint8_t*>(data.data()), data.size()).subspan(sizeof(OB_BLOB));
}

bool ob_marshal(OB_BORDER border, const OBDATA& value, uint16_t group, OB_MARSHALED* out) {
    *out = {};
    // These two flags say how the cell relates to its data in this session, which doesn't hold for
    // the copy.
    out->flags = value.flags & ~(OB_REFERENCE | OB_BORROWED);
    out->type = value.type;
    if (value.is_array())
        return value.storage() == OB_KIND_POINTER && value.array && marshal_array(border, *value.array, out);
    if (value.is_object())
        return marshal_object(border, value.is_null() ? nullptr : value.instance, out);
    if (value.storage() == OB_KIND_POINTER || value.storage() == OB_KIND_CONSTANT)
        return marshal_data(border.ctx, value, out);
    out->word = value.value;
    if (ob_names_class(value.type)) {
        // An enumerated value keeps its low 16 bits. Its class is found through the group, as the
        // handle alone doesn't identify it.
        out->word = static_cast<uint16_t>(value.value);
        out->class_of = {border.ctx, ob_enum_class(value, group)};
    }
    return true;
}

bool ob_marshal_passed(OB_BORDER border, OBDATA* value, uint16_t group, OB_MARSHALED* out) {
    const bool is_blob = value->type == OB_BINARY && !value->is_array() && !value->is_null() &&
                         value->storage() == OB_KIND_POINTER && value->data;
    if (!is_blob || !border.isOutside())
        return ob_marshal(border, *value, group, out);
    auto* blob = static_cast<OB_BLOB*>(value->data);
    *out = {};
    out->form = OB_MARSHALED::DATA;
    out->flags = value->flags & ~(OB_REFERENCE | OB_BORROWED);
    out->type = OB_BINARY;
    out->data.assign(reinterpret_cast<const char*>(blob), sizeof *blob);
    out->bytes = {blob->bytes(), blob->size};
    // An owned blob changes hands, and the cell is cleared so that freeing the value later doesn't
    // free the blob too. Otherwise `bytes` points into memory that someone else keeps.
    if (!(value->flags & OB_REFERENCE) && ot_owns_data(border.ctx, value)) {
        out->blob = ob_own(border.ctx, blob);
        value->value = 0;
    }
    return true;
}

bool ob_marshal_copy(OB_BORDER border, OB_OBJECT* object, OB_MARSHALED* out) {
    *out = {};
    // There is no cell to take flags from, and the default, OB_NULL, would make the copy count as
    // null.
    out->flags = OB_NEW_POINTER;
    return marshal_structure(border, object, out);
}

bool ob_marshal_variable(OB_BORDER border, const OB_REFPAK& packet, OB_MARSHALED* out) {
    const OBDATA* variable = ot_packet_cell(border.ctx, &packet);
    if (!variable || !ob_marshal(border, *variable, packet.group, out))
        return false;
    // Both additions come after ob_marshal, which would have wiped them.
    out->declared = variable->declared;
    if (ob_names_class(packet.type))
        out->as_class = {border.ctx, ob_class_key(packet.group, packet.type)};
    return true;
}
