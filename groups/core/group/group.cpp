#include "groups/core/group/group.h"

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

void insert(yul::db::StatementCache& statements, const std::string& uniqueName,
            const std::string& displayName, const std::string& description,
            std::int64_t availability) {
  YUL_LOG(6) << "KGX::data::Group: Creating new group[uniqueName=" << uniqueName
             << " displayName=" << displayName << ']';
  if (uniqueName.empty()) throw yul::db::db_error("uniqueName can't be empty");
  if (displayName.empty()) throw yul::db::db_error("displayName can't be empty");
  if (Query(statements, "select 1 from Groups where UniqueName = @uniqueName")
          .bind("@uniqueName", uniqueName)
          .next()) {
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

bool Group::prv_hasSetting(const char* key) const {
  return db_->hasRecord(id_, tables::settings, key);
}

std::string Group::prv_text(const char* table, const char* key) const {
  const auto record = db_->getRecord(id_, table, key);
  return record && record->text() ? *record->text() : "";
}

bool Group::isProtected() const {
  if (!isProtected_) isProtected_ = prv_hasSetting(keys::isProtected);
  return *isProtected_;
}

std::string Group::getPassphrase() const { return prv_text(tables::admin, keys::passphrase); }

bool Group::autoPassphraseEnabled() const {
  return db_->hasRecord(id_, TableId::Admin, keys::autoPassphraseEnabled);
}

std::string Group::getServerGroupId() const {
  std::string id = prv_text(tables::server, keys::serverGroupId);
  if (id.empty())
    YUL_LOG(6) << "KGX::data::" << *this << "::getServerGroupId: "
               << "ServerGroupID not yet available for group: " << id_;
  return id;
}

bool Group::isAdmin() const {
  if (!isAdmin_) isAdmin_ = db_->hasRecord(id_, TableId::Admin, keys::admin(db_->localPin()));
  return *isAdmin_;
}

bool Group::canRequestAdminByPassword() const {
  return db_->hasRecord(id_, TableId::Admin, keys::adminPassword);
}

// Nobody is one, or can become one by password. A count that failed gives no rights.
bool Group::prv_isWithoutAdmins() const {
  return db_->getNumAdmins(id_) == 0 && !canRequestAdminByPassword();
}

bool Group::canAssumeAdmin() const { return !isAdmin() && prv_isWithoutAdmins(); }

bool Group::allowNonAdminToInvite() const {
  return db_->hasRecord(id_, TableId::Admin, keys::allowAnyoneInvite) || prv_isWithoutAdmins();
}

std::uint16_t Group::getGroupIconIndex() const {
  return utils::toNumberOr<std::uint16_t>(prv_text(tables::settings, keys::groupIcon), 0);
}

std::string Group::getCustomIcon() const { return db_->getCustomGroupIconPath(id_); }

bool Group::showThisGroupsChatMessagesInTheMessageApp() const {
  return prv_hasSetting(keys::showChatsInMessageApp);
}

bool Group::showThisGroupsPicturesInTheMessageApp() const {
  return prv_hasSetting(keys::showPicturesInMessageApp);
}

bool Group::isDeletePictureFromMessageAppInvoked() const {
  return prv_hasSetting(keys::deletePictureInvoked);
}

bool Group::ignoreUpdatesForThisGroup() const { return prv_hasSetting(keys::ignoreUpdates); }

bool Group::prv_isUpdated(const char* suffix) const {
  return db_->hasRecord(id_, TableId::Notifications, uri() + suffix);
}

void Group::toJson(JsonWriter& element) const {
  element.add("name", displayName_)
      .add("groupUniqueName", uniqueName_)
      .add("uri", uri())
      .add("description", description_)
      .add("isListsUpdated", prv_isUpdated(unread::lobbyList))
      .add("isGroupUpdated", prv_isUpdated(""))
      .add("isAdmin", isAdmin())
      .add("isPicturesUpdated", prv_isUpdated(unread::lobbyPicture))
      .add("isCalendarUpdated", prv_isUpdated(unread::lobbyCalendar))
      .addQuoted("latestGroupUpdateTimestamp", db_->getLatestGroupUpdateTimestamp(id_))
      .add("isChatsUpdated", prv_isUpdated(unread::lobbyChat))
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
  return out << "Group(groupId=" << group.id_
             << " name=" << group.db_->getHashedName(group.displayName_, false) << ')';
}

}  // namespace kgx::data
