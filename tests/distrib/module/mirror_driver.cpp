// A transport driver in a module of its own: a connection gets a copy of what it sends, as narrow text.
#include "distrib/manager/smidriver.h"

namespace {

class Mirror final : public KX_COUNTED<SMI_IDRIVER_CONNECTION> {
public:
    void setOwner(SMI_ICONTEXT&) override {}
    void setMessageHandler(SMI_IMESSAGE_HANDLER& handler) override { handler_ = &handler; }
    int32_t connect(const SMI_CONNECT_INFO&) override { return KX_OK; }
    int32_t disconnect() override { return KX_OK; }
    void waitForDisconnect() override {}

    int32_t send(SMI_MESSAGE& message) override {
        const Counted<SMI_MESSAGE> copy = handler_->createMessage(message.getLength());
        copy->clear();
        std::ranges::copy(message.getBuffer(), copy->getWritePointer(message.getLength()));
        copy->setPosition(message.getLength());
        copy->markNarrowText();
        return handler_->processMessage(*copy);
    }

private:
    Counted<SMI_IMESSAGE_HANDLER> handler_;
};

} // namespace

KX_API SMI_IDRIVER_CONNECTION* GetConnection_Mirror(SMI_ICONTEXT*) {
    return Counted(new Mirror).detach();
}
