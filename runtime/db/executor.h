#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "runtime/db/statement.h"

namespace yul::pin {
class Pin;
}

namespace yul::db {

// Marks a byte string that is read from a column of type blob: executor >> blob(key) >> name.
template <typename T>
struct Blob {
  T& bytes;
};
inline Blob<std::string> blob(std::string& bytes) { return {bytes}; }
inline Blob<std::optional<std::string>> blob(std::optional<std::string>& bytes) { return {bytes}; }

template <typename T>
concept Number = std::is_arithmetic_v<T>;
template <typename T>
concept NumberOrEnum = Number<T> || std::is_enum_v<T>;

// One run of a statement, which no second executor may use meanwhile:
//
//   Executor rows(statement);
//   rows.bind("@userId", userId);  // every parameter exactly once
//   while (rows.nextRow()) {
//     rows >> name >> age;  // the columns from left to right
//   }
//   rows.expectDone();  // throws when an error ended the loop
//
// Its end, also by an exception, makes the statement ready for the next one. All functions throw
// errors of the family db_error.
class Executor {
 public:
  explicit Executor(Statement& statement);
  ~Executor();
  Executor(const Executor&) = delete;
  Executor& operator=(const Executor&) = delete;

  Executor& bindNull(std::string_view name);

  // Any integer, enumeration or floating-point number. Unsigned ones are stored bit for bit as
  // signed ones of their width; reading them into the same type gives them back.
  template <NumberOrEnum T>
  Executor& bind(std::string_view name, T value);

  Executor& bind(std::string_view name, std::string_view text) {
    return bindText(name, text, true);
  }

  // Without a copy: the text stays as it is until the executor ends.
  Executor& bindReference(std::string_view name, std::string_view text) {
    return bindText(name, text, false);
  }
  template <std::same_as<std::string> Temporary>
  Executor& bindReference(std::string_view name, Temporary&& text) = delete;

  Executor& bindText(std::string_view name, std::string_view text, bool copy);
  Executor& bindBlob(std::string_view name, std::string_view bytes, bool copy = true);

  // NULL when there is no value.
  template <typename T>
  Executor& bindOptional(std::string_view name, const std::optional<T>& value) {
    return value ? bind(name, *value) : bindNull(name);
  }
  Executor& bindOptionalReference(std::string_view name, const std::optional<std::string>& text) {
    return text ? bindReference(name, *text) : bindNull(name);
  }

  void run();  // for statements that yield no rows

  // False after the last row, and also after an error other than a damaged file: follow a loop over
  // all rows with expectDone.
  bool nextRow();
  void expectRow();
  void expectDone();                      // nextRow has seen the end
  void expectChanges(unsigned expected);  // so many rows were read, and there are no more
  std::int64_t changes() const;           // rows changed by the last insert, update or delete

  // Reads the next column of the row. NULL and what the target can't hold throw; an optional takes
  // NULL as no value.
  template <Number T>
  Executor& operator>>(T& value);
  template <Number T>
  Executor& operator>>(std::optional<T>& value);
  Executor& operator>>(std::string& text);
  Executor& operator>>(std::optional<std::string>& text);
  Executor& operator>>(yul::pin::Pin& pin);
  Executor& operator>>(std::optional<yul::pin::Pin>& pin);
  Executor& operator>>(Blob<std::string> blob);
  Executor& operator>>(Blob<std::optional<std::string>> blob);
  std::string getString();

 private:
  struct Value;

  template <typename Call>
  Executor& prv_bind(std::string_view name, const Value& value, Call call);
  Executor& prv_bindInt(std::string_view name, std::int32_t value, const char* type);
  Executor& prv_bindInt64(std::string_view name, std::int64_t value, const char* type);
  Executor& prv_bindDouble(std::string_view name, double value);

  int prv_step();
  [[noreturn]] void prv_disappoint(const std::string& text) const;

  std::optional<std::int64_t> prv_integer();
  std::optional<double> prv_double();
  template <Number T>
  std::optional<T> prv_number();
  [[noreturn]] static void prv_refuseNull(const char* type);
  [[noreturn]] static void prv_refuseInteger(std::int32_t value, std::int32_t lowest,
                                             std::int32_t highest);
  [[noreturn]] static void prv_refuseDouble(double value, double highest);

  Statement& statement_;
  sqlite3_stmt* const handle_;
  unsigned boundCount_ = 0;
  int column_ = -1;  // read last
  unsigned rowCount_ = 0;
  bool done_ = false;     // nextRow has seen the end
  bool stopped_ = false;  // a further step would run the statement again
  int failure_ = 0;       // of the last step
};

namespace detail {
template <std::integral T>
constexpr const char* typeWord() {
  if constexpr (std::is_same_v<T, bool>) return "bool";
  if constexpr (std::is_same_v<T, long> && sizeof(long) == 4) return "long";
  constexpr const char* words[2][4] = {{"int8", "int16", "int32", "int64"},
                                       {"uint8", "uint16", "uint32", "uint64"}};
  return words[std::is_unsigned_v<T>][std::countr_zero(sizeof(T))];
}
}  // namespace detail

template <NumberOrEnum T>
Executor& Executor::bind(std::string_view name, T value) {
  if constexpr (std::is_enum_v<T>) {
    return bind(name, static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::is_floating_point_v<T>) {
    return prv_bindDouble(name, value);
  } else if constexpr (sizeof(T) == 8) {
    return prv_bindInt64(name, static_cast<std::int64_t>(value), detail::typeWord<T>());
  } else {
    return prv_bindInt(name, static_cast<std::int32_t>(value), detail::typeWord<T>());
  }
}

template <Number T>
std::optional<T> Executor::prv_number() {
  using Limits = std::numeric_limits<T>;
  if constexpr (std::is_floating_point_v<T>) {
    const auto value = prv_double();
    if constexpr (std::is_same_v<T, float>) {
      if (value && (*value > Limits::max() || *value < Limits::lowest())) {
        prv_refuseDouble(*value, Limits::max());
      }
    }
    return value;
  } else {
    const auto value = prv_integer();
    if (!value) return std::nullopt;
    if constexpr (sizeof(T) < 4) {
      const auto low = static_cast<std::int32_t>(*value);
      if (low < Limits::min() || low > Limits::max()) {
        prv_refuseInteger(low, Limits::min(), Limits::max());
      }
    }
    return static_cast<T>(*value);
  }
}

template <Number T>
Executor& Executor::operator>>(T& value) {
  const auto number = prv_number<T>();
  if (!number) {
    prv_refuseNull(std::is_floating_point_v<T> ? "float" : sizeof(T) == 8 ? "int64" : "int");
  }
  value = *number;
  return *this;
}

template <Number T>
Executor& Executor::operator>>(std::optional<T>& value) {
  value = prv_number<T>();
  return *this;
}

}  // namespace yul::db
