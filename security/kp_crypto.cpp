#include "security/kp_crypto.h"

#include "runtime/unbuilt.h"

namespace yul::crypto {

KpCrypto::KpCrypto() { unbuilt("KpCrypto"); }
KpCrypto::State::~State() = default;
void KpCrypto::generateRandom(size_t, void*) const { unbuilt("KpCrypto::generateRandom"); }
void KpCrypto::randomBytes(size_t, std::string&) const { unbuilt("KpCrypto::randomBytes"); }
uint32_t KpCrypto::randomUint32() const { unbuilt("KpCrypto::randomUint32"); }
void KpCrypto::md5(std::string_view, std::string&) const { unbuilt("KpCrypto::md5"); }
void KpCrypto::sha1(std::string_view, std::string&) const { unbuilt("KpCrypto::sha1"); }
void KpCrypto::sha256(std::string_view, std::string&) const { unbuilt("KpCrypto::sha256"); }
void KpCrypto::sha512(std::string_view, std::string&) const { unbuilt("KpCrypto::sha512"); }
void KpCrypto::generateAes256Key(std::string&) const { unbuilt("KpCrypto::generateAes256Key"); }
void KpCrypto::symEncrypt(std::string_view, std::string_view, std::string_view, bool, uint32_t,
                          uint32_t, std::string&) const {
  unbuilt("KpCrypto::symEncrypt");
}
void KpCrypto::symDecrypt(std::string_view, std::string_view, size_t, std::string_view, bool,
                          uint32_t, uint32_t, std::string&) const {
  unbuilt("KpCrypto::symDecrypt");
}
void KpCrypto::encrypt(std::string_view, std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::encrypt");
}
void KpCrypto::decrypt(std::string_view, std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::decrypt");
}
void KpCrypto::encryptAndMac(std::string_view, std::string_view, std::string_view, std::string_view,
                             std::string&, std::string&) const {
  unbuilt("KpCrypto::encryptAndMac");
}
void KpCrypto::decryptAndVerifyMac(std::string_view, std::string_view, std::string_view,
                                   std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::decryptAndVerifyMac");
}
void KpCrypto::encryptWithCounterIv(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::encryptWithCounterIv");
}
void KpCrypto::decryptWithCounterIv(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::decryptWithCounterIv");
}
void KpCrypto::encryptToBase64(std::string_view, std::string_view, std::string&, bool) const {
  unbuilt("KpCrypto::encryptToBase64");
}
void KpCrypto::decryptFromBase64(std::string_view, std::string_view, std::string&, bool) const {
  unbuilt("KpCrypto::decryptFromBase64");
}
void KpCrypto::hmacSha256(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::hmacSha256");
}
void KpCrypto::deriveKey(std::string_view, std::string_view, size_t, std::string&) const {
  unbuilt("KpCrypto::deriveKey");
}
void KpCrypto::ecdhSharedSecret(std::string_view, std::string_view, uint32_t, std::string&) const {
  unbuilt("KpCrypto::ecdhSharedSecret");
}
void KpCrypto::ecdhSecp521r1(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::ecdhSecp521r1");
}
void KpCrypto::ecdhSecp160r1(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::ecdhSecp160r1");
}
void KpCrypto::ecdhSha1Key(std::string_view, std::string&, std::string&) const {
  unbuilt("KpCrypto::ecdhSha1Key");
}
void KpCrypto::generateSpekeKeyPair(std::string_view, std::string&, std::string&) const {
  unbuilt("KpCrypto::generateSpekeKeyPair");
}
void KpCrypto::rsaPkcs1Encrypt(std::string_view, std::string_view, std::string&) const {
  unbuilt("KpCrypto::rsaPkcs1Encrypt");
}
bool KpCrypto::verifyPkcs1Signature(std::string_view, std::string_view, std::string_view) const {
  unbuilt("KpCrypto::verifyPkcs1Signature");
}
std::string sensitive(const KpCrypto&, std::string_view) { unbuilt("sensitive"); }

}  // namespace yul::crypto
