#include "engine/calls/fncall.h"

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/ottext.h"
#include "engine/calls/rtcall.h"
#include "engine/loop/rttextcells.h"
#include "engine/operators/otanynumber.h"
#include "h/obremote.h"
#include "numbers/errors.h"

#include <algorithm>

// --- Values that functions give ----------------------------------------------------------------------------

FnNewText fn_new_text(COB_THIS* ctx, uint64_t length) {
    char16_t* text = length < INT32_MAX ? ob_alloc_string(ctx, static_cast<uint32_t>(length + 1)) : nullptr;
    if (text)
        text[length] = 0;
    return {text};
}

FnNewText fn_join(COB_THIS* ctx, std::initializer_list<FnText> parts) {
    uint64_t length = 0;
    for (const FnText part : parts)
        length += part.size();
    const FnNewText joined = fn_new_text(ctx, length);
    if (char16_t* end = joined.text) {
        for (const FnText part : parts)
            end = std::ranges::copy(part, end).out;
    }
    return joined;
}

FnNewBlob fn_new_blob(COB_THIS* ctx, FnBytes bytes) {
    OB_BLOB* blob =
        bytes.size() < INT32_MAX ? ob_alloc_blob(ctx, static_cast<uint32_t>(bytes.size())) : nullptr;
    if (blob)
        std::ranges::copy(bytes, reinterpret_cast<char*>(blob->bytes()));
    return {blob};
}

FnNewArray<OB_STRING> fn_new_texts(COB_THIS* ctx, std::span<const std::u16string> texts) {
    const auto count = static_cast<uint32_t>(texts.size());
    OB_NARRAY* array =
        ot_array_create_cells(ctx, ob_class_key(OB_NO_GROUP, OB_STRING), OB_NEW_POINTER, nullptr, count);
    for (uint32_t i = 0; array && i < count; ++i)
        *ob_narray_cell(array, i) = ob_node(ob_dup_string(ctx, texts[i].c_str()), OB_NEW_POINTER, OB_STRING);
    return {array};
}

void FnOutput::put_cell(uint64_t value, uint16_t flags, uint16_t type, bool null) {
    slot_.node = ob_node(value, flags | null, type);
}

void FnOutput::put_block(void* block, uint16_t flags, uint16_t type, bool null) {
    slot_.node = ob_node(block, flags, type);
    if (null)
        ot_free_val_ptr(ctx_, &slot_.node);
    else if (!block)
        rt_error(ctx_, errors::out_of_memory);
    slot_.node.flags |= !slot_.node.data;
}

template <FnNumber T>
void FnOutput::put(T number, bool null) {
    constexpr OB_VALUE_TYPE TYPE = FN_NUMBER_TYPE<T>;
    sf_set_number<TYPE>(&slot_, static_cast<OT_NUMBER<TYPE>>(number), null);
    slot_.node.declared = 0;
}

void FnOutput::put(FnText text, bool null) {
    if (const char16_t* single = null ? nullptr : rt_single_unit(text)) {
        slot_.node = ob_node(single, OB_NEW_POINTER | OB_BORROWED, OB_STRING);
        return;
    }
    const FnNewText copy = null ? FnNewText{} : fn_new_text(ctx_, text.size());
    if (copy.text)
        text.copy(copy.text, text.size());
    put(copy, null);
}

void FnOutput::put(FnNewText made, bool null) {
    if (!made.text && !null && (made = fn_new_text(ctx_, 0)).text)
        rt_error(ctx_, errors::out_of_memory);
    put_block(made.text, OB_NEW_POINTER, OB_STRING, null);
}

void FnOutput::put(FnBytes bytes, bool null) {
    put(null ? FnNewBlob{} : fn_new_blob(ctx_, bytes), null);
}

void FnOutput::put(FnNewBlob made, bool null) {
    if (!made.blob && !null && (made.blob = ob_alloc_blob(ctx_, 0)))
        rt_error(ctx_, errors::out_of_memory);
    put_block(made.blob, OB_NEW_POINTER, OB_BINARY, null);
}

void FnOutput::put_moment(const ShrDateTime& moment, uint16_t type, bool null) {
    put_block(null ? nullptr : ob_dup_time(ctx_, &moment), OB_NEW_POINTER, type, null);
}

void FnOutput::return_it() {
    const OBDATA& node = slot_.node;
    if (rt_is_handed_on(node.type) && ctx_->return_value->node.storage() != OB_KIND_POINTER) {
        sf_set(ctx_->return_value, node.value, node.flags, node.type);
        ctx_->return_value->node.slot.flags = RT_SLOT_RETURNED;
        return;
    }
    ot_set_return_from_slot(ctx_, &slot_,
                            ob_is_class_type(slot_.node.type) ? ctx_->sys_group_id : OB_NO_GROUP);
}

// An object must be of the variable's class.
static bool assign(COB_THIS* ctx, OB_REFPAK* packet, OBDATA& value) {
    return value.is_object() ? ot_assign_ref_obinst(ctx, packet, value.instance, value.is_null(), value.type)
                             : ot_assign_ref_any(ctx, packet, &value);
}

bool FnOutput::assign_it(OB_REFPAK* packet) {
    const bool assigned = packet && assign(ctx_, packet, slot_.node);
    if (!ot_in_own_room(&slot_.node))
        ot_free_val_ptr(ctx_, &slot_.node);
    return assigned;
}

// --- Values that functions are given -----------------------------------------------------------------------

static constexpr OBDATA NO_VALUE = {{0}, OB_NULL, OB_VOID, {0}};

FnValue::FnValue(COB_THIS* ctx, const OBDATA* cell) : ctx_(ctx), cell_(cell) {
    if (cell && cell->is_packet())
        cell_ = cell->packet ? ot_packet_cell(ctx, cell->packet) : nullptr;
    if (!cell_)
        cell_ = &NO_VALUE;
}

template <class T>
T FnValue::number() const {
    using Number = OT_NUMBER<FN_NUMBER_TYPE<T>>;
    Number number = OT_ZERO<Number>;
    if (!is_null()) {
        ot_with_number_type(type(), [&]<OB_VALUE_TYPE FROM>() {
            number = ot_convert_number<Number>(ot_read_number<FROM>(ctx_, cell_));
            return 1u;
        });
    }
    return static_cast<T>(number);
}

template <class T>
T FnValue::text() const {
    const void* data = type() == OB_STRING && !is_null() ? ot_node_data(ctx_, cell_) : nullptr;
    const char16_t* units = data ? static_cast<const char16_t*>(data) : u"";
    if constexpr (std::same_as<T, FnText>)
        return {units, ot_text_length(ctx_, units)};
    else
        return units;
}
template FnText FnValue::text() const;
template const char16_t* FnValue::text() const;

FnBytes FnValue::bytes() const {
    const void* data = type() == OB_BINARY && !is_null() ? ot_node_data(ctx_, cell_) : nullptr;
    const auto* blob = static_cast<const OB_BLOB*>(data);
    return blob ? FnBytes(reinterpret_cast<const char*>(blob->bytes()), blob->size) : "";
}

ShrDateTime FnValue::moment() const {
    ShrDateTime moment = {};
    if (const void* data = is_moment() && !is_null() ? ot_node_data(ctx_, cell_) : nullptr)
        std::memcpy(&moment, data, sizeof moment); // constants lie at any address
    return moment;
}

// Takes the next argument if it is a value of just that form, and isn't null.
const OBDATA* FnArguments::next_if(uint16_t type, uint16_t flags) {
    constexpr uint16_t FORM = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    const OBDATA* cell = ctx_->args.first && has_more() ? rt_argument(ctx_->args, ctx_->args.next) : nullptr;
    if (!cell || cell->type != type || (cell->flags & FORM) != (flags & FORM) || cell->is_packet())
        return nullptr;
    ++ctx_->args.next;
    return cell;
}

int32_t FnArguments::read(std::type_identity<int32_t> type) {
    const OBDATA* cell = next_if(OB_LONG, OB_NEW_LONG);
    return cell ? static_cast<int32_t>(cell->value) : read<int32_t>(type);
}

FnText FnArguments::read(std::type_identity<FnText> type) {
    const OBDATA* cell = next_if(OB_STRING, OB_NEW_POINTER);
    if (!cell)
        return read<FnText>(type);
    return cell->text ? FnText(cell->text, ot_text_length(ctx_, cell->text)) : u"";
}

#define NUMBER(T)                                                                                            \
    template void FnOutput::put(T, bool);                                                                    \
    template T FnValue::number() const;
NUMBER(uint8_t)
NUMBER(int16_t)
NUMBER(uint16_t)
NUMBER(int32_t)
NUMBER(uint32_t)
NUMBER(int64_t)
NUMBER(FnLongPtr)
NUMBER(float)
NUMBER(double)
NUMBER(ShrDecimal)
#undef NUMBER

OBDATA* FnRef::cell() const {
    return packet_ ? ot_packet_cell(ctx_, packet_) : nullptr;
}

bool FnRef::is_copy() const {
    return packet_ && ob_is_remote(*packet_);
}

bool FnRef::set_null() const {
    const OBDATA* held = cell();
    if (!held)
        return false;
    OBDATA null = ob_node(uint64_t{0}, (held->flags | OB_NULL) & ~OB_BORROWED, held->type);
    if (held->is_array() && ot_is_any(held)) // or it could arrive as an empty array
        null = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
    if (!null.is_array())
        return ot_assign_ref_any(ctx_, packet_, &null);
    // A null array is still there, without items.
    if (!rtDataCopy(ctx_, &null, held, true))
        return false;
    const bool stored =
        ot_assign_lvalue_array(ctx_, &null, nullptr, 1) && ot_assign_ref_any(ctx_, packet_, &null);
    ot_free_out_node(ctx_, &null);
    return stored;
}

std::span<uint8_t> FnRef::blob_in_place() const {
    OBDATA* variable = cell();
    if (FnValue(ctx_, variable).as<FnBytes>().empty())
        return {};
    if (!ot_owns_data(ctx_, variable) && !ot_dup_node_data(ctx_, variable))
        return {};
    return {variable->blob->bytes(), variable->blob->size};
}

// --- Calls -------------------------------------------------------------------------------------------------

bool fn_is_forbidden(COB_THIS* ctx, const char16_t* display_name) {
    if (ctx->service_flags)
        _rt_formatted_error(ctx, errors::forbidden_function, display_name);
    return ctx->service_flags != 0;
}
