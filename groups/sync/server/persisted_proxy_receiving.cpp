#include "groups/sync/server/persisted_proxy.h"

#include "groups/common/text.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/backup/recovery_helper.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/wire/cmime.h"
#include "protocol/groups/shared_group.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/guarded.h"
#include "runtime/http/logged_url.h"

namespace kgx::proxy {
namespace {

using namespace yul::yul_im;

constexpr char logName[] = "KGX::proxy::MessageReceiver";

template <class Kind>
Kind read(std::string_view frame) {
  const auto* pos = reinterpret_cast<const std::uint8_t*>(frame.data());
  return Kind(pos, pos + frame.size());
}

std::string keyOf(std::int32_t requestId) {
  return std::to_string(static_cast<std::uint32_t>(requestId));
}

}  // namespace

void PersistedProxy::handleInboundMessage(std::string_view content, const yul::hvx::Endpoint& from,
                                          std::string_view bytes) {
  YUL_LOG(7) << logName << "::handleInboundMessage: " << content << " size=" << bytes.size();
  yul::guarded(logName, [&] {
    content == unsent::cmime ? prv_handleCmime(from, bytes) : prv_handleYulIm(from, bytes);
  });
  resumeSending();  // the server is there
}

void PersistedProxy::prv_requestDone(const char* subtype,
                                     const std::optional<std::string>& foreignKey) {
  YUL_LOG(5) << "KGX::proxy::PersistedProxy::requestDone messageType=" << subtype;
  removeMessages(subtype, foreignKey);
}

// The core's dispatcher has seen to it that only the handshake comes from a PIN.
void PersistedProxy::prv_handleYulIm(const yul::hvx::Endpoint& from, std::string_view frame) {
  const auto type = static_cast<Message::type>(static_cast<std::uint8_t>(frame.at(0)));
  YUL_LOG(5) << logName << " <" << type << '>';
  switch (type) {
    case Message::SharedGroupAccessResponse: {
      const auto response = read<SharedGroupAccessResponse>(frame);
      prv_requestDone(unsent::access, keyOf(response.requestId));
      YUL_LOG(5) << logName
                 << "::handleSharedGroupAccessResponse requestId=" << keyOf(response.requestId)
                 << " cloudURL=" << yul::http::loggedUrl(response.cloudURL.value_or(""))
                 << " httpCode=" << response.httpCode.value_or(0)
                 << " resultCode=" << response.resultCode;
      core_.transfers.handleGroupTokenAdded(response);
      break;
    }
    case Message::SharedGroupUpdateResponse: {
      const auto response = read<SharedGroupUpdateResponse>(frame);
      if (response.requestId) prv_requestDone(unsent::backup, keyOf(*response.requestId));
      core_.backup.handleSharedGroupUpdateResponse(response);
      break;
    }
    case Message::SharedGroupRecoveryResponse: {
      const auto response = read<SharedGroupRecoveryResponse>(frame);
      prv_requestDone(unsent::recovery);
      core_.backup.restorer->handleRecoveryStep7(response);
      break;
    }
    case Message::SharedGroupMembershipResponse: {
      const auto response = read<SharedGroupMembershipResponse>(frame);
      prv_requestDone(unsent::membership);
      core_.backup.restorer->handleRecoveryStep3(response);
      break;
    }
    case Message::SharedGroupPinUpdateRequest:
      core_.backup.helper->handleRecoveryStep5(read<SharedGroupPinUpdateRequest>(frame));
      break;
    case Message::SharedGroupRecoveryPeerHandshake:
      prv_handleHandshake(utils::pin::fromString(from.address),
                          read<SharedGroupRecoveryPeerHandshake>(frame));
      break;
    default:
      YUL_LOG(3) << logName << " received YUL_IM message with unsupported type: type=" << type;
  }
  YUL_LOG(5) << logName << " </" << type << '>';
}

void PersistedProxy::prv_handleHandshake(const Pin& peer,
                                         const SharedGroupRecoveryPeerHandshake& handshake) {
  using Action = SharedGroupRecoveryPeerHandshake::Action;
  constexpr char operation[] = "::handleSharedGroupRecoveryPeerHandshake: ";
  YUL_LOG(5) << logName << operation << "from pin=" << peer;
  const std::int64_t registrationId = handshake.registrationID.value_or(0);
  if (handshake.action == Action::RecoveryJoinInitiated) {
    core_.backup.helper->handleRecoveryStep8(peer, handshake.groupName, registrationId);
  } else if (handshake.action == Action::Proceed || handshake.action == Action::Refused) {
    prv_requestDone(unsent::handshake, handshake.groupName);
    core_.backup.restorer->handleRecoveryStep9(peer, handshake.action == Action::Proceed,
                                               handshake.groupName, registrationId);
  } else {
    YUL_LOG(2) << logName << operation << "Invalid action code: " << handshake.action;
  }
}

void PersistedProxy::prv_handleCmime(const yul::hvx::Endpoint& from, std::string_view message) try {
  YUL_LOG(5) << logName
             << "::handleCmimeMessage received CMIME invitation from pin=" << from.address;
  core_.invitations.received->onInvitationReceived(cmime::parseMessageFromPager(message), false);
} catch (const cmime::invalid_message&) {
  YUL_LOG(2) << logName << "::handleCmimeMessage Invalid CMIME message";
}

}  // namespace kgx::proxy
