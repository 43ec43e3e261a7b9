#include <string>
#include <vector>

#include "ads/data/ads_db.h"
#include "runtime/db/schema.h"

// Each script raises the schema by one version. Databases that were made with them are out there:
// not a byte of their text may change, also not through the functions that put it together. No
// script begins a transaction: inside one, foreign keys can't be turned off, and dropping Ads would
// take all panels along.
namespace kmxads::db {
namespace {

// Gives a table these columns, each of which takes its values from the old one of its name. The
// table's indexes and triggers are gone afterwards.
std::string rebuild(const std::string& table, const std::string& columns) {
  std::string names;
  for (std::size_t next = 0; next != columns.npos; next = columns.find(',', next)) {
    next = columns.find_first_not_of(", \n", next);
    names += (names.empty() ? "" : ", ") + columns.substr(next, columns.find(' ', next) - next);
  }
  const std::string copy = table + "New";
  return "create table " + copy + " (" + columns + ");\n" +                       //
         "insert into " + copy + " select " + names + " from " + table + ";\n" +  //
         "pragma foreign_keys = 0;\ndrop table " + table + ";\n" +                //
         "alter table " + copy + " rename to " + table + ";\npragma foreign_keys = 1;\n";
}

// They keep Globals.HasNewInvite; the server types of invitations are given as a list.
std::string inviteTriggers(const std::string& types) {
  const auto isNewInvite = [&](const std::string& row) {
    return row + ".Type in (" + types + ") and " + row + ".WasShared = 0 and " + row +
           ".CompletionState = 0 and " + row + ".IsRendered = 0";
  };
  return R"sql(drop trigger if exists InviteCompletedTrigger;
drop trigger if exists AllNewInvitesDeletedTrigger;
create trigger InviteCompletedTrigger after update of CompletionState on Ads for each row
  when old.CompletionState != 0 and )sql" +
         isNewInvite("new") + R"sql(
  begin update Globals set HasNewInvite = 1; end;
create trigger AllNewInvitesDeletedTrigger after delete on Ads for each row
  when )sql" +
         isNewInvite("old") + R"sql(
  begin update Globals set HasNewInvite = 0 where not exists (select 1 from Ads where )sql" +
         isNewInvite("Ads") + "); end;\n";
}

constexpr auto adIndexes = R"sql(create unique index Ads_AK1 on Ads (ListId);
create index Ads_IX1 on Ads (Type, WasShared);
create index Ads_IX2 on Ads (ExpiryTime);
create index Ads_IX3 on Ads (PlacementId);
create index Ads_IX4 on Ads (ChannelId);
)sql";
constexpr auto renderExpiryIndex = "create index Ads_IX5 on Ads (RenderExpiryTime);\n";
constexpr auto panelIndex = "create unique index Panels_AK1 on Panels (AdId, Name);\n";
constexpr auto actionIndex = "create unique index Actions_AK1 on Actions (PanelId, Type);\n";

std::string rebuildAds(const std::string& columns) {
  return rebuild("Ads", columns) + adIndexes + renderExpiryIndex + inviteTriggers("1, 4");
}

std::string rebuildPanels(const std::string& otherColumns) {
  return rebuild("Panels", R"sql(
  PanelId integer primary key autoincrement,
  AdId integer not null references Ads (AdId) on delete cascade, Name text not null,)sql" +
                               otherColumns) +
         panelIndex;
}

std::string rebuildActions(const std::string& otherColumns) {
  return rebuild("Actions", R"sql(
  ActionId integer primary key autoincrement,
  PanelId integer not null references Panels (PanelId) on delete cascade, Type integer not null,
  TrackingUrls text not null, SuccessUrl text, SuccessTrackingUrls text not null,
  JavaScript text,)sql" + otherColumns) +
         actionIndex;
}

std::string version1() {
  return R"sql(create table Ads (
  AdId integer primary key autoincrement, ListId text, ChannelId text not null,
  Type integer not null, DisplayPosition text, PlacementId text not null, OrderId text not null,
  SponsorName text, SponsorLogo text, ShareLevel integer not null, CreationTime integer not null,
  ExpiryTime integer not null, SummaryPanelId integer references Panels (PanelId),
  FullPanelId integer references Panels (PanelId), IsRendered integer not null,
  IsViewed integer not null, IsOpened integer not null, WasShared integer not null,
  CompletionState integer not null, Cookie text, HasOffer integer not null);
create table Panels (
  PanelId integer primary key autoincrement,
  AdId integer not null references Ads (AdId) on delete cascade, Name text not null,
  Description text not null, Header text, Image text, RenderedUrls text not null,
  TrackingUrls text not null);
create table Actions (
  ActionId integer primary key autoincrement,
  PanelId integer not null references Panels (PanelId) on delete cascade, Type integer not null,
  TrackingUrls text not null, SuccessUrl text, SuccessTrackingUrls text not null,
  BlockingUrls text not null, NextPanelName text, NextPanelId integer references Panels (PanelId),
  ChannelId text not null, BrowseUrl text not null);
create table SharedAds (
  SharedAdId integer primary key autoincrement, Type integer not null, PlacementId text not null,
  OrderId text not null, SharerUId text not null, Level integer not null);
create table Offers (
  OfferId integer primary key autoincrement, PlacementId text not null, OrderId text not null,
  ChannelId text not null, Uri text not null, TrackingUrls text not null);
create table Settings (
  IsEnabled integer not null, ViewThreshold integer not null,
  PostFrequency integer not null, InvitesRequestSuccessDelay integer not null,
  InvitesRequestFailureDelay integer not null,
  InvitesMaxCountPerRetrievalPeriod integer not null,
  InvitesRetrievalPeriodDuration integer not null, InviteRequestTime integer not null,
  InvitesRetrievalPeriodStartTime integer not null, InvitesRetrievedCount integer not null,
  ConfigRequestDelay integer not null, ConfigLastModified text not null,
  ConfigRequestTime integer not null);
insert into Settings values (
  1, 1500, 15, 86400000, 3600000, 3, 2592000000, 0, 0, 0, 86400000,
  'Thu, 1 Jan 1970 00:00:00 GMT', 0);
create table Globals (HasNewInvite integer not null, LastPostRequestTime integer not null);
insert into Globals values (0, 0);
create trigger HasNewInviteTrigger after update of HasNewInvite on Globals for each row
  when new.HasNewInvite != old.HasNewInvite
  begin select hasNewInviteChanged(new.HasNewInvite); end;
)sql" + inviteTriggers("1") +
         adIndexes + panelIndex + actionIndex;
}

std::string version2() {
  return R"sql(create table TagRequests (
  TagRequestId integer primary key autoincrement, Tag text not null, PlacementId text not null,
  ChannelId text, Content text not null, TrackingUrls text, UpdateTime integer not null,
  RetryCount integer not null);
)sql";
}

std::string version3() {
  return R"sql(alter table Settings add CurrentCarrier text;
alter table Settings add CurrentCountry text;
alter table Settings add CurrentMcc integer;
alter table Settings add CurrentMnc integer;
alter table Settings add HomeCarrier text;
alter table Settings add HomeCountry text;
alter table Settings add HomeMcc integer;
alter table Settings add HomeMnc integer;
alter table Settings add GsmCellId text;
alter table Settings add AndroidId text;
alter table Settings add AndroidAdvertisingId text;
alter table Settings add IosAdvertisingId text;
alter table Settings add BrowserUserAgent text;
)sql";
}

std::string version4() {
  return std::string(R"sql(alter table Settings add EnablePostAdPrefetch integer not null default 1;
alter table Settings add MinPostAdFetchTimeSinceLastFailure integer not null default 7200000;
alter table Settings add MinPostAdFetchTimeSinceLastRender integer not null default 120000;
alter table Settings add NextPostAdRequestTime integer not null default 0;
alter table Settings add PostAdCacheExpiryBuffer integer not null default 300000;
alter table Settings add MaxPostAdRenderTime integer not null default 86400000;
alter table Ads add RenderExpiryTime integer not null default 0;
update Ads set RenderExpiryTime = ExpiryTime;
)sql") + renderExpiryIndex;
}

std::string version5() { return "update Settings set EnablePostAdPrefetch = 0;\n"; }

std::string version6() {
  return inviteTriggers("1, 4") + "alter table Settings add WindowsId text;\n";
}

// Rendering and hiding become actions of their own.
std::string version7() {
  return R"sql(alter table Ads add ImpressionId text not null default '';
alter table Ads add Rank text not null default '';
alter table Ads add JavaScript text;
alter table Ads add PostAdCacheExpiryBuffer integer;
alter table Ads add MaxPostAdRenderTime integer;
insert into Actions (PanelId, Type, TrackingUrls, SuccessTrackingUrls, BlockingUrls, ChannelId,
  BrowseUrl) select PanelId, 6, RenderedUrls, '[]', '[]', '', '' from Panels;
insert into Actions (PanelId, Type, TrackingUrls, SuccessTrackingUrls, BlockingUrls, ChannelId,
  BrowseUrl) select PanelId, 5, TrackingUrls, '[]', '[]', '', '' from Actions where Type = 1;
update Actions set TrackingUrls = BlockingUrls where Type = 1;
alter table Actions add JavaScript text;
alter table TagRequests add ImpressionId text;
alter table Offers add ImpressionId text not null default '';
alter table Settings add LimitAdTracking integer;
)sql" + rebuildPanels(R"sql(
  Description text not null, Header text, Image text, TrackingUrls text not null)sql") +
         rebuildActions(R"sql(
  NextPanelName text, NextPanelId integer references Panels (PanelId), ChannelId text not null,
  BrowseUrl text not null)sql") +
         rebuild("Offers", R"sql(
  OfferId integer primary key autoincrement, PlacementId text not null, OrderId text not null,
  ImpressionId text not null, ChannelId text not null, Uri text not null,
  TrackingUrls text not null)sql");
}

std::string version8() {
  return R"sql(alter table Settings add ScrollEnabled integer not null default 0;
alter table Settings add ScrollBatchSize integer not null default 3;
alter table Settings add ScrollFrequency integer not null default 10;
alter table Settings add ScrollOpenSpaceFetchThreshold integer not null default 20;
alter table Settings add ScrollUnrenderedFetchThreshold integer not null default 0;
alter table Settings add MinPostAdFetchTimeSinceNotFoundError integer not null default 600000;
alter table Settings add NextPrefetchPostAdRequestTime integer not null default 0;
alter table Settings add LastPostAdRenderTime integer not null default 0;
update Settings set NextPostAdRequestTime = 0;
alter table Panels add CallToAction text;
update Panels set CallToAction = '';
)sql";
}

std::string version9() {
  return R"sql(alter table Settings add FeaturedChannelsFeedEnabled integer not null default 0;
alter table Settings add FeaturedChannelsFeedIndex integer not null default 7;
alter table Settings add FeaturedChannelsFeedHighActivityTimeFreq integer not null default 43200000;
alter table Settings add FeaturedChannelsFeedHighActivityFreq integer not null default 50;
alter table Settings add FeaturedChannelsFeedLowActivityTimeFreq integer not null default 172800000;
)sql" + rebuildPanels(R"sql(
  Description text, Header text, Image text, TrackingUrls text not null, CallToAction text)sql");
}

std::string version10() {
  return rebuildActions(R"sql(
  NextPanelName text, NextPanelId integer references Panels (PanelId), ChannelId text not null,
  BrowseUrl text)sql") +
         R"sql(update Actions set BrowseUrl = null where BrowseUrl = '';
alter table Panels add Html text;
alter table Panels add NonNativeContentWidth integer;
alter table Panels add NonNativeContentHeight integer;
alter table Ads add IsBrowsed integer not null default 0;
alter table Ads add IsLoaded integer not null default 0;
)sql";
}

// The columns of Ads from SponsorName on, since version 11.
constexpr auto laterAdColumns = R"sql(
  SponsorName text, SponsorLogo text, ShareLevel integer not null, CreationTime integer not null,
  ExpiryTime integer not null, RenderExpiryTime integer not null,
  SummaryPanelId integer references Panels (PanelId),
  FullPanelId integer references Panels (PanelId), IsRendered integer not null,
  IsViewed integer not null, IsBrowsed integer not null, IsLoaded integer not null,
  IsOpened integer not null, WasShared integer not null, CompletionState integer not null,
  Cookie text, HasOffer integer not null, JavaScript text, CacheExpiryBuffer integer,
  MaxRenderTime integer)sql";
const std::string firstAdColumns = R"sql(
  AdId integer primary key autoincrement, ListId text, ChannelId text not null,
  Type integer not null, DisplayPosition text, PlacementId text not null, OrderId text not null,
  ImpressionId text not null,)sql";

std::string version11() {
  return R"sql(alter table Settings add EnableChatListAds integer not null default 0;
alter table Settings add EnableChatListAdPrefetch integer not null default 0;
alter table Settings add EnableInChatAds integer not null default 0;
alter table Settings add InChatAdRetrievalPeriod integer not null default 86400000;
alter table Settings add MaxInChatAdsPerRetrievalPeriod integer not null default 3;
alter table Settings add InChatAdFreq integer not null default 3600000;
alter table Settings add MaxInChatAdRenderTime integer not null default 6000;
alter table Settings add UISettings text;
alter table Settings add NextChatListAdRequestTime integer not null default 0;
alter table Settings add NextPrefetchChatListAdRequestTime integer not null default 0;
alter table Settings add NextInChatAdRequestTime integer not null default 0;
alter table Settings add InChatAdRetrievalPeriodStartTime integer not null default 0;
alter table Settings add InChatAdCount integer not null default 0;
alter table Panels add ReadyJs text;
alter table Panels add ErrorJs text;
alter table Ads add CacheExpiryBuffer integer;
alter table Ads add MaxRenderTime integer;
update Ads set CacheExpiryBuffer = PostAdCacheExpiryBuffer, MaxRenderTime = MaxPostAdRenderTime;
)sql" + rebuildAds(firstAdColumns + " Rank text not null," + laterAdColumns);
}

std::string version12() {
  return R"sql(alter table Settings add BackoffTablePostAdFetchTimeSinceLastFailure text not null
  default '[[7200,7200]]';
alter table Settings add MinPostAdFetchTimeSinceLastFailureIndex integer not null default 0;
alter table Settings add BackoffTablePostAdFetchTimeSinceNotFoundError text not null
  default '[[600,600]]';
alter table Settings add MinPostAdFetchTimeSinceNotFoundErrorIndex integer not null default 0;
)sql";
}

// Viewing becomes an action. Cookies are of type text: any other would turn "007" into 7.
std::string version13() {
  return R"sql(alter table Settings add MinPostAdPrefetchTimeSinceLastFailure integer not null default 7200000;
alter table Settings add MinPostAdPrefetchTimeSinceLastFailureIndex integer not null default 0;
alter table Settings add MinChatListAdFetchTimeSinceLastFailure integer not null default 7200000;
alter table Settings add MinChatListAdFetchTimeSinceLastFailureIndex integer not null default 0;
alter table Settings add MinChatListAdPrefetchTimeSinceLastFailure integer not null default 7200000;
alter table Settings add MinChatListAdPrefetchTimeSinceLastFailureIndex integer not null default 0;
alter table Settings add MinInChatAdFetchTimeSinceLastFailure integer not null default 7200000;
alter table Settings add MinInChatAdFetchTimeSinceLastFailureIndex integer not null default 0;
alter table Settings add MinPostAdPrefetchTimeSinceNotFoundError integer not null default 600000;
alter table Settings add MinPostAdPrefetchTimeSinceNotFoundErrorIndex integer not null default 0;
alter table Settings add MinChatListAdFetchTimeSinceNotFoundError integer not null default 600000;
alter table Settings add MinChatListAdFetchTimeSinceNotFoundErrorIndex integer not null default 0;
alter table Settings add MinChatListAdPrefetchTimeSinceNotFoundError integer not null
  default 600000;
alter table Settings add MinChatListAdPrefetchTimeSinceNotFoundErrorIndex integer not null
  default 0;
alter table Settings add MinInChatAdFetchTimeSinceNotFoundError integer not null default 600000;
alter table Settings add MinInChatAdFetchTimeSinceNotFoundErrorIndex integer not null default 0;
update Settings set EnablePostAdPrefetch = 1 where ConfigRequestTime = 0;
create table AdTypeGlobals (
  Type integer primary key, Cookie text, CookieExpiry integer, CookieVersion text);
insert into AdTypeGlobals (Type) values (0), (1), (2), (3);
alter table Actions add TimeOnScreen integer;
alter table Actions add PercentageOnScreen integer;
alter table Actions add Replacements text;
insert into Actions (PanelId, Type, TrackingUrls, SuccessTrackingUrls, ChannelId)
  select PanelId, 9, TrackingUrls, '[]', '' from Panels;
)sql" + rebuildActions(R"sql(
  TimeOnScreen integer, PercentageOnScreen integer, Replacements text, NextPanelName text,
  NextPanelId integer references Panels (PanelId), ChannelId text not null, BrowseUrl text)sql") +
         rebuildPanels(R"sql(
  Description text, Header text, Image text, CallToAction text, Html text,
  NonNativeContentWidth integer, NonNativeContentHeight integer, ReadyJs text, ErrorJs text)sql");
}

constexpr auto settingsColumns14 = R"sql(
  IsEnabled integer not null, ViewThreshold integer not null,
  PostFrequency integer not null, EnablePostAdPrefetch integer not null,
  ScrollEnabled integer not null, ScrollBatchSize integer not null,
  ScrollFrequency integer not null, ScrollOpenSpaceFetchThreshold integer not null,
  ScrollUnrenderedFetchThreshold integer not null,
  FeaturedChannelsFeedEnabled integer not null, FeaturedChannelsFeedIndex integer not null,
  FeaturedChannelsFeedHighActivityTimeFreq integer not null,
  FeaturedChannelsFeedHighActivityFreq integer not null,
  FeaturedChannelsFeedLowActivityTimeFreq integer not null,
  EnableChatListAds integer not null, EnableInChatAds integer not null,
  InChatAdRetrievalPeriod integer not null,
  MaxInChatAdsPerRetrievalPeriod integer not null, InChatAdFreq integer not null,
  MaxInChatAdRenderTime integer not null, UISettings text, ChannelSettings text,
  InvitesRequestSuccessDelay integer not null, InvitesRequestFailureDelay integer not null,
  InvitesMaxCountPerRetrievalPeriod integer not null,
  InvitesRetrievalPeriodDuration integer not null, InviteRequestTime integer not null,
  InvitesRetrievalPeriodStartTime integer not null, InvitesRetrievedCount integer not null,
  ConfigRequestDelay integer not null, ConfigLastModified text not null,
  ConfigRequestTime integer not null,
  BackoffTablePostAdFetchTimeSinceLastFailure text not null,
  MinPostAdFetchTimeSinceLastFailure integer not null,
  MinPostAdFetchTimeSinceLastFailureIndex integer not null,
  MinPostAdPrefetchTimeSinceLastFailure integer not null,
  MinPostAdPrefetchTimeSinceLastFailureIndex integer not null,
  BackoffTableChatListAdFetchTimeSinceLastFailure text not null,
  MinChatListAdFetchTimeSinceLastFailure integer not null,
  MinChatListAdFetchTimeSinceLastFailureIndex integer not null,
  MinChatListAdPrefetchTimeSinceLastFailure integer not null,
  MinChatListAdPrefetchTimeSinceLastFailureIndex integer not null,
  MinInChatAdFetchTimeSinceLastFailure integer not null,
  MinInChatAdFetchTimeSinceLastFailureIndex integer not null,
  BackoffTablePostAdFetchTimeSinceNotFoundError text not null,
  MinPostAdFetchTimeSinceNotFoundError integer not null,
  MinPostAdFetchTimeSinceNotFoundErrorIndex integer not null,
  MinPostAdPrefetchTimeSinceNotFoundError integer not null,
  MinPostAdPrefetchTimeSinceNotFoundErrorIndex integer not null,
  BackoffTableChatListAdFetchTimeSinceNotFoundError text not null,
  MinChatListAdFetchTimeSinceNotFoundError integer not null,
  MinChatListAdFetchTimeSinceNotFoundErrorIndex integer not null,
  MinChatListAdPrefetchTimeSinceNotFoundError integer not null,
  MinChatListAdPrefetchTimeSinceNotFoundErrorIndex integer not null,
  MinInChatAdFetchTimeSinceNotFoundError integer not null,
  MinInChatAdFetchTimeSinceNotFoundErrorIndex integer not null,
  MinPostAdFetchTimeSinceLastRender integer not null,
  NextPostAdRequestTime integer not null, NextPrefetchPostAdRequestTime integer not null,
  LastPostAdRenderTime integer not null, PostAdCacheExpiryBuffer integer not null,
  MaxPostAdRenderTime integer not null, NextChatListAdRequestTime integer not null,
  NextPrefetchChatListAdRequestTime integer not null,
  NextInChatAdRequestTime integer not null,
  InChatAdRetrievalPeriodStartTime integer not null, InChatAdCount integer not null,
  CurrentCarrier text, CurrentCountry text, CurrentMcc integer, CurrentMnc integer,
  HomeCarrier text, HomeCountry text, HomeMcc integer, HomeMnc integer, GsmCellId text,
  AndroidId text, AndroidAdvertisingId text, IosAdvertisingId text, WindowsId text,
  BrowserUserAgent text, LimitAdTracking integer)sql";

std::string version14() {
  return R"sql(alter table TagRequests add TagId text;
update TagRequests set TagId = PlacementId;
alter table TagRequests add OpportunityId text;
alter table TagRequests add IsBatchAllowed integer not null default 0;
alter table TagRequests add BatchId text;
alter table Ads add OpportunityId text;
alter table Ads add RequestOrdinal integer;
alter table Ads add AdProvider text;
alter table Settings add ChannelSettings text;
alter table Settings add BackoffTableChatListAdFetchTimeSinceLastFailure text not null
  default '[[600,600]]';
alter table Settings add BackoffTableChatListAdFetchTimeSinceNotFoundError text not null
  default '[[360,360]]';
update Settings set ConfigLastModified = 'Thu, 1 Jan 1970 00:00:00 GMT';
)sql" + rebuild("TagRequests", R"sql(
  TagRequestId integer primary key autoincrement, Tag text not null, TagId text not null,
  OpportunityId text, ImpressionId text, ChannelId text, Content text not null, TrackingUrls text,
  UpdateTime integer not null, RetryCount integer not null, IsBatchAllowed integer not null,
  BatchId text)sql") +
         rebuildAds(firstAdColumns + R"sql(
  OpportunityId text, RequestOrdinal integer, AdProvider text, Rank text not null,)sql" +
                    laterAdColumns) +
         rebuild("Settings", settingsColumns14);
}

}  // namespace

yul::db::Scripts adsScripts() {
  static const yul::db::Schema scripts({version1(), version2(), version3(), version4(), version5(),
                                        version6(), version7(), version8(), version9(), version10(),
                                        version11(), version12(), version13(), version14()});
  return scripts;
}

}  // namespace kmxads::db
