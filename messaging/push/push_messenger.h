#pragma once

#include <memory>
#include <string>

namespace kmx::channels {
class ChannelMessenger;
}
namespace kmx::core {
class IntersectMessenger;
class SystemMessageReceiver;
class UserManager;
}  // namespace kmx::core
namespace kmx::marlow {
class Ads;
}

namespace kmx::push {

// Hands the documents that servers push to those who wait for them. Which one that is, the document
// says; the relay's content type only says that it is a push.
class PushMessenger {
 public:
  struct Neighbours {
    channels::ChannelMessenger& channels;
    core::SystemMessageReceiver& systemMessages;
    core::UserManager& users;  // the lists of blocked users
    marlow::Ads& ads;
    const std::unique_ptr<core::IntersectMessenger>& policies;  // null where there are none
  };

  explicit PushMessenger(Neighbours neighbours);

  static bool isPushContentType(const std::string& contentType);
  void receive(const std::string& id, const std::string& text);  // never throws

 private:
  const Neighbours core_;
};

}  // namespace kmx::push
