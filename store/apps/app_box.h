#pragma once

#include "store/record.h"

namespace kmx::data {

using protocol::AppBoxItemUri;
using protocol::AppBoxUri;
using protocol::DownloadInvitationUri;

// What an application shares, of the local user's or of a contact's.
struct AppBox {
  struct Changes {
    AppBoxUri id;
    std::optional<bool> read = {};
    std::optional<std::uint32_t> version = {};

    void toJson(JsonWriter& element) const;
  };

  AppBox() = default;
  AppBox(MasterDb& db, const AppBoxUri& id);
  AppBox(const ListRequest& request, const JsonReader& element);  // "boxId"
  static bool loadAll(const ListRequest& request, std::vector<AppBox>& boxes);
  bool apply(MasterDb& db, const Changes& changes);
  void toJson(JsonWriter& element) const;

  AppBoxUri id;
  std::int64_t pcid = 0;
  std::int64_t userId = 0;
  std::uint32_t version = 0;
  bool isRead = false;
};

struct AppBoxItem {
  struct Changes {
    AppBoxItemUri id;
    std::optional<bool> read = {};

    void toJson(JsonWriter& element) const;
  };

  AppBoxItem() = default;
  AppBoxItem(MasterDb& db, const AppBoxItemUri& id);
  AppBoxItem(const ListRequest& request, const JsonReader& element);  // "itemId"
  static bool loadAll(const ListRequest& request, std::vector<AppBoxItem>& items);
  bool setRead(MasterDb& db, const Changes& changes);
  static bool remove(MasterDb& db, const AppBoxItemUri& id);
  void toJson(JsonWriter& element) const;

  AppBoxItemUri id;
  std::int64_t pcid = 0;
  std::int64_t userId = 0;
  std::optional<std::int64_t> iconId;
  std::optional<std::string> externalId;  // of the icon
  bool isRead = false;
};

struct AppBoxItemIcon {
  AppBoxItemIcon(MasterDb& db, std::int64_t id);

  std::string externalId;
  std::int64_t appId = 0;
  std::optional<std::string> hash;
  std::optional<std::string> data;
};

std::ostream& operator<<(std::ostream& out, const AppBox& box);
std::ostream& operator<<(std::ostream& out, const AppBoxItem& item);

// A contact's invitation to download an application, or one that was sent.
struct DownloadInvitation {
  DownloadInvitation() = default;
  DownloadInvitation(MasterDb& db, std::int64_t id);  // throws db_error when there is none
  DownloadInvitation(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<DownloadInvitation>& invitations);
  static bool applyChange(const ListRequest& request, const JsonReader& element);  // "read"
  static bool removeIncoming(MasterDb& db, std::int64_t pcid,
                             std::vector<DownloadInvitationUri>& removed);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t userId = 0;
  std::int64_t pcid = 0;
  bool isIncoming = false;
  bool isRead = false;
  std::int64_t timestamp = 0;
};

std::ostream& operator<<(std::ostream& out, const DownloadInvitation& invitation);

}  // namespace kmx::data
