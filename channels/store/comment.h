#pragma once

#include "channels/store/record.h"
#include "channels/store/sequence.h"

namespace kmx::channels::data {

// A comment on a post, or an answer to one. Only answers are stored, the newest of each comment.
struct ChannelComment {
  struct Fields {
    Fields() = default;
    // An answer has both parent values. Throws invalid_external_id.
    Fields(ChannelExternalUri channel, std::string externalId, std::uint64_t timePosted,
           std::optional<std::string> parentExternalId = std::nullopt,
           std::optional<std::uint64_t> parentTimePosted = std::nullopt);
    // Throws invalid_sequence, too.
    explicit Fields(const std::string& sequence);

    void toJson(JsonWriter& element) const;
    void flaggedToJson(JsonWriter& element) const;  // only whether it is flagged

    ChannelExternalUri channel;
    std::string postExternalId;
    std::string externalId;
    std::uint64_t timePosted = 0;
    std::uint64_t timeUpdated = 0;
    std::string sequence;
    std::optional<std::string> parentExternalId;
    std::optional<std::uint64_t> parentTimePosted;
    std::optional<std::string> parentSequence;
    std::string content;
    std::optional<std::string> displayName;
    std::optional<protocol::AnyUserUri> userUri;
    std::optional<std::string> avatarJson;
    bool byOwner = false;
    bool isFlagged = false;
    std::optional<bool> flagIgnoredByOwner;
    std::optional<std::uint64_t> flagCount;
    std::uint64_t commentCount = 0;
    std::optional<std::uint64_t> activeCommentersCount;
    std::optional<bool> commenterBlocked;

   private:
    friend struct ChannelComment;
    void prv_makeSequences();
  };

  // Stores an answer, in place of the one with its id. With a limit, the oldest ones to the same
  // comment make room. Throws invalid_nested_comment for any other comment.
  ChannelComment(MasterDb& db, const Fields& fields,
                 std::optional<std::uint32_t> maxNested = std::nullopt);

  // Answers to a comment of a post.
  static void removeNested(MasterDb& db, const std::string& channelExternalId,
                           const std::string& postExternalId, const std::string& parentExternalId);
  static bool trimNested(MasterDb& db, std::int64_t channelDataId,
                         const std::string& postExternalId, const std::string& parentExternalId,
                         std::uint32_t maxCount);  // keeps the newest
  // As ChannelPost::loadRange.
  static bool loadPage(MasterDb& db, const std::string& channelExternalId,
                       const std::string& postExternalId, const std::string& parentExternalId,
                       const std::optional<PostKey>& from, bool ascending, std::uint64_t limit,
                       std::vector<ChannelComment>& comments, kmxds::SendArgs* args = nullptr);

  // The id of a list of comments: of those on a post, or of the answers to one of them.
  static std::string makeListId(const std::string& channelExternalId,
                                const std::string& postExternalId,
                                const std::optional<std::string>& commentExternalId = std::nullopt);
  static bool parseListId(const std::string& listId, std::string& channelExternalId,
                          std::string& postExternalId,
                          std::optional<std::string>& commentExternalId);

  void toJson(JsonWriter& element) const { fields.toJson(element); }
  // The same with "postId" and "channelUri".
  static void toJsonWithPost(const std::string& postId, const Fields& fields, JsonWriter& element);

  std::optional<std::int64_t> channelDataId;
  Fields fields;

 private:
  ChannelComment() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const ChannelComment& comment);

}  // namespace kmx::channels::data
