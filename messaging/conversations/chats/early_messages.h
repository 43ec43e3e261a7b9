#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "store/people/waiting_packet.h"

namespace yul::io {
class TimerTask;
}

namespace kmx::core {

struct EnvelopeIn;

// The relay keeps no order among senders: what a member writes can come before the invitation to
// his conference. It is stored then, and taken as soon as the user is in. When no invitation comes,
// it is answered like what is written in a conference that he has left.
class EarlyMessages : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // Whether the packet waits for an invitation to this unknown conference. Else it has to be
  // answered now.
  bool keep(const EnvelopeIn& envelope, const std::string& conference);
  // Whether it waits behind what its sender has written there.
  bool keepBehind(const EnvelopeIn& envelope, const std::string& conference);
  void take(const std::string& conference);
  bool isTaking() const { return isTaking_; }

 private:
  struct Waiting {
    std::vector<data::WaitingPacket> packets;
    std::shared_ptr<yul::io::TimerTask> timer;
  };

  bool prv_add(const EnvelopeIn& envelope, const std::string& conference, std::size_t room);
  void prv_awaitInvitation(const std::string& conference);

  std::map<std::string, Waiting> waiting_;  // by conference
  bool isTaking_ = false;
};

}  // namespace kmx::core
