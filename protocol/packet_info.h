/*
 * Holds what travels around a packet's messages, as structures that can be built from values or
 * from bytes. The reading constructors take pos by reference and leave it behind what they have
 * read, so the Deserializer can go on from there. Each class names its fields once, in a private
 * describe that the base class calls.
 */
#pragma once

#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Lies inside a PacketHeader as its data, so it has a name but no type code of its own.
struct PacketHeaderData final : Structure<"PacketHeaderData"> {
  std::int32_t endPoint;
  std::string sourceAddressType;
  std::string sourceAddress;
  std::string destinationAddressType;
  std::string destinationAddress;
  std::int32_t messageType;

  PacketHeaderData(std::int32_t endPoint, std::string sourceAddressType, std::string sourceAddress,
                   std::string destinationAddressType, std::string destinationAddress,
                   std::int32_t messageType);
  PacketHeaderData(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Stands before the message and names its source and destination.
struct PacketHeader final : Coded<Message::PacketHeader> {
  std::int16_t type;
  // Not null: the constructor from values refuses that.
  std::unique_ptr<PacketHeaderData> data;

  PacketHeader(std::int16_t type, std::unique_ptr<PacketHeaderData> data);
  PacketHeader(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Stands behind the message and describes the sending client.
struct PacketInfo final : Coded<Message::PacketInfo> {
  ClientVersion::type clientVersion;
  std::int32_t sequence;
  std::int64_t timestamp;  // milliseconds
  std::int32_t macAlgorithm;
  // Empty when the sender gave none; a RecipientAddress made from it then has none either.
  std::optional<std::int64_t> registrationId;
  std::optional<std::int32_t> clientCapabilities;  // Capabilities bits
  std::optional<MessagePriority::type> priority;

  PacketInfo(ClientVersion::type clientVersion, std::int32_t sequence, std::int64_t timestamp,
             std::int32_t macAlgorithm, std::optional<std::int64_t> registrationId,
             std::optional<std::int32_t> clientCapabilities,
             std::optional<MessagePriority::type> priority);
  PacketInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
