#include "ws/screen/ws_compositor.h"

#include "kx_settings.h"
#include "ws/core/ws_core.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/graphics/ws_graphics.h"
#include "ws/screen/ws_memory_screen.h"
#include "ws/ws_clipboard.h"
#include "ws/ws_drag_image.h"
#include "ws/ws_input.h"
#include "ws/ws_screen.h"

#include <cstdio>
#include <cstdlib>

namespace {

using Record = WsWindowRecord;

// It is under the layer's lock.
struct Screen {
    std::shared_ptr<WsDisplay> own; // Once open, it stays for the life of the process.
    std::shared_ptr<WsDisplay> substitute;
    WsScale scale; // of all windows. What the display says may already be another.
    bool is_desktop = false;
    bool lacks_graphics = false; // There is a desktop, and nothing to draw with.
    bool has_warned = false;
    bool session_has_ended = false;
    std::vector<WsWindow> order; // as the display has the windows, from the bottom up
    std::shared_ptr<const WsSurface> drag_image;
    std::shared_ptr<const WsSurface> drag_dots; // the same at the screen's scale
    WsRect drag_rect;                           // It is empty without the image.

    const std::shared_ptr<WsDisplay>& current() const { return substitute ? substitute : own; }
};

Screen& screen() {
    static auto& the_screen = *new Screen; // Threads may outlive the process's statics.
    return the_screen;
}

bool names_a_desktop() {
    const char* name = std::getenv(settings::display);
    return name && *name;
}

void open_own_display() {
    const bool has_desktop = names_a_desktop();
    WsGraphics* graphics = has_desktop ? ws_graphics() : nullptr;
    std::shared_ptr<WsDisplay> desktop = graphics ? graphics->open_desktop(ws_display_events()) : nullptr;
    const auto lock = ws_lock();
    screen().is_desktop = desktop != nullptr;
    screen().lacks_graphics = has_desktop && !graphics;
    screen().own = desktop ? desktop : std::make_shared<WsMemoryScreen>();
    screen().scale = ws_display()->scale();
}

// Opens the display, and gives the lock under which it is called.
std::unique_lock<std::mutex> lock_display() {
    ws_open_display();
    return ws_lock();
}

WsDisplayRole role_of(const Record& window) {
    if (window.has_ex(WS_EX_LAYERED) && window.has_ex(WS_EX_TRANSPARENT))
        return WsDisplayRole::Overlay;
    if (window.has_ex(WS_EX_NOACTIVATE))
        return WsDisplayRole::Passive;
    return window.owner || window.has_ex(WS_EX_TOOLWINDOW) ? WsDisplayRole::Owned : WsDisplayRole::Main;
}

// --- From pixels to dots -----------------------------------------------------------------------------------

// What pops up from a window fits the dots that its owner shows there.
WsPoint corner_in_dots(const Record& window, WsPoint corner) {
    const WsScale scale = screen().scale;
    const Record* owner = role_of(window) == WsDisplayRole::Passive ? ws_find_window(window.owner) : nullptr;
    if (!owner || !owner->displayed ||
        scale.from_dots(owner->displayed->rect.origin()) != owner->rect.origin())
        return scale.to_dots(corner);
    return owner->displayed->rect.origin() + scale.to_dots(corner - owner->rect.origin());
}

// The desktop may have put the window's edges within a pixel. They stay there while that pixel is meant.
// One that fills the screen has all of its dots, also those behind the last whole pixel.
WsRect rect_in_dots(const Record& window, const WsRect& rect) {
    const WsScale scale = screen().scale;
    const WsSize all_dots = ws_display()->screen_size();
    if (rect == WsRect::of(scale.from_dots(all_dots)))
        return WsRect::of(all_dots);
    const WsRect before = window.displayed ? window.displayed->rect : WsRect{};
    const bool stays = window.displayed && scale.from_dots(before.origin()) == rect.origin();
    const bool keeps_size = scale.from_dots(before.size()) == rect.size();
    return WsRect::at(stays ? before.origin() : corner_in_dots(window, rect.origin()),
                      keeps_size ? before.size() : scale.to_dots(rect.size()));
}

WsDisplayState display_state(const Record& window) {
    const bool is_full_screen = window.displayed && window.displayed->state == WsDisplayState::FullScreen;
    switch (window.size_state) {
    case WsSizeState::Minimized: return WsDisplayState::Minimized;
    case WsSizeState::Maximized:
        return is_full_screen || window.covers_screen_when_maximized() ? WsDisplayState::FullScreen
                                                                       : WsDisplayState::Maximized;
    default: return WsDisplayState::Normal;
    }
}

WsDisplayWindow state_of(const Record& window) {
    const bool minimized = window.size_state == WsSizeState::Minimized;
    const WsRect rect = minimized && window.displayed
                            ? window.displayed->rect
                            : rect_in_dots(window, minimized ? window.normal_rect : window.rect);
    const bool normal = window.size_state == WsSizeState::Normal;
    const bool sizable = window.has(WS_THICKFRAME) && !window.limits.max_track_size.empty();
    return {rect,
            window.title,
            role_of(window),
            window.owner,
            sizable ? screen().scale.to_dots(window.limits.min_track_size) : rect.size(),
            sizable ? screen().scale.to_dots(window.limits.max_track_size) : rect.size(),
            window.has_ex(WS_EX_LAYERED) ? window.opacity : WS_OPAQUE,
            window.has_ex(WS_EX_TOPMOST),
            window.has_caption() && window.has(WS_MINIMIZEBOX),
            display_state(window),
            normal ? rect : rect_in_dots(window, window.normal_rect),
            window.displayed ? window.displayed->heard : 0};
}

// Gives whether all must be painted anew, because other dots show the same pixels.
bool fit_surface(Record& window, WsSize size) {
    if (!ws_is_seen()) {
        if (!window.surface)
            window.surface = std::make_shared<WsSurface>();
        return false;
    }
    const WsPixel blank = ws_pixel(ws_color(COLOR_BTNFACE));
    const WsPixelLock pixels;
    if (!window.surface)
        window.surface = std::make_shared<WsSurface>();
    WsSurface& surface = *window.surface;
    const WsSize drawn = surface.drawn_size();
    if (surface.scale() != screen().scale)
        surface = WsSurface(size, blank, screen().scale);
    else if (surface.size() == size)
        return false;
    surface.resize(size, blank);
    surface.damage(surface.bounds());
    return surface.drawn_size() == drawn;
}

// In the window's thread. It stays where it is on the screen, which is another place in pixels.
void refit(WsWindow window) {
    const WsMinMax limits = ws_min_max(window);
    const WsRect rect = ws_with(window, [&](const Record& record) {
        if (!record.displayed || record.displayed->state == WsDisplayState::Minimized)
            return WsRect{};
        const bool is_maximized = record.size_state == WsSizeState::Maximized;
        if (is_maximized && !ws_display()->arranges_windows())
            return WsRect::at(limits.max_position, limits.max_size);
        const WsRect place = screen().scale.from_dots(record.displayed->rect);
        return is_maximized ? place : WsRect::at(place.origin(), record.rect.size());
    });
    if (!rect.empty())
        ws_move_window(window, rect);
    ws_with(window, ws_tell_display);
}

// A new scale holds from the next window that opens, and then for all of them.
void follow_scale() {
    if (ws_display()->scale() == screen().scale)
        return;
    screen().scale = ws_display()->scale();
    for (const Record* window : ws_shared().top_levels) {
        if (window->displayed)
            ws_queue_errand(*window->queue, [handle = window->handle] { refit(handle); });
    }
}

void take_off_display(Record& window) {
    if (!window.displayed)
        return;
    ws_display()->hide(window.handle);
    std::erase(screen().order, window.handle);
    window.displayed.reset();
    window.surface.reset();
}

// The drag image is in the window's picture only while the display copies that. It is under the pixel lock
// too.
void present(const Record& window, const WsRect& part) {
    WsSurface& picture = *window.surface;
    const WsRect dragged = picture.dots_of(screen().drag_rect.moved(-window.rect.origin()));
    const WsRect covered = dragged.intersected(part);
    if (covered.empty())
        return ws_display()->present(window.handle, picture, part);
    const WsSurface beneath = picture.part(covered);
    picture.blend(covered.origin(), *screen().drag_dots, covered.moved(-dragged.origin()));
    ws_display()->present(window.handle, picture, part);
    picture.copy(covered.origin(), beneath, beneath.bounds());
    picture.take_damage();
}

// Whoever sits at a desktop would wait for the window for ever. Elsewhere an application may do without.
void warn_once_if_unseen() {
    if (ws_is_seen() || std::exchange(screen().has_warned, true))
        return;
    if (screen().lacks_graphics) {
        std::fputs("Windows can't be shown, so the application ends.\n", stderr);
        std::_Exit(EXIT_FAILURE);
    }
    std::fputs("There is no display, so windows aren't visible.\n", stderr);
}

} // namespace

// --- The display -------------------------------------------------------------------------------------------

void ws_open_display() {
    static std::once_flag opened;
    if (const auto lock = ws_lock(); ws_display())
        return;
    std::call_once(opened, open_own_display);
}

WsDisplay* ws_display() {
    return screen().current().get();
}

bool ws_is_seen() {
    return screen().substitute || (screen().is_desktop && !screen().session_has_ended);
}

WsScale ws_display_scale() {
    return screen().scale;
}

void ws_substitute_display(std::shared_ptr<WsDisplay> display) {
    const auto lock = ws_lock();
    WsShared& shared = ws_shared();
    for (Record* window : shared.top_levels)
        take_off_display(*window);
    screen().substitute = std::move(display);
    screen().scale = ws_display() ? ws_display()->scale() : WsScale();
    shared.foreground = shared.keyboard = shared.captor = shared.cursor = 0;
    shared.pointer = {};
    shared.pointer_is_over_us = false;
    shared.keys.reset();
}

void ws_tell_display(Record& window) {
    if (window.parent || !window.has(WS_VISIBLE) || window.rect.empty() || !ws_display())
        return take_off_display(window);
    if (!window.displayed)
        follow_scale();
    const WsDisplayWindow state = state_of(window);
    if (fit_surface(window, state.rect.size()))
        ws_expose(window);
    if (window.displayed == state)
        return;
    if (const std::optional<WsDisplayWindow> before = std::exchange(window.displayed, state))
        return ws_display()->change(window.handle, *before, state);
    ws_display()->show(window.handle, state);
    warn_once_if_unseen();
    screen().order.push_back(window.handle);
    ws_tell_display_order();
    ws_tell_display_icon(window);
    ws_expose(window);
}

void ws_fit_picture(Record& window) {
    if (window.displayed && screen().scale.from_dots(window.displayed->rect.size()) == window.rect.size() &&
        fit_surface(window, window.displayed->rect.size()))
        ws_expose(window);
}

// A display can only raise. The lowest windows stay as long as they are in order, and the rest are raised. A
// window manager would take more than that for a wish to have the window active, so it isn't asked for what
// it has done, nor for what it does by itself.
void ws_tell_display_order(WsWindow raised, bool desktop_knows) {
    const bool arranges = ws_display() && ws_display()->arranges_windows();
    const auto must_be_raised = [=](const Record& window) {
        return !arranges || (!desktop_knows &&
                             (window.handle == raised || !(window.owner || window.has_ex(WS_EX_TOPMOST))));
    };
    const std::vector<WsWindow> before = std::exchange(screen().order, {});
    auto next = before.begin();
    const std::vector<Record*>& all = ws_shared().top_levels;
    for (auto each = all.rbegin(); each != all.rend(); ++each) {
        if (!(*each)->displayed)
            continue;
        next = std::find(next, before.end(), (*each)->handle);
        if (next == before.end() && must_be_raised(**each))
            ws_display()->raise((*each)->handle);
        screen().order.push_back((*each)->handle);
    }
}

void ws_tell_display_icon(const Record& window) {
    const WsIcon icon = window.big_icon     ? window.big_icon
                        : window.small_icon ? window.small_icon
                                            : window.type->icon;
    if (icon && window.displayed && ws_is_seen())
        ws_display()->set_icon(window.handle, ws_icon_image(icon, screen().scale.to_dots(WS_ICON_SIZE)));
}

// Whatever asks something on the way out gets its default answer, as without a display, also when it would be
// the first to open one.
void ws_note_lost_display() {
    screen().has_warned = true;
    screen().session_has_ended = true;
}

bool ws_session_has_ended() {
    const auto lock = ws_lock();
    return screen().session_has_ended;
}

void ws_flush() {
    const auto lock = ws_lock();
    for (const Record* window : ws_shared().top_levels) {
        // Another thread's picture may be half painted; that thread will show it.
        if (!window->displayed || (window->queue->may_need_paint && window->queue->thread != os_thread_id()))
            continue;
        const WsPixelLock pixels;
        if (const WsRect part = window->surface->take_damage(); !part.empty())
            present(*window, part);
    }
}

// --- What others ask of it ---------------------------------------------------------------------------------

void ws_set_drag_image(std::shared_ptr<const WsSurface> image, WsPoint corner) {
    const auto lock = ws_lock();
    const WsRect rect = image ? WsRect::at(corner, image->size()) : WsRect{};
    const WsRect changed = std::exchange(screen().drag_rect, rect).united(rect);
    if (std::exchange(screen().drag_image, image) != image) {
        const WsScale scale = screen().scale;
        screen().drag_dots = !image || scale.is_one()
                                 ? image
                                 : std::make_shared<WsSurface>(image->scaled(scale.to_dots(image->size())));
    }
    const WsPixelLock pixels;
    for (const Record* window : ws_shared().top_levels) {
        if (window->displayed)
            window->surface->damage(window->surface->dots_of(changed.moved(-window->rect.origin())));
    }
}

void ws_set_pointer_position(WsPoint point) {
    const auto lock = lock_display();
    ws_shared().pointer = point;
    ws_display()->move_pointer(screen().scale.to_dots(point));
}

// The clipboard and the pointer are asked for without the lock, since that may take long.
static std::shared_ptr<WsDisplay> display_to_read() {
    const auto lock = lock_display();
    return screen().current();
}

WsPoint ws_pointer_position() {
    const std::shared_ptr<WsDisplay> display = display_to_read();
    auto lock = ws_lock();
    const WsPoint reported = ws_shared().pointer;
    const bool has_left = !ws_shared().pointer_is_over_us;
    const WsScale scale = screen().scale;
    lock.unlock();
    const std::optional<WsPoint> dot = has_left ? display->pointer_position() : std::nullopt;
    return dot ? scale.from_dots(*dot) : reported;
}

WsSize ws_screen_size() {
    const auto lock = lock_display();
    return screen().scale.from_dots(ws_display()->screen_size());
}

WsScale ws_screen_scale() {
    const auto lock = lock_display();
    return screen().scale;
}

bool ws_user_is_present() {
    const auto lock = lock_display();
    return ws_is_seen();
}

void ws_beep() {
    const auto lock = lock_display();
    ws_display()->beep();
}

std::string ws_clipboard_rtf() {
    return display_to_read()->clipboard_rtf();
}

std::string ws_clipboard_picture() {
    return display_to_read()->clipboard_picture();
}

std::u16string ws_clipboard_text() {
    std::u16string text;
    for (const char16_t unit : display_to_read()->clipboard_text()) {
        if (unit == u'\n' && !text.ends_with(u'\r'))
            text += u'\r';
        text += unit;
    }
    return text;
}

void ws_set_clipboard_text(std::u16string_view text, std::string rtf) {
    std::u16string plain;
    for (const char16_t unit : text) {
        if (unit == u'\n' && plain.ends_with(u'\r'))
            plain.pop_back();
        plain += unit;
    }
    const auto lock = lock_display();
    ws_display()->set_clipboard_text(plain, std::move(rtf));
}

void ws_set_clipboard_picture(const WsSurface& picture) {
    std::string png = ws_encode_png(picture);
    const auto lock = lock_display();
    ws_display()->set_clipboard_picture(std::move(png));
}
