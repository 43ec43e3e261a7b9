/*
 * Decides from the date of birth whether the user may use channels. A date comes either from the
 * user through setDateOfBirth(), which checks it against the country's age limit, or from the
 * profile service through onProfileSync(), after which evaluateChannelsState() derives the states
 * anew. The validation state lives in the globals and the channels state in the profile; where
 * both change, one transaction covers them. The user interface and the availability service are
 * told only after the commit.
 */
#include "channels/age/age_manager.h"

#include "channels/age/age.h"
#include "channels/client/channels_client.h"
#include "channels/messenger/account/availability.h"
#include "channels/messenger/account/resync.h"
#include "channels/steps.h"
#include "protocol/enumerations.h"
#include "protocol/name_table.h"
#include "services/profile_service/bus_client.h"
#include "store/people/emittable_user.h"
#include "store/profile/profile.h"
#include "store/profile/settings.h"
#include "store/query.h"

namespace kmx::channels {
namespace {

using kmx::data::BusProfileState;
using kmx::data::ChannelsState;
using kmx::data::Globals;
using kmx::data::Profile;

constexpr char className[] = "kmx::channels::AgeManager";

// From 1900 to the end of 9999.
constexpr std::int64_t firstDateOfBirth = -2208988800, endOfDatesOfBirth = 253402300800;
// So many seconds after the set-up, the user is asked for his date of birth.
constexpr std::int64_t timeWithoutDateOfBirth = 3 * 3600;

// The country's code is compared without regard to case; a country not named here has a limit of
// 13.
std::uint32_t ageLimitOf(const std::string& country) {
  const auto is = [&](const char* code) { return core::equalsNoCase(country, code); };
  return is("NL") ? 16 : is("ES") || is("KR") ? 14 : 13;
}

std::string textOf(std::optional<std::int64_t> date) { return date ? std::to_string(*date) : ""; }

}  // namespace

AgeManager::AgeManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

void AgeManager::setDateOfBirth(std::int64_t dateOfBirth) {
  // Nothing is sent to the user interface in this case, not even an error. With no date stored yet
  // the comparison is false, so a first date goes on.
  if (core_.profile->dateOfBirth == dateOfBirth) {
    YUL_LOG(3) << className << ": The new dateOfBirth is the same as the current one; ignore";
    return;
  }
  const auto& country = core_.client.oobeCountry();
  // The age limit depends on the country, so without one no date can be judged.
  if (country.empty()) {
    YUL_LOG(2) << className << ": No OOBE country code for verifying the date of birth; ignore";
    return prv_sendError(Error::GeneralFailure);
  }
  // This is narrower than what hasReachedAge() takes, which begins at 1400. The upper bound is
  // exclusive.
  if (dateOfBirth < firstDateOfBirth || dateOfBirth >= endOfDatesOfBirth) {
    YUL_LOG(2) << className << ": Receive invalid date of birth=" << dateOfBirth << " ; ignore";
    return prv_sendError(Error::GeneralFailure);
  }
  YUL_LOG(5) << className << ": Verifying date of birth " << dateOfBirth << " for country "
             << country;
  try {
    const auto limit = ageLimitOf(country);
    hasReachedAge(dateOfBirth, limit, today()) ? prv_accept(dateOfBirth) : prv_refuse(limit);
  } catch (const db_error& e) {
    YUL_LOG(2) << className << ": Fail to update date of birth validation state: " << e.what();
    prv_sendError(Error::GeneralFailure);
  } catch (const std::out_of_range& e) {
    // A date within the bounds above can still get here: born in 9990 with a limit of 13, the
    // birthday would fall in 10003.
    YUL_LOG(2) << className << ": The received date of birth=\"" << dateOfBirth
               << " causes out of range error: " << e.what();
    prv_sendError(Error::GeneralFailure);
  }
}

void AgeManager::prv_accept(std::int64_t dateOfBirth) {
  // Read before the update, which may change the profile's state; it is needed at the end to tell
  // whether channels have just been enabled.
  const bool wasEnabled = core_.profile->channelsState == ChannelsState::Enabled;
  Profile::Changes changes;
  // Where channels aren't allowed, the date is still accepted and stored, but the channels state
  // is left alone.
  if (core_.profile.areChannelsAllowed()) changes.channelsState = ChannelsState::Enabled;
  changes.dateOfBirth = dateOfBirth;
  // In this state prv_statesOfProfile() gives Complete, so a later evaluation doesn't undo the
  // acceptance.
  changes.busProfileState = BusProfileState::UploadNeeded;
  {
    Transaction transaction(core_.db.database());
    Globals::set(core_.db, Globals::dateOfBirthValidationState, Validation::Complete);
    // Leaving before the commit keeps the validation state from becoming Complete without the date
    // that it stands for.
    if (!core_.profile.update(changes)) return prv_sendError(Error::GeneralFailure);
    transaction.commit();
  }
  kmx::data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  prv_sendValidationState(Validation::Complete);
  const auto& availability = core_.channels.availability;
  availability->sendChannelsState();
  // True only if this date has turned channels on: they weren't enabled before, and they are
  // allowed.
  availability->setChannelsSupported(!wasEnabled && changes.channelsState);
}

// Once a date has been accepted, one that is too young changes nothing, and no error reaches the
// user interface. Otherwise validation goes back to Pending, so that the user can be asked again.
void AgeManager::prv_refuse(std::uint32_t ageLimit) {
  if (Globals::get(core_.db, Globals::dateOfBirthValidationState) == Validation::Complete) {
    YUL_LOG(4) << className << ": Refusing to set invalid dateOfBirth when validation state is "
               << "already complete";
    return;
  }
  // A block by policy or region stays: from Disabled, another date would enable channels.
  Profile::Changes changes;
  changes.channelsState =
      core_.profile.areChannelsAllowed() ? ChannelsState::Disabled : core_.profile->channelsState;
  Transaction transaction(core_.db.database());
  Globals::set(core_.db, Globals::dateOfBirthValidationState, Validation::Pending);
  if (core_.profile.update(changes)) {
    transaction.commit();
    prv_sendValidationState(Validation::Pending);
    core_.channels.availability->sendChannelsState();
  }
  // Sent whether or not the update worked, since the date is refused in both cases. Only this
  // error carries the age limit.
  prv_sendError(Error::AgeVerificationFailure, ageLimit);
}

// Only works out the states and changes nothing; evaluateChannelsState() stores them. Where
// channels aren't allowed, the current channels state is kept, while the validation state still
// follows the profile.
AgeManager::States AgeManager::prv_statesOfProfile(States current) const {
  const auto& profile = core_.profile;
  const auto with = [&](Validation::type validation, ChannelsState::type channels) {
    return States{validation, profile.areChannelsAllowed() ? channels : current.channels};
  };
  switch (profile->busProfileState) {
    case BusProfileState::DownloadNeeded:
      // Until the profile has been fetched nothing is known about the date; the channels state
      // shows whether a request for it is under way.
      return with(Validation::Initializing, core_.bus.isDateOfBirthRequestOutstanding()
                                                ? ChannelsState::Initializing
                                                : ChannelsState::NotInitialized);
    case BusProfileState::UploadNeeded:
      return with(Validation::Complete, ChannelsState::Enabled);
    case BusProfileState::Synced: {
      if (profile->dateOfBirth) return with(Validation::Complete, ChannelsState::Enabled);
      // Reached only without a date: such an account needs none, but its channels stay disabled.
      if (profile->clientCapabilities & yul::yul_im::Capabilities::ProtectionAllowed) {
        return with(Validation::NotRequired, ChannelsState::Disabled);
      }
      // The user is asked only after a successful set-up and strictly more than 10800 seconds. Set
      // up at 1000, he isn't asked at 11800 but is at 11801.
      const bool isDue = profile.setupState() == kmx::data::SyncState::Success &&
                         kmx::data::now() - timeWithoutDateOfBirth >
                             Globals::get(core_.db, Globals::setupCompleteTimestamp);
      return with(isDue ? Validation::Pending : Validation::Initializing, ChannelsState::Disabled);
    }
  }
  return current;
}

// Compares the states before and after, writes what differs, and then announces it. The handler
// belongs to the whole body, so a db_error from any step ends here and doesn't reach the caller.
void AgeManager::evaluateChannelsState() try {
  auto& profile = core_.profile;
  // Kept as copies, since the update below changes the profile and the later comparisons need the
  // old values.
  const States before{Globals::get(core_.db, Globals::dateOfBirthValidationState),
                      profile->channelsState};
  YUL_LOG(6) << className << ": Current ChannelsState = " << before.channels
             << ", current DateOfBirthValidationState = " << before.validation
             << ", current BusProfileState = " << profile->busProfileState;
  const auto after = prv_statesOfProfile(before);
  {
    db::Transaction transaction(core_.db);
    if (after.validation != before.validation) {
      Globals::set(core_.db, Globals::dateOfBirthValidationState, after.validation);
    }
    Profile::Changes changes;
    changes.channelsState = after.channels;
    // If the profile can't be updated, the new validation state isn't committed either, and
    // nothing is announced.
    if (after.channels != before.channels && !profile.update(changes)) {
      YUL_LOG(2) << className << ": Couldn't update profile with the BUS profile sync state="
                 << profile->busProfileState << ", dateOfBirth=" << textOf(profile->dateOfBirth);
      return;
    }
    transaction.commit();
  }
  YUL_LOG(5) << className << ": Given the BUS profile sync state=" << profile->busProfileState
             << " and dateOfBirth=" << textOf(profile->dateOfBirth) << ", set ChannelsState to "
             << profile->channelsState << " and set DateOfBirthValidationState to "
             << after.validation;
  if (after.validation != before.validation) prv_sendValidationState(after.validation);
  if (after.channels == before.channels) return;
  core_.channels.availability->sendChannelsState();
  // Resynchronising is tied to the change to Enabled, so evaluating again while channels are
  // enabled doesn't repeat it.
  if (after.channels == ChannelsState::Enabled) core_.channels.resync->resync(true);
} catch (const db_error& e) {
  YUL_LOG(2) << className << ": Fail to get or update date of birth validation state: " << e.what();
}

void AgeManager::onProfileSync(std::optional<std::int64_t> dateOfBirth,
                               BusProfileState::type state) {
  Profile::Changes changes;
  if (state != core_.profile->busProfileState) changes.busProfileState = state;
  // A sync without a date leaves the stored one in place; it never erases it.
  if (dateOfBirth && dateOfBirth != core_.profile->dateOfBirth) changes.dateOfBirth = dateOfBirth;
  if ((changes.busProfileState || changes.dateOfBirth) && !core_.profile.update(changes)) {
    YUL_LOG(2) << className
               << ": Couldn't update profile when processing the BUS profile sync state=" << state
               << ", dateOfBirth=" << textOf(dateOfBirth);
    // Without the new values in the profile, an evaluation would work from outdated ones.
    return;
  }
  YUL_LOG(5) << className << ": Processed the BUS profile sync state=" << state
             << ", dateOfBirth=" << textOf(dateOfBirth);
  if (changes.dateOfBirth) {
    kmx::data::EmittableUser::emitProfileChange(core_.ui, core_.profile, changes);
  }
  // Runs even if the sync brought nothing new, because the result also depends on the time since
  // the set-up and on whether a request is outstanding.
  evaluateChannelsState();
}

void AgeManager::prv_sendValidationState(Validation::type state) const {
  constexpr char name[] = "dateOfBirthValidationState";
  core_.ui.sendGlobal(name, jsonText([&](JsonWriter& element) {
                        element.add("name", name).add("value", printed(state));
                      }));
}

void AgeManager::prv_sendError(Error::type error, std::optional<std::uint32_t> ageLimit) const {
  YUL_LOG(4) << className << ": Sending date of birth validation error: " << error;
  // The same error goes out twice, under each of the two names, with the name both as the
  // message's and as the key of its object. The age limit is left out unless given.
  for (const char* name : {"dateOfBirthValidationError", "channelsSetupError"}) {
    const auto message = jsonText([&](JsonWriter& text) {
      text.addObject(name).add("error", printed(error)).addOptionalQuoted("ageLimit", ageLimit);
    });
    core_.ui.sendMessage(message, name, {});
  }
}

}  // namespace kmx::channels
