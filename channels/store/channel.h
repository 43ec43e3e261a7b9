#pragma once

#include <memory>

#include "channels/store/channel_data.h"

namespace kmx::data {
class User;
}

namespace kmx::channels::data {

// A channel as the user sees it: what he has to do with it, and what the service tells about it.
// Only those that he reads or owns have a record of their own; all others are Remote.
class Channel {
 public:
  struct Status {
    YUL_IM_VALUES(std::int32_t, Created = 0, Pending = 1, Failed = 2, Remote = 3);
  };
  struct Error {  // the latest, of whatever was done with the channel
    YUL_IM_VALUES(std::int32_t, NetworkFailure = 0, ImageTooLarge = 1, ImageInvalidPath = 2,
                  AuthorizationFailure = 3);
  };

  struct Fields {
    std::optional<std::int64_t> id = {};
    std::optional<Status::type> status = {};
    std::optional<bool> isSubscriber = {};
    std::optional<bool> hasNewPost = {};
    std::optional<bool> isNewPushedChannel = {};
    std::optional<bool> isFavourite = {};
    std::optional<bool> hideUpdate = {};
    std::optional<bool> notificationsEnabled = {};
    Change<Error::type> error = {};
  };

  Channel(MasterDb& db, std::int64_t id);
  Channel(MasterDb& db, const std::string& externalId);
  // One that needn't be stored; throws invalid_remote_data without an external id.
  Channel(MasterDb& db, ChannelData data);
  // A new record, of the user's own channel or of one that he reads. Its data is the one with the
  // fields' id, or is made or changed as the data fields say. A channel that he reads gets a user,
  // with whom he can chat.
  Channel(MasterDb& db, bool isOwner, const Fields& fields,
          const std::optional<ChannelData::Fields>& dataFields,
          std::unique_ptr<kmx::data::User>* user = nullptr);

  static bool update(MasterDb& db, const Fields& fields);  // the record with the fields' id
  static void failAllPending(MasterDb& db);                // no creation outlives the process

  // What went with a channel.
  struct Removed {
    std::optional<kmx::data::UserUri> user = {};
    std::optional<ChannelInternalUri> channel = {};
    std::optional<ChannelExternalUri> data = {};  // unless it is still needed
  };
  static bool remove(MasterDb& db, std::int64_t id, Removed* removed = nullptr);
  static bool removeIfFailed(MasterDb& db, std::int64_t id, Removed* removed = nullptr);

  static bool loadAll(MasterDb& db, std::vector<Channel>& channels);
  static std::uint64_t count(MasterDb& db);
  static bool exists(MasterDb& db, const std::string& externalId);
  static bool exists(MasterDb& db, std::int64_t id);
  static std::int64_t getId(MasterDb& db, const std::string& externalId);
  static bool areNotificationsEnabled(MasterDb& db, const std::string& externalId);

  // These answer false when it can't be told.
  static bool isOwner(MasterDb& db, const std::string& externalId);
  static bool isOwner(MasterDb& db, std::int64_t id);
  static bool isSubscribed(MasterDb& db, const std::string& externalId);
  static bool isUpdateHidden(MasterDb& db, const std::string& externalId);

  // Whether the channel chats, and is open now. Throws for one without a record of its own.
  static bool canStartChat(MasterDb& db, std::int64_t id);
  bool canStartChat() const;

  bool isOwner() const { return ownerId == 0; }
  void toJson(JsonWriter& element) const;

  bool created = false;                   // by this construction
  std::optional<std::int64_t> channelId;  // as the data's; none for a Remote channel
  Status::type status = Status::Remote;
  std::optional<Error::type> error;
  std::optional<std::int64_t> ownerId;  // the user that stands for the channel, or 0: the local one
  bool isSubscriber = false;
  bool hasNewPost = false;
  bool isNewPushedChannel = false;
  bool isFavourite = false;
  bool hideUpdate = false;
  bool notificationsEnabled = false;
  bool commentOnPostNotificationsEnabled = false;
  ChannelData data;
  ChannelUri uri;

 private:
  void prv_load();
  void prv_read(db::Query& row);

  MasterDb* db_;
};

}  // namespace kmx::channels::data
