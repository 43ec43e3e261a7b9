// Takes any bytes for a message of an old client, for the text in one, and for an invitation.
#include <cstdlib>

#include "messaging/cmime/cmime.h"
#include "messaging/invitations/invitation_data.h"
#include "runtime/log/sinks.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  yul::log::useNoSink();
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  std::string message, text, binary;
  kmx::cmime::writeMessage("2b000002", "2a000001", bytes, bytes, message);
  if (!kmx::cmime::readMessage(message, text, binary) || binary != bytes) std::abort();
  try {
    kmx::cmime::readMessage("\x02\x10" + bytes, text, binary);
  } catch (const kmx::cmime::invalid_message&) {
  }
  try {
    kmx::invitation::InvitationData::parse("\x01\x01" + bytes).encode();
  } catch (const kmx::invitation::invalid_invitation&) {
  }
  return 0;
}
