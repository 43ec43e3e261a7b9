/*
 * Builds packets around messages and takes received ones apart. Each way of writing starts with
 * the version byte, adds its frame and ends with the optional trailer; serializeToRecipients only
 * joins the addresses and hands over to serializeWithHeader. Reading walks one pointer through the
 * same order and steps over frames by their size, so messages stay undecoded. Trouble travels as
 * invalid_message: writers that take a MessageTle turn it into false and a log line, while the
 * Deserializer lets it out.
 */
#include "protocol/packet.h"

#include <chrono>
#include <ostream>
#include <utility>

#include "protocol/bits.h"
#include "runtime/io/clock.h"
#include "runtime/log/log.h"

namespace yul::yul_im {
namespace {

constexpr std::uint8_t kVersion = 0x10;
constexpr const char* kAddressType = "urn:kmx:mpop";

std::int64_t nowInWholeSeconds() {
  using namespace std::chrono;
  // Rounds down to the second but keeps the unit: 1234567 ms become 1234000.
  return milliseconds(floor<seconds>(io::WallClock::now())).count();
}

// The size of a read receipt in its old form, which has its conversation behind the frame; 0 when
// the bytes are no such receipt.
std::size_t oldReceiptSize(const std::uint8_t* pos, const std::uint8_t* end) {
  constexpr std::size_t conversationAt = 8;
  const auto available = static_cast<std::size_t>(end - pos);
  // A size of 4 covers the message id alone, so the conversation must lie behind the frame.
  if (available < 2 || pos[0] != Message::ReadReceipt || pos[1] != 4) return 0;
  // Stays in the log text when even the two length bytes are missing, and is emptied when only the
  // conversation is cut short.
  const char* problem = " length";
  if (available >= conversationAt) {
    const std::uint8_t* lengthAt = pos + conversationAt - 2;
    // For 08 04 aa bb cc dd 00 02 61 62 the length at offset 6 is 2, which makes 10.
    const std::size_t size = conversationAt + bits::read<std::uint16_t>(lengthAt, end);
    if (size <= available) return size;
    problem = "";
  }
  YUL_LOG(4) << "yul::yul_im::Deserializer: Legacy ReadReceipt was too short for conversationId"
             << problem << "; will try to parse as normal TLE";
  return 0;
}

// Moves pos to the end of the frame that begins there.
void skipFrame(const std::uint8_t*& pos, const std::uint8_t* end) {
  // Tried first, since the frame's own size stops before the conversation, whose length, say 00
  // 02, would then pass for the zero byte that ends the messages.
  if (const std::size_t size = oldReceiptSize(pos, end)) {
    YUL_LOG(7) << "yul::yul_im::Deserializer: Found legacy ReadReceipt of length=" << size;
    pos += size;
    return;
  }
  try {
    bits::TleView frame;
    bits::readTle(frame, pos, end);
    pos = frame.end;
  } catch (const bits::invalid_tle& e) {
    // Callers are promised invalid_message, so the lower layer's exception must not get out.
    throw invalid_message(std::string("YUL_IM TLE serialization invalid: ") + e.what());
  }
}

// Whether nothing but zero bytes is left.
bool isAtEnd(const std::uint8_t* pos, const std::uint8_t* end) {
  if (!bits::allZero(pos, end)) return false;
  if (pos != end) {
    YUL_LOG(4) << "yul::yul_im::Deserializer: Ignoring " << end - pos
               << " extra zero byte(s) at the end of the message";
  }
  return true;
}

// Expects pos behind the separating zero byte. The end is checked twice: before reading, as zeros
// alone mean no PacketInfo, and after, when the constructor has moved pos.
std::unique_ptr<PacketInfo> readTrailer(const std::uint8_t* pos, const std::uint8_t* end) {
  if (isAtEnd(pos, end)) return nullptr;
  auto info = std::make_unique<PacketInfo>(pos, end);
  if (!isAtEnd(pos, end)) {
    throw invalid_message("YUL_IM unexpected content after PacketInfo TLE of size=" +
                          std::to_string(end - pos));
  }
  return info;
}

}  // namespace

RecipientAddress::RecipientAddress(std::string pin, std::optional<std::int64_t> registrationId)
    : registrationId(registrationId), pin(std::move(pin)) {}

RecipientAddress::RecipientAddress(std::string pin, const PacketInfo* info)
    : RecipientAddress(std::move(pin), info ? info->registrationId : std::nullopt) {}

std::ostream& operator<<(std::ostream& out, const RecipientAddress& address) {
  if (address.registrationId) out << *address.registrationId << '/';
  return out << address.pin;
}

void toString(const RecipientAddress& address, std::string& out) {
  if (address.registrationId) out.append(std::to_string(*address.registrationId)).append("/");
  out += address.pin;
}

Serializer::Serializer(FillPacketInfo fillPacketInfo)
    : fillPacketInfo_(std::move(fillPacketInfo)) {}

void Serializer::begin(std::string& out) const {
  out.reserve(1024);
  out.push_back(kVersion);
}

void Serializer::appendPacketInfo(std::string& out, const Options& options) const {
  if (!options.withPacketInfo && !options.priority) return;
  PacketInfoData data;
  // Asked anew for each packet with a PacketInfo; an empty function would throw something that
  // attempt doesn't catch.
  fillPacketInfo_(data);
  out.push_back(0);
  PacketInfo(data.clientVersion, 0, nowInWholeSeconds(), 0, data.registrationId,
             data.clientCapabilities, options.priority)
      .write(out);
}

// What can't be written holds people's words, so the log names it only.
template <typename Write>
bool Serializer::attempt(const MessageTle& message, Write write) const {
  // Runs write before returning, so the callers' lambdas can capture by reference. Exceptions of
  // other kinds pass through.
  try {
    write();
    return true;
  } catch (const invalid_message& e) {
    YUL_LOG(2) << *this << ": Unable to serialize YUL_IM " << message.name() << ": " << e.what();
    return false;
  }
}

bool Serializer::serialize(const MessageTle& message, std::string& out,
                           const Options& options) const {
  return attempt(message, [&] {
    begin(out);
    message.write(out);
    appendPacketInfo(out, options);
  });
}

void Serializer::serializeRaw(std::string_view frame, std::string& out,
                              const Options& options) const {
  // The frame goes in unchecked. It must be whole, as a reader finds the PacketInfo by stepping
  // over it.
  begin(out);
  out += frame;
  appendPacketInfo(out, options);
}

bool Serializer::serializeWithHeader(std::string& out, const MessageTle& message,
                                     std::int32_t messageType, std::int32_t endPoint,
                                     std::string sourceAddressType, std::string sourceAddress,
                                     std::string destinationAddressType,
                                     std::string destinationAddress, const Options& options) const {
  return attempt(message, [&] {
    begin(out);
    const PacketHeader header(
        0, std::make_unique<PacketHeaderData>(
               endPoint, std::move(sourceAddressType), std::move(sourceAddress),
               std::move(destinationAddressType), std::move(destinationAddress), messageType));
    YUL_LOG(7) << *this << ": Including PacketHeader with " << message.name() << ":\n" << header;
    // Has to follow the version byte directly, the one place where the Deserializer looks for it.
    header.write(out);
    message.write(out);
    appendPacketInfo(out, options);
  });
}

bool Serializer::serializeToRecipients(const RecipientAddress& source,
                                       const std::vector<RecipientAddress>& recipients,
                                       const MessageTle& message, std::int32_t messageType,
                                       std::string& out, const Options& options) const {
  std::string from, to;
  toString(source, from);
  for (const RecipientAddress& recipient : recipients) {
    if (&recipient != &recipients.front()) to += ';';
    toString(recipient, to);
  }
  // A PacketInfo that comes with the priority alone leaves endPoint at 1.
  return serializeWithHeader(out, message, messageType, options.withPacketInfo ? 0 : 1,
                             kAddressType, std::move(from), kAddressType, std::move(to), options);
}

Deserializer::Deserializer(std::string_view packet) {
  if (packet.empty()) throw invalid_message("YUL_IM message too small; size=0");
  const auto* pos = reinterpret_cast<const std::uint8_t*>(packet.data());
  const auto* const packetEnd = pos + packet.size();
  version = *pos++;
  if (version != kVersion) {
    throw invalid_message("YUL_IM serialization version=" + std::to_string(version) +
                          " not supported");
  }
  if (pos != packetEnd && *pos == Message::PacketHeader) {
    header = std::make_unique<PacketHeader>(pos, packetEnd);
  }
  // The header's constructor has moved pos, so this is the first message with or without a header.
  begin = pos;
  // Each round moves pos past a whole frame or throws; a zero byte where a type is due ends the
  // messages.
  for (; pos != packetEnd && *pos; ++count) skipFrame(pos, packetEnd);
  end = pos;
  if (pos != packetEnd) info = readTrailer(pos + 1, packetEnd);
}

std::ostream& operator<<(std::ostream& out, const Serializer&) {
  return out << "yul::yul_im::Serializer";
}

std::ostream& operator<<(std::ostream& out, const Deserializer&) {
  return out << "yul::yul_im::Deserializer";
}

}  // namespace yul::yul_im
