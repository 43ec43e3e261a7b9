/*
 * Deletes messages whose time is up and keeps a single timer for all conversations. The timer is
 * set from the earliest next expiry in the database; when it fires, one conversation is handled,
 * its next expiry is recalculated and stored, and the timer is set again. Deleting goes by age
 * and, in protected groups, also by each record's own expiry. A system message may then mark the
 * gap, before the summary is reloaded, saved and sent to the user interface. Since the timer reads
 * the database, a new expiry must be stored before scheduling.
 */
#include "groups/core/conversations/message_expiry.h"

#include <algorithm>

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/chat/chat_manager.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/text/printed.h"

namespace kgx::core {

namespace {

using data::MessageKind;
using std::chrono::milliseconds;

constexpr auto& logName = ConversationManager::logName;

constexpr std::uint64_t longestWait = 30 * 86400000ull;  // ms; any later time is looked at again
constexpr std::chrono::minutes pauseAfterFailure{1};

}  // namespace

// The timer

void MessageExpiry::scheduleExpiryTimer() { prv_setTimer({}); }

// A set timer_ means that one is pending: the handler clears it on firing, and prv_setTimer clears
// it before looking for the next expiry.
void MessageExpiry::startExpiryTimerIfIdle() {
  if (!timer_) scheduleExpiryTimer();
}

void MessageExpiry::prv_setTimer(milliseconds leastDelay) {
  if (timer_) std::exchange(timer_, nullptr)->cancel();
  const auto first = core_.db.getCombinedNextExpiry();
  if (!first) {
    YUL_LOG(5) << logName << "::scheduleExpiryTimer: "
               << "Not setting a timer; no nextExpiry values found";
    return;
  }
  const std::uint64_t now = utils::certainNowMs();
  // An expiry in the past is raised to now, which gives a delay of 0 instead of an unsigned wrap:
  // with now at 1000 and an expiry of 400, 1000 - 1000 = 0. One 40 days ahead waits only 30; the
  // handler then finds nothing due and sets the timer again.
  const milliseconds delay(std::clamp(*first->nextExpiry, now, now + longestWait) - now);
  timer_ = core_.loop.schedule([this] { prv_handleExpiryTimer(); }, "groupMessageExpiryTimer",
                               std::max(delay, leastDelay));
}

// One conversation at a time.
void MessageExpiry::prv_handleExpiryTimer() {
  constexpr char operation[] = "::prv_handleExpiryTimer: ";
  timer_.reset();
  const auto due = core_.db.getCombinedNextExpiry();
  if (!due) {
    YUL_LOG(5) << logName << operation << "No nextExpiry values found, cancelling timer.";
    return;
  }
  // The same moment serves for deleting and for the check afterwards, so a message that falls due
  // in between isn't mistaken for a failure.
  const std::uint64_t now = utils::certainNowMs();
  yul::guarded(logName, [&] {
    // The return leaves only the lambda; the timer is still set again below.
    if (auto conversation = owner_.getConversation(due->groupId, due->name))
      return deleteExpiredMessages(*conversation, now);
    YUL_LOG(2) << logName << operation << "Couldn't find conversation";
    // Without this, the row would remain the earliest one and be picked at every firing, holding
    // up the others.
    core_.db.updateConversationNextExpiry(due->groupId, due->name, forever);
  });
  // An expiry that hasn't moved on means that deleting didn't succeed. Its delay would be 0, so
  // the pause keeps the timer from firing in a tight loop.
  const bool isStillDue = core_.db.getConversationNextExpiry(due->groupId, due->name) <= now;
  prv_setTimer(isStillDue ? pauseAfterFailure : milliseconds());
}

void MessageExpiry::updateNextExpiry(Conversation& conversation) {
  conversation.recalculateNextExpiry();
  scheduleExpiryTimer();
}

// Stored expiries were computed with the former setting, so each is recalculated. If the new one
// already lies in the past, deleteExpiredMessages may have skipped the conversation here, but the
// timer set at the end fires for it without delay.
void MessageExpiry::updateProtectedExpiry() {
  YUL_LOG(5) << logName << "::updateProtectedExpiry: ";
  std::vector<Conversation> all;
  owner_.listAllConversations(all);
  for (auto& conversation : all) {
    deleteExpiredMessages(conversation, utils::certainNowMs());
    conversation.recalculateNextExpiry();
  }
  scheduleExpiryTimer();
}

// Deleting

void MessageExpiry::deleteExpiredMessages(Conversation& conversation, std::uint64_t now) {
  constexpr char operation[] = "::deleteExpiredMessages: ";
  if (conversation.getNextExpiry() > now) {
    YUL_LOG(6) << logName << operation << "not time to expire for conversation "
               << conversation.name();
    return;
  }
  const auto group = owner_.getGroup(conversation, {logName, operation});
  if (!group) return;
  // Counted before anything is deleted, to tell at the end whether all messages went.
  const std::uint32_t id = conversation.id(), count = core_.db.getChatRecordCount(id);
  const std::uint64_t ttl = conversation.effectiveTtl();
  // A ttl greater than now, such as forever, has no cutoff, as the unsigned subtraction would
  // wrap. With now at 1000000 and a ttl of 400000, the cutoff is 600000, and messages up to that
  // time go.
  const bool hasCutoff = ttl <= now;
  // Even without a cutoff, a protected group goes on, because its records can expire by
  // themselves.
  if (!count || (!hasCutoff && !group->isProtected())) return updateNextExpiry(conversation);

  const std::uint64_t cutoff = hasCutoff ? now - ttl : 0;
  core_.db.sortUnsortedChatMessages(id);  // the notice takes a place before those that stay
  // Has to be read before deleting, which can remove the hidden records too.
  const std::uint64_t hiddenMaxOrderId = core_.db.getLatestChatRecordId(id, false, true);
  std::uint32_t deleted = hasCutoff ? prv_deleteUpTo(conversation, cutoff) : 0;
  if (group->isProtected()) deleted += prv_deleteByOwnExpiry(conversation, now);
  YUL_LOG(deleted ? 5 : 6) << logName << operation << "now=" << now << " ttl=" << ttl
                           << " expiryTime=" << cutoff << " deleteChats=" << deleted
                           << " oldMessageCount=" << count;
  // Comes before loadLatestMsg for two reasons: the notice needs the latest order id from before
  // the deletion, and the reloaded summary must take the notice into account.
  if (deleted) prv_insertExpiredSystemMessage(conversation, hiddenMaxOrderId, cutoff);

  updateNextExpiry(conversation);
  owner_.loadLatestMsg(conversation);
  owner_.saveConversationData(conversation);
  if (deleted >= count) core_.notifications.removeConversationSplat(*group, conversation);
  owner_.sendConversation(conversation);
}

std::uint32_t MessageExpiry::prv_deleteUpTo(const Conversation& conversation,
                                            std::uint64_t cutoff) {
  core_.chats.cleanupContextMessages(conversation, cutoff);
  // The filter's bound is exclusive while the cutoff is inclusive, hence the added millisecond.
  deletePhotosMessages(conversation, {.before = cutoff + 1});
  return core_.db.deleteExpiredChatRecords(conversation.id(), cutoff);
}

std::uint32_t MessageExpiry::prv_deleteByOwnExpiry(const Conversation& conversation,
                                                   std::uint64_t now) {
  database::ChatStore::Chats rows;
  core_.db.getChatRecordsByType(rows, conversation.id(),
                                {MessageKind::Picture, MessageKind::GalleryPhoto});
  std::vector<std::string> times;
  for (const auto& row : rows) {
    // A record due exactly now is included, matching the now + 1 passed below: at 5000, both take
    // expiries up to 5000. Records without an expiry are left alone.
    if (row.expiry.value_or(forever) > now) continue;
    core_.chats.deleteChatPicture(conversation.groupId(), row);
    times.push_back(std::to_string(row.time));
  }
  deletePhotosMessages(conversation, {.keys = times});
  // The rows go last, since the pictures and the times above are taken from them. This call isn't
  // limited to the picture kinds.
  return core_.db.deleteChatRecordsExpiringBefore(conversation.id(), now + 1);
}

void MessageExpiry::deletePhotosMessages(const Conversation& conversation,
                                         const database::PictureFilter& which) {
  constexpr char operation[] = "::deletePhotosMessages: ";
  const std::uint32_t groupId = conversation.groupId();
  YUL_LOG(6) << logName << operation << "groupId=" << groupId
             << " conversation=" << conversation.name()
             << " timestamp=" << which.before.value_or(0);
  database::SharedDatabase::Records links;
  if (!core_.db.getChatPictureRecords(links, groupId, conversation.name(), which)) {
    YUL_LOG(2) << logName << operation << "Cannot get pictures for groupId=" << groupId;
    return;
  }
  // Returning here avoids creating and processing a queue with nothing in it.
  if (links.empty()) return;
  yul::guarded(logName, [&] {
    auto queue = core_.syncSender.createSyncQueue(groupId);
    for (const auto& link : links) queue.addKey(tables::pictureConversations, link.key);
    queue.process();
  });
}

// It stands just before the oldest message that is left, or in place of the last one.
void MessageExpiry::prv_insertExpiredSystemMessage(const Conversation& conversation,
                                                   std::uint64_t hiddenMaxOrderId,
                                                   std::uint64_t cutoff) {
  const auto log = [](int level, const auto&... pieces) {
    YUL_LOG(level) << logName
                   << "::insertExpiredSystemMessage: " << yul::string::printed(pieces...);
  };
  const std::uint64_t latestOrderId = conversation.row().latestOrderId.value_or(0);
  // These defaults hold when no message is left: the notice takes the place of the last one, or
  // place 1 if there was none, and the current time.
  std::uint64_t orderId = std::max<std::uint64_t>(latestOrderId, 1), time = utils::certainNowMs();
  std::optional<database::ChatRecord> lowest;
  try {
    lowest = core_.db.getLowestChatOrderRecord(conversation.id());
  } catch (const yul::db::db_error& error) {
    return log(2, "Error getting lowest chat record from database: ", error.what());
  }
  if (!lowest) {
    log(5, "No chat order record found, using orderId=", orderId);
  } else if (lowest->hidden) {
    // A notice in front of a hidden record would reveal a gap that the user can't otherwise see.
    return log(6, "Found hidden record, not creating Expired System Message. ");
  } else if (lowest->type == MessageKind::System) {
    // Keeps notices from piling up with each further expiry.
    return log(6, "Expired System Message already exists. ");
  } else if (lowest->orderId <= 1) {
    // Places start at 1, so nothing fits before a record at 1 or 0.
    return log(3, "Lowest orderId record is malformed. orderId=", lowest->orderId);
  } else {
    orderId = lowest->orderId - 1;
    // A lowest record with place 8 and time 50000 puts the notice at place 7 and time 49000. If
    // the cutoff is 49500, the notice's timestamp becomes 50000 instead, while its key is still
    // made from 49000. Times under 1000 end at 0 rather than wrapping.
    time = std::max<std::uint64_t>(lowest->time, 1000) - 1000;
  }
  // With hidden records up to place 7, a notice for place 7 is dropped, while one for place 8 is
  // written.
  if (orderId <= hiddenMaxOrderId)
    return log(6, "All expired messages were hidden, not creating expired message");

  // One that was due itself would be deleted and made again without a pause.
  auto notice = std::make_unique<data::GroupSystemMessage>(
      data::GroupMessage::Common{.recordKey = keys::message(time, core_.profile.pin),
                                 .timestamp = lowest && time <= cutoff ? lowest->time : time,
                                 .text = "",
                                 .incoming = false,
                                 .authorPin = core_.profile.pin,
                                 .senderUri = core_.profile.uri,
                                 .orderId = orderId});
  notice->systemType = data::GroupSystemMessage::expired;
  if (!core_.db.writeChatRecord(
          notice->toChatRecord(conversation.id(), core_.profile.registrationId), false)) {
    return log(3, "could not add system message to db. ");
  }
  // A place beyond the latest known one is not sent as a change to the list: with a latest order
  // id of 0, the notice gets place 1 and is only stored.
  if (orderId > latestOrderId) return log(6, "Added new systemMessage.");
  core_.ui.sendList(ListKind::listChange, data::GroupChat{std::move(notice), conversation.tag()});
}

}  // namespace kgx::core
