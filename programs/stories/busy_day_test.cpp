// Three phones do all that users do.
//
// By hand: KMX_MINUTES=30 KMX_SEED=1000 busy_day_test --gtest_filter='*WithKills*'
#include <gmock/gmock.h>

#include <fstream>

#include "testing/day/day.h"
#include "testing/day/secrets.h"

using namespace testing_support;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

namespace fs = std::filesystem;

// Each line of a log, which may be too long to be read at once.
void forEachLine(const Phone& phone, const std::function<void(const std::string&)>& take) {
  std::ifstream log(phone.home() / "stderr");
  for (std::string line; std::getline(log, line);) take(line);
}

struct BusyDay : testing::Test, Day {
  BusyDay() : Day(firstSeed()) {
    for (Phone* phone : phones) phone->options.settings.core["logThreshold"] = "8";
  }

  void bustle(int steps) {
    while (steps--) doSomething(anybody());
  }

  void live(int usualSteps, const std::function<void()>& meanwhile) {
    int step = 0;
    for (; stint.goesOn(step, usualSteps); ++step) {
      bustle(1);
      meanwhile();
      goOn();
      if (step % 200 == 199) secrets.gather();
    }
    secrets.gather();
    std::cout << step << " steps, " << secrets.count() << " secrets" << std::endl;
  }

  // The application is installed anew, and gets back its account, its groups and its backup.
  void reinstall(Phone& phone) {
    phone.kill();
    std::error_code noBackup;
    fs::rename(phone.home() / "backup/day.bak", files / "day.bak", noBackup);
    phone.wipe();
    fs::create_directory(phone.home() / "backup");
    fs::rename(files / "day.bak", phone.home() / "backup/day.bak", noBackup);
    phone.forget();
    for (const int engine : {0, 1, 2}) seenOn(phone, engine) = {};
    phone.start();
    phone.logIn();
    phone.say(R"({"setupSkip":{"restoreFile":"day.bak"}})");
    phone.seesGlobal("setupState", R"({"state":"Success"})");
  }

  void stopInTheMiddleOfEverything() {
    bustle(30);
    for (Phone* phone : phones) phone->stop();  // the sanitizers look for what it leaks
  }

  static void expectSoundDatabases(Phone& phone) {
    std::vector<std::string> databases;
    for (const auto& file : fs::recursive_directory_iterator(phone.home())) {
      if (file.path().extension() != ".db" && file.path().extension() != ".enc") continue;
      const std::string database = file.path().lexically_relative(phone.home());
      EXPECT_THAT(phone.sql("pragma integrity_check", database), ElementsAre("ok")) << database;
      EXPECT_THAT(phone.sql("pragma foreign_key_check", database), IsEmpty()) << database;
      databases.push_back(file.path().stem());
    }
    EXPECT_THAT(databases, testing::IsSupersetOf({"master", "endpoint", "kgxgroups", "ads"}));
  }

  // Whom the day has blocked is forgiven, and there is room for another group.
  static void makeUp(Phone& phone) {
    for (const Json& item : phone.list("userBlockedItem")) {
      phone.say(R"({"requestListRemove":{"type":"userBlockedItem","elements":[$]}})",
                Raw{item.str()});
    }
    const auto groups = phone.groups.list("group");
    for (std::size_t i = 10; i < groups.size(); ++i) {
      phone.groups.say(R"({"groupLeave":{"groupUri":"$"}})", groups[i]["uri"]);
    }
    phone.settle();
  }

  void expectThatAllChat() {
    for (Phone* phone : phones) makeUp(*phone);
    for (Phone* phone : {&bob, &cat}) {
      expectThatATextArrives(ann, *phone);
      expectThatATextArrives(*phone, ann);
    }
    const std::string conversation = foundGroup("Night", true);
    ann.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"good night"}})",
                   conversation);
    for (Phone* phone : phones) phone->groups.seesIn("groupMessage", R"({"message":"good night"})");
  }

  void expectNoSecretInALog() {
    secrets.gather();
    for (Phone* phone : phones) EXPECT_EQ(secrets.linesWithOne(*phone), "") << phone->displayName;
  }

  static std::size_t descriptorsOf(const Phone& phone) {
    using Files = fs::directory_iterator;
    return std::distance(Files("/proc/" + std::to_string(phone.pid()) + "/fd"), Files());
  }

  // Those that were queued when it stopped, by their names; the cancelled ones together.
  static std::map<std::string, int> timersOf(const Phone& phone) {
    std::map<std::string, int> timers;
    forEachLine(phone, [&](const std::string& line) {
      const auto task = line.find("TimerTask[");
      if (task == line.npos || line.find("Loop: Dropping ") == line.npos) return;
      const bool isCancelled = line.find("Dropping cancelled") != line.npos;
      const auto name = line.find(' ', task) + 1;
      ++timers[isCancelled ? "cancelled" : line.substr(name, line.size() - name - 1)];
    });
    return timers;
  }

  const Stint stint;
  Secrets secrets{*this};
};

TEST_F(BusyDay, WithKillsAndOutagesLeavesSoundDatabasesAndNoSecretInALog) {
  if (stint.isLong()) cat.options.databaseKey = "the key of Cat's databases";  // slow to open
  dawn();
  int kills = 0, outages = 0;
  live(300, [&] {
    if (!dice.onceIn(60)) return;
    if (dice.onceIn(3)) {
      server.stopRelay(), ++outages;
      for (auto steps = dice.below(20); steps--;) bustle(1), goOn();
      return server.startRelay();
    }
    Phone& phone = anybody();
    bustle(dice.below(10));
    if (dice.onceIn(2)) anybody().settle();
    ++kills;
    if (stint.isLong() && dice.onceIn(20)) return reinstall(phone);
    phone.kill();
    phone.start();
  });
  std::cout << kills << " kills, " << outages << " outages" << std::endl;

  stopInTheMiddleOfEverything();
  for (Phone* phone : phones) expectSoundDatabases(*phone);
  start({ann, bob, cat});
  expectThatAllChat();
  expectNoSecretInALog();
}

TEST_F(BusyDay, WithoutAccidentsPilesNothingUp) {
  constexpr std::size_t connectionsAndTransfers = 25;
  constexpr int timersOfAName = 1000;  // a day sets tens of thousands, and some last minutes
  dawn();
  watchScreens();
  std::map<const Phone*, std::size_t> before;
  for (Phone* phone : phones) before[phone] = descriptorsOf(*phone);
  live(200, [] {});
  for (Phone* phone : phones) {
    eventually(phone->displayName + "'s descriptors to be closed",
               [&] { return descriptorsOf(*phone) <= before[phone] + connectionsAndTransfers; });
    std::cout << before[phone] << " descriptors, then " << descriptorsOf(*phone) << std::endl;
  }
  expectTrueScreens();

  stopInTheMiddleOfEverything();
  for (Phone* phone : phones) {
    const auto timers = timersOf(*phone);
    EXPECT_THAT(timers, testing::Not(IsEmpty()));
    for (const auto& [name, count] : timers) EXPECT_LE(count, timersOfAName) << name;
    if (stint.isLong()) std::cout << testing::PrintToString(timers) << std::endl;
    expectSoundDatabases(*phone);
  }
  expectNoSecretInALog();
}

// Of the two levels of errors, and of warnings.
TEST(AQuietDay, LogsNoComplaintButTheUsualOnes) {
  constexpr const char* usual[] = {
      "No OOBE country code",     // Bob's phone knows none
      "no QAID token available",  // a request that is due before its token has come
  };
  World world;
  Phone &ann = world.ann, &bob = world.bob;
  ann.options.country = "CA";
  world.start({ann, bob});
  for (Phone* phone : {&ann, &bob}) {
    phone->logIn();
    phone->say(R"({"setupSkip":{}})");
    phone->seesGlobal("setupState", R"({"state":"Success"})");
  }
  ann.say(R"({"contactInvitation":{"pin":"$","greeting":"It's Ann"}})", bob.pin);
  bob.say(R"({"contactInvitationAccept":{"id":"$"}})", bob.seesIn("pendingContact", "{}")["id"]);
  for (Phone* phone : {&ann, &bob}) phone->seesIn("contact", "{}");

  const std::string chat = world.startChat(ann, bob);
  for (const bool isRestarted : {false, true}) {
    if (isRestarted) ann.restart();
    const char* const text = isRestarted ? "hello again" : "hello";
    ann.say(R"({"textMessage":{"to":["$"],"text":"$"}})", chat, text);
    const Json message = bob.seesIn("message", R"({"message":"$"})", text);
    bob.say(R"({"messageStatus":{"conversationUri":"kmxpim://conversation/$","id":"$",
                                 "status":"Read"}})",
            message["conv"], message["id"]);
    ann.seesIn("message", R"({"status":"Read"})");
    for (Phone* phone : {&ann, &bob}) phone->pass(), phone->settle();
  }

  for (Phone* phone : {&ann, &bob}) {
    phone->stop();
    forEachLine(*phone, [&](const std::string& line) {
      const auto has = [&](const char* text) { return line.find(text) != line.npos; };
      if (std::ranges::none_of(std::array{": [1] ", ": [2] ", ": [3] "}, has)) return;
      EXPECT_TRUE(std::ranges::any_of(usual, has)) << line;
    });
  }
}

}  // namespace
