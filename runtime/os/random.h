#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <string_view>

// For the loop thread, and not for secrets: those draw from the security subsystem's generator,
// which the functions here take as well.
namespace yul::random {

std::mt19937& generator();  // one for the process, seeded at its first use

std::uint32_t makeSeed();

// Appends count characters, each drawn from lowest to highest; none when these are reversed.
template <typename Engine>
void appendChars(std::string& text, std::size_t count, Engine&& engine, char lowest, char highest) {
  if (lowest > highest) return;
  std::uniform_int_distribution<int> draw(lowest, highest);
  while (count--) text += static_cast<char>(draw(engine));
}

// Appends count characters drawn from the alphabet; none when it is empty.
template <typename Engine>
void appendFromAlphabet(std::string& text, std::size_t count, Engine&& engine,
                        std::string_view alphabet) {
  if (alphabet.empty()) return;
  std::uniform_int_distribution<std::size_t> draw(0, alphabet.size() - 1);
  while (count--) text += alphabet[draw(engine)];
}

}  // namespace yul::random
