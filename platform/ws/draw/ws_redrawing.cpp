/*
 * Wraps a drawing so that asking again for the last size returns the stored image, while another
 * size is drawn and takes its place.
 */
#include "ws/draw/ws_redrawing.h"

WsSurface::Drawing ws_keep_last(WsSurface::Drawing draw) {
    struct Last {
        std::mutex lock; // It isn't held while the image is drawn.
        WsSurface image;
    };
    return [draw = std::move(draw), last = std::make_shared<Last>()](WsSize size) {
        {
            const std::lock_guard held(last->lock);
            if (!last->image.empty() && last->image.size() == size)
                return last->image;
        }
        WsSurface made = draw(size);
        // If two threads draw at once, the later result stays.
        const std::lock_guard held(last->lock);
        last->image = made;
        return made;
    };
}
