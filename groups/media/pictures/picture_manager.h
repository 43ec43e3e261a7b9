#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "groups/forward.h"

namespace kgx::core {

class Gallery;
class IncomingPictures;
class PictureComments;
class PictureDeletion;
class PictureFiles;
class PictureSharing;

// The galleries of groups. A picture is a few records, which carry its thumbnail and caption to all
// members, and two files on each device; in full size it travels through the file store.
class PictureManager {
 public:
  static constexpr char logName[] = "KGX::core::PictureManager";
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    corvina::ImageHelper& imageHelper;
    GroupUriManager& uris;
    ContactManager& contacts;
    NotificationManager& notifications;
    GroupUpdateManager& updates;
    ConversationManager& conversations;
    ChatManager& chats;
    PersistedPictureTransferManager& transfers;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::filesystem::path photosDirectory;
    std::string updateNotice;  // ends the text for members who can't show a picture in a chat
  };

  PictureManager(Neighbours neighbours, Options options);
  ~PictureManager();
  PictureManager(const PictureManager&) = delete;
  PictureManager& operator=(const PictureManager&) = delete;

  // What a member says of its screen.
  static std::string makeResolutionValue(std::uint32_t height, std::uint32_t width);

 private:
  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<PictureFiles> files;
  const std::unique_ptr<Gallery> gallery;  // reading; captions and favourites
  const std::unique_ptr<PictureSharing> sharing;
  const std::unique_ptr<IncomingPictures> incoming;
  const std::unique_ptr<PictureComments> comments;
  const std::unique_ptr<PictureDeletion> deletion;
};

}  // namespace kgx::core
