#include "store/profile/settings.h"

#include <filesystem>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using JsonError = yul::json::parser::exception;

namespace {

// The one row of a table.
void expectRow(Query& row, const char* record) {
  if (!row.next()) throw not_found("No row for " + std::string(record));
}

std::optional<std::string> cut(const std::string& text, std::size_t characters) {
  std::optional<std::string> result(text);
  yul::string::utf8::truncate(*result, characters);
  return result;
}

void requireAny(bool any, const char* global) {
  if (!any) throw JsonError("Request to change global " + std::string(global) + " was empty");
}

}  // namespace

std::int64_t Globals::prv_get(MasterDb& db, Sql column) {
  return Query(db, Sql("select ") + column + " from Globals").value<std::int64_t>();
}

void Globals::prv_set(MasterDb& db, Sql column, std::int64_t value) {
  Query(db, Sql("update Globals set ") + column + " = @value").bind("@value", value).run();
}

void OrgInfo::Update::setFirstName(const std::string& name) { firstName = cut(name, 64); }
void OrgInfo::Update::setLastName(const std::string& name) { lastName = cut(name, 64); }

OrgInfo OrgInfo::load(MasterDb& db) {
  Query row(db,
            "select OrgId, FirstName, LastName, Email, ReadOnly, BusState, ActiveSyncEnabled,"
            " Department, Title from OrgInfo");
  expectRow(row, "OrgInfo");
  OrgInfo info;
  row >> info.orgId >> info.firstName >> info.lastName >> info.email >> info.readOnly >>
      info.busState >> info.activeSyncEnabled >> info.department >> info.title;
  return info;
}

bool OrgInfo::update(MasterDb& db, const Update& update) {
  bool changed = false;
  const bool respectsReadOnly = (update.firstName || update.lastName) && !update.readOnly;
  succeeds("kmx::data::OrgInfo", ": Failed to update OrgInfo: ", [&] {
    db::Update row(db, "OrgInfo");
    row.set("OrgId", update.orgId)
        .set("FirstName", update.firstName)
        .set("LastName", update.lastName)
        .set("Email", update.email)
        .set("ReadOnly", update.readOnly)
        .set("BusState", update.busState)
        .set("ActiveSyncEnabled", update.activeSyncEnabled)
        .set("Department", update.department)
        .set("Title", update.title);
    if (respectsReadOnly) row.where("ReadOnly", false);
    changed = row.run();
    if (!changed) {
      YUL_LOG(4) << "kmx::data::OrgInfo: Couldn't update OrgInfo due to ReadOnly value";
    }
  });
  return changed;
}

const std::string Policies::globalName = "policies";

Policies Policies::load(MasterDb& db) {
  Policies policies;
  Query rows(db, "select Name, Value from Policies");
  while (rows.next()) {
    std::string name;
    rows >> name;
    rows >> policies.values_[name];
  }
  return policies;
}

void Policies::set(MasterDb& db, const std::string& name, bool value) {
  Query(db, "replace into Policies (Name, Value) values (@name, @value)")
      .bind("@name", name)
      .bind("@value", value)
      .run();
  const auto known = values_.find(name);
  changed_ |= known == values_.end() || known->second != value;
  values_[name] = value;
}

void Policies::toJson(JsonWriter& value) const {
  for (const auto& [name, isOn] : values_) value.add(name, isOn);
}

ProtectionInfo::ProtectionInfo(MasterDb& db) : db_(db) {
  Query row(db, "select EnterpriseExisted, WipeOnDisable from ProtectionInfo");
  expectRow(row, "ProtectionInfo");
  row >> enterpriseExisted_ >> wipeOnDisable_;
}

void ProtectionInfo::setEnterpriseExisted() {
  if (enterpriseExisted_) return;
  Query(db_, "update ProtectionInfo set EnterpriseExisted = 1").run();
  enterpriseExisted_ = true;
}

void ProtectionInfo::setWipeOnDisable(bool wipe) {
  Query(db_, "update ProtectionInfo set WipeOnDisable = @wipe").bind("@wipe", wipe).run();
  wipeOnDisable_ = wipe;
}

ProtectionChanged ProtectionChanged::load(MasterDb& db) {
  Query row(db, "select Allowed, Preferred, Archiving from ProtectionChanged");
  expectRow(row, "ProtectionChanged");
  ProtectionChanged changed;
  row >> changed.allowed >> changed.preferred >> changed.archiving;
  return changed;
}

void ProtectionChanged::update(MasterDb& db, std::optional<bool> allowed,
                               std::optional<bool> preferred, std::optional<bool> archiving) {
  db::Update(db, "ProtectionChanged")
      .set("Allowed", allowed)
      .set("Preferred", preferred)
      .set("Archiving", archiving)
      .run();
}

void ProtectionChanged::update(MasterDb& db, const JsonReader& value) {
  update(db, value.getOptionalBool("allowed"), value.getOptionalBool("preferred"),
         value.getOptionalBool("archiving"));
}

void ProtectionChanged::toJson(JsonWriter& value) const {
  value.add("allowed", allowed).add("preferred", preferred).add("archiving", archiving);
}

const std::string PingNotificationSetting::globalName = "pingNotificationSetting";

PingNotificationSetting PingNotificationSetting::load(MasterDb& db) {
  Query row(db,
            "select IsEnabled, VibrateCount, VibrateDuration, VibrateOverride"
            " from PingNotificationSetting");
  expectRow(row, "PingNotificationSetting");
  PingNotificationSetting setting;
  row >> setting.isEnabled >> setting.count >> setting.duration >> setting.isOverride;
  return setting;
}

void PingNotificationSetting::update(MasterDb& db, const JsonReader& value) {
  const auto inRange = [&](const char* key, std::uint32_t highest) {
    const auto number = value.get(key).asUint32();
    if (number < 1 || number > highest) {
      throw JsonError(std::string(key) + " value is out of range");
    }
    return number;
  };
  const bool enabled = value.get("vibrate").asBool();
  const auto count = inRange("vibCount", 9);
  const auto duration = inRange("duration", 9999);
  const bool isOverride = value.get("vibrateOverride").asBool();
  Query(db,
        "update PingNotificationSetting set IsEnabled = @enabled, VibrateCount = @count,"
        " VibrateDuration = @duration, VibrateOverride = @override")
      .bind("@enabled", enabled)
      .bind("@count", count)
      .bind("@duration", duration)
      .bind("@override", isOverride)
      .run();
}

void PingNotificationSetting::toJson(JsonWriter& value) const {
  value.add("vibrate", isEnabled)
      .addNumber("vibCount", count)
      .addNumber("duration", duration)
      .add("vibrateOverride", isOverride);
}

RateKmxNotification RateKmxNotification::load(MasterDb& db, std::uint32_t delay) {
  Query row(db, "select Enabled, NextDisplayTime from RateKmxNotification");
  expectRow(row, "RateKmxNotification");
  RateKmxNotification notification;
  row >> notification.enabled >> notification.nextDisplayTime;
  notification.delay = delay;
  return notification;
}

void RateKmxNotification::update(MasterDb& db, const JsonReader& value) {
  const auto enabled = value.getOptionalBool("enabled");
  const auto time = value.getOptionalInt64FromString("nextDisplayTime");
  requireAny(enabled || time, "rateKmxNotification");
  db::Update(db, "RateKmxNotification").set("Enabled", enabled).set("NextDisplayTime", time).run();
}

void RateKmxNotification::toJson(JsonWriter& value) const {
  value.add("enabled", enabled)
      .add("nextDisplayTime", nextDisplayTime)
      .addQuoted("delayTime", delay);
}

UpgradeNotification UpgradeNotification::load(MasterDb& db) {
  Query row(db,
            "select ShowNotification, ForceUpgrade, MaxSkipsAllowed, NumSkipsRemaining,"
            " LastSkipTime from UpgradeNotification");
  expectRow(row, "UpgradeNotification");
  UpgradeNotification notification;
  row >> notification.show >> notification.force >> notification.maxSkipsAllowed >>
      notification.skipsRemaining >> notification.lastSkipTime;
  return notification;
}

void UpgradeNotification::store(MasterDb& db, bool show, bool force, std::uint32_t skips) {
  Query(db,
        "update UpgradeNotification set ShowNotification = @show, ForceUpgrade = @force,"
        " MaxSkipsAllowed = @skips, NumSkipsRemaining = @skips, LastSkipTime = 0")
      .bind("@show", show)
      .bind("@force", force)
      .bind("@skips", skips)
      .run();
}

void UpgradeNotification::update(MasterDb& db, const JsonReader& value) {
  const auto skips = value.getOptionalFromString<std::uint32_t>("skipsRemaining");
  const auto time = value.getOptionalInt64FromString("lastSkipTime");
  if (const auto stored = load(db).skipsRemaining; skips && *skips > stored) {
    throw JsonError("skipsRemaining value is greater than current value=" + std::to_string(stored));
  }
  db::Update(db, "UpgradeNotification")
      .set("NumSkipsRemaining", skips)
      .set("LastSkipTime", time)
      .run();
}

void UpgradeNotification::toJson(JsonWriter& value) const {
  value.add("showNotification", show)
      .add("forceUpgrade", force)
      .addQuoted("maxSkipsAllowed", maxSkipsAllowed)
      .addQuoted("skipsRemaining", skipsRemaining)
      .add("lastSkipTime", lastSkipTime);
}

UpgradeRequest UpgradeRequest::load(MasterDb& db) {
  Query row(db, "select MinCheckInterval, EntityTag, LastRequestTime from UpgradeRequest");
  expectRow(row, "UpgradeRequest");
  UpgradeRequest request;
  row >> request.minCheckInterval >> request.entityTag >> request.lastRequestTime;
  return request;
}

bool UpgradeRequest::update(MasterDb& db, std::optional<std::uint32_t> minCheckInterval,
                            std::optional<std::string> entityTag,
                            std::optional<std::int64_t> lastRequestTime) {
  return succeeds("kmx::data::UpgradeRequest", ": Failed to update UpgradeRequest: ", [&] {
    db::Update(db, "UpgradeRequest")
        .set("MinCheckInterval", minCheckInterval)
        .set("EntityTag", entityTag)
        .set("LastRequestTime", lastRequestTime)
        .run();
  });
}

DataBackup DataBackup::load(MasterDb& db) {
  Query row(db, "select Path, Period, Last, Error, RestoredChats from DataBackup");
  expectRow(row, "DataBackup");
  DataBackup backup;
  row >> backup.path >> backup.period >> backup.last >> backup.error >> backup.restoredChats;
  return backup;
}

void DataBackup::update(MasterDb& db, const Changes& changes) {
  db::Update(db, "DataBackup")
      .set("Path", changes.path)
      .set("Period", changes.period)
      .set("Last", changes.last)
      .set("Error", changes.error)
      .set("RestoredChats", changes.restoredChats)
      .run();
}

void DataBackup::update(MasterDb& db, const JsonReader& value) {
  const Changes changes{.path = value.getOptionalString("backupFile"),
                        .period = value.getOptionalFromString<std::uint32_t>("backupPeriod")};
  requireAny(changes.path || changes.period, "dataBackup");
  update(db, changes);
}

void DataBackup::toJson(JsonWriter& value) const {
  value.add("backupFile", path).addQuoted("backupPeriod", period);
  last ? value.add("lastBackup", *last) : value.addRaw("lastBackup", "null");
  error ? value.add("mostRecentError", nameOf(*error)) : value.addRaw("mostRecentError", "null");
}

void DataBackup::Changes::toJson(JsonWriter& element) const {
  auto value = element.add("name", "dataBackup").addObject("value");
  value.addOptional("backupFile", path)
      .addOptionalQuoted("backupPeriod", period)
      .addOptional("lastBackup", last);
  if (error && *error) value.add("mostRecentError", nameOf(**error));
}

VirtualGoodsUpdates::Version::Version(MasterDb& db, ContentType::type type)
    : db_(db),
      type_(type),
      path_(std::filesystem::path(db.config().vgoodsDirectory) /
            (type == ContentType::ShopFront ? "shopfront" : "attachments")) {}

bool VirtualGoodsUpdates::Version::update(std::int32_t expiry,
                                          const std::optional<std::string>& entityTag,
                                          const std::optional<std::string>& timestamp) {
  return succeeds(
      "kmx::data::VirtualGoodsUpdates", ": Failed to update VirtualGoodsUpdates version: ", [&] {
        const bool isShop = type_ == ContentType::ShopFront;
        const auto column = [&](Sql shop, Sql attachments) { return isShop ? shop : attachments; };
        db::Update(db_, "VirtualGoodsUpdates")
            .put(column("ShopFrontExpiry", "AttachmentsExpiry"), expiry)
            .set(column("ShopFrontEntityTag", "AttachmentsEntityTag"), entityTag)
            .set(column("ShopFrontTimestamp", "AttachmentsTimestamp"), timestamp)
            .run();
        expiry_ = expiry;
        if (entityTag) entityTag_ = *entityTag;
        if (timestamp) timestamp_ = *timestamp;
      });
}

VirtualGoodsUpdates::VirtualGoodsUpdates(MasterDb& db, const std::string& urlPrefix,
                                         bool& urlChanged)
    : db_(db), shopFront_(db, ContentType::ShopFront), attachments_(db, ContentType::Attachments) {
  const auto stored = Query(db, "select UrlPrefix from VirtualGoodsUpdates").value<std::string>();
  urlChanged = stored != urlPrefix;
  if (urlChanged) {
    YUL_LOG(5) << "kmx::data::VirtualGoodsUpdates: Resetting existing values on server URL change";
    Query(db,
          "update VirtualGoodsUpdates set UrlPrefix = @prefix, MinCheckInterval = 0,"
          " LastRequestTime = 0, ShopFrontExpiry = 0, ShopFrontEntityTag = '',"
          " ShopFrontTimestamp = '', AttachmentsExpiry = 0, AttachmentsEntityTag = '',"
          " AttachmentsTimestamp = ''")
        .bind("@prefix", urlPrefix)
        .run();
  }
  Query row(db,
            "select MinCheckInterval, LastRequestTime, ShopFrontExpiry, ShopFrontEntityTag,"
            " ShopFrontTimestamp, AttachmentsExpiry, AttachmentsEntityTag, AttachmentsTimestamp"
            " from VirtualGoodsUpdates");
  expectRow(row, "VirtualGoodsUpdates");
  row >> minCheckInterval_ >> lastRequestTime_;
  for (auto* version : {&shopFront_, &attachments_}) {
    row >> version->expiry_ >> version->entityTag_ >> version->timestamp_;
  }
}

bool VirtualGoodsUpdates::update(const Changes& changes) {
  const auto expired = [](bool expire) { return expire ? std::optional(0) : std::nullopt; };
  return succeeds("kmx::data::VirtualGoodsUpdates",
                  ": Failed to update VirtualGoodsUpdates: ", [&] {
                    db::Update(db_, "VirtualGoodsUpdates")
                        .set("MinCheckInterval", changes.minCheckInterval)
                        .set("LastRequestTime", changes.lastRequestTime)
                        .set("ShopFrontExpiry", expired(changes.expireShopFront))
                        .set("AttachmentsExpiry", expired(changes.expireAttachments))
                        .run();
                    minCheckInterval_ = changes.minCheckInterval.value_or(minCheckInterval_);
                    lastRequestTime_ = changes.lastRequestTime.value_or(lastRequestTime_);
                    if (changes.expireShopFront) shopFront_.expiry_ = 0;
                    if (changes.expireAttachments) attachments_.expiry_ = 0;
                  });
}

}  // namespace kmx::data
