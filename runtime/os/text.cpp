#include "runtime/os/text.h"

#include "runtime/os/system_error.h"

namespace yul::os {

std::string quotedPath(std::string_view path) {
  std::string text = "\"";
  for (const char c : path) {
    if (c == '"' || c == '&') text += '&';
    text += c;
  }
  return text += '"';
}

namespace {
std::string count(long long number, const char* unit) {
  return std::to_string(number) + " " + unit + (number == 1 || number == -1 ? "" : "s");
}
}  // namespace

std::string durationText(std::chrono::nanoseconds duration) {
  return count(duration.count(), "nanosecond");
}

std::string durationText(std::chrono::milliseconds duration) {
  return count(duration.count(), "millisecond");
}

bool appendUtcOffset(std::string& text, const std::tm& time) {
  char offset[16];
  if (std::strftime(offset, sizeof offset, "%z", &time) != 5) return false;
  text += offset;
  return true;
}

std::string scramble(std::string_view bytes) {
  std::string text(bytes);
  std::uint32_t key = 40503;
  for (char& c : text) {
    c ^= static_cast<char>(key);
    key = key * 16807 % 65521;
  }
  return text;
}

}  // namespace yul::os
