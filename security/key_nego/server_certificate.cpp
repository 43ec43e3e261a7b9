/*
 * Builds the server's certificate into the program as a byte array and gives out views of the
 * whole and of its serial number. The views point into static data, so they stay valid while the
 * program runs.
 */
#include "security/key_nego/server_certificate.h"

#include <cstdint>
#include <iterator>

namespace kmx::key_nego {

namespace {

constexpr std::uint8_t certificate[] = {
#include "server_certificate.inc"
};

// A certificate begins with two sequences whose lengths take two bytes, its version and its serial
// number.
constexpr std::size_t serialAt = 15, serialLength = 4;
// Compares the fixed bytes before the serial number and skips the sequence lengths, which vary: 4
// + 4 + 5 + 2 = 15 bytes, hence serialAt.
constexpr bool fits() {
  constexpr int any = -1;
  constexpr int start[serialAt] = {0x30, 0x82, any, any, 0x30, 0x82, any,         any,
                                   0xA0, 3,    2,   1,   2,    2,    serialLength};
  for (std::size_t i = 0; i < serialAt; ++i) {
    if (start[i] != any && start[i] != certificate[i]) return false;
  }
  return true;
}
static_assert(std::size(certificate) > 256 && fits(),
              "KMX_SERVER_CERTIFICATE: no X.509 certificate with a serial number of 4 bytes");

std::string_view text(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

std::string_view serverCertificate() { return text(certificate, std::size(certificate)); }

std::string_view serverSerialNumber() { return text(certificate + serialAt, serialLength); }

}  // namespace kmx::key_nego
