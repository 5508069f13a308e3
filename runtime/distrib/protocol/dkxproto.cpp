/*
 * Frames the protocol's messages and turns what goes wrong in them into errors. A new request or
 * reply gets its header when it is made, and its maker appends the body; a reader takes the header
 * off and goes on with the same iterator. Bad data doesn't stop a read at once: the iterator keeps
 * a status, which dkx_check turns into an error at the end. The connection list and the error
 * reply are written and read here, so each pair must keep the same order of fields.
 */
#include "distrib/protocol/dkxproto.h"

#include "distrib/protocol/dkxvalues.h"
#include "engine/errors/rterror.h"
#include "host/requests/obrequest.h"
#include "native/values/kxiutilities.h"

namespace {

// The length counts itself: 2 bytes for it, 8 for the name, 1 each for the version and the code.
constexpr uint16_t HEADER_LENGTH = 12;
constexpr std::string_view SERVICE_NAME = "SESNSRVC";
constexpr uint8_t VERSION = 0;
constexpr uint8_t CONNECTIONS_VERSION = 1; // 0 lacks the last two fields

// The minor codes of a bad header.
constexpr int32_t WRONG_LENGTH = static_cast<int32_t>(0x80042065);
constexpr int32_t WRONG_NAME = static_cast<int32_t>(0x80042066);

void write_header(SMI_MESSAGE& message, uint8_t code) {
    message.writeUShort(HEADER_LENGTH);
    for (const char letter : SERVICE_NAME)
        message.writeByte(static_cast<uint8_t>(letter));
    message.writeByte(VERSION);
    message.writeByte(code);
}

} // namespace

const char16_t* dkx_request_name(uint8_t code) {
    switch (code) {
// Each entry of the table becomes a case, so a new request gets its name here by itself. The empty
// u"" in front makes the joined literal one of char16_t.
#define DKX_NAME_REQUEST(name, code)                                                                         \
    case code: return u"" #name;
        DKX_REQUEST_TABLE(DKX_NAME_REQUEST)
#undef DKX_NAME_REQUEST
    default: return u"####<UNKNOWN>####";
    }
}

// --- Writing -----------------------------------------------------------------------------------------------

Counted<SMI_MESSAGE> dkx_new_request(SMI_ICONNECTION& link, DKX_REQUEST_CODE code, uint32_t sequence_number) {
    const Counted<SMI_MESSAGE> request = link.createMessage();
    request->initRequest(DKX_SERVICE, sequence_number);
    write_header(*request, code);
    return request;
}

Counted<SMI_MESSAGE> dkx_new_reply(SMI_ICONNECTION& link, DKX_REPLY_CODE code, uint32_t sequence_number) {
    const Counted<SMI_MESSAGE> reply = link.createMessage();
    // Only an error is marked as a failure in the message's own header; the code in the protocol's
    // header says the same once more.
    reply->initReply(DKX_SERVICE, code != DKX_ERROR, sequence_number);
    write_header(*reply, code);
    return reply;
}

void dkx_write_client_id(SMI_MESSAGE& request, COB_THIS* ctx) {
    KX_GUID thread = {};
    ob_get_queue_id(ctx, &thread);
    request.writeString(kxi_id_text(thread).c_str());
}

void dkx_write_connections(SMI_MESSAGE& reply, std::span<const DKX_CONNECTION_INFO> records) {
    // The version comes before the count because the reader needs it to know how many fields a
    // record has. The last two texts belong to version 1; a further field needs a higher version.
    reply.writeByte(CONNECTIONS_VERSION);
    reply.writeULong(static_cast<uint32_t>(records.size()));
    for (const DKX_CONNECTION_INFO& record : records) {
        reply.writeString(record.client_id.c_str());
        reply.writeString(record.location.c_str());
        reply.writeString(record.user_id.c_str());
        reply.writeBool(record.is_busy);
        reply.writeLong(record.call_count);
        reply.writeDateTime(record.connect_time);
        reply.writeDateTime(record.last_call_time);
        reply.writeString(record.connect_user_id.c_str());
        reply.writeString(record.connect_string.c_str());
    }
}

int32_t dkx_send_error(SMI_ICONNECTION& link, uint32_t sequence_number, const RT_ERROR_STRUCT& record) {
    const Counted<SMI_MESSAGE> reply = dkx_new_reply(link, DKX_ERROR, sequence_number);
    reply->writeString(record.text.c_str());
    reply->writeShort(record.number);
    reply->writeShort(record.line);
    // An empty name is sent as a null string, not as one of length 0.
    for (const std::u16string* name : {&record.object_name, &record.class_name, &record.routine_name})
        reply->writeString(name->empty() ? nullptr : name->c_str());
    return link.sendMessage(*reply, SMI_SEND::Asynchronous);
}

// --- Reading -----------------------------------------------------------------------------------------------

DKX_HEADER dkx_read_header(SMI_MESSAGE_ITER& reader) {
    // A mismatch is only noted, and the reading goes on over all 12 bytes. The status is looked at
    // once, at the end.
    if (reader.readUShort() != HEADER_LENGTH)
        reader.fail(WRONG_LENGTH);
    for (const char letter : SERVICE_NAME) {
        if (reader.readByte() != letter)
            reader.fail(WRONG_NAME);
    }
    // Braces guarantee evaluation from left to right, so the version is read before the code.
    // After a failure the header is empty, so the caller must look at the status before using the
    // code.
    const DKX_HEADER header = {reader.readByte(), reader.readByte()};
    return reader.status() < 0 ? DKX_HEADER{} : header;
}

std::vector<DKX_CONNECTION_INFO> dkx_read_connections(SMI_MESSAGE_ITER& reader) {
    const uint8_t version = reader.readByte();
    // The layout of a later version isn't known, so its records can't be read. The version found
    // goes along for the error's text.
    if (version > CONNECTIONS_VERSION)
        reader.fail(SMI_BAD_VERSION, version);
    std::vector<DKX_CONNECTION_INFO> records;
    // A count that is too high ends with the first failed read. If 5 are announced and 2 are
    // there, 3 records result, the last incomplete; hence the list counts only if the status is
    // good.
    for (uint32_t left = reader.readULong(); left && reader.status() >= 0; --left) {
        // This order is that of dkx_write_connections, and it holds only because of the braces;
        // the arguments of a function could be read in any order. Version 0 leaves the last two
        // texts empty.
        records.push_back({dkx_read_text(reader), dkx_read_text(reader), dkx_read_text(reader),
                           reader.readBool(), reader.readLong(), dkx_read_moment(reader),
                           dkx_read_moment(reader), version ? dkx_read_text(reader) : u"",
                           version ? dkx_read_text(reader) : u""});
    }
    return records;
}

// A status not listed here, such as WRONG_NAME, becomes the minor code of SMI_BAD_FORMAT. The
// result is what the caller returns as his own status.
int32_t dkx_check(const SMI_MESSAGE_ITER& reader, SMI_ERROR* error) {
    switch (const int32_t status = reader.status()) {
    case KX_OK: return KX_OK;
    case SMI_ENDS_EARLY: return error->setErrorV(SMI_MESSAGE_INCOMPLETE, __LINE__);
    case SMI_INTERNAL: return error->setErrorV(status, __LINE__);
    case SMI_BAD_VERSION: return error->setErrorV(status, reader.unexpected(), __LINE__);
    default: return error->setErrorV(SMI_BAD_FORMAT, status, __LINE__);
    }
}

// Gives the reply's code, which is never negative, with the reader at the start of the body, or
// else a failure that is described in the error. A refusal from the error service has no header of
// this protocol and is told by its service id.
int32_t dkx_open_reply(SMI_MESSAGE& reply, SMI_MESSAGE_ITER& reader, SMI_ERROR* error) {
    RT_ERROR_STRUCT record;
    if (reply.getServiceId() == SMI_ERROR_SERVICE) {
        // The number goes with the result, and the text is the peer's.
        SMI_ERROR refusal;
        refusal.setErrorV(reader.readLong() == SMI_CHARACTER_SETS_DIFFER ? SMI_CHARACTER_SETS_DIFFER
                                                                         : SMI_SERVER_REFUSES,
                          u"");
        record = refusal.getRuntimeError();
        record.text = dkx_read_text(reader);
    } else if (const uint8_t code = dkx_read_header(reader).code; code != DKX_ERROR) {
        // The status goes first, because a bad header also yields a code, which means nothing.
        return reader.status() < 0 ? dkx_check(reader, error) : code;
    } else {
        // The fields are read in the order in which dkx_send_error writes them, again relying on
        // the braces.
        record = {nullptr,
                  dkx_read_text(reader),
                  reader.readShort(),
                  reader.readShort(),
                  dkx_read_text(reader),
                  dkx_read_text(reader),
                  dkx_read_text(reader)};
    }
    // An error that was cut short isn't passed on in part; the caller learns that the message was
    // bad.
    if (reader.status() < 0)
        return dkx_check(reader, error);
    error->setRuntimeError(record);
    return DKX_PEER_FAILED;
}

// Another thread may have changed the link's record since the failure.
int32_t dkx_link_failure(SMI_ICONNECTION& link, int32_t failure, SMI_ERROR* error) {
    // Nothing may be wrong with the link when a reply fails to come, so its record isn't asked.
    if (failure == OB_NO_REPLY || failure == DKX_NO_REPLY)
        return error->setError(SMI_REQUEST_ABORTED);
    *error = link.getError();
    // The record is used only if it tells of this very failure. Otherwise the general text stands
    // in, while the caller still gets the original code.
    if (error->getErrorCode() != failure)
        error->setError(SMI_NOT_CONNECTED);
    return failure;
}

// --- The journal -------------------------------------------------------------------------------------------

void dkx_journal_error(SMI_JOURNAL& journal, uint32_t owner, const SMI_ERROR& error) {
    journal.printMessage(SMI_JOURNAL_ANY, texts::journal_connection_error, owner,
                         error.getErrorText().c_str(), error.getErrorCode());
}

void dkx_journal_memory(SMI_JOURNAL& journal, uint32_t owner, COB_THIS* ctx) {
    // Asked first, so that the figures aren't gathered for a journal that doesn't want them.
    if (!journal.isOn(SMI_JOURNAL_MEMORY))
        return;
    // What is passed as `first` comes before the four figures: the owner for a session, nothing
    // for the process.
    const auto write = [&](ShrHeap* heap, uint32_t message, auto... first) {
        const ShrMemoryStats now = shr_get_memory_stats(heap);
        journal.printMessage(SMI_JOURNAL_MEMORY, message, first..., now.blocks, now.allocated, now.in_use,
                             now.free);
    };
    // Without a session there is no heap of its own to report, and only the line for the process
    // is written.
    if (ctx)
        write(ctx->heap, errors::journal_session_memory, owner);
    write(nullptr, errors::journal_process_memory);
}
