// The platform under the sessions: events, message queues, windows, timers.
#include "os/os_process.h"
#include "os/os_thread.h"
#include "ws/ws_atom.h"
#include "ws/ws_window.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

namespace {

enum : uint32_t { DOUBLE = WM_USER + 1, ASK_BACK };
// One list for each thread. A window's procedure runs on the thread that made the window, so a
// test sees only what its own thread's windows have heard.
thread_local std::vector<uint32_t> heard;

intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    heard.push_back(number);
    if (number == DOUBLE)
        return 2 * lparam;
    // Sends to the asking window while that one's thread is still waiting for this answer. The
    // added 1 tells this result from that of DOUBLE.
    if (number == ASK_BACK)
        return ws_send(static_cast<WsWindow>(wparam), DOUBLE, 0, lparam) + 1;
    return ws_default_proc(window, number, wparam, lparam);
}

WsWindow make_window() {
    ws_register_class({u"test", procedure});
    return ws_create_window({u"test", u""});
}

// Takes messages without dispatching them, so the window procedure doesn't hear them. Without a
// filter it empties the thread's queue.
std::vector<uint32_t> take_all(const WsFilter& filter = {}) {
    std::vector<uint32_t> numbers;
    for (WsMessage message; ws_peek(&message, WsPeek::Remove, filter);)
        numbers.push_back(message.number);
    return numbers;
}

} // namespace

TEST(Messages, EventsKeepOneSet) {
    take_all(); // what earlier tests have left
    OsEvent event;
    event.set();
    // A set event stays set only once: the first wait uses it up, and the second finds nothing.
    event.set();
    EXPECT_EQ(ws_wait(&event, WsWake::OnEvent, 0), WsWoken::Event);
    ws_post(0, WM_NULL);
    // A waiting message doesn't end a wait for the event alone. The next wait reports it but
    // leaves it in the queue.
    EXPECT_EQ(ws_wait(&event, WsWake::OnEvent, 5), WsWoken::Timeout);
    EXPECT_EQ(ws_wait(&event, WsWake::OnEventOrMessage), WsWoken::Message);
    EXPECT_EQ(take_all().size(), 1u);
}

TEST(Messages, ComeInTheirOrder) {
    heard.clear();
    const WsWindow window = make_window();
    const uint32_t timer = ws_timer_set(0, 0, 0);
    // The timer is due before anything is posted, yet its message must come last.
    ASSERT_EQ(ws_wait(nullptr, WsWake::OnEventOrMessage), WsWoken::Message);
    ws_post_quit(3);
    for (const uint32_t number : {0x501, 0x502, 0x503})
        ws_post(window, number);
    ws_post(0, 0x502);
    // The filter asks for this window's 0x502 only; the one posted to the thread without a window
    // stays for the next call.
    EXPECT_EQ(take_all({window, 0x502, 0x502}), std::vector<uint32_t>{0x502});
    // Posted messages come first in their order, then the quit message, although it was posted
    // before them, and the timer last.
    EXPECT_EQ(take_all(), (std::vector<uint32_t>{0x501, 0x503, 0x502, WM_QUIT, WM_TIMER}));
    EXPECT_TRUE(ws_timer_kill(0, timer));
    EXPECT_FALSE(ws_timer_kill(0, timer));

    // Still in the queue when the window is destroyed, so it must vanish with it.
    ws_post(window, 0x504);
    ws_send(window, WM_CLOSE);
    EXPECT_EQ(heard, (std::vector<uint32_t>{WM_NCCREATE, WM_CREATE, WM_SIZE, WM_MOVE, WM_CLOSE, WM_DESTROY,
                                            WM_NCDESTROY}));
    EXPECT_FALSE(ws_post(window, 0x505));
    EXPECT_TRUE(take_all().empty());
}

TEST(Messages, CrossThreads) {
    const WsWindow here = make_window();
    std::promise<WsWindow> made;
    std::promise<void> may_end;
    const uint32_t thread = ws_thread_start([&] {
        heard.clear();
        made.set_value(make_window());
        // Looks only for WM_USER and leaves 0x501 in the queue. The short waits between let the
        // messages sent from the main thread be answered.
        for (WsMessage message; !ws_peek(&message, WsPeek::Remove, {0, WM_USER, WM_USER});)
            ws_wait(nullptr, WsWake::OnEvent, 1);
        EXPECT_EQ(take_all(), std::vector<uint32_t>{0x501});
        may_end.set_value();
    });
    EXPECT_TRUE(ws_post_thread(thread, 0x501)); // before the thread has done anything
    const WsWindow there = made.get_future().get();
    // Doesn't fit in 32 bits, so a parameter or result cut short on its way between the threads
    // would show.
    constexpr intptr_t WIDE = intptr_t{1} << 40;
    // The other thread sends DOUBLE back to this window, whose thread must serve it while waiting
    // here: twice WIDE, and 1 added.
    EXPECT_EQ(ws_send(there, ASK_BACK, here, WIDE), 2 * WIDE + 1);
    // Timers and destruction are refused for a window of another thread.
    EXPECT_EQ(ws_timer_set(there, 1, 10), 0u);
    EXPECT_FALSE(ws_destroy_window(there));

    ws_post_thread(thread, WM_USER);
    may_end.get_future().wait();
    // A living window would answer 2. The sender gets 0 instead of waiting for a thread that no
    // longer answers.
    EXPECT_EQ(ws_send(there, DOUBLE, 0, 1), 0); // it has ended, or is about to
    os_threads_join_all();
    EXPECT_EQ(ws_window_thread(there), OS_NO_THREAD);
    EXPECT_FALSE(ws_post_thread(thread, WM_NULL));
    ws_destroy_window(here);
}

TEST(Process, CommandLineExitStatusAndEnvironment) {
    const char* arguments[] = {"a\\b", "", "two words", "say \"x\"", "end \\", "\\\""};
    // Quotes are put only where an argument is empty or holds a blank or a quote. Backslashes are
    // doubled only before a quote, the closing one included: "end \" becomes "end \\", while a\b
    // stays as it is.
    EXPECT_EQ(os_command_line(arguments), R"(a\b "" "two words" "say \"x\"" "end \\" "\\\"")");
    // Only eight bits of a status reach the parent process. 259 becomes 3 and -1 becomes 255, but
    // 256 would become 0 and look like success, so it gives 1.
    for (const auto& [code, status] : {std::pair{0, 0}, {3, 3}, {256, 1}, {259, 3}, {-1, 255}})
        EXPECT_EQ(os_exit_status(code), status);
    setenv("Kx_Test", "mixed", 1);
    setenv("KX_TEST", "upper", 1);
    EXPECT_EQ(os_environment("KX_TEST"), "upper");
    // An exact match goes first, as the line above shows; without one, case is ignored. The
    // shortened name below finds nothing.
    EXPECT_EQ(os_environment("kx_test"), "mixed");
    EXPECT_EQ(os_environment("kx_tes"), std::nullopt);
}

TEST(Messages, AtomsLastWhileTheyAreUsed) {
    const WsAtom topic = ws_add_atom(u"Topic");
    EXPECT_EQ(ws_add_atom(u"TOPIC"), topic);
    EXPECT_NE(ws_add_atom(u"other"), topic);
    // Adding the name in other letters gave the same atom and counted as a second use. The first
    // deletion therefore leaves it, with its first spelling, and the second removes it.
    ws_delete_atom(topic);
    EXPECT_EQ(ws_atom_name(topic), u"Topic");
    ws_delete_atom(topic);
    EXPECT_EQ(ws_atom_name(topic), u"");
    EXPECT_EQ(ws_atom_name(0), u"");
    // A name of 256 characters is too long and gives 0, which is no atom.
    EXPECT_EQ(ws_add_atom(std::u16string(256, u'x')), 0);
}

TEST(Process, ProgramsGetTheirArgumentsAsTheyAre) {
    const char* const arguments[] = {"a", "", "b  c", R"(d\"e)", R"(f g\)", R"(C:\h\\i\)"};
    // Splitting must undo the quoting exactly, also for empty arguments and backslashes at the
    // end. The blank in front must not become an empty argument.
    EXPECT_EQ(os_split_command_line(" " + os_command_line(arguments)),
              std::vector<std::string>(std::begin(arguments), std::end(arguments)));

    // A shell would expand or split this name, so the file appears under it only if the argument
    // reaches the program unchanged. The process id keeps parallel runs apart.
    const std::string file = testing::TempDir() + "$HOME; *" + std::to_string(getpid());
    EXPECT_FALSE(os_start_program({"/no/such/program"}));
    std::ofstream(file) << "a text";
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    EXPECT_FALSE(os_start_program({file})); // no shell takes it for a script
    // The file must be gone first, or its existence below would prove nothing.
    std::filesystem::remove(file);
    ASSERT_TRUE(os_start_program({"touch", file}));
    // Starting doesn't wait for the program to end, so the file is looked for again and again, up
    // to 2000 times.
    for (int tries = 0; tries < 2000 && !std::filesystem::exists(file); ++tries)
        ws_wait(nullptr, WsWake::OnEvent, 10);
    EXPECT_TRUE(std::filesystem::remove(file));
}
