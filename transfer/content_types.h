#pragma once

#include <string>
#include <string_view>

namespace kmx::core::detail {

inline constexpr std::string_view vCard = "text/x-vcard";
inline constexpr std::string_view vCalendar = "text/x-vcalendar";

// Cards, appointments and voice notes: the user isn't asked whether he wants them.
inline bool isAutoAcceptMimeType(std::string_view type) {
  return type == vCard || type == vCalendar || type == "audio/amr";
}

std::string extensionOf(std::string_view path);  // in lower case, without the dot
std::string_view contentTypeOf(std::string_view path);

}  // namespace kmx::core::detail
