// Modules are described and imported, own windows, and programs of their own run applications.
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "engine/calls/rtroutine.h"
#include "native/descriptions/kxdescription.h"
#include "native/descriptions/kximport.h"
#include "native/extensions/kxstate.h"
#include "native/extensions/kxvisual.h"
#include "numbers/events.h"
#include "support/source_library.h"
#include "test_module.h"
#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_paint.h"
#include "ws/ws_test_door.h"
#include "ws/ws_window.h"

namespace {

// The fixture gives this text to the wide module. The forward block declares n_later so that
// u_gauge can name it before its own entry, and the mixed case and the three kinds of array bounds
// are there for the parser to cope with.
constexpr char16_t DESCRIPTION[] = uR"(forward
class n_later from nonvisualobject
end forward

Class U_Gauge From UserObject
function n_later next_one(ref string name, readonly unsignedint grid[2 to 5, 3], long list[])
event pressed kxm_lbuttondown
subroutine reset( )
event long changed(long value)
end class
class n_later from nonvisualobject
function u_gauge back()
end class
globalfunctions
function string shout(string text)
end globalfunctions
)";

// Each case pairs a broken description with a fragment of the message it must give. Parsing must
// leave the module invalid and put the reason in its message.
TEST(Descriptions, TellWhatIsWrongAndWhere) {
    const auto in_class = [](const char16_t* line) {
        return u"class a from b\n\n" + std::u16string(line);
    };
    const std::pair<std::u16string, const char*> cases[] = {
        {u"function long f()", "line 1. Found 'function', expected '<class or globalfunctions or forward>'"},
        {u"class " + std::u16string(41, u'a'), "expected '<word>'"},
        {u"forward\nglobalfunctions", "expected 'globalfunctons'"},
        {u"globalfunctions\nsubroutine s()", "Found subroutine in line:2, Not in correct status"},
        {u"globalfunctions\nfunction int f()\nfunction int F()", "Duplicate global function:f in line:3"},
        {in_class(u"  "), "line 3. Found '<EOL>', expected '<start of command>'"},
        {in_class(u"function long f(long a[5 to 2])"), "Found '2', expected '<greater number>'"},
        {in_class(u"function long f(long a[1 2])"), "expected '<]>'"},
        {in_class(u"function long f(long a,)"), "Found '<)>', expected '<word>'"},
        {in_class(u"function long f(long a b)"), "expected '<,or)>'"},
        {in_class(u"event e kxm_nothing"), "Invalid event token name:kxm_nothing in line:3"},
        {in_class(u"event int e()\nevent int E()"), "Duplicate event:e in line:4"},
        {in_class(u"end forward"), "Found 'forward', expected 'class'"},
        {in_class(u"end class\nclass A from c"), "Duplicate class:a in line:4"},
    };
    // Only a substring is compared, so a case can check the expected token alone and leave the
    // position to the others.
    for (const auto& [text, message] : cases) {
        const ObVexaDllDT module = ob_parse_description(text, ObVexaDialect::Import);
        EXPECT_FALSE(module.is_valid);
        EXPECT_PRED_FORMAT2(testing::IsSubstring, message, shr_to_utf8(module.message));
    }
}

// Class a is named three times, in the forward block, in its body and in its second mention, yet
// it gives one entry with the single routine f. The global function a is an entry of its own in
// spite of the equal name, which makes two.
TEST(Descriptions, HaveEachEntryOnce) {
    const ObVexaDllDT module =
        ob_parse_description(u"forward\nclass a from b\nend forward\nclass a from b\nfunction int f()\nend "
                             u"class\nglobalfunctions\nfunction int a()\n",
                             ObVexaDialect::Conversion);
    ASSERT_EQ(module.classes.size(), 2u) << "a.udo and a.fun";
    EXPECT_EQ(module.classes[0].routines.size(), 1u);
}

// A tilde escapes both the quote and the tilde itself, so x"~ becomes x~"~~ and the quote after it
// is the one that closes the name.
TEST(Descriptions, AFileNameCantLeaveItsQuotes) {
    const std::u16string source =
        ob_native_class_source({u"a", u"b", {}}, u"x\"~", ObVexaDialect::Import).text;
    EXPECT_NE(source.find(u"native \"x~\"~~\""), source.npos);
}

// Hosting names this as its first base, so the modules are built before SourceLibrary and
// destroyed after it. They still exist while the library's destructor runs.
struct Modules {
    TestModule wide{u"native_wide.dll"};
    TestModule ansi{u"native_ansi.dll"};
};

class Hosting : protected Modules, public SourceLibrary {
protected:
    Hosting() { wide.description = DESCRIPTION; }

    // Runs the import command in this process and returns what it printed. The command's name goes
    // in as the first argument; callers pass the target library next and then the file patterns.
    std::string import(std::vector<const char16_t*> arguments) const {
        arguments.insert(arguments.begin(), u"import");
        testing::internal::CaptureStdout();
        ob_save_dll_to_kxd(static_cast<int32_t>(arguments.size()), arguments.data());
        return testing::internal::GetCapturedStdout();
    }

    // It has the number and the signature of each of the class's own routines.
    static std::string routines_of(COB_THIS* ctx, const char16_t* name) {
        // The class is looked up in the given context, so the same helper can compare classes of
        // two sessions.
        const DeclaredClass owner(ctx, ob_class_by_name(ctx, name));
        std::u16string text;
        // The mask drops the top bit of the routine number, so the text shows plain positions from
        // 0 upwards.
        for (const OB_PROTOTYPE& prototype : owner.prototypes())
            text +=
                shr_format(u"%d %s %s;", prototype.routine & 0x7FFF, ob_proto_name(owner.group, &prototype),
                           ob_pool_text(owner.group->types->argument_pool, prototype.signature));
        return shr_to_utf8(text);
    }

    // Patterns are appended to this directly, so it has to end with its separator.
    const std::u16string folder{shr_folder_of(os_program_path())};
};

// One road converts a module straight into the open library, the other runs the import command on
// a second library. The routine lists of u_gauge must come out equal.
TEST_F(Hosting, BothRoadsGiveTheSameClasses) {
    // A file that can't be found and a module that has no description are told apart by their
    // results.
    EXPECT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), u"gone.dll"), OB_CONVERT_NO_MODULE);
    EXPECT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), u"native_empty.dll"),
              OB_CONVERT_NO_DESCRIPTION);
    ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), wide.file), OB_CONVERTED) << errors();
    const std::string converted = routines_of(ctx, u"u_gauge");
    // Events are numbered before functions, each kind in its written order. So next_one, which
    // stands first in the description, gets 2 after pressed with 0 and changed with 1.
    for (const char* part : {"0 +pressed", "1 +changed", "2 next_one", "3 reset"})
        EXPECT_PRED_FORMAT2(testing::IsSubstring, part, converted);

    // The capital W in the pattern must still find libnative_wide.so. A pattern without a match is
    // reported after the success and doesn't undo it.
    const LibraryFile other;
    const std::string told = import({other.path(), (folder + u"libnative_W*.so").c_str(), u"nothing*"});
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "Succeeded!\nFile: nothing* was not found.\n", told);

    // A run that imports nothing leaves the library alone.
    wide.description = u"class a from nonvisualobject\nfunction no_type f()\nend class\n";
    // The new description names a type that doesn't exist, so this run must fail without replacing
    // what the first import stored.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "Undeclared type: no_type \n",
                        import({other.path(), (folder + u"libnative_wide.so").c_str()}));
    // A new session reads the second library from its file, so this one comparison shows both that
    // the roads agree and that the failed run changed nothing.
    const RunningSession second({other.path()});
    EXPECT_EQ(routines_of(second.ctx, u"u_gauge"), converted);
}

// Follows one native object through its windows: failures inside its methods, painting, events,
// drawing without an instance, and its end from within its own window procedure.
TEST_F(Hosting, AVisualObjectOwnsItsWindow) {
    static constexpr uint32_t RED = 0x0000FF, DESTROY = KXW_USER + 1;
    // The procedure is a plain function and a local class can't use the test's automatic
    // variables, so what they share has to be static.
    static kxInstance instance;
    static bool has_ended;
    // A static keeps its value when the test is repeated in one process, so it is reset by hand.
    has_ended = false;
    struct Gauge final : IKX_NativeObject {
        static void draw(kxWindow window, kxDeviceContext dc) {
            KXRect rect;
            KXW_GetClientRect(window, &rect);
            KXW_FillRect(dc, &rect, RED);
            KXW_DrawText(dc, 0, 0, u"i", 0);
        }
        // KXW_USER with a nonzero wparam crashes and with zero answers 7. The test sends them in
        // that order to see that the window still serves after the crash.
        static intptr_t procedure(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
            if (message == KXW_USER)
                return wparam ? crash() : 7;
            if (message == KXW_PAINT) {
                KXW_Paint(window, draw);
                return 0;
            }
            // The object is asked to go while its own procedure is running. It must outlast this
            // call, so the flag is still false here and is checked again after the send.
            if (message == DESTROY) {
                instance->destroy(true, true);
                EXPECT_FALSE(has_ended);
            }
            return KXW_DefaultProc(window, message, wparam, lparam);
        }
        kxResult Invoke(IKX_Session*, kxInstance, uint16_t, KXCallRecord*) override { return KXNI_OK; }
        void Destroy() override {
            has_ended = true;
            delete this;
        }
        const char16_t* WindowClassName() override { return u"Gauge"; }
        // A width of 0 stands for a failing creation; the caller must then get 0 for a window.
        kxWindow CreateControl(uint32_t ex_style, const char16_t* text, uint32_t style, int32_t x, int32_t y,
                               int32_t width, int32_t height, kxWindow parent, uintptr_t) override {
            KXW_RegisterClass(u"Gauge", procedure);
            return width ? KXW_CreateWindow(u"Gauge", ex_style, text, style, x, y, width, height, parent)
                         : crash();
        }
        // The double click is answered with the index of another event, which shows that the
        // object's answer decides. Any other message crashes and must come back as KX_NO_INDEX.
        uint16_t EventId(kxWindow, uint32_t message, uintptr_t, intptr_t) override {
            return message == KXW_LEFT_BUTTON_DOWN ? KXW_FindEvent(u"kxm_lbuttondown") : crash();
        }
    };
    // The object is handed over with new and ends itself in Destroy, so the test never deletes it.
    wide.creating = [](IKX_NativeObject** out) {
        *out = new Gauge;
        return KXNI_OK;
    };
    ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), wide.file), OB_CONVERTED) << errors();
    // The heir's script answers xpos + 1, which lets the test see both that the script ran and
    // that its argument arrived.
    compile({{u"u_mine.udo",
              "global type u_mine from u_gauge\nend type\nevent pressed;\nreturn xpos + 1\nend event\n"}});
    start_application();
    IKX_Session& session = *ob_get_extension_session(ctx);
    kxRuntimeClass type = session.FindClass(group(u"u_mine"), u"u_mine");
    // Creating the heir also creates the native Gauge through wide.creating. The instance is kept
    // in the static for the DESTROY message.
    instance = session.NewObject(type);
    auto* gauge = static_cast<IKX_NativeObject*>(session.GetObjectWord(instance));
    ASSERT_TRUE(gauge);

    EXPECT_EQ(ObVexaCreateControl(gauge, 0, u"", 0, 0, 0, 0, 0, 0, 0), 0u);
    const WsTestDoor door;
    const kxWindow window = ObVexaCreateControl(gauge, 0, u"", WS_POPUP | WS_VISIBLE, 0, 0, 40, 20, 0, 0);
    // Paints now, so that the pixel can be read on the next line without a message loop.
    ws_update_window(window);
    // The point is far to the right of the letter drawn at 0, 0, so only the fill can have
    // coloured it.
    EXPECT_EQ(ws_get_pixel(ws_client_dc(window), {35, 10}), RED);
    EXPECT_EQ(ws_class_name(window), ObVexaWindowClassName(gauge));
    EXPECT_EQ(KXW_Send(window, KXW_USER, 1, 0), 0);
    EXPECT_EQ(KXW_Send(window, KXW_USER, 0, 0), 7);
    EXPECT_EQ(ObVexaGetEventID(gauge, window, KXW_SIZE, 0, 0), KX_NO_INDEX);
    EXPECT_EQ(ObVexaGetEventID(gauge, window, KXW_LEFT_BUTTON_DOWN, 0, 0), events::kxm_lbuttondown);
    // This ends the window but not the object: gauge makes another window further down.
    ws_destroy_window(window);

    KXCallRecord call;
    // The event is found by its token, not by the name pressed that the script uses.
    const uint16_t pressed = session.FindEventRoutine(type, u"kxm_lbuttondown");
    ASSERT_EQ(session.PrepareCall(type, pressed, &call), KXNI_OK);
    // Argument 1 is xpos. The script adds 1 to the 4 and the result is 5.
    call.arguments->GetAt(1)->SetInt(4);
    EXPECT_EQ(session.FireEvent(instance, pressed, &call), KXNI_OK);
    EXPECT_EQ(call.result->GetLong(), 5);

    // Drawing needs no instance: the class is given by its group and handle. The values after
    // those must reach the record, and the 9 must come back as the result of DrawVexaObject.
    wide.drawing = [](kxDeviceContext dc, const KXDrawRecord& record) {
        EXPECT_EQ(std::tuple(record.first_flag, record.second_flag, record.last, record.third),
                  std::tuple(1u, 0u, 6u, 3u));
        const KXRect rect = {record.x, record.y, record.x + record.width, record.y + record.height};
        KXW_FillRect(dc, &rect, RED);
        return 9;
    };
    // The object is drawn at 2, 2 with a size of 4 by 4, so it covers 2 up to 6 and the pixel at
    // 3, 3 lies inside.
    const WsOffscreen picture({10, 10});
    EXPECT_EQ(DrawVexaObject(ctx, picture.dc(), 2, 2, 4, 4, type->group->id, type->handle, 1, 2, 3, 4, 0, 6),
              9);
    EXPECT_EQ(ws_get_pixel(picture.dc(), {3, 3}), RED);

    // The thread may be serving another session meanwhile.
    const kxWindow last = ObVexaCreateControl(gauge, 0, u"", WS_POPUP, 0, 0, 40, 20, 0, 0);
    const RunningSession other;
    // The other session is current while the message arrives, though the window and its object
    // belong to the first.
    const ContextScope scope(other.ctx);
    KXW_Send(last, DESTROY, 0, 0);
    EXPECT_TRUE(has_ended);
    // The window outlives its object here and must still be destroyed without it.
    KXW_DestroyWindow(last);
}

// A module's thread hands its news over to such a window.
TEST_F(Hosting, AWindowWithoutAnObjectIsServedForTheSessionThatMadeIt) {
    // The native class only declares the event told and the routine listen. The heirs below add
    // the script, which stores the text and divides by zero when the text is fail.
    const auto class_of = [](const char* module) {
        return std::string("from nonvisualobject native \"") + module +
               "\"\nevent told (string text)\nend type\ntype variables\nstring heard\nend variables\n"
               "forward prototypes\npublic subroutine listen ()\nend prototypes\n";
    };
    compile({{u"n_wide.udo", "global type n_wide " + class_of("native_wide.dll")},
             {u"n_ansi.udo", "global type n_ansi " + class_of("native_ansi.dll")},
             {u"n_wide_heir.udo", "global type n_wide_heir from n_wide\nend type\nevent told;\nheard = text\n"
                                  "if text = 'fail' then heard = String(1 / 0)\nend event\n"},
             {u"n_ansi_heir.udo", "global type n_ansi_heir from n_ansi\nend type\nevent told;\nheard = text\n"
                                  "if text = 'fail' then heard = String(1 / 0)\nend event\n"}});
    start_application();
    IKX_Session& session = *ob_get_extension_session(ctx);
    const RunningSession other;
    // The texts are untyped because one module takes 16-bit characters and the other bytes.
    const std::tuple<TestModule&, const char16_t*, const void*, const void*> modules[] = {
        {wide, u"n_wide_heir", u"hello", u"fail"}, {ansi, u"n_ansi_heir", "hello", "fail"}};
    for (const auto& [module, name, hello, fail] : modules) {
        const kxRuntimeClass type = session.FindClass(group(name), name);
        const kxInstance instance = session.NewObject(type);
        kxWindow window = 0;
        // The window is made while the module is being called from this session, which is what
        // ties it to the session.
        module.invoke = [&](const Call&) {
            window = module.make_window(name);
            return KXNI_OK;
        };
        KXCallRecord call;
        ASSERT_EQ(
            session.CallObjectRoutine(instance, session.FindRoutineIndex(type, u"listen", 0, u"", 1), &call),
            KXNI_OK);
        session.DisposeCall(&call);

        // From here another session is current on the thread, so the messages below must find
        // their way back to the one that made the window.
        const ContextScope scope(other.ctx);
        // The cast only carries the pointer along; for the byte module it still points at bytes.
        // The 1 after the name asks for an event, where the 0 for listen asked for a function.
        const auto tell = [&](const void* text) {
            const uint16_t told = session.FindRoutineIndex(type, u"told", 1, u"", 1);
            KXCallRecord record;
            session.PrepareCall(type, told, &record);
            record.arguments->GetAt(0)->SetString(static_cast<const char16_t*>(text));
            session.FireEvent(instance, told, &record);
            session.DisposeCall(&record);
        };
        // Taken before the messages, so that the depth after the crash can be compared with it.
        const uint32_t level = ctx->call_depth;
        module.serving = [&] {
            tell(hello);
        };
        KXW_Send(window, KXW_USER, 0, 0);
        const kxString heard =
            session.GetStringField(instance, session.FindFieldIndex(type, u"heard"), nullptr);
        EXPECT_EQ(std::u16string(session.GetString(heard)), u"hello");

        // Leaves three things undone at once: an open local frame, a pending exception and a
        // crash. The send must still return and clean up the frame and the depth.
        module.serving = [&] {
            session.OpenLocalFrame();
            tell(fail);
            EXPECT_TRUE(session.IsExceptionPending());
            crash();
        };
        KXW_Send(window, KXW_USER, 0, 0);
        EXPECT_TRUE(session.IsExceptionPending()) << "It is told in this session's way.";
        // The exception would otherwise still be pending when the next module is tried.
        session.ClearException();
        EXPECT_EQ(ctx->call_depth, level);
        // The frame opened in the callback is gone when the bottom one is current again.
        EXPECT_EQ(ctx->extensions->method, &*ctx->extensions->bottom);
        KXW_DestroyWindow(window);
    }
}

// The window posts a message to itself while it opens and closes itself on receiving it. The
// message waits in the queue, so the window is still open until the program serves it.
TEST_F(Hosting, AProgramServesTheWindowsOfItsSession) {
    compile({{u"app.apl", "forward\nglobal type app from application\nend type\nend forward\n"
                          "global type app from application\nend type\nglobal app app\n"
                          "event open; Open(w_asks); end event\n"},
             {u"w_asks.win", "global type w_asks from window\nevent answer kxm_custom01\nend type\n"
                             "event open; Post(Handle(this), 1024, 0, 0); end event\n"
                             "event answer; Close(this); end event\n"}});
    const WsTestDoor door;
    IKX_VM* vm;
    KX_GetVM(&vm);
    const char16_t* libraries[] = {library()};
    IKX_Session* session;
    ASSERT_EQ(vm->NewSession(u"app", libraries, 1, &session), KXNI_OK);
    // The application object is held by the global variable named after it, and its open event has
    // to be fired by hand because NewSession doesn't run the application.
    kxInstance app = session->GetObjectGlobalVar(session->FindGlobalVarIndex(u"app"), nullptr);
    KXCallRecord call;
    session->AddStringArgument(&call, u"", 0);
    session->FireEvent(app, session->FindRoutineIndex(session->GetClass(app), u"open", 1, u"", 1), &call);
    session->DisposeCall(&call);
    EXPECT_TRUE(session->AnyVisualObjectsOpen());
    // Returns once no window of the session is left, which the posted message brings about.
    KX_ServeWindows(session);
    EXPECT_FALSE(session->AnyVisualObjectsOpen());
    session->Release();
}

// The first run hears again and restarts; the second gets its own command line back. Globals start
// afresh with the restart, so said ends as "words, closed" without the first run's text.
TEST_F(Hosting, AProgramRunsAnApplicationThatRestartsOnce) {
    ASSERT_EQ(ob_convert_kxx_to_native_groups(ctx, library(), wide.file), OB_CONVERTED) << errors();
    compile({{u"app.apl", R"(global variables
string said
end variables
forward
global type app from application
end type
end forward
global type app from application
end type
global app app
event open;
said += shout(commandline)
if said = "again" then Restart()
end event
event close;
said += ", closed"
end event
)"},
             {u"bare.apl", "global type bare from application\nend type\n"}});
    int runs = 0;
    // The counter lives in the test and not in the session, so it survives the restart and keeps
    // the second run from asking for another.
    wide.invoke = [&](const Call& call) {
        return call.result().SetString(++runs == 1 ? u"again" : call.text(0).c_str());
    };
    IKX_VM* vm;
    KX_GetVM(&vm);
    const char16_t* libraries[] = {library()};
    IKX_Session* session = nullptr;
    EXPECT_EQ(vm->NewSession(u"missing", libraries, 1, &session), KXNI_E_NO_RUNTIME);
    // The call returns after the application has ended, restart included, so the count and the
    // text of the close event can be read right away.
    ASSERT_EQ(vm->StartApplication(u"app", libraries, 1, u"words", &session), KXNI_OK);
    EXPECT_EQ(runs, 2);
    kxString said = session->GetStringGlobalVar(session->FindGlobalVarIndex(u"said"), nullptr);
    EXPECT_EQ(std::u16string(session->GetString(said)), u"words, closed");
    session->Release();
    ASSERT_EQ(vm->StartApplication(u"bare", libraries, 1, nullptr, &session), KXNI_OK); // It has no variable.
    session->Release();

    // The byte interface takes the same path as UTF-8. The string must outlive the call because
    // the array only points into it.
    const std::string bytes = shr_to_utf8(library());
    const char* byte_libraries[] = {bytes.c_str()};
    IKX_SessionA* ansi;
    ASSERT_EQ(vm->NewSessionA("app", byte_libraries, 1, &ansi), KXNI_OK);
    // The variable is found although its name is given in capitals, and the class name comes back
    // in lower case.
    EXPECT_STREQ(ansi->GetClassName(
                     ansi->GetClass(ansi->GetObjectGlobalVar(ansi->FindGlobalVarIndex("APP"), nullptr))),
                 "app");
    ansi->Release();
    // Sessions that have come and gone must leave the fixture's own context current on this
    // thread.
    EXPECT_EQ(rt_get_current_this(), ctx);
}

} // namespace
