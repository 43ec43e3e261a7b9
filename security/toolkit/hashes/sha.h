#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "security/toolkit/objects.h"

// The Secure Hash Standard (FIPS 180-4). Inside the toolkit, where no other provider may come
// between, a hash can live on the stack; whoever makes it wipes it.
namespace qe {

// One compression of a block of 64 bytes from SHA-1's initial state.
void sha1Compress(const uint8_t* block, uint8_t* digest);

// An algorithm tells its sizes, its initial state and how it compresses blocks into the state.
template <class Word_, uint32_t stateWords, uint32_t digestBytes, Type objectType>
struct ShaAlgorithm {
  using Word = Word_;
  using State = std::array<Word, stateWords>;
  static constexpr uint32_t blockLength = 16 * sizeof(Word);
  static constexpr uint32_t digestLength = digestBytes;
  static constexpr Type type = objectType;
  static const State initial;
  static void compress(State&, const uint8_t* blocks, size_t count);
};

template <class Algorithm>
class Sha : public HashCtx {
 public:
  static constexpr uint32_t blockLength = Algorithm::blockLength;
  static constexpr uint32_t digestLength = Algorithm::digestLength;
  static constexpr Type objectType = Algorithm::type;

  void reset();
  void update(size_t length, const uint8_t* data);
  void finish(uint8_t* digest);  // uses the record up

 private:
  typename Algorithm::State state_;
  uint64_t length_;  // in bytes
  uint64_t lengthHigh_;
  uint32_t buffered_;
  uint8_t block_[blockLength];
};

using Sha1Algorithm = ShaAlgorithm<uint32_t, 5, 20, typeSha1>;
using Sha224Algorithm = ShaAlgorithm<uint32_t, 8, 28, typeSha224>;
using Sha256Algorithm = ShaAlgorithm<uint32_t, 8, 32, typeSha256>;
using Sha384Algorithm = ShaAlgorithm<uint64_t, 8, 48, typeSha384>;
using Sha512Algorithm = ShaAlgorithm<uint64_t, 8, 64, typeSha512>;

using Sha1 = Sha<Sha1Algorithm>;
using Sha224 = Sha<Sha224Algorithm>;
using Sha256 = Sha<Sha256Algorithm>;
using Sha384 = Sha<Sha384Algorithm>;
using Sha512 = Sha<Sha512Algorithm>;

}  // namespace qe
