#include "testing/chat_story.h"

namespace {

using namespace testing_support;

using Writing = ChatStory;

TEST_F(Writing, ATextIsSentDeliveredAndRead) {
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, bob);
  ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", chat);
  ann.seesIn("message", R"({"id":"1","status":"Sending","message":"hello"})");
  reaches(ann, "1", "Sent");
  reaches(ann, "1", "Delivered");
  const Json text = gets(bob, "hello");
  bob.sees(R"({"listAdd":{"type":"conversation"}})");
  bob.seesIn("participant", R"({"userUri":"$"})", userOf(bob, ann));
  bob.seesGlobal("hasNewMessage", "true");
  read(bob, text);
  bob.seesGlobal("hasNewMessage", "false");
  reaches(ann, "1", "Read");
}

}  // namespace
