#pragma once

#include <map>
#include <set>

#include "channels/messenger/channel_messenger.h"
#include "runtime/io/clock.h"
#include "store/profile/states.h"

namespace kmx::channels {

// Makes the user's channels those that the service has for him, when that is due. There is no
// timer: it starts with the set-up, a window that is shown, a token, a policy.
class Resync : public yul::Concern<ChannelMessenger> {
 public:
  Resync(ChannelMessenger& owner, const ChannelMessenger::Neighbours& core);
  ~Resync();

  void resync(bool force);
  void resyncIfDue() { resync(false); }
  void onSetupStateChanged(kmx::data::SyncState::type state);

  bool requestOwnerProfile();  // and with it the user's own channels
  bool resyncChannel(const std::string& channelId);
  void retryLater();

  // The user has got or lost a channel: lists that are under way don't know it.
  void onMembershipChanged(const std::string& channelId);

 private:
  using Clock = yul::io::Clock;
  struct List;
  struct IgnoringCase {  // as the service writes ids
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
  };

  bool prv_isDue(bool hasChannels) const;
  void prv_onOwnerProfileResponse(const yul::http::Response& response, std::uint64_t asked);
  void prv_onOwnerGone(std::uint64_t asked);
  void prv_onServerChannelList(const std::string& entity, List list);
  void prv_takeChannel(List& list, const std::string& channelId, bool isFavourite,
                       std::optional<std::uint64_t> lastModifiedTime);
  void prv_removeOthers(const List& list);
  bool prv_changedSince(const std::string& channelId, std::uint64_t asked) const;
  void prv_onChannelResynced(const std::string& channelId, const yul::http::Response& response);

  Clock::time_point nextResyncTime_;
  std::set<std::string> pendingChannelResyncs_;  // each answer asks for the next
  // Changes of membership are counted, and a request remembers the count.
  std::uint64_t changeCount_ = 0;
  std::map<std::string, std::uint64_t, IgnoringCase> lastChanges_;
  yul::qaid::TokenManager::Token::Listener tokenListener_;
};

}  // namespace kmx::channels
