// A marshaler carries one operation on an object to the object's session, and the outcome back. Each
// transport has its own kind, which its sessions make (OB_ISESSION::createMarshaler).
//
// The caller's proxy fills in the operation and has it written; a request (oborequest.h) is posted with it.
// In the object's session such a request performs it, fills in the outcome and has that written. Within the
// process both sides have the same marshaler, one after the other.
#pragma once

#include "distrib/obmarshal.h"
#include "distrib/state/smierr.h"
#include "engine/errors/rterror.h"

#include <optional>

enum class OB_REQUEST_KIND { Invoke = 1, SetProperty, GetProperty, Destroy, Release };

struct OB_MARSHALED_ARGUMENT {
    OB_MARSHALED value; // by reference: what the variable is to have afterwards, too
    bool by_reference = false;
};

// Why an operation has failed in the object's session.
struct OB_REMOTE_ERROR {
    // Negative when no script has raised anything; KX_BAD_POINTER: the object has been destroyed. A caller
    // outside the process gets a record all the same.
    int32_t refusal = KX_OK;
    RT_ERROR_STRUCT record = {};
    std::u16string class_name = {};
    bool is_runtime_error = false;
    OB_MARSHALED copy = {}; // of an exception that tells more than a record can
};

class OB_IMARSHALING : public KX_COUNTED<> {
public:
    // --- The operation ---

    OB_REQUEST_KIND kind = OB_REQUEST_KIND::Invoke;
    bool is_synchronous = true;
    uint32_t sequence_number = 0;                // of the request, and so of its reply
    uint32_t object_id = 0;                      // in its own session
    Counted<KX_UNKNOWN> object_handle;           // as the proxy has it
    OB_CLASS_KEY object_class = OB_NO_CLASS_KEY; // of the proxy, in the caller's session
    uint32_t member = 0;                         // a vtable id or OB_BY_NAME; a field's number
    std::u16string member_name;                  // of a routine; for messages also of a field
    bool is_event = false;                       // by name: an event, which may be missing
    uint32_t member_digest = 0;                  // where the object's class may be another version: what the
                                                 // member was declared as (classes/types/obdigest.h)
    bool is_accessor = false;                    // by slot: what stands behind a public property
    std::optional<uint32_t> item;                // of an array field, when that alone is set
    std::vector<OB_MARSHALED_ARGUMENT> arguments;

    Counted<OB_REMOTE_REFERENCE> target; // found by the transport, for the object's session
    OB_MARSHALED result;

    // A caller outside the process is trusted with nothing: he reaches public members only, and his values
    // are checked against their declarations. So are the values of a callee there.
    const bool is_outside;
    const bool lends_objects; // as in OB_BORDER
    SMI_ERROR fault;          // of such a value that was refused
    OB_BORDER border(COB_THIS* ctx) { return {ctx, is_outside ? &fault : nullptr, lends_objects}; }

    // --- In the caller's session ---

    virtual bool canSetItem() const { return false; }
    bool is_item_refused = false; // The array can still be set as a whole, which tells what is wrong.
    [[nodiscard]] virtual int32_t writeRequest() = 0;
    // Fills in the outcome. The status is that of posting and waiting, and after a failure there is no reply.
    // A value that isn't to be assigned back is no longer marked as passed by reference.
    [[nodiscard]] virtual int32_t readReply(int32_t status, OB_REQUEST* reply) = 0;
    // After any failure of a synchronous request, and when a posted call can't be sent. It may raise it; or
    // answer OB_SEND_AGAIN; or succeed, with a result in place of the one that didn't come. What it doesn't
    // raise, the proxy does.
    [[nodiscard]] virtual int32_t handleFailure(int32_t failure) { return failure; }

    // --- In the object's session ---

    // For a caller outside the process, of a call that couldn't be made: raises the error, or leaves it in
    // `fault`.
    virtual void refuse(COB_THIS* ctx, int32_t refusal);
    // Shows the exception that the operation has left, before the error reply is asked for.
    virtual void replyException(OB_OBJECT*) {}
    // Exactly one of these two ends each request. They send nothing unless it is synchronous.
    virtual int32_t writeReply() = 0;
    virtual int32_t writeErrorReply(OB_REMOTE_ERROR error) = 0;
    virtual void releaseTargetReference() { target = nullptr; } // the caller's proxy has gone

protected:
    explicit OB_IMARSHALING(bool is_outside, bool lends_objects = false)
        : is_outside(is_outside), lends_objects(lends_objects) {}
};

// The engine's own fields hold native addresses, so they cross no connection in either direction.
inline bool ob_is_field_of_engine(const char16_t* name) {
    return name[0] == u'\x01';
}

// Raises the error that stands for a refusal or, for KX_FAIL, for a failure of which nothing more is known.
// An exception that is pending stands.
void ob_raise_refusal(COB_THIS* ctx, int32_t refusal, OB_REQUEST_KIND kind, const std::u16string& member_name,
                      bool by_name = false);
