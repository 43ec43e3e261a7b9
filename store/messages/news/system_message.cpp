/*
 * Stores the service's messages in SystemMessages, at most one per source, and reads, marks and
 * removes them. The constructor with all the fields writes a row, while the ones taking an id load
 * an existing row and throw not_found without one. The overloads taking a ListRequest pull the id
 * out of the JSON element and then work on the request's database. The list and change functions
 * report errors through their bool result.
 */
#include "store/messages/news/system_message.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {
constexpr std::string_view className = "kmx::data::SystemMessage";
constexpr Sql baseSelect =
    "select S.SystemMessageId, S.SourceId, S.Title, S.Body, S.IsRead from SystemMessages S";
}  // namespace

SystemMessage::SystemMessage(MasterDb& db, const std::string& id, const std::string& sourceId,
                             const std::optional<std::string>& title, const std::string& body,
                             std::optional<std::string>& replaced)
    : id(id), sourceId(sourceId), title(title), body(body) {
  YUL_LOG(5) << className << ": Adding a new SystemMessage";
  // Holds the lookup and the insert together, so that the reported id is that of the row the
  // insert displaces.
  db::Transaction transaction(db);
  // Clears what the caller passed in, which would otherwise survive when the source had no
  // message.
  replaced.reset();
  {
    Query row(db, "select SystemMessageId from SystemMessages where SourceId = @sourceId");
    if (row.bind("@sourceId", sourceId).next()) row >> replaced;
  }
  // Replaces by id as well as by source. A row with this id under another source gives way too,
  // but replaced doesn't mention it.
  Insert(db, "SystemMessages")
      .orReplace()
      .put("SystemMessageId", id)
      .put("SourceId", sourceId)
      .put("Title", title)
      .put("Body", body)
      .put("IsRead", 0)
      .run();
  transaction.commit();
}

// The order must match the columns of baseSelect.
void SystemMessage::prv_read(Query& row) { row >> id >> sourceId >> title >> body >> read; }

SystemMessage::SystemMessage(MasterDb& db, const std::string& wanted) {
  Query row(db, baseSelect + " where S.SystemMessageId = @id");
  if (!row.bind("@id", wanted).next()) {
    throw not_found("SystemMessage not found by id=" + wanted);
  }
  prv_read(row);
}

SystemMessage::SystemMessage(const ListRequest& request, const JsonReader& element)
    : SystemMessage(request.db, element.get("id").asString()) {}

bool SystemMessage::loadAll(MasterDb& db, std::vector<SystemMessage>& messages) {
  return succeeds(className, ": Error retrieving SystemMessages: ", [&] {
    Query rows(db, baseSelect);
    db::forEachRow(className, rows, messages,
                   [&] { messages.emplace_back(SystemMessage()).prv_read(rows); });
  });
}

bool SystemMessage::applyChange(const ListRequest& request, const JsonReader& element) {
  const auto id = element.get("id").asString();
  const bool isRead = element.get("read").asBool();
  bool changed = false;
  succeeds(className, ": Error updating SystemMessage with Id=" + id + ": ", [&] {
    // Exactly one matched row counts as success. With an unknown id, or when the update throws,
    // changed stays false.
    changed =
        Query(request.db, "update SystemMessages set IsRead = @isRead where SystemMessageId = @id")
            .bind("@isRead", isRead)
            .bind("@id", id)
            .run() == 1;
  });
  return changed;
}

bool SystemMessage::remove(MasterDb& db, const std::string& id) {
  // The number of deleted rows is ignored, so removing an unknown id succeeds too.
  return succeeds(className, ": Error removing SystemMessage with Id=" + id + ": ", [&] {
    Query(db, "delete from SystemMessages where SystemMessageId = @id").bind("@id", id).run();
  });
}

bool SystemMessage::remove(const ListRequest& request, const JsonReader& element) {
  return remove(request.db, element.get("id").asString());
}

std::uint64_t SystemMessage::newCount(MasterDb& db) {
  // Reads a count kept in ProfileEventFlags instead of counting unread rows here.
  return Query(db, "select NewSystemMessageCount from ProfileEventFlags").value<std::uint64_t>();
}

void SystemMessage::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("sourceId", sourceId)
      .addOptional("title", title)
      .add("body", body)
      .add("read", read);
}

std::ostream& operator<<(std::ostream& out, const SystemMessage& message) {
  // Title and body, the message's content, stay out of the output.
  return out << className << "[id=" << message.id << " sourceId=" << message.sourceId
             << " isRead=" << (message.read ? "true" : "false") << ']';
}

}  // namespace kmx::data
