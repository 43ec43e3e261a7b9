// Single messages, and what they refer to.

#include "messaging/conversations/removal/message_removal.h"

#include "channels/store/channel_invitation.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/removed.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/users/user_manager.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/shared_post_image.h"
#include "store/messages/texts/text_message_context.h"
#include "transfer/transfer_records.h"

namespace kmx::core {

using namespace chat;
using data::TextMessage;
using AbortReason = data::FileTransfer::AbortReason;

namespace {

using RemovedUser = std::optional<data::RemovedUser>;

// A record that belongs to one message: its list, and how it is removed, maybe with a user.
struct Attachment {
  // Points at the message's optional id column for this kind, so one loop can test and read it on
  // any message.
  std::optional<std::int64_t> TextMessage::*id;
  const char* list;
  bool (*remove)(db::MasterDb& db, std::int64_t id, RemovedUser* user);
};

// Fits a two-argument remove to the signature that the table needs. The user argument is dropped,
// so kinds wrapped in this never report a removed user.
template <bool (*remove)(db::MasterDb&, std::int64_t)>
bool alone(db::MasterDb& db, std::int64_t id, RemovedUser*) {
  return remove(db, id);
}

// The lookup in deleteMessageContents stops at the first entry whose id the message has, so at
// most one kind is removed for a message there.
const Attachment attachments[] = {
    {&TextMessage::confInviteRequestId, kmxds::list::conferenceInvitation,
     data::ConfInviteRequest::remove},
    {&TextMessage::locationId, kmxds::list::location, alone<data::Location::remove>},
    {&TextMessage::channelInvitationId, "channelInvitation",
     alone<data::ChannelInvitation::remove>},
    {&TextMessage::textMessageContextId, kmxds::list::textMessageContext,
     alone<data::TextMessageContext::remove>},
    {&TextMessage::userKeyExchangeId, kmxds::list::userKeyExchange,
     [](db::MasterDb& db, std::int64_t id, RemovedUser*) {
       return data::UserKeyExchange::remove(db, id).has_value();
     }},
};

void publishRemoved(kmxds::MessageSender& ui, const char* list,
                    const std::vector<std::int64_t>& ids) {
  sendKeys(ui, ListMessage::listRemove, list, "id", ids);
}

}  // namespace

// A type whose name comes back empty has no rule either, which keeps types unknown to nameOf from
// being cleared.
bool MessageRemoval::hasContentsRule(const TextMessage& message) {
  return message.type != MessageType::ContactInvite &&
         message.type != MessageType::ProtectedMessageRejected &&
         !data::nameOf(message.type).empty();
}

// Works on a copy and hands it to the caller only after the commit, so on a false return the
// caller's message still has its old contents. Database errors end here as a logged false. The
// order is: clear, remove the one attachment, commit, then tell the user interface and end the
// transfer.
bool MessageRemoval::deleteMessageContents(TextMessage& message, bool quiet) try {
  if (!hasContentsRule(message)) {
    YUL_LOG(2) << owner_ << ": Unable to delete the contents of " << message
               << "; no rules defined for type=" << message.type;
    return false;
  }
  auto cleared = message;
  const auto attachment = std::ranges::find_if(
      attachments, [&](const Attachment& kind) { return (message.*kind.id).has_value(); });
  // Both ids are read from the untouched message, before it is overwritten with the cleared copy.
  auto attachmentId = attachment != std::end(attachments) ? message.*attachment->id : std::nullopt;
  const auto transfer = transferOf(message);
  RemovedUser invited;

  Transaction transaction(core_.db);
  if (!cleared.deleteContents(core_.db)) return false;
  // Several messages can refer to one location. This is asked after deleteContents, so it counts
  // the references that are left by then; if there are some, the record stays and no removal is
  // published.
  if (const auto id = message.locationId; id && data::Location::isReferenced(core_.db, *id)) {
    attachmentId.reset();
  }
  // The foreign key vouches for the record: when it doesn't go, that is an error.
  if (attachmentId && !attachment->remove(core_.db, *attachmentId, &invited)) {
    // Throwing skips the commit, and the handler below turns it into false, so the contents aren't
    // cleared without their attachment.
    throw db_error(std::string("Failed to remove its ") + attachment->list);
  }
  transaction.commit();
  message = std::move(cleared);

  // From here on the change is committed, so the user interface hears of nothing that could still
  // fail. The transfer also waits until now, because ending one must not happen inside a
  // transaction.
  if (attachmentId && !quiet) publishRemoved(core_.ui, attachment->list, {*attachmentId});
  if (invited && !quiet) core_.users.publishRemoved({&*invited, 1});
  if (transfer) {
    core_.transfers.records->cancelAndRemoveUnreferenced(AbortReason::LocalCancel,
                                                         {.transfer = transfer}, quiet);
  }
  return true;
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Unable to delete the contents of " << message << ": " << e.what();
  return false;
}

// In this order no kill leaves contents behind that are shown as deleted.
void MessageRemoval::prv_markMessageDeleted(TextMessage& message) try {
  // The result isn't looked at: a type without a contents rule returns false here and is still
  // marked as deleted. Database errors of this call are caught inside it, so the handler below
  // serves the marking and the republishing.
  deleteMessageContents(message, false);
  message.markDeleted(core_.db);
  owner_.publisher->republish(message);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to mark message as deleted: " << e.what();
}

// Each message has its own error handling, so a database error with one doesn't keep the rest from
// being marked.
void MessageRemoval::markMessagesDeleted(std::vector<TextMessage>& messages) {
  for (auto& message : messages) prv_markMessageDeleted(message);
}

// Marking handles its own database errors, so these handlers are for the load. An ordinal that
// isn't there is logged less severely than a database that fails.
void MessageRemoval::deleteMessage(const data::ConversationUri& conversation,
                                   std::uint64_t ordinal) try {
  auto message = TextMessage::loadByConversationUriAndOrdinal(core_.db, conversation, ordinal);
  prv_markMessageDeleted(message);
} catch (const data::not_found&) {
  YUL_LOG(4) << owner_ << ": Ignoring request to delete message id=" << ordinal
             << " that does not exist";
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to mark message as deleted: " << e.what();
}

// The file transfer wins when both ids are given; the picture id is then ignored. One transfer can
// bring up several messages, and all that are loaded get marked.
void MessageRemoval::deleteTransfer(std::optional<std::int64_t> fileTransferId,
                                    std::optional<std::int64_t> pictureId) {
  std::vector<TextMessage> messages;
  bool isLoaded = false;
  if (fileTransferId) {
    YUL_LOG(6) << owner_ << ": Deleting fileTransferId " << *fileTransferId;
    isLoaded = TextMessage::loadByFileTransfer(core_.db, messages, *fileTransferId);
  } else if (pictureId) {
    YUL_LOG(6) << owner_ << ": Deleting pictureTransferId " << *pictureId;
    isLoaded = TextMessage::loadByPictureTransfer(core_.db, messages, *pictureId);
  } else {
    YUL_LOG(4) << owner_ << ": Ignoring deleteTransfer request with no Id";
    return;
  }
  if (!isLoaded) {
    YUL_LOG(2) << owner_ << ": Failed to lookup messages to be deleted";
    return;
  }
  YUL_LOG(6) << owner_ << ": Marking " << messages.size() << " messages as deleted";
  markMessagesDeleted(messages);
}

// Unlike deleteMessageContents, this checks every kind on every message instead of stopping at the
// first. The rows are already gone, so a location counts as referenced only if some remaining
// message uses it. What was removed is collected and published once, after the loop.
void MessageRemoval::releaseDroppedMessages(const std::vector<TextMessage>& messages) {
  auto& db = core_.db;
  Removed removed;
  for (const auto& message : messages) {
    const auto transfer = transferOf(message);
    // The transfer of a HighQualityPictureReq is left running, though the message itself is
    // dropped.
    if (transfer && message.type != MessageType::HighQualityPictureReq) {
      core_.transfers.records->cancelAndRemoveUnreferenced(AbortReason::TooManyMessages,
                                                           {.transfer = transfer});
    }
    std::optional<data::RemovedUser> invited;
    if (const auto id = message.confInviteRequestId;
        id && data::ConfInviteRequest::remove(db, *id, &invited)) {
      removed.conferenceInvitations.push_back(*id);
      if (invited) removed.users.push_back(*invited);
    }
    // The id is collected only when remove reports success. If two dropped messages shared a
    // location, the reference check no longer holds back the first of them.
    if (const auto id = message.locationId;
        id && !data::Location::isReferenced(db, *id) && data::Location::remove(db, *id)) {
      removed.locations.push_back(*id);
    }
    // The context goes first, so that images which only it used count as unreferenced in the next
    // step. Nothing is collected for the user interface here.
    if (const auto id = message.textMessageContextId) {
      data::TextMessageContext::remove(db, *id);
      data::SharedChannelPostImage::removeUnreferenced(db);
    }
    if (const auto id = message.userKeyExchangeId) {
      // The removed record is kept whole, not just its id, because prv_publish needs it to cancel
      // the exchange.
      auto exchange = data::UserKeyExchange::remove(db, *id);
      if (exchange) removed.keyExchanges.push_back(std::move(*exchange));
    }
    // Only the id is noted for publishing; this loop removes no such record itself.
    if (const auto id = message.ephemeralMetaDataId) removed.ephemeralMetaData.push_back(*id);
  }
  prv_publish(removed);
}

// Call events and file transfers are never filled by releaseDroppedMessages, so from there those
// two lists are empty. Key exchanges are walked twice: first their ids go to the user interface,
// then each exchange is cancelled.
void MessageRemoval::prv_publish(const Removed& removed) {
  namespace list = kmxds::list;
  auto& ui = core_.ui;
  publishRemoved(ui, list::conferenceInvitation, removed.conferenceInvitations);
  core_.users.publishRemoved(removed.users);
  publishRemoved(ui, list::location, removed.locations);

  std::vector<std::int64_t> exchanges;
  for (const auto& exchange : removed.keyExchanges) exchanges.push_back(exchange.id);
  publishRemoved(ui, list::userKeyExchange, exchanges);
  for (const auto& exchange : removed.keyExchanges) {
    core_.protection.keyExchanges->cancelKeyExchange(exchange);
  }
  publishRemoved(ui, list::callEvent, removed.callEvents);
  publishRemoved(ui, list::fileTransfer, removed.fileTransfers);
  publishRemoved(ui, list::ephemeralMetaData, removed.ephemeralMetaData);
}

}  // namespace kmx::core
