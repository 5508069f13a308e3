/*
 * Carries calls, reads and writes of fields, destruction and release of remote objects over a
 * link, at both of its ends. The caller's end goes through writeRequest, sendRequest and
 * readReply, and through handleFailure when something went wrong; the object's end goes through
 * readRequest and then writeReply or writeErrorReply. Both work on the same description of an
 * operation: its kind, member, arguments and result. Names travel instead of slots or indexes, so
 * the object's end binds a name to its own classes before the operation can run.
 */
#include "distrib/protocol/dkxmarshaling.h"

#include "classes/calls/obsearch.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "distrib/obproxy.h"
#include "distrib/protocol/dkxsession.h"
#include "distrib/protocol/dkxvalues.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "shr/text/shr_text.h"

namespace {

constexpr char16_t EVENT_MARK = u'+';
constexpr uint32_t PUBLIC = 0;

// A property's `member` is an index into this list. It has a meaning only together with the class
// for which the list was made, so it is never sent; the name is.
std::vector<OB_FIELD_INFO> fields_of(COB_THIS* ctx, OB_CLASS_KEY type) {
    return ob_collect_fields(ctx, ob_resolve_class(ctx, type), true);
}

// Like a routine's signature it names a class without its namespace, which may differ at the other end.
const char16_t* type_name(COB_THIS* ctx, const OB_FIELD_INFO& field) {
    const char16_t* name = ob_class_name(ctx, field.type_group, field.value.type);
    return name ? name : u"";
}

OB_FOREIGN_CLASS class_of(COB_THIS* ctx, const OB_FIELD_INFO& field) {
    return {ctx, ob_class_key(field.type_group, field.value.type)};
}

} // namespace

DKX_MARSHALING::DKX_MARSHALING(DKX_Connection& connection, OB_IREMOTE_SESSION& peer)
    : DKX_WITH_JOURNAL(u"DKX_MARSHALING", connection.link, true), connection_(&connection), peer_(&peer) {}

// Only a call has two codes. The other end gets is_synchronous back from the code alone, so a kind
// that waits for a reply must not share a code with one that doesn't.
DKX_REQUEST_CODE DKX_MARSHALING::requestCode() const {
    switch (kind) {
    case OB_REQUEST_KIND::Invoke: return is_synchronous ? DKX_INVOKE : DKX_INVOKE_ASYNC;
    case OB_REQUEST_KIND::SetProperty: return DKX_SET_PROPERTY;
    case OB_REQUEST_KIND::GetProperty: return DKX_GET_PROPERTY;
    case OB_REQUEST_KIND::Destroy: return DKX_DELETE_INSTANCE;
    default: return DKX_RELEASE_INSTANCE;
    }
}

// Used at both ends: the caller passes the peer's session id, the object's end its own. The name
// and the types must be known by then, which is why writeRequest calls it after the body has been
// written.
void DKX_MARSHALING::journalRequest(uint32_t session_id) {
    const auto write = [&](uint32_t categories, uint32_t message) {
        journal(categories, message, session_id, object_id, member_name.c_str(), types_.c_str(),
                static_cast<uint32_t>(arguments.size()), is_synchronous ? u"SYNCHRONOUS" : u"ASYNCHRONOUS");
    };
    switch (kind) {
    case OB_REQUEST_KIND::Invoke: return write(SMI_JOURNAL_OBJECT_CALLS, errors::journal_invoke);
    case OB_REQUEST_KIND::SetProperty: return write(SMI_JOURNAL_OBJECT_CALLS, errors::journal_set_property);
    case OB_REQUEST_KIND::GetProperty: return write(SMI_JOURNAL_OBJECT_CALLS, errors::journal_get_property);
    case OB_REQUEST_KIND::Destroy: return write(SMI_JOURNAL_OBJECT_LIFE, errors::journal_destroy_object);
    default: return write(SMI_JOURNAL_OBJECT_LIFE, errors::journal_release_object);
    }
}

// The objects are kept first, since the peer may name them at once.
int32_t DKX_MARSHALING::send(SMI_MESSAGE& message, std::span<const Counted<OB_REMOTE_REFERENCE>> exported) {
    for (const Counted<OB_REMOTE_REFERENCE>& reference : exported)
        link->addObject(*reference);
    const int32_t status = link->sendMessage(message, SMI_SEND::Asynchronous);
    // A message that didn't go out has told the peer of no object, so nobody would ever release
    // these. The entries just made are taken back.
    for (size_t i = 0; status < 0 && i < exported.size(); ++i)
        link->removeObject(*exported[i]);
    return status;
}

// --- The caller's request ----------------------------------------------------------------------------------

int32_t DKX_MARSHALING::writeRequest() {
    // The message is kept in a field, since sendRequest may have to send it more than once.
    request_ = dkx_new_request(*link, requestCode(), sequence_number);
    dkx_write_client_id(*request_, context());
    request_->writeULong(object_id);

    const DKX_DUMP_LEVEL level(link->getJournal());
    DKX_VALUE_WRITER values(*request_, link->getJournal(), fault);
    bool is_written = true;
    if (kind == OB_REQUEST_KIND::Invoke)
        is_written = writeInvokeRequest(values);
    else if (kind == OB_REQUEST_KIND::Destroy)
        dump(u"Write Destroy Request: %u\r\n", object_id);
    else if (kind == OB_REQUEST_KIND::Release)
        dump(u"Write Release Request: %u\r\n", object_id);
    else
        is_written = writePropertyRequest(values);
    // The writer gathers the objects that it meets among the values. They are registered with the
    // link only when the request is sent, so a request that couldn't be written leaves nothing to
    // undo.
    exported_ = std::move(values.exported);
    journalRequest(peer_->getSessionId());
    return is_written ? KX_OK : fault.getErrorCode();
}

bool DKX_MARSHALING::writeInvokeRequest(DKX_VALUE_WRITER& values) {
    COB_THIS* ctx = context();
    // The lookup gets this by pointer. The name, the parameters and their classes are read below
    // from the group that it holds afterwards, which needn't be the group of the object's class.
    OB_CLASS_REF owner = {ob_group_data(ctx, ob_key_group(object_class)), ob_key_type(object_class)};
    const OB_PROTO_ENTRY* entry =
        member == OB_BY_NAME ? nullptr : ob_get_prototype(ctx, &owner.group, &owner.handle, member);
    std::span<const OB_ARGUMENT> parameters;
    // An event "clicked" called by name goes out as "+clicked", so that the other end can tell it
    // from a function of that name.
    std::u16string name = is_event ? EVENT_MARK + member_name : member_name;
    // Only a call by slot has a signature to send. A call by name leaves the types empty, and the
    // receiver then doesn't try to bind it.
    if (entry) {
        const char16_t* signature = ob_get_method_signature(ctx, object_class, member);
        types_ = signature ? signature : u"";
        name = ob_proto_name(owner.group, entry->prototype);
        parameters = {ob_proto_arguments(owner.group, entry->prototype), entry->prototype->argument_count()};
    }
    dump(u"Write Invoke Request: %u.%s(%s)\r\n", object_id, name.c_str(), types_.c_str());
    request_->writeString(name.c_str());
    request_->writeString(types_.c_str());
    request_->writeUShort(static_cast<uint16_t>(arguments.size()));

    const DKX_DUMP_LEVEL level(link->getJournal());
    for (size_t i = 0; i < arguments.size(); ++i) {
        // An argument beyond the declared parameters, or one whose parameter is no class, goes
        // without a class name. The class index is valid only in the group that declares the
        // routine, hence owner.group.
        const bool has_class = i < parameters.size() && ob_names_class(parameters[i].type);
        const OB_FOREIGN_CLASS as_class =
            has_class ? OB_FOREIGN_CLASS(ctx, ob_class_key(owner.group->id, parameters[i].type))
                      : OB_FOREIGN_CLASS();
        const char16_t* as_name = has_class ? as_class.name() : nullptr;
        const auto& [value, by_reference] = arguments[i];
        // An argument by reference is marked as such in the message, since the reply must bring
        // its new value back.
        if (!(by_reference ? values.writeReference(value, as_name) : values.writeValue(value, as_name)))
            return false;
    }
    return true;
}

bool DKX_MARSHALING::writePropertyRequest(DKX_VALUE_WRITER& values) {
    const std::vector<OB_FIELD_INFO> fields = fields_of(context(), object_class);
    // Neither an index outside the list nor a field of the engine itself can be asked for by name,
    // so the request fails before it is sent.
    if (member >= fields.size() || ob_is_field_of_engine(fields[member].name)) {
        fault.setErrorV(SMI_INTERNAL, __LINE__);
        return false;
    }
    member_name = fields[member].name;
    // Items count from 0 here and from 1 in the message: item 2 of "list" becomes "list[3]". The
    // sum is made in 64 bits, so that the highest item doesn't wrap to 0.
    if (item)
        member_name += u'[' + shr_from_utf8(std::to_string(uint64_t{*item} + 1)) + u']';
    types_ = type_name(context(), fields[member]);
    const bool is_set = kind == OB_REQUEST_KIND::SetProperty;
    dump(is_set ? u"Write SetProp Request: %u.%s(%s)\r\n" : u"Write GetProp Request: %u.%s(%s)\r\n",
         object_id, member_name.c_str(), types_.c_str());
    request_->writeString(member_name.c_str());
    request_->writeString(types_.c_str());
    // A write needs one argument, the new value, which goes under the field's declared class if it
    // has one. A read ends after the type's name.
    return !is_set || values.writeValue(arguments.front().value, class_of(context(), fields[member]).name());
}

int32_t DKX_MARSHALING::sendRequest() {
    return send(*request_, exported_);
}

// --- The reply that he gets --------------------------------------------------------------------------------

int32_t DKX_MARSHALING::readReply(int32_t status, OB_REQUEST* reply) {
    // handleFailure tells by this field whether the peer has answered at all, so it must be empty
    // when the link failed. A good status without a message counts as OB_NO_REPLY.
    received_ = status < 0 ? nullptr : DKX_REPLY_REQUEST::messageOf(reply);
    if (!received_)
        return dkx_link_failure(*link, status < 0 ? status : OB_NO_REPLY, &fault);
    SMI_MESSAGE_ITER body = received_->createIterator();
    const int32_t code = dkx_open_reply(*received_, body, &fault);
    if (code == DKX_RESULT)
        return readInvokeReply(body);
    // A negative code is a failure that dkx_open_reply has already put into the fault. Any other
    // code here is a reply that doesn't belong to an operation on objects.
    if (code != DKX_DONE)
        return code < 0 ? code : fault.setErrorV(SMI_INTERNAL, __LINE__);
    // This reply brings no values, so no argument may be taken for one with a new value to copy
    // back.
    for (OB_MARSHALED_ARGUMENT& argument : arguments)
        argument.by_reference = false;
    return KX_OK;
}

int32_t DKX_MARSHALING::readInvokeReply(SMI_MESSAGE_ITER& body) {
    const DKX_DUMP_LEVEL level(link->getJournal());
    dump(u"Read Invoke Reply:\r\n");
    DKX_VALUE_READER values(body, link->getJournal(), *peer_);
    result = values.readValue();
    // The peer must return exactly the arguments that were sent by reference, in their order. With
    // three arguments, of which the second and third are by reference, the count must be 2.
    // Otherwise the values couldn't be matched, and the body is marked as bad.
    const uint32_t count = body.readULong();
    dump(u"Read Returned Reference Args: (%u)\r\n", count);
    if (count != std::ranges::count(arguments, true, &OB_MARSHALED_ARGUMENT::by_reference))
        body.fail(SMI_BAD_FORMAT);
    for (auto& [value, by_reference] : arguments) {
        if (by_reference)
            value = values.readValue();
    }
    return dkx_check(body, &fault);
}

// When the error event has let the failure pass, the caller's variables stay as they are.
int32_t DKX_MARSHALING::handleFailure(int32_t failure) {
    // The fault is taken out, so that an error of this try isn't found again after the next one.
    const SMI_ERROR error = std::exchange(fault, {});
    // Set only if the peer has answered: it may not know subscripts, and the caller can then send
    // the whole array. The error event isn't asked, since nothing is lost yet. Without an answer
    // it is an ordinary failure.
    is_item_refused = item && received_;
    if (is_item_refused)
        return failure;
    // There is no recorded error to show to the event, so the failure goes back as it is.
    if (error.getErrorCode() >= 0)
        return failure;
    const int32_t handled = connection_->handleError(failure, error, &result);
    for (size_t i = 0; handled >= 0 && i < arguments.size(); ++i)
        arguments[i].by_reference = false;
    return handled;
}

// --- The request that arrives ------------------------------------------------------------------------------

int32_t DKX_MARSHALING::readRequest(DKX_REQUEST_CODE code, SMI_MESSAGE& request, SMI_MESSAGE_ITER& body) {
    received_ = &request;
    sequence_number = request.getSequenceNumber();
    object_id = target->id;
    // These two codes get no reply. writeReply and writeErrorReply go by this flag, and it also
    // tells a destroy from a release below.
    is_synchronous = code != DKX_INVOKE_ASYNC && code != DKX_RELEASE_INSTANCE;

    const DKX_DUMP_LEVEL level(link->getJournal());
    DKX_VALUE_READER values(body, link->getJournal(), *peer_);
    if (code == DKX_INVOKE || code == DKX_INVOKE_ASYNC) {
        kind = OB_REQUEST_KIND::Invoke;
        readInvokeRequest(body, values);
    } else if (code == DKX_GET_PROPERTY || code == DKX_SET_PROPERTY) {
        kind = code == DKX_GET_PROPERTY ? OB_REQUEST_KIND::GetProperty : OB_REQUEST_KIND::SetProperty;
        readPropertyRequest(body, values);
    } else {
        kind = is_synchronous ? OB_REQUEST_KIND::Destroy : OB_REQUEST_KIND::Release;
        dump(is_synchronous ? u"Read Destroy Request: %u\r\n" : u"Read Release Request: %u\r\n", object_id);
    }
    journalRequest(connection_->session->getSessionId());
    // A body that can't be read counts for more than a refused member, since the name itself may
    // then be wrong. If the body is good, the fault holds the refusal, if there was one.
    const int32_t status = dkx_check(body, &fault);
    return status < 0 ? status : fault.getErrorCode();
}

// Mostly the peer's class declares the member with other types than the object's, so the error names it.
void DKX_MARSHALING::refuseMember(uint32_t message) {
    // The comparison gives 1 or 0, so exactly the event's mark is cut off: "+clicked" of class
    // w_main is reported as "w_main.clicked". Without an object the name stands alone.
    std::u16string member_of_class = member_name.substr(member_name.starts_with(EVENT_MARK));
    OB_OBJECT* object = target->getObject();
    if (const char16_t* class_name; object && object->getClassName(&class_name) >= 0 && class_name)
        member_of_class.insert(0, class_name + std::u16string(u"."));
    fault.setErrorV(SMI_BAD_FORMAT, KX_FAIL, __LINE__);
    // The protocol's general error supplies the number and the start of the text; the sentence
    // about the member is added behind it.
    RT_ERROR_STRUCT told = fault.getRuntimeError();
    told.text += u' ' + rt_format_message(message, std::array{ShrValue(member_of_class.c_str())});
    fault.setRuntimeError(told);
}

// An object that has been destroyed has no members; the request tells the caller of that. When it lacks the
// function that the caller's compiler has chosen, the values decide among those of that name.
void DKX_MARSHALING::readInvokeRequest(SMI_MESSAGE_ITER& body, DKX_VALUE_READER& values) {
    member_name = dkx_read_text(body);
    types_ = dkx_read_text(body);
    dump(u"Read Invoke Request: %u.%s(%s)\r\n", object_id, member_name.c_str(), types_.c_str());
    const DKX_DUMP_LEVEL level(link->getJournal());
    // The loop ends with the first failed read, so a count of 65535 in a short message doesn't
    // cause as many rounds.
    for (uint16_t left = body.readUShort(); left && body.status() >= 0; --left)
        arguments.push_back(values.readArgument());

    member = OB_BY_NAME;
    is_event = member_name.starts_with(EVENT_MARK);
    // A function that isn't found stays a call by name, but an event is refused at once. Without a
    // signature there is nothing to compare, and the name alone decides later.
    if (OB_OBJECT* object = target->getObject();
        object && !types_.empty() && bindMethod(object) < 0 && is_event)
        refuseMember(errors::ole_function_not_found);
    // Cut off only now, because bindMethod and refuseMember both need the name with its mark.
    member_name.erase(0, is_event);
}

// A proxy would pass a call by slot on as one that the compiler has checked, so there it stays one by name,
// unless the object behind it can't be called so. Then, as for accessors, the arguments are made to fit here.
int32_t DKX_MARSHALING::bindMethod(OB_OBJECT* object) {
    const OB_CLASS_REF type = ob_resolve_class(context(), ob_get_obinst_class_hndl(context(), object));
    // A copy, since the search for the method may change it through the pointers. The search for
    // an accessor must start from the object's own class again.
    OB_CLASS_REF owner = type;
    OB_METHOD method;
    int32_t status = ob_find_method_by_name(context(), &owner.group, &owner.handle, member_name.c_str(),
                                            types_.c_str(), true, &method);
    if (status < 0) {
        status = ob_find_accessor(context(), type, member_name.c_str(), types_.c_str(), &method);
        is_accessor = status >= 0;
    }
    const auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
    const bool is_slot_passable = proxy ? !proxy->getSession().findsByName() : !object->isProxy();
    // The status says whether the member exists, also when it stays one by name. So an event
    // behind a proxy isn't refused for want of a slot.
    if (status >= 0 && (is_accessor || is_slot_passable))
        member = method.vtable_id;
    return status;
}

void DKX_MARSHALING::refuse(COB_THIS* ctx, int32_t refusal) {
    // The caller sent a signature, yet no slot was bound and the call failed: most usefully he
    // learns which function is lacking. A null pointer is another matter and is told by the base
    // class.
    const bool is_missing = member == OB_BY_NAME && !types_.empty() && refusal != KX_BAD_POINTER;
    if (is_missing)
        refuseMember(errors::ole_function_not_found);
    else
        OB_IMARSHALING::refuse(ctx, refusal);
}

void DKX_MARSHALING::readPropertyRequest(SMI_MESSAGE_ITER& body, DKX_VALUE_READER& values) {
    member_name = dkx_read_text(body);
    types_ = dkx_read_text(body);
    const bool is_set = kind == OB_REQUEST_KIND::SetProperty;
    dump(is_set ? u"Read SetProp Request: %u.%s(%s)\r\n" : u"Read GetProp Request: %u.%s(%s)\r\n", object_id,
         member_name.c_str(), types_.c_str());
    // Only a write can have a subscript. In a read "list[3]" stays whole and is refused, as no
    // field has that name.
    if (is_set) {
        arguments.push_back({values.readValue()});
        takeSubscript();
    }
    if (OB_OBJECT* object = target->getObject(); object && bindProperty(object) < 0)
        refuseMember(errors::ole_property_not_found);
}

// "list[3]" becomes the field "list" and item 2. Anything malformed, such as "list[0]", "list[]",
// "list[3" or "list[3]x", leaves the name untouched, and bindProperty then finds no such field.
void DKX_MARSHALING::takeSubscript() {
    const size_t at = member_name.find(u'[');
    if (at == member_name.npos)
        return;
    uint64_t number = 0;
    size_t end = at + 1;
    // The limit is tested before each step, so the number stays below 2 to the power of 36 and
    // can't overflow. The string's closing null ends the loop when the bracket is lacking.
    for (; member_name[end] >= u'0' && member_name[end] <= u'9' && number <= UINT32_MAX; ++end)
        number = number * 10 + (member_name[end] - u'0');
    if (number == 0 || number > UINT32_MAX || member_name.substr(end) != u"]")
        return;
    item = static_cast<uint32_t>(number - 1);
    member_name.resize(at);
}

// A descendant's field hides one of the same name above it.
int32_t DKX_MARSHALING::bindProperty(OB_OBJECT* object) {
    const std::vector<OB_FIELD_INFO> fields =
        fields_of(context(), ob_get_obinst_class_hndl(context(), object));
    // Runs from the last field to the first: of three, 2, 1 and 0 are tried. The first of that
    // name decides, even if it is closed; one that it hides isn't tried instead.
    for (member = static_cast<uint32_t>(fields.size()); member--;) {
        const OB_FIELD_INFO& field = fields[member];
        if (!shr_names_equal(field.name, member_name))
            continue;
        const uint32_t access = kind == OB_REQUEST_KIND::SetProperty ? field.write_access : field.read_access;
        // The field must be public as a whole and also for this direction, reading or writing.
        const bool is_open = field.access == PUBLIC && access == PUBLIC && !ob_is_field_of_engine(field.name);
        // writeInvokeReply needs the class to write a value that was read from the field.
        declared_ = class_of(context(), field);
        return is_open && shr_names_equal(type_name(context(), field), types_) ? KX_OK : KX_FAIL;
    }
    return KX_FAIL;
}

// --- Its answer --------------------------------------------------------------------------------------------

int32_t DKX_MARSHALING::writeReply() {
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_call_succeeded, KX_OK);
    // The call is journaled in either case, but nobody waits for the reply to an asynchronous one.
    if (!is_synchronous)
        return KX_OK;
    const bool has_result = kind == OB_REQUEST_KIND::Invoke || kind == OB_REQUEST_KIND::GetProperty;
    const Counted<SMI_MESSAGE> reply =
        dkx_new_reply(*link, has_result ? DKX_RESULT : DKX_DONE, sequence_number);
    DKX_VALUE_WRITER values(*reply, link->getJournal(), fault);
    // The half-written reply is dropped and an error with the same sequence number takes its
    // place. Its objects haven't been registered yet, as that is done by send.
    if (has_result && !writeInvokeReply(*reply, values))
        return writeErrorReply({KX_FAIL, fault.getRuntimeError()});
    const int32_t status = send(*reply, values.exported);
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_send_result, connection_->session->getSessionId(),
            smi_outcome(status), status);
    return status;
}

bool DKX_MARSHALING::writeInvokeReply(SMI_MESSAGE& reply, DKX_VALUE_WRITER& values) {
    const DKX_DUMP_LEVEL level(link->getJournal());
    dump(u"Write Invoke Reply:\r\n");
    // Result, count, then the values by reference: readInvokeReply reads them in this order, so
    // the two must be changed together.
    if (!values.writeValue(result, kind == OB_REQUEST_KIND::GetProperty ? declared_.name() : nullptr))
        return false;
    const auto count =
        static_cast<uint32_t>(std::ranges::count(arguments, true, &OB_MARSHALED_ARGUMENT::by_reference));
    dump(u"Write Returned Reference Args: (%u)\r\n", count);
    reply.writeULong(count);
    // Stops at the first value that can't be written; the writer has then put the reason into the
    // fault.
    return std::ranges::all_of(arguments, [&](const OB_MARSHALED_ARGUMENT& argument) {
        return !argument.by_reference || values.writeValue(argument.value);
    });
}

int32_t DKX_MARSHALING::writeErrorReply(OB_REMOTE_ERROR error) {
    const RT_ERROR_STRUCT& record = error.record;
    journal(SMI_JOURNAL_OBJECT_LIFE, errors::journal_call_failed, KX_FAIL);
    journal(SMI_JOURNAL_ANY, errors::journal_runtime_error, connection_->session->getSessionId(),
            record.text.c_str(), record.number, record.object_name.c_str(), record.class_name.c_str(),
            record.routine_name.c_str(), record.line);
    // For an asynchronous request the journal is the only place where the error is told.
    return is_synchronous ? dkx_send_error(*link, sequence_number, record) : KX_OK;
}

// readRequest takes the object's id from the target, so after this a new one must be set before
// another request can be read.
void DKX_MARSHALING::releaseTargetReference() {
    link->removeObject(*target);
    target = nullptr;
}
