/*
 * Packs what a SyncQueue holds into as few messages as the size limit and the given order allow,
 * and sends them to the queue's destinations. The pack step adds one part at a time and flushes
 * the message when the next part wouldn't fit; a last flush sends the remainder. The queue itself
 * isn't changed, as process() still needs its records afterwards.
 */
#include "groups/common/constants.h"
#include "groups/common/text.h"
#include "groups/core/host/core.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "groups/sync/wire/kgxd_message.h"
#include "runtime/log/log.h"

namespace kgx::sync {

void SyncQueue::prv_sendRecordMessages(bool allDelivered) {
  using namespace msg::kgxd;
  constexpr char operation[] = "::prv_sendRecordMessages: ";
  YUL_LOG(8) << logName << operation << *this;

  std::unique_ptr<OutgoingKgxdMessage> message;
  std::size_t outer = 0, inner = 0;
  const auto flush = [&] {
    // The message can be empty here, if the only part was too big to be added.
    if (!message->estimatedSize()) return;
    core_.core.sendToGroupMembers(group_, destinations, *message, sendOptions);
    message->clear();
    ++outer;
  };
  const auto pack = [&](const Datum& datum) {
    if (!message) message = core_.syncSender.createMessage(group_);
    const std::size_t size = serializedSize(datum);
    if (size > maxDatumsSize) {
      YUL_LOG(2) << logName << operation << "inner msg is too big to send size=" << size;
      // Only this part is left out; the ones after it are still packed.
      return;
    }
    // With a limit of 100, say, parts of 60, 30 and 20 make two messages: 60 with 30, then 20.
    if (message->estimatedSize() + size > maxDatumsSize) flush();
    message->addInnerMessage(datum);
    ++inner;
  };

  const std::uint64_t now = utils::nowMs();
  if (hello) pack(HelloMessage{tables::admin});
  if (ping) pack(PingMessage{});
  for (const auto& queued : records_) {
    if (queued.isSendable()) pack(RecordMessage{queued.table, queued.record});
  }
  for (const auto& table : tables_) pack(CreateTableMessage{table.name, now});
  // Packed last, so that it follows the deletions it belongs to.
  if (allDelivered) pack(AllDeliveredMessage{now});
  // No part was packed, so no message was ever created.
  if (!message) {
    YUL_LOG(7) << logName << operation << "nothing to send";
    return;
  }
  flush();
  YUL_LOG(6) << logName << operation << "sent outer=" << outer << " inner=" << inner << " messages";
}

}  // namespace kgx::sync
