// Values read as any number or text, converted in place from type to type, and the rules for which type fits
// which.
//
// The getters detect no overflow: integers keep their low bits, reals are cut off toward zero.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <array>

// Real to integer as the engine has always done it: what doesn't fit 64 bits, and no number at all, gives
// 0x8000000000000000.
constexpr int64_t ot_truncate(double value) {
    return value >= -0x1p63 && value < 0x1p63 ? static_cast<int64_t>(value) : INT64_MIN;
}

// The getters never change the cell. What isn't a number reads as 0, but for a BOOL read as INT.
KX_API int32_t ot_get_int_value(COB_THIS* ctx, const OBDATA* node);
KX_API uint32_t ot_get_uint_value(COB_THIS* ctx, const OBDATA* node);
KX_API uint32_t ot_get_byte_value(COB_THIS* ctx, const OBDATA* node);
KX_API int32_t ot_get_long_value(COB_THIS* ctx, const OBDATA* node);
KX_API uint32_t ot_get_ulong_value(COB_THIS* ctx, const OBDATA* node);
KX_API intptr_t ot_get_longptr_value(COB_THIS* ctx, const OBDATA* node);
KX_API int64_t ot_get_longlong_value(COB_THIS* ctx, const OBDATA* node);
KX_API float ot_get_float_value(COB_THIS* ctx, const OBDATA* node);
KX_API double ot_get_double_value(COB_THIS* ctx, const OBDATA* node);
KX_API ShrDecimal* ot_get_dec_value(COB_THIS* ctx, const OBDATA* node); // a new block; null for a null value
KX_API uint32_t ot_get_char_value(COB_THIS* ctx, const OBDATA* node);
// The cell's own text for a string, else a new one: who frees it must look at the type.
KX_API char16_t* ot_get_string_value(COB_THIS* ctx, const OBDATA* node);

// Converts the cell in place, as compiled code does, and returns 1; 0 after a run-time error, with the cell
// as it was. A null value stays null. The old out-of-line data isn't freed: its owner is the caller's affair.
using OT_CONVERSION = uint32_t (*)(COB_THIS* ctx, OBDATA* node);
using OT_CONVERSION_TABLE = std::array<std::array<OT_CONVERSION, OB_VALUE_TYPES>, OB_VALUE_TYPES>;
extern const OT_CONVERSION_TABLE ot_conversions; // [from][to]; null: there is none

// The same between a string and an array of its characters.
uint32_t ot_chararray_node_from_string(COB_THIS* ctx, OBDATA* node);
uint32_t ot_string_node_from_chararray(COB_THIS* ctx, OBDATA* node);

enum OT_VERDICT : uint32_t {
    OT_FITS = 0,
    OT_ELEMENTS_DIFFER = 1,
    OT_TYPES_DIFFER = 2,
    OT_ONE_IS_ARRAY = 3,
    OT_NO_CLASS = 4,
};
// `conversion` receives how the classes are related (ob_find_type_ancestor), or 0.
KX_API OT_VERDICT ot_check_types(COB_THIS* ctx, OB_GROUP* target_group, uint16_t target, bool target_array,
                                 OB_GROUP* source_group, uint16_t source, bool source_array,
                                 uint32_t* conversion);
uint32_t ot_class_ref_eq(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b);

// Makes the cell own its data: arrays and autoinstantiated instances are copied always, other data when
// `copy` is set; constants are resolved in the group. Then the cell is registered with the instance that it
// holds, unless `holder` is OT_NO_HOLDER. 0 without memory: the cell is null and owns nothing.
enum OT_HOLDER : uint32_t { OT_ROOT_HOLDER, OT_TRACED_HOLDER, OT_NO_HOLDER };
KX_API uint32_t ot_dup_node_value(COB_THIS* ctx, uint32_t group, OBDATA* node, bool copy, OT_HOLDER holder);
