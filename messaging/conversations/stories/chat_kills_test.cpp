/*
 * Kills phones and their relay at random moments while two people write to each other, then checks
 * that no text vanished or arrived twice. Each round sends a burst of numbered texts, pauses, and
 * restarts one victim. What a phone showed its writer is collected along the way, and at the end
 * it is compared with the databases of both sides.
 */
#include <random>
#include <set>
#include <thread>

#include "testing/chat_story.h"
#include "testing/child.h"

namespace {

using namespace testing_support;

// Two phones on a relay that is a process of its own, so that it can be killed too. The environment
// variable KMX_KILLS says how often somebody is.
struct Killing : ChatStory {
  struct Side {
    Phone& phone;
    std::string chat = {};
    std::set<std::string> shown = {};  // of what it has written

    // Has to run before the phone forgets, or what was shown before the kill would be missing from
    // the final check.
    void look() {
      for (const Json& list : phone.shown(R"({"listAdd":{"type":"message"}})")) {
        const Json text = list["elements"].at(0);
        if (text["incoming"] == "false") shown.insert(text["message"]);
      }
    }
  };

  void SetUp() override {
    for (Phone* phone : {&ann, &bob}) {
      phone->options.settings.platform["relay.socket"] = folder / "relay";
      phone->options.settings.core["logThreshold"] = "3";
      // Keeps the limit far above what a run writes, since texts dropped for age would look like
      // losses.
      phone->options.settings.core["database.master.config.maxMessages"] = "1000000";
    }
    startRelay();
  }
  void startRelay() {
    // The old relay is let go before the new one takes over the same socket and journal paths.
    relay.reset();
    relay.emplace(Texts{"kmxrelay", folder / "relay", folder / "journal"});
  }
  static std::multiset<std::string> stored(Phone& phone, const std::string& condition) {
    const auto texts = phone.sql("select Content from TextMessages where " + condition);
    return {texts.begin(), texts.end()};
  }

  const TempDir folder;
  std::optional<Child> relay;
};

TEST_F(Killing, NothingIsLostAndNothingComesTwice) {
  const char* const wanted = std::getenv("KMX_KILLS");
  const int kills = wanted ? std::atoi(wanted) : 15;
  std::mt19937 random(std::random_device{}());
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  Side sides[] = {{ann, chat.own}, {bob, chat.other}};

  for (int kill = 0, count = 0; kill < kills; ++kill) {
    // Sends 1 to 40 texts, since the count runs from at most 39 down to 0. The running number
    // makes each text unique, so that an equal one on arrival is a duplicate.
    for (int i = random() % 40; i >= 0; --i) {
      auto& side = sides[random() % 2];
      side.phone.say(R"({"textMessage":{"to":["$"],"text":"$"}})", side.chat, ++count);
    }
    // Sometimes while they are stored, sometimes while they travel.
    if (random() % 2) sides[random() % 2].phone.settle();
    // The bound is 100 shifted by 0 to 11, so from 100 to 204800 microseconds. Short pauses are
    // thus as well covered as long ones.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % (100 << random() % 12)));
    if (const auto victim = random() % 3; victim < 2) {
      sides[victim].phone.kill();
      sides[victim].look();
      sides[victim].phone.forget();
      sides[victim].phone.start();
    } else {
      startRelay();
    }
  }

  for (auto& side : sides) side.phone.settle(), side.look();
  for (int i : {0, 1}) {
    auto &writer = sides[i], &reader = sides[1 - i];
    std::multiset<std::string> got, failed;
    // A text that was shown may have failed, but it may not be missing from both sides.
    const auto isAccountedFor = [&](const auto& text) {
      return got.contains(text) || failed.contains(text);
    };
    // Both databases are read anew on each try, as texts may still be on their way.
    eventually("all that " + writer.phone.displayName + " was shown", [&] {
      failed = stored(writer.phone, "State = 1");
      got = stored(reader.phone, "Flags & 1");
      return std::ranges::all_of(writer.shown, isAccountedFor);
    });
    // A multiset is sorted, so equal texts are neighbours and finding no such pair means that none
    // came twice.
    EXPECT_EQ(std::ranges::adjacent_find(got), got.end());
    std::cout << writer.phone.displayName << " was shown " << writer.shown.size() << " texts, "
              << failed.size() << " as failed; " << got.size() << " arrived" << std::endl;
  }
}

}  // namespace
