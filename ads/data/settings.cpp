#include "ads/data/settings.h"

#include "ads/data/ads_db.h"
#include "runtime/log/log.h"

namespace kmxads::data {
namespace {

struct PaceColumns {
  Sql nextRequestTime;
  struct {
    Sql delay, row;
  } backoff[Setback::count];
};

constexpr PaceColumns paceColumns[Lane::count] = {
    {"NextPostAdRequestTime",
     {{"MinPostAdFetchTimeSinceLastFailure", "MinPostAdFetchTimeSinceLastFailureIndex"},
      {"MinPostAdFetchTimeSinceNotFoundError", "MinPostAdFetchTimeSinceNotFoundErrorIndex"}}},
    {"NextPrefetchPostAdRequestTime",
     {{"MinPostAdPrefetchTimeSinceLastFailure", "MinPostAdPrefetchTimeSinceLastFailureIndex"},
      {"MinPostAdPrefetchTimeSinceNotFoundError", "MinPostAdPrefetchTimeSinceNotFoundErrorIndex"}}},
    {"NextChatListAdRequestTime",
     {{"MinChatListAdFetchTimeSinceLastFailure", "MinChatListAdFetchTimeSinceLastFailureIndex"},
      {"MinChatListAdFetchTimeSinceNotFoundError",
       "MinChatListAdFetchTimeSinceNotFoundErrorIndex"}}},
    {"NextPrefetchChatListAdRequestTime",
     {{"MinChatListAdPrefetchTimeSinceLastFailure",
       "MinChatListAdPrefetchTimeSinceLastFailureIndex"},
      {"MinChatListAdPrefetchTimeSinceNotFoundError",
       "MinChatListAdPrefetchTimeSinceNotFoundErrorIndex"}}},
    {"NextInChatAdRequestTime",
     {{"MinInChatAdFetchTimeSinceLastFailure", "MinInChatAdFetchTimeSinceLastFailureIndex"},
      {"MinInChatAdFetchTimeSinceNotFoundError", "MinInChatAdFetchTimeSinceNotFoundErrorIndex"}}},
};

// Calls the function with each column's name, and its member in each of the sets.
void forEachColumn(const auto& visit, auto&... sets) {
  visit("IsEnabled", sets.isEnabled...);
  visit("ViewThreshold", sets.viewThreshold...);
  visit("PostFrequency", sets.postFrequency...);
  visit("EnablePostAdPrefetch", sets.enablePostAdPrefetch...);
  visit("ScrollEnabled", sets.scrollEnabled...);
  visit("ScrollBatchSize", sets.scrollBatchSize...);
  visit("ScrollFrequency", sets.scrollFrequency...);
  visit("ScrollOpenSpaceFetchThreshold", sets.scrollOpenSpaceFetchThreshold...);
  visit("ScrollUnrenderedFetchThreshold", sets.scrollUnrenderedFetchThreshold...);
  visit("FeaturedChannelsFeedEnabled", sets.featuredChannelsFeedEnabled...);
  visit("FeaturedChannelsFeedIndex", sets.featuredChannelsFeedIndex...);
  visit("FeaturedChannelsFeedHighActivityTimeFreq",
        sets.featuredChannelsFeedHighActivityTimeFreq...);
  visit("FeaturedChannelsFeedHighActivityFreq", sets.featuredChannelsFeedHighActivityFreq...);
  visit("FeaturedChannelsFeedLowActivityTimeFreq", sets.featuredChannelsFeedLowActivityTimeFreq...);
  visit("EnableChatListAds", sets.enableChatListAds...);
  visit("EnableInChatAds", sets.enableInChatAds...);
  visit("InChatAdRetrievalPeriod", sets.inChatAdRetrievalPeriod...);
  visit("MaxInChatAdsPerRetrievalPeriod", sets.maxInChatAdsPerRetrievalPeriod...);
  visit("InChatAdFreq", sets.inChatAdFreq...);
  visit("MaxInChatAdRenderTime", sets.maxInChatAdRenderTime...);
  visit("UISettings", sets.uiSettings...);
  visit("ChannelSettings", sets.channelSettings...);
  visit("InvitesRequestSuccessDelay", sets.invitesRequestSuccessDelay...);
  visit("InvitesRequestFailureDelay", sets.invitesRequestFailureDelay...);
  visit("InvitesMaxCountPerRetrievalPeriod", sets.invitesMaxCountPerRetrievalPeriod...);
  visit("InvitesRetrievalPeriodDuration", sets.invitesRetrievalPeriodDuration...);
  visit("InviteRequestTime", sets.inviteRequestTime...);
  visit("InvitesRetrievalPeriodStartTime", sets.invitesRetrievalPeriodStartTime...);
  visit("InvitesRetrievedCount", sets.invitesRetrievedCount...);
  visit("ConfigRequestDelay", sets.configRequestDelay...);
  visit("ConfigLastModified", sets.configLastModified...);
  visit("ConfigRequestTime", sets.configRequestTime...);
  visit("MinPostAdFetchTimeSinceLastRender", sets.minPostAdFetchTimeSinceLastRender...);
  visit("LastPostAdRenderTime", sets.lastPostAdRenderTime...);
  visit("PostAdCacheExpiryBuffer", sets.postAdCacheExpiryBuffer...);
  visit("MaxPostAdRenderTime", sets.maxPostAdRenderTime...);
  visit("InChatAdRetrievalPeriodStartTime", sets.inChatAdRetrievalPeriodStartTime...);
  visit("InChatAdCount", sets.inChatAdCount...);
  visit("CurrentCarrier", sets.currentCarrier...);
  visit("CurrentCountry", sets.currentCountry...);
  visit("CurrentMcc", sets.currentMcc...);
  visit("CurrentMnc", sets.currentMnc...);
  visit("HomeCarrier", sets.homeCarrier...);
  visit("HomeCountry", sets.homeCountry...);
  visit("HomeMcc", sets.homeMcc...);
  visit("HomeMnc", sets.homeMnc...);
  visit("GsmCellId", sets.gsmCellId...);
  visit("AndroidId", sets.androidId...);
  visit("AndroidAdvertisingId", sets.androidAdvertisingId...);
  visit("IosAdvertisingId", sets.iosAdvertisingId...);
  visit("WindowsId", sets.windowsId...);
  visit("BrowserUserAgent", sets.browserUserAgent...);
  visit("LimitAdTracking", sets.limitAdTracking...);
  visit("BackoffTablePostAdFetchTimeSinceLastFailure",
        sets.postBackoffTables[Setback::LastFailure]...);
  visit("BackoffTablePostAdFetchTimeSinceNotFoundError",
        sets.postBackoffTables[Setback::NotFound]...);
  visit("BackoffTableChatListAdFetchTimeSinceLastFailure",
        sets.chatListBackoffTables[Setback::LastFailure]...);
  visit("BackoffTableChatListAdFetchTimeSinceNotFoundError",
        sets.chatListBackoffTables[Setback::NotFound]...);
  for (std::size_t lane = 0; lane < Lane::count; ++lane) {
    const PaceColumns& columns = paceColumns[lane];
    visit(columns.nextRequestTime, sets.lanes[lane].nextRequestTime...);
    for (const auto setback : {Setback::LastFailure, Setback::NotFound}) {
      visit(columns.backoff[setback].delay, sets.lanes[lane].backoff[setback].delay...);
      visit(columns.backoff[setback].row, sets.lanes[lane].backoff[setback].row...);
    }
  }
}

void read(Query& row, auto& value) { row >> value; }
void read(Query& row, Duration& value) {
  std::int64_t milliseconds;
  row >> milliseconds;
  value = Duration(milliseconds);
}

void set(yul::db::Update& update, Sql column, const auto& field) { update.set(column, field); }
void set(yul::db::Update& update, Sql column, const std::optional<Duration>& field) {
  update.set(column, toColumn(field));
}

void takeOver(Settings::Values& values, const Settings::Fields& fields) {
  const auto take = [](Sql, auto& value, const auto& field) {
    if (field) value = *field;
  };
  forEachColumn(take, values, fields);
}

}  // namespace

std::optional<Lane::type> Lane::of(Ad::KmxdsType::type kind, bool prefetch) {
  if (kind == Ad::KmxdsType::Post) return prefetch ? PostPrefetch : Post;
  if (kind == Ad::KmxdsType::ChatList) return prefetch ? ChatListPrefetch : ChatList;
  if (kind == Ad::KmxdsType::InChat) return InChat;
  return {};
}

Settings::Settings(AdsDb& db) : db_(db) {
  SqlText select = Sql("select ");
  const auto name = [&](Sql column, const auto&) { (select += column) += ", "; };
  forEachColumn(name, values_);
  Query row(db, select + "1 from Settings");
  if (!row.next()) throw yul::db::db_error("No row when expected");
  forEachColumn([&](Sql, auto& value) { read(row, value); }, values_);
  if (row.next()) throw yul::db::db_error("Not done when expected");
}

void Settings::update(Fields fields) {
  if (fields.postFrequency == 0u) {
    YUL_LOG(3) << *this << ": Invalid post frequency of 0; ignore";
    fields.postFrequency.reset();
  }
  if (fields.scrollFrequency == 0u) {
    YUL_LOG(3) << *this << ": Invalid scroll frequency of 0; ignore";
    fields.scrollFrequency.reset();
  }
  yul::db::Update update(db_, "Settings");
  forEachColumn([&](Sql column, const auto& field) { set(update, column, field); }, fields);
  if (!update.run()) throw yul::db::db_error("Failed to update Settings");
  takeOver(values_, fields);
  takeOver(values_, overrides_);
}

void Settings::applyOverrides(const Fields& overrides) {
  overrides_ = overrides;
  takeOver(values_, overrides_);
}

std::ostream& operator<<(std::ostream& out, const Settings& settings) {
  return out << "kmxads::data::Settings[isEnabledGlobal="
             << (settings.isEnabledGlobal() ? "true" : "false") << ']';
}

}  // namespace kmxads::data
