/*
 * Lets three engines in one process share a group without a network. The constructor founds the
 * group in each engine separately and then spreads Ann's group key, the public keys and the
 * registrations. After that, tell() hands records straight to one engine, while carry() takes what
 * the engines have sent to its recipients. All three run on one loop, which apply() turns until a
 * packet has been dealt with.
 */
#include "testing/groups_circle.h"

#include <algorithm>

#include "groups/common/record_names.h"

namespace testing_support {

using namespace kgx;
using database::Record;
using Status = yul::hvx::DeliveryInfo::Status;

Circle::Circle(bool isProtected, const std::string& settings)
    : ann(loop, "2a000001", 1001, settings),
      bob(loop, "2b000002", 1002, settings),
      cat(loop, "2c000003", 1003, settings) {
  const auto all = {&ann, &bob, &cat};
  for (auto* engine : all) found(*engine, name, isProtected);
  // A second pass, since the keys copied here exist only after all three have founded the group.
  // groupId is used with every engine, so the group must have the same id in each database.
  for (auto* engine : all) {
    auto& here = *engine;
    if (isProtected)
      here->keyManager.storeSymmetricKey(group(here), ann->keyManager.loadSymmetricKey(group(ann)));
    here->db.createRecord(groupId, tables::admin, {keys::admin(ann.pin), ""});
    for (auto* member : all) {
      const auto key = (*member)->keyManager.getMemberKey(groupId, member->pin).value();
      if (member != engine)
        here->keyManager.addPublicKeys(groupId, member->pin, key.signingKey, key.encryptionKey);
      here->db.createRecord(groupId, tables::memberInfo,
                            Record::ofBytes(keys::registrationId(member->pin),
                                            utils::fromUint64(member->registrationId)));
    }
    here.shown.clear();
    here.sent.clear();
  }
}

data::Group Circle::found(TestEngine& engine, const std::string& uniqueName, bool isProtected) {
  const auto id = engine->db.createGroupFromUniqueName(uniqueName, "", 0).value().id();
  // Written before the group is read back, so that the group given to the key manager can reflect
  // it.
  if (isProtected) engine->db.createRecord(id, tables::settings, {keys::isProtected, ""});
  const auto group = engine->db.readGroup(id).value();
  if (isProtected) engine->keyManager.generateSymmetricKey(group);
  engine->keyManager.generateLocalKeyRecords(group, isProtected);
  engine->db.setSelfJoinTimeForGroup(id);
  return group;
}

Circle::Packet Circle::pack(TestEngine& from, const Datums& datums) {
  const auto message = from->syncSender.createMessage(group(from));
  for (const auto& datum : datums) message->addInnerMessage(datum);
  utils::DataBuffer out;
  message->serialize(out);
  return {unsent::kgxd, {}, from->outside.nextId(), out.bytes()};
}

Circle::Datums Circle::open(const TestEngine& from, const Packet& packet) {
  utils::DataBuffer in(packet.data);
  const auto own = group(ann);
  // Ann's group key opens packets of all three, as they share it. Signatures are accepted
  // unchecked.
  return msg::kgxd::IncomingKgxdMessage::construct(
             in, from.pin, 1,
             {.crypto = crypto(),
              .localPin = {},
              .groupKey = own.isProtected() ? ann->keyManager.loadSymmetricKey(own) : "",
              .verify = [](auto...) { return true; },
              .sharedSecret = {}})
      .value()
      .datums;
}

void Circle::apply(TestEngine& engine, std::uint32_t packetId) {
  while (engine->syncReceiver.isPending(packetId)) loop.spin();
}

void Circle::tell(TestEngine& from, TestEngine& to, const Datums& datums) {
  const Packet packet = pack(from, datums);
  to.receive(from.pin.text(), packet);
  apply(to, packet.id);
}

void Circle::carry() {
  const auto all = {&ann, &bob, &cat};
  // Receiving can make an engine send again, so the rounds go on until none has anything left.
  while (!std::ranges::all_of(all, [](auto* engine) { return engine->sent.empty(); })) {
    for (auto* from : all) {
      // Emptied before delivery, so packets sent meanwhile wait for a later round.
      for (const auto& packet : std::exchange(from->sent, {})) {
        const Packet carried = underway(*from, packet);
        from->report(packet, Status::Acked);
        for (auto* to : all) {
          if (!std::ranges::count(packet.to, to->pin.text())) continue;
          to->receive(from->pin.text(), carried);
          // Waits for the id as it was sent, so underway() has to keep it.
          apply(*to, packet.id);
        }
        from->report(packet, Status::Delivered);
      }
    }
  }
}

}  // namespace testing_support
