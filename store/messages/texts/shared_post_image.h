#pragma once

#include "store/record.h"

namespace kmx::data {

// The image of a channel's post that was shared in a chat. It stays as long as the message's
// context does, whatever becomes of the channel.
struct SharedChannelPostImage {
  // Writes the file, also in place of a former one.
  static SharedChannelPostImage create(MasterDb& db, const std::string& url,
                                       std::int64_t textMessageContextId, const std::string& image);
  SharedChannelPostImage(MasterDb& db, std::string url, std::int64_t textMessageContextId);
  // One that isn't available here.
  SharedChannelPostImage(std::string url, std::int64_t textMessageContextId)
      : url(std::move(url)), textMessageContextId(textMessageContextId) {}
  SharedChannelPostImage(const ListRequest& request, const JsonReader& element);  // "imageId"

  static bool removeAll(MasterDb& db, std::int64_t textMessageContextId);
  static bool removeUnreferenced(MasterDb& db);  // those without a context
  void toJson(JsonWriter& element) const;

  std::string url;
  std::int64_t textMessageContextId;
  std::optional<std::string> path;
};

}  // namespace kmx::data
