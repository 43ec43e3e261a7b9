#include "testing/wire.h"

#include "protocol/enumerations.h"

namespace testing_support {

using namespace yul::yul_im;

bool carries(const server::Packet& packet, Message::type type) {
  return packet.contentType == "YUL_IM" && *Deserializer(packet.data).begin == type;
}

void forge(server::Server& server, const server::Account& from, const server::Account& to,
           const MessageTle& message, std::uint32_t capabilities) {
  const Serializer serializer([&](Serializer::PacketInfoData& info) {
    info = {ClientVersion::Version10_0, std::int32_t(capabilities), from.registrationId};
  });
  std::string packet;
  serializer.serialize(message, packet, {.withPacketInfo = true});
  server.deliver(to.pin, {.from = from.pin, .contentType = "YUL_IM", .data = packet});
}

}  // namespace testing_support
