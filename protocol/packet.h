#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/packet_info.h"

// A packet, the unit that goes to the relay and comes from it: the version byte 0x10, perhaps a
// PacketHeader, messages one after another, and perhaps a zero byte and a PacketInfo.
namespace yul::yul_im {

struct RecipientAddress {
  std::optional<std::int64_t> registrationId;
  std::string pin;

  explicit RecipientAddress(std::string pin, std::optional<std::int64_t> registrationId = {});
  // With the registration id of the packet's sender, if it is known.
  RecipientAddress(std::string pin, const PacketInfo* info);
};

// "5/2a000001", or the PIN alone.
std::ostream& operator<<(std::ostream& out, const RecipientAddress& address);
void toString(const RecipientAddress& address, std::string& out);  // appends

// Writes packets into an empty string. When that fails it logs why and returns false, and what the
// string then holds is of no use.
class Serializer {
 public:
  struct PacketInfoData {
    ClientVersion::type clientVersion{};
    std::int32_t clientCapabilities = 0;
    std::optional<std::int64_t> registrationId;
  };
  using FillPacketInfo = std::function<void(PacketInfoData&)>;

  struct Options {
    bool withPacketInfo = false;
    std::optional<MessagePriority::type> priority = {};  // brings a PacketInfo too
  };

  explicit Serializer(FillPacketInfo fillPacketInfo);

  bool serialize(const MessageTle& message, std::string& out, const Options& options) const;
  // For the bytes of a message that someone else has written; never fails.
  void serializeRaw(std::string_view frame, std::string& out, const Options& options) const;
  bool serializeWithHeader(std::string& out, const MessageTle& message, std::int32_t messageType,
                           std::int32_t endPoint, std::string sourceAddressType,
                           std::string sourceAddress, std::string destinationAddressType,
                           std::string destinationAddress, const Options& options) const;
  bool serializeToRecipients(const RecipientAddress& source,
                             const std::vector<RecipientAddress>& recipients,
                             const MessageTle& message, std::int32_t messageType, std::string& out,
                             const Options& options) const;

 private:
  void begin(std::string& out) const;
  void appendPacketInfo(std::string& out, const Options& options) const;
  template <typename Write>
  bool attempt(const MessageTle& message, Write write) const;

  FillPacketInfo fillPacketInfo_;
};

// Takes a packet apart without decoding its messages, or throws invalid_message. The packet must
// outlive it.
//
// Each frame from begin to end is a message: its first byte, a Message::type, names the class whose
// reading constructor takes it and moves on to the next.
struct Deserializer {
  explicit Deserializer(std::string_view packet);

  const std::uint8_t* begin;
  const std::uint8_t* end;
  std::size_t count = 0;  // of messages
  std::uint8_t version;
  std::unique_ptr<PacketHeader> header;
  std::unique_ptr<PacketInfo> info;
};

std::ostream& operator<<(std::ostream& out, const Serializer&);
std::ostream& operator<<(std::ostream& out, const Deserializer&);

}  // namespace yul::yul_im
