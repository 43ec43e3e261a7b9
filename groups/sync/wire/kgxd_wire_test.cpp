/*
 * Pins down the bytes of datums and envelopes. The datum tests write each kind, read it back and
 * write it again, then feed in broken elements to see how far the damage goes. The envelope tests
 * compare whole messages with bytes put together by hand, using signers that return something
 * recognizable, so that what was signed can be checked too.
 */
#include <gmock/gmock.h>

#include "groups/common/errors.h"
#include "groups/sync/wire/kgxd_message.h"
#include "testing/hex.h"
#include "testing/master_db.h"

using testing_support::crypto;
using testing_support::fromHex;
using testing_support::toHex;

namespace kgx::msg::kgxd {
namespace {

using database::Record;
using utils::DataBuffer;

const Pin sender("2a000001");

std::string bytesOf(const std::vector<Datum>& datums) {
  DataBuffer out;
  for (const auto& datum : datums) serialize(datum, out);
  return out.bytes();
}

std::string bytesOf(const OutgoingKgxdMessage& message) {
  DataBuffer out;
  message.serialize(out);
  return out.bytes();
}

// Covers writing, the estimate, the flags and reading with the same bytes. The datums that were
// read are compared by writing them again.
TEST(KgxdDatums, AreWrittenAndReadAsPeersDo) {
  Record full("k", "v"), deletion("k");
  full.time = deletion.time = 7;
  full.pinAuthor = deletion.pinAuthor = Pin("b");
  full.pinCreator = deletion.pinCreator = Pin("c");
  full.creatorRegistrationId = 1001;
  full.expiry = 9;
  full.state = Record::State::Recalled;
  // Name, author, creator, time and key, 30 bytes together. The deletion ends there, hence its 14
  // 1e; the full record adds 32 01 76 and has 14 21.
  const std::string head = "2103494d3a 34040000000b 36040000000c 35080000000000000007 31016b";
  const std::tuple<Datum, std::string, std::uint32_t> cases[] = {
      {PingMessage{}, "1200", 0},
      {AllDeliveredMessage{7}, "200a 1308 0000000000000007", 0},
      {HelloMessage{"~A"}, "2006 1104 21027e41", 0},
      {CreateTableMessage{"Cal:", 7}, "2012 1410 210443616c3a 35080000000000000007", 8},
      {MembersRequest{{{1001, Pin("b")}}}, "380e 010c 00000000000003e9 0000000b", 0},
      {RecordMessage{"IM:", deletion}, "2020 141e" + head, 0},
      {RecordMessage{"IM:", full},
       "2219 1517 370800000000000003e9 39080000000000000009 3a0102 2023 1421" + head + "320176", 1},
  };
  for (const auto& [datum, hex, subType] : cases) {
    const std::string bytes = fromHex(hex);
    EXPECT_EQ(toHex(bytesOf({datum})), toHex(bytes));
    // Filling messages by the estimate needs it to be no less than the real size, at least for
    // short datums like these.
    EXPECT_GE(serializedSize(datum), bytes.size()) << hex;
    EXPECT_EQ(appSubType(datum), subType) << hex;
    EXPECT_EQ(toHex(bytesOf(readDatums(DataBuffer(bytes), sender, 1))), toHex(bytes));
  }
}

TEST(KgxdDatums, WhatIsMalformedCostsItsElementOrTheMessage) {
  const std::string record = "210154 35080000000000000007 31016b";
  // In turn: an unknown tag, an extension without data, empty data, a hello without a name, a
  // wrong tag in place of the value, two values, and an inner length past the end. The ping behind
  // each one has to survive.
  for (const std::string& skipped : std::vector<std::string>{
           "7f02 0000", "2202 1500", "2000", "2004 1102 2200", "2015 1413" + record + "340100",
           "2018 1416" + record + "320176 320176", "2007 14 8fffffff7f 00"}) {
    const auto datums = readDatums(DataBuffer(fromHex(skipped + "1200")), sender, 1);
    EXPECT_EQ(toHex(bytesOf(datums)), "12 00") << skipped;
  }
  // Here the outer structure is broken: a length past the end or missing, or a member entry of a
  // single byte. Nothing after such a place can be found reliably, so it throws.
  for (const char* broken : {"1201", "12", "7f 8ffffffff9", "2200 20 8ffffffff9", "3803 010100"})
    EXPECT_THROW(readDatums(DataBuffer(fromHex(broken)), sender, 1), utils::io_error) << broken;

  // The record names neither author nor creator, so both have to come from the sender, and the
  // time of receipt from the argument.
  const auto anonymous = readDatums(DataBuffer(fromHex("2012 1410" + record)), sender, 5);
  const Record& read = std::get<RecordMessage>(anonymous.at(0)).record;
  EXPECT_EQ(std::tie(read.pinAuthor, read.pinCreator, read.timeReceived),
            std::tuple(sender, sender, 5u));
}

// The signer puts its input between < and >, which makes the signed bytes visible within the
// message.
TEST(KgxdEnvelope, OfAPlainGroup) {
  OutgoingUnprotectedKgxdMessage message("G",
                                         [](auto data) { return "<" + std::string(data) + ">"; });
  message.addInnerMessage(PingMessage{});
  std::string bytes = bytesOf(message);
  OutgoingUnprotectedKgxdMessage::setRetryBit(bytes, 0x8001);
  EXPECT_EQ(toHex(bytes.substr(0, 6)), "01 01 47 02 43 02");
  // 72 is where the public key ends: 3 bytes of group name, 2 of tag and length, 67 of key. The
  // sub-type is the one from `setRetryBit`; the ping itself had given 0.
  EXPECT_EQ(toHex(bytes.substr(72)),
            toHex(fromHex("0324" + std::string(72, '0') +
                          "0608 000007d1 00008001 050a 0006 3c014712003e 1200")));
}

// The expected bytes are put together here as a peer would.
TEST(KgxdEnvelope, OfAProtectedGroup) {
  std::uint32_t counter = 5;
  std::string signedPrefix, signedData;
  OutgoingProtectedKgxdMessage message(
      "G", {crypto(), sender, counter, "key", [&](auto prefix, auto data) {
              // Copies, since the views needn't last beyond the call.
              signedPrefix = prefix, signedData = data;
              return "rs";
            }});
  // Neither a datum nor a key is there yet. The attempt must not count, or the counter would end
  // at 8 below.
  EXPECT_THROW(bytesOf(message), utils::serialization_error);
  message.addInnerMessage(PingMessage{});
  // The nonce is random, so it is taken from the message: 3 bytes of name, 10 of types, 4 of
  // scheme and 2 of tag and length stand before it, 19 in all.
  const std::string bytes = bytesOf(message), nonce = bytes.substr(19, 8);
  const std::string prefix =
      fromHex("0201 0001 2a000001 00000000 0147") + nonce + fromHex("00000005 03");
  std::string key, payload;
  // The same steps as in the message: the key from prefix and group key, then the nonce filled up
  // to sixteen bytes.
  crypto().deriveKey("Message Encryption", prefix + "key", 32, key);
  crypto().encrypt(key, fromHex("1200"), nonce + std::string(8, '\0'), payload);
  EXPECT_EQ(toHex(signedData), toHex(fromHex("010147 0608000007d200000000 07020103 0908") + nonce +
                                     fromHex("0a0400000005 0b02") + payload));
  // The signature follows the signed bytes and isn't among them.
  EXPECT_EQ(bytes, signedData + fromHex("0002") + "rs");
  EXPECT_EQ(signedPrefix, prefix);
  EXPECT_NE(bytesOf(message).substr(19, 8), nonce);
  // Two messages were encrypted, from 5 to 7.
  EXPECT_EQ(counter, 7u);

  EXPECT_EQ(
      [&] {
        // With neither key nor signer, the scheme is 0x0100 and the payload stands there as it is.
        // The 13 bytes left out are the name and the types.
        OutgoingProtectedKgxdMessage bare("G", {crypto(), sender, counter});
        bare.addInnerMessage(PingMessage{});
        return toHex(bytesOf(bare).substr(13));
      }(),
      "07 02 01 00 0b 02 12 00");
}

}  // namespace
}  // namespace kgx::msg::kgxd
