// What all of OLE stands on: the thread's application, the road of errors, the clipboard, storages with
// controls.
#include "api/kxcontainers.h"
#include "api/kxmodules.h"
#include "classes/calls/obframe.h"
#include "classes/queries/obclassinfo.h"
#include "com/com_embedded_object.h"
#include "distrib/obsession.h"
#include "engine/calls/rthost.h"
#include "host/run/obicontext.h"
#include "numbers/fields.h"
#include "ole/floor/kxoleclipboard.h"
#include "ole/floor/kxoledata.h"
#include "ole/floor/kxroierror.h"
#include "ole/floor/kxroiregistry.h"
#include "ole/floor/kxtxncontext.h"
#include "ole/storages/kxroistg.h"
#include "shr/services/shr_service.h"
#include "support/script_caller.h"
#include "support/working_folder.h"
#include "ws/dialogs/ws_dialog_door.h"
#include "ws/ws_clipboard.h"

#include <thread>

namespace {

// Its OLE state ends with it.
void on_new_thread(const std::function<void()>& body) {
    // The join lets a body use the caller's locals by reference, and the thread's own state is
    // gone when this returns.
    std::thread(body).join();
}

bool can_open(const char16_t* file) {
    Counted<IStorage> storage;
    // The open is exclusive, so it fails while anyone holds the file, and also when there is no
    // such file.
    return com_storage_open(file, STGM_READWRITE | STGM_SHARE_EXCLUSIVE, &storage) == S_OK;
}

TEST(Application, IsCountedAndTravels) {
    KXROIAPPLICATION* travelling = nullptr;
    on_new_thread([&] {
        EXPECT_EQ(KXROI_Term(), 0);
        KXROI_Init();
        KXROI_Init();
        // Two calls of Init and one of Term leave one use open, so the answer is not 0 but 65536 +
        // 99 = 65635.
        EXPECT_EQ(KXROI_Term(), 1 << 16 | 99);
        // Detaching takes the application off this thread although one Init is still unmatched.
        // The bare pointer is carried to the second thread, which has to release it.
        travelling = KXROI_DetachThreadApplication();
        EXPECT_FALSE(com_is_entered());
    });
    on_new_thread([&] {
        KXROI_Init(KXROI_CALLER::ServerClient);
        KXROIAPPLICATION* own = KXROI_GetThreadApplication();
        // Releasing an application that came from another thread must not disturb the one that
        // this thread has made for itself.
        EXPECT_EQ(KXROI_ReleaseThreadApplication(travelling), 0);
        EXPECT_EQ(KXROI_GetThreadApplication(), own);
        EXPECT_FALSE(com_is_entered());
        // The answers are positions counted from 1, not numbers of uses: 7 gets 1, 8 gets 2, and
        // adding 7 again finds it at 1. Once 7 is removed, 8 moves from 2 to 1, so a position must
        // not be kept across a removal.
        EXPECT_EQ(own->AddDocWindow<KXROIDOCWINDOW>(7), 1);
        EXPECT_EQ(own->AddDocWindow<KXROIDOCWINDOW>(8), 2);
        EXPECT_EQ(own->AddDocWindow<KXROIDOCWINDOW>(7), 1);
        EXPECT_EQ(own->RemoveDocWindow(7), 0);
        EXPECT_EQ(own->FindDocWindow(8), 1);
    });
}

TEST(Application, WaitsForItsObjectsButNotBeyondItsThread) {
    const WorkingFolder folder;
    KXROISTORAGE* storage = nullptr;
    on_new_thread([&] {
        KXROI_StorageCreate(&storage);
        EXPECT_EQ(KXROI_StorageOpen(storage, {u"a.ole"}), 0);
        // Term succeeds while a storage is open, but the storage still counts as active and keeps
        // its file locked.
        EXPECT_EQ(KXROI_Term(), 0);
        EXPECT_EQ(KXROI_GetActiveObjectCount(), 1);
        EXPECT_FALSE(can_open(u"a.ole"));
    });
    // The end of the thread has closed the file although nobody destroyed the storage. The handle
    // is still valid and has to be destroyed, here from another thread.
    EXPECT_TRUE(can_open(u"a.ole"));
    EXPECT_EQ(KXROI_StorageDestroy(storage), 0);
}

TEST(Application, OutlivesTheRuntimeThatItAdopted) {
    on_new_thread([] {
        Counted<OB_LOCAL_SESSION> session;
        COB_THIS *master, *again;
        KXROI_Init();
        KXROIAPPLICATION& application = *KXROI_GetThreadApplication();
        ASSERT_EQ(ob_create_local_session(nullptr, {}, nullptr, &session), KX_OK);
        // From here kind 0 is answered with the session's own context, and no master runtime is
        // started for it.
        application.AdoptMasterRuntime(session->getContext());
        EXPECT_EQ(application.GetMasterRuntime(0, &master), 0);
        EXPECT_EQ(master, session->getContext());
        EXPECT_FALSE(KXROI_HasMasterRuntime());
        session->close();
        // The adopted session is closed, so this call has to find another runtime. The second call
        // must give the same one, which shows that it is kept and not made anew each time.
        EXPECT_EQ(application.GetMasterRuntime(0, &master), 0);
        EXPECT_EQ(application.GetMasterRuntime(0, &again), 0);
        EXPECT_EQ(master, again);
        EXPECT_EQ(application.GetMasterRuntime(2, &again), roi::bad_code_kind);
    });
    EXPECT_TRUE(KXROI_HasMasterRuntime()); // It ends with the process.
}

TEST(Application, FiltersWhileAServerIsBusy) {
    on_new_thread([] {
        WsMessage message;
        KXROI_Init();
        // Registering null takes the application's filter out and hands it back, so the test can
        // call it directly, as COM would during an outgoing call.
        IMessageFilter* filter = com_register_message_filter(nullptr);
        // Bit 30 of a key message says that the key was already down, so this is a repeat. It
        // stays in the queue while the call goes on waiting.
        ws_post(0, WM_KEYDOWN, 'A', 1 << 30);
        EXPECT_EQ(filter->MessagePending(0, 3001, PENDINGTYPE_TOPLEVEL), PENDINGMSG_WAITNOPROCESS);
        EXPECT_TRUE(ws_peek(&message, WsPeek::Keep));
        ws_post(0, WM_LBUTTONDOWN);
        // With a mouse press waiting, the same call empties the queue: neither the press nor the
        // key kept before is left.
        filter->MessagePending(0, 3001, PENDINGTYPE_TOPLEVEL);
        EXPECT_FALSE(ws_peek(&message, WsPeek::Keep));

        KXOLE_GetApplicationData()->SetAutomationTimeOut(1000);
        // The limit is now 1000, so at 1001 a top-level call is cancelled. A nested call is waited
        // for even so.
        EXPECT_EQ(filter->MessagePending(0, 1001, PENDINGTYPE_TOPLEVEL), PENDINGMSG_CANCELCALL);
        EXPECT_EQ(filter->MessagePending(0, 1001, PENDINGTYPE_NESTED), PENDINGMSG_WAITNOPROCESS);
        // COM takes -1 as giving up, values below 100 as an immediate retry and others as
        // milliseconds to wait. So 300 elapsed retries at once, 1000 waits 300 more, and 1001 is
        // past the limit set above.
        for (const auto& [elapsed, answer] : {std::pair{300, 0}, {1000, 300}, {1001, -1}})
            EXPECT_EQ(filter->RetryRejectedCall(0, elapsed, 0), answer);
    });
}

TEST(Application, RegistersTheEngine) {
    const WorkingFolder folder;
    // Without the second folder the call fails and must leave the program's name unregistered.
    EXPECT_EQ(KXROI_OLEUpdateRegistry(u"C:\\Tools", nullptr, nullptr, nullptr, 0), -1);
    EXPECT_FALSE(com_class_of_prog_id(u"Korvex.Application"));
    for (const uint32_t table : {0, 1})
        EXPECT_EQ(KXROI_OLEUpdateRegistry(u"C:\\Tools", u"/e", nullptr, nullptr, table), 0);
    const KX_GUID session = com_class_of_prog_id(u"Korvex.Application").value();
    // The two folders serve different entries: the library is registered under the second, /e,
    // while the command for a report file starts the program from the first.
    EXPECT_EQ(com_registry_text(com_class_key(session) + u"\\InProcServer32"), u"/e\\kxvm126.dll");
    EXPECT_EQ(com_registry_text(u"Halvorn.Report.12.6\\Shell\\Open\\command"),
              u"\"C:\\Tools\\TY126.EXE\" %1");
}

TEST(Application, TellsWhatAResultMeans) {
    // A result packs a function's code with a user's code. The text shows the first with its sign
    // turned, -4012 as 4012 and 4001 as -4001, and the second as it is; a plain -4008 reads as
    // user code 0. Neither 0 nor a code without a text, such as -6200, brings up a box, yet -6200
    // still counts as a failure.
    const struct {
        int32_t result;
        const char* shown;
        uint32_t is_failure;
    } cases[] = {
        {0, "", 0},
        {KXROI_Pack(-4012, -99),
         "機能エラー:\n 4012 - サブシステムの初期化に失敗しました!\n\nユーザ エラー:\n-99", 1},
        {-4008, "機能エラー:\n 4008 - パラメータが無効です: コントロールがありません!\n\nユーザ エラー:\n0",
         1},
        {KXROI_Pack(4001, 1), "機能情報:\n -4001 - オブジェクトはコピーされました!\n\nユーザ情報:\n1", 0},
        {KXROI_Pack(-6200, -9), "", 1},
    };
    for (const auto& each : cases) {
        // Each round has a door of its own, so the requests read below belong to one case.
        WsDialogDoor dialogs;
        dialogs.answer_next({});
        EXPECT_EQ(KXROI_ErrorMessage(0, each.result), each.is_failure);
        const std::vector<WsDialogRequest> shown = dialogs.requests();
        EXPECT_EQ(shown.empty() ? "" : shr_to_utf8(shown[0].text), each.shown);
    }
}

// --- The clipboard -----------------------------------------------------------------------------------------

class Drawing final : public ComEmbeddedObject {
public:
    Drawing() : ComEmbeddedObject(IID_NULL) {}
    static constexpr ComFormat PICTURE = {.number = CF_METAFILEPICT, .medium = TYMED_MFPICT};

    int32_t Draw(uint32_t, WsDc, const WsRect&) override { return E_NOTIMPL; }
    int32_t Load(IStorage*) override { return E_NOTIMPL; }
    int32_t Save(IStorage*, bool) override { return E_NOTIMPL; }
    int32_t GetUserType(uint32_t, char16_t** out) override {
        *out = com_alloc_name(u"Drawing");
        return S_OK;
    }
    // The format is not looked at: each call gives a new block, which the receiver releases with
    // the medium.
    int32_t GetData(const ComFormat&, ComMedium* out) override {
        *out = {.kind = TYMED_MFPICT, .block = com_block_copy("lines")};
        return S_OK;
    }
};

TEST(Clipboard, KeepsAnObjectBeyondItsThread) {
    on_new_thread([] {
        Counted<IStorage> storage;
        KXROI_Init();
        ASSERT_EQ(com_storage_open(nullptr, COM_NEW_STORAGE, &storage), S_OK);
        storage->SetClass(com_standard_id(5));
        KXOLECLIPBOARDDATAOBJECT::SetClipboard(new Drawing, storage, ComOwnedBlock(com_block_copy("about")),
                                               false);
        EXPECT_TRUE(KXOLECLIPBOARDDATAOBJECT::IsSet());

        Counted<IEnumFORMATETC> formats;
        ComFormat all[10];
        uint32_t count;
        com_clipboard_get()->EnumFormatEtc(DATADIR_GET, formats.receive());
        // Skipping all five formats fails and does not move, so Next still delivers them. Next
        // answers S_OK although ten were asked for, so a caller has to go by the count; E_FAIL
        // comes when nothing is left.
        EXPECT_EQ(formats->Skip(5), E_FAIL);
        EXPECT_EQ(formats->Next(10, all, &count), S_OK);
        EXPECT_EQ(count, 5u);
        EXPECT_EQ(formats->Next(1, all, &count), E_FAIL);
    });
    ComMedium medium;
    KX_GUID class_id;
    // The thread that filled the clipboard has ended, yet its content can still be had: the user
    // type as text, the picture's block, and the storage with its class.
    EXPECT_EQ(ws_clipboard_text(), u"Drawing");
    ASSERT_EQ(com_clipboard_get()->GetData(Drawing::PICTURE, &medium), S_OK);
    EXPECT_EQ(com_block_bytes(medium.block), "lines");
    com_medium_release(&medium);
    ASSERT_EQ(com_clipboard_get()->GetData(KXOLE_Formats().table[1], &medium), S_OK);
    EXPECT_EQ(com_read_class(medium.storage, &class_id), S_OK);
    EXPECT_EQ(class_id, com_standard_id(5));
    com_medium_release(&medium);

    ws_set_clipboard_text(u"newer");
    EXPECT_EQ(com_clipboard_get()->QueryGetData(Drawing::PICTURE), DV_E_FORMATETC);
}

// --- Storages ----------------------------------------------------------------------------------------------

struct Control final : KXROISTORAGECLIENT {
    // Setting the class works only while the storage is usable, so the flag tells whether the
    // control is closed before its storage goes. The -1 is a failure that the closing has to
    // survive.
    int32_t CloseObject() override {
        closed_in_time = storage->SetClass(com_standard_id(1)) == S_OK;
        return -1;
    }
    int32_t SaveObject(bool) override { return answer; }
    void MoveToStorage(IStorage* target) override { storage = target; }

    IStorage* storage = nullptr;
    int32_t answer = 0;
    bool closed_in_time = false;
};

TEST(Storage, AnswersForItsControls) {
    const WorkingFolder folder;
    KXROISTORAGE* storage;
    Control control;
    KXROI_StorageCreate(&storage);
    ASSERT_EQ(KXROI_StorageOpen(storage, {u"a.ole"}), 0);
    control.storage = storage->GetStorage();
    // The storage keeps the address of a local, so the control has to be closed before the test
    // returns, which Clear does below.
    storage->AddControl(&control);

    std::ofstream("b.ole") << "precious";
    control.answer = -1;
    // A control that cannot be saved stops both calls with category -9. SaveAs must find this out
    // before it replaces the target: b.ole keeps the 8 bytes of its text, and the control stays on
    // the old storage.
    EXPECT_EQ(KXROI_CategoryOf(KXROI_StorageClose(storage)), -9);
    EXPECT_EQ(KXROI_CategoryOf(KXROI_StorageSaveAs(storage, {u"b.ole"})), -9);
    EXPECT_EQ(std::filesystem::file_size("b.ole"), 8u);
    EXPECT_EQ(control.storage, storage->GetStorage());
    control.answer = 0;
    EXPECT_EQ(KXROI_StorageSaveAs(storage, {u"b.ole"}), 0);
    // The storage now works on b.ole, and the control must have been moved along, or its pointer
    // would be stale.
    EXPECT_EQ(control.storage, storage->GetStorage());

    // With a control still attached Destroy refuses and the handle stays usable. Clear closes the
    // control first, answers 0 in spite of its -1, and lets go of b.ole.
    EXPECT_EQ(KXROI_StorageDestroy(storage), KXROI_Pack(1, -9));
    EXPECT_EQ(KXROI_StorageClear(storage), 0);
    EXPECT_TRUE(control.closed_in_time);
    EXPECT_TRUE(can_open(u"b.ole"));
}

// --- With scripts ------------------------------------------------------------------------------------------

class Scripts : public ScriptCaller {
protected:
    const WorkingFolder folder;
};

// The function ends without closing anything. Its storage is a local, but the stream inside it
// hangs on an object in the global message, so the file stays open after the return.
constexpr char LEFT_OPEN[] = R"(
olestorage s
s = create olestorage
s.Open("a.ole")
n_keeper k
k = create n_keeper
k.stream = create olestream
k.stream.Open(s, "data")
message.korvobjectparm = k
)";
constexpr char KEEPER[] =
    "global type n_keeper from nonvisualobject\nend type\ntype variables\nolestream stream\nend variables\n";

class EndOfSession : public Scripts, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(WithAndWithoutStoppingTheRun, EndOfSession, testing::Bool());

TEST_P(EndOfSession, LeavesNoFileOpen) {
    compile_scripts({LEFT_OPEN}, {{u"n_keeper.udo", KEEPER}});
    const OB_CLASS_KEY type = key(u"f0");
    ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(type)), ob_key_type(type))
        ->invokeDynamic(ctx, nullptr, 0, u"f0", 0, nullptr, nullptr);
    EXPECT_FALSE(can_open(u"a.ole"));
    // The file has to be free after end() whether or not the run was stopped before, so both ways
    // are tried.
    if (GetParam())
        rt_stop_run(ctx);
    end();
    EXPECT_TRUE(can_open(u"a.ole"));
}

TEST_F(Scripts, ReachNoFileFromAProtectedSession) {
    constexpr std::pair<const char*, std::string_view> CALLS[] = {
        {"olestorage s; s = create olestorage; return s.Open('a.ole')", "Open"},
        {"inkpicture i; i = create inkpicture; return i.SaveInk('a.ink')", "SaveInk"},
        {"inkpicture i; i = create inkpicture; return i.Save('a.png', 1)", "Save"},
        {"olecontrol o; o = create olecontrol; return o.InsertFile('/etc/hostname')", "InsertFile"},
        {"olecontrol o; o = create olecontrol; return o.LinkTo('/etc/hostname')", "LinkTo"},
        {"return TraceOpen('a.trace', clock!)", "TraceOpen"},
    };
    std::vector<std::string> scripts;
    for (const auto& [script, name] : CALLS)
        scripts.emplace_back(script);
    compile_scripts(scripts);
    // Set after compiling, so that the flag bears on the calls alone. Each answer has to name the
    // refused function, and the refusal has to come before a file is created.
    ctx->service_flags = 1;
    for (uint32_t i = 0; i < std::size(CALLS); ++i)
        EXPECT_NE(call(i).find(CALLS[i].second), std::string::npos) << CALLS[i].second;
    EXPECT_FALSE(std::filesystem::exists("a.ole"));
    EXPECT_FALSE(std::filesystem::exists("a.trace"));
}

TEST_F(Scripts, LearnTheKindOfHost) {
    struct Host final : ShrComponentService {
        int32_t state() override { return 3; }
    } host;
    compile_scripts({"contextinformation i; string a, b; message.GetContextService('contextinformation', i)\n"
                     "i.GetShortName(a); i.GetCompanyName(b); return a + '/' + b"});
    ob_set_session_icontext(ctx, new KXTXN_CONTEXT);
    // Without a service the short name is KXActXSvr; a service that reports state 3 turns it into
    // KXEJB.
    EXPECT_EQ(call(0), "\"KXActXSvr/Oredal AG\"");
    shr_set_component_service(SHR_SERVICE_STATE, &host);
    EXPECT_EQ(call(0), "\"KXEJB/Oredal AG\"");
    // The service is a local of this test, so the pointer to it has to be taken back before it
    // goes.
    shr_set_component_service(SHR_SERVICE_STATE, nullptr);
}

// The member's name tells the event what to answer.
constexpr char HANDLER[] = R"(global type n_handler from nonvisualobject
event error(uint errornumber, string errortext, string errorwindowmenu, string errorobject, string errorscript, uint errorline, ref exceptionaction action, ref any returnvalue)
event externalexception(ulong resultcode, ulong exceptioncode, string source, string description, string helpfile, ulong helpcontext, ref exceptionaction action, ref any returnvalue)
end type
event error;
returnvalue = "number " + String(errornumber)
if Pos(errortext, "real") > 0 then returnvalue = Sqrt(6.25)
if Pos(errortext, "instance") > 0 then returnvalue = create n_handler
if Pos(errortext, "retry") > 0 then action = exceptionretry!
if Pos(errortext, "ignore") > 0 then action = exceptionignore!
if Pos(errortext, "substitute") > 0 then action = exceptionsubstitutereturnvalue!
if Pos(errortext, "throw") > 0 then errorline = 1 / (errorline - errorline)
end event
)";

// The values 1, 2, s, d, null and 3 join to 12sd3, so the null help file has to arrive as an empty
// string. With one argument wrong or misplaced, the action would not become a retry.
constexpr char HEIR[] = R"(global type n_heir from n_handler
end type
event externalexception;
if String(resultcode) + String(exceptioncode) + source + description + helpfile + String(helpcontext) = "12sd3" then action = exceptionretry!
end event
)";

TEST_F(Scripts, HearOfAServersException) {
    compile_scripts({}, {{u"n_handler.udo", HANDLER}, {u"n_heir.udo", HEIR}});
    OB_OBJECT* made;
    rt_create_obinst(ctx, u"n_heir", &made);
    const RootHolder heir(made);
    uint32_t error_event, exception_event;
    KXRO_SetUpErrorNotificationEvents(ctx, made, &error_event, &exception_event);
    EXPECT_NE(error_event, KXROI_NO_EVENT); // Its script is inherited.
    KXROI_ANSWER answer(ctx);
    EXPECT_EQ(KXROI_FireKXExternalExceptionEvent(ctx, made, exception_event, {1, 2, u"s", u"d", nullptr, 3},
                                                 &answer),
              0);
    EXPECT_EQ(answer.action(), enums::exceptionaction::exceptionretry);
}

TEST_F(Scripts, DecideWhatBecomesOfAFailure) {
    compile_scripts({}, {{u"n_handler.udo", HANDLER}});
    OB_OBJECT* made;
    rt_create_obinst(ctx, u"n_handler", &made);
    const RootHolder handler(made);
    uint32_t error_event, exception_event;
    KXRO_SetUpErrorNotificationEvents(ctx, made, &error_event, &exception_event);
    EXPECT_EQ(exception_event, KXROI_NO_EVENT); // It has no script.

    const ComOwnedText description(com_text_make(u"broken"));
    const ComException exception = {.description = description.get(), .help_context = 7};
    // Turns the outcome of one failed call into text: "again" for a retry, the value or "done"
    // when the script goes on, otherwise the class of the error raised.
    const auto outcome = [&](const char16_t* member, bool wanted, uint32_t event) -> std::string {
        const DepthGuard level(ctx);
        OB_VALUE_SLOT& result = *ob_set_curr_rtinst_and_return(ctx, made);
        const KXROI_HANDLING handling =
            KXROI_HandleOLEError(ctx, made, event, errors::ole_call_failed, member, exception, wanted);
        // Undoes the setting of the current instance on both paths, before the result or the error
        // is looked at.
        ob_unset_curr_rtinst_and_return(ctx);
        if (handling != KXROI_RAISED) {
            std::string shown = handling == KXROI_RETRY ? "again" : wanted ? show(ctx, result.node) : "done";
            if (result.node.is_object())
                shown = shr_to_utf8(ob_get_obinst_class_name(ctx, result.node.instance));
            rtReturnValFree(ctx);
            return shown;
        }
        OB_OBJECT* raised = ctx->pending_exception;
        std::string shown = shr_to_utf8(ob_get_obinst_class_name(ctx, raised));
        if (shown == "oleruntimeerror") {
            shown += show(ctx, *ob_get_field_data(ctx, raised, fields::oleruntimeerror::description)) +
                     show(ctx, *ob_get_field_data(ctx, raised, fields::oleruntimeerror::helpcontext));
        }
        // The error is taken off the context once its fields are read, or the next case would
        // begin with it still pending.
        rt_take_error(ctx);
        return shown;
    };
    // Ignoring gives null even if the event set a value, and a substitute counts only where a
    // value is wanted: 35 is the error's number, 2.5 the root of 6.25. Without an action, as for
    // "fail", the error is raised with an empty description and help context 0. With "throw",
    // errorline - errorline is 0, and the division's error wins over the ignore set just before.
    const struct {
        const char16_t* member;
        const char *wanted, *unwanted;
    } cases[] = {
        {u"retry", "again", "again"},
        {u"ignore instance", "null", "done"},
        {u"fail", "oleruntimeerror\"\"0", "oleruntimeerror\"\"0"},
        {u"substitute", "\"number 35\"", "oleruntimeerror\"\"0"},
        {u"substitute real", "2.5", "oleruntimeerror\"\"0"},
        {u"substitute instance", "n_handler", "oleruntimeerror\"\"0"},
        {u"ignore throw", "dividebyzeroerror", "dividebyzeroerror"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(outcome(each.member, true, error_event), each.wanted);
        EXPECT_EQ(outcome(each.member, false, error_event), each.unwanted);
    }
    // With no event to ask, the error carries the exception's own description and help context.
    EXPECT_EQ(outcome(u"ignore", true, KXROI_NO_EVENT), "oleruntimeerror\"broken\"7");
}

} // namespace
