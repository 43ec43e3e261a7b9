// What the user and the time do to a private chat.

#include "messaging/conversations/chats/private_chats.h"

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/users/user_manager.h"
#include "ports/device/notifier.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/os/text.h"
#include "security/crypto_error.h"
#include "store/messages/transfers/file_transfer.h"

namespace kmx::core {

using namespace chat;
using PrivateState = Conversation::PrivateState;
using StopReason = Conversation::PrivateStopReason;

namespace {
// Both timers live in timer_, one at a time, so the name is what tells which of them is running.
// restartPrivateInactivityTimer depends on that difference.
constexpr char requestTimer[] = "Private Request";
constexpr char inactivityTimer[] = "Private Inactivity";
}  // namespace

// The scheduled task holds a bare pointer to this object, so it must not fire once the object is
// gone.
PrivateChats::~PrivateChats() {
  if (timer_) timer_->cancel();
}

// Starts an ordinary or a private chat. The records are committed before the user interface or the
// peer hears of them, so a failure up to the commit leads only to a log line.
void PrivateChats::startChat(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  const bool isPrivate = body.getOptionalBool("requestPrivate").value_or(false);
  const auto subject = body.getOptionalString("subject");
  try {
    ScopedUser invitee(core_.users, owner_.conferences->userFromInvitee(body.get("invitee")));
    Transaction transaction(core_.db);
    // Keeps private chats to one at a time. The throw comes before anything is stored for the new
    // chat, and the handler below logs it.
    if (isPrivate && findPrivateChat(core_.db)) throw db_error("A private chat exists already");
    std::optional<data::ConversationUri> previous;
    // Only the ordinary branch passes previous, so for a private chat it stays empty and the steps
    // below that test it are skipped.
    auto chat = isPrivate ? Conversation::requestPrivate(core_.db, *invitee, uri)
                          : Conversation(core_.db, *invitee, uri, &previous);
    if (subject) chat.setSubject(*subject, true);
    transaction.commit();
    invitee.keep();

    // The old URI is withdrawn before the chat is shown under its present one. Members and file
    // transfers are then sent again for the chat.
    if (previous) owner_.publisher->publishRemoval(*previous);
    owner_.publisher->publishChanges(chat);
    if (previous) owner_.publisher->publishMembers(chat);
    if (std::vector<data::FileTransfer> files;
        previous && data::FileTransfer::loadByConversation(core_.db, chat.id, files)) {
      sendList(core_.ui, ListMessage::listChange, kmxds::list::fileTransfer, files);
    }
    // The peer of an ordinary chat is told nothing here; a private one needs his consent.
    if (!isPrivate) return;
    const auto& name = core_.profile->displayName;
    prv_send({invitee->address()}, Control(chat.externalId, Control::State::Requested, {},
                                           name.empty() ? std::nullopt : std::optional(name)));
    prv_startPrivateRequestTimer(chat);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error handling JSON startChat object: conversationUri=" << uri
               << ": " << e.what();
  } catch (const yul::crypto::crypto_error& e) {
    YUL_LOG(2) << owner_ << ": Failed to setup keys for protected chat: conversationUri=" << uri
               << ": " << e.what();
  }
}

// Accepts the request of a peer. The chat must be the current private one, still Requested, and
// not started by this user; otherwise a log line is all that happens.
void PrivateChats::conversationAccept(const data::ConversationUri& uri) try {
  auto chat = Conversation::loadPrivateContactChat(core_.db);
  constexpr auto ignoring = ": Ignoring accept for private chat ";
  if (chat.uri != uri) {
    YUL_LOG(4) << owner_ << ignoring << "URI=" << uri << "; does not match current private chat "
               << chat;
    return;
  }
  if (chat.privateState != PrivateState::Requested) {
    YUL_LOG(4) << owner_ << ignoring << chat << " not currently in state Requested";
    return;
  }
  // A chat whose owner is not recorded counts as the peer's, because isOwn gives false for an
  // empty value, and so it can be accepted.
  if (isOwn(chat)) {
    YUL_LOG(4) << owner_ << ignoring << chat << " not owned by the remote party";
    return;
  }
  // Stores and publishes the new state and puts the inactivity timer in place of the request
  // timer. This comes before the answer to the peer, so he never hears of an acceptance that was
  // not stored.
  if (!prv_applyPrivateUpdate(chat, {.state = PrivateState::Established})) {
    YUL_LOG(3) << owner_ << ": Failed to accept private chat request for " << chat;
    return;
  }
  core_.notifier.privateChatAnswered();

  constexpr auto when = " when accepting private chat request for ";
  std::vector<RecipientAddress> to;
  if (!Participant::loadAddresses(core_.db, chat.id, to)) {
    YUL_LOG(3) << owner_ << ": Failed to load remote party addresses" << when << chat;
  } else if (to.empty()) {
    YUL_LOG(4) << owner_ << ": No remote parties to notify" << when << chat;
  } else {
    prv_send(to, Control(chat.externalId, Control::State::Accepted, {}, {}));
  }
} catch (const data::not_found& e) {
  // A not_found is also a db_error, so this handler has to stand before the more general one.
  YUL_LOG(4) << owner_
             << ": Conversation or participants not found while processing accept for private chat "
                "URI="
             << uri << ": " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Database error while processing accept for private chat URI=" << uri
             << ": " << e.what();
}

// Takes up the time limit of a private chat found in the database, counting the time that has
// already passed. A chat whose limit is over is removed at once instead of getting a timer.
void PrivateChats::resumePrivateChat() try {
  auto chat = findPrivateChat(core_.db);
  if (!chat) return;
  // Without a message the time of the chat itself counts.
  const auto last = chat->messageTimestamp ? chat->messageTimestamp : chat->timestamp;
  // Records hold seconds, the clock milliseconds. With a last message at second 1000 and the clock
  // at 1,020,000, elapsed is 20,000, which leaves 40,000 of the default inactivity timeout of
  // 60,000. A clock that was set back gives 0 rather than a longer wait.
  const Duration elapsed(std::max<std::int64_t>(data::nowInMilliseconds() - last * 1000, 0));
  if (chat->privateState == PrivateState::Established) {
    prv_startPrivateInactivityTimer(*chat, elapsed);
  } else if (chat->privateState == PrivateState::Requested) {
    prv_startPrivateRequestTimer(*chat, elapsed);
  } else {
    YUL_LOG(3) << owner_ << ": Found Stopped private chat; removing";
    owner_.removal->removeConversation(*chat, {});
  }
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Unable to check for private chat " << e.what();
}

PrivateChats::Outcome PrivateChats::prv_send(const std::vector<RecipientAddress>& to,
                                             const Control& control) {
  return core_.sender.send(control, to, {.detail = static_cast<std::uint32_t>(control.state)});
}

// Takes an address and an external id rather than a chat, so a peer can be refused without a
// record of the chat.
PrivateChats::Outcome PrivateChats::sendPrivateStopped(const RecipientAddress& to,
                                                       const std::string& externalId,
                                                       WireReason::type reason) {
  return prv_send({to}, Control(externalId, Control::State::Stopped, reason, {}));
}

void PrivateChats::publish(const Conversation::PrivateUpdate& update) {
  if (update.uri.empty()) return;
  sendList(core_.ui, ListMessage::listChange, kmxds::list::conversation, std::span(&update, 1));
}

// Only a peer's word comes here as Stopped.
bool PrivateChats::prv_applyPrivateUpdate(Conversation& chat, Conversation::PrivateUpdate update) {
  // The caller fills in only what changes; the id is set here on the function's own copy. If the
  // update fails, nothing is published and the running timer stays.
  update.id = chat.id;
  if (!Conversation::updatePrivate(core_.db, update)) return false;
  publish(update);
  if (update.state == PrivateState::Stopped) {
    // The removal gets this object, so it must carry the new state by then.
    chat.privateState = update.state;
    owner_.removal->removeConversation(chat, {.stoppedByPeer = true});
  } else {
    // Any other state gives the chat the full inactivity time, and the timer that ran before is
    // cancelled.
    prv_startPrivateInactivityTimer(chat);
  }
  return true;
}

// The side that asked waits longer: by default 45,000 ms against 30,000 for the one asked. An own
// request resumed after 10,000 gets a timer of 35,000; a peer's resumed after exactly 30,000 is
// already expired.
void PrivateChats::prv_startPrivateRequestTimer(Conversation& chat, Duration elapsed) {
  const auto timeout = isOwn(chat) ? owner_.options.privateRequestTimeoutOwner
                                   : owner_.options.privateRequestTimeoutPeer;
  if (elapsed >= timeout) {
    YUL_LOG(5) << owner_ << ": Found expired private chat request; removing";
    return owner_.removal->removeConversation(chat, {.stopReason = StopReason::NoResponse});
  }
  // Has to come before the log line, which dereferences timer_.
  prv_startTimer(requestTimer, chat.id, timeout - elapsed);
  YUL_LOG(5) << owner_ << ": Started " << *timer_ << " for covId=" << chat.id << " in "
             << yul::os::durationText(timeout - elapsed);
}

// Without elapsed the chat gets the whole timeout, as after an acceptance; resumePrivateChat
// passes the time already spent.
void PrivateChats::prv_startPrivateInactivityTimer(Conversation& chat, Duration elapsed) {
  const auto timeout = owner_.options.privateInactivityTimeout;
  if (elapsed >= timeout) {
    YUL_LOG(5) << owner_ << ": Found inactive private chat; removing";
    return owner_.removal->removeConversation(chat, {.stopReason = StopReason::Inactivity});
  }
  prv_startTimer(inactivityTimer, chat.id, timeout - elapsed);
  YUL_LOG(5) << owner_ << ": Started " << *timer_ << " for convId=" << chat.id << " in "
             << yul::os::durationText(timeout - elapsed);
}

// Callers need not know whether the chat is private: the call does nothing for another chat or
// without a timer. Nor does it prolong an unanswered request, whose timer has the other name.
void PrivateChats::restartPrivateInactivityTimer(std::int64_t conversationId) {
  if (!timer_ || conversationId_ != conversationId || timer_->name() != inactivityTimer) return;
  prv_startTimer(inactivityTimer, conversationId, owner_.options.privateInactivityTimeout);
  YUL_LOG(5) << owner_ << ": Restarted " << *timer_ << " for convId=" << conversationId;
}

// Replaces whatever timer ran before. The task reads conversationId_ when it fires, not when it is
// scheduled, so an old task left running would end the new chat.
void PrivateChats::prv_startTimer(const char* name, std::int64_t conversationId, Duration delay) {
  if (timer_) timer_->cancel();
  conversationId_ = conversationId;
  timer_ = core_.loop.schedule(
      [this] { yul::guarded(owner_, [this] { prv_privateChatTimedOut(conversationId_); }); }, name,
      delay);
}

void PrivateChats::prv_privateChatTimedOut(std::int64_t conversationId) try {
  YUL_LOG(5) << owner_ << ": Timing out private conversation id=" << conversationId;
  // The task has fired, so it is dropped first; until another timer starts,
  // restartPrivateInactivityTimer finds none and returns.
  timer_.reset();
  // Loaded afresh, since the chat may have changed or gone while the timer ran. A missing one is
  // no error and ends in the first handler.
  auto chat = Conversation::loadById(core_.db, conversationId);
  // The stored state decides the reason, not the name of the timer: still Requested means
  // NoResponse, anything else Inactivity.
  const bool isUnanswered = chat.privateState == PrivateState::Requested;
  owner_.removal->removeConversation(
      chat, {.stopReason = isUnanswered ? StopReason::NoResponse : StopReason::Inactivity});
  YUL_LOG(5) << owner_ << ": Timed out private chat " << chat;
} catch (const data::not_found&) {
  YUL_LOG(5) << owner_ << ": Conversation id=" << conversationId
             << " does not exist; ignoring timeout";
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Failed to timeout private chat id=" << conversationId << ": "
             << e.what();
}

}  // namespace kmx::core
