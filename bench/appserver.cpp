// The request broker over the loopback address: a call beside a bare echo of as many bytes, and result sets
// of growing size, whose time for each row should stay the same.
#include "appserver/stubs/zeptables.h"
#include "classes/instances/obobjloc.h"
#include "compiled_class.h"
#include "core/context/obowned.h"
#include "engine/calls/rtroutine.h"
#include "orb/zpserver.h"
#include "os/os_module.h"
#include "os/os_socket.h"

#include <benchmark/benchmark.h>

#include <thread>

using namespace TabularResults;

namespace {

struct Source : ZepProxy<Source, "Source"> {
    int32_t echo(int32_t number) const { return call<int32_t>(__func__, number); }
};

class Service : ZepService {
public:
    explicit Service(ResultSet table = {}) : table_(std::move(table)) {
        int32_t code;
        const auto start = reinterpret_cast<decltype(&new_ZepServer)>(
            os_module_symbol(zep_library().module, "new_ZepServer"));
        server_.reset(start(&code, this, nullptr));
        location = "iiop://127.0.0.1:" + std::to_string(server_->port());
        source = Source::_assume(CORBA_ORB_init().resolve_initial_references(location.c_str()));
    }

    std::string location;
    Source source;

private:
    bool has_object(const std::string&) override { return true; }
    void serve(ZepCall& call) override {
        if (call.operation.starts_with("rows"))
            zep_write(call.stream, table_);
        else if (call.operation == "_is_a")
            zep_write(call.stream, true);
        else
            zep_write(call.stream, zep_read<int32_t>(call.stream));
    }

    const ResultSet table_;
    std::unique_ptr<ZepServer> server_;
};

// The script is its own proxy class.
constexpr char MEMBERS[] = R"(
    type variables
    n_bench other
    end variables
    public function long echo (long n); return n
    end function
    public function resultset rows (); resultset none; return none
    end function
    public subroutine join (string location); zephraorb broker; corbaobject found
    broker = create zephraorb; broker.init("")
    broker.string_to_object(location, found); found._narrow(other, "Source")
    end subroutine
    public subroutine call_once (); other.echo(1)
    end subroutine
    public subroutine fetch (); other.rows()
    end subroutine)";

void run_script(benchmark::State& state, const Service& service, const char16_t* routine) {
    const CompiledClass session(MEMBERS);
    COB_THIS* ctx = session.ctx;
    ctx->error_policy = RT_ERRORS_TO_CALLER;
    RootHolder client = ob_create_obinst(ctx, session.key);
    OBDATA location =
        ob_node(ob_dup_string(ctx, shr_from_utf8(service.location).c_str()), OB_NEW_POINTER, OB_STRING);
    client->invokeDynamic(nullptr, 0, u"join", 1, &location, nullptr);
    for (auto _ : state) {
        if (client->invokeDynamic(nullptr, 0, routine, 0, nullptr, nullptr) < 0) {
            state.SkipWithError("the call has failed");
            break;
        }
    }
    rt_nested(ctx, [&] { client.release(ctx); });
}

void bare_echo(benchmark::State& state) {
    using Message = std::array<uint8_t, 96>;
    OsSocket listener, client, served;
    if (!listener.listen_tcp("", "0") || !client.connect_tcp("", std::to_string(listener.local_port())) ||
        !listener.accept(&served))
        return state.SkipWithError("no connection");
    const std::jthread echo([&] {
        for (Message message; served.receive(message) && served.send(message);) {
        }
    });
    Message message{};
    for (auto _ : state)
        benchmark::DoNotOptimize(client.send(message) && client.receive(message));
    client.shut_down();
}
BENCHMARK(bare_echo)->UseRealTime();

void call(benchmark::State& state) {
    const Service service;
    for (auto _ : state)
        benchmark::DoNotOptimize(service.source.echo(1));
}
BENCHMARK(call)->UseRealTime();

void script_call(benchmark::State& state) {
    run_script(state, Service(), u"call_once");
}
BENCHMARK(script_call)->UseRealTime();

void result_set(benchmark::State& state) {
    ResultSet table{static_cast<uint32_t>(state.range(0)), {}};
    table.columns.set_length(3);
    table.columns[0].data.type = ColumnType::Integer;
    table.columns[1].data.type = ColumnType::VarChar;
    table.columns[2].data.type = ColumnType::Decimal;
    for (Column& column : table.columns) {
        ColumnData::visit(column.data, [&](auto& values) { values.set_length(table.rowCount); });
        column.nulls.set_length(table.rowCount);
    }
    std::ranges::fill(table.columns[1].data.charValues, ZepString("Somewhere by the Sea"));
    std::ranges::fill(table.columns[2].data.decimalValues, BCD::Decimal{0, 2, 0x01, 0x23, 0x45});

    run_script(state, Service(std::move(table)), u"fetch");
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(result_set)->RangeMultiplier(10)->Range(1'000, 100'000)->UseRealTime();

} // namespace
