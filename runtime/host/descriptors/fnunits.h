// Layout units, in which scripts give all places and sizes: 384 to the logical inch across, 1024/3 down.
#pragma once

#include "kx_export.h"

#include <algorithm>
#include <cstdint>

enum FN_CONVERSION : uint32_t {
    FN_X_PIXELS_TO_UNITS = 1,
    FN_Y_PIXELS_TO_UNITS = 2,
    FN_X_UNITS_TO_PIXELS = 3,
    FN_Y_UNITS_TO_PIXELS = 4,
};

// Rounded half away from zero; 0 for any other direction.
KX_API int32_t FN_ConvertUnits(int32_t value, FN_CONVERSION direction);

inline int16_t fn_script_integer(int32_t units) {
    return static_cast<int16_t>(std::clamp<int32_t>(units, INT16_MIN, INT16_MAX));
}

// How places and sizes go between scripts and windows, be it by fields, arguments or results. In a script
// they are integers: what is too large becomes the largest one, and never changes its sign. The few places of
// the type LONG take FN_ConvertUnits.
inline int32_t fn_pixels_across(int32_t units) {
    return FN_ConvertUnits(units, FN_X_UNITS_TO_PIXELS);
}
inline int32_t fn_pixels_down(int32_t units) {
    return FN_ConvertUnits(units, FN_Y_UNITS_TO_PIXELS);
}
inline int16_t fn_units_across(int32_t pixels) {
    return fn_script_integer(FN_ConvertUnits(pixels, FN_X_PIXELS_TO_UNITS));
}
inline int16_t fn_units_down(int32_t pixels) {
    return fn_script_integer(FN_ConvertUnits(pixels, FN_Y_PIXELS_TO_UNITS));
}
