#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The texts of calendar events.
namespace kgx::calendar {

// An event's id as the user interface writes it, in hexadecimal.
std::string uidToUri(std::uint32_t uid);
std::optional<std::uint32_t> uriToUid(const std::string& uri);

// Where to call for a conference and the codes that let one in.
struct ConferenceInfo {
  std::optional<std::string> moderatorPhone;
  std::optional<std::string> moderatorAccessCode;
  std::optional<std::string> participantPhone;
  std::optional<std::string> participantAccessCode;
};

// Stored events carry this in front of a text, as in "CCM:5551234x99 CCP:5551235 Room 7"; an access
// code without a phone is left out.
std::string composeConferenceText(const ConferenceInfo& info, std::string_view text,
                                  char separator);
// Takes it out again. What the text doesn't mention stays as it is; the words that remain are
// joined by single separators.
void extractConferenceInfo(char separator, std::string& text, ConferenceInfo& info);

}  // namespace kgx::calendar
