/*
 * Writes and reads the tagged elements that group messages are built from, on top of a DataBuffer
 * whose read position moves along with the calls.
 */
#include "groups/sync/wire/framing.h"

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "runtime/log/log.h"

namespace kgx::msg {

void writeElement(utils::DataBuffer& out, std::uint8_t tag, std::string_view content) {
  out.writeByte(tag);
  out.writeString(content);
}

void skipElement(utils::DataBuffer& in) {
  in.readByte();
  in.skip(in.readVarint());
}

// The byte is consumed even when it doesn't match, whereas takeTag leaves the position alone.
void expectTag(utils::DataBuffer& in, std::uint8_t tag, const char* otherwise) {
  if (in.readByte() != tag) throw utils::serialization_error(otherwise);
}

bool takeTag(utils::DataBuffer& in, std::uint8_t tag) {
  if (!in.available() || in.peekByte() != tag) return false;
  in.skip(1);
  return true;
}

// Bit 0 alone decides; the high bit is merely logged, so 0x81 still counts as protected.
bool tags::isProtected(std::uint8_t groupFlags) {
  if (groupFlags & 0x80) YUL_LOG(2) << "KGX::msg::tags::isProtected: invalid flags";
  return groupFlags & 1;
}

}  // namespace kgx::msg
