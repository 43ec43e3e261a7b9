/*
 * Holds back messages for conferences that the user isn't in yet, and hands them over later in the
 * order they came. Both ways in, keep and keepBehind, end in prv_add, which enforces the limits,
 * stores the packet and starts a timer with the first one of a conference. The packets leave
 * through take, called from outside or when the timer gives up. While take runs, isTaking_ stops
 * packets from being kept again.
 */
#include "messaging/conversations/chats/early_messages.h"

#include <algorithm>
#include <utility>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/envelope.h"
#include "ports/relay/message.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kmx::core {
namespace {

using data::WaitingPacket;

// Members have to hear soon that the user isn't in their conference any more.
constexpr std::chrono::seconds patience{60};

// The limits count over all conferences together, so a sender can't get more room by naming many
// of them.
constexpr std::size_t maxOfSender = 16, maxPackets = 64, maxBytes = 256 * 1024;

}  // namespace

bool EarlyMessages::keep(const EnvelopeIn& envelope, const std::string& conference) {
  return !owner_.conferences->hasLeft(conference) && prv_add(envelope, conference, maxOfSender);
}

// Only a sender with a packet already waiting there gets in, with twice the room: at 16 packets
// keep refuses his next one, while this takes him up to 32.
bool EarlyMessages::keepBehind(const EnvelopeIn& envelope, const std::string& conference) {
  const auto waiting = waiting_.find(conference);
  return waiting != waiting_.end() && envelope.packet &&
         std::ranges::count(waiting->second.packets, data::Pin(envelope.packet->from.address),
                            &WaitingPacket::from) &&
         prv_add(envelope, conference, 2 * maxOfSender);
}

bool EarlyMessages::prv_add(const EnvelopeIn& envelope, const std::string& conference,
                            std::size_t room) {
  // A packet that take is just handing over would otherwise go back into the queue.
  if (isTaking_ || !envelope.packet) return false;
  WaitingPacket packet{.from = data::Pin(envelope.packet->from.address),
                       .contentType = yul::hvx::content_type::yulIm,
                       .timestamp = envelope.timestamp,
                       .data = std::string(envelope.packet->data)};
  // The new packet counts in bytes from the start, but not in the two numbers, hence > for the one
  // and >= for the others.
  std::size_t ofSender = 0, all = 0, bytes = packet.data.size();
  for (const auto& entry : waiting_) {
    for (const auto& other : entry.second.packets) {
      ofSender += other.from == packet.from;
      ++all;
      bytes += other.data.size();
    }
  }
  // Storing comes last, so a packet over a limit never reaches the database.
  if (ofSender >= room || all >= maxPackets || bytes > maxBytes || !packet.store(core_.db)) {
    return false;
  }
  YUL_LOG(5) << owner_ << ": A message from " << packet.from
             << " waits for the invitation to conference externalId=" << conference;
  // Has to be asked before operator[] creates the entry. Later packets don't prolong the wait.
  const bool isFirst = !waiting_.contains(conference);
  waiting_[conference].packets.push_back(std::move(packet));
  if (isFirst) prv_awaitInvitation(conference);
  return true;
}

void EarlyMessages::prv_awaitInvitation(const std::string& conference) {
  // The lambda needs its own copy of the name, as it runs long after this call. Each time the 60
  // seconds end, mayInviteTo decides between another round and giving up.
  waiting_.at(conference).timer = core_.loop.schedule(
      [this, conference] {
        yul::guarded(owner_, [&] {
          core_.hvxMessenger.accountPins->mayInviteTo(conference) ? prv_awaitInvitation(conference)
                                                                  : take(conference);
        });
      },
      "Conference invitation", patience);
}

void EarlyMessages::take(const std::string& conference) {
  // The entry leaves the map before its packets are handled, so a nested take of the same
  // conference finds nothing and returns.
  auto waiting = waiting_.extract(conference);
  if (!waiting) return;
  waiting.mapped().timer->cancel();
  // A nested take puts back true, not false, so the outer one stays protected until its own end.
  const bool wasTaking = std::exchange(isTaking_, true);
  for (auto& packet : waiting.mapped().packets) core_.hvxMessenger.receiveWaiting(packet);
  isTaking_ = wasTaking;
}

}  // namespace kmx::core
