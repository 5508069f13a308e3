// What scripts can't show of a dispatcher: controls, hosts and servers that are stood in for, and result
// sets.
#include "com/com_hosting.h"
#include "com/com_records.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/client/kxroidsp.h"
#include "ole/results/kxado.h"
#include "ole/values/kxoleut.h"
#include "shr/services/shr_service.h"
#include "support/ole_classes.h"
#include "support/script_caller.h"
#include "support/working_folder.h"

namespace {

int32_t create_server(const KX_GUID& interface, void** out) {
    return com_create(TEST_SERVER, nullptr, CLSCTX_INPROC_SERVER, interface, out);
}

class Client : public ScriptCaller {
protected:
    Client() { EXPECT_TRUE(register_ole_classes()); }
    ~Client() override { ob_clear_instance_ref(ctx, &object_); }

    // The script has the variable `o`, which stays the same for the whole test.
    KXROIDISPATCHER& prepare(std::vector<std::string> scripts) {
        for (std::string& script : scripts)
            script = "oleobject o\no = Message.KorvObjectParm\n" + script;
        compile_scripts(scripts);
        ob_instantiate_system_object(ctx, classes::oleobject, &object_);
        // Registers `object_` as a reference to the instance; the destructor clears it again.
        ob_insert_instance_ref(ctx, object_, &object_);
        ob_set_obinst_field(ctx, ctx->taskinfo->message, fields::message::korvobjectparm, object_);
        return *KXROI_DispatcherOfInstance(ctx, object_);
    }

    const WorkingFolder folder;

private:
    OB_OBJECT* object_ = nullptr;
};

// --- Controls ----------------------------------------------------------------------------------------------

struct Control final : KXROIDISPATCHERCONTROL {
    explicit Control(KXROIDISPATCHER& own) : dispatcher(own) { own.SetControl(this); }

    // The dispatcher asks for this when a script uses `o` without a connection. The local
    // reference ends with the method, so the dispatcher has to hold one of its own.
    int32_t UpdateDispatcher() override {
        log += "connect ";
        Counted<IDispatch> server;
        create_server(IDispatch::IID, com_receive(server));
        return dispatcher.Assign(server.get());
    }
    void FireExternalException(const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER*) override {
        log += shr_to_utf8(exception.description) + " ";
    }
    // Answering that the error is handled lets the script go on after the failed statement and
    // reach its `return`.
    KXROI_HANDLING HandleRuntimeError(uint32_t error, const char16_t*, const ComException&, bool) override {
        log += std::to_string(error) + " ";
        return KXROI_HANDLED;
    }

    KXROIDISPATCHER& dispatcher;
    std::string log;
};

TEST_F(Client, LeavesConnectionAndErrorsToItsControl) {
    KXROIDISPATCHER& dispatcher =
        prepare({"o.Echo(o).Broken = 1\nreturn {o.ConnectToNewObject('Test.Server'), "
                 "o.DisconnectObject()}",
                 "return o.DisconnectObject()"});
    {
        // Lives only for the first call. With a control both connecting and disconnecting from the
        // script answer -1; once it is gone, disconnecting gives 0.
        const Control control(dispatcher);
        EXPECT_EQ(call(0), "{-1 -1}");
        EXPECT_EQ(control.log, "connect broken 20539 broken 20539 ");
    }
    EXPECT_EQ(call(1), "0");
}

// --- Servers -----------------------------------------------------------------------------------------------

// It speaks only English, has a type, and logs what it is asked.
struct Witness final : ComObject<IDispatch> {
    // The type's id is made from `type_number`, so two witnesses with the same number look like
    // objects of the same type. `Take` wants a byte, a string and a variant to be filled.
    Witness(std::string& shared, uint32_t type_number) : log(shared), library(new ComTypeLibrary) {
        const ComParam params[] = {{{VT_UI1}}, {{VT_BSTR}}, {{VT_VARIANT}, PARAMFLAG_FOUT}};
        ComTypeInfo* type = library->add_type(TKIND_DISPATCH, u"Witness");
        type->guid = com_standard_id(type_number);
        std::ignore = type->add_function({1, DISPATCH_METHOD, 0, params}, {u"Take"});
    }

    int32_t GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    int32_t GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) override { return library->GetTypeInfo(0, out); }
    // Logs the locale of each question and knows the name in locale 9, English, alone.
    int32_t GetIDsOfNames(const KX_GUID&, const char16_t* const*, uint32_t, uint32_t locale,
                          int32_t* id) override {
        log += "name" + std::to_string(locale) + " ";
        *id = 1;
        return locale == 9 ? S_OK : DISP_E_UNKNOWNNAME;
    }
    // Writes the flags, "=" if a result is wanted, and the argument types in hexadecimal.
    // Automation passes arguments last first, so "1(400C,8,11,)" is a method call with a byte, a
    // string and a variant by reference.
    int32_t Invoke(int32_t, const KX_GUID&, uint32_t, uint16_t flags, ComCall* call, ComVariant* result,
                   ComException*, uint32_t*) override {
        log += std::to_string(flags) + (result ? "=(" : "(");
        for (const ComVariant& argument : std::span(call->args, call->count))
            log += shr_to_utf8(shr_format(u"%X,", argument.type));
        log += ") ";
        return answer;
    }

    std::string& log;
    const Counted<ComTypeLibrary> library;
    int32_t answer = S_OK;
};

TEST_F(Client, AsksAServerNoMoreThanItMust) {
    KXROIDISPATCHER& dispatcher = prepare({"o.Take('abc', 1, 2)", "decimal d = 2.5\nreturn o.TAKE(d, 'x')"});
    std::string log;
    const auto connect = [&](uint32_t type, int32_t answer) {
        auto* server = new Witness(log, type);
        server->answer = answer;
        dispatcher.Assign(Counted(server).get());
        // Cleared after Assign, so that the log holds only what the script's call causes.
        log.clear();
    };
    connect(1, S_OK);
    call(0);
    // The name is tried in the system's locale (2048), the neutral one (0) and English (9), until
    // the server knows it. The arguments are converted to the declared types: 'abc' goes as a byte
    // and 1 as a string.
    EXPECT_EQ(log, "name2048 name0 name9 1(400C,8,11,) 1(400C,8,11,) ");
    // A new server, but of the same type: no name is asked for again, although the script now
    // writes TAKE. The decimal travels as a double (5).
    connect(1, E_FAIL);
    call(1);
    EXPECT_EQ(log, "1=(8,5,) 1=(8,5,) ");
    // A new type has to be asked again, but English, which worked before, comes first. As the
    // member isn't found, the call is repeated with other flags: 3 is method or property get, 4 is
    // property put.
    connect(2, DISP_E_MEMBERNOTFOUND);
    call(1);
    EXPECT_TRUE(log.starts_with("name9 1=(8,5,) 3=(8,5,) 4=(8,5,) 1=")) << log;
    // The witness refers to the local `log`, so it has to be released while that still exists.
    dispatcher.Clear();
}

TEST_F(Client, ReachesOtherMachinesThroughItsHost) {
    prepare(
        {"int i, r[]\nfor i = 0 to 4\nr[i + 1] = o.ConnectToNewRemoteObject(String(i), 'Test.Server')\nnext\n"
         "r[6] = o.ConnectToNewRemoteObject('', 'Test.Server')\nr[7] = o.ConnectToRemoteObject('h', 'f')\n"
         "return r"});
    // Stands in for the activation on another machine: the first function serves
    // ConnectToNewRemoteObject, the second ConnectToRemoteObject.
    com_remote_activation() = {
        [](const char16_t* host, const KX_GUID&, std::span<ComWantedInterface> wanted) {
            constexpr int32_t RESULTS[] = {S_OK, CO_S_NOTALLINTERFACES, E_ACCESSDENIED,
                                           RPC_S_SERVER_UNAVAILABLE, E_FAIL};
            // The host name's first character picks the result, so only names that start with 0 to
            // 4 may get here.
            const int32_t result = RESULTS[*host - u'0'];
            // A failure fills no interface, S_OK fills two, and another success code fills just
            // one. At least two must therefore be wanted.
            for (ComWantedInterface& each : wanted.first(result < 0 ? 0 : result ? 1 : 2))
                create_server(*each.id, reinterpret_cast<void**>(&each.object));
            return result;
        },
        [](const char16_t*, const KX_GUID*, const char16_t*, std::span<ComWantedInterface>) {
            return MK_E_CANTOPENFILE;
        }};
    // The first five codes belong to the results in their order, -11 to the empty host name, and
    // -7 to the file that can't be opened.
    EXPECT_EQ(call(0), "{0 -12 -13 -14 -3 -11 -7}");
    com_remote_activation() = {};
}

// Global, because the factory makes the Transaction objects itself and the test never holds one.
std::string transactions;

struct Transaction final : ComObject<ITransactionContextEx> {
    Transaction() { transactions += "begin "; }
    // The class asked for is ignored; the test server is made in any case.
    int32_t CreateInstance(const KX_GUID&, const KX_GUID& interface, void** out) override {
        transactions += "create ";
        return create_server(interface, out);
    }
    int32_t Commit() override { return S_OK; }
    int32_t Abort() override { return E_FAIL; }
};

// Poses as a transaction server whose object context refuses to create anything. A connection that
// fails shows that it went through this context, since making the server directly works.
struct TransactionServer final : ShrComponentService {
    struct Context final : ComObject<IObjectContext> {
        int32_t CreateInstance(const KX_GUID&, const KX_GUID&, void**) override { return E_ACCESSDENIED; }
    };
    int32_t state() override { return static_cast<int32_t>(KXROI_HOST::TransactionServer); }
    KX_UNKNOWN* object_context() override { return context.get(); }

    const Counted<Context> context = new Context;
};

TEST_F(Client, MakesObjectsInTheirTransaction) {
    prepare({"oletxnobject t\nt = create oletxnobject\nt.ConnectToNewObject('Test.Server')\n"
             "return {t.ConnectToNewObject('Test.Server'), t.SetComplete(), t.SetAbort()}",
             "return o.ConnectToNewObject('Test.Server')"});
    const uint32_t cookie =
        com_register_factory(ITransactionContextEx::CLASS, ComFactory<Transaction>::make().get());
    EXPECT_EQ(call(0), "{0 1 -1}");
    // Each of the two connections begins a transaction of its own. The commit succeeds (1) and the
    // abort fails (-1), as Transaction answers them.
    EXPECT_EQ(transactions, "begin create create begin create create ");
    com_revoke_factory(cookie);

    TransactionServer host;
    shr_set_component_service(SHR_SERVICE_STATE, &host);
    EXPECT_EQ(call(1), "-3");
    // `host` is a local object, so the service must be taken back before it ends.
    shr_set_component_service(SHR_SERVICE_STATE, nullptr);
}

TEST_F(Client, MakesWhatAComponentAsksItsHostFor) {
    struct : ShrSecurityService {
        int32_t state() override { return SHR_HOST_AUTOMATION_SERVER; }
        bool is_caller_in_role(const char16_t*) override { return false; }
        int32_t impersonate_client() override { return -1; }
        int32_t revert_to_self() override { return -1; }
        bool is_impersonating() override { return false; }
        bool is_security_enabled() override { return false; }
    } host;
    prepare({"transactionserver t\nt = create transactionserver\n"
             "return {t.CreateInstance(o, 'None'), t.CreateInstance(o, 'Test.Server'), t.Lookup(o), "
             "o.DisconnectObject()}"});
    // The service answers no to each question and fails to impersonate. It is a local object too
    // and has to be unset below.
    shr_set_component_service(SHR_SERVICE_SECURITY, &host);
    EXPECT_EQ(call(0), "{-1 0 -1 0}");
    shr_set_component_service(SHR_SERVICE_SECURITY, nullptr);
}

TEST_F(Client, ReadsTheValuesThatOnlyServersMake) {
    // A currency counts ten-thousandths, so 12500 is 1.25. A decimal keeps its scale, so 150 with
    // scale 2 shows as 1.50. A string without a pointer becomes an empty string, not null, while a
    // record is accepted and becomes null.
    const std::pair<ComVariant, const char*> cases[] = {
        {{.type = VT_INT, .i4 = -70000}, "-70000"},
        {{.type = VT_UI8, .ui8 = UINT64_MAX}, "18446744073709551615"},
        {{.type = VT_CY, .i8 = 12500}, "1.25"},
        {{.type = VT_DECIMAL, .scale = 2, .ui8 = 150}, "1.50"},
        {{.type = VT_BSTR, .text = nullptr}, "\"\""},
        {{.type = VT_RECORD, .ui8 = 1}, "null"},
    };
    for (const auto& [variant, expected] : cases) {
        OBDATA value;
        EXPECT_EQ(KXOLE_VariantToObData(ctx, &variant, &value, false), 0);
        EXPECT_EQ(show(ctx, value), expected);
        rtDataFree(ctx, &value);
    }
}

TEST(Dates, CrossWithAndWithoutTheirDay) {
    // Day 0 is 1899-12-30, and the fraction counts forward from midnight even on negative days:
    // -1.25 is day -1 plus a quarter, 6 o'clock on 1899-12-29. The last case lies less than a
    // microsecond before midnight and is rounded to the next day.
    const struct {
        double given;
        const char16_t* moment;
        double back, day, time;
    } cases[] = {{0.5, u"1899-12-30 12", 0.5, 0, 0.5},
                 {-1.25, u"1899-12-29 6", -1.25, -1, 0.25},
                 {2.5, u"1900-1-1 12", 2.5, 2, 0.5},
                 {0.999999999995, u"1899-12-31 0", 1, 1, 0}};
    for (const auto& each : cases) {
        const ShrDateTime moment = KXOLE_DateToDateTime(each.given, OB_DATETIME).value();
        EXPECT_EQ(shr_format(u"%d-%d-%d %d", moment.year(), moment.month(), moment.day, moment.hour),
                  each.moment);
        // A date drops the fraction and a time drops the day, so 2.5 comes back as 2.5, 2 and 0.5.
        for (const auto& [type, back] :
             {std::pair{OB_DATETIME, each.back}, {OB_DATE, each.day}, {OB_TIME, each.time}})
            EXPECT_EQ(KXOLE_DateTimeToDate(KXOLE_DateToDateTime(each.given, type).value(), type), back);
    }
}

// --- Result sets -------------------------------------------------------------------------------------------

// It has a row of values, and a row of nulls.
struct Sample final : KX_COUNTED<IKX_ResultSet> {
    // The number is what GetDataDouble gives for the column. It is 0 where another getter has the
    // value. Columns count from 1, hence the `column - 1` below.
    static constexpr std::pair<uint16_t, double> COLUMNS[] = {
        {OB_INT, -1},   {OB_LONG, -70000}, {OB_FLOAT, 0.5}, {OB_DOUBLE, 0.1},       {OB_BOOL, -1},
        {OB_BYTE, 200}, {OB_UINT, 60000},  {OB_ULONG, 4e9}, {OB_LONGLONG, -0x1p40}, {OB_DEC, 1.25},
        {OB_STRING, 0}, {OB_DATE, 0},      {OB_TIME, 0},    {OB_DATETIME, 0},       {OB_BINARY, 0}};

    // Row 1 gets a cell and other rows a null pointer, which stands for null. Both are successes.
    template <class Value>
    static int32_t give(uint32_t row, Value value, KXCell<Value>** out) {
        *out = row == 1 ? KXCell<Value>::make(value) : nullptr;
        return S_OK;
    }

    // Answers with the count itself, a positive success code, so a caller has to test for less
    // than 0 rather than for S_OK.
    int32_t GetRowCount(uint32_t* out) override { return static_cast<int32_t>(*out = 2); }
    int32_t GetColumnCount(uint32_t* out) override { return static_cast<int32_t>(*out = std::size(COLUMNS)); }
    int32_t DescribeColumn(uint32_t column, KXTextObject**, KXTextObject**, uint16_t* type, uint32_t*,
                           uint32_t*) override {
        return *type = COLUMNS[column - 1].first;
    }
    int32_t GetDataString(uint32_t row, uint32_t, KXTextObject** out) override {
        return give<std::u16string>(row, u"text", out);
    }
    int32_t GetDataDateTime(uint32_t row, uint32_t, KXMomentObject** out) override {
        return give(row, shr_datetime_set(1899, 12, 29, 6, 0, 0, 0), out);
    }
    int32_t GetDataDate(uint32_t row, uint32_t, KXMomentObject** out) override {
        return give(row, shr_datetime_set(2004, 2, 1, 0, 0, 0, 0), out);
    }
    int32_t GetDataTime(uint32_t row, uint32_t, KXMomentObject** out) override {
        return give(row, shr_datetime_set(0, 0, 0, 13, 5, 0, 250), out);
    }
    int32_t GetDataDouble(uint32_t row, uint32_t column, double* out, uint32_t* is_null) override {
        *is_null = row != 1;
        *out = *is_null ? 0 : COLUMNS[column - 1].second;
        return S_OK;
    }
    int32_t GetDataDecimal(uint32_t row, uint32_t, KXDecimalObject** out) override {
        return give(row, shr_dec_from_double(1.25), out);
    }
};

// Reads a cell with the getter that suits the sample's type, also for a table that has been
// converted, so that both sides can be compared as text. A null gives an empty text and an error
// gives "failed", which keeps the two apart.
std::string cell_of(IKX_ResultSet& table, uint32_t row, uint32_t column) {
    const uint16_t type = Sample::COLUMNS[column - 1].first;
    if (Counted<KXTextObject> text; type == OB_STRING)
        return table.GetDataString(row, column, text.receive()) < 0 ? "failed"
               : text                                               ? shr_to_utf8(text->value)
                                                                    : "";
    // The test needs the type numbers from OB_DATE to OB_DATETIME to take in OB_TIME and nothing
    // else.
    if (Counted<KXMomentObject> moment; type >= OB_DATE && type <= OB_DATETIME) {
        const auto get = type == OB_DATE   ? &IKX_ResultSet::GetDataDate
                         : type == OB_TIME ? &IKX_ResultSet::GetDataTime
                                           : &IKX_ResultSet::GetDataDateTime;
        if ((table.*get)(row, column, moment.receive()) < 0)
            return "failed";
        return moment ? testing::PrintToString(moment->value) : "";
    }
    double number;
    uint32_t is_null;
    // `number` and `is_null` have no starting values and are looked at only after a call that
    // succeeded.
    return table.GetDataDouble(row, column, &number, &is_null) < 0 ? "failed"
           : is_null                                               ? ""
                                                                   : std::to_string(number);
}

TEST_F(Client, CarriesEveryTypeThroughARecordSet) {
    const Counted sample(new Sample);
    // `sample` holds the one reference there is, so adding one gives 2 and releasing it gives 1.
    EXPECT_EQ(sample->AddRef(), 2u);
    EXPECT_EQ(sample->Release(), 1u);
    Counted<IDispatch> records;
    ASSERT_GE(KXADO_RecordsetFromResultSet(sample.get(), records.receive()), 0);
    // Holds on to the new object while `back` refers to the result set inside it.
    const RootHolder object(KXADO_CreateResultSetFromDISPATCH(ctx, records.get()));
    IKX_ResultSet& back = *kx_get_result_set(ctx, object.get());
    // Stops before the last column, the binary one, which cell_of has no getter for; its
    // description is checked below instead.
    for (uint32_t column = 1; column < std::size(Sample::COLUMNS); ++column) {
        for (const uint32_t row : {1, 2})
            EXPECT_EQ(cell_of(back, row, column), cell_of(*sample, row, column)) << column;
    }
    Counted<KXTextObject> name;
    uint16_t type;
    EXPECT_EQ(back.DescribeColumn(15, name.receive(), nullptr, &type, nullptr, nullptr), S_OK);
    // The sample gives its columns no names, so this one was made from the column's number on the
    // way.
    EXPECT_EQ(name->value, u"col15");
    EXPECT_EQ(type, OB_BINARY);
    // Row 0 and row 3 lie outside the two rows, column 16 lies past the fifteen, and column 1
    // holds an integer, not a string.
    for (const auto& [row, column] : {std::pair{0u, 11u}, {3, 11}, {1, 16}, {1, 1}})
        EXPECT_EQ(back.GetDataString(row, column, name.receive()), E_INVALIDARG);
}

} // namespace
