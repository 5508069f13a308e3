// What stands behind a Connection object whose driver names the application server. Its own failures are only
// recorded: the error event hears of failed calls alone.
#pragma once

#include "distrib/connections/obconnection.h"

class ZEP_RemoteSession;

class ZEP_ConnectionClient final : public KX_COUNTED<IOB_Connection> {
public:
    explicit ZEP_ConnectionClient(OB_Connection& context);

    void putProperty(const char16_t* name, const char16_t* value) override {
        context_->putProperty(name, value);
    }
    void setProperty(const char16_t* name, const char16_t* value) override {
        context_->setProperty(name, value);
    }
    std::optional<std::u16string> getProperty(const char16_t* name) override {
        return context_->getProperty(name);
    }
    int32_t getPropertyLong(const char16_t* name, int32_t absent) override {
        return context_->getPropertyLong(name, absent);
    }
    int32_t openJournal(const char16_t* options) override { return context_->openJournal(options); }
    std::optional<std::u16string> getJournalOptions() override { return context_->getJournalOptions(); }
    int32_t getErrorNumber() override { return context_->getErrorNumber(); }
    std::u16string getErrorText() override { return context_->getErrorText(); }
    int32_t setError(int32_t code, SMI_ARGUMENTS arguments = {}) override {
        return context_->setError(code, arguments);
    }

    int32_t connect() override;
    int32_t disconnect() override; // The server isn't told, and the proxies go on working.
    bool isConnected() override { return bool(remote_); }
    void shutdown() override;
    int32_t createInstance(const char16_t* class_name, const char16_t* declared, OB_OBJECT** out) override;
    int32_t lookup(const char16_t* component, const char16_t* declared, OB_OBJECT** out) override;
    int32_t createInstanceFromProxy(OB_OBJECT*) override;

    ZEP_RemoteSession* getRemoteSession() const { return remote_.get(); } // It is null unless connected.

private:
    ~ZEP_ConnectionClient() override;

    int32_t lacks(const char16_t* property);
    std::optional<std::u16string> fullName(const std::u16string& name, bool is_given);

    const Counted<OB_Connection> context_;
    Counted<ZEP_RemoteSession> remote_;
};

// A bare "host:port" stands for a server that is reached in the clear.
std::u16string zep_location_url(const std::u16string& location);
