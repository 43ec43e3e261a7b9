#pragma once

#include "testing/day/dice.h"
#include "testing/day/vandal.h"
#include "testing/protected_world.h"

namespace testing_support {

// Cat, whom Ann doesn't know, sends packets as large as the relay takes them.
class Stranger : public World {
 public:
  explicit Stranger(unsigned seed);

  std::size_t kinds() const { return lists + samples_.size(); }
  // As many messages of a kind as the packet is to have, at most.
  std::string packet(std::size_t kind, std::size_t count);
  // Answers for how many seconds Ann's screen got no answer.
  double strike(const std::string& packet);
  // All is as it was, and Ann goes on with her day.
  void end();

  Dice dice;

 private:
  std::vector<std::string> people();
  std::size_t countSent();
  std::string anyPin();
  std::string participants(std::size_t size);
  std::string prv_message(std::size_t kind, std::size_t size);

  static constexpr std::size_t lists = 9;  // kinds that hold a list, or may come with one
  Vandal vandal_{dice, {}};
  const std::vector<const Phone*> phones_{&ann, &bob, &dan};
  std::vector<std::string> samples_, known_;
  unsigned lastId_ = 0;
};

}  // namespace testing_support
