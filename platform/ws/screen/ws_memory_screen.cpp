/*
 * Keeps the state and latest picture of each shown window in a list and blends them into one image
 * on request. An entry made by show gets its picture from present, moves to the end with raise and
 * is dropped by hide; calls for a window without an entry change nothing. The clipboard is
 * separate, under its own mutex.
 */
#include "ws/screen/ws_memory_screen.h"

WsSurface WsMemoryScreen::compose(const WsRect& part) const {
    WsSurface result(part.size(), ws_pixel(ws_color(COLOR_BACKGROUND)));
    for (const Shown& each : shown_) {
        // Places are relative to the part: a window at 100,50 lands at 10,10 if the part starts at
        // 90,40.
        if (!is_put_away(each.window))
            result.blend(each.state.rect.origin() - part.origin(), each.picture,
                         WsRect::of(each.state.rect.size()), each.state.opacity);
    }
    return result;
}

// As on a desktop, owned windows go with their minimised owner.
bool WsMemoryScreen::is_put_away(WsWindow window) const {
    // Climbs from owner to owner; one that isn't in the list ends the climb and hides nothing.
    const auto found = std::ranges::find(shown_, window, &Shown::window);
    return found != shown_.end() &&
           (found->state.state == WsDisplayState::Minimized || is_put_away(found->state.owner));
}

std::vector<WsRect> WsMemoryScreen::work_areas() {
    // With a bar of 30 and the default size this is 0,30 to 1280,1024. Monitors are cut to it in
    // pixels, before scaling.
    const WsRect free = {0, bar_, size_.width, size_.height};
    std::vector<WsRect> areas;
    for (const WsRect& monitor : monitors_.empty() ? std::vector{free} : monitors_)
        areas.push_back(scale_.to_dots(monitor.intersected(free)));
    return areas;
}

void WsMemoryScreen::change(WsWindow window, const WsDisplayWindow&, const WsDisplayWindow& state) {
    if (const auto found = std::ranges::find(shown_, window, &Shown::window); found != shown_.end())
        found->state = state;
}

void WsMemoryScreen::hide(WsWindow window) {
    std::erase_if(shown_, [=](const Shown& each) { return each.window == window; });
}

void WsMemoryScreen::raise(WsWindow window) {
    if (const auto found = std::ranges::find(shown_, window, &Shown::window); found != shown_.end())
        std::rotate(found, found + 1, shown_.end());
}

void WsMemoryScreen::present(WsWindow window, const WsSurface& picture, const WsRect& part) {
    const auto found = std::ranges::find(shown_, window, &Shown::window);
    if (found == shown_.end())
        return;
    // A picture of another size can't be patched, so it is replaced as a whole.
    if (found->picture.size() == picture.size())
        found->picture.copy(part.origin(), picture, part);
    else
        found->picture = picture;
}

std::u16string WsMemoryScreen::clipboard_text() {
    const std::lock_guard lock(clipboard_lock_);
    return clipboard_;
}

std::string WsMemoryScreen::clipboard_rtf() {
    const std::lock_guard lock(clipboard_lock_);
    return clipboard_rtf_;
}

std::string WsMemoryScreen::clipboard_picture() {
    const std::lock_guard lock(clipboard_lock_);
    return clipboard_picture_;
}

void WsMemoryScreen::set_clipboard_text(std::u16string_view text, std::string rtf) {
    const std::lock_guard lock(clipboard_lock_);
    clipboard_ = text;
    clipboard_rtf_ = std::move(rtf);
    clipboard_picture_.clear();
}

void WsMemoryScreen::set_clipboard_picture(std::string png) {
    // Comes before the lock, since it takes the same mutex, which a thread can't lock twice.
    set_clipboard_text({}, {});
    const std::lock_guard lock(clipboard_lock_);
    clipboard_picture_ = std::move(png);
}
