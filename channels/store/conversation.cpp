/*
 * Keeps the table of conversations: it stores, changes, disables, deletes and lists rows. A row
 * refers to its channel by ChannelDataId, which is looked up from the external id when writing and
 * turned back by a join when reading. The operations that run inside succeeds report a failure as
 * false, while the constructor, exists and checkLimit let exceptions through. Where several
 * statements belong together they share a transaction, and leaving before its commit keeps the
 * rows as they were.
 */
#include "channels/store/conversation.h"

#include "channels/store/channel_data.h"
#include "channels/store/comment.h"
#include "ports/ui/list_message.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelConversation";

// The order of the columns must match prv_read, which takes them by position. As the join is an
// inner one, a conversation without its ChannelData row is not returned.
constexpr Sql baseSelect =
    "select C.Id, D.ExternalId, C.IsEnabled, C.HasNewMessage, C.LatestMessageId, C.PostId,"
    " C.CommentId from ChannelConversation C"
    " join ChannelData D on C.ChannelDataId = D.ChannelDataId";

// Expects rows with the id alone, already restricted to disabled conversations. It appends, so
// both callers clear the list first. Only isEnabled is set, which keeps the other members out of
// the JSON of the change.
void readDisabled(Query& rows, std::vector<ChannelConversation::Changes>& changes) {
  while (rows.next()) {
    auto& change = changes.emplace_back();
    rows >> change.id;
    change.isEnabled = false;
  }
}

}  // namespace

ChannelConversation::ChannelConversation(MasterDb& db, const std::string& id,
                                         const std::string& latestMessageId,
                                         const ChannelExternalUri& channel,
                                         std::uint32_t maxConversations,
                                         const std::optional<std::string>& postId,
                                         const std::optional<std::string>& commentId)
    : id(id),
      channel(channel),
      latestMessageId(latestMessageId),
      postId(postId),
      commentId(commentId) {
  checkLimit(db, maxConversations);
  // The two flags still have their member defaults, true. Storing an id again therefore also
  // enables a conversation that had been disabled and marks it as having a new message.
  db::Insert(db, "ChannelConversation")
      .orReplace()
      .put("Id", id)
      .put("ChannelDataId", ChannelData::getId(db, channel.value()))
      .put("IsEnabled", isEnabled)
      .put("HasNewMessage", hasNewMessage)
      .put("LatestMessageId", latestMessageId)
      .put("PostId", postId)
      .put("CommentId", commentId)
      .run();
}

// The channel is stored as a bare external id and becomes a URI only here. A conversation on a
// post itself has no CommentId, so that member stays empty.
void ChannelConversation::prv_read(Query& row) {
  std::string channelExternalId;
  row >> id >> channelExternalId >> isEnabled >> hasNewMessage >> latestMessageId >> postId >>
      commentId;
  channel = ChannelExternalUri(std::move(channelExternalId));
}

bool ChannelConversation::exists(MasterDb& db, const std::string& id) {
  return Query(db, "select 1 from ChannelConversation where Id = @id").bind("@id", id).next();
}

bool ChannelConversation::isEnabledById(MasterDb& db, const std::string& id) {
  // Also the answer when the row is missing or the query fails, so false does not prove that the
  // conversation exists.
  bool isEnabled = false;
  const auto text = ": Error retrieving isEnabled field of ChannelConversation id=\"" + id + '"';
  succeeds(className, text, [&] {
    Query row(db, "select IsEnabled from ChannelConversation where Id = @id");
    if (row.bind("@id", id).next()) row >> isEnabled;
  });
  return isEnabled;
}

void ChannelConversation::checkLimit(MasterDb& db, std::uint32_t max) {
  // Counts the conversations of all channels, disabled ones included. Reaching the limit is enough
  // to throw, so a limit of 0 refuses even the first.
  if (Query(db, "select count(*) from ChannelConversation").value<std::uint64_t>() >= max) {
    throw yul::db::db_error("Max Channel Conversation limit reached");
  }
}

bool ChannelConversation::update(MasterDb& db, const Changes& changes) {
  const auto text = ": Error updating ChannelConversation for id=" + changes.id;
  // Declared outside the lambda so that it stays false if the statement throws; an unknown id is
  // only logged and gives false as well.
  bool updated = false;
  succeeds(className, text + ": ", [&] {
    updated = db::Update(db, "ChannelConversation")
                  .set("LatestMessageId", changes.latestMessageId)
                  .set("HasNewMessage", changes.hasNewMessage)
                  .set("IsEnabled", changes.isEnabled)
                  .where("Id", changes.id)
                  .run();
    if (!updated) YUL_LOG(2) << className << text << "; ChannelConversation not found";
  });
  return updated;
}

bool ChannelConversation::disableByPost(MasterDb& db, const std::string& postId,
                                        const std::optional<std::string>& commentId,
                                        std::vector<Changes>& changes) {
  changes.clear();
  const auto text = ": Error updating isEnabled field of ChannelConversation with PostId=\"" +
                    postId + '"' + (commentId ? " and CommentId=\"" + *commentId + '"' : "");
  const bool done = succeeds(className, text + ": ", [&] {
    // The update and the query after it must see the same state, or the list could differ from
    // what was disabled.
    db::Transaction transaction(db);
    // Without a comment, coalesce compares CommentId with itself, which holds for each row that
    // has one. For the conversation of the post itself the comparison is null, not true, so that
    // row is left alone.
    Query(db,
          "update ChannelConversation set IsEnabled = 0"
          " where PostId = @postId and CommentId = coalesce(@commentId, CommentId)")
        .bind("@postId", postId)
        .bind("@commentId", commentId)
        .run();
    {
      // Runs after the update, so it finds the rows just disabled together with those disabled
      // earlier.
      Query rows(db,
                 "select Id from ChannelConversation where PostId = @postId"
                 " and CommentId = coalesce(@commentId, CommentId) and IsEnabled = 0");
      readDisabled(rows.bind("@postId", postId).bind("@commentId", commentId), changes);
    }
    if (changes.empty()) YUL_LOG(2) << className << text;
    transaction.commit();
  });
  // Both parts are needed: the list may already be filled when the commit fails, and a successful
  // run may have matched nothing.
  return done && !changes.empty();
}

bool ChannelConversation::disableByThread(MasterDb& db, const std::string& channelExternalId,
                                          const std::string& postExternalId,
                                          const std::optional<std::string>& commentExternalId,
                                          std::vector<Changes>& changes) {
  changes.clear();
  const auto thread = "channelId=" + channelExternalId + ", postId=" + postExternalId +
                      (commentExternalId ? " and commentId=" + *commentExternalId : "");
  const auto pattern = yul::db::escapeLike(ChannelComment::makeListId(
                           channelExternalId, postExternalId, commentExternalId)) +
                       '%';
  const auto text = ": Error updating isEnabled field of ChannelConversation with " + thread + ": ";
  const bool done = succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // SQL receives a single backslash here. It has to be the character that escapeLike puts in
    // front of wildcards, in this statement and in the query below.
    Query(db, "update ChannelConversation set IsEnabled = 0 where Id like @pattern escape '\\'")
        .bind("@pattern", pattern)
        .run();
    {
      Query rows(db,
                 "select Id from ChannelConversation"
                 " where IsEnabled = 0 and Id like @pattern escape '\\'");
      readDisabled(rows.bind("@pattern", pattern), changes);
    }
    if (changes.empty()) {
      YUL_LOG(6) << className << ": No ChannelConversation found with " << thread;
    }
    transaction.commit();
  });
  return done && !changes.empty();
}

bool ChannelConversation::remove(MasterDb& db, const std::string& id) {
  bool removed = false;
  const auto text = ": Error deleting ChannelConversation with id=\"" + id + "\": ";
  succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // The private default constructor touches no table, unlike the public one, which would store a
    // row.
    ChannelConversation found;
    {
      Query row(db, baseSelect + " where C.Id = @id");
      if (!row.bind("@id", id).next()) {
        // Nothing to delete is a success. No statement has changed anything yet, so returning
        // without a commit loses nothing.
        removed = true;
        return;
      }
      found.prv_read(row);
    }
    // Only answers to a comment are stored, so a conversation on a post itself has none to remove
    // and just its row goes.
    if (found.postId && found.commentId) {
      // The row holds sequences, but removeNested goes by external ids. If either sequence cannot
      // be parsed, the function returns with removed still false and the row in place, since
      // deleting the row alone would leave its answers behind.
      const auto post = parseSequence(*found.postId);
      if (!post) {
        YUL_LOG(2) << className
                   << ": Error deleting ChannelConversation: Invalid postId=" << *found.postId;
        return;
      }
      // The second argument asks for the form of a comment, such as "000000000000001 c;", where a
      // post's sequence has no semicolon.
      const auto comment = parseSequence(*found.commentId, true);
      if (!comment) {
        YUL_LOG(2) << className << ": Error deleting ChannelConversation: Invalid parentExternalId="
                   << *found.commentId;
        return;
      }
      ChannelComment::removeNested(db, found.channel.value(), post->externalId,
                                   comment->externalId);
    }
    Query(db, "delete from ChannelConversation where Id = @id").bind("@id", id).run();
    transaction.commit();
    // Set only after the commit, so that a commit that throws is still reported as false.
    removed = true;
  });
  return removed;
}

bool ChannelConversation::removeByChannel(MasterDb& db, const ChannelExternalUri& channel,
                                          std::vector<kmxds::Emittable>& removed) {
  removed.clear();
  const auto text =
      ": Error retrieving ChannelConversation id for Channel Uri=\"" + channel.text() + '"';
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    // Throws for an unknown channel, which succeeds turns into false. A channel without
    // conversations passes and gives true with an empty list.
    const auto channelDataId = ChannelData::getId(db, channel.value());
    // The ids have to be collected before the delete, because afterwards nothing tells which rows
    // there were.
    for (auto& id : Query(db, "select Id from ChannelConversation where ChannelDataId = @id")
                        .bind("@id", channelDataId)
                        .column<std::string>()) {
      removed.emplace_back("id", std::move(id));
    }
    Query(db, "delete from ChannelConversation where ChannelDataId = @channelDataId")
        .bind("@channelDataId", channelDataId)
        .run();
    transaction.commit();
  });
}

bool ChannelConversation::loadAll(MasterDb& db, std::vector<ChannelConversation>& conversations) {
  conversations.clear();
  return succeeds(className, ": Error retrieving ChannelConversation: ", [&] {
    // Disabled conversations are loaded too, so a caller has to look at isEnabled.
    Query rows(db, baseSelect);
    while (rows.next()) conversations.emplace_back(ChannelConversation()).prv_read(rows);
  });
}

void ChannelConversation::toJson(JsonWriter& element) const {
  element.add("id", id)
      .add("channelUri", channel.text())
      .add("isEnabled", isEnabled)
      .add("hasNewMessage", hasNewMessage)
      .add("latestMessageId", latestMessageId)
      .addOptional("postId", postId)
      .addOptional("commentId", commentId);
}

// Members that are not set are left out, so the receiver can tell an unchanged value from one that
// became false: a change to hasNewMessage alone gives just the id and that member.
void ChannelConversation::Changes::toJson(JsonWriter& element) const {
  element.add("id", id)
      .addOptional("latestMessageId", latestMessageId)
      .addOptional("hasNewMessage", hasNewMessage)
      .addOptional("isEnabled", isEnabled);
}

}  // namespace kmx::channels::data
