/*
 * Plays the reader of a channel, mostly on the phone bob, while the test changes the service
 * directly, pushes to the phone or lets ann act as the owner. The tests follow him from searching
 * and subscribing to paging, reading, notifications, featured and recommended channels, and a
 * redirect to another host. Much of it is about what the phone stores: which posts are kept, when
 * they go, and that nothing remains once no subscription or list needs it. Settings are made
 * before the phone starts, and calls are held so that pushes can overtake an answer.
 */
#include "testing/channel_story.h"

// What the reader of a channel does.
namespace testing_support {
namespace {

struct ChannelReader : ChannelStory {
  // The contents are the numbers from 1 to count, the highest being the newest. Another call
  // starts at 1 again, so equal contents can be different posts.
  void addPosts(int count, const std::string& channelId = "C1") {
    for (int i = 1; i <= count; ++i) service()->addPost(channelId, fill(R"({"content":"$"})", i));
  }
  // The value goes in without quotes, as a JSON true or false, and the request is for news on
  // bob's phone.
  void set(const char* request, const char* key, bool value) {
    bob.say(R"({"$":{"channelUri":"$","$":$}})", request, news, key, value);
  }
  // The push carries the channel's details as they are at this moment, so the channel must have
  // been added before. What changes at the service later isn't in it.
  void recommend(const std::string& channelId, bool autoSubscribe = false) {
    service()->push(bob.ecoId, "ChannelRecommendation",
                    fill(R"({"autoSubscribe":$,"channel":$})", autoSubscribe,
                         Raw{service()->details(channelId)}));
  }
};

TEST_F(ChannelReader, SearchesSubscribesAndLeaves) {
  // The picture is put into the store first, since the channel is added with its address.
  const auto avatar = server.use<server::ChannelFiles>()->add("avatar");
  service()->add(ann.ecoId, fill(R"({"displayName":"Tea & News","avatarUrl":"$"})", avatar));
  service()->add(ann.ecoId, R"({"displayName":"Coffee"})");
  addPosts(2);
  bob.options.settings.core["logThreshold"] = "8";
  begin({bob});
  // The query has spaces and an &, which must be escaped to reach the service whole. Of the two
  // channels just "Tea & News" matches.
  bob.say(
      R"({"requestListAdd":{"type":"channelSearchQuery","elements":[{"searchId":"s","query":"a & New"}]}})");
  EXPECT_THAT(each("uri", page(bob, "searchedChannel", "s")), ElementsAre(news));
  bob.seesIn("channel", R"({"uri":"$","status":"Remote"})", news);
  EXPECT_THAT(each("query", bob.list("channelSearchQuery")), ElementsAre("a & New"));
  // Neither form of the query may be in the log: "%20New" would come from the escaped address, "&
  // New" from the plain text. The name "Tea & News" would match as well.
  EXPECT_THAT(bob.log(), testing::Not(testing::ContainsRegex("(%20|& )New")));
  EXPECT_THAT(each("content", page(bob, "channelPost", news)), ElementsAre("2", "1"));
  // C2 wasn't found by the search; a channel can be asked for by its uri alone.
  EXPECT_EQ(bob.element("channel", fill(R"({"uri":"$"})", uriOf("C2")))["displayName"], "Coffee");
  // Looking at channels and their posts without subscribing leaves nothing stored.
  expectNothingLeft(bob);

  subscribe(bob, news);
  // The owner's uri is kept because his profile comes with the subscription and has to leave with
  // it further down.
  const std::string owner =
      bob.seesIn("channel", R"({"status":"Created","isSubscriber":true})")["ownerUri"];
  bob.seesIn("user", R"({"uri":"$"})", owner);
  bob.seesIn("localChannel", R"({"uri":"$"})", news);
  bob.seesGlobal("hasNewChannelUpdate", "true");
  EXPECT_THAT(each("content", bob.list("recentChannelPosts")), ElementsAre("2", "1"));
  EXPECT_EQ(server.awaitCall("PUT /kmxchannels/*").body,
            R"({"devices":[{"pin":"2b000002"}],"joinMethod":"search"})");
  EXPECT_EQ(
      contentsOf(
          bob.sees(
                 R"({"listChange":{"type":"channel","elements":[{"imagePath":"*"}]}})")["elements"]
              .at(0)["imagePath"]),
      "avatar");
  subscribe(bob, news);
  bob.sees(R"({"channelSubscribeError":{"channelUri":"$","error":"AlreadySubscribed"}})", news);

  // While the answer to the unsubscribe is held, the list of subscriptions is changing, and a
  // subscription to another channel is refused too.
  server.hold("DELETE /kmxchannels/*");
  bob.say(R"({"channelUnsubscribe":{"channelUri":"$"}})", news);
  subscribe(bob, uriOf("C2"));
  bob.sees(R"({"channelSubscribeError":{"error":"ChannelListChanging"}})");
  // The call is awaited before the release, so that the hold has surely caught it.
  server.awaitCall("DELETE /kmxchannels/*"), server.release();
  bob.seesRemoved("user", R"({"uri":"$"})", owner);
  bob.seesRemoved("localChannel", R"({"uri":"$"})", news);
  bob.seesGlobal("hasNewChannelUpdate", "false");
  expectNothingLeft(bob);
}

// The phone keeps the newest three posts of a channel. Older ones can be paged through but aren't
// added to those.
TEST_F(ChannelReader, PagesThroughPostsOfWhichTheNewestAreKept) {
  bob.options.settings.core["channels.maxCachedPosts"] = "3";
  beginWithChannel({bob});
  addPosts(5);
  const auto kept = [&] { return each("content", bob.list("recentChannelPosts")); };
  const auto newest = page(bob, "channelPost", news);
  EXPECT_THAT(each("content", newest), ElementsAre("5", "4", "3"));
  bob.seesIn("channel", R"({"hasNewPost":true})");

  // The maxId is inclusive: the page from "3" downwards starts with "3" again.
  const auto older = page(bob, "channelPost", news, fill(R"(,"maxId":"$")", newest[2]["id"]));
  EXPECT_THAT(each("content", older), ElementsAre("3", "2", "1"));
  EXPECT_THAT(kept(), ElementsAre("5", "4", "3"));
  // With a minId the page runs upwards from that post, oldest first: from "2" with a limit of 2
  // come "2" and "3".
  EXPECT_THAT(each("content", page(bob, "channelPost", news,
                                   fill(R"(,"minId":"$","limit":2)", older[1]["id"]))),
              ElementsAre("2", "3"));
  // Post "1" isn't among the three that are kept, yet it can be had by its id.
  EXPECT_EQ(
      bob.element("post", fill(R"({"channelUri":"$","id":"$"})", news, older[2]["id"]))["content"],
      "1");
  EXPECT_THAT(bob.elements("post", fill(R"({"channelUri":"$","id":"1 gone"})", news)), IsEmpty());

  // Only the whole newest page shows that a post has gone.
  service()->channels.at("C1").posts.pop_back();
  // The service now has "4" as its newest, but a page of two is shorter than what is kept, so the
  // missing "5" is no proof yet and stays.
  page(bob, "channelPost", news, R"(,"limit":2)");
  EXPECT_THAT(kept(), ElementsAre("5", "4", "3"));
  page(bob, "channelPost", news);
  bob.seesRemoved("post", R"({"id":"$"})", newest[0]["id"]);
  EXPECT_THAT(kept(), ElementsAre("4", "3", "2"));

  // Without the service there are still the stored ones.
  bob.forget();
  // The script holds for one call: the stored posts are shown first, and the error still tells
  // that the page is incomplete.
  server.script("GET /kmxchannels/*/feeds", {.status = 500});
  bob.say(R"({"requestSparseElements":{"type":"channelPost","id":"$"}})", news);
  bob.seesIn("channelPost", R"({"content":"4"})");
  bob.sees(R"({"sparseElements":{"temporaryError":"GeneralFailure"}})");
}

// A page is asked for, and before its answer arrives one post is deleted, one edited and one
// added. The late answer must neither bring back the deleted post, nor the old text, nor drop the
// new post.
TEST_F(ChannelReader, APageThatWasUnderWayUndoesNothing) {
  constexpr auto feeds = "GET /kmxchannels/channels/C1/feeds";
  beginWithChannel({ann, bob});
  const auto gone = post("gone"), edited = post("edted");
  bob.seesIn("channelPost", R"({"content":"edted"})");
  // Earlier calls for feeds are forgotten, so that the wait below finds the held one.
  server.forget(), server.hold(feeds);
  bob.say(R"({"requestSparseElements":{"type":"channelPost","id":"$","cookie":"held"}})", news);
  server.awaitCall(feeds);
  ann.say(R"({"requestChannelPostDelete":{"channelUri":"$","postId":"$"}})", news, gone);
  bob.seesRemoved("recentChannelPosts", R"({"id":"$"})", gone);
  ann.say(R"({"requestChannelPostUpdate":{"channelUri":"$","postId":"$","content":"edited"}})",
          news, edited);
  bob.seesIn("channelPost", R"({"content":"edited"})");
  post("new");
  bob.seesIn("channelPost", R"({"content":"new"})");

  server.release();
  // The cookie tells this answer from the others; after it the list must be as the pushes left it.
  bob.sees(R"({"sparseElements":{"cookie":"held"}})");
  EXPECT_THAT(each("content", bob.list("recentChannelPosts")), ElementsAre("new", "edited"));
}

// The other side of the rule above: a post changed during the request isn't to be overwritten, but
// it may not be left out of the page either.
TEST_F(ChannelReader, AnOldPostThatChangesWhileItsPageIsUnderWayIsOnThatPage) {
  constexpr auto feeds = "GET /kmxchannels/channels/C1/feeds";
  bob.options.settings.core["channels.maxCachedPosts"] = "2";
  beginWithChannel({bob});
  addPosts(3);
  // Two posts are kept, so the newest page is "3", "2". The page from "2" downwards is "2", "1",
  // and its second entry is the oldest post, outside the ones that are kept.
  const auto older = fill(R"("maxId":"$")", page(bob, "channelPost", news).at(1)["id"]);
  const std::string oldest = page(bob, "channelPost", news, ',' + older).at(1)["id"];
  bob.forget(), server.forget(), server.hold(feeds);
  bob.say(R"({"requestSparseElements":{"type":"channelPost","id":"$",$}})", news, Raw{older});
  server.awaitCall(feeds);
  bob.say(R"({"channelMarkPostAsHyped":{"channelUri":"$","postId":"$","hype":true}})", news,
          oldest);
  bob.seesIn("post", R"({"id":"$","hyped":true})", oldest);
  server.release();
  bob.seesIn("channelPost", R"({"id":"$","content":"1"})", oldest);
}

TEST_F(ChannelReader, PushesMayWriteItsIdOtherwiseAndComeInAnotherOrder) {
  beginWithChannel({bob});
  // The id is written c1 here and C1 elsewhere, and both mean the same channel. The time 1 is
  // older than what the phone has, so the name "Old" is not taken.
  service()->push(bob.ecoId, "Channel", R"({"id":"c1","displayName":"Old","lastModifiedTime":1})");
  // The post's channelId is in lower case too, and the post must still be shown under the uri of
  // news.
  service()->push(bob.ecoId, "Feed",
                  R"({"channelId":"c1","id":"p","timePosted":5,"content":"hello"})");
  bob.seesIn("channelPost", R"({"channelUri":"$","content":"hello"})", news);
  bob.seesIn("channel", R"({"uri":"$","hasNewPost":true})", news);
  // Asked after the later push was seen, so the old name had its chance to do harm.
  EXPECT_EQ(bob.element("channel", fill(R"({"uri":"$"})", news))["displayName"], "News");
}

// Its owner names the address, which may be anybody's.
TEST_F(ChannelReader, AnAvatarThatChangesAllTheTimeIsFetchedWhenItIsAskedFor) {
  beginWithChannel({bob});
  server.script("GET /avatars/*", server::Reply{.body = "image"}, server.always);
  const auto nth = [&](int i) { return server.url(fill("/avatars/$", i)); };
  for (int i = 1; i <= 8; ++i) {
    // The avatarUrl is itself JSON inside a JSON string. Its quotes are escaped by hand here, and
    // Raw keeps them from being escaped twice.
    const auto avatar =
        fill(R"({\"fullRes\":{\"x\":64,\"y\":64},\"url\":\"$\",\"altRes\":[]})", Raw{nth(i)});
    service()->push(bob.ecoId, "Channel", fill(R"({"id":"C1","avatarUrl":"$"})", Raw{avatar}));
  }
  // The name is pushed last, so seeing it means that the eight avatars before it have been
  // handled.
  service()->push(bob.ecoId, "Channel", R"({"id":"C1","displayName":"New"})");
  bob.seesIn("channel", R"({"displayName":"New"})");
  // Asking for the channel has the current avatar, number 8, fetched, even though the phone has
  // stopped following the changes by then.
  bob.element("channel", fill(R"({"uri":"$"})", news));
  server.awaitCall("GET /avatars/8"), server.awaitCall("GET /avatars/*", 6);
  // Eight changes lead to six downloads in all, the one that was asked for included.
  EXPECT_THAT(server.calls("GET /avatars/*"), SizeIs(6));
}

TEST_F(ChannelReader, HypesAndReadsPostsAndSeesTheirCounts) {
  beginWithChannel({ann, bob, cat});
  const auto first = post("first"), second = post("second");
  bob.seesIn("channelPost", R"({"id":"$"})", second);
  constexpr auto hype = R"({"channelMarkPostAsHyped":{"channelUri":"$","postId":"$","hype":$}})";
  bob.say(hype, news, first, true);
  bob.seesIn("channelPost", R"({"id":"$","hyped":true,"likeCount":"1"})", first);
  bob.say(R"({"channelMarkPostsAsRead":{"channelUri":"$","ids":["$","$"]}})", news, first, second);
  bob.seesIn("post", R"({"id":"$","isRead":true,"readCount":"1"})", second);

  // The owner's phone isn't told of each like; she asks for fresh counts, for several posts in one
  // request.
  ann.say(R"({"channelRefreshStatsForPosts":{"ids":[{"channelUri":"$","postId":"$"},
                                                    {"channelUri":"$","postId":"$"}]}})",
          news, first, news, second);
  ann.seesIn("post", R"({"id":"$","likeCount":"1","readCount":"1"})", first);
  // The newest post comes first, so "0" is for the second post and "1" for the first.
  EXPECT_THAT(each("likeCount", ann.list("recentChannelPosts")), ElementsAre("0", "1"));
  cat.say(hype, news, first, true);
  // Bob's like is counted at the service already, so cat sees 2 and not just her own.
  cat.seesIn("post", R"({"id":"$","hyped":true,"likeCount":"2"})", first);
  // A fetched page brings the new count of 2 but must keep bob's own marks, hyped and read.
  const auto again = page(bob, "channelPost", news).at(1);
  EXPECT_TRUE(again.matches(R"({"hyped":true,"isRead":true,"likeCount":"2"})")) << again;
  bob.say(hype, news, first, false);
  bob.seesIn("post", R"({"id":"$","hyped":false,"likeCount":"1"})", first);

  bob.say(R"({"channelMarkAsRead":{"channelUri":"$"}})", news);
  // Marking the channel as read clears its own flag. The global flag depends on the posts that are
  // still new, so it stays true until both have been cleared one by one.
  bob.sees(R"({"listChange":{"type":"channel","elements":[{"hasNewPost":false}]}})");
  bob.say(R"({"clearRecentChannelPostsNewFlag":{"id":"$"}})", first);
  EXPECT_EQ(bob.global("hasNewChannelUpdate"), "true");
  bob.say(R"({"clearRecentChannelPostsNewFlag":{"id":"$"}})", second);
  bob.seesGlobal("hasNewChannelUpdate", "false");
  bob.seesIn("channelPost", R"({"id":"$","isNew":false})", second);
}

TEST_F(ChannelReader, PostsOfAFavouriteAreCountedInOneNotification) {
  beginWithChannel({ann, bob});
  // The channel isn't a favourite yet, so this post is shown without a notification.
  bob.seesIn("channelPost", R"({"id":"$"})", post("unnoticed"));
  EXPECT_THAT(bob.list("channelNotification"), IsEmpty());
  set("channelFavourite", "isFavourite", true);
  bob.seesIn("channel", R"({"isFavourite":true})");
  // Two posts raise the count of one notification instead of making two.
  post("one"), post("two");
  const std::string id = bob.seesIn("channelNotification", R"({"count":"2","read":false})")["id"];
  bob.seesGlobal("hasNewChannelNotification", "true");

  bob.say(R"({"channelMarkNotificationAsReadById":{"id":"$"}})", id);
  bob.seesIn("channelNotification", R"({"id":"$","read":true})", id);
  bob.seesGlobal("hasNewChannelNotification", "false");
  set("channelNotificationsEnabled", "enabled", false);
  bob.seesIn("channel", R"({"notificationsEnabled":false})");
  // The post is awaited before the count is read; otherwise a count of 2 could just mean that the
  // post hadn't come yet.
  bob.seesIn("channelPost", R"({"id":"$"})", post("three"));
  EXPECT_EQ(bob.element("channelNotification", fill(R"({"id":"$"})", id))["count"], "2");

  bob.say(R"({"channelClearNotifications":{"channelUri":"$","type":"Channel"}})", news);
  bob.seesRemoved("channelNotification", R"({"id":"$"})", id);
}

// Hiding takes the channel's posts out of the recent ones and the global flag, but they still
// arrive and can be read in the channel.
TEST_F(ChannelReader, HiddenUpdatesStayOutOfTheRecentPosts) {
  beginWithChannel({ann, bob});
  const auto first = post("first");
  bob.seesGlobal("hasNewChannelUpdate", "true");
  set("channelHideUpdate", "hideUpdate", true);
  bob.seesRemoved("recentChannelPosts", R"({"id":"$"})", first);
  bob.seesGlobal("hasNewChannelUpdate", "false");

  const auto second = post("second");
  bob.seesIn("channelPost", R"({"id":"$","isNew":false})", second);
  EXPECT_THAT(bob.list("recentChannelPosts"), IsEmpty());
  // The single addition is the one of the first post. This is counted before the updates are
  // unhidden, as that adds the second post.
  EXPECT_THAT(bob.shown(R"({"listAdd":{"type":"recentChannelPosts"}})"), SizeIs(1));
  set("channelHideUpdate", "hideUpdate", false);
  bob.seesIn("recentChannelPosts", R"({"id":"$"})", second);
}

TEST_F(ChannelReader, FeaturedChannelsAreFetchedOnceAndOutliveASubscription) {
  // The three become C1, C2 and C3. C3 is blocked in CA and must be missing from the list.
  for (const char* members : {R"({"promotedType":"News"})", "{}", R"({"blockedCountries":"CA"})"}) {
    const auto id = service()->add(ann.ecoId, members);
    service()->featured.push_back(id);
  }
  addPosts(2);
  begin({bob});
  // The first fetch fails and gives an empty list. That isn't stored as the result, so the next
  // request fetches again.
  server.script("GET /kmxchannels/featuredChannels/*", {.status = 500});
  EXPECT_THAT(bob.list("featuredChannel"), IsEmpty());
  const auto featured = [&] { return each("uri", bob.list("featuredChannel")); };
  EXPECT_THAT(featured(), ElementsAre(news, uriOf("C2")));
  const auto latest = bob.seesIn("featuredPost", R"({"channelUri":"$"})", news);
  EXPECT_EQ(bob.element("featuredPost", latest)["content"], "2");
  // A featured post of a channel he hasn't subscribed to doesn't belong to his recent ones.
  EXPECT_THAT(bob.list("recentChannelPosts"), IsEmpty());

  subscribe(bob, news, "featuredChannel");
  bob.seesGlobal("hasNewChannelUpdate", "true");
  // Once he is subscribed, the channel moves behind the ones he doesn't have yet.
  EXPECT_THAT(featured(), ElementsAre(uriOf("C2"), news));
  bob.say(R"({"channelUnsubscribe":{"channelUri":"$"}})", news);
  bob.seesGlobal("hasNewChannelUpdate", "false");
  // The post is still needed for the featured list, so unsubscribing leaves it.
  EXPECT_THAT(bob.list("featuredPost"), SizeIs(1));
  // The failed fetch and the good one: every later list was answered from what is stored.
  EXPECT_THAT(server.calls("GET /kmxchannels/featuredChannels/*"), SizeIs(2));

  service()->featured.clear();
  bob.restart();
  // Waits for the second call, the one that the restarted phone makes, before forgetting what was
  // shown.
  server.awaitCall("GET /kmxchannels/subscribers/*", 2);
  bob.forget();
  bob.say(R"({"refreshFeatured":{}})");
  bob.sees(R"({"listAll":{"type":"featuredPost"}})");
  expectNothingLeft(bob);
}

TEST_F(ChannelReader, APostThatWasDeletedWhileHeWasAwayIsGoneWhenHeComesBack) {
  bob.options.settings.core["channels.maxCachedPosts"] = "3";
  beginWithChannel({bob});
  addPosts(3);
  service()->featured = {"C1"};  // so that its posts stay
  bob.list("featuredChannel");
  const auto posts = each("id", page(bob, "channelPost", news));
  bob.say(R"({"channelUnsubscribe":{"channelUri":"$"}})", news);
  bob.seesGlobal("hasNewChannelUpdate", "false");

  // Takes away "3", the newest, and the next line adds a new "1" and "2". The service then has
  // "1", "2", "1", "2".
  service()->channels.at("C1").posts.pop_back();
  addPosts(2);
  subscribe(bob, news);
  bob.seesRemoved("post", R"({"id":"$"})", posts.at(0));
  // The newest three of these four, so the last "2" is the old one, which was kept while he was
  // away.
  EXPECT_THAT(each("content", bob.list("recentChannelPosts")), ElementsAre("2", "1", "2"));
  const auto removed = bob.shown(R"({"listRemove":{"type":"post"}})");  // the oldest is there yet
  // Asserted, not expected, because the next line reads the first element.
  ASSERT_THAT(removed, SizeIs(1));
  EXPECT_THAT(each("id", removed[0]["elements"].items()), ElementsAre(posts[0]));

  // Nor is one new that goes before he has seen it.
  addPosts(1), page(bob, "channelPost", news);
  service()->channels.at("C1").posts.clear();
  page(bob, "channelPost", news);
  bob.seesGlobal("hasNewChannelUpdate", "false");
}

TEST_F(ChannelReader, TheFeaturedListBringsAPostThatWasMissedAndLosesARestrictedChannel) {
  bob.options.settings.core["channels.featured.maxCachedSize"] = "1";
  beginWithChannel({bob});
  const auto other = service()->add(ann.ecoId);
  service()->featured = {"C1", other};
  // The post is added without his phone being told; the fetch of the featured list is what brings
  // it.
  addPosts(1);
  // Two channels are featured, but the setting allows one to be kept.
  EXPECT_THAT(each("uri", bob.list("featuredChannel")), ElementsAre(news));
  bob.seesIn("recentChannelPosts", R"({"content":"1","isNew":true})");
  bob.seesIn("channel", R"({"uri":"$","hasNewPost":true})", news);

  // A block for his country ends the subscription as well as the featured entry.
  service()->push(bob.ecoId, "Channel", R"({"id":"C1","blockedCountries":"CA"})");
  bob.seesRemoved("localChannel", R"({"uri":"$"})", news);
  EXPECT_THAT(bob.list("featuredChannel"), IsEmpty());
  expectNothingLeft(bob);
}

TEST_F(ChannelReader, RecommendationsAreTakenIgnoredOrForced) {
  for (int i = 0; i < 3; ++i) service()->add(ann.ecoId);
  begin({bob});
  recommend("C1"), recommend("C2");
  bob.seesIn("recommendedChannel", R"({"uri":"$"})", uriOf("C2"));
  // Changed after the push, so "newer" can't come from the recommendation itself; it has to be
  // fetched when the list is shown.
  service()->change("C1", R"({"description":"newer"})");
  EXPECT_THAT(bob.list("recommendedChannel"), SizeIs(2));
  bob.seesIn("channel", R"({"uri":"$","status":"Remote","description":"newer"})", news);

  subscribe(bob, news);
  bob.seesRemoved("recommendedChannel", R"({"uri":"$"})", news);
  // Ignoring it removes the channel altogether, since nothing else refers to C2.
  bob.say(R"({"channelIgnoreRecommended":{"channelUri":"$"}})", uriOf("C2"));
  bob.seesRemoved("channel", R"({"uri":"$"})", uriOf("C2"));
  EXPECT_THAT(bob.list("recommendedChannel"), IsEmpty());

  // With autoSubscribe he is subscribed without being asked, and the channel is marked as new
  // until he acknowledges it.
  recommend("C3", true);
  bob.seesIn("channel", R"({"uri":"$","isSubscriber":true,"isNewPushedChannel":true})",
             uriOf("C3"));
  bob.say(R"({"channelMarkAsAcknowledged":{"channelUri":"$"}})", uriOf("C3"));
  bob.seesIn("channel", R"({"uri":"$","isNewPushedChannel":false})", uriOf("C3"));
  // C2 has no row left, while the two subscribed channels have one each.
  EXPECT_THAT(bob.sql("select ExternalId from ChannelData order by 1"), ElementsAre("C1", "C3"));
}

TEST_F(ChannelReader, StaysForAWhileWithTheHostThatTheServiceMovesHimTo) {
  beginWithChannel({bob});
  const auto redirect = [&](const char* path) {
    auto moved = server.url(path);
    moved.replace(moved.find("127.0.0.1"), 9, "localhost");
    server.script("GET /kmxchannels/*/feeds", {.status = 302, .headers = {"Location: " + moved}});
  };
  // This redirect leads to a real page of posts, so the phone may take over the new host.
  const auto move = [&] {
    redirect("/kmxchannels/channels/C1/feeds?limit=1");
    page(bob, "channelPost", news);
  };
  // Fetches a page each time it is called and looks at the Host of the last call, so it adds a
  // request of its own.
  const auto isMoved = [&] {
    page(bob, "channelPost", news);
    const auto calls = server.calls("GET /kmxchannels/*/feeds");
    return calls.back().headers.get("Host").starts_with("localhost:");
  };
  // A redirect that ends at something other than posts, be it HTML or an error, must not move him.
  // In this loop page is the reply and hides the fixture's page(), hence the request written out
  // below.
  for (const server::Reply& page : {server::Reply{.body = "\r\n<html>We are back soon</html>"},
                                    server::Reply{.status = 503, .body = "no healthy upstream"}}) {
    server.script("GET /closed", page);
    redirect("/closed");
    bob.say(R"({"requestSparseElements":{"type":"channelPost","id":"$"}})", news);
    bob.sees(R"({"sparseElements":{"temporaryError":"GeneralFailure"}})");
    EXPECT_FALSE(isMoved()) << page.body;
  }

  move();
  // Asked twice, since the host must last beyond the first request after the move.
  EXPECT_TRUE(isMoved() && isMoved());

  bob.options.settings.core["channels.minUrlPrefixExpiryTime"] = "1";
  // The expiry time is set while no start lies ahead of it but the next one, so the phone has to
  // be stopped and started to use it.
  bob.stop(), server.forget();
  bob.start();
  server.awaitCall("GET /kmxchannels/subscribers/*");
  move();
  // Each try makes a new request, and once the time has run out one of them goes to the first host
  // again.
  eventually("the way back", [&] { return !isMoved(); });
}

}  // namespace
}  // namespace testing_support
