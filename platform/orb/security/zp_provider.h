// The process's SSL properties, and the questions that a handshake puts to the application's callback
// component. docs/application-server.md tells users what the properties mean.
#pragma once

#include "orb/zp_object.h"

namespace zp {

Object ssl_service_provider();

enum class SslProperty { UserData, Callback, TrustFiles, CertificateFiles, CertificateLabel, Pin };
std::vector<std::string> ssl_property(SslProperty property);
// It differs when other issuers are trusted, or another certificate is shown. Without such settings it is
// empty.
std::string ssl_identity();

// Each fails when there is no component, or when it doesn't know the operation or raises an exception.
bool ask_trust(const Object& session, ZepDistrust reason);
std::string ask_label(const Object& session, const std::vector<std::string>& labels);
std::string ask_pin(const Object& session);

UserException security_exception(std::string_view name, std::vector<std::string> members);
void put_strings(CdrWriter& out, const std::vector<std::string>& texts);

} // namespace zp
