/*
 * Reads DER, and elements of indefinite length too, to get at the RSA public key in an X.509
 * certificate. readHeader and readElement measure one element, qe_DERChildrenDecode lists the
 * children of one, and the certificate and key decoders walk down level by level with it. Results
 * are pointers into the bytes that were read, not copies, so those bytes must outlive them. The
 * key info taken from a certificate is a whole element with its header, as
 * qe_X509RSAPublicKeyDecode expects it.
 */
#include "security/toolkit/rsa/der.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "security/toolkit/context.h"

using namespace qe;

namespace {

// Only elements of indefinite length use up depth, since the contents of the others are skipped
// unread. Ten of them may be nested in one another; the eleventh gets depth 0 and is refused.
constexpr u32 usualDepth = 10;
constexpr u32 largestTag = 255;
constexpr u32 longestOid = 127;
constexpr u32 endMarkLength = 2;
constexpr u8 constructedBit = 0x20;
constexpr u8 integerId = 0x02, bitStringId = 0x03, objectIdentifierId = 0x06;
constexpr u8 versionId = 0xA0;  // the constructed element [0]
constexpr u8 rsaEncryption[] = {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x01, 0x01};

bool isEndMark(const DerElement& element) {
  return element.length == 2 && !element.data[0] && !element.data[1];
}

// Reads the identifier and the length. That of an indefinite element is still open: 0.
u32 readHeader(const u8* data, u32 available, DerElement& element, bool& indefinite) {
  u32 at = 0, byte = 0;
  const auto next = [&] {
    if (at == available) return false;
    byte = data[at++];
    return true;
  };
  if (!next()) return derTruncated;
  const bool constructed = byte & constructedBit;
  if ((byte & 0x1F) == 0x1F) {
    u32 tag = 0;
    do {
      if (!next()) return derTruncated;
      tag = tag << 7 | (byte & 0x7F);
      // Checked after each 7 bits, so the shift can't overflow. The bytes 0x81 0x7F give 255 and
      // pass; 0x82 0x00 gives 256 and fails.
      if (tag > largestTag) return derTagTooLarge;
    } while (byte & 0x80);
  }
  if (!next()) return derTruncated;
  indefinite = byte == 0x80;
  if (indefinite && !constructed) return indefinitePrimitive;
  u32 length = byte;
  if (byte & 0x80) {
    length = 0;
    for (u32 count = byte & 0x7F; count; --count) {
      if (!next()) return derTruncated;
      // Another shift by 8 would push out bits that are set. The bytes 0x82 0x01 0x0A give 1 << 8
      // | 10 = 266, and leading zero bytes do no harm. For 0x80 the loop doesn't run and the
      // length stays 0.
      if (length >> 24) return derLengthTooLarge;
      length = length << 8 | byte;
    }
  }
  element = {data, at, length, 0};
  return success;
}

// The element at the start of the data. One of indefinite length is read through to its end mark.
u32 readElement(const u8* data, u32 available, u32 depth, DerElement& element) {
  bool indefinite;
  if (const u32 code = readHeader(data, available, element, indefinite)) return code;
  available -= element.headerLength;
  if (!indefinite) {
    // The sum can wrap for a huge content length, but such content is also more than what is
    // available, so the call then fails.
    element.length = element.headerLength + element.contentLength;
    return element.contentLength > available ? derTruncated : success;
  }
  if (!depth) return derNestedTooDeep;
  for (;;) {
    DerElement child;
    const u32 code = readElement(element.content() + element.contentLength,
                                 available - element.contentLength, depth - 1, child);
    // Inside an element of indefinite length, running out of data means that its end mark never
    // came.
    if (code) return code == derTruncated ? missingEndMark : code;
    if (isEndMark(child)) break;
    element.contentLength += child.length;
  }
  // 30 80 02 01 05 00 00 has a header of 2 bytes, content of 3 and the end mark of 2, so 7 in all.
  element.length = element.headerLength + element.contentLength + endMarkLength;
  return success;
}

// The children of an element that must have exactly so many.
template <size_t count>
u32 readAll(const u8* data, u32 length, std::array<DerElement, count>& children) {
  std::array<DerElement, count + 1> found;
  // Room for one child more than wanted, so that a surplus one shows: with three children where
  // two must be, number is 3 and the structure is refused.
  u32 number = found.size();
  if (const u32 code = qe_DERChildrenDecode(data, length, 0, usualDepth, found.data(), &number))
    return code;
  std::copy_n(found.begin(), count, children.begin());
  return number == count ? success : wrongDerStructure;
}

// The value of an INTEGER, without leading zeros.
void getInteger(const DerElement& element, const u8** value, u32* length) {
  const u8* first = element.content();
  u32 size = element.contentLength;
  // 00 C3 becomes C3, but a lone 00 keeps its byte, so zero has length 1. Empty content gives null
  // and length 0.
  for (; size > 1 && !*first; --size) ++first;
  if (value) *value = size ? first : nullptr;
  if (length) *length = size;
}

}  // namespace

namespace qe {

struct Certificate {
  DerElement publicKeyInfo;
  u8* owned;  // the certificate's bytes, or null
  u32 length;
};

}  // namespace qe

u32 qe_DERChildrenDecode(const u8* data, u32 length, int32_t firstIndex, u32 depth,
                         DerElement* children, u32* count) {
  if (!data || !length) return nullArgument;
  if (!count || (children && !*count)) return nullBuffer;
  if (firstIndex < 0) return noDerElement;
  // Without an array the children are only counted. With one, count holds its size on entry, and
  // children beyond that are neither read nor checked.
  const u32 room = children ? *count : UINT32_MAX;
  if (children) std::fill_n(children, room, DerElement{});
  if (!depth) return derNestedTooDeep;
  DerElement parent;
  if (const u32 code = readElement(data, length, depth, parent)) return code;
  if (isEndMark(parent)) return strayEndMark;
  if (!(*data & constructedBit)) return wrongDerStructure;

  *count = 0;
  const u8* at = parent.content();
  const u8* const end = at + parent.contentLength;
  for (int32_t index = 0; at < end && *count < room; ++index) {
    DerElement child;
    u32 code = readElement(at, end - at, depth - 1, child);
    if (code == derTruncated) {
      // It doesn't fit into its parent, unless the data end before that can be told.
      bool indefinite;
      // In 30 03 02 05 01 the child claims 5 bytes where its parent has 1 left. Its header can be
      // read, so it lies outside its parent. If even the header is cut off by the end of the data,
      // the index tells a first child from a later one.
      code = readHeader(at, data + length - at, child, indefinite) == success ? childOutsideParent
             : index                                                          ? derSiblingTruncated
                                                                              : derTruncated;
    }
    if (code) return code;
    if (isEndMark(child)) return strayEndMark;
    at += child.length;
    // Children before firstIndex are still read, as only their lengths lead to the next one. An
    // index past the last child gives success and a count of 0.
    if (index < firstIndex) continue;
    if (children) children[*count] = child;
    ++*count;
  }
  return success;
}

u32 qe_X509CertDecode(const u8* data, u32 length, CertificateBytes mode, Certificate** out,
                      Context* ctx) {
  if (!data) return nullArgument;
  if (!length) return inputTooShort;
  if (!out) return nullHandle;
  std::array<DerElement, 3> parts;  // what is signed, the algorithm, the signature
  if (const u32 code = readAll(data, length, parts)) return code;
  // What is signed: perhaps a version, then number, algorithm, issuer, validity, subject and key.
  DerElement fields[7];
  u32 count = std::size(fields);
  if (const u32 code =
          qe_DERChildrenDecode(parts[0].data, parts[0].length, 0, usualDepth, fields, &count))
    return code;
  // The version is optional and shifts the rest by one: the key is field 6 with it and field 5
  // without. Seven fields are therefore enough, and whatever follows the key isn't read.
  const u32 key = count && *fields[0].data == versionId ? 6 : 5;
  if (count <= key) return wrongDerStructure;

  auto* certificate = create<Certificate>(ctx);
  if (!certificate) return noMemory;
  certificate->length = length;
  if (mode == CertificateBytes::copy) {
    certificate->owned = static_cast<u8*>(qe_CtxAlloc(length, ctx));
    if (!certificate->owned) {
      destroy(certificate, ctx);
      return noMemory;
    }
    qe_CtxMemCopy(certificate->owned, data, length, ctx);
  } else if (mode == CertificateBytes::adopt) {
    // From here on the bytes belong to the certificate, and qe_X509CertDestroy frees them through
    // the context. If decoding fails before this, they stay the caller's.
    certificate->owned = const_cast<u8*>(data);
  }
  certificate->publicKeyInfo = fields[key];
  // The field still points into the caller's data. It moves to the same offset in the owned bytes,
  // so a key at offset 200 is found at owned + 200.
  if (certificate->owned)
    certificate->publicKeyInfo.data = certificate->owned + (fields[key].data - data);
  *out = certificate;
  return success;
}

u32 qe_X509CertDestroy(Certificate** certificate, Context* ctx) {
  if (!certificate) return nullHandle;
  if (!*certificate) return nullObject;
  // Bytes that were neither copied nor adopted have a null owned and are left to the caller.
  if ((*certificate)->owned) qe_CtxSecureFree((*certificate)->owned, (*certificate)->length, ctx);
  destroy(std::exchange(*certificate, nullptr), ctx);
  return success;
}

u32 qe_X509CertPublicKeyInfoGet(const Certificate* certificate, const u8** data, u32* length) {
  if (!certificate) return nullObject;
  *data = certificate->publicKeyInfo.data;
  *length = certificate->publicKeyInfo.length;
  return success;
}

u32 qe_X509RSAPublicKeyDecode(const u8* publicKeyInfo, u32 length, const u8** exponent,
                              u32* exponentLength, const u8** modulus, u32* modulusLength,
                              Context* ctx) {
  if (!publicKeyInfo) return nullArgument;
  std::array<DerElement, 2> parts;  // the algorithm and the key
  if (const u32 code = readAll(publicKeyInfo, length, parts)) return code;

  DerElement oid;
  // Only the first child, the identifier, is wanted; parameters after it are ignored.
  u32 count = 1;
  const DerElement& algorithm = parts[0];
  if (const u32 code =
          qe_DERChildrenDecode(algorithm.data, algorithm.length, 0, usualDepth, &oid, &count))
    return code;
  if (!count) return noDerElement;
  if (*oid.data != objectIdentifierId) return wrongDerStructure;
  if (!oid.contentLength) return emptyOid;
  if (oid.contentLength > longestOid) return oidTooLong;
  if (!ctx) return nullDerContext;
  // The lengths are compared first, so that the comparison never reads past a shorter identifier.
  if (oid.contentLength != sizeof rsaEncryption ||
      qe_CtxMemCompare(oid.content(), rsaEncryption, sizeof rsaEncryption, ctx))
    return notRsaKey;

  // The BIT STRING's first byte counts its unused bits.
  const DerElement& key = parts[1];
  if (*key.data != bitStringId || key.contentLength < 2) return wrongDerStructure;
  std::array<DerElement, 2> numbers;
  if (const u32 code = readAll(key.content() + 1, key.contentLength - 1, numbers)) return code;
  if (*numbers[0].data != integerId || *numbers[1].data != integerId) return wrongDerStructure;
  // The key holds the modulus first, while the parameters name the exponent first.
  getInteger(numbers[0], modulus, modulusLength);
  getInteger(numbers[1], exponent, exponentLength);
  return success;
}
