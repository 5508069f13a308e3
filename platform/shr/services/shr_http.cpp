/*
 * Sends one HTTP GET or POST through libcurl and hands back the unpacked body or a single error.
 * Both entry functions ask client() first, since Url and Exchange dereference its result
 * unchecked. The address passes through Url, which yields the scheme to be checked; then an
 * Exchange collects options and headers until run() sends them, so what is added later has no
 * effect. The body gathers in the Exchange and is replaced in place as each packing comes off.
 * Exchanges share the loaded libraries and the caller's cookie store, whose lock libcurl takes
 * through callbacks.
 */
#include "shr/services/shr_http.h"

#include "os/os_library.h"
#include "os/os_locale.h"

#include <brotli/decode.h>
#include <curl/curl.h>
#include <strings.h>
#include <zlib.h>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace {

// --- The library -------------------------------------------------------------------------------------------

// clang-format off
#define CLIENT_FUNCTIONS(X) \
    X(curl_easy_cleanup) X(curl_easy_getinfo) X(curl_easy_header) X(curl_easy_init) X(curl_easy_perform) \
    X(curl_easy_setopt) X(curl_free) X(curl_global_init) X(curl_share_cleanup) X(curl_share_init) \
    X(curl_share_setopt) X(curl_url) X(curl_url_cleanup) X(curl_url_get) X(curl_url_set)
#define ZLIB_FUNCTIONS(X) X(inflate) X(inflateEnd) X(inflateInit2_) X(inflateReset)
#define BROTLI_FUNCTIONS(X) \
    X(BrotliDecoderCreateInstance) X(BrotliDecoderDecompressStream) X(BrotliDecoderDestroyInstance)
// clang-format on

struct Client {
// Each member takes the type of the real declaration, so calls through it are checked like direct
// ones.
#define MEMBER(name) decltype(&::name) name = nullptr;
    CLIENT_FUNCTIONS(MEMBER) ZLIB_FUNCTIONS(MEMBER) BROTLI_FUNCTIONS(MEMBER)
#undef MEMBER
};

// The result is empty unless every libcurl and zlib function is found and curl_global_init
// succeeds. Brotli is looked up after has_all was tested, so its absence only leaves null
// pointers, which unpack_brotli() checks for.
std::optional<Client> load_client() {
    Client client;
    bool has_all = true;
    const auto find = [&](OsModule* module, const char* name, auto*& function) {
        void* symbol = module ? os_module_symbol(module, name) : nullptr;
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(symbol);
        has_all &= symbol != nullptr;
    };
#define FIND(name) find(module, #name, client.name);
    OsModule* module = os_library_load(u"libcurl.so.4", "HTTP");
    CLIENT_FUNCTIONS(FIND)
    module = os_library_load(u"libz.so.1", "HTTP");
    ZLIB_FUNCTIONS(FIND)
    if (!has_all || client.curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK)
        return std::nullopt;
    module = os_module_load(u"libbrotlidec.so.1"); // Few answers need it, and some systems do without it.
    BROTLI_FUNCTIONS(FIND)
#undef FIND
    return client;
}

// The static makes the first caller load while others wait, so curl_global_init runs once. A
// failure is kept too, and later calls don't try again.
const std::optional<Client>& client() {
    static const std::optional<Client> loaded = load_client();
    return loaded;
}

// --- Addresses ---------------------------------------------------------------------------------------------

class Url {
public:
    // Blanks and what isn't ASCII get their escapes.
    bool parse(const std::string& text) {
        constexpr size_t LONGEST = 4095;
        // An unknown scheme still parses, so that callers can answer WrongScheme instead of
        // BadUrl. A text without any scheme fails, since no flag lets the library guess one.
        constexpr unsigned FLAGS = CURLU_NON_SUPPORT_SCHEME | CURLU_ALLOW_SPACE | CURLU_URLENCODE;
        return text.size() <= LONGEST && set(CURLUPART_URL, text.c_str(), FLAGS);
    }

    // An Exchange takes the URL's text in its constructor, so the port has to be set before that.
    bool set_port(uint16_t port) { return set(CURLUPART_PORT, std::to_string(port).c_str()); }
    std::string scheme() const { return get(CURLUPART_SCHEME); } // in lower case
    std::string path() const { return get(CURLUPART_PATH); }
    std::string text() const { return get(CURLUPART_URL); }

private:
    bool set(CURLUPart part, const char* value, unsigned flags = 0) {
        return client()->curl_url_set(parts_.get(), part, value, flags) == CURLUE_OK;
    }

    std::string get(CURLUPart part) const {
        char* value = nullptr;
        client()->curl_url_get(parts_.get(), part, &value, 0);
        // The library has allocated the value, so it goes back through curl_free, after the
        // returned string has been copied from it. A missing part reads as empty.
        const std::unique_ptr<char, void (*)(void*)> owned(value, client()->curl_free);
        return value ? value : "";
    }

    const std::unique_ptr<CURLU, void (*)(CURLU*)> parts_{client()->curl_url(), client()->curl_url_cleanup};
};

// --- Packed answers ----------------------------------------------------------------------------------------
//
// Servers that keep their files packed send them so, unasked. The client could unpack them itself, but would
// take a cut one for whole, and refuse a plain text whose server says "Content-Encoding: UTF-8".

constexpr size_t LARGEST_BODY = INT32_MAX;
// The size limit is tested between pieces, so a text can outgrow LARGEST_BODY by one piece at most
// before it is refused.
constexpr size_t UNPACKED_AT_ONCE = 65536;
constexpr std::string_view GZIP_MARK = "\x1F\x8B";

// zlib's window argument, here form, also selects the header to expect. On failure body keeps its
// packed bytes, which lets unpack_body() try a second form on the same data.
bool unzip(std::string& body, int form) {
    z_stream stream = {};
    stream.next_in = reinterpret_cast<Bytef*>(body.data());
    stream.avail_in = body.size();
    if (client()->inflateInit2_(&stream, form, ZLIB_VERSION, sizeof stream) != Z_OK)
        return false;
    const std::unique_ptr<z_stream, int (*)(z_stream*)> owned(&stream, client()->inflateEnd);
    std::string text;
    int outcome = Z_OK;
    while (outcome == Z_OK && text.size() <= LARGEST_BODY) {
        Bytef piece[UNPACKED_AT_ONCE];
        stream.next_out = piece;
        stream.avail_out = sizeof piece;
        // When the input ends too early, inflate makes no more progress and returns Z_BUF_ERROR.
        // That leaves the loop without Z_STREAM_END, so a cut body is refused.
        outcome = client()->inflate(&stream, Z_NO_FLUSH);
        text.append(piece, stream.next_out);
        // Another part can follow. Anything else there is padding.
        if (outcome == Z_STREAM_END && body.substr(body.size() - stream.avail_in, 2) == GZIP_MARK)
            outcome = client()->inflateReset(&stream);
    }
    const bool is_whole = outcome == Z_STREAM_END && text.size() <= LARGEST_BODY;
    if (is_whole)
        body = std::move(text);
    return is_whole;
}

bool unpack_brotli(std::string& body) {
    if (!client()->BrotliDecoderCreateInstance)
        return false;
    const std::unique_ptr<BrotliDecoderState, void (*)(BrotliDecoderState*)> decoder(
        client()->BrotliDecoderCreateInstance(nullptr, nullptr, nullptr),
        client()->BrotliDecoderDestroyInstance);
    auto* next = reinterpret_cast<const uint8_t*>(body.data());
    size_t left = body.size();
    std::string text;
    auto outcome = decoder ? BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT : BROTLI_DECODER_RESULT_ERROR;
    // The whole body is offered at the start. A decoder that asks for more input has therefore met
    // a cut one, which ends the loop as a failure.
    while (outcome == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT && text.size() <= LARGEST_BODY) {
        uint8_t piece[UNPACKED_AT_ONCE];
        uint8_t* end = piece;
        size_t room = sizeof piece;
        outcome = client()->BrotliDecoderDecompressStream(decoder.get(), &left, &next, &room, &end, nullptr);
        text.append(piece, end);
    }
    const bool is_whole = outcome == BROTLI_DECODER_RESULT_SUCCESS && text.size() <= LARGEST_BODY;
    if (is_whole)
        body = std::move(text);
    return is_whole;
}

// The packing that was put on last is named last. One that is unknown stays.
bool unpack_body(std::string& body, std::string_view packings) try {
    while (!packings.empty() && !body.empty()) {
        // For "gzip, br" the last separator is at 5, so start is 6, name is "br" and "gzip,"
        // remains. The next pass finds an empty name, which matches nothing, and leaves "gzip".
        // There find_last_of gives npos, which wraps to a start of 0, and std::max keeps the
        // length from wrapping below 0.
        const size_t start = packings.find_last_of(" ,") + 1;
        const std::string name(packings.substr(start));
        packings = packings.substr(0, std::max<size_t>(start, 1) - 1);
        const auto is = [&](const char* known) {
            return strcasecmp(name.c_str(), known) == 0;
        };
        // As window arguments these are 31 for a gzip header, 15 for a zlib header and -15 for
        // none.
        constexpr int GZIP = MAX_WBITS + 16, ZLIB = MAX_WBITS, BARE = -MAX_WBITS;
        // Some servers name it for a text that they haven't packed.
        if ((is("gzip") || is("x-gzip")) && body.starts_with(GZIP_MARK) && !unzip(body, GZIP))
            return false;
        // Some leave out its header.
        if (is("deflate") && !unzip(body, ZLIB) && !unzip(body, BARE))
            return false;
        if (is("br") && !unpack_brotli(body))
            return false;
    }
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// --- One exchange ------------------------------------------------------------------------------------------

class Exchange {
public:
    // libcurl copies the string options, so the temporary from url.text() may end with its
    // statement. Numbers go in as long, because curl_easy_setopt is variadic and reads that type.
    // If cookies.store() is null, the exchange shares nothing and its cookies end with it.
    Exchange(const Url& url, const char* agent, ShrHttpCookies& cookies) {
        constexpr long MOST_REDIRECTS = 20;
        constexpr long SILENT_SECONDS = 60;
        constexpr char SCHEMES[] = "http,https";
        set(CURLOPT_URL, url.text().c_str());
        set(CURLOPT_USERAGENT, agent);
        set(CURLOPT_PROTOCOLS_STR, SCHEMES);
        set(CURLOPT_REDIR_PROTOCOLS_STR, SCHEMES);
        set(CURLOPT_SHARE, cookies.store());
        set(CURLOPT_COOKIEFILE, ""); // No file, but cookies at all.
        set(CURLOPT_FOLLOWLOCATION, 1L);
        set(CURLOPT_MAXREDIRS, MOST_REDIRECTS);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_CONNECTTIMEOUT, SILENT_SECONDS);
        set(CURLOPT_LOW_SPEED_TIME, SILENT_SECONDS);
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_WRITEFUNCTION, &take);
        set(CURLOPT_WRITEDATA, &body_);
    }

    // An option that the library refuses fails the exchange, since it may be one that keeps it safe.
    template <class Value>
    void set(CURLoption option, Value value) {
        // Once false, prepared_ stays false and skips the later options, which also keeps a null
        // handle from the library.
        prepared_ = prepared_ && client()->curl_easy_setopt(handle_.get(), option, value) == CURLE_OK;
    }

    void add_header(std::string_view line) { headers_.emplace_back(line); }

    // One that has nothing behind its colon keeps the library from sending its own.
    void add_unless_given(std::string_view line) {
        const size_t name_length = line.find(':') + 1;
        for (const std::string& given : headers_) {
            if (strncasecmp(given.c_str(), line.data(), name_length) == 0)
                return;
        }
        add_header(line);
    }

    ShrHttpAnswer run() {
        // The nodes point into headers_ and at each other, and libcurl doesn't copy the list. Both
        // vectors must stay unchanged until curl_easy_perform returns, so chain gets its full size
        // before any address is taken.
        std::vector<curl_slist> chain(headers_.size());
        for (size_t index = 0; index < chain.size(); ++index)
            chain[index] = {headers_[index].data(), index + 1 < chain.size() ? &chain[index + 1] : nullptr};
        set(CURLOPT_HTTPHEADER, chain.empty() ? nullptr : chain.data());
        if (!prepared_)
            return {ShrHttpError::NoSession};
        const OsUtf8Locale locale;
        if (client()->curl_easy_perform(handle_.get()) == CURLE_OK && unpack_body(body_, packings()))
            return {ShrHttpError::None, std::move(body_)};
        // A status other than 0 shows that a server has answered, so the failure came later: in
        // the transfer, after a redirect or while unpacking.
        long status = 0;
        client()->curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
        return {status ? ShrHttpError::Incomplete : ShrHttpError::NoAnswer};
    }

private:
    std::string header(const char* name) const {
        // After redirects the handle holds the headers of several responses, and -1 picks the
        // last. The value belongs to the handle, so it is returned as a copy.
        constexpr int LAST_REQUEST = -1;
        curl_header* found = nullptr;
        client()->curl_easy_header(handle_.get(), name, 0, CURLH_HEADER, LAST_REQUEST, &found);
        return found ? found->value : "";
    }

    // Some servers name the packing also of what is itself a packed file, as an archive is. That stays so.
    // Not all of them tell its type: to some, "rates.csv.gz" is a text.
    std::string packings() const {
        const std::string type = header("Content-Type");
        for (const std::string_view packed :
             {"application/gzip", "application/x-gzip", "application/x-tar", "application/x-gtar"}) {
            if (strncasecmp(type.c_str(), packed.data(), packed.size()) == 0)
                return "";
        }
        // This is the address after redirects, parsed so that a query doesn't hide the ending.
        // "/data/rates.csv.gz" is cut to ".gz". Without a dot rfind gives npos, std::min turns
        // that into the full length, and the empty ending matches neither.
        const char* address = "";
        client()->curl_easy_getinfo(handle_.get(), CURLINFO_EFFECTIVE_URL, &address);
        Url url;
        std::string ending = url.parse(address) ? url.path() : "";
        ending.erase(0, std::min(ending.rfind('.'), ending.size()));
        const bool is_packed = !strcasecmp(ending.c_str(), ".gz") || !strcasecmp(ending.c_str(), ".tgz");
        return is_packed ? "" : header("Content-Encoding");
    }

    // Taking less than is offered ends the exchange.
    static size_t take(char* bytes, size_t, size_t count, void* target) noexcept try {
        auto& body = *static_cast<std::string*>(target);
        // The body never exceeds LARGEST_BODY, so the subtraction can't wrap. The caller is C
        // code, which no exception may cross; a failed allocation therefore ends the exchange like
        // an oversized body.
        if (count > LARGEST_BODY - body.size())
            return 0;
        body.append(bytes, count);
        return count;
    } catch (const std::bad_alloc&) {
        return 0;
    }

    const std::unique_ptr<CURL, void (*)(CURL*)> handle_{client()->curl_easy_init(),
                                                         client()->curl_easy_cleanup};
    // Members are initialised in the order of their declaration, so handle_ has to stand above
    // this.
    bool prepared_ = handle_ != nullptr;
    std::vector<std::string> headers_;
    // The library holds its address through CURLOPT_WRITEDATA, so an Exchange must stay where it
    // was made.
    std::string body_;
};

} // namespace

// --- Cookies -----------------------------------------------------------------------------------------------

void* ShrHttpCookies::store() {
    // Threads that arrive together wait for one to make the store. A failed attempt counts as
    // done, so store_ then stays null for good.
    std::call_once(is_made_, [this] {
        // Without captures the lambdas convert to C callbacks, and the object comes back through
        // own, which is the CURLSHOPT_USERDATA set below. It must therefore keep its address while
        // the store lives. One mutex is enough, as cookies are the only data shared.
        const curl_lock_function lock = [](CURL*, curl_lock_data, curl_lock_access, void* own) {
            static_cast<ShrHttpCookies*>(own)->lock_.lock();
        };
        const curl_unlock_function unlock = [](CURL*, curl_lock_data, void* own) {
            static_cast<ShrHttpCookies*>(own)->lock_.unlock();
        };
        store_ = client()->curl_share_init();
        const auto set = [&](CURLSHoption option, auto value) {
            return client()->curl_share_setopt(store_, option, value) == CURLSHE_OK;
        };
        const bool is_ready = store_ && set(CURLSHOPT_USERDATA, this) && set(CURLSHOPT_LOCKFUNC, lock) &&
                              set(CURLSHOPT_UNLOCKFUNC, unlock) &&
                              set(CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
        if (store_ && !is_ready)
            client()->curl_share_cleanup(std::exchange(store_, nullptr));
    });
    return store_;
}

// A store exists only if the library was loaded, so client() needs no test. Cleanup may call the
// lock callbacks, and lock_ still exists while this body runs.
ShrHttpCookies::~ShrHttpCookies() {
    if (store_)
        client()->curl_share_cleanup(store_);
}

// --- What callers ask for ----------------------------------------------------------------------------------

ShrHttpAnswer shr_http_get(const std::string& text, const char* agent, ShrHttpCookies& cookies) {
    if (!client())
        return {ShrHttpError::NoLibrary};
    Url url;
    if (!url.parse(text))
        return {ShrHttpError::BadUrl};
    if (url.scheme() != "http" && url.scheme() != "https")
        return {ShrHttpError::WrongScheme};
    Exchange exchange(url, agent, cookies);
    // Asks caches on the way to check with the server before they answer.
    exchange.add_header("Cache-Control: no-cache");
    return exchange.run();
}

ShrHttpAnswer shr_http_post(const ShrHttpPost& post, const char* agent, ShrHttpCookies& cookies) {
    if (!client())
        return {ShrHttpError::NoLibrary};
    Url url;
    if (!url.parse(post.url))
        return {ShrHttpError::BadUrl};
    // Only the first address is held to plain http; a redirect may still lead to https.
    if (url.scheme() != "http")
        return {ShrHttpError::WrongScheme};
    if (post.port && !url.set_port(post.port))
        return {ShrHttpError::BadUrl};

    Exchange exchange(url, agent, cookies);
    exchange.set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_0});
    // The data may contain zero bytes and needs no terminator, so its length is given. libcurl
    // doesn't copy it: what post.data views must last until run() returns.
    exchange.set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(post.data.size()));
    // An empty view may hold a null pointer, which would make libcurl read the body through a
    // callback instead.
    exchange.set(CURLOPT_POSTFIELDS, post.data.empty() ? "" : post.data.data());
    // Each pass drops a line and one end character. "A: 1\r\nB: 2" gives "A: 1", then an empty
    // line between \r and \n, which is skipped, then "B: 2".
    for (std::string_view rest = post.headers; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
        if (!line.empty())
            exchange.add_header(line);
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    // The defaults come after the caller's headers, since they give way to them.
    exchange.add_unless_given("Accept: image/gif, image/x-xbitmap, image/jpeg, image/pjpeg, */*");
    exchange.add_unless_given("Content-Type:");
    return exchange.run();
}
