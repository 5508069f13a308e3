// The border between the engine and the mail module, the shared object with all code that calls GMime or has
// libcurl send. Any thread may call. Plain strings are UTF-8.
#pragma once

#include "mail/mail.h"

#include <optional>

struct MailAttachment {
    std::u16string name; // as the sender gives it, and so never to be trusted as a path
    std::string bytes;
};

// A message with the contents of its files in the place of their paths.
struct MailLetter : MailMessage {
    std::vector<MailAttachment> attachments = {};
};

struct MailDispatch {
    std::string url;
    std::string user;
    const char* password;
    std::string sender;
    std::vector<std::string> receivers = {};
};

class MailModule {
public:
    // Its text has CR LF. Nothing for what is no message.
    virtual std::optional<MailLetter> parse(std::string_view bytes) = 0;

    // A draft has LF for its line ends and names its blind copies; what is sent has CR LF and doesn't. The
    // caller has seen to it that no header gets a line end.
    enum class Purpose { Sending, Draft };
    virtual std::string compose(const MailLetter& letter, Purpose purpose) = 0;

    virtual MailResult send(const MailDispatch& dispatch, std::string_view bytes) = 0;

protected:
    ~MailModule() = default;
};

// The one function that the module exports; null when its libraries don't start.
extern "C" __attribute__((visibility("default"))) MailModule* mail_module_entry();

// The engine's side: loads the module at the first call and never unloads it. Null when that fails.
MailModule* mail_module();
