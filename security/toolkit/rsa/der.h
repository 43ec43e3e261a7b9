#pragma once

#include <cstdint>

namespace qe {

struct Context;
struct Certificate;

// An element within somebody's DER or BER. One of indefinite length has an end mark behind its
// content.
struct DerElement {
  const uint8_t* data;
  uint32_t headerLength;
  uint32_t contentLength;
  uint32_t length;  // of all

  const uint8_t* content() const { return data + headerLength; }
};

enum class CertificateBytes : uint32_t { copy, refer, adopt };

}  // namespace qe

// Finds the direct children, from an index on, of the constructed element at the start of the data.
// `count` is the room of `children` and then the number found; without `children`, all are counted.
// Elements of indefinite length may nest `depth` levels.
uint32_t qe_DERChildrenDecode(const uint8_t* data, uint32_t length, int32_t firstIndex,
                              uint32_t depth, qe::DerElement* children, uint32_t* count);

// Locates the elements of an X.509 certificate; nothing is verified. The bytes are copied, referred
// to, or taken over: then they must have been allocated through the context, and stay the caller's
// when this fails.
uint32_t qe_X509CertDecode(const uint8_t* data, uint32_t length, qe::CertificateBytes mode,
                           qe::Certificate** out, qe::Context* ctx);
uint32_t qe_X509CertDestroy(qe::Certificate** certificate, qe::Context* ctx);

// The SubjectPublicKeyInfo, within the certificate's bytes.
uint32_t qe_X509CertPublicKeyInfoGet(const qe::Certificate* certificate, const uint8_t** data,
                                     uint32_t* length);

// Exponent and modulus of an RSA key in a SubjectPublicKeyInfo, within its bytes and without
// leading zeros. Results that nobody wants may be null.
uint32_t qe_X509RSAPublicKeyDecode(const uint8_t* publicKeyInfo, uint32_t length,
                                   const uint8_t** exponent, uint32_t* exponentLength,
                                   const uint8_t** modulus, uint32_t* modulusLength,
                                   qe::Context* ctx);
