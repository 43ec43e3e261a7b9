#pragma once

#include "store/record.h"

namespace kmx::data {

// An entry of the feed of changes to profiles: a contact's, or the user's own. The newest 100 stay.
// One with a feed id can be liked: a contact's by the user, the user's by contacts.
struct RecentUpdate {
  struct Type {
    YUL_IM_VALUES(std::int32_t, NewContact = 0, DisplayName = 1, PersonalMessage = 2,
                  NowPlayingMessage = 3, Avatar = 4, Protected = 5);
  };
  struct ProtectedState {
    YUL_IM_VALUES(std::int32_t, AllowedEnabled = 0, AllowedDisabled = 1, PreferredEnabled = 2,
                  PreferredDisabled = 3, ArchivingEnabled = 4, ArchivingDisabled = 5);
  };
  struct Likeable {
    YUL_IM_VALUES(std::int32_t, No = 0, Local = 1, Remote = 2);
  };

  struct New {
    std::optional<std::int64_t> contactId = {};  // empty: the user's own
    Type::type type;
    std::optional<std::string> oldData = {};
    std::optional<std::string> newData = {};
    std::optional<ProtectedState::type> protectedState = {};
    std::optional<std::int64_t> pcid = {};  // of the application that made the change
    std::optional<std::string> feedId = {};
    std::int64_t timestamp = now();
  };

  // Who likes an entry, or no longer does: the user when isLiked is set, contacts otherwise.
  struct LikeChange {
    void toJson(JsonWriter& element) const;

    std::int64_t recentUpdateId = 0;
    std::string feedId = {};
    std::int64_t userId = 0;  // who is liked, or likes
    std::optional<bool> isLiked = {};
    std::optional<std::uint64_t> likeCount = {};
  };

  RecentUpdate(MasterDb& db, const New& fields);  // a new one
  RecentUpdate(const ListRequest& request, const JsonReader& element);
  static RecentUpdate loadById(MasterDb& db, std::int64_t id);
  static bool loadAll(MasterDb& db, std::vector<RecentUpdate>& updates,
                      std::optional<std::int64_t> contactId = std::nullopt);
  static bool loadAll(const ListRequest& request, std::vector<RecentUpdate>& updates) {
    return loadAll(request.db, updates);
  }
  // The user's own newest entry with the text; throws not_found.
  static std::string findFeedId(MasterDb& db, Type::type type, const std::string& data);
  static std::uint64_t newUpdateCount(MasterDb& db);

  static bool markReadUpTo(MasterDb& db, std::int64_t id, std::vector<std::int64_t>& marked);
  static bool removeUpTo(MasterDb& db, std::int64_t id);
  // Of one user and type, or all of them; without allowPcid only what no application made. The ids
  // are appended.
  static void removeMatching(MasterDb& db, const std::optional<UserUri>& user,
                             std::optional<Type::type> type, bool allowPcid,
                             std::optional<std::int64_t> pcid, std::vector<std::int64_t>& removed);

  // The user likes a contact's entry. Throws not_found unless that changes something.
  static LikeChange likeOutgoing(MasterDb& db, std::int64_t id, bool isLiked);
  // A contact likes an entry of the user's.
  static LikeChange likeIncoming(MasterDb& db, const std::string& feedId, std::int64_t userId,
                                 bool liked, std::int64_t timestamp);

  Likeable::type likeable() const;
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::optional<std::int64_t> contactId;
  UserUri userUri;
  Type::type type = Type::NewContact;
  std::optional<std::string> oldData;
  std::optional<std::string> newData;
  std::optional<ProtectedState::type> protectedState;
  std::optional<std::int64_t> pcid;
  std::optional<std::string> feedId;
  bool isRead = false;
  std::optional<bool> isLiked;
  std::int64_t timestamp = 0;
  std::optional<std::uint64_t> likeCount;

 private:
  RecentUpdate() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const RecentUpdate& update);

}  // namespace kmx::data
