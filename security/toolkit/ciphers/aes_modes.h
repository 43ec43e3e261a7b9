#pragma once

#include "security/toolkit/ciphers/aes_block.h"
#include "security/toolkit/providers.h"

// What turns the block cipher into a stream of any length: the modes of NIST SP 800-38A, and XTS.
namespace qe {

enum AesMode : u32 {
  modeNone = 0,
  modeEcb = 1,
  modeCbc = 2,
  modeCfb128 = 3,
  modeOfb = 4,
  modeKeyWrap = 5,  // no stream
  modeCfb8 = 6,
  modeCtr = 7,
  modeXts = 8,
};
constexpr u32 modeNumber(u32 modeWord) { return modeWord & 0x7F; }
constexpr u32 modeParameter(u32 modeWord) { return modeWord >> 8; }

// What a stream remembers between calls.
struct AesModeState {
  u8 chain[aesBlockLength];      // the last block, the counter or the tweak
  u8 keystream[aesBlockLength];  // whose last `unused` bytes are still to be used
  u32 unused;
  u32 counterBits;
  u32 dataUnit;  // XTS, until `hasTweak` for the next block
  u32 unitBlocks;
  u32 blockIndex;
  bool hasTweak;
};

// The round keys that a call works with. Modes that only ever encrypt blocks take an encryption
// schedule for decryption, too.
struct AesKeys {
  const AesSchedule& data;
  const AesSchedule& tweak;  // XTS
};

}  // namespace qe

// Begins a stream. Without an IV: 0xE807, with one of another length than 16: 0xE808.
uint32_t qe_AESModeIVSet(uint32_t modeWord, uint32_t ivLength, const uint8_t* iv, qe::AesModeState*,
                         qe::Context*);

// Continue a stream. Input and output may be the same.
uint32_t qe_AESModeEncrypt(uint32_t modeWord, qe::AesModeState&, const qe::AesKeys&,
                           uint32_t length, const uint8_t* input, uint8_t* output);
uint32_t qe_AESModeDecrypt(uint32_t modeWord, qe::AesModeState&, const qe::AesKeys&,
                           uint32_t length, const uint8_t* input, uint8_t* output);

// A whole message: begins a stream, processes the input and ends the stream.
uint32_t qe_AESMsgTemplate(decltype(qe::AesEntries::begin),
                           decltype(qe::AesEntries::encrypt) process, decltype(qe::AesEntries::end),
                           const qe::SymParams*, qe::SymKey*, uint32_t ivLength, const uint8_t* iv,
                           uint32_t length, const uint8_t* input, uint8_t* output, qe::Context*);
