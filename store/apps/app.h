#pragma once

#include <functional>

#include "store/record.h"

// Applications that use this client, of the local user and of contacts. An SDK on the handset fills
// these tables; without one they stay empty.
namespace kmx::data {

struct App {
  struct Changes {
    std::int64_t pcid = 0;
    std::optional<std::string> name = {};
    std::optional<std::string> vendor = {};
    std::optional<std::string> vendmereId = {};
    std::optional<std::string> icon = {};
    std::optional<bool> isDownloadInvitationsIgnored = {};
    std::optional<bool> isRecentUpdatesBlocked = {};

    void toJson(JsonWriter& element) const;
  };

  App() = default;
  App(MasterDb& db, std::int64_t pcid);
  App(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<App>& apps);
  static bool update(MasterDb& db, const Changes& changes);
  static bool applyChange(const ListRequest& request, const JsonReader& element,
                          bool& newlyBlocked);
  static bool isRecentUpdatesBlocked(MasterDb& db, std::int64_t pcid);

  AppUri uri() const { return AppUri(pcid); }
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t pcid = 0;
  std::string name;
  std::string vendor;
  std::optional<std::string> vendmereId;
  std::optional<std::string> icon;
  bool downloadInvitationsIgnored = false;
  bool recentUpdatesBlocked = false;
};

struct AppIcon {
  AppIcon(MasterDb& db, std::int64_t appId);

  std::optional<std::string> hash;
  std::optional<std::string> data;
};

// An application of the local user's.
struct ProfileApp {
  struct Changes {
    std::string dname;  // of the application to change
    std::optional<std::string> appVersion = {};
    std::optional<std::string> ppid = {};
    std::optional<std::optional<std::int32_t>> kmxServerRegStatus = {};
    std::optional<std::optional<std::int64_t>> platformAccessExpiry = {};
    std::optional<std::optional<std::uint32_t>> appBoxVersion = {};
    std::optional<bool> isAppBoxRead = {};
  };

  ProfileApp() = default;
  ProfileApp(MasterDb& db, std::int64_t pcid);
  // The ones that are registered and not expired.
  static bool loadAll(MasterDb& db, const std::function<bool(std::int64_t pcid)>& filter,
                      std::vector<ProfileApp>& apps);
  static bool loadForClientStatus(MasterDb& db, std::vector<ProfileApp>& apps);
  static bool exists(MasterDb& db, std::optional<std::int64_t> pcid,
                     const std::optional<std::string>& gid);
  static bool update(MasterDb& db, const Changes& changes);

  std::int64_t id = 0;
  std::optional<std::int64_t> pcid;
  std::string dname;
  std::optional<std::string> gid;
  std::int64_t appInstanceId = 0;
  std::string name;
  std::string vendor;
  std::optional<std::string> vendmereId;
  std::optional<std::string> appVersion;
  std::optional<std::string> packageId;
  std::optional<std::string> ppid;
  std::optional<std::int32_t> kmxServerRegStatus;
};

// A contact's application.
struct ContactApp {
  ContactApp(MasterDb& db, std::int64_t userId, std::int64_t pcid);
  static std::optional<std::string> ecoIdOfPpid(MasterDb& db, const std::string& ppid);

  std::int64_t id = 0;
  std::int64_t contactId = 0;
  std::int64_t pcid = 0;
  std::optional<std::string> ppid;
  std::optional<std::uint32_t> appBoxVersion;
};

}  // namespace kmx::data
