#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "groups/common/constants.h"
#include "groups/common/uri.h"
#include "groups/forward.h"
#include "groups/storage/chats/chat_record.h"
#include "groups/storage/records/record.h"

namespace kgx::data {

struct GroupStickerMessage;

struct MessageKind {
  enum type : std::uint8_t {
    Text = database::ChatRecord::textType,
    Sticker = 2,
    GalleryPhoto = 4,
    Quote = 5,
    System = 6,
    SharedSystem = 7,
    SharedUrl = 8,
    StateChange = 9,
    Picture = 10,
  };
};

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

  // What a reader needs besides the record or the row.
  struct Context {
    std::uint32_t groupId;
    bool incoming;
    utils::Uri senderUri;
    std::filesystem::path photosDirectory;
    std::function<void(GroupStickerMessage&)> onSticker;  // may fill in its local id
    std::optional<std::uint64_t> orderId = {};
  };
  // Of a text. What can't be read throws a yul::db::db_error, here and in all other readers.
  static std::unique_ptr<GroupMessage> fromRecord(const database::Record& record, const Context&);
  // Of any kind.
  static std::unique_ptr<GroupMessage> fromChatRecord(const database::ChatRecord& row,
                                                      const Context& context);

  virtual std::uint32_t getKind() const { return MessageKind::Text; }
  database::Record toRecord() const;      // with all its content
  database::Record toTextRecord() const;  // for the table of texts
  database::ChatRecord toChatRecord(std::uint32_t conversationId,
                                    std::int64_t creatorRegistrationId) const;
  void toJson(JsonWriter& element) const;

  Common common;

 private:
  virtual std::optional<std::string> getContextData() const { return {}; }
  virtual const std::string& getDisplayText() const { return common.text; }
  virtual void writeKindFields(JsonWriter& element) const;
};

// A message that is more than text: its content travels as bytes in a second record. They hold an
// entry for the text, then one for the kind; an entry is a marker, a length and that many bytes.
class GroupContextMessage : public GroupMessage {
 public:
  using GroupMessage::GroupMessage;

  // Of the kind that the bytes name; a kind that isn't known here is read as its text.
  static std::unique_ptr<GroupMessage> fromRecord(const database::Record& record, const Context&);
  static std::unique_ptr<GroupMessage> deserializeContextData(const std::string& bytes,
                                                              Common common, const Context&);

  static bool isShared(const database::ChatRecord& row);  // else it is for this device only
  // The text, marked as standing in for the content.
  static database::Record makeTextRecord(const database::ChatRecord& row);
  static bool isAlternateText(std::string_view text) { return text.starts_with(zeroWidthSpace); }

 private:
  std::optional<std::string> getContextData() const final;
  void writeTextEntry(utils::DataBuffer& out) const;
  virtual void writeContent(utils::DataBuffer&) const {}  // the entries within that of its kind
};

// A message as the user interface asks for it by its place in a conversation.
struct GroupChat {
  static constexpr char listType[] = "groupChat";
  void toJson(JsonWriter& element) const;

  std::unique_ptr<GroupMessage> message;
  std::string conversationTag;
};

}  // namespace kgx::data
