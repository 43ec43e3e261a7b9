/*
 * Follows shared images through their whole life in a test database: creation, replacement,
 * lookup, a failed write and removal. The steps build on each other, since the counts and the file
 * name "1" depend on what was created before.
 */
#include "store/messages/texts/shared_post_image.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "runtime/json/errors.h"
#include "runtime/json/reader.h"
#include "runtime/text/files.h"
#include "store/messages/texts/text_message_context.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

namespace fs = std::filesystem;
using testing_support::element;

TEST(SharedChannelPostImage, StaysWithItsMessage) {
  testing_support::TestDb db;
  const auto context = [&] {
    return TextMessageContext(db, TextMessageContext::Type::SharedChannelPost, JsonReader("{}")).id;
  };
  const auto create = [&](std::int64_t context, const std::string& image) {
    return SharedChannelPostImage::create(db, "https://h/../1", context, image);
  };
  const auto contents = [](const SharedChannelPostImage& image) {
    std::string bytes;
    EXPECT_TRUE(yul::string::readFile(*image.path, bytes));
    return bytes;
  };
  const auto folder = db.folder() / "posts";
  // No context exists yet, so creation fails and doesn't even make the folder.
  EXPECT_THROW(create(9, "image"), not_found);
  EXPECT_FALSE(fs::exists(folder));

  const auto first = context(), second = context();
  create(first, "old");
  // A second image for the same context and address replaces the first, so two rows are counted
  // below, not three.
  const auto image = create(first, "image");
  EXPECT_EQ(image.path, folder / "1");
  EXPECT_EQ(contents(image), "image");
  EXPECT_EQ(contents(create(second, "other")), "other");
  EXPECT_EQ(db.value("select count(*) from SharedChannelPostImages"), "2");
  const auto expected =
      R"({"imageId":{"url":"https://h/../1","textMessageContextId":"1"},"url":"file://)" +
      *image.path + "\"}";
  // An element that was written out can be read back and gives the same text.
  EXPECT_EQ(element(SharedChannelPostImage({.db = db}, JsonReader(expected))), expected);
  EXPECT_THROW(SharedChannelPostImage(db, "https://h/2", first), not_found);
  // The id must be an object, not a string.
  EXPECT_THROW(SharedChannelPostImage({.db = db}, JsonReader(R"({"imageId":"1"})")),
               yul::json::parser::wrong_type);

  // What can't be written leaves no row, and the former image as it was.
  fs::create_directory(folder / "1.part");
  // The directory occupies the name "1.part", which makes writing the new image fail.
  EXPECT_THROW(create(first, "newer"), yul::db::db_error);
  EXPECT_EQ(contents(image), "image");
  fs::remove(folder / "1.part");

  // Both contexts are still there, so this must spare their images.
  EXPECT_TRUE(SharedChannelPostImage::removeUnreferenced(db));
  EXPECT_TRUE(fs::exists(*image.path));
  // Removing the context takes its image file along, without a call to removeAll here.
  EXPECT_TRUE(TextMessageContext::remove(db, first));
  EXPECT_FALSE(fs::exists(*image.path));
  EXPECT_TRUE(SharedChannelPostImage::removeAll(db, second));
  EXPECT_TRUE(fs::is_empty(folder));
  EXPECT_EQ(db.value("select count(*) from SharedChannelPostImages"), "0");
}

}  // namespace
}  // namespace kmx::data
