#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::io {
class TimerTask;
}
namespace yul::yul_im {
struct NotificationDataBlob;
}
namespace kmx::data {
class User;
struct Contact;
}  // namespace kmx::data

namespace kmx::core {

// The music that contacts are playing. It is shown until they say that it has stopped, or until the
// track must be over.
class NowPlaying : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;
  ~NowPlaying();

  // NowPlaying or NowNotPlaying. Answers whether that was news.
  bool receive(const yul::yul_im::NotificationDataBlob& message, data::Contact& from);

 private:
  void prv_sendSwiltOff(data::Contact& to);
  bool prv_show(data::User& user, const std::string& text);
  void prv_clearNowPlayingMessage(std::int64_t userId);

  std::map<std::int64_t, std::shared_ptr<yul::io::TimerTask>> timers_;  // by user id
};

}  // namespace kmx::core
