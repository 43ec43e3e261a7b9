/*
 * Makes the service fail in a chosen way and checks which error the screen shows, whether the
 * channel stays on the phone, and that no confidential text is logged. The core is the table of
 * requests: for each trouble, the parameterised test prepares a channel for every row, spoils the
 * call that the row names, sends the row's message and compares the errors shown with the row's
 * entry for that trouble. The Trouble values serve as indexes, so the enum, the error columns, the
 * replies and the test names must keep one order. The later tests cover what only some requests
 * meet, such as particular codes, renewed tokens, broken pictures and silence.
 */
#include <regex>

#include "testing/channel_story.h"

// Every request that goes to a service, against everything that can go wrong there.
namespace testing_support {
namespace {

// Late: the answer is a good one, but comes after the channel was removed.
// Page: one for people, in place of the answer; it counts as none.
enum Trouble { Unauthorized, ChannelGone, ServerError, NoAnswer, WrongShape, Late, Page };

// prepare() turns this into data: for Owner the channel is Ann's, for the other two it is Bob's,
// and only a Reader is entered among its subscribers.
enum Role { Owner, Reader, Stranger };  // Ann's, in the channel that the request is about

// By trouble: the error that the screen is shown, if any.
using Errors = std::array<std::string, 6>;

// Keep these above the table, which copies them while the program's globals are initialised in
// order of definition.
const std::string auth = "AuthorizationFailure", general = "GeneralFailure",
                  network = "NetworkFailure", notFound = "ChannelNotFound",
                  unknown = "ChannelUnknown";

struct Request {
  Role role;
  std::string message;      // @U, @P, @M: channel, post, comment; @L: its list; @F: a file; @B: Bob
  std::string call;         // its path follows that of the channel, unless it begins with "//"
  // The name of the message in which the error has to arrive. It is looked at only where an error
  // is expected.
  std::string answer = {};  // that carries the error
  Errors errors = {};
  // Whether a 404 for a missing channel makes the phone remove that channel. It is false where
  // such an answer has no such effect, as for flags a reader sets, the tag service and the file
  // store.
  bool noticesGone = true;
};

// The comma is added here, so callers pass bare members, and without any the object still is valid
// JSON.
std::string about(const char* name, const std::string& more = {}) {
  return fill(R"({"$":{"channelUri":"@U"$}})", name, Raw{more.empty() ? "" : ',' + more});
}
std::string withElement(const char* name, const char* type, const char* element) {
  return fill(R"({"$":{"type":"$","elements":[$]}})", name, type, Raw{element});
}
std::string listing(const char* name, const char* type, const char* id = "@U") {
  return fill(R"({"$":{"type":"$","id":"$"}})", name, type, id);
}

// A message may stand in several rows, each spoiling another of the calls it leads to. Changing a
// channel's picture, for example, has one row for the upload and one for the PUT after it. An
// empty ChannelGone entry in a row with other errors, as for channelUnsubscribe, means that the
// channel's removal is all the screen is told. Only channelFavourite has an entry for Late,
// because it still reports a failure when its channel went away meanwhile. To add a request, add a
// row; its channel is made from the role.
const Request requests[] = {
    // Membership.
    {Stranger,
     about("channelSubscribe", R"("reason":"search")"),
     "PUT /subscriptions/*",
     "channelSubscribeError",
     {auth, notFound, general, general}},
    {Reader,
     about("channelUnsubscribe"),
     "DELETE /subscriptions/*",
     "channelUnsubscribeError",
     {auth, "", general, general}},
    {Reader,
     about("channelFavourite", R"("isFavourite":true)"),
     "PUT /subscriptions/*",
     "channelFavouriteError",
     {auth, notFound, general, general, general, "NotFoundFailure"}},

    // Reading.
    {Stranger, withElement("requestListElements", "channel", R"({"uri":"@U"})"), "GET "},
    {Reader,
     listing("requestSparseElements", "channelPost"),
     "GET /feeds",
     "sparseElements",
     {auth, notFound, general, general, general}},
    {Reader,
     listing("requestSparseElements", "channelPostComment", "@L"),
     "GET /feeds/*/comments",
     "sparseElements",
     {auth, notFound, general, general, general}},
    {Reader, withElement("requestListElements", "post", R"({"channelUri":"@U","id":"@P"})"),
     "GET /feeds/*/"},
    {Reader,
     withElement("requestListElements", "comment",
                 R"({"channelUri":"@U","postId":"@P","id":"@M"})"),
     "GET /feeds/*/comments/*"},

    // Comments and flags.
    {Reader,
     about("postChannelComment", R"("postId":"@P","content":"confidential")"),
     "POST /feeds/*",
     "postChannelCommentError",
     {auth, unknown, network, network, general}},
    {Owner,
     about("requestChannelCommentDelete", R"("postId":"@P","commentId":"@M")"),
     "PUT /*/hidden",
     "channelDeleteCommentError",
     {auth, "", network, network}},
    {Reader, R"({"flagChannel":{"uri":"@U"}})", "PUT /flagged", {}, {}, false},
    {Reader, about("flagChannelPost", R"("id":"@P")"), "PUT /*/flagged", {}, {}, false},
    {Reader,
     about("unflagChannelPostComment", R"("postId":"@P","id":"@M")"),
     "PUT /*/flagged",
     {},
     {},
     false},
    {Owner, about("channelIgnorePostFlag", R"("id":"@P")"), "PUT /*/flagIgnoredByOwner"},
    {Owner, about("channelIgnorePostCommentFlag", R"("postId":"@P","id":"@M")"),
     "PUT /*/flagIgnoredByOwner"},
    {Owner, listing("requestListAll", "flaggedChannelPost"), "GET /flaggedFeeds"},
    {Owner, listing("requestListAll", "flaggedChannelPostComment"), "GET /flaggedComments"},
    {Owner,
     about("channelBlockUser", R"("postId":"@P","commentId":"@M","block":true)"),
     "PUT /blockedSubscribers",
     "channelBlockUserError",
     {auth, notFound, general, general}},

    // An owner's.
    {Owner,
     withElement("requestListChange", "channel", R"({"uri":"@U","description":"x"})"),
     "PUT ",
     "listChange",
     {auth, "", network, network}},
    {Owner, about("channelRemoveOwned"), "DELETE ", "listChange", {auth, "", network, network}},
    {Owner,
     withElement("requestListAdd", "pendingPost",
                 R"({"channelUri":"@U","content":"confidential"})"),
     "POST /feeds/",
     "listChange",
     {auth, "UnknownChannelId", network, network}},
    {Owner,
     withElement("requestListAdd", "pendingPost",
                 R"({"channelUri":"@U","content":"confidential","imagePath":"@F"})"),
     "GET /mediaStorageAttrs",
     "listChange",
     {network, network, network, network, network},
     false},
    {Owner,
     about("requestChannelPostUpdate", R"("postId":"@P","content":"confidential")"),
     "PUT /feeds/*/",
     "channelUpdatePostError",
     {auth, unknown, network, network}},
    {Owner,
     about("requestChannelPostDelete", R"("postId":"@P")"),
     "PUT /feeds/*/deleted",
     "channelDeletePostError",
     {auth, "", network, network}},
    {Owner,
     about("channelInvitationSend", R"("to":["@B"])"),
     "PUT /invite",
     "channelInvitationSendError",
     {auth, notFound, general, general}},
    {Owner,
     listing("requestSparseElements", "searchedChannelSubscriber"),
     "GET /subscribers",
     "sparseElements",
     {auth, network, network, network, general},
     false},
    {Owner,
     withElement("requestListElements", "channelStats",
                 R"({"id":{"channelUri":"@U","timeRange":"LastWeek"}})"),
     "GET "},

    // The tag service, and the file store.
    {Reader, about("channelMarkAsVisited"), "PUT //tags/tag/VISIT/*", {}, {}, false},
    {Reader,
     about("channelMarkPostsAsRead", R"("ids":["@P"])"),
     "POST //tags/tag/READ",
     {},
     {},
     false},
    {Reader,
     about("channelMarkPostAsHyped", R"("postId":"@P","hype":true)"),
     "PUT //tags/tag/HYPE/*",
     {},
     {},
     false},
    {Reader,
     R"({"channelRefreshStatsForPosts":{"ids":[{"channelUri":"@U","postId":"@P"}]}})",
     "POST //tags/tag/count",
     {},
     {},
     false},
    {Owner,
     withElement("requestListChange", "channel", R"({"uri":"@U","imagePath":"@F"})"),
     "POST //channelfiles/*",
     "listChange",
     {network, network, network, network, network},
     false},

    // About no channel.
    {Stranger,
     listing("requestSparseElements", "searchedChannel", "search"),
     "GET //kmxchannels/channels",
     "sparseElements",
     {auth, network, network, network, general}},
    {Stranger, R"({"refreshFeatured":{}})", "GET //kmxchannels/featuredChannels/*"},
    {Stranger, R"({"profileChange":{"locale":"fr_CA"}})", "GET //kmxchannels/channelCategories"},
    {Stranger,
     withElement("requestListChange", "global", R"({"name":"channelOwnerProfile","value":{}})"),
     "PUT //kmxchannels/channelOwners/asserted",
     "channelOwnerProfileUpdateError",
     {auth, network, network, network, general}},
    {Stranger,
     R"({"channelCreate":{"displayName":"n","chatEnabled":true,"commentsEnabled":true,
         "showMap":false,"searchable":true,"isPrivate":false,"categoryId":"1",
         "location":{"country":"CA"}}})",
     "POST //kmxchannels/channels/",
     "listChange",
     {auth, network, network, network, network}},

    // What follows another request by itself.
    {Stranger, about("channelSubscribe", R"("reason":"search")"), "GET /feeds"},
    {Owner,
     withElement("requestListAdd", "pendingPost",
                 R"({"channelUri":"@U","content":"confidential"})"),
     "GET "},
    {Reader,
     about("postChannelComment", R"("postId":"@P","content":"confidential")"),
     "POST //tags/tag/count",
     {},
     {},
     false},
    {Owner, about("channelIgnorePostFlag", R"("id":"@P")"), "GET /flaggedFeeds"},
    {Owner, about("channelIgnorePostCommentFlag", R"("postId":"@P","id":"@M")"),
     "GET /flaggedComments"},
    {Owner,
     withElement("requestListChange", "channel", R"({"uri":"@U","imagePath":"@F"})"),
     "PUT ",
     "listChange",
     {auth, "", network, network}},
};

// Collects at most one error from each message shown, in order, by searching its text for the
// members that can carry one. Messages with a cookie that starts with "after " are passed over:
// they answer the searches of awaitService(), which may fail a few times before the service is
// back.
std::vector<std::string> errorsShownOn(Phone& phone) {
  static const std::regex error(
      R"x("(error|temporaryError|mostRecentError|failureReason)":"(\w+)")x");
  std::vector<std::string> found;
  for (const Json& body : phone.shown("{}")) {
    const auto text = body.str();
    std::smatch match;
    if (text.find("\"after ") == text.npos && std::regex_search(text, match, error)) {
      found.push_back(match[2]);
    }
  }
  return found;
}

struct ChannelFailures : ChannelStory, testing::WithParamInterface<Trouble> {
  // A channel of its own for each request, with a post and a comment.
  struct Subject {
    // The service's bare id, as used in paths; names holds what replaces the placeholders in the
    // messages.
    std::string channelId;
    std::map<std::string, std::string> names;
  };

  // Has to run before the phones begin, so that they find the channels on their first contact. The
  // post and the comment contain the word "confidential", which the test later looks for in the
  // log.
  Subject prepare(Role role) {
    const auto locked = service();
    const auto id =
        role == Owner ? locked->add(ann.ecoId, R"({"private":true})") : locked->add(bob.ecoId);
    auto& channel = locked->channels.at(id);
    if (role == Reader) channel.subscribers[ann.ecoId] = false;
    const auto postId = locked->addPost(id, R"({"content":"confidential"})");
    auto& post = channel.posts.back();
    // Bob is the author, so that Ann has someone other than herself to flag and block. The time 7
    // must agree with the "@M" id built below.
    auto& comment = post.comments.emplace_back(server::Channels::Item{"m" + id, bob.ecoId, 7, {}});
    comment.members.merge(fill(R"({"channelId":"$","feedId":"$","id":"$","content":"confidential",
                                   "timePosted":7})",
                               id, postId, comment.id));
    // Post and comment ids as the phone uses them are a zero-padded time, a space and the
    // service's id; comments end in a semicolon. For channel C3 the comment becomes
    // "000000000000007 mC3;". The list id "@L" takes the post's bare id, without the time.
    return {id,
            {{"@U", uriOf(id)},
             {"@P", fill("00$ $", post.timePosted, postId)},
             {"@M", fill("000000000000007 $;", comment.id)},
             {"@L", fill("$ $", uriOf(id), postId)}}};
  }

  // The subject is taken by value because the picture and Bob's uri are added to its names just
  // for this message.
  void ask(const Request& request, Subject subject) {
    subject.names["@F"] = picture(ann, "picture");
    subject.names["@B"] = userOf(ann, bob);
    auto message = request.message;
    for (const auto& [name, value] : subject.names) {
      // The value is used as a replacement format, in which a dollar sign has a special meaning,
      // so no value may contain one.
      message = std::regex_replace(message, std::regex(name), value);
    }
    ann.say("$", Raw{message});
  }

  // Builds the pattern for the server from a row's call. For channel C3, "PUT /flagged" becomes
  // "PUT /kmxchannels/channels/C3/flagged", and "GET " becomes the channel's own path. "POST
  // //tags/tag/READ" just loses one slash. The call must have a space after its method, since the
  // path is taken to start there.
  static std::string patternOf(std::string call, const std::string& channelId) {
    const auto path = call.find(' ') + 1;
    return call.compare(path, 2, "//") ? call.insert(path, "/kmxchannels/channels/" + channelId)
                                       : call.erase(path, 1);
  }

  void makeTrouble(const std::string& pattern) {
    // In the order of Trouble. The entry for Late is only a placeholder that keeps Page at its
    // index. Bodies contain "confidential" so that logging an answer would be noticed.
    const server::Reply replies[] = {
        {.status = 401},
        server::jsonReply(R"({"code":1001})", 404),
        {.status = 500, .body = "confidential"},
        {.raw = "", .then = server::HttpServer::Then::Close},
        server::jsonReply(
            R"({"id":[],"name":7,"channel":7,"favourite":"no","start":{},"content":"confidential"})",
            pattern.starts_with("POST /kmxchannels") ? 201 : 200),
        {},  // Late
        {.body = "<html>confidential</html>"}};
    // Late holds back the service's genuine answer until release(); the others replace each answer
    // until behave(), so that a repeated attempt fails as well.
    GetParam() == Late ? server.hold(pattern)
                       : server.script(pattern, replies[GetParam()], server.always);
  }

  // Until the service answers again: a token that it has refused is renewed first.
  void awaitService() {
    // Ends the trouble before searching. Each search has a cookie of its own, so an earlier failed
    // answer can't be taken for the current one. The search query "search" must have been added
    // before, or the phone would go on refusing with InvalidSearchQuery.
    server.behave();
    eventually("a search", [&] {
      const auto cookie = "after " + std::to_string(++searches);
      ann.say(R"({"requestSparseElements":{"type":"searchedChannel","id":"search","cookie":"$"}})",
              cookie);
      return !ann.sees(R"({"sparseElements":{"cookie":"$"}})", cookie).has("temporaryError");
    });
  }

  bool has(const std::string& channelId) {
    return !ann.elements("localChannel", fill(R"({"uri":"$"})", uriOf(channelId))).empty();
  }

  unsigned searches = 0;
};

// One phone goes through all rows in turn, so each round has to leave it settled and the service
// working again. Every row has its own channel, because many rounds end with the channel removed.
TEST_P(ChannelFailures, TheScreenIsToldWhatItShouldBeAndNothingElse) {
  const Trouble trouble = GetParam();
  std::vector<Subject> subjects;
  for (const auto& request : requests) subjects.push_back(prepare(request.role));
  ann.options.settings.core["logThreshold"] = "8";
  begin({ann, bob});
  // Waits for one sighting for each channel that Ann owns or reads, so that no round starts before
  // its channel is on the phone.
  for (const auto& request : requests) {
    if (request.role != Stranger) ann.seesIn("channel", R"({"displayName":"News"})");
  }
  // Needed by the row that lists found channels and by awaitService(), which both refer to this
  // query by its id.
  ann.say(R"({"requestListAdd":{"type":"channelSearchQuery","elements":[
                {"searchId":"search","query":"confidential"}]}})");

  for (std::size_t i = 0; i < subjects.size(); ++i) {
    const auto& request = requests[i];
    const auto& id = subjects[i].channelId;
    const auto& error = request.errors[trouble == Page ? NoAnswer : trouble];
    // A stranger doesn't have the channel on her phone, so there is no removal for the answer to
    // come after.
    if (trouble == Late && request.role == Stranger) continue;
    SCOPED_TRACE(request.message);
    // Lets the previous round finish before its messages and calls are forgotten; otherwise a
    // straggler would be counted in this one.
    ann.settle(), ann.forget(), server.forget();

    const auto pattern = patternOf(request.call, id);
    makeTrouble(pattern);
    ask(request, subjects[i]);
    // For Late the call must have reached the service before the channel is deleted, or the
    // request could be refused without being sent.
    server.awaitCall(pattern);
    if (trouble == Late) {
      service()->push(ann.ecoId, "Channel", fill(R"({"notificationType":"deleted","id":"$"})", id));
    }
    // An answer without a body to read is a good one, whatever its shape.
    const bool leaves = trouble == WrongShape && request.call.starts_with("DELETE");
    const bool goes = request.role != Stranger && (trouble == Late || leaves ||
                                                   (trouble == ChannelGone && request.noticesGone));
    // Seen before the release below, so that a held answer really meets a phone that no longer has
    // the channel.
    if (goes) ann.seesRemoved("localChannel", R"({"uri":"$"})", uriOf(id));
    server.release();
    if (!error.empty()) {
      eventually(error, [&] { return !errorsShownOn(ann).empty(); });
      EXPECT_THAT(ann.shown(R"({"$":{}})", request.answer), testing::Not(IsEmpty()));
    }
    awaitService();
    // Checked only after the phone has got through a later search, which gives a second or
    // unwanted error time to show. The comparison is exact: one error where the row has one,
    // otherwise none.
    EXPECT_EQ(errorsShownOn(ann), error.empty() ? std::vector<std::string>() : std::vector{error});
    if (request.role != Stranger) {
      EXPECT_EQ(has(id), !goes);
    }
  }
  // Only with Late has each round that ran taken its channel away, so that nothing about channels
  // may remain.
  if (trouble == Late) expectNothingLeft(ann);
  EXPECT_THAT(ann.log(), testing::Not(testing::HasSubstr("confidential")));
}

std::string nameOf(const testing::TestParamInfo<Trouble>& trouble) {
  // In the order of Trouble, which indexes it. Test names may consist only of letters, digits and
  // underscores.
  return std::array{"Unauthorized", "ChannelGone", "ServerError", "NoAnswer",
                    "WrongShape",   "Late",        "Page"}[trouble.param];
}
INSTANTIATE_TEST_SUITE_P(Of, ChannelFailures,
                         testing::Values(Unauthorized, ChannelGone, ServerError, NoAnswer,
                                         WrongShape, Late, Page),
                         nameOf);

// What only some requests meet.

using ChannelTrouble = ChannelStory;

TEST_F(ChannelTrouble, EachOfTheServicesCodesHasItsOwnError) {
  beginWithChannel({ann, bob});
  const auto postId = post("hello");
  bob.seesIn("channelPost", R"({"id":"$"})", postId);
  // Spoils a single call. The service's normal behaviour is back for the next one, so nothing has
  // to be reset between the cases.
  const auto refuse = [&](const char* pattern, int status, int code) {
    server.script(pattern, server::jsonReply(fill(R"({"code":$})", code), status));
  };

  refuse("PUT */subscriptions/*", 403, 1008);
  subscribe(bob, uriOf("C9"));
  bob.sees(R"({"channelSubscribeError":{"error":"PrivateChannelLimitReached"}})");

  refuse("POST */comments", 403, 1);
  bob.say(R"({"postChannelComment":{"channelUri":"$","postId":"$","content":"x"}})", news, postId);
  bob.sees(R"({"postChannelCommentError":{"error":"CommentsNotAllowed"}})");

  // A 404 alone doesn't mean that the channel is gone; the code decides. 1401 stands last because
  // it costs Bob the post, while the channel must survive all three.
  for (const auto& [code, error] :
       {std::pair{1, "GeneralFailure"}, {1601, "CommentIdInvalid"}, {1401, "PostIdInvalid"}}) {
    refuse("GET */comments", 404, code);
    bob.say(R"({"requestSparseElements":{"type":"channelPostComment","id":"$ p1"}})", news);
    bob.sees(R"({"sparseElements":{"temporaryError":"$"}})", error);
  }
  bob.seesRemoved("post", R"({"id":"$"})", postId);
  EXPECT_THAT(bob.list("localChannel"), SizeIs(1));
}

TEST_F(ChannelTrouble, WhatCantSucceedIsRefusedWithoutAskingTheService) {
  // Gives Ann two channels: C1, which she owns, and C2, which is Bob's and which she only reads.
  // C9, used below, doesn't exist.
  service()->add(ann.ecoId);
  service()->channels.at(service()->add(bob.ecoId)).subscribers[ann.ecoId] = false;
  begin({ann});
  for (int i = 0; i < 2; ++i) ann.seesIn("channel", R"({"displayName":"News"})");
  const struct {
    const char *request, *channelId;
    std::string members, error;
  } refusals[] = {
      {"channelSubscribe", "C1", R"("reason":"search")", general},
      {"channelSubscribe", "C9", R"("reason":"ad","ad":{"adId":"I_9","context":"Banner"})",
       general},
      {"channelUnsubscribe", "C9", R"("cookie":"c")", "AlreadyUnsubscribed"},
      {"channelFavourite", "C1", R"("isFavourite":true)", "NotSubscribed"},
      {"channelFavourite", "C9", R"("isFavourite":true)", notFound},
      {"postChannelComment", "C9", R"("postId":"1 p","content":"x")", unknown},
      {"postChannelComment", "C2", R"("postId":"1 p/..","content":"x")", "PostIdInvalid"},
      {"postChannelComment", "C2", R"("postId":"1 p","content":"x","parentId":"1 m 2 n;")",
       "CommentIdInvalid"},
      {"channelBlockUser", "C1", R"("postId":"1 p","commentId":"m","block":true)", general},
      {"requestChannelPostDelete", "C9", R"("postId":"1 p")", unknown},
      {"requestChannelPostUpdate", "C2", R"("postId":"1 p","content":"x")", "ChannelNotOwned"},
      {"requestChannelPostUpdate", "C1", R"("postId":"p","content":"x")", "PostIdInvalid"},
      {"requestChannelPostUpdate", "C1", R"("postId":"1 p","content":"x","imagePath":"/dev/zero")",
       "ImageInvalidPath"}};
  // Drops the calls made while starting, so that the check at the end of the test covers the
  // refused requests alone.
  server.forget();
  for (const auto& [request, channelId, members, error] : refusals) {
    // Ids are checked for form before anything is sent: "1 p" passes as time and id, while "p"
    // lacks the time and "1 p/.." would change the path of the call.
    ann.say(R"({"$":{"channelUri":"$",$}})", request, uriOf(channelId), Raw{members});
    ann.settle();
    EXPECT_EQ(errorsShownOn(ann), std::vector{error}) << request << members;
    ann.forget();
  }
  for (const auto& [members, error] :
       {std::pair{R"("type":"searchedChannel","id":"none")", "InvalidSearchQuery"},
        {R"("type":"channelPostComment","id":"none")", "GeneralFailure"},
        {R"("type":"channelPost","id":"kmxpim://channel/ex/C1","maxId":"p")", "GeneralFailure"}}) {
    ann.say(R"({"requestSparseElements":{$}})", Raw{members});
    ann.sees(R"({"sparseElements":{"temporaryError":"$"}})", error);
  }
  EXPECT_THAT(server.calls("* /kmxchannels/channels*"), IsEmpty());
}

TEST_F(ChannelTrouble, ARequestIsRepeatedWhenItsTokenWasRenewedMeanwhile) {
  beginWithChannel({bob});
  constexpr auto feeds = "GET /kmxchannels/*/feeds";
  // The first call is to be refused, but its refusal is held back, so that it arrives when the
  // phone already has a newer token.
  server.script(feeds, {.status = 401}), server.hold(feeds);
  bob.say(R"({"requestSparseElements":{"type":"channelPost","id":"$","cookie":"c"}})", news);
  const auto first = server.awaitCall(feeds).headers.get("X-QAID-Token");

  // Refusals of other requests have it renewed.
  server.script("GET /kmxchannels/featuredChannels/*", {.status = 401}, server.always);
  // Each refused refresh can make the phone renew its token. Repeat until a call carries a token
  // other than the one the held request was sent with.
  eventually("another token", [&] {
    bob.say(R"({"refreshFeatured":{}})");
    const auto calls = server.calls("GET /kmxchannels/featuredChannels/*");
    return !calls.empty() && calls.back().headers.get("X-QAID-Token") != first;
  });
  server.behave();
  // The late 401 concerns the old token, so the request is sent once more with the new one and no
  // error is shown. The two calls are the refused one and its repetition.
  EXPECT_FALSE(bob.sees(R"({"sparseElements":{"cookie":"c"}})").has("temporaryError"));
  EXPECT_THAT(server.calls(feeds), SizeIs(2));
}

TEST_F(ChannelTrouble, APictureThatDoesntComeWholeIsShownFromItsUrlUntilItDoes) {
  using Then = server::HttpServer::Then;
  constexpr auto files = "GET /channelfiles/*";
  const auto picture = server.use<server::ChannelFiles>()->add("photo");
  const std::string url = Json(picture)["url"];
  service()->add(bob.ecoId, fill(R"({"avatarUrl":"$"})", picture));
  service()->channels.at("C1").subscribers[ann.ecoId] = false;
  service()->addPost("C1", fill(R"({"content":"look","image":"$"})", picture));
  // In force before the phone begins, so that its first attempt to fetch the channel's picture
  // fails too; that is the one log line that times starts from.
  server.script(files, {.status = 500}, server.always);
  begin({ann});
  ann.awaitLog("Error fetching image for channelId");
  const std::string postId = page(ann, "channelPost", news).at(0)["id"];
  const auto key =
      fill(R"({"imageId":{"url":"$","postId":"$","channelUri":"$"}})", url, postId, news);

  const server::Reply replies[] = {
      {.status = 401},
      {.status = 404},
      {.body = "<html>Welcome to our network</html>"},
      {.raw = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\npho", .then = Then::Close}};
  std::size_t times = 1;
  for (const auto& reply : replies) {
    server.forget(), server.script(files, reply, server.always);
    EXPECT_EQ(ann.element("postImage", key)["url"], url);
    ann.element("channel", fill(R"({"uri":"$"})", news));
    ann.awaitLog("Error fetching image for channelId", ++times);
    // One call for the post's picture and one for the channel's: asking for an element tries
    // again, but only once each.
    EXPECT_THAT(server.calls(files), SizeIs(2));
  }
  // A union drops duplicates, so a single NULL shows that neither table has recorded a file for
  // any of its rows.
  EXPECT_THAT(ann.sql("select ImagePath from ChannelData union select Url from PostImages"),
              ElementsAre("NULL"));
  server.behave();
  // The same request now yields the path of a local file instead of the service's url.
  EXPECT_EQ(contentsOf(ann.element("postImage", key)["url"]), "photo");
  ann.element("channel", fill(R"({"uri":"$"})", news));
  const auto change =
      ann.sees(R"({"listChange":{"type":"channel","elements":[{"imagePath":"*"}]}})");
  EXPECT_EQ(contentsOf(change["elements"].at(0)["imagePath"]), "photo");
}

TEST_F(ChannelTrouble, APictureMayTakeLongerThanAnAnswer) {
  const auto avatar = server.use<server::ChannelFiles>()->add("avatar");
  service()->add(ann.ecoId, fill(R"({"avatarUrl":"$"})", avatar));
  // Keeps the picture from being stored on the first start, so that there still is one to fetch
  // after the restart.
  server.script("GET /channelfiles/*", {.status = 500}, server.always);
  begin({ann});
  ann.awaitLog("Error fetching image for channelId");
  server.behave();
  ann.options.settings.core["channels.responseTimeout"] = "2";
  ann.restart();
  for (const char* const held : {"* /channelfiles/*", "PUT */subscriptions/*"}) server.hold(held);
  ann.element("channel", fill(R"({"uri":"$"})", news));
  ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                {"channelUri":"$","content":"look","imagePath":"$"}]}})",
          news, picture(ann, "photo"));
  server.awaitCall("* /channelfiles/*", 2);
  subscribe(ann, uriOf("C2"));
  // The held subscription serves as a clock: once it is given up, the time allowed for an answer
  // has passed. The pictures held meanwhile must still arrive after the release.
  ann.sees(R"({"channelSubscribeError":{"error":"GeneralFailure"}})");  // the time is up
  server.release();
  ann.seesIn("channel", R"({"imagePath":"*"})");
  ann.seesIn("channelPost", R"({"content":"look"})");
}

TEST_F(ChannelTrouble, AServiceThatStaysSilentIsGivenUp) {
  begin({ann});
  ann.options.settings.core["channels.responseTimeout"] = "2";
  // The new timeout is set on a phone that already runs, so it is started again to work with it.
  ann.restart();
  server.hold("PUT */subscriptions/*");
  // The service never answers the first request, yet the second must be sent and given up in its
  // own time.
  for (const int nth : {1, 2}) {  // the first doesn't stand in the way of the second
    subscribe(ann, news);
    server.awaitCall("PUT */subscriptions/*", nth);
    ann.sees(R"({"channelSubscribeError":{"error":"GeneralFailure"}})");
  }
  server.release();
}

}  // namespace
}  // namespace testing_support
