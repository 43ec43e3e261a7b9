#pragma once

#include <cstdint>
#include <iosfwd>
#include <stdexcept>
#include <string>
#include <string_view>

namespace yul::crypto {
class KpCrypto;
}

// How the client gives the server two new keys that nobody else can read: its Nego names the server
// certificate that it trusts, the server's Serx brings a key signed with that certificate, and the
// client's Devy is encrypted to it. Strings hold bytes.
namespace kmx::key_nego {

class exception : public virtual std::runtime_error {
 public:
  exception();
};

class invalid_message : public virtual exception {
 public:
  explicit invalid_message(const std::string& text);
};

// The clock is out of the time in which the server's key is valid.
class public_key_expired : public virtual exception {
 public:
  public_key_expired(std::int64_t timestamp, std::int64_t expiry, std::int64_t now);
};

class Nego {
 public:
  explicit Nego(std::string clientBundle) : clientBundle_(std::move(clientBundle)) {}

  void write(std::string& out) const;  // appends

 private:
  friend std::ostream& operator<<(std::ostream& out, const Nego&);

  std::string clientBundle_;
};

class Serx {
 public:
  // Reads the message from pos to the end, and moves pos there. Throws invalid_message for one that
  // isn't whole or not signed by the server, and public_key_expired. Times are in seconds.
  Serx(const std::uint8_t*& pos, const std::uint8_t* end, const yul::crypto::KpCrypto& crypto,
       std::int64_t tolerance, std::int64_t now);

  const std::string& shortTermPublicKey() const { return shortTermPublicKey_; }
  bool packetIntegrity() const { return packetIntegrity_; }

 private:
  std::string shortTermPublicKey_;  // DER SubjectPublicKeyInfo
  bool packetIntegrity_ = false;
};

class Devy {
 public:
  // Each key has 32 bytes. Throws invalid_message.
  Devy(std::string_view encryptionKey, std::string_view deviceAuthKey, bool packetIntegrity,
       std::string_view shortTermPublicKey, const yul::crypto::KpCrypto& crypto);

  void write(std::string& out) const { out += encrypted_; }

 private:
  friend std::ostream& operator<<(std::ostream& out, const Devy&);

  bool packetIntegrity_;
  std::uint32_t crc_;
  std::string encrypted_;
};

// For the log: several lines, no secrets.
std::ostream& operator<<(std::ostream& out, const Nego&);
std::ostream& operator<<(std::ostream& out, const Serx&);
std::ostream& operator<<(std::ostream& out, const Devy&);

}  // namespace kmx::key_nego
