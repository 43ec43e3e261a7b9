#include "groups/core/ui/globals_manager.h"

#include "groups/common/profile.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

GlobalsManager::GlobalsManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void GlobalsManager::initialize() {
  setGlobal("maxGroupMembersPerGroup", "memberCount", options.maxMembersPerGroup);
  setGlobal("maxGroupsAllowed", "groupCount", options.maxGroups);
  setGlobal("maxPictureShareSize", "sizeInKiloBytes", 20480u);
  setGlobal("selfUri", "uri", core_.profile.uri.text());
  updateServiceReady();
  setGlobal("restore", "pending", !serviceReady_);
  refreshUnseenUpdates();
}

void GlobalsManager::updateServiceReady() {
  serviceReady_ = options.ignoreServiceReady || core_.profile.isReady();
  setGlobal("serviceReady", "uri", serviceReady_);
}

void GlobalsManager::setGlobal(const std::string& name, const std::string& key,
                               data::Global::Value value) {
  globals_[name] = {name, {{key, std::move(value)}}};
}

void GlobalsManager::publish(const std::string& name, const std::string& key,
                             data::Global::Value value) {
  setGlobal(name, key, std::move(value));
  core_.ui.sendList(ListKind::listChange, globals_[name]);
}

void GlobalsManager::publishUnseenUpdates() {
  core_.ui.sendList(ListKind::listChange, refreshUnseenUpdates());
}

const data::Global& GlobalsManager::refreshUnseenUpdates() {
  auto& db = core_.db;
  return globals_["unseenUpdates"] = {
             "unseenUpdates",
             {{"groups", db.hasGlobalSplat(unread::groups)},
              {"chats", db.hasGlobalSplat(unread::chats)},
              {"pictures", db.hasGlobalSplat(unread::pictures)},
              {"lists", db.hasGlobalSplat(unread::lists)},
              {"events", db.hasGlobalSplat(unread::events)},
              {"invites", db.hasGlobalSplat(unread::invites)},
              {"inviteCount", db.getUnreadInviteCount()},
              {"updates", static_cast<std::uint32_t>(db.getGlobalSplatCount(unread::updates))}}};
}

void GlobalsManager::getGlobals(std::vector<data::Global>& globals) const {
  for (const auto& [name, global] : globals_) globals.push_back(global);
}

void GlobalsManager::getGlobals(const std::vector<std::string>& names,
                                std::vector<data::Global>& globals) const {
  for (const auto& name : names) {
    if (const auto found = globals_.find(name); found != globals_.end()) {
      globals.push_back(found->second);
    } else {
      YUL_LOG(3) << "KGX::core::GlobalsManager::getGlobals could not find " << name
                 << " in the globals list";
    }
  }
}

}  // namespace kgx::core
