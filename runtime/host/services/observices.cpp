// Scripts ask for services, and ask those about their host and its keywords.
#include "host/services/observices.h"

#include "classes/instances/obcreate.h"
#include "core/context/obowned.h"
#include "engine/calls/fncall.h"
#include "h/obhost.h"
#include "host/run/kxproduct.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "os/os_process.h"
#include "shr/text/shr_text.h"

namespace {

constexpr int16_t FAILED = -1;

// --- Providers ---------------------------------------------------------------------------------------------

// 0 says that no provider knows the name. A service that can't be used has a status, which is then the
// result.
int16_t get_service(COB_THIS* ctx, FnThis caller, FnText lent, FnRef variable) {
    // GetService takes a terminated text, which this copy supplies for both providers.
    const std::u16string name(lent);
    OB_OBJECT* made = nullptr;
    // A provider has answered only if it reports success and also gives an object. Once an
    // exception is pending, the next provider isn't asked any more.
    const auto ask = [&](OB_ICONTEXT* provider) {
        return provider && !ctx->pending_exception &&
               provider->GetService(ctx, name.c_str(), caller.instance, &made) >= 0 && made;
    };
    // The host's provider comes first, the default one only if that has no answer. Without a
    // default provider the result is FAILED instead of 0.
    if (!ask(ctx->host_context) && !ask(ctx->default_context))
        return ctx->default_context ? 0 : FAILED;

    // A status other than 0 ends the matter: with 5, say, the new object is destroyed, the
    // script's variable stays as it was and the result is 5.
    const auto status = static_cast<int16_t>(ob_get_int_field(ctx, made, fields::service::status));
    if (status) {
        ob_destroy_obinst(ctx, made);
        return status;
    }
    // The object is held while it is stored in the variable, and let go afterwards whether or not
    // that has worked.
    RootHolder service(made);
    const bool stored = variable.set(FnObject<classes::korvobject>{made});
    service.release(ctx);
    return stored ? 1 : FAILED;
}

// --- Keywords ----------------------------------------------------------------------------------------------

int16_t get_keywords(COB_THIS* ctx, FnThis self, const char16_t* name, FnRef values) {
    auto* host =
        ob_service_interface<OB_ICONTEXTKEYWORD>(ctx, self.instance, fields::contextkeyword::interface);
    OB_NARRAY* array = nullptr;
    const int32_t answer = host ? host->GetContextKeywords(ctx, name, &array) : KX_NOT_IMPLEMENTED;
    // Only "not implemented" leads on to the environment. Any other failure of the host is final,
    // as is success without an array.
    if (answer != KX_NOT_IMPLEMENTED)
        return answer >= 0 && array && values.set(FnNewArray<OB_STRING>{array}) ? 1 : FAILED;

    std::vector<std::u16string> found;
    if (const std::optional<std::string> value = os_environment(shr_to_utf8(name)))
        found.push_back(shr_from_utf8(*value));
    // The variable is set in both cases: a variable of the environment that exists gives an array
    // of one text and 1, a missing one gives an empty array and FAILED.
    values.set(fn_new_texts(ctx, found));
    return found.empty() ? FAILED : 1;
}

// --- Information -------------------------------------------------------------------------------------------

template <class Value>
using Question = int32_t (OB_ICONTEXTINFO::*)(COB_THIS*, Value*);

// A missing host gives the same answer as one that doesn't implement the question, so callers need
// only one test to fall back on the engine's own value.
template <class Value>
int32_t ask_host(COB_THIS* ctx, FnThis self, Question<Value> question, Value* out) {
    auto* host =
        ob_service_interface<OB_ICONTEXTINFO>(ctx, self.instance, fields::contextinformation::interface);
    return host ? (host->*question)(ctx, out) : KX_NOT_IMPLEMENTED;
}

uint32_t tell_text(COB_THIS* ctx, Question<char16_t*> question, FnText own) {
    return fn_call(ctx, [=](FnThis self, FnRef variable) -> int16_t {
        char16_t* given = nullptr;
        const int32_t answer = ask_host(ctx, self, question, &given);
        if (answer < 0 && answer != KX_NOT_IMPLEMENTED)
            return FAILED;
        // Three cases remain here: the host doesn't implement the question and the script gets
        // `own`; the host gives a text, which is taken over and lasts until set has used it; or
        // the host succeeds with null, which becomes an empty text.
        const PoolPtr<char16_t> text = ob_own(ctx, answer < 0 ? nullptr : given);
        variable.set(answer < 0 ? own : text ? text.get() : u"");
        return 1;
    });
}

// Works as tell_text does, without anything to free. For the minor version, a host that says 3
// gives 3, none at all gives the engine's 6, and one that fails otherwise gives FAILED and leaves
// the variable alone.
uint32_t tell_number(COB_THIS* ctx, Question<int16_t> question, int16_t own) {
    return fn_call(ctx, [=](FnThis self, FnRef variable) -> int16_t {
        int16_t given = 0;
        const int32_t answer = ask_host(ctx, self, question, &given);
        if (answer < 0 && answer != KX_NOT_IMPLEMENTED)
            return FAILED;
        variable.set(answer < 0 ? own : given);
        return 1;
    });
}

// There is no value of the engine's own to fall back on, so a missing host is a failure too. A
// host that succeeds with a null object has that null stored.
int16_t tell_host_object(COB_THIS* ctx, FnThis self, FnRef variable) {
    OB_OBJECT* object = nullptr;
    const bool known = ask_host(ctx, self, &OB_ICONTEXTINFO::GetHostObject, &object) >= 0;
    return known && variable.set(FnObject<classes::korvobject>{object}) ? 1 : FAILED;
}

} // namespace

uint32_t ob_release_service_interface(COB_THIS* ctx, uint32_t field) {
    return fn_call(ctx, [=](FnThis self) {
        if (auto* host = ob_service_interface<KX_UNKNOWN>(ctx, self.instance, field)) {
            // The field is cleared before Release, so whatever runs during it no longer finds the
            // pointer in the object.
            ob_set_longptr_field(ctx, self.instance, field, 0);
            host->Release();
        }
    });
}

uint32_t ob_get_service(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_service);
}

uint32_t ob_get_context_keywords(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_keywords);
}

uint32_t ob_destroy_ck(COB_THIS* ctx, uint32_t) {
    return ob_release_service_interface(ctx, fields::contextkeyword::interface);
}

uint32_t ob_get_ci_name(COB_THIS* ctx, uint32_t) {
    return tell_text(ctx, &OB_ICONTEXTINFO::GetName, u"Korvex Runtime");
}

uint32_t ob_get_ci_short_name(COB_THIS* ctx, uint32_t) {
    return tell_text(ctx, &OB_ICONTEXTINFO::GetShortName, u"KXRun");
}

uint32_t ob_get_ci_co_name(COB_THIS* ctx, uint32_t) {
    return tell_text(ctx, &OB_ICONTEXTINFO::GetCompanyName, u"Oredal AG");
}

uint32_t ob_get_ci_ver_name(COB_THIS* ctx, uint32_t) {
    // Gives "12.6.0" with the present constants. The converted text below is a temporary that ends
    // with the return statement, so tell_text mustn't keep it for later.
    const std::string version = std::to_string(KX_MAJOR_VERSION) + '.' + std::to_string(KX_MINOR_VERSION) +
                                '.' + std::to_string(KX_FIXES_VERSION);
    return tell_text(ctx, &OB_ICONTEXTINFO::GetVersionName, shr_from_utf8(version));
}

uint32_t ob_get_ci_majver(COB_THIS* ctx, uint32_t) {
    return tell_number(ctx, &OB_ICONTEXTINFO::GetMajorVersion, KX_MAJOR_VERSION);
}

uint32_t ob_get_ci_minver(COB_THIS* ctx, uint32_t) {
    return tell_number(ctx, &OB_ICONTEXTINFO::GetMinorVersion, KX_MINOR_VERSION);
}

uint32_t ob_get_ci_fixver(COB_THIS* ctx, uint32_t) {
    return tell_number(ctx, &OB_ICONTEXTINFO::GetFixesVersion, KX_FIXES_VERSION);
}

uint32_t ob_get_ci_host_object(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, tell_host_object);
}

uint32_t ob_destroy_ci(COB_THIS* ctx, uint32_t) {
    return ob_release_service_interface(ctx, fields::contextinformation::interface);
}
