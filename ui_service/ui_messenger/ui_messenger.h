#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/concern.h"
#include "ui_service/search/search_provider.h"
#include "ui_service/ui_messenger/ui_request.h"

namespace yul::qaid {
class TokenManager;
}
namespace kmx::channels {
class AgeManager;
class ChannelMessenger;
}  // namespace kmx::channels
namespace kmx::data {
class IdGenerator;
class Profile;
class ServerRequestsState;
}  // namespace kmx::data
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::metrics {
class Emitter;
}
namespace kmx::stats {
class Stats;
}
namespace kmx::system {
class Notifier;
}

namespace kmx::core {

class AvatarManager;
class BackupManager;
class BusClient;
class ConversationManager;
class FileTransferManager;
class HvxMessenger;
class InvitationManager;
class LocaleUpdater;
class LocationUpdater;
class MediaUpdater;
class PartnerAppManager;
class ProtectionManager;
class SdkReceiver;
class SystemMessageReceiver;
class TimeZoneUpdater;
class UserManager;
class VanityPinManager;
class VirtualGoodsManager;

class AppRequests;
class AvatarRequests;
class BlockedItems;
class ContactRequests;
class ExchangeRequests;
class GlobalValues;
class InvitationRequests;
class ListEditing;
class ListReading;
class SharingRequests;
class ProfileRequests;
class RecentUpdates;
class LookupRequests;
class SetupRequests;

// Answers the user interface. Every request that the core knows stands in one table, requests.cpp,
// with who carries it out; what isn't there goes on to the channels. Other components come here for
// what the user could have done himself, or must be told of: changes of profiles, avatars and
// statuses, recent updates, a failed set-up.
//
// A request is JSON, {"name": {members}}. The function that carries it out bears its name, and gets
// the whole request, its body, or the members' values. In the first two cases the members stand
// beside it, optional ones in brackets.
class UiMessenger {
 public:
  struct Neighbours {
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    data::ServerRequestsState& dueRequests;
    stats::Stats& stats;
    metrics::Emitter& emitter;
    system::Notifier& notifier;
    yul::qaid::TokenManager& tokens;
    kmxds::MessageSender& ui;
    hvx::YulImSender& sender;

    // Who carries requests out.
    ConversationManager& conversations;
    InvitationManager& invitations;
    FileTransferManager& transfers;
    ProtectionManager& protection;
    SystemMessageReceiver& systemMessages;
    HvxMessenger& hvxMessenger;
    UserManager& users;
    AvatarManager& avatars;
    LocationUpdater& locationUpdater;  // the country
    TimeZoneUpdater& timeZoneUpdater;
    LocaleUpdater& localeUpdater;
    MediaUpdater& media;
    BusClient& bus;
    VanityPinManager& vanityPins;
    VirtualGoodsManager& goods;
    BackupManager& backup;
    PartnerAppManager& partnerApps;
    channels::ChannelMessenger& channels;
    channels::AgeManager& age;
    SdkReceiver& sdk;
    const search::SearchTable& searches;  // filled when all components exist

    // Where the user interface supplies the tokens of the identity account.
    std::function<void(const std::string& authToken)> setAuthToken = {};
    std::function<std::string()> authTokenState = {};
  };
  struct Options {
    std::string dataDirectory;  // where old versions have left a setting
    std::uint32_t ratingDelay;  // seconds until the user is asked for a rating
  };

  UiMessenger(Neighbours neighbours, Options options);
  ~UiMessenger();
  UiMessenger(const UiMessenger&) = delete;
  UiMessenger& operator=(const UiMessenger&) = delete;

  // A message from a client, as it came. Bad ones and what fails are logged.
  void dispatch(const std::string& source, const std::string& text);

 private:
  void prv_migratePingSetting();
  void prv_dispatch(const std::string& source, std::string_view name,
                    const yul::json::parser::Node& value);
  bool prv_handle(const UiRequest& request);  // requests.cpp

  const Neighbours core_;

 public:
  const Options options;

  // Lists: nearly all that the user interface shows. Every type of list is read and changed with
  // the same six requests, three here and three there.
  const std::unique_ptr<ListReading> reading;
  const std::unique_ptr<ListEditing> editing;
  const std::unique_ptr<GlobalValues> globals;
  const std::unique_ptr<BlockedItems> blockedItems;
  const std::unique_ptr<ExchangeRequests> exchanges;

  const std::unique_ptr<RecentUpdates> recentUpdates;  // what contacts have changed
  const std::unique_ptr<ProfileRequests> profile;
  const std::unique_ptr<ContactRequests> contacts;
  const std::unique_ptr<AvatarRequests> avatars;
  const std::unique_ptr<InvitationRequests> invitations;
  const std::unique_ptr<SharingRequests> sharing;  // of files, stickers and positions
  const std::unique_ptr<AppRequests> apps;
  const std::unique_ptr<SetupRequests> setup;
  const std::unique_ptr<LookupRequests> lookups;
};

std::ostream& operator<<(std::ostream& out, const UiMessenger&);

}  // namespace kmx::core
