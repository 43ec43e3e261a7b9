#pragma once

#include <optional>

#include "channels/messenger/channel_messenger.h"
#include "channels/store/channel_data.h"
#include "channels/store/comment.h"
#include "channels/store/owner_profile.h"
#include "channels/store/post.h"
#include "runtime/json/errors.h"

namespace kmx::channels {

// What the answer to one's own post leaves out.
struct PostText {
  std::optional<std::string> content = {}, title = {}, image = {};
};

// An id that the records would refuse.
struct unusable_id : yul::json::parser::exception {
  explicit unusable_id(const std::string& id)
      : std::runtime_error(data::invalid_external_id(id).what()) {}
};

// Reads what the channels service sends: in answers and pushes alike. Stores nothing. Throws the
// JSON reader's errors.
class ServiceReader : public yul::Concern<ChannelMessenger> {
 public:
  using Object = yul::json::parser::Object;

  using Concern::Concern;

  // The fields must have the channel's external id; they keep what was read before an error.
  void readChannelFields(const Object& object, data::ChannelData::Fields& fields) const;
  data::ChannelData::Fields readChannelFields(const Object& object,
                                              const std::string& channelId) const;
  // Without the avatar. What a partial object lacks stays as it is.
  void readChannelJson(const Object& object, bool isPartial,
                       data::ChannelData::Fields& fields) const;
  static data::ChannelOwnerProfile readOwnerProfileJson(const Object& object);

  static data::ChannelPost::Fields readPost(const std::string& channelId, const Object& object,
                                            const PostText& defaults = {});
  static data::ChannelPost::Fields readPostUpdate(const Object& object);  // what it has
  static void readPostText(const Object& object, const PostText& defaults,
                           data::ChannelPost::Fields& post);

  data::ChannelComment::Fields parseComment(const Object& object) const;
  // A user that is known here, else by the number.
  protocol::AnyUserUri commenterUri(std::int64_t registrationId) const;
};

}  // namespace kmx::channels
