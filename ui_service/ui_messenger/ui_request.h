#pragma once

#include <string>
#include <string_view>

#include "store/record.h"

namespace kmx::core {

// A message of the user interface: {"name": body}.
struct UiRequest {
  const std::string& source;  // the client that sent it, where an answer goes
  std::string_view name;
  const data::JsonReader& body;
};

}  // namespace kmx::core
