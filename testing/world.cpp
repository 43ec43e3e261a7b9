#include "testing/world.h"

#include "runtime/log/log.h"

namespace testing_support {

World::World() { yul::log::setThreshold(2); }  // of this process, which only prepares homes

void World::start(Phones phones) {
  for (Phone& phone : phones) phone.prv_launch();
  for (Phone& phone : phones) phone.prv_awaitReady();
}

void World::startAsContacts(Phones phones) {
  for (Phone& phone : phones) {
    std::vector<server::Account> others;
    for (Phone& other : phones) {
      if (&other != &phone) others.push_back(other);
    }
    phone.setUp(others);
  }
  start(phones);
}

void World::startAsStrangers(Phones phones) {
  for (Phone& phone : phones) phone.setUp();
  start(phones);
}

std::string World::startChat(Phone& phone, const server::Account& with) {
  const std::string uri = "kmxpim://conversation/c" + std::to_string(++chats_);
  phone.say(R"({"startChat":{"conversationUri":"$","invitee":{"pin":"$"}}})", uri, with.pin);
  return phone.seesIn("conversation", R"({"conversationUri":"$"})", uri)["conversationUri"];
}

}  // namespace testing_support
