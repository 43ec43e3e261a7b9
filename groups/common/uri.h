#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

#include "runtime/pin/pin.h"

namespace kgx::utils {

// Names what the groups engine shows to the user interface: "kgxpim://group/7". The text is made of
// the type and the value, so that the same element always has the same text.
class Uri {
 public:
  struct Type {
    enum type : std::int32_t {
      None = 0,
      UserPin = 1,
      UserContact = 2,
      Conversation = 3,  // a conversation tag; see below
      Group = 4,         // the group's id
      GroupContact = 5,  // "+" and a contact's id, or a member's PIN, "-" and the group's id
      GroupMember = 6,
      GroupPicture = 7,  // the group's id, "_" and the picture's
      GroupList = 8,
      UserEmail = 9,
      GroupCalendarAppointment = 10,
    };
  };

  Uri() = default;                          // of no type and without text
  Uri(Type::type type, std::string value);  // throws std::invalid_argument for no known type
  explicit Uri(const yul::pin::Pin& user) : Uri(Type::UserPin, user.text()) {}
  static Uri contact(std::uint32_t contactId);
  static Uri member(const yul::pin::Pin& pin, std::uint32_t groupId);

  static Uri parse(const std::string& text);                 // throws invalid_uri
  static Uri parseOrNone(const std::string& text) noexcept;  // no type for what is no URI

  Type::type type() const { return type_; }
  const std::string& text() const { return text_; }

  std::string getValue() const;
  yul::pin::Pin getPin() const;     // the null PIN, and a log line, when there is none
  std::uint32_t getNumber() const;  // the value as a number, or 0
  bool hasSubId() const { return text_.find('-') != text_.npos; }
  std::optional<std::uint32_t> getSubId() const;      // of a member: the group's id
  std::optional<std::uint32_t> getContactId() const;  // of a contact

  friend bool operator==(const Uri&, const Uri&) = default;

 private:
  Type::type type_ = Type::None;
  std::string text_;
};

std::ostream& operator<<(std::ostream& out, const Uri& uri);

// The URI in a link's parameter "convID" or "pictureUri"; of no type when there is none.
Uri uriFromQuery(const std::string& link);

std::string makeGroupUri(std::uint32_t groupId);
std::string makeGroupPictureUri(std::uint32_t groupId, std::uint64_t pictureId);

}  // namespace kgx::utils
