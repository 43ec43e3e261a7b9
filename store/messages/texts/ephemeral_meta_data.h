#pragma once

#include "store/record.h"

namespace kmx::data {

// What belongs to a message that its recipients see for some seconds only.
struct EphemeralMetaData {
  EphemeralMetaData(MasterDb& db, std::int64_t messageId, const std::string& token,
                    std::int32_t viewTime);  // a new one
  EphemeralMetaData(const ListRequest& request, const JsonReader& element);
  static EphemeralMetaData loadById(MasterDb& db, std::int64_t id);
  static EphemeralMetaData loadByToken(MasterDb& db, const std::string& token);
  static std::string generateToken(const yul::crypto::KpCrypto& crypto);

  // Viewed and screenshot only turn on.
  void update(MasterDb& db, std::optional<bool> viewed, std::optional<bool> hidden,
              std::optional<bool> screenshot);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t messageId = 0;
  std::string token;
  std::int32_t viewTime = 0;
  bool isViewed = false;
  bool hasScreenshot = false;
  bool isHidden = false;

 private:
  EphemeralMetaData() = default;
  void prv_read(db::Query& row);
};

}  // namespace kmx::data
