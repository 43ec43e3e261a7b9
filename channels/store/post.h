#pragma once

#include "channels/store/record.h"
#include "channels/store/sequence.h"

namespace kmx::channels::data {

// A post of a channel. The newest ones of each channel are stored; the database counts those among
// them that are new to the user.
struct ChannelPost {
  // The values of a new post, or what changes in a stored one.
  struct Fields {
    Fields() = default;
    Fields(std::string channelExternalId, std::string externalId, std::uint64_t timePosted);
    // Throws invalid_sequence and invalid_external_id.
    Fields(std::string channelExternalId, const std::string& sequence);
    void toJson(JsonWriter& element) const;  // what changes

    std::string channelExternalId = {};
    std::string externalId = {};
    std::uint64_t timePosted = 0;
    std::string sequence = {};
    Change<std::string> title = {};
    std::optional<std::string> content = {};
    Change<std::string> imageJson = {};  // an array
    std::optional<std::uint64_t> timeUpdated = {};
    std::optional<std::uint64_t> likeCount = {};
    std::optional<std::uint64_t> readCount = {};
    std::optional<std::uint64_t> commentCount = {};
    std::optional<std::uint64_t> activeConversationsCount = {};
    std::optional<bool> isNew = {};  // a new post is, unless told otherwise
    std::optional<bool> isRead = {};
    std::optional<bool> isLiked = {};
    std::optional<bool> isFlagged = {};
    Change<bool> flagIgnoredByOwner = {};
    Change<std::uint64_t> flagCount = {};
    std::optional<std::uint64_t> statsRefreshTimestamp = {};  // milliseconds since the epoch
  };
  using Removed = std::vector<kmxds::Emittable>;  // keys of elements that are gone

  explicit ChannelPost(const Fields& fields);  // not stored; throws invalid_external_id
  // Stores a post, in place of the one with its id, whose isNew it keeps. With a limit, the oldest
  // ones of the channel make room.
  ChannelPost(MasterDb& db, const Fields& fields, std::optional<std::uint32_t> maxCachedPosts,
              Removed& removed);
  ChannelPost(MasterDb& db, std::int64_t id);
  ChannelPost(MasterDb& db, const std::string& externalId);
  ChannelPost(MasterDb& db, const ChannelExternalUri& channel);  // its newest

  static bool update(MasterDb& db, const Fields& fields);  // the post with their external id
  static bool remove(MasterDb& db, const std::string& externalId);
  static bool removeForChannel(MasterDb& db, std::int64_t channelDataId);
  static bool exists(MasterDb& db, const std::string& externalId);
  static std::int64_t rowId(MasterDb& db, const std::string& externalId);
  static std::uint64_t newChannelUpdateCount(MasterDb& db);

  // At most `limit` posts of a channel, from a place on, which needs no post: the one there comes
  // first. The sequences at both ends go into the arguments, if given.
  static bool loadRange(MasterDb& db, const std::string& channelExternalId,
                        const std::optional<PostKey>& from, bool ascending, std::uint64_t limit,
                        std::vector<ChannelPost>& posts, kmxds::SendArgs* args = nullptr);
  // The newest of all channels whose updates are shown.
  static bool loadRecent(const ListRequest& request, std::vector<ChannelPost>& posts,
                         std::uint32_t limit);
  // The external id and sequence of each post of a channel.
  static bool loadSequences(MasterDb& db, const std::string& channelExternalId,
                            std::vector<std::pair<std::string, std::string>>& sequences);
  static std::optional<std::string> latestSequence(MasterDb& db,
                                                   const std::string& channelExternalId);

  // Removes all but the newest posts of a channel, and adds those that went.
  static bool enforceCacheLimit(MasterDb& db, std::int64_t channelDataId, std::uint32_t maxCount,
                                Removed& removed);
  static bool enforceCacheLimit(MasterDb& db, const std::string& channelExternalId,
                                std::uint32_t maxCount, Removed& removed);

  static bool setIsNewForChannel(MasterDb& db, const std::string& channelExternalId, bool isNew);
  // Of all channels; `changed` gets the posts that were new.
  static bool clearIsNewUpTo(MasterDb& db, const PostKey& last, std::vector<Fields>& changed);

  void toJson(JsonWriter& element) const;
  bool operator==(const ChannelPost&) const = default;

  std::int64_t id = 0;
  std::string sequence;
  std::optional<std::int64_t> channelDataId;
  std::string channelExternalId;
  std::string externalId;
  std::optional<std::string> title;
  std::string content;
  std::optional<std::string> imageJson;
  std::uint64_t timePosted = 0;  // as the service tells it, as the next
  std::uint64_t timeUpdated = 0;
  std::uint64_t likeCount = 0;
  std::uint64_t readCount = 0;
  std::uint64_t commentCount = 0;
  std::uint64_t activeConversationsCount = 0;
  bool isNew = true;
  bool isRead = false;
  bool isLiked = false;
  bool isFlagged = false;
  std::optional<bool> flagIgnoredByOwner;
  std::optional<std::uint64_t> flagCount;
  std::optional<std::uint64_t> statsRefreshTimestamp;

 private:
  ChannelPost() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const ChannelPost& post);

}  // namespace kmx::channels::data
