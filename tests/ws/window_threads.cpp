// Windows of several threads on one screen.
#include "support/window_test.h"

#include <future>
#include <thread>

namespace {

// Checks windows that several threads hold on one screen. A second thread creates windows, often
// as children or owned windows of the first thread's, and each thread handles the messages of its
// own. Promises and events fix the order between the threads: nothing uses a window before it has
// been made, and a thread that has to stay alive waits for its event. The label class serves as a
// simple window whose text is painted anew when it changes.
class Label : public WsControl {
    void paint(WsPainter& painter) override {
        painter.fill(client_rect(), ws_color(COLOR_WINDOW));
        painter.text(text(), client_rect(), ws_color(COLOR_WINDOWTEXT));
    }
};
const WsBuiltinClass registration(u"threadlabel", ws_control_proc<Label>);

WsWindow label(uint32_t style, const WsRect& rect, WsWindow parent) {
    return ws_create_window(
        {u"threadlabel", u"", nullptr, style | WS_VISIBLE | WS_CLIPCHILDREN, 0, rect, parent});
}

void pump() {
    // Handles what is queued by now and returns without waiting for more.
    for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
        ws_dispatch(message);
}

void write_often(WsWindow window) {
    // Sets 29 texts, one for each unit before the last, and paints in between, so that the drawing
    // of two threads interleaves.
    for (char16_t unit = u'ぁ'; unit < u'ぞ'; unit++) {
        ws_set_window_text(window, std::u16string(u"a漢") + unit);
        pump();
    }
}

using WindowThreads = WindowTest;

TEST_F(WindowThreads, PaintSideBySideAndEndWithWindowsOpen) {
    const WsWindow owner = label(WS_POPUP, {0, 0, 100, 60}, 0);
    WsWindow owned = 0, child = 0;
    OsEvent written;
    std::thread other([&] {
        owned = label(WS_POPUP, {200, 0, 300, 60}, owner);
        child = label(WS_CHILD, {0, 0, 60, 60}, owner);
        write_often(owned);
        write_often(child);
        EXPECT_EQ(door.color_at({299, 1}), ws_color(COLOR_WINDOW));
        written.set();
    });
    write_often(owner);
    // This thread goes on handling its messages until the other has written everything. A join at
    // once would leave them lying until that thread ended.
    while (ws_wait(&written, WsWake::OnEventOrMessage) == WsWoken::Message)
        pump();
    other.join();
    // The other thread has destroyed nothing itself. Its windows end with it, and the desktop
    // shows again at 299, the last column that the owned window covered.
    EXPECT_FALSE(ws_is_window(owned) || ws_is_window(child));
    EXPECT_EQ(color_at(0, {299, 1}), ws_color(COLOR_BACKGROUND));
    EXPECT_TRUE(shown(owner) == printed(owner));
}

TEST_F(WindowThreads, AChildEndsAfterItsParentOfAnotherThread) {
    const WsWindow parent = label(WS_POPUP, {0, 0, 100, 60}, 0);
    std::promise<void> made;
    std::jthread other([&] {
        const WsWindow child = label(WS_CHILD, {0, 0, 60, 60}, parent);
        made.set_value();
        // The child ends on its own thread, which therefore has to handle messages until the
        // window is gone.
        EXPECT_TRUE(ws_run_until([=] { return !ws_is_window(child); }));
    });
    made.get_future().wait();
    ws_destroy_window(parent);
}

TEST_F(WindowThreads, WhatAnotherThreadDisablesLosesTheFocus) {
    const WsWindow top = form(), field = add(u"threadlabel", {0, 0, 60, 60});
    ws_set_focus(field);
    const std::jthread other([=] { ws_enable_window(field, false); });
    while (ws_focus() == field) {
        ws_wait(nullptr, WsWake::OnEventOrMessage);
        pump();
    }
    EXPECT_EQ(ws_focus(), top);
}

TEST_F(WindowThreads, WhatIsLentGoesAlongWithASend) {
    constexpr uint32_t ASK = WM_USER;
    const WsWindow here = form();
    WsWindow there = 0;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        if (message.number != ASK)
            return std::nullopt;
        // The first send goes to the other thread, whose window sends the same address back here,
        // while this thread still waits for its answer.
        if (message.window == there)
            return ws_send(here, ASK, 0, message.lparam);
        return ws_take<WsPoint>(
            message.lparam, [](auto& point) { return ++point.x; }, -1);
    };
    std::promise<void> made;
    OsEvent done;
    const std::jthread other([&] {
        there = ws_create_window({PLAIN_CLASS});
        made.set_value();
        ws_wait(&done, WsWake::OnEvent);
    });
    made.get_future().wait();
    WsPoint point = {5, 0};
    EXPECT_EQ(ws_send(there, ASK, 0, ws_address(&point)), 6);
    // A bare address that was not lent through ws_address can't be taken, so the answer is the -1
    // and x stays at 6.
    EXPECT_EQ(ws_send(there, ASK, 0, reinterpret_cast<intptr_t>(&point)), -1);
    EXPECT_EQ(point.x, 6);
    done.set();
}

TEST_F(WindowThreads, AKeyAPostAndATimerEndTheSameWait) {
    const WsWindow window = form();
    // The test's clock stands still until the last waker advances it by 1000, so the timer can't
    // end an earlier wait.
    ws_timer_set(window, 1, 1000);
    EXPECT_EQ(ws_wait(nullptr, WsWake::OnEventOrMessage, 0), WsWoken::Timeout);
    const std::pair<uint32_t, std::function<void()>> wakers[] = {
        {WM_KEYDOWN,
         [&] {
             door.key('A', true);
         }},
        {WM_USER,
         [&] {
             ws_post(window, WM_USER);
         }},
        {WM_PAINT,
         [&] {
             ws_invalidate(window);
         }},
        {WM_TIMER,
         [&] {
             door.advance_clock(1000);
         }},
    };
    for (const auto& [number, wake] : wakers) {
        const std::jthread other(wake);
        EXPECT_EQ(ws_wait(nullptr, WsWake::OnEventOrMessage), WsWoken::Message);
        WsMessage message;
        ASSERT_TRUE(ws_peek(&message, WsPeek::Remove));
        EXPECT_EQ(message.number, number);
        ws_dispatch(message);
    }
}

TEST_F(WindowThreads, AnIdleWindowUsesNoProcessorTime) {
    form();
    const auto used_ms = [] {
        timespec time;
        // Counts only the time in which this thread ran, so the 200 ms of waiting may cost less
        // than 20.
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return time.tv_sec * 1000 + time.tv_nsec / 1000000;
    };
    const auto before = used_ms();
    EXPECT_EQ(ws_wait(nullptr, WsWake::OnEventOrMessage, 200), WsWoken::Timeout);
    EXPECT_LT(used_ms() - before, 20);
}

} // namespace
