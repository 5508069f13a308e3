// What an instruction takes from the evaluation stack and what it leaves there, as far as its opcode tells.
#pragma once

#include <cstdint>

// Types whose values lie alike in memory.
enum class RT_FAMILY : uint8_t {
    Unknown,
    Word,
    Double,
    Decimal,
    LongLong,
    Text,
    Blob,
    Moment,
    Object,
    Array
};

enum class RT_FORM : uint8_t {
    Computes, // pops values and pushes one
    Consumes, // pops values
    Changes,  // the value as far below the top as its first operand says
    Stores,   // pops a target, of the mode that its first operand says, and perhaps a value
    Local,    // pushes a local variable
    Variable, // pushes any other
    Indexes,  // array, position -> element
    Queries,  // embedded SQL: pops values and targets
    Refused,
};

// A bundle is an array with packets among its elements: it can only be passed on and freed.
enum class RT_ROLE : uint8_t { Value, LValue, Packet, Class, Bundle };

struct RT_SIGNATURE {
    RT_FORM form = RT_FORM::Computes;
    RT_FAMILY takes = RT_FAMILY::Unknown;
    RT_FAMILY gives = RT_FAMILY::Unknown;
    RT_ROLE role = RT_ROLE::Value; // of what it pushes
    bool is_plain = false;         // pushes a cell's value without copying its data
};

const RT_SIGNATURE& rt_signature(uint16_t opcode);
