#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/forward.h"
#include "groups/storage/records/group_update_item.h"
#include "groups/storage/records/shared_database.h"

namespace kgx::core {

// Each group's list of what happened in it. The entries never leave the device.
class GroupUpdateManager {
 public:
  using Updates = std::vector<data::GroupUpdateItem>;
  static constexpr char allGroups[] = "0";  // the id of the list that has all entries

  struct Neighbours {
    database::DatabaseManager& db;
    ResponseManager& ui;
    ContactManager& contacts;
    NotificationManager& notifications;
  };

  explicit GroupUpdateManager(Neighbours neighbours);
  GroupUpdateManager(const GroupUpdateManager&) = delete;
  GroupUpdateManager& operator=(const GroupUpdateManager&) = delete;

  // Stores and shows an entry, unless it is from before the user joined. Its key, its name resolver
  // and that it is unread are filled in here.
  void sendUpdate(data::GroupUpdateItem item);

  std::optional<data::GroupUpdateItem> getUpdate(std::uint32_t groupId,
                                                 const std::string& updateId);
  // The newest, 50 unless the range has a limit; group 0: of all groups.
  bool getUpdates(std::uint32_t groupId, Updates& items,
                  database::SharedDatabase::Range range = {});
  bool getUpdates(std::uint32_t groupId, const std::vector<std::string>& updateIds, Updates& items);
  // Marks as read: one, those of a group, or all.
  bool clearSplatUpdates(const std::optional<std::string>& groupUri,
                         const std::optional<std::string>& updateId = {});

 private:
  std::string prv_createUpdateKey(std::uint32_t groupId) const;
  void prv_announce(const data::GroupUpdateItem& item);
  void prv_cleanUpdates(std::uint32_t groupId);
  bool prv_setUpdateDisplayNames(Updates& items);
  data::GroupUpdateItem::NameResolver prv_nameResolver() const;

  const Neighbours core_;
};

}  // namespace kgx::core
