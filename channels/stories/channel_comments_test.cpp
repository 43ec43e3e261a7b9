/*
 * Plays several users' phones against a simulated service and checks what their screens are told
 * about comments on channel posts. Each test has beginWithPost give Ann a channel with one post,
 * then sends JSON requests and waits for the list elements, global values or errors that should
 * follow, on the same phone or on another. Some tests change the service's stored state directly,
 * so that a phone has to find out by asking. Replies take one of two ways: they stand in the
 * post's list and raise notifications, or, with super chat switched on before the phones begin,
 * they form threads that appear as conversations.
 */
#include "testing/channel_story.h"

// Comments, replies and threads, and what an owner does about complaints.
namespace testing_support {
namespace {

struct ChannelComments : ChannelStory {
  void beginWithPost(Phones phones) {
    beginWithChannel(phones);
    postId = post("hello");
    for (Phone& phone : phones) phone.seesIn("recentChannelPosts", R"({"id":"$"})", postId);
  }
  // The setting is a negative one, so "false" switches the feature on. Call this before the phones
  // begin; a test that changes an option later restarts the phone for it.
  void useSuperChat() {
    for (Phone* phone : {&ann, &bob, &cat}) {
      phone->options.settings.core["channels.superChat.disableSuperChat"] = "false";
    }
  }
  // The comment's id is sent under two names because the requests differ: the flag requests read
  // "id", while requestChannelCommentDelete reads "commentId". One helper can thus serve them all.
  void about(Phone& phone, const char* request, const std::string& commentId) {
    phone.say(R"({"$":{"channelUri":"$","postId":"$","id":"$","commentId":"$"}})", request, news,
              postId, commentId, commentId);
  }
  std::vector<std::string> texts(Phone& phone, const std::string& listId,
                                 const std::string& more = {}) {
    return each("content", page(phone, "channelPostComment", listId, more));
  }

  // The id as the phones know it. List ids are built from the service's own id instead, which is
  // why ofPost ends in "p1" and not in postId.
  std::string postId;
  // These count on the service's numbering: the first post is p1 and the first comment m1. A test
  // that uses thread must therefore make the thread's parent its very first comment.
  const std::string ofPost = news + " p1", thread = ofPost + " m1";
};

TEST_F(ChannelComments, CommentsAndRepliesStandInThePostsListAndNotify) {
  beginWithPost({ann, bob, cat});
  const auto first = comment(bob, postId, "first");
  bob.seesIn("post", R"({"id":"$","commentCount":"1"})", postId);
  const auto second = comment(cat, postId, "second");
  ann.seesIn("channelNotification", R"({"type":"CommentOnPost","count":"1"})");
  // Comments on one post share a notification: its count grows from 1 to 2 and triggerCommentId
  // moves on to the newest comment.
  ann.seesIn("channelNotification", R"({"count":"2","sourceId":{"triggerCommentId":"$"}})", second);
  ann.seesGlobal("hasNewChannelNotification", "true");

  const auto reply = comment(ann, postId, "thanks", first);
  bob.seesIn("channelNotification", R"({"sourceId":{"triggerCommentId":"$"}})", reply);
  EXPECT_THAT(bob.list("channelConversation"), IsEmpty());
  EXPECT_THAT(texts(cat, ofPost), ElementsAre("thanks", "second", "first"));
  // The list runs from new to old and maxId is inclusive, so starting at "second" leaves out only
  // the newer "thanks".
  EXPECT_THAT(texts(cat, ofPost, fill(R"(,"maxId":"$")", second)), ElementsAre("second", "first"));

  // A notification's comment is stored; others are fetched, also without their post.
  const auto single = [&](const std::string& post, const std::string& id) {
    return bob.element("comment",
                       fill(R"({"channelUri":"$","postId":"$","id":"$"})", news, post, id));
  };
  EXPECT_TRUE(single(postId, reply).matches(R"({"content":"thanks","byOwner":true})"));
  EXPECT_THAT(server.calls("GET /kmxchannels/*/comments/*"), IsEmpty());
  EXPECT_EQ(single(postId, first)["userUri"], "kmxpim://user/id/0");
  EXPECT_EQ(single("", second)["postId"], postId);

  // The time is in milliseconds but cut to whole seconds, so a notification of the current second
  // could be later than it. The extra 9000 puts the mark safely past those just made.
  ann.say(R"({"channelMarkNotificationsAsRead":{"timestamp":"$"}})",
          std::time(nullptr) * 1000 + 9000);
  ann.seesIn("channelNotification", R"({"read":true})");
  ann.seesGlobal("hasNewChannelNotification", "false");
  // Only id 1 exists. The answer names what was really removed, so 7 must be missing from it.
  ann.say(
      R"({"requestListRemove":{"type":"channelNotification","elements":[{"id":"1"},{"id":"7"}]}})");
  EXPECT_EQ(ann.sees(R"({"listRemove":{"type":"channelNotification"}})")["elements"],
            R"([{"id":"1"}])");
}

TEST_F(ChannelComments, ARemovedCommentTakesItsRepliesAndNotificationsAlong) {
  beginWithPost({ann, bob});
  const auto first = comment(bob, postId, "first");
  comment(ann, postId, "thanks", first);
  bob.seesIn("channelNotification", "{}");
  about(bob, "requestChannelCommentDelete", first);
  // The removal is told as an id range: minId is the comment's id with its last character replaced
  // by a space, maxId the id itself. With "7 m1;" that is "7 m1 " to "7 m1;", and a space sorts
  // before a semicolon.
  bob.sees(R"({"sparseElements":{"id":"$","minId":"$ ","maxId":"$"}})", ofPost,
           first.substr(0, first.size() - 1), first);
  bob.seesRemoved("channelNotification", "{}");
  bob.seesIn("post", R"({"commentCount":"0"})");

  ann.say(R"({"postChannelComment":{"channelUri":"$","postId":"$","content":"x","parentId":"$"}})",
          news, postId, first);
  ann.sees(R"({"postChannelCommentError":{"error":"CommentIdInvalid"}})");

  // The posts vanish behind the phones' backs, so Bob's phone learns of it only from the refusal
  // of its next request, and must then drop the post by itself.
  service()->channels.at("C1").posts.clear();
  bob.say(R"({"requestSparseElements":{"type":"channelPostComment","id":"$"}})", ofPost);
  bob.sees(R"({"sparseElements":{"temporaryError":"PostIdInvalid"}})");
  bob.seesRemoved("recentChannelPosts", R"({"id":"$"})", postId);
}

TEST_F(ChannelComments, WithSuperChatRepliesAreThreads) {
  useSuperChat();
  beginWithPost({ann, bob});
  const auto first = comment(bob, postId, "first");
  const auto reply = comment(ann, postId, "thanks", first);
  // The reply was the last comment sent, so back() is its call. The query tells the service to
  // treat it as part of a conversation.
  EXPECT_EQ(server.calls("POST /kmxchannels/*/comments").back().query["conversation"], "true");
  for (Phone* phone : {&ann, &bob}) {
    phone->seesIn("channelConversation",
                  R"({"id":"$","isEnabled":true,"latestMessageId":"$","commentId":"$"})", thread,
                  reply, first);
  }
  bob.seesGlobal("hasNewMessage", "true");
  EXPECT_THAT(bob.list("channelNotification"), IsEmpty());
  ann.say(R"({"markChannelConversationRead":{"id":"$"}})", thread);
  ann.seesIn("channelConversation", R"({"hasNewMessage":false})");

  const auto answer = comment(bob, postId, "welcome", first);
  ann.seesIn("channelConversation", R"({"latestMessageId":"$","hasNewMessage":true})", answer);
  ann.seesIn("channelPostComment", R"({"content":"welcome"})");
  // With threads the post's list keeps just the top comment, and the thread's list holds the
  // replies without their parent.
  EXPECT_THAT(texts(ann, ofPost), ElementsAre("first"));
  EXPECT_THAT(texts(ann, thread), ElementsAre("welcome", "thanks"));

  constexpr auto leave =
      R"({"requestListRemove":{"type":"channelConversation","elements":[{"id":"$"}]}})";
  // This answer is given once. The first attempt to leave fails and must keep the conversation;
  // the second reaches the service and removes it.
  server.script("PUT /kmxchannels/*/comments/m1", {.status = 500});
  bob.say(leave, thread);
  bob.awaitLog("Error removing channel conversation");
  EXPECT_THAT(bob.list("channelConversation"), SizeIs(1));
  bob.say(leave, thread);
  bob.seesRemoved("channelConversation", R"({"id":"$"})", thread);
  EXPECT_EQ(server.awaitCall("PUT /kmxchannels/*/comments/m1").query["conversation"], "false");

  // The thread of a comment that is gone can still be read, and needs no leave.
  about(ann, "requestChannelCommentDelete", first);
  ann.seesIn("channelConversation", R"({"id":"$","isEnabled":false})", thread);
  // Both records are cleared so that the last check counts calls from here on: neither reading the
  // thread nor removing it may ask the service.
  ann.forget(), server.forget();
  ann.say(R"({"requestSparseElements":{"type":"channelPostComment","id":"$"}})", thread);
  ann.seesIn("channelPostComment", R"({"content":"thanks"})");
  ann.say(leave, thread);
  ann.seesRemoved("channelConversation", R"({"id":"$"})", thread);
  EXPECT_THAT(server.calls("* /kmxchannels/*"), IsEmpty());
}

TEST_F(ChannelComments, AThreadIsDisabledWhenItsCommentTurnsOutToBeGone) {
  useSuperChat();
  beginWithPost({ann});
  const auto first = comment(ann, postId, "first");
  // Scripted before the reply is sent, because sending it sets off the fetch that has to fail.
  server.script("GET */childComments", {.status = 500});
  comment(ann, postId, "second", first);
  ann.awaitLog("Error fetching nested comments");

  // Code 1601 says that the comment is gone. From then on the phone disables the thread and
  // refuses further replies to it.
  server.script("GET */comments/m1", server::jsonReply(R"({"code":1601})", 404));
  EXPECT_THAT(ann.elements("comment", fill(R"({"channelUri":"$","postId":"$","id":"$"})", news,
                                           postId, first)),
              IsEmpty());
  ann.seesIn("channelConversation", R"({"id":"$","isEnabled":false})", thread);
  ann.say(R"({"postChannelComment":{"channelUri":"$","postId":"$","content":"x","parentId":"$"}})",
          news, postId, first);
  ann.sees(R"({"postChannelCommentError":{"error":"CommentIdInvalid"}})");
}

TEST_F(ChannelComments, FlaggedPostsReachTheOwnerUntilHeIgnoresThem) {
  beginWithPost({ann, bob});
  bob.say(R"({"flagChannel":{"uri":"$"}})", news);
  bob.seesIn("channel", R"({"flagged":true})");
  constexpr auto request = R"({"$":{"channelUri":"$","id":"$"}})";
  bob.say(request, "flagChannelPost", news, postId);
  bob.seesIn("post", R"({"id":"$","flagged":true})", postId);
  ann.seesIn("flaggedChannelPost", R"({"id":"$"})", postId);
  bob.say(request, "unflagChannelPost", news, postId);
  ann.seesRemoved("flaggedChannelPost", R"({"id":"$"})", postId);

  const auto other = post("other");
  // Set directly in the service, so Ann finds the flags by listing them and not through a notice.
  for (auto& stored : service()->channels.at("C1").posts) stored.flaggers = {"somebody"};
  EXPECT_THAT(each("id", ann.list("flaggedChannelPost", news)), ElementsAre(postId, other));
  ann.seesIn("recentChannelPosts", R"({"id":"$","flagCount":"1"})", other);
  ann.say(request, "channelIgnorePostFlag", news, postId);
  ann.seesRemoved("flaggedChannelPost", R"({"id":"$"})", postId);
  // The list above made the first call, and ignoring a flag makes another. Wait for that one, or
  // it would use up the failure scripted next, which is meant for the list request; that must then
  // fall back on what is stored.
  server.awaitCall("GET /kmxchannels/*/flaggedFeeds", 2);
  server.script("GET /kmxchannels/*/flaggedFeeds", {.status = 500});
  EXPECT_THAT(each("id", ann.list("flaggedChannelPost", news)), ElementsAre(other));
}

TEST_F(ChannelComments, TheAuthorOfAFlaggedCommentIsBlocked) {
  beginWithPost({ann, bob, cat});
  const auto rude = comment(bob, postId, "rude");
  about(cat, "flagChannelPostComment", rude);
  cat.seesIn("channelPostComment", R"({"id":"$","flagged":true})", rude);
  ann.seesIn("flaggedChannelPostComment", R"({"postId":"$","id":"$"})", postId, rude);
  ann.seesIn("comment", R"({"content":"rude","flagCount":"1"})");
  // This flags the post and not the comment. Listing flagged comments must bring their post's own
  // flagCount up to date as well.
  service()->channels.at("C1").posts.back().flaggers = {"somebody"};
  EXPECT_THAT(each("id", ann.list("flaggedChannelPostComment", news)), ElementsAre(rude));
  ann.seesIn("recentChannelPosts", R"({"id":"$","flagCount":"1"})", postId);

  // The request names no user: whoever wrote the given comment is blocked.
  ann.say(R"({"channelBlockUser":{"channelUri":"$","block":true,"postId":"$","commentId":"$"}})",
          news, postId, rude);
  ann.seesIn("channelPostComment", R"({"id":"$","isBlocked":true})", rude);
  about(ann, "channelIgnorePostCommentFlag", rude);
  ann.seesRemoved("flaggedChannelPostComment", R"({"id":"$"})", rude);

  bob.say(R"({"postChannelComment":{"channelUri":"$","postId":"$","content":"x","cookie":"c"}})",
          news, postId);
  // A blocked user gets this error, with the cookie of his request, in place of
  // postChannelCommentError; the last line checks that he doesn't get both.
  bob.sees(R"({"channelBlockedError":{"channelUri":"$","cookie":"c"}})", news);
  EXPECT_EQ(bob.element("channel", fill(R"({"uri":"$"})", news))["isBlocked"], "true");
  EXPECT_THAT(bob.shown(R"({"postChannelCommentError":{}})"), IsEmpty());
}

}  // namespace
}  // namespace testing_support
