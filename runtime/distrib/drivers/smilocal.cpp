// The local driver has no peer: a connection receives what it sends, at once and on the sending thread.
#include "distrib/drivers/smidrivers.h"

namespace {

class SMI_LOCAL_CONNECTION final : public KX_COUNTED<SMI_IDRIVER_CONNECTION> {
public:
    explicit SMI_LOCAL_CONNECTION(SMI_ICONTEXT* owner) : owner_(owner) {}

    void setOwner(SMI_ICONTEXT& owner) override { owner_ = &owner; }
    void setMessageHandler(SMI_IMESSAGE_HANDLER& handler) override { handler_ = &handler; }

    int32_t connect(const SMI_CONNECT_INFO&) override { return KX_OK; }
    int32_t send(SMI_MESSAGE& message) override {
        return handler_ ? handler_->processMessage(message)
                        : report(*owner_, SMI_DRIVER_NUMBERS, SMI_NOT_CONNECTED);
    }
    int32_t disconnect() override { return KX_OK; }
    void waitForDisconnect() override {}

private:
    SMI_ICONTEXT* owner_;
    Counted<SMI_IMESSAGE_HANDLER> handler_;
};

} // namespace

SMI_IDRIVER_CONNECTION* smi_local_get_connection(SMI_ICONTEXT* owner) {
    return Counted(new SMI_LOCAL_CONNECTION(owner)).detach();
}
