#include "messaging/hvx_messenger/contacts/account_pins.h"

#include <algorithm>

#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/account/device_switch.h"
#include "protocol/account/platform_control.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"
#include "store/record.h"
#include "ui_service/users/user_manager.h"

namespace kmx::core {
namespace {

using data::Pin;

constexpr std::size_t maxQuestions = 32;
constexpr std::size_t maxMessages = 64, maxBytes = 256 * 1024;  // of one question
// Ten minutes in all: texts of a contact whom nobody vouches for are lost.
constexpr unsigned maxAttempts = 15;

std::chrono::seconds pauseAfter(unsigned attempt) {
  return std::chrono::seconds(std::min(1 << std::min(attempt, 6u), 60));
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

}  // namespace

bool AccountPins::Question::isAskedBy(const Pin& pin) const {
  return std::ranges::find(messages, pin, &Message::from) != messages.end();
}

bool AccountPins::mustWait(std::optional<std::int64_t> registrationId, const Pin& from) const {
  return std::ranges::any_of(questions_,
                             [&](const auto& entry) { return entry.second.isAskedBy(from); }) ||
         (registrationId && prv_isElsewhere(*registrationId, from));
}

bool AccountPins::postpone(std::optional<std::int64_t> registrationId, const Pin& from,
                           std::size_t size, std::function<void()> handle) {
  auto question = std::ranges::find_if(
      questions_, [&](const auto& entry) { return entry.second.isAskedBy(from); });
  if (question == questions_.end()) {
    if (!registrationId || !prv_isElsewhere(*registrationId, from)) return false;
    question = questions_.find(*registrationId);
  }
  const bool isNew = question == questions_.end();
  const bool isFull =
      isNew ? questions_.size() >= maxQuestions : question->second.messages.size() >= maxMessages;
  if (isFull || size + (isNew ? 0 : question->second.bytes) > maxBytes) {
    YUL_LOG(4) << owner_ << ": Too much waits until its sender is known; " << from
               << " counts as one without a registration id";
    return false;
  }
  if (isNew) question = questions_.try_emplace(*registrationId).first;
  question->second.messages.push_back({from, std::move(handle)});
  question->second.bytes += size;
  if (isNew) prv_ask(*registrationId);
  return true;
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
  const auto& asker = question.messages.front().from;
  YUL_LOG(5) << owner_ << ": Asking whether regId=" << registrationId << " is on " << asker;
  if (!question.isUnderWay) {
    question.isUnderWay = core_.bus.requestPin(
        {registrationId}, [this, registrationId, asker](const auto* pins, auto) {
          prv_onAnswer(registrationId, asker, pins);
        });
  }
  question.timer = core_.loop.schedule(
      [this, registrationId] { yul::guarded(owner_, [&] { prv_onTimer(registrationId); }); },
      "Account PIN", pauseAfter(question.attempts++));
}

void AccountPins::prv_onTimer(std::int64_t registrationId) {
  if (questions_.at(registrationId).attempts == maxAttempts) return prv_handle(registrationId);
  prv_ask(registrationId);
}

void AccountPins::handleKnown() {
  const auto isKnown = [this](const auto& entry) {
    return std::ranges::any_of(entry.second.messages, [&](const Message& message) {
      return !prv_isElsewhere(entry.first, message.from);
    });
  };
  for (;;) {
    const auto question = std::ranges::find_if(questions_, isKnown);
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
  if (!pins) return;  // the timer sees to it
  for (const auto& [id, pin] : accountsIn(owner_, *pins)) {
    const bool isWanted = pin == asker || (isOpen && question->second.isAskedBy(pin));
    if (id == registrationId && isWanted) prv_move(id, pin);
  }
  if (isOpen) prv_handle(registrationId);
}

void AccountPins::prv_handle(std::int64_t registrationId) {
  const auto question = questions_.extract(registrationId);
  if (question.mapped().timer) question.mapped().timer->cancel();
  for (const auto& message : question.mapped().messages) {
    yul::guarded(owner_, [&] { message.handle(); });
  }
}

void AccountPins::handlePostponed() {
  while (!questions_.empty()) prv_handle(questions_.begin()->first);
}

void AccountPins::update(const yul::json::parser::Array& pins) {
  for (const auto& [id, pin] : accountsIn(owner_, pins)) prv_move(id, pin);
}

// Who has become a contact under the PIN before we knew that it was he: both entries become one.
void AccountPins::prv_merge(data::User& user, const Pin& pin) {
  auto& db = core_.db;
  std::optional<data::Contact> twin;
  data::succeeds([&] { twin = data::Contact::byPin(db, pin); });
  if (!twin || twin->user.regId) return user.assignPin(db, pin);
  if (!user.isContact()) {
    twin->user.assignRegId(db, *user.regId);
    user = std::move(twin->user);
    return;
  }
  user.assignPin(db, pin);
  data::Contact::setEncryptedEncryptionKey(db, *user.contactId, twin->encryptedEncryptionKey);
  data::Contact::setRegistrationPassword(db, *user.contactId, twin->registrationPassword);
  auto gone =
      data::Contact::remove(db, data::Contact::byId(db, twin->id), {.recordCollateral = true});
  core_.users.process(gone);
}

// A contact on a new device has to hear that we know it.
void AccountPins::prv_move(std::int64_t registrationId, const Pin& pin) try {
  using yul::yul_im::PlatformNotification;
  auto user = data::User::find(core_.db, {.regId = registrationId});
  if (user.pin == pin) return;
  prv_merge(user, pin);
  if (user.isContact()) {
    const auto& profile = core_.profile;
    core_.sender.send(
        yul::yul_im::DeviceSwitchConfirm(profile.pin().text(), profile->registrationId),
        user.address());
    owner_.profileBroadcast->sendProfileApps(
        user.address(), PlatformNotification::PlatformState::RequestPluginState);
  }
  core_.users.process(user);
  owner_.contactList->processContactListRequests();
} catch (const yul::db::db_error& error) {
  YUL_LOG(dynamic_cast<const data::not_found*>(&error) ? 6 : 4)
      << owner_ << ": Unable to update pin=" << pin << " for user with regId=" << registrationId
      << ": " << error.what();
}

}  // namespace kmx::core
