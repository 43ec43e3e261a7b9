#include "security/key_nego/key_nego.h"

#include <zlib.h>

#include <iomanip>
#include <optional>
#include <ostream>

#include "protocol/bits.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"
#include "security/key_nego/server_certificate.h"
#include "security/kp_crypto.h"
#include "security/secret.h"

namespace kmx::key_nego {

using yul::crypto::crypto_error;
using yul::string::Hex;
namespace bits = yul::bits;

namespace {

constexpr std::string_view negoHeader("NEGO\0\2", 6);
constexpr std::string_view serxHeader("SERX\0\2", 6);
constexpr std::string_view devyHeader("DEVY\0\2", 6);

enum Tag : std::uint8_t {
  end = 0,
  serialNumber = 17,
  shortTermPublicKey = 18,
  publicKeyTimestamp = 19,
  publicKeyExpiry = 20,
  clientBundle = 22,
  encryptionKey = 33,
  deviceAuthKey = 35,
  failure = 37,
  otherFailure = 48,
  packetIntegrity = 64,
};

void writeField(Tag tag, std::string_view value, std::string& out) {
  bits::TleWriter field(tag, out);
  out += value;
  field.finish();
}

std::string_view text(const std::uint8_t* begin, const std::uint8_t* end) {
  return {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(end - begin)};
}

template <class T>
void setOnce(std::optional<T>& field, T value, const char* name) {
  if (field) {
    throw invalid_message("Serx: Found duplicate TLE for " + std::string(name) + " field");
  }
  field = std::move(value);
}

}  // namespace

exception::exception() : std::runtime_error("kmx::key_nego::exception") {}

invalid_message::invalid_message(const std::string& text)
    : std::runtime_error("kmx::key_nego::invalid_message: " + text) {}

public_key_expired::public_key_expired(std::int64_t timestamp, std::int64_t expiry,
                                       std::int64_t now)
    : std::runtime_error(
          "kmx::key_nego::public_key_expired: timestamp=" + std::to_string(timestamp) +
          " expiry=" + std::to_string(expiry) + " now=" + std::to_string(now)) {}

void Nego::write(std::string& out) const {
  out += negoHeader;
  writeField(serialNumber, serverSerialNumber(), out);
  writeField(clientBundle, clientBundle_, out);
}

Serx::Serx(const std::uint8_t*& pos, const std::uint8_t* const end,
           const yul::crypto::KpCrypto& crypto, std::int64_t tolerance, std::int64_t now) {
  const std::uint8_t* const begin = pos;
  if (!text(begin, end).starts_with(serxHeader)) {
    throw invalid_message("Serx: Header is invalid");
  }

  const std::uint8_t* next = begin + serxHeader.size();
  std::optional<std::string> key;
  std::optional<std::int64_t> timestamp, expiry;
  const auto readSeconds = [&](const bits::TleView& field) {
    const std::uint8_t* value = field.begin;
    return static_cast<std::int64_t>(bits::read<std::uint64_t>(value, field.end) / 1000);
  };
  std::uint32_t signatureLength;
  const std::uint8_t* signedEnd;
  try {
    while (next == end || *next != Tag::end) {
      bits::TleView field;
      bits::readTle(field, next, end);
      switch (field.type) {
        case Tag::shortTermPublicKey:
          setOnce(key, std::string(text(field.begin, field.end)), "shortTermPublicKey");
          break;
        case Tag::publicKeyTimestamp:
          setOnce(timestamp, readSeconds(field), "publicKeyTimestamp");
          break;
        case Tag::publicKeyExpiry:
          setOnce(expiry, readSeconds(field), "publicKeyExpiry");
          break;
        case Tag::failure:
        case Tag::otherFailure:
          throw invalid_message("Serx: KeyNego failed: " +
                                std::string(text(field.begin, field.end)));
        case Tag::packetIntegrity:
          packetIntegrity_ = true;
          break;
      }
      next = field.end;
    }
    signedEnd = ++next;
    signatureLength = bits::readVarLength(next, end);
  } catch (const bits::exception& e) {
    throw invalid_message(std::string("Serx: ") + e.what() +
                          " at offset=" + std::to_string(next - begin));
  }

  const std::string_view signature = text(next, end);
  if (signature.size() != signatureLength) {
    throw invalid_message(
        "Serx: Can't extract serverSignature from buffer: Incorrect bytes available=" +
        std::to_string(signature.size()) + ", required=" + std::to_string(signatureLength));
  }

  std::string missing;
  if (!key || key->empty()) missing += " shortTermPublicKey";
  if (!timestamp) missing += " publicKeyTimestamp";
  if (!expiry) missing += " publicKeyExpiry";
  if (signature.empty()) missing += " serverSignature";
  if (!missing.empty()) throw invalid_message("Serx: Missing required field(s):" + missing);

  const std::int64_t earliest = *timestamp - tolerance, latest = *expiry + tolerance;
  if (now < earliest || now > latest) throw public_key_expired(earliest, latest, now);

  const std::string invalid = "Serx server signature is not valid: ";
  try {
    if (!crypto.verifyPkcs1Signature(signature, text(begin, signedEnd), serverCertificate())) {
      throw invalid_message(invalid + "it is another message's or another key's");
    }
  } catch (const crypto_error& e) {
    throw invalid_message(invalid + e.what());
  }
  shortTermPublicKey_ = std::move(*key);
  pos = end;
}

Devy::Devy(std::string_view encryption, std::string_view deviceAuth, bool integrity,
           std::string_view publicKey, const yul::crypto::KpCrypto& crypto)
    : packetIntegrity_(integrity) {
  constexpr std::size_t keyLength = 32;
  if (encryption.size() != keyLength) {
    throw invalid_message("Devy field encryptionkey must be 32 bytes in length");
  }
  if (deviceAuth.size() != keyLength) {
    throw invalid_message("Devy field deviceAuthKey must be 32 bytes in length");
  }
  yul::crypto::Secret payload;
  payload.reserve(82);
  payload += devyHeader;
  writeField(encryptionKey, encryption, payload);
  writeField(deviceAuthKey, deviceAuth, payload);
  writeField(Tag::packetIntegrity, std::string(1, integrity), payload);
  payload += '\0';
  // Without the inversion that usually ends it.
  crc_ = ~static_cast<std::uint32_t>(
      crc32(0, reinterpret_cast<const Bytef*>(payload.data()), payload.size()));
  bits::write(crc_, payload);
  try {
    crypto.rsaPkcs1Encrypt(publicKey, payload, encrypted_);
  } catch (const crypto_error& e) {
    throw invalid_message(std::string("Could not encrypt Devy: ") + e.what());
  }
}

std::ostream& operator<<(std::ostream& out, const Nego& nego) {
  const std::string_view serial = serverSerialNumber();
  return out << "Nego {\n  serialNumber: " << Hex{serial.data(), serial.size()}
             << "\n  clientBundle: " << nego.clientBundle_ << "\n}";
}

std::ostream& operator<<(std::ostream& out, const Serx& serx) {
  const std::string& key = serx.shortTermPublicKey();
  return out << "Serx {\n  shortTermPublicKey: " << Hex{key.data(), key.size()}
             << "\n  packetIntegrity: " << (serx.packetIntegrity() ? "true" : "false") << "\n}";
}

std::ostream& operator<<(std::ostream& out, const Devy& devy) {
  const auto crc = bits::toBytes(devy.crc_, true);
  return out << "Devy {\n  encryptionKey: *sensitive*\n  deviceAuthKey: *sensitive*"
             << "\n  packetIntegrity: " << (devy.packetIntegrity_ ? "true" : "false")
             << "\n  crc32: " << Hex{crc.data(), crc.size()} << "\n}";
}

}  // namespace kmx::key_nego
