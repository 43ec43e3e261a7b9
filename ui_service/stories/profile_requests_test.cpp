/*
 * Tests the user's own name, message, status and avatar, and how avatars of others are found,
 * downloaded and stored. Avatars lie in files under the home directory, as user id, sm or lg for
 * the size, and the hash as file name, so tests can both plant files and look at what the app made
 * of them. Requests and results are built by the helpers of the fixture. Settings, planted files
 * and SQL have to be in place before the app starts, as it reads and tidies them then.
 */
#include <sys/stat.h>

#include <fstream>

#include "programs/server/services/avatars.h"
#include "testing/pictures.h"
#include "testing/request_story.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;

struct OwnProfile : RequestStory {
  // Creates missing directories, so a name may contain a path. The stream is closed at the end of
  // its statement, so the bytes are in the file before the path is returned.
  fs::path write(const std::string& name, const std::string& bytes) {
    const auto path = ann.home() / name;
    fs::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << bytes;
    return path;
  }
  static std::string changeAvatar(const fs::path& file, bool autoDelete = false) {
    return fill(R"({"requestChangeAvatar":{"file":"$","type":"image/png","autoDelete":$}})", file,
                autoDelete);
  }
  // The extra text is put right behind the user's URI, so it must be empty or start with a comma.
  static std::string askAvatar(const std::string& user, const std::string& how) {
    return fill(R"({"requestAvatar":{"userUri":"kmxpim://user/$"$}})", user, Raw{how});
  }
  // Without a path the member is left out of the pattern, so the path is not checked.
  static std::string result(const std::string& name, const fs::path& path = {}) {
    return fill(R"({"requestAvatarResult":{"cookie":"c","result":"$"$}})", name,
                Raw{path.empty() ? "" : fill(R"(,"path":"$")", path)});
  }

  // Replies come in two forms, a result with a path for a cookie or the content itself for a
  // stream id. The second member uses the first, so their order matters.
  const std::string small = R"(,"cookie":"c")", large = small + R"(,"requestLarge":true)",
                    stream = R"(,"streamId":"s")";
  const fs::path avatars = ann.home() / "kmxcore/avatars";
};

// A change is announced if the value that would be stored differs from the present one, after
// clean-up: "An:na" becomes Anna, and "Anna," is then no change. An empty name falls back to the
// PIN. Clearing the message changes the user but makes no news.
TEST_F(OwnProfile, ChangesAreShownAndMakeNewsOnlyWhenTheyAreSome) {
  startAnn();
  // This is the longest message that is kept. The steps send 169 characters, these 160 and " and
  // more", and expect 160 back.
  const std::string kept(160, 'm');
  play({
      {R"({"profileChange":{"displayName":"An:na"}})",
       R"({"listChange user":[{"uri":"~user/id/0","displayName":"Anna"}]},
          {"listAdd recentUpdate":[{"type":"DisplayName","oldData":"Ann","newData":"Anna",
                                    "likeCount":0}]})"},
      {R"({"profileChange":{"displayName":"Anna,","personalMessage":"",
           "showLocationTimezone":false}})"},
      {R"({"profileChange":{"displayName":""}})",
       R"({"listChange user":[{"displayName":"2a000001"}]},{"listAdd recentUpdate":[{}]})"},
      {fill(R"({"profileChange":{"personalMessage":"$ and more"}})", kept),
       fill(R"({"listChange user":[{"personalMessage":"$"}]},
               {"listAdd recentUpdate":[{"type":"PersonalMessage","newData":"$"}]})",
            kept, kept)},
      {R"({"profileChange":{"personalMessage":"","emailAddress":"a@b"}})",
       R"({"listChange user":[{"personalMessage":"","emailAddress":"a@b"}]})"},
      {R"({"profileChange":{"showLocationTimezone":true}})",
       R"({"listChange user":[{"showLocationTimezone":true}]})"},
      {fill(R"({"personalMessageBroadcast":{"text":"$ and more"}})", kept),
       fill(R"({"listAdd recentUpdate":[{"type":"PersonalMessage","newData":"$"}]})", kept)},
      {R"({"profileChange":{"displayName":7}})", "", "Error parsing JSON message"},
      {R"({"profileChange":{"org":{"firstName":"Ann"}}})", "", "Error parsing JSON message"},
      {R"({"requestListElements":{"type":"user","elements":[{"uri":"~user/id/0"}]}})",
       R"({"listElements user":[{"displayName":"2a000001","personalMessage":""}]})"},
  });
}

// A status in use is bound to the user: editing it also changes the user, and removing it falls
// back to status 1.
TEST_F(OwnProfile, TheStatusInUseIsShownWithTheUser) {
  startAnn();
  const auto choose = [](int id) {
    return fill(R"({"requestListChange":{"type":"global","elements":[
                    {"name":"statusMessageId","value":{"id":$}}]}})",
                id);
  };
  const auto chosen = [](int id, const char* text) {
    return fill(R"({"listChange global":[{"name":"statusMessageId","value":{"id":$}}]},
                   {"listChange user":[{"uri":"~user/id/0","currentStatus":"$"}]})",
                id, text);
  };
  // New statuses start at id 3, as 1 and 2 exist and are read-only. An element without showBusy is
  // not added, and the string 3 is no valid id for removal, while the unknown 9 is reported as
  // removed along with 3.
  play({
      {R"({"requestListAdd":{"type":"status","id":"i","elements":[{"status":"half"},
           {"status":"Away","showBusy":false}]}})",
       R"({"listAdd status":[{"id":3,"status":"Away"}],"id":"i"})"},
      {R"({"requestListChange":{"type":"status","elements":[{"id":2,"status":"read-only"},
           {"id":3,"status":"Out"}]}})",
       R"({"listChange status":[{"id":3}]})"},
      {choose(1), "", "statusId=1 is already in use by the profile"},
      {choose(9), "", "Failed to change the profile status to statusId=9"},
      {choose(2), chosen(2, "Busy")},
      {R"({"requestListRemove":{"type":"status","elements":[{"id":2}]}})"},
      {choose(3), chosen(3, "Out")},
      {R"({"requestListChange":{"type":"status","elements":[{"id":3,"showBusy":true}]}})",
       R"({"listChange user":[{"currentStatus":"Out","showBusy":true}]},
          {"listChange status":[{"id":3}]})"},
      {R"({"requestListRemove":{"type":"status","elements":[{"id":"3"},{"id":3},{"id":9}]}})",
       chosen(1, "Available") + R"(,{"listRemove status":[{"id":3},{"id":9}]})"},
  });
}

TEST_F(OwnProfile, TheAvatarComesFromAFile) {
  startAnn();
  // The pipe exists but has no writer, so a plain blocking open would wait forever; the request
  // has to fail instead.
  const auto picture = write("picture", "abc"), pipe = ann.home() / "pipe";
  const std::string hash = "-1449574858";
  ::mkfifo(pipe.c_str(), 0600);
  // The sizes lie one byte above the limits: 131073 exceeds the maximum of 131072, and 32769 is
  // too much for a small avatar. The picture is sent twice, first without autoDelete, so that it
  // is still there for the second time.
  play({
      {askAvatar("id/0", small), result("NotSet")},
      {changeAvatar(ann.home() / "none"), "", "Could not open profile avatar file="},
      {changeAvatar(pipe), "", "Could not read profile avatar from file="},
      {changeAvatar(write("huge", std::string(131073, 'x'))), "", "exceeds limit of 131072 bytes"},
      {changeAvatar(write("large", std::string(32769, 'x'))), "",
       "large avatar when not supported"},
      {changeAvatar(picture), fill(R"({"listChange user":[{"avatarHash":"$"}]},
                                      {"listAdd recentUpdate":[{"type":"Avatar"}]})",
                                   hash)},
      {changeAvatar(picture, true), "", "No profile avatar update required"},
      {askAvatar("id/0", small), result("Success", avatars / "0/sm" / hash)},
      {askAvatar("id/0", large), result("NotSet")},
      {askAvatar("id/0", stream), R"({"stream":{"id":"s","value":"YWJj","last":true}})"},
      {changeAvatar(""),
       R"({"listChange user":[{"avatarHash":""}]},{"listAdd recentUpdate":[{"type":"Avatar"}]})"},
  });
  // The second request asked for deletion, which happens even though the avatar was already up to
  // date.
  EXPECT_FALSE(fs::exists(picture));
  EXPECT_FALSE(fs::exists(avatars / "0"));
}

TEST_F(OwnProfile, ALargeAvatarGetsASmallForm) {
  ann.options.settings.core["avatar.largeSupported"] = "true";
  startAnn();
  auto jpeg = makeJpeg(samplePixels(500, 400));
  // Brings the picture to exactly the maximum, which is still accepted.
  jpeg.resize(131072);
  ann.say(changeAvatar(write("picture", jpeg)));
  const std::string hash = ann.seesIn("user", R"({"avatarHash":"*"})")["avatarHash"];
  play({{askAvatar("id/0", large), result("Success", avatars / "0/lg" / hash)},
        {changeAvatar(write("no picture", std::string(40000, 'x'))), "", "Can't resize"}});

  // The small form is made from the large one and stored under the same hash, with its width
  // reduced from 500 to 333.
  std::ifstream file(avatars / "0/sm" / hash, std::ios::binary);
  EXPECT_EQ(referencePixels({std::istreambuf_iterator<char>(file), {}}).width, 333u);
  // The data that couldn't be resized must not leave a second large file behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(avatars / "0/lg"), {}), 1);
}

// A request must ask for either a cookie or a stream, not both, and requestLarge doesn't go with a
// stream. User 1 has a file to match the hash h1, user 2 has a hash without a file, and user 3 has
// no registration ID.
TEST_F(OwnProfile, OthersAvatarsComeFromTheirFiles) {
  const auto file = write("kmxcore/avatars/1/sm/h1", "abc");
  startAnn(
      "update Contacts set AvatarHash = 'h' || UserId;"
      "update Users set RegIdIdent = null where UserId = 3;");
  constexpr char invalid[] = "Refusing to process invalid requestAvatar message";
  constexpr char streamError[] = R"({"streamError":{"id":"s"}})";
  play({
      {askAvatar("id/1", ""), "", invalid},
      {askAvatar("id/1", stream + small), "", invalid},
      {askAvatar("id/1", stream + R"(,"requestLarge":false)"), "", invalid},
      {askAvatar("name/bob", stream), "", "Refusing to process requestAvatar message: "},
      {askAvatar("regid/1002", small), "", "wrong type"},
      {askAvatar("id/1", small), result("Success", file)},
      {askAvatar("id/1", large), result("NotSet"), "No large avatar set for "},
      {askAvatar("id/1", stream), R"({"stream":{"id":"s","value":"YWJj","last":true}})"},
      {askAvatar("id/2", small), result("Success")},
      {askAvatar("id/2", stream), streamError, "Can't load avatar for "},
      {askAvatar("id/3", small), "", "Refused to process requestAvatar message: "},
      {askAvatar("id/3", stream), streamError, "; no registration ID"},
      {askAvatar("id/9", stream), streamError, "Error handling JSON requestAvatar object: "},
  });
}

TEST_F(OwnProfile, OthersAvatarsAreDownloadedWhenAskedFor) {
  ann.options.settings.core["avatar.largeSupported"] = "true";
  ann.setUp({bob, cat});
  // The URL ends in the user id, so users 1 and 2 get large1 and large2 from the server below.
  ann.sql(fill("update Contacts set AvatarHash = 'h', LargeAvatarUrl = '$' || UserId",
               server.url("/avatars/large")));
  // At 32769 bytes the first large picture is just big enough to count as large; the second is
  // not, so its download ends in Failure.
  server.use<server::Avatars>()->pictures = {
      {"1004", "abc"}, {"large1", std::string(32769, 'x')}, {"large2", "too small"}};
  ann.start();
  ann.awaitLog("Token[kmx]: Refreshed");

  ann.say(askAvatar("regid/1004", stream));
  ann.sees(R"({"stream":{"id":"s","value":"YWJj","last":true}})");
  ann.say(askAvatar("id/1", large));
  ann.sees(result("Success", avatars / "1/lg/h"));
  ann.say(askAvatar("id/2", large));
  ann.sees(result("Failure"));
  server.script("GET */1003/avatar", server::Reply{.status = 500});
  ann.say(askAvatar("regid/1003", stream));
  ann.sees(R"({"streamError":{"id":"s"}})");
}

// Files survive only if user, size and hash match the database, so 3/sm/h goes although h is a
// hash in use. The profile's picture gets its computed hash in place of the stored one.
TEST_F(OwnProfile, AtTheStartAvatarsLeaveTheDatabaseAndStrayFilesGo) {
  for (const char* const stray : {"0/sm/old", "1/sm/h.tmp", "1/lg/old", "3/sm/h", "abc", "2"}) {
    write("kmxcore/avatars/" + std::string(stray), "x");
  }
  startAnn(
      "update Profile set AvatarData = x'616263', AvatarHash = '../x';"
      "update Contacts set AvatarImage = x'01', AvatarHash = 'h' where UserId = 1;");
  std::set<std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(avatars)) {
    if (entry.is_directory()) continue;
    files.insert(entry.path().lexically_relative(avatars));
    EXPECT_EQ(entry.status().permissions(), fs::perms(0644));
  }
  // The set is sorted, so the order is fixed. Directories were skipped above and may remain.
  EXPECT_THAT(files, testing::ElementsAre("0/sm/-1449574858", "1/sm/h"));
  // Length 0 shows that the pictures were taken out of the database after they had become files.
  EXPECT_THAT(ann.sql("select AvatarHash, length(AvatarData) from Profile union all"
                      " select AvatarHash, length(AvatarImage) from Contacts where UserId = 1"),
              testing::ElementsAre("-1449574858|0", "h|0"));
}

}  // namespace
}  // namespace testing_support
