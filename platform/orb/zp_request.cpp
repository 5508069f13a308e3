// The caller's side of a call: how a request reaches its object, and how the reply comes back.
#include "orb/zp_orb.h"
#include "orb/zp_stream.h"

#include <atomic>

using namespace zp;
using Stage = Stream::Stage;

namespace {

constexpr int MOST_SENDINGS = 3;

// --- Within the process ------------------------------------------------------------------------------------

ZepCode call_servant(Stream& request) {
    const StreamPtr call = new_stream(request.orb, true);
    call->operation = request.operation;
    call->skip_reply = request.skip_reply;
    call->in = CdrReader(request.out.bytes, OWN_ORDER);
    call->objects_in = request.objects_out;
    call->beside_in = std::move(request.beside_out);
    const ZepCode outcome = call->run([&] { request.target->servant->serve(*call); });
    if (request.skip_reply)
        return ZEP_OK;
    if (outcome <= ZEP_USER_EXCEPTION) {
        request.in = CdrReader(call->out.bytes, OWN_ORDER);
        request.objects_in = call->objects_out;
        request.beside_in = std::move(call->beside_out);
    }
    return outcome;
}

// --- Over a connection -------------------------------------------------------------------------------------

// The arguments follow in the same buffer, since their alignment counts from the start of the message.
void write_header(Stream& request) {
    static std::atomic<uint32_t> last_id;
    request.request_id = ++last_id;

    CdrWriter caller = CdrWriter::encapsulation(request.orb->options.order);
    caller.put(thread_role().control);
    const size_t client_id_at = caller.put<uint64_t>(0); // The pool isn't chosen yet.

    CdrWriter& out = request.out = begin_message(MessageKind::Request, caller.order());
    out.put_count(1);
    out.put(CALLER_CONTEXT);
    out.put_octets(caller.bytes);
    request.client_id_at = out.bytes.size() - caller.bytes.size() + client_id_at;
    out.put(request.request_id);
    out.put(!request.skip_reply);
    out.put_octets(request.target->key);
    out.put_string(request.operation);
    out.put_octets(""); // This is the principal.
}

// A refusal tells the user more than that some other address was silent.
void connect(Stream& request) {
    ZepCode reason = request.target->pools.empty() ? ZEP_INV_OBJREF : ZEP_COMM_FAILURE;
    for (const std::shared_ptr<Pool>& pool : request.target->pools) {
        request.pool = pool.get();
        try {
            request.link = pool->take();
            return;
        } catch (const Failure& failure) {
            if (reason == ZEP_COMM_FAILURE)
                reason = failure.code;
        }
    }
    throw Failure{reason};
}

void send(Stream& request) {
    const Options& options = request.orb->options;
    request.client_id_at += insert_beside(request.out, 1, std::exchange(request.beside_out, {}));
    if (request.out.bytes.size() > options.message_limit)
        throw Failure{ZEP_IMP_LIMIT};
    end_message(request.out);
    connect(request);
    request.out.patch(request.client_id_at, request.pool->client_id);
    try {
        request.link->send(request.out.bytes, OsDeadline(options.reply_limit_ms));
    } catch (const Failure& failure) {
        // Reading will show whether the server had closed the connection in an orderly way.
        if (request.skip_reply || failure.code != ZEP_COMM_FAILURE)
            throw;
        request.link->socket.shut_down();
    }
    if (request.skip_reply)
        request.pool->give_back_posted(std::move(request.link));
}

ZepCode read_system_exception(CdrReader& in) {
    const std::string_view id = in.get_string();
    in.get<uint32_t>(); // Nobody asks for the minor code, or for how far the call had come.
    in.get<uint32_t>();
    for (int32_t code = ZEP_BAD_CONTEXT; code < ZEP_UNKNOWN; ++code) {
        if (id == system_exception_id(code))
            return static_cast<ZepCode>(code);
    }
    return ZEP_UNKNOWN;
}

ZepCode read_reply(Stream& request, CdrReader in) {
    for (uint32_t contexts = in.get_count(); contexts; --contexts) {
        const auto tag = in.get<uint32_t>();
        const std::string_view context = in.get_octets();
        if (tag == BESIDE_CONTEXT)
            request.beside_in = read_beside(context);
    }
    if (in.get<uint32_t>() != request.request_id)
        throw Failure{ZEP_COMM_FAILURE};
    const auto status = in.get<ReplyStatus>();
    request.pool->give_back(std::move(request.link));
    switch (status) {
    case ReplyStatus::Normal:
    case ReplyStatus::UserException:
        request.in = std::move(in);
        return status == ReplyStatus::Normal ? ZEP_OK : ZEP_USER_EXCEPTION;
    case ReplyStatus::SystemException: return read_system_exception(in);
    case ReplyStatus::Forward: throw Failure{ZEP_IMP_LIMIT};
    }
    throw Failure{ZEP_MARSHAL};
}

// Only an orderly close says that the request wasn't run, so nothing else has it sent again.
ZepCode receive(Stream& request) {
    const Options& options = request.orb->options;
    for (int sendings = 1;; ++sendings) {
        Message message = request.link->receive(options.message_limit, OsDeadline(options.reply_limit_ms));
        if (message.kind == MessageKind::Reply)
            return read_reply(request, std::move(message.body));
        if (message.kind != MessageKind::CloseConnection)
            throw Failure{ZEP_COMM_FAILURE};
        if (sendings == MOST_SENDINGS)
            throw Failure{ZEP_TRANSIENT};
        send(request);
    }
}

// The server learns that nobody waits for the reply any more.
void cancel(Stream& request) {
    CdrWriter message = begin_message(MessageKind::Cancel, request.orb->options.order);
    message.put(request.request_id);
    end_message(message);
    int32_t ignored;
    guarded(&ignored, [&] { request.link->send(message.bytes, OsDeadline(0)); });
}

// --- Both --------------------------------------------------------------------------------------------------

// Runs one half of an invocation, which gives the code so far. The log tells of our own failures, not of the
// exceptions with which an object answers.
void advance(ZepStream* stream, Stage from, ZepCode (*half)(Stream&)) {
    Stream& request = *static_cast<Stream*>(stream);
    if (request.code != ZEP_OK) {
        if (request.stage != Stage::Answered)
            request.stage = Stage::Failed;
        return;
    }
    if (request.stage != from || !request.target) {
        request.code = ZEP_BAD_INV_ORDER;
        return;
    }
    int32_t failure, ignored;
    const ZepCode answer = guarded(&failure, [&] { return half(request); });
    request.code = failure ? failure : answer;
    if (request.code > ZEP_USER_EXCEPTION) {
        request.stage = Stage::Failed;
        if (request.link && request.code != ZEP_COMM_FAILURE) { // The server hasn't closed it.
            if (from == Stage::Sent) // else it would take this for the rest of the request
                cancel(request);
            request.pool->give_up(std::move(request.link));
        }
        request.link.reset();
    }
    if (failure) {
        guarded(&ignored, [&] {
            log(request.operation + (request.pool ? " at " + request.pool->address.text() : "") + ": " +
                zep_exception_name(failure));
        });
    }
}

} // namespace

void ZepORB_async(ZepStream* stream) {
    advance(stream, Stage::Writing, [](Stream& request) {
        request.stage = Stage::Sent;
        if (!request.is_local)
            send(request);
        return ZEP_OK;
    });
}

void ZepStream_getReplyAsync(ZepStream* stream) {
    advance(stream, Stage::Sent, [](Stream& request) {
        request.stage = Stage::Answered;
        if (request.is_local)
            return call_servant(request);
        return request.skip_reply ? ZEP_OK : receive(request);
    });
}

bool Stream::call() {
    invoke(this);
    if (code > ZEP_USER_EXCEPTION)
        throw Failure{static_cast<ZepCode>(code)};
    return code == ZEP_OK;
}

StreamPtr zp::new_request(const Object& target, std::string_view operation, bool one_way) {
    if (!target)
        throw Failure{ZEP_INV_OBJREF};
    StreamPtr request = new_stream(target->orb, target->servant != nullptr);
    request->invoke = [](ZepStream* self) {
        ZepORB_async(self);
        ZepStream_getReplyAsync(self);
    };
    request->release = [](ZepStream* self) {
        StreamReleaser()(static_cast<Stream*>(self));
    };
    request->skip_reply = one_way;
    request->target = target;
    request->operation = operation;
    if (!request->is_local)
        write_header(*request);
    return request;
}

ZepStream* new_ZepStream(int32_t* code, const ZepObjectRef* handle, uint32_t one_way, const char* operation) {
    return guarded(code, [&] {
        if (!operation)
            throw Failure{ZEP_BAD_PARAM};
        return new_request(object_of(handle), operation, one_way).release();
    });
}
