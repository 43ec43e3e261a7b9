#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// A group's picture: a stock icon, or a file of its own.
class GroupIcons : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  static constexpr std::uint16_t maxIconIndex = 14;
  static database::Record stockIconRecord(std::uint16_t index);  // for the members

  // An empty source takes the custom icon away.
  bool changeGroupCustomIcon(std::uint32_t groupId, const std::string& source, bool deleteSource);
  // What an admin has sent; no bytes: back to the stock icon.
  void processCustomAvatarChange(const data::Group& group, const std::string& bytes,
                                 const Pin& author);
  void deleteAllGroupAvatars();

  // For the other concerns.
  using Path = std::filesystem::path;
  // Scales the source into a file of the group's, and makes that its icon here. Empty: failed.
  Path makeCustomAvatar(const Path& source, std::uint32_t groupId, const std::string& name,
                        bool isProtected);
  // In place of the present one; an admin's is queued for the others. Whether one was made.
  bool replaceCustomIcon(const data::Group& group, sync::SyncQueue& queue, const Path& source,
                         bool deleteSource);
  void deleteCustomAvatars(std::uint32_t groupId, bool withFolder);

 private:
  Path prv_generateGroupCustomAvatarFilePath(std::uint32_t groupId) const;
  void prv_storeFileName(std::uint32_t groupId, const Path& file);
};

}  // namespace kgx::core
