/*
 * Wraps outgoing messages in an EphemeralMessage with a token and a view time, and follows what
 * their recipients report back. makeTimed stores the token with a new message; wrap later reads it
 * through the id kept on that message, once the chat and its recipient are found fit. The token
 * returns in an EphemeralMessageUpdate, by which receiveEphemeralMessageUpdate finds the row,
 * tells the UI and marks the message read. sendUpdate goes the other way, with this user's own
 * report.
 */
#include "messaging/conversations/texts/ephemeral_messages.h"

#include "messaging/conversations/common.h"
#include "protocol/chats/chat_messages.h"
#include "store/messages/texts/recipient_state.h"

namespace kmx::core {

using namespace chat;
using data::EphemeralMetaData;
using yul::yul_im::EphemeralMessage;
using yul::yul_im::MessageTle;

namespace {

std::unique_ptr<EphemeralMessage> wrapped(const MessageTle& message, const std::string& token,
                                          std::int32_t viewTime) {
  std::string payload;
  message.write(payload);
  return std::make_unique<EphemeralMessage>(token, std::move(payload), viewTime);
}

}  // namespace

std::optional<EphemeralMetaData> EphemeralMessages::makeTimed(
    data::TextMessage& message, std::optional<std::int32_t> viewTime) {
  if (!viewTime) return std::nullopt;
  EphemeralMetaData metaData(core_.db, message.id,
                             EphemeralMetaData::generateToken(core_.db.crypto()), *viewTime);
  // The row must exist first, as its id is what links the message to it; Sending::sendMessage
  // wraps a message when it finds this id.
  message.setEphemeralMetaDataId(core_.db, metaData.id);
  return metaData;
}

std::unique_ptr<EphemeralMessage> EphemeralMessages::wrap(
    const MessageTle& message, const std::vector<Participant>& participants,
    const Conversation& conversation, const data::TextMessage& tracked) {
  const auto complain = [this](const std::exception& e) {
    YUL_LOG(4) << owner_ << ": Can't send ephemeral message: " << e.what();
  };
  if (prv_isSupported(participants, conversation)) {
    try {
      // The id is dereferenced unchecked: callers pass a `tracked` that has one, as sendMessage
      // tests before it calls.
      const auto metaData = EphemeralMetaData::loadById(core_.db, *tracked.ephemeralMetaDataId);
      return wrapped(message, metaData.token, metaData.viewTime);
    } catch (const db_error& e) {
      complain(e);
    } catch (const yul::yul_im::invalid_message& e) {
      complain(e);
    }
  }
  // Reached after a refusal and after a caught error alike. The null makes sendMessage mark the
  // recipients Failed, so the message doesn't go out untimed instead.
  YUL_LOG(4) << owner_ << ": Refusing to send ephemeral " << tracked
             << " in unsupported context; failing message locally";
  return nullptr;
}

std::unique_ptr<EphemeralMessage> EphemeralMessages::wrap(const MessageTle& message,
                                                          std::int32_t viewTime) {
  // This token isn't stored, so an update that names it finds no row on its return and is ignored.
  return wrapped(message, EphemeralMetaData::generateToken(core_.db.crypto()), viewTime);
}

bool EphemeralMessages::prv_isSupported(const std::vector<Participant>& participants,
                                        const Conversation& conversation) const {
  // The checks don't stop at the first refusal, so the log gets each reason: a group chat with
  // three recipients yields two lines.
  bool isSupported = true;
  const auto refuse = [&](const auto&... reason) {
    isSupported = false;
    YUL_LOG(4) << owner_ << ": Can't send ephemeral message " << printed(reason...);
  };
  if (!(core_.profile->clientCapabilities & Capabilities::EphemeralMessaging)) {
    refuse("when local user does not support it");
  }
  if (conversation.type() != Conversation::Type::ContactChat) {
    refuse("when ", conversation, " isn't a 1:1 chat");
  }
  // An empty list is refused here as well, which keeps participants[0] below within range.
  if (participants.size() != 1) {
    refuse("to multiple (", participants.size(), ") recipients");
  } else if (!(participants[0].user.capabilities & Capabilities::EphemeralMessaging)) {
    refuse("to ", participants[0], " who doesn't support it");
  }
  return isSupported;
}

void EphemeralMessages::sendUpdate(const data::Pin& to, const std::string& token, bool screenshot,
                                   bool viewed) {
  if (core_.profile.setupState() != data::SyncState::Success) {
    YUL_LOG(4) << owner_ << ": Suppressing EphemeralMessageUpdate because KMX is not setup";
    return;
  }
  // The flags change places: sendUpdate takes screenshot before viewed, the message viewed before
  // screenshot. Both are bool, so the compiler won't notice a mix-up.
  core_.sender.send(yul::yul_im::EphemeralMessageUpdate(token, viewed, screenshot),
                    RecipientAddress(to.text()));
}

void EphemeralMessages::emitEphemeralMetaData(ListMessage::type kind,
                                              const EphemeralMetaData& metaData,
                                              const kmxds::SendArgs& args) {
  sendList(core_.ui, kind, kmxds::list::ephemeralMetaData, std::span(&metaData, 1), args);
}

void EphemeralMessages::receiveEphemeralMessageUpdate(
    const EnvelopeIn&, const yul::yul_im::EphemeralMessageUpdate& update,
    const data::UserWithPin& from) try {
  const auto& pin = *from.user.pin;
  auto metaData = EphemeralMetaData::loadByToken(core_.db, update.token);
  // Knowing a token isn't enough: the report counts only from a PIN that the message was sent to.
  if (!data::RecipientState::existsForPin(core_.db, pin, metaData.messageId)) {
    YUL_LOG(4) << owner_ << ": Ignoring EphemeralMessageUpdate from " << from.user
               << " who did not receive the original message";
    return;
  }
  // Kept from before update(), which changes metaData. Only a step from false to true goes on to
  // mark the message read; a second view, or a screenshot report without a view, ends after the UI
  // has been told.
  const bool wasViewed = metaData.isViewed;
  metaData.update(core_.db, update.viewed, std::nullopt, update.screenshot);
  emitEphemeralMetaData(ListMessage::listChange, metaData);
  if (wasViewed || !metaData.isViewed) return;

  std::vector<data::TextMessage::StateUpdate> updates;
  data::RecipientState::markEphemeralReadForPin(core_.db, core_.stats, pin, metaData.id, updates);
  owner_.publisher->publishStateUpdates(updates);
} catch (const data::not_found& e) {
  YUL_LOG(5) << owner_
             << ": Ignoring EphemeralMessageUpdate for unknown token=*sensitive*: " << e.what();
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Failed to record EphemeralMessageUpdate: " << e.what();
}

}  // namespace kmx::core
