// What the files of the mail module share.
#pragma once

#include "mail/mail_module.h"
#include "os/os_owned.h"

std::optional<MailLetter> parse_letter(std::string_view bytes);
std::string compose_letter(const MailLetter& letter, MailModule::Purpose purpose);
MailResult send_letter(const MailDispatch& dispatch, std::string_view bytes);

// A header with its encoded words in a form that GMime reads without loss.
std::string with_plain_words(std::string_view header);
// A header that GMime has written, with no encoded word longer than readers need to take.
std::string with_short_words(std::string_view header, std::string_view line_end);

// Nothing for a charset that isn't one of Japanese mail.
std::optional<std::u16string> japanese_text(std::string_view bytes, std::string_view charset);
