// What the application is shown of a handshake: the local objects behind VlsSecurity::SSLSessionInfo and
// VlsSecurity::X509Certificate. They hold copies, and so may outlive the connection.
#pragma once

#include "orb/zp_object.h"

#include <openssl/x509.h>

#include <map>

namespace zp {

// It stands around what the TLS library makes, which is null when memory has run out.
template <class T>
T* present(T* made) {
    if (!made)
        throw Failure{ZEP_NO_MEMORY};
    return made;
}

using Certificate = std::shared_ptr<X509>;
using Chain = std::vector<Certificate>; // It begins with the certificate of its owner.

Certificate share(X509* certificate);
Chain chain_of(const STACK_OF(X509) * stack); // The stack may be null.

struct Session {
    std::map<std::string, std::string> properties;
    Chain own_chain, peer_chain;
};
Object session_object(Session session);

} // namespace zp
