#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Writes JSON text straight into a string of the caller's, members in the order of the calls:
//
//   std::string text;
//   {
//     yul::json::Object message(text);
//     message.add("uri", uri).addNumber("count", 3).addOptional("name", name);
//     auto list = message.addArray("elements");
//     for (int64_t id : ids) list.addObject().add("id", id);
//   }
//
// A writer closes its bracket when it ends, so end a nested one before you go on with its parent.
// Nothing is checked: a key given twice is written twice, and bytes that aren't UTF-8 pass.
namespace yul::json {

template <class T>
concept Number = std::integral<T> && !std::same_as<T, bool>;

// What appends itself as JSON text, such as a parsed tree.
template <class T>
concept Writable = requires(const T& value, std::string& output) {
  value.write(output);
};

// Appends the text as the inside of a JSON string.
void escape(std::string& output, std::string_view text);

// Append a number in decimal, bare or between quotation marks.
void writeNumber(std::string& output, int64_t number);
void writeNumber(std::string& output, uint64_t number);
void writeNumber(std::string& output, double number);  // null when it isn't finite
void writeNumber(std::string& output, Number auto number) {
  writeNumber(output,
              std::conditional_t<std::is_signed_v<decltype(number)>, int64_t, uint64_t>(number));
}
void writeQuoted(std::string& output, Number auto number) {
  output += '"';
  writeNumber(output, number);
  output += '"';
}

// The values that `add` takes. A 64-bit number travels as a string; for all other numbers say
// which form the reader expects, with `addNumber` or `addQuoted`.
void writeValue(std::string& output, std::string_view text);
void writeValue(std::string& output, std::same_as<bool> auto value) {
  output += value ? "true" : "false";
}
void writeValue(std::string& output, std::same_as<int64_t> auto number) {
  writeQuoted(output, number);
}
void writeValue(std::string& output, const Writable auto& value) { value.write(output); }

class Array;

class Object {
 public:
  explicit Object(std::string& output);
  ~Object();
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  Object& add(std::string_view key, const auto& value) {
    writeValue(prv_writeKey(key), value);
    return *this;
  }
  Object& addNumber(std::string_view key, auto number) {
    writeNumber(prv_writeKey(key), number);
    return *this;
  }
  Object& addQuoted(std::string_view key, auto number) {
    writeQuoted(prv_writeKey(key), number);
    return *this;
  }
  // A value that is JSON text already.
  Object& addRaw(std::string_view key, std::string_view json) {
    prv_writeKey(key) += json;
    return *this;
  }

  // These leave no trace of an absent value.
  template <class T>
  Object& addOptional(std::string_view key, const std::optional<T>& value) {
    return value ? add(key, *value) : *this;
  }
  template <class T>
  Object& addOptionalNumber(std::string_view key, const std::optional<T>& number) {
    return number ? addNumber(key, *number) : *this;
  }
  template <class T>
  Object& addOptionalQuoted(std::string_view key, const std::optional<T>& number) {
    return number ? addQuoted(key, *number) : *this;
  }

  Object addObject(std::string_view key);
  Array addArray(std::string_view key);

 private:
  std::string& prv_writeKey(std::string_view key);

  std::string& output_;
  bool notFirst_ = false;
};

class Array {
 public:
  explicit Array(std::string& output);
  ~Array();
  Array(const Array&) = delete;
  Array& operator=(const Array&) = delete;

  Array& add(const auto& value) {
    writeValue(prv_next(), value);
    return *this;
  }
  Array& addNumber(auto number) {
    writeNumber(prv_next(), number);
    return *this;
  }
  Array& addQuoted(auto number) {
    writeQuoted(prv_next(), number);
    return *this;
  }
  Array& addRaw(std::string_view json) {
    prv_next() += json;
    return *this;
  }

  Object addObject();

 private:
  std::string& prv_next();

  std::string& output_;
  bool notFirst_ = false;
};

}  // namespace yul::json
