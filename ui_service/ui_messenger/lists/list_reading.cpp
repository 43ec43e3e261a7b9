#include "ui_service/ui_messenger/lists/list_reading.h"

#include <unordered_map>

#include "messaging/conversations/texts/typing.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/element_keys.h"
#include "runtime/text/printed.h"
#include "services/partner_apps/partner_app_manager.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/apps/partner_app.h"
#include "store/keys/user_key_exchange.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/news/feed_like.h"
#include "store/messages/news/recent_update.h"
#include "store/messages/news/system_message.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/text_message.h"
#include "store/messages/texts/text_message_context.h"
#include "store/messages/transfers/picture_transfer.h"
#include "store/people/blocking.h"
#include "store/people/category.h"
#include "store/people/emittable_user.h"
#include "store/people/invitation.h"
#include "store/profile/status.h"
#include "store/stats.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {
namespace {

using namespace data;

// One request, as it is being answered.
struct Reading {
  template <class Record>
  void answer(ListMessage::type kind, const std::vector<Record>& records) const {
    sendList(core.ui, kind, type, records, answerTo(request));
  }
  void answer(ListMessage::type kind, const std::vector<User>& users) const {
    core.users.sendUsers(kind, users, answerTo(request));
  }

  const UiMessenger& self;
  const UiMessenger::Neighbours& core;
  const std::string type;
  const ListRequest request;
};

template <class Record>
void all(const Reading& reading) {
  std::vector<Record> records;
  if (Record::loadAll(reading.request, records)) reading.answer(ListMessage::listAll, records);
}

template <class Record>
void byKey(const Reading& reading, const JsonArray& elements) {
  std::vector<Record> records;
  kmxds::lookUp(yul::string::printed(reading.self), elements,
                [&](const JsonReader& element) { records.emplace_back(reading.request, element); });
  reading.answer(ListMessage::listElements, records);
}

template <class Record>
void matching(const Reading& reading) {
  std::vector<Record> records;
  if (!Record::loadMatching(reading.request, records)) {
    YUL_LOG(3) << reading.self << ": Failed to load matching data objects for list=\""
               << reading.type << "; sending empty response";
  }
  reading.answer(ListMessage::listElements, records);
}

// Lists that aren't records of their own.
void allOfCategory(const Reading& reading) {
  std::vector<UserUri> users;
  if (!Category::loadContents(reading.request, users)) return;
  sendKeys(reading.core.ui, ListMessage::listAll, reading.type, "userUri", users,
           answerTo(reading.request));
}

void allStats(const Reading& reading) {
  reading.answer(ListMessage::listAll, reading.core.stats.retrieve());
}

void allTypingUsers(const Reading& reading) {
  reading.core.conversations.typing->users.listAll(reading.request);
}

void typingUsers(const Reading& reading, const JsonArray& elements) {
  reading.core.conversations.typing->users.listElements(reading.request, elements);
}

void partnerApps(const Reading& reading, const JsonArray& elements) {
  reading.core.partnerApps.listElements(reading.request, elements);
}

void globals(const Reading& reading, const JsonArray& elements) {
  reading.self.globals->answer(reading.request, elements);
}

// The core's lists, and the ways in which each can be read.
struct List {
  void (*all)(const Reading&) = nullptr;
  void (*elements)(const Reading&, const JsonArray&) = nullptr;
  void (*matching)(const Reading&) = nullptr;
};

template <class Record>
constexpr List allOrByKey{all<Record>, byKey<Record>};
template <class Record>
constexpr List byKeyOrMatching{nullptr, byKey<Record>, matching<Record>};
template <class Record>
constexpr List anyWay{all<Record>, byKey<Record>, matching<Record>};

const std::unordered_map<std::string_view, List> lists = {
    {list::global, {.elements = globals}},
    {list::stat, {.all = allStats}},
    {list::status, allOrByKey<Status>},

    // People.
    {list::user, byKeyOrMatching<User>},
    {list::pinToUser, allOrByKey<PinToUser>},
    {list::contact, allOrByKey<ContactUri>},
    {list::category, {.all = all<Category>}},
    {list::categoryContents, {.all = allOfCategory}},
    {list::pendingContact, allOrByKey<Invitation>},
    {list::userBlockedItem, anyWay<UserBlockedItem>},
    {list::userKeyExchange, anyWay<UserKeyExchange>},

    // Chats.
    {list::conversation, allOrByKey<Conversation>},
    {list::participant, anyWay<Participant>},
    {list::conferenceInvitation, allOrByKey<ConfInviteRequest>},
    {list::typingUser, {.all = allTypingUsers, .elements = typingUsers}},
    {list::message, byKeyOrMatching<TextMessage>},
    {list::textMessageContext, {.elements = byKey<TextMessageContext>}},
    {list::ephemeralMetaData, {.elements = byKey<EphemeralMetaData>}},
    {list::callEvent, allOrByKey<CallEvent>},
    {list::location, allOrByKey<Location>},
    {list::fileTransfer, anyWay<FileTransfer>},
    {list::picture, anyWay<PictureTransfer>},

    // News.
    {list::recentUpdate, allOrByKey<RecentUpdate>},
    {list::feedLike, {.matching = matching<FeedLike>}},
    {list::systemMessage, allOrByKey<SystemMessage>},

    // Stickers.
    {list::localStickerPack, {.all = all<LocalStickerPack>}},
    {list::stickerPack, byKeyOrMatching<StickerPack>},
    {list::sticker, byKeyOrMatching<Sticker>},
    {list::stickerImage, byKeyOrMatching<StickerImage>},

    // Other applications.
    {list::tpa, allOrByKey<App>},
    {list::tpaDownloadInvitation, allOrByKey<DownloadInvitation>},
    {list::profileBox, allOrByKey<AppBox>},
    {list::profileBoxItem, allOrByKey<AppBoxItem>},
    {list::platformDisabledUsers, allOrByKey<PlatfromDisabledUser>},
    {list::platformIgnoredUsers, allOrByKey<SdkIgnoredUser>},
    {list::partnerApp, {.elements = partnerApps, .matching = matching<PartnerApp>}},
};

List listOf(std::string_view type) {
  const auto entry = lists.find(type);
  return entry == lists.end() ? List() : entry->second;
}

}  // namespace

bool ListReading::requestListAll(const UiRequest& request) {
  const auto& body = request.body;
  const auto type = body.get("type").asString();
  const auto answer = listOf(type).all;
  if (!answer) return false;
  answer({owner_, core_, type, {core_.db, body.getOptionalString("id"), request.source}});
  return true;
}

bool ListReading::requestListElements(const UiRequest& request) {
  const auto& body = request.body;
  const auto type = body.get("type").asString();
  const auto answer = listOf(type).elements;
  if (!answer) return false;
  const auto elements = body.get("elements").asArray();
  const ListRequest asked{core_.db, body.getOptionalString("id"), request.source,
                          body.getOptionalString("cookie")};
  answer({owner_, core_, type, asked}, elements);
  return true;
}

bool ListReading::requestListMatching(const UiRequest& request) {
  const auto& body = request.body;
  const auto type = body.get("type").asString();
  const auto answer = listOf(type).matching;
  if (!answer) return false;
  const auto criteria = body.get("criteria").asObject();
  const ListRequest asked{core_.db, body.getOptionalString("id"), request.source,
                          body.getOptionalString("cookie"), &criteria};
  answer({owner_, core_, type, asked});
  return true;
}

}  // namespace kmx::core
