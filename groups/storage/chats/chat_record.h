#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/storage/records/record.h"
#include "runtime/pin/pin.h"

namespace kgx::database {

// A message of a group's conversation. Times are milliseconds since 1970.
struct ChatRecord {
  static constexpr std::uint32_t textType = 1;

  std::uint32_t convId = 0;
  std::string key = {};           // unique within the conversation
  std::uint64_t orderId = 0;      // the place in the conversation, from 1 on; 0: has none yet
  std::uint32_t type = textType;  // the kind of its content
  std::string message = {};
  std::optional<std::string> contextData = {};  // bytes
  std::uint64_t time = 0;
  std::uint64_t timeReceived = 0;  // 0: unknown
  yul::pin::Pin authorPin = {}, creatorPin = {};
  std::int64_t creatorRegistrationId = 0;
  Record::State::type state = Record::State::Available;
  bool hidden = false;
  std::optional<std::uint64_t> expiry = {};
  std::uint32_t priority = 0;

  Record toRecord() const;  // as members send it to each other

  friend bool operator==(const ChatRecord&, const ChatRecord&) = default;
};

std::ostream& operator<<(std::ostream& out, const ChatRecord& record);  // without the text

}  // namespace kgx::database
