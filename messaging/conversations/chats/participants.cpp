/*
 * Reads and writes the member lists of conference messages in two forms: a plain string of PINs
 * and names, and a list of entries that also carry signing keys. The two parsers fill a map by
 * PIN, and introduced turns what was said of one member into a user. The two writers go the other
 * way, from stored participants to a list, and drop names once these take up too much room. The
 * parsers and writers touch only what the caller passes in, so several calls can add to the same
 * list or map.
 */
#include "messaging/conversations/chats/participants.h"

#include <algorithm>

#include "messaging/conversations/common.h"
#include "messaging/users/user_manager.h"
#include "protocol/protection/key_exchange.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"

namespace kmx::core {

using namespace chat;

namespace {

// The names in a list of members. With all else it has to fit into a message of 64 KiB; where some
// don't, the others know them or hear them from themselves.
constexpr std::size_t maxNames = 20 * 1024;

// The writers dereference user.pin without another check, so the test for a PIN has to stay here.
bool isListed(const Participant& participant) {
  return participant.state == Participant::State::Active && participant.user.pin;
}

}  // namespace

std::unique_ptr<data::User> Participants::introduced(const data::Pin& pin,
                                                     const ParticipantInfo& said) {
  if (pin == core_.profile.pin()) throw db_error("Nobody introduces the local user");
  GetUserOptions options;
  if (auto known = ifFound([&] { return knownUser(core_.db, pin); })) {
    // A name that is just the PIN counts as none: a known user shown as "2a000001" still becomes
    // "Ann" when somebody calls him so. Contacts keep their name in any case.
    const auto isNone = [&](const std::string& name) { return name.empty() || pin == name; };
    if (known->isContact() || !isNone(known->displayName) || isNone(said.displayName)) {
      return std::make_unique<data::User>(std::move(*known));
    }
  } else {
    // Only for somebody unknown: what a third party says doesn't replace the capabilities or
    // version of a known user.
    options.capabilities = said.clientCapabilities;
    options.clientVersion = said.clientVersion;
  }
  options.displayName = said.displayName;
  return core_.users.getUser(pin, options);
}

// "2a000001:Ann,2b000002:Bob,"
bool Participants::parseParticipantList(const std::string& list, ParticipantMap& participants,
                                        const data::Pin& sender) {
  // Entries read before the fault stay in the map, so the caller may use it only when the result
  // is true.
  const auto refuse = [&](const std::string& reason) {
    YUL_LOG(4) << owner_ << ": Invalid participant list [" << list.size() << " bytes]; " << reason;
    return false;
  };
  if (list.empty()) return true;
  // The loop relies on this comma: with it, find always has an end for the element.
  if (list.back() != ',') return refuse("missing trailing comma in non-empty list.");
  // Each entry has one comma, so this counts the entries before any is parsed. Exactly
  // maxParticipants still pass.
  if (std::ranges::count(list, ',') > core_.db.config().maxParticipants) return refuse("too long.");

  // For "2a000001:Ann,2b000002:Bob," with its 26 characters, begin is 0, then 13, and stops at 26.
  // A lone "," gives no entries and is accepted.
  for (std::size_t begin = 0, end; begin < list.size() - 1; begin = end + 1) {
    end = list.find(',', begin);
    const auto element = list.substr(begin, end - begin);
    const auto colon = element.find(':');
    if (colon == element.npos) return refuse("missing colon in element.");
    data::Pin pin;
    try {
      pin = yul::pin::fromSubstring(element, 0, colon);
    } catch (const yul::pin::invalid_pin& e) {
      return refuse(std::string("invalid PIN: ") + e.what());
    }
    // Skipped before the name is looked at, so a colon in the name of the local user or the sender
    // doesn't refuse the list.
    if (pin == core_.profile.pin() || pin == sender) continue;
    const auto name = element.substr(colon + 1);
    if (name.find(':') != name.npos) {
      return refuse("display name contains colon for participant entry.");
    }
    // The first entry of a PIN wins, also one that the caller had in the map before.
    if (!participants.insert({pin.text(), {data::cleanDisplayName(name, pin)}}).second) {
      YUL_LOG(4) << owner_ << ": Duplicate PIN " << pin << " found in participant list ["
                 << list.size() << " bytes]; ignoring.";
    }
  }
  return true;
}

bool Participants::parseProtectedParticipants(const ProtectedList& list,
                                              ParticipantMap& participants,
                                              const data::Pin& sender) {
  if (list.size() > core_.db.config().maxParticipants) {
    YUL_LOG(4) << owner_ << ": Invalid protectedParticipant list of " << list.size() << " entries";
    return false;
  }
  for (const auto& entry : list) {
    try {
      const data::Pin pin(entry->pin);
      if (pin == core_.profile.pin() || pin == sender) continue;
      // Filled by position, so it depends on the order of the fields in ParticipantInfo. The
      // client version stays empty, as these entries bring none.
      const ParticipantInfo info{data::cleanDisplayName(entry->displayName, pin), entry->signingKey,
                                 entry->clientCapabilities};
      if (!participants.insert({pin.text(), info}).second) {
        YUL_LOG(4) << owner_ << ": Duplicate PIN " << pin
                   << " found in protectedParticipant list; ignoring";
      }
    } catch (const yul::pin::invalid_pin& e) {
      YUL_LOG(4) << owner_ << ": Invalid PIN " << entry->pin
                 << " found in protectedParticipant list: " << e.what();
      // One bad PIN refuses the whole list, whereas a duplicate costs only its own entry. What was
      // inserted before stays in the map here too.
      return false;
    }
  }
  return true;
}

void Participants::appendParticipantList(const std::vector<Participant>& participants,
                                         std::string& list,
                                         std::vector<RecipientAddress>* addresses) {
  for (const auto& participant : participants) {
    if (!isListed(participant)) continue;
    const auto& user = participant.user;
    // The size covers PINs, separators and what the list held before. From 20480 bytes on, entries
    // look like "2b000002:,": the member is still named by his PIN. The name that crosses the
    // limit is written in full.
    list += user.pin->text() + ':' + (list.size() < maxNames ? user.displayName : "") + ',';
    if (addresses) addresses->push_back(user.address());
  }
}

void Participants::buildProtectedParticipants(const Conversation& conference,
                                              const std::vector<Participant>& participants,
                                              ProtectedList& list) {
  auto& keys = core_.db.keyStore();
  std::size_t names = 0;
  // Names from an earlier call count too, so the limit holds for the whole list and not for each
  // call.
  for (const auto& entry : list) names += entry->displayName.size();
  for (const auto& participant : participants) {
    if (!isListed(participant)) continue;
    const auto& user = participant.user;
    try {
      std::string key;
      keys.load(conference.signingKeyName(user), key);
      list.push_back(std::make_unique<yul::yul_im::ProtectedParticipant>(
          user.pin->text(), names < maxNames ? user.displayName : "", std::move(key),
          user.capabilities));
      // Measured on the entry itself, since its name may have been left out and then adds nothing.
      names += list.back()->displayName.size();
    } catch (const yul::crypto::crypto_error& e) {
      // Only a missing key means leaving the member out. Other key store errors reach the caller,
      // with the entries so far still in the list.
      if (e.code() != keys.keyNotFoundCode()) throw;
      YUL_LOG(5) << owner_ << ": Could not add " << user
                 << " to protected participant list with no signing key; ignoring";
    }
  }
}

}  // namespace kmx::core
