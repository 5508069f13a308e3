// A small HTTP client. Its library is loaded on first use; any thread may call. Texts are UTF-8.
//
// It speaks http and https and nothing else, also after a redirect. Certificates are checked, the proxy is
// the one that the environment names, and a peer that falls silent ends the exchange after a minute. The body
// of any status is an answer. Cookies are kept until the process ends.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class ShrHttpError {
    None,
    NoLibrary,
    BadUrl,
    WrongScheme,
    NoSession,  // The library couldn't prepare an exchange.
    NoAnswer,   // The request reached nobody, or nobody has answered.
    Incomplete, // The answer broke off, was too large, or led to a place that is refused.
};

struct ShrHttpAnswer {
    ShrHttpError error = ShrHttpError::None;
    std::string body = {}; // It is empty after an error.
};

ShrHttpAnswer shr_http_get(const std::string& url, const char* agent);

struct ShrHttpPost {
    std::string url;          // It must be one of plain http.
    uint16_t port = 0;        // It takes the place of the URL's, unless it is 0.
    std::string_view headers; // one on each line
    std::string_view data;
};
ShrHttpAnswer shr_http_post(const ShrHttpPost& post, const char* agent);
