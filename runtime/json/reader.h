#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "runtime/json/errors.h"

// Reads JSON text into a tree:
//
//   yul::json::parser::Object request(text);
//   std::string uri = request.get("uri").asString();
//   std::optional<bool> all = request.getOptionalBool("all");
//   for (const auto& [key, value] : request.get("values").asObject()) …
//
// Members keep the order of the document, scalars their text; numbers are converted when asked for.
// Text that is no JSON throws `invalid_json`, and reading what isn't there an `access_exception`.
// `Node`, `Value`, `Object` and `Array` are cheap to copy: they point into one document, which
// lives as long as any of them. A document belongs to one thread.
namespace yul::json::parser {

struct Kind {
  enum type : uint32_t { String, Number, Boolean, Null };
};
std::ostream& operator<<(std::ostream& out, Kind::type kind);

class Tree;

// A value's place in its document.
class Place {
 public:
  explicit Place(const Tree* tree, uint32_t cell = 0) noexcept;
  Place(const Place& other) noexcept;
  Place& operator=(Place other) noexcept {
    std::swap(tree_, other.tree_);
    std::swap(cell_, other.cell_);
    return *this;
  }
  ~Place();

  // The way from the top, such as ["members"][2]; empty for the top itself.
  std::string path() const;
  // Appends the value as JSON text.
  void write(std::string& output) const;

 protected:
  const Tree* tree_;
  uint32_t cell_;
};
std::ostream& operator<<(std::ostream& out, const Place& place);

// The cell behind a value and all that is inside.
uint32_t nextCell(const Tree& tree, uint32_t cell);

// Goes over the members or elements of a document that lives longer; a member begins with its key.
template <class Item, uint32_t keys>
class Iterator {
 public:
  using value_type = Item;
  using difference_type = std::ptrdiff_t;

  Iterator(const Tree* tree, uint32_t cell) : tree_(tree), cell_(cell) {}
  Item operator*() const { return Item(tree_, cell_); }
  Iterator& operator++() {
    cell_ = nextCell(*tree_, cell_ + keys);
    return *this;
  }
  void operator++(int) { ++*this; }
  bool operator==(const Iterator&) const = default;

 private:
  const Tree* tree_;
  uint32_t cell_;
};

template <class T>
concept Basic = std::is_arithmetic_v<T> || std::same_as<T, std::string>;

// A text, number, bool or null.
class Value : public Place {
 public:
  using Place::Place;
  explicit Value(std::string_view text);

  Kind::type kind() const;
  // A string's contents; of other kinds the token as it stood in the document.
  std::string_view text() const;

  // A number from a Number, a bool from a Boolean, a text from a String. Null throws `null_value`;
  // another kind, or a number that the type can't hold, `wrong_type`.
  template <Basic T>
  T as() const;
  // A number or bool from a String that holds its text.
  template <Basic T>
  T asFromString() const;
  // As `as`, with null giving nothing.
  template <class T>
  std::optional<T> asOptional() const {
    return kind() == Kind::Null ? std::nullopt : std::optional<T>(as<T>());
  }

  // Whatever `convert` makes of a String's text; what it throws becomes a `wrong_type`.
  template <std::invocable<std::string> Convert>
  auto as(Convert convert) const {
    std::string text = as<std::string>();
    try {
      return convert(std::move(text));
    } catch (const std::exception& error) {
      prv_throwNotConverted(error.what());
    }
  }
  // Any other type from a String: one that parses a text, is made of one or read from a stream. A
  // type that does the first and the last is a word: the text may hold no blanks.
  template <class T>
  T as() const {
    return as([](std::string text) {
      constexpr bool parses = requires { T::parse(text); };
      constexpr bool streams = requires(std::istream & in, T & value) { in >> value; };
      if constexpr (parses && !streams) {
        return T::parse(text);
      } else if constexpr (!parses && std::is_constructible_v<T, std::string>) {
        return T(std::move(text));
      } else {
        T value{};
        prv_extract(text, &value, [](std::istream& in, void* to) { in >> *static_cast<T*>(to); });
        return value;
      }
    });
  }

 private:
  void prv_expect(Kind::type kind) const;
  template <class T>
  T prv_convert() const;
  [[noreturn]] void prv_throwNotConverted(const char* reason) const;
  static void prv_extract(const std::string& text, void* to, void (*read)(std::istream&, void*));
};

class Object;
class Array;

// Any value.
class Node : public Place {
 public:
  using Place::Place;
  bool isValue() const;
  bool isObject() const;
  bool isArray() const;

  // These throw `wrong_type` for another shape.
  Value asValue() const;
  Object asObject() const;
  Array asArray() const;

  // The scalar, read as `Value` does.
  template <class T>
  T as() const {
    return asValue().as<T>();
  }
  std::string asString() const { return as<std::string>(); }
  bool asBool() const { return as<bool>(); }
  uint32_t asUint32() const { return as<uint32_t>(); }
  uint64_t asUint64() const { return as<uint64_t>(); }
  int64_t asInt64() const { return as<int64_t>(); }
};

// Reads any JSON value.
Node parse(std::string_view text);

class Object : public Place {
 public:
  using Place::Place;
  // The text must hold an object and nothing else.
  explicit Object(std::string_view text);

  // The first member with the key.
  Node get(std::string_view key) const;  // throws `no_such_key`
  std::optional<Node> find(std::string_view key) const;

  // Nothing when there is no such member. One that is null throws, as `Value::as` does.
  template <class T>
  std::optional<T> getOptional(std::string_view key) const {
    auto node = find(key);
    return node ? std::optional<T>(node->as<T>()) : std::nullopt;
  }
  template <class T>
  std::optional<T> getOptionalFromString(std::string_view key) const {
    auto node = find(key);
    return node ? std::optional<T>(node->asValue().asFromString<T>()) : std::nullopt;
  }
  auto getOptionalString(std::string_view key) const { return getOptional<std::string>(key); }
  auto getOptionalBool(std::string_view key) const { return getOptional<bool>(key); }
  auto getOptionalUint32(std::string_view key) const { return getOptional<uint32_t>(key); }
  auto getOptionalUint64(std::string_view key) const { return getOptional<uint64_t>(key); }
  auto getOptionalInt64(std::string_view key) const { return getOptional<int64_t>(key); }
  auto getOptionalInt64FromString(std::string_view key) const {
    return getOptionalFromString<int64_t>(key);
  }

  struct Member {
    Member(const Tree* tree, uint32_t cell);
    std::string_view key;
    Node value;
  };
  Iterator<Member, 1> begin() const;
  Iterator<Member, 1> end() const;
  std::size_t size() const;
};

class Array : public Place {
 public:
  using Place::Place;
  // The text must hold an array and nothing else.
  explicit Array(std::string_view text);

  Node at(std::size_t index) const;  // throws `no_such_index`

  Iterator<Node, 0> begin() const;
  Iterator<Node, 0> end() const;
  std::size_t size() const;
};

}  // namespace yul::json::parser
