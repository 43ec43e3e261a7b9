#include "ads/data/globals.h"

#include "ads/data/ads_db.h"

namespace kmxads::data {

using yul::db::Update;

bool Globals::hasNewInvite(AdsDb& db) {
  return Query(db, "select HasNewInvite from Globals").value<bool>();
}

void Globals::setHasNewInvite(AdsDb& db, bool value) {
  Update(db, "Globals").put("HasNewInvite", value).run();
}

std::int64_t Globals::lastPostRequestTime(AdsDb& db) {
  return Query(db, "select LastPostRequestTime from Globals").value<std::int64_t>();
}

void Globals::setLastPostRequestTime(AdsDb& db, std::int64_t time) {
  Update(db, "Globals").put("LastPostRequestTime", time).run();
}

AdTypeGlobals::AdTypeGlobals(AdsDb& db, Ad::KmxdsType::type kind) : db_(db), kind_(kind) {
  Query row(db, "select Cookie, CookieVersion, CookieExpiry from AdTypeGlobals where Type = @type");
  const auto value = row.bind("@type", kind).value<OptionalText>();
  OptionalText version;
  std::optional<std::int64_t> expiry;
  row >> version >> expiry;
  if (value && version && expiry) cookie_ = {*value, *version, *expiry};
}

void AdTypeGlobals::update(const std::optional<Cookie>& cookie) {
  const auto column = [&](auto member) {
    return cookie ? std::optional((*cookie).*member) : std::nullopt;
  };
  Update update(db_, "AdTypeGlobals");
  update.put("Cookie", column(&Cookie::value))
      .put("CookieVersion", column(&Cookie::version))
      .put("CookieExpiry", column(&Cookie::expiry));
  if (!update.where("Type", kind_).run()) throw yul::db::db_error("Failed to update AdTypeGlobals");
  cookie_ = cookie;
}

}  // namespace kmxads::data
