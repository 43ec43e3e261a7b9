#include "channels/store/channel_invitation.h"

#include "channels/store/record.h"
#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/messages/conversations/participant.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::ChannelInvitation";

constexpr Sql columns =
    "select CI.ChannelInvitationId, CI.ExternalId, CI.ChannelExternalId, CI.Caption, CI.Timestamp,"
    " CI.Incoming, CI.IsRead, CI.Status, TM.ExternalId";
constexpr Sql tables =
    " from ChannelInvitations CI"
    " left join TextMessages TM on CI.ChannelInvitationId = TM.ChannelInvitationId";

}  // namespace

std::ostream& operator<<(std::ostream& out, const ChannelInvitation& invitation) {
  out << className << "[id=" << invitation.id << " channelId=" << invitation.channelExternalId
      << " externalId=" << invitation.externalId;
  if (invitation.caption) out << " caption=" << invitation.caption->size() << " bytes";
  return out << " incoming=" << (invitation.incoming ? "true" : "false")
             << " status=" << invitation.status << ']';
}

ChannelInvitation ChannelInvitation::create(MasterDb& db, std::string channelExternalId,
                                            std::int32_t externalId,
                                            std::optional<std::string> caption, bool incoming) {
  ChannelInvitation invitation;
  invitation.channelExternalId = std::move(channelExternalId);
  invitation.externalId = externalId;
  invitation.caption = std::move(caption);
  invitation.incoming = incoming;
  invitation.timestamp = now();
  invitation.id = db::Insert(db, "ChannelInvitations")
                      .put("ChannelExternalId", invitation.channelExternalId)
                      .put("ExternalId", invitation.externalId)
                      .put("Caption", invitation.caption)
                      .put("Timestamp", invitation.timestamp)
                      .put("Incoming", invitation.incoming)
                      .put("IsRead", invitation.isRead)
                      .put("Status", invitation.status)
                      .run();
  return invitation;
}

void ChannelInvitation::prv_read(Query& row) {
  row >> id >> externalId >> channelExternalId >> caption >> timestamp >> incoming >> isRead >>
      status >> messageExternalId;
}

ChannelInvitation::ChannelInvitation(MasterDb& db, std::int64_t id) {
  Query row(db, columns + tables + " where CI.ChannelInvitationId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("ChannelInvitation not found for the given id=" + std::to_string(id));
  }
  prv_read(row);
}

ChannelInvitation::ChannelInvitation(const ListRequest& request, const JsonReader& element)
    : ChannelInvitation(request.db, idMember(element)) {}

ChannelInvitation ChannelInvitation::loadByExternalId(MasterDb& db, std::int32_t externalId) {
  Query row(db, columns + tables + " where CI.ExternalId = @externalId");
  if (!row.bind("@externalId", externalId).next()) {
    throw not_found("ChannelInvitation not found for externalId=" + std::to_string(externalId));
  }
  ChannelInvitation invitation;
  invitation.prv_read(row);
  return invitation;
}

ChannelInvitation ChannelInvitation::loadSentTo(MasterDb& db, std::int32_t externalId,
                                                std::int64_t userId) {
  Query row(db,
            columns + tables +
                " join Participants P on TM.ConversationId = P.ConversationId"
                " where CI.ExternalId = @externalId and CI.Incoming = 0 and P.UserId = @userId");
  if (!row.bind("@externalId", externalId).bind("@userId", userId).next()) {
    throw not_found("ChannelInvitation not found for externalId=" + std::to_string(externalId));
  }
  ChannelInvitation invitation;
  invitation.prv_read(row);
  return invitation;
}

bool ChannelInvitation::update(MasterDb& db, const StatusChange& change) {
  const auto text =
      "::update(): Error updating ChannelInvitation with id=" + std::to_string(change.id);
  bool updated = false;
  succeeds(className, text + ": ", [&] {
    updated = db::Update(db, "ChannelInvitations")
                  .put("Status", change.status)
                  .where("ChannelInvitationId", change.id)
                  .run();
    if (!updated) YUL_LOG(2) << className << text;
  });
  return updated;
}

bool ChannelInvitation::remove(MasterDb& db, std::int64_t id) {
  const auto text = ":: Error removing ChannelInvitation with Id=" + std::to_string(id) + ": ";
  return succeeds(className, text, [&] {
    Query(db, "delete from ChannelInvitations where ChannelInvitationId = @id")
        .bind("@id", id)
        .run();
  });
}

bool ChannelInvitation::loadAll(const ListRequest& request,
                                std::vector<ChannelInvitation>& invitations) {
  invitations.clear();
  return succeeds(className, "::loadAll: Error retrieving ChannelInvitation: ", [&] {
    Query rows(request.db, columns + tables);
    while (rows.next()) invitations.emplace_back(ChannelInvitation()).prv_read(rows);
  });
}

bool ChannelInvitation::loadAllIncoming(MasterDb& db, const std::string& channelExternalId,
                                        std::vector<ChannelInvitation>& invitations) {
  invitations.clear();
  const auto text =
      "::loadAllIncoming: Error retrieving ChannelInvitation: channelId=" + channelExternalId + " ";
  return succeeds(className, text, [&] {
    Query rows(db, columns + tables +
                       " where CI.Incoming = 1 and CI.ChannelExternalId = @externalChannelId");
    rows.bind("@externalChannelId", channelExternalId);
    while (rows.next()) invitations.emplace_back(ChannelInvitation()).prv_read(rows);
  });
}

bool ChannelInvitation::loadIncomingWithSenders(MasterDb& db, const std::string& channelExternalId,
                                                std::vector<WithSender>& invitations) {
  invitations.clear();
  const auto text =
      ":: Error retrieving incoming channel invitations for channelId=" + channelExternalId + ": ";
  return succeeds(className, text, [&] {
    Query rows(db, columns + ", P.ParticipantId" + tables +
                       " join Participants P on TM.ParticipantId = P.ParticipantId"
                       " where CI.Incoming = 1 and TM.ExternalId is not null"
                       " and CI.ChannelExternalId = @externalChannelId");
    rows.bind("@externalChannelId", channelExternalId);
    while (rows.next()) {
      ChannelInvitation invitation;
      invitation.prv_read(rows);
      std::int64_t participantId;
      rows >> participantId;
      invitations.emplace_back(std::move(invitation),
                               Participant::loadById(db, participantId).user.address());
    }
  });
}

void ChannelInvitation::toJson(JsonWriter& element) const {
  element.addQuoted("id", id)
      .add("incoming", incoming)
      .add("channelUri", protocol::ChannelExternalUri(channelExternalId).text())
      .addQuoted("timestamp", timestamp)
      .add("status", channels::data::printed(status))
      .addOptional("inviteMessage", caption);
}

void ChannelInvitation::StatusChange::toJson(JsonWriter& element) const {
  element.addQuoted("id", id).add("status", channels::data::printed(status));
}

}  // namespace kmx::data
