/*
 * Serves one remote call from its request to its reply. readRequest turns the stream into
 * arguments by the signature, the script runs, and writeReply, replyException or writeErrorReply
 * sends back what came of it. The stream's code is the shared verdict: encode puts failures there,
 * and readRequest and writeReply answer from it. Flags for a signalled error, a written exception
 * and announced result sets keep the replies from getting in each other's way. The context finds
 * its call through the error callback, which is set from constructor to destructor.
 */
#include "appserver/marshaling/zepserving.h"

#include "appserver/host/zeplog.h"
#include "appserver/marshaling/zepencoding.h"
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "engine/errors/rtexcept.h"
#include "numbers/classes.h"

namespace {

// The namespaces of the class are modules: "IDL:shop/tools/refused:1.0".
std::u16string exception_id(COB_THIS* ctx, const std::u16string& package, const OB_RUNTIME_CLASS& type) {
    std::u16string path = OB_FOREIGN_CLASS(ctx, ob_class_key(type.group->id, type.handle)).name();
    for (size_t at; (at = path.find(u"::")) != path.npos;)
        path.replace(at, 2, u"/");
    return u"IDL:" + package + u'/' + path + u":1.0";
}

// What has arrived or been sent ends with the call, unless a script has kept it.
void let_go(COB_THIS* ctx, OB_MARSHALED& value) {
    value.lent.release(ctx);
    for (OB_MARSHALED& part : value.items)
        let_go(ctx, part);
}

} // namespace

// package_ refers to the session's own string, so the session must outlive the call. The callback
// data is what of() casts back to a call, and it is set together with hear_error.
ZEP_SERVED_CALL::ZEP_SERVED_CALL(ZEP_RemoteSessionServer& remote, ZepStream* stream, ZEP_SIGNATURE signature)
    : ZEP_MARSHALING(remote), stream_(stream), package_(remote.package) {
    signature_ = std::move(signature);
    ctx->error_callback = hear_error;
    ctx->error_callback_data = this;
}

// With the callback cleared, of() gives null again and a later error can't reach a call that is
// gone.
ZEP_SERVED_CALL::~ZEP_SERVED_CALL() {
    ctx->error_callback = nullptr;
    ctx->error_callback_data = nullptr;
}

void ZEP_SERVED_CALL::releaseValues() {
    let_go(ctx, result);
    for (OB_MARSHALED_ARGUMENT& argument : arguments)
        let_go(ctx, argument.value);
}

ZEP_SERVED_CALL* ZEP_SERVED_CALL::of(COB_THIS* ctx) {
    return ctx->error_callback == hear_error ? static_cast<ZEP_SERVED_CALL*>(ctx->error_callback_data)
                                             : nullptr;
}

// The work gives its encoding's failure. Whatever fails here is told by the stream's code.
void ZEP_SERVED_CALL::encode(const auto& work) try {
    // A code that the stream already has is kept, as ZEP_MARSHAL would say less. The handlers end
    // the function normally, so callers go on after a failure and have to look at the stream's
    // code.
    if (work() < 0 && stream_->code == ZEP_OK)
        stream_->code = ZEP_MARSHAL;
} catch (const ZepMissingCharacter& missing) {
    zep_log(u"KX Unable to send the character '%s' from %s", missing.character.c_str(), member_name.c_str());
    stream_->code = missing.completion_code();
} catch (const CORBA_SystemException& exception) {
    stream_->code = exception.completion_code();
}

// --- The request -------------------------------------------------------------------------------------------

bool ZEP_SERVED_CALL::readRequest() {
    const DKX_DUMP_LEVEL request_level(journal());
    dump(kind == OB_REQUEST_KIND::Invoke        ? u"Read Invoke Request: %u.%s\r\n"
         : kind == OB_REQUEST_KIND::SetProperty ? u"Read SetProp Request: %u.%s\r\n"
                                                : u"Read GetProp Request: %u.%s\r\n",
         target->id, member_name.c_str());
    encode([&] {
        const DKX_DUMP_LEVEL value_level(journal());
        // The second reader has no stream and makes the empty values for parameters that the
        // caller doesn't send.
        ZEP_VALUE_READER values(*this, stream_), empty_values(*this, nullptr);
        arguments.resize(signature_.parameters.size());
        // Slot 0 stands for the result, so argument i is at 1 + i. The arguments have their final
        // number by now, which keeps the pointers into them good. Slots for which nothing was read
        // stay null.
        std::vector<OB_MARSHALED*> read(1 + arguments.size());
        for (size_t i = 0; i < arguments.size(); ++i) {
            const auto& [type, by_reference, is_output_only] = signature_.parameters[i];
            ZEP_VALUE_READER& source = is_output_only ? empty_values : values;
            arguments[i] = {by_reference ? source.readReference(type) : source.readValue(type), by_reference};
            read[1 + i] = is_output_only ? nullptr : &arguments[i].value;
        }
        if (kind == OB_REQUEST_KIND::Invoke && member_name.ends_with(ZEP_INDICATORS) && values.is_sound()) {
            // With a signature that has indicators, a failed read of the count stays an error.
            // Otherwise the read is a trial: success turns the indicators on for the reply as
            // well, and failure is wiped from the stream.
            const auto count = zep_read<uint32_t>(stream_);
            if (!signature_.has_indicators)
                signature_.has_indicators = std::exchange(stream_->code, ZEP_OK) == ZEP_OK;
            values.readNullIndicators(count, read);
        }
        // A caller who can't tell an enumerated value doesn't change the property.
        if (kind == OB_REQUEST_KIND::SetProperty && values.lacks_values && values.is_sound()) {
            // The code is set before KX_FAIL is returned, so encode doesn't replace it with
            // ZEP_MARSHAL.
            stream_->code = ZEP_BAD_PARAM;
            return KX_FAIL;
        }
        return std::min(values.failure(), empty_values.failure());
    });
    stream_->ops->end_arguments(stream_);
    return stream_->code == ZEP_OK;
}

// --- The reply ---------------------------------------------------------------------------------------------

bool ZEP_SERVED_CALL::has_tabular_result() const {
    const ZEP_FORM form = zep_form_of(ctx, signature_.result.key);
    return form == ZEP_FORM::ResultSet || form == ZEP_FORM::ResultSets;
}

void ZEP_SERVED_CALL::announceResultSets() {
    // The flag is raised on the first call whatever the result's type, and a second call announces
    // nothing. For a result that isn't tabular, writeReply finds the flag and fails.
    if (!std::exchange(are_results_sent_, true) && has_tabular_result())
        stream_->ops->announce_results(stream_);
}

int32_t obZepResultsetNotify(COB_THIS* ctx) {
    ZEP_SERVED_CALL* call = ZEP_SERVED_CALL::of(ctx);
    if (call)
        call->announceResultSets();
    return call ? KX_OK : KX_FAIL;
}

int32_t ZEP_SERVED_CALL::writeReply() {
    // hear_error has already put an exception on the stream, and no normal reply may follow it.
    if (is_error_signalled_)
        return KX_OK;
    encode([&] {
        const DKX_DUMP_LEVEL reply_level(journal());
        dump(u"Write Invoke Reply:\r\n");
        const DKX_DUMP_LEVEL value_level(journal());
        ZEP_VALUE_WRITER values(*this, stream_);
        const bool has_result = signature_.result.code() != OB_VOID;
        if (has_result && are_results_sent_ && !has_tabular_result())
            return KX_FAIL;
        if (has_result && !are_results_sent_)
            values.writeValue(result, signature_.result);
        dump(
            u"Write Returned Reference Args: (%u)\r\n",
            static_cast<uint32_t>(std::ranges::count(arguments, true, &OB_MARSHALED_ARGUMENT::by_reference)));
        for (size_t i = 0; i < arguments.size(); ++i) {
            if (arguments[i].by_reference)
                values.writeValue(arguments[i].value, signature_.parameters[i].type);
        }
        // One writer serves the whole reply, because it gathers the null flags of nested parts
        // while the values are written and sends them here, after the last value.
        if (signature_.has_indicators)
            values.writeNullIndicators(has_result && !are_results_sent_ && result.isNull(), arguments);
        return values.failure();
    });
    return stream_->code == ZEP_OK ? KX_OK : KX_FAIL;
}

// --- Exceptions --------------------------------------------------------------------------------------------

void ZEP_SERVED_CALL::replyError(const RT_ERROR_STRUCT& record) {
    encode([&] {
        stream_->ops->begin_exception(stream_);
        zep_write(stream_, ZEP_RUNTIME_EXCEPTION);
        zep_write(stream_, ZepString::message(zep_join_error(record)));
        return KX_OK;
    });
}

// PopulateError only fills a record for the script. SignalError without arguments means the global one.
void ZEP_SERVED_CALL::hear_error(const RT_ERROR_STRUCT* record, uint32_t* result, uint32_t* action) {
    *result = 1;
    *action = RT_GO_ON;
    COB_THIS* ctx = record->context;
    ZEP_SERVED_CALL* call = of(ctx);
    if (record->is_populated)
        return;
    // The text is looked for in three places: the record, then the global error object, then a
    // general message that names the member.
    RT_ERROR_STRUCT told = *record;
    if (OB_OBJECT* global = told.text.empty() ? rt_global_error_object(ctx) : nullptr)
        told = rt_read_error(ctx, global, RT_GLOBAL_ERROR_FIELDS);
    if (const ShrValue name = call->member_name.c_str(); told.text.empty())
        rt_fill_error_struct(ctx, &told, rt_format_message(errors::ole_call_failed, {&name, 1}).c_str(),
                             errors::ole_call_failed);
    call->is_error_signalled_ = true;
    call->replyError(told);
}

// A run-time error is left to the error reply, which has its record.
void ZEP_SERVED_CALL::replyException(OB_OBJECT* exception) {
    const OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, exception);
    const auto descends_from = [&](uint16_t system_class) {
        return ob_is_an_ancestor(ctx, type->group, type->handle, ctx->sys_group, system_class, nullptr);
    };
    // Returning here leaves is_exception_written_ false, which lets writeErrorReply send the
    // record. CORBA's system exceptions go on even if they descend from runtimeerror.
    if (!type || (descends_from(classes::runtimeerror) && !descends_from(classes::corbasystemexception)))
        return;
    is_exception_written_ = true;
    if (descends_from(classes::corbasystemexception)) {
        stream_->code = zep_code_of_class(type->name);
        return zep_log(u"CORBA System Exception in KX Component: %s", type->name);
    }
    // A member that can't travel ends the list, and the caller is left with the exception's name.
    encode([&] {
        stream_->ops->begin_exception(stream_);
        zep_write(stream_, ZepString(exception_id(ctx, package_, *type)));
        OB_MARSHALED members;
        // If the copy fails, the name alone is sent. Fields before fields::throwable::text are
        // left out.
        if (ob_marshal_copy(border(ctx), exception, &members))
            ZEP_VALUE_WRITER(*this, stream_)
                .writeStructure(members, ob_class_key(type->group->id, type->handle),
                                fields::throwable::text);
        return KX_OK;
    });
    // Set after encode, so it replaces whatever code a failed member has left.
    stream_->code = ZEP_USER_EXCEPTION;
}

int32_t ZEP_SERVED_CALL::writeErrorReply(OB_REMOTE_ERROR error) {
    has_failed_ = true;
    // What replyException has written isn't followed by a second exception. The reply itself
    // counts as done, and has_failed() tells of the error.
    if (!is_exception_written_) {
        replyError(error.record);
        zep_log(u"Runtime Error in KX Component: %s", error.record.text.c_str());
    }
    return KX_OK;
}
