/*
 * Plays the owner of a channel: the phone ann sends JSON requests, a scripted server answers,
 * refuses or holds them, and each test waits for what the phones then show. The fixture builds the
 * requests that create and change a channel and looks at the avatar files a phone keeps. The tests
 * run from creation through edits and posts to removal. Where the order of events matters, a call
 * is held, awaited, overtaken by something else and then released, so a hold or script has to be
 * in place before the request it is meant for.
 */
#include "testing/channel_story.h"

// What the owner of a channel does.
namespace testing_support {
namespace {

struct ChannelOwner : ChannelStory {
  // The text in more is put in raw behind the last member, so it must bring its own leading comma,
  // as in ',' + image(path). Left empty, it makes a channel without an avatar.
  void create(const std::string& more = {}) {
    ann.say(R"({"channelCreate":{"displayName":"News","chatEnabled":true,"commentsEnabled":true,
                  "showMap":false,"searchable":true,"isPrivate":false,"categoryId":"1",
                  "location":{"country":"CA","latitude":"43.5","longitude":"-80"}$}})",
            Raw{more});
  }
  // Here members stands behind a comma that the template already has, so it starts without one,
  // unlike the argument of create().
  void change(const std::string& members) {
    ann.say(R"({"requestListChange":{"type":"channel","elements":[{"uri":"$",$}]}})", news,
            Raw{members});
  }
  // Gives a bare member without braces or comma, so that it fits create(), change() and the
  // requests for posts alike.
  static std::string image(const std::filesystem::path& path) {
    return fill(R"("imagePath":"$")", path);
  }
  // The bytes of the avatar, once the screen has been shown a file with them.
  static void seesAvatar(Phone& phone, const std::string& bytes) {
    for (std::string shown; shown != bytes;) {
      const std::string url = phone.seesIn("channel", R"({"imagePath":"*"})")["imagePath"];
      shown.clear();
      if (url.find("/channels/1/image") != url.npos) yul::string::readFile(url.substr(7), shown);
    }
  }
  // Counts the entries in the folder of the phone's first channel. The iterator throws if there is
  // no such folder, so a result of 0 means a folder that exists and is empty.
  std::size_t filesOf(Phone& phone) {
    const std::filesystem::directory_iterator folder(phone.home() / "kmxcore/channels/1");
    return std::distance(std::filesystem::begin(folder), {});
  }
};

TEST_F(ChannelOwner, CreatesAChannelWithAnAvatar) {
  begin({ann});
  create(',' + image(picture(ann, "avatar")));
  // Until the service has given an id, the channel goes by a local one. The answer replaces it:
  // the pending uri leaves localChannel and news comes in.
  constexpr auto pending = "kmxpim://channel/id/1";
  ann.seesIn("channel", R"({"uri":"$","status":"Pending","isOwner":true})", pending);
  ann.seesRemoved("localChannel", R"({"uri":"$"})", pending);
  ann.seesIn("channel", R"({"uri":"$","status":"Created","categoryId":"1"})", news);
  ann.seesIn("localChannel", R"({"uri":"$"})", news);
  // The request had categoryId and latitude as strings, "1" and "43.5"; the service gets them as
  // the numbers 1 and 43.5.
  EXPECT_TRUE(Json(server.awaitCall("POST /kmxchannels/channels/").body)
                  .matches(R"({"mainCategory":1,"private":false,"locationLatitude":43.5,
                               "location":{"country":"CA"}})"));

  seesAvatar(ann, "avatar");
  EXPECT_EQ(server.awaitCall("POST /channelfiles/*").query["filetype"], "13");
  // The owner's phone has the picture already, so its copy comes from the local file and not from
  // a download.
  EXPECT_THAT(server.calls("GET /channelfiles/*"), IsEmpty());
  EXPECT_EQ(filesOf(ann), 1u);
}

// A failed channel isn't dropped by itself. It keeps its pending uri and its error, also when it
// is asked for again, until the owner removes it.
TEST_F(ChannelOwner, AChannelThatTheServiceRefusesIsFailedUntilItIsRemoved) {
  begin({ann});
  // The status is 201, but the body has nothing beyond an id, and that counts as a failure too.
  server.script("POST /kmxchannels/channels/", server::jsonReply(R"({"id":"C9"})", 201));
  create(R"(,"imagePath":"/no/such/file")");
  // The picture's error is shown first and doesn't stop the creation; the failure of the channel
  // itself comes after it.
  ann.seesIn("channel", R"({"mostRecentError":"ImageInvalidPath"})");
  const std::string uri =
      ann.seesIn("channel", R"({"status":"Failed","mostRecentError":"NetworkFailure"})")["uri"];
  EXPECT_EQ(ann.element("channel", fill(R"({"uri":"$"})", uri))["status"], "Failed");

  ann.say(R"({"channelRemoveOwned":{"channelUri":"$"}})", uri);
  ann.seesRemoved("localChannel", R"({"uri":"$"})", uri);
  expectNothingLeft(ann);
}

// The push and the answer both tell of C1. The creation is held so that the push comes first, and
// the late answer must then join the pending channel with the one that is there, not add a second.
TEST_F(ChannelOwner, AChannelThatWasPushedBeforeItsAnswerCameIsThereOnce) {
  begin({ann});
  server.hold("POST /kmxchannels/channels/");
  create(',' + image(picture(ann, "avatar")));
  server.awaitCall("POST /kmxchannels/channels/");
  service()->push(ann.ecoId, "Channel",
                  R"({"notificationType":"created","id":"C1","location":{}})");
  ann.seesIn("localChannel", R"({"uri":"$"})", news);
  server.release();
  // The pending entry goes when the answer ties it to C1. The avatar was given to the pending
  // channel and must still arrive at the real one.
  ann.seesRemoved("localChannel", R"({"uri":"kmxpim://channel/id/1"})");
  ann.seesIn("channel", R"({"uri":"$","images":"*"})", news);
  EXPECT_THAT(each("uri", ann.list("localChannel")), ElementsAre(news));
}

TEST_F(ChannelOwner, AChannelThatWasMadeElsewhereComesWithTheOwnersProfile) {
  begin({ann});
  // Waits until the phone has found that she owns no channel, so that the one added next can be
  // known to it from the push alone.
  ann.awaitLog("Channel Owner doesn't exist");
  // The push holds just the type and the id. The name that is seen below has to be fetched from
  // the service.
  service()->push(ann.ecoId, "Channel",
                  fill(R"({"notificationType":"created","id":"$"})", service()->add(ann.ecoId)));
  ann.seesIn("channel", R"({"uri":"$","isOwner":true,"displayName":"News"})", news);
  ann.say(R"({"requestAllLocalChannels":{"cookie":"all"}})");
  ann.sees(R"({"listElements":{"type":"channel","cookie":"all"}})");
  ann.seesIn("channel", R"({"uri":"$"})", news);
}

TEST_F(ChannelOwner, EditsSettingsHoursAndAvatarAndReadersSeeIt) {
  beginWithChannel({ann, bob});
  change(R"("displayName":"Views","subCategoryId":"11","location":{"city":"Ottawa"},
      "officeHoursAlwaysAvailable":false,"officeHoursTimezone":"UTC",
      "officeHours":[{"dayOfWeek":3,"startTime":"09:00","endTime":"17:00","available":true}])");
  // The owner's phone shows her own edit and the reader's gets the same values through the
  // service.
  for (Phone* phone : {&ann, &bob}) {
    phone->seesIn("channel",
                  R"({"displayName":"Views","subCategoryId":"11","location":{"city":"Ottawa"},
        "officeHours":[{"dayOfWeek":3,"startTime":"09:00","endTime":"17:00","available":true}]})");
  }
  // Two rounds, so that the second has an avatar to replace. seesAvatar() passes over the first
  // one if it is shown again.
  for (const char* avatar : {"first", "the second"}) {
    change(image(picture(ann, avatar)));
    seesAvatar(ann, avatar), seesAvatar(bob, avatar);
  }
  // One file for each phone: a new avatar takes the place of the old one and leaves no file
  // behind.
  EXPECT_EQ(filesOf(ann) + filesOf(bob), 2u);

  // A download that fails is made again when the channel is asked for.
  server.script("GET /channelfiles/*", {.status = 500});
  change(image(picture(ann, "the third one")));
  bob.awaitLog("Error fetching image for channelId");
  // Asking for the element is what starts the second download. Without it bob would have no reason
  // to try again after the error in the log.
  bob.element("channel", fill(R"({"uri":"$"})", news));
  seesAvatar(ann, "the third one"), seesAvatar(bob, "the third one");

  // Hours that can't be spoil their whole element.
  server.forget();
  // The hours end at 09:00, before they start at 18:00. The name beside them is valid, but it must
  // not be sent either.
  change(R"("displayName":"No","officeHoursAlwaysAvailable":false,"officeHoursTimezone":"UTC",
      "officeHours":[{"dayOfWeek":3,"startTime":"18:00","endTime":"09:00","available":true}])");
  change(R"("officeHoursAlwaysAvailable":true)");
  // The body is compared as a whole, so a name left over from the refused element would show here.
  // Being available at all times is sent as an empty list of hours with no time zone.
  EXPECT_EQ(server.awaitCall("PUT /kmxchannels/*").body,
            R"({"officeHoursTimeZone":"","officeHours":[]})");
}

// The upload works and the PUT that should name the picture fails. The copy made for the edit has
// to go again, or the folder would keep a file that belongs to no avatar.
TEST_F(ChannelOwner, AnAvatarThatTheServiceDidntTakeIsNoneLater) {
  beginWithChannel({ann});
  server.script("PUT /kmxchannels/channels/C1", {.status = 500});
  change(image(picture(ann, "avatar")));
  ann.seesIn("channel", R"({"uri":"$","mostRecentError":"NetworkFailure"})", news);
  // The error may be shown before the file is removed, so the count waits for the phone to come to
  // rest.
  ann.settle();
  EXPECT_EQ(filesOf(ann), 0u);
}

// Edits of one channel go out one after the other. If both were under way at once, the service
// could take "First" last.
TEST_F(ChannelOwner, TheLastOfTwoEditsWins) {
  constexpr auto edit = "PUT /kmxchannels/channels/C1";
  beginWithChannel({ann});
  server.hold(edit);
  for (const char* name : {"First", "Second"}) change(fill(R"("displayName":"$")", name));
  // Settling gives a second PUT the time to show up, which makes the count of one below mean
  // something.
  server.awaitCall(edit), ann.settle();
  EXPECT_THAT(server.calls(edit), SizeIs(1));
  server.release();
  ann.seesIn("channel", R"({"displayName":"Second"})");
}

// An edit that waits behind another fails with it. Were each sent and timed out in turn, nine
// edits would need nine timeouts.
TEST_F(ChannelOwner, EditsBehindOneThatIsNeverAnsweredAreGivenUpToo) {
  beginWithChannel({ann});
  ann.options.settings.core["channels.responseTimeout"] = "1";
  // The setting is read when the phone starts, hence the restart before the calls are forgotten
  // and held.
  ann.restart();
  server.forget(), server.hold("PUT /kmxchannels/channels/C1");
  constexpr int edits = 9;
  for (int i = 0; i < edits; ++i) change(R"("displayName":"Views")");
  eventually("all errors", [&] {
    return ann.shown(R"({"listChange":{"type":"channel","elements":[{"mostRecentError":"*"}]}})")
               .size() == edits;
  });
  // Nine errors from fewer than five calls show that some edits were given up without being sent.
  EXPECT_LT(server.calls("PUT /kmxchannels/channels/C1").size(), 5u);
  server.release();
}

// The first edit has to upload a picture and the second is text alone, so the second could easily
// overtake it. Then "hello" would reach the service last and undo "hello!".
TEST_F(ChannelOwner, ALaterTextOfAPostWaitsForThePictureBeforeIt) {
  constexpr auto edit =
      R"({"requestChannelPostUpdate":{"channelUri":"$","postId":"$","content":"$"$}})";
  beginWithChannel({ann});
  const auto postId = post("helo");
  server.hold("POST /channelfiles/*");
  ann.say(edit, news, postId, "hello", Raw{',' + image(picture(ann, "photo"))});
  server.awaitCall("POST /channelfiles/*");
  ann.say(edit, news, postId, "hello!", Raw{""});
  // Time for the second edit to go wrong: if it didn't wait, it would be at the service before the
  // upload is released.
  ann.settle();
  server.release();
  // Both texts are seen in the order in which they were given, the first together with its
  // picture.
  ann.seesIn("post", R"({"content":"hello","images":"*"})");
  ann.seesIn("post", R"({"content":"hello!"})");
  EXPECT_EQ(service()->channels.at("C1").posts.back().members("content"), "hello!");
}

// The channel itself is created, as it has its real uri; just the picture is missing. The element
// must then have no imagePath, not one that leads to a picture nobody else can get.
TEST_F(ChannelOwner, APictureThatTheStoreRefusesIsNotTheChannelsAvatar) {
  begin({ann});
  server.script("POST /channelfiles/*", {.status = 500});
  create(',' + image(picture(ann, "avatar")));
  ann.seesIn("channel", R"({"uri":"$","mostRecentError":"NetworkFailure"})", news);
  EXPECT_FALSE(ann.element("channel", fill(R"({"uri":"$"})", news)).has("imagePath"));
}

// The path that was given belongs to the user. Cleaning up after the failure may touch the phone's
// own copy but not that file.
TEST_F(ChannelOwner, AFailedUploadLeavesTheUsersPictureAlone) {
  beginWithChannel({ann});
  server.script("POST /channelfiles/*", {.status = 500});
  const auto path = picture(ann, "avatar");
  change(image(path));
  ann.seesIn("channel", R"({"uri":"$","mostRecentError":"NetworkFailure"})", news);
  ann.settle();
  EXPECT_TRUE(std::filesystem::exists(path));
}

TEST_F(ChannelOwner, PostsTextsAndPictures) {
  beginWithChannel({ann, bob});
  post("hello", R"(,"title":"First")");
  // A post is pending under a local id, counted from 1, and leaves that list once it is published.
  ann.seesRemoved("pendingPost", R"({"id":"1"})");
  ann.seesIn("channelStats", R"({"postCount":"*"})");
  bob.seesIn("recentChannelPosts", R"({"title":"First","content":"hello","isNew":true})");

  // The & in the hash must be escaped in the address, or the query would be cut there and give "a"
  // instead of "a&b".
  const auto postId = post("look", ',' + image(picture(ann, "photo")) + R"(,"imageHash":"a&b",
      "cropRect":{"width":"640","height":"480","xOffset":"0","yOffset":"80"})");
  auto query = server.awaitCall("POST /channelfiles/*").query;
  // The crop becomes width x height + xOffset + yOffset, here 640x480+0+80. The filetype is 6 for
  // a post's picture, where an avatar has 13.
  EXPECT_EQ(query["filetype"] + ' ' + query["attrValue"] + ' ' + query["originalResMd5Hash_t"],
            "6 640x480+0+80 a&b");
  const std::string url = bob.seesIn("channelPost", R"({"content":"look"})")["images"].at(0)["url"];
  const auto key =
      fill(R"({"imageId":{"url":"$","postId":"$","channelUri":"$"}})", url, postId, news);
  // The first download fails, and the element then gives the address at the store instead of a
  // local file.
  server.script("GET /channelfiles/*", {.status = 500});
  EXPECT_EQ(bob.element("postImage", key)["url"], url);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(contentsOf(bob.element("postImage", key)["url"]), "photo");
  // Three times the picture was asked for, with two downloads: the one that failed and the one
  // that was kept. The last request is answered from the stored copy.
  EXPECT_THAT(server.calls("GET /channelfiles/*"), SizeIs(2));

  // The store's credential has expired.
  server.use<server::ChannelFiles>()->credential = "renewed";
  post("again", ',' + image(picture(ann, "photo")));
  // The credential is fetched once for the first upload and once more after the store has refused
  // the old one.
  EXPECT_THAT(server.calls("GET /kmxchannels/*/mediaStorageAttrs"), SizeIs(2));
}

// Removing a pending post takes it off the list but doesn't call back a request that has left. If
// the service publishes it all the same, it shows up as an ordinary post.
TEST_F(ChannelOwner, SeesAPostThatWasPublishedAlthoughHeRemovedItBefore) {
  constexpr auto feeds = "POST /kmxchannels/channels/C1/feeds/";
  beginWithChannel({ann});
  server.hold(feeds);
  ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                {"channelUri":"$","content":"oops"}]}})",
          news);
  server.awaitCall(feeds);
  ann.say(R"({"requestListRemove":{"type":"pendingPost","elements":[{"id":"1"}]}})");
  ann.seesRemoved("pendingPost", R"({"id":"1"})");
  server.release();
  ann.seesIn("channelPost", R"({"content":"oops"})");
}

TEST_F(ChannelOwner, HearsNothingOfAPostThatHeRemovedBeforeItFailed) {
  beginWithChannel({ann});
  // For a post that is still wanted this answer leads to a second upload, as
  // APostThatFailsStaysWithItsReason shows. Here the post is gone when the answer comes.
  server.script("POST /channelfiles/*", server::jsonReply(R"({"loginResults":{"result":1}})"));
  server.hold("POST /channelfiles/*");
  ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                {"channelUri":"$","content":"x",$}]}})",
          news, Raw{image(picture(ann, "photo"))});
  server.awaitCall("POST /channelfiles/*");
  ann.say(R"({"requestListRemove":{"type":"pendingPost","elements":[{"id":"1"}]}})");
  ann.seesRemoved("pendingPost", R"({"id":"1"})");
  server.release();
  // The log line is the sign that the answer was handled. Without this wait the two checks below
  // could pass too early.
  ann.awaitLog("Can't find pending post");
  EXPECT_THAT(ann.shown(R"({"listChange":{"type":"pendingPost"}})"), IsEmpty());
  EXPECT_THAT(server.calls("POST /channelfiles/*"), SizeIs(1));
}

// A featured channel stays known to the phone after its owner removes it, so its pending posts
// can't rely on the channel's own removal and have to go by themselves.
TEST_F(ChannelOwner, APostOnItsWayGoesWithTheChannelThoughThatIsFeatured) {
  constexpr auto feeds = "POST /kmxchannels/channels/C1/feeds/";
  beginWithChannel({ann});
  service()->featured = {"C1"};
  // Asking for the list makes the phone learn that C1 is featured; setting it at the service isn't
  // enough.
  ann.list("featuredChannel");
  server.hold(feeds);
  ann.say(R"({"requestListAdd":{"type":"pendingPost","elements":[
                {"channelUri":"$","content":"late"}]}})",
          news);
  server.awaitCall(feeds);
  ann.say(R"({"channelRemoveOwned":{"channelUri":"$"}})", news);
  ann.seesRemoved("pendingPost", R"({"id":"1"})");
  EXPECT_THAT(ann.list("pendingPost"), IsEmpty());
  server.release();
}

TEST_F(ChannelOwner, APostThatFailsStaysWithItsReason) {
  // The limit is inclusive: "123456" with its 6 bytes is too large, "12345" with 5 goes on to the
  // upload.
  ann.options.settings.core["channels.maxImageSize"] = "5";
  beginWithChannel({ann});
  // Each call leaves one more failed post, so the four calls below make the ids "1" to "4".
  const auto fails = [&](const std::filesystem::path& path, const char* reason) {
    ann.say(
        R"({"requestListAdd":{"type":"pendingPost","elements":[{"channelUri":"$","content":"x",$}]}})",
        news, Raw{image(path)});
    ann.seesIn("pendingPost", R"({"failureReason":"$"})", reason);
  };
  fails("/no/such/file", "ImageInvalidPath");
  fails(picture(ann, "123456"), "ImageTooLarge");
  // An answer without any attributes stops the post before the upload, so it adds nothing to the
  // calls counted below.
  server.script("GET /kmxchannels/*/mediaStorageAttrs", server::jsonReply("{}"));
  fails(picture(ann, "12345"), "NetworkFailure");
  // Three refusals are ready but two uploads are made: one retry, then the post fails.
  server.script("POST /channelfiles/*", server::jsonReply(R"({"loginResults":{"result":1}})"), 3);
  fails(picture(ann, "12345"), "NetworkFailure");
  EXPECT_THAT(server.calls("POST /channelfiles/*"), SizeIs(2));

  ann.say(R"({"requestListRemove":{"type":"pendingPost","elements":[{"id":"1"},{"id":"3"}]}})");
  EXPECT_THAT(each("id", ann.list("pendingPost")), ElementsAre("2", "4"));
}

TEST_F(ChannelOwner, EditsAndDeletesAPost) {
  beginWithChannel({ann, bob});
  const auto postId = post("helo");
  ann.say(R"({"requestChannelPostUpdate":{"channelUri":"$","postId":"$","content":"hello",$}})",
          news, postId, Raw{image(picture(ann, "photo"))});
  for (Phone* phone : {&ann, &bob}) {
    phone->seesIn("post", R"({"id":"$","content":"hello","images":[{"width":64}]})", postId);
    // The edit replaces the text in the list; a second entry would mean that it was taken for a
    // new post.
    EXPECT_THAT(each("content", phone->list("recentChannelPosts")), ElementsAre("hello"));
  }

  constexpr auto remove =
      R"({"requestChannelPostDelete":{"channelUri":"$","postId":"$","cookie":"c"}})";
  // Bob isn't the owner, so his request gets an error with his cookie and the post stays for ann
  // to delete.
  bob.say(remove, news, postId);
  bob.sees(R"({"channelDeletePostError":{"cookie":"c","postId":"$","error":"ChannelNotOwned"}})",
           postId);
  ann.say(remove, news, postId);
  // A deletion is confirmed by sparseElements that begin at the id of the deleted post.
  ann.sees(R"({"sparseElements":{"type":"channelPost","cookie":"c","minId":"$"}})", postId);
  for (Phone* phone : {&ann, &bob}) {
    phone->seesRemoved("recentChannelPosts", R"({"id":"$"})", postId);
    phone->seesGlobal("hasNewChannelUpdate", "false");
    EXPECT_THAT(phone->list("recentChannelPosts"), IsEmpty());
  }
  // Drops what was shown so far, or the first answer would satisfy the last check. Deleting a post
  // that is gone already gets the same answer as the first time.
  ann.forget();
  ann.say(remove, news, postId);  // once more
  ann.sees(R"({"sparseElements":{"type":"channelPost","cookie":"c","minId":"$"}})", postId);
}

TEST_F(ChannelOwner, SeesStatisticsAndSubscribers) {
  beginWithChannel({ann, bob, cat});
  bob.say(R"({"channelMarkAsVisited":{"channelUri":"$"}})", news);
  EXPECT_EQ(server.awaitCall("PUT /tags/tag/VISIT/C1").body, R"({"parentIds":["YUL"]})");

  const auto week = fill(R"({"id":{"channelUri":"$","timeRange":"LastWeek"}})", news);
  // Nothing is stored yet, so the first request comes back empty and starts the fetch. The numbers
  // follow as changes of the list, and the same key finds them further down.
  EXPECT_THAT(ann.elements("channelStats", week), IsEmpty());
  ann.seesIn("channelStats", R"({"id":{"timeRange":"AllTime"},"visitCount":"1"})");
  ann.seesIn("channelStats",
             R"({"id":{"timeRange":"LastWeek"},"joinMethod":[{"method":"search"}]})");
  // The phone's LastWeek is called LAST_7_DAYS_A by the service.
  EXPECT_EQ(server.calls("GET /kmxchannels/channels/C1").back().query["timeRange"],
            "LAST_7_DAYS_A");
  EXPECT_EQ(ann.element("channelStats", week)["subscribeCount"], "2");

  EXPECT_THAT(each("displayName", page(ann, "searchedChannelSubscriber", news)),
              ElementsAre("Bob", "Cat"));
  // The minId is inclusive: the page that starts at 0000000001 has that subscriber in it.
  const auto rest =
      page(ann, "searchedChannelSubscriber", news, R"(,"minId":"0000000001","limit":"5")");
  EXPECT_THAT(each("id", rest), ElementsAre("0000000001"));
  // A limit that isn't a number must give an error and not slip into the address as another
  // parameter.
  ann.say(
      R"({"requestSparseElements":{"type":"searchedChannelSubscriber","id":"$","limit":"1&x"}})",
      news);
  ann.sees(R"({"sparseElements":{"temporaryError":"GeneralFailure"}})");
}

// Before the removal the channel gets one of each thing that hangs on it: avatar, post, comment,
// flag, notification and a failed pending post. All of it has to go with the channel.
TEST_F(ChannelOwner, RemovesTheChannelAndNothingIsLeftOfItAnywhere) {
  beginWithChannel({ann, bob, cat});
  change(image(picture(ann, "avatar")));
  seesAvatar(ann, "avatar"), seesAvatar(bob, "avatar");
  const auto postId = post("hello");
  const auto commentId = comment(bob, postId, "hi");
  cat.say(R"({"flagChannelPostComment":{"channelUri":"$","postId":"$","id":"$"}})", news, postId,
          commentId);
  ann.seesIn("flaggedChannelPostComment", "{}");

  ann.say(
      R"({"requestListAdd":{"type":"pendingPost","elements":[{"channelUri":"$","content":"x",$}]}})",
      news, Raw{image("/no/such/file")});
  ann.seesIn("pendingPost", R"({"failureReason":"ImageInvalidPath"})");

  service()->channels.at("C1").subscribers.erase(cat.ecoId);  // so she isn't told
  ann.say(R"({"channelRemoveOwned":{"channelUri":"$"}})", news);
  ann.seesRemoved("channelNotification", "{}");
  ann.seesRemoved("pendingPost", "{}");
  ann.seesGlobal("hasNewChannelNotification", "false");
  // Cat hears of the removal by asking: the ChannelNotFound that she gets must clean up her phone
  // just as the push does for bob.
  cat.say(R"({"requestSparseElements":{"type":"channelPost","id":"$"}})", news);
  cat.sees(R"({"sparseElements":{"temporaryError":"ChannelNotFound"}})");
  for (Phone* phone : {&ann, &bob, &cat}) {
    phone->seesRemoved("localChannel", R"({"uri":"$"})", news);
    phone->seesRemoved("recentChannelPosts", R"({"id":"$"})", postId);
    // The channel can still be shown by its uri, as a remote one that no phone has in its list.
    phone->seesIn("channel", R"({"uri":"$","status":"Remote","displayName":"News"})", news);
    expectNothingLeft(*phone);
  }
}

}  // namespace
}  // namespace testing_support
