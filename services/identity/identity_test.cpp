#include <gmock/gmock.h>

#include <thread>

#include "platform/ids.h"
#include "platform/tokens.h"
#include "ports/device/init_error.h"
#include "runtime/io/async_loop.h"
#include "services/identity/qaid_client.h"
#include "services/identity/token_client.h"
#include "services/identity/token_manager.h"
#include "testing/captured_log.h"
#include "testing/master_db.h"
#include "testing/platform.h"

using namespace std::chrono_literals;
using kmx::core::TokenClient;
using kmx::marlow::QaidClient;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using yul::qaid::Status;
using yul::qaid::TokenCallback;
using yul::qaid::TokenManager;

namespace {

std::string describe(Status::type status, const std::optional<std::string>& token,
                     const std::optional<std::string>& secret,
                     std::optional<std::chrono::milliseconds> lifetime) {
  std::ostringstream line;
  line << status;
  if (token) line << ' ' << *token << ' ' << secret.value();
  if (lifetime) line << ' ' << lifetime->count();
  return line.str();
}

}  // namespace

struct IdentityTest : testing::Test {
  TokenCallback note() {
    return [this](auto... parts) { answers.push_back(describe(parts...)); };
  }
  void waitFor(std::size_t count) {
    while (answers.size() < count) {
      loop.spin();
      std::this_thread::sleep_for(100us);
    }
  }

  yul::io::AsyncLoop loop;
  std::vector<std::string> answers;
  const testing_support::CapturedLog log;
};

TEST_F(IdentityTest, TokensComeFromTheDevicesAccount) {
  const testing_support::TempDir folder;
  QaidClient client(loop, ids_get_token);
  EXPECT_THROW(QaidClient(loop, ids_get_token), kmx::core::init_error);

  testing_support::setPlatform(folder.path(), {});
  EXPECT_TRUE(client.requestKmxToken(note()));
  waitFor(1);
  EXPECT_THAT(answers, ElementsAre("TemporaryFailure"));

  testing_support::setPlatform(folder.path(), {{"identity.account", "ann"}, {"identity.key", "k"}});
  EXPECT_TRUE(client.requestZdrsToken([&](auto status, auto& token, auto& secret, auto lifetime) {
    EXPECT_EQ(status, Status::Ok);
    EXPECT_THAT(*token, testing::StartsWith("ann;urn:qaid:v1:zdrs-xplatform;"));
    EXPECT_TRUE(platform::tokens::isGenuine(*token, "k"));
    EXPECT_FALSE(platform::tokens::isGenuine("x" + *token, "k"));
    EXPECT_EQ(*secret, platform::tokens::secretOf(*token, "k"));
    EXPECT_EQ(lifetime, 1h);
    EXPECT_THAT(log.text(), Not(HasSubstr(*token)));
    EXPECT_THAT(log.text(), Not(HasSubstr(*secret)));
    // The library has gone on; a callback may ask for more.
    client.requestTagToken(note());
  }));
  waitFor(2);
}

TEST_F(IdentityTest, TheLibrarysAnswersAreUnderstood) {
  using Parameters = std::vector<ids_token_param_s>;
  const struct {
    const char* token;
    Parameters parameters;
    int failure;
    const char* answer;
  } cases[] = {
      {"t", {{"TOKEN_SECRET", "s"}, {"EXPIRES_IN", "3600"}}, 0, "Ok t s 3600000"},
      {"t", {{"EXPIRES_IN", "9"}, {"EXPIRES_IN", "-5"}, {"TOKEN_SECRET", "s"}}, 0, "Ok t s"},
      {"t", {{"EXPIRES_IN", "+9"}, {"EXPIRES_IN", "abc"}, {"TOKEN_SECRET", "s"}}, 0, "Ok t s 9000"},
      {"t",
       {{"EXPIRES_IN", ""}, {"X", "y"}, {"TOKEN_SECRET", nullptr}, {"TOKEN_SECRET", "s"}},
       0,
       "Ok t s"},
      {"t", {{"EXPIRES_IN", "3600"}}, 0, "PermanentFailure"},
      {nullptr, {{"TOKEN_SECRET", "s"}}, 0, "PermanentFailure"},
      {nullptr, {}, 50011, "TemporaryFailure"},
      {nullptr, {}, 50001, "PermanentFailure"},
      {nullptr, {}, -1, "PermanentFailure"},
  };
  unsigned next = 0;
  QaidClient client(loop, [&](auto*, auto*, auto*, auto* onToken, auto* onFailure, void* user,
                              unsigned* id) {  // answers at once
    const auto& c = cases[next];
    *id = ++next;
    if (c.failure) {
      onFailure(*id, c.failure, nullptr, user);
    } else {
      onToken(*id, c.token, static_cast<int>(c.parameters.size()), c.parameters.data(), user);
    }
    return 0;
  });
  std::vector<std::string> expected;
  for (const auto& c : cases) {
    EXPECT_TRUE(client.requestKmxToken(note()));
    expected.push_back(c.answer);
  }
  EXPECT_THAT(answers, IsEmpty());
  waitFor(next);
  EXPECT_EQ(answers, expected);
}

TEST_F(IdentityTest, TokensAreRenewed) {
  // What a server of tokens says, in turn; a missing answer stands for a request that can't start.
  struct Answer {
    Status::type status;
    std::optional<std::chrono::milliseconds> lifetime = {};
  };
  std::deque<std::optional<Answer>> script;
  std::vector<bool> rejected;
  TokenCallback waiting;
  const auto fetch = [&](TokenCallback callback, bool serverRejected) {
    rejected.push_back(serverRejected);
    waiting = std::move(callback);
    if (script.empty()) return true;
    const auto answer = script.front();
    script.pop_front();
    if (!answer) return false;
    loop.schedule(
        [callback = waiting, answer] {
          answer->status == Status::Ok ? callback(Status::Ok, "t", "s", answer->lifetime)
                                       : callback(answer->status, {}, {}, {});
        },
        "answer", 0ms);
    return true;
  };
  int refused = 0, called = 0, heard = 0;
  TokenManager manager(
      false, loop, {.kmx = fetch}, [&] { ++refused; }, 5ms);
  EXPECT_FALSE(manager.ad());
  auto& token = manager.kmx();
  const auto second = token.addListener([&] { ++heard; });
  TokenManager::Token::Listener first = token.addListener([&] {
    token.removeListener(first);
    ++heard;
  });
  token.getToken([&] { ++called; });
  EXPECT_THAT(rejected, IsEmpty());

  script = {std::nullopt, Answer{Status::TemporaryFailure}, Answer{Status::PermanentFailure},
            Answer{Status::Ok, 1ms}, Answer{Status::Ok, std::chrono::milliseconds::max()}};
  manager.enable();
  token.getToken([&] { ++called; }, true);
  while (!script.empty() || heard < 3) loop.spin();
  EXPECT_THAT(rejected, ElementsAre(false, true, false, false, false));
  EXPECT_EQ(std::tie(refused, called, heard), std::make_tuple(1, 2, 3));
  EXPECT_EQ(token.secret(), "s");

  // What was asked for before the manager was disabled doesn't count any more.
  token.getToken();
  manager.disable();
  EXPECT_FALSE(token.token());
  waiting(Status::Ok, "old", "s", {});
  EXPECT_FALSE(token.token());
  token.removeListener(second);
}

TEST_F(IdentityTest, TheServiceTokenIsKept) {
  testing_support::TestDb db;
  std::vector<TokenClient::AuthTokenState::type> states;
  std::vector<std::string> fetched;
  TokenCallback fetch;
  std::optional<TokenClient> client;
  const auto start = [&] {
    client.emplace(
        loop, db, [&] { states.push_back(client->getAuthTokenState()); },
        [&](const std::string& authToken, TokenCallback callback) {
          fetched.push_back(authToken);
          fetch = std::move(callback);
        },
        4h);
  };
  using State = TokenClient::AuthTokenState;
  start();
  EXPECT_EQ(client->getAuthTokenState(), State::Needed);
  client->getKmxToken(note(), false);
  client->setAuthToken("auth");
  EXPECT_THAT(states, ElementsAre(State::Needed, State::Ok));
  fetch(Status::TemporaryFailure, {}, {}, {});
  client->getKmxToken(note(), false);
  fetch(Status::Ok, {}, "hush", 1h);  // a token that isn't there
  client->getKmxToken(note(), false);
  fetch(Status::Ok, "token", "hush", 1h);
  EXPECT_THAT(answers,
              ElementsAre("TemporaryFailure", "TemporaryFailure", "Ok token hush 2700000"));
  EXPECT_THAT(fetched, ElementsAre("auth", "auth", "auth"));

  answers.clear();
  start();  // as after a restart
  EXPECT_EQ(client->getAuthTokenState(), State::Ok);
  client->getKmxToken(note(), false);
  waitFor(1);
  EXPECT_THAT(answers.front(), testing::StartsWith("Ok token hush 26"));

  // Refused while an answer was on its way: that one waits for the next token.
  client->getKmxToken(note(), false);
  client->getKmxToken(note(), true);
  loop.spin();
  client->setAuthToken("new");
  fetch(Status::PermanentFailure, {}, {}, {});
  EXPECT_EQ(client->getAuthTokenState(), State::Rejected);
  EXPECT_EQ(answers.size(), 1u);
  client->setAuthToken("newer");
  fetch(Status::Ok, "newest", "hush", 100h);
  EXPECT_THAT(answers,
              ElementsAre(testing::_, "Ok newest hush 10800000", "Ok newest hush 10800000"));
  EXPECT_THAT(log.text(), Not(testing::AnyOf(HasSubstr("hush"), HasSubstr("newest"))));
}
