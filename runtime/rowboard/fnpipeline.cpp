// The class `pipeline`: its pipe in the pipeline engine, its definition, and the events of a run.
#include "dpl/dpl.h"
#include "groups/loading/obliblist.h"
#include "host/descriptors/fnactobj.h"
#include "host/events/fnfire.h"
#include "host/run/fnsession.h"
#include "numbers/fields.h"
#include "os/os_module.h"
#include "rowboard/fnrbcall.h"
#include "rowboard/fnsettings.h"
#include "rowboard/sql/rtdb_session.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_encoding.h"

namespace {

using pipeline_field = fields::pipeline;

// One of the two transactions of a run. A script may disconnect or destroy it at any event.
struct Party {
    Party() = default;
    // The record is held weakly, so a party does not keep a transaction alive that a script ends
    // during the run.
    Party(COB_THIS* ctx, OB_OBJECT* given)
        : object(given), record(given ? rtdb_resolve_shared(ctx, given) : nullptr) {}

    // The record is looked at afresh on each call. One that is gone or disconnected gives an empty
    // DP_END, and its null connection is what perform and FN_PipelineNotify test for.
    DP_END end() const {
        const std::shared_ptr<RTDB_TRANS> trans = record.lock();
        return trans && trans->is_connected ? DP_END{trans->connection.get(), trans->autocommit} : DP_END{};
    }

    RootHolder object;
    std::weak_ptr<RTDB_TRANS> record;
};

// It lies in the frame of Start or Repair, and holds what the events need.
struct Run {
    // The pipeline's events are fired at the first, and the second takes the engine's error
    // object. A repair leaves `errors` empty.
    RootHolder pipeline, errors;
    std::optional<Party> source; // A repair has none.
    Party destination;
};

} // namespace

// What the engine hands back with each notification. fnpipeCreate makes one for each new pipe, and
// the Closed notification deletes it. `run` is set only while perform is inside an engine call, so
// it also marks the pipe as busy.
struct DP_CONTEXT {
    COB_THIS* ctx;
    DP_PIPE* pipe;
    Run* run = nullptr;
};

namespace {

// --- The engine --------------------------------------------------------------------------------------------

// The module is never freed. Each entry may be missing.
struct PipelineEngine {
    // This member must stay ahead of the entries: members are initialised in the order of their
    // declaration, and each entry's initialiser calls find, which reads `module`.
    OsModule* module = os_module_load_placed(DP_MODULE);

    template <class Entry>
    Entry* find(const char* name) const {
        return module ? reinterpret_cast<Entry*>(os_module_symbol(module, name)) : nullptr;
    }

#define ENTRY(member, name) decltype(&name) member = find<decltype(name)>(#name)
    ENTRY(prepare, DP_RTRBRegister);
    ENTRY(create, DP_RTCreatePipe);
    ENTRY(cancel, DP_RTCancelPipe);
    ENTRY(close, DP_RTClosePipe);
    ENTRY(repair, DP_RTRepairPipe);
    ENTRY(run, DP_RTRunPipe);
#undef ENTRY
};

const PipelineEngine& FN_PipelineEngineLoad() {
    static const PipelineEngine engine;
    return engine;
}

// Scripts can write the field `anchor`, so the address is taken from where they can't.
DP_PIPE* FN_PipelineGetPipe(COB_THIS* ctx, OB_OBJECT* instance) {
    return static_cast<DP_PIPE*>(instance ? ob_get_underlying_object(ctx, instance) : nullptr);
}

void FN_PipelineSetNativeObject(COB_THIS* ctx, OB_OBJECT* instance, DP_PIPE* pipe) {
    ob_set_underlying_object(ctx, instance, pipe);
}

// It is empty when there is none.
std::u16string FN_PipelineGetSyntax(COB_THIS* ctx, OB_OBJECT* instance) {
    return FN_FIELDS{ctx, instance}.text(pipeline_field::syntax);
}

// Only DP_DONE is translated, to 1. Any other answer reaches the script as it is, cut to 16 bits.
int16_t script_result(int32_t answer) {
    return static_cast<int16_t>(answer == DP_DONE ? 1 : answer);
}

// --- Notifications -----------------------------------------------------------------------------------------

void tell_error(COB_THIS* ctx, const Party& party, const DBI_STATUS& status) {
    const FN_FIELDS out = {ctx, party.object.get()};
    out.set_long(fields::transaction::sqlcode, DBI_FAILED);
    out.set_long(fields::transaction::sqldbcode, status.db_code);
    out.set_text(fields::transaction::sqlerrtext, status.text);
}

void pass_on(COB_THIS* ctx, const Run& run, const DP_NOTIFICATION& notification) {
    const FN_FIELDS pipeline = {ctx, run.pipeline.get()};
    // An exception left by an earlier event stops further ones from being fired, while the fields
    // and the error object are still brought up to date.
    const auto fire = [&](uint32_t event) {
        if (!ctx->pending_exception)
            FN_TriggerEventByToken(ctx, pipeline.instance, 0, 0, event);
    };
    switch (notification.kind) {
    case DP_NOTIFICATION::Progress:
        // The counts are stored before the event is fired, so that its script reads those of this
        // notification.
        pipeline.set_long(pipeline_field::rowsread, notification.counts.read);
        pipeline.set_long(pipeline_field::rowswritten, notification.counts.written);
        pipeline.set_long(pipeline_field::rowsinerror, notification.counts.in_error);
        return fire(events::kxm_pipemeter);
    case DP_NOTIFICATION::Start: return fire(events::kxm_pipestart);
    case DP_NOTIFICATION::End: return fire(events::kxm_pipeend);
    case DP_NOTIFICATION::ErrorObject:
        FN_RowboardReplaceObject(ctx, run.errors.get(), notification.error_object);
        return;
    case DP_NOTIFICATION::DatabaseError:
        // DP_SOURCE_FAILED presupposes a run with a source, as `run.source` is dereferenced here
        // unchecked.
        return tell_error(ctx, notification.side == DP_SOURCE_FAILED ? *run.source : run.destination,
                          notification.status);
    default: return;
    }
}

// The context may end in an event, and the pipe and the run stay until the engine returns.
bool FN_PipelineNotify(const DP_NOTIFICATION& notification, DP_CONTEXT* context) {
    // These are copies, so they don't depend on the context after this line.
    const auto [ctx, pipe, run] = *context;
    // Closed comes first because a pipe may be closed outside a run, when `run` is null and must
    // not be dereferenced. The context is gone after it, so it has to be the pipe's last
    // notification.
    if (notification.kind == DP_NOTIFICATION::Closed) {
        delete context;
        return false;
    }
    pass_on(ctx, *run, notification);
    // The event's script may have disconnected either transaction, so both ends are read again
    // before the engine goes on. Otherwise the pipe would keep the address of a connection that
    // has ended.
    pipe->source = run->source ? run->source->end() : DP_END{};
    pipe->destination = run->destination.end();
    // True needs a connected destination, a connected source unless this is a repair, and the
    // consent of rtdb_result.
    return pipe->destination.connection && (pipe->source.connection || !run->source) && rtdb_result(ctx);
}

// Gives `call` the pipe, linked to the run. The transactions' events may have ended any of its parts.
int16_t perform(COB_THIS* ctx, Run& run, const auto& call) {
    DP_PIPE* pipe = FN_PipelineGetPipe(ctx, run.pipeline.get());
    // A pipe whose `run` is set is already inside the engine, so a Start or Repair called from one
    // of its own events fails here instead of replacing the outer run.
    if (!pipe || pipe->context->run || !run.destination.end().connection ||
        (run.source && !run.source->end().connection))
        return DP_FAILED;
    // The link must stand before the call, since FN_PipelineNotify dereferences it at the first
    // notification.
    pipe->context->run = &run;
    const int32_t answer = call(pipe);
    // An event may have destroyed the pipeline during the call. fnpipeDestroy detaches the pipe
    // first, so a differing address here means that the context may no longer be touched.
    if (FN_PipelineGetPipe(ctx, run.pipeline.get()) == pipe)
        pipe->context->run = nullptr;
    return script_result(answer);
}

int16_t start(COB_THIS* ctx, OB_OBJECT* source, OB_OBJECT* destination, OB_OBJECT* errors,
              const RbArguments& arguments) {
    Run run = {RootHolder(ctx->curr_instance), RootHolder(errors), {}, {}};
    // Resolving the source can run scripts that destroy the destination, so it is held weakly
    // until its own turn.
    const WeakHolder second(destination);
    run.source.emplace(ctx, source);
    run.destination = Party(ctx, second.get());
    // This copy lasts for the whole run, so the text passed to the engine stays valid even if an
    // event's script assigns the field anew.
    const std::u16string definition = FN_PipelineGetSyntax(ctx, run.pipeline.get());
    const auto entry = FN_PipelineEngineLoad().run;
    if (!entry || definition.empty() || !FN_ActObjFromInstance(ctx, run.errors.get()))
        return DP_FAILED;
    return perform(ctx, run, [&](DP_PIPE* pipe) {
        // perform has just found both ends connected, and no script runs between that check and
        // these lines. The pipe only borrows `arguments`, which live in the frame of fnStart.
        pipe->source = run.source->end();
        pipe->destination = run.destination.end();
        pipe->arguments = &arguments;
        return entry(pipe, definition.c_str());
    });
}

} // namespace

// --- The definition ----------------------------------------------------------------------------------------

void FN_PipelineLoadSyntax(COB_THIS* ctx, OB_OBJECT* pipeline) {
    const FN_FIELDS own = {ctx, pipeline};
    const std::u16string name = own.text(pipeline_field::dataobject);
    if (name.empty())
        return;
    // The first library with the entry wins, in the order of the list. For a `dataobject` of
    // d_copy the entry is d_copy.srp; if no library has it, `syntax` stays as it was.
    for (const std::u16string& path : ob_library_names(ctx)) {
        const std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)> library(
            shr_lib_open(path.c_str(), ShrLibMode::Read), shr_lib_close);
        if (!library ||
            shr_lib_open_entry(library.get(), (name + u".srp").c_str(), ShrLibMode::Read, nullptr) != 0)
            continue;
        const std::span<const uint8_t> bytes = shr_lib_entry_bytes(library.get());
        // The bytes are decoded while the library is still open, as it closes on leaving this turn
        // of the loop.
        return own.set_text(pipeline_field::syntax,
                            ShrEncoding(ShrEncoding::UTF16LE)
                                .decode({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
    }
}

// --- Script functions --------------------------------------------------------------------------------------

// A class may name its definition as an initial value, which no assignment tells of.
uint32_t fnpipeCreate(COB_THIS* ctx, uint32_t) {
    const PipelineEngine& engine = FN_PipelineEngineLoad();
    OB_OBJECT* instance = ctx->curr_instance;
    DP_PIPE* pipe = FN_PipelineGetPipe(ctx, instance);
    // An instance that already has a pipe keeps it, so a second call makes no other and returns
    // the same address.
    if (!pipe && instance && FN_RtActive(ctx) && engine.create &&
        (pipe = engine.create(ctx, FN_PipelineNotify))) {
        // The context is set before the pipe is attached, because perform reads `pipe->context` of
        // any pipe it finds on an instance.
        pipe->context = new DP_CONTEXT{ctx, pipe};
        FN_PipelineSetNativeObject(ctx, instance, pipe);
        if (FN_PipelineGetSyntax(ctx, instance).empty())
            FN_PipelineLoadSyntax(ctx, instance);
    }
    if (engine.prepare)
        engine.prepare(0);
    return fn_return(ctx, static_cast<FnLongPtr>(reinterpret_cast<intptr_t>(pipe)), !instance);
}

uint32_t fnpipeDestroy(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> int16_t {
        DP_PIPE* pipe = FN_PipelineGetPipe(ctx, self.instance);
        const auto entry = FN_PipelineEngineLoad().close;
        if (!pipe || !entry)
            return DP_FAILED;
        // Detaching comes before closing, so that no script finds a pipe that is being closed.
        // Without the close entry the pipe stays attached and the call fails.
        FN_PipelineSetNativeObject(ctx, self.instance, nullptr);
        return script_result(entry(pipe));
    });
}

uint32_t fnStart(COB_THIS* ctx, uint32_t) {
    FnArguments in(ctx);
    // Declarators are initialised from left to right, so the three objects are read in the
    // script's order.
    const auto source = in.next<OB_OBJECT*>(), destination = in.next<OB_OBJECT*>(),
               errors = in.next<OB_OBJECT*>();
    if (!ctx->curr_instance || !source || !destination || !errors)
        return fn_return<int16_t>(ctx, DP_FAILED, !ctx->curr_instance || in.met_null());
    RbArguments arguments;
    while (in.has_more()) {
        std::optional<RbArgument> argument = FN_RowboardArgument(ctx, in.next<FnValue>());
        // This leaves before either transaction is resolved, so a mixed array causes none of their
        // events.
        if (!argument)
            return fn_return<int16_t>(ctx, DP_MIXED_ARRAY);
        arguments.push_back(std::move(*argument));
    }
    return fn_return(ctx, start(ctx, source, destination, errors, arguments));
}

uint32_t fnRepair(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, OB_OBJECT* destination) -> int16_t {
        Run run = {RootHolder(self.instance), {}, {}, Party(ctx, destination)};
        return perform(ctx, run, [&](DP_PIPE* pipe) -> int32_t {
            const auto entry = FN_PipelineEngineLoad().repair;
            // The end is read only here, after perform has tested it, and not when the run is set
            // up.
            const DP_END end = run.destination.end();
            return entry ? entry(pipe, end.connection, end.autocommit) : DP_FAILED;
        });
    });
}

uint32_t fnCancel(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> int16_t {
        DP_PIPE* pipe = FN_PipelineGetPipe(ctx, self.instance);
        const auto entry = FN_PipelineEngineLoad().cancel;
        return script_result(pipe && entry ? entry(pipe) : DP_FAILED);
    });
}
