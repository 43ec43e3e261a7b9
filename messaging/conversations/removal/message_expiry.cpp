/*
 * Keeps one timer for the message that expires next, and expires it when the timer runs.
 * prv_schedule asks the database for that message and sets the timer; prv_onTimer has
 * prv_expireMessage do the work and then schedules again, until no message is waiting. New
 * messages come in through expect, which replaces the timer only for an earlier time. The database
 * holds what is due, while timer_ and dueTime_ describe just the next one.
 */
#include "messaging/conversations/removal/message_expiry.h"

#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/text.h"

namespace kmx::core {

using namespace chat;
using namespace std::chrono_literals;

namespace {
constexpr std::uint32_t batchSize = 10;  // older messages at a time, between other events
constexpr std::chrono::seconds shortestPause = 10s, longestPause = 10min;  // after errors
constexpr std::int64_t postponement = 3600;  // of a message that can't expire, in seconds
constexpr std::chrono::seconds longestWait = std::chrono::days(30);  // then it looks again

// Until a time in seconds since 1970, as far as that is certain; 0: it is due.
std::chrono::seconds waitUntil(std::int64_t time) {
  // Rounds down, so less than a second left counts as due. With the clock at 1000.4 s, a time of
  // 1003 gives 2 s; when the timer runs at 1002.4 s, the remaining 0.6 s gives 0 and the message
  // expires. A time in the past gives 0 too, and one 40 days ahead gives about 30 days.
  const auto now = yul::io::WallClock::certain();
  const std::chrono::seconds latest = std::chrono::floor<std::chrono::seconds>(now) + longestWait;
  const std::chrono::milliseconds end = std::min(std::chrono::seconds(time), latest);
  return std::chrono::floor<std::chrono::seconds>(std::max(end - now, 0ms));
}
}  // namespace

MessageExpiry::MessageExpiry(ConversationManager& owner,
                             const ConversationManager::Neighbours& core)
    : Concern(owner, core), pauseAfterError_(shortestPause) {
  scheduleMessageExpiry();
}

MessageExpiry::~MessageExpiry() {
  // The timer's callback holds this object's address and must not run after it is gone.
  if (timer_) timer_->cancel();
}

void MessageExpiry::scheduleMessageExpiry() { prv_schedule(0ms); }

void MessageExpiry::expect(std::int64_t time) {
  // dueTime_ counts only while a timer is set. With one waiting for 500, a message due at 700
  // changes nothing and one due at 300 takes its place.
  if (!timer_ || time < dueTime_) scheduleMessageExpiry();
}

void MessageExpiry::prv_schedule(std::chrono::milliseconds leastDelay) try {
  // Cleared first, so that no old timer is left if nothing is waiting or the database fails;
  // expect then schedules anew.
  if (timer_) std::exchange(timer_, nullptr)->cancel();
  data::TextMessage::correctExpiryTimestamps(core_.db);
  const auto next = data::TextMessage::nextExpiring(core_.db);
  if (!next) {
    YUL_LOG(7) << owner_ << ": No messages waiting to expire. Not scheduling timer";
    return;
  }
  // The longest of the three wins: the pause after an error holds back even a message that is due,
  // and without a pause a due one still goes through the loop, after 1 ms.
  const auto delay = std::max<std::chrono::milliseconds>({waitUntil(next->time), 1ms, leastDelay});
  dueTime_ = next->time;
  timer_ = core_.loop.schedule([this, next = *next] { prv_onTimer(next.messageId, next.time); },
                               "Message Expiry", delay);
  YUL_LOG(7) << owner_ << ": Started timer to expire TextMessageId " << next->messageId << " in "
             << yul::os::durationText(delay);
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Couldn't schedule the next message to expire: " << e.what();
}

// One that can't expire lets the others go first. When not even that can be stored, all wait.
void MessageExpiry::prv_onTimer(std::int64_t messageId, std::int64_t time) {
  // Also reached when the wait was cut to 30 days: a message due in 40 days comes back here and
  // waits for the rest.
  if (waitUntil(time) > 0s) return scheduleMessageExpiry();  // the clock was set back
  bool isDone = false;
  yul::guarded(owner_, [&] {
    try {
      prv_expireMessage(messageId);
      isDone = true;
    } catch (const data::not_found&) {
    } catch (const db_error& e) {
      YUL_LOG(2) << owner_ << ": Failed to load expired message: " << e.what();
    }
  });
  // A failed message gets a new time an hour ahead. If that is stored, the round counts as done
  // and the next message follows without a pause.
  isDone = isDone || data::succeeds([&] {
             data::TextMessage::setExpiryTimestamp(core_.db, messageId,
                                                   data::certainNow() + postponement);
           });
  // Uses the current pause and stores the next. Failures in a row wait 10, 20, 40, 80, 160, 320
  // and then 600 s, as 640 is over the limit; a round that is done sets it back to 10 s.
  const auto pause = std::exchange(
      pauseAfterError_, isDone ? shortestPause : std::min(2 * pauseAfterError_, longestPause));
  prv_schedule(isDone ? 0s : pause);
}

// While older messages remain it stays due, and comes again.
void MessageExpiry::prv_expireMessage(std::int64_t messageId) {
  YUL_LOG(7) << owner_ << ": Expiring TextMessageId " << messageId;
  auto message = data::TextMessage::loadById(core_.db, messageId);
  auto conversation = Conversation::loadById(core_.db, message.conversationId, true);
  message.removeOlderMessages(core_.db, conversation, batchSize);
  const auto older = std::exchange(message.removedMessages, {});
  auto& removal = *owner_.removal;
  removal.releaseDroppedMessages(older);

  // A full batch may mean that more are left, so only a smaller one lets the message itself
  // expire. With 25 older messages the rounds remove 10, 10 and 5, and the third expires it; with
  // 20, the third finds none and does so.
  if (older.size() < batchSize) {
    if (MessageRemoval::hasContentsRule(message) &&
        !removal.deleteMessageContents(message, false)) {
      // Thrown before markExpired, so a message that still has contents isn't marked as expired;
      // prv_onTimer postpones it.
      throw db_error("Its contents remain");
    }
    message.markExpired(core_.db);
  }
  if (!conversation.isHidden()) {
    owner_.publisher->publishMessage(conversation, message, conversation.summaryChanged);
  }
  YUL_LOG(5) << owner_ << ": Removed " << older.size()
             << " old messages while expiring TextMessageId " << messageId;
}

}  // namespace kmx::core
