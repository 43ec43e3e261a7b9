#include "groups/core/messages/group_message.h"

#include "runtime/unbuilt.h"

namespace kgx::data {

database::Record GroupMessage::toRecord() const {
  yul::unbuilt("kgx::data::GroupMessage::toRecord");
}

database::Record GroupMessage::toTextRecord() const {
  yul::unbuilt("kgx::data::GroupMessage::toTextRecord");
}

database::ChatRecord GroupMessage::toChatRecord(std::uint32_t conversationId,
                                                std::int64_t creatorRegistrationId) const {
  yul::unbuilt("kgx::data::GroupMessage::toChatRecord", conversationId, creatorRegistrationId);
}

void GroupMessage::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupMessage::toJson", element);
}

bool GroupContextMessage::isShared(const database::ChatRecord& row) {
  yul::unbuilt("kgx::data::GroupContextMessage::isShared", row);
}

database::Record GroupContextMessage::makeTextRecord(const database::ChatRecord& row) {
  yul::unbuilt("kgx::data::GroupContextMessage::makeTextRecord", row);
}

void GroupChat::toJson(JsonWriter& element) const {
  yul::unbuilt("kgx::data::GroupChat::toJson", element);
}

}  // namespace kgx::data
