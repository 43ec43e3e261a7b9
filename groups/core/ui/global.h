#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "groups/forward.h"

namespace kgx::data {

// A named set of values that the user interface reads.
struct Global {
  using Value = std::variant<bool, std::string, std::uint32_t>;

  static constexpr char listType[] = "global";
  void toJson(JsonWriter& element) const;

  std::string name;
  std::vector<std::pair<std::string, Value>> values;
};

}  // namespace kgx::data
