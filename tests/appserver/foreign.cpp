// Our client and our server share their code, so two equal mistakes would cancel out. These tests show
// against the programs of another broker that the bytes are the standard's.
#include "appserver/server_test.h"
#include "appserver/stubs/zeprepository.h"
#include "support/child_process.h"

namespace {

// Each part of a name is a text and a kind.
using Name = Zephra_Properties;

struct Binding {
    Name name;
    uint32_t kind = 0;

    static auto members(auto& self) { return std::tie(self.name, self.kind); }
};

// The value 99 is no reason the standard knows, so the 0 that a test expects must have been read
// from the reply.
struct Missing {
    uint32_t why = 99;
    Name rest;

    static auto members(auto& self) { return std::tie(self.why, self.rest); }
};
using NotFound = ZepUserException<"CosNaming::NamingContext::NotFound", Missing>;
using AlreadyBound = ZepUserException<"CosNaming::NamingContext::AlreadyBound">;

// One of the two differs from the machine's own order, so reading with and without swapped bytes
// are both tested.
const char* const BYTE_ORDERS[] = {"-ORBByteOrder big", "-ORBByteOrder little"};

class Foreign : public ServerTest {
protected:
    // Starts their name server, and gives the text of its root.
    std::string start_name_server(const Texts& options = {}) {
        // No port follows the last colon of the end point, so the system picks a free one. The
        // caller learns it from the root reference that the name server prints.
        Texts command = {"omniNames",
                         "-start",
                         "-always",
                         "-datadir",
                         std::filesystem::current_path(),
                         "-ignoreport",
                         "-nohostname",
                         "-ORBendPoint",
                         "giop:tcp:127.0.0.1:"};
        command.insert(command.end(), options.begin(), options.end());
        const std::string line = name_server.emplace(command).line_from("Root context is ");
        // The reference is what follows the last space. For an empty line rfind gives npos, npos +
        // 1 wraps to 0, and the result is empty too, which a caller can check.
        return line.substr(line.rfind(' ') + 1);
    }

    static std::pair<int, std::string> run(const Texts& command) { return ChildProcess(command).finish(); }

    std::string our_port() const { return port_of(server.location()); }

    // It is a member so that the name server outlives start_name_server() and runs until the test
    // is over. It stays empty in tests that need no name server.
    std::optional<ChildProcess> name_server;
};

TEST_F(Foreign, OurClientCallsTheirServer) {
    const std::string root = start_name_server();
    ASSERT_FALSE(root.empty()) << "scripts/setup installs the name server";
    for (const char* order : BYTE_ORDERS) {
        // With the root as its name service, this ORB can look up a plain name at their server, as
        // the ping below does.
        const CORBA_ORB orb = orb_with({order, "-ORBNameServiceURL", root.c_str()});
        const auto naming = AnyObject::_assume(orb.resolve_initial_references(root.c_str()));
        // Just the sizes are compared, as the text of a reference also depends on the byte order
        // it was written in.
        EXPECT_EQ(orb.object_to_string(naming).view().size(), root.size());
        EXPECT_FALSE(naming.narrowed_to("IDL:omg.org/CosNaming/NamingContext:1.0").is_nil());
        EXPECT_TRUE(naming.narrowed_to("IDL:Other:1.0").is_nil());

        // Bytes above 0x7F show that a name passes through both programs unaltered.
        const Name name{{"\x82\xa0", ""}};
        // Both rounds of the loop use the same name server, so bind would raise AlreadyBound in
        // the second one. rebind replaces the binding instead.
        naming.call<void>("rebind", name, orb.resolve_initial_references(server.location().c_str()));
        SessionManager::Manager::_narrow(orb.resolve_initial_references("\x82\xa0")).ping();
        EXPECT_TRUE(orb.resolve_initial_references("nothing").is_nil());
        EXPECT_RAISES((naming.call<void, NotFound, AlreadyBound>("bind", name, naming)), AlreadyBound::NAME);

        // A one-way request has no reply to wait for, so the list is asked until the binding shows
        // up. The byte order is part of the name, which keeps the second round from finding the
        // binding of the first.
        const ZepStreamPtr one_way = zep_new_request(naming, "rebind", true);
        zep_write(one_way.get(), Name{{order, "kind"}});
        zep_write(one_way.get(), naming);
        one_way->invoke(one_way.get());
        EXPECT_TRUE(eventually([&] {
            const auto bindings = naming.call<ZepSeq<Binding>>("list", 10u);
            return std::ranges::any_of(bindings,
                                       [&](const Binding& binding) { return binding.name[0].name == order; });
        }));

        try {
            // Nothing is bound as "a", so the search stops at the first part and the whole name is
            // left over. That is why rest[1] is there and has the kind "d".
            naming.call<CORBA_Object, NotFound>("resolve", Name{{"a", "b"}, {"c", "d"}});
            ADD_FAILURE();
        } catch (const NotFound& missing) {
            EXPECT_EQ(missing.why, 0u);
            EXPECT_EQ(missing.rest[1].value, "d");
        }
        EXPECT_RAISES(naming.call<void>("no_such"), "CORBA::BAD_OPERATION");
        // A text of this length shows that a long message is put together again in full, in the
        // request and in the reply.
        const std::string huge(300'000, 'x');
        EXPECT_EQ(naming.call<Name>("to_name", huge.c_str())[0].name.view(), huge);
    }

    const std::string address = ChildProcess({"catior", root}).line_from("127.0.0.1 ");
    const std::string location =
        "iiop://127.0.0.1:" + std::to_string(std::stoi(address.substr(address.find(' '))));
    EXPECT_RAISES(AnyObject::_assume(zepd::reference_to(location, "none", "")).call<void>("f"),
                  "CORBA::OBJECT_NOT_EXIST");
}

TEST_F(Foreign, ACallSucceedsAfterTheyHaveClosedAnIdleConnection) {
    // Their server looks for idle connections every second, and the trace level makes it log when
    // it closes one.
    const std::string root =
        start_name_server({"-ORBinConScanPeriod", "1", "-ORBscanGranularity", "1", "-ORBtraceLevel", "25"});
    const auto naming = AnyObject::_assume(CORBA_ORB_init().resolve_initial_references(root.c_str()));
    EXPECT_EQ(naming.call<Name>("to_name", "a").length(), 1u);
    // The second call must not start before this line is logged, or it would still find the
    // connection open and prove nothing.
    EXPECT_NE(name_server->line_from("sendCloseConnection"), "");
    EXPECT_EQ(naming.call<Name>("to_name", "a/b").length(), 2u);
}

TEST_F(Foreign, TheirClientCallsOurServer) {
    const CORBA_ORB orb = CORBA_ORB_init();
    const ZepString root = orb.object_to_string(
        zepd::reference_to(server.location(), "NameService", "IDL:omg.org/CosNaming/NamingContext:1.0"));
    // The first way hands over a complete reference. The second gives just an address and a key,
    // from which their client has to make its own.
    for (const Texts& way :
         {Texts{"-ior", root.c_str()},
          Texts{"-ORBInitRef", "NameService=corbaloc::127.0.0.1:" + our_port() + "/NameService"}}) {
        // The text that their client prints is a reference again, and it is used below to call the
        // object. Without a good status there is none, so the test stops here.
        const auto [status, text] = run({"nameclt", way[0], way[1], "resolve", "TransactionCurrent"});
        ASSERT_EQ(status, 0) << text;
        EXPECT_EQ(
            CosTransactions::Current::_narrow(orb.resolve_initial_references(text.c_str())).get_status(),
            CosTransactions::Status::NoTransaction);
        EXPECT_EQ(run({"nameclt", way[0], way[1], "resolve", "a"}),
                  std::pair(1, std::string("resolve: NotFound exception: missing node\n")));
    }
}

TEST_F(Foreign, ReferencesAsText) {
    for (const char* order : BYTE_ORDERS) {
        const CORBA_ORB orb = orb_with({order});
        const std::string ours =
            orb.object_to_string(
                   zepd::reference_to("iiop://127.0.0.1:9;iiops://host:443", "KEY", "IDL:X:1.0", orb))
                .c_str();
        const auto [status, text] = run({"catior", ours});
        EXPECT_EQ(status, 0);
        // The plain address becomes a profile of IIOP 1.0. The secure one becomes a profile of
        // IIOP 1.1 with port 0, and its real port 443 stands in a component.
        for (const char* part :
             {"\"IDL:X:1.0\"", "IIOP 1.0 127.0.0.1 9 \"KEY\"", "IIOP 1.1 host 0 \"KEY\"", "port = 443"})
            EXPECT_NE(text.find(part), text.npos) << text;
        // A text cut off after 60 characters must be refused, which shows that their program does
        // check what it reads.
        EXPECT_EQ(run({"catior", ours.substr(0, 60)}).first, 1);
    }
    // Here the reference is made by their program from a type, an address and a key, and our
    // client must be able to log in with it.
    const std::string theirs =
        ChildProcess({"genior", "IDL:SessionManager/Manager:1.0", "127.0.0.1", our_port(), "SessionManager"})
            .line_from("IOR:");
    EXPECT_FALSE(log_in(theirs).is_nil());
}

} // namespace
