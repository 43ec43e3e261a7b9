#include "groups/sync/relay/group_transport_messenger.h"

#include "runtime/unbuilt.h"

namespace kgx::sync {

GroupTransportMessenger::GroupTransportMessenger(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void GroupTransportMessenger::sendGroupSyncMessage(const utils::PinSet& destinations,
                                                   const msg::kgxd::OutgoingKgxdMessage& message,
                                                   const hvx::SendOptions& sendOptions) {
  yul::unbuilt("kgx::sync::GroupTransportMessenger::sendGroupSyncMessage", destinations, message,
               sendOptions, core_);
}

void GroupTransportMessenger::onMessageReceived(msg::MessageContext& message) {
  yul::unbuilt("kgx::sync::GroupTransportMessenger::onMessageReceived", message);
}

void GroupTransportMessenger::onDeliveryNotificationReceived(const Pin& destination,
                                                             bool delivered) {
  yul::unbuilt("kgx::sync::GroupTransportMessenger::onDeliveryNotificationReceived", destination,
               delivered);
}

bool GroupTransportMessenger::processStoredMessages() {
  yul::unbuilt("kgx::sync::GroupTransportMessenger::processStoredMessages");
}

}  // namespace kgx::sync
