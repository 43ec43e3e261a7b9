#pragma once

#include <filesystem>
#include <set>

#include "ads/data/panel.h"

namespace kmx::kmxds {
class MessageSender;
}

namespace kmxads::data {

// An advertisement: what the ad server sent, how far it has been completed, and what the user has
// done with it. Its images lie in a folder of its own.
//
// Every load first removes the ads that have expired, and removals refuse to run inside a
// transaction: so never load an ad in one.
struct Ad {
  static constexpr std::string_view className = "kmxads::data::Ad";
  static constexpr std::string_view listType = "ad";

  struct KmxdsType {  // the kind: where it is shown
    YUL_IM_VALUES(std::int32_t, Post = 0, Invite = 1, ChatList = 2, InChat = 3);
  };
  struct ServerType {
    YUL_IM_VALUES(std::int32_t, SPAU = 0, SIAU = 1, DPAU = 2, DNAU = 3, DIAU = 4, CLAU = 5,
                  DCAU = 6);
  };
  struct CompletionState {  // what is to be fetched next; counts down
    YUL_IM_VALUES(std::int32_t, Done = 0, InterstitialImage = 1, Image = 2, SponsorName = 3,
                  SponsorImage = 4);
  };
  struct ProcessStatus {
    YUL_IM_VALUES(std::int32_t, Success = 0, NoConnection = 1, Timeout = 2, ServerError = 3,
                  DbError = 4, DuplicateAd = 5, WriteError = 6, Expired = 7, InternalError = 8,
                  ParseError = 9, AdsDisabled = 10, OutOfMemoryError = 11);
  };
  struct ConnectionType {
    YUL_IM_VALUES(std::int32_t, Wifi = 0, Cellular = 1, Other = 2);
  };
  struct AdContext {  // the summary panel, or the full one
    YUL_IM_VALUES(std::int32_t, Banner = 0, Interstitial = 1);
  };

  // How tags name an ad, also one that is gone or couldn't be read to its end.
  struct AdTagDetails {
    OptionalText opportunityId = {};
    std::optional<std::uint32_t> requestOrdinal = {};
    OptionalText adProvider = {}, orderId = {}, placementId = {}, impressionId = {};
    KmxdsType::type kind;
    bool wasShared;
  };

  // A change set: a member that isn't set keeps its column.
  struct Update {
    void toJson(JsonWriter& element) const;  // what of it the user interface is shown

    std::string listId;
    OptionalText position = {}, opportunityId = {};
    std::optional<std::int64_t> renderExpiryTime = {};
    std::optional<bool> isRendered = {}, isViewed = {}, isBrowsed = {}, isLoaded = {},
                        isOpened = {};
    std::optional<CompletionState::type> completionState = {};
    OptionalText sponsorName = {};
    std::optional<OptionalText> sponsorLogo = {};
    bool clearCookie = false;
  };

  // What a new ad has from the request that brought it.
  struct Origin {
    Duration cacheExpiryBuffer;  // unless it has its own
    OptionalText displayPosition = {};
    OptionalText sharedListId = {};  // of one that a contact has shared
    OptionalText cookie = {}, opportunityId = {};
  };

  struct Criteria {
    std::optional<KmxdsType::type> kind = {};
    std::optional<bool> wasShared = {};
    OptionalText placementId = {};
    bool onlyEmittable = false;  // complete ones
  };

  // Checks and stores one of the ad server's, with its folder, or nothing. Throws
  // yul::json::parser::exception too.
  Ad(AdsDb& db, const JsonReader& object, const Origin& origin);
  Ad(AdsDb& db, std::int64_t adId);
  Ad(AdsDb& db, const std::string& listId);
  // After an error the list holds those that were read before.
  static bool loadAll(AdsDb& db, const Criteria& criteria, std::vector<Ad>& ads);
  static bool exists(AdsDb& db, const std::string& listId);
  // Of those that weren't shared.
  static bool hasUnrenderedAds(AdsDb& db, KmxdsType::type kind);
  static bool hasIncompleteAds(AdsDb& db, KmxdsType::type kind);

  // Whether a row has changed; only then does the record.
  static bool store(AdsDb& db, const Update& changes);
  void update(AdsDb& db, const Update& changes);
  // Early versions stored the whole paths of logos: leaves their file names. Logs errors.
  static void updateSponsorLogoPaths(AdsDb& db);

  // Removals take the ads' folders along, and tell the database's listener and the user interface.
  // They answer the list ids of what is gone, or nothing after an error, which they log.
  using Removed = std::optional<std::vector<std::string>>;
  static bool remove(AdsDb& db, const std::string& listId);  // also one that isn't there
  static void removeAll(AdsDb& db);                          // but shared ones
  static Removed removeAllOfSameChannel(AdsDb& db, const std::string& listId);
  static Removed removeByPlacementId(AdsDb& db, const std::string& placementId);
  static Removed removeByChannelId(AdsDb& db, const std::string& channelId);  // its invitations
  static void removeExpired(AdsDb& db);
  static void removeRenderExpired(AdsDb& db);  // rendered ones too
  static void removeIncomplete(AdsDb& db);
  // What a kill has kept from going with its ad. Answers the list ids of all ads, or throws.
  static std::set<std::string> removeStrayFolders(AdsDb& db);
  static void sendRemoval(kmx::kmxds::MessageSender& ui, const std::vector<std::string>& listIds,
                          const OptionalText& cookie = {});

  // For the user interface. The readers throw yul::json::parser::exception.
  void toJson(JsonWriter& element) const;
  static OptionalText readPosition(const JsonReader& object);  // its member "position"
  static Update readUpdate(const JsonReader& element);
  static bool loadMatching(AdsDb& db, const JsonReader& criteria, std::vector<Ad>& ads);
  // What a subscription that begins at an ad, {"adId", "context"}, reports of it. Logs errors.
  static bool lookup(AdsDb& db, const JsonReader& context, std::string& kind,
                     std::string& placementId, std::string& trackingUrls);

  static KmxdsType::type toKmxdsType(ServerType::type type);
  KmxdsType::type kind() const { return toKmxdsType(serverType); }
  bool isDisplay() const;  // it leads to a web page, not to a channel
  bool isInvite() const { return kind() == KmxdsType::Invite; }
  bool isChatAd() const { return kind() == KmxdsType::ChatList || kind() == KmxdsType::InChat; }
  bool isOwnInvite() const { return isInvite() && !wasShared; }
  AdTagDetails tagDetails() const;

  const Panel& summaryPanel() const { return panels_[summary_]; }
  Panel& summaryPanel() { return panels_[summary_]; }
  const Panel* fullPanel() const { return full_ ? &panels_[*full_] : nullptr; }
  Panel* fullPanel() { return full_ ? &panels_[*full_] : nullptr; }
  const Panel* panel(AdContext::type context) const;  // null without one

  // Where the user interface finds them: at "file://…" once they are stored.
  OptionalText sponsorImageUri() const { return prv_imageUri(sponsorLogo); }
  OptionalText imageUri(const Panel& panel) const { return prv_imageUri(panel.image); }
  static std::filesystem::path imageCacheFolder(const AdsDb& db, const std::string& listId);
  static void checkSponsorLogo(const OptionalText& logo);  // throws db_error for a "file://" URI

  std::int64_t adId = 0;
  std::string listId;  // for the user interface and for chats; names its folder
  std::string channelId;
  ServerType::type serverType = ServerType::SPAU;
  OptionalText displayPosition;
  std::string placementId, orderId, impressionId;
  OptionalText opportunityId;
  std::optional<std::uint32_t> requestOrdinal;
  OptionalText adProvider;
  std::string rank;
  OptionalText sponsorName;
  OptionalText sponsorLogo;  // a URL; once it is downloaded, a file in the ad's folder
  std::int32_t shareLevel = 0;
  std::int64_t creationTime = 0, expiryTime = 0;
  std::int64_t renderExpiryTime = 0;  // it goes then, unless it is on the screen
  bool isRendered = false, isViewed = false, isBrowsed = false, isLoaded = false, isOpened = false;
  bool wasShared = false;
  CompletionState::type completionState = CompletionState::SponsorImage;
  OptionalText cookie;    // of the request, until the ad is announced
  bool hasOffer = false;  // for those who subscribe
  OptionalText javaScript;
  std::optional<Duration> cacheExpiryBuffer, maxRenderTime;

 private:
  Ad() = default;
  void prv_readRow(AdsDb& db, yul::db::Query& row);
  std::optional<std::size_t> prv_indexOf(std::optional<std::int64_t> panelId) const;

  void prv_readObject(const JsonReader& object);
  void prv_setRenderExpiry(Duration defaultBuffer);
  void prv_insertRow(AdsDb& db, const OptionalText& sharedListId);
  void prv_insertPanels(AdsDb& db, const JsonReader& object);
  void prv_checkPanels();
  void prv_makeFolder() const;

  OptionalText prv_imageUri(const OptionalText& image) const;
  void prv_writePanels(JsonWriter& element) const;

  std::filesystem::path folder_;
  std::vector<Panel> panels_;
  std::size_t summary_ = 0;
  std::optional<std::size_t> full_;
};

std::ostream& operator<<(std::ostream& out, const Ad& ad);

}  // namespace kmxads::data
