#pragma once

#include <functional>
#include <initializer_list>

#include "testing/phone.h"

namespace testing_support {

// The development server and four people, whose phones are new and switched off. A story is a test
// with this as its fixture (testing/story.h):
//
//   TEST_F(Story, ATextArrives) {
//     startAsContacts({ann, bob});
//     const std::string chat = startChat(ann, bob);
//     ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", chat);
//     bob.seesIn("message", R"({"incoming":true,"message":"hello"})");
//     ann.seesIn("message", R"({"status":"Delivered"})");
//   }
class World {
  const TempDir folder_;

 public:
  using Phones = std::initializer_list<std::reference_wrapper<Phone>>;

  World();

  void start(Phones phones);  // side by side
  // With accounts that count as set up.
  void startAsContacts(Phones phones);
  void startAsStrangers(Phones phones);

  // The URI of a new chat, on the phone that starts it.
  std::string startChat(Phone& phone, const server::Account& with);

  server::Server server{folder_.path()};
  Phone ann{server, {"2a000001", 1001, "eco-a", "Ann"}};
  Phone bob{server, {"2b000002", 1002, "eco-b", "Bob"}};
  Phone cat{server, {"2c000003", 1003, "eco-c", "Cat"}};
  Phone dan{server, {"2d000004", 1004, "eco-d", "Dan"}};

 private:
  unsigned chats_ = 0;
};

}  // namespace testing_support
