/*
 * Builds and sends the share of a group's state that one member is to get. A Collector walks
 * through the conversations, members, settings and content tables, asks checkRecordForSending
 * about records whose author matters, and queues the chosen ones as OpType::Send. Nothing queued
 * here is therefore stored again; the queue only sends it, together with a hello. The Share says,
 * for each kind of table, whose records go. Reading can also tidy up: empty comment tables whose
 * list or picture is gone are deleted on the way.
 */
#include "groups/sync/sending/table_transfer.h"

#include <map>

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/messages/group_message.h"
#include "groups/media/appointments/group_calendar.h"
#include "groups/media/calendar/errors.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "runtime/log/names.h"

namespace kgx::sync {

namespace {

using database::Record;
using Mode = TableTransfer::ShareMode;
using Share = TableTransfer::Share;

constexpr auto& logName = GroupSyncSender::logName;
constexpr char ofTables[] = "::prv_sendGroupTables: ";
constexpr char ofConversations[] = "::prv_sendConversationTables: ";
constexpr char ofRecords[] = "::prv_checkRecordForSending: ";
// That is 10 days: 10 * 24 * 60 * 60 * 1000.
constexpr std::uint64_t chatHistory = 864000000;  // milliseconds

// Fills a queue with what one member gets.
class Collector {
 public:
  // The Collector keeps references to its arguments, so they must outlive it. The member's
  // registration id is looked up once, for all the records to come.
  Collector(const GroupSyncSender::Neighbours& core, const data::Group& group, const Pin& member,
            const Share& share, SyncQueue& queue)
      : core_(core),
        group_(group),
        member_(member),
        registrationId_(core.db.getRegistrationIdFromPin(group.id(), member)),
        share_(share),
        queue_(queue) {}

  void addAll() {
    if (share_.content != Mode::None) sendConversationTables();
    addMembers();
    // The admin records go whatever the Share says, and whoever wrote them.
    addTable(tables::admin, Mode::All);
    addTable(tables::memberInfo, share_.memberInfo);
    for (const char* table : {tables::statusMessage, tables::version, tables::server})
      addTable(table, share_.settings);
    if (share_.content != Mode::None) addContent();
  }

 private:
  void send(const std::string& table, Record record) {
    queue_.add(table, std::move(record), OpType::Send);
  }

  void announceIfEmpty(const std::string& table, bool empty, const char* operation) {
    if (!empty || !share_.sendCreateForEmptyTables) return;
    YUL_LOG(6) << logName << operation << "no records to send for table=" << table
               << "; sending CreateTable message";
    // False, because the table needn't be created on this device; the member alone is told of it.
    queue_.addCreateTable(table, false);
  }

  void addTableRecords(const std::string& name) {  // whoever wrote them
    if (const auto table = core_.db.getTable(group_.id(), name)) {
      for (const auto* record : table->getRecords()) send(name, *record);
    }
  }

  void sendConversationTables() {
    std::vector<database::ConversationData> conversations;
    core_.db.readConversations(conversations, group_.id());
    for (const auto& conversation : conversations) addConversation(conversation);
  }

  void addConversation(const database::ConversationData& conversation) {
    const std::string texts = tables::messagesOf(conversation.name);
    const std::string contexts = tables::contextsOf(conversation.name);
    // The metadata goes without a look at its authors or its age.
    addTableRecords(tables::metadataOf(texts));
    database::ChatStore::Chats rows;
    // Older chat records aren't even read, so a conversation that has been quiet for longer counts
    // as empty below.
    core_.db.getChatRecordsAfter(rows, conversation.conversationId, utils::nowMs() - chatHistory);
    bool anyText = false, anyContext = false;
    for (const auto& row : rows) {
      const bool isText = row.type == database::ChatRecord::textType;
      // Comes before the question of authorship: what is meant for this device alone stays here in
      // every mode.
      if (!data::GroupContextMessage::isShared(row)) {
        YUL_LOG(6) << logName << ofConversations << "Not sending local-only GroupContext message";
        continue;
      }
      if (!checkRecordForSending(share_.content, row.authorPin, row.creatorRegistrationId))
        continue;
      const std::string& table = isText ? texts : contexts;
      YUL_LOG(6) << logName << ofConversations << "sending chat record: " << table << ':'
                 << row.key;
      send(table, row.toRecord());
      // A context row goes out twice, as itself and as a text record made from it for the table of
      // texts.
      if (!isText) send(texts, data::GroupContextMessage::makeTextRecord(row));
      (isText ? anyText : anyContext) = true;
    }
    YUL_LOG(6) << logName << ofConversations
               << "finished checking records for conversation=" << conversation.name;
    announceIfEmpty(texts, !anyText, ofConversations);
    announceIfEmpty(contexts, !anyContext, ofConversations);
  }

  void addMembers() {
    YUL_LOG(6) << logName << ofTables << "fetching records from " << tables::groupMembers;
    // The member list goes whole or not at all: Mine and Special send none of it, just like None.
    if (share_.members != Mode::All) return;
    for (auto& record : core_.keyManager.getAllMemberKeyRecords(group_.id())) {
      // Looked up before the record is moved into the queue, since its key is the member's PIN.
      auto registration = core_.db.getRecord(group_.id(), TableId::MemberInfo,
                                             keys::registrationId(Pin(record.key)));
      send(tables::groupMembers, std::move(record));
      // A member whose registration isn't stored is sent without it.
      if (registration) send(tables::memberInfo, std::move(*registration));
    }
  }

  void addContent() {
    const auto add = [&](const std::string& table) { addTable(table, share_.content); };
    add(tables::calendar);
    for (const auto& [table, id] : tablesLike(tables::lists, "list items")) add(table);
    for (const auto& [table, id] : tablesLike(tables::listComments, "list comments")) {
      // Swaps the prefix: what follows listComments in the table's name is put after lists. The
      // sizeof counts the closing zero of the literal, hence the - 1.
      const std::string list = tables::lists + table.substr(sizeof tables::listComments - 1);
      // Comments go only along with a list that still exists.
      core_.db.tableExists(group_.id(), list) ? add(table) : dropIfEmpty(id, "list");
    }
    for (const char* table : {tables::pictures, tables::displaySizes, tables::pictureCaptions})
      add(table);
    for (const auto& [table, id] : tablesLike("PHOTOS:K", "photo comments")) {
      // The min keeps substr from throwing when a name found is shorter than the prefix; the
      // picture's key is then empty.
      const auto picture = table.substr(std::min(table.size(), sizeof tables::pictureComments - 1));
      core_.db.hasRecord(group_.id(), tables::pictures, picture) ? add(table)
                                                                 : dropIfEmpty(id, "picture");
    }
    add(tables::pictureFiles);
  }

  database::SharedDatabase::TableNames tablesLike(const char* prefix, const char* what) {
    database::SharedDatabase::TableNames found;
    if (core_.db.findTablesLike(group_.id(), prefix, found)) return found;
    YUL_LOG(2) << logName << "::sendGroupTables: couldn't load " << what;
    // A failed search counts as finding nothing, so the other tables are still sent.
    return {};
  }

  // The comments on something that is gone.
  void dropIfEmpty(std::uint32_t tableId, const char* what) {
    // Comments that are left without their list or picture are neither sent nor deleted; only an
    // empty table goes.
    if (core_.db.getTableSize(group_.id(), tableId)) return;
    if (!core_.db.deleteGroupTable(group_.id(), tableId))
      YUL_LOG(2) << logName << "::sendGroupTables: failed to delete " << what << " comment tables";
  }

  void addTable(const std::string& name, Mode mode) {
    YUL_LOG(6) << logName << ofTables << "fetching records from " << name;
    // For None the table isn't read, nor announced as empty.
    if (mode == Mode::None) return;
    bool empty = true;
    const auto add = [&](Record record) {
      YUL_LOG(6) << logName << ofTables << "sending record: " << name << ':' << record;
      send(name, std::move(record));
      empty = false;
    };
    // The metadata of a list goes before its items.
    if (name.starts_with(tables::lists)) addTableRecords(tables::metadataOf(name));
    if (name == tables::admin && group_.isProtected())
      add(Record::ofBytes(keys::symmetricKey, core_.keyManager.loadSymmetricKey(group_)));
    const auto table = core_.db.getTable(group_.id(), name);
    if (!table) {
      YUL_LOG(2) << logName << ofTables << "cannot load table";
      YUL_LOG(6) << logName << ofTables << "table=" << name;
      return;
    }
    YUL_LOG(6) << logName << ofTables << "fetched records for table " << name;
    for (const auto* record : table->getRecords()) {
      // Past events are passed over in every mode; if there are no others, the calendar counts as
      // empty.
      if (name == tables::calendar && !isUpcoming(*record)) continue;
      if (checkRecordForSending(mode, record->pinAuthor, record->creatorRegistrationId))
        add(*record);
    }
    YUL_LOG(6) << logName << ofTables << "finished checking records for table " << name;
    announceIfEmpty(name, empty, ofTables);
  }

  bool isUpcoming(const Record& appointment) try {
    // From milliseconds to seconds: 1700000000999 becomes 1700000000.
    const auto now = static_cast<std::uint32_t>(utils::nowMs() / 1000);
    if (data::GroupCalendar(core_.db, group_.id(), appointment).hasUpcomingEvent(now)) return true;
    YUL_LOG(6) << logName << ofTables << "skipping a past event";
    return false;
  } catch (const calendar::exception& error) {
    YUL_LOG(6) << logName << ofTables << "group calendar data error: " << error.what();
    // An appointment that can't be read is treated as past, and the rest of the calendar still
    // goes.
    return false;
  }

  static bool decide(bool shared, const char* why) {
    YUL_LOG(6) << logName << ofRecords << (shared ? "" : "not ") << why;
    return shared;
  }

  bool checkRecordForSending(Mode mode, const Pin& author, std::int64_t creator) {
    YUL_LOG(6) << logName << ofRecords << "toShareWith regId=" << registrationId_
               << " pin=" << member_ << " creator pin=" << author << " creator regId=" << creator;
    if (mode == Mode::Special) return nobodyElseSends(author, creator);
    // Either sign is enough: a record written under another PIN but with this registration is the
    // user's own as well.
    const bool isOwn = author == core_.profile.pin || creator == core_.profile.registrationId;
    if (mode == Mode::All || (mode == Mode::Mine && isOwn))
      return decide(true, "sharing ALL or MINE records");
    // Reached for None, and for Mine when somebody else wrote the record.
    return decide(false, "sharing records");
  }

  // This device's own go when the member says hello, and so do those of all who are present.
  bool nobodyElseSends(const Pin& author, std::int64_t creator) {
    // An unknown registration id is 0 and mustn't match, or each record with a creator of 0 would
    // pass for the member's own.
    if (author == member_ || (registrationId_ && creator == registrationId_))
      return decide(true, "sharing records with author");
    if (author == core_.profile.pin) return decide(false, "sharing my records");
    // Each author is looked up once per transfer, so all of an author's records get the same
    // answer.
    if (const auto known = absentAuthors_.find(author); known != absentAuthors_.end())
      return decide(known->second, "sharing records - found author PIN in cache");
    // One sign of absence is enough: not in the group, in doubt as a member, or no hello so far.
    const bool absent = !core_.db.isMemberInGroup(group_.id(), author) ||
                        core_.db.isGroupMemberQuestionable(group_.id(), author) ||
                        !core_.db.hasHello(author, group_.id());
    // The assignment yields the value, so the answer is stored and returned in one step.
    return decide(absentAuthors_[author] = absent, "sharing records - adding author PIN to cache");
  }

  const GroupSyncSender::Neighbours& core_;
  const data::Group& group_;
  const Pin& member_;
  const std::int64_t registrationId_;  // the member's; 0: unknown
  const Share& share_;
  SyncQueue& queue_;
  std::map<Pin, bool> absentAuthors_;
};

}  // namespace

static std::ostream& operator<<(std::ostream& out, Mode mode) {
  return yul::log::printName(
      out, mode,
      {{Mode::Mine, "Mine"}, {Mode::All, "All"}, {Mode::Special, "Special"}, {Mode::None, "None"}});
}

bool TableTransfer::sendGroupTables(const data::Group& group, const Pin& member,
                                    const Share& share) {
  YUL_LOG(5) << logName << "::sendGroupTables: for group=" << group << " to pin=" << member
             << " settings=" << share.settings << " memberInfo=" << share.memberInfo
             << " content=" << share.content
             << (share.sendCreateForEmptyTables ? " sendCreateForEmptyTables" : "");
  bool sent = false;
  // An exception while collecting or sending ends the transfer here, and sent stays false.
  yul::guarded(std::string(logName) + "::prv_sendGroupTables", [&] {
    auto queue = owner_.createSyncQueue(group);
    // Goes even if no record is chosen, so the queue isn't empty.
    queue.hello = true;
    queue.addDestination(member);
    Collector(core_, group, member, share, queue).addAll();
    queue.process();
    sent = true;
  });
  return sent;
}

}  // namespace kgx::sync
