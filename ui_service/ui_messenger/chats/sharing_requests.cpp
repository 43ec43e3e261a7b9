/*
 * Answers interface requests to send a location, a file or a sticker to several chats. Locations
 * and files share one loop, which resolves each URI in "to", loads that chat's active participants
 * and hands both to a callback that does the sending; a recipient that can't be looked up is
 * logged and skipped, and the others still get theirs. Stickers bypass that loop: each recipient's
 * sticker is repacked as a JSON text message for the conversations' sending code.
 */
#include "ui_service/ui_messenger/chats/sharing_requests.h"

#include <unistd.h>

#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/sending.h"
#include "runtime/os/system_error.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/text_message.h"
#include "transfer/outgoing/outgoing_transfers.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::Conversation;
using data::EphemeralMetaData;
using data::Participant;

namespace {

// In seconds, of what its recipients see only so long.
std::optional<std::int32_t> viewTimeOf(const data::JsonReader& body) {
  // Without "ephemeral" there is no limit. A "viewTime" of 0 still comes back as a set value, so
  // callers must test the optional and not the number.
  const auto ephemeral = body.find("ephemeral");
  if (!ephemeral) return std::nullopt;
  return static_cast<std::int32_t>(ephemeral->asObject().get("viewTime").asUint32());
}

}  // namespace

bool SharingRequests::prv_sendToEach(const data::JsonReader& body, const char* what,
                                     const Send& send) {
  std::size_t sent = 0;
  const auto recipients = body.get("to").asArray();
  for (const auto& recipient : recipients) {
    // The try is inside the loop, so that a bad entry costs only itself. It also covers the
    // callback: a DbError or JsonError thrown while sending leaves that chat uncounted.
    try {
      const auto uri = recipient.as<protocol::ChatUri>();
      auto conversation = Conversation::loadByUri(core_.db, uri);
      std::vector<Participant> participants;
      if (!Participant::loadAllActive(core_.db, conversation.id, participants)) {
        YUL_LOG(4) << owner_ << ": Error loading participants for conversation URI=" << uri
                   << " while sending " << what << "; ignoring";
      } else if (send(conversation, participants)) {
        ++sent;
      }
    } catch (const DbError& error) {
      YUL_LOG(4) << owner_ << ": Error looking up conversation URI=" << recipient
                 << " while sending " << what << ": " << error.what() << "; ignoring";
    } catch (const JsonError& error) {
      YUL_LOG(4) << owner_ << ": Invalid recipient URI=" << recipient << " while sending " << what
                 << ": " << error.what() << "; ignoring";
    }
  }
  // With three recipients of which one is malformed, sent is 2 and the result false. An empty "to"
  // would pass the comparison as 0 == 0, hence the first test.
  return sent && sent == recipients.size();
}

void SharingRequests::locationSend(const UiRequest& request) try {
  auto& db = core_.db;
  const auto location = data::Location::loadByUiId(db, request.body.get("uiId").asString());
  const auto viewTime = viewTimeOf(request.body);
  prv_sendToEach(request.body, "location", [&](auto& conversation, const auto& participants) {
    // One stored location serves all the chats; each gets a message of its own that refers to it
    // by foreignId.
    data::TextMessage message(db, conversation, Participant::addOrUpdateLocalUser(db, conversation),
                              data::TextMessage::Type::Location, {.foreignId = location.id});
    auto& ephemeral = *core_.conversations.ephemeral;
    // The view time's metadata is emitted before the message it belongs to is published.
    if (const auto metaData = ephemeral.makeTimed(message, viewTime)) {
      ephemeral.emitEphemeralMetaData(ListMessage::listAdd, *metaData);
    }
    core_.conversations.publisher->publishMessage(conversation, message);
    core_.conversations.sending->sendLocation(location, participants, conversation, message);
    return true;
  });
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Unable to send Location: " << error.what();
}

void SharingRequests::fileTransferSend(const UiRequest& request) {
  const auto& body = request.body;
  OutgoingTransfers::File file{.path = body.get("path").asString(),
                               .description = body.get("description").asString(),
                               .metaData = body.getOptionalString("metaData")};
  // Made once, before the loop, so all recipients share the same token and view time.
  if (const auto viewTime = viewTimeOf(body)) {
    file.ephemeral = {EphemeralMetaData::generateToken(core_.crypto), *viewTime};
  }
  // Without a stated policy the source file is kept.
  const auto policy =
      body.getOptional<OwnershipPolicy::type>("ownershipPolicy").value_or(OwnershipPolicy::Copy);

  const bool allBegan =
      prv_sendToEach(body, "file transfer", [&](auto& conversation, const auto& participants) {
        return core_.transfers.outgoing->fileTransferSend(file, policy, conversation, participants);
      });

  // After any failure the user keeps his file, and can try again.
  if (policy == OwnershipPolicy::Copy || !allBegan) return;
  YUL_LOG(5) << core_.transfers << ": Removing source file as per policy=" << policy;
  // Only errno tells a real failure from a file that is already gone, which is as good as removed.
  if (::unlink(file.path.c_str()) != 0 && errno != ENOENT) {
    YUL_LOG(2) << core_.transfers
               << ": Can't unlink original source file: " << yul::os::errorText(errno);
  }
}

void SharingRequests::stickerMessage(const UiRequest& request) {
  const auto stickerId = request.body.get("stickerId").asString();
  const auto text = request.body.get("alternativeText").asString();
  std::vector<std::string> recipients;
  // The whole list is read before the first message goes out, so an entry that throws here stops
  // the request with nothing sent.
  for (const auto& to : request.body.get("to").asArray()) recipients.push_back(to.asString());

  for (const auto& to : recipients) {
    std::string message;
    // The writer is a temporary that ends with this statement, before the text is parsed below.
    data::JsonWriter(message)
        .add("to", to)
        .add("type", "Sticker")
        .add("text", text)
        .addObject("sticker")
        .add("id", stickerId);
    core_.conversations.sending->textMessageWithContext(data::JsonReader(message));
  }
}

}  // namespace kmx::core
