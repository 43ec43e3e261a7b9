#pragma once

#include <cstdint>
#include <string>

#include "groups/core/messages/group_message.h"

namespace kgx::data {

// Shows a picture of the group's gallery in a chat; both have the same time.
class GroupGalleryPhotoMessage : public GroupContextMessage {
 public:
  GroupGalleryPhotoMessage(Common common, std::uint32_t groupId, std::string caption)
      : GroupContextMessage(std::move(common)), groupId(groupId), caption(std::move(caption)) {}

  std::uint32_t getKind() const override { return MessageKind::GalleryPhoto; }

  std::uint32_t groupId;
  std::string caption;

 private:
  const std::string& getDisplayText() const override { return caption; }
  void writeContent(utils::DataBuffer& out) const override;
  void writeKindFields(JsonWriter& element) const override;
};

}  // namespace kgx::data
