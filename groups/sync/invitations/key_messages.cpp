/*
 * Reads a message from the relay, finds its type and hands it to the part that deals with it. The
 * decoded variant is visited with Handlers, whose overloads return whether the message was
 * processed; a false is logged and has no further effect here.
 */
#include "groups/common/message_context.h"
#include "groups/sync/invitations/admission.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/rejections.h"
#include "groups/sync/wire/kgxk_messages.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace kgx::invite {

namespace {

using namespace msg::kgxk;

// Who takes each message of the relay's content type for keys. Anybody can send these.
struct Handlers {
  bool operator()(const JoinMessage& join) const {
    return manager.admission->processJoin(sender, groupName, join);
  }
  bool operator()(const InviterKeyConfirmationMessage& confirmation) const {
    return manager.joining->processInviterKeyConfirmation(sender, groupName, confirmation);
  }
  bool operator()(const JoinerKeyConfirmationMessage& confirmation) const {
    return manager.admission->processJoinerKeyConfirmation(sender, groupName, confirmation);
  }
  bool operator()(const InvitationRejectionMessage& rejection) const {
    return manager.rejections->processInvitationRejection(sender, groupName, rejection);
  }
  bool operator()(const InvitationMessage&) const { return false; }  // comes over CMIME
  // Covers a variant that holds no message; std::visit needs an overload for each alternative.
  bool operator()(std::monostate) const { return false; }

  // References, so a Handlers must not outlive the call that visits with it.
  InvitationManager& manager;
  const Pin& sender;
  const std::string& groupName;
};

}  // namespace

void InvitationManager::onMessageReceived(msg::MessageContext& message) {
  const auto log = [](int level, const char* text) {
    YUL_LOG(level) << logName << "::onMessageReceived: " << text;
  };
  log(6, "");
  if (!message.message.available()) return log(2, "empty message");
  // The ping is told by its first byte, which is only peeked at so that createInstance still reads
  // the message from its start. The check for an empty message has to come first.
  if (message.message.peekByte() == selfPingTag) return log(5, "received SelfPing");
  yul::guarded(logName, [&] {
    const auto read = IncomingKgxkMessage::createInstance(message.message, false);
    if (!read) return log(2, "invalid group message");
    if (!std::visit(Handlers{*this, message.sender, read->groupName}, read->inner))
      log(2, "cannot process incoming message");
  });
}

}  // namespace kgx::invite
