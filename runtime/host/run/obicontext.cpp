/*
 * Finds the class that stands for a service's name and makes an object of it. A name that is
 * itself a class descended from the service class wins; otherwise a table of beginnings decides.
 * The provider counts its own references, and ob_set_session_icontext puts a host's provider
 * beside it in the session.
 */
#include "host/run/obicontext.h"

#include "classes/instances/obcreate.h"
#include "classes/types/obancest.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>

// It is enough that the name of a service begins with one of these.
static const char16_t* class_for_service(std::u16string_view name) {
    constexpr std::pair<std::u16string_view, const char16_t*> SERVICES[] = {
        {u"ContextInformation", u"contextinformation"},
        {u"CORBACurrent", u"corbacurrent"},
        {u"Environment", u"environmentservice"},
        {u"ErrorLogging", u"errorlogging"},
        {u"Internet", u"inet"},
        {u"Keyword", u"contextkeyword"},
        {u"Service", u"service"},
        {u"TransactionServer", u"transactionserver"}};
    for (const auto& [beginning, class_name] : SERVICES) {
        // substr stops at the name's end, so "Key" is compared as it is and fails, while
        // "KeywordList" is cut to "Keyword" and gives contextkeyword. No beginning is the start of
        // another, so the table's order doesn't matter.
        if (shr_names_equal(name.substr(0, beginning.size()), beginning))
            return class_name;
    }
    return nullptr;
}

static bool names_kind_of(COB_THIS* ctx, const char16_t* class_name, uint16_t system_class) {
    const OB_CLASS_KEY key = ob_class_by_name(ctx, class_name);
    return ob_key_type(key) != OB_NO_CLASS &&
           ob_is_class_descendant(ctx, ob_class_key(ctx->sys_group_id, system_class), key, nullptr);
}

int32_t OB_CONTEXT::QueryInterface(const KX_GUID&, void** out) {
    *out = nullptr;
    return KX_NO_INTERFACE;
}

uint32_t OB_CONTEXT::AddRef() {
    return ++references_;
}

uint32_t OB_CONTEXT::Release() {
    if (--references_ == 0)
        delete this;
    // The result is 0 even while references remain, so it tells a caller nothing about the count.
    return 0;
}

int32_t OB_CONTEXT::GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT*, OB_OBJECT** out) {
    *out = nullptr;
    std::u16string lowered = name;
    std::ranges::transform(lowered, lowered.begin(), shr_lower_unit);
    const bool names_class = names_kind_of(ctx, lowered.c_str(), classes::service);
    const char16_t* chosen = names_class ? lowered.c_str() : class_for_service(name);
    // The test is on the chosen class, so the flag also refuses a descendant of inet that a script
    // names directly.
    if (!chosen || (ctx->service_flags & OB_SERVICE_NO_INTERNET && names_kind_of(ctx, chosen, classes::inet)))
        return KX_FAIL;
    *out = ob_create_by_name(ctx, chosen);
    return *out ? KX_OK : KX_FAIL;
}

OB_ICONTEXT* ob_create_default_context() {
    return new (std::nothrow) OB_CONTEXT;
}

uint32_t ob_set_session_icontext(COB_THIS* ctx, OB_ICONTEXT* provider) {
    // AddRef comes before Release: if the same provider is set again with one reference, it goes
    // 1, 2, 1 and survives.
    const uint32_t references = provider ? provider->AddRef() : 0;
    if (ctx->host_context)
        ctx->host_context->Release();
    ctx->host_context = provider;
    return references;
}
