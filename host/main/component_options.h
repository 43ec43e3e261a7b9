/*
 * Turns the configuration and the device service into option values for the components. Main's
 * constructor and DbSetup call these functions while they build the core, and pass the results on
 * to the component in question. The private helpers take a key and give back its value in the type
 * that is needed; the object itself holds just two references.
 */
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "ads/ads.h"
#include "channels/client/channels_client.h"
#include "channels/location/location_reporter.h"
#include "channels/messenger/channel_messenger.h"
#include "groups/groups.h"
#include "messaging/client_status/client_status_manager.h"
#include "messaging/conversations/conversation_manager.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "messaging/invitations/invitation_manager.h"
#include "ports/relay/yul_im_sender.h"
#include "runtime/http/multi.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/partner_apps/partner_app_manager.h"
#include "services/profile_service/bus_client.h"
#include "services/routing/zdrs_client.h"
#include "services/upgrade/version_upgrade_monitor.h"
#include "store/master_db.h"
#include "store/profile/profile.h"
#include "transfer/file_transfer_manager.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::main {
class Config;
}

namespace kmx::marlow {

class Service;

// The options of the core's components, as the configuration and the device have them. Every
// function throws yul::main::not_found for a key that is missing.
class ComponentOptions {
 public:
  // Both arguments are kept as references, so they must outlive this object. Main makes it as a
  // temporary that ends with the construction.
  ComponentOptions(const yul::main::Config& config, Service& service)
      : config(config), service_(service) {}

  // DbSetup reads rating.delayTime from it directly, and Main hands it to log_ and to the UI
  // communicator, so it has to stay public.
  const yul::main::Config& config;

  std::filesystem::path dataDirectory() const;
  yul::http::Multi::Settings http() const;

  std::filesystem::path masterDbFile() const;
  yul::os::Permissions masterDbMode() const;
  db::MasterDb::Config masterDb() const;
  // DbSetup passes nullPin as the pin when none is stored, and a stop that ends the loop.
  data::Profile::Host profileHost(std::string pin, std::function<void()> stop,
                                  std::function<void()> onWiped,
                                  std::function<void(const data::Profile&)> onChange) const;

  yul::hvx::RateLimiter::Options limiter(const std::string& contentType) const;
  hvx::YulImSender::Options sender() const;
  core::HvxMessenger::Options hvxMessenger() const;
  core::ClientStatusManager::Options clientStatus() const;
  core::InvitationManager::Options invitations() const;
  core::ConversationManager::Options conversations() const;

  core::FileTransferManager::Options transfers() const;
  bool largeAvatars() const;

  // DbSetup has read the delay once and Main hands it in, so the profile and the user interface
  // work with the same number.
  core::UiMessenger::Options uiMessenger(std::uint32_t ratingDelay) const;

  // Needs the id that DbSetup reads from endpoint.db, so the store has to be made first.
  core::BusClient::Options bus(const std::string& endpointId) const;
  core::ZdrsClient::Options routing() const;
  core::PartnerAppManager::Options partnerApps() const;
  core::VirtualGoodsManager::Options goods() const;
  core::VersionUpgradeMonitor::Options upgrades() const;
  core::DirectoryWhitelist backupDirectories() const;

  channels::ChannelsClient::Options channelsClient() const;
  channels::LocationReporter::Options location() const;
  channels::ChannelMessenger::Options channels() const;

  Groups::Options groups() const;
  Ads::Options ads() const;

 private:
  std::uint32_t prv_number(const char* key) const;
  std::string prv_text(const char* key) const;
  bool prv_flag(const char* key) const;
  template <class Unit>
  Unit prv_duration(const char* key) const;
  std::string prv_directory(const char* key) const;         // below the data directory
  yul::os::Permissions prv_mode(const char* key) const;     // the owner stays
  yul::os::Permissions prv_ownMode(const char* key) const;  // this process becomes the owner
  std::vector<std::string> prv_directories(const char* key, bool expand) const;

  // Constness doesn't pass through a reference, so the const functions above can still call
  // non-const ones of Service.
  Service& service_;
};

}  // namespace kmx::marlow
