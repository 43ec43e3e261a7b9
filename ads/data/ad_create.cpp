/*
 * Turns the server's JSON for one ad into its rows in Ads and its panels, plus a folder for its
 * images. The constructor parses the plain members and works out the render expiry before it
 * touches the database, then inserts the ad, inserts and links its panels, checks them and writes
 * back what only the panels could tell, all in one transaction. Each step fills members that the
 * next ones read: the row gives adId, listId and folder_, the panels give summary_ and full_. An
 * exception from a step before the commit leaves the transaction uncommitted, so a refused ad
 * leaves no rows.
 */
#include <algorithm>

#include "ads/data/ad.h"
#include "ads/data/ads_db.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

// How an ad of the server becomes a record.
namespace kmxads::data {
namespace {

using Unusable = yul::json::parser::exception;

// Capped far beyond any date, and far below what overflows.
std::optional<Duration> optionalSeconds(const JsonReader& object, const char* key) {
  // The largest 64-bit number becomes 1125899906842624 here, which still fits in 64 bits when it
  // is multiplied by 1000 for milliseconds. It stays larger than a real expiry time, so
  // prv_setRenderExpiry() still refuses such a buffer.
  constexpr std::int64_t limit = std::int64_t{1} << 50;
  const auto seconds = object.getOptionalInt64(key);
  // Absent and zero differ: prv_setRenderExpiry() takes the default buffer when there is none, but
  // keeps a zero that was sent.
  if (!seconds) return {};
  return std::chrono::seconds(std::clamp(*seconds, -limit, limit));
}

const Action& required(const Panel& panel, Action::Type::type type, const std::string& place) {
  const Action* const action = panel.action(type);
  if (!action) throw Unusable(std::string(nameOf(type)) + " action is missing in the " + place);
  return *action;
}

}  // namespace

Ad::Ad(AdsDb& db, const JsonReader& object, const Origin& origin)
    : displayPosition(origin.displayPosition),
      opportunityId(origin.opportunityId),
      wasShared(origin.sharedListId.has_value()),
      cookie(origin.cookie) {
  YUL_LOG(6) << className << ": Adding new Ad record";
  prv_readObject(object);
  prv_setRenderExpiry(origin.cacheExpiryBuffer);
  // This must see the text the server sent. For invites and chat ads prv_insertPanels() later
  // replaces the logo with the image of the summary panel.
  checkSponsorLogo(sponsorLogo);

  yul::db::Transaction transaction(db.database(), true);
  prv_insertRow(db, origin.sharedListId);
  prv_insertPanels(db, object);
  prv_checkPanels();
  // The ad and its panels refer to each other: panels need adId to be inserted, and the ad needs
  // their ids. So the row goes in first without them and is completed here, together with the logo
  // and the offer flag, which are known only by now.
  yul::db::Update(db, "Ads")
      .put("ListId", listId)
      .put("SummaryPanelId", summaryPanel().id)
      .put("FullPanelId", full_ ? std::optional(fullPanel()->id) : std::nullopt)
      .put("SponsorLogo", sponsorLogo)
      .put("HasOffer", hasOffer)
      .where("AdId", adId)
      .run();
  // The folder isn't part of the transaction, so it is made last: if it can't be made, the rows
  // are dropped, and an ad that failed earlier has no folder to clean up. If the commit itself
  // fails, the folder stays until removeStrayFolders() finds it without a row.
  prv_makeFolder();
  transaction.commit();
  YUL_LOG(6) << className << ": Added new Ad record";
}

void Ad::prv_readObject(const JsonReader& object) {
  channelId = object.get("channelId").asString();
  serverType = object.get("type").as<ServerType::type>();
  placementId = object.get("placementId").asString();
  orderId = object.get("orderId").asString();
  impressionId = object.get("impressionId").asString();
  rank = object.get("rank").asString();
  requestOrdinal = object.getOptionalUint32("rqOrdinal");
  adProvider = object.getOptionalString("adProvider");
  sponsorName = object.getOptionalString("sponsor");
  sponsorLogo = object.getOptionalString("logoUrl");
  shareLevel = object.getOptional<std::int32_t>("level").value_or(0);
  javaScript = object.getOptionalString("js");
  cacheExpiryBuffer = optionalSeconds(object, "cacheExpiryBufferInSec");
  maxRenderTime = optionalSeconds(object, "maxRenderTimeInSec");
  // The server counts in milliseconds, the record in whole seconds, and the rest is cut off: 1999
  // becomes 1.
  creationTime = object.get("adTime").asInt64() / 1000;
  expiryTime = object.get("adExpiryTime").asInt64() / 1000;
}

// An ad that waits for a place in a list isn't shown shortly before its end.
void Ad::prv_setRenderExpiry(Duration defaultBuffer) {
  renderExpiryTime = expiryTime;
  if (isInvite() || wasShared) return;
  // Rounded up, so a part of a second counts in full: with 1500 ms the buffer is 2, and an expiry
  // time of 4000000000 gives a render expiry of 3999999998. A buffer equal to the expiry time is
  // accepted and gives 0.
  const auto buffer =
      std::chrono::ceil<std::chrono::seconds>(cacheExpiryBuffer.value_or(defaultBuffer)).count();
  if (buffer > expiryTime) {
    throw Unusable("The cacheExpiryBuffer is larger than the ad's expiryTime=" +
                   std::to_string(expiryTime));
  }
  renderExpiryTime -= buffer;
}

// Sets adId, listId and folder_ besides writing the row, so it has to run before the panels are
// inserted and before prv_makeFolder().
void Ad::prv_insertRow(AdsDb& db, const OptionalText& sharedListId) {
  Insert insert(db, "Ads");
  insert.put("ChannelId", channelId)
      .put("Type", serverType)
      .put("DisplayPosition", displayPosition)
      .put("PlacementId", placementId)
      .put("OrderId", orderId)
      .put("ImpressionId", impressionId)
      .put("OpportunityId", opportunityId)
      .put("RequestOrdinal", requestOrdinal)
      .put("AdProvider", adProvider)
      .put("Rank", rank)
      .put("SponsorName", sponsorName)
      .put("ShareLevel", shareLevel)
      .put("CreationTime", creationTime)
      .put("ExpiryTime", expiryTime)
      .put("RenderExpiryTime", renderExpiryTime)
      .put("WasShared", wasShared)
      .put("CompletionState", completionState)
      .put("Cookie", cookie)
      .put("JavaScript", javaScript)
      .put("CacheExpiryBuffer", toColumn(cacheExpiryBuffer))
      .put("MaxRenderTime", toColumn(maxRenderTime));
  constexpr Sql flags[] = {"IsRendered", "IsViewed", "IsBrowsed",
                           "IsLoaded",   "IsOpened", "HasOffer"};
  for (const Sql flag : flags) insert.put(flag, false);
  adId = insert.run();

  // The number of kind() is the index, so the order here is fixed and a further kind needs its own
  // prefix. A Post ad in row 1 gets the list id P_1; a shared ad keeps the id it came with.
  constexpr const char* prefixes[] = {"P_", "I_", "L_", "C_"};  // by kind
  listId = sharedListId.value_or(prefixes[kind()] + std::to_string(adId));
  folder_ = imageCacheFolder(db, listId);
}

void Ad::prv_insertPanels(AdsDb& db, const JsonReader& object) {
  const auto mainPanel = object.get("mainPanel").asString();
  for (const auto& panel : object.get("panels").asArray()) {
    panels_.emplace_back(db, adId, panel.asObject());
  }
  // A panel may lead to one that follows it in the array, so links are resolved by name only once
  // the whole array has been inserted.
  for (Panel& panel : panels_) panel.resolveNextPanels(db);

  const auto summary = std::find_if(panels_.begin(), panels_.end(),
                                    [&](const Panel& panel) { return panel.name == mainPanel; });
  if (summary == panels_.end()) throw Unusable("Summary panel \"" + mainPanel + "\" not found");
  // Kept as a position, not as a pointer or iterator, so it stays right when the vector's elements
  // move to other memory.
  summary_ = summary - panels_.begin();
  if (const Action* next = summary->action(Action::Type::Next)) {
    full_ = prv_indexOf(next->nextPanelId);
  }
  if ((isInvite() || isChatAd()) && !wasShared) {  // it is shown as a row of a list, with a logo
    sponsorLogo = summary->image;
    summary->updateImage(db, {});
  }
}

void Ad::prv_checkPanels() {
  const Panel& summary = summaryPanel();
  const Panel* const full = fullPanel();
  // Without a Next action in the summary panel full_ stays empty, which is accepted here for DNAU
  // and chat ads but refuses any other type.
  if (!full && serverType != ServerType::DNAU && !isChatAd())
    throw Unusable("Full panel id not found");
  if (isDisplay()) {
    // The Browse action itself is required even if the panel has HTML; the HTML only stands in for
    // its URL. The full panel has no such exception.
    if (!required(summary, Action::Type::Browse, "summary panel").browseUrl && !summary.html) {
      throw Unusable("Browse URL is missing in the summary panel");
    }
    if (full && !required(*full, Action::Type::Browse, "full panel").browseUrl) {
      throw Unusable("Browse URL is missing in the full panel");
    }
    return;
  }
  // The offer is the URL that follows a successful Subscribe. Both panels must agree on having
  // one, since a single hasOffer flag speaks for the whole ad.
  hasOffer = required(summary, Action::Type::Subscribe, "summary panel").successUrl.has_value();
  if (required(*full, Action::Type::Subscribe, "full panel").successUrl.has_value() != hasOffer) {
    throw Unusable(hasOffer ? "Only summary panel has a Subscribe action with an offer"
                            : "Only full panel has a Subscribe action with an offer");
  }
}

void Ad::prv_makeFolder() const {
  std::error_code error;
  std::filesystem::create_directory(folder_, error);
  // The outcome is judged by whether the folder is there, not by the error of the call before, so
  // one left from earlier will do. The parent folder must exist; the constructor of AdsDb makes
  // it.
  if (!std::filesystem::is_directory(folder_, error)) {
    throw yul::db::db_error("Failed to create image cache folder: " + folder_.native());
  }
}

}  // namespace kmxads::data
