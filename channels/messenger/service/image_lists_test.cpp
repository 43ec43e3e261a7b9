#include "channels/messenger/service/image_lists.h"

#include <gtest/gtest.h>

#include "channels/steps.h"

namespace kmx::channels::json {
namespace {

std::string blob(const std::string& size, const std::string& alternatives) {
  return R"({"url":"full","fullRes":{)" + size + R"(},"altRes":[)" + alternatives + "]}";
}
const std::string small = R"({"res":"720x","url":"small"})";

ChannelAvatar avatarOf(const std::string& blob) {
  return readChannelAvatar(JsonReader(changeOf("id", "C1", "avatarUrl", blob)));
}

TEST(ImageLists, AWidePostImageAlsoComesAsWideAsTheScreen) {
  EXPECT_EQ(readPostImages(blob(R"("x":720,"y":9,"type":"png")", small)),
            R"([{"width":720,"height":9,"url":"full","type":"png"}])");
  EXPECT_EQ(readPostImages(blob(R"("x":1440,"y":2000000000)", R"({"res":"9x9"},)" + small)),
            R"([{"width":1440,"height":2000000000,"url":"full"},)"
            R"({"width":720,"height":1000000000,"url":"small"}])");
  EXPECT_EQ(readPostImages(blob(R"("x":721,"y":9)", "{}," + small)), std::nullopt);
}

TEST(ImageLists, AnAvatarIsFetchedAtMostAsWideAsTheScreen) {
  const auto wide = avatarOf(blob(R"("x":1440,"y":960,"size":5)",
                                  small + R"(,{"res":"32x16","url":"tiny"},{"res":"ax1","url":"u"},
                                              {"res":"99999999999x1","url":"u"},7)"));
  EXPECT_EQ(wide.imageUrl, "small");
  EXPECT_FALSE(wide.isFullResolution);
  EXPECT_EQ(wide.imageJson, R"([{"width":1440,"height":960,"size":5,"url":"full"},)"
                            R"({"width":720,"height":480,"url":"small"},)"
                            R"({"width":32,"height":16,"url":"tiny"}])");

  const auto withoutWidth = avatarOf(blob(R"("x":0,"y":9)", small));
  EXPECT_TRUE(withoutWidth.isFullResolution);
  EXPECT_EQ(withoutWidth.imageJson, R"([{"width":0,"height":9,"url":"full"}])");
  EXPECT_EQ(avatarOf("no JSON").imageUrl, std::nullopt);
}

TEST(ImageLists, ACommenterHasAvatarsOnlyIfOneCanBeRead) {
  const auto read = [](const std::string& avatars) {
    return readCommentAvatars(JsonReader(R"({"avatars":)" + avatars + "}"));
  };
  EXPECT_EQ(read(R"([{},{"cloudUrl":"u","resolution":"8x6"}])"),
            R"([{"width":8,"height":6,"url":"u"}])");
  EXPECT_EQ(read(R"([{"cloudUrl":"u","resolution":"8x"}])"), std::nullopt);
  EXPECT_EQ(read("null"), std::nullopt);
}

}  // namespace
}  // namespace kmx::channels::json
