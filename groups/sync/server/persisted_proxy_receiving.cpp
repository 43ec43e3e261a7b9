/*
 * Takes what arrives through the core, reads it as a protocol message or a CMIME invitation, and
 * passes it to the part of the engine that waits for it. handleInboundMessage sets up a
 * MessageReceiver for one message; handleYulIm picks the handler by the first byte, and handle()
 * parses the bytes before calling it. Handlers of answers first remove the stored request through
 * PersistedProxy::requestDone and then pass the answer on. After that, sending is resumed.
 */
#include "groups/sync/server/persisted_proxy.h"

#include "groups/common/text.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/backup/recovery_helper.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/server/code_names.h"
#include "groups/sync/wire/cmime.h"
#include "protocol/groups/shared_group.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/guarded.h"
#include "runtime/http/logged_url.h"

namespace kgx::proxy {
namespace {

using namespace yul::yul_im;

constexpr char proxyName[] = "KGX::proxy::HvxProxy", logName[] = "KGX::proxy::MessageReceiver";
constexpr char ofHandshake[] = "::handleSharedGroupRecoveryPeerHandshake: ";

// Request numbers are unsigned on the sending side but signed in the parsed message. The cast
// gives the same text for both: -1 becomes 4294967295, not "-1".
std::string keyOf(std::int32_t requestId) {
  return std::to_string(static_cast<std::uint32_t>(requestId));
}

// Reads one message, settles the request that it answers, and passes it on. The core's dispatcher
// has seen to it that of the protocol's messages only the handshake comes from a PIN.
struct MessageReceiver {
  void handleYulIm();
  void handleCmimeMessage();

  // Parses the whole message, its type byte included, before the handler runs, so an invalid one
  // settles no request. The try block spans the handler as well; exceptions of other types go on
  // to yul::guarded in handleInboundMessage.
  template <class Kind>
  void handle(void (MessageReceiver::*handler)(const Kind&), const char* operation) try {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
    (this->*handler)(Kind(pos, pos + bytes.size()));
  } catch (const invalid_message& e) {
    YUL_LOG(2) << logName << operation << "Invalid message exception: " << e.what() << " - "
               << bytes.size() << " bytes";
  }
  void handleSharedGroupAccessResponse(const SharedGroupAccessResponse& response);
  void handleSharedGroupUpdateResponse(const SharedGroupUpdateResponse& response);
  void handleSharedGroupRecoveryResponse(const SharedGroupRecoveryResponse& response);
  void handleSharedGroupMembershipResponse(const SharedGroupMembershipResponse& response);
  void handleSharedGroupPinUpdateRequest(const SharedGroupPinUpdateRequest& request);
  void handleSharedGroupRecoveryPeerHandshake(const SharedGroupRecoveryPeerHandshake& handshake);

  PersistedProxy& proxy;
  const PersistedProxy::Neighbours& core;
  // This and bytes point into the caller's data, so a receiver must not be kept beyond the call.
  const std::string& sender;
  std::string_view bytes;
};

void MessageReceiver::handleYulIm() {
  using Self = MessageReceiver;
  // at() throws on an empty message instead of reading past its end. The inner cast keeps high
  // bytes positive where char is signed: 0x80 gives 128, not -128.
  const auto type = static_cast<Message::type>(static_cast<std::uint8_t>(bytes.at(0)));
  YUL_LOG(5) << proxyName << " <" << type << '>';
  switch (type) {
    case Message::SharedGroupAccessResponse:
      handle(&Self::handleSharedGroupAccessResponse, "::handleSharedGroupAccessResponse ");
      break;
    case Message::SharedGroupUpdateResponse:
      handle(&Self::handleSharedGroupUpdateResponse, "::handleSharedGroupUpdateResponse ");
      break;
    case Message::SharedGroupRecoveryResponse:
      handle(&Self::handleSharedGroupRecoveryResponse, "::handleSharedGroupRecoveryResponse: ");
      break;
    case Message::SharedGroupMembershipResponse:
      handle(&Self::handleSharedGroupMembershipResponse, "::handleSharedGroupMembershipResponse: ");
      break;
    case Message::SharedGroupPinUpdateRequest:
      handle(&Self::handleSharedGroupPinUpdateRequest, "::handleSharedGroupPinUpdateRequest: ");
      break;
    case Message::SharedGroupRecoveryPeerHandshake:
      handle(&Self::handleSharedGroupRecoveryPeerHandshake, ofHandshake);
      break;
    // An unknown type is logged and dropped, and the requests in the store stay as they are.
    default:
      YUL_LOG(3) << proxyName << " received YUL_IM message with unsupported type: type=" << type;
  }
  YUL_LOG(5) << proxyName << " </" << type << '>';
}

void MessageReceiver::handleSharedGroupAccessResponse(const SharedGroupAccessResponse& response) {
  // Settled whatever the result code says, and before the answer is passed on. If the transfers
  // ask for access to the group again while handling it, prv_turnOf won't find the answered
  // request and drop the new one.
  proxy.requestDone(unsent::access, keyOf(response.requestId));
  YUL_LOG(5) << logName
             << "::handleSharedGroupAccessResponse requestId=" << keyOf(response.requestId)
             << " cloudURL=" << yul::http::loggedUrl(response.cloudURL.value_or(""))
             << " httpCode=" << response.httpCode.value_or(0)
             << " resultCode=" << response.resultCode;
  core.transfers.handleGroupTokenAdded(response);
}

void MessageReceiver::handleSharedGroupUpdateResponse(const SharedGroupUpdateResponse& response) {
  // Without a number it can't be told which backup request was answered, so none is removed; the
  // response is passed on all the same.
  if (response.requestId) proxy.requestDone(unsent::backup, keyOf(*response.requestId));
  core.backup.handleSharedGroupUpdateResponse(response);
}

void MessageReceiver::handleSharedGroupRecoveryResponse(
    const SharedGroupRecoveryResponse& response) {
  // No key is given, so all stored recovery requests are settled by one response.
  proxy.requestDone(unsent::recovery);
  core.backup.restorer->handleRecoveryStep7(response);
}

void MessageReceiver::handleSharedGroupMembershipResponse(
    const SharedGroupMembershipResponse& response) {
  proxy.requestDone(unsent::membership);
  core.backup.restorer->handleRecoveryStep3(response);
}

// This one is a request from the server, not an answer, so there is nothing to settle.
void MessageReceiver::handleSharedGroupPinUpdateRequest(
    const SharedGroupPinUpdateRequest& request) {
  core.backup.helper->handleRecoveryStep5(request);
}

// Serves both ends of a handshake. RecoveryJoinInitiated comes from a peer that wants to join and
// goes to the helper; Proceed and Refused answer our own handshake and go to the restorer.
void MessageReceiver::handleSharedGroupRecoveryPeerHandshake(
    const SharedGroupRecoveryPeerHandshake& handshake) {
  using Action = SharedGroupRecoveryPeerHandshake::Action;
  YUL_LOG(5) << logName << ofHandshake << "from pin=" << sender;
  const Pin peer = utils::pin::fromString(sender);
  // A missing registration id and one of 0 look the same from here on.
  const std::int64_t registrationId = handshake.registrationID.value_or(0);
  if (handshake.action == Action::RecoveryJoinInitiated) {
    core.backup.helper->handleRecoveryStep8(peer, handshake.groupName, registrationId);
  } else if (handshake.action == Action::Proceed || handshake.action == Action::Refused) {
    // Settled by group name, because a handshake carries no request number. The stored handshake
    // must have that name as its foreign key.
    proxy.requestDone(unsent::handshake, handshake.groupName);
    core.backup.restorer->handleRecoveryStep9(peer, handshake.action == Action::Proceed,
                                              handshake.groupName, registrationId);
  } else {
    YUL_LOG(2) << logName << ofHandshake << "Invalid action code: " << nameOf(handshake.action);
  }
}

// An invitation can fail in two ways: the parser throws when the envelope doesn't fit, and returns
// an empty string when there are no bytes to use. Both are logged and go no further.
void MessageReceiver::handleCmimeMessage() try {
  YUL_LOG(5) << logName << "::handleCmimeMessage received CMIME invitation from pin=" << sender;
  const std::string invitation = cmime::parseMessageFromPager(bytes);
  if (invitation.empty()) {
    YUL_LOG(2) << logName << "::handleCmimeMessage Failed to parsed CMIME message";
  } else {
    core.invitations.received->onInvitationReceived(invitation, false,
                                                    utils::pin::fromString(sender));
  }
} catch (const cmime::invalid_message&) {
  YUL_LOG(2) << logName << "::handleCmimeMessage Invalid CMIME message";
}

}  // namespace

// The receiver borrows this proxy, its neighbours, the sender's address and the bytes, which is
// enough because the work is done before the call returns.
void PersistedProxy::handleInboundMessage(std::string_view content, const yul::hvx::Endpoint& from,
                                          std::string_view bytes) {
  YUL_LOG(7) << proxyName << "::handleInboundMessage: " << content << " size=" << bytes.size();
  MessageReceiver receiver{*this, core_, from.address, bytes};
  yul::guarded(logName, [&] {
    // Whatever isn't marked as CMIME is read as YUL IM.
    content == unsent::cmime ? receiver.handleCmimeMessage() : receiver.handleYulIm();
  });
  // Comes last, when an answered request is already out of the store and can't be sent again.
  resumeSending();  // the server is there
}

}  // namespace kgx::proxy
