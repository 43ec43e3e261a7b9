/*
 * Runs the rules that tie users, contacts, blocks, invitations and the queued contact list
 * requests together against a test database. The fixture's helpers create users and contacts, and
 * queue() turns the waiting requests into short texts that can be compared in order. Many
 * expectations look at collateral(), where an operation on one user notes what it did to others.
 * Steps within a test build on each other, so moving a line changes what the later ones see.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "store/people/blocking.h"
#include "store/people/category.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/people/contact_list_request.h"
#include "store/people/invitation.h"
#include "store/query.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using yul::db::db_error;

// The remote users' PINs. Where a test needs the local user to have one, he gets 2d000004, which
// is none of these.
const Pin a("2a000001"), b("2b000002"), c("2c000003");

// The framework constructs a new fixture for each test, so each works on its own TestDb.
class People : public testing::Test {
 protected:
  // Calling this twice with one PIN gives the same user; isNew is set only in the result that
  // created him.
  User user(const Pin& pin) { return User::findOrCreate(db, {.pin = pin}); }
  // Adds a contact as the server's list would, which queues nothing. The last argument is the
  // category, and the missing nickname leaves that field alone.
  Contact contact(const Pin& pin, std::int64_t regId) {
    return Contact::addOrUpdate(
        db, {.regId = regId, .pin = pin, .displayName = "Name", .clientVersion = 2560}, pin.text(),
        std::nullopt, "key", "password", 1);
  }
  // The queued changes of the contact list, in order.
  std::vector<std::string> queue() {
    // In SQL a null makes the whole concatenation null, hence the coalesce. A Move of the contact
    // a reads "2 2a000001 1001", and a Restore, which concerns no single contact, reads "5 - -".
    return db.column(
        "select Type || ' ' || coalesce(Pin, '-') || ' ' || coalesce(RegistrationId, '-')"
        " from ContactListRequests order by Id");
  }
  ListRequest request() { return {.db = db}; }
  static JsonReader json(const std::string& text) { return JsonReader(text); }

  testing_support::TestDb db;
};

TEST_F(People, AnIdentityBelongsToOneUser) {
  auto first = user(a), second = user(b);
  EXPECT_TRUE(first.isNew);
  EXPECT_FALSE(user(a).isNew);
  // Something refers to the first, so the loss of its PIN leaves it there.
  UserBlockedItem::add(db, first.uri(), UserBlockedItem::Type::NowPlaying);

  // The PIN a moves from the first user to the second, who gives up b for it; b then leads to
  // nobody.
  second.assignPin(db, a);
  EXPECT_EQ(User::find(db, {.pin = a}).id, second.id);
  EXPECT_EQ(User(db, first.id).pin, std::nullopt);
  EXPECT_THROW(User::find(db, {.pin = b}), not_found);
  EXPECT_TRUE(second.changes & User::PinChanged);
  const auto& others = second.collateral();
  ASSERT_EQ(others.affectedUsers.size(), 1u);
  EXPECT_EQ(others.affectedUsers[0].id, first.id);
  // The first user lost a value, so the whole element has to be told again, not just one field.
  EXPECT_TRUE(others.affectedUsers[0].changes & User::WholeElement);
  EXPECT_THAT(others.pinsAffected, ElementsAre(b));
  EXPECT_THAT(others.removedPinToUsers, ElementsAre(b));
  // The PIN a led to somebody before, so it counts as updated; had nobody held it, it would be in
  // addedPinToUsers.
  ASSERT_EQ(others.updatedPinToUsers.size(), 1u);
  EXPECT_EQ(others.updatedPinToUsers[0].user, second.uri());

  // A holder that nothing refers to goes; the local user neither gives nor takes.
  auto third = user(c);
  second.assignPin(db, c);
  EXPECT_THROW(User(db, third.id), not_found);
  EXPECT_THROW(User(db, 0).assignPin(db, a), db_error);
  // Set by SQL because assignPin refuses the local user.
  db.run("update Users set Pin = '2d000004' where UserId = 0");
  EXPECT_THROW(second.assignPin(db, Pin("2d000004")), db_error);
  // The refused assignment must leave the PIN where it was.
  EXPECT_EQ(User(db, 0).pin, Pin("2d000004"));
}

TEST_F(People, AUserGoesWithTheLastReference) {
  const auto id = user(a).id;
  const auto avatars = db.folder() / "avatars" / std::to_string(id);
  std::filesystem::create_directories(avatars);
  const auto item = UserBlockedItem::add(db, UserUri(id), UserBlockedItem::Type::All);
  // The block still refers to him, so nothing is removed and no RemovedUser comes back.
  EXPECT_EQ(User::removeIfUnreferenced(db, id), std::nullopt);

  std::optional<RemovedUser> removed;
  {
    // Leaving this scope without commit() rolls back. The removal reports the user as removed, but
    // the folder must outlast the rollback, since a deleted folder couldn't be brought back with
    // the row.
    yul::db::Transaction undone(db->database());
    EXPECT_TRUE(UserBlockedItem::remove(db, item.user, item.type, item.app, &removed));
    EXPECT_EQ(removed, UserUri(id));
  }
  EXPECT_TRUE(std::filesystem::exists(avatars));  // the user is still there
  // Succeeds a second time because the rollback restored the block; this time the change stays,
  // and the folder goes with the user.
  EXPECT_TRUE(UserBlockedItem::remove(db, item.user, item.type, item.app, &removed));
  EXPECT_FALSE(std::filesystem::exists(avatars));
  EXPECT_THROW(User(db, id), not_found);

  user(a), user(b);
  User::removeAllUnreferenced(db);
  // Both new users had nothing that refers to them. The local user's row, id 0, is exempt from the
  // sweep.
  EXPECT_EQ(db.value("select group_concat(UserId) from Users"), "0");
}

TEST_F(People, TextFromOutsideStaysText) {
  // Has the characters that mean something in SQL, in a LIKE pattern or in JSON. It comes back
  // unchanged only if it is bound as a value, both when stored and when looked up.
  const std::string evil = "x'; delete from Users; --\"%_\\";
  User::Fields fields{.ecoId = evil, .displayName = evil, .orgId = evil};
  const auto user = User::findOrCreate(db, fields);
  EXPECT_EQ(User::find(db, {.ecoId = evil}).id, user.id);
  EXPECT_EQ(user.ecoId, evil);
  EXPECT_EQ(user.orgId, evil);
  // The separators go before the cut: 3 + 61 makes 64 characters. Cutting first would leave 5 + 59
  // and, after the removal, only 62.
  EXPECT_EQ(stripDisplayName("a:b,c" + std::string(100, 'd')), "abc" + std::string(61, 'd'));
  // Nothing is left of this name, so the PIN stands in for it.
  EXPECT_EQ(cleanDisplayName(":,", a), a.text());
}

TEST_F(People, ContactsOfTheServersListAreStoredWithoutTellingItAgain) {
  Category::addOrUpdate(db, 1, "Contacts", true);
  Category::addOrUpdate(db, 2, "Friends", false);
  // A user who is known, and blocked, before he becomes a contact: his record is to be reused and
  // the block lifted.
  auto blocked = user(a);
  UserBlockedItem::add(db, blocked.uri(), UserBlockedItem::Type::IncomingMessage);

  auto added = contact(a, 1001);
  EXPECT_TRUE(added.isNew);
  EXPECT_EQ(added.user.id, blocked.id);
  EXPECT_EQ(added.user.regId, 1001);
  EXPECT_EQ(added.encryptedEncryptionKey, "key");
  EXPECT_EQ(added.user.collateral().removedBlockedItems.size(), 1u);
  // Neither the new contact nor the registration id he was given may go back to the server, where
  // they came from.
  EXPECT_THAT(queue(), IsEmpty());

  // The registration id decides who is meant: 1001 is known, so the contact keeps his id and takes
  // the new PIN b. No display name is given, so "Name" stays.
  const auto moved =
      Contact::addOrUpdate(db, {.regId = 1001, .pin = b}, "server", "Nick", "key2", "password", 2);
  EXPECT_FALSE(moved.isNew);
  EXPECT_EQ(moved.id, added.id);
  EXPECT_EQ(moved.user.pin, b);
  EXPECT_EQ(moved.user.displayName, "Name");
  EXPECT_EQ(moved.user.nickname, "Nick");
  ASSERT_EQ(moved.user.collateral().movedContacts.size(), 1u);
  EXPECT_EQ(moved.user.collateral().movedContacts[0].newCategory, 2);
  EXPECT_EQ(contact(c, 1003).user.details.categoryId, 1);
  EXPECT_EQ(Contact::addOrUpdate(db, {.regId = 1003, .pin = c}, "", {}, "", "", 77)
                .user.details.categoryId,
            1);  // an unknown category is the default one
  EXPECT_THAT(queue(), IsEmpty());
  // No registration id and no PIN, so there is nobody to add.
  EXPECT_THROW(Contact::addOrUpdate(db, {}, "", {}, "", "", 1), db_error);

  std::vector<yul::yul_im::RecipientAddress> addresses;
  // The contacts 1001 and 1003; the one that moved to another PIN is still a single contact.
  EXPECT_TRUE(Contact::loadAddresses(db, addresses));
  EXPECT_EQ(addresses.size(), 2u);
}

TEST_F(People, LocalChangesAreQueuedForTheServer) {
  auto first = contact(a, 1001);
  // The category makes a Move and the nickname an Update. The personal message leaves no request
  // of its own, as the queue of two shows.
  Contact::Changes changes{ContactWithPin(first.user)};
  changes.personalMessage = "hi";
  changes.categoryId = 3;
  EXPECT_TRUE(Contact::update(db, changes));
  EXPECT_TRUE(User::applyChange(
      request(), json(R"({"uri":")" + first.user.uri().text() + R"(","nickname":"N"})")));
  EXPECT_TRUE(Contact::setRegistrationPassword(db, first.id, "p"));  // joins the Update before
  EXPECT_THAT(queue(), ElementsAre("2 2a000001 1001", "1 - 1001"));
  EXPECT_EQ(Contact::byId(db, first.id).user.details.personalMessage, "hi");

  const auto head = *ContactListRequest::loadNextUnsent(db);
  EXPECT_EQ(head.type, ContactListRequest::Type::Move);
  ContactListRequest::setRequestId(db, head.id, 7);
  // While a request is on its way no other is handed out, although the Update still waits.
  EXPECT_EQ(ContactListRequest::loadNextUnsent(db), std::nullopt);
  EXPECT_EQ(ContactListRequest::loadNextSent(db)->requestId, 7u);
  EXPECT_TRUE(ContactListRequest::addRestore(db));  // goes to the head, and all starts anew
  // The Restore comes out although the Move had been marked as sent with id 7: that mark is gone
  // too.
  EXPECT_EQ(ContactListRequest::loadNextUnsent(db)->type, ContactListRequest::Type::Restore);
  EXPECT_THROW(ContactListRequest::addMove(db, first.id), db_error);

  // A category's new name doesn't take the queued changes of its contacts away.
  Category::addOrUpdate(db, 3, "Old", false);
  EXPECT_TRUE(Category::applyChange(request(), json(R"({"id":3,"name":"New"})")));
  // The renamed category adds its own request at the end, with neither PIN nor registration id.
  EXPECT_THAT(queue(), ElementsAre("5 - -", "2 2a000001 1001", "1 - 1001", "1 - -"));
}

TEST_F(People, WhatTheServerCantTakeYetKeepsItsPlaceBeforeWhatFollowsFromIt) {
  // Adding the contact queues nothing, so the Remove is the first entry.
  Contact::remove(db, contact(a, 1001), {.queueRemove = true});
  EXPECT_TRUE(Contact::setRegistrationPassword(db, contact(b, 1002).id, "p"));
  EXPECT_TRUE(Contact::setRegistrationPassword(db, contact(a, 1001).id, "p"));
  // The Remove of 1001 is at the head. It steps behind the Update of 1002, but not behind that of
  // 1001: the contact was added again after the removal, and the two requests have to reach the
  // server in that order.
  ContactListRequest::loadNextUnsent(db)->moveBehindOthers(db);
  EXPECT_THAT(queue(), ElementsAre("1 - 1002", "3 2a000001 1001", "1 - 1001"));
}

TEST_F(People, ARemovedContactTakesAllAlong) {
  auto friendly = contact(a, 1001);
  // Taken as text before friendly is moved into Contact::remove below.
  const auto id = std::to_string(friendly.id), userId = std::to_string(friendly.user.id);
  // Update 5 belongs to the contact and has to go with him. Update 6 belongs to no contact but
  // carries his like, so it stays and is only reported as changed.
  db.run(
      "insert into RecentUpdates (RecentUpdateId, ContactId, Type, IsRead, Timestamp)"
      " values (5, " +
      id +
      ", 1, 0, 0), (6, null, 1, 1, 0);"
      "insert into FeedsLikes values (6, " +
      userId +
      ", 0);"
      "insert into UserKeyExchanges (UserId, ExternalId, IsInbound, IsAutoPassphrase, Password,"
      " Address, State, IsObsolete, AttemptsMax, AttemptsRemaining, Timestamp, Version)"
      " values (" +
      userId + ", x'01', 0, 0, '', '', 0, 0, 1, 1, 0, 0);");
  // With ignore the user is blocked as he leaves, and the new blocks still refer to his record.
  // The second removal below sets no options, so nothing keeps that user.
  const auto user = Contact::remove(
      db, std::move(friendly), {.ignore = true, .queueRemove = true, .recordCollateral = true});
  const auto& others = user.collateral();
  EXPECT_THAT(others.removedUpdates, ElementsAre(5));
  EXPECT_THAT(others.changedUpdates, ElementsAre(6));
  EXPECT_EQ(others.removedKeyExchanges.size(), 1u);
  ASSERT_EQ(others.removedContacts.size(), 1u);
  // The key must still be readable here, after the contact's row is gone.
  EXPECT_EQ(others.removedContacts[0].encryptedEncryptionKey, "key");
  EXPECT_EQ(others.addedBlockedItems.size(), 2u);
  EXPECT_THAT(others.pinsAffected, ElementsAre(a));
  EXPECT_EQ(user.contactId, std::nullopt);
  EXPECT_THAT(queue(), ElementsAre("3 2a000001 1001"));
  EXPECT_TRUE(UserBlockedItem::exists(db, user.uri(), UserBlockedItem::Type::IncomingMessage));
  // The block is queued apart from the contact list, under the registration id.
  EXPECT_EQ(BlockedUserRequest::loadOldest(db)->registrationId, 1001);

  // Without the interface in between, an unreferenced user goes at once.
  const auto gone = Contact::remove(db, contact(b, 1002), {});
  EXPECT_TRUE(gone.isRemoved);
  EXPECT_THAT(gone.collateral().removedPinToUsers, ElementsAre(b));
}

TEST_F(People, BlockingAllMatchesEveryType) {
  using Type = UserBlockedItem::Type;
  const auto peer = User::findOrCreate(db, {.regId = 5, .displayName = "Peer"});
  // All applies to no particular thing, yet typeUri has to be there and be empty.
  const auto element = R"({"userUri":")" + peer.uri().text() + R"(","type":"All","typeUri":""})";
  UserBlockedItem::add(db, json(element));
  UserBlockedItem::add(db, json(element));  // once is enough
  EXPECT_EQ(db.value("select count(*) from UserBlockedItems"), "1");
  // A block of All answers for a type that was not stored itself.
  EXPECT_TRUE(UserBlockedItem::exists(db, peer.uri(), Type::RecentUpdateDisplayName));
  EXPECT_FALSE(UserBlockedItem::exists(db, UserUri(), Type::All));

  db.run("insert into BlockedUserRequests values (-1, 5, 'no PIN', '', 0)");  // goes unsent
  const auto request = *BlockedUserRequest::loadOldest(db);
  EXPECT_EQ(request.displayName, "Peer");
  EXPECT_FALSE(request.unblock);
  std::vector<UserBlockedItem> removed;
  UserBlockedItem::removeBlocks(db, peer.uri(), removed);
  EXPECT_EQ(removed.size(), 1u);
  // Lifting the block leaves a request of Type 1 behind.
  EXPECT_EQ(db.value("select max(Type) from BlockedUserRequests"), "1");

  // In turn: typeUri missing, an unknown type, and a typeUri that All can't have. Each has to fail
  // as a parser error, with nothing stored.
  const char* bad[] = {R"({"userUri":"kmxpim://user/id/1","type":"All"})",
                       R"({"userUri":"kmxpim://user/id/1","type":"none","typeUri":""})",
                       R"({"userUri":"kmxpim://user/id/1","type":"All","typeUri":"x"})"};
  for (const auto* text : bad) {
    EXPECT_THROW(UserBlockedItem::add(db, json(text)), yul::json::parser::exception) << text;
  }
  // A user who is still a contact can't be blocked with All.
  EXPECT_THROW(UserBlockedItem::add(db, contact(a, 1).user.uri(), Type::All), db_error);
}

TEST_F(People, AnInvitationThatIsConfirmedAgainNeitherMovesNorRenamesTheContact) {
  for (const auto id : {1, 2, 3}) Category::addOrUpdate(db, id, "Category", id == 1);
  std::string name;
  // 64 letters of two bytes each, 128 bytes. The nickname below has 66 of them and has to come
  // back as these 64, which shows that the limit counts characters and that no letter is split.
  for (int i = 0; i < 64; ++i) name += "я";
  const auto sent = Invitation::createOutbound(
      db, {.pin = b, .nickname = name + "яя", .cookie = 10, .categoryId = 2});
  // Confirms the same invitation each time it is called. The first call creates the contact with
  // the invitation's nickname and category; the second finds him there and must keep what was
  // changed locally since.
  const auto confirm = [&] {
    return Contact::addOrUpdate(db, sent, b, "B", 2560, 1002, "key", "password");
  };
  const auto contact = confirm();
  EXPECT_EQ(contact.user.nickname, name);
  EXPECT_EQ(contact.user.details.categoryId, 2);

  Contact::Changes changes{contact};
  changes.categoryId = 3;
  EXPECT_TRUE(Contact::update(db, changes));
  User::applyChange(request(),
                    json(R"({"uri":")" + contact.user.uri().text() + R"(","nickname":"Bee"})"));
  const auto again = confirm().user;
  EXPECT_EQ(again.nickname, "Bee");
  EXPECT_EQ(again.details.categoryId, 3);
}

TEST_F(People, InvitationsBecomeContacts) {
  using Method = Invitation::Method;
  const auto inbound = Invitation::createInbound(
      db, {.pin = a, .greeting = std::string(3000, 'g'), .displayName = "A", .cookie = 9});
  EXPECT_EQ(inbound.status, Invitation::Status::New);
  // The greeting had 3000 characters and is cut, not refused.
  EXPECT_EQ(inbound.greeting.size(), 2000u);
  EXPECT_EQ(db.value("select NewInviteCount from ProfileEventFlags"), "1");

  Invitation::recordProfileFields(db, inbound.user.id, "hello", 4, "Busy", true, "VANITY");
  // Loaded anew, because inbound was read before the profile fields were recorded.
  auto accepted = Invitation::loadByPinAndCookie(db, a, 9);
  EXPECT_TRUE(accepted.setStatus(db, Invitation::Status::Accepted));
  // Accepting also marks the invitation read, so it no longer counts as new.
  EXPECT_EQ(db.value("select NewInviteCount from ProfileEventFlags"), "0");
  const auto contact = Contact::addOrUpdate(db, accepted, a, "A", 2560, 1001, "key", "password");
  EXPECT_TRUE(contact.isNew);
  EXPECT_EQ(contact.user.details.personalMessage, "hello");
  EXPECT_EQ(contact.user.vanityPin, "VANITY");
  // A contact made from an invitation is news to the server, unlike one that came with its list.
  EXPECT_THAT(queue(), ElementsAre("0 - 1001"));
  EXPECT_TRUE(Invitation::remove(db, accepted.id));
  // The row is gone already, which is no error.
  EXPECT_TRUE(Invitation::remove(db, accepted.id));

  // Pairs of fields and the part of the message that shows which rule refused them. The limit on
  // contacts is already reached for all five, so the first four also show that their own checks
  // come before it.
  const struct {
    Invitation::New fields;
    const char* error;
  } refused[] = {
      {{.remoteEmail = "x@y", .cookie = 1, .method = Method::Email}, "AutoAcceptToken"},
      {{.cookie = 1, .method = Method::Nfc}, "InviteMethod Nfc not supported"},
      {{.pin = Pin("2d000004"), .cookie = 1}, "Not allowed to invite the local user"},
      {{.pin = c, .cookie = 20}, "Cookie value=20 is already in use"},
      {{.pin = c, .cookie = 21}, "Max pending contacts exceeded"},
  };
  db.run("update Users set Pin = '2d000004' where UserId = 0");
  Invitation::createOutbound(db, {.pin = b, .cookie = 20});
  // The contact a and the invitation to b fill both places, which leaves none for c.
  db.config().maxContacts = 2;  // one contact, one invited
  db.reopen();
  for (const auto& [fields, error] : refused) {
    try {
      Invitation::createOutbound(db, fields);
      ADD_FAILURE() << error;
    } catch (const db_error& e) {
      EXPECT_THAT(e.what(), HasSubstr(error));
    }
  }
  // What is made ahead for whoever answers doesn't count.
  Invitation::createOutbound(db, {.cookie = 22, .method = Method::Nfc, .cached = true});
  Invitation::deleteCached(db, std::nullopt);
  // The pending invitation to b is left: the one from a was removed above, and the cached one just
  // now.
  EXPECT_EQ(db.value("select count(*) from Invitations"), "1");
}

}  // namespace
}  // namespace kmx::data
