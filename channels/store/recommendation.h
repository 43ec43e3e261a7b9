#pragma once

#include "channels/store/record.h"

namespace kmx::channels::data {

// A channel that the service recommends to the user.
struct ChannelRecommendation {
  // Stores it as the newest. Of all others the `max` newest stay, and that of the channel `keepId`;
  // `removed` gets the channels that nothing refers to any more.
  ChannelRecommendation(MasterDb& db, const std::string& channelExternalId, std::uint32_t max,
                        std::vector<ChannelExternalUri>& removed, const std::string& keepId);
  ChannelRecommendation(MasterDb& db, const std::string& channelExternalId);

  static bool exists(MasterDb& db, const std::string& channelExternalId);
  static bool trim(MasterDb& db, std::uint32_t max, std::vector<ChannelExternalUri>& removed,
                   const std::string& keepId);
  // `removed` tells the channel if nothing else refers to it.
  static bool remove(MasterDb& db, const std::string& channelExternalId,
                     std::optional<ChannelExternalUri>& removed);
  static bool loadAll(const ListRequest& request,
                      std::vector<ChannelRecommendation>& recommendations,
                      const std::optional<std::string>& skipId = std::nullopt);
  void toJson(JsonWriter& element) const;

  std::string channelExternalId;
  std::uint64_t timestamp = 0;  // in seconds
  std::int64_t id = 0;
  ChannelExternalUri uri;

 private:
  ChannelRecommendation() = default;
};

// One of the user's latest searches for channels.
struct ChannelSearchQuery {
  // Stores "searchId" and "query"; the newest 50 stay. Throws yul::json::parser::exception, and
  // db_error for one that is stored already.
  ChannelSearchQuery(const ListRequest& request, const JsonReader& element);
  ChannelSearchQuery(MasterDb& db, const std::string& searchId);
  static bool loadAll(const ListRequest& request, std::vector<ChannelSearchQuery>& queries);
  void toJson(JsonWriter& element) const;

  std::string searchId;
  std::string query;

 private:
  ChannelSearchQuery() = default;
};

}  // namespace kmx::channels::data
