/*
 * Moves a cursor through JSON text for the parsers and reports where it got stuck. Strings without
 * escapes are returned as views into the text; others are decoded into a buffer of the caller.
 * Failures split in two: fail() is for text that is wrong, failIncomplete() for text that stops
 * too early and carries the place to resume. Both add a masked excerpt around the cursor, so
 * `current` must stand at the fault when they are called.
 */
#include "runtime/json/cursor.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <optional>

#include "runtime/json/errors.h"
#include "runtime/text/utf.h"

namespace yul::json::parser {

namespace {

// The next quotation mark or backslash, or the end; looks at eight bytes at a time.
const char* findSpecial(const char* text, const char* end) {
  // The first character must be the lowest byte of the word, as the first hit is found by counting
  // zeros from the low end.
  static_assert(std::endian::native == std::endian::little);
  constexpr uint64_t ones = 0x0101010101010101;
  // Sets the top bit of each zero byte. A borrow may also mark a byte above a real zero, but the
  // lowest mark is exact, and no other is used.
  const auto zeroBytes = [](uint64_t word) { return (word - ones) & ~word & (ones << 7); };
  for (; end - text >= 8; text += 8) {
    uint64_t word;
    std::memcpy(&word, text, 8);
    // The exclusive or turns matching bytes into zeros. A hit in the third byte sets bit 23, and
    // 23 / 8 gives offset 2.
    const uint64_t hits = zeroBytes(word ^ (ones * '"')) | zeroBytes(word ^ (ones * '\\'));
    if (hits) return text + std::countr_zero(hits) / 8;
  }
  return std::find_if(text, end, [](char c) { return c == '"' || c == '\\'; });
}

// The value of \uXXXX, where text is at the u.
std::optional<char32_t> readUnit(const char* text, const char* end) {
  uint16_t unit = 0;
  if (end - text < 5 || *text != 'u') return {};
  const auto [stop, error] = std::from_chars(text + 1, text + 5, unit, 16);
  // Requires four hex digits: for u12G4 the conversion stops after two, and there is no value.
  return stop == text + 5 ? std::optional<char32_t>(unit) : std::nullopt;
}

// Appends what the escape stands for; text is behind the backslash. Returns where the escape ends.
const char* unescape(const char* text, const char* end, std::string& output) {
  switch (*text) {
    case 'n':
      output += '\n';
      break;
    case 'b':
      output += '\b';
      break;
    case 'f':
      output += '\f';
      break;
    case 't':
      output += '\t';
      break;
    case 'r':
      output += '\r';
      break;
    case 'u':
      if (auto unit = readUnit(text, end)) {
        text += 5;
        // A high surrogate joins a low one right behind it: d83d and de00 give 0x10000 + (0x3d <<
        // 10) + 0x200 = 0x1f600. Without a partner it is appended alone, and what follows is read
        // as usual.
        if (*unit >> 10 == 0xd800 >> 10 && text != end && *text == '\\') {
          if (auto low = readUnit(text + 1, end); low && *low >> 10 == 0xdc00 >> 10) {
            *unit = 0x10000 + ((*unit & 0x3ff) << 10) + (*low & 0x3ff);
            text += 6;
          }
        }
        string::utf8::append(output, *unit);
        return text;
      }
      [[fallthrough]];
    default:
      output += *text;
  }
  return text + 1;
}

}  // namespace

void Cursor::expect(char c) {
  requireMore();
  if (*current != c) fail(std::string("expected '") + c + "'");
  ++current;
}

void Cursor::expectEnd() {
  skipSpace();
  if (current != end) fail("trailing non-whitespace");
}

std::string_view Cursor::readString(std::string& unescaped) {
  const char* const first = current + 1;
  const char* text = findSpecial(first, end);
  if (text != end && *text == '"') {
    current = text + 1;
    return {first, text};
  }
  // The buffer may already hold earlier strings; the result begins behind them. It is valid until
  // the buffer next changes.
  const std::size_t start = unescaped.size();
  const char* plain = first;
  while (text != end && *text == '\\') {
    unescaped.append(plain, text++);
    // A backslash may be the last character, and unescape() needs one to read.
    plain = text == end ? end : unescape(text, end, unescaped);
    text = findSpecial(plain, end);
  }
  if (text == end) {
    // The message shows the end of the text, while resuming starts at the opening quotation mark,
    // where this cursor still is.
    Cursor atEnd = *this;
    atEnd.current = end;
    atEnd.failIncomplete("premature end of input", current);
  }
  unescaped.append(plain, text);
  current = text + 1;
  return std::string_view(unescaped).substr(start);
}

std::string_view Cursor::token() const { return {current, std::find_if(current, end, endsToken)}; }

std::string Cursor::structure(std::string_view text) {
  std::string shown(text);
  std::replace_if(
      shown.begin(), shown.end(), [](char c) { return !endsToken(c); }, '*');
  return shown;
}

void Cursor::fail(const std::string& message) const {
  throw invalid_json(message + prv_position());
}

void Cursor::failIncomplete(const std::string& message, const char* resume) const {
  throw incomplete_json(message + prv_position(), resume);
}

std::string Cursor::prv_position() const {
  // Up to 32 characters on either side. For [1 2] failing at the 2 this gives: at position 3: [*
  // --HERE-->*<--HERE--].
  const std::size_t before = std::min<std::size_t>(32, current - begin);
  const std::string around =
      structure({current - before, current + std::min<std::size_t>(32, end - current)});
  std::string text = " at position " + std::to_string(offset()) + ": " + around.substr(0, before);
  if (current != end) (text += "--HERE-->") += around[before];
  text += "<--HERE--";
  if (current != end) text += around.substr(before + 1);
  return text;
}

}  // namespace yul::json::parser
