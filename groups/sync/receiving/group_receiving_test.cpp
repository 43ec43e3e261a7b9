/*
 * Tests what a device stores, answers and refuses when messages reach it, mostly in a group of
 * ann, bob and cat. A test lets one engine tell another some datums, or builds a packet by hand,
 * and then looks at the receiver's records, at what it has sent and at the messages it still
 * keeps. Tests of Receiving run once for a plain and once for a protected group. Where a message
 * must change nothing, contents() is taken before and compared after.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <random>

#include "groups/common/record_names.h"
#include "runtime/db/query.h"
#include "testing/captured_log.h"
#include "testing/groups_circle.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::Circle;
using testing_support::TestEngine;

// What a device makes of the messages of members, and of those who are none.
namespace kgx::sync {
namespace {

using namespace msg::kgxd;
using database::Record;
using Texts = std::vector<std::string>;

constexpr auto& table = tables::version;  // whose records are only stored

// A null text leaves the record without a value, which is how these tests write a deletion. An
// empty text is a value.
RecordMessage change(std::string table, std::string key, std::uint64_t time, const char* text) {
  Record record(std::move(key));
  record.time = time;
  if (text) record.setText(text);
  return {std::move(table), std::move(record)};
}

Texts column(TestEngine& engine, const yul::db::SqlText& sql) {
  Texts texts;
  for (yul::db::Query rows(engine->db.connection(), sql); rows.next();)
    rows >> texts.emplace_back();
  return texts;
}

// All tables and records.
Texts contents(TestEngine& engine) {
  // Table names and records come in one list, so a table created without records shows as well.
  // hex() lets values of any bytes be joined to the text.
  return column(engine,
                yul::db::Sql("select Name from KGXTableIndex union all "
                             "select TableId || Key || Time || hex(Value) from KGXRecords"));
}

// The senders of messages that are kept because they are not fully applied. An empty list means
// that nothing is left to do; the order is fixed so that tests can name several.
Texts stored(TestEngine& engine) {
  return column(engine, yul::db::Sql("select RemotePin from IncomingKGXDMessages order by 1"));
}

// Only for records that have a text, since the optional is dereferenced unchecked. "none" stands
// for a missing record.
std::string textOf(TestEngine& engine, const std::string& table, const std::string& key) {
  const auto record = engine->db.getRecord(Circle::groupId, table, key);
  return record ? *record->text() : "none";
}

struct Receiving : testing::TestWithParam<bool>, Circle {
  Receiving() : Circle(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Group, Receiving, testing::Bool(),
                         [](auto& info) { return info.param ? "Protected" : "Plain"; });

struct ProtectedReceiving : testing::Test, Circle {
  ProtectedReceiving() : Circle(true) {}
};

// Each case first writes "old" at time 10. A second write of the same time loses, so 11 wins and
// 10 does not. A deletion in the ordinary table wins even at 9, while in the admin table 10 is not
// enough and 11 is, and in memberInfo 9 is too old.
TEST_P(Receiving, TheNewerRecordWinsAndMostDeletions) {
  const struct {
    const char* table;
    std::uint64_t time;
    const char *text, *result;
  } cases[] = {{table, 11, "new", "new"},
               {table, 10, "new", "old"},
               {table, 9, "new", "old"},
               {table, 9, nullptr, "none"},
               {tables::admin, 10, nullptr, "old"},
               {tables::admin, 11, nullptr, "none"},
               {tables::memberInfo, 9, nullptr, "old"}};
  char unique = 'a';
  for (const auto& [where, time, text, result] : cases) {
    // A key of its own keeps what one case leaves behind out of the next.
    const std::string key = ann.pin.text() + "/" + unique++;
    tell(ann, bob, {change(where, key, 10, "old"), change(where, key, time, text)});
    EXPECT_EQ(textOf(bob, where, key), result) << key;
  }
  EXPECT_THAT(stored(bob), IsEmpty());
}

// Ann's removal of cat dates from before cat joined, so cat stays and the removal is only noted.
// Cat's own at joined - 1 does not remove her either. Her own at joined - 5, the time that ann had
// named, does.
TEST_P(Receiving, AnOldRemovalCountsOnlyFromTheMemberItself) {
  const auto joined = bob->db.getRecord(groupId, tables::groupMembers, cat.pin.text())->time;
  const auto removal = [&](auto time) {
    return change(tables::groupMembers, cat.pin.text(), time, nullptr);
  };
  tell(ann, bob, {removal(joined - 5)});
  tell(cat, bob, {removal(joined - 1)});
  EXPECT_TRUE(bob->db.isMemberInGroup(groupId, cat.pin));
  std::string time;
  EXPECT_TRUE(bob->db.getSpecialRecord(special_records::ignoreDeleteOf(groupId, cat.pin), time));
  EXPECT_THAT(bob.sent.at(0).to, ElementsAre(cat.pin.text()));  // it may have joined again
  // The hello comes from reinitHello, which takes a removal older than the member's record as a
  // sign of a return.
  EXPECT_TRUE(std::holds_alternative<HelloMessage>(open(bob, bob.sent[0]).at(0)));

  tell(cat, bob, {removal(joined - 5)});
  EXPECT_FALSE(bob->db.isMemberInGroup(groupId, cat.pin));
}

TEST(EarlyHello, IsAnsweredWhenItsSenderBecomesAMember) {
  Circle circle(false);
  auto &ann = circle.ann, &bob = circle.bob, &cat = circle.cat;
  // Bob forgets cat's record, which makes her a non-member to him although she still holds the
  // group.
  bob->keyManager.deleteMemberKey(Circle::groupId, cat.pin, 1);
  circle.tell(cat, bob, {HelloMessage{tables::admin}});
  EXPECT_THAT(bob.sent, IsEmpty());

  const auto member = ann->keyManager.getMemberKeyRecord(Circle::groupId, cat.pin).value();
  // The record passed on by ann reaches initHello, which finds the noted hello and answers cat
  // alone.
  circle.tell(ann, bob, {RecordMessage{tables::groupMembers, member}});
  ASSERT_EQ(bob.sent.size(), 1u);
  EXPECT_THAT(bob.sent[0].to, ElementsAre(cat.pin.text()));
  EXPECT_TRUE(bob->db.hasHello(cat.pin, Circle::groupId));
}

// Cat's member record stands at the end of ann's message, behind 50 others, and that message is
// received but not yet applied to its end when cat writes. Her record must count nevertheless, and
// nothing may be left over once both are done.
TEST_P(Receiving, ANewMembersMessageCountsWhileWhatMakesHimOneWaits) {
  bob->keyManager.deleteMemberKey(groupId, cat.pin, 1);
  Datums datums;
  for (int i = 0; i < 50; ++i) datums.push_back(change(table, std::to_string(i), 1, "v"));
  datums.push_back(RecordMessage{tables::groupMembers,
                                 ann->keyManager.getMemberKeyRecord(groupId, cat.pin).value()});
  bob.receive(ann.pin.text(), pack(ann, datums));
  tell(cat, bob, {change(table, "cat's", 1, "v")});
  EXPECT_EQ(textOf(bob, table, "cat's"), "v");
  EXPECT_THAT(stored(bob), IsEmpty());
}

// Bob's deletion of ann's admin record is new enough to win by time. As she is the only admin she
// keeps the record, and she sends it out again, so that the deletion does not stand with the
// others.
TEST_P(Receiving, TheLastAdminStaysOne) {
  tell(bob, ann, {change(tables::admin, keys::admin(ann.pin), utils::nowMs(), nullptr)});
  EXPECT_TRUE(ann->db.isMemberAdmin(groupId, ann.pin));
  ASSERT_EQ(ann.sent.size(), 1u);
  EXPECT_EQ(std::get<RecordMessage>(open(ann, ann.sent[0]).at(0)).record.key, keys::admin(ann.pin));
}

TEST_P(Receiving, ARegistrationIdBelongsToOneMember) {
  // Lets ann say that pin 2e000005 has cat's registration id, and answers whether cat is still a
  // member afterwards.
  const auto claim = [&](std::uint64_t time) {
    auto record = Record::ofBytes("2e000005/R", utils::fromUint64(cat.registrationId));
    record.time = time;
    tell(ann, bob, {RecordMessage{tables::memberInfo, record}});
    return bob->db.isMemberInGroup(groupId, cat.pin);
  };
  // At time 1 the claim loses: cat stays, and the other pin gets no id, which reads as 0. At the
  // latest possible time it wins, and cat has to go, since two members cannot share an id.
  EXPECT_TRUE(claim(1));
  EXPECT_EQ(bob->db.getRegistrationIdFromPin(groupId, Pin("2e000005")), 0);
  EXPECT_FALSE(claim(forever));
}

// The rule that a newer claim drives out the older holder stops at the device's own user. Neither
// another pin with bob's id nor bob's pin with cat's id may change a record, whether the claim is
// as old or as new as can be.
TEST_P(Receiving, NoRegistrationIdRemovesTheUser) {
  const Texts before = contents(bob);
  const std::pair<const char*, std::int64_t> claims[] = {{"2e000005/R", bob.registrationId},
                                                         {"2b000002/R", cat.registrationId}};
  for (const auto& [key, id] : claims) {
    for (const std::uint64_t time : {std::uint64_t{0}, forever}) {
      auto record = Record::ofBytes(key, utils::fromUint64(id));
      record.time = time;
      tell(ann, bob, {RecordMessage{tables::memberInfo, record}});
      EXPECT_EQ(contents(bob), before) << key;
    }
  }
}

TEST_P(Receiving, NotEvenMembersWriteEverywhere) {
  const Texts before = contents(bob);
  // The times would win if time were all that counted. The protection flag is pushed in the
  // direction that would alter it: deleted in the protected group, set in the plain one. The rest
  // tries metadata records and tables with names that a member may not bring.
  tell(cat, bob,
       {change(tables::settings, keys::signingKey, forever, "mine"),
        change(tables::settings, keys::isProtected, forever, GetParam() ? nullptr : ""),
        change("~Metadata:Cal:", "k", 1, "v"), change("~Metadata:IM:x", keys::owner, 1, "v"),
        change("~Metadata:IM:x", keys::epoch, 1, "ff"),
        change("~Metadata:Lists:x", keys::ttl, 1, "1"), CreateTableMessage{"#NEW", 1},
        CreateTableMessage{"IMT:x", 1}, CreateTableMessage{"~Metadata:x", 1}});
  EXPECT_EQ(contents(bob), before);
}

TEST_P(Receiving, WhatNobodyCouldPassOnIsRefused) {
  // Measured with an empty text, this is what a record takes besides its text. By that reckoning
  // "most" fills maxDatumsSize exactly and "more" goes 50 bytes beyond it.
  const std::size_t rest = serializedSize(change(table, "k", 1, ""));
  const std::string most(maxDatumsSize - rest, 'x'), more = most + std::string(50, 'x');
  tell(ann, bob, {change(table, "k", 1, most.c_str())});
  EXPECT_EQ(textOf(bob, table, "k"), most);
  const Texts before = contents(bob);
  // The limit holds for a table's name as well as for a record's text. The newer time 2 shows that
  // it is the size that keeps the first text in place.
  tell(ann, bob, {change(table, "k", 2, more.c_str()), CreateTableMessage{"Lists:" + more, 1}});
  EXPECT_EQ(contents(bob), before);
  EXPECT_THAT(stored(bob), IsEmpty());
}

TEST_P(Receiving, ANonMemberChangesNothing) {
  // Its signature would be good in another group.
  const auto key = bob->keyManager.getMemberKeyRecord(groupId, cat.pin).value();
  // Bob knows cat's key from a second group of his. A check that only asked whether the key is
  // known anywhere would accept her message here.
  bob->keyManager.createMemberKeyRecord(found(bob, "Other~Ab3_x9Q", GetParam()).id(), key);
  bob->keyManager.deleteMemberKey(groupId, cat.pin, 1);
  const Texts before = contents(bob);
  // Her own member record is among the datums: a non-member cannot bring herself in, nor remove
  // ann, create a table, write a chat message or ask for members.
  tell(
      cat, bob,
      {RecordMessage{tables::groupMembers, key}, change(table, "k", 1, "v"),
       change(tables::groupMembers, ann.pin.text(), forever, nullptr), CreateTableMessage{"New", 1},
       change("IM:x", "1/2c000003", 1, "v"), MembersRequest{{{ann.registrationId, ann.pin}}}});
  EXPECT_EQ(contents(bob), before);
  EXPECT_THAT(bob.shown, IsEmpty());

  tell(cat, bob, {HelloMessage{tables::admin}});
  // Only a plain group notes the hello of a non-member. In a protected one it leaves no trace, and
  // in neither is it answered yet.
  EXPECT_EQ(bob->db.getEarlyHello(cat.pin, groupId), !GetParam());
  EXPECT_THAT(bob.sent, IsEmpty());
  EXPECT_THAT(stored(bob), IsEmpty());
}

TEST_P(Receiving, WhatIsAskedForAgainAndAgainIsAnsweredAFewTimes) {
  bob->db.createRecord(groupId, tables::memberInfo,
                       Record::ofBytes(keys::avatar(cat.pin), std::string(5000, 'x')));
  const utils::Member member{cat.registrationId, cat.pin};
  // The same member is asked for 1001 times in two requests. One message below 6000 bytes has room
  // for the avatar of 5000 bytes once.
  tell(ann, bob, {MembersRequest{std::vector(1000, member)}, MembersRequest{{member}}});
  ASSERT_EQ(bob.sent.size(), 1u);
  EXPECT_LT(bob.sent[0].data.size(), 6000u);

  // A removal from before she joined, which might mean that she has joined again.
  const auto joined = bob->db.getRecord(groupId, tables::groupMembers, ann.pin.text())->time;
  bob.sent.clear();
  Datums datums;
  // Each removal may lead reinitHello to clear the hello state, and the hello that follows could
  // then be answered again. The two quotas of five stop this: about ten messages are due for a
  // hundred datums, and the bound of 12 leaves a little room.
  for (int i = 0; i < 50; ++i) {
    datums.push_back(change(tables::groupMembers, ann.pin.text(), joined - 1, nullptr));
    datums.push_back(HelloMessage{tables::admin});
  }
  tell(ann, bob, datums);
  EXPECT_THAT(bob.sent, testing::SizeIs(testing::AllOf(testing::Gt(2), testing::Le(12))));

  // What is new of the server goes to all members.
  bob.sent.clear();
  datums.clear();
  // Twenty rounds, with times 1, 3 and so on up to 39. Each sets the server's id and deletes it
  // one tick later, so every change is news by its time, yet the sixty changes may cause no more
  // than three messages.
  for (std::uint64_t time = 1; time < 40; time += 2) {
    datums.push_back(change(tables::server, std::to_string(time), time, "x"));
    datums.push_back(change(tables::server, keys::serverGroupId, time, "77"));
    datums.push_back(change(tables::server, keys::serverGroupId, time + 1, nullptr));
  }
  tell(ann, bob, datums);
  EXPECT_THAT(bob.sent, testing::SizeIs(testing::AllOf(testing::Gt(0), testing::Le(3))));
}

TEST_P(Receiving, AGroupHasABoundedNumberOfMembersConversationsAndLists) {
  const auto key = ann->keyManager.getMemberKeyRecord(groupId, ann.pin).value();
  Datums datums;
  for (int i = 0; i < 250; ++i) {
    datums.push_back(RecordMessage{tables::groupMembers, key});
    // The same key serves under 250 different pins; only the number of members matters here.
    std::get<RecordMessage>(datums.back()).record.key = "2f0000" + utils::toString(i, 2);
    datums.push_back(CreateTableMessage{tables::messagesOf(std::to_string(i)), 1});
  }
  for (int i = 0; i < 510; ++i) {
    const std::string list = tables::lists + std::to_string(i);
    // Odd numbers create the list outright, even ones bring a first item to a list not yet there.
    // Both ways must run into the same bound.
    datums.push_back(i % 2 ? Datum(CreateTableMessage{list, 1}) : change(list, "1", 1, "no item"));
  }
  datums.push_back(CreateTableMessage{"one more", 1});
  tell(ann, bob, datums);
  EXPECT_FALSE(bob->db.tableExists(groupId, "one more"));
  // What the group held before counts too, so fewer than 100 of the 250 newcomers get in.
  EXPECT_EQ(bob->db.getTableSize(groupId, tables::groupMembers), 100u);
  EXPECT_EQ(bob->db.countConversationsInGroup(groupId), 200u);
  database::SharedDatabase::TableNames lists;
  bob->db.findTablesLike(groupId, tables::lists, lists);
  EXPECT_EQ(lists.size(), 500u);
}

TEST_P(Receiving, NobodyBringsAndRemovesMembersWithoutEnd) {
  auto member = ann->keyManager.getMemberKeyRecord(groupId, ann.pin).value();
  member.key = "2d000004";
  Datums datums;
  // The removal is one tick newer than the record it removes, so each round really adds and
  // removes the member.
  for (int i = 0; i < 200; ++i) {
    datums.push_back(RecordMessage{tables::groupMembers, member});
    datums.push_back(change(tables::groupMembers, member.key, member.time + 1, nullptr));
  }
  tell(ann, bob, datums);
  // The bound is kept for each sender. Ann has used hers up and her record is refused, while the
  // very same record from cat is accepted.
  for (auto* from : {&ann, &cat}) {
    tell(*from, bob, {RecordMessage{tables::groupMembers, member}});
    EXPECT_EQ(bob->db.isMemberInGroup(groupId, Pin(member.key)), from == &cat);
  }
}

TEST_P(Receiving, NoGroupTakesTheServersIdOfAnother) {
  bob->db.createRecord(found(bob, "Other~Ab3_x9Q", false).id(), tables::server,
                       {keys::serverGroupId, "77"});
  // Three ids, three outcomes: 77 belongs to another group of bob's, 78 waits for the restoring of
  // a third group, and 79 waits for this very group, known by its name. Only the last is taken,
  // and the entry for 78 has to survive.
  bob->db.createGroupRestore("78", "Third", "Third~Ab3_x9Q", {});
  bob->db.createGroupRestore("79", "Team", name, {});
  for (const char* id : {"77", "78", "79"})
    tell(ann, bob, {change(tables::server, keys::serverGroupId, utils::nowMs(), id)});
  EXPECT_EQ(group(bob).getServerGroupId(), "79");
  EXPECT_TRUE(bob->db.getGroupRestore("78"));
}

// In a group of two, one says something of the third, whom the other knows from the team.
TEST_P(Receiving, AContactIsNotWhatAnotherGroupSaysOfIt) {
  // Like tell, but in a group of choice and always to ann: the message is made by the sender's own
  // engine for that group, then received and applied.
  const auto told = [&](TestEngine& from, const data::Group& where, const Datums& datums) {
    const auto message = from->syncSender.createMessage(where);
    for (const auto& datum : datums) message->addInnerMessage(datum);
    utils::DataBuffer out;
    message->serialize(out);
    const Packet packet{unsent::kgxd, {}, from->outside.nextId(), out.bytes()};
    ann.receive(from.pin.text(), packet);
    apply(ann, packet.id);
  };
  // A registration id is stored as bytes, a name as text. Cat is entered as the creator whoever
  // sends it, so bob's records below claim to be hers.
  const auto info = [&](std::string key, std::uint64_t time, auto value) {
    Record record(std::move(key));
    record.time = time;
    if constexpr (std::is_integral_v<decltype(value)>)
      record.setBytes(utils::fromUint64(value));
    else
      record.setText(value);
    record.creatorRegistrationId = cat.registrationId;
    return RecordMessage{tables::memberInfo, record};
  };
  const auto shown = [&] {
    const auto contact = ann->db.getKGXContact(cat.registrationId).value();
    return contact.displayName + ' ' + contact.pin.text();
  };
  const Datums cats{info(keys::registrationId(cat.pin), 10, cat.registrationId),
                    info(keys::name(cat.pin), 10, "Cat")};
  told(cat, group(cat), cats);
  ASSERT_EQ(shown(), "Cat 2c000003");

  const auto pair = found(ann, "Pair~Ab3_x9Q", false), bobs = found(bob, "Pair~Ab3_x9Q", false);
  const auto key = bob->keyManager.getMemberKeyRecord(bobs.id(), bob.pin).value();
  // Ann and bob have each founded the pair on their own, so bob must be entered on ann's side
  // before she accepts his messages there.
  ann->keyManager.createMemberKeyRecord(pair.id(), key);
  // The third member of the pair is bob's invention: his own key under cat's pin.
  auto catsKey = key;
  catsKey.key = cat.pin.text();
  // Far later than the 10 of cat's own records, so by time alone bob's word would win.
  const std::uint64_t future = 4796668800000;
  told(bob, bobs,
       {RecordMessage{tables::groupMembers, catsKey},
        info(keys::registrationId(cat.pin), future, cat.registrationId),
        info(keys::name(cat.pin), future, "W"), info(keys::name(bob.pin), future, "W"),
        info(keys::registrationId(bob.pin), future, cat.registrationId)});
  EXPECT_EQ(shown(), "Cat 2c000003");
  // Time 11 is far below bob's, yet it counts, because it is compared within the team and not
  // across groups.
  told(cat, group(cat), {info(keys::name(cat.pin), 11, "Catherine")});
  EXPECT_EQ(shown(), "Catherine 2c000003");

  // Once she has left, the others' word is all that there is.
  tell(cat, ann, {change(tables::groupMembers, cat.pin.text(), utils::nowMs() + 9, nullptr)});
  // Cat's id now leads to bob: his last record in the pair gave her registration id to his own
  // pin, and the one before named him W.
  EXPECT_EQ(shown(), "W 2b000002");
}

// Ann writes the caption first and so owns it. Cat's change has the later time 2 and would win
// over 1 if time alone decided; ann's own at 3 is taken.
TEST_P(Receiving, OnlyItsOwnerChangesACaption) {
  const struct {
    TestEngine& from;
    const char *text, *result;
  } changes[] = {{ann, "old", "old"}, {cat, "not hers", "old"}, {ann, "new", "new"}};
  std::uint64_t time = 1;
  for (const auto& [from, text, result] : changes) {
    tell(from, bob, {change(tables::pictureCaptions, "1", time++, text)});
    EXPECT_EQ(textOf(bob, tables::pictureCaptions, "1"), result);
  }
}

TEST_F(ProtectedReceiving, NoByteMayChange) {
  const Packet genuine = pack(ann, {change(table, "k", 1, "our secret")});
  EXPECT_THAT(genuine.data, testing::Not(HasSubstr("secret")));
  const Texts before = contents(bob);
  // Flips the lowest bit of one byte at a time, through the whole packet, header included. The
  // packet keeps its id.
  for (std::size_t i = 0; i < genuine.data.size(); ++i) {
    Packet changed = genuine;
    changed.data[i] ^= 1;
    bob.receive(ann.pin.text(), changed);
  }
  // Even the unchanged packet is refused when it comes under another member's pin.
  bob.receive(cat.pin.text(), genuine);
  EXPECT_EQ(contents(bob), before);
  EXPECT_THAT(stored(bob), IsEmpty());

  // Listens while the packet is read with success, when the plain text is at hand and could slip
  // into the log.
  const testing_support::CapturedLog log(8);
  // The many refused copies had the same id. They must not make the genuine packet count as
  // already seen.
  bob.receive(ann.pin.text(), genuine);
  EXPECT_EQ(textOf(bob, table, "k"), "our secret");
  EXPECT_THAT(log.text(), testing::Not(HasSubstr("secret")));
}

TEST_F(ProtectedReceiving, OnlyAMembersSignatureBringsRecordsOrANewKey) {
  const std::string oldKey = bob->keyManager.loadSymmetricKey(group(bob)), newKey(32, 'n');
  std::uint32_t counter = 1;
  // Sends as ann, whatever the message says of its signer. The answer shows both effects at once:
  // the text of the record, and "+key" if bob's group key has become the new one.
  const auto send = [&](OutgoingKgxdMessage&& message) {
    message.addInnerMessage(change(table, "k", 1, "v"));
    utils::DataBuffer out;
    message.serialize(out);
    bob.receive(ann.pin.text(), {unsent::kgxd, {}, 1, out.bytes()});
    return textOf(bob, table, "k") +
           (bob->keyManager.loadSymmetricKey(group(bob)) == newKey ? "+key" : "");
  };
  // A message under the new key that also hands this key to bob, encrypted for him with the secret
  // he shares with ann. Without a signer it goes out unsigned.
  const auto sharing = [&](TestEngine* signer) {
    OutgoingProtectedKgxdMessage::Protection protection{testing_support::crypto(), ann.pin, counter,
                                                        newKey};
    if (signer)
      protection.signer = [=](auto... data) { return (*signer)->keyManager.sign(data...); };
    OutgoingProtectedKgxdMessage message(name, protection);
    message.setGroupKey(bob.pin, ann->keyManager.sharedSecretWithMember(groupId, bob.pin));
    return message;
  };
  // In turn: a plain message, one under the present key but unsigned, a new key unsigned, and a
  // new key signed by cat in ann's name. Only the last, signed by ann herself, brings record and
  // key together.
  EXPECT_EQ(send(std::move(*ann->syncSender.createMessage(false, name))), "none");
  EXPECT_EQ(send(OutgoingProtectedKgxdMessage(
                name, {testing_support::crypto(), ann.pin, counter, oldKey})),
            "none");
  EXPECT_EQ(send(sharing(nullptr)), "none");
  EXPECT_EQ(send(sharing(&cat)), "none");
  EXPECT_EQ(send(sharing(&ann)), "v+key");
  EXPECT_THAT(stored(bob), IsEmpty());
}

// Two messages of 32 records arrive, and only 30 of the 64 records are in when the engine
// restarts. Both messages must still be kept then, so that the remainder is not lost.
TEST_P(Receiving, WhatAKillInterruptsIsAppliedAfterTheStart) {
  for (auto* from : {&ann, &cat}) {
    Datums datums;
    for (int i = 0; i < 32; ++i)
      datums.push_back(change(table, from->pin.text() + std::to_string(i), 1, "v"));
    Packet packet = pack(*from, datums);
    packet.id = UINT32_MAX;  // each counts for itself
    bob.receive(from->pin.text(), packet);
  }
  EXPECT_EQ(bob->db.getTableSize(groupId, table), 30u);
  bob.restart();
  EXPECT_THAT(stored(bob), ElementsAre(ann.pin.text(), cat.pin.text()));

  bob->transport.processStoredMessages();
  // Two messages wait, so two ids are applied: the largest, and 0, to which an unsigned counter
  // wraps after it.
  for (const std::uint32_t id : {UINT32_MAX, 0u}) apply(bob, id);
  // The last record of each message: the pin followed by the index 31.
  for (const char* key : {"2a00000131", "2c00000331"}) EXPECT_EQ(textOf(bob, table, key), "v");
  EXPECT_THAT(stored(bob), IsEmpty());
}

TEST_P(Receiving, WhatCannotBeWrittenNowIsAppliedAfterTheStart) {
  const Packet packet = pack(ann, Datums(32, change(table, "k", 1, "v")));
  sqlite3* const database = bob->db.database().connection();
  // SQLite turns a commit into a rollback when this hook returns nonzero. The first commit passes,
  // which stores the message; later ones are refused, so its records cannot be written.
  const auto refuse = [](void* commits) { return int(++*static_cast<int*>(commits) > 1); };
  int commits = 0;  // only the message itself
  sqlite3_commit_hook(database, refuse, &commits);
  bob.receive(ann.pin.text(), packet);
  apply(bob, packet.id);
  // Ends the trouble. The hook holds the address of a local variable and must not outlast it.
  sqlite3_commit_hook(database, nullptr, nullptr);
  EXPECT_EQ(textOf(bob, table, "k"), "none");
  // Failing to write is no reason to drop the message: it stays for the next start.
  EXPECT_THAT(stored(bob), ElementsAre(ann.pin.text()));

  bob.restart();
  bob->transport.processStoredMessages();
  apply(bob, packet.id);
  EXPECT_EQ(textOf(bob, table, "k"), "v");
  EXPECT_THAT(stored(bob), IsEmpty());
}

TEST_P(Receiving, AllEndWithTheLatestEditsInWhateverOrderTheyCome) {
  const unsigned seed = std::random_device()();
  // A failure names its seed, and with that seed the same run can be repeated.
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::mt19937 random(seed);
  const std::array all{&ann, &bob, &cat};
  std::vector<std::tuple<TestEngine*, TestEngine*, Packet>> onTheWay;
  const auto deliverOne = [&] {
    // Brings a random packet to the end, where it can be removed cheaply. One time in four it
    // stays in the list and is delivered again later, so duplicates are tested along with the
    // order.
    std::swap(onTheWay[random() % onTheWay.size()], onTheWay.back());
    // A copy, as pop_back destroys the element before it is delivered.
    const auto [from, to, packet] = onTheWay.back();
    if (random() % 4) onTheWay.pop_back();
    to->receive(from->pin.text(), packet);
  };
  std::map<std::string, std::string> latest;
  // The times are unique, so there is one latest edit for each key. Every round adds two packets
  // and delivers one, so a backlog builds up and old edits arrive after newer ones.
  for (std::uint64_t time = 1; time <= 30; ++time) {
    auto& writer = *all[random() % 3];
    const std::string key(1, "abcd"[random() % 4]);
    latest[key] = std::to_string(time);
    writer->syncSender.processRecord(groupId, table,
                                     change(table, key, time, latest[key].c_str()).record,
                                     OpType::Update, GroupSyncSender::To::AllMembers);
    for (auto* other : all) {
      if (other != &writer) onTheWay.emplace_back(&writer, other, writer.sent.back());
    }
    deliverOne();
  }
  while (!onTheWay.empty()) deliverOne();
  for (auto* engine : all) {
    for (const auto& [key, text] : latest) EXPECT_EQ(textOf(*engine, table, key), text);
  }
}

TEST(UnknownGroup, IsLeftOnceADay) {
  Circle circle(false);
  TestEngine dan(circle.loop, "2d000004", 1004);
  dan->db.deleteSpecialRecord(special_records::recoveryStarted);
  dan.sent.clear();
  // Dan is not in the group. Two pings bring one answer: a member record with his own pin and no
  // value, which says that he has left.
  for (int i = 0; i < 2; ++i) circle.tell(circle.ann, dan, {PingMessage{}});
  ASSERT_EQ(dan.sent.size(), 1u);
  const auto leave = std::get<RecordMessage>(circle.open(dan, dan.sent[0]).at(0));
  EXPECT_EQ(leave.table, tables::groupMembers);
  EXPECT_EQ(leave.record, Record("2d000004"));
  EXPECT_THAT(stored(dan), IsEmpty());

  // Nor may a stranger have it answer as many names as he likes.
  int commits = 0;
  // Counts the commits and lets them pass by returning 0.
  const auto count = [](void* commits) { return ++*static_cast<int*>(commits), 0; };
  sqlite3_commit_hook(dan->db.database().connection(), count, &commits);
  for (int i = 0; i < 100; ++i) {
    // The first 30 names may still cost a write. From there on the count starts afresh, so the
    // later 70 must not touch the database at all.
    if (i == 30) commits = 0;
    OutgoingUnprotectedKgxdMessage message("Group " + std::to_string(i), [](auto) { return ""; });
    message.addInnerMessage(PingMessage{});
    utils::DataBuffer out;
    message.serialize(out);
    dan.receive("2e000005", {unsent::kgxd, {}, 1, out.bytes()});
  }
  // The one from before and 30 for the stranger, although he used 100 names.
  EXPECT_EQ(dan.sent.size(), 31u);
  EXPECT_EQ(commits, 0);
  sqlite3_commit_hook(dan->db.database().connection(), nullptr, nullptr);

  // Not while the group may come back.
  dan->db.setSpecialRecord(special_records::recoveryStarted, std::to_string(utils::nowMs()));
  circle.tell(circle.bob, dan, {PingMessage{}});
  EXPECT_EQ(dan.sent.size(), 32u);
  // With a recovery just begun, something is still sent to bob, but as kgxk and not as the kgxd
  // message that carries a leave.
  EXPECT_EQ(dan.sent.back().type, unsent::kgxk);
}

}  // namespace
}  // namespace kgx::sync
