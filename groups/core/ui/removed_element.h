#pragma once

#include <string>
#include <string_view>

#include "groups/forward.h"
#include "runtime/json/writer.h"

namespace kgx::data {

// An element of which only the key is left.
template <class Element>
struct RemovedElement {
  static constexpr auto& listType = Element::listType;
  void toJson(JsonWriter& element) const { element.add(key, value); }

  std::string_view key;
  std::string value;
};

}  // namespace kgx::data
