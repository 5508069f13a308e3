// Calls from several threads, and calls that are made while one is served.
#include "appserver/server_test.h"
#include "appserver/stubs/zepsecurity.h"

#include <future>

namespace {

// The certificate line lets the server offer secure_location() beside location().
struct Calls : ServerTest {
    Calls() : ServerTest("certificate " KX_CERTIFICATES "/server.pem\n") {}
};

TEST_F(Calls, ThreadsShareReferencesAndGetTheirOwnAnswers) {
    const auto provider = VlsSecurity::SSLServiceProvider::_narrow(
        CORBA_ORB_init().resolve_initial_references("SSLServiceProvider"));
    // The property is global, so it is set before the first secure log in and emptied again at the
    // end of the test.
    provider.setGlobalProperty("trustFiles", KX_CERTIFICATES "/authority.pem");
    for (const std::string& location : {server.location(), server.secure_location()}) {
        const auto shared = AnyObject::_assume(log_in(location).create("tests/witness"));
        // The threads are declared after shared, so they are joined before the reference they use
        // goes away.
        std::vector<std::jthread> threads;
        for (int32_t first : {1000, 2000, 3000, 4000}) {
            threads.emplace_back([&, first] {
                const auto own = AnyObject::_assume(log_in(location).create("tests/witness"));
                // The ranges don't overlap (1000 to 1099, 2000 to 2099 and so on), so an answer
                // meant for another thread can't pass. Odd numbers go to the thread's own object,
                // even ones to the shared one.
                for (int32_t number = first; number < first + 100; ++number)
                    EXPECT_EQ(AnyObject(number % 2 ? own : shared).call<int32_t>("echo__LL", number), number);
            });
        }
    }
    provider.setGlobalProperty("trustFiles", "");
    EXPECT_TRUE(eventually([&] { return server.client_objects() == 0; }));
}

TEST_F(Calls, CallsBackToTheHostingServerKeepTheControlId) {
    // The servant calls itself with depth - 1 until depth is 0, and the innermost call gives its
    // control id, which travels back through the outer ones. Depth 5 makes six nested calls.
    const AnyObject chain = served_by([&](ZepCall& call) {
        const auto itself = zep_read<AnyObject>(call.stream);
        const auto depth = zep_read<int32_t>(call.stream);
        EXPECT_FALSE(log_in("iiop://0:0").is_nil());
        zep_write(call.stream,
                  depth ? itself.call<int64_t>("f", itself, depth - 1) : static_cast<int64_t>(call.control));
    });
    const auto control = chain.call<int64_t>("f", chain, 0);
    EXPECT_EQ(chain.call<int64_t>("f", chain, 5), control);
    // The other thread starts a chain of its own, so it must see another id.
    std::thread([&] { EXPECT_NE(chain.call<int64_t>("f", chain, 1), control); }).join();
}

TEST_F(Calls, OneThreadCanHaveTwoCallsUnderWay) {
    const AnyObject witness = create("tests/witness");
    // Both requests must be sent before either is answered, so the server holds them until
    // release().
    server.faults.arm({zepd::Fault::Hold});
    const ZepStreamPtr calls[] = {zep_new_request(witness, "a__S"), zep_new_request(witness, "b__S")};
    for (const ZepStreamPtr& call : calls)
        zep_library().ZepORB_async(call.get());
    server.faults.release();
    // The replies are fetched in reverse order, so each must be matched to its request and not to
    // its turn.
    zep_library().ZepStream_getReplyAsync(calls[1].get());
    zep_library().ZepStream_getReplyAsync(calls[0].get());
    EXPECT_EQ(zep_read<ZepString>(calls[0].get()), "a()");
    EXPECT_EQ(zep_read<ZepString>(calls[1].get()), "b()");
}

// Two connections are idle when the request is posted, and another thread calls before it has been served.
TEST_F(Calls, AThreadsCallsFollowWhatItHasPosted) {
    const AnyObject witness = create("tests/witness");
    {
        const ZepStreamPtr calls[] = {zep_new_request(witness, "a__S"), zep_new_request(witness, "b__S")};
        for (const ZepStreamPtr& call : calls)
            zep_library().ZepORB_async(call.get());
        for (const ZepStreamPtr& call : calls)
            zep_library().ZepStream_getReplyAsync(call.get());
    }
    std::promise<void> released;
    std::vector<std::string> served;
    std::mutex served_lock;
    const AnyObject object = served_by([&](ZepCall& call) {
        // A future can be taken from the promise once, so "posted" may be served a single time.
        if (call.operation == "posted")
            released.get_future().wait();
        const std::scoped_lock lock(served_lock);
        served.push_back(call.operation + (call.is_awaited() ? " awaited" : ""));
    });

    const ZepStreamPtr posted = zep_new_request(object, "posted", true);
    posted->invoke(posted.get());
    std::atomic<bool> is_answered = false;
    std::jthread other([&] { is_answered = witness.call<ZepString>("c__S") == "c()"; });
    EXPECT_TRUE(eventually([&] { return is_answered.load(); }));
    // This is sent while "posted" is still held. If it took the other idle connection, it could be
    // served first and served would begin with "next awaited".
    const ZepStreamPtr next = zep_new_request(object, "next");
    zep_library().ZepORB_async(next.get());
    released.set_value();
    zep_library().ZepStream_getReplyAsync(next.get());
    EXPECT_EQ(served, (Texts{"posted", "next awaited"}));
}

} // namespace
