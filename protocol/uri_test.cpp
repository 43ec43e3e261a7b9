#include "protocol/uri.h"

#include <gmock/gmock.h>

#include <functional>
#include <sstream>

#include "runtime/json/reader.h"

namespace kmx::protocol {
namespace {

TEST(Uri, NamesAnElementByTypeAndValue) {
  EXPECT_EQ(UserUri(-3).text(), "kmxpim://user/id/-3");
  EXPECT_EQ(ConversationUri("c1").text(), "kmxpim://conversation/c1");
  const auto user = UserUri::parse("kmxpim://user/id/007");
  EXPECT_EQ(user.value(), 7);
  EXPECT_EQ(user.text(), "kmxpim://user/id/007");
  EXPECT_EQ(user, UserUri(7));
  EXPECT_TRUE(UserUri().empty());
  EXPECT_FALSE(UserUri() == UserUri(0));
}

TEST(Uri, RefusesWhatIsNoUriOfItsType) {
  const struct {
    const char* text;
    const char* reason;
  } cases[] = {
      {"kmxpim://a/", "expected at least 12 characters"},
      {"KMXPIM://user/id/12", "expected 'kmxpim://' prefix"},
      {"kmxpim://useridvalue", "couldn't find '/' between type and value"},
      {"kmxpim://user/id/", "value is empty"},
      {"kmxpim://user/regid/5", "invalid type=user/regid expected=user/id"},
      {"kmxpim:///ab", "invalid type= expected=user/id"},
      {"kmxpim://user/id/abc", "invalid value data type: "},
      {"kmxpim://user/id/+-1", "invalid value data type: "},
      {"kmxpim://user/id/9223372036854775808", "invalid value data type: "},
  };
  for (const auto& [text, reason] : cases) {
    SCOPED_TRACE(text);
    try {
      UserUri::parse(text);
      ADD_FAILURE() << "accepted";
    } catch (const invalid_uri& e) {
      EXPECT_THAT(e.reason(), testing::StartsWith(reason));
      EXPECT_THAT(e.what(), testing::HasSubstr("'" + std::string(text) + "': "));
    }
  }
  EXPECT_EQ(*AnyUserUri::parse("kmxpim://user/regid/5").second(), UserRegIdUri(5));
  try {
    AnyUserUri::parse("kmxpim://app/pcid/5");
    ADD_FAILURE() << "accepted";
  } catch (const invalid_uri& e) {
    EXPECT_THAT(e.reason(), testing::HasSubstr("expected=user/id or invalid type"));
  }
}

TEST(Uri, ReadsOneWordOfAStream) {
  std::istringstream in("kmxpim://user/id/1 kmxpim://user/id/2");
  UserUri uri;
  EXPECT_TRUE(in >> uri);
  EXPECT_EQ(uri, UserUri(1));
  EXPECT_FALSE(in >> uri);  // the blank before the next word isn't skipped
  EXPECT_EQ(uri, UserUri(1));
}

TEST(Uri, StandsAloneInJson) {
  const auto read = [](const std::string& text) {
    return yul::json::parser::parse('"' + text + '"').as<ConversationUri>();
  };
  const std::string uri = "kmxpim://conversation/a";
  EXPECT_EQ(read(uri), ConversationUri("a"));
  for (const auto& text : {" " + uri, uri + " ", uri + " b", std::string("a"), std::string()}) {
    EXPECT_THROW(read(text), yul::json::parser::wrong_type) << text;
  }
}

}  // namespace
}  // namespace kmx::protocol
