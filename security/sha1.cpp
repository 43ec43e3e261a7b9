#include "security/sha1.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace yul::crypto {
namespace {

void storeBigEndian(std::uint32_t value, unsigned char* out) {
  for (int i = 0; i < 4; ++i) out[i] = static_cast<unsigned char>(value >> (24 - 8 * i));
}

std::uint32_t loadBigEndian(const unsigned char* in) {
  return std::uint32_t{in[0]} << 24 | std::uint32_t{in[1]} << 16 | std::uint32_t{in[2]} << 8 |
         in[3];
}

}  // namespace

void Sha1::update(std::string_view data) {
  const std::size_t filled = length_ % block_.size();
  length_ += data.size();
  auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
  std::size_t count = data.size();
  if (filled) {
    const std::size_t part = std::min(count, block_.size() - filled);
    std::copy_n(bytes, part, block_.begin() + filled);
    if (filled + part < block_.size()) return;
    prv_block(block_.data());
    bytes += part;
    count -= part;
  }
  for (; count >= block_.size(); bytes += block_.size(), count -= block_.size()) prv_block(bytes);
  std::copy_n(bytes, count, block_.begin());
}

void Sha1::final(std::string& out) {
  const std::uint64_t bits = length_ * 8;
  std::array<unsigned char, 72> padding{0x80};
  const std::size_t zeros = (119 - length_ % 64) % 64 + 1;  // up to 8 bytes before a block's end
  storeBigEndian(static_cast<std::uint32_t>(bits >> 32), &padding[zeros]);
  storeBigEndian(static_cast<std::uint32_t>(bits), &padding[zeros + 4]);
  update({reinterpret_cast<const char*>(padding.data()), zeros + 8});

  std::array<unsigned char, 20> digest;
  for (std::size_t i = 0; i < state_.size(); ++i) storeBigEndian(state_[i], &digest[4 * i]);
  out.append(reinterpret_cast<const char*>(digest.data()), digest.size());
  *this = Sha1();
}

void Sha1::prv_block(const unsigned char* data) {
  std::array<std::uint32_t, 16> w;
  std::uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3], e = state_[4];
  const auto round = [&](int i, std::uint32_t f, std::uint32_t constant) {
    std::uint32_t& word = w[i % 16];
    word = i < 16 ? loadBigEndian(data + 4 * i)
                  : std::rotl(w[(i + 13) % 16] ^ w[(i + 8) % 16] ^ w[(i + 2) % 16] ^ word, 1);
    const std::uint32_t next = std::rotl(a, 5) + f + e + constant + word;
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  };
  int i = 0;
  for (; i < 20; ++i) round(i, d ^ (b & (c ^ d)), 0x5a827999);
  for (; i < 40; ++i) round(i, b ^ c ^ d, 0x6ed9eba1);
  for (; i < 60; ++i) round(i, (b & c) | (d & (b | c)), 0x8f1bbcdc);
  for (; i < 80; ++i) round(i, b ^ c ^ d, 0xca62c1d6);
  state_[0] += a;
  state_[1] += b;
  state_[2] += c;
  state_[3] += d;
  state_[4] += e;
}

}  // namespace yul::crypto
