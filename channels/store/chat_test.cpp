/*
 * Exercises channel chats against a test database, once from the reader's side and once from the
 * owner's, then the JSON fields that describe them and the invitations to channels. Each test is
 * one running story: later steps rely on rows, flags and settings that earlier steps left, so they
 * can't be reordered freely. The fixture's participant and previous are outputs that successive
 * constructor calls overwrite.
 */
#include "channels/store/chat.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "channels/store/channel.h"
#include "channels/store/channel_invitation.h"
#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/text/files.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

using kmx::data::ConversationUri;
using kmx::data::Participant;
using kmx::data::User;
using testing::HasSubstr;
using testing_support::element;
using yul::db::db_error;
using yul::pin::Pin;

struct ChatTest : testing::Test {
  // A channel that chats; the reader's has a user that stands for it.
  std::int64_t add(const std::string& externalId, bool isOwner,
                   std::unique_ptr<User>* owner = nullptr) {
    // Owner and subscriber are set as opposites. The loading constructor of Chat finds only
    // channels with the subscriber flag, so a channel added as owned serves the incoming path
    // instead.
    return *Channel(db, isOwner, {.status = Channel::Status::Created, .isSubscriber = !isOwner},
                    ChannelData::Fields{.externalId = externalId, .chatEnabled = true}, owner)
                .channelId;
  }
  void allowChats(std::int64_t id, bool allow) {
    EXPECT_TRUE(ChannelData::apply(db, {.id = id, .chatEnabled = allow}));
  }
  User sender(const char* pin) { return User::findOrCreate(db, {.pin = Pin(pin)}); }
  // Replaces the fixture's participant when it succeeds, so later checks on it concern the latest
  // sender. A call that is refused by the early checks leaves the previous one there.
  Chat receive(User& user, const std::string& externalId, const std::string& channel = "A") {
    return Chat(db, user, externalId, channel, participant);
  }
  std::string fields(std::int64_t channel, std::int64_t conversation) {
    std::string text;
    {
      // The inner block ends the writer before the text is returned, so that the object is
      // complete.
      JsonWriter object(text);
      Chat::writeChannelFields(db, channel, conversation, object);
    }
    return text;
  }

  // Declared before the outputs and therefore destroyed after them.
  testing_support::TestDb db;
  std::unique_ptr<Participant> participant;
  std::optional<ConversationUri> previous;
};

TEST_F(ChatTest, AReaderWritesToTheChannel) {
  std::unique_ptr<User> owner, other;
  const auto id = add("A", false, &owner);
  add("B", false, &other);
  // The channel exists, but nobody has written yet, and loading doesn't create a chat.
  EXPECT_THROW(Chat(db, "A"), not_found);
  allowChats(id, false);
  EXPECT_THROW(Chat(db, *owner, ConversationUri("c1"), previous), db_error);
  allowChats(id, true);
  // A user with a PIN but no channel is turned away by the owner check, even though channel A now
  // allows chats.
  auto stranger = sender("2a000001");
  EXPECT_THROW(Chat(db, stranger, ConversationUri("c1"), previous), db_error);

  const Chat chat(db, *owner, ConversationUri("c1"), previous, &participant);
  EXPECT_TRUE(chat.isNew);
  EXPECT_EQ(chat.channelId, id);
  EXPECT_EQ(participant->user.id, owner->id);
  EXPECT_TRUE(Chat::isChannelChat(db, chat.externalId));
  EXPECT_FALSE(Chat::isChannelChat(db, "none"));
  // Asking under "c2" yields the same row, and previous receives the "c1" that it replaced.
  const Chat again(db, *owner, ConversationUri("c2"), previous);
  EXPECT_EQ(again.id, chat.id);
  EXPECT_EQ(previous, ConversationUri("c1"));
  // A request under the URI of another channel's chat changes neither.
  EXPECT_THROW(Chat(db, *other, ConversationUri("c2"), previous), db_error);
  // The refused request for channel B must not have left a participant behind.
  EXPECT_EQ(db.value("select count(*) from Participants"), "2");

  std::unique_ptr<User> loaded;
  EXPECT_EQ(Chat(db, "A", chat.externalId, &participant, &loaded).id, chat.id);
  EXPECT_EQ(loaded->id, owner->id);
  EXPECT_THROW(Chat(db, "A", "other"), not_found);
  EXPECT_THAT(element(Chat(db, "A")), HasSubstr(R"("isEnabled":true)"));
  // The conversation is still stored; it is the channel's lost subscription that hides it from the
  // loading query.
  Channel::update(db, {.id = id, .isSubscriber = false});
  EXPECT_THROW(Chat(db, "A"), not_found);
}

TEST_F(ChatTest, TheOwnerHearsFromEachReader) {
  const auto id = add("A", true);
  add("B", false);
  auto ann = sender("2a000001"), bob = sender("2a000002");
  // Id 0 is the local user. The four refusals that follow each come from a different check: the
  // sender, the ownership of B, the private prefix, and chats being closed while no conversation
  // exists yet.
  User local(db, 0);
  EXPECT_THROW(receive(local, "EXT"), not_found);
  EXPECT_THROW(receive(ann, "EXT", "B"), db_error);
  EXPECT_THROW(receive(ann, "PRV:EXT"), kmx::data::Conversation::private_chat_unknown);
  allowChats(id, false);
  EXPECT_THROW(receive(ann, "EXT"), not_found);
  allowChats(id, true);

  kmx::data::Conversation::ParticipantRef entry;
  // Puts "CONF" into use by a conversation that isn't a channel chat, for the check on taken ids
  // below.
  kmx::data::Conversation::createConference(db, "CONF", bob, nullptr, entry);
  const auto chat = receive(ann, "EXT");
  EXPECT_TRUE(chat.isNew && chat.enabledChanged && chat.has(Chat::Restricted));
  EXPECT_EQ(participant->user.id, ann.id);
  // Compared with the participant's own id and not with the user's.
  EXPECT_EQ(chat.ownerId, participant->id);
  EXPECT_EQ(chat.invitorId, participant->id);
  EXPECT_NE(receive(bob, "EXT2").id, chat.id);
  // Both readers already have a chat with an id of its own, so the taken name is passed over
  // without an error.
  for (auto* reader : {&ann, &bob}) EXPECT_NE(receive(*reader, "CONF").externalId, "CONF");

  // Nothing differs from the first message, so the chat is found but not saved again.
  const auto same = receive(ann, "EXT");
  EXPECT_EQ(same.id, chat.id);
  EXPECT_FALSE(same.isNew || same.enabledChanged);
  // The chat with ann exists by now, so the exception comes from the branch that updates an
  // external id and not from the one that creates a chat.
  EXPECT_TRUE(kmx::data::Conversation::block(db, "BAD"));
  EXPECT_THROW(receive(ann, "BAD"), kmx::data::Conversation::blocked);
  EXPECT_TRUE(receive(ann, "EXT3").externalIdChanged);

  // Who has removed the chat meanwhile names none; without one it wouldn't be listed.
  const auto stored = [&] {
    // Reads the column itself, to see what was saved and not just what the returned object holds.
    return db.value("select ExternalId from Conversations where ConversationId = " +
                    std::to_string(chat.id));
  };
  receive(ann, "");
  EXPECT_EQ(stored(), "EXT3");
  // With "" a fresh id has to be made up. In the second round that fresh id is cleared in turn,
  // and "EXT3", which no row has any more, can be taken again. Both times the chat had none
  // before, hence isAdded.
  for (const char* given : {"", "EXT3"}) {
    db.run("update Conversations set ExternalId = null where ExternalId = '" + stored() + "'");
    EXPECT_TRUE(receive(ann, given).isAdded);
    EXPECT_NE(stored(), "NULL");
  }

  // Hidden chats come back under another URI; who left may come back as long as chats are allowed.
  EXPECT_TRUE(kmx::data::Conversation::hide(db, chat.id));
  const auto shown = receive(ann, "EXT4");
  EXPECT_EQ(shown.id, chat.id);
  EXPECT_TRUE(shown.isShownAgain && !shown.isHidden() && shown.uri != chat.uri);
  EXPECT_EQ(shown.added->size(), 1u);
  // Works on ann's participant, left in the fixture by the call above. With chats closed her next
  // message is refused; once they are open again the same message makes her active.
  participant->setState(db, Participant::State::Left);
  allowChats(id, false);
  EXPECT_THROW(receive(ann, "EXT4"), db_error);
  allowChats(id, true);
  receive(ann, "EXT4");
  EXPECT_EQ(participant->state, Participant::State::Active);
}

TEST_F(ChatTest, IsEnabledWhileSomebodyIsThere) {
  std::unique_ptr<User> owner;
  const auto read = add("A", false, &owner), own = add("B", true);
  const Chat chat(db, *owner, ConversationUri("c1"), previous, &participant);
  // Both channels are asked about the same conversation, so the answers differ through the channel
  // alone: who owns it, whether it allows chats and whether it is blocked.
  const auto state = [&](std::int64_t channel) { return fields(channel, chat.id); };
  const std::string uri = R"({"channelUri":"kmxpim://channel/ex/)";
  EXPECT_EQ(state(read), uri + R"(A","isChannel":true,"isChannelOwner":false,"isEnabled":true})");
  participant->setState(db, Participant::State::Left);
  // Nobody is active, but the reader could start a chat again, which is enough until chats are
  // switched off.
  EXPECT_THAT(state(read), HasSubstr(R"("isEnabled":true)"));
  allowChats(read, false);
  EXPECT_THAT(state(read), HasSubstr(R"("isEnabled":false)"));
  // B allows chats too, yet that doesn't help an owner, whose chat needs an active participant.
  EXPECT_EQ(state(own), uri + R"(B","isChannel":true,"isChannelOwner":true,"isEnabled":false})");
  participant->setState(db, Participant::State::Active);
  // The participant is active again here, which shows that the block outweighs that.
  EXPECT_TRUE(ChannelData::apply(db, {.id = read, .isBlocked = true}));
  EXPECT_THAT(state(read),
              HasSubstr(R"("isEnabled":false,"disableReason":"ChannelSubscriberBlocked")"));
  // No channel has this id, so the error comes before any field is written.
  EXPECT_EQ(state(99), "{}");
}

TEST_F(ChatTest, CarriesInvitations) {
  using kmx::data::ChannelInvitation;
  // The rows get the ids 1, 2 and 3 in this order, with the external ids 5, 6 and 7. The last flag
  // makes the first two incoming and the third not.
  const auto received = ChannelInvitation::create(db, "007", 5, "come", true);
  const auto lost = ChannelInvitation::create(db, "007", 6, std::nullopt, true);
  ChannelInvitation::create(db, "007", 7, std::nullopt, false);
  EXPECT_EQ(element(received),
            R"({"id":"1","incoming":true,"channelUri":"kmxpim://channel/ex/007",)"
            R"("timestamp":")" +
                std::to_string(received.timestamp) +
                R"(","status":"Pending","inviteMessage":"come"})");
  auto ann = sender("2a000001");
  const kmx::data::Conversation chat(db, ann);
  // Links a message from ann to invitation 1. The condition on UserId leaves out the local user's
  // participant, so one message is inserted.
  db.run(
      "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, Timestamp,"
      " Content, Flags, ExternalId, ChannelInvitationId) select 1, ConversationId, ParticipantId,"
      " 16, 5, 0, '', 1, 77, 1 from Participants where UserId != 0");

  EXPECT_EQ(ChannelInvitation::loadByExternalId(db, 5).messageExternalId, 77);
  EXPECT_THROW(ChannelInvitation::loadByExternalId(db, 8), not_found);
  // The JSON id is the row's id: "2" leads to the invitation whose external id is 6.
  EXPECT_EQ(ChannelInvitation({.db = db}, JsonReader(R"({"id":"2"})")).externalId, 6);
  std::vector<ChannelInvitation> invitations;
  EXPECT_TRUE(ChannelInvitation::loadAll({.db = db}, invitations));
  EXPECT_EQ(invitations.size(), 3u);
  EXPECT_TRUE(ChannelInvitation::loadAllIncoming(db, "007", invitations));
  // The vector still held three entries, so a count of two also shows that loading replaces the
  // contents.
  EXPECT_EQ(invitations.size(), 2u);
  std::vector<ChannelInvitation::WithSender> withSenders;
  EXPECT_TRUE(ChannelInvitation::loadIncomingWithSenders(db, "007", withSenders));
  // Both incoming invitations match the channel, but only the first has a message from which a
  // sender can be told.
  ASSERT_EQ(withSenders.size(), 1u);
  EXPECT_EQ(withSenders[0].second.pin, "2a000001");

  const ChannelInvitation::StatusChange accepted{1, ChannelInvitation::Status::Accepted};
  EXPECT_EQ(element(accepted), R"({"id":"1","status":"Accepted"})");
  EXPECT_TRUE(ChannelInvitation::update(db, accepted));
  EXPECT_EQ(ChannelInvitation(db, 1).status, accepted.status);
  // No invitation has id 99, and an update that finds no row reports false.
  EXPECT_FALSE(ChannelInvitation::update(db, {99, accepted.status}));
  EXPECT_TRUE(ChannelInvitation::remove(db, 1));
  EXPECT_THROW(ChannelInvitation(db, 1), not_found);
  // Removing the invitation keeps the message and just clears its reference.
  EXPECT_EQ(db.value("select ChannelInvitationId from TextMessages"), "NULL");
}

}  // namespace
}  // namespace kmx::channels::data
