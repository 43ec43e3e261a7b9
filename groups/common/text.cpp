/*
 * Converts numbers, times, PINs and Unicode text to strings and back, through functions that share
 * no state. Decimal input goes through toNumberOr and hexadecimal input through a stream, so the
 * first refuses trailing characters and the second ignores them. The functions that work on
 * characters walk the text with decodeNext, which moves the position on and whose negative results
 * count as no character.
 */
#include "groups/common/text.h"

#include <algorithm>
#include <ostream>
#include <sstream>

#include "protocol/bits.h"
#include "runtime/io/clock.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kgx::utils {

namespace {

// A failed read, overflow included, gives the fallback: "1ffffffff" doesn't fit in 32 bits, so
// hexToUint32 returns otherwise. The stream may store a number even then, which is why its state
// is tested and not the value.
template <class T>
T fromHex(const std::string& text, T otherwise) {
  std::istringstream in(text);
  T value;
  return in >> std::hex >> value ? value : otherwise;
}

bool isLetterOrDigit(std::int32_t c) {
  return ('0' <= c && c <= '9') || ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z');
}

// U+00C0 to U+00DF; the lower-case letters behind them fold alike, but for the last one.
constexpr const char* foldedLatin[] = {"a", "a", "a", "a", "a", "a", "æ", "c", "e", "e", "e",
                                       "e", "i", "i", "i", "i", "ð", "n", "o", "o", "o", "o",
                                       "o", "",  "ø", "u", "u", "u", "u", "y", "þ", "ss"};

}  // namespace

std::uint64_t nowMs() { return yul::io::WallClock::now().count(); }
std::uint64_t certainNowMs() { return yul::io::WallClock::certain().count(); }

std::string toSecondsString(std::int64_t milliseconds) {
  return std::to_string(milliseconds / 1000);
}

std::uint64_t secondsStringToMs(std::string_view seconds) {
  return toNumberOr<std::uint64_t>(seconds, 0) * 1000;
}

std::string detail::toHex(std::uint64_t value, int width, bool upperCase) {
  char digits[16];
  const auto* end = std::to_chars(digits, std::end(digits), value, 16).ptr;
  // The padding is clamped at 0, so a value longer than the width is kept whole: 0x2a gives "002a"
  // for width 4 and "2a" for width 1.
  std::string text(std::max<std::ptrdiff_t>(width - (end - digits), 0), '0');
  text.append(digits, end - digits);
  if (upperCase) std::ranges::transform(text, text.begin(), [](char c) { return std::toupper(c); });
  return text;
}

std::uint32_t hexToUint32(const std::string& text, std::uint32_t otherwise) {
  return fromHex(text, otherwise);
}

std::uint64_t hexToUint64(const std::string& text, std::uint64_t otherwise) {
  return fromHex(text, otherwise);
}

std::uint64_t toUint64(std::string_view bytes) {
  const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
  return bytes.size() == 8 ? yul::bits::read<std::uint64_t>(pos, pos + 8) : 0;
}

std::string fromUint64(std::uint64_t value) {
  const auto bytes = yul::bits::toBytes(value, true);
  return {bytes.data(), bytes.size()};
}

std::string joinIdAndPin(std::uint32_t id, const yul::pin::Pin& pin) {
  return std::to_string(id) + '|' + pin.text();
}

// Splits at the first bar. Without one the whole text is read as the id, and the PIN is made from
// an empty text.
std::pair<std::uint32_t, yul::pin::Pin> splitIdAndPin(std::string_view text) {
  const auto bar = text.find('|');
  const auto rest = bar == text.npos ? std::string_view() : text.substr(bar + 1);
  return {toNumberOr<std::uint32_t>(text.substr(0, bar), 0), pin::fromString(std::string(rest))};
}

yul::pin::Pin pin::fromString(const std::string& text) try {
  return yul::pin::Pin(text);
} catch (const yul::pin::invalid_pin& e) {
  YUL_LOG(3) << "KGX::utils::pin::fromString Invalid pin=" << text << ": " << e.what();
  return {};
}

std::ostream& operator<<(std::ostream& out, const escape& escaped) {
  constexpr const char* digits = "0123456789abcdef";
  bool inHex = false;
  // The bytes must be unsigned, for a negative one would index before the digits. Byte 0x1b
  // becomes "\1b". The raw text follows only after such a hex escape, not after "\n" or a doubled
  // backslash.
  for (const unsigned char c : escaped.text) {
    const char* sequence = c == '\\' ? "\\\\" : c == '\n' ? "\\n" : c == '\r' ? "\\r" : "\\t";
    if (c == '\\' || c == '\n' || c == '\r' || c == '\t') {
      out << sequence;
    } else if (0x20 <= c && c <= 0x7E) {
      out << c;
    } else {
      out << '\\' << digits[c >> 4] << digits[c & 15];
      inHex = true;
    }
  }
  return inHex && escaped.appendRaw ? out << " (" << escaped.text << ')' : out;
}

// Cuts first, then looks back over at most four bytes, the longest UTF-8 character, for the start
// of the last one, and drops that if it no longer decodes: "aé" is 61 c3 a9, so a limit of 2
// leaves "a".
void truncateUtf8(std::string& text, std::size_t maxBytes) {
  if (text.size() <= maxBytes) return;
  text.resize(maxBytes);
  std::size_t last = maxBytes;  // where the last character begins
  while (last > 0 && maxBytes - last < 4) {
    if ((text[--last] & 0xc0) != 0x80) break;
  }
  std::size_t end = last;
  if (last < maxBytes && yul::string::utf8::decodeNext(text, end) < 0) text.resize(last);
}

// ASCII blanks and punctuation vanish, so "Crème Brûlée!" gives "cremebrulee". Characters above
// U+00FF stay as they are, capitals included, except the ideographic space U+3000.
std::string foldText(std::string_view text) {
  std::string folded;
  for (std::size_t pos = 0; pos < text.size();) {
    const auto c = yul::string::utf8::decodeNext(text, pos);
    if (isLetterOrDigit(c)) {
      folded += static_cast<char>(std::tolower(c));
    } else if (c == 0xFF) {
      // Must be tested before the table is used: 0xFF & 0x1F is 31, the place of the "ss" for ß.
      folded += 'y';
    } else if (0xC0 <= c && c < 0xFF) {
      folded += foldedLatin[c & 0x1F];
    } else if (c > 0xFF && c != 0x3000) {
      yul::string::utf8::append(folded, c);
    }
  }
  return folded;
}

// Keeps the case and puts one 'd' for each other character, not for each byte: "Hi, é" gives
// "Hiddd".
std::string foldTextLegacy(std::string_view text) {
  std::string folded;
  for (std::size_t pos = 0; pos < text.size();) {
    const auto c = yul::string::utf8::decodeNext(text, pos);
    folded += isLetterOrDigit(c) ? static_cast<char>(c) : 'd';
  }
  return folded;
}

}  // namespace kgx::utils
