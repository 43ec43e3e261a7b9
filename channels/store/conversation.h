#pragma once

#include "channels/store/record.h"

namespace kmx::channels::data {

// A conversation that the user takes part in: the comments on a post, or the answers to one of
// them. Its id is that of their list (ChannelComment::makeListId).
struct ChannelConversation {
  struct Changes {
    void toJson(JsonWriter& element) const;

    std::string id = {};
    std::optional<std::string> latestMessageId = {};
    std::optional<bool> hasNewMessage = {};
    std::optional<bool> isEnabled = {};
  };

  // Stores one, enabled and with a new message. Throws when there are as many as may be, even if it
  // would take another's place.
  ChannelConversation(MasterDb& db, const std::string& id, const std::string& latestMessageId,
                      const ChannelExternalUri& channel, std::uint32_t maxConversations,
                      const std::optional<std::string>& postId = std::nullopt,
                      const std::optional<std::string>& commentId = std::nullopt);

  static bool exists(MasterDb& db, const std::string& id);
  static bool isEnabledById(MasterDb& db, const std::string& id);
  static void checkLimit(MasterDb& db, std::uint32_t max);  // throws when it is reached

  static bool update(MasterDb& db, const Changes& changes);  // true when there is such a one
  // Disable those below a post, or below one comment; both answer whether there are any, and list
  // also those that were disabled before. The first goes by sequences, the second by external ids.
  static bool disableByPost(MasterDb& db, const std::string& postId,
                            const std::optional<std::string>& commentId,
                            std::vector<Changes>& changes);
  static bool disableByThread(MasterDb& db, const std::string& channelExternalId,
                              const std::string& postExternalId,
                              const std::optional<std::string>& commentExternalId,
                              std::vector<Changes>& changes);

  // With the stored answers; true also when there is none.
  static bool remove(MasterDb& db, const std::string& id);
  static bool removeByChannel(MasterDb& db, const ChannelExternalUri& channel,
                              std::vector<kmxds::Emittable>& removed);

  static bool loadAll(MasterDb& db, std::vector<ChannelConversation>& conversations);
  static bool loadAll(const ListRequest& request, std::vector<ChannelConversation>& conversations) {
    return loadAll(request.db, conversations);
  }
  void toJson(JsonWriter& element) const;

  std::string id;
  ChannelExternalUri channel;
  bool isEnabled = true;
  bool hasNewMessage = true;
  std::string latestMessageId;           // a comment's sequence
  std::optional<std::string> postId;     // a sequence
  std::optional<std::string> commentId;  // a sequence

 private:
  ChannelConversation() = default;
  void prv_read(db::Query& row);
};

}  // namespace kmx::channels::data
