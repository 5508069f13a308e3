// Calls from several threads, and calls that are made while one is served.
#include "appserver/server_test.h"
#include "appserver/stubs/zepsecurity.h"

namespace {

struct Calls : ServerTest {
    Calls() : ServerTest("certificate " KX_CERTIFICATES "/server.pem\n") {}
};

TEST_F(Calls, ThreadsShareReferencesAndGetTheirOwnAnswers) {
    const auto provider = VlsSecurity::SSLServiceProvider::_narrow(
        CORBA_ORB_init().resolve_initial_references("SSLServiceProvider"));
    provider.setGlobalProperty("trustFiles", KX_CERTIFICATES "/authority.pem");
    for (const std::string& location : {server.location(), server.secure_location()}) {
        const auto shared = AnyObject::_assume(log_in(location).create("tests/witness"));
        std::vector<std::jthread> threads;
        for (int32_t first : {1000, 2000, 3000, 4000}) {
            threads.emplace_back([&, first] {
                const auto own = AnyObject::_assume(log_in(location).create("tests/witness"));
                for (int32_t number = first; number < first + 100; ++number)
                    EXPECT_EQ(AnyObject(number % 2 ? own : shared).call<int32_t>("echo__LL", number), number);
            });
        }
    }
    provider.setGlobalProperty("trustFiles", "");
    EXPECT_TRUE(eventually([&] { return server.client_objects() == 0; }));
}

TEST_F(Calls, CallsBackToTheHostingServerKeepTheControlId) {
    const AnyObject chain = served_by([&](ZepCall& call) {
        const auto itself = zep_read<AnyObject>(call.stream);
        const auto depth = zep_read<int32_t>(call.stream);
        EXPECT_FALSE(log_in("iiop://0:0").is_nil());
        zep_write(call.stream,
                  depth ? itself.call<int64_t>("f", itself, depth - 1) : static_cast<int64_t>(call.control));
    });
    const auto control = chain.call<int64_t>("f", chain, 0);
    EXPECT_EQ(chain.call<int64_t>("f", chain, 5), control);
    std::thread([&] { EXPECT_NE(chain.call<int64_t>("f", chain, 1), control); }).join();
}

TEST_F(Calls, OneThreadCanHaveTwoCallsUnderWay) {
    const AnyObject witness = create("tests/witness");
    server.faults.arm({zepd::Fault::Hold});
    const ZepStreamPtr calls[] = {zep_new_request(witness, "a__S"), zep_new_request(witness, "b__S")};
    for (const ZepStreamPtr& call : calls)
        zep_library().ZepORB_async(call.get());
    server.faults.release();
    zep_library().ZepStream_getReplyAsync(calls[1].get());
    zep_library().ZepStream_getReplyAsync(calls[0].get());
    EXPECT_EQ(zep_read<ZepString>(calls[0].get()), "a()");
    EXPECT_EQ(zep_read<ZepString>(calls[1].get()), "b()");
}

} // namespace
