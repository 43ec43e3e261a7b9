/*
 * Derives the keys of an invitation from a passphrase, and from both sides' keys the shared key
 * with its proofs; it also trims greetings and picks the base64 alphabet.
 */
#include "messaging/invitations/rules.h"

#include <algorithm>

#include "runtime/text/utf.h"
#include "security/kp_crypto.h"
#include "security/secret.h"

namespace kmx::invitation {

namespace {
constexpr std::size_t privateKeySize = 21;
}

KeyPair::KeyPair(const yul::crypto::KpCrypto& crypto, std::string_view passphrase) {
  std::string latin1;
  yul::string::iso8859::fromUtf8(latin1, passphrase);
  crypto.ecdhSha1Key(latin1, publicKey, privateKey);
  crypto.sha256(passphrase, privateKey);
}

SharedKey::SharedKey(const yul::crypto::KpCrypto& crypto, std::string_view peersPublicKey,
                     std::string_view privateKey) {
  yul::crypto::Secret secret;
  crypto.ecdhSecp160r1(peersPublicKey, privateKey.substr(0, privateKeySize), secret);
  crypto.sha1(secret, confirm);
  // The last 16 bytes: of a 20-byte secret the first 4 are left out, and a shorter one is taken
  // whole.
  encryptionKey = secret.substr(secret.size() - std::min<std::size_t>(secret.size(), 16));
  if (privateKey.size() > privateKeySize) {
    crypto.hmacSha256(encryptionKey, privateKey.substr(privateKeySize), answerProof);
  }
}

std::string firstLine(const std::string& greeting) {
  // npos is the largest value, so min picks whichever mark exists, and without one the whole
  // greeting stays. "hi\r\nbye" gives "hi".
  return greeting.substr(0,
                         std::min(greeting.find_first_of("\r\n"), greeting.find("\u200B\u200B")));
}

yul::string::base64::Variant base64For(data::Invitation::Method::type method) {
  namespace base64 = yul::string::base64;
  return method == data::Invitation::Method::Email ? base64::url : base64::standard;
}

}  // namespace kmx::invitation
