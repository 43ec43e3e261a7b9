/*
 * Declares the sending side for messages that leave through PersistedProxy: invitations over
 * CMIME, and the protocol's requests for access, backup and recovery. The public methods differ by
 * kind of message, while prv_send takes a protocol message together with the UnsentMessage that
 * goes with it. Answers come back through PersistedProxy::handleInboundMessage, not through this
 * class.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/storage/outbox/persisted_interface.h"
#include "ports/relay/message.h"
#include "protocol/groups/shared_group.h"

namespace kgx::proxy {

// Writes the messages that go through the proxy, with the user's registration where they need it.
// False: refused.
class MessageSender {
 public:
  using SharedGroup = yul::yul_im::SharedGroup;
  using UpdateAction = yul::yul_im::SharedGroupUpdateRequest::Action;
  using HandshakeAction = yul::yul_im::SharedGroupRecoveryPeerHandshake::Action;
  // Held by reference, so all three must outlive the sender.
  struct Neighbours {
    const core::Outside& outside;
    const core::Profile& profile;
    PersistedProxy& proxy;
  };

  explicit MessageSender(Neighbours neighbours);
  MessageSender(const MessageSender&) = delete;
  MessageSender& operator=(const MessageSender&) = delete;

  bool sendCmimeInvitation(const Pin& invitee, const std::string& text, std::uint64_t expiry);
  // The answer brings requestId back, and the stored request is settled by that number, so it has
  // to tell open requests apart.
  bool sendSharedGroupAccessRequest(const std::string& serverGroupId, std::int32_t mcc,
                                    std::uint32_t requestId);

  // The backup of groups, and their recovery.
  bool sendSharedGroupUpdateRequest(UpdateAction::type action, std::unique_ptr<SharedGroup> group);
  bool sendSharedGroupMembershipRequest();
  bool sendSharedGroupRecoveryRequest(yul::yul_im::List<SharedGroup> groups);
  // Without an invitation it reports a failure.
  bool sendSharedGroupPinUpdateResponse(const yul::yul_im::SharedGroupPinUpdateRequest& request,
                                        const std::string& invitation);
  // With noDeliveryConfirmation the proxy holds the message back while there is no connection, and
  // doesn't repeat it once it has gone out. A registrationId that is absent from a handshake is
  // read as 0 on receipt.
  bool sendSharedGroupRecoveryPeerHandshake(const Pin& peer, bool noDeliveryConfirmation,
                                            HandshakeAction::type action,
                                            const std::string& uniqueName,
                                            std::optional<std::int64_t> registrationId);

  void sendHvxError(yul::hvx::DeliveryInfo::Error::type error);  // to the core

 private:
  bool prv_isRegistered(const char* operation) const;
  bool prv_send(const yul::yul_im::MessageTle& message, database::UnsentMessage stored);

  const Neighbours core_;
};

}  // namespace kgx::proxy
