// Operations on objects as messages. After the client id and the object's id a request has
//
//   a call          the routine's name, its signature or none, u16 count, the arguments
//   a field's read  its name and the name of its type; a write also the value
//
// A write's name can have a subscript, as in "list[3]", to set one item of an array, counted from 1 in the
// order in which items lie. No field has such a name, so a peer that doesn't know this refuses it, and gets
// the array.
//
// Members go by their names, so the two ends need not have the same classes: the caller's may declare only
// what he uses. Either end of a connection can be the caller.
#pragma once

#include "distrib/connections/dkxconn.h"
#include "distrib/obmarshaling.h"

class DKX_VALUE_READER;
class DKX_VALUE_WRITER;

class DKX_MARSHALING final : public DKX_WITH_JOURNAL<OB_IMARSHALING> {
public:
    DKX_MARSHALING(DKX_Connection& connection, OB_IREMOTE_SESSION& peer);

    // --- In the caller's session ---

    bool canSetItem() const override { return true; }
    int32_t writeRequest() override;
    int32_t sendRequest(); // as often as the error event asks
    int32_t readReply(int32_t status, OB_REQUEST* reply) override;
    int32_t handleFailure(int32_t failure) override;

    // --- In the object's session ---

    // Fills in the operation from what follows the object's id; `target` has been set. A failure is told by
    // `fault`, and is for the caller to answer.
    [[nodiscard]] int32_t readRequest(DKX_REQUEST_CODE code, SMI_MESSAGE& request, SMI_MESSAGE_ITER& body);
    void refuse(COB_THIS* ctx, int32_t refusal) override;
    int32_t writeReply() override;
    int32_t writeErrorReply(OB_REMOTE_ERROR error) override;
    void releaseTargetReference() override;

private:
    template <class... Values>
    void dump(const char16_t* format, Values... values) {
        link->getJournal().print(SMI_JOURNAL_DUMP_ARGUMENTS, format, values...);
    }
    COB_THIS* context() const { return connection_->session->getContext(); }
    DKX_REQUEST_CODE requestCode() const;
    void journalRequest(uint32_t session_id);
    int32_t send(SMI_MESSAGE& message, std::span<const Counted<OB_REMOTE_REFERENCE>> exported);

    bool writeInvokeRequest(DKX_VALUE_WRITER& values);
    bool writePropertyRequest(DKX_VALUE_WRITER& values);
    int32_t readInvokeReply(SMI_MESSAGE_ITER& body);

    void readInvokeRequest(SMI_MESSAGE_ITER& body, DKX_VALUE_READER& values);
    void readPropertyRequest(SMI_MESSAGE_ITER& body, DKX_VALUE_READER& values);
    void takeSubscript();
    int32_t bindMethod(OB_OBJECT* object);
    int32_t bindProperty(OB_OBJECT* object);
    void refuseMember(uint32_t message);
    bool writeInvokeReply(SMI_MESSAGE& reply, DKX_VALUE_WRITER& values);

    const Counted<DKX_Connection> connection_;
    const Counted<OB_IREMOTE_SESSION> peer_;
    std::u16string types_;          // the routine's signature, or the name of the field's type
    OB_FOREIGN_CLASS declared_;     // that type, when it is a class and the object is here
    Counted<SMI_MESSAGE> request_;  // as it was written
    Counted<SMI_MESSAGE> received_; // into which the values point that were read
    std::vector<Counted<OB_REMOTE_REFERENCE>> exported_; // by the request
};
