#include "store/apps/app_box.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using db::SqlText;
using db::Update;

namespace {

// The local user's boxes and those of contacts stand in tables of their own: the user is 0 for the
// first, and the rows read alike.
constexpr Sql profileBoxes =
    "select B.ProfileAppId, A.Pcid, 0, B.AppBoxVersion, B.IsAppBoxRead from ProfileApps B"
    " join Apps A on A.AppId = B.AppId where B.AppBoxVersion is not null"
    " and (B.PlatformAccessExpiry is null or B.PlatformAccessExpiry > @now)";
constexpr Sql contactBoxes =
    "select B.ContactAppId, A.Pcid, C.UserId, B.AppBoxVersion, B.IsAppBoxRead from ContactApps B"
    " join Apps A on A.AppId = B.AppId join Contacts C on C.ContactId = B.ContactId"
    " where B.AppBoxVersion is not null";
constexpr Sql profileItems =
    "select I.ProfileAppBoxItemId, A.Pcid, 0, I.AppBoxItemIconId, N.ExternalId, I.IsRead"
    " from ProfileAppBoxItems I join ProfileApps B on B.ProfileAppId = I.ProfileAppId"
    " join Apps A on A.AppId = B.AppId"
    " left join AppBoxItemIcons N on N.AppBoxItemIconId = I.AppBoxItemIconId where 1";
constexpr Sql contactItems =
    "select I.ContactAppBoxItemId, A.Pcid, C.UserId, I.AppBoxItemIconId, N.ExternalId, I.IsRead"
    " from ContactAppBoxItems I join ContactApps B on B.ContactAppId = I.ContactAppId"
    " join Contacts C on C.ContactId = B.ContactId join Apps A on A.AppId = B.AppId"
    " left join AppBoxItemIcons N on N.AppBoxItemIconId = I.AppBoxItemIconId where 1";

std::int64_t idOf(const auto& uri) {
  return uri.first() ? uri.first()->value() : uri.second()->value();
}

template <class ProfileUri>
void read(Query& row, AppBox& box) {
  std::int64_t id;
  row >> id >> box.pcid >> box.userId >> box.version >> box.isRead;
  box.id = ProfileUri(id);
}

template <class ProfileUri>
void read(Query& row, AppBoxItem& item) {
  std::int64_t id;
  row >> id >> item.pcid >> item.userId >> item.iconId >> item.externalId >> item.isRead;
  item.id = ProfileUri(id);
}

}  // namespace

AppBox::AppBox(MasterDb& db, const AppBoxUri& uri) {
  const bool isProfile = uri.first();
  Query row(db, isProfile ? profileBoxes + " and B.ProfileAppId = @id"
                          : contactBoxes + " and B.ContactAppId = @id");
  if (isProfile) row.bind("@now", now());
  if (!row.bind("@id", idOf(uri)).next()) throw not_found("No AppBox for uri=" + uri.text());
  isProfile ? read<protocol::ProfileAppBoxUri>(row, *this)
            : read<protocol::ContactAppBoxUri>(row, *this);
}

AppBox::AppBox(const ListRequest& request, const JsonReader& element)
    : AppBox(request.db, element.get("boxId").as<AppBoxUri>()) {}

bool AppBox::loadAll(const ListRequest& request, std::vector<AppBox>& boxes) {
  boxes.clear();
  return succeeds("kmx::data::AppBox", ": Error retrieving AppBoxes: ", [&] {
    Query own(request.db, profileBoxes);
    own.bind("@now", now());
    while (own.next()) read<protocol::ProfileAppBoxUri>(own, boxes.emplace_back());
    Query others(request.db, contactBoxes);
    while (others.next()) read<protocol::ContactAppBoxUri>(others, boxes.emplace_back());
  });
}

bool AppBox::apply(MasterDb& db, const Changes& changes) {
  const bool isProfile = changes.id.first();
  const auto rows =
      Update(db, isProfile ? Sql("ProfileApps") : Sql("ContactApps"))
          .set("IsAppBoxRead", changes.read)
          .set("AppBoxVersion", changes.version)
          .where(isProfile ? Sql("ProfileAppId") : Sql("ContactAppId"), idOf(changes.id))
          .run();
  if (rows != 1) {
    YUL_LOG(2) << "kmx::data::AppBox::apply(): Failed to update the AppBox; expected to update only"
                  " one row; updated "
               << rows;
    return false;
  }
  isRead = changes.read.value_or(isRead);
  version = changes.version.value_or(version);
  return true;
}

void AppBox::Changes::toJson(JsonWriter& element) const {
  element.add("boxId", id.text()).addOptional("read", read);
}

void AppBox::toJson(JsonWriter& element) const {
  element.add("boxId", id.text())
      .add("tpaUri", AppUri(pcid).text())
      .add("userUri", UserUri(userId).text())
      .add("read", isRead);
}

AppBoxItem::AppBoxItem(MasterDb& db, const AppBoxItemUri& uri) {
  const bool isProfile = uri.first();
  Query row(db, isProfile ? profileItems + " and I.ProfileAppBoxItemId = @id"
                          : contactItems + " and I.ContactAppBoxItemId = @id");
  if (!row.bind("@id", idOf(uri)).next()) throw not_found("No AppBoxItem for uri=" + uri.text());
  isProfile ? read<protocol::ProfileAppBoxItemUri>(row, *this)
            : read<protocol::ContactAppBoxItemUri>(row, *this);
}

AppBoxItem::AppBoxItem(const ListRequest& request, const JsonReader& element)
    : AppBoxItem(request.db, element.get("itemId").as<AppBoxItemUri>()) {}

bool AppBoxItem::loadAll(const ListRequest& request, std::vector<AppBoxItem>& items) {
  items.clear();
  return succeeds("kmx::data::AppBoxItem", ": Error retrieving AppBoxItems: ", [&] {
    Query own(request.db, profileItems);
    while (own.next()) read<protocol::ProfileAppBoxItemUri>(own, items.emplace_back());
    Query others(request.db, contactItems);
    while (others.next()) read<protocol::ContactAppBoxItemUri>(others, items.emplace_back());
  });
}

bool AppBoxItem::setRead(MasterDb& db, const Changes& changes) {
  const bool isProfile = changes.id.first();
  if (Update(db, isProfile ? Sql("ProfileAppBoxItems") : Sql("ContactAppBoxItems"))
          .set("IsRead", changes.read)
          .where(isProfile ? Sql("ProfileAppBoxItemId") : Sql("ContactAppBoxItemId"),
                 idOf(changes.id))
          .run() != 1) {
    YUL_LOG(2) << "kmx::data::AppBoxItem: Error updating AppBoxItem for uri=" << changes.id
               << "; AppBoxItem not found";
    return false;
  }
  isRead = changes.read.value_or(isRead);
  return true;
}

bool AppBoxItem::remove(MasterDb& db, const AppBoxItemUri& id) {
  const auto text = "::remove(): Error removing AppBoxItem uri=" + id.text() + ": ";
  return succeeds("kmx::data::AppBoxItem", text, [&] {
    Query(db, id.first() ? Sql("delete from ProfileAppBoxItems where ProfileAppBoxItemId = @id")
                         : Sql("delete from ContactAppBoxItems where ContactAppBoxItemId = @id"))
        .bind("@id", idOf(id))
        .run();
  });
}

void AppBoxItem::Changes::toJson(JsonWriter& element) const {
  element.add("itemId", id.text());
  read ? element.add("read", *read) : element.addRaw("read", "null");
}

void AppBoxItem::toJson(JsonWriter& element) const {
  element.add("itemId", id.text())
      .add("tpaUri", AppUri(pcid).text())
      .add("userUri", UserUri(userId).text())
      .add("read", isRead);
}

AppBoxItemIcon::AppBoxItemIcon(MasterDb& db, std::int64_t id) {
  Query row(
      db, "select ExternalId, AppId, Hash, Icon from AppBoxItemIcons where AppBoxItemIconId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("AppBoxItemIcon not found id=" + std::to_string(id));
  }
  row >> externalId >> appId >> hash >> yul::db::blob(data);
}

std::ostream& operator<<(std::ostream& out, const AppBox& box) {
  return out << "kmx::data::AppBox[pcid=" << box.pcid << " userId=" << box.userId << ']';
}

std::ostream& operator<<(std::ostream& out, const AppBoxItem& item) {
  return out << "kmx::data::AppBoxItem[pcid=" << item.pcid << " userId=" << item.userId
             << " externalId=" << item.externalId.value_or("") << ']';
}

namespace {

constexpr Sql invitationSelect =
    "select D.DownloadInvitationId, D.UserId, A.Pcid, D.Incoming, D.IsRead, D.Timestamp"
    " from DownloadInvitations D join Apps A on A.AppId = D.AppId";

void read(Query& row, DownloadInvitation& invitation) {
  row >> invitation.id >> invitation.userId >> invitation.pcid >> invitation.isIncoming >>
      invitation.isRead >> invitation.timestamp;
}

}  // namespace

DownloadInvitation::DownloadInvitation(MasterDb& db, std::int64_t id) {
  Query row(db, invitationSelect + " where D.DownloadInvitationId = @id");
  if (!row.bind("@id", id).next()) {
    throw yul::db::db_error("Error loading DownloadInvitation with id=" + std::to_string(id));
  }
  read(row, *this);
}

DownloadInvitation::DownloadInvitation(const ListRequest& request, const JsonReader& element)
    : DownloadInvitation(request.db, element.get("id").as<DownloadInvitationUri>().value()) {}

bool DownloadInvitation::loadAll(const ListRequest& request,
                                 std::vector<DownloadInvitation>& invitations) {
  invitations.clear();
  return succeeds("kmx::data::DownloadInvitation", ": Error retrieving invitations: ", [&] {
    Query rows(request.db, invitationSelect + " where D.Incoming = 1");
    while (rows.next()) read(rows, invitations.emplace_back());
  });
}

bool DownloadInvitation::applyChange(const ListRequest& request, const JsonReader& element) {
  const auto isRead = element.getOptionalBool("read");
  return isRead && Query(request.db,
                         "update DownloadInvitations set IsRead = @read"
                         " where DownloadInvitationId = @id and IsRead != @read")
                       .bind("@read", *isRead)
                       .bind("@id", element.get("id").as<DownloadInvitationUri>().value())
                       .run();
}

bool DownloadInvitation::removeIncoming(MasterDb& db, std::int64_t pcid,
                                        std::vector<DownloadInvitationUri>& removed) {
  const auto text =
      "::remove(): Error removing incoming invitations for pcid=" + std::to_string(pcid) + ": ";
  return succeeds("kmx::data::DownloadInvitation", text, [&] {
    db::Transaction transaction(db);
    const auto ids =
        Query(db,
              "select D.DownloadInvitationId from DownloadInvitations D"
              " join Apps A on A.AppId = D.AppId where D.Incoming = 1 and A.Pcid = @pcid")
            .bind("@pcid", pcid)
            .column<std::int64_t>();
    for (const auto id : ids) {
      Query(db, "delete from DownloadInvitations where DownloadInvitationId = @id")
          .bind("@id", id)
          .run();
    }
    transaction.commit();
    for (const auto id : ids) removed.emplace_back(id);
  });
}

void DownloadInvitation::toJson(JsonWriter& element) const {
  element.add("id", DownloadInvitationUri(id).text())
      .add("userUri", UserUri(userId).text())
      .add("tpaUri", AppUri(pcid).text())
      .add("read", isRead)
      .add("timestamp", timestamp);
}

std::ostream& operator<<(std::ostream& out, const DownloadInvitation& invitation) {
  return out << "kmx::data::DownloadInvitation[id=" << invitation.id
             << " userId=" << invitation.userId << " pcid=" << invitation.pcid << ']';
}

}  // namespace kmx::data
