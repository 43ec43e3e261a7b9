#pragma once

#include <functional>
#include <memory>

#include "ads/data/ads_db.h"
#include "ads/engine/options.h"
#include "ports/ui/message_sender.h"
#include "runtime/concern.h"
#include "services/digest/client_header.h"

namespace yul::http {
class Multi;
}
namespace kmx::marlow {
struct DeviceInfo;
}

namespace kmxads::ads {

class AdClient;
class AdCompletionPolicy;
class AdsImageManager;
class AdsMessenger;
class Backoff;
class BlockClient;
class ChannelsClient;
class ConfigRequester;
class InvitationRequester;
class TagClient;

using data::Ad;
using Kind = Ad::KmxdsType;
using ProcessStatus = Ad::ProcessStatus;

// The advertising engine. The way of an ad: the user interface asks the messenger, or the time has
// come for an invitation; adClient fetches and stores it; completion gets its images and its
// sponsor's name, and announces it; what the user does with it comes to the messenger, and goes on
// to the tag service.
class Ads {
 public:
  using Token = yul::qaid::TokenManager::Token;
  using TextFunction = std::function<void(const std::string&)>;

  // The functions may not throw.
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    yul::http::Multi& http;
    const yul::db::Sqlite3& sqlite;
    const yul::crypto::KpCrypto& crypto;
    Token &channelsToken, &tagToken, &adToken;
    TextFunction sendToUi;
    TextFunction onAdRemoved;  // with its list id, or that of a shared one that won't come
    TextFunction updateChannelConfig, updatePlatformConfig;  // JSON
    std::function<bool(double& latitude, double& longitude)> location;
    std::function<std::string()> language;
  };
  // What the services are told of this client.
  struct Client {
    const kmx::marlow::DeviceInfo& device;
    std::string osVersion, appVersion, userAgent;
  };
  struct Account {
    std::string ecoId, pin;
    bool protectionEnabled;
    bool setupComplete;
  };

  Ads(Neighbours neighbours, Options options, const Client& client,
      std::uint64_t maxSizeToPatchInMemory);
  ~Ads();
  Ads(const Ads&) = delete;
  Ads& operator=(const Ads&) = delete;

  void update(const Account& account);
  void startRequesters();  // once the account is set up; only the first call counts

 private:
  const Neighbours core_;

 public:
  const Options options;
  const std::string userAgent;

  kmx::kmxds::MessageSender ui;
  AdsDb db;
  data::Settings settings;
  yul::pavane::ClientHeader clientHeader;

  const std::unique_ptr<AdsMessenger> messenger;

  const std::unique_ptr<AdClient> adClient;
  const std::unique_ptr<Backoff> backoff;
  const std::unique_ptr<InvitationRequester> invitationRequester;

  const std::unique_ptr<AdCompletionPolicy> completion;
  const std::unique_ptr<AdsImageManager> images;

  const std::unique_ptr<TagClient> tags;
  const std::unique_ptr<BlockClient> blockClient;

  const std::unique_ptr<ChannelsClient> channelsClient;
  const std::unique_ptr<ConfigRequester> configRequester;
};

}  // namespace kmxads::ads
