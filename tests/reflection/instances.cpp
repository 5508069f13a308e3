// Outside code that drives script objects through native sessions.
#include "classes/queries/obclassinfo.h"
#include "client.h"
#include "core/context/kxthread.h"
#include "groups/loading/obcollect.h"
#include "h/obhost.h"

namespace {

using Kind = KXIValueKind;
constexpr KXRESULT FAIL = KXRESULT_FAIL;

// The tests rely on the values set here. width starts at 3 and day at the leap day 2024-02-29.
// partner is never set by the script itself, so it is no valid object until a test gives it one.
// mood starts as eager!, which suits() asks for. area has no storage of its own: set_area turns it
// into a width and get_area squares that again.
constexpr char WORKER[] = R"(global type n_worker from nonvisualobject
end type
type variables
long width = 3
date day = 2024-02-29
n_worker partner
e_mood mood = eager!
private long secret
indirect long area {set_area, get_area}
end variables
public function long get_area (); return width * width
end function
public subroutine set_area (long value); width = Sqrt(value)
end subroutine
public function long divide (long a, long b); return a / b
end function
public subroutine shout (ref string text, string mark); text = Upper(text) + mark
end subroutine
public subroutine weigh (ref dec parts[], ref dec total); parts[1] = 2.5
total = parts[1]
end subroutine
public function string day_text (); return String(day, "yyyy-mm-dd")
end function
public function long partner_width (); return partner.width
end function
public function boolean suits (e_mood m, n_worker other); return m = eager! and not IsValid(other)
end function
public function long total (long numbers[]); return numbers[1] + numbers[2]
end function
public function boolean peek (); return FileExists("anything")
end function
public function resultset rows ();
datastore store
resultset made
store = create datastore
store.dataobject = "sort_expr"
store.InsertRow(0)
store.GenerateResultSet(made)
return made
end function
private subroutine hide ();
end subroutine
public subroutine refuse (); n_refusal e
e = create n_refusal
e.SetMessage("the stock is empty")
throw e
end subroutine
)";

// The constructor fails twice. It catches the division error itself, and then refuse() throws an
// n_refusal that nothing here catches. Only the second may reach the native caller.
constexpr char FAILING[] = R"(global type n_failing from nonvisualobject
end type
event constructor; n_worker w
w = create n_worker
try
    w.divide(1, 0)
catch (dividebyzeroerror e)
    w.refuse()
end try
end event
)";

// Each test starts with a session over four script sources and one n_worker made in it. Tests
// reach the worker through property() and invoke(). The latter leaves its outcome in result and
// failing_argument, so these must be read before the next call.
class NativeInstances : public NativeClient {
protected:
    NativeInstances() {
        open({{u"e_mood.str", "global type e_mood enumerated\ncalm!, eager!\nend type\n"},
              {u"n_refusal.udo", "global type n_refusal from exception\nend type\n"},
              {u"n_failing.udo", FAILING},
              {u"n_worker.udo", WORKER}});
        // create() asks the session, so this has to come after open().
        worker = create();
    }

    Counted<KXIInstance> create() const {
        return ask(session, &KXISession::CreateInstance, string(u"n_worker").get());
    }
    Counted<KXIValue> property(const char16_t* name) const {
        return ask(worker, &KXIInstance::GetPropertyByName, string(name).get());
    }
    // By value is the default, and such an argument loses its value in the call. Reuse the value
    // with a new argument, not the argument itself.
    static Counted<KXIArgument> pass(const Counted<KXIValue>& value, KXIPassing mode = KXIPassing::ByValue) {
        return make(CreateKXIArgument, value.get(), mode);
    }

    // It gives the message of the exception, and leaves the routine's value in `result`.
    std::string invoke(const char16_t* name, std::initializer_list<Counted<KXIArgument>> arguments = {}) {
        // These pointers are only borrowed. The counted arguments in the initializer list keep the
        // objects alive until the call is over. A null argument stays a null entry, so that a test
        // can pass one.
        std::vector<KXIArgument*> list;
        for (const auto& argument : arguments)
            list.push_back(argument.get());
        Counted<KXIException> exception;
        const KXRESULT outcome =
            worker->InvokeByName(string(name).get(), list.data(), list.size(), result.receive(),
                                 exception.receive(), &failing_argument);
        // The two signs of failure must agree: FAIL comes with an exception object, and 0 without
        // one.
        EXPECT_EQ(outcome, exception ? FAIL : 0);
        // The call must leave the thread with the context it had before, also when the routine
        // failed.
        EXPECT_EQ(rt_get_current_this(), ctx);
        return exception ? ask(exception, &KXIException::GetMessage) : "";
    }

    Counted<KXIInstance> worker;
    Counted<KXIValue> result;
    uint32_t failing_argument = 0;
};

TEST_F(NativeInstances, GoOnAfterAFailingRoutine) {
    EXPECT_EQ(invoke(u"divide", {pass(number(1)), pass(number(0))}), "Unexpected error executing method");
    Counted<KXIString> description;
    Counted<KXIString> source;
    // Taking the error information also removes it. The same call further down therefore finds
    // nothing, provided that the successful call between them has left none either.
    ASSERT_EQ(KXUtil_TakeErrorInfo(description.receive(), source.receive()), 0);
    EXPECT_TRUE(text_of(description).ends_with(" : 1 :")) << text_of(description);
    EXPECT_EQ(text_of(source), "Korvex Generated Component");

    worker->BeginCall();
    // The script declares the routine in small letters, so this also shows that names are found
    // whatever their case.
    EXPECT_EQ(invoke(u"Divide", {pass(number(12)), pass(number(4))}), "");
    worker->EndCall();
    EXPECT_EQ(ask(result, &KXIValue::GetLong), 3);
    EXPECT_EQ(KXUtil_TakeErrorInfo(description.receive(), source.receive()), FAIL);
    // Neither the routine that was broken off nor the one that returned may leave a level on the
    // call stack.
    EXPECT_EQ(ask(session, &KXISession::GetRuntimeContext)->call_depth, 0u);
}

TEST_F(NativeInstances, PassOnWhatScriptsThrow) {
    // The exception object has only the general message. What the script said is found in the
    // error information.
    EXPECT_EQ(invoke(u"refuse"), "Unexpected error executing method");
    Counted<KXIString> description, source;
    ASSERT_EQ(KXUtil_TakeErrorInfo(description.receive(), source.receive()), 0);
    EXPECT_TRUE(text_of(description).starts_with("n_refusal: the stock is empty ")) << text_of(description);

    Counted<KXIInstance> failed;
    EXPECT_LT(session->CreateInstance(string(u"n_failing").get(), failed.receive()), 0);
    EXPECT_FALSE(failed);
    // The text must be that of n_refusal and not of the division by zero, which the constructor
    // had caught before.
    ASSERT_EQ(KXUtil_TakeErrorInfo(description.receive(), source.receive()), 0);
    EXPECT_TRUE(text_of(description).starts_with("n_refusal: the stock is empty ")) << text_of(description);
}

TEST_F(NativeInstances, TellWhyARoutineCannotBeCalled) {
    EXPECT_EQ(invoke(nullptr), "Badly formed member name value");
    // hide exists but is private, and is reported just as a name that does not exist.
    EXPECT_EQ(invoke(u"hide"), "No method for member name");
    EXPECT_EQ(invoke(u"divide", {pass(number(1))}), "No matching method");
    // Three arguments are one too many for divide, yet the answer is not that no method matches.
    // The arguments are converted first, and failing_argument names number 2, counted from 0,
    // which is the null one.
    EXPECT_EQ(invoke(u"divide", {pass(text(u"a")), pass(number(1), KXIPassing::ByReference), nullptr}),
              "Argument conversion failed");
    EXPECT_EQ(failing_argument, 2u);
}

TEST_F(NativeInstances, ChangeReferencesAndConsumeValues) {
    const auto word = text(u"hello");
    const auto mark = pass(text(u"!"));
    EXPECT_EQ(invoke(u"shout", {pass(word, KXIPassing::ByReference), mark}), "");
    // shout is a subroutine, so there is no value to receive.
    EXPECT_FALSE(result);
    // The routine wrote Upper("hello") + "!" into the caller's own value, as it was passed by
    // reference.
    EXPECT_EQ(ask(word, &KXIValue::GetString), "HELLO!");
    // An argument passed by value is used up: its value is null after the call.
    EXPECT_TRUE(ask(ask(mark, &KXIArgument::GetValue), &KXIValue::IsNull));

    const auto bounds = make(CreateKXIArrayBoundsList);
    bounds->Add(make(CreateKXIArrayBounds, 1, 2, session.get()).get());
    const auto parts = value(Kind::Array);
    const auto total = value(Kind::Decimal);
    parts->SetArray(make(CreateKXIUnboundedArray, bounds.get(), Kind::Decimal, session.get()).get());
    EXPECT_EQ(invoke(u"weigh", {pass(parts, KXIPassing::ByReference), pass(total, KXIPassing::ByReference)}),
              "");
    // weigh writes 2.5 into the first item and copies it from there to total, so this covers both
    // references at once.
    EXPECT_EQ(ask(ask(total, &KXIValue::GetDecimal), &KXIDecimal::GetDouble), 2.5);

    const auto array = make(CreateKXIUnboundedArray, bounds.get(), Kind::Long, session.get());
    // The items become 10 and 20, and total() adds them up to 30. They are set before SetArray,
    // because a value keeps a copy of the array and would miss later changes.
    for (const int32_t index : {1, 2})
        array->SetItem(&index, 1, number(10 * index).get());
    const auto numbers = value(Kind::Array);
    numbers->SetArray(array.get());
    EXPECT_EQ(invoke(u"total", {pass(numbers)}), "");
    EXPECT_EQ(ask(result, &KXIValue::GetLong), 30);
}

TEST_F(NativeInstances, HavePublicVariablesAsProperties) {
    const auto name = string(u"width");
    // The same name is asked for three times, and each place must get its id, up to the last.
    KXIString* const names[] = {name.get(), name.get(), name.get()};
    uint32_t ids[3];
    ASSERT_EQ(worker->GetIdsOfNames(names, 3, ids), 0);
    EXPECT_EQ(ids[2], 4u);
    EXPECT_EQ(worker->SetPropertyById(ids[0], number(8).get()), 0);
    // A text does not fit a long. The next line shows that the refused value has left the 8 in
    // place.
    EXPECT_EQ(worker->SetPropertyById(ids[0], text(u"wide").get()), FAIL);
    EXPECT_EQ(ask(property(u"width"), &KXIValue::GetLong), 8);
    EXPECT_EQ(worker->SetPropertyByName(string(u"secret").get(), number(1).get()), FAIL);
}

TEST_F(NativeInstances, AreReachedByIdsAndThroughFunctions) {
    const auto id_of = [&](const char16_t* name) {
        const auto text = string(name);
        KXIString* const names[] = {text.get()};
        uint32_t id = 0;
        EXPECT_EQ(worker->GetIdsOfNames(names, 1, &id), 0);
        return id;
    };
    // Setting area runs set_area, which stores Sqrt(49) = 7 in width. With 16, width becomes 4,
    // and reading area gives 4 * 4 = 16 again.
    EXPECT_EQ(worker->SetPropertyByName(string(u"area").get(), number(49).get()), 0);
    EXPECT_EQ(ask(ask(worker, &KXIInstance::GetPropertyById, id_of(u"width")), &KXIValue::GetLong), 7);
    EXPECT_EQ(worker->SetPropertyById(id_of(u"area"), number(16).get()), 0);
    EXPECT_EQ(ask(property(u"area"), &KXIValue::GetLong), 16);

    const auto dividend = pass(number(12)), divisor = pass(number(4));
    // The array holds bare pointers, so dividend and divisor must live until the call has
    // returned.
    KXIArgument* const arguments[] = {dividend.get(), divisor.get()};
    Counted<KXIException> exception;
    EXPECT_EQ(worker->InvokeById(id_of(u"divide"), arguments, 2, result.receive(), exception.receive(),
                                 &failing_argument),
              0);
    EXPECT_EQ(ask(result, &KXIValue::GetLong), 3);
    // An empty call may have a null argument list, and the place for the failing argument may be
    // null too.
    EXPECT_EQ(worker->InvokeById(999, nullptr, 0, result.receive(), exception.receive(), nullptr), FAIL);
    EXPECT_EQ(ask(ask(exception, &KXIException::Copy), &KXIException::GetMessage),
              "No method for the member id");

    const auto copy = ask(worker, &KXIInstance::Copy);
    OB_OBJECT* instance = ask(kxi_query<KXIInstanceRuntime>(copy.get()), &KXIInstanceRuntime::GetInstance);
    const auto runtime = kxi_query<KXIInstanceRuntime>(worker.get());
    // Copying an instance makes a second handle to the same script object, not a second object.
    // Null is answered with false.
    EXPECT_TRUE(ask(runtime, &KXIInstanceRuntime::IsSameInstance, instance));
    EXPECT_FALSE(ask(runtime, &KXIInstanceRuntime::IsSameInstance, nullptr));
}

TEST_F(NativeInstances, GiveAndTakeDatesUnchanged) {
    const auto day = ask(property(u"day"), &KXIValue::GetDate);
    EXPECT_EQ(ask(day, &KXIDate::GetYear), 2024);
    EXPECT_EQ(ask(day, &KXIDate::GetMonth), 2u);
    const auto carrier = value(Kind::Date);
    // The day after 2024-02-29 is 2024-03-01. The script writes it out itself, which shows that
    // the date arrived there whole.
    carrier->SetDate(ask(day, &KXIDate::RelativeDate, 1).get());
    worker->SetPropertyByName(string(u"day").get(), carrier.get());
    invoke(u"day_text");
    EXPECT_EQ(ask(result, &KXIValue::GetString), "2024-03-01");
}

TEST_F(NativeInstances, StandForTheScriptsOwnObjects) {
    const auto carrier = value(Kind::Object);
    ASSERT_EQ(carrier->SetObject(create().get()), 0);
    ASSERT_EQ(worker->SetPropertyByName(string(u"partner").get(), carrier.get()), 0);
    // From here on only the script variable partner holds the object, and the collection must not
    // take it away.
    carrier->SetToNull(1);
    ob_run_garbage_collection(ask(session, &KXISession::GetRuntimeContext), 1);
    // The width is set through a new handle and read by the script. The 9 arrives only if both
    // mean the same object.
    ask(property(u"partner"), &KXIValue::GetObject)
        ->SetPropertyByName(string(u"width").get(), number(9).get());
    invoke(u"partner_width");
    EXPECT_EQ(ask(result, &KXIValue::GetLong), 9);

    // An object belongs to the session that made it, and a value of another session refuses it.
    const auto stranger = ask(new_session(), &KXISession::CreateInstance, string(u"n_worker").get());
    EXPECT_EQ(carrier->SetObject(stranger.get()), FAIL);
    KXIInstance* none;
    EXPECT_EQ(session->CreateInstance(string(u"n_nothing").get(), &none), FAIL);
}

TEST_F(NativeInstances, OfAResultSetGiveARecordSet) {
    EXPECT_EQ(invoke(u"rows"), "");
    void* records = nullptr;
    EXPECT_LT(worker->QueryInterface(IID_KXIRecordsetDispatch, &records), 0);
    const auto rows = ask(result, &KXIValue::GetObject);
    EXPECT_LT(rows->QueryInterface(IID_KXIRecordsetDispatch, nullptr), 0);
    ASSERT_EQ(rows->QueryInterface(IID_KXIRecordsetDispatch, &records), 0);
    // QueryInterface gives a counted reference in a plain pointer, so it has to be released by
    // hand.
    static_cast<KX_UNKNOWN*>(records)->Release();
}

TEST_F(NativeInstances, OfAProtectedSessionCannotReachOutside) {
    // The same routine runs before and after the option is set, so its later failure comes from
    // the option and not from the script.
    EXPECT_EQ(invoke(u"peek"), "");
    const auto security = kxi_query<KXISessionSecurity>(session.get());
    EXPECT_EQ(security->SetOption(7, 1), FAIL);
    EXPECT_EQ(security->SetOption(2, 1), 0);
    EXPECT_TRUE(ask(security, &KXISessionSecurity::IsOptionSet, 2));
    EXPECT_EQ(invoke(u"peek"), "Unexpected error executing method");
}

TEST_F(NativeInstances, TakeBackWhatOnlyItsTypeTells) {
    // suits() is true only if mood arrives as eager! and partner as an object that is not valid.
    EXPECT_EQ(invoke(u"suits", {pass(property(u"mood")), pass(property(u"partner"))}), "");
    EXPECT_TRUE(ask(result, &KXIValue::GetBoolean));
    for (const char16_t* name : {u"mood", u"partner"})
        EXPECT_EQ(worker->SetPropertyByName(string(name).get(), property(name).get()), 0);
    // The value of an enumeration keeps its type and is not taken for a long.
    EXPECT_EQ(worker->SetPropertyByName(string(u"width").get(), property(u"mood").get()), FAIL);
}

TEST_F(NativeInstances, GetTheServicesOfTheirHost) {
    OB_ICONTEXT* const provider = ob_create_default_context();
    const auto host = kxi_query<KXIContext>(make(CreateKXIContextRuntime, provider).get());
    // The host object must hold its own reference by now, as it goes on using the provider after
    // this.
    provider->Release();
    session = make(CreateKXISessionEx, nullptr, string(library()).get(), 1, host.get());
    // The old worker belongs to the session that was just replaced, so a new one is needed to see
    // the new host.
    worker = create();
    const auto own = ask(worker, &KXIInstance::GetContext);
    const auto service =
        ask(own, &KXIContext::GetContextObject, session.get(), string(u"Keyword").get(), worker.get());
    OB_OBJECT* instance = ask(kxi_query<KXIInstanceRuntime>(service.get()), &KXIInstanceRuntime::GetInstance);
    EXPECT_EQ(ob_get_obinst_class_name(ask(session, &KXISession::GetRuntimeContext), instance),
              std::u16string(u"contextkeyword"));
    KXIInstance* none;
    EXPECT_EQ(own->GetContextObject(session.get(), string(u"nothing").get(), worker.get(), &none), FAIL);
    // On failure the pointer is set to null, although it came in without a value.
    EXPECT_EQ(none, nullptr);
}

TEST_F(NativeInstances, KeepTheirSessionAlive) {
    session = nullptr;
    // The test has given up its session, so the worker's own hold on it must be enough to read the
    // 3.
    EXPECT_EQ(ask(property(u"width"), &KXIValue::GetLong), 3);
    worker = nullptr;
    EXPECT_EQ(rt_get_current_this(), ctx);
}

} // namespace
