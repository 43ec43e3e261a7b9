#include "groups/sync/wire/kgxk_messages.h"

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/sync/wire/framing.h"
#include "runtime/log/log.h"

namespace kgx::msg::kgxk {

namespace {

using utils::DataBuffer;

constexpr char logName[] = "KGX::msg::kgxk::IncomingKgxkMessage";
constexpr bool sized = true;
constexpr std::uint8_t flagsMark = 0x80;
constexpr std::uint16_t maxIconIndex = 14;

enum Type : std::uint8_t {
  GroupName = 0x01,
  Join = 0x30,
  InviterKeyConfirmation = 0x31,
  JoinerKeyConfirmation = 0x32,
  Rejection = 0x7F,
};
enum InvitationTag : std::uint8_t {
  InviterPin = 0x02,
  SharedSecret = 0x03,
  Hint = 0x04,
  InvitationId = 0x05,
  Expiry = 0x06,
  Description = 0x07,
  InviterName = 0x08,
  IconIndex = 0x0A,
  Reinvite = 0x0B,
  Obsolete = 0x0C,
  GroupFlags = 0x21,
};

// All texts and keys here have their length in one byte.
void put(DataBuffer& out, std::string_view text) {
  out.writeString(text, DataBuffer::Length::Byte);
}
std::string take(DataBuffer& in) { return in.readString(DataBuffer::Length::Byte); }

void putKeys(DataBuffer& out, const auto& message) {
  out.writeShort(message.invitationId);
  for (const auto* key : {&message.spekeKey, &message.signingKey, &message.encryptionKey})
    put(out, *key);
}
void takeKeys(DataBuffer& in, auto& message) {
  message.invitationId = in.readShort();
  for (auto* key : {&message.spekeKey, &message.signingKey, &message.encryptionKey})
    *key = take(in);
}

void write(DataBuffer&, std::monostate) { throw utils::serialization_error("No inner message"); }

void write(DataBuffer& out, const InvitationMessage& invitation) {
  const auto tagged = [&](InvitationTag tag) -> DataBuffer& { return out.writeByte(tag), out; };
  const auto text = [&](InvitationTag tag, std::string value) {
    utils::truncateUtf8(value, 255);
    if (!value.empty()) put(tagged(tag), value);
  };
  const auto icon = invitation.groupIconIndex;
  text(Description, invitation.groupDescription);
  tagged(InviterPin).writeInt(invitation.inviterPin.toUint32(), sized);
  text(InviterName, invitation.inviterName);
  text(SharedSecret, invitation.sharedSecret);
  text(Hint, invitation.sharedSecretHint);
  tagged(InvitationId).writeShort(invitation.invitationId, sized);
  if (invitation.expiry) tagged(Expiry).writeLong(*invitation.expiry, sized);
  tagged(IconIndex).writeShort(icon > maxIconIndex ? 0 : icon, sized);
  tagged(Reinvite).writeBool(invitation.reinvite, sized);
  if (invitation.writesFlags)
    return tagged(GroupFlags).writeByte(flagsMark | invitation.isProtected, sized);
  YUL_LOG(3) << "KGX::msg::kgxk::OutgoingInvitationMessage: skipping GroupFlags tag";
}

void write(DataBuffer& out, const JoinMessage& join) {
  DataBuffer body;
  putKeys(body, join);
  body.writeLong(join.nonce);
  body.writeShort(join.isCurrent);
  if (join.groupFlags) body.writeByte(flagsMark | *join.groupFlags);
  writeElement(out, Join, body.bytes());
}

void write(DataBuffer& out, const InviterKeyConfirmationMessage& message) {
  DataBuffer body;
  putKeys(body, message);
  put(body, message.confirmation);
  body.writeLong(message.nonce);
  if (message.encryptedGroupKey) put(body, *message.encryptedGroupKey);
  writeElement(out, InviterKeyConfirmation, body.bytes());
}

void write(DataBuffer& out, const JoinerKeyConfirmationMessage& message) {
  DataBuffer body;
  body.writeShort(message.invitationId);
  put(body, message.confirmation);
  writeElement(out, JoinerKeyConfirmation, body.bytes());
}

void write(DataBuffer& out, const InvitationRejectionMessage& rejection) {
  DataBuffer body;
  body.writeByte(static_cast<std::uint8_t>(rejection.reason));
  if (rejection.invitationId) body.writeShort(*rejection.invitationId);
  writeElement(out, Rejection, body.bytes());
}

void readElement(DataBuffer& in, InvitationMessage& invitation) {
  switch (const std::uint8_t tag = in.readByte()) {
    case Description:
      invitation.groupDescription = take(in);
      break;
    case InviterPin:
      invitation.inviterPin = Pin(utils::toString(in.readInt(sized)));
      break;
    case InviterName:
      invitation.inviterName = take(in);
      break;
    case SharedSecret:
      invitation.sharedSecret = take(in);
      break;
    case Hint:
      invitation.sharedSecretHint = take(in);
      break;
    case InvitationId:
      invitation.invitationId = in.readShort(sized);
      break;
    case Expiry:
      invitation.expiry = in.readLong(sized);
      break;
    case IconIndex:
      invitation.groupIconIndex = in.readShort(sized);
      break;
    case Reinvite:
      invitation.reinvite = in.readBool(sized);
      break;
    case Obsolete:
      in.readBool(sized);
      break;
    case GroupFlags:
      invitation.isProtected = tags::isProtected(in.readByte(sized) & ~flagsMark);
      break;
    default:
      YUL_LOG(3) << "KGX::msg::kgxk::IncomingInvitationMessage: unexpected tag = "
                 << utils::toString(tag, 2);
      in.skip(in.readVarint());
  }
}

InvitationMessage readInvitation(DataBuffer& in) {
  InvitationMessage invitation;
  while (in.available()) readElement(in, invitation);
  return invitation;
}

JoinMessage readJoin(DataBuffer& in) {
  JoinMessage join;
  takeKeys(in, join);
  if (in.available() >= 8) join.nonce = in.readLong();
  if (in.available() >= 2) join.isCurrent = in.readShort();
  if (in.available()) join.groupFlags = in.readByte() & ~flagsMark;
  return join;
}

InviterKeyConfirmationMessage readInviterKeyConfirmation(DataBuffer& in) {
  InviterKeyConfirmationMessage message;
  takeKeys(in, message);
  message.confirmation = take(in);
  message.nonce = in.readLong();
  if (in.available()) message.encryptedGroupKey = take(in);
  return message;
}

InvitationRejectionMessage readRejection(DataBuffer& in) try {
  const std::uint32_t length = in.readVarint();
  InvitationRejectionMessage rejection{InvitationRejectionMessage::Reason(in.readByte())};
  if (length == 3) {
    rejection.invitationId = in.readShort();
  } else if (length != 1) {
    YUL_LOG(6) << "KGX::invite::IncomingInvitationRejectionMessage"
               << " Unknown Invitation Rejection Reason = " << utils::toString(length, 2);
    skipElement(in);
  }
  return rejection;
} catch (const utils::io_error& error) {
  YUL_LOG(2) << logName << ":readInnerMessages Invalid invitation rejection message detected: "
             << error.what();
  throw;
}

InnerMessage readInnerMessage(DataBuffer& in) {
  const std::uint32_t start = in.position();
  const std::uint8_t type = in.readByte();
  if (type == Rejection) return readRejection(in);
  const std::uint32_t length = in.readVarint(), body = in.position();
  InnerMessage inner;
  if (type == Join) inner = readJoin(in);
  if (type == InviterKeyConfirmation) inner = readInviterKeyConfirmation(in);
  if (type == JoinerKeyConfirmation) inner = JoinerKeyConfirmationMessage{in.readShort(), take(in)};
  if (in.position() - body != length) {
    YUL_LOG(3) << logName
               << ":readInnerMessages potentially corrupt group message or ignored data from"
               << " newer clients messageSize: " << length
               << " preMessageSerializationPosition: " << body
               << " dataBuffer.getPosition(): " << in.position();
    in.setPosition(start);
  }
  return inner;
}

}  // namespace

std::optional<IncomingKgxkMessage> IncomingKgxkMessage::createInstance(DataBuffer& in,
                                                                       bool isInvitation) {
  const std::uint32_t start = in.position();
  if (!takeTag(in, GroupName)) {
    YUL_LOG(2) << logName << "::createInstance missing group name";
    return {};
  }
  try {
    std::string groupName = take(in);
    if (!in.available()) {
      YUL_LOG(2) << logName << (isInvitation ? "::prv_readInviteMessage" : "::prv_readInnerMessage")
                 << " Corrupt message";
      throw utils::serialization_error("Corrupt group message");
    }
    return {{std::move(groupName), isInvitation ? readInvitation(in) : readInnerMessage(in)}};
  } catch (const utils::io_error& error) {
    YUL_LOG(2) << logName << "::createInstance cannot create IncomingKgxkMessage: " << error.what();
    in.setPosition(start);
    return {};
  }
}

OutgoingKgxkMessage::OutgoingKgxkMessage(std::string groupName, InnerMessage inner)
    : groupName_(std::move(groupName)), inner_(std::move(inner)) {
  constexpr std::uint32_t subTypes[std::variant_size_v<InnerMessage>] = {0, 5, 1, 2, 3, 4};
  appType = AppType::Kgxk;
  appSubType = subTypes[inner_.index()];
}

void OutgoingKgxkMessage::serialize(DataBuffer& out) const {
  out.writeByte(GroupName);
  put(out, groupName_);
  std::visit([&](const auto& inner) { write(out, inner); }, inner_);
}

OutgoingSelfPingMessage::OutgoingSelfPingMessage() { appType = AppType::SelfPing; }

void OutgoingSelfPingMessage::serialize(DataBuffer& out) const {
  writeElement(out, selfPingTag, "SelfPing");
}

}  // namespace kgx::msg::kgxk
