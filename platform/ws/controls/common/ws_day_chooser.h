// A calendar that drops down from a field, and stays until the user has chosen a day or turned elsewhere.
#pragma once

#include "ws/controls/dates/ws_calendar.h"

#include <array>

struct WsDayChooser {
    WsSystemTime day = {}; // that is selected at first
    bool align_right = false;
    std::array<std::optional<WsColor>, WS_CALENDAR_COLORS> colors = {};
};

// The keys stay with the field and are passed on. The field may be gone when the call returns.
std::optional<WsSystemTime> ws_choose_day(WsWindow field, const WsDayChooser& chooser);
