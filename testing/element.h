#pragma once

#include <string>

#include "runtime/json/reader.h"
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

// The JSON text in the form in which the reader gives it back.
inline std::string normalJson(const std::string& text) {
  std::string result;
  yul::json::parser::Object(text).write(result);
  return result;
}

}  // namespace testing_support
