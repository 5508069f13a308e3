/*
 * Keeps a copy of each window's picture along with the region that the server hasn't got yet.
 * Storing and exposing add to that region, and taking the patches empties it, all under one lock.
 */
#include "ws/display/x_pictures.h"

namespace {

// The part lies within both.
void copy_rows(WsSurface& target, WsPoint to, const WsSurface& source, const WsRect& part) {
    for (int32_t y = 0; y < part.height(); y++)
        std::copy_n(source.row(part.top + y) + part.left, part.width(), target.row(to.y + y) + to.x);
}

// A drawing of thousands of dots goes as a whole.
void add(WsRegion& unshown, const WsRect& part) {
    // Beyond this the bounding rectangle goes, which may send unchanged pixels again but none that
    // are wrong.
    constexpr size_t MOST_PARTS = 100;
    unshown.unite(part);
    if (unshown.rects().size() > MOST_PARTS)
        unshown = unshown.bounds();
}

} // namespace

void XPictures::store(WsWindow window, const WsSurface& picture, const WsRect& part) {
    const std::lock_guard lock(mutex);
    Picture& kept = pictures[window];
    // A new window starts with an empty picture, so its first one comes this way too. The whole of
    // it is then unshown, and what was noted for the old size is dropped.
    if (kept.pixels.size() != picture.size()) {
        kept = {picture, picture.bounds()};
        return;
    }
    const WsRect inside = part.intersected(picture.bounds());
    copy_rows(kept.pixels, inside.origin(), picture, inside);
    add(kept.unshown, inside);
}

void XPictures::forget(WsWindow window) {
    const std::lock_guard lock(mutex);
    pictures.erase(window);
}

void XPictures::expose(WsWindow window, const WsRect& part) {
    const std::lock_guard lock(mutex);
    if (const auto found = pictures.find(window); found != pictures.end())
        add(found->second.unshown, part.intersected(found->second.pixels.bounds()));
}

std::vector<XPictures::Patch> XPictures::take_patches(WsWindow window) {
    const std::lock_guard lock(mutex);
    std::vector<Patch> patches;
    const auto found = pictures.find(window);
    if (found == pictures.end())
        return patches;
    for (const WsRect& part : found->second.unshown.rects()) {
        // A patch has its own pixels, so it can be sent after the lock is released, while the next
        // picture is stored.
        patches.push_back({part.origin(), WsSurface(part.size())});
        copy_rows(patches.back().pixels, {}, found->second.pixels, part);
    }
    found->second.unshown.clear();
    return patches;
}
