/*
 * Loads ads with their panels, answers questions about them and writes changes back. The loads
 * remove expired ads first and then pass a row to prv_readRow, which fills the members, fetches
 * the panels and finds the summary and the full one among them. A change set goes to the row
 * through store; update does the same for a loaded ad and then brings its members into line.
 */
#include "ads/data/ad.h"

#include "ads/data/ads_db.h"
#include "ads/data/image_files.h"

namespace kmxads::data {
namespace {

// prv_readRow takes the columns by position, so a change in this list needs the same change in its
// chain of >>.
constexpr Sql baseSelect =
    "select AdId, ListId, ChannelId, Type, DisplayPosition, PlacementId, OrderId, ImpressionId, "
    "OpportunityId, RequestOrdinal, AdProvider, Rank, SponsorName, SponsorLogo, ShareLevel, "
    "CreationTime, ExpiryTime, RenderExpiryTime, SummaryPanelId, FullPanelId, IsRendered, "
    "IsViewed, IsBrowsed, IsLoaded, IsOpened, WasShared, CompletionState, Cookie, HasOffer, "
    "JavaScript, CacheExpiryBuffer, MaxRenderTime from Ads";

// The counterpart of toKmxdsType in SQL: server type 4, for example, is kind 1, Invite, in both. A
// new server type has to be added to both. The outer parentheses keep the alternatives together
// when further conditions are joined with "and".
constexpr Sql isOfKind =
    "(@type = 0 and Type in (0, 2, 3) or @type = 1 and Type in (1, 4) or @type = 2 and Type = 5 "
    "or @type = 3 and Type = 6)";

// Unlike the loads, this doesn't remove expired ads first, so one that is still stored counts.
bool hasAds(AdsDb& db, Ad::KmxdsType::type kind, Sql condition) {
  return Query(db, "select 1 from Ads where WasShared = 0 and " + isOfKind + " and " + condition)
      .bind("@type", kind)
      .next();
}

}  // namespace

// An ad whose time is up is removed just before the query, and so ends in not_found like one that
// never existed.
Ad::Ad(AdsDb& db, std::int64_t wanted) {
  removeExpired(db);
  Query row(db, baseSelect + " where AdId = @id");
  if (!row.bind("@id", wanted).next())
    throw not_found("Ad id=" + std::to_string(wanted) + " not found");
  prv_readRow(db, row);
}

Ad::Ad(AdsDb& db, const std::string& wanted) {
  removeExpired(db);
  Query row(db, baseSelect + " where ListId = @listId");
  if (!row.bind("@listId", wanted).next()) throw not_found("Ad ListId=" + wanted + " not found");
  prv_readRow(db, row);
}

void Ad::prv_readRow(AdsDb& db, Query& row) {
  std::int64_t summaryPanelId;
  std::optional<std::int64_t> fullPanelId, buffer, renderTime;
  row >> adId >> listId >> channelId >> serverType >> displayPosition >> placementId >> orderId >>
      impressionId >> opportunityId >> requestOrdinal >> adProvider >> rank >> sponsorName >>
      sponsorLogo >> shareLevel >> creationTime >> expiryTime >> renderExpiryTime >>
      summaryPanelId >> fullPanelId >> isRendered >> isViewed >> isBrowsed >> isLoaded >>
      isOpened >> wasShared >> completionState >> cookie >> hasOffer >> javaScript >> buffer >>
      renderTime;
  cacheExpiryBuffer = fromColumn(buffer);
  maxRenderTime = fromColumn(renderTime);
  folder_ = imageCacheFolder(db, listId);
  panels_ = Panel::loadForAd(db, adId);
  // The panels are kept as indexes, not pointers, so they stay right when the ad is copied or
  // moved. With panels 11 and 12, a FullPanelId of 12 gives index 1.
  const auto summary = prv_indexOf(summaryPanelId);
  if (!summary) throw yul::db::db_error("Mandatory summary panel not found");
  summary_ = *summary;
  // Stays empty for an ad without a full panel, and also if the id isn't among its panels.
  // fullPanel() is null then.
  full_ = prv_indexOf(fullPanelId);
}

std::optional<std::size_t> Ad::prv_indexOf(std::optional<std::int64_t> panelId) const {
  for (std::size_t i = 0; i < panels_.size(); ++i) {
    // An empty id equals no panel's id, so it finds none.
    if (panels_[i].id == panelId) return i;
  }
  return {};
}

bool Ad::loadAll(AdsDb& db, const Criteria& criteria, std::vector<Ad>& ads) {
  removeExpired(db);
  ads.clear();
  return succeeds(className, ": Error retrieving all Ads: ", [&] {
    // A criterion that isn't set is bound as null, which makes its condition true for each row.
    Query rows(db, baseSelect + " where (@type is null or " + isOfKind +
                       ") and (@wasShared is null or WasShared = @wasShared) "
                       "and (@placementId is null or PlacementId = @placementId) "
                       "and (not @onlyEmittable or CompletionState = 0)");
    rows.bind("@type", criteria.kind)
        .bind("@wasShared", criteria.wasShared)
        .bind("@placementId", criteria.placementId)
        .bind("@onlyEmittable", criteria.onlyEmittable);
    while (rows.next()) {
      Ad ad;
      // An ad that can't be read, such as one without its summary panel, is left out and the loop
      // goes on. The answer is still true; only an error of the query itself makes it false.
      if (succeeds(className, ": Leaving out an ad: ", [&] { ad.prv_readRow(db, rows); })) {
        ads.push_back(std::move(ad));
      }
    }
  });
}

bool Ad::exists(AdsDb& db, const std::string& listId) {
  removeExpired(db);
  return Query(db, "select 1 from Ads where ListId = @listId").bind("@listId", listId).next();
}

bool Ad::hasUnrenderedAds(AdsDb& db, KmxdsType::type kind) {
  return hasAds(db, kind, "IsRendered = 0");
}

bool Ad::hasIncompleteAds(AdsDb& db, KmxdsType::type kind) {
  // The state counts down to Done, which is 0, so anything else means that something is still to
  // be fetched.
  return hasAds(db, kind, "CompletionState != 0");
}

// Works on the row alone: a record of the same ad that is already loaded keeps its old values
// unless the change goes through update.
bool Ad::store(AdsDb& db, const Update& changes) {
  // The logo is an optional within an optional: unset keeps the column, while set but empty clears
  // it.
  if (changes.sponsorLogo) checkSponsorLogo(*changes.sponsorLogo);
  yul::db::Update update(db, "Ads");
  update.set("DisplayPosition", changes.position)
      .set("OpportunityId", changes.opportunityId)
      .set("RenderExpiryTime", changes.renderExpiryTime)
      .set("IsRendered", changes.isRendered)
      .set("IsViewed", changes.isViewed)
      .set("IsBrowsed", changes.isBrowsed)
      .set("IsLoaded", changes.isLoaded)
      .set("IsOpened", changes.isOpened)
      .set("CompletionState", changes.completionState)
      .set("SponsorName", changes.sponsorName)
      .set("SponsorLogo", changes.sponsorLogo);
  if (changes.clearCookie) update.put("Cookie", std::nullopt);
  // An empty change set answers false without running a statement.
  return !update.empty() && update.where("ListId", changes.listId).run();
}

void Ad::update(AdsDb& db, const Update& changes) {
  // The row is chosen by the list id of the changes, so a different one would alter another ad's
  // row and then this record.
  if (changes.listId != listId) {
    throw yul::db::db_error("Refusing to update Ad listId=" + listId +
                            " using Update with different Ad listId=" + changes.listId);
  }
  if (!store(db, changes)) return;
  // These calls must cover the same members as store, or the record and its row drift apart. For
  // the logo, *change is itself an optional, so an empty one clears the member.
  const auto take = [](auto& member, const auto& change) {
    if (change) member = *change;
  };
  take(displayPosition, changes.position);
  take(opportunityId, changes.opportunityId);
  take(renderExpiryTime, changes.renderExpiryTime);
  take(isRendered, changes.isRendered);
  take(isViewed, changes.isViewed);
  take(isBrowsed, changes.isBrowsed);
  take(isLoaded, changes.isLoaded);
  take(isOpened, changes.isOpened);
  take(completionState, changes.completionState);
  take(sponsorName, changes.sponsorName);
  take(sponsorLogo, changes.sponsorLogo);
  if (changes.clearCookie) cookie.reset();
}

// A shared ad may keep its logo's URL for good.
void Ad::updateSponsorLogoPaths(AdsDb& db) {
  cutToFileNames(db, {className, "sponsorLogo", "Ads", "AdId", "SponsorLogo", true});
}

Ad::KmxdsType::type Ad::toKmxdsType(ServerType::type type) {
  if (type == ServerType::SIAU || type == ServerType::DIAU) return KmxdsType::Invite;
  if (type == ServerType::CLAU) return KmxdsType::ChatList;
  // A number outside the enum counts as Post here, though isOfKind would match it with no kind.
  return type == ServerType::DCAU ? KmxdsType::InChat : KmxdsType::Post;
}

bool Ad::isDisplay() const {
  return serverType != ServerType::SPAU && serverType != ServerType::SIAU;
}

Ad::AdTagDetails Ad::tagDetails() const {
  // Filled by position. Several neighbours are texts, so two that change places would still
  // compile.
  return {opportunityId, requestOrdinal, adProvider, orderId,
          placementId,   impressionId,   kind(),     wasShared};
}

const Panel* Ad::panel(AdContext::type context) const {
  // Any context but Banner means the full panel, which may be null.
  return context == AdContext::Banner ? &summaryPanel() : fullPanel();
}

std::filesystem::path Ad::imageCacheFolder(const AdsDb& db, const std::string& listId) {
  return db.imageCachePath / listId;
}

void Ad::checkSponsorLogo(const OptionalText& logo) {
  if (logo && logo->starts_with("file://")) {
    throw yul::db::db_error("SponsorLogo cannot start with file://");
  }
}

std::ostream& operator<<(std::ostream& out, const Ad& ad) {
  return out << Ad::className << "[id=" << ad.adId << " channelId=" << ad.channelId
             << " placementId=" << ad.placementId << " type=" << ad.kind()
             << " serverType=" << ad.serverType
             << " wasShared=" << (ad.wasShared ? "true" : "false") << ']';
}

}  // namespace kmxads::data
