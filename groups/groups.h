#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "ports/relay/message.h"
#include "runtime/version/version.h"
#include "ui_service/search/search_provider.h"

namespace ZTL {
class ZTL;
}
namespace yul::crypto {
class KeyStore;
class KpCrypto;
}  // namespace yul::crypto
namespace yul::db {
class Sqlite3;
}
namespace yul::http {
class Multi;
}
namespace yul::io {
class AsyncLoop;
}
namespace kgx::core {
class Engine;
}
namespace kmx::core {
class AvatarManager;
class BusClient;
class CmimeMessenger;
class HvxMessenger;
class VirtualGoodsManager;
}  // namespace kmx::core
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::img {
class ImageProcessor;
}
namespace kmx::stats {
class Stats;
}

namespace kmx::marlow {

class Service;
class Transport;

// The groups engine: groups of users with chats, pictures, lists and a calendar. It has a database,
// a configuration and protocols of its own, and shares the relay with the core. No server holds a
// group: each member's device has all of it, as records in named tables, and tells the others of
// its changes. core/host/engine.h lists the engine's objects. The way of a message, by their names:
//
//   to the members   requests, chats.sending, a queue of syncSender, core, transport, kgxd
//   from a member    kgxd, transport, syncReceiver, its table of record kinds, chats.receiving, ui
//   of a join        kgxk, invitations, keyManager; then the group's records go as above
class Groups {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    Service& service;
    yul::http::Multi& http;
    const yul::db::Sqlite3& sqlite;
    const yul::crypto::KpCrypto& crypto;
    yul::crypto::KeyStore& keyStore;
    const data::IdGenerator& ids;
    stats::Stats& stats;
    ZTL::ZTL& analytics;
    Transport& transport;
    hvx::YulImSender& sender;
    core::HvxMessenger& hvxMessenger;
    core::CmimeMessenger& cmime;
    core::BusClient& bus;
    core::VirtualGoodsManager& goods;
    img::ImageProcessor& images;
  };
  struct Options {
    std::filesystem::path dataDirectory;
    std::filesystem::path configurationDirectory;
    yul::version::Version appVersion;
    std::string databaseKey;
    std::uint64_t maxSizeToPatchInMemory;  // bytes, of a database
  };

  Groups(Neighbours neighbours, Options options);
  ~Groups();
  Groups(const Groups&) = delete;
  Groups& operator=(const Groups&) = delete;

  void receiveUiMessage(const std::string& source, const std::string& text);

  // The two content types of its own.
  yul::hvx::DeliveryResult::type receiveKgxk(const yul::hvx::MessageIn& message);
  yul::hvx::DeliveryResult::type receiveKgxd(const yul::hvx::MessageIn& message);
  void onKgxkDeliveryInfo(const yul::hvx::DeliveryInfo& info);
  void onKgxdDeliveryInfo(const yul::hvx::DeliveryInfo& info);
  void onTransportConnected(bool connected);
  void onTimeJumped();

  // Its messages among those of the core.
  void handleInboundYulIm(const yul::hvx::Endpoint& from, std::string_view frame);
  void handleInboundCmime(const yul::hvx::MessageIn& message);

  void publishProfile(const data::Profile& profile, core::AvatarManager& avatars);
  void eraseData();  // groups, with their files
  void stickerPackReady(const std::string& packId);

  void searchGroupNames(const std::string& text, std::uint32_t limit, const search::Consumer&);
  void searchConversationNames(const std::string& text, std::uint32_t limit,
                               const search::Consumer&);
  void searchMessages(const std::string& text, std::uint32_t limit, const search::Consumer&);

 private:
  const Neighbours core_;
  std::unique_ptr<kgx::core::Engine> engine_;
};

}  // namespace kmx::marlow
