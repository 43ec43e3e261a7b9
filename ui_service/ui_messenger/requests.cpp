#include <type_traits>
#include <unordered_map>

#include "messaging/conversations/chats/chat_details.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/removal/message_recall.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/receipts.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/conversations/texts/shared_ads.h"
#include "messaging/conversations/texts/typing.h"
#include "messaging/updaters/media_updater.h"
#include "ports/device/notifier.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/backup/backup_manager.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/partner_apps/partner_app_manager.h"
#include "services/profile_service/bus_client.h"
#include "services/vanity_pins/vanity_pin_manager.h"
#include "store/stats.h"
#include "transfer/exchange/large_pictures.h"
#include "transfer/incoming/incoming_transfers.h"
#include "transfer/transfer_records.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/account/setup_requests.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/chats/sharing_requests.h"
#include "ui_service/ui_messenger/contacts/avatar_requests.h"
#include "ui_service/ui_messenger/contacts/blocked_items.h"
#include "ui_service/ui_messenger/contacts/contact_requests.h"
#include "ui_service/ui_messenger/contacts/invitation_requests.h"
#include "ui_service/ui_messenger/contacts/lookup_requests.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"
#include "ui_service/ui_messenger/lists/global_values.h"
#include "ui_service/ui_messenger/lists/list_editing.h"
#include "ui_service/ui_messenger/lists/list_reading.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {
namespace {

using Core = UiMessenger::Neighbours;
using Self = UiMessenger;
using Handler = bool (*)(const Core& core, const Self& self, const UiRequest& request);

// Who carries requests out.
auto& chats(const Core& core, const Self&) { return *core.conversations.privateChats; }
auto& sending(const Core& core, const Self&) { return *core.conversations.sending; }
auto& resending(const Core& core, const Self&) { return *core.conversations.resending; }
auto& receipts(const Core& core, const Self&) { return *core.conversations.receipts; }
auto& typing(const Core& core, const Self&) { return *core.conversations.typing; }
auto& conferences(const Core& core, const Self&) { return *core.conversations.conferences; }
auto& details(const Core& core, const Self&) { return *core.conversations.details; }
auto& removal(const Core& core, const Self&) { return *core.conversations.removal; }
auto& recall(const Core& core, const Self&) { return *core.conversations.recall; }
auto& sharedAds(const Core& core, const Self&) { return *core.conversations.sharedAds; }
auto& transfers(const Core& core, const Self&) { return *core.transfers.records; }
auto& largePictures(const Core& core, const Self&) { return *core.transfers.largePictures; }
auto& goods(const Core& core, const Self&) { return core.goods; }
auto& bus(const Core& core, const Self&) { return core.bus; }
auto& stats(const Core& core, const Self&) { return core.stats; }
auto& notifier(const Core& core, const Self&) { return core.notifier; }
auto& reading(const Core&, const Self& self) { return *self.reading; }
auto& editing(const Core&, const Self& self) { return *self.editing; }
auto& globals(const Core&, const Self& self) { return *self.globals; }
auto& updates(const Core&, const Self& self) { return *self.recentUpdates; }
auto& profile(const Core&, const Self& self) { return *self.profile; }
auto& contacts(const Core&, const Self& self) { return *self.contacts; }
auto& blocking(const Core&, const Self& self) { return *self.blockedItems; }
auto& avatars(const Core&, const Self& self) { return *self.avatars; }
auto& invitations(const Core&, const Self& self) { return *self.invitations; }
auto& sharing(const Core&, const Self& self) { return *self.sharing; }
auto& apps(const Core&, const Self& self) { return *self.apps; }
auto& setup(const Core&, const Self& self) { return *self.setup; }
auto& lookups(const Core&, const Self& self) { return *self.lookups; }

// Passes a request on: whole, its body, its "id", or only that it came. A function that gets it
// whole may answer false, when it isn't one of its own.
template <auto Find, auto Handle>
bool to(const Core& core, const Self& self, const UiRequest& request) {
  auto& receiver = Find(core, self);
  using Receiver = decltype(receiver);
  using Function = decltype(Handle);
  if constexpr (std::is_invocable_r_v<bool, Function, Receiver, const UiRequest&>) {
    return (receiver.*Handle)(request);
  } else if constexpr (std::is_invocable_v<Function, Receiver, const UiRequest&>) {
    (receiver.*Handle)(request);
  } else if constexpr (std::is_invocable_v<Function, Receiver, const data::JsonReader&>) {
    (receiver.*Handle)(request.body);
  } else if constexpr (std::is_invocable_v<Function, Receiver, std::int64_t>) {
    (receiver.*Handle)(data::idMember(request.body));
  } else {
    (receiver.*Handle)();
  }
  return true;
}

// Those that read something first.
auto conversationUri(const UiRequest& request) {
  return request.body.get("conversationUri").as<data::ConversationUri>();
}

bool textMessage(const Core& core, const Self&, const UiRequest& request) {
  using Type = Sending::TextType;
  core.conversations.sending->textMessage(request.body,
                                          request.name == "pingMessage" ? Type::Ping : Type::Text);
  return true;
}

bool conversationAccept(const Core& core, const Self&, const UiRequest& request) {
  core.conversations.privateChats->conversationAccept(conversationUri(request));
  return true;
}

bool stopConversation(const Core& core, const Self&, const UiRequest& request) {
  const auto uri = conversationUri(request);
  const auto action = request.body.get("action").as<StopConversationAction::type>();
  core.conversations.removal->stopConversation(uri, action);
  return true;
}

bool deleteMessage(const Core& core, const Self&, const UiRequest& request) {
  const auto uri = conversationUri(request);
  const auto id = request.body.get("id").asValue().asFromString<std::uint64_t>();
  core.conversations.removal->deleteMessage(uri, id);
  return true;
}

bool deleteTransfer(const Core& core, const Self&, const UiRequest& request) {
  const auto fileTransferId = request.body.getOptionalInt64FromString("fileTransferId");
  const auto pictureId = request.body.getOptionalInt64FromString("pictureId");
  core.conversations.removal->deleteTransfer(fileTransferId, pictureId);
  return true;
}

bool getMessageStatus(const Core& core, const Self&, const UiRequest& request) {
  const auto uri = conversationUri(request);
  const auto id = request.body.get("messageId").asValue().asFromString<std::uint64_t>();
  core.conversations.receipts->getMessageStatus(uri, id, request.body.getOptionalString("cookie"),
                                                request.source);
  return true;
}

bool requestNewestTextMessages(const Core& core, const Self&, const UiRequest& request) {
  core.conversations.details->requestNewestTextMessages(request.body, request.source);
  return true;
}

bool fileTransferAccept(const Core& core, const Self&, const UiRequest& request) {
  const auto id = data::idMember(request.body);
  core.transfers.incoming->fileTransferAccept(id, request.body.get("path").asString());
  return true;
}

bool vanityPin(const Core& core, const Self&, const UiRequest& request) {
  const auto pin = request.body.get("vanityPin").asString();
  request.name == "setVanityPin" ? core.vanityPins.setVanityPin(pin, request.source)
                                 : core.vanityPins.resolveVanityPin(pin, request.source);
  return true;
}

bool partnerApp(const Core& core, const Self&, const UiRequest& request) {
  const auto appId = request.body.get("appId").asString();
  const auto cookie = request.body.getOptionalString("cookie");
  auto& apps = core.partnerApps;
  if (request.name == "partnerAppAdd") {
    apps.partnerAppAdd(appId, request.source, cookie);
  } else if (request.name == "generatePartnerToken") {
    apps.generatePartnerToken(appId, request.source, cookie);
  } else {
    apps.checkPartnerToken(appId, request.body.get("token").asString(), request.source, cookie);
  }
  return true;
}

bool nowPlayingUpdate(const Core& core, const Self&, const UiRequest& request) {
  core.media.play();
  core.media.update({request.body.get("artist").asString(), request.body.get("track").asString(),
                     std::chrono::milliseconds(request.body.get("duration").asUint32())});
  return true;
}

bool nowPlayingState(const Core& core, const Self& self, const UiRequest& request) {
  const auto state = request.body.get("state").asString();
  if (state == "Playing") {
    core.media.play();
  } else if (state == "Paused") {
    core.media.pause();
  } else if (state == "Stopped") {
    core.media.stop();
  } else {
    YUL_LOG(4) << self << ": Received nowPlayingState \"" << state << "\"; ignoring";
  }
  return true;
}

bool dataBackupNow(const Core& core, const Self&, const UiRequest&) {
  core.backup.backup();
  return true;
}

// Every request of the user interface that the core answers, and who carries it out. Those about
// channels stand in channels/messenger/requests.cpp.
const std::unordered_map<std::string_view, Handler> table = {
    // Lists: nearly all that is shown.
    {"requestListAll", to<reading, &ListReading::requestListAll>},
    {"requestListElements", to<reading, &ListReading::requestListElements>},
    {"requestListMatching", to<reading, &ListReading::requestListMatching>},
    {"requestListAdd", to<editing, &ListEditing::requestListAdd>},
    {"requestListChange", to<editing, &ListEditing::requestListChange>},
    {"requestListRemove", to<editing, &ListEditing::requestListRemove>},
    {"search", to<lookups, &LookupRequests::search>},

    // Chats.
    {"startChat", to<chats, &PrivateChats::startChat>},
    {"conversationAccept", conversationAccept},
    {"startConference", to<conferences, &Conferences::startConference>},
    {"inviteToConference", to<conferences, &Conferences::inviteToConference>},
    {"conferenceInvitationResponse", to<conferences, &Conferences::conferenceInvitationResponse>},
    {"muteConversation", to<details, &ChatDetails::muteConversation>},
    {"stopConversation", stopConversation},
    {"clearMessageHistory", to<removal, &MessageRemoval::clearMessageHistory>},

    // Messages.
    {"textMessage", textMessage},
    {"pingMessage", textMessage},
    {"textMessageWithContext", to<sending, &Sending::textMessageWithContext>},
    {"stickerMessage", to<sharing, &SharingRequests::stickerMessage>},
    {"locationSend", to<sharing, &SharingRequests::locationSend>},
    {"adSend", to<sharedAds, &SharedAds::adSend>},
    {"resendTextMessage", to<resending, &MessageResending::resendTextMessage>},
    {"recallMessage", to<recall, &MessageRecall::recallMessage>},
    {"deleteMessage", deleteMessage},
    {"messageStatus", to<receipts, &Receipts::messageStatus>},
    {"getMessageStatus", getMessageStatus},
    {"requestNewestTextMessages", requestNewestTextMessages},
    {"typingNotification", to<typing, &Typing::typingNotification>},

    // Files and pictures.
    {"fileTransferSend", to<sharing, &SharingRequests::fileTransferSend>},
    {"fileTransferAccept", fileTransferAccept},
    {"fileTransferCancel", to<transfers, &TransferRecords::fileTransferCancel>},
    {"deleteTransfer", deleteTransfer},
    {"pictureRequestHigherQuality", to<largePictures, &LargePictures::pictureRequestHigherQuality>},
    {"pictureAcceptHigherQuality", to<largePictures, &LargePictures::pictureAcceptHigherQuality>},
    {"pictureAcceptSend", to<largePictures, &LargePictures::pictureAcceptSend>},
    {"pictureCancel", to<transfers, &TransferRecords::pictureCancel>},

    // Contacts.
    {"contactRemove", to<contacts, &ContactRequests::contactRemove>},
    {"requestAllContacts", to<contacts, &ContactRequests::requestAllContacts>},
    {"requestChangeCategory", to<contacts, &ContactRequests::requestChangeCategory>},
    {"addUserBlockedItem", to<blocking, &BlockedItems::addUserBlockedItem>},
    {"requestAvatar", to<avatars, &AvatarRequests::requestAvatar>},
    {"requestPin", to<lookups, &LookupRequests::requestPin>},
    {"searchCloudDirectory", to<lookups, &LookupRequests::searchCloudDirectory>},
    {"markRecentUpdatesRead", to<updates, &RecentUpdates::markRecentUpdatesRead>},
    {"clearRecentUpdates", to<updates, &RecentUpdates::clearRecentUpdates>},
    {"updateFeedLike", to<updates, &RecentUpdates::updateFeedLike>},

    // Invitations.
    {"contactInvitation", to<invitations, &InvitationRequests::contactInvitation>},
    {"contactEmailInvitation", to<invitations, &InvitationRequests::contactEmailInvitation>},
    {"contactInvitationAccept", to<invitations, &InvitationRequests::contactInvitationAccept>},
    {"contactInvitationDelete", to<blocking, &BlockedItems::contactInvitationDelete>},
    {"barcodeScreenState", to<invitations, &InvitationRequests::barcodeScreenState>},
    {"inviteCreate", to<invitations, &InvitationRequests::inviteCreate>},
    {"inviteSent", to<invitations, &InvitationRequests::inviteSent>},
    {"inviteCancelled", to<invitations, &InvitationRequests::inviteCancelled>},
    {"inviteReceived", to<invitations, &InvitationRequests::inviteReceived>},

    // The local user.
    {"profileChange", to<profile, &ProfileRequests::profileChange>},
    {"requestChangeAvatar", to<profile, &ProfileRequests::requestChangeAvatar>},
    {"personalMessageBroadcast", to<profile, &ProfileRequests::personalMessageBroadcast>},
    {"setVanityPin", vanityPin},
    {"resolveVanityPin", vanityPin},
    {"nowPlayingUpdate", nowPlayingUpdate},
    {"nowPlayingState", nowPlayingState},
    {"refreshOrgInfo", to<bus, &BusClient::getOrgInfo>},

    // The account.
    {"windowState", to<setup, &SetupRequests::windowState>},
    {"qaidCredentials", to<setup, &SetupRequests::qaidCredentials>},
    {"authToken", to<setup, &SetupRequests::authToken>},
    {"setupSkip", to<setup, &SetupRequests::setupSkip>},
    {"setupDeviceSwitch", to<setup, &SetupRequests::setupDeviceSwitch>},
    {"setupRestoreFromFile", to<setup, &SetupRequests::setupRestoreFromFile>},
    {"setupRestoreFromEmail", to<setup, &SetupRequests::setupRestoreFromEmail>},
    {"dataBackupNow", dataBackupNow},

    // Other applications.
    {"tpaDownloadAccept", to<apps, &AppRequests::tpaDownloadAccept>},
    {"tpaDownloadDecline", to<apps, &AppRequests::tpaDownloadDecline>},
    {"requestPicker", to<apps, &AppRequests::requestPicker>},
    {"contactPickerChoiceSelected", to<apps, &AppRequests::contactPickerChoiceSelected>},
    {"profileBoxClicked", to<apps, &AppRequests::profileBoxClicked>},
    {"profileBoxesRead", to<apps, &AppRequests::profileBoxesRead>},
    {"profileBoxItemClicked", to<apps, &AppRequests::profileBoxItemClicked>},
    {"profileBoxItemsRead", to<apps, &AppRequests::profileBoxItemsRead>},
    {"requestProfileBoxItems", to<apps, &AppRequests::requestProfileBoxItems>},
    {"requestProfileBoxImage", to<apps, &AppRequests::requestProfileBoxImage>},
    {"tagClicked", to<apps, &AppRequests::tagClicked>},
    {"requestTpaIcon", to<apps, &AppRequests::requestTpaIcon>},
    {"partnerAppAdd", partnerApp},
    {"generatePartnerToken", partnerApp},
    {"checkPartnerToken", partnerApp},

    // Stickers and other goods.
    {"refreshStickerPacks", to<goods, &VirtualGoodsManager::refreshStickerPacks>},
    {"getVirtualGoodsContent", to<lookups, &LookupRequests::getVirtualGoodsContent>},

    // Counters and notifications.
    {"clearSystemNotifications", to<notifier, &system::Notifier::clearSystemNotifications>},
    {"clearCallEventCounter", to<globals, &GlobalValues::clearCallEventCounter>},
    {"statsCommitted", to<stats, &stats::Stats::decrement>},
};

}  // namespace

bool UiMessenger::prv_handle(const UiRequest& request) {
  const auto entry = table.find(request.name);
  return entry != table.end() && entry->second(core_, *this, request);
}

}  // namespace kmx::core
