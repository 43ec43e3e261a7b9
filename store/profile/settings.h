#pragma once

#include <map>

#include "store/profile/states.h"
#include "store/sql.h"

// Settings and states: of most, the database holds one. Where update() takes a JsonReader, that is
// the "value" of a change that the user interface asks for; bad ones throw the JSON reader's
// errors.
namespace kmx::data {

// Single values: Globals::get(db, Globals::autoLargePictures).
struct Globals {
  template <class T>
  struct Setting {
    db::Sql column;
  };

  static constexpr Setting<SetupAccount::type> setupAccount{"SetupAccount"};
  static constexpr Setting<std::int64_t> setupCompleteTimestamp{"SetupCompleteTimestamp"};
  static constexpr Setting<bool> sendMusicUpdates{"SendMusicUpdates"};
  static constexpr Setting<bool> receiveMusicUpdates{"ReceiveMusicUpdates"};
  static constexpr Setting<bool> autoLargePictures{"AutoLargePictures"};
  static constexpr Setting<bool> revalidateStickers{"RevalidateStickers"};
  static constexpr Setting<std::uint64_t> callEventCounter{"CallEventCounter"};
  static constexpr Setting<DateOfBirthValidationState::type> dateOfBirthValidationState{
      "DateOfBirthValidationState"};

  template <class T>
  static T get(MasterDb& db, Setting<T> setting) {
    return static_cast<T>(prv_get(db, setting.column));
  }
  template <class T>
  static void set(MasterDb& db, Setting<T> setting, std::type_identity_t<T> value) {
    prv_set(db, setting.column, static_cast<std::int64_t>(value));
  }

 private:
  static std::int64_t prv_get(MasterDb& db, db::Sql column);
  static void prv_set(MasterDb& db, db::Sql column, std::int64_t value);
};

// The organisation that the local user belongs to.
struct OrgInfo {
  struct BusState {
    YUL_IM_VALUES(std::int32_t, Synced = 0, SetNeeded = 1, RemoveNeeded = 2);
  };
  struct Update {
    std::optional<std::string> orgId = {};
    std::optional<std::string> firstName = {};
    std::optional<std::string> lastName = {};
    std::optional<std::string> email = {};
    std::optional<bool> readOnly = {};
    std::optional<BusState::type> busState = {};
    std::optional<bool> activeSyncEnabled = {};
    std::optional<std::string> department = {};
    std::optional<std::string> title = {};

    void setFirstName(const std::string& name);  // 64 characters of it
    void setLastName(const std::string& name);
  };

  static OrgInfo load(MasterDb& db);
  // True when it was written. Names alone don't change a read-only record.
  static bool update(MasterDb& db, const Update& update);

  std::string orgId;  // empty: none
  std::string firstName;
  std::string lastName;
  std::string email;
  bool readOnly = false;
  BusState::type busState = BusState::Synced;
  bool activeSyncEnabled = false;
  std::string department;
  std::string title;
};

// The organisation's policies.
class Policies {
 public:
  static const std::string globalName;

  static Policies load(MasterDb& db);
  void set(MasterDb& db, const std::string& name, bool value);
  bool changed() const { return changed_; }  // since it was loaded
  const std::map<std::string, bool>& values() const { return values_; }
  void toJson(JsonWriter& value) const;

 private:
  std::map<std::string, bool> values_;
  bool changed_ = false;
};

class ProtectionInfo {
 public:
  explicit ProtectionInfo(MasterDb& db);
  bool enterpriseExisted() const { return enterpriseExisted_; }
  bool wipeOnDisable() const { return wipeOnDisable_; }
  void setEnterpriseExisted();
  void setWipeOnDisable(bool wipe);

 private:
  MasterDb& db_;
  bool enterpriseExisted_ = false;
  bool wipeOnDisable_ = false;
};

// Changes to chat protection that the user hasn't been told of.
struct ProtectionChanged {
  static ProtectionChanged load(MasterDb& db);
  static void update(MasterDb& db, std::optional<bool> allowed, std::optional<bool> preferred,
                     std::optional<bool> archiving);
  static void update(MasterDb& db, const JsonReader& value);
  void toJson(JsonWriter& value) const;

  bool allowed = false;
  bool preferred = false;
  bool archiving = false;
};

// How the handset signals a ping.
struct PingNotificationSetting {
  static const std::string globalName;

  static PingNotificationSetting load(MasterDb& db);
  static void update(MasterDb& db, const JsonReader& value);
  void toJson(JsonWriter& value) const;

  bool isEnabled = true;
  std::uint32_t count = 1;
  std::uint32_t duration = 250;
  bool isOverride = false;
};

// When to ask the user for a rating.
struct RateKmxNotification {
  static RateKmxNotification load(MasterDb& db, std::uint32_t delay);
  static void update(MasterDb& db, const JsonReader& value);
  void toJson(JsonWriter& value) const;

  bool enabled = true;
  std::int64_t nextDisplayTime = 0;
  std::uint32_t delay = 0;
};

// What the user is told of a newer version of the application.
struct UpgradeNotification {
  static UpgradeNotification load(MasterDb& db);
  static void store(MasterDb& db, bool show, bool force, std::uint32_t skips);
  static void update(MasterDb& db, const JsonReader& value);
  void toJson(JsonWriter& value) const;

  bool show = false;
  bool force = false;
  std::uint32_t maxSkipsAllowed = 0;
  std::uint32_t skipsRemaining = 0;
  std::int64_t lastSkipTime = 0;
};

// The check for one.
struct UpgradeRequest {
  static UpgradeRequest load(MasterDb& db);
  static bool update(MasterDb& db, std::optional<std::uint32_t> minCheckInterval,
                     std::optional<std::string> entityTag,
                     std::optional<std::int64_t> lastRequestTime);

  std::uint32_t minCheckInterval = 0;
  std::string entityTag;
  std::int64_t lastRequestTime = 0;
};

// The backup of chats.
struct DataBackup {
  struct Error {
    YUL_IM_VALUES(std::int32_t, AccessDenied = 0, DirectoryNotFound = 1, InsufficientDiskSpace = 2,
                  GeneralFailure = 3, PathMissing = 4);
  };
  struct Changes {
    std::optional<std::string> path = {};
    std::optional<std::uint32_t> period = {};
    std::optional<std::optional<Error::type>> error = {};
    std::optional<std::int64_t> last = {};
    std::optional<std::optional<std::int64_t>> restoredChats = {};

    void toJson(JsonWriter& element) const;  // the global element, whole
  };

  static DataBackup load(MasterDb& db);
  static void update(MasterDb& db, const Changes& changes);
  static void update(MasterDb& db, const JsonReader& value);
  void toJson(JsonWriter& value) const;

  std::string path;  // empty: backups are off
  std::uint32_t period = 0;
  std::optional<std::int64_t> last;
  std::optional<Error::type> error;
  std::optional<std::int64_t> restoredChats;  // so far; none while nothing is being restored
};

// What was downloaded last of stickers and other goods.
class VirtualGoodsUpdates {
 public:
  struct ContentType {
    YUL_IM_VALUES(std::int32_t, ShopFront = 0, Attachments = 1);
  };
  struct Changes {
    std::optional<std::uint32_t> minCheckInterval = {};
    std::optional<std::int64_t> lastRequestTime = {};
    bool expireShopFront = false;
    bool expireAttachments = false;
  };

  class Version {
   public:
    ContentType::type type() const { return type_; }
    std::int32_t expiry() const { return expiry_; }
    const std::string& entityTag() const { return entityTag_; }
    const std::string& timestamp() const { return timestamp_; }
    const std::string& path() const { return path_; }
    bool update(std::int32_t expiry, const std::optional<std::string>& entityTag,
                const std::optional<std::string>& timestamp);

   private:
    friend class VirtualGoodsUpdates;
    Version(MasterDb& db, ContentType::type type);

    MasterDb& db_;
    const ContentType::type type_;
    std::int32_t expiry_ = 0;
    std::string entityTag_;
    std::string timestamp_;
    std::string path_;
  };

  // Another URL prefix than the stored one starts everything anew.
  VirtualGoodsUpdates(MasterDb& db, const std::string& urlPrefix, bool& urlChanged);

  bool update(const Changes& changes);
  std::uint32_t minCheckInterval() const { return minCheckInterval_; }
  std::int64_t lastRequestTime() const { return lastRequestTime_; }
  Version& shopFront() { return shopFront_; }
  Version& attachments() { return attachments_; }

 private:
  MasterDb& db_;
  std::uint32_t minCheckInterval_ = 0;
  std::int64_t lastRequestTime_ = 0;
  Version shopFront_;
  Version attachments_;
};

}  // namespace kmx::data
