/*
 * Turns YUL_IM messages into packets and hands them to the relay transport with the address, key,
 * kind, report mode and queue class they need. Messages to people, messages to the server or the
 * relay's service, and frames that come already serialized are prepared on separate paths, which
 * all end in prv_pass. That gate checks registration, blocking and the allowance for answers
 * before it calls the transport. A message with protection goes through send twice: first it is
 * encrypted, signed and wrapped, then the wrapper is sent like a plain message.
 */
#include "ports/relay/yul_im_sender.h"

#include <set>

#include "ports/relay/transport.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/packet.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/protection/protected_message.h"
#include "runtime/log/log.h"
#include "runtime/log/names.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "security/shared_values.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/people/user.h"
#include "store/profile/profile.h"
#include "store/record.h"

namespace kmx::hvx {

using yul::hvx::DeliveryInfoMode;
using yul::hvx::MessageOut;
using yul::yul_im::MessageTle;
using yul::yul_im::RecipientAddress;
using yul::yul_im::Serializer;
using Type = yul::yul_im::Message;

namespace {

constexpr auto name = "kmx::hvx::YulImSender";

// Bits beside the type in a message's kind.
constexpr std::uint32_t ephemeralKind = 0x40000000;
// Both bits lie above the low byte, so masking a kind with 0xff, as classOf does, gives back the
// type.
constexpr std::uint32_t flaggedKind = 0x20000000;

// What the user wants to hear of a message's way.
DeliveryInfoMode::type reportsOn(int type, std::uint32_t detail) {
  // detail matters for NotificationDataBlob alone. send() passes the outer type, not kindOf, so an
  // ephemeral message asks for all reports whatever it holds.
  constexpr std::uint32_t locationUpdate = 15;
  switch (type) {
    case Type::TextMessage:
    case Type::ChannelInvitation:
    case Type::FileTransferBlob:
    case Type::ProtectionKeyExchange1:
    case Type::ProtectedMessage:
    case Type::SharedAdBlob:
    case Type::EphemeralMessage:
      return DeliveryInfoMode::All;
    case Type::NotificationDataBlob:
      return detail == locationUpdate ? DeliveryInfoMode::All : DeliveryInfoMode::Acked;
    case Type::ProtectionKeyExchange2:
    case Type::ProtectionKeyExchange3:
    case Type::ProtectionKeyExchange4:
      return DeliveryInfoMode::AckedOrError;
    default:
      return DeliveryInfoMode::Acked;
  }
}

// An ephemeral message counts as the one inside.
std::uint32_t kindOf(const MessageTle& message) {
  // The payload's first byte is the type of the message inside: a payload starting with 0x05 gives
  // 0x40000005. The cast to an unsigned byte keeps values from 0x80 up from filling the upper bits
  // with ones, and an empty payload counts as type 0. The downcast below relies on this check of
  // the type.
  if (message.type() != Type::EphemeralMessage) return message.type();
  const auto& payload = static_cast<const yul::yul_im::EphemeralMessage&>(message).payload;
  return (payload.empty() ? 0 : static_cast<std::uint8_t>(payload[0])) | ephemeralKind;
}

MessageOut::Class classOf(const MessageTle& message) {
  switch (kindOf(message) & 0xff) {
    case Type::TextMessage:
      return MessageOut::Class::Text;
    case Type::FileTransferBlob:
      return MessageOut::Class::File;
    case Type::ReadReceipt:
    case Type::ReadReceipt2:
      return MessageOut::Class::Receipt;
    default:
      return MessageOut::Class::Other;
  }
}

// Only the type and the size: what a message holds may be anybody's words, or a secret.
void dumpSent(int level, const MessageTle& message, const std::string& packet) {
  YUL_LOG(level) << name << ": Sending YUL_IM:\n" << message.name() << " size=" << packet.size();
}

// While the server has no address, the relay's service takes what is for it.
yul::hvx::Endpoint serverOf(const data::Profile& profile) {
  const auto &relay = profile.relayServiceAddress(), &server = profile.serverAddress();
  return server.empty() ? yul::hvx::Endpoint{relay, {}} : yul::hvx::Endpoint{server, relay};
}

}  // namespace

YulImSender::YulImSender(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      serializer_([this](Serializer::PacketInfoData& info) {
        // Runs when the serializer asks for packet info, not at construction, so it reads the
        // profile as it is then. It holds this, so the sender must stay at its address.
        const auto& profile = core_.profile;
        info.clientVersion = static_cast<yul::yul_im::ClientVersion::type>(profile.clientVersion());
        info.clientCapabilities = static_cast<std::int32_t>(profile->clientCapabilities);
        info.registrationId = profile->registrationId;
      }) {}

YulImSender::Outcome YulImSender::send(const MessageTle& message, const RecipientAddress& to,
                                       const SendOptions& options) const {
  return send(message, Addresses{to}, options);
}

YulImSender::Outcome YulImSender::send(const MessageTle& message, const Addresses& to,
                                       const SendOptions& options) const {
  // prv_sendProtected calls send() again with protection cleared, so this branch is taken at most
  // once per message. It stands before the id is drawn, so a protected message uses up one id and
  // not two.
  if (options.protection) return prv_sendProtected(message, to, options);
  const auto id = core_.ids.next();
  const Outcome failure{Result::PermanentFailure, id};
  if (to.empty()) return failure;

  std::string packet;
  const Serializer::Options how{.withPacketInfo = true, .priority = options.priority};
  const bool isWritten = options.withPacketHeader ? serializer_.serializeToRecipients(
                                                        core_.profile.localAddress(), to, message,
                                                        message.type(), packet, how)
                                                  : serializer_.serialize(message, packet, how);
  if (!isWritten) return failure;
  dumpSent(dumpLevel(), message, packet);

  // Addresses A, B, A give two pins, a line in the log and the qualifiers A and B; that isn't an
  // error. The packet header, if there is one, was made from the full list. The views point into
  // the addresses in to, which outlive the set.
  std::set<std::string_view> pins;
  for (const auto& address : to) pins.insert(address.pin);
  if (pins.size() < to.size()) {
    YUL_LOG(4) << name << ": Destination address count[" << to.size()
               << "] is different than unique destination PIN count[" << pins.size() << ']';
  }
  const MessageOut out{
      .id = id,
      .data = packet,
      .to = core_.profile.relayServiceAddress(),
      .qualifiers = {pins.begin(), pins.end()},
      .serverKey = options_.peerKey,
      .kind = {.code = kindOf(message) | (options.kindFlag ? flaggedKind : 0),
               .detail = options.detail},
      .mode = options.reliable ? reportsOn(message.type(), options.detail) : DeliveryInfoMode::None,
      .queueAs = options.queueAs.value_or(classOf(message))};
  // The reliable flag also serves as mayQueue: a message that asks for no reports isn't queued
  // either.
  return {prv_pass(out, message.type(), options.onDequeue, options.reliable, options.cause), id};
}

YulImSender::Outcome YulImSender::prv_sendProtected(const MessageTle& message, const Addresses& to,
                                                    SendOptions options) const {
  // Protection must be set, which send() has checked. Taking it out of this copy of the options
  // ends the recursion: the wrapper goes back to send() and must count as plain there.
  const auto protection = *std::exchange(options.protection, std::nullopt);
  const auto& ownPin = core_.profile.pin();
  // Failures carry id 0, since only send() draws an id and it hasn't got that far.
  const auto fail = [&](const char* step, const auto&... why) {
    YUL_LOG(2) << name << ": Could not " << step << ' ' << message.name()
               << " for sending as ProtectedMessage" << yul::string::printed(why...);
    return Outcome{Result::ProtectedEncryptionFailure, 0};
  };
  // Outside a conference the prefix contains the recipient's pin, so the result fits one recipient
  // only. An empty list is refused here as well, before to[0] is read.
  if (!protection.isConference && to.size() != 1) {
    return fail("encrypt", "; only one recipient PIN expected");
  }
  std::string nonce, frame, payload, s, r;
  try {
    core_.crypto.randomBytes(8, nonce);
    constexpr auto flags = yul::crypto::PrefixFlags::Both;
    const auto prefix = protection.isConference
                            ? yul::crypto::makeUserIdPrefix(ownPin, protection.externalId, nonce,
                                                            protection.counter, flags)
                            : yul::crypto::makeUserPrefix(ownPin, yul::pin::Pin(to[0].pin), 1,
                                                          nonce, protection.counter, flags);
    message.write(frame);
    auto& keys = core_.db.keyStore();
    // The signature covers the prefix and the encrypted payload, so encryption has to come first.
    // Both steps take the same prefix, which ties the result to the sender, the recipient or
    // conference, the nonce and the counter.
    keys.encryptWithSecret(frame, prefix, nonce, yul::crypto::shared::messageLabel,
                           protection.keyName, payload);
    keys.sign(prefix, payload, s, r);
    // The cast keeps the bits, not the value: 4294967295 travels as -1. A missing value stays
    // missing.
    const auto id = [](std::optional<std::uint32_t> value) {
      return value ? std::optional(static_cast<std::int32_t>(*value)) : std::nullopt;
    };
    const yul::yul_im::ProtectedMessage wrapped(
        yul::yul_im::ProtectionVersion::Version1, nonce,
        static_cast<std::int32_t>(protection.counter),
        std::make_unique<yul::yul_im::ProtectionSignature>(s, r), payload,
        protection.isConference ? std::optional(protection.externalId) : std::nullopt,
        id(protection.messageId), protection.externalId, id(protection.messageExpiry));
    // The kind travels outside the encryption, so detail is cleared. The queue class has to come
    // from the message inside: send() would derive it from the wrapper's type, and a protected
    // text would queue as Other.
    options.detail = 0;
    options.queueAs = classOf(message);
    return send(wrapped, to, options);
  } catch (const yul::crypto::crypto_error& error) {
    // An empty nonce is taken to mean that randomBytes failed; once it is filled, a later step
    // did.
    return fail(nonce.empty() ? "generate nonce to encrypt" : "encrypt", ": ", error.what());
  } catch (const yul::yul_im::invalid_message& error) {
    return fail("encrypt", ": ", error.what());
  }
}

// whileUnregistered lets a message out before registration and also exempts it from the limit on
// answers.
YulImSender::Outcome YulImSender::sendToServer(const MessageTle& message, bool whileUnregistered,
                                               yul::hvx::RateLimiter::DequeueFunction onDequeue,
                                               bool mayQueue) const {
  return prv_sendToService(message, serverOf(core_.profile), whileUnregistered,
                           std::move(onDequeue), mayQueue);
}

YulImSender::Outcome YulImSender::sendToRelayService(const MessageTle& message) const {
  return prv_sendToService(message, {core_.profile.relayServiceAddress(), {}}, false, {}, true);
}

YulImSender::Outcome YulImSender::prv_sendToService(
    const MessageTle& message, const yul::hvx::Endpoint& to, bool whileUnregistered,
    yul::hvx::RateLimiter::DequeueFunction onDequeue, bool mayQueue) const {
  const auto id = core_.ids.next();
  std::string packet;
  if (!serializer_.serialize(message, packet, {})) return {Result::PermanentFailure, id};
  dumpSent(dumpLevel(), message, packet);
  auto out = MessageOut::toEndpoint(to, id, packet);
  out.serverKey = options_.serverKey;
  out.kind.code = message.type();
  out.mode = DeliveryInfoMode::AckedOrError;
  // Cause::Packet makes this count as an answer if a packet from a valid pin is being handled, so
  // prv_mayAnswer can have it dropped.
  return {prv_pass(out, message.type(), std::move(onDequeue), mayQueue, Cause::Packet,
                   whileUnregistered),
          id};
}

YulImSender::Outcome YulImSender::sendProxied(const std::vector<std::string>& pins,
                                              std::string_view frame) const {
  const auto id = core_.ids.next();
  // The type is read from the first byte, so an empty frame has to be turned away before that.
  if (frame.empty()) {
    YUL_LOG(2) << name
               << ": Unable to serialize proxied YUL_IM message with empty pre-serialized TLE";
    return {Result::PermanentFailure, id};
  }
  std::string packet;
  const int type = static_cast<std::uint8_t>(frame[0]);
  // No pins means the server. This also settles the rest: the server gets no packet info, its own
  // endpoint and key, and reports of all kinds; people get packet info, the peer key and Acked
  // only.
  const bool isForServer = pins.empty();
  serializer_.serializeRaw(frame, packet, {.withPacketInfo = !isForServer});
  YUL_LOG(7) << name << ": Sending proxied YUL_IM TLE type=" << static_cast<Type::type>(type);
  auto out = isForServer ? MessageOut::toEndpoint(serverOf(core_.profile), id, packet)
                         : MessageOut{.id = id,
                                      .data = packet,
                                      .to = core_.profile.relayServiceAddress(),
                                      .qualifiers = pins};
  out.serverKey = isForServer ? options_.serverKey : options_.peerKey;
  out.kind.code = type;
  out.mode = isForServer ? DeliveryInfoMode::All : DeliveryInfoMode::Acked;
  return {prv_pass(out, type, {}, true), id};
}

// Limits what others can make this device send. What the user caused passes freely, and so do
// answers to contacts, which use up no allowance. An answer about a file first draws on
// fileAnswers_, one allowance for all askers, and falls back on answers_ when that is spent.
bool YulImSender::prv_mayAnswer(Cause cause) const {
  if (cause == Cause::User || !yul::pin::isValid(asker_)) return true;  // nobody's, or a server's
  const std::string pin(asker_);
  bool isContact = false;
  // If the lookup fails, isContact stays false and the pin counts as unknown.
  const bool isKnown = data::succeeds(
      [&] { isContact = data::User::find(core_.db, {.pin = yul::pin::Pin(pin)}).isContact(); });
  // A known pin has an allowance of its own, while all unknown ones share that of the empty key.
  // Ten strangers together thus get no more than one would, and strangers add no keys.
  return isContact || (cause == Cause::File && fileAnswers_.take("")) ||
         answers_.take(isKnown ? pin : "");
}

// prv_mayAnswer is asked last because asking can use up allowance, which a message dropped for
// another reason must not do. onDequeue goes to the transport alone: if a check turns the message
// away it is never called, and the caller has just the result to go by.
YulImSender::Result::type YulImSender::prv_pass(const MessageOut& message, int type,
                                                yul::hvx::RateLimiter::DequeueFunction onDequeue,
                                                bool mayQueue, Cause cause,
                                                bool whileUnregistered) const {
  const auto& profile = *core_.profile.operator->();
  const auto typeName = static_cast<Type::type>(type);  // prints as its name
  // Messages to people carry peerKey, so they pass here even without registration, as long as the
  // two keys differ.
  if (!profile.isRegistered && message.serverKey == options_.serverKey && !whileUnregistered) {
    return Result::NotRegistered;
  }
  YUL_LOG(5) << name << ": Sending YUL_IM " << typeName << " as " << message;
  if (profile.isBlocked) {
    // Compares type and not the kind's code, which may hold flag bits or the type inside an
    // ephemeral message.
    if (type != Type::ClientStatus && type != Type::PlatformControlMultiResponse) {
      YUL_LOG(3) << name << ": Admin blocked; dropping outbound " << typeName << " as " << message;
      return Result::PermanentFailure;
    }
    YUL_LOG(5) << name << ": Admin blocked but allowing " << typeName
               << " to be sent as it is a mechanism to be unblocked in the future";
  }
  // Registering answers nobody, whatever has set it off.
  if (!whileUnregistered && !prv_mayAnswer(cause)) {
    YUL_LOG(4) << name << ": Strangers have had their answers for now; dropping outbound "
               << typeName << " as " << message;
    // Callers can't tell this from a queue that is really full; only the log shows the difference.
    return Result::QueueFull;
  }
  using Passed = yul::hvx::RateLimiter::SendResult;
  const auto result = core_.transport.sendYulIm(message, std::move(onDequeue), mayQueue);
  if (result != Passed::Sent) {
    YUL_LOG(5) << name << ": " << result << " sending YUL_IM " << typeName << " as " << message;
  }
  // Without a default case a compiler can warn when SendResult gets a new value; until it is
  // handled, such a value comes back as PermanentFailure.
  switch (result) {
    case Passed::Sent:
      return Result::Sent;
    case Passed::Queued:
      return Result::Queued;
    case Passed::QueueFull:
      return Result::QueueFull;
    case Passed::PermanentFailure:
      break;
  }
  return Result::PermanentFailure;
}

void YulImSender::dump(const MessageTle& message, const yul::hvx::Endpoint& from) const {
  YUL_LOG(dumpLevel()) << name << ": Received from " << from << ":\n" << message.name();
}

// Until setup has succeeded the options choose the level, afterwards it is 7. dump and dumpSent
// both get it from here, so the two directions show up together.
int YulImSender::dumpLevel() const {
  return core_.profile.setupState() == data::SyncState::Success ? 7 : options_.setupLogLevel;
}

std::ostream& operator<<(std::ostream& out, YulImSender::Result::type result) {
  using Result = YulImSender::Result;
  return yul::log::printName(out, result,
                             {{Result::Sent, "Sent"},
                              {Result::Queued, "Queued"},
                              {Result::QueueFull, "QueueFull"},
                              {Result::PermanentFailure, "PermanentFailure"},
                              {Result::NotRegistered, "NotRegistered"},
                              {Result::MessageOutstanding, "MessageOutstanding"},
                              {Result::ProtectedEncryptionFailure, "ProtectedEncryptionFailure"}});
}

}  // namespace kmx::hvx
