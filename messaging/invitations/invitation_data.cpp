#include "messaging/invitations/invitation_data.h"

#include <algorithm>

#include "protocol/bits.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "runtime/text/printed.h"
#include "runtime/text/utf.h"

// A version, then fields: two bytes of length, the low one first, a tag and the value.
namespace kmx::invitation {

using namespace std::string_view_literals;
using yul::string::printed;
namespace bits = yul::bits;

namespace {

constexpr std::uint16_t version = 0x0101;
constexpr bool littleEndian = false;
constexpr std::int32_t firstVersionWithNamedAnswers = 0x0700;
constexpr auto utf16Mark = "\xFE\xFF"sv;
constexpr auto utf8Mark = "\xEF\xBB\xBF"sv;

struct Tag {
  enum type : std::uint8_t {
    Type = 0x01,
    Cookie = 0x02,
    HasSecurityQuestion = 0x03,
    PublicKey = 0x04,
    EncryptedPin = 0x05,
    Confirm = 0x06,
    EncryptedPassword = 0x07,
    SecurityQuestion = 0x08,
    RegistrationId = 0x0A,
    ClientVersion = 0x0B,
    AutoAcceptToken = 0x0C,
    AnswerProof = 0x0D,
    DisplayName = 0x2A,
    SenderPin = 0x2F,
    End = 0x50,
    OldDisplayName = 0xAA,
  };
};

[[noreturn]] void fail(const auto&... text) { throw invalid_invitation(printed(text...)); }

std::string hex(std::uint8_t byte) { return printed(yul::string::Hex{&byte, 1}); }

bool isUtf8(std::string_view text) {
  for (std::size_t pos = 0; pos < text.size();) {
    if (yul::string::utf8::decodeNext(text, pos) < 0) return false;
  }
  return true;
}

// Clients have written four encodings.
std::string decodeString(std::uint8_t tag, std::string_view value) {
  if (value.starts_with(utf8Mark)) return std::string(value.substr(utf8Mark.size()));
  if (isUtf8(value)) return std::string(value);
  std::string text;
  if (!value.starts_with(utf16Mark)) {
    yul::string::windows1252::toUtf8(text, value);
  } else if (!yul::string::utf16::toUtf8(text, value, utf16Mark.size(), value.npos, true)) {
    fail(bits::protocol::invalid_string(tag, "Invalid UTF-16 sequence").what());
  }
  return text;
}

std::string encodeString(const std::string& text) {
  if (std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; })) return text;
  std::string value(utf16Mark);
  yul::string::utf16::fromUtf8(value, text, 0, text.npos, true);
  return value;
}

class Reader {
 public:
  explicit Reader(std::string_view bytes)
      : begin_(reinterpret_cast<const std::uint8_t*>(bytes.data())),
        end_(begin_ + bytes.size()),
        pos_(begin_) {}

  InvitationData read() try {
    if (bits::read<std::uint16_t>(pos_, end_) != version) {
      fail("Received unsupported version=", yul::string::Hex{begin_, 2});
    }
    while (pos_ < end_ && !ended_) prv_readField();
    if (!type_) fail("Can't parse invitation; missing Type tag=0x", hex(Tag::Type));
    if (!cookie_) fail("Can't parse invitation; missing Cookie tag=", hex(Tag::Cookie));
    if (!ended_) fail("Can't parse invitation; missing End marker tag=", hex(Tag::End));
    data_.type = InvitationData::Type::type(*type_);
    data_.cookie = *cookie_;
    return data_;
  } catch (const bits::exception& error) {
    fail("Can't parse invitation at pos=", pos_ - begin_, ": ", error.what());
  }

 private:
  void prv_readField() {
    const auto length = bits::read<std::uint16_t>(pos_, end_, littleEndian);
    const auto tag = bits::read<std::uint8_t>(pos_, end_);
    if (length > end_ - pos_) {
      fail("Can't parse invitation at pos=", pos_ - begin_,
           "; too few bytes to represent LTE payload, available=", end_ - pos_,
           ", required=", length);
    }
    const auto* const next = pos_ + length;
    prv_take(tag, next);
    pos_ = next;
  }

  void prv_take(std::uint8_t tag, const std::uint8_t* end) {
    const std::string_view value(reinterpret_cast<const char*>(pos_), end - pos_);
    const auto once = [&](auto& field, const char* name, auto read) {
      if (field) fail("Received duplicate ", name, " tag=0x", hex(tag));
      field = read;
    };
    switch (tag) {
      case Tag::Type:
        return once(type_, "Type", bits::read<std::uint8_t>(pos_, end));
      case Tag::Cookie:
        return once(cookie_, "Cookie", bits::read<std::uint32_t>(pos_, end));
      case Tag::RegistrationId:
        return once(data_.registrationId, "RegistrationId",
                    bits::read<std::int64_t>(pos_, end, littleEndian));
      case Tag::ClientVersion:
        return once(data_.clientVersion, "ClientVersion", bits::read<std::int16_t>(pos_, end));
      case Tag::PublicKey:
        return once(data_.publicKey, "PublicKey", value);
      case Tag::EncryptedPin:
        return once(data_.encryptedPin, "EncryptedPin", value);
      case Tag::Confirm:
        return once(data_.confirm, "Confirm", value);
      case Tag::EncryptedPassword:
        return once(data_.encryptedPassword, "EncryptedPassword", value);
      case Tag::AutoAcceptToken:
        return once(data_.autoAcceptToken, "AutoAcceptToken", value);
      case Tag::AnswerProof:
        return once(data_.answerProof, "AnswerProof", value);
      case Tag::SenderPin:
        return once(data_.senderPin, "SenderPin", value);
      case Tag::DisplayName:
      case Tag::OldDisplayName:
        return once(data_.displayName, "DisplayName", decodeString(tag, value));
      case Tag::SecurityQuestion:
        data_.securityQuestion += decodeString(tag, value);
        return;
      case Tag::End:
        ended_ = true;
        return;
    }
    YUL_LOG(6) << "kmx::invitation::InvitationData: Ignoring unsupported invitation field tag=0x"
               << hex(tag) << ", value (in hex): *sensitive* size=" << value.size();
  }

  const std::uint8_t* const begin_;
  const std::uint8_t* const end_;
  const std::uint8_t* pos_;
  InvitationData data_;
  std::optional<std::uint8_t> type_;
  std::optional<std::uint32_t> cookie_;
  bool ended_ = false;
};

}  // namespace

InvitationData InvitationData::parse(std::string_view bytes) {
  auto data = Reader(bytes).read();
  if (data.type != Type::New && data.clientVersion.value_or(0) < firstVersionWithNamedAnswers) {
    data.displayName.reset();
  }
  return data;
}

std::string InvitationData::encode() const {
  std::string out;
  const auto field = [&](Tag::type tag, std::string_view value) {
    if (value.size() > bits::kMaxFieldSize) fail("Too long a value for tag=0x", hex(tag));
    bits::write(std::uint16_t(value.size()), out, littleEndian);
    out += char(tag);
    out += value;
  };
  const auto number = [&](Tag::type tag, auto value, bool bigEndian = true) {
    const auto bytes = bits::toBytes(value, bigEndian);
    field(tag, {bytes.data(), bytes.size()});
  };
  bits::write(version, out);
  number(Tag::Type, std::uint8_t(type));
  number(Tag::Cookie, cookie);
  field(Tag::PublicKey, publicKey.value_or(""));
  field(Tag::EncryptedPin, encryptedPin.value_or(""));
  field(Tag::Confirm, confirm.value_or(""));
  field(Tag::EncryptedPassword, encryptedPassword.value_or(""));
  if (registrationId) number(Tag::RegistrationId, *registrationId, littleEndian);
  field(Tag::SecurityQuestion, encodeString(securityQuestion));
  number(Tag::HasSecurityQuestion, std::uint8_t(!securityQuestion.empty()));
  if (displayName && !displayName->empty()) field(Tag::DisplayName, *displayName);
  if (senderPin) field(Tag::SenderPin, *senderPin);
  if (clientVersion) number(Tag::ClientVersion, std::int16_t(*clientVersion));
  if (autoAcceptToken) field(Tag::AutoAcceptToken, *autoAcceptToken);
  if (answerProof) field(Tag::AnswerProof, *answerProof);
  field(Tag::End, {});
  return out;
}

}  // namespace kmx::invitation
