/*
 * Carries one call from a script to a remote object, and brings back its results or its exception.
 * writeRequest fills a stream as the kind of request demands, sendRequest invokes it, and
 * readReply takes from it either the results or a failure. A failure waits in raised_ until
 * handleFailure has let the error event decide about it, or raises it in the script. Some requests
 * are settled without a stream, and a null stream_ tells the later steps that there is nothing to
 * send or read.
 */
#include "appserver/marshaling/zepcalling.h"

#include "appserver/marshaling/zepencoding.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "distrib/connections/oberrorevent.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"

namespace {

constexpr std::u16string_view ID_PREFIX = u"IDL:";

// A script may name an interface by its path alone.
ZepString repository_id(const std::u16string& name) {
    // "bank/account" becomes "IDL:bank/account:1.0". A name that has the prefix already gets no
    // version added, so it must bring its own.
    const bool is_whole = shr_names_equal(name.substr(0, ID_PREFIX.size()), ID_PREFIX);
    return ZepString(ID_PREFIX.data() + (is_whole ? name.substr(ID_PREFIX.size()) : name + u":1.0"));
}

bool descends_from(COB_THIS* ctx, OB_CLASS_KEY type, uint16_t system_class) {
    // Simple types and enumerations are sorted out first, so that the ancestor search is given
    // nothing but classes.
    return ob_names_class(ob_key_type(type)) && !ob_is_class_enum(ctx, type) &&
           ob_is_an_ancestor(ctx, ob_group_data(ctx, ob_key_group(type)), ob_key_type(type), ctx->sys_group,
                             system_class, nullptr);
}

// It looks where the fields are declared, since other sessions may be running the class's group.
bool has_field(COB_THIS* ctx, OB_CLASS_KEY type, const char16_t* name) {
    AncestorWalk walk(ctx, ob_resolve_class(ctx, type));
    uint16_t declared;
    uint32_t index;
    // The class itself is searched before its ancestors, so an inherited field counts as well.
    do {
        if (ob_type_field_search(ctx, walk.at().group, walk.at().handle, name, &declared, &index) != OB_NO_ID)
            return true;
    } while (walk.up());
    return false;
}

// What a component doesn't tell stays as the caller's variable has it.
void keep_enumerated(OB_MARSHALED& returned, const OB_MARSHALED& sent) {
    // A word with a class is an enumerated value. It gives way to the one that was sent, at any
    // depth of nested items. Items beyond the shorter of the two lists stay as they were read.
    if (returned.form == OB_MARSHALED::WORD && returned.class_of && sent.class_of)
        returned = sent;
    for (size_t i = 0; i < std::min(returned.items.size(), sent.items.size()); ++i)
        keep_enumerated(returned.items[i], sent.items[i]);
}

} // namespace

// --- The request -------------------------------------------------------------------------------------------

// The arguments of a variable list travel as what they are.
const ZEP_ARG_DESC& ZEP_OUTGOING_CALL::parameter(size_t index) const {
    static const ZEP_ARG_DESC ANY = {ZEP_TYPE::simple(OB_ANY)};
    return index < signature_.parameters.size() ? signature_.parameters[index] : ANY;
}

void ZEP_OUTGOING_CALL::open(const std::u16string& operation) {
    stream_ = zep_new_request(callee().object, ZepString(operation).c_str(), !is_synchronous);
}

int32_t ZEP_OUTGOING_CALL::writeRequest() try {
    // A repeated call comes through here again, so the stream of the last attempt is dropped
    // first. If stream_ is still null after a success, there is nothing to send.
    stream_ = nullptr;
    is_sent_ = false;
    switch (kind) {
    case OB_REQUEST_KIND::Invoke: return writeInvokeRequest();
    case OB_REQUEST_KIND::Destroy: return writeDestroyRequest();
    case OB_REQUEST_KIND::Release: return KX_OK; // The reference goes with the proxy.
    default: return writePropertyRequest();
    }
} catch (const ZepMissingCharacter& missing) {
    // The exception is only noted here. It reaches the script through handleFailure, after the
    // error event has been asked.
    raised_ = systemException(missing.completion_code(), u" '" + missing.character + u"'");
    return KX_FAIL;
} catch (const CORBA_Exception&) {
    // Nothing is noted in raised_ here, so handleFailure passes the plain status on.
    return KX_FAIL;
}

int32_t ZEP_OUTGOING_CALL::writeInvokeRequest() {
    // A member that is known by its name alone has no signature by which its arguments could be
    // written, so the call ends with a script error.
    std::optional<ZEP_SIGNATURE> found =
        member == OB_BY_NAME ? std::nullopt : ZEP_SIGNATURE::of(ctx, object_class, member);
    if (!found) {
        rt_error(ctx, errors::no_dynamic_function);
        return KX_FAIL;
    }
    signature_ = std::move(*found);
    // These two are settled through the object's reference and leave stream_ null. With another
    // number of arguments they are sent like any other operation.
    if (signature_.operation == u"_narrow__LRCkorvobject__CXS" && arguments.size() == 2)
        return narrow();
    if (signature_.operation == u"_is_a__BXS" && arguments.size() == 1)
        return isA();

    open(signature_.operation);
    ZEP_VALUE_WRITER values(*this, stream_.get());
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i].by_reference)
            values.writeReference(arguments[i].value, parameter(i), parameter(i).is_output_only);
        else
            values.writeValue(arguments[i].value, parameter(i).type);
    }
    // The indicators follow the last argument, and readResults looks for those of the reply in the
    // same place.
    if (signature_.has_indicators)
        values.writeNullIndicators(false, arguments);
    return values.failure();
}

int32_t ZEP_OUTGOING_CALL::writePropertyRequest() {
    const std::vector<OB_FIELD_INFO> fields = zep_fields_of(ctx, object_class);
    // The member is an index into this list. One beyond its end, or a field of the engine's own,
    // fails before a stream is opened.
    if (member >= fields.size() || ob_is_field_of_engine(fields[member].name))
        return KX_FAIL;
    const OB_FIELD_INFO& field = fields[member];
    member_name = field.name;
    const bool is_set = kind == OB_REQUEST_KIND::SetProperty;
    open(std::u16string(is_set ? ZEP_SETTER : ZEP_GETTER) + field.name);

    const DKX_DUMP_LEVEL request_level(journal());
    dump(is_set ? u"Write SetProp Request: %u.%s(%s)\r\n" : u"Write GetProp Request: %u.%s(%s)\r\n",
         object_id, field.name,
         ot_get_class_name(ctx, ob_group_data(ctx, field.type_group), field.value.type));
    const DKX_DUMP_LEVEL value_level(journal());
    ZEP_VALUE_WRITER values(*this, stream_.get());
    if (is_set) {
        values.writeValue(arguments.front().value, ZEP_TYPE::of(ctx, field));
    } else {
        signature_.result = ZEP_TYPE::of(ctx, field);
        // The declared value is kept for readResults, which falls back on it when the reply
        // doesn't tell an enumerated value.
        initial_value_ = field.value.value;
    }
    return values.failure();
}

// Servers of version 5 have no such operation, and the repository has another of that name.
int32_t ZEP_OUTGOING_CALL::writeDestroyRequest() {
    if (callee().object.is_nil())
        return KX_OK;
    const std::optional<std::string> version = remote->getServerVersion();
    // Without the version it can't be told whether the server knows the operation, so nothing is
    // sent and the call fails.
    if (!version)
        return KX_FAIL;
    // In the excepted cases stream_ stays null, and the destruction succeeds with nothing sent.
    if (!version->starts_with('5') && !shr_names_equal(callee().name, u"Zephra/Repository"))
        open(u"remove");
    return KX_OK;
}

int32_t ZEP_OUTGOING_CALL::narrow() {
    // The first argument is the variable to be filled, and the last names the interface.
    OB_MARSHALED& variable = arguments.front().value;
    const OB_MARSHALED& name = arguments.back().value;
    CORBA_Object narrowed =
        name.isNull() ? CORBA_Object() : callee().object.narrowed_to(repository_id(name.text()).c_str());
    // A null name and a refused narrowing both end here, before the variable is touched.
    if (narrowed.is_nil())
        return KX_FAIL;
    OB_OBJECT* proxy;
    // The proxy gets its class from the variable, not from the name of the interface.
    const int32_t status = remote->createProxy(std::move(narrowed), variable.as_class.name(), u"", &proxy);
    variable = zep_object_value(proxy);
    result = dkx_word_value(OB_LONG, 0);
    return status;
}

int32_t ZEP_OUTGOING_CALL::isA() {
    const OB_MARSHALED& name = arguments.front().value;
    if (name.isNull())
        return KX_FAIL;
    int32_t code;
    const bool fits = zep_library().ZepObjectRef_isa(&code, callee().object.reference(),
                                                     repository_id(name.text()).c_str());
    // The library's answer counts only with ZEP_OK. Any other code reads as false and raises
    // nothing, so only a null name fails the call.
    result = dkx_word_value(OB_BOOL, fits && code == ZEP_OK);
    return KX_OK;
}

int32_t ZEP_OUTGOING_CALL::sendRequest() {
    // The first time, the stream has already been filled by writeRequest. When is_sent_ is true
    // the call is being repeated, and the request is written afresh from the arguments, since the
    // old stream has been used.
    if (const int32_t status = is_sent_ ? writeRequest() : KX_OK; status < 0 || !stream_)
        return status;
    remote->context->setErrorV(KX_OK);
    is_sent_ = true;
    stream_->invoke(stream_.get());
    // For a synchronous call a failure stays in the stream's code, where readReply finds it.
    // Otherwise it is told at once by the status.
    return is_synchronous || stream_->code == ZEP_OK ? KX_OK : KX_FAIL;
}

// --- The reply ---------------------------------------------------------------------------------------------

int32_t ZEP_OUTGOING_CALL::readReply(int32_t status, OB_REQUEST*) try {
    // The stream's code goes before the status because it yields an exception, while a negative
    // status alone gives one of two fixed codes. With neither failure nor stream, the result that
    // narrow or isA has set stands.
    if (stream_ && stream_->code != ZEP_OK)
        raised_ = readException();
    else if (status < 0)
        return status == OB_NO_REPLY ? SMI_REQUEST_ABORTED : SMI_INTERNAL;
    else if (stream_)
        readResults();
    return raised_ ? KX_FAIL : KX_OK;
} catch (const CORBA_Exception& exception) {
    raised_ = systemException(exception.completion_code());
    return KX_FAIL;
}

// The arguments stay as they are until all is read, since the call may be tried again.
void ZEP_OUTGOING_CALL::readResults() {
    ZEP_VALUE_READER values(*this, stream_.get());
    std::vector<OB_MARSHALED> returned(arguments.size());
    // Slot 0 is for the result and slot 1 + i for argument i. A slot stays null for a void result
    // or an argument passed by value, so the positions hold: for a void method whose second
    // argument alone is by reference, only slot 2 is filled.
    std::vector<OB_MARSHALED*> read(1 + arguments.size());
    if (signature_.result.code() != OB_VOID) {
        result = values.readValue(signature_.result);
        read.front() = &result;
        // Only the reading of a property sets initial_value_. The null flag goes too, or the
        // declared value would still count as null.
        if (initial_value_ && values.lacks_values && result.form == OB_MARSHALED::WORD && result.class_of) {
            result.word = *initial_value_;
            result.flags &= ~OB_NULL;
        }
    }
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i].by_reference) {
            returned[i] = values.readValue(values.type_on_stream(arguments[i].value, parameter(i).type));
            if (values.lacks_values)
                keep_enumerated(returned[i], arguments[i].value);
            read[1 + i] = &returned[i];
        }
    }
    if (signature_.has_indicators)
        values.readNullIndicators(zep_read<uint32_t>(stream_.get()), read);
    // A stream that can't be read but still has ZEP_OK is reported as a marshaling error.
    if (!values.is_sound()) {
        raised_ = systemException(stream_->code == ZEP_OK ? ZEP_MARSHAL : stream_->code);
        return;
    }
    // Arguments passed by value get their unread, empty entries here, so their old values are gone
    // after a success.
    for (size_t i = 0; i < arguments.size(); ++i)
        arguments[i].value = std::move(returned[i]);
}

// --- Exceptions --------------------------------------------------------------------------------------------

auto ZEP_OUTGOING_CALL::recorded(uint32_t message, const std::u16string& detail) const -> Raised {
    Raised raised;
    const ShrValue value = detail.c_str();
    rt_fill_error_struct(ctx, &raised.record, rt_format_message(message, {&value, 1}).c_str(), message);
    return raised;
}

auto ZEP_OUTGOING_CALL::systemException(int32_t code, const std::u16string& detail) const -> Raised {
    // The class that belongs to the code goes along, and handleFailure raises the error under its
    // name.
    return {recorded(errors::corba_system_exception, zep_exception_message_name(code) + detail).record,
            zep_exception_class(code)};
}

auto ZEP_OUTGOING_CALL::readException() -> Raised {
    // The code is taken out before the reading goes on, so that any other code found later comes
    // from the reading itself.
    const int32_t code = std::exchange(stream_->code, ZEP_OK);
    // The id is read for a user exception only. With the other codes the stream is left alone.
    const std::u16string id = code == ZEP_USER_EXCEPTION ? zep_read<ZepString>(stream_.get()).wide() : u"";
    if (id.empty())
        return systemException(code);

    // The classes are looked up by the lowered id, while the message keeps the id as it was sent.
    std::u16string lowered = id;
    std::ranges::transform(lowered, lowered.begin(), shr_lower_ascii);
    Raised raised = recorded(errors::corba_user_exception, id);
    // With this id one text follows, which is split into an error record. Any other id may give an
    // object to throw, and if none can be made, the record with the id in its message is what gets
    // raised.
    if (lowered.find(u"kxuserexception") == lowered.npos)
        raised.instance = readUserException(lowered);
    else if (const auto text = zep_read<ZepString>(stream_.get()); !text.is_null())
        raised.record = zep_split_error(text.wide());
    // The record may have been replaced as a whole by zep_split_error, so its context is set last.
    raised.record.context = ctx;
    return raised;
}

// "IDL:bank/overdrawn:1.0" names the class bank_overdrawn, or else overdrawn; "IDL:shop/tools/refused:1.0"
// can also be the class tools::refused of a component in the package "shop". Whatever the server names, only
// what can be thrown is made.
RootHolder ZEP_OUTGOING_CALL::readUserException(const std::u16string& id) {
    std::u16string path = id.substr(id.find(u':') + 1);
    path = path.substr(0, path.find(u':'));
    size_t parts = std::ranges::count(path, u'/') + 1;
    const std::u16string last_part = path.substr(path.rfind(u'/') + 1);
    std::u16string qualified = path.substr(path.find(u'/') + 1);
    for (size_t at; (at = qualified.find(u'/')) != qualified.npos;)
        qualified.replace(at, 1, u"::");
    // The slashes are replaced only now, since the other names are cut at them.
    // "idl:shop/tools/refused:1.0" has given 3 parts, the last part "refused" and the qualified
    // name "tools::refused", and path becomes "shop_tools_refused".
    std::ranges::replace(path, u'/', u'_');
    const auto find = [&](const std::u16string& name) {
        const OB_CLASS_KEY found = OB_FOREIGN_CLASS(name).find(ctx);
        return descends_from(ctx, found, classes::throwable) ? found : OB_NO_CLASS_KEY;
    };
    OB_CLASS_KEY type = find(path);
    // The middle part was then a component's name and no module, so "shop/tools/refused" counts as
    // 2 parts for firstMember, not as 3.
    if (type == OB_NO_CLASS_KEY && (type = find(qualified)) != OB_NO_CLASS_KEY)
        parts = std::min<size_t>(parts, 2);
    if (type == OB_NO_CLASS_KEY && (type = find(last_part)) == OB_NO_CLASS_KEY)
        return nullptr;

    const uint32_t first = firstMember(type, parts);
    ZEP_VALUE_READER values(*this, stream_.get());
    // The members are read before the object is made, so a damaged stream leaves no half-filled
    // exception.
    const OB_MARSHALED members = values.readStructure(type, first);
    RootHolder exception = values.is_sound() ? ob_create_obinst(ctx, type) : nullptr;
    // Items are numbered like the class's fields, so the loop starts at the first one sent, and
    // the fields before it stay as the creation has set them.
    for (uint32_t i = first; exception && i < members.items.size(); ++i) {
        OBDATA field;
        ArrivedValue value(border(ctx));
        // The holder is tested again after receive, since it may be empty by then. If one field
        // fails, the whole object is given up and the caller's error record stands.
        if (exception->getProperty(i, &field) < 0 ||
            !value.receive(members.items[i], ob_declared_field(ctx, exception.get(), field)) || !exception ||
            exception->setProperty(i, &value.cell) < 0)
            return nullptr;
    }
    return exception;
}

// An exception that a script has thrown begins with its text. One that an interface declares has none.
uint32_t ZEP_OUTGOING_CALL::firstMember(OB_CLASS_KEY type, size_t parts_of_path) const {
    constexpr uint32_t WITH_TEXT = fields::throwable::text, WITHOUT_TEXT = WITH_TEXT + 1;
    // A class can settle the question by declaring or inheriting one of these two fields, and this
    // one wins if it has both.
    if (has_field(ctx, type, u"has_text_field"))
        return WITH_TEXT;
    if (has_field(ctx, type, u"has_no_text_field"))
        return WITHOUT_TEXT;
    // Other throwable classes are taken to begin with their text.
    if (!descends_from(ctx, type, classes::corbauserexception))
        return WITH_TEXT;
    // "bank/overdrawn" from a KX component begins with a text, but a path of three parts that was
    // not shortened doesn't, whoever sends it.
    return parts_of_path <= 2 && remote->isKxComponent(callee().name) ? WITH_TEXT : WITHOUT_TEXT;
}

// When the error event has let the failure pass, the caller's variables stay as they are.
int32_t ZEP_OUTGOING_CALL::handleFailure(int32_t failure) {
    using Action = enums::exceptionaction;
    // Emptying raised_ first keeps an old exception from being taken for that of a repeated call.
    const std::optional<Raised> raised = std::exchange(raised_, std::nullopt);
    if (!raised)
        return failure;
    const OB_ERROR_EVENT event(ctx, remote->getErrorListener());
    const std::optional<Action> action =
        event.isScripted() ? event.fire(raised->record.number, raised->record.text, border(ctx), &result)
                           : std::nullopt;
    // is_sent_ is still true, so the next sendRequest writes the request anew.
    if (action == Action::exceptionretry)
        return OB_SEND_AGAIN;
    // The event was given result to fill, so a substitute that it has put there becomes the value
    // of the call.
    if (action == Action::exceptionignore || action == Action::exceptionsubstitutereturnvalue) {
        for (OB_MARSHALED_ARGUMENT& argument : arguments)
            argument.by_reference = false;
        return KX_OK;
    }
    // The event's own script may have thrown or stopped, and the older failure must not cover
    // that.
    if (ctx->pending_exception || ctx->stop)
        return failure;
    // An exception object from the server is thrown as it is. Otherwise the record is raised,
    // under a class name if systemException has given one.
    if (raised->instance)
        rt_make_pending(ctx, raised->instance.get());
    else
        rt_error_using_struct(ctx, &raised->record,
                              raised->class_name.empty() ? nullptr : raised->class_name.c_str());
    return failure;
}
