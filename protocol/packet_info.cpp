/*
 * Lists the fields of a packet's header and trailer. Each describe hands tag, name and member to a
 * visitor, and since the classes have no other account of their fields, reading, writing and
 * printing all rest on it. The tags are what stands in the bytes, so changing one breaks the
 * exchange with other clients, while a name shows in printed text and errors.
 */
#include "protocol/packet_info.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

PacketHeaderData::PacketHeaderData(std::int32_t endPoint, std::string sourceAddressType,
                                   std::string sourceAddress, std::string destinationAddressType,
                                   std::string destinationAddress, std::int32_t messageType)
    : endPoint(endPoint),
      sourceAddressType(std::move(sourceAddressType)),
      sourceAddress(std::move(sourceAddress)),
      destinationAddressType(std::move(destinationAddressType)),
      destinationAddress(std::move(destinationAddress)),
      messageType(messageType) {}

void PacketHeaderData::describe(FieldVisitor& field) {
  field(1, "endPoint", endPoint);
  field(2, "sourceAddressType", sourceAddressType);
  field(3, "sourceAddress", sourceAddress);
  field(4, "destinationAddressType", destinationAddressType);
  field(5, "destinationAddress", destinationAddress);
  field(6, "messageType", messageType);
}

PacketHeader::PacketHeader(std::int16_t type, std::unique_ptr<PacketHeaderData> data)
    : type(type), data(std::move(data)) {
  // Comes after data is set, so that a null pointer is refused here and not when the packet is
  // written.
  checkArguments();
}

void PacketHeader::describe(FieldVisitor& field) {
  field(1, "type", type);
  field(2, "data", data, Required);
}

PacketInfo::PacketInfo(ClientVersion::type clientVersion, std::int32_t sequence,
                       std::int64_t timestamp, std::int32_t macAlgorithm,
                       std::optional<std::int64_t> registrationId,
                       std::optional<std::int32_t> clientCapabilities,
                       std::optional<MessagePriority::type> priority)
    : clientVersion(clientVersion),
      sequence(sequence),
      timestamp(timestamp),
      macAlgorithm(macAlgorithm),
      registrationId(registrationId),
      clientCapabilities(clientCapabilities),
      priority(priority) {}

void PacketInfo::describe(FieldVisitor& field) {
  field(1, "clientVersion", clientVersion);
  field(2, "sequence", sequence);
  field(3, "timestamp", timestamp);
  field(4, "macAlgorithm", macAlgorithm);
  // Tag 5 is skipped; closing the gap would shift the tags behind it. Absent optional values take
  // no bytes.
  field(6, "registrationId", registrationId);
  field(7, "clientCapabilities", clientCapabilities);
  field(8, "priority", priority);
}

}  // namespace yul::yul_im
