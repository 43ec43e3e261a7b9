/*
 * Writes ads and their changes as JSON for the user interface and reads back the ids, positions
 * and criteria it sends. Ad::toJson() puts the ad's own members and those of its summary panel in
 * one flat object, and nests the full panel as the interstitial. Ad::Update::toJson() uses the
 * same keys but writes only what changed, so the receiver can lay an update over an element it
 * has. lookup() goes the other way, from an ad id and a place on the screen to the data of the
 * panel shown there, and turns the errors it expects into a logged false.
 */
#include "ads/data/ad.h"
#include "ads/data/image_files.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

// Ads as the user interface is shown them, and as it names them.
namespace kmxads::data {
namespace {

using Type = Action::Type;

// Without a position the whole object is left out, not written with an empty index; readPosition()
// takes both forms as none.
void writePosition(JsonWriter& element, const OptionalText& position) {
  if (position) element.addObject("position").add("orderingIndex", *position);
}

void writeScripts(JsonWriter& element, const Panel& panel) {
  // Collected before the array is opened, so an ad without scripts has no actionsJs at all instead
  // of an empty one. The order is that of the types in the loop, not that of the server: with View
  // sent before Browse, Browse is still written first. Actions with neither a script nor a
  // threshold are passed over.
  std::vector<const Action*> scripted;
  for (const auto type : {Type::Render, Type::Browse, Type::Resume, Type::Pause, Type::View}) {
    const Action* const action = panel.action(type);
    if (action && (action->javaScript || action->timeOnScreen || action->percentageOnScreen)) {
      scripted.push_back(action);
    }
  }
  if (scripted.empty()) return;
  auto list = element.addArray("actionsJs");
  for (const Action* action : scripted) {
    list.addObject()
        .add("action", nameOf(action->type))
        .addOptional("js", action->javaScript)
        .addOptionalNumber("timeOnScreen", toColumn(action->timeOnScreen))
        .addOptionalNumber("percentageOnScreen", action->percentageOnScreen)
        .addOptional("replacements", action->replacements);
  }
}

}  // namespace

OptionalText Ad::prv_imageUri(const OptionalText& image) const {
  return image && isPlainFileName(*image) ? "file://" + (folder_ / *image).native() : image;
}

void Ad::toJson(JsonWriter& element) const {
  using ChannelUri = kmx::protocol::Uri<std::string, kmx::protocol::channelExternalUriType>;
  // The expiryTime written here is renderExpiryTime, so an ad with a buffer looks as if it ended
  // earlier than its stored expiryTime. Both times are quoted, as text instead of numbers. An ad
  // that was shared to this user can't be shared on, even if its summary panel has a Share action.
  element.add("id", listId)
      .add("channelUri", ChannelUri(channelId).text())
      .add("type", nameOf(kind()))
      .add("subType", isDisplay() ? "Display" : "Channel")
      .addOptional("opportunityId", opportunityId)
      .addOptional("sponsorName", sponsorName)
      .addOptional("sponsorImage", sponsorImageUri())
      .addQuoted("creationTime", creationTime)
      .addQuoted("expiryTime", renderExpiryTime)
      .add("isSharable", summaryPanel().action(Type::Share) && !wasShared)
      .add("isBlockable", summaryPanel().action(Type::Block) != nullptr)
      .add("isRendered", isRendered)
      .add("isViewed", isViewed)
      .add("isBrowsed", isBrowsed)
      .add("isLoadedAndRemovable", isLoaded)
      .add("isOpened", isOpened)
      .add("wasShared", wasShared)
      .add("hasOffer", hasOffer)
      .add("rank", rank);
  writePosition(element, displayPosition);
  prv_writePanels(element);
  element.addOptional("js", javaScript);
  writeScripts(element, summaryPanel());
}

void Ad::prv_writePanels(JsonWriter& element) const {
  // Ads of the Channel subtype get no browseUrl even if a panel has a Browse action; the key is
  // then absent.
  const auto browseUrl = [this](const Panel& panel) {
    const Action* const browse = panel.action(Type::Browse);
    return browse && isDisplay() ? browse->browseUrl : std::nullopt;
  };
  const Panel& summary = summaryPanel();
  element.addOptional("description", summary.description)
      .addOptional("header", summary.header)
      .addOptional("image", imageUri(summary))
      .addOptional("browseUrl", browseUrl(summary))
      .addOptional("callToAction", summary.callToAction);
  if (summary.html) {
    element.addObject("nonNativeContent")
        .add("html", *summary.html)
        .addOptionalNumber("width", summary.nonNativeContentWidth)
        .addOptionalNumber("height", summary.nonNativeContentHeight)
        .addOptional("readyJs", summary.readyJs)
        .addOptional("errorJs", summary.errorJs);
  }
  if (const Panel* const full = fullPanel()) {
    // Here callToAction is written as an empty string when the panel has none, whereas the summary
    // panel leaves the key out.
    element.addObject("interstitial")
        .addOptional("interstitialDescription", full->description)
        .addOptional("interstitialHeader", full->header)
        .addOptional("interstitialImage", imageUri(*full))
        .addOptional("interstitialBrowseUrl", browseUrl(*full))
        .add("callToAction", full->callToAction.value_or(""));
  }
}

void Ad::Update::toJson(JsonWriter& element) const {
  // A flag that is unset means unchanged and is left out, which differs from false. As in
  // toJson(), expiryTime carries the render expiry and is quoted.
  element.add("id", listId)
      .addOptionalQuoted("expiryTime", renderExpiryTime)
      .addOptional("isRendered", isRendered)
      .addOptional("isViewed", isViewed)
      .addOptional("isBrowsed", isBrowsed)
      .addOptional("isLoadedAndRemovable", isLoaded)
      .addOptional("isOpened", isOpened);
  writePosition(element, position);
  element.addOptional("opportunityId", opportunityId);
}

OptionalText Ad::readPosition(const JsonReader& object) {
  const auto position = object.find("position");
  return position ? position->asObject().getOptionalString("orderingIndex") : std::nullopt;
}

// Only the id is required. The flags and the expiry stay unset, so those the user interface may
// have sent are ignored here.
Ad::Update Ad::readUpdate(const JsonReader& element) {
  return {.listId = element.get("id").asString(),
          .position = readPosition(element),
          .opportunityId = element.getOptionalString("opportunityId")};
}

bool Ad::loadMatching(AdsDb& db, const JsonReader& criteria, std::vector<Ad>& ads) {
  // A criterion that is missing stays empty in the filter; onlyEmittable is set whatever the
  // caller asks for.
  return loadAll(db,
                 {.kind = criteria.getOptional<KmxdsType::type>("type"),
                  .wasShared = criteria.getOptionalBool("wasShared"),
                  .onlyEmittable = true},
                 ads);
}

// The result is false for a malformed context, an unknown ad, a missing panel and a database error
// alike; only the log tells them apart. kind and placementId are written just before success, so
// after false they hold what the caller put there.
bool Ad::lookup(AdsDb& db, const JsonReader& context, std::string& kind, std::string& placementId,
                std::string& trackingUrls) {
  YUL_LOG(5) << className << ": Looking up ad for context=" << context;
  try {
    const Ad ad(db, context.get("adId").asString());
    const auto place = context.get("context").asString();
    // Set before the place is examined: an unsupported place or a missing interstitial leaves
    // noUrls in trackingUrls, while an ad that wasn't found leaves the caller's text untouched.
    trackingUrls = noUrls;
    if (place != "Banner" && place != "Interstitial") {
      // Caught at the end of this same function, so it is logged like a context that can't be
      // parsed and doesn't reach the caller.
      throw yul::json::parser::exception("Unsupported context " + place);
    }
    const Panel* const panel = place == "Banner" ? &ad.summaryPanel() : ad.fullPanel();
    if (!panel) {
      YUL_LOG(5) << className << ": AdId " << ad.adId << " does not have an Interstitial panel";
      return false;
    }
    trackingUrls = panel->trackingUrls(Type::Subscribe);
    kind = nameOf(ad.kind());
    placementId = ad.placementId;
    return true;
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(4) << className << ": Error parsing context=" << context << ": " << error.what();
  } catch (const not_found& error) {
    YUL_LOG(3) << className << ": Can't find ad with context=" << context << ": " << error.what();
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << className << ": Failed to look up ad with context=" << context << ": "
               << error.what();
  }
  return false;
}

}  // namespace kmxads::data
