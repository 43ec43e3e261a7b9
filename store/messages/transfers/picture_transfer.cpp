/*
 * Keeps the pictures of chats in the table PictureTransfers, where each row ties a small
 * FileTransfer to an optional large one and to the offer of the large one. A row is read through
 * Row, and the private constructor then loads the transfers that it names. Small pictures are
 * added first. requestHigherQuality later creates or reopens the large transfer, and
 * removeIfCompleted deletes rows, transfers and files once no message needs them. What toJson
 * writes follows from the states of the two transfers.
 */
#include "store/messages/transfers/picture_transfer.h"

#include <filesystem>
#include <set>
#include <sstream>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/files.h"
#include "store/messages/texts/text_message.h"
#include "store/people/user.h"
#include "store/query.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;
using db::SqlText;

namespace {

constexpr std::string_view className = "kmx::data::PictureTransfer";
// Row::read takes the columns by position, so their order here must be kept in step with it. The
// where clauses are appended to this text and use the alias PT.
constexpr Sql baseSelect =
    "select PT.PictureTransferId, PT.GroupId, PT.SmallFileTransferId, PT.LargeFileTransferId,"
    " PT.LargeUri, PT.LargeAdvertisedSize from PictureTransfers PT";

// The file is named by the bare transfer id, so transfer 12 is at "<directory>/12". Both the path
// of an outgoing small picture and the deletion in removeIfCompleted rely on this.
std::string fileOf(const std::string& directory, std::int64_t fileTransferId) {
  return (std::filesystem::path(directory) / std::to_string(fileTransferId)).string();
}

}  // namespace

// The plain columns of one picture, fetched before its transfers are loaded. The optional fields
// are those that may be null in the table.
struct PictureTransfer::Row {
  static Row read(Query& query) {
    Row row;
    query >> row.id >> row.groupId >> row.smallId >> row.largeId >> row.largeUri >> row.largeSize;
    return row;
  }
  // Takes the first row of a query that is to find one, and turns an empty result into not_found
  // with the given text.
  static Row only(Query& query, const std::string& notFound) {
    if (!query.next()) throw not_found(notFound);
    return read(query);
  }

  std::int64_t id;
  std::optional<std::int64_t> groupId;
  std::int64_t smallId;
  std::optional<std::int64_t> largeId;
  std::optional<std::string> largeUri;
  std::optional<std::uint64_t> largeSize;
};

PictureTransfer::PictureTransfer(MasterDb& db, const Row& row)
    : id(row.id),
      groupId(row.groupId),
      small(db, row.smallId),
      largeUri(row.largeUri),
      largeAdvertisedSize(row.largeSize) {
  if (row.largeId) large.emplace(db, *row.largeId);
  // Comes last because prv_smallPath reads id, groupId and small, and prints the whole object when
  // its lookup fails.
  smallPath = prv_smallPath(db);
}

// The pictures of a group were made from one file, that of the first.
std::string PictureTransfer::prv_smallPath(MasterDb& db) const {
  if (small.isIncoming) return "";
  auto fileId = small.id;
  // The first of a group has its own id as groupId and needs no lookup. If picture 2 has groupId
  // 1, and picture 1 has small transfer 7, then picture 2 gets the path ending in "/7", whatever
  // its own small transfer is.
  if (groupId && *groupId != id) {
    try {
      fileId = Query(db,
                     "select SmallFileTransferId from PictureTransfers"
                     " where PictureTransferId = @groupId")
                   .bind("@groupId", *groupId)
                   .value<std::int64_t>();
    } catch (const yul::db::db_error& e) {
      YUL_LOG(2) << *this << ": Can't find small outgoing path from groupId=" << *groupId
                 << "; using own small id: " << e.what();
    }
  }
  return fileOf(db.config().autoReceiveDirectory, fileId);
}

PictureTransfer PictureTransfer::add(MasterDb& db, std::int64_t smallFileTransferId,
                                     const New& fields) {
  // The check of the group, the insert and the update of GroupId form one unit, so that no first
  // picture is left without its group.
  db::Transaction transaction(db);
  const FileTransfer small(db, smallFileTransferId);
  // The first picture can't name its group before it has an id. It is inserted with a null GroupId
  // and gets its own id below: a picture that becomes row 5 ends with GroupId 5.
  const bool leads = fields.groupId == -1;
  if (fields.groupId && !leads &&
      !Query(db, "select 1 from PictureTransfers where PictureTransferId = @id")
           .bind("@id", *fields.groupId)
           .next()) {
    throw yul::db::db_error("Error finding GroupId=" + std::to_string(*fields.groupId));
  }
  const auto id = Insert(db, "PictureTransfers")
                      .put("GroupId", leads ? std::nullopt : fields.groupId)
                      .put("SmallFileTransferId", smallFileTransferId)
                      .put("LargeFileTransferId", fields.largeFileTransferId)
                      .put("LargeUri", fields.largeUri)
                      .put("LargeAdvertisedSize", fields.largeAdvertisedSize)
                      .put("LargeUriOutKey", small.isIncoming ? std::nullopt : fields.largeUri)
                      .run();
  if (leads) {
    Query(db, "update PictureTransfers set GroupId = @id where PictureTransferId = @id")
        .bind("@id", id)
        .run();
  }
  // Read back before the commit, so the returned object shows what was stored, including the
  // GroupId set by the update.
  PictureTransfer picture(db, id);
  transaction.commit();
  return picture;
}

PictureTransfer::PictureTransfer(MasterDb& db, std::int64_t id)
    : PictureTransfer(db, [&] {
        Query row(db, baseSelect + " where PT.PictureTransferId = @id");
        return Row::only(row.bind("@id", id), "No PictureTransfer with id=" + std::to_string(id));
      }()) {}

// Takes nothing but the id from the element. The other fields come from the database.
PictureTransfer::PictureTransfer(const ListRequest& request, const JsonReader& element)
    : PictureTransfer(request.db, idMember(element)) {}

PictureTransfer PictureTransfer::loadByLargeUri(MasterDb& db, const std::string& largeUri) {
  Query row(db, baseSelect + " where PT.LargeUriOutKey = @largeUri and PT.LargeUri = @largeUri");
  return {db, Row::only(row.bind("@largeUri", largeUri),
                        "No PictureTransfer with largeUri=" + largeUri)};
}

std::int64_t PictureTransfer::idWithFile(MasterDb& db, std::int64_t fileTransferId) {
  // max over no rows is null, which coalesce turns into 0. If several pictures use the file, the
  // one with the highest id is taken.
  return Query(db,
               "select coalesce(max(PictureTransferId), 0) from PictureTransfers"
               " where SmallFileTransferId = @id or LargeFileTransferId = @id")
      .bind("@id", fileTransferId)
      .value<std::int64_t>();
}

// Each row is turned into a picture while the query is still open, and building it runs further
// queries on the same database. Appends, so clearing is up to the caller.
void PictureTransfer::prv_load(MasterDb& db, Query& rows, std::vector<PictureTransfer>& pictures) {
  while (rows.next()) pictures.push_back({db, Row::read(rows)});
}

bool PictureTransfer::loadAll(const ListRequest& request, std::vector<PictureTransfer>& pictures) {
  pictures.clear();
  return succeeds(className, ": Error retrieving PictureTransfers: ", [&] {
    Query rows(request.db, baseSelect);
    prv_load(request.db, rows, pictures);
  });
}

bool PictureTransfer::loadMatching(const ListRequest& request,
                                   std::vector<PictureTransfer>& pictures) {
  const auto& criteria = *request.criteria;
  const auto groupId = criteria.getOptionalInt64FromString("groupId");
  const auto uri = criteria.getOptional<ConversationUri>("conversationUri");
  const auto leaderOnly = criteria.getOptionalBool("groupLeaderOnly");
  // A groupLeaderOnly of false is still a criterion, so it goes on below, where it adds no
  // condition.
  if (!groupId && !uri && !leaderOnly) return loadAll(request, pictures);
  return succeeds([&] {
    SqlText sql = baseSelect;
    // The join has to be added before the where clause. The conversation is that of the small
    // transfer, so a group spread over two chats yields only its pictures in the one asked for.
    if (uri) {
      sql +=
          " join FileTransfers F on F.FileTransferId = PT.SmallFileTransferId"
          " join Conversations C on C.ConversationId = F.ConversationId and C.UriId = @uriId";
    }
    // With no group asked for, "where 1" holds for every row and lets the next condition start
    // with "and".
    sql += groupId ? Sql(" where PT.GroupId = @groupId") : Sql(" where 1");
    // A picture without a group counts as its own leader. With rows 1 (group 1), 2 (group 1) and 3
    // (no group), 1 and 3 are left.
    if (leaderOnly.value_or(false)) {
      sql += " and (PT.GroupId is null or PT.GroupId = PT.PictureTransferId)";
    }
    Query rows(request.db, sql);
    // Bound under the same conditions that put the parameters into the text above. The two must be
    // changed together.
    if (uri) rows.bind("@uriId", uri->value());
    if (groupId) rows.bind("@groupId", *groupId);
    prv_load(request.db, rows, pictures);
  });
}

bool PictureTransfer::isHigherQualityAvailable() const {
  using State = FileTransfer::State;
  // One that was cut off may be asked for again, one that the sender declined may not.
  const bool isOpen = !large || (large->state == State::Aborted &&
                                 large->abortReason != FileTransfer::AbortReason::Declined);
  // The size is only tested for being there, so an advertised size of 0 passes.
  return small.state == State::Done && largeUri && largeAdvertisedSize && isOpen;
}

// Works on the database first and sets the member large only once that has succeeded, so a failure
// leaves the object as it was. The result points into this object and is good only while large is
// neither replaced nor destroyed. A second call gives null, since the transfer is then Offered and
// no longer open.
const FileTransfer* PictureTransfer::requestHigherQuality(MasterDb& db) {
  if (!isHigherQualityAvailable()) {
    YUL_LOG(2) << *this << ": Can't create large picture request record in current state";
    return nullptr;
  }
  std::ostringstream printed;
  printed << *this;
  std::optional<FileTransfer> created;
  if (!succeeds(printed.str(), ": Can't create FileTransfer for large picture: ", [&] {
        db::Transaction transaction(db);
        // A large transfer that gets here was aborted. Its record is used again, starting from
        // byte 0, so LargeFileTransferId stays right and needs no update.
        if (large) {
          FileTransfer::Changes again{.id = large->id, .bytesTransferred = 0};
          again.setState(FileTransfer::State::Offered);
          // The exception leaves the lambda before the commit, and succeeds turns it into the null
          // result.
          if (!FileTransfer::update(db, again)) throw yul::db::db_error("not updated");
          created.emplace(db, large->id);
          return transaction.commit();
        }
        // The new transfer and the link to it are committed together, since the link is how the
        // picture finds it when loaded.
        created = FileTransfer::createLarge(db, small, largeAdvertisedSize);
        Query(db,
              "update PictureTransfers set LargeFileTransferId = @largeId"
              " where PictureTransferId = @id")
            .bind("@largeId", created->id)
            .bind("@id", id)
            .run();
        transaction.commit();
      })) {
    return nullptr;
  }
  large = std::move(created);
  return &*large;
}

bool PictureTransfer::withdrawLargeOffer(MasterDb& db) {
  // Only the sender has an offer to take back, and only as long as there is a largeUri, so a
  // second call gives false.
  if (small.isIncoming || !largeUri) return false;
  // The key goes along with the uri, so that loadByLargeUri no longer finds the picture. The
  // members are cleared only if a row was changed.
  if (!Query(db,
             "update PictureTransfers set LargeUri = null, LargeAdvertisedSize = null,"
             " LargeUriOutKey = null where PictureTransferId = @id")
           .bind("@id", id)
           .run()) {
    return false;
  }
  largeUri.reset();
  largeAdvertisedSize.reset();
  return true;
}

// Counts messages strictly later than since: with since = 100, one stamped 100 is left out and one
// stamped 101 counts.
std::int64_t PictureTransfer::countLargeRequests(MasterDb& db, std::int64_t since) const {
  return Query(db,
               "select count(*) from TextMessages where PictureTransferId = @id and Type = @type"
               " and Timestamp > @since")
      .bind("@id", id)
      .bind("@type", TextMessage::Type::HighQualityPictureReq)
      .bind("@since", since)
      .value<std::int64_t>();
}

void PictureTransfer::removeIfCompleted(MasterDb& db, std::vector<std::int64_t>& removed,
                                        std::vector<RemovedUser>& removedUsers,
                                        const std::string& autoReceiveDirectory,
                                        std::optional<std::int64_t> id,
                                        const std::optional<Pin>& pin,
                                        std::optional<std::int64_t> conversationId) {
  // Results are gathered here and passed on only after the commit, so the caller never hears of
  // removals that were undone.
  std::vector<std::int64_t> pictures;
  std::vector<RemovedUser> users;
  const bool done =
      succeeds(className, ": Can't remove completed PictureTransfer(s); leaving them as is: ", [&] {
        db::Transaction transaction(db);
        // Both transfers must have ended, and a missing large one counts as ended through the left
        // join. A message that shows the first picture also keeps the rest of its group: if a
        // message refers to 1, then 2 with GroupId 1 stays. For a null GroupId the last subquery
        // matches nothing and so holds nobody back.
        SqlText sql = Sql(
            "select PT.PictureTransferId, PT.SmallFileTransferId, PT.LargeFileTransferId, S.UserId"
            " from PictureTransfers PT"
            " join FileTransfers S on S.FileTransferId = PT.SmallFileTransferId"
            " left join FileTransfers L on L.FileTransferId = PT.LargeFileTransferId"
            " where S.State in (@aborted, @done)"
            " and (L.FileTransferId is null or L.State in (@aborted, @done))"
            " and not exists (select 1 from TextMessages T"
            " where T.PictureTransferId = PT.PictureTransferId)"
            " and not exists (select 1 from TextMessages T where T.PictureTransferId = "
            "PT.GroupId)");
        // Each filter narrows the selection further, and its parameter is bound below under the
        // same condition.
        if (id) sql += " and (PT.PictureTransferId = @id or PT.GroupId = @id)";
        if (pin) sql += " and S.RemotePin = @pin";
        if (conversationId) {
          sql +=
              " and (PT.SmallFileTransferId in"
              " (select FileTransferId from FileTransfers where ConversationId = @convId)"
              " or PT.LargeFileTransferId in"
              " (select FileTransferId from FileTransfers where ConversationId = @convId))";
        }
        // Sets, because pictures may share a user or a transfer, and each is to be handled once.
        std::set<std::int64_t> transfers, userIds;
        {
          Query rows(db, sql);
          rows.bind("@aborted", FileTransfer::State::Aborted)
              .bind("@done", FileTransfer::State::Done);
          if (id) rows.bind("@id", *id);
          if (pin) rows.bind("@pin", *pin);
          if (conversationId) rows.bind("@convId", *conversationId);
          while (rows.next()) {
            std::int64_t small, user;
            std::optional<std::int64_t> large;
            // emplace_back returns the new element, and the id is read straight into it. The order
            // follows the select list above.
            rows >> pictures.emplace_back() >> small >> large >> user;
            transfers.insert(small);
            if (large) transfers.insert(*large);
            userIds.insert(user);
          }
        }
        // The pictures go before the transfers they refer to, and the users come last, since a
        // remaining transfer would still refer to its user.
        for (const auto picture : pictures) {
          Query(db, "delete from PictureTransfers where PictureTransferId = @id")
              .bind("@id", picture)
              .run();
        }
        for (const auto transfer : transfers) {
          const auto path = fileOf(autoReceiveDirectory, transfer);
          YUL_LOG(6) << className << ": Deleting associated picture file=" << path
                     << " if it exists";
          files::removeWithRecord(
              db, path,
              "kmx::data::PictureTransfer: Can't unlink received picture file=" + path +
                  "; will try on next restart",
              2);
          Query(db, "delete from FileTransfers where FileTransferId = @id")
              .bind("@id", transfer)
              .run();
        }
        for (const auto user : userIds) {
          // Gives a uri only if the user was really removed. One who is still referred to
          // elsewhere stays and isn't reported.
          if (auto uri = User::removeIfUnreferenced(db, user)) users.push_back(*uri);
        }
        transaction.commit();
      });
  if (!done) return;
  removed.insert(removed.end(), pictures.begin(), pictures.end());
  removedUsers.insert(removedUsers.end(), users.begin(), users.end());
}

std::string PictureTransfer::changeToJson(MasterDb& db, const FileTransfer::Changes& changes,
                                          std::int64_t id) {
  std::string json;
  // Progress comes often and needs just two numbers, so the picture isn't loaded for it. Any other
  // change may alter several members and is written whole.
  if (changes.isProgressOnly()) {
    JsonWriter(json).add("id", id).addNumber("currentSize", *changes.bytesTransferred);
  } else {
    JsonWriter element(json);
    PictureTransfer(db, id).toJson(element);
  }
  return json;
}

void PictureTransfer::toJson(JsonWriter& element) const {
  using State = FileTransfer::State;
  const bool isSmallDone = small.state == State::Done;
  // Once there is a large transfer, it decides the status, while the sizes and paths fall back to
  // the small picture until the large one is done.
  const bool isLargeDone = large && large->state == State::Done;
  element.add("id", id)
      .addOptional("groupId", groupId)
      .add("incoming", small.isIncoming)
      .add("userUri", small.user.text())
      .add("higherQualityAvailable", isHigherQualityAvailable());
  if (small.suggestedFilename) {
    // Keeps only the last part of the name: "a/b.png" becomes "b.png", while "a/" leaves nothing
    // and is not written.
    const auto name = std::filesystem::path(*small.suggestedFilename).filename().string();
    if (!name.empty()) element.add("suggestedFilename", name);
  }
  element.add("success", large || isSmallDone);
  if (large || isSmallDone) {
    element.addOptionalNumber("successfulSize", isLargeDone ? large->totalSize : small.totalSize);
  }
  // Seen from the sender: the large transfer goes out and the offer still stands.
  if (large && !large->isIncoming && largeUri) element.add("higherQualityRequestReceived", true);
  prv_writeStatus(element, large ? *large : small);

  if (small.isIncoming) {
    // A received picture has no path to show until its transfer is done, whereas an outgoing one
    // is given its paths in any state.
    if (isSmallDone) element.addOptional("smallestPicturePath", small.path);
    if (isLargeDone || isSmallDone) {
      element.addOptional("largestPicturePath", isLargeDone ? large->path : small.path);
    }
  } else {
    // smallPath may belong to the first picture of the group, while the fallback for the largest
    // is the path of this picture's own small transfer.
    element.add("smallestPicturePath", smallPath)
        .addOptional("largestPicturePath", large && large->path ? large->path : small.path);
  }
  element.addOptional("metaData", small.metaData);
}

// Gets the large transfer if there is one, else the small, and takes type, description and
// progress from that one alone.
void PictureTransfer::prv_writeStatus(JsonWriter& element, const FileTransfer& transfer) const {
  using State = FileTransfer::State;
  element.add("contentType", transfer.contentType).add("description", transfer.description);
  switch (transfer.state) {
    case State::Progressing:
      element.add("status", "Progressing")
          .addOptionalNumber("totalSize", transfer.totalSize)
          .addNumber("currentSize", transfer.bytesTransferred);
      break;
    case State::Offered:
      element.add("status", large && largeUri ? "RequestHigherQuality" : "RequestSend");
      break;
    case State::Aborted:
      // Aborted and Done share the status "Idle". They are told apart by mostRecentError, which is
      // written if a reason is known.
      element.add("status", "Idle");
      if (transfer.abortReason) element.add("mostRecentError", nameOf(*transfer.abortReason));
      break;
    case State::Done:
      element.add("status", "Idle");
      break;
  }
}

// Leaves out smallPath, as prv_smallPath prints the object while that is still being worked out.
std::ostream& operator<<(std::ostream& out, const PictureTransfer& picture) {
  out << className << '[' << picture.id << ' ' << picture.small.user
      << (picture.small.isIncoming ? " Incoming" : " Outgoing") << " smallId=" << picture.small.id;
  if (picture.large) out << " largeId=" << picture.large->id;
  return out << ']';
}

}  // namespace kmx::data
