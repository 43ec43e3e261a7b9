#include "testing/day_story.h"

using namespace testing_support;

namespace {

struct BusyDay : Day {
  void live(int steps, bool withAccidents) {
    for (int step = 0; goesOn(step, steps); ++step) {
      Phone& phone = anybody();
      doSomething(phone);
      if (step % 200 == 199) phone.forget();
      if (!withAccidents || below(25)) continue;
      if (below(3)) {
        phone.kill();
        phone.start();
      } else {
        server.stopRelay();
        for (int i = 0; i < 5; ++i) doSomething(anybody());
        server.startRelay();
      }
    }
  }

  void expectThatAllChat() {
    for (std::size_t i = 0; i < phones.size(); ++i) {
      Phone &writer = *phones[i], &reader = *phones[(i + 1) % phones.size()];
      const std::string text = "good night, " + reader.displayName;
      writer.say(R"({"textMessage":{"to":["$"],"text":"$"}})", startChat(writer, reader), text);
      gets(reader, text);
    }
  }

  static std::size_t descriptorsOf(const Phone& phone) {
    using Files = std::filesystem::directory_iterator;
    return std::distance(Files("/proc/" + std::to_string(phone.pid()) + "/fd"), Files());
  }
};

TEST_F(BusyDay, WithKillsAndOutagesLeavesSoundDatabasesAndNoSecretInALog) {
  for (Phone* phone : phones) phone->options.settings.core["logThreshold"] = "8";
  dawn();
  live(400, true);
  expectThatAllChat();

  for (Phone* phone : phones) {
    phone->stop();
    for (const char* database : {"kmxcore/master.db", "kmxcore/ads.db", "kgxgroups/kgxgroups.db"}) {
      EXPECT_THAT(phone->sql("pragma integrity_check", database), ElementsAre("ok")) << database;
      EXPECT_THAT(phone->sql("pragma foreign_key_check", database), IsEmpty()) << database;
    }
    std::vector<std::string> secrets = {words, passphrase};
    for (const auto& call : server.calls()) {
      const std::string token = call.headers.get("X-QAID-Token");
      if (!token.empty()) secrets.push_back(token.substr(token.rfind(';') + 1));
    }
    for (const char* keys : {"select RegistrationPassword from Profile",
                             "select EncryptedRegistrationKey from Profile",
                             "select lower(hex(KeyNegoEncryptionKey)) from Profile"}) {
      secrets.push_back(phone->sql(keys).at(0));
    }
    const std::string log = phone->log();
    for (const auto& secret : std::set(secrets.begin(), secrets.end())) {
      const auto at = log.find(secret);
      if (at != log.npos) ADD_FAILURE() << log.substr(log.rfind('\n', at), 400);
    }
  }
}

// The phones are stopped in the middle of everything, and the sanitizers look for what they leak.
TEST_F(BusyDay, WithoutAccidentsPilesNothingUp) {
  dawn();
  const std::size_t before = descriptorsOf(ann);
  live(400, false);
  constexpr std::size_t connectionsAndTransfers = 25;
  eventually("descriptors to be closed",
             [&] { return descriptorsOf(ann) <= before + connectionsAndTransfers; });
  for (int i = 0; i < 30; ++i) doSomething(anybody());
}

}  // namespace
