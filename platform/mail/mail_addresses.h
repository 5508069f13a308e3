// A profile's address book, and the dialogs in which the user deals with recipients.
#pragma once

#include "mail/mail.h"
#include "shr/text/shr_texts.h"
#include "ws/dialogs/ws_choosers.h"

MailResult mail_result_of(WsChoice choice);

// Whether a server can be given it as it stands.
bool mail_is_address(std::u16string_view text);

class MailAddressBook {
public:
    MailAddressBook() = default;
    explicit MailAddressBook(const std::u16string& profile_key);

    // An address stands for itself, also in the form "name <address>". A name is found by its beginning, and
    // the user chooses among several if he may be asked. The role stays as it is.
    MailResult resolve(MailRecipient& recipient, WsWindow owner = 0, bool may_ask = false) const;

    MailResult choose(WsWindow owner, uint32_t edit_fields, MailRecipients& recipients) const;
    // The user may change the entry; that of somebody who isn't in the book is added.
    MailResult show_details(WsWindow owner, MailRecipient recipient, bool may_change);

private:
    bool holds(const std::u16string& name) const;
    bool change(const std::u16string& old_name, const std::u16string& name, const std::u16string& address);

    std::u16string key_; // in the settings store
    MailRecipients entries_;
};

// The user edits the recipients, the subject and the text.
MailResult mail_ask_message(WsWindow owner, MailMessage& message, ShrText title = ShrText::NewMessage);
