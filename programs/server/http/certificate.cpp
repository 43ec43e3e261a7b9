/*
 * Makes a P-256 key and a certificate for it in memory, writes the certificate to a file as PEM
 * and returns a TLS context that uses both; the key isn't written. A step that fails inside
 * check() throws, and the smart pointers then free what was made.
 */
#include "programs/server/http/certificate.h"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <stdexcept>

namespace server {

namespace {

// Serves pointers and OpenSSL's int results alike: null and 0 both mean failure.
template <class T>
T check(T result, const char* what) {
  if (!result) throw std::runtime_error(std::string("no test certificate: ") + what);
  return result;
}

void extend(X509* certificate, int kind, const char* value) {
  X509V3_CTX context;
  X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
  const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
      check(X509V3_EXT_conf_nid(nullptr, &context, kind, value), value), X509_EXTENSION_free);
  // OpenSSL adds a copy, at the end because of the -1, so the extension is still freed here.
  check(X509_add_ext(certificate, extension.get(), -1), value);
}

}  // namespace

std::unique_ptr<SSL_CTX, FreeTls> makeTlsServer(const std::filesystem::path& certificateFile) {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(check(EVP_EC_gen("P-256"), "key"),
                                                                EVP_PKEY_free);
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
  X509* const x509 = certificate.get();
  X509_set_version(x509, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(x509), 1);
  // Valid for an hour either way: made at 12:00, it holds from 11:00 to 13:00.
  X509_gmtime_adj(X509_getm_notBefore(x509), -3600);
  X509_gmtime_adj(X509_getm_notAfter(x509), 3600);
  X509_set_pubkey(x509, key.get());
  X509_NAME* const name = X509_get_subject_name(x509);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("test server"), -1, -1, 0);
  X509_set_issuer_name(x509, name);
  extend(x509, NID_basic_constraints, "critical,CA:TRUE");
  extend(x509, NID_subject_alt_name, "IP:127.0.0.1");
  // The signature covers the fields set above, so it has to come after them.
  check(X509_sign(x509, key.get(), EVP_sha256()), "signature");

  const std::unique_ptr<FILE, decltype(&fclose)> file(
      check(fopen(certificateFile.c_str(), "w"), certificateFile.c_str()), fclose);
  check(PEM_write_X509(file.get(), x509), certificateFile.c_str());

  std::unique_ptr<SSL_CTX, FreeTls> context(check(SSL_CTX_new(TLS_server_method()), "context"));
  // The context takes its own references, which lets the certificate and key be released on
  // return.
  check(SSL_CTX_use_certificate(context.get(), x509), "use");
  check(SSL_CTX_use_PrivateKey(context.get(), key.get()), "use of key");
  return context;
}

}  // namespace server
