#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"
#include "groups/storage/chats/chat_record.h"
#include "groups/storage/records/record.h"

namespace kgx::data {

// A text in a group's chat, and the base of all other kinds. It knows its forms: the records that
// go to the members, the row of this device, the element of the user interface.
class GroupMessage {
 public:
  static constexpr char listType[] = "groupMessage";

  // What every kind has. Times are milliseconds since 1970.
  struct Common {
    std::string recordKey;  // keys::message of its time and author
    std::uint64_t timestamp;
    std::string text;  // of other kinds: what is shown by who doesn't know them
    bool incoming;
    Pin authorPin;
    utils::Uri senderUri;
    std::uint64_t expiry = 0;  // 0: none
    std::optional<std::uint64_t> orderId = {};
    database::Record::State::type state = database::Record::State::Available;
  };

  explicit GroupMessage(Common common) : common(std::move(common)) {}
  virtual ~GroupMessage() = default;

  virtual std::uint32_t getKind() const { return database::ChatRecord::textType; }
  virtual database::Record toRecord() const;  // with all its content
  virtual database::Record toTextRecord() const;
  virtual database::ChatRecord toChatRecord(std::uint32_t conversationId,
                                            std::int64_t creatorRegistrationId) const;
  void toJson(JsonWriter& element) const;

  Common common;
};

// A message that is more than text: its content travels as bytes in a second record.
class GroupContextMessage : public GroupMessage {
 public:
  using GroupMessage::GroupMessage;

  static bool isShared(const database::ChatRecord& row);  // else it is for this device only
  static database::Record makeTextRecord(const database::ChatRecord& row);
};

// A message as the user interface asks for it by its place in a conversation.
struct GroupChat {
  static constexpr char listType[] = "groupChat";
  void toJson(JsonWriter& element) const;

  std::unique_ptr<GroupMessage> message;
  std::string conversationTag;
};

}  // namespace kgx::data
