/*
 * Turns a member's two keys, or their labels, into marked, length-prefixed strings and back.
 * Reading takes entries in any order until the buffer ends, then demands both; writing puts the
 * signing key first. The PIN isn't in the bytes, so the caller supplies it.
 */
#include "groups/common/member_key.h"

#include "groups/common/constants.h"
#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "runtime/log/log.h"

namespace kgx::utils {

namespace {

constexpr const char* logName = "KGX::utils::MemberKey";

enum Marker : std::uint8_t { Signing = 1, Encryption = 2, SigningLabel = 3, EncryptionLabel = 4 };

}  // namespace

MemberKey MemberKey::deserialize(const yul::pin::Pin& pin, const std::string& bytes) {
  YUL_LOG(7) << logName << "::prv_deserialize: reading keys pin=" << pin << " len=" << bytes.size();
  MemberKey key{.pin = pin};
  for (DataBuffer in(bytes); in.available();) {
    const std::uint8_t marker = in.readByte();
    std::string value = in.readString();
    if (marker == Signing || marker == SigningLabel) {
      key.signingKey = std::move(value);
      // The signing marker alone sets the flag; if entries repeat, the last one counts.
      key.keysAreLabels = marker == SigningLabel;
    } else if (marker == Encryption || marker == EncryptionLabel) {
      key.encryptionKey = std::move(value);
    } else {
      // Its value has already been read, so the loop goes on at the next marker.
      YUL_LOG(2) << logName << "::prv_deserialize: Unknown key marker found=" << int{marker};
    }
  }
  if (key.signingKey.empty() || key.encryptionKey.empty()) {
    YUL_LOG(2) << logName << "::prv_deserialize: Unable to completely parse buffer";
    throw serialization_error("Invalid MemberKey buffer");
  }
  // Labels need the prefix too: markers 3 and 4 with the values s and e leave the flag false.
  if (!key.encryptionKey.starts_with(keyLabelPrefix)) key.keysAreLabels = false;
  return key;
}

void MemberKey::serialize(DataBuffer& out) const {
  out.writeByte(keysAreLabels ? SigningLabel : Signing);
  out.writeString(signingKey);
  out.writeByte(keysAreLabels ? EncryptionLabel : Encryption);
  out.writeString(encryptionKey);
}

std::string MemberKey::toBytes() const {
  DataBuffer out;
  serialize(out);
  return out.bytes();
}

}  // namespace kgx::utils
