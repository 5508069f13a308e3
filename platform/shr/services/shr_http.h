// A small HTTP client. Its library is loaded on first use; any thread may call. Texts are UTF-8.
//
// It speaks http and https and nothing else, also after a redirect. Certificates are checked, the proxy is
// the one that the environment names, and a peer that falls silent ends the exchange after a minute. The body
// of any status is an answer, and comes unpacked unless that is itself a packed file.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

enum class ShrHttpError {
    None,
    NoLibrary,
    BadUrl,
    WrongScheme,
    NoSession,  // The library couldn't prepare an exchange.
    NoAnswer,   // The request reached nobody, or nobody has answered.
    Incomplete, // The answer broke off, was damaged or too large, or led to a place that is refused.
};

struct ShrHttpAnswer {
    ShrHttpError error = ShrHttpError::None;
    std::string body = {}; // It is empty after an error.
};

// What services keep with those who call them: they know by it who has logged in. So people who must not pass
// for each other have one each.
class ShrHttpCookies {
public:
    ShrHttpCookies() = default;
    ~ShrHttpCookies(); // no exchange uses it any more
    ShrHttpCookies(const ShrHttpCookies&) = delete;
    ShrHttpCookies& operator=(const ShrHttpCookies&) = delete;

    void* store(); // the library's, made on first use; null when that fails

private:
    std::once_flag is_made_;
    void* store_ = nullptr;
    std::mutex lock_; // for the library
};

ShrHttpAnswer shr_http_get(const std::string& url, const char* agent, ShrHttpCookies& cookies);

struct ShrHttpPost {
    std::string url;          // It must be one of plain http.
    uint16_t port = 0;        // It takes the place of the URL's, unless it is 0.
    std::string_view headers; // one on each line
    std::string_view data;
};
ShrHttpAnswer shr_http_post(const ShrHttpPost& post, const char* agent, ShrHttpCookies& cookies);
