// Clients drive scripts: native ones, and scripts of the same thread.
#include "api/kxcontainers.h"
#include "api/kxhosts.h"
#include "classes/instances/obobjloc.h"
#include "core/context/obowned.h"
#include "ole/client/kxroidsp.h"
#include "ole/floor/kxoledata.h"
#include "ole/server/kxolehost.h"
#include "ole/server/kxoleinbound.h"
#include "os/os_file.h"
#include "support/automation_client.h"
#include "support/ole_classes.h"
#include "support/script_caller.h"
#include "support/working_folder.h"

namespace {

// The script class that the tests below serve to clients. Its members each pose a case: constants
// that can't be written, a bounded and an unbounded array, a variable that outsiders may only
// read, a private one, a property kept by two functions, and overloads of which one is private.
// Two marks show what ran inside an instance: component_activate sets calls to 100, and the
// destructor creates the file "ended" in the current folder. Tests look for that file to learn
// that an instance was really destroyed, so it has to be absent beforehand.
constexpr char CALCULATOR[] = R"(global type n_calc from nonvisualobject
event component_activate kxm_component_activate
event component_canbepooled kxm_component_canbepooled
end type
type variables
constant long LIMIT = 12
constant string UNIT = "cm"
long items[3] = {10, 20, 30}
long grid[2, 3]
string names[]
date day
protectedwrite long calls
private long secret
indirect long twice {set_twice, get_twice}
end variables
public function double divide (double a, double b);
calls ++
return a / b
end function
public subroutine grow (ref long n, ref long list[], double by, string text);
n += Len(text)
list[UpperBound(list) + 1] = by * 2
end subroutine
public function double invert (double a);
return divide(1, a)
end function
public subroutine shift (ref date day, ref any loose, ref n_calc calculator, ref long counts[2]);
day = RelativeDate(day, 1)
loose = 3
calculator = create n_calc
counts[2] = 9
end subroutine
public subroutine set_twice (long n);
secret = n
end subroutine
public function long get_twice ();
return 2 * secret
end function
public function long size (blob bytes);
return Len(bytes)
end function
public function string kind (long n);
return "long"
end function
public function string kind (string text);
return "string"
end function
private function string kind (boolean truth);
return "private"
end function
public function n_calc self ();
return this
end function
public function string whose (korvobject other);
if other = this then return "mine"
return other.ClassName()
end function
public subroutine quit ();
destroy this
end subroutine
event component_activate;
calls = 100
end event
event component_canbepooled;
return 1
end event
event destructor;
int file
file = FileOpen("ended", LineMode!, Write!)
FileClose(file)
end event
)";
// The constructor divides by a variable that still holds 0, so an instance can't be made although
// the class itself compiles.
constexpr char BROKEN[] = "global type n_broken from nonvisualobject\nend type\n"
                          "event constructor;\nlong zero\nzero = 1 / zero\nend event\n";

constexpr char16_t CLASS_ID[] = u"{7E570002-0000-0000-0000-000000000000}";
constexpr char16_t LIBRARY_ID[] = u"{7E570003-0000-0000-0000-000000000000}";

// A fixture whose classes are compiled, registered and reached through COM within one process.
// Tests call prepare() first, since nothing is registered before it.
class Server : public ScriptCaller {
protected:
    // Instances that are left write into the folder as they end.
    ~Server() override { end(); }

    // Takes the whole way of a registration: compile the classes, let a session write a .reg file
    // for n_calc, import that file. Afterwards create(u"Test.Calc") finds the class. The scripts
    // passed in are those that call(0), call(1) and so on run later. A failed ASSERT here leaves
    // only this method, and the test goes on without a registered class.
    void prepare(const std::vector<std::string>& scripts = {}) {
        ASSERT_TRUE(register_ole_classes());
        compile_scripts(scripts, {{u"n_calc.udo", CALCULATOR}, {u"n_broken.udo", BROKEN}});
        // The description holds a quote and a backslash because both have a meaning in a .reg
        // file. They come back unchanged only if writer and importer agree on the escaping.
        const Counted session = open_session();
        ASSERT_EQ(use(session, u"GenerateRegFile",
                      {text(CLASS_ID), text(u"n_calc"), text(u"Test.Calc"), com_variant(1), com_variant(0),
                       text(u"A \"quoted\\ one"), text(u"calc.reg")}),
                  "0");
        ASSERT_EQ(com_import_registration(u"calc.reg"), S_OK);
    }

    // Puts 300 empty entries before the real library path, so the session has to pass over them to
    // find a class. It reports with EXPECT because an ASSERT can't be used in a function that
    // returns a value.
    Counted<IDispatch> open_session() {
        const Counted session = create(u"Korvex.Application");
        EXPECT_EQ(put(session, u"LibraryList", {text(std::u16string(300, u';') + library())}), "");
        return session;
    }

    // Members are destroyed after the destructor's body but before the base class. The folder
    // would thus be gone if the instances were left for the base to end, which is why the body
    // does it.
    const WorkingFolder folder;
};

TEST_F(Server, ServesARegisteredClassAndGoesWithIt) {
    prepare();
    // The version 1 given to GenerateRegFile becomes the suffix of the name.
    EXPECT_EQ(com_registry_text(u"Test.Calc.1"), u"A \"quoted\\ one");
    Counted calc = create(u"Test.Calc");
    ASSERT_TRUE(calc);
    // Serving an object enters another runtime. The caller's own context has to be the current one
    // again after the call, and also after the release at the end.
    EXPECT_EQ(rt_get_current_this(), ctx);
    // The capitals show that member names are matched without regard to case. The index counts
    // from 1 as in the script, so 2 gives the second of 10, 20, 30.
    EXPECT_EQ(use(calc, u"ITEMS", {com_variant(2)}), "20");

    // Arguments by reference are written back in the caller's own types. The number becomes 5 +
    // Len("x") = 6. The list is an array of two 16-bit values counted from 1, while the script
    // works with longs; the script appends 2.5 * 2 = 5 as element 3, so the caller's array grows
    // to three and still holds 16-bit values. The accessor counts from 0, hence offset 2 for the
    // third element.
    int32_t number = 5;
    const ComBounds bounds[] = {{2, 1}};
    ComValue list(com_variant(com_array_make(VT_I2, bounds)));
    EXPECT_EQ(use(calc, u"grow",
                  {com_variant_reference(VT_I4, &number), com_variant_reference(list.type, &list.array),
                   com_variant(2.5), text(u"x")}),
              "");
    EXPECT_EQ(number, 6);
    EXPECT_EQ(com_array_bounds(list.array)[0], (ComBounds{3, 1}));
    EXPECT_EQ(com_variant_value(com_array_element(list.array, 2)).i2, 5);

    // An error inside the script reaches the client as a failure code together with an error
    // object that names its source. The next division shows that the instance is still usable
    // after it.
    EXPECT_EQ(use(calc, u"divide", {com_variant(1), com_variant(0)}), "80040201");
    ComOwnedText source;
    com_take_error()->GetSource(source.receive());
    EXPECT_EQ(source.view(), u"Korvex.Automation");
    EXPECT_EQ(use(calc, u"divide", {com_variant(1), com_variant(4)}), "0.25");

    EXPECT_TRUE(com_query<ISupportErrorInfo>(calc.get()));
    // Holds the session by a reference of its own, so that it can still be asked for its context
    // once the object is gone.
    const Counted runtime(ob_get_local_session(
        static_cast<OB_OBJECT_SYSTEM*>(com_query<KXOLEINBOUND>(calc.get())->GetInstance())->session));
    EXPECT_FALSE(KXOLE_GetApplicationData()->CanUnloadNow());
    // Drops the client's last reference. That has to run the script's destructor, take the context
    // from the session and let the server be unloaded, all before the next line.
    calc = nullptr;
    EXPECT_TRUE(std::filesystem::exists("ended"));
    EXPECT_EQ(runtime->getContext(), nullptr);
    EXPECT_TRUE(KXOLE_GetApplicationData()->CanUnloadNow());
    EXPECT_EQ(rt_get_current_this(), ctx);
}

TEST_F(Server, ShowsPublicMembersAlone) {
    prepare();
    const Counted calc = create(u"Test.Calc");
    const ComBounds bounds[] = {{4, 0}};
    const ComVariant one = com_variant(1), two = com_variant(2), three = com_variant(3);
    // The entries of a braced list are evaluated from first to last, so the order matters: grid is
    // written before it is read, names(2) fails until an assignment makes the element, and quit
    // destroys the object so that the call after it finds nothing. The indexes of grid are given
    // in reverse of the declaration [2, 3]: 3, 2 reaches the element and 2, 3 is out of bounds.
    // The day 2.5 counts from 1899-12-30, which gives 1900-01-01 once the time is cut off. A
    // boolean fits only the private overload of kind, and that one stays hidden.
    const std::pair<std::string, const char*> outcomes[] = {
        {use(calc, u"limit") + use(calc, u"unit"), "12cm"},
        {put(calc, u"limit", {one}), "80020003"},
        {put(calc, u"calls", {one}), "80020003"},
        {use(calc, u"secret"), "80020003"},
        {put(calc, u"grid", {three, two, text(u"7")}), ""},
        {use(calc, u"grid", {three, two}), "7"},
        {use(calc, u"grid", {two, three}), "8002000B"},
        {use(calc, u"grid", {one}), "8002000E"},
        {use(calc, u"items", {text(u"x")}), "80020005"},
        {use(calc, u"calls", {one}), "exception 1005"},
        {use(calc, u"names", {two}), "8002000B"},
        {put(calc, u"names", {two, text(u"b")}), ""},
        {use(calc, u"names", {two}), "b"},
        {put(calc, u"day", {com_variant(2.5)}), ""},
        {use(calc, u"day").substr(0, 10), "1900-01-01"},
        {put(calc, u"day", {text(u"never")}), "exception 1008"},
        {use(calc, u"divide", {one}), "exception 1007"},
        {use(calc, u"divide", {one, text(u"x")}), "exception 1007"},
        {use(calc, u"divide", {one, {.type = VT_NULL, .ui8 = 0}}), "?"},
        {use(calc, u"kind", {one}) + use(calc, u"kind", {text(u"")}), "longstring"},
        {use(calc, u"kind", {com_variant_bool(true)}), "exception 1007"},
        {use(calc, u"size", {ComValue(com_variant(com_array_make(VT_UI1, bounds)))}), "4"},
        {use(calc, u"quit"), ""},
        {use(calc, u"calls"), "80040005"},
    };
    // The printed position counts from 0 and tells which entry of the table failed.
    for (size_t at = 0; at < std::size(outcomes); ++at)
        EXPECT_EQ(outcomes[at].first, outcomes[at].second) << at;
}

TEST_F(Server, IsDrivenByAScriptOfTheSameThread) {
    // Each script starts with these three lines, so lines reported by errors count from here.
    const std::string connect = "oleobject o\no = create oleobject\no.ConnectToNewObject('Test.Calc')\n";
    prepare({
        connect +
            "long n = 1, list[] = {7}\no.grow(ref n, ref list, 2.5, 'x')\nreturn {o.items[2], n, list[2]}",
        connect + "try\no.divide(1, 0)\ncatch (OLERuntimeError e)\n"
                  "return {String(e.Line), e.Source, String(o.divide(1, 4))}\nend try",
        connect + "oleobject other\nother = create oleobject\nother.ConnectToNewObject('Test.Calc')\n"
                  "return {String(o.whose(o.self())), String(o.whose(other))}",
        connect + "oleobject between\nbetween = create oleobject\nbetween.ConnectToNewObject('Test.Server')\n"
                  "try\nbetween.CallBack(o, 'invert', 0)\ncatch (OLERuntimeError e)\n"
                  "return String(e.Line) + String(between.CallBack(o, 'kind', 1))\nend try",
        connect + "oleobject mine\nlong counts[2]\ndate day = 2004-02-01\nany loose = 1\nmine = o.self()\n"
                  "o.shift(ref day, ref loose, ref mine, ref counts)\no.Twice = 4\n"
                  "return {String(day, 'd'), String(loose), String(mine.limit), String(counts[2]), "
                  "String(o.Twice)}",
    });
    // The script's n is 1 + Len('x') = 2, and the list {7} gets 2.5 * 2 = 5 as its second element.
    EXPECT_EQ(call(0), "{20 2 5}");
    // The expected line is one more than the place in the script's text: the failing call is its
    // fifth line and is reported as 6.
    EXPECT_EQ(call(1), R"({"6" "Korvex.Automation" "0.25"})");
    // An object that goes out through self() and comes back as an argument must be recognised as
    // the same instance. A second instance arrives as a foreign object, whose class name is
    // oleobject.
    EXPECT_EQ(call(2), R"({"mine" "oleobject"})");
    // Here the call passes through another server, which calls back into the object. The error of
    // divide(1, 0) inside invert survives both crossings and is reported for the script's own
    // line, the eighth of the text, as 9. The callback after it still works.
    EXPECT_EQ(call(3), "\"9long\"");
    // The day 2004-02-01 moves on by one, mine is replaced by a new calculator whose limit is
    // read, and Twice stores 4 but is read as 2 * 4 = 8.
    EXPECT_EQ(call(4), R"({"2" "3" "12" "9" "8"})");
    // The scripts never disconnect, so this holds only if ending them releases the objects they
    // were connected to.
    EXPECT_TRUE(KXOLE_GetApplicationData()->CanUnloadNow());
}

TEST_F(Server, HasASessionThatMakesObjects) {
    prepare();
    const Counted session = open_session();
    ComValue object;
    // An unknown class isn't a failure of the call: it succeeds and gives no object. A class whose
    // constructor fails does give an error, as the next call shows.
    EXPECT_EQ(com_call(session.get(), u"CreateObject", USE, {text(u"n_none")}, &object), S_OK);
    EXPECT_EQ(object.dispatch, nullptr);
    EXPECT_EQ(use(session, u"CreateObject", {text(u"n_broken")}), "80040201");
    EXPECT_EQ(com_call(session.get(), u"CreateObject", USE, {text(u"n_calc")}, &object), S_OK);
    EXPECT_TRUE(use(session, u"LibraryList").ends_with(";" + shr_to_utf8(library())));
    EXPECT_EQ(put(session, u"MachineCode", {com_variant(1)}), "");
    EXPECT_EQ(use(session, u"MachineCode"), "1");

    // Activate runs the script's component_activate, visible in calls, and CanBePooled hands on
    // what component_canbepooled returns.
    const auto control = com_query<IObjectControl>(object.dispatch);
    EXPECT_EQ(control->Activate(), S_OK);
    EXPECT_EQ(use(object.dispatch, u"calls"), "100");
    control->Deactivate();
    EXPECT_EQ(control->CanBePooled(), 1);

    // A caller may pass null references for the parts it doesn't want. They have to be skipped
    // while the build is still filled in.
    int32_t build = 0;
    const ComVariant nowhere = com_variant_reference(VT_I4, nullptr);
    use(session, u"GetVersionInfo",
        {nowhere, nowhere, nowhere, com_variant_reference(VT_I4, &build), nowhere});
    EXPECT_EQ(build, 4035);
    // The new id is written over the referenced text and has to parse as a GUID.
    ComValue id = text(u"");
    EXPECT_EQ(use(session, u"GenerateGUID", {com_variant_reference(VT_BSTR, &id.text)}), "0");
    EXPECT_TRUE(com_guid_from_text(id.text));
}

TEST_F(Server, WritesNoFileThatATextCouldAddKeysTo) {
    prepare();
    // Each of these would change the structure of a .reg file: a bracket ends the key's name
    // early, a backslash makes a subkey of it, and a line break lets the description start a key
    // of its own. The call refuses them before a file exists.
    for (const auto& [prog_id, description] : {std::pair{u"A]", u""}, {u"A\\B", u""}, {u"A", u"x\n[HKEY_X]"}})
        EXPECT_EQ(use(open_session(), u"GenerateRegFile",
                      {text(CLASS_ID), text(u"n"), text(prog_id), com_variant(1), com_variant(0),
                       text(description), text(u"bad.reg")}),
                  "-1");
    EXPECT_FALSE(std::filesystem::exists("bad.reg"));
    // The length is given because the expected text contains zeros. It is the byte order mark FF
    // FE and then "Wi" in UTF-16, low byte first.
    EXPECT_EQ(os_file_head("calc.reg", 6), std::string("\xFF\xFEW\0i\0", 6));
}

TEST_F(Server, DescribesAClassByTheIdsThatItAnswersTo) {
    prepare();
    // Only the class name and the registration file vary, so each refused call differs from the
    // successful one in a single argument.
    const auto generate = [&](const char16_t* name, const char16_t* registration) {
        return use(open_session(), u"GenerateTypeLib",
                   {text(CLASS_ID), text(name), text(u""), com_variant(0), com_variant(1), com_variant(0),
                    text(u"Sums"), com_variant(0), text(u""), text(LIBRARY_ID), text(u"T:\\calc.tlb"),
                    text(registration)});
    };
    EXPECT_EQ(generate(u"n_none", u"calc.reg"), "-14");
    EXPECT_EQ(generate(u"n_calc", u""), "-36");
    EXPECT_EQ(generate(u"n_calc", u"calc.reg"), "0");
    // The object can give type information only after the type library has been registered, so
    // this import comes before the object is created.
    ASSERT_EQ(com_import_registration(u"calc.reg"), S_OK);

    const Counted calc = create(u"Test.Calc");
    Counted<ITypeInfo> type;
    ASSERT_EQ(calc->GetTypeInfo(0, 0, type.receive()), S_OK);
    // Declared outside the loop because the last answer is used after it. That is the id of kind,
    // so kind has to stay the last name in the list.
    int32_t described, answered;
    for (const char16_t* name : {u"limit", u"grid", u"calls", u"grow", u"kind"}) {
        EXPECT_EQ(type->GetIDsOfNames(&name, 1, &described), S_OK);
        EXPECT_EQ(calc->GetIDsOfNames(IID_NULL, &name, 1, 0, &answered), S_OK);
        EXPECT_EQ(described, answered);
    }
    ComOwnedText overload;
    // Overloads can't share a name in a type library. The first one keeps it, and the next has the
    // following id and carries that id in its name.
    type->GetDocumentation(answered + 1, overload.receive(), nullptr, nullptr, nullptr);
    EXPECT_EQ(overload.view(), shr_format(u"kind@%d", answered + 1));
}

TEST_F(Server, GivesBackOnlyItsOwnUseOfTheThread) {
    prepare();
    // The runtime is counted per thread, so a new thread gives counts that nothing else has
    // touched.
    std::thread([] {
        Counted<IClassFactory> factory, again;
        Counted<KX_UNKNOWN> object;
        EXPECT_EQ(DllGetClassObject(TEST_SERVER, IClassFactory::IID, com_receive(factory)), E_FAIL);
        EXPECT_EQ(DllGetClassObject(KXOLE_PAGE_CLASS, IDispatch::IID, com_receive(factory)), E_NOINTERFACE);
        // This is the thread's own use of the runtime. It has to survive all that the factory
        // takes and gives back.
        KXROI_Init();
        DllGetClassObject(KXOLE_PAGE_CLASS, IClassFactory::IID, com_receive(factory));
        DllGetClassObject(KXOLE_PAGE_CLASS, IID_IUnknown, com_receive(again));
        EXPECT_EQ(factory, again);
        EXPECT_EQ(factory->CreateInstance(again.get(), IID_IUnknown, com_receive(object)),
                  CLASS_E_NOAGGREGATION);
        EXPECT_EQ(factory->CreateInstance(nullptr, IDispatch::IID, com_receive(object)), E_NOINTERFACE);
        // The lock adds the server's use to that of the thread, which makes 2.
        factory->LockServer(true);
        EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
        EXPECT_EQ(KXROI_GetThreadApplication()->GetRefCount(), 2);
        factory->LockServer(false);
        // Asking whether the server can go makes it give back its use. The second call has nothing
        // left to give back and mustn't take the thread's own, so the count stays at 1.
        DllCanUnloadNow();
        DllCanUnloadNow();
        EXPECT_EQ(KXROI_GetThreadApplication()->GetRefCount(), 1);
    }).join();
}

TEST_F(Server, LetsAHostReachIntoItsRuntime) {
    prepare({"oleobject o\no = create oleobject\nreturn o.ConnectToNewObject('Test.Server')"});
    const RootHolder calc(ob_create_obinst(ctx, key(u"n_calc")));
    const ComBounds two[] = {{2, 0}};
    const ComValue arguments(com_variant(com_array_make(VT_VARIANT, two)));
    // All calls share one array of two arguments, and count says how many of them are passed. The
    // result pointer may be null.
    const auto invoke = [&](const char16_t* name, bool is_event, uint32_t count, ComVariant* result) {
        return KXOLE_InvokeKXFunction(ctx, calc.get(), nullptr, is_event, text(name).text, count, arguments,
                                      result);
    };
    // The first element is the first parameter, so the call computes 3 / 2.
    ComValue result;
    *com_array_element(arguments.array, 0).variant = com_variant(3.0);
    *com_array_element(arguments.array, 1).variant = com_variant(2.0);
    EXPECT_EQ(invoke(u"divide", false, 2, &result), S_OK);
    EXPECT_EQ(result.r8, 1.5);
    EXPECT_EQ(invoke(u"constructor", true, 0, nullptr), S_OK);
    // With a count of 1 the second parameter is missing, which fails as an exception even though
    // nobody asked for a result.
    EXPECT_EQ(invoke(u"divide", false, 1, nullptr), DISP_E_EXCEPTION);

    OB_OBJECT* host;
    const Counted object = create(TEST_SERVER_NAME);
    EXPECT_EQ(KXOLE_CreateHostObject(ctx, &host, object.get()), S_OK);
    EXPECT_EQ(KXROI_ConnectedObject(ctx, host), object.get());
    KXOLE_RemoveActiveObject();
    const char16_t* names[] = {u"n_calc", DEFAULT_APPLICATION};
    EXPECT_EQ(KXOLE_ObGlobalRefInLib(ctx, library(), names, 2), 0);
    EXPECT_EQ(KXOLE_ObGlobalRefInLib(ctx, u"kxvm126.dll", names, 2), 1);
    EXPECT_EQ(KXOLE_InvokeKXTimer(ctx, nullptr, nullptr, 0), 1);

    // The request is refused, and the script can still connect afterwards.
    EXPECT_EQ(KXOLE_SetSecureMode(ctx, 1), -97);
    EXPECT_EQ(call(0), "0");
    // Sets all flags but 0x40. The script that gave 0 just before now ends with a message that
    // names ConnectToNewObject.
    ctx->service_flags = ~0x40u;
    EXPECT_NE(call(0).find("ConnectToNewObject"), std::string::npos);
    KXOLE_SetSecureMode(ctx, 0);
}

// The objects stay in an instance that is held to the end.
TEST_F(Server, IsReleasedByASessionThatEndsWhileConnected) {
    prepare();
    compile({{u"n_holder.udo",
              "global type n_holder from nonvisualobject\nend type\ntype variables\noleobject o\n"
              "end variables\nevent constructor;\no = create oleobject\n"
              "o.ConnectToNewObject('Test.Calc')\nend event\n"}});
    // The session ends in two ways: through FN_RuntimeDestroy, and by terminating only the object
    // manager, after which the log has to be destroyed by hand.
    for (const bool is_bare : {false, true}) {
        // A file left by the round before, or by anything earlier, would hide that the destructor
        // didn't run.
        std::filesystem::remove("ended");
        std::thread([&] {
            const char16_t* libraries[] = {library()};
            ShrHeap* own_heap = shr_heap_create(0);
            uint32_t ok;
            COB_THIS* own = FN_RuntimeCreate(nullptr, nullptr, libraries, 1, own_heap, 0, nullptr, &ok);
            // Fetched now because the context can't be read any more once the object manager has
            // been terminated.
            ShrLog* own_log = own->log;
            const RootHolder holder(ob_create_obinst(own, ob_class_by_name(own, u"n_holder")));
            EXPECT_EQ(KXROI_GetActiveObjectCount(), 1);
            if (is_bare) {
                ob_mgr_terminate(own);
                shr_log_destroy(own_log);
            } else {
                FN_RuntimeDestroy(own);
            }
            // The runtime was created on this heap, so the heap goes after it.
            shr_heap_destroy(own_heap);
            EXPECT_TRUE(std::filesystem::exists("ended")) << is_bare;
            // The thread must still be able to serve a new object after a session on it has ended.
            EXPECT_EQ(use(create(u"Test.Calc"), u"limit"), "12");
        }).join();
    }
}

} // namespace
