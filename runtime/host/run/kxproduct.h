// What the engine tells scripts about itself.
#pragma once

#include <cstdint>

constexpr int16_t KX_MAJOR_VERSION = 12;
constexpr int16_t KX_MINOR_VERSION = 6;
constexpr int16_t KX_FIXES_VERSION = 0;
constexpr int16_t KX_BUILD_NUMBER = 4035;
constexpr int32_t KX_BUILD_VARIANT = 0x10010; // Only automation clients are told.
