#pragma once

#include <cstdint>
#include <istream>
#include <ostream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>

// The keys of everything that the user interface is shown: "kmxpim://", a type, "/" and a value.
namespace kmx::protocol {

class exception : public virtual std::runtime_error {
 public:
  exception() : std::runtime_error("kmx::protocol::exception") {}
};

class invalid_uri : public virtual exception {
 public:
  invalid_uri(std::string_view text, std::string reason);
  const std::string& reason() const { return reason_; }

 private:
  std::string reason_;
};

inline constexpr char userUriType[] = "user/id";
inline constexpr char userRegIdUriType[] = "user/regid";
inline constexpr char conversationUriType[] = "conversation";
inline constexpr char appUriType[] = "app/pcid";
inline constexpr char downloadInvitationUriType[] = "platform/download";
inline constexpr char profileAppBoxUriType[] = "profile/box";
inline constexpr char contactAppBoxUriType[] = "contact/box";
inline constexpr char profileAppBoxItemUriType[] = "profile/item";
inline constexpr char contactAppBoxItemUriType[] = "contact/item";
inline constexpr char channelExternalUriType[] = "channel/ex";
inline constexpr char channelInternalUriType[] = "channel/id";

// Splits a URI text at its last "/"; throws invalid_uri.
void parseUri(std::string_view text, std::string& type, std::string& value);

namespace detail {
void parseValue(std::string_view text, std::string_view type, std::string& value);
void parseValue(std::string_view text, std::string_view type, std::int64_t& value);
std::string uriText(std::string_view type, const std::string& value);
std::string uriText(std::string_view type, std::int64_t value);
}  // namespace detail

// A URI of one type, made of its value; URIs are equal when their values are.
template <class T, const char* Type>
class Uri {
 public:
  using value_type = T;

  Uri() = default;  // empty: no text, 0 or "" as its value
  explicit Uri(T value) : value_(std::move(value)), text_(detail::uriText(Type, value_)) {}

  // The URI that a text names; throws invalid_uri when it is none of this type.
  static Uri parse(std::string_view text) {
    Uri uri;
    detail::parseValue(text, Type, uri.value_);
    uri.text_ = text;
    return uri;
  }

  const T& value() const { return value_; }
  const std::string& text() const { return text_; }
  std::string_view type() const { return empty() ? std::string_view() : Type; }
  bool empty() const { return text_.empty(); }

  friend bool operator==(const Uri& a, const Uri& b) {
    return a.empty() == b.empty() && a.value_ == b.value_;
  }
  friend bool operator<(const Uri& a, const Uri& b) { return a.value_ < b.value_; }
  friend std::ostream& operator<<(std::ostream& out, const Uri& uri) { return out << uri.text_; }

  // Reads one word without skipping blanks before it; a word that is no such URI fails the stream.
  friend std::istream& operator>>(std::istream& in, Uri& uri) {
    const auto flags = in.flags();
    std::string word;
    in >> std::noskipws >> word;
    in.flags(flags);
    if (in) try {
        uri = parse(word);
      } catch (const invalid_uri&) {
        in.setstate(std::ios::failbit);
      }
    return in;
  }

 private:
  T value_{};
  std::string text_;
};

// A URI of one of two types.
template <class A, class B>
class VariantUri : public std::variant<A, B> {
 public:
  using std::variant<A, B>::variant;

  static VariantUri parse(std::string_view text) {
    try {
      return A::parse(text);
    } catch (const invalid_uri& first) {
      try {
        return B::parse(text);
      } catch (const invalid_uri& second) {
        throw invalid_uri(text, first.reason() + " or " + second.reason());
      }
    }
  }

  const std::string& text() const {
    return std::visit([](const auto& uri) -> const std::string& { return uri.text(); }, base());
  }
  bool empty() const { return text().empty(); }
  const A* first() const { return std::get_if<A>(&base()); }
  const B* second() const { return std::get_if<B>(&base()); }

  friend std::ostream& operator<<(std::ostream& out, const VariantUri& uri) {
    return out << uri.text();
  }

 private:
  const std::variant<A, B>& base() const { return *this; }
};

using UserUri = Uri<std::int64_t, userUriType>;
using UserRegIdUri = Uri<std::int64_t, userRegIdUriType>;
using ConversationUri = Uri<std::string, conversationUriType>;
using AppUri = Uri<std::int64_t, appUriType>;
using DownloadInvitationUri = Uri<std::int64_t, downloadInvitationUriType>;
using ProfileAppBoxUri = Uri<std::int64_t, profileAppBoxUriType>;
using ContactAppBoxUri = Uri<std::int64_t, contactAppBoxUriType>;
using ProfileAppBoxItemUri = Uri<std::int64_t, profileAppBoxItemUriType>;
using ContactAppBoxItemUri = Uri<std::int64_t, contactAppBoxItemUriType>;
using ChannelExternalUri = Uri<std::string, channelExternalUriType>;
using ChannelInternalUri = Uri<std::int64_t, channelInternalUriType>;

using AnyUserUri = VariantUri<UserUri, UserRegIdUri>;
using AppBoxUri = VariantUri<ProfileAppBoxUri, ContactAppBoxUri>;
using AppBoxItemUri = VariantUri<ProfileAppBoxItemUri, ContactAppBoxItemUri>;
using ChannelUri = VariantUri<ChannelExternalUri, ChannelInternalUri>;
using ChatUri = VariantUri<ConversationUri, UserUri>;

}  // namespace kmx::protocol
