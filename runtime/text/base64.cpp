#include "runtime/text/base64.h"

#include <array>

#include "runtime/text/part.h"

namespace yul::string::base64 {
namespace {

constexpr std::uint8_t padded = 0x80;
constexpr std::uint8_t padding = 0x40;
constexpr std::uint8_t invalid = 0x80;
constexpr std::size_t longestInput = 0xBFFFFFFB;  // whose length in Base64 fits 32 bits

struct Alphabet {
  std::array<char, 65> digits{};  // the last one pads
  std::array<std::uint8_t, 256> values{};

  constexpr Alphabet(char digit62, char digit63, char pad) {
    std::size_t count = 0;
    for (char c = 'A'; c <= 'Z'; ++c) digits[count++] = c;
    for (char c = 'a'; c <= 'z'; ++c) digits[count++] = c;
    for (char c = '0'; c <= '9'; ++c) digits[count++] = c;
    digits[62] = digit62;
    digits[63] = digit63;
    digits[64] = pad;
    values.fill(invalid);
    for (std::uint8_t i = 0; i <= padding; ++i) values[static_cast<std::uint8_t>(digits[i])] = i;
  }
};

constexpr Alphabet alphabets[] = {{'+', '/', '='}, {'-', '_', '='}, {'-', '_', '.'}};

const Alphabet* alphabetOf(Variant variant) {
  const std::size_t index = variant & ~padded;
  return index < std::size(alphabets) ? &alphabets[index] : nullptr;
}

// Decodes a group of four characters into up to three bytes; 0 when it is invalid.
std::size_t decodeGroup(const Alphabet& alphabet, const char* in, char* out, bool last) {
  std::uint8_t v[4];
  for (int i = 0; i < 4; ++i) v[i] = alphabet.values[static_cast<std::uint8_t>(in[i])];
  out[0] = static_cast<char>(v[0] << 2 | v[1] >> 4);
  out[1] = static_cast<char>(v[1] << 4 | v[2] >> 2);
  out[2] = static_cast<char>(v[2] << 6 | v[3]);
  if ((v[0] | v[1] | v[2] | v[3]) < padding) return 3;
  if (!last || (v[0] | v[1]) >= padding || v[3] != padding) return 0;
  if (v[2] < padding) return v[2] & 0x03 ? 0 : 2;  // the bits that no byte uses must be zero
  return v[2] == padding && !(v[1] & 0x0f) ? 1 : 0;
}

}  // namespace

bool encode(Variant variant, std::string& output, std::string_view input, std::size_t pos,
            std::size_t n) {
  input = part(input, pos, n, "yul::string::base64::encode: pos not in string");
  const Alphabet* alphabet = alphabetOf(variant);
  if (!alphabet || input.size() > longestInput) return false;
  const std::size_t rest = input.size() % 3;
  const std::size_t length = (input.size() + 2) / 3 * 4;
  if (length > output.max_size() - output.size()) return false;

  const std::size_t begin = output.size();
  output.resize(begin + length);
  char* out = output.data() + begin;
  const auto* in = reinterpret_cast<const std::uint8_t*>(input.data());
  const auto& digits = alphabet->digits;
  for (const auto* end = in + input.size() - rest; in != end; in += 3) {
    *out++ = digits[in[0] >> 2];
    *out++ = digits[(in[0] & 0x03) << 4 | in[1] >> 4];
    *out++ = digits[(in[1] & 0x0f) << 2 | in[2] >> 6];
    *out++ = digits[in[2] & 0x3f];
  }
  if (rest) {
    const std::uint8_t second = rest == 2 ? in[1] : 0;
    *out++ = digits[in[0] >> 2];
    *out++ = digits[(in[0] & 0x03) << 4 | second >> 4];
    *out++ = rest == 2 ? digits[(second & 0x0f) << 2] : digits[padding];
    *out++ = digits[padding];
    if (!(variant & padded)) output.resize(output.size() - (3 - rest));
  }
  return true;
}

bool decode(Variant variant, std::string& output, std::string_view input, std::size_t pos,
            std::size_t n) {
  input = part(input, pos, n, "yul::string::base64::decode: pos not in string");
  const Alphabet* alphabet = alphabetOf(variant);
  const std::size_t rest = input.size() % 4;
  if (!alphabet || rest == 1 || (rest && (variant & padded))) return false;

  const std::size_t begin = output.size();
  output.resize(begin + input.size() / 4 * 3 + 3);
  char* out = output.data() + begin;
  std::size_t got = 3;
  for (; input.size() >= 4 && got == 3; input.remove_prefix(4)) {
    got = decodeGroup(*alphabet, input.data(), out, input.size() == 4);
    out += got;
  }
  if (got == 3 && rest) {
    const char pad = alphabet->digits[padding];
    const char group[] = {input[0], input[1], rest == 3 ? input[2] : pad, pad};
    got = input.find(pad) == input.npos ? decodeGroup(*alphabet, group, out, true) : 0;
    out += got;
    input = {};
  }
  const bool decoded = got && input.empty();
  output.resize(decoded ? out - output.data() : begin);
  return decoded;
}

}  // namespace yul::string::base64
