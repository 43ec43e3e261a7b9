#pragma once

#include "channels/store/record.h"

// What readers have complained about, for a channel's owner. After a trim there are at most 5 of
// each kind for a channel, those that were flagged last. Ids are sequences; malformed ones throw
// invalid_sequence, but for remove, which answers false.
namespace kmx::channels::data {

struct FlaggedChannelPost {
  FlaggedChannelPost(ChannelExternalUri channel, std::string id)  // not stored
      : channelUri(std::move(channel)), id(std::move(id)) {}
  FlaggedChannelPost(MasterDb& db, ChannelExternalUri channel, std::string id);  // the newest now

  static bool exists(MasterDb& db, const std::string& id);
  static bool remove(MasterDb& db, const std::string& id);  // true also when there is none
  static bool removeAll(MasterDb& db, const std::string& channelExternalId);
  static void trim(MasterDb& db, const std::string& channelExternalId,
                   std::vector<kmxds::Emittable>& removed);
  static bool loadAll(MasterDb& db, const std::string& channelExternalId,
                      std::vector<FlaggedChannelPost>& posts);
  void toJson(JsonWriter& element) const;
  bool operator==(const FlaggedChannelPost&) const = default;

  ChannelExternalUri channelUri;
  std::string id;
};

}  // namespace kmx::channels::data

namespace kmx::data {

struct FlaggedChannelComment {
  using Uri = protocol::ChannelExternalUri;

  FlaggedChannelComment(Uri channel, std::string postId, std::string id)  // not stored
      : channelUri(std::move(channel)), postId(std::move(postId)), id(std::move(id)) {}
  FlaggedChannelComment(MasterDb& db, Uri channel, std::string postId, std::string id);

  // As those of posts.
  static bool exists(MasterDb& db, const std::string& id);
  static bool remove(MasterDb& db, const std::string& id);
  static bool removeAll(MasterDb& db, const std::string& channelExternalId);
  static void trim(MasterDb& db, const std::string& channelExternalId,
                   std::vector<kmxds::Emittable>& removed);
  static bool loadAll(MasterDb& db, const std::string& channelExternalId,
                      std::vector<FlaggedChannelComment>& comments);
  void toJson(JsonWriter& element) const;

  Uri channelUri;
  std::string postId;
  std::string id;
};

}  // namespace kmx::data
