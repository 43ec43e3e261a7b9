/*
 * Keeps smaller matters of a chat up to date in the database and tells the user interface about
 * them. Requests of the interface arrive as JSON and are answered through the publisher or a list
 * message; calls and peers' statuses are stored first and published afterwards. The one piece of
 * state held here is the interval between PIN checks, which is loaded at construction, used by
 * checkPin and replaced when an answer from the bus brings another.
 */
#include "messaging/conversations/chats/chat_details.h"

#include <algorithm>
#include <iterator>

#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/users/user_manager.h"
#include "protocol/chats/channel_messages.h"
#include "services/profile_service/bus_client.h"
#include "store/people/user_manager_config.h"
#include "store/profile/settings.h"

namespace kmx::core {

using namespace chat;

ChatDetails::ChatDetails(ConversationManager& owner, const ConversationManager::Neighbours& core)
    : Concern(owner, core) {
  // A failed lookup must not stop construction; the member's initial value of 86400 seconds then
  // stays in force.
  try {
    pinCheckInterval_ = data::UserManagerConfig::pinCheckInterval(core_.db);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error looking up PinCheckInterval. Using default "
               << pinCheckInterval_.count() << " seconds: " << e.what();
  }
}

void ChatDetails::muteConversation(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  const auto expiryTime = body.getOptionalInt64("expiryTime");
  // Nothing is published when the store returns false. JSON errors are not caught here, unlike in
  // requestNewestTextMessages, so they reach the caller.
  if (!Conversation::setMuteExpiryTime(core_.db, uri, expiryTime)) return;
  if (!expiryTime) {  // only a whole element can say that a member is gone
    return owner_.publisher->publishConversation(ListMessage::listElements,
                                                 Conversation::loadByUri(core_.db, uri));
  }
  std::string element;
  yul::json::Object(element)
      .add("conversationUri", uri.text())
      .addNumber("muteExpiryTime", *expiryTime);
  sendList(core_.ui, ListMessage::listChange, kmxds::list::conversation, std::span(&element, 1));
}

void ChatDetails::requestNewestTextMessages(const data::JsonReader& body,
                                            const std::string& source) try {
  using ContextType = data::TextMessage::ContextType;
  // All three fields are read before the type is judged, so a missing one ends in the JsonError
  // handler even for an unsupported type.
  const auto cookie = body.get("cookie").asString();
  const auto uri = conversationUriFromJson(body);
  const auto type = body.get("contextType").as<ContextType::type>();
  std::vector<data::TextMessage> messages;
  if (type != ContextType::RealtimeLocation) {
    YUL_LOG(3) << owner_ << ": Ignoring requestNewestTextMessages: for unsupported contextType "
               << type;
  } else if (!data::TextMessage::loadNewestByContextType(core_.db, uri, type, messages)) {
    YUL_LOG(2) << owner_
               << ": Error processing requestNewestTextMessages; no response will be sent";
  } else {
    // The source and its cookie go along so that the answer can be matched to the request. The
    // other branches send no answer.
    owner_.publisher->publishMessages(ListMessage::listElements, messages,
                                      {.destination = source, .id = uri.text(), .cookie = cookie});
  }
} catch (const JsonError& e) {
  YUL_LOG(3) << owner_ << ": Ignoring requestNewestTextMessages: " << e.what();
}

void ChatDetails::checkPin(const data::User& stranger, const Conversation& conversation) {
  if (!stranger.regId || !conversation.timestamp) return;
  const auto now = data::now();
  YUL_LOG(7) << owner_ << ": now=" << now << " pinCheckInterval=" << pinCheckInterval_.count()
             << " lastMessage=" << conversation.messageTimestamp;
  // The age in seconds decides: with an interval of 86400, a chat stamped 90000 seconds ago leads
  // to a request and one stamped 3600 seconds ago doesn't. A timestamp ahead of the clock counts
  // as age 0.
  if (std::max<std::int64_t>(now - conversation.timestamp, 0) < pinCheckInterval_.count()) return;
  // The callback holds this, so the object must still exist when the answer comes. Interval and
  // PINs are handled separately, since either may be missing.
  core_.bus.requestPin({*stranger.regId}, [this](const auto* pins, auto interval) {
    if (interval) prv_keepPinCheckInterval(*interval);
    if (pins) core_.hvxMessenger.accountPins->update(*pins);
  });
}

void ChatDetails::prv_keepPinCheckInterval(std::chrono::seconds interval) try {
  // exchange returns the former value, so an unchanged interval costs no write. The new one is in
  // force from here on, even if storing it fails.
  if (std::exchange(pinCheckInterval_, interval) == interval) return;
  data::UserManagerConfig::setPinCheckInterval(core_.db, interval);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Error storing PinCheckInterval: " << e.what();
}

void ChatDetails::addCallEvent(const Call& call) try {
  using data::CallEvent;
  // User, chat, event and message are committed together and announced only afterwards, so an
  // error before the commit leaves the user interface with nothing that was not stored.
  Transaction transaction(core_.db);
  auto user = knownUser(core_.db, call.pin);
  std::unique_ptr<Participant> party;
  auto chat = Conversation::getOrCreateContactChat(core_.db, user, std::nullopt, party);
  // The event has to exist before the message, which refers to it by foreignId, and before party
  // is moved from below.
  const CallEvent event(core_.db, *party, call.event, call.type, call.isIncoming, call.isSecure,
                        call.message, call.duration, data::now());
  // The caller is the author: the other party for an incoming call, the local user for an outgoing
  // one.
  const auto author =
      call.isIncoming ? std::move(*party) : Participant::addOrUpdateLocalUser(core_.db, chat);
  data::TextMessage message(
      core_.db, chat, author, MessageType::CallEvent,
      {.content = call.message, .foreignId = event.id, .state = MessageState::Sent});
  transaction.commit();

  sendList(core_.ui, ListMessage::listAdd, kmxds::list::callEvent, std::span(&event, 1));
  owner_.publisher->publishMessage(chat, message);
  // Only the end of a voice call counts, so the other events of the same call don't raise the
  // counter again.
  if (call.event == CallEvent::EventType::Ended && call.type == CallEvent::CallType::Voice) {
    prv_countCall();
  }
  YUL_LOG(5) << owner_ << ": Added CallEvent id=" << event.id << " with " << user << " to " << chat;
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to add callEvent: " << e.what();
}

// It catches its own errors because the event is already stored and published by now; a failed
// count must not be reported as a failed event.
void ChatDetails::prv_countCall() try {
  using data::Globals;
  constexpr auto name = "callEventCounter";
  const auto count = Globals::get(core_.db, Globals::callEventCounter) + 1;
  Globals::set(core_.db, Globals::callEventCounter, count);
  std::string element;
  yul::json::Object(element).add("name", name).addNumber("value", count);
  core_.ui.sendGlobal(name, element);
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Can't update callEventCounter; ignored: " << e.what();
}

// Without a channel it can only mean that the sender shreds what he has written.
void ChatDetails::receiveConversationStatus(const EnvelopeIn&,
                                            const yul::yul_im::ConversationStatus& status,
                                            const data::Pin& from) try {
  // Only the conversation id is taken from the status. An unknown conversation or participant ends
  // in the not_found handler before anything is deleted.
  auto conversation = Conversation::loadByExternalId(core_.db, status.convId);
  const auto author =
      Participant::loadByConversationAndUser(core_.db, conversation, knownUser(core_.db, from));
  auto shredded = data::TextMessage::deleteFromParticipant(core_.db, conversation.id, author.id);
  // Messages belong to a participant entry, not to the user, so those under his former entries
  // need their own deletion and join the same list.
  for (const auto& entry : formerEntries(core_.db, conversation, author.user)) {
    std::ranges::move(data::TextMessage::deleteFromParticipant(core_.db, conversation.id, entry.id),
                      std::back_inserter(shredded));
  }
  // Contents that a message refers to are deleted separately, while the returned messages still
  // hold the references.
  for (auto& message : shredded) {
    if (message.hasReference()) owner_.removal->deleteMessageContents(message, false);
  }
  if (!shredded.empty()) {
    owner_.publisher->publishMessages(ListMessage::listElements, shredded,
                                      {.id = conversation.uri.text()});
  }
  // The note is added even when there was nothing to shred.
  data::TextMessage note(core_.db, conversation, author, MessageType::Shred, {});
  owner_.publisher->publishMessage(conversation, note);
} catch (const data::not_found& e) {
  YUL_LOG(4) << owner_ << ": Conversation or participant not found while processing " << status
             << ": " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Database error while processing " << status << ": " << e.what();
}

}  // namespace kmx::core
