#include "mail/module/mail_parts.h"

#include <curl/curl.h>
#include <gmime/gmime.h>

namespace {

class Module final : public MailModule {
    std::optional<MailLetter> parse(std::string_view bytes) override { return parse_letter(bytes); }
    std::string compose(const MailLetter& letter, Purpose purpose) override {
        return compose_letter(letter, purpose);
    }
    MailResult send(const MailDispatch& dispatch, std::string_view bytes) override {
        return send_letter(dispatch, bytes);
    }
};

} // namespace

MailModule* mail_module_entry() {
    static Module module;
    g_mime_init();
    return curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK ? &module : nullptr;
}
