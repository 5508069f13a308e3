// Script classes that answer the client library's questions during a TLS handshake.
#pragma once

#include "appserver/ssl/kxsslprovider.h"

// The library calls this component of the engine, which finds the script class through "userData".
constexpr std::u16string_view SSL_CALLBACK_COMPONENT = u"kxvm126.dll/kxsslcbpkg/kxsslcbpseudocomp";

// Records the class and names the record in "userData". A class that isn't an `sslcallback` is a bad value.
SslResult ssl_register_callback(COB_THIS* ctx, std::u16string_view class_name);
