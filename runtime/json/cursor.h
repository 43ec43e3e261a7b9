#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace yul::json::parser {

// How far a text has been read, and the steps that all parsers take. Errors show the text around
// the cursor.
struct Cursor {
  explicit Cursor(std::string_view text)
      : current(text.data()), end(text.data() + text.size()), begin(text.data()) {}

  const char* current;
  const char* end;
  const char* begin;

  std::size_t offset() const { return current - begin; }
  void skipSpace();
  void requireMore() const {  // throws incomplete_json at the end
    if (current == end) failIncomplete("premature end of input");
  }
  void expect(char c);  // moves past it
  void expectEnd();     // but for white space

  // Moves past a string. `current` is at its opening quotation mark, and stays there when it throws
  // because the text ends too early. The result points into the text; when the string has escapes,
  // `unescaped` gets its contents appended, and the result points to them there.
  std::string_view readString(std::string& unescaped);

  // The text up to the next white space, punctuation or quotation mark.
  std::string_view token() const;

  [[noreturn]] void fail(const std::string& message) const;
  [[noreturn]] void failIncomplete(const std::string& message) const;

 private:
  std::string prv_position() const;
};

}  // namespace yul::json::parser
