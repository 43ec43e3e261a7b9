#include "store/apps/app.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Bytes;
using db::Query;
using db::Sql;
using db::Update;

namespace {

constexpr Sql appSelect =
    "select A.AppId, A.Pcid, A.Name, A.Vendor, A.VendmereId, A.IsDownloadInvitationsIgnored,"
    " A.IsRecentUpdatesBlocked, I.Icon from Apps A left join AppIcons I on I.AppId = A.AppId";

void read(Query& row, App& app) {
  row >> app.id >> app.pcid >> app.name >> app.vendor >> app.vendmereId >>
      app.downloadInvitationsIgnored >> app.recentUpdatesBlocked >> yul::db::blob(app.icon);
}

}  // namespace

App::App(MasterDb& db, std::int64_t pcid) {
  Query row(db, appSelect + " where A.Pcid = @pcid");
  if (!row.bind("@pcid", pcid).next()) {
    throw not_found("Can't load App for PCID=" + std::to_string(pcid));
  }
  read(row, *this);
}

App::App(const ListRequest& request, const JsonReader& element) {
  const auto wanted = idMember(element);
  Query row(request.db, appSelect + " where A.AppId = @id");
  if (!row.bind("@id", wanted).next()) {
    throw not_found("No App found with id=" + std::to_string(wanted));
  }
  read(row, *this);
}

bool App::loadAll(const ListRequest& request, std::vector<App>& apps) {
  apps.clear();
  return succeeds("kmx::data::App", ": Error retrieving Apps: ", [&] {
    Query rows(request.db, appSelect);
    while (rows.next()) read(rows, apps.emplace_back());
  });
}

bool App::update(MasterDb& db, const Changes& changes) {
  bool found = false;
  const auto text = ": Error updating App pcid=" + std::to_string(changes.pcid) + ": ";
  return succeeds("kmx::data::App", text,
                  [&] {
                    db::Transaction transaction(db);
                    found = Update(db, "Apps")
                                .set("Name", changes.name)
                                .set("Vendor", changes.vendor)
                                .set("VendmereId", changes.vendmereId)
                                .set("IsDownloadInvitationsIgnored",
                                     changes.isDownloadInvitationsIgnored)
                                .set("IsRecentUpdatesBlocked", changes.isRecentUpdatesBlocked)
                                .where("Pcid", changes.pcid)
                                .run() == 1;
                    if (changes.icon) {
                      Query(db,
                            "insert or replace into AppIcons (AppId, Icon)"
                            " select AppId, @icon from Apps where Pcid = @pcid")
                          .bind("@icon", Bytes{*changes.icon})
                          .bind("@pcid", changes.pcid)
                          .run();
                    }
                    transaction.commit();
                  }) &&
         found;
}

bool App::applyChange(const ListRequest& request, const JsonReader& element, bool& newlyBlocked) {
  newlyBlocked = false;
  const App app(request.db, element.get("uri").as<AppUri>().value());
  const auto blocked = element.getOptionalBool("isRecentUpdatesBlocked");
  if (!blocked || *blocked == app.recentUpdatesBlocked) return false;
  newlyBlocked = *blocked;
  return update(request.db, {.pcid = app.pcid, .isRecentUpdatesBlocked = blocked});
}

bool App::isRecentUpdatesBlocked(MasterDb& db, std::int64_t pcid) {
  return Query(db, "select 1 from Apps where Pcid = @pcid and IsRecentUpdatesBlocked = 1")
      .bind("@pcid", pcid)
      .next();
}

void App::Changes::toJson(JsonWriter& element) const {
  element.add("uri", AppUri(pcid).text())
      .addOptional("appName", name)
      .addOptional("appAuthor", vendor)
      .addOptional("appIcon", icon)
      .addOptional("ignoreDownload", isDownloadInvitationsIgnored)
      .addOptional("isRecentUpdatesBlocked", isRecentUpdatesBlocked)
      .addOptional("vendmereId", vendmereId);
}

void App::toJson(JsonWriter& element) const {
  Changes{.pcid = pcid,
          .name = name,
          .vendor = vendor,
          .vendmereId = vendmereId,
          .icon = icon,
          .isDownloadInvitationsIgnored = downloadInvitationsIgnored,
          .isRecentUpdatesBlocked = recentUpdatesBlocked}
      .toJson(element);
}

AppIcon::AppIcon(MasterDb& db, std::int64_t appId) {
  Query row(db, "select Hash, Icon from AppIcons where AppId = @id");
  if (!row.bind("@id", appId).next()) {
    throw not_found("AppIcon not found appId=" + std::to_string(appId));
  }
  row >> hash >> yul::db::blob(data);
}

namespace {

constexpr Sql profileSelect =
    "select PA.ProfileAppId, A.Pcid, PA.Dname, PA.Gid, PA.AppInstanceId, A.Name, A.Vendor,"
    " A.VendmereId, PA.AppVersion, PA.PackageId, PA.Ppid, PA.KmxServerRegStatus"
    " from ProfileApps PA left join Apps A on A.AppId = PA.AppId";

void read(Query& row, ProfileApp& app) {
  std::optional<std::string> name, vendor;
  row >> app.id >> app.pcid >> app.dname >> app.gid >> app.appInstanceId >> name >> vendor >>
      app.vendmereId >> app.appVersion >> app.packageId >> app.ppid >> app.kmxServerRegStatus;
  app.name = name.value_or("");
  app.vendor = vendor.value_or("");
}

}  // namespace

ProfileApp::ProfileApp(MasterDb& db, std::int64_t pcid) {
  Query row(db, profileSelect + " where A.Pcid = @pcid");
  if (!row.bind("@pcid", pcid).next()) {
    throw not_found("Can not load ProfileApp pcid=" + std::to_string(pcid));
  }
  read(row, *this);
}

bool ProfileApp::loadAll(MasterDb& db, const std::function<bool(std::int64_t)>& filter,
                         std::vector<ProfileApp>& apps) {
  apps.clear();
  return succeeds("kmx::data::ProfileApp", ": Error retrieving ProfileApps: ", [&] {
    Query rows(db, profileSelect +
                       " where PA.KmxServerRegStatus = 0 and A.Pcid is not null"
                       " and (PA.PlatformAccessExpiry is null"
                       " or PA.PlatformAccessExpiry > @now)");
    rows.bind("@now", now());
    while (rows.next()) {
      ProfileApp app;
      read(rows, app);
      if (!filter || filter(*app.pcid)) apps.push_back(std::move(app));
    }
  });
}

bool ProfileApp::loadForClientStatus(MasterDb& db, std::vector<ProfileApp>& apps) {
  return succeeds("kmx::data::ProfileApp", ": Error retrieving ProfileApps: ", [&] {
    Query rows(db, profileSelect +
                       " where PA.KmxServerRegStatus = 0 or (PA.KmxServerRegStatus = 1"
                       " and PA.AppId is not null and A.Pcid != 0)");
    while (rows.next()) read(rows, apps.emplace_back());
  });
}

bool ProfileApp::exists(MasterDb& db, std::optional<std::int64_t> pcid,
                        const std::optional<std::string>& gid) {
  return Query(db,
               "select 1 from ProfileApps P left outer join Apps A on P.AppId = A.AppId"
               " where (@pcid is null or A.Pcid = @pcid) and (@gid is null or P.Gid = @gid)")
      .bind("@pcid", pcid)
      .bind("@gid", gid)
      .next();
}

bool ProfileApp::update(MasterDb& db, const Changes& changes) {
  bool found = false;
  return succeeds("kmx::data::ProfileApp", ": Error updating ProfileApp: ",
                  [&] {
                    found = Update(db, "ProfileApps")
                                .set("AppVersion", changes.appVersion)
                                .set("Ppid", changes.ppid)
                                .set("KmxServerRegStatus", changes.kmxServerRegStatus)
                                .set("PlatformAccessExpiry", changes.platformAccessExpiry)
                                .set("AppBoxVersion", changes.appBoxVersion)
                                .set("IsAppBoxRead", changes.isAppBoxRead)
                                .where("Dname", changes.dname)
                                .run() == 1;
                  }) &&
         found;
}

ContactApp::ContactApp(MasterDb& db, std::int64_t userId, std::int64_t pcid) : pcid(pcid) {
  Query row(db,
            "select CA.ContactAppId, CA.ContactId, CA.Ppid, CA.AppBoxVersion from ContactApps CA"
            " join Contacts C on C.ContactId = CA.ContactId join Apps A on A.AppId = CA.AppId"
            " where C.UserId = @userId and A.Pcid = @pcid");
  if (!row.bind("@userId", userId).bind("@pcid", pcid).next()) {
    throw not_found("Can't load ContactApp for userId=" + std::to_string(userId) +
                    " pcid=" + std::to_string(pcid));
  }
  row >> id >> contactId >> ppid >> appBoxVersion;
}

std::optional<std::string> ContactApp::ecoIdOfPpid(MasterDb& db, const std::string& ppid) {
  std::optional<std::string> ecoId;
  Query row(db,
            "select U.QaidEcoIdIdent from ContactApps CA"
            " join Contacts C on C.ContactId = CA.ContactId join Users U on U.UserId = C.UserId"
            " where CA.Ppid = @ppid");
  if (row.bind("@ppid", ppid).next()) row >> ecoId;
  return ecoId;
}

}  // namespace kmx::data
