/*
 * Takes the answer to a configuration request apart and hands its pieces on. A 304 only repeats
 * the stored channel settings to the core. A 200 is parsed: the platform and channel sections go
 * out first, each through its own method, while the ad settings, the backoff tables and the
 * settings of the user interface gather in one change set. That is stored in a single update,
 * after which the user interface hears of the globals that differ. Errors of parsing or of the
 * database end in the log, and what was passed on before them stays passed on.
 */
#include "ads/configuration/channels_client.h"
#include "ads/fetching/backoff.h"
#include "ads/messenger/ui_globals.h"
#include "runtime/http/response.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

// The document by which the service steers advertising, and a little of channels and the relay.
namespace kmxads::ads {
namespace {

using namespace std::chrono_literals;
using data::Lane;
using data::Setback;
using Fields = data::Settings::Fields;

constexpr auto name = ChannelsClient::name;

// All are required.
void readAdSettings(const JsonReader& object, Fields& f) {
  const auto flag = [&](const char* key) { return object.get(key).asBool(); };
  const auto number = [&](const char* key) { return object.get(key).asUint32(); };
  // The unit is that of the document's number: an invitePeriod of 2 becomes 48 hours, an
  // inviteFreq of 2 becomes two minutes.
  const auto duration = [&](const char* key, Duration unit) { return number(key) * unit; };

  f.isEnabled = flag("enable");
  // Read as a signed number in Duration's own unit, so it needs the check against negative values
  // that the unsigned ones below do without.
  f.viewThreshold = Duration(object.get("viewThreshold").asInt64());
  if (f.viewThreshold < 0ms)
    throw yul::json::parser::exception("viewThreshold must not be negative");
  f.postFrequency = number("postFreq");
  f.scrollEnabled = flag("scrollEnable");
  f.scrollFrequency = number("scrollFreq");
  f.scrollBatchSize = number("scrollBatchSize");
  f.scrollOpenSpaceFetchThreshold = number("scrollOpenSpaceFetchThreshold");
  f.scrollUnrenderedFetchThreshold = number("scrollUnrenderedFetchThreshold");
  f.featuredChannelsFeedEnabled = flag("featuredChannelsFeedEnabled");
  f.featuredChannelsFeedIndex = number("featuredChannelsFeedIndex");
  f.featuredChannelsFeedHighActivityTimeFreq =
      duration("featuredChannelsFeedHighActivityTimeFreqInSec", 1s);
  f.featuredChannelsFeedHighActivityFreq = number("featuredChannelsFeedHighActivityFreq");
  f.featuredChannelsFeedLowActivityTimeFreq =
      duration("featuredChannelsFeedLowActivityTimeFreqInSec", 1s);
  f.invitesRequestSuccessDelay = duration("inviteFreq", 1min);
  f.invitesRetrievalPeriodDuration = duration("invitePeriod", 24h);
  f.invitesMaxCountPerRetrievalPeriod = number("maxInvites");
  f.enablePostAdPrefetch = flag("enablePostAdPrefetch");
  f.minPostAdFetchTimeSinceLastRender = duration("minPostAdFetchTimeSinceLastRenderInSec", 1s);
  f.postAdCacheExpiryBuffer = duration("postAdCacheExpiryBufferInSec", 1s);
  f.maxPostAdRenderTime = duration("maxPostAdRenderTimeInSec", 1s);
  f.enableChatListAds = flag("enableChatListAds");
}

// None for one that is missing or no good.
OptionalText readBackoffTable(const JsonReader& object, const char* key) try {
  const auto table = object.getOptionalString(key);
  if (table) {
    // A malformed table throws and is caught in this function, not in handleConfiguration, so it
    // costs only itself and the rest of the document is still stored.
    checkBackoffTable(*table);
  } else {
    YUL_LOG(5) << name << ": " << key << " is not available";
  }
  return table;
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(3) << name << ": Failed to parse " << key << ": " << error.what();
  return {};
}

// A table that differs starts at its first row, and ends the waits that came from the old ones.
void readTables(const JsonReader& object, const data::Settings& settings, Fields& fields) {
  // Ties each key to the kind of ad and the setback that its table governs. The loop below relies
  // on these rows alone.
  constexpr struct {
    const char* key;
    Kind::type kind;
    Setback::type setback;
  } tables[] = {
      {"backoffTablePostAdFetchTimeSinceLastFailureInSec", Kind::Post, Setback::LastFailure},
      {"backoffTablePostAdFetchTimeSinceLast404InSec", Kind::Post, Setback::NotFound},
      {"backoffTableChatListAdFetchTimeSinceLastFailureInSec", Kind::ChatList,
       Setback::LastFailure},
      {"backoffTableChatListAdFetchTimeSinceLast404InSec", Kind::ChatList, Setback::NotFound}};

  for (const auto& [key, kind, setback] : tables) {
    // Whatever isn't Post counts as ChatList here, which fits the four rows above. A row of
    // another kind would land in the chat list's tables.
    const bool ofPosts = kind == Kind::Post;
    const auto& stored = ofPosts ? settings->postBackoffTables : settings->chatListBackoffTables;
    auto& table = (ofPosts ? fields.postBackoffTables : fields.chatListBackoffTables)[setback];
    table = readBackoffTable(object, key);
    // An unchanged table leaves rows and waits alone, so that receiving the same table again
    // doesn't cut a running backoff short.
    if (!table || table == stored[setback]) continue;
    // The plain lane and the prefetching lane of a kind share its tables, so both go back to the
    // first row, but only for this setback.
    for (const bool prefetch : {false, true}) {
      fields.lanes[*Lane::of(kind, prefetch)].backoff[setback].row = 0;
    }
    // This covers the lanes of both kinds: a new chat list table ends the waits for posts too.
    for (auto& lane : fields.lanes) lane.nextRequestTime = 0;
  }
}

// For the log: ", enable = true, …".
std::string labelled(const JsonReader& object) {
  std::string text;
  // The += runs first and yields the text itself, to which the value is then written. The leading
  // comma joins the result to the ttl in the log line.
  for (const auto& member : object)
    member.value.write(text += ", " + std::string(member.key) + " = ");
  return text;
}

}  // namespace

void ChannelsClient::handleConfiguration(const yul::http::Response& response) try {
  data::Settings& settings = owner_.settings;
  // Nothing is stored after a 304, but the core still gets the channel settings, as "{}" if there
  // are none.
  if (response.status == 304) {
    YUL_LOG(5) << name << ": KMX configuration has not been modified since "
               << settings->configLastModified;
    const std::string stored = settings->channelSettings.value_or("{}");
    YUL_LOG(5) << name << ": Notifying channel component with the current config: " << stored;
    return core_.updateChannelConfig(stored);
  }
  // Any other status leaves the stored settings, their date included, as they were, and neither
  // the core nor the user interface is told.
  if (response.status != 200) {
    YUL_LOG(4) << name
               << ": Failed to fetch KMX configuration.  Response status=" << response.status;
    if (response.status) YUL_LOG(3) << name << ": Response=" << response.entity.size() << " bytes";
    return;
  }

  // Its date is stored with the last of it: one that fails half way is fetched again.
  const JsonReader document(response.entity);
  // Collects the changes without touching the live settings. An exception before the update at the
  // end discards them all.
  Fields fields;
  fields.configLastModified = document.get("lastModified").asString();
  // The ttl counts minutes: 90 gives an hour and a half. ConfigRequester reads the stored value
  // and bounds it before waiting.
  fields.configRequestDelay = document.get("ttl").asUint32() * Duration(1min);
  // These two run before the ad settings are read, so an error in those doesn't hold them back. An
  // unreadable date or ttl does, as it throws earlier.
  prv_updatePlatformSettings(document);
  prv_updateChannelSettings(document);
  // An optional within an optional: the outer one is set in any case, and the inner one is empty
  // if the document lacks the section.
  fields.uiSettings = data::jsonText(document, "adUISettings");
  if (!*fields.uiSettings) YUL_LOG(5) << name << ": UI settings is not available";
  const JsonReader adSettings = document.get("adSettings").asObject();
  readAdSettings(adSettings, fields);
  readTables(adSettings, settings, fields);
  YUL_LOG(6) << name
             << ": Got KMX configuration response lastModified = " << *fields.configLastModified
             << ", ttl = " << *fields.configRequestDelay / 1min << labelled(adSettings)
             << (*fields.uiSettings ? ", uiSettings = " + **fields.uiSettings : "");

  // Has to be taken before the update, since settings refers to the live ones and the old values
  // would be gone afterwards. If the update throws, no globals are sent.
  const auto before = globalsOf(settings);
  settings.update(fields);
  sendChangedGlobals(owner_.ui, before, globalsOf(settings));
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(2) << name << ": Can't process JSON KMX configuration response: " << error.what();
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << name << ": Can't update Settings database table: " << error.what();
}

void ChannelsClient::prv_updatePlatformSettings(const JsonReader& document) {
  // Nothing of this section is stored here. Without it the core isn't called at all, unlike with
  // the channel settings.
  if (const auto text = data::jsonText(document, "platformSettings")) {
    YUL_LOG(6) << name << ": Notifying platform layer with the latest config: " << *text;
    core_.updatePlatformConfig(*text);
  } else {
    YUL_LOG(5) << name << ": Platform setting is not available";
  }
}

void ChannelsClient::prv_updateChannelSettings(const JsonReader& document) {
  const auto text = data::jsonText(document, "channelSettings");
  if (!text) YUL_LOG(5) << name << ": Channel setting is not available; Send empty JSON string";
  // A failed write is logged here and goes no further, so the core still gets the new settings and
  // handleConfiguration carries on with the ad settings.
  succeeds(name, ": Can't update Settings database table with channelSettings:", [&] {
    owner_.settings.update({.channelSettings = text});
  });
  YUL_LOG(5) << name
             << ": Notifying channel component with the latest config: " << text.value_or("{}");
  // A missing section reaches the core as "{}", the same text that a later 304 sends when nothing
  // is stored.
  core_.updateChannelConfig(text.value_or("{}"));
}

}  // namespace kmxads::ads
