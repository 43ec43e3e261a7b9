#pragma once

#include <chrono>
#include <ctime>
#include <string>
#include <string_view>

namespace yul::os {

// A path as logs and messages show it: in double quotes, with '&' before each '"' and '&' inside.
std::string quotedPath(std::string_view path);

// "75 milliseconds", "1 nanosecond": how durations appear in logs and messages.
std::string durationText(std::chrono::nanoseconds duration);
std::string durationText(std::chrono::milliseconds duration);

// Appends the offset from UTC, as +0100; false, with the text unchanged, when there is none.
bool appendUtcOffset(std::string& text, const std::tm& time);

// Keeps a text out of plain sight in the program's data; applied twice it gives the text back.
std::string scramble(std::string_view bytes);

}  // namespace yul::os
