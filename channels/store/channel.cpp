#include "channels/store/channel.h"

#include "runtime/log/log.h"
#include "store/people/user.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Sql;
using db::Update;

namespace {

constexpr std::string_view className = "kmx::channels::data::Channel";
constexpr std::int64_t localUserId = 0;

constexpr Sql baseSelect =
    "select C.ChannelId, C.Status, C.Error, C.OwnerId, C.IsSubscriber, C.HasNewPost,"
    " C.IsNewPushedChannel, C.IsFavourite, C.HideUpdate, C.NotificationsEnabled,"
    " C.CommentOnPostNotificationsEnabled from Channels C";

// Behind "select …": the channel with the external id.
constexpr Sql byExternalId =
    " from ChannelData D join Channels C on D.ChannelDataId = C.ChannelId"
    " where D.ExternalId = @externalId";

ChannelUri uriOf(const ChannelData& data) {
  if (data.externalId) return ChannelExternalUri(*data.externalId);
  return ChannelInternalUri(data.id.value_or(0));
}

// Whether the statement finds a row; not when that can't be told.
template <class Key>
bool finds(MasterDb& db, const db::SqlText& sql, const char* name, const Key& key) try {
  return Query(db, sql).bind(name, key).next();
} catch (const yul::db::db_error&) {
  return false;
}

// A column of the channel with the external id.
template <class T>
T columnOf(MasterDb& db, const std::string& externalId, Sql column) {
  Query row(db, Sql("select ") + column + byExternalId);
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("No Channel with channelId=" + externalId);
  }
  T value;
  row >> value;
  return value;
}

}  // namespace

void Channel::prv_read(Query& row) {
  row >> channelId >> status >> error >> ownerId >> isSubscriber >> hasNewPost >>
      isNewPushedChannel >> isFavourite >> hideUpdate >> notificationsEnabled >>
      commentOnPostNotificationsEnabled;
}

void Channel::prv_load() {
  uri = uriOf(data);
  if (!data.id) return;
  Query row(*db_, baseSelect + " where C.ChannelId = @id");
  if (row.bind("@id", *data.id).next()) prv_read(row);
}

Channel::Channel(MasterDb& db, std::int64_t id) : data(db, id), db_(&db) { prv_load(); }

Channel::Channel(MasterDb& db, const std::string& externalId) : data(db, externalId), db_(&db) {
  prv_load();
}

Channel::Channel(MasterDb& db, ChannelData remote) : data(std::move(remote)), db_(&db) {
  if (!data.externalId) {
    throw invalid_remote_data("An externalId is required for a remote channel");
  }
  prv_load();
}

namespace {

// The data of a new channel: there already, or made from the fields.
ChannelData prepareData(MasterDb& db, std::optional<std::int64_t> id,
                        const std::optional<ChannelData::Fields>& fields) {
  if (!fields) return ChannelData(db, *id);
  if (!fields->id && !(fields->externalId && ChannelData::exists(db, *fields->externalId))) {
    return ChannelData(db, *fields);
  }
  if (!ChannelData::apply(db, *fields)) {
    throw yul::db::db_error(
        "Can't update ChannelData record with " +
        (fields->id ? "id=" + std::to_string(*fields->id) : "channelId=" + *fields->externalId));
  }
  return fields->id ? ChannelData(db, *fields->id) : ChannelData(db, *fields->externalId);
}

const Channel::Fields& checked(bool isOwner, const Channel::Fields& fields, bool hasDataFields) {
  if (!hasDataFields && !fields.id) {
    throw yul::db::db_error("Either ChannelData::Fields or channelId must be specified");
  }
  if (!isOwner && !fields.isSubscriber.value_or(false)) {
    throw yul::db::db_error("isOwner or isSubscriber must be set on creation");
  }
  if (!fields.status) throw yul::db::db_error("Status must be set on creation");
  return fields;
}

}  // namespace

Channel::Channel(MasterDb& db, bool isOwner, const Fields& fields,
                 const std::optional<ChannelData::Fields>& dataFields,
                 std::unique_ptr<kmx::data::User>* user)
    : created(true),
      status(*checked(isOwner, fields, dataFields.has_value()).status),
      error(fields.error.value_or(std::nullopt)),
      isSubscriber(fields.isSubscriber.value_or(false)),
      hasNewPost(fields.hasNewPost.value_or(false)),
      isNewPushedChannel(fields.isNewPushedChannel.value_or(false)),
      isFavourite(fields.isFavourite.value_or(false)),
      hideUpdate(fields.hideUpdate.value_or(false)),
      notificationsEnabled(fields.notificationsEnabled.value_or(true)),
      commentOnPostNotificationsEnabled(true),
      data(ChannelData::Fields()),
      db_(&db) {
  if (isOwner) ownerId = localUserId;

  db::Transaction transaction(db);
  data = prepareData(db, fields.id, dataFields);
  channelId = data.id;
  uri = uriOf(data);
  Insert(db, "Channels")
      .put("ChannelId", channelId)
      .put("Status", status)
      .put("Error", error)
      .put("OwnerId", ownerId)
      .put("IsSubscriber", isSubscriber)
      .put("HasNewPost", hasNewPost)
      .put("IsNewPushedChannel", isNewPushedChannel)
      .put("IsFavourite", isFavourite)
      .put("HideUpdate", hideUpdate)
      .put("NotificationsEnabled", notificationsEnabled)
      .put("CommentOnPostNotificationsEnabled", commentOnPostNotificationsEnabled)
      .run();

  std::unique_ptr<kmx::data::User> owner;
  if (!ownerId) {
    owner = std::make_unique<kmx::data::User>(
        kmx::data::User::findOrCreate(db, {.channelId = channelId}));
    ownerId = owner->id;
    if (!Update(db, "Channels").put("OwnerId", ownerId).where("ChannelId", channelId).run()) {
      throw yul::db::db_error("Did not save the ownerId for channel row id=" +
                              std::to_string(*channelId));
    }
  }
  transaction.commit();
  if (owner && user) *user = std::move(owner);
  YUL_LOG(5) << className << ": Channel created with row id=" << *channelId
             << " ownerId=" << *ownerId;
}

bool Channel::update(MasterDb& db, const Fields& fields) {
  const auto text = ": Error updating local channel with id=" +
                    (fields.id ? std::to_string(*fields.id) : std::string());
  bool updated = false;
  succeeds(className, text + ": ", [&] {
    updated = fields.id && Update(db, "Channels")
                               .set("Status", fields.status)
                               .set("Error", fields.error)
                               .set("IsSubscriber", fields.isSubscriber)
                               .set("HasNewPost", fields.hasNewPost)
                               .set("IsNewPushedChannel", fields.isNewPushedChannel)
                               .set("IsFavourite", fields.isFavourite)
                               .set("HideUpdate", fields.hideUpdate)
                               .set("NotificationsEnabled", fields.notificationsEnabled)
                               .where("ChannelId", *fields.id)
                               .run();
    if (!updated) YUL_LOG(2) << className << text;
  });
  return updated;
}

void Channel::failAllPending(MasterDb& db) {
  succeeds(className, ": Error updating pending channels to a failed state: ", [&] {
    Query(db, "update Channels set Status = @failed, Error = @error where Status = @pending")
        .bind("@failed", Status::Failed)
        .bind("@error", Error::NetworkFailure)
        .bind("@pending", Status::Pending)
        .run();
  });
}

bool Channel::remove(MasterDb& db, std::int64_t id, Removed* removed) {
  const auto text = ": Can't remove Channel with row id=" + std::to_string(id) + ": ";
  bool isRemoved = false;
  succeeds(className, text, [&] {
    Removed found;
    db::Transaction transaction(db);
    {
      Query row(db, "select UserId from Users where ChannelIdIdent = @id and UserId != 0");
      if (row.bind("@id", id).next()) {
        std::int64_t userId;
        row >> userId;
        found.user = kmx::data::UserUri(userId);
      }
    }
    // The channel's user, chats, notifications and flags go with it.
    if (Query(db, "delete from Channels where ChannelId = @id").bind("@id", id).run()) {
      found.channel = ChannelInternalUri(id);
    }
    if (!ChannelData::removeIfUnreferenced(db, id, found.data)) return;
    transaction.commit();
    isRemoved = true;
    if (removed) *removed = std::move(found);
  });
  return isRemoved;
}

bool Channel::removeIfFailed(MasterDb& db, std::int64_t id, Removed* removed) {
  std::optional<Status::type> status;
  const auto text = ": Error finding status for channel id=" + std::to_string(id) + ": ";
  if (!succeeds(className, text, [&] {
        Query row(db, "select Status from Channels where ChannelId = @id");
        if (row.bind("@id", id).next()) row >> status;
      })) {
    return false;
  }
  if (!status) return true;
  if (status == Status::Failed) return remove(db, id, removed);
  YUL_LOG(3) << className << ": Refusing to delete channel with status != Failed. channel Id=" << id
             << "; status=" << *status;
  return false;
}

bool Channel::loadAll(MasterDb& db, std::vector<Channel>& channels) {
  channels.clear();
  return succeeds(className, ": Error retrieving Channels: ", [&] {
    for (const auto id : Query(db, "select ChannelId from Channels").column<std::int64_t>()) {
      channels.emplace_back(db, id);
    }
  });
}

std::uint64_t Channel::count(MasterDb& db) {
  return Query(db, "select count(*) from Channels").value<std::uint64_t>();
}

bool Channel::exists(MasterDb& db, const std::string& externalId) {
  return Query(db, Sql("select 1") + byExternalId).bind("@externalId", externalId).next();
}

bool Channel::exists(MasterDb& db, std::int64_t id) {
  return Query(db, "select 1 from Channels where ChannelId = @id").bind("@id", id).next();
}

std::int64_t Channel::getId(MasterDb& db, const std::string& externalId) {
  return columnOf<std::int64_t>(db, externalId, "C.ChannelId");
}

bool Channel::areNotificationsEnabled(MasterDb& db, const std::string& externalId) {
  return columnOf<bool>(db, externalId, "C.NotificationsEnabled");
}

bool Channel::isOwner(MasterDb& db, const std::string& externalId) {
  return finds(db, Sql("select 1") + byExternalId + " and C.OwnerId = 0", "@externalId",
               externalId);
}

bool Channel::isOwner(MasterDb& db, std::int64_t id) {
  return finds(db, Sql("select 1 from Channels where ChannelId = @id and OwnerId = 0"), "@id", id);
}

bool Channel::isSubscribed(MasterDb& db, const std::string& externalId) {
  return finds(db, Sql("select 1") + byExternalId + " and C.IsSubscriber = 1", "@externalId",
               externalId);
}

bool Channel::isUpdateHidden(MasterDb& db, const std::string& externalId) {
  return finds(db, Sql("select 1") + byExternalId + " and C.HideUpdate = 1", "@externalId",
               externalId);
}

bool Channel::canStartChat(MasterDb& db, std::int64_t id) { return Channel(db, id).canStartChat(); }

bool Channel::canStartChat() const {
  if (!channelId) throw yul::db::db_error("Can't check canStartChat() without channelId");
  return data.chatEnabled && ChannelOfficeHours::isInOfficeHours(*db_, *channelId);
}

}  // namespace kmx::channels::data
