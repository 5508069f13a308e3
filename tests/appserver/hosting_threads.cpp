// Script classes as components, where a script can't show it: threads, the process's settings and its end.
#include "appserver/host/zepserv.h"
#include "appserver/marshaling/zepserving.h"
#include "appserver/server/components.h"
#include "appserver/server_test.h"
#include "appserver/stubs/zeptransactions.h"
#include "core/context/kxthread.h"
#include "groups/building/obbuild.h"
#include "ole/kxroi.h"
#include "support/child_process.h"
#include "support/source_library.h"

// A component calls this to hand a table of two rows to the server itself.
KX_API int32_t test_send_rows() {
    // The table has two rows and no columns, so a test can know it by its rowCount of 2.
    TabularResults::ResultSet table = {2, {}};
    TDS::Writer::_narrow(CORBA_ORB_init().resolve_initial_references("Zephra/TDS")).write__ResultSet(table);
    // The results are announced twice for one table, and the caller of rows still expects to read
    // that table.
    return obZepResultsetNotify(rt_get_current_this()) + obZepResultsetNotify(rt_get_current_this());
}

// A component calls this to make another instance on its own thread. Tells whether the thread still works for
// the first one, and has its OLE objects.
KX_API int32_t test_visit() {
    // Both are noted before the other instance is made, as they are what its making and its end
    // could change on this thread.
    COB_THIS* const ctx = rt_get_current_this();
    KXROIAPPLICATION* const application = KXROI_GetThreadApplication();
    ZepComponentHandle* component = new_ZepComponent(u"shop/counter");
    ZepInstanceHandle* instance = component->create(component);
    ZepStream step = {};
    constexpr ZepOperationRecord CREATE = {nullptr, "$create"}, DESTROY = {nullptr, "$destroy"};
    // The instance is created and destroyed through the same dispatch that serves its operations.
    // The order matters: "$destroy" has to come before the component goes, and the handle is freed
    // last.
    instance->dispatch(instance, &step, &CREATE, ZEP_DISPATCH_CREATE);
    instance->dispatch(instance, &step, &DESTROY, ZEP_DISPATCH_DESTROY);
    component->component->destroy();
    shr_mem_delete(component);
    // Two null pointers would be equal as well, so the context and the application must also be
    // there.
    return ctx && rt_get_current_this() == ctx && application && KXROI_GetThreadApplication() == application;
}

namespace {

// The class covers what the tests need. add keeps a total and the last 50 characters of a history,
// so each call changes a number and a string of the instance. divide fails with 0. rows returns an
// empty result set of its own, so a table that reaches the caller must come from send_rows.
// look_around has an OLE object open while visit runs and gives 10 when visit gives 1 and Save
// gives 0.
constexpr char COUNTER[] = R"(global type n_counter from nonvisualobject
end type
type prototypes
function long send_rows () library "kxvm126.dll" alias for "test_send_rows"
function long visit () library "kxvm126.dll" alias for "test_visit"
end prototypes
type variables
long total
string history
end variables
public function long add (long more); total += more; history = Right(history + String(more), 50); return total
end function
public function uint small (); return 7
end function
public function long divide (long by_number); return 1 / by_number
end function
public function resultset rows (); resultset none; send_rows(); return none
end function
public function long no_rows (); return send_rows()
end function
public function long look_around (); olestorage file; long found
file = create olestorage; file.Open("counter.stg")
found = visit(); return found * 10 + file.Save()
end function
)";

class Hosting : public SourceLibrary {
protected:
    // The library is compiled before a test starts its server, since the configuration names it.
    Hosting() { compile({{u"n_counter.udo", COUNTER}}); }

    // The text in more comes last on the component's line, so a test can name a property again
    // after the usual ones, as the deployment test does with kx.librarylist. kind chooses what
    // makes the servants.
    std::string configuration(const std::string& more = "", const std::string& kind = "script") const {
        return "user ada salt " + zepd::hash_password("salt", "secret") + "\ncomponent shop/counter " + kind +
               " kx.appname=__kx_default_application kx.class=n_counter "
               "kx.librarylist=" +
               shr_to_utf8(library()) + ' ' + more;
    }

    // Each call opens a new session and makes a new instance, so two results of this function
    // share no total.
    static AnyObject counter_at(const std::string& location) {
        const auto manager =
            SessionManager::Manager::_narrow(CORBA_ORB_init().resolve_initial_references(location.c_str()));
        return AnyObject::_assume(manager.createSession("ada", "secret").create("shop/counter"));
    }

    // Has a server with that environment divide by zero within a transaction. Gives its exit code and its
    // log.
    std::pair<int, std::string> run_server(Texts settings, const std::string& properties,
                                           const char* raised) const {
        // The stream is a temporary that closes at the end of this statement, so the file is
        // complete before the server reads it.
        std::ofstream("zepd.conf") << configuration(properties);
        // The settings are texts like NAME=value. They end up between "env" and the program, so
        // they hold for that server and not for the test.
        settings.insert(settings.begin(), "env");
        // The server program is expected in the same folder as the running test.
        settings.insert(
            settings.end(),
            {std::filesystem::read_symlink("/proc/self/exe").replace_filename("zepd"), "zepd.conf"});
        ChildProcess server(settings);
        // The server prints its location once it can be called, so this also waits for its start.
        const std::string location = server.line_from("iiop:");
        const char* options[] = {"-ORBNameServiceURL", location.c_str()};
        // The ORB is given that server as its name service, so the transaction is begun there,
        // where the failing call must find it.
        const auto current = CosTransactions::Current::_narrow(
            CORBA_ORB_init(options).resolve_initial_references("TransactionCurrent"));
        current.begin();
        EXPECT_RAISES(counter_at(location).call<int32_t>("divide__LL", 0), raised);
        return server.finish();
    }

    static bool has(const std::string& log, const char* line) { return log.find(line) != log.npos; }
    static constexpr char ROLLED_BACK[] = "The transaction can only roll back.";

private:
    // zepd.conf, counter.stg and root/Repository are relative paths, so they depend on the folder
    // that is current during a test.
    const WorkingFolder folder_;
};

TEST_F(Hosting, InstancesAreMadeOnSeveralThreadsAndChangeThreadsBetweenCalls) {
    constexpr int THREADS = 4, CALLS = 2'500;
    const zepd::Server server(configuration());
    const AnyObject shared[] = {counter_at(server.location()), counter_at(server.location())};
    std::vector<std::jthread> callers;
    for (int i = 0; i < THREADS; ++i) {
        callers.emplace_back([&] {
            const AnyObject own = counter_at(server.location());
            // The answer is 5 only if the instance is new, as an instance in use elsewhere would
            // have a larger total. It is removed at once, so instances come and go while the
            // shared ones are called.
            EXPECT_EQ(own.call<int32_t>("add__LL", 5), 5);
            own.call<void>("remove");
            for (int call = 0; call < CALLS; ++call)
                shared[call % 2].call<int32_t>("add__LL", 1);
        });
    }
    // Clearing the vector joins the threads, so no add is under way when the totals are read.
    callers.clear();
    // Each thread adds 1 to either counter in turn, 1,250 times each. Four threads make 5,000, and
    // a lost add would show as less.
    for (const AnyObject& counter : shared)
        EXPECT_EQ(counter.call<int32_t>("_get_total"), THREADS * CALLS / 2);
}

TEST_F(Hosting, AnOperationThatEndsWithTheTypeUintMayBringIndicatorsToo) {
    const zepd::Server server(configuration());
    const AnyObject counter = counter_at(server.location());
    BooleanSeq indicators;
    // The N at the end can mean the result type uint or that indicators are sent. Without
    // indicators the call must still work.
    EXPECT_EQ(counter.call<uint16_t>("small__N"), 7);
    EXPECT_EQ(counter.call<uint16_t>("small__N", BooleanSeq{false}, AnyObject::out(indicators)), 7);
    EXPECT_EQ(indicators.length(), 1u);
    // add returns a long, so here the N can't be its type and must announce indicators. An empty
    // sequence will do, but the call below sends none and is refused.
    EXPECT_EQ(counter.call<int32_t>("add__N", 2, BooleanSeq()), 2);
    EXPECT_RAISES(counter.call<int32_t>("add__N", 2), "CORBA::MARSHAL");
}

TEST_F(Hosting, AnnouncedResultSetsTakeThePlaceOfTheResult) {
    const zepd::Server server(configuration("results=writer"));
    const AnyObject counter = counter_at(server.location());
    // The script itself returns an empty result set, so the two rows are those of test_send_rows.
    EXPECT_EQ(counter.call<TabularResults::ResultSet>("rows").rowCount, 2u);
    EXPECT_RAISES(counter.call<int32_t>("no_rows"), "CORBA::MARSHAL");
    // No call is being served on the test's own context, so there is nothing to announce results
    // to.
    EXPECT_EQ(obZepResultsetNotify(ctx), KX_FAIL);
}

TEST_F(Hosting, AnInstanceCanMakeAnotherOnItsThread) {
    const zepd::Server server(configuration());
    EXPECT_EQ(counter_at(server.location()).call<int32_t>("look_around"), 10);
}

TEST_F(Hosting, TheCodeTellsTheServerThatACallHasFailed) {
    std::vector<int32_t> codes;
    // This kind wraps the usual script kind. Each servant it makes runs the script's servant first
    // and then notes the code left in the stream. codes is declared before the server, so it is
    // still there while the server ends.
    const zepd::Kind watched = [&codes, script = zepd::new_script_kind()](auto&... of) -> zepd::Servant {
        return [&codes, servant = script(of...)](ZepCall& call) {
            servant(call);
            codes.push_back(call.stream->code);
        };
    };
    const zepd::Server server(configuration("", "watched"), {{"watched", watched}});
    const AnyObject counter = counter_at(server.location());
    EXPECT_EQ(counter.call<int32_t>("divide__LL", 1), 1);
    EXPECT_RAISES(counter.call<int32_t>("divide__LL", 0), "CORBA::UNKNOWN");
    EXPECT_EQ(codes, (std::vector<int32_t>{ZEP_OK, ZEP_USER_EXCEPTION}));
}

// The new add has no total: add(2) gives 200 here, while the old class gives 2 and then 4.
constexpr char CHANGED[] = R"(global type n_counter from nonvisualobject
end type
public function long add (long more); return more * 100
end function
)";

TEST_F(Hosting, OnlyNewInstancesHaveTheClassOfAReplacedLibrary) {
    const zepd::Server server(configuration());
    const AnyObject old = counter_at(server.location());
    EXPECT_EQ(old.call<int32_t>("add__LL", 2), 2);
    const int64_t built = group(u"n_counter")->modified_time;
    // A second compile may fall within the same unit of time as the first and leave modified_time
    // as it was. It is repeated until the time differs, so that the change can be noticed.
    EXPECT_TRUE(eventually([&] {
        return try_compile({{u"n_counter.udo", CHANGED}}) && group(u"n_counter")->modified_time != built;
    }));
    EXPECT_EQ(counter_at(server.location()).call<int32_t>("add__LL", 2), 200);
    // The old instance keeps its class and its total, so 2 + 2 gives 4 and not 200.
    EXPECT_EQ(old.call<int32_t>("add__LL", 2), 4);
}

// The library comes from elsewhere, so nobody has told the server's sessions.
TEST_F(Hosting, ANewInstanceHasTheClassOfALibraryFromAnotherProcess) {
    const zepd::Server server(configuration("kx.live_edit=true"));
    const AnyObject old = counter_at(server.location());
    EXPECT_EQ(old.call<int32_t>("add__LL", 2), 2);

    // The changed class is built into a library of its own, by a build session apart from the
    // test's.
    const LibraryFile other;
    const char16_t* const path = other.path();
    COB_THIS* const build = ob_open_build_session();
    ob_set_liblist(build, &path, 1, false);
    EXPECT_TRUE(
        ob_compile_sources(build, path, std::vector<OB_ENTRY_SOURCE>{{u"n_counter.udo", crlf(CHANGED)}}));
    ob_close_build_session(build);
    // The build session had a context of its own on this thread, so the test's context is added
    // again after it.
    rt_add_task(ctx);
    // The rename puts the finished file in place in one step, so the server can't open one that is
    // half written. It throws if the two paths are on different file systems.
    std::filesystem::rename(shr_to_utf8(path), shr_to_utf8(library()));

    EXPECT_EQ(counter_at(server.location()).call<int32_t>("add__LL", 2), 200);
    EXPECT_EQ(old.call<int32_t>("add__LL", 2), 4);
}

TEST_F(Hosting, AFatalErrorRollsBackAndEndsTheServerAsItIsSet) {
    // With "Continue" the server lives on and can still answer with an exception. With the other
    // two the caller just loses its connection, and the exit code 2 tells a restart from a plain
    // end.
    const struct {
        const char *policy, *raised, *line;
        int exit_code;
    } CASES[] = {{"Continue", "CORBA::INTERNAL", "Transaction Rollbacked.", 0},
                 {"Restart", "CORBA::COMM_FAILURE", "Zephra Restarted.", 2},
                 {"other", "CORBA::COMM_FAILURE", "Zephra Terminated.", 0}};
    for (const auto& [policy, raised, line, exit_code] : CASES) {
        const auto [code, log] =
            run_server({std::string("KXOnFatalError=") + policy}, "kx.debug=true fatal=before", raised);
        EXPECT_EQ(code, exit_code) << log;
        EXPECT_TRUE(has(log, "Fatal Error Occurs when try to activate KX Component shop/counter.")) << log;
        EXPECT_TRUE(has(log, ROLLED_BACK) && has(log, line)) << log;
    }
}

TEST_F(Hosting, TheEnvironmentTellsTheDeploymentTheRollbackAndTheDetails) {
    // The path is made of the ZEPHRA folder, the component's name and a C with its cookie, here 7.
    const std::string folder = "root/Repository/Component/shop/counter/C7";
    std::filesystem::create_directories(folder);
    std::filesystem::copy(library(), folder + "/deployed.kxl");
    const auto [code, log] = run_server({"ZEPHRA=root", "KXRollbackOnRTError=No", "ZEP_LOGFILE="},
                                        "kx.librarylist=;$deployed.kxl kx.cookie=7", "CORBA::UNKNOWN");
    EXPECT_EQ(code, 0) << log;
    EXPECT_TRUE(has(log, "CKX_Object::invoke: method invocation for divide__LL")) << log;
    // The runtime error is logged, but with KXRollbackOnRTError=No it must leave the transaction
    // as it is.
    EXPECT_TRUE(has(log, "Runtime Error in KX Component: ") && !has(log, ROLLED_BACK)) << log;
}

} // namespace
