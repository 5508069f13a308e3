// Applications from start to exit code. A library with the entry that executables have stands for one.
#include "groups/storage/obexeinfo.h"
#include "host/run/fnrun.h"
#include "support/source_library.h"
#include "support/working_folder.h"

#include <fstream>

namespace {

constexpr char APPLICATION[] = R"(global variables
transaction sqlca
dynamicdescriptionarea sqlda
dynamicstagingarea sqlsa
error error
message message
string story
end variables
global type app from application
event custom kxm_custom01
end type
type prototypes
function long StartServer (string driver, string location, string name, string options, string trace, &
    ulong idle_ms) library "kxvm126.dll" alias for "DKXStartServer"
function long raise (long signal) library "libc.so.6" alias for "raise"
end prototypes
global app app
on app.create
message = create message
error = create error
end on
event custom; story += "custom;"
end event
public subroutine leave (long code); message.longparm = code
end subroutine
public subroutine note (string text); story += text
end subroutine
public subroutine fail (); long zero
leave(1 / zero)
end subroutine
public subroutine give_up (); halt close
end subroutine
public subroutine complain (string text); n_complaint e
e = create n_complaint
e.SetMessage(text)
throw e
end subroutine
)";

// Objects of this type mostly live in shared sessions, each with globals of its own, so story in
// name() is that of the session where the called object lives. chain(4) goes through four new
// sessions, named "4" to "1", and returns 0 + 1 + 1 + 1 + 1 = 4. breed(host, prefix, 9) runs for 9
// down to 0, and each young object makes the host count once, ten in all; 9, 6, 3 and 0 stay
// registered, the other six are unregistered while still in use.
constexpr char PARTNER[] = R"(global type n_partner from nonvisualobject
end type
type variables
string memory
end variables
public subroutine visit (n_partner host); host.welcome(this)
end subroutine
public subroutine welcome (n_partner guest); story += "called by " + guest.name() + ";"
end subroutine
public function string name (); return "second" + story
end function
public function long chain (long n); n_partner following
if n = 0 then return 0
SharedObjectRegister("n_partner", String(n))
SharedObjectGet(String(n), following)
SharedObjectUnregister(String(n))
return following.chain(n - 1) + 1
end function
public subroutine linger (n_partner host); host.name()
end subroutine
public subroutine breed (n_partner host, string prefix, long n); n_partner young
string names[]
SharedObjectRegister("n_partner", prefix + String(n))
SharedObjectGet(prefix + String(n), young)
SharedObjectDirectory(names)
if Mod(n, 3) > 0 then SharedObjectUnregister(prefix + String(n))
if IsValid(young) then young.post tell(host, names)
if n > 0 then this.post breed(host, prefix, n - 1)
end subroutine
public subroutine tell (n_partner host, string names[]); host.post count()
end subroutine
public subroutine count (); message.longparm++
end subroutine
public subroutine stumble (); long zero
zero = 1 / zero
end subroutine
public subroutine stumble_later (); this.post stumble()
end subroutine
public subroutine give_up (); halt
end subroutine
)";

// Its class comes between those of the two that it still uses at its end.
constexpr char KEEPER[] = R"(shared variables
n_keeper last_one
end variables
global type n_keeper from nonvisualobject
end type
type variables
n_partner partner
n_complaint complaint
end variables
public subroutine stay (n_partner p); last_one = this
partner = p
complaint = create n_complaint
end subroutine
event destructor; partner.name()
complaint.GetMessage()
end event
)";

// Both the application's complain() and the keeper create one, so it has to be compiled with them.
constexpr char COMPLAINT[] = "global type n_complaint from exception\nend type\n";

// Each window opens the next one when it has closed.
constexpr char STEP[] = R"(global type w_step from window
event go ()
end type
type variables
long stage
end variables
event open; stage = message.doubleparm
post event go()
end event
event go; long following
following = stage + 1
story += String(stage)
Close(this)
if following <= 3 then OpenWithParm(w_step, following)
end event
)";

// The text is added after Close and Yield, so it shows that the script went on to its end although
// its window had already closed. Being a response window, it keeps its opener waiting in Open
// meanwhile.
constexpr char ASK[] = R"(global type w_ask from window
windowtype windowtype = response!
event go ()
end type
event open; post event go()
end event
event go; Close(this)
Yield()
story += "asked "
end event
)";

// It works in portions for ever, and closes when its clock has ticked three times since the application's
// open event has ended.
constexpr char BUSY[] = R"(global type w_busy from window
event go ()
event portion kxm_custom01
end type
type variables
string way
long ticks
end variables
event open; way = message.stringparm
Timer(0.01)
post event go()
end event
event go; choose case way
    case "post"; post event go()
    case "yield"; post event go()
        Yield()
    case "send"; Post(Handle(this), 1024, 0, 0)
end choose
end event
event portion; event go()
end event
event timer; if story <> "" then ticks++
if ticks < 3 then return
story += way + " "
Close(this)
end event
)";

// While a call works, two messages come in, as keys that are typed ahead. The first one posts a call.
constexpr char TYPIST[] = R"(global type w_typist from window
event work ()
event moved ()
event first_key kxm_custom01
event second_key kxm_custom02
end type
event open; post event work()
end event
event work; long i, sum
for i = 1 to 100000; sum = Mod(sum + i, 1000); next
Post(Handle(this), 1024, 0, 0)
Post(Handle(this), 1025, 0, 0)
end event
event first_key; post event moved()
end event
event moved; story += "moved "
end event
event second_key; story += "typed "
Close(this)
end event
)";

// One tick takes at least 15 ms while the interval is 10 ms, so the next tick is due whenever the
// script ends. go also calls the timer script directly, so Yield is entered both from the tick and
// from the code round it.
constexpr char SLOW[] = R"(global type w_slow from window
event go ()
end type
event open; Timer(0.01)
post event go()
end event
event go; integer n
for n = 1 to 3
    event timer()
    Yield()
next
story = "done"
Close(this)
end event
event timer; long rested
rested = Cpu() + 15
do while Cpu() < rested; loop
Yield()
end event
)";

// It closes itself at its first tick, about 10 ms after it opens, so whoever opened it needs no
// input to get on.
constexpr char BRIEF[] = R"(global type w_brief from window
windowtype windowtype = response!
end type
event open; Timer(0.01)
end event
event timer; Close(this)
end event
)";
// work is posted before Open(w_brief), so it runs inside the response window's loop and yields
// until that window is gone. Then it sets story to "waited " and returns, and Open should return
// at once for "gone" to follow. If the loop kept waiting instead, the clock would reach 50 ticks,
// about half a second, and turn the text into "late ".
constexpr char OPENER[] = R"(global type w_opener from window
event go ()
event work ()
end type
type variables
long ticks
end variables
event open; Timer(0.01)
post event go()
end event
event timer; ticks++
if ticks = 50 and story = "waited " then story = "late "
end event
event go; post event work()
Open(w_brief)
story += "gone"
Close(this)
end event
event work
do while IsValid(w_brief); Yield(); loop
ticks = 0
story = "waited "
end event
)";

// Here thousands of calls wait already when the first key posts its own.
constexpr char CROWD[] = R"(global type w_crowd from window
event work ()
event first_key kxm_custom01
event second_key kxm_custom02
end type
type variables
long done
end variables
event open; long i
for i = 1 to 3000; post event work(); next
Post(Handle(this), 1024, 0, 0)
Post(Handle(this), 1025, 0, 0)
end event
event work; done++
end event
event first_key; post event work()
end event
event second_key; if done < 500 then story += "soon "
Close(this)
end event
)";

// Nothing closes these two.
constexpr char MAIN[] = "global type w_main from window\nend type\n";
// Opening it starts a loop inside the script that opens it, and the script goes on when that loop
// ends.
constexpr char DIALOG[] = "global type w_dialog from window\nwindowtype windowtype = response!\nend type\n";

// A test calls build() to put an application into the library file and run() to start it, as often
// as it likes on the same file. What the scripts found out comes back as the exit code, and what
// the run printed as told.
class Application : public testing::Test {
protected:
    // open and close are the bodies of the application's two events, and more holds further events
    // or subroutines for the same object. With the default close the exit code stays what the open
    // event and the posted calls have left.
    void build(const std::string& open, const std::string& close = "return", const std::string& more = "") {
        // The body follows the event's semicolon directly, so a test's text may begin with
        // declarations such as "n_partner there".
        const std::string events =
            "event open; " + open + "\nend event\nevent close; " + close + "\nend event\n" + more;
        // The session is local to this function, so it is gone before run() starts the application
        // from the same file.
        const RunningSession session({file.path()});
        ob_set_default_appl(session.ctx, file.path(), u"app");
        // A failed assertion leaves build() but not the test that called it, so run() still
        // follows and reports a second failure. The first one carries the compiler's error report.
        ASSERT_TRUE(ob_compile_sources(session.ctx, file.path(),
                                       std::vector<OB_ENTRY_SOURCE>{{u"app.apl", crlf(APPLICATION + events)},
                                                                    {u"n_partner.udo", crlf(PARTNER)},
                                                                    {u"n_keeper.udo", crlf(KEEPER)},
                                                                    {u"n_complaint.udo", crlf(COMPLAINT)},
                                                                    {u"w_step.win", crlf(STEP)},
                                                                    {u"w_ask.win", crlf(ASK)},
                                                                    {u"w_busy.win", crlf(BUSY)},
                                                                    {u"w_typist.win", crlf(TYPIST)},
                                                                    {u"w_crowd.win", crlf(CROWD)},
                                                                    {u"w_slow.win", crlf(SLOW)},
                                                                    {u"w_brief.win", crlf(BRIEF)},
                                                                    {u"w_opener.win", crlf(OPENER)},
                                                                    {u"w_main.win", crlf(MAIN)},
                                                                    {u"w_dialog.win", crlf(DIALOG)}}))
            << shr_to_utf8(ob_cm_error_report(session.ctx));
        // This entry names app.apl as the application to start. It is written after the sources
        // have compiled, so a library whose compilation failed doesn't get a new one.
        const std::u16string info = ob_store_exe_info({true, u"app.apl", {}, {u"_typedef.grp"}});
        ShrLibrary* library = shr_lib_open(file.path(), ShrLibMode::Update);
        EXPECT_EQ(shr_lib_open_entry(library, OB_EXE_INFO_ENTRY, ShrLibMode::Update, nullptr), 0);
        // The length counts bytes, not characters: a text of 100 char16_t is written as 200 bytes.
        shr_lib_write(library, info.data(), static_cast<uint32_t>(info.size() * sizeof(char16_t)));
        EXPECT_EQ(shr_lib_close_entry(library), 0);
        shr_lib_close(library);
    }

    // last_work limits how long posted calls may hold things up; just one test passes limits of
    // its own, the others keep the default.
    int32_t run(const char16_t* command_line = nullptr, OB_POSTING_LIMIT last_work = OB_AFTER_LAST_WINDOW) {
        const FN_RUNEXEINFO info = {
            .command_line = command_line, .file = file.path(), .last_work = last_work};
        // Only one capture of stderr can be active at a time, so it has to be fetched before the
        // function returns, or the next run() would abort. Fetching also ends the capture.
        testing::internal::CaptureStderr();
        const int32_t exit_code = FN_RunExecutableEx(&info);
        told = testing::internal::GetCapturedStderr();
        return exit_code;
    }

    LibraryFile file;
    // Each run() replaces it, so it has to be checked before the next one.
    std::string told;
};

} // namespace

// visit() calls back into the session that is waiting for it, which adds "called by second;" to
// its own story. The posted note comes after the open event, which is why "posted;" stands last.
TEST_F(Application, FromTheCommandLineToTheExitCode) {
    build(R"(n_partner here, there
             story = commandline + ";"
             post note("posted;")
             here = create n_partner
             SharedObjectRegister("n_partner", "second")
             SharedObjectGet("second", there)
             there.visit(here)
             there.post linger(here))", // is still waiting for this session when it ends
          R"(if story = '"a  b" 日本 /x;called by second;posted;' then leave(3))");
    // The quotes, the double blank and the Japanese text have to reach commandline unchanged for
    // the comparison to hold.
    EXPECT_EQ(run(u"\"a  b\" 日本 /x"), 3) << told;
    // Without a command line story begins with ";", so the close event's comparison fails and the
    // code stays 0.
    EXPECT_EQ(run(), 0) << told;
}

// Each of the ten rounds adds the 4 that chain(4) returns, so the code is 40. The last chain, of
// 20 sessions, is only posted and is still to be made when the application is about to end.
TEST_F(Application, SessionsMakeSessionsToTheVeryEnd) {
    build(R"(n_partner there
             long i
             SharedObjectRegister("n_partner", "second")
             SharedObjectGet("second", there)
             for i = 1 to 10; leave(message.longparm + there.chain(4)); next
             there.post chain(20))");
    EXPECT_EQ(run(), 40) << told;
}

// Four sessions make others while the first one works, restarts or ends.
TEST_F(Application, SessionsBreedSideBySide) {
    // The test for object "1" recognises a start after Restart(): shared objects are still
    // registered then, so the second open event returns instead of breeding again.
    const std::string begin = R"(n_partner here, there[4]
        long i
        here = create n_partner
        if SharedObjectGet("1", there[1]) = success! then return
        for i = 1 to 4
            SharedObjectRegister("n_partner", String(i))
            SharedObjectGet(String(i), there[i])
            there[i].post breed(here, String(i) + ":", 9)
        next
        )";
    // Four families of ten objects, for 9 down to 0, give 40 counts. One count that got lost would
    // keep this loop running for ever.
    build(begin + "do while message.longparm < 40; Yield(); loop");
    EXPECT_EQ(run(), 40) << told;
    // Here the end begins after 5 of the 40 counts, so others may still arrive. leave(0) clears
    // them before halt, which doesn't run the close event, and in the close event for the other
    // two ways.
    for (const char* end : {"for i = 1 to 4; SharedObjectUnregister(String(i)); next", "Restart()", "halt"}) {
        build(begin + "do while message.longparm < 5; Yield(); loop; leave(0); " + end, "leave(0)");
        EXPECT_EQ(run(), 0) << end << told;
    }
}

// The windows add 1, 2 and 3 to story. Each one closes before it opens its successor, so for a
// moment there is no window at all, and the application must not end until the running event is
// over.
TEST_F(Application, LivesAsLongAsItHasWindows) {
    build("post begin()", "if story = '123' then leave(3)",
          "public subroutine begin (); OpenWithParm(w_step, 1)\nend subroutine\n");
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, AQuitEndsAllItsLoops) {
    build("Open(w_main); Open(w_dialog); story = 'on'", "if story = 'on' then leave(3)");
    // The quit is posted before the application starts and waits in the queue. It has to end the
    // dialog's loop, so that Open returns and story becomes 'on', and then the application's own
    // loop. The exit code is still that of the close event, not this 0.
    ws_post_quit(0);
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, AYieldLeavesTheEndOfTheLoopRoundIt) {
    // Each w_ask closes and then yields inside its own loop. Were the Yield to swallow the end of
    // that loop, Open wouldn't return and the next window wouldn't come. The stage 3 window adds
    // its number and opens no further one.
    build("Open(w_ask); Open(w_ask); OpenWithParm(w_step, 3)", "if story = 'asked asked 3' then leave(3)");
    EXPECT_EQ(run(), 3) << told;
}

// The response window's own loop waits round the call that yields.
TEST_F(Application, AResponseWindowThatClosesDuringAYieldReturnsToItsOpener) {
    // 'waited gone' needs work to finish first and Open to return soon after; 'late gone' would
    // mean that the loop had slept on.
    build("Open(w_opener)", "if story = 'waited gone' then leave(3)");
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, CallsThatGoOnPostingThemselvesLeaveWindowsTheirTurn) {
    // "post" posts the event again, "yield" also yields within it, and "send" goes through a
    // window message whose event calls go once more.
    for (const std::string way : {"post", "yield", "send"}) {
        // The window counts ticks only once story has text, that is after OpenWithParm has
        // returned. So the third counted tick adds the way to 'on ' and closes the window, which
        // can happen only if timers get a turn among the posted calls.
        build("OpenWithParm(w_busy, '" + way + "'); story = 'on '",
              "if story = 'on " + way + " ' then leave(3)");
        EXPECT_EQ(run(), 3) << way << told;
    }
}

TEST_F(Application, WhatAKeyPostsComesBeforeTheNextKey) {
    // Both messages are already waiting when the first is handled, so the call that it posts has
    // to overtake the second one to give 'moved typed '.
    build("Open(w_typist)", "if story = 'moved typed ' then leave(3)");
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, ThousandsOfPostedCallsKeepNobodyWaiting) {
    // Here the second key must not wait for the first key's call, which stands behind 3000 others:
    // fewer than 500 of them may be done when it arrives.
    build("Open(w_crowd)", "if story = 'soon ' then leave(3)");
    EXPECT_EQ(run(), 3) << told;
}

// One Yield, and the end of the application after its last window.
TEST_F(Application, CallsThatGoOnPostingThemselvesHoldUpNobody) {
    // Both limits are cut to 50 ms, so that a call that posts itself for ever costs the test
    // little time.
    constexpr OB_POSTING_LIMIT SHORT{std::chrono::milliseconds(50), std::chrono::milliseconds(50)};
    for (const int32_t exit_code : {0, 3}) {
        // The empty way matches no case, so the window itself posts nothing more and just waits
        // for its three ticks. It then adds "" and a blank to 'on ', hence the two blanks in the
        // comparison.
        build("OpenWithParm(w_busy, ''); post again(); Yield(); story = 'on '",
              "if story = 'on  ' then leave(" + std::to_string(exit_code) + ")",
              "public subroutine again (); post again()\nend subroutine\n");
        // Work was given up, so a 0 from the script turns into 1, while a 3 that the script chose
        // itself is kept.
        EXPECT_EQ(run(nullptr, SHORT), exit_code ? exit_code : 1);
        EXPECT_NE(told.find("posted calls"), std::string::npos) << told;
    }
}

// A window that polls so has lost no work when the user leaves. A system that shuts down sends both signals.
TEST_F(Application, CallsThatGoOnPostingThemselvesDontSpoilTheEndOfTheSession) {
    // Signals 15 and 1 are SIGTERM and SIGHUP. They arrive while the window goes on posting its
    // own event, and the run still has to end with 0 and without a word about posted calls.
    build("OpenWithParm(w_busy, 'post'); post end_session()", "return",
          "public subroutine end_session (); raise(15); raise(1)\nend subroutine\n");
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(told.find("posted calls"), std::string::npos) << told;
}

// The last portion opens a window, whose timer has to tick although another call goes on posting itself, or
// the portion itself waits for the end. A few portions are done while the loop of the last window ends.
TEST_F(Application, WorkInPortionsOutlivesTheLastWindow) {
    // work counts down by posting itself, and at 0 it replaces story, so the "3" of w_step is gone
    // from the text. Then it opens the busy window, whose third tick makes 'done post '.
    const std::string portions = "public subroutine work (long left); if left > 0 then post work(left - 1)\n"
                                 "if left > 0 then return\nstory = 'done '\n"
                                 "OpenWithParm(w_busy, 'post')\n";
    // The text continues the body of work, and "end subroutine" is added below. With the loop, the
    // last portion stays inside Yield until the window has closed.
    for (const std::string end : {"", "do while IsValid(w_busy); Yield(); loop\n"}) {
        // The three starts have thousands of portions left when the last window closes, a single
        // one left, or no window before the work is done.
        for (const std::string open : {"OpenWithParm(w_step, 3); post work(20000)",
                                       "OpenWithParm(w_step, 3); post work(1)", "post work(20000)"}) {
            build(open, "if story = 'done post ' then leave(3)", portions + end + "end subroutine\n");
            EXPECT_EQ(run(), 3) << open << end << told;
        }
    }
}

// The clock's script takes longer than its interval, and yields itself.
TEST_F(Application, ATimerThatNeverRestsHoldsUpNoYield) {
    // 'done' is set after three rounds of tick and Yield; a Yield that went on as long as a tick
    // was due would not come back.
    build("Open(w_slow)", "if story = 'done' then leave(3)");
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, OutlivesTheTroubleOfAnotherSession) {
    // The other session ends by an error in a posted call, by a halt inside the call itself, or by
    // a posted halt.
    for (const std::string trouble : {"stumble_later()", "give_up()", "post give_up()"}) {
        // The loop goes on calling until a call finds the session gone, which raises a
        // runtimeerror with number 35. Without that error the code would stay 0.
        build(R"(n_partner there
                 long i
                 SharedObjectRegister("n_partner", "second")
                 SharedObjectGet("second", there)
                 try
                     there.)" +
              trouble + R"(
                     for i = 1 to 2000000; there.name(); next
                 catch (runtimeerror lost)
                     leave(lost.number)
                 end try)");
        EXPECT_EQ(run(), 35) << trouble << told;
    }
}

TEST_F(Application, IdlesWithoutInput) {
    // Idle returns -1 when no time was set before and 1 when it replaces one: "-1", "1" and "1"
    // come first, then "!" from the event and "11" from the last two calls. At least 1000 ms must
    // have passed, because Idle(1) has replaced the 100 seconds.
    build(R"(story = String(Idle(0)) + String(Idle(100)) + String(Idle(1))
             do while Right(story, 1) <> "!"; Yield(); loop
             story += String(Idle(0)) + String(Idle(5)))",
          "if story = '-111!11' and CPU() >= 1000 then leave(3)", "event idle; story += '!'\nend event\n");
    EXPECT_EQ(run(), 3) << told;
}

TEST_F(Application, ExitCodes) {
    // The rows pin down some fine points. The 9 that TriggerEvent passes is gone from
    // message.longparm afterwards. A plain halt skips both posted calls and the close event, "halt
    // close" runs that event once even from within it, and without the message object or the
    // application the code is 0.
    const struct {
        const char *open, *close;
        int32_t exit_code;
    } cases[] = {
        {"return", "return", 0},
        {"leave(-70000)", "return", -70000},
        {"TriggerEvent('custom', 0, 9)", "return", 0},
        {"TriggerEvent('custom', 0, 9)", "leave(9)", 9},
        {"return", "TriggerEvent('custom', 0, 9)", 0},
        {"post leave(5); leave(4); halt", "leave(6)", 4},
        {"halt close", "leave(message.longparm + 1)", 1},
        {"return", "destroy message", 0},
        {"destroy app", "leave(6)", 0},
        {"return", "leave(message.longparm + 1); halt close", 1},
        {"return", "leave(4); give_up(); leave(5)", 4},
        {"halt close", "leave(4); give_up(); leave(5)", 4},
        {"if Handle(this) <> 0 and Handle(this, true) = 0 then leave(3)", "return", 3},
    };
    for (const auto& [open, close, exit_code] : cases) {
        build(open, close);
        EXPECT_EQ(run(), exit_code) << open << " / " << close;
        // These ways to end count as normal, so nothing may be printed.
        EXPECT_EQ(told, "");
    }
}

TEST_F(Application, AnUncaughtErrorEndsIt) {
    // In the second start leave(0) and leave(7) wait behind the failing call. The code 1 shows
    // that neither ran after the error.
    for (const char* open : {"fail()", "post fail(); post leave(0); post leave(7)"}) {
        build(open);
        EXPECT_EQ(run(), 1);
        for (const char* part : {"R0001", "app", "fail"})
            EXPECT_NE(told.find(part), told.npos) << told;
    }
    // With a systemerror event the application handles the error and goes on, so the note posted
    // after the failure still arrives and the close event finds 'heard on'.
    build("post fail(); post note('on')", "if story = 'heard on' then leave(2)",
          "event systemerror; story = 'heard '\nend event\n");
    EXPECT_EQ(run(), 2);
    EXPECT_EQ(told, "");
}

// Meanwhile the finally code has thrown others.
TEST_F(Application, TellsTheSystemErrorEventOfExceptionsOfItsOwn) {
    build(R"(post whine())", R"(if story = "96 app.complain 4" then leave(2))", R"(event systemerror
             if Pos(error.text, "n_complaint: 在庫がありません") = 1 then &
                 story = String(error.number) + " " + error.objectname + "." + error.routinename + " " + String(error.line)
             end event
             public subroutine whine (); long i
             try
                 complain("在庫がありません")
             finally
                 for i = 1 to 3
                     try; whisper(); catch (throwable t); end try
                 next
             end try
             end subroutine
             public subroutine whisper (); throw create n_complaint
             end subroutine
             )");
    EXPECT_EQ(run(), 2) << told;
    EXPECT_EQ(told, "");
}

TEST_F(Application, WithoutAnApplicationItFails) {
    // There was no build(), so the file names no application to start.
    EXPECT_EQ(run(), 1);
    EXPECT_NE(told, "");
}

// Shared objects outlive a restart.
TEST_F(Application, RestartsWithANewApplication) {
    // Registering succeeds in the first run and fails after the restart, so only the first one
    // restarts. The final code is 0 + 3: a surviving leave(100) or leave(200) would show in it.
    // For memory to equal story, the globals must be fresh and Rand must begin its sequence again.
    build(R"(n_partner there
             story += "open" + String(Rand(32767))
             if SharedObjectRegister("n_partner", "second") = success! then
                 SharedObjectGet("second", there)
                 there.memory = story
                 post leave(100)
                 Restart()
                 leave(200)
             end if)",
          R"(n_partner there
             SharedObjectGet("second", there)
             if there.memory = story and app = this then leave(message.longparm + 3))");
    EXPECT_EQ(run(), 3) << told;
}

// The second run would find the table locked, and the file and the server's place taken.
TEST_F(Application, RestartEndsWhatTheLastRunHasOpen) {
    const WorkingFolder folder;
    // The delimiter "sql" is needed because the create table statement contains a parenthesis
    // followed by a quote. No script commits or closes anything, yet the second run has to count
    // two rows, its own and the first run's; -1 would mean that the file or the server was still
    // in use.
    build(R"sql(long file, rows
                boolean again
                again = FileExists("held.txt")
                file = FileOpen("held.txt", linemode!, write!, lockreadwrite!, append!)
                sqlca = create transaction
                sqlca.dbms = "sqlite"
                sqlca.database = GetCurrentDirectory() + "/held.db"
                sqlca.dbparm = "create=1"
                connect;
                execute immediate "create table if not exists held (a integer)";
                insert into held values (1);
                select count(*) into :rows from held;
                leave(rows)
                if file < 0 or StartServer("Inproc", "", "", "", "", 0) <> 0 then leave(-1)
                if not again then Restart())sql");
    EXPECT_EQ(run(), 2) << told;
}

TEST_F(Application, DestructorsStillHaveWhatTheyUseWhenARunEnds) {
    const WorkingFolder folder;
    // The keeper puts itself into a shared variable and so lives until its run ends, when its
    // destructor still calls the partner and the complaint. again.txt marks the first run as done,
    // so the one after Restart() returns at once.
    for (const char* end : {"", "Restart()"}) {
        build(std::string(R"(n_partner partner
                             n_keeper keeper
                             leave(3)
                             if FileExists("again.txt") then return
                             partner = create n_partner
                             keeper = create n_keeper
                             keeper.stay(partner)
                             FileClose(FileOpen("again.txt", linemode!, write!))
                             )") +
              end);
        EXPECT_EQ(run(), 3) << end;
        EXPECT_EQ(told, "") << end;
        // Otherwise the next round would find the file and return before it had created a keeper.
        std::filesystem::remove("again.txt");
    }
}

TEST_F(Application, DebugSwitches) {
    build("leave(0)");
    const auto log = std::filesystem::path(shr_to_utf8(file.path())).replace_extension("dbg");
    // A switch needs its slash or dash, its case doesn't matter, and an empty number counts like
    // none. With 38 requests are logged but not calls, and a number too large for 32 bits still
    // opens the log.
    const struct {
        const char16_t* command_line;
        bool logs, calls, requests;
    } cases[] = {
        {u"/KXD /DEBUG DEBUG=38", false, false, false},
        {u"x /kxdebug", true, true, false},
        {u"-DEBUG=", true, true, false},
        {u"/debug=38 x", true, false, true},
        {u"/DEBUG=99999999999", true, false, false},
    };
    for (const auto& [command_line, logs, calls, requests] : cases) {
        // The log of the previous case has to go, because the mere existence of the file is one of
        // the three results.
        std::filesystem::remove(log);
        run(command_line);
        std::ifstream in(log);
        // Without a log the stream isn't open and the text stays empty, so both searches fail as
        // the first row expects.
        const std::string text(std::istreambuf_iterator<char>(in), {});
        EXPECT_EQ(
            std::tuple(in.is_open(), text.find("Executing") != text.npos, text.find("Queue(") != text.npos),
            std::tuple(logs, calls, requests))
            << shr_to_utf8(command_line);
    }
}
