#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

namespace yul::json::parser {

// A recursion over a document, here or in whoever uses it, must fit on the stack of any thread.
constexpr std::size_t maxDepth = 512;

// What ends a number or a literal.
inline constexpr auto tokenEnds = [] {
  std::array<bool, 256> ends{};
  for (const char c : {' ', '\t', '\n', '\v', '\f', '\r', '"', '[', ']', '{', '}', ',', ':'}) {
    ends[c] = true;
  }
  return ends;
}();

// How far a text has been read, and the steps that all parsers take. Errors show the text around
// the cursor. They end up in logs, where nobody's words may appear, so they show its structure with
// a '*' for every other character.
struct Cursor {
  explicit Cursor(std::string_view text)
      : current(text.data()), end(text.data() + text.size()), begin(text.data()) {}

  const char* current;
  const char* end;
  const char* begin;

  std::size_t offset() const { return current - begin; }
  void skipSpace() {
    while (current != end && (*current == ' ' || (*current >= '\t' && *current <= '\r'))) ++current;
  }
  void requireMore() const {  // throws incomplete_json at the end
    if (current == end) failIncomplete("premature end of input", current);
  }
  void expect(char c);  // moves past it
  void expectEnd();     // but for white space

  // Moves past a string; `current` is at its opening quotation mark, where reading has to resume
  // when the text ends too early. The result points into the text; when the string has escapes,
  // `unescaped` gets its contents appended, and the result points to them there.
  std::string_view readString(std::string& unescaped);

  static bool endsToken(char c) { return tokenEnds[static_cast<unsigned char>(c)]; }
  std::string_view token() const;
  static std::string structure(std::string_view text);

  [[noreturn]] void fail(const std::string& message) const;
  [[noreturn]] void failIncomplete(const std::string& message, const char* resume) const;

 private:
  std::string prv_position() const;
};

}  // namespace yul::json::parser
