// One operation on the stream of a request: what its caller's side (zepcalling.h) and the side of a hosted
// component (zepserving.h) have in common.
//
//   a call          "name__signature" or the routine's alias; the arguments, but for the output-only ones
//   its reply       the result, and the arguments that were passed by reference
//   a property      "_get_name", or "_set_name" with the value
//   the end         "remove"
//
// Where a call has null indicators, they follow both its arguments and its reply. An exception is its
// repository id and its members. All of it happens on the session's own thread.
#pragma once

#include "appserver/connections/zepsession.h"
#include "appserver/marshaling/zeptypes.h"
#include "distrib/protocol/dkxvalues.h"

class ZEP_MARSHALING : public OB_IMARSHALING {
public:
    uint32_t AddRef() final;
    uint32_t Release() final;

    SMI_JOURNAL& journal() const { return *remote->context->journal; }
    bool is_dumped() const { return journal().isOn(SMI_JOURNAL_DUMP_ARGUMENTS); }
    void dump(const char16_t* format, auto... values) const {
        journal().print(SMI_JOURNAL_DUMP_ARGUMENTS, format, values...);
    }

    const Counted<ZEP_RemoteSession> remote;
    COB_THIS* const ctx;

protected:
    explicit ZEP_MARSHALING(ZEP_RemoteSession& remote);

    // Each side refuses the other's part.
    int32_t writeRequest() override { return KX_FAIL; }
    int32_t readReply(int32_t, OB_REQUEST*) override { return KX_FAIL; }
    int32_t writeReply() override { return KX_FAIL; }
    int32_t writeErrorReply(OB_REMOTE_ERROR) override { return KX_FAIL; }

    ZEP_SIGNATURE signature_; // Reading a property has a result, and setting one a parameter.

private:
    const uint32_t id_ = shr_next_unique_id(); // It names it in journals.
};

// --- Run-time errors ---------------------------------------------------------------------------------------

// They travel as this exception, whose one member is a text: the message, the number, the line and the three
// names, each with a ";" behind it. The message may have that character too.
constexpr char ZEP_RUNTIME_EXCEPTION[] = "IDL:VLS/KXUserException:1.0";
std::u16string zep_join_error(const RT_ERROR_STRUCT& record);
RT_ERROR_STRUCT zep_split_error(std::u16string text); // A text of another form is all message.
