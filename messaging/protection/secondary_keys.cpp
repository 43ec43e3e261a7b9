/*
 * Makes a random key for two users whose protection is on and returns it twice: plain for the
 * caller and sealed for the other user. Sealing and opening mirror each other. Both look up the
 * names of the pair's stored keys, then build one prefix from creator, reader, nonce and counter,
 * which goes into encryption and signature alike. Opening verifies before it decrypts, and a
 * crypto error on either side becomes a result code.
 */
#include "messaging/protection/secondary_keys.h"

#include "protocol/protection/key_exchange.h"
#include "runtime/log/log.h"
#include "security/key_store/key_store_manager.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "security/secret.h"
#include "security/shared_values.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/profile/profile.h"

namespace kmx::core {

using data::Pin;
using yul::crypto::crypto_error;
using yul::crypto::shared::secondaryKeyLabel;
using yul::yul_im::SecondaryKey;
using Result = SecondaryKeyResult;

namespace {

constexpr std::uint32_t maxKeySize = 8192;
constexpr std::size_t nonceSize = 8;

// Both sides pass the creator's pin first and the reader's second, whichever of them is the local
// user. Otherwise they would work on different prefixes and the signature would not hold.
yul::crypto::Prefix prefixOf(const Pin& creator, const Pin& reader, std::string_view nonce,
                             std::uint32_t counter) {
  constexpr unsigned usage = 3;
  return makeUserPrefix(creator, reader, usage, nonce, counter, yul::crypto::PrefixFlags::Both);
}

}  // namespace

Result::type SecondaryKeys::generateSecondaryKey(const Pin& reader, std::uint32_t size,
                                                 std::string& encrypted, std::string& key) {
  encrypted.clear();
  key.clear();
  KeyNames names;
  if (const auto found = prv_lookupProtectionKeys(reader, names); found != Result::Success) {
    return found;
  }
  // Both bounds are allowed themselves. The user is looked up first, so an unknown reader is
  // reported ahead of a bad size.
  if (size < 1 || size > maxKeySize) {
    YUL_LOG(3) << owner_ << ": Refusing to generate secondary key with size=" << size;
    return Result::GeneralFailure;
  }
  // Names the step under way, so that the one handler below can log which of them threw.
  const char* failure = ": Could not generate secondary key and nonce: ";
  try {
    yul::crypto::Secret random;
    // One draw serves both: for size 30 it takes 38 bytes, the first 30 for the key and the last 8
    // for the nonce.
    core_.crypto.randomBytes(size + nonceSize, random);
    const auto plain = std::string_view(random).substr(0, size);
    const auto nonce = random.substr(size);

    failure = ": Could not encrypt secondary key: ";
    const auto counter = core_.ids.next();
    const auto prefix = prefixOf(core_.profile.pin(), reader, nonce, counter);
    auto& keys = core_.db.keyStore();
    std::string payload, s, r;
    keys.encryptWithSecret(plain, prefix, nonce, secondaryKeyLabel, names.sharedSecret, payload);
    keys.sign(prefix, payload, s, r);
    // Nonce and counter travel beside the payload because the reader needs both to rebuild the
    // prefix.
    SecondaryKey(yul::yul_im::ProtectionVersion::Version1, nonce, counter,
                 std::make_unique<yul::yul_im::ProtectionSignature>(s, r), payload)
        .write(encrypted);
    // Set last, so that an error in any step above leaves the plain key empty.
    key = plain;
    return Result::Success;
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << failure << error.what();
    return Result::GeneralFailure;
  }
}

Result::type SecondaryKeys::decryptSecondaryKey(const Pin& creator, std::string_view encrypted,
                                                std::string& key) {
  key.clear();
  KeyNames names;
  if (const auto found = prv_lookupProtectionKeys(creator, names); found != Result::Success) {
    return found;
  }
  const char* failure = ": Secondary key failed verification";
  try {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(encrypted.data());
    const SecondaryKey sealed(pos, pos + encrypted.size());
    const auto prefix = prefixOf(creator, core_.profile.pin(), sealed.nonce, sealed.counter);
    auto& keys = core_.db.keyStore();
    // A payload whose signature doesn't hold for the creator's signing key is never decrypted.
    if (keys.verify(sealed.signature->sValue, sealed.signature->rValue, prefix, sealed.payload,
                    names.signingKey)) {
      failure = ": Secondary key failed decryption";
      keys.decryptWithSecret(sealed.payload, prefix, sealed.nonce, secondaryKeyLabel,
                             names.sharedSecret, key);
      return Result::Success;
    }
    YUL_LOG(4) << owner_ << failure;
  } catch (const crypto_error& error) {
    YUL_LOG(4) << owner_ << failure << ": " << error.what();
  } catch (const yul::yul_im::invalid_message& error) {
    YUL_LOG(4) << owner_ << ": Secondary key structure invalid: " << error.what();
  }
  key.clear();
  return Result::InvalidKey;
}

// The try covers the whole body. A user who isn't there arrives as an exception, and the names are
// filled in only on success.
Result::type SecondaryKeys::prv_lookupProtectionKeys(const Pin& pin, KeyNames& names) const try {
  const auto user = data::User::find(core_.db, {.pin = pin});
  if (!user.protectionEnabled) return Result::NoProtection;
  names = {user.sharedKeyName(), user.signingKeyName()};
  return Result::Success;
} catch (const data::not_found&) {
  return Result::NoSuchUser;
} catch (const yul::db::db_error& error) {
  YUL_LOG(3) << owner_ << ": Failed to lookup user for pin=" << pin << ": " << error.what();
  return Result::GeneralFailure;
}

}  // namespace kmx::core
