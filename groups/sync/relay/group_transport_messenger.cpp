#include "groups/sync/relay/group_transport_messenger.h"

#include "groups/common/errors.h"
#include "groups/common/message_context.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/host/outside.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/receiving/former_members.h"
#include "groups/sync/receiving/group_sync_receiver.h"
#include "groups/sync/relay/inactive_member_checker.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/wire/kgxd_message.h"
#include "groups/sync/wire/kgxd_tags.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

using msg::kgxd::IncomingKgxdMessage;

constexpr char logName[] = "KGX::sync::GroupTransportMessenger";
constexpr std::size_t uniqueSuffixSize = 8;  // of a group's name
constexpr char processing[] = "::prv_processReceivedMessage: ";

std::optional<IncomingKgxdMessage::Head> readHead(utils::DataBuffer& in) try {
  if (in.peekByte() == msg::kgxd::EnvelopeTag::GroupName) return IncomingKgxdMessage::Head(in);
  YUL_LOG(2) << logName << processing << "expecting GroupName";
  return {};
} catch (const utils::io_error& error) {
  YUL_LOG(2) << logName << processing << "bad message: " << error.what();
  return {};
}

}  // namespace

GroupTransportMessenger::GroupTransportMessenger(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void GroupTransportMessenger::sendGroupSyncMessage(const utils::PinSet& destinations,
                                                   const msg::kgxd::OutgoingKgxdMessage& message,
                                                   const hvx::SendOptions& sendOptions) {
  if (destinations.pins().empty()) {
    YUL_LOG(5) << logName << "::sendGroupSyncMessage: 0 destinations for KGXD message";
    return;
  }
  core_.kgxd.sendMessage(destinations, message, sendOptions);
}

void GroupTransportMessenger::onDeliveryNotificationReceived(const Pin& destination,
                                                             bool delivered) {
  YUL_LOG(6) << logName << "::onDeliveryNotificationReceived";
  core_.inactiveMembers.setOutOfCoverage(destination, !delivered);
}

void GroupTransportMessenger::onMessageReceived(msg::MessageContext& message) {
  YUL_LOG(6) << logName << "::onMessageReceived ";
  prv_processReceivedMessage(message, false);
}

void GroupTransportMessenger::prv_store(msg::MessageContext& message) {
  if (const auto storedId = core_.db.addIncomingMessage(message)) {
    message.messageId = *storedId;
  } else {
    YUL_LOG(2) << logName
               << "::onMessageReceived database failure. Will still try to process the message";
  }
}

bool GroupTransportMessenger::processStoredMessages() {
  YUL_LOG(6) << logName << "::processStoredMessages";
  std::vector<msg::MessageContext> messages;
  core_.db.getAllIncomingMessages(messages);
  // Not those that have come in this run, and are waiting for their turn.
  std::erase_if(messages, [&](auto& each) { return core_.syncReceiver.isPending(each.messageId); });
  for (auto& message : messages) prv_processReceivedMessage(message, true);
  return true;
}

void GroupTransportMessenger::prv_processReceivedMessage(msg::MessageContext& context,
                                                         bool isStored) {
  bool delivered = false;
  yul::guarded(logName, [&] {
    const auto head = readHead(context.message);
    delivered = head && prv_deliver(context, head->groupName, head->isProtected, isStored);
  });
  if (!delivered && isStored) core_.db.deleteIncomingMessage(context.messageId);
}

// Whether the receiver has got it.
bool GroupTransportMessenger::prv_deliver(msg::MessageContext& context,
                                          const std::string& groupName, bool isProtected,
                                          bool& isStored) try {
  constexpr auto& operation = processing;
  const Pin& sender = context.sender;
  auto& keys = core_.keyManager;
  auto group = core_.db.getGroup(groupName, true);
  bool isMember = group && keys.getMemberKey(group->id(), sender);
  if (group && !isMember && core_.syncReceiver.applyMembership(group->id(), sender)) {
    group = core_.db.getGroup(groupName, true);  // the same may have ended it
    isMember = group && keys.getMemberKey(group->id(), sender);
  }
  if (!group) {
    YUL_LOG(2) << logName << operation << "cannot find group "
               << core_.db.getHashedName(groupName, true);
    prv_conditionallySendNackOrGroupLeave(sender, isProtected, groupName);
    return false;
  }
  // What is for no group of the user's needs no place: anybody can send any number of these.
  if (!std::exchange(isStored, true)) prv_store(context);
  if (!isMember) {
    YUL_LOG(4) << logName << operation << "cannot load memberKey for pin=" << sender
               << " from group " << core_.db.getHashedName(groupName, true);
    core_.syncReceiver.formerMembers->hasWritten(*group, sender);
  }
  auto message = IncomingKgxdMessage::construct(
      context.message, sender, utils::nowMs(),
      {.crypto = core_.crypto,
       .localPin = core_.profile.pin,
       .groupKey = group->isProtected() ? keys.loadSymmetricKey(*group) : "",
       .verify =
           [&](auto... signedData) { return keys.verify(group->id(), sender, signedData...); },
       .sharedSecret = [&] { return keys.sharedSecretWithMember(group->id(), sender); }});
  if (!message) {
    core_.outside.count(transport::message, transport::invalidMessage);
    return false;
  }
  message->isMember = isMember;
  message->storedId = context.messageId;
  if (isMember) {
    if (message->newGroupKey && group->isProtected())
      keys.storeSymmetricKey(*group, *message->newGroupKey);
    core_.invitations.updateGroupMemberQuestionable(groupName, sender, false);
    core_.inactiveMembers.setOutOfCoverage(sender, false);
  }
  core_.syncReceiver.onMessageReceived(*group, std::move(*message));
  return true;
} catch (const yul::db::db_error&) {
  YUL_LOG(2) << logName << processing << "database failure looking for group "
             << core_.db.getHashedName(groupName, true);
  return false;
}

void GroupTransportMessenger::prv_conditionallySendNackOrGroupLeave(const Pin& sender,
                                                                    bool isProtected,
                                                                    const std::string& groupName) {
  constexpr char operation[] = "::prv_conditionallySendNackOrGroupLeave: ";
  // A refused sender's names aren't kept: there may be any number of them.
  if (!answersToSender_.allows(sender.text()) || !answers_.take(sender.text() + groupName) ||
      !answersToSender_.take(sender.text())) {
    YUL_LOG(6) << logName << operation << "already sent a recent Nack to pin=" << sender
               << " for group " << utils::escape(groupName);
    return;
  }
  if (!isProtected && prv_conditionallySendGroupLeave(sender, groupName)) return;
  YUL_LOG(6) << logName << operation << "sending a Nack to pin=" << sender << " for group "
             << utils::escape(groupName);
  core_.invitations.sendNackDatum(groupName, sender);
}

// Empty when the group can't be about to come back.
std::string GroupTransportMessenger::prv_whyNotLeave(const std::string& groupName) const {
  if (!core_.globals.isServiceReady())
    return "Not sending a leave Group because the service is not yet ready.";
  const std::string because = "not sending leave message because ";
  std::uint64_t start = 1;
  if (std::string text; core_.db.getSpecialRecord(special_records::recoveryStarted, text))
    start = utils::toNumberOr<std::uint64_t>(text, 0);
  if (!start) return because + "a group recovery has been initiated.";
  if (const auto now = utils::nowMs();
      now < start || std::chrono::milliseconds(now - start) < options.recoveryWait)
    return because + "the questionable period hasn't been passed since recovery was started.";
  const std::string name =
      groupName.substr(0, groupName.size() - std::min(groupName.size(), uniqueSuffixSize));
  if (core_.db.hasGroupRestoreWithDisplayName(name))
    return because + "there is a group with the name " + name + " waiting to be restored.";
  return {};
}

bool GroupTransportMessenger::prv_conditionallySendGroupLeave(const Pin& sender,
                                                              const std::string& groupName) {
  constexpr char operation[] = "::prv_conditionallySendGroupLeave: ";
  if (const std::string reason = prv_whyNotLeave(groupName); !reason.empty()) {
    YUL_LOG(6) << logName << operation << reason;
    return false;
  }
  YUL_LOG(5) << logName << operation << "sending leave message for group "
             << core_.db.getHashedName(groupName, true);
  database::Record leave(core_.profile.pin.text());
  leave.time = utils::nowMs();
  leave.setAuthor(core_.profile.pin, core_.profile.registrationId);
  const auto message = core_.syncSender.createMessage(false, groupName);
  message->addInnerMessage(msg::kgxd::RecordMessage{tables::groupMembers, std::move(leave)});
  utils::PinSet destination;
  destination.add(sender);
  sendGroupSyncMessage(destination, *message, {.noDeliveryConfirmation = true});
  return true;
}

}  // namespace kgx::sync
