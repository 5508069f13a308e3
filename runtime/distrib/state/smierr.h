// The results of the service manager and of the protocol above it, and the record that makes of such a result
// the number and text that a script sees.
#pragma once

#include "kx_errors.h"
#include "shr/text/shr_format.h"

#include <array>
#include <mutex>

struct RT_ERROR_STRUCT;

// ROW(name, result, run-time error, detail). A detail takes the arguments and goes into the error's text;
// without one (0) that text takes them. Most details end with a number that tells the places of a failure
// apart.
// clang-format off
#define SMI_ERROR_TABLE(ROW) \
    ROW(SMI_INTERNAL,               0x80042001, distributed_service,    texts::smi_internal) \
    ROW(SMI_MESSAGE_INCOMPLETE,     0x80042002, message_incomplete,     0) \
    ROW(SMI_OUT_OF_MEMORY,          0x80042003, distributed_service,    texts::smi_out_of_memory) \
    ROW(SMI_SERVER_BUSY,            0x80042004, server_busy,            0) \
    ROW(SMI_SERVER_NOT_FOUND,       0x80042005, server_not_found,       0) \
    ROW(SMI_SERVER_REFUSES,         0x80042006, server_refuses,         0) \
    ROW(SMI_NOT_CONNECTED,          0x80042007, not_connected,          0) \
    ROW(SMI_REQUEST_ABORTED,        0x80042008, request_aborted,        0) \
    ROW(SMI_BAD_HEADER,             0x80042009, distributed_service,    texts::smi_bad_header) \
    ROW(SMI_ALREADY_CONNECTED,      0x8004200A, distributed_service,    texts::smi_already_connected) \
    ROW(SMI_ALREADY_LISTENING,      0x8004200B, distributed_service,    texts::smi_already_listening) \
    ROW(SMI_NOT_LISTENING,          0x8004200C, distributed_service,    texts::smi_not_listening) \
    ROW(SMI_COMMUNICATION,          0x8004200D, communication,          0) \
    ROW(SMI_GENERAL,                0x8004200E, distributed_service,    texts::smi_general) \
    ROW(SMI_BAD_FORMAT,             0x8004200F, distributed_service,    texts::smi_bad_format) \
    ROW(SMI_BAD_VERSION,            0x80042010, distributed_service,    texts::smi_bad_version) \
    ROW(SMI_ADMINISTRATOR_NEEDED,   0x80042011, distributed_service,    texts::smi_administrator_needed) \
    ROW(SMI_NOT_FOR_LOCAL_DRIVER,   0x80042012, distributed_service,    texts::smi_not_for_local_driver) \
    ROW(SMI_REJECTED,               0x80042013, distributed_service,    texts::smi_rejected) \
    ROW(SMI_NO_CONNECTION,          0x80042014, distributed_service,    texts::smi_no_connection) \
    ROW(SMI_CHARACTER_SETS_DIFFER,  0x80042015, distributed_service,    texts::smi_character_sets_differ) \
    ROW(SMI_SESSION_NOT_CREATED,    0x80042016, distributed_service,    texts::smi_session_not_created) \
    ROW(SMI_NO_PROPERTY,            0x80042017, missing_property,       texts::smi_no_property) \
    ROW(SMI_NO_CLASS,               0x80042064, distributed_service,    texts::smi_no_class) \
    ROW(SMI_NO_ENUMERATION,         0x80042065, distributed_service,    texts::smi_no_enumeration) \
    ROW(SMI_FIELD_COUNT,            0x80042066, distributed_service,    texts::smi_field_count) \
    ROW(SMI_NOT_CREATED,            0x80042067, distributed_service,    texts::smi_not_created) \
    ROW(SMI_FIELD_NOT_ASSIGNED,     0x80042068, distributed_service,    texts::smi_field_not_assigned) \
    ROW(SMI_NO_SESSION,             0x80042069, distributed_service,    texts::smi_no_session) \
    ROW(SMI_HAS_SESSION,            0x8004206A, distributed_service,    texts::smi_has_session) \
    ROW(SMI_NO_SUCH_INSTANCE,       0x8004206B, no_such_instance,       0) \
    ROW(SMI_DISCONNECTED_BY_SERVER, 0x8004206C, disconnected_by_server, 0) \
    ROW(SMI_TIMED_OUT_BY_SERVER,    0x8004206D, timed_out_by_server,    0) \
    ROW(SMI_CONNECTION_LOST,        0x8004206E, connection_lost,        0) \
    ROW(SMI_NO_CONNECTION_DRIVER,   0x80042131, distributed_service,    texts::smi_no_driver) \
    ROW(SMI_NO_LISTENER_DRIVER,     0x80042132, distributed_service,    texts::smi_no_driver)
// clang-format on

#define SMI_DECLARE_RESULT(name, result, error, detail) constexpr int32_t name = static_cast<int32_t>(result);
SMI_ERROR_TABLE(SMI_DECLARE_RESULT)
#undef SMI_DECLARE_RESULT

// Failures without a row show as the general error with their number.
constexpr int32_t SMI_BAD_HEADER_LENGTH = static_cast<int32_t>(0x8004212D);
constexpr int32_t SMI_BAD_MAGIC = static_cast<int32_t>(0x8004212E);
constexpr int32_t SMI_NO_HEADER = static_cast<int32_t>(0x8004212F);
constexpr int32_t SMI_ENDS_EARLY = static_cast<int32_t>(0x80042801);

// Codes that are no failures:
constexpr int32_t SMI_DRIVER_REPLACED = 0x42130;
constexpr int32_t SMI_REPLY_NOT_AWAITED = 0x42133;

constexpr size_t SMI_MAX_TEXT = 511; // longer error texts and journal lines are cut

using SMI_ARGUMENTS = std::span<const ShrValue>; // of a message's text

// The last error of a connection or listener. Any thread may use it, and gets copies.
//
// All threads of a connection write to its record, and every send clears it. So it tells what to show, never
// whether an operation has failed: that is the operation's result. Whoever must carry an error from one step
// to the next, as from a failed request to its error reply, keeps a record of his own.
class SMI_ERROR {
public:
    SMI_ERROR() = default;
    SMI_ERROR(const SMI_ERROR& other) : state_(other.state()) {}
    SMI_ERROR& operator=(const SMI_ERROR& other);

    // Setting an error gives the code back. One that is no failure has neither number nor text.
    int32_t setError(int32_t code, SMI_ARGUMENTS arguments = {});
    template <class... Values>
    int32_t setErrorV(int32_t code, Values... values) {
        return setError(code, std::array<ShrValue, sizeof...(values)>{values...});
    }
    void clear() { set({}); }

    void setRuntimeError(const RT_ERROR_STRUCT& record); // with the code KX_FAIL
    RT_ERROR_STRUCT getRuntimeError() const;

    int32_t getErrorCode() const { return state().code; }
    int32_t getErrorNumber() const { return state().number; }
    std::u16string getErrorText() const { return state().text; }

private:
    struct State {
        int32_t code = KX_OK;
        int16_t number = 0;
        int16_t line = 0;
        std::u16string text;
        std::u16string object_name;
        std::u16string class_name;
        std::u16string routine_name;
    };

    State state() const;
    void set(State state);

    mutable std::mutex lock_;
    State state_;
};
