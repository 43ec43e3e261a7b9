/*
 * Tests how pictures and appointments fare between two members, Ann and Bob, when something
 * unusual happens. Each test builds its own Circle; Ann acts through requests or writes records
 * straight to her sync sender, and carry brings them to Bob. The tests then look at databases, at
 * files on disk and at the JSON an engine has shown.
 */
#include <gmock/gmock.h>

#include <cstring>

#include "groups/common/text.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/incoming_pictures.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/media/transfers/picture_transfer_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/text/files.h"
#include "testing/groups_circle.h"
#include "testing/pictures.h"
#include "testing/sqlite.h"

// What no user interface can ask for.
namespace testing_support {
namespace {

using namespace kgx;
using database::Record;

std::size_t timesShown(const TestEngine& engine, const std::string& text) {
  return std::ranges::count_if(engine.shown,
                               [&](auto& json) { return json.find(text) != json.npos; });
}

// Goes to Ann's sync sender instead of through a request, which lets a test choose key and content
// freely.
void send(Circle& circle, const std::string& table, const Record& record) {
  ASSERT_TRUE(circle.ann->syncSender.processRecord(
      Circle::groupId, table, record, sync::OpType::Update, sync::GroupSyncSender::To::AllMembers));
  circle.carry();
}

// Ann's; answers the folder that Bob keeps it in.
std::filesystem::path share(Circle& circle) {
  const TempDir folder;
  const std::string photo = folder.path() / "photo.jpg";
  yul::string::writeFile(photo, makeJpeg(samplePixels(8, 8)), 0600);
  circle.ann.ask(R"({"groupPictureShare":{"groupUri":"kgxpim://group/1","picturePath":")" + photo +
                 R"("}})");
  circle.carry();
  return circle.bob->pictures.options.photosDirectory / "1";
}

TEST(GroupMedia, AProtectedPictureExpiresByThePolicyOfItsAuthor) {
  for (const bool isProtected : {false, true}) {
    Circle circle(isProtected);
    // Only Ann's policy is changed, yet the picture has to vanish at Bob's too.
    circle.ann->profile.protectedMessageExpiry = 0;
    const auto folder = share(circle);
    ASSERT_FALSE(std::filesystem::is_empty(folder));
    // Lets the clock leave the millisecond of the sharing, since an expiry of 0 adds no time of
    // its own.
    for (const auto shared = utils::nowMs(); utils::nowMs() == shared;) circle.loop.spin();

    using yul::io::WallClock;
    const WallClock::Time now = WallClock::now();
    // The early time comes first, because a picture once removed couldn't show that it had been
    // kept. Two days behind, nothing may expire; at the present time the protected picture goes.
    for (const auto network : {std::optional(now - std::chrono::days(2)), std::optional(now)}) {
      WallClock::setNetwork(network);  // at first the device's clock is ahead of it
      const bool isGone = isProtected && network == now;
      for (auto* member : {&circle.ann, &circle.bob}) {
        member->ask(R"({"requestListAll":{"type":"groupPicture","id":"kgxpim://group/1"}})");
        EXPECT_EQ(timesShown(*member, "listRemove"), isGone ? 1u : 0u);
        EXPECT_EQ(std::filesystem::is_empty((*member)->pictures.options.photosDirectory / "1"),
                  isGone);
      }
    }
    // The network time is static and would otherwise reach the tests that follow.
    WallClock::setNetwork({});
  }
}

TEST(GroupMedia, AHostMovesThePicturesAndClearsThemFromItsMessageApp) {
  Circle circle(false);
  auto& pictures = circle.bob->pictures;
  // No picture has been shared yet: the request needs just an existing group and sets its flag,
  // which the arrival of the next picture clears.
  pictures.gallery->handleClearPictureRequest(utils::makeGroupPictureUri(Circle::groupId, 7));
  EXPECT_EQ(timesShown(circle.bob, R"("deletePictureFromMessageAppInvoked":true)"), 1u);
  const auto folder = share(circle);
  EXPECT_FALSE(Circle::group(circle.bob).isDeletePictureFromMessageAppInvoked());

  const auto old = folder.parent_path().parent_path() / "old";
  std::filesystem::rename(folder.parent_path(), old);
  // The rename took the photos directory away, so the folder can hold files again only if this
  // call brings them back.
  pictures.files->relocatePhotos(old, circle.bob->transfers.options.directoryMode);
  EXPECT_FALSE(std::filesystem::is_empty(folder));
}

TEST(GroupMedia, TwoPicturesOfOneMomentDiffer) {
  constexpr int others = 79;  // one less than a gallery holds
  Circle circle(false);
  auto& db = circle.ann->db;
  // The records take each millisecond from 20 to 98 after this one. A picture shared within that
  // time finds its moment taken and must get another key; overwriting a record would leave 79
  // instead of 80.
  const std::uint64_t soon = utils::nowMs() + 20;
  {
    yul::db::Transaction transaction(db.database());
    for (int i = 0; i < others; ++i)
      db.createRecord(Circle::groupId, tables::pictures, {std::to_string(soon + i), ""});
    transaction.commit();
  }
  share(circle);
  EXPECT_EQ(db.getTableSize(Circle::groupId, tables::pictures), others + 1u);
}

TEST(GroupMedia, APictureIsUploadedAgainWhenItsFileIdCannotBeStored) {
  Circle circle(false);
  share(circle);
  auto& ann = circle.ann;
  const auto upload = [&](const char* member) {
    return column(ann->db.database(), std::string("select ") + member +
                                          " from UnsentMessages where MessageType = 'CURL'");
  };
  // The id is read once, here, because the row is gone after the upload has succeeded.
  const auto succeed = [&, id = std::stoul(upload("MessageId").at(0))] {
    ann->transfers.onTransferEnded(id, {{Circle::groupId, 7}, {}}, 200, "17");
  };
  // The trigger makes each insert into KGXRecords fail, so the upload ends with status 200 but its
  // file id can't be kept. The row must then stay, marked RemoteFail, until the same end is
  // reported without the trigger.
  run(ann->db.database(),
      "create trigger Refuse before insert on KGXRecords begin select raise(abort, 'no'); end");
  succeed();
  EXPECT_THAT(upload("State"), testing::ElementsAre("RemoteFail"));
  run(ann->db.database(), "drop trigger Refuse");
  succeed();
  EXPECT_THAT(upload("State"), testing::IsEmpty());
}

TEST(GroupMedia, NoKeyOfAMemberNamesAFile) {
  Circle circle(false);
  // Only the last is a plain positive number. A lenient parser would read 5 from "+5", "05" and
  // "5/../../x", though none of them is how 5 is written.
  for (const char* key : {"../../x", "/tmp/x", "5/../../x", "+5", "05", "-1", "0", "7"}) {
    send(circle, tables::pictures, Record::ofBytes(key, "bytes"));
    send(circle, tables::pictureCaptions, {key, "caption"});
    send(circle, tables::pictureFiles, {key, "|../x"});
    send(circle, tables::pictureComments + std::string(key), {"../x", "comment"});
  }
  circle.bob.ask(R"({"requestListAll":{"type":"groupPicture","id":"kgxpim://group/1"}})");

  const auto photos = circle.bob->pictures.options.photosDirectory;
  std::vector<std::string> written;
  // Starts one level above the photos, where "1/../../x.jpg" would end up, so a file outside them
  // is found as well.
  for (const auto& entry : std::filesystem::recursive_directory_iterator(photos.parent_path())) {
    if (entry.path().extension() == ".jpg")
      written.push_back(entry.path().lexically_relative(photos));
  }
  EXPECT_THAT(written, testing::UnorderedElementsAre("1/7.jpg", "1/7-thumb.jpg"));
}

// A few bytes, of which a picture of any size can be made.
TEST(GroupMedia, NoFileOfAMemberTakesAllMemory) {
  Circle circle(false);
  auto& pictures = circle.bob->pictures;
  std::uint64_t time = 7;
  for (const std::uint32_t width : {700, 5000}) {
    const std::string key = std::to_string(++time);
    send(circle, tables::pictures, {key, "no thumbnail"});
    send(circle, tables::pictureCaptions, {key, "caption"});
    std::string file = makeBmp(samplePixels(8, 8), {.bits = 8, .hasRuns = true});
    // Bytes 18 and 22 of a BMP begin its width and height, so a file made from 8 by 8 pixels
    // claims 700 by 700, which still gets a thumbnail, or 5000 by 5000, 25 million pixels, which
    // doesn't.
    for (const std::size_t field : {18, 22}) std::memcpy(&file[field], &width, sizeof width);
    const auto paths = pictures.files->getPicturePaths({Circle::groupId, time});
    ASSERT_TRUE(circle.bob->transfers.preparePictureDirectory(Circle::groupId));
    ASSERT_TRUE(yul::string::writeFile(paths.picture, file, 0600));
    pictures.incoming->downloadSucceeded({Circle::groupId, time});
    EXPECT_EQ(std::filesystem::exists(paths.thumbnail), width == 700);
  }
}

TEST(GroupMedia, WhatIsNoAppointmentIsNotKept) {
  Circle circle(false);
  send(circle, tables::calendar, Record::ofBytes("1f", "nonsense"));
  EXPECT_FALSE(circle.bob->db.hasRecord(Circle::groupId, tables::calendar, "1f"));
  EXPECT_EQ(timesShown(circle.bob, "groupCalendarAppointment"), 0u);
}

TEST(GroupMedia, AppointmentsBeyondTheCapacityAreShownLater) {
  Circle circle(false);
  auto& ann = circle.ann;
  for (int i = 0; i < 5; ++i) {
    ann.ask(R"({"requestListAdd":{"type":"groupCalendarAppointment","id":"kgxpim://group/1",
                "elements":[{"start":4000000000,"end":4000003600,"subject":"x"}]}})");
  }
  ann.shown.clear();
  // A manager with room for two at a time, over Ann's five appointments. The messages shown were
  // cleared before, so only its own count, and without interval or delay spinning the loop is
  // enough to send the rest.
  core::GroupCalendarManager calendar(
      {circle.loop, ann->profile, ann->db, ann->ui, *ann->emitter, ann->contacts,
       ann->notifications, ann->updates, ann->syncSender},
      {.sendCapacity = 2, .sendInterval = {}, .sendDelay = {}});

  std::vector<data::GroupCalendar> first;
  ASSERT_TRUE(calendar.getGroupCalendarAppointments(Circle::groupId, first, {}, true));
  EXPECT_EQ(first.size(), 2u);
  for (int pass = 0; pass < 10; ++pass) circle.loop.spin();
  EXPECT_EQ(timesShown(ann, "groupCalendarAppointment"), 2u);  // two more, and the last
}

}  // namespace
}  // namespace testing_support
