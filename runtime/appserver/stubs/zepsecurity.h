// The client library's own objects for TLS: its global properties, a handshake, and a certificate.
#pragma once

#include "appserver/zepcorba.h"

namespace VlsSecurity {

struct Reason {
    ZepString reason;

    static auto members(auto& self) { return std::tie(self.reason); }
};

struct ReasonAndSubject {
    ZepString reason, subject;

    static auto members(auto& self) { return std::tie(self.reason, self.subject); }
};

using UserAbortedException = ZepUserException<"VlsSecurity::UserAbortedException">;
using NoValueException = ZepUserException<"VlsSecurity::NoValueException">;
using InvalidPropertyException = ZepUserException<"VlsSecurity::InvalidPropertyException", ReasonAndSubject>;
using InvalidValueException = ZepUserException<"VlsSecurity::InvalidValueException", ReasonAndSubject>;
using NoCertificateException = ZepUserException<"VlsSecurity::NoCertificateException", Reason>;
using CertificateParsingException = ZepUserException<"VlsSecurity::CertificateParsingException", Reason>;
using CertificateEncodingException = ZepUserException<"VlsSecurity::CertificateEncodingException", Reason>;
using CertificateExpiredException = ZepUserException<"VlsSecurity::CertificateExpiredException", Reason>;
using CertificateNotYetValidException =
    ZepUserException<"VlsSecurity::CertificateNotYetValidException", Reason>;
using NoSuchAlgorithmException = ZepUserException<"VlsSecurity::NoSuchAlgorithmException", Reason>;
using InvalidKeyException = ZepUserException<"VlsSecurity::InvalidKeyException", Reason>;
using SignatureException = ZepUserException<"VlsSecurity::SignatureException", Reason>;
using NoExtensionException = ZepUserException<"VlsSecurity::NoExtensionException", Reason>;
using NoSuchExtensionException = ZepUserException<"VlsSecurity::NoSuchExtensionException", Reason>;

using Digest = OctetSeq;
using Date = double; // It counts days from 1899-12-30, in universal time.

struct CertName {
    ZepString whole, common_name, unit, organization, locality, state, country, email, serial_number;

    static auto members(auto& self) {
        return std::tie(self.whole, self.common_name, self.unit, self.organization, self.locality, self.state,
                        self.country, self.email, self.serial_number);
    }
};

struct CertInfo {
    ZepString version, serial_number, signature_method, not_before, not_after, key_kind, key_bits;
    ZepString md5, sha1, sha256;
    CertName subject, issuer;

    static auto members(auto& self) {
        return std::tie(self.version, self.serial_number, self.signature_method, self.not_before,
                        self.not_after, self.key_kind, self.key_bits, self.md5, self.sha1, self.sha256,
                        self.subject, self.issuer);
    }
};

struct X509Certificate : ZepProxy<X509Certificate, "VlsSecurity::X509Certificate"> {
    void setCertificateData(const OctetSeq& data) const {
        return call<void, CertificateParsingException, CertificateEncodingException>(__func__, data);
    }
    void setCertificate(const X509Certificate& certificate) const {
        return call<void, CertificateParsingException, CertificateEncodingException>(__func__, certificate);
    }
    void checkCurrentValidity() const {
        return call<void, CertificateExpiredException, CertificateNotYetValidException>(__func__);
    }
    void checkValidity(Date date) const {
        return call<void, CertificateExpiredException, CertificateNotYetValidException>(__func__, date);
    }
    int32_t getVersion() const { return call<int32_t>(__func__); }
    OctetSeq getSerialNumber() const { return call<OctetSeq>(__func__); }
    ZepString getIssuerDN() const { return call<ZepString>(__func__); }
    ZepString getSubjectDN() const { return call<ZepString>(__func__); }
    Date getNotBefore() const { return call<Date>(__func__); }
    Date getNotAfter() const { return call<Date>(__func__); }
    OctetSeq getTBSCertificate() const { return call<OctetSeq, CertificateEncodingException>(__func__); }
    OctetSeq getSignature() const { return call<OctetSeq>(__func__); }
    ZepString getSigAlgName() const { return call<ZepString>(__func__); }
    ZepString getSigAlgOID() const { return call<ZepString>(__func__); }
    OctetSeq getSigAlgParams() const { return call<OctetSeq>(__func__); }
    OctetSeq getIssuerUniqueID() const { return call<OctetSeq>(__func__); }
    OctetSeq getSubjectUniqueID() const { return call<OctetSeq>(__func__); }
    BooleanSeq getKeyUsage() const { return call<BooleanSeq>(__func__); }
    int32_t getBasicConstraints() const { return call<int32_t>(__func__); }
    bool equals(const X509Certificate& other) const { return call<bool>(__func__, other); }
    int32_t hashCode() const { return call<int32_t>(__func__); }
    OctetSeq getEncoded() const { return call<OctetSeq, CertificateEncodingException>(__func__); }
    void verify(const X509Certificate& issuer) const {
        return call<void, CertificateExpiredException, CertificateNotYetValidException,
                    CertificateEncodingException, NoSuchAlgorithmException, InvalidKeyException,
                    SignatureException>(__func__, issuer);
    }
    ZepString toString() const { return call<ZepString>(__func__); }
    Digest getMD5Digest() const { return call<Digest>(__func__); }
    Digest getSHA1Digest() const { return call<Digest>(__func__); }
    OctetSeq getModulus() const { return call<OctetSeq>(__func__); }
    OctetSeq getPublicExponent() const { return call<OctetSeq>(__func__); }
    StringSeq getCriticalExtensionOIDs() const { return call<StringSeq, NoExtensionException>(__func__); }
    StringSeq getNonCriticalExtensionOIDs() const { return call<StringSeq, NoExtensionException>(__func__); }
    OctetSeq getExtensionValue(const char* oid) const {
        return call<OctetSeq, NoSuchExtensionException>(__func__, oid);
    }
    bool hasUnsupportedCriticalExtension() const { return call<bool>(__func__); }
    CertInfo getCertInfo() const { return call<CertInfo>(__func__); }
};
using X509CertificateChain = ZepSeq<X509Certificate>;

// Its base, the interface SessionInfo, has no operations.
struct SSLSessionInfo : ZepProxy<SSLSessionInfo, "VlsSecurity::SSLSessionInfo"> {
    X509Certificate getCertificate() const { return call<X509Certificate, NoCertificateException>(__func__); }
    X509CertificateChain getCertificateChain() const {
        return call<X509CertificateChain, NoCertificateException>(__func__);
    }
    X509Certificate getPeerCertificate() const {
        return call<X509Certificate, NoCertificateException>(__func__);
    }
    X509CertificateChain getPeerCertificateChain() const {
        return call<X509CertificateChain, NoCertificateException>(__func__);
    }
    ZepString getProperty(const char* property) const {
        return call<ZepString, InvalidPropertyException>(__func__, property);
    }
};

struct SSLServiceProvider : ZepProxy<SSLServiceProvider, "VlsSecurity::SSLServiceProvider"> {
    void setGlobalProperty(const char* property, const char* value) const {
        return call<void, InvalidPropertyException, InvalidValueException>(__func__, property, value);
    }
    StringSeq getGlobalProperty(const char* property) const {
        return call<StringSeq, InvalidPropertyException>(__func__, property);
    }
};

} // namespace VlsSecurity
