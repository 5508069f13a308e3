// The ways between the mail structures of scripts and the descriptors of the mail system.
#pragma once

#include "host/descriptors/fnfields.h"
#include "mail/mail.h"

MailMessage FN_MailMessageToMapi(const FN_FIELDS& message);
MailRecipients FN_MailRecipientsToMapi(const FN_FIELDS& message);
MailRecipient FN_MailRecipientToMapi(const FN_FIELDS& recipient);

// The originator becomes the first of the recipients.
void FN_MailMessageFromMapi(const MailMessage& from, const FN_FIELDS& message);
void FN_MailRecipientsFromMapi(const MailRecipients& from, const FN_FIELDS& message);
void FN_MailRecipientFromMapi(const MailRecipient& from, const FN_FIELDS& recipient);
