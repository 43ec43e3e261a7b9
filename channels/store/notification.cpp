#include "channels/store/notification.h"

#include "channels/store/channel.h"
#include "ports/ui/list_message.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelNotification";

constexpr Sql baseSelect =
    "select D.ExternalId, N.ChannelNotificationId, N.ChannelNotificationType,"
    " N.TargetPostSequenceId, N.TargetCommentSequenceId, N.TriggerPostSequenceId,"
    " N.TriggerCommentSequenceId, N.Count, N.Read, N.LastModifiedTime from ChannelNotifications N"
    " join ChannelData D on N.ChannelId = D.ChannelDataId";

constexpr Sql matchesTargets =
    " and (@targetPost is null or N.TargetPostSequenceId = @targetPost)"
    " and (@targetComment is null or N.TargetCommentSequenceId = @targetComment)";

}  // namespace

void ChannelNotification::prv_insert(MasterDb& db) {
  id = Insert(db, "ChannelNotifications")
           .put("ChannelId", Channel::getId(db, channelExternalId))
           .put("ChannelNotificationType", type)
           .put("TargetPostSequenceId", targetPostSequenceId)
           .put("TargetCommentSequenceId", targetCommentSequenceId)
           .put("TriggerPostSequenceId", triggerPostSequenceId)
           .put("TriggerCommentSequenceId", triggerCommentSequenceId)
           .put("Count", count)
           .put("Read", read)
           .put("LastModifiedTime", lastModifiedTime)
           .run();
  YUL_LOG(5) << className << ": Channel notification created with id=" << id
             << " channelId=" << channelExternalId;
}

void ChannelNotification::prv_trim(MasterDb& db, std::uint32_t maxCount) {
  trimType(db, type, maxCount);
  isTrimmed = !exists(db, id);
}

ChannelNotification::ChannelNotification(MasterDb& db, const std::string& channelExternalId,
                                         const std::string& postSequenceId, std::uint32_t maxCount,
                                         std::optional<std::uint64_t> timestamp)
    : channelExternalId(channelExternalId),
      type(Type::FavoriteChannelPost),
      triggerPostSequenceId(postSequenceId),
      lastModifiedTime(timestamp.value_or(nowInMilliseconds())) {
  prv_insert(db);
  prv_trim(db, maxCount);
}

ChannelNotification::ChannelNotification(MasterDb& db, const std::string& channelExternalId,
                                         const std::string& postSequenceId,
                                         const ChannelComment::Fields& comment,
                                         std::uint32_t maxCount,
                                         std::optional<std::uint64_t> timestamp)
    : channelExternalId(channelExternalId),
      type(comment.parentSequence ? Type::CommentOnComments : Type::CommentOnPost),
      targetPostSequenceId(postSequenceId),
      targetCommentSequenceId(comment.parentSequence),
      triggerCommentSequenceId(comment.sequence),
      lastModifiedTime(timestamp.value_or(nowInMilliseconds())) {
  db::Transaction transaction(db);
  prv_insert(db);
  ChannelNotificationComment(db, id, postSequenceId, comment);
  prv_trim(db, maxCount);
  transaction.commit();
}

void ChannelNotification::prv_read(Query& row) {
  row >> channelExternalId >> id >> type >> targetPostSequenceId >> targetCommentSequenceId >>
      triggerPostSequenceId >> triggerCommentSequenceId >> count >> read >> lastModifiedTime;
}

ChannelNotification::ChannelNotification(MasterDb& db, Type::type type,
                                         const std::string& channelExternalId,
                                         const std::optional<std::string>& targetPost,
                                         const std::optional<std::string>& targetComment) {
  Query row(db, baseSelect +
                    " where D.ExternalId = @externalId and N.ChannelNotificationType = @type" +
                    matchesTargets);
  row.bind("@externalId", channelExternalId)
      .bind("@type", type)
      .bind("@targetPost", targetPost)
      .bind("@targetComment", targetComment);
  if (!row.next()) {
    throw not_found("No ChannelNotification found with the specified criteria for channelId=" +
                    channelExternalId);
  }
  prv_read(row);
}

ChannelNotification::ChannelNotification(const ListRequest& request, const JsonReader& element)
    : ChannelNotification(request.db, kmx::data::idMember(element)) {}

ChannelNotification::ChannelNotification(MasterDb& db, std::int64_t id) {
  Query row(db, baseSelect + " where N.ChannelNotificationId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("No ChannelNotification found with notificationId=" + std::to_string(id));
  }
  prv_read(row);
}

bool ChannelNotification::exists(MasterDb& db, std::int64_t id) {
  return Query(db, "select 1 from ChannelNotifications where ChannelNotificationId = @id")
      .bind("@id", id)
      .next();
}

bool ChannelNotification::trimType(MasterDb& db, Type::type type, std::uint32_t maxCount) {
  const auto text = ": Error removing channel notifications older than the top " +
                    std::to_string(maxCount) + ": ";
  return succeeds(
      className, text,
      [&] {
        Query(db,
              "delete from ChannelNotifications where ChannelNotificationId in"
              " (select ChannelNotificationId from ChannelNotifications"
              " where ChannelNotificationType = @type"
              " order by LastModifiedTime desc limit -1 offset @maxCount)")
            .bind("@type", type)
            .bind("@maxCount", std::int64_t{maxCount})
            .run();
      },
      3);
}

void ChannelNotification::Changes::setComment(std::string post, ChannelComment::Fields fields) {
  triggerCommentSequenceId = fields.sequence;
  postSequenceId = std::move(post);
  comment = std::move(fields);
}

bool ChannelNotification::update(MasterDb& db, const Changes& changes) {
  const auto text = ": Error updating channel notification with id=" + std::to_string(changes.id);
  bool updated = false;
  succeeds(className, text + ": ", [&] {
    db::Transaction transaction(db);
    if (!db::Update(db, "ChannelNotifications")
             .set("TriggerCommentSequenceId", changes.triggerCommentSequenceId)
             .set("TriggerPostSequenceId", changes.triggerPostSequenceId)
             .set("Count", changes.count)
             .set("Read", changes.read)
             .set("LastModifiedTime", changes.lastModifiedTime)
             .where("ChannelNotificationId", changes.id)
             .run()) {
      YUL_LOG(2) << className << text;
      return;
    }
    if (changes.comment) {
      ChannelNotificationComment(db, changes.id, changes.postSequenceId, *changes.comment);
    }
    transaction.commit();
    updated = true;
  });
  return updated;
}

bool ChannelNotification::markReadUpTo(MasterDb& db, std::uint64_t time,
                                       std::vector<Changes>& changes) {
  changes.clear();
  const auto text = ": Error marking ChannelNotifications as read with lastModifiedTime <= " +
                    std::to_string(time) + ": ";
  return succeeds(className, text, [&] {
    db::Transaction transaction(db);
    {
      Query rows(db,
                 "select ChannelNotificationId from ChannelNotifications"
                 " where LastModifiedTime <= @time and Read = 0");
      rows.bind("@time", time);
      while (rows.next()) {
        auto& change = changes.emplace_back();
        rows >> change.id;
        change.read = true;
      }
    }
    Query(db,
          "update ChannelNotifications set Read = 1 where LastModifiedTime <= @time and Read = 0")
        .bind("@time", time)
        .run();
    transaction.commit();
  });
}

bool ChannelNotification::remove(MasterDb& db, std::int64_t id) {
  const auto text =
      ": Can't remove ChannelNotification for channelNotificationId=" + std::to_string(id) + ": ";
  return succeeds(
      className, text,
      [&] {
        Query(db, "delete from ChannelNotifications where ChannelNotificationId = @id")
            .bind("@id", id)
            .run();
      },
      6);
}

bool ChannelNotification::findIds(MasterDb& db, std::vector<kmxds::Emittable>& ids,
                                  const std::string& channelExternalId,
                                  const std::vector<Type::type>& types,
                                  const std::optional<std::string>& targetPost,
                                  const std::optional<std::string>& targetComment) {
  ids.clear();
  std::uint32_t bits = types.empty() ? ~0u : 0;
  for (const auto type : types) bits |= 1u << type;
  return succeeds(className, ": Error retrieving ChannelNotifications: ", [&] {
    Query rows(db, Sql("select N.ChannelNotificationId from ChannelNotifications N"
                       " join ChannelData D on N.ChannelId = D.ChannelDataId"
                       " where D.ExternalId = @externalId"
                       " and (@types >> N.ChannelNotificationType) & 1") +
                       matchesTargets);
    rows.bind("@externalId", channelExternalId)
        .bind("@types", std::int64_t{bits})
        .bind("@targetPost", targetPost)
        .bind("@targetComment", targetComment);
    for (const auto id : rows.column<std::int64_t>()) ids.emplace_back(id);
  });
}

bool ChannelNotification::removeMatching(MasterDb& db, std::vector<kmxds::Emittable>& ids,
                                         const std::string& channelExternalId,
                                         const std::vector<Type::type>& types,
                                         const std::optional<std::string>& targetPost,
                                         const std::optional<std::string>& targetComment) {
  if (!findIds(db, ids, channelExternalId, types, targetPost, targetComment)) return false;
  return succeeds(className, ": Error removing ChannelNotifications: ", [&] {
    db::Transaction transaction(db);
    for (const auto& id : ids) {
      Query(db, "delete from ChannelNotifications where ChannelNotificationId = @id")
          .bind("@id", id.value)
          .run();
    }
    transaction.commit();
  });
}

bool ChannelNotification::loadAll(const ListRequest& request,
                                  std::vector<ChannelNotification>& notifications) {
  notifications.clear();
  return succeeds(className, ": Error retrieving ChannelNotifications: ", [&] {
    Query rows(request.db, baseSelect);
    while (rows.next()) notifications.emplace_back(ChannelNotification()).prv_read(rows);
  });
}

void ChannelNotification::toJson(JsonWriter& element) const {
  element.addQuoted("id", id);
  {
    auto source = element.addObject("sourceId");
    source.add("channelUri", ChannelExternalUri(channelExternalId).text());
    if (type == Type::FavoriteChannelPost) source.addOptional("postId", triggerPostSequenceId);
    if (type == Type::CommentOnPost || type == Type::CommentOnComments) {
      source.addOptional("postId", targetPostSequenceId);
    }
    source.addOptional("triggerCommentId", triggerCommentSequenceId);
  }
  element.add("type", printed(type))
      .add("read", read)
      .addQuoted("count", count)
      .addQuoted("timestamp", lastModifiedTime);
}

void ChannelNotification::Changes::toJson(JsonWriter& element) const {
  element.addQuoted("id", id);
  if (triggerPostSequenceId || triggerCommentSequenceId) {
    element.addObject("sourceId")
        .addOptional("postId", triggerPostSequenceId)
        .addOptional("triggerCommentId", triggerCommentSequenceId);
  }
  element.addOptional("read", read)
      .addOptionalQuoted("count", count)
      .addOptionalQuoted("timestamp", lastModifiedTime);
}

ChannelNotificationComment::ChannelNotificationComment(MasterDb& db, std::int64_t notificationId,
                                                       std::string post,
                                                       ChannelComment::Fields comment)
    : notificationId(notificationId), postSequenceId(std::move(post)), fields(std::move(comment)) {
  Insert(db, "ChannelNotificationComments")
      .orReplace()
      .put("ChannelNotificationId", notificationId)
      .put("PostSequenceId", postSequenceId)
      .put("CommentSequenceId", fields.sequence)
      .put("ParentCommentSequenceId", fields.parentSequence)
      .put("Content", fields.content)
      .put("UserUri", textOf(fields.userUri))
      .put("UserDisplayName", fields.displayName)
      .put("AvatarJson", fields.avatarJson)
      .put("ByOwner", fields.byOwner)
      .put("TimePosted", fields.timePosted)
      .put("TimeUpdated", fields.timeUpdated)
      .run();
  YUL_LOG(6) << "kmx::channel::data::ChannelNotificationComment: Channel notification comment"
             << " created for notification id=" << notificationId;
}

ChannelNotificationComment::ChannelNotificationComment(MasterDb& db, const std::string& post,
                                                       ChannelComment::Fields comment)
    : fields(std::move(comment)) {
  Query row(db,
            "select ChannelNotificationId, PostSequenceId, CommentSequenceId,"
            " ParentCommentSequenceId, Content, UserUri, UserDisplayName, AvatarJson, ByOwner,"
            " TimeUpdated from ChannelNotificationComments"
            " where PostSequenceId = @post and CommentSequenceId = @comment");
  if (!row.bind("@post", post).bind("@comment", fields.sequence).next()) {
    throw not_found("No ChannelNotificationComment found with the specified postSequenceId=" +
                    post + ", commentSequenceId=" + fields.sequence);
  }
  std::optional<std::string> userUri;
  row >> notificationId >> postSequenceId >> fields.sequence >> fields.parentSequence >>
      fields.content >> userUri >> fields.displayName >> fields.avatarJson >> fields.byOwner >>
      fields.timeUpdated;
  fields.userUri = parseUserUri(userUri);
}

}  // namespace kmx::channels::data
