/*
 * Plays requests about other applications to a phone with prepared rows and checks the messages
 * that come back. Each step has a request, the expected messages and, where something is refused,
 * a text that the complaint contains. The steps of a test share one database, so later answers
 * depend on what earlier steps changed, and their order matters.
 */
#include "testing/request_story.h"

namespace testing_support {
namespace {

using OtherApps = RequestStory;

// Ann and Bob have the application 4, with a box each. Her contacts invite her to 40 and 41.
constexpr char rows[] = R"sql(
insert into Apps (AppId, Pcid) values (5, 4), (50, 40), (51, 41);
insert into AppIcons (AppId, Icon) values (5, x'616263');
insert into AppBoxItemIcons (AppBoxItemIconId, AppId, ExternalId, Icon) values (9, 5, '1', x'616263');
insert into ProfileApps (ProfileAppId, AppId, Dname, AppInstanceId, AppBoxVersion, IsAppBoxRead)
  values (1, 5, 'app', 1, 1, 1);
insert into ProfileAppBoxItems values (2, 1, 9, 0), (3, 1, null, 0);
insert into ContactApps values (6, 1, 5, null, 1, 0);
insert into ContactAppBoxItems values (7, 6, null, 0);
insert into DownloadInvitations values (1, 1, 50, 1, 0, 0), (2, 2, 50, 1, 0, 0), (3, 1, 51, 1, 0, 0);
)sql";

// The whole picture comes in one piece, marked as the last; the id is the streamId of the request.
constexpr char icon[] = R"({"stream":{"id":"s","value":"YWJj","last":true}})";
constexpr char noIcon[] = R"({"streamError":{"id":"s"}})";

// Ids that name an item instead of a box, have a trailing space or aren't known are left out of
// the answer, and the good ones in the same request still count. Item 3 has no icon in the rows,
// so its stream ends without a value, whereas the unknown item 9 gives an error. Of the items, 2
// is in the own profile and can be removed; the contact's 7 stays, and shows as read because of
// the second step.
TEST_F(OtherApps, TheirBoxesAreReadAndEmptied) {
  startAnn(rows);
  const auto image = [](const char* item) {
    return fill(R"({"requestProfileBoxImage":{"streamId":"s","itemId":"$"}})", item);
  };
  play({
      {R"({"profileBoxesRead":{"ids":["~contact/item/7","~profile/box/1 ","~profile/box/9",
           "~profile/box/1","~contact/box/6"]}})",
       R"({"listChange profileBox":[{"boxId":"~profile/box/1","read":true},
                                    {"boxId":"~contact/box/6","read":true}]})",
       "Unable to mark AppBox as read for id="},
      {R"({"profileBoxItemsRead":{"ids":[7,"~profile/item/9","~contact/item/7"]}})",
       R"({"listChange profileBoxItem":[{"itemId":"~contact/item/7","read":true}]})"},
      {image("~profile/item/2"), icon},
      {image("~profile/item/3"), R"({"stream":{"id":"s","last":true}})"},
      {image("~profile/item/9"), noIcon, "Error loading either AppBoxItem or AppBoxItemIcon"},
      {image("~profile/box/1"), noIcon, "Error loading AppBoxItem itemId="},
      {R"({"requestProfileBoxItems":{"userUri":"~user/id/3"}})", "", "for unknown user:"},
      {R"({"requestListRemove":{"type":"profileBoxItem","id":"i","elements":[
           {"itemId":"~profile/item/2"},{},{"itemId":"~contact/item/7"},
           {"itemId":"~profile/item/9"}]}})",
       R"({"listRemove profileBoxItem":[{"itemId":"~profile/item/2"}],"id":"i"})",
       "Unable to delete "},
      {R"({"requestListAll":{"type":"profileBoxItem"}})",
       R"({"listAll profileBoxItem":[{"itemId":"~profile/item/3","read":false},
                                     {"itemId":"~contact/item/7","read":true}]})"},
  });
  // The rows start with version 1, so the steps above must have raised it.
  EXPECT_THAT(ann.sql("select AppBoxVersion > 1 from ProfileApps"), testing::ElementsAre("1"));
}

// Clicks on an application, a box or an item send nothing, but icons are still served. A picker
// request is answered with a failure whether its payload names a picker or is empty, while a
// choice gets no answer.
TEST_F(OtherApps, NoneIsOpenedOnAPlatformWithoutThem) {
  startAnn(rows);
  constexpr char refused[] =
      R"({"requestPickerResponse":{"success":false,"tpaUri":"~app/pcid/4"}})";
  play({
      {R"({"tagClicked":{"tpaUri":"~app/pcid/4"}})"},
      {R"({"profileBoxClicked":{"boxId":"~contact/box/6"}})"},
      {R"({"profileBoxClicked":{"boxId":"~contact/box/9"}})", "", "Unable to process "},
      {R"({"profileBoxItemClicked":{"itemId":"~profile/item/2"}})", "",
       "Cannot launch application pcid=4"},
      {R"({"requestTpaIcon":{"tpaUri":"~app/pcid/4","streamId":"s"}})", icon},
      {R"({"requestTpaIcon":{"tpaUri":"~app/pcid/9","streamId":"s"}})", noIcon},
      {R"({"requestPicker":{"tpaUri":"~app/pcid/4","payload":{"DownloadContactPicker":null}}})",
       refused},
      {R"({"requestPicker":{"tpaUri":"~app/pcid/4","payload":{}}})", refused, "invalid payload"},
      {R"({"contactPickerChoiceSelected":{"tpaUri":"~app/pcid/4","cancelled":true}})"},
      {R"({"contactPickerChoiceSelected":{"tpaUri":"~app/pcid/4",
           "choices":["~user/id/1","~user/id/3"]}})",
       "", R"(Error processing "~user/id/3")"},
  });
}

// Invitations 1 and 2 are for the same application, so accepting 2 removes both. The refused
// decline of 4 must leave it in place: declining 3 afterwards removes two. At the end user 3, who
// was not ignored, is confirmed as removed too, and only the unreadable entry x is left out.
TEST_F(OtherApps, AnAnswerToAnInvitationIsOneToAllForThatApplication) {
  startAnn(rows + std::string("insert into DownloadInvitations values (4, 3, 51, 1, 0, 0);"));
  play({
      {R"({"tpaDownloadAccept":{"id":"~platform/download/9"}})", "", "Unable to accept download"},
      {R"({"tpaDownloadAccept":{"id":"~platform/download/2"}})",
       R"({"listRemove tpaDownloadInvitation":[{"id":"~platform/download/1"},
                                               {"id":"~platform/download/2"}]})"},
      // Only a contact can be ignored, and a part of the answer isn't stored either.
      {R"({"tpaDownloadDecline":{"id":"~platform/download/4","ignoreApplication":true,
           "ignoreContact":true}})",
       "", "Unable to decline download invitation: "},
      {R"({"tpaDownloadDecline":{"id":"~platform/download/3","ignoreApplication":true,
           "ignoreContact":true}})",
       R"({"listRemove tpaDownloadInvitation":[{},{}]},
          {"listChange tpa":[{"uri":"~app/pcid/41","ignoreDownload":true}]},
          {"listAdd platformIgnoredUsers":[{"uri":"~user/id/1"}]})"},
      {R"({"requestListRemove":{"type":"platformIgnoredUsers","elements":[{"uri":"x"},
           {"uri":"~user/id/1"},{"uri":"~user/id/3"}]}})",
       R"({"listRemove platformIgnoredUsers":[{"uri":"~user/id/1"},{"uri":"~user/id/3"}]})"},
      {R"({"requestListAll":{"type":"platformIgnoredUsers"}})",
       R"({"listAll platformIgnoredUsers":[]})"},
  });
}

}  // namespace
}  // namespace testing_support
