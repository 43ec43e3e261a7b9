#pragma once

#include <chrono>
#include <functional>
#include <iosfwd>
#include <memory>

#include "runtime/concern.h"

namespace yul::io {
class AsyncLoop;
}
namespace kmx::channels {
class ChannelMessenger;
}
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::marlow {
class Ads;
}
namespace kmx::metrics {
class Counter;
class Emitter;
}  // namespace kmx::metrics
namespace kmx::stats {
class Stats;
}
namespace kmx::system {
class Notifier;
}

namespace kmx::core {

class BusClient;
class FileTransferManager;
class HvxMessenger;
class ProtectionManager;
class UserManager;
class VirtualGoodsManager;

class ChatDetails;
class Conferences;
class EarlyMessages;
class EphemeralMessages;
class MessageExpiry;
class MessageRecall;
class MessageRemoval;
class MessageResending;
class Participants;
class PrivateChats;
class Publisher;
class Receipts;
class Receiving;
class Sending;
class SharedAds;
class Typing;

// Chats: with one user, private ones, conferences. Requests of the user interface come here as
// ui_messenger.h says, messages as hvx_messenger.h says.
class ConversationManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const data::Profile& profile;
    const data::IdGenerator& ids;
    stats::Stats& stats;
    metrics::Emitter& emitter;
    const metrics::Counter& counter;
    system::Notifier& notifier;
    kmxds::MessageSender& ui;
    hvx::YulImSender& sender;
    HvxMessenger& hvxMessenger;
    UserManager& users;
    BusClient& bus;
    channels::ChannelMessenger& channels;
    FileTransferManager& transfers;
    ProtectionManager& protection;
    VirtualGoodsManager& goods;
    marlow::Ads& ads;
  };
  struct Options {
    std::chrono::milliseconds typingExpiry;
    std::uint32_t maxBroadcastContacts;  // addresses in one message
    bool isProtectionRequired = false;   // then nothing is sent while the user can't protect it
    std::chrono::milliseconds privateRequestTimeoutPeer{30000};
    std::chrono::milliseconds privateRequestTimeoutOwner{45000};
    std::chrono::milliseconds privateInactivityTimeout{60000};
    std::function<void()> foregroundRequest = {};  // shows the application, where a platform can
  };

  ConversationManager(Neighbours neighbours, Options options);
  ~ConversationManager();
  ConversationManager(const ConversationManager&) = delete;
  ConversationManager& operator=(const ConversationManager&) = delete;

 private:
  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<Publisher> publisher;        // shows chats and messages to the user
  const std::unique_ptr<Participants> participants;  // lists of them, as messages carry them

  const std::unique_ptr<Sending> sending;
  const std::unique_ptr<MessageResending> resending;
  const std::unique_ptr<Receiving> receiving;
  const std::unique_ptr<Receipts> receipts;  // delivered, read
  const std::unique_ptr<Typing> typing;

  const std::unique_ptr<Conferences> conferences;
  const std::unique_ptr<EarlyMessages> early;        // before the invitation to their conference
  const std::unique_ptr<PrivateChats> privateChats;  // and the start of ordinary ones
  const std::unique_ptr<ChatDetails> details;        // muting, PINs, calls

  const std::unique_ptr<MessageRemoval> removal;  // of messages and whole chats
  const std::unique_ptr<MessageExpiry> expiry;
  const std::unique_ptr<MessageRecall> recall;
  const std::unique_ptr<EphemeralMessages> ephemeral;
  const std::unique_ptr<SharedAds> sharedAds;
};

std::ostream& operator<<(std::ostream& out, const ConversationManager&);

}  // namespace kmx::core
