/*
 * Turns an invitation's bytes into text forms and back. encodeBase64 makes the short code and the
 * link, while buildMessageFromPager wraps the same bytes in a binary message with subject,
 * addresses and a readable body. parseMessageFromPager undoes the latter: it looks for the fixed
 * byte runs and text markers, in UTF-8 first and then in UTF-16, joins the base64 lines and
 * decodes them. The logging here gives sizes, not contents.
 */
#include "groups/sync/wire/cmime.h"

#include <optional>

#include "groups/common/data_buffer.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"
#include "runtime/text/utf.h"

namespace kgx::cmime {

namespace {

using namespace std::string_view_literals;
using Length = utils::DataBuffer::Length;
namespace base64 = yul::string::base64;

constexpr char logName[] = "KGX::cmime";
// The sv suffix keeps the zero bytes: as a plain C string, afterAddresses would end before its
// first byte.
constexpr auto header = "\x02\x10"sv, afterAddresses = "\0\x01\x02\x08\x01\0"sv;
constexpr auto terminator = ";"sv, lineBreak = "\r\n"sv;
constexpr std::size_t lineLength = 76;

// Keeps the UTF-16 as plain bytes in a string, so that findTexts can search both encodings in the
// same way.
std::string wide(std::string_view text) {
  std::string utf16;
  yul::string::utf16::fromUtf8(utf16, text, 0, text.npos, true);
  return utf16;
}

struct Texts {
  std::string plaintext, encoded;
};

// What stands before the last marker, and between that and the last terminator. The first may hold
// both of these.
std::optional<Texts> findTexts(std::string_view rest, std::string_view separator,
                               std::string_view marker, std::string_view terminator) {
  // Drops everything up to and including the part, so each search starts behind the one before,
  // and the order of the calls is the order in the message.
  const auto pass = [&](std::string_view part, std::size_t from) {
    const auto at = rest.find(part, from);
    if (at != rest.npos) rest.remove_prefix(at + part.size());
    return at != rest.npos;
  };
  // The separator is looked for from index 1, as the length and a zero byte stand before it.
  if (!pass(header, 0) || !pass(afterAddresses, 0) || !pass(separator, 1)) return {};
  const auto end = rest.rfind(terminator);
  // Also keeps the subtraction below from wrapping around when the terminator stands too near the
  // start.
  if (end == rest.npos || end <= marker.size()) return {};
  // The start position leaves at least one byte between marker and terminator. For "Hikgx:QUJD;"
  // the terminator is at 10, the search goes back from 5 and finds the marker at 2, which gives
  // "Hi" and "QUJD". A marker at 0, with no body before it, is refused.
  const auto begin = rest.rfind(marker, end - marker.size() - 1);
  if (begin == rest.npos || begin == 0) return {};
  return Texts{std::string(rest.substr(0, begin)),
               std::string(rest.substr(0, end).substr(begin + marker.size()))};
}

// All of an invitation is somebody's words, or a secret.
void logSize(const char* what, std::string_view text) {
  YUL_LOG(7) << logName << what << text.size() << " bytes";
}

std::nullopt_t fail(const char* why) {
  YUL_LOG(7) << logName << why;
  return std::nullopt;
}

std::optional<Texts> parseMessageFromPagerUtf8(std::string_view message) {
  auto found = findTexts(message, separatorLine, marker, terminator);
  if (!found) return fail("::parseMessageFromPagerUtf8: parsing failed");
  logSize("::parseMessageFromPagerUtf8 Plaintext Invite = \n", found->plaintext);
  logSize("::parseMessageFromPagerUtf8 Encoded Binary Invite = \n", found->encoded);
  return found;
}

std::optional<Texts> parseMessageFromPagerUtf16(std::string_view message) {
  using yul::string::utf16::toUtf8;
  // The header and the bytes after the addresses are the same in both forms; the separator, marker
  // and terminator are what gets widened.
  const auto found = findTexts(message, wide(separatorLine), wide(marker), wide(terminator));
  if (!found) return fail("::parseMessageFromPagerUtf16: parsing failed");
  Texts texts;
  if (!toUtf8(texts.plaintext, found->plaintext, 0, message.npos, true))
    return fail("::parseMessageFromPagerUtf16 invalid UTF16 plaintext");
  logSize("::parseMessageFromPagerUtf16 Plaintext Invite = \n", texts.plaintext);
  logSize("::parseMessageFromPagerUtf16 Encoded Binary Invite (UTF16) = \n", found->encoded);
  if (!toUtf8(texts.encoded, found->encoded, 0, message.npos, true))
    return fail("::parseMessageFromPagerUtf16 invalid UTF16 message");
  logSize("::parseMessageFromPagerUtf16 Encoded Binary Invite (UTF8) = \n", texts.encoded);
  return texts;
}

}  // namespace

// The code uses the standard alphabet and ends with the terminator; the link uses the URL alphabet
// and has none. The bytes "ABC" give "kgx:QUJD;" and linkHost followed by "/group/QUJD". The
// encoder appends, so the prefixes set here stay.
TextForms encodeBase64(std::string_view invitation, const std::string& linkHost) {
  TextForms forms{std::string(marker), linkHost + '/' + std::string(linkPath)};
  base64::encode(base64::standard, forms.code, invitation);
  base64::encode(base64::url, forms.link, invitation);
  forms.code += terminator;
  return forms;
}

std::string buildMessageFromPager(const Pin& to, const Pin& from, const std::string& subject,
                                  const std::string& body, std::string_view invitation) {
  logSize("::buildMessageFromPager Binary Invite = ", invitation);
  std::string encoded, text(1, '\0');
  base64::encode(base64::standard, encoded, invitation);
  logSize("::buildMessageFromPager Encoded Invite =\n", encoded);
  text.append(separatorLine).append(body).append(marker);
  // Breaks go between lines, not before the first or after the last: 200 characters become lines
  // of 76, 76 and 48.
  for (std::size_t at = 0; at < encoded.size(); at += lineLength)
    text.append(at ? lineBreak : "").append(encoded, at, lineLength);
  text += terminator;

  utils::DataBuffer out;
  const auto field = [&](std::uint8_t tag, std::string_view value) {
    out.writeByte(tag);
    out.writeString(value, Length::Byte);
  };
  out.writeString(header, Length::None);
  field(0x08, subject);
  field(0x04, to.text());
  field(0x01, from.text());
  out.writeString(afterAddresses, Length::None);
  // A text of 100 bytes gets the length bytes 0x80 0x64; from 0x80 on, the varint takes two bytes
  // by itself.
  if (text.size() < 0x80) out.writeByte(0x80);  // the length has two bytes at least
  out.writeString(text);
  return out.bytes();
}

std::string parseMessageFromPager(std::string_view message, std::string* plaintext) {
  auto texts = parseMessageFromPagerUtf8(message);
  if (!texts) texts = parseMessageFromPagerUtf16(message);
  if (!texts) throw invalid_message("YUL-multibyte-encoded/plaintext MessageFromPager");
  // Set before the decoding, so the caller has the body even if the code turns out to be
  // unreadable.
  if (plaintext) *plaintext = std::move(texts->plaintext);

  std::string encoded, invitation;
  // Removes the line breaks as they complete: "QU\r\nJD" becomes "QUJD". A lone \r or \n stays in
  // and is left to the decoder.
  for (const char c : texts->encoded) {
    encoded += c;
    if (encoded.ends_with(lineBreak)) encoded.resize(encoded.size() - lineBreak.size());
  }
  // A failed decode doesn't throw, so callers have to check the result for being empty.
  if (base64::decode(base64::standard, invitation, encoded))
    logSize("::parseMessageFromPager Decoded Binary Invite = ", invitation);
  return invitation;
}

}  // namespace kgx::cmime
