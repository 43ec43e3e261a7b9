/*
 * Reads and writes messages made of binary headers and a length-prefixed body, in which one marker
 * opens the text and another may open a Base64 section. readMessage goes front to back, from the
 * command over the headers and the content type to the body and its markers, and throws
 * invalid_message at the first step that fails. writeMessage builds the body first, because its
 * length stands in front of it. Both work from the same constants, so a changed constant changes
 * both directions at once.
 */
#include "messaging/cmime/cmime.h"

#include "protocol/bits.h"
#include "runtime/text/base64.h"
#include "runtime/text/hex.h"
#include "runtime/text/printed.h"
#include "runtime/text/utf.h"

namespace kmx::cmime {

using namespace std::string_view_literals;
using yul::string::printed;
namespace base64 = yul::string::base64;

namespace {

constexpr auto command = "\x02\x10"sv;
constexpr char recipientTag = 4, senderTag = 1;
// The sv suffix takes the literal's full length, so the closing zero belongs to the content type
// and is both compared and written.
constexpr auto contentType = "\x01\x02\x08\x01\x00"sv;

constexpr auto textMarker = "-----\uFFFC----"sv;
constexpr auto binaryMarker = "-------o-------"sv;
constexpr auto groupMarker = "kgx:"sv;
constexpr auto zeroWidthSpace = "\u200B"sv;
constexpr auto unrecognized = "Unrecognized KMX/KGX YUL-multibyte-encoded/plaintext message body";

[[noreturn]] void fail(const auto&... text) { throw invalid_message(printed(text...)); }

// The position behind the headers and the zero that ends them.
std::size_t skipHeaders(std::string_view message) {
  // Each header is a tag, a length byte and a value; of the tags only zero has a meaning here. In
  // 02 10 04 01 62 00 the header at 2 has its value at 4, the zero stands at 5, and 6 is returned.
  for (auto pos = command.size();;) {
    if (pos >= message.size()) fail("No TLE header at pos=", pos);
    if (!message[pos++]) {
      if (pos == message.size()) fail("No body after TLE header at pos=", pos);
      return pos;
    }
    if (pos == message.size()) fail("Short TLE header at pos=", pos);
    // Without uint8_t, a signed char would turn a length of 128 or more into a huge size_t.
    const std::size_t length = static_cast<std::uint8_t>(message[pos++]);
    if (pos == message.size()) fail("Short TLE header at pos=", pos);
    if (length > message.size() - pos) fail("No room for TLE header value at pos=", pos);
    pos += length;
  }
}

// As UTF-8.
std::string readBody(std::string_view message, std::size_t start) {
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(message.data());
  const auto* const end = begin + message.size();
  const auto* pos = begin + start;
  std::size_t length = 0;
  try {
    length = yul::bits::readVarLength(pos, end);
  } catch (const yul::bits::exception& error) {
    fail("Failed to parse encoded body length at pos=", start, ": ", error.what());
  }
  if (length > std::size_t(end - pos)) {
    fail("Encoded body length of ", length, " bytes exceeds the ", end - pos, " bytes remaining");
  }
  // The length counts the encoding byte too, so an empty text has length 1, and 0 would leave no
  // byte for the read below.
  if (!length) fail("Encoded body length of ", length, " bytes is too short");

  const bool isUtf16 = *pos++ & 1;
  const auto bytes = message.substr(pos - begin, length - 1);
  if (!isUtf16) return std::string(bytes);
  std::string body;
  if (!yul::string::utf16::toUtf8(body, bytes, 0, bytes.size(), true)) {
    fail("Failed to decode UTF-16 encoded message body at pos=", pos - begin,
         ", len=", bytes.size());
  }
  return body;
}

bool isLineEnd(char c) { return c == '\r' || c == '\n'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isBase64(char c) {
  return isDigit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '+' || c == '/' ||
         c == '=';
}

std::string_view withoutLineEnds(std::string_view text) {
  while (!text.empty() && isLineEnd(text.front())) text.remove_prefix(1);
  while (!text.empty() && isLineEnd(text.back())) text.remove_suffix(1);
  return text;
}

// Where the Base64 text of a binary section begins: behind its length and a colon. Only what
// follows the last marker counts, for people write "19:30" too.
std::optional<std::size_t> findBinary(std::string_view body, std::size_t marker) {
  if (marker == body.npos) return std::nullopt;
  const auto colon = body.find(':', marker);
  // The marker holds no colon, so colon - 1 can't fall before it. Only the last digit of the
  // length is checked; the number itself is not used.
  if (colon == body.npos || !isDigit(body[colon - 1])) return std::nullopt;
  return colon + 1;
}

void decodeBinary(std::string_view section, std::string& binary) {
  std::string encoded;
  // Line ends between the characters are skipped. The first other character ends the Base64, such
  // as the zero-width spaces that writeMessage puts behind it.
  for (const char c : section) {
    if (isBase64(c)) {
      encoded += c;
    } else if (!isLineEnd(c)) {
      break;
    }
  }
  if (!base64::decode(base64::standard, binary, encoded)) {
    fail("Failed to base64 decode binary section of message body");
  }
}

}  // namespace

bool readMessage(std::string_view message, std::string& text, std::string& binary) {
  text.clear();
  binary.clear();
  if (!message.starts_with(command)) {
    const auto found = message.substr(0, command.size());
    fail("Unknown CMIME command=0x", yul::string::Hex{found.data(), found.size()});
  }
  const auto pos = skipHeaders(message);
  if (!message.substr(pos).starts_with(contentType)) {
    fail("Invalid content-type header at pos=", pos);
  }
  const auto whole = readBody(message, pos + contentType.size());
  // The first marker counts, so a second one typed by the user stays part of the text. What stands
  // before it is dropped.
  const auto start = whole.find(textMarker);
  if (start == whole.npos) fail(unrecognized);
  auto body = std::string_view(whole).substr(start + textMarker.size());

  const auto marker = body.rfind(binaryMarker);
  // This comes before the search for the group marker, so that a text containing "kgx:" with a
  // binary section behind it is still returned as text.
  if (const auto section = findBinary(body, marker)) {
    decodeBinary(body.substr(*section), binary);
    body = body.substr(0, marker);
  } else if (body.find(groupMarker) != body.npos) {
    return false;
  }
  text = withoutLineEnds(body);
  return true;
}

void writeMessage(std::string_view recipient, std::string_view sender, std::string_view text,
                  std::optional<std::string_view> binary, std::string& out) {
  auto body = printed('\0', textMarker, '\n', text);  // the zero: not UTF-16
  if (binary) {
    std::string encoded;
    base64::encode(base64::standard, encoded, *binary);
    body += printed("\n\n\n", binaryMarker, '\n', zeroWidthSpace, encoded.size(), ':', encoded,
                    "\n\n", zeroWidthSpace, zeroWidthSpace);
  }
  // Each address length goes into a single byte, so neither address may be longer than 255 bytes.
  out += printed(command, recipientTag, char(recipient.size()), recipient, senderTag,
                 char(sender.size()), sender, '\0', contentType);
  const auto lengthAt = out.size();
  // The length takes two bytes even where one would do: 52 is written as 80 34. Longer bodies get
  // as many bytes as they need.
  const auto lengthSize = std::max<std::size_t>(2, yul::bits::varintSize(body.size()));
  out.resize(lengthAt + lengthSize);
  yul::bits::writeVarLength(body.size(), out, lengthAt, lengthSize);
  out += body;
}

}  // namespace kmx::cmime
