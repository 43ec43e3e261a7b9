#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "ports/relay/message.h"
#include "ports/relay/temporary_errors.h"
#include "ports/relay/unreported.h"
#include "protocol/packet.h"

namespace yul::hvx {

// What the relay couldn't take, and what may go again with the requests that are due, while this
// process runs.
template <class Value>
class Untaken {
 public:
  struct Message {
    std::vector<yul_im::RecipientAddress> to;
    Value value;
  };

  void add(std::uint32_t messageId, Message message) {
    unreported_.add(messageId, std::move(message));
  }

  // A report without destinations is about all of them.
  void onDeliveryInfo(const DeliveryInfo& info) {
    auto message = unreported_.take(info.id);
    if (!message || info.status != DeliveryInfo::Status::Error || !isTemporary(info.error)) return;
    std::erase_if(message->to, [&](const yul_im::RecipientAddress& address) {
      return !info.destinations.empty() && !std::ranges::count(info.destinations, address.pin);
    });
    if (!message->to.empty()) messages_.push_back(std::move(*message));
  }

  std::vector<Message> take() { return std::exchange(messages_, {}); }

 private:
  Unreported<Message> unreported_;
  std::vector<Message> messages_;
};

}  // namespace yul::hvx
