// Tab stops as edits and list boxes are given them: in quarters of an average character.
#pragma once

#include "ws/draw/ws_font.h"

#include <vector>

class WsTabStops {
public:
    // From the parameters of EM_SETTABSTOPS or LB_SETTABSTOPS.
    void set(uintptr_t count, intptr_t stops);

    // As a layout takes them. A stop that doesn't lie beyond the one before is left out.
    std::vector<int32_t> in_pixels(WsFont font) const;

private:
    std::vector<int32_t> quarters_;
};
