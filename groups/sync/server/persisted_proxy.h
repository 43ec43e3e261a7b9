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

  // The content is unsent::yulIm or unsent::cmime.
  void handleInboundMessage(std::string_view content, const yul::hvx::Endpoint& from,
                            std::string_view bytes);

  const Options options;

 private:
  bool pro_retry() override;

  const Neighbours core_;
};

}  // namespace kgx::proxy
