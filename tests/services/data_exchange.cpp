// Conversations with other processes. Those inside one are in tests/scripts/services.
#include "host/descriptors/fntask.h"
#include "os/os_clock.h"
#include "services/application.h"
#include "support/script_caller.h"
#include "ws/dde/ws_dde_links.h"
#include "ws/ws_window.h"

namespace {

// Each command puts the server into a state that a test needs. "tick" changes the linked item
// twice, "die" kills the process without a chance to tidy up, and "think" holds back its answer
// until the test creates the file "go" in the folder that both processes share.
const char* const SERVER = R"(global type w_server from window
    end type
    type prototypes
    function long getpid () library "libc.so.6"
    function long kill (long id, long signal) library "libc.so.6"
    end prototypes
    event open; say(StartServerDDE("Stock", "Prices")); end event
    event remoterequest; SetDataDDE("百円"); end event
    event remotehotlinkstart; say("linked"); end event
    event remotehotlinkstop; say("unlinked"); end event
    event remoteexec
    string command
    GetCommandDDE(command)
    say(command)
    choose case command
    case "tick"; SetDataDDE("1", "stock", "prices", "tea"); SetDataDDE("2", "stock", "prices", "tea")
    case "die"; kill(getpid(), 9)
    case "think"
        do until FileExists("./go")
            Sleep(0)
        loop
    case "refuse"; RespondRemote(false)
    case "quit"; Close(this)
    end choose
    end event)";

const char* const CLIENT = R"(global type w_client from window
    end type
    event hotlinkalarm
    string data
    GetDataDDE(data)
    say("tea=" + data)
    end event)";

class DataExchange : public ApplicationTest {
protected:
    DataExchange() {
        build("server", "Open(w_server)", {{"w_server.srw", SERVER}});
        // `exec` puts the server in the place of the shell, so that no shell stays between it and
        // the test.
        server.emplace("exec ./server 2>/dev/null");
        // StartServerDDE has succeeded when this line comes. A client that started earlier might
        // find nobody.
        EXPECT_EQ(server->line(), "1");
    }

    static std::string client(const std::string& script) {
        build("client", "Open(w_client)\n" + script + "\nClose(w_client)", {{"w_client.srw", CLIENT}});
        return run("./client");
    }

    std::optional<Command> server;
};

// The server offers "Prices" only, so the topic "other" gives -1, while "stock" finds "Stock"
// whatever the case. Both alarms of "tick" are heard before its ExecRemote returns 1, which is why
// tea=1 and tea=2 stand before that result.
TEST_F(DataExchange, TwoProcessesConverse) {
    EXPECT_EQ(client(R"(string price
        say(w_client.OpenChannel("stock", "other"))
        say(w_client.GetRemote("tea", price, "stock", "prices", true))
        say(price)
        say(w_client.StartHotLink("tea", "stock", "prices"))
        say(w_client.ExecRemote("tick", "stock", "prices"))
        say(w_client.StopHotLink("tea", "stock", "prices"))
        say(w_client.ExecRemote("quit", "stock", "prices")))"),
              "-1|1|百円|1|tea=1|tea=2|1|1|1");
    EXPECT_EQ(server->rest(), "linked|tick|unlinked|quit");
    EXPECT_TRUE(std::filesystem::is_empty(ws_dde_folder()));
}

// The server has said "die", so the command did arrive, but without an answer the client gets -2
// and not 1. On the second run nobody is there to begin with, and the same call gives -1.
TEST_F(DataExchange, AServerThatDiesHasNotExecuted) {
    EXPECT_EQ(client(R"(say(w_client.ExecRemote("die", "stock", "prices"))
        say(w_client.OpenChannel("stock", "prices")))"),
              "-2|-1");
    EXPECT_EQ(server->rest(), "die");
    EXPECT_EQ(run("./client"), "-1|-1");
    // The killed server could not clear away its own entry, so this must have happened without it.
    EXPECT_TRUE(std::filesystem::is_empty(ws_dde_folder()));
}

// The answers to the first command and to the end of its conversation come when the next one has been sent.
TEST_F(DataExchange, ALateAnswerIsNoneToTheNextQuestion) {
    // "think" runs out of time and gives -2. Then "go" lets the server answer it, just as "refuse"
    // waits for its own answer: taking the late one would give 1 instead of -2. "go" is deleted in
    // between so that "think" blocks again on the open channel, where "tick" then shows that
    // questions and answers are still in step.
    EXPECT_EQ(client(R"(long channel
        GetApplication().ddetimeout = 1
        say(w_client.ExecRemote("think", "stock", "prices"))
        GetApplication().ddetimeout = 60
        FileClose(FileOpen("go", linemode!, write!))
        say(w_client.ExecRemote("refuse", "stock", "prices"))
        FileDelete("go")
        channel = w_client.OpenChannel("stock", "prices")
        GetApplication().ddetimeout = 1
        say(w_client.ExecRemote("think", channel))
        GetApplication().ddetimeout = 60
        FileClose(FileOpen("go", linemode!, write!))
        say(w_client.ExecRemote("refuse", channel))
        say(w_client.ExecRemote("tick", channel))
        say(w_client.CloseChannel(channel))
        say(w_client.ExecRemote("quit", "stock", "prices")))"),
              "-2|-2|-2|-2|1|1|1");
}

TEST_F(DataExchange, ABadFrameEndsOnlyItsConnection) {
    // The server's socket is the only entry, as no client is running yet.
    const std::string path = std::filesystem::directory_iterator(ws_dde_folder())->path();
    const std::string frame = ws_dde_frame({WM_DDE_POKE, 1, 2, u"item"});
    // The first fault announces a body of 2147483647 bytes and brings none. The second is well
    // formed, but its message is not one of a conversation.
    std::vector<std::string> faults = {"\xFF\xFF\xFF\x7F", ws_dde_frame({WM_CLOSE, 1, 2})};
    // These frames are complete, with a body that is too short for its message. The first four
    // bytes hold the length, lowest byte first, so for a body of 3 bytes the frame is cut to 7 and
    // its first byte set to 3.
    for (size_t length = 0; length + 4 < frame.size(); ++length) {
        faults.push_back(frame.substr(0, 4 + length));
        faults.back()[0] = length;
    }
    for (const std::string& fault : faults) {
        OsSocket socket;
        ASSERT_TRUE(socket.connect_local(path));
        EXPECT_TRUE(socket.send_all(fault));
        // No frame comes back, because the server has closed the connection.
        EXPECT_FALSE(ws_dde_receive_frame(socket));
    }
    // Here the length stays as it was and the bytes stop early, from none at all to all but one.
    // The socket closes at the end of each round, in the middle of the frame.
    for (size_t length = 0; length < frame.size(); ++length) {
        OsSocket socket;
        ASSERT_TRUE(socket.connect_local(path));
        EXPECT_TRUE(socket.send_all(frame.substr(0, length)));
    }
    EXPECT_EQ(client(R"(say(w_client.ExecRemote("quit", "stock", "prices")))"), "1");
}

using Folder = ApplicationTest;

TEST_F(Folder, ThatOthersCanEnterIsNotUsed) {
    std::filesystem::permissions(ws_dde_folder(), std::filesystem::perms::all);
    EXPECT_EQ(ws_dde_folder(), "");
}

// --- A server that no script can be ------------------------------------------------------------------------

// It gives and takes ANSI text only, sends commands that nobody has asked for, and is silent about the item
// "silence".
class OddServer : public ScriptCaller {
protected:
    // The window procedure is a plain function without a fixture, so the log is static and each
    // test has to clear it.
    static inline std::string log;

    OddServer() {
        log.clear();
        ctx->gc_interval = UINT32_MAX; // A collection that comes by the clock would change the blocks in use.
        ws_register_class({u"OddServer", procedure});
        window_ = ws_create_window({u"OddServer"});
    }
    ~OddServer() override { ws_destroy_window(window_); }

    void compile_client(const std::string& script) {
        compile_scripts({"string text\nOpen(w_client)\n" + script + "\nClose(w_client)\nreturn text"},
                        {{u"w_client.win", "global type w_client from window\nend type\n"}});
    }

private:
    static intptr_t procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
        // Every request for a conversation is accepted, whatever names it asks for. The message
        // then goes on to the default procedure, like those outside the range of the conversation.
        if (number == WM_DDE_INITIATE)
            ws_dde_answer(wparam, {window});
        if (number <= WM_DDE_INITIATE || number > WM_DDE_EXECUTE)
            return ws_default_proc(window, number, wparam, lparam);
        const WsDdeMessage got = ws_dde_take({window, number, wparam, lparam});
        // A status of 0 in an acknowledgement is a refusal.
        const auto reply = [&](uint32_t with, uint16_t status = 0, const std::string& block = {}) {
            ws_dde_post({with, window, got.from, got.item, status, block});
        };
        const WsDdeData data = WsDdeData::in(got.block);
        if (number == WM_DDE_TERMINATE) {
            reply(WM_DDE_TERMINATE);
        } else if (got.item == u"silence") {
            log += "asked ";
        } else if (number == WM_DDE_ACK) {
            log += got.word ? "accepted " : "refused ";
        } else if (number == WM_DDE_REQUEST && got.word == WS_DDE_ANSI) {
            // The client is waiting for data when this command reaches it, and has to refuse it
            // and go on waiting.
            ws_dde_post({WM_DDE_EXECUTE, window, got.from, {}, 0, ws_dde_command_block(u"uncalled for")});
            std::string unterminated = WsDdeData{WsDdeData::RESPONSE, WS_DDE_ANSI, u"漢字"}.block();
            // Without the terminator the client must find the end of the text by the size of the
            // block.
            unterminated.pop_back();
            reply(WM_DDE_DATA, 0, unterminated);
        } else if (data.format == WS_DDE_ANSI) {
            log += shr_to_utf8(data.text) + ' ';
            reply(WM_DDE_ACK, WS_DDE_POSITIVE);
        } else {
            // Requests and data in the other format end here and are refused, which makes the
            // client try again in ANSI.
            reply(WM_DDE_ACK);
        }
        return 0;
    }

    WsWindow window_;
};

// One run of the script gives one refused command and one text that was taken. The log has them
// twice because call(0) runs the script twice.
TEST_F(OddServer, IsAskedAgainInTheOtherFormat) {
    compile_client(R"(w_client.GetRemote("item", text, "odd", "topic")
        text += String(w_client.SetRemote("item", "かな", "odd", "topic")))");
    EXPECT_EQ(call(0), "\"漢字1\"");
    EXPECT_EQ(log, "refused かな refused かな ");
}

// The posted message stays in the queue during the wait. A wait that woke up for it without taking
// it would spin, which shows in the processor time of the thread but not in the result.
TEST_F(OddServer, ThatIsSilentIsWaitedForInSleepAndPokedOnce) {
    compile_client(R"(Post(Handle(w_client), 1025, 0, 0)
        text = String(w_client.SetRemote("silence", "", w_client.OpenChannel("odd", "topic"))))");
    const auto used_by_call = [&](uint32_t timeout) {
        ctx->taskinfo->dde_timeout = timeout;
        const uint64_t before = os_clock_read(OsClock::Thread);
        log.clear();
        EXPECT_EQ(call(0), "\"-2\"");
        return (os_clock_read(OsClock::Thread) - before) * 1000 / os_clock_frequency(OsClock::Thread);
    };
    const uint64_t without_waiting = used_by_call(20);
    // The short timeout measures what the call costs by itself. The longer one may add only a
    // little, since a sleeping thread uses no processor time.
    EXPECT_LT(used_by_call(500), without_waiting + 150);
    // Two runs have poked once each: silence, unlike a refusal, is no reason to try the other
    // format.
    EXPECT_EQ(log, "asked asked ");
}

} // namespace
