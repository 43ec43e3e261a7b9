#include "store/apps/partner_app.h"

#include <filesystem>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::PartnerApp";
constexpr Sql baseSelect =
    "select PartnerAppId, AppId, DisplayName, Description, InstallUrl, InvokeUrl, IconUrl,"
    " IsRegistered from PartnerApps";

std::filesystem::path folderOf(MasterDb& db, std::int64_t id) {
  return std::filesystem::path(db.config().partnerAppDirectory) / std::to_string(id);
}

void read(MasterDb& db, Query& row, PartnerApp& app) {
  row >> app.id >> app.appId >> app.displayName >> app.description >> app.installUrl >>
      app.invokeUrl >> app.iconUrl >> app.isRegistered;
  app.imagePath = (folderOf(db, app.id) / "icon").string();
}

void removeFolder(MasterDb& db, std::int64_t id) {
  const auto folder = folderOf(db, id);
  files::removeWithRecord(db, folder, "kmx::data::PartnerApp: Can't remove " + folder.string());
}

std::optional<std::int64_t> idOf(MasterDb& db, const std::string& appId) {
  std::optional<std::int64_t> id;
  Query row(db, "select PartnerAppId from PartnerApps where AppId = @appId");
  if (row.bind("@appId", appId).next()) row >> id;
  return id;
}

}  // namespace

PartnerApp PartnerApp::load(MasterDb& db, const std::string& appId) {
  Query row(db, baseSelect + " where AppId = @appId");
  if (!row.bind("@appId", appId).next()) {
    throw not_found("PartnerApp not found by appId=" + appId);
  }
  PartnerApp app;
  read(db, row, app);
  return app;
}

PartnerApp PartnerApp::store(MasterDb& db, const New& app) {
  YUL_LOG(5) << className << ": Adding a new partnerApp for appId=" << app.appId;
  db::Transaction transaction(db);
  const auto replaced = idOf(db, app.appId);
  Query(db,
        "insert or replace into PartnerApps (AppId, DisplayName, Description, InstallUrl,"
        " InvokeUrl, IconUrl, IsRegistered) values (@appId, @displayName, @description,"
        " @installUrl, @invokeUrl, @iconUrl, @isRegistered)")
      .bind("@appId", app.appId)
      .bind("@displayName", app.displayName)
      .bind("@description", app.description)
      .bind("@installUrl", app.installUrl)
      .bind("@invokeUrl", app.invokeUrl)
      .bind("@iconUrl", app.iconUrl)
      .bind("@isRegistered", app.isRegistered)
      .run();
  auto stored = load(db, app.appId);
  files::recreateDirectory(folderOf(db, stored.id), db.config().partnerAppDirectoryMode);
  transaction.commit();
  if (replaced) removeFolder(db, *replaced);
  return stored;
}

bool PartnerApp::exists(MasterDb& db, const std::string& appId) {
  return Query(db, "select 1 from PartnerApps where AppId = @appId").bind("@appId", appId).next();
}

bool PartnerApp::remove(MasterDb& db, const std::string& appId) {
  const auto id = idOf(db, appId);
  if (!id) return false;
  Query(db, "delete from PartnerApps where PartnerAppId = @id").bind("@id", *id).run();
  removeFolder(db, *id);
  return true;
}

bool PartnerApp::remove(const ListRequest& request, const JsonReader& element) {
  return remove(request.db, element.get("appId").asString());
}

void PartnerApp::clearIconUrl(MasterDb& db, const std::string& appId) {
  Query(db, "update PartnerApps set IconUrl = null where AppId = @appId")
      .bind("@appId", appId)
      .run();
}

bool PartnerApp::applyChange(const ListRequest& request, const JsonReader& element) {
  const auto isRegistered = element.getOptionalBool("isRegistered");
  return isRegistered && Query(request.db,
                               "update PartnerApps set IsRegistered = @value"
                               " where AppId = @appId and IsRegistered != @value")
                             .bind("@value", *isRegistered)
                             .bind("@appId", element.get("appId").asString())
                             .run();
}

bool PartnerApp::loadMatching(const ListRequest& request, std::vector<PartnerApp>& apps) {
  apps.clear();
  const auto isRegistered =
      request.criteria ? request.criteria->getOptionalBool("isRegistered") : std::nullopt;
  return succeeds(className, ": Error retrieving PartnerApps: ", [&] {
    Query rows(request.db,
               baseSelect + " where @isRegistered is null or IsRegistered = @isRegistered");
    rows.bind("@isRegistered", isRegistered);
    while (rows.next()) read(request.db, rows, apps.emplace_back());
  });
}

void PartnerApp::toJson(JsonWriter& element) const {
  element.add("appId", appId)
      .add("displayName", displayName)
      .add("description", description)
      .add("installUrl", installUrl)
      .add("invokeUrl", invokeUrl)
      .add("isRegistered", isRegistered)
      .add("imagePath", imagePath);
}

std::string PartnerAppToken::create(MasterDb& db, const yul::crypto::KpCrypto& crypto,
                                    const std::string& appId, std::int64_t now) {
  auto token = randomText(crypto, 32);
  Query(db,
        "insert or replace into PartnerAppTokens (AppId, Token, Timestamp)"
        " values (@appId, @token, @timestamp)")
      .bind("@appId", appId)
      .bind("@token", token)
      .bind("@timestamp", now)
      .run();
  return token;
}

bool PartnerAppToken::check(MasterDb& db, const std::string& appId, const std::string& token) {
  constexpr std::int64_t week = 604800;
  Query(db, "delete from PartnerAppTokens where Timestamp < @oldest")
      .bind("@oldest", std::max<std::int64_t>(now() - week, 0))
      .run();
  return Query(db, "delete from PartnerAppTokens where AppId = @appId and Token = @token")
             .bind("@appId", appId)
             .bind("@token", token)
             .run() == 1;
}

}  // namespace kmx::data
