/*
 * Runs OpenSSL over a BIO whose two functions call the socket with whatever time is left of a
 * deadline. That deadline lies in the Tls object and is set before each operation that may reach
 * the socket. A client's connect keeps a Handshake on its stack, which the library's callbacks
 * find through the app data of the SSL; there the server's chain is judged, a certificate chosen
 * and a PIN fetched. A refusal in one of them ends the handshake. A server's connections share one
 * context, and nobody is asked.
 */
#include "orb/security/zp_tls.h"

#include "orb/security/zp_certificate.h"
#include "orb/security/zp_provider.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <cstring>
#include <filesystem>
#include <set>

namespace zp {

namespace {

// --- The way to the socket ---------------------------------------------------------------------------------

Tls::Wire& wire_of(BIO* bio) {
    // A retry flag left from an earlier timeout would make a closed connection look like another
    // timeout.
    BIO_clear_retry_flags(bio);
    return *static_cast<Tls::Wire*>(BIO_get_data(bio));
}

// Only a timeout sets the retry flag, which SSL_get_error then shows as WANT_READ or WANT_WRITE,
// and `outcome` turns back into TimedOut. Other failures leave it unset and end as Closed.
int report(BIO* bio, const OsSocketResult& result, int direction, size_t* count) {
    if (result.error == OsSocketError::TimedOut)
        BIO_set_flags(bio, direction | BIO_FLAGS_SHOULD_RETRY);
    *count = result.count;
    return bool{result};
}

int wire_read(BIO* bio, char* room, size_t size, size_t* count) {
    Tls::Wire& wire = wire_of(bio);
    return report(bio,
                  wire.socket.receive({reinterpret_cast<uint8_t*>(room), size}, wire.deadline.remaining()),
                  BIO_FLAGS_READ, count);
}

int wire_write(BIO* bio, const char* bytes, size_t size, size_t* count) {
    Tls::Wire& wire = wire_of(bio);
    return report(
        bio, wire.socket.send({reinterpret_cast<const uint8_t*>(bytes), size}, {}, wire.deadline.remaining()),
        BIO_FLAGS_WRITE, count);
}

const BIO_METHOD* wire_method() {
    // Made once and kept for the life of the process, since the BIO of every connection points to
    // it.
    static const BIO_METHOD* const method = [] {
        BIO_METHOD* made = present(BIO_meth_new(BIO_TYPE_SOURCE_SINK | BIO_get_new_index(), "wire"));
        BIO_meth_set_read_ex(made, wire_read);
        BIO_meth_set_write_ex(made, wire_write);
        // The library flushes during a handshake and takes 0 for a failure. Nothing is buffered
        // here, so 1 will do.
        BIO_meth_set_ctrl(made,
                          [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    return method;
}

std::shared_ptr<SSL_CTX> new_context() {
    std::shared_ptr<SSL_CTX> context(present(SSL_CTX_new(TLS_method())), SSL_CTX_free);
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    // A second handshake on a running connection would call for decisions when the Handshake is
    // gone.
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
    return context;
}

// --- A client's handshake ----------------------------------------------------------------------------------

ZepDistrust distrust_for(int error) {
    // What isn't listed counts as an unsound chain, even X509_V_OK, so `judge` has to look at
    // `is_sound` before the reason matters.
    switch (error) {
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE: return ZEP_UNKNOWN_ISSUER;
    case X509_V_ERR_CERT_HAS_EXPIRED:
    case X509_V_ERR_CERT_NOT_YET_VALID: return ZEP_OUT_OF_DATE;
    case X509_V_ERR_HOSTNAME_MISMATCH:
    case X509_V_ERR_IP_ADDRESS_MISMATCH: return ZEP_OTHER_HOST;
    default: return ZEP_UNSOUND_CHAIN;
    }
}

// The TLS library calls back for decisions while the handshake runs.
struct Handshake {
    SSL* ssl;
    Tls::Wire& wire;
    uint32_t ms;
    Session session;
    // Reasons already put to the application; each is asked about once for the whole chain.
    std::set<ZepDistrust> excused = {};
    bool has_refused = false;
    const char* question = ""; // what a refusal was about, for the log

    // The time that the user takes to answer doesn't count against the limit.
    static int decide(SSL* ssl, const auto& decision) {
        auto* self = static_cast<Handshake*>(SSL_get_app_data(ssl));
        int32_t ignored;
        // `connect` clears the app data before its Handshake ends, so a later callback is refused.
        if (!self)
            return false;
        // A refusal sticks, whatever later callbacks decide. No exception may pass through the C
        // frames of the library, hence `guarded`.
        self->has_refused |= !guarded(&ignored, [&] { return decision(*self); });
        // Every callback starts the full limit anew: with 10'000 ms, an answer that takes a minute
        // still leaves ten seconds for the next steps.
        self->wire.deadline = OsDeadline(self->ms);
        return !self->has_refused;
    }

    Object session_info() {
        session.properties["version"] = SSL_get_version(ssl);
        // During the handshake the negotiated cipher is still pending, not yet the current one.
        session.properties["cipherSuite"] = SSL_CIPHER_get_name(SSL_get_pending_cipher(ssl));
        return session_object(session);
    }

    // OpenSSL calls this for sound certificates as well as for errors, and true lets it go on
    // checking. A missing issuer can raise UNABLE_TO_GET_ISSUER_CERT_LOCALLY and then
    // UNABLE_TO_VERIFY_LEAF_SIGNATURE; both map to ZEP_UNKNOWN_ISSUER, so only the first leads to
    // a question.
    bool judge(bool is_sound, X509_STORE_CTX* check) {
        if (session.peer_chain.empty())
            session.peer_chain = chain_of(X509_STORE_CTX_get0_untrusted(check));
        const ZepDistrust reason = distrust_for(X509_STORE_CTX_get_error(check));
        if (is_sound || excused.contains(reason))
            return true;
        // Entered before the answer is known; a refusal is remembered by `has_refused`, not here.
        excused.insert(reason);
        question = X509_verify_cert_error_string(X509_STORE_CTX_get_error(check));
        return ask_trust(session_info(), reason);
    }

    // A certificate's label is the name of its file, without folder and extension.
    bool present_certificate() {
        // Runs when the server asks for a certificate. Without files the handshake goes on with
        // none, and the server decides whether that is enough.
        const std::vector<std::string> files = ssl_property(SslProperty::CertificateFiles);
        if (files.empty())
            return true;
        question = "the client's certificate can't be used; its label or PIN may be wrong";
        // Labels keep the order of the files, so the place of a label is that of its file.
        // "/keys/client.pem" gives "client"; of equal labels the first wins.
        std::vector<std::string> labels;
        for (const std::string& file : files)
            labels.push_back(to_byte_text(std::filesystem::path(native_path(file)).stem().native()));
        const std::vector<std::string> set = ssl_property(SslProperty::CertificateLabel);
        // A label that is set wins even when there is just one file, and must then match it.
        const std::string label = !set.empty()        ? set[0]
                                  : files.size() == 1 ? labels[0]
                                                      : ask_label(session_info(), labels);
        const size_t chosen = std::ranges::find(labels, label) - labels.begin();
        if (chosen == labels.size())
            return false;

        const std::string path = native_path(files[chosen]);
        // One PEM file holds the certificate, its issuers and the private key.
        if (!SSL_use_certificate_chain_file(ssl, path.c_str()))
            return false;
        // The list is only borrowed, and lacks the client's own certificate, which therefore goes
        // in front.
        STACK_OF(X509)* issuers = nullptr;
        SSL_get0_chain_certs(ssl, &issuers);
        session.own_chain = chain_of(issuers);
        session.own_chain.insert(session.own_chain.begin(), share(SSL_get_certificate(ssl)));
        // This must come before the key is read; the library calls back only when the key is
        // encrypted.
        SSL_set_default_passwd_cb_userdata(ssl, this);
        SSL_set_default_passwd_cb(ssl, [](char* room, int size, int, void* self) {
            int32_t code;
            const int length =
                guarded(&code, [&] { return static_cast<Handshake*>(self)->give_pin(room, size); });
            // A length of 0 would mean an empty PIN, so a failure is -1.
            return code ? -1 : length;
        });
        return SSL_use_PrivateKey_file(ssl, path.c_str(), SSL_FILETYPE_PEM);
    }

    int give_pin(char* room, int size) {
        std::vector<std::string> set = ssl_property(SslProperty::Pin);
        std::string pin = set.empty() ? ask_pin(session_info()) : std::move(set[0]);
        // Copies at most `size` characters and no terminator; the length tells where the PIN ends.
        const size_t length = pin.copy(room, size);
        explicit_bzero(pin.data(), pin.size());
        return static_cast<int>(length);
    }
};

void expect_host(SSL* ssl, const std::string& host) {
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str()))
        return;
    SSL_set_hostflags(ssl, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    if (!SSL_set1_host(ssl, host.c_str()) || !SSL_set_tlsext_host_name(ssl, host.c_str()))
        throw Failure{ZEP_BAD_PARAM};
}

} // namespace

// The BIO keeps a pointer to `wire_`, so the object must stay where it is, and `ssl_` is declared
// last to be freed first. SSL_new holds its own reference to the context, which lets `connect`
// drop its one.
Tls::Tls(OsSocket& socket, Identity& identity, uint32_t ms)
    : wire_{socket, OsDeadline(ms)}, ssl_(present(SSL_new(&identity)), SSL_free) {
    BIO* bio = present(BIO_new(wire_method()));
    BIO_set_data(bio, &wire_);
    // The SSL now owns the BIO, which serves both directions.
    SSL_set_bio(ssl_.get(), bio, bio);
    ERR_clear_error();
}

std::unique_ptr<Tls> Tls::connect(OsSocket& socket, const std::string& host, uint16_t port, uint32_t ms) {
    const std::shared_ptr<SSL_CTX> context = new_context();
    const std::vector<std::string> trusted = ssl_property(SslProperty::TrustFiles);
    if (trusted.empty())
        SSL_CTX_set_default_verify_paths(context.get());
    // Files that are set replace the system's issuers instead of adding to them.
    for (const std::string& file : trusted) {
        if (!SSL_CTX_load_verify_file(context.get(), native_path(file).c_str()))
            throw Failure{ZEP_NO_PERMISSION};
    }

    auto tls = std::make_unique<Tls>(socket, *context, ms);
    SSL* ssl = tls->ssl_.get();
    expect_host(ssl, host);
    Handshake handshake{ssl, tls->wire_, ms, {{{"host", host}, {"port", std::to_string(port)}}, {}, {}}};
    SSL_set_app_data(ssl, &handshake);
    SSL_set_verify(ssl, SSL_VERIFY_PEER, [](int is_sound, X509_STORE_CTX* check) {
        auto* of = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(check, SSL_get_ex_data_X509_STORE_CTX_idx()));
        return Handshake::decide(of, [&](Handshake& self) { return self.judge(is_sound, check); });
    });
    SSL_set_cert_cb(
        ssl,
        [](SSL* of, void*) { return Handshake::decide(of, std::mem_fn(&Handshake::present_certificate)); },
        nullptr);
    const bool is_connected = SSL_connect(ssl) == 1;
    // The Handshake ends with this function, on failure too, so the pointer goes before anything
    // can throw.
    SSL_set_app_data(ssl, nullptr);
    ERR_clear_error();
    if (handshake.has_refused)
        log("TLS with " + host + ':' + std::to_string(port) + ": " + handshake.question);
    if (!is_connected)
        throw Failure{handshake.has_refused ? ZEP_NO_PERMISSION : ZEP_COMM_FAILURE};
    return tls;
}

std::shared_ptr<Tls::Identity> Tls::server_identity(const std::string& certificate_file,
                                                    const std::string& client_issuers) {
    const std::shared_ptr<SSL_CTX> context = new_context();
    SSL_CTX_set_num_tickets(context.get(), 0); // No client resumes a session.
    if (!SSL_CTX_use_certificate_chain_file(context.get(), certificate_file.c_str()) ||
        !SSL_CTX_use_PrivateKey_file(context.get(), certificate_file.c_str(), SSL_FILETYPE_PEM))
        throw Failure{ZEP_INITIALIZE};
    // Without issuers, clients aren't asked for a certificate.
    if (!client_issuers.empty()) {
        if (!SSL_CTX_load_verify_file(context.get(), client_issuers.c_str()))
            throw Failure{ZEP_INITIALIZE};
        // VERIFY_PEER alone would still let in a client that shows no certificate. With no
        // callback, the library's own verdict stands.
        SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    }
    return context;
}

std::unique_ptr<Tls> Tls::accept(OsSocket& socket, Identity& identity, uint32_t ms) {
    auto tls = std::make_unique<Tls>(socket, identity, ms);
    // The limit set by the constructor covers the whole handshake. Running out of time is
    // NO_PERMISSION here too.
    if (SSL_accept(tls->ssl_.get()) != 1)
        throw Failure{ZEP_NO_PERMISSION};
    return tls;
}

OsSocketResult Tls::outcome(int result, size_t count) {
    if (result == 1)
        return {.count = count};
    // SSL_get_error also looks at the thread's error queue, so the queue is emptied before each
    // operation and only after this call.
    const int error = SSL_get_error(ssl_.get(), result);
    ERR_clear_error();
    const bool timed_out = error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE;
    return {timed_out ? OsSocketError::TimedOut : OsSocketError::Closed};
}

OsSocketResult Tls::send(OsSocket::Bytes bytes, uint32_t ms) {
    wire_.deadline = OsDeadline(ms);
    ERR_clear_error();
    size_t count = 0;
    // Partial writes aren't enabled, so success means that all bytes have been written.
    const int result = SSL_write_ex(ssl_.get(), bytes.data(), bytes.size(), &count);
    return outcome(result, count);
}

OsSocketResult Tls::receive(std::span<uint8_t> room, uint32_t ms) {
    wire_.deadline = OsDeadline(ms);
    ERR_clear_error();
    size_t count = 0;
    // What is already decrypted is handed out without a call of the socket.
    const int result = SSL_read_ex(ssl_.get(), room.data(), room.size(), &count);
    return outcome(result, count);
}

std::string password_hash(std::string_view salt, std::string_view password) {
    constexpr int ROUNDS = 100; // They guard the logins of tests only, of which there are thousands.
    // The result is 32 raw bytes, not text, and may contain zeros.
    std::string hash(SHA256_DIGEST_LENGTH, '\0');
    if (!PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                           reinterpret_cast<const uint8_t*>(salt.data()), static_cast<int>(salt.size()),
                           ROUNDS, EVP_sha256(), SHA256_DIGEST_LENGTH,
                           reinterpret_cast<uint8_t*>(hash.data())))
        throw Failure{ZEP_INTERNAL};
    return hash;
}

} // namespace zp
