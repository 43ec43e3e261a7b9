/*
 * Implements AES operations and collects them in a table of function pointers at the end, by which
 * callers reach them. Parameters carry the mode and the random generator; a key is made under them
 * and holds its expanded schedules; a stream borrows both and adds the state of its mode. The
 * modes run in functions declared elsewhere, while the code here checks the arguments and brings
 * the key's decryption schedule into the form that the mode needs. Objects are tested for null and
 * for their type before they are cast.
 */
#include <cstring>

#include "security/toolkit/api.h"
#include "security/toolkit/bytes.h"
#include "security/toolkit/ciphers/aes_block.h"
#include "security/toolkit/ciphers/aes_modes.h"
#include "security/toolkit/register.h"

// The toolkit's own AES: parameters, keys, streams, messages and key wrap.
namespace qe {

namespace {

// Holds the generator by pointer without owning it, so it must outlive the generation of keys. It
// may be null where keys are only set. `mode` is the whole word, with the mode's parameter.
struct Params : SymParams {
  Rng* rng;
  u32 mode;
  u32 blockBits;
};

// The type tells which directions the key has a schedule for.
struct Key : SymKey {
  u32 bits;
  // Room for the longest key, the 512 bits of XTS.
  u8 bytes[64];
  AesSchedule encryption, decryption;
  AesSchedule tweak;  // of the second half of the bytes, XTS only
  bool isXts;
  bool inverted;  // whether `decryption` is one, or one for encryption as some modes need

  bool encrypts() const { return type != typeAesDecryptKey; }
  bool decrypts() const { return type != typeAesEncryptKey; }
  // An XTS key is two AES keys in a row: 256 bits count as AES-128, 512 as AES-256.
  u32 halfBits() const { return isXts ? bits / 2 : bits; }
};

// Owns only `state`. Parameters and key are borrowed and must outlive the stream, and streams of
// one key share its schedules.
struct Ctx : SymCtx {
  u32 mode;
  const Params* params;
  Key* key;
  AesModeState state;
};

bool isKey(const SymKey& key) {
  return key.type == typeAesEncryptKey || key.type == typeAesDecryptKey || key.type == typeAesKey;
}

// A mode word combines a number and a parameter. For XTS the parameter must be a positive multiple
// of 16: 512 passes, 0 and 520 don't. The last line takes modeXts as the highest number, so a mode
// numbered above it needs a change here.
bool isModeWord(u32 word) {
  const u32 mode = modeNumber(word), parameter = modeParameter(word);
  if (mode == modeCtr) return word < 0x8100;
  if (mode == modeXts) return parameter >= aesBlockLength && parameter % aesBlockLength == 0;
  return mode <= modeXts;
}

// Parameters

u32 paramsCreate(u32 mode, u32 blockBits, Rng* rng, u32, SymParams** out, Context* ctx) {
  if (!out) return nullParamsHandle;
  // Key wrap works on halves of 64 bits, the other modes on whole blocks.
  if (blockBits != (modeNumber(mode) == modeKeyWrap ? 64 : 128)) return badBlockSize;
  *out = nullptr;
  if (!isModeWord(mode)) return badMode;
  auto* params = create<Params>(ctx);
  if (!params) return noMemory;
  params->type = typeAesParams;
  params->rng = rng;
  // A word with number 0 is stored as plain 0, even if it has a parameter, because `beginV2`
  // recognizes parameters without a mode by comparing with 0.
  params->mode = modeNumber(mode) ? mode : 0;
  params->blockBits = blockBits;
  *out = params;
  return success;
}

u32 paramsGet(const SymParams* object, u32* mode, u32* blockBits, Context*) {
  if (!object) return nullParams;
  // Either output may be null, but not both.
  if (!mode && !blockBits) return nullOutput;
  if (object->type != typeAesParams) return wrongParams;
  const auto* params = static_cast<const Params*>(object);
  if (mode) *mode = params->mode;
  if (blockBits) *blockBits = params->blockBits;
  return success;
}

u32 paramsDestroy(SymParams** handle, Context* ctx) {
  if (!handle) return nullParamsHandle;
  if (!*handle) return nullParams;
  if ((*handle)->type != typeAesParams) return wrongParams;
  destroy(static_cast<Params*>(*handle), ctx);
  *handle = nullptr;
  return success;
}

// Keys

// From the given bytes, or from random ones without.
u32 makeKey(Type type, const SymParams* object, u32 bits, const u8* bytes, SymKey** out,
            Context* ctx) {
  if (!object) return nullParams;
  if (!out) return nullKeyHandle;
  if (object->type != typeAesParams) return wrongParams;
  const auto* params = static_cast<const Params*>(object);
  const bool isXts = modeNumber(params->mode) == modeXts;
  // For XTS the length covers both keys, so 128 and 192 are refused there and 512 is allowed.
  if (isXts ? bits != 256 && bits != 512 : bits != 128 && bits != 192 && bits != 256) {
    return badKeyLength;
  }
  *out = nullptr;
  auto* key = create<Key>(ctx);
  if (!key) return noMemory;
  key->type = type;
  key->bits = bits;
  key->isXts = isXts;
  if (bytes) {
    std::memcpy(key->bytes, bytes, bits / 8);
  } else {
    // Without a generator this is an error. The unfinished key is destroyed, and `*out` is null by
    // then.
    const u32 code =
        params->rng ? qe_RngGetBytes(params->rng, bits / 8, key->bytes, ctx) : u32{nullRng};
    if (code) {
      destroy(key, ctx);
      return code;
    }
  }
  // A key for decryption only has its schedule expanded straight into `decryption`, still in the
  // form for encryption; `setForm` inverts it when a mode asks for that.
  AesSchedule& first = key->encrypts() ? key->encryption : key->decryption;
  aesExpand(key->bytes, key->halfBits(), first);
  if (type == typeAesKey) key->decryption = key->encryption;
  // `bits / 16` is half the length in bytes: the second key of 512 bits starts at byte 32.
  if (isXts) aesExpand(key->bytes + bits / 16, key->halfBits(), key->tweak);
  *out = key;
  return success;
}

template <Type type>
u32 keyGen(const SymParams* params, u32 bits, SymKey** out, Context* ctx) {
  return makeKey(type, params, bits, nullptr, out, ctx);
}

template <Type type>
u32 keySet(const SymParams* params, u32 bits, const u8* bytes, SymKey** out, Context* ctx) {
  // Null must be stopped here, since `makeKey` takes it as a request for random bytes.
  return bytes ? makeKey(type, params, bits, bytes, out, ctx) : u32{nullInput};
}

// `*bits` is the room on entry and the key's length on return, both in bits. Null `bytes` asks for
// the length alone. With room for 128 bits and a key of 256, nothing is copied, `*bits` becomes
// 256 and the answer is outputTooSmall.
u32 keyGet(const SymParams*, const SymKey* object, u32* bits, u8* bytes, Context*) {
  if (!object) return nullKey;
  if (!bits) return nullKeyLength;
  if (!isKey(*object)) return wrongKey;
  const auto* key = static_cast<const Key*>(object);
  const bool fits = !bytes || *bits >= key->bits;
  if (bytes && fits) std::memcpy(bytes, key->bytes, key->bits / 8);
  *bits = key->bits;
  return fits ? success : outputTooSmall;
}

u32 keyDestroy(const SymParams* params, SymKey** handle, Context* ctx) {
  if (!params) return nullParams;
  if (!handle) return nullKeyHandle;
  if (!*handle) return nullKey;
  if (params->type != typeAesParams) return wrongParams;
  if (!isKey(**handle)) return wrongKey;
  destroy(static_cast<Key*>(*handle), ctx);
  *handle = nullptr;
  return success;
}

// The decryption schedule of a key changes its form with the modes that the key serves.
void setForm(Key& key, bool inverted) {
  // A key for encryption only has no decryption schedule to change.
  if (!key.decrypts() || key.inverted == inverted) return;
  if (inverted) {
    aesInvert(key.decryption);
  } else if (key.encrypts()) {
    // The way back is a copy where the encryption schedule exists; a key for decryption only lacks
    // it and expands its bytes again.
    key.decryption = key.encryption;
  } else {
    aesExpand(key.bytes, key.halfBits(), key.decryption);
  }
  key.inverted = inverted;
}

// Streams

u32 beginV2(const SymParams* paramsObject, SymKey* keyObject, u32 mode, u32 ivLength, const u8* iv,
            SymCtx** out, Context* ctx) {
  if (!paramsObject) return nullParams;
  if (!keyObject) return nullKey;
  if (!out) return nullHandle;
  *out = nullptr;
  if (paramsObject->type != typeAesParams) return wrongParams;
  const auto* params = static_cast<const Params*>(paramsObject);
  // modeNone means the mode of the parameters, which is how `begin` calls this.
  if (modeNumber(mode) == modeNone) mode = params->mode;
  if (mode == 0) return noMode;
  if (!isModeWord(mode)) return badMode;
  if (!isKey(*keyObject)) return wrongKey;
  auto* key = static_cast<Key*>(keyObject);
  const u32 number = modeNumber(mode);
  // Only an XTS key has the tweak schedule.
  if (number == modeXts && !key->isXts) return wrongKey;
  // ECB, CBC and XTS run the block cipher backwards to decrypt. Modes such as CTR only run it
  // forwards, in both directions, and so need the schedule for encryption.
  setForm(*key, number == modeEcb || number == modeCbc || number == modeXts);

  auto* object = create<Ctx>(ctx);
  if (!object) return noMemory;
  object->type = typeAesCtx;
  object->mode = mode;
  object->params = params;
  object->key = key;
  // A refused IV leaves no stream behind: the object is destroyed and `*out` stays null.
  if (const u32 code = qe_AESModeIVSet(mode, ivLength, iv, &object->state, ctx)) {
    destroy(object, ctx);
    return code;
  }
  *out = object;
  return success;
}

u32 begin(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, SymCtx** out,
          Context* ctx) {
  return beginV2(params, key, modeNone, ivLength, iv, out, ctx);
}

template <bool encrypts>
u32 process(SymCtx* object, u32 length, const u8* input, u8* output, Context*) {
  if (!object) return nullObject;
  if (length && !input) return nullInput;
  if (length && !output) return nullOutput;
  if (object->type != typeAesCtx) return wrongObject;
  auto* stream = static_cast<Ctx*>(object);
  const Key& key = *stream->key;
  if (!(encrypts ? key.encrypts() : key.decrypts())) return wrongKey;
  // An empty piece may come with null pointers, but the stream and the key's direction have been
  // checked by now.
  if (!length) return success;
  const AesKeys keys{encrypts ? key.encryption : key.decryption, key.tweak};
  const auto run = encrypts ? qe_AESModeEncrypt : qe_AESModeDecrypt;
  return run(stream->mode, stream->state, keys, length, input, output);
}

// Starts anew with another IV under the same mode and key, without a new stream.
u32 ctxReset(u32 ivLength, const u8* iv, SymCtx* object, Context* ctx) {
  if (!object) return nullObject;
  if (object->type != typeAesCtx) return wrongObject;
  auto* stream = static_cast<Ctx*>(object);
  return qe_AESModeIVSet(stream->mode, ivLength, iv, &stream->state, ctx);
}

u32 end(SymCtx** handle, Context* ctx) {
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  if ((*handle)->type != typeAesCtx) return wrongObject;
  destroy(static_cast<Ctx*>(*handle), ctx);
  *handle = nullptr;
  return success;
}

template <bool encrypts>
u32 processMsg(const SymParams* params, SymKey* key, u32 ivLength, const u8* iv, u32 length,
               const u8* input, u8* output, Context* ctx) {
  return qe_AESMsgTemplate(begin, process<encrypts>, end, params, key, ivLength, iv, length, input,
                           output, ctx);
}

// Key wrap (RFC 3394)

constexpr u32 half = aesBlockLength / 2;
// The fixed initial value of the standard. Unwrapping must arrive at it again, which shows that
// key and data were right.
constexpr u8 wrapMark[half] = {0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6};

// Checks the arguments of both directions, and answers for them when there is no output.
u32 checkWrap(const SymParams* params, SymKey* key, u32 length, const u8* input, u32* outputLength,
              const u8* output, bool wraps) {
  if (!params) return nullParams;
  if (!key) return nullKey;
  if (!input) return nullInput;
  if (!outputLength) return zeroLength;
  // Keeps `needed` from overflowing when wrapping and from falling below 0 when unwrapping.
  if (wraps ? length > UINT32_MAX - half : length < half) return badInputLength;
  const u32 needed = wraps ? length + half : length - half;
  // A question for the size ends here, before key and parameters are looked at: wrapping 24 bytes
  // needs 32.
  if (!output) {
    *outputLength = needed;
    return success;
  }
  // The data must be at least two halves, 16 bytes, and is 8 longer when wrapped, so 24.
  if (length % half || length < (wraps ? 2 : 3) * half) return badInputLength;
  if (*outputLength < needed) return outputTooSmall;
  if (!isKey(*key) || key->type == (wraps ? typeAesDecryptKey : typeAesEncryptKey)) return wrongKey;
  if (params->type != typeAesParams) return wrongParams;
  // Compares the whole word, so key wrap with a parameter is refused.
  if (static_cast<const Params*>(params)->mode != modeKeyWrap) return badMode;
  return success;
}

// XOR undoes itself, so wrapping and unwrapping use the same step.
void addStep(u8* mark, uint64_t step) { storeBig(loadBig<uint64_t>(mark) ^ step, mark); }

u32 keyWrap(const SymParams* params, SymKey* object, u32 length, const u8* input, u32* outputLength,
            u8* output, Context* ctx) {
  const u32 code = checkWrap(params, object, length, input, outputLength, output, true);
  if (code || !output) return code;
  // Working in a copy lets input and output overlap. The first half is left free for the mark.
  const Scratch<u8> work(length + half, ctx);
  if (!work) return noMemory;
  const auto* key = static_cast<const Key*>(object);
  const u32 count = length / half;
  std::memcpy(work.get() + half, input, length);

  u8 block[aesBlockLength];
  const Wiper wiper(block, ctx);
  std::memcpy(block, wrapMark, half);
  // Six rounds over the parts, in one loop. With 16 bytes `count` is 2 and there are 12 steps:
  // step 2 takes the part at byte 16, step 3 the one at byte 8 again.
  for (uint64_t step = 1; step <= 6ull * count; ++step) {
    u8* part = work.get() + half * ((step - 1) % count + 1);
    std::memcpy(block + half, part, half);
    aesEncrypt(key->encryption, block, block);
    addStep(block, step);
    std::memcpy(part, block + half, half);
  }
  std::memcpy(work.get(), block, half);
  std::memcpy(output, work.get(), length + half);
  *outputLength = length + half;
  return success;
}

u32 keyUnwrap(const SymParams* params, SymKey* object, u32 length, const u8* input,
              u32* outputLength, u8* output, Context* ctx) {
  const u32 code = checkWrap(params, object, length, input, outputLength, output, false);
  if (code || !output) return code;
  const Scratch<u8> work(length, ctx);
  if (!work) return noMemory;
  auto* key = static_cast<Key*>(object);
  // The key may last have served a mode that needs the other form, and `aesDecrypt` needs the
  // inverted schedule.
  setForm(*key, true);
  const u32 count = length / half - 1;
  std::memcpy(work.get(), input, length);

  u8 block[aesBlockLength];
  const Wiper wiper(block, ctx);
  std::memcpy(block, work.get(), half);
  // Walks the steps of `keyWrap` backwards, so the step number is taken out of the mark before the
  // block is decrypted. It ends at 0, as the numbers start with 1.
  for (uint64_t step = 6ull * count; step; --step) {
    u8* part = work.get() + half * ((step - 1) % count + 1);
    addStep(block, step);
    std::memcpy(block + half, part, half);
    aesDecrypt(key->decryption, block, block);
    std::memcpy(part, block + half, half);
  }
  // Compared before anything is copied, so a failure leaves the output as it was.
  if (!equalSecrets(block, wrapMark, half)) return unwrapFailed;
  std::memcpy(output, work.get() + half, length - half);
  *outputLength = length - half;
  return success;
}

// CCM* with the tag behind the ciphertext

constexpr u32 ccmStarMode = 2;

// The output needs room for `length + tagLength` bytes: 20 bytes with a tag of 8 give 28.
u32 ccmStarAuthEncrypt(const SymParams* params, SymKey* key, u32 nonceLength, const u8* nonce,
                       u32 aadLength, const u8* aad, u32 length, const u8* input, u32 tagLength,
                       u8* output, Context* ctx) {
  ModeKey* mode = nullptr;
  u32 code = qe_ModeKeyCreate(params, key, ccmStarMode, &mode, ctx);
  if (code) return code;
  u8* tag = output ? output + length : nullptr;
  code = software::ccmStar.authEncrypt(params, 0, mode, nonceLength, nonce, aadLength, aad, length,
                                       input, tagLength, tag, output, ctx);
  qe_ModeKeyDestroy(&mode, ctx);
  return code;
}

u32 ccmStarAuthDecrypt(const SymParams* params, SymKey* key, u32 nonceLength, const u8* nonce,
                       u32 aadLength, const u8* aad, u32 length, const u8* input, u32 tagLength,
                       u8* output, Context* ctx) {
  // `length` includes the tag here, so 28 with a tag of 8 leave 20 of ciphertext. A smaller length
  // would wrap around in the subtraction below.
  if (length < tagLength) return badInputLength;
  if (!input) return nullInput;
  ModeKey* mode = nullptr;
  u32 code = qe_ModeKeyCreate(params, key, ccmStarMode, &mode, ctx);
  if (code) return code;
  length -= tagLength;
  code = software::ccmStar.authDecrypt(params, 0, mode, nonceLength, nonce, aadLength, aad, length,
                                       input, tagLength, input + length, output, ctx);
  // The mode key lasts for this one message and is destroyed whether or not the decryption
  // succeeded.
  qe_ModeKeyDestroy(&mode, ctx);
  return code;
}

}  // namespace

namespace software {

// constinit has the table filled at compile time, so other static initializers can already use it.
// The three key types and the two directions are instances of the same templates.
constinit const AesEntries aes{.paramsCreate = paramsCreate,
                               .paramsGet = paramsGet,
                               .paramsDestroy = paramsDestroy,
                               .keyGen = keyGen<typeAesKey>,
                               .keySet = keySet<typeAesKey>,
                               .keyGet = keyGet,
                               .keyDestroy = keyDestroy,
                               .begin = begin,
                               .beginV2 = beginV2,
                               .encrypt = process<true>,
                               .decrypt = process<false>,
                               .ctxReset = ctxReset,
                               .end = end,
                               .encryptMsg = processMsg<true>,
                               .decryptMsg = processMsg<false>,
                               .keyWrap = keyWrap,
                               .keyUnwrap = keyUnwrap,
                               .encryptKeyGen = keyGen<typeAesEncryptKey>,
                               .encryptKeySet = keySet<typeAesEncryptKey>,
                               .decryptKeySet = keySet<typeAesDecryptKey>,
                               .ccmStarAuthEncrypt = ccmStarAuthEncrypt,
                               .ccmStarAuthDecrypt = ccmStarAuthDecrypt};

}  // namespace software
}  // namespace qe
