/*
 * Lets a test play the user and the desktop. While a WsTestDoor exists, a memory screen stands in
 * for the display. Input goes to ws_display_events(), which queues it for the thread concerned, so
 * windows react only when that thread handles its queue. Results are read from the screen and the
 * window records under the layer's lock, and steps left with when_waiting run from ws_idle_loop.
 */
#include "ws/ws_test_door.h"

#include "shr/text/shr_text.h"
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/screen/ws_memory_screen.h"
#include "ws/ws_screen.h"

#include <atomic>

namespace {

// Other threads compare themselves with this before door is touched, hence atomic.
std::atomic<uint32_t> opening_thread = OS_NO_THREAD;

// Only the opening thread changes this.
struct Door {
    std::shared_ptr<WsMemoryScreen> screen = std::make_shared<WsMemoryScreen>();
    std::deque<std::function<void()>> steps;
};
Door* door = nullptr;

// Events overwrite the state of Shift, Control and Alt with the modifiers they bring, so what is
// held has to be passed along or it would count as released.
WsModifiers held_modifiers() {
    return {ws_key_is_down_now(VK_SHIFT), ws_key_is_down_now(VK_CONTROL), ws_key_is_down_now(VK_MENU)};
}

WsWindow top_level_at(WsPoint point) {
    const auto lock = ws_lock();
    const WsWindowRecord* top = ws_top_level_at(point);
    return top ? top->handle : 0;
}

WsPoint in_dots(WsPoint point) {
    const auto lock = ws_lock();
    return ws_display_scale().to_dots(point);
}

template <class Change>
void change_screen(Change change) {
    // The old areas are read under the same lock as the change. It is let go before the event,
    // which takes it for itself.
    auto lock = ws_lock();
    const std::vector<WsRect> before = door->screen->work_areas();
    change(*door->screen);
    lock.unlock();
    ws_display_events().work_areas_changed(before);
}

// The caller holds the lock. Each window gives a line, indented by two spaces per level, with its
// children right below: a rect from 10,20 to 110,70 reads 10,20 100x50.
void describe(std::span<WsWindowRecord* const> windows, size_t depth, std::string& out) {
    for (const WsWindowRecord* window : windows) {
        const WsRect& rect = window->rect;
        out += std::string(2 * depth, ' ') + shr_to_utf8(window->type->name) + " \"" +
               shr_to_utf8(window->title) + "\" " + std::to_string(rect.left) + "," +
               std::to_string(rect.top) + " " + std::to_string(rect.width()) + "x" +
               std::to_string(rect.height()) + (window->has(WS_VISIBLE) ? "" : " hidden") +
               (window->has(WS_DISABLED) ? " disabled\n" : "\n");
        describe(window->children, depth + 1, out);
    }
}

} // namespace

WsIdleLoop ws_idle_loop() {
    if (opening_thread != os_thread_id())
        return ws_user_is_present() ? WsIdleLoop::Waits : WsIdleLoop::GivesUp;
    if (door->steps.empty())
        return WsIdleLoop::GivesUp;
    // Taken off the queue before it runs, as a step may wait for messages itself and come back
    // here; it would then start again.
    const std::function<void()> step = std::move(door->steps.front());
    door->steps.pop_front();
    step();
    return WsIdleLoop::GoesOn;
}

WsTestDoor::WsTestDoor() {
    // The door is there before its thread is set, and goes after that is cleared, as ws_idle_loop
    // follows the pointer whenever the thread matches.
    door = new Door;
    opening_thread = os_thread_id();
    ws_substitute_display(door->screen);
    ws_stop_clock(true);
    ws_forget_click();
    ws_own_queue().keys.reset();
}

WsTestDoor::~WsTestDoor() {
    watch_messages(nullptr);
    ws_stop_clock(false);
    ws_substitute_display(nullptr);
    ws_reset_colors();
    opening_thread = OS_NO_THREAD;
    delete std::exchange(door, nullptr);
}

bool WsTestDoor::is_open() {
    return opening_thread != OS_NO_THREAD;
}

// --- Input -------------------------------------------------------------------------------------------------

void WsTestDoor::key(uint32_t key, bool down) {
    // Read before the change: a press of Shift comes without the Shift modifier, and key_changed
    // marks the key itself afterwards.
    const WsModifiers held = held_modifiers();
    ws_display_events().key_changed(key, down, down ? ws_american_text(key, held) : u"", held);
}

// Gives only the press: the key counts as held until key() releases it, and another press
// meanwhile is a repeat.
void WsTestDoor::press_for(uint32_t key, std::u16string_view text) {
    ws_display_events().key_changed(key, true, text, held_modifiers());
}

void WsTestDoor::text(std::u16string_view text, WsWindow place) {
    ws_display_events().text_entered(text, place);
}

void WsTestDoor::move_pointer(WsPoint point) {
    ws_display_events().pointer_moved(top_level_at(point), in_dots(point), held_modifiers());
}

void WsTestDoor::button(WsButton button, bool down) {
    const WsPoint point = ws_pointer_position();
    ws_display_events().button_changed(top_level_at(point), in_dots(point), button, down, held_modifiers());
}

void WsTestDoor::wheel(int32_t notches) {
    const WsPoint point = ws_pointer_position();
    ws_display_events().wheel_turned(top_level_at(point), in_dots(point), notches * WS_WHEEL_NOTCH,
                                     held_modifiers());
}

void WsTestDoor::forget_click() {
    // Otherwise a press of the same button, near and soon enough, would count as the second of a
    // double click.
    ws_forget_click();
}

bool WsTestDoor::drop_files(std::vector<std::u16string> paths) {
    const WsPoint point = ws_pointer_position();
    const WsWindow top = top_level_at(point);
    if (!ws_display_events().takes_files(top, in_dots(point)))
        return false;
    // True says only that the drop was passed on: WM_DROPFILES is sent later, in the window's
    // thread.
    ws_display_events().files_dropped(top, in_dots(point), std::move(paths));
    return true;
}

void WsTestDoor::switch_away() {
    // No window has the focus now, as when another program gets it; held keys are forgotten too.
    ws_display_events().focus_changed(0);
}

void WsTestDoor::switch_to(WsWindow window) {
    ws_display_events().focus_changed(window);
}

void WsTestDoor::advance_clock(uint32_t ms) {
    ws_advance_clock(ms);
}

void WsTestDoor::when_waiting(std::function<void()> step) {
    door->steps.push_back(std::move(step));
}

void WsTestDoor::set_density(int32_t dots_per_inch) {
    const auto lock = ws_lock();
    door->screen->set_scale(WsScale::of_density(dots_per_inch));
}

void WsTestDoor::turn_screen() {
    change_screen([](WsMemoryScreen& screen) { screen.turn(); });
}

void WsTestDoor::set_monitors(std::vector<WsRect> monitors) {
    change_screen([&](WsMemoryScreen& screen) { screen.set_monitors(std::move(monitors)); });
}

void WsTestDoor::show_bar(int32_t height) {
    change_screen([=](WsMemoryScreen& screen) { screen.set_bar(height); });
}

// --- Output ------------------------------------------------------------------------------------------------

WsSurface WsTestDoor::screen() const {
    const auto lock = ws_lock();
    return door->screen->compose(WsRect::of(door->screen->screen_size()));
}

WsColor WsTestDoor::color_at(WsPoint point) const {
    const auto lock = ws_lock();
    // The part is a single dot, so its only pixel lies at 0,0.
    return door->screen->compose(WsRect::at(ws_display_scale().to_dots(point), {1, 1})).color_at({});
}

// Cut from the top-level window's own surface, so other top-level windows over it don't show. A
// control at 130,80 on the screen, in a window at 100,50, is taken from 30,30 before scaling.
// Without a surface the result is empty.
WsSurface WsTestDoor::picture(WsWindow window) const {
    return ws_with(window, [](WsWindowRecord& record) {
        const WsWindowRecord& top = ws_root(record);
        const WsPixelLock pixels;
        return top.surface
                   ? top.surface->part(top.surface->dots_of(ws_screen_rect(record).moved(-top.rect.origin())))
                   : WsSurface();
    });
}

std::string WsTestDoor::tree() const {
    const auto lock = ws_lock();
    std::string lines;
    describe(ws_shared().top_levels, 0, lines);
    return lines;
}

uint32_t WsTestDoor::beeps() const {
    const auto lock = ws_lock();
    return door->screen->beeps();
}

std::optional<WsRect> WsTestDoor::composing_place() const {
    const auto lock = ws_lock();
    return door->screen->composing_place();
}

void WsTestDoor::watch_messages(std::function<void(const WsMessage&)> watcher) {
    using Watcher = const std::function<void(const WsMessage&)>;
    // Declared before the lock, so that the former watcher, swapped into it, is let go after the
    // lock is released.
    auto other = watcher ? std::make_shared<Watcher>(std::move(watcher)) : nullptr;
    const auto lock = ws_lock();
    ws_shared().watcher.swap(other);
}

void WsTestDoor::set_system_color(WsColorIndex index, WsColor color) {
    ws_set_color(index, color);
    // Windows hear of the change before they are redrawn, so they can first renew what they made
    // from the old colours.
    ws_send(WS_BROADCAST, WM_SYSCOLORCHANGE);
    for (const WsWindow window : ws_children(0))
        ws_redraw_window(window, RDW_INVALIDATE | WS_REDRAW_ALL);
}
