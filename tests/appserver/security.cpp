// TLS: whom a client trusts, what it asks a callback component, and what that can see of certificates.
#include "appserver/server_test.h"
#include "appserver/stubs/zepsecurity.h"
#include "support/child_process.h"

using namespace VlsSecurity;

namespace {

// Holds the handler of the running test. Every operation but "_create" ends here, so one handler
// can tell the operations apart by the name it is given.
std::function<void(const std::string& operation, const SSLSessionInfo&, ZepStream*)> answer;
// The address of this counter also serves as the servant, so "_create" has nothing to allocate and
// each operation can check that it was handed the right pointer.
int servants_made = 0;

// The operation's name is a template argument because the lambda captures nothing and still has to
// know which operation it stands for.
template <ZepName OPERATION>
void add_operation(ZepSkeletonRegistry* registry) {
    registry->add(registry, OPERATION.text, [](ZepStream* call, void* servant) {
        EXPECT_EQ(servant, &servants_made);
        // The session is read off the stream before the handler runs. The handler then reads the
        // arguments that are left, if it wants them, and writes its answer to the same stream.
        answer(OPERATION.text, zep_read<SSLSessionInfo>(call), call);
    });
}

} // namespace

// The callback component of these tests. Its path "tests/callback", as call_back gives it, returns
// in this function's name with an underscore for the slash.
KX_API void _sk_tests_callback(ZepSkeletonRegistry* registry) {
    add_operation<"trustVerify">(registry);
    add_operation<"getCertificateLabel">(registry);
    add_operation<"getPin">(registry);
    // Counts first and then stores the counter's address as the new servant.
    registry->add(registry, "_create",
                  [](ZepStream*, void* place) { *static_cast<void**>(place) = &++servants_made; });
}

namespace {

std::string file(const char* name) {
    return std::string(KX_CERTIFICATES "/") + name + ".pem";
}

class Security : public ServerTest {
protected:
    // The properties are global and would carry over into the next test. The handler may hold
    // references to a test's local variables, which are gone by now, so it has to go too.
    ~Security() override {
        for (const char* name : {"callbackImpl", "trustFiles", "certificateFiles", "certificateLabel", "pin"})
            set(name, "");
        answer = nullptr;
    }

    void set(const char* name, const std::string& value) const {
        provider.setGlobalProperty(name, value.c_str());
    }

    void call_back(decltype(answer) with) const {
        // The name has a small "i" here and a capital one elsewhere. The tests count on both
        // spellings reaching the same property, since clearing "callbackImpl" has to end what this
        // line began.
        answer = std::move(with);
        set("callbackimpl", "kxvm126.dll/tests/callback");
    }

    // Tells how a login ends at a server that has these files.
    static std::string log_in_at(const std::string& certificate, const std::string& client_issuers = "") {
        // Each login gets a server of its own. An empty client_issuers leaves only a blank at the
        // end of the line, which the configuration's parser drops.
        zepd::Server secure(configuration() + "certificate " + certificate + ' ' + client_issuers);
        const std::string outcome =
            raised_by([&] { log_in(secure.secure_location()).create("tests/witness"); });
        // This works in both directions: a refused login must leave no note, and a successful one
        // must leave at least one.
        EXPECT_EQ(secure.take_notes().empty(),
                  outcome != "none"); // No password has gone to a refused server.
        return outcome;
    }

    const SSLServiceProvider provider =
        SSLServiceProvider::_narrow(CORBA_ORB_init().resolve_initial_references("SSLServiceProvider"));
};

TEST_F(Security, ChainDateAndHostAreChecked) {
    // The certificate is sound, but as long as trustFiles is empty its issuer is unknown, and so
    // the same server is refused here and accepted below.
    EXPECT_EQ(log_in_at(file("server")), "CORBA::NO_PERMISSION");
    set("trustFiles", file("authority") + ';' + file("elsewhere"));
    EXPECT_EQ(log_in_at(file("server")), "none");
    // Each certificate fails for one reason only. "elsewhere" is itself among the trustFiles, so
    // that its issuer passes and just the address is wrong.
    const std::pair<const char*, const char*> refused[] = {{"self_signed", "self-signed certificate"},
                                                           {"expired", "certificate has expired"},
                                                           {"elsewhere", "IP address mismatch"}};
    for (const auto& [name, reason] : refused) {
        // Drops the lines of earlier logins, so that lines[0] below belongs to this one.
        take_log();
        EXPECT_EQ(log_in_at(file(name)), "CORBA::NO_PERMISSION") << name;
        const Texts lines = take_log();
        EXPECT_TRUE(!lines.empty() && lines[0].starts_with("TLS with 127.0.0.1:") &&
                    lines[0].ends_with(reason))
            << name;
    }

    const zepd::Server secure(configuration() + "certificate " + file("server"));
    EXPECT_RAISES(log_in("iiops://localhost:" + port_of(secure.secure_location())), "CORBA::NO_PERMISSION");
    // TLS against the plain port fails as a broken conversation, not as a refused certificate.
    EXPECT_RAISES(log_in("iiops://127.0.0.1:" + port_of(secure.location())), "CORBA::COMM_FAILURE");
}

TEST_F(Security, TheCallbackIsAskedAboutEachFailureAndOnlyOneAccepts) {
    set("trustFiles", file("authority"));
    // The answers are given in order, one for each reason that is reported. Only 1 accepts: 0 and
    // 2 both refuse.
    const struct {
        const char* certificate;
        std::vector<int32_t> answers, reasons;
        bool accepted;
    } cases[] = {
        {"server", {}, {}, true},
        {"self_signed", {1}, {ZEP_UNKNOWN_ISSUER}, true},
        {"self_signed", {2}, {ZEP_UNKNOWN_ISSUER}, false},
        {"expired", {1}, {ZEP_OUT_OF_DATE}, true},
        {"elsewhere", {1, 0}, {ZEP_UNKNOWN_ISSUER, ZEP_OTHER_HOST}, false},
        {"elsewhere", {1, 1}, {ZEP_UNKNOWN_ISSUER, ZEP_OTHER_HOST}, true},
    };
    for (const auto& expected : cases) {
        std::vector<int32_t> reasons;
        // The thread's id is taken while the handler is made, on the thread that logs in below.
        // The callback has to run on that same thread.
        call_back([&, caller = std::this_thread::get_id()](auto&, auto&, ZepStream* call) {
            EXPECT_EQ(std::this_thread::get_id(), caller);
            reasons.push_back(zep_read<int32_t>(call));
            // The reason was just added, so the first question takes answers[0]. A question too
            // many makes at() throw, which covers "server", where none may be asked.
            zep_write(call, expected.answers.at(reasons.size() - 1));
        });
        EXPECT_EQ(log_in_at(file(expected.certificate)), expected.accepted ? "none" : "CORBA::NO_PERMISSION");
        // Order counts as well: "elsewhere" must report the issuer first and the host second, and
        // the second question comes only after the first was accepted.
        EXPECT_EQ(reasons, expected.reasons) << expected.certificate;
    }
    // A callback that fails, be it with a system code or with a user exception, accepts nothing.
    call_back([](auto&, auto&, ZepStream* call) { call->code = ZEP_NO_IMPLEMENT; });
    EXPECT_EQ(log_in_at(file("self_signed")), "CORBA::NO_PERMISSION");
    call_back([](auto&, auto&, ZepStream* call) { zep_write_exception(call, UserAbortedException()); });
    EXPECT_EQ(log_in_at(file("self_signed")), "CORBA::NO_PERMISSION");
    // One servant has answered all the questions above, although call_back set the property anew
    // each time.
    EXPECT_EQ(servants_made, 1);
}

TEST_F(Security, AClientShowsTheCertificateThatIsChosenAndUnlocked) {
    set("trustFiles", file("authority"));
    // This server has client issuers, and so wants a certificate from the client too.
    const auto outcome = [&] {
        return log_in_at(file("server"), file("authority"));
    };
    EXPECT_EQ(outcome(), "CORBA::COMM_FAILURE"); // The server closes the connection.

    set("certificateFiles", file("self_signed") + ';' + file("client"));
    // One handler serves two questions. The labels come in the order of certificateFiles, so index
    // 1 picks "client" and passes over "self_signed", which the server's issuers don't cover.
    call_back([](const std::string& operation, const SSLSessionInfo& session, ZepStream* call) {
        EXPECT_EQ(session.getPeerCertificate().getSubjectDN(), "CN=Server,O=Tests,C=JP");
        if (operation == "getCertificateLabel")
            return zep_write(call, zep_read<StringSeq>(call)[1]);
        // When the PIN is asked for, the session already has the chosen certificate, so the label
        // must have been settled first.
        EXPECT_EQ(session.getCertificateChain()[0].getSubjectDN(), "CN=Client");
        zep_write(call, OctetSeq{'1', '2', '3', '4'});
    });
    EXPECT_EQ(outcome(), "none");

    set("callbackImpl", "");
    // With neither a callback nor a label, nothing chooses between the two files. The properties
    // below then replace the two answers one by one, and a wrong PIN is still refused.
    EXPECT_EQ(outcome(), "CORBA::NO_PERMISSION");
    set("certificateLabel", "client");
    set("pin", "4321");
    EXPECT_EQ(outcome(), "CORBA::NO_PERMISSION");
    set("pin", "1234");
    EXPECT_EQ(outcome(), "none");
}

TEST_F(Security, WhatACallbackSeesOfACertificate) {
    // The leaf goes first and its issuer second, the order in which chain[0] and chain[1] are read
    // below. Both streams close at the end of the statement, before a server opens the file.
    std::ofstream("chain.pem") << std::ifstream(file("server")).rdbuf()
                               << std::ifstream(file("authority")).rdbuf();
    set("trustFiles", file("elsewhere"));
    SSLSessionInfo session;
    // The chain's issuer isn't trusted here, so the callback is asked. It keeps the session for
    // the checks below and writes no answer, which doesn't count as consent.
    call_back([&](auto&, const SSLSessionInfo& given, ZepStream*) { session = given; });
    EXPECT_EQ(log_in_at("chain.pem"), "CORBA::NO_PERMISSION");

    EXPECT_EQ(session.getProperty("host"), "127.0.0.1");
    EXPECT_EQ(session.getProperty("Version"), "TLSv1.3");
    EXPECT_RAISES(session.getProperty("colour"), "VlsSecurity::InvalidPropertyException");
    EXPECT_RAISES(session.getCertificate(), "VlsSecurity::NoCertificateException");
    const X509CertificateChain chain = session.getPeerCertificateChain();
    ASSERT_EQ(chain.length(), 2u);
    const X509Certificate &leaf = chain[0], &issuer = chain[1];

    EXPECT_EQ(leaf.getVersion(), 3);
    // Hexadecimal 0102 is 1 * 256 + 2 = 258, the number that toString must show further down.
    EXPECT_EQ(hex(leaf.getSerialNumber()), "0102");
    EXPECT_EQ(leaf.getIssuerDN(), "CN=Authority,O=Tests");
    EXPECT_EQ(leaf.getNotBefore(), 36526);
    EXPECT_EQ(leaf.getSigAlgName(), "sha256WithRSAEncryption");
    EXPECT_EQ(leaf.getSigAlgOID(), "1.2.840.113549.1.1.11");
    EXPECT_EQ(hex(leaf.getSigAlgParams()), "0500");
    EXPECT_EQ(leaf.getIssuerUniqueID().length(), 0u);
    // Eight hexadecimal digits are the four bytes of the outer DER header. The signed part follows
    // it directly, and the signature ends the whole.
    EXPECT_TRUE(hex(leaf.getEncoded()).substr(8).starts_with(hex(leaf.getTBSCertificate())));
    EXPECT_TRUE(hex(leaf.getEncoded()).ends_with(hex(leaf.getSignature())));
    // A certificate that is no authority gives -1, while an authority gives its path length, here
    // 2.
    EXPECT_EQ(std::pair(leaf.getBasicConstraints(), issuer.getBasicConstraints()), std::pair(-1, 2));
    // The leaf's key isn't RSA and has no modulus. The issuer's 256 bytes make a key of 2048 bits.
    EXPECT_EQ(std::pair(leaf.getModulus().length(), issuer.getModulus().length()), std::pair(0u, 256u));
    EXPECT_EQ(hex(issuer.getPublicExponent()), "010001");
    // In X.509 bit 5 allows signing certificates and bit 0 digital signatures. The leaf lacks the
    // extension, which shows as an empty sequence.
    EXPECT_TRUE(issuer.getKeyUsage()[5] && !issuer.getKeyUsage()[0] && !leaf.getKeyUsage().length());
    EXPECT_EQ(issuer.getCriticalExtensionOIDs()[0], "2.5.29.19");
    EXPECT_EQ(hex(leaf.getExtensionValue(leaf.getNonCriticalExtensionOIDs()[0].c_str())), "300687047f000001");
    EXPECT_RAISES(leaf.getExtensionValue("1.2"), "VlsSecurity::NoSuchExtensionException");
    EXPECT_FALSE(issuer.hasUnsupportedCriticalExtension());
    EXPECT_NE(leaf.toString().view().find("Serial Number: 258"), std::string::npos);

    const OctetSeq bytes = leaf.getEncoded();
    // An outside program hashes the same bytes, so the digest isn't only compared with the
    // library's own work. The file is closed, and thus complete, before sha256sum starts.
    std::ofstream("leaf.der") << std::string(bytes.begin(), bytes.end());
    const CertInfo info = leaf.getCertInfo();
    EXPECT_EQ(ChildProcess({"sha256sum", "leaf.der"}).finish().second,
              std::string(info.sha256.view()) + "  leaf.der\n");
    EXPECT_EQ(hex(leaf.getSHA1Digest()), info.sha1.view());
    EXPECT_EQ(hex(leaf.getMD5Digest()), info.md5.view());
    EXPECT_TRUE(info.subject.country == "JP" && info.issuer.common_name == "Authority" &&
                info.key_bits == "256");

    leaf.checkCurrentValidity();
    // Times are numbers with fractions: 36525.9 lies just before the 36526 of getNotBefore.
    EXPECT_RAISES(leaf.checkValidity(36525.9), "VlsSecurity::CertificateNotYetValidException");
    EXPECT_RAISES(leaf.checkValidity(leaf.getNotAfter() + 1), "VlsSecurity::CertificateExpiredException");
    leaf.verify(issuer);
    // The leaf's key didn't sign the issuer, so the opposite direction has to fail.
    EXPECT_RAISES(issuer.verify(leaf), "VlsSecurity::SignatureException");
    EXPECT_RAISES(leaf.verify({}), "CORBA::BAD_PARAM");

    const X509Certificate other = session.getPeerCertificate();
    // Changing this object must leave leaf as it was, though both came from one session.
    other.setCertificate(issuer);
    EXPECT_FALSE(leaf.equals(other));
    EXPECT_RAISES(other.setCertificateData({1, 2}), "VlsSecurity::CertificateParsingException");
    other.setCertificateData(bytes);
    EXPECT_TRUE(leaf.equals(other) && leaf.hashCode() == other.hashCode());
}

// The three names fail in different ways: no library is named, the library doesn't exist, or it
// has no such component. Setting the property already raises, before any login.
TEST_F(Security, ACallbackMustBeAComponent) {
    for (const char* name : {"n_callback", "none.dll/tests/callback", "kxvm126.dll/tests/other"})
        EXPECT_RAISES(set("callbackImpl", name), "VlsSecurity::InvalidValueException");
}

} // namespace
