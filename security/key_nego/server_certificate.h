#pragma once

#include <string_view>

// The certificate by which the client knows its server. Each deployment has its own; the build
// takes it from KMX_SERVER_CERTIFICATE.
namespace kmx::key_nego {

std::string_view serverCertificate();   // DER
std::string_view serverSerialNumber();  // its 4 bytes

}  // namespace kmx::key_nego
