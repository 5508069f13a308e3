// The records behind windows and message queues, for the folders core and screen alone.
//
// One lock guards them all. No procedure runs and no attachment ends while it is held; only the display is
// called, and the locks of drawing are taken. A function that takes or gives a record needs the lock, and one
// that takes a handle takes the lock itself, unless its comment says otherwise.
#pragma once

#include "os/os_thread.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/screen/ws_display.h"
#include "ws/ws_edges.h"

#include <bitset>
#include <chrono>
#include <deque>
#include <mutex>
#include <unordered_map>

struct WsQueue;

enum class WsSizeState { Normal, Minimized, Maximized };

struct WsWindowRecord {
    WsWindow handle = 0;
    WsQueue* queue = nullptr;
    std::shared_ptr<WsClass> type;
    WsWindowProc procedure = nullptr;

    uint32_t style = 0;
    uint32_t ex_style = 0;
    uint16_t id = 0;
    uintptr_t instance = 0;
    uintptr_t user_data = 0;
    std::u16string title;
    WsIcon small_icon = 0;
    WsIcon big_icon = 0;
    std::vector<uintptr_t> words;
    std::vector<std::pair<std::u16string, uintptr_t>> properties;
    std::vector<std::unique_ptr<std::u16string>> posted_texts; // of messages that it hasn't handled yet
    std::vector<std::pair<std::type_index, std::shared_ptr<void>>> attachments;

    WsWindowRecord* parent = nullptr;
    std::vector<WsWindowRecord*> children; // from the top down
    WsWindow owner = 0;

    WsRect rect;   // in the parent's coordinates
    WsRect inside; // what the frame leaves, from the window's top left corner
    WsRect client; // the same without the edges
    WsRect edges;  // Each member is a thickness, as ws_set_edges was given it.
    WsRect normal_rect;
    WsSizeState size_state = WsSizeState::Normal; // what `rect` stands for; the style may be ahead of it
    bool restores_to_maximized = false;
    WsMinMax limits; // as the procedure last stated them
    uint8_t opacity = WS_OPAQUE;
    WsAnimation animation;

    WsRegion invalid; // from the client area's top left corner
    bool erase_due = false;
    bool frame_invalid = false;
    bool redraw = true;
    bool takes_files = false;
    bool modal = false;
    bool is_told_of_end = false; // Its thread has heard that the user's session ends, or will.

    WsWindow last_focus = 0; // in a top-level window: what had the keyboard last

    // Only a top-level window that is shown has these two.
    std::shared_ptr<WsSurface> surface;
    std::optional<WsDisplayWindow> displayed;

    bool ending = false;
    bool got_destroy = false;
    bool got_last_message = false;

    bool has(uint32_t bits) const { return style & bits; }
    bool has_ex(uint32_t bits) const { return ex_style & bits; }
    bool has_caption() const { return (style & WS_CAPTION) == WS_CAPTION; }
    bool covers_screen_when_maximized() const { return !has(WS_MAXIMIZEBOX) && !has_caption(); }
};

struct WsTimer {
    using Clock = std::chrono::steady_clock;

    WsWindow window;
    uint32_t id;
    WsTimerProc procedure;
    Clock::duration interval;
    Clock::time_point due;
};

// Sender and receiver share it, since either can give up.
struct WsSent {
    WsMessage message;
    std::vector<WsLent> lent; // what the parameters lead to
    intptr_t answer = 0;
    OsEvent answered;
};

// What the user or the desktop has done. Which window it is for is decided only when the thread retrieves it.
struct WsInput {
    enum class Kind { Key, Character, Move, Button, Wheel, Errand };

    Kind kind;
    uint32_t code = 0; // the key, the button's key or the character
    bool down = false;
    bool repeated = false; // a key that was down already, or a second click
    int32_t distance = 0;
    std::u16string text = {};          // what the key types
    WsWindow under = 0;                // the top-level window under the pointer
    WsWindow place = 0;                // the control for which a character is, wherever the focus lies by now
    std::function<void()> errand = {}; // It gives no message, and runs in its turn on the queue's thread.

    // ws_queue_input fills these in.
    uint64_t serial = 0;
    uint32_t time = 0;
    WsPoint point = {};
    std::bitset<WS_KEY_COUNT> keys = {};
    std::vector<WsPoint> passed = {}; // by a held left button, in earlier moves that this one replaces
};

struct WsQueue {
    uint32_t thread = OS_NO_THREAD;
    OsEvent news; // set with all that other threads add
    std::deque<std::shared_ptr<WsSent>> sent;
    std::deque<WsMessage> posted;
    std::optional<int32_t> quit;
    bool session_end_waits = false; // Its windows aren't asked yet.
    std::deque<WsInput> input;
    bool may_need_paint = false;
    std::vector<WsTimer> timers;
    std::unordered_map<WsWindow, std::unique_ptr<WsWindowRecord>> windows;

    // Only the thread itself uses the rest, without the lock. The windows may be dead.
    WsWindow active = 0;
    WsWindow focus = 0;
    WsWindow told_focus = 0;             // the last that has heard that it has the focus
    std::vector<WsWindow> next_to_focus; // who hears of it as soon as those before have heard of their loss
    bool focus_is_passed = false;        // while WM_SETFOCUS is served (ws_focus_is_passed)
    bool focus_takes_text = false;       // It wants characters, or doesn't say what it wants.
    WsWindow caret_window = 0;           // where text is typed, and the place in its client area
    WsRect caret;
    WsWindow capture = 0;
    WsWindow hovered = 0;
    WsWindow hovered_frame = 0;
    bool leave_wanted = false;
    WsWindow last_clicked = 0;
    uint32_t message_time = 0; // This and the next two are those of the last input.
    WsPoint message_point;
    std::vector<WsPoint> passed;
    uint32_t posted_in_a_row = 0; // posted messages retrieved since the last one of another kind
    bool has_painted = false;     // that last one was for painting
    std::bitset<WS_KEY_COUNT> keys;
    uint32_t typing_key = 0; // the last key that went down, until it is translated
    std::u16string typed;
    char16_t translated = 0; // the last character that a key has typed, and that key
    uint32_t translated_key = 0;
    const std::function<bool(const WsMessage&)>* handled = nullptr; // that of the innermost ws_run_until
    std::vector<WsLent> lent;                                       // the newest last
};

// What all threads have in common.
struct WsShared {
    std::unordered_map<uint32_t, std::unique_ptr<WsQueue>> queues; // by thread
    std::vector<WsWindowRecord*> top_levels;                       // from the top down

    WsWindow foreground = 0;
    WsWindow desktop_focus = 0; // as the desktop has reported it since it was last asked to change it
    WsWindow awaited_focus = 0; // what it was last asked for, until it reports that
    WsWindow keyboard = 0;      // Its thread gets the keys.
    WsWindow captor = 0;        // Its thread gets the mouse.
    WsPoint pointer;
    bool pointer_is_over_us = false; // Elsewhere only the display knows the place.
    std::bitset<WS_KEY_COUNT> keys;
    WsCursor cursor = 0;

    std::shared_ptr<const std::function<void(const WsMessage&)>> watcher;
};

std::unique_lock<std::mutex> ws_lock();
WsShared& ws_shared();   // under the lock
WsQueue& ws_own_queue(); // not under the lock: it is made on first use

// Under the lock; null for what isn't a window.
inline WsWindowRecord* ws_find_window(WsWindow window) {
    return static_cast<WsWindowRecord*>(os_handle_object(window, OsHandleKind::Window));
}

// Gives what `use` makes of the window's record under the lock; 0, false or empty for a dead handle.
template <typename Use>
auto ws_with(WsWindow window, Use use) {
    using Result = std::remove_cvref_t<std::invoke_result_t<Use, WsWindowRecord&>>;
    const auto lock = ws_lock();
    WsWindowRecord* record = ws_find_window(window);
    return record ? std::invoke(use, *record) : Result();
}

template <typename Value>
bool ws_store(WsWindow window, Value WsWindowRecord::*member, Value value) {
    return ws_with(window, [&](WsWindowRecord& record) {
        record.*member = std::move(value);
        return true;
    });
}

inline bool ws_is_own(WsWindow window) {
    return ws_window_thread(window) == os_thread_id();
}

inline bool ws_passes(const WsFilter& filter, WsWindow window, uint32_t number) {
    return (!filter.window || filter.window == window) && number >= filter.first && number <= filter.last;
}
