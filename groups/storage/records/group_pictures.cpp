#include <algorithm>
#include <map>

#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/storage/database_manager.h"

namespace kgx::database {

namespace {

using data::GroupPicture;
using yul::db::Query;

std::uint64_t timeOf(const std::string& key) { return data::PictureId::timeOf(key); }

}  // namespace

DatabaseManager::Timestamps DatabaseManager::prv_pictureTimestamps(std::uint32_t groupId) {
  Timestamps timestamps;
  Query rows(*this, "select Key from KGXRecords where GroupId = @groupId and TableId = @tableId");
  rows.bind("@groupId", groupId).bind("@tableId", prv_expectTableId(groupId, tables::pictures));
  for (const auto& key : rows.column<std::string>()) timestamps.push_back(timeOf(key));
  YUL_LOG(6) << managerName << "::getAllPictures: Found " << timestamps.size()
             << " timestamps in groupId=" << groupId;
  return timestamps;
}

// The pictures that have a caption, in the order of the timestamps. What belongs to them is read
// for these keys only, or whole.
void DatabaseManager::prv_buildPictures(std::uint32_t groupId, const Timestamps& timestamps,
                                        const std::optional<std::vector<std::string>>& keys,
                                        Pictures& pictures) {
  const auto read = [&](const char* table) {
    Records records;
    keys ? getRecords(groupId, table, *keys, records) : getRecords(groupId, table, records);
    return records;
  };
  std::map<std::uint64_t, GroupPicture> found;
  for (const auto time : timestamps) found[time] = {.db = this, .groupId = groupId};

  const std::uint64_t now = utils::certainNowMs();
  for (const auto& record : read(tables::pictureCaptions)) {
    const auto time = timeOf(record.key);
    const auto picture = found.find(time);
    if (picture == found.end()) continue;
    if (record.expiry && *record.expiry < now) {
      callbacks_.deletePicture(utils::makeGroupPictureUri(groupId, time), true);
    } else if (record.text() && !picture->second.timestamp) {
      picture->second.timestamp = time;
      picture->second.groupContactUri = getCreatorUri(groupId, record);
      picture->second.caption = *record.text();
    }
  }
  const auto add = [&](const char* table, auto&& set) {
    for (const auto& record : read(table)) {
      const auto picture = found.find(timeOf(record.key));
      if (picture != found.end()) set(picture->second, record.text());
    }
  };
  add(tables::pictureFiles, [](GroupPicture& picture, const std::string* text) {
    if (text) picture.fileId = *text;
  });
  add(tables::pictureConversations, [](GroupPicture& picture, const std::string* text) {
    if (text) picture.conversation = *text;
  });
  add(tables::favorites,
      [](GroupPicture& picture, const std::string*) { picture.favorite = true; });

  for (const auto time : timestamps) {
    GroupPicture picture = found[time];
    if (picture.timestamp && callbacks_.makeGroupPicture(picture)) {
      pictures.push_back(std::move(picture));
    }
  }
}

bool DatabaseManager::getAllPictures(std::uint32_t groupId, Pictures& pictures) {
  return succeeds(Failure(2, "::getAllPictures: "), [&] {
    prv_buildPictures(groupId, prv_pictureTimestamps(groupId), {}, pictures);
  });
}

void DatabaseManager::getPictures(std::uint32_t groupId, const Timestamps& timestamps,
                                  Pictures& pictures) {
  std::vector<std::string> keys;
  for (const auto time : timestamps) keys.push_back(std::to_string(time));
  prv_buildPictures(groupId, timestamps, keys, pictures);
}

void DatabaseManager::listAllPictures(std::uint32_t groupId, Pictures& pictures) {
  succeeds(Failure(2, "::listAllPictures: "), [&] {
    for (const auto time : prv_pictureTimestamps(groupId)) {
      pictures.push_back({.db = this, .groupId = groupId, .timestamp = time});
    }
  });
}

bool DatabaseManager::getPictureContent(std::uint32_t groupId, std::uint64_t timestamp,
                                        std::string& content) {
  const auto record = getRecord(groupId, tables::pictures, std::to_string(timestamp));
  if (!record || !record->bytes()) {
    YUL_LOG(2) << managerName << "::getPictureContent: Error - Failed to fetch picture data from "
               << "database for picture " << timestamp;
    return false;
  }
  content = *record->bytes();
  return true;
}

std::string DatabaseManager::getPictureCaption(std::uint32_t groupId, std::uint64_t timestamp) {
  const auto record = getRecord(groupId, tables::pictureCaptions, std::to_string(timestamp));
  check(record.has_value(), 6, "::getPictureCaption: Cannot find caption for groupId=", groupId,
        " timestamp=", timestamp);
  return record && record->text() ? *record->text() : std::string();
}

std::string DatabaseManager::getPictureFileId(std::uint32_t groupId, std::uint64_t timestamp) {
  const auto record = getRecord(groupId, tables::pictureFiles, std::to_string(timestamp));
  check(record.has_value(), 6, "::getPictureFileId: Cannot find picture id for group=", groupId,
        " timestamp=", timestamp);
  return record && record->text() ? *record->text() : std::string();
}

bool DatabaseManager::getOldPicturesIfAtLimit(std::uint32_t groupId, Timestamps& timestamps,
                                              std::uint32_t limit) {
  return succeeds(
      Failure(2, "::getOldPicturesIfAtLimit: Error checking  maxPicturesLimit=", limit, " "), [&] {
        const std::uint32_t id = prv_expectTableId(groupId, tables::pictures);
        const std::uint32_t count = prv_tableSize(groupId, id);
        if (count <= limit) return;
        YUL_LOG(6) << managerName << "::getOldPicturesIfAtLimit: will delete " << count - limit
                   << " old pics groupId=" << groupId << " maxPicturesLimit=" << limit
                   << " count=" << count;
        Query rows(*this,
                   "select Key from KGXRecords where GroupId = @groupId "
                   "and TableId = @tableId order by Time limit @count");
        rows.bind("@groupId", groupId).bind("@tableId", id);
        rows.bind("@count", count - limit);
        for (const auto& key : rows.column<std::string>()) timestamps.push_back(timeOf(key));
      });
}

std::optional<DatabaseManager::Comment> DatabaseManager::findLastCommentTimestamp(
    std::uint32_t groupId, std::uint64_t timestamp) {
  return orElse(std::optional<Comment>(),
                Failure(2, "::findLastCommentTimestamp: Error checking  groupId=", groupId,
                        " pictureTimestamp=", timestamp, ": "),
                [&]() -> std::optional<Comment> {
                  const auto record = prv_getLatestRecord(
                      groupId, tables::pictureComments + std::to_string(timestamp));
                  if (!record || !record->time || !record->text() || record->text()->empty()) {
                    YUL_LOG(6) << managerName
                               << "::findLastCommentTimestamp: no comments found for groupId="
                               << groupId << " pictureTimestamp=" << timestamp;
                    return {};
                  }
                  return Comment{record->time, *record->text(), getCreatorUri(groupId, *record)};
                });
}

bool DatabaseManager::getChatPictureRecords(Records& records, std::uint32_t groupId,
                                            const std::string& conversation,
                                            const PictureFilter& filter) {
  return succeeds(Failure(2, "::getChatPictureRecords: "), [&] {
    Records links;
    if (!prv_tableId(groupId, tables::pictureConversations)) return;
    if (!getRecords(groupId, tables::pictureConversations, links)) {
      throw utils::data_error("Can't read the pictures' conversations");
    }
    for (auto& link : links) {
      const auto time = timeOf(link.key);
      if (link.text() && *link.text() == conversation && (!filter.from || time >= *filter.from) &&
          (!filter.before || time < *filter.before) &&
          (!filter.keys || std::ranges::count(*filter.keys, link.key))) {
        records.push_back(std::move(link));
      }
    }
    YUL_LOG(6) << managerName << "::getChatPictureRecords: Found " << records.size()
               << " pictures in groupId=" << groupId
               << " conversation=" << utils::escape(conversation);
  });
}

}  // namespace kgx::database
