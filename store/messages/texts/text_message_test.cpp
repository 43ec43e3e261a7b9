/*
 * Checks the life of a message in a group chat of the local user and three others: what its type
 * must bring, how the recipients' states make up its own, and how it is found, read, recalled and
 * dropped. Ids run from 1 in the order of insertion, so the expected ones can be read off the
 * order of the calls. The second fixture fills the chat and counts SQLite's steps, so that a query
 * whose work comes to depend on the length of the chat fails a test.
 */
#include "store/messages/texts/text_message.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/keys/user_key_exchange.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/conversations/conversation_search.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/recipient_state.h"
#include "store/messages/texts/text_message_context.h"
#include "store/messages/transfers/picture_transfer.h"
#include "store/query.h"
#include "store/stats.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using yul::db::db_error;
using Type = TextMessage::Type;
using State = TextMessage::State;

const Pin a("2a000001"), b("2b000002"), c("2c000003");

// Holds one conference with users 1 to 3; user 0, the local one, belongs to it without being added
// here. Ann and Bob are contacts and Cy isn't, which matters when a removed chat gives up its
// users.
class Messages : public testing::Test {
 protected:
  Messages() {
    db.run(
        "insert into Users (UserId, Pin, DisplayName) values (1, '2a000001', 'Ann'),"
        " (2, '2b000002', 'Bob'), (3, '2c000003', 'Cy');"
        "insert into Contacts (ContactId, UserId, CategoryId) values (1, 1, 1), (2, 2, 1);");
    chat =
        std::make_unique<Conversation>(Conversation::createOwnConference(db, ConversationUri("c")));
    for (const auto id : {1, 2, 3}) chat->addParticipant(User(db, id));
  }

  Participant member(std::int64_t userId) {
    return Participant::loadByConversationAndUser(db, *chat, User(db, userId));
  }
  // Takes the next external id on every call, since the database refuses one that the sender has
  // used in this chat.
  TextMessage add(std::int64_t userId, Type::type type = Type::Text,
                  const std::string& text = "hi") {
    return TextMessage(db, *chat, member(userId), type,
                       {.content = text, .externalId = ++lastExternalId});
  }
  std::string count(const std::string& table) { return db.value("select count(*) from " + table); }
  std::vector<std::string> states() {  // of the recipients and of the message itself, in order
    return db.column(
        "select TextMessageId || ' ' || State || ' ' || PacketId from RecipientStates"
        " order by TextMessageId, ParticipantId");
  }

  // Declared first because stats is built from it, and so destroyed last, after the chat.
  testing_support::TestDb db;
  stats::Stats stats{db};
  std::unique_ptr<Conversation> chat;
  std::int32_t lastExternalId = 0;
};

TEST_F(Messages, NeedWhatTheirTypeSays) {
  // One record of each kind that a message can refer to, with id 7 throughout, so that the foreign
  // id 7 fits whichever column a type uses.
  db.run(
      "insert into FileTransfers (FileTransferId, ConversationId, RemotePin, UserId, Incoming,"
      " State, ContentType, Description) values (7, 1, '', 1, 1, 0, '', '');"
      "insert into PictureTransfers (PictureTransferId, SmallFileTransferId) values (7, 7);"
      "insert into ConfInviteRequests select 7, ParticipantId, 1, 0, 0 from Participants"
      " where UserId = 1;"
      "insert into Locations (LocationId, Latitude, Longitude) values (7, '', '');"
      "insert into CallEvents select 7, 0, 0, 0, 0, ParticipantId, '', 0, 0 from Participants"
      " where UserId = 1;"
      "insert into ChannelInvitations values (7, 0, '', '', 0, 0, 0, 0);"
      "insert into TextMessageContext values (7, 1, '');"
      "insert into StickerPacks (StickerPackId, ExternalId, Language, Resolution, DisplayName,"
      " IconUrl, DownloadAttemptTime, Hidden, DisplayOrder) values (7, '', '', '', '', '', 0, 0, "
      "0);"
      "insert into Stickers (StickerId, ExternalId, StickerPackId, DisplayOrder, DisplayName,"
      " Hidden, IconUrl, DownloadAttemptTime, ThumbnailUrl, ThumbnailDownloadTime)"
      " values (7, '', 7, 0, '', 0, '', 0, '', 0);"
      "insert into UserKeyExchanges (UserKeyExchangeId, UserId, ExternalId, IsInbound,"
      " IsAutoPassphrase, Password, Address, State, IsObsolete, AttemptsMax, AttemptsRemaining,"
      " Timestamp, Version) values (7, 1, x'', 0, 0, '', '', 0, 0, 0, 0, 0, 0);");
  // Letters: an external id, a foreign id, a content, a leave reason. What is required is in `in`
  // and `out`; `kept` names the column of the foreign id.
  const struct {
    Type::type type;
    const char* in;
    const char* out;
    const char* kept;
  } cases[] = {
      {Type::Text, "ec", "ec", nullptr},
      {Type::Ping, "e", "e", nullptr},
      {Type::Broadcast, "ec", "ec", nullptr},
      {Type::FileTransfer, "f", "f", "FileTransferId"},
      {Type::PictureTransfer, "f", "f", "PictureTransferId"},
      {Type::ConfWeJoined, "", "", nullptr},
      {Type::ConfUserJoined, "", "e", nullptr},
      {Type::ConfUserLeft, "r", "r", nullptr},
      {Type::ConfOutgoingInviteReq, "", "", nullptr},
      {Type::ConfOutgoingInviteReqDenied, "", "", nullptr},
      {Type::HighQualityPictureReq, "f", "f", "PictureTransferId"},
      {Type::ConfIncomingInviteReq, "f", "f", "ConfInviteRequestId"},
      {Type::Location, "f", "f", "LocationId"},
      {Type::ContactReInvite, "", "", nullptr},
      {Type::CallEvent, "fc", "fc", "CallEventId"},
      {Type::ChannelInvitation, "fc", "fc", "ChannelInvitationId"},
      {Type::TextWithContext, "efc", "efc", "TextMessageContextId"},
      {Type::Sticker, "e", "e", "StickerId"},
      {Type::SharedAd, "", "", nullptr},
      {Type::KeyExchange, "f", "ef", "UserKeyExchangeId"},
      {Type::ContactInvite, "", "", nullptr},
      {Type::ProtectedMessageRejected, "", "", nullptr},
      {Type::Expired, "", "", nullptr},
      {Type::Shred, "", "", nullptr},
  };
  // Turns letters into fields: "ec" gives an external id and a content but no foreign id.
  const auto fieldsOf = [&](std::string_view letters) {
    const auto has = [&](char letter) { return letters.find(letter) != letters.npos; };
    TextMessage::NewFields fields;
    if (has('e')) fields.externalId = ++lastExternalId;
    if (has('f')) fields.foreignId = 7;
    if (has('c')) fields.content = "text";
    if (has('r')) fields.confUserLeftReason = yul::yul_im::ConfLeaveReason::None;
    return fields;
  };
  for (const auto& [type, in, out, kept] : cases) {
    for (const bool inbound : {true, false}) {
      SCOPED_TRACE(std::string(nameOf(type)) + (inbound ? " inbound" : " outbound"));
      const auto sender = member(inbound ? 1 : 0);
      const std::string required = inbound ? in : out;
      // Leaves out one required field at a time: for "efc" the message is tried with fc, ec and
      // ef. Each must be refused without a row being written.
      for (const char letter : required) {
        auto fewer = required;
        fewer.erase(fewer.find(letter), 1);
        const auto before = count("TextMessages");
        EXPECT_THROW(TextMessage(db, *chat, sender, type, fieldsOf(fewer)), db_error) << letter;
        EXPECT_EQ(count("TextMessages"), before);
      }
      const TextMessage enough(db, *chat, sender, type, fieldsOf(required));
      EXPECT_EQ(enough.isInbound(), inbound);
      EXPECT_EQ(enough.state, inbound ? State::Delivered : State::Sending);
      // Gives more than the type asks for. A foreign id that it has no use for must be dropped, so
      // a Text with foreign id 7 still stores NULL in the reference columns.
      const TextMessage full(db, *chat, sender, type, fieldsOf("efcr"));
      EXPECT_EQ(db.value("select coalesce(FileTransferId, PictureTransferId, ConfInviteRequestId,"
                         " LocationId, CallEventId, StickerId, ChannelInvitationId,"
                         " TextMessageContextId, UserKeyExchangeId) from TextMessages"
                         " where TextMessageId = " +
                         std::to_string(full.id)),
                kept ? "7" : "NULL");
      // Descending order puts SQLite's nulls last, so the 7 comes first if it went into the named
      // column.
      if (kept) {
        EXPECT_EQ(db.value("select " + std::string(kept) + " from TextMessages order by 1 desc"),
                  "7");
      }
    }
  }
  // Refused because the chat is a conference and no channel.
  EXPECT_THROW(TextMessage(db, *chat, member(1), Type::ChannelParticipantLeft, {}), db_error);
  auto ann = User(db, 1);
  const Conversation other(db, ann, std::nullopt, nullptr);
  // Ann belongs to both chats, but this record of her is from the other one, and the conversation
  // id in it decides.
  const auto stranger = Participant::loadByConversationAndUser(db, other, ann);
  EXPECT_THROW(TextMessage(db, *chat, stranger, Type::Shred, {}), db_error);
}

TEST_F(Messages, KeepTheirFieldsWithinBounds) {
  std::string text;
  // A letter of two bytes, so a cut by bytes would show: 2000 characters are 4000 bytes.
  for (int i = 0; i < 3000; ++i) text += "\xc3\xa4";
  const TextMessage message(db, *chat, member(1), Type::Text,
                            {.content = text,
                             .externalId = -5,
                             .timestamp = 1000,
                             .ttl = 2147483647,
                             .priority = yul::yul_im::MessagePriority::None,
                             .forceOutbound = true});
  const auto stored = TextMessage::loadById(db, message.id);
  EXPECT_EQ(stored.content, text.substr(0, 4000));
  // 1000 + 2147483647 = 2147484647 lies above what 32 bits with a sign can hold.
  EXPECT_EQ(stored.expiryTimestamp, 2147484647);  // in 2038
  EXPECT_EQ(stored.priority, std::nullopt);
  EXPECT_EQ(stored.externalId, -5);
  // Ann is the sender, yet forceOutbound makes the message outbound.
  EXPECT_FALSE(stored.isInbound());
  EXPECT_EQ(stored.senderDisplayName, "Ann");
  EXPECT_EQ(stored.conversationUri, chat->uri);
  EXPECT_EQ(TextMessage::nextExpiring(db)->messageId, message.id);

  // The clock may be right though the relay's time is weeks behind, but not more.
  const auto lifetimeAfter = [&](int days) {
    // Gives the expiry as seen from the message's own date: 60 when the lifetime counts from that
    // date. Dated 31 days ahead, the message lives from the certain time, and the result is about
    // 60 seconds less 31 days.
    const auto time = now() + days * 86400;
    const TextMessage::NewFields fields{
        .content = "hi", .externalId = days, .timestamp = time, .ttl = 60};
    return *TextMessage(db, *chat, member(0), Type::Text, fields).expiryTimestamp - time;
  };
  EXPECT_EQ(lifetimeAfter(29), 60);
  EXPECT_LT(lifetimeAfter(31), -86400);
}

TEST_F(Messages, ThatAreDueExpireWithTheNewestOfTheirChat) {
  std::vector<std::int64_t> ids;
  // In the order of the chat the times are past, past and far ahead. The second is due soonest and
  // is also the newest that is due, since the third still has time.
  for (const std::int64_t time : {20ll, 10ll, 9999999999ll}) {
    ids.push_back(
        TextMessage(db, *chat, member(1), Type::Text,
                    {.content = "x", .externalId = int(time % 100), .expiryTimestamp = time})
            .id);
  }
  EXPECT_EQ(TextMessage::nextExpiring(db)->messageId, ids[1]);
}

// Each way that a recipient's state may go, by the value it has and the one it shall get.
TEST_F(Messages, RecipientsGoTheirWay) {
  // Rows are the states a recipient has, columns the ones it shall get. The diagonal is 0 for the
  // eight known states, as staying is no change, and Read leads nowhere. The last row stands for
  // the value 8, from which any known state may follow.
  constexpr bool may[9][8] = {
      // Pending, Failed, Sending, Sent, Delivered, Read, PendingAddress, PendingKeyExchange
      {0, 1, 1, 0, 0, 0, 0, 0},  // Pending
      {0, 0, 1, 0, 0, 0, 0, 0},  // Failed
      {1, 1, 0, 1, 1, 1, 1, 1},  // Sending
      {0, 1, 1, 0, 1, 1, 0, 1},  // Sent
      {0, 1, 0, 0, 0, 1, 0, 1},  // Delivered
      {0, 0, 0, 0, 0, 0, 0, 0},  // Read
      {0, 1, 1, 0, 0, 0, 0, 0},  // PendingAddress
      {0, 1, 1, 0, 0, 0, 0, 0},  // PendingKeyExchange
      {1, 1, 1, 1, 1, 1, 1, 1},  // what no version knows
  };
  const auto message = add(0);
  const auto ann = member(1);
  for (int from = 0; from < 9; ++from) {
    for (int to = 0; to < 8; ++to) {
      // Starts each round from time 1 and packet 9, so that a later timestamp or a cleared packet
      // can be told from what was there.
      db.run("update RecipientStates set Timestamp = 1, PacketId = 9, State = " +
             std::to_string(from));
      RecipientState::updateForParticipant(db, ann.id, message.id, static_cast<State::type>(to));
      const RecipientState state(db, message.id, 1);
      SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to));
      EXPECT_EQ(state.state, may[from][to] ? to : from);
      EXPECT_EQ(state.timestamp > 1, may[from][to]);
      // The packet id stays while the message is under way. Going from Sent to Read sets it to 0;
      // a refused change such as Read to Sent leaves the 9.
      const bool inFlight = to == State::Sending || to == State::Sent || to == State::Delivered;
      EXPECT_EQ(state.packetId, may[from][to] && !inFlight ? 0u : 9u);
      EXPECT_EQ(RecipientState(db, message.id, 2).state, from);  // the others stay
    }
  }
}

// From best to worst the order is Read, Delivered, Sent, Sending, Failed, Pending, PendingAddress,
// PendingKeyExchange. It isn't that of the numbers: Failed is 1 and Pending 0, but PendingAddress
// is 6 and still below both. The partial flag tells that the recipients differ.
TEST_F(Messages, AMessageHasTheBestStateOfItsRecipients) {
  const auto message = add(0);
  const struct {
    State::type states[3];
    State::type expected;
    bool partial;
  } cases[] = {
      {{State::Sent, State::Delivered, State::Read}, State::Read, true},
      {{State::Read, State::Read, State::Read}, State::Read, false},
      {{State::Sent, State::Delivered, State::Failed}, State::Delivered, true},
      {{State::Sent, State::Sending, State::Sent}, State::Sent, true},
      {{State::Failed, State::Sending, State::Pending}, State::Sending, true},
      {{State::Failed, State::Failed, State::Failed}, State::Failed, false},
      {{State::Failed, State::Pending, State::PendingAddress}, State::Failed, true},
      {{State::PendingAddress, State::Pending, State::PendingKeyExchange}, State::Pending, true},
      {{State::PendingKeyExchange, State::PendingAddress, State::PendingKeyExchange},
       State::PendingAddress,
       true},
      {{State::PendingKeyExchange, State::PendingKeyExchange, State::PendingKeyExchange},
       State::PendingKeyExchange,
       false},
  };
  for (const auto& [states, expected, partial] : cases) {
    for (int i = 0; i < 3; ++i) {
      db.run("update RecipientStates set State = " + std::to_string(states[i]) +
             " where ParticipantId = " + std::to_string(member(i + 1).id));
    }
    const auto update = RecipientState::summarize(db, stats, message.id);
    ASSERT_TRUE(update);
    EXPECT_EQ(update->state, expected);
    EXPECT_EQ(update->partial, partial);
    const auto stored = TextMessage::loadById(db, message.id);
    EXPECT_EQ(stored.state, expected);
    EXPECT_EQ(stored.flags, partial ? TextMessage::StateIsPartial : 0);
    // The message has this state by now, so a second call has nothing to report.
    EXPECT_FALSE(RecipientState::summarize(db, stats, message.id));  // no change
  }
  EXPECT_FALSE(RecipientState::summarize(db, stats, add(1).id));  // nobody received it
  EXPECT_FALSE(RecipientState::summarize(db, stats, 99));
}

TEST_F(Messages, MeasureHowLongSendingTook) {
  const auto reported = [&] {
    std::vector<std::string> names;
    for (const auto& counts : stats.retrieve()) names.push_back(counts.name);
    // Takes off what was just read, so the next call lists new measurements alone.
    stats.decrement();
    return names;
  };
  const auto become = [&](std::int64_t message, State::type state, bool partial) {
    TextMessage::StateUpdate(db, message, state, partial).apply(db, stats);
    return reported();
  };
  const auto first = add(0).id, second = add(0).id;
  // The first acknowledgement counts even when it comes from some of the recipients, and so Sent
  // by all adds nothing.
  EXPECT_THAT(become(first, State::Sent, true), ElementsAre("timeTo.ack"));
  EXPECT_THAT(become(first, State::Sent, false), IsEmpty());
  EXPECT_THAT(become(first, State::Delivered, false), ElementsAre("timeTo.deliver"));
  EXPECT_THAT(become(first, State::Read, false), IsEmpty());
  // A message that skips Sent has both times measured at once.
  EXPECT_THAT(become(second, State::Delivered, false), ElementsAre("timeTo.ack", "timeTo.deliver"));
  EXPECT_THROW(TextMessage::StateUpdate(db, 99, State::Sent, false), not_found);
}

TEST_F(Messages, APacketBelongsToOneMessage) {
  const auto send = [&](std::uint32_t packetId) {
    return TextMessage(
        db, *chat, member(0), Type::Ping,
        {.externalId = ++lastExternalId, .packetId = packetId, .state = State::Pending});
  };
  send(0);
  send(8);
  EXPECT_THAT(states(), ElementsAre("1 0 0", "1 0 0", "1 0 0", "2 0 8", "2 0 8", "2 0 8"));
  // The second use of packet 8 takes it from message 2, whose rows show 0 in the list below.
  send(8);
  EXPECT_EQ(TextMessage::loadByPacketId(db, 8).id, 3);
  EXPECT_THROW(TextMessage::loadByPacketId(db, 0), not_found);

  // Bob's row of message 1 gets the packet, and message 3 loses it. The three calls after the
  // check change nothing.
  RecipientState::setPacketId(db, b, 1, 8);
  EXPECT_EQ(TextMessage::loadByPacketId(db, 8).id, 1);
  RecipientState::setPacketId(db, b, 1, 0);          // no packet
  RecipientState::setPacketId(db, Pin("1"), 2, 8);   // nobody
  RecipientState::setPacketId(db, a, add(1).id, 8);  // not sent by the user
  // Moves the one row that has both message 1 and packet 8: "1 2 8" is the message, the state
  // Sending and the packet.
  RecipientState::updateForPacketId(db, 1, 8, State::Sending);
  EXPECT_THAT(states(), ElementsAre("1 0 0", "1 2 8", "1 0 0", "2 0 0", "2 0 0", "2 0 0", "3 0 0",
                                    "3 0 0", "3 0 0"));
  EXPECT_TRUE(RecipientState::existsForPin(db, b, 1));
  EXPECT_FALSE(RecipientState::existsForPin(db, Pin("1"), 1));
}

TEST_F(Messages, WhoReadsOneHasReadWhatCameBefore) {
  for (int i = 0; i < 6; ++i) add(0);
  // Sent, delivered, ephemeral, failed, sent: all before the last one.
  db.run(
      "update RecipientStates set State = case TextMessageId when 1 then 3 when 4 then 1"
      " when 5 then 3 else 4 end;"
      "insert into EphemeralMetaData values (1, 3, 't', 5, 0, 0, 0);"
      "update TextMessages set EphemeralMetaDataId = 1 where TextMessageId = 3;"
      "update Users set ChannelOwnerPin = '2d000004' where UserId = 2;");
  std::vector<TextMessage::StateUpdate> updates;
  const auto updated = [&] {
    std::vector<std::int64_t> ids;
    for (const auto& update : std::exchange(updates, {})) ids.push_back(update.messageId);
    return ids;
  };
  // Message 5 is marked though it was merely Sent, because it is the one named. Of those before,
  // the delivered message 2 follows; 1 is Sent, 3 ephemeral and 4 failed, so they stay.
  RecipientState::markReadForPin(db, stats, a, 5, updates);
  EXPECT_THAT(updated(), ElementsAre(2, 5));
  EXPECT_EQ(RecipientState(db, 1, 1).state, State::Sent);
  EXPECT_EQ(RecipientState(db, 5, 1).state, State::Read);
  EXPECT_EQ(RecipientState(db, 6, 1).state, State::Delivered);
  EXPECT_EQ(RecipientState(db, 5, 2).state, State::Sent);

  // The pin is the one in Bob's ChannelOwnerPin, so his rows are marked. He reads message 2 as
  // well, but Ann has read it already and its summary stays the same.
  RecipientState::markReadForPin(db, stats, Pin("2d000004"), 6, updates);  // Bob's channel
  EXPECT_THAT(updated(), ElementsAre(6));  // the second message stays read by some
  EXPECT_EQ(RecipientState(db, 2, 2).state, State::Read);
  for (const auto* age : {"39", "40"}) {
    EXPECT_THAT(updated(), IsEmpty());
    // The other messages are dated 100. With message 6 at 39, message 2 is 61 seconds younger and
    // doesn't count as earlier; at 40 it is 60 seconds younger and gets marked. Message 6 itself
    // brings no update, as Ann hasn't read it and it stays read by some.
    db.run("update TextMessages set Timestamp = case TextMessageId when 6 then " +
           std::string(age) + " else 100 end");
    RecipientState::markReadForParticipant(db, stats, member(3).id, 6, updates);
  }
  EXPECT_THAT(updated(), ElementsAre(2));  // now by all
  // The ephemeral message, passed over above, needs this call of its own.
  RecipientState::markEphemeralReadForPin(db, stats, a, 1, updates);
  EXPECT_THAT(updated(), ElementsAre(3));
}

TEST_F(Messages, ReadingMarksTheInboundOnesUpToHere) {
  // Messages 1, 3, 4, 5 and 6 are inbound and 2 is the user's.
  for (const auto sender : {1, 0, 2, 1, 1, 1}) add(sender);
  db.run("update TextMessages set State = 1 where TextMessageId = 4");  // failed
  EXPECT_EQ(TextMessage::newMessageCount(db), 5u);
  // An ordinal that the chat doesn't have marks nothing, rather than everything up to the end.
  EXPECT_THAT(TextMessage::markInboundRead(db, chat->uri, 99), IsEmpty());
  EXPECT_THAT(TextMessage::markInboundRead(db, ConversationUri(), 5), IsEmpty());
  // Up to ordinal 5 these are 1, 3 and 5: the second is the user's and the fourth has failed.
  const auto read = TextMessage::markInboundRead(db, chat->uri, 5);
  ASSERT_EQ(read.size(), 3u);
  std::string element;
  {
    JsonWriter writer(element);
    read[1].toJson(writer);
  }
  EXPECT_EQ(element, R"({"id":"3","conv":"c","status":"Read"})");
  EXPECT_EQ(TextMessage::newMessageCount(db), 2u);  // the last, and the failed one
  EXPECT_THAT(TextMessage::markInboundRead(db, chat->uri, 5), IsEmpty());
  EXPECT_EQ(TextMessage::maxInboundOrdinal(db, chat->uri), 6u);
}

TEST_F(Messages, AFullChatLosesItsOldest) {
  db.config().maxMessages = 3;
  db.reopen();
  *chat = Conversation::loadByUri(db, ConversationUri("c"));
  for (int i = 0; i < 3; ++i) add(1);
  const auto fourth = add(1);
  ASSERT_EQ(fourth.removedMessages.size(), 1u);
  EXPECT_EQ(fourth.removedMessages[0].ordinal, 1u);
  EXPECT_EQ(chat->messageCount, 3u);
  // Ordinals go on counting when old messages are dropped: there are 3 messages, but the last has
  // ordinal 4.
  EXPECT_EQ(db.value("select MessageCount || ' ' || MessageOrdinal from Conversations"), "3 4");
  EXPECT_EQ(TextMessage::newMessageCount(db), 3u);

  auto last = add(1);
  // removeOlderMessages() adds to this list, and message 5 has pushed out message 2 already.
  last.removedMessages.clear();
  TextMessage::setExpiryTimestamp(db, fourth.id, 1);
  last.removeOlderMessages(db, *chat, 10);
  EXPECT_TRUE(last.removedMessages.empty());  // the third stays
  chat->setProtected(true);
  // With a MessageExpiry of 0 a message of a protected chat is over at once, so 3 and 4 go.
  // Message 5 stays, as removal stops short of the message it is called on.
  db.run("update Profile set MessageExpiry = 0");
  last.removeOlderMessages(db, *chat, 10);
  EXPECT_EQ(last.removedMessages.size(), 2u);
  EXPECT_EQ(chat->messageCount, 1u);
  EXPECT_EQ(count("TextMessages"), "1");

  // What fails leaves everything as it was.
  const auto taken = lastExternalId;
  // The external id is taken, so the insert fails after the ordinal 6 was worked out. Neither the
  // object nor the table may keep it.
  EXPECT_THROW(TextMessage(db, *chat, member(1), Type::Ping, {.externalId = taken}), db_error);
  EXPECT_EQ(chat->messageOrdinal, 5u);
  EXPECT_EQ(db.value("select MessageOrdinal from Conversations"), "5");
}

TEST_F(Messages, FollowEachOtherWhoeverAddsThem) {
  // Loaded while the chat is empty, so its own count is out of date when it adds the second
  // message.
  auto other = Conversation::loadByUri(db, chat->uri);
  add(1);
  EXPECT_EQ(TextMessage(db, other, member(1), Type::Shred, {}).ordinal, 2u);
  EXPECT_EQ(add(1).ordinal, 3u);
  EXPECT_EQ(chat->messageCount, 3u);
}

TEST_F(Messages, AreListedByWhatTheyShow) {
  db.run(
      "insert into FileTransfers (FileTransferId, GroupId, ConversationId, RemotePin, UserId,"
      " Incoming, State, ContentType, Description) values (1, 1, 1, '', 1, 1, 0, '', ''),"
      " (2, 1, 1, '', 1, 1, 0, '', ''), (3, null, 1, '', 1, 1, 0, '', '');"
      "insert into PictureTransfers (PictureTransferId, GroupId, SmallFileTransferId)"
      " values (1, 1, 1), (2, 1, 2), (3, null, 3);"
      "insert into TextMessageContext values (1, 13, '{}'), (2, 13, '{}'), (3, 13, '{}'),"
      " (4, 7, '{}');");
  // The messages get ids 1 to 8 in the order of the calls below: a file, three pictures, quotes
  // from Ann, Ann and Bob, and one of the user's with another context type.
  const auto show = [&](std::int64_t user, Type::type type, std::int64_t id) {
    return TextMessage(db, *chat, member(user), type,
                       {.content = "", .foreignId = id, .externalId = ++lastExternalId});
  };
  show(1, Type::FileTransfer, 1), show(1, Type::PictureTransfer, 1);
  show(1, Type::PictureTransfer, 2), show(1, Type::PictureTransfer, 3);
  show(1, Type::TextWithContext, 1), show(1, Type::TextWithContext, 2);
  show(2, Type::TextWithContext, 3), show(0, Type::TextWithContext, 4);

  const JsonReader all(R"({"conv":"c"})"), typed(R"({"conv":"c","type":"FileTransfer"})"),
      unknown(R"({"conv":"c","type":"Nothing"})"), injected(R"({"conv":"c' or '1'='1"})");
  std::vector<TextMessage> messages;
  // Empties the list for the next query and turns a failed load into -1, so that it can't pass for
  // a load that found nothing.
  const auto ids = [&](bool loaded) {
    std::vector<std::int64_t> ids;
    for (const auto& message : std::exchange(messages, {})) ids.push_back(message.id);
    return loaded ? ids : std::vector<std::int64_t>{-1};
  };
  const auto matching = [&](const JsonReader& criteria) {
    return ids(TextMessage::loadMatching({.db = db, .criteria = &criteria}, messages));
  };
  const auto context = TextMessage::ContextType::Quote;
  EXPECT_THAT(matching(all), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
  EXPECT_THAT(matching(typed), ElementsAre(1));
  // The whole text is taken as the id of a chat, and there is none of that name.
  EXPECT_THAT(matching(injected), IsEmpty());
  EXPECT_THROW(matching(unknown), yul::json::parser::exception);
  EXPECT_EQ(ids(TextMessage::loadAll({.db = db, .id = chat->uri.text()}, messages)).size(), 8u);
  EXPECT_THAT(ids(TextMessage::loadAll({.db = db, .id = "c"}, messages)), ElementsAre(-1));
  EXPECT_THAT(ids(TextMessage::loadByFileTransfer(db, messages, 2)), ElementsAre(1));
  // Pictures 1 and 2 share a group, so either brings messages 2 and 3.
  EXPECT_THAT(ids(TextMessage::loadByPictureTransfer(db, messages, 2)), ElementsAre(2, 3));
  EXPECT_THAT(ids(TextMessage::loadByPictureTransfer(db, messages, 1, 2)), ElementsAre(3));
  EXPECT_THAT(ids(TextMessage::loadByPictureTransfer(db, messages, 3)), ElementsAre(4));
  EXPECT_THAT(ids(TextMessage::loadByContextType(db, chat->id, true, context, messages)),
              ElementsAre(5, 6, 7));
  EXPECT_THAT(ids(TextMessage::loadNewestByContextType(db, chat->uri, context, messages)),
              ElementsAre(6, 7));
  EXPECT_TRUE(TextMessage::isFileTransferReferenced(db, 2));
  // A picture uses file 3, but no message refers to it as a file.
  EXPECT_FALSE(TextMessage::isFileTransferReferenced(db, 3));
  EXPECT_TRUE(TextMessage::isPictureTransferReferenced(db, 2));
}

TEST_F(Messages, AreFoundByWhatPeersKnow) {
  auto ann = User(db, 1), bob = User(db, 2);
  Conversation direct(db, ann, ConversationUri("direct"), nullptr);
  const auto note = TextMessage(db, direct, Participant::addOrUpdateLocalUser(db, direct),
                                Type::Ping, {.externalId = 50});
  const auto conference = add(0);
  // Answers 0 for a message that isn't found, as ids begin at 1.
  const auto out = [&](std::int32_t id, const User* user, std::optional<std::string> external) {
    try {
      return TextMessage::loadOutboundByExternalId(db, id, user, external).id;
    } catch (const not_found&) {
      return std::int64_t{0};
    }
  };
  const auto external = chat->externalId;
  EXPECT_EQ(out(1, &ann, external), conference.id);
  EXPECT_EQ(out(1, nullptr, external), conference.id);
  EXPECT_EQ(out(1, nullptr, std::nullopt), conference.id);
  EXPECT_EQ(out(1, &ann, std::nullopt), 0);        // not in the chat with her
  // A private chat is found through the peer, so an external id that the chat doesn't have makes
  // no difference. Without the peer there is nothing but that id to go by.
  EXPECT_EQ(out(50, &ann, "OLDNAME"), note.id);    // but this is
  EXPECT_EQ(out(50, &bob, direct.externalId), 0);  // in which he takes no part
  EXPECT_EQ(out(50, nullptr, "OLDNAME"), 0);

  const auto received = add(1);
  EXPECT_EQ(TextMessage::loadInboundByExternalId(db, *received.externalId, external, ann).id,
            received.id);
  // Bob takes part in the chat but didn't send this message.
  EXPECT_THROW(TextMessage::loadInboundByExternalId(db, *received.externalId, external, bob),
               not_found);
  EXPECT_TRUE(TextMessage::exists(db, *received.externalId, chat->id, member(1).id));
  EXPECT_FALSE(TextMessage::exists(db, *received.externalId, chat->id, member(2).id));

  const std::string uri = chat->uri.text(), id = std::to_string(received.ordinal);
  // The "id" of an element is the ordinal in the chat and not the key of the row: here they are 2
  // and 3. The chat comes from the list's id or else from "conv", both as full URIs.
  const auto byElement = [&](const std::string& element, std::optional<std::string> list) {
    return TextMessage({.db = db, .id = list}, JsonReader(element)).id;
  };
  EXPECT_EQ(byElement(R"({"id":")" + id + R"("})", uri), received.id);
  EXPECT_EQ(byElement(R"({"id":")" + id + R"(","conv":")" + uri + R"("})", std::nullopt),
            received.id);
  EXPECT_THROW(byElement(R"({"id":"1"})", std::nullopt), yul::json::parser::exception);
  EXPECT_THROW(byElement(R"({"id":"1"})", "c"), yul::json::parser::exception);
  EXPECT_THROW(byElement(R"({"id":"99"})", uri), not_found);
}

TEST_F(Messages, ChangeAndForget) {
  auto message = add(0, Type::Text, "secret");
  EXPECT_TRUE(message.updateRecallState(db, TextMessage::RecallState::Pending));
  EXPECT_FALSE(message.updateRecallState(db, TextMessage::RecallState::Pending));
  EXPECT_TRUE(message.updateRecallState(db, TextMessage::RecallState::Recalled));
  // Recalled is final, and the words have been replaced by a blank.
  EXPECT_FALSE(message.updateRecallState(db, TextMessage::RecallState::Failed));
  EXPECT_EQ(TextMessage::loadById(db, message.id).content, " ");

  db.run(
      "insert into Locations (LocationId, Latitude, Longitude) values (7, '', '');"
      "insert into StickerPacks (StickerPackId, ExternalId, Language, Resolution, DisplayName,"
      " IconUrl, DownloadAttemptTime, Hidden, DisplayOrder) values (7, '', '', '', '', '', 0, 0, "
      "0);"
      "insert into Stickers (StickerId, ExternalId, StickerPackId, DisplayOrder, DisplayName,"
      " Hidden, IconUrl, DownloadAttemptTime, ThumbnailUrl, ThumbnailDownloadTime)"
      " values (7, '', 7, 0, '', 0, '', 0, '', 0);");
  TextMessage place(db, *chat, member(1), Type::Location, {.content = "here", .foreignId = 7});
  add(1);
  const auto left = TextMessage::deleteFromParticipant(db, chat->id, member(1).id);
  // Both of Ann's messages come back, the first still with its location though marked deleted. It
  // is deleteContents() that cuts the reference afterwards.
  ASSERT_EQ(left.size(), 2u);
  EXPECT_EQ(left[0].id, place.id);
  EXPECT_TRUE(left[0].hasReference());
  EXPECT_EQ(left[0].flags, TextMessage::Inbound | TextMessage::Deleted);
  EXPECT_TRUE(place.deleteContents(db));
  EXPECT_EQ(TextMessage::loadById(db, place.id).locationId, std::nullopt);
  place.markExpired(db);
  EXPECT_EQ(TextMessage::loadById(db, place.id).type, Type::Expired);

  TextMessage::UpdateForeignId sticker{.textMessageId = message.id, .stickerId = 7};
  EXPECT_TRUE(sticker.apply(db));
  // apply() also fills in the chat's id for the caller.
  EXPECT_EQ(sticker.conversationUriId, "c");
  EXPECT_EQ(TextMessage::loadById(db, message.id).stickerId, 7);
  sticker.textMessageId = 99;
  EXPECT_FALSE(sticker.apply(db));

  const TextMessage ad(db, *chat, member(1), Type::SharedAd, {.sharedAdId = "ad'"});
  // The whole id must match, and its quote mark must not end the string in the statement.
  EXPECT_THAT(TextMessage::clearSharedAd(db, "ad"), IsEmpty());
  EXPECT_EQ(TextMessage::clearSharedAd(db, "ad'").at(0).ordinal, ad.ordinal);
  EXPECT_EQ(TextMessage::loadById(db, ad.id).sharedAdId, std::nullopt);

  message.id = 99;
  // Cleared because a recalled message would refuse Failed, as above, and the missing row would
  // not come to light.
  message.recallState.reset();
  EXPECT_FALSE(message.deleteContents(db));
  EXPECT_THROW(message.updateRecallState(db, TextMessage::RecallState::Failed), db_error);
}

TEST_F(Messages, CountTheAnswersToTheLastWords) {
  // Message 2 is the user's last before the reply. Of 3, 4 and 5 after it the Shred isn't counted,
  // which leaves 2, with the time of message 5. Between the user's last two there is nothing, so
  // the second of them has no answers to count.
  add(1), add(0), add(1), add(2, Type::Shred), add(2);
  const auto reply = add(0), next = add(0);
  const auto answers = reply.getReplyCount(db, *chat);
  ASSERT_TRUE(answers);
  EXPECT_EQ(answers->count, 2);
  EXPECT_EQ(answers->timestamp, TextMessage::loadById(db, 5).timestamp);
  EXPECT_FALSE(next.getReplyCount(db, *chat));
  EXPECT_FALSE(add(1).getReplyCount(db, *chat));
}

TEST_F(Messages, AreResentWhileSomebodyWaits) {
  for (int i = 0; i < 5; ++i) add(0);
  const TextMessage note(db, *chat, member(0), Type::Shred, {});
  // Recipients with an even id wait and the others have it delivered. Messages 2 and 3 are held
  // back by recall state and flag, and the Shred by its type.
  db.run(
      "update RecipientStates set State = case ParticipantId % 2 when 0 then 0 else 4 end;"
      "update TextMessages set RecallState = 0 where TextMessageId = 2;"
      "update TextMessages set Flags = 2 where TextMessageId = 3;");
  std::vector<TextMessage> messages;
  EXPECT_TRUE(TextMessage::loadForResend(db, State::Pending, messages));
  EXPECT_TRUE(TextMessage::loadForResend(db, State::Pending, messages, chat->id));
  // Another chat and a state that nobody is in add nothing but succeed, so the list holds the
  // first two results.
  EXPECT_TRUE(TextMessage::loadForResend(db, State::Pending, messages, chat->id + 1));
  EXPECT_TRUE(TextMessage::loadForResend(db, State::Sending, messages));
  std::vector<std::int64_t> ids;
  for (const auto& message : messages) ids.push_back(message.id);
  EXPECT_THAT(ids, ElementsAre(1, 4, 5, 1, 4, 5));
}

// What the user and his peers do with a chat, in instructions of the database's machine.
class Growth : public Messages {
 protected:
  // As many messages in the chat, all read: 50 from everybody in turn, then the user's own. As many
  // pictures in other chats.
  void fill(int messages) {
    // User i % 4 sends message i up to 50; beyond that the product is 0, the local user. External
    // ids are negative to keep clear of those that add() counts up. The outbound ones get a row
    // for each other participant, already Read, so that the uses start with nothing unread or
    // waiting.
    db.run("with recursive N (i) as (select 1 union all select i + 1 from N where i < " +
           std::to_string(messages) +
           ") insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, "
           "Timestamp,"
           " Content, ExternalId, Flags) select i, 1, (select ParticipantId from Participants"
           " where UserId = i % 4 * (i <= 50)), 0, 5, i, 'words of message ' || i, -i,"
           " i % 4 != 0 and i <= 50 from N;"
           "insert into RecipientStates select T.TextMessageId, P.ParticipantId, 5, 0, 0"
           " from TextMessages T join Participants P on P.UserId != 0 where not (T.Flags & 1);"
           "insert into FileTransfers (ConversationId, RemotePin, UserId, Incoming, State,"
           " ContentType, Description) select 1 + TextMessageId, '', 1, 1, 3, '', ''"
           " from TextMessages;"
           "insert into PictureTransfers (SmallFileTransferId) select FileTransferId"
           " from FileTransfers order by FileTransferId desc limit " +
           std::to_string(messages) +
           ";"
           "update Conversations set (MessageCount, MessageOrdinal, MessageTimestamp) ="
           " (select count(*), count(*), count(*) from TextMessages);");
    // Gives the planner statistics for the new sizes.
    db->database().analyze();
    *chat = Conversation::loadByUri(db, ConversationUri("c"));
  }
  // Counts the work of a call in instructions of SQLite's machine, which don't vary with the speed
  // of the computer as time does.
  std::int64_t steps(const std::function<void()>& run) {
    std::int64_t tens = 0;
    // Called after about every 10 instructions. The comma makes it return 0, as another value
    // would interrupt the statement.
    const auto count = [](void* tens) { return ++*static_cast<std::int64_t*>(tens), 0; };
    sqlite3_progress_handler(db->database().connection(), 10, count, &tens);
    run();
    // The handler points at a local variable, so it is taken off before that goes.
    sqlite3_progress_handler(db->database().connection(), 0, nullptr, nullptr);
    return 10 * tens;
  }

  using Use = std::pair<const char*, std::function<void()>>;
  // In a chat of thousands of messages as in one of 100.
  void expectSameEffort(std::span<const Use> uses) {
    fill(100);
    std::vector<std::int64_t> few;
    // The uses run in order, and later ones may build on what earlier ones left.
    for (const auto& [name, use] : uses) few.push_back(steps(use));
    db.run("delete from TextMessages");
    fill(9900);  // 10,000 is the limit
    for (std::size_t i = 0; i < uses.size(); ++i) {
      // Allows a quarter more and 50 on top: from 1000 instructions up to 1300.
      EXPECT_LE(steps(uses[i].second), few[i] + few[i] / 4 + 50) << uses[i].first << ": " << few[i];
    }
  }
};

TEST_F(Growth, DependsOnWhatIsShown) {
  db.run("update Conversations set InvitorId = " + std::to_string(member(1).id));
  const auto scans = db.scans();  // what made the chat needn't count
  std::vector<TextMessage::StateUpdate> updates;
  std::vector<TextMessage> messages;
  // Set by "send" and needed by several uses from "deliver" to "expire", so the order of the list
  // matters.
  std::int64_t sent = 0;
  const Use uses[] = {
      {"open",
       [&] {
         *chat = Conversation::loadByUri(db, ConversationUri("c"));
         std::vector<Participant> members;
         EXPECT_TRUE(Participant::loadAllActive(db, chat->id, members));
         EXPECT_GT(TextMessage::maxInboundOrdinal(db, chat->uri), 0u);
       }},
      {"page",
       [&] {
         // Loads the 20 messages before the newest one by one, as a page of the chat.
         for (auto i = chat->messageOrdinal - 20; i < chat->messageOrdinal; ++i) {
           TextMessage::loadByConversationUriAndOrdinal(db, chat->uri, i);
         }
       }},
      {"receive", [&] { add(1), add(2); }},
      {"be invited again", [&] { EXPECT_EQ(Conversation::countUnseen(db, User(db, 1)), 0); }},
      {"read",
       [&] {
         // These are the two from "receive"; what fill() wrote is read already.
         EXPECT_EQ(TextMessage::markInboundRead(db, chat->uri, chat->messageOrdinal).size(), 2u);
       }},
      {"send",
       [&] {
         sent = add(0).id;
         EXPECT_TRUE(add(0).getReplyCount(db, *chat) == std::nullopt);
       }},
      {"deliver",
       [&] {
         RecipientState::setPacketId(db, a, sent, 77);
         RecipientState::updateForPacketId(db, TextMessage::loadByPacketId(db, 77).id, 77,
                                           State::Sent);
         RecipientState::updateForPin(db, a, sent, State::Delivered);
         EXPECT_TRUE(RecipientState::summarize(db, stats, sent));
       }},
      {"read by a peer",
       [&] {
         // Names the second message sent, and the first, delivered above, follows.
         RecipientState::markReadForPin(db, stats, a, sent + 1, updates);
         EXPECT_EQ(std::exchange(updates, {}).size(), 2u);
       }},
      {"look up",
       [&] {
         const User ann(db, 1);
         // "receive" and "send" took four external ids, so 3 back from the last is the one from
         // Ann.
         EXPECT_TRUE(TextMessage::exists(db, lastExternalId - 3, chat->id, member(1).id));
         TextMessage::loadInboundByExternalId(db, lastExternalId - 3, chat->externalId, ann);
         TextMessage::loadOutboundByExternalId(db, lastExternalId, &ann, chat->externalId);
         TextMessage::loadOutboundByExternalId(db, lastExternalId, nullptr, std::nullopt);
         EXPECT_THROW(TextMessage::loadByUserKeyExchangeId(db, 1), not_found);
         EXPECT_TRUE(TextMessage::loadByFileTransfer(db, messages, 1));
         EXPECT_TRUE(TextMessage::loadByPictureTransfer(db, messages, 1));
         EXPECT_FALSE(TextMessage::isPictureTransferReferenced(db, 1));
       }},
      {"resend", [&] { EXPECT_TRUE(TextMessage::loadForResend(db, State::Pending, messages)); }},
      {"recall",
       [&] {
         auto message = TextMessage::loadById(db, sent);
         EXPECT_TRUE(message.updateRecallState(db, TextMessage::RecallState::Recalled));
         EXPECT_TRUE(message.deleteContents(db));
         message.markDeleted(db);
       }},
      {"expire", [&] { TextMessage::loadById(db, sent + 1).markExpired(db); }},
      {"lose a picture",
       [&] {
         std::vector<std::int64_t> removed;
         std::vector<RemovedUser> users;
         PictureTransfer::removeIfCompleted(db, removed, users, "", 1'000'000);
         FileTransfer::removeIfCompleted(db, removed, users, "", 1'000'000);
       }},
      {"list files",
       [&] {
         // Transfers are asked for with the chat's full URI, messages below with the bare id.
         const JsonReader ofChat(R"({"conversationUri":"kmxpim://conversation/c"})");
         std::vector<FileTransfer> files;
         std::vector<PictureTransfer> pictures;
         EXPECT_TRUE(FileTransfer::loadMatching({.db = db, .criteria = &ofChat}, files));
         EXPECT_TRUE(PictureTransfer::loadMatching({.db = db, .criteria = &ofChat}, pictures));
       }},
      {"list one type",
       [&] {
         const JsonReader expired(R"({"conv":"c","type":"Expired"})");
         // loadMatching() appends, and the list may still hold what earlier uses loaded. The one
         // expired message is from "expire".
         messages.clear();
         EXPECT_TRUE(TextMessage::loadMatching({.db = db, .criteria = &expired}, messages));
         EXPECT_EQ(messages.size(), 1u);
         EXPECT_TRUE(TextMessage::loadNewestByContextType(
             db, chat->uri, TextMessage::ContextType::RealtimeLocation, messages));
       }},
  };
  expectSameEffort(uses);
  EXPECT_EQ(db.scans(), scans);

  // Another chat goes without regard to this one.
  auto ann = User(db, 1);
  const Conversation direct(db, ann, std::nullopt, nullptr);
  std::vector<RemovedUser> users;
  // Removing an empty chat must cost little while the other holds thousands of messages.
  EXPECT_LT(steps([&] { EXPECT_TRUE(Conversation::remove(db, direct.id, users)); }), 2000);
}

TEST_F(Growth, AnAnalysisOfFewMessagesMisleadsNoLookUp) {
  // With three messages a plan that reads the whole table looks cheap, and its cost would show
  // later, when the chat has grown.
  fill(3);
  db->database().analyze();
  const auto scans = db.scans();
  std::vector<TextMessage> messages;
  EXPECT_TRUE(TextMessage::loadByPictureTransfer(db, messages, 1));
  EXPECT_TRUE(TextMessage::loadByFileTransfer(db, messages, 1));
  EXPECT_TRUE(TextMessage::loadForResend(db, TextMessage::State::Pending, messages));
  EXPECT_EQ(db.scans(), scans);
}

// An encrypted copy has its unique indexes last, and SQLite takes the latest of equals.
TEST_F(Growth, TheOrderOfIndexesMisleadsNoReader) {
  fill(9900);
  // The unique index is made anew so that it comes after the others, and without the rows of
  // sqlite_stat1 the planner has no measured sizes to choose by. The last statement makes the
  // connection load the statistics again.
  db.run(
      "drop index TextMessages_AK1; delete from sqlite_stat1;"
      "create unique index TextMessages_AK1 on TextMessages (ConversationId, Ordinal);"
      "analyze sqlite_master");
  add(1);
  // Far below the 9900 messages, so reading through them would fail.
  EXPECT_LT(steps([&] { TextMessage::markInboundRead(db, chat->uri, chat->messageOrdinal); }), 999);
}

// As a new phone has them: none.
TEST_F(Growth, TheLackOfStatisticsMisleadsNoLookUpOfAPhoto) {
  fill(9900);
  db.run("delete from sqlite_stat1; analyze sqlite_master");
  const auto file = FileTransfer::create(
      db, 1, a, false, "", "",
      {.state = FileTransfer::State::Progressing, .totalSize = 5, .bytesTransferred = 5});
  const auto picture = PictureTransfer::add(db, file.id, {});
  const TextMessage message(db, *chat, member(0), Type::PictureTransfer,
                            {.content = "", .foreignId = picture.id});
  const auto isOnItsWay = [&] { return FileTransfer::isOnItsWay(db, file.id); };
  EXPECT_FALSE(isOnItsWay());
  // The file counts as on its way once a message with its picture is Sent to somebody, though
  // nothing here changes the file itself.
  RecipientState::updateForPin(db, a, message.id, State::Sent);
  EXPECT_LT(steps([&] { EXPECT_TRUE(isOnItsWay()); }), 999);
}

TEST_F(Growth, APacketCostsEachOfManyRecipientsTheSame) {
  // The pins are 00000 and three digits, eight characters like the others.
  db.run(
      "with recursive N (i) as (select 100 union all select i + 1 from N where i < 299)"
      " insert into Users (UserId, Pin, DisplayName) select i, '00000' || i, '' from N");
  for (int id = 100; id < 300; ++id) chat->addParticipant(User(db, id));
  const auto sent = add(0).id;
  const auto recordFor = [&](int id) {
    return steps(
        [&] { RecipientState::setPacketId(db, Pin("00000" + std::to_string(id)), sent, 7); });
  };
  // One and the same packet is recorded for recipient after recipient. By the last, 199 rows have
  // it, and a search through those would cost more each time.
  const auto first = recordFor(100);
  for (int id = 101; id < 299; ++id) recordFor(id);
  EXPECT_LE(recordFor(299), first + 50);
}

TEST_F(Growth, NothingIsLeftOfARemovedChat) {
  fill(1200);
  // Adds records that hang on a participant, so the removal has to follow those too.
  const CallEvent event(db, member(1), CallEvent::EventType::Missed, CallEvent::CallType::Voice,
                        true, false, "", std::nullopt, 5);
  TextMessage(db, *chat, member(1), Type::CallEvent, {.content = "", .foreignId = event.id});
  ConfInviteRequest::create(db, member(2), User(db, 3));
  // State 4, Delivered, makes the inbound messages count as new, so that the count has something
  // to come down from.
  db.run("update TextMessages set State = 4 where Flags & 1");  // unread

  const auto scans = db.scans();
  // Loaded beforehand, as the participant is gone after the removal.
  const auto sender = member(1);
  std::vector<RemovedUser> users;
  EXPECT_TRUE(Conversation::remove(db, 1, users));
  EXPECT_EQ(db.scans(), scans);
  EXPECT_THAT(users, ElementsAre(UserUri(3)));  // the others are contacts
  EXPECT_EQ(TextMessage::newMessageCount(db), 0u);
  for (const char* table : {"Conversations", "Participants", "TextMessages", "RecipientStates",
                            "CallEvents", "ConfInviteRequests"}) {
    EXPECT_EQ(count(table), "0") << table;
  }

  // Who still has the chat in hand can't revive it.
  EXPECT_THROW(TextMessage(db, *chat, sender, Type::Ping, {.externalId = 1}), not_found);
  // Changes through an old Conversation object must be refused with an error, while
  // updatePrivate() answers false.
  EXPECT_THROW(chat->setSubject("s", false), db_error);
  EXPECT_THROW(chat->addParticipant(User(db, 1)), db_error);
  Conversation::PrivateUpdate update{.id = 1, .externalId = "x"};
  EXPECT_FALSE(Conversation::updatePrivate(db, update));
}

TEST_F(Growth, SearchesStopAtTheNewestMatches) {
  // Each search calls back once in a run, though thousands of messages match, and
  // expectSameEffort() runs both twice: 2 times 2 is 4.
  int found = 0;
  const auto count = [&](auto&&...) { ++found; };
  const Use uses[] = {
      {"texts", [&] { searchMessage(db, "MESSAGE", 10, count); }},
      {"names", [&] { searchDisplayName(db, "ann", 10, count); }},
      {"next to expire",
       [&] {
         TextMessage::correctExpiryTimestamps(db);
         // fill() writes no expiry, so there is none to find.
         EXPECT_FALSE(TextMessage::nextExpiring(db));
       }},
  };
  expectSameEffort(uses);
  EXPECT_EQ(found, 4);
}

}  // namespace
}  // namespace kmx::data
