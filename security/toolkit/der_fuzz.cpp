/*
 * Feeds arbitrary bytes to the certificate decoder and the RSA public key decoder, and aborts when
 * a returned range leaves its input. Key info found in a certificate goes on to the key decoder;
 * input that is no certificate goes there whole.
 */
#include <cstdlib>

#include "security/toolkit/context.h"
#include "security/toolkit/der.h"

// Certificates and public keys come from others: whatever the bytes are, what is found lies within.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static qe::Context* const ctx = [] {
    qe::Context* created = nullptr;
    qe_GlobalCtxCreateDefault(&created);
    return created;
  }();
  const auto check = [](const uint8_t* part, uint32_t length, const uint8_t* whole, size_t room) {
    // `length` is compared with `room` before the subtraction, so `room - length` can't wrap below
    // zero.
    if (part && (part < whole || length > room || part - whole > ptrdiff_t(room - length))) abort();
  };
  const auto length = static_cast<uint32_t>(size);
  const uint8_t* info = data;
  uint32_t infoLength = length;
  qe::Certificate* certificate = nullptr;
  if (!qe_X509CertDecode(data, length, qe::CertificateBytes::refer, &certificate, ctx)) {
    qe_X509CertPublicKeyInfoGet(certificate, &info, &infoLength);
    qe_X509CertDestroy(&certificate, ctx);
    check(info, infoLength, data, size);
  }
  const uint8_t *e, *n;
  uint32_t eLength, nLength;
  if (!qe_X509RSAPublicKeyDecode(info, infoLength, &e, &eLength, &n, &nLength, ctx)) {
    check(e, eLength, info, infoLength);
    check(n, nLength, info, infoLength);
  }
  return 0;
}
