/*
 * Gives the records their clock readings, random texts, ids parsed from JSON strings and the log
 * line for a failed database call.
 */
#include "store/record.h"

#include "runtime/io/clock.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"

namespace kmx::data {

std::int64_t nowInMilliseconds() { return yul::io::WallClock::now().count(); }

std::int64_t now() { return nowInMilliseconds() / 1000; }
std::int64_t certainNow() { return yul::io::WallClock::certain().count() / 1000; }

std::string randomText(const yul::crypto::KpCrypto& crypto, std::size_t length) {
  constexpr std::string_view alphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789abcdefghijklmnopqrstuvwxyz";
  constexpr auto range = std::uint64_t{1} << 32;
  // The largest multiple of the 62 characters within 32 bits, 4294967292. The four numbers from
  // there up are drawn again, since their remainders 0 to 3 would make A to D slightly more
  // likely.
  constexpr std::uint32_t unbiased = range - range % alphabet.size();
  std::string text;
  while (text.size() < length) {
    if (const auto number = crypto.randomUint32(); number < unbiased) {
      text += alphabet[number % alphabet.size()];
    }
  }
  return text;
}

std::int64_t idMember(const JsonReader& element, const char* key) {
  return element.get(key).asValue().asFromString<std::int64_t>();
}

namespace detail {

void logFailure(int level, std::string_view record, const std::string& text,
                const std::exception& error) {
  YUL_LOG(level) << record << text << error.what();
}

}  // namespace detail

}  // namespace kmx::data
