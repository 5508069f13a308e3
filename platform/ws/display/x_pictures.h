// The last finished picture of each window, from which the display thread repaints however busy a script is.
// Any thread may call. Pictures that come faster than the server takes them merge, and never pile up.
#pragma once

#include "ws/screen/ws_display.h"

#include <map>

class XPictures {
public:
    struct Patch {
        WsPoint at;
        WsSurface pixels;
    };

    void store(WsWindow window, const WsSurface& picture, const WsRect& part);
    void forget(WsWindow window);
    void expose(WsWindow window, const WsRect& part);

    // What has been stored or exposed since the last call, and nothing that lies between: over a slow
    // connection that would take seconds.
    std::vector<Patch> take_patches(WsWindow window);

private:
    struct Picture {
        WsSurface pixels;
        WsRegion unshown;
    };

    std::mutex mutex; // No other lock is taken while it is held.
    std::map<WsWindow, Picture> pictures;
};
