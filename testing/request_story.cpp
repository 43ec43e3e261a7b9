/*
 * Plays requests to a phone and compares everything it shows with a table. The answers are first
 * joined, so that a list and its chunks become one Message, and then compared in number and order
 * with the expected array. startAnn() comes before play().
 */
#include "testing/request_story.h"

#include <algorithm>

namespace testing_support {
namespace {

std::string expand(std::string json) {
  for (std::size_t at; (at = json.find('~')) != json.npos;) json.replace(at, 1, "kmxpim://");
  return json;
}

struct Message {
  bool matches(const Json& pattern) const {
    if (!pattern.has(name)) return false;
    if (!body.has("type")) return body.matches(pattern[name]);
    const auto same = [&](const char* key) {
      // The key must be in both or in neither: an id that the pattern doesn't name is a mismatch.
      return body.has(key) == pattern.has(key) &&
             (!body.has(key) || body[key] == pattern[key].str());
    };
    const auto fits = [](const Json& element, const Json& one) { return element.matches(one); };
    return same("id") && same("cookie") &&
           std::ranges::equal(elements, pattern[name].items(), fits);
  }

  std::string name;  // of a list message with its type
  Json body;
  std::vector<Json> elements = {};
};

std::vector<Message> join(const std::vector<Json>& shown) {
  std::vector<Message> messages;
  for (const Json& one : shown) {
    const std::string name((*one.node().asObject().begin()).key);
    const Json body = one[name];
    // These follow the profile on timers of their own.
    if (one.matches(R"({"listChange":{"elements":[{"name":"channelsState"}]}})") ||
        one.matches(R"({"listChange":{"elements":[{"name":"dateOfBirthValidationState"}]}})")) {
      continue;
    }
    // A chunk adds no message of its own; its elements go to the message before it. A listAll of
    // users with chunks of 2 and 1 elements becomes one "listAll user" with 3.
    if (name != "listChunk") {
      messages.push_back({body.has("type") ? name + ' ' + body["type"].str() : name, body});
    }
    if (!body.has("type") || !body.has("elements")) continue;
    for (const Json& element : body["elements"].items())
      messages.back().elements.push_back(element);
  }
  return messages;
}

}  // namespace

void RequestStory::startAnn(const std::string& rows) {
  // The network is cut before the phone starts. The rows go in between setUp() and start(), after
  // Dan's, so they may refer to user 3.
  server.stopRelay();
  server.hold("*");
  ann.setUp({bob, cat});
  ann.sql(R"(
      insert into Users (UserId, RegIdIdent, Pin, DisplayName) values (3, 1004, '2d000004', 'Dan');
      insert into Invitations (InvitationId, UserId, Pin, Cookie, Direction, Status, InviteMethod,
        IsRead, Timestamp) values (11, 3, '2d000004', 1, 1, 0, 1, 0, 96);
      update ProfileEventFlags set HasNewInvite = 1;)" +
          rows);
  ann.start();
}

void RequestStory::play(std::initializer_list<Step> steps) {
  for (const auto& [request, shown, logged] : steps) {
    SCOPED_TRACE(request);
    // The search starts here, so a line from an earlier step doesn't pass for this one's.
    const auto logStart = logged.empty() ? 0 : ann.log().size();
    const auto answers = ann.answersTo(expand(request));
    const auto fits = [](const Message& message, const Json& one) { return message.matches(one); };
    EXPECT_TRUE(std::ranges::equal(join(answers), Json('[' + expand(shown) + ']').items(), fits))
        << "Expected: " << shown << "\nShown: " << testing::PrintToString(answers);
    if (logged.empty()) continue;
    EXPECT_TRUE(ann.log().find(expand(logged), logStart) != std::string::npos)
        << "Not logged: " << logged;
  }
}

}  // namespace testing_support
