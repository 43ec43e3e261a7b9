// A text on its way to the members of a group, and the history that a new member gets. The members
// are stored; the relay is a list.
#include <benchmark/benchmark.h>

#include "groups/common/record_names.h"
#include "runtime/db/transaction.h"
#include "runtime/log/sinks.h"
#include "testing/groups_circle.h"

namespace {

using namespace kgx;
using testing_support::Circle;
using Status = yul::hvx::DeliveryInfo::Status;

constexpr char words[] = "Shall we meet at the usual place tonight? I would be there at eight.";

// From the sender's queue to the relay's last report.
void text(benchmark::State& state) {
  // Keeps the writing of logs out of the measured time.
  yul::log::useNoSink();
  const bool isProtected = state.range(2);
  Circle circle(isProtected);
  auto& ann = circle.ann;
  const auto key = ann->keyManager.getMemberKey(Circle::groupId, circle.bob.pin).value();
  // The circle already has three members, so 3 adds none and 50 adds 47, with the pins "3" to
  // "49". All share Bob's public keys, which spares making new ones.
  for (auto member = 3; member < state.range(0); ++member) {
    ann->keyManager.addPublicKeys(Circle::groupId, Pin(std::to_string(member)), key.signingKey,
                                  key.encryptionKey);
  }
  // Counts from 1 because the circle's own group is the first: 30 founds 29 more.
  for (auto group = 1; group < state.range(1); ++group)
    Circle::found(ann, std::to_string(group) + "~Ab3_x9Q", isProtected);

  for (auto _ : state) {
    ann->syncSender.processRecord(Circle::groupId, tables::messagesOf("chat"),
                                  {keys::message(utils::nowMs(), ann.pin), words},
                                  sync::OpType::Send, sync::GroupSyncSender::To::AllMembers);
    // Empties the list for the next round; at(0) throws if nothing was sent.
    const auto packet = std::exchange(ann.sent, {}).at(0);
    // Both reports are part of the measured time, and leave no packet unreported between rounds.
    for (const auto status : {Status::Acked, Status::Delivered}) ann.report(packet, status);
  }
}
// Each later set of arguments changes one value of the first, so a difference in time can be put
// down to it.
BENCHMARK(text)
    ->ArgNames({"members", "groups", "protected"})
    ->Args({3, 1, 0})
    ->Args({50, 1, 0})
    ->Args({3, 30, 0})
    ->Args({3, 1, 1})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

// Sent, and applied by the new member.
void history(benchmark::State& state) {
  yul::log::useNoSink();
  Circle circle(true);
  auto& ann = circle.ann;
  ann->db.addConversation(Circle::groupId, "chat", "label");
  const auto chat = ann->db.getConversationData(Circle::groupId, "chat")->conversationId;
  // One transaction for all rows, committed before the timing starts.
  yul::db::Transaction transaction(ann->db.database());
  const std::uint64_t now = utils::nowMs();
  // One message per millisecond, ending just before now: the key is made of time and author, so
  // equal times would collide.
  for (std::uint64_t time = now - state.range(0); time < now; ++time) {
    ann->db.writeChatRecord({.convId = chat,
                             .key = keys::message(time, ann.pin),
                             .message = words,
                             .time = time,
                             .authorPin = ann.pin,
                             .creatorPin = ann.pin},
                            false);
  }
  transaction.commit();

  for (auto _ : state) {
    // Bob's greeting makes Ann send him the history, and carry() delivers it.
    circle.tell(circle.bob, ann, {msg::kgxd::HelloMessage{tables::admin}});
    circle.carry();
  }
  // Looked up by name in Bob's own database, whose conversation id needn't equal Ann's. A short
  // count is an error, lest an incomplete run pass for a fast one.
  const auto got = circle.bob->db.getConversationData(Circle::groupId, "chat");
  if (!got || circle.bob->db.getChatRecordCount(got->conversationId) != state.range(0))
    state.SkipWithError("messages are missing");
  state.SetItemsProcessed(state.range(0));
}
// A single iteration, since in a second one Bob would already have the messages; the item count
// above relies on this too.
BENCHMARK(history)->Arg(1000)->Arg(10000)->Iterations(1)->UseRealTime()->Unit(
    benchmark::kMillisecond);

}  // namespace
