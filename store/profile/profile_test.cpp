/*
 * Runs the profile, the event flags, the server requests and the settings against a test database.
 * The fixture opens profiles on one shared database, so a test can open a second one to see what
 * was really stored, and it records the host's callbacks in a counter and a flag. The last test
 * doesn't use the fixture: it opens a prepared home folder and expects a finished set-up.
 */
#include "store/profile/profile.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "store/profile/event_flags.h"
#include "store/profile/server_requests_state.h"
#include "store/profile/settings.h"
#include "store/query.h"
#include "testing/master_db.h"
#include "testing/ready_home.h"

namespace kmx::data {
namespace {

using testing::HasSubstr;

// The database is declared first and so is destroyed last, after the requests that were opened on
// it.
class ProfileTest : public testing::Test {
 protected:
  // Replaces the relay services, onChange and stop of the given host and keeps the rest. It also
  // replaces requests, to which the profile holds a reference, so an earlier profile must not be
  // reset after a second open().
  std::unique_ptr<Profile> open(Profile::Host host = {}) {
    host.guids = {"KMX_P2P", "OTHER"};
    host.onChange = [this](const Profile&) { ++changes; };
    host.stop = [this] { stopped = true; };
    requests = std::make_unique<ServerRequestsState>(db);
    return std::make_unique<Profile>(db, *requests, 60, std::move(host));
  }

  testing_support::TestDb db;
  std::unique_ptr<ServerRequestsState> requests;
  int changes = 0;
  bool stopped = false;
};

TEST_F(ProfileTest, KeepsWhatItIsTold) {
  // A zero byte, a byte that isn't valid UTF-8 and a quote would each be damaged if the key were
  // stored as text or pasted into the SQL. The length is given because the literal would otherwise
  // end at its first byte.
  const std::string bytes("\0\xff'k", 4);
  Profile::Changes all;
  all.storedPin = Pin("2a000001");
  all.registrationId = 1001;
  all.vanityPin = "VANITY";
  all.setDisplayName("A:nn", Pin());
  all.setPersonalMessage(std::string(200, 'm'), 4, 99);
  all.keyNegoEncryptionKey = bytes;
  // The extra hour has to be gone when the date is read back below.
  all.dateOfBirth = 946684800 + 3600;  // an hour into 2000-01-01
  all.statusId = 2;
  all.messageExpiry = 5;
  all.channelsState = ChannelsState::Enabled;
  all.addCapabilities(0x20);
  {
    // Opening stores the host's capability 0x200 without calling onChange. The update then adds
    // 0x20, which gives the 0x220 expected below.
    const auto profile = open({.clientCapabilities = 0x200});
    EXPECT_EQ(changes, 0);
    EXPECT_TRUE(profile->update(all));
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(profile->currentStatus(), "Busy");
  }
  // The first profile is gone by now, so these values come from the database and not from its
  // memory.
  const auto profile = open({.clientCapabilities = 0x200});
  const auto& stored = *profile;
  EXPECT_EQ(stored->storedPin, Pin("2a000001"));
  EXPECT_EQ(stored->registrationId, 1001);
  EXPECT_EQ(stored->vanityPin, "VANITY");
  EXPECT_EQ(stored->displayName, "Ann");
  EXPECT_EQ(stored->personalMessage.size(), 160u);
  EXPECT_EQ(stored->personalMessageAppId, 4);
  EXPECT_EQ(stored->keyNegoEncryptionKey, bytes);
  EXPECT_EQ(stored->dateOfBirth, 946684800);
  EXPECT_EQ(stored->messageExpiry, 5u);
  EXPECT_EQ(stored->channelsState, ChannelsState::Enabled);
  EXPECT_EQ(stored->clientCapabilities, 0x220u);
  EXPECT_TRUE(stored.isBusy());
  EXPECT_NE(stored->appInstanceId, 0);

  Profile::Changes clear;
  // An emplaced but empty member asks for null; a member that isn't mentioned would keep its
  // value.
  clear.messageExpiry.emplace();
  clear.dateOfBirth.emplace();
  clear.storedPin.emplace();
  EXPECT_TRUE(profile->update(clear));
  EXPECT_EQ(open()->operator->()->messageExpiry, std::nullopt);
  EXPECT_EQ(User(db, 0).pin, std::nullopt);
}

// The name goes to Users and is written before the status in Profile is refused. That it is still
// empty afterwards shows that both tables roll back together, and the getters show that memory
// wasn't touched.
TEST_F(ProfileTest, AFailedUpdateChangesNothing) {
  const auto profile = open();
  Profile::Changes broken;
  broken.displayName = "Ann";
  broken.guid = "new";
  broken.statusId = 77;  // there is no such status
  EXPECT_FALSE(profile->update(broken));
  EXPECT_EQ((*profile)->displayName, "");
  EXPECT_EQ(profile->relayServiceAddress(), "KMX_P2P");
  EXPECT_EQ(User(db, 0).displayName, "");
  EXPECT_EQ(changes, 0);
}

TEST_F(ProfileTest, TellsHowFarTheSetUpIs) {
  const auto profile = open();
  // Applies one change and returns the state it leads to. The changes add up, so each expectation
  // below builds on the ones before it.
  const auto after = [&](auto change) {
    Profile::Changes changes;
    change(changes);
    EXPECT_TRUE(profile->update(changes));
    return profile->setupState();
  };
  EXPECT_EQ(profile->setupState(), SyncState::NotRequested);
  EXPECT_EQ(profile->qaidState(), QaidState::Unknown);
  EXPECT_EQ(after([](auto& c) { c.userInitiatedSetup = true; }), SyncState::Ongoing);
  EXPECT_EQ(after([](auto& c) { c.registrationId = 5; }), SyncState::Ongoing);
  EXPECT_EQ(after([](auto& c) { c.isProfileSetup = true; }), SyncState::Ongoing);
  // The last missing piece: user request, registration id, profile and contact list are now all
  // there. An open migration or a restore file then takes Success away again.
  EXPECT_EQ(after([](auto& c) { c.contactListVersion = 1; }), SyncState::Success);
  EXPECT_EQ(after([](auto& c) { c.migrationPin = "2a000001"; }), SyncState::Ongoing);
  EXPECT_EQ(after([](auto& c) { c.migrationPin.emplace(); }), SyncState::Success);
  EXPECT_EQ(after([](auto& c) { c.restoreFile = "/x"; }), SyncState::Ongoing);
  EXPECT_EQ(after([](auto& c) { c.isDisabled = true; }), SyncState::Disabled);

  after([](auto& c) { c.ecoId = "eco", c.qaidAuthorized = true; });
  EXPECT_EQ(profile->qaidState(), QaidState::Known);
  after([](auto& c) { c.keyNegoEncryptionKey = "key"; });
  EXPECT_EQ(profile->qaidState(), QaidState::Verified);
  // The length of a SHA-256 digest; without the eco id set above, the key would be empty.
  EXPECT_EQ(profile->contactEncryptionKey().size(), 32u);

  EXPECT_TRUE(profile->reset());
  // A reset leaves isDisabled as it was, and Disabled would hide the state that is tested next.
  after([](auto& c) { c.isDisabled = false; });
  EXPECT_EQ(profile->setupState(), SyncState::NotRequested);
  EXPECT_EQ(profile->qaidState(), QaidState::Known);  // the credentials stay
  EXPECT_TRUE(requests->vanityPin.dirty() && requests->blockedUsersList.dirty());

  // Takes a pointer to one of the three writers, which have the same signature.
  const auto written = [&](void (Profile::*write)(JsonWriter&) const) {
    std::string text;
    {
      // The inner scope ends the writer before the text is returned.
      JsonWriter element(text);
      ((*profile).*write)(element);
    }
    return text;
  };
  EXPECT_EQ(written(&Profile::writeSetupStateJson),
            R"({"name":"setupState","value":{"state":"NotRequested"}})");
  EXPECT_EQ(written(&Profile::writeQaidStateJson),
            R"({"name":"qaidState","value":{"credentials":"Known"}})");
  EXPECT_EQ(written(&Profile::writeChannelsStateJson),
            R"({"name":"channelsState","value":{"state":"Disabled"}})");

  // No contact list ever arrives in a white-label build.
  const auto labelled = open({.pin = "2a000001", .whitelabelId = "label"});
  // The reset has cleared the profile flag and the list version, and they aren't set again here.
  // Success therefore rests on the PIN of the host and the registration id alone.
  Profile::Changes registered;
  registered.userInitiatedSetup = true;
  registered.registrationId = 5;
  EXPECT_TRUE(labelled->update(registered));
  EXPECT_EQ(labelled->setupState(), SyncState::Success);
}

TEST_F(ProfileTest, AnotherAccountWipesTheData) {
  auto profile = open();
  // The first call stores the PIN, and the second finds it unchanged; neither may wipe.
  EXPECT_TRUE(profile->setLocalPin(Pin("2a000001")));
  EXPECT_TRUE(profile->setLocalPin(Pin("2a000001")));
  Profile::Changes result;
  result.isRegistrationResult = true;
  result.registrationPassword = "one";
  EXPECT_TRUE(profile->update(result));
  // The same password again is a repeated registration of the same account.
  EXPECT_TRUE(profile->update(result));
  EXPECT_FALSE(stopped);

  const auto files = db.folder() / "files";
  std::filesystem::create_directories(files / "x");
  // Opened as after a restart: the host now hands over the PIN stored above, and the password
  // comes from the database.
  profile = open({.pin = "2a000001", .mayWipe = [] { return true; }, .directories = {files}});
  result.registrationPassword = "two";
  EXPECT_FALSE(profile->update(result));
  EXPECT_TRUE(stopped);
  // The directory was not empty, so the wipe has to remove what is in it as well.
  EXPECT_FALSE(std::filesystem::exists(files));

  // The wiped profile still has its old PIN in memory, so a different one leads to a second wipe
  // and has to set the flag again.
  stopped = false;
  EXPECT_FALSE(profile->setLocalPin(Pin("2b000002")));
  EXPECT_TRUE(stopped);
  // The path is taken while the database is open. The profile refers to the database and therefore
  // goes before it is closed.
  const auto file = db->database().file();
  profile.reset();
  db.close();
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(ProfileTest, NoticesANewHost) {
  // Returns the three sync states as opening left them, then marks all as synced. Each call so
  // shows only what differs from the host of the call before.
  const auto syncedAfter = [&](const char* os, const char* app, std::uint32_t capabilities) {
    const auto profile = open({.osVersion = os,
                               .appVersion = yul::version::Version(app),
                               .clientCapabilities = capabilities});
    const auto& p = *profile;
    const std::vector<int> synced{p->isOsVersionSynced, p->isClientBundleSynced,
                                  p->isClientCapabilitiesSynced};
    Profile::Changes changes;
    changes.isOsVersionSynced = changes.isClientBundleSynced = ServerValueState::Synced;
    changes.isClientCapabilitiesSynced = true;
    EXPECT_TRUE(profile->update(changes));
    return synced;
  };
  // Only stores the first host; its result depends on the fresh database and isn't looked at.
  syncedAfter("9", "1.0", 1);
  EXPECT_THAT(syncedAfter("9", "1.0", 1), testing::ElementsAre(1, 1, 1));
  EXPECT_THAT(syncedAfter("10", "1.0", 1), testing::ElementsAre(0, 1, 1));
  // The system stays at 10, so its state stays 1. The application goes from 1.0 to 1.1, and of the
  // capabilities 3 only bit 1 is stored, so both of these fall to 0.
  EXPECT_THAT(syncedAfter("10", "1.1", 3), testing::ElementsAre(1, 0, 0));
}

TEST_F(ProfileTest, FlagsAndRequestsRemember) {
  using Flags = ProfileEventFlags;
  EXPECT_TRUE(Flags::set(db, Flags::Update, true));
  // Already set, so no row changes and the answer is false.
  EXPECT_FALSE(Flags::set(db, Flags::Update, true));
  // An unread entry raises the count that the database keeps, which stops clearIfNone() until the
  // entry is read.
  db.run("insert into RecentUpdates (Type, IsRead, Timestamp) values (0, 0, 0)");
  EXPECT_FALSE(Flags::clearIfNone(db, Flags::Update));
  db.run("update RecentUpdates set IsRead = 1");
  EXPECT_TRUE(Flags::clearIfNone(db, Flags::Update));
  EXPECT_FALSE(Flags::get(db, Flags::Update));
  EXPECT_TRUE(Flags::set(db, Flags::ShopFront, true));
  // This flag has no count, so nothing can hold it back.
  EXPECT_TRUE(Flags::clearIfNone(db, Flags::ShopFront));

  // A flag that was set again while its request was under way stays.
  ServerRequestsState state(db);
  // The copy stands for the moment a request was sent. The flag is set again after it, so clearing
  // through this older copy must have no effect, while a fresh copy clears it.
  ServerRequestsState::Flag::Copy first(state.policy);
  state.policy.setDirty(true);
  first.clear();
  EXPECT_TRUE(state.policy.dirty());
  ServerRequestsState::Flag::Copy(state.policy).clear();
  // A new object reads the database, which shows that the clearing was stored.
  EXPECT_FALSE(ServerRequestsState(db).policy.dirty());
}

TEST_F(ProfileTest, SettingsRefuseWhatIsOutOfRange) {
  // Gives the message of the parser's exception, or an empty string when the update was accepted.
  const auto apply = [&](auto update, const char* value) -> std::string {
    try {
      update(db, JsonReader(value));
      return "";
    } catch (const yul::json::parser::exception& e) {
      return e.what();
    }
  };
  const auto ping = [](MasterDb& db, const JsonReader& v) {
    PingNotificationSetting::update(db, v);
  };
  const auto upgrade = [](MasterDb& db, const JsonReader& v) {
    UpgradeNotification::update(db, v);
  };
  const auto backup = [](MasterDb& db, const JsonReader& v) { DataBackup::update(db, v); };
  // 10 is just past the limit; the next case has 9 and gets as far as the duration, where 0 is
  // refused.
  EXPECT_THAT(apply(ping, R"({"vibrate":true,"vibCount":10,"duration":1,"vibrateOverride":true})"),
              HasSubstr("vibCount value is out of range"));
  EXPECT_THAT(apply(ping, R"({"vibrate":true,"vibCount":9,"duration":0,"vibrateOverride":true})"),
              HasSubstr("duration value is out of range"));
  EXPECT_EQ(apply(ping, R"({"vibrate":false,"vibCount":9,"duration":9,"vibrateOverride":true})"),
            "");
  EXPECT_EQ(PingNotificationSetting::load(db).count, 9u);
  // With 3 skips remaining, the number may fall to 2 but not rise to 4. It comes as a string in
  // the JSON.
  UpgradeNotification::store(db, true, false, 3);
  EXPECT_THAT(apply(upgrade, R"({"skipsRemaining":"4"})"),
              HasSubstr("greater than current value=3"));
  EXPECT_EQ(apply(upgrade, R"({"skipsRemaining":"2"})"), "");
  EXPECT_THAT(apply(backup, "{}"), HasSubstr("dataBackup was empty"));
  // The error is stored from code, and the JSON update after it doesn't mention it, so it has to
  // stay.
  DataBackup::update(db, DataBackup::Changes{.error = DataBackup::Error::PathMissing});
  EXPECT_EQ(apply(backup, R"({"backupFile":"/b"})"), "");
  EXPECT_EQ(DataBackup::load(db).error, DataBackup::Error::PathMissing);

  // The update that makes the names read-only may still set a name itself. After that a last name
  // is refused, but an e-mail address is still accepted.
  OrgInfo::Update names{.readOnly = true};
  names.setFirstName("Ann");
  EXPECT_TRUE(OrgInfo::update(db, names));
  EXPECT_FALSE(OrgInfo::update(db, {.lastName = "B"}));  // read-only now
  EXPECT_TRUE(OrgInfo::update(db, {.email = "a@b"}));

  bool urlChanged;
  // The constructor reports whether the address differs from the stored one. The tag outlives a
  // second opening with the same address and is dropped with another, since it belonged to the old
  // one.
  VirtualGoodsUpdates goods(db, "http://a", urlChanged);
  EXPECT_TRUE(urlChanged);
  EXPECT_TRUE(goods.shopFront().update(9, "tag", "time"));
  EXPECT_EQ(VirtualGoodsUpdates(db, "http://a", urlChanged).shopFront().entityTag(), "tag");
  EXPECT_FALSE(urlChanged);
  EXPECT_EQ(VirtualGoodsUpdates(db, "http://b", urlChanged).shopFront().entityTag(), "");
}

// Nothing is updated here: the state has to come from the files that ReadyHome wrote and survive
// what the constructor does.
TEST(ReadyHome, CountsAsSetUp) {
  const testing_support::TempDir home;
  const testing_support::ReadyHome ready{.contacts = {{"2b000002", 1002, "Bob"}}};
  ready.write(home.path());

  db::MasterDb::Config config;
  config.autoReceiveDirectory = config.avatarDirectory = home / "files";
  testing_support::MasterDbFile file(home / "kmxcore" / "master.db", config);
  db::MasterDb& db = file.db;
  ServerRequestsState requests(db);
  // The version and capabilities are those that were written. Other ones would make opening mark
  // them as not synced, and the expectations below would fail.
  const Profile profile(db, requests, 0,
                        {.pin = ready.pin,
                         .guids = {"KMX_P2P"},
                         .appVersion = yul::version::Version(ready.appVersion),
                         .clientCapabilities = ready.capabilities});
  EXPECT_EQ(profile.setupState(), SyncState::Success);
  EXPECT_EQ(profile.qaidState(), QaidState::Verified);
  EXPECT_TRUE(profile->isClientCapabilitiesSynced &&
              profile->isClientBundleSynced == ServerValueState::Synced &&
              profile->isOsVersionSynced == ServerValueState::Synced);
  // The contact was given only as PIN, registration id and name, so the contact id and the
  // capabilities must have been filled in by ReadyHome.
  const auto bob = User::find(db, {.pin = Pin("2b000002")});
  EXPECT_TRUE(bob.contactId);
  EXPECT_EQ(bob.capabilities, ready.capabilities);
}

}  // namespace
}  // namespace kmx::data
