/*
 * Fixes the byte format of context data by reading hex, checking the end of the JSON element and
 * writing the bytes again. The tests cover known kinds, unknown entries and damaged input. They
 * share one reader with a fixed record and context, so the expected ids and paths follow from its
 * values.
 */
#include <gmock/gmock.h>

#include "groups/core/messages/message_kinds.h"
#include "runtime/db/errors.h"
#include "runtime/json/writer.h"
#include "testing/hex.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing_support::fromHex;
using testing_support::toHex;

// The bytes that members' programs must agree on.
namespace kgx::data {
namespace {

const std::string hi = "01 04 01 02 48 69";

// Time 345, group 17 and directory D reappear in the expectations as 17_345 and D/17/345.jpg. The
// sticker callback does nothing but must be there, as the reader calls it without a test.
std::unique_ptr<GroupMessage> read(const std::string& hex) {
  auto record = database::Record::ofBytes("159/2a000001", fromHex(hex));
  record.time = 345;
  return GroupContextMessage::fromRecord(record, {17, true, {}, "D", [](GroupStickerMessage&) {}});
}

std::string elementOf(const GroupMessage& message) {
  std::string text;
  {
    // The block ends the writer before the text is returned, so that the closing brace is in it.
    JsonWriter element(text);
    message.toJson(element);
  }
  return text;
}

TEST(GroupMessage, EachKindIsWrittenAsItWasRead) {
  // In the quote, 07 d0 is 2000 ms, which the element shows as 2 seconds.
  const std::pair<std::string, std::string> kinds[] = {
      {"", R"("message":"Hi","messageId":"159/2a000001","type":"Text")"},
      {" 02 06 01 01 70 02 01 73", R"("type":"Sticker")"},
      {" 04 03 01 01 63", R"("message":"c","messageId":"159/2a000001","type":"Photo",)"
                          R"("pictureUri":"kgxpim://groupPicture/17_345")"},
      {" 05 0f 01 00 02 01 71 03 08 00 00 00 00 00 00 07 d0",
       R"("quote":{"text":"q","timestamp":"2"})"},
      {" 06 03 01 01 01", R"("systemType":"Expired")"},
      {" 07 03 01 01 02", R"("systemType":"Screencap")"},
      {" 08 1f 01 01 75 04 01 66 06 17 01 01 74 02 08 00 00 00 00 00 00 00 03 "
       "03 08 00 00 00 00 00 00 00 04",
       R"("sharedUrl":{"url":"u","filename":"f","thumbnails":[{"url":"t","x":3,"y":4}]})"},
      {" 09 00", R"("type":"Text")"},
      {" 0a 07 01 01 63 02 02 ff d8", R"("picture":{"caption":"c","picturePath":"D/17/345.jpg"})"},
  };
  for (const auto& [entry, members] : kinds) {
    const auto message = read(hi + entry);
    EXPECT_THAT(elementOf(*message), EndsWith(members + '}'));
    EXPECT_EQ(toHex(*message->toRecord().bytes()), hi + entry);
    EXPECT_EQ(*message->toTextRecord().text(), "\u200BHi");
  }
}

TEST(GroupMessage, WhatIsUnknownIsSkipped) {
  EXPECT_EQ(toHex(*read(hi + "0b 02 aa bb")->toRecord().bytes()), hi);
  // The 07 entry takes six bytes: its marker 9 is skipped and type 2 is kept. The last 05 is not
  // reached, because reading ends with the first known kind.
  EXPECT_EQ(toHex(*read(hi + "07 06 09 01 ff 01 01 02 05")->toRecord().bytes()),
            hi + " 07 03 01 01 02");
}

TEST(GroupMessage, WhatIsDamagedIsRefused) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "empty data"},
      {"03 00", "unknown data and corrupt alternateText"},
      {"01 05 01 02 48", "GroupContextMessage corrupt data"},
      {"0b 8f ff ff ff 7a", "GroupContextMessage corrupt data"},  // would lead back to its start
      {"05 06 03 04 00 00 00 01", "GroupQuoteMessage corrupt data"},
      {"08 04 06 02 02 08", "GroupSharedUrlMessage corrupt data"},
  };
  for (const auto& each : cases) {
    EXPECT_THAT([&] { read(each.first); },
                testing::ThrowsMessage<yul::db::db_error>(HasSubstr(each.second)));
  }
}

}  // namespace
}  // namespace kgx::data
