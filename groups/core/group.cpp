#include "groups/core/group.h"

#include <ostream>

#include "groups/common/files.h"
#include "groups/common/uri.h"
#include "groups/storage/access_interface.h"
#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/query.h"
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
