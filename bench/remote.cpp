// The round trip of a call to another session: with one number, and with a blob of 10 MB each way. Beside
// each kind of socket stands a bare echo of as many bytes.
#include "classes/instances/obobjloc.h"
#include "compiled_class.h"
#include "distrib/connections/dkxlistener.h"
#include "engine/calls/rtroutine.h"
#include "host/requests/obshared.h"
#include "host/run/obprocess.h"
#include "os/os_socket.h"

#include <benchmark/benchmark.h>
#include <thread>

namespace {

// The script side of every call. join() makes the load and finds `other`, either as a shared
// object or over a connection; small() and large() then each make one call to it. Space() gives
// 5'000'000 characters of two bytes, which is the 10'000'000 of LOAD_BYTES, so the two must change
// together.
constexpr char MEMBERS[] = R"(
    type variables
    connection link
    n_bench other
    blob load
    end variables
    public function long echo (long n); return n
    end function
    public function blob mirror (blob bytes); return bytes
    end function
    public subroutine join (string driver, string name);
    load = Blob(Space(5000000))
    if driver = "" then
        SharedObjectRegister("n_bench", "other")
        SharedObjectGet("other", other)
        return
    end if
    link = create connection
    link.driver = driver; link.application = name
    link.ConnectToServer()
    link.CreateInstance(other)
    end subroutine
    public subroutine small (); other.echo(1)
    end subroutine
    public subroutine large (); other.mirror(load)
    end subroutine)";

// The bytes of the small call and of its reply, with their frames.
constexpr size_t REQUEST_BYTES = 171;
constexpr size_t REPLY_BYTES = 63;
constexpr size_t LOAD_BYTES = 10'000'000;

// For Winsock the name is a port: listening on port 0 makes the system choose a free one, and the
// probe gives it up when the function ends. The other drivers get a name with the process number,
// which keeps two benchmarks at the same time apart.
std::u16string free_name(std::u16string_view driver) {
    OsSocket probe;
    const bool is_tcp = driver == u"Winsock" && probe.listen_tcp("", "0");
    return is_tcp ? shr_format(u"%u", probe.local_port()) : shr_format(u"bench%d", getpid());
}

// Without a driver the object is a shared one.
void call(benchmark::State& state, const char16_t* driver, const char16_t* routine) {
    const CompiledClass session(MEMBERS);
    COB_THIS* ctx = session.ctx;
    // A failed call then comes back as a negative status, which the loop below checks.
    ctx->error_policy = RT_ERRORS_TO_CALLER;
    FN_ProcessRegisterMain(ctx);
    const std::u16string name = free_name(driver);
    const auto server = Counted<DKX_LISTENER>::adopt(dkx_create_listener(ctx));
    server->putProperty(SMI_DRIVER_NAME, driver);
    server->putProperty(SMI_APPLICATION_NAME, name.c_str());
    if (*driver)
        server->startListening();

    RootHolder client = ob_create_obinst(ctx, session.key);
    OBDATA address[] = {ob_node(ob_dup_string(ctx, driver), OB_NEW_POINTER, OB_STRING),
                        ob_node(ob_dup_string(ctx, name.c_str()), OB_NEW_POINTER, OB_STRING)};
    // Connecting and making the blob happen here, before the clock runs.
    client->invokeDynamic(nullptr, 0, u"join", std::size(address), address, nullptr);
    for (auto _ : state) {
        if (client->invokeDynamic(nullptr, 0, routine, 0, nullptr, nullptr) < 0) {
            // SkipWithError only marks the benchmark as failed, so the loop has to be left by
            // hand.
            state.SkipWithError("the call has failed");
            break;
        }
    }
    // The client goes first, as it holds the connection and the reference to `other`. The shared
    // objects follow, and the process manager comes last.
    rt_nested(ctx, [&] { client.release(ctx); });
    ob_clear_shared_objects(ctx);
    ob_destroy_process_mgr();
}

// A socket may move fewer bytes than asked for, so this goes on with the rest until the span is
// empty. A failure or a closed connection gives false.
bool pass(OsSocket& socket, std::span<uint8_t> bytes, bool sends) {
    while (!bytes.empty()) {
        const OsSocketResult moved = sends ? socket.send(bytes) : socket.receive(bytes);
        if (!moved)
            return false;
        bytes = bytes.subspan(moved.count);
    }
    return true;
}

void bare_echo(benchmark::State& state, bool over_tcp, size_t load) {
    const std::string path = std::filesystem::temp_directory_path() / ("kxecho" + std::to_string(getpid()));
    OsSocket listener, near, far;
    // One thread can do both ends: a connection is complete once it waits in the listener's queue,
    // before accept() is called.
    const bool is_open =
        over_tcp ? listener.listen_tcp("", "0") && near.connect_tcp("", std::to_string(listener.local_port()))
                 : listener.listen_local(path) && near.connect_local(path);
    // The file is only needed for connecting, and the open sockets work on without it. Over TCP
    // there is none, and nothing happens.
    std::filesystem::remove(path);
    if (!is_open || !listener.accept(&far))
        return state.SkipWithError("there is no socket");

    // The bytes have no frames here, so both ends must count alike: 171 and the load on the way
    // there, 63 and the load on the way back. Otherwise each would wait for the other. The thread
    // stands after the sockets and is therefore joined before they are destroyed.
    const std::jthread echo([&] {
        std::vector<uint8_t> bytes(REQUEST_BYTES + load);
        while (pass(far, bytes, false) && pass(far, std::span(bytes).first(REPLY_BYTES + load), true)) {
        }
    });
    std::vector<uint8_t> bytes(REQUEST_BYTES + load);
    for (auto _ : state)
        benchmark::DoNotOptimize(pass(near, bytes, true) &&
                                 pass(near, std::span(bytes).first(REPLY_BYTES + load), false));
    // This ends the receive() in which the echo waits, and with it the thread. Without it the join
    // at the end of the function would never return.
    near.shut_down();
}

// Much of the work is done in other threads or spent waiting, which the processor time of this
// thread would leave out.
BENCHMARK_CAPTURE(call, shared_object, u"", u"small")->UseRealTime();
BENCHMARK_CAPTURE(call, in_process, u"Inproc", u"small")->UseRealTime();
BENCHMARK_CAPTURE(call, pipe, u"NamedPipes", u"small")->UseRealTime();
BENCHMARK_CAPTURE(bare_echo, pipe, false, 0)->UseRealTime();
BENCHMARK_CAPTURE(call, tcp, u"Winsock", u"small")->UseRealTime();
BENCHMARK_CAPTURE(bare_echo, tcp, true, 0)->UseRealTime();
BENCHMARK_CAPTURE(call, pipe_blob, u"NamedPipes", u"large")->UseRealTime();
BENCHMARK_CAPTURE(bare_echo, pipe_blob, false, LOAD_BYTES)->UseRealTime();
BENCHMARK_CAPTURE(call, tcp_blob, u"Winsock", u"large")->UseRealTime();
BENCHMARK_CAPTURE(bare_echo, tcp_blob, true, LOAD_BYTES)->UseRealTime();

} // namespace
