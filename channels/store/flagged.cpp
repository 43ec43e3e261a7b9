#include "channels/store/flagged.h"

#include "channels/store/channel.h"
#include "channels/store/sequence.h"
#include "ports/ui/list_message.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

// Posts and comments have a table each, and the same rules.
namespace kmx::channels::data {

using db::Query;
using db::Sql;
using kmx::data::FlaggedChannelComment;

namespace {

struct Table {
  Sql name;
  Sql id;       // its column
  Sql columns;  // that make a record, behind the channel's external id
  std::string_view className;

  std::string text() const { return std::string(name.text()); }
};

constexpr Table posts{"FlaggedChannelPost", "FlaggedChannelPostId", "F.ExternalId, F.TimePosted",
                      "kmx::channels::data::FlaggedChannelPost"};
constexpr Table comments{
    "FlaggedChannelComment", "FlaggedChannelCommentId",
    "F.ExternalId, F.TimePosted, F.ParentExternalId, F.ParentTimePosted, F.PostExternalId,"
    " F.PostTimePosted",
    "kmx::data::FlaggedChannelComment"};

FlaggedChannelPost readPost(Query& row) {
  std::string channel;
  PostKey key;
  row >> channel >> key.externalId >> key.timePosted;
  return {ChannelExternalUri(channel), makeSequence(key.timePosted, key.externalId)};
}

FlaggedChannelComment readComment(Query& row) {
  std::string channel;
  PostKey comment, post;
  std::optional<std::string> parentId;
  std::optional<std::uint64_t> parentTime;
  row >> channel >> comment.externalId >> comment.timePosted >> parentId >> parentTime >>
      post.externalId >> post.timePosted;
  return {ChannelExternalUri(channel), makeSequence(post.timePosted, post.externalId),
          parentId && parentTime
              ? makeSequence(*parentTime, *parentId, comment.timePosted, comment.externalId)
              : makeSequence(comment.timePosted, comment.externalId, true)};
}

template <class Key>
const Key& required(const std::optional<Key>& key, const std::string& sequence) {
  if (!key) throw invalid_sequence(sequence);
  return *key;
}

bool exists(MasterDb& db, const Table& table, const std::string& externalId) {
  return Query(db, Sql("select 1 from ") + table.name + " where ExternalId = @externalId")
      .bind("@externalId", externalId)
      .next();
}

template <class Key>
bool remove(MasterDb& db, const Table& table, const std::string& id,
            const std::optional<Key>& key) {
  const auto text = ": Error deleting " + table.text() + " for ";
  if (!key) {
    YUL_LOG(2) << table.className << text << "invalid id=" << id;
    return false;
  }
  return succeeds(table.className, text + "id=" + id + ": ", [&] {
    Query(db, Sql("delete from ") + table.name + " where ExternalId = @externalId")
        .bind("@externalId", key->externalId)
        .run();
  });
}

bool removeAll(MasterDb& db, const Table& table, const std::string& channelExternalId) {
  const auto text =
      ": Error deleting all " + table.text() + "s for channelId=" + channelExternalId + ": ";
  return succeeds(table.className, text, [&] {
    Query(db, Sql("delete from ") + table.name +
                  " where ChannelId = (select ChannelDataId from ChannelData"
                  " where ExternalId = @externalId)")
        .bind("@externalId", channelExternalId)
        .run();
  });
}

db::SqlText selectOfChannel(const Table& table) {
  return Sql("select D.ExternalId, ") + table.columns + " from " + table.name +
         " F join ChannelData D on F.ChannelId = D.ChannelDataId"
         " where D.ExternalId = @channelExternalId";
}

template <class Read>
void trim(MasterDb& db, const Table& table, const std::string& channelExternalId, Read read,
          std::vector<kmxds::Emittable>& removed) {
  removed.clear();
  const auto text = ": Error removing " + table.text() + " older than the top 5: ";
  const bool done = succeeds(
      table.className, text,
      [&] {
        const auto channelId = ChannelData::getId(db, channelExternalId);
        const auto old = Sql("select ") + table.id + " from " + table.name +
                         " where ChannelId = @channelId order by " + table.id +
                         " desc limit -1 offset 5";
        db::Transaction transaction(db);
        {
          Query rows(db, selectOfChannel(table) + " and F." + table.id + " in (" + old + ")");
          rows.bind("@channelExternalId", channelExternalId).bind("@channelId", channelId);
          while (rows.next()) removed.emplace_back("id", read(rows).id);
        }
        if (removed.empty()) return;
        Query(db, Sql("delete from ") + table.name + " where " + table.id + " in (" + old + ")")
            .bind("@channelId", channelId)
            .run();
        transaction.commit();
      },
      3);
  if (!done) removed.clear();  // they are still there
}

template <class Record, class Read>
bool loadAll(MasterDb& db, const Table& table, const std::string& channelExternalId, Read read,
             std::vector<Record>& records) {
  records.clear();
  const auto text = ": Error loading all " + table.text() + ": ";
  return succeeds(table.className, text, [&] {
    Query rows(db, selectOfChannel(table));
    rows.bind("@channelExternalId", channelExternalId);
    while (rows.next()) records.push_back(read(rows));
  });
}

}  // namespace

FlaggedChannelPost::FlaggedChannelPost(MasterDb& db, ChannelExternalUri channel, std::string post)
    : channelUri(std::move(channel)), id(std::move(post)) {
  const auto key = required(parseSequence(id), id);
  db::Insert(db, posts.name)
      .orReplace()
      .put("ExternalId", key.externalId)
      .put("TimePosted", key.timePosted)
      .put("ChannelId", Channel::getId(db, channelUri.value()))
      .run();
}

bool FlaggedChannelPost::exists(MasterDb& db, const std::string& id) {
  return data::exists(db, posts, required(parseSequence(id), id).externalId);
}

bool FlaggedChannelPost::remove(MasterDb& db, const std::string& id) {
  return data::remove(db, posts, id, parseSequence(id));
}

bool FlaggedChannelPost::removeAll(MasterDb& db, const std::string& channelExternalId) {
  return data::removeAll(db, posts, channelExternalId);
}

void FlaggedChannelPost::trim(MasterDb& db, const std::string& channelExternalId,
                              std::vector<kmxds::Emittable>& removed) {
  data::trim(db, posts, channelExternalId, readPost, removed);
}

bool FlaggedChannelPost::loadAll(MasterDb& db, const std::string& channelExternalId,
                                 std::vector<FlaggedChannelPost>& records) {
  return data::loadAll(db, posts, channelExternalId, readPost, records);
}

void FlaggedChannelPost::toJson(JsonWriter& element) const {
  element.add("channelUri", channelUri.text()).add("id", id);
}

}  // namespace kmx::channels::data

namespace kmx::data {

namespace store = channels::data;

FlaggedChannelComment::FlaggedChannelComment(MasterDb& db, Uri channel, std::string post,
                                             std::string comment)
    : channelUri(std::move(channel)), postId(std::move(post)), id(std::move(comment)) {
  const auto key = store::required(store::parseCommentSequence(id), id);
  const auto postKey = store::required(store::parseSequence(postId), postId);
  db::Insert insert(db, store::comments.name);
  insert.orReplace()
      .put("ExternalId", key.externalId)
      .put("TimePosted", key.timePosted)
      .put("PostExternalId", postKey.externalId)
      .put("PostTimePosted", postKey.timePosted)
      .put("ChannelId", store::Channel::getId(db, channelUri.value()));
  if (key.parent) {
    insert.put("ParentExternalId", key.parent->externalId)
        .put("ParentTimePosted", key.parent->timePosted);
  }
  insert.run();
}

bool FlaggedChannelComment::exists(MasterDb& db, const std::string& id) {
  return store::exists(db, store::comments,
                       store::required(store::parseCommentSequence(id), id).externalId);
}

bool FlaggedChannelComment::remove(MasterDb& db, const std::string& id) {
  return store::remove(db, store::comments, id, store::parseCommentSequence(id));
}

bool FlaggedChannelComment::removeAll(MasterDb& db, const std::string& channelExternalId) {
  return store::removeAll(db, store::comments, channelExternalId);
}

void FlaggedChannelComment::trim(MasterDb& db, const std::string& channelExternalId,
                                 std::vector<kmxds::Emittable>& removed) {
  store::trim(db, store::comments, channelExternalId, store::readComment, removed);
}

bool FlaggedChannelComment::loadAll(MasterDb& db, const std::string& channelExternalId,
                                    std::vector<FlaggedChannelComment>& records) {
  return store::loadAll(db, store::comments, channelExternalId, store::readComment, records);
}

void FlaggedChannelComment::toJson(JsonWriter& element) const {
  element.add("channelUri", channelUri.text()).add("postId", postId).add("id", id);
}

}  // namespace kmx::data
