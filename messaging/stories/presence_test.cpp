/*
 * Follows what a user tells of herself, such as name, status, place, music and avatar, until it
 * shows on her contacts' screens. Some tests run real phones on both ends; others start only Bob
 * and have the server send him messages in Ann's name, which allows content that her phone
 * wouldn't write. The checks wait for elements to appear on a screen, and where something must not
 * happen they first wait for a sign that the step before it is done.
 */
#include "protocol/contacts/notifications.h"
#include "runtime/text/hex.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "testing/account_story.h"

namespace {

using namespace testing_support;
using namespace yul::yul_im;
using Kind = NotificationDataBlob::Type;

struct Presence : AccountStory {
  static constexpr auto peer = R"({"uri":"kmxpim://user/id/1"})";  // the first contact

  // A notification of Ann's to Bob, as another client might write it.
  void notify(Kind::type kind, const std::function<void(NotificationDataBlob&)>& write) {
    // All optional fields start out empty and write fills in just what the test is about, so Bob
    // has to cope with the rest missing. Ann's phone needn't run for this.
    NotificationDataBlob message(kind, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {},
                                 {}, {}, {}, {});
    write(message);
    messaging()->send(bob.pin, message, ann);
  }
  void startBobAlone() {
    bob.setUp({ann});
    start({bob});
  }
};

TEST_F(Presence, NameStatusAndPersonalMessageReachAContactWhoWasAway) {
  startAsContacts({ann, bob});
  // Bob is gone before the changes are made, so he can only learn of them from what waits for him
  // at his next start.
  bob.stop();
  ann.say(R"({"profileChange":{"displayName":"Annie","personalMessage":"at sea"}})");
  ann.say(
      R"({"requestListChange":{"type":"global","elements":[{"name":"statusMessageId","value":{"id":2}}]}})");
  bob.start();
  bob.seesIn("user", R"({"displayName":"Annie"})");
  bob.seesIn("user", R"({"personalMessage":"at sea"})");
  bob.seesIn("user", R"({"currentStatus":"Busy","showBusy":true})");
  bob.seesIn("recentUpdate", R"({"type":"DisplayName"})");

  const auto news = bob.seesIn("recentUpdate", R"({"type":"PersonalMessage"})");
  // The id is the one in Bob's own feed. His phone has to turn it into something that Ann's can
  // match with her update, where the like is then counted.
  bob.say(R"({"updateFeedLike":{"id":"$","isLiked":true}})", news["id"]);
  ann.seesIn("recentUpdate", R"({"likeCount":1})");
  ann.seesGlobal("hasNewFeedNotification", "true");
  EXPECT_EQ(messaging()->records.at(ann.registrationId).personalMessage, "at sea");
}

TEST_F(Presence, AChangeThatTheRelayDidntTakeGoesAgain) {
  startAsContacts({ann, bob});
  server.intercept({server::Fate::Refuse, 6}, server::carrying(Message::NotificationDataBlob));
  ann.say(R"({"profileChange":{"personalMessage":"at sea"}})");
  // The failure must have been logged before the fault is lifted, or the first attempt might
  // succeed and nothing would be repeated.
  ann.awaitLog("Error HvxTimeout");
  server.behave();
  ann.pass();
  bob.seesIn("recentUpdate", R"({"type":"PersonalMessage"})");
  EXPECT_EQ(bob.element("user", peer)["personalMessage"], "at sea");
}

TEST_F(Presence, PlaceAndZoneAreShownOnlyWhenWantedAndOldClientsGetOldZones) {
  ann.setUp({bob, cat});
  // This is what Ann's phone believes of Cat's client, and it decides which zone names she is
  // sent.
  ann.sql("update Users set ClientVersion = 2048 where Pin = '2c000003'");
  bob.setUp({ann});
  cat.setUp({ann});
  start({ann, bob, cat});
  ann.say(R"({"profileChange":{"location":"FR","timezone":"Europe/Berlin"}})");
  // Ann's own screen shows that the change has been handled; only then does a count of zero
  // notifications mean that she kept it to herself.
  ann.seesGlobal("currentCountryCode", R"("FR")");
  EXPECT_EQ(countSent(Message::NotificationDataBlob), 0u);

  ann.say(R"({"profileChange":{"showLocationTimezone":true}})");
  bob.seesIn("user", R"({"location":"FR","timezone":"Europe/Berlin"})");
  ann.say(R"({"profileChange":{"timezone":"europe/paris"}})");
  bob.seesIn("user", R"({"timezone":"europe/paris"})");
  // The same change reaches Bob as it was typed and Cat as a different zone, so the name is chosen
  // for each receiver.
  cat.seesIn("user", R"({"timezone":"Europe/Brussels"})");

  ann.say(R"({"profileChange":{"showLocationTimezone":false}})");
  bob.seesIn("user", R"({"showLocationTimezone":false,"location":""})");
}

TEST_F(Presence, MusicIsToldOnceAndEndsWithItsTrack) {
  startAsContacts({ann, bob, cat});
  cat.say(
      R"({"requestListChange":{"type":"global","elements":[{"name":"receiveMusicUpdates","value":false}]}})");
  // Cat's setting must be in force before the first track, or she would take it like Bob.
  cat.settle();
  ann.say(R"({"profileChange":{"location":"FR","showLocationTimezone":true}})");
  // The next track follows at once, so this one must never become news: the feed holds a single
  // entry in the end.
  ann.say(R"({"nowPlayingUpdate":{"artist":"Band","track":"Skipped","duration":1}})");
  ann.say(R"({"nowPlayingUpdate":{"artist":"Band","track":"Song","duration":1}})");

  bob.seesIn("recentUpdate", R"({"type":"NowPlayingMessage"})");
  bob.seesIn("user", R"({"nowPlayingMessage":"Song - Band"})");
  bob.seesIn("user", R"({"nowPlayingMessage":""})");
  // The end of a track clears the music alone. The place that was told before it has to stay.
  EXPECT_EQ(bob.element("user", peer)["location"], "FR");
  EXPECT_EQ(bob.list("recentUpdate").size(), 1u);
  eventually("Cat to be left out", [&] {
    return ann.sql(
               "select Pin from Users join Contacts using (UserId) where "
               "MediaUpdatesBlockedExpiry") == Lines{cat.pin};
  });
}

TEST_F(Presence, MusicEndsWhenItIsSwitchedOff) {
  startAsContacts({ann, bob});
  const auto enable = [&](bool isOn) {
    ann.say(
        R"({"requestListChange":{"type":"global","elements":[{"name":"nowPlayingMessageEnabled","value":$}]}})",
        isOn);
  };
  enable(true);
  // This track lasts far longer than the test, so only the switch can end it.
  ann.say(R"({"nowPlayingUpdate":{"artist":"Band","track":"Song","duration":3600000}})");
  bob.seesIn("user", R"({"nowPlayingMessage":"Song - Band"})");
  enable(false);
  bob.seesIn("user", R"({"nowPlayingMessage":""})");
  ann.seesIn("user", R"({"nowPlayingMessage":""})");
}

TEST_F(Presence, ALongMessageIsNewsOnceAndAVanityPinComesAndGoes) {
  startBobAlone();
  const auto status = [&](std::optional<std::string> vanityPin) {
    notify(Kind::Available, [&](auto& message) {
      // The 200 characters are cut to 160 on Bob's side. The second notification brings the same
      // text, which must compare equal after the cut, or it would be news again.
      message.personalMessage = std::string(200, 'x');
      message.source = NotificationSource::User;
      message.vanityPin = vanityPin;
    });
  };
  status("ann");
  bob.seesIn("user", R"({"vanityPin":"ann","personalMessage":"$"})", std::string(160, 'x'));
  status(std::nullopt);
  // A notification without a vanity PIN takes the old one away, and the field is then absent
  // rather than empty.
  EXPECT_FALSE(bob.seesIn("user", R"({"displayName":"Ann"})").has("vanityPin"));
  EXPECT_EQ(bob.list("recentUpdate").size(), 1u);
}

TEST_F(Presence, AContactsNewDeviceIsConfirmed) {
  bob.setUp({ann});
  ann.setUp({bob});
  ann.sql("update Profile set MigrationPersonalMessage = 'moved'");
  // Bob is made to know Ann under another PIN, the one that the message below names as her old
  // one. He has to find her by it and then store her present PIN.
  bob.sql("update Users set Pin = '2f000006' where UserId = 1");
  start({ann, bob});
  messaging()->send(bob.pin, ChangeInfoBlob(ann.pin, "Ann", "2f000006", {}, {}, {}, {}, {}, {}),
                    ann);

  bob.seesIn("user", R"({"pin":"2a000001"})");
  bob.seesIn("recentUpdate", R"({"type":"PersonalMessage"})");
  awaitSent(Message::DeviceSwitchConfirmResponse);
  bob.seesIn("user", R"({"personalMessage":"moved"})");
  // The message that came with the move is shown for a while and then cleared again.
  bob.seesIn("user", R"({"personalMessage":""})");
}

TEST_F(Presence, AnAvatarFromTheServerIsStoredAndANoticeRemovesIt) {
  startBobAlone();
  messaging()->send(bob.pin, DisplayImageUpdate(ann.registrationId, ResultCode::Ok, 0, 1,
                                                "image/png", "bytes", "abc123", {}));
  bob.seesIn("user", R"({"avatarHash":"abc123"})");
  // The notice brings no image, only the flag that there is none, and that has to be enough to
  // clear the stored hash.
  notify(Kind::Avatar, [](auto& message) { message.displayImageFlag = DisplayImageFlag::None; });
  bob.seesIn("user", R"({"avatarHash":""})");
}

TEST_F(Presence, AnAvatarInTheCloudIsFetchedInTheSizeThatFits) {
  server.script("GET /cloud/fits", {.headers = {"Content-Type: image/png"}, .body = "image"});
  startBobAlone();
  notify(Kind::AvatarInCloud, [&](auto& message) {
    message.displayImageFlag = DisplayImageFlag::Avatar;
    // The sizes lie on both sides of the limit: 32768 still fits and 32769 doesn't, while 100
    // would fit but is smaller than need be. Only the path for fits has an answer scripted, so an
    // avatar that arrives shows which one was picked.
    for (const auto& [name, size] : {std::pair("tiny", 100), {"fits", 32768}, {"huge", 32769}}) {
      message.cloudAvatarList.emplace_back(
          new CloudImage(server.url(std::string("/cloud/") + name), "", "image/png", size, name));
    }
  });
  bob.seesIn("recentUpdate", R"({"type":"Avatar"})");
  EXPECT_NE(bob.element("user", peer)["avatarHash"], "");
}

TEST_F(Presence, AnOldClientProvesItsVersionWithThePassword) {
  bob.setUp({ann});
  bob.sql("update Users set ClientVersion = 256 where UserId = 1");
  // The password is Bob's own, since that is what his phone compares the hash with.
  const auto password = bob.sql("select RegistrationPassword from Profile").at(0);
  start({bob});
  const std::string request(yul::crypto::shared::clientVersionRequest);
  // The true proof goes first and the guess second. If the guess were believed, its version would
  // replace the one just stored.
  for (const auto& [proof, version] :
       {std::pair(password, ClientVersion::Version2_2), {"a guess", ClientVersion::Version2_1}}) {
    std::string digest, hash;
    yul::crypto::KpCrypto().md5(request + proof, digest);
    yul::string::hex::encode(hash, digest);
    std::string packet;
    Serializer([](auto&) {})
        .serialize(  // such a client says nothing else of itself
            ContactVerification(false, request, hash, {}, {}, {}, {}, version, {}, {}), packet, {});
    server.deliver(bob.pin, {.from = ann.pin, .contentType = "YUL_IM", .data = packet});
  }
  bob.awaitLog("does not match expected");
  // 514 is how Version2_2 from the first packet is stored, and the log line before shows that the
  // guess has been dealt with by then.
  EXPECT_EQ(bob.sql("select ClientVersion from Users where UserId = 1"), Lines{"514"});
}

TEST_F(Presence, APlaceReachesAContactAndAStrangerIsToldThatHeIsNone) {
  ann.setUp({bob, cat});
  bob.setUp({ann});
  // Cat doesn't have Ann as a contact, though Ann has her. The same place therefore succeeds in
  // one chat and brings a suggestion to invite again in the other.
  cat.setUp();
  start({ann, bob, cat});
  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35","city":"Paris"}]}})");
  ann.say(R"({"locationSend":{"uiId":"here","to":["$","$"]}})", startChat(ann, bob),
          startChat(ann, cat));

  bob.seesIn("location", R"({"latitude":"48.85","longitude":"2.35","city":"Paris"})");
  bob.seesIn("message", R"({"type":"Location","incoming":true})");
  ann.seesIn("message", R"({"type":"ContactReInvite"})");
  // The latitude must not be readable in what passes through the server.
  for (const auto& packet : server.packets())
    EXPECT_EQ(packet.data.find("48.85"), std::string::npos);
}

TEST_F(Presence, WhoIsNoLongerAContactSuggestsAnInvitationOnce) {
  startBobAlone();
  // The same failure comes twice, and the log line at the end shows that the second one added
  // nothing.
  for (int i = 0; i < 2; ++i) {
    messaging()->send(bob.pin,
                      ContactVerification(false, {}, {}, {}, {}, ContactVerification::State::Failed,
                                          {}, {}, {}, {}),
                      ann);
  }
  bob.seesIn("message", R"({"type":"ContactReInvite"})");
  bob.awaitLog("Ignoring duplicate ContactVerification::Failed");
}

}  // namespace
