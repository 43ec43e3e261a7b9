#pragma once

#include "channels/store/comment.h"

namespace kmx::channels::data {

// Tells the user of events in a channel, and how many there were. The database counts those that he
// hasn't read.
struct ChannelNotification {
  struct Type {
    YUL_IM_VALUES(std::int32_t, FavoriteChannelPost = 1, CommentOnPost = 2, CommentOnComments = 3);
  };

  struct Changes {
    // The latest event is a comment on the post, or an answer to one.
    void setComment(std::string postSequenceId, ChannelComment::Fields comment);
    void toJson(JsonWriter& element) const;

    std::int64_t id = 0;
    std::optional<std::string> triggerPostSequenceId = {};
    std::optional<std::string> triggerCommentSequenceId = {};
    std::optional<std::uint32_t> count = {};
    std::optional<bool> read = {};
    std::optional<std::uint64_t> lastModifiedTime = {};
    std::optional<ChannelComment::Fields> comment = {};
    std::string postSequenceId = {};  // of the comment's post
  };

  // New ones: count 1 and not read, modified at the given time (in milliseconds) or now. There are
  // at most maxCount of each type; the oldest make room.
  ChannelNotification(MasterDb& db, const std::string& channelExternalId,
                      const std::string& postSequenceId, std::uint32_t maxCount,
                      std::optional<std::uint64_t> timestamp = std::nullopt);  // of a favourite
  // Of a comment on the post or, as the comment says, of an answer to one.
  ChannelNotification(MasterDb& db, const std::string& channelExternalId,
                      const std::string& postSequenceId, const ChannelComment::Fields& comment,
                      std::uint32_t maxCount,
                      std::optional<std::uint64_t> timestamp = std::nullopt);

  // The first that matches; no target matches all.
  ChannelNotification(MasterDb& db, Type::type type, const std::string& channelExternalId,
                      const std::optional<std::string>& targetPost = std::nullopt,
                      const std::optional<std::string>& targetComment = std::nullopt);
  ChannelNotification(const ListRequest& request, const JsonReader& element);  // "id"
  ChannelNotification(MasterDb& db, std::int64_t id);

  static bool exists(MasterDb& db, std::int64_t id);
  static bool update(MasterDb& db, const Changes& changes);
  // Those up to a time, in milliseconds.
  static bool markReadUpTo(MasterDb& db, std::uint64_t time, std::vector<Changes>& changes);
  static bool trimType(MasterDb& db, Type::type type, std::uint32_t maxCount);

  static bool remove(MasterDb& db, std::int64_t id);  // true also when there is none
  // Of the types given, or of all, and of the targets given, or of all.
  static bool findIds(MasterDb& db, std::vector<kmxds::Emittable>& ids,
                      const std::string& channelExternalId, const std::vector<Type::type>& types,
                      const std::optional<std::string>& targetPost = std::nullopt,
                      const std::optional<std::string>& targetComment = std::nullopt);
  static bool removeMatching(MasterDb& db, std::vector<kmxds::Emittable>& ids,
                             const std::string& channelExternalId,
                             const std::vector<Type::type>& types,
                             const std::optional<std::string>& targetPost = std::nullopt,
                             const std::optional<std::string>& targetComment = std::nullopt);

  static bool loadAll(const ListRequest& request, std::vector<ChannelNotification>& notifications);
  void toJson(JsonWriter& element) const;

  std::string channelExternalId;
  Type::type type = Type::FavoriteChannelPost;
  std::optional<std::string> targetPostSequenceId;  // what it is about
  std::optional<std::string> targetCommentSequenceId;
  std::optional<std::string> triggerPostSequenceId;  // the latest event
  std::optional<std::string> triggerCommentSequenceId;
  std::uint32_t count = 1;
  bool read = false;
  std::uint64_t lastModifiedTime = 0;
  std::int64_t id = 0;
  bool isTrimmed = false;  // a new one that was the oldest of too many, and is gone again

 private:
  ChannelNotification() = default;
  void prv_insert(MasterDb& db);
  void prv_trim(MasterDb& db, std::uint32_t maxCount);
  void prv_read(db::Query& row);
};

// The comment that a notification tells of.
struct ChannelNotificationComment {
  // Stores it, in place of the notification's former one.
  ChannelNotificationComment(MasterDb& db, std::int64_t notificationId, std::string postSequenceId,
                             ChannelComment::Fields fields);
  // Completes the fields of a comment that some notification tells of.
  ChannelNotificationComment(MasterDb& db, const std::string& postSequenceId,
                             ChannelComment::Fields fields);

  std::int64_t notificationId = 0;
  std::string postSequenceId;
  ChannelComment::Fields fields;
};

}  // namespace kmx::channels::data
