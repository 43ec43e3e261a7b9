#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "groups/forward.h"

namespace kgx::cmime {

// An invitation's bytes as text: a code, a link, or inside a message of the CMIME channel.
inline constexpr std::string_view marker = "kgx:", linkPath = "group/";
inline constexpr std::string_view separatorLine = "-----\uFFFC----\n";

struct TextForms {
  std::string code, link;
};
TextForms encodeBase64(std::string_view invitation, const std::string& linkHost);

struct invalid_message : virtual std::runtime_error {
  explicit invalid_message(const std::string& detail)
      : std::runtime_error("KGX::cmime::invalid_message: " + detail) {}
};

std::string buildMessageFromPager(const Pin& to, const Pin& from, const std::string& subject,
                                  const std::string& body, std::string_view invitation);
// The invitation's bytes, and the body for who wants it; throws invalid_message.
std::string parseMessageFromPager(std::string_view message, std::string* plaintext = nullptr);

}  // namespace kgx::cmime
