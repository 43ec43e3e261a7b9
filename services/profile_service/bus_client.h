#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "services/identity/token_manager.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/profile/settings.h"
#include "store/profile/states.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::http {
class Multi;
}
namespace yul::json::parser {
class Array;
class Object;
}  // namespace yul::json::parser
namespace kmx::data {
class IdGenerator;
class Profile;
class ServerRequestsState;
struct BlockedUserRequest;
}  // namespace kmx::data
namespace kmx::stats {
class Stats;
}

namespace kmx::core {

class AvatarManager;
namespace bus {
class ContactAvatars;
class Organisation;
class OwnAvatar;
class Requests;
}  // namespace bus

// The client of the profile service, which keeps what an account has beside its contacts: avatars,
// date of birth, organisation, block lists, vanity PIN, sticker packs. One request of each kind at
// a time; a function that takes a callback returns whether it was sent. Nothing is repeated here:
// what has failed stays due for the next pass.
class BusClient {
 public:
  using Text = std::string;
  using OptionalText = std::optional<std::string>;

  struct Neighbours {
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    const data::IdGenerator& ids;
    data::ServerRequestsState& dueRequests;
    stats::Stats& stats;
    yul::http::Multi& http;
    yul::qaid::TokenManager::Token& token;  // "kmx"
    AvatarManager& avatars;

    // Who hears of what the service says. The first two return whether they have stored it.
    std::function<bool(const Text& contentType, const Text& image, const Text& hash)>
        onProfileAvatar;
    std::function<bool(std::int64_t registrationId, const Text& contentType, const Text& image,
                       const Text& hash, const OptionalText& smallUrl,
                       const OptionalText& largeUrl)>
        onContactAvatar;
    std::function<void(std::optional<std::int64_t> seconds, data::BusProfileState::type)>
        onDateOfBirth;  // empty: it is never asked for
    std::function<void(const data::OrgInfo::Update&)> onOrgInfoUpdate;
    std::function<void(std::optional<SetupError::type>)> onSetupResult;
  };
  struct Options {
    std::string baseUrl;
    std::string directoryUrlPrefix;
    std::string endpointId;         // of this installation
    std::uint32_t maxResponseSize;  // bytes
    bool verifyCertificate;
    std::chrono::milliseconds timeout{300000};
    int contactAvatarBatch = 5;  // requests at a time
  };

  struct AvatarResult {
    enum type : std::uint32_t { Success, TemporaryFailure, PermanentFailure };
  };
  struct Avatar {
    std::string contentType;
    std::string image;  // empty with Success: there is none
    std::optional<std::string> largeUrl = {};
  };
  struct SetVanityPinResult {
    YUL_IM_VALUES(std::int32_t, Success, TemporaryFailure, Invalid, Reserved, Used, Updated);
  };
  using AvatarCallback = std::function<void(AvatarResult::type, const Avatar&)>;

  BusClient(Neighbours neighbours, Options options);
  ~BusClient();
  BusClient(const BusClient&) = delete;
  BusClient& operator=(const BusClient&) = delete;

  void doRequests();        // all that is due
  void doAvatarRequests();  // avatars only
  // A contact has changed his avatar: what is under way shows the old one.
  void dropAvatarDownload(std::int64_t registrationId);

  // The account. Only white-label editions register here.
  void registrationRequest(bool switchDevice);
  bool requestPin(const std::vector<std::int64_t>& registrationIds,
                  std::function<void(const yul::json::parser::Array* pins,
                                     std::optional<std::chrono::seconds> checkPeriod)>);
  bool kmxTokenRequest(const Text& authorizationCode, yul::qaid::TokenCallback callback);

  // The date of birth, both ways.
  void doProfileRequests();
  bool isDateOfBirthRequestOutstanding() const;

  // Other users.
  bool requestAvatar(std::int64_t registrationId, AvatarCallback callback);  // the small one
  bool requestAvatar(const Text& url, std::int64_t registrationId, AvatarCallback callback);
  // The callbacks of the next four are only called with a usable answer.
  void requestBlockedUsers(std::function<void(const yul::json::parser::Array& blocked,
                                              const yul::json::parser::Array& blockedBy,
                                              std::uint64_t latestTimestamp)>);
  void ackBlockList(std::uint64_t timestamp);
  void blockUser(const data::BlockedUserRequest& request,
                 std::function<void(std::int64_t requestId)>);
  void getGroupMembers(
      const Text& groupId, std::int64_t timeOfLastRequest, const Text& reason,
      std::function<void(const Text& groupId, const yul::json::parser::Object* members)>);
  bool searchCloudDirectory(const Text& query, bool includeNonKmxUsers,
                            std::function<void(bool success, const Text& entity)>);

  // Vanity PINs: the user's own, and whose another one is.
  bool getVanityPin(std::function<void(bool success, const OptionalText& vanityPin)>);
  bool setVanityPin(const Text& vanityPin,
                    std::function<void(SetVanityPinResult::type, const OptionalText& current)>);
  bool resolveVanityPin(const Text& vanityPin,
                        std::function<void(bool success, std::optional<std::int64_t> registrationId,
                                           const std::optional<data::Pin>& pin)>);

  // Sticker packs that the user owns.
  void requestStickerPacks(std::function<void(const std::vector<data::StickerPack::BusData>&)>);

  // The user's organisation.
  void getOrgInfo();
  void doOrgInfoRequests();  // what of it has changed here

 private:
  bool prv_whenTokenIsThere(bool& waiting, void (BusClient::*batch)());
  void prv_downloadProfile();
  void prv_uploadProfile();

  const Neighbours core_;
  const Options options_;
  const std::unique_ptr<bus::Requests> requests_;
  const std::unique_ptr<bus::OwnAvatar> ownAvatar_;
  const std::unique_ptr<bus::ContactAvatars> contactAvatars_;
  const std::unique_ptr<bus::Organisation> organisation_;
  bool requestsWait_ = false, avatarRequestsWait_ = false;  // for a token
};

}  // namespace kmx::core
