#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/db/sql.h"
#include "runtime/pin/pin.h"

namespace yul::db {
class Query;
}

namespace kgx::database {

// The unit in which the members of a group share its state: a key in one of the group's tables,
// with a text or bytes as its value, or none.
class Record {
 public:
  struct Type {
    enum type : std::uint32_t { String = 4, ByteArray = 5 };
  };
  struct State {
    enum type : std::uint32_t { Available = 0, Deleted = 1, Recalled = 2, Unknown = 255 };
  };
  static State::type toState(std::uint32_t number);  // of a peer

  explicit Record(std::string key) : key(std::move(key)) {}
  Record(std::string key, std::string text) : key(std::move(key)) { setText(std::move(text)); }
  static Record ofBytes(std::string key, std::string bytes);

  // Of a row: all of it, selected as the columns, or a key and a value. What is no stored value
  // throws corrupt_record_error.
  static constexpr yul::db::Sql columns =
      "Time, TimeReceived, Deleted, PinAuthor, PinCreator, CreatorRegistrationId, Expiry, Key, "
      "Value";
  static Record read(yul::db::Query& row);
  static Record readKeyAndValue(yul::db::Query& row);
  // To the parameters @time, @timeReceived, @deleted, @pinA, @pinC, @registrationId, @expiry, @key
  // and @value.
  void bind(yul::db::Query& query) const;

  std::string key;
  std::uint64_t time = 0;          // milliseconds since 1970; 0: becomes that of the writing
  std::uint64_t timeReceived = 0;  // 0: made here
  yul::pin::Pin pinAuthor, pinCreator;
  State::type state = State::Available;
  std::int64_t creatorRegistrationId = 0;  // 0: none
  std::optional<std::uint64_t> expiry;

  Type::type type() const { return type_; }
  const std::string* text() const { return prv_value(Type::String); }  // null when there is none
  const std::string* bytes() const { return prv_value(Type::ByteArray); }
  void setText(std::string text);
  void setBytes(std::string bytes);
  void clearValue();

  // The value as the file holds it.
  std::string encodeValue() const;
  void decodeValue(std::string_view encoded);
  static std::string encodeText(std::string_view text);
  static std::optional<std::string> decodeText(std::string_view encoded);  // only of a text

  // Enters the user where nobody is entered yet.
  void setAuthor(const yul::pin::Pin& pin, std::int64_t registrationId);

  // Whether key, type and value are the same.
  friend bool operator==(const Record& a, const Record& b) {
    return a.key == b.key && a.type_ == b.type_ && a.value_ == b.value_;
  }

 private:
  const std::string* prv_value(Type::type type) const {
    return type_ == type && value_ ? &*value_ : nullptr;
  }

  Type::type type_ = Type::String;
  std::optional<std::string> value_;
};

std::ostream& operator<<(std::ostream& out, const Record& record);  // without the text
std::ostream& operator<<(std::ostream& out, Record::State::type state);

}  // namespace kgx::database
