// The serving half of the request broker. The engine doesn't use it: a program that stands in for the
// application server does, and finds the two functions at the end in "libzcc.dll" by their names.
#pragma once

#include "kx_export.h"
#include "orb/zpclient.h"

#include <functional>
#include <string>

// A call that is being served. The stream stands at the arguments and takes the reply. Its code at the end
// decides what the caller gets: 2 to 30 that system exception, 1 a user exception, and 0 a normal reply
// unless an exception was begun.
class ZepCall {
public:
    ZepStream* stream = nullptr;
    std::string key, operation;
    std::string location; // It tells where the caller reached the server, for the references that he gets.
    uint64_t client = 0;  // All connections of one client's pool have the same.
    uint64_t control = 0; // It is that of the thread that began this chain of calls.

    // It may change the whole message of the reply, and has the connection closed after it by answering
    // false.
    std::function<bool(std::string& message)> before_sending;

    // It is false when the caller wants no reply, and once he has closed the connection, as he does when he
    // has waited for long enough.
    virtual bool is_awaited() = 0;

    // Clears the stream's `values_on_stream`. The function is what its `announce_results` does.
    virtual void divert_result_sets(std::function<void()> announce) = 0;

protected:
    ~ZepCall() = default;
};

// Each connection has a thread of its own, on which these are called.
class ZepService {
public:
    virtual bool has_object(const std::string& key) = 0;
    virtual void serve(ZepCall& call) = 0;
    virtual void client_gone(uint64_t /*client*/) {} // Its last connection has closed.

protected:
    ~ZepService() = default;
};

struct ZepServerSecurity {
    std::string certificate_file; // It holds the chain and the key as PEM. Without it there is no TLS port.
    std::string client_issuers;   // If there is such a file, clients must show a certificate that it signs.
};

// It listens at free ports of the loopback address. Its end closes all connections, and waits for the calls.
class ZepServer {
public:
    virtual ~ZepServer() = default;
    virtual uint16_t port() const = 0;
    virtual uint16_t secure_port() const = 0;
};

KX_API ZepServer* new_ZepServer(int32_t* code, ZepService* service, const ZepServerSecurity* security);
// Gives what a server keeps in place of a password, as hexadecimal digits in the library's memory.
KX_API char* ZepServer_hashPassword(int32_t* code, const char* salt, const char* password);
