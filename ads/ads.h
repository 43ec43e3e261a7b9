#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "protocol/enumerations.h"
#include "services/identity/token_manager.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::db {
class Sqlite3;
}
namespace yul::http {
class Multi;
}
namespace yul::json::parser {
class Object;
}
namespace kmx::channels {
class ChannelMessenger;
class LocationReporter;
}  // namespace kmx::channels
namespace kmx::core {
class ConversationManager;
}
namespace kmx::data {
class Profile;
}
namespace kmxads::ads {
class Ads;
}

namespace kmx::marlow {

class Service;
class Transport;

// Advertising, as the rest of the core sees it: fetches ads and offers, and reports what the user
// does with them. It has a database and a configuration of its own; see ads/engine/engine.h.
class Ads {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    Service& service;
    yul::http::Multi& http;
    const yul::db::Sqlite3& sqlite;
    const yul::crypto::KpCrypto& crypto;
    const data::Profile& profile;
    yul::qaid::TokenManager& tokens;  // "channels", "tag" and "ad"
    Transport& transport;  // only to hand it the configuration that the ads service has for it
    core::ConversationManager& conversations;
    channels::ChannelMessenger& channels;
    channels::LocationReporter& location;  // knows where the user is
  };
  struct Options {
    std::filesystem::path dataDirectory;
    std::uint64_t maxSizeToPatchInMemory;  // bytes, of a database
    std::string profileServiceUrl;
    std::string productionUrl;  // of the profile service: there, no configuration file counts
  };

  Ads(Neighbours neighbours, Options options);
  ~Ads();
  Ads(const Ads&) = delete;
  Ads& operator=(const Ads&) = delete;

  void receiveUiMessage(const std::string& source, const std::string& text);
  void onPushMessage(const yul::json::parser::Object& document);
  void onProfileChanged(const data::Profile& profile);
  void eraseData();  // with this run's end, or the next start

  // Ads in chats. False for one that isn't known.
  struct SharedAd {
    yul::yul_im::AdType::type type;
    std::string placementId;
    std::string orderId;
    int level;  // how often it has been passed on
    std::string sharerUid;
  };
  bool lookUpAd(const std::string& adId, SharedAd& ad) const;  // to share
  bool recordSharedAd(const SharedAd& ad, std::optional<std::string>& adId);

  // Ads that lead to channels.
  bool lookUpAdForContext(const yul::json::parser::Object& context, std::string& kind,
                          std::string& placementId, std::string& trackingUrls);
  void onSuccessfulSubscription(const std::string& channelId,
                                const std::optional<std::string>& context);

 private:
  const std::unique_ptr<kmxads::ads::Ads> engine_;
};

}  // namespace kmx::marlow
