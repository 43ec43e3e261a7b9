/*
 * Runs the stores for channel comments, conversations, notifications and flagged items against a
 * real test database, mostly by writing rows and reading them back through the same classes. The
 * fixture prepares channels A and B, because a row can be stored only for a channel that exists;
 * the name "none" is kept for the failing cases. Within a test the steps build on one another:
 * later expectations count the rows, ids and timestamps that earlier lines left behind, so adding
 * or moving a line changes them. Results are compared as JSON text or as short strings joined from
 * ids.
 */
#include "channels/store/comment.h"

#include <gmock/gmock.h>

#include "channels/store/channel.h"
#include "channels/store/conversation.h"
#include "channels/store/flagged.h"
#include "channels/store/notification.h"
#include "ports/ui/list_message.h"
#include "runtime/json/errors.h"
#include "runtime/json/reader.h"
#include "store/profile/event_flags.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

using kmx::data::FlaggedChannelComment;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::element;
using yul::db::db_error;

// GoogleTest builds a new fixture for each test, so no test sees the rows of another, and the
// fixed notification ids such as 1 and 3 hold only because of that.
struct CommentTest : testing::Test {
  CommentTest() {
    for (const char* id : {"A", "B"}) {
      Channel(db, false, {.status = Channel::Status::Created, .isSubscriber = true},
              ChannelData::Fields{.externalId = id});
    }
  }
  // An answer to the comment "1 c" on the post p1.
  static ChannelComment::Fields answer(const std::string& id, std::uint64_t time) {
    // The parent is given by id and time, and both go into the sequence: answer("a", 10) yields
    // "000000000000001 c 000000000000010 a;". The post is no constructor argument, so it has to be
    // set afterwards, or answers() would not find the row under p1.
    ChannelComment::Fields fields(ChannelExternalUri("A"), id, time, "c", 1);
    fields.postExternalId = "p1";
    fields.content = "text";
    return fields;
  }
  // Joins the ids of the stored answers to c, oldest first, so a test can check content and order
  // with one string such as "bc". The limit of 100 is far above what any test here stores.
  std::string answers() {
    std::vector<ChannelComment> comments;
    EXPECT_TRUE(ChannelComment::loadPage(db, "A", "p1", "c", std::nullopt, true, 100, comments));
    std::string text;
    for (const auto& comment : comments) text += comment.fields.externalId;
    return text;
  }
  static std::string ids(const auto& elements) {
    std::string text;
    for (const auto& element : elements) {
      // Decided at compile time for each element type: one that has a value member shows it, and
      // others, such as ChannelConversation::Changes, show their id. The angle brackets keep
      // neighbouring ids apart.
      if constexpr (requires { element.value; }) {
        text += '<' + element.value + '>';
      } else {
        text += '<' + element.id + '>';
      }
    }
    return text;
  }

  testing_support::TestDb db;
};

TEST_F(CommentTest, AnswersAreStored) {
  auto fields = answer("a", 10);
  fields.timeUpdated = 11;
  fields.displayName = "Ann";
  fields.userUri = protocol::UserRegIdUri(12);
  fields.avatarJson = "[]";
  fields.byOwner = true;
  fields.flagIgnoredByOwner = false;
  fields.flagCount = 1;
  fields.commentCount = 2;
  fields.activeCommentersCount = 3;
  fields.commenterBlocked = true;
  ChannelComment(db, fields);
  std::vector<ChannelComment> comments;
  kmxds::SendArgs args;
  EXPECT_TRUE(
      ChannelComment::loadPage(db, "A", "p1", "c", std::nullopt, true, 100, comments, &args));
  ASSERT_EQ(comments.size(), 1u);
  // Has no opening brace on purpose, so that the same text can follow either a plain brace or the
  // two members that toJsonWithPost writes first. Counts and times are expected as strings, while
  // avatarJson goes in as raw JSON and not as a quoted string.
  const std::string members =
      R"("id":"000000000000001 c 000000000000010 a;","externalId":"a","content":"text",)"
      R"("displayName":"Ann","avatars":[],"userUri":"kmxpim://user/regid/12","byOwner":true,)"
      R"("flagged":false,"flagIgnoredByOwner":false,"isBlocked":true,"flagCount":"1",)"
      R"("commentCount":"2","activeCommentersCount":"3","timePosted":"10","timeUpdated":"11"})";
  EXPECT_EQ(element(comments[0]), '{' + members);
  // With a single answer on the page, the lowest id reported for it is that answer's own sequence.
  EXPECT_EQ(args.minId, fields.sequence);
  std::string withPost;
  {
    JsonWriter object(withPost);
    ChannelComment::toJsonWithPost("1 p1", fields, object);
  }
  EXPECT_EQ(withPost, R"({"postId":"1 p1","channelUri":"kmxpim://channel/ex/A",)" + members);

  // The rest of what can be told of one is its sequence.
  const ChannelComment::Fields read(fields.sequence);
  EXPECT_EQ(read.parentExternalId, "c");
  EXPECT_EQ(read.timePosted, 10u);
  // The first text has a second time but no id after it, so it is no sequence at all. The next one
  // splits well, but its id holds a character that ids may not have. A space is refused for the
  // same reason in the third: it separates the parts of a sequence.
  EXPECT_THROW(ChannelComment::Fields("1 c 2"), invalid_sequence);
  EXPECT_THROW(ChannelComment::Fields("1 c/"), invalid_external_id);
  EXPECT_THROW(answer("a b", 1), invalid_external_id);

  // Without a parent the sequence has just one time and id, and such a comment can be built but
  // not stored.
  const ChannelComment::Fields top(ChannelExternalUri("A"), "t", 1);
  EXPECT_EQ(top.sequence, "000000000000001 t;");
  EXPECT_THROW(ChannelComment(db, top), invalid_nested_comment);
  // An optional that holds an empty URI is not the same as no URI: storing it fails. It stays set
  // for the next case too, where the unknown channel is what gets reported.
  fields.userUri = protocol::AnyUserUri();
  EXPECT_THROW(ChannelComment(db, fields), db_error);
  fields.channel = ChannelExternalUri("none");
  EXPECT_THROW(ChannelComment(db, fields), not_found);
}

TEST_F(CommentTest, OldAnswersMakeRoom) {
  // The third insert exceeds the limit of two, so a, the oldest with time 10, goes. The other two
  // share time 20, and the expected "bc" shows that the id then settles the order, not the order
  // of insertion.
  for (const auto& [id, time] :
       std::vector<std::pair<const char*, int>>{{"a", 10}, {"c", 20}, {"b", 20}}) {
    ChannelComment(db, answer(id, time), 2);
  }
  EXPECT_EQ(answers(), "bc");
  auto elsewhere = answer("b", 5);  // known, but now an answer to another comment
  elsewhere.parentExternalId = "d";
  ChannelComment(db, elsewhere, 2);
  EXPECT_EQ(answers(), "c");
  // Removes c only. The answer b now belongs to the comment d, so it must survive although it was
  // once below the same parent.
  ChannelComment::removeNested(db, "A", "p1", "c");
  EXPECT_EQ(answers(), "");
  EXPECT_EQ(db.column("select ExternalId from ChannelComments"), std::vector<std::string>{"b"});
}

TEST_F(CommentTest, ListsHaveReadableIds) {
  const std::string channel = "kmxpim://channel/ex/A";
  EXPECT_EQ(ChannelComment::makeListId("A", "p1"), channel + " p1");
  EXPECT_EQ(ChannelComment::makeListId("A", "p1", "c"), channel + " p1 c");
  // Folds the result into one string. The word "none" marks a list id without a comment, which is
  // valid and differs from "refused".
  const auto parse = [](const std::string& id) {
    std::string channel, post;
    std::optional<std::string> comment;
    return ChannelComment::parseListId(id, channel, post, comment)
               ? channel + '|' + post + '|' + comment.value_or("none")
               : "refused";
  };
  EXPECT_EQ(parse(channel + " p1"), "A|p1|none");
  EXPECT_EQ(parse(channel + " p1 c"), "A|p1|c");
  // In turn: no post, an empty part between two spaces, a leading space, one part too many, a
  // trailing space, a URI that is not a channel's, and no text at all. Parsing has to be this
  // strict because the parts are told apart by single spaces alone.
  for (const auto& bad : {channel, channel + "  p1", ' ' + channel + " p1", channel + " p1 c d",
                          channel + " p1 ", std::string("kmxpim://user/id/1 p1"), std::string()}) {
    EXPECT_EQ(parse(bad), "refused") << bad;
  }
}

TEST_F(CommentTest, ConversationsAreLimitedAndDisabled) {
  const ChannelExternalUri channel("A");
  // The id p1x begins with p1, which lets the steps below check that work on one post leaves the
  // other alone.
  const auto post = makeSequence(1, "p1"), other = makeSequence(1, "p1x");
  const auto converse = [&](const std::string& post, std::optional<std::string> comment) {
    // The list id is made of external ids, while the row stores sequences, so the post's sequence
    // is taken apart first. The comment's sequence is made with true, which gives it the closing
    // semicolon.
    const auto key = parseSequence(post);
    const auto id = ChannelComment::makeListId("A", key->externalId, comment);
    return ChannelConversation(db, id, "latest", channel, 4, post,
                               comment ? std::optional(makeSequence(1, *comment, true)) : comment);
  };
  const auto first = converse(post, "c");
  EXPECT_EQ(element(first),
            R"({"id":"kmxpim://channel/ex/A p1 c","channelUri":"kmxpim://channel/ex/A",)"
            R"("isEnabled":true,"hasNewMessage":true,"latestMessageId":"latest",)"
            R"("postId":"000000000000001 p1","commentId":"000000000000001 c;"})");
  // These three bring the table to the limit of four. The repeated call after them would only
  // replace an existing row, yet it throws, because the count is compared before the insert.
  converse(post, "d");
  converse(post, std::nullopt);
  converse(other, "c");
  EXPECT_THROW(converse(post, "c"), db_error);
  EXPECT_THROW(ChannelConversation::checkLimit(db, 4), db_error);

  const ChannelConversation::Changes seen{.id = first.id, .hasNewMessage = false};
  EXPECT_EQ(element(seen), R"({"id":"kmxpim://channel/ex/A p1 c","hasNewMessage":false})");
  EXPECT_TRUE(ChannelConversation::update(db, seen));
  // Nothing is set in this change, so true means only that the row exists. That hasNewMessage is
  // still false after loading shows that unset members leave their columns alone.
  EXPECT_TRUE(ChannelConversation::update(db, {.id = first.id}));
  EXPECT_FALSE(ChannelConversation::update(db, {.id = "none"}));
  std::vector<ChannelConversation> all;
  EXPECT_TRUE(ChannelConversation::loadAll(db, all));
  ASSERT_EQ(all.size(), 4u);
  EXPECT_FALSE(all[0].hasNewMessage);

  std::vector<ChannelConversation::Changes> changes;
  const std::string uri = "kmxpim://channel/ex/A ";
  // With a comment given, just the conversation on d is disabled, and the one on c stays enabled.
  EXPECT_TRUE(ChannelConversation::disableByPost(db, post, makeSequence(1, "d", true), changes));
  EXPECT_EQ(ids(changes), '<' + uri + "p1 d>");
  EXPECT_FALSE(ChannelConversation::isEnabledById(db, uri + "p1 d"));
  EXPECT_TRUE(ChannelConversation::isEnabledById(db, first.id));
  // Now both c and d are listed, though d was disabled a moment ago: the list tells what is
  // disabled, not what this call changed.
  EXPECT_TRUE(ChannelConversation::disableByPost(db, post, std::nullopt, changes));
  EXPECT_EQ(changes.size(), 2u);  // the one of the post itself stays
  EXPECT_FALSE(ChannelConversation::disableByPost(db, "1 none", std::nullopt, changes));
  // In a LIKE pattern an unescaped underscore stands for one character, so p_ would match p1, and
  // a percent sign would match everything. Both must be taken literally and find nothing.
  EXPECT_FALSE(ChannelConversation::disableByThread(db, "A", "p_", std::nullopt, changes));
  EXPECT_FALSE(ChannelConversation::disableByThread(db, "%", "%", std::nullopt, changes));
  EXPECT_TRUE(ChannelConversation::disableByThread(db, "A", "p1x", "c", changes));
  EXPECT_EQ(ids(changes), '<' + uri + "p1x c>");

  // Its answers go with it.
  ChannelComment(db, answer("a", 1));
  EXPECT_TRUE(ChannelConversation::remove(db, first.id));
  EXPECT_EQ(answers(), "");
  // Removing what is already gone counts as success, so a caller may repeat the call.
  EXPECT_TRUE(ChannelConversation::remove(db, first.id));
  // Spoils the stored comment sequence of one row. Its answers can then not be determined, so the
  // removal has to fail and keep the row.
  db.run("update ChannelConversation set CommentId = 'x' where Id like '% d'");
  EXPECT_FALSE(ChannelConversation::remove(db, uri + "p1 d"));
  EXPECT_TRUE(ChannelConversation::exists(db, uri + "p1 d"));

  std::vector<kmxds::Emittable> removed;
  // A known channel without conversations is a success with an empty list, whereas an unknown
  // channel is a failure.
  EXPECT_TRUE(ChannelConversation::removeByChannel(db, ChannelExternalUri("B"), removed));
  EXPECT_FALSE(ChannelConversation::removeByChannel(db, ChannelExternalUri("none"), removed));
  EXPECT_TRUE(ChannelConversation::removeByChannel(db, channel, removed));
  // Of the four stored, the one on c was removed above; the one on d, the one of the post itself
  // and the one on p1x remain.
  EXPECT_EQ(removed.size(), 3u);
  EXPECT_EQ(db.value("select count(*) from ChannelConversation"), "0");
}

TEST_F(CommentTest, ANotificationOlderThanAllOfAFullKindIsNotKept) {
  const ChannelComment::Fields comment(ChannelExternalUri("A"), "c", 1);
  const ChannelNotification newer(db, "A", makeSequence(1, "p1"), comment, 1, 200);
  // The limit is one and the stored notification has time 200, so the new one with time 100 is
  // itself the oldest and is dropped at once. A caller has to look at isTrimmed before using the
  // object as a stored row.
  EXPECT_TRUE(ChannelNotification(db, "A", makeSequence(2, "p2"), comment, 1, 100).isTrimmed);
  EXPECT_TRUE(ChannelNotification::exists(db, newer.id));
}

TEST_F(CommentTest, NotificationsTellOfThem) {
  using Type = ChannelNotification::Type;
  const auto post = makeSequence(1, "p1");
  // Given no comment, this constructor makes a favourite. Given one, the type follows from the
  // comment: without a parent it is CommentOnPost, with a parent CommentOnComments.
  const ChannelNotification favourite(db, "A", post, 20, 100);
  EXPECT_EQ(element(favourite),
            R"({"id":"1","sourceId":{"channelUri":"kmxpim://channel/ex/A",)"
            R"("postId":"000000000000001 p1"},"type":"FavoriteChannelPost","read":false,)"
            R"("count":"1","timestamp":"100"})");
  ChannelComment::Fields top(ChannelExternalUri("A"), "c", 1);
  top.content = "text";
  const ChannelNotification onPost(db, "A", post, top, 20, 200);
  EXPECT_EQ(onPost.type, Type::CommentOnPost);
  EXPECT_FALSE(onPost.isTrimmed);
  const ChannelNotification onComment(db, "A", post, answer("a", 2), 20, 300);
  EXPECT_EQ(element(onComment),
            R"({"id":"3","sourceId":{"channelUri":"kmxpim://channel/ex/A",)"
            R"("postId":"000000000000001 p1",)"
            R"("triggerCommentId":"000000000000001 c 000000000000002 a;"},)"
            R"("type":"CommentOnComments","read":false,"count":"1","timestamp":"300"})");
  // Looked up by the comment that was answered, c with time 1, and not by the answer that set the
  // notification off.
  EXPECT_EQ(ChannelNotification(db, Type::CommentOnComments, "A", post, top.sequence).id, 3);
  EXPECT_THROW(ChannelNotification(db, Type::CommentOnComments, "B"), not_found);
  EXPECT_THROW(ChannelNotification(db, "none", post, 20), not_found);
  EXPECT_EQ(ChannelNotificationComment(db, post, top).fields.content, "text");

  // Another comment.
  ChannelNotification::Changes changes{.id = 2, .count = 2, .read = false, .lastModifiedTime = 400};
  ChannelComment::Fields next(ChannelExternalUri("A"), "d", 3);
  next.userUri = protocol::UserUri(0);
  // Replaces the comment that the notification tells of. Until update runs, only the object has
  // changed, and its JSON holds just the trigger and not the whole source.
  changes.setComment(post, next);
  EXPECT_EQ(element(changes),
            R"({"id":"2","sourceId":{"triggerCommentId":"000000000000003 d;"},"read":false,)"
            R"("count":"2","timestamp":"400"})");
  EXPECT_TRUE(ChannelNotification::update(db, changes));
  const ChannelNotification updated({.db = db}, JsonReader(R"({"id":"2"})"));
  EXPECT_EQ(updated.triggerCommentSequenceId, next.sequence);
  EXPECT_EQ(updated.count, 2u);
  // The stored comment is replaced together with the trigger: d is now found under notification 2,
  // and the earlier c is gone.
  EXPECT_EQ(ChannelNotificationComment(db, post, next).notificationId, 2);
  EXPECT_THROW(ChannelNotificationComment(db, post, top), not_found);
  changes.id = 99;
  EXPECT_FALSE(ChannelNotification::update(db, changes));
  EXPECT_THROW(ChannelNotification({.db = db}, JsonReader(R"({"id":"x"})")),
               yul::json::parser::exception);

  std::vector<ChannelNotification::Changes> read;
  // The bound is inclusive: 1 with time 100 and 3 with time 300 become read. Notification 2 was
  // moved from 200 to 400 by the update above, so it stays unread.
  EXPECT_TRUE(ChannelNotification::markReadUpTo(db, 300, read));
  EXPECT_EQ(read.size(), 2u);
  EXPECT_EQ(element(read[0]), R"({"id":"1","read":true})");
  using kmx::data::ProfileEventFlags;
  EXPECT_EQ(ProfileEventFlags::count(db, ProfileEventFlags::ChannelNotification), 1u);

  // Gets id 4 and belongs to the other channel, so no search in A may return it.
  ChannelNotification(db, "B", post, 20);
  const auto find = [&](const std::vector<Type::type>& types, std::optional<std::string> post = {},
                        std::optional<std::string> comment = {}) {
    std::vector<kmxds::Emittable> found;
    EXPECT_TRUE(ChannelNotification::findIds(db, found, "A", types, post, comment));
    return ids(found);
  };
  // An empty list of types means every type. Naming a post leaves out the favourite, although it
  // is on that very post, and naming a comment leaves only the answers to it.
  EXPECT_EQ(find({}), "<1><2><3>");
  EXPECT_EQ(find({Type::FavoriteChannelPost, Type::CommentOnComments}), "<1><3>");
  EXPECT_EQ(find({}, post), "<2><3>");
  EXPECT_EQ(find({}, post, top.sequence), "<3>");
  std::vector<kmxds::Emittable> removed;
  EXPECT_TRUE(ChannelNotification::removeMatching(db, removed, "A", {Type::CommentOnPost}, post));
  EXPECT_EQ(ids(removed), "<2>");
  EXPECT_TRUE(ChannelNotification::exists(db, 3) && !ChannelNotification::exists(db, 2));
  EXPECT_TRUE(ChannelNotification::remove(db, 3) && ChannelNotification::remove(db, 3));
  std::vector<ChannelNotification> all;
  EXPECT_TRUE(ChannelNotification::loadAll({.db = db}, all));
  EXPECT_EQ(ids(std::vector<kmxds::Emittable>{kmxds::Emittable(all.at(0).id),
                                              kmxds::Emittable(all.at(1).id)}),
            "<1><4>");
  // Notifications 2 and 3 took their stored comments with them, and the favourites that remain
  // have none.
  EXPECT_EQ(db.value("select count(*) from ChannelNotificationComments"), "0");
}

TEST_F(CommentTest, FlaggedOnesAreAtMostFive) {
  const ChannelExternalUri a("A"), b("B");
  const auto post = [](int i) { return makeSequence(i, "p" + std::to_string(i)); };
  FlaggedChannelPost(db, b, makeSequence(1, "other"));
  for (int i = 1; i <= 7; ++i) FlaggedChannelPost(db, a, post(i));
  // The order is that of flagging, not of the sequence. After this line it is 2, 3, 4, 5, 6, 7, 1,
  // so trimming to five drops 2 and 3 and keeps 1 in spite of its low time.
  FlaggedChannelPost(db, a, post(1));  // again: the newest now
  std::vector<kmxds::Emittable> removed;
  // Makes each delete fail, to check that trim lists only posts that are really gone.
  db.run(
      "create trigger T before delete on FlaggedChannelPost begin select raise(fail, 'no'); end");
  FlaggedChannelPost::trim(db, "A", removed);
  EXPECT_THAT(removed, IsEmpty());  // they are still there
  db.run("drop trigger T");
  FlaggedChannelPost::trim(db, "A", removed);
  EXPECT_EQ(ids(removed), '<' + post(2) + "><" + post(3) + '>');
  // Nothing is over the limit any more, and the empty result shows that the list is cleared and
  // not appended to.
  FlaggedChannelPost::trim(db, "A", removed);
  EXPECT_THAT(removed, IsEmpty());
  std::vector<FlaggedChannelPost> posts;
  EXPECT_TRUE(FlaggedChannelPost::loadAll(db, "A", posts));
  EXPECT_EQ(posts.size(), 5u);
  EXPECT_THAT(posts, testing::Contains(FlaggedChannelPost(a, post(1))));
  EXPECT_EQ(element(FlaggedChannelPost(a, post(1))),
            R"({"channelUri":"kmxpim://channel/ex/A","id":"000000000000001 p1"})");
  EXPECT_TRUE(FlaggedChannelPost::remove(db, post(1)));
  EXPECT_FALSE(FlaggedChannelPost::exists(db, post(1)));
  // A bare external id is no sequence. Here remove answers false, while exists throws.
  EXPECT_FALSE(FlaggedChannelPost::remove(db, "p1"));
  EXPECT_THROW(FlaggedChannelPost::exists(db, "p1"), invalid_sequence);
  EXPECT_THROW(FlaggedChannelPost(db, ChannelExternalUri("none"), post(1)), not_found);
  EXPECT_TRUE(FlaggedChannelPost::removeAll(db, "A"));
  EXPECT_EQ(db.column("select ExternalId from FlaggedChannelPost"),
            std::vector<std::string>{"other"});

  const auto top = makeSequence(2, "c", true), nested = makeSequence(2, "c", 3, "a");
  FlaggedChannelComment(db, a, post(1), top);
  FlaggedChannelComment(db, a, post(1), nested);
  std::vector<FlaggedChannelComment> comments;
  EXPECT_TRUE(FlaggedChannelComment::loadAll(db, "A", comments));
  EXPECT_EQ(ids(comments), '<' + top + "><" + nested + '>');
  EXPECT_EQ(element(comments[1]),
            R"({"channelUri":"kmxpim://channel/ex/A","postId":"000000000000001 p1",)"
            R"("id":"000000000000002 c 000000000000003 a;"})");
  EXPECT_TRUE(FlaggedChannelComment::exists(db, nested));
  // The sequence is passed without its closing semicolon and must still find the row.
  EXPECT_TRUE(FlaggedChannelComment::remove(db, nested.substr(0, nested.size() - 1)));
  EXPECT_FALSE(FlaggedChannelComment::exists(db, nested));
  EXPECT_THROW(FlaggedChannelComment(db, a, "p1", top), invalid_sequence);
  // With the top comment these make six. It was flagged first and therefore goes, even though d1
  // has an earlier time in its sequence.
  for (int i = 1; i <= 5; ++i) {
    FlaggedChannelComment(db, a, post(1), makeSequence(i, "d" + std::to_string(i), true));
  }
  FlaggedChannelComment::trim(db, "A", removed);
  EXPECT_EQ(ids(removed), '<' + top + '>');
  EXPECT_TRUE(FlaggedChannelComment::removeAll(db, "A"));
  EXPECT_EQ(db.value("select count(*) from FlaggedChannelComment"), "0");
}

}  // namespace
}  // namespace kmx::channels::data
