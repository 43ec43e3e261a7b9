/*
 * Stores file transfers as rows of FileTransfers, finds them again and turns them into JSON. One
 * shared select feeds prv_read for the constructor and the loaders, while prv_insert writes the
 * row for both create and createLarge. Later changes travel as a Changes value, which update
 * writes and toJson can report; setPath and abort alter the object in memory only once that write
 * has succeeded. Constructors and creating functions let exceptions out, whereas loading, updating
 * and removing run inside succeeds, which turns an exception into false. Removal works in two
 * steps, first collecting ids, then deleting, and reports what went only after its transaction has
 * committed.
 */
#include "store/messages/transfers/file_transfer.h"

#include <filesystem>
#include <sstream>

#include "runtime/json/logged_json.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/messages/texts/text_message.h"
#include "store/people/user.h"
#include "store/query.h"

namespace kmx::data {

using db::Bytes;
using db::Query;
using db::Sql;
using db::SqlText;
using db::Update;

namespace {

constexpr std::string_view className = "kmx::data::FileTransfer";

// The columns stand in the order in which prv_read extracts them, so both must change together.
// The left join keeps a transfer whose conversation row is gone; its UriId is then null. Clauses
// appended to this text rely on the aliases F and C.
constexpr Sql baseSelect =
    "select F.FileTransferId, F.ConversationId, C.UriId, F.GroupId, F.RemotePin, F.UserId,"
    " F.ParticipantId, F.ContactId, F.Incoming, F.State, F.AbortReason, F.Path, F.ContentType,"
    " F.Description, F.SuggestedFilename, F.TotalSize, F.BytesTransferred, F.CloudUrl, F.MetaData"
    " from FileTransfers F left join Conversations C on C.ConversationId = F.ConversationId";

// Leaves out transfers that are the small or large half of a picture. It opens the where clause
// itself, so callers append further conditions with "and", and it needs FileTransfers under the
// alias F.
constexpr Sql isNoPicture =
    " where not exists (select 1 from PictureTransfers P"
    " where P.SmallFileTransferId = F.FileTransferId)"
    " and not exists (select 1 from PictureTransfers P"
    " where P.LargeFileTransferId = F.FileTransferId)";

// The state of the message follows its last packet to each recipient. Without the order that
// "cross" gives it, SQLite may read all that was ever sent to one.
constexpr Sql isOnItsWaySql =
    " State = 1 and not Incoming and BytesTransferred = TotalSize"
    " and exists (select 1 from PictureTransfers P cross join TextMessages T"
    " on T.PictureTransferId = coalesce(P.GroupId, P.PictureTransferId)"
    " cross join RecipientStates RS on RS.TextMessageId = T.TextMessageId"
    " and RS.ParticipantId = FileTransfers.ParticipantId and RS.State in (3, 4, 5)"
    " where P.SmallFileTransferId = FileTransfers.FileTransferId)";
// The SQL above spells these states as bare numbers, so renumbering either enum has to stop the
// build here. That text also names FileTransfers without an alias, unlike isNoPicture, and fits
// only statements that do the same. A null TotalSize makes its comparison null, so a transfer of
// unknown size does not count as on its way.
static_assert(FileTransfer::State::Progressing == 1);
// Guards both ends of the list 3, 4, 5 in the SQL, from Sent to Read.
static_assert(TextMessage::State::Sent == 3 && TextMessage::State::Read == 5);

// JSON readers see "Request" for an offered transfer; other states go out under their enum names.
// Both toJson methods use this, so a full record and a change report the same word for the same
// state.
std::string_view statusName(FileTransfer::State::type state) {
  return state == FileTransfer::State::Offered ? "Request" : nameOf(state);
}

}  // namespace

// Fills the object from the current row of a query built on baseSelect; the caller must have
// stepped to a row with next() first.
void FileTransfer::prv_read(Query& row) {
  std::optional<std::string> uriId;
  std::int64_t userId;
  row >> id >> conversationId >> uriId >> groupId >> remotePin >> userId >> participantId >>
      contactId >> isIncoming >> state >> abortReason >> path >> contentType >> description >>
      suggestedFilename >> totalSize >> bytesTransferred >> cloudUrl >> metaData;
  // A null UriId leaves conversationUri as it was default-constructed, which is how a transfer
  // without a visible conversation is recognised.
  if (uriId) conversationUri = ConversationUri(*uriId);
  user = UserUri(userId);
}

FileTransfer::FileTransfer(MasterDb& db, std::int64_t id) {
  Query row(db, baseSelect + " where F.FileTransferId = @id");
  if (!row.bind("@id", id).next()) {
    // A constructor has no other way to report a missing row, so code that takes an id from
    // outside must expect not_found.
    throw not_found("No FileTransfer with id=" + std::to_string(id));
  }
  prv_read(row);
}

// Takes just the id from the JSON element and loads the rest from the database, so other members
// of the element have no effect on the object.
FileTransfer::FileTransfer(const ListRequest& request, const JsonReader& element)
    : FileTransfer(request.db, idMember(element)) {}

// Writes the fields as they stand, apart from id, which SQLite assigns, and conversationUri, which
// is not a column here but comes from the join when reading.
void FileTransfer::prv_insert(MasterDb& db) {
  Query(db,
        "insert into FileTransfers (ConversationId, GroupId, RemotePin, UserId, ParticipantId,"
        " ContactId, Incoming, State, AbortReason, Path, ContentType, Description,"
        " SuggestedFilename, TotalSize, BytesTransferred, CloudUrl, MetaData)"
        " values (@conversationId, @groupId, @pin, @userId, @participantId, @contactId, @incoming,"
        " @state, @reason, @path, @contentType, @description, @filename, @totalSize, @bytes,"
        " @cloudUrl, @metaData)")
      .bind("@conversationId", conversationId)
      .bind("@groupId", groupId)
      .bind("@pin", remotePin)
      .bind("@userId", user.value())
      .bind("@participantId", participantId)
      .bind("@contactId", contactId)
      .bind("@incoming", isIncoming)
      .bind("@state", state)
      .bind("@reason", abortReason)
      .bind("@path", path)
      .bind("@contentType", contentType)
      .bind("@description", description)
      .bind("@filename", suggestedFilename)
      .bind("@totalSize", totalSize)
      .bind("@bytes", bytesTransferred)
      .bind("@cloudUrl", cloudUrl)
      .bind("@metaData", metaData)
      .run();
  // Has to follow the insert directly: another insert on the same connection would replace the
  // rowid that is picked up here.
  id = db.database().lastInsertRowid();
}

// Looks up the participant, inserts the row, completes its group and reads it back, all in one
// transaction, so a failure at any step leaves no half-made transfer behind.
FileTransfer FileTransfer::create(MasterDb& db, std::int64_t conversationId, const Pin& remotePin,
                                  bool incoming, const std::string& contentType,
                                  const std::string& description, const New& fields) {
  db::Transaction transaction(db);
  FileTransfer transfer;
  {
    // The PIN may belong to the user or be the owner's PIN of a channel, hence the union over both
    // columns. The left join lets a participant without a contact through, with contactId left
    // empty. If several participants match, the first row is taken and no order is promised.
    Query row(db,
              "select P.ParticipantId, P.UserId, K.ContactId from Participants P"
              " left join Contacts K on K.UserId = P.UserId"
              " where P.ConversationId = @conversationId and P.UserId in (select UserId from Users"
              " where Pin = @pin union all select UserId from Users where ChannelOwnerPin = @pin)");
    if (!row.bind("@conversationId", conversationId).bind("@pin", remotePin).next()) {
      throw yul::db::db_error("No participant for the file transfer's PIN in conversation id=" +
                              std::to_string(conversationId));
    }
    std::int64_t userId;
    row >> transfer.participantId >> userId >> transfer.contactId;
    transfer.user = UserUri(userId);
  }
  transfer.conversationId = conversationId;
  transfer.remotePin = remotePin;
  transfer.isIncoming = incoming;
  transfer.contentType = contentType;
  transfer.description = description;
  transfer.path = fields.path;
  transfer.suggestedFilename = fields.suggestedFilename;
  transfer.state = fields.state;
  transfer.abortReason = fields.abortReason;
  transfer.totalSize = fields.totalSize;
  transfer.bytesTransferred = fields.bytesTransferred;
  transfer.cloudUrl = fields.cloudUrl;
  transfer.metaData = fields.metaData;
  // An empty optional also differs from -1, so it is copied and the transfer stays without a
  // group. Only -1 is held back, because the id it stands for does not exist before the insert.
  if (fields.groupId != -1) transfer.groupId = fields.groupId;
  transfer.prv_insert(db);
  if (fields.groupId == -1) {
    // The leader's group is its own id. With a new row of id 7, GroupId becomes 7, and later
    // members are created with groupId 7.
    Query(db, "update FileTransfers set GroupId = @id where FileTransferId = @id")
        .bind("@id", transfer.id)
        .run();
  }
  // Read back before the commit, since the object built above lacks conversationUri and, for a
  // leader, the group id.
  FileTransfer stored(db, transfer.id);
  transaction.commit();
  return stored;
}

// Starts from a copy, so conversation, participant, content type and description match the small
// picture, then resets what belongs to one file's progress. The insert replaces the copied id; the
// returned object is not read back, and its conversationUri is the one that small carried.
FileTransfer FileTransfer::createLarge(MasterDb& db, const FileTransfer& small,
                                       std::optional<std::uint64_t> size) {
  FileTransfer large = small;
  large.groupId.reset();
  large.state = State::Offered;
  large.abortReason.reset();
  // For an incoming picture the copied path would point at the small file. An outgoing one keeps
  // the path it was given.
  if (small.isIncoming) large.path.reset();
  large.totalSize = size;
  large.bytesTransferred = 0;
  large.cloudUrl.reset();
  large.metaData.reset();
  large.prv_insert(db);
  return large;
}

// Passes on the database alone, so criteria in the request are ignored.
bool FileTransfer::loadAll(const ListRequest& request, std::vector<FileTransfer>& transfers) {
  return loadMatching({.db = request.db}, transfers);
}

// Criteria narrow the result and combine: with both groupId and conversationUri, a transfer must
// match both. Without criteria it yields whatever has a conversation URI and is no half of a
// picture. If it returns false, the vector may already hold some rows and should be discarded.
bool FileTransfer::loadMatching(const ListRequest& request, std::vector<FileTransfer>& transfers) {
  transfers.clear();
  std::optional<std::int64_t> groupId;
  std::optional<ConversationUri> uri;
  // Parsed outside succeeds, so an exception from a malformed criterion reaches the caller instead
  // of becoming false.
  if (request.criteria) {
    YUL_LOG(6) << className << ": matching criteria: " << yul::json::loggedJson(*request.criteria);
    groupId = request.criteria->getOptionalInt64FromString("groupId");
    uri = request.criteria->getOptional<ConversationUri>("conversationUri");
  }
  return succeeds(className, ": Error retrieving file transfers: ", [&] {
    SqlText sql = baseSelect + isNoPicture + " and C.UriId is not null";
    if (groupId) sql += " and F.GroupId = @groupId";
    if (uri) {
      sql +=
          " and F.ConversationId = (select ConversationId from Conversations where UriId = @uriId)";
    }
    Query rows(request.db, sql);
    // Binds under the same conditions that added the placeholders above; the two must stay in
    // step.
    if (groupId) rows.bind("@groupId", *groupId);
    if (uri) rows.bind("@uriId", uri->value());
    while (rows.next()) transfers.emplace_back(FileTransfer()).prv_read(rows);
  });
}

// Unlike loadMatching, this does not ask for a UriId, so it also finds transfers of a conversation
// that has none.
bool FileTransfer::loadByConversation(MasterDb& db, std::int64_t conversationId,
                                      std::vector<FileTransfer>& transfers) {
  transfers.clear();
  return succeeds(className, ": Error retrieving a conversation's file transfers: ", [&] {
    Query rows(db, baseSelect + isNoPicture + " and F.ConversationId = @id");
    rows.bind("@id", conversationId);
    while (rows.next()) transfers.emplace_back(FileTransfer()).prv_read(rows);
  });
}

// Appends to offers without clearing it first, and does not filter out halves of pictures. Its
// condition is the same one that abortUnfinished spares, so these offers are still found after
// that call.
bool FileTransfer::loadCloudOffers(MasterDb& db, std::optional<std::int64_t> conversationId,
                                   std::vector<FileTransfer>& offers) {
  return succeeds(className, ": Error retrieving cloud offers: ", [&] {
    SqlText sql = baseSelect + " where F.State = @offered and F.Incoming and F.CloudUrl not null";
    if (conversationId) sql += " and F.ConversationId = @conversationId";
    Query rows(db, sql);
    rows.bind("@offered", State::Offered);
    if (conversationId) rows.bind("@conversationId", *conversationId);
    while (rows.next()) offers.emplace_back(FileTransfer()).prv_read(rows);
  });
}

// Keeps state and reason consistent: an abort without a reason gets GeneralFailure, and a reason
// given with another state is dropped. For example, Progressing with TooLarge ends up with no
// reason.
void FileTransfer::Changes::setState(State::type value, std::optional<AbortReason::type> why) {
  state = value;
  reason = value == State::Aborted ? std::optional(why.value_or(AbortReason::GeneralFailure))
                                   : std::nullopt;
}

// The reason is not checked, because setState sets one only together with a state.
bool FileTransfer::Changes::isProgressOnly() const {
  return bytesTransferred && !state && !path && !totalSize;
}

// Writes the fields that are present and leaves the other columns alone, so a change of path does
// not disturb state or progress.
bool FileTransfer::update(MasterDb& db, const Changes& changes) {
  std::ostringstream text;
  text << ": Can't update FileTransfer id=" << changes.id << " with " << changes << ": ";
  return succeeds(className, text.str(), [&] {
    Update update(db, "FileTransfers");
    update.set("State", changes.state)
        .set("Path", changes.path)
        .set("TotalSize", changes.totalSize)
        .set("BytesTransferred", changes.bytesTransferred);
    // Uses put, not set, because an empty reason must be written too: when an aborted transfer
    // moves to Progressing, the old reason has to become null. Without a state change the column
    // is left untouched.
    if (changes.state) update.put("AbortReason", changes.reason);
    update.where("FileTransferId", changes.id).run();
  });
}

// Goes to the database first, so that after a failure the object still shows the path that is
// stored.
bool FileTransfer::setPath(MasterDb& db, const std::string& value) {
  if (!update(db, {.id = id, .path = value})) return false;
  path = value;
  return true;
}

bool FileTransfer::abort(MasterDb& db, AbortReason::type reason) {
  Changes changes{.id = id};
  changes.abort(reason);
  if (!update(db, changes)) return false;
  state = State::Aborted;
  abortReason = reason;
  return true;
}

// Answers false also when the query fails, so false does not prove that the transfer has arrived
// or stopped.
bool FileTransfer::isOnItsWay(MasterDb& db, std::int64_t id) {
  bool isFound = false;
  succeeds([&] {
    isFound =
        Query(db, Sql("select 1 from FileTransfers where FileTransferId = @id and") + isOnItsWaySql)
            .bind("@id", id)
            .next();
  });
  return isFound;
}

// Three updates whose order matters, since each earlier one takes rows out of reach of the last.
// An outgoing small picture that is fully sent becomes Done. An incoming cloud download stopped at
// 300 of 1000 bytes becomes Offered with 0 bytes. What then is neither finished nor a cloud offer
// is aborted, such as an incoming transfer without a CloudUrl.
void FileTransfer::abortUnfinished(MasterDb& db, AbortReason::type reason) {
  const auto text = ": Can't mark unfinished FileTransfers as " + std::string(nameOf(reason)) +
                    "; leaving them as is: ";
  succeeds(className, text, [&] {
    Query(db, Sql("update FileTransfers set State = @done where") + isOnItsWaySql)
        .bind("@done", State::Done)
        .run();
    // Without this step an interrupted download would still be Progressing, and the next statement
    // would abort it although the cloud can deliver it again.
    Query(db,
          "update FileTransfers set BytesTransferred = 0, State = @offered"
          " where State = @progressing and Incoming and CloudUrl not null")
        .bind("@offered", State::Offered)
        .bind("@progressing", State::Progressing)
        .run();
    Query(db,
          "update FileTransfers set State = @aborted, AbortReason = @reason"
          " where State not in (@aborted, @done)"
          " and not (State = @offered and Incoming and CloudUrl not null)")
        .bind("@offered", State::Offered)
        .bind("@aborted", State::Aborted)
        .bind("@reason", reason)
        .bind("@done", State::Done)
        .run();
  });
}

void FileTransfer::rewritePaths(MasterDb& db, const std::string& newDirectory,
                                const std::regex& pattern) {
  // Joining an empty directory with "files/x" would give the relative path "files/x", and the old
  // location would be lost.
  if (newDirectory.empty()) {
    YUL_LOG(2) << className << ": Refusing to update paths with empty home directory";
    return;
  }
  // Without a group, match.str(1) is empty and each matching path would shrink to the bare new
  // directory.
  if (pattern.mark_count() < 1) {
    YUL_LOG(2) << className << ": Refusing to update paths with regex lacking a sub-expression";
    return;
  }
  YUL_LOG(5) << className << ": Rewriting all paths matching the old home directory";
  succeeds(className, ": Can't rewrite paths of FileTransfers: ", [&] {
    db::Transaction transaction(db);
    // New paths are collected first and written after the query has ended, because updating a
    // table while a select steps through it can change which rows the select still returns.
    std::vector<std::pair<std::int64_t, std::string>> moved;
    {
      Query rows(db, "select FileTransferId, Path from FileTransfers where Path is not null");
      while (rows.next()) {
        std::int64_t id;
        std::string path;
        rows >> id >> path;
        // The pattern must match the whole path. With "/old/home/(.*)" and the new directory
        // "/new", "/old/home/files/x" becomes "/new/files/x". The group must not begin with a
        // slash: joining an absolute path discards the directory before it.
        if (std::smatch match; std::regex_match(path, match, pattern)) {
          moved.emplace_back(id, (std::filesystem::path(newDirectory) / match.str(1)).string());
        }
      }
    }
    for (const auto& [id, path] : moved) {
      Update(db, "FileTransfers").put("Path", path).where("FileTransferId", id).run();
    }
    transaction.commit();
  });
}

// Storing again for the same id replaces the earlier bytes. They are bound as Bytes rather than as
// text, so zero bytes inside survive.
bool FileTransfer::storeData(MasterDb& db, std::int64_t id, const std::string& data) {
  const auto text = ": Can't store data of FileTransfer id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "insert or replace into FileTransferData (FileTransferId, Data) values (@id, @data)")
        .bind("@id", id)
        .bind("@data", Bytes{data})
        .run();
  });
}

bool FileTransfer::loadData(MasterDb& db, std::int64_t id, std::string& data) {
  const auto text = ": Can't load data of FileTransfer id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query row(db, "select Data from FileTransferData where FileTransferId = @id");
    // Thrown inside succeeds, so a transfer without stored data yields false, just like a database
    // error.
    if (!row.bind("@id", id).next()) throw not_found("no data");
    row >> yul::db::blob(data);
  });
}

bool FileTransfer::removeData(MasterDb& db, std::optional<std::int64_t> id) {
  return succeeds(className, ": Can't remove data of FileTransfer: ", [&] {
    if (id) {
      Query(db, "delete from FileTransferData where FileTransferId = @id").bind("@id", *id).run();
    } else {
      Query(db, "delete from FileTransferData").run();
    }
  });
}

// Deletes finished transfers that no message shows, either directly or through the leader of their
// group. The optional filters combine, and without any of them the whole table is considered. Both
// output vectors are appended to, not cleared.
void FileTransfer::removeIfCompleted(MasterDb& db, std::vector<std::int64_t>& removed,
                                     std::vector<RemovedUser>& removedUsers,
                                     const std::string& autoReceiveDirectory,
                                     std::optional<std::int64_t> id, const std::optional<Pin>& pin,
                                     std::optional<std::int64_t> conversationId) {
  // Results are gathered in locals, so that after a rollback the caller's lists do not name rows
  // that still exist.
  std::vector<std::int64_t> ids;
  std::vector<RemovedUser> users;
  const bool done =
      succeeds(className, ": Can't remove completed FileTransfer(s); leaving them as is: ", [&] {
        db::Transaction transaction(db);
        SqlText sql =
            Sql("select F.FileTransferId, F.UserId from FileTransfers F") + isNoPicture +
            " and F.State in (@aborted, @done)"
            " and not exists (select 1 from TextMessages T"
            " where T.FileTransferId = F.FileTransferId)"
            " and not exists (select 1 from TextMessages T where T.FileTransferId = F.GroupId)";
        if (id) sql += " and (F.FileTransferId = @id or F.GroupId = @id)";
        if (pin) sql += " and F.RemotePin = @pin";
        if (conversationId) sql += " and F.ConversationId = @conversationId";

        std::vector<std::int64_t> userIds;
        {
          Query rows(db, sql);
          rows.bind("@aborted", State::Aborted).bind("@done", State::Done);
          if (id) rows.bind("@id", *id);
          if (pin) rows.bind("@pin", *pin);
          if (conversationId) rows.bind("@conversationId", *conversationId);
          while (rows.next()) rows >> ids.emplace_back() >> userIds.emplace_back();
        }
        for (const auto transfer : ids) {
          // A file accepted automatically is named after its transfer's id in this directory, so
          // id 42 means "42". The transfer's own path is not consulted, and a file stored
          // elsewhere stays.
          const auto path = std::filesystem::path(autoReceiveDirectory) / std::to_string(transfer);
          YUL_LOG(6) << className << ": Deleting auto-accepted path=" << path << " if it exists";
          files::removeWithRecord(db, path,
                                  "kmx::data::FileTransfer: Can't unlink auto-accepted file=" +
                                      path.string() + "; will try on next restart",
                                  2);
          Query(db, "delete from FileTransfers where FileTransferId = @id")
              .bind("@id", transfer)
              .run();
        }
        // Has to come after the deletions, as the transfers themselves refer to these users. A
        // user may appear here several times, once for each transfer; only a call that really
        // removes the user adds to the list.
        for (const auto user : userIds) {
          if (auto uri = User::removeIfUnreferenced(db, user)) users.push_back(*uri);
        }
        transaction.commit();
      });
  if (!done) return;
  removed.insert(removed.end(), ids.begin(), ids.end());
  removedUsers.insert(removedUsers.end(), users.begin(), users.end());
}

// Reports just what changed. A reason that was cleared is not mentioned; the new status has to
// tell the reader that it no longer applies.
void FileTransfer::Changes::toJson(JsonWriter& element) const {
  element.add("id", id)
      .addOptional("path", path)
      .addOptionalNumber("totalSize", totalSize)
      .addOptionalNumber("currentSize", bytesTransferred);
  if (state) element.add("status", statusName(*state));
  if (reason) element.add("abortReason", nameOf(*reason));
}

// Describes the whole transfer for an interface. The remote PIN, the cloud URL and the participant
// and contact ids are left out.
void FileTransfer::toJson(JsonWriter& element) const {
  element.add("id", id)
      .addOptional("groupId", groupId)
      .add("conversationUri", conversationUri.text())
      .add("incoming", isIncoming)
      .add("userUri", user.text())
      .add("contentType", contentType)
      .add("description", description);
  // The peer chooses it, and an interface will put it behind a folder.
  const auto name = std::filesystem::path(suggestedFilename.value_or("")).filename().string();
  // Only the last path component is passed on, so "../../x.txt" becomes "x.txt". A name that ends
  // in a slash has no such component, and the member is omitted.
  if (!name.empty()) element.add("suggestedFilename", name);
  element.addOptional("path", path)
      .addOptionalNumber("totalSize", totalSize)
      .addNumber("currentSize", bytesTransferred)
      .add("status", statusName(state));
  if (abortReason) element.add("abortReason", nameOf(*abortReason));
  element.addOptional("metaData", metaData);
}

std::ostream& operator<<(std::ostream& out, const FileTransfer& transfer) {
  return out << className << "[id=" << transfer.id << " pin=" << transfer.remotePin
             << (transfer.isIncoming ? " Incoming " : " Outgoing ") << transfer.state << ']';
}

// Serves the error text of update. For a path it notes only that one was set, not its value.
std::ostream& operator<<(std::ostream& out, const FileTransfer::Changes& changes) {
  out << "[";
  if (changes.state) out << " state=" << *changes.state;
  if (changes.reason) out << " reason=" << *changes.reason;
  if (changes.path) out << " path";
  if (changes.totalSize) out << " totalSize=" << *changes.totalSize;
  if (changes.bytesTransferred) out << " bytesTransferred=" << *changes.bytesTransferred;
  return out << " ]";
}

}  // namespace kmx::data
