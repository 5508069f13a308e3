// What stands behind a script's Connection object. At first that is an OB_Connection, which has the settings,
// the journal and the last error. Its `connect` puts a real connection in its place, which goes on using
// those.
//
// A connection is used on the thread of its session.
#pragma once

#include "distrib/manager/smi.h"
#include "distrib/obsession.h"
#include "shr/services/shr_process.h"

// The settings, journal and last error of a connection or a listener. Any thread may use them.
class IOB_ConnectionContext : public KX_UNKNOWN {
public:
    virtual void putProperty(const char16_t* name, const char16_t* value) = 0; // as in SMI_PROPERTY
    virtual void setProperty(const char16_t* name, const char16_t* value) = 0;
    virtual std::optional<std::u16string> getProperty(const char16_t* name) = 0;
    virtual int32_t getPropertyLong(const char16_t* name, int32_t absent = 0) = 0;

    virtual int32_t openJournal(const char16_t* options) = 0;
    virtual std::optional<std::u16string> getJournalOptions() = 0;

    virtual int32_t getErrorNumber() = 0; // that scripts see; 0 when there is no error
    virtual std::u16string getErrorText() = 0;
    // Setting an error records the code, tells the journal of a failure, and gives the code back.
    virtual int32_t setError(int32_t code, SMI_ARGUMENTS arguments = {}) = 0;
    template <class... Values>
    int32_t setErrorV(int32_t code, Values... values) {
        return setError(code, std::array<ShrValue, sizeof...(values)>{values...});
    }

protected:
    ~IOB_ConnectionContext() = default;
};

// A failure is the negative result, and is recorded. That can run the error event, which may destroy the
// script's object: so the caller holds the connection.
class IOB_Connection : public IOB_ConnectionContext {
public:
    virtual int32_t connect() = 0;
    virtual int32_t disconnect() = 0;
    virtual bool isConnected() = 0;
    virtual void shutdown() = 0; // the script's object ends; no event fires any more

    // The objects are proxies as a rule, and nobody holds them yet. There is none after a failure, also when
    // the error event lets it pass. The declared class is that of the script's variable, or null.
    virtual int32_t createInstance(const char16_t* class_name, const char16_t* declared, OB_OBJECT** out) = 0;
    virtual int32_t lookup(const char16_t* component, const char16_t* declared, OB_OBJECT** out) = 0;
    // The instance stands for an object of the class that its `proxyname` names. Its holders get a proxy.
    virtual int32_t createInstanceFromProxy(OB_OBJECT* instance) = 0;

protected:
    ~IOB_Connection() = default;
};

class OB_Connection final : public KX_COUNTED<IOB_Connection> {
public:
    OB_Connection(OB_LOCAL_SESSION& session, OB_OBJECT* instance) : session(&session), instance(instance) {}

    // The connection in a Connection object's field, which has one reference of it; null when there is none.
    static IOB_Connection* of(COB_THIS* ctx, OB_OBJECT* instance);
    static void install(COB_THIS* ctx, OB_OBJECT* instance, Counted<IOB_Connection> connection); // or null

    void putProperty(const char16_t* name, const char16_t* value) override;
    void setProperty(const char16_t* name, const char16_t* value) override;
    std::optional<std::u16string> getProperty(const char16_t* name) override;
    int32_t getPropertyLong(const char16_t* name, int32_t absent) override;
    int32_t openJournal(const char16_t* options) override { return journal->open(options); }
    std::optional<std::u16string> getJournalOptions() override { return journal->getOptions(); }
    int32_t getErrorNumber() override { return error->getErrorNumber(); }
    std::u16string getErrorText() override { return error->getErrorText(); }
    int32_t setError(int32_t code, SMI_ARGUMENTS arguments) override;

    int32_t connect() override;
    int32_t disconnect() override { return setErrorV(SMI_NOT_CONNECTED); }
    bool isConnected() override { return false; }
    void shutdown() override { instance.reset(); } // a real connection passes its own on to this
    int32_t createInstance(const char16_t*, const char16_t*, OB_OBJECT** out) override;
    int32_t lookup(const char16_t*, const char16_t*, OB_OBJECT** out) override;
    int32_t createInstanceFromProxy(OB_OBJECT*) override { return setErrorV(SMI_NOT_CONNECTED); }

    // --- For the real connection ---

    const Counted<OB_LOCAL_SESSION> session;
    const std::shared_ptr<SMI_PROPERTY> properties = std::make_shared<SMI_PROPERTY>();
    const std::shared_ptr<SMI_ERROR> error = std::make_shared<SMI_ERROR>();
    const Counted<SMI_JOURNAL> journal = new SMI_JOURNAL;
    // The collector takes it once neither a script nor a proxy (OB_IREMOTE_SESSION::markUsed) leads to it.
    Holder<OB_HOLDER_TRACED> instance;

private:
    int32_t connectThrough(const Counted<IOB_Connection>& real);

    const uint32_t id_ = shr_next_unique_id(); // names it in journals
};
