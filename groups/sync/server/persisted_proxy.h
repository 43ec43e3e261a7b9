#pragma once

#include <string_view>

#include "groups/forward.h"
#include "groups/storage/outbox/persisted_connection.h"
#include "ports/relay/message.h"

namespace kgx::proxy {

// The engine's end of what goes through the core: its requests to the messaging server, and
// invitations. What goes out is stored, and sent again until it is answered.
class PersistedProxy : public database::PersistedConnection {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Outside& outside;
    database::DatabaseManager& db;
    core::PersistedPictureTransferManager& transfers;
    invite::InvitationManager& invitations;
    core::BackupManager& backup;
  };
  struct Options {
    Settings retries;
  };

  PersistedProxy(Neighbours neighbours, Options options);

  // Stores and sends a message with its subtype, data and what else is its own. True also for one
  // that has expired or is on its way already; false when it lacks the keys of its kind.
  bool send(database::UnsentMessage message);

  // The content is unsent::yulIm or unsent::cmime.
  void handleInboundMessage(std::string_view content, const yul::hvx::Endpoint& from,
                            std::string_view bytes);
  // Forgets the requests that are answered: that with the key, or all of the subtype.
  void requestDone(const char* subtype, const std::optional<std::string>& foreignKey = {});

  const Options options;

 private:
  enum class Turn { Now, Later, Never };

  bool prv_hasItsKeys(const database::UnsentMessage& message) const;
  Turn prv_turnOf(const database::UnsentMessage& message);
  std::string pro_sendOutboundMessage(const database::UnsentMessage& message);  // the result's name
  void prv_handleOutboundMessageResponse(std::uint32_t messageId, const std::string& result);
  bool pro_retry() override;

  const Neighbours core_;
};

}  // namespace kgx::proxy
