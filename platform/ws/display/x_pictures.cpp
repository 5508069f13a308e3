#include "ws/display/x_pictures.h"

namespace {

// The part lies within both.
void copy_rows(WsSurface& target, WsPoint to, const WsSurface& source, const WsRect& part) {
    for (int32_t y = 0; y < part.height(); y++)
        std::copy_n(source.row(part.top + y) + part.left, part.width(), target.row(to.y + y) + to.x);
}

} // namespace

void XPictures::store(WsWindow window, const WsSurface& picture, const WsRect& part) {
    const std::lock_guard lock(mutex);
    Picture& kept = pictures[window];
    if (kept.pixels.size() != picture.size()) {
        kept = {picture, picture.bounds()};
        return;
    }
    const WsRect inside = part.intersected(picture.bounds());
    copy_rows(kept.pixels, inside.origin(), picture, inside);
    kept.unshown = kept.unshown.united(inside);
}

void XPictures::forget(WsWindow window) {
    const std::lock_guard lock(mutex);
    pictures.erase(window);
}

void XPictures::expose(WsWindow window, const WsRect& part) {
    const std::lock_guard lock(mutex);
    if (const auto found = pictures.find(window); found != pictures.end())
        found->second.unshown = found->second.unshown.united(part.intersected(found->second.pixels.bounds()));
}

std::optional<XPictures::Patch> XPictures::take_patch(WsWindow window) {
    const std::lock_guard lock(mutex);
    const auto found = pictures.find(window);
    if (found == pictures.end() || found->second.unshown.empty())
        return std::nullopt;
    const WsRect part = std::exchange(found->second.unshown, {});
    Patch patch = {part.origin(), WsSurface(part.size())};
    copy_rows(patch.pixels, {}, found->second.pixels, part);
    return patch;
}
