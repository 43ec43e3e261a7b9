#pragma once

#include <string>

#include "runtime/json/reader.h"

namespace yul::json {

// A value as a log line may show it. Where the key of an element is asked for, the whole element
// may come; so of an object only the texts that name something are shown:
//
//   {"id":"7","conversationUri":"kmxpim://conversation/a","message":"*sensitive*"}
std::string loggedJson(const parser::Node& value);
std::string loggedJson(const parser::Object& members);
std::string loggedJson(const parser::Array& values);

}  // namespace yul::json
