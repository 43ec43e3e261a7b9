// Takes any bytes for a message of group data from a member: the whole message, or the payload
// under a good envelope. Nothing escapes the engine, and nothing of it stays stored.
//
// The first byte: bit 0, the group is protected; bit 1, the rest is the whole message.
#include <cstdlib>

#include "groups/common/message_context.h"
#include "runtime/log/sinks.h"
#include "testing/groups_circle.h"

using namespace kgx;
using testing_support::Circle;

namespace {

constexpr char protectedName[] = "Safe~Ab3_x9Q";
constexpr int inputsPerGroup = 5000;  // what one leaves behind, the next ones meet

// The payload as it is, in place of datums.
template <class Message>
struct Raw : Message {
  using Message::Message;
  std::string around(std::string_view payload) {
    this->payload_.writeString(payload, utils::DataBuffer::Length::None);
    utils::DataBuffer out;
    this->serialize(out);
    return out.bytes();
  }
};

// Ann writes to Bob, in a plain and in a protected group.
struct Members : Circle {
  Members() : Circle(false) {
    const auto safe = found(bob, protectedName, true);
    groupKey = bob->keyManager.loadSymmetricKey(safe);
    const auto key =
        ann->keyManager.getMemberKeyRecord(found(ann, protectedName, true).id(), ann.pin);
    bob->keyManager.createMemberKeyRecord(safe.id(), key.value());
  }

  bool areIntact() {
    return std::ranges::all_of(std::array{name, protectedName}, [this](const char* uniqueName) {
      const auto group = bob->db.getGroup(uniqueName);
      return group && bob->db.isMemberInGroup(group->id(), ann.pin);
    });
  }

  std::string seal(bool isProtected, std::string_view payload) {
    using namespace msg::kgxd;
    if (!isProtected)
      return Raw<OutgoingUnprotectedKgxdMessage>(name, [](auto) { return ""; }).around(payload);
    return Raw<OutgoingProtectedKgxdMessage>(
               protectedName, {testing_support::crypto(), ann.pin, counter, groupKey,
                               [this](auto... data) { return ann->keyManager.sign(data...); }})
        .around(payload);
  }

  std::string groupKey;
  std::uint32_t counter = 1;
  int inputs = 0;
};

std::optional<Members>& scene() {
  testing_support::crypto();  // outlives the members
  // Keeps the image library loaded: the fuzzer goes on reading its counters.
  static const testing_support::TempDir folder;
  static const kmx::img::ImageProcessor images(folder.path());
  static std::optional<Members> members;
  if (!members || members->inputs++ == inputsPerGroup) members.emplace();
  return members;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::useNoSink();
  scene();  // takes longer than an input may
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  auto& members = scene();
  auto& bob = members->bob;

  const std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
  const std::string bytes = data[0] & 2 ? std::string(rest) : members->seal(data[0] & 1, rest);
  bob.receive(members->ann.pin.text(), {unsent::kgxd, {}, 1, bytes});
  members->apply(bob, 1);
  bob.sent.clear();
  bob.shown.clear();

  if (!members->areIntact()) {  // a member may end the group, or leave
    members.reset();
    return 0;
  }
  std::vector<msg::MessageContext> stored;
  if (!bob->db.getAllIncomingMessages(stored) || !stored.empty()) std::abort();
  if (Circle::group(bob).isProtected() || !bob->db.getGroup(protectedName)->isProtected())
    std::abort();
  return 0;
}
