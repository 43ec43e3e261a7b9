#include "groups/sync/server/persisted_proxy.h"

#include "groups/core/host/outside.h"
#include "groups/storage/database_manager.h"
#include "runtime/unbuilt.h"

namespace kgx::proxy {

PersistedProxy::PersistedProxy(Neighbours neighbours, Options options)
    : PersistedConnection(neighbours.loop, neighbours.db, unsent::proxy, options.retries,
                          neighbours.outside.nextId),
      options(std::move(options)),
      core_(neighbours) {}

void PersistedProxy::handleInboundMessage(std::string_view content, const yul::hvx::Endpoint& from,
                                          std::string_view bytes) {
  yul::unbuilt("kgx::proxy::PersistedProxy::handleInboundMessage", content, from, bytes, core_);
}

bool PersistedProxy::pro_retry() { yul::unbuilt("kgx::proxy::PersistedProxy::pro_retry"); }

}  // namespace kgx::proxy
