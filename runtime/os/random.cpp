#include "runtime/os/random.h"

#include <ctime>
#include <exception>

#include "runtime/log/log.h"

namespace yul::random {

std::mt19937& generator() {
  static std::mt19937 generator(makeSeed());
  return generator;
}

std::uint32_t makeSeed() {
  try {
    return std::random_device()();
  } catch (const std::exception& error) {
    YUL_LOG(3) << "yul::random: Unable to generate seed from /dev/urandom: " << error.what();
    return static_cast<std::uint32_t>(std::time(nullptr));
  }
}

}  // namespace yul::random
