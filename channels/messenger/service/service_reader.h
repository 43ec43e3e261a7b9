#pragma once

#include <optional>
#include <string>
#include <vector>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/channel_data.h"
#include "channels/store/comment.h"
#include "channels/store/post.h"

namespace kmx::channels {

// What the answer to one's own post leaves out.
struct PostDefaults {
  std::optional<std::string> content = {}, title = {}, image = {};
};

// Reads what the channels service sends: in answers and pushes alike. Throws the JSON reader's
// errors, and the records' for ids that can't be.
class ServiceReader : public yul::Concern<ChannelMessenger> {
 public:
  using Object = yul::json::parser::Object;

  using Concern::Concern;

  // With the avatar and whether this user may not see the channel.
  void readChannel(const Object& object, data::ChannelData::Fields& fields);
  // Some members, as after a change; leaves the avatar alone.
  void readChannelChange(const Object& object, data::ChannelData::Fields& fields);

  data::ChannelPost::Fields readPost(const std::string& channelId, const Object& object,
                                     const PostDefaults& defaults = {});
  data::ChannelPost::Fields readPostChange(const Object& object);
  std::string readPostImages(const std::string& descriptor);  // as the records keep them

  data::ChannelComment::Fields readComment(const Object& object);
};

}  // namespace kmx::channels
