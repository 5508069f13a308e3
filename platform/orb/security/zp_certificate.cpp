/*
 * Shows X.509 certificates and the outcome of a TLS handshake to the application as local objects
 * that answer named operations. chain_of and share take references to the library's certificates,
 * session_object puts them into a SessionServant, and that wraps a certificate in a new
 * CertificateServant when one is asked for. The free functions above the servants read the
 * certificate through OpenSSL, and the servants write the results to the reply stream. A session
 * doesn't change once it is made, but a certificate object can be given another certificate while
 * other calls run, so each call works on the one it loaded.
 */
#include "orb/security/zp_certificate.h"

#include "orb/security/zp_provider.h"
#include "orb/zp_stream.h"

#include <openssl/core_names.h>
#include <openssl/x509v3.h>

#include <ctime>

namespace zp {

namespace {

// Ties what OpenSSL has made to the function that frees it, which runs when the last copy of the
// pointer goes. Null ends in ZEP_NO_MEMORY, so a call that can return null for another reason has
// to be checked before its result comes here.
template <auto FREE, class T>
std::shared_ptr<T> owned(T* made) {
    return {present(made), FREE};
}

// --- The parts of a certificate ----------------------------------------------------------------------------

std::string bytes_of(const ASN1_STRING* value) {
    // Optional fields such as the unique identifiers are null when the certificate lacks them, and
    // are then given as no bytes.
    if (!value)
        return {};
    return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
            static_cast<size_t>(ASN1_STRING_length(value))};
}

// Works with OpenSSL's i2d functions, which are called twice: without a place they only tell the
// size, and with one they write the bytes.
template <class Encoder, class T>
std::string encoded(Encoder encode, T* value) {
    const int size = encode(value, nullptr);
    if (size < 0)
        throw security_exception("CertificateEncoding", {"The certificate can't be encoded"});
    std::string bytes(size, '\0');
    // The encoder moves the pointer it is given to the end of what it wrote, so it gets a pointer
    // of its own.
    auto* place = reinterpret_cast<uint8_t*>(bytes.data());
    encode(value, &place);
    return bytes;
}

// Lets an OpenSSL print function write into memory and gives what it wrote as text.
std::string printed(const auto& print) {
    const auto bio = owned<BIO_free>(BIO_new(BIO_s_mem()));
    print(bio.get());
    char* text = nullptr;
    // The text still belongs to the BIO, so it has to be converted before bio goes out of scope.
    const long size = BIO_get_mem_data(bio.get(), &text);
    return to_byte_text({text, static_cast<size_t>(size)});
}

// Control characters are escaped, so that no name can pass for a shorter one by holding a zero.
constexpr unsigned long NAME_FORM = XN_FLAG_RFC2253 & ~ASN1_STRFLGS_ESC_MSB;
// Both forms leave out the escaping of bytes above 0x7F, so Japanese names stay readable UTF-8.
// This one also leaves commas alone: an organization "A, B" is given as it is, while in a whole
// name it becomes "A\, B".
constexpr unsigned long NAME_PART_FORM = ASN1_STRFLGS_UTF8_CONVERT | ASN1_STRFLGS_ESC_CTRL;

// The parts come in the order of RFC 2253, the last one first: a certificate that stores C=JP,
// O=Example, CN=www gives "CN=www,O=Example,C=JP".
std::string name_text(const X509_NAME* name) {
    return printed([&](BIO* bio) { X509_NAME_print_ex(bio, name, 0, NAME_FORM); });
}

// Gives the first entry of that kind. A name with two organizational units shows only one here,
// but both in name_text. When there is none, the search gives a negative index, for which there is
// no entry, and the text is empty.
std::string name_part(const X509_NAME* name, int part) {
    const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, X509_NAME_get_index_by_NID(name, part, -1));
    if (!entry)
        return {};
    return printed(
        [&](BIO* bio) { ASN1_STRING_print_ex(bio, X509_NAME_ENTRY_get_data(entry), NAME_PART_FORM); });
}

// The form is year-month-day and the time, with a Z for universal time. The exceptions of
// check_validity carry this text, while getNotBefore and getNotAfter give numbers.
std::string time_text(const ASN1_TIME* time) {
    return printed([&](BIO* bio) { ASN1_TIME_print_ex(bio, time, ASN1_DTFLGS_ISO8601); });
}

// With as_numbers the result is dotted, such as 1.2.840.113549.1.1.11. Without it a known
// identifier gives its name, here sha256WithRSAEncryption, and an unknown one still gives its
// numbers.
std::string identifier_text(const ASN1_OBJECT* identifier, bool as_numbers) {
    // The first call only measures. Its -1 for a failure becomes an empty text instead of a huge
    // size.
    std::string text(std::max(OBJ_obj2txt(nullptr, 0, identifier, as_numbers), 0), '\0');
    // The size counts the closing zero, which falls on the one that the string keeps behind its
    // last character.
    OBJ_obj2txt(text.data(), static_cast<int>(text.size() + 1), identifier, as_numbers);
    return text;
}

// A date counts days from 1899-12-30, in universal time.
double date_of(time_t seconds) {
    // 1970-01-01 is day 25,569 of this count. Second 129,600, noon of the day after, gives 129,600
    // / 86,400 + 25,569 = 25,570.5.
    constexpr double SECONDS_A_DAY = 86'400, DATE_OF_1970 = 25'569;
    return static_cast<double>(seconds) / SECONDS_A_DAY + DATE_OF_1970;
}

double date_of(const ASN1_TIME* time) {
    tm parts{};
    if (!ASN1_TIME_to_tm(time, &parts))
        throw Failure{ZEP_DATA_CONVERSION};
    // The parts are in universal time, so timegm is needed; mktime would shift them by the zone of
    // the machine.
    return date_of(timegm(&parts));
}

// Both ends belong to the period. The date may come from the caller of checkValidity, and the
// first comparison is negated so that a NaN, which compares false with everything, is refused too.
void check_validity(const X509* of, double date) {
    if (!(date >= date_of(X509_get0_notBefore(of))))
        throw security_exception("CertificateNotYetValid", {time_text(X509_get0_notBefore(of))});
    if (date > date_of(X509_get0_notAfter(of)))
        throw security_exception("CertificateExpired", {time_text(X509_get0_notAfter(of))});
}

// Hashes the whole encoded certificate and gives raw bytes, 20 for SHA-1; put_info turns them into
// hexadecimal digits. It fails when the library doesn't offer the method.
std::string digest(const X509* of, const EVP_MD* method) {
    uint8_t bytes[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!X509_digest(of, method, bytes, &size))
        throw Failure{ZEP_NO_IMPLEMENT};
    return {bytes, bytes + size};
}

// It is empty for a key of a kind that has no such number.
std::string key_number(const X509* of, const char* name) {
    // The library makes a new number when it is handed a null one, and the caller has to free it.
    BIGNUM* found = nullptr;
    const EVP_PKEY* key = X509_get0_pubkey(of);
    if (!key || !EVP_PKEY_get_bn_param(key, name, &found))
        return {};
    const auto number = owned<BN_free>(found);
    // The bytes begin with the highest and have no leading zeros or sign: the exponent 65537 gives
    // 01 00 01.
    std::string bytes(BN_num_bytes(found), '\0');
    BN_bn2bin(found, reinterpret_cast<uint8_t*>(bytes.data()));
    return bytes;
}

// Takes the algorithm that is named inside the signed part, not the one that stands beside the
// signature.
const X509_ALGOR* signature_method(const X509* of) {
    return X509_get0_tbs_sigalg(of);
}

// Encoding the signed part anew marks the certificate as changed. It is done on a duplicate,
// because other threads may be reading the shared one. The duplicate lives until encoded has
// returned.
std::string signed_part(const X509* of) {
    return encoded(i2d_re_X509_tbs, owned<X509_free>(X509_dup(of)).get());
}

// The library sets the pointer to null for an identifier that the certificate lacks, and bytes_of
// makes that empty.
std::string unique_id(const X509* of, bool of_issuer) {
    const ASN1_BIT_STRING *issuer, *subject;
    X509_get0_uids(of, &issuer, &subject);
    return bytes_of(of_issuer ? issuer : subject);
}

// Gives how many issuers may follow this one in a chain, and -1 for a certificate that may not issue any.
int32_t basic_constraints(X509* of) {
    if (!(X509_get_extension_flags(of) & EXFLAG_CA))
        return -1;
    // The length is negative when the certificate sets no limit, and INT32_MAX then stands for
    // that. A length of 0 stays 0: such an issuer may sign the last certificate of a chain but no
    // further issuers.
    const long length = X509_get_pathlen(of);
    return length < 0 || length > INT32_MAX ? INT32_MAX : static_cast<int32_t>(length);
}

// The flags come in the standard's order. There are none when the certificate doesn't limit the key's use.
void put_key_usage(CdrWriter& out, X509* of) {
    constexpr uint32_t USES[] = {KU_DIGITAL_SIGNATURE, KU_NON_REPUDIATION, KU_KEY_ENCIPHERMENT,
                                 KU_DATA_ENCIPHERMENT, KU_KEY_AGREEMENT,   KU_KEY_CERT_SIGN,
                                 KU_CRL_SIGN,          KU_ENCIPHER_ONLY,   KU_DECIPHER_ONLY};
    // The check of the flag matters, because the library reports every use as allowed when the
    // extension is absent. The caller must get an empty sequence then, not nine times true.
    const std::span uses(USES, X509_get_extension_flags(of) & EXFLAG_KUSAGE ? std::size(USES) : 0);
    out.put_count(uses.size());
    for (const uint32_t use : uses)
        out.put((X509_get_key_usage(of) & use) != 0);
}

// The exception is for a certificate without any extensions. If it has some, but none that is
// critical or not as asked, the list is empty.
std::vector<std::string> extension_ids(const X509* of, bool critical) {
    if (X509_get_ext_count(of) == 0)
        throw security_exception("NoExtension", {"The certificate has no extensions"});
    std::vector<std::string> ids;
    // The search goes on behind the index it is given, so -1 begins at the first extension, and a
    // negative result ends the loop.
    for (int at = -1; (at = X509_get_ext_by_critical(of, critical, at)) >= 0;)
        ids.push_back(identifier_text(X509_EXTENSION_get_object(X509_get_ext(of, at)), true));
    return ids;
}

std::string extension_value(const X509* of, std::string_view id) {
    for (int at = 0; at < X509_get_ext_count(of); ++at) {
        X509_EXTENSION* extension = X509_get_ext(of, at);
        if (identifier_text(X509_EXTENSION_get_object(extension), true) == id)
            return bytes_of(X509_EXTENSION_get_data(extension));
    }
    throw security_exception("NoSuchExtension", {std::string(id)});
}

// The steps go from the dates to the algorithm, the key and the signature, and the first that
// fails decides which exception the caller sees. Of the issuer only the public key is used.
void verify(X509* of, const X509* issuer) {
    check_validity(of, date_of(std::time(nullptr)));
    if (X509_get_signature_nid(of) == NID_undef)
        throw security_exception("NoSuchAlgorithm", {identifier_text(signature_method(of)->algorithm, true)});
    EVP_PKEY* key = X509_get0_pubkey(issuer);
    if (!key)
        throw security_exception("InvalidKey", {"The issuer's key can't be read"});
    // The library gives 0 for a wrong signature and a negative number for an error; neither may
    // count as verified.
    if (X509_verify(of, key) != 1)
        throw security_exception("Signature", {"The signature isn't that issuer's"});
}

// There are ten texts about the certificate, and then nine about each of its subject and its issuer.
void put_info(CdrWriter& out, const X509* of) {
    // The reader tells the texts apart only by their place, so a value that is missing is put as
    // an empty text and not left out. The version is stored from zero: a stored 2 is version 3.
    const EVP_PKEY* key = X509_get0_pubkey(of);
    const char* key_kind = key ? EVP_PKEY_get0_type_name(key) : nullptr;
    for (const std::string& text :
         {std::to_string(X509_get_version(of) + 1), to_hex(bytes_of(X509_get0_serialNumber(of))),
          identifier_text(signature_method(of)->algorithm, false), time_text(X509_get0_notBefore(of)),
          time_text(X509_get0_notAfter(of)), std::string(key_kind ? key_kind : ""),
          std::to_string(EVP_PKEY_get_bits(key)), to_hex(digest(of, EVP_md5())),
          to_hex(digest(of, EVP_sha1())), to_hex(digest(of, EVP_sha256()))})
        out.put_string(text);
    // The whole name comes first and its eight parts follow, so with the ten above there are 28
    // texts.
    for (const X509_NAME* name : {X509_get_subject_name(of), X509_get_issuer_name(of)}) {
        out.put_string(name_text(name));
        for (const int part :
             {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_localityName,
              NID_stateOrProvinceName, NID_countryName, NID_pkcs9_emailAddress, NID_serialNumber})
            out.put_string(name_part(name, part));
    }
}

// Expects the binary DER form.
Certificate parse(std::string_view bytes) {
    const auto* place = reinterpret_cast<const uint8_t*>(bytes.data());
    X509* parsed = d2i_X509(nullptr, &place, static_cast<long>(bytes.size()));
    // Null means bad bytes here, so it is checked before owned, which would report it as a lack of
    // memory.
    if (!parsed)
        throw security_exception("CertificateParsing", {"The bytes are no certificate"});
    return owned<X509_free>(parsed);
}

// --- Servants ----------------------------------------------------------------------------------------------

class CertificateServant final : public Servant {
public:
    explicit CertificateServant(Certificate certificate) : certificate_(std::move(certificate)) {}

    // A new certificate is parsed or fetched before it is stored, so a failure keeps the old one.
    // In the last branch the loaded pointer lives until answer returns, and the certificate can't
    // be freed under it when another call replaces it.
    void serve(Stream& call) override {
        if (call.operation == "setCertificateData")
            certificate_ = parse(call.in.get_octets());
        else if (call.operation == "setCertificate")
            certificate_ = argument(call);
        else if (!answer(call, certificate_.load().get()))
            throw Failure{ZEP_BAD_OPERATION};
    }

private:
    // Only an object that is served by this class in this process will do, since its X509 is taken
    // directly. The result is a reference of its own and stays valid if the other object gets a
    // new certificate.
    static Certificate argument(Stream& call) {
        const Object object = call.get_object();
        const auto* other = object ? dynamic_cast<CertificateServant*>(object->servant.get()) : nullptr;
        if (!other)
            throw Failure{ZEP_BAD_PARAM};
        return other->certificate_;
    }

    // The table is built anew for each call because its functions refer to the call and the
    // certificate. Just the one that matches runs, so arguments are read from the stream only by
    // the operation they belong to. hashCode takes the first four bytes of the SHA-1 digest as a
    // big-endian number: 00 00 01 02 gives 258. An unknown name gives false, which serve turns
    // into ZEP_BAD_OPERATION.
    static bool answer(Stream& call, X509* of) {
        CdrWriter& out = call.out;
        const X509_ALGOR* method = signature_method(of);
        const ASN1_BIT_STRING* signature;
        X509_get0_signature(&signature, nullptr, of);

        // clang-format off
        const std::pair<std::string_view, std::function<void()>> operations[] = {
            {"checkCurrentValidity", [&] { check_validity(of, date_of(std::time(nullptr))); }},
            {"checkValidity",        [&] { check_validity(of, call.in.get<double>()); }},
            {"getVersion",           [&] { out.put(static_cast<int32_t>(X509_get_version(of) + 1)); }},
            {"getSerialNumber",      [&] { out.put_octets(bytes_of(X509_get0_serialNumber(of))); }},
            {"getIssuerDN",          [&] { out.put_string(name_text(X509_get_issuer_name(of))); }},
            {"getSubjectDN",         [&] { out.put_string(name_text(X509_get_subject_name(of))); }},
            {"getNotBefore",         [&] { out.put(date_of(X509_get0_notBefore(of))); }},
            {"getNotAfter",          [&] { out.put(date_of(X509_get0_notAfter(of))); }},
            {"getTBSCertificate",    [&] { out.put_octets(signed_part(of)); }},
            {"getSignature",         [&] { out.put_octets(bytes_of(signature)); }},
            {"getSigAlgName",        [&] { out.put_string(identifier_text(method->algorithm, false)); }},
            {"getSigAlgOID",         [&] { out.put_string(identifier_text(method->algorithm, true)); }},
            {"getSigAlgParams",      [&] { out.put_octets(encoded(i2d_ASN1_TYPE, method->parameter)); }},
            {"getIssuerUniqueID",    [&] { out.put_octets(unique_id(of, true)); }},
            {"getSubjectUniqueID",   [&] { out.put_octets(unique_id(of, false)); }},
            {"getKeyUsage",          [&] { put_key_usage(out, of); }},
            {"getBasicConstraints",  [&] { out.put(basic_constraints(of)); }},
            {"equals",               [&] { out.put(X509_cmp(of, argument(call).get()) == 0); }},
            {"hashCode",             [&] { out.put(CdrReader(digest(of, EVP_sha1()), ByteOrder::Big).get<int32_t>()); }},
            {"getEncoded",           [&] { out.put_octets(encoded(i2d_X509, of)); }},
            {"verify",               [&] { verify(of, argument(call).get()); }},
            {"toString",             [&] { out.put_string(printed([&](BIO* bio) { X509_print(bio, of); })); }},
            {"getMD5Digest",         [&] { out.put_octets(digest(of, EVP_md5())); }},
            {"getSHA1Digest",        [&] { out.put_octets(digest(of, EVP_sha1())); }},
            {"getModulus",           [&] { out.put_octets(key_number(of, OSSL_PKEY_PARAM_RSA_N)); }},
            {"getPublicExponent",    [&] { out.put_octets(key_number(of, OSSL_PKEY_PARAM_RSA_E)); }},
            {"getCriticalExtensionOIDs",    [&] { put_strings(out, extension_ids(of, true)); }},
            {"getNonCriticalExtensionOIDs", [&] { put_strings(out, extension_ids(of, false)); }},
            {"getExtensionValue",    [&] { out.put_octets(extension_value(of, call.in.get_string())); }},
            {"hasUnsupportedCriticalExtension",
                                     [&] { out.put((X509_get_extension_flags(of) & EXFLAG_CRITICAL) != 0); }},
            {"getCertInfo",          [&] { put_info(out, of); }},
        };
        // clang-format on
        for (const auto& [name, operation] : operations) {
            if (name == call.operation) {
                operation();
                return true;
            }
        }
        return false;
    }

    // It is atomic because a call may replace it while others read it. Load it once for each
    // operation, so that one answer doesn't mix two certificates.
    std::atomic<Certificate> certificate_;
};

// Answers questions about one handshake from a constant Session, so calls on several threads need
// no lock.
class SessionServant final : public Servant {
public:
    explicit SessionServant(Session session) : session_(std::move(session)) {}

    // The object is made as an SSLSessionInfo; this lets it pass for the more general type as
    // well.
    bool has_base(std::string_view type_id) const override {
        return type_id == "IDL:VlsSecurity/SessionInfo:1.0";
    }

    void serve(Stream& call) override {
        if (call.operation == "getCertificate")
            put_certificate(call, known(session_.own_chain).front());
        else if (call.operation == "getCertificateChain")
            put_chain(call, known(session_.own_chain));
        else if (call.operation == "getPeerCertificate")
            put_certificate(call, known(session_.peer_chain).front());
        else if (call.operation == "getPeerCertificateChain")
            put_chain(call, known(session_.peer_chain));
        else if (call.operation == "getProperty")
            call.out.put_string(property(call.in.get_string()));
        else
            throw Failure{ZEP_BAD_OPERATION};
    }

private:
    // Stands before each use of a chain, since front() of an empty one is undefined. A chain is
    // empty when that side showed no certificate.
    static const Chain& known(const Chain& chain) {
        if (chain.empty())
            throw security_exception("NoCertificate", {"No certificate has been shown"});
        return chain;
    }

    // Each call makes a new object, so an application that sets another certificate in it doesn't
    // change the session's chain.
    static void put_certificate(Stream& call, const Certificate& certificate) {
        call.put_object(local_object("IDL:VlsSecurity/X509Certificate:1.0",
                                     std::make_shared<CertificateServant>(certificate)));
    }

    static void put_chain(Stream& call, const Chain& chain) {
        call.out.put_count(chain.size());
        for (const Certificate& certificate : chain)
            put_certificate(call, certificate);
    }

    // The map is walked through, not searched by key, because same_word decides whether two names
    // are equal.
    const std::string& property(std::string_view wanted) const {
        for (const auto& [name, value] : session_.properties) {
            if (same_word(name, wanted))
                return value;
        }
        throw security_exception("InvalidProperty", {"Unknown property", std::string(wanted)});
    }

    const Session session_;
};

} // namespace

// The caller keeps its own reference, and the result gives back the one added here. Null has to be
// caught before the count is raised.
Certificate share(X509* certificate) {
    X509_up_ref(present(certificate));
    return owned<X509_free>(certificate);
}

// The order of the stack is kept. For a null stack sk_X509_num gives -1, so the loop doesn't run
// and the chain is empty.
Chain chain_of(const STACK_OF(X509) * stack) {
    Chain chain;
    for (int at = 0; at < sk_X509_num(stack); ++at)
        chain.push_back(share(sk_X509_value(stack, at)));
    return chain;
}

Object session_object(Session session) {
    return local_object("IDL:VlsSecurity/SSLSessionInfo:1.0",
                        std::make_shared<SessionServant>(std::move(session)));
}

} // namespace zp
