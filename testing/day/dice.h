/*
 * Draws from one generator, so an added or reordered call changes the choices after it.
 */
#pragma once

#include <iterator>
#include <random>

namespace testing_support {

// Choices that a seed repeats.
class Dice {
 public:
  explicit Dice(unsigned seed) : random_(seed) {}

  // The bound mustn't be 0, so oneOf needs at least one item.
  std::size_t below(std::size_t bound) { return random_() % bound; }
  bool onceIn(std::size_t times) { return !below(times); }
  const auto& oneOf(const auto& items) {
    return *std::next(std::begin(items), below(std::size(items)));
  }

 private:
  std::mt19937 random_;
};

}  // namespace testing_support
