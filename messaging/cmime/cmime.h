#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

// The message format of old clients: a few binary headers, then a text, at whose end may stand a
// binary section in Base64.
namespace kmx::cmime {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::cmime::exception") {}
};

struct invalid_message : virtual exception {
  explicit invalid_message(const std::string& text)
      : std::runtime_error("kmx::cmime::invalid_message: " + text) {}
};

// Replaces both outputs. False, with both empty, for a message of the groups engine. Throws
// invalid_message.
bool readMessage(std::string_view message, std::string& text, std::string& binary);

void writeMessage(std::string_view recipient, std::string_view sender, std::string_view text,
                  std::optional<std::string_view> binary, std::string& out);  // appends

}  // namespace kmx::cmime
