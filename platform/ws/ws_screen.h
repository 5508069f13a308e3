// The screen on which windows are drawn.
#pragma once

#include <cstdint>

// Pixels per logical inch.
constexpr int32_t WS_DENSITY_ACROSS = 96;
constexpr int32_t WS_DENSITY_DOWN = 96;
