// All messages of chats that stay.

#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/removed.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/text_message_context.h"
#include "transfer/transfer_records.h"

namespace kmx::core {

using namespace chat;

namespace {

// Leaves the elements of the second list moved from. The callers don't read that list afterwards.
template <class T>
void append(std::vector<T>& list, std::vector<T>& more) {
  std::ranges::move(more, std::back_inserter(list));
}

}  // namespace

// Clears either the named conversations, each in a transaction of its own, or all of them in one.
// Both ways yield the cleared conversations, and the loop below then updates the interface and
// removes their invitations and call events. What went is gathered in one Removed and published
// once at the end.
void MessageRemoval::clearMessageHistory(const data::JsonReader& body) {
  Removed removed;
  std::vector<Conversation> cleared;
  // A missing key means all conversations; a key with an empty array clears none.
  const auto uris = body.find("conversationUris");
  if (uris) {
    YUL_LOG(6) << owner_ << ": Clearing message history for individual conversations.";
    for (const auto& uri : uris->asArray()) {
      // One that can't be cleared is logged and left out of the list, and the others go on.
      if (auto conversation = prv_clear(uri, removed)) cleared.push_back(std::move(*conversation));
    }
  } else {
    YUL_LOG(6) << owner_ << ": Clearing message history for all conversations.";
    cleared = prv_clearAll(removed);
  }

  YUL_LOG(6) << owner_ << ": Notifying UI of cleared conversations.";
  constexpr auto reason = data::FileTransfer::AbortReason::ConversationEnded;
  for (const auto& conversation : cleared) {
    YUL_LOG(6) << owner_ << ": Clearing message history for " << conversation;
    if (!conversation.isHidden()) {
      owner_.publisher->publishConversation(ListMessage::listChange, conversation);
    }
    // When everything was cleared, a single call after the loop deals with the transfers of all
    // conversations, so none is made here.
    if (uris) {
      YUL_LOG(6) << owner_ << ": Managing file and picture transfers for " << conversation;
      core_.transfers.records->cancelAndRemoveUnreferenced(reason,
                                                           {.conversationId = conversation.id});
    }

    // Fresh lists for each conversation, joined afterwards, so that the result doesn't depend on
    // whether the store calls add to a list or replace it.
    Removed own;
    YUL_LOG(6) << owner_ << ": Managing conference invitations for " << conversation;
    data::ConfInviteRequest::removeOfConversation(core_.db, conversation.id,
                                                  own.conferenceInvitations, own.users);
    YUL_LOG(6) << owner_ << ": Managing call events for " << conversation;
    data::CallEvent::removeOfConversation(core_.db, conversation.id, own.callEvents);
    append(removed.conferenceInvitations, own.conferenceInvitations);
    append(removed.users, own.users);
    append(removed.callEvents, own.callEvents);
  }
  if (!uris) core_.transfers.records->cancelAndRemoveUnreferenced(reason, {});
  prv_publish(removed);
  owner_.publisher->clearHasNewMessage();
}

// Hidden chats go altogether. Throws db_error.
std::vector<Conversation> MessageRemoval::prv_clearAll(Removed& removed) {
  // The bulk counterpart of prv_clear: histories, locations, message contexts and key exchanges go
  // in one transaction, so that none of them is left behind without the others.
  std::vector<Conversation> conversations;
  Transaction transaction(core_.db);
  if (!Conversation::clearAllHistory(core_.db, conversations) ||
      !data::Location::removeAll(core_.db, removed.locations)) {
    throw db_error("Unable to clear message history for all conversations");
  }
  data::TextMessageContext::removeAll(core_.db);
  data::UserKeyExchange::removeAll(core_.db, removed.keyExchanges);
  transaction.commit();
  // Comes after the commit, when the histories are cleared for good. The users this reports are
  // published with the rest.
  Conversation::removeAllHidden(core_.db, removed.users);
  return conversations;
}

std::optional<Conversation> MessageRemoval::prv_clear(const yul::json::parser::Node& element,
                                                      Removed& removed) {
  YUL_LOG(6) << owner_ << ": Clearing conversation URI=" << element;
  // Declared outside the try block because the handler for an unknown conversation publishes the
  // removal of this URI. Where the element can't be read as a URI, the handler logs the element
  // itself.
  data::ConversationUri uri;
  try {
    uri = element.as<data::ConversationUri>();
    auto conversation = Conversation::loadByUri(core_.db, uri);
    // Joined to the caller's lists only after the commit, so that a failed clearing doesn't make
    // the interface drop locations or key exchanges that are still stored.
    Removed own;
    Transaction transaction(core_.db);
    // Must precede clearHistory, since these entries are found through the messages.
    prv_removeAttachments(conversation, own);
    if (!Conversation::clearHistory(core_.db, conversation.id)) {
      YUL_LOG(2) << owner_ << ": Unable to clear message history for " << conversation
                 << "; ignoring";
      // Leaves before the commit, so the attachments removed above aren't given up either.
      return std::nullopt;
    }
    transaction.commit();
    YUL_LOG(6) << owner_ << ": Cleared " << conversation;
    append(removed.locations, own.locations);
    append(removed.keyExchanges, own.keyExchanges);
    // The object was loaded before its messages went and is about to be published, so its count is
    // set by hand.
    conversation.messageCount = 0;
    return conversation;
  } catch (const JsonError& e) {
    YUL_LOG(2) << owner_ << ": Invalid conversation URI=" << element
               << " while clearing conversations: " << e.what();
  } catch (const data::not_found& e) {
    YUL_LOG(2) << owner_ << ": Unknown conversation URI=" << uri << ": " << e.what()
               << "; ignoring and removing from UI";
    owner_.publisher->publishRemoval(uri);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error retrieving conversation from database with URI=" << element
               << " while clearing conversations: " << e.what();
  }
  return std::nullopt;
}

// What only its messages lead to, and nobody could delete once they are gone. Throws db_error.
void MessageRemoval::prv_removeAttachments(const Conversation& conversation, Removed& removed) {
  // Both callers, prv_clear and prv_removeRows, have a transaction open here, so an exception
  // leaves this removal uncommitted along with theirs.
  if (!data::Location::removeByConversation(core_.db, conversation.id, removed.locations)) {
    throw db_error(printed("Failed to remove Location entries from the database while clearing ",
                           conversation));
  }
  YUL_LOG(6) << owner_ << ": Removed " << removed.locations.size() << " locations for "
             << conversation;
  data::UserKeyExchange::removeForConversation(core_.db, conversation, removed.keyExchanges);
  data::TextMessageContext::removeForConversation(core_.db, conversation.id);
}

}  // namespace kmx::core
