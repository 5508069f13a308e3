// The stubs of the server's interfaces, against the test server.
#include "appserver/server_test.h"
#include "appserver/stubs/zepmanagement.h"
#include "os/os_module.h"
#include "support/child_process.h"

using namespace SessionManager;
using namespace TabularResults;
using CosTransactions::Status;
using zepd::Fault;

namespace {

using Stubs = ServerTest;

// The inner block bounds the life of the proxies, so that the last count shows whether the server
// lets go of its objects once nobody holds a reference to them.
TEST_F(Stubs, OnlyTheRightPasswordGivesASessionWhichEndsWithItsReferences) {
    {
        const auto manager =
            Manager::_narrow(CORBA_ORB_init().resolve_initial_references(server.location().c_str()));
        manager.ping();
        // "Secret" differs from the password only in case. A wrong password and an unknown user
        // raise the same exception, so a caller can't tell which of the two was wrong.
        EXPECT_RAISES(manager.createSession("ada", "Secret"), "CORBA::NO_PERMISSION");
        EXPECT_RAISES(manager.createSession("eve", "secret"), "CORBA::NO_PERMISSION");
        // A refused log-in must leave no object behind, and the manager itself isn't counted.
        EXPECT_EQ(server.client_objects(), 0u);

        const Session session = manager.createSession("ada", "secret");
        EXPECT_RAISES(session.lookup("tests/none"), "CORBA::OBJECT_NOT_EXIST");
        // Narrowing to an interface that the object lacks gives a nil proxy and no exception. The
        // error comes only when an operation is called through nil, as in the next check.
        EXPECT_TRUE(Manager::_narrow(session).is_nil());
        EXPECT_RAISES(Manager::_nil().ping(), "CORBA::INV_OBJREF");
        const auto instance = AnyObject::_assume(Factory::_narrow(session.lookup("tests/witness")).create());
        EXPECT_EQ(server.client_objects(), 3u);
        instance.call<void>("remove");
        // The proxy outlives the object that it removed, so a later call still reaches the server
        // and is answered with an exception.
        EXPECT_RAISES(instance.call<void>("f__Q"), "CORBA::OBJECT_NOT_EXIST");
    }
    // The count is polled because the server may drop the objects a little after the proxies are
    // destroyed.
    EXPECT_TRUE(eventually([&] { return server.client_objects() == 0; }));
    EXPECT_EQ(take_log(), Texts{});
}

TEST_F(Stubs, DeclaredUnknownAndDamagedUserExceptions) {
    const auto repository = Zephra_Repository::_narrow(log_in().create("Zephra/Repository"));
    try {
        repository.lookup("component", "tests/none");
        ADD_FAILURE();
    } catch (const Zephra_LookupError& error) {
        EXPECT_EQ(error.reason, "There is no tests/none");
    }
    // The id is one that lookup declares, so the stub recognises it and goes on to read the
    // members. Running out of data there must give MARSHAL, not an error object that is half
    // filled.
    server.faults.arm({Fault::User, 1, "IDL:Zephra/LookupError:1.0"}); // It lacks its reason.
    EXPECT_RAISES(repository.lookup("a", "b"), "CORBA::MARSHAL");
    EXPECT_EQ(take_log(), Texts{});

    // Ids are matched exactly: one names an exception that lookupIDL doesn't declare, one differs
    // in case and one has no version. The 150 letters show that the log keeps only the first 100
    // characters of an id.
    for (const std::string& id : Texts{"IDL:Zephra/UpdateError:1.0", "IDL:Zephra/lookuperror:1.0",
                                       "IDL:Zephra/LookupError", "", std::string(150, 'x')}) {
        server.faults.arm({Fault::User, 1, id});
        EXPECT_RAISES(repository.lookupIDL("a"), "CORBA::UNKNOWN");
        EXPECT_EQ(take_log(), Texts{"Zephra::Repository::lookupIDL -- unknown user exception '" +
                                    id.substr(0, 100) + "'"});
    }

    const auto refusing = served_by<Zephra_Repository>([](ZepCall& call) {
        // The servant has already written a result when it decides to refuse. Writing the
        // exception must discard that text, or the client would read it in place of the
        // exception's members.
        zep_write(call.stream, "this is dropped");
        if (call.operation == "copyFile")
            zep_write_exception(call.stream, Zephra_UpdateError({"locked"}));
        else
            zep_write_exception(call.stream, Zephra_ZephraException({-7, "full"}));
    });
    EXPECT_RAISES(refusing.copyFile("a", "b"), "Zephra::UpdateError");
    try {
        refusing.saveMajorVersion("a", "b", "c");
        ADD_FAILURE();
    } catch (const Zephra_ZephraException& error) {
        EXPECT_EQ(error.code, -7);
        EXPECT_EQ(error.reason, "full");
    }
}

TEST_F(Stubs, OnlyRepositoryAndManagementRepeatAfterTransient) {
    const auto repository = create<Zephra_Repository>("Zephra/Repository");
    const auto management = create<Zephra_Management>("Zephra/Management");
    const auto writer = service<TDS::Writer>("Zephra/TDS");
    // The calls made while setting up must not be counted, so the notes are emptied before the
    // first fault.
    server.take_notes();

    // Two attempts fail and the third succeeds, hence three notes of "lookup" for one call of the
    // test. The caller sees nothing of the failures.
    server.faults.arm({Fault::Transient, 2});
    const Zephra_Properties properties = repository.lookup("component", "tests/witness");
    ASSERT_EQ(properties.length(), 2u);
    EXPECT_EQ(properties[1].name, "struct.s_point");
    EXPECT_EQ(properties[1].value, "LS");
    EXPECT_EQ(server.take_notes(), Texts(3, "lookup"));

    // Ten attempts use up ten of the eleven faults, and then the exception reaches the caller. The
    // eleventh fault is left for the writer, which tries once and gives up. With none left, the
    // next getServerVersion succeeds.
    server.faults.arm({Fault::Transient, 11});
    EXPECT_RAISES(management.getServerVersion(), "CORBA::TRANSIENT");
    EXPECT_EQ(server.take_notes().size(), 10u);
    EXPECT_RAISES(writer.write__ResultSet({}), "CORBA::TRANSIENT");
    EXPECT_EQ(server.take_notes(), Texts{"write__ResultSet"});
    EXPECT_EQ(management.getServerVersion(), "6.0");
    EXPECT_RAISES(management.restart(), "CORBA::NO_IMPLEMENT");
}

TEST_F(Stubs, OutArgumentsAreNotSentAndFollowTheResult) {
    const auto management = served_by<Zephra_Management>([](ZepCall& call) {
        std::string seen;
        // Reads until the arguments run out. "a", null and "c" give "a..c.", and the read that
        // fails adds one more dot, which makes "a..c..". If the out argument were sent too,
        // "before" would appear in the text.
        while (call.stream->code == ZEP_OK)
            seen += std::string(zep_read<ZepString>(call.stream).view()) + '.';
        // The loop ends by leaving an error on the stream, which has to be cleared before the
        // reply is written.
        call.stream->code = ZEP_OK;
        // The order matters: the stub reads the result first and the out argument after it.
        zep_write(call.stream, true);
        zep_write(call.stream, seen.c_str());
    });
    ZepString message = "before";
    EXPECT_TRUE(management.setZepadminPassword("a", nullptr, "c", message));
    EXPECT_EQ(message, "a..c..");
}

// Makes one column for each type code, with three values to match the row count. Other tests use
// the columns by index, so a new code belongs at the end of the list: index 11 is code 5, 15 is
// code 12 and 19 is code 0.
ResultSet table_of_all_types() {
    ResultSet table{3, {}};
    for (const int32_t code : {-7, -6, -5, -4, -3, -2, -1, 1, 2, 3, 4, 5, 6, 7, 8, 12, 91, 92, 93, 0, 55}) {
        // There are only two null flags for the three rows, which lets a test ask about a row
        // beyond the flags.
        Column column{Column::UNSIGNED, 9, 4, "name", {}, {}, {false, true}};
        column.data.type = ColumnType{code};
        // The type code selects the sequence to fill, so the code has to be set before this visit.
        // The lambda then chooses values by element type, with an empty one in the middle for
        // texts and byte sequences.
        ColumnData::visit(column.data, []<class T>(ZepSeq<T>& values) {
            if constexpr (std::same_as<T, ZepString>)
                values = {"a", {}, "ccc"};
            else if constexpr (std::same_as<T, OctetSeq>)
                values = {{1}, {}, {2, 3}};
            else
                values = {T{1}, T{0}, T{1}};
        });
        table.columns.set_length(table.columns.length() + 1);
        table.columns.end()[-1] = column;
    }
    return table;
}

TEST_F(Stubs, ResultSetsHaveTheirStatedForm) {
    // The byte order is fixed so that the expected hex digits don't depend on the machine and can
    // be read from the high byte down.
    const AnyObject witness = create("tests/witness", orb_with({"-ORBByteOrder big"}));
    const auto form_of = [&](const auto& value) {
        return std::string(witness.call<ZepString>("hex__S", value).view());
    };
    EXPECT_EQ(form_of(ResultSet{5, {}}), "<0000000500000000>");

    const ResultSet table = table_of_all_types();
    EXPECT_EQ(form_of(table.columns[0].data), "<fffffff900000003010001>");
    EXPECT_EQ(form_of(table.columns[1].data), "<fffffffa00000003010001>");
    // After the type code and the count of three, each byte sequence has its own length. The
    // single byte 01 is followed by three bytes of padding, because the next length must start at
    // a multiple of four.
    EXPECT_EQ(form_of(table.columns[2].data), "<fffffffb00000003"
                                              "0000000101000000"
                                              "00000000"
                                              "000000020203>");
    EXPECT_EQ(form_of(table.columns[11].data), "<0000000500000003000100000001>");
    // Type code 0 is followed by neither a count nor values, so the null flags come next. The
    // length of a text includes its closing zero: "name" has length 5 and an empty text has length
    // 1.
    EXPECT_EQ(form_of(table.columns[19]), "<000000800000000900000004"
                                          "000000056e616d6500000000"
                                          "0000000100000000"
                                          "00000000"
                                          "000000020001>");
    // The day and the time are two doubles, 2.0 and 0.5.
    EXPECT_TRUE(form_of(MJD::Timestamp{2, 0.5}).ends_with("40000000000000003fe0000000000000>"));

    const auto echoed = witness.call<ResultSet>("echo__Cresultset__CCresultset__C", table);
    EXPECT_EQ(form_of(echoed), form_of(table));
    EXPECT_EQ(echoed.columns[15].data.charValues[2], "ccc");
    EXPECT_TRUE(echoed.columns[3].is_null(1));
    // Row 2 has no flag of its own, and a missing flag means that the value isn't null.
    EXPECT_FALSE(echoed.columns[3].is_null(2));
}

TEST_F(Stubs, AReplyThatIsShortAtAnyByteIsAnException) {
    const ResultSet table = table_of_all_types();
    const AnyObject source = served_by([&](ZepCall& call) {
        zep_write(call.stream, zepd::reference_to(call.location, "key", "IDL:X:1.0"));
        zep_write(call.stream, table);
    });
    ResultSet copy;
    std::string outcome;
    int32_t size = 0;
    // Each pass allows one more byte than the last. The loop stops at the first outcome other than
    // MARSHAL, which must be the whole reply and not a different exception. The fixture's memory
    // check also covers what the failed passes had already read.
    do {
        server.faults.arm({Fault::Shorten, size++});
        outcome = raised_by([&] { source.call<CORBA_Object>("get", source.out(copy)); });
    } while (outcome == "CORBA::MARSHAL");
    EXPECT_EQ(outcome, "none");
    // This guards against a loop that ends early, since the whole table takes more than a thousand
    // bytes.
    EXPECT_GT(size, 1000);
    // These flags are the last item of the reply, so their length shows that it was read to its
    // end.
    EXPECT_EQ(copy.columns.end()[-1].nulls.length(), 2u);

    server.faults.arm({Fault::Count});
    EXPECT_RAISES(source.call<ResultSets>("get"), "CORBA::MARSHAL");
    server.faults.arm({Fault::Count});
    EXPECT_RAISES(source.call<OctetSeq>("get"), "CORBA::MARSHAL");
}

TEST_F(Stubs, AServedCallCanHandItsResultSetsToTheServer) {
    const AnyObject component = served_by([&](ZepCall& call) {
        // The sets are taken in a callback because none exists yet at this point. It has to run
        // after both writes below, and what it writes becomes the result of the query.
        call.divert_result_sets([&] { zep_write(call.stream, server.take_result_sets(call.control)); });
        EXPECT_FALSE(call.stream->ops->values_on_stream);
        const auto writer = TDS::Writer::_narrow(CORBA_ORB_init().resolve_initial_references("Zephra/TDS"));
        writer.write__ResultSet({7, {}});
        writer.write__ResultSets({{8, {}}});
        call.stream->ops->announce_results(call.stream);
    });
    const auto sets = component.call<ResultSets>("query");
    ASSERT_EQ(sets.length(), 2u);
    // Sets from both kinds of write arrive in one sequence in the order of writing, so the one
    // with 8 rows is second.
    EXPECT_EQ(sets[1].rowCount, 8u);
    EXPECT_TRUE(service<AnyObject>("No/Such").is_nil());
}

TEST_F(Stubs, Transactions) {
    {
        const auto current = service<CosTransactions::Current>("TransactionCurrent");
        EXPECT_RAISES(current.commit(true), "CosTransactions::NoTransaction");
        EXPECT_TRUE(current.suspend().is_nil());
        current.begin();
        EXPECT_RAISES(current.begin(), "CosTransactions::SubtransactionsUnavailable");
        // A transaction belongs to the thread that began it, so another thread sees none while
        // this one is active.
        std::thread([&] { EXPECT_EQ(current.get_status(), Status::NoTransaction); }).join();

        // Suspending detaches the transaction without ending it. That is why a second one can
        // begin below, although begin was refused while the first was attached.
        const CosTransactions::Control first = current.suspend();
        EXPECT_RAISES(first.get_terminator(), "CosTransactions::Unavailable");
        current.begin();
        current.rollback_only();
        EXPECT_EQ(current.get_status(), Status::MarkedRollback);
        // This failed commit still ends the second transaction, which leaves the thread free to
        // resume the first.
        EXPECT_RAISES(current.commit(false), "CORBA::TRANSACTION_ROLLEDBACK");
        current.resume(first);
        EXPECT_EQ(current.get_transaction_name(), "T1");
        current.commit(false);
        EXPECT_RAISES(current.resume(first), "CosTransactions::InvalidControl");

        current.set_timeout(1000);
        current.begin();
        // Moves the server's time forward instead of waiting. The timeout was set before begin,
        // and it runs out after exactly these 1000 seconds.
        server.transactions.let_time_pass(std::chrono::seconds(1000));
        EXPECT_EQ(current.get_status(), Status::RolledBack);
    }
    EXPECT_TRUE(eventually([&] { return server.transactions.outcomes().size() == 3; }));
    // The outcomes stand in the order in which the transactions ended, not began. The refused
    // begin used up no number, so the third transaction is T3.
    EXPECT_EQ(server.transactions.outcomes(), (Texts{"T2 rolled back", "T1 committed", "T3 rolled back"}));
}

TEST_F(Stubs, TheWitnessTellsWhatItSaw) {
    const AnyObject witness = create("tests/witness");
    const auto saw = [&](const char* operation, const auto&... arguments) {
        return std::string(witness.call<ZepString>(operation, arguments...).view());
    };
    using Shorts = ZepSeq<int16_t>;
    EXPECT_EQ(saw("f__SEKFWBXSO", uint8_t{200}, INT64_MIN, 0.5f, MJD::Timestamp{2, 0.25}, true, "a",
                  OctetSeq{10, 11}),
              R"(f(200, -9223372036854775808, 0.5, 2+0.25, true, "a", <0a0b>))");
    EXPECT_EQ(saw("f__SI____N", Shorts{1, 2}, uint16_t{3}, BooleanSeq{false, false, false}), "f({1, 2}, 3)");
    // A fixed array is sent without a count and a structure as its bare members, so four plain
    // arguments make up two. The members of s_point come from the configuration, where it is "LS".
    EXPECT_EQ(saw("f__SL__1_0TO1__Cs_point__C", 1, 2, 3, "p"), R"(f({1, 2}, (3, "p")))");
    // The two true flags turn two arguments into nulls, though a plain 0 was sent in both places.
    EXPECT_EQ(saw("f__SLI______N", 0, Shorts{1, 0}, BooleanSeq{false, true, false, false, true}),
              "f(null, {1, null})");
    // The operation's name promises one argument, so the second is left over and the call is
    // refused.
    EXPECT_RAISES(saw("f__SL", 1, 2), "CORBA::MARSHAL");

    int32_t filled = 0;
    EXPECT_EQ(saw("f_out2__SLRL", 5, witness.out(filled)), "f_out2(5, out)");
    EXPECT_EQ(filled, 5);
    witness.call<void>("_set_size", 9);
    EXPECT_EQ(witness.call<int32_t>("_get_size"), 9);
    // The second template argument declares the exception to the call. The extra parentheses keep
    // its comma from splitting the macro's arguments.
    EXPECT_RAISES((witness.call<void, Zephra_LookupError>("throw__QSS", "IDL:Zephra/LookupError:1.0", "why")),
                  "Zephra::LookupError");

    const AnyObject fault = create("tests/fault");
    // The fault is armed by a call to one component and strikes the next call, which goes to
    // another. So a client without access to the server object can use faults too.
    fault.call<void>("arm__QSLS", "system", int32_t{ZEP_NO_SUCH_METHOD}, "");
    EXPECT_RAISES(saw("f__S"), "CORBA::BAD_OPERATION");
}

TEST_F(Stubs, TheServerAsAProcessThatIsLost) {
    // The stream is a temporary, so the file is closed and complete before the processes start and
    // read it.
    std::ofstream("zepd.conf") << configuration() << "version 5.5\n";
    const std::string program = std::filesystem::path(os_program_path()).replace_filename("zepd");
    ChildProcess lost({program, "zepd.conf"}), ended({program, "zepd.conf"});
    // The server prints its location, and waiting for that line also ensures that nobody connects
    // too early.
    const auto management =
        Zephra_Management::_narrow(log_in(lost.line_from("iiop:")).create("Zephra/Management"));
    EXPECT_EQ(management.getServerVersion(), "5.5");
    lost.kill();
    // A lost connection isn't reported as TRANSIENT, even by the management stub, which repeats
    // calls after that exception.
    EXPECT_RAISES(management.getServerVersion(), "CORBA::COMM_FAILURE");
    EXPECT_EQ(ended.finish().first, 0);
}

} // namespace
