#include "messaging/conversations/texts/shared_ads.h"

#include "ads/ads.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/sending.h"
#include "protocol/contacts/notifications.h"
#include "runtime/guarded.h"
#include "store/people/blocking.h"
#include "store/query.h"

namespace kmx::core {

using namespace chat;
using yul::yul_im::SharedAdBlob;
using Ad = marlow::Ads::SharedAd;

namespace {

SharedAdBlob blobOf(const Ad& ad, const data::TextMessage& message) {
  return SharedAdBlob(
      message.conversationExternalId, ad.type, ad.placementId, ad.orderId, ad.level, ad.sharerUid,
      message.content.empty() ? std::nullopt : std::optional(message.content), message.externalId);
}

}  // namespace

void SharedAds::adSend(const data::JsonReader& body) try {
  const auto adId = body.get("adId").asString();
  Ad ad{};
  if (!core_.ads.lookUpAd(adId, ad)) {
    YUL_LOG(4) << owner_ << ": Failed to look up adId=" << adId << "; unable to send Ad";
    return;
  }
  const auto comment = body.getOptionalString("text");
  for (const auto& element : body.get("to").asArray()) {
    try {
      Transaction transaction(core_.db);
      data::User user(core_.db, element.as<data::UserUri>().value());
      Conversation chat(core_.db, user);
      auto message = owner_.sending->store(chat, MessageType::SharedAd,
                                           {.content = comment, .sharedAdId = adId});
      transaction.commit();
      owner_.publisher->publishMessage(chat, message);
      owner_.sending->sendToActiveParticipants(blobOf(ad, message), chat, message);
    } catch (const db_error& e) {
      YUL_LOG(levelOf(e, 4)) << owner_ << ": Failed to send a channel adId=" << adId
                             << " to=" << element << ": " << e.what();
    }
  }
} catch (const JsonError& e) {
  YUL_LOG(3) << owner_ << ": Ignoring invalid adSend message: " << e.what();
}

void SharedAds::resend(const data::TextMessage& message, Conversation& conversation,
                       const std::vector<Participant>& participants) {
  Ad ad{};
  if (!message.sharedAdId || !core_.ads.lookUpAd(*message.sharedAdId, ad)) {
    YUL_LOG(5) << owner_ << ": Can't resend shared ad " << message << "; ad has been removed";
    return;
  }
  owner_.resending->updateRecipientStates(message.id, participants, MessageState::Sending);
  owner_.sending->sendMessage(blobOf(ad, message), participants, conversation, message);
}

// One that isn't stored is refused, or its sender would be shown that it was delivered.
void SharedAds::receiveSharedAdBlob(const EnvelopeIn&, const SharedAdBlob& blob,
                                    const data::UserWithPin& from) {
  using data::UserBlockedItem;
  auto& sender = from.user;
  const auto refusal = [&](const char* reason) {
    YUL_LOG(2) << owner_ << ": Can't record shared ad with placementId=" << blob.placementId
               << "\" from " << sender << ": " << reason;
    return hvx::not_delivered(reason);
  };
  try {
    if (UserBlockedItem::exists(core_.db, sender.uri(), UserBlockedItem::Type::IncomingMessage)) {
      YUL_LOG(5) << owner_ << ": Refusing to process shared ad; currently blocking messages from "
                 << sender;
      throw hvx::not_delivered("Shared ad from blocked user");
    }
    if (!prv_store(blob, sender)) throw refusal("Unable to record Ad");
  } catch (const Conversation::blocked& e) {
    throw hvx::not_delivered(e.what());
  } catch (const db_error& e) {
    throw refusal(e.what());
  }
}

// A message that comes again doesn't have its ad fetched again.
bool SharedAds::prv_store(const SharedAdBlob& blob, data::User& sender) {
  Transaction transaction(core_.db);
  auto chat = ifFound(
      [&] { return Conversation::loadByExternalId(core_.db, blob.conversationId, &sender); });
  if (!chat) {
    std::unique_ptr<Participant> party;
    chat = Conversation::getOrCreateContactChat(core_.db, sender, blob.conversationId, party);
  }
  const auto author = Participant::loadByConversationAndUser(core_.db, *chat, sender);
  if (blob.messageId && data::TextMessage::exists(core_.db, *blob.messageId, chat->id, author.id)) {
    logDuplicate(owner_, *blob.messageId, *chat, author);
    return true;
  }
  const Ad ad{blob.adType, blob.placementId, blob.orderId, blob.level, blob.uid};
  std::optional<std::string> adId;
  if (!core_.ads.recordSharedAd(ad, adId)) return false;
  data::TextMessage message(
      core_.db, *chat, author, MessageType::SharedAd,
      {.content = blob.comment, .sharedAdId = adId, .externalId = blob.messageId});
  transaction.commit();
  yul::guarded(owner_, [&] { owner_.publisher->publishMessage(*chat, message); });
  return true;
}

void SharedAds::onSharedAdRemoved(const std::string& adId) try {
  YUL_LOG(5) << owner_ << ": Processing removed shared ad for adId=" << adId;
  const auto references = data::TextMessage::clearSharedAd(core_.db, adId);
  if (references.empty()) {
    YUL_LOG(5) << owner_ << ": No TextMessages found for adId=" << adId;
  }
  for (const auto& reference : references) {
    if (reference.conversationUri.empty()) continue;
    sendList(core_.ui, ListMessage::listChange, kmxds::list::message, std::span(&reference, 1),
             {.id = reference.conversationUri.text()});
  }
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Can't update TextMessages for shared adId=" << adId << ": "
             << e.what();
}

void SharedAds::keepOnly(const std::set<std::string>& adIds) {
  std::vector<std::string> gone;
  for (db::Query rows(core_.db,
                      "select distinct SharedAdId from TextMessages where SharedAdId is not null");
       rows.next();) {
    std::string adId;
    rows >> adId;
    if (!adIds.contains(adId)) gone.push_back(std::move(adId));
  }
  for (const auto& adId : gone) onSharedAdRemoved(adId);
}

}  // namespace kmx::core
