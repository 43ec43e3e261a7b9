#include "programs/server/services/messaging/key_nego_server.h"

#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <stdexcept>

#include "protocol/bits.h"

namespace server {

namespace {

// Of security/key_nego/development_certificate.der. It protects nobody.
constexpr char certificateKey[] =
    "-----BEGIN PRIVATE KEY-----\n"
    "MIIEvQIBADANBgkqhkiG9w0BAQEFAASCBKcwggSjAgEAAoIBAQCPxJ8I3VOAQ1g/\n"
    "h5QVtpLgkJRly8R3RJ/shkYUtKh8dE/uL165QzR4I8HCDUkRJ0Q374AHPiq4J1sr\n"
    "b7xa1DxrKroXhVkLdMguXrG66e73BdHzmd8HD0pJvDouPPQHvNbqVnRsiSWqep2C\n"
    "2jlkZT0926W9QhbbPyplNd8m0nemsq/96fQg+q3eoOhfdBbYFVanlVe+/HPsXgyp\n"
    "DcBvzWuwUA7onvfv8P4Mxmc8uwGM5vgHu7CZTx3M/O5G9jKYnoDv0IKJg2GZG/o+\n"
    "jt2wDtlqEFelQJTiZo4Y1q0g9R/bslThiK0arEWM4mXlVQ2wqJbOSJuc2jm00jJu\n"
    "/rFco0j/AgMBAAECggEABtm80EHSRZrakiW7jIX8yAmWS1F4hPcL/cvE0XNtpzHY\n"
    "UIZeUkqdre8vlOJoLb08FsQ+oARk1GM/s2P+ytSGen7N4Oq1ka0DZZOVOXhbLtcj\n"
    "/XfCtQXpVCEizpWQn+vDe+VvD8WV5LffWImzJrxc54fXWnDTQP2TX2uVPLbWWmbi\n"
    "tjAhc/ZSmjGQqyAGdIAwKDMLvLPY2yHj8PXoVam3yzrye9N8nmJ0yyQEsUc7oy9N\n"
    "ozO7Ik3MlJRixcfWHM3fZdtlw4MwuhmB3KztL8lhUvWOCFdEL8+TpBXgdM3VCz6W\n"
    "dz2ysCj/mvRfE+kBJQ+lXzOT/6cRi8O+5/s4M755xQKBgQDCBrBMOafLXIpOUdSm\n"
    "D54+k21ZxQu7basMlAhiI/faImc1Khr4ULyma0ALrP0R1IY7ocuHqGI3l+mX960g\n"
    "q9jrgD/GeUrS8PQuOl2sY3HKoKxl+YYqzQdlUFCz/+cmiQuQYbWy6m10M5YX+UGX\n"
    "0RbGDfyUrbUz1o5eF+9JGkFoHQKBgQC9sGIBFjggsy2+hG6vYkhzMQlTBUYGxVRT\n"
    "H4pBhD5hJrjSaYWPg/RmQYEf9CRxEqAlWv3IEac9+TU4J+n41BWXGPW/XQz3iT6h\n"
    "cRahNR8lW22sMLmJpuLmaOVZi9/D3h/NhGNDKNMpEWEDuUVdvUsIr37ulO/wt9y6\n"
    "xaL6VNOCywKBgG/I5r2j4hZ6JHznDHr4OJWY3sF/kzjTAF9o0kOosV2NwKSSs6Mo\n"
    "8Od4lxei/NLO/N9SYi6wRpX9Aeo6Ghbeq0VTSGsS6pcJl8Uif2GYkbDKTUkbL79t\n"
    "DLvEQBrUbtp2zqDKiqKgCZuPNQRu6OmM33AQEtueEO3iyXdQlt4pMFHJAoGAXcZn\n"
    "/N+OKeRKtgfkbEHrTT8tu+Q8hTZihKFwCQmmiQLKlgLiq1txpGe3vSNGLLwnfbAp\n"
    "DBJmGoYr4DIjQgcfEU6eltcahPlNhCRTKqkHV8GGS3zfDIT7YSr0TzuOCNez4zcS\n"
    "l24ETiYwTtX1y+y7vnR8DNiGcfuDXLY95wGuetcCgYEArSIOAi/pPQQv/djpEwRk\n"
    "tWO3BeXj+cTYu/88zqBfZ4YGdGetMP37wfkpXubOA1IgL+Z0dHcvfTOTrz/ZqrLw\n"
    "FzK5UiYWHaH5MDvfGaRjhQmW+TaIiqHZ8Og0wACrRruYNtre4yy40QVZTGt7aRiR\n"
    "NwPPD5aZYRbEO6PR2mioKvM=\n"
    "-----END PRIVATE KEY-----\n";

void check(bool success, const char* what) {
  if (!success) throw std::runtime_error(std::string("key negotiation server: ") + what);
}

const unsigned char* bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string field(std::uint8_t tag, std::string_view value) {
  std::string out;
  yul::bits::TleWriter writer(tag, out);
  out += value;
  writer.finish();
  return out;
}

}  // namespace

KeyNegoServer::KeyNegoServer() : shortTermKey_(EVP_RSA_gen(2048)) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new_mem_buf(certificateKey, -1),
                                                       BIO_free);
  certificateKey_.reset(PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, nullptr));
  check(shortTermKey_ && certificateKey_, "no keys");
}

std::string KeyNegoServer::keyField() const {
  std::string key(i2d_PUBKEY(shortTermKey_.get(), nullptr), '\0');
  unsigned char* out = bytes(key);
  i2d_PUBKEY(shortTermKey_.get(), &out);
  return field(18, key);
}

std::string KeyNegoServer::timeField(std::uint8_t tag, std::uint64_t seconds) {
  std::string value;
  yul::bits::write(seconds * 1000, value);
  return field(tag, value);
}

std::string KeyNegoServer::serx(const std::string& fields) const {
  std::string message = std::string("SERX\0\2", 6) + fields + '\0';
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signing(EVP_MD_CTX_new(),
                                                                        EVP_MD_CTX_free);
  std::string signature(EVP_PKEY_get_size(certificateKey_.get()), '\0');
  std::size_t size = signature.size();
  check(EVP_DigestSignInit(signing.get(), nullptr, EVP_sha256(), nullptr, certificateKey_.get()) &&
            EVP_DigestSign(signing.get(), bytes(signature), &size, bytes(message), message.size()),
        "can't sign");
  yul::bits::writeVarint64(size, message);
  return message + signature;
}

std::string KeyNegoServer::serx(std::int64_t now) const {
  return serx(keyField() + timeField(19, now - 3600) + timeField(20, now + 3600));
}

std::string KeyNegoServer::decrypt(std::string_view devy) const {
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
      EVP_PKEY_CTX_new(shortTermKey_.get(), nullptr), EVP_PKEY_CTX_free);
  std::string payload(devy.size(), '\0');
  std::size_t size = payload.size();
  check(EVP_PKEY_decrypt_init(context.get()) == 1 &&
            EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
            EVP_PKEY_decrypt(context.get(), bytes(payload), &size, bytes(devy), devy.size()) == 1,
        "can't decrypt");
  payload.resize(size);
  return payload;
}

}  // namespace server
