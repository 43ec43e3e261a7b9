#pragma once

#include "store/messages/transfers/file_transfer.h"

namespace kmx::data {

// A picture in a chat: it is sent in small, and in full size when the receiver asks for it.
class PictureTransfer {
 public:
  struct New {
    std::optional<std::int64_t> largeFileTransferId = {};
    std::optional<std::string> largeUri = {};  // under which the large picture is offered
    std::optional<std::uint64_t> largeAdvertisedSize = {};
    std::optional<std::int64_t> groupId = {};  // of its first picture; -1: this one is the first
  };

  static PictureTransfer add(MasterDb& db, std::int64_t smallFileTransferId, const New& fields);
  PictureTransfer(MasterDb& db, std::int64_t id);
  PictureTransfer(const ListRequest& request, const JsonReader& element);
  // 0 when the file is no picture's.
  static std::int64_t idWithFile(MasterDb& db, std::int64_t fileTransferId);
  static PictureTransfer loadByLargeUri(MasterDb& db, const std::string& largeUri);  // outgoing

  static bool loadAll(const ListRequest& request, std::vector<PictureTransfer>& pictures);
  static bool loadMatching(const ListRequest& request, std::vector<PictureTransfer>& pictures);

  bool isHigherQualityAvailable() const;
  // The transfer of the large picture; null when there can be none.
  const FileTransfer* requestHigherQuality(MasterDb& db);
  bool withdrawLargeOffer(MasterDb& db);  // false when there is none
  std::int64_t countLargeRequests(MasterDb& db, std::int64_t since) const;  // by the recipient

  // Removes finished pictures that no message refers to, with their files and the users that only
  // they referred to. An id also stands for its group. What went is appended.
  static void removeIfCompleted(MasterDb& db, std::vector<std::int64_t>& removed,
                                std::vector<RemovedUser>& removedUsers,
                                const std::string& autoReceiveDirectory,
                                std::optional<std::int64_t> id = std::nullopt,
                                const std::optional<Pin>& pin = std::nullopt,
                                std::optional<std::int64_t> conversationId = std::nullopt);

  void toJson(JsonWriter& element) const;
  // The element for a change to one of its transfers: for "listChange" when that is progress only,
  // else whole, for "listElements".
  static std::string changeToJson(MasterDb& db, const FileTransfer::Changes& changes,
                                  std::int64_t id);

  std::int64_t id = 0;
  std::optional<std::int64_t> groupId;
  FileTransfer small;
  std::optional<FileTransfer> large;  // once it was asked for
  std::optional<std::string> largeUri;
  std::optional<std::uint64_t> largeAdvertisedSize;
  std::string smallPath;  // of an outgoing picture; a group shares the file

 private:
  struct Row;
  PictureTransfer(MasterDb& db, const Row& row);
  static void prv_load(MasterDb& db, db::Query& rows, std::vector<PictureTransfer>& pictures);
  std::string prv_smallPath(MasterDb& db) const;
  void prv_writeStatus(JsonWriter& element, const FileTransfer& transfer) const;
};

std::ostream& operator<<(std::ostream& out, const PictureTransfer& picture);

}  // namespace kmx::data
