// A script stands in for the client program. Its last argument says what it does.
#include "services/application.h"

namespace {

// A message is two little-endian 32-bit words, code and length, followed by that many bytes. First
// come the secrets, up to an empty message with code 0. After that notify sends a message and
// waits for answer 74, keeping other codes that arrive meanwhile in wishes. When the channel
// closes, receive ends the script with status 0. A last argument that names no deed is taken as
// the exit status.
const char* const CLIENT = R"(#!/usr/bin/python3
import os, signal, socket, struct, sys
channel = socket.socket(fileno=int(os.environ['KX_SYNC_CHANNEL'])).makefile('rwb', 0)
wishes = []

def receive():
    code, length = struct.unpack('<II', channel.read(8) or sys.exit())
    return code, channel.read(length) if length else b''

def notify(code, data=b'', wait=True):
    channel.write(struct.pack('<II', code, len(data)) + data)
    while wait and (answer := receive()[0]) != 74:
        wishes.append(answer)

secrets = dict(iter(receive, (0, b'')))
numbers = lambda *values: struct.pack('<%di' % len(values), *values)
deed = sys.argv[-1]
if deed == 'sync':
    notify(101, '太郎'.encode('cp932').ljust(128, b'\0') + b'p' * 256)
    notify(3, numbers(1, 2))
    notify(112, numbers(0))
elif deed == 'tell':
    notify(0, (' '.join(sys.argv[1:]) + ' ' + b','.join(secrets.values()).decode()).encode())
elif deed == 'odd':
    for code, data in (3, b'short'), (101, b'short'), (112, b''), (5, b''), (100, b''), (113, b''):
        notify(code, data)
    notify(2, b'w' * 5000)
    notify(4, b'last words\0more', wait=False)
    sys.exit(5)
elif deed == 'killed':
    os.kill(os.getpid(), signal.SIGKILL)
elif deed == 'linger':
    notify(112, numbers(7), wait=False)
    while receive()[0] != 16:
        pass
elif deed == 'refuse':
    notify(4, b'refused')
elif deed == 'beyond':
    notify(112, numbers(0x10001))
elif deed in ('cancel', 'quit'):
    notify(104 if deed == 'cancel' else 105)
    sys.exit((wishes or receive())[0])
else:
    sys.exit(int(deed))
)";

// The events say what they were given, which makes their order visible in the output. endsync
// clears restarts after copying it, so a value of 1 gives one further run and not an endless loop.
const char* const OBJECT = R"(global type n_sync from twsync
    end type
    type variables
    long restarts
    string replacement
    end variables
    event syncpreview; if replacement <> "" then command_string = replacement
    end event
    event beginsync; say(twusername + String(Len(pubs))); end event
    event progressindex; say(String(progress_idx) + "/" + String(progress_max)); end event
    event displaymessage; say(infomsg); end event
    event warningmessage; say(Len(warnmsg)); end event
    event errormessage; GetCommandString(); end event
    event connecttidewell; say(CancelSync()); end event
    event disconnecttidewell; halt close
    end event
    event endsync; say("end"); restart = restarts; restarts = 0; end event)";

class Synchronisation : public ApplicationTest {
protected:
    static std::string outcome_of(const std::string& script) {
        write("bin/dbtwsync", CLIENT);
        std::filesystem::permissions("bin/dbtwsync", std::filesystem::perms::owner_all);
        build("app", "n_sync sync\nsync = create n_sync\n" + script, {{"n_sync.sru", OBJECT}});
        return run("PATH=\"$PWD/bin\" ./app");
    }
};

// The argument "1" would make the client exit with status 1, but syncpreview puts "sync" in its
// place. The 256 bytes of p arrive as 255 characters.
TEST_F(Synchronisation, NotificationsBecomeEventsAndAScriptRestartsOnce) {
    EXPECT_EQ(outcome_of(R"(sync.restarts = 1
        sync.replacement = "sync"
        say(sync.Synchronize("1"))
        say(sync.errortext))"),
              "太郎255|1/2|end|太郎255|1/2|end|1|");
}

// The client repeats its arguments and then the secrets, so "old,key,new" came over the channel.
// twpass becomes "new" after success and stays so when status 1 makes the next change fail.
TEST_F(Synchronisation, SecretsTravelBesideTheArguments) {
    EXPECT_EQ(outcome_of(R"(sync.twuser = "ann"
        sync.twpass = "old"
        sync.encryptionkey = "key"
        sync.additionalopts = "tell"
        say(Right(sync.GetDbtwsyncPath(), 12))
        say(sync.Synchronize())
        say(sync.SetNewTidewellPassword("new"))
        say(sync.twpass)
        sync.additionalopts = "1"
        say(sync.SetNewTidewellPassword("newer"))
        say(sync.twpass))"),
              "bin/dbtwsync|--user=ann --server-version=11 tell old,key|1|"
              "--change-password --user=ann --server-version=11 tell old,key,new|1|new|-1|new");
}

// The cancelled client exits with the code it was sent: 102 at first, 16 once the server version
// is 9. In "odd" the short and empty messages leave nothing in the output, and 5000 bytes of
// warning are cut to 4096.
TEST_F(Synchronisation, TheScriptSeesHowTheClientEnded) {
    EXPECT_EQ(outcome_of(R"(say(sync.Synchronize("1"))
        say(sync.Synchronize("odd"))
        say(sync.errortext)
        say(sync.Synchronize("killed"))
        say(sync.errortext)
        say(sync.Synchronize("cancel"))
        say(sync.CancelSync())
        sync.twserverversion = 9
        say(sync.Synchronize("cancel"))
        say(sync.Synchronize("linger")))"),
              "-1|4096|5|last words|-1|dbtwsync プロセスが異常終了しました。|1|102|-1|1|16|end|7");
}

// The refusing client exits with status 0, so its error message alone must cause the -1. 0x10001
// has 1, the result for success, in its low sixteen bits and mustn't be cut down to it.
TEST_F(Synchronisation, NoFailurePassesForSuccess) {
    EXPECT_EQ(outcome_of(R"(sync.twpass = "old"
        sync.additionalopts = "refuse"
        say(sync.SetNewTidewellPassword("new"))
        say(sync.errortext + " " + sync.twpass)
        sync.twserverversion = 9
        say(sync.Synchronize("beyond")))"),
              "-1|refused old|end|-1");
}

// The event disconnecttidewell halts the application inside Synchronize, so "after" is never said.
TEST_F(Synchronisation, EndsWithTheApplication) {
    EXPECT_EQ(outcome_of(R"(say("before"); sync.Synchronize("quit"); say("after"))"), "before");
}

} // namespace
