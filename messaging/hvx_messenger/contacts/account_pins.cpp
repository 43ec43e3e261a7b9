#include "messaging/hvx_messenger/contacts/account_pins.h"

#include <algorithm>
#include <utility>

#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "ports/relay/message.h"
#include "ports/relay/not_delivered.h"
#include "ports/relay/transport.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/account/device_switch.h"
#include "protocol/account/platform_control.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/packet.h"
#include "runtime/db/errors.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "store/people/account_move.h"
#include "store/people/collateral_changes.h"
#include "store/profile/profile.h"
#include "store/record.h"
#include "ui_service/users/user_manager.h"

namespace kmx::core {
namespace {

using data::Pin;

constexpr std::size_t maxQuestions = 32;
constexpr std::size_t maxPackets = 64, maxBytes = 256 * 1024;  // of one question
// Ten minutes in all: texts of a contact whom nobody vouches for are lost.
constexpr unsigned maxAttempts = 15;
constexpr unsigned firstSteady = 6;  // from here on, the pauses are as long as they get

std::chrono::seconds pauseAfter(unsigned attempt) {
  return std::chrono::seconds(std::min(1 << std::min(attempt, firstSteady), 60));
}

std::vector<std::pair<std::int64_t, Pin>> accountsIn(const HvxMessenger& owner,
                                                     const yul::json::parser::Array& pins) {
  std::vector<std::pair<std::int64_t, Pin>> accounts;
  for (const auto& element : pins) {
    try {
      const auto account = element.asObject();
      accounts.emplace_back(account.get("regId").asInt64(), account.get("pin").as<Pin>());
    } catch (const yul::json::parser::exception& error) {
      YUL_LOG(4) << owner << ": Unable to parse regId/pin from " << element << ": " << error.what()
                 << "; ignoring";
    }
  }
  return accounts;
}

bool isInvitation(std::string_view packet, const std::string& conference) try {
  using namespace yul::yul_im;
  const Deserializer content(packet);
  const auto* pos = content.begin;
  return pos < content.end && *pos == Message::ConfInvite &&
         ConfInvite(pos, content.end).convId == conference;
} catch (const yul::yul_im::invalid_message&) {
  return false;
}

}  // namespace

bool AccountPins::Question::isAskedBy(const Pin& pin) const {
  return std::ranges::find(packets, pin, &data::WaitingPacket::from) != packets.end();
}

bool AccountPins::postpone(std::optional<std::int64_t> registrationId, const char* contentType,
                           const yul::hvx::MessageIn& packet) {
  if (isHandling_) return false;
  const Pin from(packet.from.address);
  auto question = std::ranges::find_if(
      questions_, [&](const auto& entry) { return entry.second.isAskedBy(from); });
  if (question == questions_.end()) {
    if (!registrationId || !prv_isElsewhere(*registrationId, from)) return false;
    question = questions_.find(*registrationId);
  }
  const bool isNew = question == questions_.end();
  const bool isFull =
      isNew ? questions_.size() >= maxQuestions : question->second.packets.size() >= maxPackets;
  if (isFull || packet.data.size() + (isNew ? 0 : question->second.bytes) > maxBytes) {
    // Taken for a stranger's, a text would be lost, though its sender sees it delivered.
    throw hvx::not_delivered("Too much waits until its sender is known");
  }
  data::WaitingPacket waiting{
      .registrationId = isNew ? *registrationId : question->first,
      .from = from,
      .contentType = contentType,
      .timestamp = packet.timestamp ? packet.timestamp : static_cast<std::uint32_t>(data::now()),
      .data = std::string(packet.data)};
  // The relay wants its answer at once, and then forgets the packet.
  if (!waiting.store(core_.db)) {
    throw hvx::not_delivered("It can't be stored until its sender is known");
  }
  prv_add(std::move(waiting));
  if (isNew) prv_ask(*registrationId);
  return true;
}

void AccountPins::prv_add(data::WaitingPacket packet) {
  auto& question = questions_[packet.registrationId];
  question.bytes += packet.data.size();
  question.packets.push_back(std::move(packet));
}

void AccountPins::resume() {
  std::vector<data::WaitingPacket> packets;
  data::WaitingPacket::loadAll(core_.db, packets);
  for (auto& packet : packets) {
    if (!packet.registrationId) continue;  // of EarlyMessages
    packet.isOld = true;
    prv_add(std::move(packet));
  }
  for (const auto& entry : questions_) prv_awaitAnswer(entry.first);  // there is no token yet
}

bool AccountPins::mayInviteTo(const std::string& conference) const {
  if (!core_.transport.isConnected()) return true;
  return std::ranges::any_of(questions_, [&](const auto& entry) {
    return std::ranges::any_of(entry.second.packets, [&](const data::WaitingPacket& packet) {
      return packet.contentType == yul::hvx::content_type::yulIm &&
             isInvitation(packet.data, conference);
    });
  });
}

bool AccountPins::prv_isElsewhere(std::int64_t registrationId, const Pin& pin) const {
  if (registrationId == core_.profile->registrationId || pin == core_.profile.pin() ||
      !core_.profile.isContactListSetUp()) {
    return false;
  }
  bool isElsewhere = false;
  data::succeeds([&] { isElsewhere = data::User::isElsewhere(core_.db, registrationId, pin); });
  return isElsewhere;
}

void AccountPins::prv_ask(std::int64_t registrationId) {
  auto& question = questions_.at(registrationId);
  const auto& asker = question.packets.front().from;
  YUL_LOG(5) << owner_ << ": Asking whether regId=" << registrationId << " is on " << asker;
  if (!question.isUnderWay) {
    question.isUnderWay = core_.bus.requestPin(
        {registrationId}, [this, registrationId, asker](const auto* pins, auto) {
          prv_onAnswer(registrationId, asker, pins);
        });
  }
  prv_awaitAnswer(registrationId);
}

void AccountPins::prv_awaitAnswer(std::int64_t registrationId) {
  auto& question = questions_.at(registrationId);
  question.timer = core_.loop.schedule(
      [this, registrationId] { yul::guarded(owner_, [&] { prv_onTimer(registrationId); }); },
      "Account PIN", pauseAfter(question.attempts++));
}

// Nobody stays silent whom the phone can't ask.
void AccountPins::prv_onTimer(std::int64_t registrationId) {
  auto& question = questions_.at(registrationId);
  if (!core_.transport.isConnected() || !core_.profile.isContactListSetUp()) {
    question.attempts = std::min(question.attempts, firstSteady);
  }
  if (question.attempts == maxAttempts || prv_isSettled(question)) {
    return prv_handle(registrationId);
  }
  prv_ask(registrationId);
}

bool AccountPins::prv_isSettled(const Question& question) const {
  if (!core_.profile.isContactListSetUp()) return false;  // then nothing from a peer is taken
  return std::ranges::any_of(question.packets, [this](const data::WaitingPacket& packet) {
    return !prv_isElsewhere(packet.registrationId, packet.from);
  });
}

void AccountPins::handleKnown() {
  for (;;) {
    const auto question = std::ranges::find_if(
        questions_, [this](const auto& entry) { return prv_isSettled(entry.second); });
    if (question == questions_.end()) return;
    prv_handle(question->first);
  }
}

// Only somebody who waits is moved: the service may lag behind the contact list.
void AccountPins::prv_onAnswer(std::int64_t registrationId, const Pin& asker,
                               const yul::json::parser::Array* pins) {
  const auto question = questions_.find(registrationId);
  const bool isOpen = question != questions_.end();
  if (isOpen) question->second.isUnderWay = false;
  if (!pins || !core_.profile.isContactListSetUp()) return;  // the timer sees to it
  const auto errors = yul::db::diskFullErrors();
  for (const auto& [id, pin] : accountsIn(owner_, *pins)) {
    const bool isWanted = pin == asker || (isOpen && question->second.isAskedBy(pin));
    if (id == registrationId && isWanted) prv_move(id, pin);
  }
  if (isOpen && yul::db::diskFullErrors() == errors) prv_handle(registrationId);
}

void AccountPins::prv_handle(std::int64_t registrationId) {
  auto question = questions_.extract(registrationId);
  if (question.mapped().timer) question.mapped().timer->cancel();
  const bool wasHandling = std::exchange(isHandling_, true);
  for (auto& packet : question.mapped().packets) owner_.receiveWaiting(packet);
  isHandling_ = wasHandling;
}

void AccountPins::update(const yul::json::parser::Array& pins) {
  for (const auto& [id, pin] : accountsIn(owner_, pins)) prv_move(id, pin);
}

// A contact on a new device has to hear that we know it.
void AccountPins::prv_move(std::int64_t registrationId, const Pin& pin) try {
  using yul::yul_im::PlatformNotification;
  auto user = data::moveAccount(core_.db, registrationId, pin);
  if (!user.changes) return;
  if (user.isContact()) {
    const auto& profile = core_.profile;
    core_.sender.send(
        yul::yul_im::DeviceSwitchConfirm(profile.pin().text(), profile->registrationId),
        user.address());
    owner_.profileBroadcast->sendProfileApps(
        user.address(), PlatformNotification::PlatformState::RequestPluginState);
  }
  core_.users.process(user);
  if (!user.collateral().removedBlockedItems.empty()) core_.users.markBlockUserRequestNeeded();
  owner_.contactList->processContactListRequests();
} catch (const yul::db::db_error& error) {
  YUL_LOG(dynamic_cast<const data::not_found*>(&error) ? 6 : 4)
      << owner_ << ": Unable to update pin=" << pin << " for user with regId=" << registrationId
      << ": " << error.what();
}

}  // namespace kmx::core
