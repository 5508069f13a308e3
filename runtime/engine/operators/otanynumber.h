// Numbers whose type is known only from their cell.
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
// Those in which two numbers are computed.
template <class Visit>
uint32_t ot_with_common_type(uint16_t type, Visit visit) {
    return ot_with_type<OB_LONG, OB_DOUBLE, OB_DEC, OB_FLOAT, OB_ULONG, OB_HANDLE, OB_LONGLONG>(type, visit);
}

inline bool ot_is_number(uint16_t type) {
    return ob_type_info(type).attribute == OT_ATTR_NUMBER;
}

using OT_TYPE_MATRIX = std::array<std::array<uint8_t, OB_VALUE_TYPES>, OB_VALUE_TYPES>;
extern const OT_TYPE_MATRIX ot_common_types;

// The type in which the two are computed; OB_VOID unless both are numbers.
inline uint16_t ot_common_type(const OBDATA* left, const OBDATA* right) {
    return left->type < OB_VALUE_TYPES && right->type < OB_VALUE_TYPES
               ? ot_common_types[left->type][right->type]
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
