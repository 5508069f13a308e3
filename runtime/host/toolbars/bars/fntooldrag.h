// The user drags a group to a side of its frame, or out into it. An outline shows where it would go. All
// points and rectangles are on the screen.
#pragma once

#include "host/toolbars/fntool.h"

class FN_TOOLDRAG {
public:
    FN_TOOLDRAG(const fn_toolbar& record, const fn_toolgroup& group, WsPoint pressed);
    FN_TOOLDRAG(const FN_TOOLDRAG&) = delete;
    ~FN_TOOLDRAG() { ws_destroy_window(marker_); }

    void track(WsPoint pointer);

    // A mere click leaves the group where it is, and so does a drop outside the frame, which beeps.
    void drop(fn_toolbar& record, const FN_TOOLGROUPREF& group, WsPoint pointer);

private:
    static constexpr size_t SIDES = 5;

    std::optional<FN_TOOLSIDE> side_at(WsPoint pointer) const;
    bool has_left_start(WsPoint pointer) const;
    void dock(fn_toolbar& record, const FN_TOOLGROUPREF& group) const;

    WsWindow frame_;
    WsPoint start_;
    WsPoint pointer_;
    FN_TOOLSIDE side_;
    WsRect outline_;
    std::array<WsRect, SIDES> zones_; // Both are in the order of the sides.
    std::array<WsSize, SIDES> shapes_;
    WsWindow marker_ = 0;
};
