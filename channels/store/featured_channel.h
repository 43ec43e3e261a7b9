#pragma once

#include "channels/store/channel_data.h"

namespace kmx::channels::data {

// A channel that the service features in the user's country.
struct FeaturedChannel {
  struct PromotedType {
    YUL_IM_VALUES(std::int32_t, Art = 0, Entertainment = 1, Lifestyle = 2, Science = 3,
                  Technology = 4, Design = 5, News = 6, Funny = 7, Sports = 8, Food = 9);
  };

  static bool exists(MasterDb& db, const std::string& channelExternalId);
  // `removed` tells the channel if nothing else refers to it.
  static bool remove(MasterDb& db, const std::string& channelExternalId,
                     std::optional<ChannelExternalUri>& removed);
  // Those that the user doesn't read come first, then the others.
  static bool loadAll(MasterDb& db, std::vector<FeaturedChannel>& channels);
  // Takes a new list over, with what it tells of each channel. `removed` gets the channels that
  // nothing refers to any more.
  using List = std::vector<std::pair<FeaturedChannel, ChannelData::Fields>>;
  static bool replaceAll(MasterDb& db, const List& channels,
                         std::vector<ChannelExternalUri>& removed);
  void toJson(JsonWriter& element) const;

  ChannelExternalUri uri;
  std::optional<PromotedType::type> promotedType = {};
};

// Names the latest post of a featured channel.
struct FeaturedPost {
  FeaturedPost(const std::string& channelExternalId, std::string postExternalId,
               std::uint64_t timePosted);
  void toJson(JsonWriter& element) const;

  ChannelExternalUri channelUri;
  std::string postExternalId;
  std::uint64_t timePosted;
  std::string id;  // the post's sequence
};

// Names a channel that the user reads or owns.
struct LocalChannel {
  static bool loadAll(const ListRequest& request, std::vector<LocalChannel>& channels);
  void toJson(JsonWriter& element) const;

  ChannelUri uri;
};

}  // namespace kmx::channels::data
