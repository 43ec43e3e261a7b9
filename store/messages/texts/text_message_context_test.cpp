/*
 * Checks how message contexts, places and the record of stopped private chats are stored, read
 * back and removed. The tests run on a small database with two chats. There attach() writes
 * message rows that point at a context or a place, because removal by chat finds what to remove
 * through such rows. Removals are judged by what is left, for the pictures of contexts in the
 * table as well as in the folder.
 */
#include "store/messages/texts/text_message_context.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "runtime/json/reader.h"
#include "store/messages/conversations/private_chat_stopped_cache.h"
#include "store/messages/texts/location.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using yul::db::db_error;
using Type = TextMessageContext::Type;

class Attached : public testing::Test {
 protected:
  Attached() {
    db.run(
        "insert into Conversations (ConversationId, Timestamp) values (1, 0), (2, 0);"
        "insert into Participants values (1, 1, 0, 0, 0, 0), (2, 2, 0, 0, 0, 0);");
  }
  // The bare count(*) gives one row even from an empty table, so the first message gets ordinal 0
  // and the next 1. The column's name is joined into the text since SQL can't bind one. Chat and
  // participant share a number, which is why the constructor pairs 1 with 1 and 2 with 2.
  void attach(std::int64_t conversation, const char* column, std::int64_t id) {
    const auto place = std::to_string(conversation);
    db.run(
        "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State,"
        " Timestamp, Content, Flags, " +
        std::string(column) + ") select count(*), " + place + ", " + place + ", 13, 0, 0, '', 0, " +
        std::to_string(id) + " from TextMessages");
  }

  testing_support::TestDb db;
};

TEST_F(Attached, ContextsHoldTextOrAnObject) {
  EXPECT_THROW(TextMessageContext(db, Type::Quote, "text"), db_error);
  const TextMessageContext mood(db, Type::PersonalMessage, std::nullopt);
  EXPECT_EQ(TextMessageContext(db, mood.id).content, std::nullopt);
  // The stored text loses its spaces but keeps the order of the keys, b before a.
  TextMessageContext quote(db, Type::Quote, JsonReader(R"({ "b" : 1, "a" : [ ] })"));
  EXPECT_EQ(TextMessageContext(db, quote.id).content, R"({"b":1,"a":[]})");
  EXPECT_TRUE(quote.updateContent(db, JsonReader(R"({"c":"secret"})")));
  EXPECT_EQ(TextMessageContext(db, quote.id).content, R"({"c":"secret"})");
  std::ostringstream printed;
  printed << quote;
  // Printing gives the length instead of the words: {"c":"secret"} has 14 characters. The id is 2
  // because the refused quote took none.
  EXPECT_EQ(printed.str(),
            "kmx::data::TextMessageContext[id=2 type=Quote content=*omitted* (size=14)]");
}

TEST_F(Attached, ContextsTakeTheirPicturesAlong) {
  const auto share = [&] {
    const auto id = TextMessageContext(db, Type::SharedChannelPost, JsonReader("{}")).id;
    db.run("insert into SharedChannelPostImages (Url, TextMessageContextId) values ('u', " +
           std::to_string(id) + ")");
    std::filesystem::create_directories(db.folder() / "posts");
    // The file is named after the context, while files() compares with the ids of the images. Both
    // count from 1 in step here, so the names agree.
    std::ofstream(db.folder() / "posts" / std::to_string(id)) << "image";
    return id;
  };
  const auto files = [&] {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(db.folder() / "posts")) {
      names.push_back(entry.path().filename());
    }
    std::ranges::sort(names);
    EXPECT_EQ(db.column("select SharedChannelPostImageId from SharedChannelPostImages"), names);
    return names;
  };
  for (int i = 0; i < 4; ++i) share();
  attach(1, "TextMessageContextId", 2);
  attach(2, "TextMessageContextId", 3);
  EXPECT_TRUE(TextMessageContext::remove(db, 1));
  EXPECT_FALSE(TextMessageContext::remove(db, 1));
  EXPECT_THAT(files(), ElementsAre("2", "3", "4"));
  TextMessageContext::removeForConversation(db, 1);
  EXPECT_THAT(files(), ElementsAre("3", "4"));
  EXPECT_FALSE(TextMessageContext::exists(db, 2));
  TextMessageContext::removeAll(db);
  EXPECT_THAT(files(), ElementsAre());
}

TEST_F(Attached, PlacesHaveNumbersWithAPoint) {
  const std::pair<const char*, const char*> cases[] = {
      {"45", "45."},      {"45.5", "45.5"},  {"-1e-5", "-0.00001000000000000"},
      {"4.5e1", "4.5e1"}, {"nan", "nan"},    {"", nullptr},
      {"abc", nullptr},   {"1e", nullptr},   {"1'; delete from Locations", nullptr},
      {" 1", nullptr},    {"0x10", nullptr},
  };
  for (const auto& [latitude, stored] : cases) {
    SCOPED_TRACE(latitude);
    // The latitude is pasted into the JSON unescaped, so a case must not hold a double quote or a
    // backslash.
    const JsonReader element(R"({"uiId":"u","longitude":"1.0","latitude":")" +
                             std::string(latitude) + R"(","horizontalAccuracy":"12"})");
    if (!stored) {
      EXPECT_THROW(Location::insert(db, element), yul::json::parser::exception);
      continue;
    }
    const Location location(db, Location::insert(db, element).id);
    EXPECT_EQ(location.fields.latitude, stored);
    EXPECT_EQ(location.fields.accuracy, "12");
  }
  // Five of the eleven cases are taken. The count also shows that the text with "delete" in it was
  // not run.
  EXPECT_EQ(db.value("select count(*) from Locations"), "5");
}

TEST_F(Attached, PlacesGoWithTheirChat) {
  for (int i = 0; i < 3; ++i) Location::insert(db, {.latitude = "1.", .longitude = "2."});
  attach(1, "LocationId", 1);
  attach(2, "LocationId", 2);
  std::vector<std::int64_t> removed;
  EXPECT_TRUE(Location::removeByConversation(db, 1, removed));
  // A second removal finds nothing, still succeeds and adds no id again: the list is appended to,
  // not replaced.
  EXPECT_TRUE(Location::removeByConversation(db, 1, removed));
  EXPECT_THAT(removed, ElementsAre(1));
  EXPECT_TRUE(Location::removeAll(db, removed));
  EXPECT_THAT(removed, ElementsAre(1, 2, 3));
  EXPECT_THROW(Location(db, 2), not_found);
  EXPECT_THROW(Location::loadByUiId(db, "u"), not_found);
}

TEST_F(Attached, OnlyTheLastStoppedChatsAreRemembered) {
  const auto known = [&] {
    std::string found;
    for (const char* id : {"a", "b", "c", "'"}) {
      if (PrivateChatStoppedCache::contains(db, id)) found += id;
    }
    return found;
  };
  for (const auto& [max, expected] : {std::pair(2, "c'"), std::pair(1, "'"), std::pair(0, "")}) {
    db.config().maxPrivateChatStoppedCache = max;
    db.reopen();
    // With room for 2, adding a, b, c and ' leaves the last two. The quote mark as an id would
    // break a statement that it was pasted into.
    for (const char* id : {"a", "b", "c", "'"}) PrivateChatStoppedCache::add(db, id);
    EXPECT_EQ(known(), expected);
  }
}

}  // namespace
}  // namespace kmx::data
