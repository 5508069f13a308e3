#include "appserver/ssl/kxsslcallback.h"

#include "appserver/connections/zepsession.h"
#include "appserver/stubs/zepsecurity.h"
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rthost.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <map>

using namespace VlsSecurity;

namespace {

constexpr int32_t UNDECIDED = 2; // TrustVerify gives this when no script has decided. It doesn't accept.

// --- Registrations -----------------------------------------------------------------------------------------

struct ZepSslCallbackHolder {
    uint32_t handle; // "userData" names it by this.
    std::u16string class_name;
};

// A context has its newest registration here, until it ends.
std::mutex holders_lock;
auto& holders = *new std::map<const COB_THIS*, ZepSslCallbackHolder>;

std::u16string reference_text(uint32_t handle) {
    return shr_format(u"KX80SSLCB:%8.8lx", handle);
}

// The property is the process's, but a script runs only on the thread that is working for its context.
std::optional<ZepSslCallbackHolder> ssl_get_callback_holder(const COB_THIS* ctx) {
    std::vector<std::u16string> values;
    if (ssl_get_global_property(u"userData", &values) != SslResult::Done)
        return std::nullopt;
    const std::scoped_lock lock(holders_lock);
    const auto found = holders.find(ctx);
    if (found == holders.end() || values.front() != reference_text(found->second.handle))
        return std::nullopt;
    return found->second;
}

// --- Questions ---------------------------------------------------------------------------------------------

// What the routine has returned, read both ways.
struct Answer {
    std::u16string text;
    int32_t number;
};

OBDATA argument(COB_THIS*, int32_t number) {
    return ob_node(uint64_t{static_cast<uint32_t>(number)}, OB_NEW_LONG, OB_LONG);
}

OBDATA argument(COB_THIS*, bool truth) {
    return ob_node(uint64_t{truth}, OB_NEW_WORD, OB_BOOL);
}

OBDATA argument(COB_THIS* ctx, const StringSeq& texts) {
    std::vector<std::u16string> wide;
    for (const ZepString& text : texts)
        wide.push_back(text.wide());
    return ob_node(fn_new_texts(ctx, wide).array, OB_NEW_ARRAY, OB_STRING);
}

// Each question gets a new instance of the class. It is nothing when there is no script to ask. An exception
// that the script leaves stays pending.
std::optional<Answer> ask(const char16_t* routine, const SSLSessionInfo& info, const auto&... values) {
    COB_THIS* ctx = rt_get_current_this();
    const std::optional<ZepSslCallbackHolder> holder = ssl_get_callback_holder(ctx);
    OB_LOCAL_SESSION* session = holder && !ctx->pending_exception ? ob_get_local_session(ctx) : nullptr;
    if (!session)
        return std::nullopt;
    const DepthGuard level(ctx);
    const KeptResult kept(ctx);
    OB_OBJECT* made = nullptr;
    session->createInstance(holder->class_name.c_str(), &made);
    RootHolder callback = made;
    if (!callback || obZepCreateConnection(*session)->createProxy(info, u"CORBAObject", u"", &made) < 0)
        return std::nullopt;
    RootHolder proxy = made;

    OBDATA arguments[] = {ob_node(made, OB_NEW_POINTER, classes::corbaobject), argument(ctx, values)...};
    const RT_CALL call = {0, callback.get()};
    std::optional<Answer> answer;
    if (rtRoutineExecByName(ctx, routine, &call, arguments, std::size(arguments), false, true) == RT_RAN) {
        const FnValue result(ctx, &rtReturnValGet(ctx)->node);
        answer = {std::u16string(result.as<FnText>()), result.as<int32_t>()};
        rtReturnValFree(ctx);
    }
    proxy.release(ctx);
    callback.release(ctx);
    if (ctx->pending_exception)
        throw UserAbortedException();
    if (!answer)
        throw CORBA_NO_IMPLEMENT();
    return answer;
}

ZepString text_of(const std::optional<Answer>& answer) {
    if (!answer)
        throw UserAbortedException();
    return ZepString(answer->text);
}

// --- The component -----------------------------------------------------------------------------------------

ZepString getCertificateLabel(const SSLSessionInfo& info, const StringSeq& labels) {
    return text_of(ask(u"getCertificateLabel", info, labels));
}

int32_t trustVerify(const SSLSessionInfo& info, const int32_t& reason) {
    const std::optional<Answer> answer = ask(u"trustVerify", info, reason);
    return answer ? answer->number : UNDECIDED;
}

OctetSeq getPin(const SSLSessionInfo& info, const bool& timed_out) {
    const ZepString pin = text_of(ask(u"getPin", info, timed_out));
    return {reinterpret_cast<const uint8_t*>(pin.c_str()), static_cast<uint32_t>(pin.view().size())};
}

ZepString getCredentialAttribute(const SSLSessionInfo& info, const int32_t& attribute,
                                 const StringSeq& values) {
    return text_of(ask(u"getCredentialAttribute", info, attribute, values));
}

template <class Result, class... Parameters>
void serve(ZepStream* stream, Result (*operation)(const Parameters&...)) try {
    const std::tuple<Parameters...> arguments{zep_read<Parameters>(stream)...}; // The braces keep the order.
    stream->ops->end_arguments(stream);
    if (stream->code == ZEP_OK)
        zep_write(stream, std::apply(operation, arguments));
} catch (const UserAbortedException& exception) {
    zep_write_exception(stream, exception);
} catch (const CORBA_SystemException& exception) {
    stream->code = exception.completion_code();
}

template <auto OPERATION>
void handler(ZepStream* stream, void*) {
    serve(stream, OPERATION);
}

// The servant has no state. After its end "userData" names no registration.
void create_servant(ZepStream*, void* place) {
    *static_cast<void**>(place) = &holders;
}

void destroy_servant(ZepStream*, void* servant) {
    if (servant)
        ssl_set_global_property(nullptr, u"userData", u"kxsslcbimpl::dtor");
}

} // namespace

KX_API void _sk_kxsslcbpkg_kxsslcbpseudocomp(ZepSkeletonRegistry* registry) {
    registry->add(registry, "getCertificateLabel", handler<getCertificateLabel>);
    registry->add(registry, "trustVerify", handler<trustVerify>);
    registry->add(registry, "getPin", handler<getPin>);
    registry->add(registry, "getCredentialAttribute", handler<getCredentialAttribute>);
    registry->add(registry, "_create", create_servant);
    registry->add(registry, "_destroy", destroy_servant);
}

SslResult ssl_register_callback(COB_THIS* ctx, std::u16string_view class_name) {
    const ZepSslCallbackHolder holder = {shr_next_unique_id(), std::u16string(class_name)};
    const OB_CLASS_KEY type = ob_class_by_name(ctx, holder.class_name.c_str());
    if (!ob_names_class(ob_key_type(type)) ||
        !ob_is_class_descendant(ctx, ob_class_key(ctx->sys_group_id, classes::sslcallback), type, nullptr))
        return SslResult::BadValue;

    const auto forget = [](COB_THIS* ending, void*) {
        const std::scoped_lock lock(holders_lock);
        holders.erase(ending);
    };
    std::unique_lock lock(holders_lock);
    const bool is_first = holders.insert_or_assign(ctx, holder).second;
    lock.unlock();
    if (is_first)
        ob_at_context_end(ctx, forget, nullptr);
    return ssl_set_global_property(ctx, u"userData", reference_text(holder.handle));
}

// --- The class `sslcallback` -------------------------------------------------------------------------------
// A routine that the script's class doesn't override fails, which the client library takes as a refusal.

uint32_t KXSSLCB_Create(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, FnLongPtr{});
}

uint32_t KXSSLCB_Destroy(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, int16_t{0});
}

uint32_t KXSSLCB_TrustVerify(COB_THIS* ctx, uint32_t) {
    fn_return(ctx, UNDECIDED);
    return 0;
}

uint32_t KXSSLCB_GetCertLabels(COB_THIS* ctx, uint32_t) {
    OBDATA no_text = ob_node(uint64_t{0}, OB_NEW_POINTER, OB_STRING);
    ot_set_return_val(ctx, &no_text);
    return 0;
}

uint32_t KXSSLCB_GetPin(COB_THIS* ctx, uint32_t count) {
    return KXSSLCB_GetCertLabels(ctx, count);
}

uint32_t KXSSLCB_GetCredentialAttribute(COB_THIS* ctx, uint32_t count) {
    return KXSSLCB_GetCertLabels(ctx, count);
}
