/*
 * Turns event ids into hexadecimal and back, and keeps conference numbers as tokens in front of an
 * event's words. Composing and extracting must use the same separator. The reader knows a token by
 * its prefix, wherever it stands, and leaves what it can't read among the words.
 */
#include "groups/media/calendar/text.h"

#include <algorithm>
#include <cstdio>

namespace kgx::calendar {
namespace {

// Reads "CCM:PHONExCODE"; the first x ends the phone, and both may be missing.
bool readToken(std::string_view token, ConferenceInfo& info) {
  const bool isModerator = token.starts_with("CCM:");
  if (!isModerator && !token.starts_with("CCP:")) return false;
  token.remove_prefix(4);
  // Of "5551234x99" the x is at 7, which gives the phone "5551234" and the code "99"; without an
  // x, end is the size.
  const std::size_t end = std::min(token.find('x'), token.size());
  if (end + 1 == token.size()) return false;  // a mere x is no access code
  // Without a phone the token still counts as read, so "CCM:x99" leaves the text and its code is
  // dropped.
  if (end == 0) return true;
  (isModerator ? info.moderatorPhone : info.participantPhone) = token.substr(0, end);
  if (end < token.size()) {
    (isModerator ? info.moderatorAccessCode : info.participantAccessCode) = token.substr(end + 1);
  }
  return true;
}

}  // namespace

std::string uidToUri(std::uint32_t uid) {
  // Room for ffffffff and the terminating null, which snprintf doesn't count.
  char text[9];
  return {text, static_cast<std::size_t>(std::snprintf(text, sizeof text, "%x", uid))};
}

std::optional<std::uint32_t> uriToUid(const std::string& uri) {
  unsigned uid;
  char rest;
  // A character behind the number makes sscanf return 2, so "1f" gives 31 but "1fz" is refused.
  // Eight digits at most keep the value within 32 bits.
  if (uri.size() > 8 || std::sscanf(uri.c_str(), "%x%c", &uid, &rest) != 1) return std::nullopt;
  return uid;
}

std::string composeConferenceText(const ConferenceInfo& info, std::string_view text,
                                  char separator) {
  std::string result;
  // Else the reader would take "555 0100" for a phone and a word.
  const auto joined = [&](std::string words) {
    std::erase(words, separator);
    return words;
  };
  const auto add = [&](const char* kind, const auto& phone, const auto& accessCode) {
    if (!phone) return;
    result.append(kind).append(joined(*phone));
    const std::string code = joined(accessCode.value_or(""));
    if (!code.empty()) result.append("x").append(code);
    result += separator;
  };
  add("CCM:", info.moderatorPhone, info.moderatorAccessCode);
  add("CCP:", info.participantPhone, info.participantAccessCode);
  return result.append(text);
}

void extractConferenceInfo(char separator, std::string& text, ConferenceInfo& info) {
  std::string kept;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view token = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(token.size() + 1, rest.size()));
    if (token.empty() || readToken(token, info)) continue;
    if (!kept.empty()) kept += separator;
    kept += token;
  }
  // The tokens are views into text, so it can be replaced only after the loop.
  text = std::move(kept);
}

}  // namespace kgx::calendar
