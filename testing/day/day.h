#pragma once

#include <array>
#include <optional>

#include "testing/day/dice.h"
#include "testing/day/mirror.h"
#include "testing/day/seen.h"
#include "testing/world.h"

namespace testing_support {

// Whether a test goes on after so many steps: for the usual number, or for as many minutes as the
// environment variable KMX_MINUTES says.
class Stint {
 public:
  bool goesOn(int step, int usualSteps) const;
  bool isLong() const { return minutes_; }

 private:
  const char* const minutes_ = std::getenv("KMX_MINUTES");
  const std::chrono::steady_clock::time_point begun_ = std::chrono::steady_clock::now();
};

unsigned firstSeed();  // KMX_SEED, or 1
std::filesystem::path sourceFolder();

// Ann, Bob and Cat are contacts, with chats, a plain and a protected group and Ann's channel, and
// do at random what deeds.txt lists. Bob and Cat protect their chats; Ann is shown ads;
// her files and Cat's go through the cloud store.
class Day : public World {
 public:
  static constexpr char words[] = "confidential", passphrase[] = "APPLE GRAPE";

  struct Deed {
    int weight, engine;
    std::string form;
  };

  explicit Day(unsigned seed);
  ~Day();

  void dawn();  // starts the phones, and gives them all that
  // Ann's, with everybody in it. Answers its conversation on her phone.
  std::string foundGroup(const std::string& name, bool isProtected);
  void expectThatATextArrives(Phone& from, Phone& to);

  void doSomething(Phone& phone);
  // The message; nothing while the phone lacks what it takes.
  std::optional<std::string> word(Phone& phone, const Deed& deed);
  // To be called after each step. Keeps the users up to date, and the cores from falling behind.
  void goOn();

  // From now on each screen's lists are kept as it is sent them; in the end they must be what the
  // cores answer.
  void watchScreens();
  void expectTrueScreens();

  Phone& anybody() { return *dice.oneOf(phones); }
  static Screen& screenOf(Phone& phone, int engine);
  Seen& seenOn(const Phone& phone, int engine) { return seen_[&phone][engine]; }

  Dice dice;
  const std::array<Phone*, 3> phones{&ann, &bob, &cat};
  const std::vector<Deed> deeds;
  const TempDir files;  // the users'; also where the cores run

 private:
  void prv_lookAround(Phone& phone);
  const Seen::Element* prv_choose(Phone& phone, const std::string& type, const std::string& form);
  std::string prv_makeUp(Phone& phone, const std::string& word);

  const std::filesystem::path formerFolder_ = std::filesystem::current_path();
  std::vector<const Deed*> lots_;  // each as often as it weighs
  std::map<const Phone*, std::array<Seen, 3>> seen_;
  std::map<std::pair<const Phone*, int>, Mirror> mirrors_;
  std::map<std::string, std::string> contents_;  // of files, by their word
  unsigned steps_ = 0, numbers_ = 0;
};

}  // namespace testing_support
