/*
 * Checks what a MessageSender hands to its delivery callback: the JSON of the kinds of message,
 * where long lists and streams are cut, and how a Transaction holds messages back. The fixture
 * records each delivery as one string, so a test sends something, compares the recorded strings
 * and in some cases the captured log too. The last test adds a database, to show that messages go
 * out only after its commit has succeeded.
 */
#include <gmock/gmock.h>

#include "ports/ui/list_message.h"
#include "ports/ui/stream.h"
#include "ports/ui/transaction.h"
#include "runtime/db/errors.h"
#include "runtime/json/reader.h"
#include "runtime/text/base64.h"
#include "testing/captured_log.h"
#include "testing/master_db.h"

namespace kmx::kmxds {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using yul::json::parser::Object;

struct Sending : testing::Test {
  // Leaves sent empty, so that the next case sees only its own messages.
  std::vector<std::string> take() { return std::exchange(sent, {}); }

  std::vector<std::string> sent;
  // The destination goes in front of the JSON: "ui " and {...} are recorded as "ui {...}", while
  // an empty destination leaves the bare JSON.
  MessageSender sender{"kmxds", [this](const std::string& json, const std::string& destination) {
                         sent.push_back(destination + json);
                       }};
};

TEST_F(Sending, WritesEachKindOfMessage) {
  const std::vector<std::string> none, two = {R"({"a":1})", "2"};
  const SendArgs all = {.destination = "ui ",
                        .id = "i",
                        .cookie = "c",
                        .minId = "1",
                        .minIdInclusive = false,
                        .maxId = "9",
                        .maxIdInclusive = true,
                        .estimatedTotal = "5"};
  // These fields go into the first message only: the sparseChunk that follows sparseElements
  // repeats the id, but neither the cookie nor the range.
  const std::string range =
      R"("id":"i","cookie":"c","estimatedTotal":"5","minId":"1","minIdInclusive":false,)"
      R"("maxId":"9","maxIdInclusive":true)";
  // Without elements, listAdd sends and logs nothing, but listAll still sends its header and one
  // empty chunk marked last.
  const struct {
    std::function<void()> send;
    std::vector<std::string> messages;
    std::string logged;
  } cases[] = {
      {[&] { sendList(sender, ListMessage::listAdd, "t", none, all); }, {}, ""},
      {[&] { sendList(sender, ListMessage::listAll, "t", none); },
       {R"({"listAll":{"type":"t"}})", R"({"listChunk":{"type":"t","elements":[],"last":true}})"},
       R"("listAll" type="t" count=0)"},
      {[&] { sendList(sender, ListMessage::sparseElements, "t", two, all); },
       {R"(ui {"sparseElements":{"type":"t",)" + range + "}}",
        R"(ui {"sparseChunk":{"type":"t","id":"i","elements":[{"a":1},2],"last":true}})"},
       R"( to=ui : "sparseElements" type="t" cookie="c")"},
      {[&] { sendList(sender, ListMessage::listChange, "t", two, all); },
       {R"(ui {"listChange":{"type":"t",)" + range + R"(,"elements":[{"a":1},2]}})"},
       R"( to=ui : "listChange" type="t" cookie="c")"},
      {[&] { sendList(sender, ListMessage::listRemove, "t", std::array{Emittable(-7)}); },
       {R"({"listRemove":{"type":"t","elements":[{"id":"-7"}]}})"},
       R"(: "listRemove" type="t")"},
      {[&] { sender.sendGlobalFlag("hasNewChannelNotification", false); },
       {R"({"listChange":{"type":"global","elements":)"
        R"([{"name":"hasNewChannelNotification","value":false}]}})"},
       R"(: "listChange" type="global[hasNewChannelNotification]")"},
      {[&] { sender.sendTemporaryError("t", "Invalid\"Query", {}); },
       {R"({"sparseElements":{"type":"t","temporaryError":"Invalid\"Query"}})"},
       R"(: "sparseElements")"},
      {[&] { sender.sendStreamError("s", "ui "); },
       {R"(ui {"streamError":{"id":"s"}})"},
       R"( to=ui : "streamError")"},
  };
  for (const auto& [send, messages, logged] : cases) {
    const testing_support::CapturedLog log(5);
    send();
    EXPECT_EQ(take(), messages);
    // Only a text that begins with a quote gets ": " put before it here; the others bring their
    // own, with the destination where there is one.
    EXPECT_EQ(log.text(), logged.empty() ? ""
                                         : "[5] kmx::kmxds::MessageSender[kmxds]: Send" +
                                               (logged[0] == '"' ? ": " + logged : logged) + "\n");
  }
}

TEST_F(Sending, CutsListsBehindTheElementThatReachesTheLimit) {
  // The first text leaves a byte, the longer one none.
  const std::string_view start = R"({"listChange":{"type":"t","elements":[")",
                         end = R"("],"last":true}})";
  // Between start and end this text makes a message of maxMessageSize - 1, so "1" still joins it
  // and the cut comes behind that. With one more x the limit is reached exactly and the cut comes
  // at once, which leaves 2 and 3 for a third message.
  const std::string fits(maxMessageSize - 1 - start.size() - end.size(), 'x');
  const std::vector<std::string> elements = {'"' + fits + '"', "1", '"' + fits + "x\"", "2", "3"};
  sendList(sender, ListMessage::listChange, "t", elements);
  std::vector<std::size_t> counts;
  for (const auto& json : sent) {
    const auto list = Object(json).get("listChange").asObject();
    // The limit reckons with room for a last flag, as end does, yet no listChange message may
    // carry one.
    EXPECT_FALSE(list.find("last"));
    counts.push_back(list.get("elements").asArray().size());
  }
  EXPECT_THAT(counts, ElementsAre(2, 1, 2));

  take();
  // An element is never split: each of these has a chunk to itself, behind the listAll message at
  // index 0.
  sendList(sender, ListMessage::listAll, "t", std::vector(2, '"' + std::string(40000, 'x') + '"'),
           {.id = "i", .cookie = "c"});
  ASSERT_EQ(sent.size(), 3);
  for (const bool last : {false, true}) {
    // last counts as 0 or 1, so this reads sent[1] and then sent[2], the final chunk.
    const auto chunk = Object(sent[1 + last]).get("listChunk").asObject();
    EXPECT_EQ(chunk.get("id").asString(), "i");
    EXPECT_FALSE(chunk.find("cookie"));
    EXPECT_EQ(chunk.getOptionalBool("last").value_or(false), last);
    EXPECT_EQ(chunk.get("elements").asArray().at(0).asString().size(), 40000);
  }
}

TEST_F(Sending, CutsStreams) {
  // The numbers fit a maxMessageSize of 31744 and a frame of 43. An empty id leaves 31701
  // characters, and 3 * 31701 / 4 gives slices of 23775 bytes. An id of 31699 leaves 2, hence
  // slices of one byte; an id of 31700 leaves 1, which gives 0, and nothing is sent.
  const struct {
    std::size_t idSize, size;
    std::vector<std::size_t> slices;
  } cases[] = {
      {1, 0, {0}},        {0, 23775, {23775}}, {0, 23776, {23775, 1}},
      {31699, 2, {1, 1}}, {31700, 1, {}},      {40000, 1, {}},
  };
  for (const auto& [idSize, size, slices] : cases) {
    SCOPED_TRACE("id of " + std::to_string(idSize) + ", " + std::to_string(size) + " bytes");
    const testing_support::CapturedLog log(2);
    const std::string id(idSize, 'i'), bytes(size, '\xff');
    sender.sendStream(id, "", bytes);
    std::vector<std::size_t> sizes;
    std::string received;
    for (const auto& json : take()) {
      // The id of 31699 shows the excess: 43 + 31699 + 4 characters for a single byte make 31746.
      EXPECT_LE(json.size(), maxMessageSize + 2);  // Base64 writes whole groups
      const auto stream = Object(json).get("stream").asObject();
      EXPECT_EQ(stream.get("id").asString(), id);
      // decode appends to received, so its growth is the size of this slice.
      const auto before = received.size();
      EXPECT_TRUE(yul::string::base64::decode(yul::string::base64::standard, received,
                                              stream.get("value").asString()));
      sizes.push_back(received.size() - before);
      EXPECT_EQ(stream.getOptionalBool("last").value_or(false), sizes.size() == slices.size());
    }
    EXPECT_EQ(sizes, slices);
    if (slices.empty()) {
      EXPECT_THAT(log.text(), HasSubstr("is too large to fit in a single TQP message"));
    } else {
      EXPECT_EQ(received, bytes);
    }
  }
}

TEST_F(Sending, HoldsMessagesBackUntilTheOutermostCommit) {
  const testing_support::CapturedLog log;
  {
    Transaction outer(sender);
    sender.sendMessage("1", "n", "");
    {
      // The sender has an open transaction already, so this one is inert: message 2 joins the
      // queue of outer, and neither the commit nor the destructor of inner releases anything.
      Transaction inner(sender);
      sender.sendMessage("2", "n", "");
      inner.commit();
    }
    sender.sendStreamError("3", "");
    EXPECT_THAT(sent, IsEmpty());
    outer.commit();
    EXPECT_THAT(take(), ElementsAre("1", "2", R"({"streamError":{"id":"3"}})"));
    // The commit has ended the hold although outer is still in scope, so this goes straight out
    // and the second commit finds nothing to do.
    sender.sendMessage("4", "n", "");
    outer.commit();
    EXPECT_THAT(take(), ElementsAre("4"));
  }
  {
    Transaction dropped(sender);
    sender.sendMessage("5", "n", "");
  }
  // The destructor of dropped has discarded message 5 and detached itself from the sender;
  // otherwise 6 would not arrive at once.
  sender.sendMessage("6", "n", "");
  EXPECT_THAT(take(), ElementsAre("6"));
  for (const char* text : {": Constructed as inert\n", "Send in txn: \"n\"\n",
                           " size=3]: Sending committed messages\n",
                           ": Transaction commit has no effect when inert or already committed\n",
                           " size=1]: Rolled back; messages discarded\n"}) {
    EXPECT_THAT(log.text(), HasSubstr(text));
  }
}

TEST_F(Sending, TellsOnlyWhatIsStored) {
  testing_support::TestDb db;
  // The failing pass comes first, so the second one also shows that a failed commit leaves the
  // database and the sender usable.
  for (const bool fails : {true, false}) {
    core::UiTransaction transaction(db, sender);
    db.run("pragma defer_foreign_keys = 1; update Statuses set IsBusy = 0");
    if (fails) db.run("insert into Contacts (UserId, CategoryId) values (77, 1)");
    sender.sendMessage("change", "n", "");
    if (fails) {
      EXPECT_THROW(transaction.commit(), yul::db::db_error);
      EXPECT_THAT(sent, IsEmpty());
    } else {
      EXPECT_EQ(db.value("select max(IsBusy) from Statuses"), "0");
      transaction.commit();
      EXPECT_THAT(sent, ElementsAre("change"));
    }
  }
}

}  // namespace
}  // namespace kmx::kmxds
