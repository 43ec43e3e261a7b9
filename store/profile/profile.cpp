/*
 * Keeps the local user's profile in memory as a mirror of two database rows, user 0 in Users and
 * the row of Profile. Opening loads both, notes what is new about the host and looks up the
 * status. After that a change set goes through update() to prv_store(), which writes both tables
 * in one transaction and takes the values over only once that has committed. The vanity PIN, the
 * device's PIN and a block that can't be stored take paths of their own and set the memory
 * themselves. A different PIN or registration password leads to a wipe instead of a change.
 */
#include "store/profile/profile.h"

#include <chrono>
#include <cstdio>
#include <filesystem>

#include "protocol/packet.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"
#include "runtime/text/utf.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "store/apps/app.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/people/emittable_user.h"
#include "store/people/text_limits.h"
#include "store/profile/server_requests_state.h"
#include "store/profile/settings.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using db::SqlText;

namespace {

constexpr std::string_view className = "kmx::data::Profile";

// Calls with the name, value and change of each column of the table Profile; `bytes` for blobs.
struct Text {};
struct Binary {};
// The select list and the reads in prv_load() both come from this list, so their order can't drift
// apart, and prv_store() uses it for writing and for taking over. A new column needs a line here
// and a member in ProfileColumns. DateOfBirth is left out because it has to be converted, and the
// device's PIN because setLocalPin() writes it.
template <class Values, class Changes, class Visit>
void eachColumn(Values& v, Changes& c, Visit visit) {
  visit(Sql("Guid"), v.guid, c.guid, Text());
  visit(Sql("Suid"), v.suid, c.suid, Text());
  visit(Sql("IsRegistered"), v.isRegistered, c.isRegistered, Text());
  visit(Sql("IsProfileSetup"), v.isProfileSetup, c.isProfileSetup, Text());
  visit(Sql("UserInitiatedSetup"), v.userInitiatedSetup, c.userInitiatedSetup, Text());
  visit(Sql("IsDisabled"), v.isDisabled, c.isDisabled, Text());
  visit(Sql("IsBlocked"), v.isBlocked, c.isBlocked, Text());
  visit(Sql("QaidAuthorized"), v.qaidAuthorized, c.qaidAuthorized, Text());
  visit(Sql("EncryptedRegistrationKey"), v.encryptedRegistrationKey, c.encryptedRegistrationKey,
        Binary());
  visit(Sql("KeyNegoEncryptionKey"), v.keyNegoEncryptionKey, c.keyNegoEncryptionKey, Binary());
  visit(Sql("RegistrationPassword"), v.registrationPassword, c.registrationPassword, Binary());
  visit(Sql("ContactListVersion"), v.contactListVersion, c.contactListVersion, Text());
  visit(Sql("ClientStatusTimestamp"), v.clientStatusTimestamp, c.clientStatusTimestamp, Text());
  visit(Sql("AppInstanceId"), v.appInstanceId, c.appInstanceId, Text());
  visit(Sql("ClientCapabilities"), v.clientCapabilities, c.clientCapabilities, Text());
  visit(Sql("OSVersion"), v.osVersion, c.osVersion, Text());
  visit(Sql("ClientBundle"), v.clientBundle, c.clientBundle, Text());
  visit(Sql("IsDisplayNameSynced"), v.isDisplayNameSynced, c.isDisplayNameSynced, Text());
  visit(Sql("IsPersonalMessageSynced"), v.isPersonalMessageSynced, c.isPersonalMessageSynced,
        Text());
  visit(Sql("IsRegistrationPasswordSynced"), v.isRegistrationPasswordSynced,
        c.isRegistrationPasswordSynced, Text());
  visit(Sql("IsOSVersionSynced"), v.isOsVersionSynced, c.isOsVersionSynced, Text());
  visit(Sql("IsClientBundleSynced"), v.isClientBundleSynced, c.isClientBundleSynced, Text());
  visit(Sql("IsClientCapabilitiesSynced"), v.isClientCapabilitiesSynced,
        c.isClientCapabilitiesSynced, Text());
  visit(Sql("PersonalMessage"), v.personalMessage, c.personalMessage, Text());
  visit(Sql("PersonalMessageAppId"), v.personalMessageAppId, c.personalMessageAppId, Text());
  visit(Sql("PersonalMessageTimestamp"), v.personalMessageTimestamp, c.personalMessageTimestamp,
        Text());
  visit(Sql("StatusId"), v.statusId, c.statusId, Text());
  visit(Sql("ShowLocationTimezone"), v.showLocationTimezone, c.showLocationTimezone, Text());
  visit(Sql("Location"), v.location, c.location, Text());
  visit(Sql("Timezone"), v.timezone, c.timezone, Text());
  visit(Sql("Locale"), v.locale, c.locale, Text());
  visit(Sql("MessageExpiry"), v.messageExpiry, c.messageExpiry, Text());
  visit(Sql("AvatarHash"), v.avatarHash, c.avatarHash, Text());
  visit(Sql("AvatarType"), v.avatarType, c.avatarType, Text());
  visit(Sql("AvatarState"), v.avatarState, c.avatarState, Text());
  visit(Sql("AvatarData"), v.avatarData, c.avatarData, Binary());
  visit(Sql("AvatarUrl"), v.avatarUrl, c.avatarUrl, Text());
  visit(Sql("AvatarUploadUrl"), v.avatarUploadUrl, c.avatarUploadUrl, Text());
  visit(Sql("AvatarUploadMethod"), v.avatarUploadMethod, c.avatarUploadMethod, Text());
  visit(Sql("AvatarUploadHeaders"), v.avatarUploadHeaders, c.avatarUploadHeaders, Text());
  visit(Sql("AvatarDeleteUrl"), v.avatarDeleteUrl, c.avatarDeleteUrl, Text());
  visit(Sql("AvatarDeleteMethod"), v.avatarDeleteMethod, c.avatarDeleteMethod, Text());
  visit(Sql("AvatarDeleteHeaders"), v.avatarDeleteHeaders, c.avatarDeleteHeaders, Text());
  visit(Sql("ChannelsState"), v.channelsState, c.channelsState, Text());
  visit(Sql("BusProfileState"), v.busProfileState, c.busProfileState, Text());
  visit(Sql("IsLocationReportingEnabled"), v.isLocationReportingEnabled,
        c.isLocationReportingEnabled, Text());
  visit(Sql("MigrationRegistrationId"), v.migrationRegistrationId, c.migrationRegistrationId,
        Text());
  visit(Sql("MigrationEncryptedRegistrationKey"), v.migrationEncryptedRegistrationKey,
        c.migrationEncryptedRegistrationKey, Text());
  visit(Sql("MigrationPin"), v.migrationPin, c.migrationPin, Text());
  visit(Sql("MigrationEmailAddress"), v.migrationEmailAddress, c.migrationEmailAddress, Text());
  visit(Sql("MigrationEmailSubject"), v.migrationEmailSubject, c.migrationEmailSubject, Text());
  visit(Sql("MigrationEmailBody"), v.migrationEmailBody, c.migrationEmailBody, Text());
  visit(Sql("MigrationEmailAuthToken"), v.migrationEmailAuthToken, c.migrationEmailAuthToken,
        Text());
  visit(Sql("MigrationPersonalMessage"), v.migrationPersonalMessage, c.migrationPersonalMessage,
        Text());
  visit(Sql("RestoreFile"), v.restoreFile, c.restoreFile, Text());
}

// A date of birth is seconds here and a calendar date in the database.
std::string dateOf(std::int64_t seconds) {
  using namespace std::chrono;
  // Rounding down keeps times before 1970 on their own day: -1 becomes 1969-12-31, where cutting
  // off the fraction would give 1970-01-01.
  const year_month_day day{floor<days>(sys_seconds{std::chrono::seconds{seconds}})};
  char text[40];
  std::snprintf(text, sizeof text, "%04d-%02u-%02u", static_cast<int>(day.year()),
                static_cast<unsigned>(day.month()), static_cast<unsigned>(day.day()));
  return text;
}

// The reverse of dateOf(), except that the time of day is gone: 946688400 is written as 2000-01-01
// and comes back as 946684800. A null, or text that doesn't begin with three numbers joined by
// hyphens, gives none.
std::optional<std::int64_t> secondsOf(const std::optional<std::string>& date) {
  int y;
  unsigned m, d;
  if (!date || std::sscanf(date->c_str(), "%d-%u-%u", &y, &m, &d) != 3) return std::nullopt;
  using namespace std::chrono;
  return sys_seconds(sys_days(year(y) / month(m) / day(d))).time_since_epoch().count();
}

}  // namespace

void Profile::Changes::setDisplayName(const std::string& name, const Pin& fallback) {
  displayName = cleanDisplayName(name, fallback);
}

void Profile::Changes::setPersonalMessage(const std::string& text, std::optional<std::int64_t> pcid,
                                          std::int64_t time) {
  // emplace() returns the stored string, so the text is cut in place and the caller's copy stays
  // whole. The cut counts UTF-8 characters and doesn't split one.
  yul::string::utf8::truncate(personalMessage.emplace(text), maxPersonalMessage);
  // This sets the outer optional even when pcid is none, so a message without an app clears the
  // app of the message before it.
  personalMessageAppId = pcid;
  personalMessageTimestamp = time;
}

// The last call for a bit wins: it enters one mask and leaves the other, so the masks never
// overlap. They stay apart from clientCapabilities until prv_store() because a change set doesn't
// know the stored bits.
void Profile::Changes::addCapabilities(std::uint32_t bits) {
  addedCapabilities |= bits;
  removedCapabilities &= ~bits;
  isClientCapabilitiesSynced = false;
}

void Profile::Changes::removeCapabilities(std::uint32_t bits) {
  removedCapabilities |= bits;
  addedCapabilities &= ~bits;
  isClientCapabilitiesSynced = false;
}

// The order counts. The argument host is moved from, so the later initialisers read host_, which
// has to be declared before pin_ and userAgent_. In the body, the host can be compared only with
// loaded values, and the status is looked up by the loaded statusId.
Profile::Profile(MasterDb& db, ServerRequestsState& requests, std::uint32_t ratingDelay, Host host)
    : db_(db),
      requests_(requests),
      ratingDelay_(ratingDelay),
      host_(std::move(host)),
      pin_(host_.pin.empty() ? Pin() : Pin(host_.pin)),
      userAgent_("kmxcore/" + host_.appVersion.text() + " (" + host_.deviceModel + "; Android " +
                 host_.osVersion + ")") {
  prv_load();
  prv_noticeHost();
  refreshStatus();
}

Profile::~Profile() = default;

// Also runs again after a caller's transaction was rolled back, so it has to overwrite whatever
// prv_store() took over. The now-playing message has no column and is left alone.
void Profile::prv_load() {
  const User local(db_, 0);
  values_.storedPin = local.pin;
  values_.registrationId = local.regId;
  values_.ecoId = local.ecoId;
  values_.email = local.email;
  values_.vanityPin = local.vanityPin;
  values_.displayName = local.displayName;

  SqlText sql("select ");
  // Each name brings its own trailing comma, and DateOfBirth, added below, ends the list without
  // one.
  eachColumn(values_, values_, [&](Sql column, const auto&...) { (sql += column) += ", "; });
  Query row(db_, (sql += "DateOfBirth from Profile"));
  // Without a row there is nothing to mirror, and the constructor fails with this exception.
  if (!row.next()) throw not_found("No profile");
  // Reads must follow the order of the select list, since the row is consumed from left to right.
  // Values such as keys and avatar data are read as blobs because they may hold zero bytes.
  eachColumn(values_, values_, [&](Sql, auto& value, auto&, auto kind) {
    if constexpr (std::is_same_v<decltype(kind), Binary>) {
      row >> yul::db::blob(value);
    } else {
      row >> value;
    }
  });
  std::optional<std::string> date;
  // Last here because it stands last in the select.
  row >> date;
  values_.dateOfBirth = secondsOf(date);
}

// The server has yet to hear of what is new about the handset and the application.
void Profile::prv_noticeHost() {
  Changes changes;
  // 0 means that no id was drawn yet. The distribution starts at 1, so a drawn id can't be 0, and
  // once stored it stays the same over later starts.
  if (!values_.appInstanceId) {
    std::uniform_int_distribution<std::int64_t> any(1);
    changes.appInstanceId = any(yul::random::generator());
  }
  // Storing the new value together with NotSynced makes this happen once per change: the next
  // start finds equal values and leaves the sync state as it is.
  if (values_.osVersion != host_.osVersion) {
    changes.osVersion = host_.osVersion;
    changes.isOsVersionSynced = ServerValueState::NotSynced;
  }
  if (values_.clientBundle != host_.appVersion.text()) {
    changes.clientBundle = host_.appVersion.text();
    changes.isClientBundleSynced = ServerValueState::NotSynced;
  }
  // Only a missing bit counts. With 0x1 stored and 0x3 from the host, the masked value 0x1 differs
  // from 0x3 and the bits are added; with 0x220 stored and 0x200 from the host nothing happens.
  // Bits that the host no longer names stay.
  if (const auto bits = host_.clientCapabilities; (values_.clientCapabilities & bits) != bits) {
    changes.addCapabilities(bits);
  }
  // Not update(), which would call the host's onChange while the profile is still being
  // constructed.
  prv_store(changes);
  // A time of 0 stands for a prompt not yet scheduled; it is set to the delay from now. Rows that
  // have a time keep it, so a restart doesn't push the prompt back.
  Query(db_, "update RateKmxNotification set NextDisplayTime = @time where NextDisplayTime = 0")
      .bind("@time", now() + ratingDelay_)
      .run();
}

// Writes a change set, and takes it over when that has succeeded.
void Profile::prv_store(Changes changes) {
  // The masks are applied to the value in the change set, or else to the stored one: 0x200 stored
  // and 0x20 added give 0x220. The result goes into the change set, which is why it is passed by
  // value, and from there it is written and taken over like any other column.
  if (changes.addedCapabilities || changes.removedCapabilities) {
    changes.clientCapabilities = (changes.clientCapabilities.value_or(values_.clientCapabilities) |
                                  changes.addedCapabilities) &
                                 ~changes.removedCapabilities;
  }
  if (db_.database().inTransaction()) {  // a caller's, which may yet be rolled back
    // The code below takes the values over at its own commit, before the outer transaction has
    // ended. If that one is rolled back, memory would be ahead of the database, so everything is
    // read again. The callback holds this, so the profile must outlive the caller's transaction.
    db_.database().onTransactionComplete([this](bool committed) {
      if (committed) return;
      prv_load();
      refreshStatus();
    });
  }
  // One transaction for both tables: when a statement throws, neither table keeps a change, and
  // the values in memory haven't been touched yet.
  db::Transaction transaction(db_);

  User local(db_, 0);
  db::Update user(db_, "Users");
  // There are two levels of optional. An unset outer one means no change; a set outer one with an
  // empty inner one means that the column is to become null. A value goes through the User, and
  // only a null joins the plain update of the row.
  const auto identity = [&]<class T>(Sql column, std::optional<T> User::*member,
                                     const std::optional<std::optional<T>>& change) {
    if (!change) return;
    if (*change) {
      local.prv_assign(db_, column, member, **change, User::WholeElement);
    } else {
      user.set(column, change);
    }
  };
  identity("Pin", &User::pin, changes.storedPin);
  identity("RegIdIdent", &User::regId, changes.registrationId);
  identity("QaidEcoIdIdent", &User::ecoId, changes.ecoId);
  identity("EmailIdent", &User::email, changes.email);
  identity("VanityPin", &User::vanityPin, changes.vanityPin);
  user.set("DisplayName", changes.displayName);
  // When identities were assigned through the User, or nothing in this table changes, the update
  // has no column to set and must not run.
  if (!user.empty()) user.where("UserId", 0).run();

  db::Update profile(db_, "Profile");
  // The values only satisfy the signature here; what is written depends on the change alone, and
  // an unset one adds no column.
  eachColumn(values_, changes, [&](Sql column, const auto&, const auto& change, auto kind) {
    if constexpr (std::is_same_v<decltype(kind), Binary>) {
      profile.setBytes(column, change);
    } else {
      profile.set(column, change);
    }
  });
  // Converted by hand, as in prv_load(). An empty inner optional writes null.
  if (changes.dateOfBirth) {
    const auto& day = *changes.dateOfBirth;
    profile.put("DateOfBirth", day ? std::optional(dateOf(*day)) : std::nullopt);
  }
  if (!profile.empty()) profile.run();
  transaction.commit();

  // Runs only after the commit, so a failed store leaves memory as it was. An unset change keeps
  // the old value.
  const auto take = [](auto& value, const auto& change) {
    if (change) value = *change;
  };
  take(values_.storedPin, changes.storedPin);
  take(values_.registrationId, changes.registrationId);
  take(values_.ecoId, changes.ecoId);
  take(values_.email, changes.email);
  take(values_.vanityPin, changes.vanityPin);
  take(values_.displayName, changes.displayName);
  take(values_.dateOfBirth, changes.dateOfBirth);
  // Has no column, so this is the only place where it takes effect, and it is gone after a
  // restart.
  take(values_.nowPlayingMessage, changes.nowPlayingMessage);
  eachColumn(values_, changes,
             [&](Sql, auto& value, const auto& change, auto) { take(value, change); });
  // The status text and the busy flag are cached copies of a row in Statuses and would otherwise
  // still show the old id.
  if (changes.statusId) refreshStatus();
}

bool Profile::update(const Changes& changes) {
  // With no password stored yet, this is the first registration and goes through, and the same
  // password may arrive again. Only a different one means another account, whose data must not mix
  // with what is here. The change set is then dropped, even if the host refuses the wipe.
  if (changes.isRegistrationResult && changes.registrationPassword &&
      !values_.registrationPassword.empty() &&
      *changes.registrationPassword != values_.registrationPassword) {
    YUL_LOG(1) << className << ": The account was registered with another password";
    wipeData();
    return false;
  }
  if (!succeeds(className, ": Failed to update profile: ", [&] { prv_store(changes); })) {
    return false;
  }
  // Called only after the values were stored and taken over, so the host sees the new ones.
  if (host_.onChange) host_.onChange(*this);
  return true;
}

bool Profile::isContactListSetUp() const {
  return values_.contactListVersion != 0 || isWhitelabel();  // there no list ever arrives
}

// The order of the tests ranks the states: Disabled hides all others, and nothing counts as under
// way before the user has asked for it.
SyncState::type Profile::setupState() const {
  const auto& v = values_;
  if (v.isDisabled) return SyncState::Disabled;
  if (!v.userInitiatedSetup) return SyncState::NotRequested;
  // A white-label build needs only the device's PIN. Otherwise the profile must be set up, a
  // contact list must have arrived and no migration may be left open. Both kinds also need a
  // registration id and no pending restore file, so a finished set-up goes back to Ongoing when a
  // migration PIN or a restore file is stored.
  const bool isDone = isWhitelabel() ? pin_ != Pin()
                                     : v.isProfileSetup && v.contactListVersion != 0 &&
                                           !v.migrationPin && v.migrationEmailAddress.empty();
  return isDone && v.registrationId && v.restoreFile.empty() ? SyncState::Success
                                                             : SyncState::Ongoing;
}

QaidState::type Profile::qaidState() const {
  // The eco id counts only when it is non-empty and authorized; the encryption key then makes the
  // difference between Known and Verified.
  if (values_.ecoId.value_or("").empty() || !values_.qaidAuthorized) return QaidState::Unknown;
  return values_.keyNegoEncryptionKey.empty() ? QaidState::Known : QaidState::Verified;
}

bool Profile::areChannelsAllowed() const {
  return values_.channelsState != ChannelsState::NotAllowed &&
         values_.channelsState != ChannelsState::BlockedByPolicy;
}

// Three cases: the same PIN is accepted without a write or a call to the host, a first PIN is
// stored, and a different one wipes the data and answers false.
bool Profile::setLocalPin(const Pin& pin) {
  if (pin == pin_) return true;
  if (pin_ != Pin()) {
    YUL_LOG(1) << className << ": The device's PIN has changed";
    wipeData();
    return false;
  }
  if (!succeeds(className, ": Failed to store local PIN: ", [&] {
        // This is the column Pin of Profile, which holds the device's PIN and isn't in
        // eachColumn(). The registered PIN, storedPin, is in Users.
        Query(db_, "update Profile set Pin = @pin").bind("@pin", pin).run();
      })) {
    return false;
  }
  // Set only after the write, so a failed call can be repeated and still counts as the first PIN.
  pin_ = pin;
  if (host_.onChange) host_.onChange(*this);
  return true;
}

bool Profile::setBlocked(bool blocked) {
  Changes changes;
  changes.isBlocked = blocked;
  const bool stored = update(changes);
  if (!stored) {
    YUL_LOG(1) << className
               << ": Can't write block flag to the database; applying it in memory anyway as a last"
                  " resort";
  }
  // After a successful update this repeats what is already there. After a failed one it makes the
  // block hold until the next load, though onChange isn't called.
  values_.isBlocked = blocked;
  return stored;
}

bool Profile::reset() {
  YUL_LOG(5) << className << ": Resetting profile";
  Changes changes;
  // emplace() without a value stores null, while leaving the member alone would keep the old PIN.
  // The eco id, its authorization, the vanity PIN, the name and isDisabled aren't listed here and
  // survive a reset.
  changes.storedPin.emplace();
  changes.registrationId.emplace();
  changes.encryptedRegistrationKey = "";
  changes.keyNegoEncryptionKey = "";
  changes.registrationPassword = "";
  changes.contactListVersion = 0;
  changes.isRegistered = false;
  changes.isProfileSetup = false;
  changes.userInitiatedSetup = false;
  // Back to the first configured relay service; the empty server address below means that there is
  // none yet.
  changes.guid = host_.guids.front();
  changes.suid = "";
  changes.isDisplayNameSynced = ServerValueState::NotSynced;
  changes.isPersonalMessageSynced = ServerValueState::NotSynced;
  changes.isRegistrationPasswordSynced = ServerValueState::NotSynced;
  changes.isOsVersionSynced = ServerValueState::NotSynced;
  changes.isClientBundleSynced = ServerValueState::NotSynced;
  changes.isClientCapabilitiesSynced = false;
  changes.migrationRegistrationId.emplace();
  changes.migrationEncryptedRegistrationKey = "";
  changes.migrationPin.emplace();
  changes.migrationEmailAddress = "";
  changes.migrationEmailSubject = "";
  changes.migrationEmailBody = "";
  changes.migrationEmailAuthToken = "";
  changes.restoreFile = "";
  // The lists first: asking for them once too often costs nothing, should the rest fail.
  return succeeds(className, ": Failed to request the account's lists again: ",
                  [&] {
                    // If one of these steps fails, update() isn't reached and the profile keeps
                    // its old state, so a reset can be tried again.
                    requests_.vanityPin.setDirty(true);
                    requests_.blockedUsersList.setDirty(true);
                    // The user may choose another file next time.
                    DataBackup::update(db_, {.restoredChats = std::optional<std::int64_t>()});
                    stickerState().incrementBusDirtyCount();
                  }) &&
         update(changes);
}

// Unlike reset(), this keeps the registration id, the keys, the contact list version and the
// set-up flags, so only the registration with the server is redone.
bool Profile::resetServer() {
  Changes changes;
  changes.storedPin.emplace();
  changes.isRegistered = false;
  changes.guid = host_.guids.front();
  changes.suid = "";
  return update(changes);
}

void Profile::wipeData() {
  // Without a callback the wipe is allowed. When the host refuses, nothing is deleted and neither
  // onWiped nor stop is called.
  if (host_.mayWipe && !host_.mayWipe()) return;
  YUL_LOG(1) << className << ": Wiping all data";
  db_.wipe();
  for (const auto& directory : host_.directories) {
    // With an error code, a directory that can't be removed is logged and the loop goes on with
    // the next one.
    std::error_code error;
    std::filesystem::remove_all(directory, error);
    if (error) {
      YUL_LOG(2) << className << ": Can't remove " << std::filesystem::path(directory) << ": "
                 << error.message();
    }
  }
  // The host hears of the wipe before it is asked to stop. The values in memory aren't reset, so
  // this object still shows the old profile until the core has started again.
  if (host_.onWiped) host_.onWiped();
  if (host_.stop) host_.stop();
}

// Goes straight to the user's row and not through update(), so the copy in values_ is set here and
// onChange isn't called. The result is filled in last; a failure before that returns none.
std::optional<User> Profile::assignVanityPin(const std::string& vanityPin) {
  std::optional<User> user;
  succeeds(className, ": Unable to assign vanity pin: ", [&] {
    User local(db_, 0);
    local.setVanityPin(db_, vanityPin);
    values_.vanityPin = vanityPin;
    user = std::move(local);
  });
  return user;
}

std::optional<User> Profile::clearVanityPin() {
  std::optional<User> user;
  succeeds(className, ": Unable to clear vanity pin: ", [&] {
    User local(db_, 0);
    local.clearVanityPin(db_);
    // Kept in step by hand, as in assignVanityPin().
    values_.vanityPin.reset();
    user = std::move(local);
  });
  return user;
}

// The sort puts the row with the wanted id before the default, so the default is used only when no
// id is set or the id isn't found. If there is no row at all, the previous text and busy flag
// stay.
void Profile::refreshStatus() {
  Query row(db_,
            "select Status, IsBusy from Statuses where StatusId = @id or IsDefault = 1"
            " order by StatusId = @id desc limit 1");
  if (row.bind("@id", values_.statusId).next()) row >> currentStatus_ >> isBusy_;
}

const std::string& Profile::relayServiceAddress() const {
  return values_.guid.empty() ? host_.guids.front() : values_.guid;
}

yul::yul_im::RecipientAddress Profile::localAddress() const {
  return yul::yul_im::RecipientAddress(pin_.text(), values_.registrationId);
}

// The SHA-256 of the eco id and a fixed salt: 32 bytes, and the same for the same eco id, so the
// key can be derived again and needn't be stored.
std::string Profile::contactEncryptionKey() const {
  std::string key;
  if (!values_.ecoId.value_or("").empty()) {
    db_.crypto().sha256(*values_.ecoId + std::string(yul::crypto::shared::contactKeySalt), key);
  }
  return key;
}

// Created on first use and then kept, so later callers share one object and its state. The
// reference is valid as long as the profile.
StickerState& Profile::stickerState() {
  if (!stickerState_) stickerState_ = std::make_unique<StickerState>(db_);
  return *stickerState_;
}

void Profile::writeSetupStateJson(JsonWriter& element) const {
  element.add("name", "setupState").addObject("value").add("state", nameOf(setupState()));
}

void Profile::writeQaidStateJson(JsonWriter& element) const {
  element.add("name", "qaidState").addObject("value").add("credentials", nameOf(qaidState()));
}

void Profile::writeChannelsStateJson(JsonWriter& element) const {
  // The user interface is shown Disabled for a state that was never set; the stored value isn't
  // changed.
  const auto state = values_.channelsState == ChannelsState::NotInitialized
                         ? ChannelsState::Disabled
                         : values_.channelsState;
  element.add("name", "channelsState").addObject("value").add("state", nameOf(state));
}

void Profile::emitProfileApps(EmittableUser& user) const {
  const auto& v = values_;
  user.displayName = v.displayName;
  user.personalMessage = v.personalMessage;
  user.personalMessageTimestamp = v.personalMessageTimestamp;
  if (v.personalMessageAppId) user.app.emplace(*v.personalMessageAppId);
  user.avatarHash = v.avatarHash;
  // The device may have a PIN before it is registered, but it is shown only afterwards.
  user.pin = v.isRegistered ? std::optional(pin_.text()) : std::nullopt;
  user.nowPlayingMessage = v.nowPlayingMessage;
  user.currentStatus = currentStatus_;
  user.isBusy = isBusy_;
  user.showLocationTimezone = v.showLocationTimezone;
  user.location = v.location;
  user.timezone = v.timezone;

  // Without an organisation, or when it can't be read, user.org isn't set and the rest is still
  // emitted.
  succeeds(className, ": Error retrieving organisation info: ", [&] {
    const auto org = OrgInfo::load(db_);
    if (org.orgId.empty()) return;
    user.org = EmittableUser::Org{org.orgId,      org.firstName, org.lastName, org.email,
                                  org.department, org.title,     org.readOnly};
  });

  std::vector<ProfileApp> apps;
  if (!ProfileApp::loadAll(db_, {}, apps)) {
    YUL_LOG(3) << className << ": Could not load ProfileApps; will emit an empty list.";
    // A failed load may have left some entries behind.
    apps.clear();
  }
  // Set even when no app follows, so that the receiver gets an empty list and not a missing one.
  user.apps.emplace();
  for (const auto& app : apps) {
    // An app without a pcid has nothing to build its URI from and is left out.
    if (app.pcid) user.apps->push_back({AppUri(*app.pcid), app.name});
  }
}

}  // namespace kmx::data
