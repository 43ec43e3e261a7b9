// Who has read what.

#include "messaging/conversations/texts/receipts.h"

#include <algorithm>
#include <map>
#include <span>

#include "channels/store/channel_invitation.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/emitter.h"
#include "protocol/chats/chat_messages.h"
#include "store/messages/texts/recipient_state.h"

namespace kmx::core {

using namespace chat;
using data::RecipientState;
using data::TextMessage;
using yul::yul_im::ReadReceipt;
using yul::yul_im::ReadReceipt2;

namespace {
// An author whose list is full gets no further ids. As the messages come newest first, it is his
// older ones that go unnamed.
constexpr std::size_t maxIdsPerAuthor = 10;  // in the receipt of a conference
constexpr std::size_t maxIdsTaken = 100;     // other clients may name more
}  // namespace

// A reader who isn't a known User isn't created; `reader` then stays null and the search goes on,
// as the receipt may still fit the chat of a channel. A db_error in this lookup ends the work at
// once, because nobody could tell then whose chats to search.
void Receipts::receiveReadReceipt(const EnvelopeIn& envelope, const ReadReceipt& receipt,
                                  const data::Pin& from) {
  std::unique_ptr<data::User> reader;
  try {
    GetUserOptions options(&envelope);
    options.create = false;
    options.clearLastConnectedTime = true;
    reader = core_.users.getUser(from, options);
  } catch (const data::not_found&) {  // may be the owner of a channel
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Failed to obtain a User for PIN=" << from << "; cannot process "
               << receipt << ": " << e.what();
    return;
  }
  try {
    const auto message = prv_findRead(receipt, reader.get());
    if (!message) {
      YUL_LOG(5) << owner_ << ": Ignoring ReadReceipt; message externalId=" << receipt.messageId
                 << " not found";
      return;
    }
    // Receipts in the chat of a channel stay out of the counter, just as prv_sendReceipt leaves
    // out those it sends there.
    if (!message->channelChat) core_.counter.readReceiptReceived();
    std::vector<TextMessage::StateUpdate> updates;
    RecipientState::markReadForPin(core_.db, core_.stats, from, message->id, updates);
    owner_.publisher->publishStateUpdates(updates);
    owner_.privateChats->restartPrivateInactivityTimer(message->conversationId);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error processing " << receipt << " from " << from << ": "
               << e.what();
  }
}

// In the reader's chats, where the id may also be that of an invitation to a channel; else in the
// chat of a channel, whose owner takes part under another user.
std::optional<TextMessage> Receipts::prv_findRead(const ReadReceipt& receipt,
                                                  const data::User* reader) {
  // The loader throws not_found for an unknown id; ifFound turns that into an empty result, so
  // that one search can follow another.
  const auto find = [&](std::int32_t id, const data::User* user) {
    return ifFound(
        [&] { return TextMessage::loadOutboundByExternalId(core_.db, id, user, receipt.convId); });
  };
  if (reader) {
    if (auto message = find(receipt.messageId, reader)) return message;
    const auto invitation = ifFound(
        [&] { return data::ChannelInvitation::loadByExternalId(core_.db, receipt.messageId); });
    // The second search uses the id of the text that carried the invitation. If the receipt names
    // 7, no text to the reader has that id, and invitation 7 belongs to text 12, then text 12 is
    // the one that was read.
    if (invitation && invitation->messageExternalId) {
      if (auto message = find(*invitation->messageExternalId, reader)) return message;
    } else if (invitation) {
      YUL_LOG(5) << owner_ << ": Ignoring " << receipt << " for " << *invitation
                 << "; no text message entry is associated";
    }
  }
  // Reached without a reader, or when his chats hold nothing that fits. This search names no user,
  // so a hit outside the chat of a channel is dropped: nothing ties it to whoever sent the
  // receipt.
  auto message = find(receipt.messageId, nullptr);
  if (message && !message->channelChat) message.reset();
  return message;
}

void Receipts::receiveReadReceipt2(const EnvelopeIn&, const ReadReceipt2& receipt,
                                   const data::UserWithPin& from) {
  // One receipt goes to several authors and holds an entry for each; ours is told by the
  // registrationId. Only the first entry that fits is used.
  const auto ours = std::ranges::find_if(receipt.messages, [this](const auto& entry) {
    return entry->registrationId == core_.profile->registrationId;
  });
  if (ours == receipt.messages.end()) {
    YUL_LOG(5) << owner_ << ": Ignoring " << receipt << "; no updates for our regId";
    return;
  }
  core_.counter.readReceiptReceived();
  std::vector<TextMessage::StateUpdate> updates;
  const auto& ids = (*ours)->messageIds;
  // The smaller number keeps first() within the list, as it must not ask for more than there is.
  // Of 250 ids the first 100 are handled, of 3 all 3.
  for (const auto id : std::span(ids).first(std::min(ids.size(), maxIdsTaken))) {
    // Caught for each id, so that one unknown or failing message doesn't cost the others their
    // state.
    try {
      const auto message =
          TextMessage::loadOutboundByExternalId(core_.db, id, &from.user, receipt.convId);
      RecipientState::markReadForPin(core_.db, core_.stats, *from.user.pin, message.id, updates);
    } catch (const data::not_found&) {
      YUL_LOG(5) << owner_ << ": Ignoring read receipt for messageId=" << id
                 << "; message not found";
    } catch (const db_error& e) {
      YUL_LOG(2) << owner_ << ": Failed to record read receipt for messageId= " << id << ": "
                 << e.what();
    }
  }
  // The changes of all ids go out together, also when some of them failed.
  owner_.publisher->publishStateUpdates(updates);
}

void Receipts::messageStatus(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  const auto ordinal = ordinalFromJson(body);
  const auto status = body.get("status").asString();
  // The comparison is exact, so "read" is turned away as well.
  if (status != "Read") {
    YUL_LOG(3) << owner_ << ": Invalid status \"" << status << "\" in JSON messageStatus; ignoring";
    return;
  }
  markRead(uri, ordinal);
}

// The handler below belongs to the whole body and sees only the parameters, not the locals. Its
// log therefore shows the ordinal that was filled in here, or 0 when the failure came before there
// was one.
void Receipts::markRead(const data::ConversationUri& uri,
                        std::optional<std::uint64_t> ordinal) try {
  const auto conversation = Conversation::loadByUri(core_.db, uri);
  // Restarted before anything is marked, so it also happens when no message turns out to be
  // unread.
  owner_.privateChats->restartPrivateInactivityTimer(conversation.id);
  if (!ordinal) ordinal = TextMessage::maxInboundOrdinal(core_.db, uri);
  auto read = TextMessage::markInboundRead(core_.db, uri, *ordinal);
  if (read.empty()) return owner_.publisher->clearHasNewMessage();  // a note may have raised it
  prv_emitMetrics(read);
  owner_.publisher->publishMessages(ListMessage::listChange, read, {.id = uri.text()});
  owner_.publisher->clearHasNewMessage();

  // Both ways of sending depend on this order: prv_sendReceipt takes the first message that fits,
  // and prv_sendConferenceReceipt keeps the first ten of each author. The list for the user
  // interface has gone out before, in its old order.
  std::reverse(read.begin(), read.end());  // receipts name the newest
  conversation.has(Conversation::Conference) ? prv_sendConferenceReceipt(read)
                                             : prv_sendReceipt(read);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Unable to mark inbound messages as read for conv URI=" << uri.value()
             << " message ordinal=" << ordinal.value_or(0) << ": " << e.what();
}

void Receipts::prv_emitMetrics(const std::vector<TextMessage>& read) {
  const auto now = data::now();
  for (const auto& message : read) {
    // A message dated later than now would give a negative delay. It is left out of the metrics
    // only; its receipt is still sent. With now=1000, a timestamp of 990 yields 10 and one of 1005
    // is skipped.
    if (now < message.timestamp) {
      YUL_LOG(7) << owner_ << ": now=" << now << " < timestamp=" << message.timestamp
                 << "; skipping emitMessageRead()";
    } else {
      core_.emitter.messageRead(static_cast<std::int32_t>(now - message.timestamp));
    }
  }
}

// Sends one receipt, however many messages were read: for the newest that has an externalId and a
// type that supports receipts. If the newest has no externalId and the next has 41, the receipt
// names 41.
void Receipts::prv_sendReceipt(const std::vector<TextMessage>& read) {
  const auto message = std::ranges::find_if(read, [](const TextMessage& candidate) {
    return TextMessage::supportsReadReceipt(candidate.type) && candidate.externalId;
  });
  if (message == read.end()) return;
  auto author = Participant::loadById(core_.db, message->participantId);
  std::vector<Participant> party;
  // An author who has left is replaced only if exactly one participant is active. With several
  // there would be no telling who took his place, so he stays the author and the check below ends
  // the matter.
  if (author.state == Participant::State::Left && !message->channelChat &&
      Participant::loadAllActive(core_.db, message->conversationId, party) && party.size() == 1) {
    author = std::move(party.front());  // who has turned out to be the same
  }
  if (author.state != Participant::State::Active) {
    YUL_LOG(5) << owner_ << ": Not sending ReadReceipt for " << *message << ": to " << author
               << " who is not active";
    return;
  }
  if (!relayPinOf(author.user)) {
    YUL_LOG(4) << owner_ << ": Cannot send ReadReceipt to "
               << (author.user.channelId ? "channel owner" : "user") << " without PIN for "
               << *message;
    return;
  }
  const auto& convId = message->conversationExternalId;
  // The order of the conditions matters: the receipt is sent in every case, and what follows
  // decides only whether it is counted. Texts of channels and invitations to them are not.
  if (core_.sender.send(ReadReceipt(*message->externalId, convId), addressOf(author.user),
                        {.kindFlag = Conversation::isPrivateExternalId(convId)}) &&
      !message->channelChat && message->type != MessageType::ChannelInvitation) {
    core_.counter.readReceiptSent();
  }
}

void Receipts::prv_sendConferenceReceipt(const std::vector<TextMessage>& read) {
  std::map<std::int64_t, std::vector<std::int32_t>> idsByAuthor;
  for (const auto& message : read) {
    if (!message.externalId) {
      YUL_LOG(6) << owner_ << ": Skipping read receipt for " << message << "; no externalId";
    } else if (!TextMessage::supportsReadReceipt(message.type)) {
      // An author gets his entry in the map only with the first id that is stored, so no list in
      // it is empty. If he wrote 14 of the messages read, the newest 10 are named.
      YUL_LOG(6) << owner_ << ": Skipping read receipt for " << message << " due to type";
    } else if (auto& ids = idsByAuthor[message.participantId]; ids.size() < maxIdsPerAuthor) {
      ids.push_back(*message.externalId);
    }
  }
  yul::yul_im::List<yul::yul_im::ReadReceiptInfo> entries;
  std::vector<RecipientAddress> receivers;
  // Entries and receivers grow together, one of each per author. All receivers get the same
  // receipt and find their part by the regId in it, as receiveReadReceipt2 does.
  for (auto& [participantId, ids] : idsByAuthor) {
    const auto user = prv_receiverOfReceipt(participantId);
    if (!user) continue;
    entries.push_back(std::make_unique<yul::yul_im::ReadReceiptInfo>(*user->regId, std::move(ids)));
    receivers.push_back(user->address());
  }
  // Beyond this point there is at least one receiver and so at least one message, which
  // read.front() relies on. The receipt is counted once, not per receiver.
  if (receivers.empty()) return;
  if (core_.sender.send(ReadReceipt2(read.front().conversationExternalId, std::move(entries)),
                        receivers)) {
    core_.counter.readReceiptSent();
  }
}

// The user of an author in a conference, if his client takes such receipts.
std::optional<data::User> Receipts::prv_receiverOfReceipt(std::int64_t participantId) try {
  auto author = Participant::loadById(core_.db, participantId);
  // The regId is dereferenced by the caller without another check, so a user may be answered only
  // after passing all of these tests.
  if (author.state != Participant::State::Active || !author.user.pin) {
    YUL_LOG(5) << owner_ << ": Skipping inactive " << author << " for ReadReceipt2";
  } else if (!(author.user.capabilities & Capabilities::ProtectionAllowed)) {
    YUL_LOG(5) << owner_ << ": Skipping " << author
               << " without ProtectionAllowed for ReadReceipt2";
  } else if (!author.user.regId) {
    YUL_LOG(5) << owner_ << ": Skipping " << author << " with missing regId for ReadReceipt2";
  } else {
    return std::move(author.user);
  }
  return std::nullopt;
} catch (const db_error& e) {
  // A failure costs only this author his entry; the caller goes on with the next.
  YUL_LOG(4) << owner_ << ": Failed to load participantId=" << participantId << ": " << e.what()
             << "; skipping";
  return std::nullopt;
}

}  // namespace kmx::core
