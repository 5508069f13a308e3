// Structures and arrays as C lays them out, for external functions.
//
// Members lie at multiples of their size, and a structure is padded to that of its widest one. Decimals
// travel as doubles. Texts, blobs and dates stay where they are, and the block holds their addresses; but a
// blob of a declared length lies in the block, at a multiple of that length. Members of other types are left
// out.
#pragma once

#include "engine/external/rtnativetext.h"

inline bool rt_is_structure(const OBDATA& value) {
    return value.is_object() && ob_subkind(value.flags) & OB_CLASS_AUTOMATIC;
}

// The data of a text, blob or date as a function gets it; null for a null value, or one of another type.
void* rt_native_data(COB_THIS* ctx, const OBDATA& value, uint16_t type);
// Gives a variable data of its own in place of a constant's, which no function must write to.
void rt_detach_from_pool(COB_THIS* ctx, OBDATA* cell, uint16_t group);
// Stores a double, a LONGLONG, or a decimal that travelled as a double.
void rt_store_wide_number(COB_THIS* ctx, OBDATA* cell, uint64_t word, uint16_t type);

class NativeBlock {
public:
    // Of a structure, or of an array with its elements as that type.
    NativeBlock(COB_THIS* ctx, NativeTexts& texts, OBDATA* value, uint16_t type);

    void* data() { return bytes_.data() + MARGIN; }
    void read_back(OBDATA* value);

private:
    static constexpr size_t MARGIN = 8; // on both sides, for functions that write a little too far
    class Writer;
    class Reader;

    COB_THIS* ctx_;
    NativeTexts& texts_;
    uint16_t type_;
    std::vector<uint8_t> bytes_;
};
