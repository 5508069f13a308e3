#include "appserver/ssl/kxsslcallback.h"

#include "kx_trace.h"

[[gnu::weak]] SslResult ssl_register_callback(COB_THIS* ctx, std::u16string_view) {
    return KX_NOT_BUILT(ctx, "script classes as SSL callbacks", SslResult::BadValue);
}
