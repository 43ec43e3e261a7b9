#include "channels/store/channel_data.h"

#include <filesystem>

#include "runtime/log/log.h"
#include "store/files.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Sql;
using db::SqlText;
using db::Update;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelData";

// The columns that the fields may change at will, each with its members: this is the one list of
// them. The record's id, external id and image path stand apart.
template <class Visit>
void forEachColumn(Visit visit) {
  using Data = ChannelData;
  using Fields = ChannelData::Fields;
  visit("DisplayName", &Data::displayName, &Fields::displayName);
  visit("Description", &Data::description, &Fields::description);
  visit("AdditionalInfo", &Data::additionalInfo, &Fields::additionalInfo);
  visit("DefaultInvitationMessage", &Data::defaultInvitationMessage,
        &Fields::defaultInvitationMessage);
  visit("ModerationOn", &Data::moderationOn, &Fields::moderationOn);
  visit("Address", &Data::address, &Fields::address);
  visit("City", &Data::city, &Fields::city);
  visit("Country", &Data::country, &Fields::country);
  visit("Latitude", &Data::latitude, &Fields::latitude);
  visit("Longitude", &Data::longitude, &Fields::longitude);
  visit("CreationTime", &Data::creationTime, &Fields::creationTime);
  visit("LastModificationTime", &Data::lastModificationTime, &Fields::lastModificationTime);
  visit("InvitationsSent", &Data::invitationsSent, &Fields::invitationsSent);
  visit("InvitationsAccepted", &Data::invitationsAccepted, &Fields::invitationsAccepted);
  visit("ChatEnabled", &Data::chatEnabled, &Fields::chatEnabled);
  visit("ImageUrl", &Data::imageUrl, &Fields::imageUrl);
  visit("ImageJson", &Data::imageJson, &Fields::imageJson);
  visit("WelcomeMessage", &Data::welcomeMessage, &Fields::welcomeMessage);
  visit("CustomStatus", &Data::customStatus, &Fields::customStatus);
  visit("PhoneNumber", &Data::phoneNumber, &Fields::phoneNumber);
  visit("ContactEmailAddress", &Data::contactEmailAddress, &Fields::contactEmailAddress);
  visit("WebAddress", &Data::webAddress, &Fields::webAddress);
  visit("ShowMap", &Data::showMap, &Fields::showMap);
  visit("Badge", &Data::badge, &Fields::badge);
  visit("CommentsEnabled", &Data::commentsEnabled, &Fields::commentsEnabled);
  visit("Searchable", &Data::searchable, &Fields::searchable);
  visit("IsPrivate", &Data::isPrivate, &Fields::isPrivate);
  visit("MediaStorageAuthHeader", &Data::mediaStorageAuthHeader, &Fields::mediaStorageAuthHeader);
  visit("MediaStorageUrl", &Data::mediaStorageUrl, &Fields::mediaStorageUrl);
  visit("IsFlagged", &Data::isFlagged, &Fields::isFlagged);
  visit("FlagCount", &Data::flagCount, &Fields::flagCount);
  visit("CategoryId", &Data::categoryId, &Fields::categoryId);
  visit("SubCategoryId", &Data::subCategoryId, &Fields::subCategoryId);
  visit("IsBlocked", &Data::isBlocked, &Fields::isBlocked);
  visit("MinAge", &Data::minAge, &Fields::minAge);
}

// "D.ChannelDataId, …, D.MinAge from ChannelData D"
const SqlText& loadSelect() {
  static const SqlText text = [] {
    SqlText sql =
        Sql("select D.ChannelDataId, D.ExternalId, D.ImagePath, D.PrivateChannelLimit,"
            " D.ImageUrlIsDirty, D.OfficeHoursTimezone");
    forEachColumn([&](Sql column, auto, auto) { sql = std::move(sql) + ", D." + column; });
    return std::move(sql) + " from ChannelData D";
  }();
  return text;
}

std::string idText(const ChannelData::Fields& fields) {
  return fields.id ? "row id=" + std::to_string(*fields.id)
                   : "channelId=" + fields.externalId.value_or("");
}

}  // namespace

void ChannelData::prv_take(const Fields& fields) {
  externalId = fields.externalId;
  imagePath = fields.imagePath;
  privateChannelLimit = fields.privateChannelLimit;
  isRestricted = fields.isRestricted;
  forEachColumn([&](Sql, auto member, auto field) {
    if (fields.*field) this->*member = *(fields.*field);
  });
}

ChannelData::ChannelData(const Fields& fields) {
  prv_take(fields);
  if (fields.officeHours) officeHours = ChannelOfficeHours(*fields.officeHours);
}

ChannelData::ChannelData(MasterDb& db, const Fields& fields) {
  prv_take(fields);
  imageUrlIsDirty = imageUrl && !imagePath;
  try {
    db::Transaction transaction(db);
    Insert insert(db, "ChannelData");
    insert.put("ExternalId", externalId)
        .put("PrivateChannelLimit", privateChannelLimit)
        .put("ImageUrlIsDirty", imageUrlIsDirty);
    if (imagePath) {
      insert.put("ImagePath", std::filesystem::path(*imagePath).filename().string());
    }
    forEachColumn([&](Sql column, auto member, auto) { insert.put(column, this->*member); });
    id = insert.run();
    if (fields.officeHours) {
      if (!ChannelOfficeHours::update(db, *fields.officeHours)) {
        throw yul::db::db_error("Failed to update office hours for channel with row id=" +
                                std::to_string(*id));
      }
      officeHours =
          ChannelOfficeHours(db, *id, fields.officeHours->timezone.value_or(std::nullopt));
    }
    kmx::data::files::recreateDirectory(getDirectory(db, *id), db.config().channelsDirectoryMode);
    transaction.commit();
  } catch (const std::filesystem::filesystem_error& e) {
    throw yul::db::db_error(e.what());
  }
}

void ChannelData::prv_load(MasterDb& db, Query& row) {
  row >> id >> externalId >> imagePath >> privateChannelLimit >> imageUrlIsDirty >>
      officeHours.timezone;
  forEachColumn([&](Sql, auto member, auto) { row >> this->*member; });
  if (imagePath) imagePath = prv_imagePath(db, *id, *imagePath);
  officeHours = ChannelOfficeHours(db, *id, officeHours.timezone);
}

ChannelData::ChannelData(MasterDb& db, std::int64_t id) {
  Query row(db, loadSelect() + " where D.ChannelDataId = @id");
  if (!row.bind("@id", id).next()) throw not_found("No ChannelData with id=" + std::to_string(id));
  prv_load(db, row);
}

ChannelData::ChannelData(MasterDb& db, const std::string& externalId) {
  Query row(db, loadSelect() + " where D.ExternalId = @externalId");
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("No ChannelData with channelId=" + externalId);
  }
  prv_load(db, row);
}

bool ChannelData::apply(MasterDb& db, const Fields& fields) {
  if (!fields.id && !fields.externalId) {
    YUL_LOG(2) << className << ": Apply requires either id or externalId to be set";
    return false;
  }
  if (fields.imagePath) {
    YUL_LOG(2) << className << ": Cannot apply changes to imagePath";
    return false;
  }
  bool applied = false;
  succeeds(
      className, ": Failed to apply changes to ChannelData with " + idText(fields) + ": ", [&] {
        db::Transaction transaction(db);
        const auto id = fields.id ? *fields.id : getId(db, *fields.externalId);
        Update update(db, "ChannelData");
        update.where("ChannelDataId", id).set("PrivateChannelLimit", fields.privateChannelLimit);
        forEachColumn([&](Sql column, auto, auto field) { update.set(column, fields.*field); });
        if (fields.imageUrl && *fields.imageUrl) {
          const auto stored =
              Query(db, "select ImageUrl from ChannelData where ChannelDataId = @id")
                  .bind("@id", id)
                  .value<std::optional<std::string>>();
          if (stored != *fields.imageUrl) {
            YUL_LOG(6) << className << ": ImageUrl is changing for channel data id=" << id
                       << "; flagging image URL as dirty";
            update.put("ImageUrlIsDirty", true);
          }
        } else if (fields.imageUrl) {
          YUL_LOG(5) << className << ": ImageUrl is being cleared for channel data id=" << id
                     << "; clearing ImagePath as well";
          update.put("ImageUrlIsDirty", false).put("ImagePath", std::nullopt);
        }
        if (!update.run()) {
          YUL_LOG(2) << className << ": Error updating ChannelData with row id=" << id;
          return;
        }
        if (fields.externalId) {
          Query(db,
                "update ChannelData set ExternalId = @externalId"
                " where ChannelDataId = @id and ExternalId is null")
              .bind("@externalId", *fields.externalId)
              .bind("@id", id)
              .run();
        }
        if (fields.officeHours && !ChannelOfficeHours::update(db, *fields.officeHours)) return;
        transaction.commit();
        applied = true;
      });
  return applied;
}

bool ChannelData::exists(MasterDb& db, const std::string& externalId) {
  return Query(db, "select 1 from ChannelData where ExternalId = @externalId")
      .bind("@externalId", externalId)
      .next();
}

bool ChannelData::exists(MasterDb& db, std::int64_t id) {
  return Query(db, "select 1 from ChannelData where ChannelDataId = @id").bind("@id", id).next();
}

bool ChannelData::isPrivateChannel(MasterDb& db, const std::string& externalId) {
  return Query(db, "select 1 from ChannelData where ExternalId = @externalId and IsPrivate = 1")
      .bind("@externalId", externalId)
      .next();
}

bool ChannelData::isChatEnabled(MasterDb& db, std::int64_t id) try {
  return Query(db, "select 1 from ChannelData where ChannelDataId = @id and ChatEnabled = 1")
      .bind("@id", id)
      .next();
} catch (const yul::db::db_error&) {
  return false;
}

bool ChannelData::isReferenced(MasterDb& db, std::optional<std::int64_t> id,
                               const std::optional<std::string>& externalId) {
  if (id && Query(db, "select 1 from Channels where ChannelId = @id").bind("@id", *id).next()) {
    return true;
  }
  return externalId &&
         Query(db,
               "select 1 from FeaturedChannels where ChannelExternalId = @externalId"
               " union select 1 from ChannelRecommendations where ChannelExternalId = @externalId")
             .bind("@externalId", *externalId)
             .next();
}

bool ChannelData::isReferenced(MasterDb& db, const std::string& externalId) {
  return isReferenced(db, std::nullopt, externalId);
}

namespace {
// A column of the channel with the external id.
template <class T>
T columnOf(MasterDb& db, const std::string& externalId, Sql column) {
  Query row(db, Sql("select ") + column + " from ChannelData where ExternalId = @externalId");
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("No channel data with channelId=" + externalId);
  }
  T value;
  row >> value;
  return value;
}
}  // namespace

std::int64_t ChannelData::getId(MasterDb& db, const std::string& externalId) {
  return columnOf<std::int64_t>(db, externalId, "ChannelDataId");
}

std::optional<std::uint32_t> ChannelData::getMinAge(MasterDb& db, const std::string& externalId) {
  return columnOf<std::optional<std::uint32_t>>(db, externalId, "MinAge");
}

std::optional<std::uint64_t> ChannelData::getLastModificationTime(MasterDb& db,
                                                                  const std::string& externalId) {
  return columnOf<std::optional<std::uint64_t>>(db, externalId, "LastModificationTime");
}

std::optional<std::string> ChannelData::findExternalId(MasterDb& db, std::int64_t id) {
  Query row(db, "select ExternalId from ChannelData where ChannelDataId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("No channel data with row id=" + std::to_string(id));
  }
  std::optional<std::string> externalId;
  row >> externalId;
  return externalId;
}

std::string ChannelData::getExternalId(MasterDb& db, std::int64_t id) {
  const auto externalId = findExternalId(db, id);
  if (!externalId) {
    throw yul::db::db_error("ExternalId is not known for Channel with id=" + std::to_string(id));
  }
  return *externalId;
}

bool ChannelData::loadMinAges(MasterDb& db, std::map<std::string, std::uint32_t>& ages) {
  ages.clear();
  return succeeds(className, ": Failed to retrieve channels' minAge: ", [&] {
    Query rows(db,
               "select ExternalId, MinAge from ChannelData"
               " where MinAge is not null and ExternalId is not null");
    while (rows.next()) {
      std::string externalId;
      std::uint32_t age;
      rows >> externalId >> age;
      ages.emplace(std::move(externalId), age);
    }
  });
}

std::string ChannelData::getDirectory(MasterDb& db, std::int64_t id) {
  return std::filesystem::path(db.config().channelsDirectory) / std::to_string(id);
}

std::string ChannelData::getDirectory(MasterDb& db) const {
  return id ? getDirectory(db, *id) : std::string();
}

std::string ChannelData::prv_imagePath(MasterDb& db, std::int64_t id, const std::string& name) {
  return getDirectory(db, id) / std::filesystem::path(name).relative_path();
}

}  // namespace kmx::channels::data
