#include "groups/storage/device/invitation_database.h"

#include "groups/common/data_buffer.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "security/kp_crypto.h"

namespace kgx::database {

namespace {

using crypto::PublicPrivateKeyPair;
using data::GroupInvitation;
using data::GroupInvitationSent;
using yul::db::blob;
using yul::db::Bytes;
using yul::db::Query;
using yul::db::Sql;
using yul::pin::Pin;

constexpr const char* logName = "KGX::database::InvitationDatabase";

constexpr Sql selectInvitations =
    "select InvitationRowId, GroupUri, GroupName, GroupDescription, InviterPin, InvitationId, "
    "InviterName, SharedSecret, SharedSecretHint, TimeToLive, GroupIconIndex, Reinvite, "
    "RemoteSigningPublicKey, RemoteEncryptionPublicKey, RemoteKeyConfirmation, "
    "RemotePasswordPublicKey, Nonce, Invitee, TimeStamp, LocalSpekeKeys, LocalLegacySpekeKeys, "
    "LocalEncryptionKeys, LocalVerifyingKeys, IsUnread, Status, IsRejected, IsForRestore, "
    "IsLegacy, NumTries, IsGroupProtected, IsRejectedNotProtected, InviteeVanityPin, "
    "JoinerPasswordFailure from GroupInvitations";

// A column of a row, with another value for NULL.
template <class T>
T column(Query& row, T otherwise = {}) {
  std::optional<T> value;
  row >> value;
  return value.value_or(std::move(otherwise));
}

std::string bytes(Query& row) {
  std::optional<std::string> value;
  row >> blob(value);
  return value.value_or("");
}

std::optional<PublicPrivateKeyPair> keyPair(Query& row) {
  utils::DataBuffer buffer(bytes(row));
  return buffer.available() ? PublicPrivateKeyPair::create(buffer) : std::nullopt;
}

std::string serialized(const std::optional<PublicPrivateKeyPair>& keys) {
  utils::DataBuffer buffer;
  if (keys) keys->serialize(buffer);
  return buffer.bytes();
}

GroupInvitation readInvitation(Query& row) {
  GroupInvitation i;
  row >> i.rowId;
  i.groupUri = column<std::string>(row);
  row >> i.groupName >> i.groupDescription >> i.inviterPin >> i.invitationId >> i.inviterName;
  i.sharedSecret = bytes(row);
  row >> i.sharedSecretHint >> i.timeToLive >> i.groupIconIndex >> i.reinvite;
  i.remoteSigningPublicKey = bytes(row);
  i.remoteEncryptionPublicKey = bytes(row);
  i.remoteKeyConfirmation = bytes(row);
  i.remotePasswordPublicKey = bytes(row);
  i.nonce = column<std::uint64_t>(row);
  i.invitee = utils::Uri::parseOrNone(column<std::string>(row));
  row >> i.timestamp;
  i.localSpekeKeys = keyPair(row);
  i.localLegacySpekeKeys = keyPair(row);
  i.localEncryptionKeys = keyPair(row);
  i.localVerifyingKeys = keyPair(row);
  i.isUnread = column<bool>(row);
  i.status = GroupInvitation::Status::type(column<std::int32_t>(row));
  i.isRejected = column<bool>(row);
  const auto originalId = column<std::uint16_t>(row);  // or whether it is for a restore
  i.isLegacy = column<bool>(row);
  i.numTries = column<std::uint32_t>(row);
  i.isGroupProtected = column<bool>(row);
  i.isRejectedNotProtected = column<bool>(row);
  i.inviteeVanityPin = column<std::string>(row);
  i.joinerPasswordFailure = column<bool>(row);
  if (originalId > 1) {
    i.variantId = i.invitationId;
    i.invitationId = originalId;
  } else {
    i.isForRestore = originalId;
  }
  return i;
}

// Writes all but what never changes, which is given already.
template <class Writer>
std::int64_t write(Writer& writer, const GroupInvitation& i) {
  return writer.put("GroupUri", i.groupUri)
      .put("GroupName", i.groupName)
      .put("GroupDescription", i.groupDescription)
      .put("InviterPin", i.inviterPin)
      .put("InviterName", i.inviterName)
      .put("SharedSecret", Bytes{i.sharedSecret})
      .put("SharedSecretHint", i.sharedSecretHint)
      .put("TimeToLive", i.timeToLive)
      .put("GroupIconIndex", i.groupIconIndex)
      .put("Reinvite", i.reinvite)
      .put("RemoteSigningPublicKey", Bytes{i.remoteSigningPublicKey})
      .put("RemoteEncryptionPublicKey", Bytes{i.remoteEncryptionPublicKey})
      .put("RemoteKeyConfirmation", Bytes{i.remoteKeyConfirmation})
      .put("RemotePasswordPublicKey", Bytes{i.remotePasswordPublicKey})
      .put("Nonce", i.nonce)
      .put("Invitee", i.invitee.text())
      .put("TimeStamp", i.timestamp)
      .put("LocalSpekeKeys", Bytes{serialized(i.localSpekeKeys)})
      .put("LocalLegacySpekeKeys", Bytes{serialized(i.localLegacySpekeKeys)})
      .put("LocalEncryptionKeys", Bytes{serialized(i.localEncryptionKeys)})
      .put("LocalVerifyingKeys", Bytes{serialized(i.localVerifyingKeys)})
      .put("IsUnread", i.isUnread)
      .put("Status", i.status)
      .put("IsRejected", i.isRejected)
      .put("IsForRestore", i.variantId ? i.invitationId : std::uint16_t{i.isForRestore})
      .put("IsLegacy", i.isLegacy)
      .put("NumTries", i.numTries)
      .put("IsGroupProtected", i.isGroupProtected)
      .put("IsRejectedNotProtected", i.isRejectedNotProtected)
      .put("JoinerPasswordFailure", i.joinerPasswordFailure)
      .run();
}

std::optional<GroupInvitationSent> asSent(std::optional<GroupInvitation> invitation) {
  if (!invitation) return {};
  return GroupInvitationSent{std::move(*invitation)};
}

}  // namespace

std::uint16_t InvitationDatabase::generateInvitationId() {
  return orElse(std::uint16_t{0}, Failure(2, "::generateInvitationId: "), [&]() -> std::uint16_t {
    for (int attempt = 0; attempt < 100; ++attempt) {
      const auto id = static_cast<std::uint16_t>(crypto_.randomUint32());
      if (id <= 1) continue;  // these say whether one is for a restore
      if (!Query(db_, "select 1 from GroupInvitations where InvitationId = @id")
               .bind("@id", id)
               .next()) {
        YUL_LOG(6) << logName << "::generateInvitationId: id=" << id;
        return id;
      }
      YUL_LOG(6) << logName << "::generateInvitationId: id=" << id << " in use (attempt " << attempt
                 << ")";
    }
    YUL_LOG(2) << logName << "::generateInvitationId: failed to generate invitation id";
    return 0;
  });
}

bool InvitationDatabase::addGroupInvitation(GroupInvitation& invitation) {
  return succeeds(Failure(2, "::addGroupInvitation: error: "), [&] {
    const auto id = invitation.variantId ? invitation.variantId : invitation.invitationId;
    yul::db::Insert insert(db_, "GroupInvitations");
    insert.put("InvitationId", id).put("InviteeVanityPin", invitation.inviteeVanityPin);
    invitation.rowId = write(insert, invitation);
    YUL_LOG(6) << logName << " rowId=" << invitation.rowId;
  });
}

bool InvitationDatabase::updateGroupInvitation(const GroupInvitation& invitation) {
  YUL_LOG(6) << logName << "::updateGroupInvitation: rowId=" << invitation.rowId;
  if (invitation.variantId) {
    YUL_LOG(7) << logName << "::updateGroupInvitation: rowId=" << invitation.rowId
               << " invId=" << invitation.variantId << " originalInvId=" << invitation.invitationId;
  }
  return succeeds(Failure(2, "::updateGroupInvitation: "), [&] {
    yul::db::Update update(db_, "GroupInvitations");
    write(update.where("InvitationRowId", invitation.rowId), invitation);
  });
}

bool InvitationDatabase::updateGroupInvitationNumberOfTries(const GroupInvitation& invitation) {
  YUL_LOG(6) << logName << "::updateGroupInvitationNumberOfTries: rowId=" << invitation.rowId;
  return succeeds(Failure(2, "::updateGroupInvitationNumberOfTries: "), [&] {
    Query(db_, "update GroupInvitations set NumTries = @numTries where InvitationRowId = @rowId")
        .bind("@numTries", invitation.numTries)
        .bind("@rowId", invitation.rowId)
        .run();
  });
}

bool InvitationDatabase::deleteGroupInvitation(std::int64_t rowId) {
  YUL_LOG(6) << logName << "::deleteGroupInvitation: rowId=" << rowId;
  return succeeds(Failure(2, "::deleteGroupInvitation: "), [&] {
    Query(db_, "delete from GroupInvitations where InvitationRowId = @id").bind("@id", rowId).run();
  });
}

void InvitationDatabase::prv_deleteSentGroupInvitations(const std::string& groupUri) {
  YUL_LOG(6) << logName << "::deleteSentGroupInvitations: groupUri=" << groupUri;
  Query(db_, "delete from GroupInvitations where GroupUri = @uri and InviterPin = @pin")
      .bind("@uri", groupUri)
      .bind("@pin", profile_.pin)
      .run();
}

template <class Invitation>
void InvitationDatabase::prv_list(std::vector<Invitation>& invitations, bool removeExpired) {
  constexpr bool sent = std::is_same_v<Invitation, GroupInvitationSent>;
  const char* operation = sent ? "::getSentGroupInvitations: " : "::getReceivedGroupInvitations: ";
  if (!profile_.isReady()) {
    YUL_LOG(4) << logName << " Profile not ready";
    return;
  }
  const std::uint64_t now = utils::certainNowMs();
  bool anyExpired = false;
  Query rows(db_, selectInvitations +
                      (sent ? Sql(" where InviterPin = @pin") : Sql(" where InviterPin != @pin")));
  rows.bind("@pin", profile_.pin);
  forEachRow(rows, Failure(2, operation), [&] {
    Invitation invitation{readInvitation(rows)};
    const bool expired = removeExpired && invitation.hasExpired(now);
    YUL_LOG(7) << logName << operation << "GroupInvitation (" << (expired ? "" : "Not ")
               << "Expired): " << invitation;
    anyExpired |= expired;
    if (!expired) invitations.push_back(std::move(invitation));
  });
  if (anyExpired) {
    YUL_LOG(7) << logName << operation << "Cleaning up expired invitations.";
    YUL_LOG(6) << logName << "::prv_deleteExpiredGroupInvitations: timestamp=" << now;
    Query(db_, "delete from GroupInvitations where TimeToLive + TimeStamp < @now")
        .bind("@now", now)
        .run();
  }
  YUL_LOG(6) << logName << operation << "Read " << invitations.size()
             << " non-expired invitations ";
}

bool InvitationDatabase::getReceivedGroupInvitations(std::vector<GroupInvitation>& invitations,
                                                     bool removeExpired) {
  return succeeds(Failure(2, "::getReceivedGroupInvitations: "),
                  [&] { prv_list(invitations, removeExpired); });
}

bool InvitationDatabase::getSentInvitationRecords(std::vector<GroupInvitationSent>& invitations,
                                                  bool removeExpired) {
  return succeeds(Failure(2, "::getSentInvitationRecords: "),
                  [&] { prv_list(invitations, removeExpired); });
}

std::optional<GroupInvitation> InvitationDatabase::prv_getById(std::int64_t rowId) {
  Query row(db_, selectInvitations + " where InvitationRowId = @id");
  auto invitation = firstRow(row.bind("@id", rowId), readInvitation);
  if (!invitation) {
    YUL_LOG(6) << logName
               << "::prv_getGroupInvitationDataById: no group invitation found with rowId="
               << rowId;
  }
  return invitation;
}

std::optional<GroupInvitation> InvitationDatabase::prv_getByPin(const Pin& inviter,
                                                                std::uint16_t invitationId) {
  Query row(db_, selectInvitations + " where InviterPin = @pin and InvitationId = @id");
  auto invitation = firstRow(row.bind("@pin", inviter).bind("@id", invitationId), readInvitation);
  if (!invitation) {
    YUL_LOG(6) << logName
               << "::prv_getGroupInvitationDataByPin: no group invitation found with inviterPin="
               << inviter << "and  invitationId=" << invitationId;
  }
  return invitation;
}

std::optional<GroupInvitation> InvitationDatabase::getGroupInvitationById(std::int64_t rowId) {
  return orElse(std::optional<GroupInvitation>(), Failure(2, "::getGroupInvitationById: "), [&] {
    auto invitation = prv_getById(rowId);
    if (invitation && invitation->inviterPin == profile_.pin) {
      YUL_LOG(2) << logName << "::getGroupInvitationById: tried to load a sent invitation as a "
                 << "received invitation";
      invitation.reset();
    }
    return invitation;
  });
}

std::optional<GroupInvitationSent> InvitationDatabase::getGroupSentInvitationById(
    std::int64_t rowId) {
  return orElse(
      std::optional<GroupInvitationSent>(), Failure(2, "::getGroupSentInvitationById: "), [&] {
        auto invitation = prv_getById(rowId);
        if (invitation && invitation->inviterPin != profile_.pin) {
          YUL_LOG(2) << logName << "::getGroupSentInvitationById: tried to load a received "
                     << "invitation as a sent invitation";
          invitation.reset();
        }
        return asSent(std::move(invitation));
      });
}

std::optional<GroupInvitation> InvitationDatabase::getGroupInvitationByPin(
    const Pin& inviter, std::uint16_t invitationId) {
  if (inviter == profile_.pin) {
    YUL_LOG(2) << logName << "::getGroupInvitationByPin: called with local PIN";
    return {};
  }
  return orElse(std::optional<GroupInvitation>(), Failure(2, "::getGroupInvitationByPin: "),
                [&] { return prv_getByPin(inviter, invitationId); });
}

std::optional<GroupInvitationSent> InvitationDatabase::getGroupSentInvitation(
    std::uint16_t invitationId) {
  return orElse(std::optional<GroupInvitationSent>(), Failure(2, "::getGroupSentInvitation: "),
                [&] { return asSent(prv_getByPin(profile_.pin, invitationId)); });
}

std::optional<GroupInvitationSent> InvitationDatabase::getVariantGroupInvitationSent(
    std::uint16_t originalId, const std::string& inviteeUri) {
  YUL_LOG(6) << logName << "::prv_getVariantGroupInvitationData: retrieving Variant group "
             << "invitation with original invitationId:" << originalId
             << ", inviteeUri:" << inviteeUri;
  return orElse(
      std::optional<GroupInvitationSent>(), Failure(2, "::getVariantGroupInvitationSent: "), [&] {
        Query row(db_, selectInvitations + " where IsForRestore = @id and Invitee = @invitee");
        auto invitation =
            firstRow(row.bind("@id", originalId).bind("@invitee", inviteeUri), readInvitation);
        if (!invitation) {
          YUL_LOG(6) << logName << "::prv_getVariantGroupInvitationData: no group invitation found "
                     << "with id:" << originalId;
        } else if (invitation->inviterPin != profile_.pin) {
          YUL_LOG(2) << logName << "::getVariantGroupInvitationSent: tried to load a received "
                     << "invitation as a sent invitation variant";
          invitation.reset();
        }
        return asSent(std::move(invitation));
      });
}

std::optional<GroupInvitation> InvitationDatabase::getGroupInvitationByGroupName(
    const std::string& uniqueName, bool restoreOnly) {
  return orElse(std::optional<GroupInvitation>(), Failure(2, "::getGroupInvitationByGroupName: "),
                [&] {
                  Query row(db_, selectInvitations + " where GroupName = @name" +
                                     (restoreOnly ? Sql(" and IsForRestore != 0") : Sql("")));
                  auto invitation = firstRow(row.bind("@name", uniqueName), readInvitation);
                  YUL_LOG(7) << logName << "::getGroupInvitationByGroupName: "
                             << (invitation ? "Found GroupInvitation for group: "
                                            : "No group invitation found with group unique name: ")
                             << uniqueName;
                  return invitation;
                });
}

std::uint32_t InvitationDatabase::getUnreadInviteCount() {
  return orElse(0u, Failure(2, "::getUnreadInviteCount: cannot get unread invite count - "), [&] {
    return Query(db_,
                 "select count(*) from GroupInvitations where IsUnread != 0 "
                 "and InviterPin != @pin")
        .bind("@pin", profile_.pin)
        .value<std::uint32_t>();
  });
}

}  // namespace kgx::database
