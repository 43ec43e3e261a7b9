#include "groups/storage/records/group.h"

#include <ostream>

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/common/uri.h"
#include "groups/storage/access_interface.h"
#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/query.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {

namespace {

using utils::Uri;
using yul::db::Query;

// What a log line about one of a group's values begins with.
struct Of {
  friend std::ostream& operator<<(std::ostream& out, const Of& of) {
    return out << "KGX::data::" << of.group << "::" << of.value;
  }

  const Group& group;
  const char* value;
};

bool exists(yul::db::StatementCache& statements, const std::string& uniqueName) try {
  return Query(statements, "select 1 from Groups where UniqueName = @uniqueName")
      .bind("@uniqueName", uniqueName)
      .next();
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << "KGX::data::Group::exists: Failed to check if group exists; " << e.what();
  return false;
}

void insert(yul::db::StatementCache& statements, const std::string& uniqueName,
            const std::string& displayName, const std::string& description,
            std::int64_t availability) {
  YUL_LOG(6) << "KGX::data::Group: Creating new group[uniqueName=" << uniqueName
             << " displayName=" << displayName << ']';
  if (uniqueName.empty()) throw yul::db::db_error("uniqueName can't be empty");
  if (displayName.empty()) throw yul::db::db_error("displayName can't be empty");
  if (exists(statements, uniqueName)) {
    throw yul::db::db_error("uniqueName[" + uniqueName + "] is not unique");
  }
  Query(statements,
        "insert into Groups (UniqueName, DisplayName, Description, Availability) "
        "values (@uniqueName, @displayName, @description, @availability)")
      .bind("@uniqueName", uniqueName)
      .bind("@displayName", displayName)
      .bind("@description", description)
      .bind("@availability", availability)
      .run();
}

}  // namespace

Group::Group(database::AccessInterface& db, std::uint32_t id, std::string uniqueName,
             std::string displayName, std::string description, std::int64_t availability)
    : db_(&db),
      id_(id),
      uniqueName_(std::move(uniqueName)),
      displayName_(std::move(displayName)),
      description_(std::move(description)),
      availability_(availability) {}

Group::Group(database::AccessInterface& db, yul::db::StatementCache& statements,
             std::string uniqueName, std::string displayName, std::string description,
             std::int64_t availability, const std::filesystem::path& picturesDirectory,
             const yul::os::Permissions& mode)
    : Group(db, 0, std::move(uniqueName), std::move(displayName), std::move(description),
            availability) {
  insert(statements, uniqueName_, displayName_, description_, availability_);
  id_ = static_cast<std::uint32_t>(statements.database().lastInsertRowid());
  utils::paths::createAndReturnPhotosDir(picturesDirectory, mode, id_);
}

bool Group::prv_hasSetting(const char* value, const char* key) const {
  YUL_LOG(7) << Of{*this, value};
  return db_->hasRecord(id_, tables::settings, key);
}

bool Group::prv_hasAdminRecord(const char* value, const char* key) const {
  YUL_LOG(7) << Of{*this, value};
  return db_->hasRecord(id_, TableId::Admin, key);
}

std::string Group::prv_text(const char* value, const char* table, const char* key) const {
  YUL_LOG(7) << Of{*this, value};
  const auto record = db_->getRecord(id_, table, key);
  return record && record->text() ? *record->text() : "";
}

bool Group::prv_isUpdated(const char* value, const char* suffix) const {
  YUL_LOG(7) << Of{*this, value};
  YUL_LOG(6) << Of{*this, value} << ": reading value from db";
  const bool isUpdated = db_->hasRecord(id_, TableId::Notifications, uri() + suffix);
  YUL_LOG(6) << Of{*this, value} << ": value=" << (isUpdated ? "true" : "false");
  return isUpdated;
}

bool Group::isProtected() const {
  YUL_LOG(7) << Of{*this, __func__};
  if (!isProtected_) isProtected_ = db_->hasRecord(id_, tables::settings, keys::isProtected);
  return *isProtected_;
}

std::string Group::getPassphrase() const {
  std::string passphrase = prv_text(__func__, tables::admin, keys::passphrase);
  if (passphrase.empty()) YUL_LOG(6) << Of{*this, __func__} << ": no passphrase available.";
  return passphrase;
}

bool Group::autoPassphraseEnabled() const {
  return prv_hasAdminRecord(__func__, keys::autoPassphraseEnabled);
}

std::string Group::getServerGroupId() const {
  std::string id = prv_text(__func__, tables::server, keys::serverGroupId);
  if (id.empty())
    YUL_LOG(6) << Of{*this, __func__} << ": ServerGroupID not yet available for group: " << id_;
  return id;
}

bool Group::isAdmin() const {
  if (!isAdmin_) isAdmin_ = db_->hasRecord(id_, TableId::Admin, keys::admin(db_->localPin()));
  YUL_LOG(7) << Of{*this, __func__} << ": " << int{*isAdmin_};
  return *isAdmin_;
}

bool Group::canRequestAdminByPassword() const {
  return prv_hasAdminRecord(__func__, keys::adminPassword);
}

// Here and in the next, a count of admins that failed gives no rights.
bool Group::canAssumeAdmin() const {
  const bool isOne = isAdmin(), hasPassword = canRequestAdminByPassword();
  const auto admins = db_->getNumAdmins(id_);
  if (!isOne && admins == 0 && !hasPassword) {
    YUL_LOG(5) << Of{*this, __func__} << ": true PIN=" << db_->localPin()
               << " isAdmin:false numAdmins:0 pswd:false";
    return true;
  }
  YUL_LOG(6) << Of{*this, __func__} << ": false PIN=" << db_->localPin()
             << " isAdmin:" << int{isOne} << " numAdmins:" << admins
             << " pswd:" << int{hasPassword};
  return false;
}

bool Group::allowNonAdminToInvite() const {
  return prv_hasAdminRecord(__func__, keys::allowAnyoneInvite) ||
         (db_->getNumAdmins(id_) == 0 && !canRequestAdminByPassword());
}

std::uint16_t Group::getGroupIconIndex() const {
  return utils::toNumberOr<std::uint16_t>(prv_text(__func__, tables::settings, keys::groupIcon), 0);
}

std::string Group::getCustomIcon() const {
  YUL_LOG(7) << Of{*this, __func__};
  return db_->getCustomGroupIconPath(id_);
}

bool Group::showThisGroupsChatMessagesInTheMessageApp() const {
  return prv_hasSetting(__func__, keys::showChatsInMessageApp);
}

bool Group::showThisGroupsPicturesInTheMessageApp() const {
  return prv_hasSetting(__func__, keys::showPicturesInMessageApp);
}

bool Group::isDeletePictureFromMessageAppInvoked() const {
  return prv_hasSetting(__func__, keys::deletePictureInvoked);
}

bool Group::ignoreUpdatesForThisGroup() const {
  return prv_hasSetting(__func__, keys::ignoreUpdates);
}

std::uint64_t Group::loadLatestGroupUpdateTimestamp() const {
  YUL_LOG(7) << Of{*this, __func__};
  const std::uint64_t time = db_->getLatestGroupUpdateTimestamp(id_);
  YUL_LOG(6) << Of{*this, __func__} << ": Loaded value " << time << " for groupId " << id_;
  return time;
}

void Group::toJson(JsonWriter& element) const {
  element.add("name", displayName_)
      .add("groupUniqueName", uniqueName_)
      .add("uri", uri())
      .add("description", description_)
      .add("isListsUpdated", prv_isUpdated("isListsUpdated", unread::lobbyList))
      .add("isGroupUpdated", prv_isUpdated("isGroupUpdated", ""))
      .add("isAdmin", isAdmin())
      .add("isPicturesUpdated", prv_isUpdated("isPicturesUpdated", unread::lobbyPicture))
      .add("isCalendarUpdated", prv_isUpdated("isCalendarUpdated", unread::lobbyCalendar))
      .addQuoted("latestGroupUpdateTimestamp", loadLatestGroupUpdateTimestamp())
      .add("isChatsUpdated", prv_isUpdated("isChatsUpdated", unread::lobbyChat))
      .add("allowNonAdminToInvite", allowNonAdminToInvite())
      .addQuoted("icon", getGroupIconIndex())
      .add("showThisGroupsChatMessagesInTheMessageApp", showThisGroupsChatMessagesInTheMessageApp())
      .add("showThisGroupsPicturesInTheMessageApp", showThisGroupsPicturesInTheMessageApp())
      .add("deletePictureFromMessageAppInvoked", isDeletePictureFromMessageAppInvoked())
      .add("ignoreUpdatesForThisGroup", ignoreUpdatesForThisGroup())
      .add("canRequestAdminByPassword", canRequestAdminByPassword())
      .add("customIcon", getCustomIcon())
      .add("canAssumeAdmin", canAssumeAdmin())
      .add("isProtected", isProtected());
  if (isProtected())
    element.add("passphrase", getPassphrase()).add("isAutoPassphrase", autoPassphraseEnabled());
}

std::string Group::makeUri(std::uint32_t groupId) { return utils::makeGroupUri(groupId); }

std::uint32_t Group::getGroupIdFromUri(const std::string& text) {
  const Uri uri = Uri::parseOrNone(text);
  return uri.type() == Uri::Type::Group ? uri.getNumber() : 0;
}

std::ostream& operator<<(std::ostream& out, const Group& group) {
  if (group.hashedName_.empty())
    group.hashedName_ = group.db_->getHashedName(group.displayName_, false);
  return out << "Group(groupId=" << group.id_ << " name=" << group.hashedName_ << ')';
}

}  // namespace kgx::data
