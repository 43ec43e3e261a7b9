#include "messaging/invitations/invitation_data.h"

#include <gmock/gmock.h>

#include "testing/hex.h"

namespace kmx::invitation {
namespace {

using testing_support::fromHex;

InvitationData withFields(const std::string& hex, const std::string& type = "01") {
  return InvitationData::parse(
      fromHex("0101 010001" + type + " 04000200000007 " + hex + " 000050"));
}

TEST(InvitationData, HasItsFieldsInTheirOrderAndByteOrders) {
  const auto bytes = fromHex(
      "0101 01000102 04000201020304 0100044b 000005 01000643 000007 08000a e903000000000000"
      " 040008feff00e9 01000301 03002a416e6e 08002f3261303030303031 02000b0a00 01000c54 01000d50 "
      "000050");
  const InvitationData data{.type = InvitationData::Type::Accept,
                            .cookie = 0x01020304,
                            .displayName = "Ann",
                            .publicKey = "K",
                            .registrationId = 1001,
                            .confirm = "C",
                            .answerProof = "P",
                            .securityQuestion = "é",
                            .senderPin = "2a000001",
                            .clientVersion = 0x0a00,
                            .autoAcceptToken = "T"};
  EXPECT_EQ(data.encode(), bytes);
  EXPECT_EQ(InvitationData::parse(bytes + "more").encode(), bytes);
  EXPECT_THROW(InvitationData{.publicKey = std::string(65536, 'k')}.encode(), invalid_invitation);
}

TEST(InvitationData, ReadsWhatOldClientsWrite) {
  for (const auto* name : {"02002ac3a9", "0100aae9", "05002aefbbbfc3a9", "04002afeff00e9"}) {
    EXPECT_EQ(withFields(name).displayName, "é") << name;
  }
  EXPECT_EQ(withFields("01000861 010000ff 01000862").securityQuestion, "ab");
  EXPECT_FALSE(withFields("01002a61 02000bffff", "02").displayName);
  EXPECT_TRUE(withFields("01002a61 02000b0700", "02").displayName);
}

TEST(InvitationData, SaysWhatIsWrong) {
  const std::pair<std::string, const char*> cases[] = {
      {"01", "Can't parse invitation at pos=0"},
      {"0102", "Received unsupported version=0102"},
      {"0101 000050", "missing Type tag=0x01"},
      {"0101 01000101 000050", "missing Cookie tag=02"},
      {"0101 01000101 04000200000007", "missing End marker tag=50"},
      {"0101 0500046b", "pos=5; too few bytes to represent LTE payload, available=1, required=5"},
      {"0101 0200020000 000050", "Can't parse invitation at pos=5"},
      {"0101 01002a61 0100aa62", "Received duplicate DisplayName tag=0xaa"},
      {"0101 03002afeff00", "In LTE type=42: Invalid UTF-16 sequence"},
  };
  for (const auto& [hex, error] : cases) {
    EXPECT_THAT([&hex = hex] { InvitationData::parse(fromHex(hex)); },
                testing::ThrowsMessage<invalid_invitation>(testing::HasSubstr(error)));
  }
}

}  // namespace
}  // namespace kmx::invitation
