#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/concern.h"
#include "runtime/os/permissions.h"
#include "services/identity/token_manager.h"
#include "transfer/directory_whitelist.h"
#include "ui_service/ui_messenger/ui_request.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::http {
class Multi;
struct Response;
}  // namespace yul::http
namespace yul::json::parser {
class Array;
class Object;
}  // namespace yul::json::parser
namespace kmx::core {
class BusClient;
class ConversationManager;
class UserManager;
}  // namespace kmx::core
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::kmxds {
class MessageSender;
struct SendArgs;
}  // namespace kmx::kmxds
namespace kmx::marlow {
class Ads;
}

namespace kmx::channels {

class AgeManager;
class ChannelsClient;
class LocationReporter;

class Availability;
class ChannelChats;
class ChannelConversations;
class ChannelDetails;
class ChannelEditing;
class ChannelGlobals;
class ChannelImages;
class ChannelInvitations;
class ChannelLists;
class ChannelNotifications;
class ChannelPublisher;
class ChannelRemoval;
class ChannelSearch;
class Comments;
class FeaturedChannels;
class ImageUploads;
class Moderation;
class PostEditing;
class PostImages;
class PostMarks;
class Posts;
class Preferences;
class Pushes;
class Recommendations;
class Restrictions;
class Resync;
class ServiceReader;
class Subscriptions;

// Channels: public feeds with posts, comments and chats. Talks with the channels service, keeps
// what it learns in the channel records, and shows it. The user interface's requests stand in one
// table, requests.cpp, and are carried out as ui_messenger.h says. Unless it is a number, a
// "channelId" is the service's external id; a "postId" or "commentId" is a sequence
// (channels/store/sequence.h) unless its name says otherwise.
class ChannelMessenger {
 public:
  struct Neighbours {
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    kmx::data::Profile& profile;
    yul::http::Multi& http;
    ChannelsClient& client;
    yul::qaid::TokenManager::Token* tagToken;  // null where there is none
    kmx::kmxds::MessageSender& ui;
    hvx::YulImSender& sender;
    const kmx::data::IdGenerator& ids;
    core::ConversationManager& conversations;
    core::UserManager& users;
    core::BusClient& bus;
    AgeManager& age;
    LocationReporter& location;  // knows where the user is
    marlow::Ads& ads;            // some lead to channels
    // Hears the URI of each record of a channel that is gone, once that is stored. May be empty.
    std::function<void(const std::string& uri)> onChannelRemoved;
  };
  struct Options {
    std::string tagUrlPrefix;
    std::string tagPassword;  // of this application, at the tag service
    std::chrono::milliseconds responseTimeout;
    std::uint32_t maxResponseSize;  // bytes
    bool verifyCertificate;
    core::DirectoryWhitelist imageDirectories;  // of files that the user interface may name
    std::string legacyDataDirectory = {};       // where an earlier version kept the images
    yul::os::Permissions filePermissions;
    std::uint32_t maxImageSize;
    std::uint32_t maxCachedPosts;
    std::uint32_t maxRecentChannelPosts;
    std::uint32_t maxChannelRecommendations;
    std::chrono::milliseconds minRecommendedChannelsCacheTime;
    std::uint32_t maxSearchChannelResults;
    std::uint32_t maxSearchChannelSubscriberResults;
    std::uint32_t maxChannelNotificationsPerType;
    std::chrono::milliseconds featuredMinCacheTime;
    std::chrono::milliseconds featuredMaxClientWaitTime;
    std::chrono::milliseconds statsMinCacheTime;
    std::uint32_t featuredMaxCachedSize;
    std::vector<std::string> notAllowedCountries;
    bool disableSuperChat;
    std::uint32_t maxCachedConversations;
    std::uint32_t tagMaxRequestItems;
    std::chrono::milliseconds imageTimeout = std::chrono::minutes(15);  // of a transfer
    std::chrono::milliseconds resyncRetryDelay = std::chrono::minutes(5);
    std::chrono::milliseconds resyncInterval = std::chrono::hours(24);
    std::chrono::milliseconds resyncIntervalWithoutChannels = std::chrono::hours(5 * 24);
  };

  ChannelMessenger(Neighbours neighbours, Options options);
  ~ChannelMessenger();
  ChannelMessenger(const ChannelMessenger&) = delete;
  ChannelMessenger& operator=(const ChannelMessenger&) = delete;

  // False for a request that isn't about channels.
  bool handleUiMessage(const core::UiRequest& request);

 private:
  const Neighbours core_;

 public:
  const Options options;

  // account/
  const std::unique_ptr<Availability> availability;  // whether this user may have channels
  const std::unique_ptr<Resync> resync;              // with the service
  const std::unique_ptr<ChannelGlobals> globals;     // and the user as an owner of channels

  // service/: what it sends.
  const std::unique_ptr<Pushes> pushes;
  const std::unique_ptr<ServiceReader> reader;

  // directory/: channels as they are found and shown.
  const std::unique_ptr<ChannelLists> lists;
  const std::unique_ptr<ChannelPublisher> publisher;
  const std::unique_ptr<ChannelDetails> details;
  const std::unique_ptr<FeaturedChannels> featured;
  const std::unique_ptr<Recommendations> recommendations;
  const std::unique_ptr<ChannelSearch> search;

  // membership/: the channels that the user reads.
  const std::unique_ptr<Subscriptions> subscriptions;
  const std::unique_ptr<Preferences> preferences;
  const std::unique_ptr<Restrictions> restrictions;  // by country and age
  const std::unique_ptr<ChannelRemoval> removal;     // also when the service says that one is gone

  // owned/: his own.
  const std::unique_ptr<ChannelEditing> editing;
  const std::unique_ptr<PostEditing> postEditing;

  // images/
  const std::unique_ptr<ChannelImages> images;
  const std::unique_ptr<PostImages> postImages;
  const std::unique_ptr<ImageUploads> uploads;

  // posts/
  const std::unique_ptr<Posts> posts;
  const std::unique_ptr<PostMarks> marks;  // read, hyped, counted

  // comments/
  const std::unique_ptr<Comments> comments;
  const std::unique_ptr<ChannelConversations> conversations;  // threads below a post
  const std::unique_ptr<ChannelNotifications> notifications;
  const std::unique_ptr<Moderation> moderation;

  // chats/: what goes over the relay.
  const std::unique_ptr<ChannelChats> chats;  // with a channel's owner
  const std::unique_ptr<ChannelInvitations> invitations;
};

}  // namespace kmx::channels
