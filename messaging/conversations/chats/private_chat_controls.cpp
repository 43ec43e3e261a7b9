// What a peer says of a private chat.

#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "ports/device/notifier.h"
#include "store/messages/conversations/private_chat_stopped_cache.h"

namespace kmx::core {

using namespace chat;
using PrivateState = Conversation::PrivateState;
using StopReason = Conversation::PrivateStopReason;

namespace {

// Translates the peer's reason into the one stored with the chat, seen from this side.
StopReason::type storedReason(const PrivateChats::Control& control, const Conversation& chat) {
  using Wire = PrivateChats::WireReason;
  // A message without a reason counts as Error, which has no case of its own and so ends as
  // Unknown.
  switch (control.stopReason.value_or(Wire::Error)) {
    case Wire::Busy:
      return StopReason::Busy;
    case Wire::Declined:
      return StopReason::Declined;
    case Wire::Cancelled:
      // The same word means two things: if the local user asked, the request got no response; if
      // the peer asked, he withdrew it.
      return isOwn(chat) ? StopReason::NoResponse : StopReason::Cancelled;
    case Wire::Terminated:
      return StopReason::RemoteEnded;
    case Wire::Expired:
      return StopReason::Expired;
    case Wire::Inactivity:
      return StopReason::Inactivity;
    default:
      return StopReason::Unknown;
  }
}

}  // namespace

// Looks up the one private chat, clears it away if it is over, and then acts by the state in the
// message. A Requested or Accepted that can't be applied is answered with Stopped, so that the
// peer doesn't wait for a chat that isn't there.
void PrivateChats::receivePrivateChatControl(const EnvelopeIn&, const Control& control,
                                             const data::ContactWithPin& sender) {
  auto& from = sender.user;
  std::optional<Conversation> chat;
  bool isParty = false;
  try {
    chat = findPrivateChat(core_.db);
    isParty = chat && findParticipant(core_.db, *chat, from);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_
               << ": Failed to lookup existing private chat or participant while processing "
               << control << ": " << e.what();
    return prv_replyPrivateStopped(control, from, WireReason::Error);
  }
  // A chat that is over must not block a new one: once removed, a request counts as the first
  // instead of being refused as Busy.
  if (chat && chat->privateState == PrivateState::Stopped) {
    owner_.removal->removeConversation(*chat, {});
    chat.reset();
  }

  switch (control.state) {
    case Control::State::Requested:
      if (!chat) return prv_onFirstRequest(control, from);
      // The id isn't compared here, because a party may ask again under a new one, which
      // prv_onRequestInChat then adopts.
      if (isParty) return prv_onRequestInChat(control, from, *chat);
      YUL_LOG(5) << owner_ << ": Refusing new private chat request from " << from
                 << "; already in private chat " << *chat;
      return prv_replyPrivateStopped(control, from, WireReason::Busy);
    case Control::State::Stopped:
      // Noted even if the chat is unknown: a Stopped can overtake its own Requested, and
      // prv_onFirstRequest then drops the late request.
      data::PrivateChatStoppedCache::add(core_.db, control.conversationId);
      break;
    case Control::State::Accepted:
      break;
    default:
      YUL_LOG(4) << owner_ << ": Ignoring " << control << " with unknown state";
      return;
  }
  const bool isKnown = chat && chat->externalId == control.conversationId;
  if (!isKnown || !isParty) {
    YUL_LOG(5) << owner_ << ": Ignoring control message from " << from
               << "for private chat externalId=" << control.conversationId
               << (isKnown ? " when from is not a participant" : " which is unknown");
    // This also catches a Stopped for an unknown chat, which prv_replyPrivateStopped leaves
    // without an answer.
    return prv_replyPrivateStopped(control, from, WireReason::Expired);
  }
  control.state == Control::State::Accepted ? prv_onAccepted(control, from, *chat)
                                            : prv_onStopped(control, *chat);
}

// The try covers the whole body, so a db_error from any step ends in the handler below. The
// parameters are still usable there, but chat isn't.
void PrivateChats::prv_onFirstRequest(const Control& control, data::User& from) try {
  if (data::PrivateChatStoppedCache::contains(core_.db, control.conversationId)) {
    YUL_LOG(5) << owner_
               << ": Ignoring private chat request for conversation id=" << control.conversationId
               << " for which we previously received a stop message";
    // No reply is needed, as the peer himself has already ended this chat.
    return;
  }
  auto chat = Conversation::receivePrivate(core_.db, from, control.conversationId);
  prv_startPrivateRequestTimer(chat);
  owner_.publisher->publishChanges(chat);
  core_.notifier.privateChatRequested();
  // The notifier has been told by now in any case; bringing the application to the front is
  // optional and happens only if a callback is set.
  if (!owner_.options.foregroundRequest) return;
  YUL_LOG(5) << owner_
             << ": Requesting UI launch to foreground for acceptable private chat request";
  owner_.options.foregroundRequest();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to create new private chat while processing " << control << ": "
             << e.what();
  prv_replyPrivateStopped(control, from, WireReason::Error);
}

// The peer asks although a chat with him exists. What follows depends on whether it is established
// and, if not, on which side opened it.
void PrivateChats::prv_onRequestInChat(const Control& control, const data::User& from,
                                       Conversation& chat) {
  const auto& id = control.conversationId;
  const auto fail = [&](const char* what) {
    YUL_LOG(3) << owner_ << ": Failed to apply Requested " << what << " to " << chat;
    prv_replyPrivateStopped(control, from, WireReason::Error);
  };
  // The chat is already running, so the user isn't asked again: it takes the new id and the peer
  // gets an Accepted. That goes out only after the update, so it never confirms an id that
  // couldn't be applied.
  if (chat.privateState == PrivateState::Established) {
    if (!prv_applyPrivateUpdate(chat, {.externalId = id})) return fail("as auto-accept");
    prv_send({from.address()}, Control(id, Control::State::Accepted, {}, {}));
  } else if (isOwn(chat)) {  // both have asked; both keep the greater id
    // If this side asked with "a1" and the peer with "b7", this side changes to "b7", while the
    // peer, following the same rule, keeps his. Without a common rule each would take the other's
    // id, and later messages would name an unknown chat.
    const auto greater = chat.externalId < id ? std::optional(id) : std::nullopt;
    if (!prv_applyPrivateUpdate(chat,
                                {.externalId = greater, .state = PrivateState::Established})) {
      fail("as implicit Accept");
    }
  } else {
    // The peer repeats a request that isn't accepted yet. The chat takes the latest id, since an
    // answer under the old one might mean nothing to him, and the request timer is started for it.
    if (!prv_applyPrivateUpdate(chat, {.externalId = id})) return fail("ExternalId update");
    prv_startPrivateRequestTimer(chat);
  }
}

void PrivateChats::prv_onAccepted(const Control& control, const data::User& from,
                                  Conversation& chat) {
  // Only the side that asked can be accepted. Otherwise a peer could establish his own request
  // without the local user's consent.
  if (!isOwn(chat)) {
    YUL_LOG(5) << owner_ << ": Refusing acceptance of private chat request externalId="
               << control.conversationId << "; local user is not the owner";
    prv_replyPrivateStopped(control, from, WireReason::Expired);
  } else if (!prv_applyPrivateUpdate(chat, {.state = PrivateState::Established})) {
    YUL_LOG(3) << owner_ << ": Failed to apply Accepted update to " << chat;
    // The peer believes that the chat is on, so he has to hear that it failed here.
    prv_replyPrivateStopped(control, from, WireReason::Error);
  }
}

// The chat stays in the store as Stopped, with its reason; the next control message to arrive
// removes it. A failure is only logged, because a Stopped gets no reply.
void PrivateChats::prv_onStopped(const Control& control, Conversation& chat) {
  if (!prv_applyPrivateUpdate(
          chat, {.state = PrivateState::Stopped, .stopReason = storedReason(control, chat)})) {
    YUL_LOG(3) << owner_ << ": Failed to apply Stopped update to " << chat;
  }
}

// Never to a Stopped, or two clients would go on for ever.
void PrivateChats::prv_replyPrivateStopped(const Control& control, const data::User& to,
                                           WireReason::type reason) {
  if (control.state == Control::State::Stopped) return;
  // The result only decides what is logged: a reply that fails isn't tried again here, and the
  // callers don't learn of it.
  if (const auto sent = sendPrivateStopped(to.address(), control.conversationId, reason)) {
    YUL_LOG(5) << owner_ << ": Replied to " << control << " with Stopped/" << reason;
  } else {
    YUL_LOG(3) << owner_ << ": Failed to reply to " << control << " with Stopped/" << reason << ": "
               << sent.result;
  }
}

}  // namespace kmx::core
