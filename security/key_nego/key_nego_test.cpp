/*
 * Checks the key negotiation messages against a test server: the bytes that Nego and Devy write,
 * what Serx accepts, and the texts of its errors. The server builds and signs a Serx from loose
 * fields, so that a single fault can be put into an otherwise good message. From there, read gives
 * the parsed Serx and fault the error text. The second test carries the exchange on, encrypting a
 * Devy to the key that the Serx brought and letting the same server decrypt it.
 */
#include "security/key_nego/key_nego.h"

#include <gmock/gmock.h>

#include <sstream>

#include "programs/server/services/messaging/key_nego_server.h"
#include "runtime/text/hex.h"
#include "testing/master_db.h"

namespace kmx::key_nego {
namespace {

using namespace testing;
using testing_support::crypto;

// Fixed, so that the times in the text of public_key_expired can be compared digit by digit.
constexpr std::int64_t now = 1'700'000'000;

// Made at first use and shared by the tests, because a Devy must be decrypted by the server whose
// Serx supplied the key.
const server::KeyNegoServer& peer() {
  static const server::KeyNegoServer one;
  return one;
}

template <class T>
std::string print(const T& value) {
  std::ostringstream out;
  out << value;
  return out.str();
}

std::string hex(std::string_view bytes) {
  std::string digits;
  yul::string::hex::encode(digits, bytes);
  return digits;
}

// Also demands that a good message is used up to its last byte. With a tolerance of 0 the clock
// must lie within the key's own times, both ends included.
Serx read(const std::string& message, std::int64_t tolerance = 0) {
  const auto* pos = reinterpret_cast<const std::uint8_t*>(message.data());
  const std::uint8_t* const end = pos + message.size();
  const Serx serx(pos, end, crypto(), tolerance, now);
  EXPECT_EQ(pos, end);
  return serx;
}

// What is wrong with the message, or nothing.
std::string fault(const std::string& message, std::int64_t tolerance = 0) {
  try {
    read(message, tolerance);
    return "";
  } catch (const exception& e) {
    // Cuts off the 15 characters of the namespace: "kmx::key_nego::invalid_message: x" becomes
    // "invalid_message: x". Exceptions of other types aren't caught, and fail the test.
    return std::string(e.what()).substr(std::string_view("kmx::key_nego::").size());
  }
}

TEST(KeyNego, NamesTheCertificate) {
  std::string message;
  Nego("").write(message);
  // After the header come tag 11, length 04 and the serial number, then tag 16 with length 00 for
  // the empty bundle. The serial number is that of the certificate in the build, so another
  // certificate changes this result.
  EXPECT_EQ(hex(message),
            "4e45474f00021104"
            "4b4d5831"
            "1600");
  EXPECT_EQ(print(Nego("bundle")), "Nego {\n  serialNumber: 4b4d5831\n  clientBundle: bundle\n}");
}

TEST(KeyNego, GivesTheServerTwoKeys) {
  const Serx serx = read(peer().serx(now));
  EXPECT_FALSE(serx.packetIntegrity());

  const std::string key(32, 'k'), other(32, 'o');
  const Devy devy(key, other, true, serx.shortTermPublicKey(), crypto());
  std::string message;
  devy.write(message);
  // The plain text has 8 + 32 + 2 + 32 + 4 + 4 = 82 bytes, the encrypted one 256. Literals that
  // contain a zero byte are given their length, since they would otherwise end at it.
  EXPECT_EQ(message.size(), 256);
  // The CRC was computed by Python's binascii.
  EXPECT_EQ(peer().decrypt(message), std::string("DEVY\0\2\x21\x20", 8) + key + "\x23\x20" + other +
                                         std::string("\x40\1\1\0", 4) + "\x1d\xe6\x4d\x03");
  EXPECT_EQ(print(devy),
            "Devy {\n  encryptionKey: *sensitive*\n  deviceAuthKey: *sensitive*\n"
            "  packetIntegrity: true\n  crc32: 1de64d03\n}");

  // One key at a time has 31 bytes, so that the length check of each is seen on its own.
  EXPECT_THROW(Devy(key.substr(1), other, false, serx.shortTermPublicKey(), crypto()),
               invalid_message);
  EXPECT_THROW(Devy(key, other.substr(1), false, serx.shortTermPublicKey(), crypto()),
               invalid_message);
  EXPECT_THROW(Devy(key, other, false, "no key", crypto()), invalid_message);
}

TEST(KeyNego, ChecksTheServersAnswer) {
  const auto from = [](std::int64_t seconds) {
    return server::KeyNegoServer::timeField(19, now + seconds);
  };
  const auto until = [](std::int64_t seconds) {
    return server::KeyNegoServer::timeField(20, now + seconds);
  };
  const std::string key = peer().keyField();
  const std::string sound = peer().serx(key + from(0) + until(0));
  const auto changed = [&](std::size_t at) {
    std::string message = sound;
    message[at] ^= 1;
    return message;
  };

  // The order of the fields is free, the unknown tag 7f is passed over, and tag 40 turns packet
  // integrity on even with length 0.
  EXPECT_TRUE(read(peer().serx(until(0) + std::string("\x40\0\x7f\1x", 5) + key + from(0)))
                  .packetIntegrity());
  // At a tolerance of 10, a key that starts in 10 seconds or ended 10 seconds ago still passes;
  // the table below has the same fields refused at 0.
  EXPECT_EQ(fault(peer().serx(key + from(10) + until(20)), 10), "");
  EXPECT_EQ(fault(peer().serx(key + from(-20) + until(-10)), 10), "");

  const std::string invalid = "invalid_message: ", signature = invalid + "Serx server signature is";
  // The literal with tag 13 is split after \7, because \71 would be read as one character. Its 7
  // bytes are too few for a time.
  const struct {
    std::string message, fault;
  } cases[] = {
      {"SERX", invalid + "Serx: Header is invalid"},
      {changed(5), invalid + "Serx: Header is invalid"},
      {peer().serx(from(0) + from(0)),
       invalid + "Serx: Found duplicate TLE for publicKeyTimestamp field"},
      {peer().serx(until(0) + until(0)),
       invalid + "Serx: Found duplicate TLE for publicKeyExpiry field"},
      {peer().serx(key + key), invalid + "Serx: Found duplicate TLE for shortTermPublicKey field"},
      {peer().serx(std::string("\x30\4full!")), invalid + "Serx: KeyNego failed: full"},
      {peer().serx(std::string("\x13\7"
                               "1234567",
                               9)),
       invalid + "Serx: yul::bits::underflow_error"},
      {sound.substr(0, 20), invalid + "Serx: yul::bits::invalid_tle"},
      {sound.substr(0, 6), invalid + "Serx: yul::bits::invalid_tle"},
      {sound + "x", invalid + "Serx: Can't extract serverSignature from buffer: Incorrect bytes "
                              "available=257, required=256"},
      {peer().serx(key),
       invalid + "Serx: Missing required field(s): publicKeyTimestamp publicKeyExpiry"},
      {std::string("SERX\0\2\0\0", 8),
       invalid + "Serx: Missing required field(s): shortTermPublicKey publicKeyTimestamp "
                 "publicKeyExpiry serverSignature"},
      {peer().serx(key + from(10) + until(20)),
       "public_key_expired: timestamp=1700000010 expiry=1700000020 now=1700000000"},
      {peer().serx(key + from(-20) + until(-10)), "public_key_expired"},
      {changed(100), signature},
      {changed(sound.size() - 1), signature},
  };
  // An empty expected text would match every result here, which is why good messages are compared
  // with EXPECT_EQ above.
  for (const auto& test : cases) EXPECT_THAT(fault(test.message), StartsWith(test.fault));
}

}  // namespace
}  // namespace kmx::key_nego
