// What the files of the mail module share.
#pragma once

#include "mail/mail_module.h"
#include "os/os_owned.h"

std::optional<MailLetter> parse_letter(std::string_view bytes);
std::string compose_letter(const MailLetter& letter, MailModule::Purpose purpose);
MailResult send_letter(const MailDispatch& dispatch, std::string_view bytes);
