// How windows begin and end. Every message on the way may destroy the window or its relatives, so each step
// goes by handles and looks again.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_screen.h"

namespace {

// Windows that leave their place to the layer form stairs.
WsRect placed(const WsCreation& creation) {
    constexpr int32_t STEP = 24;
    constexpr size_t STEPS = 8;
    const WsRect& rect = creation.rect;
    // One default coordinate is enough to put the window on the stairs.
    if (rect.left != WS_DEFAULT_PLACE && rect.top != WS_DEFAULT_PLACE)
        return rect;
    const bool child = creation.style & WS_CHILD;
    // Only visible windows count. With three of them the offset is 3 * 24 = 72; with eight it is
    // back at 0. A top-level window adds that to a first step of 24 from the corner of the work
    // area, a child to the parent's origin.
    const size_t others = std::ranges::count_if(ws_children(child ? creation.parent : 0),
                                                [](WsWindow other) { return ws_style(other) & WS_VISIBLE; });
    const int32_t offset = static_cast<int32_t>(others % STEPS) * STEP;
    const WsWindow near = ws_is_visible(creation.parent) ? creation.parent : 0;
    const WsPoint first = child ? WsPoint{} : ws_work_area(near).origin() + WsPoint{STEP, STEP};
    return WsRect::at(first + WsPoint{offset, offset}, rect.size());
}

// What opens while its owner ends outlives that, and so belongs to the owner's own.
WsWindow lasting_owner(WsWindowRecord* relative) {
    // The search starts at the relative's root, so a child never becomes an owner. It climbs past
    // every owner that is ending and may arrive at none.
    const WsWindowRecord* owner = &ws_root(*relative);
    while (owner && owner->ending)
        owner = ws_find_window(owner->owner);
    return owner ? owner->handle : 0;
}

void link(WsWindowRecord& window, WsWindowRecord* relative) {
    if (window.has(WS_CHILD)) {
        // `add_window` has already refused a child without a parent, so `relative` isn't null
        // here.
        window.parent = relative;
        if (!relative->has_ex(WS_EX_NOINHERITLAYOUT))
            window.ex_style |= relative->ex_style & WS_EX_LAYOUTRTL;
    } else if (relative) {
        window.owner = lasting_owner(relative);
    }
    ws_siblings(window).push_back(&window);
    if (!window.parent)
        ws_restack(window, WS_TO_TOP);
}

WsWindow add_window(const WsCreation& creation, const WsRect& rect) {
    // Must come before the lock: on a thread's first call `ws_own_queue` takes the same lock,
    // which isn't recursive.
    WsQueue& queue = ws_own_queue();
    const auto lock = ws_lock();
    WsWindowRecord* relative = ws_find_window(creation.parent);
    auto window = std::make_unique<WsWindowRecord>();
    window->type = ws_class_record(creation.class_name);
    if (!window->type || (creation.style & WS_CHILD && (!relative || relative->ending)))
        return 0;
    // The handle is opened before the window is linked anywhere, so that a failure leaves no
    // pointer to the record behind.
    const WsWindow handle = window->handle = os_handle_open(OsHandleKind::Window, window.get());
    if (!handle)
        return 0;
    window->queue = &queue;
    window->procedure = window->type->procedure;
    window->words.resize(window->type->words);
    // Visibility is held back until `ws_create_window` has sent the creation messages and shows
    // the window.
    window->style = creation.style & ~WS_VISIBLE;
    window->ex_style = creation.ex_style;
    window->id = creation.id;
    window->instance = creation.instance;
    window->title = creation.title;
    window->rect = window->normal_rect = rect;
    ws_fit_client(*window, WsRect::of(rect.size()));
    link(*window, relative);
    // The queue owns the record. The pointers stored by `link` stay good, because only the
    // `unique_ptr` moves.
    queue.windows.emplace(handle, std::move(window));
    return handle;
}

// True for the first who asks, if the window is the calling thread's.
bool claim(WsWindow window, bool WsWindowRecord::*step) {
    // Tests and sets the flag in one go, so nested calls can't both win a step. On another thread
    // the flag isn't touched at all.
    return ws_with(window, [=](WsWindowRecord& record) {
        if (record.queue->thread != os_thread_id() || std::exchange(record.*step, true))
            return false;
        record.ending = true;
        return true;
    });
}

void announce_end(WsWindow window) {
    if (!ws_is_own(window))
        return;
    // Parents hear of the end before their children, the reverse of `finish`. The handles are
    // looked up again for each step, as a procedure may have destroyed some.
    if (claim(window, &WsWindowRecord::got_destroy))
        ws_send(window, WM_DESTROY);
    for (const WsWindow child : ws_children(window))
        announce_end(child);
}

void finish(WsWindow window) {
    if (!ws_is_own(window))
        return;
    for (const WsWindow child : ws_children(window))
        finish(child);
    // A nested call during the last message stops here, and the outer one removes the record.
    if (!claim(window, &WsWindowRecord::got_last_message))
        return;
    ws_send(window, WM_NCDESTROY);
    ws_with(window, ws_remove_window);
}

// The child outlives its parent for a while: it is another thread's, or in its last message.
void abandon(WsWindowRecord& child) {
    // Without this the child would point to a record that is about to go. It is destroyed through
    // its own queue because `claim` refuses other threads.
    child.parent = nullptr;
    child.style &= ~WS_VISIBLE;
    ws_shared().top_levels.push_back(&child);
    ws_queue_errand(*child.queue, [handle = child.handle] { ws_destroy_window(handle); });
}

} // namespace

WsWindow ws_create_window(const WsCreation& creation) {
    const WsRect rect = ws_within_limits(placed(creation));
    const WsWindow window = add_window(creation, rect);
    // A refused window gets WM_NCDESTROY without WM_DESTROY. If `add_window` gave 0, there is no
    // procedure to call, the answer is 0 and the way out is the same.
    if (!ws_send(window, WM_NCCREATE, 0, ws_address(&creation))) {
        finish(window);
        return 0;
    }
    const WsRect inside = ws_ask_frame(window, ws_rect_in_parent(window).size());
    ws_with(window, [&](WsWindowRecord& record) { ws_fit_client(record, inside); });
    // After this the handle names no window, so the final check gives 0. That check also covers a
    // procedure that destroys its window in any of these messages.
    if (ws_send(window, WM_CREATE, 0, ws_address(&creation)) == -1)
        ws_destroy_window(window);
    ws_send_size(window);
    ws_send_move(window);
    if (creation.style & WS_VISIBLE)
        ws_show_window(window, SW_SHOW);
    return ws_is_window(window) ? window : 0;
}

bool ws_destroy_window(WsWindow window) {
    // Fails for another thread's window and for one that is already ending, which also stops
    // recursion from the messages below.
    if (!claim(window, &WsWindowRecord::ending))
        return false;
    if (ws_style(window) & WS_VISIBLE)
        ws_set_window_pos(window, 0, {},
                          SWP_HIDEWINDOW | SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    ws_withdraw(window);
    if (!(ws_style(window) & WS_CHILD)) {
        // Owned windows of other threads refuse this and survive; `ws_remove_window` then clears
        // their owner.
        for (const WsWindow other : ws_children(0)) {
            if (ws_owner(other) == window)
                ws_destroy_window(other);
        }
    }
    announce_end(window);
    finish(window);
    return true;
}

// The caller holds the lock and receives the record, so it decides when the record is destroyed.
// `window` is valid only as long as the caller keeps that result.
std::unique_ptr<WsWindowRecord> ws_remove_window(WsWindowRecord& window) {
    const WsWindow handle = window.handle;
    // Comes before the style is cleared: for a top-level window `ws_expose` marks the window
    // itself, which does nothing once it is hidden.
    if (window.has(WS_VISIBLE))
        ws_expose(window);
    window.style &= ~WS_VISIBLE;
    ws_tell_display(window);
    ws_forget_captor(handle);
    std::erase(ws_siblings(window), &window);
    for (WsWindowRecord* child : window.children)
        abandon(*child);
    for (WsWindowRecord* other : ws_shared().top_levels) {
        if (other->owner == handle) {
            other->owner = 0;
            ws_tell_display(*other);
        }
    }

    os_handle_close(handle, OsHandleKind::Window);
    window.type.reset();
    WsQueue& queue = *window.queue;
    // Messages and timers must not outlast the handle they name.
    std::erase_if(queue.posted, [=](const WsMessage& message) { return message.window == handle; });
    std::erase_if(queue.timers, [=](const WsTimer& timer) { return timer.window == handle; });
    return std::move(queue.windows.extract(handle).mapped());
}

bool ws_is_window(WsWindow window) {
    return ws_find_window(window); // The record isn't looked at, so this needs no lock.
}

uint32_t ws_window_thread(WsWindow window) {
    const auto lock = ws_lock();
    const WsWindowRecord* record = ws_find_window(window);
    return record ? record->queue->thread : OS_NO_THREAD;
}
