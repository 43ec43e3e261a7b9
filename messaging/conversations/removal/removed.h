#pragma once

#include <vector>

#include "messaging/conversations/removal/message_removal.h"
#include "store/keys/user_key_exchange.h"
#include "store/messages/texts/text_message.h"
#include "transfer/transfer_records.h"

namespace kmx::core {

// Records that went with messages. The user interface hears of them after the commit.
struct MessageRemoval::Removed {
  std::vector<std::int64_t> conferenceInvitations;
  std::vector<data::RemovedUser> users;
  std::vector<std::int64_t> locations;
  std::vector<data::UserKeyExchange::Removed> keyExchanges;  // the peer hears of them too
  std::vector<std::int64_t> callEvents;
  std::vector<std::int64_t> fileTransfers;  // of a chat that is hidden
  std::vector<std::int64_t> ephemeralMetaData;
};

// The transfer that a message stands for.
inline std::optional<RecordIdentifier> transferOf(const data::TextMessage& message) {
  if (!message.fileTransferId && !message.pictureTransferId) return std::nullopt;
  return RecordIdentifier{message.fileTransferId.value_or(0),
                          message.pictureTransferId.value_or(0)};
}

}  // namespace kmx::core
