#include "appserver/ssl/kxsslprovider.h"

#include "appserver/ssl/kxsslcallback.h"
#include "appserver/stubs/zepsecurity.h"
#include "engine/calls/fncall.h"
#include "shr/text/shr_text.h"

using namespace VlsSecurity;

namespace {

constexpr uint32_t ARGUMENT_COUNT = 2;
constexpr auto WRONG_ARGUMENT_COUNT = static_cast<uint32_t>(-1);

// A call through a nil proxy throws, as each of these steps may.
SSLServiceProvider reach_provider() {
    return SSLServiceProvider::_narrow(CORBA_ORB_init().resolve_initial_references("SSLServiceProvider"));
}

FnNullable<int32_t> for_script(SslResult result) {
    return {static_cast<int32_t>(result), result == SslResult::NullArgument};
}

} // namespace

SslResult ssl_set_global_property(COB_THIS* ctx, std::u16string_view name, std::u16string_view value) try {
    const SSLServiceProvider provider = reach_provider();
    const ZepString property(name);
    // The name is compared as the library will see it, so that no spelling lets a script name a module.
    if (shr_names_equal(property.wide(), u"callbackimpl")) {
        if (const SslResult result = ssl_register_callback(ctx, value); result != SslResult::Done)
            return result;
        value = SSL_CALLBACK_COMPONENT;
    }
    provider.setGlobalProperty(property.c_str(), ZepString(value).c_str());
    return SslResult::Done;
} catch (const InvalidPropertyException& refusal) {
    return refusal.reason == "Unknown property" ? SslResult::UnknownProperty : SslResult::RefusedProperty;
} catch (const InvalidValueException&) {
    return SslResult::BadValue;
} catch (const ZepMissingCharacter&) {
    return SslResult::BadValue;
} catch (...) {
    return SslResult::NoProvider;
}

SslResult ssl_get_global_property(std::u16string_view name, std::vector<std::u16string>* values) try {
    values->clear();
    const SSLServiceProvider provider = reach_provider();
    for (const ZepString& value : provider.getGlobalProperty(ZepString(name).c_str()))
        values->push_back(value.wide());
    return values->empty() ? SslResult::BadValue : SslResult::Done;
} catch (const InvalidPropertyException&) {
    return SslResult::UnknownProperty;
} catch (...) {
    values->clear();
    return SslResult::NoProvider;
}

// The object keeps no state.
uint32_t KXSSLSP_Create(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, FnLongPtr{});
}

uint32_t KXSSLSP_Destroy(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, int16_t{0});
}

uint32_t KXSSLSP_GetGlobalProperty(COB_THIS* ctx, uint32_t count) {
    if (count != ARGUMENT_COUNT)
        return WRONG_ARGUMENT_COUNT;
    return fn_call(ctx, [ctx](FnNullable<FnText> name, FnRef variable) {
        if (name.null || !variable.cell())
            return for_script(SslResult::NullArgument);
        std::vector<std::u16string> values;
        const SslResult result = ssl_get_global_property(name.value, &values);
        variable.set(fn_new_texts(ctx, values));
        return for_script(result);
    });
}

uint32_t KXSSLSP_SetGlobalProperty(COB_THIS* ctx, uint32_t count) {
    if (count != ARGUMENT_COUNT)
        return WRONG_ARGUMENT_COUNT;
    return fn_call(ctx, [ctx](FnNullable<FnText> name, FnNullable<FnText> value) {
        return for_script(name.null || value.null ? SslResult::NullArgument
                                                  : ssl_set_global_property(ctx, name.value, value.value));
    });
}
