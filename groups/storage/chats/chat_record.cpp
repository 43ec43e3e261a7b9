#include "groups/storage/chats/chat_record.h"

#include <ostream>

#include "groups/common/text.h"

namespace kgx::database {

Record ChatRecord::toRecord() const {
  Record record =
      type == textType || !contextData ? Record(key, message) : Record::ofBytes(key, *contextData);
  record.time = time;
  record.timeReceived = timeReceived;
  record.pinAuthor = authorPin;
  record.pinCreator = creatorPin;
  record.state = state;
  record.creatorRegistrationId = creatorRegistrationId;
  record.expiry = expiry;
  return record;
}

std::ostream& operator<<(std::ostream& out, const ChatRecord& chat) {
  return out << "KGX::database::ChatRecord(convId=" << chat.convId
             << " key=" << utils::escape(chat.key) << " orderId=" << chat.orderId
             << " type=" << chat.type << " length=" << chat.message.size() << " time=" << chat.time
             << " timeReceived=" << chat.timeReceived << " author=" << chat.authorPin
             << " creator=" << chat.creatorPin << " state=" << chat.state
             << " hidden=" << chat.hidden << " priority=" << chat.priority << ')';
}

}  // namespace kgx::database
