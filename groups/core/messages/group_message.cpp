/*
 * Turns a message into the forms it needs: the chat row, the records and the element for the user
 * interface. toChatRecord gathers the fields, and both record forms start from it. The kinds take
 * part through virtual methods: getKind, getDisplayText, writeKindFields and, for the content
 * bytes, getContextData, which calls writeContent.
 */
#include "groups/core/messages/group_message.h"

#include "groups/common/data_buffer.h"
#include "groups/common/text.h"
#include "runtime/json/writer.h"
#include "runtime/text/printed.h"

namespace kgx::data {

using database::ChatRecord;
using database::Record;

ChatRecord GroupMessage::toChatRecord(std::uint32_t conversationId,
                                      std::int64_t creatorRegistrationId) const {
  return {.convId = conversationId,
          .key = common.recordKey,
          .orderId = common.orderId.value_or(0),
          .type = getKind(),
          .message = common.text,
          .contextData = getContextData(),
          .time = common.timestamp,
          .authorPin = common.authorPin,
          .creatorPin = common.authorPin,
          .creatorRegistrationId = creatorRegistrationId,
          .state = common.state,
          .expiry = common.expiry ? std::optional(common.expiry) : std::nullopt};
}

Record GroupMessage::toRecord() const {
  const ChatRecord row = toChatRecord(0, 0);
  Record record = row.toRecord();
  if (row.contextData) record.setBytes(*row.contextData);  // even when they hold only a text
  return record;
}

Record GroupMessage::toTextRecord() const {
  const ChatRecord row = toChatRecord(0, 0);
  return row.contextData ? GroupContextMessage::makeTextRecord(row) : row.toRecord();
}

void GroupMessage::toJson(JsonWriter& element) const {
  element.add("timestamp", utils::toSecondsString(common.timestamp))
      .add("incoming", common.incoming)
      .add("senderUri", common.senderUri.text())
      .add("message", getDisplayText());
  // With an order id, that is the messageId and the key moves to messageKey; without one, the key
  // itself is the messageId.
  if (common.orderId) {
    element.addQuoted("messageId", *common.orderId).add("messageKey", common.recordKey);
  } else {
    element.add("messageId", common.recordKey);
  }
  if (common.state != Record::State::Available)
    element.add("state", yul::string::printed(common.state));
  writeKindFields(element);
}

void GroupMessage::writeKindFields(JsonWriter& element) const { element.add("type", "Text"); }

// For the text Hi this gives 01 04 01 02 48 69: the marker, length 4, and within it marker 1,
// length 2 and the two letters.
void GroupContextMessage::writeTextEntry(utils::DataBuffer& out) const {
  utils::DataBuffer text;
  text.writeByte(1);
  text.writeString(common.text);
  out.writeByte(MessageKind::Text);
  out.writeBuffer(text, true);
}

std::optional<std::string> GroupContextMessage::getContextData() const {
  utils::DataBuffer all, content;
  writeTextEntry(all);
  // A plain GroupContextMessage has kind Text and stops after the text entry. The text must come
  // first, since the reader stops at the first known kind.
  if (getKind() != MessageKind::Text) {
    writeContent(content);
    all.writeByte(static_cast<std::uint8_t>(getKind()));
    all.writeBuffer(content, true);
  }
  return all.bytes();
}

bool GroupContextMessage::isShared(const ChatRecord& row) {
  return row.type != MessageKind::System && row.state != Record::State::Deleted &&
         (row.type != MessageKind::StateChange || row.state != Record::State::Recalled);
}

Record GroupContextMessage::makeTextRecord(const ChatRecord& row) {
  // The mark is added once: a text that already starts with it is taken as it is.
  Record record(row.key, isAlternateText(row.message) ? row.message : zeroWidthSpace + row.message);
  record.pinAuthor = record.pinCreator = row.creatorPin;
  record.creatorRegistrationId = row.creatorRegistrationId;
  record.time = row.time;
  if (row.expiry.value_or(0)) record.expiry = row.expiry;
  return record;
}

void GroupChat::toJson(JsonWriter& element) const {
  message->toJson(element);
  element.add("conv", conversationTag);
}

}  // namespace kgx::data
