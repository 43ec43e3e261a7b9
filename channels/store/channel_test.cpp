/*
 * Puts a channel through its life in a real store: created or refused, changed in part, given an
 * image and office hours, removed, and written as JSON. Channel holds what is the user's, such as
 * subscription and favourite, and carries a ChannelData with what describes the channel; the data
 * row may exist without the channel, before a subscription or after a removal. Constructors refuse
 * by throwing, changes by answering false. Each test has a store of its own, so row ids start at
 * 1, which several URIs and folders below rely on.
 */
#include "channels/store/channel.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "runtime/os/system_error.h"
#include "store/people/user.h"
#include "testing/captured_log.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

namespace fs = std::filesystem;
using kmx::data::User;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::CapturedLog;
using testing_support::element;
using yul::db::db_error;

struct ChannelTest : testing::Test {
  static Channel::Fields subscribed() {
    return {.status = Channel::Status::Created, .isSubscriber = true};
  }
  Channel subscribe(const std::string& externalId) {
    return Channel(db, false, subscribed(), ChannelData::Fields{.externalId = externalId});
  }
  // Named after the row id, not the external id, so a channel without an external id has one too.
  fs::path folder(std::int64_t id) { return db.folder() / "channels" / std::to_string(id); }
  static void write(const fs::path& file) { std::ofstream(file) << "image"; }

  testing_support::TestDb db;
};

// The text of what the body throws.
std::string failure(auto&& body) {
  // The messages start with the exception's type, so one comparison checks type and text. Where
  // nothing is thrown, the word returned differs from each expected message. What isn't a
  // runtime_error goes on to the test framework.
  try {
    body();
    return "nothing";
  } catch (const std::runtime_error& e) {
    return e.what();
  }
}

TEST_F(ChannelTest, ANewOneIsTheUsersOrRead) {
  const struct {
    bool isOwner;
    Channel::Fields fields;
    bool hasData;
    const char* error;
  } refused[] = {
      {true,
       {.status = Channel::Status::Pending},
       false,
       "yul::db::db_error: Either ChannelData::Fields or channelId must be specified"},
      {false,
       {.status = Channel::Status::Created},
       true,
       "yul::db::db_error: isOwner or isSubscriber must be set on creation"},
      {false,
       {.status = Channel::Status::Created, .isSubscriber = false},
       true,
       "yul::db::db_error: isOwner or isSubscriber must be set on creation"},
      {true, {}, true, "yul::db::db_error: Status must be set on creation"},
  };
  for (const auto& c : refused) {
    const auto data = c.hasData ? std::optional(ChannelData::Fields{}) : std::nullopt;
    EXPECT_EQ(failure([&] { Channel(db, c.isOwner, c.fields, data); }), c.error);
  }
  EXPECT_EQ(db.value("select count(*) from ChannelData"), "0");

  std::unique_ptr<User> user;
  const Channel read(db, false, subscribed(), ChannelData::Fields{.externalId = "R1"}, &user);
  EXPECT_TRUE(read.created);
  EXPECT_EQ(read.uri.text(), "kmxpim://channel/ex/R1");
  ASSERT_TRUE(user);
  EXPECT_EQ(user->channelId, read.channelId);
  EXPECT_EQ(read.ownerId, user->id);
  EXPECT_TRUE(read.notificationsEnabled && read.commentOnPostNotificationsEnabled);

  const Channel own(db, true, {.status = Channel::Status::Pending}, ChannelData::Fields{}, &user);
  EXPECT_EQ(own.ownerId, 0);
  EXPECT_EQ(own.uri.text(), "kmxpim://channel/id/2");
  EXPECT_EQ(db.value("select count(*) from Users"), "2");
  EXPECT_EQ(failure([&] { ChannelData::getExternalId(db, 2); }),
            "yul::db::db_error: ExternalId is not known for Channel with id=2");

  // Its external id comes later, and stays.
  EXPECT_TRUE(ChannelData::apply(db, {.id = 2, .externalId = "O1"}));
  // The second call answers true too, yet the first id stays: the answer doesn't tell whether the
  // change was taken.
  EXPECT_TRUE(ChannelData::apply(db, {.id = 2, .externalId = "O2"}));
  EXPECT_EQ(Channel(db, 2).uri.text(), "kmxpim://channel/ex/O1");

  EXPECT_TRUE(Channel::isOwner(db, "O1") && Channel::isOwner(db, 2) && !Channel::isOwner(db, "R1"));
  EXPECT_TRUE(Channel::isSubscribed(db, "R1") && !Channel::isSubscribed(db, "O1"));
  EXPECT_EQ(Channel::getId(db, "o1"), 2);  // the service's ids have no case
  EXPECT_EQ(Channel::count(db), 2u);
  // An unknown channel throws in the first two calls but is plainly not hidden in the third, so
  // callers of isUpdateHidden() can't tell the two cases apart.
  EXPECT_THROW(Channel::getId(db, "none"), not_found);
  EXPECT_THROW(Channel::areNotificationsEnabled(db, "none"), not_found);
  EXPECT_FALSE(Channel::isUpdateHidden(db, "none"));
}

TEST_F(ChannelTest, ARemoteOneHasOnlyData) {
  ChannelData(db, {.externalId = "F1", .displayName = "Old"});
  // A data row without a channel row still reads as a channel, with status Remote and no
  // channelId. Asking it for a chat gives db_error, while an unknown row id gives not_found.
  const Channel remote(db, "F1");
  EXPECT_EQ(remote.status, Channel::Status::Remote);
  EXPECT_FALSE(remote.channelId);
  EXPECT_THROW(remote.canStartChat(), db_error);
  EXPECT_THROW(Channel::canStartChat(db, 77), not_found);
  EXPECT_EQ(Channel(db, ChannelData({.externalId = "none"})).uri.text(),
            "kmxpim://channel/ex/none");
  EXPECT_THROW(Channel(db, ChannelData(ChannelData::Fields{})), invalid_remote_data);

  // The user subscribes: the data that is there changes.
  Channel(db, false, subscribed(), ChannelData::Fields{.externalId = "F1", .displayName = "New"});
  EXPECT_EQ(db.column("select DisplayName from ChannelData"), std::vector<std::string>{"New"});
  std::vector<Channel> channels;
  EXPECT_TRUE(Channel::loadAll(db, channels));
  ASSERT_EQ(channels.size(), 1u);
  EXPECT_EQ(channels[0].data.displayName, "New");
}

TEST_F(ChannelTest, ChangesOnlyWhatIsSet) {
  using Error = Channel::Error;
  const auto id = subscribe("C1").channelId;
  EXPECT_TRUE(Channel::update(db, {.id = id, .hideUpdate = true, .error = Error::ImageTooLarge}));
  // Sets one member; hideUpdate and the error from the call before must survive it.
  EXPECT_TRUE(Channel::update(db, {.id = id, .isFavourite = true}));
  const Channel changed(db, *id);
  EXPECT_TRUE(changed.isSubscriber && changed.hideUpdate && changed.isFavourite);
  EXPECT_EQ(changed.error, Error::ImageTooLarge);
  // The change is present but holds no value, which clears the error; leaving the member out, as
  // above, keeps it.
  EXPECT_TRUE(Channel::update(db, {.id = id, .error = Change<Error::type>(std::in_place)}));
  EXPECT_EQ(Channel(db, *id).error, std::nullopt);

  CapturedLog log(2);
  EXPECT_FALSE(Channel::update(db, {.id = 99, .isFavourite = true}));
  EXPECT_FALSE(Channel::update(db, {.isFavourite = true}));
  EXPECT_FALSE(ChannelData::apply(db, {.id = 99, .city = "Rome"}));
  EXPECT_FALSE(ChannelData::apply(db, {.city = "Rome"}));
  // One member that can't be applied refuses the whole call: city, though valid, must not be
  // stored either, as the last line of the test checks.
  EXPECT_FALSE(ChannelData::apply(db, {.id = id, .city = "Rome", .imagePath = "/x"}));
  const std::string record = "[2] kmx::channels::data::Channel";
  EXPECT_THAT(log.lines(),
              ElementsAre(record + ": Error updating local channel with id=99",
                          record + ": Error updating local channel with id=",
                          record + "Data: Error updating ChannelData with row id=99",
                          record + "Data: Apply requires either id or externalId to be set",
                          record + "Data: Cannot apply changes to imagePath"));
  EXPECT_EQ(ChannelData(db, "C1").city, std::nullopt);
}

TEST_F(ChannelTest, KnowsWhetherItsImageIsTheRightOne) {
  const auto id = *subscribe("C1").channelId;
  const auto image = folder(id) / "image1";
  // Reads as path, dirty mark and wanted: image10 is the path image1 with mark 0, image11 the same
  // with mark 1, and - stands for no path. The column holds the bare file name, while ChannelData
  // gives the full path.
  const auto state = [&] {
    return db.value("select coalesce(ImagePath, '-') || ImageUrlIsDirty from ChannelData") +
           (ChannelData::needsImageDownload(db, "C1") ? " wanted" : "");
  };
  const auto setUrl = [&](const std::optional<std::string>& url) {
    EXPECT_TRUE(ChannelData::apply(db, {.id = id, .imageUrl = Change<std::string>(url)}));
  };
  EXPECT_EQ(state(), "-0");
  setUrl("u1");
  EXPECT_EQ(state(), "-1 wanted");
  write(image);
  // The URL goes with the file so that the store can tell whether it is the current one. The mark
  // falls to 0 if they match: u1 does here, but not after the change to u2, where the call still
  // answers true.
  EXPECT_TRUE(ChannelData::setImagePath(db, "C1", "u1", image));
  EXPECT_EQ(state(), "image10");
  EXPECT_EQ(ChannelData(db, "C1").imagePath, image);
  setUrl("u1");
  EXPECT_EQ(state(), "image10");
  setUrl("u2");
  EXPECT_EQ(state(), "image11 wanted");
  EXPECT_TRUE(ChannelData::setImagePath(db, "C1", "u1", image));  // the old one comes late
  EXPECT_EQ(state(), "image11 wanted");
  EXPECT_TRUE(ChannelData::setImagePath(db, "C1", "u2", image));
  EXPECT_EQ(state(), "image10");
  // The mark stays 0, but a missing file is wanted again, so needsImageDownload() looks at the
  // disk as well as the row.
  fs::remove(image);
  EXPECT_EQ(state(), "image10 wanted");
  setUrl(std::nullopt);
  EXPECT_EQ(state(), "-0");
  EXPECT_FALSE(ChannelData::needsImageDownload(db, "none"));

  // A path must lie directly in the channel's own folder: an empty one, one outside it and one in
  // a subfolder are refused.
  for (const fs::path& bad : {fs::path(), db.folder() / "image", folder(id) / "x" / "image"}) {
    EXPECT_FALSE(ChannelData::setImagePath(db, "C1", "u", bad)) << bad;
    EXPECT_FALSE(ChannelData::setImagePath(db, id, bad)) << bad;
  }
  // The file was deleted above and not written again: the folder is checked, the file's presence
  // isn't.
  EXPECT_TRUE(ChannelData::setImagePath(db, id, image));
}

TEST_F(ChannelTest, FoldersAreInStepAtStart) {
  const auto first = *subscribe("C1").channelId, second = *subscribe("C2").channelId;
  write(folder(first) / "image");
  fs::remove_all(folder(second));
  write(folder(second));  // a file in its place
  fs::create_directory(folder(77));
  // The stored path now leads nowhere, so a download is wanted even though the channel has no
  // image URL.
  db.run("update ChannelData set ImagePath = '/old/place/' || ExternalId");
  EXPECT_TRUE(ChannelData::needsImageDownload(db, "C1"));

  // A folder that is right keeps its contents, a file in a folder's place gives way to a folder,
  // and one whose number belongs to no channel goes.
  ChannelData::syncDirectories(db);
  EXPECT_TRUE(fs::exists(folder(first) / "image"));
  EXPECT_TRUE(fs::is_directory(folder(second)));
  EXPECT_FALSE(fs::exists(folder(77)));
  // The second round shows that a path already cut to its last part is left alone: /old/place/C1
  // becomes C1, and C1 stays C1.
  for (int i = 0; i < 2; ++i) {
    ChannelData::migrateImagePaths(db);
    EXPECT_THAT(db.column("select ImagePath from ChannelData"), ElementsAre("C1", "C2"));
  }
}

TEST_F(ChannelTest, ChatsInItsOfficeHours) {
  const auto id = *subscribe("C1").channelId;
  using Interval = ChannelOfficeHours::Interval;
  // The first row is wrong in day, start and end, and the error names the day: that is checked
  // first. Equal times are refused too, so an interval lies within one day.
  const struct {
    unsigned day;
    const char *start, *end, *error;
  } refused[] = {
      {7, "9", "8", "Day must be in the range of [0-6]; got 7"},
      {0, "9:00", "10:00", "Start must be given as HH:MM; got 9:00"},
      {0, "24:00", "10:00", "Start must be given as HH:MM; got 24:00"},
      {0, "09:00", "12:60", "End must be given as HH:MM; got 12:60"},
      {0, "09:00", "10:00 ", "End must be given as HH:MM; got 10:00 "},
      {0, "10:00", "10:00", "Start must be less than end; got 10:00 >= 10:00"},
  };
  for (const auto& c : refused) {
    EXPECT_EQ(failure([&] { Interval(c.day, c.start, c.end, true); }),
              "kmx::channels::data::invalid_remote_data: " + std::string(c.error));
  }

  // Times count in seconds from the start of day 0: day 2 at 09:00 is 172800 + 32400 = 205200, and
  // 17:30 is 235800. Day 3 runs from 259200, and 23:59 is 86340 more, 345540.
  constexpr std::uint32_t begin = 2 * 86400 + 9 * 3600, end = 2 * 86400 + 17 * 3600 + 30 * 60;
  // What the caller leaves out stays as stored: the intervals from the first call still hold when
  // a later one gives just the time zone.
  const auto hours = [&](ChannelOfficeHours::Fields fields) {
    fields.channelExternalId = "C1";
    EXPECT_TRUE(ChannelData::apply(db, {.id = id, .chatEnabled = true, .officeHours = fields}));
  };
  const auto isOpen = [&](std::uint32_t time) {
    return ChannelOfficeHours::isInOfficeHours(db, id, time);
  };
  EXPECT_TRUE(isOpen(0));
  hours(
      {.intervals = {{Interval(2, "09:00", "17:30", true), Interval(3, "00:00", "23:59", false)}}});
  EXPECT_THAT(db.column("select IntervalBegin || ' ' || IntervalEnd from ChannelOfficeHours"),
              ElementsAre(std::to_string(begin) + ' ' + std::to_string(end), "259200 345540"));
  EXPECT_TRUE(isOpen(0));  // without a time zone they don't count
  hours({.timezone = "Europe/Rome"});
  // The begin belongs to the interval, the end doesn't. Day 3 is closed at second 1 although it
  // has an interval, since that one is given as not available.
  EXPECT_TRUE(isOpen(begin) && isOpen(end - 1));
  EXPECT_FALSE(isOpen(begin - 1) || isOpen(end) || isOpen(3 * 86400 + 1));

  // Whether that is now, the host tells.
  EXPECT_FALSE(Channel::canStartChat(db, id));
  // begin is constexpr, so the lambda needs no capture. It knows one zone and throws for others,
  // which canStartChat() must turn into false, as Atlantis shows.
  db.config().secondsSinceSunday = [](const std::string& zone, std::int64_t) -> unsigned {
    if (zone != "Europe/Rome") throw yul::os::system_error(ENOENT);
    return begin;
  };
  db.reopen();
  EXPECT_TRUE(Channel::canStartChat(db, id));
  hours({.timezone = "Atlantis"});
  EXPECT_FALSE(Channel::canStartChat(db, id));
  // An empty list, unlike a missing one, deletes the intervals. Without them the channel is open
  // again, though its zone is still one the host doesn't know.
  hours({.intervals = std::vector<Interval>()});
  EXPECT_TRUE(Channel::canStartChat(db, id));
  EXPECT_TRUE(ChannelData::apply(db, {.id = id, .chatEnabled = false}));
  EXPECT_FALSE(Channel::canStartChat(db, id));

  EXPECT_FALSE(ChannelOfficeHours::update(db, {.channelExternalId = "none"}));
  // 86000 is in day 0, which ends at 86400, and 87000 is in day 1. The constructor of Interval
  // can't give such a row, so it is written straight into the table, and reading it throws.
  db.run("insert into ChannelOfficeHours values (1, 1, 86000, 87000)");  // over midnight
  EXPECT_THAT(failure([&] { ChannelData(db, id); }), HasSubstr("Unable to establish day"));
}

TEST_F(ChannelTest, OnlyAFailedOneIsRemovedUnasked) {
  const auto id = *subscribe("C1").channelId;
  // false means that the channel is still there because it hasn't failed; for an id that doesn't
  // exist there is nothing to remove, and the answer is true.
  EXPECT_FALSE(Channel::removeIfFailed(db, id));
  EXPECT_TRUE(Channel::removeIfFailed(db, 99));
  Channel::update(db, {.id = id, .status = Channel::Status::Failed});
  // Written in lower case, it still counts as a reference to C1 and keeps the data row when the
  // channel goes.
  db.run("insert into FeaturedChannels (ChannelExternalId) values ('c1')");
  Channel::Removed removed;
  EXPECT_TRUE(Channel::removeIfFailed(db, id, &removed));
  EXPECT_EQ(removed.channel->text(), "kmxpim://channel/id/1");
  EXPECT_TRUE(removed.user);
  EXPECT_FALSE(removed.data);  // it is still featured
  EXPECT_FALSE(Channel::exists(db, "C1"));
  EXPECT_TRUE(ChannelData::exists(db, "C1"));

  // One that the service never knew.
  const Channel own(db, true, {.status = Channel::Status::Failed}, ChannelData::Fields{});
  EXPECT_TRUE(fs::exists(folder(*own.channelId)));
  EXPECT_TRUE(Channel::removeIfFailed(db, *own.channelId, &removed));
  EXPECT_FALSE(ChannelData::exists(db, *own.channelId));
  EXPECT_FALSE(fs::exists(folder(*own.channelId)));

  // With the last reference gone, the data of C1 that outlived its channel is up for removal, and
  // its URI is reported.
  db.run("delete from FeaturedChannels");
  std::vector<ChannelExternalUri> uris;
  EXPECT_TRUE(ChannelData::removeUnreferenced(db, uris));
  EXPECT_THAT(uris, ElementsAre(ChannelExternalUri("C1")));
  std::optional<ChannelExternalUri> uri;
  EXPECT_TRUE(ChannelData::removeIfUnreferenced(db, "C1", uri));  // gone already
  EXPECT_FALSE(uri);
  EXPECT_THAT(db.column("select ChannelDataId from ChannelData"), IsEmpty());
}

TEST_F(ChannelTest, ItsElementHasAllItsMembers) {
  ChannelOfficeHours::Fields hours{.channelExternalId = "C1", .timezone = "UTC"};
  hours.intervals = {{ChannelOfficeHours::Interval(1, "09:05", "17:00", true)}};
  // Both mediaStorage members are set here, but the element expected below has neither.
  const ChannelData::Fields fields{.externalId = "C1",
                                   .displayName = "\"Name\"",
                                   .description = "text",
                                   .additionalInfo = "info",
                                   .defaultInvitationMessage = "come",
                                   .moderationOn = true,
                                   .address = "Via 1",
                                   .city = "Rome",
                                   .country = "IT",
                                   .latitude = 41.5,
                                   .longitude = -0.1,
                                   .creationTime = 1,
                                   .lastModificationTime = 2,
                                   .invitationsSent = 3,
                                   .invitationsAccepted = 4,
                                   .chatEnabled = true,
                                   .imageUrl = "https://u",
                                   .imageJson = R"([{"url":"u"}])",
                                   .welcomeMessage = "hi",
                                   .customStatus = "busy",
                                   .phoneNumber = "1",
                                   .contactEmailAddress = "a@b",
                                   .webAddress = "w",
                                   .showMap = true,
                                   .badge = false,
                                   .commentsEnabled = true,
                                   .searchable = true,
                                   .isPrivate = true,
                                   .privateChannelLimit = 5,
                                   .mediaStorageAuthHeader = "secret",
                                   .mediaStorageUrl = "store",
                                   .isFlagged = true,
                                   .flagCount = 6,
                                   .categoryId = 7,
                                   .subCategoryId = 8,
                                   .isBlocked = true,
                                   .minAge = 18,
                                   .officeHours = hours};
  Channel(db, true,
          {.status = Channel::Status::Failed,
           .isFavourite = true,
           .error = Channel::Error::NetworkFailure},
          fields);
  // The text is compared as a whole, so order counts as well. Counts, category ids and times come
  // as strings, minAge as a number; imageJson goes in as JSON, not as a quoted string. -0.1 has no
  // exact binary form and is written with 17 digits, while 41.5 has one and stays short.
  EXPECT_EQ(
      element(Channel(db, "C1")),
      R"({"uri":"kmxpim://channel/ex/C1","pin":"C1","status":"Failed","isOwner":true,)"
      R"("isSubscriber":false,"hasNewPost":false,"isNewPushedChannel":false,"isFavourite":true,)"
      R"("hideUpdate":false,"notificationsEnabled":true,"isBlocked":true,)"
      R"("ownerUri":"kmxpim://user/id/0","mostRecentError":"NetworkFailure",)"
      R"("displayName":"\"Name\"","description":"text","additionalInfo":"info",)"
      R"("defaultInvitationMessage":"come","moderationOn":true,"chatEnabled":true,)"
      R"("imagePath":"https://u","images":[{"url":"u"}],"welcomeMessage":"hi",)"
      R"("customStatus":"busy","phoneNumber":"1","contactEmailAddress":"a@b","webAddress":"w",)"
      R"("showMap":true,"badge":false,"commentsEnabled":true,"searchable":true,"isPrivate":true,)"
      R"("privateChannelLimit":"5","flagged":true,"isRestricted":false,"minAge":18,)"
      R"("categoryId":"7","subCategoryId":"8","flagCount":"6","creationTime":"1",)"
      R"("lastModificationTime":"2","invitationsSent":"3","invitationsAccepted":"4",)"
      R"("location":{"address":"Via 1","city":"Rome","country":"IT","latitude":"41.5",)"
      R"("longitude":"-0.10000000000000001"},"officeHoursAlwaysAvailable":false,)"
      R"("officeHoursTimezone":"UTC","officeHours":[{"dayOfWeek":1,"startTime":"09:05",)"
      R"("endTime":"17:00","available":true}]})");

  // One that was only seen has little to tell.
  EXPECT_EQ(element(Channel(db, ChannelData({.externalId = "C2", .isRestricted = true}))),
            R"({"uri":"kmxpim://channel/ex/C2","pin":"C2","status":"Remote","isOwner":false,)"
            R"("isSubscriber":false,"hasNewPost":false,"isNewPushedChannel":false,)"
            R"("isFavourite":false,"hideUpdate":false,"notificationsEnabled":false,)"
            R"("isBlocked":false,"chatEnabled":false,"showMap":false,"commentsEnabled":false,)"
            R"("searchable":false,"isPrivate":false,"flagged":false,"isRestricted":true,)"
            R"("officeHoursAlwaysAvailable":true})");

  // The file isn't written, yet the element names it: once a path is set, it takes the place of
  // the URL in imagePath.
  const auto image = folder(1) / "image1";
  EXPECT_TRUE(ChannelData::setImagePath(db, 1, image));
  EXPECT_THAT(element(Channel(db, "C1")),
              HasSubstr("\"imagePath\":\"file://" + image.string() + "\""));
}

}  // namespace
}  // namespace kmx::channels::data
