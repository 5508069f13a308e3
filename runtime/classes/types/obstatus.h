// What the declarations of types and fields, and the searches for them, report through their `status`; 0 is
// success.
#pragma once

#include <cstdint>

constexpr uint32_t OB_TYPE_REFUSED = 1; // by a table or pool, or without memory
constexpr uint32_t OB_TYPE_NOT_FOUND = 2;
