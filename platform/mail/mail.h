// The user's mail system, with the operations, flags and result codes of the simple mail interface that
// applications know. docs/services.md tells how it is set up. One thread uses a session at a time.
#pragma once

#include "ws/ws_message.h"

#include <memory>
#include <string>
#include <vector>

enum class MailResult : uint32_t {
    Success = 0,
    UserAbort = 1,
    Failure = 2,
    LoginFailure = 3,
    DiskFull = 4,
    InsufficientMemory = 5,
    TooManySessions = 8,
    TooManyFiles = 9,
    TooManyRecipients = 10,
    AttachmentNotFound = 11,
    AttachmentWriteFailure = 13,
    UnknownRecipient = 14,
    NoMessages = 16,
    InvalidMessage = 17,
    AmbiguousRecipient = 21,
};

enum MailFlags : uint32_t {
    MAIL_LOGON_UI = 0x1, // The user is asked for what logging on lacks.
    MAIL_NEW_SESSION = 0x2,
    MAIL_DIALOG = 0x8,
    MAIL_EXPLICIT_PROFILE = 0x10,
    MAIL_UNREAD_ONLY = 0x20,
    MAIL_ENVELOPE_ONLY = 0x40,
    MAIL_PEEK = 0x80, // The message stays unread.
    MAIL_BODY_AS_FILE = 0x200,
    MAIL_AB_NOMODIFY = 0x400,
    MAIL_SUPPRESS_ATTACH = 0x800,
    MAIL_FORCE_DOWNLOAD = 0x1000,
    MAIL_NO_MAIL = 0x8000,
    MAIL_AS_SERVICE = 0x10000,
};

// --- Descriptors -------------------------------------------------------------------------------------------

struct MailRecipient {
    enum Role : uint32_t { Originator, To, Cc, Bcc };

    Role role = Originator;
    std::u16string name = {};
    std::u16string address = {};
    std::string entry_id = {};
};
using MailRecipients = std::vector<MailRecipient>;

struct MailFile {
    enum Kind : uint32_t { Attached, Ole, StaticOle };
    static constexpr uint32_t NOWHERE = 0xFFFFFFFF;

    std::u16string path = {};
    std::u16string name = {}; // Without one it is that of the path.
    Kind kind = Attached;
    uint32_t position = NOWHERE; // in the text
};

struct MailMessage {
    std::u16string subject = {};
    std::u16string text = {};
    std::u16string type = {};
    std::u16string date_received = {};
    std::u16string conversation = {};
    bool receipt_requested = false;
    bool sent = false;
    bool unread = false;
    MailRecipient originator = {};
    MailRecipients recipients = {};
    std::vector<MailFile> files = {};
};

// --- Sessions ----------------------------------------------------------------------------------------------

// A dialog runs the thread's events, so whoever calls holds the session meanwhile. What an operation gives
// out is changed only when it succeeds.
class MailSession {
public:
    using Text = std::u16string_view;

    MailSession() : handle_(os_handle_open(OsHandleKind::MailSession, this)) {}
    virtual ~MailSession() { os_handle_close(handle_, OsHandleKind::MailSession); }
    MailSession(const MailSession&) = delete;
    MailSession& operator=(const MailSession&) = delete;

    OsHandle Handle() const { return handle_; }

    virtual MailResult Logon(WsWindow owner, Text profile, Text password, uint32_t flags) = 0;
    virtual MailResult Logoff() = 0;

    virtual MailResult SendMail(WsWindow owner, const MailMessage& message, uint32_t flags) = 0;
    // The user composes a message to which these files are attached.
    virtual MailResult SendDocuments(WsWindow owner, Text delimiter, Text paths, Text names) = 0;

    // Messages are found all at once, or else one after the other from the empty id on. Their type begins
    // with the one given.
    virtual bool ListsInBulk() const = 0;
    virtual MailResult List(Text type, uint32_t flags, std::vector<std::u16string>& ids) = 0;
    virtual MailResult FindNext(Text type, Text after, uint32_t flags, std::u16string& id);

    // The files of a message that is read last until the session logs off.
    virtual MailResult ReadMail(Text id, uint32_t flags, MailMessage& message) = 0;
    virtual MailResult SaveMail(const MailMessage& message,
                                std::u16string& id) = 0; // The empty id makes a new one.
    virtual MailResult DeleteMail(Text id) = 0;

    // With no edit fields the address book is only shown; else the user chooses To, and with two also Cc.
    virtual MailResult Address(WsWindow owner, uint32_t edit_fields, MailRecipients& recipients) = 0;
    virtual MailResult Details(WsWindow owner, const MailRecipient& recipient, uint32_t flags) = 0;
    virtual MailResult ResolveName(WsWindow owner, Text name, uint32_t flags, MailRecipient& recipient) = 0;

private:
    const OsHandle handle_;
};

// One that lists in bulk has no need of it.
inline MailResult MailSession::FindNext(Text, Text, uint32_t, std::u16string&) {
    return MailResult::Failure;
}

bool shr_mail_is_there();                             // Asking loads the mail system's module.
std::shared_ptr<MailSession> shr_mail_open_session(); // The session is yet to log on.

// Whether the process runs as a service, which has no mail of its own. None does here.
constexpr bool shr_mail_runs_as_service() {
    return false;
}

// SendDocuments in a session of its own.
MailResult shr_mail_send_documents(WsWindow owner, std::u16string_view delimiter, std::u16string_view paths,
                                   std::u16string_view names);

// A test's function makes the sessions, until it is replaced by null.
void shr_replace_mail_system(std::shared_ptr<MailSession> (*make)());
