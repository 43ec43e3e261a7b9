#pragma once

#include <string>
#include <string_view>

namespace yul::db {

// SQL text. Only the program's own literals turn into it, at compile time, so that text from
// outside can reach the database as a parameter's value only:
//
//   constexpr Sql columns = "select UserId, Pin from Users";
//   Query rows(db, columns + " where Pin = @pin");
class Sql {
 public:
  consteval Sql(const char* literal) : text_(literal) {}
  constexpr std::string_view text() const { return text_; }

 private:
  std::string_view text_;
};

// SQL that was put together at run time.
class SqlText {
 public:
  SqlText(Sql sql) : text_(sql.text()) {}
  const std::string& text() const { return text_; }

  SqlText& operator+=(Sql sql) {
    text_ += sql.text();
    return *this;
  }
  friend SqlText operator+(SqlText a, Sql b) { return std::move(a += b); }
  friend SqlText operator+(SqlText a, const SqlText& b) {
    a.text_ += b.text_;
    return a;
  }

 private:
  std::string text_;
};

inline SqlText operator+(Sql a, Sql b) { return SqlText(a) + b; }

}  // namespace yul::db
