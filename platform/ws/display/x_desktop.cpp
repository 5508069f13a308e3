// One thread owns the connection. The layer's calls become commands for it, and so never wait for the server;
// it turns the server's events into the layer's, and never runs anything of the application's.
#include "ws/display/x_desktop.h"

#include "ws/display/x_session.h"
#include "ws/graphics/graphics_unicode.h"

#include <atomic>
#include <csignal>
#include <future>
#include <sys/eventfd.h>
#include <thread>

namespace {

constexpr std::chrono::seconds LONGEST_ANSWER(30); // Another program may have the clipboard.

// A write to a server that has gone must fail, and not end the process.
void ignore_broken_pipes() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

class Desktop;
std::atomic<Desktop*> running = nullptr; // A process has one at a time.

class Desktop final : public WsDisplay {
public:
    Desktop(std::unique_ptr<XConnection> connection, WsDisplayEvents& events, int wake_descriptor)
        : wake(wake_descriptor) {
        auto session = std::make_unique<XSession>(std::move(connection), events, pictures);
        facts = session->facts();
        thread = std::thread(&Desktop::run, this, std::move(session), std::ref(events));
        running = this;
    }

    ~Desktop() override {
        running = nullptr;
        stop();
        close(wake);
    }

    // Does what has been asked for, and closes the connection; later calls do nothing.
    void stop() {
        std::unique_lock lock(mutex);
        closed = true;
        lock.unlock();
        eventfd_write(wake, 1);
        if (thread.joinable())
            thread.join();
    }

    WsScale scale() override { return known(&XFacts::scale); }
    WsSize screen_size() override { return known(&XFacts::screen); }
    std::vector<WsRect> work_areas() override { return known(&XFacts::work_areas); }
    bool can_minimize() override { return known(&XFacts::has_manager); }
    bool arranges_windows() override { return known(&XFacts::manager_arranges); }

    void show(WsWindow window, const WsDisplayWindow& state) override {
        post([=](XSession& session) { session.show(window, state); });
    }
    void change(WsWindow window, const WsDisplayWindow& before, const WsDisplayWindow& state) override {
        post([=](XSession& session) { session.change(window, before, state); });
    }
    void hide(WsWindow window) override {
        pictures.forget(window);
        post([=](XSession& session) { session.hide(window); });
    }
    void raise(WsWindow window) override { post_for(window, &XTopWindow::raise); }
    void activate(WsWindow window) override {
        post([=](XSession& session) { session.activate(window); });
    }
    void set_icon(WsWindow window, const WsSurface& icon) override {
        post_for(window, [=](XTopWindow& top) { top.set_icon(icon); });
    }
    void present(WsWindow window, const WsSurface& picture, const WsRect& part) override {
        pictures.store(window, picture, part);
        eventfd_write(wake, 1);
    }

    // A change that still waits gives way to the next.
    void set_cursor(const WsCursorShape& shape) override {
        std::unique_lock lock(mutex);
        const bool waits = std::exchange(next_cursor, shape).has_value();
        lock.unlock();
        if (!waits)
            post([this](XSession& session) { session.set_cursor(take_cursor()); });
    }
    std::optional<WsPoint> pointer_position() override {
        return ask<std::optional<WsPoint>>(
            [](XSession& session, auto answer) { answer(session.mouse.pointer().place); });
    }
    void move_pointer(WsPoint point) override {
        post([=](XSession& session) { session.mouse.move(point); });
    }
    void hold_pointer(bool held) override {
        post([=](XSession& session) { session.mouse.hold(held); });
    }
    bool begin_drag(WsWindow window, WsHit part, WsPoint pointer) override {
        if (!known(&XFacts::manager_drags))
            return false;
        post([](XSession& session) { session.mouse.let_go(); });
        post_for(window, [=](XTopWindow& top) { top.begin_drag(part, pointer); });
        post([](XSession& session) {
            if (!session.mouse.pointer().buttons)
                session.x.end_drag();
            if (!session.x.has_manager()) // It may end without a sign. Then the layer does the next drag.
                session.learn_facts();
        });
        return true;
    }
    void set_caret(const WsRect& caret) override {
        post([=](XSession& session) { session.keyboard.set_caret({caret.left, caret.bottom}); });
    }
    void set_typing(WsWindow window, bool typing) override {
        post([=](XSession& session) {
            if (const XTopWindow* top = session.find(window))
                session.keyboard.set_typing(*top, typing);
        });
    }
    void finish_composing(WsWindow control, uint32_t ms_ago) override {
        // The layer counts whole milliseconds, so one more makes sure that the moment isn't too late.
        const XClock::time_point moment = XClock::now() - std::chrono::milliseconds(int64_t{ms_ago} + 1);
        post([=](XSession& session) { session.keyboard.finish_composing(control, moment); });
    }

    std::string clipboard_content(const char* type) {
        return ask<std::string>(
            [=](XSession& session, auto answer) { session.clipboard.fetch(type, std::move(answer)); });
    }
    std::u16string clipboard_text() override { return from_utf8(clipboard_content(XClipboard::TEXT_TYPE)); }
    std::string clipboard_rtf() override { return clipboard_content(XClipboard::RTF_TYPE); }
    std::string clipboard_picture() override { return clipboard_content(XClipboard::PICTURE_TYPE); }
    void set_clipboard_text(std::u16string_view text, std::string rtf) override {
        post([bytes = to_utf8(text), rtf = std::move(rtf)](XSession& session) mutable {
            XClipboard::Forms forms = {{XClipboard::TEXT_TYPE, std::move(bytes)}};
            if (!rtf.empty())
                forms.emplace_back(XClipboard::RTF_TYPE, std::move(rtf));
            session.clipboard.offer(std::move(forms));
        });
    }
    void set_clipboard_picture(std::string png) override {
        post([bytes = std::move(png)](XSession& session) mutable {
            session.clipboard.offer({{XClipboard::PICTURE_TYPE, std::move(bytes)}});
        });
    }

    void beep() override {
        post([](XSession& session) { XBell(session.x.display, 0); });
    }

private:
    using Command = std::function<void(XSession&)>;

    void post(Command command) {
        const std::lock_guard lock(mutex);
        if (!closed)
            commands.push_back(std::move(command));
        eventfd_write(wake, 1);
    }

    // The question gets a function to which it gives the answer, be it later. Without one in time it is
    // empty.
    template <class Value, class Question>
    Value ask(Question question) try {
        auto promise = std::make_shared<std::promise<Value>>();
        std::future<Value> answer = promise->get_future();
        post([=, promise = std::move(promise)](XSession& session) {
            question(session, [=](const Value& value) { promise->set_value(value); });
        });
        return answer.wait_for(LONGEST_ANSWER) == std::future_status::ready ? answer.get() : Value();
    } catch (const std::future_error&) {
        return {}; // The question has gone with the connection.
    }

    void post_for(WsWindow window, std::function<void(XTopWindow&)> command) {
        post([window, command = std::move(command)](XSession& session) {
            if (XTopWindow* top = session.find(window))
                command(*top);
        });
    }

    template <class Fact>
    Fact known(Fact XFacts::*fact) {
        const std::lock_guard lock(mutex);
        return facts.*fact;
    }

    // Nobody will answer what has been asked. False when the end was asked for.
    bool close_lost_queue() {
        const std::lock_guard lock(mutex);
        commands.clear();
        return !std::exchange(closed, true);
    }

    // False when these are the last.
    bool take_commands(std::vector<Command>& batch) {
        const std::lock_guard lock(mutex);
        eventfd_t count;
        eventfd_read(wake, &count);
        batch.swap(commands);
        return !closed;
    }

    WsCursorShape take_cursor() {
        const std::lock_guard lock(mutex);
        return std::exchange(next_cursor, std::nullopt).value_or(WsCursorShape());
    }

    XFacts publish(const XFacts& latest) {
        const std::lock_guard lock(mutex);
        return std::exchange(facts, latest);
    }

    bool take_turn(XSession& session, WsDisplayEvents& layer) {
        std::vector<Command> batch;
        const bool goes_on = take_commands(batch);
        for (const Command& command : batch) {
            if (!session.x.lost)
                command(session);
        }
        session.work();
        if (const XFacts before = publish(session.facts()); before.work_areas != session.facts().work_areas)
            layer.work_areas_changed(before.work_areas);
        return goes_on && !session.x.lost;
    }

    void run(std::unique_ptr<XSession> session, WsDisplayEvents& layer) {
        ignore_broken_pipes();
        while (take_turn(*session, layer))
            session->wait(wake);
        if (!session->x.lost)
            session->leave_clipboard_behind();
        else if (close_lost_queue())
            layer.display_lost();
    }

    XPictures pictures;
    const int wake;   // Writing to it ends the display thread's wait.
    std::mutex mutex; // It guards the next four, and no other lock is taken while it is held.
    std::vector<Command> commands;
    std::optional<WsCursorShape> next_cursor;
    bool closed = false;
    XFacts facts;
    std::thread thread;
};

// The layer never ends its display, but Xlib frees its locks when the process exits. The thread stops first.
const struct StopAtExit {
    ~StopAtExit() {
        if (Desktop* desktop = running.exchange(nullptr))
            desktop->stop();
    }
} stop_at_exit;

} // namespace

std::unique_ptr<WsDisplay> open_x_desktop(WsDisplayEvents& events) {
    std::unique_ptr<XConnection> connection = XConnection::open();
    const int wake = connection ? eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK) : -1;
    return wake < 0 ? nullptr : std::make_unique<Desktop>(std::move(connection), events, wake);
}
