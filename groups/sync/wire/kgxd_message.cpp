/*
 * Builds and opens the envelopes around a payload of datums, for plain and for protected groups.
 * An outgoing message gathers datums, their flags and their estimated size through
 * `addInnerMessage`, and `serialize` puts the envelope around them. `construct` goes through the
 * elements of an incoming one until a plain payload or a scheme shows which kind it is, and leaves
 * the rest to `readUnprotected` or `readProtected`. Both directions of a protected message share
 * `Scheme`, so that signature, prefixes and keys are computed alike at both ends; the order of the
 * elements matters, as the signature covers what stands before it.
 */
#include "groups/sync/wire/kgxd_message.h"

#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/sync/wire/framing.h"
#include "groups/sync/wire/kgxd_tags.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"
#include "security/secret.h"

namespace kgx::msg::kgxd {

namespace {

using utils::DataBuffer;
using utils::serialization_error;
using yul::crypto::crypto_error;
using Tag = EnvelopeTag;

constexpr char unprotectedLogName[] = "KGX::msg::kgxd::OutgoingUnprotectedKgxdMessage";
constexpr char protectedLogName[] = "KGX::msg::kgxd::OutgoingProtectedKgxdMessage";
constexpr char openingLogName[] = "KGX::msg::kgxd::IncomingProtectedKgxdMessage";
constexpr char readerLogName[] = "KGX::sync::IncomingKgxdMessage";

// Every plain message has a key that nobody reads. This is the point with x = 1.
const std::string& constantPublicKey() {
  // One byte for the form of the point and 66 for x, so 67 in all, or 0x43 as its length in the
  // message.
  static const std::string key = '\2' + std::string(65, '\0') + '\1';
  return key;
}

// How one message is protected, and what both of its ends make of that.
struct Scheme {
  // The version is the high byte of the scheme and the flags are the low one: signed and encrypted
  // makes 0x0103, neither makes 0x0100.
  static constexpr std::uint16_t version = 1, signedBit = 1, encryptedBit = 2;
  static constexpr std::size_t nonceSize = 8;

  bool isSigned() const { return flags & signedBit; }
  bool isEncrypted() const { return flags & encryptedBit; }

  void write(DataBuffer& out) const {
    out.writeByte(Tag::Scheme);
    out.writeShort(version << 8 | flags, true);
    // Without encryption, the scheme ends here, and `read` stops at the same place. Nonce and
    // counter are thus there exactly when the flag says so.
    if (!isEncrypted()) return;
    writeElement(out, Tag::Nonce, *nonce);
    out.writeByte(Tag::Counter);
    out.writeInt(*counter, true);
  }

  void read(DataBuffer& in) {
    expectTag(in, Tag::Scheme, "Expecting 0x07");
    const std::uint16_t scheme = in.readShort(true);
    if (scheme >> 8 != version)
      throw serialization_error("Cannot handle encryption scheme " + std::to_string(scheme >> 8));
    flags = static_cast<std::uint8_t>(scheme);
    if (!isEncrypted()) return;
    expectTag(in, Tag::Nonce, "Expecting 0x09");
    nonce = in.readString();
    // The size is fixed because `cipher` fills the nonce up with eight zero bytes to the sixteen
    // of its first counter block.
    if (nonce->size() != nonceSize)
      throw serialization_error("Bad nonce size: " + std::to_string(nonce->size()));
    expectTag(in, Tag::Counter, "Expecting 0x0A");
    counter = in.readInt(true);
  }

  // What signature and payload key are bound to: sender, group, nonce, counter and flags. Set
  // these before calling it, since a later change would give another prefix than the reader
  // computes.
  std::string memberPrefix() const {
    return yul::crypto::makeGroupMemberPrefix(sender, groupName, 1, nonce, counter,
                                              yul::crypto::PrefixFlags{flags});
  }
  // Names the recipient as well. It serves for the group key, which is meant for one member.
  std::string pairPrefix(const Pin& recipient) const {
    return yul::crypto::makeGroupPrefix(sender, recipient, groupName, nonce, counter,
                                        yul::crypto::PrefixFlags{flags});
  }

  // In counter mode, this also decrypts.
  std::string cipher(std::string_view prefix, std::string_view material,
                     std::string_view input) const {
    // The key comes from the prefix followed by the material, and so differs with nonce and
    // counter even under the same group key. Needs a nonce, so this is for encrypted schemes
    // alone.
    yul::crypto::Secret secret, key;
    secret.reserve(prefix.size() + material.size());
    crypto.deriveKey("Message Encryption", secret.append(prefix).append(material), 32, key);
    std::string output;
    crypto.encrypt(key, input, *nonce + std::string(8, '\0'), output);
    return output;
  }

  const yul::crypto::KpCrypto& crypto;
  const Pin& sender;
  const std::string& groupName;
  std::uint8_t flags = 0;
  std::optional<std::string> nonce = {};  // these two when it is encrypted
  std::optional<std::uint32_t> counter = {};
};

// A failure becomes the kind of error that callers of `serialize` expect.
std::string drawNonce(const yul::crypto::KpCrypto& crypto) try {
  std::string nonce;
  crypto.randomBytes(Scheme::nonceSize, nonce);
  return nonce;
} catch (const crypto_error& error) {
  throw serialization_error(std::string("Cannot generate nonce: ") + error.what());
}

// Skips elements up to one with this tag; false when there is none.
bool seek(DataBuffer& in, Tag::type tag) {
  while (in.available() && in.peekByte() != tag) skipElement(in);
  return in.available();
}

std::string readGroupName(DataBuffer& in) {
  expectTag(in, Tag::GroupName, "expecting tag 0x01");
  return in.readString();
}

void readUnprotected(DataBuffer& in, std::uint64_t timeReceived, IncomingKgxdMessage& message) {
  expectTag(in, Tag::UnencryptedPayload, "Expecting UnencryptedPayload tag");
  DataBuffer payload(in.readString());
  // The signature comes first within the payload, and the datums start right behind it.
  if (takeTag(payload, Tag::Signature)) payload.skip(payload.readVarint());
  message.datums = readDatums(std::move(payload), message.sender, timeReceived);
  if (message.datums.empty()) throw serialization_error("No datums parsed");
}

// Nothing is decrypted before the signature was found good.
void readProtected(DataBuffer& in, const std::string& groupName, std::uint64_t timeReceived,
                   const IncomingKgxdMessage::Keys& keys, IncomingKgxdMessage& message) try {
  Scheme scheme{keys.crypto, message.sender, groupName};
  scheme.read(in);
  message.isProtected = true;
  message.isSigned = scheme.isSigned();

  std::optional<std::string> sharedKey;
  if (takeTag(in, Tag::GroupKey)) {
    // The group key is encrypted with the message's nonce, which a scheme without encryption
    // doesn't have.
    if (!scheme.isEncrypted()) throw serialization_error("Unexpected symmetric key");
    YUL_LOG(6) << openingLogName << " Received new group key: group=" << utils::escape(groupName);
    sharedKey = in.readString();
  }
  expectTag(in, Tag::ProtectedPayload, "Expecting 0x0B");
  std::string payload = in.readString();

  if (scheme.isSigned()) {
    // Taken before the signature's tag is read, as that moves the position. It starts at the
    // buffer's first byte and not where `construct` began, so a signed message has to stand at the
    // front of its buffer.
    const auto signedData = std::string_view(in.bytes()).substr(0, in.position());
    expectTag(in, Tag::Signature, "Expecting 0x00");
    if (!keys.verify(scheme.memberPrefix(), signedData, in.readString())) {
      YUL_LOG(5) << openingLogName
                 << " Signature verification fails for content from pin=" << message.sender;
      throw serialization_error("Failed signature verification");
    }
    // A key in an unsigned message is dropped here, without the shared secret being computed.
    if (sharedKey) {
      message.newGroupKey =
          scheme.cipher(scheme.pairPrefix(keys.localPin), keys.sharedSecret(), *sharedKey);
    }
  }
  // A message that brings a new key has its payload encrypted with that very key, so the new one
  // goes before the one already known.
  if (scheme.isEncrypted()) {
    payload =
        scheme.cipher(scheme.memberPrefix(), message.newGroupKey.value_or(keys.groupKey), payload);
  }
  message.datums = readDatums(DataBuffer(std::move(payload)), message.sender, timeReceived);
  // Sharing a key is enough for a message; its payload may be empty then.
  if (message.datums.empty() && !message.newGroupKey) throw serialization_error("No datums parsed");
} catch (const std::exception& error) {
  // Whatever failed, also in the crypto library or the functions of `keys`, leaves as the one kind
  // of error that `construct` catches.
  throw serialization_error("group=" + groupName + ": " + error.what());
}

}  // namespace

OutgoingKgxdMessage::OutgoingKgxdMessage(std::uint32_t type, std::string groupName)
    : groupName_(std::move(groupName)) {
  appType = type;
}

void OutgoingKgxdMessage::addInnerMessage(const Datum& datum) {
  kgxd::serialize(datum, payload_);
  // The flags add up over all datums: a text in IM: and the creation of Cal: make 1 | 8 = 9.
  appSubType |= kgxd::appSubType(datum);
  estimatedSize_ += serializedSize(datum);
}

// Makes room for other datums. Type and group name remain, and so does a key set with
// `setGroupKey`, which the next `serialize` carries again.
void OutgoingKgxdMessage::clear() {
  payload_ = {};
  appSubType = 0;
  estimatedSize_ = 0;
}

void OutgoingKgxdMessage::pro_writeTypes(DataBuffer& out) const {
  DataBuffer types;
  types.writeInt(appType);
  types.writeInt(appSubType);
  writeElement(out, Tag::Types, types.bytes());
}

OutgoingUnprotectedKgxdMessage::OutgoingUnprotectedKgxdMessage(std::string groupName, Signer signer)
    : OutgoingKgxdMessage(AppType::UnprotectedKgxd, std::move(groupName)),
      signer_(std::move(signer)) {}

void OutgoingUnprotectedKgxdMessage::serialize(DataBuffer& out) const {
  DataBuffer signedData, content;
  // The name goes in with its length and the payload without: for group G and a ping, 01 47 12 00
  // is signed.
  signedData.writeString(groupName_);
  signedData.writeBuffer(payload_, false);
  std::string signature;
  try {
    signature = signer_(signedData.bytes());
  } catch (const crypto_error& error) {
    YUL_LOG(2) << unprotectedLogName << ": Cannot generate signature: " << error.what();
  }
  // Written even when signing failed, then with a length of zero.
  writeElement(content, Tag::Signature, signature);
  content.writeBuffer(payload_, false);

  writeElement(out, Tag::GroupName, groupName_);
  writeElement(out, Tag::PublicKey, constantPublicKey());
  writeElement(out, Tag::GroupKey, std::string(36, '\0'));
  pro_writeTypes(out);
  writeElement(out, Tag::UnencryptedPayload, content.bytes());
}

// Replaces the whole sub-type, so `appSubType` has to contain the flags it had before. This works
// on finished bytes because the signature of a plain message covers the name and payload but not
// the types; in a protected one they are signed.
void OutgoingUnprotectedKgxdMessage::setRetryBit(std::string& serialized,
                                                 std::uint32_t appSubType) {
  DataBuffer message(serialized);
  if (!seek(message, Tag::Types)) return;
  // Past the tag, the length and the four bytes of the type, to the sub-type. It is overwritten in
  // place and no length changes.
  message.skip(2 + sizeof appType);
  message.writeInt(appSubType);
  serialized = message.bytes();
}

OutgoingProtectedKgxdMessage::OutgoingProtectedKgxdMessage(std::string groupName,
                                                           Protection protection)
    : OutgoingKgxdMessage(AppType::ProtectedKgxd, std::move(groupName)),
      protection_(std::move(protection)) {}

void OutgoingProtectedKgxdMessage::setGroupKey(const Pin& recipient, std::string secret) {
  // Without a group key there would be neither a key to send nor a nonce to encrypt it with.
  if (!protection_.groupKey)
    throw serialization_error("Encryption must be enabled to share group key");
  keyRecipient_ = recipient;
  keySecret_ = std::move(secret);
}

void OutgoingProtectedKgxdMessage::serialize(DataBuffer& out) const try {
  const auto& [crypto, localPin, counter, groupKey, signer] = protection_;
  // An unset recipient stands for no key to share.
  const bool sharesKey = keyRecipient_ != Pin();
  if (payload_.bytes().empty() && !sharesKey)
    throw serialization_error("Either setGroupKey or addInnerMessage must be called first");
  // The signature is made over all of `out`, so bytes of something else in front would be signed
  // too.
  if (!out.bytes().empty()) throw serialization_error("Output must be empty");

  Scheme scheme{crypto, localPin, groupName_};
  // The flags have to be complete before the first prefix is made, as they are part of it.
  if (signer) scheme.flags |= Scheme::signedBit;
  if (groupKey) {
    scheme.flags |= Scheme::encryptedBit;
    scheme.nonce = drawNonce(crypto);
    scheme.counter = counter;
  }
  writeElement(out, Tag::GroupName, groupName_);
  pro_writeTypes(out);
  scheme.write(out);
  if (sharesKey) {
    writeElement(out, Tag::GroupKey,
                 scheme.cipher(scheme.pairPrefix(keyRecipient_), keySecret_, *groupKey));
  }
  const std::string prefix = scheme.memberPrefix();
  writeElement(out, Tag::ProtectedPayload,
               groupKey ? scheme.cipher(prefix, *groupKey, payload_.bytes()) : payload_.bytes());
  try {
    // Covers everything up to here, from the group name to the payload. Without a signer, the
    // element is missing and the flag is clear.
    if (signer) writeElement(out, Tag::Signature, signer(prefix, out.bytes()));
  } catch (const crypto_error& error) {
    YUL_LOG(2) << protectedLogName << "::prv_writeSignature: " << error.what();
    // Unlike a plain message, this one isn't sent without its signature, as the flag has already
    // announced it.
    throw serialization_error("Cannot find signature");
  }
  // Counts at the very end, so that a failed attempt uses up no number. The counter belongs to the
  // caller and is held by reference, which is why a const method can raise it.
  if (groupKey) ++counter;
} catch (const crypto_error& error) {
  YUL_LOG(2) << protectedLogName << "::serialize: " << error.what();
  throw serialization_error(error.what());
}

IncomingKgxdMessage::Head::Head(DataBuffer& in) {
  const std::uint32_t start = in.position();
  groupName = readGroupName(in);
  // Decided by the payload's tag alone; nothing is decrypted or checked for this.
  isProtected = seek(in, Tag::ProtectedPayload);
  in.setPosition(start);
}

std::optional<IncomingKgxdMessage> IncomingKgxdMessage::construct(DataBuffer& in, const Pin& sender,
                                                                  std::uint64_t timeReceived,
                                                                  const Keys& keys) {
  const std::uint32_t start = in.position();
  try {
    const std::string groupName = readGroupName(in);
    IncomingKgxdMessage message{.sender = sender};
    // The first payload or scheme ends the search. Elements before it are passed over, and those
    // with an unfamiliar tag are logged.
    for (; in.available(); skipElement(in)) {
      const std::uint8_t tag = in.peekByte();
      if (tag == Tag::UnencryptedPayload) {
        readUnprotected(in, timeReceived, message);
        return message;
      }
      if (tag == Tag::Scheme) {
        readProtected(in, groupName, timeReceived, keys, message);
        return message;
      }
      if (tag != Tag::PublicKey && tag != Tag::GroupKey && tag != Tag::Types)
        YUL_LOG(6) << readerLogName << ": UNHANDLED TAG: " << utils::toString(tag, 2);
    }
    YUL_LOG(5) << readerLogName << "::construct: Cannot parse payload";
  } catch (const utils::io_error& error) {
    YUL_LOG(5) << readerLogName << "::construct: " << error.what();
  }
  // After a failure the buffer is as it was, so the caller can try to read it as something else.
  in.setPosition(start);
  return {};
}

}  // namespace kgx::msg::kgxd
