#pragma once

#include <regex>

#include "store/record.h"

namespace kmx::data {

// A file on its way from or to a user.
struct FileTransfer {
  struct State {
    YUL_IM_VALUES(std::int32_t, Offered = 0, Progressing = 1, Aborted = 2, Done = 3);
  };
  struct AbortReason {
    YUL_IM_VALUES(std::int32_t, GeneralFailure = 0, LocalUnsupported = 1, RemoteUnsupported = 2,
                  Declined = 3, LocalCancel = 4, RemoteCancel = 5, Expired = 6, TooLarge = 7,
                  WriteError = 8, FileNotFound = 9, AccessDenied = 10, ReadError = 11, Timeout = 12,
                  RemoteInterrupted = 13, TooMany = 14, ConversationEnded = 15,
                  RemoteIdentityChanged = 16, TooManyMessages = 17, CloudServerError = 18,
                  InsufficientMemory = 19);
  };

  struct New {
    std::optional<std::string> path = {};
    std::optional<std::string> suggestedFilename = {};
    State::type state = State::Offered;
    std::optional<AbortReason::type> abortReason = {};
    std::optional<std::uint64_t> totalSize = {};
    std::uint64_t bytesTransferred = 0;
    std::optional<std::string> cloudUrl = {};
    std::optional<std::string> metaData = {};
    std::optional<std::int64_t> groupId = {};  // -1: a group that this transfer leads
  };

  struct Changes {
    void setState(State::type state, std::optional<AbortReason::type> reason = std::nullopt);
    void abort(AbortReason::type reason) { setState(State::Aborted, reason); }
    bool isProgressOnly() const;  // bytesTransferred and nothing else
    void toJson(JsonWriter& element) const;

    std::int64_t id = 0;
    std::optional<State::type> state = {};
    std::optional<AbortReason::type> reason = {};  // of an aborted transfer
    std::optional<std::string> path = {};
    std::optional<std::uint64_t> totalSize = {};
    std::optional<std::uint64_t> bytesTransferred = {};
  };

  FileTransfer(MasterDb& db, std::int64_t id);
  FileTransfer(const ListRequest& request, const JsonReader& element);

  // With a participant of the conversation, who is found by PIN.
  static FileTransfer create(MasterDb& db, std::int64_t conversationId, const Pin& remotePin,
                             bool incoming, const std::string& contentType,
                             const std::string& description, const New& fields);
  // For the large form of a picture, beside its small one.
  static FileTransfer createLarge(MasterDb& db, const FileTransfer& small,
                                  std::optional<std::uint64_t> size);

  // Without the halves of pictures.
  static bool loadAll(const ListRequest& request, std::vector<FileTransfer>& transfers);
  static bool loadMatching(const ListRequest& request, std::vector<FileTransfer>& transfers);
  static bool loadByConversation(MasterDb& db, std::int64_t conversationId,
                                 std::vector<FileTransfer>& transfers);
  // Those in the cloud that wait for the user's answer, of all conversations or of one.
  static bool loadCloudOffers(MasterDb& db, std::optional<std::int64_t> conversationId,
                              std::vector<FileTransfer>& offers);

  static bool update(MasterDb& db, const Changes& changes);
  bool setPath(MasterDb& db, const std::string& path);
  bool abort(MasterDb& db, AbortReason::type reason);
  // Whether it is a small picture that the relay keeps until its recipient is there.
  static bool isOnItsWay(MasterDb& db, std::int64_t id);
  // But what is on its way is done, and what the cloud has for the user waits for him, also when
  // its download was cut off.
  static void abortUnfinished(MasterDb& db, AbortReason::type reason);
  // Moves the paths that match to another folder; the pattern's first group is what stays of them.
  static void rewritePaths(MasterDb& db, const std::string& newDirectory,
                           const std::regex& pattern);

  // The bytes of a file that came whole with its offer.
  static bool storeData(MasterDb& db, std::int64_t id, const std::string& data);
  static bool loadData(MasterDb& db, std::int64_t id, std::string& data);
  static bool removeData(MasterDb& db, std::optional<std::int64_t> id);  // of all without an id

  // Removes finished transfers that nothing refers to any more, with the files that came by
  // themselves, and the users that only they referred to. An id also stands for its group.
  static void removeIfCompleted(MasterDb& db, std::vector<std::int64_t>& removed,
                                std::vector<RemovedUser>& removedUsers,
                                const std::string& autoReceiveDirectory,
                                std::optional<std::int64_t> id = std::nullopt,
                                const std::optional<Pin>& pin = std::nullopt,
                                std::optional<std::int64_t> conversationId = std::nullopt);

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t conversationId = 0;
  ConversationUri conversationUri;  // empty when it is gone or hidden
  std::optional<std::int64_t> groupId;
  Pin remotePin;
  UserUri user;
  std::optional<std::int64_t> participantId;
  std::optional<std::int64_t> contactId;
  bool isIncoming = false;
  State::type state = State::Offered;
  std::optional<AbortReason::type> abortReason;
  std::optional<std::string> path;
  std::string contentType;
  std::string description;
  std::optional<std::string> suggestedFilename;
  std::optional<std::uint64_t> totalSize;
  std::uint64_t bytesTransferred = 0;
  std::optional<std::string> cloudUrl;
  std::optional<std::string> metaData;

 private:
  FileTransfer() = default;
  void prv_read(db::Query& row);
  void prv_insert(MasterDb& db);
};

std::ostream& operator<<(std::ostream& out, const FileTransfer& transfer);
std::ostream& operator<<(std::ostream& out, const FileTransfer::Changes& changes);

}  // namespace kmx::data
