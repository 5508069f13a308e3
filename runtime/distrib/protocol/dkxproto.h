// The protocol between a client's session and a server's. It is service 0 of their connection, and the body
// of each message begins with
//
//   u16 12, "SESNSRVC", u8 version 0, u8 request or reply code
//
// Both ends send requests. Most begin with the client id, the text of the sender's logical thread, by which
// the receiver knows a call that comes back to one that he waits for.
#pragma once

#include "distrib/manager/smi.h"
#include "numbers/errors.h"
#include "numbers/texts.h"
#include "shr/services/shr_process.h"

struct COB_THIS;

constexpr uint8_t DKX_SERVICE = 0;

// ROW(name, code), with what follows the header.
// clang-format off
#define DKX_REQUEST_TABLE(ROW) \
    ROW(CONNECT_SESSION, 0)        /* as the next one; always refused */ \
    ROW(CREATE_SESSION, 1)         /* client id, computer, its user, the three of DKX_LOGIN, u32 session id */ \
    ROW(DISCONNECT, 2)             /* client id */ \
    ROW(CREATE_INSTANCE, 3)        /* client id, class */ \
    ROW(DELETE_INSTANCE, 4)        /* client id, u32 object id, and so the next five (dkxmarshaling.h) */ \
    ROW(RELEASE_INSTANCE, 5) \
    ROW(INVOKE, 6) \
    ROW(INVOKE_ASYNC, 7) \
    ROW(GET_PROPERTY, 8) \
    ROW(SET_PROPERTY, 9) \
    ROW(LOOKUP_FUNCTION, 10)       /* refused, like the next one */ \
    ROW(CHECK_DOWNCAST, 11) \
    ROW(GET_CONNECTION_INFO, 12)   /* bool all */ \
    ROW(GET_SESSION_INFO, 13)      /* bool all; it has no answer but an error */ \
    ROW(STOP_CONNECT, 14)          /* client id, the connection's name, bool */ \
    ROW(STOP_SERVER, 15)           /* client id, bool force */ \
    ROW(WAS_FORCED_DISCONNECT, 16) /* to a client, who doesn't answer */ \
    ROW(EXEC_WEB_KX, 127)          /* dkxweb.h */
// clang-format on

#define DKX_DECLARE_REQUEST(name, code) DKX_##name = code,
enum DKX_REQUEST_CODE : uint8_t { DKX_REQUEST_TABLE(DKX_DECLARE_REQUEST) };
#undef DKX_DECLARE_REQUEST

enum DKX_REPLY_CODE : uint8_t {
    DKX_DONE = 0x80,
    DKX_ERROR = 0x81,       // text, i16 number, u16 line, object, class, routine
    DKX_SESSION = 0x82,     // u32 session id, u8 privilege
    DKX_OBJECT = 0x83,      // u32 object id
    DKX_RESULT = 0x84,      // a value, u32 count, the values of the arguments passed by reference
    DKX_CONNECTIONS = 0x85, // u8 version 1, u32 count, the records
};

// What the application's connectionbegin event answers.
enum DKX_PRIVILEGE : uint8_t { DKX_REFUSED = 0, DKX_USER = 1, DKX_ADMINISTRATOR = 2 };

constexpr int32_t DKX_PEER_FAILED = static_cast<int32_t>(0x80042135); // the reply is an error
constexpr int32_t DKX_NO_REPLY = static_cast<int32_t>(0x80042136);
// Codes that are no failures:
constexpr int32_t DKX_IGNORED = 0x42134; // the error event has let a failure pass, and there is no result
constexpr int32_t DKX_LAST_REQUEST = 0x42137;

struct DKX_LOGIN {
    std::u16string user_id, password, connect_string;
};

struct DKX_CONNECTION_INFO {
    std::u16string client_id; // the connection's name
    std::u16string location;  // the client's computer
    std::u16string user_id;   // its user
    bool is_busy = false;
    int32_t call_count = 0;
    ShrDateTime connect_time = {};
    ShrDateTime last_call_time = {};
    std::u16string connect_user_id;
    std::u16string connect_string;
};

const char16_t* dkx_request_name(uint8_t code);

// --- Writing -----------------------------------------------------------------------------------------------

// Messages with both headers. The sequence number 0 stands for a new one.
Counted<SMI_MESSAGE> dkx_new_request(SMI_ICONNECTION& link, DKX_REQUEST_CODE code,
                                     uint32_t sequence_number = 0);
Counted<SMI_MESSAGE> dkx_new_reply(SMI_ICONNECTION& link, DKX_REPLY_CODE code, uint32_t sequence_number);

void dkx_write_client_id(SMI_MESSAGE& request, COB_THIS* ctx);
void dkx_write_connections(SMI_MESSAGE& reply, std::span<const DKX_CONNECTION_INFO> records);
int32_t dkx_send_error(SMI_ICONNECTION& link, uint32_t sequence_number, const RT_ERROR_STRUCT& record);

// --- Reading -----------------------------------------------------------------------------------------------
// A failure is the negative result, and `error` receives what is to be shown of it.

struct DKX_HEADER {
    uint8_t version = 0xFF;
    uint8_t code = 0xFF;
};
DKX_HEADER dkx_read_header(SMI_MESSAGE_ITER& reader); // as it is above after a failure of the reader

inline std::u16string dkx_read_text(SMI_MESSAGE_ITER& reader) { // null counts as empty
    return reader.readString().value_or(u"");
}
std::vector<DKX_CONNECTION_INFO> dkx_read_connections(SMI_MESSAGE_ITER& reader);

// Whether all that has been read was there and well formed.
int32_t dkx_check(const SMI_MESSAGE_ITER& reader, SMI_ERROR* error);

// Leaves the reader behind the header, and gives the reply's code. An error reply, of the peer's service or
// of its connection, is DKX_PEER_FAILED.
int32_t dkx_open_reply(SMI_MESSAGE& reply, SMI_MESSAGE_ITER& reader, SMI_ERROR* error);

// For a failure of the link itself, or of a wait for a reply.
int32_t dkx_link_failure(SMI_ICONNECTION& link, int32_t failure, SMI_ERROR* error);

// --- The journal -------------------------------------------------------------------------------------------

void dkx_journal_error(SMI_JOURNAL& journal, uint32_t owner, const SMI_ERROR& error);
void dkx_journal_memory(SMI_JOURNAL& journal, uint32_t owner,
                        COB_THIS* ctx); // on the session's thread, if any

// A counted object that works for a connection or listener, and writes its counts into the journal of that.
template <class Base, class Link = SMI_ICONNECTION>
class DKX_WITH_JOURNAL : public Base {
public:
    uint32_t AddRef() final {
        const uint32_t count = Base::AddRef();
        journal(SMI_JOURNAL_REF_COUNT, errors::journal_protocol_add_ref, class_name_, id, count);
        return count;
    }
    uint32_t Release() final {
        journal(SMI_JOURNAL_REF_COUNT, errors::journal_protocol_release, class_name_, id,
                Base::referenceCount() - 1);
        return Base::Release();
    }

    template <class... Values>
    void journal(uint32_t categories, uint32_t message, Values... values) const {
        link->getJournal().printMessage(categories, message, values...);
    }

    const Counted<Link> link;
    const uint32_t id = shr_next_unique_id(); // names it in journals

protected:
    template <class... Arguments>
    DKX_WITH_JOURNAL(const char16_t* class_name, Counted<Link> link, Arguments... arguments)
        : Base(arguments...), link(std::move(link)), class_name_(class_name) {}

private:
    const char16_t* const class_name_;
};
