#pragma once

#include <atomic>
#include <ostream>
#include <string>
#include <string_view>
#include <type_traits>

// Writes one line to the log, from any thread. The operands are evaluated only when the level
// passes:
//
//   YUL_LOG(5) << "kmx::core::UserManager: Loaded " << count << " users";
//
// Levels: 1 the process can't go on cleanly, 2 errors, 3 warnings, 4 notable events, 5 ordinary
// information, 6 and 7 detail, 8 raw dumps. People's words and secrets stay out, at every level.
#define YUL_LOG(level)                              \
  !::yul::log::passes(level) ? static_cast<void>(0) \
                             : ::yul::log::detail::Statement() & ::yul::log::Line(level)

namespace yul::log {

extern std::atomic<int> threshold;

inline bool passes(int level) { return threshold.load(std::memory_order_relaxed) >= level; }
void setThreshold(int level);

// One line that is being built; its end hands the text to the sink, without one trailing line feed,
// and leaves errno as it was. Takes whatever prints itself to a std::ostream; paths appear as
// yul::os::quotedPath gives them.
class Line {
 public:
  explicit Line(int level);
  ~Line();
  Line(const Line&) = delete;
  Line& operator=(const Line&) = delete;

  Line& operator<<(const char* text);
  Line& operator<<(char* text) { return *this << static_cast<const char*>(text); }
  Line& operator<<(std::string_view text);
  Line& operator<<(const std::string& text) { return *this << std::string_view(text); }

  template <typename T>
  requires std::is_arithmetic_v<T> Line& operator<<(T number);

  template <typename T>
  requires(!std::is_arithmetic_v<T>) Line& operator<<(const T& value) {
    if constexpr (requires { value.lexically_normal(); }) {
      return printPath(value.native());
    } else {
      stream_ << value;
      return *this;
    }
  }

  std::ostream& stream() { return stream_; }

 private:
  Line& printPath(const std::string& path);

  const int level_;
  std::ostream& stream_;
  const std::size_t start_;  // a printer that logs gets a line of its own behind this one's text
};

namespace detail {
struct Statement {
  void operator&(const Line&) const {}
};
std::ostream& printUnknown(std::ostream& out, unsigned long long value);
std::ostream& printHex(std::ostream& out, unsigned long long value);
void deliver(int level, char* begin, char* end);  // to the sink

template <typename T>
constexpr unsigned long long widen(T value) {  // without sign extension
  return static_cast<std::make_unsigned_t<T>>(value);
}
}  // namespace detail

// What a printer of an enumeration writes for a value without a name: "*unknown* [code=7]".
template <typename T>
std::ostream& printUnknown(std::ostream& out, T value) {
  return detail::printUnknown(out, detail::widen(value));
}

// "0xff"; the stream keeps its number base.
template <typename T>
std::ostream& printHex(std::ostream& out, T value) {
  return detail::printHex(out, detail::widen(value));
}

}  // namespace yul::log
