/*
 * Holds packets, messages and enumerations against bytes and texts that are spelled out in full.
 * travelsAs goes both ways, from a message to its packet and back, while reading takes the bytes
 * of one structure and gives either its print or the error. The larger tests are tables of what
 * was found and what is expected, in which one string can stand for success or failure. Packets
 * that the tests write come from one shared serializer, and tests that look at the log set up a
 * CapturedLog before the work that writes to it.
 */
#include "protocol/packet.h"

#include <gmock/gmock.h>

#include <sstream>

#include "testing/captured_log.h"
#include "testing/hex.h"
#include "testing/protocol_classes.h"

namespace yul::yul_im {
namespace {

using testing::HasSubstr;
using testing_support::CapturedLog;
using testing_support::fromHex;
using testing_support::refusal;
using testing_support::toHex;

// The callback runs only for packets with a PacketInfo, so travelsAs never gets to it.
const Serializer serializer([](Serializer::PacketInfoData& data) {
  data.clientVersion = ClientVersion::Version10_0;
  data.clientCapabilities = Capabilities::SystemMessage;
});

std::string printed(const Tle& tle) { return (std::ostringstream() << tle).str(); }

// Encoded as 00 01 01 01 00 01 02 02, two fields of one byte each, because absent ones take no
// space. Made anew for each message, which takes ownership.
std::unique_ptr<PluginInfo> plugin() {
  return std::make_unique<PluginInfo>(1, 2, std::nullopt, std::nullopt, std::nullopt, std::nullopt,
                                      std::nullopt, std::nullopt, std::nullopt, std::nullopt);
}

// Bytes that were worked out by hand, so that writer and reader can't share an error.
template <typename M>
void travelsAs(const M& message, const std::string& hex, const std::string& text) {
  std::string packet;
  EXPECT_TRUE(serializer.serialize(message, packet, {}));
  EXPECT_EQ(toHex(packet), hex);
  const std::string bytes = fromHex(hex);
  Deserializer parts(bytes);
  // Reading moves parts.begin, so the check after this holds only if the message used up its whole
  // frame.
  EXPECT_EQ(printed(M(parts.begin, parts.end)), text);
  EXPECT_EQ(parts.begin, parts.end);
}

TEST(Packets, HaveTheBytesOfTheProtocol) {
  // 10 is the version, 2a the type and 11 the size: 17 bytes for two fields of 7 and the end
  // marker of 3. A field is a two-byte length, a tag and the value, so 00 04 05 leads in the four
  // bytes of requestId.
  travelsAs(QaidAuthenticationResponse(ResultCode::Ok, 0x11223344, {}, {}, {}, {}),
            "10 2a 11 00 04 01 00 00 00 00 00 04 05 11 22 33 44 00 00 00",
            "QaidAuthenticationResponse {\n  resultCode: Ok\n  requestId: 287454020\n}");
  // 1001 is written in groups of 7 bits, high one first: 87 69 is 7 * 128 + 105. The text k1 has
  // tag 83, which is 3 with the top bit set, and length 3, as a byte 00 stands before the letters.
  travelsAs(
      RegistrationResponse(ResultCode::Ok, 0x11223344, 1001, "k1", "srv1", {}, {}, "KMX_P2P", {}),
      "10 42 2f 00 04 01 00 00 00 00 00 02 02 87 69 00 03 83 00 6b 31 00 05 84 00 73 72 76 31 "
      "00 08 88 00 4b 4d 58 5f 50 32 50 00 04 09 11 22 33 44 00 00 00",
      "RegistrationResponse {\n  resultCode: Ok\n  registrationId: 1001\n"
      "  encryptedRegistrationKey: len=2\n  registeredSUID: \"srv1\"\n"
      "  registeredGUID: \"KMX_P2P\"\n  requestId: 287454020\n}");
  travelsAs(ContactListUpdateResponse(ResultCode::Ok, 1, 0x11223344),
            "10 55 18 00 04 01 00 00 00 00 00 04 02 00 00 00 01 00 04 04 11 22 33 44 00 00 00",
            "ContactListUpdateResponse {\n  resultCode: Ok\n  contactListVersion: 1\n"
            "  requestId: 287454020\n}");
  travelsAs(UserProfileResponse(ResultCode::Ok, 7, UpdateAction::Update, 0x11223344, {}, {}),
            "10 4d 1f 00 04 01 00 00 00 00 00 04 02 00 00 00 07 00 04 03 00 00 00 02 "
            "00 04 05 11 22 33 44 00 00 00",
            "UserProfileResponse {\n  resultCode: Ok\n  fields: 7\n  action: Update\n"
            "  requestId: 287454020\n}");
  // This message has neither lengths nor tags for its fields: 4 bytes of id, 2 for the length of
  // the text and 3 of end marker make 9.
  travelsAs(ReadReceipt(7, ""), "10 08 09 00 00 00 07 00 00 00 00 00",
            "ReadReceipt {\n  messageId: 7\n  convId: \"\"\n}");
  travelsAs(ReRegistrationRequest(1, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}),
            "10 58 0a 00 04 0b 00 00 00 01 00 00 00", "ReRegistrationRequest {\n  requestId: 1\n}");
  // The empty password still gets a field, with one zero byte and tag 01 instead of 81; the null
  // pointer gets none. 300 is 82 2c, or 2 * 128 + 44.
  travelsAs(RegistrationInfo("", 300, nullptr), "10 15 0c 00 01 01 00 00 02 02 82 2c 00 00 00",
            "RegistrationInfo {\n  password: len=0\n  registrationId: 300\n}");
  travelsAs(PlatformUnregistrationResponse(7, ResultCode::Ok),
            "10 76 11 00 04 01 00 00 00 07 00 04 02 00 00 00 00 00 00 00",
            "PlatformUnregistrationResponse {\n  requestId: 7\n  resultCode: Ok\n}");
  travelsAs(PlatformUnregistrationRequest(1, plugin()),
            "10 77 15 00 04 01 00 00 00 01 00 08 02 00 01 01 01 00 01 02 02 00 00 00",
            "PlatformUnregistrationRequest {\n  requestId: 1\n  pluginInfo: {\n    pcid: 1\n"
            "    appInstId: 2\n  }\n}");
  // The plugin is the last argument but comes first in the bytes, under tag 7f.
  travelsAs(ConfLeave("c", {}, plugin()),
            "10 12 13 00 08 7f 00 01 01 01 00 01 02 02 00 02 81 00 63 00 00 00",
            "ConfLeave {\n  pluginInfo: {\n    pcid: 1\n    appInstId: 2\n  }\n  convId: \"c\"\n}");

  // An inner message starts with a type of four bytes, not one. Behind size 9 comes the list:
  // length 3, tag 1, a 16-bit count of 1 and the element 5. The envelope carries these 14 bytes as
  // plain data.
  std::string icons;
  AppIconRequest({5}).write(icons);
  EXPECT_EQ(toHex(icons), "00 00 00 01 09 00 03 01 00 01 05 00 00 00");
  travelsAs(SubMessageEnvelope(icons),
            "10 78 14 00 0e 01 00 00 00 01 09 00 03 01 00 01 05 00 00 00 00 00 00",
            "SubMessageEnvelope {\n  data: len=14, 0000000109000301000105000000\n}");
}

// What is printed, or why nothing is.
template <typename M>
std::string reading(const std::string& hex) {
  const std::string bytes = fromHex(hex);
  const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
  const auto* const end = pos + bytes.size();
  std::string text;
  // refusal gives an empty string when nothing is thrown, and text stays empty when something is,
  // so one of them is always empty. Leftover bytes are told only with a text.
  const std::string error = refusal([&] { text = printed(M(pos, end)); });
  return error + text + (pos == end || text.empty() ? "" : " left " + std::to_string(end - pos));
}

TEST(Messages, AreReadAsOthersWriteThem) {
  // Each reading takes place while this table is built. In the old text, e9 comes out as the UTF-8
  // bytes c3 a9, without the closing zero. The first invitation claims 6 bytes for a number of 4:
  // reading goes on right behind the 4, where 00 01 63 ff is a field with an unknown tag. The
  // version ff ff is -1 in 16 bits and prints as the unsigned 32-bit 4294967295. In the icon list,
  // length 5 covers the count 00 02 and the elements 01 and 82 2c.
  const std::pair<std::string, std::string> cases[] = {
      // The old receipt has a part behind its frame, and another message may follow it.
      {reading<ReadReceipt>("08 04 00 00 00 07 00 02 41 42 2a 00"),
       "ReadReceipt {\n  messageId: 7\n  convId: \"AB\"\n} left 2"},
      {reading<ReadReceipt>("08 08 00 00 00 07 00 01 41 ff"),
       "ReadReceipt {\n  messageId: 7\n  convId: \"A\"\n}"},
      {reading<ReadReceipt>("08 08 00 00 00 07 00 03 41 ff"),
       "ReadReceipt convId field has length greater than the remaining bytes"},

      // Texts of old clients, a value of more bytes than it needs, any byte but 0 as true.
      {reading<MessageRecallResponse>(
           "1d 14 00 04 01 00 00 00 07 00 03 02 41 e9 00 00 01 03 02 00 00 00"),
       "MessageRecallResponse {\n  messageId: 7\n  convId: \"A\xc3\xa9\"\n  wasRecalled: true\n}"},
      {reading<ChannelInvitationAccepted>("04 0e 00 06 01 00 00 00 07 00 01 63 ff 00 00 00"),
       "ChannelInvitationAccepted {\n  invitationId: 7\n}"},
      {reading<ChannelInvitationAccepted>("04 08 00 02 01 00 07 00 00 00"),
       "ChannelInvitationAccepted: yul::bits::underflow_error: Can't extract arithmetic value from "
       "buffer. Too few bytes available=2, required=4 at offset=5"},
      {reading<DeviceSwitchConfirm>("05 08 00 02 81 01 41 00 00 00"),
       "DeviceSwitchConfirm: yul::bits::protocol::invalid_string: In LTE type=129: Unsupported "
       "encoding marker=0x01 at offset=5"},

      // Values without a name, negative ones too.
      {reading<ReRegistrationRequest>(
           "58 16 00 02 01 ff ff 00 04 0b 00 00 00 01 00 04 0e 00 00 00 01 00 00 00"),
       "ReRegistrationRequest {\n  clientVersion: *unknown* [code=4294967295]\n  requestId: 1\n"
       "  type: *unknown* [code=1]\n}"},

      // The end marker, and frames of other classes.
      {reading<DeleteContactBlob>("14 00"), "DeleteContactBlob does not contain a TLE end marker"},
      {reading<DeleteContactBlob>("14 04 00 01 00 00"),
       "DeleteContactBlob: Invalid TLE end marker: LTE size is not zero at offset=2"},
      {reading<DeleteContactBlob>("14 04 00 00 00 00"),
       "DeleteContactBlob: TLE end marker found before end of TLE at offset=2"},
      {reading<DeviceSwitchResponse>("52 03 00 00 00"),
       "DeviceSwitchResponse type incorrect got 82 expected 83"},

      // Bytes without length are absent when they may be, but were there.
      {reading<SubMessageEnvelope>("78 06 00 00 01 00 00 00"),
       "SubMessageEnvelope {\n  data: len=0, \n}"},
      {reading<PluginInfo>("00 01 01 01 00 01 02 02 00 00 07"), "{\n  pcid: 1\n  appInstId: 2\n}"},
      {reading<PluginInfo>("00 01 01 01 00 01 02 02 00 00 07 00 00 07"),
       "PluginInfo: Found duplicate LTE for ppid field"},

      // In a structure, tag 0 is just another unknown one. Errors name the inner structure.
      {reading<PluginInfo>("00 01 01 01 00 00 00 00 01 02 02"), "{\n  pcid: 1\n  appInstId: 2\n}"},
      {reading<PlatformUnregistrationRequest>("77 0e 00 04 01 00 00 00 01 00 01 02 00 00 00 00"),
       "PluginInfo: yul::bits::invalid_lte: Failed to read Length field: "
       "yul::bits::underflow_error: "
       "Can't extract arithmetic value from buffer. Too few bytes available=1, required=2 at "
       "offset=0"},

      // Lists in one field: no elements are none, and a second field is one too many.
      {reading<ReadReceiptInfo>("00 01 01 05 00 02 02 00 00"),
       "ReadReceiptInfo missing required field(s): messageIds"},
      {reading<ReadReceiptInfo>("00 01 01 05 00 02 02 00 00 00 03 02 00 01 05"),
       "ReadReceiptInfo: Found duplicate LTE for messageIds field"},
      {reading<AppBoxItemIconRequest>("6f 0f 00 01 01 05 00 05 02 00 02 01 82 2c 00 00 00"),
       "AppBoxItemIconRequest {\n  pcid: 5\n  externalIconIds: [\n    1,\n    300\n  ]\n}"},
  };
  for (const auto& [read, expected] : cases) EXPECT_EQ(read, expected);
}

TEST(Messages, RefuseWhatDoesNotFit) {
  // Building the request is enough to run its checks, so nothing is written. A list has its count
  // in 16 bits, which makes 65535 the limit.
  const auto icons = [](std::size_t count) { AppIconRequest(std::vector<std::int64_t>(count)); };
  EXPECT_EQ(refusal([&] { icons(0); }),
            "AppIconRequest field pcids is required and cannot be empty");
  EXPECT_EQ(refusal([&] { icons(65535); }), "");
  EXPECT_EQ(refusal([&] { icons(65536); }),
            "AppIconRequest field pcids exceeds the max number of elements");
  EXPECT_EQ(refusal([] { ProtectionKeyExchange3(nullptr, nullptr); }),
            "ProtectionKeyExchange3 field header is required and cannot be null");

  // The slice adds 17 bytes to its data, so 65518 gives 65535, the largest payload of a field, and
  // 65519 gives 65536.
  const auto slice = [](std::size_t size) {
    std::string out;
    FileTransferBlob("", 0, 0, 0, FileTransferBlob::Type::Chunk, {}, {}, {}, {},
                     std::make_unique<FileSlice>(std::string(size, 'x'), 0, 0), {}, {}, {}, {})
        .write(out);
  };
  const std::string tooLong =
      ": yul::bits::invalid_lte: Cannot finish writing length field for type=";
  EXPECT_EQ(refusal([&] { slice(65518); }), "");
  EXPECT_EQ(refusal([&] { slice(65519); }),
            "Could not write FileTransferBlob" + tooLong +
                "11; The payload size=65536 exceeds maximum=65535 bytes");
  // Here the data alone is too long for its own field, so the error names the inner structure.
  EXPECT_EQ(refusal([&] { slice(65536); }),
            "Could not write FileSlice" + tooLong +
                "1; The payload size=65536 exceeds maximum=65535 bytes");
  EXPECT_EQ(refusal([] {
              std::string out;
              ReadReceipt(1, std::string(65536, 'x')).write(out);
            }),
            "ReadReceipt convId size larger than 16-bit");
}

TEST(Packets, NameTheirSenderAndRecipients) {
  const CapturedLog log;
  const Like message("f", true);
  std::string packet;
  // Asks for a priority only: that brings the PacketInfo checked below, while endPoint in the
  // header stays 1. Only the recipient with an id gets the 5/ in front.
  EXPECT_TRUE(serializer.serializeToRecipients(
      RecipientAddress("me"), {RecipientAddress("a", 5), RecipientAddress("b")}, message,
      message.type(), packet, {.priority = MessagePriority::High}));
  const Deserializer parts(packet);
  EXPECT_EQ(printed(*parts.header),
            "PacketHeader {\n  type: 0\n  data: {\n    endPoint: 1\n"
            "    sourceAddressType: \"urn:kmx:mpop\"\n    sourceAddress: \"me\"\n"
            "    destinationAddressType: \"urn:kmx:mpop\"\n    destinationAddress: \"5/a;b\"\n"
            "    messageType: 49\n  }\n}");
  const std::uint8_t* pos = parts.begin;
  EXPECT_EQ(printed(Like(pos, parts.end)), printed(message));
  EXPECT_EQ(pos, parts.end);
  EXPECT_EQ(parts.info->clientVersion, ClientVersion::Version10_0);
  EXPECT_EQ(parts.info->clientCapabilities, Capabilities::SystemMessage);
  EXPECT_EQ(parts.info->priority, MessagePriority::High);
  EXPECT_EQ(parts.info->timestamp % 1000, 0);
  EXPECT_NEAR(parts.info->timestamp / 1000, std::time(nullptr), 5);
  EXPECT_THAT(log.text(), HasSubstr("Including PacketHeader with Like:\nPacketHeader {"));
}

TEST(Packets, ThatCannotBeWrittenAreLoggedWithoutTheirContent) {
  const CapturedLog log;
  std::string packet;
  // 65535 letters and the byte before them make 65536, one too many. Type 129 in the error is tag
  // 1 with the top bit set, 128 + 1.
  EXPECT_FALSE(serializer.serialize(Like(std::string(65535, 'x'), true), packet, {}));
  EXPECT_EQ(
      log.text(),
      "[2] yul::yul_im::Serializer: Unable to serialize YUL_IM Like: "
      "yul::yul_im::invalid_message: Could not write Like: yul::bits::invalid_lte: Cannot "
      "finish writing length field for type=129; The payload size=65536 exceeds maximum=65535 "
      "bytes\n");
}

TEST(Packets, AreTakenApart) {
  // frame is a message without fields, 5 bytes long: type, size 3 and end marker. info has size
  // 1a, 26 bytes, for fields of 5, 7, 4 and 7 and the end marker of 3.
  const std::string
      frame = "14 03 00 00 00 ",
      info = "4e 1a 00 02 01 0a 00 00 04 02 00 00 00 00 00 01 03 00 00 04 04 00 00 00 00 00 00 00 ";
  const std::string legacy =
      "yul::yul_im::Deserializer: Legacy ReadReceipt was too short for conversationId";
  const auto zeros = [](int count) {
    return "[4] yul::yul_im::Deserializer: Ignoring " + std::to_string(count) +
           " extra zero byte(s) at the end of the message\n";
  };
  // In the row with 40 05 behind a message, the result 12 is 5 + 7: the frame is stepped over
  // unread. Where a receipt claims 5 bytes of conversation but has 2, it falls back to a frame of
  // 6 bytes; the 00 behind it ends the messages, and 05 61 62 is taken for a PacketInfo of size
  // 61, which is 97.
  const struct {
    std::string packet;
    std::string result;  // size of the messages, whether there is a trailer; or the error
    std::string logged;
  } cases[] = {
      {"", "YUL_IM message too small; size=0", ""},
      {"11", "YUL_IM serialization version=17 not supported", ""},
      {"10", "0", ""},
      {"10" + frame + frame, "10", ""},
      {"10" + frame + "00", "5", ""},
      {"10" + frame + "00 00 00", "5", zeros(2)},
      {"10" + frame + "00" + info, "5 info", ""},
      {"10" + frame + "00" + info + "00 00", "5 info", zeros(2)},
      {"10" + frame + "00" + info + "00 07",
       "YUL_IM unexpected content after PacketInfo TLE of size=2", ""},
      {"10" + frame + "40 05 01 02 03 04 05", "12", ""},  // a header counts at the beginning only
      {"10 40 05 01 02 03 04 05",
       "PacketHeader: yul::bits::invalid_lte: Too few bytes to represent payload, available=2, "
       "required=258 at offset=5",
       ""},
      {"10 14 05 00",
       "YUL_IM TLE serialization invalid: yul::bits::invalid_tle: Too few bytes to represent "
       "payload, available=1, required=5",
       ""},
      {"10 08 04 aa bb cc dd 00 02 61 62" + frame, "15",
       "[7] yul::yul_im::Deserializer: Found legacy ReadReceipt of length=10\n"},
      {"10 08 04 aa bb cc dd 00 05 61 62",
       "PacketInfo: yul::bits::invalid_tle: Too few bytes to represent payload, available=1, "
       "required=97 at offset=2",
       "[4] " + legacy + "; will try to parse as normal TLE\n"},
      {"10 08 04 aa bb cc dd", "6", "[4] " + legacy + " length; will try to parse as normal TLE\n"},
  };
  for (const auto& [hex, result, logged] : cases) {
    // New for each row, so that one row's lines can't show up in the next.
    const CapturedLog log;
    const std::string packet = fromHex(hex);
    std::string found;
    const std::string error = refusal([&] {
      const Deserializer parts(packet);
      found = std::to_string(parts.end - parts.begin) + (parts.info ? " info" : "");
    });
    EXPECT_EQ(error + found, result) << hex;
    EXPECT_EQ(log.text(), logged) << hex;
  }
}

TEST(Enumerations, PrintAndParseTheirNames) {
  const auto text = [](auto value) { return (std::ostringstream() << value).str(); };
  // Flags print as the names of their known bits and the rest in hex: 3 is a named 1 and a
  // nameless 2. Zero prints as nothing unless it has a name. Other enumerations print the code of
  // an unknown value as unsigned, so -1 becomes 4294967295.
  const std::pair<std::string, std::string> printed[] = {
      {text(ResultCode::Ok), "Ok"},
      {text(ResultCode::type(121)), "*unknown* [code=121]"},
      {text(ClientVersion::type(-1)), "*unknown* [code=4294967295]"},
      {text(Message::type(64)), "PacketHeader"},
      {text(Message::type(77)), "UserProfileResponse"},
      {text(Message::type(7)), "*unknown* [code=7]"},
      {text(SubMessageType::type(2)), "AppIconResponse"},
      {text(UserProfileRequest::Fields::type(3)), "*unknown* [code=3]"},
      {text(MessageTypeFlag::Ephemeral), "Ephemeral"},
      {text(Capabilities::type(0)), ""},
      {text(Capabilities::type(3)), "RegistrationGuidSupported|0x2"},
      {text(Capabilities::type(0x30)), "ChannelsSupported|ProtectionAllowed"},
      {text(PluginState::State::type(0)), "Notinstalled"},
      {text(PluginState::State::type(3)), "Installed|0x2"},
      {text(PlatformNotification::PlatformState::type(0x41)), "RequestPluginState|0x40"},
  };
  for (const auto& [found, expected] : printed) EXPECT_EQ(found, expected);

  auto version = ClientVersion::Version1_0;
  std::istringstream words("Version2_5 version2_5 Version2_1");
  EXPECT_TRUE(words >> version);
  // 517 is 2 * 256 + 5, the two numbers of the version in a byte each.
  EXPECT_EQ(version, 517);
  // Names match by case. The failed read leaves version as it was and the stream in failure, so
  // the third word isn't reached.
  EXPECT_FALSE(words >> version);
  EXPECT_EQ(version, 517);
}

}  // namespace
}  // namespace yul::yul_im
