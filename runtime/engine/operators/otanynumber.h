// Numbers and texts whose type is known only from their cell.
#pragma once

#include "engine/instructions/sfnumber.h"

// Calls the template `visit` for the one of the types that `type` is, and gives its result; else 0.
template <OB_VALUE_TYPE... TYPES, class Visit>
[[gnu::always_inline]] inline uint32_t ot_with_type(uint16_t type, Visit visit) {
    uint32_t result = 0;
    (void)((type == TYPES && (result = visit.template operator()<TYPES>(), true)) || ...);
    return result;
}
template <class Visit>
uint32_t ot_with_number_type(uint16_t type, Visit visit) {
    return ot_with_type<OB_LONG, OB_INT, OB_DOUBLE, OB_DEC, OB_FLOAT, OB_UINT, OB_ULONG, OB_HANDLE,
                        OB_LONGLONG, OB_BYTE>(type, visit);
}
// Those in which operators compute.
template <class Visit>
uint32_t ot_with_common_type(uint16_t type, Visit visit) {
    return ot_with_type<OB_LONG, OB_DOUBLE, OB_DEC, OB_FLOAT, OB_ULONG, OB_HANDLE, OB_LONGLONG>(type, visit);
}

inline bool ot_is_number(uint16_t type) {
    return ob_type_info(type).attribute == OT_ATTR_NUMBER;
}

using OT_TYPE_MATRIX = std::array<std::array<uint8_t, OB_VALUE_TYPES>, OB_VALUE_TYPES>;
template <OT_OPERATOR OP>
constexpr OT_TYPE_MATRIX ot_operand_types = [] {
    OT_TYPE_MATRIX table{};
    for (uint16_t left = 0; left < OB_VALUE_TYPES; left++) {
        for (uint16_t right = 0; right < OB_VALUE_TYPES; right++)
            table[left][right] = static_cast<uint8_t>(ot_operand_type(OP, left, right));
    }
    return table;
}();

// As ot_operand_type, for what the cells hold.
template <OT_OPERATOR OP>
uint16_t ot_common_type(const OBDATA* left, const OBDATA* right) {
    return left->type < OB_VALUE_TYPES && right->type < OB_VALUE_TYPES
               ? ot_operand_types<OP>[left->type][right->type]
               : 0;
}

template <OB_VALUE_TYPE TO>
[[gnu::noinline]] OT_NUMBER<TO> ot_converted_number(COB_THIS* ctx, const OBDATA* node) {
    auto number = OT_ZERO<OT_NUMBER<TO>>;
    if (!node->is_null() && !node->is_array()) {
        ot_with_number_type(node->type, [&]<OB_VALUE_TYPE FROM>() {
            number = ot_cast<TO, FROM>(ot_read_number<FROM>(ctx, node));
            return 1u;
        });
    }
    return number;
}

// The cell's number, converted as compiled code would; zero for a null one and for what is no number.
template <OB_VALUE_TYPE TO>
OT_NUMBER<TO> ot_any_number(COB_THIS* ctx, const OBDATA* node) {
    if (node->type == TO && !(node->flags & (OB_NULL | OB_IS_ARRAY))) [[likely]]
        return ot_read_number<TO>(ctx, node);
    return ot_converted_number<TO>(ctx, node);
}

// A string's text, or the one that a character makes; a missing one is empty.
class OtText {
public:
    OtText(COB_THIS* ctx, const OBDATA* node) {
        if (node->type == OB_CHAR)
            character_[0] = static_cast<char16_t>(node->value);
        else if (const void* text = ot_node_data(ctx, node))
            text_ = static_cast<const char16_t*>(text);
    }
    OtText(const OtText&) = delete;
    OtText& operator=(const OtText&) = delete;

    const char16_t* get() const { return text_; }

private:
    char16_t character_[2] = {};
    const char16_t* text_ = character_;
};

// Writes a cell's value and leaves what its role says.
inline void ot_put_value(OBDATA* node, uint64_t value, uint16_t flags, uint16_t type) {
    node->value = value;
    node->flags = flags;
    node->type = type;
}
inline uint32_t ot_put_truth(OBDATA* node, bool truth, bool null) {
    ot_put_value(node, truth, OB_NEW_WORD | null, OB_BOOL);
    return 1;
}
