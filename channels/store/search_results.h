#pragma once

#include "channels/store/record.h"

// Elements of search results; nothing of them is stored. Their ids are their places in the result.
namespace kmx::channels::data {

struct SearchedChannel {
  SearchedChannel(std::uint64_t position, ChannelExternalUri channel);
  void toJson(JsonWriter& element) const;

  std::string id;
  ChannelExternalUri uri;
};

struct SearchedChannelSubscriber {
  SearchedChannelSubscriber(std::uint64_t position, protocol::AnyUserUri user,
                            std::string displayName, std::optional<std::string> avatars);
  void toJson(JsonWriter& element) const;

  std::string id;
  protocol::AnyUserUri userUri;
  std::string displayName;
  std::optional<std::string> avatars;  // JSON
};

}  // namespace kmx::channels::data
