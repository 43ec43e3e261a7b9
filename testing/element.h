#pragma once

#include <string>

#include "runtime/json/writer.h"

namespace testing_support {

// A record's element for the user interface.
std::string element(const auto& record) {
  std::string text;
  {
    yul::json::Object object(text);
    record.toJson(object);
  }
  return text;
}

}  // namespace testing_support
