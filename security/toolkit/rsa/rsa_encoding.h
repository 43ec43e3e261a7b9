#pragma once

#include "security/toolkit/context.h"

// The encodings of PKCS #1 (RFC 8017) for a modulus of k bytes. Where a length is in and out, a
// buffer that is too small gives 0xE123 and the needed length.

// Block type 2: 00 02, random bytes other than zero, 00, the message of at most k - 11 bytes.
// Opening gives 0xF701 whatever is wrong, and takes a time that doesn't tell what.
uint32_t qe_PKCS1v15EncPad(qe::Rng* rng, uint32_t length, const uint8_t* data, uint32_t k,
                           uint8_t* output, qe::Context* ctx);
uint32_t qe_PKCS1v15EncUnpad(uint32_t k, const uint8_t* block, uint32_t* length, uint8_t* output);

// Block type 1: 00 01, FF bytes, 00, the data of at most k - 11 bytes.
void qe_PKCS1v15SigPad(uint32_t length, const uint8_t* data, uint32_t k, uint8_t* output);
uint32_t qe_PKCS1v15SigUnpad(uint32_t k, const uint8_t* block, uint32_t* length, uint8_t* output);

// A digest behind the name of its algorithm. Ids: 0 SHA-1, 1 MD5, 2 MD2, 3 SHA-224, 4 SHA-256,
// 5 SHA-384, 6 SHA-512.
uint32_t qe_DigestInfoEncode(uint32_t id, uint32_t digestLength, const uint8_t* digest,
                             uint32_t* length, uint8_t* output);

// What follows works over any hash, of h bytes.

// Masks data with the mask generation function.
uint32_t qe_MGF1(const qe::HashEntries& hash, uint32_t h, uint32_t seedLength, const uint8_t* seed,
                 uint32_t length, uint8_t* data, qe::Context* ctx);

// PSS for a modulus of so many bits, in a block of its length. 0xE11D: it is too short for the hash
// and the salt.
uint32_t qe_PSSEncode(const qe::HashEntries& hash, uint32_t h, const uint8_t* digest,
                      uint32_t saltLength, qe::Rng* rng, uint32_t modulusBits, uint8_t* block,
                      qe::Context* ctx);
uint32_t qe_PSSCheck(const qe::HashEntries& hash, uint32_t h, const uint8_t* digest,
                     uint32_t saltLength, uint32_t modulusBits, const uint8_t* block,
                     uint32_t* valid, qe::Context* ctx);

// OAEP for a message of at most k - 2h - 2 bytes. Opening uses the block up; it gives 0xF702
// whatever is wrong, and takes a time that doesn't tell what.
uint32_t qe_OAEPEncode(const qe::HashEntries& hash, uint32_t h, uint32_t labelLength,
                       const uint8_t* label, uint32_t length, const uint8_t* message, qe::Rng* rng,
                       uint32_t k, uint8_t* block, qe::Context* ctx);
uint32_t qe_OAEPDecode(const qe::HashEntries& hash, uint32_t h, uint32_t labelLength,
                       const uint8_t* label, uint32_t k, uint8_t* block, uint32_t* length,
                       uint8_t* output, qe::Context* ctx);
