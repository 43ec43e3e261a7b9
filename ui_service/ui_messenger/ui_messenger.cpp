#include "ui_service/ui_messenger/ui_messenger.h"

#include <ostream>

#include "channels/messenger/channel_messenger.h"
#include "runtime/guarded.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/account/setup_requests.h"
#include "ui_service/ui_messenger/apps/app_requests.h"
#include "ui_service/ui_messenger/chats/exchange_requests.h"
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
#include "ui_service/ui_messenger/restrictions.h"

namespace kmx::core {

std::ostream& operator<<(std::ostream& out, const UiMessenger&) {
  return out << "kmx::core::UiMessenger";
}

UiMessenger::UiMessenger(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      reading(std::make_unique<ListReading>(*this, core_)),
      editing(std::make_unique<ListEditing>(*this, core_)),
      globals(std::make_unique<GlobalValues>(*this, core_)),
      blockedItems(std::make_unique<BlockedItems>(*this, core_)),
      exchanges(std::make_unique<ExchangeRequests>(*this, core_)),
      recentUpdates(std::make_unique<RecentUpdates>(*this, core_)),
      profile(std::make_unique<ProfileRequests>(*this, core_)),
      contacts(std::make_unique<ContactRequests>(*this, core_)),
      avatars(std::make_unique<AvatarRequests>(*this, core_)),
      invitations(std::make_unique<InvitationRequests>(*this, core_)),
      sharing(std::make_unique<SharingRequests>(*this, core_)),
      apps(std::make_unique<AppRequests>(*this, core_)),
      setup(std::make_unique<SetupRequests>(*this, core_)),
      lookups(std::make_unique<LookupRequests>(*this, core_)) {
  prv_migratePingSetting();
}

UiMessenger::~UiMessenger() = default;

// An old version kept it in a file.
void UiMessenger::prv_migratePingSetting() {
  const auto file = options.dataDirectory + "/pingNotificationSetting.json";
  std::string text;
  if (!yul::string::readFile(file, text)) return;
  const yul::os::Unlinker migrated(file);
  try {
    data::PingNotificationSetting::update(core_.db, data::JsonReader(text));
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << *this
               << ": Failed to migrate the PingNotificationSetting for local user: " << error.what()
               << "; ignoring";
  } catch (const yul::json::parser::exception&) {
  }
}

// A message may hold secrets and what people write: the log only gets its name and size.
void UiMessenger::dispatch(const std::string& source, const std::string& text) {
  std::string name;
  try {
    const data::JsonReader message(text);
    if (!message.size()) {
      YUL_LOG(4) << *this << ": Received empty JSON message from=" << source
                 << ": size=" << text.size();
      return;
    }
    const auto first = *message.begin();  // others don't count
    name = first.key;
    prv_dispatch(source, name, first.value);
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(4) << *this << ": Error parsing JSON message: " << error.what() << "; name=" << name
               << " size=" << text.size();
  } catch (const std::exception& error) {
    YUL_LOG(2) << *this << ": Failed to handle JSON message: " << error.what() << "; name=" << name
               << " size=" << text.size();
  }
}

namespace {

// What the log shows of a request: its type and cookie, of globals their names.
struct Summary {
  explicit Summary(const UiRequest& request) : request(request) {}

  friend std::ostream& operator<<(std::ostream& out, const Summary& summary) {
    const UiRequest& request = summary.request;
    const auto text = [&](std::string_view key) -> std::optional<std::string> {
      const auto node = request.body.find(key);
      if (!node || !node->isValue()) return std::nullopt;
      const auto value = node->asValue();
      if (value.kind() != yul::json::parser::Kind::String) return std::nullopt;
      return value.as<std::string>();
    };
    out << '"' << request.name << '"';
    const char* key = request.name == "requestAvatar" ? "userUri"
                      : request.name == "windowState" ? "state"
                                                      : "type";
    auto value = text(key);
    if (value == "global") value = globals(request.body);
    if (value) out << ' ' << key << "=\"" << *value << '"';
    if (const auto cookie = text("cookie")) out << " cookie=\"" << *cookie << '"';
    return out;
  }

  static std::string globals(const data::JsonReader& body) {
    const auto elements = body.find("elements");
    if (!elements || !elements->isArray()) return "global";
    std::string names;
    for (const auto& element : elements->asArray()) {
      if (!element.isObject()) continue;
      const auto name = element.asObject().find("name");
      if (!name || !name->isValue()) continue;
      names.append(names.empty() ? "" : " ").append(name->asValue().text());
    }
    return "global[" + names + ']';
  }

  const UiRequest& request;
};

}  // namespace

void UiMessenger::prv_dispatch(const std::string& source, std::string_view name,
                               const yul::json::parser::Node& value) {
  const bool isNull = value.isValue() && value.asValue().kind() == yul::json::parser::Kind::Null;
  const bool mayBeNull = name == "clearSystemNotifications" || name == "setupSkip";
  const auto body = isNull ? data::JsonReader("{}") : value.asObject();
  const UiRequest request{source, name, body};
  YUL_LOG(5) << *this << ": Received from=" << source << ": " << Summary(request);
  if (isNull && !mayBeNull) static_cast<void>(value.asObject());  // throws

  const bool isRestricted = core_.profile.isWhitelabel();
  if (isRestricted && isRestrictedMessage(name)) {
    YUL_LOG(4) << *this << ": Ignoring unsupported message";
  } else if (isRestricted && name.starts_with("requestList") &&
             isRestrictedList(body.get("type").asString())) {
    YUL_LOG(4) << *this << ": Ignoring unsupported list type";
  } else if (!prv_handle(request) && !core_.channels.handleUiMessage(request)) {
    YUL_LOG(4) << *this << ": Ignoring unknown message: " << Summary(request);
  }
}

}  // namespace kmx::core
