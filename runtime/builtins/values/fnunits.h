// Layout units, in which scripts give all places and sizes: 384 to the logical inch across, 1024/3 down.
#pragma once

#include "kx_export.h"

#include <cstdint>

enum FN_CONVERSION : uint32_t {
    FN_X_PIXELS_TO_UNITS = 1,
    FN_Y_PIXELS_TO_UNITS = 2,
    FN_X_UNITS_TO_PIXELS = 3,
    FN_Y_UNITS_TO_PIXELS = 4,
};

// Rounded half away from zero; 0 for any other direction.
KX_API int32_t FN_ConvertUnits(int32_t value, FN_CONVERSION direction);

// The same for a script's place or size, which is an integer. One that is too large for it is cut.
int16_t FN_ScriptUnits(int32_t pixels, FN_CONVERSION direction);
