// TLS 1.2 or later over a socket. A client checks the server's chain and host name, and asks the application
// about what fails (zp_provider.h). The handshake and the questions run on the calling thread.
#pragma once

#include "os/os_socket.h"

#include <memory>

struct ssl_st;
struct ssl_ctx_st;

namespace zp {

class Tls {
public:
    using Identity = ssl_ctx_st;
    static std::shared_ptr<Identity> server_identity(const std::string& certificate_file,
                                                     const std::string& client_issuers);

    // A peer who isn't accepted is the failure NO_PERMISSION. The socket must outlive the result.
    static std::unique_ptr<Tls> connect(OsSocket& socket, const std::string& host, uint16_t port,
                                        uint32_t ms);
    static std::unique_ptr<Tls> accept(OsSocket& socket, Identity& identity, uint32_t ms);

    Tls(OsSocket& socket, Identity& identity, uint32_t ms);

    // Sending and receiving behave as those of the socket.
    OsSocketResult send(OsSocket::Bytes bytes, uint32_t ms);
    OsSocketResult receive(std::span<uint8_t> room, uint32_t ms);

    // This is the way from the TLS library to the socket.
    struct Wire {
        OsSocket& socket;
        OsDeadline deadline;
    };

private:
    OsSocketResult outcome(int result, size_t count);

    Wire wire_;
    const std::unique_ptr<ssl_st, void (*)(ssl_st*)> ssl_;
};

std::string password_hash(std::string_view salt, std::string_view password);

} // namespace zp
