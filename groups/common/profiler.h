#pragma once

#include <cstdint>
#include <string>

namespace kgx::utils {

// Logs how long the steps of a component take, from its construction on: at level 6, slow ones at
// level 4.
class ServiceProfiler {
 public:
  explicit ServiceProfiler(std::string name);

  void log(const char* step, bool restart = false);  // restart: the next step counts from here

 private:
  const std::string name_;
  std::uint64_t last_;  // milliseconds since 1970
};

}  // namespace kgx::utils
