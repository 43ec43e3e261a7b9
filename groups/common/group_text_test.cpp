/*
 * Checks the small text and byte formats of groups against fixed examples: numbers, cut and folded
 * text, Base45, URIs, conversation tags, member keys and member sets. Where a format is both
 * written and read, the tests go both ways and then feed in malformed input to pin down the
 * fallback, empty result or exception. Each test builds its own values, so they can run in any
 * order.
 */
#include "groups/common/text.h"

#include <gtest/gtest.h>

#include <sstream>

#include "groups/common/base45.h"
#include "groups/common/conversation_tag.h"
#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/member_key.h"
#include "groups/common/member_set.h"
#include "groups/common/uri.h"
#include "testing/captured_log.h"

using namespace kgx::utils;
using yul::pin::Pin;

namespace {

TEST(GroupText, NumbersTimesAndPins) {
  EXPECT_EQ(toString(10, 2), "0a");
  EXPECT_EQ(toString(-1), "ffffffff");
  EXPECT_EQ(toUpperHexString(std::uint64_t{0xABC}, 4), "0ABC");
  // A leading blank and 0x are passed over and reading ends at the z, which leaves 0x1F; with no
  // digit at all the fallback 7 comes back.
  EXPECT_EQ(hexToUint32(" 0x1fz", 7), 0x1Fu);
  EXPECT_EQ(hexToUint64("z", 7), 7u);
  // A single minus wraps around to the largest value, whereas 4294967296, one more than fits in 32
  // bits, gives the fallback.
  EXPECT_EQ(toNumberOr<std::uint32_t>("-1", 7), 0xFFFFFFFF);
  for (const char* bad : {"", "+", "1x", "4294967296", "--1"}) {
    EXPECT_EQ(toNumberOr<std::uint32_t>(bad, 7), 7u) << bad;
  }
  // Milliseconds are cut off, not rounded.
  EXPECT_EQ(toSecondsString(1999), "1");
  EXPECT_EQ(secondsStringToMs("12"), 12000u);
  EXPECT_EQ(toUint64(fromUint64(0x0102030405060708)), 0x0102030405060708u);
  // Seven bytes instead of eight give 0.
  EXPECT_EQ(toUint64("1234567"), 0u);
  EXPECT_EQ(splitIdAndPin(joinIdAndPin(42, Pin("1a2b"))), std::pair(42u, Pin("1a2b")));
  // An id that is no number becomes 0, but the PIN is still read.
  EXPECT_EQ(splitIdAndPin("x|1a2b"), std::pair(0u, Pin("1a2b")));

  std::ostringstream out;
  // With true, the raw text follows in parentheses, but only if something had to be escaped, so "a
  // b" stays bare.
  out << escape("a\n\1\\") << ' ' << escape("\1", true) << ' ' << escape("a b", true);
  EXPECT_EQ(out.str(), "a\\n\\01\\\\ \\01 (\1) a b");
}

TEST(GroupText, TextsAreCutBetweenCharacters) {
  const std::string text = "aé€😀";  // 1, 2, 3 and 4 bytes
  // Bytes left for each limit: at 5 the euro sign, which would end at byte 6, goes whole and 3
  // bytes stay.
  const std::size_t kept[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
  for (std::size_t limit = 0; limit < std::size(kept); ++limit) {
    std::string cut = text;
    truncateUtf8(cut, limit);
    EXPECT_EQ(cut, text.substr(0, kept[limit]));
  }
}

TEST(GroupText, FoldsAnswersToPasswords) {
  EXPECT_EQ(foldText("Ça va, Été!"), "cavaete");
  // The sharp s becomes two letters and ÿ loses its dots, but æ and ø only change case.
  EXPECT_EQ(foldText("Straße × ÿ ÆØ"), "strasseyæø");
  EXPECT_EQ(foldText("日本\u3000語"), "日本語");
  EXPECT_EQ(foldText("a\xFFz"), "az");
  // The old folding turns the Ç and each space into a d.
  EXPECT_EQ(foldTextLegacy("Ça va 1"), "dadvad1");
}

TEST(GroupText, Base45) {
  EXPECT_EQ(crc16(0xFFFF, "123456789"), 0x6F91);
  EXPECT_EQ(base45Encode("abc"), "BZB5JIB");
  // Even no bytes give two characters, which is why the empty text is refused below.
  EXPECT_EQ(base45Encode(""), "QP");
  EXPECT_EQ(base45Decode("QP"), "");
  // A leading zero byte doesn't come back.
  EXPECT_EQ(base45Decode(base45Encode(std::string("\0\1", 2))), "\1");
  std::string all;
  // Counts down so that the zero byte comes last and isn't lost.
  for (int i = 255; i >= 0; --i) all += static_cast<char>(i);
  EXPECT_EQ(base45Decode(base45Encode(all, "group"), "group"), all);
  // Covers missing, swapped, changed and lower-case characters and one outside the alphabet. The
  // last literal is split because \xFF would otherwise take the following B5 as more hex digits.
  for (const char* bad : {"", "Q", "PQ", "BZB5KIB", "bzb5jib", "BZB5JBI",
                          "B\xFF"
                          "B5JIB"}) {
    EXPECT_FALSE(base45Decode(bad)) << bad;
  }
}

TEST(GroupUri, HasOneTextForEachElement) {
  const struct {
    Uri uri;
    const char* text;
  } cases[] = {
      {Uri(Pin("2a3b4c5d")), "kmxpim://user/pin/2A3B4C5D"},
      {Uri::parse("kgxpim://user/pin/2a3b4c5d"), "kmxpim://user/pin/2A3B4C5D"},
      {Uri::member(Pin("2a3b4c5d"), 7), "kgxpim://groupContact/2A3B4C5D-7"},
      {Uri::contact(12), "kgxpim://groupContact/+12"},
      {Uri(Uri::Type::Group, "7"), "kgxpim://group/7"},
  };
  // Both prefixes parse to the same user URI, but it is written with kmxpim and its PIN in
  // capitals.
  for (const auto& c : cases) {
    EXPECT_EQ(c.uri.text(), c.text);
    EXPECT_EQ(Uri::parse(c.text), c.uri);
  }
  const Uri member = Uri::member(Pin("2a3b4c5d"), 7);
  EXPECT_EQ(member.getPin(), Pin("2a3b4c5d"));
  EXPECT_EQ(member.getSubId(), 7u);
  EXPECT_EQ(Uri::contact(12).getContactId(), 12u);
  EXPECT_EQ(Uri::contact(12).getSubId(), std::nullopt);
  EXPECT_THROW(Uri(Uri::Type::None, "1"), std::invalid_argument);

  // The first has 11 characters, one too few. A type may itself contain a slash, so user/qaid is
  // reported whole.
  const std::pair<std::string, std::string> bad[] = {
      {"kgxpim://ab", "expected at least 12 characters and kgxpim:// or kmxpim:// prefix"},
      {"http://example.org/a", "expected at least 12 characters and kgxpim:// or kmxpim:// prefix"},
      {"kgxpim://groupX", "couldn't find '/' between type and value"},
      {"kgxpim://folder/1", "unknown type=folder"},
      {"kgxpim://user/qaid/x", "unknown type=user/qaid"},
      {"kgxpim://group/", "value is empty"},
  };
  for (const auto& [text, reason] : bad) {
    try {
      Uri::parse(text);
      // Reached only when parse doesn't throw.
      ADD_FAILURE() << text;
    } catch (const invalid_uri& e) {
      EXPECT_EQ(e.what(), "kgx::utils::invalid_uri: " + text + ": " + reason);
    }
    EXPECT_EQ(Uri::parseOrNone(text), Uri());
  }
}

TEST(GroupUri, NamesConversationsByTag) {
  // The slash in the label is escaped so that it can't pass for a separator in the URI.
  const std::string tag = makeConversationTag(7, "a b/c");
  EXPECT_EQ(tag, "7-a%20b%2fc");
  EXPECT_EQ(getConversationTag(makeConversationUri(tag)), tag);
  const NameLookup nameOf = [](const std::string& label) {
    return label == "a b/c" ? ConversationName{7, "chat"} : ConversationName();
  };
  EXPECT_EQ(parseConversationUri("kgxpim://conversation/" + tag, nameOf),
            (ConversationName{7, "chat"}));
  // The first has a known label, but the lookup answers group 7, not 8; the others have an unknown
  // label, an empty one or no group number.
  for (const std::string bad : {"8-a%20b%2fc", "7-other", "7-", "7", "", "-a b/c"}) {
    EXPECT_EQ(parseConversationTag(bad, nameOf), ConversationName()) << bad;
  }

  const std::string uri = "kgxpim%3a%2f%2fconversation%2f7-a";
  EXPECT_EQ(uriFromQuery("https://x/?a=1&convID=" + uri + "&b=2").text(),
            "kgxpim://conversation/7-a");
  EXPECT_EQ(uriFromQuery("?convID=" + uri), Uri());  // nothing stands before the question mark
  // An empty convID is passed over in favour of pictureUri.
  EXPECT_EQ(uriFromQuery("https://x/?convID=&pictureUri=kgxpim://groupPicture/7_42").text(),
            makeGroupPictureUri(7, 42));
}

TEST(MemberKey, ReadsWhatItWrites) {
  const MemberKey keys{Pin("1"), false, "E", "SS"}, labels{Pin("1"), true, "kgx_e", "kgx_s"};
  // Marker 1, length 2, SS, then marker 2, length 1, E: the signing key goes first.
  EXPECT_EQ(keys.toBytes(), "\1\2SS\2\1E");
  EXPECT_EQ(MemberKey::deserialize(Pin("1"), keys.toBytes()), keys);
  EXPECT_EQ(MemberKey::deserialize(Pin("1"), labels.toBytes()), labels);
  // The unknown marker 7 is skipped together with its one-byte value.
  EXPECT_EQ(MemberKey::deserialize(Pin("1"), "\7\1x" + keys.toBytes()), keys);
  EXPECT_FALSE(MemberKey::deserialize(Pin("1"), "\3\1s\4\1e").keysAreLabels);
  // Nothing at all, no encryption key, a marker without a length, and a length of 5 with one byte
  // behind it.
  for (const char* bad : {"", "\1\1s", "\1\1s\2", "\1\1s\2\5e"}) {
    EXPECT_THROW(MemberKey::deserialize(Pin("1"), bad), io_error);
  }
}

TEST(MemberSet, TellsWhoIsNew) {
  const testing_support::CapturedLog quiet(0);
  MemberSet older, newer;
  older.push_back(1, "a");
  older.push_back(2, "c");
  newer.push_back(1, "a");
  newer.push_back(1, "b");          // taken
  newer.push_back(9, "123456789");  // no PIN
  // Registration 2 had the PIN c before, so it counts as updated, not added.
  newer.push_back(2, "b");
  // An empty PIN is accepted and stored as the null one.
  newer.push_back(3, "");
  std::vector<Member> added, updated;
  EXPECT_TRUE(newer.getDelta(older, added, updated));
  EXPECT_EQ(added, (std::vector<Member>{{3, Pin()}}));
  EXPECT_EQ(updated, (std::vector<Member>{{2, Pin("b")}}));
  older.serverGroupId = "other";
  EXPECT_FALSE(newer.getDelta(older, added, updated));
}

}  // namespace
