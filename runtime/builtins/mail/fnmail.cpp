// The functions of the class mailsession. An instance has the handle of its session in `sessionid`, which a
// script can overwrite, so it is only ever looked up.
#include "builtins/mail/fnmailstructures.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fntask.h"
#include "numbers/fields.h"

// The sessions that are logged on. They log off when the application ends.
struct FN_MAIL_SESSIONS {
    std::map<uintptr_t, std::shared_ptr<MailSession>> by_handle;

    ~FN_MAIL_SESSIONS() {
        for (const auto& [handle, session] : by_handle)
            session->Logoff();
    }
};

namespace {

using enum MailResult;
using Code = enums::mailreturncode;
using Session = std::shared_ptr<MailSession>;

constexpr Code MAIL_FAILED = Code::mailreturnfailure;
constexpr WsWindow NO_OWNER = 0;

constexpr std::pair<MailResult, Code> CODES[] = {
    {UserAbort, Code::mailreturnuserabort},
    {LoginFailure, Code::mailreturnloginfailure},
    {DiskFull, Code::mailreturndiskfull},
    {TooManySessions, Code::mailreturntoomanysessions},
    {TooManyFiles, Code::mailreturntoomanyfiles},
    {TooManyRecipients, Code::mailreturntoomanyrecipients},
    {AttachmentNotFound, Code::mailreturnattachmentnotfound},
    {AttachmentWriteFailure, Code::mailreturnattachmentwritefailure},
    {UnknownRecipient, Code::mailreturnunknownrecipient},
    {NoMessages, Code::mailreturnnomessages},
};

// Each function tells some failures apart beside a want of memory; all others are the plain one.
Code code_of(MailResult result, std::initializer_list<MailResult> told = {UserAbort}) {
    if (result == Success || result == InsufficientMemory)
        return result == Success ? Code::mailreturnsuccess : Code::mailreturninsufficientmemory;
    const bool is_told = std::ranges::find(told, result) != told.end();
    return is_told ? std::ranges::find(CODES, result, &std::pair<MailResult, Code>::first)->second
                   : MAIL_FAILED;
}

uintptr_t handle_in(COB_THIS* ctx, OB_OBJECT* instance) {
    return instance ? ob_get_longptr_field(ctx, instance, fields::mailsession::sessionid) : 0;
}

Session current_session(COB_THIS* ctx) {
    const FN_MAIL_SESSIONS* all = ctx->taskinfo ? ctx->taskinfo->mail.get() : nullptr;
    const uintptr_t handle = handle_in(ctx, ctx->curr_instance);
    return all && all->by_handle.contains(handle) ? all->by_handle.at(handle) : nullptr;
}

// The body gets the instance's session before the script's arguments, and doesn't run without one.
template <class... Parameters>
uint32_t session_call(COB_THIS* ctx, const char16_t* display_name,
                      Code (*body)(MailSession&, Parameters...)) {
    const Session session = current_session(ctx);
    return fn_call_outside(ctx, display_name, [&](Parameters... values) {
        return session ? body(*session, values...) : MAIL_FAILED;
    });
}

// --- Logging on and off ------------------------------------------------------------------------------------

uint32_t logon_flags(std::optional<enums::maillogonoption> option) {
    using enum enums::maillogonoption;
    if (shr_mail_runs_as_service())
        return MAIL_NEW_SESSION | MAIL_EXPLICIT_PROFILE | MAIL_NO_MAIL | MAIL_AS_SERVICE;
    const bool downloads = option == maildownload || option == mailnewsessionwithdownload;
    const bool is_new = option == mailnewsession || option == mailnewsessionwithdownload;
    return (downloads ? MAIL_FORCE_DOWNLOAD : 0u) | (is_new ? MAIL_NEW_SESSION : 0u);
}

Code log_on(COB_THIS* ctx, FnText profile, FnText password, uint32_t flags) {
    if (!ctx->taskinfo || !shr_mail_is_there())
        return MAIL_FAILED;
    const WeakHolder instance(ctx->curr_instance);
    const Session session = shr_mail_open_session();
    const MailResult result = session->Logon(NO_OWNER, profile, password, flags);
    if (result == Success && instance) {
        std::shared_ptr<FN_MAIL_SESSIONS>& all = ctx->taskinfo->mail;
        if (!all)
            all = std::make_shared<FN_MAIL_SESSIONS>();
        all->by_handle[session->Handle()] = session;
        ob_set_longptr_field(ctx, instance.get(), fields::mailsession::sessionid, session->Handle());
    }
    return code_of(result, {UserAbort, LoginFailure, TooManySessions});
}

Code log_off(MailSession& session, COB_THIS* ctx, FnThis self) {
    const MailResult result = session.Logoff();
    if (result == Success) {
        ob_set_longptr_field(ctx, self.instance, fields::mailsession::sessionid, 0);
        ctx->taskinfo->mail->by_handle.erase(session.Handle());
    }
    return code_of(result, {});
}

// --- Messages ----------------------------------------------------------------------------------------------

MailResult find_one_by_one(MailSession& session, FnText type, uint32_t flags,
                           std::vector<std::u16string>& ids) {
    for (std::u16string id;; ids.push_back(id)) {
        if (const MailResult result = session.FindNext(type, ids.empty() ? u"" : ids.back(), flags, id);
            result != Success)
            return result;
    }
}

Code get_messages(MailSession& session, COB_THIS* ctx, FnThis self, std::optional<FnValue> first,
                  std::optional<bool> second) {
    const bool has_type = first && first->type() != OB_BOOL;
    const FnText type = has_type ? first->as<FnText>() : u"";
    const bool unread_only = has_type ? second.value_or(false) : first && first->as<bool>();
    const uint32_t flags = unread_only ? MAIL_UNREAD_ONLY : 0u;
    std::vector<std::u16string> ids;
    const MailResult result =
        session.ListsInBulk() ? session.List(type, flags, ids) : find_one_by_one(session, type, flags, ids);
    if (OB_NARRAY* array = fn_new_texts(ctx, ids).array)
        ob_set_array_field(ctx, self.instance, fields::mailsession::messageid, array);
    return code_of(result == NoMessages && !ids.empty() ? Success : result, {UserAbort, NoMessages});
}

// The structure is asked for anew after a dialog, whose events can have replaced it.
FN_FIELDS structure_in(COB_THIS* ctx, const FnRef& variable) {
    return {ctx, variable.value().as<OB_OBJECT*>()};
}

uint32_t read_flags(enums::mailreadoption option) {
    switch (option) {
    case enums::mailreadoption::mailenvelopeonly: return MAIL_ENVELOPE_ONLY;
    case enums::mailreadoption::mailsuppressattachments: return MAIL_SUPPRESS_ATTACH;
    case enums::mailreadoption::mailbodyasfile: return MAIL_BODY_AS_FILE;
    default: return 0;
    }
}

Code read_message(MailSession& session, COB_THIS* ctx, FnText id, FnNotNullRef target,
                  enums::mailreadoption option, bool marks) {
    MailMessage message;
    const MailResult result = session.ReadMail(id, read_flags(option) | (marks ? 0u : MAIL_PEEK), message);
    if (result == Success)
        FN_MailMessageFromMapi(message, structure_in(ctx, target));
    return code_of(result, {DiskFull, TooManyFiles, TooManyRecipients, AttachmentWriteFailure});
}

Code save_message(MailSession& session, COB_THIS* ctx, FnText given_id, OB_OBJECT* message) {
    std::u16string id(given_id);
    return code_of(session.SaveMail(FN_MailMessageToMapi({ctx, message}), id));
}

Code delete_message(MailSession& session, FnText id) {
    return code_of(session.DeleteMail(id));
}

Code send_message(MailSession& session, COB_THIS* ctx, std::optional<OB_OBJECT*> structure) {
    const MailMessage message = FN_MailMessageToMapi({ctx, structure.value_or(nullptr)});
    const bool asks = message.recipients.empty() || message.recipients.front().name.empty();
    return code_of(structure ? session.SendMail(NO_OWNER, message, asks ? MAIL_DIALOG : 0u)
                             : session.SendDocuments(NO_OWNER, {}, {}, {}),
                   {UserAbort, LoginFailure, DiskFull, TooManySessions, TooManyFiles, TooManyRecipients,
                    AttachmentNotFound, UnknownRecipient});
}

// --- Recipients --------------------------------------------------------------------------------------------

uint32_t book_flags(std::optional<bool> allows_updates) {
    return allows_updates.value_or(false) ? 0u : MAIL_AB_NOMODIFY;
}

Code choose_recipients(MailSession& session, COB_THIS* ctx, std::optional<FnNotNullRef> message) {
    constexpr uint32_t TO_AND_CC = 2;
    MailRecipients recipients =
        message ? FN_MailRecipientsToMapi(structure_in(ctx, *message)) : MailRecipients();
    const MailResult result = session.Address(NO_OWNER, message ? TO_AND_CC : 0, recipients);
    if (result == Success && message && !recipients.empty())
        FN_MailRecipientsFromMapi(recipients, structure_in(ctx, *message));
    return code_of(result);
}

Code show_details(MailSession& session, COB_THIS* ctx, OB_OBJECT* recipient,
                  std::optional<bool> allows_updates) {
    return code_of(
        session.Details(NO_OWNER, FN_MailRecipientToMapi({ctx, recipient}), book_flags(allows_updates)),
        {UserAbort, UnknownRecipient});
}

Code resolve(MailSession& session, COB_THIS* ctx, FnNotNullRef target, std::optional<bool> allows_updates) {
    const bool is_text = target.value().type() == OB_STRING;
    const std::u16string name = is_text ? std::u16string(target.value().as<FnText>())
                                        : structure_in(ctx, target).text(fields::mailrecipient::name);
    MailRecipient found;
    const MailResult result =
        session.ResolveName(NO_OWNER, name, MAIL_DIALOG | book_flags(allows_updates), found);
    if (result == Success && is_text)
        target.set(found.name);
    else if (result == Success)
        FN_MailRecipientFromMapi(found, structure_in(ctx, target));
    return code_of(result);
}

} // namespace

uint32_t fnmailLogon(COB_THIS* ctx, uint32_t count) {
    using Option = std::optional<enums::maillogonoption>;
    const auto by_dialog = [=](Option option) {
        return log_on(ctx, {}, {}, MAIL_LOGON_UI | logon_flags(option));
    };
    const auto by_name = [=](FnText profile, FnText password, Option option) {
        return log_on(ctx, profile, password, logon_flags(option));
    };
    return count < 2 ? fn_call_outside(ctx, u"mailLogon", by_dialog)
                     : fn_call_outside(ctx, u"mailLogon", by_name);
}

uint32_t fnmailLogoff(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailLogoff", log_off);
}

uint32_t fnmailHandle(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"mailHandle", [=] {
        const Session session = current_session(ctx);
        return session ? std::optional(FnLongPtr{session->Handle()}) : std::nullopt;
    });
}

uint32_t fnmailGetMessages(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailGetMessage", get_messages);
}

uint32_t fnmailReadMessage(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailReadMessage", read_message);
}

uint32_t fnmailSaveMessage(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailSaveMessage", save_message);
}

uint32_t fnmailDeleteMessage(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailDeleteMessage", delete_message);
}

uint32_t fnmailSend(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailSend", send_message);
}

uint32_t fnmailAddress(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailAddress", choose_recipients);
}

uint32_t fnmailRecipientDetails(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailRecipientDetails", show_details);
}

uint32_t fnmailResolveRecipient(COB_THIS* ctx, uint32_t) {
    return session_call(ctx, u"mailResolveRecipient", resolve);
}
