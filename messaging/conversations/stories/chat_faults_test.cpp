/*
 * Makes a phone's database fail, through a trigger that aborts one kind of change, a full disk or
 * a damaged page, and checks that chats then change whole or not at all. A story first lets the
 * phones start, brings in the fault, acts, and looks at both the user interface and the tables.
 * Where sending is concerned, the writer must learn of a failure, and a later attempt must get
 * through once the fault is gone.
 */
#include "runtime/db/errors.h"
#include "testing/chat_story.h"
#include "testing/sqlite.h"

namespace {

using namespace testing_support;

// Nobody is shown what the database didn't take.
struct FailingDatabase : ChatStory {
  // The change is pasted into the trigger: "update on Conversations" becomes "before update on
  // Conversations", and such an update aborts with "refused". Dropping an older fault first lets a
  // test call this repeatedly with different changes. The phone forgets afterwards, so that
  // isSilent judges what it shows under the fault.
  static void refuse(Phone& phone, const std::string& change) {
    restartWith(phone, "drop trigger if exists fault; create trigger fault before " + change +
                           " begin select raise(abort, 'refused'); end");
    phone.forget();
  }
  static void repair(Phone& phone) { restartWith(phone, "drop trigger fault"); }
  // About its chats: stickers that it fetches after a start may come at any time.
  static bool isSilent(Phone& phone) {
    // Without settling first, the check could pass merely because the phone hadn't finished its
    // work yet.
    phone.settle();
    const auto isPack = [](const Json& added) {
      return added["type"] == "stickerPack" || added["type"] == "localStickerPack";
    };
    return std::ranges::all_of(phone.shown(R"({"listAdd":{}})"), isPack) &&
           phone.shown(R"({"listRemove":{}})").empty() &&
           phone.shown(R"({"listChange":{"type":"conversation"}})").empty();
  }
};

TEST_F(FailingDatabase, ATextThatItsReaderCantStoreFailsAndGoesAgain) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  refuse(bob, "update on Conversations");
  const auto id = write(ann, chat.own, "fragile");
  // Bob's refused update has to come back to Ann as a failure, not as a delivery.
  reaches(ann, id, "Failed");
  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  ann.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", chat.own);
  reaches(ann, ann.seesIn("message", R"({"type":"Location"})")["id"], "Failed");
  EXPECT_TRUE(isSilent(bob));

  repair(bob);
  // The same id goes out again. That Bob then has "fragile" once shows that the refused attempt
  // left no row behind.
  ann.say(R"({"resendTextMessage":{"conversationUri":"$","id":"$"}})", chat.own, id);
  reaches(ann, id, "Delivered");
  EXPECT_EQ(contents(bob), (Texts{"hello", "fragile"}));
}

TEST_F(FailingDatabase, ATextThatItsWriterCantStoreStaysAtHome) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  refuse(ann, "insert on RecipientStates");
  ann.say(R"({"textMessage":{"to":["$"],"text":"fragile"}})", chat.own);
  EXPECT_TRUE(isSilent(ann));

  repair(ann);
  // Both phones must lack "fragile": it was neither kept by its writer nor sent.
  reaches(ann, write(ann, chat.own, "sound"), "Delivered");
  for (Phone* phone : {&ann, &bob}) EXPECT_EQ(contents(*phone), (Texts{"hello", "sound"}));
}

TEST_F(FailingDatabase, ATextThatFindsNoRoomFailsThoughOtherNewsOfItsWriterWaitForRoom) {
  bob.fillDisk(false);
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  bob.fillDisk();
  // This news is kept until there is room, as the awaited log line shows. The text that follows
  // must fail at once instead of joining the wait.
  ann.say(R"({"profileChange":{"personalMessage":"at sea"}})");
  bob.awaitLog("The disk is full; keeping");
  const auto id = write(ann, chat.own, "fragile");
  reaches(ann, id, "Failed");
  bob.kill();

  bob.fillDisk(false);
  bob.start();
  ann.say(R"({"resendTextMessage":{"conversationUri":"$","id":"$"}})", chat.own, id);
  reaches(ann, id, "Delivered");
}

TEST_F(FailingDatabase, ADamagedPageIsMendedByTheNextStart) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  const auto database = bob.home() / "kmxcore/master.db";
  for (const std::string table : {"TextMessages", "DbKeyStore", "Contacts"}) {
    SCOPED_TRACE(table);
    bob.stop();
    damage(database, "", table);
    bob.start();
    if (table != "DbKeyStore") {  // without which there is no start
      // Gives Bob work that can run into the damaged page. Whether this text itself arrives isn't
      // checked, hence its wording.
      write(ann, chat.own, "perhaps");
      eventually("the damage is found",
                 [&] { return std::filesystem::exists(yul::db::damageMark(database)); });
      // The mark is on disk by now, so even a kill doesn't lose the finding, and the next start
      // can mend the database.
      bob.kill();
      bob.start();
    }
    reaches(ann, write(ann, chat.own, "after " + table), "Delivered");
    write(bob, chatOf(gets(bob, "after " + table)), "heard, " + table);
    gets(ann, "heard, " + table);
  }
  // Contacts was the last table damaged. One row must return from the server, neither none nor a
  // duplicate.
  bob.pass();
  eventually("the contact is back from the server's list",
             [&] { return bob.sql("select count(*) from Contacts") == Texts{"1"}; });
}

TEST_F(FailingDatabase, AChatIsClearedOrRemovedWholeOrNotAtAll) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  ann.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", chat.own);
  bob.seesIn("message", R"({"type":"Location"})");

  // The two refusals hit the removal at different tables, so a failure in either has to undo what
  // the other step did.
  for (const auto* change : {"delete on Locations", "delete on TextMessages"}) {
    refuse(bob, change);
    // Three ways in are tried under the same fault: clearing without a list of chats, clearing
    // this one, and stopping it.
    bob.say(R"({"clearMessageHistory":{}})");
    bob.say(R"({"clearMessageHistory":{"conversationUris":["$"]}})", chat.other);
    stop(bob, chat.other);
    EXPECT_TRUE(isSilent(bob)) << change;
    // The empty text belongs to the location message, whose coordinates must still be in
    // Locations.
    EXPECT_EQ(contents(bob), (Texts{"hello", ""})) << change;
    EXPECT_EQ(tablesWith(bob, "48.85"), Texts{"Locations"}) << change;
  }
}

TEST_F(FailingDatabase, AConferenceIsJoinedWholeOrNotAtAll) {
  startAsContacts({ann, bob});
  refuse(bob, "insert on TextMessages");
  ann.say(R"({"startConference":{"conversationUri":"kmxpim://conversation/k",)"
          R"("invitees":[{"pin":"$"},{"pin":"$"}]}})",
          bob.pin, cat.pin);
  bob.awaitLog("Failed to process ConfInvite");
  EXPECT_THAT(bob.list("conversation"), testing::IsEmpty());
  // Cat's PIN came only with the invitation, so finding it in any table would mean that part of
  // the conference was stored.
  EXPECT_EQ(tablesWith(bob, cat.pin), Texts{});
}

}  // namespace
