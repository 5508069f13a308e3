// The requests that run scripts, on the thread of the connection's session.
#include "classes/queries/obclassinfo.h"
#include "core/context/obroutine.h"
#include "distrib/oborequest.h"
#include "distrib/protocol/dkxmarshaling.h"
#include "distrib/protocol/dkxservice.h"
#include "distrib/protocol/dkxsession.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "h/rtdb.h"
#include "host/requests/obdispatch.h"
#include "host/run/fnsession.h"
#include "numbers/slots.h"

// --- The application's events ------------------------------------------------------------------------------

// A script that is inherited counts too.
static RT_EXEC_RESULT run_event(COB_THIS* ctx, uint32_t slot, const DKX_LOGIN& login) {
    const RT_CALL call = {0, FN_GetApplicationObInst(ctx), true};
    if (!call.instance || !ob_is_event_scripted(ctx, ob_get_obinst_class_hndl(ctx, call.instance), slot))
        return RT_NOT_OPENED;
    const auto text = [=](const std::u16string& value) {
        return ob_node(ob_dup_string(ctx, value.c_str()), OB_NEW_POINTER, OB_STRING);
    };
    OBDATA arguments[] = {text(login.user_id), text(login.password), text(login.connect_string)};
    const uint32_t result = rtRoutineExec(ctx, &call, arguments, std::size(arguments), slot, true, false);
    return result == RT_RAN && !ctx->pending_exception ? RT_RAN : RT_FAILED;
}

uint8_t dkx_connection_begin(COB_THIS* ctx, const DKX_LOGIN& login) {
    const RT_EXEC_RESULT result = run_event(ctx, slots::application::on_connectionbegin, login);
    if (result != RT_RAN)
        return result == RT_NOT_OPENED ? DKX_USER : DKX_REFUSED;
    const OB_VALUE_SLOT* answer = rtReturnValGet(ctx);
    const auto privilege = static_cast<uint8_t>(answer && !answer->node.is_null() ? answer->node.value : 0);
    rtReturnValFree(ctx);
    return privilege;
}

void dkx_connection_end(COB_THIS* ctx, const DKX_LOGIN& login) {
    if (run_event(ctx, slots::application::on_connectionend, login) == RT_RAN)
        rtReturnValFree(ctx);
}

// --- Requests ----------------------------------------------------------------------------------------------

// The privilege is looked at now, because the waits of the connectionbegin event serve requests too. Calls
// that were posted before the end of the session are still made.
void DKX_SESSION_SERVICE::execute(COB_THIS* ctx, Request& request) {
    const bool is_open = stage_ == Stage::Serving || request.code == DKX_INVOKE_ASYNC;
    const bool may_serve = !link->getListener() || (isAdmitted() && is_open);
    int32_t status;
    if (request.code == DKX_CREATE_SESSION)
        status = runConnectionBegin(ctx, request);
    else if (request.code == DKX_DISCONNECT)
        status = onDisconnect(ctx, request);
    else if (!may_serve)
        status = request.error.setErrorV(SMI_NO_SESSION, __LINE__);
    else
        status =
            request.code == DKX_CREATE_INSTANCE ? onCreateInstance(ctx, request) : onObjectRequest(request);
    if (status < 0)
        sendErrorReply(request);
    dkx_journal_memory(link->getJournal(), id, ctx);
}

void DKX_SESSION_SERVICE::abandon(Request& request) {
    request.error.setError(SMI_REQUEST_ABORTED);
    sendErrorReply(request);
    if (request.code == DKX_CREATE_SESSION || request.code == DKX_DISCONNECT)
        closeSession();
}

// --- The session's beginning and end -----------------------------------------------------------------------

int32_t DKX_SESSION_SERVICE::runConnectionBegin(COB_THIS* ctx, Request& request) {
    if (stage_ == Stage::Ended)
        return request.error.setError(SMI_REQUEST_ABORTED);
    OB_LOCAL_SESSION& own = *ob_get_local_session(ctx);
    server_ = new DKX_ConnectionServer(own, *link, client_session_id_);

    stage_ = Stage::Deciding;
    uint8_t granted = DKX_REFUSED;
    const std::optional<OB_REMOTE_ERROR> error =
        ob_work_for(ctx, OB_CALLER::Outside, [&] { granted = dkx_connection_begin(ctx, login_); });
    const bool is_to_end = std::exchange(stage_, Stage::Serving) == Stage::EndsWhenDecided;
    if (error) {
        request.error.setRuntimeError(error->record);
        sendErrorReply(request);
    } else {
        privilege_ = granted;
        if (isAdmitted())
            link->setPeer(SMI_PEER::Admitted);
        const Counted<SMI_MESSAGE> reply = newReply(request, DKX_SESSION);
        reply->writeULong(own.getSessionId());
        reply->writeByte(isAdmitted() ? granted : uint8_t{DKX_REFUSED});
        send(*reply);
    }

    if (!isAdmitted())
        closeSession();
    else if (Request end; is_to_end)
        onDisconnect(ctx, end);
    return KX_OK;
}

// Whoever was let in gets his connectionend event, once. The session ends also when that fails.
int32_t DKX_SESSION_SERVICE::onDisconnect(COB_THIS* ctx, Request& request) {
    if (stage_ != Stage::Serving) {
        if (stage_ == Stage::Deciding)
            stage_ = Stage::EndsWhenDecided;
        return request.message ? request.error.setError(SMI_REQUEST_ABORTED) : KX_OK;
    }
    stage_ = Stage::Ended;
    OB_LOCAL_SESSION& own = *ob_get_local_session(ctx);
    const auto tell = [&](uint32_t categories, const char16_t* outcome, int32_t status) {
        journal(categories, errors::journal_client_disconnect, id, login_.user_id.c_str(), DKX_WITHHELD,
                own.getSessionId(), outcome, status);
    };
    tell(SMI_JOURNAL_CALLS, SMI_BEGUN, 0);

    // The end of the session would commit what its client had no time to complete. Calls that wait may still
    // do so, and a script that is at work. What the event writes counts in any case, unless there is such a
    // script.
    if (!request.message && is_cut_off_) {
        if (ctx->call_depth) {
            own.ends_half_done = true;
        } else {
            serveRest(ctx);
            rtdb_roll_back_all(ctx);
        }
    }
    link->removeAllObjects();
    ob_work_for(ctx, OB_CALLER::Outside, [&] { own.releaseUnreferenced(); });
    const std::optional<OB_REMOTE_ERROR> error = ob_work_for(ctx, OB_CALLER::Outside, [&] {
        if (isAdmitted())
            dkx_connection_end(ctx, login_);
    });
    tell(SMI_JOURNAL_CONNECTION, smi_outcome(error ? KX_FAIL : KX_OK), error ? KX_FAIL : KX_OK);
    if (server_)
        ob_work_for(ctx, OB_CALLER::Outside, [&] { server_->getRemoteSession()->disconnectObjects(); });

    if (error) {
        request.error.setRuntimeError(error->record);
        sendErrorReply(request);
    } else if (request.message) {
        send(*newReply(request, DKX_DONE));
    }
    if (!request.message && is_forced_)
        send(*dkx_new_request(*link, DKX_WAS_FORCED_DISCONNECT));
    endLink();
    serveRest(ctx);
    closeSession();
    return KX_OK;
}

void DKX_SESSION_SERVICE::endLink() {
    stage_ = Stage::Ended;
    is_accepting_ = false;
    login_.password.clear();
    link->close();
}

// The calls that are posted already may need answers, which a closed session doesn't get. Those that they
// post in turn are left to its end, since a script may go on posting for ever.
void DKX_SESSION_SERVICE::serveRest(COB_THIS* ctx) {
    uint32_t more = 1;
    for (size_t left = ctx->request_queue->requestCount(); left && more; --left)
        ob_execute_single_message(ctx, 0, 0, &more);
}

// The session's thread ends it when it has left its loops.
void DKX_SESSION_SERVICE::closeSession() {
    endLink();
    std::unique_lock guard(*link);
    const Counted<OB_LOCAL_SESSION> ended = std::move(session_);
    guard.unlock();
    if (ended)
        ended->close();
}

// --- Objects -----------------------------------------------------------------------------------------------

// Once a script has halted the session, no constructor runs any more.
int32_t DKX_SESSION_SERVICE::onCreateInstance(COB_THIS* ctx, Request& request) {
    const std::u16string class_name = dkx_read_text(*request.body);
    OB_LOCAL_SESSION& own = *ob_get_local_session(ctx);
    journal(SMI_JOURNAL_CALLS, errors::journal_create_object, own.getSessionId(), class_name.c_str(), 0,
            SMI_BEGUN, 0);
    int32_t status = request.check();
    Counted<OB_REMOTE_REFERENCE> made;
    if (status >= 0) {
        const std::optional<OB_REMOTE_ERROR> error = ob_work_for(ctx, OB_CALLER::Outside, [&] {
            if (OB_OBJECT * object;
                own.createInstance(class_name.c_str(), &object) >= 0 && object && !ctx->stop)
                made = own.referenceObject(object);
        });
        if (error) {
            request.error.setRuntimeError(error->record);
            status = KX_FAIL;
        } else if (!made) {
            status = ctx->stop ? request.error.setError(SMI_REQUEST_ABORTED)
                               : request.error.setErrorV(SMI_NO_CLASS, class_name.c_str(), __LINE__);
        }
    }
    const uint32_t object_id = status < 0 ? 0 : made->id;
    if (status >= 0) {
        link->addObject(*made);
        made = nullptr;
        const Counted<SMI_MESSAGE> reply = newReply(request, DKX_OBJECT);
        reply->writeULong(object_id);
        send(*reply);
    }
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_create_object, own.getSessionId(), class_name.c_str(),
            object_id, smi_outcome(status), status);
    return status;
}

int32_t DKX_SESSION_SERVICE::onObjectRequest(Request& request) {
    const Counted<DKX_Connection> owner = connection();
    if (!owner || !owner->isConnected())
        return request.error.setErrorV(SMI_NO_SESSION, __LINE__);
    const Counted marshaler(new DKX_MARSHALING(*owner, *owner->getRemoteSession()));
    marshaler->target = std::move(request.target);
    if (const int32_t status = marshaler->readRequest(request.code, *request.message, *request.body);
        status < 0) {
        request.error = marshaler->fault;
        return status;
    }
    return OB_OBJECT_REQUEST::create(*marshaler)->execute(owner->session->getContext());
}
