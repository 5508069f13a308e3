// What the engine knows of each value type: its names in scripts, how a variable of it is stored, and which
// values go together.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

enum OT_TYPE_ATTR : uint32_t { OT_ATTR_OPEN = 0, OT_ATTR_NUMBER = 1, OT_ATTR_EXACT = 2, OT_ATTR_TEXT = 3 };

struct OB_TYPE_INFO {
    const char16_t* name; // in scripts; what scripts can't name begins with U+0001
    OT_TYPE_ATTR attribute;
    OB_STORAGE_KIND storage; // of a declared variable
    uint32_t data_size;      // of out-of-line data; 0 when each value has its own
    OB_CONST_KIND constant;  // which out-of-line data becomes

    bool is_out_of_line() const { return storage == OB_KIND_POINTER || storage == OB_KIND_CONSTANT; }
};
extern const OB_TYPE_INFO ob_type_table[OB_VALUE_TYPES];
inline const OB_TYPE_INFO& ob_type_info(uint16_t type) { // that of void for classes and unknown types
    return ob_type_table[type < OB_VALUE_TYPES ? type : 0];
}

struct OB_TYPE_NAME {
    const char16_t* name;
    uint16_t type;
};
constexpr uint32_t OB_TYPE_KEYWORDS = 30;
extern const OB_TYPE_NAME ob_type_keywords[OB_TYPE_KEYWORDS]; // in code-point order

// The flags of a new variable of the type.
KX_API uint16_t ot_type_node_flags(COB_THIS* ctx, OB_CLASS_KEY type_and_group);
