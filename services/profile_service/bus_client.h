#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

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
namespace kmx::channels {
class AgeManager;
}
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
class HvxMessenger;
class ProtectionManager;
class UiMessenger;

// The client of the profile service, which keeps what an account has beside its contacts: avatars,
// date of birth, organisation, block lists, vanity PIN, sticker packs. One request of each kind at
// a time; a function that takes a callback returns whether it will be called. Not built yet.
class BusClient {
 public:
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

    // Who hears of what the service says.
    UiMessenger& uiMessenger;       // avatars
    channels::AgeManager& age;      // the date of birth
    ProtectionManager& protection;  // the organisation
    HvxMessenger& hvxMessenger;     // the registration
  };
  struct Options {
    std::string baseUrl;
    std::string directoryUrlPrefix;
    std::string endpointId;         // of this installation
    std::uint32_t maxResponseSize;  // bytes
    bool verifyCertificate;
    std::chrono::milliseconds timeout{300000};
    std::uint32_t contactAvatarBatch = 5;  // requests at a time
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
    enum type : std::uint32_t { Success, TemporaryFailure, Invalid, Reserved, Used, Updated };
  };
  using Text = std::string;
  using OptionalText = std::optional<std::string>;

  BusClient(Neighbours neighbours, Options options);
  BusClient(const BusClient&) = delete;
  BusClient& operator=(const BusClient&) = delete;

  void doRequests();        // all that is due
  void doAvatarRequests();  // avatars only

  // The account. HvxMessenger hears how a registration has ended.
  void registrationRequest(bool switchDevice);
  bool requestPin(const std::vector<std::int64_t>& registrationIds,
                  std::function<void(const yul::json::parser::Array* pins,
                                     std::optional<std::chrono::seconds> checkPeriod)>);
  bool kmxTokenRequest(const Text& authorizationCode, yul::qaid::TokenCallback callback);

  // The date of birth, both ways. AgeManager hears of it.
  void doProfileRequests();
  bool isDateOfBirthRequestOutstanding() const;

  // Other users.
  bool requestAvatar(std::int64_t registrationId,
                     std::function<void(AvatarResult::type, const Avatar&)>);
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

  // The user's organisation. ProtectionManager hears of it.
  void getOrgInfo();
  void doOrgInfoRequests();  // what of it has changed here

 private:
  const Neighbours core_;
  const Options options_;
};

}  // namespace kmx::core
