#pragma once

#include <filesystem>
#include <iosfwd>
#include <memory>
#include <string>

#include "ads/ads.h"
#include "channels/age/age_manager.h"
#include "channels/client/channels_client.h"
#include "channels/location/location_reporter.h"
#include "channels/messenger/channel_messenger.h"
#include "groups/groups.h"
#include "host/core_config.h"
#include "host/main/db_setup.h"
#include "host/ui_communicator.h"
#include "host/ui_message_router.h"
#include "messaging/client_status/client_status_manager.h"
#include "messaging/cmime/cmime_messenger.h"
#include "messaging/conversations/conversation_manager.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "messaging/internal/internal_messenger.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/protection/protection_manager.h"
#include "messaging/push/push_messenger.h"
#include "messaging/system_messages/system_message_receiver.h"
#include "messaging/updaters/media_updater.h"
#include "messaging/updaters/updaters.h"
#include "messaging/users/user_manager.h"
#include "ports/analytics/ztl_emitter.h"
#include "ports/device/platform_publisher.h"
#include "ports/relay/transport.h"
#include "ports/relay/yul_im_sender.h"
#include "ports/ui/message_sender.h"
#include "runtime/db/sqlite3.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "security/kp_crypto.h"
#include "services/backup/backup_manager.h"
#include "services/goods/virtual_goods_manager.h"
#include "services/identity/qaid_client.h"
#include "services/identity/token_manager.h"
#include "services/partner_apps/partner_app_manager.h"
#include "services/policy/intersect_messenger.h"
#include "services/profile_service/bus_client.h"
#include "services/routing/zdrs_client.h"
#include "services/upgrade/version_upgrade_monitor.h"
#include "services/vanity_pins/vanity_pin_manager.h"
#include "store/stats.h"
#include "transfer/avatars/avatar_manager.h"
#include "transfer/file_transfer_manager.h"
#include "transfer/images/image_processor.h"
#include "ui_service/search/search_provider.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::marlow {

class ComponentOptions;

// The core: everything that lives as long as it runs, and goes in reverse. The start-up makes one,
// on the loop's thread, before the loop runs.
//
// Every component is given references to the others that it calls, also to those that are made
// after it: its constructor may keep them, and do nothing else with them. What it is made of stands
// in its header. The neighbours Notifier, Counter and SdkReceiver aren't here: on this platform
// they do nothing, and stand in main.cpp.
//
// The ways of a text, by member:
//
//   to the relay    uiChannel_, router_, uiMessenger_, conversations_.sending, sender_, transport_
//   from the relay  transport_, hvxMessenger_, conversations_.receiving and .publisher, ui_
//   its delivery    transport_, hvxMessenger_, conversations_.receipts and .publisher, ui_
//
// In a protected chat, protection_.messages gives `sending` the keys with which sender_ encrypts;
// what comes encrypted, hvxMessenger_ hands to protection_.messages, and gets back in plain.
class Main {
 public:
  // The text is the program's name. Throws what keeps a component from being made; a database that
  // is to blame has been removed then.
  Main(yul::io::AsyncLoop& loop, const yul::main::Config& config, const std::string& name,
       Service& service);
  Main(const Main&) = delete;
  Main& operator=(const Main&) = delete;

 private:
  Main(yul::io::AsyncLoop& loop, const ComponentOptions& options, Service& service);

  Transport::Consumers prv_consumers();
  yul::qaid::TokenManager::Fetchers prv_tokenFetchers();
  void prv_onPlatformMessage(PlatformPublisher::Message& message);
  void prv_publishProfile();
  void prv_eraseOthers();
  void prv_startUp(Service& service);

  // The ground.
  const LogRedirector log_;
  yul::io::AsyncLoop& loop_;
  yul::http::Curl curl_;
  yul::http::Multi http_;
  const std::filesystem::path dataDirectory_;
  const yul::db::Sqlite3 sqlite_;
  const yul::crypto::KpCrypto crypto_;
  DbSetup store_;                   // the master database and the local user's profile
  stats::Stats stats_;              // of the application's use
  QaidClient identity_;             // gets tokens from the platform
  yul::qaid::TokenManager tokens_;  // renews them

  // The roads: to the user interface, to analytics, over the relay, to the device's components.
  kmxds::MessageSender ui_;                          // what the core shows the user
  UiMessageRouter router_;                           // what he does, to the core, groups_ or ads_
  const std::unique_ptr<UiCommunicator> uiChannel_;  // on which that arrives
  ztl::ZtlEmitter emitter_;     // events for analytics; failed deliveries, for the user
  Transport transport_;         // the connection to the relay: packets, both ways
  hvx::YulImSender sender_;     // makes packets of messages
  PlatformPublisher platform_;  // messages of the device's other components, both ways

  // Chats, contacts, and who talks for them.
  img::ImageProcessor images_;                  // scales pictures
  core::FileTransferManager transfers_;         // files and pictures in chats
  core::PartnerAppManager partnerApps_;         // applications that may use this one
  core::ProtectionManager protection_;          // of chats, end to end
  core::SystemMessageReceiver systemMessages_;  // announcements of the service
  core::InternalMessenger internal_;            // serves the components behind platform_
  core::InvitationManager invitations_;         // how users become contacts
  core::ConversationManager conversations_;     // chats and their messages
  push::PushMessenger push_;                    // what servers push
  core::UiMessenger uiMessenger_;               // what the user interface asks for
  core::UserManager users_;                     // finds, updates and blocks them
  core::ClientStatusManager clientStatus_;      // daily, to the server
  core::HvxMessenger hvxMessenger_;  // takes messages from the relay; the account, the contacts
  core::CmimeMessenger cmime_;       // invitations as old clients read them
  core::MediaUpdater media_;         // tells contacts what music the user hears

  // Web services, and channels.
  core::ZdrsClient routing_;                                  // the service for the next two
  const std::unique_ptr<core::IntersectMessenger> policies_;  // an organisation's; else null
  channels::LocationReporter location_;      // reports where the user is, if he allows it
  channels::ChannelsClient channelsClient_;  // HTTP with the channels service
  channels::ChannelMessenger channels_;      // public feeds
  core::BusClient bus_;                      // the profile service
  core::VirtualGoodsManager goods_;          // stickers
  core::BackupManager backup_;               // of chats
  channels::AgeManager age_;                 // whether the user may have channels

  // What the device tells, and what else concerns the local user.
  core::LocationUpdater locationUpdater_;  // the country
  core::TimeZoneUpdater timeZoneUpdater_;
  core::LocaleUpdater localeUpdater_;
  core::VersionUpgradeMonitor upgrades_;  // looks for newer versions of the application
  core::VanityPinManager vanityPins_;     // a PIN of his own choice
  core::AvatarManager avatars_;           // files, of all users

  // The other engines.
  Groups groups_;  // chats, lists, pictures and appointments of closed groups
  Ads ads_;

  search::SearchTable searches_;  // where to search, in chats and groups
};

std::ostream& operator<<(std::ostream& out, const Main&);

}  // namespace kmx::marlow
