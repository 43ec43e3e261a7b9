#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "groups/core/ui/global.h"
#include "groups/forward.h"

namespace kgx::core {

// The engine's limits, whether it is ready, and the summary of what is unread; in memory only.
class GlobalsManager {
 public:
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
  };
  struct Options {
    std::uint32_t maxGroups;
    std::uint32_t maxMembersPerGroup;
    bool ignoreServiceReady;
  };

  GlobalsManager(Neighbours neighbours, Options options);
  GlobalsManager(const GlobalsManager&) = delete;
  GlobalsManager& operator=(const GlobalsManager&) = delete;

  void initialize();
  void updateServiceReady();
  bool isServiceReady() const { return serviceReady_; }

  // Storing tells the user interface nothing; publishing stores, too.
  void setGlobal(const std::string& name, const std::string& key, data::Global::Value value);
  void publish(const std::string& name, const std::string& key, data::Global::Value value);
  const data::Global& refreshUnseenUpdates();  // reads it anew
  void publishUnseenUpdates();                 // likewise

  void getGlobals(std::vector<data::Global>& globals) const;
  void getGlobals(const std::vector<std::string>& names, std::vector<data::Global>& globals) const;

  const Options options;

 private:
  const Neighbours core_;
  std::map<std::string, data::Global> globals_;
  bool serviceReady_ = false;
};

}  // namespace kgx::core
