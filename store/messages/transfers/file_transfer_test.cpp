/*
 * Exercises transfers against a test database that holds two users and one conversation, with only
 * the first user taking part. The first test follows a single transfer through abort, resumption,
 * moved paths and stored bytes. The second checks what removeIfCompleted spares and what it
 * deletes, and the third does the same for call events and conference invitations that a message
 * refers to. Expectations mostly reload from the database, so they check stored rows and not just
 * objects in memory.
 */
#include "store/messages/transfers/file_transfer.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "runtime/db/transaction.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using State = FileTransfer::State;
using Reason = FileTransfer::AbortReason;

class FileTransfers : public testing::Test {
 protected:
  FileTransfers() {
    db.run(
        "insert into Users (UserId, Pin) values (1, '2a000001'), (2, '2b000002');"
        "insert into Conversations (ConversationId, UriId, Timestamp) values (1, 'c1', 0);"
        "insert into Participants values (1, 1, 1, 0, 0, 0);");
  }
  // Incoming and from user 1, the sole participant; the tests vary only the optional fields.
  FileTransfer create(const FileTransfer::New& fields = {}) {
    return FileTransfer::create(db, 1, Pin("2a000001"), true, "text/plain", "", fields);
  }

  testing_support::TestDb db;
};

TEST_F(FileTransfers, KeepAReasonOnlyWhileAborted) {
  // The -1 makes the transfer lead its own group, which the next line checks against its new id.
  auto transfer = create({.groupId = -1});
  EXPECT_EQ(transfer.groupId, transfer.id);
  EXPECT_EQ(transfer.user, UserUri(1));
  EXPECT_EQ(transfer.conversationUri, ConversationUri("c1"));
  // User 2 exists but is no participant of conversation 1, so the lookup by PIN finds nothing.
  EXPECT_THROW(FileTransfer::create(db, 1, Pin("2b000002"), true, "", "", {}), yul::db::db_error);

  EXPECT_TRUE(transfer.abort(db, Reason::TooLarge));
  // This change carries no state, so the stored reason must survive it.
  EXPECT_TRUE(transfer.setPath(db, "/old/home/files/x"));  // a late change of the path
  EXPECT_EQ(FileTransfer(db, transfer.id).abortReason, Reason::TooLarge);
  FileTransfer::Changes resumed{.id = transfer.id, .bytesTransferred = 5};
  EXPECT_TRUE(resumed.isProgressOnly());
  // The reason passed here must be ignored, and the stored TooLarge must be overwritten with null
  // by the update below.
  resumed.setState(State::Progressing, Reason::TooLarge);
  EXPECT_TRUE(FileTransfer::update(db, resumed));
  EXPECT_EQ(FileTransfer(db, transfer.id).abortReason, std::nullopt);
  std::string text;
  {
    JsonWriter element(text);
    resumed.toJson(element);
  }
  EXPECT_EQ(text, R"({"id":"1","currentSize":5,"status":"Progressing"})");

  FileTransfer::rewritePaths(db, "/new", std::regex("/old/home/(.*)"));
  EXPECT_EQ(FileTransfer(db, transfer.id).path, "/new/files/x");
  // The transfer is Progressing and has no CloudUrl, so it is not reset to an offer but aborted.
  FileTransfer::abortUnfinished(db, Reason::RemoteInterrupted);
  EXPECT_EQ(FileTransfer(db, transfer.id).abortReason, Reason::RemoteInterrupted);

  // The explicit length keeps the zero byte and what follows it, which a plain C string would cut
  // off.
  const std::string bytes("a\0b", 3);
  std::string loaded;
  EXPECT_TRUE(FileTransfer::storeData(db, transfer.id, bytes));
  EXPECT_TRUE(FileTransfer::loadData(db, transfer.id, loaded));
  EXPECT_EQ(loaded, bytes);
  EXPECT_TRUE(FileTransfer::removeData(db, std::nullopt));
  EXPECT_FALSE(FileTransfer::loadData(db, transfer.id, loaded));
}

TEST_F(FileTransfers, GoOnceFinishedAndUnreferenced) {
  // Only the first may go at once: open is not finished, shown is referred to by a message, and
  // small becomes half of a picture.
  const auto finished = create({.state = State::Done}), open = create(),
             shown = create({.state = State::Done}), small = create({.state = State::Done});
  db.run(
      "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State, Timestamp,"
      " Content, Flags, FileTransferId) values (1, 1, 1, 3, 5, 0, '', 1, " +
      std::to_string(shown.id) +
      ");"
      "insert into PictureTransfers (SmallFileTransferId) values (" +
      std::to_string(small.id) + ")");
  // Named after the id, as removeIfCompleted expects of automatically accepted files.
  const auto file = db.folder() / std::to_string(finished.id);
  std::ofstream(file) << "received";

  std::vector<std::int64_t> removed;
  std::vector<RemovedUser> users;
  const auto remove = [&](std::optional<Pin> pin, std::optional<std::int64_t> conversation) {
    FileTransfer::removeIfCompleted(db, removed, users, db.folder(), std::nullopt, pin,
                                    conversation);
  };
  remove(std::nullopt, 2);
  EXPECT_THAT(db.scans(), IsEmpty());
  remove(Pin("2b000002"), std::nullopt);
  EXPECT_THAT(removed, IsEmpty());
  {
    // The outer transaction is not committed, so the removal inside it is rolled back. The id is
    // still reported, but the file has to stay, and the row must be there for the next call to
    // find again.
    const yul::db::Transaction undone(db->database());
    remove(std::nullopt, std::nullopt);
  }
  EXPECT_EQ(std::exchange(removed, {}).size(), 1u);
  EXPECT_TRUE(std::filesystem::exists(file));
  remove(Pin("2a000001"), 1);
  EXPECT_THAT(removed, ElementsAre(finished.id));
  EXPECT_FALSE(std::filesystem::exists(file));

  // With its chat gone, the last transfer takes the user along.
  db.run(
      "delete from Conversations; delete from PictureTransfers;"
      "update FileTransfers set State = 3");
  remove(std::nullopt, 1);
  // The list still holds finished from the call before; open, shown and small make it four. All
  // three belong to user 1, who is nevertheless reported once.
  EXPECT_EQ(removed.size(), 4u);
  EXPECT_THAT(users, ElementsAre(UserUri(1)));
}

TEST_F(FileTransfers, WhatMessagesReferToCanBeRemovedWithItsConversation) {
  const auto participant = Participant::loadById(db, 1);
  const CallEvent event(db, participant, CallEvent::EventType::Missed, CallEvent::CallType::Voice,
                        true, false, "", std::nullopt, 5);
  const auto request = ConfInviteRequest::create(db, participant, User(db, 2));
  EXPECT_EQ(ConfInviteRequest::answer(db, request.id, false).state,
            ConfInviteRequest::State::Denied);
  // One message refers to both the call event and the invitation, so each removal below has to
  // cope with a reference that is still in place.
  db.run(
      "insert into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type,"
      " State, Timestamp, Content, Flags, CallEventId, ConfInviteRequestId)"
      " values (1, 1, 1, 1, 15, 5, 0, '', 1, 1, 1)");

  EphemeralMetaData data(db, 1, "token", 10);
  data.update(db, true, true, std::nullopt);
  data.update(db, false, false, false);  // what was seen stays seen
  // Reloaded by token, so the expectations test what was stored: after the second update only
  // isViewed is still true.
  data = EphemeralMetaData::loadByToken(db, "token");
  EXPECT_TRUE(data.isViewed && !data.isHidden && !data.hasScreenshot);
  EXPECT_THAT(EphemeralMetaData::generateToken(testing_support::crypto()),
              testing::MatchesRegex("[A-Za-z0-9]+"));

  std::vector<std::int64_t> removed;
  std::vector<RemovedUser> users;
  EXPECT_TRUE(CallEvent::removeOfConversation(db, 1, removed));
  EXPECT_THAT(removed, ElementsAre(event.id));
  EXPECT_TRUE(ConfInviteRequest::removeOfConversation(db, 1, removed, users));
  // The same vector is passed again and must now hold only the request's id, so this call replaces
  // the contents where removeIfCompleted appends.
  EXPECT_THAT(removed, ElementsAre(request.id));
  // User 2 was known only through the invitation and goes with it.
  EXPECT_THAT(users, ElementsAre(UserUri(2)));
  // The message itself stays; just its reference to the call event is cleared.
  EXPECT_EQ(db.value("select count(*) from TextMessages where CallEventId is null"), "1");
  EXPECT_FALSE(ConfInviteRequest::remove(db, request.id));
}

}  // namespace
}  // namespace kmx::data
