/*
 * Converts between pixels and units by the screen's density, for the host and for scripts. Across,
 * an inch is 384 units; down, 1024 units make three inches.
 */
#include "host/descriptors/fnunits.h"

#include "engine/calls/fncall.h"
#include "ws/ws_screen.h"

// Rounds to the nearest whole number, halves away from zero: at 96 dots per inch, 6 units across
// give 2 pixels and -6 give -2.
static int32_t scaled(int64_t value, int32_t times, int32_t over) {
    return static_cast<int32_t>((2 * value * times + (value < 0 ? -over : over)) / (2 * over));
}

int32_t FN_ConvertUnits(int32_t value, FN_CONVERSION direction) {
    switch (direction) {
    case FN_X_PIXELS_TO_UNITS: return scaled(value, 384, WS_DENSITY_ACROSS);
    case FN_Y_PIXELS_TO_UNITS: return scaled(value, 1024, 3 * WS_DENSITY_DOWN);
    case FN_X_UNITS_TO_PIXELS: return scaled(value, WS_DENSITY_ACROSS, 384);
    case FN_Y_UNITS_TO_PIXELS: return scaled(value, 3 * WS_DENSITY_DOWN, 1024);
    }
    return 0;
}

// Under either name the second argument alone says which way it goes.
uint32_t fnPixelsToUnits(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int16_t value, FN_CONVERSION direction) {
        return fn_script_integer(FN_ConvertUnits(value, direction));
    });
}
[[gnu::alias("fnPixelsToUnits")]] uint32_t fnUnitsToPixels(COB_THIS*, uint32_t);
