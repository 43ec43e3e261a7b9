/*
 * Takes simulated phones through registration against a server that can be told to misbehave, and
 * checks that set-up ends in a state from which the user can go on. Tests on Registering begin
 * with a phone that isn't set up yet, those on Registered with one that is. Faults come in at two
 * levels: unanswered and refusals act on single requests in the messaging service, while intercept
 * holds, loses or refuses packets until behave ends it. A test then waits for isSetUp or a
 * setupError and compares the phone's lists and database with what the server holds.
 */
#include <sys/stat.h>

#include <fstream>

#include "programs/server/services/avatars.h"
#include "programs/server/services/messaging/keys.h"
#include "protocol/contacts/contact_messages.h"
#include "testing/account_story.h"

namespace {

using namespace std::chrono_literals;
using namespace testing_support;
using namespace yul::yul_im;
using server::Fate;
using server::messageIn;
using server::Verdict;
using testing::ElementsAre;
using testing::IsEmpty;

struct Registering : AccountStory {
  // Expects a started phone and returns when set-up is complete. setupSkip goes on without any of
  // the restore or switch choices that other tests send in its place.
  void signUp(Phone& phone) {
    phone.logIn();
    phone.say(R"({"setupSkip":null})");
    isSetUp(phone);
  }
};

TEST_F(Registering, ANewAccountWithAPlainAndAnEncryptedDatabase) {
  // Has to be there before the start that creates the database. Apart from the key, both phones go
  // through the same checks.
  bob.options.databaseKey = "a key";
  start({ann, bob});
  for (Phone* phone : {&ann, &bob}) {
    signUp(*phone);
    phone->seesGlobal("localPin", R"("$")", phone->pin);
    phone->seesGlobal("setupAccount", R"("New")");
    phone->seesGlobal("defaultCategory", "1");
    phone->seesIn("user", R"({"uri":"kmxpim://user/id/0","regId":"$"})", phone->registrationId);
    EXPECT_THAT(inStep(*phone), ElementsAre("1 Contacts"));

    phone->restart();
    EXPECT_EQ(phone->global("setupState")["state"], "Success");
    // Read after the restart, so the password must have been stored and must match the one the
    // server recorded. It is a secret, hence the check that the log doesn't contain it.
    const auto password = phone->sql("select RegistrationPassword from Profile").at(0);
    EXPECT_EQ(messaging()->records.at(phone->registrationId).password, password);
    EXPECT_THAT(phone->log(), testing::Not(testing::HasSubstr(password)));
  }
}

TEST_F(Registering, AKnownAccountComesBackToItsDevice) {
  ann.setUp({bob, cat});
  // Changed on the server alone, so the phone can only have it from there. The wipe then clears
  // the phone while the server keeps the account and its contacts.
  messaging()->records.at(ann.registrationId).personalMessage = "back soon";
  ann.wipe();
  start({ann});
  signUp(ann);

  ann.seesGlobal("setupAccount", R"("Existing")");
  ann.seesIn("user",
             R"({"uri":"kmxpim://user/id/0","displayName":"Ann","personalMessage":"back soon"})");
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 ", "2c000003 in 1 "));
  // A profile that is restored is no news and must not show up as a recent update.
  EXPECT_THAT(ann.list("recentUpdate"), IsEmpty());
}

TEST_F(Registering, WhatTheUserEntersMeanwhileHoldsOverTheServersOldProfile) {
  ann.setUp({bob});
  bob.setUp({ann});
  messaging()->records.at(ann.registrationId).personalMessage = "back soon";
  ann.wipe();
  start({ann, bob});
  // Holding the request keeps the old profile away until the user has entered a new one, which
  // fixes the order that the test is about.
  server.intercept({Fate::Hold}, server::carrying(Message::UserProfileRequest));
  ann.logIn();
  ann.say(R"({"setupSkip":null})");
  awaitSent(Message::UserProfileRequest);
  ann.say(R"({"profileChange":{"displayName":"Annie","personalMessage":"here"}})");
  // Her changes have to be taken in before behave lets the old profile through, or the two would
  // race.
  ann.settle();
  server.behave();
  isSetUp(ann);
  bob.seesIn("user", R"({"displayName":"Annie"})");
  bob.seesIn("user", R"({"personalMessage":"here"})");
  eventually("her name and message", [&] {
    // The name is kept with the account and the message in the service's records, so both are
    // checked before the server counts as up to date.
    const auto service = messaging();
    return server.findAccount(ann.pin)->displayName == "Annie" &&
           service->records.at(ann.registrationId).personalMessage == "here";
  });
}

TEST_F(Registering, TheUsersAvatarComesBackFromTheServerOrTheCloud) {
  server.script("GET /cloud/small", {.headers = {"Content-Type: image/png"}, .body = "image"});
  for (Phone* phone : {&ann, &bob}) {
    phone->setUp();
    phone->wipe();
    server.forget();
    // The service stays silent so that the answer built below is the only one. It repeats the
    // fields, action and id of the request, by which the phone can match it.
    messaging()->unanswered = {Message::UserProfileRequest};
    phone->start();
    phone->logIn();
    phone->say(R"({"setupSkip":{}})");
    const auto request = messageIn<UserProfileRequest>(awaitSent(Message::UserProfileRequest));
    UserProfileResponse answer(ResultCode::Ok, request->fields, request->action, request->requestId,
                               {}, {});
    answer.profile.reset(new UserProfile({}, {}, {}, "image/png", "image", DisplayImageFlag::Avatar,
                                         {}, {}, {}, {}));
    if (phone == &bob) {
      // ann gets the image within the answer. For bob it is taken out and only cloud addresses
      // remain, so his avatar has to come from the scripted download.
      answer.profile->displayImageContent.reset();
      answer.profile->cloudAvatarDeleteUrl = server.url("/cloud");
      answer.profile->cloudAvatarList.emplace_back(
          new CloudImage(server.url("/cloud/small"), "1x1", "image/png", 5, "hash"));
    }
    messaging()->send(phone->pin, answer);
    isSetUp(*phone);
    eventually("the avatar", [&] {
      return phone->element("user", R"({"uri":"kmxpim://user/id/0"})")["avatarHash"] != "";
    });
  }
}

TEST_F(Registering, AWhiteLabelEditionGetsItsPinFromTheProfileService) {
  // Called twice: the second call replaces the status that the service goes on giving, from a
  // switch that needs consent to one that is done.
  const auto answer = [&](const char* status) {
    server.script("POST /profile/domains/brand/user/registration",
                  server::jsonReply(fill(R"({"accountStatus":"$","pin":"$","registrationId":$,
        "sessionKey":"a2V5","encryptedRegistrationKey":"cmVn","registrationPassword":"cHc="})",
                                         status, ann.pin, ann.registrationId)),
                  server::Server::always);
  };
  server.enrol(ann, {});
  bob.setUp();
  start({bob});
  // This edition ignores credentials from the screens, so they are in the database beforehand.
  ann.options.whitelabelId = "brand";
  // This start only creates the database, which the statements below then fill in while the phone
  // is stopped.
  ann.start();
  ann.stop();
  ann.sql("update Users set QaidEcoIdIdent = 'eco-a' where UserId = 0");
  ann.sql("update Profile set QaidAuthorized = 1");
  answer("SwitchRequired");
  ann.start();
  ann.say(R"({"windowState":{"state":"Visible"}})");
  ann.awaitLog("waiting for user consent");
  // Changed before she consents, since her consent sets off the next request.
  answer("Switched");
  ann.say(R"({"setupDeviceSwitch":{"migrationMessage":""}})");
  isSetUp(ann);
  ann.seesGlobal("localPin", R"("$")", ann.pin);

  // A message that reaches bob shows that the PIN and keys from the profile service really work
  // for messaging.
  ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", startChat(ann, bob));
  bob.seesIn("message", R"({"message":"hello"})");
  ann.restart();
  EXPECT_EQ(ann.global("setupState")["state"], "Success");
}

TEST_F(Registering, AnAccountMovesToANewDevice) {
  startAsContacts({ann, bob});
  for (Phone* phone : {&ann, &bob}) {
    phone->say(
        R"({"requestListChange":{"type":"global","elements":[{"name":"statusMessageId","value":{"id":2}}]}})");
  }
  bob.seesIn("user", R"({"currentStatus":"Busy"})");
  bob.say(R"({"profileChange":{"personalMessage":"at sea"}})");
  ann.seesIn("user", R"({"personalMessage":"at sea"})");
  server.use<server::Avatars>()->pictures["1002"] = "picture";
  // The same registration id and identity as ann with a different PIN: one account on a second
  // device.
  Phone next(server, {"2e000005", ann.registrationId, ann.ecoId, "Ann's next"});
  next.start();
  next.logIn();
  EXPECT_EQ(countSent(Message::ReRegistrationRequest), 0u);  // not before she agrees
  next.say(R"({"setupDeviceSwitch":{"migrationMessage":"new phone"}})");
  isSetUp(next);

  // Unlike an account that returns to its own device, a move does yield a recent update, here for
  // bob's personal message.
  next.seesIn("recentUpdate", R"({"type":"PersonalMessage"})");
  EXPECT_THAT(inStep(next), ElementsAre("1 Contacts", "2b000002 in 1 "));
  next.seesIn("user", R"({"personalMessage":"at sea","currentStatus":"Busy"})");
  next.seesIn("user", R"({"avatarHash":"*"})");
  bob.seesIn("user", R"({"pin":"2e000005"})");
  // ann had set Busy on the old phone; her own status doesn't move with her, while bob's Busy does
  // reach the new phone.
  bob.seesIn("user", R"({"currentStatus":"Available"})");
  EXPECT_THAT(inStep(bob), ElementsAre("1 Contacts", "2e000005 in 1 "));
  ann.sees(R"({"goAway":null})");
  // The old phone has to forget the account for good, so it is looked at again after a restart.
  ann.restart();
  EXPECT_EQ(ann.global("setupState")["state"], "NotRequested");
  EXPECT_THAT(ann.list("contact"), IsEmpty());
}

TEST_F(Registering, FromTheFileOfAnOldDevice) {
  // The account belongs to another PIN and another identity, so logging in as ann doesn't lead to
  // it. Only the key in the file does.
  server.enrol({"2f000006", ann.registrationId, "an older identity", "Ann"}, {bob});
  const auto file = ann.home() / "old.json";
  start({ann});
  ann.logIn();
  const auto tryWith = [&](const std::string& text) {
    // The stream is a temporary that closes at the end of the statement, so the text is on disk
    // before the phone is told to read it.
    std::ofstream(file) << text;
    ann.say(R"({"setupRestoreFromFile":{"migrationMessage":"","filename":"$"}})", file);
  };
  const auto record = [&](const std::string& key) {
    return fill(
        R"({"Database":{"Records":[{"RegistrationIdKey":$,"RegistrationKey":"$","ContactIdKey":"2F000006"}]}})",
        ann.registrationId, key);
  };

  // Opening a pipe for reading normally blocks until somebody writes, so the phone must reject it
  // without waiting.
  ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);  // which nobody will ever write to
  ann.say(R"({"setupRestoreFromFile":{"migrationMessage":"","filename":"$"}})", file);
  ann.sees(R"({"setupError":{"error":"FileNotValid"}})");
  std::filesystem::remove(file);
  ann.logIn();

  // The first two fail while the file is read. The third is well formed and fails only when the
  // server sees its key, hence the different error.
  const std::pair<std::string, const char*> failures[] = {
      {"no JSON", "FileNotValid"},
      {R"({"Database":{"Records":[]}})", "FileNotValid"},
      {record("a wrong key"), "PermanentServerError"}};
  for (const auto& [text, error] : failures) {
    tryWith(text);
    ann.sees(R"({"setupError":{"error":"$"}})", error);
    // An error ends the attempt, so she logs in again before the next one.
    ann.logIn();
  }
  tryWith(record(server::keys::registrationKey(ann.registrationId)));
  isSetUp(ann);
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
}

TEST_F(Registering, ByAnEmailAddressOnceItsMailIsRead) {
  const server::Account old{"2f000006", ann.registrationId, "an older identity", "Ann"};
  server.enrol(old, {bob});
  start({ann});
  ann.logIn();
  ann.stop();
  ann.sql(  // nothing on this platform could read the server's mail
      "update Profile set UserInitiatedSetup = 1, MigrationEmailAddress = 'Ann@Example.org',"
      " MigrationEmailAuthToken = 'from the mail'");
  // The test plays the server's part from here on and answers both requests by hand.
  messaging()->unanswered = {Message::EmailAuthenticationRequest};
  ann.start();
  ann.pass();

  const auto proof =
      messageIn<EmailAuthenticationRequest>(awaitSent(Message::EmailAuthenticationRequest));
  const auto key = messaging()->deviceKey(ann.pin);
  EXPECT_EQ(proof->encryptedAuthToken, "from the mail");
  EXPECT_EQ(server::keys::decrypt(key, proof->encryptedEmailAddress), "ann@example.org");
  messaging()->send(ann.pin,
                    EmailAuthenticationResponse(proof->action, ResultCode::Ok,
                                                proof->encryptedEmailAddress, proof->requestId, {},
                                                server::keys::encrypt(key, old.pin), {}, {}));

  const auto recovery =
      messageIn<RecoveryRegistrationRequest>(awaitSent(Message::RecoveryRegistrationRequest));
  RegistrationResponse answer(ResultCode::Ok, recovery->requestId, {}, {}, {}, {}, {}, {}, {});
  answer.registrationId = ann.registrationId;
  answer.encryptedRegistrationKey =
      server::keys::encrypt(key, server::keys::registrationKey(ann.registrationId));
  {
    const auto service = messaging();
    // The account moves to ann's PIN before the answer leaves, because she goes on under that PIN
    // as soon as she has it.
    server.findAccount(ann.registrationId)->pin = ann.pin;
    service->send(ann.pin, answer);
  }
  isSetUp(ann);
  // The contacts learn of the move through this message, so it must name the PIN they knew before.
  EXPECT_EQ(messageIn<DeviceSwitch>(awaitSent(Message::DeviceSwitch))->oldPin, old.pin);
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
}

TEST_F(Registering, WhatTheUserGetsWrongStartsItAnew) {
  messaging()->emailAddresses = {"ann@example.org"};
  start({ann});
  // Skipping without having logged in is an error and not a crash or a wait without end.
  ann.say(R"({"setupSkip":{}})");  // before there is a key
  ann.sees(R"({"setupError":{"error":"PermanentServerError"}})");

  // Nothing on this platform could read the server's mail.
  const std::pair<const char*, const char*> addresses[] = {
      {"", "EmailNotValid"},
      {"nobody@example.org", "EmailNotValid"},
      {"Ann@Example.org", "PermanentServerError"}};
  for (const auto& [address, error] : addresses) {
    ann.logIn();
    ann.say(
        R"({"setupRestoreFromEmail":{"migrationMessage":"","address":"$","subject":"","body":""}})",
        address);
    ann.sees(R"({"setupError":{"error":"$"}})", error);
  }
  signUp(ann);
}

TEST_F(Registering, RefusalsOfTheServer) {
  struct {
    ResultCode::type code;
    const char* error;
    // If false, set-up stays Ongoing and the next pass tries again. If true, it falls back to
    // NotRequested and she has to log in once more.
    bool startsAnew;
  } const refusals[] = {
      {ResultCode::ServerBusy, "TemporaryServerError", false},
      {ResultCode::UpgradeRequired, "UpgradeRequired", false},
      {ResultCode::RegistrationidQaidMismatched, "QaidMismatch", true},
      {ResultCode::InvalidSessionKey, "PermanentServerError", true},
      {ResultCode::KmxQaidTokenAuthenticationFailedExpired, "PermanentServerError", true},
      {ResultCode::AccessDenied, "PermanentServerError", true}};
  start({ann});
  bool isAtStart = true;
  // Takes up set-up where the last refusal left it. After ServerBusy a pass is enough to reach
  // UpgradeRequired; after the mismatch she logs in and skips again.
  const auto goOn = [&] {
    if (!isAtStart) return ann.pass();
    ann.logIn();
    ann.say(R"({"setupSkip":{}})");
  };
  for (const auto& [code, error, startsAnew] : refusals) {
    messaging()->refusals[Message::NewRegistrationRequest] = code;
    goOn();
    ann.sees(R"({"setupError":{"error":"$","code":"$"}})", error, int{code});
    isAtStart = startsAnew;
    EXPECT_EQ(ann.global("setupState")["state"], isAtStart ? "NotRequested" : "Ongoing") << code;
  }

  // Registration succeeds this time and the first contact list is refused. That must not undo the
  // registration: one more pass completes set-up.
  messaging()->refusals[Message::ContactListUpdate] = ResultCode::InternalServerError;
  goOn();
  ann.sees(R"({"setupError":{"error":"TemporaryServerError","code":"300"}})");
  ann.pass();
  isSetUp(ann);
}

TEST_F(Registering, RefusalsBeforeTheUserIsAsked) {
  start({ann});
  // Sends the credentials directly, since these failures come before she is asked how to go on.
  const auto fails = [&](const char* error) {
    ann.say(R"({"qaidCredentials":{"ecoId":"eco-a","pin":"2a000001"}})");
    ann.sees(R"({"setupError":{"error":"$"}})", error);
  };
  messaging()->clockError = 24 * 3600;
  fails("VerifyDeviceTime");
  // One fault is lifted before the next is set, so that an error can be traced to the fault under
  // test.
  messaging()->clockError = 0;

  server.intercept([](const auto&) { return Verdict{Fate::Refuse, 2}; });
  fails("PermanentServerError");
  server.behave();

  messaging()->refusals[Message::QaidAuthenticationRequest] = ResultCode::AccessDenied;
  fails("PermanentServerError");
  signUp(ann);
}

// The server does what it is asked, and the phone never hears of it.
struct Step {
  const char* name;
  Message::type request;
  bool isKnown;  // the account, on another device
};
// The bool tells whether the phone is killed after the request or stays on and finds the answer
// lost.
struct Interrupted : Registering, testing::WithParamInterface<std::tuple<Step, bool>> {};

TEST_P(Interrupted, TheUserCanFinish) {
  const auto [step, isKilled] = GetParam();
  if (step.isKnown) server.enrol({"2f000006", ann.registrationId, ann.ecoId, "Ann"}, {bob});
  // Called before the start here and in the other tests that later let minutes pass.
  if (!isKilled) ann.sleep(0s);
  messaging()->unanswered = {step.request};
  // The init-captures copy the structured bindings, which not every compiler lets a lambda capture
  // directly.
  const auto interrupt = [&, step = step, isKilled = isKilled] {
    awaitSent(step.request);
    ann.settle();
    // Both calls run; the comma only joins them into one return. Five minutes are enough for the
    // request to be repeated.
    if (!isKilled) return ann.sleep(5min), ann.settle();  // while she looks on
    ann.kill();
    ann.start();
    ann.pass();
  };

  start({ann});
  ann.say(R"({"qaidCredentials":{"ecoId":"eco-a","pin":"2a000001"}})");
  // Authentication comes before the credentials are verified, the other requests only after
  // setupSkip. Waiting at the wrong point would wait for a request that isn't sent.
  if (step.request == Message::QaidAuthenticationRequest) interrupt();
  ann.seesGlobal("qaidState", R"({"credentials":"Verified"})");
  ann.say(R"({"setupSkip":{}})");
  if (step.request != Message::QaidAuthenticationRequest) interrupt();
  isSetUp(ann);
  // A known account brings bob along, which makes two entries with the category; a new one has the
  // category alone.
  EXPECT_EQ(inStep(ann).size(), step.isKnown ? 2u : 1u);
}

INSTANTIATE_TEST_SUITE_P(
    , Interrupted,
    testing::Combine(testing::Values(Step{"Authentication", Message::QaidAuthenticationRequest,
                                          true},
                                     Step{"Registration", Message::NewRegistrationRequest, false},
                                     Step{"FirstCategory", Message::ContactListUpdate, false},
                                     Step{"ReRegistration", Message::ReRegistrationRequest, true},
                                     Step{"Profile", Message::UserProfileRequest, true},
                                     Step{"Contacts", Message::ContactListUpdateRequest, true},
                                     Step{"Switch", Message::DeviceSwitch, true}),
                     testing::Bool()),
    [](const auto& info) {
      // Seven steps in two variants give 14 tests, with names such as ProfileKilled and
      // ProfileLost.
      return std::get<0>(info.param).name +
             std::string(std::get<1>(info.param) ? "Killed" : "Lost");
    });

TEST_F(Registering, WhatIsSentMeanwhileDoesntPutOffTheRepetitionOfALostRequest) {
  server.enrol({"2f000006", ann.registrationId, ann.ecoId, "Ann"}, {bob});
  ann.sleep(0s);
  messaging()->unanswered = {Message::UserProfileRequest};
  server.intercept({Fate::Hold}, server::carrying(Message::ContactListUpdateRequest));
  start({ann});
  ann.logIn();
  ann.say(R"({"setupSkip":{}})");
  awaitSent(Message::ContactListUpdateRequest);
  ann.settle();
  // The profile request is lost at the start and other traffic flows again after four minutes. One
  // more minute makes five, so the repetition is due only if that traffic hasn't restarted the
  // wait.
  ann.sleep(4min);
  server.behave();
  awaitSent(Message::DeviceSwitch);
  ann.settle();
  ann.sleep(1min);
  ann.settle();
  isSetUp(ann);
}

TEST_F(Registering, ANegotiationThatIsCutOffBeginsAgain) {
  ann.sleep(0s);
  const auto isDevy = [](const server::Packet& packet) {
    return packet.contentType == "KEYNEGO" && !packet.data.starts_with("NEGO");
  };
  server.intercept({Fate::Lose}, isDevy);
  start({ann});
  ann.say(R"({"qaidCredentials":{"ecoId":"eco-a","pin":"2a000001"}})");
  server.awaitPacket(isDevy);
  // A stray packet of the same type from a user must not pass for the server's answer and so end
  // the wait.
  server.deliver(ann.pin,
                 {.from = bob.pin, .contentType = "KEYNEGO"});  // no answer of the server's
  ann.awaitLog("Ignoring KEYNEGO from");
  ann.sleep(5min);
  ann.settle();
  // The second packet shows that the negotiation was begun again after the wait.
  server.awaitPacket(isDevy, 2);

  // Killed in the middle of a negotiation, she must be able to start over with nothing but what is
  // stored.
  ann.kill();
  server.behave();
  ann.start();
  signUp(ann);
}

struct Registered : Registering {
  Registered() { startAsContacts({ann}); }
  void rename(const char* name) { ann.say(R"({"profileChange":{"displayName":"$"}})", name); }
  void serverKnowsHerAs(const std::string& name) {
    eventually("her name", [&] {
      // Never used by name: it is held while the account is read.
      const auto lock = messaging();
      return server.findAccount(ann.pin)->displayName == name;
    });
  }
};

TEST_F(Registered, TheServiceIsDisabledAndComesBack) {
  ann.stop(), ann.sleep({}), ann.start();
  for (const char* name : {"Annie", "Anna"}) {  // soon again, too
    // Refuses everything, so rename serves to make her send something and notice. The new name
    // must still arrive once the service is back.
    server.intercept([](const auto&) { return Verdict{Fate::Refuse, 14}; });
    rename(name);
    ann.seesGlobal("setupState", R"({"state":"Disabled"})");
    server.behave();
    ann.pass();
    isSetUp(ann);
    serverKnowsHerAs(name);
    ann.sleep(1min);
  }
}

TEST_F(Registered, AServerThatIsGoneIsReplaced) {
  server.intercept({Fate::Refuse, 6}, [isFirst = true](const server::Packet& packet) mutable {
    // The order of the operands matters: other packets stop at carries and leave isFirst alone, so
    // exactly the first profile request is refused and its repetition gets through.
    return carries(packet, Message::UserProfileRequest) && std::exchange(isFirst, false);
  });
  rename("Annie");
  EXPECT_EQ(awaitSent(Message::ReRegistrationRequest).to, "KMX_P2P");
  serverKnowsHerAs("Annie");
}

TEST_F(Registered, ANameThatChangesAgainBeforeTheAnswerStillArrives) {
  // With everything held, both names are entered before any answer. The answer to Annie must not
  // make the phone believe that Anna has been delivered.
  server.intercept([](const auto&) { return Verdict{Fate::Hold}; });
  rename("Annie");
  rename("Anna");
  ann.settle();
  server.behave();
  serverKnowsHerAs("Anna");
}

TEST_F(Registered, TheServerMovesHerAndThenNoLongerKnowsHer) {
  // The server's request names srv2, and ann must register there and not at the address she used
  // before.
  const auto askToRegister = [&] {
    messaging()->send(
        ann.pin, ReRegistrationRequest(
                     1, {}, server::keys::encrypt(server::keys::readyDeviceKey, ann.pin),
                     ann.registrationId, {}, {}, {}, "srv2", {}, {}, "KMX_P2P_TPA", {}, {}, {}));
  };
  askToRegister();
  EXPECT_EQ(awaitSent(Message::ReRegistrationRequest).to, "srv2");
  ann.seesGlobal("setupAccount", R"("Existing")");
  inStep(ann);

  // The same request again, but now the server denies knowing her credentials. That ends the
  // registration, and she can sign up afresh.
  messaging()->refusals[Message::ReRegistrationRequest] = ResultCode::InvalidCredentials;
  askToRegister();
  ann.sees(R"({"setupError":{"error":"PermanentServerError","code":"102"}})");
  ann.seesGlobal("setupState", R"({"state":"NotRequested"})");
  signUp(ann);
}

TEST_F(Registered, AnotherIdentityWipesThePhone) {
  ann.say(R"({"qaidCredentials":{"ecoId":"somebody else"}})");
  ann.awaitLog("Wiping all data");
  // The restart shows that the wipe reached the stored data and not just the running state.
  ann.restart();
  EXPECT_EQ(ann.global("setupState")["state"], "NotRequested");
}

}  // namespace
