/*
 * Builds and takes apart the texts that name users, groups and what belongs to them. The
 * constructor with a type and a value is the one place that composes a text, and parse ends there
 * too, so a parsed URI has the same normal form as a built one. The getters keep no parts but
 * search the text anew. typeNames is indexed by the enumerators of Type, so the two must change
 * together.
 */
#include "groups/common/uri.h"

#include <algorithm>
#include <array>
#include <ostream>
#include <stdexcept>

#include "groups/common/constants.h"
#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "runtime/text/uri.h"

namespace kgx::utils {

namespace {

// By type.
constexpr std::array<std::string_view, 11> typeNames = {"",
                                                        "user/pin",
                                                        "user/contact",
                                                        "conversation",
                                                        "group",
                                                        "groupContact",
                                                        "groupMember",
                                                        "groupPicture",
                                                        "groupList",
                                                        "user/email",
                                                        "groupCalendarAppointment"};

// Nothing when the mark is missing, but 0 when no number follows it. For '-' a member's
// "0000A1B2-7" gives 7.
std::optional<std::uint32_t> numberAfterLast(char mark, const std::string& text) {
  const auto position = text.rfind(mark);
  if (position == text.npos) return {};
  return toNumberOr<std::uint32_t>(std::string_view(text).substr(position + 1), 0);
}

}  // namespace

Uri::Uri(Type::type type, std::string value) : type_(type) {
  if (type <= Type::None || type > Type::GroupCalendarAppointment) {
    throw std::invalid_argument("Invalid URI type!");
  }
  // URIs are compared as text, so the hex letters of PINs are brought to upper case here. The
  // unsigned char keeps toupper defined for bytes from 0x80.
  if (type == Type::UserPin || type == Type::GroupContact) {
    std::ranges::transform(value, value.begin(), [](unsigned char c) { return std::toupper(c); });
  }
  text_ = type == Type::UserPin || type == Type::UserContact ? userScheme : groupScheme;
  text_.append(typeNames[type]).append("/").append(value);
}

Uri Uri::contact(std::uint32_t contactId) {
  return Uri(Type::GroupContact, '+' + std::to_string(contactId));
}

Uri Uri::member(const yul::pin::Pin& pin, std::uint32_t groupId) {
  return Uri(Type::GroupContact, pin.text() + '-' + std::to_string(groupId));
}

Uri Uri::parse(const std::string& text) {
  if (text.size() < 12 || !(text.starts_with(groupScheme) || text.starts_with(userScheme))) {
    throw invalid_uri(text, "expected at least 12 characters and " + std::string(groupScheme) +
                                " or " + userScheme + " prefix");
  }
  // One offset serves both prefixes, so groupScheme and userScheme must be equally long. The type
  // ends at the last slash because names such as "user/pin" hold one themselves; a slash in the
  // value would thus become part of the type and make it unknown.
  constexpr auto begin = std::string_view(groupScheme).size();
  const auto slash = text.rfind('/');
  if (slash < begin) throw invalid_uri(text, "couldn't find '/' between type and value");
  const auto name = text.substr(begin, slash - begin);
  // Starts behind the empty name of None, so an empty type is refused as unknown.
  const auto type = std::find(typeNames.begin() + 1, typeNames.end(), name);
  if (type == typeNames.end()) throw invalid_uri(text, "unknown type=" + name);
  if (slash + 1 == text.size()) throw invalid_uri(text, "value is empty");
  return Uri(Type::type(type - typeNames.begin()), text.substr(slash + 1));
}

// Because of noexcept, an exception other than invalid_uri, such as a failed allocation, ends the
// program. The constructor's invalid_argument can't arise, as parse passes it a type from 1 to 10.
Uri Uri::parseOrNone(const std::string& text) noexcept try {
  return parse(text);
} catch (const invalid_uri&) {
  return {};
}

// For a default URI rfind gives npos, and npos + 1 wraps to 0, so the value is empty.
std::string Uri::getValue() const { return text_.substr(text_.rfind('/') + 1); }

yul::pin::Pin Uri::getPin() const {
  return pin::fromString(hasSubId() ? getValue().substr(0, 8) : getValue());
}

// A sign is accepted, so a contact's "+5" gives 5, while a picture's "7_3" is no number as a whole
// and gives 0.
std::uint32_t Uri::getNumber() const { return toNumberOr<std::uint32_t>(getValue(), 0); }
std::optional<std::uint32_t> Uri::getSubId() const { return numberAfterLast('-', text_); }
std::optional<std::uint32_t> Uri::getContactId() const { return numberAfterLast('+', text_); }

std::ostream& operator<<(std::ostream& out, const Uri& uri) { return out << uri.text(); }

Uri uriFromQuery(const std::string& link) {
  const std::string_view all = link;
  for (auto mark = all.find_first_of("?&|", 1); mark != all.npos;
       mark = all.find_first_of("?&|", mark + 1)) {
    for (const std::string_view name : {"convID=", "pictureUri="}) {
      const auto rest = all.substr(mark + 1);
      if (!rest.starts_with(name)) continue;
      // From "a?x=1&convID=V&y=2" this takes V. Without a further '&' the count is npos less the
      // name's length, which still reaches to the end.
      const auto value = rest.substr(name.size(), rest.find('&') - name.size());
      if (value.empty()) continue;
      std::string text;
      yul::string::uri::decode(text, value);
      // The first value that isn't empty decides, even if it turns out to be no URI; later
      // parameters aren't tried.
      return Uri::parseOrNone(text);
    }
  }
  return {};
}

std::string makeGroupUri(std::uint32_t groupId) {
  return Uri(Uri::Type::Group, std::to_string(groupId)).text();
}

std::string makeGroupPictureUri(std::uint32_t groupId, std::uint64_t pictureId) {
  return Uri(Uri::Type::GroupPicture, std::to_string(groupId) + '_' + std::to_string(pictureId))
      .text();
}

}  // namespace kgx::utils
