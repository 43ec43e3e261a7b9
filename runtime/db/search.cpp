#include "runtime/db/search.h"

#include <algorithm>

#include "runtime/db/statement.h"
#include "runtime/text/utf.h"

namespace yul::db {

namespace {

// Capitals and how far away their small letters are; where these alternate, with a step of 2.
struct Capitals {
  char32_t first, last;
  int step, distance;
};
constexpr Capitals capitals[] = {
    // Latin. In Turkish "ı" and "i" are two letters, but only one of them has the capital "I".
    {0xC0, 0xD6, 1, 32},
    {0xD8, 0xDE, 1, 32},
    {0x100, 0x12E, 2, 1},
    {0x130, 0x130, 1, 'i' - 0x130},
    {0x131, 0x131, 1, 'i' - 0x131},
    {0x132, 0x136, 2, 1},
    {0x139, 0x147, 2, 1},
    {0x14A, 0x176, 2, 1},
    {0x178, 0x178, 1, 0xFF - 0x178},
    {0x179, 0x17D, 2, 1},
    {0x18F, 0x18F, 1, 0x259 - 0x18F},
    {0x1A0, 0x1A0, 1, 1},
    {0x1AF, 0x1AF, 1, 1},
    {0x1CD, 0x1DB, 2, 1},
    {0x1DE, 0x1EE, 2, 1},
    {0x1F8, 0x21E, 2, 1},
    {0x222, 0x232, 2, 1},
    // Greek, with the small letter that ends words.
    {0x386, 0x386, 1, 38},
    {0x388, 0x38A, 1, 37},
    {0x38C, 0x38C, 1, 64},
    {0x38E, 0x38F, 1, 63},
    {0x391, 0x3AB, 1, 32},
    {0x3C2, 0x3C2, 1, 1},
    // Cyrillic
    {0x400, 0x40F, 1, 80},
    {0x410, 0x42F, 1, 32},
    {0x460, 0x480, 2, 1},
    {0x48A, 0x4BE, 2, 1},
    {0x4C0, 0x4C0, 1, 15},
    {0x4C1, 0x4CD, 2, 1},
    {0x4D0, 0x52E, 2, 1},
    // Armenian
    {0x531, 0x556, 1, 48},
    // Latin again, with the letters of Vietnamese
    {0x1E00, 0x1E94, 2, 1},
    {0x1E9E, 0x1E9E, 1, 0xDF - 0x1E9E},
    {0x1EA0, 0x1EFE, 2, 1},
};

char32_t fold(char32_t letter) {
  const auto* const next = std::ranges::upper_bound(capitals, letter, {}, &Capitals::first);
  if (next == std::begin(capitals)) return letter;
  const auto& [first, last, step, distance] = next[-1];
  return letter <= last && (letter - first) % step == 0 ? letter + distance : letter;
}

bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

std::string foldAll(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (std::size_t pos = 0; pos < text.size();) {
    const auto start = pos;
    const auto letter = string::utf8::decodeNext(text, pos);
    if (letter < 0x80) {
      result += text.substr(start, pos - start);
    } else {
      string::utf8::append(result, fold(letter));
    }
  }
  return result;
}

void callFolded(sqlite3_context* context, int, sqlite3_value** arguments) {
  const auto* const text = reinterpret_cast<const char*>(sqlite3_value_text(arguments[0]));
  const std::string_view value(text ? text : "", text ? sqlite3_value_bytes(arguments[0]) : 0);
  if (isAscii(value)) return sqlite3_result_value(context, arguments[0]);
  const auto result = foldAll(value);
  sqlite3_result_text(context, result.data(), int(result.size()), SQLITE_TRANSIENT);
}

}  // namespace

const Function folded{
    .name = "folded", .argumentCount = 1, .function = callFolded, .textEncoding = SQLITE_UTF8};

std::string searchPattern(std::string_view text) { return '%' + escapeLike(foldAll(text)) + '%'; }

}  // namespace yul::db
