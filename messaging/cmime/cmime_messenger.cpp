/*
 * Sorts incoming CMIME messages between the invitation manager and the groups engine, and sends
 * invitations and ready-made messages through the transport. On the way in, cmime::readMessage
 * splits the data, and its result, the binary section and the text decide who gets the message;
 * exceptions then become the delivery result. On the way out, sendInvite and sendProxied both pass
 * through prv_messageTo, which gives the message its id, and prv_send, which stops it when the
 * profile is blocked.
 */
#include "messaging/cmime/cmime_messenger.h"

#include "groups/groups.h"
#include "messaging/cmime/cmime.h"
#include "messaging/invitations/invitation_manager.h"
#include "ports/relay/not_delivered.h"
#include "ports/relay/transport.h"
#include "runtime/log/log.h"
#include "store/id_generator.h"
#include "store/people/blocking.h"
#include "store/profile/profile.h"

namespace kmx::core {

using yul::hvx::DeliveryResult;
using yul::hvx::MessageIn;
using yul::hvx::MessageOut;
using yul::pin::Pin;
using Result = yul::hvx::RateLimiter::SendResult;

constexpr auto name = "kmx::core::CmimeMessenger";

CmimeMessenger::CmimeMessenger(Neighbours neighbours) : core_(std::move(neighbours)) {}

// A message that can't be parsed or is refused with not_delivered yields NotDelivered. An invalid
// sender PIN is only logged and yields Delivered, as does a broken invitation, which
// prv_receiveInvitation handles itself. Other exceptions reach the caller.
DeliveryResult::type CmimeMessenger::receive(const MessageIn& message) try {
  std::string text, binary;
  const bool isForGroups = !cmime::readMessage(message.data, text, binary);
  const Pin from(message.from.address);
  if (isForGroups) {
    YUL_LOG(6) << name << ": Processed CMIME in " << message << " as a KGX message, proxying";
    prv_passToGroups(message, from);
  } else if (!binary.empty()) {
    prv_receiveInvitation(message, from, text, binary);
  } else if (text == invitation::incorrectAnswerText) {
    // This text comes without a binary section, so the invitation is passed on without data.
    core_.invitations.onCmimeInvitation({from, text}, message);
  } else {
    YUL_LOG(6) << name << ": Can't process CMIME in " << message
               << " as an Invite, proxying message";
    prv_passToGroups(message, from);
  }
  return DeliveryResult::Delivered;
} catch (const cmime::invalid_message& error) {
  YUL_LOG(4) << name << ": Can't process CMIME in " << message
             << "; failed to parse as a KMX or KGX message; refusing delivery: " << error.what();
  return DeliveryResult::NotDelivered;
} catch (const hvx::not_delivered& error) {
  YUL_LOG(4) << name << ": Refusing delivery of CMIME in " << message << ": " << error.what();
  return DeliveryResult::NotDelivered;
} catch (const yul::pin::invalid_pin& error) {
  YUL_LOG(4) << name << ": Can't process CMIME in " << message << ": " << error.what();
  return DeliveryResult::Delivered;
}

// They are invitations, whose groups have a name that the inviter has chosen.
void CmimeMessenger::prv_passToGroups(const MessageIn& message, const Pin& from) {
  // Both ways into the groups engine lead through here, so the check covers messages with the
  // group marker and plain texts alike. receive turns the exception into NotDelivered.
  if (data::UserBlockedItem::isRefused(core_.db, from)) {
    throw hvx::not_delivered("Group invitation from blocked user");
  }
  core_.groups.handleInboundCmime(message);
}

void CmimeMessenger::prv_receiveInvitation(const MessageIn& message, const Pin& from,
                                           const std::string& text, const std::string& binary) try {
  YUL_LOG(7) << name << ": Received CMIME Invite: " << binary.size() << " bytes";
  // parse throws before the manager is called, so a binary section that is no invitation changes
  // nothing there.
  core_.invitations.onCmimeInvitation({from, text, invitation::InvitationData::parse(binary)},
                                      message);
} catch (const invitation::invalid_invitation& error) {
  YUL_LOG(4) << name << ": Can't process CMIME in " << message << " as an Invite: " << error.what();
}

CmimeMessenger::Outcome CmimeMessenger::sendInvite(const invitation::CmimeInvitation& invitation) {
  const auto& [pin, text, data] = invitation;
  // The old format carries an invitation in its binary section, so without data there is nothing
  // to send. This failure and the next return id 0, since no relay message exists yet.
  if (!data) {
    YUL_LOG(2) << name << ": Unable to send Invite to pin=" << pin << "; lacking invite data";
    return {Result::PermanentFailure};
  }
  std::string bytes;
  try {
    // encode throws invalid_invitation for data that it can't write, and the message is then given
    // up before it uses an id.
    cmime::writeMessage(pin.text(), core_.profile.pin().text(), text, data->encode(), bytes);
  } catch (const invitation::invalid_invitation&) {
    YUL_LOG(2) << name << ": Unable to send " << data->type << " Invite to pin=" << pin
               << "; failed to build CMIME message";
    return {Result::PermanentFailure};
  }
  const auto message = prv_messageTo(pin, bytes);
  YUL_LOG(5) << name << ": Sending Invite type=" << data->type << " via CMIME as " << message;
  const auto result = prv_send(message);
  if (result == Result::QueueFull || result == Result::PermanentFailure) {
    YUL_LOG(4) << name << ": " << result << " sending CMIME as " << message;
  }
  // The id is returned with a failed result too, so the caller has to look at the result first.
  return {result, message.id};
}

// The bytes must already be a complete CMIME message; nothing is wrapped around them here.
CmimeMessenger::SendResult CmimeMessenger::sendProxied(const Pin& to,
                                                       std::string_view bytes) const {
  const auto message = prv_messageTo(to, bytes);
  YUL_LOG(5) << name << ": Sending proxied CMIME as " << message;
  return prv_send(message);
}

MessageOut CmimeMessenger::prv_messageTo(const Pin& to, std::string_view bytes) const {
  return {.id = core_.ids.next(),
          .data = bytes,
          .to = to.text(),
          .mode = yul::hvx::DeliveryInfoMode::All};
}

CmimeMessenger::SendResult CmimeMessenger::prv_send(const MessageOut& message) const {
  // As the only call of the transport in this class, this is where the block takes hold for
  // invitations and proxied messages.
  if (!core_.profile->isBlocked) return core_.transport.sendCmime(message, {}, true);
  YUL_LOG(3) << name << ": Admin blocked; dropping outbound " << message;
  return Result::PermanentFailure;
}

}  // namespace kmx::core
