// A proxy's operation on an object of the application server. What the server raises, and whatever goes wrong
// on the way, becomes a script exception unless the error event lets it pass.
#pragma once

#include "appserver/marshaling/zepmarsh.h"

class ZEP_OUTGOING_CALL final : public ZEP_MARSHALING {
public:
    explicit ZEP_OUTGOING_CALL(ZEP_RemoteSession& remote) : ZEP_MARSHALING(remote) {}

    int32_t writeRequest() override;
    // Waits for the reply, if there is to be one. A request that is tried again is written anew.
    [[nodiscard]] int32_t sendRequest();
    int32_t readReply(int32_t status, OB_REQUEST*) override;
    int32_t handleFailure(int32_t failure) override;

private:
    // Without an instance, the exception is made of the record when it is raised.
    struct Raised {
        RT_ERROR_STRUCT record;
        std::u16string class_name = {};
        RootHolder instance = {};
    };

    const ZEP_TARGET& callee() const { return static_cast<ZEP_TARGET&>(*object_handle); }
    const ZEP_ARG_DESC& parameter(size_t index) const;

    void open(const std::u16string& operation);
    int32_t writeInvokeRequest();
    int32_t writePropertyRequest();
    int32_t writeDestroyRequest();
    int32_t narrow();
    int32_t isA();

    void readResults();
    Raised recorded(uint32_t message, const std::u16string& detail) const;
    Raised systemException(int32_t code, const std::u16string& detail = {}) const;
    Raised readException();
    RootHolder readUserException(const std::u16string& id);
    uint32_t firstMember(OB_CLASS_KEY type, size_t parts_of_path) const;

    ZepStreamPtr stream_; // There is none for an operation that needs no server.
    bool is_sent_ = false;
    // An enumerated property that isn't told reads as it is declared. A function gives null then.
    std::optional<uint64_t> initial_value_;
    std::optional<Raised> raised_;
};
