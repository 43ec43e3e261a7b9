/*
 * Sends channel invitations to contacts and records those that come in. For a private channel the
 * service first gets the registration ids of the invited, and the messages go out after its
 * consent; for other channels they go at once. An invitation is stored together with its chat
 * message before it is shown or sent. One external id links both sides: the invited side sends it
 * back on acceptance, and the inviting side finds its record by it. Incoming invitations are
 * accepted on arrival if the channel is known already, otherwise through acceptChannelInvitations.
 */
#include "channels/messenger/chats/channel_invitations.h"

#include "channels/client/channels_client.h"
#include "channels/messenger/directory/channel_publisher.h"
#include "channels/messenger/membership/channel_removal.h"
#include "channels/steps.h"
#include "channels/store/channel.h"
#include "channels/store/channel_invitation.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/sending.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/chats/channel_messages.h"
#include "runtime/json/logged_json.h"
#include "store/id_generator.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/profile/profile.h"

namespace kmx::channels {

namespace im = yul::yul_im;
using kmx::data::ChannelInvitation;
using kmx::data::Conversation;
using kmx::data::Participant;
using kmx::data::TextMessage;
using kmx::data::User;
using protocol::UserUri;

// Inviting.

void ChannelInvitations::channelInvitationSend(const UiRequest& request) {
  const auto client = replyTo(request);
  Invitation invitation{channelIdOf(request.body), request.body.getOptionalString("inviteMessage")};
  const auto to = request.body.get("to").asArray();
  if (data::ChannelData::isPrivateChannel(core_.db, invitation.channelId)) {
    return prv_inviteToPrivateChannel(std::move(invitation), to, client);
  }
  YUL_LOG(5) << messengerName << ": Sending channel invitation for channelId= '"
             << invitation.channelId << "' to " << to.size() << " contact(s).";
  // The whole list is read before the first message goes out, so an entry that can't be read as a
  // user URI leaves nobody invited.
  for (const auto& entry : to) invitation.users.push_back(entry.as<UserUri>());
  prv_sendToAll(invitation);
}

// The service must know who may come.
void ChannelInvitations::prv_inviteToPrivateChannel(Invitation invitation, const JsonArray& to,
                                                    const SendArgs& client) {
  const auto channelId = invitation.channelId;
  std::string body;
  {
    // Writes into body. The inner scope ends the array before body is handed to the request below.
    yul::json::Array registrationIds(body);
    for (const auto& entry : to) {
      // Each entry is tried by itself: a bad URI or an unknown user is logged and skipped, and the
      // others are still invited.
      try {
        const User user(core_.db, entry.as<UserUri>().value());
        // The service is told of users by regId, so a contact without one is left out of both
        // lists. Of three contacts, one of them without a regId, two numbers go to the service and
        // the same two users get messages.
        if (!user.regId) continue;
        registrationIds.addNumber(*user.regId);
        invitation.users.push_back(user.uri());
      } catch (const json_error& e) {
        YUL_LOG(4) << messengerName << ": Invalid userUri=" << yul::json::loggedJson(entry)
                   << " to send a channel invitation for channelId=" << channelId << ": "
                   << e.what() << "; ignoring";
      } catch (const db_error& e) {
        YUL_LOG(2) << messengerName
                   << ": Failed to send a channel invitation to=" << yul::json::loggedJson(entry)
                   << " for channelId=" << channelId << ": " << e.what() << "; ignoring";
      }
    }
  }
  if (invitation.users.empty()) {
    YUL_LOG(5) << messengerName
               << ": No contacts invited to private channel have regId channelId= '" << channelId
               << "'.";
    return;
  }
  YUL_LOG(5) << messengerName << ": Sending list of invited users to server for channelId= '"
             << channelId << "' to " << invitation.users.size() << " contact(s).";
  // Both lambdas copy what they use, because the response can arrive after this method has
  // returned and its arguments are gone.
  const auto fail = [=, this](const char* error) {
    owner_.publisher->respondError("channelInvitationSendError", client, channelId, error);
  };
  const auto onResponse = [=, this](const Response& response) {
    // Only 200 lets the messages go out. Any other status, even 204, counts as a failure and is
    // reported with the code that failureCode draws from the response.
    if (response.status == 200) {
      YUL_LOG(5) << messengerName << ": Sending channel invitation for channelId=" << channelId
                 << " to " << invitation.users.size() << " contact(s).";
      return prv_sendToAll(invitation);
    }
    YUL_LOG(2) << messengerName << ": Failed to invite users to private channel"
               << "; sending error to client; response=" << response;
    fail(owner_.removal->failureCode(channelId, response));
  };
  // If the request can't be made there is no response to draw a code from, so the error is a fixed
  // one.
  if (!core_.client.put(core_.client.channelPath(channelId) + "/invite", body, onResponse)) {
    YUL_LOG(2) << messengerName
               << ": Can't invite users to private channel=" << inQuotes(channelId);
    fail("GeneralFailure");
  }
}

void ChannelInvitations::prv_sendToAll(const Invitation& invitation) {
  // prv_sendChannelInvitation catches its own database errors, so trouble with one contact doesn't
  // keep the rest from being invited.
  for (const auto& user : invitation.users) prv_sendChannelInvitation(invitation, user);
}

void ChannelInvitations::prv_sendChannelInvitation(const Invitation& invitation,
                                                   const UserUri& to) try {
  auto& db = core_.db;
  YUL_LOG(5) << messengerName << ": Sending invitation for channel " << invitation.channelId
             << " to " << to;
  // Serves as external id of both the invitation and its chat message, and travels to the contact,
  // whose acceptance names it again.
  const std::int32_t id = core_.ids.next();
  // The chat message points to the invitation through foreignId, so the two are stored in one
  // transaction.
  Transaction transaction(db.database());
  const auto record =
      ChannelInvitation::create(db, invitation.channelId, id, invitation.message, false);
  User user(db, to.value());
  Conversation chat(db, user);
  TextMessage message(
      db, chat, Participant::addOrUpdateLocalUser(db, chat), TextMessage::Type::ChannelInvitation,
      {.content = "Channel invitation sent", .foreignId = record.id, .externalId = id});
  // Comes before showing and sending, so that neither the user interface nor the contact hears of
  // an invitation that wasn't stored.
  transaction.commit();

  sendOne(core_.ui, listAdd, list::channelInvitation, record);
  // An invitation to many doesn't bring back the chats that the user has closed.
  const bool staysHidden = chat.isShownAgain && invitation.users.size() > 1;
  if (!staysHidden) core_.conversations.publisher->publishMessage(chat, message);
  const im::ChannelInvitation sent(invitation.channelId, id, invitation.message, chat.externalId,
                                   core_.profile->displayName);
  // The order of the conditions matters: the message is sent first, and only then is the chat
  // hidden again. If hiding fails, that is merely logged, since the invitation is already on its
  // way.
  if (core_.conversations.sending->sendToActiveParticipants(sent, chat, message) && staysHidden &&
      !Conversation::hide(db, chat.id)) {
    YUL_LOG(2) << messengerName
               << ": Failed to hide conversation when sending channel invitation to user=" << user;
  }
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Failed to send a channel invitation to=" << to
             << " for channelId=" << invitation.channelId << ": " << e.what();
}

void ChannelInvitations::receiveChannelInvitationAccepted(
    const core::EnvelopeIn&, const im::ChannelInvitationAccepted& message,
    const kmx::data::UserWithPin& from) try {
  YUL_LOG(5) << messengerName << ": Channel invitation externalInvitationId='"
             << message.invitationId << "' accepted by " << from.user;
  // Searched by external id and by the accepting user together, so a contact can accept only what
  // was sent to him. Anything else ends as not_found and is ignored.
  const auto invitation =
      ChannelInvitation::loadSentTo(core_.db, message.invitationId, from.user.id);
  const ChannelInvitation::StatusChange change{invitation.id, ChannelInvitation::Status::Accepted};
  // The user interface gets the same change as the store, an id and a status, and only if the
  // store took it.
  if (ChannelInvitation::update(core_.db, change)) {
    sendOne(core_.ui, listChange, list::channelInvitation, change);
  } else {
    YUL_LOG(2) << messengerName << ": Error updating " << invitation << " status to Accepted from "
               << from.user;
  }
} catch (const not_found&) {
  YUL_LOG(5) << messengerName << ": ChannelInvitation not found with externalId=\""
             << message.invitationId << "\" from " << from.user << "; ignoring";
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName
             << ": Error updating channel invitation status to Accepted for externalInvitationId=\""
             << message.invitationId << "\" from " << from.user << ": " << e.what();
}

// Being invited.

void ChannelInvitations::receiveChannelInvitation(const core::EnvelopeIn&,
                                                  const im::ChannelInvitation& message,
                                                  const kmx::data::UserWithPin& from) try {
  // Leaves by a plain return, unlike the storage error at the end, which is thrown on as
  // not_delivered.
  if (!core_.profile.areChannelsAllowed()) {
    YUL_LOG(5) << messengerName << ": Channels feature set is not allowed. "
               << " Channel invitation is ignored.";
    return;
  }
  auto& db = core_.db;
  Transaction transaction(db.database());
  std::unique_ptr<Participant> sender;
  auto chat = Conversation::getOrCreateContactChat(db, from.user, message.conversationId, sender);
  // Checked before the record is created, so an invitation that arrives twice adds neither a
  // second record nor a second text.
  if (TextMessage::exists(db, message.invitationId, chat.id, sender->id)) {
    return core::chat::logDuplicate(core_.conversations, message.invitationId, chat, *sender);
  }
  auto record =
      ChannelInvitation::create(db, message.channelId, message.invitationId, message.caption, true);
  TextMessage text(db, chat, *sender, TextMessage::Type::ChannelInvitation,
                   {.content = "Channel invitation received",
                    .foreignId = record.id,
                    .externalId = message.invitationId});
  // A channel that is on record already needs no answer from the user: its invitation counts as
  // accepted right away. For an unknown channel, update isn't called and the invitation stays
  // open.
  const bool isAccepted =
      data::Channel::exists(db, message.channelId) &&
      ChannelInvitation::update(db, {record.id, ChannelInvitation::Status::Accepted});
  // The update changed the stored row and not this copy, so it is read again; otherwise the user
  // interface would be shown the old status.
  if (isAccepted) record = ChannelInvitation(db, record.id);
  transaction.commit();

  // Follows the commit, so the sender hears of an acceptance only when it is stored. If the
  // message can't be sent, the invitation stays accepted here.
  if (isAccepted && !prv_sendInvitationAcceptanceAck(message.invitationId, from.user.address())) {
    YUL_LOG(2) << messengerName
               << ": Couldn't send channel invitation acceptance ACK for  channelId="
               << inQuotes(message.channelId) << " to user=" << from.user;
  }
  sendOne(core_.ui, listAdd, list::channelInvitation, record);
  core_.conversations.publisher->publishMessage(chat, text);
} catch (const db_error& e) {
  YUL_LOG(2) << messengerName << ": Can't record incoming channel invitation channelId="
             << inQuotes(message.channelId) << " from contact=" << from.user << ": " << e.what();
  throw hvx::not_delivered(e.what());  // or its sender would be shown that it was
}

// Several contacts may have invited the user to the same channel. Each of their invitations is
// marked, and each sender gets his own acknowledgement.
void ChannelInvitations::acceptChannelInvitations(const std::string& channelId) {
  std::vector<ChannelInvitation::WithSender> invitations;
  if (!ChannelInvitation::loadIncomingWithSenders(core_.db, channelId, invitations)) {
    YUL_LOG(2) << messengerName << ": Error retrieving invitations to mark as Accepted "
               << "for channelId=" << channelId;
    return;
  }
  for (const auto& [invitation, sender] : invitations) {
    const ChannelInvitation::StatusChange change{invitation.id,
                                                 ChannelInvitation::Status::Accepted};
    // A failure here or in the sending below is logged for this invitation alone, and the loop
    // goes on to the next.
    if (ChannelInvitation::update(core_.db, change)) {
      sendOne(core_.ui, listChange, list::channelInvitation, change);
    } else {
      YUL_LOG(2) << messengerName
                 << ": Couldn't update channel invitation status channelId=" << inQuotes(channelId);
    }
    if (!prv_sendInvitationAcceptanceAck(invitation.externalId, sender)) {
      YUL_LOG(2) << messengerName
                 << ": Couldn't send channel invitation acceptance ACK for channelId="
                 << inQuotes(channelId) << " to address=" << sender;
    }
  }
}

// Takes the external id that the inviter gave, not the local record's id:
// receiveChannelInvitationAccepted on his side searches by it.
bool ChannelInvitations::prv_sendInvitationAcceptanceAck(std::int32_t invitationId,
                                                         const im::RecipientAddress& to) {
  const im::ChannelInvitationAccepted accepted(invitationId);
  if (core_.sender.send(accepted, to)) return true;
  YUL_LOG(2) << messengerName << ": Could not send ACK for channel invitation acceptance "
             << accepted;
  return false;
}

}  // namespace kmx::channels
