/*
 * Checks which changes of the profile and of a contact reach the user interface, by catching the
 * JSON that the sender delivers.
 */
#include <gmock/gmock.h>

#include "ports/ui/message_sender.h"
#include "store/people/emittable_user.h"
#include "store/profile/server_requests_state.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

TEST(EmittableUser, TellsOnlyVisibleChanges) {
  testing_support::TestDb db;
  std::vector<std::string> sent;
  kmxds::MessageSender sender(
      "test", [&](const std::string& json, const std::string&) { sent.push_back(json); });
  ServerRequestsState requests(db);
  Profile profile(db, requests, 0, {.pin = "", .guids = {"KMX_P2P"}});

  Profile::Changes hidden, visible;
  hidden.contactListVersion = 5;
  visible.statusId = 2;
  visible.location = "DE";
  // The profile is updated first because the status text is read from it; the change itself has
  // only the id 2, which comes out as Busy.
  for (const auto& changes : {hidden, visible}) {
    ASSERT_TRUE(profile.update(changes));
    EmittableUser::emitProfileChange(sender, profile, changes);
  }

  db.run(
      "insert into Users (UserId, Pin) values (7, '2a000001');"
      "insert into Contacts (UserId, CategoryId) values (7, 1)");
  User contact(db, 7);
  // Taken from the contact as it is, this has nothing to show and must not send anything.
  Contact::Changes changes{ContactWithPin(contact)};
  EmittableUser::emitContactChange(sender, contact.uri(), changes);
  changes.setsLocationAndTimezone = true;  // both are gone
  EmittableUser::emitContactChange(sender, contact.uri(), changes, "VANITY");

  // Four calls, two messages: the list version and the unchanged contact are left out.
  EXPECT_THAT(
      sent,
      testing::ElementsAre(
          R"({"listChange":{"type":"user","elements":[{"uri":"kmxpim://user/id/0",)"
          R"("currentStatus":"Busy","showBusy":true,"location":"DE"}]}})",
          R"({"listChange":{"type":"user","elements":[{"uri":"kmxpim://user/id/7",)"
          R"("vanityPin":"VANITY","showLocationTimezone":false,"location":"","timezone":""}]}})"));
}

}  // namespace
}  // namespace kmx::data
