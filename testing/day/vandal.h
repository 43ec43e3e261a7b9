#pragma once

#include <deque>
#include <string>
#include <vector>

#include "programs/server/json.h"
#include "testing/day/dice.h"

namespace testing_support {

// Spoils a message in a place or two, and mostly leaves its structure whole, so that it gets past
// the readers. It keeps values that it meets, and puts them where they don't belong. It makes no
// absolute path but those that it has met, and moves no value that holds a secret.
class Vandal {
 public:
  Vandal(Dice& dice, std::vector<std::string> secrets)
      : dice_(dice), secrets_(std::move(secrets)) {}

  std::string json(const std::string& text);
  std::string packet(const std::string& bytes);  // of the instant-messaging protocol
  std::string bytes(const std::string& bytes);   // of any format

 private:
  void prv_write(const server::Json& value, int& countdown, std::string& out);
  std::string prv_otherValue(const server::Json& value);
  std::string prv_scribble(std::string bytes);
  std::string prv_trade(std::deque<std::string>& kept, const std::string& value);

  Dice& dice_;
  const std::vector<std::string> secrets_;
  std::deque<std::string> values_{"0"}, fields_{""};
};

}  // namespace testing_support
