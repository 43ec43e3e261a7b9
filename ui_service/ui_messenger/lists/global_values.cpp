#include "ui_service/ui_messenger/lists/global_values.h"

#include <unordered_map>

#include "channels/age/age_manager.h"
#include "channels/messenger/account/channel_globals.h"
#include "messaging/conversations/publisher.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/updaters/media_updater.h"
#include "messaging/users/user_manager.h"
#include "services/backup/backup_manager.h"
#include "services/goods/virtual_goods_manager.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/people/category.h"
#include "store/profile/event_flags.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"
#include "store/profile/status.h"
#include "transfer/file_transfer_manager.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/elements.h"
#include "ui_service/ui_messenger/restrictions.h"

namespace kmx::core {
namespace {

using namespace data;
using Flags = ProfileEventFlags;

// The global that is being read or changed.
struct Access {
  // These make its element.
  std::string with(const auto& value) const {
    return element([&](JsonWriter& out) { out.add("name", name).add("value", value); });
  }
  std::string withNumber(auto value) const {
    return element([&](JsonWriter& out) { out.add("name", name).addNumber("value", value); });
  }
  std::string withObject(const auto& record) const {
    return element([&](JsonWriter& out) {
      auto value = out.add("name", name).addObject("value");
      record.toJson(value);
    });
  }
  static std::string element(const std::function<void(JsonWriter&)>& write) {
    std::string text;
    {
      JsonWriter out(text);
      write(out);
    }
    return text;
  }

  void echo(const JsonReader& element) const {
    std::string text;
    element.write(text);
    core.ui.sendGlobal(name, text);
  }

  const UiMessenger& self;
  const UiMessenger::Neighbours& core;
  const std::string_view name;
};

struct Global {
  std::string (*read)(const Access&);  // the element; empty when there is none
  void (*change)(const Access&, const JsonReader& element) = nullptr;
};

// Whether there is something that the user hasn't seen. The interface lowers these.
template <Flags::Flag Flag>
constexpr Global eventFlag{
    [](const Access& global) { return global.with(Flags::get(global.core.db, Flag)); },
    [](const Access& global, const JsonReader& element) {
      Flags::set(global.core.db, Flag, element.get("value").asBool());
      global.self.globals->publish(global.name);  // the old value, if the new one wasn't stored
    }};

// Settings that are on or off.
template <const Globals::Setting<bool>& Setting, void (*onChange)(const Access&, bool) = nullptr>
constexpr Global toggle{
    [](const Access& global) { return global.with(Globals::get(global.core.db, Setting)); },
    [](const Access& global, const JsonReader& element) {
      const bool value = element.get("value").asBool();
      try {
        if (Globals::get(global.core.db, Setting) != value) {
          Globals::set(global.core.db, Setting, value);
          if constexpr (onChange != nullptr) onChange(global, value);
        }
        global.core.ui.sendGlobalFlag(global.name, value);
      } catch (const DbError& error) {
        YUL_LOG(2) << global.self << ": Failed to change " << global.name
                   << " global: " << error.what() << "; ignoring request";
      }
    }};

void onNowPlayingToggled(const Access& global, bool isOn) {
  const auto& core = global.core;
  if (isOn) return;
  core.media.stop();  // which knows of no song from before the start
  if (core.profile->nowPlayingMessage.empty()) return;
  core.hvxMessenger.profileBroadcast->sendMediaUpdate(std::nullopt);
}

// Settings that are a record.
template <class Record>
std::string readRecord(const Access& global) {
  return global.withObject(Record::load(global.core.db));
}

template <class Record>
void changeRecord(const Access& global, const JsonReader& element) try {
  Record::update(global.core.db, element.get("value").asObject());
  global.echo(element);
} catch (const DbError& error) {
  YUL_LOG(2) << global.self << ": Failed to process requestListChange for global " << global.name
             << ": " << error.what();
}

template <class Record>
constexpr Global record{readRecord<Record>, changeRecord<Record>};

std::string readRating(const Access& global) {
  return global.withObject(
      RateKmxNotification::load(global.core.db, global.self.options.ratingDelay));
}

void changeBackup(const Access& global, const JsonReader& element) {
  auto& core = global.core;
  const auto oldFile = DataBackup::load(core.db).path;
  changeRecord<DataBackup>(global, element);
  if (!oldFile.empty() && DataBackup::load(core.db).path.empty()) {
    try {
      core.backup.removeBackupFile(oldFile);
    } catch (const yul::os::system_error& error) {
      YUL_LOG(2) << global.self << ": Failed to remove the old backup file: " << error.what();
    }
    std::vector<data::RemovedUser> users;
    Conversation::removeAllHidden(core.db, users);  // they were only kept for backups
    core.users.publishRemoved(users);
    core.conversations.publisher->clearHasNewMessage();
  }
  core.backup.backup();
}

// The account and the profile.
template <void (Profile::*write)(JsonWriter&) const>
std::string readState(const Access& global) {
  return global.element([&](JsonWriter& out) { (global.core.profile.*write)(out); });
}

std::string readAuthTokenState(const Access& global) {
  const auto& state = global.core.authTokenState;
  return state ? global.with(state()) : "";
}

std::string readLocalPin(const Access& global) {
  const auto& pin = global.core.profile.pin();
  return global.with(pin == Pin() ? "" : pin.text());
}

std::string readLocalUri(const Access& global) { return global.with(UserUri(0).text()); }

std::string readCountry(const Access& global) {
  return global.with(global.core.profile.countryCode());
}

std::string readDateOfBirthState(const Access& global) {
  global.core.age.evaluateChannelsState();
  return global.with(nameOf(Globals::get(global.core.db, Globals::dateOfBirthValidationState)));
}

std::string readStatusId(const Access& global) {
  const auto& chosen = global.core.profile->statusId;
  const auto id = chosen ? *chosen : Status::loadDefault(global.core.db).id;
  return global.element([&](JsonWriter& out) {
    out.add("name", global.name).addObject("value").addNumber("id", id);
  });
}

void changeStatusId(const Access& global, const JsonReader& element) {
  const auto id = element.get("value").asObject().get("id").asInt64();
  if (global.core.profile->statusId == id) {
    YUL_LOG(4) << global.self << ": Ignoring global " << global.name << " request; statusId=" << id
               << " is already in use by the profile";
  } else if (!global.self.profile->setProfileStatusMessageId(id)) {
    YUL_LOG(2) << global.self << ": Failed to change the profile status to statusId=" << id;
  }
}

// The rest.
std::string readMaxTransfers(const Access& global) {
  return global.withNumber(global.core.transfers.options.maxConcurrentTransfers);
}

std::string readAvatarDirectory(const Access& global) {
  return global.with(global.core.db.config().avatarDirectory);
}

std::string readDefaultCategory(const Access& global) {
  return global.withNumber(Category::loadDefault(global.core.db).id);
}

std::string readCallEventCounter(const Access& global) {
  return global.withNumber(Globals::get(global.core.db, Globals::callEventCounter));
}

std::string readStickerState(const Access& global) {
  return global.element([&](JsonWriter& out) { global.core.profile.stickerState().toJson(out); });
}

std::string readGoodsParameters(const Access& global) {
  std::string element;
  global.core.goods.writeContentParametersJson(element);
  return element;
}

void changeGoodsParameters(const Access& global, const JsonReader& element) {
  if (global.core.goods.setContentParameters(element.get("value").asString())) global.echo(element);
}

const std::unordered_map<std::string_view, Global> globals = {
    // The account and the profile.
    {"qaidState", {readState<&Profile::writeQaidStateJson>}},
    {"setupState", {readState<&Profile::writeSetupStateJson>}},
    {"channelsState", {readState<&Profile::writeChannelsStateJson>}},
    {"authTokenState", {readAuthTokenState}},
    {"localPin", {readLocalPin}},
    {"localUri", {readLocalUri}},
    {"currentCountryCode", {readCountry}},
    {"dateOfBirthValidationState", {readDateOfBirthState}},
    {"statusMessageId", {readStatusId, changeStatusId}},
    {"policies", {readRecord<Policies>}},

    // Settings.
    {"nowPlayingMessageEnabled", toggle<Globals::sendMusicUpdates, onNowPlayingToggled>},
    {"receiveMusicUpdates", toggle<Globals::receiveMusicUpdates>},
    {"autoLargePictures", toggle<Globals::autoLargePictures>},
    {"pingNotificationSetting", record<PingNotificationSetting>},
    {"dataBackup", {readRecord<DataBackup>, changeBackup}},
    {"maxFileTransfers", {readMaxTransfers}},
    {"avatarBaseDirectory", {readAvatarDirectory}},
    {"defaultCategory", {readDefaultCategory}},

    // What the user has yet to see.
    {"hasNewInvite", eventFlag<Flags::Invite>},
    {"hasNewMessage", eventFlag<Flags::Message>},
    {"hasNewSystemMessage", eventFlag<Flags::SystemMessage>},
    {"hasNewUpdate", eventFlag<Flags::Update>},
    {"hasNewShopFront", eventFlag<Flags::ShopFront>},
    {"hasNewFeedNotification", eventFlag<Flags::FeedNotification>},
    {"callEventCounter", {readCallEventCounter}},
    {"upgradeNotification", record<UpgradeNotification>},
    {"rateKmxNotification", {readRating, changeRecord<RateKmxNotification>}},
    {"protectionChanged", record<ProtectionChanged>},

    // Stickers and other goods.
    {"stickerState", {readStickerState}},
    {"revalidateStickers", toggle<Globals::revalidateStickers>},
    {"virtualGoodsContentParameters", {readGoodsParameters, changeGoodsParameters}},
};

}  // namespace

void GlobalValues::answer(const ListRequest& request, const JsonArray& elements) {
  std::vector<std::string> answers;
  for (const auto& asked : elements) {
    const auto name = asked.asObject().get("name").asString();
    std::string element;
    if (core_.profile.isWhitelabel() && isRestrictedGlobal(name)) {
      YUL_LOG(4) << owner_ << ": Ignoring unsupported global " << name;
    } else if (const auto own = globals.find(name); own != globals.end()) {
      try {
        element = own->second.read({owner_, core_, name});
      } catch (const DbError& error) {
        YUL_LOG(2) << owner_ << ": Unable to lookup " << name << " global: " << error.what()
                   << "; ignoring request";
      }
    } else if (!core_.channels.globals->handleGlobalRequest(name, element)) {
      YUL_LOG(4) << owner_ << ": Ignoring request for unknown global \"" << name << '"';
      continue;
    }
    if (!element.empty()) answers.push_back(std::move(element));
  }
  sendList(core_.ui, ListMessage::listElements, list::global, answers,
           {.destination = request.source, .cookie = request.cookie});
}

void GlobalValues::change(const UiRequest& request, const JsonArray& elements) {
  for (const auto& node : elements) {
    const auto element = node.asObject();
    const auto name = element.get("name").asString();
    if (const auto own = globals.find(name); own != globals.end() && own->second.change) {
      own->second.change({owner_, core_, name}, element);
    } else if (!core_.channels.globals->handleGlobalChange(request, name, element)) {
      YUL_LOG(4) << owner_ << ": Ignoring change of global \"" << name << "\", which can't be set";
    }
  }
}

void GlobalValues::clearCallEventCounter() try {
  Globals::set(core_.db, Globals::callEventCounter, 0);
  publish("callEventCounter");
} catch (const DbError& error) {
  YUL_LOG(4) << owner_ << ": Can't update callEventCounter; ignored: " << error.what();
}

void GlobalValues::publish(std::string_view name) {
  const auto element = globals.at(name).read({owner_, core_, name});
  if (!element.empty()) core_.ui.sendGlobal(name, element);
}

}  // namespace kmx::core
