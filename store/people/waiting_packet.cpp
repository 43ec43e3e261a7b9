/*
 * Keeps packets in the WaitingPackets table until they are handled: store notes the row id in the
 * packet, remove deletes by that id, and loadAll reads back what is left in id order.
 */
#include "store/people/waiting_packet.h"

#include "store/rows.h"

namespace kmx::data {

using db::Query;

namespace {
constexpr std::string_view className = "kmx::data::WaitingPacket";
// Written by store for a packet without an account and turned back into an empty optional by
// loadAll, so 0 can't serve as a real registration id.
constexpr std::int64_t noAccount = 0;
}  // namespace

bool WaitingPacket::store(MasterDb& db) {
  return succeeds(className, ": Error storing a packet: ", [&] {
    // Id 0 means not stored yet and goes in as nullopt, while a packet loaded with id 7 is put
    // under 7 again.
    id = db::Insert(db, "WaitingPackets")
             .put("WaitingPacketId", id ? std::optional(id) : std::nullopt)
             .put("RegistrationId", registrationId.value_or(noAccount))
             .put("Pin", from)
             .put("ContentType", contentType)
             .put("Timestamp", timestamp)
             .put("Data", db::Bytes{data})
             .run();
  });
}

bool WaitingPacket::remove(MasterDb& db) const {
  return succeeds(className, ": Error removing a packet: ", [&] {
    Query(db, "delete from WaitingPackets where WaitingPacketId = @id").bind("@id", id).run();
  });
}

bool WaitingPacket::loadAll(MasterDb& db, std::vector<WaitingPacket>& packets) {
  return succeeds(className, ": Error retrieving packets: ", [&] {
    Query rows(db,
               "select WaitingPacketId, RegistrationId, Pin, ContentType, Timestamp, Data"
               " from WaitingPackets order by WaitingPacketId");
    db::forEachRow(className, rows, packets, [&] {
      auto& packet = packets.emplace_back();
      rows >> packet.id >> packet.registrationId >> packet.from >> packet.contentType >>
          packet.timestamp >> yul::db::blob(packet.data);
      if (packet.registrationId == noAccount) packet.registrationId.reset();
      packet.isOld = true;
    });
  });
}

}  // namespace kmx::data
