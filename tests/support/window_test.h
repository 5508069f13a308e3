// The fixture of tests that work with windows as a user would. Every action returns when the thread has
// handled all that came of it, painting included. The clock stands still until `wait` moves it.
//
// An action that opens something modal returns only when that has closed, so say first what happens inside:
//
//     meanwhile([&] { press(VK_ESCAPE); });
//     click(button_that_opens_a_dialog);
#pragma once

#include "os/os_thread.h"
#include "ws/ws_control.h"
#include "ws/ws_edges.h"
#include "ws/ws_screen.h"
#include "ws/ws_test_door.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>

inline std::ostream& operator<<(std::ostream& out, const WsPoint& point) {
    return out << '(' << point.x << ", " << point.y << ')';
}
inline std::ostream& operator<<(std::ostream& out, const WsSize& size) {
    return out << size.width << " x " << size.height;
}
inline std::ostream& operator<<(std::ostream& out, const WsRect& rect) {
    return out << rect.origin() << " to " << WsPoint{rect.right, rect.bottom};
}

class WindowTest : public testing::Test {
public:
    using Handler = std::function<std::optional<intptr_t>(const WsMessage&)>;
    using Codes = std::vector<int32_t>;

    static constexpr char16_t PLAIN_CLASS[] = u"Plain";
    static constexpr WsModifiers SHIFT = {.shift = true};
    static constexpr WsModifiers CTRL = {.control = true};
    static constexpr WsModifiers CTRL_SHIFT = {.shift = true, .control = true};
    static constexpr WsModifiers ALT = {.alt = true};

    WindowTest() {
        current = this;
        ws_register_class({PLAIN_CLASS, plain_proc, 0, CS_DBLCLKS, 0, ws_system_brush(COLOR_BTNFACE)});
    }
    ~WindowTest() override {
        door.watch_messages(nullptr);
        handler = nullptr;
        for (const WsWindow window : ws_thread_windows(os_thread_id()))
            ws_destroy_window(window);
        settle();
    }

    WsTestDoor door;

    // --- Windows -------------------------------------------------------------------------------------------

    // It sees the messages of all plain windows first. Without an answer, default processing follows.
    Handler handler;

    // The codes of the WM_COMMAND and WM_NOTIFY messages that plain windows have got since the last call.
    Codes notifications() { return std::exchange(codes_, {}); }

    // A plain top-level window with a client area of that size, shown and active.
    WsWindow open_window(WsSize client = {400, 300}, uint32_t style = WS_OVERLAPPEDWINDOW,
                         WsPoint at = {100, 100}) {
        const WsRect rect = WsRect::at(at, ws_frame_round(WsRect::of(client), style, 0).size());
        const WsWindow window =
            ws_create_window({PLAIN_CLASS, u"Test", nullptr, style | WS_VISIBLE | WS_CLIPCHILDREN, 0, rect});
        settle();
        return window;
    }

    // The window that `add` fills; it opens on first use.
    WsWindow form() { return form_ = ws_is_window(form_) ? form_ : open_window(); }

    // A visible child of the form. The ids count from 1.
    WsWindow add(std::u16string_view class_name, const WsRect& rect, uint32_t style = 0,
                 std::u16string_view text = {}, uint32_t ex_style = 0, void* parameter = nullptr) {
        const WsWindow child =
            ws_create_window({std::u16string(class_name), std::u16string(text), parameter,
                              style | WS_CHILD | WS_VISIBLE, ex_style, rect, form(), ++last_id_});
        settle();
        return child;
    }

    // --- Time ----------------------------------------------------------------------------------------------

    void settle() {
        for (WsMessage message; ws_peek(&message, WsPeek::Remove);) {
            if (accelerate && accelerate(message))
                continue;
            ws_translate(message);
            ws_dispatch(message);
        }
    }
    std::function<bool(const WsMessage&)> accelerate; // It takes messages before they are translated.

    // The time passes in small steps, so that a timer ticks as often as it should.
    void wait(uint32_t ms) {
        constexpr uint32_t STEP = 10;
        for (uint32_t passed = 0; passed < ms; passed += STEP) {
            door.advance_clock(std::min(STEP, ms - passed));
            settle();
        }
    }

    void meanwhile(std::function<void()> step) { door.when_waiting(std::move(step)); }

    // --- Keys ----------------------------------------------------------------------------------------------

    // With a text it is what another layout than the American one has on the key.
    void press(uint32_t key, WsModifiers with = {}, std::u16string_view text = {}) {
        hold(with, true);
        text.empty() ? door.key(key, true) : door.press_for(key, text);
        door.key(key, false);
        hold(with, false);
        settle();
    }
    void type(std::u16string_view text) {
        door.text(text);
        settle();
    }

    // --- The mouse -----------------------------------------------------------------------------------------
    // Points count from the corner of the window's client area with its edges, or of the screen for the
    // window 0.

    void move_to(WsWindow window, WsPoint point) {
        door.move_pointer(on_screen(window, point));
        settle();
    }
    void mouse_down(WsWindow window, WsPoint point, WsButton button = WsButton::Left) {
        move_to(window, point);
        door.forget_click();
        door.button(button, true);
        settle();
    }
    void mouse_up(WsButton button = WsButton::Left) {
        door.button(button, false);
        settle();
    }
    void click(WsWindow window, WsPoint point, WsModifiers with = {}, WsButton button = WsButton::Left) {
        hold(with, true);
        mouse_down(window, point, button);
        mouse_up(button);
        hold(with, false);
        settle();
    }
    void click(WsWindow window) { click(window, ws_client_rect(window).center()); }
    void right_click(WsWindow window, WsPoint point) { click(window, point, {}, WsButton::Right); }
    void double_click(WsWindow window, WsPoint point) {
        click(window, point);
        door.button(WsButton::Left, true);
        mouse_up();
    }
    void drag(WsWindow window, WsPoint from, WsPoint to) {
        const WsPoint end = on_screen(window, to);
        mouse_down(window, from);
        move_to(0, end);
        mouse_up();
    }
    void wheel(WsWindow window, int32_t notches) {
        move_to(window, ws_client_rect(window).center());
        door.wheel(notches);
        settle();
    }

    // --- Pixels --------------------------------------------------------------------------------------------

    WsColor color_at(WsWindow window, WsPoint point) {
        settle();
        return door.color_at(on_screen(window, point));
    }

    // The window with its frame: as it is on the screen, and as it prints itself over its parent's face.
    WsSurface shown(WsWindow window) {
        settle();
        return door.picture(window);
    }
    static WsSurface printed(WsWindow window) {
        const WsRect all = WsRect::of(ws_window_rect(window).size());
        const WsOffscreen paper(all.size());
        ws_fill_color(paper.dc(), all, ws_color(COLOR_BTNFACE));
        ws_print_window(window, paper.dc(), PRF_NONCLIENT | PRF_CLIENT | PRF_ERASEBKGND | PRF_CHILDREN);
        return paper.surface();
    }

    // Writes a part of the screen as NAME.png into the folder that `KX_PICTURES` names, if it is set.
    void save_picture(const std::string& name, const WsRect& part) {
        settle();
        if (const char* folder = std::getenv("KX_PICTURES"))
            ws_write_png(door.screen().part(part), std::string(folder) + "/" + name + ".png");
    }

    // --- The log -------------------------------------------------------------------------------------------

    // From now on these messages are logged for the windows that have a name.
    void log_messages(std::vector<uint32_t> numbers) {
        door.watch_messages([this, numbers](const WsMessage& message) {
            const auto name = names.find(message.window);
            if (name != names.end() && std::ranges::count(numbers, message.number))
                log_ += (log_.empty() ? "" : " ") + name->second + ":" + std::to_string(message.number);
        });
    }
    std::map<WsWindow, std::string> names;

    // What was logged since the last call, as in "a:8 b:7".
    std::string log() { return std::exchange(log_, {}); }

private:
    static WsPoint on_screen(WsWindow window, WsPoint point) {
        return point + ws_client_screen_rect(window).origin() - ws_edges(window).origin();
    }

    void hold(WsModifiers modifiers, bool down) {
        for (const auto& [held, key] : {std::pair{modifiers.shift, VK_SHIFT},
                                        {modifiers.control, VK_CONTROL},
                                        {modifiers.alt, VK_MENU}}) {
            if (held)
                door.key(key, down);
        }
    }

    static intptr_t plain_proc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
        if (number == WM_COMMAND)
            current->codes_.push_back(ws_high(wparam));
        else if (const int32_t code = ws_notice_code({window, number, wparam, lparam}))
            current->codes_.push_back(code);
        if (const Handler asked = current->handler) {
            if (const std::optional<intptr_t> answer = asked({window, number, wparam, lparam}))
                return *answer;
        }
        return ws_default_proc(window, number, wparam, lparam);
    }

    static inline WindowTest* current = nullptr;

    WsWindow form_ = 0;
    uint16_t last_id_ = 0;
    Codes codes_;
    std::string log_;
};
