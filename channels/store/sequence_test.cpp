/*
 * Pins down the text keys, the check of external ids, the error family, the names of join reasons
 * and the JSON of search results. The cases need no database; parsed keys are turned into short
 * texts, so that one table can hold successes and failures alike.
 */
#include "channels/store/sequence.h"

#include <gmock/gmock.h>

#include <sstream>

#include "channels/store/record.h"
#include "channels/store/search_results.h"
#include "runtime/json/writer.h"

namespace kmx::channels::data {
namespace {

// A key as "time id", an answer's as "time id < time id".
std::string text(const std::optional<PostKey>& key) {
  return key ? std::to_string(key->timePosted) + ' ' + key->externalId : "none";
}
std::string text(const std::optional<CommentKey>& key) {
  if (!key) return "none";
  // The conversion to PostKey drops the parent and so picks the overload above; passing `key`
  // itself would recurse without end.
  return text(std::optional<PostKey>(*key)) + (key->parent ? " < " + text(key->parent) : "");
}

TEST(Sequence, IsReadAsItWasWritten) {
  EXPECT_EQ(makeSequence(42, "abc"), "000000000000042 abc");
  EXPECT_EQ(makeSequence(42, "abc", true), "000000000000042 abc;");
  EXPECT_EQ(makeSequence(1234567890123456, "a"), "1234567890123456 a");
  EXPECT_EQ(makeSequence(1, "p", 42, "abc"), "000000000000001 p 000000000000042 abc;");

  // The same text is read in three ways. "1 p 42" is a valid post with the id "p 42", but no
  // comment, as "42" lacks an id. Twenty nines exceed 64 bits, so that time is refused rather than
  // cut off.
  const struct {
    const char* sequence;
    const char* post;     // as a post's
    const char* comment;  // as a comment's
    // Copies the field before it when a row gives no fourth text, so `comment` must be declared
    // first.
    const char* unstrippedComment = comment;
  } cases[] = {
      {"000000000000042 abc", "42 abc", "42 abc"},
      {"000000000000042 abc;", "42 abc;", "42 abc", "42 abc;"},
      {"1 p 42 abc;", "1 p 42 abc;", "42 abc < 1 p", "42 abc; < 1 p"},
      {"1 p 42", "1 p 42", "none"},
      {"1 p 42 abc d", "1 p 42 abc d", "none"},
      {"1 p x abc", "1 p x abc", "none"},
      {"1  42 abc", "1  42 abc", "none"},
      {"abc", "none", "none"},
      {" abc", "none", "none"},
      {"42 ", "none", "none"},
      {"4x abc", "none", "none"},
      {"-1 abc", "none", "none"},
      {"99999999999999999999 abc", "none", "none"},
      {"", "none", "none"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sequence);
    EXPECT_EQ(text(parseSequence(c.sequence)), c.post);
    EXPECT_EQ(text(parseCommentSequence(c.sequence)), c.comment);
    EXPECT_EQ(text(parseCommentSequence(c.sequence, false)), c.unstrippedComment);
  }
}

TEST(Sequence, OtherKeys) {
  EXPECT_EQ(makePostTagId("C~1", "p/1"), "C~1_p%2f1");
  EXPECT_EQ(splitPostTagId("a_b_c"), std::pair(std::string("a"), std::string("b_c")));
  // No separator, an empty part on either side, and an empty text.
  for (const char* bad : {"ab", "_b", "a_", ""}) EXPECT_FALSE(splitPostTagId(bad)) << bad;

  EXPECT_EQ(makeIndexKey(12), "0000000012");
  // A number wider than the padding is kept whole.
  EXPECT_EQ(makeIndexKey(12345678901), "12345678901");
  EXPECT_EQ(parseIndexKey("0000000012"), 12u);
  EXPECT_EQ(parseIndexKey("0000000000"), 0u);
  EXPECT_FALSE(parseIndexKey("12a"));
}

TEST(ExternalId, HasFewCharacters) {
  for (const auto& good : {std::string("abc-1.x~y_z"), std::string(255, 'A')}) {
    EXPECT_TRUE(isValidExternalId(good)) << good;
  }
  // The lengths 0 and 256 lie just outside the limits. The string with the zero byte needs its
  // explicit length, or it would end after the "a" and be valid.
  for (const auto& bad :
       {std::string(), std::string(256, 'A'), std::string("a b"), std::string("../a"),
        std::string("a%"), std::string("\xc3\xa4"), std::string("a\0", 2)}) {
    EXPECT_FALSE(isValidExternalId(bad)) << bad;
  }
}

TEST(ChannelStoreErrors, AreOneFamily) {
  try {
    throw invalid_remote_data("no id");
  } catch (const yul::db::db_error&) {
    FAIL() << "taken for a database error";
  } catch (const kmx::data::exception& e) {
    EXPECT_STREQ(e.what(), "kmx::channels::data::invalid_remote_data: no id");
  }
  EXPECT_STREQ(invalid_sequence("x").what(), "kmx::channels::data::invalid_sequence: \"x\"");
}

TEST(ChannelJoinReason, IsReadByName) {
  const auto read = [](const char* word) {
    std::istringstream in(word);
    auto reason = ChannelJoinReason::unknown;
    in >> reason;
    // A failed stream gives -1, which tells an unknown word from `unknown`, whose value is 0.
    return in ? static_cast<int>(reason) : -1;
  };
  EXPECT_EQ(read("promotedPost"), 6);
  EXPECT_EQ(read("PromotedPost"), -1);
  std::ostringstream out;
  // 14 is one past the last named value, so it is printed with its code instead of a name.
  out << ChannelJoinReason::autoSubscribe << ' ' << static_cast<ChannelJoinReason::type>(14);
  EXPECT_EQ(out.str(), "autoSubscribe *unknown* [code=14]");
}

TEST(SearchResults, Elements) {
  std::string channel, subscriber;
  {
    // Each writer ends with its block, before its text is compared.
    JsonWriter element(channel);
    SearchedChannel(3, ChannelExternalUri("C1")).toJson(element);
  }
  {
    JsonWriter element(subscriber);
    SearchedChannelSubscriber(4, protocol::UserRegIdUri(7), "Ann", R"([{"url":"u"}])")
        .toJson(element);
  }
  EXPECT_EQ(channel, R"({"id":"0000000003","uri":"kmxpim://channel/ex/C1"})");
  // The avatars appear as a nested array, not as a quoted string.
  EXPECT_EQ(subscriber, R"({"id":"0000000004","displayName":"Ann",)"
                        R"("userUri":"kmxpim://user/regid/7","avatars":[{"url":"u"}]})");
}

}  // namespace
}  // namespace kmx::channels::data
