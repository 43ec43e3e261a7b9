#pragma once

#include <cstdint>

// The block cipher AES (FIPS 197).
namespace qe {

constexpr uint32_t aesBlockLength = 16;
constexpr uint32_t aesMaxRounds = 14;

constexpr uint32_t aesRounds(uint32_t keyBits) { return keyBits / 32 + 6; }

// The round keys of one direction.
struct AesSchedule {
  uint32_t words[4 * (aesMaxRounds + 1)];
  uint32_t rounds;
};

// For encryption. Keys have 128, 192 or 256 bits.
void aesExpand(const uint8_t* key, uint32_t keyBits, AesSchedule&);
// Turns a schedule for encryption into the one for decryption.
void aesInvert(AesSchedule&);

// Input and output may be the same.
void aesEncrypt(const AesSchedule&, const uint8_t* input, uint8_t* output);
void aesDecrypt(const AesSchedule&, const uint8_t* input, uint8_t* output);

}  // namespace qe
