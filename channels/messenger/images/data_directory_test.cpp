#include "channels/messenger/images/data_directory.h"

#include <gtest/gtest.h>

#include <fstream>

#include "channels/store/channel_data.h"
#include "testing/master_db.h"

namespace kmx::channels {
namespace {

namespace fs = std::filesystem;

TEST(DataDirectory, AnEarlierOneIsMovedOrElseRemoved) {
  testing_support::TestDb db;
  const fs::path earlier = db.folder() / "earlier", present = db.folder() / "present";
  db.config().channelsDirectory = present.string() + '/';
  db.reopen();
  prepareDataDirectory(db, {});
  const data::ChannelData channel(db, {.externalId = "C1"});
  const auto image = fs::path(std::to_string(*channel.id)) / "image1";
  std::ofstream(present / image) << "avatar";

  fs::rename(present, earlier);
  prepareDataDirectory(db, earlier);
  EXPECT_TRUE(fs::exists(present / image));

  fs::create_directories(earlier / "1");
  for (const auto& previous : {earlier, present, db.folder()}) {
    prepareDataDirectory(db, previous);
    EXPECT_TRUE(fs::exists(present / image)) << previous;
    EXPECT_FALSE(fs::exists(earlier));
  }
}

}  // namespace
}  // namespace kmx::channels
