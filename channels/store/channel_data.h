#pragma once

#include <map>

#include "channels/store/office_hours.h"

namespace kmx::channels::data {

// What the channels service tells about a channel. There is such a record of every channel that the
// user reads or owns, and of those that are featured or recommended. Each has a folder of its own
// for its images; the folders' names are the records' ids.
struct ChannelData {
  struct Fields {
    std::optional<std::int64_t> id = {};
    std::optional<std::string> externalId = {};  // stays once it is stored
    Change<std::string> displayName = {};
    Change<std::string> description = {};
    Change<std::string> additionalInfo = {};
    Change<std::string> defaultInvitationMessage = {};
    Change<bool> moderationOn = {};
    Change<std::string> address = {};
    Change<std::string> city = {};
    Change<std::string> country = {};
    Change<double> latitude = {};
    Change<double> longitude = {};
    Change<std::uint64_t> creationTime = {};
    Change<std::uint64_t> lastModificationTime = {};
    Change<std::uint64_t> invitationsSent = {};
    Change<std::uint64_t> invitationsAccepted = {};
    std::optional<bool> chatEnabled = {};
    Change<std::string> imageUrl = {};
    std::optional<std::string> imagePath = {};  // of a new record; later there is setImagePath
    Change<std::string> imageJson = {};
    Change<std::string> welcomeMessage = {};
    Change<std::string> customStatus = {};
    Change<std::string> phoneNumber = {};
    Change<std::string> contactEmailAddress = {};
    Change<std::string> webAddress = {};
    std::optional<bool> showMap = {};
    Change<bool> badge = {};
    std::optional<bool> commentsEnabled = {};
    std::optional<bool> searchable = {};
    std::optional<bool> isPrivate = {};
    std::optional<std::uint32_t> privateChannelLimit = {};
    Change<std::string> mediaStorageAuthHeader = {};
    Change<std::string> mediaStorageUrl = {};
    std::optional<bool> isFlagged = {};
    bool isRestricted = false;  // for this user; not stored
    Change<std::uint64_t> flagCount = {};
    Change<std::uint64_t> categoryId = {};
    Change<std::uint64_t> subCategoryId = {};
    std::optional<bool> isBlocked = {};
    Change<std::uint32_t> minAge = {};
    std::optional<ChannelOfficeHours::Fields> officeHours = {};
  };

  explicit ChannelData(const Fields& fields);       // not stored
  ChannelData(MasterDb& db, const Fields& fields);  // a new one
  ChannelData(MasterDb& db, std::int64_t id);
  ChannelData(MasterDb& db, const std::string& externalId);

  // Changes the record with the fields' id, or else their external id.
  static bool apply(MasterDb& db, const Fields& fields);

  static bool exists(MasterDb& db, const std::string& externalId);
  static bool exists(MasterDb& db, std::int64_t id);
  static bool isPrivateChannel(MasterDb& db, const std::string& externalId);
  static bool isChatEnabled(MasterDb& db, std::int64_t id);  // not when that can't be told
  // Whether the user reads or owns the channel, or it is featured or recommended.
  static bool isReferenced(MasterDb& db, std::optional<std::int64_t> id,
                           const std::optional<std::string>& externalId);
  static bool isReferenced(MasterDb& db, const std::string& externalId);

  // These throw not_found for a channel without a record.
  static std::int64_t getId(MasterDb& db, const std::string& externalId);
  static std::optional<std::uint32_t> getMinAge(MasterDb& db, const std::string& externalId);
  static std::optional<std::uint64_t> getLastModificationTime(MasterDb& db,
                                                              const std::string& externalId);
  static std::optional<std::string> findExternalId(MasterDb& db, std::int64_t id);
  static std::string getExternalId(MasterDb& db, std::int64_t id);  // throws when there is none yet
  // Those that are known, by external id.
  static bool loadMinAges(MasterDb& db, std::map<std::string, std::uint32_t>& ages);

  static std::string getDirectory(MasterDb& db, std::int64_t id);
  std::string getDirectory(MasterDb& db) const;  // empty for a record that isn't stored

  // Records where the image of a URL is; it must be in the channel's folder.
  static bool setImagePath(MasterDb& db, const std::string& externalId, const std::string& imageUrl,
                           const std::string& path);
  static bool setImagePath(MasterDb& db, std::int64_t id, const std::string& path);
  static bool clearImagePath(MasterDb& db, const std::string& externalId);
  static bool needsImageDownload(MasterDb& db, const std::string& externalId);
  bool needsImageDownload() const { return imageUrlIsDirty || imageFileMissing(imagePath); }
  static bool imageFileMissing(const std::optional<std::string>& path);

  // At start: a folder for each record, and no others; then file names in place of paths.
  static void syncDirectories(MasterDb& db);
  static void migrateImagePaths(MasterDb& db);

  // Removes the record with all posts, comments and files, whether or not something refers to it.
  static bool remove(MasterDb& db, std::int64_t id,
                     const std::optional<std::string>& externalId = std::nullopt);
  // Only if nothing does; then `removed` tells the channel's URI. True also when it stays.
  static bool removeIfUnreferenced(MasterDb& db, std::int64_t id,
                                   const std::optional<std::string>& externalId,
                                   std::optional<ChannelExternalUri>& removed);
  static bool removeIfUnreferenced(MasterDb& db, const std::string& externalId,
                                   std::optional<ChannelExternalUri>& removed);
  static bool removeIfUnreferenced(MasterDb& db, std::int64_t id,
                                   std::optional<ChannelExternalUri>& removed);
  static bool removeUnreferenced(MasterDb& db, std::vector<ChannelExternalUri>& removed);

  std::optional<std::int64_t> id;
  std::optional<std::string> externalId;
  std::optional<std::string> displayName;
  std::optional<std::string> description;
  std::optional<std::string> additionalInfo;
  std::optional<std::string> defaultInvitationMessage;
  std::optional<bool> moderationOn;
  std::optional<std::string> address;
  std::optional<std::string> city;
  std::optional<std::string> country;
  std::optional<double> latitude;
  std::optional<double> longitude;
  std::optional<std::uint64_t> creationTime;
  std::optional<std::uint64_t> lastModificationTime;
  std::optional<std::uint64_t> invitationsSent;
  std::optional<std::uint64_t> invitationsAccepted;
  bool chatEnabled = false;
  std::optional<std::string> imageUrl;
  std::optional<std::string> imagePath;  // of the file, whole
  std::optional<std::string> imageJson;
  std::optional<std::string> welcomeMessage;
  std::optional<std::string> customStatus;
  std::optional<std::string> phoneNumber;
  std::optional<std::string> contactEmailAddress;
  std::optional<std::string> webAddress;
  bool showMap = false;
  std::optional<bool> badge;
  bool commentsEnabled = false;
  bool searchable = false;
  bool isPrivate = false;
  std::optional<std::uint32_t> privateChannelLimit;
  std::optional<std::string> mediaStorageAuthHeader;  // a secret
  std::optional<std::string> mediaStorageUrl;
  bool isFlagged = false;
  bool isRestricted = false;  // only as the fields had it
  std::optional<std::uint64_t> flagCount;
  std::optional<std::uint64_t> categoryId;
  std::optional<std::uint64_t> subCategoryId;
  bool isBlocked = false;
  std::optional<std::uint32_t> minAge;
  bool imageUrlIsDirty = false;  // the file isn't that of the URL
  ChannelOfficeHours officeHours;

 private:
  static std::string prv_imagePath(MasterDb& db, std::int64_t id, const std::string& name);
  void prv_take(const Fields& fields);
  void prv_load(MasterDb& db, db::Query& row);
};

}  // namespace kmx::channels::data
