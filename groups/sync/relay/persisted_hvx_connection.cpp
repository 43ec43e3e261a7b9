#include "groups/sync/relay/persisted_hvx_connection.h"

#include "groups/storage/database_manager.h"
#include "runtime/unbuilt.h"

namespace kgx::hvx {

PersistedHVXConnection::PersistedHVXConnection(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, options.type, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours) {}

PersistedHVXConnection::SendResult::type PersistedHVXConnection::sendMessage(
    const utils::PinSet& destinations, const msg::OutgoingOuterMessage& message,
    const SendOptions& sendOptions) {
  yul::unbuilt("kgx::hvx::PersistedHVXConnection::sendMessage", destinations, message, sendOptions,
               core_);
}

yul::hvx::DeliveryResult::type PersistedHVXConnection::receiveMessage(
    const yul::hvx::MessageIn& message) {
  yul::unbuilt("kgx::hvx::PersistedHVXConnection::receiveMessage", message);
}

void PersistedHVXConnection::receiveDeliveryNotification(const yul::hvx::DeliveryInfo& info) {
  yul::unbuilt("kgx::hvx::PersistedHVXConnection::receiveDeliveryNotification", info);
}

bool PersistedHVXConnection::pro_retry() {
  yul::unbuilt("kgx::hvx::PersistedHVXConnection::pro_retry");
}

}  // namespace kgx::hvx
