/*
 * Holds back a device's packets until it is known whether the account they name is on that device.
 * postpone opens a question for the PIN and stores what must wait, while a timer repeats the
 * request to the profile service. An answer, the contact list or the last timeout ends the
 * question through prv_handle, which returns the packets to the messenger in their order. prv_move
 * accepts an account, prv_deny takes back an id. They share questions_, where the PIN must have an
 * entry before prv_ask, prv_awaitAnswer, prv_onTimer, prv_isSettled or prv_handle is called.
 */
#include "messaging/hvx_messenger/contacts/account_pins.h"

#include <algorithm>
#include <utility>

#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/users/user_manager.h"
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
#include "store/people/collateral_changes.h"
#include "store/profile/profile.h"
#include "store/record.h"

namespace kmx::core {
namespace {

using data::Claim;
using data::Pin;

constexpr std::size_t maxQuestions = 32;  // for which nothing waits, and as many others
constexpr std::size_t maxPackets = 64, maxBytes = 256 * 1024;  // of one question
// Ten minutes in all: texts of a contact whom nobody vouches for are lost.
constexpr unsigned maxAttempts = 15;
constexpr unsigned firstSteady = 6;  // from here on, the pauses are as long as they get

// Doubles from one second: 1, 2, 4, 8, 16, 32, then 64 cut to 60. The inner limit also keeps the
// shift small however high the count gets. Fifteen pauses make 63 + 9 * 60 = 603 seconds.
std::chrono::seconds pauseAfter(unsigned attempt) {
  return std::chrono::seconds(std::min(1 << std::min(attempt, firstSteady), 60));
}

// An element that can't be parsed is logged and left out, so one bad entry doesn't cost the others
// of the same answer.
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

// The first byte tells the type, so an empty packet is ruled out before it is read. A malformed
// invitation throws while it is parsed and counts as none.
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

bool AccountPins::postpone(std::optional<std::int64_t> registrationId, const char* contentType,
                           const yul::hvx::MessageIn& packet) {
  if (!core_.profile.isContactListSetUp()) return false;  // nobody is heard
  const Pin from(packet.from.address);
  // For packets that go on without an answer. A blocked user's id is still refused here, though
  // the PIN it comes from is another.
  const auto passUnconfirmed = [&] {
    if (registrationId && data::isOfBlocked(core_.db, *registrationId, from)) {
      throw hvx::not_delivered("It comes from a blocked user");
    }
    return false;
  };
  // prv_handle is giving out what has waited. A packet that gets here meanwhile must not be queued
  // again.
  if (isHandling_) return passUnconfirmed();
  const auto known = questions_.find(from);
  // Once packets of this PIN wait, a later one joins them without a look at its own claim, even if
  // it names no id; otherwise it would overtake them.
  if (known == questions_.end() || known->second.packets.empty()) {
    const auto claim =
        registrationId ? data::examineClaim(core_.db, *registrationId, from) : Claim::Settled;
    if (claim == Claim::Settled) return false;
    if (known == questions_.end()) {
      const bool isNew = claim == Claim::New;
      // New claims stop at 32 questions, the others at 64, so newcomers can't use up the places of
      // those whose packets have to wait. At its limit a new claim goes on unconfirmed, while
      // another is refused.
      const bool isFull = questions_.size() >= (isNew ? 1 : 2) * maxQuestions;
      if ((isNew && isFull) || !asked_.take(from.text())) return passUnconfirmed();
      if (isFull) throw hvx::not_delivered("Too many wait until they are known");
      // There is an id here: without one the claim was Settled and we have returned.
      ask(*registrationId, from);
    }
    // Nobody is known under another id, so the packet is handled at once and the question stays
    // open with no packets. That is why the check above looks at the packets too.
    if (claim == Claim::New) return false;
  }
  auto& question = questions_.at(from);
  std::size_t bytes = packet.data.size();
  for (const auto& other : question.packets) bytes += other.data.size();
  if (question.packets.size() == maxPackets || bytes > maxBytes) {
    // Taken for a stranger's, a text would be lost, though its sender sees it delivered.
    throw hvx::not_delivered("Too much waits until its sender is known");
  }
  // Stored under the id that is being asked about, whatever this packet names, because resume
  // rebuilds the question from it.
  data::WaitingPacket waiting{
      .registrationId = question.registrationId,
      .from = from,
      .contentType = contentType,
      .timestamp = packet.timestamp ? packet.timestamp : static_cast<std::uint32_t>(data::now()),
      .data = std::string(packet.data)};
  // The relay wants its answer at once, and then forgets the packet.
  if (!waiting.store(core_.db)) {
    throw hvx::not_delivered("It can't be stored until its sender is known");
  }
  question.packets.push_back(std::move(waiting));
  return true;
}

// The first packet of a PIN opens its question and the later ones join it. No request is sent yet:
// the first timer fires after a second, and prv_onTimer asks then.
void AccountPins::resume(std::span<data::WaitingPacket> packets) {
  for (auto& packet : packets) {
    const auto question = questions_.try_emplace(packet.from, Question{*packet.registrationId});
    question.first->second.packets.push_back(std::move(packet));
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

void AccountPins::ask(std::int64_t registrationId, const Pin& pin) {
  const auto known = questions_.find(pin);
  if (known != questions_.end() && known->second.registrationId != registrationId) {
    // The old question's packets are given out before the new one is opened, since a PIN has one
    // question at a time.
    prv_handle(pin, {});  // what it has named before doesn't matter any more
  }
  // If the same id is already being asked about, nothing happens: that question keeps its timer
  // and its count.
  if (questions_.try_emplace(pin, Question{registrationId}).second) prv_ask(pin);
}

void AccountPins::prv_ask(const Pin& pin) {
  auto& question = questions_.at(pin);
  const auto id = question.registrationId;
  YUL_LOG(5) << owner_ << ": Asking whether regId=" << id << " is on " << pin;
  // One request at a time. If it couldn't be started, the flag stays false and the next timer
  // tries again. The callback holds copies of the id and the PIN, by which prv_onAnswer recognizes
  // an answer that comes too late.
  if (!question.isUnderWay) {
    question.isUnderWay = core_.bus.requestPin(
        {id}, [this, id, pin](const auto* pins, auto) { prv_onAnswer(id, pin, pins); });
  }
  prv_awaitAnswer(pin);
}

void AccountPins::prv_awaitAnswer(const Pin& pin) {
  auto& question = questions_.at(pin);
  question.timer =
      core_.loop.schedule([this, pin] { yul::guarded(owner_, [&] { prv_onTimer(pin); }); },
                          "Account PIN", pauseAfter(question.attempts++));
}

// Nobody stays silent whom the phone can't ask. After a silence, whoever has named a new id is
// believed: it makes nobody another.
void AccountPins::prv_onTimer(Pin pin) {
  // The PIN is passed by value because prv_ask replaces the question's timer, and the lambda of
  // the old one holds the PIN we were called with.
  auto& question = questions_.at(pin);
  if (!core_.transport.isConnected() || !core_.profile.isContactListSetUp()) {
    // Time offline must not use up the fifteen attempts, so the count is held at the first of the
    // long pauses.
    question.attempts = std::min(question.attempts, firstSteady);
  } else if (question.attempts == maxAttempts || prv_isSettled(pin)) {
    const auto id = question.registrationId;
    const bool isNewcomer = data::examineClaim(core_.db, id, pin) == Claim::Second;
    return prv_handle(pin, isNewcomer ? prv_move(id, pin) : std::nullopt);
  }
  prv_ask(pin);
}

// A question for which nothing waits isn't settled in this sense; it stays until its answer or its
// last timeout.
bool AccountPins::prv_isSettled(const Pin& pin) const {
  const auto& question = questions_.at(pin);
  return !question.packets.empty() &&
         data::examineClaim(core_.db, question.registrationId, pin) == Claim::Settled;
}

void AccountPins::handleKnown() {
  for (;;) {
    // Searches from the start each time, since prv_handle takes the entry out of the map and the
    // packets it gives out may change others.
    const auto question = std::ranges::find_if(
        questions_, [this](const auto& entry) { return prv_isSettled(entry.first); });
    if (question == questions_.end()) return;
    prv_handle(Pin(question->first), {});
  }
}

void AccountPins::prv_onAnswer(std::int64_t registrationId, const Pin& pin,
                               const yul::json::parser::Array* pins) {
  const auto question = questions_.find(pin);
  // The question may have ended, or been replaced by one about another id, while the request was
  // under way.
  if (question == questions_.end() || question->second.registrationId != registrationId) return;
  question->second.isUnderWay = false;
  if (!pins || !core_.profile.isContactListSetUp()) return;  // the timer sees to it
  // prv_move and prv_deny don't pass database errors on, so the count of disk-full errors is
  // compared before and after. If it has grown, the question and its packets stay, and the timer
  // asks again.
  const auto errors = yul::db::diskFullErrors();
  const auto accounts = accountsIn(owner_, *pins);
  std::optional<data::User> user;
  // Id and PIN must stand in the same entry. If the service names another PIN for the id, or
  // nothing at all, that is a no.
  if (std::ranges::find(accounts, std::pair(registrationId, pin)) != accounts.end()) {
    user = prv_move(registrationId, pin);
  } else {
    prv_deny(registrationId, pin);
  }
  if (yul::db::diskFullErrors() == errors) prv_handle(pin, std::move(user));
}

// Somebody new stays when something refers to him then.
void AccountPins::prv_handle(const Pin& pin, std::optional<data::User> user) {
  // Taken out first, so that the map no longer has the question while its packets are handled. The
  // flag gets its former value back, not false, because one call can run inside another.
  auto question = questions_.extract(pin);
  question.mapped().timer->cancel();
  const bool wasHandling = std::exchange(isHandling_, true);
  for (auto& packet : question.mapped().packets) owner_.receiveWaiting(packet);
  isHandling_ = wasHandling;
  // Last of all, since the packets just handled may have made something that refers to him.
  if (user) core_.users.removeNewUnreferencedUser(*user);
}

// Who has given his device away is named there until he has another. So nobody loses one by this,
// and where a contact is the server's list says.
void AccountPins::update(const yul::json::parser::Array& pins) {
  for (const auto& [id, pin] : accountsIn(owner_, pins)) {
    bool isKnown = false;
    // Two separate lookups, so that one that finds nobody doesn't prevent the other. An account is
    // left alone if the PIN's user already has an id, or if the id is of a contact who has a PIN.
    data::succeeds([&, &pin = pin] { isKnown = !!data::User::find(core_.db, {.pin = pin}).regId; });
    data::succeeds([&, &id = id] {
      const auto user = data::User::find(core_.db, {.regId = id});
      isKnown |= user.isContact() && user.pin;
    });
    if (!isKnown) prv_move(id, pin);
  }
}

// A contact on a new device has to hear that we know it.
std::optional<data::User> AccountPins::prv_move(std::int64_t registrationId, const Pin& pin) try {
  using yul::yul_im::PlatformNotification;
  const auto claim = data::examineClaim(core_.db, registrationId, pin);
  if (claim == Claim::Settled) return {};
  // An id is only added to a user we already have under this PIN; for a stranger the exception
  // ends in the handler below and nothing is moved.
  if (claim == Claim::New) data::User::find(core_.db, {.pin = pin});  // throws for nobody
  auto user = data::moveAccount(core_.db, registrationId, pin);
  if (claim == Claim::Moved && user.isContact()) {
    const auto& profile = core_.profile;
    core_.sender.send(
        yul::yul_im::DeviceSwitchConfirm(profile.pin().text(), profile->registrationId),
        user.address());
    owner_.profileBroadcast->sendProfileApps(
        user.address(), PlatformNotification::PlatformState::RequestPluginState);
  }
  core_.users.process(user);
  core_.users.markBlockUserRequestNeeded();  // if he is blocked, or was
  owner_.contactList->processContactListRequests();
  return user;
} catch (const yul::db::db_error& error) {
  YUL_LOG(dynamic_cast<const data::not_found*>(&error) ? 6 : 4)
      << owner_ << ": Unable to update pin=" << pin << " for user with regId=" << registrationId
      << ": " << error.what();
  return {};
}

void AccountPins::prv_deny(std::int64_t registrationId, const Pin& pin) {
  data::succeeds([&] {
    auto user = data::User::find(core_.db, {.pin = pin});
    // Only the id that was asked about is taken away. If the user has another by now, or none, the
    // answer doesn't concern him.
    if (user.regId != registrationId) return;
    user.clearRegId(core_.db);
    core_.users.process(user);
    owner_.contactList->processContactListRequests();
  });
}

}  // namespace kmx::core
