// Whole chats, and what their members hear of their end.

#include "channels/messenger/chats/channel_chats.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/removed.h"
#include "messaging/conversations/texts/sending.h"
#include "ports/device/notifier.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/conference_messages.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/conversations/private_chat_stopped_cache.h"
#include "store/messages/texts/call_event.h"
#include "store/profile/settings.h"
#include "transfer/transfer_records.h"

namespace kmx::core {

using namespace chat;
using PrivateState = Conversation::PrivateState;
using StopReason = Conversation::PrivateStopReason;

namespace {

// When nobody gives one: what the user's "stop" means to a private chat in its state.
StopReason::type reasonToStop(const Conversation& chat) {
  // An established chat was ended here. Before that it depends on who invited: the user's own
  // invitation is cancelled, a peer's is declined.
  if (chat.privateState == PrivateState::Established) return StopReason::LocalEnded;
  return isOwn(chat) ? StopReason::Cancelled : StopReason::Declined;
}

// The wire knows fewer reasons than the store. NoResponse goes out as Cancelled; LocalEnded,
// Unknown and a missing reason all go out as Terminated.
PrivateChats::WireReason::type wireReasonOf(std::optional<StopReason::type> reason) {
  using Wire = PrivateChats::WireReason;
  switch (reason.value_or(StopReason::Unknown)) {
    case StopReason::Cancelled:
    case StopReason::NoResponse:
      return Wire::Cancelled;
    case StopReason::Declined:
      return Wire::Declined;
    case StopReason::Inactivity:
      return Wire::Inactivity;
    default:
      return Wire::Terminated;
  }
}

}  // namespace

// Takes a conversation away or hides it, then tells the peers and the interface. The stored change
// comes first: when it fails, the method logs and returns before anything is published. The object
// passed in stays usable after its row is gone, and the later steps read the URI, IDs and state
// from it.
void MessageRemoval::removeConversation(Conversation& conversation, const RemoveOptions& options) {
  const bool isPrivate = conversation.has(Conversation::Private);
  std::vector<RecipientAddress> others;
  // The addresses are loaded before the rows go, because the leave and stop messages need them.
  // For other kinds of chat the list stays empty and nobody is told here.
  if ((isPrivate || conversation.has(Conversation::Conference)) &&
      !Participant::loadAddresses(core_.db, conversation.id, others)) {
    YUL_LOG(3) << owner_ << ": Cannot remove/hide " << conversation
               << "; unable to load participants";
    return;
  }
  Removed removed;
  try {
    // Hiding keeps the rows, so removed stays empty on that path until the file transfers are
    // added further down.
    if (!(options.hide ? Conversation::hide(core_.db, conversation.id)
                       : prv_removeRows(conversation, others, removed))) {
      YUL_LOG(3) << owner_ << (options.hide ? ": Failed to hide " : ": Failed to remove ")
                 << conversation;
      return;
    }
  } catch (const db_error& e) {
    YUL_LOG(3) << owner_ << ": Failed to remove/hide " << conversation << ": " << e.what();
    return;
  }
  YUL_LOG(5) << owner_ << ": " << (options.hide ? "Hid " : "Removed ") << conversation;
  if (conversation.has(Conversation::Conference)) {
    owner_.conferences->rememberLeft(conversation.externalId);
    data::PrivateChatStoppedCache::add(core_.db, conversation.externalId);
  }

  if (isPrivate) {
    // A chat that is stopped already keeps its stored reason and publishes no new state, but its
    // peer still hears of the end. For example, a stored Inactivity goes out as Inactivity.
    auto reason = conversation.privateStopReason;
    if (conversation.privateState != PrivateState::Stopped) {
      reason = options.stopReason.value_or(reasonToStop(conversation));
      owner_.privateChats->publish(
          {.uri = conversation.uri, .state = PrivateState::Stopped, .stopReason = reason});
      // Declining answers the peer's invitation, so the notifier is told.
      if (reason == StopReason::Declined) core_.notifier.privateChatAnswered();
    }
    // A peer who stopped the chat himself needs no message about it. The first address is taken as
    // the peer's.
    if (!options.stoppedByPeer && !others.empty()) {
      owner_.privateChats->sendPrivateStopped(others.front(), conversation.externalId,
                                              wireReasonOf(reason));
    }
  }
  // The object still tells how the conversation was before this call, so hiding a visible one
  // publishes its removal, while one that was hidden before sends nothing.
  if (!conversation.isHidden()) owner_.publisher->publishRemoval(conversation.uri);
  core_.transfers.records->cancelAndRemoveUnreferenced(
      data::FileTransfer::AbortReason::ConversationEnded, {.conversationId = conversation.id});
  // The records of a hidden chat remain, yet the interface must drop them, so their IDs are
  // reported as removed.
  if (std::vector<data::FileTransfer> files;
      options.hide && data::FileTransfer::loadByConversation(core_.db, conversation.id, files)) {
    for (const auto& file : files) removed.fileTransfers.push_back(file.id);
  }
  prv_publish(removed);
  // The last unread message may have gone with this conversation.
  owner_.publisher->clearHasNewMessage();
}

// Tells whether the conversation's own row went; throws db_error for the others.
bool MessageRemoval::prv_removeRows(Conversation& conversation,
                                    const std::vector<RecipientAddress>& others, Removed& removed) {
  // Everything that has to be looked up by the conversation or sent in its name comes before its
  // row is deleted. A false result or an exception leaves the transaction uncommitted.
  auto& db = core_.db;
  Transaction transaction(db);
  // These IDs are collected so that prv_publish can tell the interface what went; they can't be
  // found by the conversation once it is deleted.
  if (!data::ConfInviteRequest::idsOfConversation(db, conversation.id,
                                                  removed.conferenceInvitations) ||
      !data::CallEvent::idsOfConversation(db, conversation.id, removed.callEvents)) {
    throw db_error("Failed to load what belongs to it");
  }
  prv_removeAttachments(conversation, removed);
  if (conversation.has(Conversation::Conference)) {  // while it has its key
    owner_.sending->sendUntracked(yul::yul_im::ConfLeave(conversation.externalId, {}, nullptr),
                                  others, conversation);
  }
  if (conversation.channelId) core_.channels.chats->sendConversationStatus(conversation);
  if (!Conversation::remove(db, conversation.id, removed.users)) return false;
  transaction.commit();
  return true;
}

void MessageRemoval::stopConversation(const data::ConversationUri& uri,
                                      StopConversationAction::type action) try {
  YUL_LOG(5) << owner_ << ": Stopping conversation URI=" << uri << " with action=" << action;
  // An unknown URI means that the interface shows something the database lacks, so it is told to
  // drop it.
  auto conversation = ifFound([&] { return Conversation::loadByUri(core_.db, uri); });
  if (!conversation) return owner_.publisher->publishRemoval(uri);

  // Blocking works by the external ID, not by the row, and so can follow the removal. Without an
  // external ID the chat is only removed.
  if (action == StopConversationAction::Block) {
    removeConversation(*conversation, {});
    const auto& id = conversation->externalId;
    if (id.empty()) return;
    if (Conversation::block(core_.db, id)) {
      YUL_LOG(5) << owner_ << ": Blocked conversation externalId=" << id;
    } else {
      YUL_LOG(4) << owner_ << ": Failed to block conversation externalId=" << id << "; ignoring";
    }
    return;
  }
  // Comes before the removal, since the participants are loaded from the database.
  if (action == StopConversationAction::Shred) prv_shred(*conversation);
  // Only an ordinary chat is hidden, and only while a backup path is set. For example, a
  // one-to-one chat is hidden when the path is set and removed when it is empty; a conference, a
  // private chat or a shredded chat is removed in both cases.
  const bool hide =
      action != StopConversationAction::Shred && !conversation->has(Conversation::Conference) &&
      !conversation->has(Conversation::Private) && !data::DataBackup::load(core_.db).path.empty();
  removeConversation(*conversation, {.hide = hide});
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Failed to stop conversation URI=" << uri << ": " << e.what();
}

void MessageRemoval::prv_shred(const Conversation& conversation) {
  std::vector<Participant> participants;
  // Without recipients no request goes out, but stopConversation still removes the chat on this
  // side.
  if (!Participant::loadAllActive(core_.db, conversation.id, participants) ||
      participants.empty()) {
    YUL_LOG(4) << owner_ << ": Unable to send shred request for " << conversation.uri
               << "; error loading participants for conversation";
    return;
  }
  prv_sendShred(conversation.externalId, addressesOf(participants));
}

void MessageRemoval::prv_sendShred(const std::string& externalId,
                                   const std::vector<RecipientAddress>& to) {
  using yul::yul_im::ConversationStatus;
  const auto sent =
      core_.sender.send(ConversationStatus(ConversationStatus::Status::Shred, externalId, {}), to);
  // The addresses and the external ID are kept with the request, because the chat's rows will be
  // gone when repeatShreds needs them.
  if (sent) shreds_.add(sent.id, {to, externalId});
}

// In a chat that is there again it would also take what the user has written since.
void MessageRemoval::repeatShreds() {
  // The entries are taken out before the loop because prv_sendShred adds each repeated request to
  // shreds_ again, under its new ID. One whose chat exists again isn't put back.
  for (const auto& shred : shreds_.take()) {
    const auto& externalId = shred.value;
    if (!ifFound([&] { return Conversation::loadByExternalId(core_.db, externalId); })) {
      prv_sendShred(externalId, shred.to);
    }
  }
}

void MessageRemoval::removeContactChats(const data::User& user) {
  // Each kind is guarded by itself, so a database error with the one-to-one chats doesn't keep the
  // private chat from being removed.
  const auto remove = [&](const char* kind, const auto& removeAll) {
    try {
      removeAll();
    } catch (const db_error& e) {
      YUL_LOG(3) << owner_ << ": Failed to remove " << kind << " chat for " << user << ": "
                 << e.what() << "; ignoring";
    }
  };
  remove("contact", [&] {
    for (auto& chat : Conversation::loadOneToOneChats(core_.db, user)) {
      removeConversation(chat, {});
    }
  });
  remove("private", [&] {
    // The lookup isn't given the user and may find a private chat with somebody else, so his
    // taking part is checked before it is removed.
    auto chat = findPrivateChat(core_.db);
    if (chat && findParticipant(core_.db, *chat, user)) removeConversation(*chat, {});
  });
}

}  // namespace kmx::core
