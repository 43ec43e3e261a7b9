/*
 * Restarts a phone whose service has changed, or answers badly, and checks which channels it then
 * keeps, drops and adds. Most tests let Ann's phone show its channels first, stop it, change the
 * service or script its answers, and start it again. The resync runs while the test goes on, so a
 * wait for the screen, the log or a call comes before the lists are compared.
 */
#include "testing/channel_story.h"

// What a phone makes of changes that it has missed, and of requests that it couldn't finish.
namespace testing_support {
namespace {

using testing::UnorderedElementsAre;

// The two lists that the phone asks for at a start: the channels it owns and those it reads. Tests
// script or hold them separately, as either can fail or be late by itself.
constexpr auto owned = "GET /kmxchannels/channelOwners/asserted";
constexpr auto subscribed = "GET /kmxchannels/subscribers/asserted/channels";

struct ChannelResync : ChannelStory {
  // Bob owns the channel, so Ann merely reads it. The flag is her favourite mark as the service
  // has it.
  std::string addSubscribed(const std::string& members = "{}", bool isFavourite = false) {
    const auto id = service()->add(bob.ecoId, members);
    service()->channels.at(id).subscribers[ann.ecoId] = isFavourite;
    return id;
  }
  // Ann owns C1 and reads C2.
  void beginWithBoth() {
    // Channels without an id are numbered as they are added, so Ann's own must come first to be
    // C1.
    service()->add(ann.ecoId);
    addSubscribed();
    begin({ann});
    for (const char* id : {"C1", "C2"}) {
      ann.seesIn("channel", R"({"uri":"$","displayName":"News"})", uriOf(id));
    }
  }
  std::vector<std::string> channels() { return each("uri", ann.list("localChannel")); }
};

TEST_F(ChannelResync, MakesTheChannelsThoseOfTheService) {
  addSubscribed(R"({"id":"Kept"})"), addSubscribed(R"({"id":"Left"})");
  addSubscribed(R"({"id":"Same"})"), service()->add(ann.ecoId, R"({"id":"Closed"})");
  begin({ann});
  for (int i = 0; i < 4; ++i) ann.seesIn("channel", R"({"displayName":"News"})");
  // Both sides forget, so that what is seen and counted below comes from the second start alone.
  ann.stop(), ann.forget(), server.forget();

  service()->channels.erase("Closed");
  service()->channels.at("Left").subscribers.clear();
  // The phone has Kept as no favourite, and false is still expected below: for a channel that it
  // already has, its own mark stands. The joined ones are new to it and take the service's true.
  service()->channels.at("Kept").subscribers[ann.ecoId] = true;
  service()->change("Kept", R"({"displayName":"Renamed"})");
  service()->addPost("Kept", R"({"content":"missed"})");
  service()->add(ann.ecoId, R"({"id":"Opened"})");
  constexpr int joined = 8;  // more than are asked for at once
  for (int i = 0; i < joined; ++i) addSubscribed(R"({"displayName":"Joined"})", true);
  ann.start();

  for (const char* id : {"Closed", "Left"}) {
    ann.seesRemoved("localChannel", R"({"uri":"$"})", uriOf(id));
  }
  ann.seesIn("channel", R"({"uri":"$","displayName":"News","isOwner":true})", uriOf("Opened"));
  ann.seesIn("channel", R"({"displayName":"Renamed","isFavourite":false})");
  for (int i = 0; i < joined; ++i) {
    ann.seesIn("channel", R"({"displayName":"Joined","isSubscriber":true,"isFavourite":true})");
  }
  // The three are Kept, Same and Opened, which makes 11 with the 8 joined. The missed post isn't
  // shown as recent, and Same, which hasn't changed, isn't fetched again.
  EXPECT_THAT(channels(), SizeIs(3 + joined));
  EXPECT_THAT(ann.list("recentChannelPosts"), IsEmpty());
  EXPECT_THAT(server.calls("GET /kmxchannels/channels/Same"), IsEmpty());
}

TEST_F(ChannelResync, ABadAnswerRemovesNoChannel) {
  beginWithBoth();
  using server::jsonReply;
  const struct {
    server::Reply reply;
    const char *ofOwned, *ofSubscribed;  // logged
  } answers[] = {
      {{.status = 500}, "profile response status=500", "channels. Response status=500"},
      {jsonReply(R"({"code":1001})", 404), "profile response status=404",
       "channels. Response status=404"},
      {jsonReply("[]"), "Can't parse channels response", "Can't parse channels response"},
      {jsonReply(R"({"channels":[7]})"), "Can't parse channels response",
       "Can't parse channels response"}};
  // Both lists log the same text when they can't be parsed, so the third answer waits for its
  // occurrences 1 and 2, and the fourth for 3 and 4.
  std::map<std::string, std::size_t> times;
  for (const auto& [reply, ofOwned, ofSubscribed] : answers) {
    ann.stop();
    server.script(owned, reply, server.always), server.script(subscribed, reply, server.always);
    ann.start();
    for (const char* text : {ofOwned, ofSubscribed}) ann.awaitLog(text, ++times[text]);
    EXPECT_THAT(channels(), UnorderedElementsAre(news, uriOf("C2"))) << reply.body;
  }

  // That the service knows no such owner is a good answer.
  ann.stop(), server.behave();
  // Only the owned channel goes. C2 rests on the other list and stays.
  service()->owners.erase(ann.ecoId);
  ann.start();
  ann.seesRemoved("localChannel", R"({"uri":"$"})", news);
  EXPECT_THAT(channels(), ElementsAre(uriOf("C2")));
}

TEST_F(ChannelResync, OfChannelsWhoseDetailsFailOnlyThoseGoThatAreGone) {
  addSubscribed(), addSubscribed();
  server.script("GET /kmxchannels/channels/C1", {.status = 500}, server.always);
  // A status of 500 doesn't tell whether C1 exists, so it stays, but this answer says that C2 is
  // gone. Given for a whole list, as in the test above, the same answer removes nothing.
  server.script("GET /kmxchannels/channels/C2", server::jsonReply(R"({"code":1001})", 404),
                server.always);
  begin({ann});
  ann.seesRemoved("localChannel", R"({"uri":"$"})", uriOf("C2"));
  ann.awaitLog("channelId=C1: response status is 500");
  EXPECT_THAT(channels(), testing::Contains(news));
}

TEST_F(ChannelResync, AnIdIsTheSameInAnyCase) {
  beginWithBoth();
  ann.stop(), server.forget();
  // If case counted, C2 would be removed as missing from the list and c2 added as another channel.
  // The details are asked for as the list spells the id.
  server.script(subscribed,
                server::jsonReply(
                    R"({"channels":[{"channelId":"c2","favourite":false,"lastModifiedTime":1}]})"));
  constexpr auto details = "GET /kmxchannels/channels/c2";
  server.script(details, server::jsonReply(service()->details("C2")));
  ann.start();
  server.awaitCall(details);
  EXPECT_THAT(channels(), UnorderedElementsAre(news, uriOf("C2")));
}

TEST_F(ChannelResync, AListThatWasUnderWayUndoesNothing) {
  beginWithBoth();
  service()->add(bob.ecoId);
  // Ann learns of Last from the held list alone, so its appearance at the end shows that the list
  // has been dealt with.
  addSubscribed(R"({"id":"Last"})");
  ann.stop(), server.forget(), server.hold(subscribed);
  ann.start();
  // The request must be out before Ann makes her changes, or the list wouldn't be under way. It
  // may then neither drop C3 nor bring back C2.
  server.awaitCall(subscribed);
  subscribe(ann, uriOf("C3"));
  ann.seesIn("localChannel", R"({"uri":"$"})", uriOf("C3"));
  ann.say(R"({"channelUnsubscribe":{"channelUri":"$"}})", uriOf("C2"));
  ann.seesRemoved("localChannel", R"({"uri":"$"})", uriOf("C2"));

  server.release();
  ann.seesIn("localChannel", R"({"uri":"$"})", uriOf("Last"));
  EXPECT_THAT(channels(), UnorderedElementsAre(news, uriOf("C3"), uriOf("Last")));
}

TEST_F(ChannelResync, APostAndAChannelThatWereOnTheirWayAtAKillHaveFailed) {
  beginWithChannel({ann});
  // The post and the creation both match this pattern, so two hanging answers leave both
  // unfinished.
  server.script("POST /kmxchannels/channels/*", {.raw = "", .then = server::HttpServer::Then::Hang},
                2);
  ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                {"channelUri":"$","content":"hello"}]}})",
          news);
  ann.say(R"({"channelCreate":{"displayName":"Views","chatEnabled":true,"commentsEnabled":true,
                "showMap":false,"searchable":true,"isPrivate":false,"categoryId":"1",
                "location":{"country":"CA"}}})");
  const std::string uri = ann.seesIn("channel", R"({"status":"Pending"})")["uri"];
  // Killed any earlier, the phone might not have sent both.
  server.awaitCall("POST /kmxchannels/channels/*", 2);
  ann.kill(), ann.forget();
  ann.start();

  ann.seesIn("channel", R"({"uri":"$"})", news);  // the resync spares it
  const auto posts = ann.list("pendingPost");
  ASSERT_THAT(posts, SizeIs(1));
  EXPECT_TRUE(posts[0].matches(R"({"content":"hello","failureReason":"NetworkFailure"})"));
  EXPECT_TRUE(ann.element("channel", fill(R"({"uri":"$"})", uri))
                  .matches(R"({"status":"Failed","mostRecentError":"NetworkFailure"})"));
  // The calls weren't forgotten at the kill, so two in all means that neither request was sent
  // again.
  EXPECT_THAT(server.calls("POST /kmxchannels/channels/*"), SizeIs(2));

  ann.say(R"({"channelRemoveOwned":{"channelUri":"$"}})", uri);
  EXPECT_THAT(channels(), ElementsAre(news));
}

}  // namespace
}  // namespace testing_support
