#include "channels/messenger/account/availability.h"
#include "channels/messenger/chats/channel_chats.h"
#include "host/main/main.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/removal/message_expiry.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "ports/device/init_error.h"
#include "ports/device/service.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "store/messages/conversations/conversation_search.h"
#include "store/people/user.h"

// What the core does of itself: its last steps before the loop runs, and what it passes on.
namespace kmx::marlow {

// Every member exists by now.
void Main::prv_startUp(Service& service) {
  using Type = search::SearchConversationType;
  const auto inChats = [this](auto function) {
    return [this, function](const std::string& text, std::uint32_t limit, const auto& consumer) {
      function(store_.db, text, limit, consumer);
    };
  };
  const auto inGroups = [this](auto function) {
    return [this, function](const std::string& text, std::uint32_t limit, const auto& consumer) {
      (groups_.*function)(text, limit, consumer);
    };
  };
  searches_ = {{Type::DisplayName, inChats(data::searchDisplayName)},
               {Type::Subject, inChats(data::searchSubject)},
               {Type::Message, inChats(data::searchMessage)},
               {Type::GroupName, inGroups(&Groups::searchGroupNames)},
               {Type::GroupConversationName, inGroups(&Groups::searchConversationNames)},
               {Type::GroupMessage, inGroups(&Groups::searchMessages)}};

  service.notifyReady();
  store_.db.setChannelFields([this](auto channelId, auto conversationId, auto& element) {
    return channels_.chats->isChatEnabled(channelId, conversationId, element);
  });
  conversations_.resending->resendPendingMessages();
  invitations_.resendPendingInvitations();
  hvxMessenger_.resumeWaiting();

  const auto& profile = store_.profile;
  if (profile.setupState() == data::SyncState::Success) {
    YUL_LOG(4) << *this << ": KMX setup complete";
    if (!transport_.setUserInfo()) throw core::init_error("Failed to set Transport user info");
  } else {
    YUL_LOG(4) << *this << ": KMX setup not complete";
  }
  if (profile->isBlocked) {
    YUL_LOG(1) << *this << ": Blocked by KMX Server request; all outbound traffic will fail";
  }

  data::User::removeAllUnreferenced(store_.db);
  prv_publishProfile();
  channels_.availability->onPolicyChanged();
  conversations_.privateChats->resumePrivateChat();
  YUL_LOG(5) << *this << ": Constructed";
}

// Whoever keeps something of the profile reads it again, once the present callback has ended.
void Main::prv_publishProfile() {
  YUL_LOG(7) << *this << ": Scheduling publish profile changes to groups and ads";
  const auto publish = [this](const char* name, auto call) {
    loop_.schedule([this, call] { yul::guarded(*this, call); }, name, {});
  };
  publish("groups profile publish", [this] { groups_.publishProfile(store_.profile, avatars_); });
  publish("ads profile publish", [this] { ads_.onProfileChanged(store_.profile); });
  publish("channels profile publish", [this] { channels_.availability->onDeviceInfoChanged(); });
  publish("age manager profile publish", [this] { age_.evaluateChannelsState(); });
}

// What the other engines have of an account goes with it.
void Main::prv_eraseOthers() {
  yul::guarded(*this, [this] { groups_.eraseData(); });
  yul::guarded(*this, [this] { ads_.eraseData(); });
}

void Main::prv_onPlatformMessage(PlatformPublisher::Message& message) {
  if (std::string_view(message.type()) == "internal") {
    YUL_LOG(7) << *this << ": Received " << message;
    internal_.receive(std::string(message.data()), message.from());
  } else {
    YUL_LOG(4) << *this << ": Ignoring " << message << " of unknown type";
  }
}

yul::qaid::TokenManager::Fetchers Main::prv_tokenFetchers() {
  const auto from = [this](auto request) {
    return [this, request](yul::qaid::TokenCallback callback, bool) {
      return (identity_.*request)(std::move(callback));
    };
  };
  return {.kmx = from(&QaidClient::requestKmxToken),
          .channels = from(&QaidClient::requestChannelsToken),
          .tag = from(&QaidClient::requestTagToken),
          .ad = from(&QaidClient::requestAdToken)};
}

// Who takes what comes over the relay, by content type.
Transport::Consumers Main::prv_consumers() {
  using yul::hvx::DeliveryInfo;
  using yul::hvx::DeliveryResult;
  using yul::hvx::MessageIn;
  return {
      .yulIm = {.receive =
                    [this](const MessageIn& message) {
                      return hvxMessenger_.receiveRelayMessage(message);
                    },
                .report =
                    [this](const DeliveryInfo& info) { hvxMessenger_.onYulImDeliveryInfo(info); }},
      .cmime = {.receive = [this](const MessageIn& message) { return cmime_.receive(message); },
                .report =
                    [this](const DeliveryInfo& info) {
                      invitations_.onDeliveryInfo(info);
                      hvxMessenger_.onCmimeDeliveryInfo(info);
                    }},
      .keyNego = {.receive =
                      [this](const MessageIn& message) {
                        hvxMessenger_.keyNegotiation->receiveKeyNego(message);
                        return DeliveryResult::Delivered;
                      },
                  .report =
                      [this](const DeliveryInfo& info) {
                        hvxMessenger_.keyNegotiation->onKeyNegoDeliveryInfo(info);
                      }},
      .kgxk = {.receive = [this](const MessageIn& message) { return groups_.receiveKgxk(message); },
               .report = [this](const DeliveryInfo& info) { groups_.onKgxkDeliveryInfo(info); }},
      .kgxd = {.receive = [this](const MessageIn& message) { return groups_.receiveKgxd(message); },
               .report = [this](const DeliveryInfo& info) { groups_.onKgxdDeliveryInfo(info); }},
      .isPush = push::PushMessenger::isPushContentType,
      .push = [this](const std::string& id, const std::string& text) { push_.receive(id, text); },
      .doServerRequests = [this] { hvxMessenger_.setup->doServerRequests(); },
      .connectivity = [this](bool connected) { groups_.onTransportConnected(connected); },
      .timeJumped =
          [this] {
            conversations_.expiry->scheduleMessageExpiry();
            groups_.onTimeJumped();
          }};
}

}  // namespace kmx::marlow
