// Handing a message to the server.
#include "mail/module/mail_parts.h"
#include "os/os_locale.h"

#include <arpa/inet.h>
#include <curl/curl.h>

namespace {

constexpr long CONNECT_SECONDS = 30;
constexpr long SILENT_SECONDS = 120;
constexpr long LOGIN_REQUIRED = 530;
constexpr long FIRST_LASTING_REFUSAL = 500; // What is below can be tried again later.

std::string part_of(CURLU* url, CURLUPart part) {
    char* text = nullptr;
    curl_url_get(url, part, &text, 0);
    const Owned<char, curl_free> owned(text);
    return text ? text : "";
}

bool is_loopback(const std::string& host) {
    in_addr address;
    return host == "localhost" || host == "[::1]" ||
           (inet_pton(AF_INET, host.c_str(), &address) == 1 &&
            ntohl(address.s_addr) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET);
}

// A password leaves this computer only over TLS, whose certificate is always checked.
long need_of_tls(CURLU* url, const MailDispatch& dispatch) {
    if (is_loopback(part_of(url, CURLUPART_HOST)))
        return CURLUSESSL_NONE;
    const bool logs_in =
        !dispatch.user.empty() || !(part_of(url, CURLUPART_USER) + part_of(url, CURLUPART_PASSWORD)).empty();
    return logs_in ? CURLUSESSL_ALL : CURLUSESSL_TRY;
}

size_t read_next(char* room, size_t size, size_t count, void* data) {
    std::string_view& rest = *static_cast<std::string_view*>(data);
    const size_t taken = rest.copy(room, size * count);
    rest.remove_prefix(taken);
    return taken;
}

} // namespace

MailResult send_letter(const MailDispatch& dispatch, std::string_view bytes) {
    const Owned<CURLU, curl_url_cleanup> url(curl_url());
    Owned<curl_slist, curl_slist_free_all> receivers;
    char problem[CURL_ERROR_SIZE] = {};
    const Owned<CURL, curl_easy_cleanup> client(curl_easy_init());
    if (!url || !client || curl_url_set(url.get(), CURLUPART_URL, dispatch.url.c_str(), 0) != CURLUE_OK)
        return MailResult::Failure;
    for (const std::string& receiver : dispatch.receivers) {
        curl_slist* longer = curl_slist_append(receivers.get(), receiver.c_str());
        if (!longer)
            return MailResult::InsufficientMemory;
        if (!receivers)
            receivers.reset(longer);
    }

    const auto set = [&](CURLoption option, auto value) {
        return curl_easy_setopt(client.get(), option, value) == CURLE_OK;
    };
    const bool is_ready =
        set(CURLOPT_CURLU, url.get()) && set(CURLOPT_PROTOCOLS_STR, "smtp,smtps") && set(CURLOPT_PROXY, "") &&
        set(CURLOPT_USE_SSL, need_of_tls(url.get(), dispatch)) &&
        (dispatch.user.empty() ||
         (set(CURLOPT_USERNAME, dispatch.user.c_str()) && set(CURLOPT_PASSWORD, dispatch.password))) &&
        set(CURLOPT_MAIL_FROM, dispatch.sender.c_str()) && set(CURLOPT_MAIL_RCPT, receivers.get()) &&
        set(CURLOPT_UPLOAD, 1L) && set(CURLOPT_READFUNCTION, read_next) && set(CURLOPT_READDATA, &bytes) &&
        set(CURLOPT_NOSIGNAL, 1L) && set(CURLOPT_CONNECTTIMEOUT, CONNECT_SECONDS) &&
        set(CURLOPT_LOW_SPEED_LIMIT, 1L) && set(CURLOPT_LOW_SPEED_TIME, SILENT_SECONDS) &&
        set(CURLOPT_ERRORBUFFER, +problem);
    const OsUtf8Locale locale;
    const CURLcode outcome = is_ready ? curl_easy_perform(client.get()) : CURLE_FAILED_INIT;
    if (outcome == CURLE_OK)
        return MailResult::Success;

    long reply = 0;
    curl_easy_getinfo(client.get(), CURLINFO_RESPONSE_CODE, &reply);
    if (outcome == CURLE_LOGIN_DENIED || reply == LOGIN_REQUIRED)
        return MailResult::LoginFailure;
    // Only the text tells which command the server has refused.
    const bool is_unknown = reply >= FIRST_LASTING_REFUSAL && std::string_view(problem).starts_with("RCPT");
    return is_unknown ? MailResult::UnknownRecipient : MailResult::Failure;
}
