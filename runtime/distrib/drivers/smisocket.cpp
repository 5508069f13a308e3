// The socket driver joins processes over TCP. The location is the host, and the application name is the
// service or its port. Without a location both ends use the loopback address, since nothing on the link is
// encrypted.
#include "distrib/drivers/smidrivers.h"

#include "distrib/drivers/smistream.h"
#include "shr/text/shr_text.h"

#include <cerrno>
#include <cstring>

namespace {

// The driver's own code, whose arguments are the system's text and number for what went wrong.
constexpr uint16_t SYSTEM_ERROR = 1100;

std::string narrow(const char16_t* text) {
    return shr_to_utf8(text ? text : u"");
}

std::u16string server_name(const SMI_CONNECT_INFO& info) {
    const std::u16string host = info.location ? info.location : u"";
    return host.empty() ? info.application : host + u':' + info.application;
}

// What the two kinds of object have in common.
template <class Base>
class SocketDriver : public Base {
public:
    explicit SocketDriver(SMI_ICONTEXT* owner) : Base(owner) {}

    const char16_t* getErrorText(uint16_t code) override {
        return code == SYSTEM_ERROR ? u"%s (%d)" : nullptr;
    }

protected:
    int32_t reportSystemError(SMI_ICONTEXT& owner, int32_t system_error) {
        return Base::report(owner, SYSTEM_ERROR, shr_from_utf8(std::strerror(system_error)).c_str(),
                            system_error);
    }

    int32_t requireService(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info) {
        return info.application && *info.application ? KX_OK : reportSystemError(owner, EDESTADDRREQ);
    }
};

class SMI_SOCKET_CONNECTION final : public SocketDriver<SMI_STREAM_CONNECTION> {
public:
    using SocketDriver::SocketDriver;

private:
    int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info, std::optional<uint32_t> timeout_ms,
                 OsSocket* socket) override {
        if (const int32_t result = requireService(owner, info); result < 0)
            return result;
        const OsSocketResult opened = socket->connect_tcp(narrow(info.location), narrow(info.application),
                                                          timeout_ms.value_or(OS_FOREVER));
        switch (opened.error) {
        case OsSocketError::None: return KX_OK;
        case OsSocketError::NotFound:
        case OsSocketError::Refused:
        case OsSocketError::TimedOut: return report(owner, SMI_DRIVER_NOT_FOUND, server_name(info).c_str());
        default: return reportSystemError(owner, opened.system_error);
        }
    }

    int32_t reportFailure(SMI_ICONTEXT& owner, Failure, int32_t system_error) override {
        return reportSystemError(owner, system_error);
    }
};

class SMI_SOCKET_LISTENER final : public SocketDriver<SMI_STREAM_LISTENER> {
public:
    using SocketDriver::SocketDriver;

private:
    int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info, OsSocket* socket) override {
        if (const int32_t result = requireService(owner, info); result < 0)
            return result;
        // By that name the system may know another address first than clients without a location use.
        const bool is_local = info.location && shr_names_equal(info.location, u"localhost");
        const OsSocketResult opened =
            socket->listen_tcp(is_local ? "" : narrow(info.location), narrow(info.application));
        if (opened.error == OsSocketError::NotFound)
            return report(owner, SMI_DRIVER_NOT_FOUND, server_name(info).c_str());
        return opened ? KX_OK : reportSystemError(owner, opened.system_error);
    }

    Counted<SMI_STREAM_CONNECTION> admit(const OsSocket&) override {
        return new SMI_SOCKET_CONNECTION(nullptr);
    }

    void reportAcceptFailure(SMI_ICONTEXT& owner, int32_t system_error) override {
        reportSystemError(owner, system_error);
    }
};

} // namespace

SMI_IDRIVER_CONNECTION* shr_socket_get_connection(SMI_ICONTEXT* owner) {
    return Counted(new SMI_SOCKET_CONNECTION(owner)).detach();
}

SMI_IDRIVER_LISTENER* shr_socket_get_listener(SMI_ICONTEXT* owner) {
    return Counted(new SMI_SOCKET_LISTENER(owner)).detach();
}
