#include "ui_service/ui_messenger/lists/list_editing.h"

#include <unordered_map>

#include "messaging/conversations/removal/message_removal.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/system_messages/system_message_receiver.h"
#include "runtime/json/logged_json.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/apps/partner_app.h"
#include "store/messages/news/recent_update.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/messages/texts/location.h"
#include "store/people/category.h"
#include "store/people/invitation.h"
#include "store/profile/event_flags.h"
#include "store/profile/status.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/chats/exchange_requests.h"
#include "ui_service/ui_messenger/contacts/blocked_items.h"
#include "ui_service/ui_messenger/contacts/contact_requests.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {
namespace {

using namespace data;

// One request, as it is being carried out. What it changes is shown to all clients.
struct Editing {
  const UiMessenger& self;
  const UiMessenger::Neighbours& core;
  const UiRequest& message;
  const ListMessage::type kind;
  const std::string type;
  const JsonArray elements;
  const ListRequest request;
};
using Edit = void (*)(const Editing&);

// Makes a record of each element, and shows the records.
template <auto create>
void add(const Editing& editing) {
  std::vector<decltype(create(editing.request, std::declval<JsonReader>()))> records;
  forEachElement(
      editing.elements,
      [&](const JsonNode& node) { records.push_back(create(editing.request, node.asObject())); },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << editing.self << ": Ignoring error retrieving list element: " << error;
      });
  sendList(editing.core.ui, editing.kind, editing.type, records, answerTo(editing.request));
}

// Changes or removes, and echoes the elements for which that did something.
void applyEach(const Editing& editing, const std::function<bool(const JsonReader&)>& step) {
  std::vector<JsonNode> done;
  forEachElement(
      editing.elements,
      [&](const JsonNode& node) {
        if (step(node.asObject())) done.push_back(node);
      },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << editing.self << ": Ignoring error applying action=" << editing.kind
                   << " to list element: " << error;
      });
  sendList(editing.core.ui, editing.kind, editing.type, done, answerTo(editing.request));
}

template <bool (*step)(const ListRequest&, const JsonReader&)>
void apply(const Editing& editing) {
  applyEach(editing, [&](const JsonReader& element) { return step(editing.request, element); });
}

// Leaves the whole request to a concern of the messenger's.
template <auto concern, auto handle>
void by(const Editing& editing) {
  (*(editing.self.*concern).*handle)(editing.request, editing.elements);
}

// What follows an edit.
template <Edit edit>
void thenTellServer(const Editing& editing) {
  edit(editing);
  editing.core.hvxMessenger.contactList->processContactListRequests();
}

template <Edit edit>
void thenCountInvitations(const Editing& editing) {
  edit(editing);
  auto& db = editing.core.db;
  try {
    const bool hasNew = ProfileEventFlags::count(db, ProfileEventFlags::Invite) != 0;
    if (ProfileEventFlags::set(db, ProfileEventFlags::Invite, hasNew)) {
      editing.core.ui.sendGlobalFlag("hasNewInvite", hasNew);
    }
  } catch (const DbError& error) {
    YUL_LOG(3) << editing.self << ": Failed to update the hasNewInvite flag: " << error.what();
  }
}

// Lists with ways of their own.
Location createLocation(const ListRequest& request, const JsonReader& element) {
  return Location::insert(request.db, element);
}

bool changeStickerPack(const ListRequest& request, const JsonReader& element) {
  return StickerPack::changeFromUi(request.db, element);
}

void changeGlobals(const Editing& editing) {
  editing.self.globals->change(editing.message, editing.elements);
}

void changeStatuses(const Editing& editing) {
  applyEach(editing,
            [&](const auto& status) { return editing.self.profile->changeStatus(status); });
}

void removeStatuses(const Editing& editing) {
  applyEach(editing,
            [&](const auto& status) { return editing.self.profile->removeStatus(status); });
}

void changeSystemMessages(const Editing& editing) {
  editing.core.systemMessages.listChange(editing.elements);
}

void removeSystemMessages(const Editing& editing) {
  editing.core.systemMessages.listRemove(editing.elements);
}

void removeConversations(const Editing& editing) {
  for (const auto& element : editing.elements) {
    try {
      editing.core.conversations.removal->stopConversation(
          element.asObject().get("conversationUri").as<ConversationUri>(),
          StopConversationAction::Remove);
    } catch (const JsonError& error) {
      YUL_LOG(4) << editing.self
                 << ": Ignoring invalid conversation JSON=" << yul::json::loggedJson(element)
                 << " during requestListRemove: " << error.what();
    }
  }
}

// An application whose updates are blocked also loses those that it has made.
void changeApps(const Editing& editing) {
  std::vector<JsonNode> changed;
  std::vector<std::int64_t> removedUpdates;
  forEachElement(
      editing.elements,
      [&](const JsonNode& node) {
        const auto element = node.asObject();
        bool newlyBlocked;
        if (!App::applyChange(editing.request, element, newlyBlocked)) return;
        changed.push_back(node);
        if (!newlyBlocked) return;
        RecentUpdate::removeMatching(editing.core.db, std::nullopt, std::nullopt, true,
                                     element.get("uri").as<AppUri>().value(), removedUpdates);
      },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << editing.self << ": Ignoring error applying App change: " << error;
      });
  const auto args = answerTo(editing.request);
  sendList(editing.core.ui, ListMessage::listChange, list::tpa, changed, args);
  sendKeys(editing.core.ui, ListMessage::listRemove, list::recentUpdate, "id", removedUpdates,
           args);
}

// The lists that the user interface may edit, by request.
using Table = std::unordered_map<std::string_view, Edit>;
using Self = UiMessenger;

const Table additions = {
    {list::status, add<Status::create>},
    {list::category, thenTellServer<add<Category::create>>},
    {list::location, add<createLocation>},
    {list::userBlockedItem, by<&Self::blockedItems, &BlockedItems::add>},
    {list::userKeyExchange, by<&Self::exchanges, &ExchangeRequests::addUserKeyExchanges>},
};

const Table changes = {
    {list::global, changeGlobals},
    {list::status, changeStatuses},
    {list::user, thenTellServer<apply<User::applyChange>>},
    {list::category, thenTellServer<apply<Category::applyChange>>},
    {list::pendingContact, thenCountInvitations<apply<Invitation::applyChange>>},
    {list::userKeyExchange, by<&Self::exchanges, &ExchangeRequests::changeUserKeyExchanges>},
    {list::conversation, apply<Conversation::applyChange>},
    {list::ephemeralMetaData, by<&Self::exchanges, &ExchangeRequests::changeEphemeralMetaData>},
    {list::systemMessage, changeSystemMessages},
    {list::stickerPack, apply<changeStickerPack>},
    {list::tpa, changeApps},
    {list::tpaDownloadInvitation, thenCountInvitations<apply<DownloadInvitation::applyChange>>},
    {list::partnerApp, apply<PartnerApp::applyChange>},
};

const Table removals = {
    {list::status, removeStatuses},
    {list::category, by<&Self::contacts, &ContactRequests::removeCategories>},
    {list::userBlockedItem, by<&Self::blockedItems, &BlockedItems::remove>},
    {list::conversation, removeConversations},
    {list::systemMessage, removeSystemMessages},
    {list::profileBoxItem, by<&Self::apps, &AppRequests::removeAppBoxItems>},
    {list::platformIgnoredUsers,
     by<&Self::blockedItems, &BlockedItems::removePlatformIgnoredUsers>},
    {list::partnerApp, apply<PartnerApp::remove>},
};

bool edit(const UiMessenger& self, const UiMessenger::Neighbours& core, const UiRequest& request,
          ListMessage::type kind, const Table& table) {
  const auto& body = request.body;
  const auto type = body.get("type").asString();
  const auto entry = table.find(type);
  if (entry == table.end()) return false;
  const auto elements = body.get("elements").asArray();
  ListRequest asked{.db = core.db, .id = body.getOptionalString("id")};
  if (kind == ListMessage::listChange) asked.cookie = body.getOptionalString("cookie");
  entry->second({self, core, request, kind, type, elements, asked});
  return true;
}

}  // namespace

bool ListEditing::requestListAdd(const UiRequest& request) {
  return edit(owner_, core_, request, ListMessage::listAdd, additions);
}

bool ListEditing::requestListChange(const UiRequest& request) {
  return edit(owner_, core_, request, ListMessage::listChange, changes);
}

bool ListEditing::requestListRemove(const UiRequest& request) {
  return edit(owner_, core_, request, ListMessage::listRemove, removals);
}

}  // namespace kmx::core
