#pragma once

#include <string>
#include <string_view>

#include "runtime/text/base64.h"
#include "store/people/invitation.h"

// What both sides of an invitation must do alike.
namespace kmx::invitation {

// Bound to a passphrase: two pairs give the same shared key only when that was the same. Both throw
// yul::crypto::crypto_error.
struct KeyPair {
  KeyPair(const yul::crypto::KpCrypto& crypto, std::string_view passphrase);
  std::string publicKey;
  std::string privateKey;  // followed by a digest of the passphrase
};
struct SharedKey {
  SharedKey(const yul::crypto::KpCrypto& crypto, std::string_view peersPublicKey,
            std::string_view privateKey);
  std::string encryptionKey;
  std::string confirm;  // proves to have it
  // Proves the passphrase to its last letter: to the keys, all that aren't of Latin-1 are alike.
  std::string answerProof;  // empty for a private key without the digest, as older versions made
};
constexpr std::size_t confirmSize = 20;

// What is kept of a greeting: mail programs append their own lines.
std::string firstLine(const std::string& greeting);

// How a payload is written in a link, or on a tag.
yul::string::base64::Variant base64For(data::Invitation::Method::type method);

}  // namespace kmx::invitation
