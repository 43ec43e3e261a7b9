#include <gmock/gmock.h>

#include "programs/server/server.h"
#include "runtime/text/printed.h"
#include "services/digest/tag_client.h"
#include "testing/captured_log.h"
#include "testing/master_db.h"
#include "testing/web_client.h"

using namespace std::chrono_literals;
using namespace yul::pavane;
using server::HttpServer;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using yul::http::Method;

namespace {

const HttpServer::Reply challenge{
    .status = 401,
    .headers = {
        R"(WWW-Authenticate: Basic realm="a, b", QAIDDigest realm="r",nonce=n, opaque="o")"}};

struct DigestClients : testing::Test, testing_support::WebClient {
  QaidDigestClient::Options options() { return {"u", "pa55", 90s, 1000, service.url("")}; }

  std::vector<HttpServer::Request> requests;  // read them when all has settled
  std::deque<HttpServer::Reply> replies;
  HttpServer service{[this](const auto& request) {
    requests.push_back(request);
    HttpServer::Reply reply = replies.at(0);
    replies.pop_front();
    return reply;
  }};
};

TEST(QaidDigest, ChallengesAreFoundAmongOthers) {
  const std::pair<std::string, const char*> cases[] = {
      {R"(QAIDDigest realm="r", nonce="n", opaque="o")", "r n o"},
      {R"(Negotiate, Basic realm="QAIDDigest x,\"" ,QAIDDigest opaque=o,x=y , nonce=n,realm=r, Z)",
       "r n o"},
      {R"(QAIDDigest realm="", nonce="a\"b", opaque=o)", R"("" a\"b o)"},
      {R"(QAIDDigest realm="r", nonce="n")", "incomplete"},
      {R"(QAIDDigest realm="r", nonce="n", opaque="o)", "incomplete"},
      {R"(qaiddigest realm="r", nonce="n", opaque="o")", "none"},
      {"Basic realm=\"" + std::string(90000, 'x'), "none"},
  };
  for (const auto& [header, expected] : cases) {
    const testing_support::CapturedLog quiet(2);
    const auto found = QaidDigestClient::findDigestHeader(header);
    const auto read = found ? QaidDigestClient::parseDigestHeader(*found) : std::nullopt;
    EXPECT_EQ(read    ? read->realm + ' ' + read->nonce + ' ' + read->opaque
              : found ? "incomplete"
                      : "none",
              expected)
        << header.substr(0, 100);
  }
}

TEST_F(DigestClients, AChallengeIsAnsweredOnceAndRemembered) {
  const testing_support::CapturedLog log;
  const QaidDigestClient known(http, testing_support::crypto(), {"u", "p", 1s, 0, ""},
                               tokens.kmx());
  EXPECT_EQ(known.calculateDigest({"r", "n", ""}, "s", Method::PUT, "tag/a/b"),
            "c776bddedcfa646e6b02ba37e07424eb");

  QaidDigestClient client(http, testing_support::crypto(), options(), tokens.kmx());
  std::vector<int> statuses;
  const auto put = [&](const char* path) {
    const bool sent = client.send({[&](auto& response) { statuses.push_back(response.status); },
                                   "client", path, Method::PUT, "{}"});
    settle();
    return sent;
  };
  EXPECT_FALSE(put("/a"));  // the token is still to come
  EXPECT_FALSE(put("/\"a"));
  replies = {challenge, {}, {}, challenge, challenge};
  EXPECT_TRUE(put("/a") && put("/b") && put("/c"));

  EXPECT_THAT(statuses, ElementsAre(200, 200, 401));
  EXPECT_EQ(tokensAsked, 2);
  ASSERT_EQ(requests.size(), 5u);
  EXPECT_EQ(requests[0].headers.get("X-Pavane-User-Auth"), "");
  EXPECT_EQ(requests[1].headers.get("X-Pavane-User-Auth"), "QAIDDigest the token");
  EXPECT_EQ(requests[1].body, "{}");
  const std::string secret = *tokens.kmx().secret();
  EXPECT_EQ(requests[2].headers.get("X-Pavane-Authorization"),
            R"(QAIDDigest username="u", realm="r", nonce="n", uri="/b", nc="2", response=")" +
                client.calculateDigest({"r", "n", ""}, secret, Method::PUT, "/b") +
                R"(", opaque="o")");
  EXPECT_THAT(requests[4].headers.get("X-Pavane-Authorization"), HasSubstr(R"(nc="1")"));
  for (const auto& word : {secret, std::string("pa55"), std::string("the token")}) {
    EXPECT_THAT(log.text(), Not(HasSubstr(word)));
  }
}

TEST(ClientHeader, EachKindHasItsFacts) {
  using Kind = ClientHeader::Kind;
  ClientHeader header;
  header.update({.sw = "720", .pin = "2a", .adt = true});
  const std::string shared =
      R"(device="",platform="",os="",app_version="",pin="2a",country="",carrier="")";
  EXPECT_EQ(header.getValue(Kind::Channels, 0), shared);
  EXPECT_EQ(header.getValue(Kind::Tag, 0), shared + R"(,bua="",adt="1")");
  EXPECT_THAT(header.getValue(Kind::Ad, 86400 * 3, "wifi"),
              testing::ContainsRegex(R"(,mf="",sw="720",.*,adt="1",time="..., 0. Jan 1970 )"
                                     R"(..:..:00 [-+]....",ct="wifi"$)"));
  header.update({.override = "all", .adt = std::optional<bool>()});
  EXPECT_EQ(header.getValue(Kind::Ad, 0), "all");
  header.update({.clearOverride = true});
  EXPECT_THAT(header.getValue(Kind::Tag, 0), EndsWith(R"(,bua="")"));
}

TEST_F(DigestClients, TagsAreSavedAndCounted) {
  const ClientHeader header;
  const auto make = [&](unsigned batch) {
    return TagClient(http, testing_support::crypto(), header, options(), tokens.kmx(),
                     ClientHeader::Kind::Tag, batch);
  };
  EXPECT_THROW(make(51), std::invalid_argument);
  TagClient tags = make(2);
  settle();
  std::vector<std::string> heard;
  const auto note = [&](auto status, const auto& result) {
    heard.push_back(yul::string::printed(status, ' ', testing::PrintToString(result)));
  };
  const auto exchange = [&](int status, const char* body, auto request) {
    replies = {{.status = status, .body = body}, {.status = status, .body = body}};
    requests.clear(), heard.clear();
    EXPECT_TRUE(request());
    settle();
    return requests.at(0).method + ' ' + requests[0].target + ' ' + requests[0].body + " -> " +
           heard.at(0);
  };
  const TagClient::TagDetail hype{.id = "1", .path = "HYPE", .tag = "a/b", .parentIds = {"c"}};

  EXPECT_EQ(
      exchange(201, R"({"HYPE":[{"count":3}]})", [&] { return tags.saveTag(hype, true, note); }),
      R"(PUT /tag/HYPE/a%2fb?getCount=true&version=8 {"parentIds":["c"]} -> Success (3))");
  EXPECT_EQ(exchange(404, "", [&] { return tags.deleteTag("HYPE", "a", {}, false, note); }),
            "POST /tag/HYPE/a?version=8 {} -> PermanentError (nullopt)");
  EXPECT_THAT(exchange(200, "<html>", [&] { return tags.saveTag(hype, false, note); }),
              EndsWith("TemporaryError (nullopt)"));
  EXPECT_EQ(exchange(200, "{}", [&] { return tags.getCount("a", {"READ"}, note); }),
            R"(POST /tag/count?version=8 {"tags":["READ"],"ids":["a"]} -> TemporaryError {})");
  EXPECT_EQ(
      exchange(500, R"({"results":[7,{"id":"1","statusCode":201}]})",
               [&] { return tags.saveTags({hype}, note); }),
      R"(POST /tag?version=8 {"tags":[{"id":"1","path":"HYPE/a%2fb","tag":{"parentIds":["c"]}}]})"
      R"( -> TemporaryError { ("1", Success) })");
  EXPECT_FALSE(tags.saveTags({hype, hype, hype}, note));
  EXPECT_THAT(exchange(200, R"({"X":1,"READ":[{"id":"a","count":-1},{"id":"a","count":2}]})",
                       [&] {
                         return tags.getCountsForIds({"READ"}, {"a", "b", "c"}, note);
                       }),
              EndsWith(R"( -> Success { ("READ", { ("a", 0) }) })"));
  EXPECT_EQ(heard.size(), 2u);  // batches
}

}  // namespace
