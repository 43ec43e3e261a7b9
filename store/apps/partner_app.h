#pragma once

#include "store/record.h"

namespace yul::crypto {
class KpCrypto;
}

namespace kmx::data {

// An application of a partner's that may ask the core for things.
struct PartnerApp {
  struct New {
    std::string appId, displayName, description, installUrl, invokeUrl;
    std::optional<std::string> iconUrl = {};
    bool isRegistered = false;
  };

  static PartnerApp load(MasterDb& db, const std::string& appId);
  static PartnerApp store(MasterDb& db, const New& app);  // with an empty folder for its files
  static bool exists(MasterDb& db, const std::string& appId);
  static bool remove(MasterDb& db, const std::string& appId);  // true when there was one
  static bool remove(const ListRequest& request, const JsonReader& element);
  static void clearIconUrl(MasterDb& db, const std::string& appId);
  static bool applyChange(const ListRequest& request, const JsonReader& element);  // "isRegistered"
  static bool loadMatching(const ListRequest& request, std::vector<PartnerApp>& apps);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string appId;
  std::string displayName;
  std::string description;
  std::string installUrl;
  std::string invokeUrl;
  std::optional<std::string> iconUrl;  // while the icon is still to be fetched
  std::string imagePath;
  bool isRegistered = false;
};

// A token lets its application in once, within a week.
struct PartnerAppToken {
  static std::string create(MasterDb& db, const yul::crypto::KpCrypto& crypto,
                            const std::string& appId, std::int64_t now);
  static bool check(MasterDb& db, const std::string& appId, const std::string& token);
};

}  // namespace kmx::data
